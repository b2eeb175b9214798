#include "phy/external_phy.h"

#include "adapter.h"

void _VekTraceExternalPhyEntry(const char* function) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", function);
}

PHY_FLASH_LOAN _VekBorrowPhyFlash(VEK_ADAPTER_HANDLE handle) {
    if (handle->PhyFlash.Owned == 1) return {VEK_SUCCESS, false};
    const VEK_STATUS status = VekAcquirePhyFlashOwnership(handle);
    return {status, status == VEK_SUCCESS};
}

VEK_STATUS _VekReturnPhyFlash(VEK_ADAPTER_HANDLE handle, PHY_FLASH_LOAN loan) {
    if (!loan.Taken) return VEK_SUCCESS;
    const VEK_STATUS status = VekReleasePhyFlashOwnership(handle);
    // After a release that failed half-way the next operation must not take the flash for held.
    handle->PhyFlash.Owned = 0;
    return status;
}
