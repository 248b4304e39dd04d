// Between JSON and the other rules: an encoding is decoded under its own rules and encoded under the others.
#include "core/errors/return_codes.h"
#include "core/restore.h"
#include "core/world.h"

using namespace qorvun;

namespace {

int convert(ZeqGlobal* record, int pdunum, uint32_t from, DataBuffer* input, uint32_t to,
            DataBuffer* output) {
    if (!record) return kBadArgument;
    const Restore rules(record->encodingRules);
    const Restore encodingFlags(record->encodingFlags);
    const Restore decodingFlags(record->decodingFlags);
    record->encodingFlags |= AUTOMATIC_ENCDEC;
    record->decodingFlags |= AUTOMATIC_ENCDEC;
    record->decodingFlags &= ~uint64_t{OBJECT_HANDLE};  // the value is ours to release, whole

    void* value = nullptr;
    int code = zeqSetEncodingRules(record, from);
    if (code == 0) code = zeqDecode(record, &pdunum, input, &value);
    if (code != 0) return code;

    const Restore bytesConsumed(record->bytesConsumed);
    code = zeqSetEncodingRules(record, to);
    if (code == 0) code = zeqEncode(record, pdunum, value, output);
    record->encodingRules = from;  // which tell what of the value lies in the input
    const int released = zeqFreePDU(record, pdunum, value);
    return released ? released : code;
}

}  // namespace

int zeqJSON2Binary(ZeqGlobal* record, int pdunum, uint32_t rules, DataBuffer* input, DataBuffer* output) {
    return convert(record, pdunum, ZEQ_JSON, input, rules, output);
}

int zeqBinary2JSON(ZeqGlobal* record, int pdunum, uint32_t rules, DataBuffer* input, DataBuffer* output) {
    return convert(record, pdunum, rules, input, ZEQ_JSON, output);
}
