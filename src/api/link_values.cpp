// What generated code calls when its types need the value services.
#include "core/process_wide.h"
#include "qorvun/link.h"
#include "qorvun/values.h"
#include "qorvun/variables.h"
#include "values/compare.h"

using namespace qorvun;

void zeqLinkCmpValue(ZeqGlobal*) {
    set_process_wide(zeqCmpValueFp, zeqCmpValue);
    set_process_wide(zeq_compare_themFp, zeq_compare_them);
}

// The copier of the E-XER decoder is there without being linked.
void zeqLinkCpyValue(ZeqGlobal*) {}
