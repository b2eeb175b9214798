/*
 * Works out how many descriptors of a ring software may fill or has yet to read, from the done
 * bits in the ring, from the head and tail registers, or from a head that the controller writes to
 * memory. The method is stored per direction on the adapter and read at each count. Transmit
 * counts run inside VekWithTransmitRings and pass the head they found on to the transmit slots, so
 * counting has a side effect there. Receive counts move no ring position and only refresh
 * pending_count.
 */
#include "module0/traffic/k30x_resource_counts.h"

#include "module0/traffic/k30x_ring_access.h"
#include "traffic/transmit_slots.h"

namespace {

// The controller never marks a context descriptor as done.
bool IsContext(VEK_MAC_TYPE index, const VEK_K30X_DESCRIPTOR& descriptor) {
    // The same class bits mean a context only on the family that has that kind, so each comparison
    // is tied to its range of MAC indices. A legacy descriptor lacks bit 29 and matches neither.
    const uint32_t kind = descriptor.Word[2] & K30X_TX_CLASS;
    return (K30xHasExtendedDescriptors(index) && kind == K30X_TX_EXTENDED_CONTEXT) ||
           (K30xHasAdvancedDescriptors(index) && kind == K30X_TX_ADVANCED_CONTEXT);
}

// Setup clears the whole transmit ring, so four zero words mean that nothing has been put here
// since. Without this test the missing done bit would look like a waiting frame.
bool IsUnused(const VEK_K30X_DESCRIPTOR& descriptor) {
    return (descriptor.Word[0] | descriptor.Word[1] | descriptor.Word[2] | descriptor.Word[3]) == 0;
}

// Without the two themselves. A ring whose tail comes to the head would look empty, so a driver
// always keeps one descriptor back: of those to send a free one, of those to fill an empty one.
uint32_t CountBetween(uint32_t tail, uint32_t head, uint32_t size) {
    // With 8 descriptors, tail 6 and head 2 this gives 8 + 2 - 6 - 1 = 3, namely 7, 0 and 1. Equal
    // positions give 7, and a head just after the tail gives 0. Both positions must be below size.
    return (head > tail ? 0 : size) + head - tail - 1;
}

// The first descriptor that still waits, or the next one to use.
uint32_t FindHeadByDoneBits(VEK_ADAPTER_HANDLE handle, const VEK_K30X_TX_CONTROL* control,
                            uint32_t queue) {
    const uint32_t next = control->next_to_use;
    uint32_t head = _VekOldestTransmitSlot(handle, queue);
    // The head moves past a context only when a finished descriptor follows it. With a context at
    // 3 and its data at 4, the result is 3 while the data waits and 5 once it is done.
    for (uint32_t index = head; index != next; index = K30xNextIndex(control, index)) {
        const VEK_K30X_DESCRIPTOR descriptor = K30xReadDescriptor(&control->ring[index]);
        if (IsContext(handle->MacType, descriptor)) continue;  // waits as its packet does
        if (!IsUnused(descriptor) && !(descriptor.Word[3] & K30X_TX_DONE)) {
            VekDebugPrint(VEK_TRACE_TRANSMIT,
                          "Desc index %d not clean, TX resources available: %d\n", index,
                          CountBetween(next, head, control->descriptor_count) + 1);
            return head;
        }
        head = K30xNextIndex(control, index);
    }
    if (head == next) return next;
    // Of contexts without a packet behind them only the controller's own head tells.
    const uint32_t position = _VekReadRingRegister(handle, control->head_register);
    // A position outside the ring is not used; the trailing contexts then still count as occupied.
    return position < control->descriptor_count ? position : head;
}

VEK_STATUS FindHead(VEK_ADAPTER_HANDLE handle, const VEK_K30X_TX_CONTROL* control, uint32_t* head) {
    // Asks how the ring was set up, not which method is chosen now: a newly chosen head write-back
    // has no effect on a ring that was set up without it.
    if (control->writes_head == 0) {
        VekDebugPrint(VEK_TRACE_TRANSMIT, "Using Head/Tail position for TX resource count\n");
        *head = _VekReadRingRegister(handle, control->head_register);
        return *head < control->descriptor_count ? VEK_SUCCESS : VEK_HARDWARE_FAILURE;
    }
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Using Head-Writeback to calculate TX resource count\n");
    *head = _VekReadWrittenHead(control->head_writeback);
    if (*head < control->descriptor_count) return VEK_SUCCESS;
    return VekTraceFailure(
        VEK_HEAD_WRITEBACK_FAILED, VEK_TRACE_TRANSMIT,
        "Invalid value read from head writeback: Head = 0x%x, Descriptors 0x%x\n", *head,
        control->descriptor_count);
}

VEK_STATUS CountFree(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t* free) {
    const VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue);
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    uint32_t& method = handle->TransmitResourceMethod;
    // The method is a reference into the adapter, so this choice stays in force for later calls
    // and for both directions of the decision below.
    if (method == K30X_METHOD_DEFAULT && K30xIsOneOf(handle->MacType, K30X_K363, K30X_K364)) {
        method = K30X_METHOD_WRITEBACK;
    }
    uint32_t head = 0;
    // A ring that writes its head back is counted by that head even when the done bits are the
    // chosen method.
    if (method == K30X_METHOD_WRITEBACK && control->writes_head == 0) {
        head = FindHeadByDoneBits(handle, control, queue);
        *free = CountBetween(control->next_to_use, head, control->descriptor_count);
    } else {
        const VEK_STATUS status = FindHead(handle, control, &head);
        if (status != VEK_SUCCESS) return status;
        const uint32_t tail = _VekReadRingRegister(handle, control->tail_register);
        if (tail >= control->descriptor_count) return VEK_HARDWARE_FAILURE;
        *free = CountBetween(tail, head, control->descriptor_count);
        VekDebugPrint(VEK_TRACE_TRANSMIT,
                      "%s. Tail = %d, Head = %d, Count = %d, returning %d resources\n",
                      head > tail ? "Head > Tail" : "Tail >= Head", tail, head,
                      control->descriptor_count, *free);
    }
    // Reached only with a head inside the ring. The failures above return first, so that a bad
    // head never decides which buffers have left.
    _VekFinishTransmitSlots(handle, queue, head, control->next_to_use);
    return VEK_SUCCESS;
}

VEK_STATUS CountFilled(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control, uint32_t* filled) {
    if (!K30xIsRingInUse(control)) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t size = control->descriptor_count;
    if (handle->ReceiveResourceMethod == K30X_METHOD_HEAD_TAIL) {
        const uint32_t head = _VekReadMacRegister32Value(handle, control->head_register);
        const uint32_t tail = _VekReadMacRegister32Value(handle, control->tail_register);
        if (head >= size || tail >= size) return VEK_HARDWARE_FAILURE;
        *filled = CountBetween(tail, head, size);
        return VEK_SUCCESS;
    }
    // Starts from a count of 0 and stops at the first descriptor not yet written back. The limit
    // ends the walk after one turn when the whole ring is full.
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
    // Only single methods have a name, so 3 is refused although both of its bits are allowed.
    // Method 4 has one, but for receive the mask is 3 and 4 & ~3 leaves 4, so it is refused as
    // well.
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
    VekWithTransmitRings(handle, [&] { status = CountFree(handle, queue, &free); });
    // Checked after the count, so a call with a null pointer still lets finished buffers go.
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
    // After a failure this stores 0, and it is done even when the caller passed no place for the
    // count.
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
