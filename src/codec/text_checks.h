// What every rule demands of the characters of a string, and wide characters to and from UTF-8. The checks
// are called while a call checks constraints; that is for the rule to say.
#pragma once

#include <string_view>

#include "codec/value_slot.h"

namespace qorvun {

// The characters of a UTF-8 text; a malformed one ends the call. A compatibility flag admits what the first
// edition of UTF-8 allowed, but not under canonical rules.
uint64_t count_utf8(World& world, std::span<const uint8_t> text);
// The same without a check: the octets that begin a character.
uint64_t count_characters(std::span<const uint8_t> utf8);

// A UTF8String is well-formed and within utf8_limit(), an IRI is valid; other strings of one-octet characters
// pass. An encoder ends the call...
void check_text_to_encode(World& world, const TypeRef& type, std::span<const uint8_t> text,
                          Row tooLong = Row::SizeExceeded);
// ... and a decoder reports too many characters with the row of its choice. Returns their number.
uint64_t check_decoded_text(World& world, const TypeRef& type, std::span<const uint8_t> text,
                            Row tooLong = Row::SizeViolated);

// What an extensible type keeps of a text that has more than `limit` octets: of UTF-8 whole
// characters.
std::span<const uint8_t> cut_text(const TypeRecord& type, std::span<const uint8_t> text, uint64_t limit);

// Characters of one, two or four octets as UTF-8, in work memory. Surrogates, U+FFFE and U+FFFF end the call.
std::span<const uint8_t> wide_to_utf8(World& world, const StringView& characters);

// Stores the first `count` characters of a UTF-8 text in the `width` octets each at `place`. One that is too
// large for them is reported, a malformed one ends the call.
void utf8_to_wide(World& world, std::span<const uint8_t> text, uint64_t count, uint8_t* place,
                  unsigned width);

}  // namespace qorvun
