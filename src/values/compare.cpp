// One walk over two values of a type. The views make all forms of a value alike; what is left to tell apart
// are the families, and the two manners of comparing.
#include "values/compare.h"

#include <algorithm>
#include <cstring>

#include "core/application_call.h"
#include "core/call.h"
#include "core/memory/memory.h"
#include "core/process_wide.h"
#include "model/bits.h"
#include "qorvun/values.h"
#include "qorvun/variables.h"
#include "values/contents_check.h"
#include "values/huge_integer.h"
#include "values/real/real_text_order.h"
#include "values/time/iso_time.h"
#include "values/time/useful_time.h"

// Kinds under their own number are compared at once, 253 by components, 254 by alternative; 255 needs the
// linked comparer.
const uint8_t typeComplexity[79] = {
    0,   1,   2,   255, 255, 5,   6,   7,   8,   255, 255, 253, 253, 254, 255, 255,  // 0 to 15
    255, 255, 255, 255, 20,  255, 255, 255, 24,  25,  255, 255, 28,  29,  30,  255,  // 16 to 31
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,  // 32 to 47
    255, 255, 255, 255, 255, 255, 255, 55,  253, 253, 58,  59,  255, 255, 255, 63,   // 48 to 63
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 74,  255, 255, 255, 78,        // 64 to 78
};

namespace qorvun {

namespace {

bool same_octets(const void* a, const void* b, uint64_t count) {
    // memcmp may not be given null pointers even for no octets, so the count is looked at first.
    return count == 0 || memcmp(a, b, count) == 0;
}

// ---- bits, from any position on

// Up to eight bits, as a number.
unsigned bits_at(const uint8_t* octets, uint64_t first, unsigned count) {
    const unsigned shift = first % 8;
    const uint8_t* octet = octets + first / 8;
    // The second octet is read only if the bits reach into it, so nothing behind the last bit is
    // touched. Four bits from position 6 take the last two of one octet and the first two of the
    // next; the shift by 16 - 6 - 4 = 6 brings them to the low end.
    const unsigned two = static_cast<unsigned>(octet[0] << 8 | (shift + count > 8 ? octet[1] : 0));
    return two >> (16 - shift - count) & ((1u << count) - 1);
}

bool same_bits(const uint8_t* a, uint64_t firstOfA, const uint8_t* b, uint64_t firstOfB, uint64_t count) {
    uint64_t done = 0;
    // If both runs begin at an octet, whole octets are compared at once and the loop gets the last
    // few bits. Otherwise the loop goes through everything, eight bits at a time.
    if (firstOfA % 8 == 0 && firstOfB % 8 == 0) {
        if (!same_octets(a + firstOfA / 8, b + firstOfB / 8, count / 8)) return false;
        done = count / 8 * 8;
    }
    for (; done < count; done += 8) {
        const auto bits = static_cast<unsigned>(std::min<uint64_t>(count - done, 8));
        if (bits_at(a, firstOfA + done, bits) != bits_at(b, firstOfB + done, bits)) return false;
    }
    return true;
}

bool same_bit_string(const StringView& a, const StringView& b, bool named) {
    const auto count_of = [named](const StringView& string) {
        // Zeros at the end mean nothing in a string with named bits: 101 and 10100 are equal
        // there, and differ without names.
        return named ? without_trailing_zeros(string.octets(), string.count) : string.count;
    };
    const uint64_t count = count_of(a);
    return count == count_of(b) && same_bits(a.octets(), 0, b.octets(), 0, count);
}

// A segmented string as one run of bits, wherever its segments end.
class SegmentReader {
public:
    explicit SegmentReader(const ValueRef& value) : segments_(value), next_(segments_.begin()) {}
    // `next_` is an iterator of this object's own `segments_`; a copy would go on with that of
    // another object.
    SegmentReader(const SegmentReader&) = delete;
    SegmentReader& operator=(const SegmentReader&) = delete;

    // How many bits of the segment are left; 0 at the end of the string.
    uint64_t left() {
        // Goes on until a segment has something left, so empty segments are passed over. This has
        // to be called before `octets` and `first` are used, as it is what moves them to the next
        // segment.
        for (; first == end_ && next_ != segments_.end(); ++next_) {
            const StringView segment = *next_;
            octets = segment.octets();
            first = 0;
            // Segments with a unit count characters or octets, which are turned into bits; without
            // one the count is in bits already.
            end_ = segment.unit ? segment.octet_count() * 8 : segment.count;
        }
        return end_ - first;
    }

