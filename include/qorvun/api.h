/* What an application calls: start a world, encode, decode, release, and the settings that go with that.
 *
 * Unless a comment says otherwise, a function that returns an int gives ZEQ_SUCCESS or another ReturnCode,
 * and ZEQ_BAD_ARGUMENT for a NULL world. A getter gives the setting, which means nothing without a world. */
#ifndef QORVUN_API_H
#define QORVUN_API_H

#include <stdarg.h>

#include "qorvun/records.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- the world --------------------------------------------------------------------------------
 * A world holds the settings and the results of calls. The application owns its record, which may be static
 * or lie on the stack. No lock guards a world: each thread needs a world of its own. Threads may start and
 * end theirs at any time.
 *
 * A call that the application makes from a handler, a hook or any other function of its own is a call of its
 * own: it begins as an outermost one does, with the rules and flags that the application has set, and only
 * the depth of nesting goes on counting. It leaves the call around it as it found it, that call's message
 * included; its results, and rules or flags that the function sets, hold until the function returns (those of
 * a SAX handler stay, and a memory hook must put back what it sets).
 *
 * Calls that work on values or parse XML round floats and doubles to the nearest, and no trap ends them,
 * whatever the program has set (fesetround, feenableexcept). The same holds in its functions that they call.
 * Afterwards its own settings are back. */

/* Overwrites the record, but for its `userPointer`, and links what the table's module was compiled for. The
 * table must outlive the world. A failure, such as ZEQ_NO_CONTROL_TABLE, ZEQ_INCOMPATIBLE_TABLE or
 * ZEQ_OUT_OF_MEMORY, leaves nothing to be ended. */
ZEQ_API int zeqinit(ZeqGlobal *world, ControlTable *table);

/* Values, encodings and memory pools that the application still holds stay valid, but can no longer be
 * released through this world. */
ZEQ_API void zeqterm(ZeqGlobal *world);

/* Starts `destination` with the table, links, memory functions and settings of `source`, for another thread.
 * Several threads may duplicate one source at once, while it runs no call. The decoding length isn't copied:
 * under RESTRAIN a duplicate has no limit until it is given one. It shares the object sets that its source
 * has changed (zeqAddInfoObject), so it ends, with zeqterm, before its source does. */
ZEQ_API int zeqDupWorld(ZeqGlobal *source, ZeqGlobal *destination);

/* ---- encoding and decoding --------------------------------------------------------------------
 * A PDU number is the constant that the compiler gave a type. A value is passed by its address; where the C
 * type is itself a pointer (a text, a linked list), that is the address of the pointer. The flags that steer
 * both calls are explained in qorvun/flags.h. When a call fails, zeqGetErrMsg tells why and where. */

/* One of EncodingRules. Rules that the module wasn't compiled for give ZEQ_RULES_NOT_LINKED, and are in force
 * all the same; ZEQ_UNKNOWN_RULES changes nothing. */
ZEQ_API int zeqSetEncodingRules(ZeqGlobal *world, uint32_t rules);
ZEQ_API uint32_t zeqGetEncodingRules(ZeqGlobal *world);

/* Checks the value's constraints, if the checker is linked, and encodes it; the value isn't written to.
 *
 * With `output->value` NULL the library allocates the encoding, which the caller releases with zeqFreeBuf. So
 * clear the record before it is used again. Otherwise `output` is the caller's buffer and its size, and
 * ZEQ_BUFFER_TOO_SMALL says that it wasn't enough. On return `output` is the encoding itself: with definite
 * lengths BER and DER leave it at the end of the buffer, unless FRONT_ALIGN is set. Texts don't end with NUL.
 * After a failure nothing is allocated, and the length is 0, unless the call was refused for its arguments or
 * rules. Under OER an encoding may be empty, and then gets no memory. The block of a long one may be larger than
 * the encoding: by a third at most, or by more when memory is short.
 *
 * What a value holds as an encoding (an open type, an ANY, a deferred component, a relayed extension) is sent
 * as it stands, even if it came under other rules. BER, DER and CER refuse it (0037E) unless it is one value
 * that a decoder finds in the same place; for the text rules see qorvun/xml.h. PER and OER can't tell. */
