// CHOICE: the alternative is told by the name of an element, by a type attribute, or by whether it fits.
#include "codec/components.h"
#include "codec/relations.h"
#include "exer/decode_trial.h"
#include "exer/kept_xml.h"
#include "xml/white_space.h"

namespace qorvun::exer {

namespace {

class AlternativeReader {
public:
    explicit AlternativeReader(ExdFrame& frame)
        : frame_(frame),
          decoder_(frame.decoder),
          world_(decoder_.world),
          reader_(decoder_.reader),
          info_(*frame.info),
          type_(frame.slot.type),
          plan_(decoder_.plans.of(type_)),
          count_(static_cast<unsigned>(plan_.children.size())),
          stand_(frame.stand.inside()) {}

    void read() {
        if (has_any(info_, ZEQ_EXER_USE_TYPE, ZEQ_EXER_USE_UNION))
            read_on_own_element();
        else
            read_by_name();
        if (!(world_.mode.callFlags & AUTOMATIC_ENCDEC)) return;
        const Alternative chosen = selected(frame_.slot.value());
        if (chosen.number) note_decoded(world_, *chosen.field, chosen.value.place);
    }

private:
    // ---- the alternative

    // False when the content stands for the DEFAULT-FOR-EMPTY value.
    bool begin_value() {
        if (decoder_.stands_for_empty_value(info_)) {
            decoder_.take_empty_value(info_, frame_.slot);
            return false;
        }
        value_ = new_value(world_, frame_.slot);
        return true;
    }

    // False when it has declined.
    bool decode_alternative(unsigned i, bool hasElement) {
        const FieldRecord& field = type_.fields()[i];
        frame_.enter(field, i + 1);
        ExdFrame child(decoder_);
        child.aim(plan_.children[i], value_.data());
        if (removed(field)) fail(world_, Row::RemovedField);
        if (hasElement)
            decoder_.decode_element(child);
        else
            decoder_.decode_content(child, stand_);
        zeq_set_uint(world_, value_.place, type_->fieldWidth, i + 1);
        return !child.hasDeclined;
    }

    // Returns the alternative that `fits`. `following` gives the candidates from a second one on. Until the
    // last one, the constraints have a say in the choice.
    template <class Fits, class Following>
    unsigned try_alternatives(const Candidates& found, bool isContested, Fits fits, Following following) {
        Candidates next = found;
        for (TrialRounds rounds(decoder_, isContested); next.second != kNotListed || rounds.is_first();) {
            const auto decode = [&] {
                world_.mode.callFlags &= ~NOCONSTRAIN;
                const size_t elementsRead = decoder_.elementsRead;
                if (!fits(next.first) || has_skipped_all(next.first, elementsRead, isContested)) return false;
                if (has(info_, ZEQ_EXER_CHECKED)) judge_candidate(world_, frame_.slot);
                return true;
            };
            if (attempt(decoder_, stand_, decode, type_->valueSize)) return next.first;
            memset(value_.place, 0, type_->valueSize);
            if (next.second != kNotListed) {
                next = following(next.second);
            } else {
                next = found;
                rounds.begin_second();
            }
        }
        if (!succeeds_quietly(world_, [&] { return fits(next.first); })) fail(world_, Row::NoAlternativeFits);
        return next.first;
    }

    bool has_skipped_all(unsigned i, size_t elementsRead, bool isContested) const {
        return exer::has_skipped_all(
            decoder_, elementsRead, ValueSlot::in_parent(plan_.children[i].type, value_.data()), isContested);
    }

    // ---- by the name of an element

    bool has_element(unsigned i) const { return plan_.children[i].form != ExdChild::Untagged; }
    bool is_alternative(unsigned i) const { return i < count_ && i != plan_.holder; }

    void read_by_name() {
        if (!begin_value()) return;
        if (reader_.skip_white_space() == XmlItem::Text) fail(world_, Row::XmlTagExpected);
        const size_t elementsRead = decoder_.elementsRead;
        decoder_.skip_unwanted_elements([this] { return is_known(); });
        if (!reader_.at_element()) return read_empty_alternative(decoder_.elementsRead != elementsRead);

        const Candidates found = search(0);
        if (!is_alternative(found.first)) return pass_unknown_element();
        const auto fits = [&](unsigned i) { return decode_alternative(i, has_element(i)); };
        unsigned i = found.first;
        if (found.second == kNotListed) [[likely]]
            fits(i);
        else
            i = try_alternatives(found, decoder_.skips_unknown() && is_contested(found, search(0, true)),
                                 fits, [&](unsigned from) { return search(from); });
        if (has_element(i)) decoder_.read_on(stand_);
        decoder_.skip_rest_of_content(frame_.stand, [this] { return is_known(); });
    }

    // Whether the element is for this value, or for one around it.
    bool is_known() { return is_alternative(search(0).first) || decoder_.is_taken_around(frame_.stand); }

    Candidates search(unsigned from, bool byNameOnly = false) {
        return decoder_.plans.find_alternative(type_, info_, reader_.tag().qname, from, byNameOnly);
    }

    void read_empty_alternative(bool hasSkipped) {
        const auto* const choice = details_of<ExerChoiceInfo>(info_);
        if (choice && is_alternative(choice->emptyAlternative)) {
            decode_alternative(choice->emptyAlternative, false);
            return;
        }
        if (hasSkipped) return;  // the selector stays 0
        if (reader_.item() == XmlItem::End) fail(world_, Row::XmlStartTagExpected);
        decoder_.refuse_element();
    }

