// The model as the PCI bus sees it: a function's life and its two memory resources.
#include "machine/models/brenq/brenq_model.h"

#include <algorithm>

#include "machine/models/brenq/controller.h"
#include "machine/models/brenq/flash.h"

namespace brenq_model {
namespace {

constexpr uint32_t REGISTER_RESOURCE = 0;  // with the flash window behind the registers
constexpr uint32_t INTERRUPT_TABLE_RESOURCE = 2;
constexpr uint32_t INTERRUPT_TABLE_SIZE = 0x8000;
constexpr uint32_t INTERRUPT_TABLE_PLACE = 0x74;  // in configuration space

constexpr MACHINE_IDENTITY kDefaultIdentity = {.DeviceId = 0x1580, .Revision = 2};

bool IsSecondGeneration(uint16_t device_id) {
    return device_id == 0x374C || device_id == 0xF0A2 ||
           (device_id >= 0x37CC && device_id <= 0x37D3);
}

FUNCTION& FunctionOf(MACHINE_DEVICE* device) { return *static_cast<FUNCTION*>(device->Data); }

CONTROLLER* JoinController(MACHINE_DEVICE* device) {
    MACHINE_DEVICE* sibling = MachineSibling(device);
    if (sibling) return FunctionOf(sibling).Controller;
    auto* controller = new CONTROLLER;
    controller->SecondGeneration = IsSecondGeneration(device->Identity.DeviceId);
    controller->Registers = MachineNewRegisters(REGISTER_SPACE);
    return controller;
}

MACHINE_DEVICE* Create(const char* settings) {
    MACHINE_DEVICE* device = MachineNewDevice(kDefaultIdentity);
    auto* function = new FUNCTION;
    function->Device = device;
    function->Controller = JoinController(device);
    function->Registers = MachineNewRegisters(REGISTER_SPACE);
    function->InterruptTable = MachineNewRegisters(INTERRUPT_TABLE_SIZE);
    device->Data = function;

    const ENTRY entry(device);
    entry.Controller.Functions.push_back(function);
    for (const TOPIC* topic : Topics()) {
        if (topic->Create && !topic->Create(*function)) return nullptr;
    }
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64,
                       SpaceWithFlashWindow(entry.Controller));
    MachineAddResource(device, INTERRUPT_TABLE_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64,
                       INTERRUPT_TABLE_SIZE);
    MachineAddUsualCapabilities(device);
    MachineDefineConfig(device, INTERRUPT_TABLE_PLACE, 4, INTERRUPT_TABLE_RESOURCE);
    MachineAddRegisterWindow(device);
    ResetFunction(*function, RESET::POWER);
    return device;
}

// An access that is not one whole register touches each register that it overlaps once.
// `visit` gets the register's offset, the bytes within it, and the bytes within the access.
template <typename VISIT>
void ForEachRegister(uint32_t offset, uint32_t bytes, VISIT visit) {
    for (uint32_t done = 0; done < bytes && offset + done < REGISTER_SPACE;) {
        const uint32_t within = (offset + done) % 4;
        const uint32_t size = std::min(4 - within, bytes - done);
        visit(offset + done - within, BITS{8 * (within + size) - 1, 8 * within}, 8 * done);
        done += size;
    }
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    FUNCTION& function = FunctionOf(device);
    if (resource != REGISTER_RESOURCE) return MachineLoad(function.InterruptTable, offset, bytes);
    if (offset >= REGISTER_SPACE) return ReadFlashWindow(ENTRY(device).Function, offset, bytes);
    if (bytes == 4 && offset % 4 == 0) return HostRead(function, offset);
    uint64_t value = 0;
    ForEachRegister(offset, bytes, [&](uint32_t reg, BITS part, uint32_t shift) {
        value |= uint64_t{part.Of(HostRead(function, reg))} << shift;
    });
    return value;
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
    if (bytes == 4 && offset % 4 == 0) return HostWrite(function, offset, value);
    ForEachRegister(offset, bytes, [&](uint32_t reg, BITS part, uint32_t shift) {
        HostWrite(function, reg, (Cell(function, reg) & ~part.Mask()) | part.With(value >> shift));
    });
}

void Reset(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    MachineResetRegisters(entry.Function.Registers);
    MachineResetRegisters(entry.Function.InterruptTable);
    if (IsFirst(entry.Function)) MachineResetRegisters(entry.Controller.Registers);
    ResetFunction(entry.Function, RESET::POWER);
}

// Functions go only with their computer, so no timer runs any more.
void Free(MACHINE_DEVICE* device) {
    FUNCTION* function = &FunctionOf(device);
    CONTROLLER* controller = function->Controller;
    for (const TOPIC* topic : Topics()) {
        if (topic->Free) topic->Free(*function);
    }
    std::erase(controller->Functions, function);
    MachineFreeRegisters(function->Registers);
    MachineFreeRegisters(function->InterruptTable);
    delete function;
    if (!controller->Functions.empty()) return;
    MachineFreeRegisters(controller->Registers);
    delete controller;
}

}  // namespace
}  // namespace brenq_model

using namespace brenq_model;

const MACHINE_MODEL kBrenqModel = {
    .Family = "brenq",
    .Create = Create,
    .Read = Read,
    .Write = Write,
    .Reset = Reset,
    .Free = Free,
    .Settings = "nvm blank direct flash flashid window queues",
};

BRENQ_MODEL_SWITCHES& BrenqModelSwitches(MACHINE_DEVICE* device) {
    return ENTRY(device).Controller.Switches;
}

uint32_t BrenqModelRegister(MACHINE_DEVICE* device, uint32_t offset) {
    return ReadRegister(ENTRY(device).Function, offset);
}

void BrenqModelSetRegister(MACHINE_DEVICE* device, uint32_t offset, uint32_t value) {
    Cell(ENTRY(device).Function, offset) = value;
}

void BrenqModelForceBits(MACHINE_DEVICE* device, uint32_t offset, uint32_t mask, uint32_t bits) {
    const ENTRY entry(device);
    entry.Function.Forced[offset] = {mask, bits};
    entry.Function.HasForcedBits = true;
}
