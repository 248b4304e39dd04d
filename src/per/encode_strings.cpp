// Strings of bits, octets and characters, and the checks of every size. Short ones of the root are written at
// once; extensions, fragments, traces and errors take the long way.
#include "codec/text_checks.h"
#include "model/bits.h"
#include "per/encoder.h"
#include "values/oid/oid_iri.h"
#include "values/time/time_checks.h"

namespace qorvun::per {

// ---- sizes ------------------------------------------------------------------------------------------------

void Encoder::check_room(const Plan& plan, uint8_t* place, uint64_t count, Row row) {
    // The limit is that of the storage, not of the constraint, and holds for extensions too.
    if (count > size_limit(value_of(plan, place), false)) fail(world_, row, count);
}

// Returns whether the size belongs to the extension, and fails if it is not allowed. `count` is in
// characters and `size` in units as stored; they differ for UTF-8, where a two-octet character
// gives 1 and 2.
bool Encoder::check_unusual_size(const Plan& plan, uint64_t count, uint64_t size) {
    const Sizes& sizes = plan.sizes;
    if (size > sizes.capacity && !(extensible(*plan.type) && sizes.encodesBeyond))
        fail(world_, Row::SizeViolated, size);
    // With an extension bit, a count outside the root is no error but is reported to the caller,
    // who must write the bit.
    if (plan.hasExtensionBit) return plan.bounds != Bounds::None && in_root(world_, plan, count) == false;

    const bool hasLeast = bounded(*plan.type) || plan.form == Form::Elements;
    // Unsigned subtraction catches both ends: for 2..5, a count of 1 wraps and exceeds the span of
    // 3. Without a constrained size only the lower bound is left to check.
    if (sizes.isConstrained ? count - plan.lower > plan.range.span : hasLeast && count < plan.lower)
        fail(world_, Row::SizeViolated, count);
    return false;
}

Bit Encoder::put_contents(Octets contents, Bit at) {
    for (;;) {
        const uint64_t piece = next_piece(contents.size());
        at = put_bits(put_length(at, piece), contents.data(), 8 * piece);
        // A full fragment is always followed by another length. Contents of exactly kFragment
        // octets therefore end with a length of 0; without it a reader would wait for more.
        if (piece < kFragment) return at;
        contents = contents.subspan(piece);
    }
}

// ---- bits and octets (X.691 16 and 17) --------------------------------------------------------------------

// Of units that travel as they are held.
Bit Encoder::put_string(const Plan& plan, bool isExtension, const uint8_t* units, uint64_t count, Bit at) {
    const unsigned unitBits = plan.form == Form::Bits ? 1 : 8;
    return put_pieces(plan, isExtension, count, at, [&](Bit to, uint64_t done, uint64_t size) {
        // Earlier pieces are whole fragments, so a string of bits also resumes at an octet: after
        // 16384 bits that is octet 2048.
        const uint8_t* const piece = units + done * unitBits / 8;
        if (trace_) trace_piece(plan, isExtension, count, piece, done, size, unitBits);
        return put_bits(to, piece, size * unitBits);
    });
}

// X.691 16.2 and 16.3: zeros at the end are dropped, and added again up to the next size that the type
// allows.
Bit Encoder::put_named_bits(const Plan& plan, uint8_t* place, const StringView& bits, Bit at) {
    // Looks at the string as it was given, before zeros are dropped or added.
    check_room(plan, place, bits.count);
    // Only a type without any size bounds can keep its zeros, and only in the basic variants when
    // asked to.
    const bool keepsZeros =
        plan.bounds == Bounds::None && !bounded(*plan.type) && is_set_in_basic(world_, kTrailingZeroBits);
    const uint64_t used = keepsZeros ? bits.count : without_trailing_zeros(bits.octets(), bits.count);
    // The list ends with a range whose lower bound exceeds its upper one. The search stops at the
    // first range that reaches `used`.
    const SizeRange* range = plan.sizes.ranges;
    while (range->lower <= range->upper && used > range->upper) ++range;
    const bool hasRange = range->lower <= range->upper;
    if (!hasRange && !extensible(*plan.type)) fail(world_, Row::SizeViolated, used);
    // With the sizes 4 and 8..10 and five bits used, the second range is found and the count
    // becomes 8.
    const uint64_t count = hasRange ? std::max(used, range->lower) : used;

    const bool isExtension = check_size(plan, place, count);
    // The caller's string already has the zeros that are wanted, so no copy is needed.
    if (count <= bits.count) return put_string(plan, isExtension, bits.octets(), count, at);
    auto* const padded = static_cast<uint8_t*>(allcWork(world_, octets_for(count)));
    std::copy_n(bits.octets(), octets_for(used), padded);
    // Clears what lies behind the last used bit in its octet, which would otherwise be sent as
    // padding. For five bits, 0xFF00 >> 5 gives the mask 0xF8.
    if (used % 8) padded[used / 8] &= static_cast<uint8_t>(0xFF00 >> used % 8);
    return put_string(plan, isExtension, padded, count, at);
}

Bit Encoder::encode_string(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const StringView string = contents_of(plan, place);
    if (plan.sizes.hasNamedBits) return put_named_bits(plan, place, string, at);
    return put_string(plan, check_size(plan, place, string.count), string.octets(), string.count, at);
}

// ---- characters (X.691 30) --------------------------------------------------------------------------------

// One of those from here on. The way of short strings has no frame of its own.
void Encoder::refuse_character(const Plan& plan, const uint8_t* text) const {
    // The search below has no end of its own: the caller must have found a character that is
    // refused.
    std::optional<Frame> frame;
    // A frame is added only if the current one is not of this type, so that the error does not
    // name it twice.
    if (world_.call.errorContext->type != plan.type) frame.emplace(world_, plan.type);
    while (plan.sizes.alphabet->codes[*text] != Alphabet::kAbsent) ++text;
    fail(world_, Row::AlphabetViolated, *text);
}

// From one up to kInWord of them; there is room.
template <Form kWay>
[[gnu::always_inline]] inline Bit Encoder::put_word(const Plan& plan, const uint8_t* text, uint64_t count,
                                                    Bit at) {
    const Alphabet& alphabet = *plan.sizes.alphabet;
    if constexpr (kWay == Form::ShortListed) {
        // Codes are appended at the low end, which leaves the first character on top: with four
        // bits each, the codes 1 and 2 become 0x12. The count must keep the whole within 64 bits.
        uint64_t word = 0;
        for (uint64_t i = 0; i < count; ++i) {
            const uint8_t code = alphabet.codes[text[i]];
            if (code == Alphabet::kAbsent) refuse_character(plan, text);
            word = word << alphabet.bits | code;
        }
        return put_in_room(at, word, static_cast<unsigned>(count) * alphabet.bits);
    } else {
        // All characters are checked together, and the slower search for the culprit starts only
        // after a failure.
        const uint64_t word = load_short(text, count);
        if (!alphabet.permits(word, count)) refuse_character(plan, text);
        if constexpr (kWay == Form::ShortText) return put_octets_in_room(at, word, count);
        // Swapping the octets puts the first character on top. Eight characters shrink to 56 bits,
        // and the shift by 8 moves them to the top of the word, from where the first 7 * count
        // bits are taken.
        return put_first_in_room(at, gather_septets(__builtin_bswap64(word)) << 8, 7 * count);
    }
}

template <Form kWay>
Bit Encoder::put_characters(const Plan& plan, const uint8_t* text, uint64_t count, Bit at) {
    constexpr uint64_t kFull = kInWord<kWay>;
    for (; count >= kFull; count -= kFull, text += kFull) at = put_word<kWay>(plan, text, kFull, at);
    // put_word expects at least one character, so nothing is called when the last word was full.
    return count ? put_word<kWay>(plan, text, count, at) : at;
}

// In place of check_size(). The text of a time may become another one.
bool Encoder::check_text(const Plan& plan, uint8_t* place, Octets& text) {
    const TypeRecord& type = *plan.type;
    if (!plan.sizes.is_usual(text.size())) check_room(plan, place, text.size());
    // Comes before the checks below, so they see the text that is really sent, and the caller gets
    // it through the reference.
    if (is_useful_time(type)) text = as_octets(packed_time_text(world_, type, as_text(text)));
    const uint32_t flags = world_.mode.callFlags;
    const bool isUtf8 = type.universalTag == kUtf8String;
    // Counting here serves to refuse malformed text. NOCONSTRAIN turns it off unless canonical
    // checks are asked for.
    if (isUtf8 && (!(flags & NOCONSTRAIN) || flags & kCanonicalChecks)) count_utf8(world_, text);
    if (is_iri(type) && !(flags & NOCONSTRAIN))
        _zeq_check_oid_iri(world_, as_text(text), type.universalTag == kOidIri);
    // Characters are counted only when the number of octets is unusual, which spares short texts a
    // second pass.
    return !plan.sizes.is_usual(text.size()) &&
           check_unusual_size(plan, text.size(), isUtf8 ? count_characters(text) : text.size());
}

Bit Encoder::encode_characters(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const StringView stored = contents_of(plan, place);
    Octets text(stored.octets(), stored.count);
    const bool isExtension =
        plan.sizes.hasRules ? check_text(plan, place, text) : check_size(plan, place, text.size());
    const Alphabet* const alphabet = plan.sizes.alphabet_for(isExtension);
    // Without an alphabet the octets travel as they are stored.
    if (!alphabet) return put_string(plan, isExtension, text.data(), text.size(), at);
    return put_pieces(plan, isExtension, text.size(), at, [&](Bit to, uint64_t done, uint64_t count) {
        const uint8_t* const piece = text.data() + done;
        // The writers of whole words do not check for room, so it is made for the entire piece
        // beforehand.
        make_room(to, count);
        // Asked again for each piece, since the way depends on the position as well as on the
        // alphabet.
        const Form way = way_of(*alphabet, to);
        to = way == Form::ShortListed ? put_characters<Form::ShortListed>(plan, piece, count, to)
             : way == Form::ShortText ? put_characters<Form::ShortText>(plan, piece, count, to)
                                      : put_characters<Form::ShortSeptets>(plan, piece, count, to);
        if (trace_) trace_piece(plan, isExtension, text.size(), piece, done, count, alphabet->bits);
        return to;
    });
}

Bit Encoder::encode_wide_characters(const Plan& plan, uint8_t* place, Bit at) {
    const Frame frame(world_, plan.type);
    const StringView text = contents_of(plan, place);
    const bool isExtension = check_size(plan, place, text.count);
    const WideAlphabet alphabet(world_, type_of(plan), isExtension && plan.sizes.plainOutsideRoot);
    return put_pieces(plan, isExtension, text.count, at, [&](Bit to, uint64_t done, uint64_t count) {
        // Counts are in characters, so both the start of a piece and the steps within it are
        // scaled by the octets per character.
        const uint8_t* const piece = text.octets() + done * text.unit;
        for (uint64_t i = 0; i < count; ++i) {
            const auto character = static_cast<uint32_t>(zeq_get_uint(piece + i * text.unit, text.unit));
            const std::optional<uint32_t> code = alphabet.code_of(character);
            // Characters are looked up while they are being written, so a refused one can follow
            // others that are already encoded.
            if (!code) fail(world_, Row::AlphabetViolated, character);
            to = put(to, *code, alphabet.bits());
        }
        if (trace_) trace_piece(plan, isExtension, text.count, piece, done, count, alphabet.bits());
        return to;
    });
}

Bit Encoder::encode_wide_utf8(const Plan& plan, uint8_t* place, Bit at) {
    constexpr uint32_t kLastCharacter = 0x10FFFF;
    const Frame frame(world_, plan.type);
    const StringView text = contents_of(plan, place);
    // The constraint counts characters, but the length sent below counts the octets of the UTF-8
    // form.
    check_size(plan, place, text.count);
    // Characters of two octets cannot exceed the last one, so only those of four are looked at.
    // The error gives the position of the character, not its value.
    if (text.unit == 4 && !is_set_in_basic(world_, kLenientUtf8))
        for (uint64_t i = 0; i < text.count; ++i)
            if (load<uint32_t>(text.octets() + 4 * i) > kLastCharacter)
                fail(world_, Row::Utf8ConversionFailed, i);
    const WorkMark scratch = world_.work.mark;
    const Octets octets = wide_to_utf8(world_, text);
    at = put_string(plan, false, octets.data(), octets.size(), at);
    // The converted text lies in the work memory, so it is released only after put_string has read
    // it.
    if (!trace_) release_work(world_, scratch);
    return at;
}

// ---- short strings of the root ----------------------------------------------------------------------------

// Whether the rules for a string as a whole have nothing to change or to refuse.
bool Encoder::is_as_sent(const Plan& plan, const uint8_t* units, uint64_t count) const {
    // With a single allowed size, zeros that would be dropped come back as padding. The caller has
    // already checked the count, so the bits can go as they are.
    if (plan.form == Form::Bits) return !plan.sizes.hasNamedBits || plan.range.span == 0;
    if (plan.type->universalTag == kUtf8String)
        return count == 0 || zeqCheckUTF8String(units, count, true) != 0;
    // Identifiers in IRI form need their own check, which only the long way makes.
    return !is_iri(*plan.type);
}

template <Form kWay>
[[gnu::always_inline]] inline Bit Encoder::put_short(const Plan& plan, uint8_t* place, const uint8_t* units,
                                                     uint64_t count, Bit at) {
    constexpr uint64_t kLongestSize = 32;  // bits
    const ShortSize& field = plan.sizes.brief;
    // Room is asked for once, for the largest size field and eight bits per unit; the writes below
    // rely on it. Nothing is written before this test, so the careful way starts from the same
    // position.
    if (!field.holds(count) || !units || !has_room(at + kLongestSize + 8 * count)) [[unlikely]]
        return encode_with_care(plan, place, at);
    constexpr bool kMayAlign = ShortSize::kMayAlign<kWay>;
    // The size is sent as its distance from the lower bound: with at least 2 units, a count of 5
    // is sent as 3.
    at = put_in_room(at, count - field.lower, kMayAlign ? field.size_at(at) : field.bits);
    // Returns before the alignment, because an empty string adds no padding.
    if (count == 0) return at;
    // Moves to the next boundary if the mask asks for it. With a mask of 7, position 13 gives 3
    // and goes on at 16; a mask of 0 changes nothing.
    if (kMayAlign) at += -at & field.contentsMask;
    if constexpr (kWay == Form::ShortBits || kWay == Form::ShortOctets)
        return put_bits(at, units, count * unit_bits<kWay>(plan));
    else
        return count <= kInWord<kWay> ? put_word<kWay>(plan, units, count, at)
                                      : put_characters<kWay>(plan, units, count, at);
}

template <Form kWay>
Bit Encoder::encode_short_view(const Plan& plan, uint8_t* place, Bit at) {
    const StringView string = string_of(value_of(plan, place));
    const uint8_t* const units = string.octets();
    // The order matters: is_as_sent reads the units and relies on the count, so both are tested
    // before it.
    if (plan.sizes.hasRules &&
        !(plan.sizes.brief.holds(string.count) && units && is_as_sent(plan, units, string.count)))
        return encode_with_care(plan, place, at);
    return put_short<kWay>(plan, place, units, string.count, at);
}

// A count with a pointer, or with the contents behind it, needs no call, and so no registers saved.
template <Form kWay>
Bit Encoder::encode_short(const Plan& plan, uint8_t* place, Bit at) {
    const bool isPointed = plan.sizes.storage == Storage::Pointer;
    // Other kinds of storage, and strings with rules of their own, need the general view of the
    // string.
    if ((!isPointed && plan.sizes.storage != Storage::Inline) || plan.sizes.hasRules)
        return encode_short_view<kWay>(plan, place, at);
    const ValueRef value = value_of(plan, place);
    return put_short<kWay>(plan, place, isPointed ? value.data_pointer() : value.data(), value.count_field(),
                           at);
}

// The templates are defined in this file alone, so the forms used elsewhere must be instantiated
// here for the linker to find them.
template Bit Encoder::encode_short<Form::ShortBits>(const Plan&, uint8_t*, Bit);
template Bit Encoder::encode_short<Form::ShortOctets>(const Plan&, uint8_t*, Bit);
template Bit Encoder::encode_short<Form::ShortText>(const Plan&, uint8_t*, Bit);
template Bit Encoder::encode_short<Form::ShortSeptets>(const Plan&, uint8_t*, Bit);
template Bit Encoder::encode_short<Form::ShortListed>(const Plan&, uint8_t*, Bit);

}  // namespace qorvun::per
