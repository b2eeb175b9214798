#include "module0/flash/k30x_flash_access.h"

#include <algorithm>
#include <cstring>

#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/flash/k30x_flash_registers.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "storage/image_helpers.h"

namespace {

constexpr uint32_t EECD_FLASH_WRITES = 0x30;
constexpr uint32_t FLASH_WRITES_ENABLED = 0x20;
constexpr uint32_t FLASH_WRITES_DISABLED = 0x10;

// A K300 has its flash on the software pins: data in DOVRA_CTRL, the others in DOVRA_CTRL_EXT.
constexpr uint32_t K300_DATA_OUT_DRIVEN = 0x0080'0000;
constexpr uint32_t K300_DATA_IN_DRIVEN = DOVRA_CTRL_PIN0_OUTPUT;
constexpr uint32_t K300_CLOCK_AND_SELECT_DRIVEN = 0x0C00;
constexpr uint32_t K300_DESELECT = 0x0080;
constexpr uint32_t K300_CLOCK = 0x0040;
constexpr uint32_t K300_PINS_REACH_FLASH = 0x0010;
constexpr uint8_t K300_DATA_IN_SHIFT = 18;
constexpr uint8_t FLA_DATA_IN_SHIFT = 3;

constexpr uint32_t IO_DATA_PORT = 4;
constexpr uint32_t IO_FLASH_START = 0x8'0000;  // the addresses below are registers

constexpr uint32_t kGrantReads = 10'000;
constexpr uint32_t kGrantPauseUs = 100;
constexpr uint32_t kEraseReads = 100'000;
constexpr uint32_t kErasePauseUs = 1'000;
constexpr uint32_t kK363EraseMs = 3'000;
constexpr uint32_t kK363ErasedLooks = 10;
constexpr uint32_t kK363ErasedPauseUs = 1'000'000;

// ---- The pins

void RestPins(VEK_ADAPTER_HANDLE handle) {
    _VekSerialFlashSetChipSelect(handle, 1);
    _VekSerialFlashSetDataOut(handle, 0);
    _VekSerialFlashLowerClock(handle);
}

VEK_STATUS ConnectPinsOfK300(VEK_ADAPTER_HANDLE handle) {
    RestPins(handle);
    VEK_STATUS status =
        ChangeStorageRegister(handle, DOVRA_CTRL, K300_DATA_IN_DRIVEN, K300_DATA_OUT_DRIVEN);
    if (status != VEK_SUCCESS) return status;
    status = ChangeStorageRegister(handle, DOVRA_CTRL_EXT, 0, K300_CLOCK_AND_SELECT_DRIVEN);
    if (status != VEK_SUCCESS) return status;
    return ChangeStorageRegister(handle, DOVRA_CTRL_EXT, 0, K300_PINS_REACH_FLASH);
}

// A grant that does not come is no failure: the sequence runs all the same.
VEK_STATUS _VekK30xBeginSerialFlashAccess(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == K30X_K300) return ConnectPinsOfK300(handle);
    const uint32_t access = handle->Flash.Serial.ControlRegister;
    const VEK_STATUS status = ChangeStorageRegister(handle, access, 0, FLA_REQUEST);
    if (status != VEK_SUCCESS) return status;
    (void)VekPoll(POLL_ORDER::READ_THEN_PAUSE, kGrantReads, kGrantPauseUs,
                  [&] { return StorageRegister(handle, access) & FLA_GRANT; });
    RestPins(handle);
    return VEK_SUCCESS;
}

void _VekK30xEndSerialFlashAccess(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType != K30X_K300) {
        (void)ChangeStorageRegister(handle, handle->Flash.Serial.ControlRegister, FLA_REQUEST, 0);
        return;
    }
    RestPins(handle);
    (void)ChangeStorageRegister(handle, DOVRA_CTRL_EXT, K300_PINS_REACH_FLASH, 0);
    (void)ChangeStorageRegister(handle, DOVRA_CTRL, K300_DATA_OUT_DRIVEN, 0);
    (void)ChangeStorageRegister(handle, DOVRA_CTRL_EXT, K300_CLOCK_AND_SELECT_DRIVEN, 0);
}

// ---- The I/O resource

