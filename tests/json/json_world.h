// A world under JSON, in compact form. Whatever it encodes has passed the strict grammar and the length
// query.
#pragma once

#include <gtest/gtest.h>

#include "qorvun/link.h"
#include "support/json_table.h"

namespace qorvun::test {

class JsonWorld : public TestWorld {
public:
    explicit JsonWorld(std::vector<Type> pdus, bool relaySafe = false, int search = JsonTable::kNoSearch)
        : TestWorld(std::move(pdus), {.links = {link_json, zeqLinkBer, zeqLinkDer}, .relaySafe = relaySafe}),
          json(*this, search) {
        use(ZEQ_JSON);
        zeqSetJsonFlags(*this, JSON_COMPACT_ENCODING);
    }

    // The text of a stored value. When the call fails, its message.
    std::string text(const Type& type, void* value) {
        DataBuffer output{};
        if (zeqEncode(*this, pdu(type), value, &output)) return message();
        const std::string result(static_cast<char*>(output.value), output.length);
        zeqFreeBuf(*this, output.value);
        EXPECT_TRUE(is_strict_json(result)) << result;
        EXPECT_EQ(zeqDetermineEncodingLength(*this, pdu(type), value), result.size()) << result;
        return result;
    }
    std::string encode(const Type& type, std::string_view value) { return text(type, make(type, value)); }

    // What a text gives when it is decoded and encoded again.
    std::string relay(const Type& type, std::string json) {
        DataBuffer input{json.size(), json.data()};
        int pdunum = pdu(type);
        void* value = nullptr;
        if (zeqDecode(*this, &pdunum, &input, &value)) return message();
        const std::string result = text(type, value);
        release(type, value);
        return result;
    }

    void expect_both_ways(const Type& type, const std::string& value, const std::string& text) {
        EXPECT_EQ(encode(type, value), text);
        EXPECT_EQ(decode(type, text), value) << text;
    }

    JsonTable json;
};

// A message without its path and position; any other result as it is.
inline std::string gist(const std::string& result) {
    return result.substr(0, result.find("; check"));
}

// A text, and its value or the gist of its message.
struct Decoded {
    std::string text;
    std::string result;
};

inline void expect_decoded(JsonWorld& world, const Type& type, const std::vector<Decoded>& cases) {
    for (const Decoded& c : cases) EXPECT_EQ(gist(world.decode(type, c.text)), c.result) << c.text;
}

inline void expect_decoded(const Type& type, const std::vector<Decoded>& cases, uint32_t flags = 0) {
    JsonWorld world({type});
    zeqSetDecodingFlags(world, flags);
    expect_decoded(world, type, cases);
}

inline const std::string kEnd = "D0081S: End of input reached before message was fully decoded";
inline std::string expecting(const std::string& token) {
    return "D0361S: Unknown token found, expecting " + token;
}
inline std::string invalid(const std::string& what) {
    return "D0364S: Invalid encoding of " + what;
}
inline std::string too_many(uint64_t count) {
    return "D0063S: Size constraint violated, length of value = " + std::to_string(count);
}

}  // namespace qorvun::test
