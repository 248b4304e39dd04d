/* What an application calls. Unless a comment says otherwise, a call returns 0 for success and one
 * of the codes that zeqDescribeReturnCode explains for anything else. */
#ifndef QORVUN_API_H
#define QORVUN_API_H

#include <stdarg.h>

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef void *(*GetMemoryHook)(ZeqGlobal *world, uint64_t size);
typedef void (*FreeMemoryHook)(ZeqGlobal *world, void *address);
typedef void *(*ReallocMemoryHook)(ZeqGlobal *world, void *address, uint64_t size);
typedef int (*PrintHook)(ZeqGlobal *world, const char *format, ...);
typedef int (*VprintHook)(ZeqGlobal *world, const char *format, va_list arguments);
typedef int (*UserFieldHook)(ZeqGlobal *world, void *a, void *b);

/* 0 is success; `outputLength` holds the room on entry and the octets written on return. */
typedef int (*CompressFunction)(ZeqGlobal *world, void *output, uint64_t *outputLength, const void *input,
                                uint64_t inputLength, void *info);
typedef int64_t (*CompSizeEstimator)(const void *input, uint64_t length, void *info);

/* ---- the world: start-up, shut-down ---------------------------------------------------------- */

/* Makes a second world that shares the tables of the first. */
ZEQ_API int zeqDupWorld(ZeqGlobal *source, ZeqGlobal *destination);

/* Size in octets that a world record must have. */
ZEQ_API uint64_t zeqGetZeqGlobalSize(void);

/* Does nothing and returns 0. */
ZEQ_API int zeqInitSync(void);

/* Does nothing. */
ZEQ_API void zeqTermSync(void);

/* Unloads a library loaded by zeqUOpenDynlib. */
ZEQ_API int zeqUCloseDynlib(void *handle);

/* Loads a shared library. */
ZEQ_API void *zeqUOpenDynlib(const char *library);

/* Like zeqinit, loading the control table from a shared library when none is given. */
ZEQ_API int zeqUinit(ZeqGlobal *world, ControlTable *table, const char *library);

/* Ends a world made by zeqUinit and unloads its shared library. */
ZEQ_API void zeqUterm(ZeqGlobal *world);

/* Makes a world ready for a control table. */
ZEQ_API int zeqinit(ZeqGlobal *world, ControlTable *table);

/* Ends a world and gives back what it holds. */
ZEQ_API void zeqterm(ZeqGlobal *world);

/* ---- encoding and decoding ------------------------------------------------------------------- */

/* Converts an encoding of other rules to JSON. */
ZEQ_API int zeqBinary2JSON(ZeqGlobal *world, int pdunum, uint32_t rules, DataBuffer *input,
                           DataBuffer *output);

/* Tells a user function which operation is running. */
ZEQ_API int zeqCallerIsDecoder(ZeqGlobal *world);

/* Compresses a complete encoding. */
ZEQ_API int zeqCompress(ZeqGlobal *world, DataBuffer *input, DataBuffer *output, int mode);

/* Decodes one encoding under the rules in force. */
ZEQ_API int zeqDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value);

/* Length that encoding a value would give. */
ZEQ_API uint64_t zeqDetermineEncodingLength(ZeqGlobal *world, int pdunum, void *value);

/* Total length of the BER message that starts a buffer. */
ZEQ_API uint64_t zeqDetermineMessageLength(ZeqGlobal *world, DataBuffer *input);

/* Unused bits at the end of the last PER encoding. */
ZEQ_API int zeqDetermineNumberOfPadBits(ZeqGlobal *world);

/* Encodes a value under the rules in force. */
ZEQ_API int zeqEncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output);

/* Octets of input that came before the current block. */
ZEQ_API uint64_t zeqGetByteOffset(ZeqGlobal *world);

/* Octets consumed by the last decoding. */
ZEQ_API uint64_t zeqGetBytesReadByDecoder(ZeqGlobal *world);

/* Encoding rules in force. */
ZEQ_API uint32_t zeqGetEncodingRules(ZeqGlobal *world);

