/* The control table: what a compiler, or a patient hand, writes for an ASN.1 module. From it the library
 * learns every type, and how its values lie in memory. examples/personnel.c is a whole one.
 *
 * A table is a few arrays whose records name each other by index: types, fields, slots, tags, constraints.
 * Indexes count from 0, and PDU numbers from 1. Since the index 0 often means none, leave the first slot and
 * the first constraint unused. Whatever isn't asked for here may be 0.
 *
 * The library trusts a table, and doesn't check it: try a new one with zeqTest (qorvun/test_driver.h), and
 * see whether it prints the value that you gave it. A table's init routine links the rules and services that
 * it is for: qorvun/link.h tells how, and the headers of the other rules what more they need. */
#ifndef QORVUN_TABLE_H
#define QORVUN_TABLE_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct ZeqGlobal ZeqGlobal;

/* ---- tags -------------------------------------------------------------------------------------
 * A tag is a class and a number in 16 bits: ZEQ_TAG_CONTEXT | 3. The tag table holds two sorts of runs.
 *
 * A tag list is a count, then the tags as BER sends them, outermost first: that of [1] EXPLICIT INTEGER is
 * {2, ZEQ_TAG_CONTEXT | 1, 2}. IMPLICIT replaces a tag. A CHOICE, an ANY and an open type have no tag of
 * their own, so their count may be 0.
 *
 * A look-up is a count, then so many pairs of a tag and a number from 1, in ascending order of the tags. It
 * has a pair for each tag that a PDU or an alternative may begin with. The tag 0 stands for all others. */

enum {
    ZEQ_TAG_UNIVERSAL = 0x0000,
    ZEQ_TAG_APPLICATION = 0x4000,
    ZEQ_TAG_CONTEXT = 0x8000,
    ZEQ_TAG_PRIVATE = 0xC000,
    ZEQ_TAG_NUMBER_MASK = 0x3FFF
};

/* ---- slots ------------------------------------------------------------------------------------
 * They hold the names and DEFAULT values of components (see FieldRecord), and two sorts of runs.
 *
 * A named list is a count, the address of an array of so many numbers and, with ZEQ_TABLE_NAMES, a slot for
 * the name of each. The numbers of an INTEGER and the positions of a BIT STRING have the type's field width.
 * In place of positions there may be a bitmap, whose count of octets stands in bits 16 to 31 of the first
 * slot: a set bit, counted from the highest, is a position without a name. Enumerators have 32 bits, and
 * ascend. With ZEQ_TYPE_HAS_ADDITIONS a second list follows that of the root: the additions, and then one
 * entry that stands for every value which this version doesn't know. Its name must be an identifier, too, since
 * XER writes it as a tag. Give it the highest number that a value has room for, such as 0x7F in one octet and
 * 0x7FFFFFFF in four or more: PER sends positions only, and gives unknown additions the numbers from there
 * downwards. With a small one they would pass for known ones.
 *
 * An alphabet, as PER sees it (X.691 30.5), is three slots: a count, the address of so many ascending octets,
 * and that of writable room, in which zeqinit builds an index. For characters of one octet, which must be
 * below 128, the room has 129 octets. For wide ones it is a uint64_t that is added to each octet, and 257
 * octets. A larger alphabet is ZEQ_ALPHABET_TREE, the address of a tree with indexes (qorvun/constraints.h),
 * and NULL. */

typedef union Slot {
    const void *address;
    uint64_t number;
} Slot;

enum { ZEQ_ALPHABET_TREE = 0x1000 };

