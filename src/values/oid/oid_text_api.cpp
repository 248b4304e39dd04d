// Conversions between the contents octets and the texts of OBJECT IDENTIFIERs, into the caller's buffer or
// into memory that the caller releases.
#include <cstring>

#include "qorvun/api.h"
#include "qorvun/values.h"
#include "values/oid/object_identifier.h"

using namespace qorvun;

namespace {

constexpr size_t kLongestResult = 2048;  // of those that are allocated

int to_text(ZeqGlobal* record, const EncodedOid* oid, DataBuffer* output, OidKind kind,
            OidNotation notation) {
    if (!record || !oid || !output) return ZEQ_BAD_ARGUMENT;
    char scratch[kLongestResult];
    const bool allocate = !output->value || output->length == 0;
    const std::span<char> room =
        allocate ? std::span(scratch) : std::span(static_cast<char*>(output->value), output->length);

    TextRoom text(room);
    const OidOctets contents(oid->value, oid->value ? oid->length : 0);
    OidResult result = write_oid_text(contents, kind, notation, text);
    const size_t length = std::min(text.size(), room.size() - 1);
    room[length] = '\0';
    if (length < text.size()) result = OidResult::NoRoom;

    if (allocate) {
        *output = {};
        if (result != OidResult::Success && result != OidResult::NoRoom) return static_cast<int>(result);
        output->value = zeqMalloc(record, length + 1);
        if (!output->value) return ZEQ_OUT_OF_MEMORY;
        memcpy(output->value, scratch, length + 1);
    }
    if (allocate || result == OidResult::Success) output->length = length + 1;
    return static_cast<int>(result);
}

int to_octets(ZeqGlobal* record, const char* text, EncodedOid* output, OidKind kind) {
    if (record) record->runningOperation = 0;
    if (!record || !text || !output) return ZEQ_BAD_ARGUMENT;
    uint8_t scratch[kLongestResult];
    const bool allocate = !output->value || output->length == 0;
    const std::span<uint8_t> room = allocate ? std::span(scratch) : std::span(output->value, output->length);
    std::ranges::fill(room, 0);
    const OidContents contents = read_oid_text(text, kind, room);

    if (allocate) {
        *output = {};
        if (contents.result != OidResult::Success) return static_cast<int>(contents.result);
        output->value = static_cast<uint8_t*>(zeqMalloc(record, contents.size + 1));
        if (!output->value) return ZEQ_OUT_OF_MEMORY;
        memcpy(output->value, scratch, contents.size);
        output->value[contents.size] = 0;
    }
    if (contents.result == OidResult::Success) output->length = static_cast<uint16_t>(contents.size);
    return static_cast<int>(contents.result);
}

}  // namespace

int zeqEncodedOidToDotVal(ZeqGlobal* record, EncodedOid* oid, DataBuffer* text) {
    return to_text(record, oid, text, OidKind::Absolute, OidNotation::Dotted);
}

int zeqEncodedOidToAsnVal(ZeqGlobal* record, EncodedOid* oid, DataBuffer* text) {
    return to_text(record, oid, text, OidKind::Absolute, OidNotation::Braces);
}

int zeqEncodedRelOidToDotVal(ZeqGlobal* record, EncodedOid* oid, DataBuffer* text) {
    return to_text(record, oid, text, OidKind::Relative, OidNotation::Dotted);
}

int zeqEncodedRelOidToAsnVal(ZeqGlobal* record, EncodedOid* oid, DataBuffer* text) {
    return to_text(record, oid, text, OidKind::Relative, OidNotation::Braces);
}

int zeqDotValToEncodedOid(ZeqGlobal* record, const char* text, EncodedOid* oid) {
    return to_octets(record, text, oid, OidKind::Absolute);
}

int zeqAsnValToEncodedOid(ZeqGlobal* record, const char* text, EncodedOid* oid) {
    return to_octets(record, text, oid, OidKind::Absolute);
}

int zeqDotValToEncodedRelOid(ZeqGlobal* record, const char* text, EncodedOid* oid) {
    return to_octets(record, text, oid, OidKind::Relative);
}

int zeqAsnValToEncodedRelOid(ZeqGlobal* record, const char* text, EncodedOid* oid) {
    return to_octets(record, text, oid, OidKind::Relative);
}
