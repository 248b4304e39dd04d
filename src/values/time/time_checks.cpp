/*
 * Turns what the scanners and readers of times find into reports or failures of the call, and
 * picks the text an encoder writes. UTCTime and GeneralizedTime texts pass through check_time,
 * which hands back a scan only if an encoder has to rewrite the text; time_text_to_encode then
 * does so. TIME texts are read into an IsoTime instead. Rewritten texts lie in work memory or in
 * the caller's room, and the views returned point there.
 */
#include "values/time/time_checks.h"

#include "core/memory/memory.h"
#include "core/rules.h"
#include "values/time/iso_time.h"

namespace qorvun {

namespace {

// Both alignments of PER want it, whatever is_canonical says of them.
bool wants_canonical(uint32_t encodingRules) {
    return is_canonical(encodingRules) || encodingRules == ZEQ_PER_ALIGNED ||
           encodingRules == ZEQ_PER_UNALIGNED;
}

}  // namespace

std::optional<ScannedTime> check_time(World& world, std::string_view text, TimeType type) {
    const ZeqGlobal& record = *world.record;
    const ScannedTime scanned = scan_time(text, type);
    // One fault is reported at most: an incomplete text with a field out of range is reported for
    // the field.
    if (scanned.fields < 4) {
        report(world, Row::TimeOutOfRange);
    } else if (const TimeFault fault = range_fault(scanned.time, type)) {
        report(world, fault.row, fault.value);
    } else if (!scanned.complete) {
        report(world, Row::TimeOutOfRange);
    } else if (wants_canonical(record.encodingRules) &&
               !is_canonical(scanned, record.compatibilityFlags & kUncanonicalTimes)) {
        if (record.runningOperation == ZEQ_ENCODING) return scanned;
        report(world, Row::TimeNotUtc);
    }
    return {};
}

void check_canonical_iso_time(World& world, std::string_view text) {
    IsoTime value;
    if (!read_iso_time(text, value)) {
        report(world, Row::TimeOutOfRange);
    } else if (const char* const fault = canonical_fault(text, value)) {
        report(world, Row::TimeNotCanonical, fault);
    }
}

std::string_view time_text_to_encode(World& world, std::string_view text, TimeType type) {
    const std::optional<ScannedTime> scanned = check_time(world, text, type);
    // Nothing to rewrite: the text either is fine as it stands or has had its fault reported.
    if (!scanned) return text;
    auto* const room = static_cast<char*>(work_room(world, text.size() + kCanonicalTimeGrowth));
    const char* const end = put_canonical_time(room, *scanned, type);
    if (!end) fail(world, Row::TimeOutOfRange);
    return {room, end};
}

std::string_view packed_time_text(World& world, const TypeRecord& string, std::string_view text) {
    const auto type = static_cast<TimeType>(string.universalTag);
    const auto kind = static_cast<Kind>(string.kind);
    if (kind != Kind::CharsTerminated && kind != Kind::CharsPadded) {
        const ScannedTime scanned = scan_time(text, type);
        // These are the faults check_time would report, so a counted string that gets past them
        // can only be uncanonical.
        if (scanned.fields < 4 || !scanned.complete || range_fault(scanned.time, type)) return text;
    }
    return time_text_to_encode(world, text, type);
}

std::string_view canonical_iso_time(World& world, std::string_view text) {
    IsoTime time;
    if (!read_iso_time(text, time)) fail(world, Row::TimeOutOfRange);
    make_canonical(time);
    auto* const room = static_cast<char*>(work_room(world, longest_text(time)));
    return {room, put_iso_time(room, time)};
}

TimeStruct decoded_time(World& world, const ScannedTime& scanned, TimeType type, bool checking) {
    const TimeStruct time = time_value(scanned);
    if (checking)
        if (const TimeFault fault = range_fault(time, type)) report(world, fault.row, fault.value);
    return time;
}

std::string_view useful_time_text(World& world, TimeStruct time, TimeType type, TimeStyle style,
                                  std::span<char, kLongestTime> room) {
    // Moving to UTC needs fields in range, so inUtc brings the check even where checked is not
    // set.
    if (style.checked || style.inUtc)
        if (const TimeFault fault = range_fault(time, type)) fail(world, fault.row, fault.value);
    if (style.inUtc) move_to_utc(time, type);
    const char* const end = put_time(room.data(), time, type, style.dropsZeroSeconds);
    if (!end) fail(world, Row::TimeOutOfRange);
    return {room.data(), end};
}

}  // namespace qorvun
