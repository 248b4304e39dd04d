/* The control table of the module, as a compiler would write it. qorvun/table.h explains each record. */
#include "personnel.h"

#include <stddef.h>

/* For E-XER, the type of a PDU has its number as its index. */
enum {
    /* CHILDREN is no PDU and takes index 0. The types after NAME count on from NAME_PDU, so no two
       types share an index as long as NAME_PDU is the higher of the two PDU numbers. The tables
       below are filled by these names, and TYPE_COUNT has to stay last. */
    CHILDREN,
    PERSONNEL_RECORD = PERSONNEL_RECORD_PDU,
    NAME = NAME_PDU,
    CHILD_INFORMATION,
    NAME_OF_SPOUSE,
    EMPLOYEE_NUMBER,
    VISIBLE_STRING,
    TITLE,
    DATE_OF_HIRE,
    DATE_OF_BIRTH,
    TYPE_COUNT
};

/* PDU numbers start at 1, so the first entry belongs to PDU 1 and the second to PDU 2. The order
   must agree with the numbers in personnel.h. */
static const uint16_t pdus[] = {PERSONNEL_RECORD, NAME};

/* Universal tags (X.680 8.4). */
enum { SET_TAG = 17, VISIBLE_STRING_TAG = 26 };

/* For each type the count of its tags, then the tags, outermost first. */
enum { TAG_WORDS = 3 };
/* Where the row of a type starts once the table is read as one flat list: type 2 starts at word 6.
   This works because every row has the same three words, room for a count and two tags. A type
   with three tags would need a larger TAG_WORDS. */
#define TAGS(type) (TAG_WORDS * (type))
/* An IMPLICIT tag stands alone in its row, since it replaces the one beneath it. An explicit tag
   adds to the row: title is context 0 around the VisibleString tag, and nameOfSpouse is context 2
   around the APPLICATION 1 of Name. A row with one tag leaves its last word zero, and the count
   keeps that word from being read as a tag. */
static const uint16_t tags[TYPE_COUNT][TAG_WORDS] = {
    [PERSONNEL_RECORD] = {1, ZEQ_TAG_APPLICATION | 0},
    [CHILDREN] = {1, ZEQ_TAG_CONTEXT | 3},
    [CHILD_INFORMATION] = {1, SET_TAG},
    [NAME] = {1, ZEQ_TAG_APPLICATION | 1},
    [NAME_OF_SPOUSE] = {2, ZEQ_TAG_CONTEXT | 2, ZEQ_TAG_APPLICATION | 1},
    [EMPLOYEE_NUMBER] = {1, ZEQ_TAG_APPLICATION | 2},
    [VISIBLE_STRING] = {1, VISIBLE_STRING_TAG},
    [TITLE] = {2, ZEQ_TAG_CONTEXT | 0, VISIBLE_STRING_TAG},
    [DATE_OF_HIRE] = {2, ZEQ_TAG_CONTEXT | 1, ZEQ_TAG_APPLICATION | 3},
    [DATE_OF_BIRTH] = {2, ZEQ_TAG_CONTEXT | 0, ZEQ_TAG_APPLICATION | 3},
};

/* What other records refer to by number: names, DEFAULT values, alphabets. */
static const Children noChildren;
/* The characters stand in the order of their codes, from the space at 32 to the tilde at 126. The
   NUL at the end is not one of them, which is why their slot gives the size less one. */
static const char visibleCharacters[] =
    " !\"#$%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_`abcdefghijklmnopqrstuvwxyz{|}~";
/* Six bits tell only 64 characters apart, seven 128. */
enum { BITS_PER_CHARACTER = 7 };        /* that UNALIGNED PER needs for these 95 */
/* Not const like its neighbours, because it is written at run time. */
static uint8_t characterIndex[128 + 1]; /* zeqinit fills it: an octet for each code, and a mark that it has */

/* The positions of the entries in slots, with 0 kept free to stand for no slot. Two places matter:
   DEFAULT_CHILDREN must follow ID_CHILDREN directly, and VISIBLE_CHARACTERS is the first of three
   slots in a row, the other two of which have no name here. A new entry therefore goes before
   ID_CHILDREN or between the two groups, not after the last. */
enum {
    NO_SLOT,
    ID_GIVEN_NAME,
    ID_INITIAL,
    ID_FAMILY_NAME,
    ID_NAME,
    ID_DATE_OF_BIRTH,
    ID_TITLE,
    ID_NUMBER,
    ID_DATE_OF_HIRE,
    ID_NAME_OF_SPOUSE,
    ID_CHILDREN,
    DEFAULT_CHILDREN, /* a DEFAULT value stands behind the name of its component */
    VISIBLE_CHARACTERS
};
/* An entry without a designator takes the place after the one before it. The count of 95 is in
   slot 12, so the characters land in 13 and their index in 14, and a string type that names slot
   12 reaches all three. */
