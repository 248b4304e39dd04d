// The entry of the encoder for OER and C-OER, what all its writers share, and the handlers through which
// generated code reaches them.
#include "codec/encode_call.h"
#include "codec/handlers.h"
#include "oer/encoder.h"

namespace qorvun::oer {

// A type whose plan has the form Components goes straight to encode_other; any other passes
// through encode_value and its linked handler, and then the total is traced.
uint8_t* Encoder::encode_PDU(const ValueRef& value, uint8_t* at) {
    const unsigned type = value.type.index();
    if (plans_[type].form == Form::Components) return encode_other(type, value.place, at);
    at = encode_value(value, at);
    if (trace_) trace_total(world_, out_.written(at));
    return at;
}

uint8_t* Encoder::encode_value(const ValueRef& held, uint8_t* at) {
    if (trace_) trace_.begin(held.type.record());
    const ValueRef value = held.follow();
    if (!value.place) {
        // Opened only for the failure, so that the error is raised within a frame of this type.
        const Frame named(world_, &value.type.record());
        fail(world_, Row::NullPointerInValue);
    }
    // The handler is looked up by the kind of the type. If there is none, _zeq_eo_not_supported
    // fails, so the lines behind the call run only after a handler has done its work.
    OerEncodeHandler* const handler =
        handler_in<OerValueFrame>(world_.handlers.oerEncodeHandlers, value.type->kind);
    // Handlers return nothing: they move frame.at, and that is the position given back.
    OerValueFrame frame{*this, value, at};
    (handler ? handler : _zeq_eo_not_supported)(&frame);
    if (trace_) trace_.end();
    return frame.at;
}

uint8_t* Encoder::encode_unusual(unsigned type, uint8_t* place, uint8_t* at) {
    return encode_value({{schema_, plan_of(type).type}, place, true}, at);
}

// X.696 8.7
uint8_t* Encoder::write_tag(uint8_t* at, uint16_t tag) {
    // The two highest bits of a tag are its class, the other 14 its number; the shift brings the
    // class to the top of the octet. 0x8005 is written as 0x85.
    const unsigned tagClass = tag >> 8 & 0xC0, number = tag & 0x3FFF;
    if (number < kLongTag) return write_char(at, tagClass | number);
    at = write_char(at, tagClass | kLongTag);
    // Long numbers go out in groups of 7 bits, the upper one marked with 0x80: 200 gives 0x81
    // 0x48. Two groups hold all 14 bits, so no loop is needed.
    if (number >= 0x80) at = write_char(at, 0x80 | number >> 7);
    return write_char(at, number & 0x7F);
}

// The contents begin at the mark `start`, behind the octet that was reserved.
uint8_t* Encoder::patch_length(uint64_t start, uint8_t* at) {
    const uint64_t length = out_.written(at) - start;
    const unsigned more = length < kLongLength ? 0 : uint_length(length);
    // The contents are shifted before the length is written, or its further octets would overwrite
    // them. 300 octets of contents need two more: 0x82 0x01 0x2C.
    if (more) at = out_.insert(at, start, more);
    // While only counting there is nothing to write into, but the octets inserted above must still
    // have been counted.
    if (out_.counting()) return at;
    uint8_t* next = out_.at(start - 1);
    *next++ = static_cast<uint8_t>(more ? 0x80 | more : length);
    for (unsigned left = more; left-- > 0;) *next++ = static_cast<uint8_t>(length >> (8 * left));
    return at;
}

namespace {

// Each walk gets an Encoder of its own, so no Encoder state passes from one walk to another.
uint8_t* walk(World& world, EncodeCall& call, Output& out) {
    return Encoder(world, out).encode_PDU(call.value, out.start());
}

constexpr EncodeRule kRule{.walk = walk, .tracesLengthQuery = true};

// The writer is a template argument, so each handler below is a plain function of the one
// signature. No Frame is opened here, unlike in `simple`.
template <auto kEncode>
void with_parts(OerValueFrame* frame) {
    frame->at = (frame->encoder.*kEncode)(frame->value, frame->at);
}

// Writers of records and choices take the plan and the bare place instead of a ValueRef; plan_of
// finds the plan by the type's index.
template <auto kEncode>
void as_record(OerValueFrame* frame) {
    frame->at = (frame->encoder.*kEncode)(frame->encoder.plan_of(frame->value.type.index()),
                                          frame->value.place, frame->at);
}

template <auto kEncode>
void simple(OerValueFrame* frame) {
    // The frame has to stay open during the call, so that errors of the writer are raised within
    // it.
    const Frame named(frame->encoder.world(), &frame->value.type.record());
    with_parts<kEncode>(frame);
}

}  // namespace

}  // namespace qorvun::oer

using namespace qorvun;
using namespace qorvun::oer;

int zeqOerEncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    return run_encoder(record, pdunum, value, output, flags, kRule);
}

