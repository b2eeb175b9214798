// Frames of 64 bytes through the 10 GbE cluster adapter's loopback, out and back in.
#include <benchmark/benchmark.h>

#include "module4/moxel_fixture.h"
#include "vek/link.h"
#include "vek/operations.h"

namespace {

// More than 100,000 a second.
void MoxelLoopback(benchmark::State& state) {
    const MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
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
BENCHMARK(MoxelLoopback);

}  // namespace
