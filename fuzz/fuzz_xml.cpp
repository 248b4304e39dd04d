// A document gives the same events whole and in pieces. The reader that a decoder uses finds the same end of
// an element whether it reads, skips or copies it, and the same items again after every rewind. The
// gate for stored texts sees in a text the elements that the reader sees.
//
// An input begins with a header; behind it stands the document. Nothing stays allocated.
#include "codec/text_checks.h"
#include "core/call.h"
#include "qorvun/xml.h"
#include "support/test_world.h"
#include "target.h"
#include "xml/reader.h"
#include "xml/sax_recorder.h"
#include "xml/stored_xml.h"

namespace qorvun::fuzz {
namespace {

struct Header {
    uint8_t flags;  // of the parse
    uint8_t pieceSizes[2];
    // The lower two bits choose the WsMode, the upper six the depths at which elements are tried
    // in several ways.
    uint8_t choices;  // of the walk
};

// Several of these put markup characters where they don't count as markup: > in an attribute's
// default, [ in a system identifier, and an end tag of v within an instruction and a CDATA
// section. That last name matters, because read_between_tags wraps its text in v.
constexpr std::string_view kSeeds[] = {
    "\xEF\xBB\xBF<?xml version='1.0' encoding=\"UTF-8\" standalone='no'?>\r\n<!--c--><?p d?><a>x</a><b/>",
    "<!DOCTYPE a PUBLIC 'p' 's' [<!ELEMENT a ANY><!ATTLIST a b CDATA '>'><!NOTATION n SYSTEM 's'>"
    "<!ENTITY u SYSTEM 's' NDATA n>]><a>&u;</a>",
    "<!DOCTYPE a [<!ENTITY q \"'&#xE9;\r\n\"><!ENTITY e '<i k=\"&q;\">t&q;</i><j/>'>]><a "
    "b='&q;&lt;&#9;'>&e;&e;</a>",
    "<p:a xmlns:p='urn:p' xmlns='u&amp;' p:b='1 2' xml:c=\"é\"><b xmlns='' xmlns:p='v'>p:n €\r𝄞&#x41;</b>"
    "<![CDATA[<]]]><!-- - --><?p ?\?><c><c/></c ></p:a>",
    "<a xmlns:a='a' xmlns:b='b' xmlns:c='c' xmlns:d='d' xmlns:e='e' xmlns:f='f' xmlns:g='g' xmlns:h='h'>"
    "<b xmlns:i='i' xmlns:j='j' xmlns:k='k' xmlns:l='l' xmlns:m='m' xmlns:n='n' xmlns:o='o' xmlns:p='p' "
    "xmlns:q='q' xmlns:a='q'><q:c a='' b='' c='' d='' e='' f='' g='' h='' i='' j='' k='' l='' m='' n='' o='' "
    "p='' a:q=''/></b><a:d h:e=''/></a>",
    "<?xml version='1.0'?><!DOCTYPE a SYSTEM '['><?xml-stylesheet href='s'?>t<v k='/>' l=\">\"/><a><!-- "
    "<![CDATA[ -->"
    "</a><?p </v> ?><v><![CDATA[</v>]]></v>",
};

void require(bool holds, const char* what, const std::string& one = "", const std::string& other = "") {
    if (holds) return;
    fprintf(stderr, "%s\n%s\n%s\n", what, one.c_str(), other.c_str());
    abort();
}

test::TestWorld& the_world() {
    static auto* const world = new test::TestWorld({test::integer()});
    return *world;
}

void compare_parses(const Header& header, std::string_view document) {
    test::SaxRecorder sax(the_world());
    sax.flags = header.flags;
    size_t octets = 0;
    // Stops the parse once the events exceed 100000 octets, which bounds what nested entities can
    // expand to. Both parses see the same events, so both should stop at the same one.
    sax.onEvent = [&](const std::string& event) { return (octets += event.size()) > 100000 ? -1 : 0; };
    const std::string whole = sax.parse(document);
    // Saved now, because the second parse uses the same recorder and sets inputLength anew.
    const uint64_t consumed = sax.inputLength;
    // In pieces, fewer octets have been earned so far.
    if (the_world().message().starts_with("D0197S")) return;
    // The handler shares this count between the parses. Without the reset the second would stop
    // too early and seem to differ.
    octets = 0;
    const std::string inPieces = sax.parse(document, {header.pieceSizes[0], header.pieceSizes[1] % 80u + 1});
    require(inPieces == whole, "The events differ:", whole, inPieces);
    // The two lengths must add up to the document: of 100 octets, 70 after the whole parse require
    // 30 after the one in pieces.
    if (!sax.code && sax.flags & SAX_STORE_CONSUMED)
        require(consumed + sax.inputLength == document.size(), "The ends differ.");
}

// Walks the elements recursively and turns what it reads into text, so that two passes can be
// compared as strings. Errors leave it as Raised, so it has to run within run_call.
class Walk {
public:
    Walk(World& world, std::string_view document, uint8_t choices)
        : world_(world),
          reader_(world, document),
          mode_(static_cast<WsMode>(choices % 4)),
          trialDepths_(choices / 4) {}

