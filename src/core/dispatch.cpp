// The application's way to every encoding rule: finds the coder of the rules in force, works out the flags of
// the call, and calls it.
#include "core/restore.h"
#include "core/rules.h"

using namespace qorvun;

namespace {

// Variants of a rule share its coder, so each has a switch of its own.
bool is_enabled(const World& world, const Rules& rules) {
    switch (world.record->encodingRules) {
        case ZEQ_DER:
            return world.derLinked;
        case ZEQ_CER:
            return world.cerLinked;
        case ZEQ_CXER:
        case ZEQ_COER:
        case ZEQ_CPER:
        case ZEQ_CUPER:
            return linked_rules(world) & rules.builtFor;
        default:
            return true;
    }
}

// None when the rules in force can't be used; `code` then is that of the message.
template <class Entry>
Entry find_entry(World& world, Entry RuleEntries::*direction, char prefix, int& code) {
    const Rules* rules = find_rules(world.record->encodingRules);
    if (!rules) {
        code = zeq_apiError(world.record, Row::UnknownEncodingRules, prefix);
        return nullptr;
    }
    const Entry entry = is_enabled(world, *rules) ? world.linked(rules->coder).*direction : nullptr;
    if (!entry) code = zeq_apiError(world.record, Row::RulesNotLinked, prefix, rules->name);
    return entry;
}

// Canonical PER is PER under strict flags, which are also in the world's own word while the call runs.
void add_canonical_flags(const World& world, uint64_t& word, uint32_t& flags) {
    const uint32_t rules = world.record->encodingRules;
    if (rules != ZEQ_CPER && rules != ZEQ_CUPER) return;
    constexpr uint32_t strict = STRICT_ENCODING_DECODING_RULES | STRICT_PER_ENCODING_OF_DEFAULT_VALUES;
    word = (word & ~uint64_t{ZEQ_RELAXED}) | strict;
    flags = (flags & ~ZEQ_RELAXED) | strict;
}

void begin(World& world) {
    world.padBits = 0;
    if (!world.mode.nestedCall) world.record->messageBuffer[0] = 0;
}

// Decoded values are aligned to 8 octets. Returns false when the caller's buffer has no room behind the
// padding.
bool align(void*& buffer, uint64_t& length) {
    const uint64_t padding = -reinterpret_cast<uintptr_t>(buffer) % 8;
    if (padding >= length) return false;
    buffer = static_cast<char*>(buffer) + padding;
    length -= padding;
    return true;
}

}  // namespace

int zeqEncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output) {
    if (!record) return ZEQ_BAD_ARGUMENT;
    if (!value || !output) return zeq_apiError(record, Row::NullArgument, 'E');
    World* world = world_of(record);
    if (!world) return zeq_apiError(record, Row::NullControlTable, 'E');
    int code = 0;
    const EncodeEntry encode = find_entry(*world, &RuleEntries::encode, 'E', code);
    if (!encode) return code;

    const Restore restore(record->encodingFlags);
    uint32_t flags = static_cast<uint32_t>(record->encodingFlags) & ~BUFFER_PROVIDED;
    if (output->value) flags |= BUFFER_PROVIDED;
    add_canonical_flags(*world, record->encodingFlags, flags);
    begin(*world);

    const DebugHooks& hooks = world->debugHooks;
    const bool debugs = world->debugFlags && !world->mode.nestedCall;
    if (debugs) hooks.encodePre(record, pdunum, value, &flags, output->value, output->length);
    code = encode(record, pdunum, value, output, flags);
    if (debugs) hooks.encodePost(record, code, output->value, output->length);
    return code;
}

int zeqDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value) {
    if (!record) return ZEQ_BAD_ARGUMENT;
    World* world = world_of(record);
    const bool nested = world && world->mode.nestedCall;
    const bool inputMayBeEmpty =
        nested || record->encodingRules == ZEQ_OER || record->encodingRules == ZEQ_COER;
    if (!pdunum || !input || !value || !(input->value || inputMayBeEmpty))
        return zeq_apiError(record, Row::NullArgument, 'D');
    if (!world) return zeq_apiError(record, Row::NullControlTable, 'D');
    int code = 0;
    const DecodeEntry decode = find_entry(*world, &RuleEntries::decode, 'D', code);
    if (!decode) return code;

    const Restore restore(record->decodingFlags);
    uint32_t flags = nested ? world->mode.callFlags : static_cast<uint32_t>(record->decodingFlags);
    if (!nested) {
        flags &= ~BUFFER_PROVIDED;
        if (*value) {
            if (!align(*value, record->decodingLength))
                return zeq_apiError(record, Row::OutputBufferTooSmall, 'D',
                                    static_cast<int64_t>(record->decodingLength));
            flags |= BUFFER_PROVIDED;
        }
    }
    if (record->encodingRules == ZEQ_DER) flags &= ~ZEQ_RELAXED;
    add_canonical_flags(*world, record->decodingFlags, flags);
    begin(*world);

    const DebugHooks& hooks = world->debugHooks;
    const bool debugs = world->debugFlags && !nested;
    if (debugs) hooks.decodePre(record, input->value, input->length, &flags);
    code = decode(record, pdunum, input, value, flags);
    if (debugs) hooks.decodePost(record, code, *pdunum, value);
    return code;
}
