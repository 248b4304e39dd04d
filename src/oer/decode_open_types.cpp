// Values that hold another one behind a length: open types, and strings with a contents constraint.
#include "codec/contained.h"
#include "codec/relations.h"
#include "core/call.h"
#include "oer/decoder.h"

namespace qorvun::oer {

namespace {

// The frame's child is a value of that PDU from now on.
TypeRef enter_pdu(World& world, Frame& frame, int pdunum) {
    const TypeRef type = require_pdu(world, pdunum, Row::PduNumberOutOfRange, true);
    frame.enter_pdu(pdunum);
    return type;
}

}  // namespace

// X.696 30
const uint8_t* Decoder::decode_open_type(const ValueSlot& slot, const uint8_t* at) {
    Frame frame(world_, &slot.type.record());
    const ValueRef value = new_value(world_, slot);
    // Only the kind OpenType is asked for its PDU. A 0 sends the value into the branch that keeps
    // its encoding as octets.
    const int pdunum = slot.type.kind() == Kind::OpenType ? open_type_pdu(world_, value) : 0;
    Octets encoding = read_counted(at);
    if (!pdunum) {
        if (is_fixed_open_type(slot.type.kind())) store_undecoded(world_, value);
        // The octets are copied, so the value does not point into the input. An empty encoding
        // asks for no room and is stored as a null pointer with size 0.
        auto* const copy =
            encoding.empty() ? nullptr : static_cast<uint8_t*>(decoded_room(world_, encoding.size()));
        std::ranges::copy(encoding, copy);
        OpenTypeRef(value).set_encoding(copy, encoding.size());
        trace_.note(encoding.size(), [&] { return trace_octets(world_, encoding); });
        return at;
    }

    const TypeRef held = enter_pdu(world_, frame, pdunum);
    // Our encoder gives a NULL that stands alone an octet.
    if (held.kind() == Kind::Null && encoding.size() == 1 && encoding[0] == 0) encoding = encoding.first(0);
    void* decoded = nullptr;
    within(encoding, Row::ValueMisencoded,
           [&](const uint8_t* contents) { return decode_PDU(held, &decoded, contents); });
    store_decoded(world_, value, pdunum, decoded);
    // read_counted has already moved this position behind the whole encoding, so it does not
    // depend on where decode_PDU stopped.
    return at;
}

// A value under the rules in force is decoded in this walk, any other by a call of its own.
const uint8_t* Decoder::decode_contained(const ValueSlot& slot, const uint8_t* at) {
    Frame frame(world_, &slot.type.record());
    const ValueRef value = new_value(world_, slot);
    const ContainedRef contained(value);
    const ValueSlot string{contained.string().type, contained.string().place};
    const bool isBits = contained.holds_bits();
    const bool hasOwnRules = contained.rules() != kNone;
    const bool decodes = decodes_contained(world_, contained);
    trace_.before_parts(Trace::Category::FieldCount, 0);

    // Three ways lead on. Contents that are not to be decoded go into the plain string if they
    // have rules of their own or has_decoded() is false. Contents to be decoded under their own
    // rules go to zeqDecodeContainedType. The rest have no rules of their own and are handled in
    // this walk.
    if (!decodes && (hasOwnRules || !contained.has_decoded())) {
        if (trace_) trace_.begin(string.type.record());
        at = isBits ? decode_bits(string, at) : decode_octets(string, at);
    } else if (hasOwnRules) {
        zeqDecodeContainedType(world_, value,
                               read_string(string.type, limit_of(string), Row::SizeViolated, at),
                               trace_level_of_parts(world_));
    } else {
        const StringView contents = read_string(string.type, limit_of(string), Row::SizeExceeded, at);
        const Octets encoding(contents.octets(), contents.octet_count());
        if (decodes) {
            const NestingLevel nesting(world_, Kind::Contained);
            const TypeRef held = enter_pdu(world_, frame, contained.pdu_number());
            // decode_PDU puts the address of the decoded value straight into decoded_slot(), so no
            // store_decoded has to follow as in decode_open_type.
            within(encoding, Row::ContainedLengthMismatch, [&](const uint8_t* start) {
                return decode_PDU(held, reinterpret_cast<void**>(contained.decoded_slot()), start);
            });
        } else {
            // A bit string is sized in bits: 3 octets of contents ask new_string for 24, in an
            // octet string for 3.
            std::ranges::copy(encoding, new_string(world_, string, encoding.size() * (isBits ? 8 : 1)));
        }
    }
    if (trace_) trace_.end();
    return at;
}

}  // namespace qorvun::oer
