// Keyword lists, and the settings as text. One table is the vocabulary of both directions; its order decides
// what an abbreviation means, and in which order the texts name things.
#include <charconv>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "present/driver/settings.h"
#include "qorvun/test_driver.h"
#include "values/text_room.h"

namespace qorvun {

TestSettings testSettings;

namespace {

// What a keyword acts on, and how.
enum KeywordKind : uint32_t {
    kRule = 0x1,
    kEncoding = 0x2,
    kDecoding = 0x4,
    kBoth = kEncoding | kDecoding,
    kDirect = 0x10,  // it sets its flag; all others clear it, and their NO form sets it
    kStep = 0x20,
    kJson = 0x40,
    kShownWithoutNo = 0x80,
};

struct TestKeyword {
    std::string_view text;
    uint32_t flag;
    uint32_t ruleOrSteps;
    uint32_t kind;
};

constexpr TestKeyword rule(uint32_t number) {
    return {EncDecRule[number].keyword, 0, number, kRule};
}
constexpr TestKeyword step(std::string_view text, uint32_t steps) {
    return {text, 0, steps, kStep};
}

// Most keywords are the names of their flags.
#define FLAG(name, kind)               \
    TestKeyword {                      \
#name, name, 0, kind | kDirect \
    }
#define FLAG_AND_STEP(name, kind, steps)           \
    TestKeyword {                                  \
#name, name, steps, kind | kDirect | kStep \
    }

constexpr TestKeyword Keywords[] = {
    // clang-format off
    rule(0), rule(1), rule(2), rule(3), rule(4), rule(13), rule(14),
    rule(5), rule(6), rule(7), rule(8), rule(10), rule(11), rule(12),
    // clang-format on
    step("ALT", kStepAlt),
    {"TRACE", DEBUGPDU, kStepTrace, kBoth | kDirect | kStep},
    step("PPDU", kStepPrint),
    step("COPY", kStepCopy),
    {"CC", NOCONSTRAIN, kStepCheck, kEncoding | kStep},
    step("BUF", kStepBuffers),
    FLAG(BUFFER_PROVIDED, kBoth),
    FLAG(RESTRAIN, kBoth),
    FLAG(STRICT_PER_ENCODING_OF_DEFAULT_VALUES, kEncoding),
    FLAG(COMPACT_XER_ENCODING, kEncoding),
    {"_XML_DECLARATION", _XML_DECLARATION, 0, kEncoding},
    FLAG(ZEQ_RELAXED, kDecoding),
    {"TRAPPING", NOTRAPPING, 0, kBoth},
    FLAG(STRICT_CONSTRAINT_CHECKING, kBoth),
    step("DEFAULT_ALIGN", kStepBuffers),
    FLAG(IGNORE_PDU_TAG, kDecoding),
    FLAG(DETERMINE_ENC_LENGTH, kEncoding),
    FLAG(ZEQ_AUTO_ENCODE_WITHOUT_CHECKING_CONSTRAINT, kEncoding),
    FLAG(OBJECT_HANDLE, kDecoding),
    FLAG(DONT_FREE_ENCODED, kDecoding),
    FLAG(DONT_DO_ENCODED, kDecoding),
    FLAG(DONT_DO_DECODED, kDecoding),
    FLAG(SMART_POINTER, kDecoding),
    FLAG(DEFINITE, kEncoding),
    FLAG(INDEFINITE, kEncoding),
    FLAG_AND_STEP(FRONT_ALIGN, kEncoding, kStepBuffers),
    FLAG_AND_STEP(BACK_ALIGN, kEncoding, kStepBuffers),
    {"DEFER", IGNORE_DEFER_DECODING, 0, kBoth},
    FLAG(IGNORE_DEFER_DECODING, kBoth),
    {"CONSTRAIN", NOCONSTRAIN, 0, kBoth | kStep},
    FLAG(AUTOMATIC_ENCDEC, kBoth),
    FLAG_AND_STEP(DEBUGPDU, kBoth, kStepTrace),
    FLAG_AND_STEP(COMPRESS, kBoth, kStepCompress),
    FLAG(OLD_STRICT_ENCODING_DECODING_RULES, kBoth),
    FLAG(STRICT_ENCODING_DECODING_RULES, kBoth),
    FLAG_AND_STEP(JSON_COMPACT_ENCODING, kJson, 0),
    FLAG_AND_STEP(JSON_USE_UNICODE_ESCAPE_SEQUENCE, kJson, 0),
    FLAG_AND_STEP(JSON_ENC_DEFAULT_VALUES, kJson, 0),
    FLAG_AND_STEP(JSON_ENC_ABSENT_COMPONENTS, kJson, 0),
    {"JSON_ENC_CONTAINED_AS_TEXT", JSON_ENC_CONTAINING_OBJECT, 0, kJson | kShownWithoutNo},
    step("JSON_INDENT", kStepJsonIndent),
    step("ASN1CHOP", kStepChop),
    step("#T", kDefaultSteps),
};

#undef FLAG
#undef FLAG_AND_STEP

// ---- reading

bool begins_with(std::string_view keyword, std::string_view word) {
    const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; };
    return std::ranges::equal(keyword.substr(0, word.size()), word, {}, {}, upper);
}

bool take_prefix(std::string_view& word, std::string_view prefix) {
    const bool found = word.size() >= prefix.size() && begins_with(prefix, word.substr(0, prefix.size()));
    if (found) word.remove_prefix(prefix.size());
    return found;
}

void change(uint32_t& word, uint32_t bits, bool set) {
    word = set ? word | bits : word & ~bits;
}

// Some flags exclude each other.
void change_codec_flag(uint32_t& word, uint32_t flag, bool set) {
    if (flag == NOTRAPPING) change(word, TRAPPING, !set);
    if (flag == ZEQ_RELAXED && set) change(word, STRICT_ENCODING_DECODING_RULES, false);
    change(word, flag, set);
}

class KeywordParser {
public:
    explicit KeywordParser(bool replacesRules = false) : replacesRules_(replacesRules) {}

