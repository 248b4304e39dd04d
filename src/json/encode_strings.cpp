// Character strings and times as text; OCTET STRING and BIT STRING as digits.
#include "json/encoder.h"
#include "model/bits.h"
#include "values/time/iso_time.h"
#include "values/time/time_checks.h"

using namespace qorvun;
using namespace qorvun::json;

// ---- characters

namespace {

using Octets = std::span<const uint8_t>;

Octets checked_octets(const JsonValueFrame& frame) {
    const StringView string = string_of(frame.value);
    // Count and address are judged before the span is formed from them.
    frame.state.check_size(frame.value, string.count, string.octets());
    return {string.octets(), string.count};
}

// Durations, decimal commas and time differences can be written in several ways; one of them is normal.
void write_iso_time(JsonEncoderState& state, std::string_view text) {
    // The search for signs starts at 1 so that the leading sign of a year doesn't count. 12:30:00
    // goes out as it stands, while the hyphens of 2024-05-01 send it the longer way through
    // read_iso_time. The `false` says that the characters aren't held as UTF-8.
    if (text.find_first_of("P,") == text.npos && text.find_first_of("+-", 1) == text.npos)
        return state.out._zeq_ej_string(as_octets(text), false);
    IsoTime time;
    // The normal form is put together from the parts that were read, so a text that can't be read
    // fails even with checking off.
    if (!read_iso_time(text, time)) fail(state.world, Row::TimeOutOfRange);
    const WorkMark mark = state.world.work.mark;
    // Sized by longest_text before anything is put there, and released after the text has been
    // written.
    auto* const room = static_cast<char*>(work_room(state.world, longest_text(time)));
    state.out._zeq_ej_string(std::string_view(room, put_iso_time(room, time)));
    release_work(state.world, mark);
}

void write_characters(JsonValueFrame& frame, Octets text) {
    JsonEncoderState& state = frame.state;
    const uint64_t tag = frame.type->universalTag;
    // Times and IRIs have rules for their contents that the writer doesn't know, so they are
    // checked ahead of it.
    if (state.checking) {
        if (is_checked_time(frame.value.type))
            check_time(state.world, as_text(text), static_cast<TimeType>(tag));
        else if (is_iri(*frame.type))
            check_text_to_encode(state.world, frame.value.type, text);
    }
    // Writing comes before the check of the length. No character takes less than an octet, so ten
    // octets can't hold more than ten characters, and only a text with more octets than utf8_limit
    // needs to be checked again.
    state.out._zeq_ej_string(text, holds_utf8(*frame.type));
    // The writer has seen to the form of the characters, with messages of its own; their number is left.
    if (tag == kUtf8String && state.checking && bounded(*frame.type) && text.size() > utf8_limit(*frame.type))
        check_text_to_encode(state.world, frame.value.type, text);
}

}  // namespace

void _zeq_ej_unbnd_char(JsonValueFrame* frame) {
    const Octets text = checked_octets(*frame);
    // An ISO time leaves after the size check but before write_characters, as it may have to be
    // rewritten in its normal form.
    if (frame->value.type.kind() == Kind::Time) return write_iso_time(frame->state, as_text(text));
    write_characters(*frame, text);
}
QORVUN_ALSO_NAMED(_zeq_ej_unbnd_char, _zeq_ej_nlltrm_char);

void _zeq_ej_pad_char(JsonValueFrame* frame) {
    // The size is checked with the padding still on, since that is the count that the value
    // carries.
    Octets text = checked_octets(*frame);
    // Blanks and zero octets at the end are padding unless the size is fixed: "AB  " becomes "AB",
    // and a text of blanks alone becomes empty.
    if (!has_fixed_size(*frame->type))
        while (!text.empty() && (text.back() == ' ' || text.back() == 0)) text = text.first(text.size() - 1);
    write_characters(*frame, text);
}

// The count is of characters here, not octets, so the value can't go through checked_octets, which
// would take one for the other.
void _zeq_ej_4byte_char(JsonValueFrame* frame) {
    const StringView characters = string_of(frame->value);
    frame->state.check_size(frame->value, characters.count, characters.octets());
    frame->state.out.write_wide_string(characters);
}

// ---- OCTET STRING