/* Converts a JSON encoding to other rules. */
ZEQ_API int zeqJSON2Binary(ZeqGlobal *world, int pdunum, uint32_t rules, DataBuffer *input,
                           DataBuffer *output);

/* Chooses the encoding rules. */
ZEQ_API int zeqSetEncodingRules(ZeqGlobal *world, uint32_t rules);

/* Reads and passes the two length prefixes of a compressed encoding. */
ZEQ_API int zeqSkipCompressionPrefix(ZeqGlobal *world, DataBuffer *buffer, uint64_t *plainLength,
                                     uint64_t *compressedLength);

/* Passes leading pad octets. */
ZEQ_API int zeqSkipPadBytes(ZeqGlobal *world, DataBuffer *buffer, int pad);

/* Expands a compressed encoding. */
ZEQ_API int zeqUnCompress(ZeqGlobal *world, DataBuffer *input, DataBuffer *output, int mode);

/* ---- releasing what the library allocated ---------------------------------------------------- */

/* Releases an encoding that the library allocated. */
ZEQ_API void zeqFreeBuf(ZeqGlobal *world, void *buffer);

/* Releases a decoded value. */
ZEQ_API int zeqFreePDU(ZeqGlobal *world, int pdunum, void *value);

/* ---- messages and printing ------------------------------------------------------------------- */

/* Closes the trace file. */
ZEQ_API int zeqCloseTraceFile(ZeqGlobal *world);

/* Fixed text for a return code. */
ZEQ_API const char *zeqDescribeReturnCode(ZeqGlobal *world, int code);

/* Text of the last message. */
ZEQ_API char *zeqGetErrMsg(ZeqGlobal *world);

/* Reads the indentation of printed values. */
ZEQ_API uint32_t zeqGetPrintIndent(ZeqGlobal *world);

/* Reads the application's print function. */
ZEQ_API void zeqGetUserPrint(ZeqGlobal *world, FILE **stream, PrintHook *print);

/* Reads the application's va_list print function. */
ZEQ_API void zeqGetUserVprint(ZeqGlobal *world, FILE **stream, VprintHook *print);

/* Prints a value in ASN.1 value notation. */
ZEQ_API int zeqPrintPDU(ZeqGlobal *world, int pdunum, void *value);

/* Sends printing and tracing to a file. */
ZEQ_API int zeqOpenTraceFile(ZeqGlobal *world, const char *path);

/* Prints through the application's hooks or the trace stream. */
ZEQ_API int zeqPrint(ZeqGlobal *world, const char *format, ...);

/* Sets the indentation of printed values. */
ZEQ_API void zeqSetPrintIndent(ZeqGlobal *world, uint32_t indent);

/* Installs the application's print function. */
ZEQ_API void zeqSetUserPrint(ZeqGlobal *world, FILE *stream, PrintHook print);

/* Installs the application's va_list print function. */
ZEQ_API void zeqSetUserVprint(ZeqGlobal *world, FILE *stream, VprintHook print);

/* ---- flags, limits and other settings -------------------------------------------------------- */

/* Tells whether the deepest nesting is recorded. */
ZEQ_API int zeqGetCheckForMaxNesting(ZeqGlobal *world);

/* Reads the estimator of the compressed size. */
ZEQ_API int zeqGetCompSizeEstimator(ZeqGlobal *world, CompSizeEstimator *estimator);

/* Reads the compatibility flags. */
ZEQ_API uint64_t zeqGetCompatibilityFlags(ZeqGlobal *world);

/* Version of the compiler that made the control table. */
ZEQ_API int zeqGetCompilerVersion(ZeqGlobal *world);

/* Reads the compression functions. */
ZEQ_API int zeqGetCompressDecompressFunctions(ZeqGlobal *world, CompressFunction *compress,
                                              CompressFunction *decompress);

/* Reads the word handed to the compression functions. */
ZEQ_API int zeqGetCompressDecompressInfo(ZeqGlobal *world, void **info);

/* Reads the nesting limit of constructed strings. */
ZEQ_API uint32_t zeqGetConstructedNestingLimit(ZeqGlobal *world);

