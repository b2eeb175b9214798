// The 10 GbE module's private area, its MAC types and its default link settings.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"
#include "vek/device.h"
#include "vek/os.h"

constexpr VEK_MAC_TYPE VEK_MAC_V128 = VekMakeMacType(VEK_MODULE_LORVEX, 1);
constexpr VEK_MAC_TYPE VEK_MAC_V129 = VekMakeMacType(VEK_MODULE_LORVEX, 2);
constexpr VEK_MAC_TYPE VEK_MAC_V344 = VekMakeMacType(VEK_MODULE_LORVEX, 3);
constexpr VEK_MAC_TYPE VEK_MAC_V345 = VekMakeMacType(VEK_MODULE_LORVEX, 4);
constexpr VEK_MAC_TYPE VEK_MAC_V345EM_X = VekMakeMacType(VEK_MODULE_LORVEX, 5);
constexpr VEK_MAC_TYPE VEK_MAC_V345EM_A = VekMakeMacType(VEK_MODULE_LORVEX, 6);
constexpr VEK_MAC_TYPE VEK_MAC_LORVEX_VF = VekMakeMacType(VEK_MODULE_LORVEX, 0x64);

constexpr uint32_t LORVEX_MOST_QUEUES = 128;  // in one direction

struct lorvex_queue_ring;

struct LORVEX_QUEUES {
    bool Tx[LORVEX_MOST_QUEUES];
    bool Rx[LORVEX_MOST_QUEUES];
};

struct VEK_LORVEX_STATISTICS {
    uint64_t Counters[200];
};

struct VEK_LORVEX_ADAPTER_INTERFACE {
    lorvex_hw Hw;  // first: the private area is passed on as a lorvex_hw
    uint32_t TxQueueCount;
    uint32_t RxQueueCount;
    uint32_t CurrentTxQueue;
    uint32_t CurrentRxQueue;
    uint32_t TxFifoMode;  // 0: one FIFO over the whole packet buffer
    uint32_t RxFifoMode;
    uint32_t TxPacketBufferSize;  // these four in bytes
    uint32_t RxPacketBufferSize;
    uint32_t TxFifoMemorySize;
    uint32_t RxFifoMemorySize;
    lorvex_queue_ring* TxRings;  // one for each queue
    lorvex_queue_ring* RxRings;
    // Those that this adapter has enabled. A virtual function that shares one may disable it.
    LORVEX_QUEUES QueuesOn;
    uint32_t LoopbackMode;   // the last one applied
    uint32_t DefaultSpeeds;  // those of the last default link settings
    bool FiltersVlans;       // VekSetVlanFilter is on
    bool HasClasses;         // traffic classes, which wait while there are pools
    // What the port had before it was given a link mode.
    struct {
        uint32_t Control;
        uint32_t Control2;
        bool Valid;
    } OwnLinkMode;
    VEK_LORVEX_STATISTICS Statistics;
    uint32_t VirtualCounterStarts[5];  // a virtual function's registers, as its reset left them

    // What the first hook of the flash's serial lines has taken, for the second to give back.
    bool FlashOwnedForLines;
    bool FlashLinesRequested;
    uint32_t ImageUpdates;     // begun and not ended, one inside the other
    uint64_t ImageUpdateSeen;  // time stamp of the last one's begin or end
    bool ImageUpdateLost;      // to another program
};

// The caller has validated the handle. Null after an opening that failed early.
VEK_LORVEX_ADAPTER_INTERFACE* _VekLorvexInterface(VEK_ADAPTER_HANDLE handle);
lorvex_hw* _VekLorvexHw(VEK_ADAPTER_HANDLE handle);

// For the operations that hand on the hardware code's result as it is: only 0 is success.
constexpr VEK_STATUS _VekLorvexPassOn(lorvex_status status) {
    return VEK_STATUS{static_cast<uint32_t>(status)};
}

// From the IDs in `hw`, whose mac.type it sets; 0 for a device of another family.
VEK_MAC_TYPE _VekLorvexGetMacTypeFromSharedCode(lorvex_hw* hw);
// Stores the MAC type that the adapter's IDs give; false when there is none.
bool _VekLorvexSetAdapterMacType(VEK_ADAPTER_STRUCTURE* adapter);
// Of the second and the copper generation.
bool _VekLorvexIsVfDeviceId(uint16_t device_id);

// The four memory sizes, which follow from the MAC type and the queue counts.
void _VekLorvexSetMemorySizes(VEK_LORVEX_ADAPTER_INTERFACE* area, VEK_MAC_TYPE type);
// Every speed that the link can do, negotiated where it can negotiate.
void _VekLorvexInitializeLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
