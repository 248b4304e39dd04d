// SET, SEQUENCE and CHOICE with their extensions, SET OF and SEQUENCE OF.
#include "codec/components.h"
#include "per/encoder.h"

namespace qorvun::per {

namespace {

bool zeq_is_constructed(const TypeRef& type) {
    const Family family = type.family();
    return family == Family::Any || family == Family::OpenType || family == Family::Components ||
           family == Family::Choice || family == Family::SetOf || family == Family::SequenceOf;
}

}  // namespace

// X.691 19.5: the canonical variants leave out a component that equals its DEFAULT; the basic ones do when
// they are asked to, for simple types.
bool Encoder::sends_after_look(const Plan& plan, const Part& part, uint8_t* parent) {
    const FieldRecord& field = *part.field;
    if (removed(field) || !is_sent(world_.schema, field, parent, plan.type->fieldWidth)) return false;
    const ValueRef value{world_.type(field.type), parent + field.offset, true};
    const bool omitsDefault =
        is_canonical(world_) ||
        (world_.mode.callFlags & STRICT_PER_ENCODING_OF_DEFAULT_VALUES && !zeq_is_constructed(value.type));
    return !omitsDefault || !equals_default(world_, {&field, part.number, value, true});
}

[[gnu::always_inline]] inline Bit Encoder::encode_part(const Part& part, uint8_t* parent, Frame& frame,
                                                       Bit at) {
    uint8_t* const place = parent + part.offset;
    if (encode_small(part.small, place, at)) return at;
    frame.enter(*part.field, part.number);
    return encode_value(*part.plan, source_in(part, place), at);
}

// ---- SET and SEQUENCE (X.691 19 and 21) -------------------------------------------------------------------

// The preamble, which begins at `flag`, is all zeros so far.
[[gnu::always_inline]] inline Bit Encoder::encode_run(const Plan& plan, const Run& run, uint8_t* parent,
                                                      Frame& frame, Bit flag, Bit at) {
    for (const Part& part : run) {
        if (part.inPreamble) {
            const Bit own = flag++;
            if (!sends(plan, part, parent)) continue;
            set_bit(own);
        }
        at = encode_part(part, parent, frame, at);
    }
    return at;
}

Bit Encoder::encode_components(const Plan& plan, Source source, Bit at) {
    Frame frame(world_, plan.type);
    const Structure& structure = plan.structure;
    const Run& root = structure.root;
    if (root.preambleBits > kMostFlags) fail(world_, Row::TooManyOptionalFields, root.preambleBits);
    if (trace_) {
        const auto is_sent = [&](const Part& part) {
            return !part.inPreamble || sends(plan, part, source.place);
        };
        trace_.field_count(structure.hasFixedIdentification +
                           static_cast<uint64_t>(std::ranges::count_if(root, is_sent)));
    }
    const Bit start = at;
    if (const unsigned flags = plan.hasExtensionBit + root.preambleBits) at = put_zeros(at, flags);
    at = encode_run(plan, root, source.place, frame, start + plan.hasExtensionBit, at);
    const bool mayBeExtended = plan.hasExtensionBit && (structure.additionCount || structure.holder);
    return mayBeExtended ? encode_additions(plan, source.place, frame, start, at) : at;
}

inline Bit Encoder::encode_addition(const Plan& plan, const Run& addition, uint8_t* parent, Frame& frame,
                                    Bit at) {
    if (addition.preambleBits > kMostFlags) fail(world_, Row::TooManyGroupFields, addition.preambleBits);
    if (addition.isGroup && addition.firstMandatory)
        for (const Part& part : addition)
            if (!part.inPreamble && !sends(plan, part, parent))
                fail_missing(world_, frame, Row::GroupFieldAbsentSevere, part);
    const Bit start = begin_open_type(at);
    at = encode_run(plan, addition, parent, frame, start, put_zeros(start, addition.preambleBits));
    return close_open_type(addition.isGroup ? nullptr : addition.first->plan, start, at);
}

// The map is written when the first addition turns out to be there. It has a bit for each known one, and
// those that the holder of the unknown ones keeps.
Bit Encoder::encode_additions(const Plan& plan, uint8_t* parent, Frame& frame, Bit extensionBit, Bit at) {
    const Structure& structure = plan.structure;
    const FieldRecord* const field = structure.holder;
    const bool relays = field && is_present(*field, parent, plan.type->fieldWidth);
    const ValueRef holder =
        relays ? ValueRef{world_.type(field->type), parent + field->offset, true} : ValueRef{};
    const StringView kept = relays ? kept_map_of(holder) : StringView(nullptr, 0, 0);
    const uint64_t known = structure.additionCount;
    if (known > kMostFlags || kept.count > kMostFlags - known)
        fail(world_, Row::TooManyExtensions, known + kept.count);

    Bit map = 0;
    const Part* missing = nullptr;
    const auto mark_present = [&](uint64_t index) {
        if (missing) fail_missing(world_, frame, Row::MandatoryExtensionAbsent, *missing);
        if (!map) {
            set_bit(extensionBit);
            map = put_normally_small_length(at, known + kept.count);
            at = put_zeros(map, known + kept.count);
        }
        set_bit(map + index);
    };
    for (uint64_t i = 0; i < known; ++i) {
        const Run& addition = structure.additions[i];
        if (std::ranges::any_of(addition, [&](const Part& part) { return sends(plan, part, parent); })) {
            mark_present(i);
            at = encode_addition(plan, addition, parent, frame, at);
        } else if (!missing) {
            missing = addition.firstMandatory;
        }
    }
    if (!relays) return at;

    uint64_t unknown = 0;
    for (uint64_t i = 0; i < kept.count; ++i)
        if (kept.octets()[i / 8] << i % 8 & 0x80) {
            mark_present(known + i);
            ++unknown;
        }
    return put_kept_additions(holder, *field, frame, unknown, at);
}

StringView Encoder::kept_map_of(const ValueRef& holder) {
    if (!holder.follow().place) fail(world_, Row::NullPointerInValue);
    const StringView map = RelayedExtensions::kept_map(holder);
    if (map.count && !map.octets()) fail(world_, Row::NullPointerInValue);
    return map;
}

Bit Encoder::put_kept_additions(const ValueRef& holder, const FieldRecord& field, Frame& frame,
                                uint64_t count, Bit at) {
    const std::span<const DataBuffer> encodings = RelayedExtensions::kept(world_, holder);
    TracedHolder traced(world_, trace_, frame, field, encodings.size());
    if (encodings.size() != count) fail(world_, Row::ValueMisencoded);
    for (const DataBuffer& kept : encodings) {
        if (kept.length && !kept.value) fail(world_, Row::NullPointerInValue);
        const Octets encoding(static_cast<const uint8_t*>(kept.value), kept.length);
        traced.add(encoding);
        at = put_contents(encoding, at);
    }
    return at;
}

// ---- CHOICE (X.691 23) ------------------------------------------------------------------------------------

Bit Encoder::encode_choice(const Plan& plan, Source source, Bit at) {
    Frame frame(world_, plan.type);
    const Run& root = plan.structure.root;
    const uint64_t selector = zeq_get_uint(source.place, plan.type->fieldWidth);
    if (trace_) trace_.index(selector - 1);
    if (selector - 1 >= plan.type->count || removed(type_of(plan).fields()[selector - 1]))
        fail(world_, Row::SelectorOutOfRange, selector);
    if (selector > root.size())
        return encode_later_alternative(plan, selector, source.place, frame, put(at, 1, 1));
    at = put_offset(put_extension_bit(plan, false, at), plan.range, selector - 1);
    return encode_part(root.first[selector - 1], source.place, frame, at);
}

Bit Encoder::encode_later_alternative(const Plan& plan, uint64_t selector, uint8_t* choice, Frame& frame,
                                      Bit at) {
    const Structure& structure = plan.structure;
    if (const uint64_t index = selector - 1 - structure.root.size(); index < structure.additionCount) {
        const Part& part = structure.root.last[index];
        const Bit start = begin_open_type(put_normally_small(at, index));
        return close_open_type(part.plan, start, encode_part(part, choice, frame, start));
    }

    const FieldRecord& field = type_of(plan).fields()[selector - 1];
    if (&field != structure.holder) fail(world_, Row::SelectorOutOfRange, selector);
    frame.enter(field, static_cast<unsigned>(selector));
    const Frame kept(world_, &kept_type(world_, field).record());
    const ValueRef holder{world_.type(field.type), choice + plan.type->dataOffset, true};
    if (!holder.follow().place) fail(world_, Row::NullPointerInValue);
    const DataBuffer encoding = RelayedExtensions::kept(world_, holder).front();
    return put_encoding({static_cast<const uint8_t*>(encoding.value), encoding.length},
                        put_normally_small(at, relayed_id(holder)));
}

// ---- SET OF and SEQUENCE OF (X.691 20 and 22) -------------------------------------------------------------

Bit Encoder::encode_elements(const Plan& plan, Source source, Bit at) {
    Frame frame(world_, plan.type, FrameKind::Elements);
    const ValueRef list = value_of(plan, source);
    if (list.type.family() == Family::SetOf && is_canonical(world_))
        fail(world_, Row::CanonicalSetOfNotImplemented);
    const Elements elements(list);
    const uint64_t count = elements.count();
    if (count && elements.in_array() && !elements.array()) fail(world_, Row::NullPointerInValue);
    const bool isExtension = check_size(plan, source, count);
    const Part& element = *plan.sizes.element;
    frame.child = element.field;

    const bool isConstrained = plan.sizes.isConstrained && !isExtension;
    Elements::Iterator next = elements.begin();
    uint32_t fragment = 0;
    return put_pieces(plan, isExtension, count, at, [&](Bit to, uint64_t done, uint64_t piece) {
        if (trace_)
            trace_.count(piece, !isConstrained || plan.range.span,
                         !isConstrained && count >= kFragment ? ++fragment : Tracer::kWhole);
        for (const uint64_t end = done + piece; done < end; ++next) {
            uint8_t* const place = (*next).place;
            frame.number = static_cast<int64_t>(++done);
            if (!encode_small(element.small, place, to))
                to = encode_value(*element.plan, source_in(element, place), to);
        }
        return to;
    });
}

}  // namespace qorvun::per
