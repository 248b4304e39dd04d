// SEQUENCE and SET: first the attributes, then the content, then what has not come.
//
// Both have one loop. They differ in how far the search for a component goes, and in where an element may
// stand that none of them takes.
#include "codec/components.h"
#include "codec/relations.h"
#include "exer/decode_trial.h"
#include "exer/kept_xml.h"
#include "model/enumerators.h"
#include "xml/name_checks.h"
#include "xml/white_space.h"

namespace qorvun::exer {

// USE-ORDER. Under USE-NIL it is the components of the content that are listed.
struct ComponentOrder {
    GatheredList list;
    // May be null or cover fewer components than the type has; add() then falls back on the
    // position.
    const ExerOrderTable* table;
    unsigned firstListed;  // without a table: the component whose enumerator is 0

    void add(Decoder& decoder, unsigned component) {
        // Without a table entry the number is the distance from the first listed component: with
        // firstListed 2, component 4 is stored as 2. The subtraction is unsigned, so firstListed
        // must not lie behind the component.
        const uint32_t value =
            table && component < table->count ? table->values[component] : component - firstListed;
        list.add(decoder, [&](ExdFrame& item) {
            store_number(decoder.world, item.slot, widened(value, !is_unsigned(item.slot.type.kind())));
        });
    }
};

namespace {

// The component has its value.
inline void note_present(World& world, const ValueRef& parent, const FieldRecord& field) {
    mark_present(field, parent.place, parent.type->fieldWidth);
    note_decoded(world, field, parent.place + field.offset);
}

class ComponentReader final : ExdParent {
public:
    // Members are initialized in the order of their declaration below, not of this list. value_
    // has to exist before fields_, count_ and plan_, which come from its type, and came_ needs
    // count_.
    ComponentReader(ExdFrame& frame, bool inAnyOrder)
        : frame_(frame),
          decoder_(frame.decoder),
          world_(decoder_.world),
          reader_(decoder_.reader),
          info_(*frame.info),
          value_(new_value(world_, frame.slot)),
          fields_(value_.type.fields()),
          count_(static_cast<unsigned>(fields_.size())),
          plan_(decoder_.plans.of(value_.type)),
          inAnyOrder_(inAnyOrder),
          came_(world_, count_),
          remaining_(count_),
          stand_(frame.stand.inside()),
          order_(frame.stand.order),
          relayed_(world_, value_) {
        // Components without an element of their own get this stand and can ask back through
        // takes_element() whether an element is for a later component here.
        stand_.parent = this;
    }

    // The attributes come first because xsi:nil decides how the content is read. The content then
    // goes one of three ways: shaped, the quick pass in type order, or the full search, which
    // continues from whatever the quick pass has accepted.
    void read() {
        {
            ExdFrame child(decoder_);
            // The flag brings us here without any attributes too: the component that gathers them
            // has to be settled, if only with an empty list.
            if (has_attributes() || has(info_, ZEQ_EXER_HAS_ANY_ATTRIBUTES)) read_attributes(child);
            if (is_shaped()) [[unlikely]]
                read_shaped_content(child);
            else if (!read_expected_elements(child))
                read_elements(child);
            // remaining_ starts at count_ and drops once per settled component. An absent OPTIONAL
            // component keeps it above 0, so the closing steps below still run for such a value.
            if (remaining_ == 0) return;
            decode_missing_as_empty(child);
        }
        close_components(world_, frame_, value_, {.came = &came_, .unknownAdditions = hasUnknown_});
        // Has to stay behind close_components(): it clears the slots of absent components, and
        // whatever that call put there would otherwise remain.
        if (stand_.isMixed || frame_.stand.order || has(info_, ZEQ_EXER_USE_ORDER)) [[unlikely]]
            leave_out_defaults();
        relayed_.finish();
    }

private:
    // ---- components

