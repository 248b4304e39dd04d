// The print funnel: all text of the library leaves through zeqPrint.
#include <cstdarg>
#include <cstring>

#include "core/application_call.h"

using namespace qorvun;

namespace {

int intern_print(FILE* stream, const char* format, va_list arguments) {
    // The flush after each text lets it reach the file even if the process dies soon after.
    if (!stream) return 0;
    const int count = vfprintf(stream, format, arguments);
    fflush(stream);
    return count;
}

// A function with `...` can't be handed a va_list. It gets as many words and doubles as registers may hold,
// in order: those that the format consumes, then zeros.
class PlainArguments {
public:
    // Reads the format just far enough to tell words from doubles. "%*d %s %.2f" gives three
    // words, the width among them, and one double.
    PlainArguments(const char* format, va_list arguments) {
        while ((format = strchr(format, '%'))) {
            // The test for the end must come first: strchr also finds the nul that ends its set,
            // and the scan would run past the format.
            for (++format; *format && strchr("-+ #0'123456789.*hlLqjzt", *format); ++format)
                if (*format == '*') add_word(arguments);
            if (!*format) break;
            if (strchr("aAeEfFgG", *format))
                add_real(arguments);
            else if (*format != '%')
                add_word(arguments);
            // Steps over the conversion, so that the second sign of "%%" doesn't begin another
            // one.
            ++format;
        }
    }

    template <class Print, class... Leading>
    int pass_to(Print print, Leading... leading) const {
        // How words and doubles were mixed in the format is lost here. This works where a calling
        // convention passes the two in separate registers, as on x86-64 Linux.
        const auto& [a, b, c, d, e, f, g, h] = words_;
        const auto& [i, j, k, l, m, n, o, p] = reals_;
        return print(leading..., a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p);
    }

private:
    // On x86-64 Linux a va_list is an array, so va_arg here advances the constructor's list too. A
    // ninth word is left out.
    void add_word(va_list arguments) {
        if (wordCount_ < std::size(words_)) words_[wordCount_++] = va_arg(arguments, long);
    }
    void add_real(va_list arguments) {
        if (realCount_ < std::size(reals_)) reals_[realCount_++] = va_arg(arguments, double);
    }

    long words_[8] = {};
    double reals_[8] = {};
    size_t wordCount_ = 0;
    size_t realCount_ = 0;
};

}  // namespace

int zeqPrint(ZeqGlobal* record, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    World* const world = world_of(record);
    // Lives until the function returns, and so spans whichever hook is called.
    std::optional<ApplicationTurn> turn;
    if (world && world->in_call()) turn.emplace(*world);
    // A lambda, so that every way out of it still passes va_end. Just one branch runs, as the list
    // can be read only once.
    const auto print = [&]() -> int {
        if (!record) return intern_print(stdout, format, arguments);
        if (world && world->printTarget) return world->printTarget->print(record, format, arguments);
        if (world && world->userVprintHook) return world->userVprintHook(record, format, arguments);
        if (world && world->userPrintHook)
            return PlainArguments(format, arguments).pass_to(world->userPrintHook, record, format);
        // For fprintf the list can go to vfprintf as it is, without the limit of eight words and
        // eight doubles.
        if (!record->printFunction || record->printFunction == fprintf)
            return intern_print(record->traceStream, format, arguments);
        if (!record->traceStream) return 0;
        return PlainArguments(format, arguments).pass_to(record->printFunction, record->traceStream, format);
    };
    const int count = print();
    va_end(arguments);
    return count;
}

// ---- trace file

int zeqOpenTraceFile(ZeqGlobal* record, const char* path) {
    World* world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    if (world->traceFile) return ZEQ_TRACE_FILE_ALREADY_OPEN;
    // A null path ends like a failed fopen, and the record keeps its stream.
    world->traceFile = path ? fopen(path, "wt") : nullptr;
    if (!world->traceFile) return ZEQ_TRACE_FILE_NOT_OPENED;
    world->savedTraceStream = record->traceStream;
    record->traceStream = world->traceFile;
    return 0;
}

int zeqCloseTraceFile(ZeqGlobal* record) {
    World* world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    // Closing twice does no harm: the second call finds no file and reports success.
    if (!world->traceFile) return 0;
    // The application may have chosen another stream meanwhile.
    if (record->traceStream == world->traceFile) record->traceStream = world->savedTraceStream;
    const bool closed = fclose(world->traceFile) == 0;
    // Forgotten even if fclose failed, since the stream can't be used after it in either case.
    world->traceFile = nullptr;
    return closed ? 0 : ZEQ_TRACE_FILE_NOT_CLOSED;
}
