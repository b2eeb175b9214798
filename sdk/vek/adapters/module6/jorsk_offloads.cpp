#include "module6/jorsk_offloads.h"

#include <tuple>

#include "module6/hardware/jorsk_osdep.h"
#include "module6/jorsk_adapter.h"
#include "traffic/offload_defaults.h"

namespace {

constexpr VEK_CAPABILITY_MASK kFurtherReceiveChecksums = 0x40 | 0x80;
constexpr VEK_CAPABILITY_MASK kPacketOffloads =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_RX_CHECKSUM | kFurtherReceiveChecksums | VEK_CAPABILITY_TSO;

// In the Packet of the adapter's configuration.
constexpr uint16_t kPacketIp = 0x1 | 0x2;
constexpr uint16_t kPacketTcp = 0x10;
constexpr uint16_t kPacketUdp = 0x20;

constexpr uint16_t kProtocolSctp = 2;  // in its L4Protocol; the Packet has the bits of TCP and UDP

constexpr uint32_t kLongestHeaders = 168;
constexpr uint32_t kSmallestSegment = 65;

constexpr uint32_t kRssEntries = 128;
constexpr uint32_t kRssLength = 7;  // as an exponent of two
constexpr uint32_t kRssEntriesPerWord = 4;
constexpr uint32_t kHashedKinds = 0x33;

// The published sample key; the diagnostics know the hashes that it gives. It is no secret.
constexpr uint32_t kSampleKey[JORSK_RSS_KEY_WORDS] = {
    0xDA56'5A6D, 0xC20E'5B25, 0x3D25'6741, 0xB08F'A343, 0xCB2B'CAD0,
    0xB430'7BAE, 0xA32D'CB77, 0x0CF2'3080, 0x3BB7'426A, 0xFA01'ACBE,
};

// All but the kind of packet, its payload's length and the mark of a change.
auto HeaderLayout(const VEK_ADAPTER_CONFIGURATION& c) {
    return std::tie(c.MacHeaderLength, c.IpHeaderLength, c.Ipv4, c.L4HeaderLength, c.L4Protocol,
                    c.LlcSnap, c.TcpChecksumOffset, c.TcpHeaderOffset, c.Reserved1, c.SegmentSize,
                    c.Reserved2, c.EspTrailerLength, c.FcoeFrameLength, c.OuterIpHeaderLength,
                    c.TunnelLength);
}

VEK_STATUS AskForSegments(const VEK_ADAPTER_CONFIGURATION& packet, uint32_t* flags) {
    const uint32_t headers = packet.MacHeaderLength + packet.IpHeaderLength + packet.L4HeaderLength;
    if (headers > kLongestHeaders || packet.SegmentSize < kSmallestSegment) {
        return VEK_INVALID_PARAMETER;
    }
    *flags = PutBits(*flags, JORSK_TX_FLAGS_SEGMENT, 1);
    *flags = PutBits(*flags, JORSK_TX_FLAGS_CHECKSUM, 1);
    *flags = PutBits(*flags, JORSK_TX_FLAGS_HEADER_LENGTH, headers);
    *flags = PutBits(*flags, JORSK_TX_FLAGS_SEGMENT_SIZE, packet.SegmentSize);
    return VEK_SUCCESS;
}

}  // namespace

// ---- Offloads

VEK_STATUS _VekJorskSetCapabilities(VEK_ADAPTER_HANDLE handle) {
    handle->Capabilities = kPacketOffloads | VEK_CAPABILITY_RSS;
    return VEK_SUCCESS;
}

uint32_t _VekJorskGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle) { return UINT32_MAX; }

// The family's own capabilities never include this one.
uint8_t _VekJorskIsTimeSyncSupported(VEK_ADAPTER_HANDLE handle) {
    return (handle->Capabilities & VEK_CAPABILITY_RSC) != 0;
}

VEK_STATUS _VekJorskInitializeTsoConfiguration(VEK_ADAPTER_HANDLE handle) {
    if (!VekIsCapabilitySupported(handle, VEK_CAPABILITY_TSO)) return VEK_SUCCESS;
    return _VekInitializeTsoConfiguration(handle);
}

VEK_STATUS _VekJorskSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t requested) {
    const VEK_CAPABILITY_MASK changed = VekGetEnabledOffloads(handle) ^ requested;
    if (changed & VEK_CAPABILITY_RSS) {
        return _VekJorskSetupRss(handle, (requested & VEK_CAPABILITY_RSS) != 0);
    }
    return (changed & kPacketOffloads) ? VEK_SUCCESS : VEK_FEATURE_NOT_SUPPORTED;
}

