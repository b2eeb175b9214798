// The 1 GbE module's entry: opening and releasing an adapter, and the private area that an open
// adapter carries. One thread drives an adapter at a time.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module0/hardware/dovra_hw.h"
#include "module0/k30x_mac_index.h"

struct VEK_K30X_TX_CONTROL;
struct VEK_K30X_RX_CONTROL;

// Running totals since the last clearing.
struct VEK_K30X_STATISTICS {
    uint64_t Counters[84];
};

// Zero-filled by the opening.
struct VEK_K30X_ADAPTER_INTERFACE {
    dovra_hw Hw;  // first: other libraries take the private area for it
    uint32_t TxQueueCount;
    uint32_t RxQueueCount;
    // The packet engine reads these two from a second thread: see traffic/shared_word.h.
    uint32_t CurrentTxQueue;
    uint32_t CurrentRxQueue;
    uint32_t DisabledRxQueues;  // a bit for each that was switched off since it was last chosen
    // One record for each queue; null, with counts that may be set, after a failed opening.
    VEK_K30X_TX_CONTROL* TxQueues;
    VEK_K30X_RX_CONTROL* RxQueues;
    uint32_t LoopbackMode;  // the last one that was set up
    bool IsLinkModeChanged;
    uint32_t FoundLinkMode;  // then: the bits of K30X_CTRL_EXT_LINK_MODE before the first change
    bool HasFunctions;       // virtual ones, whose pools the port's frames are dealt out to
    bool IsNarrowedByPools;  // the receive unit, which else is promiscuous
    VEK_K30X_STATISTICS Statistics;
    uint32_t VirtualCounters[5];  // the registers of a virtual function, as they were read last
};

// For the handle of an open adapter of this module.
inline VEK_K30X_ADAPTER_INTERFACE* _VekK30xInterface(VEK_ADAPTER_HANDLE handle) {
    return static_cast<VEK_K30X_ADAPTER_INTERFACE*>(handle->PrivateData);
}
inline dovra_hw* _VekK30xHw(VEK_ADAPTER_HANDLE handle) { return &_VekK30xInterface(handle)->Hw; }

// While it lives, and if `category` is on, the `extra` categories are traced as well.
class K30X_EXTRA_TRACE {
public:
    K30X_EXTRA_TRACE(VEK_DEBUG_MASK category, VEK_DEBUG_MASK extra) : category_(category) {
        if (VekPushDebugPrintMaskIfEnabled(category, extra, &depth_, 1) != VEK_SUCCESS) {
            depth_ = kNotPushed;
        }
    }
    ~K30X_EXTRA_TRACE() { VekPopDebugPrintMaskIfEnabled(category_, depth_); }
    K30X_EXTRA_TRACE(const K30X_EXTRA_TRACE&) = delete;

private:
    static constexpr uint32_t kNotPushed = UINT32_MAX;
    VEK_DEBUG_MASK category_;
    uint32_t depth_ = kNotPushed;
};

// Opens the adapter whose structure *handle names. A failure leaves either nothing, or a filled
// table whose ReleaseAdapter gives back what there is.
VEK_STATUS _VekK30xInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                     VEK_ADAPTER_HANDLE* handle, uint32_t init_flags);
// Of an adapter that was not opened for transmit and receive, it only ends a loopback and a changed
// link mode.
VEK_STATUS _VekK30xReleaseAdapter(VEK_ADAPTER_HANDLE handle);

// ---- Steps of the opening that a virtual function takes too

// The private area with the MAC index. After a failure there is none.
VEK_STATUS _VekK30xCreateInterface(VEK_ADAPTER_HANDLE handle);
// By the two queue counts. The caller's release frees what a failure leaves.
VEK_STATUS _VekK30xAllocateQueueRecords(VEK_ADAPTER_HANDLE handle);
// Clears the region, which need not be mapped.
void _VekK30xUnmapRegion(VEK_MAPPED_REGION* region, uint32_t length);
