/*
 * Resets, sets up and stops the controller, and handles its addresses, flow control, link and
 * optics. pexa_init_hw is the main path: reset, load the EEPROM copy, find the optics, then set
 * addresses, tables, counters, flow control and link, each step using what earlier ones stored in
 * the hardware structure. That structure also holds adapter_stopped, which init clears and
 * pexa_adapter_stop sets, and which keeps the counters from being cleared while it is set.
 * pexa_update changes one field of a register and gives up if the register cannot be read. The
 * optics are reached over MDIO, with an address cycle before each read or write.
 */
#include "module2/hardware/pexa_hw.h"

#include "module2/hardware/pexa_eeprom.h"
#include "module2/hardware/pexa_registers.h"
#include "registers/confirmed_read.h"
#include "vek/link.h"
#include "vek/pci_ids.h"

namespace {

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_HARDWARE_CODE;

constexpr uint32_t kGlobalResetMs = 1;
constexpr uint32_t kEepromResetMs = 10;
constexpr uint32_t kUnitsOffMs = 10;
constexpr uint32_t kMdioPolls = 10;
constexpr uint32_t kMdioPollUs = 10;
constexpr uint32_t kRelinkPollUs = 13;
constexpr uint32_t kLinkResets = 8;
constexpr uint32_t kPollsAfterFirstReset = 8;
constexpr uint32_t kPollsAfterLaterResets = 256;
constexpr uint32_t kMostNewFaults = 250;

constexpr uint32_t MDIO_ADDRESS = 0;
constexpr uint32_t MDIO_WRITE = 1;
constexpr uint32_t MDIO_READ = 2;

constexpr uint32_t OPTICS_ADDRESS = 0;
constexpr uint32_t OPTICS_DEVICE = 1;
constexpr uint32_t OPTICS_CONTROL = 0;
constexpr uint16_t OPTICS_RESET = 0x8000;
constexpr uint32_t OPTICS_VENDOR_NAME = 0x803A;
// One letter to a register, from 0x803A to 0x803E.
constexpr uint16_t kOwnVendorName[] = {'T', 'A', 'V', 'R', 'O'};

constexpr BIT_FIELD HASH_REGISTER = Bits(11, 5);
constexpr BIT_FIELD HASH_BIT = Bits(4, 0);
// Of an address's last two bytes, by the multicast filter type.
constexpr BIT_FIELD kHashBits[] = {Bits(15, 4), Bits(14, 3), Bits(13, 2), Bits(11, 0)};

// A register that could not be read is not written: its other bits would get lost.
bool read_to_change(pexa_hw* hw, uint32_t reg, uint32_t* value) {
    // A PCI device that no longer answers reads as all ones, so that value counts as unread even
    // if the read itself succeeds.
    return _VekReadConfirmedMacRegister32(hw->adapter, reg, value) == VEK_SUCCESS &&
           *value != UINT32_MAX;
}

// Slot 0 is left out, for it holds the adapter's own address. Each slot has two registers, and
// zeroing the second also takes away its valid bit.
void clear_other_receive_addresses(pexa_hw* hw) {
    for (uint32_t slot = 1; slot < PEXA_RECEIVE_ADDRESS_COUNT; ++slot) {
        pexa_write(hw, PEXA_RECEIVE_ADDRESSES + 8 * slot, 0);
        pexa_write(hw, PEXA_RECEIVE_ADDRESSES + 8 * slot + 4, 0);
    }
}

void clear_table(pexa_hw* hw, uint32_t table) {
    for (uint32_t i = 0; i < PEXA_TABLE_REGISTERS; ++i) pexa_write(hw, table + 4 * i, 0);
}

// Writing the command with the busy bit set starts the cycle, and the controller clears the bit
// when it is done. The wait ends after 10 polls of 10 us at the latest, and the caller is not told
// which it was.
void run_mdio_cycle(pexa_hw* hw, uint32_t cycle, uint32_t reg, uint32_t phy, uint32_t device) {
    uint32_t command = PutBits(0u, PEXA_MDIO_REGISTER, reg);
    command = PutBits(PutBits(command, PEXA_MDIO_DEVICE, device), PEXA_MDIO_PHY, phy);
    command = PutBits(PutBits(command, PEXA_MDIO_CYCLE, cycle), PEXA_MDIO_BUSY, 1);
    pexa_write(hw, PEXA_MDIO_COMMAND, command);
    (void)VekPoll(POLL_ORDER::PAUSE_THEN_READ, kMdioPolls, kMdioPollUs,
                  [&] { return GetBits(pexa_read(hw, PEXA_MDIO_COMMAND), PEXA_MDIO_BUSY) == 0; });
}

// Goes by hw->device_id, which must be set first. Only the F3 device needs a look at the optics
// themselves, since it comes with either of two kinds.
pexa_phy_type optics_of_device(pexa_hw* hw) {
    if (hw->device_id == VEK_DEVICE_V120_F1) return pexa_phy_PKR4400;
    if (hw->device_id == VEK_DEVICE_V120_F4) return pexa_phy_W814;
    if (hw->device_id != VEK_DEVICE_V120_F3) return pexa_phy_unknown;
    return pexa_identify_xpak_vendor(hw) == 0 ? pexa_phy_PKR2200 : pexa_phy_W705;
}

}  // namespace

