// The process-wide variables of qorvun/variables.h, which every start of a world sets again in its thread.
//
// A start takes a lock and writes only what changes, so what it has set, or found set, may be read plainly
// afterwards. A call takes no lock. But it may look for a service that its own world never linked just while
// another thread's world does: so it reads with process_wide(), which costs no more than a plain load.
#pragma once

#include <type_traits>

namespace qorvun {

class ProcessWideLock {
public:
    ProcessWideLock();
    ~ProcessWideLock();
    ProcessWideLock(const ProcessWideLock&) = delete;
    ProcessWideLock& operator=(const ProcessWideLock&) = delete;
};

template <class T>
void set_process_wide(T& variable, std::type_identity_t<T> value) {
    const ProcessWideLock lock;
    if (variable != value) __atomic_store_n(&variable, value, __ATOMIC_RELAXED);
}

// A function has no data behind its address that the load would have to wait for.
template <class Function>
Function* process_wide(Function* const& service) {
    return __atomic_load_n(&service, __ATOMIC_RELAXED);
}

}  // namespace qorvun
