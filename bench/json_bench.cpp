// JSON in both directions, in compact form and indented.
#include "measure.h"
#include "support/json_link.h"

namespace qorvun::test {
namespace {

const bool kAdded = add_benchmarks("json", json_codec()) &&
                    add_benchmarks("json-indented", {.links = {link_json}, .rules = ZEQ_JSON},
                                   personnel_record(Layout::Terminated));

}  // namespace
}  // namespace qorvun::test
