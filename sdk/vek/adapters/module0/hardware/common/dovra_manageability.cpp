#include "module0/hardware/common/dovra_manageability.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "vek/os.h"

namespace {

constexpr uint32_t FIRMWARE_NOTIFICATION = 0x1500;  // cleared by reading
constexpr uint32_t NOTIFICATION_RESET_DONE = 0x0004'0000;
constexpr uint32_t MANAGEABILITY_STATE = 0x5B30;
constexpr uint32_t STATE_CLOCK_GATED = 0x2000'0000;
constexpr uint32_t HOST_RAM_BASE = 0x8F40;  // which part of the firmware's memory the RAM shows

constexpr uint32_t MODE_PASS_THROUGH = 2;
constexpr uint32_t MODE_MANAGED = 3;
constexpr uint32_t MODE_AWAITING_FIRMWARE = 4;
constexpr BIT_FIELD INIT_CONTROL_2_FIRMWARE_MODE = Bits(14, 13);

constexpr uint8_t COMMAND_DHCP_INFO = 0x40;

constexpr uint32_t COOKIE_OFFSET = 0x6F0;
constexpr uint32_t COOKIE_SIGNATURE = 'H' | 'O' << 8 | 'V' << 16 | 'N' << 24;
constexpr uint8_t COOKIE_FILTERS = 0x01;

constexpr uint32_t kWordBytes = sizeof(uint32_t);
constexpr uint32_t kPayloadLimit = 1784;
constexpr uint32_t kLongestCommand = 1792;
constexpr uint32_t kLongestFirmware = 0x1'0000;
constexpr uint32_t kFirmwareBase = 0x1'0000;
constexpr uint32_t kWindowWords = 256;
constexpr uint32_t kFlexBytes = 2048;

constexpr uint32_t kPauseUs = 1'000;
constexpr uint32_t kIdleReads = 10;
constexpr uint32_t kCommandReads = 500;
constexpr uint32_t kResetReads = 1'000;
constexpr uint32_t kModeReads = 500;
constexpr uint32_t kFlexReads = 10;
constexpr uint32_t kFlexPauseUs = 5'000;

static_assert(sizeof(dovra_fw_cookie) == 16 && sizeof(dovra_host_command_header) == 8);

bool Fits(uint32_t offset, uint32_t length, uint32_t limit) {
    return length != 0 && offset <= limit && length <= limit - offset;
}

bool IsWholeWords(uint32_t length, uint32_t limit) {
    return Fits(0, length, limit) && length % kWordBytes == 0;
}

uint32_t FirmwareMode(dovra_hw* hw) {
    return GetBits(dovra_read_reg(hw, DOVRA_FWSM), DOVRA_FWSM_MODE);
}

bool IsClockRunning(dovra_hw* hw) {
    return (dovra_read_reg(hw, MANAGEABILITY_STATE) & STATE_CLOCK_GATED) == 0;
}

bool IsIdle(dovra_hw* hw) { return (dovra_read_reg(hw, DOVRA_HICR) & DOVRA_HICR_COMMAND) == 0; }

bool AwaitCommand(dovra_hw* hw) {
    return VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kCommandReads, kPauseUs,
                   [&] { return IsIdle(hw); });
}

bool CookieAsksForFiltering(dovra_hw* hw) {
    dovra_fw_cookie& cookie = hw->fw_cookie;
    uint32_t words[sizeof cookie / kWordBytes];
    for (uint32_t i = 0; i < std::size(words); ++i) {
        words[i] = dovra_read_reg_array(hw, DOVRA_HOST_RAM, COOKIE_OFFSET / kWordBytes + i);
    }
    std::memcpy(&cookie, words, sizeof cookie);
    const uint8_t stored = cookie.checksum;
    cookie.checksum = 0;
    const uint8_t computed =
        dovra_calculate_checksum(reinterpret_cast<const uint8_t*>(&cookie), sizeof cookie);
    return stored != computed || cookie.signature != COOKIE_SIGNATURE ||
           (cookie.status & COOKIE_FILTERS);
}