    const uint8_t* octets = nullptr;
    // Moved on by the caller, by as many bits as it has dealt with.
    uint64_t first = 0;

private:
    // Must be declared before `next_`, which is initialized from it.
    Segments segments_;
    Segments::Iterator next_;
    uint64_t end_ = 0;
};

// ---- the walk

template <class Range, class Same>
bool same_sequence(const Range& a, const Range& b, Same same) {
    auto i = a.begin();
    auto j = b.begin();
    for (; i != a.end() && j != b.end(); ++i, ++j)
        if (!same(*i, *j)) return false;
    // Both must have ended, or a sequence would equal a longer one that begins with it.
    return !(i != a.end()) && !(j != b.end());
}

std::string_view text_of(const StringView& string) {
    return {reinterpret_cast<const char*>(string.octets()), string.count};
}

// Whole is used by compare_call and zeq_compare_them, Quick by equal_values and zeqCmpObjects.
enum class Manner : uint8_t {
    Whole,  // of the linked comparer
    Quick,  // of codecs and checks: a CHOICE without an alternative equals none, REAL is compared by its bits
};

class Comparer {
public:
    // The flags of encoding and decoding are joined, so a side is left out if either set asks for
    // it. Within another operation they have no effect here.
    Comparer(World& world, Manner manner)
        : world_(world),
          manner_(manner),
          ownCall_(world.record->runningOperation == ZEQ_COMPARING),
          leftOut_(ownCall_ ? world.record->encodingFlags | world.record->decodingFlags : 0) {}

    // Values where their parents hold them. (Copying a ValueRef takes longer than comparing two numbers.)
    bool same(const ValueRef& a, const ValueRef& b) {
        // The type of `a` decides for both, so both values must be of the same type.
        return behind_pointer(a.type.record()) ? same_value(a.follow(), b.follow()) : same_value(a, b);
    }

    bool same_value(const ValueRef& a, const ValueRef& b) {
        // A missing value equals nothing but another missing one.
        if (!a.place || !b.place) return a.place == b.place;
        // A quick walk passes the kinds marked 255 to the linked comparer. A whole walk does not,
        // so zeq_compare_them works through the switch below instead of being sent back here.
        if (manner_ == Manner::Quick && needs_linked_comparer(a.type.kind())) {
            if (!process_wide(zeq_compare_themFp)) fail(world_, Row::ComparatorNotLinked);
            const ValueCursor first{a}, second{b};
            return process_wide(zeq_compare_themFp)(world_.record, &first, &second) == 0;
        }
        switch (a.type.family()) {
            case Family::Unused:
            case Family::Null:
                return true;
            case Family::Integer:
            case Family::Enumerated:
                return a.count_field() == b.count_field();
            case Family::Boolean:
                // Every octet other than 0 is true, so 1 and 255 are equal.
                return !*a.place == !*b.place;
            case Family::Real:
                return same_real(a, b);
            case Family::UsefulTime:
                return same_time(load<TimeStruct>(a.place), load<TimeStruct>(b.place));
            case Family::Arcs:
                return same_arcs(a, b);
            case Family::Components:
                return same_components(a, b);
            case Family::Choice:
                return same_alternative(a, b);
            case Family::SetOf:
            case Family::SequenceOf:
                return same_elements(a, b);
            case Family::OpenType:
                return same_open_type(a, b);
            case Family::Contained:
                return same_contained(a, b);
            default:
                return linked(a.type.record()) ? same_segments(a, b) : same_string(a, b);
        }
    }

private:
    static bool needs_linked_comparer(Kind kind) {
        const auto i = static_cast<size_t>(kind);
        // Kinds beyond the table are treated like those marked 255.
        return i >= std::size(typeComplexity) || typeComplexity[i] == 255;
    }

    bool same_real(const ValueRef& a, const ValueRef& b) {
        const TypeRecord& type = a.type.record();
        const auto text = [](const uint8_t* place) { return reinterpret_cast<const char*>(place); };
        switch (a.type.kind()) {
            case Kind::RealText:
                // Called for the check alone: both texts have to pass it before they are compared.
                checked_string(world_, a);
                checked_string(world_, b);
                return compare_char_real(text(a.place), text(b.place)) == 0;
            case Kind::RealMixed:
                // A number and a text are equal only if both are zero; other values of different
                // forms are not converted to find out.
                if (a.count_field() != b.count_field()) return is_zero(a) && is_zero(b);
                if (a.count_field() == 1)
                    return compare_char_real(text(a.data_pointer()), text(b.data_pointer())) == 0;
                return same_octets(a.data(), b.data(), type.valueSize - type.dataOffset);
            default:
                // The application's own comparison, with 0 for equal, is asked in a whole walk
                // only. It gets numbers in binary form; decimal texts and mixed values are dealt
                // with above.
                if (manner_ == Manner::Whole && world_.checkFloatValueFn)
                    return world_.checkFloatValueFn(world_.record, a.place, b.place, &type, &type, 0) == 0;
                // Comparing the stored octets tells 0.0 from -0.0, and finds a NaN equal to one
                // with the same bits.
                return same_octets(a.place, b.place, type.valueSize);
        }
    }

