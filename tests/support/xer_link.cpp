/*
 * Registers the XER decode and encode handlers with a ZeqGlobal, so that XER can be used through
 * it. A table pairs lists of kind numbers with the two handlers that serve them. The table is
 * flattened into parallel arrays, which go to the library in one call for decoding and one for
 * encoding, followed by a call for REAL support.
 */
#include "support/xer_link.h"

#include <vector>

#include "qorvun/xer.h"

namespace qorvun::test {

void link_xer(ZeqGlobal* world) {
    // Kinds share a row only if both handlers are the same. Kinds 1 to 4, for instance, decode
    // alike but encode differently and so need two rows. A new kind belongs in exactly one row.
    const struct {
        std::vector<uint32_t> kinds;
        XerDecodeHandler* decode;
        XerEncodeHandler* encode;
    } assignments[] = {
        {{0, 55}, _zeq_dx_int, _zeq_ex_int},
        {{62}, _zeq_dx_huge_int, _zeq_ex_huge_int},
        {{6, 58}, _zeq_dx_enum, _zeq_ex_enum},
        {{8}, _zeq_dx_bool, _zeq_ex_bool},
        {{5}, _zeq_dx_null, _zeq_ex_not_supported},
        {{7}, _zeq_dx_real, _zeq_ex_real},
        {{59}, _zeq_dx_char_real, _zeq_ex_char_real},
        {{60}, _zeq_dx_mixed_real, _zeq_ex_mixed_real},
        {{1, 2}, _zeq_dx_unbnd_bit, _zeq_ex_pad_bit},
        {{3, 4}, _zeq_dx_unbnd_bit, _zeq_ex_unbnd_bit},
        {{20, 21}, _zeq_dx_unbnd_bit, _zeq_ex_unbnd_octet},
        {{68}, _zeq_dx_fixed_octet, _zeq_ex_fixed_octet},
        {{22}, _zeq_dx_pad_char, _zeq_ex_pad_char},
        {{23}, _zeq_dx_nlltrm_char, _zeq_ex_unbnd_char},
        {{24, 78}, _zeq_dx_nlltrm_char, _zeq_ex_nlltrm_char},
        {{25}, _zeq_dx_unbnd_char, _zeq_ex_unbnd_char},
        {{53, 54}, _zeq_dx_4byte_char, _zeq_ex_4byte_char},
        {{29, 30}, _zeq_dx_utc_time, _zeq_ex_utc_time},
        {{26}, _zeq_dx_array_objid, _zeq_ex_unbnd_objid},
        {{27}, _zeq_dx_link_objid, _zeq_ex_link_objid},
        {{28}, _zeq_dx_unbnd_objid, _zeq_ex_unbnd_objid},
        {{63, 74}, _zeq_dx_encoded_objid, _zeq_ex_encoded_objid},
        {{11, 12, 56, 57}, _zeq_dx_seq, _zeq_ex_seq},
        {{13}, _zeq_dx_choice, _zeq_ex_choice},
        {{14, 16, 17, 19}, _zeq_dx_unbnd_seqof, _zeq_ex_unbnd_seqof},
        {{15, 18, 76, 77}, _zeq_dx_link_seqof, _zeq_ex_link_seqof},
        {{47, 48}, _zeq_dx_dlink_seqof, _zeq_ex_dlink_seqof},
        {{9, 10}, _zeq_dx_opentype, _zeq_ex_unbnd_any},
        {{51}, _zeq_dx_opentype, _zeq_ex_opentype},
        {{64, 65}, _zeq_dx_opentype, _zeq_ex_defer},
        {{75}, _zeq_dx_containing, _zeq_ex_containing},
    };
    // Entry i of each array belongs to the same kind, so the three must grow together.
    std::vector<uint32_t> kinds;
    std::vector<XerDecodeHandler*> decoders;
    std::vector<XerEncodeHandler*> encoders;
    for (const auto& assignment : assignments)
        for (const uint32_t kind : assignment.kinds) {
            kinds.push_back(kind);
            decoders.push_back(assignment.decode);
            encoders.push_back(assignment.encode);
        }
    // One count serves both calls because each kind adds one decoder and one encoder.
    const auto count = static_cast<uint16_t>(kinds.size());
    zeqLinkDXer(world, count, kinds.data(), decoders.data());
    zeqLinkEXer(world, count, kinds.data(), encoders.data());
    zeqLinkXerReal(world);
}

}  // namespace qorvun::test