bool ResetFirmware(dovra_hw* hw) {
    dovra_read_reg(hw, FIRMWARE_NOTIFICATION);  // an old one must not pass for this reset's
    const uint32_t control = dovra_read_reg(hw, DOVRA_HICR) | DOVRA_HICR_FIRMWARE_RESET_EN;
    dovra_write_reg(hw, DOVRA_HICR, control);
    dovra_write_reg(hw, DOVRA_HICR, control | DOVRA_HICR_FIRMWARE_RESET);
    dovra_flush(hw);
    const auto is_reset = [&] {
        return dovra_read_reg(hw, FIRMWARE_NOTIFICATION) & NOTIFICATION_RESET_DONE;
    };
    const auto awaits_firmware = [&] {
        const uint32_t state = dovra_read_reg(hw, DOVRA_FWSM);
        return (state & DOVRA_FWSM_VALID) &&
               GetBits(state, DOVRA_FWSM_MODE) == MODE_AWAITING_FIRMWARE;
    };
    return VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kResetReads, kPauseUs, is_reset) &&
           VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kModeReads, kPauseUs, awaits_firmware);
}

dovra_status CheckFlexAccess(dovra_hw* hw, uint32_t offset, uint32_t length) {
    if (!Fits(offset, length, kFlexBytes)) return DOVRA_FAIL_PARAM;
    return dovra_read_reg(hw, DOVRA_MANC) & DOVRA_MANC_SMBUS_ENABLED ? DOVRA_SUCCESS
                                                                     : DOVRA_FAIL_HOST_IF;
}

bool AwaitFlexArea(dovra_hw* hw) {
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kFlexReads, kFlexPauseUs,
                   [&] { return (dovra_read_reg(hw, DOVRA_MANC) & DOVRA_MANC_FLEX_BUSY) == 0; });
}

}  // namespace

uint8_t dovra_calculate_checksum(const uint8_t* buffer, uint32_t length) {
    VekTraceEntry();
    if (buffer == nullptr) return 0;
    uint8_t checksum = 0;
    for (uint32_t i = 0; i < length; ++i) checksum -= buffer[i];
    return checksum;
}

bool dovra_check_mng_mode_generic(dovra_hw* hw) {
    VekTraceEntry();
    return FirmwareMode(hw) == MODE_MANAGED;
}

bool dovra_enable_mng_pass_thru(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->mac.asf_firmware_present) return false;
    const uint32_t control = dovra_read_reg(hw, DOVRA_MANC);
    if ((control & DOVRA_MANC_RECEIVE_ENABLED) == 0) return false;

    if (hw->mac.has_fwsm) {
        const uint32_t mode = FirmwareMode(hw);
        return IsClockRunning(hw) && mode == MODE_PASS_THROUGH;
    }
    if (hw->mac.type == dovra_K364 || hw->mac.type == dovra_K333) {
        const bool running = IsClockRunning(hw);
        uint16_t word = 0;
        if (dovra_read_nvm_word(hw, DOVRA_NVM_INIT_CONTROL_2, &word) != DOVRA_SUCCESS) return false;
        return running && GetBits(word, INIT_CONTROL_2_FIRMWARE_MODE) == MODE_PASS_THROUGH;
    }
    return (control & DOVRA_MANC_SMBUS_ENABLED) && (control & DOVRA_MANC_ASF_ENABLED) == 0;
}

bool dovra_enable_tx_pkt_filtering_generic(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.tx_pkt_filtering = hw->mac.ops.check_mng_mode(hw) &&
                               dovra_mng_enable_host_if_generic(hw) == DOVRA_SUCCESS &&
                               CookieAsksForFiltering(hw);
    return hw->mac.tx_pkt_filtering;
}