    // Zero has no digits in BER (X.690 8.5.2), so a text of it comes back as a number.
    static bool is_zero(const ValueRef& mixed) {
        // Text and number each have their own test, so a text such as 0.00 and the doubles 0.0 and
        // -0.0 all count as zero.
        const uint8_t* const data = mixed.data();
        return mixed.count_field() == 1 ? compare_char_real(load<const char*>(data), "0") == 0
                                        : load<double>(data) == 0;
    }

    bool same_string(const ValueRef& a, const ValueRef& b) {
        const TypeRecord& type = a.type.record();
        const StringView first = checked_string(world_, a), second = checked_string(world_, b);
        switch (a.type.family()) {
            case Family::BitString:
                return same_bit_string(first, second, has_named_bits(type));
            case Family::HugeInteger: {
                const bool isUnsigned = type.bound == 0;
                return order_huge({first.octets(), first.count}, {second.octets(), second.count},
                                  isUnsigned) == 0;
            }
            case Family::IsoTime:
                return same_iso_time(text_of(first), text_of(second));
            default:
                break;
        }
        // Equal octets settle most cases at once. Only time strings that differ are looked at
        // again, because one moment can be written in several ways, such as 1200Z and 1300+0100.
        if (first.count == second.count && same_octets(first.octets(), second.octets(), first.octet_count()))
            return true;
        const auto timeType = static_cast<TimeType>(type.universalTag);
        const bool isTime = a.type.kind() == Kind::CharsTerminated &&
                            (timeType == TimeType::Utc || timeType == TimeType::Generalized);
        return isTime && same_time(text_of(first), text_of(second), timeType);
    }

    bool same_segments(const ValueRef& valueA, const ValueRef& valueB) {
        SegmentReader a(valueA), b(valueB);
        // Each turn compares what both current segments still hold, so their borders need not
        // agree: segments of 16 and 8 bits against 8 and 16 are compared in three runs of 8.
        while (const uint64_t count = std::min(a.left(), b.left())) {
            // A null pointer is an error only in a segment that claims to hold something, since
            // empty ones do not get this far.
            if (!a.octets || !b.octets) fail(world_, Row::NullPointerInValue);
            if (!same_bits(a.octets, a.first, b.octets, b.first, count)) return false;
            a.first += count;
            b.first += count;
        }
        const bool named = valueA.type.family() == Family::BitString && has_named_bits(valueA.type.record());
        // At least one string has ended here. With named bits the other may go on with zeros;
        // otherwise it must have ended too.
        return named ? rest_is_zero(a) && rest_is_zero(b) : a.left() == b.left();
    }

    bool rest_is_zero(SegmentReader& segments) {
        while (const uint64_t count = segments.left()) {
            if (!segments.octets) fail(world_, Row::NullPointerInValue);
            const uint64_t end = segments.first + count;
            // The count without zeros at the end goes beyond `first` only if a set bit lies in the
            // part not yet read. With `first` 5, `end` 12 and the last set bit at index 8 it is 9,
            // so the rest is not zero.
            if (without_trailing_zeros(segments.octets, end) > segments.first) return false;
            segments.first = end;
        }
        return true;
    }

    bool same_arcs(const ValueRef& a, const ValueRef& b) {
        const Arcs first = checked_arcs(world_, a), second = checked_arcs(world_, b);
        return same_sequence(first, second, [](uint64_t x, uint64_t y) { return x == y; });
    }

    bool same_components(const ValueRef& a, const ValueRef& b) {
        return same_sequence(Components(a), Components(b), [this](const Component& x, const Component& y) {
            // If only one side has the component, its value is compared with the default: a
            // component left out equals one that spells the default. Without a default the two
            // values differ.
            if (x.present && y.present) return same(x.value, y.value);
            if (x.present == y.present) return true;
            if (!has_default(*x.field)) return false;
            return same(x.present ? x.value : y.value, default_of(world_.schema, *x.field));
        });
    }

