// The entry of the decoder for OER and C-OER, and the handlers through which generated code reaches its
// parts.
#include "codec/decode_call.h"
#include "codec/handlers.h"
#include "core/call.h"
#include "oer/decoder.h"

namespace qorvun::oer {

const uint8_t* Decoder::decode_value(const ValueSlot& slot, const uint8_t* at) {
    if (trace_) trace_.begin(slot.type.record());
    OerDecodeHandler* const handler =
        handler_in<OerDecodeFrame>(world_.handlers.oerDecodeHandlers, slot.type->kind);
    OerDecodeFrame frame{*this, slot, at};
    (handler ? handler : _zeq_do_not_supported)(&frame);
    if (trace_) trace_.end();
    return frame.at;
}

const uint8_t* Decoder::decode_unusual(unsigned type, uint8_t* place, const uint8_t* at) {
    return decode_value(ValueSlot::in_parent({schema_, plan_of(type).type}, place), at);
}

namespace {

void walk(World& world, DecodeCall& call) {
    const TypeRef type = require_pdu(world, call.pdunum, Row::PduNumberOutOfRange, true);
    call.note_pdu(world, call.pdunum);
    world.mode.exactSizes = true;

    static constexpr uint8_t kNothing = 0;  // no position is NULL, not even in an empty input
    const uint8_t* const start = call.input.empty() ? &kNothing : call.input.data();
    const uint8_t* const end = Decoder(world, {start, call.input.size()}).decode_PDU(type, call.value, start);
    call.consumed = static_cast<uint64_t>(end - start);
}

constexpr DecodeRule kRule{.walk = walk, .traceTotal = [](World& world, const DecodeCall& call) {
                               trace_total(world, call.consumed);
                           }};

template <auto kDecode>
void with_parts(OerDecodeFrame* frame) {
    frame->at = (frame->decoder.*kDecode)(frame->slot, frame->at);
}

template <auto kDecode>
void as_record(OerDecodeFrame* frame) {
    uint8_t* const place = new_value(frame->decoder.world(), frame->slot).place;
    frame->at = (frame->decoder.*kDecode)(frame->decoder.plan_of(frame->slot.type.index()), place, frame->at);
}

template <auto kDecode>
void simple(OerDecodeFrame* frame) {
    const Frame named(frame->decoder.world(), &frame->slot.type.record());
    with_parts<kDecode>(frame);
}

}  // namespace

}  // namespace qorvun::oer

using namespace qorvun;
using namespace qorvun::oer;

int zeqOerDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value, uint32_t flags) {
    const int code = run_decoder(record, pdunum, input, value, flags, kRule);
    if (code) record->bytesConsumed = 0;
    return code;
}

// clang-format off
void _zeq_do_seq(OerDecodeFrame* frame)           { as_record<&Decoder::decode_components>(frame); }
void _zeq_do_choice(OerDecodeFrame* frame)        { as_record<&Decoder::decode_choice>(frame); }
void _zeq_do_unbnd_seqof(OerDecodeFrame* frame)   { with_parts<&Decoder::decode_elements>(frame); }
void _zeq_do_opentype(OerDecodeFrame* frame)      { with_parts<&Decoder::decode_open_type>(frame); }
void _zeq_do_containing(OerDecodeFrame* frame)    { with_parts<&Decoder::decode_contained>(frame); }
void _zeq_do_null(OerDecodeFrame* frame)          { simple<&Decoder::decode_null>(frame); }
void _zeq_do_bool(OerDecodeFrame* frame)          { simple<&Decoder::decode_boolean>(frame); }
void _zeq_do_int(OerDecodeFrame* frame)           { simple<&Decoder::decode_integer>(frame); }
void _zeq_do_enum(OerDecodeFrame* frame)          { simple<&Decoder::decode_enumerated>(frame); }
void _zeq_do_huge_int(OerDecodeFrame* frame)      { simple<&Decoder::decode_huge>(frame); }
void _zeq_do_real(OerDecodeFrame* frame)          { simple<&Decoder::decode_real>(frame); }
void _zeq_do_unbnd_objid(OerDecodeFrame* frame)   { simple<&Decoder::decode_arcs>(frame); }
void _zeq_do_encoded_objid(OerDecodeFrame* frame) { simple<&Decoder::decode_encoded_oid>(frame); }
void _zeq_do_unbnd_bit(OerDecodeFrame* frame)     { simple<&Decoder::decode_bits>(frame); }
void _zeq_do_unbnd_octet(OerDecodeFrame* frame)   { simple<&Decoder::decode_octets>(frame); }
void _zeq_do_unbnd_char(OerDecodeFrame* frame)    { simple<&Decoder::decode_characters>(frame); }
void _zeq_do_4byte_char(OerDecodeFrame* frame)    { simple<&Decoder::decode_wide_characters>(frame); }
void _zeq_do_utc_time(OerDecodeFrame* frame)      { simple<&Decoder::decode_useful_time>(frame); }

