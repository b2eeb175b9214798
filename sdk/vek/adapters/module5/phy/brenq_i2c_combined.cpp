/*
 * Reads and writes 16-bit registers with checksummed I2C transfers that are clocked through the
 * pin functions. A request sends the device address, two offset bytes, for a write two data bytes,
 * and the inverted checksum; a second start then turns the bus round for the reply, which is data
 * and checksum for a read and one verdict byte for a write. An ATTEMPT carries the running sum and
 * the first failure through these steps. Retry repeats a failed attempt after a bus reset. The
 * Unlocked functions leave the PHY flash ownership to their caller, and the plain ones wrap them
 * in it.
 */
#include "module5/phy/brenq_i2c_combined.h"

#include "module5/phy/brenq_i2c.h"
#include "module5/phy/brenq_i2c_pins.h"
#include "phy/cortina.h"

namespace {

constexpr uint32_t kAttempts = 3;
constexpr uint8_t kReadBit = 1;  // of a device address, and of the offset's high byte

constexpr uint16_t kRefusedValue = 0xBADA;
constexpr uint8_t kRefusedChecksum = 0xBD;
constexpr uint8_t kWriteAccepted = 0xFF;

struct DIRECTION {
    const char* Name;
    VEK_DEBUG_MASK Category;
    // Goes into the lowest bit of the first offset byte and so counts in the checksum.
    uint8_t OffsetBit;
    const char* LastStep;
};

constexpr DIRECTION kRead = {"read", VEK_TRACE_PHY_READ, kReadBit, "clock out NAC"};
constexpr DIRECTION kWrite = {"write", VEK_TRACE_PHY_WRITE, 0, "clock out NACK"};

// One attempt. After its first failure the remaining steps do nothing.
struct ATTEMPT {
    VEK_ADAPTER_HANDLE Handle;
    // A reference is enough, as kRead and kWrite live as long as the program.
    const DIRECTION& Direction;
    VEK_STATUS Status = VEK_SUCCESS;
    uint8_t Sum = 0;
};

// Called only while Status is still VEK_SUCCESS, so the first failure is the one that stays and
// the only one traced.
void Record(ATTEMPT* attempt, VEK_STATUS status, const char* step) {
    attempt->Status = status;
    if (status == VEK_SUCCESS) return;
    VekDebugPrint(attempt->Direction.Category, "ERROR I2C %s: %s failed\n", attempt->Direction.Name,
                  step);
}

void Send(ATTEMPT* attempt, uint8_t byte, const char* step) {
    if (attempt->Status != VEK_SUCCESS) return;
    Record(attempt, _VekBrenqI2CClockOutByteWithAck(attempt->Handle, byte), step);
}

void SendSummed(ATTEMPT* attempt, uint8_t byte, const char* step) {
    // The sum grows even after a failure, which has no effect, since nothing more is sent in that
    // attempt.
    attempt->Sum = _VekBrenqI2CChecksumAdd(attempt->Sum, byte);
    Send(attempt, byte, step);
}

// Gives 0 after a failure, which looks like data, so callers test Status before they use the byte.
uint8_t Receive(ATTEMPT* attempt, const char* step) {
    uint8_t byte = 0;
    if (attempt->Status != VEK_SUCCESS) return byte;
    Record(attempt, _VekBrenqI2CClockInByteWithAck(attempt->Handle, &byte), step);
    return byte;
}

void BeginRequest(ATTEMPT* attempt, uint8_t device_address, uint16_t offset) {
    _VekBrenqI2CStart(attempt->Handle);
    // The device address stays out of the checksum, which starts with the offset.
    Send(attempt, device_address, "clock out device address");
    // The offset moves up one bit to make room for the direction: reading 0x1234 sends 0x25, then
    // 0x34. Bit 15 falls out in the narrowing.
    SendSummed(attempt, offset >> 8 << 1 | attempt->Direction.OffsetBit, "clock out offset high");
    SendSummed(attempt, static_cast<uint8_t>(offset), "clock out offset low");
}

void TurnAround(ATTEMPT* attempt, uint8_t device_address) {
    // The complement closes the request: 0x25 and 0x34 add up to 0x59, so 0xA6 is sent.
    Send(attempt, ~attempt->Sum, "clock out XSUM");
    // A start without a stop before it keeps the bus, so request and reply remain one transfer.
    if (attempt->Status == VEK_SUCCESS) _VekBrenqI2CStart(attempt->Handle);
    Send(attempt, device_address | kReadBit, "clock out device address on re-start");
}

// Gives the reply's last byte.
uint8_t EndReply(ATTEMPT* attempt) {
    const uint8_t byte = Receive(attempt, attempt->Direction.LastStep);
    // After a failure no stop is sent here; the bus reset in Retry ends the transfer and lets go
    // of the pins.
    if (attempt->Status == VEK_SUCCESS) _VekBrenqI2CStop(attempt->Handle);
    return byte;
}

VEK_STATUS Refused(const DIRECTION& direction) {
    return VekTraceFailure(VEK_IO_FAILURE, direction.Category, "ERROR I2C %s: invalid XSUM\n",
                           direction.Name);
}

VEK_STATUS TryRead(VEK_ADAPTER_HANDLE handle, uint8_t device_address, uint16_t offset,
                   uint16_t* value) {
    ATTEMPT attempt = {handle, kRead};
    BeginRequest(&attempt, device_address, offset);
    TurnAround(&attempt, device_address);
    const uint8_t high = Receive(&attempt, "clock in data high");
    const uint8_t low = Receive(&attempt, "clock in data low");
    const uint8_t checksum = EndReply(&attempt);
    // Tested before *value is touched, so an attempt that broke off does not overwrite it with
    // zeros.
    if (attempt.Status != VEK_SUCCESS) return attempt.Status;
    *value = high << 8 | low;
    // 0xBADA alone could be a register's real content; it counts as a refusal only together with
    // the checksum byte 0xBD.
    return *value == kRefusedValue && checksum == kRefusedChecksum ? Refused(kRead) : VEK_SUCCESS;
}

VEK_STATUS TryWrite(VEK_ADAPTER_HANDLE handle, uint8_t device_address, uint16_t offset,
                    uint16_t value) {
    ATTEMPT attempt = {handle, kWrite};
    BeginRequest(&attempt, device_address, offset);
    // The data bytes count in the checksum, carry included: writing 0x00FF to 0x1234 gives 0x24 +
    // 0x34 = 0x58, then 0x157, which folds to 0x58, and 0xA7 is sent.
    SendSummed(&attempt, value >> 8, "clock out data high");
    SendSummed(&attempt, static_cast<uint8_t>(value), "clock out data low");
    TurnAround(&attempt, device_address);
    const uint8_t verdict = EndReply(&attempt);
    if (attempt.Status != VEK_SUCCESS) return attempt.Status;
    // Any other verdict is a failure, so the whole write is sent again while attempts remain.
    return verdict == kWriteAccepted ? VEK_SUCCESS : Refused(kWrite);
}

// *number is that of the last attempt made. A failed attempt may end in the middle of a transfer,
// with the pins taken: the last one gets its bus reset too.
template <typename Attempt>
VEK_STATUS Retry(VEK_ADAPTER_HANDLE handle, uint32_t* number, Attempt attempt) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < kAttempts; i++) {
        *number = i;
        status = attempt();
        if (status == VEK_SUCCESS) break;
        _VekBrenqI2CBusReset(handle);
    }
    return status;
}

}  // namespace