    // An encoder would want a text, or a place in the order, for each element that is there. The DEFAULT of
    // an addition is none to it (is_sent).
    void leave_out_defaults() {
        // Attributes are spared, as they take neither a text nor a place in the order. The null
        // pointer goes just into fields whose presence is negative.
        for (unsigned i = 0; i < count_; ++i)
            if (!came_.has(i) && has_default(fields_[i]) && fields_[i].presence < 0 &&
                !extension_addition(fields_[i]) && plan_.children[i].form != ExdChild::Attribute)
                store<uint8_t*>(place_of(i), nullptr);
    }

    // The holder is filled through relayed_ with what no component takes, so it is not missed when
    // nothing of that kind came.
    bool is_mandatory(unsigned i) const { return mandatory(fields_[i]) && i != plan_.holder; }
    bool is_due(unsigned i) const { return !came_.has(i) && is_mandatory(i); }
    uint8_t* place_of(unsigned i) const { return value_.place + fields_[i].offset; }

    void aim(ExdFrame& child, unsigned i) {
        // Entered before the check for a removed field, so that the frame already points at the
        // component when that check fails. Components are numbered from 1 here, their indexes from
        // 0.
        frame_.enter(fields_[i], i + 1);
        child.aim(plan_.children[i], place_of(i));
        if (removed(fields_[i])) fail(world_, Row::RemovedField);
    }

    // Nothing more is expected of the component.
    void settle(unsigned i) {
        // Must come before the add(). Settling a component twice then counts once: from 5, two
        // calls for the same index leave 4. The counter is unsigned and would wrap if it were
        // lowered too often.
        remaining_ -= !came_.has(i);
        came_.add(i);
    }
    void accept(unsigned i) {
        settle(i);
        note_present(world_, value_, fields_[i]);
        // The sign tells the state: component 2 has number 3 while it is being read and -3 once it
        // is done. takes_element() relies on the positive form.
        frame_.number = -static_cast<int64_t>(i + 1);
    }

    void store_list(GatheredList& list) {
        const unsigned i = list.component;
        // Settled even when the list is empty, so that no later step looks for it. An empty list
        // is stored as a value if the component is mandatory; otherwise the component stays
        // absent.
        settle(i);
        if (list.head.count == 0 && !mandatory(fields_[i])) return;
        list.zeqEndSofElements(decoder_, place_of(i));
        note_present(world_, value_, fields_[i]);
    }

    // ---- attributes

    bool has_attributes() const {
        return frame_.stand.ownsElement && !frame_.stand.element->attributes.empty();
    }

    void read_attributes(ExdFrame& child) {
        std::optional<GatheredList> others;
        // The functions that look up a special component give an index that is not below count_
        // when the type has none.
        if (const unsigned any = any_attributes_component(info_); any < count_) others.emplace(frame_, any);
        if (has_attributes())
            for (ExdAttribute& attribute : frame_.stand.element->attributes)
                if (!attribute.isConsumed) read_attribute(child, attribute, others);
        if (others) store_list(*others);
    }

    void read_attribute(ExdFrame& child, ExdAttribute& attribute, std::optional<GatheredList>& others) {
        // Attributes of the xsi namespace never reach the check for unknown ones. Apart from nil
        // under USE-NIL they are left as they are, without being consumed.
        if (attribute.qname.namespaceUri == decoder_.xsiNamespace) {
            if (attribute.qname.local == "nil" && has(info_, ZEQ_EXER_USE_NIL)) read_nil(attribute);
            return;
        }
        const unsigned i = find_attribute(attribute.qname);
        if (i == kNotListed) {
            pass_unknown_attribute(attribute);
        } else if (others && i == others->component) {
            // The list grows by one item per attribute and is stored by read_attributes() after
            // the loop, since its length is not known earlier.
            others->add(decoder_, [&](ExdFrame& item) {
                item.stand.attribute = &attribute;
                decoder_.call_variant(item, Variant::AnyAttribute);
            });
        } else {
            decode_attribute(child, attribute, i);
        }
        reader_.consume(attribute);
    }