/* Reads the debug flags. */
ZEQ_API uint64_t zeqGetDebugFlags(ZeqGlobal *world);

/* Reads the decoding flags. */
ZEQ_API uint64_t zeqGetDecodingFlags(ZeqGlobal *world);

/* Reads the size set or left by the last decoding. */
ZEQ_API uint64_t zeqGetDecodingLength(ZeqGlobal *world);

/* Reads the encoding flags. */
ZEQ_API uint64_t zeqGetEncodingFlags(ZeqGlobal *world);

/* Encoding and decoding flags ORed together. */
ZEQ_API uint64_t zeqGetFlags(ZeqGlobal *world);

/* Reads the formatter's buffer size. */
ZEQ_API uint64_t zeqGetFormatterBufferSize(ZeqGlobal *world);

/* Reads the internal flags. */
ZEQ_API uint64_t zeqGetInternalFlags(ZeqGlobal *world);

/* Reads the JSON options. */
ZEQ_API uint64_t zeqGetJsonFlags(ZeqGlobal *world);

/* Reads the JSON indentation step. */
ZEQ_API int zeqGetJsonIndentSize(ZeqGlobal *world);

/* Deepest nesting met. */
ZEQ_API uint32_t zeqGetMaxNesting(ZeqGlobal *world);

/* Reads the preset decoding flags. */
ZEQ_API uint16_t zeqGetPresetDecFlags(ZeqGlobal *world);

/* Version that the compatibility flags stand for. */
ZEQ_API int zeqGetRuntimeVersion(ZeqGlobal *world);

/* Reads the nesting limit of structured values. */
ZEQ_API uint32_t zeqGetSeqSetNestingLimit(ZeqGlobal *world);

/* Reads copier and comparer of the user field of open types. */
ZEQ_API void zeqGetUserFieldCpyCmp(ZeqGlobal *world, UserFieldHook *copy, UserFieldHook *compare);

/* Switches recording of the deepest nesting. */
ZEQ_API int zeqSetCheckForMaxNesting(ZeqGlobal *world, int on);

/* Installs the estimator of the compressed size. */
ZEQ_API int zeqSetCompSizeEstimator(ZeqGlobal *world, CompSizeEstimator estimator);

/* Sets the compatibility flags. */
ZEQ_API int zeqSetCompatibilityFlags(ZeqGlobal *world, uint64_t flags);

/* Installs compression functions. */
ZEQ_API int zeqSetCompressDecompressFunctions(ZeqGlobal *world, CompressFunction compress,
                                              CompressFunction decompress);

/* Sets the word handed to the compression functions. */
ZEQ_API int zeqSetCompressDecompressInfo(ZeqGlobal *world, void *info);

/* Limits the nesting of constructed strings. */
ZEQ_API int zeqSetConstructedNestingLimit(ZeqGlobal *world, uint32_t limit);

/* Switches debug output of encode and decode calls: ZEQ_DEBUG_... */
ZEQ_API int zeqSetDebugFlags(ZeqGlobal *world, uint64_t flags);

/* Sets the decoding flags. */
ZEQ_API int zeqSetDecodingFlags(ZeqGlobal *world, uint64_t flags);

/* Sets the size of the caller's value buffer or memory limit. */
ZEQ_API int zeqSetDecodingLength(ZeqGlobal *world, uint64_t length);

/* Sets the encoding flags. */
ZEQ_API int zeqSetEncodingFlags(ZeqGlobal *world, uint64_t flags);

/* Sets encoding and decoding flags together. */
ZEQ_API int zeqSetFlags(ZeqGlobal *world, uint64_t flags);

/* Sets the formatter's buffer size. */
ZEQ_API int zeqSetFormatterBufferSize(ZeqGlobal *world, uint64_t size);

/* Sets the internal flags. */
ZEQ_API int zeqSetInternalFlags(ZeqGlobal *world, uint64_t flags);

/* Sets the JSON options. */
ZEQ_API int zeqSetJsonFlags(ZeqGlobal *world, uint64_t flags);

