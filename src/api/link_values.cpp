// What generated code calls when its types need the value services.
#include "qorvun/link.h"
#include "qorvun/values.h"
#include "qorvun/variables.h"
#include "values/compare.h"

void zeqLinkCmpValue(ZeqGlobal*) {
    zeqCmpValueFp = zeqCmpValue;
    zeq_compare_themFp = qorvun::zeq_compare_them;
}

// The copier of the E-XER decoder is there without being linked.
void zeqLinkCpyValue(ZeqGlobal*) {}
