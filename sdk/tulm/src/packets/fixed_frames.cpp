#include "packets/fixed_frames.h"

#include <algorithm>

#include "packets/byte_order.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "vek/packet_state.h"

namespace {

constexpr uint32_t FCOE_START = 31;
constexpr uint32_t FC_HEADER = 32;  // R_CTL and D_ID
constexpr uint32_t FC_SOURCE = 36, FC_SEQUENCE_ID = 44, FC_DATA_CONTROL = 45;
constexpr uint32_t FC_SEQUENCE_COUNT = 46;
constexpr uint32_t FC_PARAMETER = 52, FC_DEVICE_HEADER = 56, FC_DEVICE_HEADER_END = 120;
constexpr uint8_t FC_START_CLASS3 = 0x0E, FC_START_CLASS2 = 0x0D, FC_END = 0x42;
constexpr uint8_t FC_HAS_DEVICE_HEADER = 0x03;
constexpr uint32_t kDeviceHeaderMarks = 5;  // bytes of 1 at each end

constexpr uint16_t ETHER_TYPE_MAC_CONTROL = 0x8808, ETHER_TYPE_BCN = 0x8886;
constexpr uint16_t OPCODE_PAUSE = 0x0001, OPCODE_PRIORITY_PAUSE = 0x0101;
constexpr uint32_t CONTROL_OPCODE = 14, CONTROL_VALUES = 16, PRIORITY_PAUSE_VALUES = 9;
constexpr uint32_t BCN_WORDS = 32;
constexpr uint16_t kControlFrameBytes = 60;

}  // namespace

void _TulmFillFcoeHeader(const TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot) {
    uint8_t* header = slot->Header;
    _TulmWriteMacAddresses(adapter, nullptr, header);
    Put16(header + MAC_TYPE, ETHER_TYPE_VLAN);
    Put16(header + VLAN_CONTROL, 1);
    Put16(header + VLAN_TYPE, ETHER_TYPE_FCOE);
    header[FCOE_START] = IsOneOf(slot->Type, TULM_HEADER_FCOE, TULM_HEADER_FCOE_DEVICE)
                             ? FC_START_CLASS3
                             : FC_START_CLASS2;
    Put32(header + FC_HEADER, 0x0600'0022);
    Put32(header + FC_SOURCE, 0x0000'0011);
    Put32(header + FC_CONTROL, 0x0029'0000);
    header[FC_SEQUENCE_ID] = 0xFF;
    Put16(header + FC_SEQUENCE_COUNT, adapter->PacketContext->PacketSequence - 1);
    Put16(header + FC_ORIGINATOR, 0x0250);
    Put16(header + FC_RESPONDER, 0x0350);
    slot->DeviceHeader = HasFcDeviceHeader(slot->Type);
    if (slot->DeviceHeader) {
        std::memset(header + FC_DEVICE_HEADER, 1, kDeviceHeaderMarks);
        std::memset(header + FC_DEVICE_HEADER_END - kDeviceHeaderMarks, 1, kDeviceHeaderMarks);
    }
    slot->FcCrc = true;
    slot->FcTrailer[CRC_BYTES] = FC_END;
}

uint16_t _TulmBuildFcoePacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              uint32_t* crc, uint8_t* frame, uint32_t room) {
    *crc = 0;
    if (!IsFcoe(_TulmGetHeaderType(adapter->PacketContext, 0))) return 0;
    TULM_HEADER_SLOT& slot = adapter->PacketContext->Slots[0];
    const uint32_t shortest = slot.DeviceHeader ? FCOE_DEVICE_BYTES : FCOE_BYTES;
    const uint32_t size = std::min(_TulmChoosePacketSize(parameters, shortest), room & ~3u);
    if (parameters->GenerateRandomPacketSize && size == shortest) {
        parameters->MinRandomPacketSize = shortest;
    }
    const uint32_t length = InWholeWords(size);
    const uint32_t header_bytes = shortest - sizeof slot.FcTrailer;
    uint8_t* trailer = frame + length - sizeof slot.FcTrailer;

    if (slot.DeviceHeader) slot.Header[FC_DATA_CONTROL] = FC_HAS_DEVICE_HEADER;
    std::memset(frame, 0, length);
    std::memcpy(frame, slot.Header, header_bytes);
    _TulmFillPacketPayload(adapter, TulmDataPattern(parameters->PacketFormat), frame + header_bytes,
                           size - shortest, nullptr, 0);
    std::memcpy(trailer, slot.FcTrailer, sizeof slot.FcTrailer);
    slot.Length = length;
    _TulmSwapFcoeFrame(frame);

    const uint32_t value =
        _TulmCalculateCrc32Bitwise(frame + FC_HEADER, trailer - (frame + FC_HEADER));
    if (slot.FcCrc) Put32(trailer, value);
    *crc = __builtin_bswap32(value);
    _VekSetFcoeFrameLength(adapter->VekHandle, length);
    return length;
}

uint16_t _TulmBuildBcnTestFrame(const TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                uint32_t kind, const uint16_t* values, uint8_t* frame) {
    std::memset(frame, 0, kControlFrameBytes + (kind == TULM_FRAME_PRIORITY_PAUSE ? CRC_BYTES : 0));
    _TulmWriteMacAddresses(adapter, destination, frame);
    Put16(frame + MAC_TYPE, kind == TULM_FRAME_BCN ? ETHER_TYPE_VLAN : ETHER_TYPE_MAC_CONTROL);
    if (kind == TULM_FRAME_BCN) {
        Put16(frame + VLAN_TYPE, ETHER_TYPE_BCN);
        Put32(frame + BCN_WORDS, uint32_t{ETHER_TYPE_BCN} << 16);
        _TulmSwapBcnFrameFields(frame, 1);
    } else if (kind == TULM_FRAME_PRIORITY_PAUSE) {
        Put16(frame + CONTROL_OPCODE, OPCODE_PRIORITY_PAUSE);
        if (values != nullptr)
            std::memcpy(frame + CONTROL_VALUES, values, 2 * PRIORITY_PAUSE_VALUES);
        _TulmSwapPfcFrame(frame);
    } else {
        Put16(frame + CONTROL_OPCODE, OPCODE_PAUSE);
        if (kind == TULM_FRAME_PAUSE && values != nullptr) Put16(frame + CONTROL_VALUES, values[0]);
        _TulmSwapPauseFrame(frame);
    }
    return kControlFrameBytes;
}

void _TulmSwapFcoeFrame(uint8_t* frame) {
    _TulmSwapRun(frame + MAC_TYPE, 2, 5);
    _TulmSwapFields(frame, 4, {24, FC_HEADER, FC_SOURCE, FC_CONTROL, FC_PARAMETER});
    _TulmSwapFields(frame, 2, {FC_SEQUENCE_COUNT, FC_ORIGINATOR, FC_RESPONDER});
    Put16(frame + 28, 0);  // reserved
}

void _TulmSwapPauseFrame(uint8_t* frame) { _TulmSwapRun(frame + MAC_TYPE, 2, 3); }

void _TulmSwapPfcFrame(uint8_t* frame) {
    _TulmSwapRun(frame + MAC_TYPE, 2, 2 + PRIORITY_PAUSE_VALUES);
}

void _TulmSwapBcnFrameFields(uint8_t* frame, uint32_t words) {
    _TulmSwapFields(frame, 2, {MAC_TYPE, VLAN_CONTROL, VLAN_TYPE, 18, 28, 30});
    _TulmSwapFields(frame, 8, {20});
    _TulmSwapRun(frame + BCN_WORDS, 4, words);
}