// clang-format off
void _zeq_eo_seq(OerValueFrame* frame)           { as_record<&Encoder::encode_components>(frame); }
void _zeq_eo_choice(OerValueFrame* frame)        { as_record<&Encoder::encode_choice>(frame); }
void _zeq_eo_unbnd_seqof(OerValueFrame* frame)   { with_parts<&Encoder::encode_elements>(frame); }
void _zeq_eo_opentype(OerValueFrame* frame)      { with_parts<&Encoder::encode_open_type>(frame); }
void _zeq_eo_containing(OerValueFrame* frame)    { with_parts<&Encoder::encode_contained>(frame); }
void _zeq_eo_null(OerValueFrame* frame)          { simple<&Encoder::encode_null>(frame); }
void _zeq_eo_bool(OerValueFrame* frame)          { simple<&Encoder::encode_boolean>(frame); }
void _zeq_eo_int(OerValueFrame* frame)           { simple<&Encoder::encode_integer>(frame); }
void _zeq_eo_enum(OerValueFrame* frame)          { simple<&Encoder::encode_enumerated>(frame); }
void _zeq_eo_huge_int(OerValueFrame* frame)      { simple<&Encoder::encode_huge>(frame); }
void _zeq_eo_real(OerValueFrame* frame)          { simple<&Encoder::encode_real>(frame); }
void _zeq_eo_unbnd_objid(OerValueFrame* frame)   { simple<&Encoder::encode_arcs>(frame); }
void _zeq_eo_encoded_objid(OerValueFrame* frame) { simple<&Encoder::encode_encoded_oid>(frame); }
void _zeq_eo_unbnd_bit(OerValueFrame* frame)     { simple<&Encoder::encode_bits>(frame); }
void _zeq_eo_unbnd_octet(OerValueFrame* frame)   { simple<&Encoder::encode_octets>(frame); }
void _zeq_eo_unbnd_char(OerValueFrame* frame)    { simple<&Encoder::encode_characters>(frame); }
void _zeq_eo_4byte_char(OerValueFrame* frame)    { simple<&Encoder::encode_wide_characters>(frame); }
void _zeq_eo_utc_time(OerValueFrame* frame)      { simple<&Encoder::encode_useful_time>(frame); }

void _zeq_eot_date_time(OerValueFrame* frame)         { simple<&Encoder::encode_time_fields>(frame); }
void _zeq_eot_duration_interval(OerValueFrame* frame) { simple<&Encoder::encode_duration>(frame); }
void _zeq_eot_unoptimized_time(OerValueFrame* frame)  { simple<&Encoder::encode_time_text>(frame); }
// clang-format on

void _zeq_eo_nlltrm_date_time(OerValueFrame* frame) {
    // A second lookup: the shape of the time picks the slot among the time handlers. An empty slot
    // fails in the same way as a kind without a handler.
    const auto slot = static_cast<unsigned>(time_shape(frame->value.type.record()).handler);
    OerEncodeHandler* const handler =
        handler_in<OerValueFrame>(frame->encoder.world().handlers.oerTimeEncodeHandlers, slot);
    (handler ? handler : _zeq_eo_not_supported)(frame);
}

// It opens a frame of its own, as the lookups that fall back on it have opened none for this
// value, and it does not come back.
void _zeq_eo_not_supported(OerValueFrame* frame) {
    const Frame named(frame->encoder.world(), &frame->value.type.record());
    fail(frame->encoder.world(), Row::NotImplemented);
}

// A writer gets the ValueRef and the position but not the handler's name, so whatever sets these
// representations apart must come from the type or the value.
QORVUN_ALSO_NAMED(_zeq_eo_unbnd_seqof, _zeq_eo_array_seqof, _zeq_eo_link_seqof);
QORVUN_ALSO_NAMED(_zeq_eo_real, _zeq_eo_char_real, _zeq_eo_mixed_real);
QORVUN_ALSO_NAMED(_zeq_eo_unbnd_objid, _zeq_eo_link_objid);
QORVUN_ALSO_NAMED(_zeq_eo_unbnd_bit, _zeq_eo_pad_bit);
QORVUN_ALSO_NAMED(_zeq_eo_unbnd_octet, _zeq_eo_fixed_octet);
QORVUN_ALSO_NAMED(_zeq_eo_unbnd_char, _zeq_eo_nlltrm_char, _zeq_eo_pad_char);
QORVUN_ALSO_NAMED(_zeq_eo_not_supported, _zeq_eot_not_supported);
QORVUN_ALSO_NAMED(_zeq_eot_date_time, _zeq_eot_year, _zeq_eot_any_year, _zeq_eot_year_month,
                  _zeq_eot_any_year_month, _zeq_eot_date, _zeq_eot_any_date, _zeq_eot_hours,
                  _zeq_eot_hours_utc, _zeq_eot_hours_and_diff, _zeq_eot_minutes, _zeq_eot_minutes_utc,
                  _zeq_eot_minutes_and_diff, _zeq_eot_time_of_day, _zeq_eot_time_of_day_utc,
                  _zeq_eot_time_of_day_and_diff, _zeq_eot_time_of_day_and_fraction,
                  _zeq_eot_time_of_day_utc_and_fraction, _zeq_eot_time_of_day_and_diff_and_fraction);
