/* Services on values and their parts: comparing, copying, and conversions between stored values, numbers and
 * texts. Values and PDU numbers are passed as to zeqEncode. */
#ifndef QORVUN_VALUES_H
#define QORVUN_VALUES_H

#include <time.h>

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- comparing and copying --------------------------------------------------------------------
 * DONT_DO_ENCODED and DONT_DO_DECODED leave out one half of open types and contained values. These calls
 * write no message. */

/* 0 when both are the same value; anything else when they differ or can't be compared. An absent component
 * equals its DEFAULT, and the order of a SET OF doesn't count. Two of them in the same order take one
 * comparison for each element; in different orders, up to their count times their count. */
ZEQ_API int zeqCmpValue(ZeqGlobal *world, int pdunum, void *a, void *b);

/* The same for two OpenTypeValues. */
ZEQ_API int zeqCmpOpenType(ZeqGlobal *world, void *a, void *b);

/* Set `*destination` to NULL: it receives a copy for zeqFreePDU, which shares with its source only what a
 * release leaves alone: octets in a decoder's input, and the DEFAULT of an absent extension addition. An open
 * type whose decoded value points into its encoding keeps that, even under DONT_DO_ENCODED.
 * Anything but NULL in `*destination` is taken for a buffer, aligned to 8, of zeqGetDecodingLength octets,
 * unless that length is 0. */
ZEQ_API int zeqCpyValue(ZeqGlobal *world, int pdunum, void *source, void **destination);

/* For generated code. Unlike the others it gives 1 for equal values. With `pointered`, values of a type that
 * lies behind a pointer are passed by the pointers' addresses. */
ZEQ_API int zeqCmpObjects(void *a, void *b, TypeRecord *type, ZeqGlobal *world, int pointered);

/* By TypeKind: which way of comparing its values need. */
ZEQ_API extern const uint8_t typeComplexity[79];

/* ---- REAL -------------------------------------------------------------------------------------
 * A float or double holds an infinity as the largest finite number of its width. `size` is 4 or 8. */

enum RealSpecialKind {
    ZEQ_REAL_ORDINARY = -1,
    ZEQ_REAL_PLUS_ZERO = 0,
    ZEQ_REAL_PLUS_INFINITY = 0x40,
    ZEQ_REAL_MINUS_INFINITY = 0x41,
    ZEQ_REAL_NOT_A_NUMBER = 0x42,
    ZEQ_REAL_MINUS_ZERO = 0x43
};

ZEQ_API int zeq_get_float_special_value_kind(const void *value, int size);

/* 1 or 0. */
ZEQ_API int zeq_is_float_special_value(const void *value, int size, uint32_t kind);

/* 1 when it was stored; 0 for plus zero and for what is no kind. */
ZEQ_API int zeq_set_float_special_value(void *value, int size, uint32_t kind);

/* A constant text such as "PLUS-INFINITY", or "PLUS_INFINITY" with `underscore`; NULL for ordinary
 * numbers. */
ZEQ_API const char *zeq_get_float_special_kind_string(uint32_t kind, int underscore);
ZEQ_API const char *zeq_get_float_special_value_string(const void *value, int size, int underscore);

/* Orders two decimal texts by their values: -1, 0 or 1. */
ZEQ_API int zeqFcmp(const char *a, const char *b);

/* ---- HUGE INTEGER -----------------------------------------------------------------------------
 * Big-endian octets, in two's complement unless `isUnsigned` or `flags` is 1. */

/* -1, 0 or 1. */
ZEQ_API int zeqCmpHugeInt(uint32_t lengthA, const uint8_t *a, uint32_t lengthB, const uint8_t *b,
                          int isUnsigned);

/* `*length` is the size of `buffer` on entry, at least one octet more than the longer operand, and that of
 * the result on return. The result lies at the end of the buffer; its first octet is returned. A difference
 * is unsigned, so a must not be less than b. */
