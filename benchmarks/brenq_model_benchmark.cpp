// What every test of the 40 GbE family pays for its adapter.
#include <benchmark/benchmark.h>

#include "machine/model.h"

namespace {

constexpr char kAdapter[] = "adapter 0:3:0.0 brenq\nadapter 0:3:0.1 brenq";

void BrenqModelCreate(benchmark::State& state) {
    for (auto _ : state) MachineStart(kAdapter);
}
BENCHMARK(BrenqModelCreate)->Unit(benchmark::kMillisecond);

// The four register accesses by which the library reads a word of the shadow RAM.
void BrenqModelReadWord(benchmark::State& state) {
    constexpr uint32_t kControl = 0xB6110;
    constexpr uint32_t kStartForWord = 0x4000'0000 | 0x2B << 14;
    constexpr uint32_t kData = 0xB6114;
    MachineStart(kAdapter);
    MACHINE_DEVICE* device = MachineDevice("0:3:0.0");
    for (auto _ : state) {
        MachineReadRegister(device, 0, kControl, 4);
        MachineWriteRegister(device, 0, kControl, 4, kStartForWord);
        MachineReadRegister(device, 0, kControl, 4);
        benchmark::DoNotOptimize(MachineReadRegister(device, 0, kData, 4));
    }
}
BENCHMARK(BrenqModelReadWord);

}  // namespace
