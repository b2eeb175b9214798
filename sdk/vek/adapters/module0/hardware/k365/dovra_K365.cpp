/*
 * Chooses the operations for the K365 and the later MACs of its line, by MAC type, by the medium
 * on the port and by the PHY that answers. dovra_init_function_pointers_K365 only plants the
 * set-up functions. The MAC's set-up has to run before the PHY's, because it decides media_type,
 * sgmii_active and special_device, which the PHY's set-up reads. When a module turns up later,
 * dovra_look_for_module_K365 repeats the medium's part and the PHY's part. The port's findings are
 * kept in dev_spec.K365 and hw->phy.
 */
#include "module0/hardware/k365/dovra_K365.h"

#include <algorithm>

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_led.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_mac_defaults.h"
#include "module0/hardware/common/dovra_mailbox.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/k365/dovra_K365_i2c.h"
#include "module0/hardware/k365/dovra_K365_link.h"
#include "module0/hardware/k365/dovra_K365_mac.h"
#include "module0/hardware/k365/dovra_K365_nvm.h"
#include "module0/hardware/k365/dovra_K365_phy.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "module0/hardware/k365/dovra_K365_sync.h"
#include "module0/hardware/k365/dovra_K365_thermal.h"
#include "module0/hardware/k461/dovra_k461.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_registers.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

constexpr BIT_FIELD EECD_SIZE = Bits(14, 11);  // 64 words << n
constexpr uint32_t EECD_WIDE_ADDRESS = 0x0400;

constexpr uint16_t SFP_IDENTIFIER = 0;
constexpr uint8_t SFP_IDENTIFIER_SOLDERED = 2;
constexpr uint8_t SFP_IDENTIFIER_PLUGGED = 3;
constexpr uint16_t SFP_COMPLIANCE = 6;
constexpr uint8_t SFP_100BASE_FX = 0x20;
constexpr uint8_t SFP_1000BASE_T = 0x08;
constexpr uint8_t SFP_1000BASE_LX = 0x02;
constexpr uint8_t SFP_1000BASE_SX = 0x01;

// Of the PHY with two media.
constexpr uint16_t M88_MAC_PAGE = 2;
constexpr uint32_t M88_MAC_CONTROL = 16;
constexpr BIT_FIELD M88_MAC_CONTROL_MODE = Bits(9, 7);
constexpr uint16_t M88_MODE_COPPER_OR_SGMII = 2;
constexpr uint16_t M88_MODE_COPPER_OR_FIBER = 3;

// Three tries 100 ms apart, so a port with an empty cage makes set-up noticeably slower.
constexpr uint32_t kModuleAttempts = 3;
constexpr uint32_t kModulePauseUs = 100'000;
constexpr uint32_t kSmallestNvmLog2 = 6;
// Keeps 1 << n within 16 bits: 1 << 15 is 32768, while 1 << 16 would no longer fit a uint16_t.
constexpr uint32_t kLargestNvmLog2 = 15;
constexpr uint16_t kLargestNvmWords = 1 << kLargestNvmLog2;  // too many for the word register
constexpr uint32_t kOverrideSmallSpi = 1;
constexpr uint32_t kOverrideLargeSpi = 2;
constexpr uint32_t kPhyResetUs = 100;

// On these boards IdentifyPhy does without the PHY lock and scans the addresses for the PHY.
constexpr uint16_t kValidationBoards[] = {
    VEK_DEVICE_K365_B1, VEK_DEVICE_K366_B1, VEK_DEVICE_K330_B1,
    VEK_DEVICE_K330_B2, VEK_DEVICE_K475_B1, VEK_DEVICE_K461_B1,
};

bool IsK475OrK476(const dovra_hw* hw) {
    return hw->mac.type == dovra_K475 || hw->mac.type == dovra_K476;
}

// ---- Media

