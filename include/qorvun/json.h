/* The JSON Encoding Rules (X.697): what generated code links, and how it describes its types for them.
 *
 * Applications choose the rules with zeqSetEncodingRules(world, ZEQ_JSON), and the form of the text with
 * zeqSetJsonFlags and zeqSetJsonIndentSize. Whatever is encoded with success is one JSON text (RFC 8259) in
 * well-formed UTF-8, without a NUL at its end; only an application's own encoding function can break that.
 * The decoder reads one value and leaves what follows it unread.
 *
 * A string with a contents constraint holds the JSON text of its value, as digits; or the value stands there
 * itself, as {"containing":value}. The decoder takes both. The encoder writes the second form with
 * JSON_ENC_CONTAINING_OBJECT, and without it inside of another contained value: digits of digits would double
 * the text with each level. */
#ifndef QORVUN_JSON_H
#define QORVUN_JSON_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- the description of the types: every index counts from 1, and 0 is none --------------- */

enum {
    ZEQ_JSON_ARRAY = 0x0001,     /* a SEQUENCE or SET is an array of its components */
    ZEQ_JSON_BASE64 = 0x0002,    /* an OCTET STRING */
    ZEQ_JSON_NAME = 0x0004,      /* components and alternatives of this type bear its `name` */
    ZEQ_JSON_OBJECT = 0x0008,    /* a list of pairs is an object: the first of a pair names a member */
    ZEQ_JSON_TEXT = 0x0010,      /* an ENUMERATED has texts in place of its identifiers */
    ZEQ_JSON_UNWRAPPED = 0x0020, /* a CHOICE is its alternative alone */
    ZEQ_JSON_NULLABLE = 0x0100   /* ... one of which can be null */
};

typedef struct JsonTypeInfo {
    const char *name; /* UTF-8 */
    /* Of an ENUMERATED in `enumerations`, of an UNWRAPPED CHOICE in `unwrapped`; of any other CHOICE, a SET
     * or a SEQUENCE in `searches`, which then give the number of the component. */
    uint16_t entry;
    uint16_t flags;
} JsonTypeInfo;

typedef struct JsonValuedText {
    const char *text;
    uint32_t value;
} JsonValuedText;

/* Lists all enumerators of the root, those without a text by their identifiers. Additions without one may be
 * left out. */
typedef struct JsonEnumeration {
    uint16_t valued; /* 0: `first` is in `texts`, and the values count from 0; 1: it is in `valuedTexts` */
    uint16_t count;
    uint16_t first;
    uint16_t search; /* gives the value plus one, or the index in `valuedTexts` */
} JsonEnumeration;

typedef struct JsonName {
    const char *text;
    uint16_t value;
} JsonName;

typedef struct JsonNameRange {
    uint16_t first; /* in `names` */
    uint16_t count;
} JsonNameRange;

typedef struct JsonHashChain {
    uint16_t next; /* counted from the first chain entry of the same head */
    uint16_t name;
} JsonHashChain;

/* A hash begins as the seed plus the name's length, and becomes 2 * hash ^ octet for each octet. */
typedef struct JsonHashHead {
    uint32_t seed;
    uint16_t firstChain;
    uint16_t bucketCount;
} JsonHashHead;

enum { ZEQ_JSON_SEARCH_LINEAR = 0, ZEQ_JSON_SEARCH_BINARY = 1, ZEQ_JSON_SEARCH_HASH = 2 };

typedef struct JsonSearch {
    uint16_t entry; /* in `ranges`, or for a hash in `hashHeads` */
    uint16_t method;
} JsonSearch;

enum { ZEQ_JSON_COUNT_MEMBERS = 0x8000 };

/* How the alternative of an UNWRAPPED CHOICE is recognised. */
typedef struct JsonUnwrapped {
    /* For a value that is an object, an array, a string, a number, true, false, null. */
    uint16_t alternatives[7];
    /* Not 0: the names of its members tell what an object is. With ZEQ_JSON_COUNT_MEMBERS it is the one
     * alternative whose mandatory members have all come. */
    uint16_t byMembers;
    /* Gives for a name the set of the alternatives that have such a member, the first in the lowest bit. Of
     * more than 16 it gives the index of the set's words in `alternativeSets`. It does so always when members
     * are counted; each word is then followed by one for those in which the member is mandatory. */
    uint16_t search;
} JsonUnwrapped;

