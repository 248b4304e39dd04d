/* Services on values and their parts: comparing, copying, and conversions between stored values,
 * numbers and texts. Texts that a call allocates are released with zeqFreeMemory. */
#ifndef QORVUN_VALUES_H
#define QORVUN_VALUES_H

#include <time.h>

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- comparing and copying ------------------------------------------------------------------- */

/* Comparison group of each kind. */
ZEQ_API extern const uint8_t typeComplexity[79];

/* Quick equality of two values of a type, 1 when equal. */
ZEQ_API int zeqCmpObjects(void *a, void *b, TypeRecord *type, ZeqGlobal *world, int pointered);

/* Compares two open-type values, 0 when equal. */
ZEQ_API int zeqCmpOpenType(ZeqGlobal *world, void *a, void *b);

/* Compares two values of a PDU, 0 when equal. */
ZEQ_API int zeqCmpValue(ZeqGlobal *world, int pdunum, void *a, void *b);

/* Copies a value. */
ZEQ_API int zeqCpyValue(ZeqGlobal *world, int pdunum, void *source, void **destination);

/* ---- REAL ------------------------------------------------------------------------------------ */

/* Orders two decimal REAL texts. */
ZEQ_API int zeqFcmp(const char *a, const char *b);

/* Name of a special REAL value. */
ZEQ_API const char *zeq_get_float_special_kind_string(uint32_t kind, int underscore);

/* Classifies a float or double. */
ZEQ_API int zeq_get_float_special_value_kind(const void *value, int size);

/* Name of the special value that a number holds. */
ZEQ_API const char *zeq_get_float_special_value_string(const void *value, int size, int underscore);

/* Tests a float or double for one special value. */
ZEQ_API int zeq_is_float_special_value(const void *value, int size, uint32_t kind);

/* Stores an infinity, NOT-A-NUMBER or minus zero. */
ZEQ_API int zeq_set_float_special_value(void *value, int size, uint32_t kind);

/* ---- HUGE INTEGER ---------------------------------------------------------------------------- */

/* Adds two HUGE INTEGERs. */
ZEQ_API uint8_t *zeqAddHugeInt(uint32_t lengthA, const uint8_t *a, uint32_t lengthB, const uint8_t *b,
                               uint32_t *length, uint8_t *buffer, int flags);

/* Orders two HUGE INTEGERs. */
ZEQ_API int zeqCmpHugeInt(uint32_t lengthA, const uint8_t *a, uint32_t lengthB, const uint8_t *b,
                          int isUnsigned);

/* Bounds of a HUGE INTEGER type. */
ZEQ_API void zeqGetHugeIntBounds(ZeqGlobal *world, TypeRecord *type, uint32_t *lowerLength, uint8_t **lower,
                                 uint32_t *upperLength, uint8_t **upper);

/* Trims a HUGE INTEGER within its array. */
ZEQ_API uint32_t zeqHugeIntToCanonical(uint8_t *octets, uint32_t length, int isUnsigned);

/* Hexadecimal text of a HUGE INTEGER. */
ZEQ_API char *zeqHugeToHexString(ZeqGlobal *world, uint32_t length, const uint8_t *octets, int isUnsigned);

/* Subtracts two HUGE INTEGERs. */
ZEQ_API uint8_t *zeqSubHugeInt(uint32_t lengthA, const uint8_t *a, uint32_t lengthB, const uint8_t *b,
                               uint32_t *length, uint8_t *buffer, int flags);

/* Trims a HUGE INTEGER by moving its start. */
ZEQ_API uint8_t *zeqToCanonicalHugeInt(uint32_t *length, uint8_t **octets, int isUnsigned);

/* ---- OBJECT IDENTIFIER ----------------------------------------------------------------------- */

/* Value notation to OBJECT IDENTIFIER octets. */
ZEQ_API int zeqAsnValToEncodedOid(ZeqGlobal *world, const char *text, EncodedOid *oid);

/* Value notation to RELATIVE-OID octets. */
ZEQ_API int zeqAsnValToEncodedRelOid(ZeqGlobal *world, const char *text, EncodedOid *oid);

/* Dotted text to OBJECT IDENTIFIER octets. */
ZEQ_API int zeqDotValToEncodedOid(ZeqGlobal *world, const char *text, EncodedOid *oid);

