#include "module0/traffic/k30x_transmit_offloads.h"

#include "module0/traffic/k30x_ring_access.h"

namespace {

// Data descriptor, word 2.
constexpr uint32_t DATA_EXTENDED_LINKSEC = 0x1000'0000;
constexpr uint32_t DATA_ADVANCED_TIME_STAMP = 0x0008'0000;
constexpr uint32_t DATA_ADVANCED_LINKSEC = 0x0004'0000;
// Word 3.
constexpr uint32_t DATA_IPSEC = 0x400;
constexpr uint32_t DATA_TRANSPORT_CHECKSUM = 0x200;
constexpr uint32_t DATA_IP_CHECKSUM = 0x100;
constexpr uint32_t DATA_USE_CONTEXT = 0x80;
constexpr uint32_t DATA_EXTENDED_TIME_STAMP = 0x10;

// Extended context, words 0 and 1: the IP checksum and that of TCP or UDP.
constexpr BIT_FIELD CHECKSUM_LAST = Bits(31, 16);
constexpr BIT_FIELD CHECKSUM_PLACE = Bits(15, 8);
constexpr BIT_FIELD CHECKSUM_FIRST = Bits(7, 0);
// Word 2.
constexpr uint32_t EXTENDED_SNAP = 0x4000'0000;
constexpr BIT_FIELD EXTENDED_IPV4 = Bits(25, 25);
constexpr BIT_FIELD EXTENDED_TCP = Bits(24, 24);

// Advanced context, word 0.
constexpr BIT_FIELD ADVANCED_MAC_LENGTH = Bits(15, 9);
constexpr BIT_FIELD ADVANCED_IP_LENGTH = Bits(7, 0);
// Word 2.
constexpr BIT_FIELD ADVANCED_ENCRYPT = Bits(14, 14);
constexpr BIT_FIELD ADVANCED_ESP = Bits(13, 13);
constexpr BIT_FIELD ADVANCED_SCTP = Bits(12, 12);
constexpr BIT_FIELD ADVANCED_TCP = Bits(11, 11);
constexpr BIT_FIELD ADVANCED_IPV4 = Bits(10, 10);
constexpr uint32_t ADVANCED_SNAP = 0x200;

// Word 3 of both.
constexpr BIT_FIELD SEGMENT_SIZE = Bits(31, 16);
constexpr BIT_FIELD HEADER_LENGTH = Bits(15, 8);  // extended: of all headers; advanced: of TCP's

constexpr uint16_t kProtocolTcp = 1;
constexpr uint16_t kProtocolSctp = 2;
constexpr uint32_t kModeAuthenticate = 1;
constexpr uint32_t kModeEncrypt = 2;

constexpr uint32_t kTcpOffloads = VEK_CAPABILITY_TSO | VEK_CAPABILITY_TCP_CHECKSUM;
constexpr uint32_t kIpOffloads = kTcpOffloads | VEK_CAPABILITY_IPV4_CHECKSUM;

bool IsTcp(const VEK_ADAPTER_CONFIGURATION& layout) { return layout.L4Protocol == kProtocolTcp; }
bool IsSctp(const VEK_ADAPTER_CONFIGURATION& layout) { return layout.L4Protocol == kProtocolSctp; }

// The checksums and the segmentation that are on and serve the packet. Its kinds are the same for
// SCTP and for TCP in a tunnel of UDP.
uint32_t ChecksumOffloadsFor(VEK_ADAPTER_HANDLE handle) {
    const VEK_ADAPTER_CONFIGURATION& layout = handle->Configuration;
    uint32_t serving = layout.Packet & K30X_PACKET_IPV4 ? VEK_CAPABILITY_IPV4_CHECKSUM : 0;
    if (IsTcp(layout)) serving |= kTcpOffloads;
    if (IsSctp(layout)) serving |= VEK_CAPABILITY_SCTP_TX_CRC;
    return handle->EnabledOffloads & serving;
}

// Without a payload there is no segment, and nothing would be sent.
bool IsSegmented(const VEK_ADAPTER_CONFIGURATION& layout, uint32_t offloads) {
    return (offloads & VEK_CAPABILITY_TSO) && layout.PayloadLength != 0;
}

void DescribeHeaders(const VEK_ADAPTER_CONFIGURATION& layout, VEK_K30X_DESCRIPTOR* context) {
    uint32_t* word = context->Word;
    word[0] = PutBits(word[0], ADVANCED_MAC_LENGTH, layout.MacHeaderLength);
    word[0] = PutBits(word[0], ADVANCED_IP_LENGTH, layout.IpHeaderLength);
    word[2] = PutBits(word[2], ADVANCED_IPV4, layout.Ipv4 == 1);
    word[2] = PutBits(word[2], ADVANCED_TCP, IsTcp(layout));
    word[2] |= K30X_TX_ADVANCED_CONTEXT;
}

uint32_t SegmentationWord(const VEK_ADAPTER_CONFIGURATION& layout, uint32_t header_length) {
    return PutBits(PutBits(0u, SEGMENT_SIZE, layout.SegmentSize), HEADER_LENGTH, header_length);
}

void TraceParts(const char* name, const VEK_K30X_DESCRIPTOR& descriptor) {
    const uint32_t* word = descriptor.Word;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS | VEK_TRACE_RECEIVE | VEK_TRACE_TRANSMIT,
                  "\n%s: LowPart: %08X, %08X\t HighPart: %08X, %08X\n", name, word[1], word[0],
                  word[3], word[2]);
}

