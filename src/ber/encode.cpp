// The entry of the encoder for BER, DER and CER.
#include "ber/encoder.h"
#include "core/call.h"
#include "qorvun/link.h"

using namespace qorvun;

namespace {

// X.690 10.1 and 9.1 fix the form of lengths for DER and CER; under BER the flags decide, then the type.
bool uses_indefinite_lengths(const World& world, uint32_t flags, const TypeRecord& type) {
    switch (world.record->encodingRules) {
        case ZEQ_DER:
            return false;
        case ZEQ_CER:
            return true;
        default:
            return flags & INDEFINITE ? true : flags & DEFINITE ? false : !written_backwards(type);
    }
}

void check_constraints(World& world, int pdunum, void* value) {
    if (world.mode.nestedCall || world.mode.callFlags & NOCONSTRAIN || !zeqConstrainFp ||
        !world.schema.has_constraints())
        return;
    world.mode.checking = true;
    zeqConstrainFp(world.record, pdunum, value, world.record->controlTable);
    world.mode.checking = false;
}

}  // namespace

int zeqBerEncode(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output, uint32_t flags) {
    World& world = *world_of(record);
    const CallPlan plan{.operation = ZEQ_ENCODING,
                        .trap = (flags & TRAPPING) != 0,
                        .leavesRecords = world.mode.nestedCall,
                        .failed = [](World& w, void*, int) { close_trace(w); }};
    const int code = run_call(world, plan, [&](World&) {
        flags = flags & TRAPPING ? flags & ~NOTRAPPING : flags | NOTRAPPING;
        if (!world.schema.has_open_types()) flags &= ~AUTOMATIC_ENCDEC;
        world.mode.callFlags = flags;
        world.mode.printErrors = flags & (DEBUGPDU | PRINT_ERRORS);

        const TypeRef type = find_pdu(world, pdunum);
        if (!type) fail(world, Row::PduNumberOutOfRange, pdunum);
        record->pduNumber = static_cast<uint32_t>(pdunum);
        Frame root(world, nullptr, FrameKind::Root);
        root.number = pdunum;
        check_constraints(world, pdunum, value);

        const bool indefinite = uses_indefinite_lengths(world, flags, type.record());
        if (flags & DEBUGPDU) {
            world.mode.tracing = true;
            open_trace(world, TraceOrder::LastFirst);
        }
        Output out(world, flags & BUFFER_PROVIDED ? *output : DataBuffer{}, Output::Backwards, flags);
        BerEncoder encoder(world, out, indefinite);
        uint8_t* const start = encoder.encode_type({type, static_cast<uint8_t*>(value)}, out.start());
        if (world.mode.tracing) close_trace(world);
        if (world.mode.nestedCall) {
            const std::span<uint8_t> encoding = out.close_nested(start);
            *output = {encoding.size(), encoding.data()};
            return 0;
        }
        const bool atStart = indefinite ? !(flags & BACK_ALIGN) : (flags & FRONT_ALIGN) != 0;
        out.close(start, *output, atStart);
        return 0;
    });
    if (code) output->length = 0;
    return code;
}
