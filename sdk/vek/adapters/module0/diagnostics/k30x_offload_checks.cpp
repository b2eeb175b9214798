#include "module0/diagnostics/k30x_offload_checks.h"

#include <algorithm>
#include <iterator>

#include "engine/receive_checks.h"
#include "engine/test_steps.h"
#include "generic/quvix.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "vek/device.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kDescriptorDwords = 8;

// In dword 3 of a legacy receive descriptor.
constexpr BIT_FIELD RX_IP_WRONG = Bits(14, 14);
constexpr BIT_FIELD RX_IP_CHECKED = Bits(6, 6);
// In dwords 0, 2 and 2 of an advanced one.
constexpr BIT_FIELD RX_SCTP = Bits(10, 10);
constexpr BIT_FIELD RX_TRANSPORT_WRONG = Bits(29, 29);
constexpr BIT_FIELD RX_TRANSPORT_CHECKED = Bits(5, 5);

constexpr uint32_t kSctpCrcAt = 14 + 20 + 8;  // in an untagged IPv4 frame

enum PROTOCOL : uint8_t { TCP, UDP, SCTP, IN_TURN };
constexpr uint8_t ANY_PROTOCOL = 0x10;
constexpr uint8_t ANY_DESTINATION_PORT = 0x08;

// By priority, from 1.
constexpr struct {
    uint8_t Mask;
    PROTOCOL Protocol;
} kFilterKinds[] = {
    {ANY_PROTOCOL, TCP},
    {ANY_DESTINATION_PORT, UDP},
    {ANY_DESTINATION_PORT, SCTP},
    {ANY_PROTOCOL, IN_TURN},
    {ANY_PROTOCOL, IN_TURN},
    {ANY_PROTOCOL, UDP},
    {0, IN_TURN},
};

VEK_STATUS Reject(const char* why) {
    return VekTraceFailure(_TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED), TULM_TRACE_TEST_ERROR,
                           "%s\n", why);
}

VEK_STATUS Accept(const char* why) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", why);
    return VEK_SUCCESS;
}

VEK_STATUS CheckInsertedCrc(const uint8_t* frame, uint32_t expected, bool reported_wrong) {
    uint32_t crc = 0;
    for (uint32_t i = 0; i < sizeof crc; i++) crc = crc << 8 | frame[kSctpCrcAt + i];
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nPacketChecksum in Rx'd buffer = %08X\n", crc);
    if (!reported_wrong && crc == expected) return Accept("SCTP Tx CRC offload passed.");
    return VekTraceFailure(Reject("SCTP CRC offload failed."), TULM_TRACE_TEST_ERROR,
                           "Checksum = %08X.  Expected checksum = %08X.\n", crc, expected);
}

}  // namespace

VEK_STATUS _TulmK30xCheckReceiveChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                                TULM_TXRX_PARAMETERS* parameters,
                                                TULM_STOP_WORD* stop, bool* good) {
    const PACKET_BUFFER frame;
    if (frame == nullptr) return VEK_NOT_ENOUGH_SPACE;
    const uint32_t queue = VekGetCurrentRxQueue(adapter->VekHandle);
    if (_TulmWaitForReceiveResources(adapter, queue, TULM_RECEIVE_WAIT_MS, stop) == 0) {
        return _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    }
    uint32_t descriptor[kDescriptorDwords] = {};
    do {
        uint32_t length = TULM_MAX_PACKET_SIZE;
        if (VekReceiveDataAndDescriptorOnQueue(adapter->VekHandle, queue, frame, &length, nullptr,
                                               descriptor) != VEK_SUCCESS) {
            return _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
        }
    } while (!_TulmIsPacketForAdapter(adapter, frame, parameters, queue));
    if (!GetBits(descriptor[3], RX_IP_CHECKED)) {
        return Reject("IPv4 checksum test failed to set IPCS in RX descriptor.");
    }
    *good = !GetBits(descriptor[3], RX_IP_WRONG);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK30xCheckSctpCrcOffload(TULM_ADAPTER_NODE* adapter, const uint32_t* descriptor,
                                        uint32_t expected_crc, const uint8_t* frame, bool damaged) {
    if (K30xIndexOf(adapter) < K30X_K330) return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    if (!GetBits(descriptor[0], RX_SCTP)) return Reject("SCTP packet is not recognized.");
    const bool reported_wrong = GetBits(descriptor[2], RX_TRANSPORT_WRONG);
    if (VekGetEnabledOffloads(adapter->VekHandle) == VEK_CAPABILITY_SCTP_TX_CRC) {
        return CheckInsertedCrc(frame, expected_crc, reported_wrong);
    }
    if (!GetBits(descriptor[2], RX_TRANSPORT_CHECKED)) {
        return Reject("TestPass 0: SCTP Rx Checksum wasn't enabled.");
    }
    if (damaged) {
        return reported_wrong ? Accept("TestPass1: SCTP CRC error bit set passed.")
                              : Reject("TestPass1: SCTP CRC error bit set failed.");
    }
    return reported_wrong ? Reject("TestPass 0: SCTP CRC error bit not set failed.")
                          : Accept("TestPass 0: SCTP CRC error bit not set passed.");
}

// QueuePerProtocol stays 0: a packet that no filter names arrives on queue 0.
VEK_STATUS _TulmK30xSetupFiveTupleFilters(TULM_ADAPTER_NODE* adapter,
                                          VEK_FIVE_TUPLE_CONFIGURATION* configuration) {
    const uint32_t count = VekGetFilterCapability(adapter->VekHandle, VEK_FILTER_FIVE_TUPLE);
    const uint32_t queues = std::max(VekGetRxQueueCount(adapter->VekHandle), 1u);
    configuration->ProtocolMask = 1 << TCP | 1 << UDP | 1 << SCTP;
    for (uint32_t i = 0; i < count; i++) {
        VEK_FIVE_TUPLE_FILTER& filter = configuration->Filters[i];
        filter.Priority = i % std::size(kFilterKinds) + 1;
        const auto& kind = kFilterKinds[filter.Priority - 1];
        filter.Mask = kind.Mask;
        filter.SourceAddress = i + 1;
        filter.DestinationAddress = i + 257;
        filter.DestinationPort = i + 1;
        filter.Protocol = kind.Protocol == IN_TURN ? i % 3 : uint32_t{kind.Protocol};
        filter.Queue = i % queues;
        filter.QueueEnabled = 1;
    }
    configuration->ClearFirst = 1;
    return VekSetFiveTupleFilterConfiguration(adapter->VekHandle, configuration, 1);
}

VEK_STATUS _TulmK30xSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses,
                                      uint32_t* pools, uint32_t* queues_per_pool, uint8_t* spread,
                                      bool enable) {
    const VEK_STATUS status =
        _TulmGenericSetupQuvixForTest(adapter, addresses, pools, queues_per_pool, spread, enable);
    if (enable && status == VEK_SUCCESS) return status;
    // Else the port would take frames for other stations until the next reset.
    constexpr uint8_t kNoAddress[6] = {};
    const uint32_t count = VekGetReceiveAddressCount(adapter->VekHandle);
    for (uint32_t entry = 1; entry < count; ++entry)
        (void)VekWriteReceiveAddressEntry(adapter->VekHandle, kNoAddress, entry);
    return status;
}
