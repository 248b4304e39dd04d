/*
 * Works out how the values of a type travel in PER and keeps the answer for each type in the
 * world's set of plans. A lookup that finds an unfinished entry ends in Plans::complete, which
 * lets a Planner pick the form, the bounds, the extension bit and, where one applies, a short way
 * for usual values. Structures and lists point at the plans of what they contain without finishing
 * them, so types that contain themselves come to an end; only numbers are worked out together with
 * their parent. Results are first gathered in work memory and copied to lasting memory before that
 * is released.
 */
#include "per/plan.h"

#include "core/frame.h"
#include "core/plans.h"
#include "model/constraints.h"
#include "per/variant.h"

namespace qorvun::per {

namespace {

// The known-multiplier types of X.691: NumericString, PrintableString, IA5String, VisibleString,
// UniversalString and BMPString. Each character takes a fixed number of bits, so the size
// constraint counts for PER and an alphabet is needed.
bool zeq_is_kmc_string(uint64_t universalTag) {
    constexpr uint64_t kTags[] = {18, 19, 22, 26, 28, 30};
    return std::ranges::find(kTags, universalTag) != std::end(kTags);
}

bool travels_as_octets(uint64_t universalTag) {
    constexpr uint64_t kTags[] = {7, kUtf8String, 20, 21, 25, 27, kOidIri, kRelativeOidIri};
    return std::ranges::find(kTags, universalTag) != std::end(kTags);
}

// Unknown stands for a kind that can't be planned; complete() turns it into a failure.
Form form_of(const TypeRef& type) {
    const KindTraits& traits = type.traits();
    if (traits.segment != Kind::Skipped || is_fixed_open_type(type.kind())) return Form::Unknown;
    // This must come before the table, which maps the whole CharString family to plain Characters
    // whatever the width of its unit.
    if (traits.family == Family::CharString && traits.unit > 1)
        return type->universalTag == kUtf8String ? Form::WideUtf8 : Form::WideCharacters;

    constexpr std::pair<Family, Form> kForms[] = {{Family::Integer, Form::Integer},
                                                  {Family::Enumerated, Form::Enumerated},
                                                  {Family::Boolean, Form::Boolean},
                                                  {Family::Null, Form::Null},
                                                  {Family::Real, Form::Real},
                                                  {Family::BitString, Form::Bits},
                                                  {Family::OctetString, Form::Octets},
                                                  {Family::CharString, Form::Characters},
                                                  {Family::HugeInteger, Form::Huge},
                                                  {Family::Arcs, Form::Arcs},
                                                  {Family::EncodedOid, Form::EncodedOid},
                                                  {Family::UsefulTime, Form::UsefulTime},
                                                  {Family::IsoTime, Form::IsoTime},
                                                  {Family::Any, Form::Any},
                                                  {Family::OpenType, Form::OpenType},
                                                  {Family::Contained, Form::Contained},
                                                  {Family::Components, Form::Components},
                                                  {Family::Choice, Form::Choice},
                                                  {Family::SetOf, Form::Elements},
                                                  {Family::SequenceOf, Form::Elements}};
    for (const auto& [family, form] : kForms)
        if (family == traits.family) return form;
    return Form::Unknown;
}

// Builds one plan at a time and holds nothing between calls but the world, the plans and the
// alignment. Its methods fill a Plan that starts as zeros, so what a form doesn't need stays 0 or
// null.
class Planner {
public:
    Planner(World& world, const Plans& plans) : world_(world), plans_(plans), aligned_(is_aligned(world)) {}

