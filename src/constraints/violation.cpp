// The arguments of the checker's messages.
#include "constraints/violation.h"

#include "codec/text_checks.h"
#include "values/huge_integer.h"
#include "values/oid/object_identifier.h"
#include "values/text_room.h"

namespace qorvun {

namespace {

// Words and numbers are taken in order from two separate lists, so "%s ... %d ... %s" uses words 0
// and 1 and number 0. The lists must hold as many as the format asks for, and a format must not
// end in "%", because the loop would step over its NUL.
void composeErrMsg(const Detail& detail, TextRoom& text) {
    const char* const* word = detail.words;
    const int64_t* number = detail.numbers;
    for (const char* c = detail.format; *c; ++c) {
        if (*c != '%')
            text.add(*c);
        else if (*++c == 's')
            text.add(*word++);
        else if (*c == 'c')
            text.add(static_cast<char>(*number++));
        else
            text.add_number(*number++);
    }
}

void zeqSetErrTypeVal(const StringView& string, TextRoom& text) {
    // A string of exactly 20 octets is shown whole; from 21 on it is cut and marked.
    constexpr size_t kShown = 20;
    text.add(as_text({string.octets(), std::min(string.count, kShown)}));
    if (string.count > kShown) text.add("...");
}

void zeqHuge2HexString(const ValueRef& value, TextRoom& text) {
    const bool isUnsigned = value.type->bound == 0;
    const StringView stored = string_of(value);
    const HugeInteger number = trim_huge({stored.octets(), stored.count}, isUnsigned);
    // Measured after trimming. Up to 10 octets are shown in full, longer numbers by their first 8.
    const bool isLong = number.size() > 10;
    write_huge_hex(isLong ? number.first(8) : number, isUnsigned, text);
    if (isLong) text.add("...");
}

// By long division of its groups of seven bits.
void write_long_arc(OidOctets subidentifier, TextRoom& text) {
    // 20 groups make 140 bits, which is at most 43 decimal digits, so `digits` has room. Longer
    // arcs become a question mark.
    uint8_t groups[20];
    if (subidentifier.size() > std::size(groups)) return text.add('?');
    const std::span<uint8_t> number(groups, subidentifier.size());
    std::ranges::transform(subidentifier, groups, [](uint8_t octet) { return octet & 0x7F; });
    char digits[44];
    char* first = std::end(digits);
    do {
        unsigned rest = 0;
        // Each pass divides the whole number by 10 and leaves its last digit in `rest`. The octets
        // 87 68 give the groups 7 and 104, that is 1000: the first pass leaves 0 and 100. As
        // `rest` stays below 10, a quotient is at most 1279 / 10 = 127 and fits its group again.
        for (uint8_t& group : number) {
            rest = rest << 7 | group;
            group = static_cast<uint8_t>(rest / 10);
            rest %= 10;
        }
        *--first = static_cast<char>('0' + rest);
    } while (std::ranges::any_of(number, [](uint8_t group) { return group != 0; }));
    // The digits were written from the back, so the text starts at `first`.
    text.add({first, std::end(digits)});
}

// An arc is begun only while the longest number still has room.
void zeqSetObjIdError(const ValueRef& value, TextRoom& text) {
    // An arc of 64 bits has up to 20 digits and its dot makes 21. With the 4 characters of " ..."
    // behind the budget the text reaches 127, as much as write_value() shows.
    constexpr size_t kBudget = 123, kLongestArc = 21;
    const auto begin_arc = [&] {
        const bool fits = text.size() + kLongestArc <= kBudget;
        text.add(!fits ? " ..." : text.size() ? "." : "");
        return fits;
    };
    if (value.type.family() == Family::Arcs) {
        for (const uint64_t arc : Arcs(value)) {
            if (!begin_arc()) return;
            text.add_number(arc);
        }
        return;
    }
    const StringView stored = string_of(value);
    OidOctets contents(stored.octets(), stored.count);
    // The contents are tested first, so the dots appear only when arcs are really left out.
    while (!contents.empty() && begin_arc()) {
        // The text must be empty on entry, because its size tells the first subidentifier, which
        // in this kind packs two arcs.
        const bool holdsTwo = text.size() == 0 && value.type.kind() == Kind::OidEncoded;
        OidOctets subidentifier = take_subidentifier(contents);
        // If no subidentifier can be taken, all that is left is written as one number. Emptying
        // the contents also ends the loop.
        if (subidentifier.empty()) subidentifier = std::exchange(contents, {});
        if (const auto arcs = holdsTwo ? first_arcs_of(subidentifier) : std::nullopt) {
            text.add_number(arcs->first);
            text.add('.');
            text.add_number(arcs->second);
        } else {
            write_long_arc(subidentifier, text);
        }
    }
}

// Returns how much of the text is shown.
size_t write_value(const ValueRef& value, TextRoom& text) {
    constexpr size_t kLongestQuoted = 127;
    switch (value.type.family()) {
        case Family::HugeInteger:
            zeqHuge2HexString(value, text);
            break;
        case Family::Arcs:
        case Family::EncodedOid:
            zeqSetObjIdError(value, text);
            break;
        default:
            zeqSetErrTypeVal(string_of(value), text);
    }
    // The caller puts the NUL at this index, which cuts off whatever goes beyond it.
    return std::min(text.size(), kLongestQuoted);
}

}  // namespace

void Violation::raise(ContextFrame& frame) {
    // The last step is the outermost. Each level fills in its frame, opens one for the type inside
    // and calls itself with one step fewer; fail() is thus reached while all of these frames are
    // still alive.
    if (!steps_.empty()) {
        const Step step = steps_.back();
        steps_.pop_back();
        frame.child = step.field;
        frame.number = step.number;
        frame.kind = step.kind;
        Frame inner(world_, step.type);
        raise(inner);
    }
    // Plain arguments are handed on as they are; only values and details need the room below.
    if (const auto* const number = std::get_if<uint64_t>(&argument_)) fail(world_, row_, *number);
    if (const auto* const real = std::get_if<double>(&argument_)) fail(world_, row_, *real);
    if (const auto* const text = std::get_if<const char*>(&argument_)) fail(world_, row_, *text);

    char room[256];
    // One character is held back for the NUL.
    TextRoom text({room, sizeof room - 1});
    if (const auto* const value = std::get_if<ValueRef>(&argument_)) {
        room[write_value(*value, text)] = 0;
    } else if (const auto* const detail = std::get_if<Detail>(&argument_)) {
        composeErrMsg(*detail, text);
        room[std::min(text.size(), sizeof room - 1)] = 0;
    } else {
        fail(world_, row_);
    }
    fail(world_, row_, room);
}

}  // namespace qorvun
