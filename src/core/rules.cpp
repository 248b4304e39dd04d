#include "core/rules.h"

#include <algorithm>

namespace qorvun {

namespace {

using Bit = LinkedBit;

constexpr uint32_t kBerFamily = bit(Bit::Ber) | bit(Bit::Der) | bit(Bit::Cer);
constexpr uint32_t kCanonicalPer = bit(Bit::Cper) | bit(Bit::Cuper);
constexpr uint32_t kPerFamily = bit(Bit::PerAligned) | bit(Bit::PerUnaligned) | kCanonicalPer;
constexpr uint32_t kXerFamily = bit(Bit::Xer) | bit(Bit::Cxer);
constexpr uint32_t kOerFamily = bit(Bit::Oer) | bit(Bit::Coer);

constexpr Rules kRules[] = {
    {"BER", Coder::Ber, kBerFamily},
    {"PER", Coder::Per, kPerFamily},
    {"PER", Coder::Per, kPerFamily},
    {"DER", Coder::Ber, bit(Bit::Der)},
    {"ECN", Coder::Count, 0},
    {"XER", Coder::Xer, kXerFamily},
    {"CXER", Coder::Xer, bit(Bit::Cxer)},
    {"CER", Coder::Ber, bit(Bit::Cer)},
    {"E-XER", Coder::Exer, bit(Bit::Exer)},
    {"OER", Coder::Oer, kOerFamily},
    {"C-OER", Coder::Oer, bit(Bit::Coer)},
    {"JSON", Coder::Json, bit(Bit::Json)},
    {"CPER", Coder::Per, kCanonicalPer},
    {"CUPER", Coder::Per, kCanonicalPer},
};

}  // namespace

const Rules* find_rules(uint32_t encodingRules) {
    return encodingRules < std::size(kRules) && encodingRules != ZEQ_ECN ? &kRules[encodingRules] : nullptr;
}

uint32_t linked_rules(const World& world) {
    if (!world.linkedRulesMap) return ~0u;
    const int bits = std::clamp(world.linkedRulesCount, -1, 31) + 1;
    uint64_t rules = 0;
    for (int k = 0; k < bits; k += 8) rules |= uint64_t{world.linkedRulesMap[k / 8]} << k;
    return static_cast<uint32_t>(rules & ((uint64_t{1} << bits) - 1));
}

void choose_rules(World& world) {
    constexpr uint32_t families[] = {kBerFamily, kPerFamily,     kXerFamily,   bit(Bit::Exer),
                                     kOerFamily, bit(Bit::Json), bit(Bit::Per)};
    constexpr struct {
        Bit linked;
        EncodingRules rules;
    } preferred[] = {{Bit::Ber, ZEQ_BER},
                     {Bit::PerAligned, ZEQ_PER_ALIGNED},
                     {Bit::Cper, ZEQ_CPER},
                     {Bit::Der, ZEQ_DER},
                     {Bit::PerUnaligned, ZEQ_PER_UNALIGNED},
                     {Bit::Cuper, ZEQ_CUPER},
                     {Bit::Xer, ZEQ_XER},
                     {Bit::Cxer, ZEQ_CXER},
                     {Bit::Cer, ZEQ_CER},
                     {Bit::Exer, ZEQ_EXER},
                     {Bit::Oer, ZEQ_OER},
                     {Bit::Coer, ZEQ_COER},
                     {Bit::Json, ZEQ_JSON},
                     {Bit::Per, ZEQ_PER_ALIGNED}};

    const uint32_t linked = linked_rules(world);
    const auto isLinked = [linked](uint32_t rules) { return (linked & rules) != 0; };
    if (std::ranges::count_if(families, isLinked) > 1 &&
        zeqSetEncodingRules(world.record, static_cast<uint32_t>(zeqDefaultEncodingRules)) == 0)
        return;
    for (const auto& choice : preferred)
        if (isLinked(bit(choice.linked))) {
            zeqSetEncodingRules(world.record, choice.rules);
            return;
        }
}

}  // namespace qorvun

using namespace qorvun;

int zeqSetEncodingRules(ZeqGlobal* record, uint32_t encodingRules) {
    World* world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    const Rules* rules = find_rules(encodingRules);
    if (!rules) return ZEQ_UNKNOWN_RULES;
    record->encodingRules = encodingRules;  // stays even when not linked: a later link can make them usable

    const uint32_t linked = linked_rules(*world);
    const RuleEntries& entries = world->linked(rules->coder);
    const bool basicPer = encodingRules == ZEQ_PER_ALIGNED || encodingRules == ZEQ_PER_UNALIGNED;
    const bool usable =
        linked & rules->builtFor ? entries.encode || entries.decode : basicPer && linked & bit(Bit::Per);
    return usable ? 0 : ZEQ_RULES_NOT_LINKED;
}