/* Sets the JSON indentation step. */
ZEQ_API int zeqSetJsonIndentSize(ZeqGlobal *world, int size);

/* Sets the count of PER pad bits. */
ZEQ_API void zeqSetPaddingBits(ZeqGlobal *world, int count);

/* Sets the preset decoding flags. */
ZEQ_API void zeqSetPresetDecFlags(ZeqGlobal *world, uint16_t flags);

/* Sets the compatibility flags of an earlier version. */
ZEQ_API int zeqSetRuntimeVersion(ZeqGlobal *world, int version);

/* Limits the nesting of structured values. */
ZEQ_API int zeqSetSeqSetNestingLimit(ZeqGlobal *world, uint32_t limit);

/* Installs copier and comparer of the user field of open types. */
ZEQ_API void zeqSetUserFieldCpyCmp(ZeqGlobal *world, UserFieldHook copy, UserFieldHook compare);

/* Sets the document type named in XML documents. */
ZEQ_API int zeqSetXmlDTD(ZeqGlobal *world, const char *name, const char *uri, uint16_t kind);

/* Sets the stylesheet named in XML documents. */
ZEQ_API int zeqSetXmlStylesheet(ZeqGlobal *world, const char *href);

/* ---- memory ---------------------------------------------------------------------------------- */

/* Allocates work memory for user encoding functions. */
ZEQ_API void *ZeqSafeWorkMalloc(ZeqGlobal *world, void *request);

/* As zeqFreeMemory, with memory faults trapped. */
ZEQ_API void _zeqFreeMemory(ZeqGlobal *world, void *address);

/* As zeqGetInitializedMemory, with memory faults trapped. */
ZEQ_API void *_zeqGetInitializedMemory(ZeqGlobal *world, uint64_t size);

/* As zeqGetMemory, with memory faults trapped. */
ZEQ_API void *_zeqGetMemory(ZeqGlobal *world, uint64_t size);

/* Adds a block to a stack memory. */
ZEQ_API void *zeqAddNewStackBlockN(ZeqGlobal *world, StackMemory *stack, uint64_t size);

/* Empties a memory pool and keeps its blocks. */
ZEQ_API int zeqCleanMemoryHandle(ZeqGlobal *world, MemoryHandle *handle);

/* Makes a memory pool and activates it. */
ZEQ_API MemoryHandle *zeqCreateMemoryHandle(ZeqGlobal *world, uint32_t minBlockSize);

/* Releases a memory pool. */
ZEQ_API int zeqDeleteMemoryHandle(ZeqGlobal *world, MemoryHandle *handle);

/* Releases through the world's memory hooks. */
ZEQ_API void zeqFree(ZeqGlobal *world, void *address);

/* Releases memory from zeqGetMemory. */
ZEQ_API void zeqFreeMemory(ZeqGlobal *world, void *address);

/* Releases all added blocks of a stack memory. */
ZEQ_API void zeqFreeStack(ZeqGlobal *world, StackMemory *stack);

/* Pops a stack memory back to a mark. */
ZEQ_API void zeqFreeStackBlocks(ZeqGlobal *world, StackMemory *stack, void *mark);

/* The active memory pool. */
ZEQ_API MemoryHandle *zeqGetActiveMemoryHandle(ZeqGlobal *world);

/* Allocates zero-filled memory. */
ZEQ_API void *zeqGetInitializedMemory(ZeqGlobal *world, uint64_t size);

/* Allocates memory for the application. */
ZEQ_API void *zeqGetMemory(ZeqGlobal *world, uint64_t size);

/* Counts, and prints on request, what a memory pool holds. */
ZEQ_API int zeqGetMemoryHandleStat(ZeqGlobal *world, MemoryHandle *handle, MemoryHandleStats *stats,
                                   int flags);

/* Reads the memory functions in use. */
ZEQ_API void zeqGetUserMallocFreeRealloc(ZeqGlobal *world, GetMemoryHook *allocate, FreeMemoryHook *release,
                                         ReallocMemoryHook *resize);

/* Starts a stack memory on a block of the caller's. */
ZEQ_API void *zeqInitStackMem(StackMemory *stack, void *block, uint64_t size);

