/*
 * Turns the offloads that are on for an adapter, and its description of the next packet, into bits
 * of a data and a context descriptor. _VekLorvexSetupOffloadInDesc runs the transmit steps in a
 * fixed order: transport, then MACsec or IPsec, time stamp, BCN, FCoE and outer headers. The steps
 * mostly OR their bits in, so these fields have to be clear on entry, and a later step meets what
 * an earlier one wrote. The receive functions go the other way, from a descriptor's status to bits
 * in the caller's flags.
 */
#include "module3/traffic/lorvex_offload_descriptors.h"

namespace {

// A packet's description.
constexpr uint16_t PACKET_IP = 0x1 | 0x2;
// Either bit says that there is a transport header. Which protocol it is comes from L4Protocol,
// not from these bits.
constexpr uint16_t PACKET_TRANSPORT = 0x10 | 0x20;
constexpr uint16_t PACKET_IPSEC_HEADER = 0x200;
constexpr uint16_t PACKET_FIRST_OUTER_KIND = 0x800;
constexpr uint16_t PACKET_SECOND_OUTER_KIND = 0x1000;
// Where a transport header is present, a value other than these two counts as SCTP.
constexpr uint16_t PROTOCOL_UDP = 0;
constexpr uint16_t PROTOCOL_TCP = 1;

// Data descriptor, word 2.
constexpr uint32_t DATA_OUTER_HEADER_OF_V345A = 1u << 26;
constexpr uint32_t DATA_TIME_STAMP = 1u << 19;
constexpr uint32_t DATA_MACSEC = 1u << 18;
constexpr uint32_t DATA_OUTER_HEADER = 1u << 17;
constexpr uint32_t DATA_FIRST_OUTER_KIND = 1u << 16;

// Word 3.
constexpr uint32_t DATA_IPSEC = 1u << 10;
constexpr uint32_t DATA_L4_CHECKSUM = 1u << 9;
constexpr uint32_t DATA_IP_CHECKSUM = 1u << 8;
constexpr uint32_t DATA_CHECK_CONTEXT = 1u << 7;

// Context descriptor, word 0.
constexpr BIT_FIELD CONTEXT_MAC_HEADER = Bits(31, 9);
// Shares bits 0 to 7 with the IP header's length, so word 0 describes either an FCoE frame or an
// IP packet.
constexpr BIT_FIELD CONTEXT_FCOE_LENGTH = Bits(8, 0);
constexpr BIT_FIELD CONTEXT_IP_HEADER = Bits(7, 0);

// Word 1.
constexpr BIT_FIELD CONTEXT_TUNNEL = Bits(31, 24);
constexpr BIT_FIELD CONTEXT_OUTER_IP_HEADER = Bits(23, 16);
constexpr uint32_t CONTEXT_FCOE_DELIMITERS = 0x5400;

// Word 2; the ESP trailer's length is in its lowest bits.
constexpr uint32_t CONTEXT = LORVEX_TX_ADVANCED | LORVEX_TX_KIND_CONTEXT;
constexpr uint32_t CONTEXT_FCOE = 1u << 15;
constexpr uint32_t CONTEXT_ENCRYPT = 1u << 14;
constexpr uint32_t CONTEXT_ESP = 1u << 13;
constexpr uint32_t CONTEXT_SCTP = 1u << 12;
constexpr uint32_t CONTEXT_TCP = 1u << 11;
constexpr uint32_t CONTEXT_IPV4 = 1u << 10;

// Word 3.
constexpr BIT_FIELD CONTEXT_SEGMENT_SIZE = Bits(31, 16);
constexpr BIT_FIELD CONTEXT_L4_HEADER = Bits(15, 8);

constexpr uint32_t FCOE_HEADER_BYTES = 28;
constexpr uint32_t FCOE_TRAILER_BYTES = 8;  // CRC and end of frame, which the controller appends

constexpr uint32_t SA_AUTHENTICATE = 1;
constexpr uint32_t SA_ENCRYPT = 2;

// Receive descriptor, words 0 and 2.
constexpr uint32_t TYPE_IPSEC = 1u << 13 | 1u << 12;
constexpr BIT_FIELD TYPE_HASH = Bits(3, 0);
constexpr BIT_FIELD STATUS_SECURITY_ERROR = Bits(28, 27);
constexpr uint32_t STATUS_SECURITY = 1u << 17;

// The caller's flags: one for each security error code, from these on.
constexpr BIT_FIELD FLAGS_HASH_TYPE = Bits(26, 23);
constexpr uint32_t FLAGS_IPSEC_GOOD = 0x1'0000;
constexpr uint32_t FLAGS_MACSEC_GOOD = 0x1000;

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE | VEK_TRACE_DESCRIPTORS;

constexpr VEK_CAPABILITY_MASK kAllChecksums =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_SCTP_TX_CRC;

// Starts from zero, so that the results for several fields can be ORed into one word.
constexpr uint32_t Field(BIT_FIELD field, uint32_t bits) { return PutBits(0u, field, bits); }

// One common bit is enough. An empty mask gives false, on which callers rely when
// TransportChecksum answers 0 for IP alone.
bool IsOn(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK any) {
    return handle->EnabledOffloads & any;
}

bool Applies(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK offloads, uint16_t packets) {
    return IsOn(handle, offloads) && (handle->Configuration.Packet & packets);
}

// The offload for the packet's transport header; none for IP alone. TCP in a UDP tunnel has the
// same bits as SCTP, so the protocol decides.
VEK_CAPABILITY_MASK TransportChecksum(const VEK_ADAPTER_CONFIGURATION& packet) {
    if (!(packet.Packet & PACKET_TRANSPORT)) return 0;
    if (packet.L4Protocol == PROTOCOL_TCP) return VEK_CAPABILITY_TCP_CHECKSUM;
    return packet.L4Protocol == PROTOCOL_UDP ? VEK_CAPABILITY_UDP_CHECKSUM
                                             : VEK_CAPABILITY_SCTP_TX_CRC;
}

// The TCP checksum offload itself need not be on: mask 0x2000 (segmentation) is enough for a TCP
// packet. With a segment size of 0 the packet falls through to the plain checksums.
bool IsForSegmentation(VEK_ADAPTER_HANDLE handle) {
    return TransportChecksum(handle->Configuration) == VEK_CAPABILITY_TCP_CHECKSUM &&
           handle->Configuration.SegmentSize != 0 &&
           IsOn(handle, VEK_CAPABILITY_TSO | VEK_CAPABILITY_RSC);
}

void TraceWords(const char* name, const LORVEX_DESCRIPTOR& descriptor) {
    const uint32_t* word = descriptor.Word;
    VekDebugPrint(kTrace, "\n%s: LowPart: %08X, %08X\t HighPart: %08X, %08X\n", name, word[0],
                  word[1], word[2], word[3]);
}

uint32_t TcpOrNothing(const VEK_ADAPTER_CONFIGURATION& packet) {
    return packet.L4Protocol == PROTOCOL_TCP ? CONTEXT_TCP : 0;
}

// Only sets bits, so a second call for the same packet and transport changes nothing; the IPsec
// step calls it again after the checksum step. An Ipv4 value other than 1 leaves the IPv4 bit
// clear.
void DescribeHeaders(const VEK_ADAPTER_CONFIGURATION& packet, uint32_t transport,
                     LORVEX_DESCRIPTOR* context) {
    context->Word[0] |= Field(CONTEXT_MAC_HEADER, packet.MacHeaderLength) |
                        Field(CONTEXT_IP_HEADER, packet.IpHeaderLength);
    context->Word[2] |= CONTEXT | (packet.Ipv4 == 1 ? CONTEXT_IPV4 : 0) | transport;
}

void SetupSegmentation(const VEK_ADAPTER_CONFIGURATION& packet, LORVEX_DESCRIPTOR* data,
                       LORVEX_DESCRIPTOR* context) {
    // Without a payload there is no segment, and nothing would be sent.
    data->Word[2] |= LORVEX_TX_INSERT_FCS | (packet.PayloadLength != 0 ? LORVEX_TX_SEGMENT : 0);
    // Both checksum bits are set whatever checksum offloads are on, because each segment gets
    // headers of its own. A payload of 8000 bytes adds 0x300 | 8000 << 14.
    data->Word[3] |=
        DATA_IP_CHECKSUM | DATA_L4_CHECKSUM | Field(LORVEX_TX_PAYLOAD_LENGTH, packet.PayloadLength);
    // Segments of 1448 bytes behind a 20-byte TCP header give 0x05A8'1400.
    context->Word[3] |= Field(CONTEXT_SEGMENT_SIZE, packet.SegmentSize) |
                        Field(CONTEXT_L4_HEADER, packet.L4HeaderLength);
    DescribeHeaders(packet, TcpOrNothing(packet), context);
}

void SetupChecksums(VEK_ADAPTER_HANDLE handle, LORVEX_DESCRIPTOR* data,
                    LORVEX_DESCRIPTOR* context) {
    const VEK_ADAPTER_CONFIGURATION& packet = handle->Configuration;
    // For IP alone the mask is 0, so the transport bit stays clear.
    if (IsOn(handle, TransportChecksum(packet))) data->Word[3] |= DATA_L4_CHECKSUM;
    if (IsOn(handle, VEK_CAPABILITY_IPV4_CHECKSUM)) data->Word[3] |= DATA_IP_CHECKSUM;
    data->Word[2] |= LORVEX_TX_INSERT_FCS;
    // Goes by the protocol number alone, so an IP-only packet with protocol 2 is described as SCTP
    // too: over IPv4 its context gets 0x1400 in word 2.
    const bool sctp = packet.L4Protocol != PROTOCOL_TCP && packet.L4Protocol != PROTOCOL_UDP;
    DescribeHeaders(packet, sctp ? CONTEXT_SCTP : TcpOrNothing(packet), context);
    if (!IsOn(handle, VEK_CAPABILITY_CTSL3)) return;
    VekDebugPrint(kTrace, "Setting up IPSec in descriptor for CTSL3 header\n");
    data->Word[3] |= DATA_IPSEC;
    // For TCP over IPv4 with an 18-byte trailer, word 2 ends as 0x2020'2C12: the mark, ESP, TCP,
    // IPv4 and 0x12.
    context->Word[2] |= packet.EspTrailerLength | CONTEXT_ESP;
}

// Segmentation, the SCTP CRC and the checksums exclude each other.
VEK_STATUS SetupTransportOffload(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_DESCRIPTOR* data,
                                 LORVEX_DESCRIPTOR* context) {
    // Goes first because segmentation brings the checksums with it; the steps below would not set
    // the segment size.
    if (IsForSegmentation(handle)) {
        SetupSegmentation(handle->Configuration, data, context);
        return VEK_SUCCESS;
    }
    const VEK_CAPABILITY_MASK checksum = TransportChecksum(handle->Configuration);
    // The CRC has a function of its own, which depends on the controller. Its refusal ends this
    // step, without a fallback to the IPv4 checksum.
    if (checksum == VEK_CAPABILITY_SCTP_TX_CRC && IsOn(handle, checksum)) {
        return SetupSctpCrcOffload(handle, queue, data, context);
    }
    // The transport checksum needs no look at the packet bits, since TransportChecksum has already
    // picked the offload from them. The other two do. A UDP packet with just the IPv4 checksum on
    // still gets in through the last test, if its IP bits are set.
    if (Applies(handle, VEK_CAPABILITY_CTSL3, PACKET_IPSEC_HEADER) || IsOn(handle, checksum) ||
        Applies(handle, VEK_CAPABILITY_IPV4_CHECKSUM, PACKET_IP)) {
        SetupChecksums(handle, data, context);
        return VEK_SUCCESS;
    }
    return VEK_NOT_IMPLEMENTED;
}

void DescribeOuterHeaders(VEK_ADAPTER_HANDLE handle, LORVEX_DESCRIPTOR* data,
                          LORVEX_DESCRIPTOR* context) {
    const VEK_ADAPTER_CONFIGURATION& packet = handle->Configuration;
    // The V345A has this flag at bit 26 instead of bit 17.
    data->Word[2] |=
        handle->MacType == VEK_MAC_V345EM_A ? DATA_OUTER_HEADER_OF_V345A : DATA_OUTER_HEADER;
    // With both kinds set, the first one decides: 0x1820 adds 0x3'0000 to the word, 0x1020 just
    // 0x2'0000.
    if (packet.Packet & PACKET_FIRST_OUTER_KIND) data->Word[2] |= DATA_FIRST_OUTER_KIND;
    // A tunnel length of 0x1E and an outer IP header of 0x28 give 0x1E28'0000.
    context->Word[1] |= Field(CONTEXT_OUTER_IP_HEADER, packet.OuterIpHeaderLength) |
                        Field(CONTEXT_TUNNEL, packet.TunnelLength);
}

// The status bit does not say that the check succeeded. Callers read the error code as well and
// put it into the flags, while they return VEK_SUCCESS for a bad packet too.
bool HasPassedSecurity(VEK_ADAPTER_HANDLE handle, const LORVEX_DESCRIPTOR& descriptor) {
    return _VekLorvexIsLaterPort(handle) && (descriptor.Word[2] & STATUS_SECURITY);
}

}  // namespace

