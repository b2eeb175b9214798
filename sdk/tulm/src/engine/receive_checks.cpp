#include "engine/receive_checks.h"

#include <algorithm>

#include "engine/test_steps.h"
#include "packets/layout.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t kFirstComparedByte = 44;
constexpr uint8_t kAnySource[MAC_BYTES] = {};

bool IsSameAddress(const uint8_t* a, const uint8_t* b) { return std::memcmp(a, b, MAC_BYTES) == 0; }

void TraceAddresses(const char* first, const uint8_t* a, const char* second, const uint8_t* b) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "%s Address: 0x%02x-0x%02x-0x%02x-0x%02x-0x%02x-0x%02x "
                  "%s Address: 0x%02x-0x%02x-0x%02x-0x%02x-0x%02x-0x%02x\n",
                  first, a[0], a[1], a[2], a[3], a[4], a[5], second, b[0], b[1], b[2], b[3], b[4],
                  b[5]);
}

bool IsOwnDestination(const TULM_ADAPTER_NODE* adapter, const uint8_t* destination, bool broadcasts,
                      uint32_t queue) {
    if (IsSameAddress(destination, adapter->MacAddress)) return true;
    const TULM_THREAD_QUEUE_ENTRY* row = _TulmGetQueueRow(adapter, queue);
    if (row != nullptr && IsSameAddress(destination, row->MacAddress)) return true;
    if (broadcasts) {
        if (IsSameAddress(destination, TULM_BROADCAST)) return true;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Allow broadcast is true, packet is not broadcast.\n");
    }
    return VekFindReceiveAddress(adapter->VekHandle, destination, queue) == 1;
}

bool IsTestPacket(uint64_t packet_format) {
    return packet_format == TulmPacketFormat(TULM_HEADER_TEST, TulmDataPattern(packet_format));
}

// The wire may have padded the frame, so its own length field says what the CRC covers.
bool HasRightCrc(const uint8_t* frame, uint32_t length) {
    if (length < TEST_BYTES) return false;
    const uint64_t covered = uint64_t{GetBig32(frame + TEST_LENGTH)} + ETHERNET_BYTES;
    if (covered < TEST_BYTES || covered > std::min(length, TULM_MAX_PACKET_SIZE)) return false;
    uint8_t as_summed[TULM_MAX_PACKET_SIZE];
    std::memcpy(as_summed, frame, covered);
    Put32(as_summed + TEST_CRC, 0);
    return TulmCalculateCrc32(as_summed, static_cast<uint32_t>(covered)) ==
           GetBig32(frame + TEST_CRC);
}

void StoreCorruptPacket(TULM_CORRUPT_PACKET_AREA& area, const uint8_t* received,
                        const uint8_t* expected, uint32_t size, uint32_t offset) {
    area.Stored = 1;
    area.BadOffset = offset;
    area.CompareSize = size;
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Corrupted packet stored. Bad offset %d\n", offset);
    std::memset(area.ReceivedPacket, 0, sizeof area.ReceivedPacket);
    std::memset(area.ExpectedPacket, 0, sizeof area.ExpectedPacket);
    std::memcpy(area.ReceivedPacket, received, std::min(size, TULM_MAX_PACKET_SIZE));
    std::memcpy(area.ExpectedPacket, expected, std::min(size, TULM_MAX_PACKET_SIZE));
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Compare size %d\n", size);
}

bool Compare(TULM_ADAPTER_NODE* adapter, const uint8_t* received, const uint8_t* expected,
             uint32_t size, uint32_t offset, uint32_t percentage) {
    const uint32_t step = percentage == 0 || percentage > 100 ? 1 : 100 / percentage;
    if (offset < size && std::memcmp(received + offset, expected + offset, size - offset) == 0)
        offset = size;
    while (offset < size && received[offset] == expected[offset]) offset += step;
    if (offset >= size) {
        ++adapter->Statistics.VerificationSuccess;
        adapter->CorruptPacket.Stored = 0;
        return true;
    }
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "Packet fails check\n");
    ++adapter->Statistics.VerificationErrors;
    StoreCorruptPacket(adapter->CorruptPacket, received, expected, size, offset);
    return false;
}

}  // namespace