ZEQ_API int zeqEncode(ZeqGlobal *world, int pdunum, void *value, DataBuffer *output);

/* Decodes the encoding that `input` begins with, and checks the value's constraints.
 *
 * `*pdunum` names the type. It may be 0 when the table has one PDU only, and under BER, XER and E-XER when
 * the table tells PDUs by their outermost tag or element; it then receives the number.
 *
 * `*value` must be NULL before each call: then the library allocates the value, which the caller releases
 * with zeqFreePDU. Anything else is taken for a buffer and written into, even a value that was released. A
 * buffer has the size given to zeqSetDecodingLength, gets the whole value and must not go to zeqFreePDU;
 * `*value` moves up to a multiple of 8.
 *
 * A value needs its input no longer, unless a type in it has ZEQ_TYPE_REFERS_TO_INPUT. An absent component
 * may point to its DEFAULT in the control table: don't write there. Where E-XER counts or orders elements
 * (EMBED-VALUES, USE-ORDER) an absent one of the root is NULL. Under OER a string or array with a count that
 * has memory of its own, as a PDU or behind a pointer, gets room for what it holds and not for its bound: add
 * to a copy of it. Under PER an array of 16,384 elements or more may have room for twice as many.
 *
 * ZEQ_END_OF_INPUT: the message is cut off, and may be good once the rest has come; a text that breaks off
 * may also be called malformed. After any failure nothing is allocated. */
ZEQ_API int zeqDecode(ZeqGlobal *world, int *pdunum, DataBuffer *input, void **value);

/* Releases a value and all that it points to. Each piece must have come from the world's memory functions, as
 * those of zeqDecode and zeqCpyValue do. ZEQ_OUT_OF_RANGE for a wrong PDU number. Where types have
 * ZEQ_TYPE_REFERS_TO_INPUT, the rules and decoding flags in force tell what lies in the input: they must be
 * those under which the value was made. */
ZEQ_API int zeqFreePDU(ZeqGlobal *world, int pdunum, void *value);

/* Releases `output->value` of a call that allocated it; NULL is allowed. */
ZEQ_API void zeqFreeBuf(ZeqGlobal *world, void *buffer);

/* What went wrong in the last encoding or decoding, with the path to the component; empty after a success.
 * The text belongs to the world and lasts until its next call. */
ZEQ_API char *zeqGetErrMsg(ZeqGlobal *world);

/* A constant text about the code in general; what went wrong in an encoding or decoding, zeqGetErrMsg tells.
 * NULL for a number that is no code. The world may be NULL. */
ZEQ_API const char *zeqDescribeReturnCode(ZeqGlobal *world, int code);

/* Each call replaces the whole word: to add a flag, OR it to what the getter returns. zeqSetFlags sets both
 * words, zeqGetFlags gives their union. A setter adds and drops what other flags imply. */
ZEQ_API int zeqSetEncodingFlags(ZeqGlobal *world, uint64_t flags);
ZEQ_API uint64_t zeqGetEncodingFlags(ZeqGlobal *world);
ZEQ_API int zeqSetDecodingFlags(ZeqGlobal *world, uint64_t flags);
ZEQ_API uint64_t zeqGetDecodingFlags(ZeqGlobal *world);
ZEQ_API int zeqSetFlags(ZeqGlobal *world, uint64_t flags);
ZEQ_API uint64_t zeqGetFlags(ZeqGlobal *world);

/* PRESET_... */
ZEQ_API void zeqSetPresetDecFlags(ZeqGlobal *world, uint16_t flags);
ZEQ_API uint16_t zeqGetPresetDecFlags(ZeqGlobal *world);

/* Octets of input that the last decoding took: the next message begins there. */
ZEQ_API uint64_t zeqGetBytesReadByDecoder(ZeqGlobal *world);

/* The size of the caller's buffer for a decoded or copied value, or the limit under RESTRAIN. A decoding
 * leaves here what its value takes, so set a buffer's size before each call; a limit stays in force. */
ZEQ_API int zeqSetDecodingLength(ZeqGlobal *world, uint64_t length);
ZEQ_API uint64_t zeqGetDecodingLength(ZeqGlobal *world);

