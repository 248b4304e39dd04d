// E-XER documents as the tests state them: without their declaration, and compact unless they show lines.
#pragma once

#include <gtest/gtest.h>

#include "qorvun.h"
#include "support/codec_trials.h"

namespace qorvun::test {

inline const std::string kXsi = R"( xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance")";

class ExerWorld : public TestWorld {
public:
    explicit ExerWorld(std::vector<Type> pdus, Exer exer = {}, bool relaySafe = false)
        : TestWorld(std::move(pdus), {.links = {exer, zeqLinkBer, zeqLinkCmpValue}, .relaySafe = relaySafe}) {
        use(ZEQ_EXER);
        (*this)->encodingFlags |= _XML_DECLARATION | AUTOMATIC_ENCDEC | COMPACT_XER_ENCODING;
    }

    void indent(bool indents = true) {
        (*this)->encodingFlags =
            ((*this)->encodingFlags | COMPACT_XER_ENCODING) ^ (indents ? COMPACT_XER_ENCODING : 0);
    }

    // The document, which a parser must accept and a length query must foresee; or the message without its
    // path.
    std::string document(const Type& type, void* value) {
        DataBuffer encoding{}, length{};
        if (zeqEncode(*this, pdu(type), value, &encoding))
            return message().substr(1, message().find("; check") - 1);
        const std::string text(static_cast<char*>(encoding.value), encoding.length);
        EXPECT_EQ(parse(encoding), 0) << text << "\n" << message();
        zeqFreeBuf(*this, encoding.value);

        (*this)->encodingFlags ^= DETERMINE_ENC_LENGTH;
        EXPECT_EQ(zeqEncode(*this, pdu(type), value, &length), 0);
        (*this)->encodingFlags ^= DETERMINE_ENC_LENGTH;
        EXPECT_EQ(length.length, text.size()) << text;
        return text;
    }
    std::string document(const Type& type, const std::string& value) {
        return document(type, make(type, value));
    }

private:
    int parse(DataBuffer input) {
        alignas(8) char block[1024];
        StackMemory stack;
        zeqInitStackMem(&stack, block, sizeof block);
        const SaxHandlerTable handlers{};
        const int code = zeqSAXParse(*this, &input, nullptr, &handlers, &stack, nullptr, nullptr, 0);
        zeqFreeStack(*this, &stack);
        return code;
    }
};

struct Document {
    Type type;
    std::string value;
    std::string text;  // of a failure: its number, and how the message ends: "0016S 5"
    bool indented = text.find('\n') != text.npos;
};

inline void expect_document(ExerWorld& world, const Document& expected) {
    SCOPED_TRACE(expected.value);
    world.indent(expected.indented);
    const std::string found = world.document(expected.type, expected.value);
    if (expected.text.starts_with('<')) {
        EXPECT_EQ(found, expected.text);
    } else {
        const std::string end = expected.text.size() > 6 ? expected.text.substr(6) : "";
        EXPECT_TRUE(found.starts_with(expected.text.substr(0, 5)) && found.ends_with(end))
            << found << "\nis not " << expected.text;
    }
}

inline void expect_documents(const std::vector<Document>& documents, const Exer& exer = {},
                             const std::vector<Type>& otherPdus = {}) {
    for (const Document& document : documents) {
        std::vector<Type> pdus = {document.type};
        pdus.insert(pdus.end(), otherPdus.begin(), otherPdus.end());
        ExerWorld world(pdus, exer);
        expect_document(world, document);
    }
}

// A value called x: as the outermost element, and as the attribute of one called R.
inline Type x(const Type& type) {
    return type.named("x");
}
inline Type as_attribute(const Type& type) {
    return sequence("R", {{"x", type.attribute()}});
}

inline std::string repeated(const std::string& text, size_t count, const std::string& between = "") {
    std::string all;
    for (size_t i = 0; i < count; ++i) all += (i ? between : "") + text;
    return all;
}

// In value notation, whatever octets it has.
inline std::string octets_of(std::string_view text) {
    std::string digits = to_hex({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    std::erase(digits, ' ');
    return "'" + digits + "'H";
}

}  // namespace qorvun::test
