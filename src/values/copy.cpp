// Octet by octet, a record is copied in no time, but the copy still points to the parts of its source. So the
// copier walks one value only, the copy: every part that it finds behind a pointer gets memory of its own,
// and the walk goes on in there.
#include "values/copy.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/application_call.h"
#include "core/call.h"
#include "core/memory/memory.h"
#include "qorvun/values.h"
#include "values/contents_check.h"

namespace qorvun {

namespace {

// Whether values may hold pointers or counts, which need a look.
constexpr bool may_have_parts(Family family) {
    // The families listed here are skipped by the walk altogether. A family missing from the list
    // falls to the default and gets walked, which costs time but loses no part.
    switch (family) {
        case Family::Unused:
        case Family::Integer:
        case Family::Enumerated:
        case Family::Boolean:
        case Family::Null:
        case Family::UsefulTime:
            return false;
        default:
            return true;
    }
}

// Whether a copied record needs none.
bool is_plain(const TypeRef& type) {
    // Even an integer is not plain when its holder has just a pointer to it: the octet copy would
    // share the source's integer.
    if (behind_pointer(type.record())) return false;
    if (!may_have_parts(type.family())) return true;
    switch (type.family()) {
        case Family::Real:
            // Other kinds of real go through own_real, which has a text to check or a pointer to
            // follow.
            return type.kind() == Kind::Real;
        case Family::Components:
        case Family::Choice: {
            const auto fields = type.fields();
            // One field that needs a look makes the whole record need one. The recursion goes into
            // fields held in place; one behind a pointer ends it at the first test. Removed fields
            // have no say, as the walk passes them by too.
            return std::all_of(fields.begin(), fields.end(), [&](const FieldRecord& field) {
                return removed(field) || is_plain(type.schema().type(field.type));
            });
        }
        default:
            return type.traits().storage == Storage::Fixed || type.kind() == Kind::BitsInInteger;
    }
}

// Walks a copy that still holds the source's addresses. Functions that take a slot expect such an
// old address in it and replace it; functions that take a ValueRef expect its own octets to be
// copied already and mend what they point to. toSource_, whereabouts_ and kept_ describe the piece
// being walked, so whoever changes them for an inner piece puts them back afterwards.
class Copier {
public:
    // The DONT_DO flags count during a ZEQ_COPYING operation. Under another operation leftOut_ is
    // 0, and both the encoded and the decoded side are copied.
    explicit Copier(World& world, Whereabouts whereabouts = {})
        : world_(world),
          leftOut_(world.record->runningOperation == ZEQ_COPYING
                       ? world.record->encodingFlags | world.record->decodingFlags
                       : 0),
          whereabouts_(whereabouts) {}

    // The slot holds the address that an application has of the value of a PDU.
    void own_pdu(const TypeRef& type, uint8_t* slot) {
        // is_shared judges octets by the PDU around them. The outer PDU is put back because an
        // open type may be followed by further components of the record that holds it.
        const auto* const outer = std::exchange(whereabouts_.pdu, &type.record());
        own_outermost(type, slot);
        whereabouts_.pdu = outer;
    }

    // The caller provides the place: room for a pointer when the type is behind one, otherwise for
    // the used octets of the value. Spare capacity is not written here.
    void copy_to(const ValueRef& source, uint8_t* place) {
        memcpy(place, source.place,
               behind_pointer(source.type.record()) ? sizeof(void*) : extent(source).used);
        // Set by hand, since this first piece does not go through own(), which does it for the
        // inner ones.
        toSource_ = source.place - place;
        own_held({source.type, place, true});
    }

private:
    // ---- memory

    // What the slot points to gets memory of its own, perhaps with room for more. `inside` goes on there.
    template <class Inside>
    void own(uint8_t* slot, uint64_t used, uint64_t room, Inside inside) {
        // The old address is read without a test for null, so callers rule that out first. It has
        // to be read before the slot is overwritten, as it is the way to the source.
        const auto* source = load<uint8_t*>(slot);
        auto* copy = static_cast<uint8_t*>(decoded_room(world_, room));
        memcpy(copy, source, used);
        if (room > used) memset(copy + used, 0, room - used);
        store(slot, copy);
        // Adding toSource_ to an address in the copy gives its counterpart in the source. With the
        // source at 1000 and the copy at 5000 it is -4000, so a value at 5016 came from 1016. The
        // outer distance returns once the inner piece is done.
        const auto outer = std::exchange(toSource_, source - copy);
        inside(copy);
        toSource_ = outer;
    }

