/*
 * Sends packets through the adapter's IPsec engine in loopback and compares what returns with what
 * was built. TestPackets reads the adapter's own associations and offloads, stores associations
 * for the test, runs the packets and puts both back, so those reads have to come before anything
 * is replaced. Without segmentation a packet goes through TestPacket; with it, TestLargePacket
 * first cuts the packet in software and ReceiveSegments matches the arriving frames against those
 * pieces. The steps share one IPSEC_TEST, whose received frame is overwritten by the next poll.
 */
#include "generic/ipsec.h"

#include <iterator>
#include <span>

#include "engine/packet_source.h"
#include "engine/receive_checks.h"
#include "generic/loopback_steps.h"
#include "packets/header_parsing.h"
#include "packets/hex_text.h"
#include "packets/layout.h"
#include "packets/offload_packet.h"
#include "packets/test_packet.h"

namespace {

// In the receive flags; a frame without it fails the test even if its bytes would match.
constexpr uint32_t RECEIVED_THROUGH_IPSEC = 0x1'0000;
constexpr uint32_t MODE_AH = 0;
constexpr uint32_t CHECK_VALUE_BYTES = 16;  // which only the hardware computes

constexpr uint32_t kPackets = 1500;
constexpr uint32_t kWholePacket = 100;  // percent

// Adapters with another number of associations have fewer places for addresses.
constexpr uint32_t kAssociationsWithOwnAddress = 256;
constexpr uint32_t kSharedAddresses = 128;

// What the steps of one run share. Packet keeps the frame as built until the comparisons are done;
// TestPackets checks the buffers for null before their first use.
struct IPSEC_TEST {
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    TULM_STOP_WORD* Stop;
    uint8_t* Segments;  // null without segmentation
    const PACKET_BUFFER Packet{};
    RECEIVED_FRAME Received{};
    uint32_t SegmentLengths[TULM_MAX_SEGMENTS] = {};
};

// Different for every index and every word, and never 0.
constexpr uint32_t TestKeyWord(uint32_t index, uint32_t word) {
    // The factor is odd, so products modulo 2^32 differ wherever the sums differ. The sums stay
    // apart while word is below 8: index 0, word 7 gives 8 and index 1, word 0 gives 9.
    return (index * 8 + word + 1) * 0x9E37'79B1;
}

void StoreAssociations(VEK_ADAPTER_HANDLE handle, std::span<VEK_IPSEC_ASSOCIATION> table,
                       bool ah_only) {
    const uint32_t addresses = table.size() == kAssociationsWithOwnAddress
                                   ? kAssociationsWithOwnAddress
                                   : kSharedAddresses;
    for (uint32_t i = 0; i < table.size(); ++i) {
        VEK_IPSEC_ASSOCIATION& association = table[i];
        for (uint32_t word = 0; word < std::size(association.Key); ++word)
            association.Key[word] = TestKeyWord(i, word);
        association.Salt = TestKeyWord(i, std::size(association.Key));
        // Counts from 1, so this word is never 0. With 128 places, association 128 gets address 1
        // again, the one of association 0.
        association.Address[3] = i % addresses + 1;
        // Without ah_only the modes 0, 1 and 2 alternate: associations 0, 3 and 6 are AH, the two
        // between them are not.
        association.Mode = ah_only ? MODE_AH : i % 3;
        association.Spi = association.TcpSequence = association.Sequence = i + 1;
    }
    VEK_IPSEC_CONFIGURATION configuration{};
    configuration.Associations = table.data();
    configuration.Count = static_cast<uint16_t>(table.size());
    configuration.TransmitEnabled = configuration.ReceiveEnabled = 1;
    (void)VekSetIpSecConfiguration(handle, &configuration);
}

void EnableOffloads(const IPSEC_TEST& test, VEK_CAPABILITY_MASK offloads) {
    (void)VekSetChecksumOffload(test.Adapter->VekHandle, offloads);
    // Kept equal to the adapter's mask, since the packet builder and the sender are given these
    // parameters.
    test.Parameters->EnableOffloads = offloads;
}

// The association is selected first, so that the packet and the later VekGetCurrentIpSecSa go by
// the one for this number. A length of 0 makes SendOnCurrentQueue send nothing.
uint16_t BuildPacket(const IPSEC_TEST& test, uint32_t number) {
    (void)_TulmsetIpSec(test.Adapter, test.Parameters, number);
    return _TulmBuildTestPacket(test.Adapter, test.Parameters, test.Adapter->MacAddress, 0, nullptr,
                                test.Packet);
}

// Behind the AH or ESP header.
uint32_t PayloadOffset(const RECEIVED_FRAME& received) {
    uint32_t transport = TULM_HEADER_TCP;
    uint64_t chain = 0;
    return _TulmParseIpv4Headers(received.Bytes, &transport, &chain, received.Length);
}

VEK_STATUS Fail(const RECEIVED_FRAME& received, const char* text) {
    return VekTraceFailure(FailTest(TULM_PACKET_VALIDATION_FAILED, text), TULM_TRACE_TEST_ERROR,
                           "Receive Flags %d\n", received.Flags);
}

// ---- Whole packets

// An ESP frame ends with its check value.
bool MatchesUpToCheckValue(const IPSEC_TEST& test, uint32_t length) {
    TULM_ADAPTER_NODE* adapter = test.Adapter;
    const RECEIVED_FRAME& received = test.Received;
    if (_TulmComparePacketData(adapter, received.Bytes, received.Length, test.Packet, length,
                               kWholePacket)) {
        return true;
    }
    // BadOffset is where the comparison saw the difference. In a frame of 100 bytes an offset of
    // 84 gives 100 and is put down to the check value; 83 gives 99, lies before it, and is a real
    // mismatch.
    if (adapter->CorruptPacket.BadOffset + CHECK_VALUE_BYTES < received.Length) return false;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Even though the packet match failed, it was expected and is at the expected "
                  "location of ICV field which is updated by HW and we don't compute the value in "
                  "SW \n");
    // The failed comparison has already counted an error and stored the packet as corrupt, so both
    // are taken back when the packet is accepted.
    adapter->Statistics.VerificationErrors -= 1;
    ++adapter->Statistics.VerificationSuccess;
    adapter->CorruptPacket.Stored = 0;
    return true;
}

