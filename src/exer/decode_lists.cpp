// SET OF and SEQUENCE OF: items that are elements, stretches of elements, or the words of a text.
#include "exer/decode_lists.h"

#include "codec/element_sink.h"
#include "codec/limits.h"
#include "core/call.h"
#include "xml/white_space.h"

namespace qorvun::exer {

namespace {

// Decodes a SET OF or SEQUENCE OF from XML into the list in the frame's slot, and stores the lists
// that a SEQUENCE gathers while it is being read. ItemReader chooses words or elements and then
// repeats one cycle: begin_item counts the item and aims child_ at a new place, the decoder fills
// it, and end_item closes it. Through stand_ the same object also answers whether an element is
// wanted here. GatheredList works apart from this: its chain has the newest item first, and
// zeqEndSofElements turns it round and stores it.
class ItemReader final : ExdParent {
public:
    explicit ItemReader(ExdFrame& frame)
        : frame_(frame),
          decoder_(frame.decoder),
          reader_(decoder_.reader),
          type_(frame.slot.type),
          item_(decoder_.plans.of(type_).children[0]),
          limit_(limit()),
          stand_(frame.stand.inside()),
          items_(decoder_.world, frame.slot),
          child_(decoder_) {
        frame.kind = FrameKind::Elements;
        // What is decoded inside an item reaches takes_element() through this pointer, so the
        // reader must stay at its address while read() runs.
        stand_.parent = this;
        stand_.seesTypeAttribute = false;
    }

    void read() {
        const ExerTypeInfo& item = *item_.info;
        if (has_spaced_items(*frame_.info, item_.type, item))
            read_words();
        else
            read_elements();
        if (has(item, ZEQ_EXER_MAY_BE_EMPTY)) add_empty_items();
        items_.finish();
    }

private:
    // What an UNTAGGED list has no room for may belong to the next component.
    uint64_t limit() const {
        const uint64_t limit = frame_.slot.limit(decoder_.checking());
        return frame_.is_untagged() ? std::min(limit, untagged_list_limit(type_)) : limit;
    }

    // An UNTAGGED list with room for 3 items stops after the third and leaves a fourth element
    // alone. A list with an element of its own counts the fourth, and begin_item fails with
    // ElementCountViolated.
    bool ends_for_lack_of_room() const { return count_ == limit_ && frame_.is_untagged(); }

    // False when the list ends here.
    bool begin_item() {
        if (ends_for_lack_of_room()) return false;
        // The number is positive while an item is being decoded and negative between items: 3 in
        // the third item, -3 behind it.
        frame_.number = static_cast<int64_t>(++count_);
        child_.type = &item_.type.record();
        if (count_ > limit_) fail(decoder_.world, Row::ElementCountViolated, count_);
        child_.aim(*item_.info, items_.add());
        return true;
    }
    void end_item() { frame_.number = -frame_.number; }

    void read_words() {
        const bool mayBeElements = has_element_form(item_.type, *item_.info);
        for (;;) {
            stand_.isToken = reader_.skip_white_space() == XmlItem::Text;
            if (mayBeElements) skip_unknown_elements();
            if (!(stand_.isToken || (mayBeElements && reader_.at_element())) || !begin_item()) return;
            decoder_.decode_content(child_, stand_);
            end_item();
            // Text that goes on without white space is not a new word. Ending here leaves it to
            // whoever has the content, while another round would take it for an item.
            if (stand_.isToken && reader_.item() == XmlItem::Text && !is_white_space(reader_.run()[0]))
                return;
        }
    }

    void read_elements() {
        for (reader_.skip_white_space(); is_at_item() && begin_item();) {
            if (item_.form == ExdChild::Untagged) {
                read_stretch();
                continue;
            }
            if (!CMPTagName(reader_.tag().qname, item_.name) && !begins_item()) decoder_.refuse_element();
            decoder_.decode_element(child_);
            end_item();
            decoder_.read_on(stand_);
        }
    }

    // An item that takes nothing would be followed by another such, for ever.
    void read_stretch() {
        const size_t before = decoder_.elementsRead;
        decoder_.decode_content(child_, stand_);
        if (decoder_.elementsRead == before) decoder_.refuse_element();
        end_item();
        reader_.skip_white_space();
    }

