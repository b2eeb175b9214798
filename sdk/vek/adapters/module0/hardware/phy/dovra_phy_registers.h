// The registers of the PHYs, as offsets for the read_reg and write_reg slots.
#pragma once
#include <cstdint>

#include "vek/registers.h"

// ---- Every PHY (IEEE 802.3 clause 22)

constexpr uint32_t DOVRA_MII_CONTROL = 0;
// Set by the software reset, which then waits 1 microsecond and does not poll the bit.
constexpr BIT_FIELD DOVRA_MII_CONTROL_RESET = Bits(15, 15);
constexpr BIT_FIELD DOVRA_MII_CONTROL_LOOPBACK = Bits(14, 14);
// Half of the forced speed; bit 6 is the other half. With both clear and negotiation off the PHY
// is forced to 10 Mb/s, which is why zeros must not be written here by accident.
constexpr BIT_FIELD DOVRA_MII_CONTROL_SPEED_100 = Bits(13, 13);
constexpr BIT_FIELD DOVRA_MII_CONTROL_AUTONEG = Bits(12, 12);
// Changed by read, modify and write, so that the speed and negotiation settings outlive a
// power-down.
constexpr BIT_FIELD DOVRA_MII_CONTROL_POWER_DOWN = Bits(11, 11);
constexpr BIT_FIELD DOVRA_MII_CONTROL_RESTART = Bits(9, 9);
constexpr BIT_FIELD DOVRA_MII_CONTROL_FULL_DUPLEX = Bits(8, 8);
constexpr BIT_FIELD DOVRA_MII_CONTROL_SPEED_1000 = Bits(6, 6);

constexpr uint32_t DOVRA_MII_STATUS = 1;
constexpr BIT_FIELD DOVRA_MII_STATUS_NEGOTIATED = Bits(5, 5);
constexpr BIT_FIELD DOVRA_MII_STATUS_LINK = Bits(2, 2);  // a loss is latched: read twice

constexpr uint32_t DOVRA_MII_ID_HIGH = 2;
constexpr uint32_t DOVRA_MII_ID_LOW = 3;
// The lowest digit of the id: 0x004DD201 is revision 1 and 0x004DD200 revision 0.
constexpr BIT_FIELD DOVRA_MII_ID_REVISION = Bits(3, 0);

constexpr uint32_t DOVRA_MII_ADVERTISEMENT = 4;
constexpr uint32_t DOVRA_MII_PARTNER_ABILITY = 5;  // the same fields
constexpr BIT_FIELD DOVRA_MII_ABILITY_ASYMMETRIC = Bits(11, 11);
constexpr BIT_FIELD DOVRA_MII_ABILITY_PAUSE = Bits(10, 10);
// All four modes as one field. A register value of 0x01E1 has bits 8 to 5 set and gives 15.
constexpr BIT_FIELD DOVRA_MII_ABILITY_MODES = Bits(8, 5);  // 100 full, 100 half, 10 full, 10 half

constexpr uint32_t DOVRA_MII_GIGABIT_CONTROL = 9;
constexpr BIT_FIELD DOVRA_MII_GIGABIT_MANUAL_ROLE = Bits(12, 12);
// Has a meaning only while the manual role bit is set; otherwise negotiation settles the role.
constexpr BIT_FIELD DOVRA_MII_GIGABIT_MASTER = Bits(11, 11);
constexpr BIT_FIELD DOVRA_MII_GIGABIT_FULL = Bits(9, 9);
constexpr BIT_FIELD DOVRA_MII_GIGABIT_HALF = Bits(8, 8);

constexpr uint32_t DOVRA_MII_GIGABIT_STATUS = 10;
// Both receiver bits are of use only at 1000 Mb/s, so the status code reads them after it has
// checked the speed.
constexpr BIT_FIELD DOVRA_MII_GIGABIT_LOCAL_RX_OK = Bits(13, 13);
constexpr BIT_FIELD DOVRA_MII_GIGABIT_REMOTE_RX_OK = Bits(12, 12);

// The registers up to this one are the same on every page of an ovq, qnl or pym PHY.
constexpr uint32_t DOVRA_MII_LAST_UNPAGED = 15;

