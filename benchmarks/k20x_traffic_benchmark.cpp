// Frames of 64 bytes through the 100 Mb adapter's loopback, out and back in.
#include <benchmark/benchmark.h>

#include "module1/k20x_fixture.h"

namespace {

// More than 100,000 frames a second.
void K20xLoopback(benchmark::State& state) {
    K20X_BENCH bench;
    bench.StartInLoopback();
    TEST_FRAME frame = TestFrame(64);
    for (auto _ : state) {
        (void)SendTestFrame(bench.Handle, frame);
        uint32_t length = frame.size();
        if (VekReceiveData(bench.Handle, frame.data(), &length, nullptr) != VEK_SUCCESS) {
            state.SkipWithError("A frame was lost");
        }
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(K20xLoopback);

}  // namespace
