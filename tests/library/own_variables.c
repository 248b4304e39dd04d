/* An application may define the library's variables itself; the library then works with these. */
#include <stdlib.h>

#include "../../examples/personnel.h"

static int allocations;

static void* count_and_allocate(uint64_t size) {
    ++allocations;
    return malloc(size);
}

int asn1chop = 20;
const int zeqDefaultEncodingRules = ZEQ_DER;
void* (*mallocp)(uint64_t size) = count_and_allocate;

int main(void) {
    ZeqGlobal world;
    personnelTable.initRoutine = zeqLinkBer; /* names no rules: several families, so the default decides */
    const int code = zeqinit(&world, &personnelTable);
    printf("code %d, line width %d, rules %u, allocations %d\n", code, (int)world.lineWidth,
           world.encodingRules, allocations);
    zeqterm(&world);
    return !(code == 0 && world.lineWidth == 20 && world.encodingRules == ZEQ_DER && allocations > 0);
}
