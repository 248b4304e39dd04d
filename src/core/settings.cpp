// What an application sets and asks of its world. Most settings are one field, of the public record or of the
// library's own side of it; where there is no such side, a call answers as it does without a record.
#include <algorithm>
#include <type_traits>

#include "core/world.h"

using namespace qorvun;

namespace {

constexpr uint64_t kNoWorld = ~uint64_t{0};

template <class Owner>
Owner* owner_of(ZeqGlobal* record) {
    if constexpr (std::is_same_v<Owner, ZeqGlobal>)
        return record;
    else
        return world_of(record);
}

template <class Owner, class T>
int set(ZeqGlobal* record, T Owner::*field, std::type_identity_t<T> value) {
    Owner* owner = owner_of<Owner>(record);
    if (!owner) return ZEQ_BAD_ARGUMENT;
    owner->*field = value;
    return 0;
}

template <class Owner, class T>
T get(ZeqGlobal* record, T Owner::*field, std::type_identity_t<T> otherwise) {
    const Owner* owner = owner_of<Owner>(record);
    return owner ? owner->*field : otherwise;
}

// Into the caller's variable, when there is one.
template <class Owner, class T>
int copy(ZeqGlobal* record, T Owner::*field, T* variable) {
    const Owner* owner = owner_of<Owner>(record);
    if (!owner) return ZEQ_BAD_ARGUMENT;
    if (variable) *variable = owner->*field;
    return 0;
}

}  // namespace

// ---- encoding and decoding flags

namespace {

uint64_t adjusted(uint64_t flags) {
    if (flags & COMPRESS) flags |= IGNORE_DEFER_DECODING;
    if (flags & STRICT_ENCODING_DECODING_RULES) flags &= ~uint64_t{ZEQ_RELAXED};
    return flags & TRAPPING ? flags & ~uint64_t{NOTRAPPING} : flags | NOTRAPPING;
}

}  // namespace

int zeqSetEncodingFlags(ZeqGlobal* record, uint64_t flags) {
    return set(record, &ZeqGlobal::encodingFlags, adjusted(flags));
}
uint64_t zeqGetEncodingFlags(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::encodingFlags, kNoWorld);
}
int zeqSetDecodingFlags(ZeqGlobal* record, uint64_t flags) {
    return set(record, &ZeqGlobal::decodingFlags, adjusted(flags));
}
uint64_t zeqGetDecodingFlags(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::decodingFlags, kNoWorld);
}
int zeqSetFlags(ZeqGlobal* record, uint64_t flags) {
    zeqSetDecodingFlags(record, flags);
    return zeqSetEncodingFlags(record, flags);
}
uint64_t zeqGetFlags(ZeqGlobal* record) {
    return zeqGetEncodingFlags(record) | zeqGetDecodingFlags(record);
}

// ---- other flags

int zeqSetInternalFlags(ZeqGlobal* record, uint64_t flags) {
    return set(record, &ZeqGlobal::internalFlags, flags);
}
uint64_t zeqGetInternalFlags(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::internalFlags, kNoWorld);
}
void zeqSetPresetDecFlags(ZeqGlobal* record, uint16_t flags) {
    set(record, &ZeqGlobal::presetDecodingFlags, flags);
}
uint16_t zeqGetPresetDecFlags(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::presetDecodingFlags, 0);
}
uint64_t zeqGetDebugFlags(ZeqGlobal* record) {
    return get(record, &World::debugFlags, kNoWorld);
}

int zeqSetCompatibilityFlags(ZeqGlobal* record, uint64_t flags) {
    return set(record, &ZeqGlobal::compatibilityFlags, flags);
}
uint64_t zeqGetCompatibilityFlags(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::compatibilityFlags, kNoWorld);
}

// The compatibility flags of each version.
static constexpr uint64_t kVersions[] = {0, 0x280FF, 0x280FE, 0x28080, 0x28000, 0x20000};

int zeqSetRuntimeVersion(ZeqGlobal* record, int version) {
    if (version < 0 || version >= static_cast<int>(std::size(kVersions))) return ZEQ_BAD_ARGUMENT;
    return zeqSetCompatibilityFlags(record, kVersions[version]);
}
int zeqGetRuntimeVersion(ZeqGlobal* record) {
    constexpr int kNoVersion = -2;
    if (!record) return -1;
    const auto* version = std::ranges::find(kVersions, record->compatibilityFlags);
    return version == std::end(kVersions) ? kNoVersion : static_cast<int>(version - kVersions);
}

// ---- encoding and decoding

uint32_t zeqGetEncodingRules(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::encodingRules, ~0u);
}
int zeqSetDecodingLength(ZeqGlobal* record, uint64_t length) {
    set(record, &World::decodingLimit, length);
    return set(record, &ZeqGlobal::decodingLength, length);
}
uint64_t zeqGetDecodingLength(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::decodingLength, kNoWorld);
}
uint64_t zeqGetBytesReadByDecoder(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::bytesConsumed, kNoWorld);
}
uint64_t zeqGetByteOffset(ZeqGlobal* record) {
    return get(record, &ZeqGlobal::byteOffset, 0);
}
int zeqCallerIsDecoder(ZeqGlobal* record) {
    return static_cast<int>(get(record, &ZeqGlobal::runningOperation, ZEQ_ENCODING));
}
void zeqSetPaddingBits(ZeqGlobal* record, int count) {
    set(record, &World::padBits, count & 0x0F);
}
int zeqGetCompilerVersion(ZeqGlobal* record) {
    return get(record, &World::compilerVersion, 0);
}

