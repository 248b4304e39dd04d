// What every encoding rule demands of times that are held as text.
#pragma once

#include <optional>

#include "core/world.h"
#include "values/time/useful_time.h"

namespace qorvun {

// Raises what is wrong with a UTCTime or GeneralizedTime, once. A text that is right but not canonical, under
// rules that want it canonical, is an error too, except for an encoder: it gets the scanned text back and
// writes put_canonical_time instead.
std::optional<ScannedTime> check_time(World& world, std::string_view text, TimeType type);

// Raises what keeps the text of a TIME type from being canonical.
void check_canonical_iso_time(World& world, std::string_view text);

}  // namespace qorvun
