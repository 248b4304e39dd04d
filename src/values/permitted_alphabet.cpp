// The tree lies in preorder: an entry, its left subtree, its right subtree. An entry is a control word and
// its characters; in tables with indexes a further word stands before each control word.
#include "values/permitted_alphabet.h"

#include <algorithm>

#include "qorvun/per.h"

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

    // ---- of tables with indexes

    uint32_t index() const { return control_[-1]; }  // of the lowest character
    uint32_t count() const {
        if (form() == Form::List) return std::max(list_size(), 2u) - 2;
        return form() == Form::Range ? control_[2] - lowest() + 1 : form() == Form::Character;
    }
    uint32_t character(uint32_t i) const { return form() == Form::List ? control_[1 + i] : lowest() + i; }
    uint32_t highest() const { return character(count() - 1); }
    // Of a character that it holds.
    uint32_t position_of(uint32_t character) const {
        if (form() != Form::List) return character - lowest();
        return static_cast<uint32_t>(std::find(control_ + 1, control_ + 1 + count(), character) -
                                     (control_ + 1));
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

// The entry that `holds` what is sought, which lies in the left subtree of those that it `is_below`.
template <class IsBelow, class Holds>
std::optional<Entry> search(const uint32_t* alphabet, IsBelow is_below, Holds holds) {
    const uint32_t indexWords = alphabet[0] != ~uint32_t{0};
    Entry entry(alphabet + 1);
    for (;;) {
        if (entry.form() != Form::Empty && is_below(entry)) {
            if (!entry.has_left()) return std::nullopt;
            entry = entry.left(indexWords);
        } else {
            if (holds(entry)) return entry;
            if (entry.right_step() == 0) return std::nullopt;
            entry = entry.right();
        }
    }
}

std::optional<Entry> entry_with(const uint32_t* alphabet, uint32_t character) {
    return search(
        alphabet, [character](const Entry& entry) { return character < entry.lowest(); },
        [character](const Entry& entry) { return entry.holds(character); });
}

// Calls `emit(word)` for the flat form of the entries from the character with that index on.
template <class Emit>
void flatten(Entry entry, uint32_t& index, Emit emit) {
    for (;; entry = entry.right()) {
        if (entry.form() != Form::Empty && index < entry.index()) {
            if (!entry.has_left()) return;
            flatten(entry.left(1), index, emit);
        }
        if (entry.count()) {
            emit(entry.lowest());
            if (entry.form() == Form::Range) {
                emit('.');
                emit('.');
            }
            if (entry.form() != Form::Character) emit(entry.highest());
            index = entry.index() + entry.count();
        }
        if (entry.right_step() == 0) return;
    }
}

}  // namespace

bool zeqCharIsPermitted(const uint32_t* alphabet, uint32_t character) {
    return entry_with(alphabet, character).has_value();
}

std::optional<uint32_t> zeqIndexByChar(const uint32_t* alphabet, uint32_t character) {
    const std::optional<Entry> entry = entry_with(alphabet, character);
    return entry ? std::optional(entry->index() + entry->position_of(character)) : std::nullopt;
}

std::optional<uint32_t> zeqCharByIndex(const uint32_t* alphabet, uint32_t index) {
    const std::optional<Entry> found = search(
        alphabet, [index](const Entry& entry) { return index < entry.index(); },
        [index](const Entry& entry) { return index - entry.index() < entry.count(); });
    return found ? std::optional(found->character(index - found->index())) : std::nullopt;
}

uint32_t zeqMaxChar(const uint32_t* alphabet) {
    uint32_t largest = 0;
    for (Entry entry(alphabet + 1); entry.form() != Form::Empty; entry = entry.right()) {
        if (entry.count()) largest = entry.highest();
        if (entry.right_step() == 0) break;
    }
    return largest;
}

}  // namespace qorvun

void zeqMultiPlaneAlphabetLength(const uint32_t* alphabet, uint32_t* index, uint32_t* words) {
    flatten(qorvun::Entry(alphabet + 1), *index, [words](uint32_t) { ++*words; });
}

void zeqMultiPlaneAlphabet(const uint32_t* alphabet, uint32_t* index, uint32_t** output) {
    flatten(qorvun::Entry(alphabet + 1), *index, [output](uint32_t word) { *(*output)++ = word; });
}