VEK_STATUS SelectFlashOffset(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    if (handle->IoBase == 0) return VEK_IO_FAILURE;
    if (offset > UINT32_MAX - IO_FLASH_START) return VEK_INVALID_PARAMETER;
    (void)VekK30xMapAndIdFlash(handle);
    return VekWritePort32(handle->IoBase, IO_FLASH_START + offset) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

template <typename T>
uint64_t DataPort(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    constexpr uint32_t lane_mask = sizeof(T) == 1 ? 3 : sizeof(T) == 2 ? 1 : 0;
    return handle->IoBase + IO_DATA_PORT + (offset & lane_mask);
}

template <typename T>
VEK_STATUS ReadPort(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value, T (*read)(uint64_t)) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = SelectFlashOffset(handle, offset);
    if (status == VEK_SUCCESS) *value = read(DataPort<T>(handle, offset));
    return status;
}

template <typename T>
VEK_STATUS WritePort(VEK_ADAPTER_HANDLE handle, uint32_t offset, T value,
                     uint8_t (*write)(uint64_t, T), T (*read)(uint64_t)) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = SelectFlashOffset(handle, offset);
    if (status != VEK_SUCCESS) return status;
    const uint64_t port = DataPort<T>(handle, offset);
    return ProgramByController(
        handle, [&] { return write(port, value) != 0; }, [&] { return read(port) == value; });
}

// ---- Erasing

VEK_STATUS RunControllerErase(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VekWriteMacRegister32(handle, K30X_FLA, FLA_ERASE);
    if (status != VEK_SUCCESS) return status;
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, kEraseReads, kErasePauseUs, [&] {
            uint32_t access = 0;
            status = ReadStorageRegister(handle, K30X_FLA, &access);
            return status != VEK_SUCCESS || (access & FLA_BUSY) == 0;
        })) {
        return status;
    }
    VekDebugPrint(VEK_TRACE_FLASH,
                  "FLA bit indicates flash is busy and is not clearing. Erase did not succeed.\n");
    return VEK_FLASH_WRITE_FAILED;
}

}  // namespace

void _VekK30xSetupSerialFlashRegisters(VEK_ADAPTER_HANDLE handle) {
    VEK_SERIAL_FLASH_INTERFACE& pins = handle->Flash.Serial;
    pins = {};
    pins.Acquire = _VekK30xBeginSerialFlashAccess;
    pins.Release = _VekK30xEndSerialFlashAccess;
    if (handle->MacType == K30X_K300) {
        pins.ControlRegister = DOVRA_CTRL_EXT;
        pins.ClockMask = K300_CLOCK;
        pins.ChipSelectMask = K300_DESELECT;
        pins.DataRegister = DOVRA_CTRL;
        pins.DataOutMask = DOVRA_CTRL_PIN1;
        pins.DataInMask = DOVRA_CTRL_PIN0;
        pins.DataInShift = K300_DATA_IN_SHIFT;
        return;
    }
    pins.ControlRegister = pins.DataRegister = handle->MacType == K30X_K461 ? K461_FLA : K30X_FLA;
    pins.ClockMask = FLA_CLOCK;
    pins.ChipSelectMask = FLA_DESELECT;
    pins.DataOutMask = FLA_DATA_OUT;
    pins.DataInMask = FLA_DATA_IN;
    pins.DataInShift = FLA_DATA_IN_SHIFT;
}

VEK_STATUS _VekK30xFlashWriteEnable(VEK_ADAPTER_HANDLE handle) {
    return ChangeStorageRegister(handle, DOVRA_EECD, EECD_FLASH_WRITES, FLASH_WRITES_ENABLED);
}

VEK_STATUS _VekK30xFlashWriteDisable(VEK_ADAPTER_HANDLE handle) {
    return ChangeStorageRegister(handle, DOVRA_EECD, EECD_FLASH_WRITES, FLASH_WRITES_DISABLED);
}

VEK_STATUS _VekK30xReadFlashIo32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return ReadPort(handle, offset, value, VekReadPort32);
}

VEK_STATUS _VekK30xReadFlashIo16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadPort(handle, offset, value, VekReadPort16);
}

VEK_STATUS _VekK30xReadFlashIo8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadPort(handle, offset, value, VekReadPort8);
}

VEK_STATUS _VekK30xWriteFlashIo32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    return WritePort(handle, offset, value, VekWritePort32, VekReadPort32);
}

VEK_STATUS _VekK30xWriteFlashIo16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return WritePort(handle, offset, value, VekWritePort16, VekReadPort16);
}