    // The row of the last keyword that is no rule; 0 without one.
    int parse(const char* text) {
        for (std::string_view rest = text ? text : ""; !rest.empty();) {
            const std::string_view word = rest.substr(0, rest.find(':'));
            rest.remove_prefix(std::min(word.size() + 1, rest.size()));
            if (word.empty()) continue;
            if (word[0] >= '0' && word[0] <= '9')
                apply_number(word);
            else
                apply_word(word);
        }
        return lastRow_;
    }

private:
    void apply_number(std::string_view word) {
        int32_t number = INT32_MAX;
        std::from_chars(word.begin(), word.end(), number);
        if (pendingStep_ != kStepChop && pendingStep_ != kStepJsonIndent) {
            settings_.runNumberToTest = number;
            return;
        }
        (pendingStep_ == kStepChop ? settings_.truncateLength : settings_.jsonIndent) = number;
        pendingStep_ = 0;
    }

    void apply_word(std::string_view word) {
        const bool adds = take_prefix(word, "+");
        const bool negated = take_prefix(word, "NO");
        const auto* const keyword =
            std::ranges::find_if(Keywords, [&](const TestKeyword& k) { return begins_with(k.text, word); });
        if (keyword == std::end(Keywords)) return;
        if (keyword->kind & kRule) {
            if (std::exchange(replacesRules_, false)) settings_.RulesCounter = 0;
            return settings_.add_rule(keyword->ruleOrSteps);
        }
        lastRow_ = static_cast<int>(keyword - Keywords);
        if (settings_.has(kDefaultStepsStand))
            change(settings_.TestFlags, adds ? kDefaultStepsStand : kInitialTestFlags, false);
        apply(*keyword, negated);
    }

    void apply(const TestKeyword& keyword, bool negated) {
        if (keyword.kind & kStep) {
            change(settings_.TestFlags, keyword.ruleOrSteps, !negated);
            if (!negated) pendingStep_ = keyword.ruleOrSteps;
        }
        const bool set = keyword.kind & kDirect ? !negated : negated;
        if (keyword.kind & kEncoding) change_codec_flag(settings_.EncodingFlags, keyword.flag, set);
        if (keyword.kind & kDecoding) change_codec_flag(settings_.DecodingFlags, keyword.flag, set);
        if (keyword.kind & kJson) change(settings_.JsonFlags, keyword.flag, set);
    }