static const Slot slots[] = {
    [ID_GIVEN_NAME] = {"givenName"},
    [ID_INITIAL] = {"initial"},
    [ID_FAMILY_NAME] = {"familyName"},
    [ID_NAME] = {"name"},
    [ID_DATE_OF_BIRTH] = {"dateOfBirth"},
    [ID_TITLE] = {"title"},
    [ID_NUMBER] = {"number"},
    [ID_DATE_OF_HIRE] = {"dateOfHire"},
    [ID_NAME_OF_SPOUSE] = {"nameOfSpouse"},
    [ID_CHILDREN] = {"children"},
    [DEFAULT_CHILDREN] = {&noChildren},
    [VISIBLE_CHARACTERS] = {.number = sizeof visibleCharacters - 1},
    {visibleCharacters},
    {characterIndex},
};

/* Components: offset in the record, type, presence bit, name, flags. Those of a SET stand in the order of
 * their tags. */
enum { NO_BIT = -1, CHILDREN_BIT = 0 /* the highest of `present` */ };
/* How many fields each record has. These numbers serve twice, as the counts in the type records
   and to work out where the next record's fields begin. */
enum { NAME_FIELDS = 3, CHILD_FIELDS = 2, PERSONNEL_RECORD_FIELDS = 6 };
/* The first field of each record: 0 for Name, 3 for ChildInformation and 5 for PersonnelRecord,
   whose six fields end the list at 10. A field added to Name shifts the others by itself, provided
   that NAME_FIELDS is raised with it. */
enum { IN_NAME, IN_CHILD = IN_NAME + NAME_FIELDS, IN_PERSONNEL_RECORD = IN_CHILD + CHILD_FIELDS };
/* Each record's fields lie side by side, and only the first has a designator, so the rest must
   follow without a gap. In PersonnelRecord the number comes before the title because its tag is
   APPLICATION 2 and the title's is context 0. Only children has a presence bit, and its DEFAULT
   flag leads to the slot after its name. */
static const FieldRecord fields[] = {
    [IN_NAME] = {offsetof(Name, givenName), VISIBLE_STRING, NO_BIT, ID_GIVEN_NAME, ZEQ_FIELD_NAMED},
    {offsetof(Name, initial), VISIBLE_STRING, NO_BIT, ID_INITIAL, ZEQ_FIELD_NAMED},
    {offsetof(Name, familyName), VISIBLE_STRING, NO_BIT, ID_FAMILY_NAME, ZEQ_FIELD_NAMED},

    [IN_CHILD] = {offsetof(ChildInformation, name), NAME, NO_BIT, ID_NAME, ZEQ_FIELD_NAMED},
    {offsetof(ChildInformation, dateOfBirth), DATE_OF_BIRTH, NO_BIT, ID_DATE_OF_BIRTH, ZEQ_FIELD_NAMED},

    [IN_PERSONNEL_RECORD] = {offsetof(PersonnelRecord, name), NAME, NO_BIT, ID_NAME, ZEQ_FIELD_NAMED},
    {offsetof(PersonnelRecord, number), EMPLOYEE_NUMBER, NO_BIT, ID_NUMBER, ZEQ_FIELD_NAMED},
    {offsetof(PersonnelRecord, title), TITLE, NO_BIT, ID_TITLE, ZEQ_FIELD_NAMED},
    {offsetof(PersonnelRecord, dateOfHire), DATE_OF_HIRE, NO_BIT, ID_DATE_OF_HIRE, ZEQ_FIELD_NAMED},
    {offsetof(PersonnelRecord, nameOfSpouse), NAME_OF_SPOUSE, NO_BIT, ID_NAME_OF_SPOUSE, ZEQ_FIELD_NAMED},
    {offsetof(PersonnelRecord, children), CHILDREN, CHILDREN_BIT, ID_CHILDREN,
     ZEQ_FIELD_NAMED | ZEQ_FIELD_DEFAULT},
};

/* How each type is stored, and where its tags and parts stand in the lists above. */
#define NO_BOUND UINT64_MAX
/* What first and count mean depends on the kind. A SET or SEQUENCE gives its first field and how
   many there are; the list gives the type of its elements and the size of one in memory; a string
   gives the slot of its alphabet and the bits for a character. Likewise dataOffset is the place of
   the pointer in the list, but a number of components in PersonnelRecord. NAME and NAME_OF_SPOUSE
   share their three fields and differ in their tags, which is why they are two types. */
