// The gate for stored texts, and the places at which the XML rules send them through it.
#include "xml/stored_xml.h"

#include "codec/text_checks.h"
#include "core/call.h"
#include "exer/documents.h"
#include "support/xer_link.h"

namespace qorvun::test {
namespace {

// The text that would be copied, and the names of its outermost elements.
std::string judged(std::string_view stored) {
    TestWorld world({integer()});
    // The verdict is set before the call, so a text that fails the check below still reads as
    // "refused".
    std::string verdict = "refused";
    run_call(world.core(), {.operation = ZEQ_ENCODING}, [&](World& core) {
        const StoredXml xml(core, as_octets(stored));
        if (!xml.is_balanced()) return 0;
        verdict = xml.text();
        // Outermost elements a and p:c add "|a|p:c"; a text without elements gets nothing added.
        for (const std::string_view name : xml.element_names()) verdict += "|" + std::string(name);
        return 0;
    });
    return verdict;
}

TEST(StoredXml, PassesWhenItIsBalanced) {
    // The text itself must come back unchanged. Tags inside comments, instructions, CDATA sections
    // and quoted values do not count, so the </v> in the fourth text closes nothing. The last text
    // is 100,000 levels deep, which a check that recursed once per level might not survive.
    const std::pair<std::string, std::string> passing[] = {
        {"a>\x02", ""},
        {" t<a>x<b/>y</a\n>u<p:c k = '/>\"' l=\">\" />", "|a|p:c"},
        {"<a><!-- <![CDATA[ --></a><b/><a><!-- ]]> --></a>", "|a|b|a"},
        {"<?p </v> ?><?xml-p?><?x?><![CDATA[</v><![CDATA[]]]><!----><!--></v>-->", ""},
        {repeated("<a><b>", 50'000) + repeated("</b></a>", 50'000), "|a"},
    };
    // EXPECT_TRUE and the cut to 80 characters keep a failure from printing the last text, which
    // has 50,000 * 6 + 50,000 * 8 = 700,000 characters.
    for (const auto& [text, names] : passing) EXPECT_TRUE(judged(text) == text + names) << text.substr(0, 80);

    // Equal numbers of start and end tags are not enough: "</v><v>" has one of each and would
    // close the element around it. "<!-->" fails because the hyphens that open a comment cannot
    // also close it.
    for (const char* const text : {"</v><v>",
                                   "<a></v><v></a>",
                                   "<a><b></a></b>",
                                   "<a></ab>",
                                   "<a>",
                                   "<a",
                                   "<",
                                   "<a k='>",
                                   "<a k='<'/>",
                                   "<!--",
                                   "<!-->",
                                   "<!-- -- -->",
                                   "<?>",
                                   "<? ?>",
                                   "<![CDATA[]]",
                                   "<![IGNORE[]]>",
                                   "<!ELEMENT a ANY>",
                                   "<></>",
                                   "< a/>",
                                   "<a k/>",
                                   "<a k=1/>",
                                   "<a '>'/>",
                                   "<a k=''l=''/>",
                                   "<a></a k=''>",
                                   "<a\"/>\"/>",
                                   "<a><?xml version='1.0'?></a>",
                                   "<a><?xml?></a>",
                                   "<?xml?><a/>",
                                   "<?XML p?><a/>",
                                   "<a/><!DOCTYPE a>"})
        EXPECT_EQ(judged(text), "refused") << text;
}

TEST(StoredXml, LosesItsProlog) {
    // What precedes the last prolog item goes with it, while a comment behind it stays. Quoted "["
    // and ">" do not end a DOCTYPE. One with an internal subset is refused rather than cut, since
    // &e; would lose its declaration.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {" <?xml version=\"1.0\"?>\n <T>5</T>\n", "<T>5</T>\n|T"},
        {"\xEF\xBB\xBF<?xml version='1.0'?><T/>", "<T/>|T"},
        {"<!DOCTYPE T SYSTEM \"[>\">\n<?xml-stylesheet href=\"s\"?>\n<T/>", "<T/>|T"},
        {"<!--c--><!DOCTYPE T><!--d--><T/>", "<!--d--><T/>|T"},
        {" <!--c--><?xml-stylesheets ?><T/>", " <!--c--><?xml-stylesheets ?><T/>|T"},
        {"<!DOCTYPE T [<!ENTITY e '5'>]><T>&e;</T>", "refused"},
        {"<!DOCTYPE T SYSTEM '><T/>", "refused"},
        {"<?xml version", "refused"},
    };
    for (const auto& [stored, expected] : cases) EXPECT_EQ(judged(stored), expected);
}

const Type kNumber = integer().named("N");

// The document, or the number of the message.
std::string sent(uint32_t rules, const Type& v, const std::string& stored, uint32_t flags = 0) {
    // The value sent has no admin, so an <admin/> in the document could come only from the stored
    // text.
    const Type record = sequence("R", {{"v", v}, {"admin", boolean(), optional}});
    TestWorld world({record, kNumber}, {.links = {Exer{}, link_xer}});
    world.use(rules);
    world->encodingFlags |= _XML_DECLARATION | COMPACT_XER_ENCODING | flags;
    const std::string document = world.encode(record, "{v " + octets_of(stored) + "}");
    // The number of a message is the five characters behind its first one, such as 0037E.
    return world.code() ? document.substr(1, 5) : document;
}

// Put between <v> and </v>, the first text would give a well-formed R with two v elements and an
// admin that the value never had.
TEST(StoredXml, CannotCloseTheElementAroundIt) {
    // The second passes for one element where tags are only counted.
    for (const std::string text : {"<N></N></v><admin/><v><N></N>", "<N><a></v><v></a></N>"}) {
        // The cut drops the quote before the digits and what follows them; the 21 characters of
        // the second text give 42 digits.
        const std::string inDigits = "<R><v>" + octets_of(text).substr(1, 2 * text.size()) + "</v></R>";
        for (const uint32_t rules : {ZEQ_XER, ZEQ_CXER, ZEQ_EXER}) {
            for (const Type& type : {open_type(), any(), fixed_open_type(kNumber)}) {
                // With ZEQ_CHECK_STORED_XML a refused text is written as hexadecimal digits
                // instead, except under ZEQ_CXER and for a fixed open type, where the message
                // remains.
                const bool hasDigits = rules != ZEQ_CXER && !is_fixed_open_type(type.spec().kind);
                EXPECT_EQ(sent(rules, type, text), "0037E");
                EXPECT_EQ(sent(rules, type, text, ZEQ_CHECK_STORED_XML), hasDigits ? inDigits : "0037E");
            }
        }
        // With this type flag the message remains even where the plain any() in the loop above
        // falls back to digits.
        EXPECT_EQ(sent(ZEQ_XER, any().flags(ZEQ_TYPE_REFERS_TO_INPUT), text, ZEQ_CHECK_STORED_XML), "0037E");
        EXPECT_EQ(sent(ZEQ_CXER, containing(kNumber), text), "0037E");
    }
}

TEST(StoredXml, ADocumentStandsInAnotherWithoutItsProlog) {
    const std::string stored =
        "<?xml version=\"1.0\"?>\n<!DOCTYPE N SYSTEM \"n\">\n<?xml-stylesheet href=\"s\"?>\n<N>5</N>";
    for (const uint32_t rules : {ZEQ_XER, ZEQ_CXER, ZEQ_EXER})
        EXPECT_EQ(sent(rules, open_type(), stored), "<R><v><N>5</N></v></R>");
    // The check flag changes nothing for a text that passes: it is still written as XML, not as
    // digits.
    EXPECT_EQ(sent(ZEQ_EXER, open_type(), stored, ZEQ_CHECK_STORED_XML), "<R><v><N>5</N></v></R>");
    EXPECT_EQ(sent(ZEQ_CXER, containing(kNumber), stored), "<R><v><N>5</N></v></R>");
}

TEST(StoredXml, BringsNoSiblingWhereNoTagsStandAroundIt) {
    // Inside the tags of v both elements are harmless content. Without those tags they would stand
    // directly in R, where <admin/> would read as its second component.
    const std::string two = "<v>5</v><admin/>";
    EXPECT_EQ(sent(ZEQ_EXER, open_type(), two), "<R><v>" + two + "</v></R>");
    for (const Type& type : {open_type().untagged(), any().untagged(), fixed_open_type(kNumber)})
        EXPECT_EQ(sent(ZEQ_EXER, type, two), "0037E");
}

}  // namespace
}  // namespace qorvun::test
