/*
 * Completes decoded records and keeps extensions that are to be relayed. When the components of a
 * record have been read, close_components() reports mandatory ones that are missing and then fills
 * in DEFAULT values. Unknown extensions are gathered with RelayedExtensions::add() and stored by
 * finish() in a holder component; for a CHOICE, relay_alternative() does both at once. The
 * functions for reading a holder rely on the same layout, a note first and the encodings second.
 */
#include "codec/components.h"

#include <algorithm>

#include "codec/element_sink.h"
#include "codec/relations.h"
#include "codec/string_sink.h"
#include "values/compare.h"
#include "values/contents_check.h"

namespace qorvun {

// ---- DEFAULT values

namespace {

// Octets of a value, the part of its place that it doesn't use left out. Generated code may keep a DEFAULT in
// a smaller record than the component has.
uint64_t used_size(const ValueRef& value) {
    const TypeRecord& type = value.type.record();
    const KindTraits& traits = value.type.traits();
    // The NUL is part of what has to be copied.
    if (traits.storage == Storage::Terminated) return strlen(reinterpret_cast<const char*>(value.place)) + 1;
    if (traits.storage != Storage::Inline) return type.valueSize;
    switch (traits.family) {
        case Family::SetOf:
        case Family::SequenceOf:
            return type.dataOffset + value.count_field() * type.count;
        case Family::Arcs:
            return type.dataOffset + Arcs(value).count() * type.fieldWidth;
        case Family::EncodedOid:
            // An encoded identifier that lies in place is measured like a string, by its octet
            // count.
            if (!oid_in_place(type)) return type.valueSize;
            [[fallthrough]];
        default:
            return type.dataOffset + string_of(value).octet_count();
    }
}

// What is held by its address is shared with the control table, not copied.
void copy_default(const ValueRef& component, const ValueRef& value) {
    const TypeRecord& type = component.type.record();
    if (behind_pointer(type) || linked(type)) {
        store(component.place, load<void*>(value.place));
    } else {
        // A DEFAULT without a place becomes all zeros. If 12 octets are used of a component of 40,
        // the other 28 are cleared, so nothing stale remains; the minimum keeps the copy inside
        // the component.
        const uint64_t used = value.place ? std::min(used_size(value), type.valueSize) : 0;
        if (used) memcpy(component.place, value.place, used);
        if (used < type.valueSize) memset(component.place + used, 0, type.valueSize - used);
    }
}

}  // namespace

// Fills in the DEFAULT of each absent component; no presence mark is set for it here.
void zeq_setDEFAULT(World& world, const ValueRef& value) {
    const uint32_t rules = world.record->encodingRules;
    const bool canonicalPer = rules == ZEQ_CPER || rules == ZEQ_CUPER;
    for (const FieldRecord& field : value.type.fields()) {
        if (!has_default(field)) continue;
        const ValueRef component{value.type.schema().type(field.type), value.place + field.offset, true};
        if (!is_present(field, value.place, value.type->fieldWidth)) {
            copy_default(component, default_of(value.type.schema(), field));
            // Canonical PER demands that a component equal to its DEFAULT be left out, so one that
            // was sent is reported.
            if (referenced(field)) note_absent_referenced(world, field);
        } else if (canonicalPer && equals_default(world, {&field, 0, component, true})) {
            report(world, Row::ValueMisencoded);
        }
    }
}

bool equals_default(World& world, const Component& component) {
    return equal_values(world, component.value, default_of(world.schema, *component.field));
}

// ---- missing components

namespace {

// The frame enters the component before the report, and components are numbered from 1.
void report_missing(World& world, Frame& frame, Row row, const ValueRef& value, unsigned i) {
    frame.enter(value.type.fields()[i], i + 1);
    report(world, row, i + 1);
}

// With a set of those that came, every component is looked up in it, as the order tells nothing.
// Without one, all before closing.next are taken as dealt with: if next is 3 of 6, only the
// indexes 3 to 5 are judged.
void check_root(World& world, Frame& frame, const ValueRef& value, const Closing& closing) {
    const std::span<const FieldRecord> fields = value.type.fields();
    const ComponentSet* const came = closing.came;
    for (unsigned i = came ? 0 : closing.next; i < fields.size(); ++i)
        if (mandatory_in_root(fields[i]) && !(came && came->has(i)))
            report_missing(world, frame, Row::FieldOmitted, value, i);
}

// GroupMembers judges each addition group by itself. With All, a later addition also proves that
// the earlier ones should have been sent.
enum class Additions : bool { GroupMembers, All };

// Finds mandatory additions that are missing though another of their group, or a later addition, is there.
template <class Found>
void find_missing(const ValueRef& value, Additions which, bool unknownAdditions, Found found) {
    const std::span<const FieldRecord> fields = value.type.fields();
    const FieldRecord* const holder = relay_holder(value.type);
    const auto is_there = [&](unsigned i) {
        return is_sent(value.type.schema(), fields[i], value.place, value.type->fieldWidth);
    };
    const auto is_missing = [&](unsigned i) {
        // The holder of relayed extensions is storage for others, so its absence is no omission.
        return mandatory(fields[i]) && &fields[i] != holder && !is_there(i);
    };
    constexpr unsigned none = ~0u;
    // The earliest missing addition that no present one has yet proved to be an omission.
    unsigned firstMissing = none;
    for (unsigned begin = 0, end; begin < fields.size(); begin = end) {
        end = begin + 1;
        if (!extension_addition(fields[begin])) continue;
        end = end_of_addition(fields, begin);
        if (which == Additions::GroupMembers) firstMissing = none;

        // Unknown additions come after all known ones, so they make every known mandatory addition
        // due.
        bool present = unknownAdditions;
        for (unsigned i = begin; i < end; ++i) {
            if (removed(fields[i])) continue;
            present = present || is_there(i);
            if (firstMissing == none && is_missing(i)) firstMissing = i;
        }
        // An absent group or addition is no fault in itself; with All, what it lacks stays
        // pending. If A is mandatory and absent, B optional and absent, and C present, A is found
        // only when C is reached.
        if (!present || firstMissing == none) continue;
        const bool inGroup = in_addition_group(fields[begin]) && firstMissing >= begin;
        // The range may start at an earlier addition and run across components of the root, which
        // are passed over here. The group message is used only if the first gap lies in the
        // present group itself.
        for (unsigned i = firstMissing; i < end; ++i)
            if (extension_addition(fields[i]) && is_missing(i))
                found({i, inGroup ? Row::GroupFieldAbsent : Row::MandatoryExtensionAbsent});
        // All gaps up to here have been handed over; a later addition must not bring them up
        // again.
        firstMissing = none;
    }
}

void check_missing(World& world, Frame& frame, const ValueRef& value, Additions which,
                   bool unknownAdditions) {
    find_missing(value, which, unknownAdditions, [&](MissingAddition missing) {
        report_missing(world, frame, missing.row, value, missing.index);
    });
}

}  // namespace

void check_groups(World& world, Frame& frame, const ValueRef& value) {
    check_missing(world, frame, value, Additions::GroupMembers, false);
}

void check_additions(World& world, Frame& frame, const ValueRef& value, bool unknownAdditions) {
    check_missing(world, frame, value, Additions::All, unknownAdditions);
}

// The search runs on to its end, but in ascending order, so the first one found has the lowest
// index. Empty when nothing is missing.
std::optional<MissingAddition> first_missing_addition(const ValueRef& value) {
    std::optional<MissingAddition> first;
    find_missing(value, Additions::All, false, [&](MissingAddition missing) {
        if (!first) first = missing;
    });
    return first;
}

void close_components(World& world, Frame& frame, const ValueRef& value, const Closing& closing) {
    const TypeRecord& type = value.type.record();
    // Types without extensions skip both checks of additions, whatever the caller asks for.
    const auto additions = extensible(type) || has_additions(type) ? closing.additions : Closing::Unchecked;
    if (additions == Closing::Groups) check_groups(world, frame, value);
    check_root(world, frame, value, closing);
    if (additions == Closing::All) check_additions(world, frame, value, closing.unknownAdditions);
    // DEFAULT values come last, so that the checks above see the value as it was received.
    zeq_setDEFAULT(world, value);
}

// ---- extensions that are relayed

namespace {

// Holders are records of two components: what the rules note about the extensions, and their encodings.
ValueRef part_of(const ValueRef& holder, unsigned i) {
    const FieldRecord& field = holder.type.fields()[i];
    return {holder.type.schema().type(field.type), holder.place + field.offset, true};
}
ValueSlot slot_in(const ValueRef& holder, unsigned i) {
    const ValueRef part = part_of(holder, i);
    return ValueSlot::in_parent(part.type, part.place);
}

// The octets aren't copied; the cast is there because DataBuffer holds a writable address.
DataBuffer stored_octets(const ValueRef& string) {
    const StringView octets = string_of(string.follow());
    return {octets.count, const_cast<uint8_t*>(octets.octets())};
}

}  // namespace

// Notes one encoding and returns the room that the caller has to fill. An empty encoding gets a
// null address but still has its entry, so the list keeps its order.
uint8_t* RelayedExtensions::add(uint64_t octets) {
    auto* const room = octets ? static_cast<uint8_t*>(decoded_room(world_, octets)) : nullptr;
    encodings_.push_back({octets, room});
    return room;
}

// Stores the map and then the list of encodings, so all calls of add() must come before. With no
// bits, the holder isn't created or marked present.
void RelayedExtensions::finish(const uint8_t* map, uint64_t bits) {
    if (bits == 0) return;
    const FieldRecord& field = *relay_holder(value_.type);
    mark_present(field, value_.place, value_.type->fieldWidth);
    const ValueRef holder =
        new_value(world_, ValueSlot::in_parent(world_.type(field.type), value_.place + field.offset));

    uint8_t* const keptMap = StringSink(world_, slot_in(holder, 0)).add(bits);
    // Rounded up to whole octets: 10 bits take 2.
    const uint64_t octets = bits / 8 + (bits % 8 != 0);
    if (map)
        memcpy(keptMap, map, octets);
    else
        memset(keptMap, 0xFF, octets);

    ElementSink list(world_, slot_in(holder, 1), encodings_.size(), kNone);
    for (const DataBuffer& encoding : encodings_) {
        const ValueRef string = new_value(world_, list.add());
        zeq_set_uint(world_, string.place, string.type->fieldWidth, encoding.length);
        // Only the address from add() is stored, so the octets stay where the caller wrote them.
        store(string.data(), encoding.value);
    }
    list.finish();
}

std::span<const DataBuffer> RelayedExtensions::kept(World& world, const ValueRef& holder) {
    const ValueRef encodings = part_of(holder.follow(), 1);
    WorkVec<DataBuffer> all(world);
    // The holder of a record keeps a list, that of a CHOICE a single string; callers get a span
    // for both.
    if (encodings.type.family() == Family::SequenceOf)
        for (const ValueRef encoding : checked_elements(world, encodings))
            all.push_back(stored_octets(encoding));
    else
        all.push_back(stored_octets(encodings));
    return {all.data(), all.size()};
}

StringView RelayedExtensions::kept_map(const ValueRef& holder) {
    return string_of(part_of(holder.follow(), 0).follow());
}

// Selects the holder as the chosen alternative, notes the id of the unknown one in it, and returns
// room for its encoding, which the caller fills.
uint8_t* relay_alternative(World& world, const ValueRef& choice, uint64_t id, uint64_t octets) {
    const FieldRecord& field = *relay_holder(choice.type);
    // Alternatives count from 1: a holder that is the fourth field gives 4.
    const auto number = static_cast<uint64_t>(&field - choice.type.fields().data()) + 1;
    zeq_set_uint(world, choice.place, choice.type->fieldWidth, number);
    const ValueRef holder = new_value(world, ValueSlot::in_parent(world.type(field.type), choice.data()));
    const ValueRef note = part_of(holder, 0);
    zeq_set_uint(world, note.place, note.type->fieldWidth, id);
    return StringSink(world, slot_in(holder, 1)).add(octets);
}

// Reads what relay_alternative() noted. In the holder of a record, the first part is a map
// instead, so this is for a CHOICE only.
uint64_t relayed_id(const ValueRef& holder) {
    return part_of(holder.follow(), 0).count_field();
}

}  // namespace qorvun
