// 4,096 words in one call through the serial lines of a V129's EEPROM. Goal: below 100 ms.
#include <benchmark/benchmark.h>

#include "module3/hardware/common/lorvex_eeprom.h"
#include "module3/hardware/common/lorvex_mac.h"
#include "module3/hardware/lorvex_fixture.h"

namespace {

void LorvexSerialEepromRead(benchmark::State& state) {
    LORVEX_BENCH bench("words=4096");
    (void)lorvex_init_ops_generic(bench.Hw);
    const std::vector<uint16_t> expected = bench.Words();
    for (auto _ : state) {
        std::vector<uint16_t> words(expected.size());
        const lorvex_status status =
            lorvex_read_eeprom_buffer_bit_bang_generic(bench.Hw, 0, words.size(), words.data());
        if (status != LORVEX_SUCCESS || words != expected) {
            state.SkipWithError("wrong words");
            break;
        }
    }
}
BENCHMARK(LorvexSerialEepromRead)->Unit(benchmark::kMillisecond);

}  // namespace
