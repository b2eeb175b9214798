#include "packets/assembly.h"

#include <algorithm>
#include <span>

#include "packets/byte_order.h"
#include "packets/checksums.h"
#include "packets/fixed_frames.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "packets/sctp.h"
#include "packets/tags.h"
#include "tulm/test_support.h"
#include "vek/device.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kShortestFrame = 64;
// Behind any options, a slot remembers here which checksum the last build stored in its header.
constexpr uint32_t kStoredChecksum = sizeof(TULM_HEADER_SLOT::Header) - 2;

std::span<TULM_HEADER_SLOT> ChainOf(TULM_ADAPTER_NODE* adapter) {
    return {adapter->PacketContext->Slots, _TulmCountPacketHeaders(adapter->PacketContext)};
}

bool HasOffload(const TULM_ADAPTER_NODE* adapter, VEK_CAPABILITY_MASK any) {
    return (VekGetEnabledOffloads(adapter->VekHandle) & any) != 0;
}

bool AppendsCrc(const TULM_HEADER_SLOT& slot) {
    return slot.AppendCrc &&
           IsOneOf(slot.Type, TULM_HEADER_PLAIN, TULM_HEADER_ETHERNET, TULM_HEADER_SNAP,
                   TULM_HEADER_VLAN, TULM_HEADER_VLAN_SNAP, TULM_HEADER_8023);
}

// 0 for a header without a 16-bit checksum.
uint32_t ChecksumField(uint32_t type) {
    if (type == TULM_HEADER_IPV4) return IPV4_CHECKSUM;
    return type == TULM_HEADER_TCP ? TCP_CHECKSUM : type == TULM_HEADER_UDP ? UDP_CHECKSUM : 0;
}

void StoreChecksum(TULM_HEADER_SLOT& slot, uint8_t* header, uint16_t checksum) {
    Put16(header + ChecksumField(slot.Type), checksum);
    Put16(slot.Header + ChecksumField(slot.Type), checksum);
    Put16(slot.Header + kStoredChecksum, checksum);
}

void ForgetLastBuild(TULM_HEADER_SLOT& slot) {
    if (slot.ChunkBytes == 0) slot.ChunkCount = 0;
    const uint32_t field = ChecksumField(slot.Type);
    if (field == 0) return;
    if (Get16(slot.Header + field) == Get16(slot.Header + kStoredChecksum))
        Put16(slot.Header + field, 0);
    Put16(slot.Header + kStoredChecksum, 0);
}

VEK_STATUS ComputeHeaderLength(TULM_ADAPTER_NODE* adapter, uint32_t index) {
    TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    TULM_HEADER_SLOT& slot = context->Slots[index];
    const bool tagged =
        IsIp(slot.Type) && HasOffload(adapter, VEK_CAPABILITY_CTSL3 | VEK_CAPABILITY_SIA);
    uint32_t length = _TulmGetDefaultHeaderLength(slot.Type);
    switch (slot.Type) {
        case TULM_HEADER_PLAIN:
            length = ETHERNET_BYTES;
            break;
        case TULM_HEADER_8023_RESERVED:
            return VEK_NOT_IMPLEMENTED;
        case TULM_HEADER_IPV4:
        case TULM_HEADER_TCP:
            if (_TulmGetOptionLength(slot) > MAX_OPTION_BYTES)
                return _TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
            if (!tagged) length += _TulmGetOptionLength(slot);
            break;
        case TULM_HEADER_IPV6:
            if (slot.HasExtensions && !tagged) length += slot.ExtensionLength;
            break;
        case TULM_HEADER_AH:
            if (_TulmGetHeaderType(context, index + 1) != TULM_HEADER_IPV4) length = AH_IPV6_BYTES;
            break;
        case TULM_HEADER_SCTP:
            length += slot.ChunkBytes;
            break;
        case TULM_HEADER_RPC_CALL:
        case TULM_HEADER_RPC_REPLY:
            length = _TulmGetRpcLength(context, index);
            break;
        case TULM_HEADER_SIA:
            length = _TulmFindIpHeaderOffset(adapter, VEK_CAPABILITY_SIA);
            break;
        case TULM_HEADER_CTSL2:
            length = _TulmFindIpHeaderOffset(adapter, VEK_CAPABILITY_CTSL2);
            break;
        case TULM_HEADER_CTSL3:
            length = _TulmFindIpHeaderOffset(adapter, VEK_CAPABILITY_CTSL3);
            break;
        default:
            break;
    }
    if (length == 0 || length > UINT16_MAX + SCTP_BYTES)
        return _TulmMakeStatus(TULM_HEADER_TYPE_INVALID);
    slot.Length = length;
    return VEK_SUCCESS;
}

VEK_STATUS ComputeHeaderLengths(TULM_ADAPTER_NODE* adapter, uint32_t* total) {
    const auto chain = ChainOf(adapter);
    *total = 0;
    for (uint32_t i = 0; i < chain.size(); ++i) {
        const VEK_STATUS status = ComputeHeaderLength(adapter, i);
        if (status != VEK_SUCCESS) return status;
        *total += chain[i].Length;
    }
    return VEK_SUCCESS;
}

