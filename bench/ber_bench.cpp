// BER with definite lengths, and DER.
#include "measure.h"
#include "qorvun/link.h"

namespace qorvun::test {
namespace {

const Codec kBer{.links = {zeqLinkBer},
                 .prepare = [](TestWorld& world) { world->encodingFlags |= DEFINITE; }};
const Codec kDer{.links = {zeqLinkBer, zeqLinkDer, zeqLinkCmpValue}, .rules = ZEQ_DER};

const bool kAdded = add_benchmarks("ber", kBer) && add_benchmarks("der", kDer);

}  // namespace
}  // namespace qorvun::test
