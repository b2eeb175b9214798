#include "module3/virtual/lorvex_virtual_operations.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_life_cycle.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "module3/traffic/lorvex_ring_resources.h"
#include "module3/virtual/lorvex_virtual_devices.h"
#include "module3/virtual/lorvex_virtual_rings.h"
#include "registers/repeated_write.h"
#include "traffic/shared_word.h"
#include "vek/link.h"

namespace {

// The function's own registers.
constexpr uint32_t VF_LINKS = 0x10;
constexpr uint32_t VF_LINKS_10G = 1u << 29;
constexpr uint32_t VF_RESET_CONTROL = 0x300;
constexpr uint32_t VF_MAILBOX_RESET_SIGNS = 1u << 7 | 1u << 6;  // done, running

// The port's.
constexpr uint32_t kPoolEnables[] = {0x51E0, 0x51E4, 0x8110, 0x8114};  // receive, transmit
constexpr uint32_t TX_DMA_CONTROL = 0x4A80;
constexpr uint32_t TX_DMA_ENABLE = 1u << 0;
constexpr uint32_t RX_DMA_READY = 1u << 16;
constexpr uint32_t RX_DMA_START = 1u << 12;
constexpr uint32_t LINKS_WATCHED = 1u << 7;

constexpr uint32_t MESSAGE_RESET = 1;
constexpr uint32_t MESSAGE_ACCEPTED = 1u << 31;

// Indexes of VEK_LORVEX_STATISTICS.
constexpr uint32_t kMulticastsReceived = 60;
constexpr uint32_t kAllPacketsReceived = 80;
constexpr uint32_t kAllPacketsSent = 81;

// The registers that count, and their places in VirtualCounterStarts. All but the last have one in
// the adapter's CounterWraps, too.
enum COUNTER {
    PACKETS_SENT,
    PACKETS_RECEIVED,
    BYTES_RECEIVED,
    BYTES_SENT,
    MULTICASTS_RECEIVED,
};
constexpr uint32_t kCounterRegisters[] = {0x201C, 0x101C, 0x1020, 0x2020, 0x1034};

constexpr BIT_FIELD kUseFlags = Bits(31, 24);
constexpr uint32_t kMediaType = 5;
constexpr uint32_t kPhyType = 3;
constexpr VEK_CAPABILITY_MASK kCapabilities = 0x2055;

constexpr uint32_t kResetPolls = 201;
constexpr uint32_t kResetPollUs = 5;
constexpr uint32_t kMailboxPolls = 2000;
constexpr uint32_t kResetAnswerMs = 10;
constexpr uint32_t kAfterResetMs = 5;
constexpr uint32_t kStopMs = 500;
constexpr uint32_t kAcknowledgePolls = 1000;
constexpr uint32_t kAcknowledgePollUs = 5'000;
constexpr uint32_t kMessagePolls = 5001;
constexpr uint32_t kMessagePollUs = 1'000;

bool link_bit_was_set = true;

VEK_ADAPTER_HANDLE PortOf(VEK_ADAPTER_HANDLE handle) { return handle->VirtualFunction.Parent; }

uint32_t ControlOf(uint32_t queue, bool transmit) {
    return (transmit ? LORVEX_VF_TX_QUEUE(queue) : LORVEX_RX_QUEUE(queue)) + LORVEX_QUEUE_CONTROL;
}

void EnableAllPools(VEK_ADAPTER_HANDLE handle) {
    for (const uint32_t offset : kPoolEnables) {
        (void)VekWriteMacRegister32(PortOf(handle), offset, UINT32_MAX);
    }
}

VEK_STATUS BuildRings(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = _VekLorvexAllocateTransmitResources(handle, LORVEX_DEFAULT_COUNT, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START,
                               "_VekLorvexVirtStartAdapter failed to allocate TX resources\n");
    }
    status = _VekLorvexAllocateReceiveResources(handle, LORVEX_DEFAULT_COUNT, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START,
                               "_VekLorvexVirtStartAdapter failed to allocate RX resources\n");
    }
    return VekTraceFailure(_VekLorvexVirtSetupRings(handle), VEK_TRACE_START,
                           "_VekLorvexVirtStartAdapter setup TX and RX resources\n");
}

void EnableReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    // Unless they name this ring, the queue's registers may name one that has been freed.
    const lorvex_queue_ring* ring = _VekLorvexProgrammedRxRing(handle, queue);
    if (ring == nullptr) return;
    if (!_VekLorvexControllerHasRing(handle, ring, LORVEX_RX_QUEUE(queue))) {
        _VekLorvexVirtProgramReceiveRing(handle, queue);
    }
    (void)_VekLorvexVirtEnableQueue(handle, ControlOf(queue, false));
    // The last descriptor of a new ring. In a used one that may be the head: an empty ring.
    const lorvex_receive_state& state = ring->receive;
    (void)VekWriteMacRegister32(handle, state.tail_register,
                                _VekLorvexPreviousIndex(state.next_to_clean, state.count));
}

void SetUnlessSeen(VEK_ADAPTER_HANDLE port, uint32_t offset, uint32_t seen, uint32_t set) {
    const uint32_t value = _VekReadMacRegister32Value(port, offset);
    if (!(value & seen)) (void)VekWriteMacRegister32(port, offset, value | set);
}

void TraceForcedType(uint32_t type, const char* function = __builtin_FUNCTION()) {
    if (type == LORVEX_DESCRIPTORS_ADVANCED) return;
    VekDebugPrint(VEK_TRACE_START, "%s forcing advanced descriptor type. %d was requested.\n",
                  function, type);
}

uint32_t CountSinceReset(VEK_ADAPTER_HANDLE handle, COUNTER counter) {
    return _VekReadMacRegister32Value(handle, kCounterRegisters[counter]) -
           _VekLorvexInterface(handle)->VirtualCounterStarts[counter];
}

void Refresh(VEK_ADAPTER_HANDLE handle, uint32_t total, COUNTER counter) {
    _VekLorvexVirtExtendCounter(&_VekLorvexInterface(handle)->Statistics.Counters[total],
                                CountSinceReset(handle, counter),
                                &handle->VirtualFunction.CounterWraps[counter]);
}

// They run on through the function's own reset, but a reset of the port clears them.
void StartCounting(VEK_ADAPTER_HANDLE handle) {
    VEK_LORVEX_ADAPTER_INTERFACE* lorvex = _VekLorvexInterface(handle);
    lorvex->Statistics = {};
    std::ranges::fill(handle->VirtualFunction.CounterWraps, 0);
    for (size_t i = 0; i < std::size(kCounterRegisters); ++i)
        lorvex->VirtualCounterStarts[i] = _VekReadMacRegister32Value(handle, kCounterRegisters[i]);
}

}  // namespace

// ---- Life cycle

VEK_STATUS _VekLorvexVirtStartAdapter(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "%s: Begin ", __func__);
    if (handle->Stopped == 0) {
        VekDebugPrint(VEK_TRACE_START, "Adapter is already started, exiting %s\n", __func__);
        return VEK_SUCCESS;
    }
    (void)VekStopAdapter(handle);
    const bool initialized =
        GetBits(handle->InitFlags & ~VEK_INIT_TRANSMIT_RECEIVE, kUseFlags) != 0 &&
        _VekLorvexVirtInitHardware(handle);
    EnableAllPools(handle);

    if ((handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0) {
        const VEK_STATUS status = BuildRings(handle);
        if (status != VEK_SUCCESS) return status;
        if (initialized) {
            VekDebugPrint(VEK_TRACE_START,
                          "Setting up tx/rx defaults by writing to several tx and rx registers\n");
            (void)_VekLorvexVirtSetReceiveDefaults(handle, 0);
        }
    }
    handle->Stopped = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtStopAdapter(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "%s: Begin ", __func__);
    VekDebugPrint(VEK_TRACE_START,
                  "Stopping the transmit unit, receive unit, and masking off interrupts\n");
    (void)VekSetTransmitUnit(handle, 0);
    (void)VekSetReceiveUnit(handle, 0);
    (void)VekSetInterrupts(handle, 0);
    handle->Stopped = 1;
    VekDelayMilliseconds(kStopMs);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtResetAdapter(VEK_ADAPTER_HANDLE handle) {
    (void)VekStopAdapter(handle);
    handle->HardwareInitialized = 0;
    return VekStartAdapter(handle);
}

VEK_STATUS _VekLorvexVirtSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return VEK_SUCCESS;
}

