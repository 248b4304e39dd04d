// Nothing is refused here. What is wrong with a tag makes a decoder fail, and so deceives nobody.
#include "exer/kept_tag.h"

#include <charconv>

#include "model/utf8.h"
#include "xml/reader.h"
#include "xml/white_space.h"

namespace qorvun::exer {

namespace {

// For every namespace that no name of the specification is in, and for that of an undeclared prefix. It is no
// URI, so no wildcard lists it.
constexpr char kForeignUri[] = " ";

// Leading separators are not skipped and give an empty word, so callers strip them first. Without
// a separator the whole text is the word.
std::string_view first_word(std::string_view text, const char* ends = " \t\n\r") {
    return text.substr(0, text.find_first_of(ends));
}

std::string_view prefix_of(std::string_view name) {
    return name.substr(0, name.find(':') == name.npos ? 0 : name.find(':'));
}
// Without a colon find() gives npos, and npos + 1 wraps to 0, so the whole name is local.
std::string_view local_part(std::string_view name) {
    return name.substr(name.find(':') + 1);
}

// Of what stands between '&' and ';'; 0 when it is no character.
uint32_t referenced_character(std::string_view name) {
    if (!name.starts_with('#')) return static_cast<uint8_t>(predefined_entity(name));
    const bool isHex = name.starts_with("#x");
    uint32_t code = 0;
    // Skips "#" or "#x", so that "#x41" and "#65" both give 65. On a failure or an overflow
    // from_chars() leaves `code` at 0, which means no character.
    std::from_chars(name.begin() + 1 + isHex, name.end(), code, isHex ? 16 : 10);
    return code <= 0x10FFFF ? code : 0;
}

}  // namespace

// A null URI stands for no namespace. All URIs unknown to the description become kForeignUri, so
// they are not told apart from each other.
ExdQName as_decoded_name(const Description& description, std::string_view uri, std::string_view name) {
    if (uri.empty()) return {name, local_part(name), nullptr};
    const char* const known = description.known_uri(uri);
    return {name, local_part(name), known ? known : kForeignUri};
}

// For <a:b c="1">x the name is a:b, and rest_ begins with the blank before c and runs on past the
// tag. rest_ is computed from name_, so name_ has to stay declared first. Both are views into
// `text`, which must outlive this object.
KeptTag::KeptTag(World& world, const Description& description, const Prefixes& prefixes,
                 std::string_view text)
    : world_(world),
      description_(description),
      prefixes_(prefixes),
      name_(first_word(text.substr(1), ">/ \t\n\r")),
      rest_(text.substr(1 + name_.size())) {}

// ---- attributes

template <class Test>
std::optional<KeptTag::Attribute> KeptTag::find_attribute(Test test) const {
    // Goes from one quoted value to the next and returns the first attribute that passes the test;
    // a test that always returns false thus visits them all.
    for (std::string_view rest = rest_;;) {
        // A '>' ends the tag only when it comes before the next quote. One inside a value is
        // passed over, since the search resumes behind the closing quote.
        const size_t open = rest.find_first_of("\"'>");
        const size_t close =
            open == rest.npos || rest[open] == '>' ? rest.npos : rest.find(rest[open], open + 1);
        if (close == rest.npos) return std::nullopt;
        const std::string_view name = first_word(without_leading_space(rest.substr(0, open)), "= \t\n\r");
        const Attribute attribute{prefix_of(name), local_part(name), rest.substr(open + 1, close - open - 1)};
        if (test(attribute)) return attribute;
        rest.remove_prefix(close + 1);
    }
}

// No character is longer than a reference to it.
std::string_view KeptTag::value_of(const Attribute& attribute) const {
    // Without a reference the result is a view of the tag itself, otherwise it lies in work
    // memory. For a&#x41;b eight bytes are reserved and three, aAb, are used.
    std::string_view rest = attribute.written;
    if (rest.find('&') == rest.npos) return rest;
    auto* const start = static_cast<char*>(work_room(world_, rest.size()));
    char* out = start;
    for (size_t at, end; (at = rest.find('&')) != rest.npos && (end = rest.find(';', at)) != rest.npos;) {
        const uint32_t code = referenced_character(rest.substr(at + 1, end - at - 1));
        // What cannot be resolved stays as written, together with all that follows it: `rest`
        // still holds it, and the last copy appends it.
        if (!code) break;
        out = std::copy_n(rest.data(), at, out);
        out += intToUTF8Char(reinterpret_cast<uint8_t*>(out), code);
        rest.remove_prefix(end + 1);
    }
    return {start, std::ranges::copy(rest, out).out};
}

// A default declaration is no attribute in this sense; xmlns:p has the prefix xmlns and so is not
// counted either.
bool KeptTag::has_unqualified_attribute() const {
    return find_attribute([](const Attribute& a) { return a.prefix.empty() && a.local != "xmlns"; })
        .has_value();
}

// A tag may have any number of prefixes, so they are not looked up one by one.
std::optional<ExdQName> KeptTag::type_name() const {
    const std::string_view xsi = description_.schema_instance_uri();
    TextIndex ownPrefixes(world_);
    // Collected in a pass of its own, because a declaration may stand behind the attribute that
    // uses its prefix.
    find_attribute([&](const Attribute& a) {
        if (a.prefix == "xmlns") ownPrefixes.put(a.local, new_work<bool>(world_, value_of(a) == xsi));
        return false;
    });
    const std::optional<Attribute> type = find_attribute([&](const Attribute& a) {
        if (a.prefix.empty() || a.local != "type") return false;
        // The tag's own declaration decides even when it says no; only a prefix not declared here
        // is looked up in the document.
        const bool* const isXsi = ownPrefixes.find<bool>(a.prefix);
        return isXsi ? *isXsi : prefixes_.uri_of(a.prefix) == xsi;
    });
    if (!type) return std::nullopt;
    return resolved(first_word(without_leading_space(value_of(*type))));
}

// ---- namespaces

std::optional<std::string_view> KeptTag::declared(std::string_view prefix) const {
    // An empty prefix asks for xmlns itself. The result for xmlns="" is an empty text, not
    // nullopt, so it still counts as a declaration.
    const std::optional<Attribute> declaration = find_attribute([&](const Attribute& a) {
        return prefix.empty() ? a.prefix.empty() && a.local == "xmlns"
                              : a.prefix == "xmlns" && a.local == prefix;
    });
    return declaration ? std::optional(value_of(*declaration)) : std::nullopt;
}

std::string_view KeptTag::uri_of(std::string_view name) const {
    const std::string_view prefix = prefix_of(name);
    // Comes first, since a declaration in the tag overrides both the document's and the xmlns=""
    // announced by leave_default_namespace().
    if (const std::optional<std::string_view> own = declared(prefix)) return *own;
    if (prefix.empty() && leavesDefault_) return "";
    // An undeclared prefix must not give an empty URI, which would pass for no namespace.
    return prefixes_.uri_of(prefix).value_or(kForeignUri);
}

ExdQName KeptTag::resolved(std::string_view name) const {
    return as_decoded_name(description_, uri_of(name), name);
}

}  // namespace qorvun::exer