void _zeq_ej_unbnd_octet(JsonValueFrame* frame) {
    JsonEncoderState& state = frame->state;
    const TypeRecord& type = *frame->type;
    // A wrong size fails whether or not checking is on, because a decoder expects exactly this
    // many octets.
    if (has_fixed_size(type))
        if (const uint64_t count = string_of(frame->value).count; count != fixed_size(frame->value.type))
            fail(state.world, Row::SizeViolated, count);
    const Octets octets = checked_octets(*frame);
    // The functions below append digits alone, so the quotes are set here for both forms.
    state.out._zeq_ej_append_char('"');
    if (state.description.has(type, ZEQ_JSON_BASE64))
        state.out._zeq_ej_append_base64_string(octets);
    else
        state.out._zeq_ej_append_hexs(octets);
    state.out._zeq_ej_append_char('"');
}
QORVUN_ALSO_NAMED(_zeq_ej_unbnd_octet, _zeq_ej_fixed_octet);

// ---- BIT STRING

namespace {

// The digits of `length` bits, of which the value has the first `count`; the others are zero.
void write_bit_digits(JsonWriter& out, const uint8_t* octets, uint64_t count, uint64_t length) {
    // With count 10 and length 20, one whole octet is written, then the upper 2 bits of the next,
    // then 2 * (3 - 2) = 2 zeros, which makes six digits.
    out._zeq_ej_append_char('"');
    out._zeq_ej_append_hexs({octets, count / 8});
    // When count is a multiple of 8, the octet at count / 8 lies behind the value and isn't read.
    if (count % 8) {
        // For 2 remaining bits the mask is 0xFF00 >> 2 = 0x3FC0, whose low octet 0xC0 keeps the
        // upper two bits and clears whatever stands in the rest.
        const auto last = static_cast<uint8_t>(octets[count / 8] & 0xFF00 >> count % 8);
        out._zeq_ej_append_hexs({&last, 1});
    }
    // `length` must not be less than `count`, or this difference would be no valid number of
    // digits.
    out.append_repeated(2 * (octet_count_of(length, 0) - octet_count_of(count, 0)), '0');
    out._zeq_ej_append_char('"');
}

// A value whose size its type doesn't tell says it beside its digits.
void write_bits(JsonValueFrame& frame, const uint8_t* octets, uint64_t count, uint64_t length) {
    JsonWriter& out = frame.state.out;
    // The type tells the size, so `length` is passed over and zeros fill the digits up to the
    // fixed size.
    if (has_fixed_size(*frame.type))
        return write_bit_digits(out, octets, count, fixed_size(frame.value.type));
    out.open('{');
    out.begin_member("\"value\":");
    write_bit_digits(out, octets, count, length);
    out.begin_member("\"length\":");
    out.write_number(length);
    out.close('}');
}

}  // namespace

void _zeq_ej_pad_bit(JsonValueFrame* frame) {
    const StringView bits = string_of(frame->value);
    write_bits(*frame, bits.octets(), bits.count, bits.count);
}

void _zeq_ej_unbnd_bit(JsonValueFrame* frame) {
    World& world = frame->state.world;
    const TypeRecord& type = *frame->type;
    const StringView bits = string_of(frame->value);
    const bool isNamed = has_named_bits(type);
    // For named bits, zeros at the end carry no meaning and are taken off: 10100000 counts as 3
    // bits.
    uint64_t count = bits.count;
    // What exceeds its place is not there to be read, and stays too long.
    if (isNamed && bits.octets() && count <= size_limit(frame->value, false))
        count = without_trailing_zeros(bits.octets(), count);
    // Named bits may fall short of the fixed size, since write_bits fills them up with zeros;
    // other values must match it exactly.
    if (has_fixed_size(type))
        if (const uint64_t size = fixed_size(frame->value.type); isNamed ? count > size : count != size)
            fail(world, Row::SizeViolated, count);
    frame->state.check_size(frame->value, count, bits.octets());
    // Taking zeros off can leave fewer bits than the type demands. With a least size of 8, a count
    // of 3 is written with length 8; an extensible type sets no such minimum.
    const uint64_t least = isNamed && !extensible(type) ? least_size(frame->value.type) : 0;
    write_bits(*frame, bits.octets(), count, std::max(count, least));
}