void SetHeaderLengthFields(TULM_ADAPTER_NODE* adapter, uint32_t payload) {
    const auto chain = ChainOf(adapter);
    uint32_t inside = payload;
    for (uint32_t i = 0; i < chain.size(); ++i) {
        uint8_t* header = chain[i].Header;
        const uint32_t length = chain[i].Length, whole = inside + length;
        // An 802.3 length counts the padding that the frame will get.
        const uint32_t padded =
            inside + (i + 1 == chain.size() ? kShortestFrame - std::min(whole, kShortestFrame) : 0);
        switch (chain[i].Type) {
            case TULM_HEADER_PLAIN:
            case TULM_HEADER_8023:
                Put16(header + MAC_TYPE, padded);
                break;
            case TULM_HEADER_SNAP:
                Put16(header + MAC_TYPE, padded + LLC_SNAP_BYTES);
                break;
            case TULM_HEADER_VLAN_SNAP:
                Put16(header + VLAN_TYPE, padded + LLC_SNAP_BYTES);
                break;
            case TULM_HEADER_ETHERNET:
            case TULM_HEADER_VLAN:
                Put16(header + length - 2, _TulmGetEtherTypeForSlot(adapter->PacketContext, i));
                break;
            case TULM_HEADER_PTP:
                Put16(header + PTP_LENGTH, whole);
                break;
            case TULM_HEADER_IPV4:
                Put16(header, (Get16(header) & 0xF0FF) | length / 4 << 8);
                Put16(header + IPV4_LENGTH, whole);
                break;
            case TULM_HEADER_IPV6:
                Put16(header + IPV6_LENGTH, whole - IPV6_BYTES);
                break;
            case TULM_HEADER_AH:
                header[AH_LENGTH] = length / 4 - 2;
                break;
            case TULM_HEADER_TCP:
                Put16(header + TCP_FLAGS, (Get16(header + TCP_FLAGS) & 0x0FFF) | length / 4 << 12);
                break;
            case TULM_HEADER_UDP:
                Put16(header + UDP_LENGTH, whole);
                break;
            case TULM_HEADER_RPC_CALL:
                Put32(header + RPC_CALL_DATA_LENGTH, inside);
                break;
            case TULM_HEADER_RPC_REPLY:
                Put32(header + RPC_REPLY_DATA_LENGTH, inside);
                break;
            default:
                break;
        }
        inside = whole;
    }
}

// *inner is the number of headers inside the tunnel, 0 without one.
bool FindTunnel(std::span<const TULM_HEADER_SLOT> chain, const uint8_t* frame, uint32_t* inner) {
    *inner = 0;
    for (const TULM_HEADER_SLOT& slot : chain) {
        if (!IsOneOf(slot.Type, TULM_HEADER_NVGRE, TULM_HEADER_VXLAN)) continue;
        const uint32_t outer = slot.Type == TULM_HEADER_NVGRE ? 3 : 4;
        if (chain.size() < outer || _TulmFindTunnelPayload(frame) == 0) return false;
        *inner = chain.size() - outer;
        break;
    }
    return true;
}

// Works outwards, and converts each header once its checksum stands: a sum covers what is inside
// its header as the wire will carry it. False for a TCP or UDP header without IP around it.
bool ComputeChecksumsAndConvert(TULM_ADAPTER_NODE* adapter, uint8_t* frame, uint32_t header_bytes,
                                uint32_t length, uint32_t tunneled) {
    const auto chain = ChainOf(adapter);
    uint8_t* header = frame + header_bytes;
    uint8_t* end = frame + length;  // moves behind each appended CRC
    bool sctp_crc = true;
    for (uint32_t i = 0; i < chain.size(); ++i) {
        TULM_HEADER_SLOT& slot = chain[i];
        header -= slot.Length;
        const uint32_t rest = frame + length - header;
        if (i == tunneled) sctp_crc = true;

        if (slot.Type == TULM_HEADER_IPV4 && slot.ComputeChecksum) {
            StoreChecksum(slot, header, _TulmSumIpv4Header(header));
        } else if (IsOneOf(slot.Type, TULM_HEADER_TCP, TULM_HEADER_UDP)) {
            const uint8_t* ip = header;
            uint32_t outer = i;
            do {
                if (++outer == chain.size()) return false;
                ip -= chain[outer].Length;
            } while (!IsIp(chain[outer].Type));
            const bool ipv6 = chain[outer].Type == TULM_HEADER_IPV6;
            if (slot.Type == TULM_HEADER_TCP) {
                // Without a payload there is no segment whose length the hardware would add.
                const bool whole =
                    slot.ChecksumMode == TCP_SUM_PSEUDO_NO_LENGTH && rest == slot.Length;
                StoreChecksum(slot, header,
                              _TulmSumTcp(ip, ipv6, header, rest,
                                          whole ? TCP_SUM_PSEUDO : slot.ChecksumMode));
            } else {
                StoreChecksum(slot, header, _TulmSumUdp(ip, ipv6, header, !slot.ComputeChecksum));
                sctp_crc = slot.ComputeChecksum;
            }
        }

        _TulmSwapSlotHeader(adapter->PacketContext, i, header, true);

        if (slot.Type == TULM_HEADER_SCTP) {
            // The tunnel offload tests need a CRC that is wrong unless the hardware inserts it.
            const bool offloaded = i < tunneled && HasOffload(adapter, VEK_CAPABILITY_SCTP_TX_CRC);
            const uint32_t crc = sctp_crc && !offloaded ? _TulmSumSctp(header, rest) : 0;
            PutBig32(header + SCTP_CHECKSUM, crc);
            Put32(slot.Header + SCTP_CHECKSUM, crc);
        } else if (AppendsCrc(slot)) {
            Put32(end, TulmCalculateCrc32(header, end - header));
            end += CRC_BYTES;
        }
    }
    return true;
}

