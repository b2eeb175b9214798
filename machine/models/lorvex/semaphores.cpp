// What the functions of a controller and its firmware settle their turns with, and the firmware's
// status registers beside them.
#include <array>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/lorvex_model.h"

namespace lorvex_model {
namespace {

// Models lock bits that are taken by reading and given back by writing. A read handler returns the
// register as it was and sets the lock bit in the same atomic step, so the reader that sees 0
// there owns the lock. The registers are shared between functions, and the two test switches are
// kept in the controller's state for the same reason. The V345A has the same registers at other
// offsets, which PLACES holds.
constexpr uint32_t AGAINST_FIRMWARE = Bit(1);
constexpr uint32_t AMONG_SOFTWARE = Bit(0);

constexpr uint32_t REGISTER_LOCK = Bit(31);  // from the V344 on

constexpr uint32_t FIRMWARE_VALID = Bit(15);

// Writable only on a V344 that has no working semaphore.
constexpr uint32_t PROBE = 0x5010;

struct PLACES {
    uint32_t Semaphore;
    uint32_t FirmwareMode;
    uint32_t PortSwap;
    uint32_t Resources;
};

constexpr PLACES kUsualPlaces = {0x10140, 0x10148, 0x10150, 0x10160};
constexpr PLACES kMovedPlaces = {0x15F70, 0x15F74, 0x15FEC, 0x15F78};

struct SEMAPHORE {
    bool Stuck = false;
    bool FirmwareHolds = false;
};

SEMAPHORE& SemaphoreOf(FUNCTION& function) { return function.Controller->State.Of<SEMAPHORE>(); }

uint32_t ReadSemaphore(FUNCTION& function, uint32_t offset) {
    // A stuck semaphore reads as taken whatever the cell holds, and the cell itself stays as it
    // was.
    if (SemaphoreOf(function).Stuck) return Cell(function, offset) | AMONG_SOFTWARE;
    return Cell(function, offset).fetch_or(AMONG_SOFTWARE);
}

void WriteSemaphore(FUNCTION& function, uint32_t offset, uint32_t value) {
    // While the firmware holds it, a written AGAINST_FIRMWARE does not stick: writing 3 leaves 1,
    // and reading back shows that the claim failed.
    Cell(function, offset) =
        SemaphoreOf(function).FirmwareHolds ? value & ~AGAINST_FIRMWARE : value;
}

uint32_t ReadResources(FUNCTION& function, uint32_t offset) {
    return Cell(function, offset).fetch_or(TypeOf(function) >= V344 ? REGISTER_LOCK : 0);
}

// Only a written 0 gives the register's lock back, and the reader that got it saw a 0 there.
void WriteResources(FUNCTION& function, uint32_t offset, uint32_t value) {
    std::atomic<uint32_t>& cell = Cell(function, offset);
    // The lock stays if both the cell and the value have it. With the cell at 0x80000001, writing
    // 1 leaves 1 and frees the lock; with the cell at 0, writing 0x80000000 leaves 0, so a write
    // cannot take it.
    cell = value & (cell | ~REGISTER_LOCK);
}

constexpr std::array<REGISTER, 4> RegistersAt(const PLACES& at) {
    return {{
        {.Offset = at.Semaphore, .Shared = true, .Read = ReadSemaphore, .Write = WriteSemaphore},
        {.Offset = at.FirmwareMode, .Shared = true, .ReadOnly = ALL_BITS},
        {.Offset = at.PortSwap, .Shared = true, .ReadOnly = ALL_BITS},
        {.Offset = at.Resources, .Shared = true, .Read = ReadResources, .Write = WriteResources},
    }};
}

void WriteProbe(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (MachineNumberSetting(function.Device, "probe", 0, 1) != 0) Store(function, offset, value);
}

void Reset(FUNCTION& function, RESET kind) {
    // The mode register is shared, so the first function sets it for the others too, and at a
    // power reset alone.
    if (kind != RESET::POWER || !IsFirst(function) || TypeOf(function) < V344) return;
    const PLACES& at = TypeOf(function) == V345A ? kMovedPlaces : kUsualPlaces;
    Cell(function, at.FirmwareMode) |= FIRMWARE_VALID;
}

constexpr REGISTER kProbeRegisters[] = {{.Offset = PROBE, .Write = WriteProbe}};

constexpr auto kUsualRegisters = RegistersAt(kUsualPlaces);
constexpr auto kMovedRegisters = RegistersAt(kMovedPlaces);

}  // namespace

extern const TOPIC kSemaphoreTopic = {.Registers = kUsualRegisters, .Reset = Reset};
extern const TOPIC kMovedSemaphoreTopic = {.Registers = kMovedRegisters, .Reset = Reset};
extern const TOPIC kSemaphoreProbeTopic = {.Registers = kProbeRegisters};

}  // namespace lorvex_model

using namespace lorvex_model;

void LorvexModelStickSemaphore(MACHINE_DEVICE* device, bool stuck) {
    const ENTRY entry(device);
    SemaphoreOf(entry.Function).Stuck = stuck;
}

void LorvexModelFirmwareHoldsSemaphore(MACHINE_DEVICE* device, bool holds) {
    const ENTRY entry(device);
    SemaphoreOf(entry.Function).FirmwareHolds = holds;
}

uint32_t LorvexModelHeldLocks(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    const PLACES& at = TypeOf(entry.Function) == V345A ? kMovedPlaces : kUsualPlaces;
    // Reads the cells directly, since the register handlers would take the locks. Both registers
    // are merged, so a set bit does not tell which of them it came from; 0 means that neither
    // holds one.
    return Cell(entry.Function, at.Semaphore) | Cell(entry.Function, at.Resources);
}
