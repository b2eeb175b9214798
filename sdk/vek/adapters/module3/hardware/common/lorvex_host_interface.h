// Commands to the management firmware, and its mode.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// The registers that hold a command and then its reply, first byte lowest.
constexpr uint32_t LORVEX_HOST_BUFFER = 0x15800;
constexpr uint32_t LORVEX_HOST_BUFFER_BYTES = 1792;
constexpr uint32_t LORVEX_HOST_TIMEOUT_MS = 500;
constexpr uint8_t LORVEX_HOST_REPLY_SUCCESS = 1;

struct lorvex_host_interface_header {
    uint8_t command;
    uint8_t length;  // of what follows the header
    uint8_t status;  // of a reply; 0 in a command
    uint8_t checksum;
};

// Sends `length` bytes and, with `want_reply`, puts the reply in their place. Success means that
// the firmware answered: its status is the caller's to judge. Takes LORVEX_RESOURCE_HOST_INTERFACE.
lorvex_status lorvex_host_interface_command(lorvex_hw* hw, uint32_t* buffer, uint32_t length,
                                            uint32_t timeout_ms, bool want_reply);
// The same for a caller that holds the resource, because it reads the buffer registers afterwards.
lorvex_status lorvex_host_interface_command_unlocked(lorvex_hw* hw, uint32_t* buffer,
                                                     uint32_t length, uint32_t timeout_ms,
                                                     bool want_reply);
// Judges the reply that stands in the buffer registers. `reply_status` may be null.
lorvex_status lorvex_get_hi_status(lorvex_hw* hw, uint8_t* reply_status);
// The byte that makes these add up to 0; 0 for a null buffer.
uint8_t lorvex_calculate_checksum(const uint8_t* buffer, uint32_t length);

lorvex_status lorvex_set_fw_drv_ver_generic(lorvex_hw* hw, uint8_t major, uint8_t minor,
                                            uint8_t build, uint8_t sub);

bool lorvex_fw_passthrough_mode(lorvex_hw* hw);
// Whether management traffic passes through this port.
bool lorvex_fw_manageability_enabled(lorvex_hw* hw);
