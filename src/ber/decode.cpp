// The entry of the decoder for BER, DER and CER, and the outermost value.
#include "ber/decoder.h"
#include "core/call.h"
#include "core/restore.h"
#include "model/tag_lookup.h"
#include "qorvun/link.h"

namespace qorvun::ber {

Decoder::Decoder(World& world, DecodeCall& call)
    : Reader(world, call.input),
      schema_(world.schema),
      call_(call),
      position_(call.input.data()),
      checking_(!(world.mode.callFlags & NOCONSTRAIN)),
      plans_(world, world.mode.tracing ? Manner::Nothing : Manner::Decoding) {}

Decoder::~Decoder() {
    call_.consumed = static_cast<uint64_t>(position_ - call_.input.data());
}

// Without a number, or when the application prefers it, the tag tells which PDU it is.
bool Decoder::tag_tells_pdu() const {
    const ControlTable& table = *world_.schema.table;
    if (table.tagLookup < 0 || world_.mode.nestedCall) return false;
    if (call_.pdunum <= 0) return call_.pdunum == 0;
    return is_set(world_, kTagDecides) && !(table.flags & ZEQ_TABLE_PDU_BY_NUMBER);
}

TypeRef Decoder::find_type() {
    const TypeRef type = require_pdu(world_, call_.pdunum, Row::PduNumberOutOfRange, true);
    call_.note_pdu(world_, call_.pdunum);
    return type;
}

void Decoder::decode_PDU() {
    const bool tagTells = tag_tells_pdu();
    TypeRef type;
    if (!tagTells || call_.pdunum) type = find_type();  // a number must exist, even if the tag decides

    const uint8_t* const start = position_;
    Header header = read_header(start, inputEnd_);
    if (messageEnd_ == kNotRead)
        messageEnd_ =
            header.extent.is(Encoding::Indefinite) ? kIndefiniteMessage : address(header.extent.end);
    if (tagTells) {
        const ControlTable& table = *schema_.table;
        call_.pdunum = static_cast<int>(find_tag(table.tagTable + table.tagLookup, header.extent.tag()));
        if (!call_.pdunum) fail(world_, Row::PduTagNotRecognized, TagPair{header.extent.tag(), 0});
        type = find_type();
    }

    const Target target = outermost(type, call_.value);
    position_ = decode_whole(target, header.contents, pdu_extent(type, header.extent));
    if (position_ == cutEnd_) too_short(position_, 1);
}

// A value without a parent is held by its address, as a component behind a pointer would be.
Decoder::Target Decoder::outermost(const TypeRef& type, void** value) {
    const DecodePlan& plan = plans_.known(type.index());
    if (behind_pointer(type.record())) {
        *value = dallcOut(world_, sizeof(void*));
        return {&plan, static_cast<uint8_t*>(*value)};
    }
    auto* const held = new_work<TypeRecord>(world_, type.record());
    held->flags |= ZEQ_TYPE_BEHIND_POINTER;
    auto* const heldPlan = new_work<DecodePlan>(world_, plan);
    heldPlan->behindPointer = true;
    heldPlan->type = held;
    return {heldPlan, reinterpret_cast<uint8_t*>(value)};
}

// A PDU begins with its own tag, unless the application says otherwise. The form of another tag says nothing,
// either; strings may have both.
Extent Decoder::pdu_extent(const TypeRef& type, Extent extent) {
    const auto tags = type.tags();
    if (world_.mode.callFlags & IGNORE_PDU_TAG) {
        if (tags.size() != 1 || can_be_segmented(type) || extent.is(Encoding::Indefinite)) return extent;
        return {extent.end, extent.tag(),
                constructed_kind(type.kind()) ? Encoding::Constructed : Encoding::Primitive};
    }
    if (!tags.empty() && tags[0] != extent.tag())
        fail(world_, Row::PduTagMismatch, TagPair{extent.tag(), tags[0]});
    return extent;
}

// A value of another PDU, or the outermost one, which begins at `position_`.
const uint8_t* Decoder::decode_whole(Target target, const uint8_t* at, Extent extent) {
    const Restore outer(pdu_);
    pdu_ = target.plan->type;
    return decode_value(target, position_, at, extent);
}

}  // namespace qorvun::ber

using namespace qorvun;
using namespace qorvun::ber;

int zeqBerDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags) {
    return run_decoder(record, pdunum, input, value, flags,
                       {[](World& world, DecodeCall& call) { Decoder(world, call).decode_PDU(); }});
}
