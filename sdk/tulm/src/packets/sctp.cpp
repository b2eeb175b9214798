#include "packets/sctp.h"

#include <algorithm>

#include "packets/byte_order.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "vek/os.h"

namespace {

enum CHUNK_TYPE : uint8_t {
    DATA = 0,
    INIT = 1,
    INIT_ACK = 2,
    SACK = 3,
    HEARTBEAT = 4,
    HEARTBEAT_ACK = 5,
    ABORT = 6,
    SHUTDOWN = 7,
    SHUTDOWN_ACK = 8,
    OPERATION_ERROR = 9,
    COOKIE_ECHO = 10,
    COOKIE_ACK = 11,
    SHUTDOWN_COMPLETE = 14,
    PAD = 132,
};

constexpr uint32_t kDataHeaderBytes = 16;
constexpr uint32_t kUsualHeaders = ETHERNET_BYTES + IPV4_BYTES + SCTP_BYTES;
constexpr uint32_t kShortestData = 2;

uint8_t TypeOf(uint32_t kind) {
    if (kind <= SHUTDOWN_COMPLETE) return static_cast<uint8_t>(kind);
    return kind == 15 ? PAD : kind == 16 ? 254 : 255;
}

// The other chunks are never converted, so their length is in network order from the start.
bool IsConverted(uint8_t type) {
    return type <= COOKIE_ACK || IsOneOf(type, SHUTDOWN_COMPLETE, 16, 17);
}

uint32_t LengthOf(const uint8_t* chunk, bool host_order) {
    const uint8_t* field = chunk + CHUNK_LENGTH;
    return host_order && IsConverted(chunk[0]) ? Get16(field) : GetBig16(field);
}

// Bytes of a frame that are left for chunks. The outer headers may be yet to come.
uint32_t RoomForChunks(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                       const TULM_HEADER_SLOT* slot) {
    uint16_t total = 0;
    (void)_TulmSumHeaderLengths(adapter, &total);
    const uint32_t taken = std::max<int32_t>(total - slot->ChunkBytes, kUsualHeaders) +
                           (parameters->AddFabricTag ? FABRIC_TAG_BYTES : 0);
    return (TULM_MAX_PACKET_SIZE - std::min(taken, TULM_MAX_PACKET_SIZE - kDataHeaderBytes)) & ~3u;
}

uint32_t ValueLength(TULM_TXRX_PARAMETERS* parameters, bool data_given, uint32_t data_length,
                     uint32_t room) {
    int64_t length = int64_t{parameters->PacketSize} - (kUsualHeaders + kDataHeaderBytes);
    if (parameters->GenerateRandomPacketSize) {
        if (data_given) return std::max(data_length, kShortestData);
        length = _TulmGetRandomPacketSize(parameters);
    }
    return static_cast<uint32_t>(std::max<int64_t>(std::min<int64_t>(length, room), kShortestData));
}

}  // namespace

void _TulmAddSctpChunk(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, uint8_t flags,
                       uint32_t kind, const uint8_t* data, uint16_t data_length) {
    TULM_HEADER_SLOT* slot = _TulmFindPacketHeader(adapter, TULM_HEADER_SCTP);
    if (slot == nullptr) return;
    if (slot->ChunkBytes == 0) slot->ChunkCount = 0;  // the last build has taken the chunks

    const uint8_t type = TypeOf(kind);
    const uint16_t pattern = TulmDataPattern(parameters->PacketFormat);
    const uint32_t head = type == DATA ? kDataHeaderBytes : CHUNK_HEADER_BYTES;
    const uint32_t room = RoomForChunks(adapter, parameters, slot);
    uint32_t length = ValueLength(parameters, data != nullptr, data_length, room - head);
    if (IsOneOf(type, SHUTDOWN_ACK, COOKIE_ACK, SHUTDOWN_COMPLETE) ||
        (data == nullptr && pattern == TULM_PATTERN_CUSTOM)) {
        length = 0;
    }
    const uint32_t size = head + InWholeWords(length);
    if (slot->ChunkBytes + size > room || slot->ChunkCount == UINT8_MAX) return;
    if (type == DATA) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "ChunkOffset = %d, SctpFeatures->TotalChunkLength = %d\n", slot->ChunkBytes,
                      slot->ChunkBytes);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS | VEK_TRACE_DIAGNOSTICS, "Padding bytes = %d\n",
                      size - head - length);
    }

    uint8_t* chunk = slot->ChunkArea + slot->ChunkBytes;
    std::memset(chunk, 0, size);
    chunk[0] = type;
    chunk[1] = flags;
    (IsConverted(type) ? Put16 : PutBig16)(chunk + CHUNK_LENGTH,
                                           type == DATA ? size : head + length);
    if (data != nullptr) {
        std::memcpy(chunk + head, data, std::min<uint32_t>(length, data_length));
    } else {
        _TulmFillPacketPayload(adapter, pattern, chunk + head, length, nullptr, 0);
    }
    slot->ChunkBytes += size;
    slot->Length = SCTP_BYTES + slot->ChunkBytes;
    ++slot->ChunkCount;
}

