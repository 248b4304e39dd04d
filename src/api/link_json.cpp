// What generated code calls when it was built for JSON.
#include "codec/handlers.h"
#include "core/process_wide.h"
#include "core/start_up.h"
#include "qorvun/json.h"
#include "qorvun/variables.h"

using namespace qorvun;

namespace {

void link_trace_printer() {
    set_process_wide(zeqPrintJsonValueFp, reinterpret_cast<decltype(zeqPrintJsonValueFp)>(zeqPrintJsonValue));
}

}  // namespace

void zeqLinkDJson(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                  JsonDecodeHandler* const* handlers) {
    World& world = *world_to_link(record);
    world.linked(Coder::Json).decode = zeqJsonDecode;
    link_trace_printer();
    assign_handlers(world.handlers.jsonDecodeHandlers, count, kinds, handlers);
}

void zeqLinkEJson(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                  JsonEncodeHandler* const* handlers) {
    World& world = *world_to_link(record);
    world.linked(Coder::Json).encode = zeqJsonEncode;
    link_trace_printer();
    world.jsonIndent = 2;
    assign_handlers(world.handlers.jsonEncodeHandlers, count, kinds, handlers);
}

void zeqLinkJsonTable(ZeqGlobal* record, JsonInfoTable* table) {
    world_to_link(record)->jsonTypeInfo = table;
}
