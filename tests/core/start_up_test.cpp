// Worlds begin and end.
#include <gtest/gtest.h>

#include "core/rules.h"
#include "qorvun/link.h"
#include "qorvun/variables.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

void link_coder(ZeqGlobal* record, Coder coder) {
    world_of(record)->linked(coder).encode = [](ZeqGlobal*, int, void*, DataBuffer*, uint32_t) { return 0; };
}

TEST(StartUp, ChoosesTheRules) {
    auto& defaultRules = const_cast<int&>(zeqDefaultEncodingRules);  // as an application may define it
    const struct {
        const char* what;
        uint16_t tableFlags;
        uint32_t builtFor;  // a bitmap of generated code; 0: none
        std::vector<Coder> linked;
        int defaultRules;
        uint32_t rules;
    } kCases[] = {
        {"two families, the default is linked", 0, 0, {Coder::Ber}, ZEQ_BER, ZEQ_BER},
        {"the default is not linked", 0, 0, {Coder::Ber}, ZEQ_PER_ALIGNED, ZEQ_BER},
        {"no default for one family", 0x0008, 0, {}, ZEQ_PER_UNALIGNED, ZEQ_PER_ALIGNED},
        {"PER UNALIGNED only", 0x0080, 0, {Coder::Per}, ZEQ_BER, ZEQ_PER_UNALIGNED},
        {"DER and PER UNALIGNED", 0x0040, 0, {Coder::Ber}, ZEQ_XER, ZEQ_DER},
        {"BER and XER", 0, ZEQ_BUILT_FOR_BER | ZEQ_BUILT_FOR_XER, {Coder::Ber, Coder::Xer}, ZEQ_XER, ZEQ_XER},
        {"ECN is no default",
         0,
         ZEQ_BUILT_FOR_BER | ZEQ_BUILT_FOR_XER,
         {Coder::Ber, Coder::Xer},
         ZEQ_ECN,
         ZEQ_BER},
        {"JSON only", 0, ZEQ_BUILT_FOR_JSON, {Coder::Json}, ZEQ_BER, ZEQ_JSON},
        {"canonical PER only", 0, ZEQ_BUILT_FOR_CUPER, {Coder::Per}, ZEQ_BER, ZEQ_CUPER},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.what);
        defaultRules = c.defaultRules;
        const Link link = [&](ZeqGlobal* record) {
            for (const Coder coder : c.linked) link_coder(record, coder);
            if (c.builtFor) zeqPrivateSetMoreFlags(record, 16, reinterpret_cast<const uint8_t*>(&c.builtFor));
            const uint8_t tooLate = 0xFF;
            if (c.builtFor) zeqPrivateSetMoreFlags(record, 7, &tooLate);
        };
        TestWorld world({integer()}, {.links = {link}, .flags = c.tableFlags, .builtFor = 0});
        EXPECT_EQ(zeqGetEncodingRules(world), c.rules);
    }
    defaultRules = ZEQ_BER;
}

TEST(StartUp, RefusesWhatItCannotUse) {
    Table good({integer()});
    Table old({integer()});
    static_cast<ControlTable*>(old)->layoutVersion = 14;
    Table empty({integer()});
    static_cast<ControlTable*>(empty)->initRoutine = nullptr;
    Table failing({integer()}, {.links = {[](ZeqGlobal* r) { world_of(r)->mode.firstError = 8; }}});
    const struct {
        ControlTable* table;
        int code;
    } kCases[] = {{nullptr, 20}, {old, 7}, {empty, 21}, {failing, 8}};
    mallocp = CountingMemory::allocate;
    freep = CountingMemory::release;
    for (const auto& [table, code] : kCases) {
        ZeqGlobal record{};
        ASSERT_EQ(zeqinit(&record, good), 0);
        zeqterm(&record);
        EXPECT_EQ(zeqinit(&record, table), code);
        EXPECT_EQ(record.controlTable, nullptr);
        EXPECT_EQ(record.runtimeContext, nullptr);
        zeqterm(&record);
    }
    EXPECT_EQ(zeqinit(nullptr, good), 6);

    ZeqGlobal record{};
    for (int k = 1; k < 10; ++k) {
        CountingMemory::fail_at(k);
        const int code = zeqinit(&record, good);
        CountingMemory::fail_at(0);
        if (code == 0) break;
        EXPECT_EQ(code, 8);
        EXPECT_EQ(record.runtimeContext, nullptr);
    }
    EXPECT_NE(record.runtimeContext, nullptr);
    zeqterm(&record);
    EXPECT_EQ(CountingMemory::live(), 0u) << CountingMemory::describe_live();
}

