// The entry of the encoder, and the element around each value.
#include "xer/encoder.h"
#include "xer/trace.h"
#include "xml/type_names.h"

namespace qorvun::xer {

// Canonical output is compact whatever COMPACT_XER_ENCODING says, because out_ gets either
// condition.
Encoder::Encoder(World& world, Output& output, uint32_t flags)
    : world_(world),
      flags_(flags),
      canonical_(world.record->encodingRules == ZEQ_CXER),
      checking_(!(flags & NOCONSTRAIN)),
      out_(world, output, canonical_ || flags & COMPACT_XER_ENCODING),
      plans_(world),
      user_(world, UserEncoding::kXml) {
    if (world.mode.tracing) return;
    // A kind gets its bit only if the world's table holds _zeq_ex_unbnd_char for it, so one with
    // another handler stays unmarked. Under a trace the constructor has returned by now and marks
    // none.
    for (const unsigned kind : {ZEQ_KIND_CHARS_INLINE, ZEQ_KIND_CHARS_TERMINATED, ZEQ_KIND_CHARS_POINTER})
        if (handler_in<XerValueFrame>(world.handlers.xerEncodeHandlers, kind) == _zeq_ex_unbnd_char)
            plainKinds_ |= 1u << kind;
}

uint8_t* Encoder::encode_document(const ValueRef& value) {
    // Only the outermost call under the basic rules writes a prolog; the output of a nested call
    // goes into another document, where a prolog can't stand.
    if (!canonical_ && !world_.mode.nestedCall) out_.prolog();
    const Plan& plan = plans_.of(value.type);
    _zeq_ex_Type(plan, {value.place}, &plan.name, 0);
    uint8_t* const end = out_.finish();
    if (world_.mode.tracing) trace_total(world_, out_.written());
    return end;
}

// A kind whose values are all empty has no handler.
[[gnu::always_inline]] inline void Encoder::write_element(XerValueFrame& frame) {
    // Emptiness is settled before any tag is written, since an empty value gets one empty-element
    // tag in place of the pair. Plans with hasContent skip the test, and with it the refusals in
    // _isEmptyVal.
    if (!frame.plan.hasContent && _isEmptyVal(frame, frame.plan, frame.value)) return empty_tag(frame.name);
    const Kind kind = frame.plan.type.kind();
    XerEncodeHandler* const handler = handler_of(frame.plan);
    if (!handler) fail(world_, Row::NotImplemented);
    // These handlers write their own tags: only after looking at the stored or encoded contents
    // can they tell whether a pair or an empty-element tag is due.
    if (is_fixed_open_type(kind) || kind == Kind::Contained) return handler(&frame);
    start_tag(frame.name);
    handler(&frame);
    end_tag(frame.name);
}

void Encoder::encode_any_value(const Plan& plan, Held value, const ElementName* name, unsigned level) {
    // The pointer is followed before the null test below, so that a null pointer in the value is
    // caught there too. The place inside the parent is given up for the address it holds.
    if (behind_pointer(plan.type.record())) value = {load<uint8_t*>(value.place)};
    XerValueFrame frame{
        {world_, &plan.type.record()}, *this, plan, {plan.type, value.place, value.inParent}, name, level};
    // A missing value takes this way in order to be refused; write_element can therefore count on
    // a place.
    if (is_watched(plan) || !value.place) [[unlikely]]
        return write_unusual_element(frame);
    write_element(frame);
}

namespace {

void trace_opening(World& world, const ValueRef& value) {
    using enum TraceRecord::Category;
    switch (value.type.family()) {
        case Family::Components:
            return trace_before_parts(world, FieldCount, value.type->count);
        case Family::Choice:
            // The stored number counts alternatives from 1 and the trace from 0: a stored 3 is
            // shown as 2.
            return trace_before_parts(world, Index, value.count_field() - 1);
        case Family::SetOf:
        case Family::SequenceOf:
            return trace_before_parts(world, Count, Elements(value).count());
        case Family::Contained:
            return trace_before_parts(world, FieldCount, 0);
        default:
            return;
    }
}

}  // namespace

// The same under a trace, for the types that functions of the application write or refer to, and for a value
// that isn't there.
void Encoder::write_unusual_element(XerValueFrame& frame) {
    const bool tracing = world_.mode.tracing;
    // The line is noted before the null check, so that a failure there already finds this value's
    // line. The record it replaces is that of the enclosing value and is put back once this one is
    // written.
    const TraceRecord outer = tracing ? note_unfinished_line(world_, own_line(world_)) : TraceRecord{};
    if (!frame.value.place) fail(world_, Row::NullPointerInValue);
    user_.remember(frame.value);
    if (user_.encodes(frame.plan.type.record()))
        write_user_text(frame);
    else if (tracing)
        write_traced_element(frame);
    else
        write_element(frame);
    if (tracing) note_unfinished_line(world_, outer);
}

void Encoder::write_traced_element(XerValueFrame& frame) {
    trace_opening(world_, frame.value);
    const uint64_t start = out_.written();
    write_element(frame);
    const uint64_t size = out_.written() - start;
    const uint64_t tags = frame.name ? frame.name->start_tag().size() + frame.name->end_tag().size() : 0;
    const bool isStored = frame.plan.family == Family::OpenType;
    // The length shown is that of the content alone: <a>5</a> has 8 octets, less 7 for the tags,
    // which leaves 1. An empty <a/> has 4, fewer than the pair, and the minimum keeps the unsigned
    // difference at 0 instead of wrapping.
    trace_leaf(world_, frame.value,
               isStored ? OpenTypeRef(frame.value).length() : size - std::min(size, tags));
}

void Encoder::write_user_text(XerValueFrame& frame) {
    _isEmptyVal(frame, frame.plan, frame.value);  // for what it refuses
    const UserEncodingResult result = user_.encode(frame.value);
    const std::string_view text(result.text, result.length);
    if (text.empty()) {
        empty_tag(frame.name);
    } else {
        start_tag(frame.name);
        out_.write(text);
        end_tag(frame.name);
    }
    if (world_.mode.tracing) trace_user_text(world_, text);
    // The text is only a view of the function's result, so the release has to follow its last use,
    // in the trace.
    user_.release();
}

}  // namespace qorvun::xer

using namespace qorvun;
using namespace qorvun::xer;

int zeqXerEncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    static constexpr EncodeRule kRule{
        .walk =
            [](World& world, EncodeCall& call, Output& out) {
                return Encoder(world, out, world.mode.callFlags).encode_document(call.value);
            },
        .typeName = name_in_message,
        .tracesLengthQuery = true};
    const auto ofWorld = static_cast<uint32_t>(record->encodingFlags);
    // A listed flag counts if either the call or the world sets it, so a call can't switch off
    // what its world has switched on. Other flags of the world are masked out.
    constexpr uint32_t kAlsoOfWorld = COMPACT_XER_ENCODING | ZEQ_CHECK_STORED_XML | IGNORE_DEFER_DECODING |
                                      AUTOMATIC_ENCDEC | NOCONSTRAIN | DETERMINE_ENC_LENGTH;
    return run_encoder(record, pdunum, value, output, flags | (ofWorld & kAlsoOfWorld), kRule);
}

void _zeq_ex_not_supported(XerValueFrame* frame) {
    // The same row that write_element reports for a kind without a handler.
    fail(frame->encoder.world(), Row::NotImplemented);
}
