// What generated code calls when it was built for XER or CXER.
#include "api/link_real.h"
#include "codec/handlers.h"
#include "core/process_wide.h"
#include "core/start_up.h"
#include "qorvun/xer.h"

using namespace qorvun;

void zeqLinkDXer(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                 XerDecodeHandler* const* handlers) {
    World& world = *world_to_link(record);
    world.linked(Coder::Xer).decode = zeqXerDecode;
    set_process_wide(zeqPrintXerValueFp, zeqPrintXerValue);
    assign_handlers(world.handlers.xerDecodeHandlers, count, kinds, handlers);
}

void zeqLinkEXer(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                 XerEncodeHandler* const* handlers) {
    World& world = *world_to_link(record);
    world.linked(Coder::Xer).encode = zeqXerEncode;
    set_process_wide(zeqPrintXerValueFp, zeqPrintXerValue);
    assign_handlers(world.handlers.xerEncodeHandlers, count, kinds, handlers);
}

void zeqLinkXerReal(ZeqGlobal* record) {
    link_real_texts(*world_to_link(record));
}
