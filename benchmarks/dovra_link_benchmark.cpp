// The hardware code of the 1 GbE family on its model.
#include <benchmark/benchmark.h>

#include <optional>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/dovra_fixture.h"

namespace {

// From the set-up to a link, on the first device of each MAC type. Goal: below 10 ms.
void DovraSetUpToLink(benchmark::State& state) {
    const auto device = static_cast<uint16_t>(0x4000 + 0x40 * state.range(0));
    std::optional<DOVRA_DEVICE_BENCH> bench;
    for (auto _ : state) {
        state.PauseTiming();
        bench.emplace(device);
        state.ResumeTiming();
        if (dovra_setup_init_funcs(bench->Hw, true) != DOVRA_SUCCESS ||
            DovraStartLink(bench->Hw) != DOVRA_SUCCESS) {
            return state.SkipWithError("no link");
        }
    }
}
BENCHMARK(DovraSetUpToLink)
    ->DenseRange(dovra_K302, dovra_vf_K475)
    ->Iterations(20)
    ->Unit(benchmark::kMillisecond);

}  // namespace
