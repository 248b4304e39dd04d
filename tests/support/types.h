// ASN.1 types as a test states them. A Type is a small value: each function below returns a changed copy.
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "model/kinds.h"
#include "qorvun/records.h"
#include "support/exer_instructions.h"

namespace qorvun::test {

// The forms in which generated code keeps a value. Not every type has every form; types.cpp has the list.
enum class Store : uint8_t {
    Native,    // a C number; a BIT STRING in an integer; a time as a record
    Unsigned,  // an unsigned C number
    Huge,      // an INTEGER of any size
    Text,      // a REAL as decimal text
    Mixed,     // a REAL as a number or as text
    Fixed,     // as many bits, octets or characters as the size says
    Inline,
    Pointer,
    Terminated,  // text that ends with NUL
    Wide16,      // characters of two octets
    Wide32,
    Linked,  // lists; of strings: segments behind pointers
    DoublyLinked,
    Listed,        // a doubly linked list with a header
    LinkedInline,  // segments whose contents lie in the node
    DoublyLinkedInline,
    LinkedTerminated,
    DoublyLinkedTerminated,
    Encoded,  // an OBJECT IDENTIFIER as contents octets
    EncodedInline,
};

enum class TagClass : uint16_t { Universal = 0, Application = 0x4000, Context = 0x8000, Private = 0xC000 };

class Constraint;  // support/constraint.h
struct TypeSpec;
struct ObjectSet;

// The object of a set whose `key` field equals a component says in its `type` field what an open type holds.
struct Relation {
    std::shared_ptr<const ObjectSet> set;
    std::string type;
    std::string key;
    std::string component;
};

class Type {
public:
    explicit Type(TypeSpec spec);

    Type named(std::string name) const;  // flags of a name record may stand before the text
    Type tagged(unsigned number, TagClass tagClass = TagClass::Context) const;  // EXPLICIT
    Type implicit(unsigned number, TagClass tagClass = TagClass::Context) const;
    Type automatic_tags() const;   // IMPLICIT tags 0, 1, ... for the components
    Type in_stated_order() const;  // of a SET, whose table has the order of the tags otherwise

    // Constraints, for the encoding rules and for the constraint checker.
    Type range(int64_t lower, int64_t upper) const;
    Type at_least(int64_t lower) const;
    Type size(uint64_t lower, uint64_t upper) const;
    Type size(uint64_t exactly) const { return size(exactly, exactly); }
    Type size_at_least(uint64_t lower) const;
    Type alphabet(std::string characters) const;
    Type where(const Constraint& constraint) const;  // any other one
    Type extensible() const;
    Type extensible_at(unsigned component) const;  // unknown additions come before this one, counted from 1

    // How a value is stored.
    Type stored(Store store) const;
    Type pointer() const;                   // behind a pointer
    Type width(unsigned octets) const;      // of the number, length, count, selector or presence bits
    Type capacity(uint64_t units) const;    // room in place, when no size gives it
    Type flags(unsigned typeFlags) const;   // further flags of the type's record
    Type count(uint64_t bits) const;        // what an encoding rule finds in the record's count
    Type element_named(std::string) const;  // the identifier of a SEQUENCE OF's element

    // TIME: the forms of the date and the time inside of a date-time or an interval; digits of the fraction.
    Type time_parts(unsigned dateKind, unsigned timeKind) const;
    Type fraction(unsigned digits) const;

