// The short way for the elements and attributes that most documents consist of: their names are copied as
// blocks into room that is reserved once, and a plain text needs neither a frame nor its handler.
#pragma once

#include "exer/encoder.h"
#include "xml/plain_text.h"

namespace qorvun::exer {

// Room for what is touched, not just for what is kept: put_usual_tag() copies the whole Qualifier
// and a whole block of the name even when both texts are shorter.
inline constexpr size_t kLongestUsualTag = sizeof "</>" + sizeof(Prefixes::Qualifier) + PartPlan::kBlock;

// Each copy has a fixed size, and the next piece overwrites the surplus of the one before. A name
// must therefore fit in PartPlan::kBlock and have that many readable bytes. With "<", a two-byte
// qualifier, the name "item" and ">", the result lies 1 + 2 + 4 + 1 = 8 bytes behind `at`.
template <size_t kBefore, size_t kBehind>
char* put_usual_tag(char* at, const char (&before)[kBefore], const Prefixes::Qualifier& qualifier,
                    std::string_view name, const char (&behind)[kBehind]) {
    const size_t qualifierSize = qualifier.size;
    memcpy(at, before, kBefore - 1);
    memcpy(at += kBefore - 1, &qualifier, sizeof qualifier);
    memcpy(at += qualifierSize, name.data(), PartPlan::kBlock);
    memcpy(at += name.size(), behind, kBehind - 1);
    return at + kBehind - 1;
}

[[gnu::always_inline]] inline void Encoder::encode_usual_element(ExerValueFrame& outer, const PartPlan& part,
                                                                 uint8_t* held) {
    // Both ways need the line break and the flag, so encode_with_handler() starts on a line
    // already begun.
    out_.new_line(outer.level + kXmlStep);
    outer.wroteElement = true;
    const Prefixes::Qualifier* const qualifier = prefixes_.qualifier(part.info->namespaceIndex, false);
    if (qualifier && may_copy_text(part)) {
        const std::string_view name = part.name;
        char* at =
            put_usual_tag(out_.room(2 * kLongestUsualTag + kLongestPlainText), "<", *qualifier, name, ">");
        // On null the start tag is dropped simply because wrote() has not been called, and the
        // handler begins the element anew.
        if ((at = copy_plain_text(*part.type, held, part.plainLimit, at)))
            return out_.wrote(put_usual_tag(at, "</", *qualifier, name, ">"));
    }
    encode_with_handler(outer, part, held, qualifier);
}

[[gnu::always_inline]] inline bool Encoder::write_plain_attribute(const PartPlan& part, const uint8_t* held) {
    const Prefixes::Qualifier* const qualifier = prefixes_.qualifier(part.info->namespaceIndex, true);
    if (!qualifier || !may_copy_text(part)) return false;
    char* at =
        put_usual_tag(out_.room(kLongestUsualTag + kLongestPlainText), " ", *qualifier, part.name, "=\"");
    if (!(at = copy_plain_text(*part.type, held, part.plainLimit, at))) return false;
    *at = '"';
    // kLongestUsualTag counts four bytes for "</>" with its terminator; the blank and the =" take
    // three, which leaves one for this closing quote.
    out_.wrote(at + 1);
    return true;
}

}  // namespace qorvun::exer
