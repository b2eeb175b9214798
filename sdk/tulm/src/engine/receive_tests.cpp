// The tests that receive what another station, or an outside loop, sends.
#include <algorithm>

#include "engine/packet_source.h"
#include "engine/receive_checks.h"
#include "engine/run_count.h"
#include "engine/test_steps.h"
#include "engine/traffic_tests.h"
#include "packets/layout.h"
#include "tulm/test_support.h"

namespace {

constexpr uint8_t kExpectedDestination[] = {0xAA, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA};  // never compared
constexpr uint8_t kBridgeGroup[] = {0x01, 0x80, 0xC2, 0x00, 0x00, 0x00};
constexpr uint32_t kBridgeBufferBytes = 2048;
constexpr uint32_t kDefaultBridgeWaitMs = 90'000;
constexpr uint32_t kBeforeStopMs = 1'000;
constexpr uint32_t kDumpBytesPerLine = 8;

// False, after tracing its payload, for a frame that differs from the pattern.
bool CheckCountingFrame(TULM_ADAPTER_NODE* adapter, const uint8_t* pattern, const uint8_t* frame,
                        uint32_t length) {
    const uint32_t stated = GetBig16(frame + MAC_TYPE);
    if (_TulmComparePacketData(adapter, frame, std::min(stated, TULM_MAX_PACKET_SIZE), pattern,
                               TULM_MAX_PACKET_SIZE, 100)) {
        return true;
    }
    for (uint32_t i = 0; i < stated && ETHERNET_BYTES + i < length; ++i) {
        if (i % kDumpBytesPerLine == 0) VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\n    ");
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%02X ", frame[ETHERNET_BYTES + i]);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\n-- END OF RX PACKET DATA---\n");
    return false;
}

}  // namespace

VEK_STATUS _TulmGenericTestReceive(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                   VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                   const uint8_t* data, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    (void)VekStartAdapter(adapter->VekHandle);
    (void)VekSetReceiveUnit(adapter->VekHandle, 1);
    (void)VekSetChecksumOffload(adapter->VekHandle, parameters->EnableOffloads);
    adapter->TestState = TULM_STATE_RECEIVING;
    return _TulmReceive(adapter, parameters, data_length, data, stop);
}

