#include "core/inner_call.h"

#include <cstring>
#include <utility>

#include "core/application_call.h"
#include "core/memory/memory.h"
#include "core/restore.h"
#include "core/trap.h"

namespace qorvun {

namespace {

void note_delivery(const World& world) {
    if (!world.mode.isDecoder || !world.mode.awaitedResult) return;
    auto& delivery = *static_cast<Delivery*>(const_cast<void*>(world.mode.awaitedResult));
    if (delivery.value && !delivery.bits) delivery.bits = bits_consumed(world);
}

// The function may want to know why its call has failed, so the record keeps that message for a while. But
// one of the outer call is put back.
class MessageKept {
public:
    explicit MessageKept(World& world) : world_(world), isOfOuter_(world.messageOf == MessageOf::ThisCall) {
        memcpy(text_, buffer(), sizeof text_);
        if (!isOfOuter_) return;
        buffer()[0] = 0;
        longText_ = std::exchange(world.longMessage, nullptr);
    }

    // When the RunningCall is the outer one again.
    void settle() const {
        if (isOfOuter_) {
            free_ext_errMsg(world_);
            world_.longMessage = longText_;
            memcpy(buffer(), text_, sizeof text_);
        } else if (strcmp(buffer(), text_) != 0) {
            world_.messageOf = MessageOf::InnerCall;
        }
    }

private:
    char* buffer() const { return world_.record->messageBuffer; }

    World& world_;
    const bool isOfOuter_;
    char* longText_ = nullptr;
    char text_[sizeof(ZeqGlobal::messageBuffer)];
};

class SetAside {
public:
    explicit SetAside(World& world)
        : world_(world),
          outer_(world),
          work_(world.work.mark),
          operation_(world.record->runningOperation),
          pduNumber_(world.record->pduNumber),
          hooks_(world.record->userHookTable),
          message_(world) {
        static_cast<RunningCall&>(world) = {};
        world.decoded.pieces = world.decoded.own;
        world.call.seqSetDepth = outer_.call.seqSetDepth;
        ++world.callsSetAside;
    }

    ~SetAside() {
        // There is something left when a memory fault has jumped past the end of the inner call.
        drcovObj(world_, 0);
        release_loose_pieces(world_);
        release_work(world_, work_);

        --world_.callsSetAside;
        static_cast<RunningCall&>(world_) = outer_;
        message_.settle();
    }

private:
    World& world_;
    const RunningCall outer_;
    const WorkMark work_;
    const Restore<uint32_t> operation_;
    const Restore<uint32_t> pduNumber_;
    const Restore<UserHookTable*> hooks_;
    const MessageKept message_;
};

}  // namespace

int run_inner_call(World& world, int (*body)(void*), void* state) {
    note_delivery(world);
    // The table that a call leaves in the record is the function's until its turn ends. Memory functions have
    // no turn.
    std::optional<RestoreTable> table;
    if (!world.mode.inApplication) table.emplace(world);
    const SetAside outer(world);
    // No fault may jump past the record that is set aside.
    return traps_faults() ? run_trapped(&world, body, state) : body(state);
}

}  // namespace qorvun
