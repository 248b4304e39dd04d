/*
 * Feeds documents to zeqSAXParse and compares the recorded events, messages, positions and
 * resource use with what is expected. The `Sax` fixture ties a TestWorld to a SaxRecorder;
 * `events` parses a document in pieces and as a whole, and `refusal` shortens the resulting
 * message to code, argument and place. Flags, handlers and world settings persist within a test,
 * so the order of its parses matters. The later tests strain the reader with inner calls, changing
 * memory pools, deep nesting, large counts and limits on work and memory.
 */
#include <gtest/gtest.h>

#include <csetjmp>

#include "core/call.h"
#include "support/test_world.h"
#include "xml/reader_memory.h"
#include "xml/sax_recorder.h"

namespace qorvun::test {
namespace {

using namespace std::literals;

std::string repeated(size_t count, std::string_view text) {
    std::string all;
    while (count--) all += text;
    return all;
}

// One world and one recorder per test. `refusal` builds on `events`, which builds on the recorder,
// and all three leave `sax.code` and the world's message for the test to look at.
class Sax : public testing::Test {
protected:
    // The same whole and octet by octet.
    std::string events(std::string_view document) {
        // The whole parse comes last, so `sax.code` and the message seen afterwards are its own.
        // An `onEvent` handler sees each document twice.
        const std::string inPieces = sax.parse(document, {1});
        const std::string whole = sax.parse(document);
        EXPECT_EQ(inPieces, whole);
        return whole;
    }
    // "0153E 'b' 1:6"
    std::string refusal(std::string_view document) {
        // The declarators are evaluated in order, so the message is read after the parses.
        const std::string all = events(document), message = world.message();
        unsigned line = 0, column = 0;
        const size_t end = message.rfind("; check PDU");
        // A parse that succeeds, or whose message names no place, gives its events instead. Tables
        // of cases can therefore mix accepted and refused documents.
        if (!sax.code || end == message.npos) return all;
        sscanf(&message[end], "; check PDU at line %u position %u", &line, &column);
        // The argument is the last {...} or '...' directly before "; check PDU". The search for
        // the opening quote starts at `end - 2`, just before the closing one, so an empty argument
        // '' is found too.
        const size_t argument = message[end - 1] == '}'    ? message.rfind('{', end)
                                : message[end - 1] == '\'' ? message.rfind('\'', end - 2)
                                                           : end;
        return message.substr(1, 5) +
               (argument == end ? "" : " " + message.substr(argument, end - argument)) + " " +
               std::to_string(line) + ":" + std::to_string(column);
    }