VEK_STATUS _VekBrenqReadI2CCombinedUnlocked(VEK_ADAPTER_HANDLE handle, uint16_t offset,
                                            uint16_t* value, uint8_t device_address) {
    VekDebugPrint(kRead.Category, "I2C read: device 0x%X, offset: 0x%X.\n", device_address, offset);
    uint32_t attempt = 0;
    const VEK_STATUS status =
        Retry(handle, &attempt, [&] { return TryRead(handle, device_address, offset, value); });
    if (status != VEK_SUCCESS) return status;
    // Attempts count from 0, so 0 here means that the first one succeeded.
    VekDebugPrint(kRead.Category, "I2C read: success - 0x%X (atempt %d)\n", *value, attempt);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqWriteI2CCombinedUnlocked(VEK_ADAPTER_HANDLE handle, uint16_t offset,
                                             uint16_t value, uint8_t device_address) {
    VekDebugPrint(kWrite.Category, "I2C write: device 0x%X, offset: 0x%X, value 0x%X.\n",
                  device_address, offset, value);
    uint32_t attempt = 0;
    const VEK_STATUS status =
        Retry(handle, &attempt, [&] { return TryWrite(handle, device_address, offset, value); });
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(kWrite.Category, "I2C write: success (atempt %d)\n", attempt);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqReadI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t offset, uint16_t* value,
                                    uint8_t device_address) {
    // One ownership covers all attempts and the bus resets between them.
    return _VekBrenqWithPhyOwnership(handle, [&] {
        return _VekBrenqReadI2CCombinedUnlocked(handle, offset, value, device_address);
    });
}

VEK_STATUS _VekBrenqWriteI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t offset, uint16_t value,
                                     uint8_t device_address) {
    return _VekBrenqWithPhyOwnership(handle, [&] {
        return _VekBrenqWriteI2CCombinedUnlocked(handle, offset, value, device_address);
    });
}

VEK_STATUS _VekBrenqDetectI2CPhyEeprom(VEK_ADAPTER_HANDLE handle) {
    // The ownership is given back after the scan whether or not it found a PHY.
    return _VekBrenqWithPhyOwnership(handle, [&] { return _VekCortinaDetectI2CPhyEeprom(handle); });
}