dovra_status dovra_mng_enable_host_if_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->mac.arc_subsystem_valid)
        return dovra_fail(DOVRA_FAIL_HOST_IF, "ARC subsystem not valid.");
    if ((dovra_read_reg(hw, DOVRA_HICR) & DOVRA_HOST_EN) == 0) {
        return dovra_fail(DOVRA_FAIL_HOST_IF, "DOVRA_HOST_EN bit disabled.");
    }
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, kIdleReads, kPauseUs, [&] { return IsIdle(hw); }))
        return DOVRA_SUCCESS;
    return dovra_fail(DOVRA_FAIL_HOST_IF, "Previous command timeout failed .");
}

dovra_status dovra_mng_host_if_write_generic(dovra_hw* hw, const uint8_t* buffer, uint16_t length,
                                             uint16_t offset, uint8_t* sum) {
    VekTraceEntry();
    if (!Fits(offset, length, kPayloadLimit)) return DOVRA_FAIL_PARAM;
    for (uint32_t done = 0; done < length;) {
        const uint32_t index = (offset + done) / kWordBytes;
        const uint32_t kept = (offset + done) % kWordBytes;
        const uint32_t bytes = std::min(kWordBytes - kept, length - done);
        uint32_t word = kept != 0 ? dovra_read_reg_array(hw, DOVRA_HOST_RAM, index) : 0;
        std::memcpy(reinterpret_cast<uint8_t*>(&word) + kept, buffer + done, bytes);
        dovra_write_reg_array(hw, DOVRA_HOST_RAM, index, word);
        done += bytes;
    }
    for (uint32_t i = 0; i < length; ++i) *sum += buffer[i];
    return DOVRA_SUCCESS;
}

