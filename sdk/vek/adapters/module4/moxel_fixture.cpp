#include "module4/moxel_fixture.h"

#include "machine/kit/inspect.h"
#include "vek/operations.h"

namespace {

std::string Describe(uint32_t phy) {
    std::string text;
    for (const std::string place : {"0:3:0.0", "0:3:0.1", "0:5:0.0"}) {
        text += "adapter " + place + " moxel phy=" + std::to_string(phy) + "\n";
    }
    return text;
}

}  // namespace

MOXEL_BENCH::MOXEL_BENCH(uint32_t phy, uint32_t port, const std::string& more)
    : ADAPTER_BENCH(Describe(phy) + more, kMoxelFlags) {
    if (port == 1) Device = RequireDevice("0:3:0.1");
    RequireSuccess(Open(), "The opening");
}

uint16_t MOXEL_BENCH::Word(uint32_t word) const {
    const std::span<uint8_t> bytes = MoxelModelEeprom(Device);
    return static_cast<uint16_t>(bytes[2 * word] | bytes[2 * word + 1] << 8);
}

void MOXEL_BENCH::SetWord(uint32_t word, uint16_t value) {
    const std::span<uint8_t> bytes = MoxelModelEeprom(Device);
    bytes[2 * word] = static_cast<uint8_t>(value);
    bytes[2 * word + 1] = static_cast<uint8_t>(value >> 8);
}

uint32_t MOXEL_BENCH::Indirect(uint32_t reg) const {
    return ModelRegister(Device, MOXEL_MODEL_INDIRECT + reg);
}

void StartMoxelTraffic(VEK_ADAPTER_HANDLE handle, uint32_t loopback_mode) {
    StartTrafficInLoopback(handle, loopback_mode);
    RequireSuccess(VekSetTransmitUnit(handle, 1), "The transmit unit");
    RequireSuccess(VekSetReceiveUnit(handle, 1), "The receive unit");
}

REGISTER_WRITES MoxelIndirectWrites() {
    REGISTER_WRITES writes;
    uint32_t address = 0;
    for (const auto& [offset, value] : LOG_VIEW().Writes().At({0x50, 0x54, 0x58, 0x5C}).Pairs()) {
        if (offset % 8 == 0) {
            address = value;
        } else {
            writes.emplace_back(address, value);
        }
    }
    return writes;
}
