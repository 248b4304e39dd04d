// A release follows a plan for each type that lists the places that can hold memory, so it never looks at a
// number, or at the elements of a list of numbers. What lies inside goes first, then the piece that held it.
#include "core/memory/release.h"

#include "core/call.h"
#include "core/memory/holdings.h"
#include "core/plans.h"
#include "core/restore.h"
#include "qorvun/variables.h"

namespace qorvun {

// What a decoder converts, joins or puts elsewhere than behind a pointer, it copies whatever the type says.
bool may_stay_in_input(const TypeRef& type) {
    if (!refers_to_input(type.record())) return false;
    if (type.family() == Family::OpenType)
        return type.kind() == Kind::OpenType || !replaces_tag(type.record());
    const KindTraits& traits = type.traits();
    return traits.storage == Storage::Pointer && traits.unit <= 1 && traits.family != Family::Arcs;
}

// Whether the octets lie in the decoder's input, and so must not be released. This is worked out
// from the flags and rules that the record has now, so they must be those under which the value
// was decoded.
bool octets_in_input(const World& world, const TypeRef& type, Whereabouts whereabouts) {
    const ZeqGlobal& record = *world.record;
    if (!may_stay_in_input(type) || whereabouts.inContained || record.decodingFlags & COMPRESS ||
        (is_set(world, kByTypeIndex) && is_set(world, kOwnObjects)))
        return false;
    // Compares type records, not places: a nested value with the record of the PDU gets the same
    // answer.
    if (&type.record() == whereabouts.pdu && record.decodingFlags & IGNORE_PDU_TAG) return false;
    switch (record.encodingRules) {
        case ZEQ_BER:
        case ZEQ_DER:
        case ZEQ_CER:
            return true;
        case ZEQ_XER:
        case ZEQ_CXER:
            return type.kind() == Kind::Any || type.kind() == Kind::OpenType;
        default:
            return false;
    }
}

namespace {

// Made when a type is first met and kept with the world. The holdings lie in lasting memory, so a
// plan is never released here.
struct ReleasePlan {
    const Holding* first = nullptr;
    uint32_t count = 0;
    uint8_t selectorWidth = 0;  // of a CHOICE, which has only one of them at a time
    bool isSimple = false;      // nothing but pieces that are always there
    bool isKnown = false;

    std::span<const Holding> holdings() const { return {first, count}; }
};

// A release is how an application gets memory back, so it cannot fail for the lack of it: where there is no
// room for a plan, it goes without. Every step answers whether the kinds it met are known; after an unknown
// one the rest stays allocated.
class Release {
public:
    explicit Release(World& world)
        : world_(world),
          schema_(world.schema),
          plans_(if_memory_allows(world, [&] { return plans_of<ReleasePlan>(world); })),
          rules_(world.record->encodingRules),
          keepsPieces_(world.record->decodingFlags & OBJECT_HANDLE) {}

    // The value of a PDU, its outermost block included.
    bool pdu(const TypeRef& type, uint8_t* block) {
        whereabouts_.pdu = &type.record();
        return in_block(type, block);
    }

private:
    // With OBJECT_HANDLE the pieces stay, but the walk still goes through the value, because
    // decoded values of open types are released even then.
    void free_piece(void* piece) const {
        if (piece && !keepsPieces_) free_call(world_, piece);
    }

    void free_octets(const TypeRef& type, void* octets) const {
        if (!octets_in_input(world_, type, whereabouts_)) free_piece(octets);
    }

    // The block goes only after everything in it was released. No block counts as success, and
    // after an unknown kind the block stays.
    bool in_block(const TypeRef& type, uint8_t* block) {
        if (!block) return true;
        if (!held(type.index(), block)) return false;
        free_piece(block);
        return true;
    }

    // A value where its parent holds it.
    bool held(unsigned type, uint8_t* place) {
        return behind_pointer(schema_.table->types[type]) ? pointed_to(type, place) : contents(type, place);
    }

    bool pointed_to(unsigned type, uint8_t* place) {
        auto* const value = load<uint8_t*>(place);
        if (!value) return true;
        if (!contents(type, value)) return false;
        free_piece(value);
        return true;
    }

    // Called for every value, and small for the sake of the processor's cache.
    [[gnu::noinline]] bool contents(unsigned type, uint8_t* value) {
        if (!plans_ || !plans_[type].isKnown) [[unlikely]]
            return without_plan(type, value);
        const ReleasePlan plan = plans_[type];
        if (plan.selectorWidth) {
            // The selector counts from 1, so 2 takes first[1]. For 0 the subtraction wraps to the
            // greatest number, which is past the count, and nothing is released. This needs one
            // holding for each alternative, even for one without memory.
            const uint64_t index = zeq_get_uint(value, plan.selectorWidth) - 1;
            return index >= plan.count || release(plan.first[index], value);
        }
        for (const Holding& holding : plan.holdings())
            if (!release(holding, value)) return false;
        return true;
    }

