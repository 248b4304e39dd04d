// Values that hold another one. When its type is known it is decoded where it stands, as a part of the same
// document; otherwise its text is kept.
#include <optional>

#include "codec/contained.h"
#include "codec/input_reference.h"
#include "codec/relations.h"
#include "codec/string_sink.h"
#include "core/call.h"
#include "core/restore.h"
#include "values/octet_texts.h"
#include "xer/decoder.h"
#include "xer/trace.h"
#include "xml/store_text.h"

namespace qorvun::xer {

namespace {

// A negative result of hex_value marks a character that is no hexadecimal digit.
bool is_hexadecimal(char character) {
    return hex_value(static_cast<uint8_t>(character)) >= 0;
}

TypeRef contained_type(World& world, int pdunum) {
    return require_pdu(world, pdunum, Row::PduNumberOutOfRange, true);
}

// Contents that count no level of nesting themselves, and may hold an open type again.
std::optional<NestingLevel> level_around(World& world, const TypeRef& contents) {
    // Without this level, open types inside open types could recurse without being counted. The
    // caller has to keep the result in a variable until the contents are decoded, since the level
    // lasts as long as that object.
    const bool isUncounted = contents.family() == Family::OpenType || contents.kind() == Kind::EmbeddedPdv ||
                             contents.kind() == Kind::CharacterString;
    if (!isUncounted) return std::nullopt;
    return std::optional<NestingLevel>(std::in_place, world, Kind::OpenType);
}

}  // namespace

// ---- ANY and open types -----------------------------------------------------------------------------------

void Decoder::decode_open_type(XerDecodeFrame& frame) {
    const TypeRef& type = frame.plan.type;
    // Fixed contents have no element of their own to look for, so they take another path from the
    // start.
    if (is_fixed_open_type(type.kind())) return decode_deferred(frame);
    const bool isAny = frame.plan.family == Family::Any;
    // An open type needs its value now, because the choice of the contents is made from it. The
    // string for an ANY is made in store_any, once its size is known.
    const ValueRef value = isAny ? ValueRef{} : new_value(world_, frame.slot);
    std::string_view encoding;
    if (!frame.is_empty()) {
        if (canonical_ && is_white_space(peek())) skip_filler();  // which refuses it
        take_while(is_white_space);
        // Octets that are not in the input could not stay there.
        if (is_hexadecimal(*at_) && !refers_to_input(type.record())) {
            encoding = read_hexadecimal_encoding();
        } else {
            if (*at_ != '<') refuse_value(frame);
            // Decoding is tried first. If it can't be done the position has not moved, and the
            // whole element can still be kept as text.
            if (!isAny && decode_selected(frame, value)) return;
            encoding = pass_kept_value(type.record());
            if (encoding.empty() && canonical_) refuse_value(frame);
            if (!encoding.empty()) note_kept_markup(world_, value);
        }
    }
    // An empty ANY is refused under one flag and an empty open type under either of two. With none
    // of them set, an empty encoding is accepted.
    const uint32_t refusesEmpty = OLD_STRICT_ENCODING_DECODING_RULES | (isAny ? 0 : AUTOMATIC_ENCDEC);
    if (encoding.empty() && flags_ & refusesEmpty) fail(world_, isAny ? Row::AnyEmpty : Row::OpenTypeEmpty);
    frame.length = encoding.size();
    if (isAny)
        store_any(frame.slot, encoding);
    else
        store_encoding(value, encoding);
}

// False when nothing tells yet what the contents are.
bool Decoder::decode_selected(XerDecodeFrame& frame, const ValueRef& value) {
    // Zero means that the type of the contents is not known. Only the position is handed over, so
    // nothing has been read at that point.
    const int pdunum = open_type_pdu(world_, value, reinterpret_cast<const uint8_t*>(at_));
    if (!pdunum) return false;
    const TypeRef type = contained_type(world_, pdunum);
    // Unused by name, but it has to live until the contents are decoded.
    const auto nesting = level_around(world_, type);
    frame.enter_pdu(pdunum);
    void* decoded = nullptr;
    // The start tag of the inner element is read here and handed on, so the decoding of the
    // contents begins just behind it.
    _zeq_dx_decode_PDU(type, &decoded, read_start_tag());
    // Attached only after the decoding has come back, so a failure inside leaves no half-decoded
    // contents in the value.
    store_decoded(world_, value, pdunum, decoded);
    return true;
}

// The octets, in scratch.
std::string_view Decoder::read_hexadecimal_encoding() {
    // Canonical text must show the contents as an element, so digits are refused at the first one.
    if (canonical_) {
        ++at_;
        fail(world_, Uncanonical::OpenTypeDigits);
    }
    scratch_.clear();
    // Runs of digits may be parted by white space: "0A 1B" is gathered as "0A1B" in two passes. A
    // pass that finds no digit before the "<" has met a foreign character and fails.
    for (; *at_ != '<'; take_while(is_white_space)) {
        const std::string_view digits = take_while(is_hexadecimal);
        append(digits);
        if (!digits.empty()) continue;
        ++at_;
        fail(world_, Row::XmlValueExpected, "OCTET STRING");
    }
    // Each octet is stored behind the reading of its digits.
    const size_t digits = read_hex(gathered(), reinterpret_cast<uint8_t*>(scratch_.data()));
    // Two digits make one octet and an odd last digit still takes one: 3 digits give (3 + 1) / 2 =
    // 2 octets. The result lies in scratch and must be stored before scratch is used again.
    return gathered().substr(0, (digits + 1) / 2);
}

void Decoder::store_any(const ValueSlot& slot, std::string_view encoding) {
    // A text that may stay in the input is stored as a reference to it, without a copy.
    if (!encoding.empty() && stays_in_input(world_, slot.type, pdu_))
        return store_reference(world_, slot, encoding.size(), as_octets(encoding).data());
    // The size is tested before the string is made, so a text that is too long takes no room.
    if (encoding.size() > slot.limit(checking_)) fail(world_, Row::SizeViolated, encoding.size());
    std::ranges::copy(encoding, new_string(world_, slot, encoding.size()));
}

void Decoder::store_encoding(const ValueRef& openType, std::string_view encoding) {
    // With nothing to keep, the value stays as new_value made it.
    if (encoding.empty()) return;
    store_undecoded(world_, openType);
    void* octets = const_cast<char*>(encoding.data());
    // Text that can't stay where it is, such as octets in scratch, is copied to room that belongs
    // to the decoded value.
    if (!stays_in_input(world_, openType.type, pdu_))
        octets = memcpy(decoded_room(world_, encoding.size()), encoding.data(), encoding.size());
    OpenTypeRef(openType).set_encoding(static_cast<uint8_t*>(octets), encoding.size());
}

// ---- open types with fixed contents -----------------------------------------------------------------------

// The contents have no element of their own: their content stands in that of the open type.
void Decoder::decode_deferred(XerDecodeFrame& frame) {
    // The type record itself names its contents, so nothing in the input has to be asked.
    const int pdunum = frame.plan.type->first;
    const Plan& contents = plans_.of(contained_type(world_, pdunum));
    const ValueRef value = new_value(world_, frame.slot);
    // Decoding is put off unless the flag says otherwise. The content is then kept as a document
    // of its own, and the length covers the tags put around it.
    if (!(flags_ & IGNORE_DEFER_DECODING)) {
        const std::string_view document = wrapped_content(frame, contents);
        frame.length = document.size();
        return store_encoding(value, document);
    }
    const auto nesting = level_around(world_, contents.type);
    frame.enter_pdu(pdunum);
    void* decoded = nullptr;
    // No start tag of the contents exists in the input, so one is stood in for: Empty if the open
    // type was empty, None if content follows.
    decode_outermost(contents, &decoded, {frame.is_empty() ? XerTag::Empty : XerTag::None});
    store_decoded(world_, value, pdunum, decoded);
}

// The content with the tags of its type around it, in scratch: a document that can be decoded later.
std::string_view Decoder::wrapped_content(const XerDecodeFrame& frame, const Plan& contents) {
    // The tags are written from the name of the type, so contents without a name can't be wrapped.
    if (!contents.name) fail(world_, Row::XmlTableNotUsable);
    scratch_.clear();
    if (frame.is_empty()) {
        for (const std::string_view piece :
             {std::string_view("<"), contents.name.text(), std::string_view("/>")})
            append(piece);
        return gathered();
    }
    append(contents.name.start_tag());
    // Here the open type had no tag around it, so the next element is the content itself. Its
    // start tag is read and written again: for a type T the text <a>5</a> becomes <T><a>5</a></T>.
    if (frame.tag == XerTag::None) {
        const XerTag item = read_start_tag();
        append("<");
        append(item.name);
        append(item.ending());
        if (item.kind == XerTag::Start) {
            // The position is noted behind the start tag and the end tag is read by close, so the
            // piece appended includes the end tag. An empty element has neither content nor end
            // tag to add.
            const char* const start = at_;
            pass_kept_content();
            close(item.name);
            append({start, at_});
        }
    } else {
        // White space at the front belongs to the value of a character string, so only other types
        // have it refused in canonical decoding.
        if (canonical_ && contents.family != Family::CharString && is_white_space(peek())) skip_filler();
        append(pass_kept_content());
    }
    append(contents.name.end_tag());
    return gathered();
}

// ---- strings with a contents constraint -------------------------------------------------------------------

void Decoder::decode_contained(XerDecodeFrame& frame) {
    if (world_.mode.tracing) trace_before_parts(world_, TraceRecord::Category::FieldCount, 0);
    const ValueRef value = new_value(world_, frame.slot);
    const ContainedRef contained(value);
    // The contents can stand as an element only if the constraint gives no encoding rules and the
    // value has a place for a decoded one. Otherwise digits are the one notation.
    if (!frame.is_empty() && contained.rules() == kNone && contained.has_decoded()) {
        // An end tag begins with "<" too, so it has to be ruled out first.
        if (!at_end_tag() && *at_ == '<') return decode_contained_element(frame, value);
        // Where an element is possible, canonical text must use it. The item is read before the
        // failure, which moves the position.
        if (canonical_) {
            zeqXGetLex();
            fail(world_, Uncanonical::ContainedDigits);
        }
    }
    decode_contained_digits(frame, value);
}

void Decoder::decode_contained_element(XerDecodeFrame& frame, const ValueRef& value) {
    const ContainedRef contained(value);
    const ValueRef string = contained.string();
    // Limits are counted in the units of the string. An element of 10 octets counts as 80 in a bit
    // string and as 10 in an octet string.
    const unsigned unitsInOctet = string.type.family() == Family::BitString ? 8 : 1;
    const char* const start = at_;
    // To be called only when the element has been passed, since it measures from the start of the
    // element to the present position.
    const auto checked_count = [&] {
        const uint64_t count = unitsInOctet * static_cast<uint64_t>(at_ - start);
        if (count > size_limit(string, checking_)) fail(world_, Row::SizeExceeded, count);
        return count;
    };
    // Contents that are not to be decoded are kept as the text of their element, in the string
    // itself.
    if (!decodes_contained(world_, contained)) {
        const std::string_view element = pass_kept_value(frame.plan.type.record());
        note_kept_markup(world_);
        const ValueSlot slot = ValueSlot::in_parent(string.type, string.place);
        // The count is an argument, so the limit is tested before room for the string is made.
        std::ranges::copy(element, new_string(world_, slot, checked_count()));
        if (world_.mode.tracing) trace_contents(world_, string.type, string_of(slot.value()));
        return;
    }

    const TypeRef type = contained_type(world_, contained.pdu_number());
    const NestingLevel nesting(world_, Kind::Contained);
    // A release takes all that lies in a contained value for its own.
    const Restore temporary(world_.call.inputIsTemporary);
    world_.call.inputIsTemporary = true;
    frame.enter_pdu(contained.pdu_number());
    void* decoded = nullptr;
    _zeq_dx_decode_PDU(type, &decoded, read_start_tag());
    *contained.decoded_slot() = static_cast<uint8_t*>(decoded);
    // The size of the element is known only now. The count is not needed, just the test against
    // the limit.
    checked_count();
}

void Decoder::decode_contained_digits(XerDecodeFrame& frame, const ValueRef& value) {
    const ContainedRef contained(value);
    const ValueRef string = contained.string();
    const std::string_view digits = read_digits(frame, string.type);
    // Without decoding, this is an ordinary string of digits and is stored as one.
    if (!decodes_contained(world_, contained)) {
        const ValueSlot slot = ValueSlot::in_parent(string.type, string.place);
        store_digits(slot, digits);
        if (world_.mode.tracing) trace_contents(world_, string.type, string_of(slot.value()));
        return;
    }

    const bool areBits = string.type.family() == Family::BitString;
    // A bit string has one digit for each bit and an octet string two for each octet: "10110"
    // counts 5 bits, "0A1B" counts 2 octets.
    const uint64_t count = areBits ? digits.size() : (digits.size() + 1) / 2;
    if (count > size_limit(string, checking_)) fail(world_, Row::SizeViolated, count);
    // Contents to be decoded must be whole octets, so an odd number of digits is refused here.
    if (!areBits && digits.size() % 2) fail(world_, Row::ValueMisencoded);
    // Not in scratch: the constraint check will want them.
    auto* const octets = static_cast<uint8_t*>(work_room(world_, areBits ? count / 8 + 1 : count + 1));
    if (areBits)
        pack_bits(digits, octets);
    else
        read_hex(digits, octets);
    // The last argument is the size of a unit: 1 for octets and 0 for bits.
    const StringView contents(octets, count, !areBits);
    if (world_.mode.tracing) trace_contents(world_, string.type, contents);
    zeqDecodeContainedType(world_, value, contents, trace_level_of_parts(world_));
}

}  // namespace qorvun::xer

// Serves ANY as well as open types; the decoder tells them apart by the family in the plan.
void _zeq_dx_opentype(XerDecodeFrame* frame) {
    frame->decoder.decode_open_type(*frame);
}

void _zeq_dx_containing(XerDecodeFrame* frame) {
    frame->decoder.decode_contained(*frame);
}
