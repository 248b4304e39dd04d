// The world: everything the library knows between zeqinit and zeqterm.
//
// An application sees a ZeqGlobal, its settings and results; the library's own state hangs on it as a World,
// whose head is the public RuntimeContext. All that belongs to the running call is one record, RunningCall,
// so that a call which the application makes meanwhile can set it aside (core/inner_call.h).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "core/compatibility.h"
#include "core/errors/errors.h"
#include "core/internal_flags.h"
#include "model/type.h"
#include "qorvun/api.h"
#include "qorvun/flags.h"

struct ExerNamespace;  // qorvun/exer.h
struct ExerRootInfo;
struct JsonInfoTable;

namespace qorvun {

struct ContextFrame;
struct ValueRef;
class KeyIndex;    // values/key_index.h
struct PlanShelf;  // core/plans.h

// Takes the text of a value that is being printed, in place of the application (present/print_to_buffer.cpp).
struct PrintTarget {
    VprintHook print;
};

// ---- memory (operations: core/memory/memory.h, codec/output.h)

// Scratch that lives at most as long as the call. Pieces are cut from chunks; the first chunk is part of the
// world.
struct WorkChunk {
    WorkChunk* older;
    uint8_t* end;
    FreeMemoryHook release;  // belongs to the hook that it came from, whichever is in force by now
};

struct WorkMark {
    WorkChunk* chunk = nullptr;  // the newest one; none: the world's own
    uint8_t* next = nullptr;
};

struct WorkMemory {
    WorkMark mark;
    uint8_t* end = nullptr;
    alignas(8) uint8_t own[2048];
};

// Scratch that can be given back alone; the rest goes with the call.
struct LoosePiece {
    LoosePiece* older;
    LoosePiece* newer;
    FreeMemoryHook release;
};

// What lives as long as the world keeps its control table. Small pieces are cut from the newest chunk.
struct LastingMemory {
    void* chunks = nullptr;  // each begins with the address of the one before it
    uint8_t* next = nullptr;
    size_t left = 0;
};

// Where the pieces of a decoded value come from.
struct DecodedRoom {
    uint64_t unchecked = 0;  // pieces up to this size need no look at what follows
    uint64_t limit = 0;      // of all pieces together; 0: none
    uint64_t used = 0;
    uint8_t* userNext = nullptr;  // pieces are cut from the caller's buffer; none: from the memory hooks
    uint64_t userSize = 0;
};

// The pieces of the value being decoded, recorded until the value is complete and belongs to the application.
struct DecodedPieces {
    static constexpr uint32_t kOwn = 64;

