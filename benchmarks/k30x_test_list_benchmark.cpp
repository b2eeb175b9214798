// Every test of a 1 GbE adapter's list, on the controller with the longest one.
#include <benchmark/benchmark.h>

#include "module0/diagnostics/k30x_diagnostics_fixture.h"

namespace {

// Less than 10 s.
void K30xWholeTestList(benchmark::State& state) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K461_T1);
    for (auto _ : state) {
        const std::string failures = bench.RunWholeList();
        if (!failures.empty()) state.SkipWithError(failures.c_str());
    }
}
BENCHMARK(K30xWholeTestList)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
