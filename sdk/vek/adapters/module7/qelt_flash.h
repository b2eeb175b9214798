// The ways to the flash of a 100 GbE adapter: access mode, ownership, window, reads through the
// firmware, and the wait for its confirmation of a write. Offsets and lengths are in bytes.
#pragma once
#include <cstdint>

#include "module7/hardware/qelt_nvm.h"
#include "module7/qelt_adapter.h"
#include "storage/flash_transfer.h"

constexpr uint32_t QELT_FLASH_MODE_FIRMWARE = 0;
constexpr uint32_t QELT_FLASH_MODE_DEBUG = 1;  // through the firmware and the SPI controller
constexpr uint32_t QELT_FLASH_MODE_BLANK = 4;  // through the SPI controller only

// A transfer of a whole image reports its progress at every multiple of this.
constexpr uint32_t QELT_BYTES_PER_PROGRESS = 10'000;

uint32_t _VekQeltGetFlashAccessMode(VEK_ADAPTER_HANDLE handle);

// ---- Ownership

// The firmware is not asked; the core's bookkeeping is all there is.
VEK_STATUS _VekQeltAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write);
VEK_STATUS _VekQeltReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle);

// Runs `work` under ownership, and leaves the caller's own as it is. When ownership is refused the
// result is `refusal`, or without one the reason.
template <typename Work>
VEK_STATUS _VekQeltWithOwnership(VEK_ADAPTER_HANDLE handle, uint8_t mode, Work work,
                                 VEK_STATUS refusal = VEK_SUCCESS) {
    bool granted = false;
    const VEK_STATUS status = WithFlashOwnership(handle, mode, FLASH_OWNERSHIP::REQUIRED, [&] {
        granted = true;
        return work();
    });
    return granted ? status : VekFirstFailure(refusal, status);
}

// Runs `work` while no other port and no other agent changes the NVM: the ownership above keeps
// nobody out. Such work may lie inside other such work, and then begins with the lock renewed.
template <typename Work>
VEK_STATUS _VekQeltWithNvmLock(VEK_ADAPTER_HANDLE handle, Work work) {
    qelt_hw* hw = _VekQeltHw(handle);
    const bool held = hw->nvm.semaphore_deadline != 0;
    bool waited = false;  // nothing has been written yet
    if (qelt_keep_nvm(hw, &waited) != QELT_SUCCESS) return VEK_FLASH_WRITE_FAILED;
    const VEK_STATUS status = work();
    if (!held && hw->nvm.semaphore_deadline != 0) qelt_release_nvm(hw);
    return status;
}

// ---- The window. While it is mapped, its length is the usable size.

void _VekQeltStoreFlashAddress(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekQeltMapAndIdFlash(VEK_ADAPTER_HANDLE handle);
void _VekQeltUnmapFlash(VEK_ADAPTER_HANDLE handle);
// `physical_address` may be null.
VEK_STATUS _VekQeltGetFlashAddress(VEK_ADAPTER_HANDLE handle, void** address,
                                   uint64_t* physical_address);

// ---- Through the firmware

VEK_STATUS _VekQeltReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekQeltReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekQeltReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);

// Waits for the completion event of the update with these fields, and drops all other events.
VEK_STATUS _VekQeltWaitForNvmCommand(VEK_ADAPTER_HANDLE handle, uint8_t type, uint32_t offset,
                                     uint32_t length);

// ---- By whichever reader the table holds

// With VEK_NOT_ENOUGH_SPACE *length returns the flash's size.
VEK_STATUS _VekQeltReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                  VEK_FLASH_PROGRESS_CALLBACK progress);