/* A name: a text of ASCII that ends with NUL. That of a type may have flags in front, each of which names an
 * entry of the UserFunctionTable:
 *
 *   0, 9   the function that writes a value under XML rules, under JSON (qorvun/user_encoding.h)
 *   1, 10  the number of the earlier value that this function gets
 *   2      the number by which such functions get values of this type
 *   3      the most elements that a decoder keeps of this list
 *   4      the function that prints a value (qorvun/present.h)
 *   5      for XER, the index of the first component behind the second "..." of a type without additions
 *   6      the name that a value has in XML as the item of a list
 *
 * The first octet is then below 0x20: it has the flags 0 to 3 in its bits 3 to 0, and bit 4 when another
 * octet follows. Each of those has seven more flags, from bit 6 down, and bit 7 when it is not the last. Then
 * come the indexes of the entries, one for each flag that is set, in base 128 like the arcs of X.690 8.19.2.
 * A first octet from 0x80 on is short for all flags with one function, whose index is in its other bits. */
typedef char NameRecord;

/* An array of the application's functions, numbers and texts, for zeqInitUserFunctions. */
typedef void (*UserFunctionTable)(void);

/* ---- types ------------------------------------------------------------------------------------
 * There is a record for each way in which a type is used: with other tags, other constraints or another
 * stored form it needs another one. Such records may share their fields, slots and lists. */

typedef struct TypeRecord {
    uint64_t bound;         /* by kind, see below */
    uint64_t tags;          /* index of its tag list */
    uint64_t universalTag;  /* by kind */
    const NameRecord *name; /* NULL with ZEQ_TYPE_NO_OWN_NAME */
    uint64_t valueSize;     /* sizeof the value itself, also when it lies behind a pointer */
    uint64_t count;         /* by kind */
    uint16_t fieldWidth;    /* 1, 2, 4 or 8: octets of the number or count that a value begins with */
    uint16_t dataOffset;    /* in a value, or in a node: of the contents, or of their address */
    uint16_t flags;         /* ZEQ_TYPE_... */
    uint16_t first;         /* by kind */
    uint32_t kind;          /* TypeKind */
    uint16_t constraints;   /* index of its list, with ZEQ_TYPE_CONSTRAINED or ZEQ_TYPE_PER_BOUNDS */
} TypeRecord;

/* An ASN.1 type and the form in which its values are stored; qorvun/records.h has the records that are named
 * here. A value that is
 *
 *   ..._INLINE         is a count of bits, octets, characters, arcs or elements; they lie at the data offset
 *   ..._POINTER        has their address there instead
 *   ..._LINKED         is the address of a first node, or NULL. A node is the address of the next one, and an
 *                      element or arc at the data offset; of a string, a segment in the form that is named
 *   ..._DOUBLY_LINKED  has the address of the previous node behind that of the next
 *   ..._LISTED         is a header (see ExtParmsBlock) of such nodes */
