/*
 * Gives callers one set of functions for the MAC, PHY, link and EEPROM operations whose
 * implementations are held as function pointers, or slots, in hw. As a rule a function with a
 * status goes through Call, which answers LORVEX_NOT_IMPLEMENTED for an empty slot, while one
 * without a status does nothing or returns a fixed value. A few do more: the reset clears the
 * stored address, and PHY register access first identifies the PHY. The slots must have been
 * filled beforehand, and hw itself is not tested for null.
 */
#include "module3/hardware/lorvex_api.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_pba.h"

namespace {

// Output pointers are handed on as they are. With an empty slot nothing is written through them,
// so callers must look at the status before they use an output.
template <typename SLOT, typename... ARGUMENTS>
lorvex_status Call(SLOT slot, ARGUMENTS... arguments) {
    return slot != nullptr ? slot(arguments...) : LORVEX_NOT_IMPLEMENTED;
}

}  // namespace

lorvex_status lorvex_init_hw(lorvex_hw* hw) { return Call(hw->mac.ops.init_hw, hw); }

// The stored address is gone after this call whatever it returns, even with an empty slot; a
// caller that still needs it must copy it first.
lorvex_status lorvex_reset_hw(lorvex_hw* hw) {
    std::ranges::fill(hw->mac.addr, 0);  // else it would override a new one from the NVM
    return Call(hw->mac.ops.reset_hw, hw);
}

lorvex_status lorvex_start_hw(lorvex_hw* hw) { return Call(hw->mac.ops.start_hw, hw); }

lorvex_status lorvex_clear_hw_cntrs(lorvex_hw* hw) { return Call(hw->mac.ops.clear_hw_cntrs, hw); }

// Like the other functions here that return nothing, it skips an empty slot without notice, so a
// caller cannot learn whether anything was done.
void lorvex_enable_relaxed_ordering(lorvex_hw* hw) {
    if (hw->mac.ops.enable_relaxed_ordering != nullptr) hw->mac.ops.enable_relaxed_ordering(hw);
}

// 0 is the answer for an empty slot; no status tells it from a 0 that the slot itself returned.
uint32_t lorvex_get_media_type(lorvex_hw* hw) {
    return hw->mac.ops.get_media_type != nullptr ? hw->mac.ops.get_media_type(hw) : 0;
}

// Answers 0 for an empty slot, as lorvex_get_media_type does.
uint32_t lorvex_get_supported_physical_layer(lorvex_hw* hw) {
    return hw->mac.ops.get_supported_physical_layer != nullptr
               ? hw->mac.ops.get_supported_physical_layer(hw)
               : 0;
}

lorvex_status lorvex_get_mac_addr(lorvex_hw* hw, uint8_t* address) {
    return Call(hw->mac.ops.get_mac_addr, hw, address);
}

// With lorvex_get_san_mac_addr_generic in the slot, success does not mean that there is an
// address: the caller has to compare the bytes with six times 0xFF.
lorvex_status lorvex_get_san_mac_addr(lorvex_hw* hw, uint8_t* address) {
    return Call(hw->mac.ops.get_san_mac_addr, hw, address);
}

// With the generic function in the slot the EEPROM checksum is out of date afterwards, and
// lorvex_update_eeprom_checksum has to follow.
lorvex_status lorvex_set_san_mac_addr(lorvex_hw* hw, const uint8_t* address) {
    return Call(hw->mac.ops.set_san_mac_addr, hw, address);
}

// The generic function gives success and 0 for an unreadable word, whereas an empty slot leaves
// *capabilities untouched.
lorvex_status lorvex_get_device_caps(lorvex_hw* hw, uint16_t* capabilities) {
    return Call(hw->mac.ops.get_device_caps, hw, capabilities);
}

// An empty slot leaves both prefixes as they were; the 0xFFFF for an absent prefix comes from the
// generic function, not from here.
lorvex_status lorvex_get_wwn_prefix(lorvex_hw* hw, uint16_t* node_prefix, uint16_t* port_prefix) {
    return Call(hw->mac.ops.get_wwn_prefix, hw, node_prefix, port_prefix);
}

