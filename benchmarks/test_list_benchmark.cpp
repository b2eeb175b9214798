// Every test of an adapter's list, on the 40 GbE adapter with the longest one.
#include <benchmark/benchmark.h>

#include "module5/diagnostics/brenq_diagnostics_fixture.h"

namespace {

// Less than 10 s.
void WholeTestList(benchmark::State& state) {
    BRENQ_DIAGNOSTICS_BENCH bench("device=0x158B");
    for (auto _ : state) {
        const std::string failures = bench.RunWholeList();
        if (!failures.empty()) state.SkipWithError(failures.c_str());
    }
}
BENCHMARK(WholeTestList)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
