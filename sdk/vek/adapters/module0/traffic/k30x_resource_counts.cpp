#include "module0/traffic/k30x_resource_counts.h"

#include <utility>

#include "module0/traffic/k30x_ring_access.h"
#include "traffic/transmit_buffers.h"

namespace {

// The controller never marks a context descriptor as done.
bool IsContext(VEK_MAC_TYPE index, const VEK_K30X_DESCRIPTOR& descriptor) {
    const uint32_t kind = descriptor.Word[2] & K30X_TX_CLASS;
    return (K30xHasExtendedDescriptors(index) && kind == K30X_TX_EXTENDED_CONTEXT) ||
           (K30xHasAdvancedDescriptors(index) && kind == K30X_TX_ADVANCED_CONTEXT);
}

bool IsUnused(const VEK_K30X_DESCRIPTOR& descriptor) {
    return (descriptor.Word[0] | descriptor.Word[1] | descriptor.Word[2] | descriptor.Word[3]) == 0;
}

// With fewer left a packet may be refused.
constexpr uint32_t kSpareBuffers = 4;

// What is loaded keeps its buffers for the first burst, and for others as long as the pool has
// more.
void ReleaseFinished(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control, uint32_t queue,
                     uint32_t index) {
    const uint32_t kind = K30xLoaded(control, index);
    if (kind == K30X_NOT_LOADED ||
        (kind == K30X_LOADED_FOR_GOOD && _VekCountFreeTransmitBuffers(handle) < kSpareBuffers)) {
        K30xReleaseBufferOf(handle, control, queue, index);
    }
}

uint32_t CountByDoneBits(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control, uint32_t queue) {
    uint32_t counted = 0;
    uint32_t contexts = 0;  // right before the descriptor that is looked at
    for (uint32_t index = control->next_to_use; counted < control->descriptor_count;
         index = K30xNextIndex(control, index), ++counted) {
        const VEK_K30X_DESCRIPTOR descriptor = K30xReadDescriptor(&control->ring[index]);
        if (IsContext(handle->MacType, descriptor)) {
            ++contexts;
            continue;
        }
        if (!IsUnused(descriptor) && !(descriptor.Word[3] & K30X_TX_DONE)) {
            counted -= std::exchange(contexts, 0);  // they wait as their packet does
            VekDebugPrint(VEK_TRACE_TRANSMIT,
                          "Desc index %d not clean, TX resources available: %d\n", index, counted);
            break;
        }
        contexts = 0;
        ReleaseFinished(handle, control, queue, index);
    }
    // Without a packet behind them only the head tells whether they wait.
    if (contexts != 0) {
        const uint32_t head = _VekReadRingRegister(handle, control->head_register);
        if (head >= control->descriptor_count) return 0;
        counted = (head > control->next_to_use ? 0 : control->descriptor_count) + head -
                  control->next_to_use;
    }
    return counted != 0 ? counted - 1 : 0;
}

VEK_STATUS CountFromHead(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control, uint32_t queue,
                         uint32_t head, uint32_t* free) {
    const uint32_t size = control->descriptor_count;
    const uint32_t tail = _VekReadRingRegister(handle, control->tail_register);
    if (head >= size || tail >= size) return VEK_HARDWARE_FAILURE;
    *free = (head > tail ? 0 : size) + head - tail - 1;
    VekDebugPrint(VEK_TRACE_TRANSMIT,
                  "%s. Tail = %d, Head = %d, Count = %d, returning %d resources\n",
                  head > tail ? "Head > Tail" : "Tail >= Head", tail, head, size, *free);
    // The descriptor at the head is not finished.
    for (uint32_t index = head, left = *free; left != 0; --left) {
        index = K30xPreviousIndex(control, index);
        ReleaseFinished(handle, control, queue, index);
    }
    return VEK_SUCCESS;
}

VEK_STATUS CountFree(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* free) {
    VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    uint32_t& method = handle->TransmitResourceMethod;
    if (method == K30X_METHOD_DEFAULT && K30xIsOneOf(handle->MacType, K30X_K363, K30X_K364)) {
        method = K30X_METHOD_WRITEBACK;
    }
    if (method == K30X_METHOD_WRITEBACK) {
        *free = CountByDoneBits(handle, control, queue);
        return VEK_SUCCESS;
    }
    if (method != K30X_METHOD_HEAD_WRITEBACK) {
        VekDebugPrint(VEK_TRACE_TRANSMIT, "Using Head/Tail position for TX resource count\n");
        const uint32_t head = _VekReadRingRegister(handle, control->head_register);
        return CountFromHead(handle, control, queue, head, free);
    }
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Using Head-Writeback to calculate TX resource count\n");
    const uint32_t head = _VekReadWrittenHead(control->head_writeback);
    if (head < control->descriptor_count) return CountFromHead(handle, control, queue, head, free);
    VekDebugPrint(VEK_TRACE_TRANSMIT,
                  "Invalid value read from head writeback: Head = 0x%x, Descriptors 0x%x\n", head,
                  control->descriptor_count);
    return VEK_HEAD_WRITEBACK_FAILED;
}

// A queue gets its buffers back only when it is counted, which may not happen again.
void ReclaimFromOthers(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    for (uint32_t other = 0; K30xTxQueue(handle, other) != nullptr; ++other) {
        uint32_t unused = 0;
        if (other != queue) (void)CountFree(handle, other, &unused);
    }
}

VEK_STATUS CountFilled(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control, uint32_t* filled) {
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t size = control->descriptor_count;
    if (handle->ReceiveResourceMethod == K30X_METHOD_HEAD_TAIL) {
        const uint32_t head = _VekReadMacRegister32Value(handle, control->head_register);
        const uint32_t tail = _VekReadMacRegister32Value(handle, control->tail_register);
        if (head >= size || tail >= size) return VEK_HARDWARE_FAILURE;
        *filled = (head > tail ? 0 : size) + head - tail;
        return VEK_SUCCESS;
    }
    for (uint32_t index = control->next_to_clean;
         *filled < size && K30xIsReceived(control, K30xReadDescriptor(&control->ring[index]));
         index = K30xNextIndex(control, index)) {
        ++*filled;
    }
    return VEK_SUCCESS;
}

const char* NameOfMethod(uint32_t method) {
    switch (method) {
        case K30X_METHOD_DEFAULT:
            return "default";
        case K30X_METHOD_WRITEBACK:
            return "writeback";
        case K30X_METHOD_HEAD_TAIL:
            return "head/tail math";
        case K30X_METHOD_HEAD_WRITEBACK:
            return "head writeback";
    }
    return nullptr;
}

}  // namespace

