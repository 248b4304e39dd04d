// The decoder for E-XER (X.693 10 to 39).
//
// A parent finds out which child the reader's item stands for. One routine then enters the element, lets the
// handler of the child's kind read the content, and closes it. So a handler begins at the first item of its
// content and stops at the first that is no longer its own, whether that content is an element's, an
// attribute's, one word of a list, or a stretch of its parent's. Where the document doesn't tell which child
// comes, the parent guesses (decode_trial.h).
#pragma once

#include "codec/decode_call.h"
#include "codec/handlers.h"
#include "codec/value_slot.h"
#include "exer/decode_plan.h"
#include "xml/reader.h"

namespace qorvun::exer {

class Decoder;
class GatheredList;     // exer/decode_lists.h
struct ComponentOrder;  // exer/decode_components.cpp

// What a child that has no element of its own knows of the SEQUENCE, SET or list around it. Under
// ZEQ_SKIP_UNKNOWN_XML the child may meet an element that it doesn't know. It ends there if a value around it
// takes the element. If none does, the child skips it and goes on, since nobody would read the rest of the
// child either.
class ExdParent {
public:
    // Whether it, or a value around it, would read the element that is the item, if the child ended here.
    virtual bool takes_element() = 0;

protected:
    ~ExdParent() = default;
};

// What a value shares with those of its children that have no element of their own.
struct ExdSurroundings {
    ExdTag* element = nullptr;         // its own, or the nearest one around it
    ExdParent* parent = nullptr;       // the nearest one inside that element
    GatheredList* embedded = nullptr;  // takes the text behind each element that it reads
    bool seesTypeAttribute = false;
    bool typeAttributeIsKnown = false;  // a CHOICE around it answers for the name in it
    bool isToken = false;               // ends at white space
    bool inAttribute = false;
    bool isMixed = false;  // a text goes with each of its elements
};

// Where in the document a value stands. What is declared here holds for that value alone.
struct ExdStand : ExdSurroundings {
    bool ownsElement = false;      // the attributes and the whole content are its own
    bool atTag = false;            // ... and the element has not been entered
    bool isOfUnknownType = false;  // it stands in for the one that xsi:type names, and reads what it can
    bool isEmbeddedText = false;
    bool refusesControls = false;  // elements for control characters are no part of its text
    bool mayDecline = false;
    union {
        ComponentOrder* order = nullptr;  // of a content under USE-NIL: that of the SEQUENCE around it
        const ExdAttribute* attribute;    // of an item of ANY-ATTRIBUTES
    };

    ExdStand() = default;
    explicit ExdStand(const ExdSurroundings& surroundings) : ExdSurroundings(surroundings) {}

    // Of a child that has no element of its own.
    ExdStand inside() const { return ExdStand(static_cast<const ExdSurroundings&>(*this)); }
};

}  // namespace qorvun::exer

// A value that is being read. A parent has one frame for all its children, so that a message can point behind
// the last of them: the parent's number is negative then.
struct ExdFrame : qorvun::Frame {
    inline explicit ExdFrame(qorvun::exer::Decoder& owner);

    // Word by word: the processor stalls on reading a slot as a whole that was just put together.
    void aim(const ExerTypeInfo& itsInfo, const qorvun::ValueSlot& itsSlot) {
        type = &itsSlot.type.record();
        child = nullptr;
        number = 0;
        kind = qorvun::FrameKind::Components;
        info = &itsInfo;
        slot.type = {itsSlot.type.schema(), type};
        slot.place = itsSlot.place;
        slot.ownMemory = itsSlot.ownMemory;
    }
    void aim(const qorvun::exer::ExdChild& at, uint8_t* place) {
        aim(*at.info, qorvun::ValueSlot::in_parent(at.type, place));
    }

    // It leaves the elements that it doesn't know to its parent.
    bool is_untagged() const { return qorvun::exer::has(*info, ZEQ_EXER_UNTAGGED) && !stand.ownsElement; }

    // Raising takes long. So a leaf that is only tried asks this before it refuses its text, and just
    // returns.
    bool declines() { return hasDeclined = stand.mayDecline; }

    qorvun::exer::Decoder& decoder;
    const ExerTypeInfo* info = nullptr;
    qorvun::ValueSlot slot;
    qorvun::exer::ExdStand stand;
    bool hasDeclined = false;
};

namespace qorvun::exer {

class Decoder {
public:
    Decoder(World& world, DecodeCall& call);
    ~Decoder() { call_.consumed = reader.consumed() + trailing_; }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    void decode_document();

    // A trial may change the first.
    bool checking() const { return !(world.mode.callFlags & NOCONSTRAIN); }
    bool skips_unknown() const { return reader.skips_unknown(); }

    // ---- values; the frame has been aimed at them

    // From the element's tag, which is the item, to its last '>'.
    void decode_element(ExdFrame& frame);
    // A value without an element of its own, from the item on.
    void decode_content(ExdFrame& frame, const ExdStand& stand);
    // ... from no content at all; the item stays what it is.
    void zeqDecode_Empty(ExdFrame& frame, const ExdStand& stand);
    // Decodes the element of a whole message, or of the contents of an open type or a string; under E-XER,
    // although "_ex_" marks the XER encoder elsewhere.
    void _zeq_ex_decode_PDU(int pdunum, void** value);
    // Whether the item is the tag of such an element.
    bool at_pdu(int pdunum);
    // To that tag, under ZEQ_SKIP_UNKNOWN_XML; else the item stays what it is, an element.
    void skip_to_pdu(int pdunum, const ExdStand& stand);

