// The model as the PCI bus sees it: one memory resource, with the registers and the flash window.
#include "machine/models/qelt/qelt_model.h"

#include "machine/models/brenq/core/reset.h"
#include "machine/models/qelt/flash.h"

namespace qelt_model {

extern const TOPIC kFlashTopic;
extern const TOPIC kNvmCommandsTopic;
extern const TOPIC kFirmwareTopic;

namespace {

constexpr uint32_t REGISTER_SPACE = 0x80'0000;
constexpr uint64_t FLASH_WINDOW_START = 0x100'0000;
constexpr uint64_t RESOURCE_SIZE = 0x200'0000;

constexpr uint32_t FUNCTION_RESET = 0x9'1800;
constexpr uint32_t MICROSECOND_TIMER = 0xB'8214;

uint32_t ReadTimer(FUNCTION& function, uint32_t offset) {
    return static_cast<uint32_t>(MachineTime()) + SwitchesOf(*function.Controller).TimerOffset;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = FUNCTION_RESET, .Write = brenq_model::WriteFunctionReset},
    {.Offset = MICROSECOND_TIMER, .Read = ReadTimer},
};

constexpr TOPIC kFunctionTopic = {
    .Registers = kRegisters,
    .Reset = [](FUNCTION& function, RESET kind) { Cell(function, FUNCTION_RESET) = 0; },
};

constexpr const TOPIC* kTopics[] = {
    // clang-format off
    &kFunctionTopic,
    &brenq_model::kResetTopic,
    &kFlashTopic,
    &brenq_model::kIntegratedFlashTopic,
    &brenq_model::kAdminQueueTopic,
    &brenq_model::kNvmLockTopic,
    &kNvmCommandsTopic,
    &kFirmwareTopic,
    // clang-format on
};
constexpr CHIP kChip = {"qelt", REGISTER_SPACE, kTopics};

void Connect(FUNCTION& function) {
    MachineAddResource(function.Device, 0, MACHINE_RESOURCE_KIND::MEMORY64, RESOURCE_SIZE);
    MachineAddUsualCapabilities(function.Device);
}

MACHINE_DEVICE* Create(const char* settings) {
    return CreateFunction(MachineNewDevice({.DeviceId = 0xB000}), kChip, Connect);
}

uint64_t Read(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes) {
    if (offset < FLASH_WINDOW_START) return HostRead(FunctionOf(device), offset, bytes);
    return ReadFlashWindow(ENTRY(device).Function, offset - FLASH_WINDOW_START, bytes);
}

// The flash window takes no writes.
void Write(MACHINE_DEVICE* device, uint32_t resource, uint64_t offset, uint32_t bytes,
           uint64_t value) {
    HostWrite(FunctionOf(device), offset, bytes, value);
}

}  // namespace
}  // namespace qelt_model

constinit const MACHINE_MODEL kQeltModel = {
    .Family = "qelt",
    .Create = qelt_model::Create,
    .Read = qelt_model::Read,
    .Write = qelt_model::Write,
    .Reset = kit::PowerOnFunction,
    .Free = kit::FreeFunction,
    .Settings = "blank debug flash window",
};
