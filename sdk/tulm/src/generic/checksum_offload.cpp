#include "generic/checksum_offload.h"

#include "engine/receive_checks.h"
#include "generic/loopback_steps.h"
#include "packets/byte_order.h"
#include "packets/checksums.h"
#include "packets/hex_text.h"
#include "packets/offload_packet.h"
#include "packets/test_packet.h"

namespace {

constexpr uint32_t SEND_KEEP_CHECKSUM = 0x10;
constexpr uint32_t RECEIVED_THROUGH_LINKSEC = 0x1000;
constexpr uint32_t kLinkSecPackets = 100;
constexpr uint32_t kWholePacket = 100;  // percent

struct CHECKSUM_KIND {
    const char* Name;
    VEK_CAPABILITY_MASK Offload;
    uint32_t Plain, Ctsl2, Ctsl3, Sia;  // packet types
};

constexpr CHECKSUM_KIND kKinds[] = {
    {"IPv4", VEK_CAPABILITY_IPV4_CHECKSUM, 31, 45, 46, 47},
    {"IPv4/TCP", VEK_CAPABILITY_TCP_CHECKSUM, 6, 19, 20, 21},
    {"IPv4/UDP", VEK_CAPABILITY_UDP_CHECKSUM, 8, 48, 50, 51},
};

struct TAG_CHOICE {
    uint32_t PacketType;
    VEK_CAPABILITY_MASK Tag;
};

// Some tags count only when nothing else is asked for.
TAG_CHOICE ChooseTag(const CHECKSUM_KIND& kind, VEK_CAPABILITY_MASK asked) {
    const bool ctsl3 = kind.Offload == VEK_CAPABILITY_IPV4_CHECKSUM
                           ? asked == VEK_CAPABILITY_CTSL3
                           : (asked & VEK_CAPABILITY_CTSL3) != 0;
    if ((asked & VEK_CAPABILITY_CTSL2) != 0) return {kind.Ctsl2, VEK_CAPABILITY_CTSL2};
    if (ctsl3) return {kind.Ctsl3, VEK_CAPABILITY_CTSL3};
    if (asked == VEK_CAPABILITY_SIA) return {kind.Sia, VEK_CAPABILITY_SIA};
    return {kind.Plain, 0};
}

void PrepareLoopback(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                     VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    EnterLoopback(adapter, parameters, settings, stop);
    RefreshMacAddress(adapter);
    EnableUnits(adapter);
}

void BeginChecksumTest(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                       VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    if (!parameters->DontResetAdapter) (void)VekResetAdapter(adapter->VekHandle);
    (void)VekStartAdapter(adapter->VekHandle);
    PrepareLoopback(adapter, parameters, settings, stop);
}

void EndChecksumTest(const TULM_ADAPTER_NODE* adapter) {
    SwitchUnitsOff(adapter);
    VEK_LINK_SETTINGS settings;
    (void)ReadLinkSettings(adapter, &settings);
    settings.LoopbackMode = TULM_LOOPBACK_NONE;
    ApplyLinkSettings(adapter, &settings);
    (void)VekSetChecksumOffload(adapter->VekHandle, 0);
    (void)VekStopAdapter(adapter->VekHandle);
}

// ---- Transmit

// Clears the checksum of an IPv4 header, which the builder may have filled in.
TULM_INSERTED_CHECKSUM ExpectChecksum(TULM_ADAPTER_NODE* adapter, VEK_CAPABILITY_MASK kind,
                                      uint8_t* packet, uint16_t length) {
    const TULM_INSERTED_CHECKSUM sum = _TulmComputeInsertedChecksum(adapter, kind, packet, length);
    if (kind == VEK_CAPABILITY_IPV4_CHECKSUM) Put16(packet + sum.Position, 0);
    return sum;
}

VEK_STATUS CheckInsertedChecksum(const RECEIVED_FRAME& received, TULM_INSERTED_CHECKSUM expected) {
    const uint8_t* field = received.Bytes + expected.Position;
    if ((received.Flags & TULM_RECEIVED_CHECKSUM_ERRORS) == 0 && GetBig16(field) == expected.Value)
        return VEK_SUCCESS;
    return VekTraceFailure(
        FailTest(TULM_PACKET_VALIDATION_FAILED, "TX Checksum offload failure.\n"),
        TULM_TRACE_TEST_ERROR, "Checksum = 0x%02X%02X.  Expected checksum = 0x%04X.\n", field[0],
        field[1], expected.Value);
}

VEK_STATUS TestInsertion(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Starting TX checksum offload (checksum insertion) test.\n");
    if (packet == nullptr || received.Bytes == nullptr) {
        VekDebugPrint(VEK_TRACE_ERROR, "Can't allocate Tx or Rx packet buffer.\n");
        return _TulmMakeStatus(TULM_NO_TRANSMIT_RESOURCE);
    }
    VEK_CAPABILITY_MASK offloads = 0;
    for (const CHECKSUM_KIND& kind : kKinds) {
        (void)VekSetChecksumOffload(adapter->VekHandle, 0);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Testing %s TX checksum offload.\n", kind.Name);
        const TAG_CHOICE choice = ChooseTag(kind, parameters->EnableOffloads);
        offloads |= kind.Offload | choice.Tag;
        parameters->PacketFormat = TulmPacketFormat(choice.PacketType, TULM_PATTERN_RANDOM);
        (void)VekSetChecksumOffload(adapter->VekHandle, offloads);
        adapter->TestState = TULM_STATE_EXCHANGING;

        for (uint64_t i = 0; i < parameters->PacketsToSend; ++i) {
            if (IsStopped(stop)) return VEK_SUCCESS;
            const uint16_t length = _TulmBuildOffloadTestPacket(
                adapter, parameters, adapter->MacAddress, 0, nullptr, packet);
            const TULM_INSERTED_CHECKSUM expected =
                length != 0 ? ExpectChecksum(adapter, kind.Offload, packet, length)
                            : TULM_INSERTED_CHECKSUM{};
            (void)SendOnCurrentQueue(adapter, parameters, packet, length);
            if (received.PollCurrentQueue(adapter, parameters, stop) == TULM_PACKET_NOT_RECEIVED) {
                return FailUnlessStopped(stop, TULM_PACKET_VALIDATION_FAILED,
                                         "No packet received in TX checksum offload test.\n");
            }
            const VEK_STATUS status = CheckInsertedChecksum(received, expected);
            if (status != VEK_SUCCESS) return status;
        }
    }
    return VEK_SUCCESS;
}

// ---- Receive

// Null when the test goes on.
const char* ComplaintAbout(VEK_STATUS status, bool good, bool corrupted) {
    if (status == TULM_PACKET_NOT_RECEIVED) return "No packet received in IPV4 checksum test.\n";
    if (status == TULM_PACKET_VALIDATION_FAILED)
        return "IPv4 checksum test failed to set IPCS in RX descriptor.\n";
    if (status != VEK_SUCCESS || good != corrupted) return nullptr;
    return corrupted
               ? "IPv4 invalid checksum test failed to set IPE bit in RX descriptor correctly.\n"
               : "IPv4 valid checksum set IPE bit in RX descriptor incorrectly.\n";
}

VEK_STATUS TestVerdicts(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                        TULM_STOP_WORD* stop, bool corrupted, uint8_t* packet) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint64_t i = 0; i < parameters->PacketsToSend && !IsStopped(stop); ++i) {
        const uint16_t length =
            _TulmBuildTestPacket(adapter, parameters, adapter->MacAddress, 0, nullptr, packet);
        if (corrupted && length != 0) {
            uint16_t position = 0;
            _TulmCalculateIpv4HeaderChecksum(adapter, packet, &position);
            ++packet[position + 1];
        }
        (void)SendOnCurrentQueue(adapter, parameters, packet, length,
                                 TULM_SEND_END_OF_PACKET | (corrupted ? SEND_KEEP_CHECKSUM : 0));
        bool good = false;
        status = CallSlot(adapter, &SLOTS::CheckReceiveChecksumOffload, parameters, stop, &good);
        if (status == TULM_PACKET_NOT_RECEIVED && IsStopped(stop)) return VEK_SUCCESS;
        if (const char* complaint = ComplaintAbout(status, good, corrupted)) {
            VekDebugPrint(VEK_TRACE_ERROR, "%s", complaint);
            return _TulmMakeStatus(VekFirstFailure(status, TULM_PACKET_VALIDATION_FAILED));
        }
    }
    return status;
}

