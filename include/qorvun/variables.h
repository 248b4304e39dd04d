/* Process-wide variables of the library.
 *
 * An application may assign the first group before zeqinit, or define a variable of its own, which
 * then takes the place of the library's. The second group is written by the link functions, under a lock
 * and only when a value changes. An application that assigns any of them does so before its threads begin.
 */
#ifndef QORVUN_VARIABLES_H
#define QORVUN_VARIABLES_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- defaults that every new world copies ------------------------------------------------ */

ZEQ_API extern void *(*mallocp)(uint64_t size);
ZEQ_API extern void (*freep)(void *address);
ZEQ_API extern FILE *asn1out;
ZEQ_API extern int (*asn1prnt)(FILE *stream, const char *format, ...);
ZEQ_API extern int asn1chop;      /* width at which printed values are cut; 0 becomes 35 */
ZEQ_API extern uint64_t zeqblock; /* largest piece of memory to ask for; 0: no limit */
ZEQ_API extern void *zeqprefx;
ZEQ_API extern int zeqMemManagerID;
ZEQ_API extern const int zeqDefaultEncodingRules; /* tried first when several families are linked */
ZEQ_API extern const int zeqEncoderDecoderType;
ZEQ_API extern int _zeqSetGlobalUserVar;    /* 0: userPointer survives zeqinit */
ZEQ_API extern int zeqFreeOpenTypeEncoding; /* 0: zeqFreePDU leaves open types alone */

ZEQ_API extern const MessageEntry zeqErrMsgs[325];

/* ---- linked services --------------------------------------------------------------------- */

typedef struct ValueCursor ValueCursor;

ZEQ_API extern int (*zeqConstrainFp)(ZeqGlobal *world, int pdunum, void *value, ControlTable *table);
ZEQ_API extern int (*zeqCmpValueFp)(ZeqGlobal *world, int pdunum, void *a, void *b);
ZEQ_API extern int (*zeq_compare_themFp)(ZeqGlobal *world, const ValueCursor *a, const ValueCursor *b);
ZEQ_API extern void (*zeqBerEncRealFp)(void);
ZEQ_API extern void (*zeqBerDecRealFp)(void);
ZEQ_API extern void (*zeqPerEncRealFp)(ZeqGlobal *world, TypeRecord *type);
ZEQ_API extern void (*zeqPerDecRealFp)(ZeqGlobal *world, TypeRecord *type);
ZEQ_API extern void (*zeqPrintRealFp)(ZeqGlobal *world, TypeRecord *type, void *value);
ZEQ_API extern int (*zeqPrintBerValueFp)(ZeqGlobal *world, TraceRecord *record);
ZEQ_API extern int (*zeqPrintPerValueFp)(ZeqGlobal *world, TraceRecord *record);
ZEQ_API extern int (*zeqPrintXerValueFp)(ZeqGlobal *world, TraceRecord *record);
ZEQ_API extern int (*zeqPrintEXERValueFp)(ZeqGlobal *world, TraceRecord *record);
ZEQ_API extern int (*zeqPrintOerValueFp)(ZeqGlobal *world, TraceRecord *record);
ZEQ_API extern int (*zeqPrintJsonValueFp)(ZeqGlobal *world, TraceRecord *record);
/* Both decode one encoding as zeqDecode would, into memory of the library; `*length` becomes what is left. */
ZEQ_API extern int (*zeqBerDecodeOpenTypeFp)(ZeqGlobal *world, int *pdunum, uint8_t **address,
                                             uint64_t *length, void **value, uint32_t flags);
ZEQ_API extern int (*zeqPerDecodeOpenTypeFp)(ZeqGlobal *world, int *pdunum, uint64_t *address,
                                             uint64_t *length, void **value, uint32_t flags);

#ifdef __cplusplus
}
#endif

#endif