    // Encoders write them in the order of the type.
    unsigned find_attribute(const ExdQName& name) {
        const std::span<const ExdChild> children = plan_.children;
        // The cursor makes the usual case one comparison. With attributes at 0, 1 and 3 it goes
        // from 1 over the element at 2 to 3. If the attribute at 1 was left out, the cursor stays
        // there and those behind it are found by the lookup in the plan.
        while (nextAttribute_ < count_ && children[nextAttribute_].form != ExdChild::Attribute)
            ++nextAttribute_;
        if (nextAttribute_ < count_ && CMPTagName(name, children[nextAttribute_].name))
            return nextAttribute_++;
        return decoder_.plans.zeqFindAttrFieldIndex(plan_, info_, name);
    }

    void decode_attribute(ExdFrame& child, const ExdAttribute& attribute, unsigned i) {
        aim(child, i);
        if (came_.has(i)) reader_.zeqEXDenError(Row::XmlAttributeRepeated, attribute.qname.name);
        // The reader is turned to the text of the attribute and back again, so that the ordinary
        // content decoders can read it. The check for the end has to come before the input is
        // restored, or it would look at the element's content instead.
        const ExdLexeme content = reader_.zeqEXDNewInput(attribute);
        decoder_.decode_content(child, inAttribute_);
        if (reader_.skip_white_space() != XmlItem::End) fail(world_, Row::XmlBadAttributeCharacter);
        reader_.zeqEXDRestoreInput(content);
        accept(i);
    }

    void read_nil(ExdAttribute& attribute) {
        const ExdLexeme content = reader_.zeqEXDNewInput(attribute);
        const std::string_view word = take_word(reader_);
        isNil_ = word == "true" || word == "1";
        const bool isBoolean = isNil_ || word == "false" || word == "0";
        if (!isBoolean || reader_.skip_white_space() != XmlItem::End) fail(world_, Row::XmlBadNilValue);
        // Restored before the next check, which is about the content of the element: with nil true
        // it must be empty. While the attribute is still the input, at_end_of_content() would not
        // see that content.
        reader_.zeqEXDRestoreInput(content);
        if (isNil_ && !reader_.at_end_of_content()) fail(world_, Row::XmlEndTagExpected);
        reader_.consume(attribute);
    }

    void pass_unknown_attribute(const ExdAttribute& attribute) {
        if (decoder_.skips_unknown()) return decoder_.pass_unknown_in(frame_.stand.element);
        // In a value of unknown type an unexpected attribute is neither an error nor a sign of
        // unknown additions. It is still kept below if the type has a holder.
        if (!frame_.stand.isOfUnknownType) {
            if (!extensible(value_.type.record()))
                reader_.zeqEXDenError(Row::XmlUnknownAttribute, attribute.qname.name);
            hasUnknown_ = true;
        }
        if (plan_.holder == kNotListed) return;
        decoder_.need_variant(Variant::AnyAttribute);
        zeqUpdateRsfData(kept_attribute(decoder_, attribute));
    }

    // Both callers have made sure that there is a holder; without one, the index into fields_
    // would be out of range. relayed_ gives room for exactly the bytes of the text, which is then
    // copied in.
    void zeqUpdateRsfData(std::string_view text) {
        frame_.enter(fields_[plan_.holder], plan_.holder + 1);
        std::ranges::copy(text, relayed_.add(text.size()));
    }

    // ---- content that instructions have shaped

    bool is_shaped() const {
        return info_.extra || has_any(info_, ZEQ_EXER_EMBED_VALUES, ZEQ_EXER_USE_ORDER);
    }