    void call_variant(ExdFrame& frame, Variant variant) {
        call_handler(world, world.handlers.exerDecodeVariants, static_cast<unsigned>(variant), &frame);
    }
    // For work that is done in a variant's name.
    void need_variant(Variant variant);

    // DEFAULT-FOR-EMPTY: whether the content is empty and the type has a value for that.
    bool stands_for_empty_value(const ExerTypeInfo& info) const {
        return has_empty_value(info) && reader.at_end_of_content();
    }
    void take_empty_value(const ExerTypeInfo& info, const ValueSlot& slot);

    // ---- elements

    // Behind the content of the innermost element: checks its end tag and what is left of its attributes. The
    // `value` that was decoded from it may leave elements that are skipped.
    void close_element(const ExdTag& tag, const ExdFrame* value = nullptr);
    // Behind an element that was closed, to what follows it in the content where it stood.
    void read_on(const ExdStand& stand) {
        if (stand.embedded)
            read_embedded_text_behind(*stand.embedded);
        else
            reader.zeqEXDGetLexCollapse();
    }
    void read_embedded_text(GatheredList& texts);
    // An empty element that stands for a value, such as <true/>. Returns its name.
    std::string_view take_identifier(const ExdStand& stand);
    // Whether the element is a parent's to read, when the value that stands here ends in front of it.
    bool is_taken_around(const ExdStand& stand) {
        reader.charge(1);  // every parent of a deep value asks for itself
        return stand.parent && stand.parent->takes_element();
    }
    // Before something that stands directly in this element is passed over.
    void pass_unknown_in(const ExdTag* element) {
        if (element != openTo) reader.pass_unknown();
    }
    // An element that is not wanted, and any text behind it.
    void skip_element();
    // Under ZEQ_SKIP_UNKNOWN_XML: all such elements from the item on, up to the first that `isWanted`.
    template <class IsWanted>
    void skip_unwanted_elements(IsWanted isWanted) {
        if (skips_unknown()) [[unlikely]]
            while (reader.at_element() && !isWanted()) skip_element();
    }
    // The same behind a value that has the whole content to itself. Another one that could be it is one too
    // many.
    template <class IsWanted>
    void skip_rest_of_content(const ExdStand& stand, IsWanted isWanted) {
        if (!skips_unknown() || !stand.ownsElement) [[likely]]
            return;
        skip_unwanted_elements(isWanted);
        if (reader.at_element()) fail(world, Row::XmlEndTagExpected);
    }
    // All that is left of an element's content.
    void zeqEDXSkipContent();

    // The item is a tag that has no place in the value.
    [[noreturn, gnu::cold]] void refuse_element();

    World& world;
    DecodePlans plans;
    const char* const xsiNamespace;
    XmlReader reader;
    size_t elementsRead = 0;  // tells whether a value has taken anything

    // In the first round of trials (exer/decode_trial.h).
    const ExdTag* openTo = nullptr;  // the element in which anything may stand
    const char* givenUp = nullptr;   // the tag at which the last candidate began that met something unknown

    // Of the value that is being read. A trial's rollback leaves them alone.
    LooseVec<char, 256> scratch;
    LooseVec<char, 256> converted;

private:
    void _zeq_dex_Type(ExdFrame& frame);
    bool at_element_of(const TypeRef& pdu, const ExerTypeInfo& info);
    void check_end_tag(const ExdTag& tag, const ExdFrame* value = nullptr);
    void pass_element();
    void skip_elements_behind(const ExdFrame& frame);
    void read_embedded_text_behind(GatheredList& texts);
    int find_pdu_by_name();
    void pass_end_of_document();

    DecodeCall& call_;
    size_t trailing_ = 0;  // white space that counts as consumed
};

// ---- what handlers of different kinds share

// A string without contents, a list without items, a CHOICE without an alternative.
bool holds_nothing(const ValueRef& value);

// The text is no value of the frame's type; a leaf that may decline does that.
void refuse_value(ExdFrame& frame);
// What is left of a value's text behind the value; there must be nothing.
void refuse_rest(World& world, std::string_view rest);

// The next word, behind white space.
inline std::string_view take_word(XmlReader& reader) {
    reader.skip_white_space();
    return reader.take_token();
}
// A text by the rules for white space that hold where it stands; it ends at any tag.
std::string_view take_value_text(ExdFrame& frame);
// A UTF-8 text into a character string of any stored form.
void store_text(ExdFrame& frame, std::string_view text);

// The contents of an OCTET STRING or BIT STRING, in scratch.
std::span<const uint8_t> read_hexadecimal(ExdFrame& frame);
std::span<const uint8_t> getBase64Array(ExdFrame& frame);
std::string_view read_bit_digits(ExdFrame& frame);

}  // namespace qorvun::exer

ExdFrame::ExdFrame(qorvun::exer::Decoder& owner) : Frame(owner.world, nullptr), decoder(owner) {}
