// PER as generated code links it: with REAL and every form of TIME.
#pragma once

#include <iterator>
#include <numeric>

#include "qorvun/per.h"

namespace qorvun::test {

inline void link_per(ZeqGlobal* world) {
    zeqLinkPer(world);
    zeqLinkPerReal(world);
#define DECODER(form) _zeq_dpt_##form,
#define ENCODER(form) _zeq_ept_##form,
    PerTimeHandler* const decoders[] = {_zeq_dpt_mixed, ZEQ_PER_TIME_FORMS(DECODER)};
    PerTimeHandler* const encoders[] = {_zeq_ept_mixed, ZEQ_PER_TIME_FORMS(ENCODER)};
#undef DECODER
#undef ENCODER
    uint32_t kinds[std::size(decoders)];
    std::iota(std::begin(kinds), std::end(kinds), 0u);
    zeqLink_DPerTime(world, std::size(kinds), kinds, decoders);
    zeqLink_EPerTime(world, std::size(kinds), kinds, encoders);
}

}  // namespace qorvun::test
