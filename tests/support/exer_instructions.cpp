/*
 * Builds variants of a test's type that carry encoding instructions. Each method copies the type's
 * spec, adds flag bits or fills in instruction fields in the copy, and returns a new type, so the
 * receiver stays as it was and calls can be chained. Flags add up along a chain, while a field
 * that is set twice keeps the later value.
 */
#include "qorvun/exer.h"
#include "support/types.h"

namespace qorvun::test {

namespace {

// The flags are merged with those already there, so no call here can take one away. The change
// runs on the copy, after the flags, and could still alter them.
template <class Change>
Type instructed(const Type& type, uint32_t flags, uint32_t flags2, Change change) {
    TypeSpec spec = type.spec();
    spec.exer.flags |= flags;
    spec.exer.flags2 |= flags2;
    change(spec.exer);
    return Type(std::move(spec));
}

}  // namespace

Type Type::exer_flags(uint32_t flags, uint32_t flags2) const {
    return instructed(*this, flags, flags2, [](Instructions&) {});
}

Type Type::attribute() const {
    return exer_flags(ZEQ_EXER_ATTRIBUTE);
}
Type Type::base64() const {
    return exer_flags(ZEQ_EXER_BASE64);
}
Type Type::decimal() const {
    return exer_flags(ZEQ_EXER_DECIMAL);
}
Type Type::embed_values() const {
    return exer_flags(ZEQ_EXER_EMBED_VALUES);
}
Type Type::list() const {
    return exer_flags(ZEQ_EXER_LIST);
}
Type Type::modified() const {
    return exer_flags(ZEQ_EXER_MODIFIED_ENCODINGS);
}
Type Type::untagged() const {
    return exer_flags(ZEQ_EXER_UNTAGGED);
}
Type Type::use_nil() const {
    return exer_flags(ZEQ_EXER_USE_NIL);
}
Type Type::use_number() const {
    return exer_flags(ZEQ_EXER_USE_NUMBER);
}
Type Type::use_order() const {
    return exer_flags(ZEQ_EXER_USE_ORDER);
}
Type Type::use_type() const {
    return exer_flags(ZEQ_EXER_USE_TYPE);
}
Type Type::use_union() const {
    return exer_flags(ZEQ_EXER_USE_UNION);
}
Type Type::replace_whitespace() const {
    return exer_flags(ZEQ_EXER_WHITESPACE_REPLACE);
}
Type Type::collapse_whitespace() const {
    return exer_flags(ZEQ_EXER_WHITESPACE_COLLAPSE);
}
Type Type::identified_by_type() const {
    return exer_flags(0, ZEQ_EXER_IDENTIFIED_BY_TYPE);
}

Type Type::name_as(std::string name) const {
    // The flag marks the new name; the identifier in the spec is left alone.
    return instructed(*this, 0, ZEQ_EXER_RENAMED, [&](Instructions& i) { i.name = name; });
}

Type Type::in_namespace(std::string uri, std::string prefix) const {
    // No flag is set: the URI alone carries the instruction, and an empty one means no namespace.
    return instructed(*this, 0, 0, [&](Instructions& i) {
        i.uri = uri;
        i.prefix = prefix;
    });
}

Type Type::default_for_empty(std::string value) const {
    // The field is optional, so an empty string given here still differs from no value at all.
    return instructed(*this, 0, 0, [&](Instructions& i) { i.emptyValue = value; });
}

Type Type::text(std::vector<std::pair<std::string, std::string>> texts) const {
    return instructed(*this, 0, ZEQ_EXER_TEXT, [&](Instructions& i) { i.texts = texts; });
}

Type Type::any_element(Wildcard wildcard) const {
    // Shares its one wildcard field with any_attributes; if a chain calls both, both flags stay
    // but the later wildcard replaces the earlier.
    return instructed(*this, ZEQ_EXER_ANY_ELEMENT, 0, [&](Instructions& i) { i.wildcard = wildcard; });
}

Type Type::any_attributes(Wildcard wildcard) const {
    return instructed(*this, ZEQ_EXER_ANY_ATTRIBUTES, 0, [&](Instructions& i) { i.wildcard = wildcard; });
}

Type Type::remarks(Remarks remarks) const {
    return instructed(*this, 0, 0, [&](Instructions& i) { i.remarks = remarks; });
}

Type Type::alternative_order(std::vector<uint16_t> order) const {
    return instructed(*this, 0, ZEQ_EXER_ALTERNATIVE_ORDER,
                      [&](Instructions& i) { i.alternativeOrder = order; });
}

Type Type::typed_alternatives(std::vector<uint16_t> alternatives) const {
    // An empty list is kept as a list, distinct from never having called this.
    return instructed(*this, 0, 0, [&](Instructions& i) { i.typedAlternatives = alternatives; });
}

Type qname(const Type& string) {
    // Both components have the type that is passed in, with whatever instructions it has; only the
    // URI may be absent.
    return sequence("", {{"uri", string, optional}, {"name", string}}).exer_flags(ZEQ_EXER_USE_QNAME);
}

}  // namespace qorvun::test