    void read_shaped_content(ExdFrame& child) {
        std::optional<GatheredList> texts;
        if (has(info_, ZEQ_EXER_EMBED_VALUES)) {
            // Component 0 is the list of texts. It is settled at once, so the search for elements
            // passes over it, and gets its value when the content has been read.
            stand_.embedded = &texts.emplace(frame_, 0);
            stand_.isMixed = true;
            settle(0);
        }
        std::optional<ComponentOrder> order;
        if (const unsigned i = order_component(info_); i < count_) {
            // The first listed component is the one behind the order list: with the list at 1,
            // component 2 is number 0. Under USE-NIL the components of the content are listed, and
            // their own indexes begin at 0.
            order_ = &order.emplace(
                ComponentOrder{{frame_, i}, order_table(info_), has(info_, ZEQ_EXER_USE_NIL) ? 0 : i + 1});
            settle(i);
        }
        const unsigned content = content_component(info_);
        if (isNil_) {
            // The content is settled without a value: a nil element has none, and it must not be
            // decoded as empty later on.
            if (content < count_) settle(content);
        } else if (!texts && count_ && decoder_.stands_for_empty_value(info_)) {
            // The empty element stands for a value of the content component or, without one, of
            // the first component. With embedded texts it is the first text that takes the empty
            // value, in read_first_text().
            const unsigned i = content < count_ ? content : 0;
            aim(child, i);
            decoder_.take_empty_value(info_, child.slot);
            accept(i);
        } else {
            if (texts) read_first_text(*texts);
            if (content < count_) read_content_component(child, content);
            read_elements(child);
        }
        // The lists are stored last because they grow while the elements are read: a text between
        // elements, or a number per component.
        if (texts) store_list(*texts);
        if (order) store_list(order->list);
        // The list lives in this function, but stand_ is used again when missing components are
        // decoded as empty. The pointer must not outlast the list.
        stand_.embedded = nullptr;
    }

    void read_first_text(GatheredList& texts) {
        if (!decoder_.stands_for_empty_value(info_)) return decoder_.read_embedded_text(texts);
        texts.add(decoder_, [&](ExdFrame& item) { decoder_.take_empty_value(info_, item.slot); });
    }

    // An empty-element tag has no simple content, unless it must have some; under USE-NIL it is there, empty.
    void read_content_component(ExdFrame& child, unsigned i) {
        const bool isNillable = has(info_, ZEQ_EXER_USE_NIL);
        if (!isNillable && reader_.item() == XmlItem::End && !is_mandatory(i)) return;
        ExdStand stand = stand_;
        stand.refusesControls = true;
        // The order list moves on to the reader of the content, which numbers its own components.
        // Setting order_ to null keeps read_component() of this reader from adding numbers to it
        // as well. The stand is a copy, so components read later are not affected.
        if (isNillable) stand.order = std::exchange(order_, nullptr);
        aim(child, i);
        decoder_.decode_content(child, stand);
        accept(i);
        next_ = i + 1;
    }

    // ---- elements

    // Most values have all components in the order of their type. Returns whether that was all.
    bool read_expected_elements(ExdFrame& child) {
        // This loop doesn't record the order of the components, so it can't be used while a list
        // of it is wanted.
        if (order_) return false;
        for (unsigned i = 0; i < count_; ++i) {
            if (came_.has(i)) continue;
            reader_.skip_white_space();
            // Stopping here loses nothing: what was accepted stays accepted. With a, b OPTIONAL
            // and c, of which a and c came, the loop takes a, stops at b, and read_elements()
            // finds c from there.
            if (!reader_.at_element() || !is_expected(i)) return false;
            aim(child, i);
            decoder_.decode_element(child);
            accept(i);
            next_ = i + 1;
            decoder_.read_on(stand_);
        }
        // False also when all components have come but more elements follow, such as unknown
        // additions. The full search then deals with those.
        return reader_.at_end_of_content();
    }

    // Whether the item is the element of the component at this position, and can be no other's.
    bool is_expected(unsigned i) const {
        const ExdChild& component = plan_.children[i];
        if (component.form != ExdChild::Named || !CMPTagName(reader_.tag().qname, component.name))
            return false;
        // A matching name is not enough where the position is marked as ambiguous: the element
        // could also be for another component, and the full search has to collect the candidates.
        // Without a row there is nothing to hold against the match.
        const ExerPositionRow* const row = position_row(value_.type, info_, inAnyOrder_, i);
        return !row || !(row->flags & ZEQ_EXER_AMBIGUOUS);
    }

    void read_elements(ExdFrame& child) {
        while (!is_complete()) {
            if (reader_.skip_white_space() == XmlItem::Text && !frame_.stand.isOfUnknownType)
                fail(world_, Row::XmlTagExpected);
            // No element is left. Whether something is still missing is settled by read()
            // afterwards.
            if (!reader_.at_element()) return;
            const Candidates found = find_component();
            if (found.first >= count_) {
                if (!pass_unknown_element(child)) return;
            } else if (came_.has(found.first)) [[unlikely]] {
                if (!pass_repetition(child, found.first)) return;
            } else {
                read_component(child, found);
            }
        }
    }

