// Guessing, and taking a guess back without a trace.
//
// An attempt is an ordinary decoding whose errors stay quiet. When it fails, memory, the reader and the texts
// that were gathered go back to where it began. When it succeeds there is nothing to do: its pieces are the
// value's own already.
#pragma once

#include "core/errors/trials.h"
#include "core/restore.h"
#include "core/savepoint.h"
#include "exer/decode_lists.h"
#include "exer/decoder.h"

namespace qorvun::exer {

// Raises anew what no other candidate could do better: lack of memory, or a limit of the call.
void raise_if_final(World& world, const Raised& raised);

// Whether `decode` returns true and raises nothing. It may change the call's flags for itself.
template <class Decode>
bool succeeds_quietly(World& world, Decode decode) {
    Raised raised{};
    {
        const Restore mode(world.mode);
        const Restore row(world.lastErrorRow);
        world.mode.errorRoutine = zeqEXRetryError;
        try {
            return decode();
        } catch (const Raised& caught) {
            raised = caught;
        }
    }
    raise_if_final(world, raised);
    return false;
}

// The same, with all undone after a failure but for the candidate's own place. `stand` is its parent's.
// `size` is that of the place which the caller then clears, where that may take long.
template <class Decode>
bool attempt(Decoder& decoder, const ExdStand& stand, Decode decode, size_t size = 0) {
    ExdRescanPoint mark(decoder.reader);
    const Savepoint savepoint(decoder.world);
    const GatheredList::Head texts = stand.embedded ? stand.embedded->head : GatheredList::Head{};
    const size_t elementsRead = decoder.elementsRead, unknownRefused = decoder.reader.unknownRefused;
    constexpr size_t kRaising = 64;  // takes as long as reading so many octets
    size_t leastCharge = kRaising;
    const bool fits = succeeds_quietly(decoder.world, [&] {
        const bool hasFitted = decode();
        leastCharge = std::min(8 + size / 1024, kRaising);  // it has only declined
        return hasFitted;
    });
    if (fits) return true;

    savepoint.rollback();
    if (stand.embedded) stand.embedded->head = texts;
    decoder.elementsRead = elementsRead;
    mark.zeqEXDLexRescan(leastCharge);
    if (decoder.reader.unknownRefused != unknownRefused) decoder.givenUp = decoder.reader.tag().text.data();
    return false;
}

// Whether the first candidate is not the only one that knows the element by name.
inline bool is_contested(const Candidates& found, const Candidates& named) {
    return named.first != found.first || named.second != kNotListed;
}

// Under ZEQ_SKIP_UNKNOWN_XML a candidate may pass over what only another one knows. So for a contested
// element there are two rounds then, and whoever would skip anything inside an element fails in the first.
// There a wildcard, which knows everything, leaves alone what others have given up for that reason only. What
// stands beside a candidate is no reason to give that up.
class TrialRounds {
public:
    TrialRounds(Decoder& decoder, bool isContested)
        : reader_(decoder.reader),
          mustKnowAll_(reader_.mustKnowAll),
          openTo_(decoder.openTo),
          isFirst_(isContested && !reader_.mustKnowAll) {
        reader_.mustKnowAll |= isFirst_;
        if (!isFirst_) return;
        decoder.openTo = reader_.at_element() ? reader_.tag().parent : &reader_.tag();
        decoder.givenUp = nullptr;  // an entity's text may come again
    }
    bool is_first() const { return isFirst_; }
    void begin_second() { reader_.mustKnowAll = isFirst_ = false; }

private:
    XmlReader& reader_;
    const Restore<bool> mustKnowAll_;
    const Restore<const ExdTag*> openTo_;
    bool isFirst_;
};

// Whether a value is no good because it has skipped all that stood in its element. If that is contested,
// another candidate may know it; and only an extensible CHOICE may have an alternative that nobody knows.
inline bool has_skipped_all(const Decoder& decoder, size_t elementsReadBefore, const ValueSlot& slot,
                            bool isContested) {
    if (!decoder.skips_unknown() || decoder.elementsRead <= elementsReadBefore + 1) return false;
    const TypeRef& type = slot.type;
    const bool needsSome = type.family() == Family::Choice && !extensible(type.record());
    return (isContested || needsSome) && holds_nothing(slot.value());
}

// In an attempt: a value that violates its constraints doesn't fit, whatever the call's flags say.
void judge_candidate(World& world, const ValueSlot& slot);

}  // namespace qorvun::exer
