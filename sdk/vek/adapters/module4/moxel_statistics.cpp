#include "module4/moxel_statistics.h"

#include <cstring>
#include <span>

#include "module4/moxel_adapter.h"
#include "module4/moxel_registers.h"

namespace {

struct COUNTER {
    uint32_t Register;
    uint32_t Position;
    bool Wide = false;  // the next register holds the high half
};

constexpr COUNTER kTransmitGroup[] = {
    {.Register = 0x2108, .Position = 14, .Wide = true},
    {.Register = 0x2118, .Position = 18},
    {.Register = 0x2138, .Position = 15},
};

constexpr COUNTER kReceiveGroup[] = {
    {.Register = 0x2144, .Position = 2, .Wide = true},
    {.Register = 0x2154, .Position = 9},
    {.Register = 0x217C, .Position = 7},
    {.Register = 0x2180, .Position = 0},
    {.Register = 0x2184, .Position = 1},
    {.Register = 0x2188, .Position = 10},
};

constexpr COUNTER kOthers[] = {
    {.Register = 0x2110, .Position = 17},
    {.Register = 0x2114, .Position = 16},
    {.Register = 0x214C, .Position = 3},
    {.Register = 0x2150, .Position = 4},
    {.Register = 0x2174, .Position = 6},
    {.Register = 0x2178, .Position = 8},
    {.Register = 0x213C, .Position = MOXEL_RECEIVED_BYTES, .Wide = true},
    {.Register = 0x2100, .Position = MOXEL_TRANSMITTED_BYTES, .Wide = true},
};

uint64_t ReadCounter(VEK_ADAPTER_HANDLE handle, const COUNTER& counter) {
    const uint32_t reg = _VekMoxelMacRegister(handle, counter.Register);
    const uint64_t low = _VekMoxelReadIndirect(handle, reg);
    const uint64_t high = counter.Wide ? _VekMoxelReadIndirect(handle, reg + 4) : 0;
    return high << 32 | low;
}

// Gives the sum of what it has added.
uint64_t AddCounters(VEK_ADAPTER_HANDLE handle, std::span<const COUNTER> counters) {
    uint64_t total = 0;
    for (const COUNTER& counter : counters) {
        const uint64_t value = ReadCounter(handle, counter);
        _VekMoxelInterface(handle)->Statistics.Counters[counter.Position] += value;
        total += value;
    }
    return total;
}

void ClearCounters(VEK_ADAPTER_HANDLE handle, std::span<const COUNTER> counters) {
    for (const COUNTER& counter : counters) ReadCounter(handle, counter);
}

}  // namespace

VEK_STATUS _VekMoxelGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    if (size < sizeof(VEK_MOXEL_STATISTICS)) return VEK_NOT_ENOUGH_SPACE;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (void)_VekMoxelGetAdapterStatisticsEx(handle, 1, 1);
    AddCounters(handle, kOthers);
    std::memcpy(record, &_VekMoxelInterface(handle)->Statistics, sizeof(VEK_MOXEL_STATISTICS));
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint8_t receive) {
    uint64_t* sums = _VekMoxelInterface(handle)->Statistics.Counters;
    if (transmit == 1) sums[MOXEL_TRANSMITTED_PACKETS] += AddCounters(handle, kTransmitGroup);
    if (receive == 1) sums[MOXEL_RECEIVED_PACKETS] += AddCounters(handle, kReceiveGroup);
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    ClearCounters(handle, kOthers);
    ClearCounters(handle, kTransmitGroup);
    ClearCounters(handle, kReceiveGroup);
    _VekMoxelInterface(handle)->Statistics = {};
    return VEK_SUCCESS;
}