VEK_STATUS TestPacket(IPSEC_TEST& test, uint32_t number) {
    TULM_ADAPTER_NODE* adapter = test.Adapter;
    RECEIVED_FRAME& received = test.Received;
    const uint16_t length = BuildPacket(test, number);
    // Read after BuildPacket has selected the association; its mode decides below how the frame is
    // compared.
    VEK_IPSEC_ASSOCIATION association;
    (void)VekGetCurrentIpSecSa(adapter->VekHandle, &association);
    _TulmDumpPacket(test.Packet, length);
    (void)SendOnCurrentQueue(adapter, test.Parameters, test.Packet, length);
    if (received.PollCurrentQueue(adapter, test.Parameters, test.Stop) ==
        TULM_PACKET_NOT_RECEIVED) {
        // A stop during the wait yields VEK_SUCCESS here, and the loop in TestPackets then ends by
        // its own look at the stop word.
        return FailUnlessStopped(test.Stop, TULM_PACKET_VALIDATION_FAILED,
                                 "No packet received in Ipsec offload test.\n");
    }
    _TulmDumpPacket(received.Bytes, received.Length);
    if ((received.Flags & RECEIVED_THROUGH_IPSEC) == 0) {
        return VekTraceFailure(FailTest(TULM_PACKET_VALIDATION_FAILED, "IpSec offload failure.\n"),
                               TULM_TRACE_TEST_ERROR, "Receive Flags %08X\n", received.Flags);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "IpSec Packet recognized.\n");
    // AH carries its check value ahead of the payload, so the comparison begins behind the
    // headers. In the other modes it stands at the end, so the frame is compared from its start
    // and a difference in the last 16 bytes is accepted.
    const bool matches =
        association.Mode == MODE_AH
            ? _TulmComparePacketDataFromOffset(adapter, received.Bytes, received.Length,
                                               test.Packet, length, PayloadOffset(received))
            : MatchesUpToCheckValue(test, length);
    return matches ? VEK_SUCCESS : Fail(received, "IpSec offload failure.\n");
}

// ---- Segments

// AH has it directly in front of the payload.
void ClearCheckValue(const RECEIVED_FRAME& received) {
    const uint32_t payload = PayloadOffset(received);
    // With the payload at offset 62, bytes 46 to 61 are zeroed, and the frame can then be compared
    // from its first byte. The offset comes from a received frame, so the range test keeps the
    // write inside it.
    if (payload >= CHECK_VALUE_BYTES && payload <= received.Length)
        std::memset(received.Bytes + payload - CHECK_VALUE_BYTES, 0, CHECK_VALUE_BYTES);
}

