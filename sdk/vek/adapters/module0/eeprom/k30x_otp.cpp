#include "module0/eeprom/k30x_otp.h"

#include "module0/eeprom/k30x_storage.h"
#include "module0/hardware/k461/dovra_k461_invm.h"
#include "storage/image_helpers.h"
#include "storage/otp.h"

namespace {

constexpr uint32_t OTP_PROTECTION = 0x1'2114;
constexpr BIT_FIELD PROTECTION_ENABLED = Bits(0, 0);

constexpr uint32_t OTP_LOCKS = 0x1'2220;
constexpr BIT_FIELD LOCK_SET = Bits(0, 0);

constexpr uint32_t OTP_CONTROL = 0x1'2324;
constexpr uint32_t CONTROL_PROGRAM_ENABLE = 0x5456'0A10;  // written
constexpr uint32_t CONTROL_BUSY = 0x4;                    // read
constexpr uint32_t CONTROL_READY = 0x1;

constexpr uint32_t SHADOW_RAM_WRITE = 0x1'2018;  // with the fields of DOVRA_EERD
constexpr uint32_t SHADOW_RAM_WORDS = 2048;

constexpr uint32_t DWORD_BYTES = 4;
constexpr uint32_t DWORD_BITS = 32;

constexpr uint32_t kProgramRounds = 10;
constexpr uint32_t kReadyStepUs = 5;
constexpr uint32_t kShadowReads = 100;
constexpr uint32_t kShadowPauseUs = 5;

VEK_STATUS _VekK461WaitOtpReady(VEK_ADAPTER_HANDLE handle, uint32_t mask, uint32_t expected,
                                uint32_t timeout_us, uint32_t step_us) {
    const bool ready =
        VekPoll(POLL_ORDER::READ_THEN_PAUSE, (timeout_us + step_us - 1) / step_us, step_us,
                [&] { return (StorageRegister(handle, OTP_CONTROL) & mask) == expected; });
    return ready ? VEK_SUCCESS : VEK_OTP_ACCESS_FAILED;
}

VEK_STATUS WaitUntilReady(VEK_ADAPTER_HANDLE handle, uint32_t timeout_us) {
    return _VekK461WaitOtpReady(handle, CONTROL_BUSY | CONTROL_READY, CONTROL_READY, timeout_us,
                                kReadyStepUs);
}

// With a fifth to spare.
uint32_t TimeForBitsUs(VEK_ADAPTER_HANDLE handle, uint32_t bits) {
    return handle->Otp.OneBitWriteTimeoutUs * bits * 12 / 10;
}

uint32_t DataRegister(uint32_t offset) { return DOVRA_INVM_DATA + offset / 4 * DWORD_BYTES; }

uint32_t LockIndex(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return offset / OtpLockSpan(handle->Otp);
}

// Writes a register of `bits` bits until `has_arrived`.
template <typename Check>
VEK_STATUS RunRounds(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value, uint32_t bits,
                     Check has_arrived) {
    uint32_t timeout_us = TimeForBitsUs(handle, DWORD_BITS);  // whatever was begun before
    for (uint32_t round = 0; round < kProgramRounds; ++round) {
        if (has_arrived()) return VEK_SUCCESS;
        if (WaitUntilReady(handle, timeout_us) != VEK_SUCCESS) break;
        (void)VekWriteMacRegister32(handle, reg, value);
        timeout_us = TimeForBitsUs(handle, bits);
        (void)WaitUntilReady(handle, timeout_us);
    }
    return VEK_OTP_ACCESS_FAILED;
}

template <typename Check>
VEK_STATUS Program(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value, uint32_t bits,
                   Check has_arrived) {
    (void)VekWriteMacRegister32(handle, OTP_CONTROL, CONTROL_PROGRAM_ENABLE);
    const VEK_STATUS status = RunRounds(handle, reg, value, bits, has_arrived);
    (void)VekWriteMacRegister32(handle, OTP_CONTROL, 0);
    return status;
}

VEK_STATUS _VekK30xWriteShadowRamWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    const uint32_t command = word << DOVRA_EERW_ADDRESS_SHIFT | DOVRA_EERW_START;
    (void)VekWriteMacRegister32(handle, SHADOW_RAM_WRITE, PutBits(command, DOVRA_EERW_DATA, value));
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kShadowReads, kShadowPauseUs, [&] {
        return StorageRegister(handle, SHADOW_RAM_WRITE) & DOVRA_EERW_DONE;
    });
    return done ? VEK_SUCCESS : VEK_TIMEOUT;
}

}  // namespace