typedef enum TypeKind {
    ZEQ_KIND_INTEGER = 0,
    ZEQ_KIND_BITS_IN_INTEGER = 1, /* the first bit is the highest of the integer */
    ZEQ_KIND_BITS_FIXED = 2,      /* as many as the bound */
    ZEQ_KIND_BITS_POINTER = 3,
    ZEQ_KIND_BITS_INLINE = 4,
    ZEQ_KIND_NULL = 5, /* has no contents */
    ZEQ_KIND_ENUMERATED = 6,
    ZEQ_KIND_REAL = 7,    /* float or double, by `valueSize` */
    ZEQ_KIND_BOOLEAN = 8, /* one octet */
    ZEQ_KIND_ANY_INLINE = 9,
    ZEQ_KIND_ANY = 10, /* count and address of an encoding */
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
    ZEQ_KIND_ARCS_INLINE = 26, /* OBJECT IDENTIFIER as numbers; their count is a uint16_t */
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
    ZEQ_KIND_INFO_OBJECT = 49,      /* a class */
    ZEQ_KIND_TYPE_FIELD = 50,       /* of a class: a PDU number in a uint16_t */
    ZEQ_KIND_OPEN_TYPE = 51,        /* OpenTypeValue */
    ZEQ_KIND_BMP_STRING = 53,       /* count and address of characters of two octets */
    ZEQ_KIND_UNIVERSAL_STRING = 54, /* ... of four octets */
    ZEQ_KIND_UNSIGNED_INTEGER = 55,
    ZEQ_KIND_EMBEDDED_PDV = 56,
    ZEQ_KIND_CHARACTER_STRING = 57,
    ZEQ_KIND_UNSIGNED_ENUMERATED = 58,
    ZEQ_KIND_REAL_TEXT = 59,             /* decimal text that ends with NUL */
    ZEQ_KIND_REAL_MIXED = 60,            /* a number or decimal text */
    ZEQ_KIND_HUGE_INTEGER = 62,          /* count and address of big-endian octets */
    ZEQ_KIND_OID_ENCODED = 63,           /* contents octets: EncodedOid, or in place */
    ZEQ_KIND_OPEN_TYPE_FIXED = 64,       /* always holds the same PDU, whose decoding is deferred */
    ZEQ_KIND_OPEN_TYPE_FIXED_EXTRA = 65, /* the same, with one more word */
    ZEQ_KIND_OCTETS_FIXED = 68,          /* as many as the bound */
    ZEQ_KIND_RELATIVE_OID_ENCODED = 74,
    ZEQ_KIND_CONTAINED = 75,     /* a string with a contents constraint */
    ZEQ_KIND_SET_OF_LISTED = 76, /* doubly linked behind a header */
    ZEQ_KIND_SEQUENCE_OF_LISTED = 77,
    ZEQ_KIND_TIME = 78,    /* ISO 8601 text that ends with NUL */
    ZEQ_KIND_SKIPPED = 84, /* no value; its handler passes over one */
} TypeKind;

/* What a TypeRecord holds, by kind.
 *
 * INTEGER, ENUMERATED
 *   first         its named list; an INTEGER needs none
 *   count         of an INTEGER, in bits 16 to 23: the octets that OER gives every value (X.696 10); 0: they
 *                 follow a length. OER goes by the kind for the sign: an INTEGER must be UNSIGNED just when
 *                 it has a lower bound that is neither negative nor extensible
 *   bound         of a HUGE_INTEGER, in place of that kind: 0 when it is unsigned
 * REAL
 *   count         in bits 16 to 23: 4 or 8 when OER sends that format of IEEE 754 (X.696 12). In bits 24 to
 *                 27, for JSON: 0 any value, 2 only base 2, 6 only base 10; plus 8 without the special values
 *   fieldWidth    of a REAL_MIXED's form, which is 0 for a double at the data offset, 1 for a text's address
 * BIT STRING, OCTET STRING, character strings, ANY
 *   bound         with ZEQ_TYPE_BOUNDED, which all need whose contents lie in place: the most bits, octets or
 *                 characters, and one more for a NUL. Else all ones
 *   fieldWidth    also that of the sizes in its constraints, so a form without a count may need it too
 *   universalTag  of a character string, whatever its tags: 22 for IA5String (X.680 8.4). UTCTime,
 *                 GeneralizedTime and OID-IRI may be held as such; UTF8String as UTF-8 or as wide characters
 *   first         of a BIT STRING its named list. Of a character string its alphabet, which PER needs for
 *                 NumericString, PrintableString, IA5String and VisibleString even without a constraint
 *   count         with an alphabet: the bits of a character under UNALIGNED PER (X.691 30.5.2)
 * OBJECT IDENTIFIER, RELATIVE-OID
 *   fieldWidth    of ARCS: that of an arc, and `count` is the same. Of ..._ENCODED: 2, the length's
 *   dataOffset    of ..._ENCODED: 8 as in EncodedOid, or 2 when the octets lie in place
 *   bound         of ARCS_INLINE, with ZEQ_TYPE_BOUNDED: the most arcs. Of ..._ENCODED the most octets, which
 *                 lie INLINE; all ones: their address stands there instead
 * SET, SEQUENCE, EMBEDDED PDV, CHARACTER STRING, classes
 *   first, count  its fields
 *   fieldWidth    octets of the presence bits, which a value begins with; any number. Bit 0 is the highest
 *                 of an integer of 1, 2 or 4 octets; for other widths that of the first octet
 *   dataOffset    how many components of the root are OPTIONAL, have a DEFAULT or are removed: the bits of
 *                 OER's preamble. For its bits from 11 on see ExtParmsBlock
 * CHOICE
 *   first, count  its fields. A value begins with the position of one among them, from 1; 0: none
 *   dataOffset    where every alternative lies
 *   universalTag  index, not 0, of the look-up from tags to those positions, which OER needs
 * SET OF, SEQUENCE OF
 *   first         the type of the elements
 *   count         the octets that one takes in the array or node; those of a pointer when it lies behind one
 *   bound, fieldWidth  as for strings
 *   universalTag  1 more than the index of a field that gives the elements an identifier; 0: they have none
 * open types
 *   count         0 for an OpenTypeValue. Else its three lowest octets are the width of the PDU number, which
 *                 comes first, the offset of the encoding's DataBuffer, and that of the value's address
 *   first         of ..._FIXED: the PDU, or the type's index for applications with PRESET_TYPES_BY_INDEX. Its
 *                 tags stand at the end of this type's list
 *   dataOffset    of ..._FIXED: 1 when an IMPLICIT tag has taken the place of the PDU's outermost one
 * CONTAINED
 *   first, count  one field for the BIT STRING or OCTET STRING, whose tags this type has too; perhaps a
 *                 second one, of the contained type, for the value's address as zeqDecode gives it
 *   fieldWidth    the PDU number of the contained type
 *   bound         the EncodingRules of ENCODED BY; all ones: those in force
 * TIME, DATE, TIME-OF-DAY, DATE-TIME, DURATION
 *   universalTag  14, 31, 32, 33 or 34
 *   count         in bits 0 to 5 its form (ZEQ_PER_TIME_FORMS in qorvun/per.h). When OER sees another one,
 *                 bits 6 to 11 have that, 12 to 17 the form of its time and 18 to 23 that of its date
 *   first         of a date with a time, or an interval: in the low octet the form of the time, in the high
 *                 one that of the date
 *   bound         index of a word in the TimePropertyTable: the digits of its fraction. All ones: 1 digit */

