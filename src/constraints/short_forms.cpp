// A type's constraints as one test. The test need not hold for every valid value, so long as it holds for no
// other: of a union with gaps it keeps the widest range, of a UTF8String the texts that are ASCII.
#include <bit>
#include <bitset>
#include <optional>

#include "constraints/plan.h"
#include "core/plans.h"
#include "model/constraints.h"
#include "model/enumerators.h"
#include "values/characters.h"
#include "values/number_order.h"
#include "values/object_sets.h"

namespace qorvun {

namespace {

using Wide = __int128;  // holds numbers with and without a sign
using Octets = std::bitset<256>;

// Far inside the range of Wide, so that negating it or adding 1 to a bound cannot overflow.
constexpr Wide kLargest = UINT64_MAX;

// Values of which it is certain that they satisfy a list, and that evaluating it does nothing else.
struct Certain {
    Wide lower = -kLargest;  // of the number, or of the size
    Wide upper = kLargest;
    Octets characters = Octets().set();
    // Bounds alone do not tell this: a range of 0 to kLargest still asks for the value to be
    // looked at, if only for its capacity.
    bool readsValue = false;          // the general way would look at it
    ComponentRelation relation = {};  // with a field: it must hold too; see Lookup
    // Set when no short form can be vouched for. Once set it stays, through narrow and widen
    // alike.
    bool isEmpty = false;

    // Both sides must hold, so ranges and alphabets are intersected. Two relations that cannot be
    // joined into one make the result empty.
    void narrow(const Certain& other) {
        lower = std::max(lower, other.lower);
        upper = std::min(upper, other.upper);
        isEmpty |= other.isEmpty || (other.relation.field && !add(other.relation));
        characters &= other.characters;
        readsValue |= other.readsValue;
    }
    // Either side may hold, but only what is certain is kept. Alphabets are intersected even here:
    // with "A" or "B" as alphabets, the text "AB" satisfies neither, so their union would accept
    // too much. A member with a relation makes the whole empty.
    void widen(const Certain& other) {
        isEmpty |= other.isEmpty || other.relation.field;
        // Ranges that overlap or touch are merged: 1..3 and 4..6 give 1..6. With a gap the wider
        // one stays, so 1..3 and 10..20 give 10..20, and a later 4..9 then gives 4..20. What was
        // dropped does not return, which costs speed but not correctness.
        if (other.lower <= upper + 1 && lower <= other.upper + 1) {
            lower = std::min(lower, other.lower);
            upper = std::max(upper, other.upper);
        } else if (other.upper - other.lower > upper - lower) {
            lower = other.lower;
            upper = other.upper;
        }
        characters &= other.characters;
        readsValue |= other.readsValue;
    }

    // A relation holds only where the table constraint on its field does.
    bool add(const ComponentRelation& other) {
        // Both must name the same set and field, and at most one may have a component. The one
        // with a component is kept, since it says more.
        const bool fits = !relation.field || (relation.set == other.set && relation.field == other.field &&
                                              !(relation.component && other.component));
        if (!relation.field || other.component) relation = other;
        return fits;
    }
};

Certain between(Wide lower, Wide upper) {
    return {.lower = lower, .upper = upper, .readsValue = true};
}

Certain among(std::span<const uint8_t> codes) {
    Certain certain{.characters = {}, .readsValue = true};
    for (const uint8_t code : codes) certain.characters.set(code);
    return certain;
}

// An alphabet is a set of 256 octets, so it can only describe texts whose characters are one octet
// wide.
bool is_narrow_text(const TypeRef& type) {
    return has_characters(type) && type.traits().unit == 1;
}

// Reads lists the way checkType evaluates them. No answer: there is no short form.
class ListReader {
public:
    ListReader(const TypeRef& type, bool strict) : type_(type), operandType_(type), strict_(strict) {}

