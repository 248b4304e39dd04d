#include "values/time/time_checks.h"

#include "core/rules.h"
#include "values/time/iso_time.h"

namespace qorvun {

namespace {

constexpr uint64_t kAcceptSmallZ = 0x8000;  // compatibility flag

bool wants_canonical(uint32_t encodingRules) {
    return is_canonical(encodingRules) || encodingRules == ZEQ_PER_ALIGNED ||
           encodingRules == ZEQ_PER_UNALIGNED;
}

}  // namespace

std::optional<ScannedTime> check_time(World& world, std::string_view text, TimeType type) {
    const ZeqGlobal& record = *world.record;
    const ScannedTime scanned = scan_time(text, type);
    if (scanned.fields < 4) {
        report(world, Row::TimeOutOfRange);
    } else if (const TimeFault fault = range_fault(scanned.time, type)) {
        report(world, fault.row, fault.value);
    } else if (!scanned.complete) {
        report(world, Row::TimeOutOfRange);
    } else if (wants_canonical(record.encodingRules) &&
               !is_canonical(scanned, record.compatibilityFlags & kAcceptSmallZ)) {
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

}  // namespace qorvun
