// Writing the 2 MB flash of a K366 through its window, and reading it back. Goal: below 2 s.
#include <benchmark/benchmark.h>

#include "module0/eeprom/k30x_storage_fixture.h"

namespace {

void K30xWriteAndVerifyFlash(benchmark::State& state) {
    constexpr uint32_t kLength = 2 << 20;
    K30X_STORAGE_BENCH bench(K30X_K366, "flash=2097152");
    FLASH_BYTES image = K30xPattern(kLength);
    for (auto _ : state) {
        if (VekWriteFlashImage(bench.Handle, image.data(), kLength, nullptr) != VEK_SUCCESS ||
            VekVerifyFlash(bench.Handle, 0, image.data(), kLength, nullptr, nullptr) !=
                VEK_SUCCESS) {
            return state.SkipWithError("the image did not arrive");
        }
    }
    state.SetBytesProcessed(state.iterations() * kLength);
}
BENCHMARK(K30xWriteAndVerifyFlash)->Unit(benchmark::kMillisecond);

}  // namespace
