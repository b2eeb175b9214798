// The switch's flash semaphore, and its SPI controller with the part behind it.
#include "machine/models/jorsk/controller.h"
#include "machine/models/jorsk/paged_flash.h"
#include "machine/parts/serial_flash.h"

namespace jorsk_model {
namespace {

constexpr uint32_t MASKED_PAIR = SwitchWord(0x442);
constexpr uint32_t SEMAPHORE = SwitchWord(0x800);
constexpr uint32_t SEMAPHORE_TAKEN = Bit(0);

constexpr uint32_t SPI_TRANSMIT = SwitchWord(0xC26);
constexpr uint32_t SPI_RECEIVE = SwitchWord(0xC27);
constexpr uint32_t SPI_HEADER = SwitchWord(0xC28);
constexpr uint32_t SPI_CONTROL = SwitchWord(0xC29);
constexpr uint32_t SPI_BUSY = Bit(21);
constexpr BITS SPI_BULK_DATA_BYTES = {20, 19};
constexpr BITS SPI_DATA_BYTES = {18, 17};
constexpr BITS SPI_HEADER_BYTES = {16, 15};
constexpr uint32_t SPI_DESELECT = Bit(14);
constexpr uint32_t SPI_SHIFT_DATA = Bit(13);
constexpr uint32_t SPI_SHIFT_HEADER = Bit(11);
constexpr uint32_t SPI_ENABLE = Bit(10);

constexpr uint32_t USUAL_ID = 0xEF'4014;
constexpr uint32_t USUAL_BYTES = 0x10'0000;
constexpr uint32_t PAGED_ID = 0x1F27;  // its first two bytes
constexpr uint32_t PAGED_BYTES = 0x40'0000;

constexpr uint8_t READ_STATUS = 0x05;
constexpr uint8_t PAGED_READ_STATUS = 0xD7;

constexpr uint64_t kOtherAgentUs = 60'000 * MILLISECOND;

struct FLASH : JORSK_MODEL_FLASH {
    bool IsPaged = false;
    MACHINE_SERIAL_FLASH Usual;
    PAGED_FLASH Paged;
    uint8_t Opcode = 0;
    uint64_t OtherAgentUntil = 0;
};

FLASH& FlashOf(FUNCTION& function) { return function.Controller->State.Of<FLASH>(); }

uint8_t ExchangeOverPins(MACHINE_SERIAL_FLASH* part, uint8_t byte) {
    uint8_t answer = 0;
    for (uint32_t mask = 0x80; mask != 0; mask >>= 1) {
        MachineSerialFlashSetPins(part, false, false, byte & mask);
        if (MachineSerialFlashOutput(part)) answer |= mask;
        MachineSerialFlashSetPins(part, false, true, byte & mask);
    }
    return answer;
}

// The lowest `count` bytes, the highest of them first; gives the answer in the same form.
uint32_t Shift(FLASH& flash, uint32_t value, uint32_t count) {
    flash.Selected = true;
    uint32_t answer = 0;
    while (count-- > 0) {
        const auto byte = static_cast<uint8_t>(value >> 8 * count);
        answer = answer << 8 | (flash.IsPaged ? flash.Paged.Exchange(byte)
                                              : ExchangeOverPins(&flash.Usual, byte));
    }
    if (!flash.StaysBusy) return answer;
    if (flash.IsPaged) return flash.Opcode == PAGED_READ_STATUS ? answer & ~Bit(7) : answer;
    return flash.Opcode == READ_STATUS ? answer | Bit(0) : answer;
}

void Deselect(FLASH& flash) {
    flash.Selected = false;
    if (flash.IsPaged) return flash.Paged.Deselect();
    MachineSerialFlashSetPins(&flash.Usual, true, false, false);
    if (flash.StaysProtected) flash.Usual.Protected = true;
}

// False: the controller stalls.
bool Transfer(FUNCTION& function, FLASH& flash, uint32_t control) {
    if (flash.StallIn != 0 && --flash.StallIn == 0) return false;
    if (control & SPI_SHIFT_HEADER) {
        const uint32_t code = SPI_HEADER_BYTES.Of(control);
        const uint32_t count = code != 0 ? code : 4;
        uint32_t header = Cell(function, SPI_HEADER);
        if (count == 1) header <<= 24;
        flash.Opcode = static_cast<uint8_t>(header >> 24);
        if (MachineCommandFails(function.Device, flash.Opcode, BITS{23, 0}.Of(header)))
            return false;
        if ((Cell(function, SEMAPHORE) & SEMAPHORE_TAKEN) == 0) flash.UnownedCommands++;
        Shift(flash, header >> 8 * (4 - count), count);
    }
    if (control & SPI_SHIFT_DATA) {
        uint32_t count = SPI_DATA_BYTES.Of(control);
        if (count == 0) count = SPI_BULK_DATA_BYTES.Of(control);
        Cell(function, SPI_RECEIVE) =
            Shift(flash, Cell(function, SPI_TRANSMIT), count != 0 ? count : 4);
    }
    return true;
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    value &= ~SPI_BUSY;
    if ((value & SPI_ENABLE) && (value & (SPI_SHIFT_HEADER | SPI_SHIFT_DATA | SPI_DESELECT))) {
        FLASH& flash = FlashOf(function);
        if (!Transfer(function, flash, value)) value |= SPI_BUSY;
        if (value & SPI_DESELECT) Deselect(flash);
    }
    Cell(function, offset).store(value, std::memory_order_release);
}

uint32_t ReadSemaphore(FUNCTION& function, uint32_t offset) {
    FLASH& flash = FlashOf(function);
    const uint32_t value = Cell(function, offset);
    const auto is_held = [&] { return MachineTime() < flash.OtherAgentUntil; };
    if ((value & SEMAPHORE_TAKEN) == 0 && !is_held() &&
        MachineCommandFails(function.Device, JORSK_MODEL_SEMAPHORE, 0)) {
        flash.OtherAgentUntil = MachineTime() + kOtherAgentUs;
    }
    return is_held() ? value | SEMAPHORE_TAKEN : value;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = MASKED_PAIR, .Count = 2, .Shared = true},
    {.Offset = SEMAPHORE, .Shared = true, .Read = ReadSemaphore},
    {.Offset = SPI_TRANSMIT, .Shared = true},
    {.Offset = SPI_RECEIVE, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = SPI_HEADER, .Shared = true},
    {.Offset = SPI_CONTROL, .Shared = true, .Write = WriteControl},
};

bool Create(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    FLASH& flash = FlashOf(function);
    if (IsHeldByAnotherAgent(function, "nvm")) flash.OtherAgentUntil = NEVER;
    if (!flash.Bytes.empty()) return true;

    const auto id =
        static_cast<uint32_t>(MachineNumberSetting(device, "flash", USUAL_ID, 0xFF'FFFF));
    flash.IsPaged = id >> 8 == PAGED_ID;
    flash.Paged.HasBinaryPages = MachineNumberSetting(device, "page", 512, 528) != 528;
    const uint32_t size = flash.IsPaged ? PAGED_BYTES : USUAL_BYTES;
    uint8_t* bytes = MachineMapImage(device, "image", size, FillFactoryNvm);
    if (bytes == nullptr) return false;
    flash.Bytes = flash.Paged.Bytes = {bytes, size};
    flash.Paged.Id = id;
    flash.Usual.Bytes = bytes;
    flash.Usual.Size = size;
    for (uint32_t i = 0; i < 3; i++) flash.Usual.Id[i] = static_cast<uint8_t>(id >> 8 * (2 - i));
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    if (kind != RESET::POWER || !IsFirst(function)) return;
    FLASH& flash = FlashOf(function);
    flash.Selected = false;
    flash.Usual.State = {};
    flash.Paged.PowerOn();
}

}  // namespace

extern const TOPIC kFlashTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace jorsk_model

JORSK_MODEL_FLASH& JorskModelFlash(MACHINE_DEVICE* device) {
    return jorsk_model::FlashOf(kit::ENTRY(device).Function);
}
