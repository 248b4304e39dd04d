// Text on its way to zeqPrint, which gets it line by line.
#pragma once

#include <algorithm>
#include <charconv>
#include <concepts>
#include <iterator>
#include <string_view>

#include "qorvun/api.h"

namespace qorvun {

class PrintOut {
public:
    explicit PrintOut(ZeqGlobal* world) : world_(world) {}

    void add(char character) {
        if (character == '\0') return;  // the rest of the line would be lost behind it
        // A hook that gets a long line in pieces finds whole UTF-8 sequences in each.
        if (size_ + 4 > kLongest && (character & 0xC0) != 0x80) finish();
        line_[size_++] = character;
        if (character == '\n' || size_ == kLongest) finish();
    }
    void add(std::string_view text) {
        for (const char character : text) add(character);
    }
    void add(size_t count, char character) {
        while (count-- > 0) add(character);
    }
    void add_number(std::integral auto number) {
        char digits[20];
        add({digits, std::to_chars(digits, std::end(digits), number).ptr});
    }

    // Nesting that only an attacker would write stops moving to the right, or its blanks would fill the disk.
    void add_indent(size_t depth, size_t step) { add(std::min<size_t>(depth, 500) * step, ' '); }

    // Hands over a last line that has no end. Not left to a destructor, since a print hook may throw.
    void finish() {
        if (size_ == 0) return;
        line_[size_] = '\0';
        size_ = 0;
        zeqPrint(world_, "%s", line_);
    }

private:
    static constexpr size_t kLongest = 2048;

    ZeqGlobal* world_;
    size_t size_ = 0;
    char line_[kLongest + 1];
};

// The text as it is, but for the carriage returns of its line ends.
inline void print_lines(PrintOut& out, std::string_view text) {
    for (size_t i = 0; i < text.size(); ++i)
        if (!text.substr(i).starts_with("\r\n")) out.add(text[i]);
}

}  // namespace qorvun
