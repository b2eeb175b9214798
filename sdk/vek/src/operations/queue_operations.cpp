// The public operations on queues and their resources.
#include "adapter.h"

namespace {

constexpr uint32_t kNoTransmitMode = 2;

// The answer for a family that has no choice of queues.
VEK_STATUS SelectOnlyQueue(uint32_t queue) {
    return queue == 0 ? VEK_SUCCESS : VEK_NOT_IMPLEMENTED;
}

}  // namespace

VEK_STATUS VekAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                        uint64_t reserved) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.AllocateTransmitResources, handle, count, reserved);
}

VEK_STATUS VekAllocateTxBlastResources(VEK_ADAPTER_HANDLE handle, uint32_t packet_size,
                                       uint32_t* descriptor_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (descriptor_count == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.AllocateTxBlastResources, handle, packet_size, descriptor_count);
}

VEK_STATUS VekAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                       uint64_t reserved) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.AllocateReceiveResources, handle, count, reserved);
}

VEK_STATUS VekFreeTransmitResources(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.FreeTransmitResources, handle);
}

VEK_STATUS VekFreeReceiveResources(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.FreeReceiveResources, handle);
}

VEK_STATUS VekFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.FreeReceiveResourcesPerQueue, handle, queue);
}

VEK_STATUS VekAllocateReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t target_queue,
                                               uint32_t source_queue) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.AllocateReceiveResourcesPerQueue, handle, target_queue,
                    source_queue);
}

VEK_STATUS VekDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.DisableRxQueue, handle, queue);
}

VEK_STATUS VekGetTransmitResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Table.GetTransmitResourceCountOnQueue == nullptr) return VEK_NOT_IMPLEMENTED;
    return handle->Table.GetTransmitResourceCountOnQueue(handle, VekGetCurrentTxQueue(handle),
                                                         count);
}

VEK_STATUS VekGetTransmitResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                              uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (queue >= VekGetTxQueueCount(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetTransmitResourceCountOnQueue, handle, queue, count);
}

VEK_STATUS VekGetReceiveResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    if (handle->Table.GetReceiveResourceCountOnQueue == nullptr) return VEK_NOT_IMPLEMENTED;
    return handle->Table.GetReceiveResourceCountOnQueue(handle, VekGetCurrentRxQueue(handle),
                                                        count);
}

VEK_STATUS VekGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                             uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (queue >= VekGetRxQueueCount(handle)) return VEK_INVALID_PARAMETER;
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetReceiveResourceCountOnQueue, handle, queue, count);
}

uint32_t VekGetTxMode(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return kNoTransmitMode;
    return CallSlotOr(kNoTransmitMode, handle->Table.GetTxMode, handle);
}

VEK_STATUS VekSetTxMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetTxMode, handle, mode);
}

VEK_STATUS VekSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlot(handle->Table.SetRxDescriptorType, handle, type);
}

VEK_STATUS VekSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlot(handle->Table.SetTxDescriptorType, handle, type);
}

uint32_t VekGetRxDescriptorType(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetRxDescriptorType, handle);
}

uint32_t VekGetTxDescriptorType(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetTxDescriptorType, handle);
}

VEK_STATUS VekSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                           uint8_t transmit) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlot(handle->Table.SetResourceCalculationMethod, handle, method, transmit);
}

uint32_t VekGetDefaultResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint8_t transmit) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetSupportedResourceCalculationMethods, handle, transmit);
}

VEK_STATUS VekGetReceiveDescriptor(VEK_ADAPTER_HANDLE handle, void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetReceiveDescriptor, handle, record);
}

VEK_STATUS VekGetReceiveDescriptorByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    if (handle->Table.GetReceiveDescriptorByIndex == nullptr && queue == 0) {
        return VekGetReceiveDescriptor(handle, record);
    }
    return CallSlot(handle->Table.GetReceiveDescriptorByIndex, handle, queue, record);
}

VEK_STATUS VekGetTransmitDescriptor(VEK_ADAPTER_HANDLE handle, void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetTransmitDescriptor, handle, record);
}

VEK_STATUS VekGetTransmitDescriptorByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    if (handle->Table.GetTransmitDescriptorByIndex == nullptr && queue == 0) {
        return VekGetTransmitDescriptor(handle, record);
    }
    return CallSlot(handle->Table.GetTransmitDescriptorByIndex, handle, queue, record);
}

void* VekGetTransmitBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    return CallSlotOr(nullptr, handle->Table.GetTransmitBufferOnQueue, handle, queue);
}

void* VekGetReceiveBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    return CallSlotOr(nullptr, handle->Table.GetReceiveBufferOnQueue, handle, queue);
}

VEK_STATUS VekReturnReceiveBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReturnReceiveBufferOnQueue, handle, queue);
}

VEK_STATUS VekSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlotOr(SelectOnlyQueue(queue), handle->Table.SetCurrentTxQueue, handle, queue);
}

VEK_STATUS VekSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlotOr(SelectOnlyQueue(queue), handle->Table.SetCurrentRxQueue, handle, queue);
}

VEK_STATUS VekResetQueueState(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ResetQueueState, handle);
}

uint32_t VekGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetCurrentTxQueue, handle);
}

uint32_t VekGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetCurrentRxQueue, handle);
}

uint32_t VekGetTxQueueCount(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(1, handle->Table.GetTxQueueCount, handle);
}

uint32_t VekGetRxQueueCount(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(1, handle->Table.GetRxQueueCount, handle);
}

uint8_t VekIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.IsQueueEnabled, handle, queue, transmit);
}

VEK_STATUS VekGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (count == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetTransmitDescriptorCount, handle, count);
}

VEK_STATUS VekGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (count == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetReceiveDescriptorCount, handle, count);
}

VEK_STATUS VekGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlot(handle->Table.GetTransmitDescriptorCountOnQueue, handle, queue, count);
}

VEK_STATUS VekGetQueueLimits(VEK_ADAPTER_HANDLE handle, uint32_t* pools, uint32_t* queues_per_pool,
                             uint8_t* spread) {
    if (pools != nullptr) *pools = 1;
    if (queues_per_pool != nullptr) *queues_per_pool = 1;
    if (spread != nullptr) *spread = 1;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlotOr(VEK_SUCCESS, handle->Table.GetQueueLimits, handle, pools, queues_per_pool,
                      spread);
}

VEK_STATUS VekSetQueueRate(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t rate) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetQueueRate, handle, queue, rate);
}

VEK_STATUS VekEnableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(handle).EnableQueue, handle, queue, transmit);
}

VEK_STATUS VekDisableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(handle).DisableQueue, handle, queue, transmit);
}
