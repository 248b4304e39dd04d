/*
 * Checks the search for a fault in an OID-IRI text and the shortened quotation of a long one.
 * find_iri_fault gives a message row and the offending part, and write_iri_excerpt cuts that part
 * down to a fixed room. Absolute texts start with a slash and may use standard names near the
 * root, while relative ones start with an arc at once.
 */
#include "values/oid/oid_iri.h"

#include <gtest/gtest.h>

#include <string>

using namespace qorvun;

namespace {

enum class Text { Absolute, Relative };

TEST(OidIri, FollowsStandardNamesAndLabelRules) {
    using enum Text;
    struct Case {
        Text kind;
        std::string_view text;
        // These defaults are what a text without a fault gives.
        Row row = Row::NoMessage;
        std::string_view quoted = {};
    };
    // A text of the wrong shape is quoted whole, a bad arc by itself.
    constexpr Row kWhole = Row::BadOidIri;
    constexpr Row kArc = Row::BadOidIriArc;
    // A longer label may start with 0 unless it is all digits: 0abc passes, 007 does not. What an
    // arc may be depends on those before it: Administration is known under ITU-T but not under
    // ISO, and 5x fails under 1 while abc passes under 3.
    for (const Case& c : {
             Case{Absolute, "/ISO/Member-Body/840"},
             Case{Absolute, "/ITU-T"},
             Case{Absolute, "/ITU-T/Recommendation"},
             Case{Absolute, "/ITU-T/Recommendation/X/680"},
             Case{Absolute, "/0/0/24"},
             Case{Absolute, "/ITU-T/Administration/208"},
             Case{Absolute, "/1/0/40"},
             Case{Absolute, "/1/39/5"},
             Case{Absolute, "/Joint-ISO-ITU-T/999"},
             Case{Absolute, "/3/abc"},
             Case{Absolute, "", kWhole, ""},
             Case{Absolute, "/", kWhole, "/"},
             Case{Absolute, "//x", kWhole, "//x"},
             Case{Absolute, "ISO/Standard", kWhole, "ISO/Standard"},
             Case{Absolute, "/ISO/Standard/", kWhole, "/ISO/Standard/"},
             Case{Absolute, "/2/100//5", kWhole, "/2/100//5"},
             Case{Absolute, "/1/40/7", kArc, "40"},
             Case{Absolute, "/1/05", kArc, "05"},
             Case{Absolute, "/1/5x", kArc, "5x"},
             Case{Absolute, "/ISO/Administration", kArc, "Administration"},
             Case{Absolute, "/ITU-T/Recommendation/27", kArc, "27"},
             Case{Absolute, "/ITU-T/Recommendation/0/1", kArc, "0"},
             Case{Absolute, "/ITU-T/Recommendation/AB", kArc, "AB"},
             Case{Relative, "0"},
             Case{Relative, "0abc/01a/a-._~Z"},
             Case{Relative, "caf\xC3\xA9/\xF0\x90\x80\x80"},
             Case{Relative, "", kWhole, ""},
             Case{Relative, "/1", kWhole, "/1"},
             Case{Relative, "5/007/1", kArc, "007"},
             Case{Relative, "a b", kArc, "a b"},
             Case{Relative, "\xED\xA0\x80", kArc, "\xED\xA0\x80"},          // a surrogate
             Case{Relative, "\xF3\xA0\x80\x80", kArc, "\xF3\xA0\x80\x80"},  // U+E0000
             Case{Relative, "\xEF\xBF\xBE", kArc, "\xEF\xBF\xBE"},          // U+FFFE
             Case{Relative, "x\xFF", kArc, "x\xFF"},
             Case{Relative, "x\xC3", kArc, "x\xC3"},
         }) {
        const IriFault fault = find_iri_fault(c.text, c.kind == Absolute);
        EXPECT_EQ(fault.row, c.row) << c.text;
        EXPECT_EQ(fault.quoted, c.quoted) << c.text;
    }
}

TEST(OidIri, LongFaultsAreQuotedAroundTheirPlace) {
    std::string arc;
    for (int i = 0; i < 400; ++i) arc += static_cast<char>('a' + i % 26);
    const auto excerpt = [&](size_t at) {
        std::string text = arc;
        text[at] = '!';
        char room[kIriExcerptRoom];
        // The fault is used within the expression that builds text + "/1", so the temporary lives
        // until the excerpt is written.
        write_iri_excerpt(find_iri_fault(text + "/1", false), room);
        return std::pair{std::string(room), text};
    };
    const auto& [early, earlyText] = excerpt(20);
    EXPECT_EQ(early, earlyText.substr(0, 124) + "...");
    const auto& [middle, middleText] = excerpt(200);
    // Each excerpt has 127 characters: 124 + 3 at either end of the arc, 3 + 121 + 3 here, where
    // places 140 to 260 leave 60 characters on each side of the '!'.
    EXPECT_EQ(middle, "..." + middleText.substr(140, 121) + "...");
    const auto& [late, lateText] = excerpt(399);
    EXPECT_EQ(late, "..." + lateText.substr(276));
}

}  // namespace
