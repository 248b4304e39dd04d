// What generated code calls when its specification has constraints.
#include "constraints/checker.h"
#include "constraints/pattern.h"
#include "constraints/real_check.h"
#include "core/process_wide.h"
#include "core/start_up.h"
#include "qorvun/constraints.h"
#include "qorvun/link.h"

using namespace qorvun;

void zeqLinkConstraintVelmarAware8(ZeqGlobal* record) {
    set_process_wide(zeqConstrainFp, zeqConstrain);
    world_to_link(record)->constrainFunction = [](World& world, const ValueRef& value) {
        Checker(world, {.partial = true}).checkAll(value);
    };
}

void zeqLinkUserConstraintVelmarAware8(ZeqGlobal* record) {
    set_process_wide(zeqConstrainFp, zeqUserConstrain);
    world_to_link(record)->constrainFunction = [](World& world, const ValueRef& value) {
        Checker(world, {.userOnly = true, .partial = true}).checkAll(value);
    };
}

void zeqLinkConstraint(ZeqGlobal* record) {
    zeqLinkConstraintVelmarAware8(record);
    zeqLinkCmpValue(record);
}

void zeqLinkUserConstraint(ZeqGlobal* record) {
    zeqLinkUserConstraintVelmarAware8(record);
    zeqLinkCmpValue(record);
}

void zeqLinkPatternConstraint(ZeqGlobal* record) {
    world_to_link(record)->patternMatcher = zeq_re_match_rt;
}

void zeqLinkConstraintReal(ZeqGlobal* record) {
    world_to_link(record)->checkFloatValueFn = checkFloatValue;
}
