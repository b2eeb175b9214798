/*
 * Carries out resets at once but lets the host see them last. StartReset and AnnounceReset reset
 * the whole controller, then show the kind in RESET_STATE and the firmware as not ready until a
 * delayed call of ShowReset with 0. WriteFunctionReset does the same on a small scale, with a bit
 * that clears itself. All share the controller's InReset flag, which is set only while a
 * controller reset shows.
 */
#include "machine/models/brenq/core/reset.h"

namespace brenq_model {
namespace {

constexpr uint32_t FUNCTION_RESET_RUNNING = Bit(0);
constexpr uint64_t FUNCTION_RESET_TIME = 2 * MILLISECOND;

constexpr uint32_t FIRMWARE_STATE = 0xB'6008;
constexpr uint32_t FIRMWARE_READY = Bit(4) | Bit(3);

constexpr uint32_t RESET_DELAY = 0xB'8180;
constexpr BITS RESET_DELAY_STEPS = {5, 0};
// The power-on value 3 gives 300 ms; the six bits reach up to 63 steps, or 6.3 s.
constexpr uint64_t RESET_DELAY_STEP = 100 * MILLISECOND;

constexpr uint32_t RESET_STATE = 0xB'8188;  // 0, or the number of the RESET that runs

constexpr uint32_t RESET_TRIGGER = 0xB'8190;
constexpr uint32_t TRIGGER_FIRMWARE = Bit(2);
constexpr uint32_t TRIGGER_GLOBAL = Bit(1);
constexpr uint32_t TRIGGER_CORE = Bit(0);

void WriteTrigger(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The bits are tried in this order and one reset starts: 0x6 is a firmware reset, not a global
    // one.
    if (value & TRIGGER_FIRMWARE) return StartReset(function, RESET::FIRMWARE);
    if (value & TRIGGER_GLOBAL) return StartReset(function, RESET::GLOBAL);
    if (value & TRIGGER_CORE) return StartReset(function, RESET::CORE);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = FIRMWARE_STATE,
     .PowerOnValue = FIRMWARE_READY,
     .Shared = true,
     .ReadOnly = ALL_BITS},
    {.Offset = RESET_DELAY, .PowerOnValue = 3, .Shared = true},
    {.Offset = RESET_STATE, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = RESET_TRIGGER, .Write = WriteTrigger},
};

void Reset(FUNCTION& function, RESET kind) {
    if (kind == RESET::POWER && IsFirst(function)) function.Controller->InReset = false;
}

void ShowReset(FUNCTION& function, uint32_t state) {
    function.Controller->InReset = state != 0;
    Cell(function, RESET_STATE) = state;
    Cell(function, FIRMWARE_STATE) = state != 0 ? 0 : FIRMWARE_READY;
}

}  // namespace

extern const TOPIC kResetTopic = {.Registers = kRegisters, .Reset = Reset};

void WriteFunctionReset(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (!(value & FUNCTION_RESET_RUNNING) || function.Controller->InReset) return;
    ResetFunction(function, RESET::FUNCTION);
    // This follows the reset because the reset clears the cell; set earlier, the bit would be
    // lost.
    Cell(function, offset) = FUNCTION_RESET_RUNNING;
    After(function, FUNCTION_RESET_TIME, [&function, offset] { Cell(function, offset) = 0; });
}

void StartReset(FUNCTION& function, RESET kind) {
    ResetController(*function.Controller, kind);
    ShowReset(function, static_cast<uint32_t>(kind));
    // The state is shared, so the end of the reset is tied to the first function, whichever one
    // asked for it.
    FUNCTION& first = *function.Controller->Functions.front();
    After(first, RESET_DELAY_STEPS.Of(Cell(function, RESET_DELAY)) * RESET_DELAY_STEP,
          [&first] { ShowReset(first, 0); });
}

void AnnounceReset(FUNCTION& function, RESET kind, uint64_t notice) {
    FUNCTION& first = *function.Controller->Functions.front();
    // During the notice only the state register changes: InReset stays false and the firmware
    // still shows as ready.
    Cell(first, RESET_STATE) = static_cast<uint32_t>(kind);
    After(first, notice, [&first, kind] {
        ResetController(*first.Controller, kind);
        ShowReset(first, static_cast<uint32_t>(kind));
        After(first, RESET_DELAY_STEP, [&first] { ShowReset(first, 0); });
    });
}

}  // namespace brenq_model