ZEQ_API uint8_t *zeqAddHugeInt(uint32_t lengthA, const uint8_t *a, uint32_t lengthB, const uint8_t *b,
                               uint32_t *length, uint8_t *buffer, int flags);
ZEQ_API uint8_t *zeqSubHugeInt(uint32_t lengthA, const uint8_t *a, uint32_t lengthB, const uint8_t *b,
                               uint32_t *length, uint8_t *buffer, int flags);

/* Both drop needless leading octets. The first moves the rest to the front and returns its length; the second
 * moves `*octets`, which then is no address to release. */
ZEQ_API uint32_t zeqHugeIntToCanonical(uint8_t *octets, uint32_t length, int isUnsigned);
ZEQ_API uint8_t *zeqToCanonicalHugeInt(uint32_t *length, uint8_t **octets, int isUnsigned);

/* "0x...". The text belongs to the world: don't release it. It lasts until the world's next call, or, in a
 * function that the library calls, as long as that call. Outside of calls it is NULL for more than 1022
 * octets. */
ZEQ_API char *zeqHugeToHexString(ZeqGlobal *world, uint32_t length, const uint8_t *octets, int isUnsigned);

/* The bounds that PER sees; they lie in the control table. An absent one is 0 and NULL. */
ZEQ_API void zeqGetHugeIntBounds(ZeqGlobal *world, TypeRecord *type, uint32_t *lowerLength, uint8_t **lower,
                                 uint32_t *upperLength, uint8_t **upper);

/* ---- OBJECT IDENTIFIER and RELATIVE-OID -------------------------------------------------------
 * Between contents octets and texts: DotVal is "1.2.840", AsnVal is "{ 1 2 840 }". A result record with an
 * address and a length is the caller's buffer (ZEQ_BUFFER_TOO_SMALL); any other gets memory for
 * zeqFreeMemory, 2048 octets at most: a longer text is cut there, and must be released although the result is
 * ZEQ_BUFFER_TOO_SMALL. The length of a text counts its NUL. ZEQ_BAD_INPUT: bad octets; ZEQ_LIMIT_EXCEEDED: a
 * bad text; ZEQ_OUT_OF_RANGE: a bad arc. */

ZEQ_API int zeqDotValToEncodedOid(ZeqGlobal *world, const char *text, EncodedOid *oid);
ZEQ_API int zeqAsnValToEncodedOid(ZeqGlobal *world, const char *text, EncodedOid *oid);
ZEQ_API int zeqEncodedOidToDotVal(ZeqGlobal *world, EncodedOid *oid, DataBuffer *text);
ZEQ_API int zeqEncodedOidToAsnVal(ZeqGlobal *world, EncodedOid *oid, DataBuffer *text);

ZEQ_API int zeqDotValToEncodedRelOid(ZeqGlobal *world, const char *text, EncodedOid *oid);
ZEQ_API int zeqAsnValToEncodedRelOid(ZeqGlobal *world, const char *text, EncodedOid *oid);
ZEQ_API int zeqEncodedRelOidToDotVal(ZeqGlobal *world, EncodedOid *oid, DataBuffer *text);
ZEQ_API int zeqEncodedRelOidToAsnVal(ZeqGlobal *world, EncodedOid *oid, DataBuffer *text);

/* ---- UTCTime and GeneralizedTime as numbers ---------------------------------------------------
 * Every fault is ZEQ_BAD_TIME. The world may be NULL; under its canonical rules only canonical times pass. No
 * result pointer may be NULL. `fraction` is the digits behind the seconds and `precision` their count: .050
 * is 50 and 3. `difference` is minutes east of UTC, or one of these: */

enum { ZEQ_DIFFERENCE_LOCAL = 0, ZEQ_DIFFERENCE_UTC = 1 };