    // The selector stays 0, unless the element is relayed.
    void pass_unknown_element() {
        if (!extensible(type_.record()) || decoder_.skips_unknown()) decoder_.refuse_element();
        if (!relays())
            return frame_.stand.ownsElement ? decoder_.zeqEDXSkipContent() : decoder_.skip_element();
        const ExdTag& tag = reader_.tag();
        relay_element();
        decoder_.close_element(tag);
        decoder_.read_on(stand_);
    }

    bool relays() const { return plan_.holder != kNotListed && !decoder_.skips_unknown(); }

    void relay_element() {
        decoder_.need_variant(Variant::AnyElement);
        const std::string_view text = take_kept_element(decoder_, KeptAs::Wildcard);
        std::ranges::copy(text, relay_alternative(world_, value_, 0, text.size()));
    }

    // ---- USE-TYPE and USE-UNION: the alternative stands where the CHOICE does (X.693 37, 38)

    void read_on_own_element() {
        const bool isByType = has(info_, ZEQ_EXER_USE_TYPE);
        stand_.ownsElement = frame_.stand.ownsElement;
        stand_.refusesControls = !isByType;
        const unsigned named = read_type_attribute();
        // What a type that is not known here has added is passed over anyway.
        const Restore openTo(decoder_.openTo);
        if (stand_.isOfUnknownType) decoder_.openTo = stand_.element;
        const bool selectsNone = stand_.isOfUnknownType && extensible(type_.record()) &&
                                 has(info_, ZEQ_EXER_UNKNOWN_TYPE_SELECTS_NONE);
        if (selectsNone && frame_.stand.atTag && relays()) {
            value_ = new_value(world_, frame_.slot);
            return relay_element();
        }
        if (frame_.stand.atTag) reader_.enter_content();
        if (!begin_value() || selectsNone) return pass_rest_of_element();

        const Candidates members = members_from(0);
        if (members.first == kNotListed) return refuse_value(frame_);
        if (named != kNotListed || isByType || members.second == kNotListed)
            decode_alternative(named != kNotListed ? named : members.first, false);
        else
            try_members(members);
        if (isByType) pass_rest_of_element();
    }

    // What a derived type that is not known here has added.
    void pass_rest_of_element() {
        if (!stand_.ownsElement || !(stand_.isOfUnknownType || decoder_.skips_unknown())) return;
        for (ExdAttribute& attribute : stand_.element->attributes)
            if (stand_.isOfUnknownType) reader_.consume(attribute);
        decoder_.zeqEDXSkipContent();
    }

    // The alternative that is named, or kNotListed.
    unsigned read_type_attribute() {
        if (!frame_.stand.seesTypeAttribute) return kNotListed;
        for (ExdAttribute& attribute : stand_.element->attributes) {
            const ExdQName& qname = attribute.qname;
            if (attribute.isConsumed || qname.namespaceUri != decoder_.xsiNamespace || qname.local != "type")
                continue;
            const ExdQName name = read_type_name(attribute);
            const unsigned i = decoder_.plans.find_type(type_, info_, name);
            if (i == kNotListed && has(info_, ZEQ_EXER_USE_UNION)) {
                if (frame_.stand.typeAttributeIsKnown) return kNotListed;
                reader_.zeqEXDenError(Row::XmlUnexpectedTypeValue, name.name);
            }
            stand_.isOfUnknownType = i == kNotListed;
            stand_.typeAttributeIsKnown = true;
            // The name may be that of a member of a union: of this alternative, or of the default one's
            // content.
            if (i != kNotListed && !has(*plan_.children[i].info, ZEQ_EXER_USE_UNION))
                reader_.consume(attribute);
            return i;
        }
        return kNotListed;
    }

    ExdQName read_type_name(const ExdAttribute& attribute) {
        const ExdLexeme item = reader_.zeqEXDNewInput(attribute);
        reader_.skip_white_space();
        const ExdQName name = reader_.zeqEXDReadName(stand_.element->bindings);
        if (reader_.skip_white_space() != XmlItem::End) fail(world_, Row::XmlBadAttributeCharacter);
        reader_.zeqEXDRestoreInput(item);
        return name;
    }

    // The first alternative from a place on in the order in which they are considered, and the next one's
    // place.
    Candidates members_from(unsigned place) const {
        Candidates found;
        const unsigned places = count_ - (plan_.holder != kNotListed);
        for (; place < places; ++place) {
            const unsigned i = alternative_at(info_, place);
            if (i >= count_ || plan_.children[i].form == ExdChild::Unnamed) continue;
            if (found.first != kNotListed) return {found.first, place};
            found.first = i;
        }
        return found;
    }

    // A member fits when it takes all of the text. Elements behind it may be skipped, but not the one that
    // the content begins with: it could be another member's.
    void try_members(const Candidates& members) {
        stand_.mayDecline = true;
        const bool mayLeaveElements = !stand_.ownsElement || (decoder_.skips_unknown() &&
                                                              !without_leading_space(reader_.run()).empty());
        const auto fits = [&](unsigned i) {
            if (!decode_alternative(i, false)) return false;
            if (stand_.isToken) return true;
            return reader_.skip_white_space() != XmlItem::Text && (mayLeaveElements || !reader_.at_element());
        };
        try_alternatives(members, decoder_.skips_unknown(), fits,
                         [&](unsigned place) { return members_from(place); });
    }

    ExdFrame& frame_;
    Decoder& decoder_;
    World& world_;
    XmlReader& reader_;
    const ExerTypeInfo& info_;
    const TypeRef type_;
    const DecodePlan& plan_;
    const unsigned count_;
    ValueRef value_;
    ExdStand stand_;  // of an alternative without an element
};

}  // namespace

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_dex_choice(ExdFrame* frame) {
    const NestingLevel nesting(frame->decoder.world, Kind::Choice);
    const RelationScope scope(frame->decoder.world, frame->slot.type);
    AlternativeReader(*frame).read();
}
