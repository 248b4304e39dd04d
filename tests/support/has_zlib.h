// The library can be built without zlib. Tests that need it are skipped then.
#pragma once

namespace qorvun::test {

#ifdef QORVUN_LACKS_ZLIB
constexpr bool kHasZlib = false;
#else
constexpr bool kHasZlib = true;
#endif

}  // namespace qorvun::test
