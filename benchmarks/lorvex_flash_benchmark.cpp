// Writing 4 MB of a 10 GbE adapter's flash through its firmware, and reading them back.
// Goal: below 500 ms.
#include <benchmark/benchmark.h>

#include "module3/flash/lorvex_storage_fixture.h"

namespace {

void LorvexWriteAndReadFlash(benchmark::State& state) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345, "flash=4096");
    uint32_t length = 4 << 20;
    const BYTE_LIST image = LorvexPattern(length, 1);
    BYTE_LIST found(length);
    for (auto _ : state) {
        if (VekWriteFlashRegion(bench.Handle, image.data(), length, 0, nullptr) != VEK_SUCCESS ||
            VekReadFlashImage(bench.Handle, found.data(), &length, nullptr) != VEK_SUCCESS ||
            found != image) {
            return state.SkipWithError("the flash does not hold the image");
        }
    }
    state.SetBytesProcessed(state.iterations() * length);
}
BENCHMARK(LorvexWriteAndReadFlash)->Unit(benchmark::kMillisecond);

}  // namespace
