// Between JSON or XML and the other rules: an encoding is decoded under its own rules and encoded under the
// others.
#include <optional>

#include "api/stored_encodings.h"
#include "codec/xml_conversion.h"
#include "core/application_call.h"
#include "core/restore.h"
#include "core/rules.h"
#include "qorvun/xml.h"

using namespace qorvun;

namespace {

// All ones stands for no rules, as zeqGetXMLEncodingRules promises its callers.
constexpr uint32_t kNoRules = ~uint32_t{0};

bool is_xml(uint32_t rules) {
    return rules == ZEQ_XER || rules == ZEQ_CXER || rules == ZEQ_EXER;
}

// None: what one side has stored means the same to the other.
std::optional<Border> border_between(uint32_t from, uint32_t to) {
    // JSON is asked about first, so a conversion between JSON and XML has the Json border, not the
    // Xml one. XER to E-XER has none, nor has BER to DER.
    if ((from == ZEQ_JSON) != (to == ZEQ_JSON)) return Border::Json;
    if (is_xml(from) != is_xml(to)) return Border::Xml;
    return std::nullopt;
}

// Decodes the input into a value, encodes that value under the other rules and releases it. A
// failed decode ends the call at once; any later failure still passes through the release.
int convertEncoding(ZeqGlobal* record, int pdunum, uint32_t from, DataBuffer* input, uint32_t to,
                    DataBuffer* output) {
    World* const world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    // Made before the first change to rules and flags, which the conversion has to leave as they
    // were for the application.
    const ImposedSettings imposed(*world);
    // Open types are decoded and encoded along with the value around them, so their contents
    // change rules too.
    record->encodingFlags |= AUTOMATIC_ENCDEC;
    record->decodingFlags |= AUTOMATIC_ENCDEC;
    record->decodingFlags &= ~uint64_t{OBJECT_HANDLE};  // the value is ours to release, whole
    record->decodingFlags &= ~uint64_t{DONT_FREE_ENCODED};
    const std::optional<Border> border = border_between(from, to);
    if (border == Border::Xml) {
        // Only the call on the XML side gets the flag: the decoder when the input is XML,
        // otherwise the encoder.
        uint64_t& ofXmlSide = is_xml(from) ? record->decodingFlags : record->encodingFlags;
        ofXmlSide |= kConvertsXml;
    }

    void* value = nullptr;
    int code = zeqSetEncodingRules(record, from);
    // The number goes by address, so the encoding and the release below use whatever PDU number
    // the decoder left there, not necessarily the one passed in.
    if (code == 0) code = zeqDecode(record, &pdunum, input, &value);
    if (code != 0) return code;

    // Taken between decoding and encoding, so the count it holds is the one that belongs to the
    // input.
    const Restore bytesConsumed(record->bytesConsumed);
    code = zeqSetEncodingRules(record, to);
    // When the target rules can't be set, encoding is skipped, but the value must still be
    // released.
    if (code == 0)
        code = border ? encode_without_stored(*world, *border, pdunum, value, output)
                      : zeqEncode(record, pdunum, value, output);
    record->encodingRules = from;  // which tell what of the value lies in the input
    const int released = zeqFreePDU(record, pdunum, value);
    // A failed release takes precedence over the result of the encoding.
    return released ? released : code;
}

}  // namespace

int zeqJSON2Binary(ZeqGlobal* record, int pdunum, uint32_t rules, DataBuffer* input, DataBuffer* output) {
    return convertEncoding(record, pdunum, ZEQ_JSON, input, rules, output);
}

int zeqBinary2JSON(ZeqGlobal* record, int pdunum, uint32_t rules, DataBuffer* input, DataBuffer* output) {
    return convertEncoding(record, pdunum, rules, input, ZEQ_JSON, output);
}

int zeqSetXMLEncodingRules(ZeqGlobal* record, uint32_t rules) {
    World* const world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    if (!is_xml(rules)) return ZEQ_UNKNOWN_RULES;
    world->xmlConversionRules = rules;
    return ZEQ_SUCCESS;
}

uint32_t zeqGetXMLEncodingRules(ZeqGlobal* record) {
    World* const world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    // Zero means that nothing was chosen yet.
    if (world->xmlConversionRules) return world->xmlConversionRules;
    constexpr std::pair<uint32_t, uint32_t> kPreferred[] = {
        {ZEQ_BUILT_FOR_EXER, ZEQ_EXER}, {ZEQ_BUILT_FOR_XER, ZEQ_XER}, {ZEQ_BUILT_FOR_CXER, ZEQ_CXER}};
    // The default is stored as if it had been chosen, so later calls give the same answer. A world
    // linked for XER and CXER gets XER.
    for (const auto& [linked, rules] : kPreferred)
        if (linked_rules(*world) & linked) return world->xmlConversionRules = rules;
    return kNoRules;
}

int zeqXML2Binary(ZeqGlobal* record, int pdunum, uint32_t rules, DataBuffer* input, DataBuffer* output) {
    // Tested here because zeqGetXMLEncodingRules would answer a missing world with an error code
    // in the place of rules.
    if (!world_of(record)) return ZEQ_BAD_ARGUMENT;
    const uint32_t xml = zeqGetXMLEncodingRules(record);
    return xml == kNoRules ? ZEQ_UNKNOWN_RULES : convertEncoding(record, pdunum, xml, input, rules, output);
}

int zeqBinary2XML(ZeqGlobal* record, int pdunum, uint32_t rules, DataBuffer* input, DataBuffer* output) {
    if (!world_of(record)) return ZEQ_BAD_ARGUMENT;
    const uint32_t xml = zeqGetXMLEncodingRules(record);
    return xml == kNoRules ? ZEQ_UNKNOWN_RULES : convertEncoding(record, pdunum, rules, input, xml, output);
}