    // Where the search begins.
    unsigned position() const {
        unsigned i = next_;
        while (i < count_ && came_.has(i)) ++i;
        return i;
    }

    // Whether the value ends, whatever comes.
    bool is_complete() const {
        const bool endsAnywhere = frame_.is_untagged() || frame_.stand.isOfUnknownType;
        // A value with a tag of its own goes on to the last element, so that a surplus one is
        // noticed. An untagged value must stop by itself, since the next element may belong to the
        // value around it.
        if (!inAnyOrder_) return endsAnywhere && position() == count_;
        // In any order there is no last position, so the count decides. Extensible values, and
        // decoders that skip unknown elements, can't stop at the full count unless the value ends
        // anywhere, as more elements may still have to be passed over.
        return remaining_ == 0 &&
               (endsAnywhere || !(extensible(value_.type.record()) || decoder_.skips_unknown()));
    }

    Candidates search(unsigned from, const ComponentSet* passed, bool byNameOnly = false) {
        return decoder_.plans.find_component(
            value_.type, info_, reader_.tag().qname,
            {.from = from, .passed = passed, .inAnyOrder = inAnyOrder_, .byNameOnly = byNameOnly});
    }

    Candidates find_component() {
        const unsigned from = position();
        // The component next in line is tried without a search. is_expected() has already ruled
        // out ambiguity, so a single candidate is enough.
        if (from < count_ && is_expected(from)) return {from};
        if (!inAnyOrder_) return search(from, &came_);
        if (remaining_ == 0 && !extensible(value_.type.record())) return {};

        // A component that has come is found too, for the message; but not in place of one that has not.
        const Candidates any = search(from, nullptr);
        // Example: the name fits 1 and 4. If 1 has come, the second search gives 4. If both have
        // come it gives nothing, and 1 is returned, which the caller treats as a repetition.
        if (any.second == kNotListed) return any;
        const Candidates open = search(from, &came_);
        return open.first == kNotListed ? Candidates{any.first} : open;
    }

    // False when the element belongs to a value around this one.
    bool pass_repetition(ExdFrame& child, unsigned i) {
        // In an untagged value a repeated element is not an error: it ends the value, unless the
        // decoder skips what it doesn't know. Otherwise the failure names the repeated component.
        if (inAnyOrder_ && frame_.is_untagged())
            return decoder_.skips_unknown() && pass_unknown_element(child);
        child.enter(fields_[i], i + 1);
        fail(world_, Row::FieldRepeated, i + 1);
    }

    void read_component(ExdFrame& child, const Candidates& found) {
        unsigned i = found.first;
        if (found.second == kNotListed) [[likely]]
            decode_component(child, i);
        else
            i = try_components(child, found);
        accept(i);
        next_ = i + 1;
        // Numbers are added in order of arrival, after the component was read without failure. If
        // 3 comes before 2, that is how the list has them.
        if (order_) order_->add(decoder_, i);
        // An untagged component has no tag to move past; the elements inside it were read by its
        // own decoder.
        if (plan_.children[i].form != ExdChild::Untagged) decoder_.read_on(stand_);
    }

    void decode_component(ExdFrame& child, unsigned i) {
        aim(child, i);
        if (plan_.children[i].form == ExdChild::Untagged)
            decoder_.decode_content(child, stand_);
        else
            decoder_.decode_element(child);
    }

