/*
 * Collects the types reachable from a test's PDUs and gives them type indexes and PDU numbers. The
 * constructor walks from each PDU through components, inner types, constraints and object sets,
 * resolving references by name on the way. Types are known by the address of their TypeSpec, which
 * copies of a Type share, so an equal type built separately is a different one. After the walk the
 * lookups work on finished maps, and components() and the tag functions derive the order and tags
 * that a table lists.
 */
#include "support/type_set.h"

#include <algorithm>
#include <climits>
#include <functional>
#include <stdexcept>

#include "support/constraint.h"

namespace qorvun::test {

namespace {

// Either bit of the mask is enough.
bool is_addition(const Member& component) {
    return component.flags & 0x88;
}

}  // namespace

// The holders are members and not made on demand, because each use must present the same TypeSpec
// address to have one index. They have to exist before the walk, which already inserts them
// through stated_components().
TypeSet::TypeSet(std::vector<Type> pdus, bool relaySafe, bool pdusByIndex)
    : relaySafe_(relaySafe),
      holder_("unknown", sequence("", {{"bits", bits()}, {"encodings", sequence_of(octets())}}).pointer(),
              addition),
      choiceHolder_("unknown", sequence("", {{"tag", integer()}, {"encoding", octets()}}), addition) {
    for (const Type& pdu : pdus) visit_pdu(pdu);
    if (pdusByIndex) put_pdus_first();
}

// Each gets its number as its index; none has the number 0.
void TypeSet::put_pdus_first() {
    // The numbering starts afresh: null() takes index 0, the PDUs 1, 2, ..., and number() passes
    // over them when the rest follows in its old order. With PDUs A and B and an inner type x, the
    // list x, A, B becomes null, A, B, x.
    const std::vector<Type> all = std::move(types_);
    types_.clear();
    indexes_.clear();
    number(null());
    for (const Type& pdu : pdus_) number(pdu);
    for (const Type& type : all) number(type);
}

void TypeSet::visit_pdu(const Type& type) {
    const bool known = std::ranges::any_of(pdus_, [&](const Type& t) { return &t.spec() == &type.spec(); });
    if (!known) pdus_.push_back(type);
    visit(type);
}

// Inner types get their numbers first, so that no PDU number happens to fit its type index.
void TypeSet::visit(const Type& type) {
    if (visited_[&type.spec()]) return;
    // Marked before descending, which ends the walk for types that contain themselves by way of a
    // reference.
    visited_[&type.spec()] = true;
    // The named type must have been reached already, or target() throws. A type enters named_
    // before its components are visited, so a component may refer to the type around it.
    if (!type.spec().reference.empty()) references_.emplace(&type.spec(), target(type));

    const TypeSpec& spec = (*this)[type];
    if (!spec.name.empty()) named_.emplace(spec.name, type);
    for (const Member& component : stated_components(spec)) visit(component.type);
    for (const Type& inner : spec.inner) {
        // The last inner type of anything but a list is its contents, encoded on their own, and so
        // gets a PDU number. In a containing() type the string comes first and is visited as a
        // plain type.
        const bool isContents = &inner == &spec.inner.back() &&
                                traits_of(spec.kind).family != Family::SetOf &&
                                traits_of(spec.kind).family != Family::SequenceOf;
        isContents ? visit_pdu(inner) : visit(inner);
    }
    if (spec.relation) visit(spec.relation->set);
    for (const auto& constraint : spec.constraints) visit(*constraint);
    number(type);
}

void TypeSet::visit(const Constraint& constraint) {
    if (constraint->type)
        constraint->kind == ZEQ_CK_OPEN_TYPE_PDU ? visit_pdu(*constraint->type) : visit(*constraint->type);
    if (constraint->relation) visit(constraint->relation->set);
    for (const Constraint& part : constraint->parts) visit(part);
    for (const OnComponent& component : constraint->components)
        if (component.inner) visit(*component.inner);
}

void TypeSet::visit(const std::shared_ptr<const ObjectSet>& set) {
    // Sets are compared by pointer, so one that several constraints share is listed once.
    if (std::ranges::find(sets_, set) != sets_.end()) return;
    sets_.push_back(set);
    visit(set->objectClass);
}

void TypeSet::number(const Type& type) {
    // The index is the position in types_; emplace() refuses a type that is already known, and
    // nothing is appended then.
    if (indexes_.emplace(&type.spec(), types_.size()).second) types_.push_back(type);
}

// Builds what a reference stands for as a copy of the named type. An implicit tag replaces the
// outermost tag of the copy, and the reference's own tags go in front: named tags {16}, implicit
// tag t and own tag u give {u, t}.
Type TypeSet::target(const Type& reference) const {
    const TypeSpec& asked = reference.spec();
    const auto found = named_.find(asked.reference);
    if (found == named_.end()) throw std::invalid_argument("no type is named " + asked.reference);
    TypeSpec spec = (*this)[found->second];
    if (asked.implicitTag) {
        // An untagged type gets a placeholder first, so that the implicit tag becomes its only
        // one.
        if (spec.tags.empty()) spec.tags.emplace_back();
        spec.tags.front() = *asked.implicitTag;
    }
    spec.tags.insert(spec.tags.begin(), asked.tags.begin(), asked.tags.end());
    // Whether a value lies behind a pointer is a property of the place that refers to it, so the
    // named type's own setting is overwritten.
    spec.isPointer = asked.isPointer;
    spec.exer.flags |= asked.exer.flags;
    return Type(std::move(spec));
}

const TypeSpec& TypeSet::operator[](const Type& type) const {
    const auto reference = references_.find(&type.spec());
    return reference == references_.end() ? type.spec() : reference->second.spec();
}

unsigned TypeSet::index(const Type& type) const {
    const auto found = indexes_.find(&type.spec());
    if (found == indexes_.end()) throw std::invalid_argument("not a type of this table: " + type.form());
    return found->second;
}

unsigned TypeSet::pdu(const Type& type) const {
    // PDU numbers start at 1, so the type at position 0 has number 1.
    for (size_t i = 0; i < pdus_.size(); ++i)
        if (&pdus_[i].spec() == &type.spec()) return static_cast<unsigned>(i + 1);
    throw std::invalid_argument("not a PDU of this table: " + type.form());
}

std::vector<uint16_t> TypeSet::tags_of(const TypeSpec& spec) const {
    std::vector<uint16_t> tags = spec.tags;
    if (is_fixed_open_type(spec.kind)) {
        const std::vector<uint16_t> contained = tags_of((*this)[spec.inner.front()]);
        // The tags of the contents follow the type's own. With own tag {t} and contents {16} the
        // result is {t, 16}, or {t} if the own tag replaces the first one of the contents.
        tags.insert(tags.end(), contained.begin() + (spec.replacesTag ? 1 : 0), contained.end());
    }
    return tags;
}

std::vector<uint16_t> TypeSet::first_tags(const Type& type) const {
    const TypeSpec& spec = (*this)[type];
    std::vector<uint16_t> tags = tags_of(spec);
    // With tags present, only the outermost can begin a value. An untagged CHOICE collects those
    // of its alternatives, at any depth; other untagged types yield an empty list.
    if (!tags.empty()) return {tags.front()};
    if (spec.kind == Kind::Choice)
        for (const Member& alternative : spec.components)
            for (const uint16_t tag : first_tags(alternative.type)) tags.push_back(tag);
    return tags;
}

// An untagged CHOICE counts by its smallest tag (X.691 21.1); what has no tag at all comes last.
std::vector<Member> TypeSet::components(const TypeSpec& spec) const {
    std::vector<Member> all = stated_components(spec);
    if (spec.kind != Kind::Set || spec.inStatedOrder) return all;
    // Additions move behind the root in their stated order and are left out of the sort. Both
    // steps are stable, so components that compare equal also keep their order.
    const auto additions = std::stable_partition(all.begin(), all.end(), std::not_fn(is_addition));
    std::ranges::stable_sort(all.begin(), additions, {}, [this](const Member& component) {
        const std::vector<uint16_t> tags = first_tags(component.type);
        return tags.empty() ? UINT_MAX : std::ranges::min(tags);
    });
    return all;
}

std::vector<Member> TypeSet::stated_components(const TypeSpec& spec) const {
    std::vector<Member> all = spec.components;
    if (!relaySafe_ || !spec.isExtensible) return all;
    if (spec.kind == Kind::Choice) {
        all.push_back(choiceHolder_);
    } else if (spec.kind == Kind::Sequence || spec.kind == Kind::Set) {
        // The search runs backwards, and base() of its hit is the place just behind the last
        // addition. For a, b, c, d with additions b and c the holder lands between c and d;
        // without additions it goes to the end.
        const auto last = std::find_if(all.rbegin(), all.rend(), is_addition);
        all.insert(last == all.rend() ? all.end() : last.base(), holder_);
    }
    return all;
}

}  // namespace qorvun::test