static const TypeRecord types[TYPE_COUNT] = {
    [PERSONNEL_RECORD] =
        {
            .kind = ZEQ_KIND_SET,
            .flags = ZEQ_TYPE_DEFINITE_LENGTHS,
            .name = "PersonnelRecord",
            .tags = TAGS(PERSONNEL_RECORD),
            .valueSize = sizeof(PersonnelRecord),
            .fieldWidth = sizeof(uint8_t), /* of `present` */
            .dataOffset = 1,               /* here: how many components may be absent */
            .first = IN_PERSONNEL_RECORD,
            .count = PERSONNEL_RECORD_FIELDS,
        },
    [CHILDREN] =
        {
            .kind = ZEQ_KIND_SEQUENCE_OF_POINTER,
            .flags = ZEQ_TYPE_NO_OWN_NAME,
            .tags = TAGS(CHILDREN),
            .valueSize = sizeof(Children),
            .fieldWidth = sizeof(uint32_t), /* of `count` */
            .dataOffset = offsetof(Children, value),
            .bound = NO_BOUND,
            .first = CHILD_INFORMATION,
            .count = sizeof(ChildInformation),
        },
    [CHILD_INFORMATION] =
        {
            .kind = ZEQ_KIND_SET,
            .name = "ChildInformation",
            .tags = TAGS(CHILD_INFORMATION),
            .valueSize = sizeof(ChildInformation),
            .first = IN_CHILD,
            .count = CHILD_FIELDS,
        },
    [NAME] =
        {
            .kind = ZEQ_KIND_SEQUENCE,
            .flags = ZEQ_TYPE_DEFINITE_LENGTHS,
            .name = "Name",
            .tags = TAGS(NAME),
            .valueSize = sizeof(Name),
            .first = IN_NAME,
            .count = NAME_FIELDS,
        },
    [NAME_OF_SPOUSE] =
        {
            .kind = ZEQ_KIND_SEQUENCE,
            .name = "Name",
            .tags = TAGS(NAME_OF_SPOUSE),
            .valueSize = sizeof(Name),
            .first = IN_NAME,
            .count = NAME_FIELDS,
        },
    [EMPLOYEE_NUMBER] =
        {
            .kind = ZEQ_KIND_INTEGER,
            .name = "EmployeeNumber",
            .tags = TAGS(EMPLOYEE_NUMBER),
            .valueSize = sizeof(int32_t),
            .fieldWidth = sizeof(int32_t),
        },
    [VISIBLE_STRING] =
        {
            .kind = ZEQ_KIND_CHARS_TERMINATED,
            .flags = ZEQ_TYPE_BEHIND_POINTER | ZEQ_TYPE_NO_OWN_NAME,
            .tags = TAGS(VISIBLE_STRING),
            .universalTag = VISIBLE_STRING_TAG,
            .bound = NO_BOUND,
            .first = VISIBLE_CHARACTERS,
            .count = BITS_PER_CHARACTER,
        },
    [TITLE] =
        {
            .kind = ZEQ_KIND_CHARS_TERMINATED,
            .flags = ZEQ_TYPE_BEHIND_POINTER | ZEQ_TYPE_NO_OWN_NAME,
            .tags = TAGS(TITLE),
            .universalTag = VISIBLE_STRING_TAG,
            .bound = NO_BOUND,
            .first = VISIBLE_CHARACTERS,
            .count = BITS_PER_CHARACTER,
        },
    [DATE_OF_HIRE] =
        {
            .kind = ZEQ_KIND_CHARS_TERMINATED,
            .flags = ZEQ_TYPE_BEHIND_POINTER,
            .name = "Date",
            .tags = TAGS(DATE_OF_HIRE),
            .universalTag = VISIBLE_STRING_TAG,
            .bound = NO_BOUND,
            .first = VISIBLE_CHARACTERS,
            .count = BITS_PER_CHARACTER,
        },
    [DATE_OF_BIRTH] =
        {
            .kind = ZEQ_KIND_CHARS_TERMINATED,
            .flags = ZEQ_TYPE_BEHIND_POINTER,
            .name = "Date",
            .tags = TAGS(DATE_OF_BIRTH),
            .universalTag = VISIBLE_STRING_TAG,
            .bound = NO_BOUND,
            .first = VISIBLE_CHARACTERS,
            .count = BITS_PER_CHARACTER,
        },
};

/* Encoding instructions: every element lies in the first namespace, the parts of a name and the number are
 * attributes, and each child stands in the record itself. */
