// A megabyte of personnel records through handlers that do nothing, with expat as the yardstick.
#include <benchmark/benchmark.h>
#include <expat.h>

#include <string>

#include "personnel.h"
#include "qorvun.h"

namespace {

// X.693 A.3
constexpr std::string_view kRecord = R"(<PersonnelRecord>
  <name>
    <givenName>John</givenName>
    <initial>P</initial>
    <familyName>Smith</familyName>
  </name>
  <title>Director</title>
  <number>51</number>
  <dateOfHire>19710917</dateOfHire>
  <nameOfSpouse>
    <givenName>Mary</givenName>
    <initial>T</initial>
    <familyName>Smith</familyName>
  </nameOfSpouse>
  <children>
    <ChildInformation>
      <name>
        <givenName>Ralph</givenName>
        <initial>T</initial>
        <familyName>Smith</familyName>
      </name>
      <dateOfBirth>19571111</dateOfBirth>
    </ChildInformation>
    <ChildInformation>
      <name>
        <givenName>Susan</givenName>
        <initial>B</initial>
        <familyName>Jones</familyName>
      </name>
      <dateOfBirth>19590717</dateOfBirth>
    </ChildInformation>
  </children>
</PersonnelRecord>
)";

// Adds whole records until the text has at least 1,048,576 octets, so it ends less than one record
// above that, plus the closing tag.
std::string megabyte() {
    std::string document = "<Records>\n";
    while (document.size() < 1 << 20) document += kRecord;
    return document + "</Records>";
}

// The benchmark library may call this several times while it looks for a number of iterations.
// Each call therefore pairs zeqinit with zeqterm on the one static world.
void sax_megabyte(benchmark::State& state) {
    std::string document = megabyte();
    static ZeqGlobal world;
    zeqinit(&world, &personnelTable);
    SaxHandlerTable handlers = {};
    // Both events have the same signature, so one function that captures nothing serves for the
    // two.
    handlers.startElement =
        handlers.endElement = [](void*, const SaxElement*, const SaxAttribute*) { return 0; };
    handlers.characters = [](void*, const char*, uint32_t) { return 0; };
    alignas(8) char block[4096];
    StackMemory stack;
    // The block is handed over once, outside the timing, and serves every parse.
    zeqInitStackMem(&stack, block, sizeof block);
    for (auto _ : state) {
        // Made anew in each pass, so that every parse starts at the beginning of the document.
        DataBuffer input = {document.size(), document.data()};
        if (zeqSAXParse(&world, &input, nullptr, &handlers, &stack, nullptr, nullptr, 0))
            state.SkipWithError(zeqGetErrMsg(&world));
    }
    zeqterm(&world);
}
BENCHMARK(sax_megabyte)->Unit(benchmark::kMicrosecond);

// Without namespaces, which is its faster way.
void sax_megabyte_expat(benchmark::State& state) {
    const std::string document = megabyte();
    for (auto _ : state) {
        // After its final buffer a parser takes no further document without a reset. Each pass
        // makes and frees its own, and that cost is part of the time.
        const XML_Parser parser = XML_ParserCreate(nullptr);
        XML_SetElementHandler(
            parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
        XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
        // The last argument marks the buffer as the final one. Here zero means failure, the
        // reverse of zeqSAXParse above.
        if (!XML_Parse(parser, document.data(), static_cast<int>(document.size()), true))
            state.SkipWithError("not well-formed");
        XML_ParserFree(parser);
    }
}
BENCHMARK(sax_megabyte_expat)->Unit(benchmark::kMicrosecond);

}  // namespace
