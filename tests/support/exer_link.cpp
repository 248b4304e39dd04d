// The handlers that generated code assigns for E-XER.
#include "support/exer_link.h"

#include <algorithm>

#include "support/control_table.h"

namespace qorvun::test {

namespace {

// Turns a list of handlers with their slots into the two parallel arrays that the link functions
// take: slots[i] is served by handlers[i]. An entry {_zeq_eex_int, {0, 55}} gives the slots 0 and
// 55 and the same handler twice; if 55 is lacking, only the pair for 0 remains.
template <class Handler>
struct Assignments {
    struct Served {
        Handler* handler;
        std::vector<uint32_t> slots;
    };

    Assignments(const std::vector<Served>& all, const std::vector<uint32_t>& lacking) {
        for (const Served& served : all)
            for (const uint32_t slot : served.slots) {
                // A lacking slot is left out of both arrays, so they stay equally long and count()
                // shrinks with them.
                if (std::ranges::count(lacking, slot)) continue;
                slots.push_back(slot);
                handlers.push_back(served.handler);
            }
    }
    uint16_t count() const { return static_cast<uint16_t>(slots.size()); }

    // The two vectors must grow together, as count() looks at the slots only.
    std::vector<uint32_t> slots;
    std::vector<Handler*> handlers;
};

// A slot may stand in one row only, or it would be passed twice with different handlers. Slot 9
// has no encoder here, though the decoders serve it.
const std::vector<Assignments<ExerEncodeHandler>::Served> kEncoderKinds = {
    {_zeq_eex_int, {0, 55}},
    {_zeq_eex_huge_int, {62}},
    {_zeq_eex_enum, {6, 58}},
    {_zeq_eex_bool, {8}},
    {_zeq_eex_null, {5}},
    {_zeq_eex_real, {7}},
    {_zeq_eex_char_real, {59}},
    {_zeq_eex_mixed_real, {60}},
    {_zeq_eex_pad_bit, {1, 2}},
    {_zeq_eex_unbnd_bit, {3, 4}},
    {_zeq_eex_unbnd_octet, {20, 21, 68}},
    {_zeq_eex_pad_char, {22}},
    {_zeq_eex_unbnd_char, {23, 24, 25, 78}},
    {_zeq_eex_4byte_char, {53, 54}},
    {_zeq_eex_utc_time, {29, 30}},
    {_zeq_eex_unbnd_objid, {26, 28}},
    {_zeq_eex_link_objid, {27}},
    {_zeq_eex_encoded_objid, {63, 74}},
    {_zeq_eex_seq, {11, 12, 56, 57}},
    {_zeq_eex_choice, {13}},
    {_zeq_eex_unbnd_seqof, {14, 16, 17, 19}},
    {_zeq_eex_link_seqof, {15, 18}},
    {_zeq_eex_dlink_seqof, {47, 48, 76, 77}},
    {_zeq_eex_unbnd_any, {10}},
    {_zeq_eex_opentype, {51, 64, 65}},
    {_zeq_eex_containing, {75}},
};

// Numbered apart from the kinds: slot 0 here has nothing to do with slot 0 above, and
// lackingVariants applies instead of lackingKinds.
const std::vector<Assignments<ExerEncodeHandler>::Served> kEncoderVariants = {
    {_zeq_eex_normal_int, {0}},
    {_zeq_eex_normal_enum, {1}},
    {_zeq_eex_base64_unbnd_char, {2, 6, 8}},
    {_zeq_eex_normal_unbnd_char, {3, 7, 9}},
    {_zeq_eex_base64_unbnd_octet, {4, 18}},
    {_zeq_eex_normal_unbnd_octet, {5, 19}},
    {_zeq_eex_anyel_nlltrm_char, {10}},
    {_zeq_eex_base64_4byte_char, {11}},
    {_zeq_eex_normal_4byte_char, {12}},
    {_zeq_eex_qname_seq, {14}},
    {_zeq_eex_anyattr_nlltrm_char, {16}},
    {_zeq_eex_normal_real, {20}},
    {_zeq_eex_modified_real, {21}},
    {_zeq_eex_normal_char_real, {22}},
    {_zeq_eex_modified_char_real, {23}},
    {_zeq_eex_decimal_char_real, {24}},
};

// The grouping differs from the encoders', so a change in one table can't simply be copied to the
// other. Slots 6 and 58 share the integer decoder but have an enum encoder; 11 and 12 share an
// encoder but have a decoder each.
const std::vector<Assignments<ExerDecodeHandler>::Served> kDecoderKinds = {
    {_zeq_dex_int, {0, 6, 55, 58}},
    {_zeq_dex_huge_int, {62}},
    {_zeq_dex_bool, {8}},
    {_zeq_dex_null, {5}},
    {_zeq_dex_real, {7}},
    {_zeq_dex_char_real, {59}},
    {_zeq_dex_mixed_real, {60}},
    {_zeq_dex_unbnd_bit, {1, 2, 3, 4}},
    {_zeq_dex_unbnd_octet, {20, 21, 68}},
    {_zeq_dex_pad_char, {22}},
    {_zeq_dex_nlltrm_char, {23, 24, 78}},
    {_zeq_dex_unbnd_char, {25}},
    {_zeq_dex_4byte_char, {53, 54}},
    {_zeq_dex_utc_time, {29, 30}},
    {_zeq_dex_array_objid, {26}},
    {_zeq_dex_link_objid, {27}},
    {_zeq_dex_unbnd_objid, {28}},
    {_zeq_dex_encoded_objid, {63, 74}},
    {_zeq_dex_set, {11}},
    {_zeq_dex_seq, {12, 56, 57}},
    {_zeq_dex_choice, {13}},
    {_zeq_dex_unbnd_seqof, {14, 16, 17, 19}},
    {_zeq_dex_link_seqof, {15, 18, 76, 77}},
    {_zeq_dex_dlink_seqof, {47, 48}},
    {_zeq_dex_opentype, {9, 10, 51, 64, 65}},
    {_zeq_dex_containing, {75}},
};

// The slots aren't the same set as the encoders': 13 and 15 occur only here, 0, 1 and 19 only
// there. Where one encoder serves 2, 6 and 8, each has its own decoder.
const std::vector<Assignments<ExerDecodeHandler>::Served> kDecoderVariants = {
    {_zeq_dex_base64_unbnd_char, {2}},    {_zeq_dex_normal_unbnd_char, {3}},
    {_zeq_dex_base64_unbnd_octet, {4}},   {_zeq_dex_normal_unbnd_octet, {5}},
    {_zeq_dex_base64_pad_char, {6}},      {_zeq_dex_normal_pad_char, {7}},
    {_zeq_dex_base64_nlltrm_char, {8}},   {_zeq_dex_normal_nlltrm_char, {9}},
    {_zeq_dex_anyel_nlltrm_char, {10}},   {_zeq_dex_base64_4byte_char, {11}},
    {_zeq_dex_normal_4byte_char, {12}},   {_zeq_dex_set, {13}},
    {_zeq_dex_qname_seq, {14}},           {_zeq_dex_normal_seq, {15}},
    {_zeq_dex_anyattr_nlltrm_char, {16}}, {_zeq_dex_base64_opentype, {18}},
    {_zeq_dex_normal_real, {20}},         {_zeq_dex_modified_real, {21}},
    {_zeq_dex_normal_char_real, {22}},    {_zeq_dex_modified_char_real, {23}},
    {_zeq_dex_decimal_char_real, {24}},
};

}  // namespace

// The record must already point to a control table of class Table, since the owner is found
// through it, and that table must have its E-XER description: exer() throws if it is absent.
void Exer::operator()(ZeqGlobal* record) const {
    // Generic because the encoder and decoder link functions take different handler types but the
    // same order of arguments.
    const auto link = [&](auto function, const auto& kinds, const auto& variants) {
        function(record, &Table::of(record).exer().root(), kinds.count(), kinds.slots.data(),
                 kinds.handlers.data(), variants.count(), variants.slots.data(), variants.handlers.data());
    };
    using Encoder = Assignments<ExerEncodeHandler>;
    using Decoder = Assignments<ExerDecodeHandler>;
    // The arrays are temporaries that last until the end of this statement, so the pointers into
    // them are good for the link call only. The same lacking lists apply to encoder and decoder.
    link(zeqLink_EExer, Encoder(kEncoderKinds, lackingKinds), Encoder(kEncoderVariants, lackingVariants));
    link(zeqLink_DExer, Decoder(kDecoderKinds, lackingKinds), Decoder(kDecoderVariants, lackingVariants));
    zeqLink_ExerReal(record);
}

}  // namespace qorvun::test
