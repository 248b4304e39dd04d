// Octets to and from the texts that people store and exchange them as: hexadecimal and base64 (RFC 4648).
//
// A text is read twice by the same reader: first to check it and to count the octets it stands for, then to
// write them. Between two texts they are written to the end of the result and become text from there: every
// text is longer than its octets, so writing never reaches what is still to be read.
#include <algorithm>
#include <cinttypes>
#include <csetjmp>
#include <cstdarg>
#include <cstring>
#include <optional>
#include <span>

#include "core/inner_call.h"
#include "core/world.h"
#include "model/fields.h"
#include "qorvun/present.h"
#include "values/octet_texts.h"

using namespace qorvun;

namespace {

using Octets = std::span<const uint8_t>;

enum class Format : uint8_t { Binary = ZEQ_FORMAT_BINARY, Hex = ZEQ_FORMAT_HEX, Base64 = ZEQ_FORMAT_BASE64 };

std::optional<Format> format_of(unsigned number) {
    const unsigned format = number & 0xFF;
    if (format != 1 && format != 2 && format != 4) return {};
    return static_cast<Format>(format);
}

// ---- reading: without `out` the octets are only counted

struct Reading {
    size_t octets;
    size_t fault;  // the position, from 1, where the text is found bad; 0: nowhere
};

Reading read_spaced_hex(std::string_view text, uint8_t* out) {
    constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
    size_t digits = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const int digit = hex_value(static_cast<uint8_t>(text[i]));
        if (digit < 0) {
            if (kWhiteSpace.find(text[i]) == kWhiteSpace.npos) return {0, i + 1};
            continue;
        }
        if (out) out[digits / 2] = static_cast<uint8_t>(digits % 2 ? out[digits / 2] | digit : digit << 4);
        ++digits;
    }
    return {(digits + 1) / 2, 0};
}

Reading read(Format format, std::string_view text, uint8_t* out) {
    if (format == Format::Hex) return read_spaced_hex(text, out);
    const Base64Read read = read_base64(text, out, Base64Skips::OutOfRange);
    return {read.octets, read.good ? 0 : read.taken};
}

// ---- writing

size_t written_size(Format format, size_t octets) {
    switch (format) {
        case Format::Hex:
            return 2 * octets;
        case Format::Base64:
            return base64_size(octets);
        default:
            return octets;
    }
}

void write(Format format, Octets octets, uint8_t* out) {
    if (format == Format::Hex)
        write_hex(octets, reinterpret_cast<char*>(out));
    else if (format == Format::Base64)
        write_base64(octets, reinterpret_cast<char*>(out));
    else
        memmove(out, octets.data(), octets.size());
}

// ---- messages

[[gnu::format(printf, 2, 3)]] void set_message(ZeqGlobal* record, const char* format, ...) {
    if (World* world = world_of(record)) free_ext_errMsg(*world);
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(record->messageBuffer, sizeof record->messageBuffer, format, arguments);
    va_end(arguments);
}

int cnvtError(ZeqGlobal* record, int code, const char* text, size_t position = 0) {
    set_message(record, "%s.  Input position %zu.\n", text, position);
    return code;
}

}  // namespace

int zeqConvertData(ZeqGlobal* record, DataBuffer* input, unsigned from, DataBuffer* output, unsigned to) {
    if (!record || !input || !output) return ZEQ_BAD_ARGUMENT;
    if (World* const world = world_of(record); world && world->in_call())
        return run_inner_call(*world, [=] { return zeqConvertData(record, input, from, output, to); });
    if (!input->length || !input->value) {
        output->length = 0;
        return ZEQ_SUCCESS;
    }
    auto source = format_of(from), target = format_of(to);
    if (!source || !target) {
        set_message(record, "Unknown data format was requested.\n");
        return ZEQ_NOT_SUPPORTED;
    }
    if (source == target) source = target = Format::Binary;  // the octets go over as they are

    Octets octets(static_cast<const uint8_t*>(input->value), input->length);
    const std::string_view text(static_cast<const char*>(input->value), input->length);
    size_t count = octets.size();
    if (source != Format::Binary) {
        const Reading reading = read(*source, text, nullptr);
        if (reading.fault)
            return cnvtError(record, ZEQ_BAD_INPUT, "Invalid sequence of octets in the input buffer",
                             reading.fault);
        count = reading.octets;
    }

    const size_t size = written_size(*target, count);
    if (!output->length || !output->value) {
        output->value = size ? zeqMalloc(record, size) : nullptr;
        if (size && !output->value) return cnvtError(record, ZEQ_OUT_OF_MEMORY, "Out of memory");
    } else if (output->length < size) {
        return cnvtError(record, ZEQ_BUFFER_TOO_SMALL, "Output buffer too small");
    }
    output->length = size;
    if (size == 0) return ZEQ_SUCCESS;

    auto* const result = static_cast<uint8_t*>(output->value);
    if (source != Format::Binary) {
        octets = {result + (size - count), count};
        read(*source, text, result + (size - count));
    }
    write(*target, octets, result);
    return ZEQ_SUCCESS;
}

// For memory managers that report through the world's jump target.
void zeqCnvtError(ZeqGlobal* record, uint32_t row, void* argument) {
    enum Form : uint8_t { Plain = 0, Positioned = 1, Named = 2 };
    struct Message {
        Row row;
        int code;
        uint8_t form;
        const char* text;
    };
    constexpr const char* undefined = "Undefined memory-management error";
    constexpr Message messages[] = {
        {Row::OutputBufferTooSmall, ZEQ_BUFFER_TOO_SMALL, Positioned, "Output buffer too small"},
        {Row::OutOfMemory, ZEQ_OUT_OF_MEMORY, Positioned, "Out of memory"},
        {Row::EndOfInput, ZEQ_END_OF_INPUT, Positioned, "Unexpected end of input buffer reached"},
        {Row::ZeroBytesRequested, ZEQ_INTERNAL_ERROR, Positioned, "Zero bytes of memory requested"},
        {Row::BlockTooLarge, ZEQ_INTERNAL_ERROR, Positioned,
         "Failed to allocate memory due to too small 'zeqblock' value"},
        {Row::UnknownMemoryObject, ZEQ_INTERNAL_ERROR, Plain, "Unrecognized memory object"},
        {Row::InputFileNotOpened, ZEQ_INPUT_NOT_AVAILABLE, Named, "Can not open input file: "},
        {Row::EndOfInputFile, ZEQ_END_OF_FILE, Named | Positioned, "Unexpected end of input file detected: "},
        {Row::StackOverflow, ZEQ_INTERNAL_ERROR, Plain, undefined},
        {Row::StackInconsistent, ZEQ_INTERNAL_ERROR, Plain, undefined},
    };
    if (!record) return;
    const auto* const message = std::ranges::find(messages, static_cast<Row>(row), &Message::row);
    const bool known = message != std::end(messages);
    if (!known) {
        set_message(record, "%s %" PRId64 ".\n", undefined, argument ? load<int64_t>(argument) : 0);
    } else {
        const char* const name = message->form & Named && argument ? static_cast<char*>(argument) : "";
        if (message->form & Positioned)
            set_message(record, "%s%s at input position %" PRIu64 ".\n", message->text, name,
                        record->byteOffset);
        else
            set_message(record, "%s%s.\n", message->text, name);
    }
    if (record->jumpTarget)
        longjmp(*static_cast<jmp_buf*>(record->jumpTarget), known ? message->code : ZEQ_INTERNAL_ERROR);
}
