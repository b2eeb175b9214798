// The management firmware of a 1 GbE controller: its mode, its host interface, loading it.
// Lengths and offsets count bytes. Calls on the ports of one controller must not overlap.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint32_t DOVRA_HOST_RAM = 0x8800;

constexpr uint32_t DOVRA_HICR = 0x8F00;  // host interface control
constexpr uint32_t DOVRA_HICR_MEMORY_BASE_EN = 0x200;
constexpr uint32_t DOVRA_HICR_FIRMWARE_RESET = 0x080;
constexpr uint32_t DOVRA_HICR_FIRMWARE_RESET_EN = 0x040;
constexpr uint32_t DOVRA_HICR_STATUS_VALID = 0x004;
constexpr uint32_t DOVRA_HICR_COMMAND = 0x002;  // the firmware clears it when it is done
constexpr uint32_t DOVRA_HOST_EN = 0x001;

// The byte that makes the sum 0; 0 for a null buffer.
uint8_t dovra_calculate_checksum(const uint8_t* buffer, uint32_t length);

bool dovra_check_mng_mode_generic(dovra_hw* hw);
bool dovra_enable_mng_pass_thru(dovra_hw* hw);
// Reads the firmware's cookie; a damaged one counts as "filters". Also into mac.tx_pkt_filtering.
bool dovra_enable_tx_pkt_filtering_generic(dovra_hw* hw);

// Succeeds when the interface is on and idle.
dovra_status dovra_mng_enable_host_if_generic(dovra_hw* hw);
// Adds the bytes to *sum. Zeros fill the last word, unless that is also the unaligned first one.
dovra_status dovra_mng_host_if_write_generic(dovra_hw* hw, const uint8_t* buffer, uint16_t length,
                                             uint16_t offset, uint8_t* sum);
// header->checksum comes in as the sum of the payload.
dovra_status dovra_mng_write_cmd_header_generic(dovra_hw* hw, dovra_host_command_header* header);
// Does not wait for the firmware.
dovra_status dovra_mng_write_dhcp_info_generic(dovra_hw* hw, const uint8_t* buffer,
                                               uint16_t length);
// The reply replaces the command. Without management subsystem or firmware nothing is sent, and
// the result is success all the same.
dovra_status dovra_host_interface_command(dovra_hw* hw, uint32_t* buffer, uint32_t length);
// After a failure the management controller may be left in reset.
dovra_status dovra_load_firmware(dovra_hw* hw, const uint32_t* image, uint32_t length);

dovra_status dovra_flex_read(dovra_hw* hw, uint32_t offset, uint8_t* data, uint32_t length);
dovra_status dovra_flex_write(dovra_hw* hw, uint32_t offset, const uint8_t* data, uint32_t length);
