// The registers of the first 10 GbE controller.
#pragma once
#include <cstdint>

#include "vek/registers.h"

// Length of the register window in bytes; mapping and unmapping both pass it.
constexpr uint32_t PEXA_REGISTER_SPACE = 0x2'0000;

constexpr uint32_t PEXA_CONTROL = 0x00;
// Bits takes the highest bit first: type 2 in this field is 0x1000'0000.
constexpr BIT_FIELD PEXA_CONTROL_PAUSE = Bits(28, 27);  // the flow-control type
constexpr BIT_FIELD PEXA_CONTROL_RESETTING = Bits(26, 26);
constexpr BIT_FIELD PEXA_CONTROL_LED_OFF = Bits(18, 18);
constexpr BIT_FIELD PEXA_CONTROL_NO_PAUSE = Bits(7, 7);
constexpr BIT_FIELD PEXA_CONTROL_LOOPBACK = Bits(5, 5);
constexpr BIT_FIELD PEXA_CONTROL_UNITS_SET_UP = Bits(4, 4);
constexpr BIT_FIELD PEXA_CONTROL_LINK_RESET = Bits(3, 3);
// Includes bit 26, RESETTING, and bit 18, LED_OFF.
constexpr uint32_t PEXA_GLOBAL_RESET = 0x07F4'0000;

constexpr uint32_t PEXA_SECOND_CONTROL = 0x08;
constexpr uint32_t PEXA_EEPROM_RESET = 0x2000;

constexpr uint32_t PEXA_STATUS = 0x10;
// Counts only while PEXA_STATUS_PCIX is set: 0, 1 and 3 become bus_speed 2, 3 and 5.
constexpr BIT_FIELD PEXA_STATUS_PCIX_SPEED = Bits(15, 14);
constexpr BIT_FIELD PEXA_STATUS_PCIX = Bits(13, 13);
constexpr BIT_FIELD PEXA_STATUS_WIDE_BUS = Bits(12, 12);
// For plain PCI: clear is bus_speed 1, set is 2.
constexpr BIT_FIELD PEXA_STATUS_FAST_PCI = Bits(11, 11);
constexpr BIT_FIELD PEXA_STATUS_LINK = Bits(1, 1);

constexpr uint32_t PEXA_EEPROM_CONTROL = 0x18;  // beside these the lines of a Microwire part
constexpr uint32_t PEXA_FLASH_WRITES_ON = 0x20;
constexpr uint32_t PEXA_FLASH_WRITES_OFF = 0x10;

constexpr uint32_t PEXA_FRAME_LIMIT = 0x20;

constexpr uint32_t PEXA_INTERRUPT_CAUSE = 0x80;  // cleared by reading
constexpr BIT_FIELD PEXA_CAUSE_LINK_CHANGE = Bits(2, 2);
constexpr uint32_t PEXA_INTERRUPT_CAUSE_SET = 0x88;
constexpr uint32_t PEXA_INTERRUPT_UNMASK = 0x90;
// Masking has its own register, so it takes one write and no read before it.
constexpr uint32_t PEXA_INTERRUPT_MASK = 0x98;
constexpr uint32_t PEXA_ALL_INTERRUPTS = 0xFFFF'FFFF;

constexpr uint32_t PEXA_RECEIVE_CONTROL = 0x100;
constexpr uint32_t PEXA_TRANSMIT_CONTROL = 0x600;
constexpr BIT_FIELD PEXA_RECEIVE_BAD_PACKETS = Bits(2, 2);
constexpr BIT_FIELD PEXA_UNIT_ON = Bits(1, 1);  // in both

constexpr uint32_t PEXA_LOW_WATER = 0x108;
// Shares the register with the mark: a low mark of 0x200 with XON is written as 0x8000'0200.
constexpr BIT_FIELD PEXA_LOW_WATER_SENDS_XON = Bits(31, 31);
constexpr uint32_t PEXA_HIGH_WATER = 0x110;

// Slot n starts at 0x180 + 8 * n. The first register holds four address bytes, lowest first, the
// second the last two and the valid bit: 01:00:5E:00:00:02 in slot 2 puts 0x8000'0200 into 0x194.
constexpr uint32_t PEXA_RECEIVE_ADDRESSES = 0x180;  // two registers each
constexpr uint32_t PEXA_RECEIVE_ADDRESS_COUNT = 3;
constexpr BIT_FIELD PEXA_RECEIVE_ADDRESS_VALID = Bits(31, 31);
// One bit for each 12-bit hash: 0x3CA is bit 10 of register 30, at 0x278.
constexpr uint32_t PEXA_MULTICAST_TABLE = 0x200;
constexpr uint32_t PEXA_FILTER_TABLE = 0x400;
// Both tables fill their space exactly. An index of 128 in the filter table would hit 0x600, the
// transmit control.
constexpr uint32_t PEXA_TABLE_REGISTERS = 128;  // of each

constexpr uint32_t PEXA_PAUSE_TIME = 0x640;

constexpr uint32_t PEXA_PCS_STATUS = 0x720;
constexpr BIT_FIELD PEXA_PCS_ALIGNED = Bits(12, 12);

constexpr uint32_t PEXA_MDIO_COMMAND = 0x758;
constexpr BIT_FIELD PEXA_MDIO_BUSY = Bits(30, 30);
// A register number needs all 16 low bits, so an address cycle passes it on before the read or
// write cycle.
constexpr BIT_FIELD PEXA_MDIO_CYCLE = Bits(27, 26);  // 0 address, 1 write, 2 read
constexpr BIT_FIELD PEXA_MDIO_PHY = Bits(25, 21);
constexpr BIT_FIELD PEXA_MDIO_DEVICE = Bits(20, 16);
constexpr BIT_FIELD PEXA_MDIO_REGISTER = Bits(15, 0);
constexpr uint32_t PEXA_MDIO_DATA = 0x760;
// Read data arrives in the upper half: 0x1234 is seen as 0x1234'0000 until GetBits moves it down.
constexpr BIT_FIELD PEXA_MDIO_DATA_READ = Bits(31, 16);

constexpr uint32_t PEXA_LOOPBACK_CONTROL = 0x4050;
constexpr BIT_FIELD PEXA_LOOPBACK_IN_MAC = Bits(10, 10);

// The counters, all cleared by reading.
constexpr uint32_t PEXA_FRAMES_RECEIVED = 0x2000;
constexpr uint32_t PEXA_RECEIVE_FAILURES = 0x2068;
constexpr uint32_t PEXA_FRAMES_SENT = 0x2100;
// Both fault counters lie in the last counter group below, so clearing all counters also empties
// them.
constexpr uint32_t PEXA_REMOTE_FAULTS = 0x2188;
constexpr uint32_t PEXA_LOCAL_FAULTS = 0x2190;

// `count` counters, 8 bytes apart. One of two registers has its high half 4 bytes behind the low.
struct pexa_counter_group {
    uint32_t first;
    uint32_t count;
    uint32_t registers;
};
// The counts add up to PEXA_COUNTERS, 42, and with the two-register groups counted double to
// PEXA_COUNTER_REGISTERS, 60. A changed row needs both totals changed. The addresses between
// groups belong to no counter here.
constexpr pexa_counter_group PEXA_COUNTER_GROUPS[] = {
    {0x2000, 9, 2}, {0x2048, 8, 1}, {0x2100, 9, 2}, {0x2148, 2, 1}, {0x2170, 14, 1},
};
constexpr uint32_t PEXA_COUNTER_STRIDE = 8;
constexpr uint32_t PEXA_COUNTERS = 42;
constexpr uint32_t PEXA_COUNTER_REGISTERS = 60;