    // Returns the component that fits. The last one fails with its own message.
    [[gnu::noinline]] unsigned try_components(ExdFrame& child, const Candidates& found) {
        // The extra search by name alone serves just to tell whether the candidates are contested,
        // which is of interest only while unknown elements are skipped. The result goes to the
        // rounds and to the check for values that skipped everything.
        const bool isContested =
            decoder_.skips_unknown() && is_contested(found, search(position(), &came_, true));
        ComponentSet passed(world_, count_);
        const auto begin_round = [&] {
            // Each round begins with the components that have come. Candidates that don't fit are
            // added, so that the search moves on to the next one, and are forgotten again when a
            // new round begins.
            std::ranges::copy(came_.words(), passed.words().begin());
            return found;
        };
        Candidates next = begin_round();
        // In the first round even the last candidate is just an attempt. Later, the last one left
        // ends the loop and is decoded for good below. With candidates 2 and 4, 2 is tried, and if
        // it fails 4 is decoded outside an attempt.
        for (TrialRounds rounds(decoder_, isContested); next.second != kNotListed || rounds.is_first();) {
            const unsigned i = next.first;
            const size_t elementsRead = decoder_.elementsRead;
            const bool fits = attempt(decoder_, stand_, [&] {
                decode_component(child, i);
                if (has_skipped_all(decoder_, elementsRead, child.slot, isContested)) return false;
                if (has(*child.info, ZEQ_EXER_CHECKED)) judge_candidate(world_, child.slot);
                return true;
            });
            if (fits) return i;
            const TypeRecord& type = plan_.children[i].type.record();
            // A failed attempt may have left parts of a value. They must go, as the component may
            // turn out to be absent or be read anew in the next round. A field behind a pointer
            // has just the pointer in its place.
            memset(place_of(i), 0, behind_pointer(type) ? sizeof(void*) : type.valueSize);
            passed.add(i);
            next = next.second == kNotListed ? Candidates{} : search(next.second, &passed);
            // A candidate that was already passed would bring no progress, so it ends the round
            // like an empty result. When that happens after the first round, the element is
            // refused.
            if (next.first < count_ && !passed.has(next.first)) continue;
            if (!rounds.is_first()) decoder_.refuse_element();
            rounds.begin_second();
            next = begin_round();
        }
        decode_component(child, next.first);
        return next.first;
    }

    // ---- elements that no component takes

    // False when the element belongs to a value around this one.
    bool pass_unknown_element(ExdFrame& child) {
        if (decoder_.skips_unknown()) {
            // No component is being read at this point, so none is left out of the check for those
            // still due.
            if (leaves_element(kNotListed)) return false;
        } else if (!extensible(value_.type.record())) {
            if (frame_.is_untagged() || frame_.stand.isOfUnknownType) return false;
            decoder_.refuse_element();
        } else {
            // Only a type with a fixed order has a place for unknown additions to stand; what is
            // due before that place has to be dealt with first.
            if (!inAnyOrder_) move_to_insertion_point(child);
            hasUnknown_ = true;
            if (plan_.holder != kNotListed) {
                relay_element();
                return true;
            }
        }
        decoder_.skip_element();
        // Anything not yet read may follow, so the search starts again at the front; position()
        // passes over what has come.
        if (inAnyOrder_) next_ = 0;
        return true;
    }

    // Whether the value ends at an element that it would skip otherwise. `open` is being read. While all must
    // be known, the value doesn't wait for what it lacks.
    bool leaves_element(unsigned open) {
        return frame_.is_untagged() && (reader_.mustKnowAll || zeq_skip_is_not_possible(open)) &&
               decoder_.is_taken_around(frame_.stand);
    }

    // Whether every other component that is still due may be empty, so that the value may end here.
    bool zeq_skip_is_not_possible(unsigned open) const {
        // The open component is due by the bookkeeping, as it is accepted after it was read, but
        // it is just being read and so is left out. Additions that are missing don't keep the
        // value from ending.
        for (unsigned i = 0; i < count_; ++i)
            if (i != open && is_due(i) && !extension_addition(fields_[i]) &&
                !has(*plan_.children[i].info, ZEQ_EXER_MAY_BE_EMPTY))
                return false;
        return true;
    }

