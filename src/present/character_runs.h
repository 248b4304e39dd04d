// Character strings in value notation (X.680 41.8): runs of printable characters stand between quotation
// marks, the others alone, as {column, row} of their code table or as {group, plane, row, cell}.
#pragma once

#include "model/type.h"
#include "present/characters.h"
#include "values/text_room.h"

namespace qorvun {

enum class LoneCharacter : bool { Tuple, Quadruple };

struct CharacterStyle {
    std::string_view comma;  // between items, and between the numbers of one
    bool doublesQuotes = false;
    bool countsOpeningQuotes = false;
    uint64_t width = kNone;
};

// `Text` is a PrintOut or a TextRoom.
template <class Text>
class CharacterRuns {
public:
    CharacterRuns(Text& text, const CharacterStyle& style) : text_(text), style_(style) {}

    // False when the width has no room for the character.
    bool add(uint32_t character, LoneCharacter form) {
        return is_printable(character) ? add_to_run(static_cast<char>(character))
                                       : add_alone(character, form);
    }
    void cut() { text_.add(open_ ? " ..." : "..."); }
    void finish() {
        if (open_) text_.add('"');
    }

private:
    bool has_room(size_t size) const { return size_ + size <= style_.width; }

    void separate() {
        if (isFirst_) return;
        text_.add(style_.comma);
        size_ += style_.comma.size();
    }

    bool add_to_run(char character) {
        if (!open_) {
            separate();
            if (!has_room(2)) return false;
            text_.add('"');
            size_ += style_.countsOpeningQuotes;
            open_ = true;
            isFirst_ = false;
        }
        if (!has_room(1)) return false;
        ++size_;
        if (character == '"' && style_.doublesQuotes) text_.add('"');
        text_.add(character);
        return true;
    }

    bool add_alone(uint32_t character, LoneCharacter form) {
        if (open_) {
            text_.add('"');
            ++size_;
            open_ = false;
        }
        separate();
        char room[32];
        TextRoom item(room);
        const unsigned bits = form == LoneCharacter::Tuple ? 4 : 8;
        for (unsigned shift = form == LoneCharacter::Tuple ? 8 : 32; shift > 0;) {
            shift -= bits;
            item.add(item.size() == 0 ? "{" : style_.comma);
            item.add_number(character >> shift & ((1u << bits) - 1));
        }
        item.add('}');
        if (!has_room(item.size())) return false;
        size_ += item.size();
        text_.add(std::string_view(room, item.size()));
        isFirst_ = false;
        return true;
    }

    Text& text_;
    const CharacterStyle style_;
    uint64_t size_ = 0;
    bool open_ = false;
    bool isFirst_ = true;
};

// Braces stand around items of both sorts, and around several that stand alone.
class BraceRule {
public:
    void see(uint32_t character) {
        if (is_printable(character))
            hasRun_ = true;
        else
            ++alone_;
    }
    bool needs_braces() const { return alone_ > 1 || (alone_ == 1 && hasRun_); }

private:
    bool hasRun_ = false;
    uint64_t alone_ = 0;
};

}  // namespace qorvun
