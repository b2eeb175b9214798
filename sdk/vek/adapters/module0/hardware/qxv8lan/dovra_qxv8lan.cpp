// The chipset LAN's parameters and tables of operations, and the search for its PHY.
#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_led.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_pages.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_status.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_filters.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_led.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_link.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_mac.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_nvm.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_phy_reset.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_power.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_workarounds.h"

namespace {

constexpr uint32_t PCI_REVISION = 0x08;
constexpr BIT_FIELD PCI_REVISION_OF_RQK = Bits(7, 0);
constexpr BIT_FIELD PCI_REVISION_OF_ZWB = Bits(3, 0);

constexpr uint16_t kAllUpTo100 = 0x0F;
constexpr uint16_t kAllUpTo1000 = 0x2F;
constexpr uint32_t kTaggedFrameBytes = 1522;
constexpr uint32_t kIdOfIdleBus = 0xFFFF'FFF0;
constexpr uint32_t kIdReads = 100;
constexpr uint32_t kIdPauseUs = 1'000;
constexpr dovra_bus_width kOneLane{1};

uint16_t ReceiveAddressesOf(dovra_mac_type type) {
    if (type == dovra_qxv8lan) return 6;
    if (type == dovra_zwb2lan) return 5;
    return type >= dovra_zwb_dmk ? 12 : 7;
}

dovra_status dovra_get_bus_info_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = dovra_get_bus_info_pcie_generic(hw);
    if (hw->bus.width == dovra_width_unknown) hw->bus.width = kOneLane;
    return status;
}

void InstallQxvMacOps(dovra_mac_ops& ops) {
    ops.id_led_init = dovra_id_led_init_generic;
    ops.blink_led = dovra_blink_led_generic;
    ops.check_mng_mode = dovra_check_mng_mode_qxv8lan;
    ops.cleanup_led = dovra_cleanup_led_qxv8lan;
    ops.led_on = dovra_led_on_qxv8lan;
    ops.led_off = dovra_led_off_qxv8lan;
    ops.setup_led = dovra_setup_led_generic;
}

void InstallZwbMacOps(dovra_mac_ops& ops, dovra_mac_type type) {
    ops.id_led_init = dovra_id_led_init_zwblan;
    ops.check_mng_mode = dovra_check_mng_mode_zwblan;
    ops.cleanup_led = dovra_cleanup_led_zwblan;
    ops.led_on = dovra_led_on_zwblan;
    ops.led_off = dovra_led_off_zwblan;
    ops.setup_led = dovra_setup_led_zwblan;
    if (type >= dovra_zwb2lan) ops.update_mc_addr_list = dovra_update_mc_addr_list_zwb2lan;
    if (type == dovra_zwb2lan) ops.rar_set = dovra_rar_set_zwb2lan;
    if (type >= dovra_zwb_dmk) {
        ops.rar_set = dovra_rar_set_zwb_dmk;
        ops.setup_physical_interface = dovra_setup_copper_link_zwb_dmk;
        ops.set_obff_timer = dovra_set_obff_timer_zwb_dmk;
    }
}

dovra_status dovra_init_mac_params_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_mac_info& mac = hw->mac;
    hw->phy.media_type = dovra_media_copper;
    mac.mta_reg_count = 32;
    mac.rar_entry_count = ReceiveAddressesOf(mac.type);
    mac.asf_firmware_present = true;
    mac.has_fwsm = true;
    mac.arc_subsystem_valid = false;
    mac.adaptive_ifs = true;
    if (mac.max_frame_size == 0) mac.max_frame_size = kTaggedFrameBytes;

    mac.ops.check_for_link = dovra_check_for_copper_link_qxv8lan;
    mac.ops.clear_hw_cntrs = dovra_clear_hw_cntrs_qxv8lan;
    mac.ops.get_bus_info = dovra_get_bus_info_qxv8lan;
    mac.ops.set_lan_id = dovra_set_lan_id_single_port;
    mac.ops.get_link_up_info = dovra_get_link_up_info_qxv8lan;
    mac.ops.update_mc_addr_list = dovra_update_mc_addr_list_generic;
    mac.ops.reset_hw = dovra_reset_hw_qxv8lan;
    mac.ops.init_hw = dovra_init_hw_qxv8lan;
    mac.ops.setup_link = dovra_setup_link_qxv8lan;
    mac.ops.setup_physical_interface = dovra_setup_copper_link_qxv8lan;
    if (mac.type < dovra_zwblan) {
        InstallQxvMacOps(mac.ops);
    } else {
        InstallZwbMacOps(mac.ops, mac.type);
        uint16_t word = 0;
        dovra_read_pci_cfg(hw, PCI_REVISION, &word);
        hw->revision_id = static_cast<uint8_t>(
            GetBits(word, mac.type == dovra_zwb_rqk ? PCI_REVISION_OF_RQK : PCI_REVISION_OF_ZWB));
    }

    if (mac.type == dovra_qxv8lan) dovra_set_vlsk_lock_loss_workaround_qxv8lan(hw, true);
    if (hw->device_id == VEK_DEVICE_QXV9_B1 || hw->device_id == VEK_DEVICE_QXV10_B1)
        mac.special_device = true;
    return DOVRA_SUCCESS;
}

void StartPhyParams(dovra_phy_info& phy) {
    phy.addr = 1;
    phy.reset_assert_us = 100;
    phy.ops.acquire = dovra_acquire_swflag_qxv8lan;
    phy.ops.release = dovra_release_swflag_qxv8lan;
    phy.ops.check_reset_block = dovra_check_reset_block_qxv8lan;
    phy.ops.get_cfg_done = dovra_get_cfg_done_qxv8lan;
    phy.ops.phy_hw_reset = dovra_phy_hw_reset_qxv8lan;
    phy.ops.power_up = dovra_phy_copper_power_up;
    phy.ops.power_down = dovra_copper_power_down_qxv8lan;
}