void TraceData(const VEK_K30X_DESCRIPTOR* data) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Tx Desc: ");
    _VekDumpDescriptor(data, K30X_SHORT_DESCRIPTOR);
}

void SetupAdvancedChecksums(const VEK_ADAPTER_CONFIGURATION& layout, uint32_t offloads,
                            VEK_K30X_DESCRIPTOR* data, VEK_K30X_DESCRIPTOR* context) {
    data->Word[2] |= K30X_TX_INSERT_CRC;
    if ((offloads & kIpOffloads) && layout.Ipv4 == 1) data->Word[3] |= DATA_IP_CHECKSUM;
    // Those of TCP and UDP come with IP's too.
    if ((layout.Packet & (K30X_PACKET_TCP | K30X_PACKET_UDP)) &&
        (!IsSctp(layout) || (offloads & VEK_CAPABILITY_SCTP_TX_CRC))) {
        data->Word[3] |= DATA_TRANSPORT_CHECKSUM;
    }
    DescribeHeaders(layout, context);
    context->Word[2] = PutBits(context->Word[2], ADVANCED_SCTP, IsSctp(layout));
    if (IsSegmented(layout, offloads)) {
        data->Word[2] |= K30X_TX_ADVANCED_SEGMENT;
        data->Word[3] = PutBits(data->Word[3], K30X_TX_PAYLOAD_LENGTH, layout.PayloadLength);
        context->Word[3] |= SegmentationWord(layout, layout.L4HeaderLength);
        if (layout.LlcSnap == 1) context->Word[2] |= ADVANCED_SNAP;
    }
    TraceParts("DataDesc", *data);
    TraceParts("ContextDesc", *context);
}

void SetupExtendedChecksums(const VEK_ADAPTER_CONFIGURATION& layout, uint32_t offloads,
                            VEK_K30X_DESCRIPTOR* data, VEK_K30X_DESCRIPTOR* context) {
    data->Word[2] |=
        K30X_TX_EXTENDED_DATA | K30X_TX_REPORT_STATUS | K30X_TX_INSERT_CRC | K30X_TX_END_OF_PACKET;
    if (layout.Ipv4 == 1) data->Word[3] |= DATA_IP_CHECKSUM;
    if (offloads & kTcpOffloads) data->Word[3] |= DATA_TRANSPORT_CHECKSUM;

    const uint32_t ip_end = layout.MacHeaderLength + layout.IpHeaderLength;
    const uint32_t ip_checksum = layout.MacHeaderLength + layout.Reserved2;
    uint32_t* word = context->Word;
    word[0] = PutBits(0u, CHECKSUM_FIRST, layout.MacHeaderLength) |
              PutBits(0u, CHECKSUM_PLACE, ip_checksum) | PutBits(0u, CHECKSUM_LAST, ip_end - 1);
    word[1] = PutBits(0u, CHECKSUM_FIRST, layout.TcpHeaderOffset) |
              PutBits(0u, CHECKSUM_PLACE, layout.TcpChecksumOffset);
    word[2] = PutBits(word[2], EXTENDED_IPV4, layout.Ipv4 == 1);
    word[2] = PutBits(word[2], EXTENDED_TCP, IsTcp(layout));
    word[2] |= K30X_TX_EXTENDED_CONTEXT;
    if (IsSegmented(layout, offloads)) {
        data->Word[2] |= K30X_TX_EXTENDED_SEGMENT;
        word[2] |= K30X_TX_EXTENDED_SEGMENT | layout.PayloadLength;
        word[3] |= SegmentationWord(layout, ip_end + layout.L4HeaderLength);
        if (layout.LlcSnap == 1) word[2] |= EXTENDED_SNAP;
    }
    K30xTraceDescriptor("Context Desc:", *context);
}

