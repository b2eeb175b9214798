// Window, pins, erase bits and byte programmer: the host's own ways to the flash part.
#include "machine/models/brenq/flash.h"

#include <bit>
#include <string_view>

#include "machine/models/brenq/factory_image.h"
#include "machine/models/brenq/shadow_ram.h"

namespace brenq_model {
namespace {

constexpr uint32_t MEGABYTE = 0x10'0000;

constexpr uint32_t FLASH_ID = 0xB'6104;
constexpr BITS FLASH_ID_TYPE = {15, 8};
constexpr BITS FLASH_ID_MAKER = {7, 0};

constexpr uint32_t FLASH_CONTROL = 0xB'6108;
constexpr uint32_t ERASE_ALL = Bit(31);
constexpr uint32_t ERASING = Bit(30);
constexpr uint32_t ERASE_SECTOR = Bit(29);
// Eleven bits give sector numbers 0 to 2047. With sectors of 0x1000 bytes that reaches the whole
// of the largest part, 8 MiB.
constexpr BITS SECTOR_TO_ERASE = {28, 18};
constexpr uint32_t NVM_VALID = Bit(6);
constexpr uint32_t PINS_GRANTED = Bit(5);
constexpr uint32_t PINS_WANTED = Bit(4);
constexpr uint32_t PIN_FROM_PART = Bit(3);
constexpr uint32_t PIN_TO_PART = Bit(2);
constexpr uint32_t PIN_DESELECT = Bit(1);
constexpr uint32_t PIN_CLOCK = Bit(0);

constexpr uint32_t PROGRAMMER_COMMAND = 0xB'6120;
constexpr uint32_t PROGRAMMER_DONE = Bit(31);
// A command starts when both bits are set. With one of them alone WriteProgrammer drops the write.
constexpr uint32_t PROGRAMMER_START = Bit(26) | Bit(24);
constexpr BITS PROGRAMMER_OFFSET = {23, 0};
constexpr uint32_t PROGRAMMER_BYTE = 0xB'6124;
constexpr uint64_t PROGRAMMER_TIME = 15;

constexpr uint32_t WINDOW_CONTROL = 0xB'E484;
constexpr BITS WINDOW_SIZE = {8, 6};
constexpr BITS WINDOW_PLACE = {5, 4};
constexpr uint32_t WINDOW_VISIBLE = Bit(3);
constexpr uint32_t SMALLEST_WINDOW = 0x1'0000;
// 0x1'0000 << 7 is 0x80'0000, a window of 8 MiB.
constexpr uint32_t LARGEST_WINDOW_SIZE = 7;
constexpr uint32_t PLACE_FAR = 2;
constexpr uint64_t NEAR_WINDOW = 0x40'0000;
constexpr uint64_t FAR_WINDOW = 0x80'0000;

struct FLASH {
    // Kept apart from the register, which the host may rewrite: Reset restores the register from
    // here, and SpaceWithFlashWindow derives the size of the resource from it.
    uint32_t PowerOnWindow = 0;
    uint64_t ProgrammerDoneAt = 0;
};

FLASH& FlashOf(FUNCTION& function) { return function.Controller->State.Of<FLASH>(); }

MACHINE_SERIAL_FLASH& PartOf(FUNCTION& function) { return FlashPartOf(*function.Controller).Part; }

// The cell holds the pins as last written; validity, progress of an erase, the grant and the
// part's output are worked out afresh at each read. A request for the pins therefore counts as
// granted from the next read on, and PIN_FROM_PART shows up under a request alone.
uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    const MACHINE_SERIAL_FLASH& part = PartOf(function);
    uint32_t value = Cell(function, offset);
    if (!NvmModeOf(*function.Controller).Blank) value |= NVM_VALID;
    if (MachineSerialFlashBusy(&part)) value |= ERASING;
    if (!(value & PINS_WANTED)) return value;
    return value | PINS_GRANTED | (MachineSerialFlashOutput(&part) ? PIN_FROM_PART : 0);
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The erase bits are not stored, so they act once and don't read back.
    Cell(function, offset) = value & (PINS_WANTED | PIN_TO_PART | PIN_DESELECT | PIN_CLOCK);
    MACHINE_SERIAL_FLASH* part = FlashPartToChange(*function.Controller);
    // Without PINS_WANTED the part sees a deselect with clock and data low, whatever the other pin
    // bits say. That also ends a transfer that the host left half done.
    const uint32_t pins = value & PINS_WANTED ? value : PIN_DESELECT;
    MachineSerialFlashSetPins(part, pins & PIN_DESELECT, pins & PIN_CLOCK, pins & PIN_TO_PART);
    // If both erase bits are set, the whole chip is erased and the sector number is ignored.
    if (value & ERASE_ALL) {
        MachineSerialFlashEraseChip(part);
    } else if (value & ERASE_SECTOR) {
        MachineSerialFlashEraseSector(part, SECTOR_TO_ERASE.Of(value) * SECTOR_BYTES);
    }
}

// Two conditions: the time of the last byte has passed, and the part itself is not busy, for
// instance with an erase that was started through FLASH_CONTROL.
bool IsProgrammerDone(FUNCTION& function) {
    return MachineTime() >= FlashOf(function).ProgrammerDoneAt &&
           !IsFlashBusy(*function.Controller);
}

uint32_t ReadProgrammer(FUNCTION& function, uint32_t offset) {
    return Cell(function, offset) | (IsProgrammerDone(function) ? PROGRAMMER_DONE : 0);
}

void WriteProgrammer(FUNCTION& function, uint32_t offset, uint32_t value) {
    // A command that comes too early is lost, not queued, and leaves the stored offset alone. The
    // host has to poll PROGRAMMER_DONE before each byte.
    if ((value & PROGRAMMER_START) != PROGRAMMER_START || !IsProgrammerDone(function)) return;
    // Just the offset is kept. ReadProgrammer adds the done bit, so a stale one can't be read
    // back.
    Cell(function, offset) = PROGRAMMER_OFFSET.Of(value);
    // The data come from PROGRAMMER_BYTE, so the host must have written that register before the
    // command. Its low eight bits count.
    MachineSerialFlashProgram(FlashPartToChange(*function.Controller), PROGRAMMER_OFFSET.Of(value),
                              static_cast<uint8_t>(Cell(function, PROGRAMMER_BYTE)));
    FlashOf(function).ProgrammerDoneAt = MachineTime() + PROGRAMMER_TIME;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = FLASH_ID, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = FLASH_CONTROL,
     .PowerOnValue = PIN_DESELECT,
     .Shared = true,
     .Read = ReadControl,
     .Write = WriteControl},
    {.Offset = PROGRAMMER_COMMAND,
     .Shared = true,
     .Read = ReadProgrammer,
     .Write = WriteProgrammer},
    {.Offset = PROGRAMMER_BYTE, .Shared = true},
    {.Offset = WINDOW_CONTROL, .Shared = true},
};