/* TypeRecord.flags */
enum {
    ZEQ_TYPE_BEHIND_POINTER = 0x0001,   /* its parent holds the value's address, such as a `char *` */
    ZEQ_TYPE_REFERS_TO_INPUT = 0x0002,  /* decoded contents may stay where they came in */
    ZEQ_TYPE_EXTENSIBLE = 0x0004,       /* it has a "...", or its range or size has */
    /* Of this PDU under BER, unless the call's flags say otherwise. Without it constructed values have indefinite
     * lengths, which some peers don't answer, such as SNMP agents. */
    ZEQ_TYPE_DEFINITE_LENGTHS = 0x0008,
    ZEQ_TYPE_BOUNDED = 0x0010,          /* no value exceeds `bound`; of ENUMERATED: each is an enumerator */
    ZEQ_TYPE_NO_OWN_NAME = 0x0020,      /* it goes by that of its built-in type */
    ZEQ_TYPE_CONSTRAINED = 0x0040,      /* `constraints` begins a list */
    ZEQ_TYPE_PER_BOUNDS = 0x0080,       /* ... whose first record has the bounds that PER sees */
    ZEQ_TYPE_SCOPE = 0x0100,            /* see component relations */
    ZEQ_TYPE_SUBSCOPE = 0x0200,
    ZEQ_TYPE_EXTENSIBLE_CONSTRAINT = 0x0400, /* of an OCTET STRING: no extension bit without PER bounds */
    ZEQ_TYPE_HAS_ADDITIONS = 0x0800,         /* components, alternatives or enumerators */
    ZEQ_TYPE_SET_IN_ORDER = 0x2000,          /* of a SET: DER need not sort its components */
    ZEQ_TYPE_FIXED_SIZE = 0x2000,            /* of a string, for OER and JSON: `bound`, else its PER bounds */
    ZEQ_TYPE_ALPHABET_UNCHECKED = 0x4000,    /* of a string: the one that its built-in type has */
    /* Of EMBEDDED PDV and CHARACTER STRING: PER and OER don't send the first component; it is its DEFAULT. */
    ZEQ_TYPE_FIXED_IDENTIFICATION = 0x8000
};