bool _VekLorvexVirtInitHardware(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_START);
    if (handle->HardwareInitialized != 0) {
        VekDebugPrint(VEK_TRACE_START,
                      "Initialization skipped because NIC is already initialized.\n");
        return true;
    }
    lorvex_hw* hw = _VekLorvexHw(handle);
    VekDebugPrint(VEK_TRACE_START, "Reading MAC Address from shared code\n");
    // The hardware code's start makes the permanent address the current one.
    (void)_VekLorvexVirtReadAdapterMacAddress(handle, hw->mac.perm_addr);
    (void)_VekLorvexVirtResetHardware(handle);
    VekDelayMilliseconds(kAfterResetMs);
    (void)_VekLorvexResetTransmitRings(handle);

    uint32_t depth = 0;
    (void)VekPushDebugPrintMaskIfEnabled(VEK_TRACE_START, VEK_TRACE_HARDWARE_CODE, &depth, 1);
    (void)lorvex_init_hw(hw);
    VekPopDebugPrintMaskIfEnabled(VEK_TRACE_START, depth);
    StartCounting(handle);
    handle->HardwareInitialized = 1;
    return true;
}

VEK_STATUS _VekLorvexVirtResetHardware(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    (void)lorvex_stop_adapter(hw);
    (void)_VekChangeMacRegister32(handle, VF_RESET_CONTROL, 0, LORVEX_CTRL_RESET);
    (void)_VekReadMacRegister32Value(handle, LORVEX_STATUS);
    VekDelayMicroseconds(1);
    if (!VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kResetPolls, kResetPollUs,
                 [&] { return _VekLorvexVirtCheckForReset(handle) != VEK_SUCCESS; })) {
        return VEK_SUCCESS;
    }

    hw->mbx.poll_count = kMailboxPolls;
    uint32_t message[4] = {MESSAGE_RESET};
    (void)lorvex_write_posted_mbx(hw, message, 1, 0);
    VekDelayMilliseconds(kResetAnswerMs);
    (void)lorvex_read_posted_mbx(hw, message, std::size(message), 0);
    if (message[0] != (MESSAGE_RESET | MESSAGE_ACCEPTED)) return VEK_INVALID_MAC_REGISTER;
    std::memcpy(hw->mac.perm_addr, &message[1], sizeof hw->mac.perm_addr);
    hw->mac.mta_hash_mode = message[3];
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtCheckForReset(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (lorvex_test_mailbox_bits_vf(hw, VF_MAILBOX_RESET_SIGNS) != LORVEX_SUCCESS) {
        return VEK_INVALID_HANDLE;
    }
    ++hw->mbx.resets;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtSetupRings(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t queue = 0; lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue); ++queue) {
        ring->transmit.descriptor_type = LORVEX_DESCRIPTORS_ADVANCED;
    }
    for (uint32_t queue = 0; lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue); ++queue) {
        ring->receive.descriptor_type = LORVEX_DESCRIPTORS_ADVANCED;
    }
    return _VekLorvexSetupRings(handle);
}

// ---- Queues

VEK_STATUS _VekLorvexVirtSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable != 1) {
        for (uint32_t queue = 0; queue < VekGetTxQueueCount(handle); ++queue) {
            if (!_VekLorvexVirtIsQueueEnabled(handle, queue, 1)) continue;
            (void)_VekChangeMacRegister32(handle, ControlOf(queue, true), LORVEX_QUEUE_ENABLE, 0);
        }
        return VEK_SUCCESS;
    }
    if (_VekLorvexProgrammedTxRing(handle, 0) != nullptr) {
        (void)_VekLorvexPrepareTransmitQueue(handle, 0);
    }
    (void)_VekChangeMacRegister32(PortOf(handle), TX_DMA_CONTROL, 0, TX_DMA_ENABLE);
    if (!_VekLorvexVirtEnableQueue(handle, ControlOf(0, true))) {
        VekDebugPrint(VEK_TRACE_TRANSMIT, "Unable to Set Transmit Path\n");
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable != 1) {
        for (uint32_t queue = 0; queue < VekGetRxQueueCount(handle); ++queue) {
            (void)_VekChangeMacRegister32(handle, ControlOf(queue, false), LORVEX_QUEUE_ENABLE, 0);
        }
        return VEK_SUCCESS;
    }
    EnableAllPools(handle);
    EnableReceiveQueue(handle, _VekLorvexGetCurrentRxQueue(handle));
    SetUnlessSeen(PortOf(handle), LORVEX_RX_CONTROL, LORVEX_RX_CONTROL_ENABLE,
                  LORVEX_RX_CONTROL_ENABLE);
    SetUnlessSeen(PortOf(handle), LORVEX_RX_DMA_CONTROL, RX_DMA_READY, RX_DMA_START);
    return VEK_SUCCESS;
}