uint64_t WindowStart(uint32_t control) {
    // The largest window is as big as the near start is high, doubled: 8 MiB from 0x40'0000 would
    // end at 0xC0'0000, past the 8 MiB that go with a near window. So it goes far whatever its
    // place bits say.
    const bool is_far =
        WINDOW_SIZE.Of(control) == LARGEST_WINDOW_SIZE || WINDOW_PLACE.Of(control) == PLACE_FAR;
    return is_far ? FAR_WINDOW : NEAR_WINDOW;
}

// False: the window does not cover the access.
bool FindInWindow(FUNCTION& function, uint64_t offset, uint32_t bytes, uint32_t* address) {
    const uint32_t control = Cell(function, WINDOW_CONTROL);
    const uint64_t start = WindowStart(control);
    // A size field of 6 gives 0x1'0000 << 6 = 0x40'0000. Placed near, such a window covers offsets
    // 0x40'0000 up to, but not including, 0x80'0000.
    const uint64_t end = start + (SMALLEST_WINDOW << WINDOW_SIZE.Of(control));
    *address = static_cast<uint32_t>(offset - start);
    // The access must fit as a whole; one that straddles an end is refused. The address has been
    // stored even then, and has wrapped if the offset lies before the window, so callers must look
    // at the result first.
    return (control & WINDOW_VISIBLE) && offset >= start && offset + bytes <= end;
}

uint32_t WindowSetting(MACHINE_DEVICE* device, uint32_t flash_size) {
    // The size field whose window matches the part: 4 MiB / 64 KiB = 64, which has 6 trailing
    // zeros, and 8 MiB gives 7. This needs a power of two of at least 64 KiB, which Create
    // ensures.
    const uint32_t fitting = std::countr_zero(flash_size / SMALLEST_WINDOW);
    // "none" hides the window but leaves its size field filled in, so the layout of the resource
    // stays the same.
    if (std::string_view(MachineTextSetting(device, "window", "")) == "none") {
        return WINDOW_SIZE.With(fitting);
    }
    return WINDOW_VISIBLE |
           WINDOW_SIZE.With(MachineNumberSetting(device, "window", fitting, LARGEST_WINDOW_SIZE));
}

