// The model as the PCI bus sees it: a function's life and its two memory resources.
#include "machine/models/brenq/brenq_model.h"

#include "machine/models/brenq/controller.h"
#include "machine/models/brenq/flash.h"

namespace brenq_model {
namespace {

constexpr uint32_t REGISTER_RESOURCE = 0;  // with the flash window behind the registers
constexpr uint32_t INTERRUPT_TABLE_RESOURCE = 2;
constexpr uint32_t INTERRUPT_TABLE_PLACE = 0x74;  // in configuration space

constexpr MACHINE_IDENTITY kDefaultIdentity = {.DeviceId = 0x1580, .Revision = 2};

const CHIP& ChipOf(MACHINE_DEVICE* device) {
    if (MACHINE_DEVICE* sibling = MachineSibling(device)) return *FunctionOf(sibling).Chip;
    const uint16_t id = device->Identity.DeviceId;
    const bool second = id == 0x374C || id == 0xF0A2 || (id >= 0x37CC && id <= 0x37D3);
    return second ? kSecondGeneration : kFirstGeneration;
}

void Connect(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64,
                       SpaceWithFlashWindow(*function.Controller));
    MachineAddResource(device, INTERRUPT_TABLE_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64,
                       function.Chip->InterruptTableSize);
    MachineAddUsualCapabilities(device);
    MachineDefineConfig(device, INTERRUPT_TABLE_PLACE, 4, INTERRUPT_TABLE_RESOURCE);
    MachineAddRegisterWindow(device);
}

MACHINE_DEVICE* Create(const char* settings) {
    MACHINE_DEVICE* device = MachineNewDevice(kDefaultIdentity);
    return CreateFunction(device, ChipOf(device), Connect);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    FUNCTION& function = FunctionOf(device);
    if (resource != REGISTER_RESOURCE) return MachineLoad(function.InterruptTable, offset, bytes);
    if (offset >= REGISTER_SPACE) return ReadFlashWindow(ENTRY(device).Function, offset, bytes);
    return HostRead(function, offset, bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    FUNCTION& function = FunctionOf(device);
    if (resource != REGISTER_RESOURCE) {
        return MachineStore(function.InterruptTable, offset, bytes, value);
    }
    if (offset >= REGISTER_SPACE) {
        return WriteFlashWindow(ENTRY(device).Function, offset, bytes, value);
    }
    HostWrite(function, offset, bytes, value);
}

}  // namespace
}  // namespace brenq_model

using namespace brenq_model;

const MACHINE_MODEL kBrenqModel = {
    .Family = "brenq",
    .Create = Create,
    .Read = Read,
    .Write = Write,
    .Reset = PowerOnFunction,
    .Free = FreeFunction,
    .Settings = "nvm blank direct flash flashid window queues",
};
