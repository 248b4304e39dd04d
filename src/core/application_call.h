// Calling a function of the application in the middle of a walk.
//
// The function finds the rules and flags as the application has set them, and may change them for calls of
// its own (core/inner_call.h); the walk gets its own back. It may be C without unwind tables, which no
// exception can cross. So a request for work memory that fails jumps over the function, back to the walk that
// called it, and is raised again there.
#pragma once

#include <csetjmp>
#include <type_traits>

#include "core/restore.h"
#include "core/world.h"

namespace qorvun {

inline CodingSettings coding_settings(const ZeqGlobal& record) {
    return {record.encodingRules, record.encodingFlags, record.decodingFlags};
}

inline void put_in_force(ZeqGlobal& record, const CodingSettings& settings) {
    record.encodingRules = settings.rules;
    record.encodingFlags = settings.encodingFlags;
    record.decodingFlags = settings.decodingFlags;
}

// While it lives, the library may change the record's rules and flags for its own ends.
class ImposedSettings {
public:
    explicit ImposedSettings(World& world)
        : record_(*world.record),
          found_(coding_settings(record_)),
          ofApplication_(world.applicationSettings) {
        if (!world.applicationSettings) world.applicationSettings = found_;
    }
    ~ImposedSettings() { put_in_force(record_, found_); }

private:
    ZeqGlobal& record_;
    const CodingSettings found_;
    const Restore<std::optional<CodingSettings>> ofApplication_;
};

// A function of the application may give the record another control table. The walk gets its own back.
class RestoreTable {
public:
    explicit RestoreTable(World& world) : world_(world), table_(world.record->controlTable) {}
    ~RestoreTable() {
        world_.record->controlTable = table_;
        if (world_.schema.table != table_) change_table(world_);
    }
    RestoreTable(const RestoreTable&) = delete;
    RestoreTable& operator=(const RestoreTable&) = delete;

private:
    World& world_;
    ControlTable* const table_;
};

// While it lives, a function of the application runs. What the function and its calls leave in the record,
// the walk doesn't see.
class ApplicationTurn {
public:
    explicit ApplicationTurn(World& world);
    ~ApplicationTurn();

private:
    World& world_;
    const CodingSettings settings_;
    const RestoreTable table_;
    const Restore<std::optional<CodingSettings>> ofApplication_;
    const Restore<bool> inApplication_;
    const Restore<UserHookTable*> hooks_;
    const Restore<uint32_t> operation_;
    const Restore<uint64_t> decodingLength_, decodingLimit_, bytesConsumed_;
    const Restore<uint8_t> padBits_;
};

struct ApplicationCall {
    jmp_buf walk;
    Raised raised;
};

void with_jump_target(World& world, void (*call)(void* state), void* state);

// For a walk that has no use for the record's settings, and lets the application's changes stand.
template <class Call>
auto with_jump_target(World& world, Call call) {
    struct {
        Call& call;
        std::invoke_result_t<Call> result;
    } state{call, {}};
    using State = decltype(state);
    with_jump_target(
        world,
        [](void* address) {
            auto& s = *static_cast<State*>(address);
            s.result = s.call();
        },
        &state);
    return state.result;
}

// Gives what the call returns: call_application(world, [&] { return function(record, value, &result); }).
template <class Call>
auto call_application(World& world, Call call) {
    const ApplicationTurn turn(world);
    return with_jump_target(world, call);
}

}  // namespace qorvun
