/* The older way to encode and decode. It follows the rules in force, which are BER unless the world has been
 * given others, and leaves `table` in the world. qorvun.h leaves it out, since a program may well have
 * functions of these names itself. */
#ifndef QORVUN_OLDER_CALLS_H
#define QORVUN_OLDER_CALLS_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Older form of decoding, world optional. `message` has room for 512 characters, or is NULL. */
ZEQ_API int decode(ZeqGlobal *world, int *pdunum, void **input, uint64_t *inputLength, void **value,
                   uint64_t *valueLength, ControlTable *table, uint32_t flags, char *message);

/* Older form of encoding, world optional. `message` has room for 512 characters, or is NULL. */
ZEQ_API int encode(ZeqGlobal *world, int pdunum, void *value, uint64_t *length, void **buffer,
                   ControlTable *table, uint32_t flags, char *message);

#ifdef __cplusplus
}
#endif

#endif
