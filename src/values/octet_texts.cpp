// Tables make a pair of digits or a group of four characters one step, with one test for all of them.
#include "values/octet_texts.h"

#include <cstring>

namespace qorvun {
namespace {

constexpr std::string_view kBase64 = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto kBase64Values = [] {
    std::array<int8_t, 256> values{};
    values.fill(-1);
    for (size_t i = 0; i < kBase64.size(); ++i)
        values[static_cast<uint8_t>(kBase64[i])] = static_cast<int8_t>(i);
    return values;
}();

constexpr auto kHexValues = [] {
    std::array<int8_t, 256> values{};
    for (size_t i = 0; i < values.size(); ++i)
        values[i] = static_cast<int8_t>(hex_value(static_cast<uint8_t>(i)));
    return values;
}();

constexpr auto kHexPairs = [] {
    std::array<std::array<char, 2>, 256> pairs{};
    for (size_t i = 0; i < pairs.size(); ++i) pairs[i] = {kHexDigits[i >> 4], kHexDigits[i & 15]};
    return pairs;
}();

char* write_group(uint32_t group, char* out) {
    for (int shift = 18; shift >= 0; shift -= 6) *out++ = kBase64[group >> shift & 63];
    return out;
}

}  // namespace

char* write_hex(std::span<const uint8_t> octets, char* out) {
    for (const uint8_t octet : octets) {
        memcpy(out, kHexPairs[octet].data(), 2);
        out += 2;
    }
    return out;
}

size_t read_hex(std::string_view text, uint8_t* out) {
    const auto digit = [text](size_t i) -> int { return kHexValues[static_cast<uint8_t>(text[i])]; };
    size_t i = 0;
    for (; i + 1 < text.size(); i += 2) {
        const int high = digit(i), low = digit(i + 1);
        if ((high | low) < 0) break;
        *out++ = static_cast<uint8_t>(high << 4 | low);
    }
    if (i < text.size() && digit(i) >= 0) *out = static_cast<uint8_t>(digit(i++) << 4);
    return i;
}

char* write_base64(std::span<const uint8_t> octets, char* out) {
    for (; octets.size() >= 3; octets = octets.subspan(3))
        out = write_group(octets[0] << 16 | octets[1] << 8 | octets[2], out);
    if (octets.empty()) return out;
    out = write_group(octets[0] << 16 | (octets.size() > 1 ? octets[1] << 8 : 0), out);
    out[-1] = '=';
    if (octets.size() == 1) out[-2] = '=';
    return out;
}

int base64_value(uint8_t character) {
    return kBase64Values[character];
}

Base64Read read_base64(std::string_view text, uint8_t* out, Base64Skips skips) {
    const auto value_at = [text](size_t i) { return base64_value(static_cast<uint8_t>(text[i])); };
    size_t octets = 0;
    const auto put = [&](uint32_t group, int count) {
        if (out)
            for (int i = 0; i < count; ++i) out[octets + i] = static_cast<uint8_t>(group >> (16 - 8 * i));
        octets += count;
    };

    uint32_t group = 0;
    int count = 0;  // characters of the group, padding included
    int padding = 0;
    for (size_t i = 0; i < text.size();) {
        if (count == 0 && text.size() - i >= 4) {
            const int whole =
                value_at(i) << 18 | value_at(i + 1) << 12 | value_at(i + 2) << 6 | value_at(i + 3);
            if (whole >= 0) {
                put(static_cast<uint32_t>(whole), 3);
                i += 4;
                continue;
            }
        }
        const int value = value_at(i);
        const auto character = static_cast<uint8_t>(text[i++]);
        const bool isPadding = character == '=';
        if (value < 0 && !isPadding && (skips == Base64Skips::All || character < '+' || character > 'z'))
            continue;
        if (isPadding ? count < 2 : value < 0 || padding > 0) return {octets, i, false};
        padding += isPadding;
        group = group << 6 | static_cast<uint32_t>(isPadding ? 0 : value);
        if (++count < 4) continue;
        put(group, 3 - padding);
        if (padding > 0) return {octets, i, true};
        count = 0;
    }
    return {octets, text.size(), count == 0};
}

}  // namespace qorvun
