// Whether an element has content. Under DEFAULT-FOR-EMPTY no content means that value, so a value that equals
// it writes nothing, and an empty one that doesn't writes a blank, where a decoder passes over blanks (X.693
// 23). "Empty" is said of the value, of its content and of all that it writes:
//
//   _zeq_eex_is_empty_val       the value holds nothing: no characters, items or components
//   _isEmptyAllowed             ... and its kind has such a value; else the call ends
//   _zeq_eex_cmp_default_value  no content stands for it: it is the DEFAULT-FOR-EMPTY value, or empty
//                               if there is none
//   content_of                  from these three, what stands between its tags: something, nothing or a blank
//   _zeq_eex_is_empty_enc       it has no content and no tags either, so its parent may be without content
//
// _allowWsForEmpty and _zeq_eex_allow_ws_for_empty tell where the blank can stand.
#include "codec/contained.h"
#include "exer/encoder.h"
#include "values/compare.h"
#include "values/oid/oid_iri.h"
#include "xml/empty_values.h"

namespace qorvun::exer {

namespace {

// The one item of a list; none when it has more, or none.
std::optional<ValueRef> only_item(const ValueRef& list) {
    const Elements items(list);
    if (are_none(items)) return std::nullopt;
    auto item = items.begin();
    const ValueRef first = *item;
    return ++item != items.end() ? std::nullopt : std::optional(first);
}

// Named bits are as good as none when none is set, unless that would be the DEFAULT-FOR-EMPTY value.
bool has_no_bits(const ValueRef& value, const ExerTypeInfo& info) {
    const StringView bits = string_of(value);
    const bool hasCount = value.type.traits().storage > Storage::Fixed;
    return (hasCount && is_absent(bits)) || (!has_empty_value(info) && are_unset_named_bits(value, bits));
}

bool _allowWsForEmpty(const TypeRef& type, const ExerTypeInfo& info) {
    if (type.family() == Family::CharString)
        return has_any(info, ZEQ_EXER_BASE64, ZEQ_EXER_WHITESPACE_COLLAPSE);
    const bool isString = type.family() == Family::BitString || type.family() == Family::OctetString;
    return is_list(type) || (isString && type.traits().storage > Storage::Fixed);
}

}  // namespace

bool Encoder::_zeq_eex_is_empty_val(const ValueRef& value, const ExerTypeInfo& description) const {
    const KindTraits& traits = value.type.traits();
    if (traits.segment != Kind::Skipped) return false;
    switch (traits.family) {
        case Family::CharString:
            return is_empty_text(value);
        case Family::OctetString:
        case Family::HugeInteger:
        case Family::EncodedOid:
            return is_absent(string_of(value));
        case Family::Any:
            return value.type.kind() == Kind::Any && is_absent(string_of(value));
        case Family::BitString:
            return has_no_bits(value, description);
        case Family::Null:
            return true;
        case Family::Components:
            return std::ranges::none_of(value.type.fields(), [&](const FieldRecord& field) {
                return !removed(field) && is_sent(world_.schema, field, value.place, value.type->fieldWidth);
            });
        case Family::SetOf:
        case Family::SequenceOf:
            return are_none(Elements(value));
        case Family::Arcs:
            return are_none(Arcs(value));
        case Family::OpenType: {
            const OpenTypeRef open(value);
            return !open.decoded() && !(open.encoding() && open.length());
        }
        case Family::Contained: {
            const ContainedRef contained(value);
            const bool isEmpty = !(contained.has_decoded() && *contained.decoded_slot()) &&
                                 is_absent(string_of(followed(contained.string())));
            if (isEmpty && has_empty_value(info(value.type.fields().front()))) blank_if(false);
            return isEmpty;
        }
        default:
            return false;
    }
}

// Refuses the kinds that have no empty value.
void Encoder::_isEmptyAllowed(const ValueRef& value) const {
    const TypeRef& type = value.type;
    switch (type.family()) {
        case Family::Any:
            fail(world_, Row::AnyEmpty);
        case Family::Arcs:
        case Family::EncodedOid:
            fail(world_, Row::BadOidValue, 0);
        case Family::OpenType:
            fail(world_, Row::OpenTypeEmpty);
        case Family::HugeInteger:
            fail(world_, Row::ValueMisencoded);
        case Family::Contained:
            return check_empty_contents(world_, ContainedRef(value));
        case Family::CharString:
            if (checking_ && is_iri(type.record()))
                _zeq_check_oid_iri(world_, "", type->universalTag == kOidIri);
            return;
        default:
            return;
    }
}

Content Encoder::blank_if(bool allowed) const {
    if (!allowed) fail(world_, Row::XmlEmptyWithDefault);
    return Content::Blank;
}

Content Encoder::content_of(const ValueRef& value, const ExerTypeInfo& description) {
    const bool isEmpty = _zeq_eex_is_empty_val(value, description);
    if (isEmpty) _isEmptyAllowed(value);
    // To write nothing would lose the component, or the whole document.
    if (isEmpty && has(description, ZEQ_EXER_ANY_ELEMENT) && value.type.family() == Family::CharString)
        fail(world_, Row::XmlBadAnyElement, "");
    if (!has_empty_value(description)) return isEmpty ? Content::None : Content::Some;
    if (_zeq_eex_cmp_default_value(value, description)) return Content::None;
    return isEmpty ? blank_if(_allowWsForEmpty(value.type, description)) : Content::Some;
}

// Whether no content stands for the value: it equals the DEFAULT-FOR-EMPTY value or, without one, is empty.
// Of a SEQUENCE that has one text as its content, only that counts.
bool Encoder::_zeq_eex_cmp_default_value(const ValueRef& value, const ExerTypeInfo& description) {
    ValueRef compared = value;
    const ExerTypeInfo* ofCompared = &description;
    if (value.type.family() == Family::Components) {
        const std::span<const FieldRecord> fields = value.type.fields();
        if (has(description, ZEQ_EXER_EMBED_VALUES)) {
            const std::optional<ValueRef> text = only_item(followed(component(value, fields.front())));
            if (!text) return false;
            compared = followed(*text);
            ofCompared = &description_.info(compared.type.index());
        } else if (const unsigned content = content_component(description); content < fields.size()) {
            if (!is_present(fields[content], value.place, value.type->fieldWidth)) return true;
            compared = followed(component(value, fields[content]));
            ofCompared = &info(fields[content]);
        }
    }
    if (!has_empty_value(description)) {
        const bool isEmpty = _zeq_eex_is_empty_val(compared, *ofCompared);
        if (isEmpty) _isEmptyAllowed(compared);
        return isEmpty;
    }
    return equal_values(world_, as_held(compared), empty_value(description, compared.type));
}

// Whether a value writes nothing at all, not even tags.
bool Encoder::_zeq_eex_is_empty_enc(const ValueRef& value, const ExerTypeInfo& description,
                                    const ExerTypeInfo& outer, bool inChoice) {
    const bool isUntagged = has(description, ZEQ_EXER_UNTAGGED);
    if (value.type.family() == Family::Components) {
        if (!isUntagged) return false;
        const std::span<const FieldRecord> fields = value.type.fields();
        for (unsigned i = 0; i < fields.size(); ++i)
            if (stands_in_content(value, description, i) &&
                !_zeq_eex_is_empty_enc(followed(component(value, fields[i])), info(fields[i]), description,
                                       false))
                return false;
        return !has(description, ZEQ_EXER_EMBED_VALUES) || _zeq_eex_cmp_default_value(value, description);
    }
    if (value.type.family() == Family::Choice) {
        if (!isUntagged && !has(outer, ZEQ_EXER_USE_NIL)) return false;
        const Alternative alternative = chosen(value);
        const auto* const choice = details_of<ExerChoiceInfo>(description);
        return choice && choice->emptyAlternative == alternative.number - 1 &&
               _zeq_eex_is_empty_enc(followed(alternative.value), info(*alternative.field), description,
                                     true);
    }
    const bool isInList = is_list(value.type) && value.type.traits().storage != Storage::Inline;
    const bool hasNoElement = isUntagged || has(outer, ZEQ_EXER_USE_NIL);
    const bool mayBeEmpty =
        isInList ? hasNoElement && (inChoice || has(description, ZEQ_EXER_MAY_BE_EMPTY)) : isUntagged;
    return mayBeEmpty && _zeq_eex_is_empty_val(value, description) &&
           content_of(value, description) == Content::None;
}

// Whether a decoder passes over a blank that is all the content of this value.
bool Encoder::_zeq_eex_allow_ws_for_empty(const ValueRef& value, const ExerTypeInfo& description) const {
    if (_zeq_eex_is_empty_val(value, description)) return _allowWsForEmpty(value.type, description);
    if (value.type.family() == Family::Components) {
        const std::span<const FieldRecord> fields = value.type.fields();
        for (unsigned i = 0; i < fields.size(); ++i)
            if (stands_in_content(value, description, i))
                return _zeq_eex_allow_ws_for_empty(followed(component(value, fields[i])), info(fields[i]));
    } else if (value.type.family() == Family::Choice) {
        const Alternative alternative = chosen(value);
        return _zeq_eex_allow_ws_for_empty(followed(alternative.value), info(*alternative.field));
    } else if (const auto item = is_list(value.type) ? only_item(value) : std::nullopt) {
        return _zeq_eex_allow_ws_for_empty(followed(*item), description_.info(item->type.index()));
    }
    return false;
}

// ---- SEQUENCE and SET

Content Encoder::content_of_sequence(ExerValueFrame& frame, const EncodePlan& plan) {
    const ExerTypeInfo& sequence = frame.info;
    const unsigned specials = special_components(sequence);
    if (plan.hasMandatoryElement && !sequence.extra && !specials) return Content::Some;

    const std::span<const FieldRecord> fields = frame.value.type.fields();
    const unsigned nil = nil_component(sequence);
    const bool isNil =
        nil < fields.size() && !is_present(fields[nil], frame.value.place, frame.type->fieldWidth);
    // A nil element is empty (X.693 33).
    if (isNil && relays_elements(frame.value, plan)) fail(world_, Row::ValueMisencoded);
    const bool isDefault = _zeq_eex_cmp_default_value(frame.value, sequence);
    const Content content = isNil ? Content::None : content_of_components(frame, plan, isDefault);
    if (content == Content::Some) return content;

    // Nothing of the special lists will be written, but for the one text that is the default.
    for (unsigned i = 0; i < specials; ++i) {
        const bool isTexts = i == 0 && has(sequence, ZEQ_EXER_EMBED_VALUES);
        frame.enter(fields[i], i + 1);
        const SpecialList list(frame, i);
        if (list.has_more() && !(isTexts && isDefault && !isNil))
            fail(world_, isTexts ? Row::XmlEmbeddedValueCount : Row::XmlOrderCount, list.size());
    }
    return content;
}

Content Encoder::content_of_components(ExerValueFrame& frame, const EncodePlan& plan, bool isDefault) {
    const ExerTypeInfo& sequence = frame.info;
    const bool isMixed = has(sequence, ZEQ_EXER_EMBED_VALUES);
    if ((special_components(sequence) && !isDefault) || relays_elements(frame.value, plan))
        return Content::Some;

    Content content = Content::None;
    const std::span<const FieldRecord> fields = frame.value.type.fields();
    for (unsigned i = 0; i < fields.size(); ++i) {
        if (&fields[i] == plan.holder || !stands_in_content(frame.value, sequence, i)) continue;
        frame.enter(fields[i], i + 1);
        const ValueRef value = followed(component(frame.value, fields[i]));
        const ExerTypeInfo& inner = info(fields[i]);
        if (has(sequence, ZEQ_EXER_CONTENT_SHAPES_TAG) && !special_components(sequence)) return Content::Some;
        if (isMixed || !isDefault) {
            if (!isMixed && !has(inner, ZEQ_EXER_UNTAGGED)) return Content::Some;
            if (!_zeq_eex_is_empty_enc(value, inner, sequence, false)) return Content::Some;
            if (has_empty_value(sequence) && !isDefault)
                content = blank_if(_zeq_eex_allow_ws_for_empty(value, inner));
        }
    }
    return content;
}

}  // namespace qorvun::exer