// Even after success the generic function may have left 0xFFFF, so the caller has three values to
// tell apart.
lorvex_status lorvex_get_fcoe_boot_status(lorvex_hw* hw, uint16_t* boot_status) {
    return Call(hw->mac.ops.get_fcoe_boot_status, hw, boot_status);
}

lorvex_status lorvex_get_bus_info(lorvex_hw* hw) { return Call(hw->mac.ops.get_bus_info, hw); }

lorvex_status lorvex_stop_adapter(lorvex_hw* hw) { return Call(hw->mac.ops.stop_adapter, hw); }

lorvex_status lorvex_read_analog_reg8(lorvex_hw* hw, uint32_t reg, uint8_t* value) {
    return Call(hw->mac.ops.read_analog_reg8, hw, reg, value);
}

lorvex_status lorvex_write_analog_reg8(lorvex_hw* hw, uint32_t reg, uint8_t value) {
    return Call(hw->mac.ops.write_analog_reg8, hw, reg, value);
}

lorvex_status lorvex_enable_rx_dma(lorvex_hw* hw, uint32_t receive_control) {
    return Call(hw->mac.ops.enable_rx_dma, hw, receive_control);
}

// LORVEX_NOT_IMPLEMENTED means that nothing was disabled, so the status has to be checked before
// relying on a stopped path.
lorvex_status lorvex_disable_sec_rx_path(lorvex_hw* hw) {
    return Call(hw->mac.ops.disable_sec_rx_path, hw);
}

lorvex_status lorvex_enable_sec_rx_path(lorvex_hw* hw) {
    return Call(hw->mac.ops.enable_sec_rx_path, hw);
}

// Anything but LORVEX_SUCCESS means that the resources are not held, and that includes
// LORVEX_NOT_IMPLEMENTED from an empty slot. After a success, release the same bits.
lorvex_status lorvex_acquire_swfw_semaphore(lorvex_hw* hw, uint32_t resources) {
    return Call(hw->mac.ops.acquire_swfw_sync, hw, resources);
}

// Call it just for bits that were acquired: lorvex_release_swfw_sync does not look at who holds
// the bits it is given, so it could free those of another owner.
void lorvex_release_swfw_semaphore(lorvex_hw* hw, uint32_t resources) {
    if (hw->mac.ops.release_swfw_sync != nullptr) hw->mac.ops.release_swfw_sync(hw, resources);
}

void lorvex_init_swfw_sync(lorvex_hw* hw) {
    if (hw->mac.ops.init_swfw_sync != nullptr) hw->mac.ops.init_swfw_sync(hw);
}

// The three laser functions have a slot each and skip it if empty, so callers need not ask first
// whether the adapter provides it.
void lorvex_disable_tx_laser(lorvex_hw* hw) {
    if (hw->mac.ops.disable_tx_laser != nullptr) hw->mac.ops.disable_tx_laser(hw);
}

void lorvex_enable_tx_laser(lorvex_hw* hw) {
    if (hw->mac.ops.enable_tx_laser != nullptr) hw->mac.ops.enable_tx_laser(hw);
}

void lorvex_flap_tx_laser(lorvex_hw* hw) {
    if (hw->mac.ops.flap_tx_laser != nullptr) hw->mac.ops.flap_tx_laser(hw);
}

// Independent of lorvex_setup_mac_link: if this slot is empty, the call does not fall back on the
// other one.
lorvex_status lorvex_setup_link(lorvex_hw* hw, uint32_t speeds, bool wait) {
    return Call(hw->mac.ops.setup_link, hw, speeds, wait);
}

lorvex_status lorvex_setup_mac_link(lorvex_hw* hw, uint32_t speeds, bool wait) {
    return Call(hw->mac.ops.setup_mac_link, hw, speeds, wait);
}

// Neither *speed nor *link_up is written if the slot is empty, so a link_up left over from an
// earlier call must not be taken for an answer.
lorvex_status lorvex_check_link(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait) {
    return Call(hw->mac.ops.check_link, hw, speed, link_up, wait);
}

