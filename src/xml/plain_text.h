// Most values of a document are short texts that need neither a check nor an escape. Such a one is copied
// while it is looked at, and its encoder has no more to do than to put tags around it.
#pragma once

#include "xml/write_text.h"

namespace qorvun {

// Encoders reserve room for so many octets, and leave longer texts to their handlers.
inline constexpr size_t kLongestPlainText = 128;

// A text of up to so many octets, each of which stands for itself, is a value of this component or item
// whatever the flags say. 0: every text needs a closer look.
size_t plain_limit(const TypeRef& type);

// `held` is the value as its parent holds it, and `to` has room for `limit` octets. Returns the end of the
// copy; NULL when the text is empty, or turns out not to be plain.
[[gnu::always_inline]] inline char* copy_plain_text(const TypeRecord& type, const uint8_t* held, size_t limit,
                                                    char* to) {
    const uint8_t* text = behind_pointer(type) ? load<uint8_t*>(held) : held;
    if (!text) return nullptr;
    const auto kind = static_cast<Kind>(type.kind);
    if (kind != Kind::CharsTerminated) {
        const uint64_t count = zeq_get_uint(text, type.fieldWidth);
        text += type.dataOffset;
        if (kind == Kind::CharsPointer) text = load<uint8_t*>(text);
        if (count > limit || !text) return nullptr;
        limit = count;
    }
    size_t size = 0;
    for (uint8_t octet; size < limit && !kTextClasses[octet = text[size]]; ++size)
        to[size] = static_cast<char>(octet);
    const bool isWhole = kind == Kind::CharsTerminated ? text[size] == 0 : size == limit;
    return size && isWhole ? to + size : nullptr;
}

}  // namespace qorvun
