// What the macros of generated code call to build parts of values. Nearly all of it has one shape: a cleared
// record that holds, somewhere, a count and the address of copied contents, or the address of a copied value.
#include <cstddef>
#include <cstring>

#include "model/fields.h"
#include "qorvun/api.h"
#include "qorvun/values.h"
#include "values/copy.h"
#include "values/time/useful_time.h"

using namespace qorvun;

namespace {

// Copies one scalar or struct into memory of its own. The parameter type of the calling wrapper
// fixes T, and so how many octets the result holds. Null means that there was no memory.
template <class T>
void* new_copy(ZeqGlobal* world, T value) {
    void* const memory = zeqGetMemory(world, sizeof value);
    if (memory) store(memory, value);
    return memory;
}

// A string or list of its own is a whole record; in others a pair like it stands at an offset.
struct Record {
    uint64_t size = sizeof(DataBuffer);
    uint64_t offset = 0;
};
// The count and the address take the first 16 octets, and the address of a decoded value the last
// 8, so 24 in all. An encoded string fills the first part and a decoded one the second.
constexpr Record kContained{24, 0};
constexpr uint64_t kContainedValue = 16;

// Subtracts instead of adding, since offset + octets could wrap around. With size 24, 8 octets fit
// at offset 16 (8 <= 8) but not at 17 (8 <= 7).
bool fits(uint64_t offset, uint64_t octets, uint64_t size) {
    return offset <= size && octets <= size - offset;
}

// The room must be no smaller than the octets, because new_record clears the difference, which is
// unsigned. A null source goes only with 0 octets.
struct Contents {
    const void* source;
    uint64_t octets;
    uint64_t room;  // cleared behind the copied octets; 0: no memory at all
};

// Makes the record first, then its contents, and stores the pair last. The count is kept as given,
// in characters, bits or elements, and is never checked against the octets.
void* new_record(ZeqGlobal* world, Record record, uint64_t count, Contents contents) {
    // Both checks come before any memory is taken, so a refusal has nothing to undo. An empty
    // string may have a null source.
    if (!fits(record.offset, sizeof(DataBuffer), record.size) || (contents.octets && !contents.source))
        return nullptr;
    auto* const memory = static_cast<uint8_t*>(zeqGetInitializedMemory(world, record.size));
    if (!memory) return nullptr;
    DataBuffer buffer{count, nullptr};
    if (contents.room) {
        buffer.value = zeqGetMemory(world, contents.room);
        if (!buffer.value) {
            // The record has no owner yet, so it has to go when its contents get no memory.
            zeqFreeMemory(world, memory);
            return nullptr;
        }
        // memcpy must not get a null pointer even for 0 octets, and an empty source may be null.
        if (contents.octets) memcpy(buffer.value, contents.source, contents.octets);
        // This writes the terminator of a character string and the spare octet of a bit string.
        // For a list without a source it clears the whole array.
        memset(static_cast<uint8_t*>(buffer.value) + contents.octets, 0, contents.room - contents.octets);
    }
    store(memory + record.offset, buffer);
    return memory;
}

// A count of 4 with elements of 8 octets copies 32. A product beyond 64 bits gives null, as
// otherwise a small array would go with a large count.
void* new_list(ZeqGlobal* world, const void* elements, uint64_t count, uint64_t elementSize) {
    uint64_t octets;
    if (__builtin_mul_overflow(count, elementSize, &octets)) return nullptr;
    return new_record(world, {}, count, {elements, octets, octets});
}

// Room for one more bit than there are, as generated code expects.
void* new_bits(ZeqGlobal* world, Record record, const uint8_t* bits, uint64_t count) {
    // 7 bits take 1 octet, 8 bits take 2, and an empty string takes none and keeps a null address.
    const uint64_t room = count ? count / 8 + 1 : 0;
    // Rounds up without adding 7 to the count, which could wrap for counts near the top of 64
    // bits. For 8 bits, 1 octet is copied and the second is cleared.
    return new_record(world, record, count, {bits, count / 8 + (count % 8 != 0), room});
}

// A record with a copied value, whose address goes to an offset, and the number of its PDU at the start.
void* new_decoded(ZeqGlobal* world, uint64_t size, void* value, int pdunum, unsigned pduWidth,
                  uint64_t offset, Whereabouts whereabouts = {}) {
    // A width of 0 means that the record has no place for a number.
    if (!fits(offset, sizeof(void*), size) || pduWidth > size) return nullptr;
    auto* const memory = static_cast<uint8_t*>(zeqGetInitializedMemory(world, size));
    if (!memory) return nullptr;
    void* copy = nullptr;
    // When the value can't be copied the still empty record is given back, so the caller gets
    // either a complete record or null.
    if (copy_value(world, pdunum, value, &copy, whereabouts) != 0) {
        zeqFreeMemory(world, memory);
        return nullptr;
    }
    // Widened as a signed number, so that -1 fills all 8 octets of a wide field with ones and not
    // just the lower 4.
    if (pduWidth) put_uint(memory, pduWidth, static_cast<uint64_t>(int64_t{pdunum}));
    store(memory + offset, copy);
    return memory;
}

// ---- times

int set_time(ZeqGlobal* world, TimeStruct* time, const char* text, TimeType type) {
    // UTCTime has no fraction and its call doesn't set these two, so they must start at 0.
    uint16_t f[6], digits = 0;
    uint32_t fraction = 0;
    int difference;
    const int code =
        type == TimeType::Utc
            ? zeqUTCTimeToShorts(world, text, &f[0], &f[1], &f[2], &f[3], &f[4], &f[5], &difference)
            : zeqGeneralizedTimeToShorts(world, text, &f[0], &f[1], &f[2], &f[3], &f[4], &f[5], &fraction,
                                         &digits, &difference);
    // Leaves before the first write to the caller's struct, which keeps its old contents when the
    // text is wrong.
    if (code) return code;

    // Brings the fraction to thousandths. One digit 5 becomes 500, and 123456 with six digits
    // becomes 123, cut off and not rounded. The result then fits 16 bits.
    for (; digits < 3; ++digits) fraction *= 10;
    for (; digits > 3; --digits) fraction /= 10;
    // Of the difference that came with the numbers, 0 may be a local time and 1 a 'Z'.
    const TimeStruct zone = scan_time(text, type).time;
    // The numbers come unsigned, and the braces below refuse an implicit narrowing, so each is
    // cast.
    const auto number = [](auto value) { return static_cast<int16_t>(value); };
    *time = {number(f[0]), number(f[1]),     number(f[2]),    number(f[3]), number(f[4]),
             number(f[5]), number(fraction), zone.difference, zone.utc};
    return 0;
}

// Reads the text into a local struct first, so memory is taken only for a time that could be read.
// Null stands for a wrong text as well as for no memory.
void* new_time(ZeqGlobal* world, const char* text, TimeType type) {
    TimeStruct time{};
    return set_time(world, &time, text, type) == 0 ? new_copy(world, time) : nullptr;
}

}  // namespace

