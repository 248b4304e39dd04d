/* Extended XER (X.693 with encoding instructions).
 *
 * Generated code describes the instructions of a specification in read-only records: one ExerRootInfo, and
 * one ExerTypeInfo for each TypeRecord. A component's is the one at its type index, that of a whole PDU the
 * one at its PDU number; so the type of a PDU has its number as its index.
 *
 * Numbers of components and alternatives count from 0. A namespace is named by its row in the namespace
 * table, or by the very pointer that this row holds. */
#ifndef QORVUN_EXER_H
#define QORVUN_EXER_H

#include "qorvun/name_index.h"
#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

#define ZEQ_EXER_NONE 0xFFFFu /* no row, no component, no alternative */

/* An encoding flag: the outermost element declares all namespaces of the table, not only those that its
 * value uses. */
#define ZEQ_DECLARE_ALL_NAMESPACES 0x80000000u

/* A decoding flag: elements and attributes that the type doesn't know are passed over, whether it is
 * extensible or not. They are not relayed. An element that is passed over ends no UNTAGGED list or group:
 * the elements behind it are read as if it were not there. Text directly behind it is passed over with it,
 * also under EMBED-VALUES. An element with the name of a component stays that component's, whatever is passed
 * over inside it: no wildcard behind the component takes it for that.
 *
 * A value that is a text may have such elements behind it, but not in front of it or inside. An open type
 * whose contents nobody knows takes the first element for them; one whose selector comes later keeps all
 * elements until then. */
#define ZEQ_SKIP_UNKNOWN_XML 0x10000u

/* ---- names that come from a value ----------------------------------------------------------
 *
 * ANY-ATTRIBUTES, ANY-ELEMENT and relayed extensions bring their own names into a document, and these may be
 * a stranger's. The encoder reads such a name as a decoder will, under the declarations in the text and those
 * that it has written around it, and refuses what would come back as something else.
 *
 * An item of ANY-ATTRIBUTES is `name="value"`, with a URI and white space in front if it has a namespace. It
 * gives 0247S when it is an attribute component that is absent (0218S when that is present), xsi:nil under
 * USE-NIL, or xsi:type where USE-TYPE or USE-UNION would obey it. Elsewhere these two are written.
 *
 * An ANY-ELEMENT gives 0256S when its wildcard doesn't allow its namespace, or when a component that may
 * stand in its place has its name. Without a prefix it is in the document's default namespace; if the
 * wildcard doesn't allow that one, it is written with xmlns="". The decoder, which can tell, writes xmlns=""
 * into whatever it keeps that is in no namespace, if documents may have a default one. XER, which has no
 * namespaces, leaves that out.
 *
 * A relayed element, attribute or alternative gives 0037E when a decoder would give it to a known component
 * or alternative, be that a wildcard, or obey it as above; and when none would look for it there, as in an
 * UNTAGGED value that has nothing in front of it, in a union or in a nil element. Values that came as E-XER
 * have none of these. Under USE-TYPE it is the whole element, with the name of the component, whose xsi:type
 * names no alternative of a CHOICE with ZEQ_EXER_UNKNOWN_TYPE_SELECTS_NONE.
 *
 * The encoding in an UNTAGGED open type gives 0037E when its element has the name of another component that
 * may stand in its place. qorvun/xml.h tells what else is asked of stored texts.
 *
 * The place counts: a decoder relays an element with a known name that comes out of order, which includes all
 * behind an unknown element, and the encoder sends it on. A receiver that goes by names alone, or decodes
 * with ZEQ_SKIP_UNKNOWN_XML, may take it for the component. An application that writes for such a receiver
 * drops the relayed extensions of a stranger's value. */

/* ---- from a namespace and a local name to an index ---------------------------------------- */

#define ZEQ_QNAME_PER_NAMESPACE 0x1u /* the table is a QNameNamespaceTable */
#define ZEQ_QNAME_ONE_NAMESPACE 0x2u /* ... the NameIndex of `uri`; with neither, a QNameResultTable */

typedef struct QNameIndex {
    uint32_t flags;
    const void *table;
    const char *uri;
    uint16_t unlistedIndex; /* the result for a namespace that the index doesn't know */
    uint16_t emptyNameIndex;
} QNameIndex;

enum QNameRowKind { ZEQ_QNAME_ROW_RESULT = 0, ZEQ_QNAME_ROW_NAMES = 1 };

