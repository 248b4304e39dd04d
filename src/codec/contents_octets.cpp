/*
 * Turns stored REAL, OBJECT IDENTIFIER and huge INTEGER values into bare contents octets, and
 * takes identifiers apart again. For an identifier to be written, checked_size_of_arcs() comes
 * first and write_arcs() then fills that many octets without checks of its own; for one to be
 * read, count_arcs() comes before store_arcs(), which relies on contents that end with a complete
 * subidentifier. Contents of a REAL may lie in the caller's room or in work memory, so they are to
 * be used while both are there.
 */
#include "codec/contents_octets.h"

#include <algorithm>
#include <bit>

#include "codec/arc_sink.h"
#include "codec/trace.h"
#include "values/huge_integer.h"
#include "values/oid/object_identifier.h"
#include "values/real/real_in_call.h"
#include "values/real/real_special.h"

namespace qorvun {

namespace {

using Octets = std::span<const uint8_t>;
using RealRoom = std::span<uint8_t, kLongestBinaryReal>;

// The contents are handed on as one span, so an octet in front needs a copy of the rest in work
// memory.
Octets with_first_octet(World& world, uint8_t first, const void* rest, size_t size) {
    auto* const octets = static_cast<uint8_t*>(work_room(world, size + 1));
    octets[0] = first;
    memcpy(octets + 1, rest, size);
    return {octets, size + 1};
}

Octets special_contents(RealSpecial special, RealRoom room) {
    room[0] = static_cast<uint8_t>(special);
    // The comparison serves as the length: plus zero gives 0 octets, while another special value,
    // minus zero included, gives the one just stored.
    return room.first(special != RealSpecial::PlusZero);
}

template <class Float>
Octets binary_contents(Float number, RealRoom room) {
    const RealSpecial special = classify(number);
    if (special != RealSpecial::None) return special_contents(special, room);
    return {room.data(), write_binary_real(number, room.data())};
}

Octets decimal_contents(World& world, std::string_view text, DecimalText style, RealRoom room) {
    // Texts that name a special value are taken out before the number parser sees them.
    if (const RealSpecial special = special_of_text(text); special != RealSpecial::None)
        return special_contents(special, room);
    const bool isCanonical = style == DecimalText::Canonical;
    const DecimalReal real = isCanonical ? checked_real(world, text) : parse_decimal_real(text);
    // A zero leaves here as a special value, whatever its digits and exponent look like. In the
    // Stored style a fault doesn't end the call yet: the text goes on to zeq_decimalReal, which
    // decides about it.
    if (real.fault == RealFault::None && real.zero())
        return special_contents(real.negative ? RealSpecial::MinusZero : RealSpecial::PlusZero, room);
    // Replaced before the form is determined, so that the first octet describes the text that is
    // written and not the stored one.
    if (isCanonical) text = composed_real(world, real, RealStyle::Canonical);

    RealProblems problems;
    const NrForm form = zeq_decimalReal(text, NrForm::None, nullptr, problems);
    if (form == NrForm::None || !problems.found().empty()) fail(world, Row::InvalidDecimalReal);
    return with_first_octet(world, static_cast<uint8_t>(form), text.data(), text.size());
}

}  // namespace

// ---- REAL -------------------------------------------------------------------------------------------------

Octets real_contents(World& world, const ValueRef& value, DecimalText style, RealRoom room) {
    const StoredReal real = stored_real(world, value);
    if (real.isText) return decimal_contents(world, real.text, style, room);
    // A stored float is cast back, so that it is classified and written by the float instance of
    // binary_contents().
    return real.isFloat ? binary_contents(static_cast<float>(real.number), room)
                        : binary_contents(real.number, room);
}

const char* trace_real_contents(World& world, Octets contents) {
    if (contents.empty()) return "0";
    const unsigned first = contents[0];
    // A binary value that cannot be read falls through: its first octet is at least 80, so neither
    // of the later tests takes it and it is shown as plain octets.
    if (first & 0x80) {
        const BinaryReal real = read_binary_real(contents, true);
        if (real.fault == Row::NoMessage)
            return trace_real(world, real.negative, real.mantissa, real.exponent);
    }
    if (contents.size() == 1 && first >= 0x40 && first <= 0x43)
        return zeq_get_float_special_kind_string(first, 0);
    if (first >= 1 && first <= 3) {
        std::string_view text = as_text(contents.subspan(1));
        // For a text of blanks alone find_first_not_of() returns npos, and remove_prefix() may not
        // go beyond the end. The minimum turns that into an empty text.
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        return trace_characters(world, text.data(), text.size());
    }
    return trace_octets(world, contents);
}

// ---- OBJECT IDENTIFIER ------------------------------------------------------------------------------------

size_t checked_size_of_arcs(World& world, const Arcs& arcs, Row refusal) {
    constexpr int kTooLarge = 3;  // in the message, behind the indexes of the three arcs that have rules
    if (const uint64_t count = arcs.count(); count < 2) fail(world, refusal, count);
    ArcRules rules;
    uint64_t first = 0;
    size_t size = 0;
    for (const uint64_t arc : arcs) {
        if (!rules.accept(arc)) fail(world, refusal, rules.arcs() - 1);
        if (rules.arcs() == 1) {
            first = arc;
        } else if (rules.arcs() == 2) {
            // The first two arcs share one subidentifier, so the first adds no size by itself. For
            // 2.999 it holds 2 * 40 + 999 = 1079, which takes two octets. The sum is made in a
            // wider type because a second arc near the top of 64 bits would wrap.
            const WideArc joined = joined_arcs(first, arc);
            if (joined > UINT64_MAX) fail(world, refusal, kTooLarge);
            size = subidentifier_size(static_cast<uint64_t>(joined));
        } else {
            size += subidentifier_size(arc);
        }
    }
    if (rules.arcs() == 0) fail(world, Row::NullPointerInValue);  // counted, but not there
    return size;
}

// The sum of the first two arcs is made in 64 bits here, which holds because
// checked_size_of_arcs() has refused larger ones. Nothing is written until the second arc has
// come.
uint8_t* write_arcs(const Arcs& arcs, uint8_t* out) {
    uint64_t first = 0;
    size_t position = 0;
    for (const uint64_t arc : arcs) {
        if (position == 0)
            first = arc;
        else
            out = write_subidentifier(position == 1 ? first * 40 + arc : arc, out);
        ++position;
    }
    return out;
}

// Each subidentifier is an arc, the first one two (X.690 8.19.4).
uint64_t count_arcs(Octets contents) {
    if (contents.empty() || contents.back() & 0x80) return 0;
    // A subidentifier ends at an octet below 80. In 2A 86 48 86 F7 0D these are 2A, 48 and 0D, so
    // there are 3 + 1 = 4 arcs: 1.2.840.113549.
    return static_cast<uint64_t>(std::ranges::count_if(contents, [](uint8_t octet) { return octet < 0x80; }) +
                                 1);
}

void store_arcs(World& world, const ValueSlot& slot, Octets contents, uint64_t count, bool padded) {
    ArcSink arcs(world, slot, count);
    for (bool isFirst = true; !contents.empty(); isFirst = false) {
        OidOctets subidentifier = take_subidentifier(contents);
        if (subidentifier[0] == 0x80) {
            // Leading octets 80 add seven zero bits and no value. If report() returns, they are
            // dropped and decoding goes on; the loop stops at the latest at the last octet, whose
            // top bit is clear.
            if (!padded) report(world, Row::ArcNeedlesslyLong);
            while (subidentifier[0] == 0x80) subidentifier = subidentifier.subspan(1);
        }
        // Seven bits for each octet behind the first, and the significant ones of the first: 86 48
        // has 7 + 3 = 10, enough for 840. It must follow the removal of padding, which would count
        // as length otherwise.
        const size_t bits = 7 * (subidentifier.size() - 1) + std::bit_width(subidentifier[0] & 0x7Fu);
        // Has to stand before the conversions below, whose results are dereferenced without a
        // test. The arcs behind a too long one are not added.
        if (bits > 64) return report(world, Row::ArcTooLong, bits);
        if (isFirst) {
            const FirstArcs both = *first_arcs_of(subidentifier);
            arcs.add(both.first);
            arcs.add(both.second);
        } else {
            arcs.add(*arc_of(subidentifier));
        }
    }
}

// ---- HUGE INTEGER -----------------------------------------------------------------------------------------

Octets huge_contents(World& world, const TypeRecord& type, Octets stored) {
    if (stored.empty()) fail(world, Row::ValueMisencoded);
    Octets octets = trim_huge(stored, is_unsigned_huge(type));
    // Without the 00 an unsigned FF would read as -1; it becomes 00 FF. The length is checked
    // afterwards, so this octet counts too.
    if (is_unsigned_huge(type) && octets[0] & 0x80)
        octets = with_first_octet(world, 0, octets.data(), octets.size());
    if (octets.size() > kLongestHuge) fail(world, Row::IntegerLengthTooLong, octets.size());
    return octets;
}

}  // namespace qorvun
