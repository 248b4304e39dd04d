// A printed value in memory. What prints, functions of the application included, does so through zeqPrint; so
// the text is caught there, and the printer knows nothing of it.
#include "core/restore.h"
#include "core/world.h"
#include "qorvun/present.h"

using namespace qorvun;

namespace {

int zeqStrPrint(ZeqGlobal* record, const char* format, va_list arguments);

struct PrintCapture : PrintTarget {
    PrintCapture(char* start, uint64_t octets) : PrintTarget{zeqStrPrint}, text(start), room(octets) {}

    char* const text;
    const uint64_t room;  // with the final NUL
    uint64_t size = 0;    // of the whole text, whether it fitted or not

    bool fitted() const { return size < room; }
};

int zeqStrPrint(ZeqGlobal* record, const char* format, va_list arguments) {
    PrintCapture& capture = static_cast<PrintCapture&>(*world_of(record)->printTarget);
    const uint64_t used = std::min(capture.size, capture.room);
    const int count = vsnprintf(capture.text + used, capture.room - used, format, arguments);
    if (count > 0) capture.size += static_cast<uint64_t>(count);
    return count;
}

int print_into(World& world, PrintCapture& capture, int pdunum, void* value) {
    const Restore outer(world.printTarget);
    world.printTarget = &capture;
    const int code = zeqPrintPDU(world.record, pdunum, value);
    return capture.room && !capture.fitted() ? ZEQ_BUFFER_TOO_SMALL : code;
}

}  // namespace

int zeqPrintPDUToBuffer(ZeqGlobal* record, int pdunum, void* value, DataBuffer* output) {
    if (!record || !value || !output || pdunum < 1) return ZEQ_BAD_ARGUMENT;
    World* const world = world_of(record);
    if (!world) return ZEQ_NO_CONTROL_TABLE;
    if (output->length && output->value) {
        PrintCapture given{static_cast<char*>(output->value), output->length};
        return print_into(*world, given, pdunum, value);
    }

    PrintCapture measured{nullptr, 0};
    if (const int code = print_into(*world, measured, pdunum, value)) return code;
    const uint64_t needed = measured.size + 1;
    if (output->length == 1) {
        output->length = needed;
        return 0;
    }
    PrintCapture allocated{static_cast<char*>(zeqGetMemory(record, needed)), needed};
    if (!allocated.text) return ZEQ_OUT_OF_MEMORY;
    // A display function may give another text than before.
    if (const int code = print_into(*world, allocated, pdunum, value)) {
        zeqFreeMemory(record, allocated.text);
        return code;
    }
    *output = {allocated.size + 1, allocated.text};
    return 0;
}

uint64_t zeqDeterminePDUBufferLength(ZeqGlobal* record, int pdunum, void* value) {
    DataBuffer length{1, nullptr};
    return zeqPrintPDUToBuffer(record, pdunum, value, &length) == 0 ? length.length : 0;
}
