// What generated code links for XER and CXER: a handler for every kind that has one.
#pragma once

#include "qorvun/records.h"

namespace qorvun::test {

void link_xer(ZeqGlobal* world);

}  // namespace qorvun::test