    void** pieces = own;  // or a larger array once that is full
    uint32_t count = 0;
    uint32_t capacity = kOwn;
    DecodedRoom room;
    void* own[kOwn];
    uint32_t manyBefore = 0;  // the count of the last one that outgrew `own`; 0: it failed
};

// ---- the running call

struct ApplicationCall;    // core/application_call.h
struct Follow;             // codec/element_sink.h
struct SpentPiece;         // core/memory/memory.h
struct ScopeInfo;          // codec/relations.cpp
struct ReferencedField;    // codec/relations.cpp
struct ReferencingRecord;  // codec/relations.cpp
struct ContainedString;    // codec/contained.cpp
struct TraceState;         // codec/trace.h
class NestedTrace;         // codec/trace.h
class XmlReader;           // xml/reader.h

// Where in its text a decoder has found an error. Without a line, the column is an octet's position.
struct TextPosition {
    uint32_t line = 0;
    uint32_t column = 0;
};

struct PositionSource {  // core/errors/positions.h
    TextPosition (*find)(void* reader) = nullptr;
    void* reader = nullptr;
};

// What a rule calls a type in the path of a message.
using TypeNamer = const char* (*)(const World&, const TypeRecord&);

// What a call was asked for; a nested call sets its own and puts the outer one's back.
struct CallMode {
    ErrorRoutine errorRoutine = zeqDenError;
    uint32_t callFlags = 0;
    uint32_t firstError = 0;   // code of the first row raised in the call
    bool isDecoder = false;    // messages begin with 'D'
    bool printErrors = false;  // print each message when it is raised
    bool tracing = false;
    bool relaxed = false;
    bool checking = false;       // the constraint checker runs inside a codec's call
    bool exactSizes = false;     // a decoded value gets no room beyond what it holds
    bool inApplication = false;  // a function of the application runs
    // These share an octet, since a larger record moves the world's scratch across its cache lines.
    bool nestedCall : 1 = false;   // codes a part of the value of an outer call
    bool avoidsPools : 1 = false;  // with its scratch: the application may end them while the call runs
    PositionSource positions = {};
    TypeNamer typeName = nullptr;            // none: as ASN.1 does
    ApplicationCall* application = nullptr;  // where that function jumps to when it gets no memory
    const ValueRef* value = nullptr;         // that is read; a memory fault has it read again (core/trap.cpp)
    const void* awaitedResult = nullptr;     // the call that is to fill this codes a part of the value
};

// What a call found, and puts back when it ends.
struct OpenCallState {
    OpenCallState* outer;  // of the call that it runs in
    uint32_t operation;    // apart from the number: one load of both would wait for their two stores
    const CallMode* mode;
    uint32_t pduNumber;
};

// What a call gathers while it runs; a failed part of it puts this back.
struct CallState {
    const ContextFrame* errorContext = nullptr;  // innermost
    uint32_t seqSetDepth = 0;
    Follow* follows = nullptr;          // addresses to correct when an array that is still growing moves
    uint64_t listCredit = kNone;        // octets of input on which no open list has taken memory yet
    SpentPiece* spentPieces = nullptr;  // of the decoded value, to be released once that is complete
    XmlReader* exerReader = nullptr;    // innermost

    // Decoding: whether values may refer to the input instead of copying it, and whether one did.
    bool inputIsTemporary = false;
    bool inputReferenced = false;

    // Open types and contained values; the lists begin with the newest record.
    ScopeInfo* currentScope = nullptr;
    ReferencedField* referencedFields = nullptr;  // of the current scope
    ReferencingRecord* referencings = nullptr;    // open types that wait for the end of the message
    ContainedString* containedStrings = nullptr;  // to be cleared after the constraint check

