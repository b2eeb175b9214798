// Packets of 64 bytes in lock-step through a 40 GbE adapter's loopback, each compared in full.
#include <benchmark/benchmark.h>

#include "engine/engine_fixture.h"
#include "machine/models/brenq/traffic_model.h"

namespace {

constexpr uint32_t kPackets = 50'000;

// More than 300,000 packets a second.
void LockStep(benchmark::State& state) {
    ENGINE_BENCH bench;
    BrenqModelLoopMac(bench.Device);
    TULM_TXRX_PARAMETERS parameters = TestPackets(kPackets);
    parameters.PacketSize = 64;
    for (auto _ : state) {
        if (TulmTransmitAndReceiveLockStep(bench.Adapter, &parameters, bench.Adapter->MacAddress, 0,
                                           nullptr, nullptr) != VEK_SUCCESS) {
            state.SkipWithError("A packet was lost");
        }
    }
    state.SetItemsProcessed(state.iterations() * kPackets);
}
BENCHMARK(LockStep);

}  // namespace
