// What stands before the root element (XML 1.0 2.8).
//
// Of a DOCTYPE only the general entities are kept. Nothing outside the document is ever fetched.
#include <new>

#include "model/utf8.h"
#include "qorvun/sax.h"
#include "xml/name_checks.h"
#include "xml/reader.h"

namespace qorvun {

namespace {

constexpr bool is_quote(char octet) {
    return octet == '"' || octet == '\'';
}

// Case does not matter: upper is applied to the document's spelling alone, since the constants are
// in capitals, so utf-8 passes.
bool is_supported_encoding(std::string_view name) {
    const auto upper = [](char octet) { return octet >= 'a' && octet <= 'z' ? octet - 'a' + 'A' : +octet; };
    return std::ranges::equal(name, std::string_view("UTF-8"), {}, upper) ||
           std::ranges::equal(name, std::string_view("US-ASCII"), {}, upper);
}

}  // namespace

// Reads up to the root's start tag, which it leaves as the reader's current item. row_ holds the
// error of the declaration in progress, and whoever starts a declaration of another sort must set
// it first, because the helpers refuse through it.
class XmlReader::PrologReader {
public:
    explicit PrologReader(XmlReader& reader)
        : reader_(reader),
          world_(reader.world_),
          in_(reader.in_),
          events_(reader.setup_.events),
          options_(reader.setup_.readerOptions) {}

    void read() {
        // With EF taken, the other two octets of the mark must follow; an EF that starts anything
        // else is refused too.
        if (!(options_ & SAX_NO_BYTE_ORDER_MARK) && reader_.accept('\xEF'))
            reader_.expect("\xBB\xBF", Row::XmlDocumentStartExpected);
        for (bool isFirst = true;; isFirst = false) {
            if (begin_construct() != '<') fail(world_, Row::XmlDocumentStartExpected);
            if (reader_.accept('?')) {
                const Name target = reader_.read_name();
                if (isFirst && reader_.view(target) == "xml")
                    read_xmldecl();
                else
                    reader_.read_pi(target);
            } else if (!reader_.accept('!')) {
                // Any other octet begins the root's tag. It is left unread for process_tag, which
                // goes on from behind the '<'.
                break;
            } else if (reader_.accept('D')) {
                read_doctype();
            } else {
                reader_.expect("--", Row::XmlBadTagSyntax);
                reader_.read_comment();
            }
        }
        // Taken before the root's tag, so that the records of the prolog, such as entities and the
        // DOCTYPE's name, lie below this height.
        reader_.prologHeight_ = reader_.records_.height();
        // With '?' and '!' ruled out above, this can only read a start tag or an end tag, and the
        // latter is refused next.
        reader_.process_tag();
        if (reader_.item() == XmlItem::EndTag) fail(world_, Row::XmlStartOrEmptyTagExpected);
        const std::string_view root = reader_.tag().qname.name;
        if (doctype_ && world_.record->decodingFlags & OLD_STRICT_ENCODING_DECODING_RULES &&
            root != *doctype_)
            reader_.zeqEXDenError(Row::XmlRootNotInDtd, root);
    }

private:
    struct Literals {
        std::optional<Stretch> systemLiteral;
        std::optional<Stretch> publicId;
    };

    // Reads the first octet behind white space, none of which is kept across pieces.
    char begin_construct() {
        // peek may bring in a new piece that begins with white space again, hence the loop. Moving
        // start along gives up what has been passed.
        do in_.start = in_.at = pass_octets(kWhiteOctet, in_.at, in_.end);
        while (is_of(kWhiteOctet, reader_.peek()));
        return reader_.get_byte();
    }
    char get_behind_ws() {
        reader_.skip_ws();
        return reader_.get_byte();
    }
    bool accept_behind_ws(char octet) {
        reader_.skip_ws();
        return reader_.accept(octet);
    }

    // A deviation raises the row of the declaration that is being read.
    [[noreturn]] void refuse() {
        // entityName_ is valid here, as read_entity_decl sets this row only after it has read the
        // name.
        if (row_ == Row::XmlIllFormedEntity) reader_.zeqEXDenError(row_, reader_.view(entityName_));
        fail(world_, row_);
    }
    void require(bool holds) {
        if (!holds) refuse();
    }
    void check_word(std::string_view word) {
        for (const char octet : word) require(reader_.get_byte() == octet);
        // The word must end here: SYSTEMS is refused although it begins with SYSTEM. The octet at
        // fault is passed first, as get_byte does on a mismatch.
        if (!is_of(kNameOctet, reader_.peek())) return;
        ++in_.at;
        refuse();
    }
    Stretch read_simple_name() {
        reader_.skip_ws();
        return reader_.read_name();
    }
    char read_quote() {
        const char quote = get_behind_ws();
        require(is_quote(quote));
        return quote;
    }
    Stretch read_literal() {
        const char quote = read_quote();
        const size_t from = reader_.offset();
        reader_.skip_until(quote);
        // The stretch stops before the closing quote, which skip_until has passed. For "a.dtd"
        // with its first quote at 20 it is 21 to 26.
        return {from, reader_.offset() - 1};
    }
    std::optional<std::string_view> view(std::optional<Stretch> stretch) const {
        return stretch ? std::optional(reader_.view(*stretch)) : std::nullopt;
    }
    ExternalId view(const Literals& literals) const {
        return {view(literals.systemLiteral), view(literals.publicId)};
    }