typedef struct QNameNamespaceRow {
    const char *uri; /* NULL: no namespace */
    uint16_t kind;
    uint16_t value; /* the result for every name, or the number of a NameIndex */
} QNameNamespaceRow;

typedef struct QNameNamespaceTable {
    uint32_t rowCount;
    const QNameNamespaceRow *rows;
    const NameIndex *nameIndexes;
} QNameNamespaceTable;

typedef struct QNameResultRow {
    const char *uri;
    uint16_t index;
} QNameResultRow;

typedef struct QNameResultTable {
    NameIndex names; /* gives the row */
    const QNameResultRow *rows;
} QNameResultTable;

/* ---- what `details` points to, by the kind of type ---------------------------------------- */

enum ExerNamedValuesMethod {
    ZEQ_EXER_NAMES_BY_VALUE = 0, /* the table holds the names of 0, 1, 2, ... */
    ZEQ_EXER_NAMES_32 = 1,       /* ... rows of ExerNamedValue32 */
    ZEQ_EXER_NAMES_64 = 2        /* ... rows of ExerNamedValue64 */
};

/* BOOLEAN, INTEGER, ENUMERATED and BIT STRING: the names as they stand in a document. */
typedef struct ExerNamedValues {
    uint16_t method;
    uint16_t count;
    const void *table;
    NameIndex index; /* gives the row of the table */
    uint32_t longestName;
} ExerNamedValues;

typedef struct ExerNamedValue32 {
    uint32_t value;
    const char *name;
} ExerNamedValue32;

typedef struct ExerNamedValue64 {
    uint64_t value;
    const char *name;
} ExerNamedValue64;

#define ZEQ_EXER_AMBIGUOUS 0x2u /* two candidates may claim one element */
/* Of a first position row: the rows are not used when unknown extensions have a place of their own. */
#define ZEQ_EXER_ROWS_LACK_EXTENSIONS 0x4u

/* CHOICE. */
typedef struct ExerChoiceInfo {
    uint32_t flags;
    const QNameIndex *nameIndex; /* NULL: names are compared one by one */
    uint16_t emptyAlternative;   /* the one that empty content stands for */
} ExerChoiceInfo;

/* The elements that may come at one position of a SEQUENCE, or anywhere in a SET. */
typedef struct ExerPositionRow {
    uint32_t flags;
    const QNameIndex *elementIndex;
    uint32_t insertionPoint; /* first row only: where unknown elements may stand; none: at the end */
} ExerPositionRow;

/* SEQUENCE and SET. */
typedef struct ExerComponentLookup {
    const QNameIndex *attributeIndex;
    union {
        const ExerPositionRow *rows; /* one for each component */
        ExerPositionRow row;         /* of a SET, and of a SEQUENCE whose components come in any order */
    } positions;
} ExerComponentLookup;

/* SET OF and SEQUENCE OF. */
typedef struct ExerElementNames {
    uint32_t flags;
    const QNameIndex *nameIndex; /* the elements that an UNTAGGED item may begin with */
    uint32_t minimumCount;       /* of items that may be empty */
} ExerElementNames;

/* ANY-ELEMENT and ANY-ATTRIBUTES have a NamespaceRestriction. */

/* ---- types -------------------------------------------------------------------------------- */

/* ExerTypeInfo.flags: the instructions that are assigned to the type. */
enum ExerInstruction {
    ZEQ_EXER_ANY_ATTRIBUTES = 0x1,
    ZEQ_EXER_ANY_ELEMENT = 0x2,
    ZEQ_EXER_ATTRIBUTE = 0x4,
    ZEQ_EXER_BASE64 = 0x8,
    ZEQ_EXER_DECIMAL = 0x10,
    ZEQ_EXER_EMBED_VALUES = 0x20,
    ZEQ_EXER_LIST = 0x40,
    ZEQ_EXER_MODIFIED_ENCODINGS = 0x80,
    /* An UNTAGGED list ends at the upper bound of its size, even if that is extensible: further items belong to
     * what follows it, and are refused or skipped when nothing does. */
    ZEQ_EXER_UNTAGGED = 0x100,
    ZEQ_EXER_USE_NIL = 0x200,
    ZEQ_EXER_USE_NUMBER = 0x400,
    ZEQ_EXER_USE_ORDER = 0x800,
    ZEQ_EXER_USE_QNAME = 0x1000,
    ZEQ_EXER_USE_TYPE = 0x2000,
    ZEQ_EXER_USE_UNION = 0x4000,
    ZEQ_EXER_WHITESPACE_REPLACE = 0x8000,
    ZEQ_EXER_WHITESPACE_COLLAPSE = 0x10000
};