    Plan plan_of(const TypeRef& type) const {
        Plan plan{};
        // The way starts out equal to the form; it differs only when a short way is found below or
        // a trace is on.
        plan.form = plan.way = form_of(type);
        plan.hasOwnMemory = behind_pointer(type.record());
        plan.type = &type.record();
        plan.hasExtensionBit = extensible(type.record());
        switch (plan.form) {
            case Form::Integer:
                plan_bounds(plan, type, true);
                break;
            case Form::Enumerated:
                plan.range = index_range(Enumerators(type).root().size());
                break;
            case Form::Huge:
                plan_huge(plan, type);
                break;
            case Form::Bits:
            case Form::Octets:
            case Form::Characters:
            case Form::WideCharacters:
            case Form::WideUtf8:
            case Form::Elements:
                plan_sized(plan, type);
                break;
            case Form::Components:
                plan.structure = components_of(type);
                break;
            case Form::Choice:
                plan.structure = alternatives_of(type);
                plan.range = index_range(plan.structure.root.size());
                break;
            default:
                break;
        }
        // The small field shares a union with the sizes and the structure. It may be written here
        // because a width other than 0 comes only from Boolean, Integer and Enumerated, which use
        // neither of them.
        if (const SmallField small = small_field_of(plan, type); small.width) {
            plan.small = small;
            plan.way = Form::Small;
        }
        // Comes last so that it overrules Small and the short ways. As the way is then not Small,
        // part_of gives parents no small field either, and each number goes through its own plan.
        if (plans_.are_traced()) plan.way = Form::Unknown;
        return plan;
    }

private:
    // Indexes run from 0 to count - 1: five alternatives give a span of 4, which takes 3 bits. The
    // test for 0 keeps an empty root from wrapping to the largest span.
    Range index_range(uint64_t count) const { return Range::of(count ? count - 1 : 0, aligned_); }

    // ---- numbers

    void plan_bounds(Plan& plan, const TypeRef& type, bool areVisible) const {
        // Also used for sizes, whose types are not of Kind::Integer and so are read as unsigned.
        const bool isSigned = type.kind() == Kind::Integer;
        const auto number_at = [&](const uint8_t* bound, uint64_t open) {
            if (!bound) return open;
            return isSigned ? static_cast<uint64_t>(zeq_get_int(bound, type->fieldWidth))
                            : zeq_get_uint(bound, type->fieldWidth);
        };
        const StoredBounds bounds = areVisible ? per_bounds(type) : StoredBounds{};
        plan.bounds = bounds.upper ? Bounds::Both : bounds.lower ? Bounds::Lower : Bounds::None;
        // An open lower end of a signed type is the bit pattern of INT64_MIN, since plan.lower
        // holds signed numbers as unsigned words.
        plan.lower = number_at(bounds.lower, isSigned ? uint64_t{1} << 63 : 0);
        const uint64_t upper = number_at(bounds.upper, isSigned ? INT64_MAX : UINT64_MAX);
        // Unsigned subtraction gives the right span for signed bounds too: -5 to 10 yields 15, and
        // two open ends yield UINT64_MAX.
        plan.range = Range::of(upper - plan.lower, aligned_);
        // Without an extension bit nothing can lie outside the root, so the constraints are asked
        // only for extensible types. There the root may have gaps between its outer bounds.
        plan.rootIsRange =
            !plan.hasExtensionBit ||
            root_covers(world_, type, widened(type.record(), plan.lower), widened(type.record(), upper));
    }

    void plan_huge(Plan& plan, const TypeRef& type) const {
        const auto [lower, upper, isUnsigned] = huge_bounds(type);
        plan.bounds = lower.empty() ? Bounds::None : upper.empty() ? Bounds::Lower : Bounds::Both;
        // Without both bounds there is no offset to lay out; the range and hugeBits stay 0.
        if (plan.bounds != Bounds::Both) return;
        const size_t size = std::max(lower.size(), upper.size()) + 1;
        const std::span room(static_cast<uint8_t*>(work_room(world_, size)), size);
        const HugeInteger span = trim_huge(subtract_huge(upper, lower, isUnsigned, room), true);
        // The top octet counts only its used bits. A span of 300 is the octets 01 2C, so this
        // gives 8 * 1 + 1 = 9 bits.
        plan.hugeBits = static_cast<uint32_t>(8 * (span.size() - 1) + std::bit_width(span[0]));
        const uint64_t shortSpan = span.size() == 1 ? span[0] : span[0] << 8 | span[1];
        // Up to 16 bits the range is that of the offset itself, 300 in the example. Above that it
        // describes the count of octets less one: a span of three octets gives a range of 0 to 2.
        // shortSpan then holds just the first two octets and isn't used.
        plan.range = Range::of(plan.hugeBits <= 16 ? shortSpan : span.size() - 1, aligned_);
    }

