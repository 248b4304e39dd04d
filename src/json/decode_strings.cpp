// Character strings and times as text; OCTET STRING and BIT STRING from digits. The whole string is read
// first, so its size is known when its memory is taken.
#include "codec/string_sink.h"
#include "json/decoder.h"
#include "values/octet_texts.h"
#include "values/time/time_checks.h"

using namespace qorvun;
using namespace qorvun::json;

namespace {

using Octets = std::span<const uint8_t>;

// ---- characters

// An extensible type keeps what fits.
Octets fitting_text(JsonDecodeFrame& frame, Octets text, uint64_t limit) {
    const Octets kept = cut_text(*frame.type, text, limit);
    if (!extensible(*frame.type)) fail(frame.state.world, Row::SizeViolated, kept.size());
    return kept;
}

void check_characters(JsonDecodeFrame& frame, Octets text, bool isPlain) {
    World& world = frame.state.world;
    const uint64_t tag = frame.type->universalTag;
    if (is_checked_time(frame.slot.type)) {
        check_time(world, as_text(text), static_cast<TimeType>(tag));
    } else if (holds_utf8(*frame.type)) {
        const bool isCounted = isPlain && tag == kUtf8String && text.size() <= utf8_limit(*frame.type);
        if (!isCounted) check_decoded_text(world, frame.slot.type, text);
    }
}

// A PDU whose C type is an array of characters gets all of it, however short its text is.
uint8_t* new_characters(World& world, const ValueSlot& slot, uint64_t count) {
    const TypeRecord& type = slot.type.record();
    const bool isArray = slot.ownMemory && !behind_pointer(type) && bounded(type) &&
                         slot.type.traits().storage == Storage::Terminated;
    return isArray ? new_value(world, slot, std::max(type.valueSize, count + 1)).place
                   : new_string(world, slot, count);
}

// ---- digits

struct DigitText {
    const char* typeName;
    unsigned unitsPerOctet;  // as a message counts the size
};
constexpr DigitText kOfOctets{"OCTET STRING", 1}, kOfBits{"BIT STRING", 8};

// Up to `limit` octets. A value that is filled up with zeros may have more of those.
Octets zeqJDecodeHString(JsonDecoderState& state, DigitText what, uint64_t limit, bool isPadded = false) {
    std::string_view text = state.in.zeqJDecodeString(Characters::Unchecked).text;
    const std::string_view surplus = text.size() / 2 < limit ? "" : text.substr(2 * limit);
    text.remove_suffix(surplus.size());
    state.octets.clear();
    state.octets.resize((text.size() + 1) / 2);
    if (read_hex(text, state.octets.data()) < text.size() || text.size() % 2)
        fail(state.world, Row::JsonInvalidEncoding, what.typeName);
    const bool isZeros = surplus.size() % 2 == 0 && surplus.find_first_not_of('0') == surplus.npos;
    if (!surplus.empty() && !(isPadded && isZeros))
        fail(state.world, Row::SizeViolated, limit * what.unitsPerOctet);
    return {state.octets.data(), state.octets.size()};
}

Octets zeqJgetBase64Array(JsonDecoderState& state) {
    const std::string_view text = state.in.zeqJDecodeString(Characters::Unchecked).text;
    state.octets.clear();
    state.octets.resize(text.size() / 4 * 3);
    const Base64Read read = read_base64(text, state.octets.data(), Base64Skips::All);
    const auto is_digit = [](char c) { return c == '=' || base64_value(static_cast<uint8_t>(c)) >= 0; };
    if (!read.good || std::ranges::any_of(text.substr(read.taken), is_digit))
        fail(state.world, Row::XmlBadBase64);
    return {state.octets.data(), read.octets};
}

// ---- BIT STRING

// Makes `length` bits of those in the state's scratch, of which `count` belong to the value.
StringView padded_bits(JsonDecoderState& state, uint64_t count, uint64_t length) {
    WorkVec<uint8_t>& octets = state.octets;
    const size_t read = octets.size();
    const size_t size = std::max<uint64_t>(octet_count_of(length, 0), read);
    octets.resize(size);
    std::fill(octets.begin() + read, octets.end(), 0);
    for (size_t i = count / 8; i < read; ++i) {
        const auto own = static_cast<uint8_t>(i == count / 8 ? octets[i] & 0xFF00 >> count % 8 : 0);
        if (std::exchange(octets[i], own) != own && state.is_strict()) fail(state.world, Row::PaddingNotZero);
    }
    return {octets.data(), length, 0};
}

StringView read_fixed_bits(JsonDecoderState& state, uint64_t length, bool isNamed) {
    const uint64_t size = octet_count_of(length, 0);
    const size_t read = zeqJDecodeHString(state, kOfBits, size, isNamed).size();
    if (read < size && !isNamed) fail(state.world, Row::SizeViolated, 8 * read);
    return padded_bits(state, length, length);
}

// {"value":"A0","length":3}, in either order. Named bits are filled up to `least`.
StringView read_counted_bits(JsonDecoderState& state, uint64_t least, uint64_t limit) {
    JsonReader& in = state.in;
    const auto refuse = [&] { fail(state.world, Row::JsonInvalidEncoding, kOfBits.typeName); };
    std::optional<uint64_t> length, read;
    bool isLengthFirst = false;
    in.require(JsonToken::ObjectStart);
    if (in.zeqJGetToken() != JsonToken::String) refuse();
    for (;;) {
        const std::string_view name = in.zeqJGetString(nullptr, Row::JsonUnknownMember);
        const bool isLength = name == "length";
        if (!isLength && name != "value") fail_with_name(state.world, Row::JsonUnknownMember, name);
        if (isLength ? length : read) refuse();
        in.require_next(JsonToken::Colon);
        in.zeqJGetToken();
        if (isLength) {
            length = in.zeqJDecodeLength();
            isLengthFirst = !read;
            if (*length > limit) refuse();
        } else {
            read = zeqJDecodeHString(state, kOfBits,
                                     octet_count_of(length ? std::max(*length, least) : limit, 0))
                       .size();
        }
        if (length && read) break;
        if (in.zeqJGetToken() != JsonToken::Comma) refuse();
        in.zeqJGetToken();
    }
    in.require_next(JsonToken::ObjectEnd);
    if (isLengthFirst ? *read < octet_count_of(*length, 0) : *read != octet_count_of(*length, 0)) refuse();
    return padded_bits(state, *length, std::max(*length, least));
}

void store_string(World& world, const ValueSlot& slot, const StringView& string) {
    StringSink sink(world, slot);
    std::copy_n(string.octets(), string.octet_count(), sink.add(string.count));
    sink.finish();
}

}  // namespace

