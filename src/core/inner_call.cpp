#include "core/inner_call.h"

#include <cstring>
#include <utility>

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

class SetAside {
public:
    explicit SetAside(World& world)
        : world_(world),
          outer_(world),
          work_(world.work.mark),
          operation_(world.record->runningOperation),
          pduNumber_(world.record->pduNumber),
          longMessage_(std::exchange(world.longMessage, nullptr)) {
        memcpy(message_, world.record->messageBuffer, sizeof message_);
        world.record->messageBuffer[0] = 0;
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
        settle_message();
    }

private:
    // The function may want to know why its call has failed. So that message stays for a while, unless the
    // outer call has one of its own.
    void settle_message() {
        char* const buffer = world_.record->messageBuffer;
        const bool staysInner = world_.messageOf == MessageOf::InnerCall ||
                                (world_.messageOf == MessageOf::EarlierCall && buffer[0]);
        if (staysInner) {
            world_.messageOf = MessageOf::InnerCall;
            if (longMessage_) world_.internalFree(longMessage_);
        } else {
            free_ext_errMsg(world_);
            world_.longMessage = longMessage_;
            memcpy(buffer, message_, sizeof message_);
        }
    }

    World& world_;
    const RunningCall outer_;
    const WorkMark work_;
    const Restore<uint32_t> operation_;
    const Restore<uint32_t> pduNumber_;
    char* const longMessage_;
    char message_[sizeof(ZeqGlobal::messageBuffer)];
};

}  // namespace

int run_inner_call(World& world, int (*body)(void*), void* state) {
    note_delivery(world);
    const SetAside outer(world);
    // No fault may jump past the record that is set aside.
    return traps_faults() ? run_trapped(&world, body, state) : body(state);
}

}  // namespace qorvun
