/*
 * Decides which encoding rules a world uses and whether they can be used. A rules number picks a
 * row of a table, which names the coder and the build flags that serve these rules; linked_rules()
 * turns the world's map into the same flags. zeqSetEncodingRules stores a number and compares the
 * two. choose_rules goes through it to set a first choice from what is linked.
 */
#include "core/rules.h"

#include <algorithm>

namespace qorvun {

namespace {

// The wider sets say who can stand in: BER is served by a build for DER or CER too, while DER
// needs its own flag.
constexpr uint32_t kBerFamily = ZEQ_BUILT_FOR_BER | ZEQ_BUILT_FOR_DER | ZEQ_BUILT_FOR_CER;
constexpr uint32_t kCanonicalPer = ZEQ_BUILT_FOR_CPER | ZEQ_BUILT_FOR_CUPER;
constexpr uint32_t kPerFamily = ZEQ_BUILT_FOR_PER_ALIGNED | ZEQ_BUILT_FOR_PER_UNALIGNED | kCanonicalPer;
constexpr uint32_t kXerFamily = ZEQ_BUILT_FOR_XER | ZEQ_BUILT_FOR_CXER;
constexpr uint32_t kOerFamily = ZEQ_BUILT_FOR_OER | ZEQ_BUILT_FOR_COER;

// The index is the rules number, so the order of the rows must not change. The ECN row only holds
// its place; find_rules turns that number down.
constexpr Rules kRules[] = {
    {"BER", Coder::Ber, kBerFamily},
    {"PER", Coder::Per, kPerFamily},
    {"PER", Coder::Per, kPerFamily},
    {"DER", Coder::Ber, ZEQ_BUILT_FOR_DER},
    {"ECN", Coder::Count, 0},
    {"XER", Coder::Xer, kXerFamily},
    {"CXER", Coder::Xer, ZEQ_BUILT_FOR_CXER},
    {"CER", Coder::Ber, ZEQ_BUILT_FOR_CER},
    {"E-XER", Coder::Exer, ZEQ_BUILT_FOR_EXER},
    {"OER", Coder::Oer, kOerFamily},
    {"C-OER", Coder::Oer, ZEQ_BUILT_FOR_COER},
    {"JSON", Coder::Json, ZEQ_BUILT_FOR_JSON},
    {"CPER", Coder::Per, kCanonicalPer},
    {"CUPER", Coder::Per, kCanonicalPer},
};

}  // namespace

const Rules* find_rules(uint32_t encodingRules) {
    return encodingRules < std::size(kRules) && encodingRules != ZEQ_ECN ? &kRules[encodingRules] : nullptr;
}

uint32_t linked_rules(const World& world) {
    // Without a map everything counts as linked.
    if (!world.linkedRulesMap) return ~0u;
    // The count is the number of the highest bit. With 12 there are 13 bits, from two entries of
    // the map, and the mask 0x1FFF drops the rest; with -1 there are none.
    const int bits = std::clamp(world.linkedRulesCount, -1, 31) + 1;
    uint64_t rules = 0;
    for (int k = 0; k < bits; k += 8) rules |= uint64_t{world.linkedRulesMap[k / 8]} << k;
    // In 64 bits the shift is still defined when all 32 bits are in use.
    return static_cast<uint32_t>(rules & ((uint64_t{1} << bits) - 1));
}

void choose_rules(World& world) {
    constexpr uint32_t families[] = {kBerFamily, kPerFamily,         kXerFamily,       ZEQ_BUILT_FOR_EXER,
                                     kOerFamily, ZEQ_BUILT_FOR_JSON, ZEQ_BUILT_FOR_PER};
    // In order of preference: with DER and CPER linked, CPER is taken.
    constexpr struct {
        uint32_t linked;
        EncodingRules rules;
    } preferred[] = {{ZEQ_BUILT_FOR_BER, ZEQ_BER},
                     {ZEQ_BUILT_FOR_PER_ALIGNED, ZEQ_PER_ALIGNED},
                     {ZEQ_BUILT_FOR_CPER, ZEQ_CPER},
                     {ZEQ_BUILT_FOR_DER, ZEQ_DER},
                     {ZEQ_BUILT_FOR_PER_UNALIGNED, ZEQ_PER_UNALIGNED},
                     {ZEQ_BUILT_FOR_CUPER, ZEQ_CUPER},
                     {ZEQ_BUILT_FOR_XER, ZEQ_XER},
                     {ZEQ_BUILT_FOR_CXER, ZEQ_CXER},
                     {ZEQ_BUILT_FOR_CER, ZEQ_CER},
                     {ZEQ_BUILT_FOR_EXER, ZEQ_EXER},
                     {ZEQ_BUILT_FOR_OER, ZEQ_OER},
                     {ZEQ_BUILT_FOR_COER, ZEQ_COER},
                     {ZEQ_BUILT_FOR_JSON, ZEQ_JSON},
                     {ZEQ_BUILT_FOR_PER, ZEQ_PER_ALIGNED}};

    const uint32_t linked = linked_rules(world);
    const auto isLinked = [linked](uint32_t rules) { return (linked & rules) != 0; };
    // The process-wide default matters only if there is a choice between families. If it can't be
    // used, the number that it left in the record is replaced below, as each flag of the families
    // has a row there.
    if (std::ranges::count_if(families, isLinked) > 1 &&
        zeqSetEncodingRules(world.record, static_cast<uint32_t>(zeqDefaultEncodingRules)) == 0)
        return;
    for (const auto& choice : preferred)
        if (isLinked(choice.linked)) {
            zeqSetEncodingRules(world.record, choice.rules);
            return;
        }
}

}  // namespace qorvun

using namespace qorvun;

// Unknown rules leave the record as it was.
int zeqSetEncodingRules(ZeqGlobal* record, uint32_t encodingRules) {
    World* world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    const Rules* rules = find_rules(encodingRules);
    if (!rules) return ZEQ_UNKNOWN_RULES;
    record->encodingRules = encodingRules;  // stays even when not linked: a later link can make them usable

    const uint32_t linked = linked_rules(*world);
    const RuleEntries& entries = world->linked(rules->coder);
    const bool basicPer = encodingRules == ZEQ_PER_ALIGNED || encodingRules == ZEQ_PER_UNALIGNED;
    // One direction is enough, encoding or decoding. The two basic PER variants are also accepted
    // on the general PER flag alone, without a look at the entries.
    const bool usable =
        linked & rules->builtFor ? entries.encode || entries.decode : basicPer && linked & ZEQ_BUILT_FOR_PER;
    return usable ? 0 : ZEQ_RULES_NOT_LINKED;
}