StringView qorvun::json::read_bits(JsonDecoderState& state, const ValueSlot& slot) {
    const TypeRecord& type = slot.type.record();
    if (has_fixed_size(type)) return read_fixed_bits(state, fixed_size(slot.type), has_named_bits(type));
    const uint64_t limit = state.limit_of(slot);
    const bool isFilled = has_named_bits(type) && !extensible(type) && state.checking;
    return read_counted_bits(state, isFilled ? std::min(least_size(slot.type), limit) : 0, limit);
}

StringView qorvun::json::read_octets(JsonDecoderState& state, const ValueSlot& slot) {
    const TypeRecord& type = slot.type.record();
    const bool isArray = slot.type.kind() == Kind::OctetsFixed;
    const bool isFixed = isArray || has_fixed_size(type);
    const uint64_t limit = isFixed ? fixed_size(slot.type) : state.limit_of(slot);
    const Octets octets = state.description.has(type, ZEQ_JSON_BASE64)
                              ? zeqJgetBase64Array(state)
                              : zeqJDecodeHString(state, kOfOctets, limit);
    if (isFixed ? octets.size() != limit : octets.size() > limit) {
        // Of an array of octets only base64 that goes on behind the last group it needs is misencoded.
        if (isArray ? base64_size(octets.size()) > base64_size(limit) : isFixed)
            fail(state.world, Row::JsonInvalidEncoding, kOfOctets.typeName);
        fail(state.world, Row::SizeViolated, octets.size());
    }
    return {octets.data(), octets.size(), 1};
}

void _zeq_dj_unbnd_char(JsonDecodeFrame* frame) {
    JsonDecoderState& state = frame->state;
    const TypeRecord& type = *frame->type;
    const ValueSlot& slot = frame->slot;
    const JsonString string =
        state.in.zeqJDecodeString(holds_utf8(type) ? Characters::Utf8 : Characters::OneOctet);
    Octets text = as_octets(string.text);

    const uint64_t limit = state.limit_of(slot);
    if (text.size() > limit) text = fitting_text(*frame, text, limit);
    if (!string.isPlain && slot.type.traits().storage == Storage::Terminated && std::ranges::count(text, 0))
        fail(state.world, Row::EmbeddedNull);
    if (slot.type.kind() == Kind::CharsPadded && text.size() < limit && has_fixed_size(type) &&
        !extensible(type) && !holds_utf8(type))
        fail(state.world, Row::SizeViolated, text.size());
    if (state.checking) check_characters(*frame, text, string.isPlain);
    std::ranges::copy(text, new_characters(state.world, slot, text.size()));
}
QORVUN_ALSO_NAMED(_zeq_dj_unbnd_char, _zeq_dj_nlltrm_char, _zeq_dj_pad_char);

void _zeq_dj_4byte_char(JsonDecodeFrame* frame) {
    JsonDecoderState& state = frame->state;
    const Octets text = as_octets(state.in.zeqJDecodeString(Characters::Utf8).text);
    const bool isChecked = state.checking && frame->type->universalTag == kUtf8String;
    const uint64_t count = isChecked ? count_utf8(state.world, text) : count_characters(text);
    if (const uint64_t limit = state.limit_of(frame->slot); count > limit)
        fail(state.world, Row::SizeViolated, limit);
    utf8_to_wide(state.world, text, count, new_string(state.world, frame->slot, count),
                 frame->slot.type.traits().unit);
}

void _zeq_dj_unbnd_octet(JsonDecodeFrame* frame) {
    store_string(frame->state.world, frame->slot, read_octets(frame->state, frame->slot));
}
QORVUN_ALSO_NAMED(_zeq_dj_unbnd_octet, _zeq_dj_fixed_octet);

void _zeq_dj_unbnd_bit(JsonDecodeFrame* frame) {
    store_string(frame->state.world, frame->slot, read_bits(frame->state, frame->slot));
}
QORVUN_ALSO_NAMED(_zeq_dj_unbnd_bit, _zeq_dj_pad_bit);
