// Encoding and decoding as applications did it before there were worlds: everything comes as an argument, and
// BER is always linked.
#include "qorvun/older_calls.h"

#include <cstring>

#include "core/application_call.h"
#include "core/inner_call.h"
#include "qorvun/link.h"

using namespace qorvun;

namespace {

// Calls on the given world, or on one that lives as long as the call.
template <class Call>
int call_on(ZeqGlobal* record, ControlTable* table, char prefix, char* message, Call call) {
    if (World* const world = world_of(record); world && world->in_call())
        return run_inner_call(*world, [&] { return call_on(record, table, prefix, message, call); });
    struct Temporary {
        ZeqGlobal record{};
        ~Temporary() { zeqterm(&record); }
    } temporary;
    if (!record) {
        record = &temporary.record;
        if (const int code = zeqinit(record, table)) return code;
    }
    int code;
    if (World* const world = table ? world_of(record) : nullptr) {
        put_in_force(*world, table);
        record->messageBuffer[0] = 0;
        if (!world->linked(Coder::Ber).encode) zeqLinkBer(record);  // which drops the world's plans
        code = call(record);
    } else {
        code = zeq_apiError(record, Row::NullControlTable, prefix);
    }
    if (message) strcpy(message, record->messageBuffer);
    return code;
}

}  // namespace

int encode(ZeqGlobal* world, int pdunum, void* value, uint64_t* length, void** buffer, ControlTable* table,
           uint32_t flags, char* message) {
    return call_on(world, table, 'E', message, [&](ZeqGlobal* record) {
        if (!length) return zeq_apiError(record, Row::NullArgument, 'E');
        if (!buffer) return zeq_apiError(record, Row::OutputBufferTooSmall, 'E', int64_t{0});
        const ImposedSettings imposed(*world_of(record));
        record->encodingFlags = flags;
        DataBuffer output = flags & BUFFER_PROVIDED ? DataBuffer{*length, *buffer} : DataBuffer{};
        const int code = zeqEncode(record, pdunum, value, &output);
        *length = output.length;
        *buffer = output.value;
        return code;
    });
}

int decode(ZeqGlobal* world, int* pdunum, void** input, uint64_t* inputLength, void** value,
           uint64_t* valueLength, ControlTable* table, uint32_t flags, char* message) {
    return call_on(world, table, 'D', message, [&](ZeqGlobal* record) {
        if (!input || !inputLength || !value) return zeq_apiError(record, Row::NullArgument, 'D');
        const bool isProvided = valueLength && flags & BUFFER_PROVIDED;
        if (!isProvided) *value = nullptr;
        record->decodingLength = isProvided ? *valueLength : 0;
        const ImposedSettings imposed(*world_of(record));
        record->decodingFlags = flags;
        DataBuffer encoding{*inputLength, *input};
        const int code = zeqDecode(record, pdunum, &encoding, value);
        if (valueLength) *valueLength = record->decodingLength;
        *inputLength = encoding.length;
        *input = encoding.value;
        return code;
    });
}