typedef struct JsonInfoTable {
    const void *reserved;
    const char *const *texts;
    const JsonValuedText *valuedTexts;
    const JsonEnumeration *enumerations;
    const JsonName *names;
    const uint32_t *alternativeSets;
    const JsonNameRange *ranges;
    const JsonHashChain *hashChains;
    const JsonHashHead *hashHeads;
    const JsonSearch *searches;
    const JsonUnwrapped *unwrapped;
    const JsonTypeInfo *types; /* one for each type of the control table, in its order */
} JsonInfoTable;

/* ---- linking ------------------------------------------------------------------------------ */

typedef struct JsonDecodeFrame JsonDecodeFrame;
typedef struct JsonValueFrame JsonValueFrame;
typedef void JsonDecodeHandler(JsonDecodeFrame *frame);
typedef void JsonEncodeHandler(JsonValueFrame *frame);

/* Values of kinds[i] are coded by handlers[i]; a value of any other kind ends its call with
 * ZEQ_NOT_SUPPORTED. Linking the encoder also sets the indentation step to 2. */
ZEQ_API void zeqLinkDJson(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                          JsonDecodeHandler *const *handlers);
ZEQ_API void zeqLinkEJson(ZeqGlobal *world, uint16_t count, const uint32_t *kinds,
                          JsonEncodeHandler *const *handlers);

/* The table stays the caller's, and must live as long as the world. Without one no type has an encoding
 * instruction. */
ZEQ_API void zeqLinkJsonTable(ZeqGlobal *world, JsonInfoTable *table);

/* What zeqDecode, zeqEncode and a trace call under these rules. */
ZEQ_API int zeqJsonDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value, uint32_t flags);
ZEQ_API int zeqJsonEncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output, uint32_t flags);
ZEQ_API int zeqPrintJsonValue(ZeqGlobal *world, const TraceRecord *record);

/* ---- handlers, with the kinds that they serve; only the library calls them ---------------- */

ZEQ_API JsonDecodeHandler _zeq_dj_4byte_char;    /* 53, 54 */
ZEQ_API JsonDecodeHandler _zeq_dj_array_objid;   /* 26 */
ZEQ_API JsonDecodeHandler _zeq_dj_bool;          /* 8 */
ZEQ_API JsonDecodeHandler _zeq_dj_char_real;     /* 59 */
ZEQ_API JsonDecodeHandler _zeq_dj_choice;        /* 13 */
ZEQ_API JsonDecodeHandler _zeq_dj_containing;    /* 75 */
ZEQ_API JsonDecodeHandler _zeq_dj_encoded_objid; /* 63, 74 */
ZEQ_API JsonDecodeHandler _zeq_dj_enum;          /* 6, 58 */
ZEQ_API JsonDecodeHandler _zeq_dj_fixed_octet;   /* 68 */
ZEQ_API JsonDecodeHandler _zeq_dj_huge_int;      /* 62 */
ZEQ_API JsonDecodeHandler _zeq_dj_int;           /* 0, 55 */
ZEQ_API JsonDecodeHandler _zeq_dj_link_objid;    /* 27 */
ZEQ_API JsonDecodeHandler _zeq_dj_link_seqof;    /* 15, 18, 47, 48, 76, 77 */
ZEQ_API JsonDecodeHandler _zeq_dj_mixed_real;    /* 60 */
ZEQ_API JsonDecodeHandler _zeq_dj_nlltrm_char;   /* 23, 24, 78 */
ZEQ_API JsonDecodeHandler _zeq_dj_not_supported; /* any: the same as none */
ZEQ_API JsonDecodeHandler _zeq_dj_null;          /* 5 */
ZEQ_API JsonDecodeHandler _zeq_dj_opentype;      /* 10, 51, 64, 65 */
ZEQ_API JsonDecodeHandler _zeq_dj_pad_bit;       /* 1, 2 */
ZEQ_API JsonDecodeHandler _zeq_dj_pad_char;      /* 22 */
ZEQ_API JsonDecodeHandler _zeq_dj_real;          /* 7 */
ZEQ_API JsonDecodeHandler _zeq_dj_seq;           /* 11, 12, 56, 57 */
ZEQ_API JsonDecodeHandler _zeq_dj_unbnd_bit;     /* 3, 4 */
ZEQ_API JsonDecodeHandler _zeq_dj_unbnd_char;    /* 25 */
ZEQ_API JsonDecodeHandler _zeq_dj_unbnd_objid;   /* 28 */
ZEQ_API JsonDecodeHandler _zeq_dj_unbnd_octet;   /* 20, 21 */
ZEQ_API JsonDecodeHandler _zeq_dj_unbnd_seqof;   /* 14, 16, 17, 19 */
ZEQ_API JsonDecodeHandler _zeq_dj_utc_time;      /* 29, 30 */

