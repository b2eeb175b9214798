// The model as the PCI bus sees it: the same registers in memory and at ports, and the flash
// window.
#include "machine/models/k20x/k20x_model.h"

#include "machine/models/k20x/topics.h"

namespace k20x_model {
namespace {

// Connects the controller to the simulated bus through the table at the end. Connect declares the
// three resources, and Read and Write then choose by resource number: flash accesses go to the
// storage topic, all others to the common register handling of the kit.
constexpr uint32_t REGISTER_RESOURCE = 0;
constexpr uint32_t PORT_RESOURCE = 1;
constexpr uint32_t FLASH_RESOURCE = 2;
constexpr uint32_t PAGE_BYTES = 4096;
constexpr uint32_t EXPANSION_ROM = 0x30;  // in configuration space

constexpr const TOPIC* kTopics[] = {&kUnitsTopic, &kPhyTopic, &kStorageTopic};
constexpr CHIP kChip = {"k20x", 32, kTopics};

void Connect(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY32, PAGE_BYTES);
    // The port window spans just the register space, while the memory window takes a full page.
    MachineAddResource(device, PORT_RESOURCE, MACHINE_RESOURCE_KIND::PORTS, kChip.RegisterSpace);
    MachineAddResource(device, FLASH_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY32, FLASH_BYTES);
    MachineDefineConfig(device, EXPANSION_ROM, 4, 0, ALL_BITS);
    MachineLimitDmaTo32Bits();
}

MACHINE_DEVICE* Create(const char* settings) {
    // By these defaults the EEPROM has 64 words, as the device is below 0x5140, and the self test
    // exists, as it starts at revision 8.
    return CreateFunction(MachineNewDevice({.DeviceId = 0x5000, .Revision = 8}), kChip, Connect);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    if (resource == FLASH_RESOURCE) return ReadFlashWindow(ENTRY(device).Function, offset, bytes);
    // Memory and ports are not told apart: the offset alone selects the register.
    return HostRead(FunctionOf(device), offset, bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    if (resource == FLASH_RESOURCE)
        return WriteFlashWindow(ENTRY(device).Function, offset, bytes, value);
    HostWrite(FunctionOf(device), offset, bytes, value);
}

}  // namespace
}  // namespace k20x_model

constinit const MACHINE_MODEL kK20xModel = {
    .Family = "k20x",
    .Create = k20x_model::Create,
    .Read = k20x_model::Read,
    .Write = k20x_model::Write,
    .Reset = kit::PowerOnFunction,
    .Free = kit::FreeFunction,
    .Settings = "words flashid phy",
};
