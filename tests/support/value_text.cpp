// From stored values to value notation, through the views of the model.
#include "support/value_text.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>

#include "model/utf8.h"
#include "support/hex.h"
#include "support/notation_names.h"
#include "values/huge_integer.h"
#include "values/oid/object_identifier.h"
#include "values/time/useful_time.h"

namespace qorvun::test {

namespace {

// Bits in the notation stand between single quotes with a B behind them: 101 becomes '101'B, and
// no bits at all give ''B.
std::string bits_text(const std::string& bits) {
    return "'" + bits + "'B";
}

// The octets 41 42 become '4142'H. Blanks are erased first, so the digits form one unbroken run
// whatever spacing to_hex uses.
std::string hex_text(std::span<const uint8_t> octets) {
    std::string text = to_hex(octets);
    std::erase(text, ' ');
    return "'" + text + "'H";
}

// Gathers the contents of the whole string before choosing a notation, so segments are joined: a
// string stored as "ab" and "cd" reads "abcd". Bits are gathered apart from octets because each
// segment starts at a fresh octet and may end inside one.
std::string string_text(const ValueRef& value) {
    const KindTraits& traits = value.type.traits();
    std::vector<uint8_t> octets;
    std::string bits;
    const auto add = [&](const StringView& view) {
        const uint8_t* data = view.octets();
        if (traits.family != Family::BitString) {
            octets.insert(octets.end(), data, data + view.octet_count());
            return;
        }
        // Bit 0 is the top bit of the first octet. Bit 9, for example, is data[1] >> 6 & 1. Only
        // view.count bits are read, so padding in the last octet doesn't show.
        for (uint64_t i = 0; i < view.count; ++i) bits += data[i / 8] >> (7 - i % 8) & 1 ? '1' : '0';
    };
    // Kinds without segments are read as a single view; the others go through Segments, in order.
    if (traits.segment == Kind::Skipped)
        add(string_of(value));
    else
        for (const StringView segment : Segments(value)) add(segment);

    if (traits.family == Family::BitString) return bits_text(bits);
    if (traits.family != Family::CharString && traits.family != Family::IsoTime) return hex_text(octets);
    std::string text(octets.begin(), octets.end());
    // Here octets holds character codes of traits.unit octets each, so every group is read as one
    // number and appended as UTF-8. With a unit of 2, the code 0x00E9 becomes the two octets C3
    // A9.
    if (traits.unit > 1) {
        text.clear();
        for (size_t i = 0; i < octets.size(); i += traits.unit) {
            uint8_t utf8[6];
            const auto code = static_cast<uint32_t>(zeq_get_uint(&octets[i], traits.unit));
            text.append(reinterpret_cast<char*>(utf8), intToUTF8Char(utf8, code));
        }
    }
    // A quote inside the text is doubled, so a"b becomes a""b. The step of 2 passes both quotes; a
    // smaller one would find the inserted quote again and never end.
    for (size_t i = 0; (i = text.find('"', i)) != std::string::npos; i += 2) text.insert(i, 1, '"');
    return '"' + text + '"';
}

// A number that the type has a name for is shown by that name, any other in digits. The cast to
// int64_t serves the lookup alone: an unsigned 18446744073709551615 is looked up as -1 but still
// printed in full.
std::string number_text(const ValueRef& value) {
    const TypeRef& type = value.type;
    const unsigned width = type->fieldWidth;
    if (type.kind() == Kind::UnsignedInteger || type.kind() == Kind::UnsignedEnumerated) {
        const uint64_t number = zeq_get_uint(value.place, width);
        return NameList(type).name(static_cast<int64_t>(number)).value_or(std::to_string(number));
    }
    const int64_t number = zeq_get_int(value.place, width);
    return NameList(type).name(number).value_or(std::to_string(number));
}

// A bound of 0 means that the octets are unsigned, as in write_huge of write_value.cpp. The result
// is copied into a string before room, which the digits are written to, goes out of scope.
std::string huge_text(const ValueRef& value) {
    const StringView octets = string_of(value);
    std::vector<char> room(decimal_room(octets.count));
    return std::string(write_huge_decimal({octets.octets(), octets.count}, value.type->bound == 0, room));
}

// Special values are tested first, since to_chars would spell them "inf" or "nan". For the rest it
// gives the shortest text that reads back as the same Float. That is why the stored width matters:
// a float of 0.1 prints 0.1, but converted to double it would print 0.10000000149011612.
template <class Float>
std::string real_text_of(const uint8_t* place) {
    const auto real = load<Float>(place);
    for (const SpecialName& special : kSpecials)
        if (classify(real) == special.special) return std::string(special.name);
    char text[64];
    return {text, std::to_chars(text, std::end(text), real).ptr};
}

// Finds out first whether the value is kept as text. RealText has its characters at place itself,
// while RealMixed has a pointer to them when its count field is 1 and a double otherwise. A null
// decimal therefore means a binary number.
std::string real_text_of(const ValueRef& value) {
    const char* decimal = nullptr;
    if (value.type.kind() == Kind::RealText) decimal = reinterpret_cast<const char*>(value.place);
    if (value.type.kind() == Kind::RealMixed && value.count_field() == 1)
        decimal = reinterpret_cast<const char*>(value.data_pointer());
    if (decimal) {
        // Special values have one spelling in storage and another in the notation, so the stored
        // one is translated. Other text is returned unchanged, which keeps details such as the
        // last zero of 1.50E1.
        const auto* special = std::ranges::find_if(
            kSpecials, [&](const SpecialName& s) { return std::string_view(s.stored) == decimal; });
        return special == std::end(kSpecials) ? decimal : std::string(special->name);
    }
    if (value.type.kind() == Kind::RealMixed) return real_text_of<double>(value.data());
    return value.type->fieldWidth == 4 ? real_text_of<float>(value.place) : real_text_of<double>(value.place);
}

// Handles both ways of keeping an identifier: as separate arcs, or as encoded contents octets that
// are taken apart here one subidentifier at a time.
std::string oid_text(const ValueRef& value) {
    std::string text;
    const auto add = [&](uint64_t arc) { text += (text.empty() ? "" : " ") + std::to_string(arc); };
    if (value.type.family() == Family::Arcs) {
        for (const uint64_t arc : Arcs(value)) add(arc);
        return "{" + text + "}";
    }
    const StringView octets = string_of(value);
    OidOctets contents(octets.octets(), octets.count);
    // Only in an OBJECT IDENTIFIER does the first subidentifier stand for two arcs: the octet 2A
    // is 42, which is 1 * 40 + 2 and gives "1 2". In a relative one each subidentifier is a single
    // arc.
    bool isFirst = value.type.kind() == Kind::OidEncoded;
    while (!contents.empty()) {
        const OidOctets one = take_subidentifier(contents);
        // Octets remain but no whole subidentifier does. The arcs read so far are returned without
        // braces, so the result can't be mistaken for a complete value.
        if (one.empty()) return text + " cut off";
        if (isFirst) {
            const auto arcs = first_arcs_of(one);
            add(arcs ? arcs->first : 0);
            add(arcs ? arcs->second : 0);
        } else {
            add(arc_of(one).value_or(0));
        }
        isFirst = false;
    }
    return "{" + text + "}";
}

std::string time_text(const ValueRef& value) {
    char text[kLongestTime + 1];
    const auto type = value.type.kind() == Kind::UtcTime ? TimeType::Utc : TimeType::Generalized;
    // put_time returns the end of what it wrote, or null when it can't write the time. The length
    // comes from that end, so text needs no closing zero.
    const char* end = put_time(text, load<TimeStruct>(value.place), type);
    return end ? '"' + std::string(std::string_view(text, static_cast<size_t>(end - text))) + '"'
               : "a time out of range";
}

// Each value is turned into text by text_of, so nesting may go to any depth. The comma depends on
// text being empty and not on the position: if a is absent, {a 1, b 2} becomes {b 2} with no comma
// in front.
std::string components_text(const ValueRef& value) {
    std::string text;
    for (const Component component : Components(value)) {
        if (!component.present) continue;
        text += (text.empty() ? "" : ", ") + label(value.type.schema(), *component.field, component.number) +
                " " + text_of(component.value);
    }
    return "{" + text + "}";
}

std::string list_text(const ValueRef& value) {
    std::string text;
    for (const ValueRef element : Elements(value)) text += (text.empty() ? "" : ", ") + text_of(element);
    return "{" + text + "}";
}

std::string outermost_text(const TypeRef& type, uint8_t* address) {
    return text_of(ValueRef{type, address, false});
}

// An open type may hold its encoding, a decoded value, or both. With both, the encoding comes
// first, as in '3003020105'H Rec : {a 5}, which is the order write_open_type reads.
std::string open_type_text(const ValueRef& value) {
    const OpenTypeRef contents(value);
    const Schema& schema = value.type.schema();
    std::string text;
    if (contents.encoding()) text = hex_text({contents.encoding(), contents.length()});
    if (!contents.decoded()) return text.empty() ? "''H" : text;
    const int64_t pdu = contents.pdu_number();
    // PDU numbers start at 1 while pduMap starts at 0. This check keeps the index below inside the
    // map; a number outside it is reported, because without a type the value can't be shown.
    if (pdu < 1 || pdu > schema.table->pduCount) return text + " decoded as PDU " + std::to_string(pdu);
    const TypeRef type = schema.type(schema.table->pduMap[pdu - 1]);
    return text + (text.empty() ? "" : " ") + display_name(type.record()) + " : " +
           outermost_text(type, contents.decoded());
}

std::string contained_text(const ValueRef& value) {
    const ContainedRef contained(value);
    uint8_t* decoded = contained.has_decoded() ? *contained.decoded_slot() : nullptr;
    std::string text;
    // The string is left out only when a decoded value exists and the string has no data. The
    // result therefore always has at least one of the two parts.
    if (!decoded || contained.string().data_pointer()) text = text_of(contained.string());
    if (decoded)
        text += (text.empty() ? "CONTAINING " : " CONTAINING ") +
                outermost_text(contained.decoded_type(), decoded);
    return text;
}

}  // namespace

// Compares the same labels that components_text prints, so a name copied from that output works
// here. An unknown name throws.
ValueRef component_of(const ValueRef& stored, std::string_view name) {
    const ValueRef value = stored.follow();
    for (const Component component : Components(value))
        if (label(value.type.schema(), *component.field, component.number) == name) return component.value;
    throw std::invalid_argument("no component is named " + std::string(name));
}

// Picks the function for the family of the type; those for structured values call back here for
// their parts. Pointers are followed first, and a null one gives a text of its own, so the
// functions below can rely on value.place.
std::string text_of(const ValueRef& stored) {
    const ValueRef value = stored.follow();
    if (!value.place) return "a NULL pointer";
    switch (value.type.family()) {
        case Family::Boolean:
            return *value.place ? "TRUE" : "FALSE";
        case Family::Null:
            return "NULL";
        case Family::Integer:
        case Family::Enumerated:
            return number_text(value);
        case Family::HugeInteger:
            return huge_text(value);
        case Family::Real:
            return real_text_of(value);
        case Family::BitString:
        case Family::OctetString:
        case Family::CharString:
        case Family::IsoTime:
        case Family::Any:
            return string_text(value);
        case Family::Arcs:
        case Family::EncodedOid:
            return oid_text(value);
        case Family::UsefulTime:
            return time_text(value);
        case Family::Components:
            return components_text(value);
        case Family::Choice: {
            const Alternative alternative = selected(value);
            // Alternatives are numbered from 1, so 0 means that none is chosen and
            // alternative.field must not be used.
            if (!alternative.number) return "NONE";
            return label(value.type.schema(), *alternative.field, alternative.number) + " : " +
                   text_of(alternative.value);
        }
        case Family::SetOf:
        case Family::SequenceOf:
            return list_text(value);
        case Family::OpenType:
            return open_type_text(value);
        case Family::Contained:
            return contained_text(value);
        case Family::Unused:
            break;
    }
    // Info objects are shown like a SEQUENCE. What remains is shown as a bare number: a type
    // field, written by its PDU name in write_value.cpp, comes back as the number of that PDU.
    return value.type.kind() == Kind::InfoObject
               ? components_text(value)
               : std::to_string(zeq_get_uint(value.place, value.type->fieldWidth));
}

}  // namespace qorvun::test
