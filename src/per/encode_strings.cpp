// Strings of bits, octets and characters, and the checks of every size.
#include "codec/text_checks.h"
#include "model/bits.h"
#include "per/encoder.h"
#include "values/oid/oid_iri.h"
#include "values/time/time_checks.h"

namespace qorvun::per {

// ---- sizes ------------------------------------------------------------------------------------------------

void Encoder::check_room(const Plan& plan, Source source, uint64_t count, Row row) {
    if (count > size_limit(value_of(plan, source), false)) fail(world_, row, count);
}

bool Encoder::check_unusual_size(const Plan& plan, Source source, uint64_t count, uint64_t size) {
    const Sizes& sizes = plan.sizes;
    check_room(plan, source, count);
    if (size > sizes.capacity && !(extensible(*plan.type) && sizes.encodesBeyond))
        fail(world_, Row::SizeViolated, size);
    if (plan.hasExtensionBit) return plan.bounds != Bounds::None && in_root(world_, plan, count) == false;

    const bool hasLeast = bounded(*plan.type) || plan.form == Form::Elements;
    if (sizes.isConstrained ? count - plan.lower > plan.range.span : hasLeast && count < plan.lower)
        fail(world_, Row::SizeViolated, count);
    return false;
}

Bit Encoder::put_contents(Octets contents, Bit at) {
    for (;;) {
        const uint64_t piece = next_piece(contents.size());
        at = put_bits(put_length(at, piece), contents.data(), 8 * piece);
        if (piece < kFragment) return at;
        contents = contents.subspan(piece);
    }
}

// ---- bits and octets (X.691 16 and 17) --------------------------------------------------------------------

// Of units that travel as they are held.
Bit Encoder::put_string(const Plan& plan, bool isExtension, const uint8_t* units, uint64_t count, Bit at) {
    const unsigned unitBits = plan.form == Form::Bits ? 1 : 8;
    return put_pieces(plan, isExtension, count, at, [&](Bit to, uint64_t done, uint64_t size) {
        const uint8_t* const piece = units + done * unitBits / 8;
        if (trace_) trace_piece(plan, isExtension, count, piece, done, size, unitBits);
        return put_bits(to, piece, size * unitBits);
    });
}

Bit Encoder::encode_octets(const Plan& plan, Source source, Bit at) {
    const Frame frame(world_, plan.type);
    const StringView octets = contents_of(plan, source);
    return put_string(plan, check_size(plan, source, octets.count), octets.octets(), octets.count, at);
}

// X.691 16.2 and 16.3: zeros at the end are dropped, and added again up to the next size that the type
// allows.
Bit Encoder::put_named_bits(const Plan& plan, Source source, const StringView& bits, Bit at) {
    check_room(plan, source, bits.count);
    const bool keepsZeros =
        plan.bounds == Bounds::None && !bounded(*plan.type) && is_set_in_basic(world_, kTrailingZeroBits);
    const uint64_t used = keepsZeros ? bits.count : without_trailing_zeros(bits.octets(), bits.count);
    const SizeRange* range = plan.sizes.ranges;
    while (range->lower <= range->upper && used > range->upper) ++range;
    const bool hasRange = range->lower <= range->upper;
    if (!hasRange && !extensible(*plan.type)) fail(world_, Row::SizeViolated, used);
    const uint64_t count = hasRange ? std::max(used, range->lower) : used;

    const bool isExtension = check_size(plan, source, count);
    if (count <= bits.count) return put_string(plan, isExtension, bits.octets(), count, at);
    auto* const padded = static_cast<uint8_t*>(allcWork(world_, octets_for(count)));
    std::copy_n(bits.octets(), octets_for(used), padded);
    if (used % 8) padded[used / 8] &= static_cast<uint8_t>(0xFF00 >> used % 8);
    return put_string(plan, isExtension, padded, count, at);
}

Bit Encoder::encode_bits(const Plan& plan, Source source, Bit at) {
    const Frame frame(world_, plan.type);
    const StringView bits = contents_of(plan, source);
    if (plan.sizes.hasNamedBits) return put_named_bits(plan, source, bits, at);
    return put_string(plan, check_size(plan, source, bits.count), bits.octets(), bits.count, at);
}

// ---- characters (X.691 30) --------------------------------------------------------------------------------

Bit Encoder::put_characters(const Alphabet& alphabet, const uint8_t* text, uint64_t count, Bit at) {
    const unsigned bits = alphabet.bits;
    for (; count >= 8 && alphabet.inWords; count -= 8, text += 8) {
        const uint64_t word = __builtin_bswap64(load<uint64_t>(text));
        if (!alphabet.permits_all(word)) break;  // the loop below tells which one it is
        at = bits == 8 ? put_word(at, word) : put(at, gather_septets(word), 56);
    }
    while (count) {
        const auto inWord = static_cast<unsigned>(std::min<uint64_t>(count, kWordBits / 8));
        uint64_t word = 0;
        for (const uint8_t* const end = text + inWord; text != end; ++text) {
            const uint8_t code = alphabet.codes[*text];
            if (code == Alphabet::kAbsent) fail(world_, Row::AlphabetViolated, *text);
            word = word << bits | code;
        }
        at = put(at, word, inWord * bits);
        count -= inWord;
    }
    return at;
}

// In place of check_size(). The text of a time may become another one.
bool Encoder::check_text(const Plan& plan, Source source, Octets& text) {
    const TypeRecord& type = *plan.type;
    if (!plan.sizes.is_usual(text.size())) check_room(plan, source, text.size());
    if (is_time_text(type)) {
        text =
            as_octets(time_text_to_encode(world_, as_text(text), static_cast<TimeType>(type.universalTag)));
        source.inParent = false;  // it may have outgrown the place
    }
    const uint32_t flags = world_.mode.callFlags;
    const bool isUtf8 = type.universalTag == kUtf8String;
    if (isUtf8 && (!(flags & NOCONSTRAIN) || flags & kCanonicalChecks)) count_utf8(world_, text);
    if (is_iri(type) && !(flags & NOCONSTRAIN))
        _zeq_check_oid_iri(world_, as_text(text), type.universalTag == kOidIri);
    return !plan.sizes.is_usual(text.size()) &&
           check_unusual_size(plan, source, text.size(), isUtf8 ? count_characters(text) : text.size());
}

Bit Encoder::encode_characters(const Plan& plan, Source source, Bit at) {
    const Frame frame(world_, plan.type);
    const StringView stored = contents_of(plan, source);
    Octets text(stored.octets(), stored.count);
    const bool isExtension =
        plan.sizes.hasRules ? check_text(plan, source, text) : check_size(plan, source, text.size());
    const Alphabet* const alphabet = plan.sizes.alphabet_for(isExtension);
    if (!alphabet) return put_string(plan, isExtension, text.data(), text.size(), at);
    return put_pieces(plan, isExtension, text.size(), at, [&](Bit to, uint64_t done, uint64_t count) {
        to = put_characters(*alphabet, text.data() + done, count, to);
        if (trace_)
            trace_piece(plan, isExtension, text.size(), text.data() + done, done, count, alphabet->bits);
        return to;
    });
}

Bit Encoder::encode_wide_characters(const Plan& plan, Source source, Bit at) {
    const Frame frame(world_, plan.type);
    const StringView text = contents_of(plan, source);
    const bool isExtension = check_size(plan, source, text.count);
    const WideAlphabet alphabet(world_, type_of(plan), isExtension && plan.sizes.plainOutsideRoot);
    return put_pieces(plan, isExtension, text.count, at, [&](Bit to, uint64_t done, uint64_t count) {
        const uint8_t* const piece = text.octets() + done * text.unit;
        for (uint64_t i = 0; i < count; ++i) {
            const auto character = static_cast<uint32_t>(zeq_get_uint(piece + i * text.unit, text.unit));
            const std::optional<uint32_t> code = alphabet.code_of(character);
            if (!code) fail(world_, Row::AlphabetViolated, character);
            to = put(to, *code, alphabet.bits());
        }
        if (trace_) trace_piece(plan, isExtension, text.count, piece, done, count, alphabet.bits());
        return to;
    });
}

Bit Encoder::encode_wide_utf8(const Plan& plan, Source source, Bit at) {
    constexpr uint32_t kLastCharacter = 0x10FFFF;
    const Frame frame(world_, plan.type);
    const StringView text = contents_of(plan, source);
    check_size(plan, source, text.count);
    if (text.unit == 4 && !is_set_in_basic(world_, kLenientUtf8))
        for (uint64_t i = 0; i < text.count; ++i)
            if (load<uint32_t>(text.octets() + 4 * i) > kLastCharacter)
                fail(world_, Row::Utf8ConversionFailed, i);
    const WorkMark scratch = world_.work.mark;
    const Octets octets = wide_to_utf8(world_, text);
    at = put_string(plan, false, octets.data(), octets.size(), at);
    if (!trace_) release_work(world_, scratch);
    return at;
}

}  // namespace qorvun::per