    // Gives a width of 0 when the value can't be coded as one field of fixed length with a single
    // comparison against the span.
    static SmallField small_field_of(const Plan& plan, const TypeRef& type) {
        const Form form = plan.form;
        if (form == Form::Boolean) return {{1, 0}, 1, 1, 0};
        if ((form != Form::Integer && form != Form::Enumerated) || !is_field_width(type->fieldWidth))
            return {};
        // A counted offset varies in length, and SmallField::span has room for 32 bits only.
        if (plan.range.isCounted || plan.range.bits > 32) return {};
        auto lower = static_cast<int64_t>(plan.lower);
        // An ENUMERATED travels as an index into its root. Only when the root values are
        // consecutive is the index the difference from the first: with 3, 4 and 5, lower is 3 and
        // the value 5 has index 2.
        if (form == Form::Enumerated) {
            const EnumeratorList root = Enumerators(type).root();
            if (!counts_up(root, type)) return {};
            lower = root.value(0);
        } else if (plan.bounds != Bounds::Both || !plan.rootIsRange) {
            // The fast path tests nothing but offset against span, so an INTEGER needs both bounds
            // and a root without gaps.
            return {};
        }
        return {ShortField::of(plan.hasExtensionBit, plan.range), static_cast<uint8_t>(type->fieldWidth),
                static_cast<uint32_t>(plan.range.span), lower};
    }

    // Each value is one more than the last, and fits the field.
    static bool counts_up(const EnumeratorList& list, const TypeRef& type) {
        for (unsigned i = 0; i < list.size(); ++i) {
            const int64_t value = list.value(i);
            const bool fits = type.kind() == Kind::Enumerated
                                  ? fits_signed(value, type->fieldWidth)
                                  : fits_unsigned(static_cast<uint64_t>(value), type->fieldWidth);
            if (!fits || value != list.value(0) + i) return false;
        }
        // An empty root has no first value to count from.
        return list.size() > 0;
    }

    // ---- strings and lists