uint8_t _VekLorvexVirtIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit) {
    return (_VekReadMacRegister32Value(handle, ControlOf(queue, transmit == 1)) &
            LORVEX_QUEUE_ENABLE) != 0;
}

VEK_STATUS _VekLorvexVirtSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (_VekLorvexTxRing(handle, queue) == nullptr) return VEK_INVALID_PARAMETER;
    VekStoreShared(_VekLorvexInterface(handle)->CurrentTxQueue, queue);
    const VEK_STATUS status = _VekLorvexPrepareTransmitQueue(handle, queue);
    if (status != VEK_SUCCESS && status != VEK_ALLOCATED_LESS_THAN_REQUESTED) return status;
    if (!VekIsQueueEnabled(handle, queue, 1)) {
        (void)_VekChangeMacRegister32(handle, ControlOf(queue, true), 0, LORVEX_QUEUE_ENABLE);
    }
    return status;
}

VEK_STATUS _VekLorvexVirtSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (_VekLorvexRxRing(handle, queue) == nullptr) return VEK_INVALID_HANDLE;
    VekStoreShared(_VekLorvexInterface(handle)->CurrentRxQueue, queue);
    if (_VekLorvexProgrammedRxRing(handle, queue) != nullptr) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = VekLorvexAllocateReceiveResources(handle, 0, 0, queue);
    if (status == VEK_SUCCESS) _VekLorvexVirtProgramReceiveRing(handle, queue);
    return status;
}

VEK_STATUS _VekLorvexVirtSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    TraceForcedType(type);
    for (uint32_t queue = 0; lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue); ++queue) {
        if (ring->transmit.descriptor_type == LORVEX_DESCRIPTORS_ADVANCED) continue;
        ring->transmit.descriptor_type = LORVEX_DESCRIPTORS_ADVANCED;
        VekDebugPrint(VEK_TRACE_START, "Setting TX descriptor type %d\n",
                      LORVEX_DESCRIPTORS_ADVANCED);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    TraceForcedType(type);
    for (uint32_t queue = 0; lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue); ++queue) {
        if (ring->receive.descriptor_type == LORVEX_DESCRIPTORS_ADVANCED) continue;
        ring->receive.descriptor_type = LORVEX_DESCRIPTORS_ADVANCED;
        if (ring->ring != nullptr) (void)_VekLorvexVirtSetReceiveDefaults(handle, queue);
    }
    return VEK_SUCCESS;
}

// ---- The link

void _VekLorvexVirtGetLinkStatus(VEK_ADAPTER_HANDLE handle, uint32_t* speed, uint8_t* up) {
    const uint32_t links = _VekReadMacRegister32Value(handle, VF_LINKS);
    *up = (links & LORVEX_LINKS_UP) != 0;
    *speed = (links & VF_LINKS_10G) != 0 ? VEK_SPEED_10G : VEK_SPEED_1G;
}

VEK_STATUS _VekLorvexVirtGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    _VekLorvexVirtGetLinkStatus(handle, &state->LinkSpeedDuplex, &state->LinkEstablished);
    state->MediaPresent = state->LinkEstablished;
    state->MediaType = kMediaType;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                                   VEK_LINK_STATE* state) {
    if (state != nullptr) (void)VekGetLinkState(PortOf(handle), state);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities) {
    return VekGetLinkCapabilities(PortOf(handle), capabilities);
}

uint8_t _VekLorvexVirtIsLinkUp(VEK_ADAPTER_HANDLE handle) {
    const bool is_set = (_VekReadMacRegister32Value(handle, LORVEX_LINKS) & LINKS_WATCHED) != 0;
    const bool changed = is_set != link_bit_was_set;
    link_bit_was_set = is_set;
    return changed;
}

uint32_t _VekLorvexVirtGetMediaType(VEK_ADAPTER_HANDLE handle) {
    return VekGetMediaType(PortOf(handle));
}