    void own_octets(uint8_t* slot, uint64_t count) {
        // With no octets the address means nothing and may be stale, so the copy gets null instead
        // of a pointer into the source.
        if (count == 0) return store<uint8_t*>(slot, nullptr);
        if (!load<uint8_t*>(slot)) fail(world_, Row::NullPointerInValue);
        own(slot, count, count, [](uint8_t*) {});
    }

    // The encoding that an open type of the source owns. Its decoded value may point into it.
    struct KeptEncoding {
        // These records lie on the stack of own_open_type, one for each nested open type that is
        // being walked, and are chained outwards from kept_.
        KeptEncoding* outer;
        const uint8_t* source;
        uint64_t length;
        uint8_t* copy = nullptr;  // made when it is needed
    };
    uint8_t* copy_of(KeptEncoding& kept) {
        // The first caller makes the copy and later ones get the same address, so several strings
        // that point into one encoding also share one copy of it.
        if (!kept.copy)
            kept.copy =
                static_cast<uint8_t*>(memcpy(decoded_room(world_, kept.length), kept.source, kept.length));
        return kept.copy;
    }

    // Octets that a release leaves alone get no memory. Where they lie in an encoding of the source, the copy
    // has them in its own.
    void share_octets(uint8_t* slot, uint64_t count) {
        for (KeptEncoding* kept = kept_; kept; kept = kept->outer) {
            // The subtraction is unsigned: an address below the encoding wraps to a huge offset
            // and fails the first test, which also keeps length - offset from wrapping. For a
            // length of 10 and an offset of 4, a count of 6 fits and 7 does not. When no encoding
            // matches, the slot keeps its address.
            const uint64_t offset = load<uintptr_t>(slot) - reinterpret_cast<uintptr_t>(kept->source);
            if (offset <= kept->length && count <= kept->length - offset)
                return store(slot, copy_of(*kept) + offset);
        }
    }

    // Copies a list node by node.
    template <class Size, class Inside>
    void own_nodes(const ValueRef& list, Size size_of, Inside inside) {
        // The link to the next node lies at the start of a node, and the link back, where there is
        // one, in the second half of the links.
        const bool doublyLinked = list.type.traits().storage != Storage::Linked;
        uint8_t* link = list.place;
        uint8_t* previous = nullptr;
        // A copied node still has the source's address of the next one in its link. So the loop
        // finds the next source node through the copy, and own() then replaces that address. An
        // empty list skips the loop.
        while (const auto* source = load<uint8_t*>(link)) {
            const uint64_t size = size_of(source);
            own(link, size, size, inside);
            uint8_t* const node = load<uint8_t*>(link);
            // The octet copy brought along a link back into the source's list. The first node gets
            // null.
            if (doublyLinked) store(node + link_size(list.type) / 2, previous);
            link = previous = node;
        }
        // The head of such a list also points to the last node. For an empty list this stores
        // null.
        if (list.type.traits().storage == Storage::Listed)
            store(list.place + list.type.schema().list_link_width(), previous);
    }

    // ---- the walk

    void own_outermost(const TypeRef& type, uint8_t* slot) {
        // The slot holds the address of the value itself, or that of a pointer to the value. In
        // the second case the pointer gets memory first, and own_value then follows the copied
        // pointer.
        if (!behind_pointer(type.record())) return own_value(type, slot);
        own(slot, sizeof(void*), sizeof(void*), [&](uint8_t* pointer) { own_value(type, pointer); });
    }

    // For a value as its parent holds it: the place is either a slot with the value's address or
    // the value itself, whose octets came along with the parent.
    void own_held(const ValueRef& value) {
        if (behind_pointer(value.type.record()))
            own_value(value.type, value.place);
        else
            own_parts(value);
    }

    void own_value(const TypeRef& type, uint8_t* slot) {
        const ValueRef source{type, load<uint8_t*>(slot)};
        // A null pointer stays null in the copy.
        if (!source.place) return;
        const Extent size = extent(source);
        // The size is taken from the source before anything is copied, so a count that fails the
        // check in extent() is never used for reading.
        own(slot, size.used, size.room, [&](uint8_t* copy) { own_parts({type, copy}); });
    }

