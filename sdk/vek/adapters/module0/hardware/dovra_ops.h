// The statuses and the four tables of operations of the 1 GbE hardware code.
// The set-up installs defaults, which a sub-family then replaces; a slot may stay empty, so code
// outside the hardware code calls through dovra_api.h.
#pragma once
#include <cstdint>

#include "storage/protected_blocks.h"

// Has a fixed underlying type and no enumerators, so any int32_t is a valid value, but an integer
// needs braces or a cast to become one. Being nodiscard, a status dropped on purpose has to be
// cast to void. Compare with DOVRA_SUCCESS rather than testing for a negative value, since
// DOVRA_PHY_RESET_BLOCKED is positive.
enum [[nodiscard]] dovra_status : int32_t{};

constexpr dovra_status DOVRA_SUCCESS{0};
constexpr dovra_status DOVRA_FAIL_NVM{-1};
constexpr dovra_status DOVRA_FAIL_PHY{-2};
constexpr dovra_status DOVRA_FAIL_CONFIG{-3};
constexpr dovra_status DOVRA_FAIL_PARAM{-4};
constexpr dovra_status DOVRA_FAIL_MAC_INIT{-5};
constexpr dovra_status DOVRA_FAIL_PHY_TYPE{-6};
constexpr dovra_status DOVRA_FAIL_FIFO{-8};
constexpr dovra_status DOVRA_FAIL_RESET{-9};
constexpr dovra_status DOVRA_FAIL_MASTER_PENDING{-10};
constexpr dovra_status DOVRA_FAIL_HOST_IF{-11};
constexpr dovra_status DOVRA_FAIL_SWFW_SYNC{-13};
constexpr dovra_status DOVRA_FAIL_NOT_SUPPORTED{-14};
constexpr dovra_status DOVRA_FAIL_MBX{-15};
constexpr dovra_status DOVRA_FAIL_ARGUMENT{-16};
constexpr dovra_status DOVRA_FAIL_NO_SPACE{-17};
constexpr dovra_status DOVRA_FAIL_PBA_SECTION{-18};
constexpr dovra_status DOVRA_FAIL_INVM_NOT_FOUND{-20};
constexpr dovra_status DOVRA_PHY_RESET_BLOCKED{12};

// Declared only, as the tables need no more than a pointer to it.
struct dovra_hw;

using dovra_protected_block = PROTECTED_BLOCK;

// The fields take 1 + 1 + 4 + 2 = 8 bytes without padding, because each uint16_t falls on an even
// offset. A changed field must keep it so.
struct dovra_host_command_header {
    uint8_t command;
    uint8_t checksum;  // header and payload sum to 0
    uint16_t reserved[2];
    uint16_t length;  // of the payload
};

// A sub-family installs init_mac_params, which then fills the other slots it needs. Slots it
// leaves alone keep their defaults: dovra_check_for_link_K301 calls config_collision_dist although
// the K301 functions never set it.
struct dovra_mac_ops {
    dovra_status (*init_mac_params)(dovra_hw* hw);
    dovra_status (*id_led_init)(dovra_hw* hw);
    dovra_status (*blink_led)(dovra_hw* hw);
    bool (*check_mng_mode)(dovra_hw* hw);
    dovra_status (*check_for_link)(dovra_hw* hw);
    dovra_status (*cleanup_led)(dovra_hw* hw);
    void (*clear_hw_cntrs)(dovra_hw* hw);
    void (*clear_vfta)(dovra_hw* hw);
    // Has to run before read_mac_addr where the address depends on hw.bus.func, as it does for the
    // K300.
    dovra_status (*get_bus_info)(dovra_hw* hw);
    void (*set_lan_id)(dovra_hw* hw);
    dovra_status (*get_link_up_info)(dovra_hw* hw, uint16_t* speed, uint16_t* duplex);
    dovra_status (*led_on)(dovra_hw* hw);
    dovra_status (*led_off)(dovra_hw* hw);
    void (*update_mc_addr_list)(dovra_hw* hw, const uint8_t* addresses, uint32_t count);
    dovra_status (*reset_hw)(dovra_hw* hw);
    dovra_status (*init_hw)(dovra_hw* hw);
    void (*shutdown_serdes)(dovra_hw* hw);
    void (*power_up_serdes)(dovra_hw* hw);
    // The K300 and K301 both put dovra_setup_link_generic here and keep their own work in
    // setup_physical_interface.
    dovra_status (*setup_link)(dovra_hw* hw);
    dovra_status (*setup_physical_interface)(dovra_hw* hw);
    dovra_status (*setup_led)(dovra_hw* hw);
    void (*write_vfta)(dovra_hw* hw, uint32_t index, uint32_t value);
    void (*config_collision_dist)(dovra_hw* hw);
    dovra_status (*rar_set)(dovra_hw* hw, const uint8_t* address, uint32_t index);
    dovra_status (*read_mac_addr)(dovra_hw* hw);
    dovra_status (*validate_mdi_setting)(dovra_hw* hw);
    void (*get_mac_addr)(dovra_hw* hw, uint8_t* address);
    dovra_status (*set_obff_timer)(dovra_hw* hw, uint32_t value);
    dovra_status (*get_thermal_sensor_data)(dovra_hw* hw);
    dovra_status (*init_thermal_sensor_thresh)(dovra_hw* hw);
    dovra_status (*acquire_swfw_sync)(dovra_hw* hw, uint16_t resources);
    void (*release_swfw_sync)(dovra_hw* hw, uint16_t resources);
};