/* ExerTypeInfo.flags2: mostly what the compiler has worked out. */
enum ExerProperty {
    ZEQ_EXER_RENAMED = 0x1,            /* `name` stands in place of the identifier */
    ZEQ_EXER_CONTENT_SHAPES_TAG = 0x2, /* the alternative, or a union that is the content, has a say in the
                                          start tag */
    ZEQ_EXER_HAS_ATTRIBUTES = 0x4,     /* components with ATTRIBUTE */
    ZEQ_EXER_NO_TYPE_ATTRIBUTE = 0x8,  /* USE-UNION: the text alone tells the alternative */
    ZEQ_EXER_NO_NAME_CONFLICTS = 0x10, /* USE-UNION: with the alternatives of a USE-TYPE around it */
    ZEQ_EXER_SIMPLE_CONTENT = 0x40,    /* SEQUENCE: the content is the text of `contentComponent` */
    ZEQ_EXER_NO_ORDER_TABLE = 0x80,    /* USE-ORDER: the enumerators count the components from 0 */
    ZEQ_EXER_CONTROL_PREFIX = 0x100,   /* elements for control characters lie in the control namespace */
    ZEQ_EXER_HOLDS_QNAMES = 0x200,     /* in its own text */
    ZEQ_EXER_TEXT = 0x400,             /* the instruction TEXT */
    ZEQ_EXER_HAS_ANY_ATTRIBUTES = 0x800,
    ZEQ_EXER_HAS_DEFAULTS = 0x2000, /* components with a DEFAULT */
    ZEQ_EXER_FOREIGN_URIS = 0x4000, /* ANY-ATTRIBUTES item: its URI is none of the table's */
    ZEQ_EXER_MAY_BE_EMPTY = 0x8000, /* UNTAGGED: a value may write nothing at all */
    ZEQ_EXER_CHECKED = 0x10000,     /* goes through the constraint checker */
    ZEQ_EXER_COPIED_AFTER_TRIAL = 0x20000,
    ZEQ_EXER_BARE_ITEM = 0x40000,           /* has no element of its own as the item of a list */
    ZEQ_EXER_NAMES_ITEMS = 0x80000,         /* a list whose items are elements */
    ZEQ_EXER_IDENTIFIED_BY_TYPE = 0x100000, /* alternative of a USE-UNION: a type attribute may name it */
    ZEQ_EXER_ALTERNATIVE_ORDER = 0x400000,  /* `alternativeOrder` is there */
    ZEQ_EXER_VERBATIM = 0x1000000,          /* ANY-ELEMENT: decoded as it stands in the input */
    ZEQ_EXER_UNKNOWN_TYPE_SELECTS_NONE = 0x2000000, /* of an extensible CHOICE */
    ZEQ_EXER_BOOLEAN_AS_DIGIT = 0x8000000
};

/* USE-ORDER: the enumerator that names each component. */
typedef struct ExerOrderTable {
    uint16_t count;
    uint16_t orderComponent; /* the list of enumerators itself */
    const uint32_t *values;
} ExerOrderTable;

/* USE-UNION: the alternatives that need a type attribute. */
typedef struct ExerUnionList {
    uint32_t count;
    const uint16_t *alternatives;
} ExerUnionList;

typedef struct ExerTypeExtra {
    /* Processing instructions and comments, written as they are; NULL: none. */
    const char *beforeStartTag;
    const char *afterStartTag;
    const char *beforeEndTag;
    const char *afterEndTag;
    /* DEFAULT-FOR-EMPTY, held like the DEFAULT of a component; NULL: none. Of a SEQUENCE it is a value of its
     * content component, or of one embedded text. */
    const void *emptyValue;
    const void *table;         /* an ExerOrderTable or an ExerUnionList */
    uint16_t contentComponent; /* of USE-NIL, and of simple content */
    uint16_t anyAttributesComponent;
    const uint16_t *alternativeOrder; /* in which all of them are tried, the default alternative first */
} ExerTypeExtra;

