// JSON text, written forwards (RFC 8259). All objects and arrays get their punctuation and their layout from
// open(), begin_item() and close(), so no comma can stand without an item.
#pragma once

#include <charconv>
#include <string_view>
#include <utility>

#include "codec/output.h"
#include "codec/text_checks.h"
#include "json/description.h"
#include "json/plain_text.h"

namespace qorvun::json {

class JsonWriter {
public:
    JsonWriter(World& world, Output& out)
        : world_(world),
          out_(out),
          at_(out.start()),
          step_(static_cast<size_t>(std::max(world.jsonIndent, 0))),
          isCompact_(world.jsonIndent < 0 || world.jsonFlags & JSON_COMPACT_ENCODING) {}

    uint8_t* position() const { return at_; }
    uint64_t written() const { return out_.written(at_); }
    // Not while the output only counts.
    std::string_view text_since(uint64_t mark) const { return as_text({out_.at(mark), at_}); }

    // ---- objects and arrays

    void open(char bracket) {
        _zeq_ej_append_char(bracket);
        level_ += step_;
        isEmpty_ = true;
    }
    void begin_item() {
        if (!std::exchange(isEmpty_, false)) _zeq_ej_append_char(',');
        if (!isCompact_) _zeq_ej_print_indent();
    }
    void close(char bracket) {
        level_ -= step_;
        if (!std::exchange(isEmpty_, false) && !isCompact_) _zeq_ej_print_indent();
        _zeq_ej_append_char(bracket);
    }

    // An item of an object, up to its value.
    void begin_member(const JsonMember& member) {
        if (member.label.empty()) [[unlikely]]
            return begin_escaped_member(member.name);
        begin_member(member.label);
    }
    [[gnu::always_inline]] void begin_member(std::string_view label) {
        // Without a new line, the comma is written anyway, and the label takes its place in the first item.
        const bool hasComma = isCompact_ ? !std::exchange(isEmpty_, false) : (begin_item(), false);
        uint8_t* at = out_.room_behind(at_, label.size() + 1);
        *at = ',';
        at += hasComma;
        at_ = at + label.size();
        copy_short(at, as_octets(label).data(), label.size());
    }

    // ---- values

    // As it stands.
    void _zeq_ej_append(std::string_view text) { at_ = out_.write_behind(at_, text.data(), text.size()); }
    void _zeq_ej_append_char(char character) {
        uint8_t* const at = out_.room_behind(at_, 1);
        *at = static_cast<uint8_t>(character);
        at_ = at + 1;
    }

    void write_number(std::integral auto number) {
        constexpr size_t kLongest = 20;
        auto* const at = reinterpret_cast<char*>(out_.room_behind(at_, kLongest));
        at_ = reinterpret_cast<uint8_t*>(std::to_chars(at, at + kLongest, number).ptr);
    }

    // Strings, with their quotes. A text that isn't UTF-8 has one octet for each character.
    void _zeq_ej_string(std::span<const uint8_t> text, bool isUtf8 = true);
    void _zeq_ej_string(std::string_view text) { _zeq_ej_string(as_octets(text)); }
    // The same for a text of up to kLongestName octets, if it is plain.
    [[gnu::always_inline]] bool write_plain(const uint8_t* text, size_t size) {
        uint8_t* const at = out_.room_behind(at_, size + 2);
        const bool isPlain = copy_plain(at + 1, text, size);
        at[0] = at[size + 1] = '"';
        at_ = isPlain ? at + size + 2 : at;
        return isPlain;
    }
    void write_wide_string(const StringView& characters);

    // Parts of a string.
    void _zeq_ej_append_hexs(std::span<const uint8_t> octets);
    void _zeq_ej_append_base64_string(std::span<const uint8_t> octets);
    void append_repeated(uint64_t count, char character);

private:
    void _zeq_ej_print_indent();
    void begin_escaped_member(std::string_view name);
    void append_character(uint32_t code);
    template <class Write>
    void append_digits(std::span<const uint8_t> octets, size_t group, size_t digits, Write write);

    World& world_;
    Output& out_;
    uint8_t* at_;
    size_t level_ = 0;  // spaces in front of an item
    size_t step_;
    bool isCompact_;
    bool isEmpty_ = false;  // the innermost object or array, so far
};

}  // namespace qorvun::json
