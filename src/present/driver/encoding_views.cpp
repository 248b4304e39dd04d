// Encodings as the test driver's log shows them: complete where that helps, shortened where they repeat
// themselves, and free of control characters.
#include <cstdio>
#include <span>

#include "present/print_out.h"
#include "qorvun/present.h"
#include "qorvun/test_driver.h"
#include "values/octet_texts.h"

using namespace qorvun;

namespace {

void add_hex(PrintOut& out, uint8_t octet) {
    char digits[2];
    write_hex({&octet, 1}, digits);
    out.add({digits, 2});
}

void add_visible(PrintOut& out, char character) {
    const auto octet = static_cast<uint8_t>(character);
    const bool isControl = octet < 0x20 || octet == 0x7F;
    if (!isControl || octet == '\t' || octet == '\n' || octet == '\r') return out.add(character);
    out.add("\\x");
    add_hex(out, octet);
}

// Eight groups of four octets to a line. A folded run fills whole groups, so that the columns stay.
void print_compact(PrintOut& out, std::span<const uint8_t> octets) {
    constexpr size_t kShortestFold = 14, kGroup = 9, kLine = 8 * kGroup;  // a group ends with its separator
    size_t column = 0;
    while (!octets.empty()) {
        const uint8_t octet = octets[0];
        const auto run = static_cast<size_t>(
            std::ranges::find_if(octets, [octet](uint8_t other) { return other != octet; }) - octets.begin());
        add_hex(out, octet);
        column += 2;
        if (run >= kShortestFold) {
            char fold[40];
            column += static_cast<size_t>(snprintf(fold, sizeof fold, "...(length=%zu) ", run));
            out.add(fold);
            for (; column % kGroup != kGroup - 1; ++column) out.add(' ');
        }
        octets = octets.subspan(run >= kShortestFold ? run : 1);
        if (column % kGroup != kGroup - 1) continue;
        out.add(++column < kLine ? ' ' : '\n');
        if (column >= kLine) column = 0;
    }
    if (column) out.add('\n');
}

}  // namespace

void zeqPrintEncodedMessage(ZeqGlobal* world, const uint8_t* octets, uint64_t length) {
    constexpr uint64_t kLong = 1024;
    if (!world || !octets) return;
    if (length < kLong) return zeqPrintHex(world, octets, static_cast<long>(length));
    PrintOut out(world);
    print_compact(out, {octets, length});
}

void zeqPrintXmlEncodedMessage(ZeqGlobal* world, const char* text, uint64_t length) {
    constexpr uint64_t kLongestContent = 1024;
    if (!world || !text) return;
    PrintOut out(world);
    bool inMarkup = false;
    uint64_t content = 0;  // octets since the last markup
    for (uint64_t i = 0; i < length; ++i) {
        inMarkup |= text[i] == '<';
        content = inMarkup ? 0 : content + 1;
        inMarkup &= text[i] != '>';
        const bool isLast = i + 1 == length;
        if (content <= kLongestContent + isLast)
            add_visible(out, text[i]);
        else if (content == kLongestContent + 1)
            out.add("...");
    }
    out.finish();
}

void zeqPrintJsonEncodedMessage(ZeqGlobal* world, const char* text, uint64_t length) {
    if (!world || !text) return;
    PrintOut out(world);
    for (const char character : std::string_view(text, length)) add_visible(out, character);
    out.finish();
}
