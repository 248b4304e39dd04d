/* The records that applications, generated code and the library share; those of the control table are in
 * qorvun/table.h. Offsets, sizes and widths are fixed: generated code was compiled with them. */
#ifndef QORVUN_RECORDS_H
#define QORVUN_RECORDS_H

#include <stdint.h>
#include <stdio.h>

#include "qorvun/return_codes.h"
#include "qorvun/table.h"

#define ZEQ_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

typedef struct RuntimeContext RuntimeContext;
typedef struct MemoryHandle MemoryHandle;
typedef struct TraceRecord TraceRecord;

/* ---- values ------------------------------------------------------------------------------ */

/* An encoding, or room for one. */
typedef struct DataBuffer {
    uint64_t length;
    void *value;
} DataBuffer;

/* Holds an encoding, a decoded value of that PDU, or both. */
typedef struct OpenTypeValue {
    int32_t pduNumber;
    uint64_t length;
    void *encoding;
    void *decoded;
} OpenTypeValue;

/* UTCTime and GeneralizedTime. */
typedef struct TimeStruct {
    int16_t year;
    int16_t month;
    int16_t day;
    int16_t hour;
    int16_t minute;
    int16_t second;
    int16_t millisecond;
    int16_t difference; /* minutes from UTC */
    uint8_t utc; /* "Z", and "+0000" of a GeneralizedTime: without flag and difference that is a local time */
} TimeStruct;

/* Contents octets of an OBJECT IDENTIFIER or RELATIVE-OID. */
typedef struct EncodedOid {
    uint16_t length;
    uint8_t *value;
} EncodedOid;

/* One ISO 8601 time point; `flags` tells which parts are present (TIME_POINT_...). */
typedef struct TimePoint {
    uint16_t flags;
    int32_t century;
    int32_t year;
    uint16_t week;
    uint16_t month;
    uint16_t day; /* of the month, of the week or of the year, by the parts present */
    uint16_t hours;
    uint16_t minutes;
    uint16_t seconds;
    uint32_t fractionDigits;
    uint64_t fraction;
    uint8_t diffFlags;
    uint16_t diffHours;
    uint16_t diffMinutes;
    uint8_t diffNegative;
} TimePoint;

typedef struct TimePoint32 {
    uint16_t flags;
    int32_t century;
    int32_t year;
    uint16_t week;
    uint16_t month;
    uint16_t day;
    uint16_t hours;
    uint16_t minutes;
    uint16_t seconds;
    uint32_t fractionDigits;
    uint32_t fraction;
    uint8_t diffFlags;
    uint16_t diffHours;
    uint16_t diffMinutes;
    uint8_t diffNegative;
} TimePoint32;

enum {
    TIME_POINT_CENTURY = 0x8000,
    TIME_POINT_YEAR = 0x4000,
    TIME_POINT_WEEK = 0x2000,
    TIME_POINT_MONTH = 0x1000,
    TIME_POINT_DAY = 0x0800,
    TIME_POINT_HOURS = 0x0400,
    TIME_POINT_MINUTES = 0x0200,
    TIME_POINT_SECONDS = 0x0100,
    TIME_POINT_UTC = 0x0080,
    TIME_POINT_FRACTION = 0x0040,
    TIME_POINT_DIFFERENCE = 0x0020
};

enum { TIME_DIFFERENCE_MINUTES = 0x80 }; /* diffFlags: the difference is written with its minutes */

#define TIME_DURATION_YEARS 0x80000000u
#define TIME_DURATION_MONTHS 0x40000000u
#define TIME_DURATION_WEEKS 0x20000000u /* with no other part */
#define TIME_DURATION_DAYS 0x10000000u
#define TIME_DURATION_HOURS 0x08000000u
#define TIME_DURATION_MINUTES 0x04000000u
#define TIME_DURATION_SECONDS 0x02000000u
#define TIME_DURATION_FRACTION 0x01000000u /* of the last part present */

