// While it lives, a floating-point fault ends the program. Numerical programs ask for that, and no message
// may bring them down.
#pragma once

#include <cfenv>

namespace qorvun::test {

class FloatingPointTraps {
public:
    FloatingPointTraps() { feenableexcept(FE_OVERFLOW | FE_DIVBYZERO | FE_INVALID); }
    ~FloatingPointTraps() { fedisableexcept(FE_ALL_EXCEPT); }
    FloatingPointTraps(const FloatingPointTraps&) = delete;
    FloatingPointTraps& operator=(const FloatingPointTraps&) = delete;
};

}  // namespace qorvun::test
