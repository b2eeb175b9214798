#include "module0/hardware/k361/dovra_K361.h"

#include <algorithm>

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_led.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_manageability.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/k361/dovra_K361_link.h"
#include "module0/hardware/k361/dovra_K361_nvm.h"
#include "module0/hardware/k361/dovra_K361_phy.h"
#include "module0/hardware/k361/dovra_K361_semaphores.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t CTRL_MUST_BE_CLEAR_FROM_K363 = 0x2000'0000;

constexpr BIT_FIELD CTRL_EXT_LINK_MODE = Bits(23, 22);
constexpr uint32_t kLinkModeFromK363 = 1;
constexpr uint32_t CTRL_EXT_DYNAMIC_DMA_CLOCK = 0x0008'0000;

constexpr uint32_t TCTL_ENABLE = 0x2;

constexpr BIT_FIELD LED_BYTES[] = {Bits(7, 0), Bits(15, 8), Bits(23, 16), Bits(31, 24)};
constexpr uint32_t LED_INVERT = 0x40;
constexpr uint32_t LED_ON = 0x0E;

constexpr uint32_t PACKET_BUFFER_CONTROL = 0x1100;
constexpr uint32_t PACKET_BUFFER_CONTROL_CORRECT_ERRORS = 0x1;

constexpr uint32_t TARC0_SET_ON_K361 = 0x0780'0000;
constexpr uint32_t TARC0_SET_ON_K364 = 0x0400'0000;
constexpr uint32_t TARC1_CLEAR_ON_K361 = 0x6000'0000;
constexpr uint32_t TARC1_SET_ON_K361 = 0x0740'0000;

constexpr uint32_t PCIE_CONTROL_L1_WITHOUT_L0S = 0x0800'0000;
constexpr uint32_t PCIE_CONTROL_SET_ON_K364 = 0x0040'0000;
constexpr uint32_t PCIE_CONTROL_2 = 0x5B64;
constexpr uint32_t PCIE_CONTROL_2_SET_ON_K364 = 0x1;

constexpr uint32_t SWSM2 = 0x5B58;
constexpr uint32_t SWSM2_WAS_SET_UP = 0x2;  // by either port, since power-on

constexpr BIT_FIELD VLAN_ID_WORD = Bits(11, 5);
constexpr BIT_FIELD VLAN_ID_BIT = Bits(4, 0);

constexpr BIT_FIELD INIT_CONTROL_2_MANAGEABILITY = Bits(14, 13);

constexpr uint32_t kDrainMs = 10;
constexpr uint32_t kBeforeReloadUs = 10;
constexpr uint32_t kPhyConfigurationMs = 25;

constexpr uint16_t kFiberDevices[] = {VEK_DEVICE_K361_F1, VEK_DEVICE_K361_F2, VEK_DEVICE_K361_F3,
                                      VEK_DEVICE_K361_F4, VEK_DEVICE_K362_F1};
constexpr uint16_t kSerdesDevices[] = {VEK_DEVICE_K361_S1, VEK_DEVICE_K361_S2, VEK_DEVICE_K361_S3,
                                       VEK_DEVICE_K362_S1};

// The firmware must not be on MDIO during a reset; when it stays there, the reset comes anyway.
void IssueReset(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    const bool is_K363 = hw->mac.type == dovra_K363;
    const auto get = is_K363 ? dovra_get_hw_semaphore_K363 : dovra_get_hw_semaphore_K364;
    const auto put = is_K363 ? dovra_put_hw_semaphore_K363 : dovra_put_hw_semaphore_K364;
    const bool owned = dovra_is_K363_to_K333(hw) && get(hw) == DOVRA_SUCCESS;
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    dovra_trace("Issuing a global reset to MAC", function);
    dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    if (owned) put(hw);
}