/* The octets that zeqEncode would write, under COMPRESS those of the plain encoding; 0 when it would fail. */
ZEQ_API uint64_t zeqDetermineEncodingLength(ZeqGlobal *world, int pdunum, void *value);

/* All octets that the BER message whose beginning is in `input` says it has; compare that with a limit of your
 * own. 0 when it doesn't tell: its length octets haven't all come, it has an indefinite length, or one that no
 * memory holds. Then try zeqDecode, and read on when that returns ZEQ_END_OF_INPUT. */
ZEQ_API uint64_t zeqDetermineMessageLength(ZeqGlobal *world, DataBuffer *input);

/* Bits that fill up the last octet of what the last call encoded or decoded under PER; 8 when the value took
 * none, and 0 under other rules. */
ZEQ_API int zeqDetermineNumberOfPadBits(ZeqGlobal *world);
ZEQ_API void zeqSetPaddingBits(ZeqGlobal *world, int count);

/* Moves `buffer` past the octets that equal `pad`; ZEQ_END_OF_INPUT when nothing else is left. */
ZEQ_API int zeqSkipPadBytes(ZeqGlobal *world, DataBuffer *buffer, int pad);

/* ---- limits on hostile input ------------------------------------------------------------------
 * Memory has no limit at first, and 200 KB of input can take 166 MB where a type holds its strings in place.
 * The decoding flag RESTRAIN keeps each value to what zeqSetDecodingLength allows: ZEQ_BUFFER_TOO_SMALL. What
 * a decoder needs while it works isn't counted: it may be as much again as the value and 30 times the input,
 * or 300 times and 32 MB more where an E-XER document has entities. So limit the input, too.
 *
 * Decoders recurse, so these limits protect the stack. 0 switches one off. With the limits as they are at
 * first, a call can take about 200 KB of it; a traced one takes the most. */

/* Levels of SET, SEQUENCE, CHOICE, SET OF, SEQUENCE OF and contained values, 64 at first:
 * ZEQ_VALUES_TOO_DEEP. */
ZEQ_API int zeqSetSeqSetNestingLimit(ZeqGlobal *world, uint32_t limit);
ZEQ_API uint32_t zeqGetSeqSetNestingLimit(ZeqGlobal *world);

/* Levels of constructed strings under BER, 10 at first: ZEQ_STRINGS_TOO_DEEP. */
ZEQ_API int zeqSetConstructedNestingLimit(ZeqGlobal *world, uint32_t limit);
ZEQ_API uint32_t zeqGetConstructedNestingLimit(ZeqGlobal *world);

/* To find a good limit on values: while this is on, the world notes the deepest level that it decodes. */
ZEQ_API int zeqSetCheckForMaxNesting(ZeqGlobal *world, int on);
ZEQ_API int zeqGetCheckForMaxNesting(ZeqGlobal *world);
ZEQ_API uint32_t zeqGetMaxNesting(ZeqGlobal *world);

/* ---- JSON and XML ----------------------------------------------------------------------------- */

/* JSON_... */
ZEQ_API int zeqSetJsonFlags(ZeqGlobal *world, uint64_t flags);
ZEQ_API uint64_t zeqGetJsonFlags(ZeqGlobal *world);

/* Blanks for each level, 2 once JSON is linked and 256 at most; a negative size asks for the compact form. */
ZEQ_API int zeqSetJsonIndentSize(ZeqGlobal *world, int size);
ZEQ_API int zeqGetJsonIndentSize(ZeqGlobal *world);

/* Decode and encode in one call. `rules` are those of the side that isn't JSON; `output` is as for
 * zeqEncode. */
ZEQ_API int zeqBinary2JSON(ZeqGlobal *world, int pdunum, uint32_t rules, DataBuffer *input,
                           DataBuffer *output);
ZEQ_API int zeqJSON2Binary(ZeqGlobal *world, int pdunum, uint32_t rules, DataBuffer *input,
                           DataBuffer *output);

