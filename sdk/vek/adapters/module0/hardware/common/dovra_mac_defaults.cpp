/*
 * Fills the table of MAC operations with shared working routines where these exist and with
 * do-nothing functions elsewhere, so that the slots set here can be called before a controller
 * puts its own in. The do-nothing functions differ in signature because each must match the type
 * of its slot.
 */
#include "module0/hardware/common/dovra_mac_defaults.h"

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_mac.h"
#include "vek/os.h"

// Overwrites the slots without looking at them, so it has to run before a controller installs its
// own functions.
void dovra_init_mac_ops_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_mac_ops& ops = hw->mac.ops;
    ops.init_mac_params = dovra_null_ops_generic;
    ops.blink_led = dovra_null_ops_generic;
    ops.check_mng_mode = dovra_null_mng_mode;
    ops.check_for_link = dovra_null_ops_generic;
    ops.cleanup_led = dovra_null_ops_generic;
    ops.clear_hw_cntrs = dovra_null_mac_generic;
    ops.clear_vfta = dovra_null_mac_generic;
    ops.get_bus_info = dovra_null_ops_generic;
    // A working default that takes the controller to be on PCI Express.
    ops.set_lan_id = dovra_set_lan_id_multi_port_pcie;
    ops.get_link_up_info = dovra_null_link_info;
    ops.led_on = dovra_null_ops_generic;
    ops.led_off = dovra_null_ops_generic;
    ops.update_mc_addr_list = dovra_null_update_mc;
    ops.reset_hw = dovra_null_ops_generic;
    ops.init_hw = dovra_null_ops_generic;
    ops.setup_link = dovra_null_ops_generic;
    ops.setup_physical_interface = dovra_null_ops_generic;
    ops.setup_led = dovra_null_ops_generic;
    ops.write_vfta = dovra_null_write_vfta;
    ops.config_collision_dist = dovra_config_collision_dist_generic;
    ops.rar_set = dovra_rar_set_generic;
    ops.read_mac_addr = dovra_read_mac_addr_generic;
    // The strict check. A PHY that crosses over at a forced speed needs
    // dovra_validate_mdi_setting_crossover_generic here.
    ops.validate_mdi_setting = dovra_validate_mdi_setting_generic;
    ops.get_mac_addr = dovra_get_mac_addr_generic;
    ops.set_obff_timer = dovra_null_set_obff_timer;
}

// Callers cannot tell this from work done: while it sits in reset_hw, dovra_stop_adapter masks the
// interrupts and sets its flag, but nothing is reset.
dovra_status dovra_null_ops_generic(dovra_hw* hw) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

void dovra_null_mac_generic(dovra_hw* hw) { VekTraceEntry(); }

// Success does not mean that speed and duplex were written, so the caller must give them values
// beforehand.
dovra_status dovra_null_link_info(dovra_hw* hw, uint16_t* speed, uint16_t* duplex) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

bool dovra_null_mng_mode(dovra_hw* hw) {
    VekTraceEntry();
    return false;
}

void dovra_null_update_mc(dovra_hw* hw, const uint8_t* addresses, uint32_t count) {
    VekTraceEntry();
}

void dovra_null_write_vfta(dovra_hw* hw, uint32_t index, uint32_t value) { VekTraceEntry(); }

// Not part of the defaults above, where rar_set gets a working routine; a controller has to be
// given this one explicitly.
dovra_status dovra_null_rar_set(dovra_hw* hw, const uint8_t* address, uint32_t index) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_null_set_obff_timer(dovra_hw* hw, uint32_t value) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

// Also outside the defaults. The caller's buffer keeps its old contents.
void dovra_null_mac_addr(dovra_hw* hw, uint8_t* address) { VekTraceEntry(); }
