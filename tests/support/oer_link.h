// OER and C-OER as generated code links them.
#pragma once

#include "support/codec_trials.h"

namespace qorvun::test {

// Every handler, of kinds and of time kinds.
void link_oer(ZeqGlobal* world);
void link_oer_without_skipper(ZeqGlobal* world);

Codec oer_codec(uint32_t rules = ZEQ_OER);

}  // namespace qorvun::test
