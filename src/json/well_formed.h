// Texts that a value holds ready-made may be anything: octets of another rule, or what the lenient reader has
// kept. So they are held to the grammar of RFC 8259 before they become a part of an encoding.
#pragma once

#include <string_view>

#include "core/world.h"

namespace qorvun::json {

enum class JsonPiece : bool { Value, Member };

// Exactly one such piece in well-formed UTF-8, with any white space around it.
bool is_well_formed(World& world, std::string_view text, JsonPiece piece);

// Moves the text past a number (RFC 8259 6). Decoders also take a full stop without digits behind it.
enum class FractionDigits : bool { Optional, Required };
bool take_json_number(std::string_view& text, FractionDigits digits);

}  // namespace qorvun::json