    // The octets that a value takes outside of a parent's record. An application may fill a value with a
    // capacity later on.
    struct Extent {
        uint64_t used;
        uint64_t room;
    };
    Extent extent(const ValueRef& value) const {
        const TypeRecord& type = value.type.record();
        const KindTraits& traits = value.type.traits();
        if (traits.storage == Storage::Terminated) {
            // One more for the terminator, which the count leaves out.
            const uint64_t size = string_of(value).count + 1;
            return {size, size};
        }
        // These values take a fixed size, and what they point to is left to own_parts. A valueSize
        // of 0 still asks for one octet of room, which own() clears.
        if (traits.storage != Storage::Inline || (traits.family == Family::EncodedOid && !oid_in_place(type)))
            return {type.valueSize, std::max<uint64_t>(type.valueSize, 1)};

        const auto octets_of = [&](uint64_t units) {
            switch (traits.family) {
                case Family::BitString:
                    // Rounds up without adding first, so a huge count cannot overflow: 9 bits take
                    // 1 + 1 octets, 16 take 2 + 0.
                    return units / 8 + (units % 8 != 0);
                case Family::Arcs:
                    return units * type.fieldWidth;
                case Family::SetOf:
                case Family::SequenceOf:
                    // In the record of a list type, count is the size of one element, as
                    // own_elements uses it for nodes too.
                    return units * type.count;
                default:
                    return units;
            }
        };
        // Arcs held in place are counted in 16 bits, whatever the width of an arc.
        const uint64_t count =
            traits.family == Family::Arcs ? load<uint16_t>(value.place) : value.count_field();
        // This has to come before the sizes are worked out, as they decide how much own() reads
        // from the source.
        check_contents(world_, value, count, value.data());
        // With a bound of 10 and 3 octets in use, 3 are copied and there is room for 10. The
        // maximum matters when the check admits a count above the bound: room must not be less
        // than what is used.
        const uint64_t capacity = bounded(type) ? std::max(count, type.bound) : count;
        return {type.dataOffset + octets_of(count), type.dataOffset + octets_of(capacity)};
    }

    // Spares simple values the dispatch. The functions behind it rely on the value's own octets
    // being in the copy already.
    void own_parts(const ValueRef& value) {
        if (may_have_parts(value.type.family())) own_all_parts(value);
    }

    void own_all_parts(const ValueRef& value) {
        switch (value.type.family()) {
            case Family::Real:
                return own_real(value);
            case Family::Arcs:
                return own_arcs(value);
            case Family::Components:
                return own_components(value);
            case Family::Choice:
                return own_alternative(value);
            case Family::SetOf:
            case Family::SequenceOf:
                return own_elements(value);
            case Family::OpenType:
                return own_open_type(value);
            case Family::Contained:
                return own_contained(value);
            default:
                return linked(value.type.record()) ? own_segments(value) : own_string(value);
        }
    }

    // An addition that only points to its DEFAULT goes on doing so: a copy of that would count as sent.
    void own_components(const ValueRef& value) {
        // What is absent is not followed: its place in the copy keeps the octets of the source,
        // whatever they are.
        for (const Component component : Components(value))
            if (component.present &&
                is_sent(world_.schema, *component.field, value.place, value.type->fieldWidth))
                own_held(component.value);
    }

    void own_alternative(const ValueRef& value) {
        const Alternative alternative = selected(value);
        // Unlike checked_alternative, a selector that chooses nothing is no error here. The choice
        // stays as the octet copy left it.
        if (alternative.number && !removed(*alternative.field)) own_held(alternative.value);
    }

    void own_real(const ValueRef& value) {
        // The text of this kind came along with the value, so a check of its count is enough.
        if (value.type.kind() == Kind::RealText) checked_string(world_, value);
        if (value.type.kind() != Kind::RealMixed || value.count_field() != 1) return;
        // When the selector is 1, the value is a pointer to terminated text, and the 1 added here
        // copies the terminator. A null pointer is left as it is.
        if (const auto* text = reinterpret_cast<const char*>(value.data_pointer()))
            own_octets(value.data(), strlen(text) + 1);
    }

    void own_string(const ValueRef& value) {
        // The count is checked for strings held in place too, although nothing more is copied for
        // them.
        const StringView string = checked_string(world_, value);
        const KindTraits& traits = value.type.traits();
        const bool pointer = traits.storage == Storage::Pointer ||
                             (traits.family == Family::EncodedOid && !oid_in_place(value.type.record()));
        if (!pointer) return;
        if (is_shared(value.type))
            share_octets(value.data(), string.octet_count());
        else
            own_octets(value.data(), string.octet_count());
    }

