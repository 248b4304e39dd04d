// What a start tag holds behind its name: the attributes of a SEQUENCE, and those that say that the content
// is nil or of which alternative it is.
#include "codec/components.h"
#include "exer/encode_usual.h"

namespace qorvun::exer {

// The result tells the caller what has to follow the tag. A SEQUENCE with USE-QNAME is written as
// text and has no attributes of its own, so it takes the path of the simple types. Their QNames
// are declared only if there will be content to use them.
Content Encoder::fill_start_tag(ExerValueFrame& frame) {
    const Family family = frame.value.type.family();
    if (family == Family::Choice) return fill_choice_tag(frame);
    if (family == Family::Components && !has(frame.info, ZEQ_EXER_USE_QNAME))
        return _zeq_eex_enc_seq_attrs(frame);
    const Content content = content_of(frame.value, frame.info);
    if (content == Content::Some && may_hold_qnames(frame.info)) declare_qnames(frame.value, frame.info);
    return content;
}

// ---- SEQUENCE and SET

Content Encoder::_zeq_eex_enc_seq_attrs(ExerValueFrame& frame) {
    // The content is settled first, because the QName declarations depend on it and have to be
    // written while the tag is open. Additions are checked before anything of the components is
    // written.
    const TypeRef& type = frame.value.type;
    const EncodePlan& plan = plans_.of(type);
    if (extensible(type.record()) && has_additions(type.record()))
        check_additions(world_, frame, frame.value);
    const Content content = content_of_sequence(frame, plan);

    const bool hasOpenAttributes =
        has(frame.info, ZEQ_EXER_HAS_ANY_ATTRIBUTES) ||
        (plan.holder && is_present(*plan.holder, frame.value.place, type->fieldWidth));
    // Names are recorded only while watching, so this has to come before the type attribute and
    // the components. Otherwise an open attribute could repeat one of them unnoticed.
    if (hasOpenAttributes) attributes_.watch();
    if (content == Content::Some && may_hold_qnames(frame.info)) declare_qnames(frame.value, frame.info);
    if (has(frame.info, ZEQ_EXER_CONTENT_SHAPES_TAG)) write_type_attribute_of_content(frame);
    // USE-NIL counts even if no component is an attribute, since the absence of the nil component
    // is itself shown by one.
    if (plan.hasAttributes || hasOpenAttributes || has(frame.info, ZEQ_EXER_USE_NIL))
        write_attributes(frame, plan);
    return content;
}

// parts and fields run in parallel, so one index serves both. An absent component leaves no trace
// here, except the nil component, whose absence is written as nil="true".
void Encoder::write_attributes(ExerValueFrame& frame, const EncodePlan& plan) {
    const FieldRecord* const fields = frame.value.type.fields().data();
    for (unsigned i = 0; i < plan.parts.size(); ++i) {
        const PartPlan& part = plan.parts[i];
        const FieldRecord& field = fields[i];
        if (part.isMandatoryElement || removed(field)) continue;
        if (!is_sent(world_.schema, field, frame.value.place, frame.type->fieldWidth)) {
            if (i != nil_component(frame.info)) continue;
            begin_attribute(description_.root().xsiNamespaceIndex, "nil");
            // begin_attribute has already written the opening quotation mark, so only the value
            // and the closing one remain.
            out_.write("true\"");
        } else if (!part.isAttribute || attributes_.is_watching() ||
                   !write_plain_attribute(part, frame.value.place + field.offset)) {
            write_attributes_of(frame, plan, i);
        }
    }
}

// Of one component that is there; most have none.
void Encoder::write_attributes_of(ExerValueFrame& frame, const EncodePlan& plan, unsigned index) {
    const FieldRecord& field = frame.value.type.fields()[index];
    const PartPlan& part = plan.parts[index];
    // The holder is recognised by its address, so field has to refer to the record in the type's
    // own table and must not be a copy.
    const bool isHolder = &field == plan.holder, isAny = index == any_attributes_component(frame.info);
    if (!part.isAttribute && !isHolder && !isAny) return;
    // Numbers in a frame count from one, indexes from zero.
    frame.enter(field, index + 1);
    ExerValueFrame inner(frame, component(frame.value, field), *part.info);
    // Set before anything is written: text_policy then turns tabs and line feeds into references,
    // and hexadecimal octets lose their blanks.
    inner.modes |= kInAttribute;
    if (isHolder)
        write_relayed_attributes(inner);
    else if (isAny)
        _zeq_eex_enc_content(inner);
    else
        write_attribute(inner, required(part.name));
}

// Up to the quotation mark that opens the value.
void Encoder::begin_attribute(unsigned row, std::string_view name) {
    // The name is recorded by its URI, not by its prefix, since two prefixes may stand for one
    // namespace. A missing URI counts as the empty one.
    if (attributes_.is_watching()) {
        const char* const uri = description_.uri(row);
        attributes_.add(uri ? uri : "", name);
    }
    const std::string_view prefix = prefixes_.of_attribute(row);
    // The prefix may be new. Its declaration is an attribute too and has to be complete before
    // this one is opened.
    prefixes_.declare_new();
    out_.open_attribute({name, prefix});
}

// The QNames of the value are declared first, because a declaration cannot stand inside an open
// value. No content gives "", blank content gives " ", so that the two stay distinct.
void Encoder::write_attribute(ExerValueFrame& frame, std::string_view name) {
    const Content content = content_of(frame.value, frame.info);
    if (content == Content::Some && may_hold_qnames(frame.info)) declare_qnames(frame.value, frame.info);
    begin_attribute(frame.namespaceRow, name);
    if (content == Content::Blank) out_.write(' ');
    if (content == Content::Some) _zeq_eex_enc_content(frame);
    out_.write('"');
}

// ---- type attributes

// Whether USE-TYPE or USE-UNION would name this alternative, if it were not the default one.
bool Encoder::needs_type_attribute(const ExerTypeInfo& choice, unsigned alternative) const {
    if (has(choice, ZEQ_EXER_USE_TYPE)) return true;
    if (!has(choice, ZEQ_EXER_USE_UNION)) return false;
    // Such a union has no element of its own to carry the attribute, so it gets one only if the
    // option allows that.
    if (has_any(choice, ZEQ_EXER_ATTRIBUTE, ZEQ_EXER_UNTAGGED) &&
        !is_set(world_, kTypeAttributeWithoutElement))
        return false;
    // A list, if there is one, decides by the zero-based index of the alternative, and the flag is
    // not looked at. Without a list the flag decides for the whole union.
    const auto* const list = choice.extra ? static_cast<const ExerUnionList*>(choice.extra->table) : nullptr;
    if (!list) return !has(choice, ZEQ_EXER_NO_TYPE_ATTRIBUTE);
    return std::ranges::count(std::span(list->alternatives, list->count), alternative) != 0;
}

void Encoder::write_type_attribute(const FieldRecord& alternative) {
    const ExerTypeInfo& type = info(alternative);
    const char* const name = xml_component_name(world_.schema, alternative, type);
    // Asked for before the attribute is begun: if the prefix is new, begin_attribute declares it
    // in front of the attribute. Inside the value it would be too late.
    const std::string_view prefix = prefixes_.of_element(type.namespaceIndex);
    begin_attribute(description_.root().xsiNamespaceIndex, "type");
    if (!prefix.empty()) {
        out_.write(prefix);
        out_.write(':');
    }
    out_.write(required(name ? name : ""));
    out_.write('"');
}

// A union that is the content of a SEQUENCE has no tag of its own for the attribute. A tag has one at most,
// and a USE-TYPE CHOICE that must name the SEQUENCE goes first.
void Encoder::write_type_attribute_of_content(const ExerValueFrame& frame) {
    const ExerValueFrame* const outer = frame.outer;
    // The outer CHOICE has to name this SEQUENCE unless it is the first alternative in order. With
    // index 0 in first place, the number 1 needs no name and leaves the attribute to the union
    // inside.
    if (outer && has(outer->info, ZEQ_EXER_USE_TYPE) && outer->number != alternative_at(outer->info, 0) + 1)
        return;

    const std::span<const FieldRecord> fields = frame.value.type.fields();
    unsigned i = 0;
    while (i < fields.size() && !stands_in_content(frame.value, frame.info, i)) ++i;
    if (i == fields.size() || special_components(frame.info)) return;

    const FieldRecord* field = &fields[i];
    ValueRef content = followed(component(frame.value, *field));
    // The union may also be one level deeper, as the first component of a SEQUENCE that is the
    // content. The count is tested so that front() is not taken of an empty list, and an absent
    // component ends the search.
    if (content.type.kind() == Kind::Sequence && content.type->count) {
        field = &content.type.fields().front();
        if (!is_present(*field, content.place, content.type->fieldWidth)) return;
        content = followed(component(content, *field));
    }
    if (content.type.kind() != Kind::Choice) return;
    const Alternative alternative = selected(content);
    const ExerTypeInfo& choice = info(*field);
    // The first alternative in order is the one assumed without an attribute. A null field means
    // that nothing usable is selected, so it is tested before the number is used.
    if (alternative.field && alternative.number - 1 != alternative_at(choice, 0) &&
        needs_type_attribute(choice, alternative.number - 1) &&
        has(info(*alternative.field), ZEQ_EXER_IDENTIFIED_BY_TYPE))
        write_type_attribute(*alternative.field);
}

// Whether a decoder would take the name for another alternative: for one of these, or for one of a union that
// it considers before the selected one.
bool Encoder::_zeq_eex_conflict_names(const TypeRef& choice, const ExerTypeInfo& description,
                                      std::string_view name, unsigned selected) const {
    // Goes through the alternatives in the order in which a decoder tries them, not in that of
    // their definition. Removed ones and indexes out of range are passed over.
    const std::span<const FieldRecord> fields = choice.fields();
    bool isBefore = true;
    for (unsigned place = 0; place < fields.size(); ++place) {
        // The holder of unknown alternatives is in no order.
        if (place + 1 == fields.size() && relay_holder(choice)) break;
        const unsigned i = alternative_at(description, place);
        // Turns false at the selected alternative and stays so. A union in front of it is searched
        // by the names of its own alternatives; from there on a union is compared by its own name
        // like the others.
        isBefore &= i != selected;
        if (i >= fields.size() || removed(fields[i])) continue;
        const ExerTypeInfo& inner = info(fields[i]);
        const TypeRef type = world_.type(fields[i].type);
        if (isBefore && type.kind() == Kind::Choice && has(inner, ZEQ_EXER_USE_UNION)) {
            if (_zeq_eex_conflict_names(type, inner, name, i)) return true;
        } else if (compare_listed_name(xml_component_name(world_.schema, fields[i], inner), name) == 0) {
            return true;
        }
    }
    return false;
}

// Of a union that is the selected alternative: its own alternative, when the type attribute must name that.
const FieldRecord* Encoder::typed_inner_alternative(const ExerValueFrame& choice, const Alternative& outer) {
    // Gives null if the selected alternative is no union, or if its own choice needs no attribute,
    // being the first or not listed. The caller then keeps the name it had.
    const ExerTypeInfo& inner = info(*outer.field);
    const Alternative alternative = selected(followed(outer.value));
    if (!alternative.field || !has(inner, ZEQ_EXER_USE_UNION)) return nullptr;
    const unsigned index = alternative.number - 1;
    if (index == alternative_at(inner, 0) || !needs_type_attribute(inner, index)) return nullptr;

    const char* const name = xml_component_name(world_.schema, *alternative.field, info(*alternative.field));
    // Only one name goes into the attribute, so it must not also lead to another alternative of
    // the outer CHOICE. This is tested before the result is settled and fails the encoding.
    if (name && !has(inner, ZEQ_EXER_NO_NAME_CONFLICTS) &&
        _zeq_eex_conflict_names(choice.value.type, choice.info, name, outer.number - 1))
        fail(world_, Row::XmlUnionNameConflict, name);
    return has(info(*alternative.field), ZEQ_EXER_IDENTIFIED_BY_TYPE) ? alternative.field : nullptr;
}

// ---- CHOICE

// Under USE-TYPE and USE-UNION the alternative has no element, so this tag is the one for its attributes.
Content Encoder::fill_choice_tag(ExerValueFrame& frame) {
    const Alternative alternative = chosen(frame.value);
    // The holder carries an unknown alternative, which has no name or description to work with
    // here, so it simply counts as content.
    if (alternative.field == plans_.of(frame.value.type).holder) return Content::Some;
    const unsigned index = alternative.number - 1;
    const ExerTypeInfo& choice = frame.info;
    const ExerTypeInfo& inner = info(*alternative.field);
    frame.enter(*alternative.field, alternative.number);

    const bool isDefault = has_empty_value(choice) && _zeq_eex_cmp_default_value(frame.value, choice);
    // An untagged alternative leaves no element behind. If its own encoding is empty as well,
    // nothing at all follows the tag.
    const bool writesNothing = !has_empty_value(choice) && has(inner, ZEQ_EXER_UNTAGGED) &&
                               _zeq_eex_is_empty_enc(followed(alternative.value), inner, choice, true);
    Content content = isDefault || writesNothing ? Content::None : Content::Some;

    if (needs_type_attribute(choice, index)) {
        const bool usesType = has(choice, ZEQ_EXER_USE_TYPE);
        // The first alternative goes without a name. Under USE-UNION the alternative must also be
        // one that is identified by its type.
        const bool isNamed =
            index != alternative_at(choice, 0) && (usesType || has(inner, ZEQ_EXER_IDENTIFIED_BY_TYPE));
        const FieldRecord* named = isNamed ? alternative.field : nullptr;
        const Family family = alternative.value.type.family();
        const bool shapesTag = has(choice, ZEQ_EXER_CONTENT_SHAPES_TAG) ||
                               (usesType && (family == Family::Components || has_empty_value(inner)));
        if (shapesTag && family == Family::Choice) {
            // A tag has room for one type attribute, so the innermost alternative that needs
            // naming replaces the outer name.
            if (const FieldRecord* const innermost = typed_inner_alternative(frame, alternative))
                named = innermost;
        } else if (shapesTag) {
            ExerValueFrame examined(frame, alternative.value, inner);
            // The alternative has no tag of its own, so its attributes are put into this one, and
            // its verdict on the content replaces the one made above.
            content = fill_start_tag(examined);
            // An empty element would be read as the default value of the CHOICE. As this value is
            // another one, white space is put in if the type allows it.
            if (content == Content::None && has_empty_value(choice) && !isDefault)
                content = blank_if(_zeq_eex_allow_ws_for_empty(frame.value, choice));
        }
        if (named) write_type_attribute(*named);
    }
    if (content == Content::Some && may_hold_qnames(choice)) declare_qnames(frame.value, choice);
    return content;
}

}  // namespace qorvun::exer