    void run() {
        // Little is left to spend, so that no input takes long.
        reader_.charge(16 << 20);
        // The walk starts at the root's start tag, so the prolog must be read first.
        reader_.zeqEXDReadProlog();
        element(0);
    }

private:
    // Its text, or the row at which it fails.
    template <class Step>
    std::string attempt(Step step) {
        try {
            return step();
        } catch (const Raised& raised) {
            // This row isn't made into text but ends the whole walk, since it speaks of a limit
            // and not of the document's content. element raises it too when the nesting gets too
            // deep.
            if (raised.row == Row::XmlTooComplex) throw;
            return "fails " + std::to_string(static_cast<int>(raised.row));
        }
    }
    // Gives the offset as digits, or an empty string when the reader doesn't stand at an end tag,
    // so a pass that stops elsewhere fails the comparison of ends.
    std::string end_of_element() {
        return reader_.item() == XmlItem::EndTag ? std::to_string(reader_.consumed()) : "";
    }

    std::string element(unsigned depth) {
        // Each level of nesting is a level of recursion here, so the depth has to be bounded.
        if (depth > 100) fail(world_, Row::XmlTooComplex);
        // The shift takes depth % 6, so bit 1 stands for depths 1, 7, 13 and so on. A trial reads
        // its element twice, and trials nest: within ten such levels the innermost element would
        // be read 1024 times, unless the reader's budget runs out before.
        if (!(trialDepths_ >> depth % 6 & 1)) return read_element(depth);
        ExdRescanPoint start(reader_);
        const Savepoint savepoint(world_);
        // Has to run between any two passes: it undoes what the last one did in the world and puts
        // the reader back at the start tag.
        const auto again = [&] {
            savepoint.rollback();
            start.zeqEXDLexRescan();
        };
        const std::string first = attempt([&] { return read_element(depth); });
        const std::string end = end_of_element();
        again();
        // An empty element such as <b/> has no content to skip or copy. The tag is looked at after
        // the rewind, when it is the one of this element again.
        if (!reader_.tag().isEmpty) {
            // The comma runs the skip first and then gives the end it reached. If the skip raises,
            // the text of the failure takes the place of the offset.
            const std::string skipped = attempt([&] { return reader_.zeqEXDSkipType(), end_of_element(); });
            again();
            const std::string copied = attempt([&] { return reader_.zeqEXDGetElement(), end_of_element(); });
            again();
            // When reading failed, there is no end with which the other two could be compared.
            if (!first.starts_with("fails")) {
                // Reading doesn't look at the characters of comments and instructions.
                const bool hasControl =
                    copied == "fails " + std::to_string(static_cast<int>(Row::XmlBadDocumentCharacter));
                require(skipped == end && (copied == end || hasControl), "The ends differ:", skipped, copied);
            }
        }
        // No attempt here: if the element is bad, the error is raised again and goes to the
        // caller. Otherwise this pass leaves the reader at the end of the element, where the
        // caller goes on.
        const std::string second = read_element(depth);
        require(second == first, "The items differ:", first, second);
        return second;
    }