dovra_media_type MediaOfModule(dovra_hw* hw, const char* function) {
    dovra_dev_spec_K365& port = hw->dev_spec.K365;
    // The gigabit fibre bits are tested first and win over the others, leaving sgmii_active false.
    // Of the rest, 0x08 gives copper over SGMII, and 0x20 gives SerDes media with sgmii_active
    // set; 0x28 counts as 0x20.
    if (port.sfp_compliance & (SFP_1000BASE_SX | SFP_1000BASE_LX)) return dovra_media_serdes;
    if (port.sfp_compliance & (SFP_100BASE_FX | SFP_1000BASE_T)) {
        port.sgmii_active = true;
        return port.sfp_compliance & SFP_100BASE_FX ? dovra_media_serdes : dovra_media_copper;
    }
    // Reached with none of the four bits set, for example with 0x04. The caller then goes by the
    // link mode in the register.
    dovra_trace("PHY module has not been recognized", function);
    return dovra_media_unknown;
}

// The default argument is evaluated at the call, so the trace names the calling function and not
// this one.
dovra_status AskModule(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    dovra_dev_spec_K365& port = hw->dev_spec.K365;
    uint8_t identifier = 0;
    dovra_status status = DOVRA_SUCCESS;
    // Only this first read is repeated, as it shows whether a module answers at all. After three
    // failures the last status is returned and media_type is left untouched.
    if (!VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kModuleAttempts, kModulePauseUs, [&] {
            status = dovra_read_sfp_data_byte(hw, SFP_IDENTIFIER, &identifier);
            return status == DOVRA_SUCCESS;
        })) {
        return status;
    }
    status = dovra_read_sfp_data_byte(hw, SFP_COMPLIANCE, &port.sfp_compliance);
    if (status != DOVRA_SUCCESS) return status;

    // An identifier other than 2 or 3 still returns success, but with unknown media and
    // sfp_module_present false. A known identifier sets sfp_module_present even if its compliance
    // byte isn't recognised.
    hw->phy.media_type = dovra_media_unknown;
    if (identifier == SFP_IDENTIFIER_PLUGGED || identifier == SFP_IDENTIFIER_SOLDERED) {
        port.sfp_module_present = true;
        hw->phy.media_type = MediaOfModule(hw, function);
    }
    return DOVRA_SUCCESS;
}

// The link modes in which a module may have to be asked over I2C. SGMII with its PHY on MDIO is
// not one of them.
bool HasCage(dovra_hw* hw, uint32_t mode) {
    return mode == DOVRA_LINK_MODE_SERDES ||
           (mode == DOVRA_LINK_MODE_SGMII && !dovra_sgmii_uses_mdio_K365(hw));
}

// The answer when no module decides: SGMII gives copper with sgmii_active, the internal PHY plain
// copper, and any other mode SerDes.
void AdoptLinkMode(dovra_hw* hw, uint32_t mode) {
    const bool sgmii = mode == DOVRA_LINK_MODE_SGMII;
    hw->dev_spec.K365.sgmii_active = sgmii;
    hw->phy.media_type =
        sgmii || mode == DOVRA_LINK_MODE_INTERNAL_PHY ? dovra_media_copper : dovra_media_serdes;
}

// ---- MAC

uint16_t ReceiveAddressesOf(const dovra_hw* hw) {
    // The result becomes rar_entry_count. The K475 and K476 have 32, the K366 and K330 have 24,
    // and the other types, the K461 among them, have 16.
    if (IsK475OrK476(hw)) return 32;
    return hw->mac.type == dovra_K366 || hw->mac.type == dovra_K330 ? 24 : 16;
}

// Needs media_type to be decided. It stands apart from the table below because a module found
// later can change the medium, and only this entry then has to be chosen again.
void InstallLinkSetUp(dovra_hw* hw) {
    hw->mac.ops.setup_physical_interface = hw->phy.media_type == dovra_media_copper
                                               ? dovra_setup_copper_link_K365
                                               : dovra_setup_serdes_link_K365;
}

