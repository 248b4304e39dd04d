// Open types whose contents are selected by another component.
//
// While a value is decoded, scopes remember the components that a component relation constraint refers to. An
// open type asks which PDU its contents are: the referenced value is looked up in the information object set.
// When the component that selects comes later in the message, the open type stays encoded and waits until the
// message is complete.
#pragma once

#include "core/call.h"
#include "model/value.h"

namespace qorvun {

// Open around the components of a SET, SEQUENCE or CHOICE while open types are decoded automatically.
class RelationScope {
public:
    RelationScope(World& world, const TypeRef& type) : world_(world), type_(type) {
        if (world.mode.callFlags & AUTOMATIC_ENCDEC) zeqNewScopeInfo(world, type);
    }
    ~RelationScope() {
        if (world_.mode.callFlags & AUTOMATIC_ENCDEC) zeqEndScopeInfo(world_, type_);
    }
    RelationScope(const RelationScope&) = delete;
    RelationScope& operator=(const RelationScope&) = delete;

private:
    static void zeqNewScopeInfo(World& world, const TypeRef& type);
    static void zeqEndScopeInfo(World& world, const TypeRef& type);

    World& world_;
    TypeRef type_;
};

// Notes a decoded component that a relation refers to. Its place may still move: it is followed.
void zeqNewReferenced(World& world, const FieldRecord& field, const ValueRef& component);

// The PDU that an open type holds; 0 when that isn't known. What can still become known is remembered, with
// the path to it, for zeqDecodeRestOfOpenType.
int open_type_pdu(World& world, const ValueRef& openType);

// After the whole message: decodes the open types that waited.
void zeqDecodeRestOfOpenType(World& world);

}  // namespace qorvun