typedef struct ExerTypeInfo {
    uint32_t flags;
    uint32_t flags2;
    const char *name;        /* of its element or attribute; every PDU has one */
    uint16_t namespaceIndex; /* a row, or none */
    const void *details;
    const ExerTypeExtra *extra; /* may be NULL */
    const void *reserved[2];
} ExerTypeInfo;

/* ---- the specification -------------------------------------------------------------------- */

#define ZEQ_NAMESPACE_CHOSEN 0x1u      /* the application has set its prefix, or made it the default one */
#define ZEQ_NAMESPACE_FIXED 0x2u       /* its prefix can't be set */
#define ZEQ_NAMESPACE_PREDECLARED 0x4u /* like that of "xml" */
#define ZEQ_NAMESPACE_UNUSED 0x8u

typedef struct ExerNamespace {
    uint16_t flags;
    const char *uri;
    const char *prefix; /* NULL: none */
} ExerNamespace;

/* ExerRootInfo.flags. A document may have a default namespace when the first of them is set and nothing
 * forbids it. */
#define ZEQ_EXER_ALLOWS_DEFAULT_NAMESPACE 0x1u
#define ZEQ_EXER_FORBIDS_DEFAULT_NAMESPACE 0x6u
#define ZEQ_EXER_SCAN_FOR_ROOTS 0x8u           /* without a `rootIndex`, the PDUs' names are compared */
#define ZEQ_EXER_DEFAULT_ONLY_ON_REQUEST 0x10u /* the encoder doesn't choose one itself */

typedef struct ExerRootInfo {
    uint32_t flags;
    const void *reserved1;
    const ExerTypeInfo *typeInfos;
    int32_t namespaceCount;
    const ExerNamespace *namespaces;
    const NameIndex *uriIndex; /* gives the row; may be NULL */
    const void *reserved2;
    const QNameIndex *rootIndex; /* gives the PDU number; may be NULL */
    const void *reserved3;
    const char *prefixStem;         /* of the prefixes that the encoder makes up, with a number behind it */
    uint16_t xsiNamespaceIndex;     /* of the attributes "type" and "nil" */
    uint16_t controlNamespaceIndex; /* of the elements for control characters, or none */
} ExerRootInfo;

/* ---- for applications --------------------------------------------------------------------- */

/* The prefix that this world writes for a namespace of the specification; the text must stay valid. NULL
 * makes it the default namespace. Returns ZEQ_DEFAULT_NAMESPACE_NOT_ALLOWED when the specification allows
 * none, ZEQ_UNKNOWN_NAMESPACE for a URI that is unknown or whose prefix is fixed, ZEQ_BAD_PREFIX for a text
 * that can't be one, ZEQ_PREFIX_IN_USE when the prefix is taken or there is a default namespace already. */
ZEQ_API int zeqSetNamespacePrefix(ZeqGlobal *world, const char *uri, const char *prefix);
ZEQ_API int zeqGetNamespacePrefix(ZeqGlobal *world, const char *uri, char **prefix);

/* The PDU whose outermost element has this name; `namespaceUri` NULL: no namespace. Returns ZEQ_BAD_INPUT,
 * and -1 as the number, when there is none. */
ZEQ_API int zeqIdentifyPDUByEXERName(ZeqGlobal *world, const char *namespaceUri, const char *localName,
                                     int *pdunum);

/* ---- for generated code ------------------------------------------------------------------- */

/* Generated code only passes the addresses of handlers on; their argument is the library's own. */
typedef struct ExerValueFrame ExerValueFrame;
typedef void ExerEncodeHandler(ExerValueFrame *frame);

/* The handlers of some kinds pass a value on to a variant, which its instructions choose. These are the slots
 * of the variants; the plain name is for a type without such an instruction. */