// Fills in the common table first and then overwrites entries for newer types, so the blocks below
// must stay after it and in their order. Entries not named here, such as set_lan_id, keep what
// they held before the call.
void InstallMacOperations(dovra_hw* hw) {
    dovra_mac_ops& ops = hw->mac.ops;
    ops.id_led_init = dovra_id_led_init_generic;
    ops.blink_led = dovra_blink_led_generic;
    ops.check_for_link = dovra_check_for_link_K365;
    ops.cleanup_led = dovra_cleanup_led_generic;
    ops.clear_hw_cntrs = dovra_clear_hw_cntrs_K365;
    ops.clear_vfta = dovra_clear_vfta_generic;
    ops.get_bus_info = dovra_get_bus_info_pcie_generic;
    ops.get_link_up_info = dovra_get_link_up_info_K365;
    ops.led_on = dovra_led_on_generic;
    ops.led_off = dovra_led_off_generic;
    ops.update_mc_addr_list = dovra_update_mc_addr_list_generic;
    ops.reset_hw = dovra_reset_hw_K365;
    ops.init_hw = dovra_init_hw_K365;
    ops.shutdown_serdes = dovra_shutdown_serdes_link_K365;
    ops.power_up_serdes = dovra_power_up_serdes_link_K365;
    ops.setup_link = dovra_setup_link_generic;
    InstallLinkSetUp(hw);
    ops.setup_led = dovra_setup_led_generic;
    ops.write_vfta = dovra_write_vfta_generic;
    ops.config_collision_dist = dovra_config_collision_dist_K365;
    ops.read_mac_addr = dovra_read_mac_addr_K365;
    ops.get_thermal_sensor_data = dovra_get_thermal_sensor_data_generic;
    ops.init_thermal_sensor_thresh = dovra_init_thermal_sensor_thresh_generic;
    ops.acquire_swfw_sync = dovra_acquire_swfw_sync_K365;
    ops.release_swfw_sync = dovra_release_swfw_sync_K365;

    // The comparisons with >= rely on the MAC types being declared from older to newer. A K475
    // therefore takes this block and the next, and a K461 this one and the last.
    if (hw->mac.type >= dovra_K330) {
        ops.reset_hw = dovra_reset_hw_K330;
        ops.validate_mdi_setting = dovra_validate_mdi_setting_crossover_generic;
    }
    if (IsK475OrK476(hw)) {
        ops.clear_vfta = dovra_clear_vfta_k475;
        ops.write_vfta = dovra_write_vfta_k475;
    }
    if (hw->mac.type >= dovra_K461) {
        ops.init_hw = dovra_init_hw_k461;
        ops.acquire_swfw_sync = dovra_acquire_swfw_sync_k461;
        ops.release_swfw_sync = dovra_release_swfw_sync_k461;
    }
}

// ---- NVM

void DescribeEeprom(dovra_nvm_info& nvm, uint32_t control) {
    // An override beats the register: kOverrideSmallSpi gives 8 address bits even with
    // EECD_WIDE_ADDRESS set. Without either override the register's bit decides.
    const bool large = nvm.override == kOverrideLargeSpi ||
                       (nvm.override != kOverrideSmallSpi && (control & EECD_WIDE_ADDRESS));
    nvm.type = dovra_nvm_spi;
    nvm.opcode_bits = 8;
    nvm.delay_usec = 1;
    nvm.address_bits = large ? 16 : 8;
    // Reads word_size, so that has to be set before this is called. The largest part has pages of
    // 128 whatever its address width; otherwise 16 address bits go with 32, and 8 with 8.
    nvm.page_size = nvm.word_size == kLargestNvmWords ? 128 : large ? 32 : 8;
}

// ---- PHY

void InstallPhyAccess(dovra_hw* hw) {
    // SGMII without MDIO is tested first because there the way to the PHY depends on the port and
    // not on the MAC type. The types are then tested from the newest down, since a K461 would also
    // pass the test for the K330.
    dovra_phy_ops& ops = hw->phy.ops;
    if (hw->dev_spec.K365.sgmii_active && !dovra_sgmii_uses_mdio_K365(hw)) {
        ops.read_reg = dovra_read_phy_reg_sgmii_K365;
        ops.write_reg = dovra_write_phy_reg_sgmii_K365;
    } else if (hw->mac.type >= dovra_K461) {
        ops.read_reg = dovra_read_phy_reg_nz52t;
        ops.write_reg = dovra_write_phy_reg_nz52t;
    } else if (hw->mac.type >= dovra_K330) {
        ops.read_reg = dovra_read_phy_reg_K330;
        ops.write_reg = dovra_write_phy_reg_K330;
    } else {
        ops.read_reg = dovra_read_phy_reg_ovq;
        ops.write_reg = dovra_write_phy_reg_ovq;
    }
}