/* ---- fields -----------------------------------------------------------------------------------
 * A component, an alternative, or a field of a class; those of a type are neighbours. The root components of
 * a SET and the root alternatives of a CHOICE stand in the canonical order of their tags (X.680 8.6),
 * wherever they lie in the value, and the additions behind them: PER, OER and CER write and count them as the
 * table has them.
 *
 * The slot of a DEFAULT follows that of the name, or is `name` itself in a field without one. It holds the
 * address of the value; of a linked SET OF, SEQUENCE OF or OBJECT IDENTIFIER, that of its first node.
 *
 * With ZEQ_TABLE_RELAY_SAFE every extensible SET, SEQUENCE and CHOICE has one more addition, its last, to
 * keep those that it doesn't know. That is a SEQUENCE of a BITS_POINTER and a SEQUENCE_OF_POINTER of
 * OCTETS_POINTER; in a CHOICE, one of an INTEGER and an OCTETS_POINTER.
 *
 * What it keeps stays an encoding of the rules under which it came. BER, XER, E-XER and JSON refuse it where a
 * decoder would take it for anything else. PER and OER can't tell: under them a receiver that knows the
 * extension misreads one that came under other rules. So mark the kept additions as absent before you encode
 * such a value, or convert its encoding (zeqXML2Binary, zeqJSON2Binary), which refuses them. */

typedef struct FieldRecord {
    uint64_t offset; /* in the parent's value; an alternative needs none */
    uint16_t type;
    int16_t presence; /* of what can be absent: its presence bit; negative: a pointer, NULL when absent */
    uint16_t name;    /* index of the slot with its identifier */
    uint8_t flags;    /* ZEQ_FIELD_... */
} FieldRecord;

enum {
    ZEQ_FIELD_OPTIONAL = 0x01,
    ZEQ_FIELD_NAMED = 0x02,
    ZEQ_FIELD_REMOVED = 0x04, /* without ZEQ_FIELD_OPTIONAL: not in this version of the type */
    ZEQ_FIELD_DEFAULT = ZEQ_FIELD_OPTIONAL | ZEQ_FIELD_REMOVED,
    ZEQ_FIELD_ADDITION = 0x08,   /* it can be absent, OPTIONAL or not */
    ZEQ_FIELD_REFERENCED = 0x10, /* by a component relation */
    ZEQ_FIELD_UNIQUE = 0x40,     /* of a class */
    ZEQ_FIELD_IN_GROUP = 0x80    /* an addition in [[ ]]; neighbouring groups differ in ZEQ_FIELD_ADDITION */
};

/* ---- constraints ------------------------------------------------------------------------------
 * A list is neighbouring records, up to one with ZEQ_OP_LAST, and is named by the index of its first.
 * Operators have no precedence: a list is an intersection, a union, or two records with EXCEPT, and whatever
 * else goes into a NESTED list. Serial constraints are an intersection.
 *
 * PER takes its bounds (X.691 10.3) from a record of their own, at the head of the type's list; that of an
 * extensible type has those of the root. So the list of INTEGER (1..5 | 10), stored in four octets, is
 *
 *   static const int32_t hull[] = {1, 10}, range[] = {1, 5}, ten = 10;
 *   {ZEQ_OP_PASSED_OVER, ZEQ_CK_PER_RANGE, {hull}},
 *   {ZEQ_OP_UNION, ZEQ_CK_VALUE_RANGE, {range}},
 *   {ZEQ_OP_LAST, ZEQ_CK_SINGLE_VALUE, {&ten}}, */