void _TulmTrimSctpChunks(TULM_HEADER_SLOT* slot, uint32_t room) {
    if (slot->ChunkBytes <= room) return;
    uint32_t bytes = 0, count = 0;
    for (; count < slot->ChunkCount; ++count) {
        const uint32_t size = InWholeWords(LengthOf(slot->ChunkArea + bytes, true));
        if (bytes + size > room) break;
        bytes += size;
    }
    std::memset(slot->ChunkArea + bytes, 0, slot->ChunkBytes - bytes);
    slot->ChunkBytes = bytes;
    slot->ChunkCount = count;
}

void _TulmSwapSctpChunk(uint8_t* chunk, uint8_t type, uint32_t length) {
    if (!IsConverted(type)) return;
    const auto swap = [=](uint32_t offset, uint32_t width, uint32_t count) {
        if (offset >= length) return;
        _TulmSwapRun(chunk + offset, width, std::min(count, (length - offset) / width));
    };
    // A type or code, a length, and eight words.
    const auto swap_parameter = [=](uint32_t offset) {
        swap(offset, 2, 2);
        swap(offset + 4, 4, 8);
    };
    swap(CHUNK_LENGTH, 2, 1);
    switch (type) {
        case DATA:
            swap(4, 4, 1);   // TSN
            swap(8, 2, 1);   // stream; its sequence number stays
            swap(12, 4, 1);  // payload protocol
            break;
        case INIT:
        case INIT_ACK:
            swap(4, 4, 2);   // tag, window
            swap(12, 2, 2);  // stream counts
            swap(16, 4, 1);  // TSN
            break;
        case SACK:
            swap(4, 4, 2);   // TSN, window
            swap(12, 2, 6);  // two counts, two gap blocks
            swap(24, 4, 2);  // duplicate TSNs
            break;
        case HEARTBEAT:
        case HEARTBEAT_ACK:
            swap_parameter(4);
            break;
        case ABORT:
        case OPERATION_ERROR:
            swap_parameter(4);
            swap_parameter(40);
            break;
        case SHUTDOWN:
            swap(4, 4, 1);
            break;
        case COOKIE_ECHO:
            swap(4, 4, 8);
            break;
        default:
            break;
    }
}

void _TulmSwapSctpChunks(uint8_t* chunks, uint32_t bytes, uint32_t count, bool to_network) {
    for (; count > 0 && bytes >= CHUNK_HEADER_BYTES; --count) {
        uint32_t length = LengthOf(chunks, to_network);
        // The last chunk fills the rest, which tells its byte order whatever the caller says.
        if (count == 1 && InWholeWords(length) != bytes) length = LengthOf(chunks, !to_network);
        if (length < CHUNK_HEADER_BYTES || InWholeWords(length) > bytes) return;
        _TulmSwapSctpChunk(chunks, chunks[0], length);
        chunks += InWholeWords(length);
        bytes -= InWholeWords(length);
    }
}
