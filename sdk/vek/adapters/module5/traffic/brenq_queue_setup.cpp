#include "module5/traffic/brenq_queue_setup.h"

#include <algorithm>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/link/brenq_link.h"
#include "module5/traffic/brenq_queue_ring.h"
#include "traffic/offload_defaults.h"

namespace {

constexpr uint32_t kLargestBuffer = 0x3000;

constexpr VEK_CAPABILITY_MASK kAcceptedWithoutEffect = 0x40 | 0x80;
constexpr VEK_CAPABILITY_MASK kCapabilities =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_RX_CHECKSUM | kAcceptedWithoutEffect | VEK_CAPABILITY_TSO |
    VEK_CAPABILITY_TIME_SYNC | VEK_CAPABILITY_SCTP_TX_CRC | VEK_CAPABILITY_SCTP_RX_CRC |
    VEK_CAPABILITY_FCOE | VEK_CAPABILITY_RSS | VEK_CAPABILITY_TIME_SYNC_ROLES;

constexpr VEK_SCALED_TIME kClockPeriod = {.Mantissa = 1600, .Exponent = 1};

bool OwnsQueues(uint32_t allocation) {
    return GetBits(allocation, BRENQ_PFLAN_QALLOC_VALID) != 0 &&
           GetBits(allocation, BRENQ_PFLAN_QALLOC_LAST) >=
               GetBits(allocation, BRENQ_PFLAN_QALLOC_FIRST);
}

// The firmware's word holds over the register's.
void CountQueues(VEK_BRENQ_ADAPTER_INTERFACE* brenq, uint32_t allocation) {
    VekDebugPrint(VEK_TRACE_INIT, "Read BRENQ_PFLAN_QALLOC 0x%x\n", allocation);
    brenq->FirstQueue = GetBits(allocation, BRENQ_PFLAN_QALLOC_FIRST);
    const brenq_hw_capabilities& function = brenq->Hw.function_capabilities;
    if (function.tx_queue_pairs != 0) {
        brenq->TxQueueCount = function.tx_queue_pairs;
        brenq->RxQueueCount = function.rx_queue_pairs;
    } else {
        brenq->TxQueueCount = GetBits(allocation, BRENQ_PFLAN_QALLOC_LAST) - brenq->FirstQueue + 1;
        brenq->RxQueueCount = brenq->TxQueueCount;
    }
    VekDebugPrint(VEK_TRACE_INIT, "Queue Counts: Tx = %d, Rx = %d\n", brenq->TxQueueCount,
                  brenq->RxQueueCount);
}

VEK_STATUS AllocateQueueRecords(VEK_BRENQ_ADAPTER_INTERFACE* brenq) {
    brenq->TxQueues = VekAllocate<brenq_queue_ring>(brenq->TxQueueCount);
    brenq->RxQueues = VekAllocate<brenq_queue_ring>(brenq->RxQueueCount);
    if (brenq->TxQueues != nullptr && brenq->RxQueues != nullptr) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_INIT, "ERROR: allocating memory for Tx/Rx control structures\n");
    return VEK_ALLOCATION_FAILED;
}

void SetUpFilterControl(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq->FilterSettings = {};
    brenq->FilterSettings.second_enable = true;
    brenq->FilterSettings.third_enable = true;
    const VEK_STATUS status = _VekBrenqRunFirmwareCommand(handle, VEK_CONFIGURATION_FAILED, [&] {
        return brenq_set_filter_control(&brenq->Hw, &brenq->FilterSettings);
    });
    if (status != VEK_SUCCESS) VekDebugPrint(VEK_TRACE_INIT, "ERROR: setting up filter control\n");
}

void SetUpLinkDefaults(VEK_ADAPTER_HANDLE handle) {
    (void)_VekBrenqSetDefaultLinkSettings(handle, &handle->LinkSettings);
    if ((handle->LinkSettings.AutoNegAdvertisedSpeedDuplex & VEK_SPEED_40G) != 0) {
        _VekBrenqInterface(handle)->Is40GbCapable = true;
    }
}

