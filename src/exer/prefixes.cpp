// Namespaces in XML 1.0, from the writer's side.
#include "exer/prefixes.h"

#include <charconv>

#include "core/memory/work_text.h"
#include "core/namespace_table.h"
#include "xml/name_checks.h"
#include "xml/write_text.h"

namespace qorvun::exer {

namespace {

// No prefix may be bound to it (clause 3).
constexpr std::string_view kXmlnsUri = "http://www.w3.org/2000/xmlns/";

}  // namespace

// A string_view need not end in a zero, so the text is copied to get one that does.
void fail_quoting(World& world, Row row, std::string_view text) {
    WorkText quoted(world);
    quoted.add(text);
    fail(world, row, quoted.c_str());
}

// ---- the outermost element

Prefixes::Prefixes(World& world, XmlOut& out, const Description& description)
    : world_(world),
      out_(out),
      description_(description),
      table_(description.namespaces()),
      rows_(static_cast<RowState*>(work_room(world, table_.size() * sizeof(RowState))), table_.size()),
      bindings_(world),
      byUri_(world) {
    // The rows start as raw work memory, so each is assigned as a whole before its state is
    // changed. unmarked_ counts those that mark() can still take; rows without a URI, predeclared
    // or unused ones are left out from the start.
    for (unsigned row = 0; row < table_.size(); ++row) {
        const ExerNamespace& listed = table_[row];
        const bool isNone = !listed.uri || !*listed.uri,
                   isPredeclared = listed.flags & ZEQ_NAMESPACE_PREDECLARED;
        rows_[row] = {
            0, isNone || isPredeclared || listed.flags & ZEQ_NAMESPACE_UNUSED ? kNeverOnRoot : State{}};
        // In scope with a prefixSize of 0, so prefix_of() gives an empty prefix.
        if (isNone || (isPredeclared && !listed.prefix))
            rows_[row].state |= kInScope;
        else if (isPredeclared)
            put_in_scope(row);
        unmarked_ += !rows_[row].state;
    }
}

// The row must have a prefix, as a string_view can't be made from null; both callers look first.
void Prefixes::put_in_scope(unsigned row) {
    const std::string_view prefix = table_[row].prefix;
    RowState& known = rows_[row];
    known.prefixSize = static_cast<uint32_t>(prefix.size());
    known.state |= kInScope;
    // The qualifier has 15 octets including the colon, which leaves 14 for the prefix: "abc"
    // becomes "abc:" with size 4. For an empty or longer prefix the size stays 0, which tells
    // qualifier() that there is no block to copy.
    if (prefix.empty() || prefix.size() >= sizeof known.qualifier.text) return;
    *std::ranges::copy(prefix, known.qualifier.text).out = ':';
    known.qualifier.size = static_cast<uint8_t>(prefix.size() + 1);
}

// A URI may be listed in several rows, and elements of each of them then go without a prefix. The
// row itself must have a URI, or strcmp() would get null.
void Prefixes::make_default(unsigned row) {
    const char* const uri = table_[row].uri;
    for (size_t i = 0; i < table_.size(); ++i)
        if (i == row || (table_[i].uri && strcmp(table_[i].uri, uri) == 0)) rows_[i].state |= kDefault;
    hasDefault_ = true;
}

// Has to come before mark(), which passes over elements in a default namespace. A row marked
// earlier would be declared with its prefix as well.
void Prefixes::choose_default(const ExerTypeInfo& pdu) {
    const unsigned row = pdu.namespaceIndex;
    if (!description_.allows_default_namespace() || row >= table_.size() ||
        description_.root().flags & ZEQ_EXER_DEFAULT_ONLY_ON_REQUEST)
        return;
    if (rows_[row].state & kInScope || table_[row].flags & ZEQ_NAMESPACE_CHOSEN) return;
    if (std::ranges::any_of(table_, is_chosen_default)) return;
    make_default(firstDefault_ = row);
}

void Prefixes::mark_all() {
    for (unsigned row = 0; row < rows_.size(); ++row) mark(row, false);
}

void Prefixes::settle() {
    const unsigned control = description_.root().controlNamespaceIndex;
    // Marked as for an attribute, so that it gets its own prefix even where it is the default
    // namespace. An index beyond the table is ignored.
    mark(control);
    for (unsigned row = 0; row < rows_.size(); ++row) {
        if (!(rows_[row].state & kMarked)) continue;
        // Only one row without a prefix can become the default: the first one marked, unless a
        // later one is a chosen default. If rows 1 and 2 have none and row 2 is chosen,
        // listedDefault_ goes from 1 to 2, and row 1 with another URI is bound to a generated
        // prefix when a tag asks for it.
        if (table_[row].prefix) {
            put_in_scope(row);
        } else if (!hasDefault_ && (listedDefault_ == ZEQ_EXER_NONE || is_chosen_default(table_[row]))) {
            listedDefault_ = row;
        }
        rootIsNew_ = true;
    }
    if (listedDefault_ != ZEQ_EXER_NONE) make_default(listedDefault_);
    // A default from choose_default() has to be written even if no row was marked.
    hasNew_ = rootIsNew_ |= hasDefault_;
    // A control namespace that is neither in scope nor the default is bound to a prefix now, and
    // goes out with the next declarations.
    if (control < rows_.size())
        controlPrefix_ = rows_[control].state & kInScope ? prefix_of(control) : of_element(control);
}

// ---- other elements

std::optional<std::string_view> Prefixes::find(std::string_view uri, bool mayBeInTable) const {
    if (uri == kXmlNamespace) return "xml";
    const unsigned row = mayBeInTable ? description_.search_URI(uri) : ZEQ_EXER_NONE;
    // A namespace that is only the default has no prefix to give and isn't found here, so of_uri()
    // binds one for it.
    if (row < rows_.size() && rows_[row].state & kInScope && rows_[row].prefixSize) return prefix_of(row);
    const Binding* const binding = byUri_.find<Binding>(uri);
    return binding ? std::optional(binding->prefix) : std::nullopt;
}

std::optional<std::string_view> Prefixes::uri_of(std::string_view prefix) const {
    if (prefix.empty() && !hasDefault_) return "";
    if (prefix.empty()) return table_[firstDefault_ != ZEQ_EXER_NONE ? firstDefault_ : listedDefault_].uri;
    if (prefix == "xml") return kXmlNamespace;
    for (unsigned row = 0; row < rows_.size(); ++row) {
        const ExerNamespace& listed = table_[row];
        if (!listed.prefix || !listed.uri || listed.prefix != prefix) continue;
        // A row that is not in scope everywhere still counts while bind() has its prefix in use.
        const Binding* const bound = byUri_.find<Binding>(listed.uri);
        if (rows_[row].state & kInScope || (bound && bound->prefix == prefix)) return listed.uri;
    }
    const std::string_view stem = prefix_stem(world_);
    // from_chars() leaves place alone if it finds no number or one too large, so it stays out of
    // range. The comparison below refuses endings such as 01 or 1x, which are read as 1 too.
    size_t place = bindings_.size();
    if (prefix.starts_with(stem)) std::from_chars(prefix.begin() + stem.size(), prefix.end(), place);
    const Binding* const made = place < bindings_.size() ? bindings_.data()[place] : nullptr;
    return made && made->prefix == prefix ? std::optional(made->uri) : std::nullopt;
}

std::string_view Prefixes::of_uri(std::string_view uri, bool mayBeInTable) {
    if (const auto prefix = find(uri, mayBeInTable)) return *prefix;
    const unsigned row = mayBeInTable ? description_.search_URI(uri) : ZEQ_EXER_NONE;
    const bool isListed = row < rows_.size();
    // A listed URI is spared the check of its form, but not the other two.
    if (uri.empty() || uri == kXmlnsUri || (!isListed && !zeqEXValidateAnyUri(uri)))
        fail_quoting(world_, Row::XmlWrongUri, uri);
    return bind(uri, isListed ? table_[row].prefix : nullptr);
}

std::string_view Prefixes::bind(std::string_view uri, const char* prefix) {
    // A URI has at most one binding at a time, which lets unbind() erase by URI without losing one
    // of an outer element.
    if (const Binding* const bound = byUri_.find<Binding>(uri)) return bound->prefix;
    auto* const binding = new_work<Binding>(world_, uri, std::string_view());
    if (prefix) {
        binding->prefix = prefix;
    } else {
        // The largest 64-bit number, 18446744073709551615, has 20 digits.
        constexpr size_t kLongestNumber = 20;
        const std::string_view stem = prefix_stem(world_);
        auto* const text = static_cast<char*>(work_room(world_, stem.size() + kLongestNumber));
        char* const number = std::ranges::copy(stem, text).out;
        // The number is the place that the binding is about to get: after two others it is 2.
        // uri_of() goes from the number back to the place, so bindings_ may change only at its
        // end.
        binding->prefix = {text, std::to_chars(number, number + kLongestNumber, bindings_.size()).ptr};
    }
    bindings_.push_back(binding);
    byUri_.put(uri, binding);
    hasNew_ = true;
    return binding->prefix;
}

// declared_ goes back as well, or a new binding at a freed place would not be written.
void Prefixes::unbind(size_t height) {
    for (; bindings_.size() > height; bindings_.pop_back()) byUri_.erase(bindings_.back()->uri);
    declared_ = height;
}

void Prefixes::write_declarations() {
    // The rows of the table are written once. One that is the default and also marked with a
    // prefix is declared both ways, since attributes can't use the default.
    if (std::exchange(rootIsNew_, false)) {
        if (firstDefault_ != ZEQ_EXER_NONE) write_declaration({}, table_[firstDefault_].uri);
        for (unsigned row = 0; row < rows_.size(); ++row)
            if (row == listedDefault_ || (rows_[row].state & kMarked && table_[row].prefix))
                write_declaration(prefix_of(row), table_[row].uri);
    }
    for (; declared_ < bindings_.size(); ++declared_)
        write_declaration(bindings_[declared_]->prefix, bindings_[declared_]->uri);
    hasNew_ = false;
}

void Prefixes::write_declaration(std::string_view prefix, std::string_view uri) {
    out_.write(prefix.empty() ? " xmlns" : " xmlns:");
    out_.write(prefix);
    out_.write("=\"");
    write_utf8_text(out_, uri, {.escapesQuote = true, .refusesControls = true});
    out_.write('"');
}

// ---- attributes

// No name holds a blank, so one keeps it apart from its namespace.
void AttributeNames::add(std::string_view uri, std::string_view name) {
    // watch() has to come first, as names_ is used without a test. Name a in urn:x gives the key
    // "a urn:x", and without a namespace "a ", so the same name in two namespaces is no
    // repetition.
    const size_t size = name.size() + 1 + uri.size();
    auto* const key = static_cast<char*>(work_room(world_, size));
    char* const blank = std::ranges::copy(name, key).out;
    *blank = ' ';
    std::ranges::copy(uri, blank + 1);
    if (names_->find<char>({key, size})) fail_quoting(world_, Row::XmlAttributeRepeated, name);
    names_->put({key, size}, key);
}

}  // namespace qorvun::exer