ZEQ_API int zeqGeneralizedTimeToInts(ZeqGlobal *world, const char *text, uint32_t *year, uint32_t *month,
                                     uint32_t *day, uint32_t *hour, uint32_t *minute, uint32_t *second,
                                     uint32_t *fraction, uint16_t *precision, int *difference);
ZEQ_API int zeqGeneralizedTimeToShorts(ZeqGlobal *world, const char *text, uint16_t *year, uint16_t *month,
                                       uint16_t *day, uint16_t *hour, uint16_t *minute, uint16_t *second,
                                       uint32_t *fraction, uint16_t *precision, int *difference);
ZEQ_API int zeqUTCTimeToInts(ZeqGlobal *world, const char *text, uint32_t *year, uint32_t *month,
                             uint32_t *day, uint32_t *hour, uint32_t *minute, uint32_t *second,
                             int *difference);
ZEQ_API int zeqUTCTimeToShorts(ZeqGlobal *world, const char *text, uint16_t *year, uint16_t *month,
                               uint16_t *day, uint16_t *hour, uint16_t *minute, uint16_t *second,
                               int *difference);

/* `output` has room for 21 + `precision` characters. Zeros at the end of the fraction are left out, and
 * under BER so are seconds that are 0. */
ZEQ_API int zeqIntsToGeneralizedTime(ZeqGlobal *world, uint32_t year, uint32_t month, uint32_t day,
                                     uint32_t hour, uint32_t minute, uint32_t second, uint32_t fraction,
                                     uint16_t precision, int difference, char *output);

/* `output` has room for 18 characters. There is no local UTCTime: here 0 writes "Z", and 1 is one minute. */
ZEQ_API int zeqIntsToUTCTime(ZeqGlobal *world, uint32_t year, uint32_t month, uint32_t day, uint32_t hour,
                             uint32_t minute, uint32_t second, int difference, char *output);

/* ---- UTCTime and GeneralizedTime as calendar time ---------------------------------------------
 * From 1970 on; the two digits of a UTCTime's year stand for 1950 to 2049. A local time counts as UTC. What
 * lies outside or is malformed gives ZEQ_BAD_TIME. */

ZEQ_API int zeqGenTimeStringToCalTime(ZeqGlobal *world, const char *text, time_t *output);
ZEQ_API int zeqGenTimeStructToCalTime(ZeqGlobal *world, TimeStruct *time, time_t *output);
ZEQ_API int zeqUTCTimeStringToCalTime(ZeqGlobal *world, const char *text, time_t *output);
ZEQ_API int zeqUTCTimeStructToCalTime(ZeqGlobal *world, TimeStruct *time, time_t *output);

/* The time as it is `minutes` east of UTC. With `*output` NULL it gets memory for zeqFreeMemory; anything
 * else is written to without a look at its size: a TimeStruct, or room for 20 characters. */
ZEQ_API int zeqCalTimeToGenTimeString(ZeqGlobal *world, time_t time, int minutes, char **output);
ZEQ_API int zeqCalTimeToGenTimeStruct(ZeqGlobal *world, time_t time, int minutes, TimeStruct **output);
ZEQ_API int zeqCalTimeToUTCTimeString(ZeqGlobal *world, time_t time, int minutes, char **output);
ZEQ_API int zeqCalTimeToUTCTimeStruct(ZeqGlobal *world, time_t time, int minutes, TimeStruct **output);

/* ---- TIME, DATE, TIME-OF-DAY, DATE-TIME and DURATION ------------------------------------------
 * ISO 8601 texts and their parts. Every fault, lack of memory too, is ZEQ_BAD_TIME. `count` is that of the
 * recurrences; unlimited ones are read as -1, and written for any count below 1. Under the canonical rules
 * and OER the writers give the canonical text. */