VEK_STATUS _VekLorvexSetupOffloadInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                        LORVEX_DESCRIPTOR* data, LORVEX_DESCRIPTOR* context,
                                        uint8_t* needs_context) {
    *needs_context = 1;
    // The early returns leave *needs_context at 1 with both descriptors untouched, so the status
    // has to be looked at first.
    const lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
    if (ring == nullptr || ring->transmit.descriptor_type != LORVEX_DESCRIPTORS_ADVANCED)
        return VEK_NOT_IMPLEMENTED;
    if (data == nullptr || context == nullptr) return VEK_INVALID_PARAMETER;

    // Each later step that runs replaces this status. A packet without a transport offload gives
    // VEK_NOT_IMPLEMENTED here, which turns into VEK_SUCCESS once MACsec or a time stamp has been
    // set up.
    VEK_STATUS status = SetupTransportOffload(handle, queue, data, context);
    // MACsec comes before IPsec, and a packet gets one of them at most. If MACsec is enabled but
    // not active, IPsec has its turn.
    if (IsOn(handle, VEK_CAPABILITY_LINKSEC) && handle->LinkSecActive != 0) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Enabling MacSec in Hw\n");
        status = SetupMacSecInDesc(handle, queue, data, context);
    } else if (IsOn(handle, VEK_CAPABILITY_IPSEC)) {
        VekDebugPrint(kTrace, "Setting up Ipsec offload in descriptor\n");
        status = _VekLorvexSetupIpSecInDesc(handle, queue, data, context);
    }
    if (IsOn(handle, VEK_CAPABILITY_TIME_SYNC)) {
        VekDebugPrint(kTrace, "Setting up Timesync offload in descriptor\n");
        status = _VekLorvexSetupTimeSyncInDesc(handle, queue, data, context);
    }
    if (IsOn(handle, VEK_CAPABILITY_BCN))
        status = _VekLorvexSetupBcnInDesc(handle, queue, data, context);
    // A shorter length, such as the 0 of a packet that is not FCoE, skips the step, so that its
    // refusal does not replace the status of the steps before.
    if (IsOn(handle, VEK_CAPABILITY_FCOE) &&
        handle->Configuration.FcoeFrameLength >= FCOE_TRAILER_BYTES) {
        VekDebugPrint(kTrace, "Setting up Fcoe CRC offload in descriptor\n");
        status = SetupFcoeCrcOffload(handle, queue, data, context);
    }
    // Outer headers matter just to checksums and segmentation. IsForSegmentation is asked
    // separately, because it can hold with the checksum offloads off.
    if ((handle->Configuration.Packet & (PACKET_FIRST_OUTER_KIND | PACKET_SECOND_OUTER_KIND)) &&
        (IsOn(handle, kAllChecksums) || IsForSegmentation(handle))) {
        DescribeOuterHeaders(handle, data, context);
    }
    // MACsec and time stamps alone have nothing to say in one.
    *needs_context = (context->Word[2] & CONTEXT) == CONTEXT;
    return status;
}

