/*
 * Compares what the adapter writes into a packet's receive descriptor with what was sent: the
 * packet type for NFS, the checksum bits for IPv4, the CRC bits for SCTP. The NFS test is complete
 * in itself: it sets up the adapter, sends one packet at a time and takes each back through
 * ReceiveOwnFrame(). The other two functions judge a packet for their caller; the IPv4 one
 * receives it itself, while the SCTP one is given the frame and its descriptor. Bit positions
 * depend on the descriptor format, so the format in use must match the check.
 */
#include "module3/diagnostics/lorvex_receive_tests.h"

#include "engine/receive_checks.h"
#include "generic/loopback_steps.h"
#include "module3/lorvex_adapter.h"
#include "packets/tags.h"
#include "packets/test_packet.h"
#include "registers/repeated_write.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t PACKET_TYPES = 0x5008;
// A field of two bits: the mask is 0x300, and NFS_RECOGNISED puts 0x200 there.
constexpr BIT_FIELD PACKET_TYPES_NFS = Bits(9, 8);
constexpr uint32_t NFS_RECOGNISED = 2;

// Word 0 of an advanced descriptor.
constexpr uint32_t TYPE_NFS = 1u << 11;
constexpr uint32_t TYPE_SCTP = 1u << 10;
// Word 2.
constexpr uint32_t STATUS_CRC_ERROR = 1u << 30;
constexpr uint32_t STATUS_CRC_CHECKED = 1u << 5;
// Word 3 of a legacy one.
constexpr uint32_t LEGACY_IP_ERROR = 1u << 15;
constexpr uint32_t LEGACY_IP_CHECKED = 1u << 6;

constexpr uint32_t kPacketsPerPass = 20'000;
// The receive call is given no size for the descriptor, so the array must have room for the
// longest, 32 bytes.
constexpr uint32_t kLongestDescriptorWords = 8;

struct DESCRIBED_FRAME {
    RECEIVED_FRAME Frame{};
    uint32_t Descriptor[kLongestDescriptorWords] = {};
};

// From the current queue, skipping the frames that are for others. False: none came.
bool ReceiveOwnFrame(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                     TULM_STOP_WORD* stop, DESCRIBED_FRAME& received) {
    const uint32_t queue = VekGetCurrentRxQueue(adapter->VekHandle);
    RECEIVED_FRAME& frame = received.Frame;
    frame.Clear();
    // No bit of the packet before may remain, as the checks read single bits.
    std::memset(received.Descriptor, 0, sizeof received.Descriptor);
    if (_TulmWaitForReceiveResources(adapter, queue, TULM_RECEIVE_WAIT_MS, stop) == 0) return false;
    do {
        // The length goes in as the room in the buffer and comes out as the size of the frame, so
        // it is set again before each try.
        frame.Length = TULM_MAX_PACKET_SIZE;
        if (VekReceiveDataAndDescriptorOnQueue(adapter->VekHandle, queue, frame.Bytes,
                                               &frame.Length, &frame.Flags,
                                               received.Descriptor) != VEK_SUCCESS) {
            return false;
        }
        if (_TulmIsPacketForAdapter(adapter, frame.Bytes, parameters, queue)) return true;
    } while (!IsStopped(stop));
    return false;
}

// ---- NFS

VEK_STATUS SendNfsOrOther(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                          TULM_STOP_WORD* stop, bool nfs, uint8_t* packet,
                          DESCRIBED_FRAME& received) {
    const uint16_t length =
        _TulmBuildTestPacket(adapter, parameters, adapter->MacAddress, 0, nullptr, packet);
    (void)SendOnCurrentQueue(adapter, parameters, packet, length);
    if (!ReceiveOwnFrame(adapter, parameters, stop, received)) {
        return FailUnlessStopped(stop, TULM_PACKET_VALIDATION_FAILED,
                                 "No packet received in NFS test.\n");
    }
    // The bit has to agree with what was sent: the test fails if it is missing from an NFS packet,
    // and also if it is set on a plain one.
    if (((received.Descriptor[0] & TYPE_NFS) != 0) != nfs) {
        return FailTest(TULM_PACKET_VALIDATION_FAILED,
                        nfs ? "NFS packet did not set NFS packet type bit correctly.\n"
                            : "Non-NFS packet set NFS packet type bit incorrectly.\n");
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "NFS Bit was set correctly, or NFS Bit was not on during negative test case.\n");
    return VEK_SUCCESS;
}

