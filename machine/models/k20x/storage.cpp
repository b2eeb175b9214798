// The EEPROM on its pins and the flash behind its window; their control bytes share a dword.
#include <cstring>
#include <utility>

#include "machine/models/k20x/topics.h"
#include "machine/parts/parallel_flash.h"
#include "machine/parts/serial_eeprom.h"

namespace k20x_model {
namespace {

// Simulates the adapter's two memories. Writes to the pin register clock the serial EEPROM, and
// its low bits also decide whether writes through the flash window reach the flash. Create maps
// both images and fills new ones, Reset returns both parts to their initial protocol state, and
// the functions at the end let tests change contents or delay a write. The parts belong to the
// controller, so its functions share them.
constexpr uint32_t PINS = 0x0C;
constexpr uint32_t PIN_FROM_PART = Bit(19);
constexpr uint32_t PIN_TO_PART = Bit(18);
constexpr uint32_t PIN_SELECT = Bit(17);
constexpr uint32_t PIN_CLOCK = Bit(16);
constexpr BITS FLASH_WRITES = {1, 0};
constexpr uint32_t WRITES_ON = 1;

constexpr uint32_t SUM = 0xBABA;
constexpr uint16_t FIRST_DEVICE_WITH_MANAGEABILITY = 0x5140;
constexpr uint64_t kSlowWriteUs = 10'000'000;

struct STORAGE {
    MACHINE_SERIAL_EEPROM Eeprom;
    MACHINE_PARALLEL_FLASH Flash;
    // Counts down with each EEPROM write; zero means that no slow write is due.
    uint32_t WritesUntilSlow = 0;
    bool WasSlow = false;
};

STORAGE& StorageOf(FUNCTION& function) { return function.Controller->State.Of<STORAGE>(); }

// Makes all 16-bit words, the last included, add up to 0xBABA modulo 0x10000. If the others add up
// to 0x1000, the last becomes 0xAABA.
void PutChecksum(uint8_t* bytes, uint32_t size) {
    uint32_t checksum = SUM;
    for (uint32_t at = 0; at < size - 2; at += 2) checksum -= Get(bytes, {at, 2});
    Put(bytes, {size - 2, 2}, checksum);
}

// The manageability area is all zeros, and so is its CRC.
void WriteFactoryEeprom(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    // The address ends in the bus and device numbers, so adapters in different slots of one
    // computer differ.
    const uint8_t address[] = {0x02, 0x54, 0x56, 0x50, device->Place.Bus, device->Place.Device};
    memcpy(bytes, address, sizeof address);
    PutChecksum(bytes, size);
}

uint32_t ReadPins(FUNCTION& function, uint32_t offset) {
    // The part's output pin is asked for at each read and not kept in the cell.
    return Cell(function, offset) |
           (MachineSerialEepromOutput(&StorageOf(function).Eeprom) ? PIN_FROM_PART : 0);
}

void WritePins(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    STORAGE& storage = StorageOf(function);
    uint64_t& busy_until = storage.Eeprom.Cells.BusyUntil;
    // A pin change that starts a write moves the busy time, so comparing it before and after shows
    // whether one has begun.
    const uint64_t before = busy_until;
    MachineSerialEepromSetPins(&storage.Eeprom, value & PIN_SELECT, value & PIN_CLOCK,
                               value & PIN_TO_PART);
    // The order of the tests matters: the count goes down only for a real write and only while it
    // is set. With 2, the first write leaves 1 and the second reaches 0 and becomes the slow one.
    if (busy_until == before || storage.WritesUntilSlow == 0 || --storage.WritesUntilSlow != 0)
        return;
    busy_until = MachineTime() + kSlowWriteUs;
    storage.WasSlow = true;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = PINS, .ReadOnly = PIN_FROM_PART, .Read = ReadPins, .Write = WritePins},
};

bool Create(FUNCTION& function) {
    // The first function has set up the parts that the others use.
    if (!IsFirst(function)) return true;
    MACHINE_DEVICE* device = function.Device;
    const bool manageable = device->Identity.DeviceId >= FIRST_DEVICE_WITH_MANAGEABILITY;
    const uint32_t words = MachineNumberSetting(device, "words", manageable ? 256 : 64, 256);
    if (words != 64 && words != 256) return MachineRefuse("words= is 64 or 256");
    STORAGE& storage = StorageOf(function);
    storage.Eeprom = {
        .Cells = {MachineMapImage(device, "eeprom", 2 * words, WriteFactoryEeprom), words},
        .Protocol = MACHINE_EEPROM_PROTOCOL::MICROWIRE,
        .AddressBits = words == 64 ? 6u : 8u};
    storage.Flash.Size = FLASH_BYTES;
    storage.Flash.Id = MachineNumberSetting(device, "flashid", 0xBFD5, UINT16_MAX);
    storage.Flash.Bytes = MachineMapImage(
        device, "image", FLASH_BYTES,
        [](MACHINE_DEVICE*, uint8_t* bytes, size_t size) { memset(bytes, 0xFF, size); });
    return storage.Eeprom.Cells.Bytes != nullptr && storage.Flash.Bytes != nullptr;
}

// Contents stay, and so does a pending slow write; only a half-finished command is forgotten.
void Reset(FUNCTION& function, RESET kind) {
    StorageOf(function).Eeprom.State = {};
    StorageOf(function).Flash.State = {};
}

}  // namespace

constinit const TOPIC kStorageTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

uint64_t ReadFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes) {
    return MachineParallelFlashLoad(&StorageOf(function).Flash, offset, bytes);
}

void WriteFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value) {
    // Both bits count: any value but 01 drops the write without a sign.
    if (FLASH_WRITES.Of(Cell(function, PINS)) != WRITES_ON) return;
    MachineParallelFlashStore(&StorageOf(function).Flash, offset, bytes, value);
}

}  // namespace k20x_model

using namespace k20x_model;

MACHINE_EEPROM& K20xModelEeprom(MACHINE_DEVICE* device) {
    return StorageOf(ENTRY(device).Function).Eeprom.Cells;
}

void K20xModelSetWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value) {
    const ENTRY entry(device);
    const MACHINE_EEPROM& cells = StorageOf(entry.Function).Eeprom.Cells;
    // The word number wraps at the size of the part. The checksum has to be put after the word, as
    // it is computed from it.
    Put(cells.Bytes, {2 * (word % cells.Words), 2}, value);
    PutChecksum(cells.Bytes, 2 * cells.Words);
}

bool K20xModelSlowDownWrite(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    STORAGE& storage = StorageOf(entry.Function);
    storage.WritesUntilSlow = n;
    return std::exchange(storage.WasSlow, false);
}

std::span<uint8_t> K20xModelFlash(MACHINE_DEVICE* device) {
    return {StorageOf(ENTRY(device).Function).Flash.Bytes, FLASH_BYTES};
}
