#include "module5/phy/brenq_aquantia.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/phy/brenq_phy.h"
#include "phy/aquantia.h"
#include "vek/external_phy.h"

namespace {

constexpr uint32_t PMA_DEVICE = 1;
constexpr uint32_t PMA_CONTROL = 0;
constexpr uint16_t PMA_CONTROL_RESET = 1u << 15;

constexpr uint32_t kResetPolls = 15;
constexpr uint32_t kResetPollMs = 100;
constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_FLASH | BRENQ_TRACE_PHY;

VEK_STATUS ReadControl(VEK_ADAPTER_HANDLE handle, uint16_t* control) {
    return VekTraceFailure(VekReadPhyRegister16Ex(handle, PMA_DEVICE, PMA_CONTROL, control), kTrace,
                           "Can't read control register.\n");
}

VEK_STATUS PrepareFlash(VEK_ADAPTER_HANDLE handle) {
    return VekTraceFailure(_VekAquantiaPreparePhyFlash(handle), kTrace,
                           "Can't prepare PHY flash.\n");
}

void ReleaseFlash(VEK_ADAPTER_HANDLE handle) {
    (void)VekTraceFailure(_VekAquantiaReleasePhyFlash(handle), kTrace,
                          "Releasing PHY flash failed.\n");
}

// An operation takes nothing when its caller holds the ownership, but that may have been taken at
// another port's PHY: this one's processor would still be using the flash.
template <typename Operation>
VEK_STATUS AtCurrentPhy(VEK_ADAPTER_HANDLE handle, Operation operation) {
    if (!handle->PhyFlash.Owned ||
        VekGetPhyAddress(handle) == _VekBrenqInterface(handle)->HeldPhyAddress)
        return operation();
    VEK_STATUS status = PrepareFlash(handle);
    if (status != VEK_SUCCESS) return status;
    status = operation();
    ReleaseFlash(handle);
    return status;
}

VEK_STATUS DetectAtCurrentPhy(VEK_ADAPTER_HANDLE handle) {
    return AtCurrentPhy(handle, [&] { return _VekAquantiaDetectPhyFlash(handle); });
}

template <typename Operation>
VEK_STATUS AtPhyWithFlash(VEK_ADAPTER_HANDLE handle, Operation operation) {
    const uint32_t current = VekGetPhyAddress(handle);
    (void)VekSetPhyAddress(handle, _VekBrenqInterface(handle)->PhyFlashAddress);
    const VEK_STATUS status =
        VekTraceFailure(AtCurrentPhy(handle, operation), kTrace, "Can't write PHY flash image.\n");
    (void)VekSetPhyAddress(handle, current);
    return status;
}

VEK_STATUS SearchPortsForFlash(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(kTrace, "Searching for flash on other PHY port.\n");
    for (uint32_t port = 0; port < VEK_EXTERNAL_PHY_PORTS; port++) {
        const uint32_t address = handle->ExternalPhyAddresses[port];
        (void)VekSetPhyAddress(handle, address);
        const VEK_STATUS status = DetectAtCurrentPhy(handle);
        if (status == VEK_SUCCESS) {
            VekDebugPrint(kTrace, "PHY flash fount on port %d.\n", port);
            _VekBrenqInterface(handle)->PhyFlashAddress = address;
        }
        if (status != VEK_NO_FLASH) {
            return VekTraceFailure(
                status, kTrace, "Error occurer during searching for PHY flash on port %d.\n", port);
        }
        VekDebugPrint(kTrace, "Can't detect PHY flash on PHY port %d.\n", port);
    }
    return VEK_NO_FLASH;
}

}  // namespace

VEK_STATUS _VekBrenqResetPhy(VEK_ADAPTER_HANDLE handle) {
    uint16_t control = 0;
    VEK_STATUS status = ReadControl(handle, &control);
    if (status != VEK_SUCCESS) return status;
    status = VekWritePhyRegister16Ex(handle, PMA_DEVICE, PMA_CONTROL, control | PMA_CONTROL_RESET);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, kTrace, "Can't write control register.\n");
    for (uint32_t poll = 0; poll < kResetPolls; poll++) {
        status = ReadControl(handle, &control);
        if (status != VEK_SUCCESS) return status;
        if ((control & PMA_CONTROL_RESET) == 0) {
            VekDebugPrint(kTrace, "PHY reset is done after %d ms.\n", poll * kResetPollMs);
            return VEK_SUCCESS;
        }
        VekDelayMilliseconds(kResetPollMs);
    }
    return VEK_TIMEOUT;
}

VEK_STATUS _VekBrenqAqantiaAcquirePhyFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    VEK_STATUS status = _VekBrenqAcquirePhyFlashOwnership(handle);
    if (status != VEK_SUCCESS) return status;
    _VekBrenqInterface(handle)->HeldPhyAddress = VekGetPhyAddress(handle);
    status = PrepareFlash(handle);
    if (status != VEK_SUCCESS) (void)_VekBrenqReleasePhyFlashOwnership(handle);
    return status;
}

VEK_STATUS _VekBrenqAqantiaReleasePhyFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    ReleaseFlash(handle);
    return _VekBrenqReleasePhyFlashOwnership(handle);
}

VEK_STATUS _VekBrenqDetectPhyFlash(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    const uint32_t current = VekGetPhyAddress(handle);
    VEK_STATUS status = DetectAtCurrentPhy(handle);
    if (status == VEK_SUCCESS) _VekBrenqInterface(handle)->PhyFlashAddress = current;
    if (status != VEK_NO_FLASH) return status;
    VekDebugPrint(kTrace, "Can't detect PHY flash on current PHY port.\n");
    if (handle->PhyFlash.Detected == 1) return status;

    status = SearchPortsForFlash(handle);
    (void)VekSetPhyAddress(handle, current);
    return status;
}

VEK_STATUS _VekBrenqReadPhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    _VekBrenqTracePhyEntry();
    return AtPhyWithFlash(handle, [&] { return _VekAquantiaReadPhyFlash8(handle, offset, value); });
}

VEK_STATUS _VekBrenqWritePhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    _VekBrenqTracePhyEntry();
    return AtPhyWithFlash(handle,
                          [&] { return _VekAquantiaWritePhyFlash8(handle, offset, value); });
}

VEK_STATUS _VekBrenqReadPhyFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    return AtPhyWithFlash(
        handle, [&] { return _VekAquantiaReadPhyFlashImage(handle, buffer, length, progress); });
}

VEK_STATUS _VekBrenqWritePhyFlashImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                       uint32_t length, uint8_t erase_first,
                                       VEK_FLASH_PROGRESS_CALLBACK progress) {
    _VekBrenqTracePhyEntry();
    return AtPhyWithFlash(handle, [&] {
        return _VekAquantiaWritePhyFlashImage(handle, image, length, erase_first, progress);
    });
}

VEK_STATUS _VekBrenqErasePhyFlash(VEK_ADAPTER_HANDLE handle) {
    _VekBrenqTracePhyEntry();
    return AtPhyWithFlash(handle, [&] { return _VekAquantiaErasePhyFlash(handle); });
}
