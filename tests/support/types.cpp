/*
 * Builds the descriptions of ASN.1 types that tests hand to a world. The free functions create a
 * type with its universal tag and first stored form, and the methods of Type each return a changed
 * copy, so calls can be chained without touching the original. How a value is stored is looked up
 * in kForms, where a Store together with the ASN.1 type yields the kind. every_form() goes through
 * the same table to list the forms that one type can take.
 */
#include "support/types.h"

#include <algorithm>
#include <stdexcept>

#include "model/type.h"
#include "support/constraint.h"

namespace qorvun::test {

namespace {

// A way to store a value: the Store a test asks for, its name in messages, and the kind number
// that results.
struct Form {
    Store store;
    const char* name;
    unsigned kind;
};

// One Store appears in many rows, and suits() picks among them; the first fitting row wins in
// form_for(). Some kinds also appear twice: 63 and 74 each stand for Encoded and EncodedInline, so
// a kind alone does not tell the Store.
constexpr Form kForms[] = {
    {Store::Native, "Native", 0},
    {Store::Unsigned, "Unsigned", 55},
    {Store::Huge, "Huge", 62},
    {Store::Native, "Native", 6},
    {Store::Unsigned, "Unsigned", 58},
    {Store::Native, "Native", 7},
    {Store::Text, "Text", 59},
    {Store::Mixed, "Mixed", 60},
    {Store::Native, "Native", 5},
    {Store::Native, "Native", 8},
    {Store::Native, "Native", 1},
    {Store::Fixed, "Fixed", 2},
    {Store::Pointer, "Pointer", 3},
    {Store::Inline, "Inline", 4},
    {Store::Linked, "Linked", 33},
    {Store::LinkedInline, "LinkedInline", 34},
    {Store::DoublyLinked, "DoublyLinked", 40},
    {Store::DoublyLinkedInline, "DoublyLinkedInline", 41},
    {Store::Fixed, "Fixed", 68},
    {Store::Pointer, "Pointer", 20},
    {Store::Inline, "Inline", 21},
    {Store::Linked, "Linked", 31},
    {Store::LinkedInline, "LinkedInline", 32},
    {Store::DoublyLinked, "DoublyLinked", 38},
    {Store::DoublyLinkedInline, "DoublyLinkedInline", 39},
    {Store::Fixed, "Fixed", 22},
    {Store::Inline, "Inline", 23},
    {Store::Terminated, "Terminated", 24},
    {Store::Pointer, "Pointer", 25},
    {Store::Wide16, "Wide16", 53},
    {Store::Wide32, "Wide32", 54},
    {Store::LinkedInline, "LinkedInline", 35},
    {Store::LinkedTerminated, "LinkedTerminated", 36},
    {Store::Linked, "Linked", 37},
    {Store::DoublyLinkedInline, "DoublyLinkedInline", 42},
    {Store::DoublyLinkedTerminated, "DoublyLinkedTerminated", 43},
    {Store::DoublyLinked, "DoublyLinked", 44},
    {Store::Native, "Native", 29},
    {Store::Native, "Native", 30},
    {Store::Terminated, "Terminated", 78},
    {Store::Encoded, "Encoded", 63},
    {Store::EncodedInline, "EncodedInline", 63},
    {Store::Encoded, "Encoded", 74},
    {Store::EncodedInline, "EncodedInline", 74},
    {Store::Inline, "Inline", 26},
    {Store::Linked, "Linked", 27},
    {Store::Pointer, "Pointer", 28},
    {Store::Inline, "Inline", 9},
    {Store::Pointer, "Pointer", 10},
    {Store::Linked, "Linked", 45},
    {Store::DoublyLinked, "DoublyLinked", 46},
    {Store::Inline, "Inline", 14},
    {Store::Linked, "Linked", 15},
    {Store::Pointer, "Pointer", 16},
    {Store::DoublyLinked, "DoublyLinked", 47},
    {Store::Listed, "Listed", 76},
    {Store::Inline, "Inline", 17},
    {Store::Linked, "Linked", 18},
    {Store::Pointer, "Pointer", 19},
    {Store::DoublyLinked, "DoublyLinked", 48},
    {Store::Listed, "Listed", 77},
};

// Kinds that keep values of the same ASN.1 type.
Family group(Kind kind) {
    if (kind == Kind::HugeInteger) return Family::Integer;
    if (kind == Kind::OidEncoded) return Family::Arcs;
    const Family family = traits_of(kind).family;
    return family == Family::UsefulTime ? Family::CharString : family;
}

bool suits(const TypeSpec& spec, Kind kind) {
    if (group(kind) != group(spec.kind)) return false;
    // The universal tag given at creation decides, not the current tags, so tagging a type does
    // not change its forms. Tag 12 may be stored in ordinary, BMP or universal characters, whereas
    // tag 30 fits BMP alone and tag 28 universal alone.
    const unsigned tag = spec.universalTag;
    switch (kind) {
        case Kind::UtcTime:
            return tag == 23;
        case Kind::GeneralizedTime:
            return tag == 24;
        case Kind::BmpString:
            return tag == 30 || tag == 12;
        case Kind::UniversalString:
            return tag == 28 || tag == 12;
        default:
            return traits_of(kind).family != Family::CharString || (tag != 28 && tag != 30);
    }
}

// Throws if no row fits, so a test that asks for an impossible form stops where it builds the
// type.
const Form& form_for(const TypeSpec& spec, Store store) {
    for (const Form& form : kForms)
        if (form.store == store && suits(spec, static_cast<Kind>(form.kind))) return form;
    throw std::invalid_argument(std::string(traits_of(spec.kind).name) + " is not stored in this form");
}

// The kind passed in mainly names the group, since stored() replaces it by the one that fits the
// Store: OctetsPointer with Store::Fixed ends as kind 68. A universal tag of 0 leaves the type
// untagged.
Type simple(Kind kind, unsigned universalTag, Store store = Store::Native) {
    TypeSpec spec;
    spec.kind = kind;
    spec.universalTag = universalTag;
    if (universalTag) spec.tags = {static_cast<uint16_t>(universalTag)};
    return Type(std::move(spec)).stored(store);
}

Type structured(Kind kind, unsigned universalTag, std::string name, std::vector<Member> components) {
    TypeSpec spec;
    spec.kind = kind;
    if (universalTag) spec.tags = {static_cast<uint16_t>(universalTag)};
    spec.name = std::move(name);
    spec.width = kind == Kind::Choice ? 2 : 0;
    // Any component flagged as an addition makes the structure extensible without a call of
    // extensible(). This must be read before the components are moved away.
    spec.isExtensible =
        std::ranges::any_of(components, [](const Member& c) { return (c.flags & 0x88) != 0; });
    spec.components = std::move(components);
    return Type(std::move(spec));
}

Type list(Kind kind, unsigned universalTag, const Type& element, Store store) {
    TypeSpec spec;
    spec.kind = kind;
    spec.tags = {static_cast<uint16_t>(universalTag)};
    spec.inner = {element};
    return Type(std::move(spec)).stored(store);
}

}  // namespace

// Each construction from a TypeSpec allocates a new one, and its address is the identity that
// TypeSet looks types up by.
Type::Type(TypeSpec spec) : spec_(std::make_shared<TypeSpec>(std::move(spec))) {}

template <class Change>
Type Type::with(Change change) const {
    // The change is made to a copy, so the result is a different type to a table. A test must
    // therefore keep the final Type and pass that one to the world and to its lookups.
    TypeSpec changed = *spec_;
    change(changed);
    return Type(std::move(changed));
}

Type Type::named(std::string name) const {
    return with([&](TypeSpec& s) { s.name = std::move(name); });
}

Type Type::tagged(unsigned number, TagClass tagClass) const {
    // Class and number share one 16-bit value, the class in bits that the number must not reach.
    // The new tag goes to the front because tags are listed from the outermost inwards.
    const auto tag = static_cast<uint16_t>(static_cast<unsigned>(tagClass) | number);
    return with([&](TypeSpec& s) { s.tags.insert(s.tags.begin(), tag); });
}

Type Type::implicit(unsigned number, TagClass tagClass) const {
    // There is no tag to replace here, so the new one is added as if it were explicit. A reference
    // is excluded, because its tags are unknown until its name is resolved.
    if (spec_->tags.empty() && spec_->reference.empty()) {  // X.680 31.2.7
        const bool isFixed =
            traits_of(spec_->kind).family == Family::OpenType && spec_->kind != Kind::OpenType;
        // A fixed open type has no tags of its own but shows those of its contents. Setting
        // replacesTag makes TypeSet::tags_of() drop the first of these, which has the effect of
        // implicit tagging.
        const bool replaces = isFixed && !spec_->inner.front().spec().tags.empty();
        return tagged(number, tagClass).with([&](TypeSpec& s) { s.replacesTag = replaces; });
    }
    const auto tag = static_cast<uint16_t>(static_cast<unsigned>(tagClass) | number);
    // For a reference the tag is only noted; TypeSet::target() puts it in place of the named
    // type's outermost one.
    return with([&](TypeSpec& s) {
        if (s.reference.empty())
            s.tags.front() = tag;
        else
            s.implicitTag = tag;
    });
}

// Numbers the components 0, 1, 2, ... in their stated order; an untagged CHOICE among them gains a
// tag instead of having one replaced. The components become new types, so a table does not know
// the Type objects they were built from.
Type Type::automatic_tags() const {
    return with([](TypeSpec& s) {
        unsigned number = 0;
        for (Member& component : s.components) component.type = component.type.implicit(number++);
    });
}

Type Type::in_stated_order() const {
    return with([](TypeSpec& s) { s.inStatedOrder = true; });
}

Type Type::range(int64_t lower, int64_t upper) const {
    return with([&](TypeSpec& s) {
        // Bounds hold unsigned values, so a lower bound of -1 is kept as 2^64 - 1 and has to be
        // cast back to int64_t before its sign is tested, as every_form() does.
        s.range = s.statedRange = Bounds{static_cast<uint64_t>(lower), static_cast<uint64_t>(upper)};
    });
}

Type Type::at_least(int64_t lower) const {
    return with([&](TypeSpec& s) {
        // The third member marks the range as open above; the upper value of 0 is then a mere
        // filler.
        s.range = s.statedRange = Bounds{static_cast<uint64_t>(lower), 0, true};
    });
}

Type Type::size(uint64_t lower, uint64_t upper) const {
    return with([&](TypeSpec& s) { s.size = s.statedSize = Bounds{lower, upper}; });
}

Type Type::size_at_least(uint64_t lower) const {
    return with([&](TypeSpec& s) { s.size = s.statedSize = Bounds{lower, 0, true}; });
}

Type Type::alphabet(std::string characters) const {
    // Sorted so that the order in which a test lists the characters makes no difference: "cab" and
    // "abc" give the same alphabet.
    std::ranges::sort(characters);
    return with([&](TypeSpec& s) { s.alphabet = s.statedAlphabet = std::move(characters); });
}

// The constraint is kept whole for the table, and note_per_visible() is given it along with the
// changed copy. Several calls add up in constraints.
Type Type::where(const Constraint& constraint) const {
    return with([&](TypeSpec& s) {
        s.constraints.push_back(std::make_shared<Constraint>(constraint));
        note_per_visible(s, constraint);
    });
}

Type Type::extensible() const {
    return with([](TypeSpec& s) { s.isExtensible = true; });
}

Type Type::extensible_at(unsigned component) const {
    return extensible().with([&](TypeSpec& s) { s.extensionStart = component; });
}

Type Type::stored(Store store) const {
    // The lookup starts from the current kind but compares groups, so a type that already has one
    // form can be moved to another. Store and kind must change together, or form() would not find
    // the row.
    const Form& form = form_for(*spec_, store);
    return with([&](TypeSpec& s) {
        s.store = store;
        s.kind = static_cast<Kind>(form.kind);
    });
}

Type Type::pointer() const {
    return with([](TypeSpec& s) { s.isPointer = true; });
}

Type Type::width(unsigned octets) const {
    return with([&](TypeSpec& s) { s.width = octets; });
}

Type Type::capacity(uint64_t units) const {
    return with([&](TypeSpec& s) { s.capacity = units; });
}

Type Type::flags(unsigned typeFlags) const {
    // Flags of repeated calls are combined, as are the bits of count(); width() and capacity()
    // replace the earlier value.
    return with([&](TypeSpec& s) { s.typeFlags |= typeFlags; });
}

Type Type::count(uint64_t bits) const {
    return with([&](TypeSpec& s) { s.countBits |= bits; });
}

Type Type::element_named(std::string name) const {
    return with([&](TypeSpec& s) { s.elementName = std::move(name); });
}

Type Type::time_parts(unsigned dateKind, unsigned timeKind) const {
    // The date kind takes the upper octet and the time kind the lower: 3 and 5 give 0x0305. A time
    // kind above 255 would run into the date kind.
    return with([&](TypeSpec& s) { s.timeParts = static_cast<uint16_t>(dateKind << 8 | timeKind); });
}

Type Type::fraction(unsigned digits) const {
    return with([&](TypeSpec& s) { s.fractionDigits = digits; });
}

Type Type::holding(const Type& type) const {
    // Replaces the whole list of inner types, not just one of them.
    return with([&](TypeSpec& s) { s.inner = {type}; });
}

Type Type::selected_by(Relation relation) const {
    return with([&](TypeSpec& s) { s.relation = std::move(relation); });
}

Type Type::packed() const {
    return with([](TypeSpec& s) { s.packed = true; });
}

std::string Type::form() const {
    const TypeSpec& s = *spec_;
    std::string text = traits_of(s.kind).name;
    // Store and kind must both match, since kinds 63 and 74 have two rows each. Kinds that are not
    // in the table, such as SEQUENCE, add nothing here.
    for (const Form& form : kForms)
        if (form.store == s.store && static_cast<Kind>(form.kind) == s.kind)
            text += std::string(", ") + form.name;
    if (s.packed) text += ", packed";
    if (s.isPointer) text += ", behind a pointer";
    return text;
}

// Gives each form from kForms that suits the type and that lacks does not exclude, first in place
// and then behind a pointer. Forms that could not hold every value of the type are passed over.
std::vector<Type> every_form(const Type& type, KindTest lacks) {
    const TypeSpec& spec = type.spec();
    // An open size counts as variable, and so does a missing one.
    const bool fixedSize = spec.size && !spec.size->open && spec.size->lower == spec.size->upper;
    // Without a range the type may be negative. A range from 0 to 7 passes, one from -1 to 7 does
    // not.
    const bool neverNegative = spec.range && static_cast<int64_t>(spec.range->lower) >= 0;
    std::vector<Type> forms;
    for (const Form& form : kForms) {
        const auto kind = static_cast<Kind>(form.kind);
        if (!suits(spec, kind) || (lacks && lacks(kind))) continue;
        if ((form.store == Store::Fixed || kind == Kind::BitsInInteger) && !fixedSize) continue;
        // Only unsigned integers are held back; the unsigned form of an enumeration is offered
        // regardless of its numbers.
        if (form.store == Store::Unsigned && kind == Kind::UnsignedInteger && !neverNegative) continue;
        forms.push_back(type.stored(form.store));
    }
    if (forms.empty()) forms.push_back(type);  // a structure has one form
    if (spec.kind == Kind::OpenType) forms.push_back(type.packed());
    // The count is taken before the loop because the vector grows inside it; testing against
    // size() would never end. Three forms become six.
    for (size_t i = 0, inPlace = forms.size(); i < inPlace; ++i) forms.push_back(forms[i].pointer());
    return forms;
}

// ---- types

Type integer(Store store) {
    return simple(Kind::Integer, 2, store);
}

Type integer(std::vector<NamedNumber> names) {
    TypeSpec spec = integer().spec();
    spec.names = std::move(names);
    return Type(std::move(spec));
}

Type enumerated(std::vector<NamedNumber> root, std::vector<NamedNumber> additions) {
    TypeSpec spec = simple(Kind::Enumerated, 10).spec();
    spec.names = std::move(root);
    // Additions make the enumeration extensible. One that has an extension marker but no additions
    // yet needs extensible().
    spec.isExtensible = !additions.empty();
    spec.additionNames = std::move(additions);
    return Type(std::move(spec));
}

Type boolean() {
    return simple(Kind::Boolean, 1);
}
Type null() {
    return simple(Kind::Null, 5);
}
Type real(Store store) {
    // The width of 8 octets is set whichever Store is chosen; a later width() overrides it.
    return simple(Kind::Real, 9, store).width(8);
}
Type bits(Store store) {
    return simple(Kind::BitsPointer, 3, store);
}

Type bits(std::vector<NamedNumber> names) {
    TypeSpec spec = bits().spec();
    spec.names = std::move(names);
    return Type(std::move(spec));
}

Type octets(Store store) {
    return simple(Kind::OctetsPointer, 4, store);
}
Type chars(unsigned universalTag, Store store) {
    // The tag also limits the Store: with tag 30, Store::Wide16 is found, while Store::Pointer
    // throws.
    return simple(Kind::CharsPointer, universalTag, store);
}
Type oid(Store store) {
    return simple(Kind::OidEncoded, 6, store);
}
Type relative_oid(Store store) {
    return simple(Kind::RelativeOidEncoded, 13, store);
}
Type utc_time(Store store) {
    return simple(Kind::UtcTime, 23, store);
}
Type generalized_time(Store store) {
    return simple(Kind::GeneralizedTime, 24, store);
}

Type iso_time(unsigned universalTag, unsigned timeKind, Store store) {
    TypeSpec spec = simple(Kind::Time, universalTag, store).spec();
    // The kind of time is kept in countBits, the same field that count() adds bits to.
    spec.countBits = timeKind;
    return Type(std::move(spec));
}

Type sequence(std::string name, std::vector<Member> components) {
    return structured(Kind::Sequence, 16, std::move(name), std::move(components));
}
Type set(std::string name, std::vector<Member> components) {
    return structured(Kind::Set, 17, std::move(name), std::move(components));
}
Type choice(std::string name, std::vector<Member> alternatives) {
    // The 0 means no universal tag, so implicit() on a CHOICE adds a tag where it would otherwise
    // replace one.
    return structured(Kind::Choice, 0, std::move(name), std::move(alternatives));
}
Type embedded_pdv(std::vector<Member> components) {
    // With an empty name the type is not entered among the named ones, so no ref() can lead to it.
    return structured(Kind::EmbeddedPdv, 11, "", std::move(components));
}
Type character_string(std::vector<Member> components) {
    return structured(Kind::CharacterString, 29, "", std::move(components));
}
Type sequence_of(const Type& element, Store store) {
    return list(Kind::SequenceOfPointer, 16, element, store);
}
Type set_of(const Type& element, Store store) {
    return list(Kind::SetOfPointer, 17, element, store);
}

Type any(Store store) {
    return simple(Kind::Any, 0, store);
}

// Bypasses stored(), as kForms has no row for this kind; every_form() adds the packed variant
// itself.
Type open_type() {
    TypeSpec spec;
    spec.kind = Kind::OpenType;
    return Type(std::move(spec));
}

// Has no tags of its own; TypeSet::tags_of() takes them from the contents, which must therefore be
// the first inner type.
Type fixed_open_type(const Type& contents, Kind kind) {
    TypeSpec spec;
    spec.kind = kind;
    spec.inner = {contents};
    return Type(std::move(spec));
}

Type containing(const Type& contents, uint64_t encodingRules, const Type& string) {
    TypeSpec spec;
    spec.kind = Kind::Contained;
    // On the outside the type looks like its string, so it takes over that type's tags.
    spec.tags = string.spec().tags;
    spec.width = 0;
    // The order matters: TypeSet::visit() treats the last inner type as the contents and gives it
    // a PDU number.
    spec.inner = {string, contents};
    spec.encodingRules = encodingRules;
    return Type(std::move(spec));
}

// Carries little but the name until TypeSet resolves it. The named type has to be reached earlier
// in the walk from the PDUs, for example as the type around the reference.
Type ref(std::string name) {
    TypeSpec spec;
    spec.reference = std::move(name);
    return Type(std::move(spec));
}

Type object_class(std::vector<Member> fields) {
    // The fields are kept as components, so TypeSet visits their types like those of a SEQUENCE.
    // The class itself has neither tag nor name.
    return structured(Kind::InfoObject, 0, "", std::move(fields));
}

Type type_field() {
    TypeSpec spec;
    spec.kind = Kind::TypeField;
    return Type(std::move(spec));
}

}  // namespace qorvun::test
