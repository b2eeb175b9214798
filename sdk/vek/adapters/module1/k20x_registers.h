// The 32 bytes of registers of the 100 Mb controllers, and the fields of their configure command.
#pragma once
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t K20X_REGISTER_SPACE = 32;

constexpr uint32_t K20X_STATUS = 0x00;
constexpr BIT_FIELD K20X_COMMAND_UNIT_STATE = Bits(7, 6);  // 0 idle
constexpr BIT_FIELD K20X_RECEIVE_UNIT_STATE = Bits(5, 2);
constexpr uint32_t K20X_RECEIVE_UNIT_IDLE = 0;
constexpr uint32_t K20X_RECEIVE_UNIT_EXHAUSTED = 2;
constexpr uint32_t K20X_RECEIVE_UNIT_READY = 4;

constexpr uint32_t K20X_INTERRUPT_STATUS = 0x01;

constexpr uint32_t K20X_COMMAND = 0x02;  // reads 0 when the controller has accepted the last one
enum VEK_K20X_UNIT_COMMAND : uint8_t {
    K20X_NO_OPERATION = 0x00,
    K20X_START_RECEIVE_UNIT = 0x01,
    K20X_ABORT_RECEIVE_UNIT = 0x04,
    K20X_LOAD_RECEIVE_BASE = 0x06,
    K20X_START_COMMAND_UNIT = 0x10,
    K20X_RESUME_COMMAND_UNIT = 0x20,
    K20X_LOAD_DUMP_ADDRESS = 0x40,
    K20X_LOAD_COMMAND_BASE = 0x60,
    K20X_DUMP_AND_RESET_COUNTERS = 0x70,
};

constexpr uint32_t K20X_INTERRUPT_MASK = 0x03;
constexpr BIT_FIELD K20X_RAISE_INTERRUPT = Bits(1, 1);
constexpr BIT_FIELD K20X_MASK_ALL = Bits(0, 0);

constexpr uint32_t K20X_POINTER = 0x04;  // 32 bits: a command's operand

constexpr uint32_t K20X_PORT = 0x08;  // 32 bits
constexpr uint32_t K20X_SOFTWARE_RESET = 0;
constexpr uint32_t K20X_SELF_TEST = 1;  // added to the address for its result
constexpr uint32_t K20X_SELECTIVE_RESET = 2;

constexpr uint32_t K20X_FLASH_CONTROL = 0x0C;
constexpr BIT_FIELD K20X_FLASH_WRITES = Bits(1, 0);  // 1 on, 2 off

constexpr uint32_t K20X_EEPROM_CONTROL = 0x0E;  // the lines of storage/microwire_lines.h

constexpr uint32_t K20X_MDI_CONTROL = 0x10;  // 32 bits
constexpr BIT_FIELD K20X_MDI_READY = Bits(28, 28);
constexpr BIT_FIELD K20X_MDI_OPCODE = Bits(27, 26);  // 1 write, 2 read
constexpr BIT_FIELD K20X_MDI_PHY = Bits(25, 21);
constexpr BIT_FIELD K20X_MDI_REGISTER = Bits(20, 16);
constexpr BIT_FIELD K20X_MDI_DATA = Bits(15, 0);

constexpr uint32_t K20X_EVENTS = 0x18;                 // 32 bits
constexpr BIT_FIELD K20X_LINK_CHANGED = Bits(31, 31);  // cleared by writing it back

constexpr uint32_t K20X_GENERAL_CONTROL = 0x1C;
constexpr BIT_FIELD K20X_INTEGRATED_PHY_RESET = Bits(3, 3);
constexpr BIT_FIELD K20X_GENERAL_CONTROL_BIT_2 = Bits(2, 2);

constexpr uint32_t K20X_GENERAL_STATUS = 0x1D;
constexpr BIT_FIELD K20X_GENERAL_STATUS_BIT_6 = Bits(6, 6);
constexpr BIT_FIELD K20X_MEDIA_SELECT = Bits(5, 4);
constexpr BIT_FIELD K20X_SECURITY_ENGINE = Bits(3, 3);

// ---- Bytes of the configure command

constexpr uint32_t K20X_CONFIG_BYTE_COUNT = 0;
constexpr uint32_t K20X_CONFIG_LOOPBACK = 10;
constexpr BIT_FIELD K20X_LOOPBACK_PLACE = Bits(7, 6);  // 0 none, 1 MAC, 3 PHY
constexpr uint32_t K20X_CONFIG_ADVERTISEMENT = 16;
constexpr uint32_t K20X_CONFIG_DUPLEX_AND_PAUSE = 19;
constexpr BIT_FIELD K20X_FORCE_FULL_DUPLEX = Bits(6, 6);
constexpr BIT_FIELD K20X_PAUSE_RESTART = Bits(4, 4);
constexpr BIT_FIELD K20X_PAUSE_STOP = Bits(3, 3);
constexpr BIT_FIELD K20X_SENDS_NO_PAUSE = Bits(2, 2);

// ---- The EEPROM's word of board options

constexpr uint32_t K20X_EEPROM_OPTIONS = 3;
constexpr BIT_FIELD K20X_OPTION_ON_MOTHERBOARD = Bits(11, 11);
constexpr BIT_FIELD K20X_OPTION_CROSSOVER = Bits(7, 7);
