/*
 * Works out from a type's storage form where the count, the contents and the links of a value lie.
 * The inline functions of the header settle the common forms and come here for the others. The
 * constructors of Elements and Arcs read the layout once, so that their iterators need only a
 * stride or a link. Views point into the value or the control table, except for bits taken from an
 * integer, and hold only as long as these do.
 */
#include "model/value.h"

namespace qorvun {

StringView string_of_other_form(const ValueRef& value) {
    const TypeRecord& type = value.type.record();
    const KindTraits& traits = value.type.traits();
    switch (traits.storage) {
        case Storage::Native:
            return StringView::in_integer(zeq_get_uint(value.place, type.valueSize), type.valueSize,
                                          type.bound);
        case Storage::Fixed:
            return {value.place, type.bound, traits.unit};
        case Storage::Terminated:
            // string_of() sends texts in a parent's record here. Such a text may fill its place
            // without a NUL, so the search stops at the size of the place.
            return {value.place, strnlen(reinterpret_cast<const char*>(value.place), type.valueSize), 1};
        case Storage::Inline:
            // An encoded OBJECT IDENTIFIER without a bound has a pointer where the contents would
            // lie, although its storage is Inline.
            if (traits.family != Family::EncodedOid || oid_in_place(type))
                return {value.data(), value.count_field(), traits.unit};
            [[fallthrough]];
        default:
            return {value.data_pointer(), value.count_field(), traits.unit};
    }
}

StringView Segments::segment(const uint8_t* node) const {
    const KindTraits& traits = traits_of(type_.traits().segment);
    const uint8_t* data = node + type_->dataOffset;
    if (traits.storage == Storage::Terminated) return {data, strlen(reinterpret_cast<const char*>(data)), 1};
    // The count comes right behind the link words, the data at an offset of its own.
    const uint64_t count = zeq_get_uint(node + linkSize_, type_->fieldWidth);
    return {traits.storage == Storage::Pointer ? load<const uint8_t*>(data) : data, count, traits.unit};
}

namespace {

// Units that fit into the place which generated code reserved for a value.
uint64_t room_in_parent(const ValueRef& value) {
    const TypeRecord& type = value.type.record();
    // With a valueSize of 24 and a dataOffset of 8 there are 16 octets: room for 128 bits, or for
    // 4 elements of 4 octets. The divisors below are at least 1, so a width of 0 in the table
    // cannot divide by zero.
    const uint64_t octets = type.valueSize > type.dataOffset ? type.valueSize - type.dataOffset : 0;
    switch (value.type.family()) {
        case Family::BitString:
            return octets * 8;
        case Family::Arcs:
            return octets / std::max<unsigned>(type.fieldWidth, 1);
        case Family::SetOf:
        case Family::SequenceOf:
            return octets / std::max<uint64_t>(type.count, 1);
        default:
            return octets;
    }
}

// A UTF8String that is held as such.
bool is_utf8(const TypeRecord& type) {
    const KindTraits& traits = traits_of(static_cast<Kind>(type.kind));
    return traits.family == Family::CharString && traits.unit == 1 && type.universalTag == kUtf8String;
}

}  // namespace

uint64_t utf8_limit(const TypeRecord& type) {
    if (!is_utf8(type) || !bounded(type) || !constrained(type) || extensible(type)) return kNone;
    const bool terminated = traits_of(static_cast<Kind>(type.kind)).storage == Storage::Terminated;
    // The bound of a terminated string includes its NUL: 11 allows 10 characters. A bound of 0
    // stays 0 instead of wrapping round to a huge limit.
    return terminated && type.bound ? type.bound - 1 : type.bound;
}

uint64_t size_limit_of_any_form(const ValueRef& value, bool checking) {
    const TypeRecord& type = value.type.record();
    const KindTraits& traits = value.type.traits();
    const bool terminated = traits.storage == Storage::Terminated;
    const bool timeText = terminated && (type.universalTag == 23 || type.universalTag == 24);
    // For the kinds excluded here the bound is not taken as a number of units, so only the room in
    // the parent can limit them.
    const bool boundIsSize = traits.family != Family::HugeInteger && traits.family != Family::IsoTime &&
                             traits.family != Family::Real && !timeText;

    if (traits.storage == Storage::Fixed || value.type.kind() == Kind::BitsInInteger) return type.bound;

    uint64_t limit = kNone;
    const bool contentsInPlace = (traits.storage == Storage::Inline || terminated) &&
                                 (traits.family != Family::EncodedOid || oid_in_place(type));
    // The room in a parent holds whether constraints are checked or not, since writing past it
    // would overwrite the neighbouring components. Contents behind a pointer or in a list take the
    // other branch even when the value itself lies in a parent.
    if (value.inParent && contentsInPlace) {
        limit = room_in_parent(value);
        if (boundIsSize && (bounded(type) || traits.family == Family::EncodedOid))
            limit = std::min(limit, type.bound);
    } else if (boundIsSize && bounded(type) && constrained(type) && !extensible(type) && checking &&
               !is_utf8(type)) {
        limit = type.bound;
    }
    // With 16 octets of room and a bound of 11, the smaller one leaves 10 characters.
    return terminated && limit != kNone && limit > 0 ? limit - 1 : limit;  // both count the NUL
}

Elements::Elements(const ValueRef& list) : type_(list.type.element()) {
    const TypeRecord& type = list.type.record();
    switch (list.type.traits().storage) {
        case Storage::Inline:
            first_ = list.data();
            arrayCount_ = list.count_field();
            stride_ = type.count;
            break;
        case Storage::Pointer:
            first_ = list.data_pointer();
            arrayCount_ = list.count_field();
            stride_ = type.count;
            break;
        default:
            // The stride stays 0, which is how in_array() and the iterator know a linked list.
            // Each node begins with the address of the next, and NULL stands for an empty list.
            first_ = load<uint8_t*>(list.place);
            elementOffset_ = type.dataOffset;
            break;
    }
}

uint64_t Elements::count() const {
    if (in_array()) return arrayCount_;
    uint64_t nodes = 0;
    for (const uint8_t* node = first_; node; node = load<const uint8_t*>(node)) ++nodes;
    return nodes;
}

ValueRef default_of(const Schema& schema, const FieldRecord& field) {
    // A named field has its name in the first slot and its DEFAULT in the one behind it.
    return value_in_slot(schema.type(field.type),
                         schema.slot(field.name + (field.flags & ZEQ_FIELD_NAMED ? 1 : 0)).address);
}

// The result may hold the address of the slot itself, so the slot must outlive it; a temporary
// must not be passed.
ValueRef value_in_slot(const TypeRef& type, const void* const& slot) {
    const Family family = type.family();
    const bool slotIsPlace =
        behind_pointer(type.record()) ||
        (linked(type.record()) &&
         (family == Family::SetOf || family == Family::SequenceOf || family == Family::Arcs));
    // An empty slot stands for a list without nodes.
    const void* place = slotIsPlace || (linked(type.record()) && !slot) ? &slot : slot;
    return {type, static_cast<uint8_t*>(const_cast<void*>(place)), false};
}

Alternative selected(const ValueRef& choice) {
    const uint64_t number = choice.count_field();
    const auto alternatives = choice.type.fields();
    // Selectors count from 1, so 0 names no alternative, and neither does a number past the last
    // one.
    if (number == 0 || number > alternatives.size()) return {};
    const FieldRecord& field = alternatives[number - 1];
    return {
        static_cast<unsigned>(number), &field, {choice.type.schema().type(field.type), choice.data(), true}};
}

const FieldRecord* find_relay_holder(const TypeRef& type) {
    const Family family = type.family();  // a string or a list is extensible, too, in its size
    if (!extensible(type.record()) || (family != Family::Components && family != Family::Choice))
        return nullptr;
    const auto fields = type.fields();
    // Searches from the back, so the last addition is found. The test comes before the decrement,
    // which lets an empty list end without wrapping.
    for (size_t i = fields.size(); i-- > 0;)
        if (fields[i].flags & ZEQ_FIELD_ADDITION) return &fields[i];
    return nullptr;
}

unsigned end_of_addition(std::span<const FieldRecord> fields, unsigned first) {
    unsigned end = first + 1;
    const auto group_of = [&](unsigned i) {
        return fields[i].flags & (ZEQ_FIELD_IN_GROUP | ZEQ_FIELD_ADDITION);
    };
    // A run lasts while both flags stay the same. After two fields with IN_GROUP alone, a third
    // with ADDITION as well begins another group, and the result for the first is its index plus
    // 2.
    if (in_addition_group(fields[first]))
        while (end < fields.size() && group_of(end) == group_of(first)) ++end;
    return end;
}

Arcs::Arcs(const ValueRef& value)
    : width_(value.type->fieldWidth), linked_(value.type.traits().storage == Storage::Linked) {
    if (linked_) {
        first_ = load<const uint8_t*>(value.place);
        arcOffset_ = value.type->dataOffset;
    } else {
        // The count has 16 bits whatever fieldWidth says, because for arcs that is the width of
        // one number.
        arrayCount_ = load<uint16_t>(value.place);
        first_ = value.type.traits().storage == Storage::Inline ? value.data() : value.data_pointer();
    }
}

uint64_t Arcs::count() const {
    if (!linked_) return arrayCount_;
    uint64_t nodes = 0;
    for (const uint8_t* node = first_; node; node = load<const uint8_t*>(node)) ++nodes;
    return nodes;
}

}  // namespace qorvun
