// OER and C-OER as generated code links them.
#pragma once

#include "qorvun/oer.h"
#include "support/codec_trials.h"

namespace qorvun::test {

// Every handler, of kinds and of time kinds.
void link_oer(ZeqGlobal* world);
Link link_oer_with(OerDecodeHandler* skipper);  // for the elements that a list has no room for

Codec oer_codec(uint32_t rules = ZEQ_OER);

}  // namespace qorvun::test
