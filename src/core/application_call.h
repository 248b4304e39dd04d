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

// The table stands in the record for the application, and in the world for the walks.
inline void put_in_force(World& world, ControlTable* table) {
    world.record->controlTable = table;
    if (world.schema.table != table) change_table(world);
}

class RestoreTable {
public:
    explicit RestoreTable(World& world) : world_(world), table_(world.record->controlTable) {}
    ~RestoreTable() { put_in_force(world_, table_); }
    RestoreTable(const RestoreTable&) = delete;
    RestoreTable& operator=(const RestoreTable&) = delete;

private:
    World& world_;
    ControlTable* const table_;
};

// The record's rules, flags and table, to be put back.
class SettingsMark {
public:
    explicit SettingsMark(World& world)
        : world_(world),
          found_{world.record->encodingRules, world.record->encodingFlags, world.record->decodingFlags},
          ofApplication_(world.applicationSettings),
          table_(world.record->controlTable) {}

    void put_back() const {
        set(found_);
        world_.applicationSettings = ofApplication_;
        put_in_force(world_, table_);
    }

protected:
    void set(const CodingSettings& settings) const {
        ZeqGlobal& record = *world_.record;
        record.encodingRules = settings.rules;
        record.encodingFlags = settings.encodingFlags;
        record.decodingFlags = settings.decodingFlags;
    }

    World& world_;
    const CodingSettings found_;
    const std::optional<CodingSettings> ofApplication_;  // none: the record has them

private:
    ControlTable* const table_;
};

// While it lives, the library may change the record's rules and flags for its own ends.
class ImposedSettings : SettingsMark {
public:
    explicit ImposedSettings(World& world) : SettingsMark(world) {
        if (!ofApplication_) world.applicationSettings = found_;
    }
    ~ImposedSettings() { put_back(); }
    ImposedSettings(const ImposedSettings&) = delete;
    ImposedSettings& operator=(const ImposedSettings&) = delete;
};

// While it lives, a function of the application runs. What the function and its calls leave in the record,
// the walk doesn't see.
class ApplicationTurn : SettingsMark {
public:
    explicit ApplicationTurn(World& world);
    ~ApplicationTurn() { put_back(); }

private:
    const Restore<bool> inApplication_;
    const Restore<UserHookTable*> hooks_;
    const Restore<uint32_t> operation_;
    const Restore<uint64_t> decodingLength_, decodingLimit_, bytesConsumed_;
    const Restore<uint8_t> padBits_;
};

template <class Call>
[[gnu::noinline]] auto call_in_turn(World& world, Call call) {
    const ApplicationTurn turn(world);
    return call();
}

// For a memory hook, which walks call too often for a whole turn. It finds the application's settings, and
// what it has changed itself it must put back; the world's half of the table follows.
template <class Call>
auto call_memory_hook(ZeqGlobal* record, Call call) {
    World* const world = static_cast<World*>(record->runtimeContext);
    if (!world) return call();
    world->record = record;  // the application may have moved it
    if (world->applicationSettings) [[unlikely]]
        return call_in_turn(*world, call);
    struct FollowTable {
        World& world;
        ~FollowTable() {
            if (world.schema.table != world.record->controlTable) [[unlikely]]
                change_table(world);
        }
    } const follow{*world};
    return call();
}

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