    std::string read_element(unsigned depth) {
        // The reference is used again after the children have been read, so the reader must not
        // move this tag when deeper ones come and go.
        ExdTag& tag = reader_.tag();
        std::string text = "<" + name_of(tag.qname);
        for (const ExdNamespace* binding : reader_.bindings_inside(nullptr)) text += binding->prefix;
        for (ExdAttribute& attribute : tag.attributes) {
            // consume sets this mark below. Finding it here in a later pass would mean that the
            // rewind hadn't cleared it.
            require(!attribute.isConsumed, "An attribute stayed consumed.");
            reader_.consume(attribute);
            // The buffer has exactly the announced length, so a copy that writes more leaves the
            // allocation, where a memory checker can see it.
            std::vector<char> copy(zeqEXDSmartGetLength(attribute));
            text +=
                name_of(attribute.qname) + std::string(copy.data(), zeqEXDSmartCopy(attribute, copy.data()));
            // The attribute's value becomes the input for a while. The earlier input must be back
            // before the content of the element is read.
            const ExdLexeme earlier = reader_.zeqEXDNewInput(attribute);
            text += reader_.take_text(mode_);
            reader_.zeqEXDRestoreInput(earlier);
        }
        while (!tag.isEmpty) {
            reader_.zeqEXDGetLexCollapse();
            // With line and column in the text, a rewind that restores the content but not the
            // position is noticed too.
            text += std::to_string(reader_.position().line) + std::to_string(reader_.position().column);
            if (mode_ == WsMode::Remove) text += name_of(reader_.zeqEXDReadName());
            text += reader_.take_token();
            text += reader_.take_text(mode_);
            if (reader_.item() == XmlItem::EndTag) break;
            text += element(depth + 1);
        }
        // Runs for empty elements as well, so each call removes the one tag it began with and the
        // parent's is current again.
        reader_.zeqEXDDeleteTag();
        return text + ">";
    }

    static std::string name_of(const ExdQName& qname) {
        return std::string(qname.name) + (qname.namespaceUri ? qname.namespaceUri : "");
    }

