// What a public operation adds to the time of its slot; the limit is 20 ns.
#include <benchmark/benchmark.h>

#include <vector>

#include "adapter.h"
#include "testing/computer_fixture.h"

namespace {

VEK_STATUS ReadNothing(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    *value = offset;
    return VEK_SUCCESS;
}

// On the last of state.range(0) open adapters.
void CallOnLastAdapter(benchmark::State& state, decltype(&ReadNothing) read) {
    const COMPUTER computer;
    std::vector<VEK_ADAPTER_HANDLE> handles(state.range(0));
    for (VEK_ADAPTER_HANDLE& handle : handles) (void)_VekAllocateAdapter({}, &handle);
    handles.back()->Table.ReadMacRegister32 = ReadNothing;
    uint32_t value = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(read);
        benchmark::DoNotOptimize(read(handles.back(), 8, &value));
    }
    for (VEK_ADAPTER_HANDLE handle : handles) _VekFreeAdapter(handle);
}

void SlotAlone(benchmark::State& state) { CallOnLastAdapter(state, ReadNothing); }
BENCHMARK(SlotAlone)->Arg(1);

void SlotThroughTracedOperation(benchmark::State& state) {
    CallOnLastAdapter(state, VekReadMacRegister32);
}
BENCHMARK(SlotThroughTracedOperation)->Arg(1)->Arg(VEK_MAX_ADAPTERS);

}  // namespace