void InstallM88Ops(dovra_phy_ops& ops) {
    ops.get_phy_info = dovra_get_phy_info_m88;
    ops.check_polarity = dovra_check_polarity_m88;
    ops.force_speed_duplex = dovra_phy_force_speed_duplex_m88;
}

void InstallQnlAccessors(dovra_phy_ops& ops) {
    ops.read_reg = dovra_read_phy_reg_qnl;
    ops.write_reg = dovra_write_phy_reg_qnl;
}

dovra_status AdoptQxvPhy(dovra_phy_info& phy) {
    const dovra_phy_type type = dovra_phy_type_for_id(phy.id);
    if (type == dovra_phy_ovq3) {
        phy.ops.read_reg_locked = dovra_read_phy_reg_ovq_locked;
        phy.ops.write_reg_locked = dovra_write_phy_reg_ovq_locked;
        phy.ops.get_phy_info = dovra_get_phy_info_ovq;
        phy.ops.check_polarity = dovra_check_polarity_ovq;
        phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_ovq;
    } else if (type == dovra_phy_yal) {
        phy.ops.get_phy_info = dovra_get_phy_info_yal;
        phy.ops.check_polarity = dovra_check_polarity_yal;
        phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_yal;
    } else if (type == dovra_phy_qnl) {
        InstallQnlAccessors(phy.ops);
        InstallM88Ops(phy.ops);
        phy.ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    } else {
        return DOVRA_FAIL_PHY;
    }
    phy.type = type;
    phy.autoneg_allowed = type == dovra_phy_yal ? kAllUpTo100 : kAllUpTo1000;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_phy_params_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    StartPhyParams(phy);
    phy.ops.get_cable_length = dovra_get_cable_length_ovq_2;
    phy.ops.read_reg = dovra_read_phy_reg_ovq;
    phy.ops.write_reg = dovra_write_phy_reg_ovq;
    phy.ops.set_d0_lplu_state = dovra_set_d0_lplu_state_qxv8lan;
    phy.ops.set_d3_lplu_state = dovra_set_d3_lplu_state_qxv8lan;

    dovra_status status = dovra_scan_phy_address(hw);
    if (status != DOVRA_SUCCESS) {
        InstallQnlAccessors(phy.ops);
        status = dovra_scan_phy_address(hw);
    }
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "Cannot determine PHY addr. Erroring out");

    phy.id = 0;
    (void)VekPoll(POLL_ORDER::PAUSE_THEN_READ, kIdReads, kIdPauseUs, [&] {
        status = dovra_get_phy_id(hw);
        return status != DOVRA_SUCCESS || dovra_phy_type_for_id(phy.id) != dovra_phy_unknown;
    });
    return status != DOVRA_SUCCESS ? status : AdoptQxvPhy(phy);
}

// Only the first ZWB may have a PHY that does without the slow mode.
dovra_status ReadPymId(dovra_hw* hw) {
    if (hw->mac.type == dovra_zwblan) {
        const dovra_status status = dovra_get_phy_id(hw);
        if (status != DOVRA_SUCCESS || (hw->phy.id != 0 && hw->phy.id != kIdOfIdleBus))
            return status;
    }
    const dovra_status status = dovra_set_mdio_slow_mode_pym(hw);
    return status != DOVRA_SUCCESS ? status : dovra_get_phy_id(hw);
}

dovra_status dovra_init_phy_params_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    StartPhyParams(phy);
    phy.autoneg_allowed = kAllUpTo1000;
    phy.ops.set_page = dovra_set_page_ovq;
    phy.ops.read_reg = dovra_read_phy_reg_pym;
    phy.ops.read_reg_locked = dovra_read_phy_reg_pym_locked;
    phy.ops.read_reg_page = dovra_read_phy_reg_page_pym;
    phy.ops.write_reg = dovra_write_phy_reg_pym;
    phy.ops.write_reg_locked = dovra_write_phy_reg_pym_locked;
    phy.ops.write_reg_page = dovra_write_phy_reg_page_pym;
    phy.ops.set_d0_lplu_state = dovra_set_lplu_state_zwblan;
    phy.ops.set_d3_lplu_state = dovra_set_lplu_state_zwblan;

    phy.id = 0;
    dovra_status status = dovra_init_phy_workarounds_zwblan(hw);
    if (status == DOVRA_SUCCESS && phy.id == 0) status = ReadPymId(hw);
    if (status != DOVRA_SUCCESS) return status;

    phy.type = dovra_phy_type_for_id(phy.id);
    if (!dovra_has_pym_phy(hw)) return DOVRA_FAIL_PHY;
    if (phy.type == dovra_phy_K368) {
        InstallM88Ops(phy.ops);
        phy.ops.get_cable_length = dovra_get_cable_length_m88;
    } else {
        phy.ops.get_phy_info = dovra_get_phy_info_K367;
        phy.ops.check_polarity = dovra_check_polarity_K367;
        phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_K367;
        phy.ops.get_cable_length = dovra_get_cable_length_K367;
        phy.ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    }
    return DOVRA_SUCCESS;
}

}  // namespace

void dovra_init_function_pointers_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_qxv8lan;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_qxv8lan;
    if (hw->mac.type < dovra_qxv8lan || hw->mac.type > dovra_zwb_rqk) return;
    hw->phy.ops.init_phy_params =
        hw->mac.type < dovra_zwblan ? dovra_init_phy_params_qxv8lan : dovra_init_phy_params_zwblan;
}
