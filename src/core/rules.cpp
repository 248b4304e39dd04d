#include "core/rules.h"

#include <algorithm>
#include <span>

#include "core/start_up.h"

namespace qorvun {

namespace {

using Bit = LinkedBit;

constexpr Rules kRules[] = {
    {"BER", Coder::Ber, {Bit::Ber, Bit::Der, Bit::Cer}, 3},
    {"PER", Coder::Per, {Bit::PerAligned, Bit::PerUnaligned, Bit::Cper, Bit::Cuper}, 4},
    {"PER", Coder::Per, {Bit::PerAligned, Bit::PerUnaligned, Bit::Cper, Bit::Cuper}, 4},
    {"DER", Coder::Ber, {Bit::Der}, 1},
    {"ECN", Coder::Count, {}, 0},
    {"XER", Coder::Xer, {Bit::Xer, Bit::Cxer}, 2},
    {"CXER", Coder::Xer, {Bit::Cxer}, 1},
    {"CER", Coder::Ber, {Bit::Cer}, 1},
    {"E-XER", Coder::Exer, {Bit::Exer}, 1},
    {"OER", Coder::Oer, {Bit::Oer, Bit::Coer}, 2},
    {"C-OER", Coder::Oer, {Bit::Coer}, 1},
    {"JSON", Coder::Json, {Bit::Json}, 1},
    {"CPER", Coder::Per, {Bit::Cper, Bit::Cuper}, 2},
    {"CUPER", Coder::Per, {Bit::Cper, Bit::Cuper}, 2},
};

}  // namespace

const Rules* find_rules(uint32_t encodingRules) {
    return encodingRules < std::size(kRules) && encodingRules != ZEQ_ECN ? &kRules[encodingRules] : nullptr;
}

}  // namespace qorvun

using namespace qorvun;

int zeqSetEncodingRules(ZeqGlobal* record, uint32_t encodingRules) {
    constexpr int kBadArgument = 6, kUnknownRules = 22, kNotLinked = 23;
    World* world = world_of(record);
    if (!world) return kBadArgument;
    const Rules* rules = find_rules(encodingRules);
    if (!rules) return kUnknownRules;
    record->encodingRules = encodingRules;  // stays even when not linked: a later link can make them usable

    const bool builtFor = std::ranges::any_of(std::span(rules->bits, rules->bitCount),
                                              [&](LinkedBit bit) { return encruleUsed(*world, bit); });
    if (!builtFor) return rules->coder == Coder::Per && encruleUsed(*world, Bit::Per) ? 0 : kNotLinked;
    const RuleEntries& entries = world->linked(rules->coder);
    return entries.encode || entries.decode ? 0 : kNotLinked;
}