dovra_status dovra_reset_hw_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_stop_bus_master(hw);
    dovra_trace("Masking off all interrupts");
    dovra_write_reg(hw, DOVRA_INTERRUPT_MASK_CLEAR, DOVRA_ALL_INTERRUPTS);
    dovra_write_reg(hw, DOVRA_RCTL, 0);
    dovra_clear_reg_bits(hw, DOVRA_TCTL, TCTL_ENABLE);
    dovra_flush(hw);
    VekDelayMilliseconds(kDrainMs);
    IssueReset(hw);

    if (hw->nvm.type == dovra_nvm_hardware_flash) {
        VekDelayMicroseconds(kBeforeReloadUs);
        dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_RELOAD_NVM);
        dovra_flush(hw);
    }
    dovra_status status = dovra_get_auto_rd_done_generic(hw);
    if (status != DOVRA_SUCCESS) return status;
    if (dovra_is_K361_or_K362(hw)) {
        dovra_clear_reg_bits(hw, DOVRA_EECD, DOVRA_EECD_REQUEST | DOVRA_EECD_GRANT);
    } else {
        VekDelayMilliseconds(kPhyConfigurationMs);
    }
    dovra_silence_interrupts(hw);

    if (hw->mac.type == dovra_K361) {
        status = dovra_check_alt_mac_addr_generic(hw);
        if (status != DOVRA_SUCCESS) return status;
        dovra_set_laa_state_K361(hw, true);
    }
    if (hw->phy.media_type == dovra_media_serdes) hw->mac.serdes_state = DOVRA_SERDES_DOWN;
    return DOVRA_SUCCESS;
}

void dovra_initialize_hw_bits_K361(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.keep_hw_bits) return;
    for (uint32_t reg : DOVRA_TXDCTL) dovra_set_reg_bits(hw, reg, DOVRA_TXDCTL_COUNT_DESCRIPTORS);
    uint32_t arbiter = dovra_read_reg(hw, DOVRA_TARC[0]) & ~DOVRA_TARC_MUST_BE_CLEAR;
    if (dovra_is_K361_or_K362(hw)) arbiter |= TARC0_SET_ON_K361;
    if (dovra_is_K364_or_K333(hw)) arbiter |= TARC0_SET_ON_K364;
    dovra_write_reg(hw, DOVRA_TARC[0], arbiter);

    if (dovra_is_K361_or_K362(hw)) {
        arbiter = dovra_read_reg(hw, DOVRA_TARC[1]) & ~TARC1_CLEAR_ON_K361;
        dovra_write_second_arbiter(hw, arbiter | TARC1_SET_ON_K361);
        if (hw->mac.type == dovra_K361) {
            dovra_set_reg_bits(hw, PACKET_BUFFER_CONTROL, PACKET_BUFFER_CONTROL_CORRECT_ERRORS);
        }
        dovra_clear_reg_bits(hw, DOVRA_CTRL_EXT, CTRL_EXT_DYNAMIC_DMA_CLOCK);
    } else {
        dovra_clear_reg_bits(hw, DOVRA_CTRL, CTRL_MUST_BE_CLEAR_FROM_K363);
        const uint32_t extended = dovra_read_reg(hw, DOVRA_CTRL_EXT);
        dovra_write_reg(hw, DOVRA_CTRL_EXT,
                        PutBits(extended, CTRL_EXT_LINK_MODE, kLinkModeFromK363));
    }

    if (dovra_is_K364_or_K333(hw)) {
        dovra_set_reg_bits(hw, DOVRA_PCIE_CONTROL, PCIE_CONTROL_SET_ON_K364);
        dovra_set_reg_bits(hw, PCIE_CONTROL_2, PCIE_CONTROL_2_SET_ON_K364);
    } else {
        dovra_set_reg_bits(hw, DOVRA_RFCTL, DOVRA_RFCTL_IGNORE_IPV6_EXTENSIONS);
    }
}

void dovra_clear_hw_cntrs_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_clear_counters_up_to(hw, DOVRA_COUNTERS::INTERRUPTS);
}