    // Lists the holdings once to count them and once to store them, so both runs must give the
    // same sequence. Without room for a plan it releases straight from the list, and the next
    // value of the type comes here again.
    [[gnu::noinline]] bool without_plan(unsigned index, uint8_t* value) {
        const TypeRef type = schema_.type(index);
        const bool isChoice = type.family() == Family::Choice;
        uint32_t count = 0;
        list_holdings(schema_, index, [&](const Holding&) { ++count; });
        const auto take_room = [&] {
            return static_cast<Holding*>(lasting_room(world_, count * sizeof(Holding)));
        };
        if (Holding* const first = plans_ ? if_memory_allows(world_, take_room) : nullptr) {
            Holding* next = first;
            list_holdings(schema_, index, [&](const Holding& holding) { *next++ = holding; });
            // A type without holdings is simple too, which lets a list of such elements be passed
            // over.
            const bool isSimple = !isChoice && std::all_of(first, next, [](const Holding& holding) {
                return holding.form == Holding::Form::Piece && !holding.isGuarded;
            });
            const auto selectorWidth = static_cast<uint8_t>(isChoice ? type->fieldWidth : 0);
            plans_[index] = {first, count, selectorWidth, isSimple, true};
            // The plan is known now, so this doesn't come back here.
            return contents(index, value);
        }
        const uint64_t chosen = isChoice ? ValueRef{type, value}.count_field() : 0;
        uint64_t number = 0;
        bool isKnown = true;
        list_holdings(schema_, index, [&](const Holding& holding) {
            // Counts as the selector does, from 1, so a selector of 0 matches nothing. After the
            // first failure the remaining holdings are only listed, not released.
            if (!isChoice || ++number == chosen) isKnown = isKnown && release(holding, value);
        });
        return isKnown;
    }

    // Deals with the common forms itself and leaves the others to release_rare, so that this
    // inlined part stays small.
    [[gnu::always_inline]] bool release(const Holding& holding, uint8_t* value) {
        using Form = Holding::Form;
        if (holding.isGuarded && !holding.is_own(value)) return true;
        uint8_t* const place = value + holding.offset;
        if (holding.form == Form::Parts) return contents(holding.type, place);
        // Relies on the order of the forms: all those before None, apart from Parts, have the
        // address of a piece at their place. A new form that has none must come after None.
        if (holding.form >= Form::None) return holding.form == Form::None || release_rare(holding, place);
        auto* const piece = load<uint8_t*>(place);
        if (!piece) return true;
        // What the piece holds goes first, since its addresses can't be read once the piece is
        // released.
        if (holding.form != Form::Piece && !inside(holding, place, piece)) return false;
        free_piece(piece);
        return true;
    }

    // What a piece holds whose address is at `place`.
    bool inside(const Holding& holding, const uint8_t* place, uint8_t* piece) {
        if (holding.form == Holding::Form::Pointer) return contents(holding.type, piece);
        const TypeRecord& list = schema_.table->types[holding.type];
        // The holding's place is that of the address of the elements; the list begins dataOffset
        // before it, with the count. With a dataOffset of 8, an address at 24 has its count at 16.
        return elements(list, place - list.dataOffset, piece);
    }

    // In the record of a list, `first` is the element type, `fieldWidth` the width of the count
    // and `count` the distance from one element to the next.
    [[gnu::always_inline]] bool elements(const TypeRecord& list, const uint8_t* countPlace, uint8_t* first) {
        const unsigned type = list.first;
        const uint64_t count = zeq_get_uint(countPlace, list.fieldWidth), stride = list.count;
        if (behind_pointer(schema_.table->types[type])) {
            for (uint64_t i = 0; i < count; ++i)
                if (!pointed_to(type, first + i * stride)) return false;
        } else if (plans_ && plans_[type].isSimple) {
            const ReleasePlan plan = plans_[type];
            // Ends at once when the elements hold nothing, however many there are. That needs a
            // known plan: the first list of a type is walked through `contents`, which makes the
            // plan at its first element.
            for (uint64_t i = 0; i < count && plan.count; ++i)
                for (const Holding& piece : plan.holdings())
                    free_piece(load<void*>(first + i * stride + piece.offset));
        } else {
            for (uint64_t i = 0; i < count; ++i)
                if (!contents(type, first + i * stride)) return false;
        }
        return true;
    }

