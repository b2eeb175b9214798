/*
 * Turns requests of the driver into short firmware commands and judges the replies. Each command
 * starts zeroed in NewCommand, gets its fields through Put, and goes out by one of two ways.
 * Exchange brings the reply back into the message, for callers that need more of it than success
 * or failure. Send leaves it in the buffer registers and reads the status, and any shadow RAM
 * words, while it still holds the host interface.
 */
#include "module3/hardware/v345/lorvex_V345_firmware.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_host_interface.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"

namespace {

constexpr uint8_t PHY_TOKEN = 0x0A;
constexpr uint8_t SIDEBAND = 0x0B;
constexpr uint8_t READ_SHADOW_RAM = 0x31;
constexpr uint8_t WRITE_SHADOW_RAM = 0x33;
constexpr uint8_t COMMIT_SHADOW_RAM = 0x36;
constexpr uint8_t DISABLE_RX = 0xDE;

// Bytes of a command or reply, the highest first.
struct FIELD {
    // Counted from byte 0 of the message, so a field may start anywhere in a dword and run on into
    // the next.
    uint32_t At;
    uint32_t Size;
};

constexpr FIELD OPCODE = {0, 1};
constexpr FIELD LENGTH = {1, 1};
constexpr FIELD REPLY_STATUS = {2, 1};
constexpr FIELD CHECKSUM = {3, 1};
constexpr FIELD PORT = {4, 1};
constexpr FIELD TOKEN_PUT_BACK = {5, 1};
// Byte 5 has another meaning for each opcode: here it tells a write from a read, for the token it
// tells putting back from getting.
constexpr FIELD SIDEBAND_IS_WRITE = {5, 1};
constexpr FIELD SIDEBAND_REGISTER = {6, 2};
// Bytes 10 to 13 lie half in Dwords[2] and half in Dwords[3], which is why Put and Get work byte
// by byte.
constexpr FIELD SIDEBAND_VALUE = {10, 4};
constexpr FIELD SIDEBAND_REPLY_VALUE = {4, 4};
constexpr FIELD SHADOW_RAM_LENGTH = {1, 2};  // in place of LENGTH
constexpr FIELD SHADOW_RAM_BYTE_ADDRESS = {4, 4};
constexpr FIELD SHADOW_RAM_BYTE_COUNT = {8, 2};
constexpr uint32_t SHADOW_RAM_DATA = 12;  // here the words stand low byte first

constexpr uint8_t NO_CHECKSUM = 0xFF;
constexpr uint8_t TOKEN_BUSY = 0x80;
constexpr BIT_FIELD HEADER_OUTCOME = Bits(19, 16);  // the low half of the status byte

// Room for 16 bytes, the longest command built here. The words of a shadow RAM read can be far
// more, so Send copies them straight from the registers to the caller.
struct MESSAGE {
    uint32_t Bytes;
    uint32_t Dwords[4];
};

// Goes from the last byte of the field to the first, taking the low byte of the value each time. A
// byte count of 0x0400 puts 0x00 in byte 9 and 0x04 in byte 8, so Dwords[2] gains 0x0004. The bits
// are ORed in, so a field must still be 0 when it is put. Bytes of the value beyond the field's
// size are dropped.
void Put(MESSAGE* message, FIELD field, uint32_t value) {
    for (uint32_t at = field.At + field.Size; at-- > field.At; value >>= 8) {
        message->Dwords[at / 4] |= (value & 0xFF) << 8 * (at % 4);
    }
}

uint32_t Get(const MESSAGE& message, FIELD field) {
    uint32_t value = 0;
    for (uint32_t at = field.At; at < field.At + field.Size; at++) {
        value = value << 8 | (message.Dwords[at / 4] >> 8 * (at % 4) & 0xFF);
    }
    return value;
}

MESSAGE NewCommand(uint8_t opcode, uint32_t bytes) {
    MESSAGE command = {bytes, {}};
    Put(&command, OPCODE, opcode);
    Put(&command, CHECKSUM, NO_CHECKSUM);
    return command;
}

// `bytes` is what gets sent, in whole dwords, while `length` counts the bytes in use after the
// four of the header. A sideband command uses bytes 4 to 13, so its length is 10 and it is sent as
// 16.
MESSAGE NewPortCommand(lorvex_hw* hw, uint8_t opcode, uint32_t bytes, uint8_t length) {
    MESSAGE command = NewCommand(opcode, bytes);
    Put(&command, LENGTH, length);
    Put(&command, PORT, hw->bus.lan_id);
    return command;
}

// Callers count in words and the firmware in bytes, so offset and count are doubled: word 0x301
// becomes byte address 0x602. The length takes bytes 1 and 2 here, so LENGTH must not be put as
// well.
MESSAGE NewShadowRamCommand(uint8_t opcode, uint16_t length, uint32_t offset, uint32_t count) {
    MESSAGE command = NewCommand(opcode, 16);
    Put(&command, SHADOW_RAM_LENGTH, length);
    Put(&command, SHADOW_RAM_BYTE_ADDRESS, 2 * offset);
    Put(&command, SHADOW_RAM_BYTE_COUNT, 2 * count);
    return command;
}

MESSAGE NewSidebandCommand(lorvex_hw* hw, uint32_t reg) {
    MESSAGE command = NewPortCommand(hw, SIDEBAND, 16, 10);
    Put(&command, SIDEBAND_REGISTER, reg);
    return command;
}

lorvex_status Judge(uint32_t reply_header) {
    return GetBits(reply_header, HEADER_OUTCOME) == LORVEX_HOST_REPLY_SUCCESS
               ? LORVEX_SUCCESS
               : LORVEX_FAIL_HOST_INTERFACE;
}

// The reply takes the command's place.
lorvex_status Exchange(lorvex_hw* hw, MESSAGE* message) {
    return lorvex_host_interface_command(hw, message->Dwords, message->Bytes,
                                         LORVEX_HOST_TIMEOUT_MS, true);
}

// The reply stays in the buffer registers. Its status, and `count` words of shadow RAM, are read
// there before the lock goes: after that the other port's command may overwrite them.
lorvex_status Send(lorvex_hw* hw, MESSAGE command, uint32_t count = 0, uint16_t* words = nullptr) {
    return lorvex_with_resources(hw, LORVEX_RESOURCE_HOST_INTERFACE, [&] {
        // The unlocked variant, because the lock is already held here and must last until the
        // reply has been read.
        lorvex_status status = lorvex_host_interface_command_unlocked(
            hw, command.Dwords, command.Bytes, LORVEX_HOST_TIMEOUT_MS, false);
        // The reply was not copied back into `command`, so its header comes from the first buffer
        // register.
        if (status == LORVEX_SUCCESS) status = Judge(lorvex_read_reg(hw, LORVEX_HOST_BUFFER));
        if (status != LORVEX_SUCCESS) return status;
        // Each dword holds two words, the first in its low half, so word i stands 2 * i bytes into
        // the data.
        for (uint32_t i = 0; i < count; i += 2) {
            uint32_t pair = 0;
            if (!lorvex_read_data(hw, LORVEX_HOST_BUFFER + SHADOW_RAM_DATA + 2 * i, &pair)) {
                return LORVEX_FAIL_HOST_INTERFACE;
            }
            words[i] = static_cast<uint16_t>(pair);
            // With an odd count the upper half of the last dword is dropped, or it would be stored
            // one past the end of `words`.
            if (i + 1 < count) words[i + 1] = static_cast<uint16_t>(pair >> 16);
        }
        return status;
    });
}

}  // namespace

