#include <benchmark/benchmark.h>

#include <vector>

#include "testing/computer_fixture.h"
#include "vek/pci.h"

namespace {

// Count, locations and every device record, as an adapter list reads them. Limit: 10 ms.
void List256Functions(benchmark::State& state) {
    std::string text;
    for (int i = 0; i < 256; ++i) {
        text += "adapter 0:" + std::to_string(i / 8) + ":0." + std::to_string(i % 8) + " plain\n";
    }
    const COMPUTER computer(text);
    for (auto _ : state) {
        uint32_t count = VekGetDeviceCount();
        std::vector<VEK_DEVICE_LOCATION> locations(count);
        bool complete =
            VekGetDeviceLocationList(locations.data(), &count) == VEK_SUCCESS && count == 256;
        for (const VEK_DEVICE_LOCATION& location : locations) {
            VEK_DEVICE device;
            complete &= VekGetDeviceInformation(&location, &device) == VEK_SUCCESS;
        }
        if (!complete) state.SkipWithError("a function is missing");
    }
}
BENCHMARK(List256Functions)->Unit(benchmark::kMillisecond);

}  // namespace