// For the K300 and K301, init_phy_params also checks the id of the PHY. It does so after filling
// the slots, so a filled table does not prove that the PHY was accepted.
struct dovra_phy_ops {
    dovra_status (*init_phy_params)(dovra_hw* hw);
    dovra_status (*acquire)(dovra_hw* hw);
    dovra_status (*cfg_on_link_up)(dovra_hw* hw);
    dovra_status (*check_polarity)(dovra_hw* hw);
    dovra_status (*check_reset_block)(dovra_hw* hw);
    dovra_status (*phy_sw_reset)(dovra_hw* hw);
    dovra_status (*force_speed_duplex)(dovra_hw* hw);
    dovra_status (*get_cfg_done)(dovra_hw* hw);
    dovra_status (*get_cable_length)(dovra_hw* hw);
    dovra_status (*get_phy_info)(dovra_hw* hw);
    dovra_status (*set_page)(dovra_hw* hw, uint16_t page);
    dovra_status (*read_reg)(dovra_hw* hw, uint32_t reg, uint16_t* value);
    dovra_status (*read_reg_locked)(dovra_hw* hw, uint32_t reg, uint16_t* value);
    dovra_status (*read_reg_page)(dovra_hw* hw, uint32_t reg, uint16_t* value);
    void (*release)(dovra_hw* hw);
    dovra_status (*phy_hw_reset)(dovra_hw* hw);
    dovra_status (*set_d0_lplu_state)(dovra_hw* hw, bool active);
    dovra_status (*set_d3_lplu_state)(dovra_hw* hw, bool active);
    dovra_status (*write_reg)(dovra_hw* hw, uint32_t reg, uint16_t value);
    dovra_status (*write_reg_locked)(dovra_hw* hw, uint32_t reg, uint16_t value);
    dovra_status (*write_reg_page)(dovra_hw* hw, uint32_t reg, uint16_t value);
    // Cannot report a failure itself. dovra_power_up_phy sets up the link afterwards and returns
    // the status of that.
    void (*power_up)(dovra_hw* hw);
    // May do nothing: the K300 and K301 leave the PHY powered while the SMBus bit in MANC is set,
    // and the caller is not told.
    void (*power_down)(dovra_hw* hw);
    dovra_status (*read_i2c_byte)(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                  uint8_t* value);
    dovra_status (*write_i2c_byte)(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                   uint8_t value);
};

// The offsets and counts of read and write are in 16-bit words, so the last word of a 64-word part
// has offset 63.
struct dovra_nvm_ops {
    dovra_status (*init_nvm_params)(dovra_hw* hw);
    dovra_status (*acquire)(dovra_hw* hw);
    dovra_status (*read)(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
    void (*release)(dovra_hw* hw);
    void (*reload)(dovra_hw* hw);
    // Brings the checksum in line with the contents. It belongs after the last write, or validate
    // may refuse the new contents.
    dovra_status (*update)(dovra_hw* hw);
    dovra_status (*valid_led_default)(dovra_hw* hw, uint16_t* word);
    dovra_status (*validate)(dovra_hw* hw);
    // An empty slot is no error here: dovra_write_nvm then answers DOVRA_SUCCESS, whereas
    // dovra_read_nvm answers DOVRA_FAIL_CONFIG.
    dovra_status (*write)(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
    dovra_status (*get_protected_block_size)(dovra_hw* hw, dovra_protected_block* block,
                                             const uint16_t* image, uint32_t image_words);
    dovra_status (*get_protected_blocks)(dovra_hw* hw, dovra_protected_block* blocks,
                                         uint16_t* count, uint32_t kinds, const uint16_t* image,
                                         uint32_t image_words);
    dovra_status (*read_protected_blocks)(dovra_hw* hw, dovra_protected_block* blocks,
                                          uint16_t count, const uint16_t* image,
                                          uint32_t image_words);
    // The only one of the four block operations that takes the image without const, so the caller
    // must expect its copy to change.
    dovra_status (*write_protected_blocks)(dovra_hw* hw, dovra_protected_block* blocks,
                                           uint16_t count, uint16_t* image, uint32_t image_words);
};

// Neither the K300 nor the K301 functions fill this table. init_mbx_params is the last of the four
// that dovra_init_all_params calls, so it is not reached once an earlier one has failed.
struct dovra_mbx_ops {
    dovra_status (*init_mbx_params)(dovra_hw* hw);
    dovra_status (*read)(dovra_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
    dovra_status (*write)(dovra_hw* hw, const uint32_t* message, uint16_t size, uint16_t mailbox);
    dovra_status (*read_posted)(dovra_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
    dovra_status (*write_posted)(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                 uint16_t mailbox);
    dovra_status (*check_for_msg)(dovra_hw* hw, uint16_t mailbox);
    dovra_status (*check_for_ack)(dovra_hw* hw, uint16_t mailbox);
    dovra_status (*check_for_rst)(dovra_hw* hw, uint16_t mailbox);
};
