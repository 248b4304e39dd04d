// Whether a text may stand as a name or as a URI in an XML document.
#pragma once

#include <optional>
#include <string_view>

#include "core/errors/messages.h"

namespace qorvun {

// It is bound to the prefix "xml" everywhere (Namespaces in XML 1.0, 3).
inline constexpr std::string_view kXmlNamespace = "http://www.w3.org/XML/1998/namespace";

enum class NameForm : uint8_t {
    Qualified,  // QName: a local part, with or without a prefix
    NoColon,    // NCName: a prefix, a local part, the name of an entity
};

// The row that tells what is wrong with a name in UTF-8; none when it is right.
std::optional<Row> zeqEXDCheckName(std::string_view name, NameForm form = NameForm::Qualified);

// Whether the text can be a URI reference (RFC 2396); the empty one can.
bool zeqEXValidateAnyUri(std::string_view uri);

}  // namespace qorvun
