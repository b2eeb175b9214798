#include "generic/sctp_crc.h"

#include "engine/receive_checks.h"
#include "generic/loopback_steps.h"
#include "packets/checksums.h"
#include "packets/hex_text.h"
#include "packets/tags.h"
#include "packets/test_packet.h"

namespace {

constexpr uint32_t kPacketsPerPass = 100;
constexpr uint32_t kLongestDescriptorWords = 8;

struct SCTP_TEST {
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    TULM_STOP_WORD* Stop;
    bool OfTransmit;
    const PACKET_BUFFER Packet{};
    RECEIVED_FRAME Received{};
    uint32_t Descriptor[kLongestDescriptorWords] = {};
};

// The tag header in place of the link header, or 0.
VEK_CAPABILITY_MASK TagOf(const TULM_TXRX_PARAMETERS* parameters) {
    if ((parameters->EnableOffloads & VEK_CAPABILITY_CTSL2) != 0) return VEK_CAPABILITY_CTSL2;
    return parameters->EnableOffloads & VEK_CAPABILITY_SIA;
}

// Skips the frames that are for others.
bool ReceiveOwnPacket(SCTP_TEST& test) {
    RECEIVED_FRAME& received = test.Received;
    const uint32_t* words = test.Descriptor;
    test.Adapter->TestState = TULM_STATE_RECEIVING;
    received.Clear();
    const uint32_t waiting =
        _TulmWaitForReceiveResources(test.Adapter, 0, TULM_RECEIVE_WAIT_MS, test.Stop);
    if (waiting == 0) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, test.OfTransmit
                                                 ? "No Packet in SCTP CRC offload test\n"
                                                 : "No packet received \n");
    }
    for (uint32_t i = 0; i < waiting; ++i) {
        received.Length = TULM_MAX_PACKET_SIZE;
        const VEK_STATUS status =
            VekReceiveDataAndDescriptorOnQueue(test.Adapter->VekHandle, 0, received.Bytes,
                                               &received.Length, &received.Flags, test.Descriptor);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "%sRxDescriptor: LowPart = %08X, %08X, HighPart = %08X, %08X\n",
                      test.OfTransmit ? "\n" : "", words[1], words[0], words[3], words[2]);
        if (status != VEK_SUCCESS) {
            if (!test.OfTransmit) VekDebugPrint(TULM_TRACE_TEST_ERROR, "No packet received \n");
            return false;
        }
        if (!_TulmIsPacketForAdapter(test.Adapter, received.Bytes, test.Parameters, 0)) continue;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Received Packet: \n");
        _TulmDumpPacket(received.Bytes, received.Length);
        return true;
    }
    return false;
}

VEK_STATUS TestPacket(SCTP_TEST& test, bool damaged) {
    TULM_ADAPTER_NODE* adapter = test.Adapter;
    uint8_t* packet = test.Packet;
    if (test.OfTransmit) std::memset(packet, 0, TULM_MAX_PACKET_SIZE);
    const uint16_t length =
        _TulmBuildTestPacket(adapter, test.Parameters, nullptr, 0, nullptr, packet);
    if (length == 0) {
        return FailTest(TULM_PACKET_VALIDATION_FAILED,
                        "SCTP Tx Packet was not created. Aborting.\n");
    }
    uint32_t crc = 0;
    if (test.OfTransmit) {
        uint16_t position;
        crc = _TulmCalculateSctpCrc(adapter, packet, &position, length, 1);  // clears the field
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nExpectedChecksum = 0x%08X\n", crc);
    } else if (damaged) {
        const VEK_CAPABILITY_MASK tag = TagOf(test.Parameters);
        const uint32_t ip = tag != 0 ? _TulmFindIpHeaderOffset(adapter, tag) : ETHERNET_BYTES;
        ++packet[ip + IPV4_BYTES + SCTP_CHECKSUM];
    }

    adapter->TestState = TULM_STATE_TRANSMITTING;
    (void)SendOnCurrentQueue(adapter, test.Parameters, packet, length);
    _TulmDumpPacket(packet, length);
    if (!ReceiveOwnPacket(test)) {
        return FailUnlessStopped(test.Stop, TULM_PACKET_VALIDATION_FAILED,
                                 "No packet received in SCTP Tx checksum offload test.\n");
    }
    return CallSlot(adapter, &SLOTS::CheckSctpCrcOffload, test.Descriptor, crc, test.Received.Bytes,
                    damaged);
}

VEK_STATUS TestPass(SCTP_TEST& test, bool damaged) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < kPacketsPerPass && status == VEK_SUCCESS && !IsStopped(test.Stop); ++i)
        status = TestPacket(test, damaged);
    return status;
}

VEK_STATUS TestPasses(SCTP_TEST test) {
    if (test.Packet == nullptr || test.Received.Bytes == nullptr)
        return FailTest(VEK_NOT_ENOUGH_SPACE, "Not enough space for TxPacket or RxBuffer.\n");
    const VEK_CAPABILITY_MASK tag = TagOf(test.Parameters);
    const uint32_t type = tag == VEK_CAPABILITY_CTSL2 ? TULM_PACKET_SCTP_CTSL2
                          : tag == VEK_CAPABILITY_SIA ? TULM_PACKET_SCTP_SIA
                                                      : TULM_PACKET_SCTP;
    test.Parameters->PacketFormat = TulmPacketFormat(type, TULM_PATTERN_RANDOM);
    if (test.OfTransmit) return TestPass(test, false);

    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting SCTP RX CRC offload test.\n");
    VEK_STATUS status = VEK_SUCCESS;
    for (const bool damaged : {false, true}) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing SCTP RX CRC offload: Test Pass - %d.\n",
                      damaged);
        if (status == VEK_SUCCESS) status = TestPass(test, damaged);
    }
    return status;
}

VEK_STATUS TestCrcOffload(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                          VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop, bool of_transmit) {
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    SetDescriptorTypes(adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
    EnterLoopback(adapter, parameters, settings, stop);
    RefreshMacAddress(adapter);
    adapter->TestState = TULM_STATE_TESTING;
    const VEK_STATUS status = TestPasses({adapter, parameters, stop, of_transmit});
    (void)VekSetChecksumOffload(adapter->VekHandle, 0);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

}  // namespace

VEK_STATUS _TulmGenericTestSctpTxCrcOffload(TULM_ADAPTER_NODE* adapter,
                                            TULM_TXRX_PARAMETERS* parameters,
                                            VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Starting SCTP TX CRC offload (Checksum insertion) test.\n");
    return TestCrcOffload(adapter, parameters, settings, stop, true);
}

VEK_STATUS _TulmGenericTestSctpRxCrcOffload(TULM_ADAPTER_NODE* adapter,
                                            TULM_TXRX_PARAMETERS* parameters,
                                            VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    return TestCrcOffload(adapter, parameters, settings, stop, false);
}
