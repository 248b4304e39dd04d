/*
 * Turns the E-XER instructions on a test's types into the tables that ExerRootInfo points to. The
 * constructor sets the order: namespaces come first, since describing a type looks up rows in
 * them, then a description per type, then names for PDUs that still lack one, and the lookups
 * last. Types refer to namespaces by row and to components by index, with ZEQ_EXER_NONE where
 * there is none. The records hold raw pointers, so texts and side tables go into storage that the
 * ExerTable owns and that does not move when more is added.
 */
#include "support/exer_table.h"

#include <algorithm>
#include <cstring>

#include "model/names.h"

namespace qorvun::test {

namespace {

// Components with either instruction belong to the start tag, so content_of passes over them.
constexpr uint32_t kInStartTag = ZEQ_EXER_ATTRIBUTE | ZEQ_EXER_ANY_ATTRIBUTES;
constexpr uint32_t kOnOwnElement = ZEQ_EXER_USE_TYPE | ZEQ_EXER_USE_UNION;

// An explicit name wins. Otherwise the name comes from the kind and tag alone, with underscores
// for spaces, since an XML element name cannot contain a space.
std::string pdu_name(const TypeSpec& spec) {
    if (!spec.name.empty()) return name_of(spec.name.c_str());
    TypeRecord record{};
    record.kind = static_cast<uint32_t>(spec.kind);
    record.universalTag = spec.universalTag;
    std::string name = zeq_typename(record);
    std::ranges::replace(name, ' ', '_');
    return name;
}

}  // namespace

ExerTable::ExerTable(const TypeSet& types, const Exer& options)
    : types_(types), lookups_(options.lookups), infos_(types.types().size()) {
    add_namespaces(options);
    for (const Type& type : types.types()) describe(type);
    // This has to follow the pass above: describe assigns the name from the instructions, and
    // would put null over a name given here.
    for (const Type& pdu : types.pdus())
        if (!info(pdu).name) info(pdu).name = keep_text(pdu_name(types[pdu]));
    // A pass of its own, so that the names and flags of all types are settled when it starts.
    // describe may still set a flag on a type other than the one it is given.
    for (const Type& type : types.types()) add_lookups(type);
    if (!(options.rootFlags & ZEQ_EXER_SCAN_FOR_ROOTS)) add_root_index();
    root_.flags = options.rootFlags;
    root_.typeInfos = infos_.data();
    root_.prefixStem = "ns";
}

// ---- namespaces

void ExerTable::add_namespaces(const Exer& options) {
    bool usesXsi = false;
    for (const Type& type : types_.types()) {
        const Instructions& exer = types_[type].exer;
        usesXsi |=
            exer.flags & (ZEQ_EXER_USE_TYPE | ZEQ_EXER_USE_NIL) || exer.flags2 & ZEQ_EXER_IDENTIFIED_BY_TYPE;
        // The first type with a URI fixes both its row and its prefix; a different prefix on a
        // later type has no effect.
        if (!exer.uri.empty() && row_of(exer.uri) == ZEQ_EXER_NONE)
            namespaces_.push_back(
                {0, keep_text(exer.uri), exer.prefix.empty() ? nullptr : keep_text(exer.prefix)});
    }
    // These go in without a check for duplicates. If a type has the same URI, row_of still finds
    // the type's row, which comes first.
    namespaces_.insert(namespaces_.end(), options.namespaces.begin(), options.namespaces.end());
    // Wildcard URIs need rows because restriction takes their text from there. The prefix made
    // here carries the row number: with two rows present, the next one gets "w2".
    for (const Type& type : types_.types())
        for (const std::string& uri : types_[type].exer.wildcard.value_or(Wildcard{}).uris)
            if (!uri.empty() && row_of(uri) == ZEQ_EXER_NONE)
                namespaces_.push_back(
                    {0, keep_text(uri), keep_text("w" + std::to_string(namespaces_.size()))});
    // Read before the push, the size is the row that the xsi entry is about to get. The entry goes
    // in even if no type needs it, marked as unused, so the index is valid either way.
    root_.xsiNamespaceIndex = static_cast<uint16_t>(namespaces_.size());
    namespaces_.push_back({static_cast<uint16_t>(usesXsi ? 0 : ZEQ_NAMESPACE_UNUSED),
                           "http://www.w3.org/2001/XMLSchema-instance", "xsi"});
    root_.controlNamespaceIndex = options.controlNamespace ? row_of(options.controlNamespace) : ZEQ_EXER_NONE;
    root_.namespaceCount = static_cast<int32_t>(namespaces_.size());
    // Taken last, since a push_back can move the rows.
    root_.namespaces = namespaces_.data();
}

uint16_t ExerTable::row_of(const std::string& uri) const {
    for (size_t row = 0; row < namespaces_.size(); ++row)
        if (uri == namespaces_[row].uri) return static_cast<uint16_t>(row);
    return ZEQ_EXER_NONE;
}

// Sorts by the octets of the names. A null name counts as empty and so comes before the others.
NameIndex ExerTable::sorted_index(std::vector<NameIndexEntry> entries) {
    std::ranges::sort(entries, {},
                      [](const NameIndexEntry& e) { return std::string_view(e.name ? e.name : ""); });
    const auto count = static_cast<uint16_t>(entries.size());
    return {NAME_INDEX_SORTED, keep_one(NameIndexList{count, keep(std::move(entries))})};
}

// Null if the wildcard lists no URIs. An empty URI becomes an entry with a null name. Any other
// must have got its row in add_namespaces, because the result of row_of is used as an index
// unchecked.
const NamespaceRestriction* ExerTable::restriction(const Wildcard& wildcard) {
    if (wildcard.uris.empty()) return nullptr;
    std::vector<NameIndexEntry> entries;
    for (const std::string& uri : wildcard.uris)
        entries.push_back({uri.empty() ? nullptr : namespaces_[row_of(uri)].uri, 0});
    return keep_one(NamespaceRestriction{wildcard.except ? NAMESPACES_EXCEPT : 0, sorted_index(entries)});
}

// ---- what follows from the types

// The component that stands in the SEQUENCE's own element: under USE-NIL, or as its only text.
std::optional<size_t> ExerTable::content_of(const TypeSpec& spec) const {
    // Collects what is neither special nor in the start tag. With USE-ORDER and the components
    // order, an attribute x, and b, only index 2 is left. Two candidates or none mean that there
    // is no content component, even under USE-NIL.
    std::vector<size_t> content;
    for (size_t i = special_components(spec); i < spec.components.size(); ++i)
        if (!has(spec.components[i].type, kInStartTag)) content.push_back(i);
    if (content.size() != 1) return std::nullopt;
    const Type& only = spec.components[content[0]].type;
    const bool isContent =
        spec.exer.flags & ZEQ_EXER_USE_NIL || (has(only, ZEQ_EXER_UNTAGGED) && is_text(only));
    return isContent ? std::optional(content[0]) : std::nullopt;
}

// Character-encodable (X.693 20.2).
bool ExerTable::is_text(const Type& type) const {
    if (has(type, ZEQ_EXER_LIST | ZEQ_EXER_USE_UNION | ZEQ_EXER_USE_QNAME | ZEQ_EXER_BASE64)) return true;
    const TypeSpec& spec = types_[type];
    // These two are empty elements such as <true/> by default, so they count as text only if an
    // instruction makes them so. ZEQ_EXER_TEXT is in flags2, which has() does not look at.
    if (family_of(spec) == Family::Boolean || family_of(spec) == Family::Enumerated)
        return has(type, ZEQ_EXER_MODIFIED_ENCODINGS | ZEQ_EXER_USE_NUMBER) ||
               spec.exer.flags2 & ZEQ_EXER_TEXT;
    // Relies on the order of the enumerators in Family: those before Any count as text.
    return family_of(spec) < Family::Any && !has(type, ZEQ_EXER_ANY_ELEMENT);
}

// Looks through whatever adds no element of its own: the items of a LIST, the alternatives under
// USE-TYPE or USE-UNION, and the text content of a SEQUENCE. A component with its own element does
// not count, as that element's type answers for itself.
bool ExerTable::holds_qnames(const Type& type) const {
    const TypeSpec& spec = types_[type];
    if (has(type, ZEQ_EXER_USE_QNAME)) return true;
    if (has(type, ZEQ_EXER_LIST)) return holds_qnames(spec.inner.front());
    if (has(type, kOnOwnElement))
        return std::ranges::any_of(spec.components, [&](const Member& m) { return holds_qnames(m.type); });
    const auto content = family_of(spec) == Family::Components ? content_of(spec) : std::nullopt;
    return content && is_text(spec.components[*content].type) && holds_qnames(spec.components[*content].type);
}

// The type in which a DEFAULT-FOR-EMPTY text is to be read. With EMBED-VALUES the first component
// is the list of text pieces, so it is that list's item type; otherwise it is the content
// component's type, or the type itself.
Type ExerTable::empty_value_type(const Type& type) const {
    const TypeSpec& spec = types_[type];
    if (has(type, ZEQ_EXER_EMBED_VALUES)) return types_[spec.components[0].type].inner.front();
    const auto content = family_of(spec) == Family::Components ? content_of(spec) : std::nullopt;
    return content ? spec.components[*content].type : type;
}

void ExerTable::describe(const Type& type) {
    const TypeSpec& spec = types_[type];
    const Instructions& exer = spec.exer;
    ExerTypeInfo& info = this->info(type);
    const auto textOrNone = [&](const std::string& text) { return text.empty() ? nullptr : keep_text(text); };
    info.flags = exer.flags;
    // Added to the flags rather than assigned: a list described earlier may already have set
    // ZEQ_EXER_BARE_ITEM on this type.
    info.flags2 |= exer.flags2 | (holds_qnames(type) ? ZEQ_EXER_HOLDS_QNAMES : 0);
    info.name = textOrNone(exer.name);
    info.namespaceIndex = row_of(exer.uri);
    // One pointer with two meanings: a namespace restriction for a type with a wildcard, otherwise
    // the named values. A wildcard without URIs leaves it null.
    info.details = exer.wildcard ? static_cast<const void*>(restriction(*exer.wildcard)) : named_values(spec);

    // Kept even if it turns out to be empty, since the steps below write to it and emptyValues_
    // may hold the address of its slot.
    ExerTypeExtra& extra = *keep_one(
        ExerTypeExtra{textOrNone(exer.remarks.beforeStartTag), textOrNone(exer.remarks.afterStartTag),
                      textOrNone(exer.remarks.beforeEndTag), textOrNone(exer.remarks.afterEndTag), nullptr,
                      nullptr, ZEQ_EXER_NONE, ZEQ_EXER_NONE, nullptr});
    if (exer.emptyValue)
        emptyValues_.push_back({types_.index(empty_value_type(type)), *exer.emptyValue, &extra.emptyValue});
    if (family_of(spec) == Family::Components) describe_components(spec, info, extra);
    if (family_of(spec) == Family::Choice) describe_alternatives(spec, info, extra);
    if (is_list(spec)) describe_list(spec, info);

    const bool hasRemarks =
        extra.beforeStartTag || extra.afterStartTag || extra.beforeEndTag || extra.afterEndTag;
    // Tests both indexes at once, which works only if ZEQ_EXER_NONE has all 16 bits set: the AND
    // then equals it just when neither index was given.
    const bool namesComponents = (extra.contentComponent & extra.anyAttributesComponent) != ZEQ_EXER_NONE;
    // Must come after the describe_ calls, which fill in the table, the order and the indexes. The
    // instruction for the empty value is tested instead of the slot, because the slot is still
    // null here.
    if (hasRemarks || namesComponents || exer.emptyValue || extra.table || extra.alternativeOrder)
        info.extra = &extra;
}

void ExerTable::describe_components(const TypeSpec& spec, ExerTypeInfo& info, ExerTypeExtra& extra) {
    // The indexes stored below are positions in this list, which need not match those in
    // spec.components.
    const std::vector<Member> components = types_.components(spec);
    for (size_t i = 0; i < components.size(); ++i) {
        if (has(components[i].type, ZEQ_EXER_ATTRIBUTE)) info.flags2 |= ZEQ_EXER_HAS_ATTRIBUTES;
        if (!has(components[i].type, ZEQ_EXER_ANY_ATTRIBUTES)) continue;
        info.flags2 |= ZEQ_EXER_HAS_ANY_ATTRIBUTES;
        extra.anyAttributesComponent = static_cast<uint16_t>(i);
    }
    if (const auto content = content_of(spec)) {
        const Member& member = spec.components[*content];
        // content_of counts in spec.components, so the component is looked up again by its name.
        extra.contentComponent = static_cast<uint16_t>(
            std::ranges::find(components, member.name, &Member::name) - components.begin());
        if (is_text(member.type)) info.flags2 |= ZEQ_EXER_SIMPLE_CONTENT;
        if (has(member.type, ZEQ_EXER_USE_UNION)) info.flags2 |= ZEQ_EXER_CONTENT_SHAPES_TAG;
    }
    if (spec.exer.flags & ZEQ_EXER_USE_ORDER) {
        extra.table = order_table(spec);
        if (!extra.table) info.flags2 |= ZEQ_EXER_NO_ORDER_TABLE;
    }
}

// None when the enumerators count the components behind the special ones.
const ExerOrderTable* ExerTable::order_table(const TypeSpec& spec) {
    // The component for USE-ORDER is the last special one: index 1 behind that for EMBED-VALUES,
    // otherwise 0. The enumeration that names the components is its item type.
    const size_t specials = special_components(spec);
    const std::vector<NamedNumber>& names =
        types_[types_[spec.components[specials - 1].type].inner.front()].names;
    const bool isNil = spec.exer.flags & ZEQ_EXER_USE_NIL;
    // Under USE-NIL the order is that of the components inside the content component, so there
    // must be one, and no special components precede them.
    const TypeSpec& ordered = isNil ? types_[spec.components[*content_of(spec)].type] : spec;
    std::vector<uint32_t> values;
    bool counts = true;
    // Example with the components order, a, b: the enumerators a(0), b(1) give 0 + 1 = 1 and 1 + 1
    // = 2, which are the positions, so no table is needed. With a(1), b(0) the table is
    // UINT32_MAX, 1, 0. A component without an enumerator, such as an attribute, still takes up a
    // position and so shifts those behind it.
    for (const Member& component : types_.components(ordered)) {
        const auto name = std::ranges::find(names, component.name, &NamedNumber::name);
        if (name != names.end()) counts &= name->value + (isNil ? 0 : specials) == values.size();
        values.push_back(name == names.end() ? UINT32_MAX : static_cast<uint32_t>(name->value));
    }
    if (counts) return nullptr;
    return keep_one(ExerOrderTable{static_cast<uint16_t>(values.size()), static_cast<uint16_t>(specials - 1),
                                   keep(values)});
}

void ExerTable::describe_alternatives(const TypeSpec& spec, ExerTypeInfo& info, ExerTypeExtra& extra) {
    const Instructions& exer = spec.exer;
    const auto any = [&](auto test) {
        return std::ranges::any_of(spec.components,
                                   [&](const Member& m) { return test(types_[m.type].exer); });
    };
    if (exer.flags & ZEQ_EXER_USE_TYPE &&
        any([](const Instructions& i) { return i.flags & ZEQ_EXER_USE_UNION; }))
        info.flags2 |= ZEQ_EXER_CONTENT_SHAPES_TAG;
    if (exer.flags & ZEQ_EXER_USE_UNION &&
        !any([](const Instructions& i) { return i.flags2 & ZEQ_EXER_IDENTIFIED_BY_TYPE; }))
        info.flags2 |= ZEQ_EXER_NO_TYPE_ATTRIBUTE;
    if (!exer.alternativeOrder.empty()) extra.alternativeOrder = keep(exer.alternativeOrder);
    // The slot that holds an ExerOrderTable for a SEQUENCE holds an ExerUnionList here, so a
    // reader must go by the kind of type. A list that is given but empty still yields a table,
    // with the count 0.
    if (const auto& typed = exer.typedAlternatives)
        extra.table = keep_one(ExerUnionList{static_cast<uint32_t>(typed->size()), keep(*typed)});
}

// Values that are elements already get none around them (X.680 26.5), unless the list names its items.
void ExerTable::describe_list(const TypeSpec& spec, ExerTypeInfo& info) {
    if (spec.exer.flags & ZEQ_EXER_LIST) return;
    info.flags2 |= ZEQ_EXER_NAMES_ITEMS;
    const Type& item = spec.inner.front();
    const Family family = family_of(types_[item]);
    const bool isElement = family == Family::Boolean || family == Family::Enumerated ||
                           family == Family::Null || family == Family::Choice;
    // The flag goes to the item type, not to the list. A BOOLEAN item is <true/> by itself, but
    // with a modified encoding it is text and needs an element around it.
    if (isElement && spec.elementName.empty() && !has(item, kOnOwnElement | ZEQ_EXER_MODIFIED_ENCODINGS))
        this->info(item).flags2 |= ZEQ_EXER_BARE_ITEM;
}

const ExerNamedValues* ExerTable::named_values(const TypeSpec& spec) {
    std::vector<NamedNumber> names = spec.names;
    names.insert(names.end(), spec.additionNames.begin(), spec.additionNames.end());
    if (family_of(spec) == Family::Boolean && !spec.exer.texts.empty()) names = {{"false", 0}, {"true", 1}};
    if (names.empty()) return nullptr;

    ExerNamedValues record{ZEQ_EXER_NAMES_BY_VALUE, static_cast<uint16_t>(names.size()), nullptr, {}, 0};
    std::vector<const char*> byValue;
    std::vector<ExerNamedValue32> narrow;
    std::vector<ExerNamedValue64> wide;
    std::vector<NameIndexEntry> entries;
    for (NamedNumber& named : names) {
        for (const auto& [identifier, text] : spec.exer.texts)
            if (named.name == identifier) named.name = text;
        // A table indexed by value works only while each value equals its position. The names
        // a(0), b(1) keep it; a(0), c(5) fail at position 1, and the record changes to pairs of
        // value and name, 64 bits wide if the type is wider than 4 octets.
        if (named.value != static_cast<int64_t>(byValue.size()))
            record.method = spec.width > 4 ? ZEQ_EXER_NAMES_64 : ZEQ_EXER_NAMES_32;
        const char* const name = keep_text(named.name);
        // The index leads to the position in the table, not to the value.
        entries.push_back({name, static_cast<uint16_t>(byValue.size())});
        byValue.push_back(name);
        narrow.push_back({static_cast<uint32_t>(named.value), name});
        wide.push_back({static_cast<uint64_t>(named.value), name});
        record.longestName = std::max(record.longestName, static_cast<uint32_t>(named.name.size()));
    }
    // The three forms are built side by side and the method picks one, so the ZEQ_EXER_NAMES_
    // constants must be 0, 1 and 2 in this order.
    const void* const tables[] = {keep(byValue), keep(narrow), keep(wide)};
    record.table = tables[record.method];
    record.index = name_index(entries);
    return keep_one(record);
}

}  // namespace qorvun::test
