// What the functions of a controller and its firmware settle their turns with.
#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/dovra_model.h"

namespace dovra_model {
namespace {

constexpr uint32_t SOFTWARE_SEMAPHORE = 0x5B50;
constexpr uint32_t AGAINST_FIRMWARE = Bit(1);
constexpr uint32_t AMONG_SOFTWARE = Bit(0);

constexpr uint32_t FIRMWARE_STATE = 0x5B54;
constexpr uint32_t PHY_RESET_ALLOWED = Bit(6);

constexpr uint32_t RESOURCES = 0x5B5C;

struct SEMAPHORE {
    bool Stuck = false;
    bool FirmwareHolds = false;
};

SEMAPHORE& SemaphoreOf(FUNCTION& function) { return function.Controller->State.Of<SEMAPHORE>(); }

uint32_t ReadSemaphore(FUNCTION& function, uint32_t offset) {
    if (SemaphoreOf(function).Stuck) return Cell(function, offset) | AMONG_SOFTWARE;
    return Cell(function, offset).fetch_or(AMONG_SOFTWARE);
}

void WriteSemaphore(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) =
        SemaphoreOf(function).FirmwareHolds ? value & ~AGAINST_FIRMWARE : value;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = SOFTWARE_SEMAPHORE, .Shared = true, .Read = ReadSemaphore, .Write = WriteSemaphore},
    {.Offset = FIRMWARE_STATE, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = RESOURCES, .Shared = true},
};

void Reset(FUNCTION& function, RESET kind) {
    if (kind == RESET::POWER && IsChipset(function))
        Cell(function, FIRMWARE_STATE) = PHY_RESET_ALLOWED;
}

}  // namespace

extern const TOPIC kSemaphoreTopic = {.Registers = kRegisters, .Reset = Reset};

}  // namespace dovra_model

using namespace dovra_model;

void DovraModelStickSemaphore(MACHINE_DEVICE* device, bool stuck) {
    const ENTRY entry(device);
    SemaphoreOf(entry.Function).Stuck = stuck;
}

void DovraModelFirmwareHoldsSemaphore(MACHINE_DEVICE* device, bool holds) {
    const ENTRY entry(device);
    SemaphoreOf(entry.Function).FirmwareHolds = holds;
}