dovra_status dovra_init_hw_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_initialize_hw_bits_K361(hw);
    dovra_prepare_id_led(hw);
    dovra_trace("Initializing the IEEE VLAN");
    hw->mac.ops.clear_vfta(hw);
    dovra_init_rx_addrs_generic(hw,
                                hw->mac.rar_entry_count - (dovra_get_laa_state_K361(hw) ? 1 : 0));
    dovra_zero_multicast_table(hw, /*flush_each=*/false);
    const dovra_status status = hw->mac.ops.setup_link(hw);

    dovra_write_back_each_descriptor(hw, 0, DOVRA_TXDCTL_COUNT_DESCRIPTORS);
    if (hw->mac.type == dovra_K363) dovra_enable_tx_pkt_filtering_generic(hw);
    if (dovra_is_K363_to_K333(hw)) {
        dovra_set_reg_bits(hw, DOVRA_PCIE_CONTROL, PCIE_CONTROL_L1_WITHOUT_L0S);
    } else {
        dovra_write_back_each_descriptor(hw, 1, DOVRA_TXDCTL_COUNT_DESCRIPTORS);
    }
    dovra_clear_hw_cntrs_K361(hw);
    return status;
}

// The VLAN of the management firmware stays open.
void dovra_clear_vfta_K361(dovra_hw* hw) {
    VekTraceEntry();
    const uint16_t kept = dovra_is_K363_to_K333(hw) ? hw->fw_cookie.vlan_id : 0;
    for (uint32_t index = 0; index < DOVRA_VLAN_TABLE_WORDS; ++index) {
        const bool has_it = kept != 0 && index == GetBits(kept, VLAN_ID_WORD);
        dovra_write_reg_array(hw, DOVRA_VLAN_TABLE, index,
                              has_it ? 1u << GetBits(kept, VLAN_ID_BIT) : 0);
        dovra_flush(hw);
    }
}

bool dovra_check_mng_mode_K364(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t word = 0;
    return dovra_read_nvm_word(hw, DOVRA_NVM_INIT_CONTROL_2, &word) == DOVRA_SUCCESS &&
           GetBits(word, INIT_CONTROL_2_MANAGEABILITY) != 0;
}

// Without a link an LED of these types lights only when it is inverted.
dovra_status dovra_led_on_K364(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = hw->mac.ledctl_mode2;
    if ((dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP) == 0) {
        for (BIT_FIELD led : LED_BYTES) {
            if (GetBits(control, led) == LED_ON)
                control = PutBits(control, led, LED_ON | LED_INVERT);
        }
    }
    dovra_write_reg(hw, DOVRA_LEDCTL, control);
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_mac_addr_K361(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type == dovra_K361) {
        const dovra_status status = dovra_check_alt_mac_addr_generic(hw);
        if (status != DOVRA_SUCCESS) return status;
    }
    return dovra_read_mac_addr_generic(hw);
}

void ChooseMedia(dovra_hw* hw) {
    dovra_mac_ops& ops = hw->mac.ops;
    const bool fiber = std::ranges::count(kFiberDevices, hw->device_id) != 0;
    if (fiber || std::ranges::count(kSerdesDevices, hw->device_id) != 0) {
        hw->phy.media_type = fiber ? dovra_media_fiber : dovra_media_serdes;
        ops.check_for_link =
            fiber ? dovra_check_for_fiber_link_generic : dovra_check_for_serdes_link_K361;
        ops.get_link_up_info = dovra_get_speed_and_duplex_fiber_serdes_generic;
        ops.setup_physical_interface = dovra_setup_fiber_serdes_link_K361;
        return;
    }
    if (hw->device_id == VEK_DEVICE_K364_B1) hw->mac.special_device = true;
    hw->phy.media_type = dovra_media_copper;
    ops.check_for_link = dovra_check_for_copper_link_generic;
    ops.get_link_up_info = dovra_get_speed_and_duplex_copper_generic;
    ops.setup_physical_interface = dovra_setup_copper_link_K361;
}