// An offset of these PHYs.
constexpr BIT_FIELD DOVRA_PHY_OFFSET_REGISTER_HIGH = Bits(31, 21);  // bit 5 and up; qnl and pym
// For registers below 32 the offset is simply page * 32 + register.
constexpr BIT_FIELD DOVRA_PHY_OFFSET_PAGE = Bits(20, 5);
constexpr BIT_FIELD DOVRA_PHY_OFFSET_REGISTER = Bits(4, 0);

// Splits a register number above 31 around the page. Page 800 with register 0x85 gives 5 in the
// low bits, 0x6400 for the page and 4 << 21 = 0x80'0000 for the rest, together 0x80'6405.
constexpr uint32_t dovra_phy_offset(uint32_t page, uint32_t reg) {
    const uint32_t low =
        PutBits(PutBits(0u, DOVRA_PHY_OFFSET_REGISTER, reg), DOVRA_PHY_OFFSET_PAGE, page);
    return PutBits(low, DOVRA_PHY_OFFSET_REGISTER_HIGH, reg >> 5);
}

// ---- M88, qnl and nz52t

constexpr BIT_FIELD DOVRA_NZ52T_OFFSET_PAGE = Bits(31, 16);
// Unlike the offsets above, the page starts at bit 16: 0x7'0015 is page 7, register 21.
constexpr BIT_FIELD DOVRA_NZ52T_OFFSET_REGISTER = Bits(15, 0);

constexpr uint32_t DOVRA_M88_CONTROL = 16;
constexpr BIT_FIELD DOVRA_M88_CONTROL_DOWNSHIFT_COUNT = Bits(14, 12);  // second generation
// Shares bit 11 with the carrier setting below, so the kind of PHY must be known before the bit is
// changed.
constexpr BIT_FIELD DOVRA_M88_CONTROL_DOWNSHIFT = Bits(11, 11);        // second generation and qnl
constexpr BIT_FIELD DOVRA_M88_CONTROL_CARRIER_ON_TX = Bits(11, 11);    // the others
constexpr BIT_FIELD DOVRA_M88_CONTROL_CROSSOVER = Bits(6, 5);
constexpr BIT_FIELD DOVRA_M88_CONTROL_POLARITY_OFF = Bits(1, 1);
// The four values of DOVRA_M88_CONTROL_CROSSOVER.
constexpr uint32_t DOVRA_M88_STRAIGHT = 0;
constexpr uint32_t DOVRA_M88_CROSSED = 1;
constexpr uint32_t DOVRA_M88_AUTOMATIC_AT_1000 = 2;
constexpr uint32_t DOVRA_M88_AUTOMATIC = 3;

constexpr uint32_t DOVRA_M88_STATUS = 17;
constexpr BIT_FIELD DOVRA_M88_STATUS_SPEED = Bits(15, 14);
// An index into a table of ranges, not a length. Of its eight values, 6 and 7 have no range and
// are rejected.
constexpr BIT_FIELD DOVRA_M88_STATUS_LENGTH = Bits(9, 7);
constexpr BIT_FIELD DOVRA_M88_STATUS_CROSSED = Bits(6, 6);
constexpr BIT_FIELD DOVRA_M88_STATUS_DOWNSHIFTED = Bits(5, 5);
constexpr BIT_FIELD DOVRA_M88_STATUS_REVERSED = Bits(1, 1);
// Compare it with the M88 field only: an ovq reports the same speed as 3, and a K367 as 2 but in
// bits 9 and 8.
constexpr uint32_t DOVRA_M88_SPEED_1000 = 2;

constexpr uint32_t DOVRA_M88_EXTENDED = 20;
// Overlaps the field below but starts one bit lower, so the same number lands in different bits.
constexpr BIT_FIELD DOVRA_M88_EXTENDED_DOWNSHIFT = Bits(11, 8);
constexpr BIT_FIELD DOVRA_M88_EXTENDED_DOWNSHIFT_CC0 = Bits(11, 9);  // revision 2 of that PHY
constexpr BIT_FIELD DOVRA_M88_EXTENDED_TX_CLOCK = Bits(6, 4);
constexpr uint32_t DOVRA_M88_TX_CLOCK_25_MHZ = 7;

// The M88 accessor does not write this register itself. Code that changes it must put the old page
// back, or later accesses reach the wrong registers.
constexpr uint32_t DOVRA_M88_PAGE = 22;
constexpr uint32_t DOVRA_M88_LED_CONTROL = 24;
constexpr uint32_t DOVRA_M88_TEST_ADDRESS = 29;
constexpr uint32_t DOVRA_M88_TEST_DATA = 30;

