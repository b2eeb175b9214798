// The EEPROM and the serial flash, which all ports share, and their controllers.
#include <algorithm>

#include "machine/models/moxel/controller.h"
#include "machine/parts/eeprom.h"
#include "machine/parts/serial_flash.h"

namespace moxel_model {
namespace {

constexpr uint32_t EEPROM_COMMAND = 0x20;
constexpr uint32_t EEPROM_WRITE = Bit(17);
constexpr uint32_t EEPROM_READ = Bit(16);
constexpr BITS EEPROM_WORD = {15, 0};
constexpr uint32_t EEPROM_DATA = 0x24;
constexpr uint32_t EEPROM_WORDS = 1024;

constexpr uint32_t FLASH_COMMAND = 0x28;
constexpr BITS FLASH_OPCODE = {31, 24};
constexpr BITS FLASH_ADDRESS = {23, 0};
constexpr uint32_t FLASH_FIFO_HOLDS_DATA = Bit(2);
constexpr uint32_t FLASH_FIFO_EMPTY = Bit(1);
constexpr uint32_t FLASH_BUSY = Bit(0);
constexpr uint32_t FLASH_DATA = 0x2C;
constexpr uint32_t FLASH_BYTES = 1 << 20;

constexpr uint8_t WRITE_STATUS = 0x01;
constexpr uint8_t PROGRAM = 0x02;
constexpr uint8_t READ_STATUS = 0x05;
constexpr uint8_t FAST_READ = 0x0B;
constexpr uint8_t ERASE_SECTOR = 0xD8;

constexpr uint64_t kEepromReadUs = 15;
constexpr uint64_t kEepromHangUs = 1'100'005;  // just beyond 100,000 polls of 11 us
constexpr uint64_t kFlashHangUs = 20'000'100;  // and beyond 10,000,000 of 2 us

struct STORAGE {
    MACHINE_EEPROM Eeprom;
    MACHINE_SERIAL_FLASH Flash;
};

// Kept with the controller, not with the function, so the functions of one controller reach the
// same two parts.
STORAGE& StorageOf(FUNCTION& function) { return function.Controller->State.Of<STORAGE>(); }

// Word n lies at byte 2n. Just the words put here are set; the rest of the image stays as it was
// handed in.
void FactoryEeprom(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    constexpr uint32_t kSettings = 37;
    const auto put = [&](uint32_t word, uint32_t value) { Put(bytes, {2 * word, 2}, value); };
    constexpr struct {
        uint32_t Start, Size, Signature;
    } kSections[] = {
        {21, 0x04, 0x5746},  {kSettings, 0x10, 0x5753}, {101, 0x01, 0x414D},
        {105, 0x01, 0x4F52}, {193, 0, 0x464E},
    };
    put(0, 0x0005);
    // For a section that starts at word 21, the size goes to word 22 and the signature to word 23.
    for (const auto& section : kSections) {
        put(section.Start + 1, section.Size);
        put(section.Start + 2, section.Signature);
    }
    put(kSettings + 5, 0x0254);
    put(kSettings + 6, 0x5700 | device->Place.Bus);
    put(kSettings + 7, device->Place.Device << 8 | 0x10);
    // Ports go in pairs, one byte each. The type is doubled, so 0x08 becomes 0x0808; of the
    // addresses, the even port's takes the high byte. Words 93 to 99 have room for seven pairs,
    // since word 100 takes the sum.
    for (uint32_t pair = 0; pair < PORT_COUNT / 2; pair++) {
        put(kSettings + 12 + pair, PhyTypeOf(device) * 0x0101);
        put(kSettings + 56 + pair, PhyAddressOf(2 * pair) << 8 | PhyAddressOf(2 * pair + 1));
    }
    // Must come after the settings are in place. Words 37 to 99 are added up, and word 100, the
    // last before the section at 101, takes the low 16 bits.
    uint32_t sum = 0;
    for (uint32_t word = kSettings; word < kSettings + 63; word++) sum += Get(bytes, {2 * word, 2});
    put(kSettings + 63, sum);
}

void FactoryFlash(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    std::fill_n(bytes, size, 0xFF);
    for (uint32_t i = 0; i < 0x100; i++) bytes[i] = static_cast<uint8_t>(i);
}

// Starts a read or write and leaves its start bit set until a timer clears it, which is what the
// host polls for. A value without a start bit is just stored.
void WriteEepromCommand(FUNCTION& function, uint32_t offset, uint32_t value) {
    std::atomic<uint32_t>& command = Cell(function, EEPROM_COMMAND);
    const uint32_t running = EEPROM_READ | EEPROM_WRITE;
    // A command that comes while another runs is dropped, so the running one's word number is not
    // overwritten.
    if ((command & running) != 0) return;
    command = value;
    if ((value & running) == 0) return;

    MACHINE_EEPROM* eeprom = &StorageOf(function).Eeprom;
    const bool write = (value & EEPROM_WRITE) != 0;
    const uint32_t word = EEPROM_WORD.Of(value);
    // Leaves the bare word number, with both start bits clear: 0x10025, a read of word 0x25, ends
    // as 0x25.
    const auto finish = [&command, word] { command = word; };
    if (MachineCommandFails(function.Device,
                            write ? MOXEL_MODEL_EEPROM_WRITE : MOXEL_MODEL_EEPROM_READ, word)) {
        // A failing command touches neither the part nor EEPROM_DATA; the start bit just stays set
        // for longer than the host polls.
        After(function, kEepromHangUs, finish);
    } else if (write) {
        // The data is taken now, so the host has to fill EEPROM_DATA before it gives the command.
        // The part has the word at once, and just the end is delayed.
        MachineEepromWrite(eeprom, word, static_cast<uint16_t>(Cell(function, EEPROM_DATA)));
        After(function, eeprom->WriteTime, finish);
    } else {
        After(function, kEepromReadUs, [&function, eeprom, word, finish] {
            // The data has to be there before finish() clears the start bit, or a polling host
            // could pick up the old value.
            Cell(function, EEPROM_DATA) = MachineEepromRead(eeprom, word);
            finish();
        });
    }
}

// Highest bit first, with the data set while the clock is low and held as it rises. Bits above the
// lowest eight are ignored, so callers need not mask.
void Shift(MACHINE_SERIAL_FLASH* flash, uint32_t byte) {
    for (int bit = 7; bit >= 0; bit--) {
        for (const bool clock : {false, true})
            MachineSerialFlashSetPins(flash, false, clock, byte >> bit & 1);
    }
}

// Over the pins, so that the part's own rules decide what happens.
void SendToFlash(MACHINE_SERIAL_FLASH* flash, uint32_t opcode, uint32_t address, uint32_t data) {
    // This pin stays low for the whole command and rises after the last bit; on a serial flash
    // that rise ends the command and sets a program or erase going.
    MachineSerialFlashSetPins(flash, false, false, false);
    Shift(flash, opcode);
    if (opcode == PROGRAM || opcode == ERASE_SECTOR) {
        // Address 0x012345 goes out as 01, 23, 45.
        for (const uint32_t shift : {16, 8, 0}) Shift(flash, address >> shift);
    }
    const uint32_t data_bytes = opcode == PROGRAM ? 4 : opcode == WRITE_STATUS ? 1 : 0;
    // Lowest byte first, as ReadFromFlash puts them together: 0x44332211 goes out as 11, 22, 33,
    // 44.
    for (uint32_t i = 0; i < data_bytes; i++) Shift(flash, data >> 8 * i);
    MachineSerialFlashSetPins(flash, true, false, false);
}

// Takes the bytes straight from the array, not over the pins, and wraps at the end: address
// 0xFFFFF gives bytes 0xFFFFF, 0, 1 and 2. A busy part gives all ones.
uint32_t ReadFromFlash(const MACHINE_SERIAL_FLASH& flash, uint32_t address) {
    if (MachineSerialFlashBusy(&flash)) return ALL_BITS;
    uint32_t value = 0;
    for (uint32_t i = 0; i < 4; i++)
        value |= uint32_t{flash.Bytes[(address + i) % flash.Size]} << 8 * i;
    return value;
}

// The written value is not stored: the register reads back as status bits, while results go to
// FLASH_DATA. Reads and status reads are answered at once and do not pass through
// MachineCommandFails.
void WriteFlashCommand(FUNCTION& function, uint32_t offset, uint32_t value) {
    std::atomic<uint32_t>& state = Cell(function, FLASH_COMMAND);
    std::atomic<uint32_t>& data = Cell(function, FLASH_DATA);
    MACHINE_SERIAL_FLASH& flash = StorageOf(function).Flash;
    const uint32_t opcode = FLASH_OPCODE.Of(value);
    const uint32_t address = FLASH_ADDRESS.Of(value);
    if ((state & FLASH_BUSY) != 0) return;
    if (opcode == FAST_READ) {
        data = ReadFromFlash(flash, address);
    } else if (opcode == READ_STATUS) {
        data = MachineSerialFlashBusy(&flash);
    } else if (MachineCommandFails(function.Device, MOXEL_MODEL_FLASH + opcode, address)) {
        // The command does not reach the part. The bit is set and cleared by itself, so that a
        // FLASH_FIFO_HOLDS_DATA set in the meantime survives.
        state |= FLASH_BUSY;
        After(function, kFlashHangUs, [&state] { state &= ~FLASH_BUSY; });
    } else {
        // FLASH_BUSY stays clear here; how long the part works on a program or erase shows through
        // READ_STATUS.
        SendToFlash(&flash, opcode, address, data);
        // Also drops FLASH_FIFO_HOLDS_DATA, so this command frees a FIFO that
        // MoxelModelClogFlashFifo has clogged.
        if (opcode == WRITE_STATUS) state = FLASH_FIFO_EMPTY;
    }
}

bool Create(FUNCTION& function) {
    // The parts are shared, so the first function sets them up and the others have nothing to do.
    if (!IsFirst(function)) return true;
    STORAGE& storage = StorageOf(function);
    storage.Eeprom.Words = EEPROM_WORDS;
    storage.Eeprom.Bytes =
        MachineMapImage(function.Device, "eeprom", 2 * EEPROM_WORDS, FactoryEeprom);
    storage.Flash.Size = FLASH_BYTES;
    storage.Flash.Bytes = MachineMapImage(function.Device, "image", FLASH_BYTES, FactoryFlash);
    return storage.Eeprom.Bytes != nullptr && storage.Flash.Bytes != nullptr;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = EEPROM_COMMAND, .Write = WriteEepromCommand},
    {.Offset = FLASH_COMMAND, .PowerOnValue = FLASH_FIFO_EMPTY, .Write = WriteFlashCommand},
};

}  // namespace

constinit const TOPIC kStorage = {.Registers = kRegisters, .Create = Create};

}  // namespace moxel_model

using namespace moxel_model;

std::span<uint8_t> MoxelModelEeprom(MACHINE_DEVICE* device) {
    // The span refers to the mapped image and outlives the temporary ENTRY. Changes through it
    // bypass the command register and its delays.
    return {StorageOf(ENTRY(device).Function).Eeprom.Bytes, 2 * EEPROM_WORDS};
}

std::span<uint8_t> MoxelModelFlash(MACHINE_DEVICE* device) {
    return {StorageOf(ENTRY(device).Function).Flash.Bytes, FLASH_BYTES};
}

// Lasts until the host sends WRITE_STATUS, which sets the register anew.
void MoxelModelClogFlashFifo(MACHINE_DEVICE* device) {
    Cell(ENTRY(device).Function, FLASH_COMMAND) |= FLASH_FIFO_HOLDS_DATA;
}