dovra_status dovra_mng_write_cmd_header_generic(dovra_hw* hw, dovra_host_command_header* header) {
    VekTraceEntry();
    header->checksum =
        dovra_calculate_checksum(reinterpret_cast<const uint8_t*>(header), sizeof *header);
    uint32_t words[sizeof *header / kWordBytes];
    std::memcpy(words, header, sizeof words);
    for (uint32_t i = 0; i < std::size(words); ++i) {
        dovra_write_reg_array(hw, DOVRA_HOST_RAM, i, words[i]);
        dovra_flush(hw);
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_mng_write_dhcp_info_generic(dovra_hw* hw, const uint8_t* buffer,
                                               uint16_t length) {
    VekTraceEntry();
    dovra_host_command_header header = {
        .command = COMMAND_DHCP_INFO, .checksum = 0, .reserved = {}, .length = length};
    dovra_status status = dovra_mng_enable_host_if_generic(hw);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_mng_host_if_write_generic(hw, buffer, length, sizeof header, &header.checksum);
    if (status == DOVRA_SUCCESS) status = dovra_mng_write_cmd_header_generic(hw, &header);
    if (status == DOVRA_SUCCESS) dovra_set_reg_bits(hw, DOVRA_HICR, DOVRA_HICR_COMMAND);
    return status;
}

dovra_status dovra_host_interface_command(dovra_hw* hw, uint32_t* buffer, uint32_t length) {
    VekTraceEntry();
    if (!hw->mac.arc_subsystem_valid) {
        dovra_trace("Hardware doesn't support host interface command.");
        return DOVRA_SUCCESS;
    }
    if (!hw->mac.asf_firmware_present) {
        dovra_trace("Firmware is not present.");
        return DOVRA_SUCCESS;
    }
    if (!IsWholeWords(length, kLongestCommand))
        return dovra_fail(DOVRA_FAIL_HOST_IF, "Buffer length failure.");
    const uint32_t control = dovra_read_reg(hw, DOVRA_HICR);
    if ((control & DOVRA_HOST_EN) == 0)
        return dovra_fail(DOVRA_FAIL_HOST_IF, "DOVRA_HOST_EN bit disabled.");

    const uint32_t words = length / kWordBytes;
    for (uint32_t i = 0; i < words; ++i) dovra_write_reg_array(hw, DOVRA_HOST_RAM, i, buffer[i]);
    dovra_write_reg(hw, DOVRA_HICR, control | DOVRA_HICR_COMMAND);
    if (!AwaitCommand(hw) || (dovra_read_reg(hw, DOVRA_HICR) & DOVRA_HICR_STATUS_VALID) == 0) {
        return dovra_fail(DOVRA_FAIL_HOST_IF, "Command has failed with no status valid.");
    }
    for (uint32_t i = 0; i < words; ++i) buffer[i] = dovra_read_reg_array(hw, DOVRA_HOST_RAM, i);
    return DOVRA_SUCCESS;
}

dovra_status dovra_load_firmware(dovra_hw* hw, const uint32_t* image, uint32_t length) {
    VekTraceEntry();
    if (hw->mac.type < dovra_K461) {
        return dovra_fail(DOVRA_FAIL_CONFIG, "Hardware doesn't support loading FW by the driver");
    }
    const uint32_t control = dovra_read_reg(hw, DOVRA_HICR);
    if ((control & DOVRA_HOST_EN) == 0)
        return dovra_fail(DOVRA_FAIL_CONFIG, "DOVRA_HOST_EN bit disabled.");
    if ((control & DOVRA_HICR_MEMORY_BASE_EN) == 0) {
        return dovra_fail(DOVRA_FAIL_CONFIG, "DOVRA_HICR_MEMORY_BASE_EN bit disabled.");
    }
    if (!IsWholeWords(length, kLongestFirmware))
        return dovra_fail(DOVRA_FAIL_ARGUMENT, "Buffer length failure.");
    if (!ResetFirmware(hw)) return dovra_fail(DOVRA_FAIL_HOST_IF, "FW reset failed.");

    for (uint32_t i = 0; i < length / kWordBytes; ++i) {
        if (i % kWindowWords == 0)
            dovra_write_reg(hw, HOST_RAM_BASE, kFirmwareBase + i * kWordBytes);
        dovra_write_reg_array(hw, DOVRA_HOST_RAM, i % kWindowWords, image[i]);
    }
    dovra_set_reg_bits(hw, DOVRA_HICR, DOVRA_HICR_COMMAND);
    if (AwaitCommand(hw)) return DOVRA_SUCCESS;
    return dovra_fail(DOVRA_FAIL_HOST_IF, "New FW did not start within timeout period.");
}

dovra_status dovra_flex_read(dovra_hw* hw, uint32_t offset, uint8_t* data, uint32_t length) {
    VekTraceEntry();
    if (!hw->mac.asf_firmware_present) return DOVRA_FAIL_HOST_IF;
    if (!hw->mac.arc_subsystem_valid) {
        return dovra_fail(DOVRA_FAIL_HOST_IF,
                          "Flex Manageability registers and ARC subsystem not enabled.");
    }
    const dovra_status status = CheckFlexAccess(hw, offset, length);
    if (status != DOVRA_SUCCESS) return status;
    // Each read has to find the area idle, so none is repeated.
    const uint8_t* area = static_cast<const uint8_t*>(hw->hw_addr) + DOVRA_HOST_RAM + offset;
    for (uint32_t i = 0; i < length; ++i) {
        for (int read = 0; read < 2; ++read) {  // the second one counts
            if (!AwaitFlexArea(hw)) return DOVRA_FAIL_HOST_IF;
            data[i] = VekReadMappedRegister8(area + i);
        }
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_flex_write(dovra_hw* hw, uint32_t offset, const uint8_t* data, uint32_t length) {
    VekTraceEntry();
    if (!hw->mac.asf_firmware_present) return DOVRA_FAIL_MAC_INIT;
    const dovra_status status = CheckFlexAccess(hw, offset, length);
    if (status != DOVRA_SUCCESS) return status;
    for (uint32_t i = 0; i < length; ++i) {
        if (!AwaitFlexArea(hw)) return DOVRA_FAIL_HOST_IF;
        (void)dovra_write_flash_reg8(hw->back, hw->hw_addr, DOVRA_HOST_RAM + offset + i, data[i]);
    }
    return DOVRA_SUCCESS;
}