VEK_STATUS SetupSctpCrcOffload(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_DESCRIPTOR* data,
                               LORVEX_DESCRIPTOR* context) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "In SetupSctpCrcOffload function\n");
    if (data == nullptr || context == nullptr) return VEK_INVALID_PARAMETER;
    // Comes before the first write, so a refusal leaves both descriptors as they were.
    if (handle->MacType < VEK_MAC_V129) return VEK_NOT_IMPLEMENTED;
    DescribeHeaders(handle->Configuration, CONTEXT_SCTP, context);
    TraceWords("ContextDesc", *context);
    // The CRC is requested with the same bit as a TCP or UDP checksum. It is the SCTP bit in the
    // context that tells them apart.
    data->Word[3] |=
        DATA_L4_CHECKSUM | (IsOn(handle, VEK_CAPABILITY_IPV4_CHECKSUM) ? DATA_IP_CHECKSUM : 0);
    data->Word[2] |= LORVEX_TX_INSERT_FCS;
    TraceWords("DataDesc", *data);
    return VEK_SUCCESS;
}

VEK_STATUS SetupFcoeCrcOffload(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_DESCRIPTOR* data,
                               LORVEX_DESCRIPTOR* context) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "In SetupFcoeCrcOffload function\n");
    if (data == nullptr || context == nullptr) return VEK_INVALID_PARAMETER;
    if (handle->MacType < VEK_MAC_V129) return VEK_NOT_IMPLEMENTED;
    const VEK_ADAPTER_CONFIGURATION& packet = handle->Configuration;
    // Repeats the caller's test for those who call this function directly: the unsigned
    // subtraction below would wrap for a length under 8.
    if (packet.FcoeFrameLength < FCOE_TRAILER_BYTES) return VEK_INVALID_PARAMETER;
    const uint32_t length = packet.FcoeFrameLength - FCOE_TRAILER_BYTES;

    // A described length of 608 leaves 600 bytes without the trailer. The field has nine bits, so
    // it holds 600 % 512 = 88.
    context->Word[0] |=
        Field(CONTEXT_MAC_HEADER, FCOE_HEADER_BYTES) | Field(CONTEXT_FCOE_LENGTH, length);
    context->Word[1] |= CONTEXT_FCOE_DELIMITERS;
    context->Word[2] |= CONTEXT | CONTEXT_FCOE;
    TraceWords("ContextDesc", *context);
    data->Word[2] |= LORVEX_TX_ADVANCED | LORVEX_TX_INSERT_FCS | LORVEX_TX_END_OF_PACKET |
                     LORVEX_TX_KIND_DATA | packet.PayloadLength;
    data->Word[3] |= DATA_CHECK_CONTEXT | Field(LORVEX_TX_PAYLOAD_LENGTH, length);
    TraceWords("DataDesc", *data);
    return VEK_SUCCESS;
}