uint32_t _VekLorvexVirtGetPhyType(VEK_ADAPTER_HANDLE handle) { return kPhyType; }

// ---- Identity and statistics

VEK_STATUS _VekLorvexVirtReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (address == nullptr) return VEK_SUCCESS;
    uint64_t pools = 0;
    uint8_t valid = 0;
    (void)VekReadReceiveAddress(PortOf(handle), _VekLorvexVirtIndex(handle) + 1, address, &pools,
                                &valid);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtSetAdapterCapabilities(VEK_ADAPTER_HANDLE handle) {
    handle->Capabilities = kCapabilities;
    return VEK_SUCCESS;
}

void _VekLorvexVirtExtendCounter(uint64_t* counter, uint32_t value, uint32_t* wraps) {
    if (value < _VekLorvexLow(*counter)) ++*wraps;
    *counter = uint64_t{*wraps} << 32 | value;
}

VEK_STATUS _VekLorvexVirtGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                                uint8_t receive) {
    if (transmit == 1) Refresh(handle, kAllPacketsSent, PACKETS_SENT);
    if (receive == 1) Refresh(handle, kAllPacketsReceived, PACKETS_RECEIVED);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record,
                                              uint32_t size) {
    VEK_LORVEX_STATISTICS& statistics = _VekLorvexInterface(handle)->Statistics;
    uint64_t* counters = statistics.Counters;
    if (_VekLorvexCountsInSoftware(handle)) {
        counters[kAllPacketsSent] = counters[LORVEX_VF_PACKETS_SENT];
        counters[kAllPacketsReceived] = counters[LORVEX_VF_PACKETS_RECEIVED];
    } else {
        (void)_VekLorvexVirtGetAdapterStatisticsEx(handle, 1, 1);
        counters[LORVEX_VF_PACKETS_SENT] = counters[kAllPacketsSent];
        counters[LORVEX_VF_PACKETS_RECEIVED] = counters[kAllPacketsReceived];
        Refresh(handle, LORVEX_VF_ALL_BYTES_RECEIVED, BYTES_RECEIVED);
        counters[LORVEX_VF_BYTES_RECEIVED] = counters[LORVEX_VF_ALL_BYTES_RECEIVED];
        Refresh(handle, LORVEX_VF_BYTES_SENT, BYTES_SENT);
        counters[kMulticastsReceived] = CountSinceReset(handle, MULTICASTS_RECEIVED);
    }
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    if (size < sizeof statistics) return VEK_NOT_ENOUGH_SPACE;
    std::memcpy(record, &statistics, sizeof statistics);
    return VEK_SUCCESS;
}

// ---- The mailbox

VEK_STATUS _VekLorvexVirtWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (message == nullptr) return VEK_INVALID_PARAMETER;
    auto* record = static_cast<LORVEX_MESSAGE*>(message);
    const uint32_t* words = _VekLorvexWordsOf(record);
    lorvex_hw* hw = _VekLorvexHw(handle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "VF Sending Msg: Size = %d\t Data = %8.8x\n",
                  record->Length, record->Length != 0 ? words[0] : 0);
    const bool written = lorvex_write_mbx(hw, words, record->Length, 0) == LORVEX_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Waiting for ACK\n");
    const bool acknowledged =
        written && VekPoll(POLL_ORDER::READ_THEN_PAUSE, kAcknowledgePolls, kAcknowledgePollUs,
                           [&] { return lorvex_check_for_ack(hw, 0) == LORVEX_SUCCESS; });
    const VEK_STATUS status = acknowledged ? VEK_SUCCESS : VEK_TIMEOUT;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Status = %8.8x\n", status);
    return status;
}

VEK_STATUS _VekLorvexVirtReadMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (message == nullptr) return VEK_INVALID_PARAMETER;
    auto* record = static_cast<LORVEX_MESSAGE*>(message);
    lorvex_hw* hw = _VekLorvexHw(handle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "VF Receiving Message\n");
    if (!VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kMessagePolls, kMessagePollUs,
                 [&] { return lorvex_check_for_msg(hw, 0) == LORVEX_SUCCESS; })) {
        return VEK_TIMEOUT;
    }
    const lorvex_status status = lorvex_read_mbx(hw, _VekLorvexWordsOf(record), record->Length, 0);
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : VEK_TIMEOUT;
}
