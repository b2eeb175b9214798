// The random table that payload is drawn from, and the CRC that guards it.
#include <array>
#include <cstdlib>
#include <ctime>
#include <numeric>
#include <span>
#include <utility>

#include "tulm/test_support.h"

namespace {

constexpr uint32_t kShuffleSwaps = 1024;
constexpr uint32_t kCrcPolynomial = 0xEDB8'8320;  // lowest bit first

constexpr std::array<uint32_t, 256> _TulmBuildCrc32Table() {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < table.size(); ++byte) {
        uint32_t crc = byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = (crc & 1) != 0 ? crc >> 1 ^ kCrcPolynomial : crc >> 1;
        table[byte] = crc;
    }
    return table;
}

constexpr auto kCrcTable = _TulmBuildCrc32Table();

uint8_t RandomByte() { return static_cast<uint8_t>(std::rand()); }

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

uint32_t TulmCalculateCrc32(const void* data, uint32_t length) {
    uint32_t crc = ~0u;
    for (const uint8_t byte : std::span(static_cast<const uint8_t*>(data), length)) {
        crc = crc >> 8 ^ kCrcTable[static_cast<uint8_t>(crc ^ byte)];
    }
    return ~crc;
}
