// Reading XML item by item: text, a tag, or the end.
//
// The reader builds no tree and copies next to nothing. A source is a cursor and a limit over the document,
// the text of an entity or an attribute's value; names and runs of text are views into it. Comments,
// instructions and the borders of CDATA sections and entities pass unseen, unless a parser asks for events.
//
//     XmlReader reader(world, document);
//     reader.zeqEXDReadProlog();                   // the root's tag is the item
//     const ExdTag& root = reader.tag();
//     if (!root.isEmpty) {
//         reader.zeqEXDGetLex();
//         text = reader.take_text();               // the tag behind the text is the item
//         ... reader.item() == XmlItem::EndTag && reader.end_tag().name == root.qname.name
//     }
//     reader.zeqEXDDeleteTag();                    // before the next item is read
//
// Of a document in one piece, views last as long as their tag or their text; of one in many, until the next
// item is read. Marks, attributes as sources, whole elements and the take_ functions are for one piece.
#pragma once

#include "core/errors/positions.h"
#include "qorvun/exer.h"
#include "xml/document_window.h"
#include "xml/octet_classes.h"
#include "xml/reader_items.h"

namespace qorvun {

// The URIs that the reader's user compares by address. `find` gives the user's copy of one, or none.
struct KnownUris {
    const char* (*find)(const void* table, std::string_view uri) = nullptr;
    const void* table = nullptr;
};

struct ReaderSetup {
    KnownUris knownUris = {};
    const char* xsiNamespace = nullptr;  // among them
    TextPosition first = {1, 1};         // where the document begins, for messages
    uint32_t readerOptions = 0;          // the SAX_ flags
    ParserEventTable* events = nullptr;
    PieceSupply* pieces = nullptr;  // none: the document is whole
};

// The item that the reader stands at.
struct ExdLexeme {
    XmlItem kind = XmlItem::End;
    bool inCdata = false;
    char character[6] = {};  // where a run lies that is not written in the source
    std::string_view run;
    ExdEndTag endTag;
};

// What releasing a tag says to attributes that nobody has consumed.
enum class Leftovers : uint8_t { Refused, Ignored };

class XmlReader {
public:
    // While it lives, the messages of the running call name its position.
    XmlReader(World& world, std::string_view document, const ReaderSetup& setup = {});
    XmlReader(const XmlReader&) = delete;
    XmlReader& operator=(const XmlReader&) = delete;

    // ---- items

    // Up to the root's tag, which is the item then.
    XmlItem zeqEXDReadProlog();
    XmlItem item() const { return lexeme_.kind; }
    // To the next item; what is left of a run is dropped. The end of the document inside an element fails.
    XmlItem zeqEXDGetLex();
    // To the next item, and then past white space.
    XmlItem zeqEXDGetLexCollapse();
    // Past white space, beginning with the item itself.
    XmlItem skip_white_space() { return item() == XmlItem::Text ? skip_white_text() : item(); }

    // The item is a start tag or an empty-element tag.
    bool at_element() const { return item() == XmlItem::StartTag || item() == XmlItem::EmptyTag; }
    bool at_end_of_content() const { return item() == XmlItem::End || item() == XmlItem::EndTag; }
    // From such a tag to the first item inside; an empty element is at its end at once.
    void enter_content() {
        if (open_->isEmpty)
            lexeme_.kind = XmlItem::End;
        else
            zeqEXDGetLex();
    }

    // The content seems to end here, until the item is put back.
    ExdLexeme zeqEXDStoreCurLex() { return std::exchange(lexeme_, {}); }
    void zeqEXDRestoreCurLex(const ExdLexeme& item) { lexeme_ = item; }

    // ---- text: taking its last octet moves on to the next item; where the item is no text, nothing is taken

    // What is left of the run: a stretch of whole UTF-8 characters. It is empty unless the item is text.
    std::string_view run() const { return lexeme_.run; }
    // Of the run.
    void take(size_t octets) {
        lexeme_.run.remove_prefix(octets);
        if (octets && lexeme_.run.empty()) zeqEXDGetLex();
    }

    // These give a view into the source where they can. Else the text lasts until one of them, or
    // zeqEXDGetElement, is called again.
    std::string_view take_token();  // up to white space, a tag or the end
    std::string_view take_text(WsMode mode = WsMode::Preserve) {
        const bool isLastRun = in_.at == in_.end ? in_.isValue : rest().starts_with("</");
        if (mode != WsMode::Preserve || !isLastRun || !run_is_written()) return gather_text(mode);
        const std::string_view text = run();
        zeqEXDGetLex();
        return text;
    }
    // The first character and the name characters behind it, with the namespace that an element would have.
    // Whether it is a name is for zeqEXDCheckName to say.
    ExdQName zeqEXDReadName() { return zeqEXDReadName(scope_.innermost()); }
    // ... in an open element's scope: when its attributes are read, the reader may stand at its first child.
    ExdQName zeqEXDReadName(const ExdNamespace* scope);

    // ---- tags