    void own_segments(const ValueRef& value) {
        const Segments segments(value);
        const Storage storage = traits_of(value.type.traits().segment).storage;
        const uint64_t dataOffset = value.type->dataOffset;
        own_nodes(
            value,
            [&](const uint8_t* node) {
                // The octets of a segment are either behind a pointer in its node, and get memory
                // in the second function, or follow dataOffset in the node itself and are copied
                // with it. A terminated segment takes one octet more.
                if (storage == Storage::Pointer) return dataOffset + sizeof(void*);
                return dataOffset + segments.segment(node).octet_count() + (storage == Storage::Terminated);
            },
            [&](uint8_t* node) {
                if (storage == Storage::Pointer)
                    own_octets(node + dataOffset, segments.segment(node).octet_count());
            });
    }

    void own_arcs(const ValueRef& value) {
        const uint64_t width = value.type->fieldWidth;
        const uint64_t nodeSize = value.type->dataOffset + width;
        // Checked before the count sizes a copy. Arcs held in place need no more than this; 7 arcs
        // of width 4 behind a pointer take 28 octets.
        const Arcs arcs = checked_arcs(world_, value);
        const Storage storage = value.type.traits().storage;
        if (storage == Storage::Linked)
            own_nodes(
                value, [=](const uint8_t*) { return nodeSize; }, [](uint8_t*) {});
        if (storage == Storage::Pointer) own_octets(value.data(), arcs.count() * width);
    }

    void own_elements(const ValueRef& list) {
        const TypeRef element = list.type.element();
        const Elements elements = checked_elements(world_, list);
        if (!elements.in_array()) {
            const uint64_t dataOffset = list.type->dataOffset;
            return own_nodes(
                list, [&](const uint8_t*) { return dataOffset + list.type->count; },
                [&](uint8_t* node) {
                    // The element lies in the new node, so the walk continues in the copy.
                    own_held({element, node + dataOffset, true});
                });
        }
        // The elements are looked up afresh, because by now the list points to its new array,
        // while the variable above was made from the old address. An array of plain elements is
        // finished after the octet copy, without a visit to each.
        const auto own_each = [&](uint8_t*) {
            if (!is_plain(element))
                for (const ValueRef each : Elements(list)) own_held(each);
        };
        if (list.type.traits().storage == Storage::Inline) return own_each(nullptr);
        const uint64_t size = elements.count() * elements.stride();
        // An empty array becomes null, as in own_octets.
        if (size == 0) return store<uint8_t*>(list.data(), nullptr);
        own(list.data(), size, size, own_each);
    }

    // ---- open types and contained values

    void own_open_type(const ValueRef& value) {
        OpenTypeRef open(value);
        uint8_t* encoding = open.encoding();
        // Made before the encoding is touched, so it remembers the source's address. A missing
        // encoding counts as length 0.
        KeptEncoding kept{kept_, encoding, encoding ? open.length() : 0};
        const bool isShared = is_shared(value.type);
        if (!kept.length || leaves_out(DONT_DO_ENCODED))
            encoding = nullptr;
        else if (isShared)
            share_octets(reinterpret_cast<uint8_t*>(&encoding), kept.length);
        else
            copy_of(kept);

        // Cleared before the test below, so a decoded value that is to be left out is neither
        // looked up nor walked.
        if (leaves_out(DONT_DO_DECODED)) open.set_decoded(nullptr);
        if (open.decoded()) {
            // The number stored in the open type is the one clue to how its value is laid out, so
            // without a matching PDU the copy fails.
            const TypeRef type = find_pdu(world_, open.pdu_number(), true);
            if (!type) fail(world_, Row::OpenTypeCopyFailed);
            // Strings in the decoded value may now be looked for in this encoding as well. A
            // shared encoding is not added.
            if (kept.length && !isShared) kept_ = &kept;
            own_pdu(type, reinterpret_cast<uint8_t*>(open.decoded_slot()));
            kept_ = kept.outer;
        }
        if (kept.copy)
            encoding = kept.copy;  // even one that was to be left out, when the value points into it
        // Waits until the decoded value has been walked, because that walk may be what makes the
        // copy of the encoding.
        open.set_encoding(encoding, encoding ? kept.length : 0);
        const bool hasUserField = value.type->count == 0;
        if (hasUserField) copy_user_field(value);
    }

