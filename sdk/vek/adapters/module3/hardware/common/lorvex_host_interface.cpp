/*
 * Sends commands to the management firmware through a block of buffer registers and collects the
 * replies from the same block. A command runs in fixed steps: check the length, see that the
 * interface is enabled, fill the buffer, set the pending bit, wait until the firmware clears it,
 * and then copy the reply if one is wanted. Buffer and control register are shared, so the locked
 * form holds a resource around all of this, and callers of the unlocked form must hold it
 * themselves. The mode queries at the end only read registers and need no command.
 */
#include "module3/hardware/common/lorvex_host_interface.h"

#include <cstddef>
#include <cstring>

#include "module3/hardware/common/lorvex_glue.h"

namespace {

constexpr uint32_t HOST_CONTROL = 0x15F00;
constexpr uint32_t HOST_STATUS_VALID = 1u << 2;
constexpr uint32_t HOST_PENDING = 1u << 1;
constexpr uint32_t LORVEX_HOST_EN = 1u << 0;

constexpr uint32_t FIRMWARE_EVENTS = 0x15F0C;
constexpr uint32_t FIRMWARE_EVENTS_RESET_SEEN = 1u << 9;

// The first register of a reply.
constexpr BIT_FIELD REPLY_STATUS = Bits(23, 16);
constexpr BIT_FIELD REPLY_LENGTH = Bits(15, 8);

constexpr BIT_FIELD FIRMWARE_MODE = Bits(3, 1);  // mac_regs->firmware_status
constexpr uint32_t FIRMWARE_MODE_PASS_THROUGH = 2;
constexpr uint32_t MANAGEMENT_CONTROL = 0x5820;
constexpr uint32_t MANAGEMENT_RECEIVES = 1u << 17;
constexpr uint32_t MANAGEMENT_CLOCK_STOPPED = 1u << 29;  // mac_regs->port_swap

constexpr uint8_t DRIVER_INFO = 0xDD;
constexpr uint8_t DRIVER_INFO_LENGTH = 5;

// Laid out as it goes into the buffer registers: 4 bytes of header, the 5 that DRIVER_INFO_LENGTH
// counts, and 3 of padding that round the 9 up to three whole registers.
struct lorvex_driver_info_command {
    lorvex_host_interface_header header;
    uint8_t port;
    uint8_t sub;
    uint8_t build;
    uint8_t minor;
    uint8_t major;
    uint8_t padding[3];
};
static_assert(sizeof(lorvex_driver_info_command) == 12);

constexpr uint32_t kHeaderBytes = sizeof(lorvex_host_interface_header);
constexpr uint32_t kReplyPauseUs = 1'000;
constexpr uint32_t kDriverInfoAttempts = 4;

// Both forms of the command speak under this name.
constexpr char kCommandName[] = "lorvex_host_interface_command";

lorvex_status Fail(const char* text) {
    return lorvex_fail(LORVEX_FAIL_HOST_INTERFACE, text, kCommandName);
}

// Lets through 1 to 1792 bytes. Alignment is a separate check with a status of its own, made later
// by the unlocked form.
lorvex_status CheckLength(uint32_t length) {
    if (length != 0 && length <= LORVEX_HOST_BUFFER_BYTES) return LORVEX_SUCCESS;
    return VekTraceFailure(LORVEX_FAIL_HOST_INTERFACE, VEK_TRACE_HARDWARE_CODE,
                           "%s: Buffer length failure buffersize=%d.\n", kCommandName, length);
}

// Polls about once a millisecond, so the count of polls equals the timeout in milliseconds. A read
// that fails counts as still pending. With a timeout of 0 the poll's verdict is passed over, and
// the valid bit alone decides.
bool WaitForReply(lorvex_hw* hw, uint32_t timeout_ms) {
    uint32_t control = 0;
    const bool finished = VekPoll(POLL_ORDER::READ_THEN_PAUSE, timeout_ms, kReplyPauseUs, [&] {
        return lorvex_try_read_reg(hw, HOST_CONTROL, &control) && (control & HOST_PENDING) == 0;
    });
    if (!finished && timeout_ms != 0) return false;
    return lorvex_try_read_reg(hw, HOST_CONTROL, &control) && (control & HOST_STATUS_VALID) != 0;
}

// `length` is a multiple of 4, so the reply's last register fits when its last byte does.
lorvex_status ReadReply(lorvex_hw* hw, uint32_t* buffer, uint32_t length) {
    if (!lorvex_read_data(hw, LORVEX_HOST_BUFFER, &buffer[0])) return LORVEX_FAIL_HOST_INTERFACE;
    // The length byte leaves out the header. A value of 8 makes 12 bytes, or three registers; 9
    // makes 13 bytes, which a 12-byte buffer must refuse and a 16-byte one holds in four
    // registers. By the time of a refusal buffer[0] has already been overwritten.
    const uint32_t reply_length = kHeaderBytes + GetBits(buffer[0], REPLY_LENGTH);
    if (length < reply_length) return Fail("Buffer not large enough for reply message.");
    for (uint32_t i = 1; 4 * i < reply_length; ++i) {
        if (!lorvex_read_data(hw, LORVEX_HOST_BUFFER + 4 * i, &buffer[i])) {
            return LORVEX_FAIL_HOST_INTERFACE;
        }
    }
    return LORVEX_SUCCESS;
}

bool IsPassingThrough(lorvex_hw* hw) {
    const uint32_t status = lorvex_read_reg(hw, hw->mac_regs->firmware_status);
    return GetBits(status, FIRMWARE_MODE) == FIRMWARE_MODE_PASS_THROUGH;
}

}  // namespace

