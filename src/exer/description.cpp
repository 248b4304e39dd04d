// Searches in the generated tables. Nothing is copied and nothing raised: callers decide what a miss means.
#include "exer/description.h"

#include <cstddef>

#include "model/names.h"

namespace qorvun::exer {

// Generated code was compiled with these layouts.
static_assert(sizeof(ExerRootInfo) == 88 && offsetof(ExerRootInfo, typeInfos) == 16 &&
              offsetof(ExerRootInfo, namespaceCount) == 24 && offsetof(ExerRootInfo, namespaces) == 32 &&
              offsetof(ExerRootInfo, uriIndex) == 40 && offsetof(ExerRootInfo, rootIndex) == 56 &&
              offsetof(ExerRootInfo, prefixStem) == 72 && offsetof(ExerRootInfo, xsiNamespaceIndex) == 80 &&
              offsetof(ExerRootInfo, controlNamespaceIndex) == 82);
static_assert(sizeof(ExerNamespace) == 24 && offsetof(ExerNamespace, uri) == 8 &&
              offsetof(ExerNamespace, prefix) == 16);
static_assert(sizeof(ExerTypeInfo) == 56 && offsetof(ExerTypeInfo, flags2) == 4 &&
              offsetof(ExerTypeInfo, name) == 8 && offsetof(ExerTypeInfo, namespaceIndex) == 16 &&
              offsetof(ExerTypeInfo, details) == 24 && offsetof(ExerTypeInfo, extra) == 32);
static_assert(sizeof(ExerTypeExtra) == 64 && offsetof(ExerTypeExtra, afterEndTag) == 24 &&
              offsetof(ExerTypeExtra, emptyValue) == 32 && offsetof(ExerTypeExtra, table) == 40 &&
              offsetof(ExerTypeExtra, contentComponent) == 48 &&
              offsetof(ExerTypeExtra, anyAttributesComponent) == 50 &&
              offsetof(ExerTypeExtra, alternativeOrder) == 56);
static_assert(sizeof(ExerNamedValues) == 40 && offsetof(ExerNamedValues, count) == 2 &&
              offsetof(ExerNamedValues, table) == 8 && offsetof(ExerNamedValues, index) == 16 &&
              offsetof(ExerNamedValues, longestName) == 32);
static_assert(sizeof(ExerNamedValue32) == 16 && offsetof(ExerNamedValue32, name) == 8 &&
              sizeof(ExerNamedValue64) == 16);
static_assert(sizeof(ExerOrderTable) == 16 && offsetof(ExerOrderTable, orderComponent) == 2 &&
              offsetof(ExerOrderTable, values) == 8 && sizeof(ExerUnionList) == 16);
static_assert(sizeof(ExerChoiceInfo) == 24 && offsetof(ExerChoiceInfo, emptyAlternative) == 16 &&
              sizeof(ExerPositionRow) == 24 && offsetof(ExerPositionRow, insertionPoint) == 16 &&
              sizeof(ExerElementNames) == 24 && offsetof(ExerElementNames, minimumCount) == 16 &&
              offsetof(ExerComponentLookup, positions) == 8);
static_assert(sizeof(QNameIndex) == 32 && offsetof(QNameIndex, unlistedIndex) == 24 &&
              sizeof(QNameNamespaceRow) == 16 && sizeof(QNameNamespaceTable) == 24 &&
              sizeof(QNameResultRow) == 16 && sizeof(QNameResultTable) == 24);

namespace {

// The caller picks Row to suit names.method, since nothing in the untyped table tells what its
// rows are. A wrong choice would read one layout as another.
template <class Row>
std::span<const Row> rows_of(const ExerNamedValues& names) {
    return {static_cast<const Row*>(names.table), names.count};
}

// Goes through the rows in turn, because the index beside them is sorted out by name and can't
// serve a number. Of two rows with the same number, the first gives the name.
template <class Row>
const char* name_in(const ExerNamedValues& names, uint64_t value) {
    for (const Row& row : rows_of<Row>(names))
        if (row.value == value) return row.name;
    return nullptr;
}

// Equal addresses settle it first, so NULL matches NULL: a row without a URI stands for no
// namespace. Texts are compared only for a sought namespace that has a length.
bool is_namespace(const char* listed, SoughtNamespace space) {
    return listed == space.uri ||
           (space.length && listed && compare_listed_name(listed, {space.uri, space.length}) == 0);
}

// The first row whose namespace matches decides alone, even if the name is then not found in it.
// Only a namespace without a row, or an index without a table, leads to unlistedIndex.
uint16_t find_per_namespace(const QNameIndex& index, SoughtNamespace space, std::string_view localName) {
    const auto* const table = static_cast<const QNameNamespaceTable*>(index.table);
    if (!table) return index.unlistedIndex;
    for (const QNameNamespaceRow& row : std::span(table->rows, table->rowCount)) {
        if (!is_namespace(row.uri, space)) continue;
        // Such a row holds the answer itself, whatever the local name is.
        if (row.kind == ZEQ_QNAME_ROW_RESULT) return row.value;
        // Otherwise the value is a position in nameIndexes, so kNotListed must be caught before it
        // is used as one.
        if (row.kind != ZEQ_QNAME_ROW_NAMES || row.value == kNotListed) return kNotListed;
        return zeqEXDFindResult(table->nameIndexes[row.value], localName);
    }
    return index.unlistedIndex;
}

}  // namespace

const char* _zeq_get_named_val(const ExerTypeInfo& info, uint64_t value, unsigned width) {
    const auto* const names = details_of<ExerNamedValues>(info);
    if (!names) return nullptr;
    switch (names->method) {
        case ZEQ_EXER_NAMES_BY_VALUE:
            // Here the number is the position in a table of bare pointers. A negative number
            // arrives as a huge unsigned one and fails the range check.
            return value < names->count ? rows_of<const char*>(*names)[value] : nullptr;
        case ZEQ_EXER_NAMES_32:
            // A stored -1 of four octets arrives sign-extended to 64 bits and is cut to 0xFFFFFFFF
            // to match its row. A wider value stays whole, or else 0x100000001 would pass for 1.
            return name_in<ExerNamedValue32>(*names, width <= 4 ? static_cast<uint32_t>(value) : value);
        case ZEQ_EXER_NAMES_64:
            return name_in<ExerNamedValue64>(*names, value);
        default:
            return nullptr;
    }
}

std::optional<uint64_t> zeqEXDGetNamedValue(const ExerNamedValues* names, std::string_view name) {
    // A missing table and an unknown name both end as kNotListed, so the row is a valid position
    // below this check.
    const uint16_t row = names ? zeqEXDFindResult(names->index, name) : kNotListed;
    if (row == kNotListed) return std::nullopt;
    if (names->method == ZEQ_EXER_NAMES_32) return rows_of<ExerNamedValue32>(*names)[row].value;
    if (names->method == ZEQ_EXER_NAMES_64) return rows_of<ExerNamedValue64>(*names)[row].value;
    // Without a column of numbers the row is the number: the name in row 2 stands for 2.
    return row;
}

// The flags tell which of three structures index.table points to, so they must be tested before
// each cast.
uint16_t find_field_index(const QNameIndex& index, SoughtNamespace space, std::string_view localName) {
    if (localName.empty()) return index.emptyNameIndex;
    if (index.flags & ZEQ_QNAME_PER_NAMESPACE) return find_per_namespace(index, space, localName);
    // Compares addresses only. An equal text at another address counts as a different namespace,
    // so callers pass the table's own pointer, as known_uri returns it.
    if (index.flags & ZEQ_QNAME_ONE_NAMESPACE)
        return space.uri == index.uri
                   ? zeqEXDFindResult(*static_cast<const NameIndex*>(index.table), localName)
                   : index.unlistedIndex;
    // The local name alone picks the row; the namespace stored there must then be the sought one,
    // again by address.
    const auto& table = *static_cast<const QNameResultTable*>(index.table);
    const uint16_t row = zeqEXDFindResult(table.names, localName);
    return row != kNotListed && table.rows[row].uri == space.uri ? table.rows[row].index : kNotListed;
}

unsigned Description::search_URI(std::string_view uri) const {
    if (root_.uriIndex) return zeqEXDFindResult(*root_.uriIndex, uri);
    for (const ExerNamespace& row : namespaces_)
        if (!(row.flags & ZEQ_NAMESPACE_UNUSED) && compare_listed_name(row.uri, uri) == 0)
            return static_cast<unsigned>(&row - namespaces_.data());
    return ZEQ_EXER_NONE;
}

const char* Description::known_uri(std::string_view uri) const {
    if (compare_listed_name(schema_instance_uri(), uri) == 0) return schema_instance_uri();
    // Runs from the last row to the first, so the last of several equal URIs supplies the address.
    for (size_t row = namespaces_.size(); row-- > 0;)
        if (compare_listed_name(namespaces_[row].uri, uri) == 0) return namespaces_[row].uri;
    return nullptr;
}

int Description::find_PDU_by_exer_tag_name(SoughtNamespace space, std::string_view localName) const {
    if (root_.rootIndex) {
        const auto isSought = [&](const ExerNamespace& row) { return is_namespace(row.uri, space); };
        // find_field_index may compare addresses only, so a namespace sought by its text is first
        // swapped for the table's pointer. Without a match it stays as it was.
        if (const auto row = std::ranges::find_if(namespaces_, isSought); row != namespaces_.end())
            space.uri = row->uri;
        const uint16_t pdunum = find_field_index(*root_.rootIndex, space, localName);
        return pdunum == kNotListed ? -1 : pdunum;
    }
    if (!(root_.flags & ZEQ_EXER_SCAN_FOR_ROOTS) || !table_.pduMap) return -1;
    // The result is the type's index taken from the map, not the position in the map.
    for (const uint16_t type : std::span(table_.pduMap, table_.pduCount)) {
        if (type == kNoType || !info(type).name) continue;
        if (is_namespace(uri(info(type).namespaceIndex), space) &&
            compare_listed_name(info(type).name, localName) == 0)
            return type;
    }
    return -1;
}

const char* xml_component_name(const Schema& schema, const FieldRecord& field, const ExerTypeInfo& info) {
    // A name in info counts only under the renaming flag; without the flag, or with no name there,
    // the component's ordinary name is used.
    return has(info, ZEQ_EXER_RENAMED) && info.name ? info.name : component_name(schema, field);
}

}  // namespace qorvun::exer
