// What an application can ask of its control table.
#include "core/world.h"
#include "model/value.h"

using namespace qorvun;

void* zeqGetDefaultValue(ZeqGlobal* record, int field) {
    const World* world = world_of(record);
    if (!world || field < 0) return nullptr;
    const FieldRecord& component = world->schema.field(static_cast<unsigned>(field));
    if (!has_default(component) || component.type >= world->schema.table->typeCount) return nullptr;
    return default_of(world->schema, component).place;
}

NameRecord* zeqGetPDUName(ZeqGlobal* record, int type) {
    const World* world = world_of(record);
    if (!world || type < 0 || type >= world->schema.table->typeCount) return nullptr;
    return const_cast<NameRecord*>(world->schema.table->types[type].name);
}

int zeqGetExtensionAddition(ZeqGlobal*, void* value, int, DataBuffer* output) {
    return value && output ? ZEQ_NOT_SUPPORTED : ZEQ_BAD_ARGUMENT;
}
