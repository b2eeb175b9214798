// The operations of the 10 GbE hardware code, whatever the generation.
// Each calls its slot; an empty slot gives LORVEX_NOT_IMPLEMENTED unless a comment says otherwise.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// MAC.
lorvex_status lorvex_init_hw(lorvex_hw* hw);
// The device test calls the phy.ops.init slot before this and lorvex_start_hw after it, and only
// then reads phy.media_type and mac.perm_addr.
lorvex_status lorvex_reset_hw(lorvex_hw* hw);
lorvex_status lorvex_start_hw(lorvex_hw* hw);
lorvex_status lorvex_clear_hw_cntrs(lorvex_hw* hw);
// With no return value, this and the other void operations cannot tell the caller that their slot
// was empty.
void lorvex_enable_relaxed_ordering(lorvex_hw* hw);
// The device test also expects media type 0 on the boards it lists as UNKNOWN, so 0 from here does
// not prove that the slot is empty.
uint32_t lorvex_get_media_type(lorvex_hw* hw);                // empty: 0
// A result of 0 does not mean that there is no link: the device test expects it of several boards
// whose link is up.
uint32_t lorvex_get_supported_physical_layer(lorvex_hw* hw);  // empty: 0
// No length is passed, so `address` must have room for the six bytes of a MAC address.
lorvex_status lorvex_get_mac_addr(lorvex_hw* hw, uint8_t* address);
lorvex_status lorvex_get_san_mac_addr(lorvex_hw* hw, uint8_t* address);
lorvex_status lorvex_set_san_mac_addr(lorvex_hw* hw, const uint8_t* address);
lorvex_status lorvex_get_device_caps(lorvex_hw* hw, uint16_t* capabilities);
lorvex_status lorvex_get_wwn_prefix(lorvex_hw* hw, uint16_t* node_prefix, uint16_t* port_prefix);
lorvex_status lorvex_get_fcoe_boot_status(lorvex_hw* hw, uint16_t* boot_status);
lorvex_status lorvex_get_bus_info(lorvex_hw* hw);
lorvex_status lorvex_stop_adapter(lorvex_hw* hw);
lorvex_status lorvex_read_analog_reg8(lorvex_hw* hw, uint32_t reg, uint8_t* value);
lorvex_status lorvex_write_analog_reg8(lorvex_hw* hw, uint32_t reg, uint8_t value);
lorvex_status lorvex_enable_rx_dma(lorvex_hw* hw, uint32_t receive_control);
lorvex_status lorvex_disable_sec_rx_path(lorvex_hw* hw);
lorvex_status lorvex_enable_sec_rx_path(lorvex_hw* hw);
lorvex_status lorvex_acquire_swfw_semaphore(lorvex_hw* hw, uint32_t resources);
// Whoever got `resources` from lorvex_acquire_swfw_semaphore has to give them back here, on error
// paths too. The device test ends by checking that the model holds no lock.
void lorvex_release_swfw_semaphore(lorvex_hw* hw, uint32_t resources);
void lorvex_init_swfw_sync(lorvex_hw* hw);
void lorvex_disable_tx_laser(lorvex_hw* hw);
void lorvex_enable_tx_laser(lorvex_hw* hw);
void lorvex_flap_tx_laser(lorvex_hw* hw);
// LORVEX_NOT_IMPLEMENTED from here does not mean that the port is dead. The device test expects it
// of VEK_DEVICE_V344_B1 and still finds the link up, because that port has its link from the
// reset.
lorvex_status lorvex_setup_link(lorvex_hw* hw, uint32_t speeds, bool wait);
lorvex_status lorvex_setup_mac_link(lorvex_hw* hw, uint32_t speeds, bool wait);
// The status says whether the query worked, and `*link_up` whether there is a link, so a caller
// has to look at both. In the device test `*speed` comes back as one speed, 0x20 for 1G or 0x80
// for 10G.
lorvex_status lorvex_check_link(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait);
// What comes back in `*speeds` can go straight into lorvex_setup_link, as the device test does to
// ask for whatever the port offers.
lorvex_status lorvex_get_link_capabilities(lorvex_hw* hw, uint32_t* speeds, bool* autoneg);
void lorvex_set_rate_select_speed(lorvex_hw* hw, uint32_t speed);
lorvex_status lorvex_led_on(lorvex_hw* hw, uint32_t led);
lorvex_status lorvex_led_off(lorvex_hw* hw, uint32_t led);
lorvex_status lorvex_blink_led_start(lorvex_hw* hw, uint32_t led);
lorvex_status lorvex_blink_led_stop(lorvex_hw* hw, uint32_t led);
// The table is finite: lorvex_get_num_rar_entries gives its size, which bounds `index` here and in
// lorvex_clear_rar.
lorvex_status lorvex_set_rar(lorvex_hw* hw, uint32_t index, const uint8_t* address, uint32_t pool,
                             uint32_t enable);
