// The public operations on virtual functions.
#include "adapter.h"

namespace {

bool IsPortOpen(const VEK_VF_RECORD* vf) {
    return vf != nullptr && _VekIsAdapterHandleValid(vf->Port);
}

}  // namespace

// ---- Virtual functions as devices of their own

VEK_STATUS VekEnableVirtualDevices(VEK_ADAPTER_HANDLE handle, uint32_t count, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.EnableVirtualDevices, handle, count, enable);
}

VEK_STATUS VekGetVirtualDeviceInfo(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* locations,
                                   uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (locations == nullptr || count == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetVirtualDeviceInfo, handle, locations, count);
}

VEK_STATUS VekWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteMailbox, handle, message);
}

VEK_STATUS VekReadMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadMailbox, handle, message);
}

uint32_t VekGetNumOfSupportedVfs(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(VEK_NOT_IMPLEMENTED, handle->Table.GetNumOfSupportedVfs, handle);
}

// ---- Virtual functions driven through their port

VEK_STATUS VekVfInitializeAdapter(VEK_ADAPTER_HANDLE handle, uint32_t vf_number, VEK_VF_RECORD** vf,
                                  uint32_t flags) {
    if (vf == nullptr) return VEK_INVALID_HANDLE;
    *vf = nullptr;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_VF_RECORD* plain = VekAllocate<VEK_VF_RECORD>();
    if (plain == nullptr) return VEK_INVALID_HANDLE;
    plain->Port = handle;

    // The family may put a longer record of its own in the place of this one.
    *vf = plain;
    const VEK_STATUS status =
        CallSlot(ExtensionOf(handle).VfInitializeAdapter, handle, vf_number, vf, flags);
    if (status != VEK_SUCCESS) *vf = nullptr;
    if (*vf != plain) VekFreeMemory(plain);
    return status;
}

VEK_STATUS VekVfReleaseAdapter(VEK_VF_RECORD* vf) {
    if (vf != nullptr && vf->Port == nullptr) {  // its port's release has left only the record
        VekFreeMemory(vf);
        return VEK_INVALID_HANDLE;
    }
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfReleaseAdapter, vf);
}

VEK_STATUS VekVfInitializeAdminQ(VEK_VF_RECORD* vf, uint32_t entries) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfInitializeAdminQ, vf, entries);
}

VEK_STATUS VekVfStopAdminQ(VEK_VF_RECORD* vf) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfStopAdminQ, vf);
}

VEK_STATUS VekVfSendAdminQCommand(VEK_VF_RECORD* vf, void* descriptor, uint32_t descriptor_size,
                                  void* buffer, uint32_t buffer_size, uint32_t asynchronous) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfSendAdminQCommand, vf, descriptor, descriptor_size,
                    buffer, buffer_size, asynchronous);
}

VEK_STATUS VekVfNotImplemented7(VEK_VF_RECORD* vf) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfNotImplemented7, vf);
}

VEK_STATUS VekVfSendMessageToPf(VEK_VF_RECORD* vf, const void* message, uint16_t length) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    if (message == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfSendMessageToPf, vf, message, length);
}

VEK_STATUS VekVfReceiveMessageFromPf(VEK_ADAPTER_HANDLE handle, void* message, uint16_t* length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (message == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(handle).VfReceiveMessageFromPf, handle, message, length);
}

VEK_STATUS VekVfSendMessageToPfWithBuffer(VEK_VF_RECORD* vf, uint32_t vf_number,
                                          const void* message, uint16_t length) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    if (message == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfSendMessageToPfWithBuffer, vf, vf_number, message,
                    length);
}

VEK_STATUS VekVfReceiveMessageFromPfWithBuffer(VEK_VF_RECORD* vf, void* message, uint16_t* length) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    if (message == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfReceiveMessageFromPfWithBuffer, vf, message, length);
}

VEK_STATUS VekVfGetCurrentTxQueue(VEK_VF_RECORD* vf, uint32_t* queue) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfGetCurrentTxQueue, vf, queue);
}

VEK_STATUS VekVfGetCurrentRxQueue(VEK_VF_RECORD* vf, uint32_t* queue) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfGetCurrentRxQueue, vf, queue);
}

VEK_STATUS VekVfReceiveAdminQEvent(VEK_VF_RECORD* vf, void* descriptor, uint32_t descriptor_size,
                                   void* buffer, uint32_t buffer_size, uint32_t* pending) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfReceiveAdminQEvent, vf, descriptor, descriptor_size,
                    buffer, buffer_size, pending);
}

VEK_STATUS VekVfNotImplemented15(VEK_VF_RECORD* vf) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfNotImplemented15, vf);
}

VEK_STATUS VekVfReadPrivateRegister(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfEnableQueue, vf, queue, transmit);
}

VEK_STATUS VekVfWritePrivateRegister(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfDisableQueue, vf, queue, transmit);
}

VEK_STATUS VekVfAllocateTransmitResources(VEK_VF_RECORD* vf, uint32_t queue_count,
                                          uint64_t amount) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfAllocateTransmitResources, vf, queue_count, amount);
}

VEK_STATUS VekVfAllocateTransmitResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                  uint64_t amount, uint32_t queue) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfAllocateTransmitResourcesPerQueue, vf, queue_count,
                    amount, queue);
}

VEK_STATUS VekVfAllocateReceiveResources(VEK_VF_RECORD* vf, uint32_t queue_count, uint64_t amount) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfAllocateReceiveResources, vf, queue_count, amount);
}

VEK_STATUS VekVfAllocateReceiveResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                 uint64_t amount, uint32_t queue) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfAllocateReceiveResourcesPerQueue, vf, queue_count,
                    amount, queue);
}

VEK_STATUS VekVfFreeTransmitResources(VEK_VF_RECORD* vf) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfFreeTransmitResources, vf);
}

VEK_STATUS VekVfFreeTransmitResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfFreeTransmitResourcesPerQueue, vf, queue);
}

VEK_STATUS VekVfFreeReceiveResources(VEK_VF_RECORD* vf) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfFreeReceiveResources, vf);
}

VEK_STATUS VekVfFreeReceiveResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue) {
    if (!IsPortOpen(vf)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(vf->Port).VfFreeReceiveResourcesPerQueue, vf, queue);
}