// Keeps the other bits of the register. False means that the register could not be read, and then
// nothing was written, or that the write failed.
bool pexa_update(pexa_hw* hw, uint32_t reg, BIT_FIELD field, uint32_t bits) {
    uint32_t value = 0;
    return read_to_change(hw, reg, &value) &&
           VekWriteMacRegister32(hw->adapter, reg, PutBits(value, field, bits)) == VEK_SUCCESS;
}

// Returns the control register as it reads 1 ms after the reset, from which pexa_adapter_stop
// takes the reset bit.
uint32_t pexa_global_reset(pexa_hw* hw) {
    VekTraceEntry();
    pexa_write(hw, PEXA_CONTROL, PEXA_GLOBAL_RESET);
    VekDelayMilliseconds(kGlobalResetMs);
    const uint32_t control = pexa_read(hw, PEXA_CONTROL);
    // The type found by an earlier pexa_identify_phy. During pexa_init_hw this reset comes before
    // the optics are identified anew.
    if (hw->phy_type == pexa_phy_PKR4400) {
        pexa_mdio_write(hw, OPTICS_CONTROL, OPTICS_ADDRESS, OPTICS_DEVICE, OPTICS_RESET);
        pexa_mdio_read(hw, OPTICS_CONTROL, OPTICS_ADDRESS, OPTICS_DEVICE);
    }
    return control;
}

bool pexa_init_hw(pexa_hw* hw) {
    VekTraceEntry();
    VekDebugPrint(kTrace, "%s: Issuing a global reset to MAC\n", __func__);
    pexa_global_reset(hw);
    VekDebugPrint(kTrace, "%s: Issuing an EE reset to MAC\n", __func__);
    pexa_write(hw, PEXA_SECOND_CONTROL, PEXA_EEPROM_RESET);
    VekDelayMilliseconds(kEepromResetMs);
    // The steps below take the device id and perhaps the address from this copy, so without it
    // nothing further is set up.
    if (!pexa_get_eeprom_data(hw)) return false;

    // Before pexa_identify_phy, which chooses by this id.
    hw->device_id = pexa_get_ee_device_id(hw);
    hw->phy_type = pexa_identify_phy(hw);
    pexa_init_rx_addrs(hw);
    // Checked only now, because pexa_init_rx_addrs fills in the address from the EEPROM if there
    // was no valid one.
    if (!mac_addr_valid(hw->mac_addr)) {
        VekDebugPrint(kTrace, "%s: MAC address invalid after pexa_init_rx_addrs\n", __func__);
        return false;
    }

    // Must come before pexa_clear_hw_cntrs, which does nothing while the adapter counts as
    // stopped.
    hw->adapter_stopped = false;
    pexa_read_bus_status(hw);
    VekDebugPrint(kTrace, "%s: Zeroing the MTA\n", __func__);
    clear_table(hw, PEXA_MULTICAST_TABLE);
    pexa_clear_filter_table(hw);
    pexa_clear_hw_cntrs(hw);
    // Only this decides the result from here on. A missing link is no failure and shows in
    // hw->link_up.
    const bool result = pexa_setup_fc(hw);
    pexa_check_for_link(hw);
    return result;
}

