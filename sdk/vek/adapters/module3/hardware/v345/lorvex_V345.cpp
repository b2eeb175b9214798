/*
 * Fills the operation tables of the V345 family in layers: V345 on top of V344, V345EM on top of
 * V345, and the _a and _x variants on top of V345EM. Each layer calls the one below first and then
 * replaces or empties slots, so the order decides which routine wins. The PHY's init slot runs
 * later: it picks the register access, identifies the PHY or module, and chooses link and PHY
 * routines from the result. Device roles and media type steer most choices. Setting up a new SFP
 * module chooses the link routines again.
 */
#include "module3/hardware/v345/lorvex_V345.h"

#include "module3/hardware/common/lorvex_data_path.h"
#include "module3/hardware/common/lorvex_flow_control.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_multispeed_fiber.h"
#include "module3/hardware/lorvex_generations.h"
#include "module3/hardware/phy/lorvex_module.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v344/lorvex_V344_eeprom.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"
#include "module3/hardware/v345/lorvex_V345_access.h"
#include "module3/hardware/v345/lorvex_V345_copper.h"
#include "module3/hardware/v345/lorvex_V345_cs4227.h"
#include "module3/hardware/v345/lorvex_V345_eeprom.h"
#include "module3/hardware/v345/lorvex_V345_firmware.h"
#include "module3/hardware/v345/lorvex_V345_flow_control.h"
#include "module3/hardware/v345/lorvex_V345_link.h"
#include "module3/hardware/v345/lorvex_V345_m88.h"
#include "module3/hardware/v345/lorvex_V345_mac.h"
#include "module3/hardware/v345/lorvex_V345_roles.h"
#include "vek/pci_ids.h"

