// Shows the fastest run of each benchmark, since on a busy machine the others tell about the neighbours, and
// how many times as long as X_by_hand X takes.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

namespace {

class FastestRuns : public benchmark::ConsoleReporter {
public:
    FastestRuns() : ConsoleReporter(isatty(STDOUT_FILENO) ? OO_Color : OO_None) {}

    // Gets all repetitions of a benchmark at once, then their mean and the like.
    void ReportRuns(const std::vector<Run>& runs) override {
        if (runs.front().run_type == Run::RT_Iteration)
            fastest_.push_back(*std::ranges::min_element(runs, {}, time_of));
    }

    void Finalize() override {
        std::ranges::sort(fastest_, {}, [](const Run& run) {
            return std::pair(run.family_index, run.per_family_instance_index);
        });
        ConsoleReporter::ReportRuns(fastest_);
        printf("\n");
        for (const Run& run : fastest_) {
            const auto byHand = std::ranges::find(fastest_, run.benchmark_name(), name_of_other);
            if (byHand != fastest_.end())
                printf("%s takes %.1f times as long as by hand.\n", run.benchmark_name().c_str(),
                       time_of(run) / time_of(*byHand));
        }
    }

private:
    static double time_of(const Run& run) {
        const bool isManual = !run.run_name.time_type.empty();
        return isManual ? run.GetAdjustedRealTime() : run.GetAdjustedCPUTime();
    }

    // For X_by_hand that is X.
    static std::string name_of_other(const Run& run) {
        constexpr std::string_view kByHand = "_by_hand";
        std::string name = run.benchmark_name();
        const size_t at = name.find(kByHand);
        return at == std::string::npos ? "" : name.erase(at, kByHand.size());
    }

    std::vector<Run> fastest_;
};

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv)) return 1;
    FastestRuns reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
    benchmark::Shutdown();
}