lorvex_status lorvex_firmware_read_words(lorvex_hw* hw, uint32_t offset, uint32_t count,
                                         uint16_t* words) {
    return Send(hw, NewShadowRamCommand(READ_SHADOW_RAM, 6, offset, count), count, words);
}

lorvex_status lorvex_firmware_write_word(lorvex_hw* hw, uint32_t offset, uint16_t value) {
    MESSAGE command = NewShadowRamCommand(WRITE_SHADOW_RAM, 10, offset, 1);
    // Set directly and not through Put, which would store the high byte first. 0x1234 has to stand
    // as 0x34 in byte 12 and 0x12 in byte 13.
    command.Dwords[SHADOW_RAM_DATA / 4] = value;
    return Send(hw, command);
}

lorvex_status lorvex_firmware_commit(lorvex_hw* hw) {
    // The header alone, four bytes, with a length of 0.
    return Send(hw, NewCommand(COMMIT_SHADOW_RAM, 4));
}

lorvex_status lorvex_firmware_disable_rx(lorvex_hw* hw) {
    MESSAGE message = NewPortCommand(hw, DISABLE_RX, 8, 1);
    const lorvex_status status = Exchange(hw, &message);
    return status != LORVEX_SUCCESS ? status : Judge(message.Dwords[0]);
}

lorvex_status lorvex_read_mvrx_sb_reg_hostif_v345a(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                                   uint32_t* value) {
    MESSAGE message = NewSidebandCommand(hw, reg);
    const lorvex_status status = Exchange(hw, &message);
    *value = Get(message, SIDEBAND_REPLY_VALUE);
    // The header of the reply counts only if the exchange itself worked; otherwise the first error
    // is passed on.
    return status != LORVEX_SUCCESS ? status : Judge(message.Dwords[0]);
}

lorvex_status lorvex_write_mvrx_sb_reg_hostif_v345a(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                                    uint32_t value) {
    MESSAGE command = NewSidebandCommand(hw, reg);
    // Reads and writes share the opcode, and this byte makes it a write.
    Put(&command, SIDEBAND_IS_WRITE, 1);
    Put(&command, SIDEBAND_VALUE, value);
    return Send(hw, command);
}

lorvex_status lorvex_get_phy_token(lorvex_hw* hw) {
    MESSAGE message = NewPortCommand(hw, PHY_TOKEN, 8, 2);
    const lorvex_status status = Exchange(hw, &message);
    if (status != LORVEX_SUCCESS) {
        (void)lorvex_put_phy_token(hw);  // only the answer may have been lost
        return status;
    }
    // Takes the whole status byte, unlike Judge, which sees just its low half. TOKEN_BUSY is 0x80,
    // whose low half is 0, so a busy token could not be told from other answers there.
    const uint32_t answer = Get(message, REPLY_STATUS);
    if (answer == LORVEX_HOST_REPLY_SUCCESS) return status;
    return answer == TOKEN_BUSY ? LORVEX_FAIL_TOKEN_BUSY : LORVEX_FAIL_TOKEN_REFUSED;
}

lorvex_status lorvex_put_phy_token(lorvex_hw* hw) {
    MESSAGE message = NewPortCommand(hw, PHY_TOKEN, 8, 2);
    Put(&message, TOKEN_PUT_BACK, 1);
    const lorvex_status status = Exchange(hw, &message);
    // A failed exchange is passed on as it is. What remains below is an answer that arrived and
    // refuses, and that gets its own status and a trace.
    if (status != LORVEX_SUCCESS || Get(message, REPLY_STATUS) == LORVEX_HOST_REPLY_SUCCESS) {
        return status;
    }
    return VekTraceFailure(LORVEX_FAIL_TOKEN_REFUSED, VEK_TRACE_HARDWARE_CODE,
                           "%s: Put PHY Token host interface command failed", __func__);
}
