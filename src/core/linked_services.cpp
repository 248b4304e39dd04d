// Services that link functions set for the whole process, and the lock under which they do.
#include <mutex>

#include "core/process_wide.h"
#include "qorvun/variables.h"

namespace qorvun {

namespace {

// Not recursive: a thread that holds a ProcessWideLock must not make a second one. Its constructor
// is constexpr, so it is ready before any dynamic initialization runs.
std::mutex writing;

}  // namespace

// Waits until no other thread holds the lock; the destructor gives it back at the end of the
// scope.
ProcessWideLock::ProcessWideLock() {
    writing.lock();
}
ProcessWideLock::~ProcessWideLock() {
    writing.unlock();
}

}  // namespace qorvun

// Null stands for a service that nobody has linked. Constant initialization sets these before any
// constructor of a static object runs, so it can't overwrite what such a constructor has linked.
int (*zeqConstrainFp)(ZeqGlobal*, int, void*, ControlTable*) = nullptr;
int (*zeqCmpValueFp)(ZeqGlobal*, int, void*, void*) = nullptr;
int (*zeq_compare_themFp)(ZeqGlobal*, const ValueCursor*, const ValueCursor*) = nullptr;
void (*zeqBerEncRealFp)() = nullptr;
void (*zeqBerDecRealFp)() = nullptr;
void (*zeqPerEncRealFp)(ZeqGlobal*, TypeRecord*) = nullptr;
void (*zeqPerDecRealFp)(ZeqGlobal*, TypeRecord*) = nullptr;
void (*zeqPrintRealFp)(ZeqGlobal*, TypeRecord*, void*) = nullptr;
int (*zeqPrintBerValueFp)(ZeqGlobal*, TraceRecord*) = nullptr;
int (*zeqPrintPerValueFp)(ZeqGlobal*, TraceRecord*) = nullptr;
int (*zeqPrintXerValueFp)(ZeqGlobal*, TraceRecord*) = nullptr;
int (*zeqPrintEXERValueFp)(ZeqGlobal*, TraceRecord*) = nullptr;
int (*zeqPrintOerValueFp)(ZeqGlobal*, TraceRecord*) = nullptr;
int (*zeqPrintJsonValueFp)(ZeqGlobal*, TraceRecord*) = nullptr;
int (*zeqBerDecodeOpenTypeFp)(ZeqGlobal*, int*, uint8_t**, uint64_t*, void**, uint32_t) = nullptr;
int (*zeqPerDecodeOpenTypeFp)(ZeqGlobal*, int*, uint64_t*, uint64_t*, void**, uint32_t) = nullptr;
