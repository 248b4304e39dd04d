// One value through every rule. The driver is no walk: it calls the library as an application would. Logs are
// compared line by line, so every text here is part of the interface.
#include "qorvun/test_driver.h"

#include <memory>
#include <utility>

#include "core/rules.h"
#include "present/driver/settings.h"
#include "qorvun/api.h"
#include "qorvun/constraints.h"
#include "qorvun/values.h"

using namespace qorvun;

namespace {

const char* getRuleName(uint32_t rules) {
    // clang-format off
    constexpr const char* kNames[] = {"BER", "PER ALIGNED", "PER UNALIGNED", "DER", nullptr, "XER", "CXER", "CER",
        "EXER", "OER", "COER", "JSON", "CANONICAL-PER ALIGNED", "CANONICAL-PER UNALIGNED"};
    // clang-format on
    return rules < std::size(kNames) ? kNames[rules] : nullptr;
}

bool is_xml(uint32_t rules) {
    return rules == ZEQ_XER || rules == ZEQ_CXER || rules == ZEQ_EXER;
}

// The application's counter of runs, if it has one.
long* run_counter(ZeqGlobal* world) {
    return static_cast<long*>(world->userPointer);
}

long count_run(ZeqGlobal* world) {
    return run_counter(world) ? ++*run_counter(world) : 0;
}

int negated(int pdunum) {
    return static_cast<int>(0u - static_cast<unsigned>(pdunum));
}

void show_as_json(ZeqGlobal* world, const DataBuffer& encoding) {
    zeqPrintJsonEncodedMessage(world, static_cast<const char*>(encoding.value), encoding.length);
    zeqPrint(world, "\n");
}

void show_as_hex(ZeqGlobal* world, const DataBuffer& encoding) {
    zeqPrintEncodedMessage(world, static_cast<const uint8_t*>(encoding.value), encoding.length);
}

// The world has its rules and flags back at the end of the block.
class KeptSettings {
public:
    explicit KeptSettings(ZeqGlobal* world) : world_(world) {}
    ~KeptSettings() {
        zeqSetEncodingRules(world_, rules_);
        zeqSetEncodingFlags(world_, encodingFlags_);
        zeqSetDecodingFlags(world_, decodingFlags_);
        zeqSetJsonFlags(world_, jsonFlags_);
    }
    KeptSettings(const KeptSettings&) = delete;
    KeptSettings& operator=(const KeptSettings&) = delete;

private:
    ZeqGlobal* world_;
    uint32_t rules_ = zeqGetEncodingRules(world_);
    uint64_t encodingFlags_ = zeqGetEncodingFlags(world_);
    uint64_t decodingFlags_ = zeqGetDecodingFlags(world_);
    uint64_t jsonFlags_ = zeqGetJsonFlags(world_);
};

// ---- one pass: the value under the rules and flags in force

class Pass {
public:
    Pass(ZeqGlobal* world, long run, int pdunum, void* value)
        : world_(world), run_(run), pdunum_(pdunum), value_(value) {}

    // The code of the last step that failed.
    int run() {
        in_library_memory();
        if (settings_.has(kStepBuffers) && !code_ && encodingLength_) in_exact_buffers();
        return code_;
    }

private:
    enum class Heading { Encoder, Decoder, EncoderTrace };

    void in_library_memory() {
        DataBuffer encoding{};
        if (!encode(encoding)) return;
        encodingLength_ = encoding.length;
        void* decoded = nullptr;
        if (!settings_.stepModeFlags && decode(encoding, decoded)) release(decoded);
        zeqFreeBuf(world_, encoding.value);
    }

    void in_exact_buffers() {
        using Buffer = std::unique_ptr<void, void (*)(void*)>;
        const auto allocate = [this](uint64_t size) {
            Buffer buffer(world_->mallocFn(size), world_->freeFn);
            if (!buffer) code_ = ZEQ_OUT_OF_MEMORY;
            return buffer;
        };
        const Buffer output = allocate(encodingLength_);
        DataBuffer encoding{encodingLength_, output.get()};
        if (!output || !encode(encoding) || settings_.stepModeFlags) return;
        const Buffer room = allocate(decodingLength_);
        if (void* decoded = room.get()) decode(encoding, decoded);
    }

