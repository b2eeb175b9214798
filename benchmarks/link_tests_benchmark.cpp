// The tests that mostly wait: time to link, cable quality and the compliance modes.
#include <benchmark/benchmark.h>

#include "engine/engine_fixture.h"
#include "module3/diagnostics/lorvex_cable_quality.h"
#include "vek/operations.h"

namespace {

// Each takes less than 2 s of real time.
void TimeToLink(benchmark::State& state) {
    ENGINE_BENCH bench;
    for (auto _ : state) {
        if (TulmTestTimeToLink(bench.Adapter, nullptr, nullptr) == TULM_NO_STABLE_LINK) {
            state.SkipWithError("No link");
        }
    }
}
BENCHMARK(TimeToLink)->Unit(benchmark::kMillisecond);

void SerialLinkQuality(benchmark::State& state) {
    ENGINE_BENCH bench("lorvex");
    (void)VekWriteI2CBlock(bench.Handle, 1, 134, 100);  // amplitude
    (void)VekWriteI2CBlock(bench.Handle, 1, 94, 200);   // level
    for (auto _ : state) {
        uint32_t grade = 0;
        if (_TulmLorvexGetCableQualitySerialLink(bench.Adapter, &grade, nullptr) != VEK_SUCCESS) {
            state.SkipWithError("No signal");
        }
    }
}
BENCHMARK(SerialLinkQuality)->Unit(benchmark::kMillisecond);

// Set-up and stop, with nothing between them.
void ComplianceMode(benchmark::State& state, const char* adapter, uint32_t test) {
    ENGINE_BENCH bench(adapter);
    bench.Stop = TULM_STOP;
    for (auto _ : state) {
        if (TulmRunIeeeTest(bench.Adapter, test, &bench.Stop, 0) != VEK_SUCCESS) {
            state.SkipWithError("The mode did not stop");
        }
    }
}
BENCHMARK_CAPTURE(ComplianceMode, Gigabit, "dovra", 5)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ComplianceMode, I2cPhy, "lorvex device=0x15AC", 37)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ComplianceMode, Brenq, "brenq", 44)->Unit(benchmark::kMillisecond);

}  // namespace
