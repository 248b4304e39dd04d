// One loop reads values of any depth: the brackets that are still to be closed lie in work memory.
#include "json/well_formed.h"

#include "codec/text_checks.h"
#include "json/plain_text.h"
#include "model/utf8.h"
#include "values/decimal_fields.h"
#include "values/octet_texts.h"

namespace qorvun::json {

namespace {

// Each moves the text past what it takes. After false the text is of no further use.

void skip_spaces(std::string_view& text) {
    while (!text.empty() && is_json_space(static_cast<uint8_t>(text[0]))) text.remove_prefix(1);
}

// The spaces are gone even when the mark is not there, so after a miss the caller can try another
// mark with a bare take().
bool take_punctuation(std::string_view& text, char mark) {
    skip_spaces(text);
    return take(text, mark);
}

bool take_escape(std::string_view& text) {
    if (take(text, 'u')) {
        uint8_t code[2];
        if (read_hex(text.substr(0, 4), code) < 4) return false;
        text.remove_prefix(4);
        return true;
    }
    return std::ranges::any_of(std::string_view("\"\\/bfnrt"),
                               [&](char letter) { return take(text, letter); });
}

// RFC 3629 4: unlike a UTF8String, a text may hold U+FFFE and U+FFFF.
bool take_beyond_ascii(std::string_view& text) {
    const auto [code, length] = getUTF8CharAsUINT32(as_octets(text));
    // Three octets reach no further than U+FFFF, so this picks out just the two codes that the
    // check below would refuse.
    const bool isNonCharacter = length == 3 && code >= 0xFFFE;
    if (!isNonCharacter && is_wrongUTF8char(static_cast<int>(length), as_octets(text).data())) return false;
    text.remove_prefix(length);
    return true;
}

// Behind its opening quote.
bool take_string(std::string_view& text) {
    for (;;) {
        const uint8_t* const start = as_octets(text).data();
        text.remove_prefix(static_cast<size_t>(end_of_plain(start, start + text.size()) - start));
        if (take(text, '"')) return true;
        if (!(take(text, '\\') ? take_escape(text) : take_beyond_ascii(text))) return false;
    }
}

bool take_scalar(std::string_view& text) {
    if (take(text, '"')) return take_string(text);
    for (const std::string_view literal : {"true", "false", "null"})
        if (text.starts_with(literal)) {
            text.remove_prefix(literal.size());
            return true;
        }
    // Whatever is left must be a number, so the "]" of "[1,]" fails here for want of a digit.
    return take_json_number(text, FractionDigits::Required);
}

bool take_name(std::string_view& text) {
    return take_punctuation(text, '"') && take_string(text) && take_punctuation(text, ':');
}

// The stack of closers stands in for recursion: {"a":[1]} pushes "}", takes the name, pushes "]",
// takes 1, then pops both and is done. What follows the value is left to the caller.
bool take_value(std::string_view& text, WorkVec<char>& closers) {
    for (;;) {
        const char closer = take_punctuation(text, '{') ? '}' : take(text, '[') ? ']' : 0;
        // An empty object or array is closed at once and never gets onto the stack; from there on
        // it is a finished value, like a scalar.
        if (closer && !take_punctuation(text, closer)) {
            closers.push_back(closer);
        } else {
            if (!closer && !take_scalar(text)) return false;
            while (!closers.empty() && take_punctuation(text, closers.back())) closers.pop_back();
            if (closers.empty()) return true;
            // The vain look for a closer has already skipped the spaces in front of the comma.
            if (!take(text, ',')) return false;
        }
        if (closers.back() == '}' && !take_name(text)) return false;
    }
}

}  // namespace

bool take_json_number(std::string_view& text, FractionDigits digits) {
    const auto take_digit_run = [&] {
        const size_t count = digit_run(text);
        text.remove_prefix(count);
        return count > 0;
    };
    take(text, '-');
    // A leading 0 stands alone: of "012" only the 0 is taken, and the "12" left over makes the
    // caller refuse the text.
    if (!take(text, '0') && !take_digit_run()) return false;
    if (take(text, '.') && !take_digit_run() && digits == FractionDigits::Required) return false;
    if (!take(text, 'e') && !take(text, 'E')) return true;
    if (!take(text, '+')) take(text, '-');
    return take_digit_run();
}

bool is_well_formed(World& world, std::string_view text, JsonPiece piece) {
    const WorkMark mark = world.work.mark;
    WorkVec<char> closers(world);
    const bool isGood = (piece == JsonPiece::Value || take_name(text)) && take_value(text, closers);
    release_work(world, mark);
    skip_spaces(text);
    // A value may end before the text does, as in "1 2", so success also needs an empty rest.
    return isGood && text.empty();
}

}  // namespace qorvun::json
