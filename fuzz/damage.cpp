// The standard fixes the numbers that std::mt19937_64 gives, but neither those of its distributions nor the
// order in which a call's arguments are evaluated. So of those at most one draws numbers; items between
// braces have an order.
#include "damage.h"

#include <algorithm>
#include <random>
#include <string_view>

namespace qorvun::fuzz {
namespace {

constexpr size_t kLongestHeader = 8;  // among the targets

class Damage {
public:
    explicit Damage(uint64_t number) : random_(number) {}

    size_t below(size_t limit) { return random_() % limit; }

    // Often one of the header, which makes the target's choices.
    void change_octet(std::string& input) {
        const size_t range = one_of({std::min(kLongestHeader, input.size()), input.size(), input.size()});
        char& octet = input[below(range)];
        const int any = static_cast<int>(below(256)), bit = 1 << below(8);
        octet = static_cast<char>(one_of({any, int{edge()}, octet ^ bit, octet + 1, octet - 1}));
    }

    // Something takes the place of a part, or of all from there on, or comes in before it: nothing, a run of
    // one octet, or a part of either text.
    void change_part(std::string& input, std::string_view other) {
        const std::string_view part = part_of(input);
        const size_t at = part.data() - input.data(), rest = input.size() - at;
        const std::string texts[] = {"", std::string(part.size(), edge()), std::string(part_of(input)),
                                     std::string(part_of(other))};
        const size_t replaced = one_of({size_t{0}, size_t{0}, part.size(), part.size(), rest});
        input.replace(at, replaced, one_of(texts));
    }

private:
    template <class T, size_t kCount>
    T one_of(const T (&choices)[kCount]) {
        return choices[below(kCount)];
    }

    char edge() { return one_of({'\x00', '\x01', '\x7F', '\x80', '\xFF'}); }

    // At least one octet, and seldom many.
    std::string_view part_of(std::string_view text) {
        const size_t at = below(text.size());
        const size_t most = size_t{1} << below(7);
        return text.substr(at, 1 + below(most));
    }

    std::mt19937_64 random_;
};

}  // namespace

std::string damaged_input(std::span<const std::string> seeds, uint64_t number) {
    std::string input = seeds[number % seeds.size()];
    if (number < seeds.size()) return input;
    Damage damage(number);
    for (size_t changes = 1 + damage.below(2); changes > 0 && !input.empty(); --changes) {
        const std::string& other = seeds[damage.below(seeds.size())];
        if (damage.below(2))
            damage.change_octet(input);
        else
            damage.change_part(input, other);
    }
    return input;
}

}  // namespace qorvun::fuzz