VEK_STATUS _VekK30xSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                                uint8_t transmit) {
    const char* name = NameOfMethod(method);
    if (name == nullptr ||
        (method & ~_VekK30xGetDefaultResourceCalculationMethod(handle, transmit))) {
        return VEK_INVALID_PARAMETER;
    }
    VekDebugPrint(VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE,
                  "Setting %s resource calculation method to %s\n",
                  transmit == 1 ? "transmit" : "receive", name);
    (transmit == 1 ? handle->TransmitResourceMethod : handle->ReceiveResourceMethod) = method;
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetDefaultResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint8_t transmit) {
    const bool writes_head = transmit == 1 && handle->MacType >= K30X_K365;
    return K30X_METHOD_WRITEBACK | K30X_METHOD_HEAD_TAIL |
           (writes_head ? K30X_METHOD_HEAD_WRITEBACK : 0);
}

VEK_STATUS _VekK30xGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    uint32_t free = 0;
    VEK_STATUS status = VEK_SUCCESS;
    K30xWithTxRings(handle, [&] {
        status = CountFree(handle, queue, &free);
        if (_VekCountFreeTransmitBuffers(handle) < kSpareBuffers) ReclaimFromOthers(handle, queue);
    });
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = free;
    return status;
}

VEK_STATUS _VekK30xGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                  uint32_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue);
    uint32_t filled = 0;
    const VEK_STATUS status = CountFilled(handle, control, &filled);
    if (control != nullptr) control->pending_count = filled;
    if (count == nullptr) return VEK_INVALID_PARAMETER;
    *count = filled;
    return status;
}

VEK_STATUS _VekK30xGetTransmitResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    return _VekGetTransmitResourceCountOnQueue(handle, VekGetCurrentTxQueue(handle), count);
}

VEK_STATUS _VekK30xGetReceiveResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    return _VekK30xGetReceiveResourceCountOnQueue(handle, VekGetCurrentRxQueue(handle), count);
}
