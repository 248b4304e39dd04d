// Trace lines of decoded values.
//
// Decoding keeps nothing for them: names and numbers stand in the path that messages have, identifiers and
// lengths in the input, and the text of a simple value follows from its contents octets.
#include "ber/decoder.h"
#include "ber/trace.h"
#include "codec/contents_octets.h"
#include "codec/trace_path.h"
#include "core/memory/work_text.h"
#include "model/names.h"

namespace qorvun::ber {

namespace {

// An identifier and length that have been read before.
TraceLevel read_level(const uint8_t*& at) {
    const unsigned first = *at++;
    // Number bits that are all set announce the long form, with seven bits in each octet that
    // follows. 1F 81 05 gives 1 << 7 | 5, which is 133.
    unsigned number = first & kLongForm;
    if (number == kLongForm) {
        number = 0;
        do number = number << 7 | (*at & 0x7F);
        while (*at++ & 0x80);
    }
    // Indefinite becomes -1. Above that, the low seven bits tell how many octets of length follow:
    // 82 01 F4 is a length of 500.
    int64_t length = *at++;
    if (length == kIndefinite) {
        length = -1;
    } else if (length > kIndefinite) {
        unsigned octets = length & 0x7F;
        for (length = 0; octets > 0; --octets) length = length << 8 | *at++;
    }
    // The class goes into the top two bits and the number into the other 14, as in the tags of
    // headers. A3 becomes 0x8003, and is constructed.
    return {length, static_cast<uint16_t>((first & 0xC0) << 8 | (number & 0x3FFF)),
            (first & kConstructed) != 0};
}

}  // namespace

// A value's lines stand as deep as the values around it have identifiers.
unsigned Decoder::levels_of(const ContextFrame& frame) const {
    // A value without identifiers of its own still counts as one level, so that what it holds
    // stands deeper than it does.
    return frame.type ? std::max<unsigned>(1, wrappers_of({schema_, frame.type})) : 1;
}

unsigned Decoder::depth_of(const ContextFrame& frame) const {
    unsigned depth = 0;
    // Adds up the levels of everything around the value, without its own and without the root's,
    // which ends the walk. Inside one value with two identifiers and another with one, the depth
    // is 3.
    for (const ContextFrame* f = frame.parent; f->kind != FrameKind::Root; f = f->parent)
        depth += levels_of(*f);
    return depth;
}

// The level for lines that belong inside the current value. Without tracing it is 0 and the path
// isn't walked.
unsigned Decoder::trace_level() const {
    if (!world_.mode.tracing) return 0;
    const ContextFrame frame = traced_value(world_);
    return depth_of(frame) + levels_of(frame);
}

void Decoder::output_value(const uint8_t* contents, const char* text, const uint8_t* held) {
    WorkVec<TraceLevel> levels(world_);
    // Identifiers and lengths are read again from `position_` up to the contents, so `position_`
    // has to stand at the value's first identifier. If both are the same place, the line has no
    // levels.
    for (const uint8_t* at = position_; at < contents;) levels.push_back(read_level(at));
    // The header of a wrapped encoding lies behind `contents`, where the loop doesn't get.
    if (held) levels.push_back(read_level(held));
    const ContextFrame frame = traced_value(world_);
    const ContextFrame& parent = *frame.parent;
    // The name and number of a field are kept in the frame around the value, not in its own.
    output_line(world_, {.fieldName = parent.child ? component_name(world_.schema, *parent.child) : nullptr,
                         .fieldNumber = static_cast<uint32_t>(parent.number),
                         .fieldKind = parent.kind == FrameKind::Elements     ? TraceFieldKind::Element
                                      : parent.kind == FrameKind::Components ? TraceFieldKind::Component
                                                                             : TraceFieldKind::Pdu,
                         .type = frame.type,
                         .nestedLevel = depth_of(frame),
                         .levels = levels,
                         .text = text});
}

void Decoder::trace_value(TypeRef type, const uint8_t* at, const Extent& extent, uint64_t limit) {
    // A type without identifiers gets `position_` as its contents, which leaves the list of levels
    // empty, and no text.
    const bool isUntagged = wrappers_of(type) == 0;
    const char* const text = extent.is(Encoding::Primitive) && !isUntagged
                                 ? text_in_place(type, {at, extent.end}, limit)
                                 : nullptr;
    output_value(isUntagged ? position_ : at, text);
}

void Decoder::trace_encoding(const TypeRef& type, const uint8_t* at, Octets encoding, bool isWrapped) {
    const char* const text = stays_in_input(type) ? "<OBJECT HANDLE>" : trace_octets(world_, encoding);
    // Without a wrapper, the held identifier lies between `position_` and `at` and is among the
    // levels already. An empty encoding has none to read.
    output_value(at, text, isWrapped && !encoding.empty() ? encoding.data() : nullptr);
}

void Decoder::trace_segment(const TypeRef& type, const uint8_t* start, const Header& segment, size_t depth) {
    const TraceLevel level = read_level(start);
    const Octets octets(segment.contents, segment.extent.end);
    output_line(world_, {.fieldKind = TraceFieldKind::Segment,
                         .nestedLevel = trace_level() + static_cast<unsigned>(depth) - 1,
                         .levels = {&level, 1},
                         .text = segment.extent.is(Encoding::Primitive) ? segment_text(world_, type, octets)
                                                                        : nullptr});
}

void Decoder::trace_skipped(const uint8_t* start) {
    // The line needs a type, but nothing is known of a skipped value. This record has a kind and
    // nothing else.
    static constexpr TypeRecord kSkipped = [] {
        TypeRecord type{};
        type.kind = static_cast<uint32_t>(Kind::Skipped);
        return type;
    }();
    const TraceLevel level = read_level(start);
    output_line(world_, {.kind = TraceRecord::Kind::Skipped,
                         .type = &kSkipped,
                         .nestedLevel = trace_level(),
                         .levels = {&level, 1},
                         .text = "<skipped>"});
}

void Decoder::trace_kept(Octets encoding) {
    const uint8_t* at = encoding.data();
    TraceLevel level = read_level(at);
    // The length shown is that of the complete encoding, identifier and length octets included. It
    // also gives a number to an indefinite length, for which `read_level` returns -1.
    level.length = static_cast<int64_t>(encoding.size());
    output_line(
        world_,
        {.nestedLevel = trace_level(), .levels = {&level, 1}, .text = trace_octets(world_, encoding)});
}

void Decoder::trace_end_of_contents(size_t level) {
    const ContextFrame frame = traced_value(world_);
    // Levels count from 0 at the value's outermost identifier, so the innermost is one less than
    // their number.
    if (level == kInnermost) level = levels_of(frame) - 1;
    output_line(world_, {.kind = TraceRecord::Kind::EndOfContents,
                         .nestedLevel = depth_of(frame) + static_cast<unsigned>(level),
                         .levels = {}});
}

// An extensible string keeps what it has place for.
const char* Decoder::text_in_place(const TypeRef& type, Octets contents, uint64_t limit) {
    const bool isBits = type.family() == Family::BitString;
    const bool isString =
        isBits || type.family() == Family::OctetString || type.family() == Family::CharString;
    const size_t beforeBits = isBits && !contents.empty() ? 1 : 0;  // the octet that counts the unused ones
    const Octets octets = contents.subspan(beforeBits);
    // The limit is in bits for a bit string and is rounded up to octets here. A limit of 12 bits
    // keeps 2 octets, the last with -12 modulo 8, or 4, unused bits.
    const uint64_t kept = octet_count_of(limit, isBits ? 0 : 1);
    // Named bits are included because `store_bits` can also shorten them without the type being
    // extensible.
    const bool isCut = extensible(type.record()) || (isBits && has_named_bits(type.record()));
    if (!isString || type.traits().unit > 1 || !isCut || octets.size() <= kept)
        return text_of(type, contents);
    WorkText text(world_);
    // Counts octets, for bit strings too. Of 5 octets with 2 kept, the line says that 3 elements
    // are skipped.
    const size_t left = octets.size() - kept;
    text.print(
        "%s  <%zu element%s skipped>",
        isBits ? trace_bits(world_, octets.first(kept), -limit % 8) : text_of(type, octets.first(kept)), left,
        left == 1 ? " is" : "s are");
    return text.c_str();
}

// The characters as the value will hold them.
const char* Decoder::wide_text_of(const TypeRef& type, Octets contents) {
    const unsigned width = type.traits().unit;
    WorkVec<uint8_t> characters(world_);
    for (Octets rest = contents; !rest.empty();) {
        const auto [code, size] = wide_character(type, rest);
        if (size == 0) return trace_octets(world_, contents);  // which will be refused
        characters.resize(characters.size() + width);
        // The place is worked out from the end after the resize, which may have moved the
        // characters.
        put_uint(characters.end() - width, width, code);
        rest = rest.subspan(size);
    }
    return trace_wide_characters(world_, characters.data(), characters.size() / width, width);
}

const char* Decoder::text_of(const TypeRef& type, Octets contents) {
    if (stays_in_input(type)) return "<OBJECT HANDLE>";
    switch (type.family()) {
        case Family::Integer:
        case Family::Enumerated: {
            const bool hasNoSign = is_unsigned(type.kind());
            // An unsigned number with its highest bit set takes nine octets, the first of them
            // zero to keep it positive. Without that one it fits in 64 bits.
            if (hasNoSign && contents.size() == 9 && contents[0] == 0) contents = contents.subspan(1);
            // Numbers that are empty or too long for 64 bits are shown as octets.
            if (contents.empty() || contents.size() > 8) break;
            const uint64_t number = left_aligned(contents);
            // The octets stand at the top of the 64 bits, and shifting them down fills in the sign
            // for a signed type. FF 38 is shifted by 48 and gives -200 if signed, 65336 if not.
            const auto unused = static_cast<unsigned>(64 - 8 * contents.size());
            return hasNoSign ? trace_number(world_, number >> unused)
                             : trace_number(world_, static_cast<int64_t>(number) >> unused);
        }
        case Family::Boolean:
            return std::ranges::any_of(contents, [](uint8_t octet) { return octet != 0; }) ? "TRUE" : "FALSE";
        case Family::Null:
            return "NULL";
        case Family::Real:
            return trace_real_contents(world_, contents);
        case Family::BitString:
            // Without the octet that counts unused bits there is nothing to take them from, so the
            // empty contents are shown as octets.
            if (contents.empty()) break;
            return trace_bits(world_, contents.subspan(1), contents[0]);
        case Family::Arcs:
            return trace_encoded_arcs(world_, contents);
        case Family::EncodedOid:
            return trace_encoded_oid(world_, contents, type.kind() == Kind::RelativeOidEncoded);
        case Family::CharString:
            // Characters of one octet need no conversion and are shown in the same way as times.
            if (type.traits().unit > 1) return wide_text_of(type, contents);
            [[fallthrough]];
        case Family::UsefulTime:
        case Family::IsoTime:
            return trace_characters(world_, as_text(contents).data(), contents.size());
        default:
            break;
    }
    return trace_octets(world_, contents);
}

}  // namespace qorvun::ber
