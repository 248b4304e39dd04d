// What the encodings of DATE, TIME-OF-DAY and DATE-TIME leave out of the text (X.690 8.26): the separators,
// which always stand at the same place.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

namespace qorvun::ber {

constexpr uint64_t kDateTag = 31, kTimeOfDayTag = 32, kDateTimeTag = 33, kDurationTag = 34;

// '0' stands for a digit; empty for other types.
constexpr std::string_view iso_pattern(uint64_t universalTag) {
    switch (universalTag) {
        case kDateTag:
            return "0000-00-00";
        case kTimeOfDayTag:
            return "00:00:00";
        case kDateTimeTag:
            return "0000-00-00T00:00:00";
        default:
            return {};
    }
}

}  // namespace qorvun::ber
