// INTEGER, ENUMERATED, BOOLEAN, NULL, OBJECT IDENTIFIER as numbers, UTCTime and GeneralizedTime as records.
#include "ber/decoder.h"
#include "codec/contents_octets.h"
#include "values/time/time_checks.h"
#include "values/time/useful_time.h"

namespace qorvun::ber {

// ---- INTEGER ----------------------------------------------------------------------------------------------

// X.690 8.3.2: the first nine bits are neither all ones nor all zero. Returns the octets that matter.
Decoder::Octets Decoder::shortest_integer(Octets contents, bool isUnsigned) {
    const auto is_needless = [isUnsigned](Octets octets) {
        const unsigned first = octets[0] << 1 | octets[1] >> 7;
        return first == 0 || (first == 0x1FF && !isUnsigned);
    };
    if (contents.size() < 2 || !is_needless(contents)) [[likely]]
        return contents;
    if (!world_.mode.relaxed) report(world_, Row::IntegerNeedlesslyLong);
    do contents = contents.subspan(1);
    while (contents.size() > 1 && is_needless(contents));
    return contents;
}

void Decoder::decode_signed(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    if (contents.empty()) return report(world_, Row::ValueMisencoded);
    contents = shortest_integer(contents, false);
    if (contents.size() > 8) return report(world_, Row::IntegerTooLong, contents.size());
    const int64_t number = static_cast<int64_t>(left_aligned(contents)) >> (64 - 8 * contents.size());
    zeq_set_int(world_, new_value(world_, slot).place, slot.type->fieldWidth, number, Row::IntegerTooLong);
}

void Decoder::decode_unsigned(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    if (contents.empty()) return report(world_, Row::ValueMisencoded);
    if (contents[0] & 0x80 && !world_.mode.relaxed) fail(world_, Row::NegativeUnsignedInteger);
    contents = shortest_integer(contents, true);
    if (contents[0] == 0 && contents.size() > 1) contents = contents.subspan(1);  // the sign
    if (contents.size() > 8) return report(world_, Row::IntegerTooLong, contents.size());
    const uint64_t number = left_aligned(contents) >> (64 - 8 * contents.size());
    zeq_set_uint(world_, new_value(world_, slot).place, slot.type->fieldWidth, number,
                 Row::UnsignedIntegerTooLong);
}

// ---- BOOLEAN and NULL -------------------------------------------------------------------------------------

void Decoder::decode_boolean(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    if (contents.size() != 1) return report(world_, Row::ValueMisencoded);
    *new_value(world_, slot).place = contents[0] != 0;
}

// Its place may have no size, so nothing is written there.
void Decoder::decode_null(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    if (!contents.empty()) report(world_, Row::ValueMisencoded);
    new_value(world_, slot);
}

// ---- OBJECT IDENTIFIER ------------------------------------------------------------------------------------

void Decoder::decode_arcs(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    const uint64_t count = count_arcs(contents);
    if (count == 0) return report(world_, Row::ValueMisencoded);
    if (count > limit_of(slot)) return report(world_, Row::SizeViolated, count);
    store_arcs(world_, slot, contents, count, world_.mode.relaxed);
}

// ---- UTCTime and GeneralizedTime --------------------------------------------------------------------------

void Decoder::decode_time(Target target, Octets contents) {
    const ValueSlot slot = slot_of(target);
    const uint64_t compatibility = world_.record->compatibilityFlags;
    const TimeType type = time_type_of(slot.type);
    const ScannedTime scanned = scan_time(as_text(contents), type);

    // X.690 11.7 and 11.8
    const bool misses = scanned.fields < 6 || (scanned.complete && !is_canonical(scanned));
    if (world_.canonical_ber() && !(compatibility & kUncanonicalTimes) && misses)
        return report(world_, Row::TimeNotUtc);
    if (!is_whole(scanned, type)) return report(world_, Row::ValueMisencoded);
    if (world_.canonical_ber() && !scanned.ends_in_z() && !(compatibility & kLocalTime))
        return report(world_, Row::TimeNotUtc);

    const TimeStruct time = decoded_time(world_, scanned, type, checking_);
    store(new_value(world_, slot).place, time);
}

}  // namespace qorvun::ber
