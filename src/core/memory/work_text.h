// A text that grows in work memory.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <string_view>

#include "core/memory/memory.h"

namespace qorvun {

// After each change a nul stands behind the last character. It lies in reserved room that size()
// doesn't count, so the next piece overwrites it.
class WorkText {
public:
    explicit WorkText(World& world) : text_(world, 64) { text_[0] = 0; }

    void add(std::string_view piece) {
        text_.append(piece.data(), piece.size());
        end_with_nul();
    }
    void add(size_t count, char character) {
        text_.resize(text_.size() + count);
        memset(text_.end() - count, character, count);
        end_with_nul();
    }
    // The format is argument 2, because the object itself counts as the first.
    [[gnu::format(printf, 2, 3)]] void print(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        // Measuring uses up the list, so the writing pass needs its own.
        va_list again;
        va_copy(again, arguments);
        const auto size = static_cast<size_t>(vsnprintf(nullptr, 0, format, arguments));
        // For "%d" and 123 the size is 3: four octets are reserved, as vsnprintf writes a nul too,
        // and the text grows by three.
        text_.reserve_more(size + 1);
        vsnprintf(text_.end(), size + 1, format, again);
        text_.resize(text_.size() + size);
        va_end(again);
        va_end(arguments);
    }

    const char* c_str() const { return text_.data(); }
    size_t size() const { return text_.size(); }

private:
    void end_with_nul() {
        text_.reserve_more(1);
        *text_.end() = 0;
    }

    WorkString text_;
};

}  // namespace qorvun
