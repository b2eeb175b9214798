// Building the adapter list of a computer full of adapters. Its 256 records take 9 MB. The first
// list of a process also waits for the system to supply those pages, which in a virtual machine
// takes several times the limit; --benchmark_min_time=0.00001 shows that one alone.
#include <benchmark/benchmark.h>

#include "testing/computer_fixture.h"
#include "tulm/adapter_list.h"

namespace {

// Limit: 10 ms.
void ListAdapters(benchmark::State& state) {
    std::string adapters;
    for (int bus = static_cast<int>(state.range()) - 1; bus >= 0; --bus) {
        adapters += "adapter 0:" + std::to_string(bus) + ":0.0 plain vendor=0x5456 device=0x1580\n";
    }
    const COMPUTER computer(adapters);
    for (auto _ : state) {
        TULM_ADAPTER_LIST* list = nullptr;
        (void)TulmGenerateAdapterList(TULM_FILTER_SUPPORTED_DEVICES, false, &list);
        if (TulmGetAdapterCount(list) != state.range()) state.SkipWithError("adapters are missing");
        TulmFreeAdapterList(&list);
    }
}
BENCHMARK(ListAdapters)->Arg(256)->Unit(benchmark::kMillisecond);

}  // namespace
