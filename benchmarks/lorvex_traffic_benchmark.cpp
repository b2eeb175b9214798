// Frames of 64 bytes through the 10 GbE adapter's loopback, out and back in.
#include <benchmark/benchmark.h>

#include "module3/traffic/lorvex_traffic_fixture.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t kFrameBytes = 64;

// The arguments: descriptor type, method of counting resources.
void LorvexLoopbackOneByOne(benchmark::State& state) {
    const LORVEX_LOOPBACK_BENCH bench({.DescriptorType = static_cast<uint32_t>(state.range(0)),
                                       .Method = static_cast<uint32_t>(state.range(1))});
    const TEST_FRAME frame = TestFrame(kFrameBytes);
    for (auto _ : state) {
        (void)SendTestFrame(bench.Handle, frame);
        uint8_t bytes[kFrameBytes];
        uint32_t length = sizeof bytes;
        if (VekReceiveData(bench.Handle, bytes, &length, nullptr) != VEK_SUCCESS) {
            state.SkipWithError("A frame was lost");
        }
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(LorvexLoopbackOneByOne)->Args({0, 0})->Args({1, 2})->Args({1, 4});

}  // namespace
