// The application's way to every encoding rule: finds the coder of the rules in force, works out the flags of
// the call, and calls it.
#include "core/application_call.h"
#include "core/call.h"
#include "core/inner_call.h"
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

bool is_canonical_per(const ZeqGlobal& record) {
    return record.encodingRules == ZEQ_CPER || record.encodingRules == ZEQ_CUPER;
}

// Canonical PER is PER under strict flags, which are also in the world's own word while the call runs.
void add_canonical_flags(uint64_t& word, uint32_t& flags) {
    constexpr uint32_t strict = STRICT_ENCODING_DECODING_RULES | STRICT_PER_ENCODING_OF_DEFAULT_VALUES;
    word = (word & ~uint64_t{ZEQ_RELAXED}) | strict;
    flags = (flags & ~ZEQ_RELAXED) | strict;
}

void begin(World& world, bool nested) {
    world.padBits = 0;
    if (!nested) world.record->messageBuffer[0] = 0;
}

// What a debug hook prints may reach a function of the application, for which the call still runs. What it
// can't print says nothing of the call that it is for.
template <class Hook>
void debug(World& world, RunningOperation operation, uint32_t flags, Hook hook) {
    if (!world.debugFlags || world.in_call()) return;
    const CallPlan plan{.operation = operation,
                        .trap = (flags & TRAPPING) != 0,
                        .errorRoutine = raise_quietly,
                        .isService = true};
    run_call(world, plan, [&](World&) {
        world.messageOf = MessageOf::ThisCall;
        hook(world.debugHooks);
        return 0;
    });
}

// Canonical PER and the debug hooks change the world's flags while the call runs.
bool imposes_flags(const World& world) {
    return world.debugFlags || is_canonical_per(*world.record);
}

[[gnu::noinline]] int encode_imposing(World& world, EncodeEntry encode, int pdunum, void* value,
                                      DataBuffer* output, uint32_t flags) {
    ZeqGlobal* const record = world.record;
    const ImposedSettings imposed(world);
    if (is_canonical_per(*record)) add_canonical_flags(record->encodingFlags, flags);
    debug(world, ZEQ_ENCODING, flags, [&](const DebugHooks& hooks) {
        hooks.encodePre(record, pdunum, value, &flags, output->value, output->length);
    });
    const int code = encode(record, pdunum, value, output, flags);
    debug(world, ZEQ_ENCODING, flags,
          [&](const DebugHooks& hooks) { hooks.encodePost(record, code, output->value, output->length); });
    return code;
}

[[gnu::noinline]] int decode_imposing(World& world, DecodeEntry decode, int* pdunum, DataBuffer* input,
                                      void** value, uint32_t flags) {
    ZeqGlobal* const record = world.record;
    const ImposedSettings imposed(world);
    if (is_canonical_per(*record)) add_canonical_flags(record->decodingFlags, flags);
    debug(world, ZEQ_DECODING, flags,
          [&](const DebugHooks& hooks) { hooks.decodePre(record, input->value, input->length, &flags); });
    const int code = decode(record, pdunum, input, value, flags);
    debug(world, ZEQ_DECODING, flags,
          [&](const DebugHooks& hooks) { hooks.decodePost(record, code, *pdunum, value); });
    return code;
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
    World* world = world_of(record);
    const bool nested = world && world->in_call();
    if (nested && !world->awaits(output)) [[unlikely]]
        return run_inner_call(*world, [=] { return zeqEncode(record, pdunum, value, output); });
    if (!value || !output) return zeq_apiError(record, Row::NullArgument, 'E');
    if (!world) return zeq_apiError(record, Row::NullControlTable, 'E');
    int code = 0;
    const EncodeEntry encode = find_entry(*world, &RuleEntries::encode, 'E', code);
    if (!encode) return code;

    uint32_t flags = static_cast<uint32_t>(record->encodingFlags) & ~BUFFER_PROVIDED;
    if (output->value) flags |= BUFFER_PROVIDED;
    begin(*world, nested);
    return imposes_flags(*world) ? encode_imposing(*world, encode, pdunum, value, output, flags)
                                 : encode(record, pdunum, value, output, flags);
}

int zeqDecode(ZeqGlobal* record, int* pdunum, DataBuffer* input, void** value) {
    if (!record) return ZEQ_BAD_ARGUMENT;
    World* world = world_of(record);
    const bool nested = world && world->in_call();
    if (nested && !world->awaits(value)) [[unlikely]]
        return run_inner_call(*world, [=] { return zeqDecode(record, pdunum, input, value); });
    const bool inputMayBeEmpty =
        nested || record->encodingRules == ZEQ_OER || record->encodingRules == ZEQ_COER;
    if (!pdunum || !input || !value || !(input->value || inputMayBeEmpty))
        return zeq_apiError(record, Row::NullArgument, 'D');
    if (!world) return zeq_apiError(record, Row::NullControlTable, 'D');
    int code = 0;
    const DecodeEntry decode = find_entry(*world, &RuleEntries::decode, 'D', code);
    if (!decode) return code;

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
    begin(*world, nested);
    return imposes_flags(*world) ? decode_imposing(*world, decode, pdunum, input, value, flags)
                                 : decode(record, pdunum, input, value, flags);
}
