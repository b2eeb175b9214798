// The K300, K305 and K306: PCI and PCI-X, a Microwire EEPROM, and an M88 PHY that the fiber and
// SerDes ports have too.
#include <algorithm>

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_led.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_registers.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

constexpr uint32_t CTRL_ALIAS = 0x0004;  // of the later revisions
constexpr uint32_t EECD_LARGE_EEPROM = 0x0200;
constexpr uint32_t CTRL_EXT_RELAXED_ORDERING_OFF = 0x2'0000;
constexpr uint32_t MANC_HARDWARE_ARP = 0x2000;

constexpr uint16_t NVM_SERDES = 6;
constexpr BIT_FIELD NVM_SERDES_AMPLITUDE = Bits(3, 0);
constexpr uint16_t NVM_PHY_MODE = 7;
constexpr BIT_FIELD NVM_PHY_MODE_WANTED = Bits(15, 15);
// An erased word reads as all ones and holds no setting. Without a test for it, its bits would be
// taken as wanted.
constexpr uint16_t NVM_BLANK = 0xFFFF;

constexpr BIT_FIELD PHY_CONTROL_LATER_REVISION = Bits(3, 3);
constexpr uint32_t PHY_SERDES_AMPLITUDE = 26;

// Pages of the PHY's test register.
constexpr uint16_t PHY_MODE_PAGE = 0x000B;
constexpr uint16_t PHY_MODE_VALUE = 0x8104;
// Each entry is a page and the bit to change in the test data register while that page is
// selected. The writes follow this order: bit 8 is cleared on page 5, then bit 11 is set on page
// 4.
constexpr struct {
    uint16_t Page;
    dovra_phy_bits Setting;
} kVcoSettings[] = {
    {5, {Bits(8, 8), 0}},
    {4, {Bits(11, 11), 1}},
};

// An override other than 3 or 4 leaves the choice to the EECD register.
constexpr uint32_t kSmallMicrowire = 3;  // values of nvm.override
constexpr uint32_t kLargeMicrowire = 4;
constexpr uint32_t kDrainMs = 10;
constexpr uint32_t kReloadMs = 5;

// A device in neither list counts as copper, so a new fiber or SerDes device has to be added here
// or it gets the copper link operations.
constexpr uint16_t kFiberDevices[] = {VEK_DEVICE_K300_F1, VEK_DEVICE_K305_F1, VEK_DEVICE_K305B_F1,
                                      VEK_DEVICE_K306_F1, VEK_DEVICE_K306B_F1};
constexpr uint16_t kSerdesDevices[] = {VEK_DEVICE_K305B_S1, VEK_DEVICE_K306B_S1};

bool IsLaterRevision(const dovra_hw* hw) {
    return hw->mac.type == dovra_K305_b || hw->mac.type == dovra_K306_b;
}

dovra_media_type MediaOf(uint16_t device_id) {
    if (std::ranges::count(kFiberDevices, device_id) != 0) return dovra_media_fiber;
    return std::ranges::count(kSerdesDevices, device_id) != 0 ? dovra_media_serdes
                                                              : dovra_media_copper;
}

// The end of the drain and of the reset is waited for by time alone, and the result is
// DOVRA_SUCCESS in every case.
dovra_status dovra_reset_hw_K300(dovra_hw* hw) {
    VekTraceEntry();
    dovra_stop_traffic(hw);
    VekDelayMilliseconds(kDrainMs);

    // The other bits of the register are kept: 0x40 is written as 0x4000040.
    const uint32_t reset = dovra_read_reg(hw, DOVRA_CTRL) | DOVRA_CTRL_RESET;
    dovra_trace("Issuing a global reset to K300/K305/K306 MAC");
    // The later revisions take the reset through a second mapped address of the register. The
    // others get it through the I/O resource, or through the mapped register if there is no such
    // resource.
    if (IsLaterRevision(hw)) {
        dovra_write_reg(hw, CTRL_ALIAS, reset);
    } else {
        dovra_write_reg_preferring_io(hw, DOVRA_CTRL, reset);
    }
    VekDelayMilliseconds(kReloadMs);

    // Clears this bit alone: 0x2001 becomes 1, so the SMBus bit that
    // dovra_power_down_phy_copper_K300 looks at survives.
    dovra_clear_reg_bits(hw, DOVRA_MANC, MANC_HARDWARE_ARP);
    // dovra_stop_traffic did this before the reset. It is done again so that no interrupt raised
    // in between is left over.
    dovra_silence_interrupts(hw);
    return DOVRA_SUCCESS;
}