/* Dotted text to RELATIVE-OID octets. */
ZEQ_API int zeqDotValToEncodedRelOid(ZeqGlobal *world, const char *text, EncodedOid *oid);

/* OBJECT IDENTIFIER octets to value notation. */
ZEQ_API int zeqEncodedOidToAsnVal(ZeqGlobal *world, EncodedOid *oid, DataBuffer *text);

/* OBJECT IDENTIFIER octets to dotted text. */
ZEQ_API int zeqEncodedOidToDotVal(ZeqGlobal *world, EncodedOid *oid, DataBuffer *text);

/* RELATIVE-OID octets to value notation. */
ZEQ_API int zeqEncodedRelOidToAsnVal(ZeqGlobal *world, EncodedOid *oid, DataBuffer *text);

/* RELATIVE-OID octets to dotted text. */
ZEQ_API int zeqEncodedRelOidToDotVal(ZeqGlobal *world, EncodedOid *oid, DataBuffer *text);

/* ---- UTCTime and GeneralizedTime ------------------------------------------------------------- */

/* Calendar time to GeneralizedTime text. */
ZEQ_API int zeqCalTimeToGenTimeString(ZeqGlobal *world, time_t time, int minutes, char **output);

/* Calendar time to GeneralizedTime structure. */
ZEQ_API int zeqCalTimeToGenTimeStruct(ZeqGlobal *world, time_t time, int minutes, TimeStruct **output);

/* Calendar time to UTCTime text. */
ZEQ_API int zeqCalTimeToUTCTimeString(ZeqGlobal *world, time_t time, int minutes, char **output);

/* Calendar time to UTCTime structure. */
ZEQ_API int zeqCalTimeToUTCTimeStruct(ZeqGlobal *world, time_t time, int minutes, TimeStruct **output);

/* GeneralizedTime text to calendar time. */
ZEQ_API int zeqGenTimeStringToCalTime(ZeqGlobal *world, const char *text, time_t *output);

/* GeneralizedTime structure to calendar time. */
ZEQ_API int zeqGenTimeStructToCalTime(ZeqGlobal *world, TimeStruct *time, time_t *output);

/* GeneralizedTime text to numbers. */
ZEQ_API int zeqGeneralizedTimeToInts(ZeqGlobal *world, const char *text, uint32_t *year, uint32_t *month,
                                     uint32_t *day, uint32_t *hour, uint32_t *minute, uint32_t *second,
                                     uint32_t *fraction, uint16_t *precision, int *difference);

/* GeneralizedTime text to 16-bit numbers. */
ZEQ_API int zeqGeneralizedTimeToShorts(ZeqGlobal *world, const char *text, uint16_t *year, uint16_t *month,
                                       uint16_t *day, uint16_t *hour, uint16_t *minute, uint16_t *second,
                                       uint32_t *fraction, uint16_t *precision, int *difference);

/* Numbers to GeneralizedTime text. */
ZEQ_API int zeqIntsToGeneralizedTime(ZeqGlobal *world, uint32_t year, uint32_t month, uint32_t day,
                                     uint32_t hour, uint32_t minute, uint32_t second, uint32_t fraction,
                                     uint16_t precision, int difference, char *output);

/* Numbers to UTCTime text. */
ZEQ_API int zeqIntsToUTCTime(ZeqGlobal *world, uint32_t year, uint32_t month, uint32_t day, uint32_t hour,
                             uint32_t minute, uint32_t second, int difference, char *output);

/* UTCTime text to calendar time. */
ZEQ_API int zeqUTCTimeStringToCalTime(ZeqGlobal *world, const char *text, time_t *output);

/* UTCTime structure to calendar time. */
ZEQ_API int zeqUTCTimeStructToCalTime(ZeqGlobal *world, TimeStruct *time, time_t *output);

/* UTCTime text to numbers. */
ZEQ_API int zeqUTCTimeToInts(ZeqGlobal *world, const char *text, uint32_t *year, uint32_t *month,
                             uint32_t *day, uint32_t *hour, uint32_t *minute, uint32_t *second,
                             int *difference);

/* UTCTime text to 16-bit numbers. */
ZEQ_API int zeqUTCTimeToShorts(ZeqGlobal *world, const char *text, uint16_t *year, uint16_t *month,
                               uint16_t *day, uint16_t *hour, uint16_t *minute, uint16_t *second,
                               int *difference);