TEST(StartUp, KeepsTheUserPointerOnRequest) {
    Table table({integer()});
    for (const int forget : {0, 1}) {
        _zeqSetGlobalUserVar = forget;
        ZeqGlobal record{};
        record.userPointer = &record;
        ASSERT_EQ(zeqinit(&record, table), 0);
        EXPECT_EQ(record.userPointer, forget ? nullptr : &record);
        zeqterm(&record);
    }
}

TEST(StartUp, DuplicatesShareLinksAndHaveTheirOwnSettings) {
    const Link link = [](ZeqGlobal* record) {
        link_coder(record, Coder::Ber);
        world_of(record)->derLinked = true;
    };
    TestWorld source({integer()}, {.links = {link}});
    zeqSetEncodingRules(source, ZEQ_DER);
    zeqSetSeqSetNestingLimit(source, 3);
    source->encodingFlags = ZEQ_RELAXED | TRAPPING;
    FILE* const stream = source->traceStream;
    EXPECT_EQ(zeqOpenTraceFile(source, "/dev/null"), 0);

    ZeqGlobal duplicate{};
    ASSERT_EQ(zeqDupWorld(source, &duplicate), 0);
    EXPECT_EQ(duplicate.encodingRules, static_cast<uint32_t>(ZEQ_DER));
    EXPECT_EQ(zeqSetEncodingRules(&duplicate, ZEQ_DER), 0);
    EXPECT_EQ(zeqGetEncodingFlags(&duplicate), ZEQ_RELAXED | TRAPPING);
    EXPECT_EQ(zeqGetSeqSetNestingLimit(&duplicate), 3u);
    EXPECT_EQ(duplicate.traceStream, stream);  // the source may close its file first
    zeqSetSeqSetNestingLimit(&duplicate, 5);
    zeqterm(&duplicate);

    EXPECT_EQ(zeqGetSeqSetNestingLimit(source), 3u);
    EXPECT_EQ(zeqCloseTraceFile(source), 0);

    ZeqGlobal none{};
    EXPECT_EQ(zeqDupWorld(&none, &duplicate), 20);
    EXPECT_EQ(zeqDupWorld(source, nullptr), 6);
}

// The program itself stands for the shared library.
Table& table_of_library() {
    static Table table({integer()});
    return table;
}
extern "C" ZEQ_API ControlTable* zeqGetHeader() {
    return table_of_library();
}

TEST(StartUp, TakesTheTableFromASharedLibrary) {
    ZeqGlobal record{};
    ASSERT_EQ(zeqUinit(&record, nullptr, ""), 0);
    EXPECT_EQ(record.controlTable, static_cast<ControlTable*>(table_of_library()));

    ZeqGlobal duplicate{};
    ASSERT_EQ(zeqDupWorld(&record, &duplicate), 0);
    EXPECT_EQ(world_of(&duplicate)->dynlibHandle, nullptr);  // only the source may unload it
    zeqUterm(&duplicate);
    zeqUterm(&record);

    EXPECT_EQ(zeqUinit(&record, nullptr, "libm.so.6"), 20);
    EXPECT_EQ(zeqUinit(&record, nullptr, "no such library"), 97);
    EXPECT_EQ(zeqUinit(&record, nullptr, nullptr), 6);
}

// X.691 30.5.4: a character is sent as its index where that needs fewer bits.
TEST(StartUp, IndexesPermittedAlphabets) {
    std::string all;
    for (int c = 0; c < 128; ++c) all += static_cast<char>(c);
    const struct {
        Type type;
        unsigned character;
        unsigned entry;
    } kCases[] = {
        {printable().alphabet("ABC"), 'A', 0},
        {printable().alphabet("ABC"), 'C', 2},
        {printable().alphabet("ABC"), 'D', 0xFF},
        {printable().alphabet("ABC"), 0, 0xFF},
        {numeric(), ' ', 0},
        {numeric(), '9', 10},
        {ia5().alphabet(all), 'A', 'A'},
        {bmp().alphabet("ABC"), 8 + 'C', 2},
        {bmp().alphabet("ABC"), 8 + 'D', 3},
    };
    for (const auto& [type, character, entry] : kCases) {
        SCOPED_TRACE(type.form());
        TestWorld world({type});
        const Slot* alphabet = world.table()->slots + world.type(type)->first;
        EXPECT_EQ(static_cast<const uint8_t*>(alphabet[2].address)[character], entry);
    }
}

}  // namespace
}  // namespace qorvun::test
