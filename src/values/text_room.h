// A text that is written into a room of a given size. What no longer fits is only counted, so a text is
// measured by writing it into an empty room.
#pragma once

#include <algorithm>
#include <charconv>
#include <concepts>
#include <cstddef>
#include <iterator>
#include <span>
#include <string_view>

namespace qorvun {

class TextRoom {
public:
    explicit TextRoom(std::span<char> room) : room_(room) {}

    void add(std::string_view piece) {
        std::copy_n(piece.data(), fitting(piece.size()), room_.data() + used());
        size_ += piece.size();
    }
    void add(size_t count, char character) {
        std::fill_n(room_.data() + used(), fitting(count), character);
        size_ += count;
    }
    void add(char character) { add(1, character); }
    void add_number(std::integral auto number) {
        char digits[20];
        add({digits, std::to_chars(digits, std::end(digits), number).ptr});
    }

    // Of the whole text, whether it fitted or not.
    size_t size() const { return size_; }

private:
    size_t used() const { return std::min(size_, room_.size()); }
    size_t fitting(size_t count) const { return std::min(count, room_.size() - used()); }

    std::span<char> room_;
    size_t size_ = 0;
};

}  // namespace qorvun
