// Frames of 64 bytes through a 1 GbE adapter's MAC loopback, out and back in.
#include <benchmark/benchmark.h>

#include "module0/traffic/k30x_traffic_fixture.h"

namespace {

// More than 500,000 a second. The arguments: MAC index, descriptor type.
void K30xLoopback(benchmark::State& state) {
    const K30X_LOOP_BENCH bench(state.range(0), state.range(1));
    TEST_FRAME frame = TestFrame(64);
    for (auto _ : state) {
        uint32_t length = frame.size();
        if (SendTestFrame(bench.Handle, frame) != VEK_SUCCESS ||
            VekReceiveData(bench.Handle, frame.data(), &length, nullptr) != VEK_SUCCESS) {
            state.SkipWithError("A frame was lost");
        }
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(K30xLoopback)->Args({K30X_K305, 0})->Args({K30X_K364, 1})->Args({K30X_K366, 1});

}  // namespace