constexpr uint16_t DOVRA_M88_DSP_PAGE = 5;
// Valid on the DSP page alone; on another page the same number is a different register.
constexpr uint32_t DOVRA_M88_DSP_DISTANCE = 26;  // with DOVRA_M88_STATUS_LENGTH

constexpr uint16_t DOVRA_M88_CABLE_PAGE = 7;
// The PHY at address 1 has its length in register 17, for example.
constexpr uint32_t DOVRA_M88_CABLE_LENGTH = 16;  // plus the PHY's address
constexpr uint32_t DOVRA_M88_CABLE_UNIT = 21;
constexpr BIT_FIELD DOVRA_M88_CABLE_UNIT_METRES = Bits(10, 10);  // else centimetres

// ---- ovq

constexpr uint32_t DOVRA_OVQ_CONFIG = 16;
// Must be off while low-power link-up is on.
constexpr BIT_FIELD DOVRA_OVQ_CONFIG_SMART_SPEED = Bits(7, 7);

constexpr uint32_t DOVRA_OVQ_STATUS = 17;
constexpr BIT_FIELD DOVRA_OVQ_STATUS_SPEED = Bits(15, 14);
constexpr BIT_FIELD DOVRA_OVQ_STATUS_CROSSED = Bits(11, 11);
// At 1000 Mb/s the polarity is taken from DOVRA_OVQ_PAIRS instead, so the speed has to be read
// first.
constexpr BIT_FIELD DOVRA_OVQ_STATUS_REVERSED = Bits(1, 1);  // below 1000 Mb/s
constexpr uint32_t DOVRA_OVQ_SPEED_1000 = 3;

constexpr uint32_t DOVRA_OVQ_CONTROL = 18;
constexpr BIT_FIELD DOVRA_OVQ_CONTROL_CROSSED = Bits(13, 13);
constexpr BIT_FIELD DOVRA_OVQ_CONTROL_AUTO_CROSSOVER = Bits(12, 12);

constexpr uint32_t DOVRA_OVQ_HEALTH = 19;
constexpr BIT_FIELD DOVRA_OVQ_HEALTH_DOWNSHIFTED = Bits(15, 15);

constexpr uint32_t DOVRA_OVQ_POWER = 25;
constexpr BIT_FIELD DOVRA_OVQ_POWER_D3_LPLU = Bits(2, 2);

// An ovq gets the full offset here, such as 0x11B1, while qnl and pym get the page times 32, such
// as 0x6400 for page 800.
constexpr uint32_t DOVRA_OVQ_PAGE = 31;  // takes an offset; also of qnl and pym at address 1

constexpr uint32_t DOVRA_OVQ_PAIRS = 0x00B4;
// Four bits read as one flag: a single set bit is enough to report reversed polarity.
constexpr BIT_FIELD DOVRA_OVQ_PAIRS_REVERSED = Bits(6, 3);  // at 1000 Mb/s

constexpr uint32_t DOVRA_OVQ_CHANNELS[] = {0x11B1, 0x12B1, 0x14B1, 0x18B1};
// Seven bits reach up to 127, but the length table ends at 112, so larger gains must be rejected
// before the lookup.
constexpr BIT_FIELD DOVRA_OVQ_CHANNEL_GAIN = Bits(15, 9);

// ---- yal

constexpr uint32_t DOVRA_YAL_STATUS = 16;
constexpr BIT_FIELD DOVRA_YAL_STATUS_REVERSED = Bits(8, 8);

constexpr uint32_t DOVRA_YAL_CONTROL = 17;
// Used while polarity correction is off; with correction on, the bit in DOVRA_YAL_STATUS counts.
constexpr BIT_FIELD DOVRA_YAL_CONTROL_REVERSED = Bits(5, 5);
constexpr BIT_FIELD DOVRA_YAL_CONTROL_POLARITY_OFF = Bits(4, 4);

constexpr uint32_t DOVRA_YAL_CROSSOVER = 28;
constexpr BIT_FIELD DOVRA_YAL_CROSSOVER_AUTOMATIC = Bits(7, 7);
constexpr BIT_FIELD DOVRA_YAL_CROSSOVER_FORCED = Bits(6, 6);
constexpr BIT_FIELD DOVRA_YAL_CROSSOVER_CROSSED = Bits(5, 5);