    // ---- the XML declaration

    // From behind the first letter of a name to behind the quote, which it returns.
    char begin_setting(std::string_view restOfName) {
        check_word(restOfName);
        require(get_behind_ws() == '=');
        return read_quote();
    }
    Stretch read_token(char quote, unsigned firstClass) {
        // Where char is signed, octets from 0x80 up are negative, so the test against 0 leaves out
        // all beyond ASCII, which kNameOctet would let in.
        const auto isAllowed = [](unsigned classes, char octet) {
            return octet > 0 && is_of(classes, octet);
        };
        const size_t from = reader_.offset();
        // An empty value fails here, as a quote is in neither of the classes that callers pass.
        require(isAllowed(firstClass, reader_.get_byte()));
        for (char octet; (octet = reader_.get_byte()) != quote;) require(isAllowed(kNameOctet, octet));
        return {from, reader_.offset() - 1};
    }

    void read_xmldecl() {
        row_ = Row::XmlBadDeclaration;
        require(get_behind_ws() == 'v');
        // The version may begin with a digit, the encoding only with a letter.
        const Stretch version = read_token(begin_setting("ersion"), kNameOctet);
        std::optional<Stretch> encoding;
        if (accept_behind_ws('e')) {
            encoding = read_token(begin_setting("ncoding"), kLetterOctet);
            if (!world_.mode.relaxed && !is_supported_encoding(*view(encoding)))
                reader_.fail_quoting(Row::XmlUnsupportedFormat, *view(encoding));
        }
        // 0: not given, 1: yes, 2: no.
        int standalone = 0;
        if (accept_behind_ws('s')) {
            const char quote = begin_setting("tandalone");
            // What does not begin with y is held against no, so any third value is refused by
            // check_word.
            standalone = reader_.peek() == 'y' ? 1 : 2;
            check_word(standalone == 1 ? "yes" : "no");
            require(reader_.get_byte() == quote);
        }
        reader_.skip_ws();
        reader_.expect("?>", row_);
        if (events_) events_->xmlDecl(reader_.view(version), view(encoding), standalone);
    }

    // ---- the document type declaration

    // Whether "PUBLIC" was read, not "SYSTEM".
    bool read_keyword() {
        // Anything but a P is checked against SYSTEM, so an unknown keyword is refused there.
        const bool isPublic = reader_.skip_ws() == 'P';
        check_word(isPublic ? "PUBLIC" : "SYSTEM");
        return isPublic;
    }
    Literals read_literals(bool isPublic, bool needsSystem = true) {
        Literals literals;
        if (isPublic) literals.publicId = read_literal();
        // In a notation a public identifier may stand alone, so the second literal is read only if
        // a quote follows.
        if (!isPublic || needsSystem || is_quote(reader_.skip_ws())) literals.systemLiteral = read_literal();
        return literals;
    }

    // Behind "<!D".
    void read_doctype() {
        if (options_ & SAX_DOCTYPE_IS_BAD_TAG) fail(world_, Row::XmlBadTagSyntax);
        if (options_ & SAX_NO_DOCTYPE) fail(world_, Row::XmlDtdNotAllowed);
        if (doctype_) fail(world_, Row::XmlDuplicateDtd);
        row_ = Row::XmlBadDtd;
        check_word("OCTYPE");
        // Copied, since the name is needed again behind the subset and for the comparison with the
        // root, when its piece may be gone.
        doctype_ = reader_.records_.copy(reader_.view(read_simple_name()));
        const char next = reader_.skip_ws();
        const Literals literals = next == 'S' || next == 'P' ? read_literals(read_keyword()) : Literals{};
        const bool hasSubset = accept_behind_ws('[');
        if (events_) events_->startDoctypeDecl(*doctype_, view(literals), hasSubset);
        if (hasSubset) read_subset();
        require(get_behind_ws() == '>');
        if (events_) events_->endDoctypeDecl(*doctype_);
    }

