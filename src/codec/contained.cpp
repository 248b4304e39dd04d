#include "codec/contained.h"

#include <utility>

#include "codec/element_sink.h"
#include "codec/trace.h"
#include "core/application_call.h"
#include "core/call.h"
#include "core/errors/trials.h"
#include "core/frame.h"
#include "core/inner_call.h"
#include "core/restore.h"
#include "core/rules.h"
#include "core/trap.h"
#include "qorvun/api.h"

namespace qorvun {

// A string that is kept for the constraint check only.
struct ContainedString {
    ContainedString* next;
    TypeRef type;
    const Follow* place;
};

namespace {

// While it lives, the call that fills `result` codes a part of the outer call's value.
class NestedCall {
public:
    NestedCall(World& world, const void* result, uint64_t rules, const ContextFrame& step,
               unsigned traceLevel)
        : trace_(world, traceLevel),
          settings_(world),
          path_(world.call.errorContext),
          mode_(world.mode),
          padBits_(world.padBits),
          bytesConsumed_(world.record->bytesConsumed),
          hooks_(world.record->userHookTable) {
        world.call.errorContext = &step;
        world.mode.awaitedResult = result;
        world.lastErrorRow = Row::NoMessage;
        if (rules != kNone) world.record->encodingRules = static_cast<uint32_t>(rules);
    }

private:
    NestedTrace trace_;
    ImposedSettings settings_;
    Restore<const ContextFrame*> path_;
    Restore<CallMode> mode_;
    Restore<uint8_t> padBits_;
    Restore<uint64_t> bytesConsumed_;
    Restore<UserHookTable*> hooks_;
};

// An application may decode contained values itself, or watch how the library does it.
struct HookedDecoding {
    World& world;
    const UserHookTable& hooks;
    int pdunum;
    DataBuffer input;
    void** value;

    int run() {
        const int code = hooks.nested ? watched() : handed_over();
        if (code && hooks.error && !in_trial(world)) {
            const ApplicationTurn turn(world);
            hooks.error(world.record, code, nullptr);
        }
        return code;
    }

    // The hook stands in for zeqDecode: it finds the rules of the contents, and leaves the decoder's results.
    int handed_over() {
        const Restore inApplication(world.mode.inApplication);
        world.mode.inApplication = true;
        const RestoreTable table(world);
        return (hooks.decode ? hooks.decode : zeqDecode)(world.record, &pdunum, &input, value);
    }

    int watched() {
        ZeqGlobal* const record = world.record;
        world.mode.callFlags = (world.mode.callFlags & ~DEBUGPDU) | (hooks.traceOn ? DEBUGPDU : 0);
        input.length = trace(0, input.length);
        UserHookTable* const table = std::exchange(record->userHookTable, nullptr);
        const int code = zeqDecode(record, &pdunum, &input, value);
        record->userHookTable = table;
        world.mode.awaitedResult = nullptr;  // the trace hook has the last word on the length
        record->bytesConsumed = trace(1, record->bytesConsumed);
        return code;
    }

