// What a decoder accepts can be encoded again, and comes back as the same value.
//
// The header of an input chooses rules, type and flags. A new rule needs a line in kRules and its link
// functions.
#include <algorithm>

#include "constraints/checker.h"
#include "core/call.h"
#include "core/restore.h"
#include "core/rules.h"
#include "qorvun/constraints.h"
#include "qorvun/link.h"
#include "qorvun/values.h"
#include "samples.h"
#include "support/json_table.h"
#include "support/oer_link.h"
#include "support/per_link.h"
#include "support/test_world.h"
#include "support/xer_link.h"
#include "target.h"

namespace qorvun::fuzz {
namespace {

using test::TestWorld;

struct Rule {
    EncodingRules rules;
    bool canonical;
};
constexpr Rule kRules[] = {{ZEQ_BER, false}, {ZEQ_DER, true},          {ZEQ_CER, true},
                           {ZEQ_OER, false}, {ZEQ_COER, true},         {ZEQ_XER, false},
                           {ZEQ_CXER, true}, {ZEQ_PER_ALIGNED, false}, {ZEQ_PER_UNALIGNED, false},
                           {ZEQ_CPER, true}, {ZEQ_CUPER, true},        {ZEQ_JSON, false}};
const std::vector<test::Link> kLinks = {zeqLinkBer,     zeqLinkDer,      zeqLinkCer,
                                        zeqLinkBerReal, zeqLinkCmpValue, test::link_oer,
                                        test::link_xer, test::link_per,  test::link_json};

enum Room : uint8_t { kUnlimited, kRestrained, kCallersBuffer, kRooms };

struct Header {
    uint8_t rule;
    uint8_t relaySafe;
    uint16_t pdu;    // 0: as the outermost tag tells
    uint16_t flags;  // a bit for each of kFlags
    uint8_t room;
    uint8_t roomSize;  // in units of 16 octets
};

constexpr uint32_t kFlags[] = {
    AUTOMATIC_ENCDEC,
    DONT_FREE_ENCODED,
    IGNORE_DEFER_DECODING,
    DEFINITE,
    NOCONSTRAIN,
    ZEQ_RELAXED,
    IGNORE_PDU_TAG,
    PRINT_ERRORS,
    DEBUGPDU,
    OLD_STRICT_ENCODING_DECODING_RULES,
    COMPACT_XER_ENCODING,
    ZEQ_CHECK_STORED_XML,
};

// Like decoders, encoders take the keys of later versions of an object set.
constexpr uint32_t kUsualFlags = ZEQ_AUTO_ENCODE_WITHOUT_CHECKING_CONSTRAINT;

// Worlds with the types of all samples. They live as long as the program.
TestWorld& world_for(bool relaySafe) {
    const auto start = [](bool keepsExtensions) {
        std::vector<test::Type> types;
        for (const Sample& sample : samples()) types.push_back(sample.type);
        auto* const world =
            new TestWorld(types, {.links = kLinks, .relaySafe = keepsExtensions, .identifiesPdus = true});
        zeqLinkConstraint(*world);
        zeqLinkPatternConstraint(*world);
        zeqSetFlags(*world, kUsualFlags);
        zeqSetUserVprint(*world, nullptr, print_nowhere);
        return world;
    };
    static TestWorld* const worlds[] = {start(false), start(true)};
    return *worlds[relaySafe];
}

// Whether there is an ANY or an open type in the first levels of a type.
bool holds_encodings(const TypeRef& type, unsigned levels = 3) {
    const Family family = type.family();
    if (family == Family::Any || family == Family::OpenType) return true;
    if (levels == 0) return false;
    if (family == Family::SetOf || family == Family::SequenceOf)
        return holds_encodings(type.element(), levels - 1);
    return (family == Family::Components || family == Family::Choice) &&
           std::ranges::any_of(type.fields(), [&](const FieldRecord& field) {
               return holds_encodings(type.schema().type(field.type), levels - 1);
           });
}

// Of a type or of one of its components.
template <class Property>
bool has(const TypeRef& type, Property property) {
    return property(type) || (type.family() == Family::Components &&
                              std::ranges::any_of(type.fields(), [&](const FieldRecord& f) {
                                  return property(type.schema().type(f.type));
                              }));
}

bool is_time(const TypeRef& type) {
    return is_useful_time(type.record()) || type.family() == Family::UsefulTime ||
           type.family() == Family::IsoTime;
}

// One input's way through the library and back.
class Trial {
public:
    explicit Trial(const Header& header)
        : relaysExtensions_(header.relaySafe & 1),
          world_(world_for(relaysExtensions_)),
          rule_(kRules[header.rule % std::size(kRules)]),
          flags_(kUsualFlags | flags_of(header.flags, kFlags)),
          room_(static_cast<Room>(header.room % kRooms)),
          roomSize_(room_ == kUnlimited ? 0 : size_t{header.roomSize} * 16),
          pdu_(header.pdu % (world_.table()->pduCount + 1)) {}

