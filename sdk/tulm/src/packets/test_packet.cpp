#include "packets/test_packet.h"

#include <algorithm>
#include <utility>

#include "entry/test_frame.h"
#include "packets/assembly.h"
#include "packets/byte_order.h"
#include "packets/fixed_frames.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "tulm/test_support.h"
#include "vek/packet_state.h"

namespace {

constexpr uint32_t kWholeRing = 0xFFFF'FFFF;

uint16_t BuildPlainFrame(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         const uint8_t* destination, uint16_t data_length, const uint8_t* data,
                         uint8_t* frame, uint32_t room) {
    const uint32_t type = PacketTypeOf(parameters->PacketFormat);
    const uint32_t header = type == TULM_HEADER_TEST    ? TEST_BYTES
                            : type == TULM_HEADER_PLAIN ? ETHERNET_BYTES
                                                        : 0;
    const uint32_t shortest =
        std::max<uint32_t>(_TulmGetHeaderLengthForPacketType(adapter, type), header);
    const uint32_t size = std::min(_TulmChoosePacketSize(parameters, shortest), room);
    std::memset(frame, 0, size);

    if (header != 0) _TulmWriteMacAddresses(adapter, destination, frame);
    if (type == TULM_HEADER_PLAIN) PutBig16(frame + MAC_TYPE, size - ETHERNET_BYTES);
    if (type == TULM_HEADER_TEST) {
        Put16(frame + MAC_TYPE, ETHER_TYPE_TEST);
        std::memcpy(frame + TEST_SIGNATURE, TEST_SIGNATURE_TEXT, sizeof TEST_SIGNATURE_TEXT - 1);
        Put32(frame + TEST_LENGTH, size - ETHERNET_BYTES);
        Put32(frame + TEST_SEQUENCE, adapter->PacketContext->PacketSequence++);
        _TulmSwapTestHeader(frame);
    }
    _TulmFillPacketPayload(adapter, TulmDataPattern(parameters->PacketFormat), frame + header,
                           size - header, data, data_length);
    if (type == TULM_HEADER_TEST && parameters->CalculatePacketDataCrc) {
        PutBig32(frame + TEST_CRC, TulmCalculateCrc32(frame, size));
    }
    return size;
}

uint16_t BuildFcoeFrame(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                        const uint8_t* destination, uint8_t* frame, uint32_t room) {
    TULM_HEADER_SLOT* slot = _TulmAddPacketHeader(adapter, PacketTypeOf(parameters->PacketFormat));
    if (slot == nullptr) return 0;
    _TulmSetHeaderDestination(slot, destination);
    uint32_t crc;
    const uint16_t length = _TulmBuildFcoePacket(adapter, parameters, &crc, frame, room);
    ++adapter->PacketContext->PacketSequence;
    return length;
}

uint16_t BuildFrame(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                    const uint8_t* destination, uint16_t data_length, const uint8_t* data,
                    uint8_t* frame, uint32_t room) {
    const uint32_t type = PacketTypeOf(parameters->PacketFormat);
    if (type == TULM_PACKET_PREPARED && adapter->PacketContext->ChainPrepared) {
        return _TulmBuildPacketFromHeaderChain(adapter, parameters, data, data_length, frame, room);
    }
    if (IsOneOf(type, TULM_HEADER_AH, TULM_HEADER_ESP)) {
        return _TulmBuildIpsecTestPacket(adapter, parameters, destination, data_length, data,
                                         TULM_HEADER_TCP, frame, room);
    }
    if (IsFcoe(type) ||
        IsOneOf(type, TULM_PACKET_RAW, TULM_HEADER_PLAIN, TULM_HEADER_TEST, TULM_PACKET_PREPARED)) {
        if (!parameters->EnableCustomProtocolInfo) (void)_TulmClearPacketHeaders(adapter);
        if (IsFcoe(type)) return BuildFcoeFrame(adapter, parameters, destination, frame, room);
        return BuildPlainFrame(adapter, parameters, destination, data_length, data, frame, room);
    }
    if (_TulmAddHeadersForPacketType(adapter, parameters, destination) != VEK_SUCCESS) return 0;
    return _TulmBuildPacketFromHeaderChain(adapter, parameters, data, data_length, frame, room);
}

}  // namespace