/* ---- ISO 8601 times -------------------------------------------------------------------------- */

/* Writes an interval by duration and end as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32DurationEndPointIntervalToString(ZeqGlobal *world, const TimeDuration32 *duration,
                                                  const TimePoint32 *end, char **output);

/* Writes a recurring interval by duration and end as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32DurationEndPointRecIntervalToString(ZeqGlobal *world, const TimeDuration32 *duration,
                                                     const TimePoint32 *end, int32_t count, char **output);

/* Writes a duration as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32DurationIntervalToString(ZeqGlobal *world, const TimeDuration32 *duration, char **output);

/* Writes a recurring duration as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32DurationRecIntervalToString(ZeqGlobal *world, const TimeDuration32 *duration, int32_t count,
                                             char **output);

/* Writes an interval by start and duration as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StartPointDurationIntervalToString(ZeqGlobal *world, const TimePoint32 *start,
                                                    const TimeDuration32 *duration, char **output);

/* Writes a recurring interval by start and duration as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StartPointDurationRecIntervalToString(ZeqGlobal *world, const TimePoint32 *start,
                                                       const TimeDuration32 *duration, int32_t count,
                                                       char **output);

/* Writes an interval by start and end as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StartPointEndPointIntervalToString(ZeqGlobal *world, const TimePoint32 *start,
                                                    const TimePoint32 *end, char **output);

/* Writes a recurring interval by start and end as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StartPointEndPointRecIntervalToString(ZeqGlobal *world, const TimePoint32 *start,
                                                       const TimePoint32 *end, int32_t count, char **output);

/* Reads an interval by duration and end from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToDurationEndPointInterval(ZeqGlobal *world, const char *text,
                                                  TimeDuration32 *duration, TimePoint32 *end);

/* Reads a recurring interval by duration and end from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToDurationEndPointRecInterval(ZeqGlobal *world, const char *text,
                                                     TimeDuration32 *duration, TimePoint32 *end,
                                                     int32_t *count);

/* Reads a duration from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToDurationInterval(ZeqGlobal *world, const char *text, TimeDuration32 *duration);

/* Reads a recurring duration from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToDurationRecInterval(ZeqGlobal *world, const char *text, TimeDuration32 *duration,
                                             int32_t *count);

/* Reads an interval by start and duration from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToStartPointDurationInterval(ZeqGlobal *world, const char *text, TimePoint32 *start,
                                                    TimeDuration32 *duration);

/* Reads a recurring interval by start and duration from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToStartPointDurationRecInterval(ZeqGlobal *world, const char *text, TimePoint32 *start,
                                                       TimeDuration32 *duration, int32_t *count);

/* Reads an interval by start and end from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToStartPointEndPointInterval(ZeqGlobal *world, const char *text, TimePoint32 *start,
                                                    TimePoint32 *end);

/* Reads a recurring interval by start and end from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToStartPointEndPointRecInterval(ZeqGlobal *world, const char *text, TimePoint32 *start,
                                                       TimePoint32 *end, int32_t *count);

/* Reads a time point from TIME text, fractions of 32 bits. */
ZEQ_API int zeq32StringToTimePoint(ZeqGlobal *world, const char *text, TimePoint32 *point);

/* Writes a time point as TIME text, fractions of 32 bits. */
ZEQ_API int zeq32TimePointToString(ZeqGlobal *world, const TimePoint32 *point, char **output);

/* Writes an interval by duration and end as TIME text. */
ZEQ_API int zeqDurationEndPointIntervalToString(ZeqGlobal *world, const TimeDuration *duration,
                                                const TimePoint *end, char **output);

/* Writes a recurring interval by duration and end as TIME text. */
ZEQ_API int zeqDurationEndPointRecIntervalToString(ZeqGlobal *world, const TimeDuration *duration,
                                                   const TimePoint *end, int32_t count, char **output);

/* Writes a duration as TIME text. */
ZEQ_API int zeqDurationIntervalToString(ZeqGlobal *world, const TimeDuration *duration, char **output);

/* Writes a recurring duration as TIME text. */
ZEQ_API int zeqDurationRecIntervalToString(ZeqGlobal *world, const TimeDuration *duration, int32_t count,
                                           char **output);

