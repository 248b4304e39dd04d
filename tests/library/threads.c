/* Threads start worlds at the same time and use them under every rule. Built with ThreadSanitizer
 * (scripts/races), it shows that they share nothing unguarded.
 *
 *     threads first    no world has been started before the threads
 *     threads later    the main thread has started one, which some threads duplicate
 */
#define _POSIX_C_SOURCE 200809L

#include <pthread.h>
#include <stdlib.h>
#include <string.h>

#include "personnel.h"

enum { THREADS = 6, ROUNDS = 3 };

static const uint32_t allRules[] = {ZEQ_BER,  ZEQ_DER,   ZEQ_CER, ZEQ_PER_ALIGNED, ZEQ_PER_UNALIGNED,
                                    ZEQ_CPER, ZEQ_CUPER, ZEQ_OER, ZEQ_COER,        ZEQ_XER,
                                    ZEQ_CXER, ZEQ_EXER,  ZEQ_JSON};

/* All threads read the same values. A VisibleString has no tab, which only the checker knows. */
static ChildInformation child = {.name = {"Ralph", "T", "Smith"}, .dateOfBirth = "19571111"};
static PersonnelRecord john = {
    .present = CHILDREN_PRESENT,
    .name = {"John", "P", "Smith"},
    .title = "Director",
    .number = 51,
    .dateOfHire = "19710917",
    .nameOfSpouse = {"Mary", "T", "Smith"},
    .children = {1, &child},
};
static Name wrong = {"John", "\t", "Smith"};

/* The same module, as if it had been compiled for everything, and for BER alone. */
static ControlTable fullTable, leanTable;

static void link_everything(ZeqGlobal* world) {
    static const uint32_t builtFor = 0x1FFFF;
    zeqPrivateSetMoreFlags(world, 16, (const uint8_t*)&builtFor);
    personnelTable.initRoutine(world);
    zeqLinkBerReal(world);
    zeqLinkPerReal(world);
}

#define REQUIRE(condition)                                      \
    do {                                                        \
        if (condition) break;                                   \
        fprintf(stderr, "line %d: %s\n", __LINE__, #condition); \
        _Exit(EXIT_FAILURE);                                    \
    } while (0)

static int print_nothing(ZeqGlobal* world, const char* format, va_list arguments) {
    (void)world, (void)format, (void)arguments;
    return 0;
}

static void send_and_receive(ZeqGlobal* world, uint64_t flags) {
    zeqSetUserVprint(world, NULL, print_nothing);
    zeqSetFlags(world, flags);
    DataBuffer encoding = {0, NULL};
    REQUIRE(zeqEncode(world, PERSONNEL_RECORD_PDU, &john, &encoding) == 0);
    int pdu = PERSONNEL_RECORD_PDU;
    void* received = NULL;
    REQUIRE(zeqDecode(world, &pdu, &encoding, &received) == 0);
    REQUIRE(zeqCmpValue(world, pdu, &john, received) == 0);
    REQUIRE(zeqPrintPDU(world, pdu, received) == 0);
    REQUIRE(zeqFreePDU(world, pdu, received) == 0);
    zeqFreeBuf(world, encoding.value);
}

static void use_every_rule(ZeqGlobal* world) {
    for (size_t i = 0; i < sizeof allRules / sizeof *allRules; ++i) {
        REQUIRE(zeqSetEncodingRules(world, allRules[i]) == 0);
        send_and_receive(world, DEBUGPDU | TRAPPING);
        send_and_receive(world, 0);
        REQUIRE(zeqCheckConstraints(world, NAME_PDU, &wrong) != 0);
        if (allRules[i] == ZEQ_EXER) continue; /* its instructions don't ask for the checker */
        DataBuffer refused = {0, NULL};
        REQUIRE(zeqEncode(world, NAME_PDU, &wrong, &refused) == ZEQ_CONSTRAINT_VIOLATED);
    }
}

static pthread_barrier_t start;

/* `source`: the world to duplicate, or NULL for one of the thread's own. */
static void* work(void* source) {
    pthread_barrier_wait(&start);
    for (int round = 0; round < ROUNDS; ++round) {
        ZeqGlobal world, duplicate;
        REQUIRE((source ? zeqDupWorld(source, &world) : zeqinit(&world, &fullTable)) == 0);
        use_every_rule(&world);
        REQUIRE(zeqDupWorld(&world, &duplicate) == 0);
        use_every_rule(&duplicate);
        zeqterm(&duplicate);
        zeqterm(&world);
    }
    return NULL;
}

/* Its calls look for the checker and the comparer while the others link them for the first time. */
static void* work_with_less(void* unused) {
    ZeqGlobal world;
    REQUIRE(zeqinit(&world, &leanTable) == 0);
    pthread_barrier_wait(&start);
    for (int round = 0; round < 10 * ROUNDS; ++round) send_and_receive(&world, DEBUGPDU);
    zeqterm(&world);
    return unused;
}

int main(int count, char** words) {
    REQUIRE(count == 2);
    puts("started");
    fflush(stdout);

    fullTable = leanTable = personnelTable;
    fullTable.initRoutine = link_everything;
    leanTable.initRoutine = zeqLinkBer;
    static ZeqGlobal original;
    const int later = strcmp(words[1], "later") == 0;
    if (later) REQUIRE(zeqinit(&original, &fullTable) == 0);

    pthread_t threads[THREADS];
    pthread_barrier_init(&start, NULL, THREADS);
    for (int i = 0; i < THREADS; ++i)
        REQUIRE(pthread_create(&threads[i], NULL, i ? work : work_with_less,
                               later && i % 2 ? &original : NULL) == 0);
    for (int i = 0; i < THREADS; ++i) pthread_join(threads[i], NULL);
    zeqterm(&original);
}