static const ExerNamespace namespaces[] = {{.uri = "urn:example:personnel", .prefix = "p"}};
/* Has the same indexes as types. An entry that is left out is all zero, so title and the two dates
   stay elements in namespace 0, the first of the list. VISIBLE_STRING is the type of just the
   three parts of a name, so marking it as an attribute touches nothing else. Attributes have no
   namespace and must say so, since an index left at zero would put them into the first. */
static const ExerTypeInfo instructions[TYPE_COUNT] = {
    [PERSONNEL_RECORD] = {.flags2 = ZEQ_EXER_HAS_ATTRIBUTES, .name = "PersonnelRecord"},
    [CHILDREN] = {.flags = ZEQ_EXER_UNTAGGED, .flags2 = ZEQ_EXER_NAMES_ITEMS | ZEQ_EXER_MAY_BE_EMPTY},
    [CHILD_INFORMATION] = {.flags2 = ZEQ_EXER_RENAMED, .name = "child"},
    [NAME] = {.flags2 = ZEQ_EXER_HAS_ATTRIBUTES, .name = "Name"},
    [NAME_OF_SPOUSE] = {.flags2 = ZEQ_EXER_HAS_ATTRIBUTES},
    [EMPLOYEE_NUMBER] = {.flags = ZEQ_EXER_ATTRIBUTE, .namespaceIndex = ZEQ_EXER_NONE},
    [VISIBLE_STRING] = {.flags = ZEQ_EXER_ATTRIBUTE, .namespaceIndex = ZEQ_EXER_NONE},
};
/* Serves both the decoder and the encoder, which link_library gives the same address. The list
   holds only the module's own namespace, so the indexes for the xsi and control namespaces say
   that there is none. */
static ExerRootInfo exerRoot = {
    .flags = ZEQ_EXER_ALLOWS_DEFAULT_NAMESPACE | ZEQ_EXER_SCAN_FOR_ROOTS,
    .typeInfos = instructions,
    .namespaceCount = sizeof namespaces / sizeof *namespaces,
    .namespaces = namespaces,
    .prefixStem = "ns",
    .xsiNamespaceIndex = ZEQ_EXER_NONE,
    .controlNamespaceIndex = ZEQ_EXER_NONE,
};

/* The encoding rules that the module was compiled for. */
static const uint32_t builtFor = ZEQ_BUILT_FOR_BER | ZEQ_BUILT_FOR_DER | ZEQ_BUILT_FOR_CER |
                                 ZEQ_BUILT_FOR_PER_ALIGNED | ZEQ_BUILT_FOR_PER_UNALIGNED | ZEQ_BUILT_FOR_OER |
                                 ZEQ_BUILT_FOR_XER | ZEQ_BUILT_FOR_CXER | ZEQ_BUILT_FOR_EXER |
                                 ZEQ_BUILT_FOR_JSON;

/* The kinds that the module uses, for the rules that take a handler for each. */
static const uint32_t kinds[] = {ZEQ_KIND_SET, ZEQ_KIND_SEQUENCE, ZEQ_KIND_SEQUENCE_OF_POINTER,
                                 ZEQ_KIND_INTEGER, ZEQ_KIND_CHARS_TERMINATED};
/* Also the length of the eight handler lists that follow. Each is read side by side with kinds,
   entry by entry, so a new kind needs a handler at the same position in all eight. */
enum { KIND_COUNT = sizeof kinds / sizeof *kinds };

/* SET and SEQUENCE are stored alike, as a run of fields, and here share one handler. */
static OerDecodeHandler *const oerDecoders[] = {_zeq_do_seq, _zeq_do_seq, _zeq_do_unbnd_seqof, _zeq_do_int,
                                                _zeq_do_nlltrm_char};
static OerEncodeHandler *const oerEncoders[] = {_zeq_eo_seq, _zeq_eo_seq, _zeq_eo_unbnd_seqof, _zeq_eo_int,
                                                _zeq_eo_nlltrm_char};
static XerDecodeHandler *const xerDecoders[] = {_zeq_dx_seq, _zeq_dx_seq, _zeq_dx_unbnd_seqof, _zeq_dx_int,
                                                _zeq_dx_nlltrm_char};
static XerEncodeHandler *const xerEncoders[] = {_zeq_ex_seq, _zeq_ex_seq, _zeq_ex_unbnd_seqof, _zeq_ex_int,
                                                _zeq_ex_nlltrm_char};
static JsonDecodeHandler *const jsonDecoders[] = {_zeq_dj_seq, _zeq_dj_seq, _zeq_dj_unbnd_seqof, _zeq_dj_int,
                                                  _zeq_dj_nlltrm_char};
