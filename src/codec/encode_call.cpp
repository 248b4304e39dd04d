/*
 * Carries an encoder's walk from the entry to the caller's output. Inside run_call() it sets the
 * mode, finds the type, checks constraints unless the call is nested or the rule exempts the PDU,
 * and only then opens the output and lets the rule's walk write. A nested encoding is closed into
 * work memory and passed on as pointer and length, while an outermost one is aligned in its
 * buffer.
 */
#include "codec/encode_call.h"

#include "codec/trace.h"
#include "core/call.h"
#include "core/frame.h"

namespace qorvun {

namespace {

void set_mode(World& world, uint32_t flags, const EncodeRule& rule) {
    flags = flags & TRAPPING ? flags & ~NOTRAPPING : flags | NOTRAPPING;
    if (!world.schema.has_open_types()) flags &= ~AUTOMATIC_ENCDEC;
    world.mode.callFlags = flags;
    world.mode.printErrors = flags & (DEBUGPDU | PRINT_ERRORS);
    // A length query produces no octets, so it is traced only for a rule whose lines can do
    // without them.
    world.mode.tracing = flags & DEBUGPDU && (rule.tracesLengthQuery || !(flags & DETERMINE_ENC_LENGTH));
}

}  // namespace

int run_encoder(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags,
                const EncodeRule& rule) {
    World& world = *world_of(record);
    const bool nested = world.awaits(output);
    const CallPlan plan{.operation = ZEQ_ENCODING,
                        .trap = (flags & TRAPPING) != 0,
                        .isNested = nested,
                        .failed = [](World& w, void*, int code) { close_failed_trace(w, code); }};
    uint8_t padBits = 0;  // what is called after the walk, a memory hook too, may make calls of its own
    const int code = run_call(world, plan, [&](World&) {
        set_mode(world, flags, rule);
        world.mode.typeName = rule.typeName;
        const TypeRef type = require_pdu(world, pdunum, Row::PduNumberOutOfRange);
        record->pduNumber = static_cast<uint32_t>(pdunum);
        Frame root(world, nullptr, FrameKind::Root);
        root.number = pdunum;
        EncodeCall call{{type, static_cast<uint8_t*>(value)}, flags, rule.direction};
        world.mode.value = &call.value;
        // Done before the output is opened, so a value that is refused there has not written
        // anything.
        if (!nested && (!rule.isChecked || rule.isChecked(world, pdunum, type)))
            check_constraints(world, pdunum, value);

        if (world.mode.tracing)
            open_trace(world,
                       rule.direction == Output::Backwards ? TraceOrder::LastFirst : TraceOrder::AtOnce);
        // Without BUFFER_PROVIDED the contents of *output are not looked at, and may be left over
        // from an earlier call.
        Output out(world, flags & BUFFER_PROVIDED ? *output : DataBuffer{}, rule.direction, flags);
        uint8_t* const end = rule.walk(world, call, out);
        padBits = world.padBits;
        if (nested) {
            const std::span<uint8_t> encoding = out.close_nested(end);
            *output = {encoding.size(), encoding.data()};
            close_trace(world);  // last: nothing may fail once the outer trace has the lines
        } else {
            if (world.trace) close_trace(world);
            // Asks for the placement and not for rule.direction, since the walk may have changed
            // it. Counted as forwards, an encoding lies at the start unless BACK_ALIGN is set;
            // otherwise it lies at the end unless FRONT_ALIGN is set.
            const bool forwards = call.placement == Output::Forwards;
            out.close(end, *output, forwards ? !(flags & BACK_ALIGN) : (flags & FRONT_ALIGN) != 0);
        }
        return 0;
    });
    world.padBits = padBits;
    // After a failure no earlier length can pass for that of an encoding; the pointer is not
    // touched here.
    if (code) output->length = 0;
    return code;
}

}  // namespace qorvun
