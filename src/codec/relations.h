// Open types whose contents are selected by another component.
//
// While a value is decoded, scopes remember the components that a component relation constraint refers to. An
// open type asks which PDU its contents are: the referenced value is looked up in the information object set.
// When the component that selects comes later in the message, the open type stays encoded and waits until the
// message is complete.
//
// Decoders call in here whatever their flags are: unless open types are decoded automatically, nothing
// happens and no PDU is known.
#pragma once

#include "core/call.h"
#include "model/value.h"

namespace qorvun {

// A decoded component that a relation refers to. Of those for one field the newest counts, which comes first.
struct ReferencedField {
    ReferencedField* next;
    const FieldRecord* field;
    const Follow* place;
    size_t room;  // for so many more in front of it; then the list is made anew, without the hidden ones
};

// Open around the components of a SET, SEQUENCE or CHOICE that is being decoded.
class RelationScope {
public:
    RelationScope(World& world, const TypeRef& type)
        : world_(world), open_(numbers_scope(type.record()) && world.mode.callFlags & AUTOMATIC_ENCDEC) {
        if (open_) zeqNewScopeInfo(world, type.record());
    }
    ~RelationScope() {
        if (open_) zeqEndScopeInfo(world_);
    }
    RelationScope(const RelationScope&) = delete;
    RelationScope& operator=(const RelationScope&) = delete;

private:
    static void zeqNewScopeInfo(World& world, const TypeRecord& type);
    static void zeqEndScopeInfo(World& world);

    World& world_;
    bool open_;
};

// Decoders tell of every component and alternative that they have decoded, and where its parent holds it.
// Those that a relation refers to are noted; their place may still move.
void zeqNewReferenced(World& world, const FieldRecord& field, uint8_t* place);
inline void note_decoded(World& world, const FieldRecord& field, uint8_t* place) {
    if (referenced(field)) [[unlikely]]
        zeqNewReferenced(world, field, place);
}

// The same for a referenced one that is absent and has a DEFAULT, when its SET or SEQUENCE closes: so no
// later value of that type selects in its place.
void note_absent_referenced(World& world, const FieldRecord& field);

// The PDU that an open type holds. When that isn't known the answer is 0: the decoder keeps the encoding in
// the open type, whose place may still move. What can become known is remembered, with the path to it.
// `input`: where the encoding stands, for rules whose values may refer to it there.
int open_type_pdu(World& world, const ValueRef& openType, const uint8_t* input = nullptr);

// Stores what was decoded at once: the PDU number and the value, without an encoding.
void store_decoded(World& world, const ValueRef& openType, int pdunum, void* decoded);
// What an open type tells beside an encoding that it keeps: the PDU number of fixed contents, and the
// application's field.
inline void store_undecoded(World& world, const ValueRef& openType) {
    const bool isFixed = is_fixed_open_type(openType.type.kind());
    store_decoded(world, openType, isFixed ? openType.type->first : 0, nullptr);
}

// After the whole message, outside of nested calls: decodes the open types that waited.
void zeqDecodeRestOfOpenType(World& world);

// An XML decoder has kept markup, in this open type or without one in an ANY or a string. In a conversion to
// a binary rule that ends the call when the message is complete, unless the open type has been decoded by
// then.
void note_kept_markup(World& world, const ValueRef& openType = {});

}  // namespace qorvun