    // A list that has an element of its own has all that stands in it.
    bool is_at_item() {
        skip_unknown_elements();
        // In a list with its own element, a wrong name still counts as an item, so that
        // read_elements refuses it instead of ending quietly. In an UNTAGGED list, or with a
        // wildcard item, such an element ends the list.
        return reader_.at_element() &&
               ((!frame_.is_untagged() && item_.form != ExdChild::Wildcard) || begins_item());
    }

    // An item must not begin with an element that it would skip: it might have no other.
    void skip_unknown_elements() {
        // A full UNTAGGED list stops the skipping at once, since the element at hand may be meant
        // for a later component.
        decoder_.skip_unwanted_elements([this] { return ends_for_lack_of_room() || takes_element(); });
    }

    bool takes_element() override {
        if (!ends_for_lack_of_room() && begins_item()) return true;
        return frame_.is_untagged() && decoder_.is_taken_around(frame_.stand);
    }

    bool begins_item() {
        const ExdQName& name = reader_.tag().qname;
        const auto* const names = details_of<ExerElementNames>(*frame_.info);
        if (item_.form == ExdChild::Untagged && names && names->nameIndex)
            return zeqFindFieldIndex(*names->nameIndex, name) != kNotListed;
        return decoder_.plans.begins_item(type_, name);
    }

    // Items that wrote nothing can't be counted, but the size may demand some.
    void add_empty_items() {
        const auto* const names = details_of<ExerElementNames>(*frame_.info);
        if (!names || !constrained(type_.record())) return;
        // With a minimumCount of 2 and no item read, two empty ones are added; with two or more
        // read, none is.
        while (count_ < names->minimumCount && begin_item()) {
            count_inputless(decoder_.world, 1);
            decoder_.zeqDecode_Empty(child_, stand_);
        }
    }

    // The order of declaration matters: limit() runs while limit_ is initialised, and it reads
    // frame_, decoder_ and type_.
    ExdFrame& frame_;
    Decoder& decoder_;
    XmlReader& reader_;
    const TypeRef type_;
    const ExdChild& item_;
    const uint64_t limit_;
    uint64_t count_ = 0;
    ExdStand stand_;  // of items without an element
    ElementSink items_;
    ExdFrame child_;
};

}  // namespace

// ---- lists that are filled on the way

GatheredList::GatheredList(const ExdFrame& owner, unsigned itsComponent)
    : component(itsComponent), step_(owner) {
    const FieldRecord& field = owner.slot.type.fields()[component];
    type_ = owner.decoder.world.type(field.type);
    step_.child = &field;
    step_.number = component + 1;
}

void GatheredList::zeqEndSofElements(Decoder& decoder, uint8_t* place) {
    World& world = decoder.world;
    const Restore path(world.call.errorContext);
    world.call.errorContext = &step_;
    const Frame list(world, &type_.record(), FrameKind::Elements);
    const ValueSlot slot = ValueSlot::in_parent(type_, place);
    if (head.count > slot.limit(decoder.checking())) fail(world, Row::ElementCountViolated, head.count);

    Node* first = nullptr;
    // The chain runs from the newest item back. Each round moves its head in front of first, so C,
    // B, A becomes A, B, C. This leaves head.newest null, while head.count keeps its value for the
    // sink.
    while (Node* const node = head.newest)
        head.newest = std::exchange(node->next, std::exchange(first, node));
    ElementSink items(world, slot, head.count, kNone);
    for (; first; first = first->next) memcpy(items.add().place, first + 1, type_->count);
    items.finish();
}

}  // namespace qorvun::exer

void _zeq_dex_unbnd_seqof(ExdFrame* frame) {
    const qorvun::NestingLevel nesting(frame->decoder.world, frame->slot.type.kind());
    qorvun::exer::ItemReader(*frame).read();
}
QORVUN_ALSO_NAMED(_zeq_dex_unbnd_seqof, _zeq_dex_link_seqof, _zeq_dex_dlink_seqof, _zeq_dex_normal_link_sof);