typedef struct ConstraintRecord {
    uint8_t op;   /* ZEQ_OP_...: what joins it to the next one */
    uint8_t kind; /* ZEQ_CK_... */
    Slot operand;
} ConstraintRecord;

enum {
    ZEQ_OP_LAST = 0,
    ZEQ_OP_INTERSECTION = 1,
    ZEQ_OP_UNION = 2,
    ZEQ_OP_EXCEPT = 3,
    ZEQ_OP_COMPLEMENT = 4, /* of a record of the kind NONE: ALL EXCEPT the next one */
    ZEQ_OP_PASSED_OVER = 5 /* at the head of a list: for the encoding rules only */
};

/* An operand that is two numbers. */
#define ZEQ_PAIR(first, second) ((uint64_t)(first) | (uint64_t)(second) << 16)

/* With what the operand is. Values are stored as the constrained type stores its own.
 *
 * Bounds are the address of an array of two, the lower and the upper one: of an INTEGER numbers of its field
 * width, whose extremes stand for MIN and MAX; floats or doubles; of a REAL_TEXT or a TIME the addresses of
 * texts; of a HUGE_INTEGER those of values, NULL for MIN and MAX. Sizes are unsigned numbers of the field
 * width of the string or list. */
enum {
    ZEQ_CK_NONE = 0,
    ZEQ_CK_NESTED = 11,           /* a list */
    ZEQ_CK_SINGLE_VALUE = 1,      /* address of the value; of a text, that of its first character */
    ZEQ_CK_CONTAINED_SUBTYPE = 2, /* a type, whose list the value must satisfy */
    ZEQ_CK_VALUE_RANGE = 3,       /* bounds */
    /* The same with a "<", for REAL and TIME. An INTEGER's bound is moved by one instead. */
    ZEQ_CK_VALUE_RANGE_LOWER_OPEN = 29,
    ZEQ_CK_VALUE_RANGE_UPPER_OPEN = 30,
    ZEQ_CK_VALUE_RANGE_OPEN = 31,
    /* A list about sizes, of the kinds NESTED to VALUE_RANGE; or one EXTENSIBLE record with such lists. */
    ZEQ_CK_SIZE = 6,
    /* (root, ..., additions), in a type with ZEQ_TYPE_EXTENSIBLE: a pair of the root's list, and one for root
     * and additions together, or 0. A check that isn't strict reads no further in the list. */
    ZEQ_CK_EXTENSIBLE = 20,

    /* For PER: of an INTEGER's values, or of sizes. The checker reads no further when it meets one. */
    ZEQ_CK_PER_RANGE = 14,       /* bounds */
    ZEQ_CK_PER_LOWER_BOUND = 15, /* address of the lower one, when there is no upper one */

    /* FROM, for the checker; PER reads the type's alphabet. */
    ZEQ_CK_PERMITTED_ALPHABET = 5,    /* address of a uint16_t, and behind it so many ascending octets */
    ZEQ_CK_PLANE_ALPHABET = 22,       /* address of a PlaneAlphabet */
    ZEQ_CK_MULTI_PLANE_ALPHABET = 25, /* address of a tree (qorvun/constraints.h) */
    ZEQ_CK_PATTERN = 23,              /* address of a program (the same) */

    ZEQ_CK_SINGLE_TYPE = 8,         /* WITH COMPONENT: a list, about each element */
    ZEQ_CK_FULL_COMPONENTS = 9,     /* WITH COMPONENTS {a, b}: index of its first ComponentsEntry */
    ZEQ_CK_PARTIAL_COMPONENTS = 10, /* WITH COMPONENTS {..., a}: the same */
    ZEQ_CK_USER_FUNCTION = 13,      /* CONSTRAINED BY: address of a function (qorvun/constraints.h) */

