// Names of the special REAL values, and what the API says of them.
#include "values/real/real_special.h"

#include <cstring>

namespace qorvun {
namespace {

struct Name {
    RealSpecial special;
    const char* notation;  // ASN.1 value notation
    const char* word;      // XML, JSON and stored decimal texts
};

// None has no entry, so a search for an ordinary number finds no name.
constexpr Name kNames[] = {
    {RealSpecial::PlusZero, "0", "0"},
    {RealSpecial::PlusInfinity, "PLUS-INFINITY", "PLUS_INFINITY"},
    {RealSpecial::MinusInfinity, "MINUS-INFINITY", "MINUS_INFINITY"},
    {RealSpecial::NotANumber, "NOT-A-NUMBER", "NOT_A_NUMBER"},
    {RealSpecial::MinusZero, "-0", "-0"},
};

// The bytes are copied because `place` comes from the application and needn't be aligned for a
// Float.
template <class Float>
RealSpecial classify_at(const void* place) {
    Float value;
    std::memcpy(&value, place, sizeof value);
    return classify(value);
}

template <class Float>
void store_at(void* place, RealSpecial special) {
    const Float value = special_value<Float>(special);
    std::memcpy(place, &value, sizeof value);
}

}  // namespace

RealSpecial special_of_text(std::string_view text) {
    for (const Name& name : kNames) {
        if (text == name.word) return name.special;
    }
    return RealSpecial::None;
}

}  // namespace qorvun

using namespace qorvun;

// A size other than that of a float is read as a double, so that many bytes must be there.
int zeq_get_float_special_value_kind(const void* value, int size) {
    return static_cast<int>(size == sizeof(float) ? classify_at<float>(value) : classify_at<double>(value));
}

int zeq_is_float_special_value(const void* value, int size, uint32_t kind) {
    return zeq_get_float_special_value_kind(value, size) == static_cast<int>(kind);
}

// Returns 0 and leaves the value alone when the kind is outside the range. The test relies on the
// codes from PlusInfinity to MinusZero having no others between them.
int zeq_set_float_special_value(void* value, int size, uint32_t kind) {
    const auto special = static_cast<RealSpecial>(kind);
    if (special < RealSpecial::PlusInfinity || special > RealSpecial::MinusZero) return 0;
    // The default is the reverse of the reading side: a size other than that of a double writes a
    // float.
    if (size == sizeof(double)) {
        store_at<double>(value, special);
    } else {
        store_at<float>(value, special);
    }
    return 1;
}

// Just the low byte of `underscore` counts, so 0x100 selects the ASN.1 notation. The result is a
// constant that the caller must not free.
const char* zeq_get_float_special_kind_string(uint32_t kind, int underscore) {
    for (const Name& name : kNames) {
        if (name.special == static_cast<RealSpecial>(kind))
            return underscore & 0xFF ? name.word : name.notation;
    }
    return nullptr;
}

// NULL for an ordinary number, which has no name.
const char* zeq_get_float_special_value_string(const void* value, int size, int underscore) {
    return zeq_get_float_special_kind_string(
        static_cast<uint32_t>(zeq_get_float_special_value_kind(value, size)), underscore);
}
