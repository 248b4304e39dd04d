// Deep copies of stored values.
#pragma once

#include "core/memory/release.h"
#include "model/value.h"

namespace qorvun {

// zeqCpyValue, for a copy that will stand there.
int copy_value(ZeqGlobal* record, int pdunum, void* source, void** destination, Whereabouts whereabouts);

// For the decoder of any rule, despite the name: copies a value to where a parent will hold it. What it holds
// behind pointers becomes pieces of the value being decoded. Both lie as a parent holds them.
void exer_copy_it(World& world, const ValueRef& source, uint8_t* place);
// The same for the value of a PDU, by the address that an application has of it. The copy has memory to fit.
void* exer_copy_outermost(World& world, const TypeRef& type, const void* value);

}  // namespace qorvun
