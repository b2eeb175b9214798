// The model as the PCI bus sees it: registers in memory and behind two ports, and the flash window.
#include "machine/models/v12x/v12x_model.h"

#include "machine/models/v12x/topics.h"

namespace v12x_model {
namespace {

constexpr uint32_t REGISTER_RESOURCE = 0;
constexpr uint32_t FLASH_RESOURCE = 2;
constexpr uint32_t PORT_RESOURCE = 4;
constexpr uint32_t FLASH_WINDOW_BYTES = 0x8'0000;
constexpr uint32_t PORTS = 32;

constexpr uint32_t PCIX_CAPABILITY = 0xE4;
constexpr uint16_t PCIX_ID = 7;

constexpr const TOPIC* kTopics[] = {&kMacTopic, &kStorageTopic, &kTrafficTopic};
constexpr CHIP kChip = {"v12x", 0x2'0000, kTopics};

void Connect(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64,
                       kChip.RegisterSpace);
    MachineAddResource(device, FLASH_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64, FLASH_WINDOW_BYTES);
    MachineAddResource(device, PORT_RESOURCE, MACHINE_RESOURCE_KIND::PORTS, PORTS);
    MachineAddCapability(device, PCIX_CAPABILITY, PCIX_ID);
    MachineDefineConfig(device, PCIX_CAPABILITY + 2, 2, 0x0002, 0x007F);
}

MACHINE_DEVICE* Create(const char* settings) {
    return CreateFunction(MachineNewDevice({.DeviceId = 0x6000}), kChip, Connect);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    if (resource == FLASH_RESOURCE) return ReadFlashWindow(ENTRY(device).Function, offset, bytes);
    return (resource == PORT_RESOURCE ? HostReadPorts : HostRead)(FunctionOf(device), offset,
                                                                  bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    if (resource == FLASH_RESOURCE) {
        return WriteFlashWindow(ENTRY(device).Function, offset, bytes, value);
    }
    (resource == PORT_RESOURCE ? HostWritePorts : HostWrite)(FunctionOf(device), offset, bytes,
                                                             value);
}

}  // namespace
}  // namespace v12x_model

constinit const MACHINE_MODEL kV12xModel = {
    .Family = "v12x",
    .Create = v12x_model::Create,
    .Read = v12x_model::Read,
    .Write = v12x_model::Write,
    .Reset = kit::PowerOnFunction,
    .Free = kit::FreeFunction,
    .Settings = "flashid optics",
};
