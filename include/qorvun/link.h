/* What the init routine of generated code calls: it links the rules and services that the application was
 * built with, and hands over the tables they need. No table is copied: each must outlive the world. The other
 * rules and the constraint checker have headers of their own. Where those list handlers with the kinds that
 * they serve, the numbers are those of TypeKind in qorvun/table.h. What is linked or handed over later counts
 * from the world's next call. */
#ifndef QORVUN_LINK_H
#define QORVUN_LINK_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The rules that the module was compiled for; without this call the table's flags tell. Bit k of the bitmap
 * is bit k % 8 of octet k / 8, and counts up to `bound`. Only the first call has an effect. */
enum {
    ZEQ_BUILT_FOR_BER = 1 << 0,
    ZEQ_BUILT_FOR_PER_ALIGNED = 1 << 1,
    ZEQ_BUILT_FOR_PER_UNALIGNED = 1 << 2,
    ZEQ_BUILT_FOR_DER = 1 << 3,
    ZEQ_BUILT_FOR_XER = 1 << 4,
    ZEQ_BUILT_FOR_CXER = 1 << 5,
    ZEQ_BUILT_FOR_XER_ROOT_NAMES = 1 << 6, /* XER may find a PDU by its root element */
    ZEQ_BUILT_FOR_CER = 1 << 7,
    ZEQ_BUILT_FOR_EXER = 1 << 8,
    ZEQ_BUILT_FOR_PER = 1 << 10,
    ZEQ_BUILT_FOR_OER = 1 << 12,
    ZEQ_BUILT_FOR_COER = 1 << 13,
    ZEQ_BUILT_FOR_JSON = 1 << 14,
    ZEQ_BUILT_FOR_CPER = 1 << 15,
    ZEQ_BUILT_FOR_CUPER = 1 << 16
};
ZEQ_API void zeqPrivateSetMoreFlags(ZeqGlobal *world, int bound, const uint8_t *bitmap);
ZEQ_API void zeqPrivateGetMoreFlags(ZeqGlobal *world, int *bound, uint8_t **bitmap);

/* Needed by tables that have lists with a header, or the first tags of components. */
ZEQ_API void zeqSetExtParms(ZeqGlobal *world, ExtParmsBlock *block);

/* Lets open types be resolved, and applications add objects. `flags` is the address of a uint16_t for each
 * object set, or NULL when none is extensible. */
enum { ZEQ_OBJECT_SET_EXTENSIBLE = 0x4 };
ZEQ_API void zeqInitObjectSetInfo(ZeqGlobal *world, uint8_t *flags);

/* Two names for one table: the functions that name records refer to by number. A call that runs meanwhile
 * goes on with the new ones. */
ZEQ_API void zeqInitUserFunctions(ZeqGlobal *world, UserFunctionTable *table);
ZEQ_API void zeqInitPrintFunctions(ZeqGlobal *world, UserFunctionTable *table);

/* The property settings of TIME types. */
ZEQ_API void zeqLinkPropertySettingsConstraint(ZeqGlobal *world, const TimePropertyTable *table);

/* Rules that leave out DEFAULT values need the comparer for those of structured types. It is linked for the
 * whole process. zeqCmpValue itself and the copier need no link. */
ZEQ_API void zeqLinkCmpValue(ZeqGlobal *world);
ZEQ_API void zeqLinkCpyValue(ZeqGlobal *world);

/* In a library that was built without zlib, COMPRESS then fails with message 0255S, "code -5". */
ZEQ_API void zeqLinkZlib(ZeqGlobal *world);

/* ---- BER, DER and CER ------------------------------------------------------------------------- */

/* DER and CER need the first one too. Until some world has linked the last, a REAL gives
 * ZEQ_REAL_NOT_LINKED. */
ZEQ_API void zeqLinkBer(ZeqGlobal *world);
ZEQ_API void zeqLinkDer(ZeqGlobal *world);
ZEQ_API void zeqLinkCer(ZeqGlobal *world);
ZEQ_API void zeqLinkBerReal(ZeqGlobal *world);

/* What zeqEncode and zeqDecode call under these rules, with the flags of the call. */
ZEQ_API int zeqBerEncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output, uint32_t flags);
ZEQ_API int zeqBerDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value, uint32_t flags);

/* Prints one line of a trace. */
ZEQ_API int zeqPrintBerValue(ZeqGlobal *world, TraceRecord *record);

#ifdef __cplusplus
}
#endif

#endif
