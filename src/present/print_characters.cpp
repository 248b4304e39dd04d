// Character strings of every alphabet and form. A first look at the whole text finds whether it needs braces,
// and whether text that should be UTF-8 is.
#include "model/utf8.h"
#include "present/character_runs.h"
#include "present/notation.h"
#include "present/value_out.h"

namespace qorvun {

namespace {

// Writes a character string between quotes, as runs within braces, or as hexadecimal octets.
// print() makes two passes with the same walk: examine() goes through each_piece and
// each_character to set isEmpty_, isMalformed_ and braces_, then print_runs() or print_octets()
// goes through them again to write. The second pass depends on those fields, so examine() has to
// come first. Each character is decoded within one piece.
enum class Alphabet : uint8_t { Octets, Utf8, Wide };

Alphabet alphabet_of(const TypeRef& type) {
    if (type.traits().unit > 1) return Alphabet::Wide;
    return holds_utf8(type.record()) ? Alphabet::Utf8 : Alphabet::Octets;
}

class CharacterString {
public:
    CharacterString(ValueOut& out, const ValueRef& value)
        : out_(out),
          value_(value),
          alphabet_(alphabet_of(value.type)),
          inSegments_(value.type.traits().segment != Kind::Skipped) {}

    void print() {
        // A segmented string without segments prints nothing at all, whereas a one-piece string
        // with a NULL pointer reads as empty and prints "".
        if (inSegments_ && !load<void*>(value_.place)) return;
        examine();
        if (isEmpty_) return out_.add("\"\"");
        if (isMalformed_) return print_octets();
        if (braces_.needs_braces()) out_.add('{');
        print_runs();
        if (braces_.needs_braces()) out_.add('}');
    }

private:
    // Until `visit` has seen enough.
    template <class Visit>
    void each_piece(Visit visit) const {
        if (!inSegments_) {
            // The visitor's answer is dropped, as no further piece could follow.
            visit(readable_string(out_.world, value_));
            return;
        }
        for (const StringView segment : Segments(value_))
            if (!visit(readable(segment))) return;
    }

    // The length 0 means that the octets are no character.
    template <class Visit>
    bool each_character(const StringView& piece, Visit visit) const {
        for (auto octets = octets_of(piece); !octets.empty();) {
            const Utf8Character character =
                alphabet_ == Alphabet::Utf8
                    ? getUTF8CharAsUINT32(octets)
                    : Utf8Character{static_cast<uint32_t>(zeq_get_uint(octets.data(), piece.unit)),
                                    piece.unit};
            // A visitor must answer false to the length 0: dropping no octets would repeat the
            // same character forever.
            if (!visit(character)) return false;
            octets = octets.subspan(character.length);
        }
        return true;
    }

    void examine() {
        each_piece([this](const StringView& piece) {
            // An empty piece lets each_character return true, so the walk goes on to later
            // segments.
            isEmpty_ = isEmpty_ && piece.count == 0;
            return each_character(piece, [this](const Utf8Character& character) {
                isMalformed_ = character.length == 0;
                if (!isMalformed_) braces_.see(character.code);
                // Segments are looked at no further than it takes to know.
                return !isMalformed_ && !(inSegments_ && braces_.needs_braces());
            });
        });
    }

    void print_octets() const {
        each_piece([this](const StringView& piece) {
            // Each piece gets quotes of its own and may use the whole out.width.
            if (piece.count) add_octets(out_, octets_of(piece), out_.width);
            return true;
        });
    }

    void print_runs() const {
        const auto form = alphabet_ == Alphabet::Octets ? LoneCharacter::Tuple : LoneCharacter::Quadruple;
        CharacterRuns runs(
            out_, {.comma = ", ", .countsOpeningQuotes = alphabet_ != Alphabet::Octets, .width = out_.width});
        each_piece([&](const StringView& piece) {
            return each_character(piece, [&](const Utf8Character& character) {
                // The length is tested again because examine() may have stopped early in a
                // segmented string, before it met malformed octets. Those end the text here, as
                // does a run that refuses a character.
                if (character.length != 0 && runs.add(character.code, form)) return true;
                runs.cut();
                return false;
            });
        });
        runs.finish();
    }

    ValueOut& out_;
    const ValueRef& value_;
    const Alphabet alphabet_;
    const bool inSegments_;

    BraceRule braces_;
    bool isEmpty_ = true;
    bool isMalformed_ = false;
};

}  // namespace

void print_characters(ValueOut& out, const ValueRef& value) {
    CharacterString(out, value).print();
}

}  // namespace qorvun