dovra_status IdentifyPhy(dovra_hw* hw) {
    if (!hw->mac.special_device) return dovra_get_phy_id_K365(hw);
    // Replaces the lock operations that dovra_init_phy_params_K365 has just installed, so this
    // must run after them. From here on the port's PHY accesses take no lock through these two
    // entries.
    hw->phy.ops.acquire = dovra_null_ops_generic;
    hw->phy.ops.release = dovra_null_phy_generic;
    return dovra_scan_phy_address(hw);
}

// The type is a parameter because the K461's internal PHY shares these operations under a type of
// its own. The cable length varies between the PHYs of this group.
void InstallM88(dovra_phy_info& phy, dovra_phy_type type, dovra_status (*cable_length)(dovra_hw*)) {
    phy.type = type;
    phy.ops.check_polarity = dovra_check_polarity_m88;
    phy.ops.get_phy_info = dovra_get_phy_info_m88;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_m88;
    phy.ops.get_cable_length = cable_length;
}

// Brings its own pair for low power link-up, which InstallM88 and InstallK330Phy leave to others.
void InstallOvq3(dovra_phy_info& phy) {
    phy.type = dovra_phy_ovq3;
    phy.ops.check_polarity = dovra_check_polarity_ovq;
    phy.ops.get_phy_info = dovra_get_phy_info_ovq;
    phy.ops.get_cable_length = dovra_get_cable_length_ovq_2;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_ovq;
    phy.ops.set_d0_lplu_state = dovra_set_d0_lplu_state_K365;
    phy.ops.set_d3_lplu_state = dovra_set_d3_lplu_state_generic;
}

void InstallK330Phy(dovra_phy_info& phy) {
    phy.type = dovra_phy_K330;
    phy.ops.check_polarity = dovra_check_polarity_K367;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_K367;
    phy.ops.get_cable_length = dovra_get_cable_length_K367;
    phy.ops.get_phy_info = dovra_get_phy_info_K367;
}

// Kept apart from the PHY's own operations because PHYs of two kinds, the K330's and the K461's
// internal ones, use it.
void InstallLpluOfTheMac(dovra_phy_info& phy) {
    phy.ops.set_d0_lplu_state = dovra_set_d0_lplu_state_K330;
    phy.ops.set_d3_lplu_state = dovra_set_d3_lplu_state_K330;
}

// Reads the mode from bits 9 to 7 of register 16 on page 2. A value of 0x0180 gives 3 and 0x0100
// gives 2, and both switch check_for_link to the version for two media.
dovra_status DetectMediaSwap(dovra_hw* hw) {
    uint16_t control = 0;
    dovra_status status = hw->phy.ops.write_reg(hw, DOVRA_M88_PAGE, M88_MAC_PAGE);
    if (status == DOVRA_SUCCESS) status = hw->phy.ops.read_reg(hw, M88_MAC_CONTROL, &control);
    // If the page could not be selected, control is still 0. The mode is then 0 too, and
    // check_for_link stays as it was.
    const uint16_t mode = GetBits(control, M88_MAC_CONTROL_MODE);
    if (mode == M88_MODE_COPPER_OR_SGMII || mode == M88_MODE_COPPER_OR_FIBER)
        hw->mac.ops.check_for_link = dovra_check_for_link_media_swap;
    // Called after a failure as well, with the status handed in, because a page left selected
    // would misdirect later accesses.
    return dovra_back_to_first_page_K365(hw, status);
}

