// What OCTET STRINGs may hold: characters, digits of telephony, network addresses, time stamps. Here is what
// their conversions and their display functions share.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qorvun/api.h"

namespace qorvun {

// By the value of half an octet; 15 fills up the last one.
constexpr std::string_view kTelephoneDigits = "0123456789*#abc";

// RFC 4291 2.2, the longest run of zeros left out: "2001:db8::1:0:0:1". Returns its end and adds no NUL.
constexpr size_t kLongestIpv6 = 39;
char* put_ipv6(char* out, std::span<const uint8_t, 16> octets);

constexpr size_t kTimeStampSize = 9;

// Gives a result to the application: in its own buffer when it passes one, else in memory that it releases.
// `write` fills the room and may still find the input bad.
template <class Unit, class Write>
int give(ZeqGlobal* world, Unit** result, size_t size, Write write) {
    Unit* const given = *result;
    Unit* const room = given ? given : static_cast<Unit*>(zeqGetMemory(world, size));
    if (!room) return ZEQ_OUT_OF_MEMORY;
    const int code = write(room);
    if (code == ZEQ_SUCCESS)
        *result = room;
    else if (!given)
        zeqFreeMemory(world, room);
    return code;
}

}  // namespace qorvun