/* Which of the nine forms a TIME text has. */
ZEQ_API int zeqGetTimeKind(ZeqGlobal *world, const char *text);

/* Writes an interval by start and duration as TIME text. */
ZEQ_API int zeqStartPointDurationIntervalToString(ZeqGlobal *world, const TimePoint *start,
                                                  const TimeDuration *duration, char **output);

/* Writes a recurring interval by start and duration as TIME text. */
ZEQ_API int zeqStartPointDurationRecIntervalToString(ZeqGlobal *world, const TimePoint *start,
                                                     const TimeDuration *duration, int32_t count,
                                                     char **output);

/* Writes an interval by start and end as TIME text. */
ZEQ_API int zeqStartPointEndPointIntervalToString(ZeqGlobal *world, const TimePoint *start,
                                                  const TimePoint *end, char **output);

/* Writes a recurring interval by start and end as TIME text. */
ZEQ_API int zeqStartPointEndPointRecIntervalToString(ZeqGlobal *world, const TimePoint *start,
                                                     const TimePoint *end, int32_t count, char **output);

/* Reads an interval by duration and end from TIME text. */
ZEQ_API int zeqStringToDurationEndPointInterval(ZeqGlobal *world, const char *text, TimeDuration *duration,
                                                TimePoint *end);

/* Reads a recurring interval by duration and end from TIME text. */
ZEQ_API int zeqStringToDurationEndPointRecInterval(ZeqGlobal *world, const char *text, TimeDuration *duration,
                                                   TimePoint *end, int32_t *count);

/* Reads a duration from TIME text. */
ZEQ_API int zeqStringToDurationInterval(ZeqGlobal *world, const char *text, TimeDuration *duration);

/* Reads a recurring duration from TIME text. */
ZEQ_API int zeqStringToDurationRecInterval(ZeqGlobal *world, const char *text, TimeDuration *duration,
                                           int32_t *count);

/* Reads an interval by start and duration from TIME text. */
ZEQ_API int zeqStringToStartPointDurationInterval(ZeqGlobal *world, const char *text, TimePoint *start,
                                                  TimeDuration *duration);

/* Reads a recurring interval by start and duration from TIME text. */
ZEQ_API int zeqStringToStartPointDurationRecInterval(ZeqGlobal *world, const char *text, TimePoint *start,
                                                     TimeDuration *duration, int32_t *count);

/* Reads an interval by start and end from TIME text. */
ZEQ_API int zeqStringToStartPointEndPointInterval(ZeqGlobal *world, const char *text, TimePoint *start,
                                                  TimePoint *end);

/* Reads a recurring interval by start and end from TIME text. */
ZEQ_API int zeqStringToStartPointEndPointRecInterval(ZeqGlobal *world, const char *text, TimePoint *start,
                                                     TimePoint *end, int32_t *count);

/* Reads a time point from TIME text. */
ZEQ_API int zeqStringToTimePoint(ZeqGlobal *world, const char *text, TimePoint *point);

/* Writes a time point as TIME text. */
ZEQ_API int zeqTimePointToString(ZeqGlobal *world, const TimePoint *point, char **output);

/* ---- XML Schema dates and times -------------------------------------------------------------- */

/* XML Schema dateTime text to numbers. */
ZEQ_API int zeqDateTimeToInts(ZeqGlobal *world, const char *text, int32_t *year, uint32_t *month,
                              uint32_t *day, uint32_t *hour, uint32_t *minute, uint32_t *second,
                              char **fraction, uint32_t *digits, int32_t *zone);

/* XML Schema date text to numbers. */
ZEQ_API int zeqDateToInts(ZeqGlobal *world, const char *text, int32_t *year, uint32_t *month, uint32_t *day,
                          int32_t *zone);

/* XML Schema duration text to numbers. */
ZEQ_API int zeqDurationToInts(ZeqGlobal *world, const char *text, uint8_t *negative, uint32_t *years,
                              uint32_t *months, uint32_t *days, uint32_t *hours, uint32_t *minutes,
                              uint32_t *seconds, char **fraction, uint32_t *digits);

/* XML Schema gDay text to numbers. */
ZEQ_API int zeqGDayToInts(ZeqGlobal *world, const char *text, uint32_t *day, int32_t *zone);