void dovra_clear_hw_cntrs_K300(dovra_hw* hw) {
    VekTraceEntry();
    dovra_clear_counters_up_to(hw, DOVRA_COUNTERS::MANAGEMENT);
}

// Runs to its end even when the link cannot be set up, so filters, descriptor write-back and
// counters are ready if a link comes later. The tables must have been filled by the init functions
// first.
dovra_status dovra_init_hw_K300(dovra_hw* hw) {
    VekTraceEntry();
    dovra_mac_info& mac = hw->mac;
    dovra_prepare_id_led(hw);

    dovra_trace("Initializing the IEEE VLAN");
    // Types from dovra_K305_b on keep the value that the register has.
    if (mac.type < dovra_K305_b) dovra_write_reg(hw, DOVRA_VLAN_ETHER_TYPE, 0);
    mac.ops.clear_vfta(hw);
    dovra_init_rx_addrs_generic(hw, mac.rar_entry_count);
    dovra_zero_multicast_table(hw, /*flush_each=*/true);
    if (mac.type < dovra_K305_b) dovra_pcix_mmrbc_workaround_generic(hw);

    // Held back until the end, because the steps below do not depend on a link.
    const dovra_status status = mac.ops.setup_link(hw);
    dovra_write_back_each_descriptor(hw, 0);
    dovra_clear_hw_cntrs_K300(hw);
    // Only these two devices get the bit; the others keep the register as it is.
    if (hw->device_id == VEK_DEVICE_K306B_T2 || hw->device_id == VEK_DEVICE_K306B_T3) {
        dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, CTRL_EXT_RELAXED_ORDERING_OFF);
    }
    return status;
}

// Acts only on a K305_b whose EEPROM asks for it with bit 15 of word 7: 0x8000 leads to the two
// PHY writes, 0x7FFF to none. It has to run before dovra_copper_link_setup_m88, which would
// otherwise still find link_setup_disabled set.
dovra_status dovra_set_phy_mode_K300(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type != dovra_K305_b) return DOVRA_SUCCESS;
    uint16_t word = NVM_BLANK;
    const dovra_status status = dovra_read_nvm_word(hw, NVM_PHY_MODE, &word);
    // A blank word needs its own test, since 0xFFFF has bit 15 set too. What is returned is the
    // failure of the read, or success when there is nothing to do.
    if (status != DOVRA_SUCCESS || word == NVM_BLANK || !GetBits(word, NVM_PHY_MODE_WANTED)) {
        return status;
    }
    // The first write selects the page that the second one fills, so they cannot change places. A
    // failure of either becomes DOVRA_FAIL_PHY, whatever status the write gave.
    if (hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_ADDRESS, PHY_MODE_PAGE) != DOVRA_SUCCESS ||
        hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_DATA, PHY_MODE_VALUE) != DOVRA_SUCCESS) {
        return DOVRA_FAIL_PHY;
    }
    hw->phy.link_setup_disabled = false;  // the new mode needs the set-up that follows
    return DOVRA_SUCCESS;
}

// A failed step keeps the later ones from running, so autonegotiation is not started on a PHY that
// is only partly set up.
dovra_status dovra_setup_copper_link_K300(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | DOVRA_CTRL_SET_LINK_UP;
    // With both force bits clear, the MAC takes speed and duplex from the PHY.
    dovra_write_reg(hw, DOVRA_CTRL, control & ~(DOVRA_CTRL_FORCE_SPEED | DOVRA_CTRL_FORCE_DUPLEX));

    dovra_status status = dovra_set_phy_mode_K300(hw);
    if (status == DOVRA_SUCCESS && IsLaterRevision(hw)) {
        status = dovra_update_phy_reg(hw, DOVRA_M88_CONTROL, {{PHY_CONTROL_LATER_REVISION, 1}});
    }
    if (status == DOVRA_SUCCESS) status = dovra_copper_link_setup_m88(hw);
    return status != DOVRA_SUCCESS ? status : dovra_setup_copper_link_generic(hw);
}