// Both outputs keep their old values if the slot is empty.
lorvex_status lorvex_get_link_capabilities(lorvex_hw* hw, uint32_t* speeds, bool* autoneg) {
    return Call(hw->mac.ops.get_link_capabilities, hw, speeds, autoneg);
}

void lorvex_set_rate_select_speed(lorvex_hw* hw, uint32_t speed) {
    if (hw->mac.ops.set_rate_select_speed != nullptr) hw->mac.ops.set_rate_select_speed(hw, speed);
}

// The LED number goes to the slot unchecked, as in the other three LED functions.
lorvex_status lorvex_led_on(lorvex_hw* hw, uint32_t led) {
    return Call(hw->mac.ops.led_on, hw, led);
}

lorvex_status lorvex_led_off(lorvex_hw* hw, uint32_t led) {
    return Call(hw->mac.ops.led_off, hw, led);
}

lorvex_status lorvex_blink_led_start(lorvex_hw* hw, uint32_t led) {
    return Call(hw->mac.ops.blink_led_start, hw, led);
}

lorvex_status lorvex_blink_led_stop(lorvex_hw* hw, uint32_t led) {
    return Call(hw->mac.ops.blink_led_stop, hw, led);
}

// The index is not compared with lorvex_get_num_rar_entries here; the slot gets it as the caller
// gave it.
lorvex_status lorvex_set_rar(lorvex_hw* hw, uint32_t index, const uint8_t* address, uint32_t pool,
                             uint32_t enable) {
    return Call(hw->mac.ops.set_rar, hw, index, address, pool, enable);
}

lorvex_status lorvex_clear_rar(lorvex_hw* hw, uint32_t index) {
    return Call(hw->mac.ops.clear_rar, hw, index);
}

// There is no index to pass and none comes back: the choice of the entry is left to the slot.
lorvex_status lorvex_insert_mac_addr(lorvex_hw* hw, const uint8_t* address, uint32_t pool) {
    return Call(hw->mac.ops.insert_mac_addr, hw, address, pool);
}

lorvex_status lorvex_set_quvix(lorvex_hw* hw, uint32_t index, uint32_t pool) {
    return Call(hw->mac.ops.set_quvix, hw, index, pool);
}

// Takes no index, unlike lorvex_set_quvix, so the slot itself has to know which entry is meant.
lorvex_status lorvex_set_quvix_san_mac(lorvex_hw* hw, uint32_t pool) {
    return Call(hw->mac.ops.set_quvix_san_mac, hw, pool);
}

lorvex_status lorvex_clear_quvix(lorvex_hw* hw, uint32_t index, uint32_t pool) {
    return Call(hw->mac.ops.clear_quvix, hw, index, pool);
}

lorvex_status lorvex_init_rx_addrs(lorvex_hw* hw) { return Call(hw->mac.ops.init_rx_addrs, hw); }

// The list is walked by the slot with the help of `next`; with an empty slot neither is touched.
lorvex_status lorvex_update_uc_addr_list(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                         lorvex_address_iterator* next) {
    return Call(hw->mac.ops.update_uc_addr_list, hw, list, count, next);
}

// `clear` has no counterpart in the unicast function above; it is passed on and has no effect
// here.
lorvex_status lorvex_update_mc_addr_list(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                         lorvex_address_iterator* next, bool clear) {
    return Call(hw->mac.ops.update_mc_addr_list, hw, list, count, next, clear);
}

lorvex_status lorvex_enable_mc(lorvex_hw* hw) { return Call(hw->mac.ops.enable_mc, hw); }

lorvex_status lorvex_disable_mc(lorvex_hw* hw) { return Call(hw->mac.ops.disable_mc, hw); }

lorvex_status lorvex_clear_vfta(lorvex_hw* hw) { return Call(hw->mac.ops.clear_vfta, hw); }

lorvex_status lorvex_set_vfta(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                              bool pool_table_flag) {
    return Call(hw->mac.ops.set_vfta, hw, vlan, pool, on, pool_table_flag);
}

