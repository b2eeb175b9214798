// The model as the PCI bus sees it: a function's life, its resources and configuration space.
#include "machine/models/dovra/dovra_model.h"

#include "machine/models/dovra/controller.h"

namespace dovra_model {
namespace {

constexpr uint32_t REGISTER_RESOURCE = 0;
constexpr uint32_t PORT_RESOURCE = 2;
constexpr uint32_t PORT_COUNT = 32;

constexpr uint32_t PCIX_CAPABILITY = 0xE4;
constexpr uint16_t PCIX_CAPABILITY_ID = 7;
constexpr uint32_t PCIX_COMMAND = 0xE6;
constexpr uint32_t PCIX_COMMAND_WRITABLE = 0x7F;

constexpr MACHINE_IDENTITY kDefaultIdentity = {.DeviceId = 0x4040, .Revision = 3};

void Connect(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY32, REGISTER_SPACE);
    if (MachineNumberSetting(device, "ports", IsType(function, 3, 32), 1) != 0) {
        MachineAddResource(device, PORT_RESOURCE, MACHINE_RESOURCE_KIND::PORTS, PORT_COUNT);
    }
    if (IsType(function, 3, 8)) {
        MachineAddCapability(device, PCIX_CAPABILITY, PCIX_CAPABILITY_ID);
        MachineDefineConfig(device, PCIX_COMMAND, 2, 0, PCIX_COMMAND_WRITABLE);
    }
    if (TypeOf(function) >= 13) MachineAddUsualCapabilities(device);
}

MACHINE_DEVICE* Create(const char* settings) {
    MACHINE_DEVICE* device = MachineNewDevice(kDefaultIdentity);
    const DOVRA_CHIP* chip = FindChip(device->Identity.DeviceId);
    if (chip == nullptr) {
        return MachineRefuse("0x%04X is no 1 GbE controller", device->Identity.DeviceId);
    }
    return CreateFunction(device, *chip, Connect);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    return (resource == PORT_RESOURCE ? HostReadPorts : HostRead)(FunctionOf(device), offset,
                                                                  bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    (resource == PORT_RESOURCE ? HostWritePorts : HostWrite)(FunctionOf(device), offset, bytes,
                                                             value);
}

}  // namespace
}  // namespace dovra_model

using namespace dovra_model;

const MACHINE_MODEL kDovraModel = {
    .Family = "dovra",
    .Create = Create,
    .Read = Read,
    .Write = Write,
    .Reset = PowerOnFunction,
    .Free = FreeFunction,
    .Settings = "media phy phy_address phy_bus ports nvm words port vf",
};
