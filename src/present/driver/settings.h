// What the test driver does, and under which rules. The settings belong to the process; keyword lists change
// them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "qorvun/flags.h"

namespace qorvun {

// Bits of TestFlags.
enum TestStep : uint32_t {
    kStepAlt = 0x200,  // short headings
    kStepTrace = 0x400,
    kStepPrint = 0x800,
    kStepCopy = 0x1000,
    kStepCheck = 0x2000,
    kStepBuffers = 0x4000,
    kStepJsonIndent = 0x20000,
    kStepCompress = 0x2000000,  // no plain pass beside the compressed one
    kStepChop = 0x20000000,
    kDefaultStepsStand = 0x40000000,  // no keyword has replaced them, or added to them
    kSettingsFixed = 0x80000000,

    kDefaultSteps = kStepTrace | kStepPrint | kStepCopy | kStepCheck,
    kInitialTestFlags = kDefaultSteps | kDefaultStepsStand,
};

// The driver numbers its rules itself, since it runs BER twice.
struct DriverRule {
    const char* keyword;
    uint32_t encodingRules;
    uint32_t encodingFlags = 0;
};

inline constexpr uint32_t kEndOfRules = 255;

inline constexpr DriverRule EncDecRule[] = {
    {"BER", ZEQ_BER, DEFINITE},
    {"IBER", ZEQ_BER, INDEFINITE},
    {"DER", ZEQ_DER},
    {"PER", ZEQ_PER_ALIGNED},
    {"UPER", ZEQ_PER_UNALIGNED},
    {"XER", ZEQ_XER, DEFINITE},
    {"CXER", ZEQ_CXER, DEFINITE},
    {"CER", ZEQ_CER},
    {"EXER", ZEQ_EXER, DEFINITE},
    {nullptr, kEndOfRules},  // no rule has this number
    {"OER", ZEQ_OER},
    {"COER", ZEQ_COER},
    {"JSON", ZEQ_JSON},
    {"CPER", ZEQ_CPER},
    {"CUPER", ZEQ_CUPER},
};

struct TestSettings {
    uint32_t TestFlags = kInitialTestFlags;
    uint32_t EncodingFlags = COMPRESS | TRAPPING | AUTOMATIC_ENCDEC | DEBUGPDU;
    uint32_t DecodingFlags = EncodingFlags;
    uint32_t JsonFlags = 0;
    uint32_t PrintPerFlags = 0;
    int32_t truncateLength = 35;
    int32_t jsonIndent = 2;
    int32_t runNumberToTest = 0;  // 0: every run
    int32_t RulesCounter = 0;
    std::array<uint32_t, 31> zeqRulesOrder = {kEndOfRules};
    uint32_t stepModeFlags = 0;

    bool has(TestStep step) const { return TestFlags & step; }

    // Applications may have written the list, and left out its end.
    std::span<const uint32_t> rules() const {
        const auto isEnd = [](uint32_t rule) { return rule >= std::size(EncDecRule); };
        return {zeqRulesOrder.begin(), std::ranges::find_if(zeqRulesOrder, isEnd)};
    }

    void add_rule(uint32_t rule) {
        if (RulesCounter + 1 >= std::ssize(zeqRulesOrder)) return;
        zeqRulesOrder[RulesCounter++] = rule;
        zeqRulesOrder[RulesCounter] = kEndOfRules;
    }
};

extern TestSettings testSettings;

// The keywords of the flags that are set, as in "DEBUGPDU+DEFINITE". The text lasts until the next call.
const char* getFlags(uint64_t flags, uint64_t jsonFlags = 0);

}  // namespace qorvun