    // The innermost one that is not released: the item itself, when that is a start or empty-element tag.
    ExdTag& tag() const { return *open_; }
    // When the item is one. Any name is taken.
    const ExdEndTag& end_tag() const { return lexeme_.endTag; }
    void consume(ExdAttribute& attribute);
    // Releases tag() with its bindings, after a look at the attributes that are left or repeated.
    void zeqEXDDeleteTag(Leftovers leftovers = Leftovers::Refused) {
        if (!open_->attributes.empty()) check_attributes(leftovers);
        zeqEXDCloseNamespaces();
    }
    // Releases tag() too, not only its namespace bindings; but without that look.
    void zeqEXDCloseNamespaces() {
        open_ = open_->parent;
        scope_.close_to(open_ ? open_->bindings : nullptr);
        records_.cut_to(std::max(keptHeight_, open_ ? open_->stackHeight : prologHeight_));
    }

    // The binding in force for a prefix, or for the default namespace.
    const ExdNamespace* binding_of(std::string_view prefix) const { return scope_.find(prefix); }
    // Those that are in force and were made inside the scope `outer`, oldest first, in work memory. None:
    // all; tag().outer_bindings(): those made on the tag.
    std::span<const ExdNamespace*> bindings_inside(const ExdNamespace* outer);

    // ---- an attribute's value, read like content; its literal white space comes as spaces

    // The value's first item is current then. Returns the earlier one.
    ExdLexeme zeqEXDNewInput(const ExdAttribute& attribute);
    void zeqEXDRestoreInput(const ExdLexeme& earlier);

    // ---- what the type doesn't know

    bool skips_unknown() const { return world_.record->decodingFlags & ZEQ_SKIP_UNKNOWN_XML; }
    // To be called before anything is passed over under that flag. While all must be known, it fails.
    void pass_unknown() {
        if (mustKnowAll) [[unlikely]]
            refuse_unknown();
    }
    bool mustKnowAll = false;
    size_t unknownRefused = 0;

    // ---- whole elements: from a start tag, which is the item, to the end tag, which is the item then

    // Passes over the element, whatever it holds; no ASN.1 type has a say.
    void zeqEXDSkipType();
    // The content as written, with the texts of declared entities put in. It lasts like that of take_text.
    std::string_view zeqEXDGetElement();

    // ---- limits, positions, errors

    // Counts octets that are worked on more often than the document holds them; too many end the call.
    void charge(size_t octets);

    // Behind the last item; the document's first piece counts from its start.
    size_t consumed() const { return window_.offset_in_piece((suspendedCount_ ? suspended_[0] : in_).at); }
    // What follows the last item, unread.
    std::string_view rest() const { return {in_.at, in_.end}; }
    // Of the next octet; of text, the first character counts as read.
    TextPosition position();
    // Of an octet of a view that the reader gave.
    TextPosition position_of(const char* place);
    TextPosition error_position();
    // Where a document begins that is written in digits in this one, while that is decoded.
    TextPosition innerFirst = {1, 1};

    // Fails with a message that quotes a name and points to it. A fault in the name replaces the row.
    [[noreturn, gnu::cold]] void zeqEXDenError(Row row, std::string_view name);
    // ... another text.
    [[noreturn, gnu::cold]] void fail_quoting(Row row, std::string_view text);

private:
    friend class ExdRescanPoint;
    class ElementScanner;
    class PrologReader;

    struct ExdEntity {
        std::string_view name;
        std::string_view text;
        TextPosition position;  // of the text
        ExternalId id;

        // The last answer, from which the next goes on.
        mutable size_t counted;
        mutable TextPosition countedTo;

        TextPosition position_of(const char* place, size_t& work) const;
        bool is_external() const { return id.systemLiteral.has_value(); }
    };

    struct Source {
        const char* at;
        const char* end;
        const char* start;        // of the construct being read: what the next piece is added to
        const ExdEntity* entity;  // whose text it is
        size_t depth;             // of elements, where that text was entered
        bool isValue;
    };
    static constexpr size_t kMostSuspended = 8;

    // Counted from the start of the construct, since that may move.
    struct Stretch {
        size_t from;
        size_t to;
    };

    struct Name : Stretch {
        size_t local;  // where that part begins
        bool isSimple;
    };

    struct AttributeText {
        Name name;
        Stretch written;
        std::optional<std::string_view> composed;  // with the texts of entities
    };

    [[noreturn, gnu::cold]] void refuse_unknown();

    // ---- octets of the source (reader.cpp)
    bool has_octet() { return in_.at != in_.end || (window_.may_go_on() && read_next_buffer()); }
    bool read_next_buffer();
    // These fail at the end of the source.
    char peek() {
        if (!has_octet()) [[unlikely]]
            fail_at_end();
        return *in_.at;
    }
    char get_byte() {
        peek();
        return *in_.at++;
    }
    // Return the octet at which they stop.
    char pass(unsigned classes) {
        while ((in_.at = pass_octets(classes, in_.at, in_.end)) == in_.end) peek();
        return *in_.at;
    }
    char skip_ws() { return pass(kWhiteOctet); }
    void skip_until(char octet);  // and past it
    bool accept(char octet) { return peek() == octet && ++in_.at; }
    void expect(std::string_view octets, Row row);
    [[noreturn, gnu::cold]] void fail_at_end();
    [[noreturn, gnu::cold]] void refuse_octet(char octet);

