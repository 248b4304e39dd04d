// Undoing a part of a call.
//
// A savepoint notes how much memory the call holds and the state that hangs on it. Rolling back releases
// every decoded piece and all work memory taken since, and puts that state back; records in work memory need
// no care of their own, since their lists begin in CallState.
#pragma once

#include "core/memory/memory.h"

namespace qorvun {

class Savepoint {
public:
    explicit Savepoint(World& world)
        : world_(world),
          work_(world.work.mark),
          pieces_(world.decoded.count),
          room_(world.decoded.room),
          call_(world.call),
          firstError_(world.mode.firstError) {}

    void rollback() const {
        drcovObj(world_, pieces_);
        world_.decoded.room = room_;
        world_.call = call_;
        world_.mode.firstError = firstError_;  // an error that was caught is not the call's
        release_work(world_, work_);
    }

    // After a memory fault the path leads through frames that are gone.
    void cut_path() const { world_.call.errorContext = call_.errorContext; }

private:
    World& world_;
    WorkMark work_;
    uint32_t pieces_;
    DecodedRoom room_;
    CallState call_;
    uint32_t firstError_;
};

}  // namespace qorvun
