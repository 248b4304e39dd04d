// Values that hold another one. Markup of a type that is known is decoded where it stands, as a part of the
// same document; other markup is kept as text. Digits hold an encoding of their own.
#include "codec/contained.h"
#include "codec/relations.h"
#include "codec/string_sink.h"
#include "core/restore.h"
#include "exer/kept_xml.h"
#include "values/copy.h"
#include "xml/store_text.h"

namespace qorvun::exer {

namespace {

// Decodes ANY, open types and strings with a contents constraint from markup, hexadecimal or
// base64 text. The entry functions look at what stands at the reader and at the instructions, and
// choose a form. If the type of the content is known and wanted, its element is decoded in place,
// with other elements skipped before and behind it. Otherwise the markup or the octets are kept as
// an encoding. ContainedReader handles the strings, which can have a place for the decoded value
// beside the one for the octets.
void skip_behind_pdu(ExdFrame& frame, int pdunum) {
    frame.decoder.skip_rest_of_content(frame.stand, [&] { return frame.decoder.at_pdu(pdunum); });
}

// The item is the tag of the PDU's element.
void* decode_inner_pdu(ExdFrame& frame, int pdunum) {
    frame.enter_pdu(pdunum);
    void* decoded = nullptr;
    frame.decoder._zeq_ex_decode_PDU(pdunum, &decoded);
    return decoded;
}

// ---- ANY and open types

bool is_any(const ExdFrame& frame) {
    return frame.slot.type.family() == Family::Any;
}

void store_encoding(World& world, const ValueRef& openType, std::string_view encoding) {
    store_undecoded(world, openType);
    if (encoding.empty()) return;
    // A copy is needed because the encoding may lie in decoder.converted, which is cleared at its
    // next use.
    auto* const octets = static_cast<uint8_t*>(decoded_room(world, encoding.size()));
    std::ranges::copy(encoding, octets);
    OpenTypeRef(openType).set_encoding(octets, encoding.size());
}

// The open type's own record; an ANY is a string.
ValueRef begin_open_type(ExdFrame& frame) {
    return is_any(frame) ? ValueRef{} : new_value(frame.decoder.world, frame.slot);
}

void keep_encoding(ExdFrame& frame, const ValueRef& openType, std::string_view encoding) {
    World& world = frame.decoder.world;
    // The strict flag refuses an empty encoding for both, while AUTOMATIC_ENCDEC refuses it for an
    // open type and lets an ANY pass.
    const uint32_t refusesEmpty = OLD_STRICT_ENCODING_DECODING_RULES | (is_any(frame) ? 0 : AUTOMATIC_ENCDEC);
    if (encoding.empty() && world.mode.callFlags & refusesEmpty)
        fail(world, is_any(frame) ? Row::AnyEmpty : Row::OpenTypeEmpty);
    if (is_any(frame))
        store_kept(frame, encoding);
    else
        store_encoding(world, openType, encoding);
}

// Which element ZEQ_SKIP_UNKNOWN_XML leaves of several, only the type will tell. So an open type that waits
// for it keeps them all.
std::string_view take_kept_elements(ExdFrame& frame) {
    Decoder& decoder = frame.decoder;
    // The view returned points into this buffer, so it has to be stored before converted is used
    // again.
    decoder.converted.clear();
    while (decoder.reader.at_element()) {
        const ExdTag& tag = decoder.reader.tag();
        decoder.converted.append(take_kept_element(decoder, KeptAs::Encoding));
        decoder.close_element(tag);
        decoder.read_on(frame.stand);
        if (decoder.reader.at_element()) decoder.reader.pass_unknown();
    }
    return decoder.converted.text();
}

void decode_markup(ExdFrame& frame) {
    Decoder& decoder = frame.decoder;
    const ValueRef value = begin_open_type(frame);
    // Noted before open_type_pdu is asked. If the list has changed after that call, this open type
    // now waits for its type.
    const ReferencingRecord* const waiting = decoder.world.call.referencings;
    if (const int pdunum = is_any(frame) ? 0 : open_type_pdu(decoder.world, value)) {
        decoder.skip_to_pdu(pdunum, frame.stand);
        store_decoded(decoder.world, value, pdunum, decode_inner_pdu(frame, pdunum));
        decoder.read_on(frame.stand);
        return skip_behind_pdu(frame, pdunum);
    }
    // Several elements are kept only if unknown ones are skipped, the open type has an element of
    // its own and its type is still awaited. In other cases one element is the value, and what
    // follows stays for others.
    if (decoder.skips_unknown() && frame.stand.ownsElement && decoder.world.call.referencings != waiting) {
        keep_encoding(frame, value, take_kept_elements(frame));
        return note_kept_markup(decoder.world, value);
    }
    const ExdTag& tag = decoder.reader.tag();
    keep_encoding(frame, value, take_kept_element(decoder, KeptAs::Encoding));
    note_kept_markup(decoder.world, value);
    decoder.close_element(tag);
    decoder.read_on(frame.stand);
}

// An encoder writes the encoding of an open type with fixed contents in place of its element.
void keep_deferred(ExdFrame& frame) {
    World& world = frame.decoder.world;
    store_encoding(world, new_value(world, frame.slot), take_kept_element(frame.decoder, KeptAs::Encoding));
}

// Enters the element whose tag is the item, if its content begins with a word.
bool enter_text(XmlReader& reader) {
    // Set before the content is entered, so that an element without a leading word can be read
    // again from its tag. On success the reader stays at the word.
    ExdRescanPoint mark(reader);
    reader.enter_content();
    if (reader.skip_white_space() == XmlItem::Text) return true;
    mark.zeqEXDLexRescan();
    return false;
}

void decode_open_type(ExdFrame& frame) {
    Decoder& decoder = frame.decoder;
    if (frame.stand.atTag) return keep_deferred(frame);
    decoder.reader.skip_white_space();
    if (decoder.reader.at_element()) return decode_markup(frame);
    keep_encoding(frame, begin_open_type(frame), as_text(read_hexadecimal(frame)));
}

// The octets are a whole document.
void decode_base64_open_type(ExdFrame& frame) {
    World& world = frame.decoder.world;
    const ValueRef value = begin_open_type(frame);
    const std::span<const uint8_t> octets = getBase64Array(frame);
    if (is_fixed_open_type(frame.slot.type.kind())) return store_encoding(world, value, as_text(octets));
    // No octets can't be a document, so an empty encoding goes to keep_encoding, which decides
    // whether it is allowed.
    const int pdunum = is_any(frame) || octets.empty() ? 0 : open_type_pdu(world, value);
    if (!pdunum) return keep_encoding(frame, value, as_text(octets));

    const Restore temporary(world.call.inputIsTemporary);
    // The octets come from base64 text and so lie outside the caller's input. Restore puts the
    // former value back on return, which may be true if an outer decoder has set it.
    world.call.inputIsTemporary = true;
    void* decoded = nullptr;
    zeqDecodeInternalType(world, kNone, pdunum, octets, &decoded);
    store_decoded(world, value, pdunum, decoded);
}

// ---- strings with a contents constraint

class ContainedReader {
public:
    // The members build on each other: value_ makes the value, both_ views it, string_ is taken
    // from both_, and decodes_ asks about both_. Their order of declaration must stay.
    explicit ContainedReader(ExdFrame& frame)
        : frame_(frame),
          decoder_(frame.decoder),
          world_(decoder_.world),
          value_(new_value(world_, frame.slot)),
          both_(value_),
          string_(ValueSlot::in_parent(both_.string().type, both_.string().place)),
          unitsInOctet_(string_.type.family() == Family::BitString ? 8 : 1),
          decodes_(decodes_contained(world_, both_)) {}