VEK_STATUS _VekK30xWriteFlashIo8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return WritePort(handle, offset, value, VekWritePort8, VekReadPort8);
}

VEK_STATUS _VekK365EraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    uint32_t control = 0;
    VEK_STATUS status = ReadStorageRegister(handle, DOVRA_EECD, &control);
    if (status != VEK_SUCCESS) return status;
    status = VekWriteMacRegister32(handle, DOVRA_EECD, control & ~EECD_FLASH_WRITES);
    if (status == VEK_SUCCESS) status = RunControllerErase(handle);
    status = VekFirstFailure(status, VekWriteMacRegister32(handle, DOVRA_EECD, control));
    if (status != VEK_SUCCESS) return status;
    return _VekCheckFlashErased(handle, 0, handle->Flash.FlashDeviceSize);
}

VEK_STATUS _VekK30xEraseSkarrowFlash(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    (void)VekK30xMapAndIdFlash(handle);
    uint32_t control = 0;
    VEK_STATUS status = ReadStorageRegister(handle, DOVRA_EECD, &control);
    if (status != VEK_SUCCESS) return status;
    const uint16_t id = handle->Flash.FlashId;
    if (id == K30X_FLASH_ID_SHARED || (control & EECD_FLASH_WRITABLE) == 0) {
        return VEK_FLASH_WRITE_FAILED;
    }
    if (id != FLASH_ID_PROTECTED_PMC && id != FLASH_ID_PROTECTED_SST &&
        id != FLASH_ID_PROTECTED_ATMEL) {
        return _VekSerialFlashEraseEntireFlashImage(handle);
    }
    status = VekWriteMacRegister32(handle, DOVRA_EECD, control & ~EECD_FLASH_WRITES);
    if (status == VEK_SUCCESS) status = ChangeStorageRegister(handle, K30X_FLA, 0, FLA_ERASE);
    if (status == VEK_SUCCESS) VekDelayMilliseconds(kK363EraseMs);
    (void)_VekK30xFlashWriteDisable(handle);
    if (status != VEK_SUCCESS) return status;
    // A part may take longer than that. As long as it is busy it may well read as erased.
    (void)VekPoll(POLL_ORDER::READ_THEN_PAUSE, kK363ErasedLooks, kK363ErasedPauseUs, [&] {
        uint32_t access = 0;  // from before the check: the erase could end in the middle of it
        status = ReadStorageRegister(handle, K30X_FLA, &access);
        if (status == VEK_SUCCESS) {
            status = _VekCheckFlashErased(handle, 0, handle->Flash.FlashSize);
        }
        return status == VEK_SUCCESS && (access & FLA_BUSY) == 0;
    });
    return status;
}

VEK_STATUS _VekK364EraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO flash = {};
    (void)VekGetFlashInformation(handle, &flash);
    if (flash.FlashSize <= K364_NVM_AREA_BYTES) return VEK_NO_FLASH;
    // A part that erases only blocks would take the NVM along with the first of them.
    if (flash.SmallSectorSize == 0) return VEK_FLASH_INDEX_BAD;
    return _VekSerialFlashEraseSectors(handle, K364_NVM_AREA_BYTES,
                                       flash.FlashSize - K364_NVM_AREA_BYTES);
}

VEK_STATUS _VekK364WriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress) {
    const uint64_t total = uint64_t{K364_NVM_AREA_BYTES} + length;
    if (image == nullptr || total > handle->Flash.FlashDeviceSize) return VEK_FLASH_IMAGE_BAD;
    return WithScratch<uint8_t>(total, [&](uint8_t* whole) {
        for (uint32_t offset = 0; offset < K364_NVM_AREA_BYTES; ++offset) {
            if (VekReadFlash8(handle, offset, &whole[offset]) != VEK_SUCCESS) {
                return VEK_FLASH_READ_FAILED;
            }
        }
        std::copy_n(image, length, whole + K364_NVM_AREA_BYTES);
        return _VekGenericWriteFlashImage(handle, whole, total, progress);
    });
}

VEK_STATUS _VekK30xSetImageChecksum(uint8_t* block) {
    uint16_t checksum = DOVRA_NVM_SUM;
    for (uint32_t word = 0; word < DOVRA_NVM_CHECKSUM; ++word) checksum -= ImageWord(block, word);
    std::memcpy(block + DOVRA_NVM_CHECKSUM * sizeof checksum, &checksum, sizeof checksum);
    return VEK_SUCCESS;
}