// Passes the low four bits of EEPROM word 6 on to the PHY, so 0x1235 writes 5. A blank word leaves
// the PHY with the amplitude it has.
dovra_status dovra_adjust_serdes_amplitude_K300(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t word = NVM_BLANK;
    const dovra_status status = dovra_read_nvm_word(hw, NVM_SERDES, &word);
    if (status != DOVRA_SUCCESS || word == NVM_BLANK) return status;
    return hw->phy.ops.write_reg(hw, PHY_SERDES_AMPLITUDE, GetBits(word, NVM_SERDES_AMPLITUDE));
}

// The settings lie behind the paged test register that dovra_set_phy_mode_K300 uses too, so the
// page found at the start is selected again at the end.
dovra_status dovra_set_vco_speed_K300(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t saved_page = 0;
    dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_M88_TEST_ADDRESS, &saved_page);
    if (status != DOVRA_SUCCESS) return status;
    for (const auto& vco : kVcoSettings) {
        status = hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_ADDRESS, vco.Page);
        if (status != DOVRA_SUCCESS) return status;
        // Changes one bit and keeps the rest: on page 5 a value of 0x101 becomes 1, and on page 4
        // a value of 1 becomes 0x801.
        status = dovra_update_phy_reg(hw, DOVRA_M88_TEST_DATA, {vco.Setting});
        if (status != DOVRA_SUCCESS) return status;
    }
    return hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_ADDRESS, saved_page);
}

// A SerDes port of a later revision gets the amplitude and the VCO settings, a fiber port only the
// latter. If the tuning fails, the generic link set-up is not started.
dovra_status dovra_setup_fiber_serdes_link_K300(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = DOVRA_SUCCESS;
    if (IsLaterRevision(hw)) {
        if (hw->phy.media_type == dovra_media_serdes) {
            status = dovra_adjust_serdes_amplitude_K300(hw);
        }
        if (status == DOVRA_SUCCESS) status = dovra_set_vco_speed_K300(hw);
    }
    return status != DOVRA_SUCCESS ? status : dovra_setup_fiber_serdes_link_generic(hw);
}

// The two ports of a K306 share one address in the EEPROM.
dovra_status dovra_read_mac_addr_K300(dovra_hw* hw) {
    VekTraceEntry();
    // On failure mac.addr keeps its old value.
    const dovra_status status = dovra_read_nvm_address(hw, 0, hw->mac.perm_addr);
    if (status != DOVRA_SUCCESS) return status;
    // bus.func must be known by now, so dovra_get_bus_info has to come first. The lowest bit is
    // flipped rather than one added, so nothing carries: 0x10 becomes 0x11, and 0x11 would become
    // 0x10.
    if (hw->bus.func == 1) hw->mac.perm_addr[DOVRA_ADDRESS_BYTES - 1] ^= 1;
    std::ranges::copy(hw->mac.perm_addr, hw->mac.addr);
    return DOVRA_SUCCESS;
}

// Management over SMBus still needs the PHY while its bit is set, so the call then changes
// nothing.
void dovra_power_down_phy_copper_K300(dovra_hw* hw) {
    VekTraceEntry();
    if (dovra_read_reg(hw, DOVRA_MANC) & DOVRA_MANC_SMBUS_ENABLED) return;
    dovra_phy_copper_power_down(hw);
}

// The PHY address and the register operations are set before dovra_get_phy_id, which has to reach
// the PHY. With a foreign id the slots stay filled, but the caller gets DOVRA_FAIL_PHY.
dovra_status dovra_init_phy_params_K300(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    phy.addr = 1;
    phy.autoneg_allowed = 0x2F;
    phy.reset_assert_us = 10'000;
    phy.type = dovra_phy_m88;

    phy.ops.check_polarity = dovra_check_polarity_m88;
    phy.ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_m88;
    phy.ops.get_cfg_done = dovra_get_cfg_done_generic;
    phy.ops.get_cable_length = dovra_get_cable_length_m88;
    phy.ops.get_phy_info = dovra_get_phy_info_m88;
    phy.ops.read_reg = dovra_read_phy_reg_m88;
    phy.ops.phy_hw_reset = dovra_phy_hw_reset_generic;
    phy.ops.write_reg = dovra_write_phy_reg_m88;
    phy.ops.power_up = dovra_phy_copper_power_up;
    phy.ops.power_down = dovra_power_down_phy_copper_K300;

    const dovra_status status = dovra_get_phy_id(hw);
    if (status != DOVRA_SUCCESS) return status;
    const bool of_family = hw->mac.type >= dovra_K300 && hw->mac.type <= dovra_K306_b;
    return of_family && phy.id == VEK_PHY_ID_M88_C20 ? DOVRA_SUCCESS : DOVRA_FAIL_PHY;
}

