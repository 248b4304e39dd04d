/* Prints the personnel record of X.690 Annex A, then sends it through nine encoding rules. */
#include <stdlib.h>

#include "personnel.h"

static const struct {
    const char *name;
    uint32_t number;
} rules[] = {
    {"BER", ZEQ_BER},
    {"DER", ZEQ_DER},
    {"CER", ZEQ_CER},
    {"PER", ZEQ_PER_ALIGNED},
    {"UNALIGNED PER", ZEQ_PER_UNALIGNED},
    {"OER", ZEQ_OER},
    {"XER", ZEQ_XER},
    {"E-XER", ZEQ_EXER},
    {"JSON", ZEQ_JSON},
};

/* Not const, because main() later spoils one initial to show a refusal. */
static ChildInformation children[] = {
    {.name = {"Ralph", "T", "Smith"}, .dateOfBirth = "19571111"},
    {.name = {"Susan", "B", "Jones"}, .dateOfBirth = "19590717"},
};

/* The children count only with their bit in present; without it the list would pass for absent,
   whatever it holds. */
static PersonnelRecord john = {
    .present = CHILDREN_PRESENT,
    .name = {"John", "P", "Smith"},
    .title = "Director",
    .number = 51,
    .dateOfHire = "19710917",
    .nameOfSpouse = {"Mary", "T", "Smith"},
    .children = {2, children},
};

static ZeqGlobal world;

/* Ends the program at the first code that is not zero, so what follows a call of it can rely on
   success. */
static void check(int code) {
    if (code == 0) return;
    fprintf(stderr, "%s\n%s", zeqDescribeReturnCode(&world, code), zeqGetErrMsg(&world));
    exit(EXIT_FAILURE);
}

/* Works under whatever rules main() has set, and sends the same value each time. */
static void send_and_receive(void) {
    /* Starts empty, so the library provides the memory, which goes back through zeqFreeBuf below. */
    DataBuffer encoding = {0, NULL};
    check(zeqEncode(&world, PERSONNEL_RECORD_PDU, &john, &encoding));
    printf("%d octets\n", (int)encoding.length);
    const uint32_t inForce = zeqGetEncodingRules(&world);
    /* These three give text. It is printed by its length, as nothing here promises a NUL at its
       end. */
    if (inForce == ZEQ_XER || inForce == ZEQ_EXER || inForce == ZEQ_JSON)
        printf("%.*s\n", (int)encoding.length, (const char *)encoding.value);
    else
        zeqPrintHex(&world, encoding.value, (long)encoding.length);

    int pdu = PERSONNEL_RECORD_PDU;
    void *received = NULL;
    check(zeqDecode(&world, &pdu, &encoding, &received));
    const int differs = zeqCmpValue(&world, pdu, &john, received);
    printf("Decoded, the value is %s.\n", differs ? "another one" : "the same");

    check(zeqFreePDU(&world, pdu, received));
    zeqFreeBuf(&world, encoding.value);
    /* Leaves only after both the value and the buffer are released. */
    if (differs) exit(EXIT_FAILURE);
}

int main(void) {
    check(zeqinit(&world, &personnelTable));
    check(zeqPrintPDU(&world, PERSONNEL_RECORD_PDU, &john));
    check(zeqSetDebugFlags(&world, ZEQ_DEBUG_OFFSETS)); /* octets are shown with their characters */
    for (size_t i = 0; i < sizeof rules / sizeof *rules; ++i) {
        printf("\n%s: ", rules[i].name);
        check(zeqSetEncodingRules(&world, rules[i].number));
        send_and_receive();
    }

    /* A VisibleString has no control characters, and no encoder lets one pass. */
    children[1].name.initial = "\t";
    DataBuffer refused = {0, NULL};
    /* The loop ended with JSON, so the rules are chosen anew. */
    check(zeqSetEncodingRules(&world, ZEQ_BER));
    /* Does not go through check(), since a failure is the outcome wanted here. */
    if (zeqEncode(&world, PERSONNEL_RECORD_PDU, &john, &refused) == ZEQ_CONSTRAINT_VIOLATED)
        printf("\nWith a tab for an initial: %s", zeqGetErrMsg(&world));
    zeqterm(&world);
}
