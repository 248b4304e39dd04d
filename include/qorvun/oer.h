/* The Octet Encoding Rules and their canonical form (X.696): what generated code links.
 *
 * One coder serves both; applications choose with zeqSetEncodingRules(world, ZEQ_OER or ZEQ_COER) and call
 * zeqEncode and zeqDecode. An encoding may have no octets: it is then a NULL pointer with the length 0, and
 * is taken as input, too. */
#ifndef QORVUN_OER_H
#define QORVUN_OER_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* A type handler codes the values of some kinds. Generated code only passes its address to a link function;
 * the frame is the library's own. */
typedef struct OerDecodeFrame OerDecodeFrame;
typedef struct OerValueFrame OerValueFrame;
typedef void OerDecodeHandler(OerDecodeFrame *frame);
typedef void OerEncodeHandler(OerValueFrame *frame);

/* ---- link functions ---------------------------------------------------------------------- */

/* Link the decoder and the encoder: handlers[i] codes the types of kind kinds[i]. The arrays are read during
 * the call only. A value of a kind without a handler ends its call with ZEQ_NOT_SUPPORTED. C-OER also needs
 * ZEQ_BUILT_FOR_COER in the bitmap of zeqPrivateSetMoreFlags. */
ZEQ_API void zeqLinkDOer(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                         OerDecodeHandler *const *handlers);
ZEQ_API void zeqLinkEOer(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                         OerEncodeHandler *const *handlers);

/* The kind under which _zeq_do_skip_Type is linked. Only with it can a decoder drop the elements of a list
 * that exceed the application's limit, or the room of an extensible array. */
#define ZEQ_OER_SKIPPER 1000

/* The same for the forms of TIME types, by their numbers (ZEQ_PER_TIME_FORMS in qorvun/per.h). */
ZEQ_API void zeqLink_DOerTime(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                              OerDecodeHandler *const *handlers);
ZEQ_API void zeqLink_EOerTime(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                              OerEncodeHandler *const *handlers);

/* Lets REAL values be printed and checked; coding them takes their handlers only. */
ZEQ_API void zeqLinkOerReal(ZeqGlobal *world);

/* ---- what they install ------------------------------------------------------------------- */

/* As zeqEncode and zeqDecode, which call them with the flags of the call. After a failed decoding
 * zeqGetBytesReadByDecoder gives 0. */
ZEQ_API int zeqOerEncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output, uint32_t flags);
ZEQ_API int zeqOerDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value, uint32_t flags);

/* Prints one line of a trace; returns what zeqPrint does. */
ZEQ_API int zeqPrintOerValue(ZeqGlobal *world, TraceRecord *record);

/* ---- handlers of kinds -------------------------------------------------------------------
 * They are named after the stored forms, like those of qorvun/json.h, and serve the kinds that are listed
 * there; but `array_seqof` is for lists that lie INLINE, and `nlltrm_date_time` for TIME. */

ZEQ_API OerDecodeHandler _zeq_do_4byte_char, _zeq_do_array_objid, _zeq_do_array_seqof, _zeq_do_bool,
    _zeq_do_char_real, _zeq_do_choice, _zeq_do_containing, _zeq_do_encoded_objid, _zeq_do_enum,
    _zeq_do_fixed_octet, _zeq_do_huge_int, _zeq_do_int, _zeq_do_link_objid, _zeq_do_link_seqof,
    _zeq_do_mixed_real, _zeq_do_nlltrm_char, _zeq_do_nlltrm_date_time, _zeq_do_not_supported, _zeq_do_null,
    _zeq_do_opentype, _zeq_do_pad_bit, _zeq_do_pad_char, _zeq_do_real, _zeq_do_seq, _zeq_do_unbnd_bit,
    _zeq_do_unbnd_char, _zeq_do_unbnd_objid, _zeq_do_unbnd_octet, _zeq_do_unbnd_seqof, _zeq_do_utc_time;

ZEQ_API OerEncodeHandler _zeq_eo_4byte_char, _zeq_eo_array_seqof, _zeq_eo_bool, _zeq_eo_char_real,
    _zeq_eo_choice, _zeq_eo_containing, _zeq_eo_encoded_objid, _zeq_eo_enum, _zeq_eo_fixed_octet,
    _zeq_eo_huge_int, _zeq_eo_int, _zeq_eo_link_objid, _zeq_eo_link_seqof, _zeq_eo_mixed_real,
    _zeq_eo_nlltrm_char, _zeq_eo_nlltrm_date_time, _zeq_eo_not_supported, _zeq_eo_null, _zeq_eo_opentype,
    _zeq_eo_pad_bit, _zeq_eo_pad_char, _zeq_eo_real, _zeq_eo_seq, _zeq_eo_unbnd_bit, _zeq_eo_unbnd_char,
    _zeq_eo_unbnd_objid, _zeq_eo_unbnd_octet, _zeq_eo_unbnd_seqof, _zeq_eo_utc_time;

/* ---- handlers of time kinds; `unoptimized_time` is for all that travel as their text ------- */

ZEQ_API OerDecodeHandler _zeq_dot_any_date, _zeq_dot_any_year, _zeq_dot_any_year_month, _zeq_dot_date,
    _zeq_dot_date_time, _zeq_dot_duration_interval, _zeq_dot_hours, _zeq_dot_hours_and_diff,
    _zeq_dot_hours_utc, _zeq_dot_minutes, _zeq_dot_minutes_and_diff, _zeq_dot_minutes_utc,
    _zeq_dot_not_supported, _zeq_dot_time_of_day, _zeq_dot_time_of_day_and_diff,
    _zeq_dot_time_of_day_and_diff_and_fraction, _zeq_dot_time_of_day_and_fraction, _zeq_dot_time_of_day_utc,
    _zeq_dot_time_of_day_utc_and_fraction, _zeq_dot_unoptimized_time, _zeq_dot_year, _zeq_dot_year_month;

ZEQ_API OerEncodeHandler _zeq_eot_any_date, _zeq_eot_any_year, _zeq_eot_any_year_month, _zeq_eot_date,
    _zeq_eot_date_time, _zeq_eot_duration_interval, _zeq_eot_hours, _zeq_eot_hours_and_diff,
    _zeq_eot_hours_utc, _zeq_eot_minutes, _zeq_eot_minutes_and_diff, _zeq_eot_minutes_utc,
    _zeq_eot_not_supported, _zeq_eot_time_of_day, _zeq_eot_time_of_day_and_diff,
    _zeq_eot_time_of_day_and_diff_and_fraction, _zeq_eot_time_of_day_and_fraction, _zeq_eot_time_of_day_utc,
    _zeq_eot_time_of_day_utc_and_fraction, _zeq_eot_unoptimized_time, _zeq_eot_year, _zeq_eot_year_month;

/* ---- passing over a value: of any type, one that begins with its length, one of a TIME type ---- */

ZEQ_API OerDecodeHandler _zeq_do_skip_Type, _zeq_do_skip_length, _zeq_sot_date, _zeq_sot_date_time,
    _zeq_sot_duration_interval, _zeq_sot_hours, _zeq_sot_hours_and_diff, _zeq_sot_minutes,
    _zeq_sot_minutes_and_diff, _zeq_sot_time_of_day, _zeq_sot_time_of_day_and_diff,
    _zeq_sot_time_of_day_and_diff_and_fraction, _zeq_sot_time_of_day_and_fraction, _zeq_sot_year_month;

#ifdef __cplusplus
}
#endif

#endif
