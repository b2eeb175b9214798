// The flash part as software reaches it without the firmware: through the window, over the serial
// lines, and with the erase engine. A locked part refuses all three.
#include "machine/models/lorvex/flash.h"

#include <bit>

#include "machine/models/lorvex/flash_model.h"

namespace lorvex_model {
namespace {

// Gives software direct access to one flash part that the functions of a controller share. The
// access register settles in Arbitrate who owns the serial lines before it drives or samples them.
// The erase engine and the window don't need the lines, but check MayUse and, for changes, the
// write control field. The first function's Create must attach the memory before the part is used,
// and a power reset publishes its size.
constexpr uint32_t FLASH_ACCESS = 0x1001C;
constexpr uint32_t MOVED_FLASH_ACCESS = 0x15F68;
constexpr uint32_t ERASE_PART = Bit(31);
constexpr uint32_t BUSY = Bit(30);
constexpr uint32_t ERASE_SECTOR = Bit(29);
constexpr BITS SECTOR = {28, 20};  // when it is written
// This bit lies inside SECTOR: written it is part of a sector number, read it tells the active
// bank.
constexpr uint32_t SECOND_BANK = Bit(25);
constexpr uint32_t LOCKED = Bit(6);
constexpr uint32_t GRANT = Bit(5);
constexpr uint32_t REQUEST = Bit(4);
constexpr uint32_t OUTPUT = Bit(3);
constexpr uint32_t INPUT = Bit(2);
constexpr uint32_t DESELECT = Bit(1);
constexpr uint32_t CLOCK = Bit(0);

constexpr uint32_t EEPROM_CONTROL = 0x10010;
constexpr uint32_t MOVED_EEPROM_CONTROL = 0x15FF8;
constexpr BITS WRITE_CONTROL = {5, 4};
constexpr uint32_t FOR_ERASING = 0;
constexpr uint32_t FOR_WRITING = 2;

constexpr uint32_t RESOURCES = 0x10160;
constexpr uint32_t MOVED_RESOURCES = 0x15F78;

constexpr uint32_t OPCODES = 0x1013C;
constexpr BITS PART_OPCODE = {15, 8};
constexpr BITS SECTOR_OPCODE = {7, 0};
constexpr uint32_t ERASES_PART = 0xC7;
constexpr uint32_t ERASES_SECTOR = 0x20;

constexpr uint32_t WINDOW_CONTROL = 0x110F4;
constexpr BITS WINDOW_SIZE = {10, 8};
constexpr uint32_t WHOLE_WINDOW = Bit(13);
constexpr uint32_t LATER_WINDOW_CONTROL = 0x11048;
constexpr BITS LATER_WINDOW_SIZE = {8, 6};
constexpr uint32_t LATER_WHOLE_WINDOW = Bit(2);

constexpr uint8_t PART_MAKER = 0xEF;
constexpr uint8_t PART_TYPE = 0x40;

struct FLASH {
    MACHINE_SERIAL_FLASH Part;
    bool Locked = false;
    // Null while nobody has the lines. Arbitrate hands them out and TakeLinesBack frees them.
    FUNCTION* Owner = nullptr;  // of the serial lines
    // A point in MachineTime. The cells change at once when an erase is accepted, and just the
    // busy bit lasts until then.
    uint64_t EraseDoneAt = 0;
};

FLASH& FlashOf(FUNCTION& function) { return function.Controller->State.Of<FLASH>(); }

uint32_t WriteControlOf(FUNCTION& function) {
    const uint32_t offset = TypeOf(function) == V345A ? MOVED_EEPROM_CONTROL : EEPROM_CONTROL;
    return WRITE_CONTROL.Of(Cell(function, offset));
}

// From the V344 on the flash is shared with the firmware.
bool MayUse(FUNCTION& function) {
    return !FlashOf(function).Locked &&
           (TypeOf(function) < V344 || SoftwareHolds(function, RESOURCE_FLASH));
}

void TakeLinesBack(FLASH& flash, const FUNCTION& function) {
    // Without this check, a function that drops its request or is reset would cut off another one
    // that is using the lines.
    if (flash.Owner != &function) return;
    flash.Owner = nullptr;
    // Leaves the part deselected with its clock low, so the next owner doesn't start in the middle
    // of a selection.
    MachineSerialFlashSetPins(&flash.Part, true, false, false);
}

void Arbitrate(FLASH& flash, FUNCTION& function, uint32_t access) {
    if (!(access & REQUEST)) return TakeLinesBack(flash, function);
    // The right to use the flash is checked when the lines are granted, not again while the owner
    // keeps its request. A second requester doesn't displace the owner.
    if (flash.Owner == nullptr && MayUse(function)) flash.Owner = &function;
}

uint32_t ReadAccess(FUNCTION& function, uint32_t offset) {
    FLASH& flash = FlashOf(function);
    uint32_t value = Cell(function, offset);
    // Arbitrating on reads lets a waiting function poll for the grant: its stored request is tried
    // again each time.
    Arbitrate(flash, function, value);
    if (flash.Owner == &function) value |= GRANT;
    // Without the lines, a function reads the output as high, whatever the part is sending to the
    // owner.
    if (flash.Owner != &function || MachineSerialFlashOutput(&flash.Part)) value |= OUTPUT;
    if (flash.Locked) value |= LOCKED;
    if (IsSecondBankActive(function)) value |= SECOND_BANK;
    if (MachineTime() < flash.EraseDoneAt) value |= BUSY;
    return value;
}

// The part ignores an opcode that is not its own.
void Erase(FLASH& flash, FUNCTION& function, uint32_t access) {
    if (!MayUse(function) || WriteControlOf(function) != FOR_ERASING) return;
    const uint32_t opcodes = Cell(function, OPCODES);
    MACHINE_SERIAL_FLASH& part = flash.Part;
    // Erasing the whole part takes precedence when both erase bits are written. A register of
    // 0xC720 holds the right opcode for both kinds.
    if (access & ERASE_PART) {
        if (PART_OPCODE.Of(opcodes) == ERASES_PART && MachineSerialFlashEraseChip(&part)) {
            // Time is charged only if the part accepted the erase, so a refused one doesn't show
            // as busy.
            flash.EraseDoneAt = MachineTime() + part.ChipEraseTime;
        }
    } else if (SECTOR_OPCODE.Of(opcodes) == ERASES_SECTOR &&
               MachineSerialFlashEraseSector(&part, SECTOR.Of(access) * SECTOR_BYTES)) {
        flash.EraseDoneAt = MachineTime() + part.EraseTime;
    }
}

void WriteAccess(FUNCTION& function, uint32_t offset, uint32_t value) {
    FLASH& flash = FlashOf(function);
    // Erase bits are commands and aren't kept. Grant, lock, busy and output are worked out afresh
    // on each read.
    Cell(function, offset) = value & (REQUEST | INPUT | DESELECT | CLOCK);
    if (value & (ERASE_PART | ERASE_SECTOR)) Erase(flash, function, value);
    Arbitrate(flash, function, value);
    if (flash.Owner != &function) return;
    MachineSerialFlashSetPins(&flash.Part, value & DESELECT, value & CLOCK, value & INPUT);
}

bool Create(FUNCTION& function) {
    // The part is shared, so a later function must not set it up again.
    if (!IsFirst(function)) return true;
    FLASH& flash = FlashOf(function);
    flash.Part.Bytes = FlashCells(function);
    flash.Part.Size = FlashBytes(function);
    flash.Part.Id[0] = PART_MAKER;
    flash.Part.Id[1] = PART_TYPE;
    // The exponent of the size: 4 MB is 2 to the 22nd, giving 22 or 0x16. It describes the size
    // fully only for a power of two.
    flash.Part.Id[2] = std::countr_zero(flash.Part.Size);
    flash.Locked =
        TypeOf(function) >= V345 && MachineNumberSetting(function.Device, "locked", 1, 1);
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // Any kind of reset gives up this function's lines, while the size registers below are filled
    // by the first function at power-on.
    TakeLinesBack(FlashOf(function), function);
    if (kind != RESET::POWER || !IsFirst(function)) return;
    const uint32_t code = FlashSizeCode(function);
    if (TypeOf(function) >= V345) {
        Cell(function, LATER_WINDOW_CONTROL) = LATER_WINDOW_SIZE.With(code) | LATER_WHOLE_WINDOW;
    } else if (TypeOf(function) >= V129) {
        Cell(function, WINDOW_CONTROL) = WINDOW_SIZE.With(code) | WHOLE_WINDOW;
    }
}

constexpr REGISTER kRegisters[] = {
    {.Offset = OPCODES, .Shared = true},
    {.Offset = WINDOW_CONTROL, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = LATER_WINDOW_CONTROL, .Shared = true, .ReadOnly = ALL_BITS},
};

constexpr REGISTER kAccessRegister[] = {
    {.Offset = FLASH_ACCESS, .PowerOnValue = DESELECT, .Read = ReadAccess, .Write = WriteAccess},
};

constexpr REGISTER kMovedAccessRegister[] = {
    {.Offset = MOVED_FLASH_ACCESS,
     .PowerOnValue = DESELECT,
     .Read = ReadAccess,
     .Write = WriteAccess},
};

}  // namespace

uint32_t FlashSizeCode(const FUNCTION& function) {
    // 2 MB shifted right by 16 is 0x20, which has five trailing zeros, so the code is 5.
    return std::countr_zero(FlashBytes(function) >> 16);
}

MACHINE_SERIAL_FLASH& FlashPartOf(FUNCTION& function) { return FlashOf(function).Part; }

bool SoftwareHolds(FUNCTION& function, uint32_t resources) {
    const uint32_t held = Cell(function, TypeOf(function) == V345A ? MOVED_RESOURCES : RESOURCES);
    // Holding some of the resources isn't enough: asking for bits 0 and 10 fails if just one is
    // set.
    return (held & resources) == resources;
}

uint64_t ReadFlashWindow(MACHINE_DEVICE* device, uint64_t offset, uint32_t bytes) {
    const ENTRY entry(device);
    const MACHINE_SERIAL_FLASH& part = FlashPartOf(entry.Function);
    // A refused read gives all ones in its own width: 4 bytes shift by 32 and leave 0xFFFFFFFF.
    // The width must be 1 to 8, as 0 would shift by 64, which is undefined.
    if (!MayUse(entry.Function) || offset + bytes > part.Size) return UINT64_MAX >> 8 * (8 - bytes);
    return Get(part.Bytes, {static_cast<uint32_t>(offset), bytes});
}

// All bytes of one access go to the part in one command.
void WriteFlashWindow(MACHINE_DEVICE* device, uint64_t offset, uint32_t bytes, uint64_t value) {
    const ENTRY entry(device);
    MACHINE_SERIAL_FLASH& part = FlashPartOf(entry.Function);
    if (!MayUse(entry.Function) || WriteControlOf(entry.Function) != FOR_WRITING ||
        offset + bytes > part.Size || !MachineSerialFlashProgram(&part, offset, value)) {
        return;
    }
    // The loop starts at 1 because the call above has dealt with the byte at the offset.
    // Programming can clear bits but not set them, so 0xF0 programmed with 0x3C becomes 0x30. The
    // lowest byte of the value goes to the lowest address.
    for (uint32_t i = 1; i < bytes; i++) part.Bytes[offset + i] &= value >> 8 * i;
}

extern const TOPIC kFlashTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};
extern const TOPIC kFlashAccessTopic = {.Registers = kAccessRegister};
extern const TOPIC kMovedFlashAccessTopic = {.Registers = kMovedAccessRegister};

}  // namespace lorvex_model

using namespace lorvex_model;

std::span<uint8_t> LorvexModelFlash(MACHINE_DEVICE* device) {
    const MACHINE_SERIAL_FLASH& part = FlashPartOf(ENTRY(device).Function);
    // This is a live view of the cells, not a copy. Changes through it skip the lock, the opcodes
    // and the busy time.
    return {part.Bytes, part.Size};
}
