// What encoder and decoder must know of a type to code its usual values without a second look. It is worked
// out when the first value of the type comes, and the world keeps it.
#pragma once

#include "core/plans.h"

namespace qorvun::ber {

struct Plan {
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

// What a call takes for usual; each manner has plans of its own, so that no value has to ask.
enum class Manner : uint8_t {
    AsStored,
    Sorting,     // DER
    Primitives,  // where constructed levels get indefinite lengths
    Nothing,     // with trace lines
};

class Plans {
public:
    Plans(World& world, Manner manner)
        : plans_(plans_of<Plan>(world, static_cast<unsigned>(manner))), manner_(manner) {}

    // Perhaps not known yet.
    const Plan& operator[](unsigned type) const { return plans_[type]; }

    const Plan& known(const Schema& schema, unsigned type) {
        if (plans_[type].form == Plan::Form::Unknown) [[unlikely]]
            work_out(schema, type);
        return plans_[type];
    }

private:
    void work_out(const Schema& schema, unsigned type);

    Plan* plans_;
    Manner manner_;
};

}  // namespace qorvun::ber
