// The model as the PCI bus sees it: a function's life, its resources and configuration space.
#include "machine/models/dovra/dovra_model.h"

#include "machine/models/dovra/chipset_model.h"
#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/flash.h"
#include "machine/models/dovra/interrupts.h"
#include "machine/models/dovra/virtual_functions.h"

namespace dovra_model {
namespace {

constexpr uint32_t REGISTER_RESOURCE = 0;
constexpr uint32_t PORT_RESOURCE = 2;
constexpr uint32_t PORT_COUNT = 32;

constexpr uint32_t PCIX_CAPABILITY = 0xE4;
constexpr uint16_t PCIX_CAPABILITY_ID = 7;
constexpr uint32_t PCIX_COMMAND = 0xE6;
constexpr uint32_t PCIX_COMMAND_WRITABLE = 0x7F;

constexpr uint32_t LONGEST_LATENCIES = 0xA8;  // ZWBD and ZWBR: snooped, and not
// A PCI Express latency: the value 3 in the low ten bits times the scale 4 in bits 12 to 10, which
// is 2^20 ns, gives about 3.1 ms.
constexpr uint32_t THREE_MILLISECONDS = 0x1003;

constexpr MACHINE_IDENTITY kDefaultIdentity = {.DeviceId = 0x4040, .Revision = 3};

void AddPcixCapability(FUNCTION& function) {
    MachineAddCapability(function.Device, PCIX_CAPABILITY, PCIX_CAPABILITY_ID);
    MachineDefineConfig(function.Device, PCIX_COMMAND, 2, 0, PCIX_COMMAND_WRITABLE);
}

void AddUsualCapabilities(FUNCTION& function) { MachineAddUsualCapabilities(function.Device); }

void AddRegisterWindow(FUNCTION& function) { MachineAddRegisterWindow(function.Device); }

// The two validation boards lack it.
void AddChipsetFlashResource(FUNCTION& function) {
    const uint16_t id = function.Device->Identity.DeviceId;
    if (id == 0x4530 || id == 0x4570) return;
    MachineAddResource(function.Device, DOVRA_MODEL_CHIPSET_FLASH_RESOURCE,
                       MACHINE_RESOURCE_KIND::MEMORY32, CHIPSET_FLASH_SPACE);
}

void AddLatencies(FUNCTION& function) {
    MachineDefineConfig(function.Device, LONGEST_LATENCIES, 4,
                        THREE_MILLISECONDS << 16 | THREE_MILLISECONDS);
}

// Ranges in the order of MAC_TYPE, both ends included. A type gets every row that spans it, from
// top to bottom: ZWBD takes the usual capabilities, the register window, the flash resource and
// the latencies. Moving a type in the enum therefore changes what it gets here.
constexpr struct {
    uint32_t First;
    uint32_t Last;
    void (*Add)(FUNCTION& function);
} kParts[] = {
    // clang-format off
    {K304, K306B, AddPcixCapability},
    {K361, K475_VF, AddUsualCapabilities},
    {K364, K333, ConnectVectorTable},
    {K365, K462, ConnectVectorTable},
    {K366, K366, ConnectVirtualFunctions},
    {ZWB2, ZWBR, AddRegisterWindow},
    {K330, K462, AddRegisterWindow},
    {QXV8, ZWBD, AddChipsetFlashResource},
    {ZWBD, ZWBR, AddLatencies},
    // clang-format on
};

// Turns an offset within a resource into one among the function's registers: 0x10 in the flash
// resource becomes 0x2'0010. The type is tested as well, since for other types this resource
// number does not mean the chipset's flash registers and the offset must stay as it is. The range
// has to match the row of AddChipsetFlashResource in kParts.
uint64_t InRegisterSpace(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset) {
    const bool of_flash =
        resource == DOVRA_MODEL_CHIPSET_FLASH_RESOURCE && IsType(FunctionOf(device), QXV8, ZWBD);
    return of_flash ? CHIPSET_FLASH_REGISTERS + offset : offset;
}

void Connect(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY32,
                       RegisterResourceBytes(function));
    ConnectFlashWindow(function);
    // The answer of IsType is the default, so types from K304 to K462 have the ports unless the
    // setting is 0, and the others lack them unless it is 1.
    if (MachineNumberSetting(device, "ports", IsType(function, K304, K462), 1) != 0) {
        MachineAddResource(device, PORT_RESOURCE, MACHINE_RESOURCE_KIND::PORTS, PORT_COUNT);
    }
    for (const auto& row : kParts) {
        if (IsType(function, row.First, row.Last)) row.Add(function);
    }
}

MACHINE_DEVICE* Create(const char* settings) {
    MACHINE_DEVICE* device = MachineNewDevice(kDefaultIdentity);
    // Looked up by the device's own identity, which decides the type and with it everything that
    // Connect adds.
    const DOVRA_CHIP* chip = FindChip(device->Identity.DeviceId);
    if (chip == nullptr) {
        return MachineRefuse("0x%04X is no 1 GbE controller", device->Identity.DeviceId);
    }
    return CreateFunction(device, *chip, Connect);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    uint64_t value = 0;
    // The flash window is asked first, then the vector table; only what neither claims is taken as
    // a register or port access. Write keeps the same order.
    if (ReadFlashWindow(FunctionOf(device), resource, offset, bytes, &value)) return value;
    if (IsVectorTable(FunctionOf(device), resource)) {
        return MachineLoad(FunctionOf(device).InterruptTable, offset, bytes);
    }
    offset = InRegisterSpace(device, resource, offset);
    return (resource == PORT_RESOURCE ? HostReadPorts : HostRead)(FunctionOf(device), offset,
                                                                  bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    if (WriteFlashWindow(FunctionOf(device), resource, offset, bytes, value)) return;
    if (IsVectorTable(FunctionOf(device), resource)) {
        // A write to the table goes through its own routine, while Read takes the bytes straight
        // from the table.
        return WriteVectorTable(ENTRY(device).Function, offset, bytes, value);
    }
    offset = InRegisterSpace(device, resource, offset);
    (resource == PORT_RESOURCE ? HostWritePorts : HostWrite)(FunctionOf(device), offset, bytes,
                                                             value);
}

void ConfigWritten(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value) {
    const ENTRY entry(device);
    // The offset is not looked at, so the hook runs on every configuration write, whichever field
    // it hits. It is null where no topic entered one.
    if (PortOf(entry.Function).ConfigWritten) PortOf(entry.Function).ConfigWritten(entry.Function);
    if (TypeOf(entry.Function) == K366) FollowVirtualCapability(entry.Function);
}

}  // namespace
}  // namespace dovra_model

using namespace dovra_model;

// Settings lists names that the topics and Connect look up, such as sectors, first_sector and
// erase for the chipset's flash, and ports for the port resource.
const MACHINE_MODEL kDovraModel = {
    .Family = "dovra",
    .Create = Create,
    .Read = Read,
    .Write = Write,
    .Reset = PowerOnFunction,
    .Free = FreeFunction,
    .Settings =
        "sectors first_sector erase media phy phy_address phy_bus ports nvm words port vf link "
        "configured flash_id flash_access flash",
    .ConfigWritten = ConfigWritten,
};