enum TimeValueKind {
    ZEQ_TIME_POINT = 0,
    ZEQ_TIME_DURATION = 1,
    ZEQ_TIME_START_END = 2,
    ZEQ_TIME_START_DURATION = 3,
    ZEQ_TIME_DURATION_END = 4,
    ZEQ_TIME_RECURRING_DURATION = 5,
    ZEQ_TIME_RECURRING_START_END = 6,
    ZEQ_TIME_RECURRING_START_DURATION = 7,
    ZEQ_TIME_RECURRING_DURATION_END = 8,
    ZEQ_TIME_NONE = 9
};

/* Which of the readers below is the one for this text. It may still refuse it. */
ZEQ_API int zeqGetTimeKind(ZeqGlobal *world, const char *text);

ZEQ_API int zeqStringToTimePoint(ZeqGlobal *world, const char *text, TimePoint *point);
ZEQ_API int zeqStringToDurationInterval(ZeqGlobal *world, const char *text, TimeDuration *duration);
ZEQ_API int zeqStringToStartPointEndPointInterval(ZeqGlobal *world, const char *text, TimePoint *start,
                                                  TimePoint *end);
ZEQ_API int zeqStringToStartPointDurationInterval(ZeqGlobal *world, const char *text, TimePoint *start,
                                                  TimeDuration *duration);
ZEQ_API int zeqStringToDurationEndPointInterval(ZeqGlobal *world, const char *text, TimeDuration *duration,
                                                TimePoint *end);
ZEQ_API int zeqStringToDurationRecInterval(ZeqGlobal *world, const char *text, TimeDuration *duration,
                                           int32_t *count);
ZEQ_API int zeqStringToStartPointEndPointRecInterval(ZeqGlobal *world, const char *text, TimePoint *start,
                                                     TimePoint *end, int32_t *count);
ZEQ_API int zeqStringToStartPointDurationRecInterval(ZeqGlobal *world, const char *text, TimePoint *start,
                                                     TimeDuration *duration, int32_t *count);
ZEQ_API int zeqStringToDurationEndPointRecInterval(ZeqGlobal *world, const char *text, TimeDuration *duration,
                                                   TimePoint *end, int32_t *count);

/* With `*output` NULL it gets memory for zeqFreeMemory. Anything else is written to without a look at its
 * size: 161 characters and one for each digit of a fraction always suffice. */
ZEQ_API int zeqTimePointToString(ZeqGlobal *world, const TimePoint *point, char **output);
ZEQ_API int zeqDurationIntervalToString(ZeqGlobal *world, const TimeDuration *duration, char **output);
ZEQ_API int zeqStartPointEndPointIntervalToString(ZeqGlobal *world, const TimePoint *start,
                                                  const TimePoint *end, char **output);
ZEQ_API int zeqStartPointDurationIntervalToString(ZeqGlobal *world, const TimePoint *start,
                                                  const TimeDuration *duration, char **output);
ZEQ_API int zeqDurationEndPointIntervalToString(ZeqGlobal *world, const TimeDuration *duration,
                                                const TimePoint *end, char **output);
ZEQ_API int zeqDurationRecIntervalToString(ZeqGlobal *world, const TimeDuration *duration, int32_t count,
                                           char **output);
ZEQ_API int zeqStartPointEndPointRecIntervalToString(ZeqGlobal *world, const TimePoint *start,
                                                     const TimePoint *end, int32_t count, char **output);
ZEQ_API int zeqStartPointDurationRecIntervalToString(ZeqGlobal *world, const TimePoint *start,
                                                     const TimeDuration *duration, int32_t count,
                                                     char **output);
ZEQ_API int zeqDurationEndPointRecIntervalToString(ZeqGlobal *world, const TimeDuration *duration,
                                                   const TimePoint *end, int32_t count, char **output);

/* The same for records whose fractions have 32 bits; a larger one is refused. */
ZEQ_API int zeq32StringToTimePoint(ZeqGlobal *world, const char *text, TimePoint32 *point);
ZEQ_API int zeq32StringToDurationInterval(ZeqGlobal *world, const char *text, TimeDuration32 *duration);
ZEQ_API int zeq32StringToStartPointEndPointInterval(ZeqGlobal *world, const char *text, TimePoint32 *start,
                                                    TimePoint32 *end);