uint16_t UsualId(uint32_t megabytes) {
    if (megabytes == 4) return 0x0102;
    return megabytes == 8 ? 0x0140 : 0x7A7A;
}

bool Create(FUNCTION& function) {
    // The part belongs to the controller, so its first function sets it up for all of them.
    if (!IsFirst(function)) return true;
    MACHINE_DEVICE* device = function.Device;
    const uint32_t usual_megabytes = IsSecondGeneration(*function.Controller) ? 8 : 4;
    const uint32_t megabytes = MachineNumberSetting(device, "flash", usual_megabytes, 8);
    // The limit of 8 leaves 0, 3, 5, 6 and 7 to be turned away here. WindowSetting and the third
    // id byte below both count trailing zeros and depend on this.
    if (!std::has_single_bit(megabytes)) return MachineRefuse("flash= is 1, 2, 4 or 8");
    if (!IsKnownImageKind(device)) return MachineRefuse("nvm= is far-metadata, flat or erased");

    MACHINE_SERIAL_FLASH& part = PartOf(function);
    const uint16_t id = MachineNumberSetting(device, "flashid", UsualId(megabytes), UINT16_MAX);
    part.Size = megabytes * MEGABYTE;
    part.Id[0] = static_cast<uint8_t>(id >> 8);
    part.Id[1] = static_cast<uint8_t>(id);
    // The capacity as a power of two: 4 MiB is 2^22, so the byte is 0x16.
    part.Id[2] = static_cast<uint8_t>(std::countr_zero(part.Size));
    part.ProgramTime = 0;  // the controller holds the host's access until a byte is in
    part.Bytes = MachineMapImage(device, "image", part.Size, WriteFactoryImage);
    FlashOf(function).PowerOnWindow = WindowSetting(device, part.Size);
    // The doorbells of the protocol engine lie before the window.
    if (function.Chip == &kSecondGeneration)
        FlashOf(function).PowerOnWindow |= WINDOW_PLACE.With(PLACE_FAR);
    FlashPartOf(*function.Controller).BeforeChange = [](CONTROLLER& controller) {
        DetachShadowRam(controller);
    };
    return part.Bytes != nullptr;
}

void Reset(FUNCTION& function, RESET kind) {
    // Other resets leave the part's state and the window as the host set them.
    if (kind != RESET::POWER || !IsFirst(function)) return;
    MACHINE_SERIAL_FLASH& part = PartOf(function);
    part.State = {};
    // The two bytes change places against the flashid setting: 0x0102 has maker 0x01 and type
    // 0x02, and reads as 0x0201.
    Cell(function, FLASH_ID) = FLASH_ID_MAKER.With(part.Id[0]) | FLASH_ID_TYPE.With(part.Id[1]);
    Cell(function, WINDOW_CONTROL) = FlashOf(function).PowerOnWindow;
}

}  // namespace

extern const TOPIC kFlashTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

uint64_t SpaceWithFlashWindow(CONTROLLER& controller) {
    // The window starts in the middle of the resource: 8 MiB in all for a near one, 16 MiB for a
    // far one. The power-on setting decides, so later writes to WINDOW_CONTROL don't change the
    // size.
    return 2 * WindowStart(controller.State.Of<FLASH>().PowerOnWindow);
}

uint64_t ReadFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes) {
    const MACHINE_SERIAL_FLASH& part = PartOf(function);
    uint32_t address;
    const bool answers =
        FindInWindow(function, offset, bytes, &address) && !MachineSerialFlashBusy(&part);
    uint64_t value = 0;
    for (uint32_t i = 0; i < bytes; i++) {
        // The lowest address goes into the lowest byte. A window larger than the part repeats its
        // contents, hence the remainder. Where nothing answers, each byte reads 0xFF. The value is
        // widened before the shift because bytes 4 to 7 move by 32 bits or more.
        value |= uint64_t{answers ? part.Bytes[(address + i) % part.Size] : 0xFFu} << 8 * i;
    }
    return value;
}

void WriteFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value) {
    uint32_t address;
    // Direct writes work on a blank NVM alone; otherwise they vanish without an error, as do those
    // outside the window.
    if (!NvmModeOf(*function.Controller).Blank || !FindInWindow(function, offset, bytes, &address))
        return;
    for (uint32_t i = 0; i < bytes; i++) {
        MachineSerialFlashProgram(FlashPartToChange(*function.Controller), address + i,
                                  static_cast<uint8_t>(value >> 8 * i));
    }
}

}  // namespace brenq_model

using namespace brenq_model;

std::span<uint8_t> BrenqModelFlash(MACHINE_DEVICE* device) {
    return FlashBytes(ENTRY(device).Controller);
}