    void plan_sized(Plan& plan, const TypeRef& type) const {
        const TypeRecord& record = type.record();
        // A size constraint that PER doesn't see must not shape the encoding. For one-octet
        // characters this depends on the tag or on a compatibility flag; a UTF8String held as wide
        // characters never has a visible size.
        const bool isVisible = plan.form == Form::Characters ? zeq_is_kmc_string(record.universalTag) ||
                                                                   is_set(world_, kEverySizeVisible)
                                                             : plan.form != Form::WideUtf8;
        const bool lacksBit = !has_per_bounds(record) &&
                              (plan.form == Form::Elements ||
                               (plan.form == Form::Octets && record.flags & ZEQ_TYPE_EXTENSIBLE_CONSTRAINT));
        // Must precede plan_bounds, which derives rootIsRange from the extension bit.
        if (!isVisible || lacksBit) plan.hasExtensionBit = false;
        plan_bounds(plan, type, isVisible);
        // The size is the type's own bound, so the range shrinks to the single size record.bound
        // and its number takes no bits.
        if (type.kind() == Kind::OctetsFixed) {
            plan.bounds = Bounds::Both;
            plan.lower = record.bound;
            plan.range = Range::of(0, aligned_);
        }

        Sizes& sizes = plan.sizes;
        const uint64_t upper = plan.lower + plan.range.span;
        // With an open upper end the sum is UINT64_MAX, so such sizes count as unconstrained and
        // take a general length determinant.
        sizes.isConstrained = upper < kLargestFragment;  // X.691 11.9.4.1
        plan_capacity(plan, type);
        const uint64_t room = size_limit({type, nullptr, !behind_pointer(record)}, false);
        // A root with gaps gets kNone as its least size. As usualMost is at most kNone - 1,
        // is_usual() then refuses every size and all of them take the checked way.
        sizes.usualLeast = plan.rootIsRange ? plan.lower : kNone;
        sizes.usualMost = std::min({upper, sizes.capacity, room, kNone - 1});

        // X.691 16.9 to 16.11, 17.6 to 17.8, 30.5.6 and 30.5.7
        const bool isFixed = plan.range.span == 0;
        // Whether the contents are aligned depends on the most bits they can have. Two characters
        // of 8 bits make 16: a fixed size of two stays unaligned, while a size of up to two is
        // aligned.
        const auto aligns_characters = [&](uint64_t bits) { return upper * bits >= (isFixed ? 17 : 16); };
        if (plan.form == Form::Bits || plan.form == Form::Octets) {
            // Fixed strings of up to 16 bits or 2 octets follow without padding.
            sizes.alignsContents = !isFixed || upper > (plan.form == Form::Bits ? 16 : 2);
            if (plan.form == Form::Bits) plan_named_bits(plan, type);
        } else if (plan.form == Form::Characters) {
            plan_characters(plan, type);
            // Reads the alphabet that plan_characters has just chosen, so the two can't be
            // swapped. Without an alphabet the contents are aligned whatever their size.
            sizes.alignsContents = !sizes.alphabet || aligns_characters(sizes.alphabet->bits);
        } else if (plan.form == Form::WideCharacters) {
            sizes.plainOutsideRoot = is_set(world_, kPlainOutsideRoot);
            sizes.alignsContents = aligns_characters(WideAlphabet(world_, type, false).bits());
        } else if (plan.form == Form::Elements) {
            // For a list, universalTag holds the index of a field plus one; 0 means that the
            // elements have no name.
            const FieldRecord* const name =
                record.universalTag ? &world_.schema.field(static_cast<unsigned>(record.universalTag - 1))
                                    : nullptr;
            const Part element = part_of(type.element(), name);
            sizes.element = lasting_copy(world_, &element, 1).data();
        }
        sizes.storage = type.traits().storage;
        // Needs the range, the usual sizes, isConstrained and alignsContents, so it follows the
        // cases above. A count of 0 leaves the way equal to the form.
        sizes.brief = short_size_of(plan);
        if (sizes.brief.count) plan.way = short_way_of(plan);
    }

    static Form short_way_of(const Plan& plan) {
        if (plan.form == Form::Bits) return Form::ShortBits;
        if (plan.form == Form::Octets) return Form::ShortOctets;
        if (plan.form != Form::Characters || is_useful_time(*plan.type)) return plan.form;
        const Alphabet* const alphabet = plan.sizes.alphabet;
        // Characters without an alphabet are plain octets and share the way of octet strings.
        if (!alphabet) return Form::ShortOctets;
        if (alphabet->bits == 0) return plan.form;
        // Position 1 stands for any that may lie inside an octet. Characters of 8 bits then get
        // ShortListed instead of ShortText, which needs them to begin with an octet.
        const bool beginsOctet = !plan.sizes.isConstrained || plan.sizes.alignsContents;
        return way_of(*alphabet, beginsOctet ? 0 : 1);
    }

    ShortSize short_size_of(const Plan& plan) const {
        const Sizes& sizes = plan.sizes;
        // Below 128 a general length determinant is a single octet that holds the size itself, so
        // unconstrained strings have a short way up to 127.
        const uint64_t most =
            sizes.isConstrained ? sizes.usualMost : std::min<uint64_t>(sizes.usualMost, 127);
        // Also catches a least size of kNone, and makes sure that the casts to 32 bits below lose
        // nothing.
        if (most < sizes.usualLeast) return {};
        // A span of 255 yields a field of 8 bits, aligned in the ALIGNED variant, which is just
        // that one octet.
        const Range range = sizes.isConstrained ? plan.range : Range::of(255, aligned_);
        const auto least = static_cast<uint32_t>(sizes.usualLeast);
        // SIZE(2..5) gives 2 bits, lower and least 2, and a count of 4. ShortSize::holds(1) then
        // computes 1 - 2, which wraps and is refused. For an unconstrained size lower is 0,
        // because the number is no offset.
        return {ShortField::of(plan.hasExtensionBit, range),
                static_cast<uint8_t>(aligned_ && sizes.isConstrained && sizes.alignsContents ? 7 : 0),
                sizes.isConstrained ? least : 0, least, static_cast<uint32_t>(most - least + 1)};
    }