    bool encode(DataBuffer& encoding) {
        if (brief_) {
            zeqPrint(world_, "----- Run %ld encoder\n", run_);
        } else {
            print_heading(Heading::Encoder);
            if (!settings_.stepModeFlags)
                print_flags(zeqGetEncodingFlags(world_), rules_ == ZEQ_JSON ? zeqGetJsonFlags(world_) : 0,
                            encoding.value);
        }
        print_value("Unencoded", value_);
        if (settings_.has(kStepCheck)) check();
        if (settings_.has(kStepTrace)) print_heading(Heading::EncoderTrace);
        if (!coded("Encoding", zeqEncode(world_, pdunum_, value_, &encoding))) return false;
        if (!brief_) zeqPrint(world_, "\nPDU successfully encoded, in %lu bytes:\n", encoding.length);
        show(encoding);
        return true;
    }

    bool decode(DataBuffer encoding, void*& decoded) {
        if (brief_) {
            zeqPrint(world_, "===== Run %ld decoder\n", run_);
        } else {
            print_heading(Heading::Decoder);
            print_flags(zeqGetDecodingFlags(world_), 0, decoded);
        }
        zeqSetDecodingLength(world_, decodingLength_);
        if (settings_.has(kStepTrace)) zeqPrint(world_, "\n\tTracing Information from Decoder...\n\n");
        if (!coded("Decoding", zeqDecode(world_, &pdunum_, &encoding, &decoded))) return false;
        decodingLength_ = zeqGetDecodingLength(world_);
        if (!brief_) zeqPrint(world_, "\nPDU successfully decoded, in %lu bytes\n", decodingLength_);
        print_value("Decoded", decoded);
        if (settings_.has(kStepCopy)) copy_and_compare(decoded);
        return true;
    }

    void check() {
        if (!settings_.stepModeFlags) zeqPrint(world_, "\n\tChecking constraints...\n\n");
        if (served("ZeqCheckConstraints", zeqCheckConstraints(world_, pdunum_, value_)) &&
            !settings_.stepModeFlags)
            zeqPrint(world_, "Constraints checking succeeded\n");
    }

    void copy_and_compare(void* decoded) {
        zeqPrint(world_, "\nCopying the Decoded PDU...\n");
        void* copy = nullptr;
        if (!served("ZeqCpyValue", zeqCpyValue(world_, pdunum_, decoded, &copy))) return;
        zeqPrint(world_, "Comparing the Original and Copied PDUs...\n");
        const int code = zeqCmpValue(world_, pdunum_, value_, copy);
        // Encoding instructions may lose what tells two values apart, such as white space.
        if (code && rules_ == ZEQ_EXER)
            zeqPrint(world_, "ZeqCmpValue failed with return code = %d, skipped for E-XER\n", code);
        else if (served("ZeqCmpValue", code))
            zeqPrint(world_, "Value comparison succeeded\n");
        release(copy);
    }

    void release(void* value) { served("ZeqFreePDU", zeqFreePDU(world_, pdunum_, value)); }

    // ---- the log

    bool served(const char* service, int code) {
        if (!code) return true;
        zeqPrint(world_, "%s failed with return code = %d\n", service, code);
        code_ = code;
        return false;
    }

    bool coded(const char* direction, int code) {
        if (served(direction, code)) return true;
        zeqPrint(world_, "%s", zeqGetErrMsg(world_));
        return false;
    }

    void print_value(const char* which, void* value) {
        if (!settings_.has(kStepPrint)) return;
        if (!brief_) zeqPrint(world_, "\n\t%s PDU...\n\n", which);
        served("ZeqPrintPDU", zeqPrintPDU(world_, pdunum_, value));
    }

    void print_heading(Heading heading) {
        constexpr const char* kOfBer[] = {
            "%s---------- Run %ld of the BER %sDEFINITE-Length Encoder ----------\n",
            "%s========== Run %ld of the BER Decoder for %sDEFINITE PDU ==========\n"};
        constexpr const char* kOfOthers[] = {"%s---------- Run %ld of the %s Encoder ----------\n",
                                             "%s========== Run %ld of the %s Decoder ==========\n"};
        const bool isBer = rules_ == ZEQ_BER, definite = zeqGetEncodingFlags(world_) & DEFINITE;
        const char* const name = !isBer ? getRuleName(rules_) : definite ? "" : "IN";
        if (heading == Heading::EncoderTrace) {
            zeqPrint(world_,
                     isBer ? "\n\tTracing Information from the BER %sDEFINITE-Length Encoder...\n\n"
                           : "\n\tTracing Information from the %s Encoder...\n\n",
                     name);
        } else {
            const bool beginsLog = heading == Heading::Encoder && isBer && definite && run_ == 1;
            zeqPrint(world_, (isBer ? kOfBer : kOfOthers)[heading == Heading::Decoder], beginsLog ? "" : "\n",
                     run_, name);
        }
    }

