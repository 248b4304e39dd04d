// XER, compact and indented, and CXER; all without a declaration.
#include "measure.h"
#include "support/xer_link.h"

namespace qorvun::test {
namespace {

Codec xer(uint32_t rules, uint32_t flags) {
    return {.links = {link_xer}, .rules = rules, .prepare = [flags](TestWorld& world) {
                world->encodingFlags |= _XML_DECLARATION | flags;
            }};
}

const bool kAdded = add_benchmarks("xer", xer(ZEQ_XER, COMPACT_XER_ENCODING)) &&
                    add_benchmarks("xer_indented", xer(ZEQ_XER, 0), personnel_record(Layout::Terminated)) &&
                    add_benchmarks("cxer", xer(ZEQ_CXER, 0), personnel_record(Layout::Terminated));

}  // namespace
}  // namespace qorvun::test