namespace {

using enum lorvex_role;

constexpr uint32_t MGMT_SELECT = 0x11178;
constexpr BIT_FIELD MGMT_SELECT_MDIO_ADDRESS = Bits(7, 3);
constexpr uint32_t MGMT_SELECT_MDIO_ACTIVE = 1u << 1;

constexpr uint32_t BUS_TYPE_INTERNAL = 4;
// Both cages hang on one I2C bus, so a port shuts the other one out.
constexpr uint32_t SFP_RESOURCES =
    LORVEX_RESOURCE_I2C | LORVEX_RESOURCE_PHY1 | LORVEX_RESOURCE_PHY0;

// Used only to word the trace in lorvex_read_mng_if_sel_v345em; roles without a row accept
// whatever value is read.
constexpr struct {
    lorvex_role Role;
    uint32_t Value;
} kExpectedSelections[] = {
    {A_KR, 0x0000'0500},
    {A_SFP_FIRST, 0x2000'0001},
    {A_SFP_SECOND, 0x2900'20FB},
};

// Has to run after the lower layers, which could otherwise fill these slots again.
void RemoveWhatEmbeddedMacsLack(lorvex_mac_ops* ops) {
    ops->get_thermal_sensor_data = nullptr;
    ops->init_thermal_sensor_thresh = nullptr;
    ops->bypass_rw = nullptr;
    ops->bypass_valid_rd = nullptr;
    ops->bypass_set = nullptr;
    ops->bypass_rd_eep = nullptr;
    ops->get_san_mac_addr = nullptr;
    ops->set_san_mac_addr = nullptr;
    ops->get_wwn_prefix = nullptr;
    ops->get_fcoe_boot_status = nullptr;
    ops->disable_sec_rx_path = nullptr;
    ops->enable_sec_rx_path = nullptr;
    ops->read_autoneg_control = nullptr;
    ops->write_autoneg_control = nullptr;
}

// Runs before the PHY is identified, so that the identification already finds the right access
// routines. Other roles keep the access they have.
void ChoosePhyAccess(lorvex_hw* hw) {
    lorvex_phy_info& phy = hw->phy;
    if (!lorvex_has_role(hw, A_COPPER_10G, A_SFP_SECOND, A_COPPER_1G)) return;
    phy.ops.read_phy_reg = lorvex_read_phy_reg_v345a;
    phy.ops.write_phy_reg = lorvex_write_phy_reg_v345a;
    // Nothing has asked for the port number yet when an adapter is opened.
    if (!lorvex_has_role(hw, A_SFP_SECOND)) hw->mac.ops.set_lan_id(hw);
    // Added to the mask, not assigned: a fiber port already has SFP_RESOURCES there, with the I2C
    // lines and both PHY bits. A copper port on lan_id 1 adds PHY1, on lan_id 0 PHY0.
    phy.phy_sync_mask |= hw->bus.lan_id != 0 ? LORVEX_RESOURCE_PHY1 : LORVEX_RESOURCE_PHY0;
    if (lorvex_has_role(hw, A_COPPER_1G)) {
        phy.ops.read_phy_reg_mdi = lorvex_read_phy_reg_mdi_22;
        phy.ops.write_phy_reg_mdi = lorvex_write_phy_reg_mdi_22;
    }
}

// Depends on phy.type as identify_phy has left it. A type without a case keeps its slots
// unchanged.
void ChooseByPhyType(lorvex_hw* hw) {
    lorvex_phy_ops& ops = hw->phy.ops;
    switch (hw->phy.type) {
        case LORVEX_PHY_INTERNAL_KR:
        case LORVEX_PHY_INTERNAL_KX4:
            ops.setup_phy_link = hw->phy.type == LORVEX_PHY_INTERNAL_KR
                                     ? lorvex_setup_kr_link_v345em
                                     : lorvex_setup_kx4_link_v345em;
            ops.read_phy_reg = lorvex_read_phy_reg_v345em;
            ops.write_phy_reg = lorvex_write_phy_reg_v345em;
            break;
        case LORVEX_PHY_EXTERNAL_T:
            ops.setup_internal_link = lorvex_setup_internal_phy_t_V345em;
            // Only the _x chip with fused revision 0 gets this routine; elsewhere the slot stays
            // as it was.
            if (hw->mac.type == lorvex_mac_V345EM_x && lorvex_fused_revision_v345em(hw) == 0) {
                ops.enter_lplu = lorvex_enter_lplu_t_V345em;
            }
            ops.handle_link_alarm = lorvex_handle_ext_phy_alarm_t_V345em;
            ops.reset_phy = lorvex_reset_phy_t_V345em;
            break;
        case LORVEX_PHY_SGMII:
            ops.setup_phy_link = nullptr;
            break;
        case LORVEX_PHY_M88:
            ops.setup_phy_link = lorvex_setup_phy_link_m88_v345em;
            ops.reset_phy = lorvex_reset_phy_m88_v345em;
            break;
    }
}

}  // namespace

lorvex_status lorvex_init_ops_V345(lorvex_hw* hw) {
    VekTraceEntry();
    // The status is kept for the end, so the slots below are filled even if the lower layer
    // reports a failure.
    const lorvex_status status = lorvex_init_ops_V344(hw);
    // Among other things this makes lorvex_poll_flash_update_done_V344 pause 150 ms between looks
    // instead of 5.
    if (hw->device_id == VEK_DEVICE_V345_B1) hw->mac.fixed_link_platform = true;

    lorvex_mac_ops& mac = hw->mac.ops;
    mac.dmac_config = lorvex_dmac_config_V345;
    mac.dmac_config_tcs = lorvex_dmac_config_tcs_V345;
    mac.dmac_update_tcs = lorvex_dmac_update_tcs_V345;
    mac.setup_eee = lorvex_setup_eee_V345;
    mac.set_source_address_pruning = lorvex_set_source_address_pruning_v345;
    mac.set_ethertype_anti_spoofing = lorvex_set_ethertype_anti_spoofing_V345;
    mac.get_user_priority_tc_map = lorvex_get_user_priority_tc_map_generic;
    mac.disable_mdd = lorvex_disable_mdd_V345;
    mac.enable_mdd = lorvex_enable_mdd_V345;
    mac.mdd_event = lorvex_mdd_event_V345;
    mac.restore_mdd_vf = lorvex_restore_mdd_vf_V345;
    mac.disable_rx = lorvex_disable_rx_v345;
    if (lorvex_has_role(hw, X_COPPER_FIRST, A_COPPER_10G)) {
        mac.led_on = lorvex_led_on_t_V345em;
        mac.led_off = lorvex_led_off_t_V345em;
    }

    lorvex_eeprom_ops& eeprom = hw->eeprom.ops;
    // Replaces the EEPROM operations of the V344 layer; word and buffer accesses now go through
    // the host interface.
    eeprom.init_params = lorvex_init_eeprom_params_V345;
    eeprom.calc_checksum = lorvex_calc_eeprom_checksum_V345;
    eeprom.read = lorvex_read_ee_hostif_V345;
    eeprom.read_buffer = lorvex_read_ee_hostif_buffer_V345;
    eeprom.write = lorvex_write_ee_hostif_V345;
    eeprom.write_buffer = lorvex_write_ee_hostif_buffer_V345;
    eeprom.update_checksum = lorvex_update_eeprom_checksum_V345;
    eeprom.validate_checksum = lorvex_validate_eeprom_checksum_V345;
    eeprom.get_protected_blocks = lorvex_get_protected_blocks_V345;
    return status;
}

lorvex_status lorvex_init_ops_V345EM(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_status status = lorvex_init_ops_V345(hw);
    lorvex_mac_ops& mac = hw->mac.ops;
    // Comes after lorvex_init_ops_V345 and before this layer's own slots are set.
    RemoveWhatEmbeddedMacsLack(&mac);
    hw->mac.fw_subsystem_valid = false;
    hw->bus.type = BUS_TYPE_INTERNAL;

    mac.get_bus_info = lorvex_get_bus_info_V345em;
    mac.get_media_type = lorvex_get_media_type_V345em;
    mac.setup_sfp = lorvex_setup_sfp_modules_V345em;
    mac.get_link_capabilities = lorvex_get_link_capabilities_V345em;
    mac.reset_hw = lorvex_reset_hw_V345em;
    mac.get_supported_physical_layer = lorvex_get_supported_physical_layer_V345em;
    // The slot must already hold this layer's routine, or the media type would be judged by the
    // rules of a lower layer.
    const bool copper = mac.get_media_type(hw) == LORVEX_MEDIA_COPPER;
    mac.setup_fc = copper ? lorvex_setup_fc_generic : lorvex_setup_fc_V345em;
    // lorvex_init_ops_V345 has set this slot for all roles; only these two keep it.
    if (!lorvex_has_role(hw, X_KR_SECOND, A_KR)) mac.setup_eee = nullptr;

    hw->phy.ops.init = lorvex_init_phy_ops_V345em;
    hw->phy.ops.identify_phy = lorvex_identify_phy_v345em;
    // Power control of the PHY stays available on copper ports only.
    if (!copper) hw->phy.ops.set_phy_power = nullptr;
    if (hw->device_id == VEK_DEVICE_V345X_B1 || hw->device_id == VEK_DEVICE_V345A_B1) {
        hw->mac.fixed_link_platform = true;
    }
    // Goes back to measuring the shadow RAM through the EEC register, while the other EEPROM slots
    // keep the V345 routines.
    hw->eeprom.ops.init_params = lorvex_init_eeprom_params_V344;
    return status;
}

lorvex_status lorvex_init_ops_V345EM_a(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_status status = lorvex_init_ops_V345EM(hw);
    lorvex_mac_ops& mac = hw->mac.ops;
    // The SGMII role reaches these registers directly, the other roles of this chip through the
    // host interface.
    if (lorvex_has_role(hw, A_SGMII)) {
        mac.read_mvrx_sb_reg = lorvex_read_mvrx_sb_reg_v345;
        mac.write_mvrx_sb_reg = lorvex_write_mvrx_sb_reg_v345;
    } else {
        mac.read_mvrx_sb_reg = lorvex_read_mvrx_sb_reg_hostif_v345a;
        mac.write_mvrx_sb_reg = lorvex_write_mvrx_sb_reg_hostif_v345a;
    }
    mac.acquire_swfw_sync = lorvex_acquire_swfw_sync_V345a;
    mac.release_swfw_sync = lorvex_release_swfw_sync_V345a;

    // Replaces the flow control chosen by lorvex_init_ops_V345EM. A copper port other than
    // A_COPPER_1G matches no branch and keeps lorvex_setup_fc_generic.
    const uint32_t media = mac.get_media_type(hw);
    if (media == LORVEX_MEDIA_FIBER) {
        mac.setup_fc = lorvex_setup_fc_fiber_v345em_a;
        mac.fc_autoneg = lorvex_fc_autoneg_fiber_v345em_a;
    } else if (media == LORVEX_MEDIA_BACKPLANE) {
        mac.setup_fc = lorvex_setup_fc_backplane_v345em_a;
        mac.fc_autoneg = lorvex_fc_autoneg_backplane_v345em_a;
    } else if (lorvex_has_role(hw, A_COPPER_1G)) {
        mac.setup_fc = lorvex_setup_fc_sgmii_v345em_a;
        mac.fc_autoneg = lorvex_fc_autoneg_sgmii_v345em_a;
    }
    return status;
}

// Adds direct sideband access, the V345em resource locking and the I2C link operations, each also
// in an unlocked form, with the CS4227 as the device they address.
lorvex_status lorvex_init_ops_V345EM_x(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_status status = lorvex_init_ops_V345EM(hw);
    lorvex_mac_ops& mac = hw->mac.ops;
    mac.read_mvrx_sb_reg = lorvex_read_mvrx_sb_reg_v345;
    mac.write_mvrx_sb_reg = lorvex_write_mvrx_sb_reg_v345;
    mac.acquire_swfw_sync = lorvex_acquire_swfw_sync_V345em;
    mac.release_swfw_sync = lorvex_release_swfw_sync_V345em;

    lorvex_link_ops& link = hw->link.ops;
    link.read_link = lorvex_read_i2c_combined_v345em;
    link.read_link_unlocked = lorvex_read_i2c_combined_unlocked_v345em;
    link.write_link = lorvex_write_i2c_combined_v345em;
    link.write_link_unlocked = lorvex_write_i2c_combined_unlocked_v345em;
    hw->link.addr = LORVEX_I2C_CS4227;
    return status;
}

// The order matters: resources and access routines first, then the identification that relies on
// them, then the slots that depend on its result.
lorvex_status lorvex_init_phy_ops_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_phy_info& phy = hw->phy;
    if (hw->mac.ops.get_media_type(hw) == LORVEX_MEDIA_FIBER) {
        // Assigned before ChoosePhyAccess, which only adds bits; the other way round its bit would
        // be overwritten.
        phy.phy_sync_mask = SFP_RESOURCES;
        lorvex_init_sdp_pins_v345em(hw);
        phy.ops.identify_sfp = lorvex_identify_sfp_module_V345em;
    }
    ChoosePhyAccess(hw);
    // A failure here does not stop the set-up. The remaining slots are still chosen, and the
    // status is returned at the end.
    const lorvex_status status = phy.ops.identify_phy(hw);
    lorvex_init_mac_link_ops_V345em(hw);
    // A recognised module has no PHY reset. ChooseByPhyType runs afterwards and sets the slot
    // again for an external T or M88 PHY.
    if (phy.module_type != LORVEX_MODULE_UNKNOWN) phy.ops.reset_phy = nullptr;
    ChooseByPhyType(hw);
    return status;
}

// Only assigns slots from media type, role and MAC type, so it can be repeated whenever a module
// is set up. Media without a case keep their routines.
void lorvex_init_mac_link_ops_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_mac_ops& mac = hw->mac.ops;
    switch (mac.get_media_type(hw)) {
        case LORVEX_MEDIA_FIBER:
            // The laser slots are emptied, and both speed selection and link set-up get routines
            // of their own.
            mac.disable_tx_laser = nullptr;
            mac.enable_tx_laser = nullptr;
            mac.flap_tx_laser = nullptr;
            mac.setup_link = lorvex_setup_mac_link_multispeed_fiber;
            mac.set_rate_select_speed = lorvex_set_soft_rate_select_speed;
            mac.setup_mac_link = lorvex_has_role(hw, A_SFP_FIRST, A_SFP_SECOND)
                                     ? lorvex_setup_mac_link_sfp_v345a
                                     : lorvex_setup_mac_link_sfp_v345em;
            break;
        case LORVEX_MEDIA_COPPER:
            mac.setup_link = lorvex_has_role(hw, A_COPPER_1G) ? lorvex_setup_sgmii_ext_phy_v345em_a
                                                              : lorvex_setup_mac_link_t_V345em;
            if (hw->mac.type == lorvex_mac_V345EM_x) mac.check_link = lorvex_check_link_t_V345em;
            break;
        case LORVEX_MEDIA_BACKPLANE:
            // The other backplane roles keep the setup_link they already have.
            if (lorvex_has_role(hw, A_SGMII)) mac.setup_link = lorvex_setup_sgmii_v345em_a;
            break;
    }
}

lorvex_status lorvex_identify_phy_v345em(lorvex_hw* hw) {
    // The port number and the management selection come first; on the _a chip the latter can
    // supply the MDIO address that a copper PHY is then identified with.
    hw->mac.ops.set_lan_id(hw);
    (void)lorvex_read_mng_if_sel_v345em(hw);
    switch (lorvex_role_of(hw)) {
        case X_KR_FIRST:
        case X_KR_SECOND:
        case A_KR:
            hw->phy.type = LORVEX_PHY_INTERNAL_KR;
            break;
        case X_KX4:
            hw->phy.type = LORVEX_PHY_INTERNAL_KX4;
            break;
        case X_SFP:
            // The pins and the CS4227 are dealt with before the module is identified.
            lorvex_init_sdp_pins_v345em(hw);
            lorvex_check_cs4227(hw);
            return lorvex_identify_module_generic(hw);
        case A_SFP_FIRST:
            return lorvex_identify_module_generic(hw);
        case A_SFP_SECOND: {
            const lorvex_status status = lorvex_identify_module_generic(hw);
            // The failure is also recorded in phy.type, where code that never sees this status can
            // find it.
            if (status != LORVEX_SUCCESS) hw->phy.type = LORVEX_PHY_MODULE_UNIDENTIFIED;
            return status;
        }
        case X_COPPER_FIRST:
        case X_COPPER_SECOND:
        case A_COPPER_10G:
        case A_COPPER_1G:
            return lorvex_identify_phy_generic(hw);
        // Nothing is identified for these roles: phy.type stays as it was and the call succeeds.
        case A_SGMII:
        case A_FIBER_FIRST:
        case A_FIBER_SECOND:
        case NONE:
            break;
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_read_mng_if_sel_v345em(lorvex_hw* hw) {
    const uint32_t selection = lorvex_read_reg(hw, MGMT_SELECT);
    hw->phy.mgmt_phy_select = selection;
    // Only the _a chip takes its MDIO address from here, and only with bit 1 set. Of the expected
    // values, 0x290020FB has that bit; 0x00000500 and 0x20000001 do not, so mdio_addr is left
    // alone.
    if (hw->mac.type == lorvex_mac_V345EM_a && (selection & MGMT_SELECT_MDIO_ACTIVE)) {
        hw->phy.mdio_addr = GetBits(selection, MGMT_SELECT_MDIO_ADDRESS);
    }
    bool fits = true;
    for (const auto& expected : kExpectedSelections) {
        if (lorvex_has_role(hw, expected.Role)) fits = selection == expected.Value;
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE,
                  fits ? "%s: NW_MNG_IF_SEL value: 0x%08X for device: 0x%04X\n"
                       : "%s: Invalid NW_MNG_IF_SEL: 0x%08X for device: 0x%04X\n",
                  __func__, selection, hw->device_id);
    // An unexpected value changes only the trace message and is not an error.
    return LORVEX_SUCCESS;
}

// Judges the module type found by an earlier identification and does not ask the module itself.
// *passive_cable is written only on success, so callers set it beforehand.
lorvex_status lorvex_supported_sfp_modules_V345em(lorvex_hw* hw, bool* passive_cable) {
    VekTraceEntry();
    switch (hw->phy.module_type) {
        case LORVEX_MODULE_PASSIVE_PORT0:
        case LORVEX_MODULE_PASSIVE_PORT1:
            *passive_cable = true;
            return LORVEX_SUCCESS;
        case LORVEX_MODULE_SR_LR_PORT0:
        case LORVEX_MODULE_SR_LR_PORT1:
        case LORVEX_MODULE_ACTIVE_PORT0:
        case LORVEX_MODULE_ACTIVE_PORT1:
        case LORVEX_MODULE_1G_SX_PORT0:
        case LORVEX_MODULE_1G_SX_PORT1:
        case LORVEX_MODULE_1G_LX_PORT0:
        case LORVEX_MODULE_1G_LX_PORT1:
            *passive_cable = false;
            return LORVEX_SUCCESS;
        // An empty cage gets a status of its own; types not listed, the unknown one included, end
        // as unsupported.
        case LORVEX_MODULE_ABSENT:
            return LORVEX_FAIL_MODULE_ABSENT;
    }
    return LORVEX_FAIL_MODULE_UNSUPPORTED;
}

lorvex_status lorvex_identify_sfp_module_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    // Leaves the type in phy.module_type, which the check below reads. Whether the cable is
    // passive does not matter here.
    const lorvex_status status = lorvex_identify_module_generic(hw);
    if (status != LORVEX_SUCCESS) return status;
    bool passive_cable = false;
    return lorvex_supported_sfp_modules_V345em(hw, &passive_cable);
}

lorvex_status lorvex_setup_sfp_modules_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    bool passive_cable = false;
    // An absent or unsupported module ends the set-up before any slot is changed.
    const lorvex_status status = lorvex_supported_sfp_modules_V345em(hw, &passive_cable);
    if (status != LORVEX_SUCCESS) return status;
    // The link routines are chosen afresh, and the PHY reset is dropped, as in
    // lorvex_init_phy_ops_V345em for a known module.
    lorvex_init_mac_link_ops_V345em(hw);
    hw->phy.ops.reset_phy = nullptr;
    return LORVEX_SUCCESS;
}