// True when the reset bit still reads as set after the reset. False otherwise, and also when the
// adapter was stopped already, in which case no register is touched.
bool pexa_adapter_stop(pexa_hw* hw) {
    VekTraceEntry();
    if (hw->adapter_stopped) {
        VekDebugPrint(kTrace, "%s: Exiting because the adapter is already stopped!!!\n", __func__);
        return false;
    }
    hw->adapter_stopped = true;
    VekDebugPrint(kTrace, "%s: Masking off all interrupts\n", __func__);
    pexa_write(hw, PEXA_INTERRUPT_MASK, PEXA_ALL_INTERRUPTS);
    pexa_update(hw, PEXA_RECEIVE_CONTROL, PEXA_UNIT_ON, 0);
    pexa_update(hw, PEXA_TRANSMIT_CONTROL, PEXA_UNIT_ON, 0);
    // Time for frames under way to finish between switching the units off and the reset.
    VekDelayMilliseconds(kUnitsOffMs);
    VekDebugPrint(kTrace, "%s: Issuing a global reset to MAC\n", __func__);
    const uint32_t control = pexa_global_reset(hw);
    // Once more, because the first masking came before the reset. The read that follows is only
    // for its effect, which is to clear pending causes.
    pexa_write(hw, PEXA_INTERRUPT_MASK, PEXA_ALL_INTERRUPTS);
    pexa_read(hw, PEXA_INTERRUPT_CAUSE);
    return GetBits(control, PEXA_CONTROL_RESETTING) != 0;
}

// Turns status bits into numbers that start at 1. Plain PCI gives type 1 and speed 1 or 2. PCI-X
// gives type 2 and a speed from 2 up, so a speed field of 1 becomes 3.
void pexa_read_bus_status(pexa_hw* hw) {
    VekTraceEntry();
    const uint32_t status = pexa_read(hw, PEXA_STATUS);
    const uint32_t pcix = GetBits(status, PEXA_STATUS_PCIX);
    hw->bus_type = 1 + pcix;
    hw->bus_speed = pcix ? 2 + GetBits(status, PEXA_STATUS_PCIX_SPEED)
                         : 1 + GetBits(status, PEXA_STATUS_FAST_PCI);
    hw->bus_width = 1 + GetBits(status, PEXA_STATUS_WIDE_BUS);
}

void pexa_clear_hw_cntrs(pexa_hw* hw) {
    VekTraceEntry();
    if (hw->adapter_stopped) {
        VekDebugPrint(kTrace, "%s: Exiting because the adapter is stopped!!!\n", __func__);
        return;
    }
    // Reading a counter clears it, so the values are dropped. Counters lie PEXA_COUNTER_STRIDE
    // apart, and one with two registers needs both halves read.
    for (const pexa_counter_group& group : PEXA_COUNTER_GROUPS) {
        for (uint32_t i = 0; i < group.count; ++i) {
            for (uint32_t half = 0; half < group.registers; ++half) {
                pexa_read(hw, group.first + PEXA_COUNTER_STRIDE * i + 4 * half);
            }
        }
    }
}

bool pexa_led_on(pexa_hw* hw) {
    VekTraceEntry();
    // The bit switches the LED off, so 0 lights it.
    return pexa_update(hw, PEXA_CONTROL, PEXA_CONTROL_LED_OFF, 0);
}

bool pexa_led_off(pexa_hw* hw) {
    VekTraceEntry();
    return pexa_update(hw, PEXA_CONTROL, PEXA_CONTROL_LED_OFF, 1);
}

// ---- Addresses

bool mac_addr_valid(const uint8_t* address) {
    VekTraceEntry();
    if ((address[0] & 1) != 0) {
        VekDebugPrint(kTrace, "%s: MAC address is multicast\n", __func__);
        return false;
    }
    for (uint32_t i = 0; i < PEXA_ADDRESS_BYTES; ++i) {
        if (address[i] != 0) return true;
    }
    VekDebugPrint(kTrace, "%s: MAC address is all zeros\n", __func__);
    return false;
}