    DataBuffer nestedEncoding = {};  // a loose piece that holds the encoding of one contained value at a time
};

// What entities and trials have cost the XML readers of an outermost call, in octets. No rollback lowers it.
struct XmlWork {
    size_t spent = 0;
    size_t documentOctets = 0;  // which earn more
};

// Whose message the record holds.
enum class MessageOf : uint8_t { EarlierCall, ThisCall, InnerCall };

// One call of the application, with the nested calls that code the parts of its value. Between calls it is as
// good as new.
struct RunningCall {
    CallMode mode;
    CallState call;
    OpenCallState* openCalls = nullptr;  // innermost first
    LoosePiece* loosePieces = nullptr;   // newest first
    TraceState* trace = nullptr;
    const NestedTrace* nestedTrace = nullptr;
    XmlWork xmlWork;
    uint64_t inputlessUnits = 0;  // codec/limits.h; no rollback gives them back
    Row lastErrorRow = Row::NoMessage;
    MessageOf messageOf = MessageOf::EarlierCall;
    TextPosition saxEnd;  // where the last parse was stopped or failed
    DecodedPieces decoded;
};

// The settings of the record that the library changes for a while (core/application_call.h).
struct CodingSettings {
    uint32_t rules;
    uint64_t encodingFlags;
    uint64_t decodingFlags;
};

// ---- linked rules and services

using EncodeEntry = int (*)(ZeqGlobal*, int pdunum, void* value, DataBuffer* output, uint32_t flags);
using DecodeEntry = int (*)(ZeqGlobal*, int* pdunum, DataBuffer* input, void** value, uint32_t flags);

struct RuleEntries {
    EncodeEntry encode = nullptr;
    DecodeEntry decode = nullptr;
};

enum class Coder : uint8_t { Ber, Per, Xer, Exer, Oer, Json, Count };

// The type handlers that generated code has assigned (codec/handlers.h).
using AnyHandler = void (*)();
template <size_t kSlots>
using HandlerTable = std::array<AnyHandler, kSlots>;
using KindHandlerTable = HandlerTable<kKindCount>;
using TimeKindHandlerTable = HandlerTable<55>;
using ExerVariantTable = HandlerTable<26>;

struct LinkedHandlers {
    KindHandlerTable xerDecodeHandlers, xerEncodeHandlers;
    KindHandlerTable exerDecodeHandlers, exerEncodeHandlers;
    KindHandlerTable oerDecodeHandlers, oerEncodeHandlers;
    KindHandlerTable jsonDecodeHandlers, jsonEncodeHandlers;
    ExerVariantTable exerDecodeVariants, exerEncodeVariants;
    TimeKindHandlerTable perTimeDecodeHandlers, perTimeEncodeHandlers;
    TimeKindHandlerTable oerTimeDecodeHandlers, oerTimeEncodeHandlers;
};

struct DebugHooks {
    void (*encodePre)(ZeqGlobal*, int pdunum, void* value, uint32_t* flags, void* output,
                      uint64_t length) = nullptr;
    void (*encodePost)(ZeqGlobal*, int code, void* output, uint64_t length) = nullptr;
    void (*decodePre)(ZeqGlobal*, void* input, uint64_t length, uint32_t* flags) = nullptr;
    void (*decodePost)(ZeqGlobal*, int code, int pdunum, void** value) = nullptr;
};

// What generated code has linked and handed over. A duplicate has the same.
struct Links {
    Schema schema;
    RuleEntries entries[static_cast<size_t>(Coder::Count)];
    const uint8_t* linkedRulesMap = nullptr;
    int linkedRulesCount = 0;
    uint32_t linkedRules = 0;  // ZEQ_BUILT_FOR_..., while generated code has no map of its own
    bool derLinked = false;
    bool cerLinked = false;
    UserFunctionTable* userFunctions = nullptr;
    const ExerRootInfo* exerRootInfo = nullptr;
    const JsonInfoTable* jsonTypeInfo = nullptr;
    int (*checkFloatValueFn)(ZeqGlobal*, const void* value, const void* bound, const TypeRecord* valueType,
                             const TypeRecord* boundType, int flags) = nullptr;
    // The linked checker, for a value that need not be a PDU: check_value() calls it.
    void (*constrainFunction)(World&, const ValueRef&) = nullptr;
    bool (*patternMatcher)(World&, const uint32_t* program, const ValueRef& string) = nullptr;
    char* (*floatDisplayFn)(ZeqGlobal*, TypeRecord*, void* value) = nullptr;
    uint16_t compilerVersion = 0;

    // Information object sets; what is kept of them waits while the record has another table
    const ControlTable* objectSetsOf = nullptr;
    uint16_t objectSetCount = 0;
    const ObjectSetRecord* objectSetTable = nullptr;
    uint8_t* objectSetFlags = nullptr;
    bool objectSets = false;
};

// What the application has set. A duplicate begins with the same.
struct Settings {
    int (*savedPrintFunction)(FILE*, const char*, ...) = nullptr;
    PrintHook userPrintHook = nullptr;
    VprintHook userVprintHook = nullptr;
    UserFieldHook userFieldCopy = nullptr;
    UserFieldHook userFieldCompare = nullptr;
    CompressFunction compressFunction = nullptr;
    CompressFunction decompressFunction = nullptr;
    CompSizeEstimator compSizeEstimator = nullptr;
    void* compressInfo = nullptr;
    uint32_t constructedLimit = 10;
    uint32_t seqSetLimit = 64;
    bool checkMaxNesting = false;
    uint64_t formatterBufferSize = 0;
    uint32_t printIndent = 0;
    int jsonIndent = 0;
    uint64_t jsonFlags = 0;
    const char* xmlStylesheet = nullptr;
    const char* xmlDoctypeName = nullptr;
    const char* xmlDoctypeUri = nullptr;
    uint16_t xmlDoctypeKind = 0;
    uint32_t xmlConversionRules = 0;  // 0: not chosen yet
    uint64_t debugFlags = 0;
    DebugHooks debugHooks;
};

struct World : RuntimeContext, RunningCall, Links, Settings {
    ZeqGlobal* record = nullptr;  // the application's own record
    bool duplicate = false;       // shares the tables of another world

