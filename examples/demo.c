/* Starts a world on a control table, changes its settings, reads them back, and prints a value. */
#include <stdlib.h>

#include "contact.h"

static ZeqGlobal world;

static void check(int code) {
    if (code == 0) return;
    fprintf(stderr, "%s\n%s", zeqDescribeReturnCode(&world, code), zeqGetErrMsg(&world));
    exit(EXIT_FAILURE);
}

static void show(const char *setting, uint64_t set, uint64_t read) {
    printf("%-28s %#10llx\n", setting, (unsigned long long)read);
    if (read != set) {
        fprintf(stderr, "... but it was set to %#llx\n", (unsigned long long)set);
        exit(EXIT_FAILURE);
    }
}

int main(void) {
    check(zeqinit(&world, &contactTable));
    printf("Started for %u PDU, %s\n", contactTable.pduCount, contactTable.types[0].name);

    check(zeqSetEncodingFlags(&world, NOTRAPPING | DEFINITE));
    show("encoding flags", NOTRAPPING | DEFINITE, zeqGetEncodingFlags(&world));
    check(zeqSetDecodingLength(&world, 1 << 20));
    show("largest decoded value", 1 << 20, zeqGetDecodingLength(&world));
    check(zeqSetSeqSetNestingLimit(&world, 32));
    show("deepest nesting", 32, zeqGetSeqSetNestingLimit(&world));

    Contact anna = {.present = CONTACT_AGE, .name = "Anna", .age = 31};
    check(zeqPrintPDU(&world, CONTACT_PDU, &anna));

    zeqterm(&world);
}
