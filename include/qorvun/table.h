/* Names for the numbers that generated code writes into a control table (qorvun/records.h). */
#ifndef QORVUN_TABLE_H
#define QORVUN_TABLE_H

enum { ZEQ_LAYOUT_VERSION = 15 }; /* ControlTable.layoutVersion */

/* ControlTable.flags */
enum {
    ZEQ_TABLE_NAMES = 0x0001, /* of types, components and numbers */
    ZEQ_TABLE_NO_DISPLAY_FUNCTIONS = 0x0002,
    ZEQ_TABLE_NO_PER = 0x0004, /* the rules that it is not for, unless zeqPrivateSetMoreFlags says more */
    ZEQ_TABLE_NO_BER_DER = 0x0008,
    ZEQ_TABLE_CONSTRAINTS = 0x0010,
    ZEQ_TABLE_PDU_BY_NUMBER = 0x0020, /* a PDU number counts for more than the tag of a message */
    ZEQ_TABLE_NO_BER_ALIGNED = 0x0040,
    ZEQ_TABLE_NO_BER_DER_ALIGNED = 0x0080,
    ZEQ_TABLE_NO_ALPHABET_INDEXES = 0x0100, /* zeqinit has none to fill in */
    ZEQ_TABLE_RELAY_SAFE = 0x1000, /* the last extension of an extensible type keeps the unknown ones */
    ZEQ_TABLE_OPEN_TYPES = 0x4000
};

/* TypeRecord.kind: an ASN.1 type and the form in which its values are stored. A value that is ..._INLINE or
 * ..._POINTER begins with a count of the type's field width; at the data offset follow its contents, or their
 * address. One that is ..._LINKED is the address of a first node, which begins with that of the next. */