    // A component that comes again ends an UNTAGGED value, and is an error in any other that waits for more.
    bool takes_element() override {
        // Called while a component is being read, when the number is its index plus 1: 3 stands
        // for component 2.
        const auto open = static_cast<unsigned>(frame_.number - 1);
        // The single one left is the open component itself. Without extensions no other can take
        // the element, so no search is needed.
        if (remaining_ == 1 && !extensible(value_.type.record())) return leaves_element(open);
        unsigned from = open + 1;
        while (from < count_ && came_.has(from)) ++from;
        const bool endsAtRepetition = inAnyOrder_ && frame_.is_untagged();
        // A null set lets the search find components that have come as well. The element is then
        // claimed here, and the repetition is reported by this value instead of being taken for
        // something unknown further in.
        const unsigned i = search(from, inAnyOrder_ && !endsAtRepetition ? nullptr : &came_).first;
        if (i < count_ && !(endsAtRepetition && (i == open || came_.has(i)))) return true;
        return leaves_element(open);
    }

    void move_to_insertion_point(ExdFrame& child) {
        // Without a stated point, unknown elements stand behind the last component. Once next_ is
        // past the point, one that comes now is in the wrong place.
        const unsigned point = stated_insertion_point(value_.type, info_).value_or(count_);
        if (next_ > point) decoder_.refuse_element();
        // With next_ at 1 and the point at 3, components 1 and 2 can't come any more. If one is
        // due, it must be one that may be empty, and it is decoded as such; otherwise the element
        // is refused.
        for (unsigned i = next_; i < point; ++i) {
            if (!is_due(i)) continue;
            if (!has(*plan_.children[i].info, ZEQ_EXER_MAY_BE_EMPTY)) decoder_.refuse_element();
            decode_as_empty(child, i);
        }
        // Without a holder the minimum is the point itself. Further unknown elements then find
        // next_ not beyond the point and pass without more ado.
        next_ = std::min<unsigned>(point, plan_.holder);
    }

    void relay_element() {
        decoder_.need_variant(Variant::AnyElement);
        const ExdTag& tag = reader_.tag();
        zeqUpdateRsfData(take_kept_element(decoder_, KeptAs::Wildcard));
        decoder_.close_element(tag);
        // The holder was entered with a positive number; the change of sign marks it as done, as
        // accept() does for components.
        frame_.number = -frame_.number;
        decoder_.read_on(stand_);
    }

    // ---- components that have not come

    void decode_as_empty(ExdFrame& child, unsigned i) {
        // Only a value without a tag can be read from nothing. Other missing components are left
        // to close_components().
        if (plan_.children[i].form != ExdChild::Untagged) return;
        aim(child, i);
        decoder_.zeqDecode_Empty(child, stand_);
        accept(i);
    }

    // An UNTAGGED value that wrote nothing can't be told from none. It is taken to be there where it must.
    void decode_missing_as_empty(ExdFrame& child) {
        // Additions count as missing only up to the last one known to the sender. Unknown content
        // means that it knew them all. Otherwise, if the last one that came ends at 4, a mandatory
        // addition at 2 is decoded as empty, but one at 4 stays absent.
        unsigned additionsEnd = hasUnknown_ ? count_ : 0;
        for (unsigned i = 0; i < count_ && !hasUnknown_; ++i)
            if (extension_addition(fields_[i]) && came_.has(i)) additionsEnd = end_of_addition(fields_, i);
        for (unsigned i = 0; i < count_; ++i)
            if (is_due(i) && (i < additionsEnd || !extension_addition(fields_[i]))) decode_as_empty(child, i);
    }

    ExdFrame& frame_;
    Decoder& decoder_;
    World& world_;
    XmlReader& reader_;
    const ExerTypeInfo& info_;
    const ValueRef value_;
    const std::span<const FieldRecord> fields_;
    const unsigned count_;
    const DecodePlan& plan_;
    const bool inAnyOrder_;

