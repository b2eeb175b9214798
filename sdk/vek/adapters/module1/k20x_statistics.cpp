#include "module1/k20x_statistics.h"

#include <cstring>

#include "module1/k20x_register_access.h"

namespace {

constexpr uint32_t kDumpMs = 20;
constexpr uint32_t kDumpAreaBytes = 184;
constexpr uint32_t DUMP_ALIGNMENT = 4;
constexpr uint32_t DUMP_COMPLETE = 0xA007;
constexpr uint32_t COUNTERS = 16;

struct DUMP {
    uint32_t Counters[COUNTERS];
    uint32_t Completion;
    uint32_t Unused[4];
};

void AddDump(VEK_ADAPTER_HANDLE handle) {
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    (void)_VekK20xIssueUnitCommand(handle, K20X_DUMP_AND_RESET_COUNTERS);
    VekDelayMilliseconds(kDumpMs);
    DUMP dump = {};
    uint32_t* completion = &static_cast<DUMP*>(area->StatisticsDump)->Completion;
    VekKernelToUserMemcpy(&dump.Completion, completion, sizeof *completion);
    if (dump.Completion != DUMP_COMPLETE) return;
    VekKernelToUserMemcpy(&dump, area->StatisticsDump, sizeof dump);
    VekKernelMemset(completion, 0, sizeof *completion);
    for (uint32_t i = 0; i < COUNTERS; ++i) area->Statistics[i] += dump.Counters[i];
}

VEK_STATUS UpdateStatistics(VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint8_t receive) {
    (void)_VekK20xGetAdapterStatistics(handle, nullptr, 0);
    return VEK_SUCCESS;
}

uint32_t GetHwStatFailures(VEK_ADAPTER_HANDLE handle) {
    (void)_VekK20xGetAdapterStatistics(handle, nullptr, 0);
    const uint64_t* sums = K20xOf(handle)->Statistics;
    return static_cast<uint32_t>(sums[K20X_CRC_ERRORS] + sums[K20X_ALIGNMENT_ERRORS]);
}

}  // namespace

void _VekK20xFillStatisticsSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->GetAdapterStatistics = _VekK20xGetAdapterStatistics;
    table->ClearAdapterStatistics = _VekK20xClearAdapterStatistics;
    table->GetAdapterStatisticsEx = UpdateStatistics;
    table->GetHwStatFailures = GetHwStatFailures;
}

VEK_STATUS _VekK20xAllocateStatisticsDump(VEK_ADAPTER_HANDLE handle) {
    void*& dump = K20xOf(handle)->StatisticsDump;
    if (dump != nullptr) return VEK_SUCCESS;
    uint64_t address = 0;
    dump = VekAllocateDeviceDmaMemory(handle, kDumpAreaBytes, DUMP_ALIGNMENT, &address);
    VekDebugPrint(VEK_TRACE_MEMORY | VEK_TRACE_INIT, "Allocated stats memory at 0x%08x'%08x\n",
                  static_cast<uint32_t>(address >> 32), static_cast<uint32_t>(address));
    if (dump == nullptr || address >= UINT32_MAX) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Stats memory either out of range for adapter or failed to allocate\n");
        _VekK20xFreeStatisticsDump(handle);
        return VEK_ALLOCATION_FAILED;
    }
    VekDebugPrint(VEK_TRACE_INIT, "Issuing CSR command giving HW stats memory address\n");
    if (_VekK20xIssueUnitCommand(handle, K20X_LOAD_DUMP_ADDRESS, address) != VEK_SUCCESS) {
        // The controller still has the address of an earlier area, so no dump may be asked for.
        _VekK20xFreeStatisticsDump(handle);
    }
    return VEK_SUCCESS;
}

void _VekK20xFreeStatisticsDump(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return;
    VekDebugPrint(VEK_TRACE_MEMORY, "Freeing statistics memory\n");
    VekFreeDeviceDmaMemory(handle, K20xOf(handle)->StatisticsDump);
    K20xOf(handle)->StatisticsDump = nullptr;
}

VEK_STATUS _VekK20xGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    const VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (area->AdapterStarted && area->StatisticsDump != nullptr) AddDump(handle);
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    if (size < sizeof area->Statistics) return VEK_NOT_ENOUGH_SPACE;
    memcpy(record, area->Statistics, sizeof area->Statistics);
    return area->AdapterStarted ? VEK_SUCCESS : VEK_ADAPTER_START_REQUIRED;
}

VEK_STATUS _VekK20xClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (void)VekGetAdapterStatisticsEx(handle, 1, 1);
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    memset(area->Statistics, 0, sizeof area->Statistics);
    if (area->StatisticsDump != nullptr) VekKernelMemset(area->StatisticsDump, 0, sizeof(DUMP));
    return VEK_SUCCESS;
}