    void print_flags(uint64_t flags, uint64_t jsonFlags, const void* buffer) {
        if (!is_per(rules_)) flags &= ~uint64_t{STRICT_PER_ENCODING_OF_DEFAULT_VALUES};
        zeqPrint(world_, "Flags passed: %s,%s BUFFER PROVIDED.\n", getFlags(flags, jsonFlags),
                 buffer ? "" : " NO");
    }

    void show(const DataBuffer& encoding) {
        if (rules_ == ZEQ_JSON) return show_as_json(world_, encoding);
        if (!is_xml(rules_) || !encoding.length || settings_.EncodingFlags & COMPRESS)
            return show_as_hex(world_, encoding);
        zeqPrintXmlEncodedMessage(world_, static_cast<const char*>(encoding.value), encoding.length);
        if (settings_.stepModeFlags) zeqPrint(world_, "\n");
    }

    ZeqGlobal* world_;
    long run_;
    int pdunum_;
    void* value_;
    const TestSettings& settings_ = testSettings;
    const bool brief_ = settings_.has(kStepAlt);
    const uint32_t rules_ = zeqGetEncodingRules(world_);
    uint64_t encodingLength_ = 0;
    uint64_t decodingLength_ = 0;
    int code_ = 0;
};

// ---- one run: all passes

void set_compression(TestSettings& settings, bool on) {
    for (uint32_t* flags : {&settings.EncodingFlags, &settings.DecodingFlags})
        *flags = on ? *flags | COMPRESS : *flags & ~COMPRESS;
}

// Settles what the settings leave open, and gives the world those that are its own.
void prepare(ZeqGlobal* world, TestSettings& settings) {
    if (!settings.RulesCounter)
        for (uint32_t rule = 0; rule < std::size(EncDecRule); ++rule)
            if (EncDecRule[rule].keyword) settings.add_rule(rule);

    CompressFunction compress = nullptr, decompress = nullptr;
    zeqGetCompressDecompressFunctions(world, &compress, &decompress);
    if (!compress || !decompress) {
        settings.TestFlags &= ~kStepCompress;
        set_compression(settings, false);
    }
    if (settings.has(kStepChop)) world->lineWidth = settings.truncateLength;
    if (settings.has(kStepJsonIndent)) zeqSetJsonIndentSize(world, settings.jsonIndent);
}

// ---- encodings that were made elsewhere

void begin_decoding(ZeqGlobal* world, uint32_t rules) {
    const long run = run_counter(world) ? *run_counter(world) + 1 : 1;
    zeqPrint(world, "\n########## Run %2ld of the %s Decoder ##########\n", run, getRuleName(rules));
    zeqPrint(world, "Flags passed: %s.\n\nEncoding:\n", getFlags(zeqGetDecodingFlags(world)));
}

void trap_faults(ZeqGlobal* world) {
    zeqSetEncodingFlags(world, zeqGetEncodingFlags(world) | TRAPPING);
    zeqSetDecodingFlags(world, zeqGetDecodingFlags(world) | TRAPPING);
}

// Moves `encoding` on, once, whatever the preset flags say.
int decode_next(ZeqGlobal* world, int& pdunum, DataBuffer& encoding, void*& value) {
    DataBuffer input = encoding;
    if (const int code = zeqDecode(world, &pdunum, &input, &value)) {
        zeqPrint(world, "\nDecoder error code: %d\n", code);
        count_run(world);  // that zeqTest would have counted
        return code;
    }
    const uint64_t taken = zeqGetBytesReadByDecoder(world);
    encoding = {encoding.length - taken, static_cast<uint8_t*>(encoding.value) + taken};
    return ZEQ_SUCCESS;
}

int test_decoded(ZeqGlobal* world, int pdunum, void* value) {
    zeqPrint(world, "\n\tCall zeqTest() to check a decoded PDU... \n");
    const int code = zeqTest(world, pdunum, value);
    if (code) zeqPrint(world, "Testing failed with return code = %d\n", code);
    return code;
}

// 1 for a failure, whose message is printed.
int count_failure(ZeqGlobal* world, int code) {
    if (code && world && *zeqGetErrMsg(world)) zeqPrint(world, "%s", zeqGetErrMsg(world));
    return code != 0;
}

}  // namespace

