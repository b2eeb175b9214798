// Every test of a 10 GbE adapter's list, with all its packets and the whole packet buffer.
#include <benchmark/benchmark.h>

#include "module3/diagnostics/lorvex_diagnostics_fixture.h"

namespace {

// Less than 10 s.
void LorvexWholeTestList(benchmark::State& state) {
    LORVEX_DIAGNOSTICS_BENCH bench(static_cast<uint16_t>(state.range(0)));
    for (auto _ : state) {
        for (const uint32_t test : bench.Listed()) {
            const VEK_STATUS status = bench.Run(test);
            if (status == VEK_SUCCESS || status == VEK_NOT_IMPLEMENTED) continue;
            state.SkipWithError(("test " + std::to_string(test) + " failed").c_str());
        }
    }
}
BENCHMARK(LorvexWholeTestList)
    ->Arg(kLorvexV128)
    ->Arg(kLorvexV129)
    ->Arg(kLorvexV344)
    ->Arg(kLorvexV345)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
