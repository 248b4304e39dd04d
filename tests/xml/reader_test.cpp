/*
 * Runs the XML reader over short documents within a decoding call and checks its items, texts,
 * names, errors and positions. The fixture builds the reader, reads the prolog and hands over to
 * the steps of a test, and an error raised in them ends the call and comes back as its number.
 * Steps keep to the reader's order: fetch an item, take its text or attributes, and release the
 * tag once its element is over. Several tests go back to a mark, after which tags, bindings and
 * consumed attributes must be as they were.
 */
#include "xml/reader.h"

#include <gtest/gtest.h>

#include "core/call.h"
#include "support/test_world.h"

namespace qorvun::test {
namespace {

// Arrays with an address of their own, since namespaces are compared by pointer and not by text.
constexpr char kKnownUri[] = "urn:known", kXsi[] = "urn:xsi";

class Reader : public testing::Test {
protected:
    // Runs the steps with the reader at the root's tag; gives the message's number, if they fail.
    template <class Steps>
    std::string read(std::string_view document, Steps steps) {
        // The text is compared, but the address of the constant is returned, so a known namespace
        // in a document ends up with the very pointer that the tests expect.
        const auto find = [](const void*, std::string_view uri) -> const char* {
            return uri == kKnownUri ? kKnownUri : uri == kXsi ? kXsi : nullptr;
        };
        // Steps may call read again while a call is under way, and the inner call must then be
        // marked as nested.
        const int code = run_call(
            world.core(), {.operation = ZEQ_DECODING, .isNested = world.core().in_call()}, [&](World& core) {
                XmlReader reader(core, document, {.knownUris = {find}, .xsiNamespace = kXsi});
                reader.zeqEXDReadProlog();
                steps(reader);
                return 0;
            });
        // The letter before the number is dropped, so "0196S" is what a test compares. An empty
        // string means that the call succeeded.
        return code ? world.message().substr(1, 5) : "";
    }
    std::string place() const { return world.message().substr(world.message().rfind("line")); }