/* XML Schema gMonthDay text to numbers. */
ZEQ_API int zeqGMonthDayToInts(ZeqGlobal *world, const char *text, uint32_t *month, uint32_t *day,
                               int32_t *zone);

/* XML Schema gMonth text to numbers. */
ZEQ_API int zeqGMonthToInts(ZeqGlobal *world, const char *text, uint32_t *month, int32_t *zone);

/* XML Schema gYearMonth text to numbers. */
ZEQ_API int zeqGYearMonthToInts(ZeqGlobal *world, const char *text, int32_t *year, uint32_t *month,
                                int32_t *zone);

/* XML Schema gYear text to numbers. */
ZEQ_API int zeqGYearToInts(ZeqGlobal *world, const char *text, int32_t *year, int32_t *zone);

/* Numbers to XML Schema date text. */
ZEQ_API int zeqIntsToDate(ZeqGlobal *world, int32_t year, uint32_t month, uint32_t day, int32_t zone,
                          char **output);

/* Numbers to XML Schema dateTime text. */
ZEQ_API int zeqIntsToDateTime(ZeqGlobal *world, int32_t year, uint32_t month, uint32_t day, uint32_t hour,
                              uint32_t minute, uint32_t second, const char *fraction, uint32_t digits,
                              int32_t zone, char **output);

/* Numbers to XML Schema duration text. */
ZEQ_API int zeqIntsToDuration(ZeqGlobal *world, uint8_t negative, uint32_t years, uint32_t months,
                              uint32_t days, uint32_t hours, uint32_t minutes, uint32_t seconds,
                              const char *fraction, uint32_t digits, char **output);

/* Numbers to XML Schema gDay text. */
ZEQ_API int zeqIntsToGDay(ZeqGlobal *world, uint32_t day, int32_t zone, char **output);

/* Numbers to XML Schema gMonth text. */
ZEQ_API int zeqIntsToGMonth(ZeqGlobal *world, uint32_t month, int32_t zone, char **output);

/* Numbers to XML Schema gMonthDay text. */
ZEQ_API int zeqIntsToGMonthDay(ZeqGlobal *world, uint32_t month, uint32_t day, int32_t zone, char **output);

/* Numbers to XML Schema gYear text. */
ZEQ_API int zeqIntsToGYear(ZeqGlobal *world, int32_t year, int32_t zone, char **output);

/* Numbers to XML Schema gYearMonth text. */
ZEQ_API int zeqIntsToGYearMonth(ZeqGlobal *world, int32_t year, uint32_t month, int32_t zone, char **output);

/* Numbers to XML Schema time text. */
ZEQ_API int zeqIntsToTime(ZeqGlobal *world, uint32_t hour, uint32_t minute, uint32_t second,
                          const char *fraction, uint32_t digits, int32_t zone, char **output);

/* XML Schema time text to numbers. */
ZEQ_API int zeqTimeToInts(ZeqGlobal *world, const char *text, uint32_t *hour, uint32_t *minute,
                          uint32_t *second, char **fraction, uint32_t *digits, int32_t *zone);

/* ---- builders that the macros of generated code call ----------------------------------- */

/* New contents-constrained BIT STRING from an encoding. */
ZEQ_API void *zeq__BitStrCC_copy_encoded(ZeqGlobal *world, const uint8_t *bits, uint64_t count);

/* New BMPString value. */
ZEQ_API void *zeq__BmpString_copy(ZeqGlobal *world, const uint16_t *characters, uint32_t count);

/* New memory holding a BOOLEAN octet. */
ZEQ_API void *zeq__Bool_copy(ZeqGlobal *world, int value);

/* New contents-constrained string from a decoded value. */
ZEQ_API void *zeq__CC_copy_decoded(ZeqGlobal *world, void *value, int pdunum);

/* Copy of a text. */
ZEQ_API void *zeq__CharStr_copy(ZeqGlobal *world, const char *text);

/* New empty text with room for some characters. */
ZEQ_API void *zeq__CharStr_new(ZeqGlobal *world, uint32_t length);

/* New memory holding a signed 8-bit number. */
ZEQ_API void *zeq__Char_copy(ZeqGlobal *world, int8_t value);

/* New memory holding a double. */
ZEQ_API void *zeq__Double_copy(ZeqGlobal *world, double value);

/* New memory holding a float. */
ZEQ_API void *zeq__Float_copy(ZeqGlobal *world, float value);