    // Handles lists joined throughout by one operator, either widening or narrowing. Operators
    // after Union in their order, and mixtures, are left to the general way.
    std::optional<Certain> read(ConstraintList whole) const {
        const ConstraintList list = whole.passed_over();
        const Operator joint = operator_of(list.front());
        if (joint > Operator::Union) return std::nullopt;
        std::optional<Certain> all;
        for (const ConstraintRecord& record : list) {
            // The operator of the last record joins nothing and is not compared.
            if (!ends_list(record) && operator_of(record) != joint) return std::nullopt;
            // What stands before a left-out extensible constraint still counts, while the records
            // from there on demand nothing. In a union there is no such shortcut: read gives no
            // answer for that record.
            if (joint != Operator::Union && is_left_out(record)) return all.value_or(Certain{});
            const std::optional<Certain> one = ofSizes_ ? read_size(record) : read(record);
            if (!one) return std::nullopt;
            // A union starts from its first member, since starting from a Certain without limits
            // would accept everything. Widening that member by itself leaves its range alone but
            // still marks a relation as empty.
            if (!all) all = joint == Operator::Union ? one : Certain{};
            if (joint == Operator::Union)
                all->widen(*one);
            else
                all->narrow(*one);
        }
        return all;
    }

private:
    // Unless judged strictly, an extensible type does not hold values to its own extensible
    // constraint. One reached through an included type does count.
    bool is_left_out(const ConstraintRecord& record) const {
        return !ofSizes_ && record.kind == ZEQ_CK_EXTENSIBLE && !included_ && extensible(type_.record()) &&
               !strict_;
    }

    // The same octets mean different numbers by sign: FF in a field of one octet is -1 if signed
    // and 255 if not. The width is that of the operand's type, which may differ from the value's.
    Certain bounds(const ConstraintRecord& record, bool isSigned) const {
        const auto number = [&](const uint8_t* place) -> Wide {
            if (isSigned) return zeq_get_int(place, operandType_->fieldWidth);
            return zeq_get_uint(place, operandType_->fieldWidth);
        };
        const StoredBounds stored = bounds_of(record, operandType_.record());
        return between(number(stored.lower), number(stored.upper));
    }

    std::optional<Certain> read(const ConstraintRecord& record) const {
        const Schema& schema = type_.schema();
        ListReader inner = *this;
        switch (record.kind) {
            case ZEQ_CK_SINGLE_VALUE:
            case ZEQ_CK_VALUE_RANGE:
                if (type_.family() != Family::Integer || operandType_.family() != Family::Integer) break;
                return bounds(record, operandType_.kind() == Kind::Integer);
            case ZEQ_CK_PERMITTED_ALPHABET: {
                if (!is_narrow_text(type_)) break;
                Certain certain = among(octet_alphabet(record));
                // The characters must be in the alphabet of the constraint and in that of the
                // type, if it has one.
                if (const auto builtIn = built_in_alphabet(type_.record()); !builtIn.empty())
                    certain.narrow(among(builtIn));
                return certain;
            }
            case ZEQ_CK_SIZE: {
                ConstraintList sizes = inner_list(schema, record);
                const bool isExtensible = sizes.front().kind == ZEQ_CK_EXTENSIBLE;
                // An extensible SIZE demands nothing unless judged strictly, and neither does one
                // on a type without a size.
                if (!has_size(type_) || (isExtensible && !strict_)) return Certain{};
                if (!checkEligibility(operandType_)) break;
                inner.ofSizes_ = true;
                // Only the root of an extensible SIZE is read. Sizes allowed by its additions fail
                // the short test and are left to the general way.
                return inner.read(isExtensible ? inner_list(schema, sizes.front()) : sizes);
            }
            case ZEQ_CK_CONTAINED_SUBTYPE:
                // Operands inside the included type are stored in its width, so the operand type
                // changes while type_ stays that of the value.
                inner.operandType_ = included_type(schema, record);
                inner.included_ = true;
                return constraints_of(inner.operandType_) ? inner.read(constraints_of(inner.operandType_))
                                                          : Certain{};
            case ZEQ_CK_TABLE: {
                // The value is its own key here: the same field serves as key and as result, and
                // there is no component.
                const FieldRecord* const field = &schema.field(low_half(record));
                return Certain{.relation = ComponentRelation{high_half(record), field, field}};
            }
            case ZEQ_CK_COMPONENT_RELATION:
                if (!relation_of(schema, record).component) break;
                return Certain{.relation = relation_of(schema, record)};
            case ZEQ_CK_EXTENSIBLE:
                // Reached in a union only, as read on a list has already returned for the other
                // operators.
                if (is_left_out(record)) break;
                [[fallthrough]];
            case ZEQ_CK_NESTED:
                return read(inner_list(schema, record));
            default:
                break;
        }
        return std::nullopt;
    }

