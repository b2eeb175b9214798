// The private area of a switch's host interface, and its life from opening to release.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module6/hardware/jorsk_hw.h"
#include "module6/hardware/jorsk_registers.h"
#include "module6/hardware/jorsk_stats.h"

constexpr uint8_t VEK_JORSK_PEP_UNKNOWN = 0xFF;
constexpr uint32_t VEK_JORSK_LARGEST_FRAME = 15'360;

struct VEK_JORSK_TX_QUEUE;
struct VEK_JORSK_RX_QUEUE;

struct VEK_JORSK_ADAPTER_INTERFACE {
    jorsk_hw Hw;
    uint64_t SavedRegisterPair;  // of the switch, while the flash is owned
    uint32_t TxQueueCount;       // both 0 unless the adapter was opened for packets
    uint32_t RxQueueCount;
    uint32_t CurrentTxQueue;
    uint32_t CurrentRxQueue;
    VEK_JORSK_TX_QUEUE* TxQueues;
    VEK_JORSK_RX_QUEUE* RxQueues;
    jorsk_hw_stats Statistics;
    uint8_t Bar4Enabled;  // the switch's own registers may be used, and are mapped
    uint8_t PepNumber;    // which of the switch's PCI Express endpoints this is
};

inline VEK_JORSK_ADAPTER_INTERFACE* JorskOf(VEK_ADAPTER_HANDLE handle) {
    return static_cast<VEK_JORSK_ADAPTER_INTERFACE*>(handle->PrivateData);
}
inline jorsk_hw* _VekJorskHw(VEK_ADAPTER_HANDLE handle) { return &JorskOf(handle)->Hw; }

// A failure leaves no private area, but may leave windows mapped for the release.
VEK_STATUS _VekJorskInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                      VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags);
VEK_STATUS _VekJorskReleaseAdapter(VEK_ADAPTER_HANDLE handle);
void _VekJorskFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags);

VEK_STATUS _VekJorskStartAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskStopAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskResetAdapter(VEK_ADAPTER_HANDLE handle);

// A record of sizeof(jorsk_hw_stats) bytes, brought up to date first.
VEK_STATUS _VekJorskGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
VEK_STATUS _VekJorskGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint8_t receive);
// Counting starts again with the next update.
VEK_STATUS _VekJorskClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);