enum ExerVariantSlot {
    ZEQ_EXER_SLOT_NUMBER = 0,     /* encoder: an INTEGER or ENUMERATED as a number */
    ZEQ_EXER_SLOT_IDENTIFIER = 1, /* ... by its name */
    ZEQ_EXER_SLOT_BASE64_CHARS_POINTER = 2,
    ZEQ_EXER_SLOT_CHARS_POINTER = 3,
    ZEQ_EXER_SLOT_BASE64_OCTETS = 4,
    ZEQ_EXER_SLOT_OCTETS = 5,
    ZEQ_EXER_SLOT_BASE64_CHARS_PADDED = 6,
    ZEQ_EXER_SLOT_CHARS_PADDED = 7,
    ZEQ_EXER_SLOT_BASE64_CHARS = 8,
    ZEQ_EXER_SLOT_CHARS = 9, /* TERMINATED and INLINE ones, and TIME */
    ZEQ_EXER_SLOT_ANY_ELEMENT = 10,
    ZEQ_EXER_SLOT_BASE64_WIDE_CHARS = 11,
    ZEQ_EXER_SLOT_WIDE_CHARS = 12,
    ZEQ_EXER_SLOT_SEQUENCE_IN_ANY_ORDER = 13, /* decoder */
    ZEQ_EXER_SLOT_QNAME = 14,
    ZEQ_EXER_SLOT_SEQUENCE = 15, /* decoder */
    ZEQ_EXER_SLOT_ANY_ATTRIBUTE = 16,
    ZEQ_EXER_SLOT_BASE64_OPEN_TYPE = 18,
    ZEQ_EXER_SLOT_OPEN_TYPE = 19, /* encoder: one that is written in hexadecimal */
    ZEQ_EXER_SLOT_REAL = 20,
    ZEQ_EXER_SLOT_MODIFIED_REAL = 21,
    ZEQ_EXER_SLOT_REAL_TEXT = 22,
    ZEQ_EXER_SLOT_MODIFIED_REAL_TEXT = 23,
    ZEQ_EXER_SLOT_DECIMAL_REAL_TEXT = 24
};

/* Links the encoder: handlers[i] serves the kind kinds[i], and variants[i] the slot slots[i]. A value that
 * needs a slot which stays empty gives ZEQ_NOT_SUPPORTED. */
ZEQ_API void zeqLink_EExer(ZeqGlobal *world, ExerRootInfo *root, uint16_t count, const uint32_t *kinds,
                           ExerEncodeHandler *const *handlers, uint16_t variantCount, const uint32_t *slots,
                           ExerEncodeHandler *const *variants);

/* Links the texts of REAL values. */
ZEQ_API void zeqLink_ExerReal(ZeqGlobal *world);

/* What zeqEncode calls under ZEQ_EXER. It checks the constraints of a PDU that has ZEQ_EXER_CHECKED.
 * Comparing a list with its DEFAULT-FOR-EMPTY value needs zeqLinkCmpValue. */
ZEQ_API int zeqEXEREncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output, uint32_t flags);

/* The encoder's handlers, with the kinds they are for. */
ZEQ_API ExerEncodeHandler _zeq_eex_int;           /* 0, 55 */
ZEQ_API ExerEncodeHandler _zeq_eex_huge_int;      /* 62 */
ZEQ_API ExerEncodeHandler _zeq_eex_enum;          /* 6, 58 */
ZEQ_API ExerEncodeHandler _zeq_eex_bool;          /* 8 */
ZEQ_API ExerEncodeHandler _zeq_eex_null;          /* 5 */
ZEQ_API ExerEncodeHandler _zeq_eex_real;          /* 7 */
ZEQ_API ExerEncodeHandler _zeq_eex_char_real;     /* 59 */
ZEQ_API ExerEncodeHandler _zeq_eex_mixed_real;    /* 60 */
ZEQ_API ExerEncodeHandler _zeq_eex_pad_bit;       /* 1, 2 */
ZEQ_API ExerEncodeHandler _zeq_eex_unbnd_bit;     /* 3, 4 */
ZEQ_API ExerEncodeHandler _zeq_eex_unbnd_octet;   /* 20, 21, 68 */
ZEQ_API ExerEncodeHandler _zeq_eex_pad_char;      /* 22 */
ZEQ_API ExerEncodeHandler _zeq_eex_unbnd_char;    /* 23, 24, 25, 78 */
ZEQ_API ExerEncodeHandler _zeq_eex_4byte_char;    /* 53, 54 */
ZEQ_API ExerEncodeHandler _zeq_eex_utc_time;      /* 29, 30 */
ZEQ_API ExerEncodeHandler _zeq_eex_unbnd_objid;   /* 26, 28 */
ZEQ_API ExerEncodeHandler _zeq_eex_link_objid;    /* 27 */
ZEQ_API ExerEncodeHandler _zeq_eex_encoded_objid; /* 63, 74 */
ZEQ_API ExerEncodeHandler _zeq_eex_seq;           /* 11, 12, 56, 57 */
ZEQ_API ExerEncodeHandler _zeq_eex_choice;        /* 13 */
ZEQ_API ExerEncodeHandler _zeq_eex_unbnd_seqof;   /* 14, 16, 17, 19 */
ZEQ_API ExerEncodeHandler _zeq_eex_link_seqof;    /* 15, 18 */
ZEQ_API ExerEncodeHandler _zeq_eex_dlink_seqof;   /* 47, 48, 76, 77 */
ZEQ_API ExerEncodeHandler _zeq_eex_unbnd_any;     /* 10 */
ZEQ_API ExerEncodeHandler _zeq_eex_opentype;      /* 51, 64, 65 */
ZEQ_API ExerEncodeHandler _zeq_eex_containing;    /* 75 */
ZEQ_API ExerEncodeHandler _zeq_eex_not_supported; /* does what an empty slot does */

