#include "engine/engine.h"

#include <cstring>

#include "engine/receive_checks.h"
#include "engine/run_count.h"
#include "engine/test_steps.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t kDefaultLinkTimeoutMs = 20'000;
constexpr uint32_t kLinkPollIntervalMs = 100;
constexpr uint32_t kIgnoredLinkWaitMs = 5'000;
constexpr uint32_t kLinkSettleMs = 1'000;
constexpr uint32_t kReceivePollIntervalUs = 5;

constexpr VEK_MAC_TYPE kMacWithK1 = 0x36;
constexpr uint32_t kLengthStep = 128;
constexpr uint64_t kDescriptorLength = 0xFFFF;  // in the second word of a custom descriptor

TULM_SHARED<uint32_t> transmit_turn = 0;
TULM_SHARED<uint32_t> receive_turn = 0;

bool IsInternalLoopback(uint32_t mode) {
    return mode >= TULM_LOOPBACK_MAC && mode <= TULM_LOOPBACK_PCS && mode != TULM_LOOPBACK_EXTERNAL;
}

bool PollForLink(TULM_ADAPTER_NODE* adapter, const TULM_STOP_WORD* stop, uint32_t timeout) {
    const uint64_t rate = VekGetTimeStampsPerMillisecond();
    const uint64_t start = VekGetTimeStamp();
    for (uint64_t elapsed = 0; elapsed < timeout && !IsStopped(stop);) {
        VekDelayMilliseconds(kLinkPollIntervalMs);
        _TulmDetermineAndRunTxRxCallback(adapter);
        if (_TulmCheckForValidLinkState(adapter)) return true;
        elapsed = rate != 0 ? (VekGetTimeStamp() - start) / rate : elapsed + kLinkPollIntervalMs;
    }
    return false;
}

void TraceStart(const char* step) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmStartAdapterForTest: %s\n", step);
}

void ResetOrStart(VEK_ADAPTER_HANDLE handle, const TULM_TXRX_PARAMETERS* parameters) {
    if (parameters == nullptr || !parameters->DontResetAdapter) {
        TraceStart("Resetting adapter");
        if (VekResetAdapter(handle) != VEK_SUCCESS) TraceStart("Can't reset adapter");
    } else if (!parameters->DontStartAdapter) {
        TraceStart("Starting adapter");
        if (VekStartAdapter(handle) != VEK_SUCCESS) TraceStart("Can't start adapter");
    } else {
        TraceStart("Skipping adapter reset and start");
    }
}

// The first silicon of two controllers sends only multiples of 128 bytes.
uint32_t SendableLength(const TULM_ADAPTER_NODE* adapter, uint32_t length) {
    const VEK_MAC_TYPE type = VekGetMacType(adapter->VekHandle);
    if ((type != TULM_MAC_K461 && type != TULM_MAC_K462) || adapter->PciDevice.RevisionId != 0)
        return length;
    return length < kLengthStep ? kLengthStep : length - length % kLengthStep;
}

// On 40 GbE these bits are commands, and the length is the packet's.
bool NamesLength(VEK_ADAPTER_HANDLE handle, uint64_t descriptor) {
    return (descriptor & kDescriptorLength) != 0 && VekGetMacType(handle) >> 16 != VEK_MODULE_BRENQ;
}

VEK_STATUS Transmit(const TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                    uint32_t queue, const uint8_t* packet, uint32_t length, uint32_t control) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const bool confirm = parameters->ConfirmEveryTransmit;
    uint64_t* descriptor = parameters->TransmitDescriptor;
    uint64_t* second = parameters->SecondDescriptor;
    if (parameters->UseCustomDescriptor && (second[0] | second[1]) != 0) {
        (void)VekTransmitDescriptorOnQueue(handle, queue, second);
    }
    if (!parameters->UseCustomDescriptor || descriptor[1] == 0) {
        return confirm ? VekTransmitDataOnQueueAndConfirm(handle, queue, packet, length,
                                                          TULM_CONFIRM_POLLS, &control)
                       : VekTransmitDataOnQueue(handle, queue, packet, length, &control);
    }
    if (NamesLength(handle, descriptor[1])) {
        length = SendableLength(adapter, descriptor[1] & kDescriptorLength);
        if (length > TULM_MAX_PACKET_SIZE) return VEK_INVALID_PARAMETER;
        descriptor[1] = (descriptor[1] & ~kDescriptorLength) | length;
    }
    return confirm ? VekTransmitDataAndDescriptorOnQueueAndConfirm(
                         handle, queue, packet, length, TULM_CONFIRM_POLLS, &control, descriptor)
                   : VekTransmitDataAndDescriptorOnQueue(handle, queue, packet, length, &control,
                                                         descriptor);
}

uint32_t TakeTurn(TULM_SHARED<uint32_t>& turn, uint32_t queues) {
    const uint32_t last = turn;
    const uint32_t next = last + 1 < queues ? last + 1 : 0;
    turn = next;
    return next;
}

