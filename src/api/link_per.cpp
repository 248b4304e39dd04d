// What generated code calls when it was built for PER.
#include "api/link_real.h"
#include "codec/decode_call.h"
#include "codec/handlers.h"
#include "core/process_wide.h"
#include "core/start_up.h"
#include "qorvun/per.h"

using namespace qorvun;

namespace {

// Address and length move on to what is left behind the encoding.
int zeqPerDecodeOpenType(ZeqGlobal* record, int* pdunum, uint64_t* address, uint64_t* length, void** value,
                         uint32_t flags) {
    const DataBuffer input{*length, reinterpret_cast<void*>(*address)};
    const int code = decode_open_type(zeqPerDecode, record, pdunum, input, value, flags);
    *address += record->bytesConsumed;
    *length -= record->bytesConsumed;
    return code;
}

// The pointers only tell that REAL values are linked.
void real_is_linked(ZeqGlobal*, TypeRecord*) {}

}  // namespace

void zeqLinkPer(ZeqGlobal* record) {
    world_to_link(record)->linked(Coder::Per) = {zeqPerEncode, zeqPerDecode};
    set_process_wide(zeqPrintPerValueFp, zeqPrintPerValue);
    set_process_wide(zeqPerDecodeOpenTypeFp, zeqPerDecodeOpenType);
}

void zeqLinkPerReal(ZeqGlobal* record) {
    set_process_wide(zeqPerEncRealFp, real_is_linked);
    set_process_wide(zeqPerDecRealFp, real_is_linked);
    link_real_texts(*world_to_link(record));
}

void zeqLink_DPerTime(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                      PerTimeHandler* const* handlers) {
    assign_handlers(world_to_link(record)->handlers.perTimeDecodeHandlers, count, kinds, handlers);
}

void zeqLink_EPerTime(ZeqGlobal* record, uint16_t count, const uint32_t* kinds,
                      PerTimeHandler* const* handlers) {
    assign_handlers(world_to_link(record)->handlers.perTimeEncodeHandlers, count, kinds, handlers);
}

// One table describes all forms of TIME, so a handler only lets the coder go on, or doesn't.
void _zeq_dpt_mixed(ZeqGlobal*) {}
QORVUN_ALSO_NAMED(_zeq_dpt_mixed, _zeq_ept_mixed);
#define ALSO_FOR(form) QORVUN_ALSO_NAMED(_zeq_dpt_mixed, _zeq_dpt_##form, _zeq_ept_##form);
ZEQ_PER_TIME_FORMS(ALSO_FOR)

void _zeq_dpt_not_supported(ZeqGlobal* record) {
    fail(*world_of(record), Row::NotImplemented);
}
QORVUN_ALSO_NAMED(_zeq_dpt_not_supported, _zeq_ept_not_supported);