// A segment that does not match is passed over; then the one that should have come is missing.
VEK_STATUS ReceiveSegments(IPSEC_TEST& test, uint32_t length, uint32_t count) {
    TULM_ADAPTER_NODE* adapter = test.Adapter;
    RECEIVED_FRAME& received = test.Received;
    const uint32_t percentage = test.Parameters->PacketVerifyPercentage;
    const uint8_t* segment = test.Segments;
    for (uint32_t done = 0; !IsStopped(test.Stop);) {
        if (received.PollCurrentQueue(adapter, test.Parameters, test.Stop) ==
            TULM_PACKET_NOT_RECEIVED) {
            return FailUnlessStopped(test.Stop, TULM_PACKET_VALIDATION_FAILED,
                                     "No packet received in TX checksum offload test.\n");
        }
        if ((received.Flags & RECEIVED_THROUGH_IPSEC) == 0)
            return Fail(received, "IpSec offload  along with TSo failure.\n");
        ClearCheckValue(received);
        // The packet was not cut, so one frame is expected and its comparison with the whole
        // packet decides.
        if (count == 0) {
            return _TulmComparePacketDataFromStart(adapter, received.Bytes, received.Length,
                                                   test.Packet, length, percentage)
                       ? VEK_SUCCESS
                       : Fail(received, "IpSec offload along with Tso failure.\n");
        }
        const uint32_t expected = test.SegmentLengths[done];
        if (!_TulmComparePacketDataFromStart(adapter, received.Bytes, received.Length, segment,
                                             expected, percentage)) {
            continue;
        }
        // Moves on only after a match, so the pieces have to arrive in order. With lengths 1500,
        // 1500 and 600, two matches put segment at offset 3000, and the next frame is held against
        // 600 bytes.
        segment += expected;
        if (++done == count) return VEK_SUCCESS;
    }
    // Reached only through the stop word, which is no failure.
    return VEK_SUCCESS;
}

// The pieces cut in software are the expected result, so they are made from the same packet that
// the hardware is then given to cut.
VEK_STATUS TestLargePacket(IPSEC_TEST& test, uint32_t number) {
    const uint16_t length = BuildPacket(test, number);
    uint32_t count = 0;  // stays for a packet that is not segmented
    (void)_TulmSegmentTsoPacket(test.Adapter, test.Packet, length, test.Segments,
                                test.SegmentLengths, &count);
    (void)SendOnCurrentQueue(test.Adapter, test.Parameters, test.Packet, length);
    return ReceiveSegments(test, length, count);
}

VEK_STATUS TestPackets(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                       VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop, bool with_tso) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const uint32_t count = VekGetMaxIpSecSaCount(handle);
    const PACKET_BUFFER table(true, count * sizeof(VEK_IPSEC_ASSOCIATION));
    const PACKET_BUFFER own_table(true, count * sizeof(VEK_IPSEC_ASSOCIATION));
    const PACKET_BUFFER segments(with_tso, TULM_SEGMENT_AREA_BYTES);
    IPSEC_TEST test{adapter, parameters, stop, segments};
    // The segment area is not allocated without TSO, so its null means lack of memory only with
    // it. This return comes before the first change to the adapter.
    if (table == nullptr || own_table == nullptr || (with_tso && segments == nullptr) ||
        test.Packet == nullptr || test.Received.Bytes == nullptr) {
        return VEK_NOT_ENOUGH_SPACE;
    }
    const VEK_CAPABILITY_MASK enabled = VekGetEnabledOffloads(handle);
    (void)VekSetChecksumOffload(handle, 0);
    (void)_TulmStartAdapterForTest(adapter, parameters, settings, true);
    EnterLoopback(adapter, parameters, settings, stop);
    // BuildPacket hands this address to the builder, so it is read again after the start.
    RefreshMacAddress(adapter);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, with_tso ? "Starting IpSec  and TSO Support in HW test\n"
                                                  : "Starting IpSec Support in HW test\n");
    SetDescriptorTypes(adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
    VEK_IPSEC_CONFIGURATION own{};
    // VekGetIpSecConfiguration needs room to write to, and has to run before StoreAssociations
    // sets the test's entries.
    own.Associations = reinterpret_cast<VEK_IPSEC_ASSOCIATION*>(own_table.Bytes);
    (void)VekGetIpSecConfiguration(handle, &own);
    StoreAssociations(handle, {reinterpret_cast<VEK_IPSEC_ASSOCIATION*>(table.Bytes), count},
                      with_tso);
    EnableOffloads(test, VEK_CAPABILITY_IPSEC | (with_tso ? VEK_CAPABILITY_TSO : 0));

    // The loop ends by its condition and not by a return, so the associations and offloads are
    // restored below after a failure or a stop as well.
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < kPackets && status == VEK_SUCCESS && !IsStopped(stop); ++i)
        status = with_tso ? TestLargePacket(test, i) : TestPacket(test, i);
    (void)VekSetChecksumOffload(handle, 0);
    own.ClearFirst = 1;  // those of the test fill the adapter's tables, and would stay
    (void)VekSetIpSecConfiguration(handle, &own);
    EnableOffloads(test, enabled);
    return status;
}

}  // namespace

VEK_STATUS _TulmGenericTestIpSec(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_STATUS status = TestPackets(adapter, parameters, settings, stop, false);
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}

VEK_STATUS _TulmGenericTestIpSecWithTso(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    // Has to be read before TestPackets, which changes the mask.
    const VEK_CAPABILITY_MASK enabled = VekGetEnabledOffloads(adapter->VekHandle);
    const VEK_STATUS status = TestPackets(adapter, parameters, settings, stop, true);
    parameters->EnableOffloads = enabled;  // also when there was no memory for the test
    (void)VekStopAdapter(adapter->VekHandle);
    return status;
}
