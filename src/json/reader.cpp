// The reader's rare paths. They move the cursor octet by octet, so that a message names the one at fault.
#include "json/reader.h"

#include "model/utf8.h"
#include "values/decimal_fields.h"
#include "values/octet_texts.h"

namespace qorvun::json {

namespace {

// In the order of JsonToken.
constexpr const char* tokens[] = {"{", "[", "\"", "0-9", "true", "false",     "null",
                                  "}", "]", ",",  ":",   "",     "true/false"};

// Table and enum must change together. `Invalid` maps to an empty text and `Boolean` to the last
// entry; `Space` has no entry and must not be passed, which holds because zeqJGetToken never
// stores it as a token.
const char* text_of(JsonToken token) {
    return tokens[static_cast<size_t>(token)];
}

}  // namespace

// ---- errors

// The text of a contained value counts on from where the text around it stands.
TextPosition JsonReader::error_position() const {
    TextPosition position = outer_.find ? outer_.find(outer_.reader) : TextPosition{};
    if (position.line == 0) position = {1, 0};
    // Everything up to the cursor counts, so the position is that of the octet read last. With
    // `{`, a line feed, a space and `x` read, it goes 1:1, 2:0, 2:1, 2:2. Columns are octets, not
    // characters.
    for (const char octet : text_since(begin_))
        position = octet == '\n' ? TextPosition{position.line + 1, 0}
                                 : TextPosition{position.line, position.column + 1};
    return position;
}

// zeqJGetToken searches with a local pointer, so the cursor may still stand before trailing
// spaces; moving it makes error_position() report the end.
void JsonReader::fail_at_end() {
    cursor_.at = end_;
    fail(world_, Row::EndOfInput);
}

void JsonReader::zeqJTokenError(JsonToken expected) {
    fail(world_, Row::JsonUnknownToken, text_of(expected));
}

void fail_with_name(World& world, Row row, std::string_view name) {
    char text[kLongestName + 1];
    text[name.copy(text, kLongestName)] = 0;
    fail(world, row, static_cast<const char*>(text));
}

// ---- tokens

uint8_t JsonReader::zeqJReadByte() {
    if (cursor_.at == end_) fail_at_end();
    return *cursor_.at++;
}

// zeqJGetToken has already consumed the first letter, hence the `+ 1`. On a mismatch the cursor
// stands just behind the wrong letter, and the token becomes `Invalid` for the caller to refuse.
// Input that stops after `tru` ends in fail_at_end instead.
JsonToken JsonReader::read_literal() {
    for (const char* letter = text_of(token()) + 1; *letter; ++letter)
        if (zeqJReadByte() != *letter) return cursor_.token = JsonToken::Invalid;
    return token();
}

// ---- strings

uint32_t JsonReader::zeqJReadUCode() {
    int code = 0;  // negative once an octet is no digit
    // A negative value stays negative through the multiplication and the OR, so one check after
    // the loop covers all four digits. `00e9` gives 0xE9.
    for (int i = 0; i < 4; ++i) code = code * 16 | hex_value(zeqJReadByte());
    if (code < 0) fail(world_, Row::JsonError, "Illegal escape sequence");
    return static_cast<uint32_t>(code);
}

uint32_t JsonReader::zeqJHandleEscape() {
    // Both strings run in parallel: `n` is found at index 5, where kMeanings holds the line feed.
    // A letter added to one needs its partner at the same index in the other.
    constexpr std::string_view kLetters = "\"\\/bfnrt", kMeanings = "\"\\/\b\f\n\r\t";
    const auto letter = static_cast<char>(zeqJReadByte());
    if (letter != 'u') {
        const size_t index = kLetters.find(letter);
        if (index == kLetters.npos) fail(world_, Row::JsonError, "Illegal escape sequence");
        return static_cast<uint8_t>(kMeanings[index]);
    }
    const uint32_t high = zeqJReadUCode();
    if (high < 0xD800 || high > 0xDBFF) return high;
    // The `&&` stops at the first octet that doesn't fit, and `low` is then 0, which the range
    // check below refuses together with a second escape that is no low half.
    const uint32_t low = zeqJReadByte() == '\\' && zeqJReadByte() == 'u' ? zeqJReadUCode() : 0;
    if (low < 0xDC00 || low > 0xDFFF) fail(world_, Row::JsonError, "Illegal surrogate pair");
    // Each half carries ten bits. For D83D and DE00 that is 0x10000 + 0xF400 + 0x200 = 0x1F600.
    return 0x10000 + ((high & 0x3FF) << 10) + (low & 0x3FF);
}

void JsonReader::append_escaped(Characters characters) {
    const uint32_t code = zeqJHandleEscape();
    // Here each character must fit one octet of the result, so a code above 0xFF has no place. The
    // other two modes store the code as UTF-8.
    if (characters == Characters::OneOctet) {
        if (code > 0xFF) fail(world_, Row::CharacterCodeTooLong, code);
        return scratch_.push_back(static_cast<uint8_t>(code));
    }
    uint8_t octets[6];
    scratch_.append(octets, intToUTF8Char(octets, code));
}

// Only the form of a sequence is checked here; what it may stand for depends on the type and the flags.
void JsonReader::zeqJReadUtf8(uint8_t lead, Characters characters) {
    const bool isOneOctet = characters == Characters::OneOctet;
    // The leading one bits of the first octet give the length of the sequence: 0xE2 gives 3. A
    // stray continuation octet gives 1, and 0xFE and 0xFF give 7 and 8, so all of these are
    // refused.
    const int length = std::countl_one(lead);
    if (isOneOctet ? lead != 0xC2 && lead != 0xC3 : length < 2 || length > 6) fail(world_, Row::BadUtf8);
    if (!isOneOctet) scratch_.push_back(lead);
    for (int i = 1; i < length; ++i) {
        const uint8_t octet = zeqJReadByte();
        if ((octet & 0xC0) != 0x80) fail(world_, Row::BadUtf8);
        // In one-octet mode the lead isn't stored by itself; its lowest two bits become the top of
        // the result. C3 A9 gives 0x30E9, which the cast cuts to 0xE9.
        scratch_.push_back(isOneOctet ? static_cast<uint8_t>(lead << 6 | (octet & 0x3F)) : octet);
    }
}

// Runs after take_plain has declined, which leaves the cursor right behind the opening quote, so
// the string is read again from its start. Plain runs are copied whole, and each octet between
// them is handled singly.
std::string_view JsonReader::resolve_string(Characters characters) {
    scratch_.clear();
    for (;;) {
        if (cursor_.at != end_ && kIsPlain[*cursor_.at]) {
            const uint8_t* const run = std::exchange(cursor_.at, end_of_plain(cursor_.at, end_));
            scratch_.append(run, static_cast<size_t>(cursor_.at - run));
        }
        // The cursor now stands at an octet that isn't plain or at the end of the input, so an
        // unclosed string ends the call here.
        const uint8_t octet = zeqJReadByte();
        if (octet == '"') return as_text({scratch_.data(), scratch_.size()});
        if (octet == '\\')
            append_escaped(characters);
        else if (octet >= 0x80 && characters != Characters::Unchecked)
            zeqJReadUtf8(octet, characters);
        else
            scratch_.push_back(octet);
    }
}

std::string_view JsonReader::zeqJGetString(const char* what, Row row) {
    const std::string_view name = zeqJDecodeString(Characters::Utf8).text;
    // Only a character of one octet may take the last place.
    if (name.size() > kLongestName || (name.size() == kLongestName && name.back() & 0x80))
        fail_with_name(world_, row, what ? what : name);
    return name;
}

// ---- numbers

std::string_view JsonReader::read_digits(bool& isNegative) {
    require(JsonToken::Number);
    // For a number, zeqJGetToken leaves the cursor on its first octet, so the sign is still there
    // to be taken.
    std::string_view rest = as_text({cursor_.at, end_});
    isNegative = take(rest, '-');
    const std::string_view digits = rest.substr(0, digit_run(rest));
    cursor_.at += isNegative + digits.size();
    // A fraction or an exponent is refused even where the value would be whole, as in `1e3`. OR
    // with 0x20 makes `E` and `e` equal.
    const bool goesOn = cursor_.at != end_ && (*cursor_.at == '.' || (*cursor_.at | 0x20) == 'e');
    // This refuses a lone `-` and leading zeros such as `007`, while `0` and `-0` pass.
    if (digits.empty() || (digits[0] == '0' && digits.size() > 1) || goesOn)
        fail(world_, Row::JsonInvalidEncoding, "JSON number");
    return digits;
}

// The sign is kept apart from the magnitude, so `-0` comes out as 0 with `isNegative` set, and the
// full unsigned range is open to either sign.
JsonInteger JsonReader::read_integer(bool isLength) {
    JsonInteger number{};
    for (const char digit : read_digits(number.isNegative)) {
        uint64_t next;
        // 18446744073709551615 still fits. With a 6 as its last digit the multiplication succeeds
        // and the addition overflows, so both steps need the check.
        if (__builtin_mul_overflow(number.magnitude, 10, &next) ||
            __builtin_add_overflow(next, static_cast<unsigned>(digit - '0'), &next))
            fail(world_, Row::UnsignedIntegerTooLong, isLength ? number.magnitude : UINT64_MAX / 10);
        number.magnitude = next;
    }
    return number;
}

uint64_t JsonReader::zeqJDecodeLength() {
    require(JsonToken::Number);
    // The required token guarantees an octet at the cursor. The sign is tested before any digit,
    // so `-0` is refused as well.
    if (*cursor_.at == '-') fail(world_, Row::NegativeUnsignedInteger);
    return read_integer(true).magnitude;
}

std::string_view JsonReader::read_number_text() {
    const auto belongs = [](uint8_t octet) {
        return kTokenOf[octet] == JsonToken::Number || octet == '.' || octet == '+' || (octet | 0x20) == 'e';
    };
    // The form isn't checked: `1-2` is taken as one text. std::exchange returns the old start
    // after moving the cursor, and text_since then measures up to the new place.
    return text_since(std::exchange(cursor_.at, std::find_if_not(cursor_.at, end_, belongs)));
}

// ---- values without a type

void JsonReader::_zeq_skip_string() {
    for (uint8_t octet = 0; octet != '"';) {
        cursor_.at = end_of_plain(cursor_.at, end_);
        octet = zeqJReadByte();
        if (octet == '\\') zeqJReadByte();
    }
}

// Brackets of the other kind don't count.
void JsonReader::skip_brackets(uint8_t opening, uint8_t closing) {
    // The opening bracket was consumed with the token, so one is open already. Strings are skipped
    // as a whole, or a bracket inside one would upset the count.
    for (size_t open = 1; open > 0;) {
        const uint8_t octet = zeqJReadByte();
        if (octet == '"') _zeq_skip_string();
        open += octet == opening;
        open -= octet == closing;
    }
}

std::string_view JsonReader::zeqJSkipEncoding() {
    switch (token()) {
        case JsonToken::ObjectStart:
            skip_brackets('{', '}');
            break;
        case JsonToken::ArrayStart:
            skip_brackets('[', ']');
            break;
        case JsonToken::String:
            _zeq_skip_string();
            break;
        case JsonToken::Number:
            return read_number_text();
        case JsonToken::True:
        case JsonToken::False:
        case JsonToken::Null:  // also one that an array has left out
            // The text comes from the table, not the input, since a null that was left out has no
            // octets there.
            return text_of(token());
        case JsonToken::Invalid:
            fail(world_, Row::JsonError, "Unexpected token found");
        default:
            return {};
    }
    // Counting from the token's start brings back the opening bracket or quote that zeqJGetToken
    // consumed.
    return text_since(cursor_.tokenStart);
}

}  // namespace qorvun::json
