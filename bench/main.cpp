#include <algorithm>
#include <memory>

#include <benchmark/benchmark.h>

namespace {

// Shows what it is told as ever, and knows whether anything could not run.
class Reporter final : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context& context) override { return shown_->ReportContext(context); }
    void ReportRuns(const std::vector<Run>& runs) override {
        // One that could not run has no time. Each version of the library says otherwise that it failed.
        has_errors_ |=
            std::ranges::any_of(runs, [](const Run& run) { return run.real_accumulated_time == 0; });
        shown_->ReportRuns(runs);
    }
    void Finalize() override { shown_->Finalize(); }

    bool has_errors() const { return has_errors_; }

private:
    const std::unique_ptr<BenchmarkReporter> shown_{benchmark::CreateDefaultDisplayReporter()};
    bool has_errors_ = false;
};

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv)) return 2;
    Reporter reporter;
    return benchmark::RunSpecifiedBenchmarks(&reporter) == 0 || reporter.has_errors() ? 1 : 0;
}