    // What may go beyond the type's bound depends on whether the stored form has room for it.
    static void plan_capacity(Plan& plan, const TypeRef& type) {
        const TypeRecord& record = type.record();
        const Storage storage = type.traits().storage;
        const bool isText = storage == Storage::Terminated;
        const bool hasCapacity = bounded(record) && !(isText && is_useful_time(record));
        Sizes& sizes = plan.sizes;
        // A terminated text gives up one place to its terminator, so a bound of 10 leaves 9
        // characters. A bound of 0 stays 0 rather than wrapping.
        sizes.capacity = hasCapacity ? record.bound - (isText && record.bound) : kNone;

        const bool isArray = storage == Storage::Inline;
        if (plan.form == Form::Characters) {
            const bool pointed = behind_pointer(record);
            // Characters may outgrow the bound on decoding only when they are reached through a
            // pointer. An inline array behind a pointer may still be longer on encoding. IRIs keep
            // to their capacity both ways.
            sizes.decodesBeyond = (storage == Storage::Pointer || (isText && pointed)) && !is_iri(record);
            sizes.encodesBeyond = sizes.decodesBeyond || (isArray && pointed && !is_iri(record));
            sizes.exceedsUnchecked = isArray;
        } else {
            sizes.decodesBeyond = sizes.encodesBeyond = !isArray;
            sizes.exceedsUnchecked = isArray || storage == Storage::Pointer;
        }
    }

    void plan_named_bits(Plan& plan, const TypeRef& type) const {
        plan.sizes.hasNamedBits = type->first && world_.schema.slot(type->first).number & 0xFFFF;
        // Bits held in an integer need the look as a whole even without named bits.
        plan.sizes.hasRules = plan.sizes.hasNamedBits || type.kind() == Kind::BitsInInteger;
        if (!plan.sizes.hasNamedBits) return;
        WorkVec<SizeRange> ranges(world_);
        if (plan.bounds != Bounds::None)
            for (const SizeRange& range : zeq_get_bounds_array(world_, type)) ranges.push_back(range);
        // Without listed ranges the whole span between the bounds is one range. This has to be
        // asked before the end mark goes in, or the list would never be empty.
        if (ranges.empty()) ranges.push_back({plan.lower, plan.lower + plan.range.span});
        // Ends the list, which is stored without a count: its lower end lies above its upper one,
        // as in no real range.
        ranges.push_back({1, 0});
        plan.sizes.ranges = lasting_copy(world_, ranges.data(), ranges.size()).data();
    }

    void plan_characters(Plan& plan, const TypeRef& type) const {
        const TypeRecord& record = type.record();
        Sizes& sizes = plan.sizes;
        sizes.plainOutsideRoot = is_set(world_, kPlainOutsideRoot);
        sizes.alphabet = nullptr;
        if (is_useful_time(record)) {
            // Time texts have 7 bits per character only in UNALIGNED, and a compatibility flag can
            // turn that off. Otherwise the alphabet stays null and they travel as octets.
            if (!aligned_ && !is_set(world_, kTimeTextsAsOctets)) sizes.alphabet = &seven_bit_alphabet();
        } else if (record.first && !travels_as_octets(record.universalTag)) {
            sizes.alphabet =
                new_alphabet(world_, listed_characters(type), bits_per_char(record, aligned_), aligned_);
        } else if (zeq_is_kmc_string(record.universalTag)) {
            // Reached when a known-multiplier type lists no characters: without them its bits per
            // character can't be told.
            fail(world_, Row::ControlTableCorrupt);
        }
        // A terminated text can't hold the character 0 without seeming to end there. It can turn
        // up when no alphabet excludes it, or when characters of an extension bypass the alphabet.
        const bool mayHoldNul =
            !sizes.alphabet || sizes.plainOutsideRoot || sizes.alphabet->codes[0] != Alphabet::kAbsent;
        sizes.hasRules = is_useful_time(record) || is_iri(record) || record.universalTag == kUtf8String ||
                         (type.kind() == Kind::CharsTerminated && mayHoldNul);
    }

