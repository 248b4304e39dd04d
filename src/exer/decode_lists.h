// The lists that a SEQUENCE fills on the way: its embedded texts, the order of its components, the attributes
// that none of them takes.
#pragma once

#include "core/restore.h"
#include "exer/decoder.h"

namespace qorvun::exer {

// Items wait in a chain in work memory, and are stored at the end. So an attempt that adds some is undone by
// putting the head back.
class GatheredList {
    struct Node {
        Node* next;  // the item lies behind it
    };

public:
    struct Head {
        Node* newest = nullptr;
        uint64_t count = 0;
    };

    // For a component of the value that `owner` stands for.
    GatheredList(const ExdFrame& owner, unsigned itsComponent);

    // `decode` gets a frame that is aimed at the new item.
    template <class Decode>
    void add(Decoder& decoder, Decode decode) {
        World& world = decoder.world;
        const Restore path(world.call.errorContext);
        world.call.errorContext = &step_;
        Frame list(world, &type_.record(), FrameKind::Elements);
        list.number = static_cast<int64_t>(head.count + 1);

        auto* const node = new (allcWork(world, sizeof(Node) + type_->count)) Node{head.newest};
        head = {node, head.count + 1};
        ExdFrame item(decoder);
        item.aim(decoder.plans.description().info(type_->first),
                 ValueSlot::in_parent(type_.element(), reinterpret_cast<uint8_t*>(node + 1)));
        decode(item);
    }

    // Into the component's place.
    void zeqEndSofElements(Decoder& decoder, uint8_t* place);

    const unsigned component;
    Head head;

private:
    TypeRef type_;
    ContextFrame step_;  // of the path, from the owner to the list
};

}  // namespace qorvun::exer
