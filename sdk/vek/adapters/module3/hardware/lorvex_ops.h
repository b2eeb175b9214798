// The statuses and the five tables of operations of the 10 GbE hardware code.
// A generation's set-up fills the tables; a slot may stay empty, so call through lorvex_api.h.
#pragma once
#include <cstdint>

#include "storage/protected_blocks.h"

// No enumerators are listed, yet any int32_t is a valid value because the underlying type is
// fixed. A status converts to an integer by itself, so it can be compared with -11, but an integer
// does not convert back: a routine that returns a bare -3 does not compile. A result dropped on
// purpose needs a cast to void to avoid the nodiscard warning.
enum [[nodiscard]] lorvex_status : int32_t{};

// Success is 0 and the failures are negative, but LORVEX_NOT_IMPLEMENTED is positive, so a check
// for less than 0 does not catch it. Tests spell many of these values as plain numbers, so
// renumbering one means changing them too.
constexpr lorvex_status LORVEX_SUCCESS{0};
constexpr lorvex_status LORVEX_FAIL_EEPROM{-1};
constexpr lorvex_status LORVEX_FAIL_CHECKSUM{-2};
// lorvex_reset_phy reports this in place of identify_phy's own failure: the slot's -17 reaches the
// caller as -3.
constexpr lorvex_status LORVEX_FAIL_PHY{-3};
constexpr lorvex_status LORVEX_FAIL_CONFIG{-4};
constexpr lorvex_status LORVEX_FAIL_RANGE{-5};
constexpr lorvex_status LORVEX_FAIL_LINK_SETUP{-8};
constexpr lorvex_status LORVEX_FAIL_ADDRESS{-10};
// Recognition gives this for an unknown device ID and also for a known one under a foreign vendor,
// such as 0x10C7 with vendor 0.
constexpr lorvex_status LORVEX_FAIL_UNKNOWN_DEVICE{-11};
constexpr lorvex_status LORVEX_FAIL_TRANSACTIONS_PENDING{-12};
constexpr lorvex_status LORVEX_FAIL_FLOW_CONTROL_CONFIG{-13};
constexpr lorvex_status LORVEX_FAIL_AUTONEG{-14};
constexpr lorvex_status LORVEX_FAIL_RESET{-15};
constexpr lorvex_status LORVEX_FAIL_SEMAPHORE{-16};
constexpr lorvex_status LORVEX_FAIL_PHY_ADDRESS{-17};
constexpr lorvex_status LORVEX_FAIL_I2C{-18};
constexpr lorvex_status LORVEX_FAIL_MODULE_UNSUPPORTED{-19};
constexpr lorvex_status LORVEX_FAIL_MODULE_ABSENT{-20};
constexpr lorvex_status LORVEX_FAIL_MODULE_SEQUENCE_MISSING{-21};
constexpr lorvex_status LORVEX_FAIL_NO_SAN_ADDRESS{-22};
constexpr lorvex_status LORVEX_FAIL_FILTER_TIMEOUT{-23};
constexpr lorvex_status LORVEX_FAIL_FIRMWARE_VERSION{-24};
constexpr lorvex_status LORVEX_FAIL_NO_SPACE{-25};
constexpr lorvex_status LORVEX_FAIL_TOO_HOT{-26};
constexpr lorvex_status LORVEX_FAIL_FLOW_CONTROL_AUTONEG{-27};
constexpr lorvex_status LORVEX_FAIL_MODULE_SETUP{-30};
constexpr lorvex_status LORVEX_FAIL_PBA_BLOCK{-31};
constexpr lorvex_status LORVEX_FAIL_ARGUMENT{-32};
constexpr lorvex_status LORVEX_FAIL_HOST_INTERFACE{-33};
constexpr lorvex_status LORVEX_FAIL_MAILBOX{-100};
// What lorvex_reset_hw answers when its slot is empty. Not each wrapper does so: for a zeroed
// structure lorvex_setup_internal_phy_link answers 0 and lorvex_bypass_valid_rd 0xFF.
constexpr lorvex_status LORVEX_NOT_IMPLEMENTED{0x7FFF'FFFF};

// Declared only, because lorvex_hw.h includes this header and embeds the tables by value; pointers
// to the structure are all that is needed here.
struct lorvex_hw;

using lorvex_protected_block = PROTECTED_BLOCK;

// Returns the next 6-byte address of a list, moves the cursor on and stores the address's pool.
using lorvex_address_iterator = const uint8_t*(lorvex_hw* hw, const uint8_t** cursor,
                                               uint32_t* pool);

// The slots are plain function pointers, so a routine finds its state in hw, and a lambda stored
// here must not capture. Zeroing lorvex_hw leaves them null. Neighbours often share a signature,
// so the compiler does not notice when two of them are swapped; the void ones have no way to
// report a failure.
struct lorvex_mac_ops {
    lorvex_status (*init_hw)(lorvex_hw* hw);
    // Fills the fields of lorvex_mac_info that a reset finds, such as perm_addr and san_addr, so
    // they mean nothing before the first one. Bit 0 of mac.reset_flags asks for another reset.
    lorvex_status (*reset_hw)(lorvex_hw* hw);
    lorvex_status (*start_hw)(lorvex_hw* hw);
    lorvex_status (*clear_hw_cntrs)(lorvex_hw* hw);
    void (*enable_relaxed_ordering)(lorvex_hw* hw);
    uint32_t (*get_media_type)(lorvex_hw* hw);
    uint32_t (*get_supported_physical_layer)(lorvex_hw* hw);
    // The length is not passed, here or in the two slots below: the buffer must have room for 6
    // bytes.
    lorvex_status (*get_mac_addr)(lorvex_hw* hw, uint8_t* address);
    lorvex_status (*get_san_mac_addr)(lorvex_hw* hw, uint8_t* address);
    lorvex_status (*set_san_mac_addr)(lorvex_hw* hw, const uint8_t* address);
    lorvex_status (*get_device_caps)(lorvex_hw* hw, uint16_t* capabilities);
    lorvex_status (*get_wwn_prefix)(lorvex_hw* hw, uint16_t* node_prefix, uint16_t* port_prefix);
    lorvex_status (*get_fcoe_boot_status)(lorvex_hw* hw, uint16_t* boot_status);
    lorvex_status (*stop_adapter)(lorvex_hw* hw);
    // Has no output parameter; the result is left in hw->bus, with the speed in MT/s and the width
    // in lanes.
    lorvex_status (*get_bus_info)(lorvex_hw* hw);
    void (*set_lan_id)(lorvex_hw* hw);
    lorvex_status (*read_analog_reg8)(lorvex_hw* hw, uint32_t reg, uint8_t* value);
    lorvex_status (*write_analog_reg8)(lorvex_hw* hw, uint32_t reg, uint8_t value);
    lorvex_status (*setup_sfp)(lorvex_hw* hw);
    lorvex_status (*enable_rx_dma)(lorvex_hw* hw, uint32_t receive_control);
    lorvex_status (*disable_sec_rx_path)(lorvex_hw* hw);
    lorvex_status (*enable_sec_rx_path)(lorvex_hw* hw);
    // Can fail, and then nothing is held that would have to be released. The PHY and I2C resources
    // are in phy.phy_sync_mask, which is 0 until the PHY is identified, so a mask taken from there
    // earlier names no resource.
    lorvex_status (*acquire_swfw_sync)(lorvex_hw* hw, uint32_t resources);
    void (*release_swfw_sync)(lorvex_hw* hw, uint32_t resources);
    void (*init_swfw_sync)(lorvex_hw* hw);
    // The flag stored in locked belongs to the matching write_autoneg_control call, which takes it
    // by value; a caller that changes the register has to carry it from one to the other.
    lorvex_status (*read_autoneg_control)(lorvex_hw* hw, bool* locked, uint32_t* value);
    lorvex_status (*write_autoneg_control)(lorvex_hw* hw, uint32_t value, bool locked);
    void (*disable_tx_laser)(lorvex_hw* hw);
    void (*enable_tx_laser)(lorvex_hw* hw);
    void (*flap_tx_laser)(lorvex_hw* hw);
    lorvex_status (*setup_link)(lorvex_hw* hw, uint32_t speeds, bool wait);
    lorvex_status (*setup_mac_link)(lorvex_hw* hw, uint32_t speeds, bool wait);
    // The status tells whether the check worked, not whether there is a link; that is in link_up,
    // and speed goes with it.
    lorvex_status (*check_link)(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait);
    lorvex_status (*get_link_capabilities)(lorvex_hw* hw, uint32_t* speeds, bool* autoneg);
    void (*set_rate_select_speed)(lorvex_hw* hw, uint32_t speed);
    void (*setup_rx_packet_buffers)(lorvex_hw* hw, uint32_t count, uint32_t headroom_kb,
                                    uint32_t strategy);
    lorvex_status (*led_on)(lorvex_hw* hw, uint32_t led);
    lorvex_status (*led_off)(lorvex_hw* hw, uint32_t led);
    lorvex_status (*blink_led_start)(lorvex_hw* hw, uint32_t led);
    lorvex_status (*blink_led_stop)(lorvex_hw* hw, uint32_t led);
    // The caller picks the entry. Entry 0 holds the adapter's own address, mac.addr, so other
    // addresses belong in later ones.
    lorvex_status (*set_rar)(lorvex_hw* hw, uint32_t index, const uint8_t* address, uint32_t pool,
                             uint32_t enable);
    lorvex_status (*set_uc_addr)(lorvex_hw* hw, uint32_t index, const uint8_t* address);
    lorvex_status (*clear_rar)(lorvex_hw* hw, uint32_t index);
    // Takes no index, unlike set_rar: the entry is chosen among those counted by mac.rar_in_use, a
    // different count from addr_filter.rar_used_count.
    lorvex_status (*insert_mac_addr)(lorvex_hw* hw, const uint8_t* address, uint32_t pool);
    lorvex_status (*set_quvix)(lorvex_hw* hw, uint32_t index, uint32_t pool);
    // Takes no index either, as the storage address has its entry recorded in mac.san_rar_index.
    lorvex_status (*set_quvix_san_mac)(lorvex_hw* hw, uint32_t pool);
    lorvex_status (*clear_quvix)(lorvex_hw* hw, uint32_t index, uint32_t pool);
    lorvex_status (*init_rx_addrs)(lorvex_hw* hw);
    // The list has no fixed layout: next hands out each address and moves the cursor, so entries
    // may be further apart than 6 bytes. The count is what ends the walk, and it must not exceed
    // what the list holds.
    lorvex_status (*update_uc_addr_list)(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                         lorvex_address_iterator* next);
    lorvex_status (*update_mc_addr_list)(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                         lorvex_address_iterator* next, bool clear);
    lorvex_status (*enable_mc)(lorvex_hw* hw);
    lorvex_status (*disable_mc)(lorvex_hw* hw);
    lorvex_status (*clear_vfta)(lorvex_hw* hw);
    lorvex_status (*set_vfta)(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                              bool pool_table_flag);
    lorvex_status (*set_vlvf)(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                              uint32_t* table_bit, uint32_t table_word, bool pool_table_flag);
    lorvex_status (*init_uta_tables)(lorvex_hw* hw);
    void (*set_mac_anti_spoofing)(lorvex_hw* hw, bool enable, uint32_t vf);
    void (*set_vlan_anti_spoofing)(lorvex_hw* hw, bool enable, uint32_t vf);
    // Takes its settings from hw->fc, where requested_mode is the wish and current_mode the
    // outcome. The water marks are in KB, one pair for each of 8 traffic classes.
    lorvex_status (*fc_enable)(lorvex_hw* hw);
    lorvex_status (*setup_fc)(lorvex_hw* hw);
    void (*fc_autoneg)(lorvex_hw* hw);
    lorvex_status (*set_fw_drv_ver)(lorvex_hw* hw, uint8_t major, uint8_t minor, uint8_t build,
                                    uint8_t revision);
    // The readings land in mac.thermal_sensor_data; an entry whose location is 0 has no sensor, so
    // its temperature must not be used.
    lorvex_status (*get_thermal_sensor_data)(lorvex_hw* hw);
    lorvex_status (*init_thermal_sensor_thresh)(lorvex_hw* hw);
    lorvex_status (*bypass_rw)(lorvex_hw* hw, uint32_t command, uint32_t* answer);
    // The one slot without hw, since it only compares two values; its wrapper still takes hw to
    // find the table. The result is no status, so an empty slot has to show up as 0xFF.
    uint8_t (*bypass_valid_rd)(uint32_t written, uint32_t read);
    lorvex_status (*bypass_set)(lorvex_hw* hw, uint32_t command, uint32_t mask, uint32_t value);
    lorvex_status (*bypass_rd_eep)(lorvex_hw* hw, uint32_t address, uint8_t* value);
    void (*get_user_priority_tc_map)(lorvex_hw* hw, uint8_t* map);
    // Returns nothing, so the caller cannot learn of a failed firmware exchange.
    // mac.rx_8220_bit_saved remembers that the virtual switch was on, which ties this call to a
    // later enable_rx.
    void (*disable_rx)(lorvex_hw* hw);
    void (*enable_rx)(lorvex_hw* hw);
    void (*set_source_address_pruning)(lorvex_hw* hw, bool enable, uint32_t pool);
    void (*set_ethertype_anti_spoofing)(lorvex_hw* hw, bool enable, uint32_t vf);
    lorvex_status (*dmac_update_tcs)(lorvex_hw* hw);
    lorvex_status (*dmac_config_tcs)(lorvex_hw* hw);
    // The caller fills mac.dmac before this call, as there is no parameter for the settings; a
    // watchdog_timer of 0 means no coalescing.
    lorvex_status (*dmac_config)(lorvex_hw* hw);
    lorvex_status (*setup_eee)(lorvex_hw* hw, bool enable);
    lorvex_status (*read_mvrx_sb_reg)(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                      uint32_t* value);
    lorvex_status (*write_mvrx_sb_reg)(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                       uint32_t value);
    void (*disable_mdd)(lorvex_hw* hw);
    void (*enable_mdd)(lorvex_hw* hw);
    void (*mdd_event)(lorvex_hw* hw, uint32_t* bitmap);
    void (*restore_mdd_vf)(lorvex_hw* hw, uint32_t vf);
};

struct lorvex_phy_ops {
    // Sets phy.type, which is 0 until then. The wrappers look at it to decide whether to identify
    // first, so a routine that succeeds but leaves 0 there is run again at the next such call.
    lorvex_status (*identify_phy)(lorvex_hw* hw);
    lorvex_status (*identify_sfp)(lorvex_hw* hw);
    lorvex_status (*init)(lorvex_hw* hw);
    lorvex_status (*reset_phy)(lorvex_hw* hw);
    lorvex_status (*read_phy_reg)(lorvex_hw* hw, uint32_t reg, uint32_t device, uint16_t* value);
    lorvex_status (*write_phy_reg)(lorvex_hw* hw, uint32_t reg, uint32_t device, uint16_t value);
    lorvex_status (*read_phy_reg_mdi)(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                      uint16_t* value);
    lorvex_status (*write_phy_reg_mdi)(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                       uint16_t value);
    lorvex_status (*setup_phy_link)(lorvex_hw* hw);
    lorvex_status (*setup_internal_link)(lorvex_hw* hw);
    lorvex_status (*setup_phy_link_speed)(lorvex_hw* hw, uint32_t speeds, bool wait);
    // Unlike check_link of the MAC table it has no wait flag, so a caller that wants to wait
    // repeats the call itself.
    lorvex_status (*check_phy_link)(lorvex_hw* hw, uint32_t* speed, bool* link_up);
    lorvex_status (*get_phy_firmware_version)(lorvex_hw* hw, uint16_t* version);
    lorvex_status (*read_i2c_byte)(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                   uint8_t* value);
    lorvex_status (*write_i2c_byte)(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                    uint8_t value);
    // This and the next two take no device address, so the routine behind the slot supplies it.
    // SFF-8472 keeps a module's diagnostics at another I2C address than its identification data.
    lorvex_status (*read_i2c_sff8472)(lorvex_hw* hw, uint8_t offset, uint8_t* value);
    lorvex_status (*read_i2c_eeprom)(lorvex_hw* hw, uint8_t offset, uint8_t* value);
    lorvex_status (*write_i2c_eeprom)(lorvex_hw* hw, uint8_t offset, uint8_t value);
    void (*i2c_bus_clear)(lorvex_hw* hw);
    lorvex_status (*check_overtemp)(lorvex_hw* hw);
    lorvex_status (*set_phy_power)(lorvex_hw* hw, bool on);
    // Low-power link-up keeps the control word that it read in eeprom.lplu_control_word.
    lorvex_status (*enter_lplu)(lorvex_hw* hw);
    lorvex_status (*handle_link_alarm)(lorvex_hw* hw);
    // Has the same signature as read_i2c_byte, so a mix-up of the two compiles without a word; the
    // same goes for the write pair.
    lorvex_status (*read_i2c_byte_unlocked)(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                            uint8_t* value);
    lorvex_status (*write_i2c_byte_unlocked)(lorvex_hw* hw, uint8_t offset, uint8_t device_address,
                                             uint8_t value);
};

// Registers and values have 16 bits here, against 8 in the I2C slots of the PHY table. The device
// address is passed explicitly even though lorvex_link_info keeps one.
struct lorvex_link_ops {
    lorvex_status (*read_link)(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                               uint16_t* value);
    lorvex_status (*read_link_unlocked)(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                        uint16_t* value);
    lorvex_status (*write_link)(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                uint16_t value);
    lorvex_status (*write_link_unlocked)(lorvex_hw* hw, uint8_t device_address, uint16_t reg,
                                         uint16_t value);
};

// Offsets and counts are in 16-bit words, not bytes: a read_buffer of 5 words fills 10 bytes.
struct lorvex_eeprom_ops {
    lorvex_status (*init_params)(lorvex_hw* hw);
    lorvex_status (*read)(lorvex_hw* hw, uint16_t offset, uint16_t* value);
    lorvex_status (*read_buffer)(lorvex_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
    lorvex_status (*write)(lorvex_hw* hw, uint16_t offset, uint16_t value);
    lorvex_status (*write_buffer)(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                  const uint16_t* words);
    // Callers that want only the verdict pass a null checksum, so an implementation must check the
    // pointer before storing.
    lorvex_status (*validate_checksum)(lorvex_hw* hw, uint16_t* checksum);
    lorvex_status (*update_checksum)(lorvex_hw* hw);
    // Test the result for less than 0, not against LORVEX_SUCCESS, since 0 is a possible checksum
    // as well. LORVEX_NOT_IMPLEMENTED has to be ruled out first: cut down to 16 bits, 0x7FFFFFFF
    // would pass for the checksum 0xFFFF.
    lorvex_status (*calc_checksum)(lorvex_hw* hw);  // the checksum, or a negative status
    lorvex_status (*get_protected_block_size)(lorvex_hw* hw, lorvex_protected_block* block,
                                              const uint16_t* image, uint32_t image_words);
    // The caller stores the capacity of blocks in count beforehand. Success does not mean that a
    // block was found, so look at its size, which is in words.
    lorvex_status (*get_protected_blocks)(lorvex_hw* hw, lorvex_protected_block* blocks,
                                          uint16_t* count, uint32_t kinds, const uint16_t* image,
                                          uint32_t image_words);
    // Each block's data must already point to room for size words. The order is therefore to list
    // the blocks, allocate, then read.
    lorvex_status (*read_protected_blocks)(lorvex_hw* hw, lorvex_protected_block* blocks,
                                           uint16_t count, const uint16_t* image,
                                           uint32_t image_words);
    // The image is not const here, unlike in the three slots above, so a caller that needs the
    // original must keep a copy.
    lorvex_status (*write_protected_blocks)(lorvex_hw* hw, lorvex_protected_block* blocks,
                                            uint16_t count, uint16_t* image, uint32_t image_words);
};

// Sizes count dwords, as mbx.size does, so a message of size 16 takes 64 bytes.
struct lorvex_mbx_ops {
    void (*init_params)(lorvex_hw* hw);
    lorvex_status (*read)(lorvex_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
    lorvex_status (*write)(lorvex_hw* hw, const uint32_t* message, uint16_t size, uint16_t mailbox);
    lorvex_status (*read_posted)(lorvex_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
    lorvex_status (*write_posted)(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                                  uint16_t mailbox);
    // These checks answer with a status, so a bare if is taken on failure rather than success.
    // Reading the hardware's bits clears them; those not consumed yet stay in mbx.latched_vf_bits,
    // or an event would be lost.
    lorvex_status (*check_for_msg)(lorvex_hw* hw, uint16_t mailbox);
    lorvex_status (*check_for_ack)(lorvex_hw* hw, uint16_t mailbox);
    lorvex_status (*check_for_rst)(lorvex_hw* hw, uint16_t mailbox);
};