// `identified` is the answer where the PHY needs no access of its own.
dovra_status AdoptPhy(dovra_hw* hw, dovra_status identified) {
    dovra_phy_info& phy = hw->phy;
    // The two PHYs with an initialisation of their own return its status in place of `identified`.
    // An id that isn't listed ends in DOVRA_FAIL_PHY even if identification succeeded.
    switch (phy.id) {
        case VEK_PHY_ID_M88_C90: {
            InstallM88(phy, dovra_phy_m88, dovra_get_cable_length_m88_gen2);
            // This PHY may have two media, so its mode is read through the access functions
            // already installed. A failure here takes precedence over `identified`.
            const dovra_status status = DetectMediaSwap(hw);
            return status != DOVRA_SUCCESS ? status : identified;
        }
        case VEK_PHY_ID_M88_CC0:
        case VEK_PHY_ID_M88_CD0:
            InstallM88(phy, dovra_phy_m88, dovra_get_cable_length_m88);
            return identified;
        case VEK_PHY_ID_M88_DC0:
        case VEK_PHY_ID_M88_DF0:
            InstallM88(phy, dovra_phy_m88, dovra_get_cable_length_m88_gen2);
            return identified;
        case DOVRA_PHY_ID_M88E1512:
            InstallM88(phy, dovra_phy_m88, dovra_get_cable_length_m88_gen2);
            return dovra_initialize_M88E1512_phy(hw);
        case DOVRA_PHY_ID_M88E1543:
            InstallM88(phy, dovra_phy_m88, dovra_get_cable_length_m88_gen2);
            return dovra_initialize_M88E1543_phy(hw);
        case DOVRA_PHY_ID_OVQ3:
        case VEK_PHY_ID_OVQ3_B:
            InstallOvq3(phy);
            return identified;
        case DOVRA_PHY_ID_K330_INTERNAL:
        case DOVRA_PHY_ID_K475_INTERNAL:
            InstallK330Phy(phy);
            InstallLpluOfTheMac(phy);
            return identified;
        case DOVRA_PHY_ID_K461_INTERNAL:
            InstallM88(phy, dovra_phy_K461, dovra_get_cable_length_m88_gen2);
            InstallLpluOfTheMac(phy);
            return identified;
        default:
            return DOVRA_FAIL_PHY;
    }
}

}  // namespace

void dovra_init_function_pointers_K365(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_K365;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_K365;
    hw->phy.ops.init_phy_params = dovra_init_phy_params_K365;
    hw->mbx.ops.init_mbx_params = dovra_init_mbx_params_pf;
}

