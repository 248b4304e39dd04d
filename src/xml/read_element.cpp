// XML that is passed over or kept as text: the content of an element, the value of an attribute.
//
// The scanner follows markup just far enough to find the element's end tag. It keeps no stack: end tags are
// counted, not matched, and declarations of namespaces are not read.
#include <charconv>

#include "model/utf8.h"
#include "xml/reader.h"

namespace qorvun {

class XmlReader::ElementScanner {
public:
    ElementScanner(XmlReader& reader, bool copies)
        : reader_(reader),
          in_(reader.in_),
          copies_(copies),
          stops_(copies ? kMarkupOctet | kControlOctet : kMarkupOctet),
          level_(reader.suspendedCount_),
          uncopied_(in_.at) {
        if (copies) reader.gathered_.clear();
    }

    std::string_view scan() {
        for (;;) {
            const char octet = next_markup_or_entity_end(level_);
            if (octet == '&') pass_reference();
            if (octet == '<' && !pass_markup()) break;
        }
        const char* const end = in_.at - 2;
        in_.start = end;
        reader_.read_end_tag();
        if (!isComposed_) return {uncopied_, end};
        copy_up_to(end);
        return reader_.gathered_.text();
    }

private:
    // Reads past the next octet that may be markup.
    char next_markup() {
        if (!reach_markup()) reader_.fail_at_end();
        const char octet = *in_.at++;
        if (is_of(kControlOctet, octet)) reader_.refuse_octet(octet);
        return octet;
    }
    bool reach_markup() {
        in_.at = std::find_if(in_.at, in_.end, [stops = stops_](char octet) { return is_of(stops, octet); });
        return in_.at != in_.end;
    }
    // ... leaving the texts of entities that were entered above `level`.
    char next_markup_or_entity_end(size_t level) {
        while (!reach_markup() && reader_.suspendedCount_ != level) {
            if (reader_.depth_ != in_.depth) reader_.fail_at_end();
            copy_up_to(in_.end);
            reader_.resume();
            uncopied_ = in_.at;
        }
        return next_markup();
    }
    void pass_through(char last) {
        while (next_markup() != last) continue;
    }

    void copy_up_to(const char* end) {
        reader_.gathered_.append({uncopied_, end});
        isComposed_ = true;
    }

    // Behind '&'.
    void pass_reference() {
        const char* const reference = in_.at - 1;
        if (reader_.accept('#')) {
            reader_.read_character_reference();
            return;
        }
        const std::string_view name = reader_.read_entity_name();
        if (!copies_ || predefined_entity(name)) return;
        copy_up_to(reference);
        reader_.enter(reader_.declared_entity(name));
        uncopied_ = in_.at;
    }

    // Behind '<'. False behind the "</" that ends the element.
    bool pass_markup() {
        if (reader_.accept('/')) {
            if (in_.entity && reader_.depth_ == in_.depth) reader_.fail_at_end();
            if (reader_.depth_ == depth_) return false;
            --reader_.depth_;
            pass_through('>');
        } else if (reader_.accept('?')) {
            do pass_through('?');
            while (!reader_.accept('>'));
        } else if (reader_.accept('!')) {
            pass_comment_or_cdata();
        } else {
            pass_start_tag();
        }
        return true;
    }

    void pass_comment_or_cdata() {
        const char kind = reader_.get_byte();
        if (kind == '-') {
            reader_.expect("-", Row::XmlCommentExpected);
            do pass_through('-');
            while (!reader_.accept('-'));
            reader_.expect(">", Row::XmlCommentExpected);
        } else if (kind == '[') {
            reader_.expect("CDATA[", Row::XmlCdataExpected);
            do pass_through(']');
            while (!reader_.rest().starts_with("]>"));
            in_.at += 2;
        } else {
            fail(reader_.world_, Row::XmlBadTagSyntax);
        }
    }

    void pass_start_tag() {
        for (char octet; (octet = next_markup()) != '>';) {
            if (octet == '/') return reader_.expect(">", Row::XmlBadTagSyntax);
            if (octet == '"' || octet == '\'') pass_value(octet);
        }
        ++reader_.depth_;
    }

    void pass_value(char quote) {
        const size_t level = reader_.suspendedCount_;
        for (;;) {
            const char octet = next_markup_or_entity_end(level);
            if (octet == '<') fail(reader_.world_, Row::XmlBadAttribute);
            if (octet == '&') pass_reference();
            if (octet != quote) continue;
            if (reader_.suspendedCount_ == level) return;
            // From an entity's text it must not end the value of the copy either.
            copy_up_to(in_.at - 1);
            reader_.gathered_.append(std::string_view(quote == '"' ? "&quot;" : "&apos;"));
            uncopied_ = in_.at;
        }
    }

    XmlReader& reader_;
    Source& in_;
    const bool copies_;
    const unsigned stops_;
    const size_t level_;  // of the element's own source
    const size_t depth_ = reader_.depth_;
    const char* uncopied_;
    bool isComposed_ = false;
};

void XmlReader::zeqEXDSkipType() {
    ElementScanner(*this, false).scan();
}

std::string_view XmlReader::zeqEXDGetElement() {
    return ElementScanner(*this, true).scan();
}

// ---- attribute values

namespace {

constexpr std::string_view kApostrophe = "&apos;";

// Apostrophes enclose a value that holds a quotation mark.
char quote_for(std::string_view value) {
    return value.find('"') == value.npos ? '"' : '\'';
}

}  // namespace

size_t zeqEXDSmartGetLength(const ExdAttribute& attribute) {
    const std::string_view value = attribute.value;
    return 2 + value.size() + std::ranges::count(value, quote_for(value)) * (kApostrophe.size() - 1);
}

char* zeqEXDSmartCopy(const ExdAttribute& attribute, char* out) {
    const char quote = *out++ = quote_for(attribute.value);
    for (const char octet : attribute.value) {
        if (octet == quote)
            out = std::ranges::copy(kApostrophe, out).out;
        else
            *out++ = octet;
    }
    *out++ = quote;
    return out;
}

char* zeqEXDResolveCharrefs(const ExdAttribute& attribute, char* out) {
    std::string_view rest = attribute.value;
    for (size_t at; (at = rest.find('&')) != rest.npos;) {
        out = std::copy_n(rest.data(), at, out);
        const size_t end = rest.find(';', at);
        const std::string_view name = rest.substr(at + 1, end - at - 1);
        uint32_t code = predefined_entity(name);
        if (!code) {
            const bool isHex = name[1] == 'x';
            std::from_chars(name.data() + 1 + isHex, name.data() + name.size(), code, isHex ? 16 : 10);
        }
        out += intToUTF8Char(reinterpret_cast<uint8_t*>(out), code);
        rest.remove_prefix(end + 1);
    }
    return std::ranges::copy(rest, out).out;
}

}  // namespace qorvun