    size_t offset() const { return in_.at - in_.start; }
    std::string_view view(Stretch stretch) const {
        return {in_.start + stretch.from, stretch.to - stretch.from};
    }

    // ---- sources and references (reader.cpp)
    void suspend_for(std::string_view text, const ExdEntity* entity);
    void resume() { in_ = suspended_[--suspendedCount_]; }
    uint32_t read_character_reference();
    std::string_view read_entity_name();
    const ExdEntity& declared_entity(std::string_view name);
    void enter(const ExdEntity& entity);
    const ExdEntity* entity_around(const char* place) const;
    bool run_is_written() const {
        return !lexeme_.run.empty() && lexeme_.run.data() + lexeme_.run.size() == in_.at;
    }

    // ---- text (read_text.cpp)
    XmlItem read_any_item();
    XmlItem skip_white_text();
    std::string_view gather_text(WsMode mode);
    bool leave_source();
    bool read_text();
    void read_multibyte();
    bool read_cdata_end();
    bool process_entityref();
    void give_character(uint32_t code);
    std::string_view take_while(unsigned classes, size_t least = 0);

    // ---- markup (read_tags.cpp)
    XmlItem read_usual_tag();
    XmlItem read_longer_tag(size_t simple);
    bool process_tag();
    void open_tag(const ExdQName& qname, std::span<ExdAttribute> attributes, bool isEmpty,
                  bool hasSimpleName);
    Name read_name();
    void read_comment();
    void read_pi(Stretch target);
    void read_end_tag();
    void read_start_tag(const Name& name);
    bool read_usual_attribute();
    void read_attribute();
    void read_value(AttributeText& attribute, char quote);
    const ExdEntity* read_value_reference(char quote);
    ExdQName qname_of(const Name& name) const;
    ExdAttribute attribute_of(const AttributeText& text) const;
    std::span<ExdAttribute> finish_attributes();
    void check_attributes(Leftovers leftovers);

    // ---- namespaces (read_namespaces.cpp)
    void declare_namespace(const ExdAttribute& declaration);
    const char* find_new_uri(std::string_view uri) const;
    const char* process_name(const ExdQName& qname, const ExdNamespace* binding);

    World& world_;
    Source in_;
    ExdLexeme lexeme_;
    size_t depth_ = 0;  // start tags less end tags
    ExdTag* open_ = nullptr;
    const ReaderSetup setup_;

    size_t prologHeight_ = 0;  // of the records: entities lie below it
    size_t keptHeight_ = 0;    // ... and what the innermost mark needs
    size_t attributesRead_ = 0;
    size_t attributesMarked_ = 0;   // how many were read when that mark was set
    const char* quoted_ = nullptr;  // by the message that is being composed

    size_t suspendedCount_ = 0;
    Source suspended_[kMostSuspended];

    PositionsFrom positions_;
    Restore<XmlReader*> outer_;
    XmlReader* const around_;  // whose document holds this one
    DocumentWindow window_;
    NamespaceScope scope_;
    TextIndex entities_;
    RecordStack records_;  // entities, then bindings, tags and attributes
    LooseVec<AttributeText, 8> attributeTexts_;
    LooseVec<char, 128> composed_;  // a value or an entity's text that is being read
    LooseVec<char, 256> gathered_;  // for the user

    struct Consumption {
        ExdAttribute* attribute;
        size_t serial;
    };
    LooseVec<Consumption, 8> consumptions_;  // that a mark may have to undo
};

// A mark: where the reader stands, with its open tags, their bindings and what is consumed of them. While it
// lives, none of that is overwritten, so rewinding puts back a few numbers. Marks end in the reverse order of
// their making, and only the innermost is rewound to.
class ExdRescanPoint {
public:
    explicit ExdRescanPoint(XmlReader& reader);
    ~ExdRescanPoint();
    ExdRescanPoint(const ExdRescanPoint&) = delete;
    ExdRescanPoint& operator=(const ExdRescanPoint&) = delete;

    // Takes the whole reader back to the mark: any number of times, also after an error. Charges what it
    // gives back, and so may fail.
    void zeqEXDLexRescan(size_t leastCharge = 64);

private:
    size_t octets_read_since() const;

    XmlReader& reader_;
    ExdLexeme lexeme_;
    size_t depth_;
    ExdTag* open_;
    const ExdNamespace* bindings_;
    size_t consumptions_;
    size_t outerKeptHeight_;
    size_t outerAttributesMarked_;
    size_t sourceCount_;
    XmlReader::Source sources_[XmlReader::kMostSuspended + 1];  // the last one was being read
};

// The character that lt, gt, amp, apos or quot stands for; else NUL.
char predefined_entity(std::string_view name);

}  // namespace qorvun
