#include "packets/packet_data.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>
#include <numeric>
#include <span>
#include <utility>

#include "packets/layout.h"
#include "tulm/test_support.h"

namespace {

constexpr uint32_t kShuffleSwaps = 1024;
constexpr uint32_t kCrcPolynomial = 0xEDB8'8320;  // lowest bit first
constexpr uint32_t kCastagnoliPolynomial = 0x82F6'3B78;
constexpr uint32_t kBytesPerRandomStep = 250;
constexpr uint32_t kRandomTableUsed = 251;  // a prime, so that a step visits all of them

constexpr uint16_t kPatternRandomRing = 2, kPatternLength = 9, kPatternWakeUp = 14;

// Any other pattern is all zero.
constexpr struct {
    uint16_t Pattern;
    uint8_t Length;
    uint8_t Bytes[5];
} kRepeatedPatterns[] = {
    {5, 1, {0xFF}},
    {6, 1, {0xAA}},
    {7, 1, {0x5A}},
    {8, 5, {0x0A, 0x0C, 0x0E, 0x05, 0x03}},
    {10, 3, {0x00, 0x08, 0x80}},
    {11, 1, {0x55}},
};

constexpr uint32_t ShiftOutByte(uint32_t crc, uint32_t polynomial) {
    for (int bit = 0; bit < 8; ++bit) crc = (crc & 1) != 0 ? crc >> 1 ^ polynomial : crc >> 1;
    return crc;
}

constexpr std::array<uint32_t, 256> _TulmBuildCrc32Table(uint32_t polynomial) {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < table.size(); ++byte)
        table[byte] = ShiftOutByte(byte, polynomial);
    return table;
}

constexpr auto kCrcTable = _TulmBuildCrc32Table(kCrcPolynomial);
constexpr auto kCastagnoliTable = _TulmBuildCrc32Table(kCastagnoliPolynomial);

uint32_t Crc(const std::array<uint32_t, 256>& table, const void* data, uint32_t length) {
    uint32_t crc = ~0u;
    for (const uint8_t byte : std::span(static_cast<const uint8_t*>(data), length)) {
        crc = crc >> 8 ^ table[static_cast<uint8_t>(crc ^ byte)];
    }
    return ~crc;
}

uint8_t RandomByte() { return static_cast<uint8_t>(_TulmRandom()); }

void FillRandom(const TULM_ADAPTER_NODE* adapter, std::span<uint8_t> payload) {
    if (adapter == nullptr) {
        std::ranges::generate(payload, RandomByte);
        return;
    }
    uint32_t index = RandomByte() % kRandomTableUsed;
    do {
        const uint32_t step = std::max<uint32_t>(RandomByte(), 1) % kRandomTableUsed;
        const auto part = payload.first(std::min<size_t>(payload.size(), kBytesPerRandomStep));
        for (uint8_t& byte : part) {
            byte = adapter->RandomTable[index];
            index += step;
            if (index >= kRandomTableUsed) index -= kRandomTableUsed;  // a division takes longer
        }
        payload = payload.subspan(part.size());
    } while (!payload.empty());
}

void Repeat(std::span<uint8_t> payload, const uint8_t* bytes, size_t length) {
    for (size_t i = 0; i < payload.size(); i += length) {
        std::memmove(&payload[i], bytes, std::min(length, payload.size() - i));
    }
}

void FillFixed(uint16_t pattern, std::span<uint8_t> payload) {
    for (const auto& row : kRepeatedPatterns) {
        if (row.Pattern == pattern) return Repeat(payload, row.Bytes, row.Length);
    }
    std::ranges::fill(payload, 0);
}

}  // namespace

void TulmSeedRandom() {
    static TULM_SHARED<uint64_t> calls = 0;
    if (++calls == 1) std::srand(static_cast<unsigned>(std::time(nullptr)));
}

void TulmShuffleRandomTable(TULM_ADAPTER_NODE* adapter, bool fill) {
    if (adapter == nullptr) return;
    auto& table = adapter->RandomTable;
    if (fill) std::iota(std::begin(table), std::end(table), uint8_t{0});
    TulmSeedRandom();
    for (uint32_t i = 0; i < kShuffleSwaps; ++i)
        std::swap(table[RandomByte()], table[RandomByte()]);
}

uint32_t _TulmRandom() { return static_cast<uint32_t>(std::rand()) % TULM_RANDOM_RANGE; }

uint16_t _TulmGetRandomPacketSize(const TULM_TXRX_PARAMETERS* parameters) {
    TulmSeedRandom();
    const uint32_t low = parameters->MinRandomPacketSize, high = parameters->MaxRandomPacketSize;
    const auto span = static_cast<float>(high - low + 1);
    const auto above = static_cast<uint64_t>(span * _TulmRandom() / double{TULM_RANDOM_RANGE});
    return static_cast<uint16_t>(std::min<uint32_t>(static_cast<uint16_t>(low + above), high));
}

uint32_t _TulmChoosePacketSize(TULM_TXRX_PARAMETERS* parameters, uint32_t shortest) {
    if (!parameters->GenerateRandomPacketSize) {
        return parameters->PacketSize = std::max(parameters->PacketSize, shortest);
    }
    const uint32_t size = _TulmGetRandomPacketSize(parameters);
    return size >= shortest ? size : parameters->MinRandomPacketSize = shortest;
}

uint16_t _TulmFillPacketPayload(const TULM_ADAPTER_NODE* adapter, uint16_t pattern,
                                uint8_t* payload, uint16_t length, const uint8_t* data,
                                uint16_t data_length) {
    if (payload == nullptr) return 0;
    const std::span<uint8_t> bytes(payload, length);
    if (pattern == TULM_PATTERN_INCREMENTING) {
        std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    } else if (pattern == TULM_PATTERN_RANDOM || pattern == kPatternRandomRing) {
        FillRandom(adapter, bytes);
    } else if (pattern == TULM_PATTERN_CUSTOM) {
        if (data == nullptr || data_length == 0) return 0;
        Repeat(bytes, data, data_length);
    } else if (pattern == kPatternLength) {
        const uint8_t pair[] = {static_cast<uint8_t>(length), static_cast<uint8_t>(length >> 8)};
        Repeat(bytes, pair, sizeof pair);
    } else if (pattern == kPatternWakeUp) {
        if (adapter != nullptr) Repeat(bytes, adapter->MacAddress, MAC_BYTES);
        std::memset(payload, 0xFF, std::min<uint32_t>(length, MAC_BYTES));
    } else {
        FillFixed(pattern, bytes);
    }
    return length;
}

void _TulmWriteMacAddresses(const TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                            uint8_t* frame) {
    if (destination != nullptr) {
        std::memcpy(frame, destination, MAC_BYTES);
    } else {
        std::memset(frame, 0xFF, MAC_BYTES);
    }
    std::memcpy(frame + MAC_SOURCE, adapter->MacAddress, MAC_BYTES);
}

uint32_t TulmCalculateCrc32(const void* data, uint32_t length) {
    return Crc(kCrcTable, data, length);
}

uint32_t _TulmCalculateCrc32c(const uint8_t* data, uint16_t length) {
    return __builtin_bswap32(Crc(kCastagnoliTable, data, length));
}

uint32_t _TulmCalculateCrc32Bitwise(const uint8_t* data, uint32_t length) {
    uint32_t crc = ~0u;
    for (uint32_t i = 0; i < length; ++i) crc = ShiftOutByte(crc ^ data[i], kCrcPolynomial);
    return ~crc;
}