typedef enum TypeKind {
    ZEQ_KIND_INTEGER = 0,
    ZEQ_KIND_BITS_IN_INTEGER = 1, /* the first bit is the highest of the integer */
    ZEQ_KIND_BITS_FIXED = 2,      /* as many as the bound */
    ZEQ_KIND_BITS_POINTER = 3,
    ZEQ_KIND_BITS_INLINE = 4,
    ZEQ_KIND_NULL = 5,
    ZEQ_KIND_ENUMERATED = 6,
    ZEQ_KIND_REAL = 7, /* float or double */
    ZEQ_KIND_BOOLEAN = 8,
    ZEQ_KIND_ANY_INLINE = 9,
    ZEQ_KIND_ANY = 10,
    ZEQ_KIND_SET = 11,
    ZEQ_KIND_SEQUENCE = 12,
    ZEQ_KIND_CHOICE = 13,
    ZEQ_KIND_SET_OF_INLINE = 14,
    ZEQ_KIND_SET_OF_LINKED = 15,
    ZEQ_KIND_SET_OF_POINTER = 16,
    ZEQ_KIND_SEQUENCE_OF_INLINE = 17,
    ZEQ_KIND_SEQUENCE_OF_LINKED = 18,
    ZEQ_KIND_SEQUENCE_OF_POINTER = 19,
    ZEQ_KIND_OCTETS_POINTER = 20,
    ZEQ_KIND_OCTETS_INLINE = 21,
    ZEQ_KIND_CHARS_PADDED = 22, /* as many as the bound, filled with blanks */
    ZEQ_KIND_CHARS_INLINE = 23,
    ZEQ_KIND_CHARS_TERMINATED = 24, /* ends with NUL */
    ZEQ_KIND_CHARS_POINTER = 25,
    ZEQ_KIND_ARCS_INLINE = 26, /* OBJECT IDENTIFIER as numbers */
    ZEQ_KIND_ARCS_LINKED = 27,
    ZEQ_KIND_ARCS_POINTER = 28,
    ZEQ_KIND_UTC_TIME = 29,              /* TimeStruct */
    ZEQ_KIND_GENERALIZED_TIME = 30,      /* TimeStruct */
    ZEQ_KIND_OCTETS_POINTER_LINKED = 31, /* 31 to 46: strings as lists of segments */
    ZEQ_KIND_OCTETS_INLINE_LINKED = 32,
    ZEQ_KIND_BITS_POINTER_LINKED = 33,
    ZEQ_KIND_BITS_INLINE_LINKED = 34,
    ZEQ_KIND_CHARS_INLINE_LINKED = 35,
    ZEQ_KIND_CHARS_TERMINATED_LINKED = 36,
    ZEQ_KIND_CHARS_POINTER_LINKED = 37,
    ZEQ_KIND_OCTETS_POINTER_DOUBLY_LINKED = 38,
    ZEQ_KIND_OCTETS_INLINE_DOUBLY_LINKED = 39,
    ZEQ_KIND_BITS_POINTER_DOUBLY_LINKED = 40,
    ZEQ_KIND_BITS_INLINE_DOUBLY_LINKED = 41,
    ZEQ_KIND_CHARS_INLINE_DOUBLY_LINKED = 42,
    ZEQ_KIND_CHARS_TERMINATED_DOUBLY_LINKED = 43,
    ZEQ_KIND_CHARS_POINTER_DOUBLY_LINKED = 44,
    ZEQ_KIND_ANY_LINKED = 45,
    ZEQ_KIND_ANY_DOUBLY_LINKED = 46,
    ZEQ_KIND_SET_OF_DOUBLY_LINKED = 47,
    ZEQ_KIND_SEQUENCE_OF_DOUBLY_LINKED = 48,
    ZEQ_KIND_INFO_OBJECT = 49,      /* an object nested in an information object */
    ZEQ_KIND_TYPE_FIELD = 50,       /* of a class: a PDU number */
    ZEQ_KIND_OPEN_TYPE = 51,        /* OpenTypeValue */
    ZEQ_KIND_BMP_STRING = 53,       /* characters of two octets */
    ZEQ_KIND_UNIVERSAL_STRING = 54, /* characters of four octets */
    ZEQ_KIND_UNSIGNED_INTEGER = 55,
    ZEQ_KIND_EMBEDDED_PDV = 56,
    ZEQ_KIND_CHARACTER_STRING = 57,
    ZEQ_KIND_UNSIGNED_ENUMERATED = 58,
    ZEQ_KIND_REAL_TEXT = 59,             /* decimal text */
    ZEQ_KIND_REAL_MIXED = 60,            /* a number or decimal text */
    ZEQ_KIND_HUGE_INTEGER = 62,          /* big-endian octets, any number of them */
    ZEQ_KIND_OID_ENCODED = 63,           /* contents octets: EncodedOid, or in place */
    ZEQ_KIND_OPEN_TYPE_FIXED = 64,       /* always holds the same PDU */
    ZEQ_KIND_OPEN_TYPE_FIXED_EXTRA = 65, /* the same, with one more word */
    ZEQ_KIND_OCTETS_FIXED = 68,          /* as many as the bound */
    ZEQ_KIND_RELATIVE_OID_ENCODED = 74,
    ZEQ_KIND_CONTAINED = 75,     /* a string with a contents constraint */
    ZEQ_KIND_SET_OF_LISTED = 76, /* doubly linked behind a header */
    ZEQ_KIND_SEQUENCE_OF_LISTED = 77,
    ZEQ_KIND_TIME = 78,    /* ISO 8601 text */
    ZEQ_KIND_SKIPPED = 84, /* no value; its handler passes over one */
} TypeKind;

/* TypeRecord.flags */
enum {
    ZEQ_TYPE_BEHIND_POINTER = 0x0001,  /* its parent holds the value's address */
    ZEQ_TYPE_REFERS_TO_INPUT = 0x0002, /* decoded contents may stay where they came in */
    ZEQ_TYPE_EXTENSIBLE = 0x0004,
    ZEQ_TYPE_DEFINITE_LENGTHS = 0x0008, /* of this PDU under BER, unless the call's flags say otherwise */
    ZEQ_TYPE_BOUNDED = 0x0010,          /* no value exceeds `bound`; of ENUMERATED: each is an enumerator */
    ZEQ_TYPE_NO_OWN_NAME = 0x0020,
    ZEQ_TYPE_CONSTRAINED = 0x0040, /* `constraints` begins a list */
    ZEQ_TYPE_PER_BOUNDS = 0x0080,  /* ... whose first record has the bounds that the packed rules see */
    ZEQ_TYPE_SCOPE = 0x0100,       /* component relations begin their paths here */
    ZEQ_TYPE_SUBSCOPE = 0x0200,
    ZEQ_TYPE_EXTENSIBLE_CONSTRAINT = 0x0400, /* of strings; decides on their extension bit under PER */
    ZEQ_TYPE_HAS_ADDITIONS = 0x0800,
    ZEQ_TYPE_SET_IN_ORDER = 0x2000,        /* of a SET: DER need not sort its components */
    ZEQ_TYPE_FIXED_SIZE = 0x2000,          /* of a string: OER sends no length */
    ZEQ_TYPE_FIXED_IDENTIFICATION = 0x8000 /* of EMBEDDED PDV and CHARACTER STRING: it is not sent */
};