uint8_t lorvex_calculate_checksum(const uint8_t* buffer, uint32_t length) {
    VekTraceEntry();
    uint8_t rest = 0;
    // The subtraction wraps at 256, which is what makes the sum come out as 0. Bytes that add up
    // to 0xF1 give 0x0F.
    for (uint32_t i = 0; buffer != nullptr && i < length; ++i) rest -= buffer[i];
    return rest;
}

lorvex_status lorvex_host_interface_command_unlocked(lorvex_hw* hw, uint32_t* buffer,
                                                     uint32_t length, uint32_t timeout_ms,
                                                     bool want_reply) {
    const lorvex_status status = CheckLength(length);
    if (status != LORVEX_SUCCESS) return status;

    lorvex_set_reg_bits(hw, FIRMWARE_EVENTS, FIRMWARE_EVENTS_RESET_SEEN);
    // The 0 stands if the read fails, so a device that does not answer is treated like one whose
    // interface is disabled, and nothing is written to the buffer.
    uint32_t control = 0;
    (void)lorvex_try_read_reg(hw, HOST_CONTROL, &control);
    if ((control & LORVEX_HOST_EN) == 0) return Fail("LORVEX_HOST_EN bit disabled.");
    if (length % 4 != 0) {
        return VekTraceFailure(LORVEX_FAIL_ARGUMENT, VEK_TRACE_HARDWARE_CODE,
                               "%s: Buffer length failure, not aligned to dword", kCommandName);
    }
    // In the place of a lost one the last command's register would count.
    for (uint32_t i = 0; i < length / 4; ++i) {
        if (!lorvex_try_write_reg(hw, LORVEX_HOST_BUFFER + 4 * i, buffer[i])) {
            return LORVEX_FAIL_HOST_INTERFACE;
        }
    }
    // This hands the command over, so it must come after the last buffer write. The other control
    // bits go back as they were read above.
    if (!lorvex_try_write_reg(hw, HOST_CONTROL, control | HOST_PENDING)) {
        return LORVEX_FAIL_HOST_INTERFACE;
    }
    if (!WaitForReply(hw, timeout_ms)) return Fail("Command has failed with no status valid.\n");
    return want_reply ? ReadReply(hw, buffer, length) : LORVEX_SUCCESS;
}