    bool same_alternative(const ValueRef& a, const ValueRef& b) {
        const Alternative first = selected(a), second = selected(b);
        if (first.number != second.number) return false;
        // Number 0 means that no alternative is chosen, on both sides at this point. A whole walk
        // takes that as equal, a quick one does not.
        if (!first.number) return manner_ == Manner::Whole;
        // A removed field has no value to look at, so the same number is enough.
        return removed(*first.field) || same(first.value, second.value);
    }

    bool same_elements(const ValueRef& a, const ValueRef& b) {
        const Elements first = checked_elements(world_, a), second = checked_elements(world_, b);
        // The walks over the elements rely on equal counts; same_set would otherwise miss the
        // surplus elements of the longer set.
        if (first.count() != second.count()) return false;
        if (a.type.family() == Family::SetOf) return same_set(first, second);
        return same_sequence(first, second,
                             [this](const ValueRef& x, const ValueRef& y) { return same(x, y); });
    }

    // Elements of a SET OF have no order, but two equal sets were mostly built in the same one. So only those
    // are paired up that differ from what stands at their position in the other set. No pair is
    // compared twice, which in nested sets would double with each level.
    bool same_set(const Elements& a, const Elements& b) {
        // Taken before the two lists, so that release_work gives back their memory and what was
        // taken during the comparisons.
        const WorkMark mark = world_.work.mark;
        WorkVec<ValueRef> unpaired(world_), candidates(world_);
        same_sequence(a, b, [&](const ValueRef& x, const ValueRef& y) {
            if (!same(x, y)) {
                unpaired.push_back(x);
                candidates.push_back(y);
            }
            // True even after a difference, so that the walk reaches the end and collects every
            // position that differs.
            return true;
        });
        const auto pair_up = [&](size_t i) {
            for (size_t j = 0; j < candidates.size(); ++j)
                if (j != i && candidates[j].place && same(unpaired[i], candidates[j])) {
                    candidates[j].place = nullptr;
                    return true;
                }
            return false;
        };
        size_t paired = 0;
        while (paired < unpaired.size() && pair_up(paired)) ++paired;
        release_work(world_, mark);
        // The pairing stops at the first element without a partner, which leaves `paired` short of
        // the size.
        return paired == unpaired.size();
    }

    // ---- open types and contained values: decoded, encoded or both

    bool same_open_type(const ValueRef& a, const ValueRef& b) {
        const OpenTypeRef first(a), second(b);
        // One decoded side is enough to choose this way, and then the encodings are not looked at.
        // A decoded value therefore differs from one that is there only in encoded form.
        const bool decoded = !leaves_out(DONT_DO_DECODED) && (first.decoded() || second.decoded());
        if (decoded ? !same_decoded(first, second)
                    : !leaves_out(DONT_DO_ENCODED) && !same_encoding(first, second))
            return false;
        // Asked only when the values are equal so far. Its code does not mean unequal: anything
        // but 0 makes the whole comparison fail.
        if (world_.userFieldCompare) {
            const int code = call_application(
                world_, [&] { return world_.userFieldCompare(world_.record, a.place, b.place); });
            if (code) fail(world_, Row::UserFieldFunctionFailed);
        }
        return true;
    }

    bool same_decoded(const OpenTypeRef& a, const OpenTypeRef& b) {
        // Both must be decoded and have the same PDU number. With number 0 there is no type to
        // compare them by, so they count as different.
        if (!a.decoded() || !b.decoded() || a.pdu_number() != b.pdu_number() || a.pdu_number() == 0)
            return false;
        const TypeRef type = find_pdu(world_, a.pdu_number(), true);
        if (!type) fail(world_, Row::OpenTypeCopyFailed);
        return same({type, a.decoded()}, {type, b.decoded()});
    }

    static bool same_encoding(const OpenTypeRef& a, const OpenTypeRef& b) {
        // A length counts only if there is an encoding, so a missing encoding equals an empty one.
        const uint64_t lengthA = a.encoding() ? a.length() : 0, lengthB = b.encoding() ? b.length() : 0;
        return lengthA == lengthB && same_octets(a.encoding(), b.encoding(), lengthA);
    }

    bool same_contained(const ValueRef& a, const ValueRef& b) {
        const ContainedRef first(a), second(b);
        uint8_t* const x = decoded_of(first);
        uint8_t* const y = decoded_of(second);
        // Two decoded values are compared as such, whatever their encodings hold.
        if (x && y) return same({first.decoded_type(), x}, {second.decoded_type(), y});
        if (x || y) {
            // Only the encodings can tell, if both are there.
            const bool comparable = ownCall_ && !leaves_out(DONT_DO_ENCODED) &&
                                    string_of(first.string()).count && string_of(second.string()).count;
            return comparable && same(first.string(), second.string());
        }
        // With neither side decoded the encodings decide. If they are left out as well, nothing
        // remains that could differ.
        return leaves_out(DONT_DO_ENCODED) || same(first.string(), second.string());
    }