// The medium comes first, since InstallMacOperations picks the link set-up by it. A failure to
// read the module is passed over, because media_type and sgmii_active have by then been taken from
// the link mode.
dovra_status dovra_init_mac_params_K365(dovra_hw* hw) {
    VekTraceEntry();
    (void)dovra_get_media_type_K365(hw);
    dovra_mac_info& mac = hw->mac;
    mac.mta_reg_count = 128;
    mac.uta_reg_count = mac.type == dovra_K365 ? 0 : 128;
    mac.rar_entry_count = ReceiveAddressesOf(hw);
    if (mac.type >= dovra_K475) hw->dev_spec.K365.eee_disabled = false;
    if (mac.type >= dovra_K461) hw->dev_spec.K365.semaphore_clear_allowed = true;
    mac.has_fwsm = true;
    mac.asf_firmware_present = true;
    // The firmware's processor counts as running when its mode field is not zero.
    mac.arc_subsystem_valid = GetBits(dovra_read_reg(hw, DOVRA_FWSM), DOVRA_FWSM_MODE) != 0;
    InstallMacOperations(hw);
    // Only ever sets the flag and never clears it. It has to happen before the PHY's set-up, where
    // IdentifyPhy looks at it.
    if (std::ranges::count(kValidationBoards, hw->device_id) != 0) mac.special_device = true;
    mac.ops.set_lan_id(hw);  // the locks and the NVM section go by the port
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_nvm_params_K365(dovra_hw* hw) {
    uint32_t control = 0;
    const dovra_status status = dovra_read_nvm_reg(hw, DOVRA_EECD, &control);
    VekTraceEntry();
    if (status != DOVRA_SUCCESS) return status;
    dovra_nvm_info& nvm = hw->nvm;
    // The four-bit field plus 6 is the exponent: 2 gives 1 << 8 = 256 words, and 9 gives 1 << 15 =
    // 32768. Larger values are held at 32768.
    nvm.word_size = 1 << std::min(GetBits(control, EECD_SIZE) + kSmallestNvmLog2, kLargestNvmLog2);
    // Must follow word_size, from which the page size is derived. From the K461 on only the type
    // is recorded, and the SPI geometry is left alone.
    if (hw->mac.type < dovra_K461) {
        DescribeEeprom(nvm, control);
    } else {
        nvm.type = dovra_nvm_hardware_flash;
    }

    dovra_nvm_ops& ops = nvm.ops;
    ops.acquire = dovra_acquire_nvm_K365;
    ops.release = dovra_release_nvm_K365;
    // A part of 16384 words is still read through the word register; one of 32768 goes over SPI.
    ops.read = nvm.word_size < kLargestNvmWords ? dovra_read_nvm_eerd : dovra_read_nvm_spi;
    ops.write = dovra_write_nvm_spi;
    ops.validate = dovra_validate_nvm_checksum_generic;
    ops.update = dovra_update_nvm_checksum_generic;
    ops.valid_led_default = dovra_valid_led_default_K365;
    // validate and update are replaced as a pair, since a checksum written in one layout has to be
    // checked in the same one. The K366 changes only the protected blocks, and types not named
    // here keep the generic pair.
    if (hw->mac.type == dovra_K366) {
        ops.get_protected_blocks = dovra_get_protected_blocks_K366;
    } else if (hw->mac.type == dovra_K330) {
        ops.get_protected_blocks = dovra_get_protected_blocks_K330;
        ops.validate = dovra_validate_nvm_checksum_K330;
        ops.update = dovra_update_nvm_checksum_K330;
    } else if (IsK475OrK476(hw)) {
        ops.get_protected_blocks = dovra_get_protected_blocks_K330;
        ops.validate = dovra_validate_nvm_checksum_k475;
        ops.update = dovra_update_nvm_checksum_k475;
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_phy_params_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    // Installed ahead of the test for copper, so that fibre ports have the I2C operations too.
    phy.ops.read_i2c_byte = dovra_read_i2c_byte_generic;
    phy.ops.write_i2c_byte = dovra_write_i2c_byte_generic;
    // Without copper there is no PHY to drive, and this is a success. Callers must have decided
    // media_type before, or the port ends up with the wrong set of operations.
    if (phy.media_type != dovra_media_copper) {
        phy.type = dovra_phy_none;
        return DOVRA_SUCCESS;
    }

    phy.ops.power_up = dovra_phy_copper_power_up;
    phy.ops.power_down = dovra_power_down_phy_copper_K365;
    phy.ops.get_cfg_done = dovra_get_cfg_done_K365;
    phy.ops.acquire = dovra_acquire_phy_K365;
    phy.ops.release = dovra_release_phy_K365;
    phy.ops.check_reset_block = dovra_check_reset_block_generic;
    phy.ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    phy.autoneg_allowed = DOVRA_ADVERTISE_UP_TO_1000;
    phy.reset_assert_us = kPhyResetUs;
    // The I2C enable bit follows the medium in both directions, because this function can run
    // again after a module has changed sgmii_active.
    if (hw->dev_spec.K365.sgmii_active) {
        phy.ops.phy_hw_reset = dovra_phy_hw_reset_sgmii_K365;
        dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_I2C_ENABLE);
    } else {
        phy.ops.phy_hw_reset = dovra_phy_hw_reset_generic;
        dovra_clear_reg_bits(hw, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_I2C_ENABLE);
    }
    (void)dovra_reset_mdicnfg_K330(hw);
    // Has to come before IdentifyPhy, which needs a way to reach the PHY, and after the branch
    // above has set up the I2C bit for SGMII.
    InstallPhyAccess(hw);
    const dovra_status identified = IdentifyPhy(hw);
    // Comparing the installed function rather than the MAC type leaves the SGMII pair in place on
    // a K461.
    if (phy.ops.read_reg == dovra_read_phy_reg_nz52t && phy.id != DOVRA_PHY_ID_K461_INTERNAL) {
        // That pair selects a page for each access, and an outside PHY needs the one it was given.
        phy.ops.read_reg = dovra_read_phy_reg_K330;
        phy.ops.write_reg = dovra_write_phy_reg_K330;
    }
    // Comes after the exchange above because some PHYs are paged and initialised from here,
    // through whichever pair is installed now.
    return AdoptPhy(hw, identified);
}

bool dovra_sgmii_active_K365(dovra_hw* hw) { return hw->dev_spec.K365.sgmii_active; }

// Clears the port's findings, asks the module if there may be one, and otherwise goes by the link
// mode. A module that can't be read gives its error, but media_type is set from the link mode all
// the same.
dovra_status dovra_get_media_type_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_dev_spec_K365& port = hw->dev_spec.K365;
    port.sgmii_active = false;
    port.sfp_module_present = false;
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL_EXT);
    const uint32_t mode = GetBits(control, DOVRA_CTRL_EXT_LINK_MODE);
    const bool has_cage = HasCage(hw, mode);
    const dovra_status status = has_cage ? dovra_set_sfp_media_type_K365(hw) : DOVRA_SUCCESS;
    // Three cases end here: no cage, a failed read, and a module of unknown kind. The first and
    // the last return success.
    if (!has_cage || status != DOVRA_SUCCESS || hw->phy.media_type == dovra_media_unknown) {
        AdoptLinkMode(hw, mode);
        return status;
    }

    // With this kind of module the link mode in the register is kept as it was read.
    if (port.sfp_compliance & SFP_100BASE_FX) return DOVRA_SUCCESS;
    const uint32_t needed =
        hw->phy.media_type == dovra_media_copper ? DOVRA_LINK_MODE_SGMII : DOVRA_LINK_MODE_SERDES;
    // The module overrules the mode that was found. A copper module in a port set to SerDes
    // switches it to SGMII, and the other fields are written back as read at the top.
    dovra_write_reg(hw, DOVRA_CTRL_EXT, PutBits(control, DOVRA_CTRL_EXT_LINK_MODE, needed));
    return DOVRA_SUCCESS;
}

