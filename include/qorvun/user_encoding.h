/* Functions of the application that write the text of a value in place of the XER or JSON encoder.
 *
 * A type's name record says which entry of the UserFunctionTable encodes it. The function sets `length` to
 * the size it needs, calls `allocate` with the world and the result, and writes there; it may shorten
 * `length` afterwards. The text goes into the encoding as it is. A function that returns more than 0 ends the
 * call. */
#ifndef QORVUN_USER_ENCODING_H
#define QORVUN_USER_ENCODING_H

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* All zero when the function is called. */
typedef struct UserEncodingResult {
    uint64_t length;
    char *text; /* set by `allocate`, and the library's to release */
    int32_t code;
} UserEncodingResult;

/* Does not return when there is no memory. */
typedef void *(*UserEncodingAllocator)(ZeqGlobal *world, void *result);

typedef int (*UserEncodingFunction)(ZeqGlobal *world, void *value, UserEncodingResult *result,
                                    UserEncodingAllocator allocate);

/* For a type whose text depends on a value that was encoded before; NULL when there was none. */
typedef int (*UserEncodingFunctionWithReference)(ZeqGlobal *world, void *value, void *referenced,
                                                 UserEncodingResult *result, UserEncodingAllocator allocate);

#ifdef __cplusplus
}
#endif

#endif