    uint64_t trace(int after, uint64_t length) {
        if (!hooks.traceOn || !hooks.trace || in_trial(world)) return length;
        const ApplicationTurn turn(world);
        hooks.trace(world.record, after, &length);
        return length;
    }
};

int decode_nested(World& world, int pdunum, DataBuffer input, void** value, Hooks hooks) {
    const UserHookTable* const table = hooks == Hooks::Asked ? world.record->userHookTable : nullptr;
    if (!table) return zeqDecode(world.record, &pdunum, &input, value);
    HookedDecoding decoding{world, *table, pdunum, input, value};
    // A fault in a hook must not jump past what the outer call has set aside.
    const TrappedBody run = [](void* state) { return static_cast<HookedDecoding*>(state)->run(); };
    return world.mode.callFlags & TRAPPING ? run_trapped(&world, run, &decoding) : run(&decoding);
}

bool goes_on(const World& world) {
    return world.lastErrorRow != Row::NoMessage && verdict_on(world, world.lastErrorRow) == Verdict::GoOn;
}

// The nested call has reported its failure; the code becomes this call's.
void pass_on(World& world, int code, bool goesOn) {
    if (!world.mode.firstError) world.mode.firstError = static_cast<uint32_t>(code);
    if (!goesOn) throw Raised{world.lastErrorRow, code};
}

bool is_oer(uint64_t rules) {
    return rules == ZEQ_OER || rules == ZEQ_COER;
}

uint64_t rules_of(const World& world, const ContainedRef& contained) {
    return contained.rules() == kNone ? world.record->encodingRules : contained.rules();
}

bool fills(const StringView& contents, uint64_t rules, uint64_t bits) {
    if (is_per(rules) && bits == 0) bits = 1;  // X.691 11.1.3
    if (contents.unit || !is_unaligned(rules)) bits = (bits + 7) / 8 * 8;
    return bits == (contents.unit ? 8 * contents.count : contents.count);
}

}  // namespace

uint64_t zeqDecodeInternalType(World& world, uint64_t rules, int pdunum, std::span<const uint8_t> encoding,
                               void** value, unsigned traceLevel, Hooks hooks) {
    ContextFrame step = *world.call.errorContext;
    step.child = nullptr;
    step.enter_pdu(pdunum);

    ZeqGlobal& record = *world.record;
    const DataBuffer input{encoding.size(), const_cast<uint8_t*>(encoding.data())};
    int code;
    bool goesOn;
    uint64_t bits;
    Delivery delivery;
    {
        const NestedCall nested(world, &delivery.value, rules, step, traceLevel);
        const Restore temporary(world.call.inputIsTemporary);
        if (record.decodingFlags & COMPRESS) world.call.inputIsTemporary = true;
        record.decodingFlags &= ~uint64_t{COMPRESS};
        code = decode_nested(world, pdunum, input, &delivery.value, hooks);
        *value = delivery.value;
        goesOn = goes_on(world);
        bits = delivery.bits.value_or(bits_consumed(world));
    }
    if (code) pass_on(world, code, goesOn && goes_on(world));
    return bits;
}

void zeqDecodeContainedType(World& world, const ValueRef& contained, const StringView& contents,
                            unsigned traceLevel) {
    const ContainedRef both(contained);
    const uint64_t rules = rules_of(world, both);
    if (contents.count == 0 && !is_oer(rules)) fail(world, Row::ContainedTypeEmpty);

    const NestingLevel nesting(world, Kind::Contained);
    const Restore temporary(world.call.inputIsTemporary);
    world.call.inputIsTemporary = true;
    void* decoded;
    const uint64_t bits = zeqDecodeInternalType(
        world, rules, both.pdu_number(), {contents.octets(), contents.octet_count()}, &decoded, traceLevel);
    if (!decoded) return;
    const uint32_t flags = world.mode.callFlags;
    if (flags & OLD_STRICT_ENCODING_DECODING_RULES && !fills(contents, rules, bits))
        fail(world, Row::ContainedLengthMismatch);
    *both.decoded_slot() = static_cast<uint8_t*>(decoded);

    if (flags & NOCONSTRAIN || !world.schema.has_constraints()) return;
    const ValueRef string = both.string();
    zeq_set_uint(world, string.place, string.type->fieldWidth, contents.count);
    store(string.data(), contents.octets());
    world.call.containedStrings = new_work<ContainedString>(world, world.call.containedStrings, string.type,
                                                            follow(world, string.place));
}

void zeqCloseDecodeContaining(World& world) {
    for (const ContainedString* string = world.call.containedStrings; string; string = string->next) {
        const ValueRef value{string->type, string->place->address};
        put_uint(value.place, value.type->fieldWidth, 0);
        store<uint8_t*>(value.data(), nullptr);
    }
    world.call.containedStrings = nullptr;
}

TypeRef decoded_type(World& world, const OpenTypeRef& open) {
    if (!(world.mode.callFlags & AUTOMATIC_ENCDEC))
        fail(world, open.decoded() && open.pdu_number() ? Row::DecodedWithoutFlag : Row::OpenTypeEmpty);
    if (!open.decoded()) fail(world, Row::OpenTypeEmpty);
    if (!open.pdu_number()) fail(world, Row::DecodedWithoutPduNumber);
    return require_pdu(world, open.pdu_number(), Row::OpenTypePduOutOfRange);
}

StringView zeqEncodeContainedType(World& world, const ValueRef& contained, unsigned traceLevel) {
    const ContainedRef both(contained);
    ContextFrame step = *world.call.errorContext;
    step.child = &contained.type.fields()[0];
    step.number = 0;

    ZeqGlobal& record = *world.record;
    const WorkMark scratch = world.work.mark;
    DataBuffer output{};
    int code;
    unsigned unusedBits;
    {
        const NestedCall nested(world, &output, both.rules(), step, traceLevel);
        record.encodingFlags &= ~uint64_t{COMPRESS | DETERMINE_ENC_LENGTH | BUFFER_PROVIDED};
        code = zeqEncode(&record, both.pdu_number(), *both.decoded_slot(), &output);
        // X.691 11.1.4: under ALIGNED the pad bits belong to the encoding.
        unusedBits = is_unaligned(record.encodingRules) ? world.padBits & 7 : 0;
    }
    if (code) pass_on(world, code, false);
    if (!(world.mode.callFlags & DEBUGPDU)) release_work(world, scratch);  // else trace lines wait in it
    const auto* octets = static_cast<const uint8_t*>(output.value);
    // X.691 11.1.3: an encoding of no bits is sent as a zero bit, or a zero octet.
    if (output.length == 0 && !is_oer(both.rules())) {
        static constexpr uint8_t zero = 0;
        octets = &zero;
        output.length = 1;
        unusedBits = is_unaligned(rules_of(world, both)) ? 7 : 0;
    }
    return both.holds_bits() ? StringView(octets, 8 * output.length - unusedBits, 0)
                             : StringView(octets, output.length, 1);
}

void check_empty_contents(World& world, const ContainedRef& contained) {
    if (contained.has_decoded() && (!contained.holds_bits() || is_per(contained.rules())))
        fail(world, Row::ContainedTypeEmpty);
}

}  // namespace qorvun