void _zeq_dot_date_time(OerDecodeFrame* frame)         { simple<&Decoder::decode_time_fields>(frame); }
void _zeq_dot_duration_interval(OerDecodeFrame* frame) { simple<&Decoder::decode_duration>(frame); }
void _zeq_dot_unoptimized_time(OerDecodeFrame* frame)  { simple<&Decoder::decode_time_text>(frame); }
// clang-format on

void _zeq_do_nlltrm_date_time(OerDecodeFrame* frame) {
    const auto slot = static_cast<unsigned>(time_shape(frame->slot.type.record()).handler);
    OerDecodeHandler* const handler =
        handler_in<OerDecodeFrame>(frame->decoder.world().handlers.oerTimeDecodeHandlers, slot);
    (handler ? handler : _zeq_do_not_supported)(frame);
}

void _zeq_do_skip_Type(OerDecodeFrame* frame) {
    frame->at = frame->decoder.skip_type(frame->slot.type, frame->at);
}

void _zeq_do_skip_length(OerDecodeFrame* frame) {
    frame->at = frame->decoder.skip_length(frame->at);
}

void _zeq_do_not_supported(OerDecodeFrame* frame) {
    const Frame named(frame->decoder.world(), &frame->slot.type.record());
    fail(frame->decoder.world(), Row::NotImplemented);
}

QORVUN_ALSO_NAMED(_zeq_do_unbnd_seqof, _zeq_do_array_seqof, _zeq_do_link_seqof);
QORVUN_ALSO_NAMED(_zeq_do_real, _zeq_do_char_real, _zeq_do_mixed_real);
QORVUN_ALSO_NAMED(_zeq_do_unbnd_objid, _zeq_do_array_objid, _zeq_do_link_objid);
QORVUN_ALSO_NAMED(_zeq_do_unbnd_bit, _zeq_do_pad_bit);
QORVUN_ALSO_NAMED(_zeq_do_unbnd_octet, _zeq_do_fixed_octet);
QORVUN_ALSO_NAMED(_zeq_do_unbnd_char, _zeq_do_nlltrm_char, _zeq_do_pad_char);
QORVUN_ALSO_NAMED(_zeq_do_not_supported, _zeq_dot_not_supported);
QORVUN_ALSO_NAMED(_zeq_dot_date_time, _zeq_dot_year, _zeq_dot_any_year, _zeq_dot_year_month,
                  _zeq_dot_any_year_month, _zeq_dot_date, _zeq_dot_any_date, _zeq_dot_hours,
                  _zeq_dot_hours_utc, _zeq_dot_hours_and_diff, _zeq_dot_minutes, _zeq_dot_minutes_utc,
                  _zeq_dot_minutes_and_diff, _zeq_dot_time_of_day, _zeq_dot_time_of_day_utc,
                  _zeq_dot_time_of_day_and_diff, _zeq_dot_time_of_day_and_fraction,
                  _zeq_dot_time_of_day_utc_and_fraction, _zeq_dot_time_of_day_and_diff_and_fraction);
QORVUN_ALSO_NAMED(_zeq_do_skip_Type, _zeq_sot_year_month, _zeq_sot_date, _zeq_sot_hours,
                  _zeq_sot_hours_and_diff, _zeq_sot_minutes, _zeq_sot_minutes_and_diff, _zeq_sot_time_of_day,
                  _zeq_sot_time_of_day_and_diff, _zeq_sot_time_of_day_and_fraction,
                  _zeq_sot_time_of_day_and_diff_and_fraction, _zeq_sot_date_time, _zeq_sot_duration_interval);
