// Small pieces that the packet tests share.
#pragma once
#include <cstdint>

#include "engine/engine.h"
#include "entry/test_frame.h"

constexpr uint8_t TULM_BROADCAST[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
constexpr uint32_t TULM_CONFIRM_POLLS = 500;
constexpr uint32_t TULM_RECEIVE_WAIT_MS = 200;
constexpr uint32_t TULM_DEFAULT_PACING_US = 2;

// MAC types of the 1 GbE family.
constexpr VEK_MAC_TYPE TULM_MAC_K461 = 0x44, TULM_MAC_K462 = 0x45;

// Zeroed memory for the length of a scope. It stands where a pointer is asked, and is null when
// there was no memory or it was not `wanted`.
struct PACKET_BUFFER {
    explicit PACKET_BUFFER(bool wanted = true, uint32_t size = TULM_MAX_PACKET_SIZE)
        : Bytes(wanted ? VekAllocate<uint8_t>(size) : nullptr) {}
    ~PACKET_BUFFER() { VekFreeMemory(Bytes); }
    PACKET_BUFFER(const PACKET_BUFFER&) = delete;
    operator uint8_t*() const { return Bytes; }

    uint8_t* const Bytes;
};

inline const char* TruthText(bool value) { return value ? "TRUE" : "FALSE"; }

// Traces print the low half of a count.
inline uint32_t Low32(uint64_t count) { return static_cast<uint32_t>(count); }

inline bool HasReachedLimit(uint64_t count, uint64_t limit) {
    return limit != TULM_NO_LIMIT && count >= limit;
}

// For the tests to which 0, too, means no limit.
inline bool IsTarget(uint64_t packets) { return packets != 0 && packets != TULM_NO_LIMIT; }

// What makes a test build every packet anew; each test has its own choice of these.
inline bool HasRandomData(const TULM_TXRX_PARAMETERS& parameters) {
    return parameters.GenerateRandomPacketData || parameters.GenerateRandomPayloadData;
}
inline bool HasRandomDataOrSize(const TULM_TXRX_PARAMETERS& parameters) {
    return HasRandomData(parameters) || parameters.GenerateRandomPacketSize;
}
inline bool HasAnythingRandom(const TULM_TXRX_PARAMETERS& parameters) {
    return HasRandomDataOrSize(parameters) || parameters.GenerateRandomPayloadSize;
}

// Trying such a transmit again gives the same answer.
inline bool CanNeverTransmit(VEK_STATUS status) {
    return status == VEK_INVALID_PARAMETER || status == VEK_INVALID_HANDLE ||
           status == VEK_NOT_IMPLEMENTED || status == VEK_PACKET_TOO_LARGE;
}

// A packet that could not be built, and so has no length, is a transmit that can never work.
inline VEK_STATUS SendBuiltPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  uint32_t queue, const uint8_t* packet, uint32_t length) {
    if (length == 0) return VEK_INVALID_PARAMETER;
    return _TulmSendOnePacket(adapter, parameters, queue, packet, length, nullptr);
}

// These two return `status`.
inline VEK_STATUS TraceFailedSend(VEK_STATUS status) {
    if (status == VEK_SUCCESS) return status;
    return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                           "VekTransmitDataAndConfirm failed code %08x, %s\n", status,
                           VekDescribeStatus(status));
}
inline VEK_STATUS TraceFailedSend(VEK_STATUS status, uint32_t queue) {
    if (status == VEK_SUCCESS) return status;
    return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                           "VekTransmitDataAndConfirm on queue %d failed code %08x, %s\n", queue,
                           status, VekDescribeStatus(status));
}

inline void PauseAfterPacket(const TULM_TXRX_PARAMETERS& parameters,
                             uint32_t default_us = TULM_DEFAULT_PACING_US) {
    if (parameters.TxPacketPacingDisabled) return;
    const uint32_t given = parameters.PacketPacingMicrosecondValue;
    VekDelayMicroseconds(given != 0 ? given : default_us);
}

// Returns the queue that is current afterwards.
inline uint32_t SelectTransmitQueue(TULM_ADAPTER_NODE* adapter,
                                    const TULM_TXRX_PARAMETERS* parameters) {
    _TulmSelectTestQueue(adapter, parameters, true);
    return VekGetCurrentTxQueue(adapter->VekHandle);
}

// On the current receive queue.
inline uint32_t WaitingFrames(const TULM_ADAPTER_NODE* adapter) {
    uint32_t count = 0;
    (void)VekGetReceiveResourceCount(adapter->VekHandle, &count);
    return count;
}

// What an earlier run has left in the ring is no answer to the next one.
inline void DropWaitingFrames(const TULM_ADAPTER_NODE* adapter) {
    for (uint32_t waiting = WaitingFrames(adapter); waiting != 0; --waiting)
        (void)VekReceiveData(adapter->VekHandle, nullptr, nullptr, nullptr);
}

inline void EnableUnits(const TULM_ADAPTER_NODE* adapter) {
    (void)VekSetTransmitUnit(adapter->VekHandle, 1);
    (void)VekSetReceiveUnit(adapter->VekHandle, 1);
}

inline bool WaitForTestLink(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS& parameters,
                            TULM_STOP_WORD* stop) {
    return _TulmWaitForValidLink(adapter, stop, 0, parameters.IgnoreLinkStatus);
}

// Some tests show their phase in the stop word.
constexpr int32_t TULM_PHASE_WAITING_FOR_LINK = 3, TULM_PHASE_RUNNING = 4;

// A stop stays: resets and link take seconds, and one that came meanwhile must not be lost. So the
// entry points of these tests clear the 1 that the run before has left.
void _TulmShowPhase(TULM_STOP_WORD* stop, int32_t phase);

// Leaves TULM_PHASE_RUNNING in *stop, or TULM_STOP: without link, and when the caller stopped.
bool _TulmWaitForLinkInPhases(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop);
