// What every encoding rule demands of times, and the texts that encoders write for them.
#pragma once

#include <optional>

#include "core/world.h"
#include "model/value.h"
#include "values/time/useful_time.h"

namespace qorvun {

// Raises what is wrong with a UTCTime or GeneralizedTime, once. A text that is right but not canonical, under
// rules that want it canonical, is an error too, except for an encoder: it gets the scanned text back and
// writes put_canonical_time instead.
std::optional<ScannedTime> check_time(World& world, std::string_view text, TimeType type);

// Raises what keeps the text of a TIME type from being canonical.
void check_canonical_iso_time(World& world, std::string_view text);

// For an encoder: the text itself, checked, or where the rules want it canonical that form, in work memory.
std::string_view time_text_to_encode(World& world, std::string_view text, TimeType type);
// The same under PER and OER, for a string of any form. A counted one that is no valid time goes as it is.
std::string_view packed_time_text(World& world, const TypeRecord& string, std::string_view text);

// The canonical text of a TIME value, in work memory; one that is none ends the call.
std::string_view canonical_iso_time(World& world, std::string_view text);

struct TimeStyle {
    bool checked = false;  // the range of each field
    bool inUtc = false;    // as canonical rules want it; always checked
    bool dropsZeroSeconds = false;
};

// Of a type whose values are held as a TimeStruct.
inline TimeType time_type_of(const TypeRef& type) {
    return type.kind() == Kind::UtcTime ? TimeType::Utc : TimeType::Generalized;
}

// Whether a decoder of a binary rule has read a whole time: down to the minutes of a UTCTime, and the day of
// a GeneralizedTime.
inline bool is_whole(const ScannedTime& scanned, TimeType type) {
    return scanned.complete && scanned.fields >= (type == TimeType::Utc ? 5 : 3);
}

// What a decoder stores of such a time. While it checks constraints, a field that is out of range is
// reported.
TimeStruct decoded_time(World& world, const ScannedTime& scanned, TimeType type, bool checking);

// The text of a UTCTime or GeneralizedTime that is held as a TimeStruct, written into `room`. A field that is
// out of range, or has no room in its digits, ends the call.
std::string_view useful_time_text(World& world, TimeStruct time, TimeType type, TimeStyle style,
                                  std::span<char, kLongestTime> room);
inline std::string_view useful_time_text(World& world, const ValueRef& value, TimeStyle style,
                                         std::span<char, kLongestTime> room) {
    return useful_time_text(world, load<TimeStruct>(value.place), time_type_of(value.type), style, room);
}

}  // namespace qorvun
