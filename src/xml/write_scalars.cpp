// Each writer knows the length of its text beforehand, so one test tells whether it needs lines of its own.
#include "xml/write_scalars.h"

#include <charconv>

#include "codec/number_texts.h"
#include "values/octet_texts.h"
#include "values/time/time_checks.h"

namespace qorvun {

namespace {

// Puts numbers, identifiers, bits, hexadecimal digits and times into the output. For the first
// four, the length is worked out before anything is written and compared with what the line still
// holds; a text that is too long gets a deeper line, and the end tag the next one. Where no blanks
// may be added, digits go straight into the room of the output. Huge integers, object identifiers
// and times are composed elsewhere first and copied as they are.
bool is_spaced(const XmlOut& out, const Surroundings& around) {
    return around.maySpace && !out.compact();
}

bool passes_line(const XmlOut& out, uint64_t size, const Surroundings& around) {
    return around.maySpace && out.outbound(around.level, size + around.endTagSize);
}

// The second break puts the end tag back at the level of its element; the caller writes that tag.
template <class Write>
void on_own_lines(XmlOut& out, const Surroundings& around, Write write) {
    out.new_line(around.level + kXmlStep);
    write();
    out.new_line(around.level);
}

template <class Number>
void write_number(XmlOut& out, Number value, const Surroundings& around) {
    // Both -9223372036854775808 and 18446744073709551615 have 20 characters, and no terminating
    // zero is written.
    constexpr size_t kLongest = 20;
    if (!is_spaced(out, around)) {
        char* const at = out.room(kLongest);
        return out.wrote(std::to_chars(at, at + kLongest, value).ptr);
    }
    // The length has to be known before a line break can be decided on, so the digits wait here
    // instead of in the output.
    char room[kLongest];
    const std::string_view digits(room, std::to_chars(room, std::end(room), value).ptr);
    if (!passes_line(out, digits.size(), around)) return out.write(digits);
    on_own_lines(out, around, [&] { out.write(digits); });
}

// The first `count` bits of an octet.
void write_bit_group(XmlOut& out, uint8_t octet, uint64_t count) {
    // Each octet of the word gets a copy, of which it keeps one bit; adding 7F carries that to its top.
    const uint64_t single = octet * uint64_t{0x0101010101010101} & 0x0102040810204080;
    // Eight characters are stored even for a shorter group, so the room is for eight; wrote() then
    // keeps the first ones.
    char* const at = out.room(8);
    // 80 plus 7F is FF and 01 plus 7F is 80, both with the top bit set; 00 gives 7F, without it.
    // No sum passes FF, so nothing carries into the next octet. The final 30 makes each 0 or 1 a
    // digit.
    store(at, ((single + 0x7F7F7F7F7F7F7F7F) >> 7 & 0x0101010101010101) | 0x3030303030303030);
    out.wrote(at + count);
}

void write_hex_run(XmlOut& out, std::span<const uint8_t> octets) {
    out.wrote(write_hex(octets, out.room(2 * octets.size())));
}

// Of a text that lies in work memory only until it is written.
template <class Compose>
void write_composed(XmlOut& out, Compose compose) {
    // The mark is taken before composing, so that the release frees all that the text took.
    World& world = out.world();
    const WorkMark mark = world.work.mark;
    out.write(compose(world));
    release_work(world, mark);
}

}  // namespace

void write_integer(XmlOut& out, int64_t value, const Surroundings& around) {
    write_number(out, value, around);
}

void write_integer(XmlOut& out, uint64_t value, const Surroundings& around) {
    write_number(out, value, around);
}

void write_identifier(XmlOut& out, std::string_view name, const Surroundings& around) {
    if (passes_line(out, name.size() + sizeof "</>" - 1, around)) {
        // With an end tag to follow, the identifier gets a line between the tags. Without one, a
        // single break is enough.
        if (around.endTagSize) return on_own_lines(out, around, [&] { out.empty_tag({name}); });
        out.new_line(around.level);
    }
    out.empty_tag({name});
}

void write_bits(XmlOut& out, const uint8_t* octets, uint64_t bits, const Surroundings& around) {
    // Twelve bits make two groups, the second with four digits.
    const uint64_t groups = bits / 8 + (bits % 8 != 0);
    const bool spaced = is_spaced(out, around);
    const auto write_groups = [&](uint64_t inLine) {
        for (uint64_t i = 0; i < groups; ++i) {
            if (spaced && i > 0) {
                if (i % inLine)
                    out.write(' ');
                else
                    out.new_line(around.level + kXmlStep);
            }
            write_bit_group(out, octets[i], std::min<uint64_t>(bits - 8 * i, 8));
        }
    };
    // The test for no groups keeps groups - 1 from wrapping. With all groups as the count for a
    // line, the remainder is zero for none but the first, so blanks alone part them.
    if (groups == 0 || !passes_line(out, bits + groups - 1, around)) return write_groups(groups);
    // The last group of a line has no blank behind it.
    const uint64_t room = out.line_limit(around.level) - (around.level + kXmlStep) + 1;
    // At level 0 with a limit of 80 the room is 79, which holds 8 groups: they end at column 73,
    // and a ninth would end at 82. The limit leaves at least 40 columns behind the level, so the
    // count is at least 4 and can divide.
    on_own_lines(out, around, [&] { write_groups(room / 9); });
}

void write_hexadecimal(XmlOut& out, std::span<const uint8_t> octets, const Surroundings& around) {
    constexpr size_t kGroup = 4, kRun = 256;
    if (!is_spaced(out, around) || octets.empty()) {
        // Long values go out in pieces so that each request for room stays at 512 characters or
        // less. An empty value also comes this way, which keeps size - 1 below from wrapping.
        for (; octets.size() > kRun; octets = octets.subspan(kRun)) write_hex_run(out, octets.first(kRun));
        return write_hex_run(out, octets);
    }
    // This uses up the captured octets, so it can run once, and the length must be taken before.
    const auto write_groups = [&](uint64_t limit) {
        while (octets.size() > kGroup) {
            write_hex_run(out, octets.first(kGroup));
            octets = octets.subspan(kGroup);
            // With a limit of 80, a group that ends at column 64 is followed by a blank and eight
            // digits, up to 73. From there the next would reach 82, so a line break takes the
            // place of the blank.
            const bool fits = out.column() + 1 + 2 * std::min(octets.size(), kGroup) < limit;
            if (fits)
                out.write(' ');
            else
                out.new_line(around.level + kXmlStep);
        }
        write_hex_run(out, octets);
    };
    if (!passes_line(out, 2 * octets.size() + (octets.size() - 1) / kGroup, around))
        return write_groups(kNone);
    on_own_lines(out, around, [&] { write_groups(out.line_limit(around.level)); });
}

void write_huge_integer(XmlOut& out, const ValueRef& value) {
    write_composed(out, [&](World& world) { return huge_text(world, value); });
}

void write_object_identifier(XmlOut& out, const ValueRef& value) {
    write_composed(
        out, [&](World& world) { return dotted_text(world, value, !(world.mode.callFlags & NOCONSTRAIN)); });
}

std::string_view _zeq_ex_format_time(World& world, const TimeStruct& time, TimeType type,
                                     std::span<char, kLongestTime> room) {
    const TimeStyle style{.checked = !(world.mode.callFlags & NOCONSTRAIN),
                          .inUtc = world.record->encodingRules == ZEQ_CXER};
    return useful_time_text(world, time, type, style, room);
}

void write_time(XmlOut& out, const ValueRef& value) {
    char room[kLongestTime];
    out.write(
        _zeq_ex_format_time(out.world(), load<TimeStruct>(value.place), time_type_of(value.type), room));
}

}  // namespace qorvun