/* Allocates through the world's memory hooks. */
ZEQ_API void *zeqMalloc(ZeqGlobal *world, uint64_t size);

/* Resizes through the world's memory hooks. */
ZEQ_API void *zeqRealloc(ZeqGlobal *world, void *address, uint64_t size);

/* Switches the world to a memory pool, or back. */
ZEQ_API int zeqSetActiveMemoryHandle(ZeqGlobal *world, MemoryHandle *handle);

/* Installs the application's memory functions. */
ZEQ_API void zeqSetUserMallocFreeRealloc(ZeqGlobal *world, GetMemoryHook allocate, FreeMemoryHook release,
                                         ReallocMemoryHook resize);

/* ---- types, DEFAULT values and information objects ------------------------------------------- */

/* Adds an object to an extensible set. */
ZEQ_API int zeqAddInfoObject(ZeqGlobal *world, int set, void *object);

/* Counts the characters of valid UTF-8 text, 0 when invalid. */
ZEQ_API uint64_t zeqCheckUTF8String(const uint8_t *octets, uint64_t length, int strict);

/* DEFAULT value of a component. */
ZEQ_API void *zeqGetDefaultValue(ZeqGlobal *world, int field);

/* Finds the n-th unknown extension kept in a value. */
ZEQ_API int zeqGetExtensionAddition(ZeqGlobal *world, void *value, int n, DataBuffer *output);

/* Object with a given UNIQUE value. */
ZEQ_API void *zeqGetInfoObject(ZeqGlobal *world, int set, void *key);

/* First object of an information object set. */
ZEQ_API InfoObjectNode *zeqGetInfoObjectSet(ZeqGlobal *world, int set);

/* Name record of a type. */
ZEQ_API NameRecord *zeqGetPDUName(ZeqGlobal *world, int type);

/* Removes an object from an extensible set. */
ZEQ_API int zeqRemoveInfoObject(ZeqGlobal *world, int set, void *object);

/* ---- services of other memory managers, answered with fixed codes ---------------------------- */

/* Not supported, returns 56. */
ZEQ_API int zeqCloseDecoderInputFile(ZeqGlobal *world);

/* Not supported, returns 59. */
ZEQ_API int zeqCloseEncoderOutputFile(ZeqGlobal *world);

/* No effect. */
ZEQ_API void zeqFreeObjectStack(void);

/* Not supported, returns 48. */
ZEQ_API int zeqGetBuffer(ZeqGlobal *world, void **buffer);

/* No effect, returns 0. */
ZEQ_API uint64_t zeqGetMinFileSize(ZeqGlobal *world);

/* No marked memory objects, returns 0. */
ZEQ_API void *zeqGetObj(ZeqGlobal *world, void *object);

/* No marked memory objects, returns 0. */
ZEQ_API void *zeqMarkObj(ZeqGlobal *world, int kind, void *address);

/* Not supported, returns 57. */
ZEQ_API int zeqOpenDecoderInputFile(ZeqGlobal *world, const char *path);

/* Not supported, returns 60. */
ZEQ_API int zeqOpenEncoderOutputFile(ZeqGlobal *world, const char *path);

/* Not supported, returns 47. */
ZEQ_API int zeqSetBuffer(ZeqGlobal *world, void *buffer);

/* No effect, returns 0. */
ZEQ_API int zeqSetMinFileSize(ZeqGlobal *world, uint64_t size);

/* Not supported, returns 25. */
ZEQ_API int zeqSetTemporaryBuffer(ZeqGlobal *world, void *buffer);

/* No effect. */
ZEQ_API void zeqSetTimeout(ZeqGlobal *world, int seconds);

/* Not supported, returns 25. */
ZEQ_API int zeqSetUserStack(void *stack);

/* No marked memory objects, returns 0. */
ZEQ_API int zeqTestObj(ZeqGlobal *world, void *object);

/* No marked memory objects, returns 0. */
ZEQ_API int zeqUnmarkObj(ZeqGlobal *world, void *object);

#ifdef __cplusplus
}
#endif

#endif