VEK_STATUS _VekK461InitializeOtp(VEK_ADAPTER_HANDLE handle) {
    VEK_OTP_INFO& otp = handle->Otp;
    otp.AccessUnitSizeInBytes = DWORD_BYTES;
    otp.AccessUnitsPerLockBit = 2;
    otp.SizeInAccessUnits = DOVRA_INVM_DWORDS;
    otp.OneBitWriteTimeoutUs = 10;
    VekDebugPrint(VEK_TRACE_EEPROM,
                  "_VekK461InitializeOtp:\n\tAccessUnitSizeInBytes\t\t= %08X\n"
                  "\tAccessUnitsPerLockBit\t\t=%08X\n\tSizeInAccessUnits\t\t= %08X\n"
                  "\tOneBitWriteTimeoutUs\t\t=%08X\n\n",
                  otp.AccessUnitSizeInBytes, otp.AccessUnitsPerLockBit, otp.SizeInAccessUnits,
                  otp.OneBitWriteTimeoutUs);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK461IsOtpAvailable(VEK_ADAPTER_HANDLE handle, uint8_t* available) {
    *available = 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK461ReadOtp32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    *value = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, DataRegister(offset), value);
    VekDebugPrint(VEK_TRACE_EEPROM,
                  "_VekK461ReadOtp32:\n\tByteOffset\t\t= %08X\n\t*Buffer\t\t=%08X\n\n", offset,
                  *value);
    return status;
}

VEK_STATUS _VekK461WriteOtp32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    uint32_t found = 0;
    const VEK_STATUS status = Program(handle, DataRegister(offset), value, DWORD_BITS, [&] {
        return VekReadOtp32(handle, offset, &found) == VEK_SUCCESS && found == value;
    });
    return VekTraceFailure(status, VEK_TRACE_EEPROM,
                           "_VekK461WriteOtp32:\t%s\n\tByteOffset\t\t= %08X\n\tBuffer\t\t=%08X\n"
                           "\t\tReg32Value\t\t=%08X\n\n",
                           VekDescribeStatus(status), offset, value, found);
}

VEK_STATUS _VekK461GetOtpLockBit(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* bit) {
    const uint32_t index = LockIndex(handle, offset);
    *bit = GetBits(StorageRegister(handle, OTP_LOCKS + DWORD_BYTES * index), LOCK_SET);
    VekDebugPrint(VEK_TRACE_EEPROM,
                  "_VekK461GetOtpLockBit:\n\tLockBitIndex\t\t= %08X\n\t*LockBit\t\t=%08X\n", index,
                  *bit);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK461SetOtpLockBit(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t bit) {
    const uint32_t index = LockIndex(handle, offset);
    uint8_t found = 0;
    const VEK_STATUS status = Program(handle, OTP_LOCKS + DWORD_BYTES * index, bit, 1, [&] {
        return VekGetOtpLockBit(handle, offset, &found) == VEK_SUCCESS && found == bit;
    });
    return VekTraceFailure(status, VEK_TRACE_EEPROM,
                           "_VekK461SetOtpLockBit:\t%s\n\tLockBitIndex\t\t= %08X\n"
                           "\tLockBit\t\t=%08X\n\t\tReg32Value\t\t=%08X\n\n",
                           VekDescribeStatus(status), index, bit, found);
}

VEK_STATUS _VekK461GetOtpProtectionStatus(VEK_ADAPTER_HANDLE handle, uint32_t* enabled) {
    *enabled = GetBits(StorageRegister(handle, OTP_PROTECTION), PROTECTION_ENABLED);
    VekDebugPrint(VEK_TRACE_EEPROM,
                  "_VekK461GetOtpProtectionStatus:\n\tProtectingEnabled\t\t= %08X\n", *enabled);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xWriteShadowRamImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                       uint32_t length) {
    const uint32_t word_count = length / sizeof(uint16_t);
    if (word_count > SHADOW_RAM_WORDS) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t word = 0; word < SHADOW_RAM_WORDS && status == VEK_SUCCESS; ++word) {
        status = _VekK30xWriteShadowRamWord(handle, word, 0);
    }
    for (uint32_t word = 0; word < word_count && status == VEK_SUCCESS; ++word) {
        status = _VekK30xWriteShadowRamWord(handle, word, ImageWord(image, word));
    }
    return status;
}
