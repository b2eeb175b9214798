// The management firmware: its host interface, and loading it through that.
#include <utility>

#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/firmware_model.h"

namespace dovra_model {
namespace {

constexpr uint32_t NOTIFICATION = 0x1500;
constexpr uint32_t RESET_NOTICE = Bit(18);

constexpr uint32_t FIRMWARE_STATE = 0x5B54;
constexpr uint32_t STATE_VALID = Bit(15);
constexpr BITS STATE_MODE = {3, 1};
constexpr uint32_t MODE_KXB = 3;
constexpr uint32_t MODE_AWAITING_FIRMWARE = 4;

constexpr uint32_t FEATURES = 0x34;
constexpr uint32_t FEATURES_KXB = Bit(27);
constexpr uint32_t KXB_WORD = 0x10;
constexpr uint16_t KXB_ENABLED = Bit(3) | Bit(2);

constexpr uint32_t SELF_TEST_COMMAND = 0x42;
constexpr uint32_t SELF_TEST_RESULT = 0x5B6C;
constexpr uint32_t SELF_TEST_GOOD = 0x119;
constexpr uint32_t FIRMWARE_CLOCK = 0x8F14;

constexpr uint32_t RAM = 0x8800;
constexpr uint32_t RAM_WORDS = 448;

constexpr uint32_t HOST_CONTROL = 0x8F00;
constexpr uint32_t WINDOW_MOVES = Bit(9);
constexpr uint32_t FIRMWARE_RESET = Bit(7);
constexpr uint32_t RESET_ALLOWED = Bit(6);
constexpr uint32_t STATUS_VALID = Bit(2);
constexpr uint32_t COMMAND = Bit(1);
constexpr uint32_t ENABLED = Bit(0);

constexpr uint32_t WINDOW_BASE = 0x8F40;
constexpr uint32_t WINDOW_BYTES = 0x400;
constexpr uint32_t PROGRAM_START = 0x1'0000;
constexpr uint32_t PROGRAM_BYTES = 0x1'0000;

constexpr uint64_t kCommandUs = 2'500;
constexpr uint64_t kResetUs = 5 * MILLISECOND;
constexpr uint64_t kBootUs = 3 * MILLISECOND;

// One for each controller. While Loading is set, writes to the RAM gather in Arriving, and the
// next command makes them Running instead of being carried out.
struct FIRMWARE {
    std::vector<uint32_t> NextReply;
    bool Loading = false;
    std::vector<uint32_t> Arriving;
    std::vector<uint32_t> Running;
};

FIRMWARE& FirmwareOf(FUNCTION& function) { return function.Controller->State.Of<FIRMWARE>(); }

bool CanLoad(const FUNCTION& function) { return IsType(function, K461, K462); }

// The firmware goes on when a port is reset, so its timers belong to no function.
void Later(FUNCTION& function, uint64_t microseconds, std::function<void()> action) {
    CONTROLLER& controller = *function.Controller;
    controller.Timers.emplace(MachineTime() + microseconds, TIMER{nullptr, std::move(action)});
    // The new timer may be the earliest, so NextDue is taken again from the front.
    controller.NextDue = controller.Timers.begin()->first;
}

void RunCommand(FUNCTION& function) {
    FIRMWARE& firmware = FirmwareOf(function);
    // Loading ends here even if the start fails.
    if (std::exchange(firmware.Loading, false)) {
        // COMMAND stays set after a failed start, so the host waits for it in vain.
        if (MachineCommandFails(function.Device, DOVRA_MODEL_START_FIRMWARE, 0)) return;
        firmware.Running = std::move(firmware.Arriving);
        Cell(function, HOST_CONTROL) &= ~COMMAND;
        return;
    }
    // The low byte is the command. It is read first because the reply goes over the same RAM.
    const uint32_t first = Cell(function, RAM);
    if (!MachineCommandFails(function.Device, first & 0xFF, first)) {
        // A reply serves for one command; without one the RAM keeps what the host wrote.
        const std::vector<uint32_t> reply = std::exchange(firmware.NextReply, {});
        for (uint32_t i = 0; i < reply.size() && i < RAM_WORDS; i++)
            Cell(function, RAM + 4 * i) = reply[i];
        if ((first & 0xFF) == SELF_TEST_COMMAND) Cell(function, SELF_TEST_RESULT) |= SELF_TEST_GOOD;
        Cell(function, HOST_CONTROL) |= STATUS_VALID;
    }
    // A refused command clears COMMAND as well, and the host knows it by the missing STATUS_VALID.
    Cell(function, HOST_CONTROL) &= ~COMMAND;
}

// The notice comes after 5 ms, and after 8 ms the firmware awaits its program. Until then Loading
// is off, and writes to the RAM are ordinary ones.
void ResetFirmware(FUNCTION& function) {
    Cell(function, FIRMWARE_STATE) = 0;
    Cell(function, HOST_CONTROL) &= ~(COMMAND | STATUS_VALID);
    FirmwareOf(function).Loading = false;
    Later(function, kResetUs, [&function] { Cell(function, NOTIFICATION) |= RESET_NOTICE; });
    Later(function, kResetUs + kBootUs, [&function] {
        Cell(function, FIRMWARE_STATE) = STATE_VALID | STATE_MODE.With(MODE_AWAITING_FIRMWARE);
        FirmwareOf(function).Loading = true;
        // Words of an earlier load that was broken off must not get into this one.
        FirmwareOf(function).Arriving.clear();
    });
}

// A reset has to be allowed by an earlier write.
void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    std::atomic<uint32_t>& control = Cell(function, offset);
    const uint32_t before = control;
    // Of the bits written only RESET_ALLOWED is stored here; the others keep their state and act
    // as requests below.
    control = (before & ~RESET_ALLOWED) | (value & RESET_ALLOWED);
    // Here one write may both allow and ask for the reset, and it runs the patch in the EEPROM.
    if (IsType(function, K361, K362) && (value & FIRMWARE_RESET) && (value & RESET_ALLOWED))
        return RunEepromPatch(function);
    // The bit has to be in both the old and the new value: the first write sets RESET_ALLOWED, the
    // second repeats it together with FIRMWARE_RESET.
    if (CanLoad(function) && (value & FIRMWARE_RESET) && (value & before & RESET_ALLOWED))
        return ResetFirmware(function);
    // A command is ignored while another is under way or the firmware is not enabled.
    if (!(value & COMMAND) || (before & COMMAND) || !(before & ENABLED)) return;
    // The old STATUS_VALID goes at once, so that it is not taken for the answer to this command.
    control = (control | COMMAND) & ~STATUS_VALID;
    Later(function, kCommandUs, [&function] { RunCommand(function); });
}

void WriteRam(FUNCTION& function, uint32_t offset, uint32_t value) {
    FIRMWARE& firmware = FirmwareOf(function);
    if (!firmware.Loading) return Store(function, offset, value);
    // With the window at 0x10400 a write to 0x8804 has place 0x404, word 0x101. A window below
    // PROGRAM_START wraps to a large number, which the next check drops.
    const uint32_t place = Cell(function, WINDOW_BASE) + (offset - RAM) - PROGRAM_START;
    if (offset - RAM >= WINDOW_BYTES || place >= PROGRAM_BYTES) return;
    // Grows only as far as needed, and words that were skipped are 0.
    if (firmware.Arriving.size() <= place / 4) firmware.Arriving.resize(place / 4 + 1);
    firmware.Arriving[place / 4] = value;
}

uint32_t ReadClock(FUNCTION& function, uint32_t offset) { return MachineTime() / MILLISECOND; }

// The firmware that a K364 has in its flash.
void ShowKxb(FUNCTION& function) {
    if (TypeOf(function) != K364) return;
    // Both bits have to be set; one alone leaves the firmware hidden.
    if ((PortOf(function).ReadNvm(function, KXB_WORD) & KXB_ENABLED) != KXB_ENABLED) return;
    Cell(function, FEATURES) |= FEATURES_KXB;
    Cell(function, FIRMWARE_STATE) = STATE_MODE.With(MODE_KXB);
}

void Reset(FUNCTION& function, RESET kind) {
    ShowKxb(function);
    // Other resets leave the firmware as it is, with its loaded program and a load under way.
    if (kind != RESET::POWER) return;
    Cell(function, HOST_CONTROL) = ENABLED | (CanLoad(function) ? WINDOW_MOVES : 0);
    FirmwareOf(function) = {};
}

constexpr REGISTER kRegisters[] = {
    {.Offset = RAM, .Count = RAM_WORDS, .Shared = true, .Write = WriteRam},
    {.Offset = HOST_CONTROL, .Shared = true, .Write = WriteControl},
    {.Offset = FIRMWARE_CLOCK, .Shared = true, .Read = ReadClock},
    {.Offset = WINDOW_BASE, .Shared = true},
};

constexpr REGISTER kLoadRegisters[] = {
    {.Offset = NOTIFICATION, .ClearOnRead = ALL_BITS, .ClearOnOne = ALL_BITS},
};

}  // namespace

extern const TOPIC kFirmwareTopic = {.Registers = kRegisters, .Reset = Reset};
extern const TOPIC kFirmwareNoticeTopic = {.Registers = kLoadRegisters};

}  // namespace dovra_model

using namespace dovra_model;

void DovraModelSetNextReply(MACHINE_DEVICE* device, const std::vector<uint32_t>& words) {
    const ENTRY entry(device);
    FirmwareOf(entry.Function).NextReply = words;
}

std::vector<uint32_t> DovraModelLoadedFirmware(MACHINE_DEVICE* device) {
    // This is the program that was started last; words still arriving do not show, and a failed
    // start leaves the one before.
    return FirmwareOf(ENTRY(device).Function).Running;
}
