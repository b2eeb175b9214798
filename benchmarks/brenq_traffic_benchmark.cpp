// Frames of 64 bytes through the 40 GbE adapter's loopback, out and back in.
#include <benchmark/benchmark.h>

#include "module5/traffic/brenq_traffic_fixture.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t kFrameBytes = 64;

void Receive(benchmark::State& state, VEK_ADAPTER_HANDLE handle) {
    uint8_t bytes[kFrameBytes];
    uint32_t length = sizeof bytes;
    if (VekReceiveData(handle, bytes, &length, nullptr) != VEK_SUCCESS)
        state.SkipWithError("A frame was lost");
}

void BrenqLoopbackOneByOne(benchmark::State& state) {
    const BRENQ_LOOPBACK_BENCH bench;
    const TEST_FRAME frame = TestFrame(kFrameBytes);
    for (auto _ : state) {
        (void)SendTestFrame(bench.Handle, frame);
        Receive(state, bench.Handle);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BrenqLoopbackOneByOne);

void BrenqLoopbackInBatches(benchmark::State& state) {
    constexpr uint32_t kBatch = 32;
    const BRENQ_LOOPBACK_BENCH bench;
    const TEST_FRAME frame = TestFrame(kFrameBytes);
    for (auto _ : state) {
        uint32_t count = kBatch;
        (void)VekTransmitPackets(bench.Handle, 0, frame.data(), kFrameBytes, kFrameBytes, &count);
        for (uint32_t i = 0; i < kBatch; ++i) Receive(state, bench.Handle);
    }
    state.SetItemsProcessed(state.iterations() * kBatch);
}
BENCHMARK(BrenqLoopbackInBatches);

}  // namespace
