// The public operations on interrupts, LEDs, the admin queue, the firmware and power management.
#include "adapter.h"

namespace {

bool IsAdminTransferWellFormed(const void* descriptor, uint32_t descriptor_size, const void* buffer,
                               uint32_t buffer_size) {
    return descriptor != nullptr && descriptor_size != 0 &&
           (buffer == nullptr) == (buffer_size == 0);
}

}  // namespace

// ---- Interrupts

VEK_STATUS VekSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetInterrupts, handle, enable);
}

// ---- LEDs

VEK_STATUS VekSetLed(VEK_ADAPTER_HANDLE handle, uint8_t on) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetLed, handle, on);
}

VEK_STATUS VekBlinkPortLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.BlinkPortLeds, handle, seconds, interval_ms);
}

// ---- Admin queue and firmware

VEK_STATUS VekInitializeAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t entries) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (entries == 0) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.InitializeAdminQ, handle, entries);
}

VEK_STATUS VekStopAdminQ(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.StopAdminQ, handle);
}

VEK_STATUS VekSendAdminQCommand(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                uint8_t asynchronous) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!IsAdminTransferWellFormed(descriptor, descriptor_size, buffer, buffer_size))
        return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SendAdminQCommand, handle, descriptor, descriptor_size, buffer,
                    buffer_size, asynchronous);
}

VEK_STATUS VekCleanupAdminQ(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.CleanupAdminQ, handle);
}

VEK_STATUS VekReceiveAdminQEvent(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                 uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                 uint32_t* pending) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!IsAdminTransferWellFormed(descriptor, descriptor_size, buffer, buffer_size))
        return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReceiveAdminQEvent, handle, descriptor, descriptor_size, buffer,
                    buffer_size, pending);
}

VEK_STATUS VekLoadFirmware(VEK_ADAPTER_HANDLE handle, const void* image, uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.LoadFirmware, handle, image, length);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_ENTRY, "Firmware loaded successfully.");
    } else {
        VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_ERROR,
                      "Firmware load failed with status code %d: %s", status,
                      VekDescribeStatus(status));
    }
    return status;
}

VEK_STATUS VekGetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (text == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.GetFirmwareVersionString, handle, text);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_ENTRY, "Firmware version read successfully\n");
    } else {
        VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_ERROR,
                      "Firmware version read failed with status code %d: %s\n", status,
                      VekDescribeStatus(status));
    }
    return status;
}

VEK_STATUS VekGetFirmwareStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (status == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS result = CallSlot(handle->Table.GetFirmwareStatus, handle, status);
    if (result == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_ENTRY, "Firmware status read successfully.\n");
    } else {
        VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_ERROR,
                      "Firmware status read failed with status code %d: %s\n", result,
                      VekDescribeStatus(result));
    }
    return result;
}

uint8_t VekIsManageabilityEnabled(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.IsManageabilityEnabled, handle);
}

VEK_STATUS VekUploadFirmwareModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                   const uint16_t* image, uint32_t length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (image == nullptr || length == 0) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.UploadFirmwareModule, handle, module, image, length, progress);
}

VEK_STATUS VekGetPhyFirmwareModuleInfo(VEK_ADAPTER_HANDLE handle, uint32_t module, void* record1,
                                       void* record2) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (record1 == nullptr || record2 == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetPhyFirmwareModuleInfo, handle, module, record1, record2);
}

// ---- Manageability, wake-up and power

VEK_STATUS VekSetWakeUpFilter(VEK_ADAPTER_HANDLE handle, uint32_t filters) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetWakeUpFilter, handle, filters);
}

VEK_STATUS VekClearWakeUpStatus(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ClearWakeUpStatus, handle);
}

VEK_STATUS VekGetWakeUpStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetWakeUpStatus, handle, status);
}

VEK_STATUS VekGetFlexFilterData(VEK_ADAPTER_HANDLE handle, uint32_t filter, uint32_t* word1,
                                uint32_t* word2, uint32_t* bit1, uint32_t* bit2, uint32_t* bit3) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetFlexFilterData, handle, filter, word1, word2, bit1, bit2,
                    bit3);
}

VEK_STATUS VekSetNoSnoop(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetNoSnoop, handle, enable);
}

VEK_STATUS VekSetManageabilityFilters(VEK_ADAPTER_HANDLE handle, uint32_t word1, uint32_t word2) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetManageabilityFilters, handle, word1, word2);
}

VEK_STATUS VekSetEeeItem(VEK_ADAPTER_HANDLE handle, uint32_t item, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetEeeItem, handle, item, value);
}

VEK_STATUS VekGetEeeCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t item, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetEeeCapabilities, handle, item, value);
}

VEK_STATUS VekReadXmdioRegister(VEK_ADAPTER_HANDLE handle, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ReadEeeAdvertisement, handle, value);
}

VEK_STATUS VekSetEeeDefaults(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetEeeDefaults, handle);
}

VEK_STATUS VekSetEee(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetEee, handle, enable);
}

VEK_STATUS VekSetK1(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetK1, handle, enable);
}

VEK_STATUS VekSetK1Config(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetK1Config, handle, enable);
}

VEK_STATUS VekSetJumboFrameWorkaround(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetJumboFrameWorkaround, handle, enable);
}

VEK_STATUS VekCheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (overheated == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.CheckOverheating, handle, overheated);
}

VEK_STATUS VekGetManageabilityMode(VEK_ADAPTER_HANDLE handle, uint32_t* state) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetThermalState, handle, state);
}

VEK_STATUS VekReadThermalData(VEK_ADAPTER_HANDLE handle, void* record) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekReadThermalData function\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadThermalData, handle, record);
}
