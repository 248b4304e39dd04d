// SET, SEQUENCE and CHOICE with their extensions, SET OF and SEQUENCE OF. Preambles and maps of additions are
// read where they lie.
#include "codec/components.h"
#include "codec/element_sink.h"
#include "codec/limits.h"
#include "codec/relations.h"
#include "core/restore.h"
#include "per/decoder.h"
#include "values/copy.h"

namespace qorvun::per {

// Reads structured values by walking the components of a plan: each step takes a bit position and
// returns the one behind what it consumed, where the next step begins. SET and SEQUENCE read the
// extension bit, the root run and then the additions, and look at defaults last. CHOICE reads an
// index, stores the selector and decodes the alternative it names. Both go through decode_part,
// which marks presence, tries the short way and names the component in the frame only when
// decode_value is needed. Lists run a loop of their own over one element plan, fragment by
// fragment.
[[gnu::always_inline]] inline Bit Decoder::decode_part(const Part& part, uint8_t* parent, Frame& frame,
                                                       Bit at) {
    uint8_t* const place = parent + part.offset;
    // The OR keeps bits already set in the same octet; a mask of 0 means that the part has no
    // presence bit.
    if (part.presenceMask) parent[part.presenceOctet] |= part.presenceMask;
    if (!decode_small(part.small, place, at)) {
        frame.enter(*part.field, part.number);
        at = decode_value(*part.plan, place, at);
    }
    // Comes after both ways, so that the place already holds the decoded value when it is handed
    // on.
    if (part.isReferenced) [[unlikely]]
        zeqNewReferenced(world_, *part.field, place);
    return at;
}

// Doesn't move the position. Callers have called need for these bits beforehand.
uint64_t Decoder::count_set(Bit at, uint64_t bits) const {
    uint64_t count = 0;
    for (uint64_t i = 0; i < bits; ++i) count += bit_at(at + i);
    return count;
}

// ---- SET and SEQUENCE (X.691 19 and 21) -------------------------------------------------------------------

[[gnu::always_inline]] inline Bit Decoder::decode_run(const Run& run, uint8_t* parent, Frame& frame,
                                                      bool& lacksDefault, Bit at) {
    // Two cursors: flag walks the preamble while at starts behind it. With 3 preamble bits at
    // position 100, the flags are 100 to 102 and the first component begins at 103.
    Bit flag = at;
    at += run.preambleBits;
    for (const Part& part : run) {
        // The short circuit matters: a part without a flag must not advance the cursor, or all
        // later flags would be read one place off. An absent part that needs a look at its default
        // reports it through lacksDefault.
        if (!part.inPreamble || bit_at(flag++))
            at = decode_part(part, parent, frame, at);
        else
            lacksDefault |= part.needsLook;
    }
    return at;
}

// What few values need before their first component.
void Decoder::begin_components(const Plan& plan, uint8_t* parent, Bit preamble) {
    const Structure& structure = plan.structure;
    const Run& root = structure.root;
    // Parts without a flag are there in any case, so 5 parts with 2 flags, one of them set, give 5
    // - 2 + 1 = 4, plus one for a fixed identification.
    if (trace_)
        trace_.field_count(structure.hasFixedIdentification + root.size() - root.preambleBits +
                           count_set(preamble, root.preambleBits));
    // The fixed identification is not a part of the root run, so its field is filled from the
    // default in the schema.
    if (structure.hasFixedIdentification) {
        const FieldRecord& identification = type_of(plan).fields()[0];
        exer_copy_it(world_, default_of(world_.schema, identification), parent + identification.offset);
    }
}

Bit Decoder::decode_components(const Plan& plan, uint8_t* place, Bit at) {
    Frame frame(world_, plan.type);
    const Structure& structure = plan.structure;
    uint8_t* const parent = own_place(plan, place);
    // Both objects last until the return, so the components are decoded inside this level and this
    // scope.
    const NestingLevel nesting(world_, type_of(plan).kind());
    const RelationScope scope(world_, type_of(plan));

    const bool isExtended = read_extension_bit(plan, at);
    // Checked once for the whole preamble, before begin_components or decode_run looks at a flag.
    need(at, structure.root.preambleBits);
    if (trace_ || structure.hasFixedIdentification) [[unlikely]]
        begin_components(plan, parent, at);
    // Starts as true when additions have defaults, because decode_additions doesn't report which
    // of them were absent.
    bool lacksDefault = structure.hasDefaultAdditions;
    at = decode_run(structure.root, parent, frame, lacksDefault, at);
    if (isExtended) at = decode_additions(plan, parent, frame, at);
    // The canonical variants also look at those that came.
    if (structure.hasDefaults && (lacksDefault || is_canonical(world_)))
        zeq_setDEFAULT(world_, {type_of(plan), parent, true});
    return at;
}

inline Bit Decoder::decode_addition(const Run& addition, uint8_t* parent, Frame& frame, Bit at) {
    frame.enter(*addition.first->field, addition.first->number);
    // The contents may lie in a window of their own, so the lambda has to read from start and not
    // from at.
    return in_open_type(at, empty_addition(), [&](Bit start) {
        const uint64_t flags = addition.preambleBits;
        if (flags > kMostFlags) fail(world_, Row::TooManyGroupFields, flags);
        // The test that follows applies only if every component has a flag. A group of 3 with 2
        // flags has a component that is sent regardless, so two zeros there are no sign of an
        // empty group.
        need(start, flags);
        // X.691 19.9: a group of which nothing is there is absent.
        if (canonical_ && flags == addition.size() && count_set(start, flags) == 0)
            fail(world_, Row::ValueMisencoded);
        // Dropped on purpose: decode_components has already counted the defaults of additions as
        // lacking.
        bool lacksDefault = false;
        return decode_run(addition, parent, frame, lacksDefault, start);
    });
}

// The map may be shorter or longer than the additions that this version knows.
Bit Decoder::decode_additions(const Plan& plan, uint8_t* parent, Frame& frame, Bit at) {
    const Structure& structure = plan.structure;
    const uint64_t bits = read_normally_small_length(at);
    // Also guards the buffer in keep_additions, which has room for kMostFlags bits and no more.
    if (bits > kMostFlags) fail(world_, Row::TooManyExtensions, bits);
    need(at, bits);
    // The map stays where it is and is read by index, while at goes on to the first addition
    // behind it.
    const Bit map = at;
    at += bits;
    if (strict_ && count_set(map, bits) == 0) fail(world_, Row::ValueMisencoded);

    // The first mandatory component found absent so far. That is no error by itself, since an
    // older sender knows fewer additions. It becomes one when a later addition is present: with A
    // mandatory and absent, a map of 0 0 passes and 0 1 fails.
    const Part* missing = nullptr;
    // A map of 5 bits against 3 known additions gives 3 here and leaves 2 for the unknown ones. If
    // the map is shorter, the additions past its end are not visited and count as absent.
    const uint64_t known = std::min<uint64_t>(bits, structure.additionCount);
    for (uint64_t i = 0; i < known; ++i) {
        const Run& addition = structure.additions[i];
        if (bit_at(map + i)) {
            if (missing) fail_missing(world_, frame, Row::MandatoryExtensionAbsent, *missing);
            at = decode_addition(addition, parent, frame, at);
        } else if (!missing) {
            missing = addition.firstMandatory;
        }
    }

    uint64_t unknown = count_set(map + known, bits - known);
    if (unknown == 0) return at;
    // An unknown addition that is present also proves a later sender, so an absent mandatory one
    // is an error here too.
    if (missing) fail_missing(world_, frame, Row::MandatoryExtensionAbsent, *missing);
    if (structure.holder) return keep_additions(plan, parent, frame, map + known, bits - known, at);
    // Each set bit stands for one open type, so skipping needs nothing but its length.
    for (; unknown; --unknown) at = skipOpenTypeValue(at);
    return at;
}

// Copies each unknown addition as a complete encoding, in the order of the map, and keeps that
// part of the map beside them, so that it stays known which places were taken. The caller makes
// sure that at least one bit is set.
Bit Decoder::keep_additions(const Plan& plan, uint8_t* parent, Frame& frame, Bit map, uint64_t bits, Bit at) {
    const uint64_t count = count_set(map, bits);
    TracedHolder holder(world_, trace_, frame, *plan.structure.holder, count);
    RelayedExtensions kept(world_, {type_of(plan), parent, true});
    for (uint64_t i = 0; i < count; ++i) {
        const Extent extent = read_octet_extent(at);
        // Even a value of no bits travels as one octet, so a length of 0 is malformed.
        if (extent.count == 0) fail(world_, Row::ValueMisencoded);
        uint8_t* const encoding = kept.add(extent.count);
        at = copy_pieces(at, extent, 8, encoding);
        holder.add({encoding, extent.count});
    }
    uint8_t flags[kMostFlags / 8];
    copy_bits(map, flags, bits);
    kept.finish(flags, bits);
    return at;
}

// ---- CHOICE (X.691 23) ------------------------------------------------------------------------------------

Bit Decoder::decode_choice(const Plan& plan, uint8_t* place, Bit at) {
    Frame frame(world_, plan.type);
    const ValueRef choice = new_place(plan, place);
    const NestingLevel nesting(world_, Kind::Choice);
    const RelationScope scope(world_, choice.type);
    if (read_extension_bit(plan, at)) return decode_later_alternative(plan, choice, frame, at);

    const Run& root = plan.structure.root;
    // The bits can carry more than there are alternatives: 5 of them take 3 bits, which can also
    // say 5, 6 or 7. Hence the check behind it. Selectors count from 1, so index 0 is stored as 1.
    const uint64_t index = read_offset(at, plan.range);
    if (index >= root.size()) fail(world_, Row::SelectorOutOfRange, index + 1);
    if (trace_) trace_.index(index);
    store_selector(choice, index + 1);
    return decode_part(root.first[index], choice.place, frame, at);
}

// One that this version doesn't know is kept for relaying, or leaves the selector 0.
Bit Decoder::decode_later_alternative(const Plan& plan, const ValueRef& choice, Frame& frame, Bit at) {
    const Structure& structure = plan.structure;
    const uint64_t index = read_normally_small(at);
    // Additions are numbered on from the root: behind 4 root alternatives, addition 1 is traced as
    // 5.
    if (trace_) trace_.index(structure.root.size() + index);
    if (index < structure.additionCount) {
        // The parts of the additions follow those of the root in the same array, so the end of the
        // root is their start.
        const Part& part = structure.root.last[index];
        store_selector(choice, part.number);
        // Entered before the open type is opened, so that an error in its length already names the
        // alternative.
        frame.enter(*part.field, part.number);
        return in_open_type(at, empty_addition(),
                            [&](Bit start) { return decode_part(part, choice.place, frame, start); });
    }
    if (!structure.holder) return skipOpenTypeValue(at);

    frame.enter(*structure.holder, static_cast<unsigned>(plan.type->count));
    const Frame kept(world_, &kept_type(world_, *structure.holder).record());
    const Extent extent = read_octet_extent(at);
    if (extent.count == 0) fail(world_, Row::ValueMisencoded);
    uint8_t* const encoding = relay_alternative(world_, choice, index, extent.count);
    at = copy_pieces(at, extent, 8, encoding);
    if (trace_) trace_.octets({encoding, extent.count});
    return at;
}

// ---- SET OF and SEQUENCE OF (X.691 20 and 22) -------------------------------------------------------------

// It is decoded like any other, and then undone. Its pieces are scratch: they take nothing of the caller's
// buffer or limit.
Bit Decoder::drop_element(const Plan& list, Bit at) {
    const Part& element = *list.sizes.element;
    {
        // These put the four settings back at the end of the block, which is why the trace call
        // stands behind it.
        const Restore dropping(dropping_), ownTrace(trace_.on), tracing(world_.mode.tracing),
            exact(world_.mode.exactSizes);
        // While dropping_ is set, decode_contained stores its string without decoding the value
        // inside.
        dropping_ = world_.mode.exactSizes = true;
        trace_.on = world_.mode.tracing = false;
        const Savepoint before(world_);
        dopenOut(world_, nullptr, 0, 0);
        auto* const place = static_cast<uint8_t*>(allcWork(world_, list.type->count));
        // The position is the one result that outlives the rollback: the loop needs it to find the
        // next element.
        at = decode_value(*element.plan, place, at);
        before.rollback();
    }
    if (trace_) trace_.skipped_element();
    return at;
}

Bit Decoder::decode_elements(const Plan& plan, uint8_t* place, Bit at) {
    Frame frame(world_, plan.type, FrameKind::Elements);
    const ValueSlot slot = slot_of(plan, place);
    const NestingLevel nesting(world_, slot.type.kind());
    // Refused before any input is read.
    if (slot.type.family() == Family::SetOf && is_canonical(world_))
        fail(world_, Row::CanonicalSetOfNotImplemented);
    const Part& element = *plan.sizes.element;
    frame.child = element.field;

    const bool isExtension = read_extension_bit(plan, at);
    const bool isConstrained = plan.sizes.isConstrained && !isExtension;
    // A constrained size is one whole piece. A general length may announce a fragment, with
    // further lengths to follow.
    Length piece = isConstrained ? Length{read_constrained_size(plan, at), false} : read_length(at);
    const bool isFragmented = piece.isFragment;
    const bool isTruncated = truncated_size(world_, *plan.type).has_value();
    // A truncated list keeps this many elements; the rest are still decoded, to find where they
    // end. kNone sets no limit.
    const uint64_t kept = isTruncated ? element_limit(world_, slot, false).kept : kNone;
    const auto check_count = [&](uint64_t count) {
        if (!isExtension && plan.sizes.is_usual(count)) return;
        check_capacity(plan, count, isExtension);
        // A truncated list may exceed its room, because what doesn't fit is dropped and not
        // refused.
        if (!isTruncated) check_room(plan, place, count);
    };
    check_count(piece.count);

    // Of 1000 announced elements with 10 kept, the sink expects 10. The total of a fragmented list
    // isn't known yet, so there each fragment is announced in the loop.
    ElementSink sink(world_, slot, isFragmented ? kNone : std::min(piece.count, kept), (limit_ - at) / 8);
    uint64_t count = 0;
    for (uint32_t fragment = 1;; ++fragment) {
        if (isFragmented && !isTruncated) sink.expect(piece.count, !piece.isFragment, (limit_ - at) / 8);
        if (trace_)
            trace_.count(piece.count, !isConstrained || plan.range.span,
                         isFragmented ? fragment : Trace::kWhole);
        const Bit start = at;
        for (const uint64_t first = count, end = count + piece.count; count < end;) {
            // Counted before decoding, so that messages number the elements from 1.
            frame.number = static_cast<int64_t>(++count);
            if (count > kept) [[unlikely]]
                at = drop_element(plan, at);
            else if (uint8_t* const next = sink.add().place; !decode_small(element.small, next, at))
                at = decode_value(*element.plan, next, at);
            // When one element takes no bits, none does.
            if (at == start && count == first + 1) count_inputless(world_, piece.count);
        }
        if (!piece.isFragment) break;
        piece = read_next_length(at, piece.count);
        // Limits apply to the sum: a fragment of 65536 followed by 100 is checked as 65636.
        check_count(count + piece.count);
    }
    // Must wait for the end, since the first fragments may lie below a lower bound that the total
    // meets.
    if (isExtension || !plan.sizes.is_usual(count)) check_root_size(plan, count, isExtension);
    sink.finish();
    return at;
}

}  // namespace qorvun::per