// A valid address already in hw->mac_addr wins over the one in the EEPROM and is written to slot
// 0. Otherwise the EEPROM's address is copied into hw->mac_addr, which stays as it is if the copy
// cannot be loaded.
void pexa_init_rx_addrs(pexa_hw* hw) {
    VekTraceEntry();
    uint8_t* a = hw->mac_addr;
    if (mac_addr_valid(a)) {
        VekDebugPrint(kTrace, "%s: Overriding MAC Address in RAR[0]\n", __func__);
        VekDebugPrint(kTrace, "%s:  New MAC Addr =%.2X %.2X %.2X ", __func__, a[0], a[1], a[2]);
        VekDebugPrint(kTrace, "%s: %.2X %.2X %.2X\n", __func__, a[3], a[4], a[5]);
        pexa_rar_set(hw, a, 0);
    } else {
        // The controller has loaded slot 0 from the EEPROM by itself.
        pexa_get_ee_mac_addr(hw, a);
        VekDebugPrint(kTrace, "%s:  Keeping Permanent MAC Addr =%.2X %.2X %.2X ", __func__, a[0],
                      a[1], a[2]);
        VekDebugPrint(kTrace, "%s: %.2X %.2X %.2X\n", __func__, a[3], a[4], a[5]);
    }
    clear_other_receive_addresses(hw);
}

// The first byte goes lowest: 00 11 22 33 44 55 gives 0x33221100 in the low register and 0x5544 in
// the high one.
void pexa_rar_set(pexa_hw* hw, const uint8_t* address, uint32_t slot) {
    VekTraceEntry();
    const uint32_t low = address[0] | address[1] << 8 | address[2] << 16 | address[3] << 24;
    const uint32_t high = address[4] | address[5] << 8;
    pexa_write(hw, PEXA_RECEIVE_ADDRESSES + 8 * slot, low);
    // The high register goes last, because it carries the valid bit and the low half should be in
    // place by then.
    pexa_write(hw, PEXA_RECEIVE_ADDRESSES + 8 * slot + 4,
               PutBits(high, PEXA_RECEIVE_ADDRESS_VALID, 1));
}

// Replaces the whole list, so slots and table are cleared first. `gap` is the number of bytes
// between two addresses: with a gap of 2, address 3 starts at byte 24. A count of 0 just clears.
void pexa_mc_addr_list_update(pexa_hw* hw, const uint8_t* list, uint32_t count, uint32_t gap) {
    VekTraceEntry();
    hw->mc_addr_count = count;
    clear_other_receive_addresses(hw);
    VekDebugPrint(kTrace, "%s:  Clearing MTA\n", __func__);
    clear_table(hw, PEXA_MULTICAST_TABLE);
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* a = list + (uint64_t{PEXA_ADDRESS_BYTES} + gap) * i;
        VekDebugPrint(kTrace, "%s:  Adding the multicast addresses:\n", __func__);
        VekDebugPrint(kTrace, "%s:  MC Addr #%d =%.2X %.2X %.2X %.2X %.2X %.2X\n", __func__, i,
                      a[0], a[1], a[2], a[3], a[4], a[5]);
        // Slot 0 is taken, so the first PEXA_RECEIVE_ADDRESS_COUNT - 1 addresses get a slot and
        // are matched exactly. The rest share hash bits, which can also let other addresses
        // through.
        if (i + 1 < PEXA_RECEIVE_ADDRESS_COUNT) {
            pexa_rar_set(hw, a, i + 1);
            VekDebugPrint(kTrace, "%s: Added a multicast address to RAR[%d]\n", __func__, i + 1);
        } else {
            const uint32_t hash = pexa_hash_mc_addr(hw, a);
            VekDebugPrint(kTrace, "%s:  Hash value = 0x%03X\n", __func__, hash);
            pexa_set_hash_bit(hw, hash);
        }
    }
    VekDebugPrint(kTrace, "%s: MC Update Complete\n", __func__);
}

// Takes 12 bits from the last two bytes, with the sixth byte on top. If these make 0x1234, filter
// type 0 gives 0x123 and type 3 gives 0x234. An unknown type gives 0, which the caller uses like
// any other hash.
uint32_t pexa_hash_mc_addr(pexa_hw* hw, const uint8_t* address) {
    VekTraceEntry();
    if (hw->mc_filter_type >= sizeof kHashBits / sizeof kHashBits[0]) {
        VekDebugPrint(kTrace, "%s: MC filter type param set incorrectly\n", __func__);
        return 0;
    }
    return GetBits(address[4] | address[5] << 8, kHashBits[hw->mc_filter_type]);
}

void pexa_set_hash_bit(pexa_hw* hw, uint32_t hash) {
    VekTraceEntry();
    const uint32_t reg = PEXA_MULTICAST_TABLE + 4 * GetBits(hash, HASH_REGISTER);
    // The old bits are kept, since other addresses may share the register. Hash 0x123 is 9 * 32 +
    // 3, so it sets bit 3 of register 9, at offset 0x24 in the table.
    pexa_write(hw, reg, pexa_read(hw, reg) | 1u << GetBits(hash, HASH_BIT));
}