// table_bit goes by pointer and table_word by value, so of the two just the first can come back
// changed.
lorvex_status lorvex_set_vlvf(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                              uint32_t* table_bit, uint32_t table_word, bool pool_table_flag) {
    return Call(hw->mac.ops.set_vlvf, hw, vlan, pool, on, table_bit, table_word, pool_table_flag);
}

lorvex_status lorvex_init_uta_tables(lorvex_hw* hw) {
    return Call(hw->mac.ops.init_uta_tables, hw);
}

lorvex_status lorvex_fc_enable(lorvex_hw* hw) { return Call(hw->mac.ops.fc_enable, hw); }

lorvex_status lorvex_setup_fc(lorvex_hw* hw) { return Call(hw->mac.ops.setup_fc, hw); }

// Four arguments of one type: a mixed-up order compiles without complaint. It is major, minor,
// build, revision.
lorvex_status lorvex_set_fw_drv_ver(lorvex_hw* hw, uint8_t major, uint8_t minor, uint8_t build,
                                    uint8_t revision) {
    return Call(hw->mac.ops.set_fw_drv_ver, hw, major, minor, build, revision);
}

// Call lorvex_init_thermal_sensor_thresh before this. The generic one clears the whole record, so
// in the other order the temperatures would be lost.
lorvex_status lorvex_get_thermal_sensor_data(lorvex_hw* hw) {
    return Call(hw->mac.ops.get_thermal_sensor_data, hw);
}

// With the generic function in the slot, success does not prove that the thresholds reached the
// sensors, since it ignores failed I2C writes.
lorvex_status lorvex_init_thermal_sensor_thresh(lorvex_hw* hw) {
    return Call(hw->mac.ops.init_thermal_sensor_thresh, hw);
}

lorvex_status lorvex_bypass_rw(lorvex_hw* hw, uint32_t command, uint32_t* answer) {
    return Call(hw->mac.ops.bypass_rw, hw, command, answer);
}

// The slot gets the two words without hw. An empty slot gives 255, which a plain test for nonzero
// cannot tell from other nonzero answers.
uint8_t lorvex_bypass_valid_rd(lorvex_hw* hw, uint32_t written, uint32_t read) {
    return hw->mac.ops.bypass_valid_rd != nullptr ? hw->mac.ops.bypass_valid_rd(written, read)
                                                  : UINT8_MAX;
}

// mask comes before value, and as both are uint32_t an exchange would go unnoticed.
lorvex_status lorvex_bypass_set(lorvex_hw* hw, uint32_t command, uint32_t mask, uint32_t value) {
    return Call(hw->mac.ops.bypass_set, hw, command, mask, value);
}

lorvex_status lorvex_bypass_rd_eep(lorvex_hw* hw, uint32_t address, uint8_t* value) {
    return Call(hw->mac.ops.bypass_rd_eep, hw, address, value);
}

// With an empty slot the map stays as it was and no status says so; fill it with defaults before
// the call.
void lorvex_get_user_priority_tc_map(lorvex_hw* hw, uint8_t* map) {
    if (hw->mac.ops.get_user_priority_tc_map != nullptr)
        hw->mac.ops.get_user_priority_tc_map(hw, map);
}

void lorvex_disable_rx(lorvex_hw* hw) {
    if (hw->mac.ops.disable_rx != nullptr) hw->mac.ops.disable_rx(hw);
}

void lorvex_enable_rx(lorvex_hw* hw) {
    if (hw->mac.ops.enable_rx != nullptr) hw->mac.ops.enable_rx(hw);
}

// enable comes before pool. Both convert silently: a call with (hw, 3, true) would enable it for
// pool 1.
void lorvex_set_source_address_pruning(lorvex_hw* hw, bool enable, uint32_t pool) {
    if (hw->mac.ops.set_source_address_pruning != nullptr)
        hw->mac.ops.set_source_address_pruning(hw, enable, pool);
}

// The same order as above, with the flag before the number.
void lorvex_set_ethertype_anti_spoofing(lorvex_hw* hw, bool enable, uint32_t vf) {
    if (hw->mac.ops.set_ethertype_anti_spoofing != nullptr)
        hw->mac.ops.set_ethertype_anti_spoofing(hw, enable, vf);
}

