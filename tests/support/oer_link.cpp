/*
 * Fills a world's dispatch tables with the OER handlers for each kind of type and each kind of
 * TIME. The tables are written as short assignments of one handler pair to several slots; link()
 * flattens them into the parallel arrays that the library's link functions take. link_oer_with()
 * leaves the handler for the skipper slot to the caller, and link_oer() is the same with the
 * library's own. oer_codec() bundles this link with value comparison for the codec trials.
 */
#include "support/oer_link.h"

#include <numeric>

#include "qorvun/link.h"
#include "qorvun/oer.h"

namespace qorvun::test {

namespace {

// One decoder and encoder pair, shared by the slots listed with it.
struct Assignment {
    std::vector<uint32_t> slots;
    OerDecodeHandler* decoder;
    OerEncodeHandler* encoder;
};

// Expands to two initializers, decoder first, in the order of the members of Assignment.
#define BOTH(name) _zeq_do_##name, _zeq_eo_##name
#define TIME(name) _zeq_dot_##name, _zeq_eot_##name

// Two entries pair handlers of different names: kind 23 decodes as nlltrm_char but encodes as
// unbnd_char, and kind 26 decodes as array_objid but encodes as unbnd_objid. Kinds 31 to 46, the
// linked forms in the table of types.cpp, have no entry.
std::vector<Assignment> kinds() {
    return {{{0, 55}, BOTH(int)},
            {{6, 58}, BOTH(enum)},
            {{8}, BOTH(bool)},
            {{5}, BOTH(null)},
            {{62}, BOTH(huge_int)},
            {{7}, BOTH(real)},
            {{59}, BOTH(char_real)},
            {{60}, BOTH(mixed_real)},
            {{1, 2}, BOTH(pad_bit)},
            {{3, 4}, BOTH(unbnd_bit)},
            {{9, 10, 20, 21}, BOTH(unbnd_octet)},
            {{68}, BOTH(fixed_octet)},
            {{22}, BOTH(pad_char)},
            {{23}, _zeq_do_nlltrm_char, _zeq_eo_unbnd_char},
            {{24}, BOTH(nlltrm_char)},
            {{25}, BOTH(unbnd_char)},
            {{53, 54}, BOTH(4byte_char)},
            {{26}, _zeq_do_array_objid, _zeq_eo_unbnd_objid},
            {{27}, BOTH(link_objid)},
            {{28}, BOTH(unbnd_objid)},
            {{63, 74}, BOTH(encoded_objid)},
            {{29, 30}, BOTH(utc_time)},
            {{78}, BOTH(nlltrm_date_time)},
            {{11, 12, 56, 57}, BOTH(seq)},
            {{13}, BOTH(choice)},
            {{14, 17}, BOTH(array_seqof)},
            {{16, 19}, BOTH(unbnd_seqof)},
            {{15, 18, 47, 48, 76, 77}, BOTH(link_seqof)},
            {{51, 64, 65}, BOTH(opentype)},
            {{75}, BOTH(containing)}};
}

// Later assignments replace the first.
std::vector<Assignment> time_kinds() {
    // Slots 0 to 54 first get the general handler, so a time kind without an entry of its own
    // below still has one. The order matters: this entry placed last would undo the others.
    std::vector<uint32_t> all(55);
    std::iota(all.begin(), all.end(), 0);
    return {{all, TIME(unoptimized_time)},
            {{3}, TIME(year)},
            {{4}, TIME(any_year)},
            {{5}, TIME(year_month)},
            {{6}, TIME(any_year_month)},
            {{7}, TIME(date)},
            {{8}, TIME(any_date)},
            {{15}, TIME(hours)},
            {{16}, TIME(hours_utc)},
            {{17}, TIME(hours_and_diff)},
            {{18}, TIME(minutes)},
            {{19}, TIME(minutes_utc)},
            {{20}, TIME(minutes_and_diff)},
            {{21}, TIME(time_of_day)},
            {{22}, TIME(time_of_day_utc)},
            {{23}, TIME(time_of_day_and_diff)},
            {{30}, TIME(time_of_day_and_fraction)},
            {{31}, TIME(time_of_day_utc_and_fraction)},
            {{32}, TIME(time_of_day_and_diff_and_fraction)},
            {{33}, TIME(date_time)},
            {{37}, TIME(duration_interval)}};
}

void link(ZeqGlobal* world, const std::vector<Assignment>& assignments, decltype(zeqLinkDOer) linkDecoder,
          decltype(zeqLinkEOer) linkEncoder) {
    std::vector<uint32_t> slots;
    std::vector<OerDecodeHandler*> decoders;
    std::vector<OerEncodeHandler*> encoders;
    for (const Assignment& assignment : assignments) {
        slots.insert(slots.end(), assignment.slots.begin(), assignment.slots.end());
        // Growing to the new number of slots fills just the added tail, which keeps the three
        // arrays parallel. After {0, 55} and {6, 58} the slots are 0, 55, 6, 58 and the decoders
        // int, int, enum, enum.
        decoders.resize(slots.size(), assignment.decoder);
        encoders.resize(slots.size(), assignment.encoder);
    }
    linkDecoder(world, static_cast<uint16_t>(slots.size()), slots.data(), decoders.data());
    linkEncoder(world, static_cast<uint16_t>(slots.size()), slots.data(), encoders.data());
}

}  // namespace

Link link_oer_with(OerDecodeHandler* skipper) {
    // The skipper is captured by value, so the link can be kept and run on several worlds.
    return [skipper](ZeqGlobal* world) {
        std::vector<Assignment> assignments = kinds();
        // Skipping happens in decoding alone, so the encoder side of this slot gets the handler
        // for what is not supported.
        assignments.push_back({{ZEQ_OER_SKIPPER}, skipper, _zeq_eo_not_supported});
        link(world, assignments, zeqLinkDOer, zeqLinkEOer);
        link(world, time_kinds(), zeqLink_DOerTime, zeqLink_EOerTime);
        zeqLinkOerReal(world);
    };
}

void link_oer(ZeqGlobal* world) {
    link_oer_with(_zeq_do_skip_Type)(world);
}

Codec oer_codec(uint32_t rules) {
    return {.links = {link_oer, zeqLinkCmpValue}, .rules = rules, .lacks = is_segmented};
}

}  // namespace qorvun::test
