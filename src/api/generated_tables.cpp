// What the init routine of generated code hands over for the world to keep.
#include "core/start_up.h"
#include "qorvun/link.h"

using namespace qorvun;

namespace {

// The world's own linkedRules word, seen as octets. Its address also serves as the mark that no
// bitmap has been handed over yet.
const uint8_t* built_in_rules(const World& world) {
    return reinterpret_cast<const uint8_t*>(&world.linkedRules);
}

}  // namespace

void zeqSetExtParms(ZeqGlobal* record, ExtParmsBlock* block) {
    World* world = world_to_link(record);
    if (!world || !block) return;
    // Only the low 12 bits are kept: 0x1234 is stored as 0x234.
    world->compilerVersion = block->compilerVersion & 0xFFF;
    world->schema.extParms = block->words;
}

// The world keeps the pointer, so the table must live as long as the world uses it.
void zeqLinkPropertySettingsConstraint(ZeqGlobal* record, const TimePropertyTable* table) {
    if (World* world = world_to_link(record)) world->schema.timeProperties = table;
}

void zeqInitUserFunctions(ZeqGlobal* record, UserFunctionTable* table) {
    if (World* world = world_to_link(record)) world->userFunctions = table;
}
// Both functions fill the same slot, so the later call of either replaces the table of the earlier
// one.
void zeqInitPrintFunctions(ZeqGlobal* record, UserFunctionTable* table) {
    zeqInitUserFunctions(record, table);
}

// The first bitmap stays.
void zeqPrivateSetMoreFlags(ZeqGlobal* record, int bound, const uint8_t* bitmap) {
    World* world = world_of(record);
    // Once the map points elsewhere, further calls change nothing and report nothing.
    if (!world || world->linkedRulesMap != built_in_rules(*world)) return;
    world->linkedRulesCount = bound;
    world->linkedRulesMap = bitmap;
}

// Either result may be left out with null. Without a world neither is written, so callers should
// set them beforehand.
void zeqPrivateGetMoreFlags(ZeqGlobal* record, int* bound, uint8_t** bitmap) {
    const World* world = world_of(record);
    if (!world) return;
    if (bound) *bound = world->linkedRulesCount;
    if (bitmap) *bitmap = const_cast<uint8_t*>(world->linkedRulesMap);
}