lorvex_status lorvex_dmac_update_tcs(lorvex_hw* hw) {
    return Call(hw->mac.ops.dmac_update_tcs, hw);
}

lorvex_status lorvex_dmac_config_tcs(lorvex_hw* hw) {
    return Call(hw->mac.ops.dmac_config_tcs, hw);
}

lorvex_status lorvex_dmac_config(lorvex_hw* hw) { return Call(hw->mac.ops.dmac_config, hw); }

lorvex_status lorvex_setup_eee(lorvex_hw* hw, bool enable) {
    return Call(hw->mac.ops.setup_eee, hw, enable);
}

// reg comes before device, as in the PHY register functions; lorvex_read_link has them the other
// way round.
lorvex_status lorvex_read_mvrx_sb_reg(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                      uint32_t* value) {
    return Call(hw->mac.ops.read_mvrx_sb_reg, hw, reg, device, value);
}

// reg, device and value have the same type, so the compiler does not catch a wrong order.
lorvex_status lorvex_write_mvrx_sb_reg(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                       uint32_t value) {
    return Call(hw->mac.ops.write_mvrx_sb_reg, hw, reg, device, value);
}

void lorvex_disable_mdd(lorvex_hw* hw) {
    if (hw->mac.ops.disable_mdd != nullptr) hw->mac.ops.disable_mdd(hw);
}

void lorvex_enable_mdd(lorvex_hw* hw) {
    if (hw->mac.ops.enable_mdd != nullptr) hw->mac.ops.enable_mdd(hw);
}

// The bitmap is not cleared here. With an empty slot old bits would survive, so set it to 0 before
// the call.
void lorvex_mdd_event(lorvex_hw* hw, uint32_t* bitmap) {
    if (hw->mac.ops.mdd_event != nullptr) hw->mac.ops.mdd_event(hw, bitmap);
}

void lorvex_restore_mdd_vf(lorvex_hw* hw, uint32_t vf) {
    if (hw->mac.ops.restore_mdd_vf != nullptr) hw->mac.ops.restore_mdd_vf(hw, vf);
}

// A type other than 0 means that the PHY is already known, which makes repeated calls cheap. While
// the type is 0, each call asks the slot again.
lorvex_status lorvex_identify_phy(lorvex_hw* hw) {
    if (hw->phy.type != 0) return LORVEX_SUCCESS;
    return Call(hw->phy.ops.identify_phy, hw);
}

lorvex_status lorvex_reset_phy(lorvex_hw* hw) {
    // Whatever goes wrong in the identification becomes LORVEX_FAIL_PHY, an empty identify_phy
    // slot included. LORVEX_NOT_IMPLEMENTED can still come from the reset slot below.
    if (lorvex_identify_phy(hw) != LORVEX_SUCCESS) return LORVEX_FAIL_PHY;
    return Call(hw->phy.ops.reset_phy, hw);
}

lorvex_status lorvex_read_phy_reg(lorvex_hw* hw, uint32_t reg, uint32_t device, uint16_t* value) {
    // Looks at the id, whereas lorvex_identify_phy looks at the type: if the type is already set,
    // that call returns at once and the id stays 0. A failed identification does not prevent the
    // read.
    if (hw->phy.id == 0) (void)lorvex_identify_phy(hw);
    return Call(hw->phy.ops.read_phy_reg, hw, reg, device, value);
}

lorvex_status lorvex_write_phy_reg(lorvex_hw* hw, uint32_t reg, uint32_t device, uint16_t value) {
    // As for the read, the write goes ahead whatever the identification returned.
    if (hw->phy.id == 0) (void)lorvex_identify_phy(hw);
    return Call(hw->phy.ops.write_phy_reg, hw, reg, device, value);
}

lorvex_status lorvex_setup_phy_link(lorvex_hw* hw) { return Call(hw->phy.ops.setup_phy_link, hw); }