    // ---- components and alternatives

    Part part_of(const TypeRef& type, const FieldRecord* field) const {
        Part part{};
        // Takes the address of the plan, which may still be Unknown. Finishing it here would never
        // end for a type that contains itself.
        part.plan = &plans_.of(type);
        part.field = field;
        part.behindPointer = behind_pointer(type.record());
        const Form form = form_of(type);
        const bool isNumber = form == Form::Boolean || form == Form::Integer || form == Form::Enumerated;
        // Numbers contain no other types, so working them out at once is bounded. Their small
        // field is copied into the part to let the parent code them in passing; those behind a
        // pointer are left to their own plan.
        if (isNumber && !part.behindPointer && plans_.known(type).way == Form::Small)
            part.small = part.plan->small;
        return part;
    }

    Part member_of(const TypeRef& parent, unsigned i) const {
        const FieldRecord& field = parent.fields()[i];
        Part part = part_of(world_.type(field.type), &field);
        part.number = static_cast<uint16_t>(i + 1);
        part.isReferenced = referenced(field);
        part.needsLook = has_default(field) || removed(field);
        // Overrules what part_of found. With the small field cleared, a parent can't code a
        // removed component in passing.
        if (removed(field)) {
            part.plan = &kRemoved;
            part.small = {};
        }
        // The alternatives all lie at the same offset and have neither a preamble bit nor a
        // presence bit.
        if (parent.kind() == Kind::Choice) {
            part.offset = parent->dataOffset;
            return part;
        }
        part.offset = field.offset;
        // OPTIONAL and DEFAULT components have a bit in the preamble of the root or of their
        // addition group. A lone addition has none, as the map of additions tells whether it is
        // there.
        part.inPreamble = !mandatory(field) && (!extension_addition(field) || in_addition_group(field));
        if (can_be_absent(field) && field.presence >= 0 && !removed(field)) {
            const auto bit = static_cast<unsigned>(field.presence);
            part.presenceOctet = static_cast<uint16_t>(presence_octet(bit, parent->fieldWidth));
            // Presence bits count from the highest of each octet: bit 10 has the mask 0x80 >> 2 =
            // 0x20. Where no bit is kept, the mask stays 0.
            part.presenceMask = static_cast<uint8_t>(0x80 >> bit % 8);
        }
        return part;
    }

    static Run run_of(std::span<const Part> parts) {
        // The run points into the given parts, so a run that is kept must be made from their
        // lasting copy.
        Run run{parts.data(), parts.data() + parts.size(), nullptr, 0, false};
        for (const Part& part : parts) {
            run.preambleBits += part.inPreamble;
            run.isGroup = in_addition_group(*part.field);
            if (!run.firstMandatory && mandatory(*part.field)) run.firstMandatory = &part;
        }
        return run;
    }

    // Components of the root may follow the additions; here they stand together, in front.
    Structure components_of(const TypeRef& type) const {
        const std::span<const FieldRecord> fields = type.fields();
        const bool isOwn = type.kind() == Kind::Set || type.kind() == Kind::Sequence;
        Structure structure{};
        structure.holder = isOwn ? relay_holder(type) : nullptr;
        structure.hasFixedIdentification =
            !isOwn && type->flags & ZEQ_TYPE_FIXED_IDENTIFICATION && !fields.empty();
        structure.hasDefaults = std::ranges::any_of(fields, has_default);
        structure.hasDefaultAdditions = std::ranges::any_of(
            fields, [](const FieldRecord& field) { return has_default(field) && extension_addition(field); });

        WorkVec<Part> gathered(world_, fields.size());
        // The flag serves as the first index: 1 skips the fixed identification, 0 starts with the
        // first component.
        for (unsigned i = structure.hasFixedIdentification; i < fields.size(); ++i)
            if (!extension_addition(fields[i])) gathered.push_back(member_of(type, i));
        const size_t inRoot = gathered.size();
        // This run over work memory serves only to count the flags, before anything is copied to
        // lasting memory.
        if (const uint64_t flags = run_of({gathered.data(), inRoot}).preambleBits; flags > kMostFlags)
            fail(world_, Row::TooManyOptionalFields, flags);
        for (unsigned i = 0; i < fields.size(); ++i)
            if (extension_addition(fields[i]) && &fields[i] != structure.holder)
                gathered.push_back(member_of(type, i));
        // The root and the additions share this one copy, and their runs are slices of it.
        const std::span<const Part> parts = lasting_copy(world_, gathered.data(), gathered.size());
        structure.root = run_of(parts.first(inRoot));

        WorkVec<Run> additions(world_);
        for (size_t i = inRoot; i < parts.size();) {
            const unsigned first = parts[i].number - 1u;
            // A group takes several parts, a lone addition one: a group of the fields 3 to 5 ends
            // at 6 and has size 3. The limit is needed because the holder was left out of the
            // parts, so fewer may remain than there are fields.
            const size_t size = std::min<size_t>(end_of_addition(fields, first) - first, parts.size() - i);
            additions.push_back(run_of(parts.subspan(i, size)));
            i += size;
        }
        structure.additions = lasting_copy(world_, additions.data(), additions.size()).data();
        structure.additionCount = static_cast<uint32_t>(additions.size());
        return structure;
    }

