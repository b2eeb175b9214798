// One checksum over the 32,768 words of the shadow RAM, with the lock held. Goal: below 10 ms.
#include <benchmark/benchmark.h>

#include "module5/brenq_adapter.h"
#include "module5/brenq_fixture.h"
#include "module5/hardware/brenq_nvm.h"

namespace {

void NvmChecksum(benchmark::State& state, const char* settings) {
    BRENQ_OPEN_BENCH bench(settings, kBrenqOwnQueueFlags);
    brenq_hw* hw = _VekBrenqHw(bench.Handle);
    const uint16_t expected = BrenqModelChecksum(bench.Device);
    BrenqModelSwitches(bench.Device).LockMilliseconds = UINT32_MAX;
    (void)brenq_acquire_nvm(hw, BRENQ_ACCESS_READ);
    for (auto _ : state) {
        uint16_t checksum = 0;
        if (brenq_calc_nvm_checksum(hw, &checksum) != BRENQ_SUCCESS || checksum != expected) {
            state.SkipWithError("wrong checksum");
            break;
        }
    }
    brenq_release_nvm(hw);
}
BENCHMARK_CAPTURE(NvmChecksum, ByRegister, "")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(NvmChecksum, ByCommand, "device=0x37CC")->Unit(benchmark::kMillisecond);

}  // namespace
