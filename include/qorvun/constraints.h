/* The constraint checker: whether a value is one that its type allows. */
#ifndef QORVUN_CONSTRAINTS_H
#define QORVUN_CONSTRAINTS_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Without it no REAL satisfies a single value or a range. The REAL link function of every rule calls it. */
ZEQ_API void zeqLinkConstraintReal(ZeqGlobal *world);

#ifdef __cplusplus
}
#endif

#endif
