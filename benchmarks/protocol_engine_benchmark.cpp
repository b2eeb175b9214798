// One bring-up and release of a 40 GbE adapter's RDMA protocol engine.
#include <benchmark/benchmark.h>

#include "module5/rdma/brenq_iwarp_fixture.h"

namespace {

// Less than 50 ms.
void ProtocolEngineBringUp(benchmark::State& state) {
    RDMA_BENCH bench;
    for (auto _ : state) {
        if (bench.BringUp() != VEK_SUCCESS || bench.Release() != VEK_SUCCESS)
            state.SkipWithError("The engine failed");
    }
}
BENCHMARK(ProtocolEngineBringUp)->Unit(benchmark::kMillisecond);

}  // namespace
