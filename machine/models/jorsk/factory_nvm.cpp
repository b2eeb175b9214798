// What the switch's flash holds when it is new: the base module, the device's data, a module that
// only the firmware reads, and two banks of firmware, of which A is active.
#include <algorithm>
#include <numeric>

#include "machine/models/jorsk/controller.h"
#include "machine/parts/frame.h"

namespace jorsk_model {
namespace {

constexpr uint32_t UNIT = 0x1000;

struct MODULE {
    uint32_t Entry;  // in the base module: its size in units, then its offset, high byte first
    uint32_t Offset;
    uint32_t Size;
};

constexpr MODULE kDeviceData = {12, 0x1000, UNIT};
constexpr MODULE kOpaque = {16, 0x2000, 2 * UNIT};
constexpr MODULE kBankA = {20, 0x4000, 2 * UNIT};
constexpr MODULE kBankB = {24, 0x6000, 2 * UNIT};

constexpr uint32_t BASE_ACTIVE_BANK = 1;
constexpr BYTES BASE_VERSION = {4, 4};
constexpr BYTES BASE_ETRACK_ID = {84, 4};
constexpr BYTES BASE_CHECKSUM = {126, 2};
constexpr BYTES DEVICE_DATA_CHECKSUM = {4094, 2};
constexpr BYTES OPAQUE_CHECKSUM = {4, 2};
constexpr uint32_t CHECKSUM_SEED = 0xBABA;

constexpr uint32_t ENDPOINTS = 9;

uint32_t Sum(const uint8_t* bytes, uint32_t size) {
    return std::accumulate(bytes, bytes + size, 0u);
}

void PutChecksum(uint8_t* flash, const MODULE& module, BYTES field) {
    uint8_t* bytes = flash + module.Offset;
    Put(bytes, field, 0);
    Put(bytes, field, CHECKSUM_SEED + Sum(bytes, module.Size));
}

}  // namespace

void FillFactoryNvm(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    std::fill(bytes + kBankB.Offset + kBankB.Size, bytes + size, 0xFF);
    for (const MODULE& module : {kDeviceData, kOpaque, kBankA, kBankB}) {
        bytes[module.Entry] = static_cast<uint8_t>(module.Size / UNIT);
        MachinePutBig(bytes + module.Entry + 1, 3, module.Offset);
        for (uint32_t i = 0; i < module.Size; i++) {
            bytes[module.Offset + i] = static_cast<uint8_t>(i * module.Entry + i / 251);
        }
    }
    MachinePutBig(bytes + BASE_ACTIVE_BANK, 3, kBankA.Offset);
    Put(bytes, BASE_VERSION, 0x2301'0400);
    Put(bytes, BASE_ETRACK_ID, 0x8000'0A17);

    // 02:54:56, then bus, device and endpoint; the second half comes first.
    for (uint8_t endpoint = 0; endpoint < ENDPOINTS; endpoint++) {
        const uint8_t entry[] = {
            0xFF, device->Place.Bus, device->Place.Device, endpoint, 0x02, 0x54, 0x56, 0xFF};
        std::ranges::copy(entry, bytes + kDeviceData.Offset + sizeof entry * (1 + endpoint));
    }
    PutChecksum(bytes, kDeviceData, DEVICE_DATA_CHECKSUM);
    PutChecksum(bytes, kOpaque, OPAQUE_CHECKSUM);
    Put(bytes, BASE_CHECKSUM,
        CHECKSUM_SEED + Sum(bytes, BASE_CHECKSUM.At) + Sum(bytes + kBankA.Offset, kBankA.Size));
}

}  // namespace jorsk_model
