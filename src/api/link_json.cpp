// What generated code calls when it was built for JSON.
#include "codec/handlers.h"
#include "qorvun/json.h"
#include "qorvun/variables.h"

using namespace qorvun;

namespace {

// Plans hold handlers and names, so what was worked out before is of no use any more.
World& relinked(ZeqGlobal* record) {
    World& world = *world_of(record);
    world.plans = nullptr;
    return world;
}

void link_trace_printer() {
    zeqPrintJsonValueFp = reinterpret_cast<decltype(zeqPrintJsonValueFp)>(zeqPrintJsonValue);
}

}  // namespace

void zeqLinkDJson(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                  JsonDecodeHandler* const* handlers) {
    World& world = relinked(record);
    world.linked(Coder::Json).decode = zeqJsonDecode;
    link_trace_printer();
    assign_handlers(world.handlers.jsonDecodeHandlers, count, kinds, handlers);
}

void zeqLinkEJson(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                  JsonEncodeHandler* const* handlers) {
    World& world = relinked(record);
    world.linked(Coder::Json).encode = zeqJsonEncode;
    link_trace_printer();
    world.jsonIndent = 2;
    assign_handlers(world.handlers.jsonEncodeHandlers, count, kinds, handlers);
}

void zeqLinkJsonTable(ZeqGlobal* record, JsonInfoTable* table) {
    relinked(record).jsonTypeInfo = table;
}
