// What encode and decode calls print while debug flags are set. The dispatch calls the hooks and gives the
// world's flags back afterwards, so a hook just switches the trace on.
#include "core/world.h"
#include "qorvun/present.h"

using namespace qorvun;

namespace {

uint64_t debug_flags(ZeqGlobal* record) {
    return world_of(record)->debugFlags;
}

// A blank line sets a heading apart from what other flags have printed before it.
void print_heading(ZeqGlobal* record, const char* heading, uint64_t others = 0) {
    // others holds the flags whose output comes before this heading. If any of them is set, the
    // blank line is printed.
    zeqPrint(record, "%s%s:\n\n", debug_flags(record) & others ? "\n" : "", heading);
}

void print_encoding(ZeqGlobal* record, const void* octets, uint64_t length, uint64_t callFlags) {
    const auto* const text = static_cast<const char*>(octets);
    const auto size = static_cast<long>(length);
    // Compressed octets are no longer readable JSON or XML, so they go to the hexadecimal print
    // below whatever the encoding rules are.
    if (!(callFlags & COMPRESS)) {
        // There is no default: every other set of encoding rules falls through to the hexadecimal
        // print.
        switch (record->encodingRules) {
            case ZEQ_JSON:
                zeqPrintJSON(record, text, size, false);
                zeqPrint(record, "\n");
                return;
            case ZEQ_XER:
            case ZEQ_CXER:
            case ZEQ_EXER:
                zeqPrintXML(record, text, size, false);
                zeqPrint(record, "\n");
                return;
        }
    }
    constexpr const char* kUnderline =
        "#   ======    =======================================    ================\n";
    // Read once, so that the table gets its closing line exactly when it got its head.
    const bool framed = debug_flags(record) & ZEQ_DEBUG_OFFSETS;
    if (framed) {
        zeqPrint(record, "#   Offset    Stream of Octets Written in Hexadecimal    Character Format\n");
        zeqPrint(record, "%s", kUnderline);
    }
    zeqPrintHex(record, static_cast<const unsigned char*>(octets), size);
    if (framed) zeqPrint(record, "%s", kUnderline);
}

void print_message(ZeqGlobal* record, const char* heading, uint64_t others) {
    const char* const message = zeqGetErrMsg(record);
    // The heading must not appear without a message, so the flag and the text are both checked
    // before anything is printed.
    if (!(debug_flags(record) & ZEQ_DEBUG_ERRORS) || !message || !*message) return;
    print_heading(record, heading, others);
    zeqPrint(record, "%s", message);
}

// worldFlags refers to the record's own encodingFlags or decodingFlags, so the change made here
// acts on the call that is about to run.
void start_trace(ZeqGlobal* record, uint64_t& worldFlags, uint32_t* callFlags, const char* heading,
                 uint64_t others) {
    // For EXER not even the heading is printed.
    if (record->encodingRules == ZEQ_EXER) return;
    worldFlags |= DEBUGPDU;
    // The call has flags of its own beside those of the world, and the pointer to them may be
    // null.
    if (callFlags) *callFlags |= DEBUGPDU;
    print_heading(record, heading, others);
}

// A call that only determines the length prints neither input, trace, output nor error. Both
// encoder hooks ask this first.
bool only_measures(const ZeqGlobal* record) {
    return record->encodingFlags & DETERMINE_ENC_LENGTH;
}

void _zeq_db_e_pre(ZeqGlobal* record, int pdunum, void* value, uint32_t* callFlags, void*, uint64_t) {
    if (only_measures(record)) return;
    const uint64_t flags = debug_flags(record);
    if (flags & ZEQ_DEBUG_ENCODER_INPUT) {
        print_heading(record, "The input to the encoder");
        zeqPrintPDU(record, pdunum, value);
    }
    // The input, when it is printed, stands before the trace, so its flag is passed on to set the
    // heading apart.
    if (flags & ZEQ_DEBUG_ENCODER_TRACE)
        start_trace(record, record->encodingFlags, callFlags, "The encoder trace messages",
                    ZEQ_DEBUG_ENCODER_INPUT);
}

void _zeq_db_e_post(ZeqGlobal* record, int code, void* output, uint64_t length) {
    constexpr uint64_t kBefore = ZEQ_DEBUG_ENCODER_INPUT | ZEQ_DEBUG_ENCODER_TRACE;
    if (only_measures(record)) return;
    // After an error only the message is printed, and output is not looked at.
    if (code) return print_message(record, "The encoder error message", kBefore);
    if (!(debug_flags(record) & ZEQ_DEBUG_ENCODER_OUTPUT)) return;
    print_heading(record, "The encoder output", kBefore);
    // Passes the encoding flags on, as COMPRESS among them decides how the octets are shown.
    print_encoding(record, output, length, record->encodingFlags);
}

void _zeq_db_d_pre(ZeqGlobal* record, void* input, uint64_t length, uint32_t* callFlags) {
    const uint64_t flags = debug_flags(record);
    if (flags & ZEQ_DEBUG_DECODER_INPUT) {
        print_heading(record, "The input to the decoder");
        // The decoder's flags count here, so a compressed input is shown in hexadecimal even for
        // JSON or XER.
        print_encoding(record, input, length, record->decodingFlags);
    }
    if (flags & ZEQ_DEBUG_DECODER_TRACE)
        start_trace(record, record->decodingFlags, callFlags, "The decoder trace messages",
                    ZEQ_DEBUG_DECODER_INPUT);
}

void _zeq_db_d_post(ZeqGlobal* record, int code, int pdunum, void** value) {
    constexpr uint64_t kBefore = ZEQ_DEBUG_DECODER_INPUT | ZEQ_DEBUG_DECODER_TRACE;
    // Returns before *value is read, so a failed decode prints no value.
    if (code) return print_message(record, "The decoder error message", kBefore);
    if (!(debug_flags(record) & ZEQ_DEBUG_DECODER_OUTPUT)) return;
    print_heading(record, "The decoder output", kBefore);
    zeqPrintPDU(record, pdunum, *value);
}

}  // namespace

int zeqSetDebugFlags(ZeqGlobal* record, uint64_t flags) {
    World* const world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    // Replaces the former flags rather than adding to them.
    world->debugFlags = flags;
    // All four hooks are set whatever the flags are, even for 0. Each of them tests the flags when
    // it runs, so with none set they print nothing.
    world->debugHooks = {_zeq_db_e_pre, _zeq_db_e_post, _zeq_db_d_pre, _zeq_db_d_post};
    return 0;
}