/* Its variants, with their slots. */
ZEQ_API ExerEncodeHandler _zeq_eex_normal_int;          /* 0 */
ZEQ_API ExerEncodeHandler _zeq_eex_normal_enum;         /* 1 */
ZEQ_API ExerEncodeHandler _zeq_eex_base64_unbnd_char;   /* 2, 6, 8 */
ZEQ_API ExerEncodeHandler _zeq_eex_normal_unbnd_char;   /* 3, 7, 9 */
ZEQ_API ExerEncodeHandler _zeq_eex_base64_unbnd_octet;  /* 4, 18 */
ZEQ_API ExerEncodeHandler _zeq_eex_normal_unbnd_octet;  /* 5, 19 */
ZEQ_API ExerEncodeHandler _zeq_eex_anyel_nlltrm_char;   /* 10 */
ZEQ_API ExerEncodeHandler _zeq_eex_base64_4byte_char;   /* 11 */
ZEQ_API ExerEncodeHandler _zeq_eex_normal_4byte_char;   /* 12 */
ZEQ_API ExerEncodeHandler _zeq_eex_qname_seq;           /* 14 */
ZEQ_API ExerEncodeHandler _zeq_eex_anyattr_nlltrm_char; /* 16 */
ZEQ_API ExerEncodeHandler _zeq_eex_normal_real;         /* 20 */
ZEQ_API ExerEncodeHandler _zeq_eex_modified_real;       /* 21 */
ZEQ_API ExerEncodeHandler _zeq_eex_normal_char_real;    /* 22 */
ZEQ_API ExerEncodeHandler _zeq_eex_modified_char_real;  /* 23 */
ZEQ_API ExerEncodeHandler _zeq_eex_decimal_char_real;   /* 24 */

typedef struct ExdFrame ExdFrame;
typedef void ExerDecodeHandler(ExdFrame *frame);

/* Links the decoder, in the same way as the encoder. */
ZEQ_API void zeqLink_DExer(ZeqGlobal *world, ExerRootInfo *root, uint16_t count, const uint32_t *kinds,
                           ExerDecodeHandler *const *handlers, uint16_t variantCount, const uint32_t *slots,
                           ExerDecodeHandler *const *variants);

/* What zeqDecode calls under ZEQ_EXER. With the PDU number 0 the outermost element tells the PDU. It checks
 * the constraints of a PDU that has ZEQ_EXER_CHECKED, and reads nothing behind that element.
 *
 * Where two components or alternatives may begin with the same name, it tries one after the other; in a
 * recursive type that can double with each level. So a call has a limit on its work: the texts of entities,
 * what is read again after a failed trial, and the XML that values keep as text may come to 16 MB and 100
 * times the input. More ends the call with message 0197S, valid or not. */
ZEQ_API int zeqEXERDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value, uint32_t flags);

