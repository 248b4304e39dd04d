/*
 * Works out, by C's rules for sizes, padding and alignment, how many octets a value of a test type
 * takes and where its parts start. The work is recursive: in_parent either stops at a pointer or
 * asks value, which goes through structure or data_offset back to in_parent for components and
 * elements. Nothing is cached, so each call computes its answer anew. The one thing the methods
 * share is the referenced type set, which has to outlive the layout.
 */
#include "support/value_layout.h"

#include <algorithm>

#include "model/value.h"

namespace qorvun::test {

namespace {

constexpr uint64_t kUsualCapacity = 64;

// A unit of 0 means that the units are bits, rounded up to whole octets: 10 bits take 2 octets,
// while 10 units of 2 octets take 20.
uint64_t octets_of(uint64_t units, uint8_t unit) {
    return unit ? units * unit : (units + 7) / 8;
}

uint64_t number_width(uint64_t bits) {
    return bits <= 8 ? 1 : bits <= 16 ? 2 : bits <= 32 ? 4 : 8;
}

// Presence maps of 1, 2 and 4 octets are numbers.
unsigned map_width(unsigned bits) {
    // No bits give no map at all. 17 bits take 4 octets rather than 3, but 33 bits take 5, since a
    // larger map is no longer rounded up to the size of a number.
    return bits <= 8 ? (bits + 7) / 8 : bits <= 16 ? 2 : bits <= 32 ? 4 : (bits + 7) / 8;
}

bool is_list(Family family) {
    return family == Family::SetOf || family == Family::SequenceOf;
}

}  // namespace

uint64_t ValueLayout::capacity(const TypeSpec& spec) const {
    // A closed size goes before a stated capacity: with an upper bound of 10 and a capacity of 20
    // the result is 10.
    if (spec.size && !spec.size->open) return spec.size->upper;
    if (spec.capacity) return spec.capacity;
    // Behind a pointer a value gets the memory that it needs. Contents octets lie in place only with a bound.
    return spec.isPointer && spec.store != Store::EncodedInline ? 1 : kUsualCapacity;
}

uint64_t ValueLayout::data_offset(const TypeSpec& spec) const {
    const KindTraits& traits = traits_of(spec.kind);
    if (traits.family == Family::Arcs) {
        // The count before the arcs has two octets, whatever the width of an arc: arcs of 4 octets
        // start at 4, with two octets of padding.
        if (traits.storage == Storage::Inline) return round_up(2, spec.width);
        return 8;
    }
    if (spec.store == Store::EncodedInline) return spec.width;
    if (spec.store == Store::Encoded || spec.store == Store::Mixed) return 8;

    // Only list elements bring an alignment of their own. The 1 for strings makes the rounding
    // below leave their contents directly behind the length.
    const uint64_t elementAlignment = is_list(traits.family) ? in_parent(spec.inner.front()).alignment : 1;
    switch (traits.storage) {
        case Storage::Inline:
            return round_up(spec.width, elementAlignment);
        case Storage::Pointer:
            return 8;
        case Storage::Linked:
        case Storage::DoublyLinked:
        case Storage::Listed: {
            // These offsets are within a node, not within the value that points to it. With a
            // width of 4, a segment that points to its contents has the pointer at 16 when singly
            // linked (8 + 4, rounded up) and at 24 when doubly linked.
            const uint64_t links = (traits.storage == Storage::Linked ? 1 : 2) * kLinkWidth;
            if (is_list(traits.family)) return round_up(links, elementAlignment);
            const Storage segment = traits_of(traits.segment).storage;
            if (segment == Storage::Terminated) return links;
            return segment == Storage::Inline ? links + spec.width : round_up(links + spec.width, 8);
        }
        default:
            return 0;
    }
}

// A pointer has the same place whatever it points to, so the target is not measured. This also
// ends the recursion for a type that contains itself behind a pointer.
Place ValueLayout::in_parent(const Type& type) const {
    const TypeSpec& spec = types_[type];
    return spec.isPointer ? Place{8, 8} : value(spec);
}

Place ValueLayout::value(const TypeSpec& spec) const {
    const KindTraits& traits = traits_of(spec.kind);
    const uint64_t width = spec.width;
    const uint64_t data = traits.storage == Storage::Inline ? data_offset(spec) : 0;
    switch (traits.family) {
        case Family::Boolean:
        case Family::Null:
            return {1, 1};
        case Family::Integer:
        case Family::Enumerated:
            return {width, width};
        case Family::Real:
            if (spec.store == Store::Mixed) return {16, 8};
            if (spec.store == Store::Text) return {capacity(spec) + 1, 1};
            return {width, width};
        case Family::UsefulTime:
            return {sizeof(TimeStruct), alignof(TimeStruct)};
        case Family::OpenType:
            return {sizeof(OpenTypeValue) + (spec.kind == Kind::OpenTypeFixedExtra ? 8 : 0), 8};
        case Family::Arcs:
            // Leaving the switch here and below hands the form over to the second switch, which
            // goes by storage alone.
            if (traits.storage != Storage::Inline) break;
            return {data + capacity(spec) * width, std::max<uint64_t>(width, 2)};
        case Family::EncodedOid:
            if (spec.store == Store::Encoded) return {16, 8};
            break;
        case Family::SetOf:
        case Family::SequenceOf: {
            if (traits.storage == Storage::Listed) return {kListCountOffset + 8, 8};
            if (traits.storage != Storage::Inline) break;
            const Place element = in_parent(spec.inner.front());
            const uint64_t alignment = std::max(width, element.alignment);
            // The end is padded so that the value can stand in an array: three elements of 1 octet
            // after a count of 4 end at 7 and give a size of 8.
            return {round_up(data + capacity(spec) * element.size, alignment), alignment};
        }
        case Family::Components:
        case Family::Choice:
        case Family::Contained:
            return structure(spec).place;
        default:
            if (spec.kind == Kind::InfoObject) return structure(spec).place;
            if (spec.kind == Kind::TypeField) return {2, 2};
            break;
    }
    switch (traits.storage) {
        case Storage::Native: {  // bits in an integer
            const uint64_t octets = number_width(capacity(spec));
            return {octets, octets};
        }
        case Storage::Fixed:
            return {octets_of(capacity(spec), traits.unit), 1};
        case Storage::Inline:
            return {round_up(data + octets_of(capacity(spec), traits.unit), width), width};
        case Storage::Terminated:
            return {capacity(spec) + 1, 1};
        case Storage::Pointer:
            return {16, 8};
        // What remains is a single pointer in the parent, such as the head of a linked list.
        default:
            return {8, 8};
    }
}

Structure ValueLayout::structure(const TypeSpec& spec) const {
    Structure s;
    std::vector<Member> components = types_.components(spec);
    // The two parts of this kind are not in its component list: the string comes first, then the
    // decoded value, here forced behind a pointer.
    if (spec.kind == Kind::Contained) components = {{"", spec.inner[0]}, {"", spec.inner[1].pointer()}};

    const auto flags_of = [](const Member& component) {
        FieldRecord field{};
        field.flags = component.flags;
        return field;
    };

    int16_t bit = 0;
    for (const Member& component : components) {
        // Bits are numbered without gaps, and -1 marks a component that has none. A component
        // behind a pointer gets no bit even when it can be absent.
        const bool hasBit = spec.kind != Kind::Choice && !removed(flags_of(component)) &&
                            can_be_absent(flags_of(component)) && !types_[component.type].isPointer;
        s.presence.push_back(hasBit ? bit++ : int16_t{-1});
    }
    s.width = spec.width ? spec.width : map_width(static_cast<unsigned>(bit));

    if (spec.kind == Kind::Choice) {
        // The alternatives overlay each other like a C union, so the area takes the largest size
        // and the strictest alignment, which may come from different alternatives. With a selector
        // of 2 octets and places of {1, 1} and {8, 8}, the data starts at 8 and the whole takes
        // 16. The offsets stay 0, and dataOffset holds the common start.
        Place area{0, 1};
        for (const Member& component : components) {
            const Place place = in_parent(component.type);
            area = {std::max(area.size, place.size), std::max(area.alignment, place.alignment)};
        }
        s.dataOffset = round_up(s.width, area.alignment);
        s.offsets.resize(components.size());
        s.place.alignment = std::max<uint64_t>(s.width, area.alignment);
        s.place.size = round_up(s.dataOffset + area.size, s.place.alignment);
        return s;
    }

    // A map of any other width is laid out as single octets and so needs no alignment.
    const bool isNumber = s.width == 2 || s.width == 4;
    uint64_t end = s.width;
    s.place.alignment = isNumber ? s.width : 1;
    for (const Member& component : components) {
        const bool hasPlace = !removed(flags_of(component));
        const bool isObjectSet = spec.kind == Kind::InfoObject && component.flags & many.flags;
        // A removed component takes no room but still gets an offset, which keeps the offsets
        // parallel to the component list.
        const Place place = isObjectSet ? Place{8, 8} : hasPlace ? in_parent(component.type) : Place{0, 1};
        s.offsets.push_back(round_up(end, place.alignment));
        end = s.offsets.back() + place.size;
        s.place.alignment = std::max(s.place.alignment, place.alignment);
    }
    // After a map of 1 octet, components of {4, 4} and {1, 1} lie at 4 and 8, and the end at 9 is
    // padded to 12. A structure with neither map nor components still counts as 1 octet.
    s.place.size = std::max<uint64_t>(round_up(end, s.place.alignment), 1);
    return s;
}

}  // namespace qorvun::test