// Old boot code leaves the semaphore taken. With two ports only the first set-up may free it:
// later the other port may really own it.
void FreeStaleSemaphore(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    if (dovra_is_K361_or_K362(hw)) {
        uint32_t second = 0;
        if (dovra_read_nvm_reg(hw, SWSM2, &second) != DOVRA_SUCCESS) return;
        if (second & SWSM2_WAS_SET_UP) return;
        dovra_write_reg(hw, SWSM2, second | SWSM2_WAS_SET_UP);
    }
    if (dovra_read_reg(hw, DOVRA_SWSM) & DOVRA_SWSM_SMBI)
        dovra_trace("Please update your K361 Netlaunch", function);
    dovra_give_back(hw, DOVRA_SWSM, DOVRA_SWSM_SMBI);
}

dovra_status dovra_init_mac_params_K361(dovra_hw* hw) {
    VekTraceEntry();
    ChooseMedia(hw);
    dovra_mac_info& mac = hw->mac;
    mac.mta_reg_count = 128;
    mac.rar_entry_count = 15;
    mac.asf_firmware_present = true;
    mac.adaptive_ifs = true;

    dovra_mac_ops& ops = mac.ops;
    ops.id_led_init = dovra_id_led_init_generic;
    ops.cleanup_led = dovra_cleanup_led_generic;
    ops.clear_hw_cntrs = dovra_clear_hw_cntrs_K361;
    ops.clear_vfta = dovra_clear_vfta_K361;
    ops.get_bus_info = dovra_get_bus_info_pcie_generic;
    ops.led_off = dovra_led_off_generic;
    ops.update_mc_addr_list = dovra_update_mc_addr_list_generic;
    ops.reset_hw = dovra_reset_hw_K361;
    ops.init_hw = dovra_init_hw_K361;
    ops.setup_link = dovra_setup_link_K361;
    ops.setup_led = dovra_setup_led_generic;
    ops.write_vfta = dovra_write_vfta_generic;
    ops.read_mac_addr = dovra_read_mac_addr_K361;
    if (dovra_is_K363_to_K333(hw)) ops.set_lan_id = dovra_set_lan_id_single_port;
    if (dovra_is_K364_or_K333(hw)) {
        ops.check_mng_mode = dovra_check_mng_mode_K364;
        ops.led_on = dovra_led_on_K364;
    } else {
        mac.has_fwsm = true;
        ops.blink_led = dovra_blink_led_generic;
        ops.check_mng_mode = dovra_check_mng_mode_generic;
        ops.led_on = dovra_led_on_generic;
    }
    // A K364 has no such semaphore, but KXB shows its mode in the same bits.
    if (mac.type == dovra_K363 || mac.type == dovra_K364) {
        mac.arc_subsystem_valid = GetBits(dovra_read_reg(hw, DOVRA_FWSM), DOVRA_FWSM_MODE) != 0;
    }

    FreeStaleSemaphore(hw);
    hw->dev_spec.K361.semaphore_timeouts = 0;
    return DOVRA_SUCCESS;
}

}  // namespace

bool dovra_get_laa_state_K361(dovra_hw* hw) {
    VekTraceEntry();
    return hw->mac.type == dovra_K361 && hw->dev_spec.K361.has_local_address;
}

void dovra_set_laa_state_K361(dovra_hw* hw, bool state) {
    VekTraceEntry();
    if (hw->mac.type != dovra_K361) return;
    hw->dev_spec.K361.has_local_address = state;
    if (state) (void)hw->mac.ops.rar_set(hw, hw->mac.addr, hw->mac.rar_entry_count - 1);
}

void dovra_init_function_pointers_K361(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_K361;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_K361;
    hw->phy.ops.init_phy_params = dovra_init_phy_params_K361;
}