    // Holds what needs no more looking for, which is not the same as having a value: the content
    // of a nil element and an empty optional list are in it too.
    ComponentSet came_;
    unsigned remaining_;
    unsigned next_ = 0;  // behind the last component of the content
    unsigned nextAttribute_ = 0;
    bool hasUnknown_ = false;
    bool isNil_ = false;
    ExdStand stand_;  // of components without an element
    // Carries no parent, as no element can follow inside an attribute.
    const ExdStand inAttribute_{ExdSurroundings{.element = frame_.stand.element, .inAttribute = true}};
    // Null unless the order is recorded. It may come from the value around this one, when that has
    // USE-NIL and this is its content.
    ComponentOrder* order_;
    RelayedExtensions relayed_;
};

void decode_components(ExdFrame& frame, bool inAnyOrder) {
    // Both guards stand before the reader and last until it is done, since its constructor already
    // creates the value.
    const NestingLevel nesting(frame.decoder.world, frame.slot.type.kind());
    const RelationScope scope(frame.decoder.world, frame.slot.type);
    ComponentReader(frame, inAnyOrder).read();
}

// ---- USE-QNAME: {uri OPTIONAL, name} as one qualified name (X.693 36)

ExdQName read_qname(ExdFrame& frame) {
    XmlReader& reader = frame.decoder.reader;
    reader.skip_white_space();
    const ExdQName name = reader.zeqEXDReadName(frame.stand.element->bindings);
    // As a token the name may be followed by others, so the white space behind it is left for the
    // caller. What directly follows the name must be white space in either case; any other text is
    // refused.
    if (!frame.stand.isToken) reader.skip_white_space();
    if (reader.item() == XmlItem::Text && !is_white_space(reader.run()[0]))
        refuse_rest(frame.decoder.world, reader.run());
    if (const std::optional<Row> fault = zeqEXDCheckName(name.name)) reader.fail_quoting(*fault, name.name);
    return name;
}

void decode_qname(ExdFrame& frame) {
    constexpr unsigned kUri = 0, kName = 1;
    Decoder& decoder = frame.decoder;
    World& world = decoder.world;
    const RelationScope scope(world, frame.slot.type);
    const std::span<const FieldRecord> fields = frame.slot.type.fields();
    if (decoder.stands_for_empty_value(*frame.info)) {
        decoder.take_empty_value(*frame.info, frame.slot);
        // The value was taken as a whole, so its components were not noted one by one. That is
        // made up for here, for those that are present.
        for (const Component component : Components(frame.slot.value()))
            if (component.present) note_present(world, frame.slot.value(), *component.field);
        return;
    }
    // The name is entered first, so that an empty content is reported as a missing name. It is
    // also the part that must be there; the URI may be absent.
    frame.enter(fields[kName], kName + 1);
    if (decoder.reader.item() != XmlItem::Text) fail(world, Row::FieldOmitted, kName + 1);

    const ValueRef value = new_value(world, frame.slot);
    ExdFrame child(decoder);
    const auto aim = [&](unsigned i) {
        frame.enter(fields[i], i + 1);
        child.aim(decoder.plans.of(value.type).children[i], value.place + fields[i].offset);
    };
    aim(kName);
    const ExdQName name = read_qname(frame);
    store_text(child, name.local);
    note_present(world, value, fields[kName]);
    // A name in no namespace leaves the URI absent, not empty.
    if (!name.namespaceUri) return;
    aim(kUri);
    const std::string_view uri = name.namespaceUri;
    // The URI comes from a namespace binding, not from the text just read, so its length is
    // charged separately before it is stored.
    decoder.reader.charge(uri.size());
    store_text(child, uri);
    note_present(world, value, fields[kUri]);
}

}  // namespace

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_dex_seq(ExdFrame* frame) {
    // An order list in the stand means that this is the content of a USE-NIL type around it with
    // USE-ORDER. Its components may then come in any order, although its own type doesn't say so.
    // USE-QNAME goes before both.
    const bool inAnyOrder = has(*frame->info, ZEQ_EXER_USE_ORDER) || frame->stand.order;
    frame->decoder.call_variant(*frame, has(*frame->info, ZEQ_EXER_USE_QNAME) ? Variant::QName
                                        : inAnyOrder                          ? Variant::InAnyOrder
                                                                              : Variant::InOrder);
}

void _zeq_dex_normal_seq(ExdFrame* frame) {
    // With false, the search runs forward from the last component read; with true, as for a SET,
    // any component that has not come may follow.
    decode_components(*frame, false);
}

void _zeq_dex_set(ExdFrame* frame) {
    decode_components(*frame, true);
}

void _zeq_dex_qname_seq(ExdFrame* frame) {
    decode_qname(*frame);
}
