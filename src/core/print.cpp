// The print funnel: all text of the library leaves through zeqPrint.
#include <cstdarg>

#include "core/world.h"

using qorvun::World;
using qorvun::world_of;

namespace {

int intern_print(FILE* stream, const char* format, va_list arguments) {
    if (!stream) return 0;
    const int count = vfprintf(stream, format, arguments);
    fflush(stream);
    return count;
}

// Hooks and print functions take their arguments as eight words. Only those that the format consumes are
// there.
class EightWords {
public:
    EightWords(const char* format, va_list arguments) {
        size_t used = 0;
        for (const char* at = format; *at && used < std::size(word); ++at) {
            if (*at != '%') continue;
            for (++at; *at && !is_conversion(*at); ++at)
                if (*at == '*' && used < std::size(word)) word[used++] = va_arg(arguments, long);
            if (!*at) break;
            if (*at != '%' && used < std::size(word)) word[used++] = va_arg(arguments, long);
        }
    }
    long word[8] = {};

private:
    static bool is_conversion(char c) {
        return (c >= 'a' && c <= 'z' && c != 'l' && c != 'h' && c != 'z' && c != 'j') ||
               (c >= 'A' && c <= 'Z') || c == '%';
    }
};

}  // namespace

int zeqPrint(ZeqGlobal* record, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const World* world = world_of(record);
    const auto print = [&]() -> int {
        if (!record) return intern_print(stdout, format, arguments);
        if (world && record->controlTable && world->userVprintHook)
            return world->userVprintHook(record, format, arguments);
        const bool hasHook = world && record->controlTable && world->userPrintHook;
        const bool plain = !record->printFunction || record->printFunction == fprintf;
        if (!hasHook && plain) return intern_print(record->traceStream, format, arguments);
        if (!hasHook && !record->traceStream) return 0;
        const auto [a, b, c, d, e, f, g, h] = EightWords(format, arguments).word;
        if (hasHook) return world->userPrintHook(record, format, a, b, c, d, e, f, g, h);
        return record->printFunction(record->traceStream, format, a, b, c, d, e, f, g, h);
    };
    const int count = print();
    va_end(arguments);
    return count;
}

// ---- trace file

namespace {

enum Code : int { kBadArgument = 6, kNotOpened = 27, kAlreadyOpen = 28, kNotClosed = 46 };

}  // namespace

int zeqOpenTraceFile(ZeqGlobal* record, const char* path) {
    World* world = world_of(record);
    if (!world) return kBadArgument;
    if (world->savedTraceStream) return kAlreadyOpen;
    FILE* file = fopen(path, "wt");
    if (!file) return kNotOpened;
    world->savedTraceStream = record->traceStream;
    record->traceStream = file;
    return 0;
}

int zeqCloseTraceFile(ZeqGlobal* record) {
    World* world = world_of(record);
    if (!world) return kBadArgument;
    if (!world->savedTraceStream) return 0;
    const bool closed = fclose(record->traceStream) == 0;
    record->traceStream = world->savedTraceStream;
    world->savedTraceStream = nullptr;
    return closed ? 0 : kNotClosed;
}
