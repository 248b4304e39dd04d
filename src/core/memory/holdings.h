// The places in a value that can hold memory, and nothing else: what a release must look at.
#pragma once

#include "model/value.h"

namespace qorvun {

struct Holding {
    enum class Form : uint8_t {
        Piece,    // the address of memory that holds no more
        Pointer,  // the address of a value that may hold more
        Array,    // the address of elements, behind their count
        Parts,    // a record or a CHOICE, which has holdings of its own
        None,     // what follows is rare

        Octets,  // as Piece, unless they were left in the input
        ArrayInPlace,
        Nodes,  // of a linked list
        Segments,
        MixedReal,
        OpenType,
        Contained,
        Unknown,  // a kind that no value has
    };

    Form form = Form::None;
    bool isGuarded = false;  // by a presence bit, or because the DEFAULT may stand here
    uint8_t presenceMask = 0;
    uint16_t type = 0;
    uint64_t offset = 0;  // from the start of the value, as is the next
    uint64_t presenceOctet = 0;
    const void* shared =
        nullptr;  // decoders let an absent component point to its DEFAULT in the control table

    bool is_own(const uint8_t* value) const {
        if (presenceMask && !(value[presenceOctet] & presenceMask)) return false;
        return !shared || load<const void*>(value + offset) != shared;
    }
};

using HoldingVisitor = void (*)(const Holding&, void* state);

// Visits the holdings of a value that lies at its address, in the order of its components. Those of records
// that always lie inside it count as its own. A CHOICE has one for each alternative, and its selector tells
// which of them is there.
void list_holdings(const Schema& schema, unsigned type, HoldingVisitor visit, void* state);

template <class Visit>
void list_holdings(const Schema& schema, unsigned type, Visit visit) {
    list_holdings(
        schema, type, [](const Holding& holding, void* state) { (*static_cast<Visit*>(state))(holding); },
        &visit);
}

}  // namespace qorvun