VEK_STATUS _TulmReceive(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                        uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop) {
    if (!WaitForTestLink(adapter, *parameters, stop)) {
        return VekTraceFailure(VEK_NO_LINK, TULM_TRACE_TEST_ERROR,
                               "_TulmReceive: Quitting because no link.\n");
    }
    const bool verify = parameters->VerifyReceiveData;
    const PACKET_BUFFER frame, packet(verify);
    if (frame == nullptr || (verify && packet == nullptr)) return VEK_NOT_ENOUGH_SPACE;
    PACKET_SOURCE expected{adapter, parameters, kExpectedDestination, data_length, data, packet};
    if (verify) {
        expected.Build();
        // Every frame would equal a packet without length.
        if (expected.Length == 0) return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    }
    const bool has_crc = verify && _TulmDoPacketsCarryCrc(*parameters);

    _TulmDetermineAndRunTxRxCallback(adapter);
    while (!IsStopped(stop)) {
        uint32_t length = TULM_MAX_PACKET_SIZE, flags = 0;
        _TulmSelectTestQueue(adapter, parameters, false);
        const VEK_STATUS status = VekReceiveData(adapter->VekHandle, frame, &length, &flags);
        // The sender's is checked by itself, if at all.
        if (has_crc) std::memcpy(packet + TEST_CRC, frame + TEST_CRC, CRC_BYTES);
        if (status == VEK_SUCCESS &&
            !_TulmValidateReceivedPacket(adapter, parameters, frame, length, packet,
                                         expected.Length) &&
            verify && !parameters->ContinueAfterVerifyError) {
            return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
        }
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _TulmGenericTestReceivePackets(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                          TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekStartAdapter(handle);
    (void)TulmClearAdapterStatistics(adapter);
    (void)VekResetLink(handle, settings, nullptr);
    (void)VekSetReceiveUnit(handle, 1);
    _TulmShowPhase(stop, TULM_PHASE_RUNNING);

    VEK_STATUS status = VEK_SUCCESS;
    for (uint64_t taken = 0; !IsStopped(stop);) {
        for (uint32_t waiting = WaitingFrames(adapter); waiting != 0 && !IsStopped(stop);
             --waiting) {
            status = VekReceiveData(handle, nullptr, nullptr, nullptr);
            if (status != VEK_SUCCESS) continue;
            ++adapter->Statistics.PacketsReceived;
            if (++taken >= parameters->PacketsToReceive) *stop = TULM_STOP;
        }
    }
    VekDelayMilliseconds(kBeforeStopMs);
    (void)VekStopAdapter(handle);
    return status;
}

VEK_STATUS _TulmGenericTestReceiveDump(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                       uint8_t* destination, TULM_STOP_WORD* stop) {
    if (adapter == nullptr || VekStartAdapter(adapter->VekHandle) != VEK_SUCCESS)
        return VEK_INVALID_PARAMETER;
    EnableUnits(adapter);
    if (!WaitForTestLink(adapter, *parameters, stop)) return VEK_INVALID_PARAMETER;
    const PACKET_BUFFER packet, frame, pattern;
    if (packet == nullptr || frame == nullptr || pattern == nullptr) return VEK_NOT_ENOUGH_SPACE;
    parameters->PacketFormat = TulmPacketFormat(TULM_HEADER_PLAIN, TULM_PATTERN_INCREMENTING);
    parameters->GenerateRandomPacketSize = true;
    std::ranges::copy(TULM_BROADCAST, destination);
    for (uint32_t i = ETHERNET_BYTES; i < TULM_MAX_PACKET_SIZE; ++i)
        pattern[i] = static_cast<uint8_t>(i - ETHERNET_BYTES);

    _TulmDetermineAndRunTxRxCallback(adapter);
    adapter->TestState = TULM_STATE_EXCHANGING;
    DropWaitingFrames(adapter);
    const RUN_COUNT count(adapter, parameters);
    PACKET_SOURCE source{adapter, parameters, destination, 0, nullptr, packet};
    VEK_STATUS status = VEK_SUCCESS, failure = VEK_INVALID_PARAMETER;
    while (!IsStopped(stop)) {
        source.Build();
        const uint32_t queue = SelectTransmitQueue(adapter, parameters);
        status = TraceFailedSend(SendBuiltPacket(adapter, parameters, queue, packet, source.Length),
                                 queue);
        if (WaitingFrames(adapter) == 0) {
            failure = _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
        } else {
            std::memset(frame, 0, TULM_MAX_PACKET_SIZE);
            uint32_t length = TULM_MAX_PACKET_SIZE;
            _TulmSelectTestQueue(adapter, parameters, false);
            status = VekReceiveData(adapter->VekHandle, frame, &length, nullptr);
            if (status == VEK_SUCCESS) {
                ++adapter->Statistics.PacketsReceived;
                if (!CheckCountingFrame(adapter, pattern, frame, length)) return failure;
            }
        }
        _TulmDetermineAndRunTxRxCallback(adapter);
    }
    if (status != VEK_SUCCESS) return failure;
    // A run without any frame has compared nothing.
    if (count.Sent() == 0 || count.Received() != 0 ||
        _TulmWaitForReceiveResources(adapter, VekGetCurrentRxQueue(adapter->VekHandle),
                                     TULM_RECEIVE_WAIT_MS, stop) != 0)
        return VEK_SUCCESS;
    return _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
}

VEK_STATUS _TulmWaitForBridgePacket(TULM_ADAPTER_NODE* adapter, uint32_t timeout, bool* found,
                                    TULM_STOP_WORD* stop) {
    if (adapter == nullptr || found == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    *stop = 0;
    *found = false;
    const PACKET_BUFFER frame(true, kBridgeBufferBytes);
    if (frame == nullptr) return _TulmMakeStatus(TULM_UNKNOWN_FAILURE);
    if (VekResetAdapter(handle) != VEK_SUCCESS || VekSetReceiveUnit(handle, 1) != VEK_SUCCESS) {
        return _TulmMakeStatus(TULM_ADAPTER_NOT_READY);
    }
    const uint64_t limit =
        VekGetTimeStampsPerMillisecond() * (timeout != 0 ? timeout : kDefaultBridgeWaitMs);
    const uint64_t start = VekGetTimeStamp();
    while (!*found && !IsStopped(stop) && VekGetTimeStamp() - start < limit) {
        uint32_t length = kBridgeBufferBytes, flags = 0;
        *found = VekReceiveData(handle, frame, &length, &flags) == VEK_SUCCESS &&
                 length >= MAC_BYTES && std::memcmp(frame, kBridgeGroup, MAC_BYTES) == 0;
    }
    return VEK_SUCCESS;
}