static JsonEncodeHandler *const jsonEncoders[] = {_zeq_ej_seq, _zeq_ej_seq, _zeq_ej_unbnd_seqof, _zeq_ej_int,
                                                  _zeq_ej_nlltrm_char};
/* The only list in which SET has a handler of its own and does not share that of SEQUENCE. */
static ExerDecodeHandler *const exerDecoders[] = {_zeq_dex_set, _zeq_dex_seq, _zeq_dex_unbnd_seqof,
                                                  _zeq_dex_int, _zeq_dex_nlltrm_char};
/* Text that ends with NUL goes to the handler for unbounded characters here, and the variant in
   encoderVariants is of the same family. */
static ExerEncodeHandler *const exerEncoders[] = {_zeq_eex_seq, _zeq_eex_seq, _zeq_eex_unbnd_seqof,
                                                  _zeq_eex_int, _zeq_eex_unbnd_char};

/* Under E-XER, instructions choose among variants of a handler. */
enum { VARIANT_COUNT = 2 };
/* Read in pairs with decoderVariants: the slot for characters gets the first function, the slot
   for sequences the second. */
static const uint32_t decoderSlots[] = {ZEQ_EXER_SLOT_CHARS, ZEQ_EXER_SLOT_SEQUENCE};
static ExerDecodeHandler *const decoderVariants[] = {_zeq_dex_normal_nlltrm_char, _zeq_dex_normal_seq};
/* Other slots than for decoding: numbers and characters have a variant here, sequences have none.
   Both pairs of lists share VARIANT_COUNT, so one that grows alone would need a count of its own. */
static const uint32_t encoderSlots[] = {ZEQ_EXER_SLOT_NUMBER, ZEQ_EXER_SLOT_CHARS};
static ExerEncodeHandler *const encoderVariants[] = {_zeq_eex_normal_int, _zeq_eex_normal_unbnd_char};

/* zeqinit calls this once. */
static void link_library(ZeqGlobal *world) {
    /* The number of the highest bit, counted from 0: four octets give 31. It follows the type of
       builtFor, so a wider type would need no change here. */
    const int lastBit = 8 * sizeof builtFor - 1;
    zeqPrivateSetMoreFlags(world, lastBit, (const uint8_t *)&builtFor);
    /* These four take the world alone. The links after them, up to the one for constraints, also
       get the kinds and a handler for each. */
    zeqLinkBer(world);
    zeqLinkDer(world);
    zeqLinkCer(world);
    zeqLinkPer(world);
    zeqLinkDOer(world, KIND_COUNT, kinds, oerDecoders);
    zeqLinkEOer(world, KIND_COUNT, kinds, oerEncoders);
    zeqLinkDXer(world, KIND_COUNT, kinds, xerDecoders);
    zeqLinkEXer(world, KIND_COUNT, kinds, xerEncoders);
    /* The three arguments after the handlers are the variants: how many, for which slots, and the
       functions. A decoder list in the place of an encoder list would not compile, as long as
       their handler types differ. */
    zeqLink_DExer(world, &exerRoot, KIND_COUNT, kinds, exerDecoders, VARIANT_COUNT, decoderSlots,
                  decoderVariants);
    zeqLink_EExer(world, &exerRoot, KIND_COUNT, kinds, exerEncoders, VARIANT_COUNT, encoderSlots,
                  encoderVariants);
    zeqLinkDJson(world, KIND_COUNT, kinds, jsonDecoders);
    zeqLinkEJson(world, KIND_COUNT, kinds, jsonEncoders);
    /* Without this link zeqCmpValue, on which the demo's verdict rests, would have no comparer. */
    zeqLinkConstraint(world); /* with the comparer */
}

/* The one object that an application hands to zeqinit, and through which the library reaches the
   lists above. Types refer to fields, slots and tags by position, so these lists belong together
   and cannot be exchanged singly. The tags are passed as their first row, which makes the table a
   flat list of words, the form for which TAGS works out its positions. */
ControlTable personnelTable = {
    .initRoutine = link_library,
    .layoutVersion = ZEQ_LAYOUT_VERSION,
    .flags = ZEQ_TABLE_NAMES | ZEQ_TABLE_CONSTRAINTS,
    .tagLookup = -1, /* no list of PDUs by tag */
    .pduMap = pdus,
    .pduCount = sizeof pdus / sizeof *pdus,
    .types = types,
    .typeCount = TYPE_COUNT,
    .fields = fields,
    .slots = slots,
    .tagTable = tags[0],
};