lorvex_status lorvex_clear_rar(lorvex_hw* hw, uint32_t index);
// There is no `index` as in lorvex_set_rar, so the caller neither chooses the entry nor learns
// from the arguments which one was used.
lorvex_status lorvex_insert_mac_addr(lorvex_hw* hw, const uint8_t* address, uint32_t pool);
lorvex_status lorvex_set_quvix(lorvex_hw* hw, uint32_t index, uint32_t pool);
lorvex_status lorvex_set_quvix_san_mac(lorvex_hw* hw, uint32_t pool);
lorvex_status lorvex_clear_quvix(lorvex_hw* hw, uint32_t index, uint32_t pool);
lorvex_status lorvex_init_rx_addrs(lorvex_hw* hw);
// The list has no declared layout. The iterator is passed along with it, so `next` and the way the
// addresses lie in `list` have to match.
lorvex_status lorvex_update_uc_addr_list(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                         lorvex_address_iterator* next);
lorvex_status lorvex_update_mc_addr_list(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                         lorvex_address_iterator* next, bool clear);
lorvex_status lorvex_enable_mc(lorvex_hw* hw);
lorvex_status lorvex_disable_mc(lorvex_hw* hw);
lorvex_status lorvex_clear_vfta(lorvex_hw* hw);
// A VLAN id has 12 bits, so meaningful values of `vlan` end at 4095 although the type is wider.
lorvex_status lorvex_set_vfta(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                              bool pool_table_flag);
// `table_bit` points to non-const data, so the call may change the caller's variable, while
// `table_word` is passed by value and stays as it was.
lorvex_status lorvex_set_vlvf(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                              uint32_t* table_bit, uint32_t table_word, bool pool_table_flag);
lorvex_status lorvex_init_uta_tables(lorvex_hw* hw);
lorvex_status lorvex_fc_enable(lorvex_hw* hw);
lorvex_status lorvex_setup_fc(lorvex_hw* hw);
lorvex_status lorvex_set_fw_drv_ver(lorvex_hw* hw, uint8_t major, uint8_t minor, uint8_t build,
                                    uint8_t revision);
lorvex_status lorvex_get_thermal_sensor_data(lorvex_hw* hw);
lorvex_status lorvex_init_thermal_sensor_thresh(lorvex_hw* hw);
lorvex_status lorvex_bypass_rw(lorvex_hw* hw, uint32_t command, uint32_t* answer);
// The result is a plain byte and not a lorvex_status. The 0xFF of an empty slot must not be
// compared with LORVEX_NOT_IMPLEMENTED.
uint8_t lorvex_bypass_valid_rd(lorvex_hw* hw, uint32_t written, uint32_t read);  // empty: 0xFF
lorvex_status lorvex_bypass_set(lorvex_hw* hw, uint32_t command, uint32_t mask, uint32_t value);
lorvex_status lorvex_bypass_rd_eep(lorvex_hw* hw, uint32_t address, uint8_t* value);
// Nothing tells the caller whether `map` was filled, so give it known contents before the call.
void lorvex_get_user_priority_tc_map(lorvex_hw* hw, uint8_t* map);
void lorvex_disable_rx(lorvex_hw* hw);
void lorvex_enable_rx(lorvex_hw* hw);
void lorvex_set_source_address_pruning(lorvex_hw* hw, bool enable, uint32_t pool);
void lorvex_set_ethertype_anti_spoofing(lorvex_hw* hw, bool enable, uint32_t vf);
lorvex_status lorvex_dmac_update_tcs(lorvex_hw* hw);
lorvex_status lorvex_dmac_config_tcs(lorvex_hw* hw);
lorvex_status lorvex_dmac_config(lorvex_hw* hw);
lorvex_status lorvex_setup_eee(lorvex_hw* hw, bool enable);
lorvex_status lorvex_read_mvrx_sb_reg(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                      uint32_t* value);
lorvex_status lorvex_write_mvrx_sb_reg(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                       uint32_t value);
void lorvex_disable_mdd(lorvex_hw* hw);
void lorvex_enable_mdd(lorvex_hw* hw);
// As there is no status, preset `*bitmap` if an empty slot must not leave an uninitialised value
// to be read.
void lorvex_mdd_event(lorvex_hw* hw, uint32_t* bitmap);
void lorvex_restore_mdd_vf(lorvex_hw* hw, uint32_t vf);