// ---- K367, K369, K467 and K330

constexpr uint32_t DOVRA_K367_CONTROL = 18;
constexpr BIT_FIELD DOVRA_K367_CONTROL_AUTO_CROSSOVER = Bits(10, 10);
constexpr BIT_FIELD DOVRA_K367_CONTROL_CROSSED = Bits(9, 9);

constexpr uint32_t DOVRA_K367_CONFIG = 22;
constexpr BIT_FIELD DOVRA_K367_CONFIG_CARRIER_ON_TX = Bits(15, 15);
constexpr BIT_FIELD DOVRA_K367_CONFIG_DOWNSHIFT = Bits(11, 10);

constexpr uint32_t DOVRA_K367_STATUS = 26;
constexpr BIT_FIELD DOVRA_K367_STATUS_CROSSED = Bits(11, 11);
constexpr BIT_FIELD DOVRA_K367_STATUS_REVERSED = Bits(10, 10);
constexpr BIT_FIELD DOVRA_K367_STATUS_SPEED = Bits(9, 8);
constexpr uint32_t DOVRA_K367_SPEED_1000 = 2;

constexpr uint32_t DOVRA_K367_DIAGNOSTICS = 31;
// A raw value of 0x0190 gives 0x64, which is 100 metres.
constexpr BIT_FIELD DOVRA_K367_DIAGNOSTICS_LENGTH = Bits(9, 2);  // metres; 255 invalid

// ---- K368; its registers 16, 17 and 20 are otherwise an M88's

constexpr BIT_FIELD DOVRA_K368_STATUS_RESOLVED = Bits(11, 11);
// Checked together with the resolved bit before the speed in the same register is used.
constexpr BIT_FIELD DOVRA_K368_STATUS_LINK = Bits(10, 10);
constexpr BIT_FIELD DOVRA_K368_EXTENDED_DOWNSHIFT = Bits(5, 5);
constexpr BIT_FIELD DOVRA_K368_EXTENDED_DOWNSHIFT_COUNT = Bits(4, 2);

// Comes to 0x6110. Page 776 lies above the first port page, so the register is reached at address
// 1.
constexpr uint32_t DOVRA_K368_DATA_PATH = dovra_phy_offset(776, 16);
// Differs from the running value in bit 2 alone. Each flush must end with the running value.
constexpr uint16_t DOVRA_K368_DATA_PATH_FLUSHING = 0x0404;
constexpr uint16_t DOVRA_K368_DATA_PATH_RUNNING = 0x0400;

// ---- The pages and windows of qnl and pym

constexpr uint32_t DOVRA_PYM_FIRST_PORT_PAGE = 768;  // from here on at address 1

constexpr uint32_t DOVRA_PYM_PORT_CONTROL_PAGE = 769;
constexpr uint32_t DOVRA_PYM_PORT_CONTROL = 17;
constexpr BIT_FIELD DOVRA_PYM_PORT_CONTROL_WAKE_SOURCES =
    Bits(5, 4);  // off while the window is open
// Opening sets this bit and clears the wake sources, so 0x0131 becomes 0x0105. The old value must
// be kept, because closing writes it back as a whole.
constexpr BIT_FIELD DOVRA_PYM_PORT_CONTROL_WINDOW = Bits(2, 2);

constexpr uint32_t DOVRA_PYM_WAKEUP_PAGE = 800;
// Takes the register number within page 800, which may exceed 31; the value then passes through
// the data register below.
constexpr uint32_t DOVRA_PYM_WAKEUP_ADDRESS = 17;
constexpr uint32_t DOVRA_PYM_WAKEUP_DATA = 18;

// The data port follows the address port.
constexpr uint32_t DOVRA_PYM_DEBUG_ADDRESS = 16;
// The data port is thus register 30 on a K368 and 17 on the others.
constexpr uint32_t DOVRA_K368_DEBUG_ADDRESS = 29;
// One bit wider than the register part of an offset, so an odd page adds 32: offset 767 * 32 + 1
// selects 0x21.
constexpr BIT_FIELD DOVRA_PYM_DEBUG_REGISTER = Bits(5, 0);
