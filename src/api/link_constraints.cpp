// What generated code calls when its specification has constraints.
#include "constraints/real_check.h"
#include "core/world.h"
#include "qorvun/constraints.h"

using namespace qorvun;

void zeqLinkConstraintReal(ZeqGlobal* record) {
    world_of(record)->checkFloatValueFn = checkFloatValue;
}
