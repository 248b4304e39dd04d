#include "oer/plan.h"

#include "codec/handlers.h"
#include "oer/layout.h"
#include "qorvun/oer.h"

namespace qorvun::oer {

namespace {

// A form, and the handlers whose work a walker may do in its place.
struct Shortcut {
    Form form = Form::Other;
    OerDecodeHandler* decoder = nullptr;
    OerEncodeHandler* encoder = nullptr;
};

Shortcut shortcut_for(const TypeRef& type) {
    switch (type.kind()) {
        case Kind::Set:
        case Kind::Sequence:
            return {Form::Components, _zeq_do_seq, _zeq_eo_seq};
        case Kind::Choice:
            return {Form::Choice, _zeq_do_choice, _zeq_eo_choice};
        case Kind::Null:
            return {Form::Null, _zeq_do_null, _zeq_eo_null};
        case Kind::Boolean:
            return {Form::Boolean, _zeq_do_bool, _zeq_eo_bool};
        case Kind::Enumerated:
        case Kind::UnsignedEnumerated:
            return {Form::Enumerated, _zeq_do_enum, _zeq_eo_enum};
        case Kind::Integer:
            return {Form::Signed, _zeq_do_int, _zeq_eo_int};
        case Kind::UnsignedInteger:
            return {Form::Unsigned, _zeq_do_int, _zeq_eo_int};
        case Kind::CharsTerminated:
            return {Form::Terminated, _zeq_do_nlltrm_char, _zeq_eo_nlltrm_char};
        case Kind::CharsPointer:
            return {Form::Octets, _zeq_do_unbnd_char, _zeq_eo_unbnd_char};
        case Kind::CharsInline:
            return {Form::OctetsInPlace, _zeq_do_nlltrm_char, _zeq_eo_unbnd_char};
        case Kind::OctetsPointer:
            return {Form::Octets, _zeq_do_unbnd_octet, _zeq_eo_unbnd_octet};
        case Kind::OctetsInline:
            return {Form::OctetsInPlace, _zeq_do_unbnd_octet, _zeq_eo_unbnd_octet};
        case Kind::OctetsFixed:
            return {Form::OctetsFixed, _zeq_do_fixed_octet, _zeq_eo_fixed_octet};
        default:
            if (type.family() != Family::SetOf && type.family() != Family::SequenceOf) return {};
            return {Form::Elements, _zeq_do_unbnd_seqof, _zeq_eo_unbnd_seqof};
    }
}

bool is_linked(const World& world, const TypeRef& type, const Shortcut& shortcut, Direction direction) {
    return direction == Direction::Decoding
               ? handler_in<OerDecodeFrame>(world.handlers.oerDecodeHandlers, type->kind) == shortcut.decoder
               : handler_in<OerValueFrame>(world.handlers.oerEncodeHandlers, type->kind) == shortcut.encoder;
}

// A type that must contain itself has no values; `depth` ends the search there.
bool takes_no_input(const TypeRef& type, unsigned depth) {
    switch (type.family()) {
        case Family::Null:
            return true;
        case Family::BitString:
        case Family::OctetString:
        case Family::CharString:
        case Family::Any:
            return implied_length(type) == 0;
        case Family::Contained:
            return implied_length(containing_string(type)) == 0;
        case Family::Components:
            return depth > 0 && preamble_octets(type.record()) == 0 &&
                   std::ranges::all_of(sent_fields(type), [&](const FieldRecord& field) {
                       return takes_no_input(type.schema().type(field.type), depth - 1);
                   });
        default:
            return false;
    }
}

// Each answers whether the type has usual values.

bool plan_number(const TypeRecord& type, Shape& plan) {
    const unsigned fixed = plan.form == Form::Enumerated ? 0 : fixed_octets(type);
    plan.hasLength = fixed == 0;
    plan.least = static_cast<uint8_t>(fixed ? fixed : 1);
    plan.most = static_cast<uint8_t>(fixed ? fixed : type.fieldWidth);
    return is_field_width(type.fieldWidth) && fixed <= type.fieldWidth;
}

bool plan_string(const TypeRef& type, bool checking, Shape& plan) {
    const bool isText = type.family() == Family::CharString;
    if (isText && (is_useful_time(type.record()) || is_iri(type.record()))) return false;
    uint64_t most = std::min(size_limit({type, nullptr, !plan.behindPointer}, checking), kLongLength - 1);
    if (is_utf8_string(type)) {
        if (fixed_size(type) != kNone) return false;
        plan.checksUtf8 = checking;
        most = std::min(most, utf8_limit(type.record()));  // no more characters than octets
    }
    const uint64_t implied = implied_length(type);
    plan.hasLength = implied == kNone;
    plan.least = static_cast<uint8_t>(plan.hasLength ? 0 : implied);
    plan.most = static_cast<uint8_t>(plan.hasLength ? most : implied);
    const bool hasCount = plan.form == Form::Octets || plan.form == Form::OctetsInPlace;
    return (plan.hasLength || implied <= most) && (!hasCount || is_field_width(type->fieldWidth));
}

// A decoder would have to allocate these behind a pointer, in a size that the handler knows.
bool needs_its_place(Form form) {
    return form >= Form::Null && form != Form::Terminated;
}

Shape shape_of(const World& world, const TypeRef& type, Direction direction) {
    const Shortcut shortcut = shortcut_for(type);
    Shape shape{.form = shortcut.form,
                .behindPointer = behind_pointer(type.record()),
                .fieldWidth = static_cast<uint8_t>(type->fieldWidth),
                .dataOffset = type->dataOffset};
    bool isUsual = !world.mode.tracing && is_linked(world, type, shortcut, direction);
    if (direction == Direction::Decoding && shape.behindPointer && needs_its_place(shape.form))
        isUsual = false;
    if (shape.form >= Form::OctetsFixed)
        isUsual = isUsual && plan_string(type, !(world.mode.callFlags & NOCONSTRAIN), shape);
    else if (shape.form >= Form::Enumerated)
        isUsual = isUsual && plan_number(type.record(), shape);
    if (!isUsual) shape.form = Form::Other;
    return shape;
}

Part part_of(const TypeRef& parent, const FieldRecord& field) {
    Part part;
    if (removed(field)) part.form = Form::Other;
    part.type = field.type;
    part.index = static_cast<uint16_t>(&field - parent.fields().data());
    part.isReferenced = referenced(field);
    part.offset = field.offset;
    return part;
}

// `bit` is the next one of the preamble; none: the component is an addition by itself, which needs none.
Part component_of(const TypeRef& record, const FieldRecord& field, unsigned* bit) {
    Part part = part_of(record, field);
    part.canBeAbsent = !mandatory_in_root(field);
    part.hasDefault = has_default(field);
    if (bit && !mandatory(field)) {
        part.preambleOctet = static_cast<uint16_t>(*bit / 8);
        part.preambleMask = static_cast<uint8_t>(0x80 >> (*bit)++ % 8);
    }
    if (can_be_absent(field) && field.presence >= 0) {
        const auto presence = static_cast<unsigned>(field.presence);
        part.presenceOctet = static_cast<uint16_t>(presence_octet(presence, record->fieldWidth));
        part.presenceMask = static_cast<uint8_t>(0x80 >> presence % 8);
    }
    return part;
}

void plan_sent_parts(World& world, const TypeRef& type, Plan& plan) {
    WorkVec<Part> parts(world);
    unsigned bit = plan.isExtensible;
    for (const FieldRecord& field : plan.sentFields)
        if (!extension_addition(field)) parts.push_back(component_of(type, field, &bit));
    plan.parts = lasting_copy(world, parts.data(), parts.size());

    WorkVec<Addition> additions(world);
    for (const std::span<const FieldRecord> fields : Additions(type)) {
        const bool isGroup = in_addition_group(fields[0]);
        parts.clear();
        bit = 0;
        for (const FieldRecord& field : fields)
            parts.push_back(component_of(type, field, isGroup ? &bit : nullptr));
        additions.push_back({lasting_copy(world, parts.data(), parts.size()), mandatory_member(fields),
                             static_cast<uint16_t>(octets_for(bit))});
        plan.hasDefaults = plan.hasDefaults || std::ranges::any_of(fields, has_default);
    }
    plan.additions = lasting_copy(world, additions.data(), additions.size());
}

void plan_alternatives(World& world, const TypeRef& type, Plan& plan) {
    plan.fields = type.fields().data();
    if (!type->universalTag) return;
    const uint16_t* const lookup = world.schema.table->tagTable + type->universalTag;
    Part byNumber[kLongTag];
    size_t count = 0;
    for (const uint16_t* pair = lookup + 1; pair != lookup + 1 + 2 * lookup[0]; pair += 2) {
        const unsigned tag = pair[0], number = tag & 0x3FFF, index = pair[1] - 1u;
        if (!tag || number >= kLongTag || byNumber[number].tag != kLongTag || index >= type->count) continue;
        const FieldRecord& field = type.fields()[index];
        if (removed(field) || &field == relay_holder(type)) continue;
        byNumber[number] = alternative_of(type, field);
        byNumber[number].tag = static_cast<uint8_t>(tag >> 8 | number);
        count = std::max<size_t>(count, number + 1);
    }
    plan.parts = lasting_copy(world, byNumber, count);
}

void plan_components(const TypeRef& type, Plan& plan) {
    plan.preambleOctets = static_cast<uint16_t>(preamble_octets(type.record()));
    plan.isExtensible = extensible(type.record());
    plan.hasAdditions = plan.isExtensible && std::ranges::any_of(type.fields(), extension_addition);
    plan.fields = type.fields().data();
    plan.sentFields = sent_fields(type);
}

void plan_head(Plan* plans, World& world, Plan& plan, Direction direction) {
    constexpr size_t kMost = 64;  // one unusual leaf has them all coded again
    Leaf leaves[kMost];
    size_t count = 0;
    unsigned fields = 0, levels = 0;
    for (const FieldRecord& field : plan.sentFields) {
        const TypeRef type = world.type(field.type);
        const bool mayRecur = type.family() == Family::Components && behind_pointer(type.record());
        if (!mandatory_in_root(field) || referenced(field) || mayRecur) break;
        const Plan& part = plan_in(plans, world, field.type, direction);
        const Leaf itself{part};
        const std::span<const Leaf> its = part.is_leaf() ? std::span(&itself, 1) : part.head;
        if (!(part.is_leaf() || part.isFlat) || its.size() > kMost - count) break;
        for (Leaf leaf : its) {
            leaf.offset += field.offset;
            leaves[count++] = leaf;
        }
        levels = std::max(levels, part.headLevels);
        ++fields;
    }
    const bool isFlat = count && fields == plan.sentFields.size() && !plan.preambleOctets;
    if (!isFlat && count < 3) return;  // not worth a call
    plan.head = lasting_copy(world, leaves, count);
    plan.headFields = static_cast<uint8_t>(fields);
    plan.headLevels = levels + 1;
    plan.isFlat = isFlat;
}

}  // namespace

Part alternative_of(const TypeRef& choice, const FieldRecord& field) {
    Part part = part_of(choice, field);
    part.offset = choice->dataOffset;
    part.isWrapped = extension_addition(field);
    return part;
}

void work_out(Plan* plans, World& world, unsigned index, Direction direction) {
    constexpr unsigned kDeepest = 1000;
    const TypeRef type = world.type(index);
    Plan plan{shape_of(world, type, direction)};
    plan.type = &type.record();
    plan.takesNoInput = takes_no_input(type, kDeepest);
    if (type.family() == Family::Components) {
        plan_components(type, plan);
        if (direction == Direction::Decoding) plan_sent_parts(world, type, plan);
    }
    if (type.family() == Family::Choice && direction == Direction::Decoding)
        plan_alternatives(world, type, plan);
    if (plan.form == Form::Components) plan_head(plans, world, plan, direction);
    plans[index] = plan;  // complete, since memory may have run out
}

}  // namespace qorvun::oer
