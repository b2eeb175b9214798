// A made-up controller that offers every way to a flash part and an EEPROM, with an open adapter
// whose table holds the generic services. One board exists at a time; it has its own computer.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "adapter.h"
#include "machine/parts/eeprom.h"
#include "machine/parts/flash_engine.h"
#include "machine/parts/parallel_flash.h"
#include "machine/parts/serial_flash.h"
#include "testing/computer_fixture.h"

using BYTES = std::vector<uint8_t>;

// Without a period that a misplaced page or sector could hide in, and without a byte 0xFF.
BYTES PatternBytes(uint32_t length, uint32_t seed);

struct FLASH_BOARD {
    // The flash starts with PatternBytes(size, 0), the EEPROM with zeros.
    explicit FLASH_BOARD(uint32_t size, uint32_t eeprom_words = 64);
    ~FLASH_BOARD();

    // Each connects the flash in one way and fills the table for it. A window of size 0 is none.
    VEK_STATUS UseSerialPart(uint32_t jedec_id, uint32_t window_size);  // the detection's result
    void UseParallelPart(uint16_t id);
    void UseEngine();

    // Whether the flash holds `data` at `offset`.
    bool Holds(const BYTES& data, uint32_t offset = 0) const;
    // Neither the controller nor the adapter's record shows ownership, pins or write enable taken.
    bool HoldsNothing() const;

    BYTES Flash;
    std::vector<uint16_t> Words;
    MACHINE_SERIAL_FLASH Serial;
    MACHINE_PARALLEL_FLASH Parallel;
    MACHINE_FLASH_ENGINE Engine;
    MACHINE_EEPROM Eeprom;

    // Switches.
    uint32_t GrantsLeft = UINT32_MAX;  // of flash ownership
    bool PinsAvailable = true;
    bool WindowWritable = true;
    uint32_t FailingAccess = 0;  // this register access from now on gives VEK_IO_FAILURE

    // The controller's state.
    bool Owned = false;
    bool WriteEnabled = false;
    uint32_t Pins = 0;
    uint32_t EepromWord = 0;
    uint32_t Grants = 0;
    uint32_t UnownedWrites = 0;  // through the window or the engine
    std::vector<uint32_t> EngineCounts;

    std::optional<COMPUTER> Computer;
    VEK_ADAPTER_HANDLE Handle = nullptr;
};
