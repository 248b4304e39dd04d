// What a type says of the layout of its values under the octet rules. Encoder, decoder and skipper all ask
// here, so they cannot disagree.
#pragma once

#include <iterator>

#include "core/errors/messages.h"
#include "model/bits.h"
#include "model/constraints.h"
#include "model/tag_lookup.h"
#include "model/time_kinds.h"
#include "model/value.h"

namespace qorvun::oer {

constexpr uint64_t kLongLength = 0x80;  // from here on a length takes more than one octet (X.696 8.6)
constexpr unsigned kLongTag = 0x3F;     // ... and a tag's number (X.696 8.7)

// ---- numbers

// Of an INTEGER whose range, or a REAL whose IEEE format, fixes it (X.696 10, 12); else 0.
inline unsigned fixed_octets(const TypeRecord& type) {
    return type.count >> 16 & 0xFF;
}

// Octets of the shortest form.
inline unsigned int_length(int64_t number) {
    return static_cast<unsigned>(71 - __builtin_clrsbll(number)) / 8;
}
inline unsigned uint_length(uint64_t number) {
    return static_cast<unsigned>(71 - __builtin_clzll(number | 1)) / 8;
}

// ---- strings

// The bits, octets or characters that every value of the type has; kNone when they vary.
inline uint64_t fixed_size(const TypeRef& type) {
    if (!(type->flags & ZEQ_TYPE_FIXED_SIZE) && type.kind() != Kind::OctetsFixed) return kNone;
    if (type->bound == kNone) return least_size(type);  // it is allocated as it comes
    return type.kind() == Kind::CharsTerminated ? type->bound - 1 : type->bound;  // that bound counts the NUL
}

inline bool is_utf8_string(const TypeRef& type) {
    return type->universalTag == kUtf8String && type.family() == Family::CharString;
}

// The octets of a string that is sent without a length; kNone for all others. A fixed number of characters is
// no fixed number of octets in UTF-8 (X.696 27.2).
inline uint64_t implied_length(const TypeRef& type) {
    const uint64_t size = fixed_size(type);
    if (size == kNone || is_utf8_string(type)) return kNone;
    return type.family() == Family::BitString ? octets_for(size) : size * type.traits().unit;
}

// The size below which named bits are filled up with zeros (X.696 13.2.4).
inline uint64_t least_named_bits(const TypeRef& type) {
    return extensible(type.record()) ? 0 : least_size(type);
}

// The string of a type with a contents constraint.
inline TypeRef containing_string(const TypeRef& type) {
    return type.schema().type(type.fields()[0].type);
}

// ---- SET and SEQUENCE (X.696 16)

// The extension bit, then a bit for each component of the root that is OPTIONAL, has a DEFAULT or is removed.
inline unsigned preamble_octets(const TypeRecord& type) {
    return ((type.dataOffset & 0x7FFu) + extensible(type) + 7) / 8;
}

// An addition group is a SEQUENCE without an extension bit.
inline unsigned preamble_octets(std::span<const FieldRecord> group) {
    const auto flags = std::ranges::count(group, false, mandatory);
    return static_cast<unsigned>(octets_for(static_cast<uint64_t>(flags)));
}

// An EMBEDDED PDV or CHARACTER STRING whose first component is the same in all values, and is not sent.
inline bool has_fixed_identification(const TypeRecord& type) {
    const auto kind = static_cast<Kind>(type.kind);
    return type.flags & ZEQ_TYPE_FIXED_IDENTIFICATION &&
           (kind == Kind::EmbeddedPdv || kind == Kind::CharacterString);
}

// The components that can be sent.
inline std::span<const FieldRecord> sent_fields(const TypeRef& type) {
    return type.fields().subspan(has_fixed_identification(type.record()));
}

// The known additions, each a component or a group of them, which has one bit of the bitmap:
// for (std::span<const FieldRecord> addition : Additions(type)).
class Additions {
public:
    explicit Additions(const TypeRef& type) : fields_(type.fields()) {
        if (const FieldRecord* const holder = relay_holder(type)) fields_ = {fields_.data(), holder};
        pass_root();
    }