    void run(std::span<const uint8_t> encoding) {
        const std::unique_ptr<uint8_t[]> buffer(room_ == kCallersBuffer ? new uint8_t[roomSize_] : nullptr);
        world_.use(rule_.rules);
        zeqSetFlags(world_, room_ == kRestrained ? flags_ | RESTRAIN : flags_);
        zeqSetDecodingLength(world_, roomSize_);
        void* value = buffer.get();
        const int code = decode(encoding, value);
        zeqSetFlags(world_, flags_);
        if (code == 0) {
            if (flags_ & NOCONSTRAIN) check_with_and_without_plans(value);
            send_back(value);
            if (!buffer) release(value);
        } else if (value != buffer.get()) {
            fail("A refused encoding gives a value");
        }
        free_ext_errMsg(world_.core());
    }

private:
    // Nobody has checked this value yet, so it may be wrong in any way.
    void check_with_and_without_plans(void* value) {
        const auto outcome = [&] {
            const int code =
                run_call(world_.core(), {.operation = ZEQ_CHECKING, .isService = true}, [&](World& w) {
                    w.mode.callFlags = flags_ | (flags_ & DEFINITE ? STRICT_CONSTRAINT_CHECKING : 0);
                    w.mode.checking = true;  // as a codec asks for it
                    w.record->pduNumber = static_cast<uint32_t>(pdu_);
                    const Frame root(w, nullptr, FrameKind::Root);
                    return zeqConstrainFp(w.record, pdu_, value, w.record->controlTable);
                });
            return code ? std::string(zeqGetErrMsg(world_)) : "";
        };
        const std::string planned = outcome();
        const Restore linked(zeqConstrainFp);
        zeqConstrainFp = [](ZeqGlobal* record, int pdunum, void* checked, ControlTable*) {
            Checker(*world_of(record), {.thorough = true}).check_pdu(pdunum, checked);
            return 0;
        };
        if (outcome() != planned) fail("By its plans the checker says: " + planned);
    }

    void send_back(void* value) {
        const DataBuffer encoding = encode(value);
        if (!encoding.value) return;
        if (rule_.rules == ZEQ_JSON &&
            !test::is_strict_json({static_cast<const char*>(encoding.value), encoding.length}))
            fail("No JSON: " + test::to_hex(encoding));
        if (!fits_exactly(value, encoding)) fail("A buffer of the length asked for doesn't fit");

        void* again = nullptr;
        const std::span octets(static_cast<const uint8_t*>(encoding.value), encoding.length);
        // Under XER an open type may come as hexadecimal digits of anything, and goes back as text if that is
        // balanced.
        const bool mayBeNoXml = rule_.rules == ZEQ_XER && holds_encodings(type());
        if (decode(octets, again)) {
            if (mayBeNoXml || outgrew_json(world_.message())) return zeqFreeBuf(world_, encoding.value);
            fail("Refuses its own encoding: " + test::to_hex(octets));
        }
        if (!mayBeNoXml && !same(value, again)) fail("Another value comes back: " + test::to_hex(octets));
        if (rule_.canonical) {
            const DataBuffer second = encode(again);
            if (!same_octets(encoding, second))
                fail("Two encodings: " + test::to_hex(octets) + " and " + test::to_hex(second));
            zeqFreeBuf(world_, second.value);
        }
        release(again);
        zeqFreeBuf(world_, encoding.value);
    }

    int decode(std::span<const uint8_t> encoding, void*& value) {
        return decode_watched(world_, pdu_, {encoding.size(), const_cast<uint8_t*>(encoding.data())}, value);
    }

    // Nothing for a value that only decoders accept.
    DataBuffer encode(void* value) {
        constexpr Row kFromLaterVersions[] = {Row::SelectorOutOfRange, Row::MandatoryExtensionAbsent};
        constexpr Row kWithoutContents[] = {Row::OpenTypeEmpty, Row::AnyEmpty, Row::DeferredWithoutLength,
                                            Row::TypeConstraintViolated};
        DataBuffer encoding{};
        const int code = zeqEncode(world_, pdu_, value, &encoding);
        if (code == 0) return encoding;
        // PER takes the fields of a TIME as they come, such as the hour 31.
        if (is_per(rule_.rules) && code == ZEQ_BAD_TIME) return {};
        const Row row = world_.core().lastErrorRow;
        // XER reads an empty-element tag as a time whose fields are all 0.
        if ((rule_.rules == ZEQ_XER || rule_.rules == ZEQ_CXER) && row == Row::MonthOutOfRange) return {};
        // It keeps digits of anything, and markup whose tags it has only counted.
        const bool keepsXml = relaysExtensions_ || holds_encodings(type());
        if ((rule_.rules == ZEQ_XER || rule_.rules == ZEQ_CXER) && keepsXml && row == Row::ValueMisencoded)
            return {};
        // The JSON decoder keeps texts, wide characters and TIME values without a look at them.
        constexpr Row kUncheckedInJson[] = {Row::JsonInvalidEncoding, Row::JsonBadUnicode,
                                            Row::TimeOutOfRange};
        if (rule_.rules == ZEQ_JSON && std::ranges::count(kUncheckedInJson, row)) return {};
        if (!(flags_ & NOCONSTRAIN) && row != Row::BadOid && row != Row::BadOidValue &&
            row != Row::ObjectHandleFragmented && !std::ranges::count(kFromLaterVersions, row) &&
            !std::ranges::count(kWithoutContents, row))
            fail("Can't encode what was decoded");
        return {};
    }