void pexa_write_filter_table(pexa_hw* hw, uint32_t index, uint32_t value) {
    VekTraceEntry();
    pexa_write(hw, PEXA_FILTER_TABLE + 4 * index, value);
}

void pexa_clear_filter_table(pexa_hw* hw) {
    VekTraceEntry();
    clear_table(hw, PEXA_FILTER_TABLE);
}

// ---- Link and optics

bool pexa_setup_fc(pexa_hw* hw) {
    VekTraceEntry();
    const bool known = hw->fc_type <= VEK_FLOW_CONTROL_BOTH;
    const bool sends_pause = (hw->fc_type & VEK_FLOW_CONTROL_TRANSMIT) != 0;
    uint32_t control = 0;
    bool done = read_to_change(hw, PEXA_CONTROL, &control);
    // The type goes into the field as it is, so its bits must match the register's. An unknown
    // type turns both directions off here.
    control = PutBits(control, PEXA_CONTROL_PAUSE, known ? hw->fc_type : 0);
    if (hw->fc_type == VEK_FLOW_CONTROL_NONE) control = PutBits(control, PEXA_CONTROL_NO_PAUSE, 1);
    if (!known) VekDebugPrint(kTrace, "%s: Flow control param set incorrectly\n", __func__);
    done = done && VekWriteMacRegister32(hw->adapter, PEXA_CONTROL, control) == VEK_SUCCESS;
    if (known && sends_pause && hw->fc_pause_time != 0) {
        pexa_write(hw, PEXA_PAUSE_TIME, hw->fc_pause_time);
    }

    uint32_t low_water = hw->fc_low_water;
    if (hw->fc_send_xon) low_water = PutBits(low_water, PEXA_LOW_WATER_SENDS_XON, 1);
    // Without sending pause frames both marks are 0. The XON flag shares a register with the low
    // mark, so it disappears along with it.
    pexa_write(hw, PEXA_LOW_WATER, sends_pause ? low_water : 0);
    pexa_write(hw, PEXA_HIGH_WATER, sends_pause ? hw->fc_high_water : 0);
    return done;
}

void pexa_check_for_link(pexa_hw* hw) {
    VekTraceEntry();
    const bool aligned = GetBits(pexa_read(hw, PEXA_PCS_STATUS), PEXA_PCS_ALIGNED) != 0;
    const bool link = GetBits(pexa_read(hw, PEXA_STATUS), PEXA_STATUS_LINK) != 0;
    if (link && !aligned) {
        VekDebugPrint(kTrace, "%s: XPCSS Not Aligned while Status:LU is set.\n", __func__);
    }
    // The link counts only with both bits, link and alignment. If either is missing the link is
    // reset at once, which can hold up the caller for over 20 ms.
    hw->link_up = (link && aligned) || pexa_relink(hw);
}

// Resets the link up to eight times and returns as soon as it is up and aligned.
bool pexa_relink(pexa_hw* hw) {
    VekTraceEntry();
    const auto has_link = [&] {
        return GetBits(pexa_read(hw, PEXA_STATUS), PEXA_STATUS_LINK) != 0 &&
               GetBits(pexa_read(hw, PEXA_PCS_STATUS), PEXA_PCS_ALIGNED) != 0;
    };
    for (uint32_t reset = 0; reset < kLinkResets; ++reset) {
        pexa_update(hw, PEXA_CONTROL, PEXA_CONTROL_LINK_RESET, 1);
        // The first wait is short, 8 * 13 = 104 us, and the seven later ones last up to 256 * 13 =
        // 3328 us each, so a dead link takes about 23.4 ms.
        const uint32_t polls = reset == 0 ? kPollsAfterFirstReset : kPollsAfterLaterResets;
        if (VekPoll(POLL_ORDER::PAUSE_THEN_READ, polls, kRelinkPollUs, has_link)) return true;
    }
    return false;
}

