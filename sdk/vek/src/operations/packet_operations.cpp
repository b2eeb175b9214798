// The public operations on sending, receiving and counting packets.
#include "adapter.h"

namespace {

constexpr uint32_t kDefaultPolls = 500;

uint32_t PollsOrDefault(uint32_t polls) { return polls != 0 ? polls : kDefaultPolls; }

bool HoldsWholePackets(VEK_ADAPTER_HANDLE handle, uint32_t length, uint32_t packet_length) {
    uint32_t largest = 0;
    (void)VekGetMaxFrameSize(handle, &largest);
    return length != 0 && packet_length != 0 && packet_length <= largest &&
           length % packet_length == 0;
}

}  // namespace

// ---- Sending and receiving

VEK_STATUS VekTransmitData(VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length,
                           uint32_t* flags) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Table.TransmitData == nullptr) return VEK_NOT_IMPLEMENTED;
    return handle->Table.TransmitData(handle, VekGetCurrentTxQueue(handle), packet, length, flags);
}

VEK_STATUS VekTransmitDataOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                  uint32_t length, uint32_t* flags) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (queue >= VekGetTxQueueCount(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.TransmitData, handle, queue, packet, length, flags);
}

VEK_STATUS VekTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length,
                                     uint32_t polls, uint32_t* flags) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Table.TransmitDataAndConfirm == nullptr) return VEK_NOT_IMPLEMENTED;
    return handle->Table.TransmitDataAndConfirm(handle, VekGetCurrentTxQueue(handle), packet,
                                                length, PollsOrDefault(polls), flags);
}

VEK_STATUS VekTransmitDataOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                            const void* packet, uint32_t length, uint32_t polls,
                                            uint32_t* flags) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (queue >= VekGetTxQueueCount(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.TransmitDataAndConfirm, handle, queue, packet, length,
                    PollsOrDefault(polls), flags);
}

VEK_STATUS VekTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                         const void* packet, uint32_t length,
                                                         uint32_t polls, uint32_t* flags,
                                                         void* descriptor) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (queue >= VekGetTxQueueCount(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.TransmitDataAndDescriptorOnQueueAndConfirm, handle, queue, packet,
                    length, PollsOrDefault(polls), flags, descriptor);
}

VEK_STATUS VekTransmitDescriptor(VEK_ADAPTER_HANDLE handle, void* descriptor) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Table.TransmitDescriptorOnQueue == nullptr) return VEK_NOT_IMPLEMENTED;
    return handle->Table.TransmitDescriptorOnQueue(handle, VekGetCurrentTxQueue(handle),
                                                   descriptor);
}

VEK_STATUS VekTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                        void* descriptor) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (queue >= VekGetTxQueueCount(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.TransmitDescriptorOnQueue, handle, queue, descriptor);
}

VEK_STATUS VekReceiveData(VEK_ADAPTER_HANDLE handle, void* buffer, uint32_t* length,
                          uint32_t* flags) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Table.ReceiveData == nullptr) return VEK_NOT_IMPLEMENTED;
    return handle->Table.ReceiveData(handle, VekGetCurrentRxQueue(handle), buffer, length, flags);
}

VEK_STATUS VekReceiveDataOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                 uint32_t* length, uint32_t* flags) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (queue >= VekGetRxQueueCount(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ReceiveData, handle, queue, buffer, length, flags);
}

VEK_STATUS VekReceiveDataAndDescriptor(VEK_ADAPTER_HANDLE handle, void* buffer, uint32_t* length,
                                       uint32_t* flags, void* descriptor) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Table.ReceiveDataAndDescriptorOnQueue == nullptr) return VEK_NOT_IMPLEMENTED;
    return handle->Table.ReceiveDataAndDescriptorOnQueue(handle, VekGetCurrentRxQueue(handle),
                                                         buffer, length, flags, descriptor);
}

VEK_STATUS VekReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                              void* buffer, uint32_t* length, uint32_t* flags,
                                              void* descriptor) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (queue >= VekGetRxQueueCount(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ReceiveDataAndDescriptorOnQueue, handle, queue, buffer, length,
                    flags, descriptor);
}

VEK_STATUS VekTransmitDataAndDescriptor(VEK_ADAPTER_HANDLE handle, const void* packet,
                                        uint32_t length, uint32_t* flags, void* descriptor) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Table.TransmitDataAndDescriptorOnQueue == nullptr) return VEK_NOT_IMPLEMENTED;
    return handle->Table.TransmitDataAndDescriptorOnQueue(handle, VekGetCurrentTxQueue(handle),
                                                          packet, length, flags, descriptor);
}

VEK_STATUS VekTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               const void* packet, uint32_t length, uint32_t* flags,
                                               void* descriptor) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (queue >= VekGetTxQueueCount(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.TransmitDataAndDescriptorOnQueue, handle, queue, packet, length,
                    flags, descriptor);
}

VEK_STATUS VekLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                          uint32_t length, uint32_t packet_length, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (queue >= VekGetTxQueueCount(handle)) return VEK_INVALID_PARAMETER;
    if (data == nullptr || count == nullptr) return VEK_INVALID_PARAMETER;
    if (!HoldsWholePackets(handle, length, packet_length)) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status =
        CallSlot(handle->Table.LoadPackets, handle, queue, data, length, packet_length, count);
    if (status != VEK_SUCCESS) *count = 0;
    return status;
}

VEK_STATUS VekReadPacketBufferInfo(VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadPacketBufferInfo, handle, packet, length);
}

VEK_STATUS VekTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                              uint32_t length, uint32_t packet_length, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (queue >= VekGetTxQueueCount(handle) || count == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.TransmitPackets, handle, queue, data, length, packet_length,
                    count);
}

VEK_STATUS VekAssignTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.AssignTransmitBuffers, handle, queue, count);
}

VEK_STATUS VekGetMaxFrameSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle) || size == nullptr) return VEK_INVALID_HANDLE;
    CallSlotOr(0, handle->Table.GetMaxFrameSize, handle);
    *size = handle->MaxFrameSize;
    return VEK_SUCCESS;
}

VEK_STATUS VekSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                      const VEK_ADAPTER_CONFIGURATION* configuration) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetAdapterConfiguration, handle, configuration);
}

// ---- Statistics

VEK_STATUS VekGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetAdapterStatistics, handle, record, size);
}

VEK_STATUS VekClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ClearAdapterStatistics, handle);
}

VEK_STATUS VekGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint8_t receive) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetAdapterStatisticsEx, handle, transmit, receive);
}

uint32_t VekGetHwStatFailures(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetHwStatFailures, handle);
}

uint8_t VekGetStatisticsCount(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetStatisticsCount, handle);
}

VEK_STATUS VekGetStatisticsNames(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetStatisticsNames, handle);
}

VEK_STATUS VekGetStatisticsValues(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetStatisticsValues, handle);
}
