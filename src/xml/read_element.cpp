// XML that is passed over or kept as text: the content of an element, the value of an attribute.
//
// Markup is followed just far enough to find the element's end tag. There is no stack: end tags are counted,
// not matched, and declarations of namespaces are not read. What is added here are the references.
#include <charconv>

#include "model/utf8.h"
#include "xml/markup.h"
#include "xml/reader.h"

namespace qorvun {

class XmlReader::ElementScanner {
public:
    ElementScanner(XmlReader& reader, bool copies)
        : reader_(reader),
          in_(reader.in_),
          copies_(copies),
          refused_(copies ? kControlOctet : 0),
          level_(reader.suspendedCount_),
          uncopied_(in_.at) {
        if (copies) reader.gathered_.clear();
    }

    std::string_view scan() {
        for (;;) {
            if (next_of(kOpeningOctet, level_) == '&')
                pass_reference();
            else if (!pass_markup())
                break;
        }
        const char* const end = in_.at - 2;
        in_.start = end;
        reader_.read_end_tag();
        if (!isComposed_) return {uncopied_, end};
        copy_up_to(end);
        return reader_.gathered_.text();
    }

private:
    const char* find_octet(unsigned classes, const char* end) const {
        return std::find_if(in_.at, end,
                            [stops = classes | refused_](char octet) { return is_of(stops, octet); });
    }
    char take_octet() {
        const char octet = reader_.get_byte();
        if (is_of(refused_, octet)) reader_.refuse_octet(octet);
        return octet;
    }
    // Reads past the next octet of these classes, leaving the texts of entities that were entered above
    // `level`.
    char next_of(unsigned classes, size_t level) {
        while ((in_.at = find_octet(classes, in_.end)) == in_.end && reader_.suspendedCount_ != level) {
            if (reader_.depth_ != in_.depth) reader_.fail_at_end();
            copy_up_to(in_.end);
            reader_.resume();
            uncopied_ = in_.at;
        }
        return take_octet();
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

    // Behind '<'. False behind the "</" that ends the element. No markup reaches beyond its source.
    bool pass_markup() {
        const char* const start = in_.at - 1;
        if (reader_.accept('/')) {
            if (in_.entity && reader_.depth_ == in_.depth) reader_.fail_at_end();
            if (reader_.depth_ == depth_) return false;
        }
        const Markup markup = scan_markup({start, in_.end});
        const char* const end = start + markup.size;
        const bool hasValues = markup.kind == Markup::StartTag || markup.kind == Markup::EmptyTag;
        while ((in_.at = find_octet(hasValues ? kMarkupOctet : 0, end)) != end) {
            // The last octet opens no value: it ends the tag, or is at fault.
            if (const char octet = take_octet(); in_.at != end && (octet == '"' || octet == '\''))
                pass_value(octet);
        }
        if (markup.fault) refuse(markup.fault);
        reader_.depth_ += markup.kind == Markup::StartTag;
        reader_.depth_ -= markup.kind == Markup::EndTag;
        return true;
    }

    [[noreturn]] void refuse(Markup::Fault fault) {
        if (fault == Markup::Unfinished) reader_.fail_at_end();
        fail(reader_.world_, fault == Markup::BadComment   ? Row::XmlCommentExpected
                             : fault == Markup::BadSection ? Row::XmlCdataExpected
                                                           : Row::XmlBadTagSyntax);
    }

    // Behind its quote.
    void pass_value(char quote) {
        const size_t level = reader_.suspendedCount_;
        for (;;) {
            const char octet = next_of(kMarkupOctet | kOpeningOctet, level);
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
    const unsigned refused_;  // classes of octets
    const size_t level_;      // of the element's own source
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