    // Sizes are read as unsigned whatever the operand type. Kinds other than nested lists and
    // bounds have no short form.
    std::optional<Certain> read_size(const ConstraintRecord& record) const {
        if (record.kind == ZEQ_CK_NESTED) return read(inner_list(type_.schema(), record));
        if (record.kind != ZEQ_CK_SINGLE_VALUE && record.kind != ZEQ_CK_VALUE_RANGE) return std::nullopt;
        return bounds(record, false);
    }

    TypeRef type_;
    TypeRef operandType_;
    bool strict_;
    bool included_ = false;
    bool ofSizes_ = false;
};

// ---- the checks of a kind

// The run of enumerators that begins with the first.
Certain enumerators_of(const TypeRef& type) {
    // Enumerators 0, 1, 2 and 5 give 0..2, so 5 goes the general way. Without a root the range
    // 1..0 lets nothing through.
    const Enumerators all(type);
    if (!all.root().size()) return between(1, 0);
    const int64_t first = all.root().value(0);
    int64_t last = first;
    while (all.find(last + 1)) ++last;
    return between(first, last);
}

// An empty optional means that there is no short form, while a plain Certain means that the kind
// demands nothing.
std::optional<Certain> demands_of_kind(const TypeRef& type, Manner manner) {
    const TypeRecord& record = type.record();
    if (is_iri_in_one_piece(type) || (type.kind() == Kind::OpenType && !constrained(record)))
        return std::nullopt;
    if (type.family() == Family::EncodedOid) return between(1, kLargest);
    // The range excludes no count by itself, but it marks the value as read, so that test_for
    // limits the count to the elements that lie in place. It stands before the test for UserOnly
    // and so holds in that manner too.
    if (is_list(type) && type.traits().storage == Storage::Inline) return between(0, kLargest);
    if (manner == Manner::UserOnly) return Certain{};
    if (must_be_enumerator(type, manner == Manner::Strict)) return enumerators_of(type);
    if (!is_held_to_built_in_alphabet(type)) return Certain{};
    if (refers_to_input(record) || !is_narrow_text(type)) return std::nullopt;
    return among(built_in_alphabet(record));
}

std::optional<Certain> demands_of_list(const TypeRef& type, Manner manner) {
    const ConstraintList list = constraints_of(type).passed_over();
    if (!list) return Certain{};
    if (manner != Manner::UserOnly) return ListReader(type, manner == Manner::Strict).read(list);
    // If the list begins with a user function it must be called, so no short form may replace it.
    // Other lists are not judged in this manner.
    return list.front().kind == ZEQ_CK_USER_FUNCTION ? std::nullopt : std::optional(Certain{});
}

// ---- tests

// The most that lies in place, wherever the value is.
uint64_t capacity_of(const TypeRef& type) {
    // The value may lie in memory of its own or as a component, and the test does not know which,
    // so the smaller limit counts. Behind a pointer the bound is used instead, less one for the
    // terminator: a bound of 10 leaves 9 characters.
    const Storage storage = type.traits().storage;
    if (storage != Storage::Inline && storage != Storage::Terminated) return kNone;
    const uint64_t inOwnMemory = size_limit({type, nullptr, false}, true);
    if (!behind_pointer(type.record()))
        return std::min(inOwnMemory, size_limit({type, nullptr, true}, false));
    const bool hasBound = type->bound && (bounded(type.record()) || type.family() == Family::EncodedOid);
    return hasBound ? std::min(inOwnMemory, type->bound - (storage == Storage::Terminated)) : inOwnMemory;
}

// Octet 0 is outside every table, whatever the alphabet says. The table must last as long as the
// plan that points to it.
const bool* table_of(World& world, const Octets& characters) {
    auto* const table = static_cast<bool*>(lasting_room(world, characters.size()));
    for (size_t code = 0; code < characters.size(); ++code) table[code] = code && characters[code];
    return table;
}

// The order decides: an encoded identifier is one whatever its storage, and an alphabet needs the
// characters and not just the count. What remains is a number in a field of fieldWidth octets, be
// it the value or its count.
Test::Form form_for(const TypeRef& type, const Certain& certain) {
    const Storage storage = type.traits().storage;
    if (type.family() == Family::EncodedOid) return Test::Oid;
    if (storage == Storage::Terminated) return Test::Terminated;
    if (storage == Storage::Fixed) return Test::Never;
    if (!certain.characters.all()) return Test::Counted;
    if (linked(type.record()) || storage == Storage::Listed) return Test::Nodes;
    const unsigned width = type->fieldWidth;
    return width >= 8   ? Test::Number8
           : width >= 4 ? Test::Number4
           : width >= 2 ? Test::Number2
                        : Test::Number1;
}

Test test_for(World& world, const TypeRef& type, Certain certain) {
    const bool follows = behind_pointer(type.record());
    if (!certain.readsValue) return {.form = Test::Always, .follows = follows && is_constructed(type)};

    // In ASCII one octet is one character, so the count of octets is the size. It must happen
    // before form_for, which chooses Counted because the alphabet is no longer full.
    if (is_narrow_text(type) && type->universalTag == kUtf8String)
        certain.characters &= Octets().set() >> 128;
    const Test::Form form = form_for(type, certain);
    const bool hasField = form != Test::Terminated && form != Test::Nodes;
    // How many numbers the field can hold, with the width rounded down to a power of two: 1 gives
    // 256, or -128..127 if signed. Without such a field 64 bits are assumed.
    const Wide values =
        Wide{1} << 8 * (hasField ? std::bit_floor(std::clamp<unsigned>(type->fieldWidth, 1, 8)) : 8);
    certain.narrow(is_signed(type) ? between(-values / 2, values / 2 - 1)
                                   : between(0, std::min<Wide>(values - 1, capacity_of(type))));
    // An empty range must not go further: 1..0 would have a span of -1, which as an unsigned
    // number is the largest there is.
    if (certain.lower > certain.upper) return {};

    const bool isText = form == Test::Counted || form == Test::Terminated;
    // A range is kept as its start and its length, modulo 2^64: -5..10 has lower 2^64 - 5 and span
    // 15. Subtracting lower from a number in the range gives at most span, so one unsigned
    // comparison can cover both bounds.
    return {
        .form = form,
        .follows = follows,
        .inPlace = form == Test::Oid ? oid_in_place(type.record()) : type.traits().storage == Storage::Inline,
        .width = static_cast<uint8_t>(type->fieldWidth),
        .dataOffset = type->dataOffset,
        .lower = static_cast<uint64_t>(certain.lower),
        .span = static_cast<uint64_t>(certain.upper - certain.lower),
        .alphabet = isText ? table_of(world, certain.characters) : nullptr};
}

// The key must be stored like the field it is compared with, be it the referenced component or,
// for a table constraint, the value itself. Set and fields are checked first, since the types are
// taken from them.
bool can_be_looked_up(const TypeRef& type, const ComponentRelation& relation) {
    const Schema& schema = type.schema();
    if (relation.set >= schema.table->objectSetCount) return false;
    const TypeRef objectClass = schema.type(schema.table->objectSets[relation.set].classType);
    if (!is_field_of(objectClass, *relation.keyField) || !is_field_of(objectClass, *relation.field))
        return false;

    const TypeRef keyType = schema.type(relation.keyField->type),
                  fieldType = schema.type(relation.field->type);
    if (is_constructed(type) || keyType.kind() == Kind::OpenType || takes_any_value(*relation.keyField) ||
        !stores_alike(keyType, relation.component ? schema.type(relation.component->type) : type))
        return false;
    if (!relation.component) return true;

    // With a component, the value is also compared with the field of the object found, which must
    // therefore be there and in place.
    if (can_be_absent(*relation.field) || behind_pointer(fieldType.record())) return false;
    if (type.kind() == Kind::OpenType) return fieldType.kind() == Kind::TypeField;
    return (type.family() == Family::Integer || type.family() == Family::Enumerated) &&
           stores_alike(type, fieldType);
}

}  // namespace

// Leaves the plan untouched if either the kind or the list has no short form, so the general way
// remains in force.
void find_short_form(World& world, Plan& plan, Manner manner) {
    std::optional<Certain> certain = demands_of_kind(plan.type, manner);
    const std::optional<Certain> ofList = demands_of_list(plan.type, manner);
    if (!certain || !ofList) return;
    certain->narrow(*ofList);
    if (certain->isEmpty) return;

    const Test test = test_for(world, plan.type, *certain);
    // A test with a relation is not put into own, because passing it is not enough: the lookup
    // must succeed too.
    if (!certain->relation.field) {
        plan.own = test;
    } else if (can_be_looked_up(plan.type, certain->relation)) {
        const Lookup lookup{test, certain->relation};
        plan.lookup = lasting_copy(world, &lookup, 1).data();
    }
}

}  // namespace qorvun