ZEQ_API int zeq32StringToStartPointDurationInterval(ZeqGlobal *world, const char *text, TimePoint32 *start,
                                                    TimeDuration32 *duration);
ZEQ_API int zeq32StringToDurationEndPointInterval(ZeqGlobal *world, const char *text,
                                                  TimeDuration32 *duration, TimePoint32 *end);
ZEQ_API int zeq32StringToDurationRecInterval(ZeqGlobal *world, const char *text, TimeDuration32 *duration,
                                             int32_t *count);
ZEQ_API int zeq32StringToStartPointEndPointRecInterval(ZeqGlobal *world, const char *text, TimePoint32 *start,
                                                       TimePoint32 *end, int32_t *count);
ZEQ_API int zeq32StringToStartPointDurationRecInterval(ZeqGlobal *world, const char *text, TimePoint32 *start,
                                                       TimeDuration32 *duration, int32_t *count);
ZEQ_API int zeq32StringToDurationEndPointRecInterval(ZeqGlobal *world, const char *text,
                                                     TimeDuration32 *duration, TimePoint32 *end,
                                                     int32_t *count);
ZEQ_API int zeq32TimePointToString(ZeqGlobal *world, const TimePoint32 *point, char **output);
ZEQ_API int zeq32DurationIntervalToString(ZeqGlobal *world, const TimeDuration32 *duration, char **output);
ZEQ_API int zeq32StartPointEndPointIntervalToString(ZeqGlobal *world, const TimePoint32 *start,
                                                    const TimePoint32 *end, char **output);
ZEQ_API int zeq32StartPointDurationIntervalToString(ZeqGlobal *world, const TimePoint32 *start,
                                                    const TimeDuration32 *duration, char **output);
ZEQ_API int zeq32DurationEndPointIntervalToString(ZeqGlobal *world, const TimeDuration32 *duration,
                                                  const TimePoint32 *end, char **output);
ZEQ_API int zeq32DurationRecIntervalToString(ZeqGlobal *world, const TimeDuration32 *duration, int32_t count,
                                             char **output);
ZEQ_API int zeq32StartPointEndPointRecIntervalToString(ZeqGlobal *world, const TimePoint32 *start,
                                                       const TimePoint32 *end, int32_t count, char **output);
ZEQ_API int zeq32StartPointDurationRecIntervalToString(ZeqGlobal *world, const TimePoint32 *start,
                                                       const TimeDuration32 *duration, int32_t count,
                                                       char **output);
ZEQ_API int zeq32DurationEndPointRecIntervalToString(ZeqGlobal *world, const TimeDuration32 *duration,
                                                     const TimePoint32 *end, int32_t count, char **output);

/* ---- the dates and times of XML Schema --------------------------------------------------------
 * Every fault, lack of memory too, is ZEQ_BAD_TIME, and no pointer may be NULL. `fraction` and `digits` are
 * the characters behind the seconds, without a NUL, and their count. `zone` is minutes east of UTC, up to 14
 * hours, or one of these: */

enum { ZEQ_ZONE_NONE = 2147483646, ZEQ_ZONE_UTC = 2147483647 };

/* `*fraction` points into the text; NULL when that has none. */
ZEQ_API int zeqDateTimeToInts(ZeqGlobal *world, const char *text, int32_t *year, uint32_t *month,
                              uint32_t *day, uint32_t *hour, uint32_t *minute, uint32_t *second,
                              char **fraction, uint32_t *digits, int32_t *zone);
ZEQ_API int zeqDateToInts(ZeqGlobal *world, const char *text, int32_t *year, uint32_t *month, uint32_t *day,
                          int32_t *zone);
