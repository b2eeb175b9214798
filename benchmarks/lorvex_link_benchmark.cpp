// The hardware code of the 10 GbE family on its model, from a reset to a link.
#include <benchmark/benchmark.h>

#include <optional>

#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "vek/pci_ids.h"

namespace {

// The first reset of an SFP+ port, which searches MDIO and reads the module. Goal: below 5 ms.
void LorvexResetToLink(benchmark::State& state) {
    std::optional<LORVEX_BENCH> bench;
    for (auto _ : state) {
        state.PauseTiming();
        lorvex_hw* hw = bench.emplace(VEK_DEVICE_V129_P1).Hw;
        state.ResumeTiming();
        uint32_t speed = 0;
        bool up = false;
        if (lorvex_init_shared_code(hw) != LORVEX_SUCCESS ||
            lorvex_reset_hw(hw) != LORVEX_SUCCESS || lorvex_start_hw(hw) != LORVEX_SUCCESS ||
            lorvex_setup_link(hw, LORVEX_SPEED_10G, true) != LORVEX_SUCCESS ||
            lorvex_check_link(hw, &speed, &up, true) != LORVEX_SUCCESS || !up) {
            return state.SkipWithError("no link");
        }
    }
}
BENCHMARK(LorvexResetToLink)->Iterations(100)->Unit(benchmark::kMillisecond);

}  // namespace