VEK_STATUS _VekJorskSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                            const VEK_ADAPTER_CONFIGURATION* configuration) {
    if (configuration == nullptr) return VEK_INVALID_PARAMETER;
    const bool changed = HeaderLayout(*configuration) != HeaderLayout(handle->Configuration);
    handle->Configuration = *configuration;
    if (changed) handle->Configuration.Changed = 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskSetupChecksumOffloadContext(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                VEK_JORSK_TX_DESCRIPTOR* descriptor) {
    if (descriptor == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_CAPABILITY_MASK enabled = VekGetEnabledOffloads(handle);
    const auto applies = [&](VEK_CAPABILITY_MASK offloads, uint16_t packets) {
        return (enabled & offloads) != 0 && (handle->Configuration.Packet & packets) != 0;
    };
    if (applies(VEK_CAPABILITY_TSO | VEK_CAPABILITY_RSC, kPacketTcp) &&
        handle->Configuration.L4Protocol != kProtocolSctp) {
        return AskForSegments(handle->Configuration, &descriptor->Flags);
    }
    if (applies(VEK_CAPABILITY_TCP_CHECKSUM, kPacketTcp) ||
        applies(VEK_CAPABILITY_UDP_CHECKSUM, kPacketUdp) ||
        applies(VEK_CAPABILITY_IPV4_CHECKSUM, kPacketIp)) {
        descriptor->Flags = PutBits(descriptor->Flags, JORSK_TX_FLAGS_CHECKSUM, 1);
    }
    return VEK_SUCCESS;
}

// ---- Receive-side scaling

VEK_STATUS _VekJorskSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    jorsk_hw* hw = _VekJorskHw(handle);
    if (!enable) {
        jorsk_write(hw, JORSK_RSS_CONTROL(0), 0);
        return VEK_SUCCESS;
    }
    jorsk_fill(hw, JORSK_DGLORT_DECODER(0), JORSK_DECODERS,
               PutBits(0u, JORSK_DECODER_RSS_LENGTH, kRssLength));
    for (uint32_t n = 0; n < JORSK_RSS_KEY_WORDS; ++n) {
        jorsk_write(hw, JORSK_RSS_KEY(0) + n, kSampleKey[n]);
    }
    jorsk_write(hw, JORSK_RSS_CONTROL(0), kHashedKinds);
    // Entry n names queue n.
    for (uint32_t n = 0; n < JORSK_RSS_TABLE_WORDS; ++n) {
        jorsk_write(hw, JORSK_RSS_TABLE(0) + n, 0x0302'0100 + n * 0x0404'0404);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                                  uint32_t* table_size) {
    if (queue_count == nullptr || table_size == nullptr) return VEK_INVALID_PARAMETER;
    *queue_count = JORSK_PF_QUEUES;
    *table_size = kRssEntries;
    return VEK_SUCCESS;
}

uint8_t _VekJorskReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t hash) {
    const uint32_t entry = hash % kRssEntries;
    const uint32_t word =
        _VekReadMacRegister32Value(handle, JORSK_RSS_TABLE(0) + entry / kRssEntriesPerWord);
    return static_cast<uint8_t>(word >> 8 * (entry % kRssEntriesPerWord));
}

// ---- Filters

uint8_t _VekJorskIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan) {
    const uint32_t word =
        _VekReadMacRegister32Value(handle, JORSK_VLAN_TABLE(0) + vlan / JORSK_VLANS_PER_WORD);
    const bool enabled = word >> vlan % JORSK_VLANS_PER_WORD & 1;
    VekDebugPrint(VEK_TRACE_ENTRY, "Checking if Vlan: %d is enabled: %s\n", vlan,
                  enabled ? "TRUE" : "FALSE");
    return enabled;
}

VEK_STATUS _VekJorskSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable != 1) return VEK_INVALID_PARAMETER;
    jorsk_hw* hw = _VekJorskHw(handle);
    jorsk_fill(hw, JORSK_VLAN_TABLE(0), JORSK_VLAN_TABLE_WORDS, UINT32_MAX);
    jorsk_write(hw, JORSK_VLAN_TABLE(0) + 1, 0);
    jorsk_write(hw, JORSK_VLAN_TABLE(0) + JORSK_VLAN_TABLE_WORDS - 1, 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering =EMPTY= %s\n", __func__);
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _VekJorskSetPromiscuousMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering =EMPTY= %s\n", __func__);
    return VEK_SUCCESS;
}