// nvm.override has to be set before this runs. If the EECD register cannot be read, no slot is
// changed.
dovra_status dovra_init_nvm_params_K300(dovra_hw* hw) {
    uint32_t control = 0;
    const dovra_status status = dovra_read_nvm_reg(hw, DOVRA_EECD, &control);
    VekTraceEntry();
    if (status != DOVRA_SUCCESS) return status;
    dovra_nvm_info& nvm = hw->nvm;
    // The override wins over the register: a 256-word part with override 3 is used as one of 64
    // words.
    const bool large = nvm.override == kLargeMicrowire ||
                       (nvm.override != kSmallMicrowire && (control & EECD_LARGE_EEPROM));
    nvm.type = dovra_nvm_microwire;
    nvm.delay_usec = 50;
    nvm.opcode_bits = 3;
    // Address width and size belong together: 6 bits reach 64 words and 8 bits reach 256.
    nvm.address_bits = large ? 8 : 6;
    nvm.word_size = large ? 256 : 64;

    nvm.ops.acquire = dovra_acquire_nvm_generic;
    nvm.ops.read = dovra_read_nvm_microwire;
    nvm.ops.release = dovra_release_nvm_generic;
    nvm.ops.update = dovra_update_nvm_checksum_generic;
    nvm.ops.valid_led_default = dovra_valid_led_default_generic;
    nvm.ops.validate = dovra_validate_nvm_checksum_generic;
    nvm.ops.write = dovra_write_nvm_microwire;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_mac_params_K300(dovra_hw* hw) {
    VekTraceEntry();
    // Settled here because the choice of slots below needs it, and
    // dovra_setup_fiber_serdes_link_K300 reads it again later.
    const dovra_media_type media = hw->phy.media_type = MediaOf(hw->device_id);
    hw->mac.mta_reg_count = 128;
    hw->mac.rar_entry_count = 15;

    dovra_mac_ops& ops = hw->mac.ops;
    if (media == dovra_media_copper) {
        ops.setup_physical_interface = dovra_setup_copper_link_K300;
        ops.check_for_link = dovra_check_for_copper_link_generic;
        ops.get_link_up_info = dovra_get_speed_and_duplex_copper_generic;
    } else {
        ops.setup_physical_interface = dovra_setup_fiber_serdes_link_K300;
        // Fiber and SerDes ports share set-up and speed, and differ only in how the link is
        // checked.
        ops.check_for_link = media == dovra_media_fiber ? dovra_check_for_fiber_link_generic
                                                        : dovra_check_for_serdes_link_generic;
        ops.get_link_up_info = dovra_get_speed_and_duplex_fiber_serdes_generic;
    }
    ops.get_bus_info = dovra_get_bus_info_pci_generic;
    ops.set_lan_id = dovra_set_lan_id_multi_port_pci;
    ops.reset_hw = dovra_reset_hw_K300;
    ops.init_hw = dovra_init_hw_K300;
    ops.setup_link = dovra_setup_link_generic;
    ops.update_mc_addr_list = dovra_update_mc_addr_list_generic;
    ops.write_vfta = dovra_write_vfta_generic;
    ops.clear_vfta = dovra_clear_vfta_generic;
    ops.read_mac_addr = dovra_read_mac_addr_K300;
    ops.id_led_init = dovra_id_led_init_generic;
    ops.setup_led = dovra_setup_led_generic;
    ops.cleanup_led = dovra_cleanup_led_generic;
    ops.led_on = dovra_led_on_generic;
    ops.led_off = dovra_led_off_generic;
    ops.clear_hw_cntrs = dovra_clear_hw_cntrs_K300;
    return DOVRA_SUCCESS;
}

}  // namespace

// Installs just the three init functions. dovra_init_all_params then calls them in the order MAC,
// NVM, PHY, and each fills its own table.
void dovra_init_function_pointers_K300(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_K300;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_K300;
    hw->phy.ops.init_phy_params = dovra_init_phy_params_K300;
}