ZEQ_API int zeqTimeToInts(ZeqGlobal *world, const char *text, uint32_t *hour, uint32_t *minute,
                          uint32_t *second, char **fraction, uint32_t *digits, int32_t *zone);
ZEQ_API int zeqGYearToInts(ZeqGlobal *world, const char *text, int32_t *year, int32_t *zone);
ZEQ_API int zeqGYearMonthToInts(ZeqGlobal *world, const char *text, int32_t *year, uint32_t *month,
                                int32_t *zone);
ZEQ_API int zeqGMonthToInts(ZeqGlobal *world, const char *text, uint32_t *month, int32_t *zone);
ZEQ_API int zeqGMonthDayToInts(ZeqGlobal *world, const char *text, uint32_t *month, uint32_t *day,
                               int32_t *zone);
ZEQ_API int zeqGDayToInts(ZeqGlobal *world, const char *text, uint32_t *day, int32_t *zone);
ZEQ_API int zeqDurationToInts(ZeqGlobal *world, const char *text, uint8_t *negative, uint32_t *years,
                              uint32_t *months, uint32_t *days, uint32_t *hours, uint32_t *minutes,
                              uint32_t *seconds, char **fraction, uint32_t *digits);

/* With `*output` NULL it gets memory for zeqFreeMemory. Anything else is written to without a look at its
 * size: 81 + `digits` characters always suffice. Without digits `fraction` may be NULL. */
ZEQ_API int zeqIntsToDateTime(ZeqGlobal *world, int32_t year, uint32_t month, uint32_t day, uint32_t hour,
                              uint32_t minute, uint32_t second, const char *fraction, uint32_t digits,
                              int32_t zone, char **output);
ZEQ_API int zeqIntsToDate(ZeqGlobal *world, int32_t year, uint32_t month, uint32_t day, int32_t zone,
                          char **output);
ZEQ_API int zeqIntsToTime(ZeqGlobal *world, uint32_t hour, uint32_t minute, uint32_t second,
                          const char *fraction, uint32_t digits, int32_t zone, char **output);
ZEQ_API int zeqIntsToGYear(ZeqGlobal *world, int32_t year, int32_t zone, char **output);
ZEQ_API int zeqIntsToGYearMonth(ZeqGlobal *world, int32_t year, uint32_t month, int32_t zone, char **output);
ZEQ_API int zeqIntsToGMonth(ZeqGlobal *world, uint32_t month, int32_t zone, char **output);
ZEQ_API int zeqIntsToGMonthDay(ZeqGlobal *world, uint32_t month, uint32_t day, int32_t zone, char **output);
ZEQ_API int zeqIntsToGDay(ZeqGlobal *world, uint32_t day, int32_t zone, char **output);
ZEQ_API int zeqIntsToDuration(ZeqGlobal *world, uint8_t negative, uint32_t years, uint32_t months,
                              uint32_t days, uint32_t hours, uint32_t minutes, uint32_t seconds,
                              const char *fraction, uint32_t digits, char **output);

/* ---- builders that the macros of generated code call ------------------------------------------
 * Each returns a new part of a value, with a copy of what it was given, or NULL. Once it hangs in a value,
 * zeqFreePDU releases it; but not the octets of a type with ZEQ_TYPE_REFERS_TO_INPUT, where the rules in
 * force leave those in a decoder's input. A contained value always owns its octets. */

