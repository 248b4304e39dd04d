// Octets to and from the texts that people store and exchange them as: hexadecimal and base64 (RFC 4648).
//
// A text is read twice by the same reader: first to check it and to count the octets it stands for, then to
// write them. Between two texts they are written to the end of the result and become text from there: every
// text is longer than its octets, so writing never reaches what is still to be read.
#include <algorithm>
#include <array>
#include <cinttypes>
#include <csetjmp>
#include <cstdarg>
#include <cstring>
#include <optional>
#include <span>

#include "core/errors/return_codes.h"
#include "core/world.h"
#include "model/fields.h"
#include "present/characters.h"
#include "qorvun/present.h"

using namespace qorvun;

namespace {

using Octets = std::span<const uint8_t>;

enum class Format : uint8_t { Binary = 1, Hex = 2, Base64 = 4 };

std::optional<Format> format_of(unsigned number) {
    const unsigned format = number & 0xFF;
    if (format != 1 && format != 2 && format != 4) return {};
    return static_cast<Format>(format);
}

// ---- reading: each octet goes to `put`; the result is the position, from 1, where the text is found bad

template <class Put>
size_t read_hex(Octets text, Put put) {
    constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
    int half = -1;  // the first digit of an octet, when there is one
    for (size_t i = 0; i < text.size(); ++i) {
        const int digit = hex_value(text[i]);
        if (digit < 0) {
            if (kWhiteSpace.find(static_cast<char>(text[i])) == kWhiteSpace.npos) return i + 1;
        } else if (half < 0) {
            half = digit;
        } else {
            put(static_cast<uint8_t>(half << 4 | digit));
            half = -1;
        }
    }
    if (half >= 0) put(static_cast<uint8_t>(half << 4));
    return 0;
}

constexpr std::string_view kBase64 = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto kBase64Values = [] {
    std::array<int8_t, 256> values;
    values.fill(-1);
    for (size_t i = 0; i < kBase64.size(); ++i)
        values[static_cast<uint8_t>(kBase64[i])] = static_cast<int8_t>(i);
    return values;
}();

// The first padding ends the text.
template <class Put>
size_t read_base64(Octets text, Put put) {
    uint32_t group = 0;
    int count = 0;  // characters of the group, padding included
    int padding = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const uint8_t character = text[i];
        if (character < '+' || character > 'z') continue;
        const int value = kBase64Values[character];
        const bool isPadding = character == '=';
        if (isPadding ? count < 2 : value < 0 || padding > 0) return i + 1;
        padding += isPadding;
        group = group << 6 | static_cast<uint32_t>(isPadding ? 0 : value);
        if (++count < 4) continue;
        for (int octet = 0; octet < 3 - padding; ++octet)
            put(static_cast<uint8_t>(group >> (16 - 8 * octet)));
        if (padding > 0) return 0;
        count = 0;
    }
    return count ? text.size() : 0;
}

template <class Put>
size_t read(Format format, Octets text, Put put) {
    return format == Format::Hex ? read_hex(text, put) : read_base64(text, put);
}

// ---- writing

size_t written_size(Format format, size_t octets) {
    switch (format) {
        case Format::Hex:
            return 2 * octets;
        case Format::Base64:
            return (octets + 2) / 3 * 4;
        default:
            return octets;
    }
}

void write_hex(Octets octets, uint8_t* out) {
    for (const uint8_t octet : octets) {
        *out++ = kHexDigits[octet >> 4];
        *out++ = kHexDigits[octet & 15];
    }
}

void write_base64(Octets octets, uint8_t* out) {
    for (size_t i = 0; i < octets.size(); i += 3) {
        const size_t count = std::min<size_t>(octets.size() - i, 3);
        uint32_t group = 0;
        for (size_t j = 0; j < 3; ++j) group = group << 8 | (j < count ? octets[i + j] : 0);
        for (size_t j = 0; j < 4; ++j) *out++ = j <= count ? kBase64[group >> (18 - 6 * j) & 63] : '=';
    }
}

void write(Format format, Octets octets, uint8_t* out) {
    if (format == Format::Hex)
        write_hex(octets, out);
    else if (format == Format::Base64)
        write_base64(octets, out);
    else
        memmove(out, octets.data(), octets.size());
}

// ---- messages

constexpr int kEndOfFile = 85, kFileNotOpened = 86;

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
    if (!record || !input || !output) return kBadArgument;
    if (!input->length || !input->value) {
        output->length = 0;
        return kSuccess;
    }
    auto source = format_of(from), target = format_of(to);
    if (!source || !target) {
        set_message(record, "Unknown data format was requested.\n");
        return kNotSupported;
    }
    if (source == target) source = target = Format::Binary;  // the octets go over as they are

    Octets octets(static_cast<const uint8_t*>(input->value), input->length);
    const Octets text = octets;
    size_t count = octets.size();
    if (source != Format::Binary) {
        count = 0;
        if (const size_t position = read(*source, text, [&](uint8_t) { ++count; }))
            return cnvtError(record, kBadInput, "Invalid sequence of octets in the input buffer", position);
    }

    const size_t size = written_size(*target, count);
    if (!output->length || !output->value) {
        output->value = size ? zeqMalloc(record, size) : nullptr;
        if (size && !output->value) return cnvtError(record, kOutOfMemory, "Out of memory");
    } else if (output->length < size) {
        return cnvtError(record, kBufferTooSmall, "Output buffer too small");
    }
    output->length = size;
    if (size == 0) return kSuccess;

    auto* const result = static_cast<uint8_t*>(output->value);
    if (source != Format::Binary) {
        uint8_t* next = result + (size - count);
        octets = {next, count};
        read(*source, text, [&](uint8_t octet) { *next++ = octet; });
    }
    write(*target, octets, result);
    return kSuccess;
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
        {Row::OutputBufferTooSmall, kBufferTooSmall, Positioned, "Output buffer too small"},
        {Row::OutOfMemory, kOutOfMemory, Positioned, "Out of memory"},
        {Row::EndOfInput, kEndOfInput, Positioned, "Unexpected end of input buffer reached"},
        {Row::ZeroBytesRequested, kInternalError, Positioned, "Zero bytes of memory requested"},
        {Row::BlockTooLarge, kInternalError, Positioned,
         "Failed to allocate memory due to too small 'zeqblock' value"},
        {Row::UnknownMemoryObject, kInternalError, Plain, "Unrecognized memory object"},
        {Row::InputFileNotOpened, kFileNotOpened, Named, "Can not open input file: "},
        {Row::EndOfInputFile, kEndOfFile, Named | Positioned, "Unexpected end of input file detected: "},
        {Row::StackOverflow, kInternalError, Plain, undefined},
        {Row::StackInconsistent, kInternalError, Plain, undefined},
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
        longjmp(*static_cast<jmp_buf*>(record->jumpTarget), known ? message->code : kInternalError);
}