// Does nothing once a module is known or if the port has no cage, so calling it repeatedly costs
// one register read.
void dovra_look_for_module_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_dev_spec_K365& port = hw->dev_spec.K365;
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL_EXT);
    if (port.sfp_module_present || !HasCage(hw, GetBits(control, DOVRA_CTRL_EXT_LINK_MODE))) return;
    // Both values are saved because dovra_get_media_type_K365 overwrites them even when it finds
    // no module.
    const bool sgmii_active = port.sgmii_active;
    const dovra_media_type media = hw->phy.media_type;
    (void)dovra_get_media_type_K365(hw);
    if (!port.sfp_module_present) {
        // A copper port looks like an empty cage while its link mode is SerDes.
        port.sgmii_active = sgmii_active;
        hw->phy.media_type = media;
        return;
    }
    // The medium may be another one now, so the link set-up is chosen anew. The PHY's operations
    // go back to the generic ones first, so that none chosen for the old medium remain, and
    // init_phy_params is planted again after that.
    InstallLinkSetUp(hw);
    dovra_init_phy_ops_generic(hw);
    hw->phy.ops.init_phy_params = dovra_init_phy_params_K365;
    (void)dovra_init_phy_params_K365(hw);
}

// Switches the module on and I2C with it for the length of the questions, then puts the I2C bit
// back as it was. The module stays on, since the bit that turns it off is already masked out of
// the value written at the end.
dovra_status dovra_set_sfp_media_type_K365(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL_EXT) & ~DOVRA_CTRL_EXT_MODULE_OFF;
    dovra_write_reg(hw, DOVRA_CTRL_EXT, control | DOVRA_CTRL_EXT_I2C_ENABLE);
    // Pushes the write out to the device before the first I2C access depends on it.
    dovra_flush(hw);
    const dovra_status status = AskModule(hw);
    // Done whether or not the module answered, so a failed read doesn't leave I2C enabled by this
    // function.
    dovra_write_reg(hw, DOVRA_CTRL_EXT, control);
    return status;
}
