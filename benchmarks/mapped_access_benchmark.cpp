// What the library's primitives cost on the simulated computer.
#include <benchmark/benchmark.h>

#include "machine/model.h"
#include "testing/computer_fixture.h"
#include "vek/os.h"

namespace {

constexpr char kAdapter[] = "adapter 0:3:0.0 plain\n";

void ReadRegister(benchmark::State& state, const char* mode) {
    const COMPUTER computer(std::string(kAdapter) + mode);
    const uint64_t physical = MachineDevice("0:3:0.0")->Resources[0].Base;
    const uint32_t length = 4096;
    void* registers = nullptr;
    if (VekMapPhysicalAddress(&registers, physical, &length) != VEK_SUCCESS) {
        return state.SkipWithError("the registers cannot be mapped");
    }
    for (auto _ : state) benchmark::DoNotOptimize(VekReadMappedRegister32(registers));
}
BENCHMARK_CAPTURE(ReadRegister, mapped, "");  // must stay below 20 ns
BENCHMARK_CAPTURE(ReadRegister, through_driver, kDriverMode);

void Delay(benchmark::State& state) {
    const COMPUTER computer;
    for (auto _ : state) VekDelayMilliseconds(1);
}
BENCHMARK(Delay);

void StartMachine(benchmark::State& state) {
    for (auto _ : state) MachineStart(kAdapter);
}
BENCHMARK(StartMachine)->Unit(benchmark::kMicrosecond);

}  // namespace