    uint8_t* decoded_of(const ContainedRef& contained) const {
        // Leaving out the decoded side makes a value look as if it were not decoded, which sends
        // same_contained on to the encodings.
        return contained.has_decoded() && !leaves_out(DONT_DO_DECODED) ? *contained.decoded_slot() : nullptr;
    }

    bool leaves_out(uint64_t flag) const { return leftOut_ & flag; }

    World& world_;
    Manner manner_;
    // Must stay before `leftOut_`, whose initializer reads it.
    bool ownCall_;      // compares for the application, not in the middle of another call
    uint64_t leftOut_;  // the flags that ask to look at one side of open types only
};

int compare_call(World& world, const ValueRef& a, const ValueRef& b) {
    const CallPlan plan{.operation = ZEQ_COMPARING,
                        .trap = services_trap(world),
                        .errorRoutine = raise_quietly,
                        .isService = true};
    // Equal gives 0 and different gives 1. The Comparer is made inside the call because its
    // constructor looks at the running operation.
    return run_call(world, plan, [&](World& w) { return Comparer(w, Manner::Whole).same(a, b) ? 0 : 1; });
}

}  // namespace

// Sets up no call of its own, unlike the functions for the application, so it belongs inside one
// that is running.
bool equal_values(World& world, const ValueRef& a, const ValueRef& b) {
    return Comparer(world, Manner::Quick).same(a, b);
}

int zeq_compare_them(ZeqGlobal* record, const ValueCursor* a, const ValueCursor* b) {
    // The cursors already stand at the values themselves, so no pointer is followed first. The
    // record must have a World, which is not checked here.
    return Comparer(*world_of(record), Manner::Whole).same_value(a->value, b->value) ? 0 : 1;
}

}  // namespace qorvun

using namespace qorvun;

int zeqCmpValue(ZeqGlobal* record, int pdunum, void* a, void* b) {
    // Wrong arguments, a missing control table and an unknown PDU number are reported by codes of
    // their own before any comparison starts.
    if (!record || !a || !b) return ZEQ_BAD_ARGUMENT;
    World* const world = world_of(record);
    if (!world) return ZEQ_NO_CONTROL_TABLE;
    const TypeRef type = find_pdu(*world, pdunum);
    if (!type) return ZEQ_BAD_PDU_NUMBER;
    return compare_call(*world, {type, static_cast<uint8_t*>(a)}, {type, static_cast<uint8_t*>(b)});
}

int zeqCmpOpenType(ZeqGlobal* record, void* a, void* b) {
    // An open type is described well enough by its kind and size, so no PDU number is needed. The
    // record is static, which keeps it in place for as long as the TypeRef is used.
    static constexpr TypeRecord openType = [] {
        TypeRecord type{};
        type.valueSize = sizeof(OpenTypeValue);
        type.kind = static_cast<uint32_t>(Kind::OpenType);
        return type;
    }();
    if (!record || !a || !b) return ZEQ_BAD_ARGUMENT;
    World* const world = world_of(record);
    if (!world) return ZEQ_NO_CONTROL_TABLE;
    const TypeRef type(world->schema, &openType);
    return compare_call(*world, {type, static_cast<uint8_t*>(a)}, {type, static_cast<uint8_t*>(b)});
}

int zeqCmpObjects(void* a, void* b, TypeRecord* record, ZeqGlobal* worldRecord, int pointered) {
    // Unlike the two functions above, this one gives nonzero for equal. Two null pointers are
    // equal, and one alone equals nothing.
    if (!a || !b) return a == b;
    World* const world = world_of(worldRecord);
    if (!world) return 0;
    const TypeRef type(world->schema, record);
    const ValueRef first{type, static_cast<uint8_t*>(a)}, second{type, static_cast<uint8_t*>(b)};
    // The result of run_call is not used, so a call that ends early leaves this at 0, which reads
    // as different.
    int equal = 0;
    // Keeps the operation that is running, so that the Comparer can still tell a comparison for
    // the application from one within another call.
    run_call(*world, {.operation = worldRecord->runningOperation, .isService = true}, [&](World& w) {
        Comparer comparer(w, Manner::Quick);
        // `pointered` says that the places may hold pointers to the values, which same() follows
        // if the type calls for it.
        equal = pointered ? comparer.same(first, second) : comparer.same_value(first, second);
        return 0;
    });
    return equal;
}