/* What XML documents name in their prolog. The texts aren't copied. */
enum { ZEQ_DTD_NONE = 0, ZEQ_DTD_SYSTEM = 1, ZEQ_DTD_PUBLIC = 2 };
ZEQ_API int zeqSetXmlDTD(ZeqGlobal *world, const char *name, const char *uri, uint16_t kind);
ZEQ_API int zeqSetXmlStylesheet(ZeqGlobal *world, const char *href);

/* ---- printing and tracing ---------------------------------------------------------------------
 * All text of the library goes through zeqPrint: to the application's hook if there is one, else to the
 * world's stream, which is stdout at first. More ways to show values and encodings are in
 * qorvun/present.h. */

typedef int (*PrintHook)(ZeqGlobal *world, const char *format, ...);
typedef int (*VprintHook)(ZeqGlobal *world, const char *format, va_list arguments);

/* In ASN.1 value notation. What is wrong inside a value is shown, and is no failure. Strings are cut at
 * world->lineWidth characters, at first 35; 0 shows the whole. */
ZEQ_API int zeqPrintPDU(ZeqGlobal *world, int pdunum, void *value);

/* Like printf; returns the count of characters. */
ZEQ_API int zeqPrint(ZeqGlobal *world, const char *format, ...);

/* ZEQ_DEBUG_...: what every encoding and decoding prints from now on. */
ZEQ_API int zeqSetDebugFlags(ZeqGlobal *world, uint64_t flags);
ZEQ_API uint64_t zeqGetDebugFlags(ZeqGlobal *world);

/* A NULL stream keeps the one there is, a NULL hook removes it. Of the two hooks the one with a va_list wins;
 * the other gets eight numbers and eight doubles at most. */
ZEQ_API void zeqSetUserVprint(ZeqGlobal *world, FILE *stream, VprintHook print);
ZEQ_API void zeqGetUserVprint(ZeqGlobal *world, FILE **stream, VprintHook *print);
ZEQ_API void zeqSetUserPrint(ZeqGlobal *world, FILE *stream, PrintHook print);
ZEQ_API void zeqGetUserPrint(ZeqGlobal *world, FILE **stream, PrintHook *print);

/* Empties the file and makes it the world's stream, until it is closed here or by zeqterm. */
ZEQ_API int zeqOpenTraceFile(ZeqGlobal *world, const char *path);
ZEQ_API int zeqCloseTraceFile(ZeqGlobal *world);

/* ---- memory -----------------------------------------------------------------------------------
 * Values, encodings and texts that the library hands out come from the world's hooks, which call malloc and
 * free at first. Whatever is released goes to the hooks in force then, so change them only while nothing is
 * out. The functions that allocate and release need a world that isn't NULL. */

typedef void *(*GetMemoryHook)(ZeqGlobal *world, uint64_t size); /* aligned to 8; NULL: out of memory */
typedef void (*FreeMemoryHook)(ZeqGlobal *world, void *address);
typedef void *(*ReallocMemoryHook)(ZeqGlobal *world, void *address, uint64_t size);

ZEQ_API void zeqSetUserMallocFreeRealloc(ZeqGlobal *world, GetMemoryHook allocate, FreeMemoryHook release,
                                         ReallocMemoryHook resize);
ZEQ_API void zeqGetUserMallocFreeRealloc(ZeqGlobal *world, GetMemoryHook *allocate, FreeMemoryHook *release,
                                         ReallocMemoryHook *resize);

/* For the parts of a value that zeqFreePDU is to release. The second one clears the memory. */
ZEQ_API void *zeqGetMemory(ZeqGlobal *world, uint64_t size);
ZEQ_API void *zeqGetInitializedMemory(ZeqGlobal *world, uint64_t size);
ZEQ_API void zeqFreeMemory(ZeqGlobal *world, void *address);

/* The same, but a memory fault in a hook gives NULL, or is passed over. */
ZEQ_API void *_zeqGetMemory(ZeqGlobal *world, uint64_t size);
ZEQ_API void *_zeqGetInitializedMemory(ZeqGlobal *world, uint64_t size);
ZEQ_API void _zeqFreeMemory(ZeqGlobal *world, void *address);

/* The hooks themselves. zeqRealloc gives NULL unless the application has set a hook for it or a pool is
 * active. */
