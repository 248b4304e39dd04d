// Applications may be written for memory managers that work on files, sockets and marked objects. This one
// works in memory only and answers their calls with fixed codes.
#include "qorvun/api.h"

int zeqSetBuffer(ZeqGlobal*, void*) {
    return ZEQ_BUFFER_ALREADY_SET;
}
int zeqGetBuffer(ZeqGlobal*, void**) {
    return ZEQ_BUFFER_NOT_SET;
}
int zeqSetTemporaryBuffer(ZeqGlobal*, void*) {
    return ZEQ_NOT_SUPPORTED;
}
int zeqSetUserStack(void* stack) {
    return stack ? ZEQ_NOT_SUPPORTED : ZEQ_BAD_ARGUMENT;
}

int zeqOpenDecoderInputFile(ZeqGlobal*, const char*) {
    return ZEQ_INPUT_FILE_NOT_OPENED;
}
int zeqCloseDecoderInputFile(ZeqGlobal*) {
    return ZEQ_INPUT_FILE_NOT_CLOSED;
}
int zeqOpenEncoderOutputFile(ZeqGlobal*, const char*) {
    return ZEQ_OUTPUT_FILE_NOT_OPENED;
}
int zeqCloseEncoderOutputFile(ZeqGlobal*) {
    return ZEQ_OUTPUT_FILE_NOT_CLOSED;
}
int zeqSetMinFileSize(ZeqGlobal*, uint64_t) {
    return 0;
}
uint64_t zeqGetMinFileSize(ZeqGlobal*) {
    return 0;
}

void* zeqMarkObj(ZeqGlobal*, int, void*) {
    return nullptr;
}
int zeqUnmarkObj(ZeqGlobal*, void*) {
    return 0;
}
int zeqTestObj(ZeqGlobal*, void*) {
    return 0;
}
void* zeqGetObj(ZeqGlobal*, void*) {
    return nullptr;
}

void zeqSetTimeout(ZeqGlobal*, int) {}
void zeqFreeObjectStack() {}
