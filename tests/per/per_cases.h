// Tables of cases for PER: values with their encodings, and what is refused.
#pragma once

#include <gtest/gtest.h>

#include "support/codec_trials.h"
#include "support/constraint.h"
#include "support/per_link.h"

namespace qorvun::test {

inline const std::vector<Link> kPerLinks = {link_per};

struct Setting {
    uint32_t flags = 0;  // for both directions
    uint64_t compatibility = 0;
    bool canonical = false;
    bool relaySafe = false;
    std::vector<Type> otherPdus = {};
};

class PerWorld : public TestWorld {
public:
    PerWorld(const Type& type, bool aligned, const Setting& setting = {})
        : TestWorld(with(type, setting.otherPdus), {.links = kPerLinks, .relaySafe = setting.relaySafe}) {
        use(setting.canonical ? (aligned ? ZEQ_CPER : ZEQ_CUPER)
                              : (aligned ? ZEQ_PER_ALIGNED : ZEQ_PER_UNALIGNED));
        (*this)->encodingFlags |= setting.flags;
        (*this)->decodingFlags |= setting.flags;
        (*this)->compatibilityFlags = setting.compatibility;
    }

    // The length query tells the size of the encoding, and a buffer of that size takes it.
    void expect_exact_room(const Type& type, const std::string& text, const std::vector<uint8_t>& encoding) {
        void* const value = make(type, text);
        ASSERT_EQ(zeqDetermineEncodingLength(*this, pdu(type), value), encoding.size());
        std::vector<uint8_t> room(encoding.size());
        DataBuffer output{room.size(), room.data()};
        EXPECT_EQ(zeqEncode(*this, pdu(type), value, &output), 0) << message();
        EXPECT_TRUE(room == encoding);
    }

private:
    static std::vector<Type> with(const Type& first, std::vector<Type> others) {
        others.insert(others.begin(), first);
        return others;
    }
};

struct Case {
    Type type;
    std::string value;
    std::string aligned;
    std::string unaligned = {};  // none: the same
    std::string decoded = {};    // none: the value
};

// Each encoding is what the value gives, and gives the value: also to a strict decoder, and never in part.
inline void expect_both_ways(const std::vector<Case>& cases, const Setting& setting = {}) {
    for (const Case& c : cases) {
        for (const bool aligned : {true, false}) {
            SCOPED_TRACE(c.type.form() + " " + c.value + (aligned ? ", ALIGNED" : ", UNALIGNED"));
            PerWorld world(c.type, aligned, setting);
            const std::string encoding =
                to_hex(hex(aligned || c.unaligned.empty() ? c.aligned : c.unaligned));
            const std::string& decoded = c.decoded.empty() ? c.value : c.decoded;
            EXPECT_EQ(world.encode(c.type, c.value), encoding);
            world.expect_exact_room(c.type, c.value, hex(encoding));
            EXPECT_EQ(world.decode(c.type, encoding), decoded);
            expect_prefixes_refused(world, c.type, encoding);
            if (setting.compatibility) continue;
            world->decodingFlags |= STRICT_ENCODING_DECODING_RULES;
            EXPECT_EQ(world.decode(c.type, encoding), decoded);
        }
    }
}

// `outcome`: the whole value or encoding, or how the message begins.
struct Trial {
    Type type;
    std::string input;
    std::string outcome;
    Setting setting = {};
    bool aligned = true;
};

inline void expect_outcome(const PerWorld& world, const std::string& result, const Trial& trial) {
    EXPECT_EQ(world.code() ? result.substr(0, std::max<size_t>(trial.outcome.size(), 6)) : result,
              trial.outcome)
        << trial.type.form() << " " << trial.input << " gives " << result;
}

inline void expect_decodings(const std::vector<Trial>& trials) {
    for (const Trial& trial : trials) {
        PerWorld world(trial.type, trial.aligned, trial.setting);
        const std::string result = world.decode(trial.type, trial.input);
        expect_outcome(world, result, trial);
    }
}

inline void expect_encodings(const std::vector<Trial>& trials) {
    for (const Trial& trial : trials) {
        PerWorld world(trial.type, trial.aligned, trial.setting);
        const std::string result = world.encode(trial.type, trial.input);
        expect_outcome(world, result, trial);
    }
}

inline const Setting kStrict{.flags = OLD_STRICT_ENCODING_DECODING_RULES};
inline const Setting kShortest{.flags = 0x8000};  // the other half of STRICT_ENCODING_DECODING_RULES
inline const Setting kRelaxed{.flags = ZEQ_RELAXED};
inline const Setting kUnchecked{.flags = NOCONSTRAIN};
inline const Setting kCanonical{.canonical = true};

// One bit in front, so that alignment shows: "{a TRUE, b ...}".
inline Type after_a_bit(const Type& type) {
    return sequence("Pair", {{"a", boolean()}, {"b", type}});
}

inline std::string repeated(const std::string& piece, size_t count) {
    std::string all;
    while (count--) all += piece;
    return all;
}

}  // namespace qorvun::test