    // XER encoding instructions, for a table that is linked with Exer{} (support/exer_table.h).
    Type any_attributes(Wildcard wildcard = {}) const;
    Type any_element(Wildcard wildcard = {}) const;
    Type attribute() const;
    Type base64() const;
    Type collapse_whitespace() const;
    Type decimal() const;
    Type default_for_empty(std::string value) const;  // of a SEQUENCE: its content, or one embedded text
    Type embed_values() const;
    Type in_namespace(std::string uri, std::string prefix) const;
    Type list() const;
    Type modified() const;  // MODIFIED-ENCODINGS
    Type name_as(std::string name) const;
    Type remarks(Remarks remarks) const;
    Type replace_whitespace() const;
    Type text(std::vector<std::pair<std::string, std::string>> texts = {}) const;  // {{"red", "RED"}}
    Type untagged() const;
    Type use_nil() const;
    Type use_number() const;
    Type use_order() const;
    Type use_type() const;
    Type use_union() const;
    // What a compiler may decide about a CHOICE; alternatives count from 0.
    Type identified_by_type() const;  // of an alternative of a union
    Type alternative_order(std::vector<uint16_t> order) const;
    Type typed_alternatives(std::vector<uint16_t> alternatives) const;
    Type exer_flags(uint32_t flags, uint32_t flags2 = 0) const;  // further ones

    // Open types.
    Type holding(const Type& type) const;       // the contents are always this PDU
    Type selected_by(Relation relation) const;  // another component selects the contents
    Type packed() const;                        // the short layout of its record

    const TypeSpec& spec() const { return *spec_; }
    // For failure output: "OCTET STRING, Inline, behind a pointer".
    std::string form() const;

private:
    template <class Change>
    Type with(Change change) const;

    std::shared_ptr<const TypeSpec> spec_;
};

// ---- components

struct Property {
    uint8_t flags = 0;
    int group = 0;
    std::string defaultText = {};
};

inline const Property optional{.flags = 0x01};
inline const Property addition{.flags = 0x08};  // behind the extension marker
inline const Property obsolete{.flags = 0x04};  // no longer in this version of the type
inline const Property unique{.flags = 0x40};    // of an information object class
inline const Property many{.flags = 0x80};      // of such a class: a field that holds a set of objects
inline Property default_(std::string valueText) {
    return {.flags = 0x05, .defaultText = std::move(valueText)};
}
// Members of an addition group, [[ ... ]], have the same number.
inline Property in_group(int number) {
    return {.flags = 0x80, .group = number};
}

// A component, an alternative or a field of a class: {"a", integer(), optional}.
struct Member {
    template <std::same_as<Property>... Properties>
    Member(std::string componentName, Type componentType, const Properties&... properties)
        : name(std::move(componentName)), type(std::move(componentType)) {
        (add(properties), ...);
    }
    void add(const Property& property) {
        flags |= property.flags;
        if (property.group) group = property.group;
        if (!property.defaultText.empty()) defaultText = property.defaultText;
    }