int zeqTest(ZeqGlobal* world, int pdunum, void* value) {
    if (!world) return ZEQ_BAD_ARGUMENT;
    const long run = count_run(world);
    zeqParseEnvironment();
    TestSettings& settings = testSettings;
    if (settings.runNumberToTest && settings.runNumberToTest != run) return ZEQ_SUCCESS;

    const KeptSettings kept(world);
    const uint32_t rulesInForce = zeqGetEncodingRules(world);
    prepare(world, settings);
    const int64_t lineWidth = world->lineWidth;
    if (settings.has(kStepAlt)) world->lineWidth = 0;

    int result = ZEQ_SUCCESS;
    for (const uint32_t number : settings.rules()) {
        const DriverRule& rule = EncDecRule[number];
        if (pdunum < 0 && rule.encodingRules != rulesInForce) continue;
        if (zeqSetEncodingRules(world, rule.encodingRules)) continue;
        const auto pass = [&] {
            zeqSetEncodingFlags(world, settings.EncodingFlags | rule.encodingFlags);
            zeqSetDecodingFlags(world, settings.DecodingFlags);
            zeqSetJsonFlags(world, settings.JsonFlags);
            if (const int code = Pass(world, run, pdunum < 0 ? negated(pdunum) : pdunum, value).run())
                result = code;
        };
        if (!settings.has(kStepCompress) && (settings.EncodingFlags | settings.DecodingFlags) & COMPRESS) {
            set_compression(settings, false);
            pass();
            set_compression(settings, true);
        }
        pass();
    }
    world->lineWidth = lineWidth;
    return result;
}

int zeqTestEncoding(ZeqGlobal* world, int pdunum, DataBuffer* encoding) {
    if (!world || !encoding) return ZEQ_BAD_ARGUMENT;
    trap_faults(world);
    const uint32_t rulesInForce = zeqGetEncodingRules(world);
    const uint32_t rules = getRuleName(rulesInForce) ? rulesInForce : uint32_t{ZEQ_BER};
    if (zeqSetEncodingRules(world, rules)) return ZEQ_SUCCESS;

    begin_decoding(world, rules);
    if (rules == ZEQ_JSON)
        show_as_json(world, *encoding);
    else if (!is_xml(rules))
        show_as_hex(world, *encoding);
    else if (encoding->value)
        zeqPrint(world, "%.*s\n", static_cast<int>(std::min<uint64_t>(encoding->length, INT32_MAX)),
                 static_cast<const char*>(encoding->value));

    int pdu = pdunum < 0 ? negated(pdunum) : pdunum;
    void* value = nullptr;
    if (const int code = decode_next(world, pdu, *encoding, value)) return code;
    const int code = test_decoded(world, pdunum < 0 ? negated(pdu) : pdu, value);
    zeqFreePDU(world, pdu, value);
    return code;
}

int zeqTestConcatenatedEncodings(ZeqGlobal* world, int pdunum, DataBuffer* encodings) {
    if (!world || !encodings) return ZEQ_BAD_ARGUMENT;
    while (const uint64_t length = encodings->length) {
        const int code = zeqTestEncoding(world, pdunum, encodings);
        if (code || encodings->length == length) return code;
    }
    return ZEQ_SUCCESS;
}

int zeqTestMultipleEncodings(ZeqGlobal* world, int pdunum, DataBuffer* encodings, int count) {
    int failures = 0;
    for (int i = 0; i < count; ++i)
        failures += encodings ? count_failure(world, zeqTestEncoding(world, pdunum, encodings + i)) : 1;
    return failures;
}

int zeqTestJerEncoding(ZeqGlobal* world, JsonTestRecord* test) {
    if (!world || !test) return ZEQ_BAD_ARGUMENT;
    trap_faults(world);
    begin_decoding(world, ZEQ_JSON);
    show_as_json(world, test->encoding);

    int pdu = test->pduNumber;
    void* value = nullptr;
    int code = decode_next(world, pdu, test->encoding, value);
    if (!code) {
        if (test->expectsFailure) zeqPrint(world, "WARNING: Unexpected successful return!!!\n");
        code = test_decoded(world, pdu, value);
        zeqFreePDU(world, pdu, value);
    } else if (test->expectsFailure) {
        code = ZEQ_SUCCESS;
    }
    if (code) zeqPrint(world, "WARNING: unexpected failure!!!\n");
    return code;
}

int zeqTestMultipleJerEncodings(ZeqGlobal* world, JsonTestRecord* tests, int count) {
    if (!world || !tests) return std::max(count, 0);
    const KeptSettings kept(world);
    if (zeqSetEncodingRules(world, ZEQ_JSON)) {
        zeqPrint(world, "zeqSetEncodingRules() failed for ZEQ_JSON!\n");
        return 1;
    }
    int failures = 0;
    for (int i = 0; i < count; ++i) {
        zeqSetFlags(world, static_cast<uint32_t>(tests[i].flags));
        zeqSetJsonFlags(world, static_cast<uint32_t>(tests[i].jsonFlags));
        failures += count_failure(world, zeqTestJerEncoding(world, tests + i));
    }
    return failures;
}