lorvex_status lorvex_host_interface_command(lorvex_hw* hw, uint32_t* buffer, uint32_t length,
                                            uint32_t timeout_ms, bool want_reply) {
    VekTraceEntry();
    // Checked before the lock is taken, so a bad length returns without touching the resource.
    lorvex_status status = CheckLength(length);
    if (status != LORVEX_SUCCESS) return status;
    status = hw->mac.ops.acquire_swfw_sync(hw, LORVEX_RESOURCE_HOST_INTERFACE);
    if (status != LORVEX_SUCCESS) return status;
    status = lorvex_host_interface_command_unlocked(hw, buffer, length, timeout_ms, want_reply);
    // Reached after success and failure alike, since the unlocked form reports through its status
    // and has no other way out.
    hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_HOST_INTERFACE);
    return status;
}

lorvex_status lorvex_get_hi_status(lorvex_hw* hw, uint8_t* reply_status) {
    VekTraceEntry();
    // Reads the register and not the caller's copy, so it fits after a command sent without
    // want_reply. The resource must still be held, or another command may have replaced the reply.
    const uint8_t status = GetBits(lorvex_read_reg(hw, LORVEX_HOST_BUFFER), REPLY_STATUS);
    if (reply_status != nullptr) *reply_status = status;
    if (status == LORVEX_HOST_REPLY_SUCCESS) return LORVEX_SUCCESS;
    return VekTraceFailure(LORVEX_FAIL_HOST_INTERFACE, VEK_TRACE_HARDWARE_CODE,
                           "%s: Host interface error=%x.\n", __func__, status);
}

lorvex_status lorvex_set_fw_drv_ver_generic(lorvex_hw* hw, uint8_t major, uint8_t minor,
                                            uint8_t build, uint8_t sub) {
    VekTraceEntry();
    lorvex_driver_info_command command = {
        {DRIVER_INFO, DRIVER_INFO_LENGTH, 0, 0},
        static_cast<uint8_t>(hw->bus.func),
        sub,
        build,
        minor,
        major,
        {},
    };
    // Computed while the checksum byte is still 0 and over 9 bytes, without the padding. With the
    // byte filled in, those 9 add up to 0.
    command.header.checksum = lorvex_calculate_checksum(reinterpret_cast<const uint8_t*>(&command),
                                                        kHeaderBytes + DRIVER_INFO_LENGTH);

    lorvex_status status = LORVEX_SUCCESS;
    // Repeats only when the exchange itself failed. An answer ends the loop at once, even one that
    // refuses the version, and after four failures the last status is returned.
    for (uint32_t attempt = 0; attempt < kDriverInfoAttempts; ++attempt) {
        uint32_t buffer[sizeof command / 4];  // a failed attempt may leave a reply's header in it
        std::memcpy(buffer, &command, sizeof command);
        status =
            lorvex_host_interface_command(hw, buffer, sizeof buffer, LORVEX_HOST_TIMEOUT_MS, true);
        if (status != LORVEX_SUCCESS) continue;
        return GetBits(buffer[0], REPLY_STATUS) == LORVEX_HOST_REPLY_SUCCESS
                   ? LORVEX_SUCCESS
                   : LORVEX_FAIL_HOST_INTERFACE;
    }
    return status;
}

bool lorvex_fw_passthrough_mode(lorvex_hw* hw) {
    // The V128 is ruled out before its mode register is read.
    return hw->mac.type != lorvex_mac_V128 && IsPassingThrough(hw);
}

bool lorvex_fw_manageability_enabled(lorvex_hw* hw) {
    if (!IsPassingThrough(hw)) return false;
    if ((lorvex_read_reg(hw, MANAGEMENT_CONTROL) & MANAGEMENT_RECEIVES) == 0) return false;
    // The order of the type values matters: those above lorvex_mac_V344 are not asked about the
    // stopped clock.
    return hw->mac.type > lorvex_mac_V344 ||
           (lorvex_read_reg(hw, hw->mac_regs->port_swap) & MANAGEMENT_CLOCK_STOPPED) == 0;
}