ZEQ_API void *zeq__Bool_copy(ZeqGlobal *world, int value);
ZEQ_API void *zeq__Char_copy(ZeqGlobal *world, int8_t value);
ZEQ_API void *zeq__UChar_copy(ZeqGlobal *world, uint8_t value);
ZEQ_API void *zeq__Short_copy(ZeqGlobal *world, int16_t value);
ZEQ_API void *zeq__UShort_copy(ZeqGlobal *world, uint16_t value);
ZEQ_API void *zeq__Int_copy(ZeqGlobal *world, int32_t value);
ZEQ_API void *zeq__UInt_copy(ZeqGlobal *world, uint32_t value);
ZEQ_API void *zeq__Long_copy(ZeqGlobal *world, int64_t value);
ZEQ_API void *zeq__ULong_copy(ZeqGlobal *world, uint64_t value);
ZEQ_API void *zeq__LongLong_copy(ZeqGlobal *world, int64_t value);
ZEQ_API void *zeq__ULongLong_copy(ZeqGlobal *world, uint64_t value);
ZEQ_API void *zeq__Float_copy(ZeqGlobal *world, float value);
ZEQ_API void *zeq__Double_copy(ZeqGlobal *world, double value);
ZEQ_API void *zeq__Ptr_copy(ZeqGlobal *world, void *value);

/* Texts that end with NUL; the second is empty, with room for `length` characters. */
ZEQ_API void *zeq__CharStr_copy(ZeqGlobal *world, const char *text);
ZEQ_API void *zeq__CharStr_new(ZeqGlobal *world, uint32_t length);

/* A count and the address of so many characters, bits or elements. */
ZEQ_API void *zeq__UnbCharString_copy(ZeqGlobal *world, const char *characters, uint32_t length);
ZEQ_API void *zeq__UnbCharString_copy_nullterm(ZeqGlobal *world, const char *text);
ZEQ_API void *zeq__BmpString_copy(ZeqGlobal *world, const uint16_t *characters, uint32_t count);
ZEQ_API void *zeq__UnivString_copy(ZeqGlobal *world, const uint32_t *characters, uint32_t count);
ZEQ_API void *zeq__UnbBitStr_copy(ZeqGlobal *world, const uint8_t *bits, uint32_t count);
ZEQ_API void *zeq__UnbSeqOf_copy(ZeqGlobal *world, const void *elements, uint32_t count,
                                 uint64_t elementSize);
ZEQ_API void *zeq__UnbSeqOf_new(ZeqGlobal *world, uint32_t count, uint64_t elementSize, int zero);

/* Strings with a contents constraint. */
ZEQ_API void *zeq__OctStrCC_copy_encoded(ZeqGlobal *world, const uint8_t *octets, uint64_t length);
ZEQ_API void *zeq__BitStrCC_copy_encoded(ZeqGlobal *world, const uint8_t *bits, uint64_t count);
ZEQ_API void *zeq__CC_copy_decoded(ZeqGlobal *world, void *value, int pdunum);

/* Open types in a record of `holderSize` octets. A packed one says where its encoding or value lies, and how
 * wide its PDU number is. */
ZEQ_API void *zeq__OpenType_copy_encoded(ZeqGlobal *world, const void *encoding, uint64_t length,
                                         uint64_t holderSize);
ZEQ_API void *zeq__OpenType_copy_decoded(ZeqGlobal *world, void *value, int pdunum, uint64_t holderSize);
ZEQ_API void *zeq__NewOpenType_copy_encoded(ZeqGlobal *world, const void *encoding, uint64_t length,
                                            uint64_t holderSize, uint64_t offset);
ZEQ_API void *zeq__NewOpenType_copy_decoded(ZeqGlobal *world, void *value, int pdunum, uint64_t holderSize,
                                            int width, uint64_t offset);

/* A TimeStruct from its text; the last two fill the caller's and return a code. */
ZEQ_API void *zeq__UTCTime_copy_nullterm(ZeqGlobal *world, const char *text);
ZEQ_API void *zeq__GeneralizedTime_copy_nullterm(ZeqGlobal *world, const char *text);
ZEQ_API int zeq__UTCTime_setv_nullterm(ZeqGlobal *world, TimeStruct *time, const char *text);
ZEQ_API int zeq__GeneralizedTime_setv_nullterm(ZeqGlobal *world, TimeStruct *time, const char *text);

#ifdef __cplusplus
}
#endif

#endif
