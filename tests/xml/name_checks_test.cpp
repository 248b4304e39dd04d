/*
 * Checks the tests for XML names and for URIs against tables of right and wrong texts. A name
 * gives no row when it is right and otherwise the row of its message, so the tables also fix which
 * fault is told. A sweep over the code points up to FFFF counts the characters that may begin or
 * continue a name.
 */
#include "xml/name_checks.h"

#include <gtest/gtest.h>

#include "model/utf8.h"

namespace qorvun {
namespace {

TEST(XmlNames, EachFaultHasItsRow) {
    const std::pair<std::string_view, std::optional<Row>> cases[] = {
        {"_a.b-1:c", {}},
        {"é", {}},
        {"a·", {}},
        {"·", Row::XmlBadNameCharacter},
        {"aĲ", Row::XmlBadNameCharacter},
        {"", Row::XmlBadNameCharacter},
        {"1a", Row::XmlBadNameCharacter},
        {"a:1", Row::XmlBadNameCharacter},
        {"a b", Row::XmlBadNameCharacter},
        {"a\U00020000", Row::XmlBadNameCharacter},
        {"a\xC1\xA1", Row::XmlBadNameCharacter},
        {"a\x80", Row::XmlNameStrayContinuation},
        {"a\xE4\xB8", Row::XmlNameUnfinishedUtf8},
        {"\xC3z", Row::XmlNameUnfinishedUtf8},
        {"a:", Row::XmlLocalPartMissing},
        {":a", Row::XmlPrefixMissing},
        {"a:b:c", Row::XmlColonInLocalPart},
    };
    for (const auto& [name, row] : cases) EXPECT_EQ(zeqEXDCheckName(name), row) << name;
    // The same name is right in the default form, where one colon may part prefix and local name.
    EXPECT_EQ(zeqEXDCheckName("a:b", NameForm::NoColon), Row::XmlBadNameCharacter);
}

TEST(XmlNames, ClassesAreThoseOfTheFourthEdition) {
    unsigned beginning = 0, continuing = 0;
    for (uint32_t code = 0; code <= 0xFFFF; ++code) {
        uint8_t name[8] = {'a'};
        // The whole text has the character behind an a, and without its first octet the character
        // must begin the name itself.
        const std::string_view text(reinterpret_cast<char*>(name), 1 + intToUTF8Char(name + 1, code));
        beginning += !zeqEXDCheckName(text.substr(1));
        continuing += !zeqEXDCheckName(text);
    }
    // All but the colon.
    EXPECT_EQ(beginning, 34515u);
    EXPECT_EQ(continuing, 35121u);
}

TEST(XmlUris, AreCheckedByTheirSyntax) {
    // A colon behind a slash or a question mark ends no scheme, so a/b:c and ?a: pass while 1a:b
    // fails.
    for (const char* uri : {"", "u", "urn:x", "a/b:c", "?a:", "x+y.1://h/p?q=1&r#f", "%4a%B0"})
        EXPECT_TRUE(zeqEXValidateAnyUri(uri)) << uri;
    for (const char* uri : {":x", "1a:b", "a_:b", "a:", "a%4", "%4g", "a#b#", "a b", "é", "a[1]"})
        EXPECT_FALSE(zeqEXValidateAnyUri(uri)) << uri;
}

}  // namespace
}  // namespace qorvun
