// Working out plans, and the searches in them. Nothing is raised for a name that no child has.
#include "exer/decode_plan.h"

#include "core/call.h"
#include "xml/type_names.h"

namespace qorvun::exer {

namespace {

// A null pointer becomes an empty view, since a string_view can't be built from null. An empty
// local name then matches no element.
std::string_view text_or_none(const char* name) {
    return name ? name : "";
}

// The lists of EMBED-VALUES, USE-ORDER and ANY-ATTRIBUTES are filled on the way.
bool is_special(const ExerTypeInfo& info, unsigned component) {
    // The list of EMBED-VALUES is known by its place, component 0, the other two by the component
    // numbers that the description gives. zeqGetFieldIndex passes over all three, so no element is
    // taken for the list itself.
    return (component == 0 && has(info, ZEQ_EXER_EMBED_VALUES)) || component == order_component(info) ||
           component == any_attributes_component(info);
}

// Tells an ordered search where to stop. A mandatory root component can't be skipped, unless it is
// untagged and may be empty: then it leaves no trace in the document, and the element may belong
// to a later one.
bool must_come_next(const FieldRecord& field, const ExdChild& child) {
    return mandatory_in_root(field) &&
           !(child.form == ExdChild::Untagged && has(*child.info, ZEQ_EXER_MAY_BE_EMPTY));
}

// Null means either that the type has no choice details or that they carry no index. Callers treat
// both alike and walk the alternatives.
const QNameIndex* alternative_index(const ExerTypeInfo& info) {
    const auto* const choice = details_of<ExerChoiceInfo>(info);
    return choice ? choice->nameIndex : nullptr;
}

}  // namespace

// ---- plans

ExdChild DecodePlans::child_of(const TypeRef& type, const char* name) const {
    const ExerTypeInfo& info = description_.info(type.index());
    // The name of the description wins only if the flag is set and a name is there; otherwise the
    // caller's identifier stays.
    if (has(info, ZEQ_EXER_RENAMED) && info.name) name = info.name;
    // The order of the tests counts: a type with both flags is a wildcard, not an untagged child.
    const ExdChild::Form form = has(info, ZEQ_EXER_ANY_ELEMENT) ? ExdChild::Wildcard
                                : has(info, ZEQ_EXER_UNTAGGED)  ? ExdChild::Untagged
                                                                : ExdChild::Named;
    return {{text_or_none(name), description_.uri(info.namespaceIndex)}, type, &info, form};
}

// A NULL has no content that could stand for it, so it always has its element.
ExdChild DecodePlans::item_of(const TypeRef& list) const {
    const TypeRef type = list.element();
    // For a list this member holds the number of a field plus one, so that 0 can mean none: 5
    // stands for field 4.
    const auto field = static_cast<unsigned>(list->universalTag);
    const char* const identifier =
        field ? component_name(world_.schema, world_.schema.field(field - 1)) : nullptr;
    ExdChild item = child_of(type, identifier ? identifier : item_name(world_, type.record()));
    // Only a named item loses its element here; a wildcard stays one.
    if (item.form == ExdChild::Named && has(*item.info, ZEQ_EXER_BARE_ITEM) && type.kind() != Kind::Null)
        item.form = ExdChild::Untagged;
    return item;
}

// Called by of() on the first use of a type. It doesn't ask for the plans of child types, so a
// type that contains itself causes no endless recursion here; those plans follow when a search
// reaches them. The children go to lasting memory because the stored plan keeps only a span.
DecodePlan DecodePlans::work_out(const TypeRef& type) {
    DecodePlan plan;
    plan.isReady = true;
    if (type.family() == Family::SetOf || type.family() == Family::SequenceOf) {
        // A list has exactly one child, the description of its items, which begins_item reads as
        // children[0].
        const ExdChild item = item_of(type);
        plan.children = lasting_copy(world_, &item, 1);
        // The second name is set for items of NULL alone. For other lists it stays empty and so
        // matches nothing.
        if (item.type.kind() == Kind::Null)
            plan.itemTypeName = child_of(item.type, item_name(world_, item.type.record())).name;
        return plan;
    }
    const std::span<const FieldRecord> fields = type.fields();
    if (fields.empty()) return plan;
    const FieldRecord* const holder = relay_holder(type);
    // The pointer becomes a component number: a holder at fields[3] gives 3. Without one,
    // kNotListed stays.
    if (holder) plan.holder = static_cast<uint16_t>(holder - fields.data());
    // This is raw room; the loop below constructs each child in it. There is one child per field,
    // in the same order, so that an index into children also serves for fields().
    auto* next = static_cast<ExdChild*>(lasting_room(world_, fields.size() * sizeof(ExdChild)));
    plan.children = {next, fields.size()};
    for (const FieldRecord& field : fields) {
        ExdChild& child =
            *new (next++) ExdChild(child_of(world_.type(field.type), component_name(world_.schema, field)));
        // The attribute flag has no effect on an alternative of a CHOICE, which stays searchable
        // as an element.
        if (has(*child.info, ZEQ_EXER_ATTRIBUTE) && type.kind() != Kind::Choice)
            child.form = ExdChild::Attribute;
        // This comes last because it overrides whatever form was found before. The child keeps its
        // place, or the numbers of those after it would shift.
        if (removed(field) || &field == holder) child.form = ExdChild::Unnamed;
    }
    return plan;
}

// Unlike child_of, this takes the name of the description without asking for the renaming flag,
// and falls back on the XML name of the type.
ExdName DecodePlans::root_name(const TypeRef& type, const ExerTypeInfo& info) const {
    return {text_or_none(info.name ? info.name : xml_type_name(world_, type.record())),
            description_.uri(info.namespaceIndex)};
}

// ---- elements

bool zeqEXDecCheckAnyUri(const ExerTypeInfo& wildcard, const char* uri) {
    const auto* const restriction = details_of<NamespaceRestriction>(wildcard);
    // A wildcard without a restriction admits every namespace.
    if (!restriction) return true;
    const NameIndex& index = restriction->list;
    std::span<const NameIndexEntry> entries;
    // With a method other than these two the entries stay empty, and the namespace counts as not
    // listed.
    if (index.method == NAME_INDEX_ONE) entries = {static_cast<const NameIndexEntry*>(index.table), 1};
    if (index.method == NAME_INDEX_SORTED) {
        const auto& list = *static_cast<const NameIndexList*>(index.table);
        entries = {list.entries, list.count};
    }
    const auto entry = std::ranges::find(entries, uri, &NameIndexEntry::name);
    // An entry whose index is kNotListed counts as absent, though its name is in the table.
    const bool isListed = entry != entries.end() && entry->index != kNotListed;
    // The flag turns the answer round. With a list of A alone, A is admitted and B is not; with
    // NAMESPACES_EXCEPT, B is admitted and A is not.
    return isListed != static_cast<bool>(restriction->flags & NAMESPACES_EXCEPT);
}

bool DecodePlans::claims(const ExdChild& child, const ExdQName& element, const FieldSearch& search) {
    // Only a type that begins with itself gets there.
    constexpr unsigned kDeepest = 256;
    if (child.form == ExdChild::Named) return CMPTagName(element, child.name);
    // A search by name only can't be satisfied by a wildcard, which would take names it knows
    // nothing about.
    if (child.form == ExdChild::Wildcard)
        return !search.byNameOnly && zeqEXDecCheckAnyUri(*child.info, element.namespaceUri);
    // The nested search gets fresh settings: starting place, passed components and order belong to
    // the outer type and mean nothing in the inner one. Only byNameOnly goes along, and the depth
    // grows by one to bound the recursion through begins_content. Attributes and unnamed children
    // claim nothing.
    return child.form == ExdChild::Untagged && search.depth < kDeepest &&
           begins_content(child, element, {.byNameOnly = search.byNameOnly, .depth = search.depth + 1});
}

// Answers for a child without an element of its own, by what its content could start with.
// Components, choices and lists lead back to claims for their own children.
bool DecodePlans::begins_content(const ExdChild& child, const ExdQName& element, const FieldSearch& search) {
    switch (child.type.family()) {
        case Family::Boolean:
        case Family::Enumerated:
            if (const auto* const names = details_of<ExerNamedValues>(*child.info))
                return zeqEXDGetNamedValue(names, element.name).has_value();
            return element.name == "true" || element.name == "false";
        case Family::Any:
        case Family::OpenType:
            return !search.byNameOnly;
        case Family::Contained: {
            // The contained value is recognised by the element of its PDU, so this needs a known
            // type, decoded contents and no encoding rules of its own; failing one of these, it
            // claims nothing.
            const ContainedRef contained({child.type});
            const TypeRef type = find_pdu(world_, contained.pdu_number(), true);
            return contained.rules() == kNone && contained.has_decoded() && type &&
                   CMPTagName(element, root_name(type, description_.pdu_info(contained.pdu_number(), type)));
        }
        case Family::Components:
        case Family::Choice:
            // One candidate is enough here, so no second one is asked for.
            return zeqGetFieldIndex(child.type, *child.info, element, search).first != kNotListed;
        case Family::SetOf:
        case Family::SequenceOf:
            return begins_item(child.type, element, search);
        default:
            return false;
    }
}

bool DecodePlans::begins_item(const TypeRef& list, const ExdQName& element, const FieldSearch& search) {
    // The reference holds while claims works out further plans, because each type has its fixed
    // slot in plans_.
    const DecodePlan& plan = of(list);
    return claims(plan.children[0], element, search) || CMPTagName(element, plan.itemTypeName);
}

// A SEQUENCE is searched up to the next component that must come, a SET all round.
Candidates DecodePlans::zeqGetFieldIndex(const TypeRef& type, const ExerTypeInfo& info,
                                         const ExdQName& element, const FieldSearch& search) {
    const std::span<const ExdChild> children = of(type).children;
    const auto count = static_cast<unsigned>(children.size());
    const bool isChoice = type.kind() == Kind::Choice;
    // USE-ORDER, or a caller that asks for any order, makes a SEQUENCE behave like a SET.
    const bool goesRound = type.kind() == Kind::Set || search.inAnyOrder || has(info, ZEQ_EXER_USE_ORDER);
    const bool inOrder = !isChoice && !goesRound;
    const bool isUnion = isChoice && has(info, ZEQ_EXER_USE_UNION);

    Candidates found;
    // Going round visits each child once, beginning at search.from. With five children and from =
    // 3 the steps 3 to 7 give 3, 4, 0, 1, 2.
    for (unsigned step = search.from; step < (goesRound ? search.from + count : count); ++step) {
        const unsigned i = step < count ? step : step - count;
        const ExdChild& child = children[i];
        if (child.form == ExdChild::Attribute || child.form == ExdChild::Unnamed) continue;
        // In a union, only alternatives that are identified by type can be told by an element.
        if (isUnion && !has(*child.info, ZEQ_EXER_IDENTIFIED_BY_TYPE)) continue;
        if ((search.passed && search.passed->has(i)) || (!isChoice && is_special(info, i))) continue;

        if (!claims(child, element, search)) {
            // In order, nothing beyond a component that must come can be meant. With a optional, b
            // mandatory and then c, an element c finds nothing while b is outstanding.
            if (inOrder && must_come_next(type.fields()[i], child)) break;
        } else if (found.first != kNotListed) {
            // A second claimant settles that the element is ambiguous, so the search needn't go
            // on.
            return {found.first, i};
        } else {
            found.first = i;
            // In order, a mandatory component that claims the element has to take it, so no later
            // one can compete.
            if (!search.wantsSecond || (inOrder && mandatory(type.fields()[i]))) break;
        }
    }
    return found;
}

Candidates DecodePlans::find_component(const TypeRef& type, const ExerTypeInfo& info, const ExdQName& element,
                                       FieldSearch search) {
    // Past the last component nothing can follow in order, and the table of rows must not be read
    // at that position.
    if (!search.inAnyOrder && search.from >= type->count) return {};
    const ExerPositionRow* const row = position_row(type, info, search.inAnyOrder, search.from);
    // A second candidate costs a longer walk, so it is sought only where the row says that the
    // position is ambiguous.
    search.wantsSecond = row && row->flags & ZEQ_EXER_AMBIGUOUS;
    if (!row || !row->elementIndex) return zeqGetFieldIndex(type, info, element, search);

    // A generated index may know the names of the lists, too.
    const unsigned i = zeqFindFieldIndex(*row->elementIndex, element);
    // An element that names one of these lists, or the holder of unknown extensions, is reported
    // as not found, as in a walk.
    const bool isList =
        i == of(type).holder || i == order_component(info) || (i == 0 && has(info, ZEQ_EXER_EMBED_VALUES));
    return {isList ? kNotListed : i};
}

Candidates DecodePlans::find_alternative(const TypeRef& type, const ExerTypeInfo& info,
                                         const ExdQName& element, unsigned from, bool byNameOnly) {
    // The index answers alone: from and byNameOnly have no influence, and there is no second
    // candidate.
    if (const QNameIndex* const index = alternative_index(info)) return {zeqFindFieldIndex(*index, element)};
    const auto* const choice = details_of<ExerChoiceInfo>(info);
    return zeqGetFieldIndex(type, info, element,
                            {.from = from,
                             .wantsSecond = choice && choice->flags & ZEQ_EXER_AMBIGUOUS,
                             .byNameOnly = byNameOnly});
}

// The name may be that of a member of a union among the alternatives.
unsigned DecodePlans::find_type(const TypeRef& type, const ExerTypeInfo& info, const ExdQName& name) {
    const DecodePlan& plan = of(type);
    const size_t count = plan.children.size();
    // A direct alternative goes before a member of a union, but the holder of unknown extensions
    // can't be named.
    if (const unsigned i = find_alternative(type, info, name).first; i < count && i != plan.holder) return i;
    // Where there is an index, its answer is final, and unions aren't looked into.
    if (alternative_index(info)) return kNotListed;
    // The holder takes no place in the numbering of alternative_at, so there is one place fewer if
    // it exists.
    for (unsigned place = 0; place < count - (plan.holder != kNotListed); ++place) {
        const unsigned i = alternative_at(info, place);
        if (i >= count || plan.children[i].form == ExdChild::Unnamed) continue;
        const ExdChild& member = plan.children[i];
        // The result is the union among the outer alternatives, not the member within it; the
        // caller has to search the union again for that.
        if (has(*member.info, ZEQ_EXER_USE_UNION) &&
            find_alternative(member.type, *member.info, name).first < member.type->count)
            return i;
    }
    return kNotListed;
}

// ---- attributes

unsigned DecodePlans::zeqFindAttrFieldIndex(const DecodePlan& plan, const ExerTypeInfo& info,
                                            const ExdQName& attribute) const {
    const std::span<const ExdChild> children = plan.children;
    const auto* const lookup = details_of<ExerComponentLookup>(info);
    if (lookup && lookup->attributeIndex) {
        // A miss falls through to ANY-ATTRIBUTES below, as it does after the walk.
        if (const unsigned i = zeqFindFieldIndex(*lookup->attributeIndex, attribute); i < children.size())
            return i;
    } else {
        for (unsigned i = 0; i < children.size(); ++i)
            if (children[i].form == ExdChild::Attribute && CMPTagName(attribute, children[i].name)) return i;
    }
    // Declared attributes have been tried by now, so the wildcard gets only what they left, and
    // only from namespaces that its restriction admits.
    const unsigned any = any_attributes_component(info);
    return any < children.size() && zeqEXDecCheckAnyUri(*children[any].info, attribute.namespaceUri)
               ? any
               : kNotListed;
}

}  // namespace qorvun::exer