uint16_t _TulmBuildTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              const uint8_t* destination, uint16_t data_length, const uint8_t* data,
                              uint8_t* packet) {
    TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    if (context == nullptr) return 0;
    _VekSetFramesTagged(adapter->VekHandle, parameters->AddFabricTag);
    // A tagged frame leaves its length in PacketSize. Tag, trailer and padding would add up.
    const uint32_t left = std::exchange(context->TaggedPacketSize, 0);
    if (left != 0 && parameters->PacketSize == left)
        parameters->PacketSize = context->AskedPacketSize;
    // Some tests send PacketSize bytes of their buffer.
    parameters->PacketSize = std::min(parameters->PacketSize, TULM_MAX_PACKET_SIZE);
    if (!parameters->AddFabricTag) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "DISABLING FTAG generation\n");
        return BuildFrame(adapter, parameters, destination, data_length, data, packet,
                          TULM_MAX_PACKET_SIZE);
    }

    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Enabling FTAG generation\n");
    PutBig32(packet, context->FabricTag[0]);
    PutBig32(packet + 4, context->FabricTag[1]);
    const uint16_t length =
        BuildFrame(adapter, parameters, destination, data_length, data, packet + FABRIC_TAG_BYTES,
                   TULM_MAX_PACKET_SIZE - FABRIC_TAG_BYTES);
    if (length == 0) return 0;
    context->AskedPacketSize = parameters->PacketSize;
    context->TaggedPacketSize = parameters->PacketSize = length + FABRIC_TAG_BYTES;
    return length + FABRIC_TAG_BYTES;
}

uint16_t _TulmBuildTestPacketInContext(const TULM_ADAPTER_NODE* adapter,
                                       TULM_PACKET_CONTEXT* context,
                                       TULM_TXRX_PARAMETERS* parameters, const uint8_t* destination,
                                       uint16_t data_length, const uint8_t* data, uint8_t* packet) {
    TULM_ADAPTER_NODE builder{};  // gets all that the builders read of an adapter's record
    builder.VekHandle = adapter->VekHandle;
    std::memcpy(builder.MacAddress, adapter->MacAddress, sizeof builder.MacAddress);
    std::memcpy(builder.RandomTable, adapter->RandomTable, sizeof builder.RandomTable);
    builder.PacketContext = context;
    return _TulmBuildTestPacket(&builder, parameters, destination, data_length, data, packet);
}

uint16_t _TulmBuildPacketWithFormat(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                    uint32_t packet_type, uint32_t pattern, uint32_t size,
                                    const uint8_t* data, uint16_t data_length, uint8_t* packet) {
    if (adapter == nullptr || packet == nullptr) return 0;
    TULM_TXRX_PARAMETERS* parameters = TulmCreateTxrxParameters(true);
    if (parameters == nullptr) return 0;
    parameters->PacketFormat = TulmPacketFormat(0, 0) | packet_type << 16 | pattern;
    parameters->PacketSize = size;
    const uint16_t length =
        TulmBuildTestPacket(adapter, parameters, destination, data_length, data, packet);
    VekFreeMemory(parameters);
    return length;
}

VEK_STATUS _TulmLoadPacketRing(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                               const uint8_t* destination) {
    if (adapter == nullptr || parameters == nullptr || destination == nullptr)
        return VEK_INVALID_PARAMETER;
    uint8_t* packet = VekAllocate<uint8_t>(TULM_MAX_PACKET_SIZE);
    if (packet == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint32_t descriptors = 0;
    (void)VekGetTransmitDescriptorCount(handle, &descriptors);
    for (uint64_t i = 0; i <= descriptors; ++i) {
        uint32_t count = i == 0 ? kWholeRing : descriptors - i + 1;
        const uint16_t length =
            _TulmBuildTestPacket(adapter, parameters, destination, 0, nullptr, packet);
        const VEK_STATUS status =
            VekLoadPackets(handle, VekGetCurrentTxQueue(handle), packet, length, length, &count);
        if (status != VEK_SUCCESS) {
            VekDebugPrint(TULM_TRACE_PACKETS,
                          "Loading ring of packets failed with VEK status: %s\n",
                          VekDescribeStatus(status));
        }
    }
    VekFreeMemory(packet);
    return VEK_SUCCESS;
}