// Needs no context descriptor: `context` is not used and may be null.
VEK_STATUS SetupMacSecInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_DESCRIPTOR* data,
                             LORVEX_DESCRIPTOR* context) {
    if (data == nullptr) return VEK_INVALID_PARAMETER;
    if (handle->MacType < VEK_MAC_V129) return VEK_NOT_IMPLEMENTED;
    data->Word[2] |= DATA_MACSEC;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Tx Desc in SetupMacSecInDesc function: ");
    _VekDumpDescriptor(data, 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetupIpSecInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                      LORVEX_DESCRIPTOR* data, LORVEX_DESCRIPTOR* context) {
    if (data == nullptr || context == nullptr) return VEK_INVALID_PARAMETER;
    if (!_VekLorvexIsLaterPort(handle)) return VEK_NOT_IMPLEMENTED;
    const VEK_ADAPTER_CONFIGURATION& packet = handle->Configuration;
    data->Word[3] |= DATA_IPSEC;

    // The checksum step may have filled these in for CTSL3. Since bits are otherwise only added, a
    // stale ESP or encryption bit would survive into a packet whose association does not ask for
    // it.
    context->Word[2] &= ~(CONTEXT_IPV4 | CONTEXT_TCP | CONTEXT_ESP | CONTEXT_ENCRYPT);
    DescribeHeaders(packet, TcpOrNothing(packet), context);
    VEK_IPSEC_ASSOCIATION association;
    // Has to run before Mode is read below: the call gets `association` to fill in, and its return
    // value goes into word 1.
    context->Word[1] |= VekGetCurrentIpSecSa(handle, &association);
    context->Word[2] |= packet.EspTrailerLength;
    // Encryption needs both bits, authentication the ESP bit alone; another mode sets neither. TCP
    // over IPv4 with Mode 2 and an 18-byte trailer gives 0x2020'6C12.
    if (association.Mode == SA_ENCRYPT) context->Word[2] |= CONTEXT_ESP | CONTEXT_ENCRYPT;
    if (association.Mode == SA_AUTHENTICATE) context->Word[2] |= CONTEXT_ESP;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetupTimeSyncInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                         LORVEX_DESCRIPTOR* data, LORVEX_DESCRIPTOR* context) {
    if (data == nullptr) return VEK_INVALID_PARAMETER;
    if (handle->MacType < VEK_MAC_V129) return VEK_NOT_IMPLEMENTED;
    uint32_t* word = data->Word;
    // Everything is in the data descriptor, so `context` is not used here and may be null.
    word[2] |= DATA_TIME_STAMP;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "Timesync Tx Desc - Lower: 0x%08x'%08x  Upper: 0x%08x'%08x\n", word[1], word[0],
                  word[3], word[2]);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetupBcnInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                    LORVEX_DESCRIPTOR* data, LORVEX_DESCRIPTOR* context) {
    if (data == nullptr || context == nullptr) return VEK_INVALID_PARAMETER;
    context->Word[2] |= CONTEXT;
    if (handle->MacType < VEK_MAC_V129) return VEK_NOT_IMPLEMENTED;
    // No lengths are added to the context. If no other step has filled it, it holds nothing but
    // its mark, 0x2020'0000 in word 2.
    data->Word[3] |= DATA_CHECK_CONTEXT;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Tx Desc: ");
    _VekDumpDescriptor(data, 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetRxIpSecStatus(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                      const LORVEX_DESCRIPTOR* const* descriptor, uint32_t* flags) {
    // The caller passes the address of its descriptor pointer. Neither level is checked, so both
    // must be valid.
    const LORVEX_DESCRIPTOR& found = **descriptor;
    // Needs the security status and one of the IPsec type bits. Error code 0 then adds 0x1'0000 to
    // the flags, and code 1 adds 0x2'0000.
    if (!HasPassedSecurity(handle, found) || !(found.Word[0] & TYPE_IPSEC)) return VEK_NOT_ENABLED;
    *flags |= FLAGS_IPSEC_GOOD << GetBits(found.Word[2], STATUS_SECURITY_ERROR);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetRxMacSecStatus(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                       const LORVEX_DESCRIPTOR* const* descriptor,
                                       uint32_t* flags) {
    const LORVEX_DESCRIPTOR& found = **descriptor;
    // Does not look at the packet's type in word 0, unlike the IPsec function. Error code 2 adds
    // 0x4000 to the flags.
    if (!HasPassedSecurity(handle, found)) return VEK_NOT_ENABLED;
    _VekLorvexDumpRxDescriptor(found, VEK_TRACE_DIAGNOSTICS);
    *flags |= FLAGS_MACSEC_GOOD << GetBits(found.Word[2], STATUS_SECURITY_ERROR);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetRxRssStatus(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                    const LORVEX_DESCRIPTOR* const* descriptor, uint32_t* flags) {
    const LORVEX_DESCRIPTOR& found = **descriptor;
    const uint32_t type = GetBits(found.Word[0], TYPE_HASH);
    // Type 0 means that there is no hash. LastReceiveHash then keeps the value of an earlier
    // packet, so it belongs to this one only after VEK_SUCCESS. Type 1 adds 0x80'0000 to the
    // flags.
    if (!_VekLorvexIsLaterPort(handle) || type == 0) return VEK_NOT_ENABLED;
    *flags |= Field(FLAGS_HASH_TYPE, type);
    handle->LastReceiveHash = found.Word[1];
    return VEK_SUCCESS;
}

void _VekLorvexDumpRxDescriptor(const LORVEX_DESCRIPTOR& descriptor,
                                VEK_DEBUG_MASK status_categories) {
    constexpr VEK_DEBUG_MASK kCategories = VEK_TRACE_DIAGNOSTICS | VEK_TRACE_DESCRIPTORS;
    const uint32_t* word = descriptor.Word;
    VekDebugPrint(kCategories, "RxDescriptor: \n");
    VekDebugPrint(kCategories, "LowPart: %08X, %08X\n", word[0], word[1]);
    VekDebugPrint(kCategories, "HighPart: %08X, %08X\n", word[2], word[3]);
    // Word 2 is printed a second time, under the caller's categories, so that the status can show
    // up where the full dump is filtered out.
    VekDebugPrint(status_categories, "StatusError = %08X\n", word[2]);
}