VEK_STATUS TestDetection(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet;
    if (packet == nullptr) return VEK_NOT_ENOUGH_SPACE;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Starting RX checksum offload test to see if valid/invalid checksums are "
                  "identified correctly.\n");
    (void)VekSetChecksumOffload(adapter->VekHandle, parameters->EnableOffloads);
    adapter->TestState = TULM_STATE_EXCHANGING;
    const VEK_STATUS status = TestVerdicts(adapter, parameters, stop, false, packet);
    return status != VEK_SUCCESS ? status : TestVerdicts(adapter, parameters, stop, true, packet);
}

// ---- LinkSec

VEK_STATUS FailLinkSec(const RECEIVED_FRAME& received, VEK_DEBUG_MASK dump, const char* text) {
    if (received.Length != 0) {
        VekDebugPrint(dump, "Received Packet:\n");
        _TulmDumpPacket(received.Bytes, received.Length);
    }
    return VekTraceFailure(FailTest(TULM_PACKET_VALIDATION_FAILED, text), TULM_TRACE_TEST_ERROR,
                           "Receive Flags %d\n", received.Flags);
}

VEK_STATUS ExchangeProtectedPackets(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    TULM_STOP_WORD* stop) {
    const PACKET_BUFFER packet;
    RECEIVED_FRAME received;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Starting MacSec Support in HW test\n");
    const SAVED_OFFLOADS saved(adapter);
    (void)VekSetChecksumOffload(adapter->VekHandle, 0);
    (void)VekSetChecksumOffload(adapter->VekHandle, VEK_CAPABILITY_LINKSEC);
    if (packet == nullptr || received.Bytes == nullptr) return VEK_NOT_ENOUGH_SPACE;

    for (uint32_t i = 0; i < kLinkSecPackets && !IsStopped(stop); ++i) {
        const uint16_t length = _TulmBuildOffloadTestPacket(
            adapter, parameters, adapter->MacAddress, 0, nullptr, packet);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Packet to be Tx'd: \n");
        _TulmDumpPacket(packet, length);
        (void)SendOnCurrentQueue(adapter, parameters, packet, length);
        if (received.PollCurrentQueue(adapter, parameters, stop) == TULM_PACKET_NOT_RECEIVED) {
            return FailUnlessStopped(stop, TULM_PACKET_VALIDATION_FAILED,
                                     "No packet received in Linksec offload test.\n");
        }
        if ((received.Flags & RECEIVED_THROUGH_LINKSEC) == 0)
            return FailLinkSec(received, VEK_TRACE_DIAGNOSTICS, "LinkSec offload failure.\n");
        if (!_TulmComparePacketDataFromStart(adapter, received.Bytes, received.Length, packet,
                                             length, kWholePacket)) {
            return FailLinkSec(received, TULM_TRACE_TEST_ERROR,
                               "LinkSec offload failure: Packet Match failed.\n");
        }
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmGenericTestTxChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                             TULM_TXRX_PARAMETERS* parameters,
                                             VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    SetDescriptorTypes(adapter, TULM_EXTENDED_DESCRIPTORS, TULM_LEGACY_DESCRIPTORS);
    BeginChecksumTest(adapter, parameters, settings, stop);
    const VEK_STATUS status = TestInsertion(adapter, parameters, stop);
    EndChecksumTest(adapter);
    return status;
}

VEK_STATUS _TulmGenericTestRxChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                             TULM_TXRX_PARAMETERS* parameters,
                                             VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    (void)VekSetRxDescriptorType(adapter->VekHandle, TULM_LEGACY_DESCRIPTORS);
    BeginChecksumTest(adapter, parameters, settings, stop);
    const VEK_STATUS status = TestDetection(adapter, parameters, stop);
    EndChecksumTest(adapter);
    return status;
}

VEK_STATUS _TulmGenericTestLinkSec(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                   VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    SetDescriptorTypes(adapter, TULM_EXTENDED_DESCRIPTORS, TULM_EXTENDED_DESCRIPTORS);
    (void)(parameters->DontResetAdapter ? VekStartAdapter(handle) : VekResetAdapter(handle));
    PrepareLoopback(adapter, parameters, settings, stop);
    const VEK_STATUS status = ExchangeProtectedPackets(adapter, parameters, stop);
    (void)VekStopAdapter(handle);
    return status;
}