ZEQ_API void *zeqMalloc(ZeqGlobal *world, uint64_t size);
ZEQ_API void zeqFree(ZeqGlobal *world, void *address);
ZEQ_API void *zeqRealloc(ZeqGlobal *world, void *address, uint64_t size);

/* For user encoding functions, while they run: memory that goes with the call. `request` is two uint64_t, the
 * size and a word that is overwritten. */
ZEQ_API void *ZeqSafeWorkMalloc(ZeqGlobal *world, void *request);

/* ---- memory pools -----------------------------------------------------------------------------
 * While a pool is active it takes the place of the hooks; any that are set then wait until it ends. Values
 * can be released all at once, without zeqFreePDU; one that is released alone must be so while its own pool
 * is active. Nothing that the world keeps comes from a pool, nor does anything that zeqSAXParse needs, so its
 * handlers may switch, clean and delete pools. Any other call has its scratch in the active pool: a function
 * that it runs must leave that as it is. */

/* The new pool is active at once; NULL without memory. It grows by blocks of at least this size, which come
 * from the record's `mallocFn` and not from the hooks. */
ZEQ_API MemoryHandle *zeqCreateMemoryHandle(ZeqGlobal *world, uint32_t minBlockSize);

/* NULL brings the hooks back. */
ZEQ_API int zeqSetActiveMemoryHandle(ZeqGlobal *world, MemoryHandle *handle);
ZEQ_API MemoryHandle *zeqGetActiveMemoryHandle(ZeqGlobal *world);

/* Both end all that was allocated from the pool. The first keeps its blocks for further use. */
ZEQ_API int zeqCleanMemoryHandle(ZeqGlobal *world, MemoryHandle *handle);
ZEQ_API int zeqDeleteMemoryHandle(ZeqGlobal *world, MemoryHandle *handle);

/* `flags`: how closely to look, and perhaps ZEQ_POOL_NO_ADDRESSES. ZEQ_INTERNAL_ERROR for a damaged pool. */
enum {
    ZEQ_POOL_SIZE = 0,  /* blocks and total size only */
    ZEQ_POOL_USAGE = 1, /* all of the record */
    ZEQ_POOL_PRINT_USAGE = 2,
    ZEQ_POOL_PRINT_BLOCKS = 3,
    ZEQ_POOL_PRINT_PIECES = 4,
    ZEQ_POOL_NO_ADDRESSES = 0x20
};
ZEQ_API int zeqGetMemoryHandleStat(ZeqGlobal *world, MemoryHandle *handle, MemoryHandleStats *stats,
                                   int flags);

/* ---- stack memory -----------------------------------------------------------------------------
 * Room for the handlers of zeqSAXParse, which take it by moving `current` towards `end`. The blocks that are
 * added come from the hooks, never from a pool, and last until they are released here, or until zeqterm. They
 * are the world's: a stack is used with one world only. */

/* The first block is the caller's, aligned to 8 and with 24 octets for a header. Returns its end. */
ZEQ_API void *zeqInitStackMem(StackMemory *stack, void *block, uint64_t size);

/* Makes a block with room for `size` octets the top one; NULL without memory. */
ZEQ_API void *zeqAddNewStackBlockN(ZeqGlobal *world, StackMemory *stack, uint64_t size);

/* Goes back to `mark`, an earlier `current` that lies below the top block. */
ZEQ_API void zeqFreeStackBlocks(ZeqGlobal *world, StackMemory *stack, void *mark);

/* Goes back to the empty first block. */
ZEQ_API void zeqFreeStack(ZeqGlobal *world, StackMemory *stack);

/* ---- information objects and open types -------------------------------------------------------
 * Object sets are numbered from 1. An object is a value of the set's class. */

/* The first node of the set's list; NULL when there is none. Adding or removing may replace the list. */
ZEQ_API InfoObjectNode *zeqGetInfoObjectSet(ZeqGlobal *world, int set);

/* The object whose UNIQUE field equals the value at `key`, or NULL. */
ZEQ_API void *zeqGetInfoObject(ZeqGlobal *world, int set, void *key);

