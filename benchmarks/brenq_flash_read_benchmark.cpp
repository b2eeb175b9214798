// Reading 4 MB of flash modules through the tools admin queue. Goal: below 1 s.
#include <benchmark/benchmark.h>

#include <vector>

#include "module5/brenq_fixture.h"
#include "vek/flash.h"
#include "vek/operations.h"

namespace {

void ReadFourMegabytesOfFlash(benchmark::State& state) {
    constexpr uint32_t kMegabyte = 1 << 20;
    BRENQ_OPEN_BENCH bench("device=0x37CC");
    std::vector<uint8_t> buffer(kMegabyte);
    for (auto _ : state) {
        for (const uint32_t module : {7, 8, 15, 24}) {
            if (VekReadFlashModule(bench.Handle, module, 0, buffer.data(), kMegabyte) !=
                VEK_SUCCESS) {
                return state.SkipWithError("a read failed");
            }
        }
    }
    state.SetBytesProcessed(state.iterations() * 4 * kMegabyte);
}
BENCHMARK(ReadFourMegabytesOfFlash)->Unit(benchmark::kMillisecond);

}  // namespace