// An empty slot is a success here and not LORVEX_NOT_IMPLEMENTED, so callers that stop at a
// failure carry on when there is no internal link to set up.
lorvex_status lorvex_setup_internal_phy_link(lorvex_hw* hw) {
    return hw->phy.ops.setup_internal_link != nullptr ? hw->phy.ops.setup_internal_link(hw)
                                                      : LORVEX_SUCCESS;
}

lorvex_status lorvex_setup_phy_link_speed(lorvex_hw* hw, uint32_t speeds, bool wait) {
    return Call(hw->phy.ops.setup_phy_link_speed, hw, speeds, wait);
}

// Has no `wait`, unlike lorvex_check_link; a caller that wants to wait for the link has to repeat
// the call.
lorvex_status lorvex_check_phy_link(lorvex_hw* hw, uint32_t* speed, bool* link_up) {
    return Call(hw->phy.ops.check_phy_link, hw, speed, link_up);
}

lorvex_status lorvex_get_phy_firmware_version(lorvex_hw* hw, uint16_t* version) {
    return Call(hw->phy.ops.get_phy_firmware_version, hw, version);
}

lorvex_status lorvex_set_phy_power(lorvex_hw* hw, bool on) {
    return Call(hw->phy.ops.set_phy_power, hw, on);
}

lorvex_status lorvex_enter_lplu(lorvex_hw* hw) { return Call(hw->phy.ops.enter_lplu, hw); }

lorvex_status lorvex_handle_link_alarm(lorvex_hw* hw) {
    return Call(hw->phy.ops.handle_link_alarm, hw);
}

// offset comes before device_address, and both are uint8_t. The thermal code, for example, passes
// 0x2A and then 0xF8 to read register 0x2A of the chip at 0xF8.
lorvex_status lorvex_read_i2c_byte(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                   uint8_t* value) {
    return Call(hw->phy.ops.read_i2c_byte, hw, offset, device_address, value);
}

// No lock is handled here or in lorvex_read_i2c_byte; the difference lies in the slots. Neither
// falls back on the other.
lorvex_status lorvex_read_i2c_byte_unlocked(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                            uint8_t* value) {
    return Call(hw->phy.ops.read_i2c_byte_unlocked, hw, offset, device_address, value);
}

// Three uint8_t in a row: offset, device address, value. The value is last here, so an exchange
// with the offset would compile.
lorvex_status lorvex_write_i2c_byte(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                    uint8_t value) {
    return Call(hw->phy.ops.write_i2c_byte, hw, offset, device_address, value);
}

lorvex_status lorvex_write_i2c_byte_unlocked(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                             uint8_t value) {
    return Call(hw->phy.ops.write_i2c_byte_unlocked, hw, offset, device_address, value);
}

// No device address is passed, so the slot has to supply it.
lorvex_status lorvex_read_i2c_eeprom(lorvex_hw* hw, uint8_t offset, uint8_t* value) {
    return Call(hw->phy.ops.read_i2c_eeprom, hw, offset, value);
}

lorvex_status lorvex_write_i2c_eeprom(lorvex_hw* hw, uint8_t offset, uint8_t value) {
    return Call(hw->phy.ops.write_i2c_eeprom, hw, offset, value);
}

// The device address comes before the register here, the reverse of the I2C and PHY functions.
lorvex_status lorvex_read_link(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                               uint16_t* value) {
    return Call(hw->link.ops.read_link, hw, device_address, reg, value);
}

lorvex_status lorvex_read_link_unlocked(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                        uint16_t* value) {
    return Call(hw->link.ops.read_link_unlocked, hw, device_address, reg, value);
}

// If the arguments are exchanged, the 16-bit register is cut to 8 bits on the way to
// device_address.
lorvex_status lorvex_write_link(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                uint16_t value) {
    return Call(hw->link.ops.write_link, hw, device_address, reg, value);
}

lorvex_status lorvex_write_link_unlocked(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                         uint16_t value) {
    return Call(hw->link.ops.write_link_unlocked, hw, device_address, reg, value);
}

lorvex_status lorvex_init_eeprom_params(lorvex_hw* hw) {
    return Call(hw->eeprom.ops.init_params, hw);
}