/* The object isn't copied: it must last until it is removed or the world ends, and is removed by its address.
 * ZEQ_SET_NOT_EXTENSIBLE, ZEQ_OBJECT_EXISTS (its key does), ZEQ_OBJECT_NOT_FOUND. An added object stands
 * first in the list.
 *
 * The first such call gives the world its own copy of all sets; the control table stays as it is. Duplicates
 * that are made from then on share that copy, and no lock guards it: each of these worlds sees what another
 * changes, so change a set only while none of the others is in use. */
ZEQ_API int zeqAddInfoObject(ZeqGlobal *world, int set, void *object);
ZEQ_API int zeqRemoveInfoObject(ZeqGlobal *world, int set, void *object);

/* Copier and comparer call these with two open types, for the word that an application keeps in them. A
 * result other than 0 ends the call with ZEQ_USER_FIELD_FAILED. */
typedef int (*UserFieldHook)(ZeqGlobal *world, void *a, void *b);
ZEQ_API void zeqSetUserFieldCpyCmp(ZeqGlobal *world, UserFieldHook copy, UserFieldHook compare);
ZEQ_API void zeqGetUserFieldCpyCmp(ZeqGlobal *world, UserFieldHook *copy, UserFieldHook *compare);

/* ---- compression ------------------------------------------------------------------------------
 * A compressed encoding is two lengths in base 128, the plain and the compressed one, and the compressed
 * octets. Under COMPRESS zeqEncode and zeqDecode see to it themselves. zeqLinkZlib installs functions that
 * use zlib. */

/* 0 is success, and failures are best negative; `outputLength` holds the room on entry and the octets written
 * on return. */
typedef int (*CompressFunction)(ZeqGlobal *world, void *output, uint64_t *outputLength, const void *input,
                                uint64_t inputLength, void *info);
/* The room that compressing this input needs. */
typedef int64_t (*CompSizeEstimator)(const void *input, uint64_t length, void *info);

/* `output` is as for zeqEncode; `mode` must be 0. */
ZEQ_API int zeqCompress(ZeqGlobal *world, DataBuffer *input, DataBuffer *output, int mode);
ZEQ_API int zeqUnCompress(ZeqGlobal *world, DataBuffer *input, DataBuffer *output, int mode);

/* Moves `buffer` past the two lengths. Either result may be NULL. */
ZEQ_API int zeqSkipCompressionPrefix(ZeqGlobal *world, DataBuffer *buffer, uint64_t *plainLength,
                                     uint64_t *compressedLength);

ZEQ_API int zeqSetCompressDecompressFunctions(ZeqGlobal *world, CompressFunction compress,
                                              CompressFunction decompress);
ZEQ_API int zeqGetCompressDecompressFunctions(ZeqGlobal *world, CompressFunction *compress,
                                              CompressFunction *decompress);
ZEQ_API int zeqSetCompSizeEstimator(ZeqGlobal *world, CompSizeEstimator estimator);
ZEQ_API int zeqGetCompSizeEstimator(ZeqGlobal *world, CompSizeEstimator *estimator);

/* The last argument of all three functions. */
ZEQ_API int zeqSetCompressDecompressInfo(ZeqGlobal *world, void *info);
ZEQ_API int zeqGetCompressDecompressInfo(ZeqGlobal *world, void **info);

/* ---- questions -------------------------------------------------------------------------------- */

/* For functions that the library calls: the RunningOperation. */
ZEQ_API int zeqCallerIsDecoder(ZeqGlobal *world);

/* The count of characters; 0 when the text is empty or no UTF-8. `strict` also refuses overlong forms,
 * surrogates, U+FFFE, U+FFFF and all beyond U+10FFFF. */
ZEQ_API uint64_t zeqCheckUTF8String(const uint8_t *octets, uint64_t length, int strict);

/* By index in the table's fields, which isn't checked; NULL without a DEFAULT. The value is the table's. */
ZEQ_API void *zeqGetDefaultValue(ZeqGlobal *world, int field);

/* By index in the table's types, not by PDU number; NULL without a name. */
ZEQ_API NameRecord *zeqGetPDUName(ZeqGlobal *world, int type);

/* Of the compiler that made the table; 0 when it didn't say. */
ZEQ_API int zeqGetCompilerVersion(ZeqGlobal *world);

