// The path to the value being worked on, for messages.
//
// Every walker keeps one frame for each value it is inside of. A frame holds records, not texts: names are
// looked up only when a message needs them.
#pragma once

#include <atomic>

#include "core/world.h"

namespace qorvun {

enum class FrameKind : uint8_t {
    Components,  // its children are components or alternatives
    Elements,    // ... elements or segments
    Root,        // the call itself; its number is the PDU's
    Pdu,         // its child is a value of another PDU
    Duration,    // its children are the parts of a DURATION, which a constraint sees as components
    Fraction,    // ... the two numbers of its fraction
};

struct ContextFrame {
    const ContextFrame* parent;
    const TypeRecord* type;              // of the value itself; none in a root frame
    const FieldRecord* child = nullptr;  // the component being worked on, when it has a name
    int64_t number = 0;                  // of the child, from 1 (components under OER: from 0); or the PDU's
    FrameKind kind = FrameKind::Components;

    // Its child is a value of that PDU from now on.
    void enter_pdu(int64_t pdunum) {
        kind = FrameKind::Pdu;
        number = pdunum;
    }
};

// A frame that is in force while it lives.
class Frame : public ContextFrame {
public:
    Frame(World& world, const TypeRecord* type, FrameKind kind = FrameKind::Components)
        : ContextFrame{world.call.errorContext, type, nullptr, 0, kind}, world_(world) {
        // The report of a trapped fault reads it from now on.
        std::atomic_signal_fence(std::memory_order_release);
        world.call.errorContext = this;
    }
    ~Frame() { world_.call.errorContext = parent; }
    Frame(const Frame&) = delete;
    Frame& operator=(const Frame&) = delete;

    void enter(const FieldRecord& component, unsigned componentNumber) {
        child = &component;
        number = componentNumber;
    }

private:
    World& world_;
};

}  // namespace qorvun
