/*
 * Times the library's UTF-8 check on texts of 4,096 octets or slightly more, whose characters take
 * one octet, one or two, or three.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "model/utf8.h"

namespace {

void check_utf8(benchmark::State& state, const char* piece) {
    // Only whole pieces are added, so no character is cut at the end.
    std::string text;
    while (text.size() < 4096) text += piece;
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            zeqCheckUTF8String(reinterpret_cast<const uint8_t*>(text.data()), text.size(), 1));
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}
BENCHMARK_CAPTURE(check_utf8, ascii, "plain text ");
BENCHMARK_CAPTURE(check_utf8, german, "ganz schön über");
BENCHMARK_CAPTURE(check_utf8, chinese, "编码");

}  // namespace