    void read_subset() {
        // A notation or an entity sets its own row, so the general one is put back before the next
        // declaration.
        for (char octet; (octet = begin_construct()) != ']'; row_ = Row::XmlBadDtd) {
            if (octet == '%') fail(world_, Row::XmlUnsupportedEntity);
            require(octet == '<');
            octet = reader_.get_byte();
            if (octet == '?') reader_.read_pi(reader_.read_name());
            if (octet == '!') read_declaration();
        }
    }

    // Behind "<!".
    void read_declaration() {
        if (reader_.accept('-')) {
            require(reader_.get_byte() == '-');
            reader_.read_comment();
        } else if (reader_.accept('N')) {
            check_word("OTATION");
            read_notation();
        } else if (reader_.accept('A')) {
            check_word("TTLIST");
            read_simple_name();
            // A quoted default may hold a '>', as in "x>y", so the quoted parts are skipped whole.
            for (char octet; (octet = reader_.get_byte()) != '>';) {
                if (is_quote(octet)) reader_.skip_until(octet);
            }
        } else {
            require(reader_.get_byte() == 'E');
            if (reader_.accept('N')) return read_entity_decl();
            check_word("LEMENT");
            read_simple_name();
            reader_.skip_until('>');
        }
    }

    void read_notation() {
        row_ = Row::XmlBadNotation;
        const Stretch name = read_simple_name();
        const Literals literals = read_literals(read_keyword(), false);
        require(get_behind_ws() == '>');
        if (events_) events_->notationDecl(reader_.view(name), view(literals));
    }

    // Behind "<!EN". A later declaration replaces an earlier one.
    void read_entity_decl() {
        check_word("TITY");
        if (accept_behind_ws('%')) fail(world_, Row::XmlUnsupportedEntity);
        entityName_ = reader_.read_name();
        row_ = Row::XmlIllFormedEntity;
        // Built among the records, because entities_ keeps a pointer to it beyond this call.
        ExdEntity& entity = *new (reader_.records_.take<ExdEntity>()) ExdEntity{};
        entity.name = reader_.records_.copy(reader_.view(entityName_));
        if (const auto fault = zeqEXDCheckName(entity.name, NameForm::NoColon))
            reader_.zeqEXDenError(*fault, reader_.view(entityName_));
        // White space has to part the name from what follows; skip_ws alone would not notice that
        // it is absent.
        require(is_of(kWhiteOctet, reader_.get_byte()));
        if (is_quote(reader_.skip_ws()))
            read_entity_text(entity);
        else
            read_external_entity(entity);
        require(get_behind_ws() == '>');
        reader_.entities_.put(entity.name, &entity);
    }

    // Character references are replaced now, entity references when the text is read (XML 1.0 4.5).
    void read_entity_text(ExdEntity& entity) {
        const char quote = reader_.get_byte();
        entity.position = reader_.position();
        auto& text = reader_.composed_;
        text.clear();
        for (char octet; (octet = reader_.get_byte()) != quote;) {
            // So &#233; becomes the octets C3 A9 here, while &amp; is copied as its five octets
            // and looked up later.
            if (octet == '&' && reader_.accept('#')) {
                char character[6];
                text.append({character, intToUTF8Char(reinterpret_cast<uint8_t*>(character),
                                                      reader_.read_character_reference())});
            } else if (octet == '\r') {
                // CR LF and a lone CR both become one LF. A CR written as &#13; took the branch
                // above and is kept.
                reader_.accept('\n');
                text.push_back('\n');
            } else {
                text.push_back(octet);
            }
        }
        // composed_ is shared scratch space, which the next entity or attribute value overwrites.
        entity.text = reader_.records_.copy(text.text());
    }

    void read_external_entity(ExdEntity& entity) {
        const bool isPublic = read_keyword();
        if (!(options_ & SAX_EXTERNAL_ENTITIES)) fail(world_, Row::XmlUnsupportedEntity);
        // These views hold only until more is read, so both literals are copied before the next
        // step. The system literal is there in either case, as needsSystem is left true.
        const ExternalId id = view(read_literals(isPublic));
        entity.id.systemLiteral = reader_.records_.copy(*id.systemLiteral);
        if (isPublic) entity.id.publicId = reader_.records_.copy(*id.publicId);
        if (!accept_behind_ws('N')) return;
        check_word("DATA");
        const Stretch notation = read_simple_name();
        // The notation is only reported; the entity itself does not record it.
        if (events_) events_->unparsedEntityDecl(entity.name, entity.id, reader_.view(notation));
    }

    XmlReader& reader_;
    World& world_;
    Source& in_;
    ParserEventTable* const events_;
    const uint32_t options_;
    std::optional<std::string_view> doctype_;
    Row row_ = Row::XmlBadDtd;
    Stretch entityName_ = {};
};

XmlItem XmlReader::zeqEXDReadProlog() {
    PrologReader(*this).read();
    return item();
}

}  // namespace qorvun
