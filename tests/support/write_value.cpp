// From value notation to stored values, through the sinks that decoders use.
#include <algorithm>
#include <cstdlib>
#include <stdexcept>

#include "codec/element_sink.h"
#include "codec/string_sink.h"
#include "core/call.h"
#include "model/utf8.h"
#include "support/hex.h"
#include "support/notation_names.h"
#include "support/value_text.h"
#include "values/huge_integer.h"
#include "values/oid/object_identifier.h"
#include "values/real/decimal_real.h"
#include "values/time/useful_time.h"

namespace qorvun::test {

namespace {

// One literal: bits as '0' and '1', or octets, or characters.
struct Literal {
    // A fourth value, 'X', exists only inside literals(), which refuses it before returning.
    char kind;  // 'B', 'H' or '"'
    // What stood between the quotes: blanks are gone from bits and hex digits, and "" is already
    // reduced to one quote in characters.
    std::string digits;
};

// A recursive descent parser that stores while it reads. One position, at_, moves through the
// text, and each write function takes the notation of its own type from there and fills the slot
// it is given. Storage is often made before the text is fully checked, so a text that is refused
// halfway can leave a partly filled value.
class ValueWriter {
public:
    ValueWriter(World& world, std::string_view text) : world_(world), text_(text) {}

    // The value must use up the whole text. For a BOOLEAN, "TRUE 5" stores the value and then
    // throws because of the 5.
    void write_all(const ValueSlot& slot) {
        write(slot);
        if (!rest().empty()) refuse("the end");
    }

private:
    // ---- reading the text

    std::string_view rest() {
        while (at_ < text_.size() && (text_[at_] == ' ' || text_[at_] == '\n')) ++at_;
        // Blanks are passed for good: at_ stays behind them even if the caller takes nothing.
        return text_.substr(at_);
    }
    // Moves at_ only on success, so alternatives can be tried one after the other. It matches a
    // prefix and not a whole word, which is why pdu_named also looks at the character that
    // follows.
    bool take(std::string_view token) {
        if (!rest().starts_with(token)) return false;
        at_ += token.size();
        return true;
    }
    void expect(std::string_view token) {
        if (!take(token)) refuse(token);
    }
    // Quotes the text from at_ on. Callers that have already taken a name say "before" in their
    // message, since at_ then stands behind that name.
    [[noreturn]] void refuse(std::string_view expected) const {
        throw std::invalid_argument("value notation: expected " + std::string(expected) +
                                    " where this begins: " + std::string(text_.substr(at_)));
    }
    // A name, a number, or what else stands between blanks and punctuation.
    std::string_view word() {
        // The word ends before the first blank or punctuation mark, or at the end of the text:
        // "5}" yields "5" and leaves the brace for the caller. An empty word is refused, so
        // callers may look at its first character.
        const std::string_view all = rest();
        const std::string_view found = all.substr(0, all.find_first_of(" \n,{}:"));
        if (found.empty()) refuse("a word");
        at_ += found.size();
        return found;
    }
    // Names of types may contain blanks: "OCTET STRING".
    int pdu_named() {
        // Returns the PDU number, counted from 1, or 0 with at_ back where it was. Callers can
        // thus treat the name as optional.
        const ControlTable& table = *world_.schema.table;
        for (int i = 0; i < table.pduCount; ++i) {
            const size_t start = at_;
            // The name must be followed by the end of the text, a blank or punctuation. Otherwise
            // a PDU named Rec would match the start of Record.
            if (take(display_name(world_.type(table.pduMap[i]).record())) &&
                (at_ == text_.size() || text_.find_first_of(" ,}:", at_) == at_))
                return i + 1;
            at_ = start;
        }
        return 0;
    }