/* sizeof(ZeqGlobal), for callers in other languages. */
ZEQ_API uint64_t zeqGetZeqGlobalSize(void);

/* ---- control tables in shared libraries ------------------------------------------------------- */

/* As zeqinit. Without a table, it loads the library and asks its function zeqGetHeader for one
 * (ZEQ_LIBRARY_NOT_LOADED). zeqUterm ends such a world and unloads the library. */
ZEQ_API int zeqUinit(ZeqGlobal *world, ControlTable *table, const char *library);
ZEQ_API void zeqUterm(ZeqGlobal *world);

/* dlopen and dlclose. */
ZEQ_API void *zeqUOpenDynlib(const char *library);
ZEQ_API int zeqUCloseDynlib(void *handle);

/* ---- peers that run earlier versions ---------------------------------------------------------- */

/* Behave as version 1 to 5 did where it strayed from a standard; 0 is the present one. The getter gives -2
 * when the compatibility flags are those of no version. */
ZEQ_API int zeqSetRuntimeVersion(ZeqGlobal *world, int version);
ZEQ_API int zeqGetRuntimeVersion(ZeqGlobal *world);

/* The single flags that a version stands for. */
ZEQ_API int zeqSetCompatibilityFlags(ZeqGlobal *world, uint64_t flags);
ZEQ_API uint64_t zeqGetCompatibilityFlags(ZeqGlobal *world);

/* Switches for generated code and tools. */
ZEQ_API int zeqSetInternalFlags(ZeqGlobal *world, uint64_t flags);
ZEQ_API uint64_t zeqGetInternalFlags(ZeqGlobal *world);

/* ---- for programs written for other editions --------------------------------------------------
 * This one works in memory alone: it has no files, sockets or marked objects. These calls change nothing. */

/* Each fails with its own code, such as ZEQ_INPUT_FILE_NOT_OPENED or ZEQ_NOT_SUPPORTED. */
ZEQ_API int zeqOpenDecoderInputFile(ZeqGlobal *world, const char *path);
ZEQ_API int zeqCloseDecoderInputFile(ZeqGlobal *world);
ZEQ_API int zeqOpenEncoderOutputFile(ZeqGlobal *world, const char *path);
ZEQ_API int zeqCloseEncoderOutputFile(ZeqGlobal *world);
ZEQ_API int zeqSetBuffer(ZeqGlobal *world, void *buffer);
ZEQ_API int zeqGetBuffer(ZeqGlobal *world, void **buffer);
ZEQ_API int zeqSetTemporaryBuffer(ZeqGlobal *world, void *buffer);
ZEQ_API int zeqSetUserStack(void *stack);
ZEQ_API int zeqGetExtensionAddition(ZeqGlobal *world, void *value, int n, DataBuffer *output);

/* These give 0 or NULL; zeqGetByteOffset gives a field of the record that the library never sets. */
ZEQ_API int zeqInitSync(void);
ZEQ_API void zeqTermSync(void);
ZEQ_API int zeqSetMinFileSize(ZeqGlobal *world, uint64_t size);
ZEQ_API uint64_t zeqGetMinFileSize(ZeqGlobal *world);
ZEQ_API uint64_t zeqGetByteOffset(ZeqGlobal *world);
ZEQ_API void zeqSetTimeout(ZeqGlobal *world, int seconds);
ZEQ_API void *zeqMarkObj(ZeqGlobal *world, int kind, void *address);
ZEQ_API int zeqUnmarkObj(ZeqGlobal *world, void *object);
ZEQ_API int zeqTestObj(ZeqGlobal *world, void *object);
ZEQ_API void *zeqGetObj(ZeqGlobal *world, void *object);
ZEQ_API void zeqFreeObjectStack(void);

/* Kept, and used by nothing. */
ZEQ_API void zeqSetPrintIndent(ZeqGlobal *world, uint32_t indent);
ZEQ_API uint32_t zeqGetPrintIndent(ZeqGlobal *world);
ZEQ_API int zeqSetFormatterBufferSize(ZeqGlobal *world, uint64_t size);
ZEQ_API uint64_t zeqGetFormatterBufferSize(ZeqGlobal *world);

#ifdef __cplusplus
}
#endif

#endif
