#include "module5/flash/brenq_integrated_flash.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/flash/brenq_flash.h"
#include "vek/os.h"

VEK_STATUS _VekWqkGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    VEK_STATUS status = VEK_SUCCESS;
    if (brenq->DirectRegisterAccess && !brenq->FlashSizeDiscovered) {
        uint32_t& measured = handle->Flash.FlashDeviceSize;
        (void)_VekWqkDiscoverFlashSize(handle, &measured);
        // A size of 0 that stayed would let an erase of no sector pass for one of the whole part.
        brenq->FlashSizeDiscovered = measured != 0;
        _VekBrenqUnmapFlash(handle);
        status = _VekSpiMapMeasuredFlash(handle, __func__);
        if (measured == 0) status = VEK_NO_FLASH;
    }
    *size = handle->Flash.FlashSize;
    return status;
}

VEK_STATUS _VekWqkDiscoverFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    VekTraceEntry();
    *size = _VekSpiMeasureFlash(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekWqkWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data,
                             uint32_t size) {
    return _VekSpiWriteFlash(handle, offset, data, size, VEK_FLASH_READ_FAILED);
}

VEK_STATUS _VekWqkWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data) {
    return _VekWqkWriteFlash(handle, offset, data, sizeof(uint32_t));
}

VEK_STATUS _VekWqkWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, const uint8_t* data,
                                   uint32_t length) {
    VekTraceEntry();
    return _VekSpiWriteFlashSector(handle, sector, data, length, VEK_FLASH_READ_FAILED);
}

VEK_STATUS _VekWqkEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    return _VekSpiEraseFlashImage(handle);
}