    std::vector<Literal> literals() {
        // Reads literals for as long as one follows another, with or without blanks between them,
        // and refuses to return none. Callers may therefore use front() unchecked.
        std::vector<Literal> found;
        while (rest().starts_with('\'') || rest().starts_with('"')) {
            const char quote = text_[at_++];
            std::string content;
            for (;; ++at_) {
                if (at_ >= text_.size()) refuse("a closing quote");
                // Between double quotes, a quote ends the literal only if no second one follows;
                // between single quotes it always does. At the last character substr gives an
                // empty view, which counts as the end.
                if (text_[at_] == quote && (quote == '\'' || text_.substr(at_ + 1, 1) != "\"")) break;
                if (text_[at_] == quote) ++at_;  // "" is one "
                // Blanks may group digits, as in '41 42'H, and are dropped. Between double quotes
                // they belong to the text and stay.
                if (quote == '"' || text_[at_] != ' ') content += text_[at_];
            }
            ++at_;
            if (quote == '\'') found.push_back({take("B") ? 'B' : take("H") ? 'H' : 'X', std::move(content)});
            if (quote == '"') found.push_back({'"', std::move(content)});
            if (found.back().kind == 'X') refuse("B or H");
        }
        if (found.empty()) refuse("a literal in quotes");
        return found;
    }

