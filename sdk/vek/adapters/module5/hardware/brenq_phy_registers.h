// The controller's registers for what lies outside it: MDIO, I2C, pins and the sideband.
#pragma once
#include <cstdint>

#include "vek/registers.h"

// The port must stay below this count. The register blocks adjoin, so port 4 of the command
// register, 0x8818C + 16, would already be the data register of port 0 at 0x8819C.
constexpr uint32_t BRENQ_MDIO_PORTS = 4;

constexpr uint32_t BRENQ_MDIO_COMMAND(uint32_t mdio_port) { return 0x8818C + 4 * mdio_port; }
constexpr BIT_FIELD BRENQ_MDIO_COMMAND_CLAUSE_45 = Bits(31, 31);
// Because setting this bit starts the operation, the other fields have to be in place by the same
// write.
constexpr BIT_FIELD BRENQ_MDIO_COMMAND_BUSY = Bits(30, 30);  // starts it; falls within 10 ms
constexpr BIT_FIELD BRENQ_MDIO_COMMAND_CLAUSE_22 = Bits(29, 28);
constexpr BIT_FIELD BRENQ_MDIO_COMMAND_OPERATION = Bits(27, 26);
constexpr BIT_FIELD BRENQ_MDIO_COMMAND_PHY = Bits(25, 21);
constexpr BIT_FIELD BRENQ_MDIO_COMMAND_TARGET = Bits(20, 16);  // clause 22: register; 45: device
constexpr BIT_FIELD BRENQ_MDIO_COMMAND_ADDRESS = Bits(15, 0);

constexpr uint32_t BRENQ_MDIO_DATA(uint32_t mdio_port) { return 0x8819C + 4 * mdio_port; }
constexpr BIT_FIELD BRENQ_MDIO_DATA_READ = Bits(31, 16);

// Five bits a port, from bit 5 on.
constexpr uint32_t BRENQ_PHY_ADDRESSES(uint32_t mdio_port) { return 0x881C0 + 4 * mdio_port; }
// Port 0 has bits 9:5 and port 2 has bits 19:15. The remainder keeps the shift below 32, beyond
// which it would be undefined. Only ports 0 to 4 have five bits of their own; for port 5 the shift
// is 30 and two bits are left.
constexpr uint8_t BRENQ_PHY_ADDRESS_OF(uint32_t addresses, uint32_t port) {
    return GetBits(addresses >> (5 * port + 5) % 32, Bits(4, 0));
}

constexpr uint32_t BRENQ_I2C_PINS(uint32_t mdio_port) { return 0x881AC + 4 * mdio_port; }
constexpr BIT_FIELD BRENQ_I2C_PINS_CLOCK_IN = Bits(14, 14);
constexpr BIT_FIELD BRENQ_I2C_PINS_CLOCK_RELEASED = Bits(13, 13);
constexpr BIT_FIELD BRENQ_I2C_PINS_DATA_IN = Bits(12, 12);
constexpr BIT_FIELD BRENQ_I2C_PINS_DATA_RELEASED = Bits(11, 11);
constexpr BIT_FIELD BRENQ_I2C_PINS_DATA_OUT = Bits(10, 10);
constexpr BIT_FIELD BRENQ_I2C_PINS_CLOCK_OUT = Bits(9, 9);
constexpr BIT_FIELD BRENQ_I2C_PINS_BY_SOFTWARE = Bits(8, 8);  // 0: by the command register
constexpr BIT_FIELD BRENQ_I2C_PINS_MODE_2_SETUP = Bits(7, 5);

constexpr uint32_t BRENQ_I2C_COMMAND(uint32_t mdio_port) { return 0x881E0 + 4 * mdio_port; }
constexpr BIT_FIELD BRENQ_I2C_COMMAND_ERROR = Bits(31, 31);
constexpr BIT_FIELD BRENQ_I2C_COMMAND_DONE = Bits(29, 29);
constexpr BIT_FIELD BRENQ_I2C_COMMAND_READ = Bits(27, 27);
// Address 0xA2 gives 1 here and 0xA0 gives 0; the upper four address bits have no place in the
// field.
constexpr BIT_FIELD BRENQ_I2C_COMMAND_DEVICE = Bits(26, 24);  // bits 3:1 of its address
constexpr BIT_FIELD BRENQ_I2C_COMMAND_REGISTER = Bits(23, 16);
// Reading from register 0x60 puts its value in bits 7:0 and that of 0x61 in bits 15:8.
constexpr BIT_FIELD BRENQ_I2C_COMMAND_DATA = Bits(15, 0);  // the register, above it the next one

constexpr uint32_t BRENQ_POSTED_WRITE_FLUSH = 0xB612C;  // reading it pushes earlier writes out

constexpr uint32_t BRENQ_PIN_LEVELS = 0x8817C;  // one bit a pin

constexpr uint32_t BRENQ_PIN_COMMAND = 0x88184;
constexpr BIT_FIELD BRENQ_PIN_COMMAND_DRIVE = Bits(6, 6);
constexpr BIT_FIELD BRENQ_PIN_COMMAND_LEVEL = Bits(5, 5);
// Five bits number the pins 0 to 31, which matches the 32 bits of BRENQ_PIN_LEVELS.
constexpr BIT_FIELD BRENQ_PIN_COMMAND_PIN = Bits(4, 0);

constexpr BIT_FIELD BRENQ_PIN_CONTROL_OUTPUT = Bits(4, 4);

constexpr uint32_t BRENQ_SIDEBAND_COMMAND = 0xBE708;
constexpr BIT_FIELD BRENQ_SIDEBAND_COMMAND_BUSY = Bits(31, 31);
constexpr BIT_FIELD BRENQ_SIDEBAND_COMMAND_DESTINATION = Bits(30, 28);
// Two bits wide, so a test for an error has to look at the whole field and not at one bit.
constexpr BIT_FIELD BRENQ_SIDEBAND_COMMAND_ERROR = Bits(19, 18);
constexpr BIT_FIELD BRENQ_SIDEBAND_COMMAND_ODD_PORT = Bits(16, 16);
constexpr BIT_FIELD BRENQ_SIDEBAND_COMMAND_REGISTER = Bits(15, 0);

constexpr uint32_t BRENQ_SIDEBAND_DATA = 0xBE70C;
