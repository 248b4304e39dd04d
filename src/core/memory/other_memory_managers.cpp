// Applications may be written for memory managers that work on files, sockets and marked objects. This one
// works in memory only and answers their calls with fixed codes.
#include "qorvun/api.h"

int zeqSetBuffer(ZeqGlobal*, void*) {
    return 47;
}
int zeqGetBuffer(ZeqGlobal*, void**) {
    return 48;
}
int zeqSetTemporaryBuffer(ZeqGlobal*, void*) {
    return 25;
}
int zeqSetUserStack(void* stack) {
    return stack ? 25 : 6;
}

int zeqOpenDecoderInputFile(ZeqGlobal*, const char*) {
    return 57;
}
int zeqCloseDecoderInputFile(ZeqGlobal*) {
    return 56;
}
int zeqOpenEncoderOutputFile(ZeqGlobal*, const char*) {
    return 60;
}
int zeqCloseEncoderOutputFile(ZeqGlobal*) {
    return 59;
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