    // Declared before the recorder, which keeps a pointer to it, and so destroyed after it.
    TestWorld world{{integer()}};
    SaxRecorder sax{world};
};

constexpr std::string_view kRich =
    "\xEF\xBB\xBF <?xml version = '1.0' encoding = \"utf-8\" standalone = 'yes' ?>\r\n"
    "<!DOCTYPE r PUBLIC 'pub' \"sys\" [\r\n"
    " <!ELEMENT r ANY><!ATTLIST r b CDATA \">\"><!-- in --><?sub set?>\n"
    " <!NOTATION n PUBLIC 'np'><!NOTATION m SYSTEM 'ms'>\n"
    " <!ENTITY u SYSTEM 'us' NDATA n><!ENTITY x PUBLIC 'xp' 'xs'>\n"
    " <!ENTITY q 'old'><!ENTITY q \"'&#x20AC;\"><!ENTITY e '<i k=\"&q;\"/>a\r\nb&#13;&q;'>\n"
    "]><!--c-->\n"
    "<r p:a='1&lt;\t&q;&#9;' xmlns:p='urn:p?a&amp;b' xmlns='urn:d' xml:lang=\"é\">"
    "é€𝄞\r\n\r&#13;&amp;&e;&x;<![CDATA[<&]x]]\r\n]]]><?p  d?d?\?>"
    "<p:s xmlns=''><t /></p:s ><!-- - -->]]></r>";

// Mappings come before their start tag in the order of declaration and end in reverse. Attributes
// come last first: xml:lang stands before p:a. A line end written as CR LF or CR arrives as one
// LF, while &#13; stays a CR. "ns(,-)" is the default namespace being undone by xmlns=''.
constexpr std::string_view kRichEvents =
    "xml(1.0,utf-8,1) doctype(r,sys,pub,[) !' in ' ?sub'set' notation(n,-,np) notation(m,ms,-) "
    "unparsed(u,us,-,n) /doctype(r) !'c' ns(p,urn:p?a&b) ns(,urn:d) "
    "<{urn:d}r xml:{http://www.w3.org/XML/1998/namespace}lang='é' p:{urn:p?a&b}a='1<\t'€\t'> "
    "'é€𝄞\n\n\r&' &e <{urn:d}i k=''€'> </{urn:d}i> 'a\nb\r' &q ''€' q; e; external(x,xs,xp) "
    "[ '<&]x]]\n]' ] ?p'd?d?' ns(,-) <p:{urn:p?a&b}s> <t> </t> </p:{urn:p?a&b}s> /ns() !' - ' ']]>' "
    "</{urn:d}r> /ns() /ns(p)";

TEST_F(Sax, ARichDocumentGivesTheSameEventsHoweverItIsCut) {
    sax.flags = SAX_EXTERNAL_ENTITIES;
    EXPECT_EQ(events(kRich), kRichEvents);
    for (size_t cut = 0; cut < kRich.size(); ++cut) {
        // A cut at each octet, followed by an empty piece, which must not be taken for the end of
        // the input.
        ASSERT_EQ(sax.parse(kRich, {cut, 0, 1000}), kRichEvents) << cut;
        // Equal pieces of each size, up to the whole document at once.
        ASSERT_EQ(sax.parse(kRich, {cut + 1}), kRichEvents) << cut;
    }
}

TEST_F(Sax, AReferenceCanNameTheLastCharacter) {
    // 1114111 is 0x10FFFF, which takes the four octets F4 8F BF BF in UTF-8. One more, &#x110000,
    // is refused in the table of faults below.
    EXPECT_EQ(events("<a b='&#1114111;'>&#x10FFFF;</a>"), "<a b='\xF4\x8F\xBF\xBF'> '\xF4\x8F\xBF\xBF' </a>");
}

TEST_F(Sax, EveryProperPrefixIsRefused) {
    sax.flags = SAX_EXTERNAL_ENTITIES;
    for (size_t size = 0; size < kRich.size(); ++size) {
        const std::string_view prefix = kRich.substr(0, size);
        // Within the CDATA section a prefix that ends in "]" could be the beginning of "]]>", and
        // is refused with another code than the other prefixes.
        const bool mayEndCdata =
            prefix.ends_with(']') && size > kRich.find("CDATA[") && size < kRich.find("<?p ");
        ASSERT_EQ(refusal(prefix).substr(0, 5), mayEndCdata ? "0194S" : "0081S") << prefix;
    }
    EXPECT_EQ(sax.closings, 0);
}

TEST_F(Sax, LackOfMemoryGives8) {
    // The long entity value and the 40 bindings and attributes make the reader ask for memory in
    // many places.
    std::string document = "<!DOCTYPE a [<!ENTITY e '" + repeated(5000, "x") + "'>]><a v='&e;'";
    for (int i = 0; i < 40; ++i)
        document +=
            " xmlns:p" + std::to_string(i) + "='u:" + std::to_string(i) + "' b" + std::to_string(i) + "=''";
    document += "/>";
    uint64_t k = 0;
    do {
        // Fails the first allocation, then the second and so on, until a run ends with something
        // other than 8. That must be success, and not before more than nine runs have failed.
        world.fail_allocation(++k);
        sax.parse(document, {100});
        world.fail_allocation(0);
    } while (sax.code == 8);
    EXPECT_EQ(sax.code, 0);
    EXPECT_GT(k, 10u);
}

TEST_F(Sax, EachFaultHasItsMessageAndPlace) {
    const auto dtd = [](std::string subset, std::string root) {
        return "<!DOCTYPE a [" + subset + "]>\n" + root;
    };
    const std::pair<std::string, std::string_view> cases[] = {
        {"<a>\r\n\r<b></c>", "0153E 'c' 3:6"},
        {"<a></a:>", "0209S 'a:' 1:6"},
        {"<a><b>", "0081S 1:6"},
        {"</a>", "0150E 1:4"},
        {"x", "0202S 1:1"},
        {"\xEF\xBB<a/>", "0202S 1:3"},
        // characters and references
        {"<a>ok\x01", "0196S {0,0,0,1} 1:6"},
        {"<a>\xF8", "0196S {0,0,0,248} 1:4"},
        {"<a>&#1;", "0196S {0,0,0,1} 1:7"},
        {"<a b='\0'/>"s, "0196S {0,0,0,0} 1:7"},
        {"<a b='&#8;'/>", "0196S {0,0,0,8} 1:10"},
        {"<a>é\x80", "0120S 1:6"},
        {"<a>\xE2\x82<", "0120S 1:6"},
        {"<a>x\xC0\xBC", "0120S 1:6"},
        {"<a>\xC3&#xA9;", "0120S 1:5"},
        {dtd("<!ENTITY e '\xC3'>", "<a>&e;\xA9"), "0120S 1:26"},
        {"<a>&#x1g;", "0189S 'g' 1:8"},
        {"<a b='&#1a;'/>", "0189S 'a' 1:10"},
        {"<a>&#;", "0190S 1:6"},
        {"<a>&#x110000", "0190S 1:12"},
        {dtd("<!ENTITY e '&#0;'>", ""), "0190S 1:29"},
        {"<a>&e;", "0191S 'e' 1:5"},
        {"<a b='&1;'/>", "0206S '1' 1:8"},
        {"<a>&;", "0192S 1:5"},
        {"<a>x & y;", "0192S 1:7"},
        {"<a b='&#1'/>", "0192S 1:10"},
        // tags
        {"<a/ >", "0167E 1:4"},
        {"<a></a b>", "0167E 1:8"},
        {"<a><!DOCTYPE", "0167E 1:6"},
        {"<![CDATA[", "0167E 1:3"},
        {"<a><!-x", "0170E 1:7"},
        {"<a><!-- -- -->", "0170E 1:11"},
        {"<a><![CDATA ", "0195S 1:12"},
        {"< a>", "0248S 1:1"},
        {"<1/>", "0206S '1' 1:2"},
        {"<a é·='' ·=''/>", "0206S '·' 1:12"},
        {"<a b=''c=''/>", "0187E 1:8"},
        {"<a b=c/>", "0187E 1:6"},
        {"<a b='<'/>", "0187E 1:7"},
        {"<a b/>", "0188E 1:5"},
        {"<a b='' c=''\n b=''>", "0218S 'b' 2:2"},
        {"<?p+?><a/>", "0279S 1:4"},
        // namespaces
        {"<p:a/>", "0193S 'p:a' 1:2"},
        {"<a><b xmlns:p='u'/><b p:c=''/>", "0193S 'p:c' 1:23"},
        {"<a xmlns:p='u' xmlns:p='u'/>", "0212S 'p' 1:22"},
        {"<a xmlns='u' xmlns=''/>", "0213S 1:21"},
        {"<a xmlns:p:q='u'/>", "0211S 'xmlns:p:q' 1:4"},
        {"<a xmlns:p=''/>", "0231S '' 1:13"},
        {"<a xmlns='a b'/>", "0231S 'a b' 1:11"},
        {"<a xmlns:xml='1'/>", "0253S '1' 1:15"},
        {"<a xmlns:p='http://www.w3.org/XML/1998/namespace'/>", "0253S 'p' 1:10"},
        // the prolog
        {"<?xml encoding='UTF-8' version='1.0'?>", "0282S 1:7"},
        {"<?xml version='1.0' standalone='no\"?>", "0282S 1:35"},
        {"<?xml version=''?>", "0282S 1:16"},
        {"<?xml version='1.0' encoding='UTF-16'?>", "0333E 'UTF-16' 1:31"},
        {"<!DOCTYPE a SYSTEM>", "0203S 1:19"},
        {"<!DOCTYPEa>", "0203S 1:10"},
        {dtd("<!NOTATION n SYSTEM ''>x", ""), "0203S 1:37"},
        {"<!DOCTYPE a><!DOCTYPE a>", "0204S 1:15"},
        {dtd("<!NOTATION n SYSTEM '' ''>", ""), "0205S 1:37"},
        {dtd("%p;", ""), "0198S 1:14"},
        {dtd("<!ENTITY % p ''>", ""), "0198S 1:23"},
        {dtd("<!ENTITY e SYSTEM 's'>", ""), "0198S 1:30"},
        {dtd("<!ENTITY e''>", ""), "0200S 'e' 1:23"},
        {dtd("<!ENTITY e '\n' x>", ""), "0200S 'e' 1:23"},
        {dtd("<!ENTITY p:e ''>", ""), "0206S 'p:e' 1:23"},
        // entities, whose lines count where they are declared
        {dtd("<!ENTITY e '&e;'>", "<a>&e;"), "0197S 1:28"},
        {dtd("<!ENTITY e '\n<b></c>'>", "<a>&e;"), "0153E 'c' 2:6"},
        {dtd("<!ENTITY e '<b>'>", "<a>&e;</b>"), "0201S 1:28"},
        {dtd("<!ENTITY e '</a>'>", "<a>&e;"), "0201S 1:27"},
        {dtd("<!ENTITY e '<b'>", "<a>&e;/>"), "0201S 1:27"},
        {dtd("<!ENTITY e '<![CDATA['>", "<a>&e;]]>"), "0201S 1:34"},
        {dtd("<!ENTITY e '&#60;'>", "<a b='&e;'/>"), "0187E 1:26"},
    };
    for (const auto& [document, expected] : cases) EXPECT_EQ(refusal(document), expected) << document;
}

TEST_F(Sax, FlagsRefuseOrKeep) {
    // Flags, document and result; accepted documents list their events, the others their refusal.
    // With SAX_KEEP_DECLARATIONS a declaration is also given as an attribute, besides its ns
    // event. With SAX_MANY_ROOTS white space between the roots is given as text.
    const std::tuple<uint32_t, std::string_view, std::string_view> cases[] = {
        {SAX_KEEP_DECLARATIONS, "<a p='' xmlns:p='u'/>", "ns(p,u) <a xmlns:p='u' p=''> </a> /ns(p)"},
        {SAX_NO_DOCTYPE, "<!DOCTYPE a><a/>", "0266E 1:3"},
        {SAX_NO_DOCTYPE | SAX_DOCTYPE_IS_BAD_TAG, "<!DOCTYPE a><a/>", "0167E 1:3"},
        {SAX_NO_INSTRUCTIONS, "<?xml version='1'?><?p?><a/>", "0280S 1:22"},
        {SAX_NO_BYTE_ORDER_MARK, "\xEF\xBB\xBF<a/>", "0202S 1:1"},
        {SAX_EXTERNAL_ENTITIES, "<!DOCTYPE a [<!ENTITY e SYSTEM ''>]><a b='&e;'/>", "0192S 1:45"},
        {0x200, "<?xml-stylesheet?><a/>\x01", "?xml-stylesheet'' <a> </a>"},
        {0, "<a xmlns:p='u' p:b='' p:b=''/>", "ns(p,u) <a p:{u}b='' p:{u}b=''> </a> /ns(p)"},
        {SAX_MANY_ROOTS, "<a/>\n<?xml?><b></b> ", "<a> </a> '\n' ?xml'' <b> </b> ' '"},
        {SAX_MANY_ROOTS, "<a/></a>", "0150E 1:8"},
        {SAX_MANY_ROOTS, "<a/><b>", "0081S 1:7"},
    };
    for (const auto& [flags, document, expected] : cases) {
        sax.flags = flags;
        EXPECT_EQ(refusal(document), expected) << document;
    }
}

TEST_F(Sax, DecodingFlagsOfTheWorldCount) {
    constexpr std::string_view kDocument = "<?xml version='1.1' encoding='x'?><!DOCTYPE b><a/>";
    // Relaxed decoding takes version 1.1, the encoding name x and a root that differs from the
    // DOCTYPE's name.
    world->decodingFlags |= ZEQ_RELAXED;
    EXPECT_EQ(events(kDocument), "xml(1.1,x,0) doctype(b,-,-,-) /doctype(b) <a> </a>");
    // Added to the relaxed flag, not put in its place. The root name must now match, and the fault
    // is at 34 + 12 + 2 = 48, the "a" of the root tag.
    world->decodingFlags |= STRICT_ENCODING_DECODING_RULES;
    EXPECT_EQ(refusal(kDocument), "0331E 'a' 1:48");
}

TEST_F(Sax, OnlyTheRootMustSatisfyTheRestriction) {
    const NameIndexEntry uri = {"u", 0};
    // The recorder keeps only a pointer to this, and this one to `uri`, so both must outlive the
    // parses below.
    const NamespaceRestriction onlyU = {0, {NAME_INDEX_ONE, &uri}};
    sax.rootRestriction = &onlyU;
    // The inner <b/> has no namespace and still passes.
    events("<p:a xmlns:p='u'><b/></p:a>");
    EXPECT_EQ(sax.code, 0);
    // Refused at the ">" of the tag, in column 14, when its declarations are known. A root without
    // a namespace is refused with an empty argument.
    EXPECT_EQ(refusal("<a xmlns='v'/>"), "0230S 'v' 1:14");
    EXPECT_EQ(refusal("<a/>"), "0230S '' 1:4");
}

TEST_F(Sax, TextComesInWholeCharactersAndHandlersMayChange) {
    // The text has 1 + 2 * 1024 = 2049 octets. The first event stops after 1 + 2 * 1023 = 2047,
    // since one octet more would split the last é.
    EXPECT_EQ(events("<a>a" + repeated(1024, "é") + "</a>"), "<a> 'a" + repeated(1023, "é") + "' 'é' </a>");

    const auto comment = std::exchange(sax.handlers.comment, nullptr);
    sax.handlers.processingInstruction = nullptr;
    sax.handlers.startCDATA = nullptr;
    sax.onEvent = [&](const std::string& event) {
        // The reader has to look at the table anew for each event. The handler is cleared again by
        // the event !'y', so the second parse in `events` begins like the first.
        sax.handlers.comment = event == "</b>" ? comment : nullptr;
        return 0;
    };
    // Where a handler is missing, the text on both sides of the construct comes as one event,
    // '123'. The CDATA section still separates '4' from it.
    EXPECT_EQ(events("<a>1<!--x-->2<?p+?>3<![CDATA[4]]><b/><!--y--></a>"),
              "<a> '123' '4' ] <b> </b> !'y' </a>");
}

TEST_F(Sax, ReadsNothingBehindTheRootAndTellsWhereItEnded) {
    sax.flags = SAX_STORE_CONSUMED;
    sax.parse("<a>x</a><b/>");
    // For a whole document this is the number of octets read: "<a>x</a>" has 8.
    EXPECT_EQ(sax.inputLength, 8u);
    sax.parse("<a>x</a><b/>", {6, 3});
    // For pieces it is the result of `close`, the octets not read: 12 - 8 = 4.
    EXPECT_EQ(sax.inputLength, 4u);
    sax.parse("<a>x</a><b/>", {4});
    // "<a>x" and "</a>" suffice, so no third piece is asked for.
    EXPECT_EQ(sax.piecesGiven, 2u);
    // One for each of the two parses in pieces; the whole document has no stream to close.
    EXPECT_EQ(sax.closings, 2);
}

TEST_F(Sax, AHandlerStopsItAndPositionsAreTold) {
    // Kept outside the handler because the context's pointer is null again after a parse, while
    // the function can still be called.
    decltype(RuntimeContext::saxPositionFunction) function = nullptr;
    const auto position = [&] {
        // Start values that no expected position has, so an output left unset would show.
        uint32_t line = 9, column = 9;
        function(world, &line, &column);
        return std::to_string(line) + ":" + std::to_string(column) + " ";
    };
    std::string positions;
    sax.flags = SAX_POSITIONS;
    sax.onEvent = [&](const std::string& event) {
        function = world->runtimeContext->saxPositionFunction;
        positions += position();
        return event == "<stop>" ? 7 : 0;
    };
    // Not filled by setjmp, so it must not be jumped to: a handler's stop has to return its value
    // even when a target is set.
    jmp_buf unused;
    world->jumpTarget = &unused;
    EXPECT_EQ(events("<a>\n <stop/></a>"), "<a> '\n ' <stop> 7");
    world->jumpTarget = nullptr;
    // Twice, since `events` parses twice. The place is the one behind the tag just read. The text
    // '\n ' is given only after the next tag was read, so it shares 2:9 with <stop>.
    EXPECT_EQ(positions, repeated(2, "1:4 2:9 2:9 "));
    // After a stop or an error the last place can still be asked for; after a successful parse, as
    // at the end of this test, it is 0:0.
    EXPECT_EQ(position(), "2:9 ");
    EXPECT_EQ(sax.closings, 0);
    sax.parse("<a></b>");
    EXPECT_EQ(position(), "1:6 ");
    EXPECT_EQ(world->runtimeContext->saxPositionFunction, nullptr);
    sax.parse("<a/>");
    EXPECT_EQ(position(), "0:0 ");
}

TEST_F(Sax, AnErrorJumpsWhenThereIsATarget) {
    char document[] = "<a></b>";
    DataBuffer input = {7, document};
    const SaxHandlerTable none = {};
    alignas(8) char block[4096];
    StackMemory stack;
    zeqInitStackMem(&stack, block, sizeof block);
    constexpr std::string_view kMessage =
        "D0153E: XML end-tag name does not match XML start-tag name: 'b'; check PDU at line 1 position 6.\n";
    // Without a stack the result is 6. With one, the fault in the document gives 5, returned as
    // long as no jump target is set.
    EXPECT_EQ(zeqSAXParse(world, &input, nullptr, &none, nullptr, nullptr, nullptr, 0), 6);
    EXPECT_EQ(zeqSAXParse(world, &input, nullptr, &none, &stack, nullptr, nullptr, 0), 5);
    EXPECT_EQ(zeqGetErrMsg(world), kMessage);

    zeqFreeStack(world, &stack);
    // Cleared so that the message checked after the jump must come from the second parse.
    world->messageBuffer[0] = 0;
    jmp_buf target;
    world->jumpTarget = &target;
    // The call under `case 0` must not return; if it does, it falls into FAIL. After the jump only
    // the world is looked at, because locals changed since setjmp need not keep their values.
    switch (setjmp(target)) {
        case 0:
            zeqSAXParse(world, &input, nullptr, &none, &stack, nullptr, nullptr, 0);
            [[fallthrough]];
        default:
            FAIL();
        case 5:
            EXPECT_EQ(zeqGetErrMsg(world), kMessage);
            // The jump must not leave the world marked as inside a call.
            EXPECT_FALSE(world.core().in_call());
    }
}

// Deep enough for the reader to hold memory, which the end of an inner call must leave alone.
TEST(SaxHandlers, MayCodeValuesOnTheWorldOfTheParse) {
    const Type text = ia5();
    TestWorld world({text}, {.links = {zeqLinkBer}});
    SaxRecorder sax(world);
    std::vector<void*> values;
    sax.onEvent = [&](const std::string& event) {
        if (event != "<b>") return 0;
        // A BER value: tag 0x16 for IA5String, length 1 and the content 'a'. `cut` ends before the
        // content, so decoding it fails with 4.
        uint8_t octets[] = {0x16, 1, 'a'};
        DataBuffer whole{3, octets}, cut{2, octets};
        int pdunum = 1;
        void* none = nullptr;
        EXPECT_EQ(zeqDecode(world, &pdunum, &whole, &values.emplace_back()), 0);
        EXPECT_EQ(zeqDecode(world, &pdunum, &cut, &none), 4);
        // The inner message must not carry the place of the surrounding parse.
        EXPECT_EQ(world.message().find(" at line"), std::string::npos);
        return 0;
    };
    // One end tag too few and then a wrong one: the outer parse must still know its outermost name
    // after two inner failures, and report its own error.
    sax.parse(repeated(100, "<a>") + "<b/><b/>" + repeated(99, "</a>") + "</c>");
    EXPECT_TRUE(world.message().starts_with("D0153E")) << world.message();
    ASSERT_EQ(values.size(), 2u);
    // The values decoded inside the handlers outlive the parse and are released here.
    for (void* const value : values) {
        EXPECT_EQ(world.text_of(text, value), "\"a\"");
        world.release(text, value);
    }
}

// The reader takes memory all the way down, and needs it all the way up.
TEST_F(Sax, HandlersMaySwitchCleanAndDeletePools) {
    // 300 nested names of 100 octets come to 30000 octets of names alone, so the reader must take
    // memory repeatedly while the handlers work on the pools.
    const std::string name(100, 'a');
    const std::string document =
        repeated(300, "<" + name + " xmlns:p='u'>") + repeated(300, "</" + name + ">");
    const std::string expected = sax.parse(document);
    for (const bool beginsInPool : {false, true}) {
        MemoryHandle* pool = beginsInPool ? zeqCreateMemoryHandle(world, 100000) : nullptr;
        unsigned count = 0;
        // Goes through a cycle at each event: create a pool if there is none, clean and refill it
        // 49 times, then delete it. If the reader's memory came from the handlers' pool, it would
        // be lost here.
        sax.onEvent = [&](const std::string&) {
            if (!pool) {
                pool = zeqCreateMemoryHandle(world, 100000);
            } else if (++count % 50) {
                zeqCleanMemoryHandle(world, pool);
                // Overwrites most of the cleaned pool, so that anything of the reader's in it
                // would be spoiled and change the events.
                memset(zeqMalloc(world, 90000), 0xEE, 90000);
            } else {
                zeqDeleteMemoryHandle(world, std::exchange(pool, nullptr));
            }
            return 0;
        };
        EXPECT_EQ(sax.parse(document), expected);
        // `pool` is null here if the last event deleted it.
        zeqDeleteMemoryHandle(world, pool);
    }
}

TEST_F(Sax, EntitiesExpandWithinBoundsOnly) {
    sax.handlers = {};
    std::string subset = "<!DOCTYPE a [<!ENTITY e0 '0123456789'>";
    // Each level is ten times the one before: e0 has 10 octets, e2 1000 and e7 100 million. The
    // last is refused in text and in attribute values alike, while 20 * 1000 octets pass.
    for (int i = 1; i <= 7; ++i)
        subset +=
            "<!ENTITY e" + std::to_string(i) + " '" + repeated(10, "&e" + std::to_string(i - 1) + ";") + "'>";
    for (const char* root : {"]><a>&e7;</a>", "]><a b='&e7;'/>"})
        EXPECT_EQ(sax.parse(subset + root).substr(0, 6), "D0197S");
    EXPECT_EQ(sax.parse(subset + "]><a>" + repeated(20, "&e2;") + "</a>"), "");
}

TEST_F(Sax, TakesManyBindingsAttributesAndPieces) {
    sax.handlers = {};
    std::string nested = "<r:a xmlns:r='root'>", attributes, entities;
    // From 50000 on the prefixes repeat, so p0 to p19999 are bound again further in. After the end
    // tags both bindings of p7 must be gone, and <p7:a/> is refused.
    for (int i = 0; i < 70000; ++i)
        nested += "<r:a xmlns:p" + std::to_string(i % 50000) + "='u" + std::to_string(i) + "'>";
    // Each attribute takes its value from an entity of its own, and the repeated a77 must be found
    // among 100000 names.
    for (int i = 0; i < 100000; ++i) {
        attributes += " a" + std::to_string(i) + "='&e" + std::to_string(i) + ";'";
        entities += "<!ENTITY e" + std::to_string(i) + " ''>";
    }
    EXPECT_EQ(sax.parse(nested + repeated(70000, "</r:a>") + "<p7:a/>").substr(0, 6), "D0193S");
    EXPECT_EQ(sax.parse("<!DOCTYPE a [" + entities + "]><a" + attributes + " a77=''/>", {1000}).substr(0, 52),
              "D0218S: The name of attribute is repeated : 'a77'; c");
    EXPECT_EQ(sax.parse("<a><!--" + repeated(1 << 20, "x") + "--></a>", {1}), "");
}

// Or each short binding would cost the length of the long ones. Keys that were read while they are spoiled
// would be moved to where no search finds them.
TEST_F(Sax, TheIndexOfBindingsReadsNoKeyWhenOthersComeAndGo) {
    std::vector<std::string> keys, passing;
    // Both vectors are filled before the index is, since it is given the strings' addresses and
    // growth would move them.
    for (int i = 0; i < 500; ++i) {
        keys.push_back("u" + std::to_string(i));
        passing.push_back("v" + std::to_string(i));
    }
    const int code = run_call(world.core(), {.operation = ZEQ_DECODING}, [&](World& w) {
        TextIndex index(w);
        for (const std::string& key : passing) index.put(key, &key);
        for (const std::string& key : keys) index.put(key, &key);
        // Changes the keys in place, so that an index which reads them while others are erased
        // goes wrong. They are restored before the search.
        for (std::string& key : keys) key[0] = '?';
        for (const std::string& key : passing) index.erase(key);
        for (std::string& key : keys) key[0] = 'u';
        // The number of keys no longer found becomes the result of the call, so 0 means that each
        // leads to its own entry.
        return static_cast<int>(std::ranges::count_if(
            keys, [&](const std::string& key) { return index.find<std::string>(key) != &key; }));
    });
    EXPECT_EQ(code, 0);
}

TEST_F(Sax, AReferenceToAnExternalEntityTakesNoMemory) {
    sax.flags = SAX_EXTERNAL_ENTITIES;
    sax.handlers = {};
    sax.handlers.unexpEntityRef = [](void*, const char*, const char* system, const char* published) {
        // Returns 1 if an identifier is wrong, which stops the parse and fails the check of
        // `sax.code` below.
        return strlen(system) == 100000 && strcmp(published, "p") == 0 ? 0 : 1;
    };
    const auto allocations = [&](size_t references) {
        const uint64_t before = CountingMemory::allocations();
        sax.parse("<!DOCTYPE a [<!ENTITY x PUBLIC 'p' '" + std::string(100000, 's') + "'>]><a>" +
                  repeated(references, "&x;") + "</a>");
        EXPECT_EQ(sax.code, 0);
        return CountingMemory::allocations() - before;
    };
    const uint64_t without = allocations(0);
    // Ten references may not cost more allocations than none, though the system identifier has
    // 100000 octets.
    EXPECT_LE(allocations(10), without);
}

TEST_F(Sax, AskingForEveryPositionCountsNoLineOverAndOver) {
    std::string declarations;
    // One binding per line, so the start tag spans 50000 lines.
    for (int i = 0; i < 50000; ++i) declarations += "\nxmlns:p" + std::to_string(i) + "='u'";
    uint32_t line = 0, column = 0, lastLineOfB = 0;
    size_t work = 0;
    sax.flags = SAX_POSITIONS;
    sax.onEvent = [&](const std::string& event) {
        world->runtimeContext->saxPositionFunction(world, &line, &column);
        if (event == "<b>") lastLineOfB = line;
        // Read within the handler, while the parse is still running; the last event leaves the
        // final amount.
        work = world.core().xmlWork.spent;
        return 0;
    };
    sax.parse("<!DOCTYPE a [<!ENTITY i 'x'><!ENTITY e '" + repeated(20000, "\n<b/>&i;") + "'>]><a" +
                  declarations + ">&e;&e;</a>",
              {9});
    EXPECT_EQ(sax.code, 0);
    EXPECT_EQ(lastLineOfB, 20001u);
    EXPECT_EQ(line, 70001u);
    EXPECT_GT(work, 0u);
    // There are hundreds of thousands of events, so counting the lines from the beginning for each
    // would go far beyond this bound.
    EXPECT_LT(work, 3 * declarations.size());
}

TEST_F(Sax, MemoryDoesNotGrowWithTheLength) {
    sax.handlers = {};
    // More than a million octets in all: long white space, long text and 20000 bindings with
    // different URIs, each ending with its element.
    std::string document = repeated(100000, " ") + "<a>" + repeated(100000, "é");
    for (int i = 0; i < 20000; ++i) document += "<p:b xmlns:p='u" + std::to_string(i) + "' c='1'>&lt;</p:b>";
    // The result is dropped, so that `before` does not hold a peak from earlier work.
    CountingMemory::take_peak();
    const uint64_t before = CountingMemory::take_peak();
    EXPECT_EQ(sax.parse(document + "</a>", {77777}), "");
    // Fewer than 10000 octets more at the peak, so neither the text nor the bindings that have
    // ended may be kept.
    EXPECT_LT(CountingMemory::take_peak() - before, 10000u);
}

}  // namespace
}  // namespace qorvun::test