// ---- numbers and addresses behind a pointer

void* zeq__Char_copy(ZeqGlobal* world, int8_t value) {
    return new_copy(world, value);
}
void* zeq__UChar_copy(ZeqGlobal* world, uint8_t value) {
    return new_copy(world, value);
}
// Stores one octet though the argument is an int. The number is not reduced to 0 or 1, so 2 is
// stored as 2.
void* zeq__Bool_copy(ZeqGlobal* world, int value) {
    return new_copy(world, static_cast<uint8_t>(value));
}
void* zeq__Short_copy(ZeqGlobal* world, int16_t value) {
    return new_copy(world, value);
}
void* zeq__UShort_copy(ZeqGlobal* world, uint16_t value) {
    return new_copy(world, value);
}
void* zeq__Int_copy(ZeqGlobal* world, int32_t value) {
    return new_copy(world, value);
}
void* zeq__UInt_copy(ZeqGlobal* world, uint32_t value) {
    return new_copy(world, value);
}
// Takes 64 bits whatever the width of long on the platform, just like the LongLong form.
void* zeq__Long_copy(ZeqGlobal* world, int64_t value) {
    return new_copy(world, value);
}
void* zeq__ULong_copy(ZeqGlobal* world, uint64_t value) {
    return new_copy(world, value);
}
void* zeq__LongLong_copy(ZeqGlobal* world, int64_t value) {
    return new_copy(world, value);
}
void* zeq__ULongLong_copy(ZeqGlobal* world, uint64_t value) {
    return new_copy(world, value);
}
void* zeq__Float_copy(ZeqGlobal* world, float value) {
    return new_copy(world, value);
}
void* zeq__Double_copy(ZeqGlobal* world, double value) {
    return new_copy(world, value);
}
// Copies the address alone. What it points to stays shared with the caller.
void* zeq__Ptr_copy(ZeqGlobal* world, void* value) {
    return new_copy(world, value);
}

// ---- strings and lists

void* zeq__CharStr_new(ZeqGlobal* world, uint32_t length) {
    // The length is widened before the terminator is added, as 4294967295 + 1 would be 0 in 32
    // bits.
    auto* const text = static_cast<char*>(zeqGetMemory(world, uint64_t{length} + 1));
    // Only the first octet is set, which makes an empty string. The caller writes the characters
    // and their terminator.
    if (text) *text = '\0';
    return text;
}

void* zeq__CharStr_copy(ZeqGlobal* world, const char* text) {
    if (!text) return nullptr;
    // Counts the terminator, so that the one memcpy brings it along.
    const size_t size = strlen(text) + 1;
    void* const copy = zeqGetMemory(world, size);
    return copy ? memcpy(copy, text, size) : nullptr;
}