void SelectNextEnabledReceiveQueue(VEK_ADAPTER_HANDLE handle) {
    const uint32_t queues = VekGetRxQueueCount(handle);
    for (uint32_t left = queues; left != 0; --left) {
        const uint32_t queue = TakeTurn(receive_turn, queues);
        if (VekIsQueueEnabled(handle, queue, 0) == 0) continue;
        (void)VekSetCurrentRxQueue(handle, queue);
        return;
    }
}

void TraceAddress(const char* label, const uint8_t* a) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s: %2.2x:%2.2x:%2.2x:%2.2x:%2.2x:%2.2x\n", label, a[0],
                  a[1], a[2], a[3], a[4], a[5]);
}

}  // namespace

VEK_STATUS _TulmAllocatePacketContext(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_SUCCESS;
    adapter->PacketContext = VekAllocate<TULM_PACKET_CONTEXT>();
    if (adapter->PacketContext == nullptr) return VEK_NOT_ENOUGH_SPACE;
    adapter->PacketContext->PacketSequence = 1;
    return VEK_SUCCESS;
}

void _TulmDetermineAndRunTxRxCallback(TULM_ADAPTER_NODE* adapter) {
    const uint64_t ticks_per_millisecond = VekGetTimeStampsPerMillisecond();
    if (ticks_per_millisecond == 0) {
        VekDebugPrint(
            TULM_TRACE_TEST_ERROR,
            "_TulmDetermineAndRunTxRxCallback: Vek returned 0 TimestampsPerMicrosecond\n");
        return;
    }
    TULM_TXRX_CALLBACK_RECORD& progress = adapter->Progress;
    if (progress.Interval == 0 || progress.Callback == nullptr) return;
    const uint64_t elapsed = (VekGetTimeStamp() - progress.LastCall) / ticks_per_millisecond;
    if (progress.LastCall != 0 && elapsed < progress.Interval) return;
    progress.Callback(progress.Context);
    progress.LastCall = VekGetTimeStamp();
}

bool _TulmCheckForValidLinkState(TULM_ADAPTER_NODE* adapter) {
    VEK_LINK_STATE& link = adapter->LinkState;
    // Some families answer "no link" in a loopback, and name the loopback all the same.
    VEK_LINK_STATE read{};
    const VEK_STATUS status = VekGetLinkState(adapter->VekHandle, &read);
    link = status == VEK_SUCCESS || status == VEK_NO_LINK ? read : VEK_LINK_STATE{};
    const bool valid = link.LinkEstablished == 1 || IsInternalLoopback(link.LoopbackMode);
    VekDebugPrint(
        VEK_TRACE_LOOPBACK,
        "_TulmCheckForValidLinkState - link: %s, speed: 0x%x, loopback: 0x%x, returning %s\n",
        TruthText(link.LinkEstablished == 1), link.LinkSpeedDuplex, link.LoopbackMode,
        TruthText(valid));
    return valid;
}

bool _TulmWaitForValidLink(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop, uint32_t timeout,
                           bool ignore_link) {
    if (adapter->Functions.WaitForLink != nullptr) {
        return adapter->Functions.WaitForLink(adapter, stop, timeout, ignore_link);
    }
    if (ignore_link) {
        VekDelayMilliseconds(kIgnoredLinkWaitMs);
    } else if (!PollForLink(adapter, stop, timeout != 0 ? timeout : kDefaultLinkTimeoutMs)) {
        return false;
    }
    VekDelayMilliseconds(kLinkSettleMs);
    return true;
}

void _TulmShowPhase(TULM_STOP_WORD* stop, int32_t phase) {
    int32_t seen = *stop;
    while (seen != TULM_STOP && !__atomic_compare_exchange_n(&stop->Value, &seen, phase, false,
                                                             __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE)) {
    }
}

bool _TulmWaitForLinkInPhases(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    _TulmShowPhase(stop, TULM_PHASE_WAITING_FOR_LINK);
    if (!_TulmWaitForValidLink(adapter, stop, 0, false)) {
        *stop = TULM_STOP;
        return false;
    }
    _TulmShowPhase(stop, TULM_PHASE_RUNNING);
    return true;
}

VEK_STATUS _TulmStartAdapterForTest(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, bool enable_units) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (parameters != nullptr && HasRandomData(*parameters)) TulmShuffleRandomTable(adapter, false);
    ResetOrStart(handle, parameters);
    TraceStart(settings != nullptr ? "Resetting link" : "Skipping link reset");
    ApplyLinkSettings(adapter, settings);
    const VEK_STATUS offloads = parameters != nullptr
                                    ? VekSetChecksumOffload(handle, parameters->EnableOffloads)
                                    : VEK_SUCCESS;
    adapter->LinkState = {};
    (void)VekGetLinkState(handle, &adapter->LinkState);
    if (enable_units) EnableUnits(adapter);
    if (VekGetMacType(handle) == kMacWithK1 && parameters != nullptr && parameters->DisableK1)
        (void)VekSetK1(handle, 0);
    return offloads == VEK_SUCCESS ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