// The agent would send frames of its own, and take those meant for it.
void StopLldpAgent(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = _VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED, [&] {
        return brenq_aq_stop_lldp_agent(_VekBrenqHw(handle), false);
    });
    if (status != VEK_SUCCESS) VekDebugPrint(VEK_TRACE_INIT, "ERROR: disable LLDP agent failed\n");
}

VEK_STATUS PrepareTraffic(VEK_ADAPTER_HANDLE handle, uint32_t allocation) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    CountQueues(brenq, allocation);
    const VEK_STATUS status = AllocateQueueRecords(brenq);
    if (status != VEK_SUCCESS) return status;

    SetUpFilterControl(handle);
    (void)_VekBrenqInitializeCapabilities(handle);
    _VekBrenqInitializeOffloadDefaults(handle);
    SetUpLinkDefaults(handle);
    (void)VekPlayRegisterStep(handle, Update(BRENQ_PCI_SETUP, BRENQ_PCI_SETUP_OFF_FOR_TRAFFIC, 0));
    uint32_t interrupts = 0;
    (void)brenq_read_confirmed(&brenq->Hw, BRENQ_INTERRUPT_COUNTS, &interrupts);
    brenq->QueueMapBase = GetBits(interrupts, BRENQ_INTERRUPT_COUNTS_PF) - brenq->Hw.port;
    if (handle->MacType == VEK_MAC_BRENQ_INTEGRATED) StopLldpAgent(handle);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekBrenqInitializeQueueStructures(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqGetMaxFrameSize(handle);
    uint32_t allocation = 0;
    (void)brenq_read_confirmed(_VekBrenqHw(handle), BRENQ_PFLAN_QALLOC, &allocation);
    if (!OwnsQueues(allocation)) {
        handle->InitFlags &= ~VEK_INIT_TRANSMIT_RECEIVE;
        VekDebugPrint(VEK_TRACE_INIT,
                      "ERROR: Queues were not allocated for this PF, disable Tx/Rx init\n");
    }
    if ((handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0) {
        return PrepareTraffic(handle, allocation);
    }
    // The clock can be set without traffic, too; a correction without its period would stop it.
    _VekBrenqSetDefaultTimeSyncConfiguration(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqInitializeCapabilities(VEK_ADAPTER_HANDLE handle) {
    handle->Capabilities = kCapabilities;
    return VEK_SUCCESS;
}

void _VekBrenqInitializeOffloadDefaults(VEK_ADAPTER_HANDLE handle) {
    if (VekIsCapabilitySupported(handle, VEK_CAPABILITY_TSO)) {
        (void)_VekInitializeTsoConfiguration(handle);
    }
    if (VekIsCapabilitySupported(handle, VEK_CAPABILITY_TIME_SYNC)) {
        _VekBrenqSetDefaultTimeSyncConfiguration(handle);
    }
}

void _VekBrenqSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle) {
    VEK_TIME_SYNC_CONFIGURATION configuration{};
    configuration.ClockPeriod = kClockPeriod;
    (void)VekSetTimeSyncConfiguration(handle, &configuration);
}

uint32_t _VekBrenqGetBufferSize() {
    return std::min(kLargestBuffer, VekGetMaximumContiguousAllocationSize());
}

uint32_t _VekBrenqGetMaxFrameSize(VEK_ADAPTER_HANDLE handle) {
    const uint32_t limit = GetBits(brenq_read_register(_VekBrenqHw(handle), BRENQ_FRAME_LIMIT),
                                   BRENQ_FRAME_LIMIT_BYTES);
    uint32_t size = _VekBrenqGetBufferSize();
    if (limit != 0) size = std::min(size, limit);  // a lost read gives 0
    // A sending thread asks for it while a receiving one reads it.
    if (handle->MaxFrameSize != size) handle->MaxFrameSize = size;
    return size;
}