    // The length that the library tells is the room that the encoding needs.
    bool fits_exactly(void* value, const DataBuffer& encoding) {
        const uint64_t length = zeqDetermineEncodingLength(world_, pdu_, value);
        const std::unique_ptr<uint8_t[]> room(new uint8_t[length]);
        DataBuffer output{length, room.get()};
        return zeqEncode(world_, pdu_, value, &output) == 0 && same_octets(output, encoding);
    }

    static bool same_octets(const DataBuffer& a, const DataBuffer& b) {
        return a.length == b.length && memcmp(a.value, b.value, a.length) == 0;
    }

    // Canonical rules mend what nobody has checked, and put the extensions that a SET relays in order. Text
    // that is padded with NULs comes back with spaces. OER doesn't send on a bitmap that announces nothing.
    bool same(void* a, void* b) {
        const bool mayChange = rule_.canonical && (flags_ & NOCONSTRAIN || relaysExtensions_);
        if (rule_.rules == ZEQ_OER && relaysExtensions_) return true;
        // Every variant of PER sends times in their canonical form. So does COER, whose decoder takes any
        // text behind a pointer.
        const auto is_any_text = [](const TypeRef& t) {
            return is_time(t) && t.kind() == Kind::CharsPointer;
        };
        if (is_per(rule_.rules) && has(type(), is_time)) return true;
        if (rule_.rules == ZEQ_COER && has(type(), is_any_text)) return true;
        if (mayChange || zeqCmpValue(world_, pdu_, a, b) == 0) return true;
        const auto with_spaces = [this](void* value) {
            std::string text = test::text_of({type(), static_cast<uint8_t*>(value), false});
            std::ranges::replace(text, '\0', ' ');
            return text;
        };
        return with_spaces(a) == with_spaces(b);
    }

    void release(void* value) {
        if (zeqFreePDU(world_, pdu_, value)) fail("Can't release a value");
    }

    TypeRef type() { return find_pdu(world_.core(), pdu_); }

    [[noreturn]] void fail(const std::string& fault) {
        fprintf(stderr, "%s\nPDU %d (%s), rules %u, flags %x; last message: %s\n", fault.c_str(), pdu_,
                type() ? type().traits().name : "unknown", rule_.rules, flags_, world_.message().c_str());
        abort();
    }

    const bool relaysExtensions_;
    TestWorld& world_;
    const Rule rule_;
    const uint32_t flags_;
    const Room room_;
    const size_t roomSize_;
    int pdu_;
};

}  // namespace

void try_input(Input input) {
    if (const auto header = take_header<Header>(input)) Trial(*header).run(input);
}

// The samples under every rule; their headers run through the flags.
std::vector<std::string> seeds() {
    std::vector<std::string> all;
    for (uint8_t rule = 0; rule < std::size(kRules); ++rule) {
        for (const Sample& sample : samples()) {
            TestWorld& world = world_for(sample.relaySafe);
            world.use(kRules[rule].rules);
            zeqSetFlags(world, sample.isNested ? kUsualFlags | AUTOMATIC_ENCDEC : kUsualFlags);
            const std::string encoding = world.encode(sample.type, sample.value);
            // Most samples are BER's: other rules lack some forms, and relay in their own way.
            const bool isBers = world.core().is_ber() && !sample.holdsXml;
            if (world.code() && !isBers) continue;
            if (world.code()) throw std::invalid_argument(sample.value + ": " + encoding);
            // A sample that is refused would lead the search nowhere. An ANY in place has no BER decoder.
            if (isBers && kRules[rule].rules == ZEQ_BER &&
                (world.decode(sample.type, encoding), world.code()) &&
                world.core().lastErrorRow != Row::CannotHappen)
                throw std::invalid_argument(sample.value + ": " + world.message());
            const auto add = [&](unsigned flags) {
                const Header header{.rule = rule,
                                    .relaySafe = sample.relaySafe,
                                    .pdu = static_cast<uint16_t>(world.pdu(sample.type)),
                                    .flags = static_cast<uint16_t>(flags),
                                    .room = kUnlimited,
                                    .roomSize = 0};
                const std::vector<uint8_t> octets = world.octets_of(encoding);
                all.push_back(
                    with_header(header, {reinterpret_cast<const char*>(octets.data()), octets.size()}));
            };
            add(all.size());
            if (sample.isNested)
                for (const uint32_t flags : kNestedFlags) add(bits_of(flags, kFlags));
        }
    }
    return all;
}

}  // namespace qorvun::fuzz
