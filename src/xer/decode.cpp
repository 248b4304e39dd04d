// The entry of the decoder, the root element, and the element around each value.
#include "core/call.h"
#include "core/errors/positions.h"
#include "core/rules.h"
#include "qorvun/link.h"
#include "xer/decoder.h"
#include "xer/trace.h"
#include "xml/store_text.h"
#include "xml/type_names.h"

namespace qorvun::xer {

// Members are set up in the order of their declaration, so flags_ has to be declared before
// checking_, which is worked out from it.
Decoder::Decoder(World& world, DecodeCall& call)
    : XerLexer(world, call.input),
      call_(call),
      flags_(world.mode.callFlags),
      checking_(!(flags_ & NOCONSTRAIN)),
      plans_(world),
      scratch_(world),
      arcs_(world) {}

void Decoder::decode_document() {
    TypeRef type = find_pdu(world_, call_.pdunum, true);
    // Number 0 without a type is no error: the name of the root element then chooses the type
    // below.
    if (!type && call_.pdunum) fail(world_, Row::PduNumberOutOfRange, call_.pdunum);
    call_.note_pdu(world_, call_.pdunum);
    if (!world_.schema.has_names()) fail(world_, Row::XmlTableNotUsable);

    const PositionsFrom positions(world_, *this);
    // Only an outermost document that need not be canonical may open with an XML declaration.
    if (!canonical_ && !world_.mode.nestedCall) read_declaration();
    const XerTag tag = read_start_tag();
    inRoot_ = true;
    if (!type) {
        // The number has to be noted first, because the lookup that follows takes it from the
        // call.
        call_.note_pdu(world_, find_pdu_by_name(tag.name));
        type = find_pdu(world_, call_.pdunum, true);
    }
    _zeq_dx_decode_PDU(type, call_.value, tag);
    if (!canonical_ && world_.mode.nestedCall && flags_ & OLD_STRICT_ENCODING_DECODING_RULES)
        pass_end_of_document();
}

// A contained document fills its string, though it may end with white space.
void Decoder::pass_end_of_document() {
    at_ = without_leading_space(rest()).data();
    if (at_ == end_) return;
    // Steps over the first character that is left, so the failure is raised with the position
    // behind it.
    ++at_;
    fail(world_, Row::ContainedLengthMismatch);
}

// The names that the application has chosen come before those of the types.
int Decoder::find_pdu_by_name(std::string_view name) const {
    const ControlTable& table = *world_.schema.table;
    const bool byIndex = world_.record->presetDecodingFlags & PRESET_TYPES_BY_INDEX;
    // Without rules built for root names the count is 0, both loops do nothing and the name counts
    // as unknown.
    const int count = linked_rules(world_) & ZEQ_BUILT_FOR_XER_ROOT_NAMES ? table.pduCount : 0;
    // The kind of name is the outer loop, so a name chosen for the last type wins over the type
    // name of the first.
    for (const auto name_for : {item_name, xml_type_name})
        for (int i = 0; i < count; ++i) {
            // Without the flag, numbers follow the table from 1, so the entry at 0 is number 1.
            // With it the table supplies them.
            const int number = byIndex ? table.pduMap[i] : i + 1;
            const TypeRef type = find_pdu(world_, number, true);
            if (type && names_type(world_, name, name_for(world_, type.record()), type)) return number;
        }
    fail_with_name(Row::XmlUnknownPduName, name);
}

// The element of a whole message, or of the contents of an open type or a string.
void Decoder::_zeq_dx_decode_PDU(const TypeRef& type, void** value, XerTag tag) {
    const Plan& plan = plans_.of(type);
    // The name in the plan is a plain comparison and goes first. The two other names are looked up
    // only when it differs.
    if (tag.name != plan.name.text() &&
        !names_type(world_, tag.name, xml_type_name(world_, type.record()), type) &&
        !names_type(world_, tag.name, item_name(world_, type.record()), type)) {
        const Frame frame(world_, &type.record());
        fail_with_name(Row::XmlPduTagMismatch, tag.name);
    }
    decode_outermost(plan, value, tag);
}

void Decoder::decode_outermost(const Plan& plan, void** value, XerTag tag) {
    // Contents of an open type or string can bring this function in again, so the outer record
    // must come back afterwards, also when the call ends by an exception.
    const Restore outer(pdu_);
    pdu_ = &plan.type.record();
    _zeq_dx_Type(plan, ValueSlot::outermost(world_, plan.type, value).place, true, tag);
}

// Hands the content to the handler for the kind of the type. The start tag has been read by then,
// and the handler must stop in front of the end tag, which is read here.
void Decoder::_zeq_dx_Type(const Plan& plan, uint8_t* place, bool ownMemory, XerTag tag) {
    XerDecodeFrame frame{{world_, &plan.type.record()}, *this, plan, {plan.type, place, ownMemory}, tag.kind};
    const char* const content = at_;
    call_handler(world_, world_.handlers.xerDecodeHandlers, plan.type->kind, &frame);
    // A handler that sets no length gets the number of characters it has read.
    if (world_.mode.tracing) [[unlikely]]
        trace_leaf(world_, frame.slot.value(),
                   frame.length == kNone ? static_cast<uint64_t>(at_ - content) : frame.length, frame.text);
    // Only a plain start tag has an end tag to match. An empty element or a value without a tag
    // has none.
    if (tag.kind == XerTag::Start) close(tag.name);
}

// Reads the tag or character that stands where a value should be before it fails, so the position
// lies behind the culprit.
void Decoder::refuse_value(const XerDecodeFrame& frame) {
    if (peek() == '<')
        read_tag_in_text();
    else
        next();
    fail_value_expected(world_, frame.plan.type.record());
}

}  // namespace qorvun::xer

using namespace qorvun;
using namespace qorvun::xer;

int zeqXerDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags) {
    static constexpr DecodeRule kRule{
        .walk = [](World& world, DecodeCall& call) { Decoder(world, call).decode_document(); },
        .traceTotal = [](World& world, const DecodeCall& call) { trace_total(world, call.consumed); },
        .typeName = name_in_message};
    return run_decoder(record, pdunum, input, value, flags, kRule);
}

int _zeq_dx_is_basic_type(ZeqGlobal* record, int pdunum) {
    const World* const world = world_of(record);
    // A record without a world gives an empty type, and the answer is then 0, as for an unknown
    // number.
    const TypeRef type = world ? find_pdu(*world, pdunum, true) : TypeRef{};
    return type && !has_own_name(type.record());
}

void _zeq_dx_not_supported(XerDecodeFrame* frame) {
    // Handlers get nothing but the frame, so the world is reached through its decoder.
    fail(frame->decoder.world(), Row::NotImplemented);
}
