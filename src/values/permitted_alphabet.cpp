// The tree lies in preorder: an entry, its left subtree, its right subtree. An entry is a control word and
// its characters; in tables with indexes a further word stands before each control word.
#include "values/permitted_alphabet.h"

namespace qorvun {
namespace {

enum class Form { Character, Range, List, Empty };

class Entry {
public:
    explicit Entry(const uint32_t* control) : control_(control) {}

    uint32_t lowest() const { return control_[1]; }
    bool holds(uint32_t character) const {
        switch (form()) {
            case Form::Character:
                return character == lowest();
            case Form::Range:
                return character >= lowest() && character <= control_[2];
            case Form::List:
                for (uint32_t i = 1; i + 1 < list_size(); ++i) {
                    if (character == control_[i]) return true;
                }
                return false;
            default:
                return false;
        }
    }

    Form form() const { return static_cast<Form>(*control_ >> 30); }
    bool has_left() const { return (*control_ >> 25 & 1) != 0; }
    uint32_t right_step() const { return *control_ & 0xFFFF; }  // 0: none

    // `indexWords` is the number of words before each control word.
    Entry left(uint32_t indexWords) const {
        const uint32_t size = form() == Form::List ? list_size() : form() == Form::Range ? 3 : 2;
        return Entry(control_ + size + indexWords);
    }
    Entry right() const { return Entry(control_ + right_step()); }

private:
    uint32_t list_size() const { return *control_ >> 26 & 7; }

    const uint32_t* control_;
};

}  // namespace

bool zeqCharIsPermitted(const uint32_t* alphabet, uint32_t character) {
    const uint32_t indexWords = alphabet[0] != ~uint32_t{0};
    Entry entry(alphabet + 1);
    for (;;) {
        if (entry.form() != Form::Empty && character < entry.lowest()) {
            if (!entry.has_left()) return false;
            entry = entry.left(indexWords);
        } else {
            if (entry.holds(character)) return true;
            if (entry.right_step() == 0) return false;
            entry = entry.right();
        }
    }
}

}  // namespace qorvun