ZEQ_API JsonEncodeHandler _zeq_ej_4byte_char;    /* 53, 54 */
ZEQ_API JsonEncodeHandler _zeq_ej_bool;          /* 8 */
ZEQ_API JsonEncodeHandler _zeq_ej_char_real;     /* 59 */
ZEQ_API JsonEncodeHandler _zeq_ej_choice;        /* 13 */
ZEQ_API JsonEncodeHandler _zeq_ej_containing;    /* 75 */
ZEQ_API JsonEncodeHandler _zeq_ej_encoded_objid; /* 63, 74 */
ZEQ_API JsonEncodeHandler _zeq_ej_enum;          /* 6, 58 */
ZEQ_API JsonEncodeHandler _zeq_ej_fixed_octet;   /* 68 */
ZEQ_API JsonEncodeHandler _zeq_ej_huge_int;      /* 62 */
ZEQ_API JsonEncodeHandler _zeq_ej_int;           /* 0, 55 */
ZEQ_API JsonEncodeHandler _zeq_ej_link_objid;    /* 27 */
ZEQ_API JsonEncodeHandler _zeq_ej_link_seqof;    /* 15, 18, 47, 48, 76, 77 */
ZEQ_API JsonEncodeHandler _zeq_ej_mixed_real;    /* 60 */
ZEQ_API JsonEncodeHandler _zeq_ej_nlltrm_char;   /* 24, 78 */
ZEQ_API JsonEncodeHandler _zeq_ej_not_supported; /* any: the same as none */
ZEQ_API JsonEncodeHandler _zeq_ej_null;          /* 5 */
ZEQ_API JsonEncodeHandler _zeq_ej_opentype;      /* 51, 64, 65 */
ZEQ_API JsonEncodeHandler _zeq_ej_pad_bit;       /* 1, 2 */
ZEQ_API JsonEncodeHandler _zeq_ej_pad_char;      /* 22 */
ZEQ_API JsonEncodeHandler _zeq_ej_real;          /* 7 */
ZEQ_API JsonEncodeHandler _zeq_ej_seq;           /* 11, 12, 56, 57 */
ZEQ_API JsonEncodeHandler _zeq_ej_unbnd_any;     /* 10, as the JSON text that it holds */
ZEQ_API JsonEncodeHandler _zeq_ej_unbnd_bit;     /* 3, 4 */
ZEQ_API JsonEncodeHandler _zeq_ej_unbnd_char;    /* 23, 25 */
ZEQ_API JsonEncodeHandler _zeq_ej_unbnd_objid;   /* 26, 28 */
ZEQ_API JsonEncodeHandler _zeq_ej_unbnd_octet;   /* 20, 21; 10 in hexadecimal */
ZEQ_API JsonEncodeHandler _zeq_ej_unbnd_seqof;   /* 14, 16, 17, 19 */
ZEQ_API JsonEncodeHandler _zeq_ej_utc_time;      /* 29, 30 */

#ifdef __cplusplus
}
#endif

#endif