// PHY.
lorvex_status lorvex_identify_phy(lorvex_hw* hw);  // once
lorvex_status lorvex_reset_phy(lorvex_hw* hw);     // these three identify the PHY first, if need be
lorvex_status lorvex_read_phy_reg(lorvex_hw* hw, uint32_t reg, uint32_t device, uint16_t* value);
lorvex_status lorvex_write_phy_reg(lorvex_hw* hw, uint32_t reg, uint32_t device, uint16_t value);
lorvex_status lorvex_setup_phy_link(lorvex_hw* hw);
// An empty slot gives 0 here and not LORVEX_NOT_IMPLEMENTED, so a caller cannot use the usual test
// to find out whether the operation exists.
lorvex_status lorvex_setup_internal_phy_link(lorvex_hw* hw);  // empty: 0
lorvex_status lorvex_setup_phy_link_speed(lorvex_hw* hw, uint32_t speeds, bool wait);
lorvex_status lorvex_check_phy_link(lorvex_hw* hw, uint32_t* speed, bool* link_up);
lorvex_status lorvex_get_phy_firmware_version(lorvex_hw* hw, uint16_t* version);
lorvex_status lorvex_set_phy_power(lorvex_hw* hw, bool on);
lorvex_status lorvex_enter_lplu(lorvex_hw* hw);
lorvex_status lorvex_handle_link_alarm(lorvex_hw* hw);
lorvex_status lorvex_read_i2c_byte(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                   uint8_t* value);
// The argument list equals that of lorvex_read_i2c_byte, so the compiler does not notice when one
// is called in place of the other. The same holds for the other `_unlocked` pairs.
lorvex_status lorvex_read_i2c_byte_unlocked(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                            uint8_t* value);
lorvex_status lorvex_write_i2c_byte(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                    uint8_t value);
lorvex_status lorvex_write_i2c_byte_unlocked(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                             uint8_t value);
// Unlike lorvex_read_i2c_byte, this leaves the caller no choice of device address. The 8-bit
// `offset` reaches 256 bytes.
lorvex_status lorvex_read_i2c_eeprom(lorvex_hw* hw, uint8_t offset, uint8_t* value);
lorvex_status lorvex_write_i2c_eeprom(lorvex_hw* hw, uint8_t offset, uint8_t value);

// Combined I2C.
lorvex_status lorvex_read_link(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                               uint16_t* value);
lorvex_status lorvex_read_link_unlocked(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                        uint16_t* value);
lorvex_status lorvex_write_link(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                uint16_t value);
lorvex_status lorvex_write_link_unlocked(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                         uint16_t value);

// EEPROM. A null `image` means the adapter's own.
lorvex_status lorvex_init_eeprom_params(lorvex_hw* hw);
// LORVEX_READY_BENCH runs lorvex_init_shared_code and then lorvex_init_eeprom_params before a test
// gets to the EEPROM; keep that order, as the first fills the slots that the second is called
// through.
lorvex_status lorvex_read_eeprom(lorvex_hw* hw, uint16_t offset, uint16_t* value);
// `count` is in 16-bit words, so `words` needs room for twice as many bytes.
lorvex_status lorvex_read_eeprom_buffer(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                        uint16_t* words);
lorvex_status lorvex_write_eeprom(lorvex_hw* hw, uint16_t offset, uint16_t value);
lorvex_status lorvex_write_eeprom_buffer(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                         const uint16_t* words);
// `checksum` may be null when only the verdict matters, which is how the device test calls it.
lorvex_status lorvex_validate_eeprom_checksum(lorvex_hw* hw, uint16_t* checksum);
// Needed after a change to words that the checksum covers, or lorvex_validate_eeprom_checksum no
// longer finds a match.
lorvex_status lorvex_update_eeprom_checksum(lorvex_hw* hw);
lorvex_status lorvex_get_protected_block_size(lorvex_hw* hw, lorvex_protected_block* block,
                                              const uint16_t* image, uint32_t image_words);
// The number of blocks goes through a pointer here, while the read and write calls below take it
// by value.
lorvex_status lorvex_get_protected_blocks(lorvex_hw* hw, lorvex_protected_block* blocks,
                                          uint16_t* count, uint32_t kinds, const uint16_t* image,
                                          uint32_t image_words);
lorvex_status lorvex_read_protected_blocks(lorvex_hw* hw, lorvex_protected_block* blocks,
                                           uint16_t count, const uint16_t* image,
                                           uint32_t image_words);
// `image` is not const, unlike in lorvex_read_protected_blocks: the blocks go into the caller's
// image, and with a null `image` into the adapter's own EEPROM.
lorvex_status lorvex_write_protected_blocks(lorvex_hw* hw, lorvex_protected_block* blocks,
                                            uint16_t count, uint16_t* image, uint32_t image_words);

// Without a slot.
uint32_t lorvex_get_max_tx_queues(const lorvex_hw* hw);
uint32_t lorvex_get_max_rx_queues(const lorvex_hw* hw);
uint32_t lorvex_get_num_rar_entries(const lorvex_hw* hw);
// `size` is the room in `text`, counted in bytes.
lorvex_status lorvex_read_pba_string(lorvex_hw* hw, uint8_t* text, uint32_t size);
lorvex_status lorvex_read_pba_num(lorvex_hw* hw, uint32_t* number);