    void read() {
        if (decoder_.stands_for_empty_value(*frame_.info)) return take_empty_value();
        // With encoding rules given, the contents are read as a string even if an element stands
        // here.
        if (both_.rules() != kNone) return read_string();
        decoder_.reader.skip_white_space();
        if (!decoder_.reader.at_element()) return read_string();
        if (both_.has_decoded()) decoder_.skip_to_pdu(both_.pdu_number(), frame_.stand);
        if (decodes_)
            decode_markup();
        else
            keep_markup();
        decoder_.read_on(frame_.stand);
        if (both_.has_decoded()) skip_behind_pdu(frame_, both_.pdu_number());
    }

private:
    void take_empty_value() {
        const ValueRef empty = empty_value(*frame_.info, value_.type).follow();
        const ContainedRef given(empty);
        // A decoded value that is given is copied. Failing that, the given string is decoded if
        // this is wanted, or else copied alone. has_decoded() is asked before decoded_slot() is
        // followed.
        if (given.has_decoded() && *given.decoded_slot()) {
            store(both_.decoded_slot(),
                  exer_copy_outermost(world_, both_.decoded_type(), *given.decoded_slot()));
        } else if (decodes_) {
            zeqDecodeContainedType(world_, value_, string_of(given.string().follow()));
        } else {
            exer_copy_it(world_, given.string(), string_.place);
        }
    }