    ZEQ_CK_OPEN_TYPE_PDU = 21, /* number of the PDU that an open type must hold */
    ZEQ_CK_TABLE = 16,         /* a pair of a field of a class and an object set, from 0 */
    /* A pair of a list with a row for each "@", and the index of a TABLE record; see below. */
    ZEQ_CK_COMPONENT_RELATION = 17,
    ZEQ_CK_RELATION_FIELD = 18,          /* row @a: a pair of the field of a, and its field in the class */
    ZEQ_CK_RELATION_SUBSCOPE_FIELD = 19, /* row @.a: the same */
    ZEQ_CK_RELATION_OUTER_FIELD = 24,    /* row @..a: address of three uint16_t, those two and a level */

    /* Of TIME types. */
    ZEQ_CK_PROPERTY_SETTINGS = 26, /* a pair of a count of settings (qorvun/constraints.h) and their index */
    ZEQ_CK_RECURRENCE_RANGE = 27,  /* bounds, like sizes, of the digits of a recurrence; 0: no upper one */
    /* WITH COMPONENTS of a DURATION: a SEQUENCE type that has them, laid out like a TimeDuration. */
    ZEQ_CK_DURATION_COMPONENTS = 28
};

/* Some of the 256 characters from `base` on, for wide characters and UTF-8. */
typedef struct PlaneAlphabet {
    uint32_t base;
    uint32_t reserved;
    uint16_t count;
    const uint8_t *codes; /* each a character less the base; they ascend */
} PlaneAlphabet;

/* What WITH COMPONENTS says of one component or alternative. The entries of a constraint are neighbours in
 * ControlTable.withComponents, in the order of their fields. */
typedef struct ComponentsEntry {
    uint8_t presence; /* ZEQ_PRESENCE_... */
    uint8_t flags;    /* ZEQ_ENTRY_... */
    uint16_t field;   /* index in the table's fields */
    uint16_t list;    /* about its value */
} ComponentsEntry;

enum { ZEQ_PRESENCE_ANY = 0, ZEQ_PRESENCE_ABSENT = 1, ZEQ_PRESENCE_PRESENT = 2, ZEQ_PRESENCE_OPTIONAL = 3 };
enum { ZEQ_ENTRY_LAST = 0x01, ZEQ_ENTRY_HAS_LIST = 0x02 };

/* ---- object sets and component relations (X.681, X.682 10) ------------------------------------
 * A class is a type of the kind INFO_OBJECT, and an object is a value of it, laid out like a SEQUENCE. In a
 * class ZEQ_FIELD_ADDITION says that the field fits every value, and ZEQ_FIELD_IN_GROUP that it holds a set
 * of objects, as the address of a first InfoObjectNode. Sets count only after zeqInitObjectSetInfo.
 *
 * In SEQUENCE { id CLASS.&id ({Set}), body CLASS.&Type ({Set}{@id}) }, the type of `body` has the list at 1:
 *
 *   [1] = {ZEQ_OP_LAST, ZEQ_CK_COMPONENT_RELATION, {.number = ZEQ_PAIR(2, 3)}},
 *   [2] = {ZEQ_OP_LAST, ZEQ_CK_RELATION_FIELD, {.number = ZEQ_PAIR(FIELD_ID, CLASS_FIELD_ID)}},
 *   [3] = {ZEQ_OP_LAST, ZEQ_CK_TABLE, {.number = ZEQ_PAIR(CLASS_FIELD_TYPE, SET)}},
 *
 * The field of `id` has ZEQ_FIELD_REFERENCED, and its type stores values as that of &id does. A relation with
 * several rows is neither resolved nor checked.
 *
 * The SEQUENCE has ZEQ_TYPE_SCOPE. A SET, SEQUENCE or CHOICE with that flag, ZEQ_TYPE_SUBSCOPE or both keeps
 * the referenced components inside of it, but for those that an inner one keeps. Among these types around the
 * constrained value, the row @a looks in the innermost that has the first flag alone, and the row @.a in the
 * innermost of all. The row @..a counts those with both flags, from the inside and from 0, to its level. */

