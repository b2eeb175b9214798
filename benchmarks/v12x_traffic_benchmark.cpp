// Frames of 64 bytes through the first 10 GbE adapter's loopback, out and back in.
#include <benchmark/benchmark.h>

#include "module2/v12x_fixture.h"

namespace {

void V12xLoopback(benchmark::State& state) {
    const V12X_LOOPBACK_BENCH bench;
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
BENCHMARK(V12xLoopback);

}  // namespace