    uint64_t checked_size(uint64_t units, Row row) const {
        if (units > string_.limit(decoder_.checking())) fail(world_, row, units);
        return units;
    }

    void decode_markup() {
        const NestingLevel nesting(world_, Kind::Contained);
        const char* const start = decoder_.reader.tag().text.data();
        store(both_.decoded_slot(), decode_inner_pdu(frame_, both_.pdu_number()));
        // The size is known only once the element has been read. It is the distance from the start
        // of its tag to where the reader is now, so the whole markup has to lie in one stretch of
        // memory.
        checked_size(unitsInOctet_ * static_cast<uint64_t>(decoder_.reader.rest().data() - start),
                     Row::SizeExceeded);
    }

    void keep_markup() {
        const ExdTag& tag = decoder_.reader.tag();
        const std::string_view text = take_kept_element(decoder_, KeptAs::Encoding);
        std::ranges::copy(
            text, new_string(world_, string_, checked_size(unitsInOctet_ * text.size(), Row::SizeExceeded)));
        note_kept_markup(world_);
        decoder_.close_element(tag);
    }

    void read_string() {
        XmlReader& reader = decoder_.reader;
        const Restore first(reader.innerFirst);
        if (decodes_ && (both_.rules() == kNone || both_.rules() == ZEQ_EXER))
            reader.innerFirst = reader.position();
        // None means that decode_content has already put the string in its place.
        if (const std::optional<StringView> contents = read_contents())
            zeqDecodeContainedType(world_, value_, *contents);
    }

    // They stay for the constraint check. None when they are not to be decoded: the string has them then.
    std::optional<StringView> read_contents() {
        ExdFrame string(decoder_);
        string.aim(decoder_.plans.description().info(string_.type.index()), string_);
        if (!decodes_) {
            decoder_.decode_content(string, frame_.stand.inside());
            return std::nullopt;
        }
        if (decoder_.stands_for_empty_value(*string.info))
            return string_of(empty_value(*string.info, string_.type).follow());
        // The digit readers below get only the frame, so the stand must be set in it;
        // decode_content above takes it as an argument.
        string.stand = frame_.stand.inside();
        if (unitsInOctet_ == 8) {
            const std::string_view digits = read_bit_digits(string);
            // 12 digits need 2 octets: 12 / 8 + 1. With 16 this asks for one more than needed, and
            // with none for one, so the room never has size zero.
            auto* const octets = static_cast<uint8_t*>(
                work_room(world_, checked_size(digits.size(), Row::SizeViolated) / 8 + 1));
            pack_bits(digits, octets);
            return StringView(octets, digits.size(), 0);
        }
        const auto read =
            has(*string.info, ZEQ_EXER_BASE64) ? getBase64Array(string) : read_hexadecimal(string);
        auto* const octets =
            static_cast<uint8_t*>(work_room(world_, checked_size(read.size(), Row::SizeViolated) + 1));
        std::ranges::copy(read, octets);
        return StringView(octets, read.size(), 1);
    }

    ExdFrame& frame_;
    Decoder& decoder_;
    World& world_;
    const ValueRef value_;
    const ContainedRef both_;
    const ValueSlot string_;
    // Sizes are counted in bits for a BIT STRING and in octets otherwise, so 40 octets of markup
    // count as 320 or as 40.
    const unsigned unitsInOctet_;
    const bool decodes_;
};

}  // namespace

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_dex_opentype(ExdFrame* frame) {
    XmlReader& reader = frame->decoder.reader;
    reader.skip_white_space();
    // Base64 applies to text only: markup goes to decode_open_type even under the instruction.
    // enter_text leaves the reader inside the element for the base64 variant, or back at the tag
    // if no word is there.
    if (has(*frame->info, ZEQ_EXER_BASE64) &&
        (frame->stand.atTag ? enter_text(reader) : !reader.at_element()))
        frame->decoder.call_variant(*frame, Variant::Base64OpenType);
    else
        decode_open_type(*frame);
}

void _zeq_dex_normal_opentype(ExdFrame* frame) {
    decode_open_type(*frame);
}

void _zeq_dex_base64_opentype(ExdFrame* frame) {
    decode_base64_open_type(*frame);
}

void _zeq_dex_containing(ExdFrame* frame) {
    ContainedReader(*frame).read();
}
