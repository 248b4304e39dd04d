// Stored values, read without regard to their storage form.
//
// A value is a type and an address. The views below follow pointers, length fields and lists, so that whoever
// walks a value sees strings, elements, components and arcs only. They allocate nothing and never fail: what
// cannot be read (a selector out of range, a NULL list) is absent.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "model/fields.h"
#include "model/type.h"

namespace qorvun {

inline std::string_view as_text(std::span<const uint8_t> octets) {
    return {reinterpret_cast<const char*>(octets.data()), octets.size()};
}
inline std::span<const uint8_t> as_octets(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

struct ValueRef {
    TypeRef type;
    uint8_t* place = nullptr;
    bool inParent = false;  // lies in its parent's record, so its room is what generated code reserved

    // What lies behind the pointer, for types that are held so; NULL stays NULL.
    ValueRef follow() const {
        return behind_pointer(type.record()) ? ValueRef{type, load<uint8_t*>(place), false} : *this;
    }

    uint64_t count_field() const { return zeq_get_uint(place, type->fieldWidth); }
    uint8_t* data() const { return place + type->dataOffset; }
    uint8_t* data_pointer() const { return load<uint8_t*>(data()); }
};

// ---- strings --------------------------------------------------------------------------------------------

// The octets that so many characters of `unit` octets take; unit 0: bits.
constexpr uint64_t octet_count_of(uint64_t count, unsigned unit) {
    return unit ? count * unit : count / 8 + (count % 8 != 0);
}

// One run of octets, characters or bits.
class StringView {
public:
    StringView(const uint8_t* octets, uint64_t count, uint8_t unit)
        : octets_(octets), count(count), unit(unit) {}

    // Bits held in a native integer, brought into the order of a bit string.
    static StringView in_integer(uint64_t bits, unsigned width, uint64_t count) {
        StringView view(nullptr, count, 0);
        view.inInteger_ = true;
        view.bits_ = __builtin_bswap64(bits << (64 - 8 * width));
        return view;
    }

    const uint8_t* octets() const { return inInteger_ ? reinterpret_cast<const uint8_t*>(&bits_) : octets_; }
    uint64_t octet_count() const { return octet_count_of(count, unit); }

private:
    const uint8_t* octets_;
    uint64_t bits_ = 0;
    bool inInteger_ = false;

public:
    uint64_t count;  // of units
    uint8_t unit;    // octets of one character; 0: bits
};

// Of all forms but the most common ones.
StringView string_of_other_form(const ValueRef& value);

// The contents of a string in one piece: every form but the segmented ones.
inline StringView string_of(const ValueRef& value) {
    const KindTraits& traits = value.type.traits();
    if (traits.storage == Storage::Pointer) return {value.data_pointer(), value.count_field(), traits.unit};
    if (traits.storage == Storage::Terminated && !value.inParent)
        return {value.place, strlen(reinterpret_cast<const char*>(value.place)), 1};
    return string_of_other_form(value);
}

// Octets that the link words of a list node take.
inline unsigned link_size(const TypeRef& type) {
    switch (type.traits().storage) {
        case Storage::Linked:
            return static_cast<unsigned>(type->valueSize);
        case Storage::DoublyLinked:
            return static_cast<unsigned>(2 * type->valueSize);
        case Storage::Listed:
            return static_cast<unsigned>(2 * type.schema().list_link_width());
        default:
            return 0;
    }
}

// A segmented string: for (StringView segment : Segments(value)).
class Segments {
public:
    explicit Segments(const ValueRef& value)
        : type_(value.type), linkSize_(link_size(value.type)), first_(load<const uint8_t*>(value.place)) {}

    class Iterator {
    public:
        Iterator(const Segments& list, const uint8_t* node) : list_(list), node_(node) {}
        StringView operator*() const { return list_.segment(node_); }
        Iterator& operator++() {
            node_ = load<const uint8_t*>(node_);
            return *this;
        }
        bool operator!=(const Iterator& other) const { return node_ != other.node_; }

    private:
        const Segments& list_;
        const uint8_t* node_;
    };

    Iterator begin() const { return {*this, first_}; }
    Iterator end() const { return {*this, nullptr}; }

    // What one node holds.
    StringView segment(const uint8_t* node) const;

private:
    TypeRef type_;
    unsigned linkSize_;
    const uint8_t* first_;
};

// How many bits, octets, characters, arcs or elements a value may hold; kNone: any number. In its parent's
// record a value never exceeds its place, whatever the flags say. Elsewhere the type's bound limits it only
// while the call checks constraints.
uint64_t size_limit_of_any_form(const ValueRef& value, bool checking);
inline uint64_t size_limit(const ValueRef& value, bool checking) {
    const Storage storage = value.type.traits().storage;
    const bool hasRoomOfItsOwn =
        storage == Storage::Pointer || (storage == Storage::Terminated && !value.inParent);
    if (hasRoomOfItsOwn && !(checking && bounded(value.type.record()))) return kNone;
    return size_limit_of_any_form(value, checking);
}

// The size of a UTF8String is that of its characters (X.680 51.5), so size_limit() tells only what has room
// in place. This many characters there may be while the call checks constraints.
uint64_t utf8_limit(const TypeRecord& type);

// ---- SET OF and SEQUENCE OF -----------------------------------------------------------------------------

class Elements {
public:
    explicit Elements(const ValueRef& list);

    TypeRef type() const { return type_; }
    uint64_t count() const;  // walks a linked list

    // Arrays lie in one piece: element i is at array() + i * stride().
    bool in_array() const { return stride_ != 0; }
    uint8_t* array() const { return first_; }
    uint64_t stride() const { return stride_; }
    ValueRef operator[](uint64_t i) const { return at(first_ + i * stride_); }

    class Iterator {
    public:
        Iterator(const Elements& list, uint8_t* node, uint64_t left)
            : list_(list), node_(node), left_(left) {}
        ValueRef operator*() const { return list_.at(node_ + list_.elementOffset_); }
        Iterator& operator++() {
            node_ = list_.stride_ ? node_ + list_.stride_ : load<uint8_t*>(node_);
            if (list_.stride_ ? --left_ == 0 : !node_) node_ = nullptr;
            return *this;
        }
        bool operator!=(const Iterator& other) const { return node_ != other.node_; }

    private:
        const Elements& list_;
        uint8_t* node_;
        uint64_t left_;
    };

    Iterator begin() const { return {*this, stride_ && !arrayCount_ ? nullptr : first_, arrayCount_}; }
    Iterator end() const { return {*this, nullptr, 0}; }

    // The places of all elements, first to last, for those who need them last to first. `places` has room for
    // count().
    void places(uint8_t** places) const {
        for (const ValueRef element : *this) *places++ = element.place;
    }

private:
    ValueRef at(uint8_t* place) const { return {type_, place, true}; }

    TypeRef type_;
    uint8_t* first_ = nullptr;
    uint64_t stride_ = 0;  // 0: a linked list
    uint64_t arrayCount_ = 0;
    unsigned elementOffset_ = 0;
};

// ---- SET, SEQUENCE and CHOICE ---------------------------------------------------------------------------

inline bool is_present(const FieldRecord& field, const uint8_t* parent, unsigned mapWidth) {
    if (!can_be_absent(field)) return true;
    if (field.presence < 0) return load<const void*>(parent + field.offset) != nullptr;
    return zeq_check_bit(parent, static_cast<unsigned>(field.presence), mapWidth);
}

// A component without a presence bit needs no mark.
inline void mark_present(const FieldRecord& field, uint8_t* parent, unsigned mapWidth) {
    if (can_be_absent(field) && field.presence >= 0)
        zeq_set_bit(parent, static_cast<unsigned>(field.presence), mapWidth);
}

struct Component {
    const FieldRecord* field;
    unsigned number;  // from 1, as messages count
    ValueRef value;   // where the component lies, present or not
    bool present;
};

// The components of this version of a type, in order; removed ones do not appear.
class Components {
public:
    explicit Components(const ValueRef& value) : value_(value), fields_(value.type.fields()) {}

    class Iterator {
    public:
        Iterator(const Components& all, int64_t i, int step) : all_(all), i_(i), step_(step) {
            skip_removed();
        }
        Component operator*() const { return all_.at(static_cast<unsigned>(i_)); }
        Iterator& operator++() {
            i_ += step_;
            skip_removed();
            return *this;
        }
        bool operator!=(const Iterator& other) const { return i_ != other.i_; }

    private:
        void skip_removed() {
            while (i_ >= 0 && i_ < static_cast<int64_t>(all_.fields_.size()) &&
                   removed(all_.fields_[static_cast<size_t>(i_)]))
                i_ += step_;
        }

        const Components& all_;
        int64_t i_;
        int step_;
    };

    Iterator begin() const { return {*this, 0, 1}; }
    Iterator end() const { return {*this, static_cast<int64_t>(fields_.size()), 1}; }

    struct Backwards;
    Backwards backwards() const;

private:
    Component at(unsigned i) const {
        const FieldRecord& field = fields_[i];
        const TypeRef type = value_.type.schema().type(field.type);
        return {&field,
                i + 1,
                {type, value_.place + field.offset, true},
                is_present(field, value_.place, value_.type->fieldWidth)};
    }

    ValueRef value_;
    std::span<const FieldRecord> fields_;
};

struct Components::Backwards {
    Components all;
    Iterator begin() const { return {all, static_cast<int64_t>(all.fields_.size()) - 1, -1}; }
    Iterator end() const { return {all, -1, -1}; }
};
inline Components::Backwards Components::backwards() const {
    return {*this};
}

// The DEFAULT of a component, as the component itself would lie in its parent.
ValueRef default_of(const Schema& schema, const FieldRecord& field);

// Whether an encoder finds a component. Decoders let an absent one that has no presence bit point to its
// DEFAULT in the control table. That makes no addition present, or it would bring its group along.
inline bool is_sent(const Schema& schema, const FieldRecord& field, const uint8_t* parent,
                    unsigned mapWidth) {
    if (!is_present(field, parent, mapWidth)) return false;
    return field.presence >= 0 || !extension_addition(field) || !has_default(field) ||
           load<const void*>(parent + field.offset) != load<const void*>(default_of(schema, field).place);
}
// A generated value, by the word that names it: where a parent would hold a pointer, that word is it.
ValueRef value_in_slot(const TypeRef& type, const void* const& slot);

// The alternative that a CHOICE holds; number 0 when the selector names none.
struct Alternative {
    unsigned number = 0;
    const FieldRecord* field = nullptr;
    ValueRef value;
};
Alternative selected(const ValueRef& choice);

// The component or alternative that keeps unknown extensions for relaying; none in most types.
const FieldRecord* find_relay_holder(const TypeRef& type);
inline const FieldRecord* relay_holder(const TypeRef& type) {
    return type.schema().relay_safe() ? find_relay_holder(type) : nullptr;
}

// Extension additions come alone or in groups, which are present or absent as a whole: the index behind the
// run that begins at `first`.
unsigned end_of_addition(std::span<const FieldRecord> fields, unsigned first);

// ---- OBJECT IDENTIFIER ----------------------------------------------------------------------------------

// The arcs of an OBJECT IDENTIFIER held as numbers: for (uint64_t arc : Arcs(value)).
class Arcs {
public:
    explicit Arcs(const ValueRef& value);
    uint64_t count() const;

    class Iterator {
    public:
        Iterator(const Arcs& arcs, const uint8_t* node, uint64_t left)
            : arcs_(arcs), node_(node), left_(left) {}
        uint64_t operator*() const { return zeq_get_uint(node_ + arcs_.arcOffset_, arcs_.width_); }
        Iterator& operator++() {
            node_ = arcs_.linked_ ? load<const uint8_t*>(node_) : node_ + arcs_.width_;
            if (!arcs_.linked_ && --left_ == 0) node_ = nullptr;
            return *this;
        }
        bool operator!=(const Iterator& other) const { return node_ != other.node_; }

    private:
        const Arcs& arcs_;
        const uint8_t* node_;
        uint64_t left_;
    };

    Iterator begin() const { return {*this, linked_ || arrayCount_ ? first_ : nullptr, arrayCount_}; }
    Iterator end() const { return {*this, nullptr, 0}; }

private:
    const uint8_t* first_;
    uint64_t arrayCount_ = 0;
    unsigned width_;
    unsigned arcOffset_ = 0;
    bool linked_;
};

// ---- open types and strings with a contents constraint ----------------------------------------------------

// Both layouts of an open type: the standard record, and the packed one that the type describes.
class OpenTypeRef {
public:
    explicit OpenTypeRef(const ValueRef& value) : place_(value.place) {
        if (const uint64_t layout = value.type->count) {
            pduWidth_ = layout & 0xFF;
            encodingOffset_ = layout >> 8 & 0xFF;
            decodedOffset_ = layout >> 16 & 0xFF;
        }
    }

    // Packed into one or two octets, the number has no sign.
    int64_t pdu_number() const { return static_cast<int32_t>(zeq_get_uint(place_, pduWidth_)); }
    uint64_t length() const { return load<uint64_t>(place_ + encodingOffset_); }
    uint8_t* encoding() const { return load<uint8_t*>(place_ + encodingOffset_ + 8); }
    uint8_t* decoded() const { return load<uint8_t*>(place_ + decodedOffset_); }

    unsigned pdu_width() const { return pduWidth_; }
    void set_pdu_number(int64_t number) { put_uint(place_, pduWidth_, static_cast<uint64_t>(number)); }
    void set_encoding(uint8_t* octets, uint64_t length) {
        store(place_ + encodingOffset_, length);
        store(place_ + encodingOffset_ + 8, octets);
    }
    void set_decoded(void* value) { store(place_ + decodedOffset_, value); }
    uint8_t** decoded_slot() const { return reinterpret_cast<uint8_t**>(place_ + decodedOffset_); }

private:
    uint8_t* place_;
    unsigned pduWidth_ = 4;
    unsigned encodingOffset_ = 8;
    unsigned decodedOffset_ = 24;
};

// A BIT STRING or OCTET STRING that holds the encoding of another value, and perhaps that value decoded.
class ContainedRef {
public:
    explicit ContainedRef(const ValueRef& value) : value_(value) {}

    ValueRef string() const { return part(0); }
    bool holds_bits() const { return string().type.family() == Family::BitString; }
    bool has_decoded() const { return value_.type->count == 2; }
    uint8_t** decoded_slot() const { return reinterpret_cast<uint8_t**>(part(1).place); }
    TypeRef decoded_type() const { return part(1).type; }
    int pdu_number() const { return value_.type->fieldWidth; }
    uint64_t rules() const { return value_.type->bound; }  // kNone: the rules in force

private:
    ValueRef part(unsigned i) const {
        const Schema& schema = value_.type.schema();
        const FieldRecord& field = schema.field(value_.type->first + i);
        return {schema.type(field.type), value_.place + field.offset, true};
    }

    ValueRef value_;
};

}  // namespace qorvun