// The offset has 16 bits, so a computed 0x10001 would arrive as 1. lorvex_read_word tests for that
// before it calls this, and is the one to use for offsets derived from pointers.
lorvex_status lorvex_read_eeprom(lorvex_hw* hw, uint16_t offset, uint16_t* value) {
    return Call(hw->eeprom.ops.read, hw, offset, value);
}

// The end of the range is not checked here: offset + count may pass 0xFFFF, and the slot gets both
// as given.
lorvex_status lorvex_read_eeprom_buffer(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                        uint16_t* words) {
    return Call(hw->eeprom.ops.read_buffer, hw, offset, count, words);
}

// Leaves the checksum alone; call lorvex_update_eeprom_checksum after the last of a series of
// writes. For computed offsets lorvex_write_word adds the test of the range.
lorvex_status lorvex_write_eeprom(lorvex_hw* hw, uint16_t offset, uint16_t value) {
    return Call(hw->eeprom.ops.write, hw, offset, value);
}

// offset and count have the same type, so mind the order: offset first.
lorvex_status lorvex_write_eeprom_buffer(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                         const uint16_t* words) {
    return Call(hw->eeprom.ops.write_buffer, hw, offset, count, words);
}

// LORVEX_NOT_IMPLEMENTED means that nothing was compared, which is not the same as a wrong
// checksum.
lorvex_status lorvex_validate_eeprom_checksum(lorvex_hw* hw, uint16_t* checksum) {
    return Call(hw->eeprom.ops.validate_checksum, hw, checksum);
}

// None of the write functions above calls this, so it is up to whoever changes words.
lorvex_status lorvex_update_eeprom_checksum(lorvex_hw* hw) {
    return Call(hw->eeprom.ops.update_checksum, hw);
}

// image_words gives the length of image, and the two have to match, since nothing here checks
// them.
lorvex_status lorvex_get_protected_block_size(lorvex_hw* hw, lorvex_protected_block* block,
                                              const uint16_t* image, uint32_t image_words) {
    return Call(hw->eeprom.ops.get_protected_block_size, hw, block, image, image_words);
}

// count goes by pointer here and by value in the two functions below, which take the blocks
// together with their number.
lorvex_status lorvex_get_protected_blocks(lorvex_hw* hw, lorvex_protected_block* blocks,
                                          uint16_t* count, uint32_t kinds, const uint16_t* image,
                                          uint32_t image_words) {
    return Call(hw->eeprom.ops.get_protected_blocks, hw, blocks, count, kinds, image, image_words);
}

lorvex_status lorvex_read_protected_blocks(lorvex_hw* hw, lorvex_protected_block* blocks,
                                           uint16_t count, const uint16_t* image,
                                           uint32_t image_words) {
    return Call(hw->eeprom.ops.read_protected_blocks, hw, blocks, count, image, image_words);
}

// image is not const, unlike in the read function: the slot may change the caller's copy.
lorvex_status lorvex_write_protected_blocks(lorvex_hw* hw, lorvex_protected_block* blocks,
                                            uint16_t count, uint16_t* image, uint32_t image_words) {
    return Call(hw->eeprom.ops.write_protected_blocks, hw, blocks, count, image, image_words);
}

// This and the two getters below return fields of hw->mac without touching the hardware, so they
// are right only once those fields have been filled.
uint32_t lorvex_get_max_tx_queues(const lorvex_hw* hw) { return hw->mac.max_tx_queues; }

uint32_t lorvex_get_max_rx_queues(const lorvex_hw* hw) { return hw->mac.max_rx_queues; }

// The number of entries, so the highest index is one less.
uint32_t lorvex_get_num_rar_entries(const lorvex_hw* hw) { return hw->mac.rar_entry_count; }

// Has no slot: every MAC gets the same generic function, whose status is returned unchanged.
lorvex_status lorvex_read_pba_string(lorvex_hw* hw, uint8_t* text, uint32_t size) {
    return lorvex_read_pba_string_generic(hw, text, size);
}

lorvex_status lorvex_read_pba_num(lorvex_hw* hw, uint32_t* number) {
    return lorvex_read_pba_num_generic(hw, number);
}