    // Keeps the exact length of a literal: 'ABC'H goes through the octets AB C0, which are 16
    // bits, and is cut back to 4 bits per digit, so 12. Characters count 8 bits per octet.
    static std::string as_bits(const Literal& literal) {
        if (literal.kind == 'B') return literal.digits;
        std::string bits;
        for (const uint8_t octet : as_octets(literal))
            for (int i = 7; i >= 0; --i) bits += octet >> i & 1 ? '1' : '0';
        if (literal.kind == 'H') bits.resize(literal.digits.size() * 4);
        return bits;
    }
    // An odd number of hex digits is filled up with a 0 at the end, so 'ABC'H gives AB C0. Bits
    // are filled up in the same way by pack.
    static std::vector<uint8_t> as_octets(const Literal& literal) {
        if (literal.kind == '"') return {literal.digits.begin(), literal.digits.end()};
        if (literal.kind == 'B') return pack(literal.digits);
        return hex(literal.digits + (literal.digits.size() % 2 ? "0" : ""));
    }
    // The first bit goes to the top of the first octet: 101 becomes A0. The vector starts out as
    // zeros, so only ones are set and the unused bits at the end stay 0.
    static std::vector<uint8_t> pack(const std::string& bits) {
        std::vector<uint8_t> octets((bits.size() + 7) / 8);
        for (size_t i = 0; i < bits.size(); ++i)
            if (bits[i] == '1') octets[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
        return octets;
    }
    // Turns UTF-8 into codes of a fixed width: C3 A9 with a width of 2 becomes the single code
    // 0x00E9.
    static std::vector<uint8_t> wide(std::span<const uint8_t> utf8, unsigned width) {
        std::vector<uint8_t> octets;
        while (!utf8.empty()) {
            const Utf8Character character = getUTF8CharAsUINT32(utf8);
            // A length of 0 means that no character could be read. Going on would take nothing off
            // utf8 and loop forever.
            if (!character.length) throw std::invalid_argument("no UTF-8 text");
            utf8 = utf8.subspan(character.length);
            octets.resize(octets.size() + width);
            // The pointer is worked out after resize, which may have moved the octets.
            put_uint(octets.data() + octets.size() - width, width, character.code);
        }
        return octets;
    }

    // ---- storing

    void write(const ValueSlot& slot) {
        const TypeRef& type = slot.type;
        switch (type.family()) {
            case Family::Boolean:
                return write_boolean(slot);
            case Family::Null:
                expect("NULL");
                // NULL has no contents to store, but the slot still needs its place.
                new_value(world_, slot);
                return;
            case Family::Integer:
            case Family::Enumerated:
                return write_number(slot);
            case Family::HugeInteger:
                return write_huge(slot);
            case Family::Real:
                return write_real(slot);
            case Family::BitString:
            case Family::OctetString:
            case Family::CharString:
            case Family::IsoTime:
            case Family::Any:
                return write_string(slot);
            case Family::Arcs:
            case Family::EncodedOid:
                return write_oid(slot);
            case Family::UsefulTime:
                return write_time(slot);
            case Family::Components:
                return write_components(slot);
            case Family::Choice:
                return write_choice(slot);
            case Family::SetOf:
            case Family::SequenceOf:
                return write_list(slot);
            case Family::OpenType:
                return write_open_type(slot);
            case Family::Contained:
                return write_contained(slot);
            case Family::Unused:
                break;
        }
        // Info objects and type fields have no case of their own above, so they are told apart by
        // kind here.
        if (type.kind() == Kind::InfoObject) return write_components(slot);
        if (type.kind() != Kind::TypeField)
            throw std::invalid_argument("values of this kind have no notation");
        const int pdu = pdu_named();
        if (!pdu) refuse("the name of a PDU");
        // A type field is stored as the number of its PDU in two octets.
        put_uint(new_value(world_, slot).place, 2, static_cast<uint64_t>(pdu));
    }

    void write_boolean(const ValueSlot& slot) {
        const bool value = take("TRUE");
        // Anything but the two words is refused here, before storage is made.
        if (!value) expect("FALSE");
        *new_value(world_, slot).place = value;
    }

    // Tries the names of the type first, then decimal digits. Unsigned numbers are read with
    // strtoull because strtoll stops at 9223372036854775807. Those above that come back negative
    // with the same 64 bits, and callers restore them with a cast to uint64_t.
    int64_t number(const NameList& names, bool isUnsigned = false) {
        const std::string text(word());
        if (const auto named = names.value(text)) return *named;
        char* end;
        const int64_t value = isUnsigned && text[0] != '-'
                                  ? static_cast<int64_t>(strtoull(text.c_str(), &end, 10))
                                  : strtoll(text.c_str(), &end, 10);
        // The digits must reach to the end of the word, so 12x is refused and not read as 12.
        if (*end) refuse("a number instead of " + text);
        return value;
    }

    void write_number(const ValueSlot& slot) {
        const TypeRef& type = slot.type;
        const bool isUnsigned =
            type.kind() == Kind::UnsignedInteger || type.kind() == Kind::UnsignedEnumerated;
        const auto value = number(NameList(type), isUnsigned);
        const unsigned width = type->fieldWidth;
        const bool fits =
            isUnsigned ? fits_unsigned(static_cast<uint64_t>(value), width) : fits_signed(value, width);
        // A number too large for the stored width is refused, such as 300 for an unsigned INTEGER
        // of one octet. Enumerated types are exempt and go on to put_uint unchecked.
        if (!fits && !(type.family() == Family::Enumerated)) refuse("a number that fits");
        put_uint(new_value(world_, slot).place, width, static_cast<uint64_t>(value));
    }

    // Octets in quotes are stored just as given, with no trimming, and may be of any length the
    // type has room for. A plain number is limited to 64 bits.
    void write_huge(const ValueSlot& slot) {
        if (rest().starts_with('\'')) return write_string(slot);
        const bool isUnsigned = slot.type->bound == 0;
        // On a little-endian machine the swap puts the most significant octet first in memory: 5
        // becomes seven octets of 00 and then 05. trim_huge gets all eight together with the sign
        // rule and returns the ones to store.
        const uint64_t value =
            __builtin_bswap64(static_cast<uint64_t>(number(NameList(slot.type), isUnsigned)));
        const qorvun::HugeInteger octets =
            trim_huge({reinterpret_cast<const uint8_t*>(&value), sizeof value}, isUnsigned);
        StringSink sink(world_, slot);
        std::ranges::copy(octets, sink.add(octets.size()));
        sink.finish();
    }

    // The notation can ask for text by using quotes, but only RealMixed has the choice. RealText
    // stores text either way, and the binary forms parse a quoted number like a plain one.
    void write_real(const ValueSlot& slot) {
        const bool quoted = rest().starts_with('"');
        const std::string text = quoted ? literals().front().digits : std::string(word());
        const auto* special = std::ranges::find(kSpecials, text, &SpecialName::name);
        const bool isSpecial = special != std::end(kSpecials);
        // Special values are stored as text in a spelling of their own, which real_text_of
        // translates back.
        const std::string decimal = isSpecial ? special->stored : text;

        if (slot.type.kind() == Kind::RealText) {
            StringSink sink(world_, slot);
            std::ranges::copy(decimal, sink.add(decimal.size()));
            // The sink makes the storage itself, so this form is finished before new_value is
            // called.
            return sink.finish();
        }
        const ValueRef value = new_value(world_, slot);
        uint8_t* place = value.place;
        unsigned width = slot.type->fieldWidth;
        if (slot.type.kind() == Kind::RealMixed) {
            // The leading field tells a reader what follows: 1 for a pointer to text, 0 for a
            // double. The data is always 8 octets wide here, whatever the width of that field.
            put_uint(place, width, quoted);
            place = value.data();
            width = 8;
            if (quoted) {
                auto* copy = static_cast<char*>(dallcOut(world_, decimal.size() + 1));
                std::ranges::copy(decimal, copy);
                return store(place, copy);
            }
        }
        // Special values are looked up by name, since parse_decimal_real is given plain numbers
        // alone.
        const double real =
            isSpecial ? special_value<double>(special->special) : to_double(parse_decimal_real(text));
        if (width == 8) return store(place, real);
        store(place, isSpecial ? special_value<float>(special->special) : static_cast<float>(real));
    }

    void write_string(const ValueSlot& slot) {
        const KindTraits& traits = slot.type.traits();
        const bool isBits = traits.family == Family::BitString;
        if (isBits && rest().starts_with('{')) return write_named_bits(slot);
        std::vector<Literal> pieces = literals();

        // Each literal goes to the sink by itself, so "ab" "cd" is stored as two segments. Without
        // segments the literals must first become one.
        const bool segmented = traits.segment != Kind::Skipped;
        if (!segmented && pieces.size() > 1) {
            std::string joined;
            for (const Literal& piece : pieces) {
                // Bits are joined before packing. '101'B '1'B has to give 1011, and packing each
                // piece alone would leave padding between them.
                if (isBits) joined += as_bits(piece);
                if (!isBits)
                    for (const uint8_t octet : as_octets(piece)) joined += static_cast<char>(octet);
            }
            // Joined octets are labelled as characters, whatever they were before, because
            // as_octets returns that kind unchanged.
            pieces = {{isBits ? 'B' : '"', joined}};
        }
        StringSink sink(world_, slot);
        for (const Literal& piece : pieces) {
            if (isBits) {
                const std::string bits = as_bits(piece);
                add(sink, slot, pack(bits), bits.size());
            } else {
                std::vector<uint8_t> octets = as_octets(piece);
                if (traits.unit > 1) octets = wide(octets, traits.unit);
                // Sizes are counted in units: bits above, characters or octets here. With a unit
                // of 2, "ab" has 4 octets but 2 units. The max avoids dividing by zero for kinds
                // with a unit of 0.
                add(sink, slot, octets, octets.size() / std::max<uint8_t>(traits.unit, 1));
            }
        }
        sink.finish();
    }

    // The string is as long as its highest named bit requires: with a as bit 0 and c as bit 2, {c,
    // a} gives 101. Order doesn't matter, commas may be left out, and {} gives an empty string.
    void write_named_bits(const ValueSlot& slot) {
        const NameList names(slot.type);
        std::string bits;
        expect("{");
        while (!take("}")) {
            const auto bit = names.value(word());
            if (!bit) refuse("the name of a bit before");
            // Without the max, a low bit named after a high one would shorten the string and lose
            // the high bit.
            bits.resize(std::max(bits.size(), static_cast<size_t>(*bit) + 1), '0');
            bits[static_cast<size_t>(*bit)] = '1';
            take(",");
        }
        StringSink sink(world_, slot);
        add(sink, slot, pack(bits), bits.size());
        sink.finish();
    }

    void add(StringSink& sink, const ValueSlot& slot, const std::vector<uint8_t>& octets, uint64_t units) {
        // This view of the slot is built only to ask for the size limit. The check has to come
        // before sink.add, so that a string that is too long throws and is never copied.
        const ValueRef value{slot.type, slot.place, !slot.ownMemory};
        if (units > size_limit(value, false))
            throw std::invalid_argument("no room for a string of this size");
        uint8_t* place = sink.add(units);
        // The room was asked for in units but is filled by octets: a string of 12 bits has units
        // of 12 and copies 2 octets.
        std::ranges::copy(octets, place);
    }

    void write_oid(const ValueSlot& slot) {
        expect("{");
        // Arcs are separated by blanks alone, as in {2 100 3}, and each may also be a name that
        // the type defines.
        std::vector<uint64_t> arcs;
        while (!take("}")) arcs.push_back(static_cast<uint64_t>(number(NameList(slot.type), true)));
        const TypeRef& type = slot.type;

        if (type.family() == Family::EncodedOid) {
            const bool isRelative = type.kind() == Kind::RelativeOidEncoded;
            // Sized for the longest possible encoding of each arc and cut to the real length after
            // writing, so write_subidentifier can't run past the end.
            std::vector<uint8_t> octets(arcs.size() * kLongestSubidentifier);
            uint8_t* end = octets.data();
            size_t i = 0;
            // The first two arcs share one subidentifier: for {2 100 3} it is 2 * 40 + 100 = 180,
            // encoded as 81 34, and then 03 follows. Relative identifiers have no such pair, and a
            // single arc has nothing to be joined with.
            if (!isRelative && arcs.size() > 1) {
                end = write_subidentifier(joined_arcs(arcs[0], arcs[1]), end);
                i = 2;
            }
            for (; i < arcs.size(); ++i) end = write_subidentifier(arcs[i], end);
            octets.resize(static_cast<size_t>(end - octets.data()));
            StringSink sink(world_, slot);
            add(sink, slot, octets, octets.size());
            return sink.finish();
        }

        const unsigned width = type->fieldWidth;
        if (type.traits().storage == Storage::Linked) {
            // The slot holds only a pointer to the first node. link is always the pointer to fill
            // next: first this one, then the start of the node just added, so the arcs keep their
            // order.
            uint8_t* link = new_value(world_, slot, sizeof(void*)).place;
            for (const uint64_t arc : arcs) {
                auto* node = static_cast<uint8_t*>(dallcOut(world_, type->dataOffset + width));
                store(link, node);
                put_uint(node + type->dataOffset, width, arc);
                link = node;
            }
            return;
        }
        const bool isInline = type.traits().storage == Storage::Inline;
        // Arcs stored inline may need more than the usual size of the value. With a dataOffset of
        // 4 and a width of 4, ten arcs need 44 octets. The other form keeps a pointer here, so
        // valueSize is enough.
        const ValueRef value = new_value(
            world_, slot, std::max(type->valueSize, isInline ? type->dataOffset + arcs.size() * width : 0));
        store(value.place, static_cast<uint16_t>(arcs.size()));
        uint8_t* place = value.data();
        if (!isInline) {
            // At least one arc is asked for, so the array has memory even when there are no arcs.
            auto* array = static_cast<uint8_t*>(dallcOut(world_, std::max<size_t>(arcs.size(), 1) * width));
            store(place, array);
            place = array;
        }
        for (size_t i = 0; i < arcs.size(); ++i) put_uint(place + i * width, width, arcs[i]);
    }

    void write_time(const ValueSlot& slot) {
        const std::string text = literals().front().digits;
        const auto type = slot.type.kind() == Kind::UtcTime ? TimeType::Utc : TimeType::Generalized;
        const ScannedTime scanned = scan_time(text, type);
        // Checked before new_value, so a text that is no complete time stores nothing.
        if (!scanned.complete) throw std::invalid_argument("no time: " + text);
        store(new_value(world_, slot).place, time_value(scanned));
    }

    // ---- structured values

    void write_components(const ValueSlot& slot) {
        // The whole value is made first because its components are written straight into it. They
        // may come in any order, and those not named keep what new_value left in their place.
        const ValueRef value = new_value(world_, slot);
        const Schema& schema = slot.type.schema();
        const auto fields = slot.type.fields();
        expect("{");
        while (!take("}")) {
            const std::string_view name = word();
            // Searches by label, as components_text prints it. Removed fields are passed over but
            // still counted, so i + 1 remains the position that label expects.
            size_t i = 0;
            while (i < fields.size() && (removed(fields[i]) || label(schema, fields[i], i + 1) != name)) ++i;
            if (i == fields.size()) refuse("the name of a component before");
            const FieldRecord& field = fields[i];
            // A negative presence means that the field has no bit. For the others this bit is what
            // makes the component present, so writing the value alone would not be enough.
            if (field.presence >= 0)
                zeq_set_bit(value.place, static_cast<unsigned>(field.presence), slot.type->fieldWidth);
            const TypeRef type = schema.type(field.type);
            uint8_t* const place = value.place + field.offset;
            // In an info object, a field in an addition group holds a set of objects, stored as a
            // linked list and not as an ordinary value.
            const bool isObjectSet = slot.type.kind() == Kind::InfoObject && in_addition_group(field);
            isObjectSet ? write_objects(type, place) : write(ValueSlot::in_parent(type, place));
            take(",");
        }
    }

    // Builds the list in the order of the text. link is the pointer to fill next: at first the
    // field itself, then the next member of the latest node.
    void write_objects(const TypeRef& objectClass, uint8_t* link) {
        expect("{");
        while (!take("}")) {
            auto* const node = static_cast<InfoObjectNode*>(dallcOut(world_, sizeof(InfoObjectNode)));
            *node = {};
            write({objectClass, reinterpret_cast<uint8_t*>(&node->value), true});
            // A node is attached only once its object is complete. Its next was cleared above, so
            // the list ends properly after each step.
            store(link, node);
            link = reinterpret_cast<uint8_t*>(&node->next);
            take(",");
        }
    }

    void write_choice(const ValueSlot& slot) {
        const ValueRef value = new_value(world_, slot);
        // The choice stays as new_value made it, with no number stored for an alternative.
        if (take("NONE")) return;
        const Schema& schema = slot.type.schema();
        const auto fields = slot.type.fields();
        const std::string_view name = word();
        size_t i = 0;
        while (i < fields.size() && label(schema, fields[i], i + 1) != name) ++i;
        if (i == fields.size()) refuse("the name of an alternative before");
        expect(":");
        // Stores the position counted from 1, since selected() in value_text.cpp reports 0 for an
        // empty choice.
        put_uint(value.place, slot.type->fieldWidth, i + 1);
        write(ValueSlot::in_parent(schema.type(fields[i].type), value.data()));
    }

    void write_list(const ValueSlot& slot) {
        const uint64_t limit = size_limit({slot.type, slot.place, !slot.ownMemory}, false);
        ElementSink sink(world_, slot);
        uint64_t count = 0;
        expect("{");
        while (!take("}")) {
            // Counted before the sink is asked for room: with a limit of 3, the fourth element
            // throws and nothing is added for it.
            if (++count > limit) throw std::invalid_argument("no room for so many elements");
            write(sink.add());
            take(",");
        }
        // Needed for an empty list too, where add is never called.
        sink.finish();
    }

    void write_open_type(const ValueSlot& slot) {
        OpenTypeRef value(new_value(world_, slot));
        const bool isFixed = slot.type.kind() != Kind::OpenType;
        // Types other than the general open type know their PDU beforehand, so the number is set
        // even if only an encoding follows.
        if (isFixed) value.set_pdu_number(slot.type->first);
        if (rest().starts_with('\'')) {
            const std::vector<uint8_t> octets = as_octets(literals().front());
            // Even an empty encoding gets an octet of memory. Its pointer tells it apart from no
            // encoding, which open_type_text checks for.
            auto* encoding = static_cast<uint8_t*>(dallcOut(world_, std::max<size_t>(octets.size(), 1)));
            std::ranges::copy(octets, encoding);
            value.set_encoding(encoding, octets.size());
        }
        const int pdu = pdu_named();
        // An encoding may stand alone. If a name follows, the decoded value is stored beside it,
        // and the two are not compared.
        if (!pdu) return;
        expect(":");
        value.set_pdu_number(pdu);
        write_outermost(world_.type(world_.schema.table->pduMap[pdu - 1]), value.decoded_slot());
    }

    // Accepts the string, CONTAINING with a decoded value, or both in that order. The string goes
    // through write with its own type, so it follows the same rules as any other string.
    void write_contained(const ValueSlot& slot) {
        const ContainedRef value(new_value(world_, slot));
        const ValueRef string = value.string();
        if (rest().starts_with('\'')) write(ValueSlot::in_parent(string.type, string.place));
        if (take("CONTAINING")) write_outermost(value.decoded_type(), value.decoded_slot());
    }

    // The value gets memory of its own, and its address is stored where the argument points.
    void write_outermost(const TypeRef& type, uint8_t** address) {
        write(ValueSlot::outermost(world_, type, reinterpret_cast<void**>(address)));
    }

    World& world_;
    // Only a view, so the caller's text must live as long as the writer.
    std::string_view text_;
    // Never greater than text_.size(), since substr throws beyond that.
    size_t at_ = 0;
};

}  // namespace

// Each call uses a writer of its own, so no position carries over from one text to the next.
void write_value(World& world, const ValueSlot& slot, std::string_view text) {
    ValueWriter(world, text).write_all(slot);
}

}  // namespace qorvun::test
