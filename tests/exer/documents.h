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
        : TestWorld(std::move(pdus), {.links = {exer, zeqLinkBer, zeqLinkCmpValue, zeqLinkConstraint},
                                      .relaySafe = relaySafe}) {
        use(ZEQ_EXER);
        (*this)->encodingFlags |= _XML_DECLARATION | AUTOMATIC_ENCDEC | COMPACT_XER_ENCODING;
        (*this)->decodingFlags |= AUTOMATIC_ENCDEC;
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

    // The value, or the message without its path.
    std::string value(const Type& type, const std::string& document) {
        const std::string found = decode(type, document);
        return code() ? found.substr(1, found.find("; check") - 1) : found;
    }

    int decode_to(std::string document, void*& value, int pdunum = 1) {
        DataBuffer input{document.size(), document.data()};
        return zeqDecode(*this, &pdunum, &input, &value);
    }

    // Whether the document has a value that compares equal to this one.
    bool has_value(const Type& type, const std::string& document, const std::string& value) {
        void* decoded = nullptr;
        if (decode_to(document, decoded, pdu(type))) return false;
        const bool isEqual = zeqCmpValue(*this, pdu(type), decoded, make(type, value)) == 0;
        release(type, decoded);
        return isEqual;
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
    std::string back = {};  // what a decoder makes of the text, where that is not the value
};

// A failure is given as in a Document.
inline bool is_failure(const std::string& found, const std::string& expected) {
    const std::string end = expected.size() > 6 ? expected.substr(6) : "";
    return found.starts_with(expected.substr(0, 5)) && found.ends_with(end);
}

inline void expect_value(ExerWorld& world, const Type& type, const std::string& document,
                         const std::string& expected) {
    const std::string found = world.value(type, document);
    const bool isRight =
        world.code() ? expected.size() >= 5 && is_failure(found, expected) : found == expected;
    EXPECT_TRUE(isRight) << document << "\ngives " << found << "\nand not " << expected;
}

// A value comes back from the other layout, too.
inline void expect_round_trip(ExerWorld& world, const Document& expected) {
    if (!expected.back.empty()) return expect_value(world, expected.type, expected.text, expected.back);
    for (const bool indents : {false, true}) {
        world.indent(indents);
        const std::string text = world.document(expected.type, expected.value);
        if (!world.has_value(expected.type, text, expected.value))
            expect_value(world, expected.type, text, expected.value);
    }
}

inline Document comes_back_as(std::string back, Document document) {
    document.back = std::move(back);
    return document;
}

inline void expect_document(ExerWorld& world, const Document& expected) {
    SCOPED_TRACE(expected.value);
    world.indent(expected.indented);
    // The encoder's own refusals are meant, not the checker's.
    if (!expected.text.starts_with('<')) world.table().exer().info(expected.type).flags2 &= ~ZEQ_EXER_CHECKED;
    const std::string found = world.document(expected.type, expected.value);
    if (expected.text.starts_with('<')) {
        EXPECT_EQ(found, expected.text);
        expect_round_trip(world, expected);
    } else {
        EXPECT_TRUE(is_failure(found, expected.text)) << found << "\nis not " << expected.text;
    }
}

// Runs a test on a world for each way to look names up.
template <class Test>
void in_each_world(std::vector<Type> pdus, const std::vector<Type>& otherPdus, Exer exer, bool relaySafe,
                   Test test) {
    pdus.insert(pdus.end(), otherPdus.begin(), otherPdus.end());
    for (const Lookups lookups : kAllLookups) {
        SCOPED_TRACE("lookups " + std::to_string(static_cast<int>(lookups)));
        exer.lookups = lookups;
        ExerWorld world(pdus, exer, relaySafe);
        test(world);
    }
}

inline void expect_documents(const std::vector<Document>& documents, const Exer& exer = {},
                             const std::vector<Type>& otherPdus = {}) {
    for (const Document& document : documents)
        in_each_world({document.type}, otherPdus, exer, false,
                      [&](ExerWorld& world) { expect_document(world, document); });
}

// A document as anybody may have written it, and its value or failure.
struct Reading {
    Type type;
    std::string document;
    std::string value;
    uint32_t flags = 0;  // are flipped
};

struct Setting {
    Exer exer = {};
    std::vector<Type> otherPdus = {};
    bool relaySafe = false;
};

inline void expect_values(const std::vector<Reading>& readings, const Setting& setting = {}) {
    for (const Reading& reading : readings)
        in_each_world({reading.type}, setting.otherPdus, setting.exer, setting.relaySafe,
                      [&](ExerWorld& world) {
                          world->decodingFlags ^= reading.flags;
                          expect_value(world, reading.type, reading.document, reading.value);
                      });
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
