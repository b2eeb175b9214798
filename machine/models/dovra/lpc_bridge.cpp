// The LPC bridge of a chipset, as far as it tells how the BIOS has described the flash.
#include "machine/models/dovra/lpc_bridge.h"

#include "machine/model.h"

namespace {

constexpr uint32_t ROOT_COMPLEX_BASE = 0xF0;
constexpr uint32_t BLOCK_BYTES = 0x4000;
constexpr uint32_t QXV8_VSCC = 0x30E0;
constexpr uint32_t LOWER_VSCC = 0x38C4;
constexpr uint32_t UPPER_VSCC = 0x38C8;
constexpr uint16_t FIRST_QXV9_BRIDGE = 0xC040;
constexpr uint32_t kNowhere = 0x7654'0000;

constexpr MACHINE_IDENTITY kIdentity = {.DeviceId = FIRST_QXV9_BRIDGE, .Class = 0x06'01'00};

uint32_t Vscc(const MACHINE_DEVICE* device) {
    // The limit of 24 bits leaves room for the shift by 8 in Read.
    return MachineNumberSetting(device, "vscc", 0x200D, 0xFF'FFFF);
}

// The settings are not looked at here: Vscc and ReadConfig fetch theirs by name at each access.
MACHINE_DEVICE* Create(const char* settings) {
    MACHINE_DEVICE* device = MachineNewDevice(kIdentity);
    MachineAddResource(device, 0, MACHINE_RESOURCE_KIND::MEMORY32, BLOCK_BYTES);
    return device;
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    if (device->Identity.DeviceId < FIRST_QXV9_BRIDGE)
        return offset == QXV8_VSCC ? Vscc(device) << 8 : 0;
    // The newer one gives the same description for both parts of the flash.
    return offset == LOWER_VSCC || offset == UPPER_VSCC ? Vscc(device) : 0;
}

void Write(MACHINE_DEVICE*, uint32_t, uint64_t, uint32_t, uint64_t) {}  // the BIOS has locked it

bool ReadConfig(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t* value) {
    if (offset != ROOT_COMPLEX_BASE || bytes != 4) return false;
    // The setting block is the index, and its limit of 2 keeps it inside the array. Bit 0 is set
    // in each case, so block=0 reads as 1 and not as 0.
    const uint64_t bases[] = {0, device->Resources[0].Base, kNowhere};
    *value = bases[MachineNumberSetting(device, "block", 1, 2)] | 1;
    return true;
}

}  // namespace

constinit const MACHINE_MODEL kDovraLpcBridgeModel = {
    .Family = "lpc",
    .Create = Create,
    .Read = Read,
    .Write = Write,
    .Reset = nullptr,
    .Free = nullptr,
    .Settings = "vscc block",
    .ReadConfig = ReadConfig,
};
