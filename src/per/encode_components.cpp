// SET, SEQUENCE and CHOICE with their extensions, SET OF and SEQUENCE OF.
#include "codec/components.h"
#include "per/encoder.h"

namespace qorvun::per {

namespace {

// Writes structured values as a chain of bit positions: a step takes the position `at`, writes
// from there and returns where the next one starts. A SET or SEQUENCE first reserves zeros for its
// extension bit and preamble, turns them into ones as components prove to be sent, and then
// appends its additions, the known ones before the relayed ones. A CHOICE sends an index and a
// single part, wrapped as an open type when it lies outside the root. Lists send their elements in
// pieces. A Frame follows along, so that a failure can tell which field or element was being
// encoded.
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
    // Tested before the value is formed, so a removed or absent component never reaches the
    // comparison with its DEFAULT.
    if (removed(field) || !is_sent(world_.schema, field, parent, plan.type->fieldWidth)) return false;
    const ValueRef value{world_.type(field.type), parent + field.offset, true};
    // Under the basic variants a constructed value is sent even when it equals its DEFAULT; under
    // the canonical ones the comparison is made for it too.
    const bool omitsDefault = omitsDefaults_ && (is_canonical(world_) || !zeq_is_constructed(value.type));
    return !omitsDefault || !equals_default(world_, {&field, part.number, value, true});
}

[[gnu::always_inline]] inline Bit Encoder::encode_part(const Part& part, uint8_t* parent, Frame& frame,
                                                       Bit at) {
    uint8_t* const place = parent + part.offset;
    // The quick way moves `at` itself and leaves the frame untouched. Only a part that needs
    // encode_held pays for entering its field and number, which must happen before that call so
    // that errors inside it name the right component.
    if (encode_small(part.small, place, at)) return at;
    frame.enter(*part.field, part.number);
    return encode_held(*part.plan, part.behindPointer, place, at);
}

// ---- SET and SEQUENCE (X.691 19 and 21) -------------------------------------------------------------------

// The preamble, which begins at `flag`, is all zeros so far.
[[gnu::always_inline]] inline Bit Encoder::encode_run(const Plan& plan, const Run& run, uint8_t* parent,
                                                      Frame& frame, Bit flag, Bit at) {
    for (const Part& part : run) {
        if (part.inPreamble) {
            // The flag is used up before the test, so an absent component still owns its bit. With
            // three optional parts of which only the last is sent, the first two bits stay 0 and
            // the third is set.
            const Bit own = flag++;
            if (!sends(plan, part, parent)) continue;
            set_bit(own);
        }
        // A part without a preamble bit gets here without being asked whether it is sent; it has
        // no bit with which to say that it is missing.
        at = encode_part(part, parent, frame, at);
    }
    return at;
}

void Encoder::trace_field_count(const Plan& plan, uint8_t* parent) {
    // The fixed identification adds one to the count. Additions are not counted, only the parts of
    // the root.
    uint64_t count = plan.structure.hasFixedIdentification;
    for (const Part& part : plan.structure.root) count += !part.inPreamble || sends(plan, part, parent);
    trace_.field_count(count);
}

Bit Encoder::encode_components(const Plan& plan, uint8_t* place, Bit at) {
    Frame frame(world_, plan.type);
    const Structure& structure = plan.structure;
    const Run& root = structure.root;
    if (trace_) trace_field_count(plan, place);
    // Kept because the extension bit lies here and is set only later, if an addition is found.
    const Bit start = at;
    // Reserves the extension bit and the preamble in one go. With an extension bit and three
    // optional components that is four zeros, and the preamble begins at start + 1. encode_run
    // relies on these zeros, since it only ever sets bits.
    if (const unsigned flags = plan.hasExtensionBit + root.preambleBits) at = put_zeros(at, flags);
    at = encode_run(plan, root, place, frame, start + plan.hasExtensionBit, at);
    // With neither known additions nor a holder of relayed ones there is nothing to look for, and
    // the extension bit stays 0.
    const bool mayBeExtended = plan.hasExtensionBit && (structure.additionCount || structure.holder);
    return mayBeExtended ? encode_additions(plan, place, frame, start, at) : at;
}

// Wraps one addition, a single component or a group, in an open type. The caller has already found
// at least one of its parts to be sent and has marked it in the map.
inline Bit Encoder::encode_addition(const Plan& plan, const Run& addition, uint8_t* parent, Frame& frame,
                                    Bit at) {
    if (addition.preambleBits > kMostFlags) fail(world_, Row::TooManyGroupFields, addition.preambleBits);
    // A group that is sent must have all its mandatory parts. This is checked before encode_run,
    // which would encode them unasked.
    if (addition.isGroup && addition.firstMandatory)
        for (const Part& part : addition)
            if (!part.inPreamble && !sends(plan, part, parent))
                fail_missing(world_, frame, Row::GroupFieldAbsentSevere, part);
    // A group has a preamble but no extension bit of its own, so its flags begin right at the
    // start of the contents.
    const Bit start = begin_open_type(at);
    at = encode_run(plan, addition, parent, frame, start, put_zeros(start, addition.preambleBits));
    return close_open_type(addition.isGroup ? nullptr : addition.first->plan, start, at);
}

// The map is written when the first addition turns out to be there.
inline Bit Encoder::mark_present(AdditionMap& map, uint64_t index, Frame& frame, Bit at) {
    // An earlier addition with a mandatory part was left out. That is allowed only while nothing
    // follows it, so the error waits until a later addition is marked.
    if (map.missing) fail_missing(world_, frame, Row::MandatoryExtensionAbsent, *map.missing);
    // The first call sets the extension bit and writes the length of the map and its zeros. Later
    // calls leave `at` where it is, because the map already lies behind them.
    if (!map.start) {
        set_bit(map.extensionBit);
        map.start = put_normally_small_length(at, map.bits);
        at = put_zeros(map.start, map.bits);
    }
    // Known additions take the first indexes and relayed ones follow. With three known and two
    // relayed the map has five bits, and index 3 is the first relayed one.
    set_bit(map.start + index);
    return at;
}

Bit Encoder::encode_additions(const Plan& plan, uint8_t* parent, Frame& frame, Bit extensionBit, Bit at) {
    const Structure& structure = plan.structure;
    const bool relays = structure.holder && is_present(*structure.holder, parent, plan.type->fieldWidth);
    const uint64_t known = structure.additionCount,
                   unknown = relays ? kept_map_of(holder_in(plan, parent)).count : 0;
    // Compared by subtraction so that a huge `unknown` cannot wrap the sum; the first test keeps
    // the subtraction itself from wrapping.
    if (known > kMostFlags || unknown > kMostFlags - known)
        fail(world_, Row::TooManyExtensions, known + unknown);

    AdditionMap map{extensionBit, known + unknown};
    for (uint64_t i = 0; i < known; ++i) {
        const Run& addition = structure.additions[i];
        // Stops at the first part that is sent. One is enough to make the whole addition present;
        // if none is found, `sent` ends at `last`.
        const Part* sent = addition.first;
        while (sent != addition.last && !sends(plan, *sent, parent)) ++sent;
        // mark_present runs as an argument, thus before encode_addition, which puts the complete
        // map in front of the first addition.
        if (sent != addition.last)
            at = encode_addition(plan, addition, parent, frame, mark_present(map, i, frame, at));
        else if (!map.missing)
            map.missing = addition.firstMandatory;
    }
    return relays ? put_kept_additions(plan, parent, frame, map, at) : at;
}

StringView Encoder::kept_map_of(const ValueRef& holder) {
    // The holder may be reached through a pointer, and a null one is refused before the map is
    // read from it. An empty map needs no octets, a longer one does.
    if (!holder.follow().place) fail(world_, Row::NullPointerInValue);
    const StringView map = RelayedExtensions::kept_map(holder);
    if (map.count && !map.octets()) fail(world_, Row::NullPointerInValue);
    return map;
}

// X.691 11.1.3: an encoding of no bits is one octet. Kept by another rule, it may have none.
Encoder::Octets Encoder::kept_octets(const DataBuffer& kept) {
    // Static, because the returned view points to it after the method has ended.
    static constexpr uint8_t kNoBits = 0;
    if (kept.length == 0) return {&kNoBits, 1};
    if (!kept.value) fail(world_, Row::NullPointerInValue);
    return {static_cast<const uint8_t*>(kept.value), kept.length};
}

Bit Encoder::put_kept_additions(const Plan& plan, uint8_t* parent, Frame& frame, AdditionMap map, Bit at) {
    const ValueRef holder = holder_in(plan, parent);
    const StringView flags = kept_map_of(holder);
    uint64_t count = 0;
    // Flags run from the highest bit of each octet. For i = 10, octet 1 is shifted left by 2, so
    // that its bit 0x20 arrives at 0x80. All marks are made before any kept encoding is written,
    // as the map goes first.
    for (uint64_t i = 0; i < flags.count; ++i)
        if (flags.octets()[i / 8] << i % 8 & 0x80) {
            at = mark_present(map, plan.structure.additionCount + i, frame, at);
            ++count;
        }
    const std::span<const DataBuffer> encodings = RelayedExtensions::kept(world_, holder);
    TracedHolder traced(world_, trace_, frame, *plan.structure.holder, encodings.size());
    // The kept encodings carry no index; they match the set flags by order alone, so their numbers
    // must agree.
    if (encodings.size() != count) fail(world_, Row::ValueMisencoded);
    for (const DataBuffer& kept : encodings) {
        const Octets encoding = kept_octets(kept);
        traced.add(encoding);
        at = put_contents(encoding, at);
    }
    return at;
}

// ---- CHOICE (X.691 23) ------------------------------------------------------------------------------------

Bit Encoder::encode_choice(const Plan& plan, uint8_t* place, Bit at) {
    Frame frame(world_, plan.type);
    const Run& root = plan.structure.root;
    // Counts from 1. A selector of 0 wraps to the largest number when 1 is taken away, so the one
    // comparison below refuses it together with those that are too large.
    const uint64_t selector = zeq_get_uint(place, plan.type->fieldWidth);
    if (trace_) trace_.index(selector - 1);
    if (selector - 1 >= plan.type->count || removed(type_of(plan).fields()[selector - 1]))
        fail(world_, Row::SelectorOutOfRange, selector);
    if (selector > root.size()) return encode_later_alternative(plan, selector, place, frame, put(at, 1, 1));
    // The index counts from 0: selector 3 is sent as 2, behind an extension bit of 0 if the type
    // has one.
    at = put_offset(put_extension_bit(plan, false, at), plan.range, selector - 1);
    return encode_part(root.first[selector - 1], place, frame, at);
}

Bit Encoder::encode_later_alternative(const Plan& plan, uint64_t selector, uint8_t* choice, Frame& frame,
                                      Bit at) {
    const Structure& structure = plan.structure;
    // Cannot wrap, since the caller sends only selectors above the root size here. With three root
    // alternatives, selector 5 gives index 1.
    if (const uint64_t index = selector - 1 - structure.root.size(); index < structure.additionCount) {
        // The alternatives of the extension lie directly behind those of the root, so `last` of
        // the root is the first of them.
        const Part& part = structure.root.last[index];
        const Bit start = begin_open_type(put_normally_small(at, index));
        return close_open_type(part.plan, start, encode_part(part, choice, frame, start));
    }

    const FieldRecord& field = type_of(plan).fields()[selector - 1];
    // Past the known additions only the holder of a relayed alternative is accepted.
    if (&field != structure.holder) fail(world_, Row::SelectorOutOfRange, selector);
    frame.enter(field, static_cast<unsigned>(selector));
    const Frame kept(world_, &kept_type(world_, field).record());
    const ValueRef holder{world_.type(field.type), choice + plan.type->dataOffset, true};
    if (!holder.follow().place) fail(world_, Row::NullPointerInValue);
    // Counts from the first addition, as the known indexes do, and is therefore written as it
    // stands.
    const uint64_t index = relayed_id(holder);
    if (index < structure.additionCount) fail(world_, Row::ValueMisencoded);  // it came under another rule
    return put_encoding(kept_octets(RelayedExtensions::kept(world_, holder).front()),
                        put_normally_small(at, index));
}

// ---- SET OF and SEQUENCE OF (X.691 20 and 22) -------------------------------------------------------------

Bit Encoder::encode_elements(const Plan& plan, uint8_t* place, Bit at) {
    Frame frame(world_, plan.type, FrameKind::Elements);
    const ValueRef list = value_of(plan, place);
    if (list.type.family() == Family::SetOf && is_canonical(world_))
        fail(world_, Row::CanonicalSetOfNotImplemented);
    const Elements elements(list);
    const uint64_t count = elements.count();
    // An empty list may have a null array, a list with elements may not.
    if (count && elements.in_array() && !elements.array()) fail(world_, Row::NullPointerInValue);
    const bool isExtension = check_size(plan, place, count);
    const Part& element = *plan.sizes.element;
    frame.child = element.field;

    const bool isConstrained = plan.sizes.isConstrained && !isExtension;
    // Lives outside the lambda, so the next piece goes on where the last one stopped instead of
    // walking the list again.
    Elements::Iterator next = elements.begin();
    uint32_t fragment = 0;
    return put_pieces(plan, isExtension, count, at, [&](Bit to, uint64_t done, uint64_t piece) {
        if (trace_)
            trace_.count(piece, !isConstrained || plan.range.span,
                         !isConstrained && count >= kFragment ? ++fragment : Trace::kWhole);
        // `done` is the number of elements in earlier pieces and moves on as this piece is
        // written, so the end is fixed beforehand.
        for (const uint64_t end = done + piece; done < end; ++next) {
            uint8_t* const held = (*next).place;
            // Errors count elements from 1, across all pieces.
            frame.number = static_cast<int64_t>(++done);
            if (!encode_small(element.small, held, to))
                to = encode_held(*element.plan, element.behindPointer, held, to);
        }
        return to;
    });
}

}  // namespace qorvun::per
