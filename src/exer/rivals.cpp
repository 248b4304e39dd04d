// A decoder offers an element first to what is still open of the values before it: an UNTAGGED list that has
// room, the rest of an UNTAGGED SEQUENCE. Then each value around the place searches from its position on.
//
// Relayed elements inside an UNTAGGED value can leave it in doubt who has read them, and USE-ORDER which
// UNTAGGED value came last. Then more rivals are counted than a decoder may have; it seldom
// makes such values.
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

// In what order a decoder takes the components. `isListed`: the SEQUENCE around them lists it.
bool comes_in_any_order(const TypeRef& type, const ExerTypeInfo& info, bool isListed) {
    return isListed || type.kind() == Kind::Set || has(info, ZEQ_EXER_USE_ORDER);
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
    const bool isOrdered = has(frame.info, ZEQ_EXER_USE_ORDER) || frame.order;
    // A decoder reads the content first, and finds an empty one where it is absent.
    if (isHolder && content < children.size()) {
        const ExdChild& child = children[content];
        const bool isThere = encoder_.stands_in_content(value, frame.info, content);
        if (content > own || (isThere && reads_all_elements(child, component_at(value, content), isOrdered)))
            isLeftOutside_ = true;
        if (!isThere) add_open_bits(child);
    }

    // Under USE-ORDER any other component may be yet to come.
    FieldSearch search =
        behind_components(value, frame.info, comes_in_any_order(value.type, frame.info, isOrdered),
                          isOrdered ? kNotListed : own);
    const bool isEntered = search.from > 0;
    if (isHolder && !isEntered && !is_entered_blindly(frame)) isLeftOutside_ = true;
    const bool hadBegun = std::exchange(hasBegun_, hasBegun_ || isEntered);

    if (hadBegun)
        search.from = own + 1;
    else
        add_open_ends(value, frame.info, isOrdered, search, own);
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

// Whether the content of a SEQUENCE's own element leaves no element to that SEQUENCE.
bool Rivals::reads_all_elements(const ExdChild& content, const ValueRef& held, bool isListed) {
    const ValueRef value = encoder_.followed(held);
    const ExerTypeInfo& info = *content.info;
    if (is_list(value.type)) {
        const ExdChild& item = plans_.of(value.type).children[0];
        return !has_spaced_items(info, item.type, *item.info) || has_element_form(item.type, *item.info);
    }
    switch (value.type.family()) {
        case Family::Choice: {
            const Alternative alternative = selected(value);
            if (!alternative.number || alternative.number - 1 == plans_.of(value.type).holder) return false;
            const ExdChild& chosen = plans_.of(value.type).children[alternative.number - 1];
            return shares_element(info) ? reads_all_elements(chosen, alternative.value, false)
                                        : !writes_element(chosen, alternative.value);
        }
        case Family::Components:
            if (has(info, ZEQ_EXER_USE_QNAME)) return false;
            // In any order they end when they are complete.
            if (!comes_in_any_order(value.type, info, isListed) || extensible(value.type.record()))
                return true;
            for (unsigned i = 0; i < value.type->count; ++i)
                if (!is_gathered(info, i) && !has_written(value, info, i)) return true;
            return false;
        default:
            return false;
    }
}

// Of a child that has no element of its own.
void Rivals::add_open_end(const ExdChild& child, const ValueRef& held, bool isListed) {
    const ValueRef value = encoder_.followed(held);
    const ExerTypeInfo& info = *child.info;
    if (is_list(value.type)) return add_open_items(value, info);
    if (value.type.family() == Family::Components) {
        const FieldSearch search =
            behind_components(value, info, comes_in_any_order(value.type, info, isListed), kNotListed);
        // What it has relayed itself has ended its components.
        if (!encoder_.relays_elements(value, encoder_.plans_.of(value.type)))
            add_open_ends(value, info, isListed || has(info, ZEQ_EXER_USE_ORDER), search);
        rivals_.push_back({.type = value.type, .info = &info, .search = search, .isOpenEnd = true});
    } else if (value.type.family() == Family::Choice) {
        const Alternative alternative = selected(value);
        if (!alternative.number) return;
        const ExdChild& chosen = plans_.of(value.type).children[alternative.number - 1];
        if (chosen.form == ExdChild::Untagged || (shares_element(info) && chosen.form == ExdChild::Named))
            add_open_end(chosen, alternative.value);
    } else if (value.type.family() == Family::BitString && encoder_._zeq_eex_is_empty_val(value, info)) {
        add_open_bits(child);
    }
}

// Of a BIT STRING without a text: a decoder takes every element for the name of a bit.
void Rivals::add_open_bits(const ExdChild& child) {
    if (child.type.family() == Family::BitString && !names_bits_in_text(*child.info))
        rivals_.push_back({child.type, child.info});
}

// Of the component that came last; under USE-ORDER that may be any but the writer's `own`.
void Rivals::add_open_ends(const ValueRef& parent, const ExerTypeInfo& info, bool isOrdered,
                           const FieldSearch& came, unsigned own) {
    for (unsigned i = came.from; i-- > 0;) {
        const ExdChild& child = plans_.of(parent.type).children[i];
        const bool isContent = i == content_component(info);
        // Beside elements a decoder looks for no bits.
        const bool mayBeOpen =
            isContent || (child.form == ExdChild::Untagged && child.type.family() != Family::BitString);
        if (i != own && came.passed->has(i) && mayBeOpen)
            add_open_end(child, component_at(parent, i), isContent && has(info, ZEQ_EXER_USE_ORDER));
        if (!isOrdered) break;
    }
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
FieldSearch Rivals::behind_components(const ValueRef& value, const ExerTypeInfo& info, bool inAnyOrder,
                                      unsigned end) {
    const unsigned count = value.type->count;
    auto* const came = new_work<ComponentSet>(world_, world_, count);
    FieldSearch search{.passed = came, .inAnyOrder = inAnyOrder};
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

// A component that has come already ends a value in any order, and is unknown in any other.
bool Rivals::relay(const ExdQName& element) {
    return std::ranges::any_of(rivals_, [&](const Rival& rival) {
        if (!rival.isOpenEnd || !extensible(rival.type.record())) return false;
        if (!rival.search.inAnyOrder) return true;
        FieldSearch all = rival.search;
        all.passed = nullptr;
        return plans_.find_component(rival.type, *rival.info, element, all).first >= rival.type->count;
    });
}

bool Rivals::takes(const Rival& rival, const ExdQName& element) {
    const TypeRef& type = rival.type;
    const FieldSearch sure{.byNameOnly = subject_ == Wildcard};
    if (type.family() == Family::BitString) return true;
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