    void copy_user_field(const ValueRef& value) {
        if (world_.record->presetDecodingFlags & PRESET_OPEN_TYPE_FIELD) {
            // A type without room after the OpenTypeValue has no field to fill.
            if (value.type->valueSize > sizeof(OpenTypeValue))
                store(value.place + sizeof(OpenTypeValue), world_.openTypeUserField);
        } else if (world_.userFieldCopy) {
            const int code = call_application(world_, [&] {
                // The function gets the open type in the source and the one in the copy. The
                // latter has its encoding and decoded value set by now, and toSource_ is again
                // that of the piece holding it.
                return world_.userFieldCopy(world_.record, value.place + toSource_, value.place);
            });
            if (code) fail(world_, Row::UserFieldFunctionFailed);
        }
    }

    void own_contained(const ValueRef& value) {
        const ContainedRef both(value);
        const ValueRef string = both.string();
        if (leaves_out(DONT_DO_ENCODED))
            memset(string.place, 0, string.type->valueSize);
        else
            own_held(string);

        if (!both.has_decoded()) return;
        uint8_t** const slot = both.decoded_slot();
        if (leaves_out(DONT_DO_DECODED)) *slot = nullptr;
        if (!*slot) return;
        // inContained has a part in whether octets count as lying in the input. It is put back for
        // the values that follow.
        const bool outer = std::exchange(whereabouts_.inContained, true);
        own_outermost(both.decoded_type(), reinterpret_cast<uint8_t*>(slot));
        whereabouts_.inContained = outer;
    }

    bool leaves_out(uint64_t flag) const { return leftOut_ & flag; }

    bool is_shared(const TypeRef& type) const {
        // Two conditions: the type is one that may refer to the input, and at this point of the
        // walk its octets do lie there.
        return refers_to_input(type.record()) && octets_in_input(world_, type, whereabouts_);
    }

    World& world_;
    uint64_t leftOut_;        // the flags that ask for one side of open types only
    ptrdiff_t toSource_ = 0;  // from the piece being walked to the one it was copied from
    Whereabouts whereabouts_;
    KeptEncoding* kept_ = nullptr;  // of the open types around the piece, innermost first
};

}  // namespace

// Copies into a place the caller has; the parts get memory from decoded_room.
void exer_copy_it(World& world, const ValueRef& source, uint8_t* place) {
    Copier(world).copy_to(source, place);
}

void* exer_copy_outermost(World& world, const TypeRef& type, const void* value) {
    // The variable starts as the source's address and serves as the slot, so own_pdu leaves the
    // address of the copy in it.
    void* copy = const_cast<void*>(value);
    Copier(world).own_pdu(type, reinterpret_cast<uint8_t*>(&copy));
    return copy;
}

int copy_value(ZeqGlobal* record, int pdunum, void* source, void** destination, Whereabouts whereabouts) {
    // These errors are returned before a call is set up, and *destination is not changed by them.
    if (!record || !source || !destination) return ZEQ_BAD_ARGUMENT;
    World* const world = world_of(record);
    if (!world) return ZEQ_NO_CONTROL_TABLE;
    const TypeRef type = find_pdu(*world, pdunum);
    if (!type) return ZEQ_BAD_PDU_NUMBER;

    // A buffer counts only when it has both an address and a decodingLength above 0; otherwise
    // *destination becomes null. The address of the copy is stored at the very end, so a copy that
    // fails halfway is not handed out.
    const uint64_t size = *destination ? record->decodingLength : 0;
    void* const buffer = size ? *destination : nullptr;
    *destination = buffer;
    const CallPlan plan{.operation = ZEQ_COPYING,
                        .trap = services_trap(*world),
                        .errorRoutine = raise_quietly,
                        .isService = true};
    return run_call(*world, plan, [&](World& w) {
        dopenOut(w, buffer, size, 0);
        void* copy = source;
        // Made inside the call, as the constructor looks at the running operation. The memory is
        // taken between dopenOut and dclosOut.
        Copier(w, whereabouts).own_pdu(type, reinterpret_cast<uint8_t*>(&copy));
        dclosOut(w);
        *destination = copy;
        return 0;
    });
}

}  // namespace qorvun

// The value is copied as an outermost one, with empty Whereabouts: own_pdu fills in the PDU.
int zeqCpyValue(ZeqGlobal* record, int pdunum, void* source, void** destination) {
    return qorvun::copy_value(record, pdunum, source, destination, {});
}
