// The model as the PCI bus sees it: two kinds of function, and their three memory resources.
#include "machine/models/jorsk/jorsk_model.h"

#include "machine/models/jorsk/controller.h"

namespace jorsk_model {

extern const TOPIC kPhysicalFunctionTopic;
extern const TOPIC kVirtualFunctionTopic;
extern const TOPIC kPhysicalMailboxesTopic;
extern const TOPIC kVirtualMailboxTopic;
extern const TOPIC kSwitchManagerTopic;
extern const TOPIC kFlashTopic;
extern const TOPIC kTransmitTopic;
extern const TOPIC kReceiveTopic;

namespace {

constexpr uint16_t PHYSICAL_DEVICE_ID = 0xA000;
constexpr uint16_t VIRTUAL_DEVICE_ID = 0xA003;

// Base address registers.
constexpr uint32_t REGISTER_RESOURCE = 0;
constexpr uint32_t MSIX_RESOURCE = 2;
constexpr uint32_t SWITCH_RESOURCE = 4;

// The first resource ends where the switch's own registers begin in the register space, so these
// are reached through the third resource and not by running past the end of the first.
constexpr uint32_t REGISTER_BYTES = SwitchWord(0);
constexpr uint32_t MSIX_BYTES = 0x2000;
constexpr uint32_t SWITCH_BYTES = 0x400'0000;
// One past the last switch register. PlaceOfSwitchRegister returns it as an offset at which no
// register lies.
constexpr uint32_t REGISTER_SPACE = SwitchWord(SWITCH_REGISTERS);

constexpr REGISTER kSwitchRegisters[] = {
    {.Offset = SwitchWord(3), .PowerOnValue = Bit(2), .Shared = true},
};
constexpr TOPIC kSwitchTopic = {.Registers = kSwitchRegisters};

constexpr const TOPIC* kPhysicalTopics[] = {
    // clang-format off
    &kPhysicalFunctionTopic,
    &kSwitchTopic,
    &kPhysicalMailboxesTopic,
    &kSwitchManagerTopic,
    &kFlashTopic,
    &kTransmitTopic,
    &kReceiveTopic,
    // clang-format on
};
constexpr const TOPIC* kVirtualTopics[] = {&kVirtualFunctionTopic, &kVirtualMailboxTopic};

// The two chips share a name and a register space. Connect tells them apart by address, so a
// function must be made from one of these objects and not from a copy.
constexpr CHIP kPhysicalChip = {"jorsk", REGISTER_SPACE, kPhysicalTopics, MSIX_BYTES};
constexpr CHIP kVirtualChip = {"jorsk", REGISTER_SPACE, kVirtualTopics, MSIX_BYTES};

// A virtual function's parent is the last physical one in the controller's list, as the loop runs
// on after a match: after P0, V, P1 a new virtual function belongs to P1. If there is none, Parent
// is left alone, and the mailboxes check it for null.
void Connect(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    const bool is_physical = function.Chip == &kPhysicalChip;
    MachineAddResource(device, REGISTER_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64, REGISTER_BYTES);
    MachineAddResource(device, MSIX_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64, MSIX_BYTES);
    DefineConfiguration(function, is_physical);
    if (is_physical) {
        MachineAddResource(device, SWITCH_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY64, SWITCH_BYTES);
        return;
    }
    for (FUNCTION* earlier : function.Controller->Functions) {
        if (earlier->Chip == &kPhysicalChip) EndpointOf(function).Parent = earlier;
    }
}

MACHINE_DEVICE* Create(const char* settings) {
    MACHINE_DEVICE* device = MachineNewDevice({.DeviceId = PHYSICAL_DEVICE_ID});
    // The id is read back from the device because device=0xA003 replaces the default given above,
    // and that alone makes the function virtual.
    const bool is_virtual = device->Identity.DeviceId == VIRTUAL_DEVICE_ID;
    return CreateFunction(device, is_virtual ? kVirtualChip : kPhysicalChip, Connect);
}

// In the register space; outside it for a register that is not there for this function.
uint64_t PlaceOfSwitchRegister(FUNCTION& function, uint64_t offset) {
    const ENDPOINT& endpoint = EndpointOf(function);
    if (!endpoint.MayUseSwitch) return REGISTER_SPACE;
    // A test platform counts registers by bytes: offset 3 becomes 4 * 3 = 12 bytes, the place of
    // register 3. Elsewhere the offset is in bytes already.
    return SwitchWord(0) + (endpoint.IsTestPlatform ? 4 * offset : offset);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    FUNCTION& function = FunctionOf(device);
    // The interrupt table is memory of its own, so it must be handled before the offset is taken
    // for one in the register space. Offsets in the first resource need no change.
    if (resource == MSIX_RESOURCE) return MachineLoad(function.InterruptTable, offset, bytes);
    if (resource == SWITCH_RESOURCE) offset = PlaceOfSwitchRegister(function, offset);
    return HostRead(function, offset, bytes);
}

void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    FUNCTION& function = FunctionOf(device);
    if (resource == MSIX_RESOURCE) {
        return MachineStore(function.InterruptTable, offset, bytes, value);
    }
    // The same mapping as in Read, so that a switch register is written and read at one place.
    if (resource == SWITCH_RESOURCE) offset = PlaceOfSwitchRegister(function, offset);
    HostWrite(function, offset, bytes, value);
}

}  // namespace
}  // namespace jorsk_model

// constinit makes the compiler insist on static initialization, so the model is complete before
// dynamic initializers run.
constinit const MACHINE_MODEL kJorskModel = {
    .Family = "jorsk",
    .Create = jorsk_model::Create,
    .Read = jorsk_model::Read,
    .Write = jorsk_model::Write,
    .Reset = kit::PowerOnFunction,
    .Free = kit::FreeFunction,
    .Settings = "pep bar4 platform ari vfs vf generation lanes flash page",
    .ReadConfig = jorsk_model::ReadConfiguration,
    .ConfigWritten = jorsk_model::ConfigurationWritten,
};
