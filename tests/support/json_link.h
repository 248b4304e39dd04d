// JSON as generated code links it.
#pragma once

#include "qorvun/json.h"
#include "support/codec_trials.h"

namespace qorvun::test {

// Both directions with every handler; an ANY is the JSON text that it holds.
void link_json(ZeqGlobal* world);

// For the trials, in compact form.
Codec json_codec();

}  // namespace qorvun::test
