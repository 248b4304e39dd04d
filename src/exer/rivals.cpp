// A decoder offers an element first to what is still open of the values before it: an UNTAGGED list that has
// room, the rest of an UNTAGGED SEQUENCE. Then each value around the place searches from its position on.
//
// Where relayed elements inside an UNTAGGED value leave it in doubt who has read them, more rivals are
// counted than a decoder may have. It makes no such values itself.
#include "exer/rivals.h"

namespace qorvun::exer {

namespace {

bool has_children(const TypeRef& type) {
    return type.family() == Family::Components || type.family() == Family::Choice || is_list(type);
}

// Its alternative is not told by the name of an element.
bool shares_element(const ExerTypeInfo& choice) {
    return has_any(choice, ZEQ_EXER_USE_TYPE, ZEQ_EXER_USE_UNION);
}

ValueRef component_at(const ValueRef& parent, unsigned i) {
    const FieldRecord& field = parent.type.fields()[i];
    return {parent.type.schema().type(field.type), parent.place + field.offset, true};
}

// Whether a decoder enters the value whatever it begins with.
bool is_entered_blindly(const ExerValueFrame& frame) {
    if (frame.name || !frame.outer) return true;
    const ExerValueFrame& outer = *frame.outer;
    if (is_list(outer.value.type)) return outer.name || !has(outer.info, ZEQ_EXER_UNTAGGED);
    return !has(frame.info, ZEQ_EXER_UNTAGGED) || shares_element(outer.info) ||
           has(outer.info, ZEQ_EXER_USE_NIL);
}

}  // namespace

// ---- the values around the place

Rivals::Rivals(const ExerValueFrame& writer, Subject subject, bool isFirst)
    : encoder_(writer.encoder),
      world_(encoder_.world()),
      plans_(world_),
      subject_(subject),
      hasBegun_(!isFirst),
      rivals_(world_) {
    for (const ExerValueFrame* frame = writer.outer; frame; frame = frame->outer) {
        const TypeRef& type = frame->value.type;
        const bool staysThere = type.family() == Family::Components ? look_at_components(*frame)
                                : type.family() == Family::Choice   ? look_at_choice(*frame)
                                                                    : is_list(type) && look_at_list(*frame);
        if (staysThere || frame->name) break;
    }
}

bool Rivals::look_at_components(const ExerValueFrame& frame) {
    const ValueRef& value = frame.value;
    const std::span<const ExdChild> children = plans_.of(value.type).children;
    const auto own = static_cast<unsigned>(frame.number - 1);
    const unsigned content = content_component(frame.info);
    if (own == content) return false;
    const bool isHolder = own == plans_.of(value.type).holder;
    if (isHolder && content < children.size() &&
        reads_all_elements(children[content], component_at(value, content)))
        isLeftOutside_ = true;
    if (content < children.size() && content > own)
        rivals_.push_back({children[content].type, children[content].info});

    // Under USE-ORDER any other component may have been the last, and any may be yet to come.
    const bool isOrdered = has(frame.info, ZEQ_EXER_USE_ORDER) || frame.order;
    FieldSearch search = behind_components(value, frame.info, isOrdered, isOrdered ? kNotListed : own);
    const bool isEntered = search.from > 0;
    if (isHolder && !isEntered && !is_entered_blindly(frame)) isLeftOutside_ = true;
    const bool hadBegun = std::exchange(hasBegun_, hasBegun_ || isEntered);

    if (hadBegun) search.from = own + 1;
    for (unsigned i = search.from; !hadBegun && i-- > 0;) {
        if (i != own && has_written(value, frame.info, i)) add_open_end_of(value, frame.info, i);
        if (!isOrdered) break;
    }
    if (subject_ == Relayed || isOrdered) search.passed = nullptr;
    rivals_.push_back({value.type, &frame.info, search, hadBegun ? kNotListed : own});
    return isHolder ? hasBegun_ : subject_ == Wildcard && isEntered && !hadBegun;
}

// A union has only members that it knows.
bool Rivals::look_at_choice(const ExerValueFrame& frame) {
    const TypeRef& type = frame.value.type;
    const auto own = static_cast<unsigned>(frame.number - 1);
    if (hasBegun_) return false;
    if (!shares_element(frame.info)) rivals_.push_back({type, &frame.info, {}, own});
    if (own == plans_.of(type).holder && (shares_element(frame.info) || !is_entered_blindly(frame)))
        isLeftOutside_ = true;
    return false;
}

bool Rivals::look_at_list(const ExerValueFrame& frame) {
    const TypeRef& type = frame.value.type;
    const ExdChild& item = plans_.of(type).children[0];
    const auto number = static_cast<uint64_t>(frame.number);
    const bool isUntagged = !frame.name && has(frame.info, ZEQ_EXER_UNTAGGED);
    const uint64_t limit = isUntagged ? untagged_list_limit(type) : kNone;
    if (hasBegun_ && number < limit) rivals_.push_back({type, &frame.info});
    if (hasBegun_ || !frame.lastItem) return false;

    if (item.form == ExdChild::Untagged) add_open_end(item, {item.type, frame.lastItem, true});
    hasBegun_ = true;
    return subject_ == Wildcard && number <= limit;
}

// ---- the values before it

// Whether the content of USE-NIL leaves no element to the SEQUENCE around it. A SET ends when it is complete.
bool Rivals::reads_all_elements(const ExdChild& content, const ValueRef& held) {
    const ValueRef value = encoder_.followed(held);
    if (is_list(value.type)) return !has(*content.info, ZEQ_EXER_LIST);
    if (value.type.family() != Family::Components || has(*content.info, ZEQ_EXER_USE_QNAME)) return false;
    if (value.type.kind() != Kind::Set || extensible(value.type.record())) return true;
    for (unsigned i = 0; i < value.type->count; ++i)
        if (!has_written(value, *content.info, i)) return true;
    return false;
}

// Of a child that has no element of its own.
void Rivals::add_open_end(const ExdChild& child, const ValueRef& held) {
    const ValueRef value = encoder_.followed(held);
    const ExerTypeInfo& info = *child.info;
    if (is_list(value.type)) return add_open_items(value, info);
    if (value.type.family() == Family::Components) {
        const FieldSearch search = behind_components(value, info, false, kNotListed);
        if (search.from) add_open_end_of(value, info, search.from - 1);
        rivals_.push_back({value.type, &info, search});
    } else if (value.type.family() == Family::Choice) {
        const Alternative alternative = selected(value);
        if (!alternative.number) return;
        const ExdChild& chosen = plans_.of(value.type).children[alternative.number - 1];
        if (chosen.form == ExdChild::Untagged || (shares_element(info) && chosen.form == ExdChild::Named))
            add_open_end(chosen, alternative.value);
    } else if (value.type.family() == Family::BitString && encoder_._zeq_eex_is_empty_val(value, info)) {
        rivals_.push_back({value.type, &info});
    }
}

void Rivals::add_open_end_of(const ValueRef& parent, const ExerTypeInfo& info, unsigned component) {
    const ExdChild& child = plans_.of(parent.type).children[component];
    if (child.form == ExdChild::Untagged || component == content_component(info))
        add_open_end(child, component_at(parent, component));
}

void Rivals::add_open_items(const ValueRef& list, const ExerTypeInfo& info) {
    const ExdChild& item = plans_.of(list.type).children[0];
    uint64_t count = 0;
    ValueRef last;
    for (const ValueRef held : Elements(list)) {
        if (!writes_element(item, held)) continue;
        last = held;
        ++count;
    }
    if (count && item.form == ExdChild::Untagged) add_open_end(item, last);
    if (!has(info, ZEQ_EXER_UNTAGGED) || count < untagged_list_limit(list.type))
        rivals_.push_back({list.type, &info});
}

// How a decoder searches when it has read the components in front of `end`.
FieldSearch Rivals::behind_components(const ValueRef& value, const ExerTypeInfo& info, bool isOrdered,
                                      unsigned end) {
    const unsigned count = value.type->count;
    auto* const came = new_work<ComponentSet>(world_, world_, count);
    FieldSearch search{.passed = came, .inAnyOrder = isOrdered || value.type.kind() == Kind::Set};
    for (unsigned i = 0; i < std::min(end, count); ++i) {
        if (!has_written(value, info, i)) continue;
        came->add(i);
        search.from = i + 1;
    }
    return search;
}

// Whether a decoder has met the component.
bool Rivals::has_written(const ValueRef& parent, const ExerTypeInfo& info, unsigned component) {
    return encoder_.stands_in_content(parent, info, component) &&
           (component == content_component(info) ||
            writes_element(plans_.of(parent.type).children[component], component_at(parent, component)));
}

// Relayed ones don't count.
bool Rivals::writes_element(const ExdChild& child, const ValueRef& held) {
    if (child.form != ExdChild::Untagged) return child.form != ExdChild::Unnamed;
    const ValueRef value = encoder_.followed(held);
    if (is_list(value.type)) {
        for (const ValueRef item : Elements(value))
            if (writes_element(plans_.of(value.type).children[0], item)) return true;
    } else if (value.type.family() == Family::Components) {
        for (unsigned i = 0; i < value.type->count; ++i)
            if (has_written(value, *child.info, i)) return true;
    } else if (value.type.family() == Family::Choice) {
        const Alternative alternative = selected(value);
        return alternative.number &&
               writes_element(plans_.of(value.type).children[alternative.number - 1], alternative.value);
    } else {
        return true;
    }
    return false;
}

// ---- asking them

bool Rivals::take(const ExdQName& element) {
    return isLeftOutside_ ||
           std::ranges::any_of(rivals_, [&](const Rival& rival) { return takes(rival, element); });
}

bool Rivals::takes(const Rival& rival, const ExdQName& element) {
    const TypeRef& type = rival.type;
    const FieldSearch sure{.byNameOnly = subject_ == Wildcard};
    if (type.family() == Family::BitString)
        return zeqEXDGetNamedValue(details_of<ExerNamedValues>(*rival.info), element.name).has_value();
    if (type.family() != Family::Components && type.family() != Family::Choice)
        return plans_.claims({{}, type, rival.info, ExdChild::Untagged}, element, sure);

    const unsigned i = type.family() == Family::Choice
                           ? plans_.find_alternative(type, *rival.info, element).first
                           : plans_.find_component(type, *rival.info, element, rival.search).first;
    if (i >= type->count || i == rival.own || (rival.search.passed && rival.search.passed->has(i)))
        return false;
    // A generated index may also lead to a child that will only relay the element.
    const ExdChild& child = plans_.of(type).children[i];
    return child.form == ExdChild::Named || plans_.claims(child, element, sure);
}

// ---- USE-TYPE

bool is_unknown_alternative(const ExerValueFrame& choice, std::string_view name, const KeptTag& tag) {
    DecodePlans plans(choice.encoder.world());
    if (!name.data() || !CMPTagName(tag.name(), {name, plans.description().uri(choice.namespaceRow)}))
        return false;
    const TypeRef& type = choice.value.type;
    if (const std::optional<ExdQName> named = tag.type_name())
        return has(choice.info, ZEQ_EXER_UNKNOWN_TYPE_SELECTS_NONE) &&
               plans.find_type(type, choice.info, *named) == kNotListed;
    // That is the default alternative, unless it has an attribute which that can't have.
    const ExdChild& standard = plans.of(type).children[alternative_at(choice.info, 0)];
    return !has_children(standard.type) && tag.has_unqualified_attribute();
}

// ---- attributes

unsigned component_of_attribute(const ExerValueFrame& sequence, const ExdQName& attribute) {
    DecodePlans plans(sequence.encoder.world());
    const DecodePlan& plan = plans.of(sequence.value.type);
    const unsigned i = plans.zeqFindAttrFieldIndex(plan, sequence.info, attribute);
    // A decoder gives ANY-ATTRIBUTES none of these.
    const bool isPassedOver = attribute.namespaceUri == plans.description().schema_instance_uri() &&
                              i == any_attributes_component(sequence.info);
    return isPassedOver ? kNotListed : i;
}

// Whether a CHOICE in its content, outside of lists and elements, looks for a type attribute.
static bool content_reads_type(const ExerValueFrame& sequence) {
    World& world = sequence.encoder.world();
    DecodePlans plans(world);
    WorkVec<ExdChild> parts(world);
    parts.push_back({{}, sequence.value.type, &sequence.info, ExdChild::Untagged});
    for (size_t next = 0; next < parts.size(); ++next) {
        const ExdChild part = parts[next];
        if (shares_element(*part.info)) return true;
        if (!has_children(part.type) || is_list(part.type)) continue;
        const std::span<const ExdChild> children = plans.of(part.type).children;
        for (unsigned i = 0; i < children.size(); ++i)
            if ((children[i].form == ExdChild::Untagged || i == content_component(*part.info)) &&
                !std::ranges::count(parts, children[i].info, &ExdChild::info))
                parts.push_back(children[i]);
    }
    return false;
}

// A SEQUENCE without an element has the tag of the CHOICE whose alternative it is.
bool is_control_attribute(const ExerValueFrame& sequence, const ExdQName& attribute) {
    if (attribute.namespaceUri != Description(sequence.encoder.world()).schema_instance_uri()) return false;
    if (attribute.local == "nil") return has(sequence.info, ZEQ_EXER_USE_NIL);
    return attribute.local == "type" && (!sequence.name || content_reads_type(sequence));
}

}  // namespace qorvun::exer