// ---- nesting

int zeqSetConstructedNestingLimit(ZeqGlobal* record, uint32_t limit) {
    return set(record, &World::constructedLimit, limit);
}
uint32_t zeqGetConstructedNestingLimit(ZeqGlobal* record) {
    return get(record, &World::constructedLimit, ~0u);
}
int zeqSetSeqSetNestingLimit(ZeqGlobal* record, uint32_t limit) {
    return set(record, &World::seqSetLimit, limit);
}
uint32_t zeqGetSeqSetNestingLimit(ZeqGlobal* record) {
    return get(record, &World::seqSetLimit, ~0u);
}
int zeqSetCheckForMaxNesting(ZeqGlobal* record, int on) {
    return set(record, &World::checkMaxNesting, on != 0);
}
int zeqGetCheckForMaxNesting(ZeqGlobal* record) {
    const World* world = world_of(record);
    return world ? world->checkMaxNesting : -1;
}
uint32_t zeqGetMaxNesting(ZeqGlobal* record) {
    return get(record, &World::maxNestingReached, ~0u);
}

// ---- compression

int zeqSetCompressDecompressFunctions(ZeqGlobal* record, CompressFunction compress,
                                      CompressFunction decompress) {
    set(record, &World::compressFunction, compress);
    return set(record, &World::decompressFunction, decompress);
}
int zeqGetCompressDecompressFunctions(ZeqGlobal* record, CompressFunction* compress,
                                      CompressFunction* decompress) {
    copy(record, &World::compressFunction, compress);
    return copy(record, &World::decompressFunction, decompress);
}
int zeqSetCompressDecompressInfo(ZeqGlobal* record, void* info) {
    return set(record, &World::compressInfo, info);
}
int zeqGetCompressDecompressInfo(ZeqGlobal* record, void** info) {
    return copy(record, &World::compressInfo, info);
}
int zeqSetCompSizeEstimator(ZeqGlobal* record, CompSizeEstimator estimator) {
    return set(record, &World::compSizeEstimator, estimator);
}
int zeqGetCompSizeEstimator(ZeqGlobal* record, CompSizeEstimator* estimator) {
    return copy(record, &World::compSizeEstimator, estimator);
}

// ---- printing

void zeqSetPrintIndent(ZeqGlobal* record, uint32_t indent) {
    set(record, &World::printIndent, indent);
}
uint32_t zeqGetPrintIndent(ZeqGlobal* record) {
    return get(record, &World::printIndent, 0);
}
int zeqSetFormatterBufferSize(ZeqGlobal* record, uint64_t size) {
    return set(record, &World::formatterBufferSize, size);
}
uint64_t zeqGetFormatterBufferSize(ZeqGlobal* record) {
    return get(record, &World::formatterBufferSize, 0);
}

void zeqSetUserPrint(ZeqGlobal* record, FILE* stream, PrintHook print) {
    set(record, &World::userPrintHook, print);
    if (stream) set(record, &ZeqGlobal::traceStream, stream);
}
void zeqGetUserPrint(ZeqGlobal* record, FILE** stream, PrintHook* print) {
    copy(record, &ZeqGlobal::traceStream, stream);
    copy(record, &World::userPrintHook, print);
}
void zeqSetUserVprint(ZeqGlobal* record, FILE* stream, VprintHook print) {
    set(record, &World::userVprintHook, print);
    if (stream) set(record, &ZeqGlobal::traceStream, stream);
}
void zeqGetUserVprint(ZeqGlobal* record, FILE** stream, VprintHook* print) {
    copy(record, &ZeqGlobal::traceStream, stream);
    copy(record, &World::userVprintHook, print);
}

// ---- JSON, XML

int zeqSetJsonIndentSize(ZeqGlobal* record, int size) {
    return set(record, &World::jsonIndent, std::clamp(size, -1, 256));
}
int zeqGetJsonIndentSize(ZeqGlobal* record) {
    return get(record, &World::jsonIndent, -ZEQ_BAD_ARGUMENT);
}
int zeqSetJsonFlags(ZeqGlobal* record, uint64_t flags) {
    return set(record, &World::jsonFlags, flags);
}
uint64_t zeqGetJsonFlags(ZeqGlobal* record) {
    return get(record, &World::jsonFlags, kNoWorld);
}
int zeqSetXmlStylesheet(ZeqGlobal* record, const char* href) {
    return set(record, &World::xmlStylesheet, href);
}
int zeqSetXmlDTD(ZeqGlobal* record, const char* name, const char* uri, uint16_t kind) {
    if (kind && !(name && uri)) return ZEQ_BAD_ARGUMENT;
    set(record, &World::xmlDoctypeName, name);
    set(record, &World::xmlDoctypeUri, uri);
    return set(record, &World::xmlDoctypeKind, kind);
}

// ---- open types

void zeqSetUserFieldCpyCmp(ZeqGlobal* record, UserFieldHook copier, UserFieldHook comparer) {
    set(record, &World::userFieldCopy, copier);
    set(record, &World::userFieldCompare, comparer);
}
void zeqGetUserFieldCpyCmp(ZeqGlobal* record, UserFieldHook* copier, UserFieldHook* comparer) {
    copy(record, &World::userFieldCopy, copier);
    copy(record, &World::userFieldCompare, comparer);
}
