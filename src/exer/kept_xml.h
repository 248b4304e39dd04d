// Elements and attributes that a value keeps as text. An element is taken out of its document, so its first
// tag is put together anew, with the declarations that it had from the elements around it.
#pragma once

#include "exer/decoder.h"

namespace qorvun::exer {

enum class KeptAs : uint8_t {
    Wildcard,  // with every binding in scope
    Verbatim,  // as it is written
    Encoding,  // with its own bindings and those that it may need
};

// From the element's tag, which is the item, to the end of its content; it is still to be closed. The text
// lies in scratch.
std::string_view take_kept_element(Decoder& decoder, KeptAs as);

// In the AnyAttributeFormat (X.693 18.2.6): uri name="value". The text lies in scratch.
std::string_view kept_attribute(Decoder& decoder, const ExdAttribute& attribute);

// Into a string of any stored form; such a text is never cut.
void store_kept(ExdFrame& frame, std::string_view text);

}  // namespace qorvun::exer
