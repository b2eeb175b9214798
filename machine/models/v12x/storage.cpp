// The EEPROM on its pins, and the flash, whose writes the same register switches on and off.
#include <cstring>
#include <utility>

#include "machine/models/v12x/topics.h"
#include "machine/parts/parallel_flash.h"
#include "machine/parts/serial_eeprom.h"

namespace v12x_model {
namespace {

constexpr uint32_t PINS = 0x18;
constexpr uint32_t FLASH_WRITES_ON = Bit(5);
constexpr uint32_t PIN_FROM_PART = Bit(3);
constexpr uint32_t PIN_TO_PART = Bit(2);
constexpr uint32_t PIN_SELECT = Bit(1);
constexpr uint32_t PIN_CLOCK = Bit(0);

constexpr uint32_t ADDRESS_LOW = 0x180;
constexpr uint32_t ADDRESS_HIGH = 0x184;
constexpr uint32_t ADDRESS_VALID = Bit(31);

constexpr uint32_t WORDS = 64;
constexpr uint32_t ADDRESS_BITS = 6;
constexpr uint16_t SUM = 0xBABA;
constexpr uint64_t STALL_TIME = 1000 * MILLISECOND;

constexpr BYTES Word(uint32_t word) { return {2 * word, 2}; }

struct STORAGE {
    MACHINE_SERIAL_EEPROM Eeprom;
    MACHINE_PARALLEL_FLASH Flash;
    uint32_t WritesUntilStall = 0;
    bool Stalled = false;
};

STORAGE& StorageOf(FUNCTION& function) { return function.Controller->State.Of<STORAGE>(); }

void PutChecksum(uint8_t* bytes) {
    uint16_t checksum = SUM;
    for (uint32_t word = 0; word < WORDS - 1; word++) checksum -= Get(bytes, Word(word));
    Put(bytes, Word(WORDS - 1), checksum);
}

void WriteFactoryEeprom(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    const uint8_t address[] = {0x02, 0x54, 0x56, 0x60, device->Place.Bus, device->Place.Device};
    memcpy(bytes, address, sizeof address);
    Put(bytes, Word(10), 0x4000);  // valid
    Put(bytes, Word(11), device->Identity.SubsystemId);
    Put(bytes, Word(12), device->Identity.SubsystemVendorId);
    Put(bytes, Word(13), device->Identity.DeviceId);
    Put(bytes, Word(14), device->Identity.VendorId);
    Put(bytes, Word(15), 0x0200);  // 128 KB of flash
    PutChecksum(bytes);
}

uint32_t ReadPins(FUNCTION& function, uint32_t offset) {
    const bool high = MachineSerialEepromOutput(&StorageOf(function).Eeprom);
    return Cell(function, offset) | (high ? PIN_FROM_PART : 0);
}

void WritePins(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    STORAGE& storage = StorageOf(function);
    uint64_t& busy_until = storage.Eeprom.Cells.BusyUntil;
    const uint64_t before = busy_until;
    MachineSerialEepromSetPins(&storage.Eeprom, value & PIN_SELECT, value & PIN_CLOCK,
                               value & PIN_TO_PART);
    if (busy_until == before || storage.WritesUntilStall == 0 || --storage.WritesUntilStall != 0)
        return;
    busy_until += STALL_TIME;
    storage.Stalled = true;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = PINS, .ReadOnly = PIN_FROM_PART, .Read = ReadPins, .Write = WritePins},
};

bool Create(FUNCTION& function) {
    if (!IsFirst(function)) return true;
    MACHINE_DEVICE* device = function.Device;
    STORAGE& storage = StorageOf(function);
    storage.Eeprom = {
        .Cells = {MachineMapImage(device, "eeprom", 2 * WORDS, WriteFactoryEeprom), WORDS},
        .Protocol = MACHINE_EEPROM_PROTOCOL::MICROWIRE,
        .AddressBits = ADDRESS_BITS};
    storage.Flash.Size = FLASH_BYTES;
    storage.Flash.Id = MachineNumberSetting(device, "flashid", 0xBFD5, UINT16_MAX);
    storage.Flash.Bytes = MachineMapImage(
        device, "image", FLASH_BYTES,
        [](MACHINE_DEVICE*, uint8_t* bytes, size_t size) { memset(bytes, 0xFF, size); });
    return storage.Eeprom.Cells.Bytes != nullptr && storage.Flash.Bytes != nullptr;
}

// The pins fall with the register.
void Reset(FUNCTION& function, RESET kind) {
    STORAGE& storage = StorageOf(function);
    MachineSerialEepromSetPins(&storage.Eeprom, false, false, false);
    if (kind != RESET::POWER) return;
    storage.Eeprom.State = {};
    storage.Flash.State = {};
    LoadStationAddress(function);
}

}  // namespace

constinit const TOPIC kStorageTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

void LoadStationAddress(FUNCTION& function) {
    const uint8_t* bytes = StorageOf(function).Eeprom.Cells.Bytes;
    Cell(function, ADDRESS_LOW) = Get(bytes, {0, 4});
    Cell(function, ADDRESS_HIGH) = Get(bytes, {4, 2}) | ADDRESS_VALID;
}

uint64_t ReadFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes) {
    return MachineParallelFlashLoad(&StorageOf(function).Flash, offset, bytes);
}

void WriteFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value) {
    if (!(Cell(function, PINS) & FLASH_WRITES_ON)) return;
    MachineParallelFlashStore(&StorageOf(function).Flash, offset, bytes, value);
}

}  // namespace v12x_model

using namespace v12x_model;

MACHINE_EEPROM& V12xModelEeprom(MACHINE_DEVICE* device) {
    return StorageOf(ENTRY(device).Function).Eeprom.Cells;
}

void V12xModelSetWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value) {
    const ENTRY entry(device);
    uint8_t* bytes = StorageOf(entry.Function).Eeprom.Cells.Bytes;
    Put(bytes, Word(word % WORDS), value);
    PutChecksum(bytes);
}

bool V12xModelStallEepromWrite(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    StorageOf(entry.Function).WritesUntilStall = n;
    return std::exchange(StorageOf(entry.Function).Stalled, false);
}

std::span<uint8_t> V12xModelFlash(MACHINE_DEVICE* device) {
    return {StorageOf(ENTRY(device).Function).Flash.Bytes, FLASH_BYTES};
}
