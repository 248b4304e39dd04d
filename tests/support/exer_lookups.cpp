// What a compiler works out for the decoder of E-XER: which elements may come where, and indexes of names.
#include <algorithm>
#include <set>

#include "model/name_index.h"
#include "support/exer_table.h"

namespace qorvun::test {

namespace {

// A removed member isn't mandatory either, as its mark lies within the bits of ZEQ_FIELD_DEFAULT.
bool is_mandatory(const Member& member) {
    return !(member.flags & (ZEQ_FIELD_DEFAULT | ZEQ_FIELD_ADDITION | ZEQ_FIELD_IN_GROUP));
}

// ZEQ_FIELD_DEFAULT serves as a mask of several bits here, so the result has to be compared, not
// just tested for nonzero.
bool is_removed(const Member& member) {
    return (member.flags & ZEQ_FIELD_DEFAULT) == ZEQ_FIELD_REMOVED;
}

}  // namespace

// ---- indexes

// Few buckets, so that there are chains.
NameIndex ExerTable::name_index(std::vector<NameIndexEntry> entries) {
    // One name needs neither sorting nor hashing, whatever lookups were asked for.
    if (entries.size() == 1) return {NAME_INDEX_ONE, keep(entries)};
    if (lookups_ != Lookups::Hashed) return sorted_index(entries);
    constexpr uint32_t kSeed = 7;
    // From three entries on there are fewer buckets than entries, so at least one chain arises: 4
    // entries get 3 buckets.
    const auto buckets = static_cast<uint16_t>(entries.size() / 2 + 1);
    // The first rows are the heads of the buckets; rows that are pushed out of a head go behind
    // them and are reached only through a chain.
    std::vector<NameIndexHashEntry> table(buckets, {nullptr, kNotListed, kNotListed});
    for (const auto& [name, index] : entries) {
        const size_t head = name_hash(kSeed, name) % buckets;
        // The newest entry takes the head and the old head moves to the end. With 3 buckets, A, B
        // and C in the same one leave C at the head, B in row 4 and A in row 3, linked in that
        // order.
        if (table[head].name) table.push_back(NameIndexHashEntry(table[head]));
        // The old name is read before the head is overwritten; it tells whether a row was just
        // moved and must be linked.
        table[head] = {name, table[head].name ? static_cast<uint16_t>(table.size() - 1) : kNotListed, index};
    }
    return {NAME_INDEX_HASH, keep_one(NameIndexHash{keep(table), kSeed, buckets})};
}

// None unless the names alone tell the candidate.
const QNameIndex* ExerTable::qname_index(const Claims& claims) {
    // An open claim accepts names that can't be listed, and an ambiguous name has two candidates,
    // so an index would mislead in both cases.
    if (lookups_ == Lookups::None || claims.names.empty() || claims.isOpen || claims.isAmbiguous)
        return nullptr;
    // Grouped by the pointer, not by the text: equal URIs fall together because each comes from
    // its row in namespaces_. Null is the absent namespace.
    std::map<const char*, std::vector<NameIndexEntry>> spaces;
    std::set<std::string> locals;
    std::vector<NameIndexEntry> rowNumbers;
    std::vector<QNameResultRow> results;
    for (const auto& [name, index] : claims.names) {
        const char* const uri = name.first.empty() ? nullptr : namespaces_[row_of(name.first)].uri;
        const char* const local = keep_text(name.second);
        spaces[uri].push_back({local, index});
        locals.insert(local);
        // The row number is taken before the next line adds that row.
        rowNumbers.push_back({local, static_cast<uint16_t>(results.size())});
        results.push_back({uri, index});
    }
    QNameIndex index{0, nullptr, nullptr, kNotListed, kNotListed};
    if (spaces.size() == 1) {
        index.flags = ZEQ_QNAME_ONE_NAMESPACE;
        index.uri = spaces.begin()->first;
        index.table = keep_one(name_index(spaces.begin()->second));
    } else if (lookups_ == Lookups::Hashed && locals.size() == results.size()) {
        index.table = keep_one(QNameResultTable{name_index(rowNumbers), keep(results)});
    } else {
        std::vector<QNameNamespaceRow> rows;
        std::vector<NameIndex> indexes;
        for (const auto& [uri, entries] : spaces) {
            // The row refers to the index that the next line appends, so the order of the two
            // matters.
            rows.push_back({uri, ZEQ_QNAME_ROW_NAMES, static_cast<uint16_t>(indexes.size())});
            indexes.push_back(name_index(entries));
        }
        index.flags = ZEQ_QNAME_PER_NAMESPACE;
        index.table =
            keep_one(QNameNamespaceTable{static_cast<uint32_t>(rows.size()), keep(rows), keep(indexes)});
    }
    return keep_one(index);
}

// ---- which elements a value may begin with

void ExerTable::claim_name(Claims& claims, const std::string& identifier, const Type& type,
                           size_t candidate) const {
    // emplace keeps the first claim. The same candidate may claim a name again without harm;
    // another candidate makes the claims ambiguous.
    const Instructions& exer = types_[type].exer;
    const auto [listed, isNew] =
        claims.names.emplace(std::pair(exer.uri, exer.name.empty() ? identifier : exer.name), candidate);
    claims.isAmbiguous |= listed->second != candidate;
}

void ExerTable::claim(Claims& claims, const std::string& identifier, const Type& type,
                      size_t candidate) const {
    // An untagged type has no element of its own, so what it contains claims names on behalf of
    // the same candidate.
    if (has(type, ZEQ_EXER_ANY_ELEMENT))
        claims.isOpen = true;
    else if (has(type, ZEQ_EXER_UNTAGGED))
        claim_content(claims, type, candidate);
    else
        claim_name(claims, identifier, type, candidate);
}

void ExerTable::claim_content(Claims& claims, const Type& type, size_t candidate) const {
    const TypeSpec& spec = types_[type];
    // Text begins with no element, so it claims nothing.
    if (is_text(type)) return;
    if (family_of(spec) == Family::Components || family_of(spec) == Family::Choice) {
        const std::vector<Member> members = types_.components(spec);
        // In a sequence only the components up to the first one that must appear can come first;
        // in a set or a choice, all can.
        for (const size_t i : elements_from(spec, 0, spec.kind == Kind::Sequence))
            claim(claims, members[i].name, members[i].type, candidate);
    } else if (is_list(spec) && !spec.elementName.empty()) {
        claim(claims, spec.elementName, spec.inner.front(), candidate);
    } else if (is_list(spec) && family_of(types_[spec.inner.front()]) == Family::Choice) {
        claim_content(claims, spec.inner.front(), candidate);
    } else {
        // What such content begins with can't be listed, so any name has to be accepted.
        claims.isOpen = true;
    }
}

// The components or alternatives whose element may come next.
std::vector<size_t> ExerTable::elements_from(const TypeSpec& spec, size_t first, bool inOrder) const {
    const std::vector<Member> members = types_.components(spec);
    // USE-ORDER lets the elements come in another order, so even a sequence has no first mandatory
    // one to stop at.
    inOrder &= !(spec.exer.flags & ZEQ_EXER_USE_ORDER);
    std::vector<size_t> found;
    for (size_t i = std::max(first, special_components(spec)); i < members.size(); ++i) {
        const Member& member = members[i];
        // In the table's list but not in the spec's own: a component that was added to the type,
        // which has no element to look for.
        const bool isHolder =
            std::ranges::find(spec.components, member.name, &Member::name) == spec.components.end();
        if (isHolder || is_removed(member) || has(member.type, ZEQ_EXER_ATTRIBUTE | ZEQ_EXER_ANY_ATTRIBUTES))
            continue;
        found.push_back(i);
        // Nothing behind a mandatory element can come before it. With a optional, b mandatory and
        // c, position 0 gives a and b, position 2 gives c. If b may be empty, c can follow at
        // once, so the search goes on.
        if (inOrder && is_mandatory(member) && !may_be_empty(member.type)) break;
    }
    return found;
}

ExerTable::Claims ExerTable::claims_from(const TypeSpec& spec, size_t first, bool inOrder) const {
    const std::vector<Member> members = types_.components(spec);
    const std::vector<size_t> candidates = elements_from(spec, first, inOrder);
    Claims claims;
    for (const size_t i : candidates) claim(claims, members[i].name, members[i].type, i);
    // An open candidate accepts the names of the others as well; alone, it leaves nothing to
    // choose.
    claims.isAmbiguous |= claims.isOpen && candidates.size() > 1;
    return claims;
}

// Tells whether a value can be encoded without any element. A type that isn't untagged has its own
// tags, so it can't. A list can if it may have no items or if its items may be empty, a choice if
// one alternative can, and a sequence or set if every mandatory component can.
bool ExerTable::may_be_empty(const Type& type) const {
    const TypeSpec& spec = types_[type];
    if (!has(type, ZEQ_EXER_UNTAGGED)) return false;
    if (is_list(spec)) return !spec.size || spec.size->lower == 0 || may_be_empty(spec.inner.front());
    const auto isEmpty = [&](const Member& member) { return may_be_empty(member.type); };
    if (family_of(spec) == Family::Choice) return std::ranges::any_of(spec.components, isEmpty);
    return family_of(spec) == Family::Components &&
           std::ranges::all_of(spec.components,
                               [&](const Member& m) { return !is_mandatory(m) || isEmpty(m); });
}

bool ExerTable::is_constrained(const Type& type, std::set<unsigned>& seen) const {
    // Types may refer to themselves. One that was seen answers false, which loses nothing, as its
    // own visit reports what it finds. The caller starts with an empty set.
    if (!seen.insert(types_.index(type)).second) return false;
    const TypeSpec& spec = types_[type];
    const auto inside = [&](const Type& part) { return is_constrained(part, seen); };
    return spec.statedRange || spec.statedSize || !spec.statedAlphabet.empty() || !spec.constraints.empty() ||
           spec.relation || std::ranges::any_of(spec.inner, inside) ||
           std::ranges::any_of(spec.components, inside, &Member::type);
}

// ---- the records; without indexes, only those that say something else

void ExerTable::add_lookups(const Type& type) {
    const TypeSpec& spec = types_[type];
    ExerTypeInfo& info = this->info(type);
    std::set<unsigned> seen;
    if (is_constrained(type, seen)) info.flags2 |= ZEQ_EXER_CHECKED;
    if (may_be_empty(type)) info.flags2 |= ZEQ_EXER_MAY_BE_EMPTY;
    if (std::ranges::any_of(spec.components, [](const Member& m) { return !m.defaultText.empty(); }))
        info.flags2 |= ZEQ_EXER_HAS_DEFAULTS;
    // A null result is fine: it means that there is nothing to say beyond the type's other
    // information.
    if (family_of(spec) == Family::Components && !has(type, ZEQ_EXER_USE_QNAME))
        info.details = component_lookup(type);
    if (family_of(spec) == Family::Choice) info.details = choice_info(spec);
    if (is_list(spec) && !has(type, ZEQ_EXER_ANY_ATTRIBUTES)) info.details = element_names(spec);
}

bool ExerTable::comes_in_any_order(const Type& type) const {
    if (types_[type].kind == Kind::Set || has(type, ZEQ_EXER_USE_ORDER)) return true;
    // The content of an outer type with USE-NIL and USE-ORDER is reordered too, though its own
    // instructions don't show it. content_of is dereferenced only after the USE-NIL test.
    return std::ranges::any_of(types_.types(), [&](const Type& outer) {
        const TypeSpec& spec = types_[outer];
        return has(outer, ZEQ_EXER_USE_ORDER) && has(outer, ZEQ_EXER_USE_NIL) &&
               types_.index(spec.components[*content_of(spec)].type) == types_.index(type);
    });
}

const ExerComponentLookup* ExerTable::component_lookup(const Type& type) {
    const TypeSpec& spec = types_[type];
    const std::vector<Member> members = types_.components(spec);
    const bool inOrder = !comes_in_any_order(type);
    Claims attributes;
    std::vector<ExerPositionRow> rows;
    // The point where unknown extensions belong: first the stated start, counted from 1 with 0 for
    // none, then behind the last addition or group member that the loop meets.
    uint32_t point = spec.extensionStart ? spec.extensionStart - 1 : ZEQ_EXER_NONE;
    for (size_t i = 0; i < members.size(); ++i) {
        if (has(members[i].type, ZEQ_EXER_ATTRIBUTE) && !is_removed(members[i]))
            claim_name(attributes, members[i].name, members[i].type, i);
        if (members[i].flags & (ZEQ_FIELD_ADDITION | ZEQ_FIELD_IN_GROUP))
            point = static_cast<uint32_t>(i + 1);
        // Without an order, one row for the whole type suffices. The skip comes last because
        // attributes and the insertion point need every member.
        if (!inOrder && i > 0) continue;
        const Claims claims = claims_from(spec, i, inOrder);
        rows.push_back({claims.isAmbiguous ? ZEQ_EXER_AMBIGUOUS : 0, qname_index(claims), ZEQ_EXER_NONE});
    }
    // A point at the end of the members goes without saying; only one with members behind it is
    // recorded.
    const bool saysMore = point < members.size() || std::ranges::any_of(rows, &ExerPositionRow::flags);
    if (rows.empty() || (lookups_ == Lookups::None && !saysMore)) return nullptr;
    // Set before the rows are copied below, and in the first row only.
    if (point < members.size()) rows[0].insertionPoint = point;
    ExerComponentLookup lookup{qname_index(attributes), {.row = rows[0]}};
    // In order, positions refers to a row for each member; otherwise it holds the single row
    // itself.
    if (inOrder) lookup.positions.rows = keep(rows);
    return keep_one(lookup);
}

const ExerChoiceInfo* ExerTable::choice_info(const TypeSpec& spec) {
    // With USE-TYPE or USE-UNION the alternative is told by a type's name, not by an element, so
    // the claims are gathered in the loop instead.
    const bool isByType = spec.exer.flags & (ZEQ_EXER_USE_TYPE | ZEQ_EXER_USE_UNION);
    Claims claims = isByType ? Claims{} : claims_from(spec, 0, false);
    const auto is_named = [&](const TypeSpec& in, const Member& member) {
        return in.exer.flags & ZEQ_EXER_USE_TYPE ||
               types_[member.type].exer.flags2 & ZEQ_EXER_IDENTIFIED_BY_TYPE;
    };
    uint16_t empty = ZEQ_EXER_NONE;
    // Backwards, so that the lowest alternative that may be empty is the one that remains: if 1
    // and 3 may be, 3 is noted first and then replaced by 1.
    for (size_t i = spec.components.size(); i-- > 0;) {
        const Member& member = spec.components[i];
        if (may_be_empty(member.type)) empty = static_cast<uint16_t>(i);
        if (!isByType) continue;
        if (is_named(spec, member)) claim_name(claims, member.name, member.type, i);
        // The alternatives of a nested union are claimed for the outer alternative, i, which is
        // what has to be chosen first.
        if (!has(member.type, ZEQ_EXER_USE_UNION)) continue;
        for (const Member& inner : types_[member.type].components)
            if (is_named(types_[member.type], inner)) claim_name(claims, inner.name, inner.type, i);
    }
    const ExerChoiceInfo info{claims.isAmbiguous && !isByType ? ZEQ_EXER_AMBIGUOUS : 0, qname_index(claims),
                              empty};
    return lookups_ == Lookups::None && !info.flags && empty == ZEQ_EXER_NONE ? nullptr : keep_one(info);
}

const ExerElementNames* ExerTable::element_names(const TypeSpec& spec) {
    const Type& item = spec.inner.front();
    // Items with tags of their own all have the same element name, so no list of names is needed.
    if (!has(item, ZEQ_EXER_UNTAGGED)) return nullptr;
    Claims claims;
    // All names count for candidate 0, so they can't be ambiguous; only open content prevents an
    // index. The question is just whether another item begins.
    claim_content(claims, item, 0);
    return keep_one(
        ExerElementNames{0, qname_index(claims), static_cast<uint32_t>(spec.size ? spec.size->lower : 0)});
}

void ExerTable::add_root_index() {
    Claims claims;
    // The candidate is the PDU number, and info() supplies the name where no instruction gives
    // one, so it must be filled in by then. Two PDUs with the same qualified name leave the root
    // index null.
    for (const Type& pdu : types_.pdus()) claim_name(claims, info(pdu).name, pdu, types_.pdu(pdu));
    root_.rootIndex = qname_index(claims);
}

}  // namespace qorvun::test
