/*
 * Registers the JSON handlers for each kind of type and offers JSON as a codec for the trials.
 * link_json spreads a compact table into parallel lists and hands these to the decoder and the
 * encoder in turn; json_codec names it as its link.
 */
#include "support/json_link.h"

namespace qorvun::test {

void link_json(ZeqGlobal* world) {
    // Kinds that share both handlers. A handler may recur in several rows: 23 decodes like 24 but
    // encodes like 25, and 10 differs from 51 only in its encoder.
    struct Assignment {
        std::vector<uint32_t> kinds;
        JsonDecodeHandler* decode;
        JsonEncodeHandler* encode;
    };
    // A kind must stand in one row only, as each mention adds an entry to the lists.
    const Assignment assignments[] = {
        {{0, 55}, _zeq_dj_int, _zeq_ej_int},
        {{1, 2}, _zeq_dj_pad_bit, _zeq_ej_pad_bit},
        {{3, 4}, _zeq_dj_unbnd_bit, _zeq_ej_unbnd_bit},
        {{5}, _zeq_dj_null, _zeq_ej_null},
        {{6, 58}, _zeq_dj_enum, _zeq_ej_enum},
        {{7}, _zeq_dj_real, _zeq_ej_real},
        {{8}, _zeq_dj_bool, _zeq_ej_bool},
        {{10}, _zeq_dj_opentype, _zeq_ej_unbnd_any},
        {{11, 12, 56, 57}, _zeq_dj_seq, _zeq_ej_seq},
        {{13}, _zeq_dj_choice, _zeq_ej_choice},
        {{14, 16, 17, 19}, _zeq_dj_unbnd_seqof, _zeq_ej_unbnd_seqof},
        {{15, 18, 47, 48, 76, 77}, _zeq_dj_link_seqof, _zeq_ej_link_seqof},
        {{20, 21}, _zeq_dj_unbnd_octet, _zeq_ej_unbnd_octet},
        {{22}, _zeq_dj_pad_char, _zeq_ej_pad_char},
        {{23}, _zeq_dj_nlltrm_char, _zeq_ej_unbnd_char},
        {{24, 78}, _zeq_dj_nlltrm_char, _zeq_ej_nlltrm_char},
        {{25}, _zeq_dj_unbnd_char, _zeq_ej_unbnd_char},
        {{26}, _zeq_dj_array_objid, _zeq_ej_unbnd_objid},
        {{27}, _zeq_dj_link_objid, _zeq_ej_link_objid},
        {{28}, _zeq_dj_unbnd_objid, _zeq_ej_unbnd_objid},
        {{29, 30}, _zeq_dj_utc_time, _zeq_ej_utc_time},
        {{51, 64, 65}, _zeq_dj_opentype, _zeq_ej_opentype},
        {{53, 54}, _zeq_dj_4byte_char, _zeq_ej_4byte_char},
        {{59}, _zeq_dj_char_real, _zeq_ej_char_real},
        {{60}, _zeq_dj_mixed_real, _zeq_ej_mixed_real},
        {{62}, _zeq_dj_huge_int, _zeq_ej_huge_int},
        {{63, 74}, _zeq_dj_encoded_objid, _zeq_ej_encoded_objid},
        {{68}, _zeq_dj_fixed_octet, _zeq_ej_fixed_octet},
        {{75}, _zeq_dj_containing, _zeq_ej_containing},
    };
    // The three lists run in parallel: position n holds a kind and its two handlers, so they have
    // to grow together.
    std::vector<uint32_t> kinds;
    std::vector<JsonDecodeHandler*> decoders;
    std::vector<JsonEncodeHandler*> encoders;
    for (const Assignment& assignment : assignments)
        for (const uint32_t kind : assignment.kinds) {
            kinds.push_back(kind);
            decoders.push_back(assignment.decode);
            encoders.push_back(assignment.encode);
        }
    // One count serves both calls, since every kind has a handler in each direction.
    const auto count = static_cast<uint16_t>(kinds.size());
    zeqLinkDJson(world, count, kinds.data(), decoders.data());
    zeqLinkEJson(world, count, kinds.data(), encoders.data());
}

// The compact flag is set on the world in prepare rather than in link_json, so a test that links
// JSON by itself does not get it from there. Cases for which is_segmented holds are declared as
// lacking.
Codec json_codec() {
    return {.links = {link_json}, .rules = ZEQ_JSON, .lacks = is_segmented, .prepare = [](TestWorld& world) {
                zeqSetJsonFlags(world, JSON_COMPACT_ENCODING);
            }};
}

}  // namespace qorvun::test
