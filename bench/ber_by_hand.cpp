#include "ber_by_hand.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// ---- decoding ---------------------------------------------------------------------------------------------

namespace {

// Enters a value with the given identifier; returns where it ends, or NULL.
const uint8_t* enter(const uint8_t*& at, const uint8_t* end, uint8_t identifier) {
    if (end - at < 2 || *at != identifier) return nullptr;
    size_t length = at[1];
    at += 2;
    if (length >= 0x80) {
        size_t octets = length & 0x7F;
        if (octets == 0 || octets > 4 || octets > static_cast<size_t>(end - at)) return nullptr;
        for (length = 0; octets; --octets) length = length << 8 | *at++;
    }
    return length <= static_cast<size_t>(end - at) ? at + length : nullptr;
}

bool read_integer(const uint8_t*& at, const uint8_t* end, uint8_t identifier, int32_t& number) {
    const uint8_t* const stop = enter(at, end, identifier);
    if (!stop || stop == at || stop - at > 4) return false;
    number = static_cast<int8_t>(*at++);
    while (at < stop) number = number * 256 + *at++;
    return true;
}

class Reader {
public:
    explicit Reader(Allocate allocate) : allocate_(allocate) {}

    template <class T>
    T* make(size_t count = 1) {
        return static_cast<T*>(allocate_(count * sizeof(T)));
    }

    bool read_text(const uint8_t*& at, const uint8_t* end, uint8_t identifier, char*& text) {
        const uint8_t* const stop = enter(at, end, identifier);
        if (!stop) return false;
        const auto size = static_cast<size_t>(stop - at);
        text = make<char>(size + 1);
        memcpy(text, at, size);
        text[size] = 0;
        at = stop;
        return true;
    }

    // A text with an explicit tag.
    bool read_text(const uint8_t*& at, const uint8_t* end, uint8_t outer, uint8_t identifier, char*& text) {
        const uint8_t* const stop = enter(at, end, outer);
        return stop && read_text(at, stop, identifier, text) && at == stop;
    }

    bool read_name(const uint8_t*& at, const uint8_t* end, Name& name) {
        const uint8_t* const stop = enter(at, end, 0x61);
        return stop && read_text(at, stop, 0x1A, name.givenName) && read_text(at, stop, 0x1A, name.initial) &&
               read_text(at, stop, 0x1A, name.familyName) && at == stop;
    }

    bool read_child(const uint8_t*& at, const uint8_t* end, ChildInformation& child) {
        const uint8_t* const stop = enter(at, end, 0x31);
        return stop && read_name(at, stop, child.name) &&
               read_text(at, stop, 0xA0, 0x43, child.dateOfBirth) && at == stop;
    }

    bool read_children(const uint8_t*& at, const uint8_t* end, Children& children) {
        const uint8_t* const stop = enter(at, end, 0xA3);
        if (!stop) return false;
        children.count = 0;
        for (const uint8_t* next = at; next < stop; ++children.count)
            if (!(next = enter(next, stop, 0x31))) return false;
        children.value = make<ChildInformation>(children.count);
        for (uint32_t i = 0; i < children.count; ++i)
            if (!read_child(at, stop, children.value[i])) return false;
        return true;
    }

    bool read_record(const uint8_t* at, const uint8_t* end, PersonnelRecord& record) {
        const uint8_t* const stop = enter(at, end, 0x60);
        if (!stop || !read_name(at, stop, record.name) || !read_integer(at, stop, 0x42, record.number) ||
            !read_text(at, stop, 0xA0, 0x1A, record.title) ||
            !read_text(at, stop, 0xA1, 0x43, record.dateOfHire))
            return false;
        const uint8_t* const spouse = enter(at, stop, 0xA2);
        if (!spouse || !read_name(at, spouse, record.nameOfSpouse) || at != spouse) return false;
        record.present = at < stop ? CHILDREN_PRESENT : 0;
        return !record.present || (read_children(at, stop, record.children) && at == stop);
    }

    bool read_item(const uint8_t*& at, const uint8_t* end, Item& item) {
        const uint8_t* const stop = enter(at, end, 0x30);
        if (!stop || !read_integer(at, stop, 0x02, item.id)) return false;
        const uint8_t* const octets = enter(at, stop, 0x04);
        if (!octets || octets != stop) return false;
        item.data.length = static_cast<uint32_t>(octets - at);
        item.data.value = make<uint8_t>(item.data.length);
        memcpy(item.data.value, at, item.data.length);
        at = stop;
        return true;
    }

    bool read_list(const uint8_t* at, const uint8_t* end, List& list) {
        const uint8_t* const stop = enter(at, end, 0x30);
        if (!stop) return false;
        list.count = 0;
        for (const uint8_t* next = at; next < stop; ++list.count)
            if (!(next = enter(next, stop, 0x30))) return false;
        list.items = make<Item>(list.count);
        for (uint32_t i = 0; i < list.count; ++i)
            if (!read_item(at, stop, list.items[i])) return false;
        return true;
    }

private:
    Allocate allocate_;
};

}  // namespace

void* decode_record_by_hand(const uint8_t* at, const uint8_t* end, Allocate allocate) {
    Reader reader(allocate);
    auto* const record = reader.make<PersonnelRecord>();
    return reader.read_record(at, end, *record) ? record : nullptr;
}

