/* What the init routine of generated code calls: it links the rules and services that the
 * application was built with, and hands over the tables they need. */
#ifndef QORVUN_LINK_H
#define QORVUN_LINK_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Enables run-time information object sets. */
ZEQ_API void zeqInitObjectSetInfo(ZeqGlobal *world, uint8_t *flags);

/* Hands over the table of user functions. */
ZEQ_API void zeqInitPrintFunctions(ZeqGlobal *world, UserFunctionTable *table);

/* Hands over the table of user functions. */
ZEQ_API void zeqInitUserFunctions(ZeqGlobal *world, UserFunctionTable *table);

/* Links the BER coder. */
ZEQ_API void zeqLinkBer(ZeqGlobal *world);

/* Links REAL values for BER. */
ZEQ_API void zeqLinkBerReal(ZeqGlobal *world);

/* Enables CER. */
ZEQ_API void zeqLinkCer(ZeqGlobal *world);

/* Links the value comparer. */
ZEQ_API void zeqLinkCmpValue(ZeqGlobal *world);

/* Links the value copier for the E-XER decoder. */
ZEQ_API void zeqLinkCpyValue(ZeqGlobal *world);

/* Enables DER. */
ZEQ_API void zeqLinkDer(ZeqGlobal *world);

/* Hands over the property settings of TIME types; the table must outlive the world. */
ZEQ_API void zeqLinkPropertySettingsConstraint(ZeqGlobal *world, const TimePropertyTable *table);

/* Links zlib compression. */
ZEQ_API void zeqLinkZlib(ZeqGlobal *world);

/* Reads the bitmap of enabled rules. */
ZEQ_API void zeqPrivateGetMoreFlags(ZeqGlobal *world, int *bound, uint8_t **bitmap);

/* Replaces the bitmap of enabled rules. */
ZEQ_API void zeqPrivateSetMoreFlags(ZeqGlobal *world, int bound, const uint8_t *bitmap);

/* Hands over the extension parameters and the compiler version. */
ZEQ_API void zeqSetExtParms(ZeqGlobal *world, ExtParmsBlock *block);

/* ---- coders of the linked rules -------------------------------------------------------- */

/* Decodes BER, DER or CER. */
ZEQ_API int zeqBerDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value, uint32_t flags);

/* Encodes under BER, DER or CER. */
ZEQ_API int zeqBerEncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output, uint32_t flags);

/* Prints a BER trace line. */
ZEQ_API int zeqPrintBerValue(ZeqGlobal *world, TraceRecord *record);

#ifdef __cplusplus
}
#endif

#endif