/* New time structure from GeneralizedTime text. */
ZEQ_API void *zeq__GeneralizedTime_copy_nullterm(ZeqGlobal *world, const char *text);

/* Fills a time structure from GeneralizedTime text. */
ZEQ_API int zeq__GeneralizedTime_setv_nullterm(ZeqGlobal *world, TimeStruct *time, const char *text);

/* New memory holding a signed 32-bit number. */
ZEQ_API void *zeq__Int_copy(ZeqGlobal *world, int32_t value);

/* New memory holding a signed 64-bit number. */
ZEQ_API void *zeq__LongLong_copy(ZeqGlobal *world, int64_t value);

/* New memory holding a signed 64-bit number. */
ZEQ_API void *zeq__Long_copy(ZeqGlobal *world, int64_t value);

/* New packed open type from a decoded value. */
ZEQ_API void *zeq__NewOpenType_copy_decoded(ZeqGlobal *world, void *value, int pdunum, uint64_t holderSize,
                                            int width, uint64_t offset);

/* New packed open type from an encoding. */
ZEQ_API void *zeq__NewOpenType_copy_encoded(ZeqGlobal *world, const void *encoding, uint64_t length,
                                            uint64_t holderSize, uint64_t offset);

/* New contents-constrained OCTET STRING from an encoding. */
ZEQ_API void *zeq__OctStrCC_copy_encoded(ZeqGlobal *world, const uint8_t *octets, uint64_t length);

/* New open type from a decoded value. */
ZEQ_API void *zeq__OpenType_copy_decoded(ZeqGlobal *world, void *value, int pdunum, uint64_t holderSize);

/* New open type from an encoding. */
ZEQ_API void *zeq__OpenType_copy_encoded(ZeqGlobal *world, const void *encoding, uint64_t length,
                                         uint64_t holderSize);

/* New memory holding a pointer. */
ZEQ_API void *zeq__Ptr_copy(ZeqGlobal *world, void *value);

/* New memory holding a signed 16-bit number. */
ZEQ_API void *zeq__Short_copy(ZeqGlobal *world, int16_t value);

/* New memory holding an unsigned 8-bit number. */
ZEQ_API void *zeq__UChar_copy(ZeqGlobal *world, uint8_t value);

/* New memory holding an unsigned 32-bit number. */
ZEQ_API void *zeq__UInt_copy(ZeqGlobal *world, uint32_t value);

/* New memory holding an unsigned 64-bit number. */
ZEQ_API void *zeq__ULongLong_copy(ZeqGlobal *world, uint64_t value);

/* New memory holding an unsigned 64-bit number. */
ZEQ_API void *zeq__ULong_copy(ZeqGlobal *world, uint64_t value);

/* New memory holding an unsigned 16-bit number. */
ZEQ_API void *zeq__UShort_copy(ZeqGlobal *world, uint16_t value);

/* New time structure from UTCTime text. */
ZEQ_API void *zeq__UTCTime_copy_nullterm(ZeqGlobal *world, const char *text);

/* Fills a time structure from UTCTime text. */
ZEQ_API int zeq__UTCTime_setv_nullterm(ZeqGlobal *world, TimeStruct *time, const char *text);

/* New BIT STRING value. */
ZEQ_API void *zeq__UnbBitStr_copy(ZeqGlobal *world, const uint8_t *bits, uint32_t count);

/* New length-and-pointer string from counted characters. */
ZEQ_API void *zeq__UnbCharString_copy(ZeqGlobal *world, const char *characters, uint32_t length);

/* New length-and-pointer string from a text. */
ZEQ_API void *zeq__UnbCharString_copy_nullterm(ZeqGlobal *world, const char *text);

/* New counted list with copied elements. */
ZEQ_API void *zeq__UnbSeqOf_copy(ZeqGlobal *world, const void *elements, uint32_t count,
                                 uint64_t elementSize);

/* New counted list with room for elements. */
ZEQ_API void *zeq__UnbSeqOf_new(ZeqGlobal *world, uint32_t count, uint64_t elementSize, int zero);

/* New UniversalString value. */
ZEQ_API void *zeq__UnivString_copy(ZeqGlobal *world, const uint32_t *characters, uint32_t count);

#ifdef __cplusplus
}
#endif

#endif
