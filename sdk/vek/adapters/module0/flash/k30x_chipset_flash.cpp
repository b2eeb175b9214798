#include "module0/flash/k30x_chipset_flash.h"

#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_flash.h"

namespace {

constexpr uint8_t WORD_BYTES = 2;

// Before the NVM is set up the hardware code does not know where the region starts, and its cycles
// would go to the start of the platform's flash.
template <typename Cycles>
VEK_STATUS RunCycles(VEK_ADAPTER_HANDLE handle, VEK_STATUS failure, Cycles cycles) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    dovra_hw* hw = _VekK30xHw(handle);
    return hw->nvm.flash_bank_size != 0 && cycles(hw) == DOVRA_SUCCESS ? VEK_SUCCESS : failure;
}

// The RQK reads no single byte.
VEK_STATUS ReadHalfOfWord(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    uint16_t word = 0;
    const uint32_t half = offset % WORD_BYTES;
    const VEK_STATUS status = _VekK30xReadChipsetFlash16(handle, offset - half, &word);
    if (status == VEK_SUCCESS) *value = static_cast<uint8_t>(word >> 8 * half);
    return status;
}

VEK_STATUS EraseBothBanks(VEK_ADAPTER_HANDLE handle) {
    return RunCycles(handle, VEK_FLASH_WRITE_FAILED, [](dovra_hw* hw) {
        const dovra_status first = dovra_erase_flash_bank_qxv8lan(hw, 0);
        const dovra_status second = dovra_erase_flash_bank_qxv8lan(hw, 1);
        return first != DOVRA_SUCCESS ? first : second;
    });
}

}  // namespace

VEK_STATUS _VekK30xReadChipsetFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    if (_VekIsAdapterHandleValid(handle) && handle->MacType == K30X_ZWBR) {
        return ReadHalfOfWord(handle, offset, value);
    }
    return RunCycles(handle, VEK_FLASH_READ_FAILED, [&](dovra_hw* hw) {
        return dovra_read_flash_byte_qxv8lan(hw, offset, value);
    });
}

VEK_STATUS _VekK30xReadChipsetFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return RunCycles(handle, VEK_FLASH_READ_FAILED, [&](dovra_hw* hw) {
        return dovra_read_flash_data_qxv8lan(hw, offset, WORD_BYTES, value);
    });
}

VEK_STATUS _VekK30xReadChipsetFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t low = 0;
    uint16_t high = 0;
    VEK_STATUS status = _VekK30xReadChipsetFlash16(handle, offset, &low);
    if (status != VEK_SUCCESS) return status;
    status = _VekK30xReadChipsetFlash16(handle, offset + WORD_BYTES, &high);
    if (status == VEK_SUCCESS) *value = uint32_t{high} << 16 | low;
    return status;
}

VEK_STATUS _VekK30xWriteChipsetFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return RunCycles(handle, VEK_FLASH_WRITE_FAILED, [&](dovra_hw* hw) {
        return dovra_write_flash_byte_qxv8lan(hw, offset, value);
    });
}

VEK_STATUS _VekK30xWriteChipsetFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return RunCycles(handle, VEK_FLASH_WRITE_FAILED, [&](dovra_hw* hw) {
        return dovra_write_flash_data_qxv8lan(hw, offset, WORD_BYTES, value);
    });
}

VEK_STATUS _VekK30xWriteChipsetFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    const VEK_STATUS status =
        _VekK30xWriteChipsetFlash16(handle, offset, static_cast<uint16_t>(value));
    if (status != VEK_SUCCESS) return status;
    return _VekK30xWriteChipsetFlash16(handle, offset + WORD_BYTES,
                                       static_cast<uint16_t>(value >> 16));
}

VEK_STATUS _VekK30xEraseChipsetFlashImage(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    (void)VekK30xMapAndIdFlash(handle);
    return EraseBothBanks(handle);
}

VEK_STATUS _VekK30xEraseChipsetFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    (void)VekK30xMapAndIdFlash(handle);
    constexpr uint64_t sector = QXV_FLASH_REGION_UNIT;
    const uint64_t end_sector = offset / sector + (length + sector - 1) / sector;
    if (end_sector * sector > handle->Flash.FlashSize) return VEK_INVALID_PARAMETER;
    return EraseBothBanks(handle);
}