bool pexa_check_for_bad_link(pexa_hw* hw) {
    VekTraceEntry();
    if (hw->phy_type != pexa_phy_PKR4400) return false;
    const uint32_t lfc = pexa_read(hw, PEXA_LOCAL_FAULTS);
    const uint32_t rfc = pexa_read(hw, PEXA_REMOTE_FAULTS);
    // In 64 bits, so that the sum cannot wrap for a high old count. With last_lfc at 100, a count
    // of 350 is still good and 351 is bad.
    const bool bad = lfc > uint64_t{hw->last_lfc} + kMostNewFaults ||
                     rfc > uint64_t{hw->last_rfc} + kMostNewFaults;
    if (bad) VekDebugPrint(kTrace, "%s: BAD LINK! too many LFC/RFC since last check\n", __func__);
    // Stored after a bad result too, so each check looks only at the faults since the one before.
    hw->last_lfc = lfc;
    hw->last_rfc = rfc;
    return bad;
}

// False for pexa_lbm_invalid and unknown modes, with no register touched, and also when a register
// update fails.
bool pexa_set_loopback_mode(pexa_hw* hw, uint32_t mode) {
    VekTraceEntry();
    if (mode == pexa_lbm_none) {
        VekDebugPrint(kTrace, "%s: Removing loopback mode.\n", __func__);
        return pexa_update(hw, PEXA_CONTROL, PEXA_CONTROL_LOOPBACK, 0);
    }
    if (mode == pexa_lbm_mac) {
        VekDebugPrint(kTrace, "%s: Setting mac loopback mode.\n", __func__);
        return pexa_set_mac_loopback(hw);
    }
    if (mode == pexa_lbm_invalid) {
        VekDebugPrint(kTrace,
                      "%s: Loopback mode \"pexa_lbm_invalid\" specified - not setting loopback.\n",
                      __func__);
    } else {
        VekDebugPrint(kTrace, "%s: Invalid loopback mode 0x%x specified.\n", __func__, mode);
    }
    return false;
}

bool pexa_set_mac_loopback(pexa_hw* hw) {
    VekTraceEntry();
    const bool prepared = pexa_update(hw, PEXA_LOOPBACK_CONTROL, PEXA_LOOPBACK_IN_MAC, 1);
    // The update stands before `prepared`, so it is tried even if the first one failed. Success
    // needs both.
    return pexa_update(hw, PEXA_CONTROL, PEXA_CONTROL_LOOPBACK, 1) && prepared;
}

// The address cycle tells the device which register is meant, and the read cycle then fetches it
// into the data register.
uint16_t pexa_mdio_read(pexa_hw* hw, uint32_t reg, uint32_t phy, uint32_t device) {
    VekTraceEntry();
    run_mdio_cycle(hw, MDIO_ADDRESS, reg, phy, device);
    run_mdio_cycle(hw, MDIO_READ, reg, phy, device);
    return static_cast<uint16_t>(GetBits(pexa_read(hw, PEXA_MDIO_DATA), PEXA_MDIO_DATA_READ));
}

void pexa_mdio_write(pexa_hw* hw, uint32_t reg, uint32_t phy, uint32_t device, uint16_t value) {
    VekTraceEntry();
    // The value must be in the data register before the write cycle starts, as that cycle sends
    // it.
    pexa_write(hw, PEXA_MDIO_DATA, value);
    run_mdio_cycle(hw, MDIO_ADDRESS, reg, phy, device);
    run_mdio_cycle(hw, MDIO_WRITE, reg, phy, device);
}

pexa_phy_type pexa_identify_phy(pexa_hw* hw) {
    VekTraceEntry();
    // Indexed by pexa_phy_type, so the order must follow that enumeration. The null entry belongs
    // to the unknown type, which is never printed from here.
    constexpr const char* kNames[] = {nullptr, "W705", "W814", "PKR2200", "PKR4400"};
    const pexa_phy_type type = optics_of_device(hw);
    if (type == pexa_phy_unknown) {
        VekDebugPrint(kTrace, "%s: Unknown physical layer module\n", __func__);
    } else {
        VekDebugPrint(kTrace, "%s: Identified %s optics\n", __func__, kNames[type]);
    }
    return type;
}

// Gives 0 when all five letters match and 1 otherwise. A mismatch does not end the loop, so five
// registers are read either way.
uint32_t pexa_identify_xpak_vendor(pexa_hw* hw) {
    VekTraceEntry();
    uint32_t vendor = 0;
    uint32_t reg = OPTICS_VENDOR_NAME;
    for (const uint16_t letter : kOwnVendorName) {
        if (pexa_mdio_read(hw, reg++, OPTICS_ADDRESS, OPTICS_DEVICE) != letter) vendor = 1;
    }
    return vendor;
}
