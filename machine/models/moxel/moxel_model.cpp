// The model as the PCI bus sees it, and the way from its window to the indirect registers.
#include "machine/models/moxel/moxel_model.h"

#include "machine/models/moxel/controller.h"

namespace moxel_model {
namespace {

// Ends below INDIRECT, 0x1'0000, so no offset inside the window names an indirect register; the
// way there is through the address and data pairs.
constexpr uint32_t WINDOW_BYTES = 0x1000;
constexpr uint32_t INDIRECT_BYTES = 0x8000;
constexpr uint32_t INDIRECT_DATA = 0x54;  // its address register lies 4 bytes lower
constexpr uint32_t PAIR_STRIDE = 8;
constexpr uint32_t PAIR_COUNT = 8;
constexpr uint32_t PROCESSOR_STATE = INDIRECT + 0xA0;

constexpr MACHINE_IDENTITY kDefaultIdentity = {
    .VendorId = 0x5457, .DeviceId = 0x8000, .SubsystemVendorId = 0x5457};

// 0: there is no such register, or it is not reached through this pair.
uint32_t Selected(FUNCTION& function, uint32_t data_register) {
    const uint32_t address = Cell(function, data_register - 4);
    // The bound keeps INDIRECT + address inside the register space that kChip declares.
    if (address >= INDIRECT_BYTES || address % 4 != 0) return 0;
    // Each port has a pair of its own, but MDIO answers through pair 0 for all of them. Port 2
    // reaches its other registers through the data register at 0x54 + 2 * 8 = 0x64, and MDIO
    // through the one at 0x54.
    const uint32_t pair = INDIRECT + address == MDIO ? 0 : function.Port;
    return data_register == INDIRECT_DATA + PAIR_STRIDE * pair ? INDIRECT + address : 0;
}

uint32_t ReadData(FUNCTION& function, uint32_t offset) {
    // Goes through ReadRegister, not Cell, so that the handlers and the clear-on-read rules of the
    // indirect register apply as well. Without a register behind the pair the host reads all ones.
    const uint32_t reg = Selected(function, offset);
    return reg != 0 ? ReadRegister(function, reg) : ALL_BITS;
}

void WriteData(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t reg = Selected(function, offset);
    // A write that selects nothing is dropped.
    if (reg != 0) WriteRegister(function, reg, value);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = INDIRECT_DATA,
     .Count = PAIR_COUNT,
     .Stride = PAIR_STRIDE,
     .Read = ReadData,
     .Write = WriteData},
    {.Offset = PROCESSOR_STATE, .PowerOnValue = 0x80, .ReadOnly = ALL_BITS},
};

constexpr TOPIC kWindow = {.Registers = kRegisters};
constexpr const TOPIC* kTopics[] = {&kWindow, &kStorage, &kPhy, &kQueues};
// The space covers the window and the indirect registers in one numbering, which is why the topics
// can list both kinds in the same way.
constexpr CHIP kChip = {"moxel", INDIRECT + INDIRECT_BYTES, kTopics};

void Connect(FUNCTION& function) {
    MachineAddResource(function.Device, 0, MACHINE_RESOURCE_KIND::MEMORY64, WINDOW_BYTES);
    MachineAddUsualCapabilities(function.Device);
}

MACHINE_DEVICE* Create(const char* settings) {
    return CreateFunction(MachineNewDevice(kDefaultIdentity), kChip, Connect);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    return HostRead(FunctionOf(device), offset, bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    HostWrite(FunctionOf(device), offset, bytes, value);
}

}  // namespace
}  // namespace moxel_model

// The phy setting is not taken from the argument of Create; the PHY topic looks it up on the
// device with PhyTypeOf.
constinit const MACHINE_MODEL kMoxelModel = {
    .Family = "moxel",
    .Create = moxel_model::Create,
    .Read = moxel_model::Read,
    .Write = moxel_model::Write,
    .Reset = kit::PowerOnFunction,
    .Free = kit::FreeFunction,
    .Settings = "phy",
};
