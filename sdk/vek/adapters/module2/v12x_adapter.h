// The private area of a first-generation 10 GbE adapter, its opening, and what its topics offer one
// another. Each topic stores its own operations in the function table.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module2/hardware/pexa_hw.h"
#include "module2/hardware/pexa_registers.h"

// Callers get a copy of it, so its places are fixed.
struct v12x_ring {
    uint64_t PhysicalAddress;
    void* Address;  // null: there is no ring
    uint32_t DescriptorCount;
    uint32_t NextToCheck;  // receive
    union {
        uint32_t NextToFill;   // transmit
        uint32_t FilledCount;  // receive, at the last count
    };
    uint32_t FreeCount;  // transmit, at the last send
    uint64_t* BufferPhysicalAddresses;
    void** Buffers;
    uint32_t BufferCount;
};
static_assert(sizeof(v12x_ring) == 56);

struct VEK_V12X_ADAPTER_INTERFACE {
    pexa_hw Hw;
    v12x_ring Transmit;
    v12x_ring Receive;
    uint64_t RawStatistics[PEXA_COUNTER_REGISTERS];  // both in the order of the registers
    uint64_t Statistics[PEXA_COUNTERS];
    // From the transmit tail on; all ones once the ring was loaded whole, which is sent again and
    // again.
    uint32_t LoadedPackets;
    bool TransmitUnitOn;  // as last switched, which a stopped adapter allows too
    bool ReceiveUnitOn;
};

inline VEK_V12X_ADAPTER_INTERFACE* V12xOf(VEK_ADAPTER_HANDLE handle) {
    return static_cast<VEK_V12X_ADAPTER_INTERFACE*>(handle->PrivateData);
}
inline pexa_hw* PexaOf(VEK_ADAPTER_HANDLE handle) { return &V12xOf(handle)->Hw; }

// A failure leaves nothing allocated or mapped, and the function table empty.
VEK_STATUS _VekV12xInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                     VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags);
VEK_STATUS VekV12xStartAdapter(VEK_ADAPTER_HANDLE handle);

// Runs `work` with `extra` added to the trace's categories, if `category` is on.
template <typename Work>
bool WithWiderV12xTrace(VEK_DEBUG_MASK category, VEK_DEBUG_MASK extra, Work work) {
    uint32_t depth = 0;
    (void)VekPushDebugPrintMaskIfEnabled(category, extra, &depth, 1);
    const bool result = work();
    VekPopDebugPrintMaskIfEnabled(category, depth);
    return result;
}

// ---- v12x_registers.cpp

void _VekV12xFillRegisterSlots(VEK_ADAPTER_FUNCTION_TABLE* table, bool by_ports);

// ---- v12x_link.cpp

void _VekV12xFillLinkSlots(VEK_ADAPTER_FUNCTION_TABLE* table);
VEK_STATUS VekV12xResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                            VEK_LINK_STATE* state);
VEK_STATUS VekV12xGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
VEK_STATUS VekV12xGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);

// ---- v12x_storage.cpp

void _VekV12xFillStorageSlots(VEK_ADAPTER_FUNCTION_TABLE* table);
// Without a known part that can be mapped, the adapter's flash record is cleared.
VEK_STATUS _VekV12xMapFlash(VEK_ADAPTER_HANDLE handle);

// ---- v12x_rings.cpp

void _VekV12xFillRingSlots(VEK_ADAPTER_FUNCTION_TABLE* table);
uint32_t _VekV12xBufferSize();
// These two leave it to the caller to program the ring.
VEK_STATUS _VekV12xAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                             uint64_t reserved);
VEK_STATUS _VekV12xAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved);
VEK_STATUS _VekV12xFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekV12xFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
void _VekV12xProgramRings(VEK_ADAPTER_HANDLE handle);  // both exist
void _VekV12xSetUpUnits(VEK_ADAPTER_HANDLE handle);

// ---- v12x_statistics.cpp

void _VekV12xFillStatisticsSlots(VEK_ADAPTER_FUNCTION_TABLE* table);
