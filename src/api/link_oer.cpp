// What generated code calls when it was built for OER or C-OER.
#include "api/link_real.h"
#include "codec/handlers.h"
#include "core/process_wide.h"
#include "core/start_up.h"
#include "qorvun/oer.h"
#include "qorvun/variables.h"

using namespace qorvun;

void zeqLinkDOer(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                 OerDecodeHandler* const* handlers) {
    constexpr auto kSkipperSlot = static_cast<uint32_t>(Kind::Skipped);
    World& world = *world_to_link(record);
    world.linked(Coder::Oer).decode = zeqOerDecode;
    set_process_wide(zeqPrintOerValueFp, zeqPrintOerValue);
    KindHandlerTable& table = world.handlers.oerDecodeHandlers;
    assign_handlers(table, count, kinds, handlers);
    for (unsigned i = 0; i < count; ++i)
        if (kinds[i] == ZEQ_OER_SKIPPER || kinds[i] == kSkipperSlot)
            table[kSkipperSlot] = reinterpret_cast<AnyHandler>(handlers[i]);
}

void zeqLinkEOer(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                 OerEncodeHandler* const* handlers) {
    World& world = *world_to_link(record);
    world.linked(Coder::Oer).encode = zeqOerEncode;
    set_process_wide(zeqPrintOerValueFp, zeqPrintOerValue);
    assign_handlers(world.handlers.oerEncodeHandlers, count, kinds, handlers);
}

void zeqLink_DOerTime(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                      OerDecodeHandler* const* handlers) {
    assign_handlers(world_to_link(record)->handlers.oerTimeDecodeHandlers, count, kinds, handlers);
}

void zeqLink_EOerTime(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                      OerEncodeHandler* const* handlers) {
    assign_handlers(world_to_link(record)->handlers.oerTimeEncodeHandlers, count, kinds, handlers);
}

void zeqLinkOerReal(ZeqGlobal* record) {
    link_real_texts(*world_to_link(record));
}
