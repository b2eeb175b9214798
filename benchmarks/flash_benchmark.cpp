// A 4 MB image erased, written and verified through the window; it should take less than 2 s.
#include <benchmark/benchmark.h>

#include "storage/flash_fixture.h"

namespace {

void FlashImageThroughWindow(benchmark::State& state) {
    constexpr uint32_t kSize = 4 << 20;
    FLASH_BOARD board(kSize);
    BYTES image = PatternBytes(kSize, 1);
    const VEK_STATUS detected = board.UseSerialPart(0x010215, kSize);
    for (auto _ : state) {
        if (detected != VEK_SUCCESS ||
            VekWriteFlashImage(board.Handle, image.data(), kSize, nullptr) != VEK_SUCCESS ||
            VekVerifyFlash(board.Handle, 0, image.data(), kSize, nullptr, nullptr) != VEK_SUCCESS) {
            state.SkipWithError("the image was not written");
        }
    }
}
BENCHMARK(FlashImageThroughWindow)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
