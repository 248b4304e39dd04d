// What encoder and decoder must know of a type to code its usual values without a second look. It is worked
// out when the first value of the type comes, and the world keeps it.
#pragma once

#include "core/plans.h"

namespace qorvun {

struct TypeDigest {
    enum class Form : uint8_t {
        Unknown,  // not worked out yet
        Other,    // each value needs a closer look
        Record,   // a SEQUENCE or SET whose components go out as they lie
        Array,    // the same of elements
        Integer,
        Unsigned,
        Boolean,
        Null,
        Octets,  // a count and an address
        OctetsInPlace,
        Terminated,  // a text that ends with NUL
    };

    Form form = Form::Unknown;
    bool behindPointer = false;
    bool isUtf8 : 1 = false;
    bool isFlat : 1 = false;      // a record of mandatory numbers and strings
    uint8_t fieldWidth = 0;       // of the number, or of the count
    uint8_t identifier = 0;       // the innermost one
    uint8_t outerIdentifier = 0;  // around it; 0: none
    uint8_t dataOffset = 0;
    uint8_t limit = 0;  // so many octets or characters are usual; of terminated texts, with the NUL
};

constexpr uint8_t kUsualLength = 100;

// What a call takes for usual; each manner has digests of its own, so that no value has to ask.
enum class DigestManner : uint8_t {
    AsStored,
    Sorting,     // DER
    Primitives,  // where constructed levels get indefinite lengths
    Nothing,     // with trace lines
};

class TypeDigests {
public:
    TypeDigests(World& world, DigestManner manner)
        : digests_(plans_of<TypeDigest>(world, static_cast<unsigned>(manner))), manner_(manner) {}

    // Perhaps not known yet.
    const TypeDigest& operator[](unsigned type) const { return digests_[type]; }

    const TypeDigest& known(const Schema& schema, unsigned type) {
        if (digests_[type].form == TypeDigest::Form::Unknown) [[unlikely]]
            work_out(schema, type);
        return digests_[type];
    }

private:
    void work_out(const Schema& schema, unsigned type);

    TypeDigest* digests_;
    DigestManner manner_;
};

}  // namespace qorvun