    // ---- around the running call
    WorkMemory work;                                    // an inner call goes on where the outer one stands
    uint32_t callsSetAside = 0;                         // for inner calls
    std::optional<CodingSettings> applicationSettings;  // while the library has imposed others
    uint64_t decodingLimit = 0;  // as set; the record's decodingLength also tells what the last decoding took

    // ---- the value being printed
    int printDepth = 0;
    int printLevel = 0;  // of its last line
    PrintTarget* printTarget = nullptr;

    // ---- results of the last call
    char* longMessage = nullptr;  // the last message when it exceeds the record's buffer
    uint32_t maxNestingReached = 0;
    uint8_t padBits = 0;  // of the last PER encoding

    // ---- what the world owns
    void* memory = nullptr;  // in which it lies itself
    void* (*internalMalloc)(uint64_t size) = nullptr;
    void (*internalFree)(void* address) = nullptr;
    void (*terminationHook)(ZeqGlobal*) = nullptr;
    void* dynlibHandle = nullptr;
    ExerNamespace* namespaceTable = nullptr;  // core/namespace_table.h
    char* namespacePrefixCounter = nullptr;
    LoosePiece* stackBlocks = nullptr;  // of the application's stack memories, until it gives them back
    FILE* traceFile = nullptr;          // opened by zeqOpenTraceFile
    FILE* savedTraceStream = nullptr;   // to come back to when the trace file closes

    // ---- worked out from the control table; change_table() forgets it
    LastingMemory lasting;
    bool forgetsAfterCall = false;  // a walk still had plans when they were forgotten
    PlanShelf* plans = nullptr;
    const KeyIndex** keyIndexes = nullptr;  // of each generated object set

    // ---- the active memory pool and the hooks it replaced
    MemoryHandle* activeMemoryHandle = nullptr;
    GetMemoryHook savedGetMemory = nullptr;
    FreeMemoryHook savedFreeMemory = nullptr;
    ReallocMemoryHook savedReallocMemory = nullptr;

    LinkedHandlers handlers = {};  // a duplicate has the same

    size_t longEncoding = 0;  // octets of the last one that outgrew its first run

    RuleEntries& linked(Coder coder) { return entries[static_cast<size_t>(coder)]; }
    TypeRef type(unsigned index) const { return schema.type(index); }
    bool in_call() const { return openCalls; }
    bool awaits(const void* result) const { return mode.awaitedResult && mode.awaitedResult == result; }
    bool is_ber() const { return record->encodingRules == ZEQ_BER || canonical_ber(); }
    bool canonical_ber() const {
        return record->encodingRules == ZEQ_DER || record->encodingRules == ZEQ_CER;
    }
};

// The record has another control table: what the world keeps of the last one's types is gone.
void change_table(World& world);

// The library's side of an application's record; none before zeqinit and after zeqterm.
inline World* world_of(ZeqGlobal* record) {
    if (!record || !record->controlTable || !record->runtimeContext) return nullptr;
    auto* world = static_cast<World*>(record->runtimeContext);
    // The application may have moved its record, or given it another control table.
    if (world->record != record) [[unlikely]]
        world->record = record;
    if (world->schema.table != record->controlTable) [[unlikely]]
        change_table(*world);
    return world;
}

inline bool is_set(const World& world, Compatibility flag) {
    return world.record->compatibilityFlags & flag;
}
inline bool is_set(const World& world, InternalFlag flag) {
    return world.record->internalFlags & flag;
}

}  // namespace qorvun
