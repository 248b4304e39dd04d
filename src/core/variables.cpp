// The variables that an application may define itself. The public header declares some of them const; they
// are plain here, and this file doesn't include that header, so that no compiler folds the library's own
// values into its code.
#include <cstdint>
#include <cstdio>

#define ZEQ_API __attribute__((visibility("default")))

extern "C" {
ZEQ_API void* (*mallocp)(uint64_t size) = nullptr;
ZEQ_API void (*freep)(void* address) = nullptr;
ZEQ_API FILE* asn1out = nullptr;
ZEQ_API int (*asn1prnt)(FILE* stream, const char* format, ...) = nullptr;
ZEQ_API int asn1chop = 0;
ZEQ_API uint64_t zeqblock = 0;
ZEQ_API void* zeqprefx = nullptr;
ZEQ_API int zeqMemManagerID = 0;
ZEQ_API int zeqDefaultEncodingRules = 0;
ZEQ_API int zeqEncoderDecoderType = 0;
ZEQ_API int _zeqSetGlobalUserVar = 1;
ZEQ_API int zeqFreeOpenTypeEncoding = 1;
}
