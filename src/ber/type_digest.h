// What the encoder must know of a type to write its usual values without a second look. It is worked out when
// the first value of the type comes, and the world keeps it.
#pragma once

#include "model/type.h"

namespace qorvun {

struct TypeDigest {
    enum class Form : uint8_t {
        Unknown,  // not worked out yet
        Other,    // each value needs a closer look
        Sequence,
        Set,
        Integer,
        Boolean,
        Null,
        Octets,  // a count and an address
        OctetsInPlace,
        Terminated,  // a text that ends with NUL
    };

    Form form = Form::Unknown;
    bool behindPointer = false;
    bool isUtf8 = false;
    uint8_t fieldWidth = 0;       // of the number, or of the count
    uint8_t identifier = 0;       // the innermost one
    uint8_t outerIdentifier = 0;  // around it; 0: none
    uint16_t dataOffset = 0;
    uint16_t limit = 0;  // so many octets or characters are usual; of terminated texts, with the NUL
};

constexpr uint16_t kUsualLength = 100;

TypeDigest digest_of(const TypeRef& type);

}  // namespace qorvun