VEK_STATUS _TulmGetTestLinkSettings(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings) {
    if (adapter == nullptr || settings == nullptr) return VEK_INVALID_PARAMETER;
    *settings = {};
    const VEK_STATUS status = CallSlot(adapter, &SLOTS::GetDefaultLinkSettings, settings);
    if (settings->AutoNegAdvertisedFlowControl == 0) KeepFlowControl(adapter, settings);
    return status;
}

void _TulmSelectTestQueue(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                          bool transmit) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (!transmit) {
        if (parameters->RxQueueNumber == TULM_ALL_QUEUES)
            return SelectNextEnabledReceiveQueue(handle);
        (void)VekSetCurrentRxQueue(handle, parameters->RxQueueNumber);
    } else if (parameters->TxQueueNumber == TULM_ALL_QUEUES) {
        (void)VekSetCurrentTxQueue(handle, TakeTurn(transmit_turn, VekGetTxQueueCount(handle)));
    } else if (parameters->TxQueueNumber != VekGetCurrentTxQueue(handle)) {
        (void)VekSetCurrentTxQueue(handle, parameters->TxQueueNumber);
    }
}

VEK_STATUS _TulmSendOnePacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              uint32_t queue, const uint8_t* packet, uint32_t length,
                              const uint32_t* control) {
    const VEK_STATUS status =
        Transmit(adapter, parameters, queue, packet, SendableLength(adapter, length),
                 control != nullptr ? *control : TULM_SEND_END_OF_PACKET);
    if (status != VEK_SUCCESS) return status;
    (void)_TulmCountTransmittedPacket(adapter, parameters);
    if (adapter->ThreadQueues != nullptr) _TulmSelectTestQueue(adapter, parameters, true);
    PauseAfterPacket(*parameters);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmCountTransmittedPacket(TULM_ADAPTER_NODE* adapter,
                                       TULM_TXRX_PARAMETERS* parameters) {
    return _TulmCountTransmittedPackets(adapter, parameters, 1);
}

uint32_t _TulmWaitForReceiveResources(TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                      uint32_t milliseconds, TULM_STOP_WORD* stop) {
    for (uint64_t steps = uint64_t{milliseconds} * 1000 / kReceivePollIntervalUs; steps != 0;
         --steps) {
        uint32_t waiting = 0;
        (void)VekGetReceiveResourceCountOnQueue(adapter->VekHandle, queue, &waiting);
        if (waiting != 0) return waiting;
        if (queue == 0) _TulmDetermineAndRunTxRxCallback(adapter);
        VekDelayMicroseconds(kReceivePollIntervalUs);
    }
    return 0;
}

VEK_STATUS _TulmPollForAndReceivePacket(TULM_ADAPTER_NODE* adapter,
                                        const TULM_TXRX_PARAMETERS* parameters, uint32_t queue,
                                        uint8_t* buffer, uint32_t* length, TULM_STOP_WORD* stop,
                                        uint32_t* receive_status) {
    if (_TulmWaitForReceiveResources(adapter, queue, TULM_RECEIVE_WAIT_MS, stop) == 0) {
        VekDebugPrint(
            TULM_TRACE_TEST_ERROR,
            "_TulmPollForAndReceivePacket on Queue %X: RxResources = 0, receive timed out\n",
            queue);
        return _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    }
    const uint32_t room = *length;
    TULM_THREAD_QUEUE_ENTRY* row = _TulmGetQueueRow(adapter, queue);
    VEK_STATUS result = TULM_PACKET_NOT_RECEIVED;
    do {
        uint32_t waiting = 0, flags = 0;
        (void)VekGetReceiveResourceCountOnQueue(adapter->VekHandle, queue, &waiting);
        if (waiting == 0) break;
        std::memset(buffer, 0, room);
        *length = room;
        const VEK_STATUS status =
            VekReceiveDataOnQueue(adapter->VekHandle, queue, buffer, length, &flags);
        if (receive_status != nullptr) *receive_status = flags;
        if (status != VEK_SUCCESS) return _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);

        if (_TulmIsPacketForAdapter(adapter, buffer, parameters, queue)) {
            ++(row != nullptr ? row->PacketsReceived : adapter->Statistics.PacketsReceived);
            return VEK_SUCCESS;
        }
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Packet is not destined for me or header is corrupted.  Queue = %X\n", queue);
        TraceAddress("Dest", buffer);
        if (row != nullptr) TraceAddress("Expected", row->MacAddress);
        result = TULM_PACKET_VALIDATION_FAILED;
    } while (!IsStopped(stop));
    return _TulmMakeStatus(result);
}