/* FieldRecord.flags */
enum {
    ZEQ_FIELD_OPTIONAL = 0x01,
    ZEQ_FIELD_NAMED = 0x02,
    ZEQ_FIELD_REMOVED = 0x04, /* without ZEQ_FIELD_OPTIONAL: not in this version of the type */
    ZEQ_FIELD_DEFAULT = ZEQ_FIELD_OPTIONAL | ZEQ_FIELD_REMOVED, /* its slot follows that of the name */
    ZEQ_FIELD_ADDITION = 0x08,
    ZEQ_FIELD_REFERENCED = 0x10, /* by a component relation */
    ZEQ_FIELD_UNIQUE = 0x40,
    ZEQ_FIELD_IN_GROUP = 0x80 /* of additions; neighbouring groups differ in ZEQ_FIELD_ADDITION */
};

/* A word of the tag table is a class and a number: ZEQ_TAG_CONTEXT | 3. */
enum {
    ZEQ_TAG_UNIVERSAL = 0x0000,
    ZEQ_TAG_APPLICATION = 0x4000,
    ZEQ_TAG_CONTEXT = 0x8000,
    ZEQ_TAG_PRIVATE = 0xC000,
    ZEQ_TAG_NUMBER_MASK = 0x3FFF
};

/* ConstraintRecord.op: what joins a record to the next one. */
enum {
    ZEQ_OP_LAST = 0,
    ZEQ_OP_INTERSECTION = 1,
    ZEQ_OP_UNION = 2,
    ZEQ_OP_EXCEPT = 3,     /* the next record is an excluded set */
    ZEQ_OP_COMPLEMENT = 4, /* this record is one, and so is the next */
    ZEQ_OP_PASSED_OVER = 5 /* at the head of a list: for the encoding rules only */
};

/* ConstraintRecord.kind */
enum {
    ZEQ_CK_NONE = 0,
    ZEQ_CK_SINGLE_VALUE = 1,
    ZEQ_CK_CONTAINED_SUBTYPE = 2,
    ZEQ_CK_VALUE_RANGE = 3,
    ZEQ_CK_PERMITTED_ALPHABET = 5,
    ZEQ_CK_SIZE = 6,
    ZEQ_CK_SINGLE_TYPE = 8,         /* WITH COMPONENT */
    ZEQ_CK_FULL_COMPONENTS = 9,     /* WITH COMPONENTS {a, b} */
    ZEQ_CK_PARTIAL_COMPONENTS = 10, /* WITH COMPONENTS {..., a} */
    ZEQ_CK_NESTED = 11,             /* a list in parentheses */
    ZEQ_CK_USER_FUNCTION = 13,
    ZEQ_CK_PER_RANGE = 14, /* the bounds that the packed rules see */
    ZEQ_CK_PER_LOWER_BOUND = 15,
    ZEQ_CK_TABLE = 16,
    ZEQ_CK_COMPONENT_RELATION = 17,
    ZEQ_CK_RELATION_FIELD = 18,          /* @a */
    ZEQ_CK_RELATION_SUBSCOPE_FIELD = 19, /* @.a */
    ZEQ_CK_EXTENSIBLE = 20,
    ZEQ_CK_OPEN_TYPE_PDU = 21,
    ZEQ_CK_PLANE_ALPHABET = 22,
    ZEQ_CK_PATTERN = 23,
    ZEQ_CK_RELATION_OUTER_FIELD = 24, /* @..a */
    ZEQ_CK_MULTI_PLANE_ALPHABET = 25,
    ZEQ_CK_PROPERTY_SETTINGS = 26,
    ZEQ_CK_RECURRENCE_RANGE = 27,
    ZEQ_CK_DURATION_COMPONENTS = 28,
    ZEQ_CK_VALUE_RANGE_LOWER_OPEN = 29,
    ZEQ_CK_VALUE_RANGE_UPPER_OPEN = 30,
    ZEQ_CK_VALUE_RANGE_OPEN = 31,
};

#endif
