#include <gtest/gtest.h>

#include <functional>

#include "core/world.h"
#include "qorvun/link.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Each setting has a place of its own, and an answer for calls without a world.
TEST(Settings, ComeBackAsTheyWereSet) {
    struct Setting {
        const char* name;
        std::function<int(ZeqGlobal*, uint64_t)> set;
        std::function<uint64_t(ZeqGlobal*)> get;
        uint64_t withoutWorld;
    };
    constexpr uint64_t none = ~uint64_t{0};
    constexpr uint64_t none32 = ~uint32_t{0};
#define SETTING(name, withoutWorld) \
    { #name, zeqSet##name, zeqGet##name, withoutWorld }
    // A setter that returns nothing.
    const auto quiet = [](auto set) {
        return [set](ZeqGlobal* record, uint64_t value) { return set(record, value), record ? 0 : 6; };
    };
    const Setting kSettings[] = {
        SETTING(InternalFlags, none),
        SETTING(CompatibilityFlags, none),
        SETTING(DecodingLength, none),
        SETTING(FormatterBufferSize, 0),
        SETTING(JsonIndentSize, static_cast<uint64_t>(-6)),
        SETTING(JsonFlags, none),
        SETTING(ConstructedNestingLimit, none32),
        SETTING(SeqSetNestingLimit, none32),
        {"PresetDecFlags", quiet(zeqSetPresetDecFlags), zeqGetPresetDecFlags, 0},
        {"PrintIndent", quiet(zeqSetPrintIndent), zeqGetPrintIndent, 0},
    };
#undef SETTING
    TestWorld world({integer()});
    ZeqGlobal empty{};
    uint64_t value = 100;
    for (const Setting& setting : kSettings) EXPECT_EQ(setting.set(world, ++value), 0) << setting.name;
    value = 100;
    for (const Setting& setting : kSettings) {
        EXPECT_EQ(setting.get(world), ++value) << setting.name;
        EXPECT_EQ(setting.set(nullptr, 1), 6) << setting.name;
        EXPECT_EQ(setting.get(nullptr), setting.withoutWorld) << setting.name;
        setting.get(&empty);
        setting.set(&empty, 1);
    }
}

int print_nothing(ZeqGlobal*, const char*, ...) {
    return 0;
}

TEST(Settings, HooksAndSwitchesComeBack) {
    TestWorld world({integer()});
    const VprintHook vprint = [](ZeqGlobal*, const char*, va_list) { return 0; };
    const UserFieldHook copy = [](ZeqGlobal*, void*, void*) { return 1; };
    const UserFieldHook compare = [](ZeqGlobal*, void*, void*) { return 2; };
    zeqSetUserPrint(world, stdout, print_nothing);
    zeqSetUserVprint(world, nullptr, vprint);
    zeqSetUserFieldCpyCmp(world, copy, compare);

    FILE* stream = nullptr;
    PrintHook foundPrint = nullptr;
    VprintHook foundVprint = nullptr;
    UserFieldHook foundCopy = nullptr, foundCompare = nullptr;
    zeqGetUserPrint(world, nullptr, &foundPrint);
    zeqGetUserVprint(world, &stream, &foundVprint);
    zeqGetUserFieldCpyCmp(world, &foundCopy, &foundCompare);
    EXPECT_TRUE(stream == stdout && foundPrint == print_nothing && foundVprint == vprint);
    EXPECT_TRUE(foundCopy == copy && foundCompare == compare);

    EXPECT_EQ(zeqSetCheckForMaxNesting(world, 5), 0);
    EXPECT_EQ(zeqGetCheckForMaxNesting(world), 1);
    EXPECT_EQ(zeqGetCheckForMaxNesting(nullptr), -1);
    zeqSetDebugFlags(world, ZEQ_DEBUG_OFFSETS);
    EXPECT_EQ(zeqGetDebugFlags(world), uint64_t{ZEQ_DEBUG_OFFSETS});
}

TEST(Settings, FlagsAreAdjusted) {
    TestWorld world({integer()});
    const struct {
        uint64_t given;
        uint64_t stored;
    } kCases[] = {
        {0, 0x200},
        {0x20000, 0x20000},
        {0x20200, 0x20000},
        {0x40000400, 0x40400600},
        {0x20008400, 0x20008200},
        {0x8400, 0x8200},
    };
    for (const auto& [given, stored] : kCases) {
        EXPECT_EQ(zeqSetDecodingFlags(world, given), 0);
        EXPECT_EQ(zeqGetDecodingFlags(world), stored);
        EXPECT_EQ(zeqSetFlags(world, given), 0);
        EXPECT_EQ(zeqGetEncodingFlags(world), stored);
    }
}

TEST(Settings, VersionsStandForCompatibilityFlags) {
    TestWorld world({integer()});
    for (int version = 0; version <= 5; ++version) {
        EXPECT_EQ(zeqSetRuntimeVersion(world, version), 0);
        EXPECT_EQ(zeqGetRuntimeVersion(world), version);
    }
    EXPECT_EQ(zeqGetCompatibilityFlags(world), 0x20000u);
    EXPECT_EQ(zeqSetRuntimeVersion(world, 6), 6);
    EXPECT_EQ(zeqGetRuntimeVersion(world), 5);
    zeqSetCompatibilityFlags(world, 0x28001);
    EXPECT_EQ(zeqGetRuntimeVersion(world), -2);
    EXPECT_EQ(zeqGetRuntimeVersion(nullptr), -1);
}

TEST(Settings, RulesStayWhenTheyAreNotLinkedYet) {
    TestWorld world({integer()}, {.builtFor = 0});  // built for BER, DER and PER; nothing is linked
    EXPECT_EQ(zeqSetEncodingRules(world, ZEQ_DER), 23);
    EXPECT_EQ(zeqGetEncodingRules(world), static_cast<uint32_t>(ZEQ_DER));
    EXPECT_EQ(zeqSetEncodingRules(world, ZEQ_ECN), 22);
    EXPECT_EQ(zeqGetEncodingRules(world), static_cast<uint32_t>(ZEQ_DER));
    world.core().linked(Coder::Ber).decode = [](ZeqGlobal*, int*, DataBuffer*, void**, uint32_t) {
        return 0;
    };
    EXPECT_EQ(zeqSetEncodingRules(world, ZEQ_DER), 0);
    EXPECT_EQ(zeqSetEncodingRules(world, ZEQ_CER), 23);

    // The bit that stands for PER as a whole serves the basic variants only.
    zeqPrivateSetMoreFlags(world, 10, reinterpret_cast<const uint8_t*>("\0\4"));
    EXPECT_EQ(zeqSetEncodingRules(world, ZEQ_PER_UNALIGNED), 0);
    EXPECT_EQ(zeqSetEncodingRules(world, ZEQ_CPER), 23);
    int count = 0;
    uint8_t* bitmap = nullptr;
    zeqPrivateGetMoreFlags(world, &count, &bitmap);
    EXPECT_EQ(count, 10);
    EXPECT_EQ(bitmap[1], 4);
}

TEST(Settings, SizesAndKindsAreChecked) {
    TestWorld world({integer()});
    zeqSetJsonIndentSize(world, 1000);
    EXPECT_EQ(zeqGetJsonIndentSize(world), 256);
    zeqSetJsonIndentSize(world, -5);
    EXPECT_EQ(zeqGetJsonIndentSize(world), -1);
    EXPECT_EQ(zeqSetXmlDTD(world, nullptr, "uri", 1), 6);
    EXPECT_EQ(zeqSetXmlDTD(world, nullptr, nullptr, 0), 0);
    zeqSetPaddingBits(world, 0x15);
    EXPECT_EQ(zeqDetermineNumberOfPadBits(world), 5);
    EXPECT_EQ(zeqDetermineNumberOfPadBits(nullptr), -1);
    ExtParmsBlock block{.compilerVersion = 14, .words = {}};
    EXPECT_EQ(zeqGetZeqGlobalSize(), 2608u);  // callers in other languages have that much room for it
    zeqSetExtParms(world, &block);
    EXPECT_EQ(zeqGetCompilerVersion(world), 14);
}

TEST(ControlTable, TellsDefaultsAndNames) {
    const Type rec = sequence("Rec", {{"plain", integer(), default_("7")},
                                      {"pointed", integer().pointer(), default_("8")},
                                      {"none", integer()}});
    TestWorld world({rec});
    const int first = world.type(rec)->first;
    EXPECT_EQ(*static_cast<int32_t*>(zeqGetDefaultValue(world, first)), 7);
    EXPECT_EQ(**static_cast<int32_t**>(zeqGetDefaultValue(world, first + 1)), 8);
    EXPECT_EQ(zeqGetDefaultValue(world, first + 2), nullptr);
    EXPECT_EQ(zeqGetDefaultValue(nullptr, first), nullptr);

    EXPECT_STREQ(zeqGetPDUName(world, static_cast<int>(world.table().index(rec))), "Rec");
    EXPECT_EQ(zeqGetPDUName(world, world.table()->typeCount), nullptr);
}

}  // namespace
}  // namespace qorvun::test