/* The decoder's handlers, with the kinds they are for. */
ZEQ_API ExerDecodeHandler _zeq_dex_int;             /* 0, 6, 55, 58 */
ZEQ_API ExerDecodeHandler _zeq_dex_huge_int;        /* 62 */
ZEQ_API ExerDecodeHandler _zeq_dex_bool;            /* 8 */
ZEQ_API ExerDecodeHandler _zeq_dex_null;            /* 5 */
ZEQ_API ExerDecodeHandler _zeq_dex_real;            /* 7 */
ZEQ_API ExerDecodeHandler _zeq_dex_char_real;       /* 59 */
ZEQ_API ExerDecodeHandler _zeq_dex_mixed_real;      /* 60 */
ZEQ_API ExerDecodeHandler _zeq_dex_unbnd_bit;       /* 1, 2, 3, 4 */
ZEQ_API ExerDecodeHandler _zeq_dex_unbnd_octet;     /* 20, 21, 68 */
ZEQ_API ExerDecodeHandler _zeq_dex_pad_char;        /* 22 */
ZEQ_API ExerDecodeHandler _zeq_dex_nlltrm_char;     /* 23, 24, 78 */
ZEQ_API ExerDecodeHandler _zeq_dex_unbnd_char;      /* 25 */
ZEQ_API ExerDecodeHandler _zeq_dex_4byte_char;      /* 53, 54 */
ZEQ_API ExerDecodeHandler _zeq_dex_utc_time;        /* 29, 30 */
ZEQ_API ExerDecodeHandler _zeq_dex_array_objid;     /* 26 */
ZEQ_API ExerDecodeHandler _zeq_dex_link_objid;      /* 27 */
ZEQ_API ExerDecodeHandler _zeq_dex_unbnd_objid;     /* 28 */
ZEQ_API ExerDecodeHandler _zeq_dex_encoded_objid;   /* 63, 74 */
ZEQ_API ExerDecodeHandler _zeq_dex_set;             /* 11; also the variant 13, a SEQUENCE in any order */
ZEQ_API ExerDecodeHandler _zeq_dex_seq;             /* 12, 56, 57 */
ZEQ_API ExerDecodeHandler _zeq_dex_choice;          /* 13 */
ZEQ_API ExerDecodeHandler _zeq_dex_unbnd_seqof;     /* 14, 16, 17, 19 */
ZEQ_API ExerDecodeHandler _zeq_dex_link_seqof;      /* 15, 18, 76, 77 */
ZEQ_API ExerDecodeHandler _zeq_dex_dlink_seqof;     /* 47, 48 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_link_sof; /* the same as these two */
ZEQ_API ExerDecodeHandler _zeq_dex_opentype;        /* 9, 10, 51, 64, 65 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_opentype; /* ... without BASE64 */
ZEQ_API ExerDecodeHandler _zeq_dex_containing;      /* 75 */
ZEQ_API ExerDecodeHandler _zeq_dex_not_supported;   /* does what an empty slot does */

/* Its variants, with their slots. */
ZEQ_API ExerDecodeHandler _zeq_dex_base64_unbnd_char;   /* 2 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_unbnd_char;   /* 3 */
ZEQ_API ExerDecodeHandler _zeq_dex_base64_unbnd_octet;  /* 4 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_unbnd_octet;  /* 5 */
ZEQ_API ExerDecodeHandler _zeq_dex_base64_pad_char;     /* 6 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_pad_char;     /* 7 */
ZEQ_API ExerDecodeHandler _zeq_dex_base64_nlltrm_char;  /* 8 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_nlltrm_char;  /* 9 */
ZEQ_API ExerDecodeHandler _zeq_dex_anyel_nlltrm_char;   /* 10; also for elements that are relayed */
ZEQ_API ExerDecodeHandler _zeq_dex_base64_4byte_char;   /* 11 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_4byte_char;   /* 12 */
ZEQ_API ExerDecodeHandler _zeq_dex_qname_seq;           /* 14 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_seq;          /* 15 */
ZEQ_API ExerDecodeHandler _zeq_dex_anyattr_nlltrm_char; /* 16; also for attributes that are relayed */
ZEQ_API ExerDecodeHandler _zeq_dex_base64_opentype;     /* 18 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_real;         /* 20 */
ZEQ_API ExerDecodeHandler _zeq_dex_modified_real;       /* 21 */
ZEQ_API ExerDecodeHandler _zeq_dex_normal_char_real;    /* 22 */
ZEQ_API ExerDecodeHandler _zeq_dex_modified_char_real;  /* 23 */
ZEQ_API ExerDecodeHandler _zeq_dex_decimal_char_real;   /* 24 */

#ifdef __cplusplus
}
#endif

#endif