void* decode_list_by_hand(const uint8_t* at, const uint8_t* end, Allocate allocate) {
    Reader reader(allocate);
    auto* const list = reader.make<List>();
    return reader.read_list(at, end, *list) ? list : nullptr;
}

// ---- encoding, from the end towards the start -------------------------------------------------------------

namespace {

class Writer {
public:
    uint8_t* end() const { return end_; }
    size_t written(const uint8_t* at) const { return static_cast<size_t>(end_ - at); }

    // The position, with room for a header and `size` octets of contents in front of it.
    uint8_t* room(uint8_t* at, size_t size) {
        constexpr size_t kLongestHeader = 6;
        return size + kLongestHeader <= static_cast<size_t>(at - begin_) ? at
                                                                         : grow(at, size + kLongestHeader);
    }

    uint8_t* write_header(uint8_t* at, uint8_t identifier, size_t length) {
        if (length < 0x80) {
            *--at = static_cast<uint8_t>(length);
        } else {
            uint8_t octets = 0x80;
            for (; length; length >>= 8, ++octets) *--at = static_cast<uint8_t>(length);
            *--at = octets;
        }
        *--at = identifier;
        return at;
    }

    // The header of contents that end at the mark `end`.
    uint8_t* close(uint8_t* at, uint8_t identifier, size_t end) {
        at = room(at, 0);
        return write_header(at, identifier, written(at) - end);
    }

    uint8_t* write_integer(uint8_t* at, uint8_t identifier, int32_t number) {
        at = room(at, sizeof number);
        const uint32_t octets = __builtin_bswap32(static_cast<uint32_t>(number));
        memcpy(at - sizeof octets, &octets, sizeof octets);
        const auto size = static_cast<size_t>(32 - __builtin_clrsb(number) + 7) / 8;
        return write_header(at - size, identifier, size);
    }

    uint8_t* write_octets(uint8_t* at, uint8_t identifier, const void* octets, size_t size) {
        at = room(at, size) - size;
        memcpy(at, octets, size);
        return write_header(at, identifier, size);
    }

    uint8_t* write_text(uint8_t* at, uint8_t identifier, const char* text) {
        return write_octets(at, identifier, text, strlen(text));
    }

    uint8_t* write_text(uint8_t* at, uint8_t outer, uint8_t identifier, const char* text) {
        const size_t end = written(at);
        return close(write_text(at, identifier, text), outer, end);
    }

    uint8_t* write_name(uint8_t* at, const Name& name) {
        const size_t end = written(at);
        at = write_text(at, 0x1A, name.familyName);
        at = write_text(at, 0x1A, name.initial);
        at = write_text(at, 0x1A, name.givenName);
        return close(at, 0x61, end);
    }

    uint8_t* write_children(uint8_t* at, const Children& children) {
        const size_t end = written(at);
        for (uint32_t i = children.count; i-- > 0;) {
            const size_t childEnd = written(at);
            at = write_text(at, 0xA0, 0x43, children.value[i].dateOfBirth);
            at = write_name(at, children.value[i].name);
            at = close(at, 0x31, childEnd);
        }
        return close(at, 0xA3, end);
    }

    DataBuffer hand_over(const uint8_t* at) {
        const size_t size = written(at);
        const DataBuffer encoding{size, memcpy(malloc(size), at, size)};
        if (begin_ != first_) free(begin_);
        return encoding;
    }

private:
    __attribute__((noinline)) uint8_t* grow(const uint8_t* at, size_t size) {
        const size_t used = written(at);
        const size_t larger = std::max(used + size, 2 * static_cast<size_t>(end_ - begin_));
        auto* const run = static_cast<uint8_t*>(malloc(larger));
        uint8_t* const moved = run + larger - used;
        memcpy(moved, at, used);
        if (begin_ != first_) free(begin_);
        begin_ = run;
        end_ = run + larger;
        return moved;
    }

    uint8_t first_[1024];
    uint8_t* begin_ = first_;
    uint8_t* end_ = first_ + sizeof first_;
};

}  // namespace

DataBuffer encode_record_by_hand(const void* value) {
    const auto& record = *static_cast<const PersonnelRecord*>(value);
    Writer writer;
    uint8_t* at = writer.end();
    if (record.present & CHILDREN_PRESENT) at = writer.write_children(at, record.children);
    const size_t spouseEnd = writer.written(at);
    at = writer.write_name(at, record.nameOfSpouse);
    at = writer.close(at, 0xA2, spouseEnd);
    at = writer.write_text(at, 0xA1, 0x43, record.dateOfHire);
    at = writer.write_text(at, 0xA0, 0x1A, record.title);
    at = writer.write_integer(at, 0x42, record.number);
    at = writer.write_name(at, record.name);
    return writer.hand_over(writer.close(at, 0x60, 0));
}

DataBuffer encode_list_by_hand(const void* value) {
    const auto& list = *static_cast<const List*>(value);
    Writer writer;
    uint8_t* at = writer.end();
    for (uint32_t i = list.count; i-- > 0;) {
        const Item& item = list.items[i];
        const size_t end = writer.written(at);
        at = writer.write_octets(at, 0x04, item.data.value, item.data.length);
        at = writer.write_integer(at, 0x02, item.id);
        at = writer.close(at, 0x30, end);
    }
    return writer.hand_over(writer.close(at, 0x30, 0));
}