    TestSettings& settings_ = testSettings;
    bool replacesRules_;
    uint32_t pendingStep_ = 0;  // a number that follows may belong to it
    int lastRow_ = 0;
};

void begin_anew(uint32_t testFlags) {
    testSettings.TestFlags = testFlags;
    testSettings.RulesCounter = 0;
    testSettings.zeqRulesOrder[0] = kEndOfRules;
}

// ---- writing

// Words with a separator between them, in room for every keyword and a full list of rules.
class WordList {
public:
    using Room = char[1536];
    WordList(Room& room, char separator) : start_(room), text_(room), separator_(separator) {}

    void add(std::string_view word, std::string_view prefix = "") {
        if (!std::exchange(empty_, false)) text_.add(separator_);
        text_.add(prefix);
        text_.add(word);
    }
    bool empty() const { return empty_; }
    const char* finish() {
        text_.add('\0');
        return start_;
    }

private:
    const char* start_;
    TextRoom text_;
    char separator_;
    bool empty_ = true;
};

}  // namespace

// Backwards, since of two keywords for the same bits the later one is the better name.
const char* getFlags(uint64_t flags, uint64_t jsonFlags) {
    static WordList::Room room;
    WordList words(room, '+');
    for (auto keyword = std::rbegin(Keywords); keyword != std::rend(Keywords); ++keyword) {
        uint64_t& word = keyword->kind & kJson ? jsonFlags : flags;
        if (!keyword->flag || (word & keyword->flag) != keyword->flag) continue;
        word &= ~uint64_t{keyword->flag};
        words.add(keyword->text, keyword->kind & (kDirect | kShownWithoutNo) ? "" : "NO");
    }
    return words.empty() ? "NO FLAGS" : words.finish();
}

}  // namespace qorvun

using namespace qorvun;

int zeqParseString(char* text) {
    return KeywordParser().parse(text);
}

int zeqParseEnvironment() {
    const char* const text = testSettings.has(kSettingsFixed) ? nullptr : getenv("ZEQ_TEST_RULES");
    if (!text) return 0;
    begin_anew(kInitialTestFlags | kSettingsFixed);
    return KeywordParser().parse(text) != 0;
}

int zeqSetTestFlags(char* text) {
    if (testSettings.has(kSettingsFixed)) return 0;
    testSettings.TestFlags = kInitialTestFlags;
    return KeywordParser(true).parse(text) != 0;
}

int zeqSetTestFlagsEx(int count, char** vector) {
    begin_anew(kInitialTestFlags);
    int largest = 0;
    for (int i = 1; vector && i < count; ++i) largest = std::max(largest, zeqParseString(vector[i]));
    if (largest) testSettings.TestFlags |= kSettingsFixed;
    return largest;
}

const char* zeqGetTestFlags() {
    static WordList::Room room;
    WordList words(room, ':');
    TestSettings left = testSettings;  // what no word has told yet
    if (left.RulesCounter)
        for (const uint32_t rule : left.rules())
            if (EncDecRule[rule].keyword) words.add(EncDecRule[rule].keyword);

    for (const TestKeyword& keyword : Keywords) {
        if (!left.EncodingFlags && !left.DecodingFlags) break;
        const uint32_t steps = keyword.kind & kStep ? keyword.ruleOrSteps & left.TestFlags : 0;
        const uint32_t encoding = keyword.kind & kEncoding ? keyword.flag & left.EncodingFlags : 0;
        const uint32_t decoding = keyword.kind & kDecoding ? keyword.flag & left.DecodingFlags : 0;
        if (steps || encoding || decoding) words.add(keyword.text);
        left.TestFlags &= ~steps;
        left.EncodingFlags &= ~encoding;
        left.DecodingFlags &= ~decoding;
    }
    return words.finish();
}

uint32_t zeqGetTestEnv(int* runNumber, int* rulesCount, void*** env) {
    TestSettings& s = testSettings;
    static void* test_env[] = {s.zeqRulesOrder.data(), &s.EncodingFlags,  &s.DecodingFlags, &s.JsonFlags,
                               &s.PrintPerFlags,       &s.truncateLength, &s.stepModeFlags};
    if (runNumber) *runNumber = s.runNumberToTest;
    if (rulesCount) *rulesCount = s.RulesCounter;
    if (env) *env = test_env;
    return s.TestFlags;
}