typedef struct InfoObjectNode {
    struct InfoObjectNode *next;
    void *value; /* the object */
    struct InfoObjectNode *prev;
    uint64_t mark;
} InfoObjectNode;

/* A table needs to give the first two only. */
typedef struct ObjectSetRecord {
    InfoObjectNode *first;
    uint16_t classType;
    void *index;
    uint16_t bucketCount;
    uint32_t reserved[4];
    uint32_t objectCount;
} ObjectSetRecord;

/* ---- the whole -------------------------------------------------------------------------------- */

/* A value of the specification that has a name; printed OBJECT IDENTIFIERs show it. */
typedef struct NamedValueEntry {
    const char *name;
    const void *value; /* as a component of the type would lie in its parent */
    uint16_t type;
} NamedValueEntry;

/* What zeqinit takes. An array that nothing refers to may be NULL. */
typedef struct ControlTable {
    void (*initRoutine)(ZeqGlobal *world); /* zeqinit calls it once; not NULL */
    int64_t tagLookup;      /* index of the look-up from tags to PDU numbers, for BER; negative: none */
    uint16_t layoutVersion; /* ZEQ_LAYOUT_VERSION */
    uint16_t flags;         /* ZEQ_TABLE_... */
    uint16_t pduCount;
    uint16_t typeCount;
    const uint16_t *pduMap; /* the type of each PDU, that of PDU 1 first; 0xFFFF: none */
    const TypeRecord *types;
    const FieldRecord *fields;
    const Slot *slots;
    const uint16_t *tagTable;
    const ConstraintRecord *constraints;
    const ComponentsEntry *withComponents;
    const NamedValueEntry *namedValues;
    uint16_t namedValueCount;
    const ObjectSetRecord *objectSets;
    uint16_t objectSetCount;
} ControlTable;

enum { ZEQ_LAYOUT_VERSION = 15 };

enum {
    ZEQ_TABLE_NAMES = 0x0001, /* of types, components and numbers; the rules that write text need them */
    ZEQ_TABLE_NO_DISPLAY_FUNCTIONS = 0x0002,
    ZEQ_TABLE_CONSTRAINTS = 0x0010,         /* without it nothing is checked */
    ZEQ_TABLE_PDU_BY_NUMBER = 0x0020,       /* a PDU number counts for more than the tag of a message */
    ZEQ_TABLE_NO_ALPHABET_INDEXES = 0x0100, /* zeqinit has none to fill in */
    ZEQ_TABLE_RELAY_SAFE = 0x1000,          /* see FieldRecord */
    ZEQ_TABLE_OPEN_TYPES = 0x4000,          /* AUTOMATIC_ENCDEC needs this or ZEQ_TABLE_CONSTRAINTS */
    /* Until zeqPrivateSetMoreFlags says otherwise, a table is for BER, DER and both variants of PER, less: */
    ZEQ_TABLE_NO_PER = 0x0004,
    ZEQ_TABLE_NO_BER_DER = 0x0008,
    ZEQ_TABLE_NO_BER_ALIGNED = 0x0040,
    ZEQ_TABLE_NO_BER_DER_ALIGNED = 0x0080
};

/* For zeqSetExtParms. The header of a ..._LISTED value begins with the address of its first node; words[5] is
 * the offset of its uint32_t count, and words[6], the size of a pointer, that of its last node's address.
 *
 * words[7] is the address of an array of uint16_t, for each SET and SEQUENCE whose data offset has one of its
 * bits from 11 on. From the index in its `universalTag` on, that has the first tag of each component (0 when
 * it has several), and then the position, from 1, at which BER expects unknown additions. */
typedef struct ExtParmsBlock {
    uint32_t compilerVersion;
    uint64_t words[8];
} ExtParmsBlock;

/* For zeqLinkPropertySettingsConstraint, an array: the property settings of TIME types, and the digits of
 * their fractions. */
typedef uint32_t TimePropertyTable;

#ifdef __cplusplus
}
#endif

#endif
