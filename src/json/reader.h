// JSON text as tokens (RFC 8259): a cursor over the input, at which the next octet that is no white space
// tells the token. Strings are taken where they lie unless something in them must be resolved. Lines and
// columns are counted only when a message needs them.
#pragma once

#include <string_view>
#include <utility>

#include "codec/text_checks.h"
#include "json/description.h"
#include "json/plain_text.h"

namespace qorvun::json {

// Of a string only the opening quote has been read, of a number nothing.
enum class JsonToken : uint8_t {
    // What a value begins with, in the order of JsonUnwrapped::alternatives.
    ObjectStart,
    ArrayStart,
    String,
    Number,
    True,
    False,
    Null,

    ObjectEnd,
    ArrayEnd,
    Comma,
    Colon,
    Invalid,
    Boolean,  // only ever expected
    Space,    // passed over
};

inline constexpr auto kTokenOf = [] {
    using enum JsonToken;
    std::array<JsonToken, 256> tokens{};
    for (unsigned octet = 0; octet < tokens.size(); ++octet) {
        const bool beginsNumber = octet == '-' || (octet >= '0' && octet <= '9');
        tokens[octet] = is_json_space(static_cast<uint8_t>(octet)) ? Space : beginsNumber ? Number : Invalid;
    }
    constexpr std::pair<uint8_t, JsonToken> kOthers[] = {
        {'{', ObjectStart}, {'[', ArrayStart}, {'"', String},   {'t', True},  {'f', False},
        {'n', Null},        {'}', ObjectEnd},  {']', ArrayEnd}, {',', Comma}, {':', Colon}};
    for (const auto& other : kOthers) tokens[other.first] = other.second;
    return tokens;
}();

// What becomes of the characters beyond ASCII.
enum class Characters : uint8_t {
    Utf8,
    OneOctet,   // U+0080 to U+00FF; there are no others
    Unchecked,  // in digits, where they mean nothing
};

// It lies in the input, or in scratch that the next string takes over.
struct JsonString {
    std::string_view text;
    bool isPlain;
};

struct JsonInteger {
    uint64_t magnitude;
    bool isNegative;
};

class JsonReader {
public:
    // A look-ahead is a copy of it.
    struct Cursor {
        const uint8_t* at;
        const uint8_t* tokenStart;
        JsonToken token;
    };

    JsonReader(World& world, std::span<const uint8_t> input)
        : world_(world),
          outer_(world.mode.nestedCall ? world.openCalls->mode->positions : PositionSource{}),
          cursor_{input.data(), input.data(), JsonToken::Invalid},
          begin_(input.data()),
          end_(input.data() + input.size()),
          scratch_(world) {}

    Cursor cursor() const { return cursor_; }
    void move_to(const Cursor& cursor) { cursor_ = cursor; }
    size_t consumed() const { return static_cast<size_t>(cursor_.at - begin_); }
    std::string_view text_since(const uint8_t* start) const { return as_text({start, cursor_.at}); }
    TextPosition error_position() const;

    // ---- tokens; the end of the input ends the call

    JsonToken token() const { return cursor_.token; }
    JsonToken zeqJGetToken() {
        const uint8_t* at = cursor_.at;
        JsonToken token;
        do {
            if (at == end_) [[unlikely]]
                fail_at_end();
            token = kTokenOf[*at++];
        } while (token == JsonToken::Space);
        cursor_ = {at - (token == JsonToken::Number), at - 1, token};
        return token >= JsonToken::True && token <= JsonToken::Null ? read_literal() : token;
    }
    void require(JsonToken expected) {
        if (token() != expected) zeqJTokenError(expected);
    }
    void require_next(JsonToken expected) {
        if (zeqJGetToken() != expected) zeqJTokenError(expected);
    }
    [[noreturn]] void zeqJTokenError(JsonToken expected);

    void skip_spaces() {
        const uint8_t* at = cursor_.at;
        while (at != end_ && kTokenOf[*at] == JsonToken::Space) ++at;
        cursor_.at = at;
    }

    // Passes the name of a member and its colon, if they come next and stand as they usually do.
    bool take_label(std::string_view label) {
        skip_spaces();
        const auto left = static_cast<size_t>(end_ - cursor_.at);
        bool isThere;
        if (label.size() - 1 < kBlock && left >= kBlock) {
            const int equal = _mm_movemask_epi8(_mm_cmpeq_epi8(block_at(cursor_.at), block_at(label.data())));
            isThere = static_cast<size_t>(std::countr_one(static_cast<unsigned>(equal))) >= label.size();
        } else {
            isThere = !label.empty() && as_text({cursor_.at, left}).starts_with(label);
        }
        if (isThere) cursor_.at += label.size();
        return isThere;
    }

    // ---- the rest of the string or number that the token begins

    JsonString zeqJDecodeString(Characters characters) {
        require(JsonToken::String);
        if (const auto plain = take_plain(SIZE_MAX)) return {as_text(*plain), true};
        return {resolve_string(characters), false};
    }
    // The same for a plain one that is shorter than `limit`; any other stays unread.
    std::optional<std::span<const uint8_t>> take_plain(size_t limit) {
        const uint8_t* const start = cursor_.at;
        const uint8_t* const stop = end_of_plain(start, end_);
        if (stop == end_ || *stop != '"' || static_cast<size_t>(stop - start) >= limit) return {};
        cursor_.at = stop + 1;
        return std::span(start, stop);
    }
    // A name, or another short text. One that is too long raises `row` with `what`, or without that with
    // itself.
    std::string_view zeqJGetString(const char* what, Row row = Row::JsonItemTooLong);

    // The message for a length beyond 64 bits quotes the digits that fit.
    JsonInteger read_integer(bool isLength = false);
    // The number that a BIT STRING gives as its length.
    uint64_t zeqJDecodeLength();
    // Of an integer of any size, behind its sign.
    std::string_view read_digits(bool& isNegative);
    // Whatever may belong to a number.
    std::string_view read_number_text();

    // Passes the value that the token begins without understanding it, and gives its text.
    std::string_view zeqJSkipEncoding();

private:
    [[noreturn]] void fail_at_end();
    uint8_t zeqJReadByte();
    JsonToken read_literal();
    std::string_view resolve_string(Characters characters);
    void append_escaped(Characters characters);
    void zeqJReadUtf8(uint8_t lead, Characters characters);
    uint32_t zeqJHandleEscape();
    uint32_t zeqJReadUCode();
    void _zeq_skip_string();
    void skip_brackets(uint8_t opening, uint8_t closing);

    World& world_;
    PositionSource outer_;  // of the text around a contained value
    Cursor cursor_;
    const uint8_t* begin_;
    const uint8_t* end_;
    WorkVec<uint8_t> scratch_;
};

// Raises a row that quotes a text from the input.
[[noreturn]] void fail_with_name(World& world, Row row, std::string_view name);

}  // namespace qorvun::json
