// Hex dumps of encodings: compact, or with offsets and a column of characters when debug output asks for it.
#include <algorithm>
#include <cstdio>
#include <span>

#include "core/world.h"
#include "present/notation.h"
#include "present/print_out.h"
#include "qorvun/present.h"

using namespace qorvun;

namespace {

// "01020304 05060708 ", 32 octets to a line
void print_compact(PrintOut& out, std::span<const uint8_t> octets) {
    size_t count = 0;
    for (const uint8_t octet : octets) {
        add_octet(out, octet);
        // The count is raised before the test, so the 32nd octet is followed by a line end and not
        // also by a blank. Six octets give "01020304 0506".
        if (++count % 32 == 0)
            out.add('\n');
        else if (count % 4 == 0)
            out.add(' ');
    }
    // A full last line has been ended in the loop; another line end would leave an empty line.
    if (count % 32 != 0) out.add('\n');
}

// "#   000010:   4142 4344 4546 4748 494A 4B4C 4D4E 4F50    ABCDEFGHIJKLMNOP"
void print_with_offsets(PrintOut& out, std::span<const uint8_t> octets) {
    constexpr size_t kRow = 16;
    constexpr size_t kCharacterColumn = 43;
    for (size_t offset = 0; offset < octets.size(); offset += kRow) {
        const auto row = octets.subspan(offset, std::min(kRow, octets.size() - offset));
        char start[32];
        snprintf(start, sizeof start, "#   %06zx:   ", offset);
        out.add(start);
        size_t column = 0;
        for (size_t i = 0; i < row.size(); ++i, column += 2) {
            if (i != 0 && i % 2 == 0) {
                out.add(' ');
                ++column;
            }
            add_octet(out, row[i]);
        }
        // A full row takes 32 digits and 7 blanks, 39 columns, so 4 blanks follow; a row of 3
        // octets takes 7 and gets 36.
        out.add(kCharacterColumn - column, ' ');
        for (const uint8_t octet : row) out.add(printable_or(octet, '.'));
        out.add('\n');
    }
}

}  // namespace

void zeqPrintHex(ZeqGlobal* record, const unsigned char* octets, long length) {
    // A negative length must stop here, since the cast to size_t would make it huge.
    if (!record || !octets || length <= 0) return;
    const World* world = world_of(record);
    PrintOut out(record);
    const auto print = world && world->debugFlags & ZEQ_DEBUG_OFFSETS ? print_with_offsets : print_compact;
    // Both printers end with a line end, which makes PrintOut hand over its line, so no finish()
    // is needed.
    print(out, {octets, static_cast<size_t>(length)});
}