    [[gnu::noinline]] bool release_rare(const Holding& holding, uint8_t* place) {
        using Form = Holding::Form;
        const ValueRef value{schema_.type(holding.type), place};
        switch (holding.form) {
            case Form::Octets:
                free_octets(value.type, load<void*>(place));
                return true;
            case Form::ArrayInPlace:
                return elements(value.type.record(), place, value.data());
            case Form::Nodes:
                return nodes(value, [&](uint8_t* data) { return held(value.type->first, data); });
            case Form::Segments: {
                // Segments hold their octets either in the node itself or behind an address; only
                // the latter are a piece of their own.
                const bool isPointed = traits_of(value.type.traits().segment).storage == Storage::Pointer;
                return nodes(value, [&](uint8_t* data) {
                    if (isPointed) free_piece(load<void*>(data));
                    return true;
                });
            }
            case Form::MixedReal:
                // Only the form numbered 1 has an address in its data; under any other number
                // those octets must not be taken for one.
                if (value.count_field() == 1) free_piece(value.data_pointer());
                return true;
            case Form::OpenType:
                return open_type(value);
            case Form::Contained:
                return contained(value);
            // A form that isn't known here ends the whole release with a failure.
            default:
                return false;
        }
    }

    // Each node begins with the address of the next, which is read before the node is released.
    // The value lies dataOffset behind the start of the node.
    template <class Inside>
    bool nodes(const ValueRef& list, Inside inside) {
        for (auto* node = load<uint8_t*>(list.place); node;) {
            auto* const next = load<uint8_t*>(node);
            if (!inside(node + list.type->dataOffset)) return false;
            free_piece(node);
            node = next;
        }
        return true;
    }

    bool open_type(const ValueRef& value) {
        // With this switch off, both the encoding and the decoded value stay allocated.
        if (!zeqFreeOpenTypeEncoding) return true;
        const OpenTypeRef open(value);
        const bool isXml = rules_ == ZEQ_XER || rules_ == ZEQ_CXER;
        // An encoding of length 0 is left alone unless the rules are XML or the setting asks for
        // its release.
        const bool ownEncoding = open.length() || isXml || is_set(world_, kFreesEmptyEncodings);
        if (ownEncoding) free_octets(value.type, open.encoding());
        if (!open.decoded()) return true;

        const TypeRef type = find_pdu(world_, open.pdu_number(), true);
        // A copy, so that the changes for the inner value, its own PDU among them, don't reach the
        // rest of the outer one. The plans are shared.
        Release inner(*this);
        inner.keepsPieces_ = false;
        return type && inner.pdu(type, open.decoded());
    }

    // Releases the string first and then the decoded value, if there is one. Octets inside the
    // decoded value count as copied, whatever the outer rules are.
    bool contained(const ValueRef& value) {
        const ContainedRef both(value);
        if (!held(both.string().type.index(), both.string().place)) return false;
        if (!both.has_decoded()) return true;
        Release inner(*this);
        inner.whereabouts_.inContained = true;
        // Without rules of its own the contained value keeps the outer ones, which decide how
        // empty encodings of open types in it are treated.
        if (both.rules() != kNone) inner.rules_ = static_cast<uint32_t>(both.rules());
        return inner.in_block(both.decoded_type(), *both.decoded_slot());
    }

    World& world_;
    const Schema& schema_;
    ReleasePlan* const plans_;  // none: memory is short
    uint32_t rules_;            // of the encoding that the value came from
    bool keepsPieces_;
    Whereabouts whereabouts_;
};

}  // namespace

}  // namespace qorvun

using namespace qorvun;

// A NULL value is a success. ZEQ_INTERNAL_ERROR means that a kind or an inner PDU wasn't known:
// what was released until then is gone, and the rest stays allocated.
int zeqFreePDU(ZeqGlobal* record, int pdunum, void* value) {
    if (!record) return ZEQ_BAD_ARGUMENT;
    World* world = world_of(record);
    const TypeRef type = world ? find_pdu(*world, pdunum) : TypeRef{};
    if (!type) return ZEQ_OUT_OF_RANGE;
    const auto release = [&](World& w) {
        return Release(w).pdu(type, static_cast<uint8_t*>(value)) ? 0 : ZEQ_INTERNAL_ERROR;
    };
    // Where a hook of the application may make calls, they must find that this one waits.
    const bool isHooked = record->freeMemory != zeqUserFree && !world->activeMemoryHandle;
    // Without an application hook and outside any call, nothing can call back into this world, so
    // the cost of setting up a call is saved. An active pool counts as no hook, since its release
    // function makes no calls to the application.
    if (!isHooked && !world->in_call()) [[likely]]
        return release(*world);
    return run_call(*world, {.operation = record->runningOperation, .isService = true}, release);
}
