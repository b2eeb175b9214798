// The counters, which clear when they are read and are therefore summed up here, and the packet
// buffer's content.
#include <array>
#include <cstring>

#include "module2/v12x_adapter.h"

namespace {

struct COUNTER {
    uint32_t Offset;
    uint32_t Registers;
    uint32_t FirstRaw;  // its place in RawStatistics
};

constexpr auto kCounters = [] {
    std::array<COUNTER, PEXA_COUNTERS> counters = {};
    uint32_t index = 0;
    uint32_t raw = 0;
    for (const pexa_counter_group& group : PEXA_COUNTER_GROUPS) {
        for (uint32_t i = 0; i < group.count; ++i, raw += group.registers) {
            counters[index++] = {group.first + PEXA_COUNTER_STRIDE * i, group.registers, raw};
        }
    }
    return counters;
}();
static_assert(kCounters.back().FirstRaw + 1 == PEXA_COUNTER_REGISTERS);

consteval uint32_t CounterAt(uint32_t offset) {
    uint32_t index = 0;
    while (kCounters[index].Offset != offset) ++index;
    return index;
}
constexpr uint32_t kSent = CounterAt(PEXA_FRAMES_SENT);
constexpr uint32_t kReceived = CounterAt(PEXA_FRAMES_RECEIVED);
constexpr uint32_t kFailures = CounterAt(PEXA_RECEIVE_FAILURES);

// In dwords.
struct BUFFER_AREA {
    uint32_t Start;
    uint32_t End;
    uint32_t PageRegister;
    uint32_t Window;
};
constexpr BUFFER_AREA kReceiveArea = {0, 0x1'0000, 0x4058, 0x5000};
constexpr BUFFER_AREA kTransmitArea = {0x1'0000, 0x1'2000, 0x4060, 0x6000};
constexpr uint32_t WINDOW_BYTES = 4096;

void Refresh(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    VEK_V12X_ADAPTER_INTERFACE* area = V12xOf(handle);
    const COUNTER& counter = kCounters[index];
    for (uint32_t half = 0; half < counter.Registers; ++half) {
        const uint64_t reading = pexa_read(&area->Hw, counter.Offset + 4 * half);
        area->RawStatistics[counter.FirstRaw + half] += reading;
        area->Statistics[index] += reading << 32 * half;
    }
}

VEK_STATUS RefreshFrameCounts(VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint8_t receive) {
    if (transmit == 1) Refresh(handle, kSent);
    if (receive == 1) Refresh(handle, kReceived);
    return VEK_SUCCESS;
}

uint32_t GetHwStatFailures(VEK_ADAPTER_HANDLE handle) {
    Refresh(handle, kFailures);
    return static_cast<uint32_t>(V12xOf(handle)->Statistics[kFailures]);
}

// The size says which of the two blocks is wanted.
VEK_STATUS GetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    for (const uint32_t index : {kSent, kReceived, kFailures}) Refresh(handle, index);
    for (uint32_t index = 0; index < PEXA_COUNTERS; ++index) {
        if (index != kSent && index != kReceived && index != kFailures) Refresh(handle, index);
    }
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_V12X_ADAPTER_INTERFACE* area = V12xOf(handle);
    if (size != sizeof area->Statistics && size != sizeof area->RawStatistics) {
        return VEK_NOT_ENOUGH_SPACE;
    }
    memcpy(record, size == sizeof area->Statistics ? area->Statistics : area->RawStatistics, size);
    return VEK_SUCCESS;
}

VEK_STATUS ClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_V12X_ADAPTER_INTERFACE* area = V12xOf(handle);
    // They clear when they are read, also those that a stopped adapter still holds.
    for (uint32_t index = 0; index < PEXA_COUNTERS; ++index) Refresh(handle, index);
    memset(area->RawStatistics, 0, sizeof area->RawStatistics);
    memset(area->Statistics, 0, sizeof area->Statistics);
    return VEK_SUCCESS;
}

VEK_STATUS ReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle) || value == nullptr) return VEK_INVALID_PARAMETER;
    if (index >= kTransmitArea.End) return VEK_INVALID_PARAMETER;
    const BUFFER_AREA& area = index < kReceiveArea.End ? kReceiveArea : kTransmitArea;
    const uint32_t offset = 4 * (index - area.Start);
    pexa_write(PexaOf(handle), area.PageRegister, offset - offset % WINDOW_BYTES);
    *value = pexa_read(PexaOf(handle), area.Window + offset % WINDOW_BYTES);
    return VEK_SUCCESS;
}

VEK_STATUS GetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t transmit, uint32_t* start,
                                uint32_t* end) {
    if (start == nullptr || end == nullptr) return VEK_INVALID_PARAMETER;
    const BUFFER_AREA& area = transmit != 0 ? kTransmitArea : kReceiveArea;
    *start = area.Start;
    *end = area.End;
    return VEK_SUCCESS;
}

}  // namespace

void _VekV12xFillStatisticsSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->GetAdapterStatistics = GetAdapterStatistics;
    table->ClearAdapterStatistics = ClearAdapterStatistics;
    table->GetAdapterStatisticsEx = RefreshFrameCounts;
    table->GetHwStatFailures = GetHwStatFailures;
    table->GetPacketBufferSize = [](VEK_ADAPTER_HANDLE) { return 4 * kTransmitArea.End; };
    table->ReadPacketBufferMemory = ReadPacketBufferMemory;
    table->GetPacketBufferRange = GetPacketBufferRange;
}