void* zeq__UnbCharString_copy(ZeqGlobal* world, const char* characters, uint32_t length) {
    // One octet more than the length leaves room for a terminator that the length doesn't count.
    // An empty string gets no memory and a null address.
    return new_record(world, {}, length, {characters, length, length ? uint64_t{length} + 1 : 0});
}

void* zeq__UnbCharString_copy_nullterm(ZeqGlobal* world, const char* text) {
    if (!text) return nullptr;
    const size_t length = strlen(text);
    // Unlike the form with a length, an empty text still gets its one octet, so the address points
    // to a terminator and is not null.
    return new_record(world, {}, length, {text, length, length + 1});
}

void* zeq__BmpString_copy(ZeqGlobal* world, const uint16_t* characters, uint32_t count) {
    // The count is in characters of 2 octets, so 3 characters copy 6. No terminator is added.
    return new_list(world, characters, count, sizeof *characters);
}

void* zeq__UnivString_copy(ZeqGlobal* world, const uint32_t* characters, uint32_t count) {
    return new_list(world, characters, count, sizeof *characters);
}

void* zeq__UnbBitStr_copy(ZeqGlobal* world, const uint8_t* bits, uint32_t count) {
    return new_bits(world, {}, bits, count);
}

void* zeq__UnbSeqOf_copy(ZeqGlobal* world, const void* elements, uint32_t count, uint64_t elementSize) {
    // Elements are copied octet by octet, so addresses inside them still point to the caller's
    // data.
    return new_list(world, elements, count, elementSize);
}

// Cleared, whether that is asked for or not.
void* zeq__UnbSeqOf_new(ZeqGlobal* world, uint32_t count, uint64_t elementSize, int) {
    uint64_t octets;
    if (__builtin_mul_overflow(count, elementSize, &octets)) return nullptr;
    // No octets are copied, which lets the null source pass, and the whole room is cleared. The
    // count already stands in the record, so a reader sees that many zeroed elements until the
    // caller fills them.
    return new_record(world, {}, count, {nullptr, 0, octets});
}

// ---- strings with a contents constraint

void* zeq__OctStrCC_copy_encoded(ZeqGlobal* world, const uint8_t* octets, uint64_t length) {
    return new_record(world, kContained, length, {octets, length, length});
}

void* zeq__BitStrCC_copy_encoded(ZeqGlobal* world, const uint8_t* bits, uint64_t count) {
    return new_bits(world, kContained, bits, count);
}

void* zeq__CC_copy_decoded(ZeqGlobal* world, void* value, int pdunum) {
    // Width 0 keeps the number from being written, because the count of the encoded form stands at
    // the start here. That pair stays 0 and null.
    return new_decoded(world, kContained.size, value, pdunum, 0, kContainedValue, {.inContained = true});
}

// ---- open types

void* zeq__OpenType_copy_encoded(ZeqGlobal* world, const void* encoding, uint64_t length,
                                 uint64_t holderSize) {
    // The number in front of the pair stays 0, since the holder is cleared. A holder too small for
    // the pair at this offset gives null.
    return new_record(world, {holderSize, offsetof(OpenTypeValue, length)}, length,
                      {encoding, length, length});
}

void* zeq__OpenType_copy_decoded(ZeqGlobal* world, void* value, int pdunum, uint64_t holderSize) {
    return new_decoded(world, holderSize, value, pdunum, sizeof(OpenTypeValue::pduNumber),
                       offsetof(OpenTypeValue, decoded));
}

void* zeq__NewOpenType_copy_encoded(ZeqGlobal* world, const void* encoding, uint64_t length,
                                    uint64_t holderSize, uint64_t offset) {
    return new_record(world, {holderSize, offset}, length, {encoding, length, length});
}

void* zeq__NewOpenType_copy_decoded(ZeqGlobal* world, void* value, int pdunum, uint64_t holderSize, int width,
                                    uint64_t offset) {
    // Rounds the width down to one that an integer can have: 3 becomes 2, and 16 becomes 8.
    // Anything below 2 becomes 1, so here a number is always written.
    const unsigned pduWidth = width >= 8 ? 8 : width >= 4 ? 4 : width >= 2 ? 2 : 1;
    return new_decoded(world, holderSize, value, pdunum, pduWidth, offset);
}

// ---- times

int zeq__UTCTime_setv_nullterm(ZeqGlobal* world, TimeStruct* time, const char* text) {
    // Returns 0 or the code of the failed reading, and in that case leaves the struct as it was.
    return set_time(world, time, text, TimeType::Utc);
}

void* zeq__UTCTime_copy_nullterm(ZeqGlobal* world, const char* text) {
    return new_time(world, text, TimeType::Utc);
}

int zeq__GeneralizedTime_setv_nullterm(ZeqGlobal* world, TimeStruct* time, const char* text) {
    return set_time(world, time, text, TimeType::Generalized);
}

void* zeq__GeneralizedTime_copy_nullterm(ZeqGlobal* world, const char* text) {
    return new_time(world, text, TimeType::Generalized);
}
