// What generated code calls when it was built for E-XER.
#include "api/link_real.h"
#include "codec/handlers.h"
#include "core/process_wide.h"
#include "core/start_up.h"
#include "qorvun/exer.h"
#include "qorvun/xml.h"

using namespace qorvun;

void zeqLink_EExer(ZeqGlobal* record, ExerRootInfo* root, uint16_t count, const uint32_t* kinds,
                   ExerEncodeHandler* const* handlers, uint16_t variantCount, const uint32_t* slots,
                   ExerEncodeHandler* const* variants) {
    World& world = *world_to_link(record);
    world.exerRootInfo = root;
    world.linked(Coder::Exer).encode = zeqEXEREncode;
    set_process_wide(zeqPrintEXERValueFp, zeqPrintXerValue);
    assign_handlers(world.handlers.exerEncodeHandlers, count, kinds, handlers);
    assign_handlers(world.handlers.exerEncodeVariants, variantCount, slots, variants);
}

void zeqLink_DExer(ZeqGlobal* record, ExerRootInfo* root, uint16_t count, const uint32_t* kinds,
                   ExerDecodeHandler* const* handlers, uint16_t variantCount, const uint32_t* slots,
                   ExerDecodeHandler* const* variants) {
    World& world = *world_to_link(record);
    world.exerRootInfo = root;
    world.linked(Coder::Exer).decode = zeqEXERDecode;
    set_process_wide(zeqPrintEXERValueFp, zeqPrintXerValue);
    assign_handlers(world.handlers.exerDecodeHandlers, count, kinds, handlers);
    assign_handlers(world.handlers.exerDecodeVariants, variantCount, slots, variants);
}

void zeqLink_ExerReal(ZeqGlobal* record) {
    link_real_texts(*world_to_link(record));
}
