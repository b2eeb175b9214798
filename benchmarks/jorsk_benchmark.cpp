// The switch's host interface: frames of 64 bytes through the loopback, and reading its flash.
#include <benchmark/benchmark.h>

#include "module6/jorsk_fixture.h"
#include "testing/traffic_fixture.h"
#include "vek/link.h"

namespace {

// More than 500,000 a second, out and back in.
void JorskLoopback(benchmark::State& state) {
    JORSK_BENCH bench;
    RequireSuccess(bench.Open(kTrafficFlags), "The opening");
    StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_SWITCH);
    RequireSuccess(VekSetTransmitUnit(bench.Handle, 1), "The transmit unit");
    TEST_FRAME frame = TestFrame(64);
    for (auto _ : state) {
        uint32_t length = frame.size();
        if (SendTestFrame(bench.Handle, frame) != VEK_SUCCESS ||
            VekReceiveData(bench.Handle, frame.data(), &length, nullptr) != VEK_SUCCESS) {
            return state.SkipWithError("A frame was lost");
        }
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(JorskLoopback);

// 1 MB, four bytes a command: below 300 ms.
void JorskReadFlashImage(benchmark::State& state) {
    JORSK_BENCH bench;
    RequireSuccess(bench.Open(VEK_INIT_FLASH), "The opening");
    uint32_t length = 1 << 20;
    std::vector<uint8_t> image(length);
    for (auto _ : state) {
        if (VekReadFlashImage(bench.Handle, image.data(), &length, nullptr) != VEK_SUCCESS) {
            return state.SkipWithError("A read failed");
        }
    }
    state.SetBytesProcessed(state.iterations() * length);
}
BENCHMARK(JorskReadFlashImage)->Unit(benchmark::kMillisecond);

}  // namespace
