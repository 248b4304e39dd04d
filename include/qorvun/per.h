/* The Packed Encoding Rules (X.691): ALIGNED and UNALIGNED, basic and canonical.
 *
 * Generated code links them; an application chooses one with zeqSetEncodingRules and calls zeqEncode
 * and zeqDecode. Nothing in an encoding tells its type, so zeqDecode needs the PDU number, unless the
 * table has one PDU only. zeqDetermineNumberOfPadBits tells how many bits of the last octet are unused.
 */
#ifndef QORVUN_PER_H
#define QORVUN_PER_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- linking ----------------------------------------------------------------------------- */

/* The canonical variants also need ZEQ_BUILT_FOR_CPER or ZEQ_BUILT_FOR_CUPER in the bitmap of
 * zeqPrivateSetMoreFlags. */
ZEQ_API void zeqLinkPer(ZeqGlobal *world);

/* Without it, a REAL value gives ZEQ_REAL_NOT_LINKED. */
ZEQ_API void zeqLinkPerReal(ZeqGlobal *world);

typedef void PerTimeHandler(ZeqGlobal *world);

/* `handlers[i]` serves the TIME types of the form `kinds[i]`; a value of any other form gives
 * ZEQ_NOT_SUPPORTED. The forms of the date and the time inside of a form need no handlers. */
ZEQ_API void zeqLink_DPerTime(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                              PerTimeHandler *const *handlers);
ZEQ_API void zeqLink_EPerTime(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                              PerTimeHandler *const *handlers);

/* The handlers are _zeq_dpt_FORM for decoding and _zeq_ept_FORM for encoding; nobody but the library
 * calls them. Form 0 is `mixed`, which holds any value; these are the forms 1 to 53. */
/* clang-format off */
#define ZEQ_PER_TIME_FORMS(X) \
    X(century) X(any_century) X(year) X(any_year) X(year_month) X(any_year_month) X(date) \
    X(any_date) X(year_day) X(any_year_day) X(year_week) X(any_year_week) X(year_week_day) \
    X(any_year_week_day) X(hours) X(hours_utc) X(hours_and_diff) X(minutes) X(minutes_utc) \
    X(minutes_and_diff) X(time_of_day) X(time_of_day_utc) X(time_of_day_and_diff) \
    X(hours_and_fraction) X(hours_utc_and_fraction) X(hours_and_diff_and_fraction) \
    X(minutes_and_fraction) X(minutes_utc_and_fraction) X(minutes_and_diff_and_fraction) \
    X(time_of_day_and_fraction) X(time_of_day_utc_and_fraction) X(time_of_day_and_diff_and_fraction) \
    X(date_time) X(start_end_date_interval) X(start_end_time_interval) \
    X(start_end_date_time_interval) X(duration_interval) X(start_date_duration_interval) \
    X(start_time_duration_interval) X(start_date_time_duration_interval) \
    X(duration_end_date_interval) X(duration_end_time_interval) X(duration_end_date_time_interval) \
    X(rec_start_end_date_interval) X(rec_start_end_time_interval) \
    X(rec_start_end_date_time_interval) X(rec_duration_interval) X(rec_start_date_duration_interval) \
    X(rec_start_time_duration_interval) X(rec_start_date_time_duration_interval) \
    X(rec_duration_end_date_interval) X(rec_duration_end_time_interval) \
    X(rec_duration_end_date_time_interval)
/* clang-format on */

#define ZEQ_PER_TIME_HANDLERS(form) ZEQ_API PerTimeHandler _zeq_dpt_##form, _zeq_ept_##form;
ZEQ_PER_TIME_HANDLERS(mixed)
ZEQ_PER_TIME_FORMS(ZEQ_PER_TIME_HANDLERS)
ZEQ_PER_TIME_HANDLERS(not_supported)
#undef ZEQ_PER_TIME_HANDLERS

/* ---- what zeqEncode and zeqDecode call --------------------------------------------------- */

/* The variant is that of the rules in force; `flags` stand in place of the world's. */
ZEQ_API int zeqPerEncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output, uint32_t flags);
ZEQ_API int zeqPerDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value, uint32_t flags);

/* Prints one line of a trace. */
ZEQ_API int zeqPrintPerValue(ZeqGlobal *world, TraceRecord *record);

/* ---- large permitted alphabets ----------------------------------------------------------- */

/* `alphabet` is the tree with indexes (qorvun/constraints.h) of a BMPString or UniversalString. Its flat
 * form lists the characters in order: a single one as itself, a range as its first one, two full stops
 * and its last one, a short list as its first and its last one. `*index` begins as 0 and counts the
 * characters. The first function adds the words of that form to `*words`; the second writes them at
 * `*output` and moves that on. */
ZEQ_API void zeqMultiPlaneAlphabetLength(const uint32_t *alphabet, uint32_t *index, uint32_t *words);
ZEQ_API void zeqMultiPlaneAlphabet(const uint32_t *alphabet, uint32_t *index, uint32_t **output);

#ifdef __cplusplus
}
#endif

#endif