/* One ISO 8601 duration; `flags` tells which parts are present (TIME_DURATION_...). */
typedef struct TimeDuration {
    uint32_t flags;
    uint32_t years;
    uint32_t months;
    uint32_t weeks;
    uint32_t days;
    uint32_t hours;
    uint32_t minutes;
    uint32_t seconds;
    uint32_t fractionDigits;
    uint64_t fraction;
} TimeDuration;

typedef struct TimeDuration32 {
    uint32_t flags;
    uint32_t years;
    uint32_t months;
    uint32_t weeks;
    uint32_t days;
    uint32_t hours;
    uint32_t minutes;
    uint32_t seconds;
    uint32_t fractionDigits;
    uint32_t fraction;
} TimeDuration32;

/* ---- messages, memory -------------------------------------------------------------------- */

typedef struct MessageEntry {
    const char *text;
    uint32_t returnCode;
    uint32_t flags;
} MessageEntry;

typedef struct MemoryHandleStats {
    uint32_t blockCount;
    uint64_t totalSize;
    uint64_t internalBytes;
    uint64_t allocatedBytes;
    uint64_t freeBytes;
} MemoryHandleStats;

/* A stack of work-memory blocks on top of a first block that its user provides. */
typedef struct StackMemory {
    void *top;
    void *current;
    void *end;
    void *first;
} StackMemory;

/* ---- the world --------------------------------------------------------------------------- */

/* Functions that an application may hang on its world. `decode` stands in for zeqDecode on a contained value
 * or an open type, under the rules of the contents. When it calls zeqDecode with the `value` that it was
 * given, that call decodes a part of the outer value; any other is a call of its own, under these rules
 * unless it sets others, and what it has made stays allocated when the outer decoding fails later. PER's
 * decoders call none of these functions, and clear `userHookTable`. */
typedef struct UserHookTable {
    int (*error)(ZeqGlobal *world, int rowOrCode, const void *argument);
    void (*walk)(ZeqGlobal *world, void **value, const TypeRecord *type);
    int (*decode)(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value);
    void (*trace)(ZeqGlobal *world, int after, uint64_t *length);
    void *reserved[6];
    uint8_t nested;
    uint8_t traceOn;
} UserHookTable;

/* The application owns this record and passes it first to nearly every call. */
struct ZeqGlobal {
    void *(*mallocFn)(uint64_t size);
    void *(*reallocFn)(void *address, uint64_t size);
    void (*freeFn)(void *address);
    int64_t lineWidth;
    uint64_t blockSize;
    void *outputPrefix;
    FILE *traceStream;
    int (*printFunction)(FILE *stream, const char *format, ...);
    void *userPointer;
    ControlTable *controlTable; /* NULL: not initialised */
    uint32_t encodingRules;
    uint64_t encodingFlags;
    uint64_t decodingFlags;
    uint64_t decodingLength;
    char messageBuffer[512];
    uint64_t byteOffset;
    uint64_t internalFlags;
    void *(*getMemory)(ZeqGlobal *world, uint64_t size); /* called with a third argument: the zero flag */
    void (*freeMemory)(ZeqGlobal *world, void *address);
    void *(*reallocMemory)(ZeqGlobal *world, void *address, uint64_t size);
    void *jumpTarget;
    uint32_t runningOperation;
    uint32_t pduNumber;
    uint64_t bytesConsumed;
    UserHookTable *userHookTable;
    uint64_t compatibilityFlags;
    uint16_t presetDecodingFlags;
    RuntimeContext *runtimeContext;
    uint64_t privateRoom[236]; /* up to the 2608 octets that zeqGetZeqGlobalSize reports */
};

/* The part of the library's own state that an application may set. */
struct RuntimeContext {
    int (*errorHook)(ZeqGlobal *world);
    uint64_t openTypeUserField;
    int (*saxPositionFunction)(ZeqGlobal *world, uint32_t *line, uint32_t *column); /* qorvun/sax.h */
};

#ifdef __cplusplus
}
#endif

#endif
