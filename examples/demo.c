/* Changes the settings of a world and reads them back, then decodes a message and prints its value. */
#include <stdlib.h>

#include "contact.h"

static ZeqGlobal world;

static void check(int code) {
    if (code == 0) return;
    fprintf(stderr, "%s\n%s", zeqDescribeReturnCode(&world, code), zeqGetErrMsg(&world));
    exit(EXIT_FAILURE);
}

static void show(const char *setting, uint64_t set, uint64_t read) {
    printf("%-16s %#llx\n", setting, (unsigned long long)read);
    if (read != set) {
        fprintf(stderr, "... but it was set to %#llx\n", (unsigned long long)set);
        exit(EXIT_FAILURE);
    }
}

int main(void) {
    check(zeqinit(&world, &contactTable));

    check(zeqSetDecodingFlags(&world, NOTRAPPING | RESTRAIN));
    show("decoding flags", NOTRAPPING | RESTRAIN, zeqGetDecodingFlags(&world));
    check(zeqSetDecodingLength(&world, 4096));
    show("largest value", 4096, zeqGetDecodingLength(&world));
    check(zeqSetSeqSetNestingLimit(&world, 32));
    show("deepest nesting", 32, zeqGetSeqSetNestingLimit(&world));

    uint8_t message[] = {0x30, 9, 0x0C, 4, 'A', 'n', 'n', 'a', 0x02, 1, 31};
    DataBuffer input = {sizeof message, message};
    int pdu = CONTACT_PDU;
    void *value = NULL;
    check(zeqDecode(&world, &pdu, &input, &value));
    check(zeqPrintPDU(&world, pdu, value));

    check(zeqFreePDU(&world, pdu, value));
    zeqterm(&world);
}
