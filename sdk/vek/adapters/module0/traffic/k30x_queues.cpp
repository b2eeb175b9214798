#include "module0/traffic/k30x_queues.h"

#include "module0/k30x_register_access.h"
#include "module0/traffic/k30x_ring_access.h"
#include "module0/traffic/k30x_rings.h"
#include "module0/traffic/k30x_traffic_registers.h"
#include "traffic/shared_word.h"

namespace {

// The allocation covers all queues, so every new ring is programmed, also beside one that failed.
VEK_STATUS AddMissingTransmitRings(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = _VekK30xAllocateTransmitQueues(handle, K30X_DEFAULT_COUNT, 0);
    for (uint32_t queue = 0; VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue); ++queue) {
        if (!K30xIsRingInUse(control))
            _VekK30xSetupTransmitStructuresPerQueue(handle, control, queue);
    }
    return status;
}

void EnableTransmitQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (handle->MacType >= K30X_K365) {
        _VekK30xSetBits(handle, K30xTxQueueAt(queue) + K30X_QUEUE_CONTROL, K30X_QUEUE_ENABLE);
    } else if (handle->MacType == K30X_QXV9) {
        (void)_VekK30xChangeRegister(handle, K30xTxArbitrationAt(queue), K30X_ARBITRATION_COUNT,
                                     K30X_ARBITRATION_ENABLE | 1);
    } else if (handle->MacType >= K30X_K361) {
        _VekK30xSetBits(handle, K30xTxArbitrationAt(queue), K30X_ARBITRATION_ENABLE);
    }
}

void EnableReceiveQueueAgain(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    _VekK30xInterface(handle)->DisabledRxQueues &= ~(1u << queue);
    const uint32_t registers = K30xRxQueueAt(queue);
    _VekK30xSetBits(handle, registers + K30X_QUEUE_CONTROL, K30X_QUEUE_ENABLE);
    // The write of the tail makes the queue fetch.
    (void)_VekK30xChangeRegister(handle, registers + K30X_RING_TAIL, 0, 0);
}

template <typename Control>
VEK_STATUS CountDescriptors(const Control* control, uint32_t* count) {
    const bool has_ring = control != nullptr && control->ring != nullptr;
    *count = has_ring ? control->descriptor_count : 0;
    return has_ring ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

template <typename Control>
VEK_STATUS CopyRecord(const Control* control, void* record) {
    if (control == nullptr || record == nullptr) return VEK_INVALID_PARAMETER;
    memcpy(record, control, sizeof *control);
    return VEK_SUCCESS;
}

uint32_t RxQueueMeant(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return queue == VEK_CURRENT_QUEUE ? _VekK30xGetCurrentRxQueue(handle) : queue;
}

}  // namespace

VEK_STATUS _VekK30xSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (control == nullptr) return VEK_INVALID_PARAMETER;
    VekStoreShared(k30x->CurrentTxQueue, queue);
    if (k30x->TxQueueCount > 1 && control->ring == nullptr) {
        const VEK_STATUS status = AddMissingTransmitRings(handle);
        if (status != VEK_SUCCESS) return status;
    }
    if (!K30xIsRingInUse(control)) _VekK30xSetupTransmitStructuresPerQueue(handle, control, queue);
    EnableTransmitQueue(handle, queue);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue);
    if (control == nullptr) return VEK_INVALID_PARAMETER;
    VekStoreShared(k30x->CurrentRxQueue, queue);
    if (k30x->RxQueueCount > 1 && control->ring == nullptr) {
        const VEK_STATUS status =
            _VekK30xAllocateReceiveResources(handle, K30X_DEFAULT_COUNT, 0, queue);
        if (status != VEK_SUCCESS) return status;
    }
    if (!K30xIsRingInUse(control)) _VekK30xSetupReceiveStructuresPerQueue(handle, control, queue);
    if (k30x->DisabledRxQueues >> queue & 1) EnableReceiveQueueAgain(handle, queue);
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(_VekK30xInterface(handle)->CurrentTxQueue);
}

uint32_t _VekK30xGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(_VekK30xInterface(handle)->CurrentRxQueue);
}

uint32_t _VekK30xGetTxQueueCount(VEK_ADAPTER_HANDLE handle) {
    return _VekK30xInterface(handle)->TxQueueCount;
}

uint32_t _VekK30xGetRxQueueCount(VEK_ADAPTER_HANDLE handle) {
    return _VekK30xInterface(handle)->RxQueueCount;
}

VEK_STATUS _VekK30xGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    return CountDescriptors(K30xTxQueue(handle, _VekK30xGetCurrentTxQueue(handle)), count);
}

VEK_STATUS _VekK30xGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    return CountDescriptors(K30xRxQueue(handle, _VekK30xGetCurrentRxQueue(handle)), count);
}

VEK_STATUS _VekK30xCopyCurrentRxControl(VEK_ADAPTER_HANDLE handle, void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return _VekK30xCopyRxControl(handle, _VekK30xGetCurrentRxQueue(handle), record);
}

VEK_STATUS _VekK30xCopyRxControl(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record) {
    return CopyRecord(K30xRxQueue(handle, queue), record);
}

VEK_STATUS _VekK30xCopyCurrentTxControl(VEK_ADAPTER_HANDLE handle, void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return _VekK30xCopyTxControl(handle, _VekK30xGetCurrentTxQueue(handle), record);
}

VEK_STATUS _VekK30xCopyTxControl(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* record) {
    return CopyRecord(K30xTxQueue(handle, queue), record);
}

VEK_STATUS _VekK30xGetCurrentTxControl(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL** control) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (control == nullptr) return VEK_INVALID_PARAMETER;
    *control = K30xTxQueue(handle, _VekK30xGetCurrentTxQueue(handle));
    return VEK_SUCCESS;
}

void* _VekK30xGetTransmitBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (queue == VEK_CURRENT_QUEUE) queue = _VekK30xGetCurrentTxQueue(handle);
    const VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (!K30xIsRingInUse(control)) return nullptr;
    const VEK_TRANSMIT_SLOTS& slots = handle->TransmitBuffers.Rings[queue];
    const VEK_TRANSMIT_BUFFER* buffer = VekGetTransmitBufferEntry(
        handle, slots.LoadedCount != 0 ? slots.Loaded[slots.NextLoaded].Buffer
                                       : slots.Sent[control->next_to_use]);
    return buffer != nullptr ? buffer->Address : nullptr;
}

void* _VekK30xGetReceiveBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, RxQueueMeant(handle, queue));
    if (control == nullptr || control->ring == nullptr) return nullptr;
    return control->buffers[control->next_to_clean];
}

VEK_STATUS _VekK30xReturnReceiveBufferOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    queue = RxQueueMeant(handle, queue);
    const VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue);
    if (control == nullptr) return VEK_INVALID_PARAMETER;
    // An empty descriptor is the controller's already. Given back, it would leave the ring without
    // any.
    if (!K30xIsRingInUse(control) ||
        !K30xIsReceived(control, K30xReadDescriptor(&control->ring[control->next_to_clean]))) {
        return VEK_RESOURCE_UNAVAILABLE;
    }
    _VekK30xReturnReceiveDescriptor(handle, queue, control->next_to_clean);
    return VEK_SUCCESS;
}
