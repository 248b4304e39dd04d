// A value may be held as arcs and the named value that equals it as contents octets, or the other way round:
// they are compared arc by arc.
#include "present/notation.h"
#include "present/value_out.h"
#include "values/oid/object_identifier.h"

namespace qorvun {

namespace {

// Prints an object identifier and, behind it as an ASN.1 comment, the name of the first equal
// entry among the schema's named values. print_oid writes the arcs or the decoded contents octets,
// then name_of_value walks the table and has same_value compare each candidate in whichever form
// the two sides are held. Contents octets are read through contents_of, which keeps to what the
// place can hold.
OidOctets contents_of(const World& world, const ValueRef& value) {
    const StringView string = readable_string(world, value);
    return octets_of(string);
}

// Both lists must end together, so { 1 2 } does not equal { 1 2 3 }.
bool same_arcs(const Arcs& a, const Arcs& b) {
    auto i = a.begin();
    auto j = b.begin();
    for (; i != a.end() && j != b.end(); ++i, ++j)
        if (*i != *j) return false;
    return !(i != a.end()) && !(j != b.end());
}

bool same_arcs(const Arcs& arcs, OidOctets contents) {
    // The first two arcs are read below without a test for the end.
    if (arcs.count() < 2) return false;
    auto arc = arcs.begin();
    const uint64_t first = *arc;
    ++arc;
    // BER joins the first two arcs in one subidentifier, 40 times the first plus the second: { 1 2
    // 840 } is held as 2A 86 48, where 2A is 42. So the joined numbers are compared.
    const OidOctets joined = take_subidentifier(contents);
    const auto firstArcs = first_arcs_of(joined);
    if (joined.empty() || !firstArcs ||
        joined_arcs(firstArcs->first, firstArcs->second) != joined_arcs(first, *arc))
        return false;
    for (++arc; arc != arcs.end(); ++arc) {
        const OidOctets next = take_subidentifier(contents);
        if (next.empty() || arc_of(next) != *arc) return false;
    }
    // Octets left over are arcs that the other value lacks.
    return contents.empty();
}

bool same_value(const World& world, const ValueRef& a, const ValueRef& b) {
    const bool aHasArcs = a.type.family() == Family::Arcs, bHasArcs = b.type.family() == Family::Arcs;
    if (aHasArcs && bHasArcs) return same_arcs(Arcs(a), Arcs(b));
    if (aHasArcs) return b.type.kind() == Kind::OidEncoded && same_arcs(Arcs(a), contents_of(world, b));
    // The swapped call finds arcs on its left side only, so it goes no deeper.
    if (bHasArcs) return same_value(world, b, a);
    // The kinds must agree too, or a relative identifier could equal an absolute one with the same
    // octets.
    return a.type.kind() == b.type.kind() && std::ranges::equal(contents_of(world, a), contents_of(world, b));
}

bool is_empty(const World& world, const ValueRef& value) {
    return value.type.family() == Family::Arcs ? Arcs(value).count() == 0 : contents_of(world, value).empty();
}

const char* name_of_value(const World& world, const ValueRef& value) {
    // same_arcs walks the whole count and not the capacity, so a count beyond the capacity must
    // not reach it.
    const bool isCut = value.type.family() == Family::Arcs && Arcs(value).count() > capacity_of(world, value);
    if (isCut || is_empty(world, value)) return nullptr;
    const Schema& schema = value.type.schema();
    for (const NamedValueEntry& named : std::span(schema.table->namedValues, schema.table->namedValueCount)) {
        const TypeRef type = schema.type(named.type);
        if (!named.value || (type.family() != Family::Arcs && type.family() != Family::EncodedOid)) continue;
        const ValueRef other = ValueRef{type, static_cast<uint8_t*>(const_cast<void*>(named.value))}.follow();
        if (other.place && same_value(world, value, other)) return named.name;
    }
    return nullptr;
}

void print_contents(ValueOut& out, const ValueRef& value) {
    constexpr size_t kLongest = 2047;
    const OidOctets contents = contents_of(out.world, value);
    const OidKind kind = value.type.kind() == Kind::OidEncoded ? OidKind::Absolute : OidKind::Relative;
    char room[kLongest];
    TextRoom text(room);
    // Nothing has been printed yet when the conversion fails, so the hexadecimal form can still
    // take its place.
    if (write_oid_text(contents, kind, OidNotation::Braces, text) != OidResult::Success)
        return add_octets(out, contents, out.width);
    out.add(std::string_view(room, std::min(text.size(), kLongest)));
    if (text.size() > kLongest) out.add("... }");
}

}  // namespace

void print_oid(ValueOut& out, const ValueRef& value) {
    if (value.type.family() == Family::Arcs)
        add_arcs(out, out.world, value);
    else
        print_contents(out, value);
    if (const char* name = name_of_value(out.world, value)) {
        out.add("  -- ");
        out.add(name);
        out.add(" --");
    }
}

}  // namespace qorvun
