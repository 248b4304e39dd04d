// OER and C-OER in both directions.
#include "measure.h"
#include "support/oer_link.h"

namespace qorvun::test {
namespace {

const bool kAdded = add_benchmarks("oer", oer_codec(ZEQ_OER)) && add_benchmarks("coer", oer_codec(ZEQ_COER));

}  // namespace
}  // namespace qorvun::test
