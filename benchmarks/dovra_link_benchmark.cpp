// The hardware code of the 1 GbE family on its model.
#include <benchmark/benchmark.h>

#include <optional>

#include "machine/models/dovra/chipset_model.h"
#include "module0/hardware/dovra_fixture.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_flash.h"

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

// A delay and a register read, ten million times for each read of a hung flash: first for the end
// of its cycle, then for a busy controller. Goal: below 150 ns.
void DovraFlashPoll(benchmark::State& state) {
    constexpr uint32_t kPolls = 10'000'000;
    DOVRA_DEVICE_BENCH bench(0x4600);
    DovraModelHangChipsetFlash(bench.Device);
    while (state.KeepRunningBatch(kPolls)) {
        uint16_t word = 0;
        if (dovra_read_flash_word_qxv8lan(bench.Hw, 0, &word) != DOVRA_FAIL_NVM) {
            return state.SkipWithError("the read did not fail");
        }
    }
}
BENCHMARK(DovraFlashPoll)->Iterations(20'000'000);

}  // namespace