bool _TulmIsPacketForAdapter(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                             const TULM_TXRX_PARAMETERS* parameters, uint32_t queue) {
    const uint8_t* source = frame + MAC_SOURCE;
    if (!IsOwnDestination(adapter, frame, parameters->AcceptBroadcastPackets, queue)) {
        const uint8_t* a = adapter->MacAddress;
        TraceAddresses("Dest", frame, "Source", source);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Expected    Packet header: 0x%02x 0x%02x 0x%02x 0x%02x 0x%02x 0x%02x\n",
                      a[0], a[1], a[2], a[3], a[4], a[5]);
        return false;
    }
    const uint8_t* expected = parameters->ExpectedSourceAddress;
    if (!parameters->RestrictToExpectedSource || IsSameAddress(expected, kAnySource) ||
        IsSameAddress(expected, source)) {
        return true;
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Packet rejected because from an unknown source\n");
    TraceAddresses("Source", source, "Expected", expected);
    return false;
}

bool _TulmIsPacketForAdapterOnQueue0(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                     const TULM_TXRX_PARAMETERS* parameters) {
    return _TulmIsPacketForAdapter(adapter, frame, parameters, 0);
}

uint32_t _TulmGetTakenTagLength(const TULM_ADAPTER_NODE* adapter,
                                const TULM_TXRX_PARAMETERS* parameters) {
    return parameters->AddFabricTag && VekGetMacType(adapter->VekHandle) >> 16 == VEK_MODULE_JORSK
               ? FABRIC_TAG_BYTES
               : 0;
}

bool _TulmValidateReceivedPacket(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                                 const uint8_t* received, uint32_t received_length,
                                 const uint8_t* expected, uint32_t expected_length) {
    TULM_STATISTICS& statistics = adapter->Statistics;
    ++statistics.PacketsReceived;
    bool good = true;
    if (parameters->VerifyReceiveData && expected != nullptr) {
        const uint32_t tag = _TulmGetTakenTagLength(adapter, parameters);
        good = _TulmVerifyPacketData(adapter, parameters->PacketFormat, received, received_length,
                                     expected + tag, expected_length - tag);
    }
    if (parameters->VerifyPacketDataCrc && good) {
        good =
            _TulmVerifyPacketDataCrc(adapter, parameters->PacketFormat, received, received_length);
    }
    ++(good ? statistics.GoodPackets : statistics.BadPackets);
    return good;
}

bool _TulmVerifyPacketData(TULM_ADAPTER_NODE* adapter, uint64_t packet_format,
                           const uint8_t* received, uint32_t received_length,
                           const uint8_t* expected, uint32_t expected_length) {
    return _TulmComparePacketData(adapter, received, received_length, expected, expected_length,
                                  100);
}

bool _TulmDoPacketsCarryCrc(const TULM_TXRX_PARAMETERS& parameters) {
    return (parameters.CalculatePacketDataCrc || parameters.VerifyPacketDataCrc) &&
           IsTestPacket(parameters.PacketFormat);
}

bool _TulmVerifyPacketDataCrc(TULM_ADAPTER_NODE* adapter, uint64_t packet_format,
                              const uint8_t* frame, uint32_t length) {
    if (!IsTestPacket(packet_format)) return true;
    const bool right = HasRightCrc(frame, length);
    ++(right ? adapter->Statistics.DataCrcSuccess : adapter->Statistics.DataCrcErrors);
    return right;
}

bool _TulmComparePacketData(TULM_ADAPTER_NODE* adapter, const uint8_t* received,
                            uint32_t received_length, const uint8_t* expected,
                            uint32_t expected_length, uint32_t percentage) {
    return Compare(adapter, received, expected, std::min(received_length, expected_length),
                   kFirstComparedByte, percentage);
}

bool _TulmComparePacketDataFromStart(TULM_ADAPTER_NODE* adapter, const uint8_t* received,
                                     uint32_t received_length, const uint8_t* expected,
                                     uint32_t expected_length, uint32_t percentage) {
    return Compare(adapter, received, expected, std::min(received_length, expected_length), 0,
                   percentage);
}

bool _TulmComparePacketDataFromOffset(TULM_ADAPTER_NODE* adapter, const uint8_t* received,
                                      uint32_t received_length, const uint8_t* expected,
                                      uint32_t expected_length, uint32_t offset) {
    return Compare(adapter, received, expected, std::min(received_length, expected_length), offset,
                   100);
}
