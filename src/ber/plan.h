// What encoder and decoder must know of a type to code its usual values without a second look. It is worked
// out when the first value of the type comes, and the world keeps it.
#pragma once

#include "ber/tags.h"
#include "core/plans.h"

namespace qorvun::ber {

// Of the usual values of a type: what they are, and how they are stored.
enum class Form : uint8_t {
    Unknown,  // not worked out yet
    Other,    // each value needs a closer look
    Any,      // without a tag of its own, and for decoders only
    Choice,   // likewise
    Record,   // a SEQUENCE or SET; for encoders, one whose components go out as they lie
    Array,    // the same of elements
    Integer,
    Unsigned,
    Boolean,
    Null,
    Octets,  // a count and an address
    OctetsInPlace,
    Terminated,  // a text that ends with NUL
};

struct Plan {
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

// What decoders must know besides.
struct DecodePlan : Plan {
    uint8_t firstIdentifier = 0;   // 0: not all values have the same, or it has more than one octet
    bool hasRules = false;         // for its characters, which are looked at while constraints are checked
    bool endsWithCut = false;      // ends_with_cut()
    uint16_t plainComponents = 0;  // so many of them, from the first on, are in the root and no more
    const TypeRecord* type = nullptr;
    const uint8_t* alternatives = nullptr;  // of a CHOICE: alternatives_by_octet()
};

constexpr uint8_t kUsualLength = 100;

// What a call takes for usual; each manner has plans of its own, so that no value has to ask.
enum class Manner : uint8_t {
    AsStored,
    Sorting,     // DER
    Primitives,  // where constructed levels get indefinite lengths
    Decoding,
    Nothing,  // with trace lines
};

template <class AnyPlan>
class Plans {
public:
    Plans(World& world, Manner manner)
        : world_(world),
          plans_(plans_of<AnyPlan>(world, 2 * static_cast<unsigned>(manner) + counts_types(world))),
          manner_(manner) {}

    // Perhaps not known yet.
    const AnyPlan& operator[](unsigned type) const { return plans_[type]; }

    const AnyPlan& known(unsigned type) {
        if (plans_[type].form == Form::Unknown) [[unlikely]]
            work_out(type);
        return plans_[type];
    }

private:
    void work_out(unsigned type);

    World& world_;
    AnyPlan* plans_;
    Manner manner_;
};
template <>
void Plans<Plan>::work_out(unsigned type);
template <>
void Plans<DecodePlan>::work_out(unsigned type);

}  // namespace qorvun::ber
