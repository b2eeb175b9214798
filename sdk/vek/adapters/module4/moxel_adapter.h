// The private area of a 10 GbE cluster adapter, and its life: opening, start, stop, reset, release.
// Every port is a PCI function of its own. The module takes no lock: calls on one adapter must not
// overlap, nor PHY accesses on the ports of one controller.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module4/moxel_eeprom.h"
#include "module4/moxel_statistics.h"

struct VEK_MOXEL_CEQ;
struct VEK_MOXEL_CQ;
struct VEK_MOXEL_QUEUE;

constexpr VEK_MAC_TYPE MOXEL_MAC_TYPE = VekMakeMacType(VEK_MODULE_MOXEL, 1);

struct VEK_MOXEL_ADAPTER_INTERFACE {
    void* RegisterBase;
    VEK_ADAPTER_STRUCTURE* Adapter;

    uint32_t PhyType;  // 0: not identified yet
    uint32_t PhyAddress;
    uint32_t PhyId;  // 0: not read yet
    uint32_t PhyRevision;
    uint8_t PhyResetPending;  // the next reset also sets the controller up and resets the PHY
    uint8_t Clause22Phy;
    uint32_t PhyLoopbackByReset;
    uint8_t TenGigabitPhy;  // link and loopback are the PHY's, not the lanes'

    VEK_MOXEL_EEPROM_MAP EepromMap;
    uint16_t DeviceId;
    uint16_t VendorId;
    uint16_t SubsystemId;
    uint16_t SubsystemVendorId;
    uint8_t Port;
    uint8_t RevisionId;

    uint32_t TxQueueCount;
    uint32_t RxQueueCount;
    uint32_t CurrentTxQueue;
    uint32_t CurrentRxQueue;
    uint32_t LoopbackMode;  // in force

    // These three exist from the first start to the release.
    VEK_MOXEL_QUEUE* Queues;
    VEK_MOXEL_CQ* Cqs;
    VEK_MOXEL_CEQ* EventQueue;
    VEK_SPIN_LOCK CompletionLock;  // one thread may send while another receives
    // These two are DMA memory, and exist while the adapter is started.
    void* ControlQpContext;
    void* ControlRing;
    uint32_t ControlProducer;

    VEK_MOXEL_STATISTICS Statistics;
    bool EepromOverdue;  // a command has timed out and may still be running
    bool LinkWasUp;      // at the previous check for a change
};

inline VEK_MOXEL_ADAPTER_INTERFACE* _VekMoxelInterface(VEK_ADAPTER_HANDLE handle) {
    return static_cast<VEK_MOXEL_ADAPTER_INTERFACE*>(handle->PrivateData);
}

inline uint32_t _VekMoxelPort(VEK_ADAPTER_HANDLE handle) {
    return _VekMoxelInterface(handle)->Port;
}

// A failure leaves nothing behind. An adapter whose EEPROM or flash is blank opens, so that it can
// be programmed, but loses VEK_INIT_TRANSMIT_RECEIVE.
VEK_STATUS _VekMoxelInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                      VEK_ADAPTER_HANDLE* handle, uint32_t init_flags);
VEK_STATUS _VekMoxelReleaseAdapter(VEK_ADAPTER_HANDLE handle);
void _VekMoxelFillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t init_flags);

// Creates the queues, and replaces those of a program that died. After a failure there are none. It
// does not switch the transmit and receive units on.
VEK_STATUS VekMoxelStartAdapter(VEK_ADAPTER_HANDLE handle);
// Switches both units off. The queues stay, and the adapter still counts as started.
VEK_STATUS _VekMoxelStopAdapter(VEK_ADAPTER_HANDLE handle);
// Ends with a start.
VEK_STATUS _VekMoxelResetAdapter(VEK_ADAPTER_HANDLE handle);
void _VekMoxelResetMac(VEK_ADAPTER_HANDLE handle);
void _VekMoxelSetupAfterReset(VEK_ADAPTER_HANDLE handle);

// Six bytes, which change only when the result is VEK_SUCCESS: the EEPROM's, with this port's
// number added.
VEK_STATUS _VekMoxelReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint8_t* address);
VEK_STATUS _VekMoxelReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);