    TestWorld world{{integer()}};
};

// From the tag that is the item to its release.
std::string element_of(XmlReader& reader) {
    // Gives an element as name@namespace(attributes, text and children), for example b@inner(k=1
    // ti@inner()). It calls itself for each child, which releases its own tag, so this tag is the
    // current one again when the child is done.
    ExdTag& tag = reader.tag();
    std::string text =
        std::string(tag.qname.local) + "@" + (tag.qname.namespaceUri ? tag.qname.namespaceUri : "") + "(";
    for (ExdAttribute& attribute : tag.attributes) {
        if (attribute.isConsumed) continue;
        reader.consume(attribute);
        // The value becomes the input for a while. The earlier input has to be put back before the
        // next attribute or the content is read.
        const ExdLexeme earlier = reader.zeqEXDNewInput(attribute);
        text += std::string(attribute.qname.name) + "=" + std::string(reader.take_text()) + " ";
        reader.zeqEXDRestoreInput(earlier);
    }
    // An empty tag has no end tag to wait for. Otherwise the text is taken first, which leaves the
    // reader at the next tag: either the end of this element or the beginning of a child.
    while (!tag.isEmpty) {
        reader.zeqEXDGetLex();
        text += reader.take_text();
        if (reader.item() == XmlItem::EndTag) break;
        text += element_of(reader);
    }
    reader.zeqEXDDeleteTag();
    return text + ")";
}

TEST_F(Reader, TextIsAViewWhereNothingNeedsTreatment) {
    constexpr std::string_view kDocument = "<a>é b\n<b/>x&lt;y\r\nz<!---->1<![CDATA[<]]></a> ";
    EXPECT_EQ("", read(kDocument, [&](XmlReader& reader) {
                  reader.zeqEXDGetLex();
                  // Equal addresses show that the text was not copied. It begins at the fourth
                  // octet of the document.
                  EXPECT_EQ(reader.take_text().data(), &kDocument[3]);
                  EXPECT_EQ(reader.item(), XmlItem::EmptyTag);
                  EXPECT_EQ(reader.tag().text, "<b/>");
                  reader.zeqEXDDeleteTag();
                  std::string runs;
                  while (reader.zeqEXDGetLex() == XmlItem::Text) runs += std::string(reader.run()) + "|";
                  // A reference, a line end and a CDATA section are runs of their own. The two
                  // octets \r\n arrive as one \n, and the comment gives no run but parts z from 1.
                  EXPECT_EQ(runs, "x|<|y|\n|z|1|<|");
                  EXPECT_EQ(reader.end_tag().name, reader.tag().qname.name);
                  // Only the space behind the root's end tag has not been read.
                  EXPECT_EQ(reader.consumed(), kDocument.size() - 1);
                  reader.zeqEXDDeleteTag();
                  EXPECT_EQ(reader.zeqEXDGetLexCollapse(), XmlItem::End);
              }));
}

// The content has a tab and a space, a, a space, two line ends and é with a space. The processing
// instruction does not break up white space, so Replace gives three spaces after a where Collapse
// gives one. Collapse also keeps one space at each end, and a line end written as &#10; is treated
// like any other.
TEST_F(Reader, TextObeysTheWhiteSpaceModes) {
    const std::pair<WsMode, std::string> cases[] = {{WsMode::Preserve, "\t a \n\né "},
                                                    {WsMode::Replace, "  a   é "},
                                                    {WsMode::Collapse, " a é "},
                                                    {WsMode::Remove, "aé"}};
    for (const auto& row : cases) {
        const WsMode mode = row.first;
        EXPECT_EQ("", read("<a>\t a <?p?>&#10;\r\n&#233; </a>", [&](XmlReader& reader) {
                      reader.zeqEXDGetLex();
                      EXPECT_EQ(reader.take_text(mode), row.second);
                      EXPECT_EQ(reader.item(), XmlItem::EndTag);
                  }));
    }
}

TEST_F(Reader, AnErrorComesWhenReadingGetsThere) {
    std::string first;
    // The bad octet is the eighth of the line. The token 12 must still be delivered, since the
    // error is raised only when the second token runs into that octet.
    EXPECT_EQ("0196S", read("<a>12 3\x01</a>", [&](XmlReader& reader) {
                  reader.zeqEXDGetLex();
                  first = reader.take_token();
                  reader.skip_white_space();
                  reader.take_token();
              }));
    EXPECT_EQ(first, "12");
    EXPECT_EQ(place(), "line 1 position 8.");
    EXPECT_EQ("0081S", read("<a><![CDATA[]", element_of));
}

TEST_F(Reader, AnAttributesValueIsASourceOfItsOwn) {
    EXPECT_EQ("", read("<!DOCTYPE a [<!ENTITY e 'z'><!ENTITY n '&#13;&#10;\"'>]>"
                       "<a b='x&#9;y\t&e;&#9;' c=\"1\r\n2&n;&quot;\" d=''><![CDATA[<t]]></a>",
                       [](XmlReader& reader) {
                           reader.zeqEXDGetLex();
                           // This takes the < out of the CDATA section, so the attributes are read
                           // while the content is half used. The t at the end shows that the
                           // reader returned to the same place within the section.
                           reader.take(1);
                           std::string values;
                           for (const ExdAttribute& attribute : reader.tag().attributes) {
                               const ExdLexeme earlier = reader.zeqEXDNewInput(attribute);
                               values += std::string(reader.take_text()) + "|";
                               EXPECT_EQ(reader.item(), XmlItem::End);
                               reader.zeqEXDRestoreInput(earlier);
                           }
                           // A tab written as &#9; stays, while a plain tab becomes a space. The
                           // plain \r\n is one line end and gives one space, but the two
                           // characters that come out of the entity n give a space each.
                           EXPECT_EQ(values, "x\ty z\t|1 2  \"\"||");
                           EXPECT_EQ(reader.take_text(), "t");
                       }));
}

TEST_F(Reader, AValueIsQuotedAgain) {
    EXPECT_EQ(
        "", read("<!DOCTYPE a [<!ENTITY q \"'\">]><a b='&q;&lt;' c='\"' d='\"&q;'/>", [](XmlReader& reader) {
            std::string all;
            for (const ExdAttribute& attribute : reader.tag().attributes) {
                // The buffer has exactly the announced length, so the copy must write as many
                // characters as were counted and return the end.
                std::string copy(zeqEXDSmartGetLength(attribute), 0);
                EXPECT_EQ(zeqEXDSmartCopy(attribute, copy.data()), copy.data() + copy.size());
                all += copy + " ";
            }
            // The first value holds an apostrophe only and is put in double quotes. The second
            // holds a double quote and gets apostrophes. The third holds both, so it gets
            // apostrophes and its own becomes &apos;. A < is escaped in any case.
            EXPECT_EQ(all, "\"'&lt;\" '\"' '\"&apos;' ");
        }));
}

TEST_F(Reader, NamespacesAreComparedByAddress) {
    EXPECT_EQ("", read("<a xmlns='urn:known' xmlns:p='u' xmlns:q='v'>p:x y&#x3A;<b xmlns:p='v' xmlns:y='w'/>"
                       "é p:z<b xmlns:p='v' q:c='' c=''/></a>",
                       [&](XmlReader& reader) {
                           const char* const u = reader.binding_of("p")->uri;
                           EXPECT_EQ(reader.tag().qname.namespaceUri, kKnownUri);
                           reader.zeqEXDGetLex();
                           const ExdQName name = reader.zeqEXDReadName();
                           EXPECT_EQ(name.local, "x");
                           EXPECT_EQ(name.namespaceUri, u);
                           reader.skip_white_space();
                           EXPECT_THROW(reader.zeqEXDReadName(), Raised);  // y is bound behind the name only
                           // Reading the name ran up to the tag b, which is now the item and has
                           // to be released before the content goes on.
                           reader.zeqEXDDeleteTag();

                           reader.zeqEXDGetLex();
                           // A name in content without a prefix takes the default namespace,
                           // unlike the attribute c further down.
                           EXPECT_EQ(reader.zeqEXDReadName().namespaceUri, kKnownUri);
                           reader.skip_white_space();
                           // The tag directly behind p:z binds p to v, but the name stands before
                           // it and keeps the outer u.
                           EXPECT_EQ(reader.zeqEXDReadName().namespaceUri, u);
                           const ExdTag& tag = reader.tag();
                           // The prefixes q and p are bound to v by two declarations in different
                           // tags, and both lead to one address.
                           EXPECT_EQ(tag.attributes[0].qname.namespaceUri, reader.binding_of("p")->uri);
                           EXPECT_EQ(tag.attributes[1].qname.namespaceUri, nullptr);
                           const auto prefixes = [&](const ExdNamespace* outer) {
                               std::string all;
                               for (const ExdNamespace* binding : reader.bindings_inside(outer))
                                   all += std::string(binding->prefix) + ",";
                               return all;
                           };
                           // Without a limit the list goes out to the root. The prefix p is bound
                           // twice and listed once, at its inner place, as the outer binding is
                           // hidden. With the outer bindings of b as the limit, only what b
                           // declares is left.
                           EXPECT_EQ(prefixes(nullptr), ",q,p,");
                           EXPECT_EQ(prefixes(tag.outer_bindings()), "p,");
                           // The error caught above is still noted in the call, which is expected
                           // to succeed.
                           world.core().mode.firstError = 0;
                       }));
}

TEST_F(Reader, ReleasingATagLooksAtItsAttributes) {
    // A plain attribute left over is an error unless the flag or Ignored lets it pass. The flag
    // does not excuse i:nil, while an unknown name in that namespace passes even when leftovers
    // are refused. In the last row i:type and j:type are one name by their namespace, and such a
    // pair fails even when leftovers are ignored.
    const std::tuple<std::string, Leftovers, uint64_t, std::string> cases[] = {
        {"b=''", Leftovers::Refused, 0, "0229S"},
        {"b=''", Leftovers::Refused, 0x10000, ""},
        {"b='' i:nil=''", Leftovers::Ignored, 0, ""},
        {"i:nil=''", Leftovers::Refused, 0x10000, "0251S"},
        {"i:other=''", Leftovers::Refused, 0, ""},
        {"i:type='' xmlns:j='urn:xsi' j:type=''", Leftovers::Ignored, 0, "0218S"},
    };
    for (const auto& row : cases) {
        world->decodingFlags = std::get<2>(row);
        EXPECT_EQ(read("<a xmlns:i='urn:xsi' " + std::get<0>(row) + "/>",
                       [&](XmlReader& reader) { reader.zeqEXDDeleteTag(std::get<1>(row)); }),
                  std::get<3>(row))
            << std::get<0>(row);
    }
}

TEST_F(Reader, SkipsAndCopiesWholeElements) {
    // The space in the closing </a > added to each document tells the true end from a </a> that
    // comes out of the content or an entity.
    const std::string start =
        "<!DOCTYPE a [<!ENTITY e 'z'><!ENTITY q \"'&#34;&e;\"><!ENTITY t '<b>&e;</b>'>"
        "<!ENTITY open '<b>'><!ENTITY close '</a>'>]><a>";
    struct Case {
        std::string content;
        std::string copy;  // or the error; empty: the content itself
        std::string skipping = "";
    };
    // In the second row </other> closes an a without complaint, so nesting is followed by depth
    // and names are not compared. In the fourth the entity q gives '"z, and only the quote that
    // surrounds the value is escaped: &apos; in one attribute, &quot; in the other.
    const Case cases[] = {
        {"", ""},
        {"<?p x?\?><!-- < --><![CDATA[</a>]]]><a b='/>' c=\"'\"><p:a/></other>a&lt;b&#x41;\r\n", ""},
        {"a&e;b&t;", "azb<b>z</b>"},
        {"<b c='&q;' d=\"&q;\"/>&q;", "<b c='&apos;\"z' d=\"'&quot;z\"/>'\"z"},
        {"&unknown;", "0191S"},
        {"<!--\x01-->", "0196S"},
        {"&open;</b>", "0201S", "ended early"},
        {"&close;", "0201S"},
        {"a & b<c/>;", "0192S", "0192S"},
        {"&#xg;", "0189S", "0189S"},
        {"&#0;", "0190S", "0190S"},
        {"<b c='<'/>", "0187E", "0187E"},
        {"<b/ >", "0167E", "0167E"},
        {"<!x>", "0167E", "0167E"},
        {"<!-- -- -->", "0170E", "0170E"},
        {"<![cdata[]]>", "0195S", "0195S"},
        {"<b>", "0081S", "0081S"},
    };
    for (const Case& row : cases) {
        const std::string document = start + row.content + "</a >";
        std::string result;
        const auto note_end = [&](XmlReader& reader) {
            if (reader.item() != XmlItem::EndTag || reader.end_tag().text != "</a >") result = "ended early";
        };
        std::string error = read(document, [&](XmlReader& reader) {
            const std::string_view copy = reader.zeqEXDGetElement();
            // Content without entities is handed out as a view of the document itself. With them
            // it has to be put together elsewhere.
            EXPECT_EQ(copy.data() == &document[start.size()], row.copy.empty());
            result = copy;
            note_end(reader);
        });
        EXPECT_EQ(error + result, row.copy.empty() ? row.content : row.copy);
        result = "";
        // Skipping does not expand entities, so an unknown one passes. It also means that
        // &open;</b> ends too soon: the b hidden in the entity is not seen, and </b> counts as the
        // end of a.
        error = read(document, [&](XmlReader& reader) {
            reader.zeqEXDSkipType();
            note_end(reader);
        });
        EXPECT_EQ(error + result, row.skipping) << row.content;
    }
}

TEST_F(Reader, AMarkBringsBackTagsThatWereReleased) {
    std::string sibling = "<p:c";
    for (int i = 0; i < 40; ++i)
        sibling +=
            " xmlns:p" + std::to_string(i) + "='u" + std::to_string(i) + "' p" + std::to_string(i) + ":k=''";
    // The reference &#38; is resolved when the entity is declared and leaves &#49;, which becomes
    // 1 when the attribute is read. Hence k=1 below.
    EXPECT_EQ("", read("<!DOCTYPE a [<!ENTITY e '<p:b xmlns:p=\"inner\" k=\"&#38;#49;\">t<p:i/></p:b>'>]>"
                       "<a xmlns:p='outer' j='2'>&e;" +
                           sibling + "/></a>",
                       [&](XmlReader& reader) {
                           reader.zeqEXDGetLex();
                           {
                               ExdRescanPoint atB(reader);
                               const Savepoint savepoint(world.core());
                               // Each round reads b and its sibling and even releases the root,
                               // then goes back to b, so all these tags and their bindings must
                               // return three times.
                               for (int time = 0; time < 3; ++time) {
                                   EXPECT_EQ(reader.item(), XmlItem::StartTag);
                                   EXPECT_EQ(element_of(reader), "b@inner(k=1 ti@inner())");
                                   {
                                       ExdRescanPoint behindB(reader);
                                       reader.zeqEXDGetLex();
                                       EXPECT_EQ(element_of(reader).substr(0, 14), "c@outer(p0:k= ");
                                       // With c released, the current tag is the root, and this
                                       // consumes its attribute j. The check after going back
                                       // expects it to be unconsumed again.
                                       reader.consume(reader.tag().attributes[0]);
                                       reader.zeqEXDGetLex();
                                       reader.zeqEXDDeleteTag();
                                   }
                                   // Memory taken since the savepoint is given back first, and the
                                   // mark then restores the reader. The inner mark has already
                                   // ended with its block.
                                   savepoint.rollback();
                                   atB.zeqEXDLexRescan();
                                   EXPECT_FALSE(reader.tag().parent->attributes[0].isConsumed);
                                   EXPECT_EQ(reader.binding_of("p0"), nullptr);
                               }
                           }
                           element_of(reader);
                           reader.zeqEXDGetLex();
                           EXPECT_STREQ(reader.tag().qname.namespaceUri, "outer");
                       }));
}

TEST_F(Reader, AMarkInAnAttributeOrBeforeAFailedTagHolds) {
    EXPECT_EQ("", read("<a l='1 &#233;x'><b xmlns:p='u' =></a>", [&](XmlReader& reader) {
                  // A faulty tag is met on purpose below, and the call must still end without a
                  // message.
                  world.core().mode.errorRoutine = raise_quietly;
                  ExdRescanPoint atA(reader);
                  reader.zeqEXDNewInput(reader.tag().attributes[0]);
                  // Past "1 " the reader stands right before the reference, so the mark has to
                  // hold a place where é is still to be decoded.
                  reader.take(2);
                  {
                      ExdRescanPoint atReference(reader);
                      for (int time = 0; time < 2; ++time, atReference.zeqEXDLexRescan())
                          EXPECT_EQ(reader.take_token(), "éx");
                  }
                  // No earlier input is put back by hand here: the mark also leads from the
                  // attribute's value back to the document.
                  atA.zeqEXDLexRescan();
                  // The tag fails at the lone = after its declaration of p was read. Going back
                  // must drop that binding and the half-read tag.
                  EXPECT_THROW(reader.zeqEXDGetLex(), Raised);
                  atA.zeqEXDLexRescan();
                  EXPECT_EQ(reader.binding_of("p"), nullptr);
                  EXPECT_EQ(reader.tag().qname.name, "a");
              }));
}

TEST_F(Reader, RewindingIsCharged) {
    const std::string document = "<a>" + std::string(100000, '1') + "</a>";
    int trials = 0;
    // The loop has no exit of its own, so it ends only when the reader refuses to go back once
    // more.
    const auto try_for_ever = [&](XmlReader& reader) {
        ExdRescanPoint start(reader);
        for (trials = 0;; ++trials) {
            reader.zeqEXDGetLex();
            start.zeqEXDLexRescan();
        }
    };
    EXPECT_EQ(read(document, try_for_ever), "0197S");
    // Each trial costs the 100000 octets it goes back over. The fixed allowance of 16777216 pays
    // for 167 of them and the document itself for 100 more, so 267 succeed.
    EXPECT_EQ(trials, (16 << 20) / 100000 + 100);

    // A nested decoding draws on the same counter, and earns nothing.
    read(document, [&](XmlReader& outer) {
        // This uses up the fixed allowance in advance, which leaves the inner reader the 100
        // trials earned by the outer document.
        outer.charge(16 << 20);
        EXPECT_EQ(read(document, try_for_ever), "0197S");
    });
    EXPECT_EQ(trials, 100);

    // Each value of a long run pays for its own trial only.
    EXPECT_EQ("", read(document, [](XmlReader& reader) {
                  // There are 100000 trials here, each going back over one character. Charged with
                  // the whole run each time, they would use up the allowance after a few hundred.
                  for (reader.zeqEXDGetLex(); reader.item() == XmlItem::Text; reader.take(1)) {
                      ExdRescanPoint start(reader);
                      reader.take(1);
                      start.zeqEXDLexRescan();
                  }
              }));
}

TEST_F(Reader, PositionsAreRightInAnyOrder) {
    constexpr std::string_view kDocument = "<a>ab\r\n\rc\n\nde\r\nf</a>";
    std::vector<std::pair<uint32_t, uint32_t>> expected = {{1, 1}};
    for (size_t i = 0; i < kDocument.size(); ++i) {
        const auto [line, column] = expected.back();
        const bool ends = kDocument[i] == '\r' || kDocument[i] == '\n';
        expected.push_back(!ends ? std::pair(line, column + 1)
                                 : std::pair(line + (kDocument.substr(i - 1, 2) != "\r\n"), 1u));
    }
    read(kDocument, [&](XmlReader& reader) {
        for (size_t first = 0; first < expected.size(); ++first) {
            for (size_t second = 0; second < expected.size(); ++second) {
                // The result is dropped: this call only moves the reader's last place, so that
                // each offset is asked for after every other one, forwards and backwards.
                reader.position_of(kDocument.data() + first);
                const TextPosition found = reader.position_of(kDocument.data() + second);
                ASSERT_EQ(std::pair(found.line, found.column), expected[second])
                    << first << " then " << second;
            }
        }
    });
}

}  // namespace
}  // namespace qorvun::test
