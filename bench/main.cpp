// Shows the fastest run of each benchmark, since on a busy machine the others tell about the neighbours, and
// how many times as long as by_hand/X each RULE/X takes.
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
            const std::string name = run.benchmark_name();
            const std::string other = "by_hand" + name.substr(std::min(name.find('/'), name.size()));
            const auto byHand = std::ranges::find(fastest_, other, &Run::benchmark_name);
            if (byHand != fastest_.end() && other != name)
                printf("%s takes %.2f times as long as by hand.\n", name.c_str(),
                       time_of(run) / time_of(*byHand));
        }
    }

private:
    static double time_of(const Run& run) {
        const bool isManual = !run.run_name.time_type.empty();
        return isManual ? run.GetAdjustedRealTime() : run.GetAdjustedCPUTime();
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