    Structure alternatives_of(const TypeRef& type) const {
        const std::span<const FieldRecord> fields = type.fields();
        Structure structure{};
        structure.holder = relay_holder(type);
        WorkVec<Part> gathered(world_, fields.size());
        // Stops at the holder instead of skipping it, so it has to come after the alternatives
        // that can travel.
        for (unsigned i = 0; i < fields.size() && &fields[i] != structure.holder; ++i) {
            gathered.push_back(member_of(type, i));
            structure.additionCount += extensible(type.record()) && extension_addition(fields[i]);
        }
        const std::span<const Part> parts = lasting_copy(world_, gathered.data(), gathered.size());
        // Relies on the additions following the root in the field list: the root is what remains
        // once they are taken off the end, and they stay reachable behind it.
        structure.root = run_of(parts.first(parts.size() - structure.additionCount));
        return structure;
    }

    World& world_;
    const Plans& plans_;
    const bool aligned_;
};

// A trace needs a line for every value, so its plans have no short ways.
unsigned variant_of(const World& world) {
    // Only these flags change a plan, so calls that differ in others share one set. Alignment and
    // tracing take the two lowest bits of the number, which the flags must leave free.
    constexpr uint64_t kShaping =
        kEverySizeVisible | kExclusionsVisible | kPlainOutsideRoot | kTimeTextsAsOctets;
    return static_cast<unsigned>(world.record->compatibilityFlags & kShaping) | is_aligned(world) |
           world.mode.tracing << 1;
}

}  // namespace

Plans::Plans(World& world)
    : world_(world), plans_(plans_of<Plan>(world, variant_of(world))), traced_(world.mode.tracing) {}

// Copies the finished plan with memory of its own and hangs the copy on the entry, so it is made
// once for each type and set. The copy lies outside plans_ and must not be passed to complete(),
// which finds the type by the entry's address.
const Plan& Plans::make_alone(const TypeRef& type) const {
    Plan plan = known(type);
    plan.hasOwnMemory = true;
    return *(plans_[type.index()].alone = lasting_copy(world_, &plan, 1).data());
}

void Plans::complete(const Plan& plan) const {
    const auto index = static_cast<unsigned>(&plan - plans_);
    const TypeRef type = world_.type(index);
    const Frame frame(world_, &type.record());
    // Asked before planning, because an entry left Unknown would be worked out again at each
    // lookup. A kind within the known count is merely not implemented; any other means a corrupt
    // table.
    if (form_of(type) == Form::Unknown)
        fail(world_, type->kind < kKindCount ? Row::NotImplemented : Row::ControlTableCorrupt);
    const WorkMark scratch = world_.work.mark;
    // The entry stays Unknown until the whole plan is assigned. Completing a number inside takes a
    // later mark of its own, so its release leaves the work memory of the outer plan alone.
    plans_[index] = Planner(world_, *this).plan_of(type);
    release_work(world_, scratch);
}

}  // namespace qorvun::per
