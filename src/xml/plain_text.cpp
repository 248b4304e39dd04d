/*
 * Gives the longest text that the encoder's quick copy may take for a type, or 0 where each text
 * needs the full handler.
 */
#include "xml/plain_text.h"

namespace qorvun {

size_t plain_limit(const TypeRef& type) {
    const bool hasSyntax = is_useful_time(type.record()) || is_iri(type.record());
    const Kind kind = type.kind();
    if (hasSyntax ||
        (kind != Kind::CharsTerminated && kind != Kind::CharsPointer && kind != Kind::CharsInline))
        return 0;
    return std::min(size_limit({type, nullptr, !behind_pointer(type.record())}, true),
                    utf8_limit(type.record()));
}

}  // namespace qorvun