VEK_STATUS SetupLinkSec(VEK_MAC_TYPE index, VEK_K30X_DESCRIPTOR* data) {
    if (index == K30X_K366) {
        data->Word[2] |= DATA_ADVANCED_LINKSEC;
    } else if (index >= K30X_QXV10 && index <= K30X_ZWBR) {
        data->Word[2] |= DATA_EXTENDED_LINKSEC;
    } else {
        return VEK_NOT_IMPLEMENTED;
    }
    TraceData(data);
    return VEK_SUCCESS;
}

VEK_STATUS SetupIpSec(VEK_ADAPTER_HANDLE handle, VEK_K30X_DESCRIPTOR* data,
                      VEK_K30X_DESCRIPTOR* context) {
    if (handle->MacType != K30X_K366) return VEK_NOT_IMPLEMENTED;
    data->Word[3] |= DATA_IPSEC;
    DescribeHeaders(handle->Configuration, context);
    VEK_IPSEC_ASSOCIATION association;
    uint32_t* word = context->Word;
    word[1] |= VekGetCurrentIpSecSa(handle, &association);
    word[2] |= handle->Configuration.EspTrailerLength;
    const bool encrypts = association.Mode == kModeEncrypt;
    word[2] = PutBits(word[2], ADVANCED_ESP, encrypts || association.Mode == kModeAuthenticate);
    word[2] = PutBits(word[2], ADVANCED_ENCRYPT, encrypts);
    return VEK_SUCCESS;
}

VEK_STATUS SetupTimeStamp(VEK_MAC_TYPE index, VEK_K30X_DESCRIPTOR* data) {
    if (index >= K30X_K366) {
        data->Word[2] |= DATA_ADVANCED_TIME_STAMP;
    } else if (K30xIsOneOf(index, K30X_K364, K30X_QXV10)) {
        data->Word[3] |= DATA_EXTENDED_TIME_STAMP;
    } else {
        return VEK_NOT_IMPLEMENTED;
    }
    K30xTraceDescriptor("Timesync Tx Desc -", *data);
    return VEK_SUCCESS;
}

VEK_STATUS SetupCongestionTag(VEK_MAC_TYPE index, VEK_K30X_DESCRIPTOR* data,
                              VEK_K30X_DESCRIPTOR* context) {
    context->Word[2] |= K30X_TX_ADVANCED_CONTEXT;
    if (index != K30X_K366) return VEK_NOT_IMPLEMENTED;
    data->Word[3] |= DATA_USE_CONTEXT;
    TraceData(data);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekK30xSetupOffloadDescriptors(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           VEK_K30X_DESCRIPTOR* data, VEK_K30X_DESCRIPTOR* context,
                                           bool* context_needed) {
    if (data == nullptr || context == nullptr) return VEK_INVALID_PARAMETER;
    *context_needed = false;
    const VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (control == nullptr || control->descriptor_type != K30X_DESCRIPTOR_ADVANCED) {
        return VEK_SUCCESS;
    }
    const uint32_t offloads = handle->EnabledOffloads;
    VEK_STATUS status = VEK_SUCCESS;
    if (ChecksumOffloadsFor(handle) != 0) {
        status = _VekK30xSetupChecksumContext(handle, data, context, context_needed);
    }
    if ((offloads & VEK_CAPABILITY_LINKSEC) && handle->LinkSecActive != 0) {
        status = SetupLinkSec(handle->MacType, data);
    } else if (offloads & VEK_CAPABILITY_IPSEC) {
        status = SetupIpSec(handle, data, context);
        if (status == VEK_SUCCESS) *context_needed = true;
    }
    if (offloads & VEK_CAPABILITY_TIME_SYNC) status = SetupTimeStamp(handle->MacType, data);
    if (offloads & VEK_CAPABILITY_BCN) {
        status = SetupCongestionTag(handle->MacType, data, context);
        if (status == VEK_SUCCESS) *context_needed = true;
    }
    return status;
}

VEK_STATUS _VekK30xSetupChecksumContext(VEK_ADAPTER_HANDLE handle, VEK_K30X_DESCRIPTOR* data,
                                        VEK_K30X_DESCRIPTOR* context, bool* context_needed) {
    if (K30xHasAdvancedDescriptors(handle->MacType)) {
        SetupAdvancedChecksums(handle->Configuration, ChecksumOffloadsFor(handle), data, context);
    } else if (K30xHasExtendedDescriptors(handle->MacType)) {
        SetupExtendedChecksums(handle->Configuration, ChecksumOffloadsFor(handle), data, context);
    } else {
        return VEK_NOT_IMPLEMENTED;
    }
    *context_needed = true;
    return VEK_SUCCESS;
}
