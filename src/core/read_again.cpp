/*
 * Walks a value by the family of its type and touches the memory behind its pointers, so that a
 * bad address faults again while the frames name the part. read_again opens a frame, follows the
 * value and calls itself for components, alternatives and elements; open types and contained
 * values get there through read_pdu. Strings, arcs and reals end the descent. Nothing is returned
 * or changed, so what counts is that each frame is set before the read it describes.
 */
#include "core/read_again.h"

#include "core/call.h"
#include "core/frame.h"

namespace qorvun {

namespace {

constexpr uint64_t kMostNodes = 1 << 24;  // of a list, which may lead back to itself

// One octet of each page tells.
void read(const volatile uint8_t* octets, uint64_t count) {
    // Volatile keeps the reads whose results are dropped. With 5000 octets that start 4000 into a
    // page, offsets 0 and 4096 touch the first two pages, and only the last octet, 4999, reaches
    // the third.
    constexpr uint64_t kPage = 4096;
    if (!octets || !count) return;
    for (uint64_t i = 0; i < count; i += kPage) octets[i];
    octets[count - 1];
}

void read_string(const ValueRef& value) {
    if (!linked(value.type.record())) {
        const StringView string = string_of(value);
        // A count beyond the type's limit is cut, so that octets past it aren't read. It is in the
        // string's units until octet_count_of turns it into octets.
        const uint64_t count = std::min(string.count, size_limit(value, false));
        return read(string.octets(), octet_count_of(count, string.unit));
    }
    uint64_t nodes = 0;
    for (const StringView segment : Segments(value)) {
        read(segment.octets(), segment.octet_count());
        if (++nodes == kMostNodes) return;
    }
}

void read_arcs(const ValueRef& value) {
    // Storing to a volatile keeps the compiler from dropping the loop and its reads.
    [[maybe_unused]] volatile uint64_t last;
    uint64_t nodes = 0;
    for (const uint64_t arc : Arcs(value)) {
        last = arc;
        if (++nodes == kMostNodes) return;
    }
}

void read_elements(World& world, Frame& frame, const ValueRef& list) {
    const Elements elements(list);
    // Done before the frame turns to elements, so a bad array address is reported for the list and
    // not for an element.
    if (elements.in_array() && elements.count()) read(elements.array(), 1);
    frame.kind = FrameKind::Elements;
    uint64_t left = std::min(size_limit(list, false), kMostNodes);
    for (const ValueRef element : elements) {
        if (left-- == 0) return;
        // Counted before the read, so that a fault carries the number of the element being read.
        ++frame.number;
        read_again(world, element);
    }
}

void read_pdu(World& world, Frame& frame, int64_t pdunum, uint8_t* value) {
    // A null value or an unknown PDU number gives an empty type, and nothing is read.
    const TypeRef type = value ? find_pdu(world, pdunum) : TypeRef{};
    if (!type) return;
    frame.enter_pdu(pdunum);
    read_again(world, {type, value});
}

// Encoders prefer an encoding that is there.
void read_open_type(World& world, Frame& frame, const OpenTypeRef& open) {
    if (open.encoding() && open.length())
        read(open.encoding(), open.length());
    else
        read_pdu(world, frame, open.pdu_number(), open.decoded());
}

void read_contained(World& world, Frame& frame, const ContainedRef& both) {
    const ValueRef string = both.string();
    // The decoded value counts only if the string has no data or a count of zero.
    if (string.data_pointer() && string.count_field())
        read_string(string);
    else if (both.has_decoded())
        read_pdu(world, frame, both.pdu_number(), *both.decoded_slot());
}

void read_real(const ValueRef& value) {
    if (value.type.kind() == Kind::RealText) return read_string(value);
    // Other reals have no pointer that is followed here; read_again has already touched their
    // place.
    if (value.type.kind() == Kind::RealMixed && value.count_field() == 1) read(value.data_pointer(), 1);
}

}  // namespace

void read_again(World& world, const ValueRef& held) {
    // Opened before follow(), which may itself meet the bad address.
    Frame frame(world, &held.type.record());
    const ValueRef value = held.follow();
    read(value.place, 1);
    if (!value.place) return;
    switch (value.type.family()) {
        case Family::Components:
            for (const Component component : Components(value)) {
                frame.enter(*component.field, component.number);
                if (component.present) read_again(world, component.value);
            }
            return;
        case Family::Choice: {
            const Alternative chosen = selected(value);
            // No alternative is chosen, or one that was removed from the type: there is nothing to
            // descend into.
            if (!chosen.number || removed(*chosen.field)) return;
            frame.enter(*chosen.field, chosen.number);
            return read_again(world, chosen.value);
        }
        case Family::SetOf:
        case Family::SequenceOf:
            return read_elements(world, frame, value);
        case Family::OpenType:
            return read_open_type(world, frame, OpenTypeRef(value));
        case Family::Contained:
            return read_contained(world, frame, ContainedRef(value));
        case Family::Real:
            return read_real(value);
        case Family::Arcs:
            return read_arcs(value);
        case Family::BitString:
        case Family::OctetString:
        case Family::CharString:
        case Family::HugeInteger:
        case Family::EncodedOid:
        case Family::IsoTime:
        case Family::Any:
            return read_string(value);
        default:
            return;
    }
}

}  // namespace qorvun