VEK_STATUS TestBothTypes(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet;
    DESCRIBED_FRAME received;
    if (packet == nullptr || received.Frame.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting NFS packet type identification test.\n");
    // The plain Ethernet packets are the counter-test. A bit stuck at 1 would pass the first
    // 20,000 packets and fail on the first one of the second round.
    for (const bool nfs : {true, false}) {
        parameters->PacketFormat = TulmPacketFormat(
            nfs ? TULM_HEADER_RPC_REPLY : TULM_HEADER_ETHERNET, TULM_PATTERN_RANDOM);
        for (uint32_t i = 0; i < kPacketsPerPass && !IsStopped(stop); ++i) {
            const VEK_STATUS status =
                SendNfsOrOther(adapter, parameters, stop, nfs, packet, received);
            if (status != VEK_SUCCESS) return status;
        }
    }
    return VEK_SUCCESS;
}

// ---- SCTP

uint32_t ReadSctpChecksum(const TULM_ADAPTER_NODE* adapter, VEK_CAPABILITY_MASK offloads,
                          const uint8_t* frame) {
    // A tag ahead of the IP header moves the checksum, and CTSL2 is taken first if both tags are
    // on. Without a tag it lies at 14 + 20 + 8 = 42, given an IPv4 header without options.
    const VEK_CAPABILITY_MASK tag = (offloads & VEK_CAPABILITY_CTSL2) != 0
                                        ? VEK_CAPABILITY_CTSL2
                                        : offloads & VEK_CAPABILITY_SIA;
    const uint32_t ip = tag != 0 ? _TulmFindIpHeaderOffset(adapter, tag) : ETHERNET_BYTES;
    return GetBig32(frame + ip + IPV4_BYTES + SCTP_CHECKSUM);
}

VEK_STATUS CheckInsertedCrc(uint32_t checksum, uint32_t expected, bool error) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\nPacketChecksum in Rx'd buffer = %08X\n", checksum);
    // Both are needed: the receiver found no error, and the checksum in the frame is the one the
    // caller expects.
    if (!error && checksum == expected) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "SCTP Tx CRC offload passed.\n");
        return VEK_SUCCESS;
    }
    return VekTraceFailure(FailTest(TULM_PACKET_VALIDATION_FAILED, "SCTP CRC offload failed.\n"),
                           TULM_TRACE_TEST_ERROR, "Checksum = %08X.  Expected checksum = %08X.\n",
                           checksum, expected);
}

VEK_STATUS CheckVerdict(bool error, bool damaged) {
    const char* pass =
        damaged ? "TestPass1: SCTP CRC error bit set" : "TestPass 0: SCTP CRC error bit not set";
    // A damaged frame must have the error bit, and a good one must not.
    if (error == damaged) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s passed.\n", pass);
        return VEK_SUCCESS;
    }
    return VekTraceFailure(_TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED), TULM_TRACE_TEST_ERROR,
                           "%s failed.\n", pass);
}

}  // namespace

VEK_STATUS _TulmLorvexTestNfsPacketType(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (!parameters->DontResetAdapter) (void)VekResetAdapter(handle);
    (void)VekSetRxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS);
    (void)VekStartAdapter(handle);
    EnterLoopback(adapter, parameters, settings, stop);
    RefreshMacAddress(adapter);
    (void)_VekChangeMacRegister32(handle, PACKET_TYPES, PutBits(0u, PACKET_TYPES_NFS, 3),
                                  PutBits(0u, PACKET_TYPES_NFS, NFS_RECOGNISED));
    // The units come on after the type field is written, so that the first packet already falls
    // under it.
    EnableUnits(adapter);
    const VEK_STATUS status = TestBothTypes(adapter, parameters, stop);
    SwitchUnitsOff(adapter);
    (void)VekStopAdapter(handle);
    return status;
}

VEK_STATUS _TulmLorvexCheckReceiveChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                                  TULM_TXRX_PARAMETERS* parameters,
                                                  TULM_STOP_WORD* stop, bool* good) {
    DESCRIBED_FRAME received;
    if (received.Frame.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;
    // A stop during the wait gives the same status as a packet that did not come.
    if (!ReceiveOwnFrame(adapter, parameters, stop, received))
        return _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    // Word 3 has this meaning in a legacy descriptor, so the queue must be using that format.
    const uint32_t status = received.Descriptor[3];
    // Looked at first, because the error bit says nothing about a checksum that was not checked.
    // The caller's good flag is written on success alone.
    if ((status & LEGACY_IP_CHECKED) == 0) {
        return FailTest(TULM_PACKET_VALIDATION_FAILED,
                        "IPv4 checksum test failed to set IPCS in RX descriptor.\n");
    }
    *good = (status & LEGACY_IP_ERROR) == 0;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmLorvexCheckSctpCrcOffload(TULM_ADAPTER_NODE* adapter, const uint32_t* descriptor,
                                          uint32_t expected_crc, const uint8_t* frame,
                                          bool damaged) {
    const VEK_MAC_TYPE type = VekGetMacType(adapter->VekHandle);
    if (type < VEK_MAC_V129 || type == VEK_MAC_LORVEX_VF)
        return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    if ((descriptor[0] & TYPE_SCTP) == 0 || (descriptor[2] & STATUS_CRC_CHECKED) == 0)
        return FailTest(TULM_PACKET_VALIDATION_FAILED, "SCTP packet is not recognized.\n");
    const bool error = (descriptor[2] & STATUS_CRC_ERROR) != 0;
    const VEK_CAPABILITY_MASK offloads = VekGetEnabledOffloads(adapter->VekHandle);
    // If the adapter does not insert the CRC on transmit, the error bit alone decides, and it must
    // match the damage. If it does, the damaged argument is not read, and the checksum in the
    // frame is compared as well.
    if ((offloads & VEK_CAPABILITY_SCTP_TX_CRC) == 0) return CheckVerdict(error, damaged);
    return CheckInsertedCrc(ReadSctpChecksum(adapter, offloads, frame), expected_crc, error);
}
