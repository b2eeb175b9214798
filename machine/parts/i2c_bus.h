// An I2C bus with its devices, which follow the two lines edge by edge: memories of 256 bytes (a
// module's EEPROM, a sensor, a port expander) and a device of the combined format. Addresses have
// eight bits, with bit 0 clear. The part reads the machine's clock. It takes no lock: call it under
// the lock of the model that owns it.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

// ---- Memories

// By address. The first byte written sets the offset; every further byte, read or written, takes
// effect at once and moves it on, from 255 to 0.
using MACHINE_I2C_MEMORIES = std::map<uint8_t, std::array<uint8_t, 256>>;

constexpr uint8_t MACHINE_I2C_MODULE = 0xA0;
constexpr uint8_t MACHINE_I2C_MODULE_MONITOR = 0xA2;
constexpr uint8_t MACHINE_MODULE_SFP = 0x03;
constexpr uint8_t MACHINE_MODULE_QSFP_PLUS = 0x0D;

// The two memories of a module in its cage: the identifier in byte 0, all else 0.
MACHINE_I2C_MEMORIES MachineI2cModule(uint8_t identifier);

// Whole transfers, as a controller makes them for its command register. False: nobody has the
// address, and nothing has changed.
bool MachineI2cRead(const MACHINE_I2C_MEMORIES& memories, uint8_t address, uint8_t offset,
                    std::span<uint8_t> bytes);
bool MachineI2cWrite(MACHINE_I2C_MEMORIES& memories, uint8_t address, uint8_t offset,
                     std::span<const uint8_t> bytes);

// ---- The combined format

struct MACHINE_PHY_EEPROM;

// Registers of 16 bits with numbers of 15. A request is the number's high bits with the reading bit
// below them, its low byte, for a write the value, and a checksum: the complement of their sum with
// end-around carry. After a repeated start the device answers a read with the value and its
// checksum and a write with 0xFF; a wrong request with BA DA BD or 0xFE. High bytes go first.
struct MACHINE_I2C_COMBINED_DEVICE {
    uint8_t Address = 0xBE;  // it hides a memory of the same one
    std::map<uint16_t, uint16_t> Registers = {};
    bool WritesAtStop = false;  // else a write counts only if the master asks for the answer
    uint32_t Refusals = 0;      // so many requests are treated as if their checksum were wrong
    MACHINE_PHY_EEPROM* Eeprom = nullptr;  // its registers hide those above
};

// ---- The lines

struct MACHINE_I2C_LINES {
    bool Clock;
    bool Data;
};

enum class MACHINE_I2C_PHASE { IDLE, ADDRESS, REQUEST, REPLY };

// What the bus is in the middle of; only i2c_bus.cpp looks inside.
struct MACHINE_I2C_STATE {
    MACHINE_I2C_LINES Master;
    MACHINE_I2C_LINES Lines;
    bool PullsData;
    uint64_t HoldsClockUntil;
    MACHINE_I2C_PHASE Phase;
    MACHINE_I2C_PHASE NextPhase;  // after the acknowledge
    uint32_t Clocks;              // rising edges in this byte
    uint8_t Byte;
    uint8_t Address;
    std::vector<uint8_t> Request;
    std::vector<uint8_t> Reply;          // what the combined device has still to send
    std::map<uint8_t, uint8_t> Offsets;  // of the memories
};

// Devices may come and go at any time.
struct MACHINE_I2C_BUS {
    MACHINE_I2C_MEMORIES Memories = {};
    std::optional<MACHINE_I2C_COMBINED_DEVICE> Combined = {};
    uint64_t ClockStretch = 0;  // microseconds for which a device holds the clock after every byte
    bool HoldsDataLow = false;

    // What the devices have seen.
    std::vector<uint8_t> Received = {};  // the whole bytes that the master sent; it stops at 4,096
    uint32_t Starts = 0;                 // repeated ones too
    bool InTransfer = false;             // between a start and a stop

    MACHINE_I2C_STATE State = {};
};

// Give the master's levels at every read and write of the register that holds them; the answer is
// what the lines carry. Both are open-drain: high means released. Where both change at once, the
// data change while the clock is low. Without `may_start` (software has not taken the pins) the
// devices see no start.
MACHINE_I2C_LINES MachineI2cDrive(MACHINE_I2C_BUS* bus, MACHINE_I2C_LINES master,
                                  bool may_start = true);