    std::string name;
    Type type;
    uint8_t flags = 0;
    int group = 0;
    std::string defaultText;
};

struct NamedNumber {
    std::string name;
    int64_t value;
};

// ---- types

Type integer(Store store = Store::Native);
inline Type integer(int64_t lower, int64_t upper) {
    return integer().range(lower, upper);
}
Type integer(std::vector<NamedNumber> names);
Type enumerated(std::vector<NamedNumber> root, std::vector<NamedNumber> additions = {});
Type boolean();
Type null();
Type real(Store store = Store::Native);  // a double; with width(4) a float
Type bits(Store store = Store::Pointer);
Type bits(std::vector<NamedNumber> names);
Type octets(Store store = Store::Pointer);

Type chars(unsigned universalTag, Store store = Store::Pointer);
inline Type utf8(Store store = Store::Pointer) {
    return chars(12, store);
}
inline Type numeric(Store store = Store::Pointer) {
    return chars(18, store);
}
inline Type printable(Store store = Store::Pointer) {
    return chars(19, store);
}
inline Type ia5(Store store = Store::Pointer) {
    return chars(22, store);
}
inline Type visible(Store store = Store::Pointer) {
    return chars(26, store);
}
inline Type bmp() {
    return chars(30, Store::Wide16);
}
inline Type universal() {
    return chars(28, Store::Wide32);
}

Type oid(Store store = Store::Encoded);
Type relative_oid(Store store = Store::Encoded);
Type utc_time(Store store = Store::Native);
Type generalized_time(Store store = Store::Native);
// TIME and its kin by universal tag: 14 TIME, 31 DATE, 32 TIME-OF-DAY, 33 DATE-TIME, 34 DURATION. `timeKind`
// numbers the form for the packed rules.
Type iso_time(unsigned universalTag, unsigned timeKind = 0, Store store = Store::Terminated);

Type sequence(std::string name, std::vector<Member> components);
Type set(std::string name, std::vector<Member> components);
Type choice(std::string name, std::vector<Member> alternatives);
Type sequence_of(const Type& element, Store store = Store::Pointer);
Type set_of(const Type& element, Store store = Store::Pointer);
Type embedded_pdv(std::vector<Member> components);
Type character_string(std::vector<Member> components);

Type qname(const Type& string = utf8());  // {uri OPTIONAL, name} with USE-QNAME

Type any(Store store = Store::Pointer);
Type open_type();
// Holds an encoding of this one type until somebody wants it decoded. Its tag list ends with the tags that
// the encoding brings; an implicit tag replaces the first of those.
Type fixed_open_type(const Type& contents, Kind kind = Kind::OpenTypeFixed);
// An OCTET STRING or BIT STRING that holds the encoding of another value, and that value beside it.
Type containing(const Type& contents, uint64_t encodingRules = ~uint64_t{0}, const Type& string = octets());

// The type of that name, for types that contain themselves: {"next", ref("Node").pointer(), optional}.
Type ref(std::string name);

// The same type in every form that can hold its values, in place and behind a pointer; but not in
// those that an encoding rule lacks.
using KindTest = bool (*)(Kind);
std::vector<Type> every_form(const Type& type, KindTest lacks = nullptr);
// Strings and ANY in linked segments, and ANY in place: most rules have no handler for them.
inline bool is_segmented(Kind kind) {
    return traits_of(kind).segment != Kind::Skipped || kind == Kind::AnyInline;
}

// ---- information objects

Type object_class(std::vector<Member> fields);
Type type_field();  // names a PDU

struct ObjectSet {
    Type objectClass;
    std::vector<std::string> objects;  // values of the class: "{code 1, type Rec}"
    bool extensible = false;
};
inline std::shared_ptr<const ObjectSet> object_set(Type objectClass, std::vector<std::string> objects,
                                                   bool extensible = false) {
    return std::make_shared<ObjectSet>(ObjectSet{std::move(objectClass), std::move(objects), extensible});
}

// ---- what the control table is made from

struct Bounds {
    uint64_t lower = 0;
    uint64_t upper = 0;
    bool open = false;  // no upper bound
};

struct CharacterRange {
    uint32_t first;
    uint32_t last;
};

struct TypeSpec {
    Kind kind = Kind::Skipped;
    Store store = Store::Native;
    std::string name;
    std::vector<uint16_t> tags;                          // outermost first
    std::optional<uint16_t> implicitTag = std::nullopt;  // of a reference
    unsigned universalTag = 0;
    unsigned width = 4;
    unsigned typeFlags = 0;  // as the type's record has them; the table adds what follows from the rest
    uint64_t capacity = 0;
    std::optional<Bounds> statedRange;
    std::optional<Bounds> statedSize;
    std::string statedAlphabet;
    std::vector<std::shared_ptr<const Constraint>> constraints;
    // What the packed rules see of all these.
    std::optional<Bounds> range;
    std::optional<Bounds> size;
    std::string alphabet;
    uint32_t alphabetBase = 0;
    std::vector<CharacterRange> wideAlphabet;
    std::vector<NamedNumber> names;
    std::vector<NamedNumber> additionNames;
    std::vector<Member> components;
    std::vector<Type> inner;  // the element, or the contained type
    std::string elementName;
    uint64_t encodingRules = ~uint64_t{0};
    uint64_t countBits = 0;
    uint16_t timeParts = 0;
    unsigned fractionDigits = 0;
    bool packed = false;
    bool inStatedOrder = false;
    bool replacesTag = false;
    std::optional<Relation> relation;
    bool isPointer = false;
    bool isExtensible = false;
    unsigned extensionStart = 0;
    Instructions exer;
    std::string reference;  // stands for the type of that name
};

}  // namespace qorvun::test
