// The rules of canonical XER (X.693 9) that a document can break.
#pragma once

#include <optional>
#include <string_view>

#include "core/world.h"

namespace qorvun::xer {

// In the order of _cxer_diag_msgs.
enum class Uncanonical : uint8_t {
    Prolog,
    WhiteSpace,
    LowerCaseHex,
    Reference,
    EmptyContent,
    RealZero,
    RealIntegerPart,
    RealPoint,
    RealFraction,
    RealTrailingZero,
    RealExponent,
    RealPlus,
    UntypedValue,
    TrailingZeroBit,
    AbsentDefault,
    NamedArc,
    TimeZone,
    TimeSeconds,
    TimeMidnight,
    TimeComma,
    TimeTrailingZero,
    ContainedDigits,
    TimeCharacter,
    TimeFraction,
    OpenTypeDigits,
};

[[noreturn]] void fail(World& world, Uncanonical rule);

// The first rule that the text of a UTCTime or GeneralizedTime breaks (X.693 9.10 and 9.11).
std::optional<Uncanonical> _zeq_cxerCheckUtime(std::string_view text);
std::optional<Uncanonical> _zeq_cxerCheckGtime(std::string_view text);

}  // namespace qorvun::xer
