// What generated code calls when it was built for BER, DER or CER.
#include "api/link_real.h"
#include "codec/decode_call.h"
#include "core/process_wide.h"
#include "core/start_up.h"
#include "qorvun/link.h"
#include "qorvun/variables.h"

using namespace qorvun;

namespace {

// `length` becomes what is left behind the encoding.
int zeqBerDecodeOpenType(ZeqGlobal* record, int* pdunum, uint8_t** address, uint64_t* length, void** value,
                         uint32_t flags) {
    const DataBuffer input{*length, *address};
    const int code = decode_open_type(zeqBerDecode, record, pdunum, input, value, flags);
    *length -= record->bytesConsumed;
    return code;
}

// The pointers only tell that REAL values are linked.
void real_is_linked() {}

}  // namespace

void zeqLinkBer(ZeqGlobal* record) {
    world_to_link(record)->linked(Coder::Ber) = {zeqBerEncode, zeqBerDecode};
    set_process_wide(zeqPrintBerValueFp, zeqPrintBerValue);
    set_process_wide(zeqBerDecodeOpenTypeFp, zeqBerDecodeOpenType);
}

void zeqLinkDer(ZeqGlobal* record) {
    world_to_link(record)->derLinked = true;
}

void zeqLinkCer(ZeqGlobal* record) {
    world_to_link(record)->cerLinked = true;
}

void zeqLinkBerReal(ZeqGlobal* record) {
    set_process_wide(zeqBerEncRealFp, real_is_linked);
    set_process_wide(zeqBerDecRealFp, real_is_linked);
    link_real_texts(*world_to_link(record));
}