    // What is left of them is its own iterator.
    Additions begin() const { return *this; }
    std::default_sentinel_t end() const { return {}; }
    bool operator==(std::default_sentinel_t) const { return fields_.empty(); }
    std::span<const FieldRecord> operator*() const { return fields_.first(size_); }
    Additions& operator++() {
        fields_ = fields_.subspan(size_);
        pass_root();
        return *this;
    }

private:
    void pass_root() {
        while (!fields_.empty() && !extension_addition(fields_[0])) fields_ = fields_.subspan(1);
        size_ = !fields_.empty() && in_addition_group(fields_[0]) ? end_of_addition(fields_, 0) : 1;
    }

    std::span<const FieldRecord> fields_;
    size_t size_ = 0;
};

// The member that keeps an addition from being left out while a later one is sent (X.680 25.15), if any.
inline const FieldRecord* mandatory_member(std::span<const FieldRecord> addition) {
    const auto found = std::ranges::find_if(addition, mandatory);
    return found == addition.end() ? nullptr : &*found;
}

// ---- CHOICE (X.696 20)

// None when this version of the type doesn't know the tag.
inline const FieldRecord* alternative_with(const TypeRef& choice, uint16_t tag) {
    const auto lookup = static_cast<int64_t>(choice->universalTag);
    const unsigned number = lookup > 0 ? find_tag(choice.schema().table->tagTable + lookup, tag) : 0;
    const FieldRecord* const field = number ? &choice.fields()[number - 1] : nullptr;
    return field == relay_holder(choice) ? nullptr : field;
}

// The untagged CHOICE among the alternatives that a later version may have given a new one, also deeper
// inside.
inline const FieldRecord* alternative_that_grows(const TypeRef& choice) {
    for (const FieldRecord& field : choice.fields()) {
        const TypeRef type = choice.schema().type(field.type);
        if (type.family() == Family::Choice && type.tags().empty() && !removed(field) &&
            (extensible(type.record()) || alternative_that_grows(type)))
            return &field;
    }
    return nullptr;
}

// ---- TIME (X.696 29)

// The fields that a date or a time of day is sent as; none when it travels as its text.
constexpr uint16_t sent_time_fields(TimeKind kind) {
    const TimeLayout& layout = layout_of(kind);
    const bool isText = layout.has(kCenturyField) || layout.has(kWeekField) ||
                        (layout.has(kDayField) && !layout.has(kMonthField)) ||
                        (layout.has(kFractionField) && !layout.has(kSecondField));
    return isText ? 0 : layout.fields;
}

struct TimeShape {
    TimeKind handler;  // the slot of the handler that codes it
    uint16_t fields;   // of a date, a time of day or both; a duration and a text have none

    bool has(TimeField field) const { return fields & field; }
};

// A date with a time travels as text when one of the two does.
inline TimeShape time_shape(const TypeRecord& type) {
    const TimeKinds kinds = octet_time_kinds(type);
    if (kinds.whole != TimeKind::DateTime) return {kinds.whole, sent_time_fields(kinds.whole)};
    const uint16_t date = sent_time_fields(kinds.date), time = sent_time_fields(kinds.time);
    if (!date || !time) return {date ? kinds.time : kinds.date, 0};
    return {kinds.whole, static_cast<uint16_t>(date | time)};
}

// The fields that are one octet each, in the order of the encoding and of the text.
struct OctetField {
    TimeField field;
    char separator;  // before its two digits
    uint8_t least, most;
    Row outOfRange;
};
inline constexpr OctetField kOctetFields[] = {
    {kMonthField, '-', 1, 12, Row::MonthOutOfRange},   {kDayField, '-', 1, 31, Row::DayOutOfRange},
    {kHourField, 'T', 0, 24, Row::HourOutOfRange},     {kMinuteField, ':', 0, 59, Row::MinuteOutOfRange},
    {kSecondField, ':', 0, 60, Row::SecondOutOfRange},
};

// A time of day that stands alone has no T.
inline bool has_separator(const OctetField& field, TimeShape shape) {
    return field.field != kHourField || shape.has(kYearField);
}

constexpr unsigned kLongestYear = 4;          // octets
constexpr uint32_t kMostDurationDigits = 20;  // of its fraction

// A duration begins with an octet that tells which of these follow, from its first bit on. Its last bit
// stands for the digits and the value of a fraction.
inline constexpr uint32_t TimeDuration::*kDurationComponents[] = {
    &TimeDuration::years, &TimeDuration::months,  &TimeDuration::weeks,  &TimeDuration::days,
    &TimeDuration::hours, &TimeDuration::minutes, &TimeDuration::seconds};
constexpr unsigned kDurationPresenceShift = 24;  // where TimeDuration::flags has that octet

}  // namespace qorvun::oer