uint32_t ChooseSize(TULM_TXRX_PARAMETERS* parameters, uint32_t shortest, bool sctp) {
    if (!parameters->GenerateRandomPacketSize) return std::max(parameters->PacketSize, shortest);
    if (sctp) return shortest;
    const uint32_t size = _TulmGetRandomPacketSize(parameters);
    if (size >= shortest) return size;
    parameters->MinRandomPacketSize = shortest;
    return size + shortest;
}

uint32_t LeaveRoomForTrailer(const TULM_TXRX_PARAMETERS* parameters, uint32_t size) {
    const bool trailer = IsOneOf(PacketTypeOf(parameters->PacketFormat), TULM_PACKET_TCP_CTSL3,
                                 TULM_PACKET_UDP_CTSL3, TULM_HEADER_AH, TULM_HEADER_ESP);
    if (!trailer || uint64_t{size} + MAX_TRAILER_BYTES <= parameters->MaxRandomPacketSize)
        return size;
    return size - std::min(size, MAX_TRAILER_BYTES);
}

uint16_t Invalid() {
    (void)_TulmMakeStatus(TULM_PACKET_VALIDATION_FAILED);
    return 0;
}

uint16_t Assemble(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                  const uint8_t* data, uint16_t data_length, uint8_t* frame, uint32_t size,
                  uint32_t room) {
    const auto chain = ChainOf(adapter);
    std::ranges::for_each(chain, ForgetLastBuild);
    room -= CRC_BYTES * std::ranges::count_if(chain, AppendsCrc);

    uint32_t header_bytes;
    if (ComputeHeaderLengths(adapter, &header_bytes) != VEK_SUCCESS) return 0;
    TULM_HEADER_SLOT* sctp = _TulmFindPacketHeader(adapter, TULM_HEADER_SCTP);
    if (sctp != nullptr && header_bytes > room) {
        _TulmTrimSctpChunks(sctp, room - std::min(room, header_bytes - sctp->ChunkBytes));
        (void)ComputeHeaderLengths(adapter, &header_bytes);
    }
    if (header_bytes > room) return Invalid();
    size = std::clamp(LeaveRoomForTrailer(parameters, size), header_bytes, room);
    std::memset(frame, 0, size);
    const uint32_t length = sctp != nullptr ? header_bytes : size;  // chunks are header bytes

    SetHeaderLengthFields(adapter, length - header_bytes);
    const uint32_t written = _TulmCopyHeadersToPacket(adapter, frame, length);
    if (written != header_bytes) {
        VekDebugPrint(
            VEK_TRACE_ERROR,
            "Validation Error: CurrentLengthOfPacket = %d, CurrentTotalHeaderLength = %d\n",
            written, header_bytes);
        return Invalid();
    }
    _TulmFillPacketPayload(adapter, TulmDataPattern(parameters->PacketFormat), frame + header_bytes,
                           length - header_bytes, data, data_length);

    uint32_t tunneled;
    if (!FindTunnel(chain, frame, &tunneled)) return Invalid();
    return ComputeChecksumsAndConvert(adapter, frame, header_bytes, length, tunneled) ? length : 0;
}

}  // namespace

uint16_t _TulmBuildPacketFromHeaderChain(TULM_ADAPTER_NODE* adapter,
                                         TULM_TXRX_PARAMETERS* parameters, const uint8_t* data,
                                         uint16_t data_length, uint8_t* frame, uint32_t room) {
    TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    if (context == nullptr) return 0;
    if (IsFcoe(context->Slots[0].Type)) {
        uint32_t crc;
        return _TulmBuildFcoePacket(adapter, parameters, &crc, frame, room);
    }
    const uint32_t size = ChooseSize(
        parameters,
        _TulmGetHeaderLengthForPacketType(adapter, PacketTypeOf(parameters->PacketFormat)),
        _TulmFindPacketHeader(adapter, TULM_HEADER_SCTP) != nullptr);
    const uint16_t count = _TulmCountPacketHeaders(context);
    if (count == 0) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "No headers added, packet cannot be built\n");
        return 0;
    }
    const uint16_t length = Assemble(adapter, parameters, data, data_length, frame, size, room);
    VEK_ADAPTER_CONFIGURATION layout{};
    (void)_TulmDescribePacketOffloads(adapter, &layout, length, count);
    ++context->PacketSequence;
    return length;
}
