// BER for exactly two types, written straight down by hand: the yardstick for the library, which learns every
// type from its table. Both check what they read and the room they write to, both hold a value alike, and
// both hand over an encoding in memory of its own.
#pragma once

#include <cstdint>

#include "personnel.h"

struct Octets {
    uint32_t length;
    uint8_t* value;
};
struct Item {
    int32_t id;
    Octets data;
};
struct List {
    uint32_t count;
    Item* items;
};

// NULL for octets that are no such value. What they return lies in pieces of memory from `allocate`.
using Allocate = void* (*)(uint64_t size);
void* decode_record_by_hand(const uint8_t* at, const uint8_t* end, Allocate allocate);
void* decode_list_by_hand(const uint8_t* at, const uint8_t* end, Allocate allocate);

// The encoding is released with free().
DataBuffer encode_record_by_hand(const void* record);
DataBuffer encode_list_by_hand(const void* list);