    World& world_;
    XmlReader reader_;
    const WsMode mode_;
    const unsigned trialDepths_;
};

// ---- the gate

struct Reading {
    bool isMatched = false;   // the two tags around the text are a pair, like all tags between them
    bool hasBadText = false;  // it ended at a character, a reference or a prefix: no matter of structure
    std::vector<std::string> names;  // of the outermost elements of the text
};

Reading read_between_tags(World& world, std::string_view text) {
    // Errors of these rows speak of the structure, so they leave both marks of the result false.
    // Any other row sets hasBadText.
    constexpr Row kOfMarkup[] = {Row::EndOfInput,      Row::XmlBadTagSyntax,      Row::XmlNameExpected,
                                 Row::XmlBadAttribute, Row::XmlEqualSignExpected, Row::XmlCommentExpected,
                                 Row::XmlCdataExpected};
    const std::string document = "<v>" + std::string(text) + "</v>";
    Reading reading;
    XmlReader reader(world, document);
    try {
        reader.zeqEXDReadProlog();
        // The depth starts at 1 for the opening v. With the text <b/> it goes to 2 and back to 1,
        // and the final end tag brings it to 0.
        for (size_t depth = 1; depth > 0;) {
            const XmlItem item = reader.zeqEXDGetLex();
            if (item == XmlItem::Text) continue;
            // The depth grows at an element alone, because the right side isn't evaluated
            // otherwise. A depth of 1 before that means an outermost element of the text.
            if (reader.at_element() && depth++ == 1) reading.names.emplace_back(reader.tag().qname.name);
            if (item == XmlItem::StartTag) continue;
            if (item == XmlItem::EndTag && reader.end_tag().name != reader.tag().qname.name) return reading;
            reader.zeqEXDCloseNamespaces();
            --depth;
        }
        // A text may close v itself: </v><v> makes a document of 14 octets in which the loop ends
        // after 7, so it isn't matched.
        reading.isMatched = reader.consumed() == document.size();
    } catch (const Raised& raised) {
        reading.hasBadText = !std::ranges::count(kOfMarkup, raised.row);
    }
    return reading;
}

// No instruction may be called "xml", in letters of either case (XML 1.0, 2.6). The reader takes any name.
std::string without_reserved_targets(std::string_view text) {
    std::string changed(text);
    // Changes one letter and no length, so the structure stays the same: <?XML a?> becomes <?pML
    // a?>. <?xml-stylesheet is left alone, as the hyphen continues the name. At the end of the
    // text, index at + 5 reads the terminator of the string.
    for (size_t at = 0; (at = changed.find("<?", at)) != changed.npos; at += 2)
        if (strncasecmp(&changed[at], "<?xml", 5) == 0 && !is_of(kNameOctet, changed[at + 5]))
            changed[at + 2] = 'p';
    return changed;
}

void compare_gate_with_reader(World& world, std::string_view stored) {
    const StoredXml xml(world, as_octets(stored));
    const Reading reading = read_between_tags(world, xml.text());
    if (!xml.is_balanced()) {
        // If the reader finds no pairs either, the two agree. Otherwise the gate gets a second
        // chance without reserved names, which it may rightly refuse.
        if (!reading.isMatched) return;
        const std::string permitted = without_reserved_targets(xml.text());
        return require(StoredXml(world, as_octets(permitted)).is_balanced(),
                       "The gate refuses good content:", permitted);
    }
    // The reader stopped in the middle, so its list of names may be incomplete and proves nothing
    // about the gate.
    if (reading.hasBadText) return;
    require(reading.isMatched, "The gate lets through what is not balanced.");
    require(std::ranges::equal(reading.names, xml.element_names()), "The gate sees other elements.");
    if (zeqIsWellFormedXml(xml.text().data(), xml.text().size(), ZEQ_XML_MARKUP))
        require(reading.names.size() <= 1, "Several elements pass for one.");
}

}  // namespace

void try_input(Input input) {
    const auto header = take_header<Header>(input);
    if (!header) return;
    const std::string_view document(reinterpret_cast<const char*>(input.data()), input.size());
    // the_world() is evaluated before the watch begins, so what the first call allocates for good
    // isn't part of what is watched. The watch spans all the comparisons below.
    const MemoryWatch watch(the_world(), document);
    compare_parses(*header, document);
    run_call(the_world().core(), {.operation = ZEQ_DECODING}, [&](World& world) {
        Walk(world, document, header->choices).run();
        return 0;
    });
    // A call of its own, so that an error that ends the walk doesn't keep the gate from being
    // compared.
    run_call(the_world().core(), {.operation = ZEQ_DECODING}, [&](World& world) {
        compare_gate_with_reader(world, document);
        return 0;
    });
}

std::vector<std::string> seeds() {
    // The pieces are 7 and 2 % 80 + 1 = 3. The choices 0xFC are 252: 252 % 4 = 0 is the mode, and
    // 252 / 4 = 63 sets all six bits, so elements are tried at every depth.
    const Header header = {SAX_EXTERNAL_ENTITIES | SAX_STORE_CONSUMED, {7, 2}, 0xFC};
    std::vector<std::string> all;
    for (const std::string_view document : kSeeds) all.push_back(with_header(header, document));
    return all;
}

}  // namespace qorvun::fuzz
