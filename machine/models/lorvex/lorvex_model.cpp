// The model as the PCI bus sees it: a function's life, its resources and configuration space.
#include "machine/models/lorvex/lorvex_model.h"

#include <bit>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/flash.h"

namespace lorvex_model {
namespace {

// The bus reaches a controller through the functions in kLorvexModel. Create looks up the chip by
// device ID and hands Connect to CreateFunction, to lay out the resources and capabilities. Read
// and Write then send each access by its resource to the ports, the interrupt table, the flash
// window or the registers. Where the flash shares the register resource, the offset alone decides
// between the two, so Connect and ReachesFlash must agree on which types do so.
constexpr uint32_t REGISTER_RESOURCE = 0;
constexpr uint32_t FLASH_RESOURCE_OF_V128 = 1;
constexpr uint32_t PORT_RESOURCE = 2;
constexpr uint32_t INTERRUPT_TABLE_RESOURCE = 3;

constexpr uint32_t PORT_COUNT = 32;

constexpr uint32_t MSI_X_CONTROL_OF_V128 = 0x62;
constexpr uint32_t VECTORS_OF_V128 = 18;

constexpr MACHINE_IDENTITY kDefaultIdentity = {.DeviceId = 0x10FB, .Revision = 1};

bool HasFlashBehindRegisters(const FUNCTION& function) {
    return TypeOf(function) != V128 && !IsVirtual(TypeOf(function));
}

// Makes *offset one in the flash window, if that is where the access goes.
bool ReachesFlash(const FUNCTION& function, uint32_t resource, uint64_t* offset) {
    // Connect adds this resource for a V128 only, and its offsets already count from the start of
    // the flash.
    if (resource == FLASH_RESOURCE_OF_V128) return true;
    const uint32_t registers = function.Chip->RegisterSpace;
    // The offset is left unchanged on this path, since the caller goes on to use it for a
    // register. With a RegisterSpace of 0x20000, offset 0x1FFFC is still a register and 0x20010
    // becomes 0x10 in the flash.
    if (resource != REGISTER_RESOURCE || *offset < registers ||
        !HasFlashBehindRegisters(function)) {
        return false;
    }
    *offset -= registers;
    return true;
}

// The virtual functions that it switches on lie behind the port's registers, not on the bus.
void AddIovCapability(MACHINE_DEVICE* device) {
    constexpr uint32_t kAt = 0x160;
    constexpr uint16_t kId = 0x10;
    constexpr uint32_t kFunctions = 64;
    MachineAddCapability(device, kAt, kId);
    MachineDefineConfig(device, kAt + 0x08, 2, 0, 0x1F);     // control
    MachineDefineConfig(device, kAt + 0x0C, 2, kFunctions);  // initial
    MachineDefineConfig(device, kAt + 0x0E, 2, kFunctions);  // total
    MachineDefineConfig(device, kAt + 0x10, 2, 0, 0xFFFF);   // number
    // By the PCI rule virtual function n, counted from 0, has the port's routing ID plus 384 + 2n,
    // so the 64 end at +510. The stride of 2 leaves the places between them to a neighbouring
    // port.
    MachineDefineConfig(device, kAt + 0x14, 2, 384);         // first offset
    MachineDefineConfig(device, kAt + 0x16, 2, 2);           // stride
}

void SetVectorCountOfV128(MACHINE_DEVICE* device) {
    // The size field of MSI-X holds the number of vectors less one, so 18 is written as 17.
    MachineDefineConfig(device, MSI_X_CONTROL_OF_V128, 2, VECTORS_OF_V128 - 1);
}

// Each row whose mask holds the type's bit applies, so one type can get several parts.
constexpr struct {
    uint32_t Types;
    void (*Add)(MACHINE_DEVICE* device);
} kParts[] = {
    {PORTS & ~Types(V128), AddIovCapability},
    {~Types(V128, V129, V129_VF), MachineAddRegisterWindow},
    {Types(V128), SetVectorCountOfV128},
};

void Connect(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    const uint32_t window = HasFlashBehindRegisters(function) ? FlashBytes(function) : 0;
    // The size of a memory resource must be a power of two: 0x20000 of registers and 0x80000 of
    // flash make 0xA0000, rounded up to 0x100000. Accesses to the padding at the end go to the
    // flash functions as well.
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY32,
                       std::bit_ceil(function.Chip->RegisterSpace + window));
    if (TypeOf(function) == V128) {
        MachineAddResource(device, FLASH_RESOURCE_OF_V128, MACHINE_RESOURCE_KIND::MEMORY32,
                           FlashBytes(function));
    }
    MachineAddResource(device, PORT_RESOURCE, MACHINE_RESOURCE_KIND::PORTS, PORT_COUNT);
    MachineAddResource(device, INTERRUPT_TABLE_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY32,
                       function.Chip->InterruptTableSize);
    MachineAddUsualCapabilities(device);
    // The parts come after the usual capabilities, so that the vector count of a V128 is defined
    // last.
    for (const auto& row : kParts) {
        if (row.Types & Bit(TypeOf(function))) row.Add(device);
    }
}

MACHINE_DEVICE* Create(const char* settings) {
    MACHINE_DEVICE* device = MachineNewDevice(kDefaultIdentity);
    // The ID is taken from the device rather than from the default identity, and an ID without a
    // chip refuses the device.
    const LORVEX_CHIP* chip = FindChip(device->Identity.DeviceId);
    if (chip == nullptr) {
        return MachineRefuse("0x%04X is no 10 GbE controller", device->Identity.DeviceId);
    }
    return CreateFunction(device, *chip, Connect);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    FUNCTION& function = FunctionOf(device);
    if (resource == PORT_RESOURCE) return HostReadPorts(function, offset, bytes);
    if (resource == INTERRUPT_TABLE_RESOURCE) {
        return MachineLoad(function.InterruptTable, offset, bytes);
    }
    // When this is true, offset has already been made relative to the flash.
    if (ReachesFlash(function, resource, &offset)) return ReadFlashWindow(device, offset, bytes);
    return HostRead(function, offset, bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    FUNCTION& function = FunctionOf(device);
    if (resource == PORT_RESOURCE) return HostWritePorts(function, offset, bytes, value);
    if (resource == INTERRUPT_TABLE_RESOURCE) {
        MachineStore(function.InterruptTable, offset, bytes, value);
        // The write may have unmasked a vector whose message is still waiting. Without this call
        // the message would stay pending until another cause is signalled; with nothing pending
        // the call returns at once.
        return SendWaitingMessages(ENTRY(device).Function);
    }
    if (ReachesFlash(function, resource, &offset)) {
        return WriteFlashWindow(device, offset, bytes, value);
    }
    HostWrite(function, offset, bytes, value);
}

}  // namespace
}  // namespace lorvex_model

using namespace lorvex_model;

const MACHINE_MODEL kLorvexModel = {
    .Family = "lorvex",
    .Create = Create,
    .Read = Read,
    .Write = Write,
    .Reset = PowerOnFunction,
    .Free = FreeFunction,
    .Settings = "probe words page flash locked port vf phy phy_address",
};
