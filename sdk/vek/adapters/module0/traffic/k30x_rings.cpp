/*
 * Allocates, programs and frees the descriptor rings of each queue, together with the transmit
 * pool and the receive buffers. Allocation only fills the queue's record; the setup functions then
 * write the descriptors, hand the ring to the controller and store the head and tail register
 * addresses, which is what marks a ring as in use. Freeing goes the other way: the controller
 * loses the ring first, then the memory goes. Receiving gives back one descriptor at a time
 * through _VekK30xReturnReceiveDescriptor. The steps differ by MAC index, mainly at K365 and K330.
 */
#include "module0/traffic/k30x_rings.h"

#include <algorithm>

#include "module0/k30x_register_access.h"
#include "module0/traffic/k30x_resource_counts.h"
#include "module0/traffic/k30x_ring_access.h"
#include "module0/traffic/k30x_traffic_registers.h"
#include "traffic/dma_copy.h"
#include "traffic/transmit_slots.h"

namespace {

constexpr uint32_t RCTL_STRIP_CRC = 0x0400'0000;
// Multiplies the three sizes below: the code for 256 then means 4096, 512 means 8192 and 1024
// means 16384.
constexpr uint32_t RCTL_SIZE_TIMES_16 = 0x0200'0000;
constexpr uint32_t RCTL_SIZE_256 = 0x3'0000;
constexpr uint32_t RCTL_SIZE_512 = 0x2'0000;
constexpr uint32_t RCTL_SIZE_1024 = 0x1'0000;
constexpr uint32_t RCTL_SPLIT_PACKETS = 0x0C00;
constexpr uint32_t RCTL_LONG_PACKETS = 0x20;

constexpr uint32_t SRRCTL = 0x0C;  // from a receive queue's first register
constexpr uint32_t SRRCTL_DROP_WHEN_FULL = 0x8000'0000;
constexpr BIT_FIELD SRRCTL_DESCRIPTOR_TYPE = Bits(26, 25);
constexpr BIT_FIELD SRRCTL_HEADER_SIZE = Bits(13, 8);

constexpr uint32_t TDWBAL = 0x38;  // from a transmit queue's first register
constexpr uint32_t TDWBAL_ENABLE = 0x1;
constexpr uint32_t TDWBAH = 0x3C;

// On K302 only the head and tail lie apart; base and length are written at the usual place.
constexpr uint32_t TX_HEAD_OF_K302 = 0x430;
constexpr uint32_t TX_TAIL_OF_K302 = 0x438;

constexpr uint32_t VMOLR = 0x5AD0;  // one for each pool
// Long, untagged, broadcast and multicast frames, and tags taken off.
constexpr uint32_t VMOLR_TAKE_ALL = 0x5901'0000;

constexpr uint32_t kLargestBuffer = 16384;
constexpr uint32_t kRingAlignment = 4096;
constexpr uint32_t kReceiveBufferAlignment = 256;
constexpr uint32_t kWritebackAlignment = 16;
constexpr uint32_t kCountMultiple = 8;

constexpr uint32_t kDefaultPoolBuffers = 64;
constexpr uint32_t kDefaultTxDescriptors = 64;  // of a queue that is allocated alone
constexpr uint32_t kDefaultFirstTxDescriptors = 32;
constexpr uint32_t kDefaultFurtherTxDescriptors = 8;
constexpr uint32_t kDefaultFirstRxDescriptors = 64;
constexpr uint32_t kDefaultFurtherRxDescriptors = 16;

// Both 0 and K30X_DEFAULT_COUNT leave the choice to the caller's usual number.
uint32_t CountOr(uint32_t count, uint32_t usual) {
    return count == 0 || count == K30X_DEFAULT_COUNT ? usual : count;
}

template <typename Control>
uint32_t RingBytes(const Control* control) {
    return control->descriptor_count * sizeof(VEK_K30X_DESCRIPTOR);
}

// `direction` is "TX" or "RX".
template <typename Control>
bool AllocateRing(VEK_ADAPTER_HANDLE handle, Control* control, uint32_t count,
                  const char* direction) {
    // Rounds up, so 20 becomes 24, and a ring's length is always a multiple of 8 * 16 = 128 bytes.
    control->descriptor_count = (count + kCountMultiple - 1) / kCountMultiple * kCountMultiple;
    // Besides a count of 0 this catches one so large that the rounding wrapped: 0xFFFFFFFF + 7 is
    // 6, which rounds to 0.
    if (control->descriptor_count == 0) {
        VekDebugPrint(VEK_TRACE_MEMORY, "%s descriptor count is zero - skipping allocation.\n",
                      direction);
        return false;
    }
    // RingBytes returns 32 bits. From 0x1000'0000 descriptors on, the product with 16 would no
    // longer fit and too little memory would be asked for.
    if (control->descriptor_count > UINT32_MAX / sizeof(VEK_K30X_DESCRIPTOR)) return false;
    control->ring = static_cast<VEK_K30X_DESCRIPTOR*>(VekAllocateDeviceDmaMemory(
        handle, RingBytes(control), kRingAlignment, &control->ring_physical_address));
    if (control->ring == nullptr) return false;
    VekDebugPrint(VEK_TRACE_MEMORY, "%s descriptor ring at physical addr: 0x%08X'%08X\n", direction,
                  K30xHigh(control->ring_physical_address),
                  K30xLow(control->ring_physical_address));
    return true;
}

template <typename Control>
void FreeRing(VEK_ADAPTER_HANDLE handle, Control* control, const char* direction) {
    // Lets the callers clean up after an allocation that failed before there was a ring.
    if (control->ring == nullptr) return;
    VekDebugPrint(VEK_TRACE_MEMORY, "Freeing %s descriptors.\n", direction);
    VekFreeDeviceDmaMemory(handle, control->ring);
    control->ring = nullptr;
    control->ring_physical_address = 0;
    // Zero registers make K30xIsRingInUse false, so counting and freeing leave the controller
    // alone until the next setup.
    control->head_register = control->tail_register = 0;
}

template <typename Element>
void FreeArray(Element** array) {
    VekFreeMemory(*array);
    *array = nullptr;
}

template <typename Control>
void WriteBaseAndLength(VEK_ADAPTER_HANDLE handle, const Control* control, uint32_t at) {
    _VekK30xWriteRegister(handle, at + K30X_RING_BASE_LOW, K30xLow(control->ring_physical_address));
    _VekK30xWriteRegister(handle, at + K30X_RING_BASE_HIGH,
                          K30xHigh(control->ring_physical_address));
    _VekK30xWriteRegister(handle, at + K30X_RING_LENGTH, RingBytes(control));
}

// Leaves the controller no descriptor of the ring.
template <typename Control>
void MoveTailToHead(VEK_ADAPTER_HANDLE handle, const Control* control) {
    // Equal head and tail mean an empty ring. If the head cannot be read or lies outside the ring,
    // both are set to 0 instead. The ring must be in use: with a register address of 0 these
    // writes would hit the device control.
    uint32_t head = 0;
    if (VekReadMacRegister32(handle, control->head_register, &head) != VEK_SUCCESS ||
        head >= control->descriptor_count) {
        head = 0;
        _VekK30xWriteRegister(handle, control->head_register, head);
    }
    _VekK30xWriteRegister(handle, control->tail_register, head);
}

// ---- Transmit

uint32_t QueueOf(VEK_ADAPTER_HANDLE handle, const VEK_K30X_TX_CONTROL* control) {
    // The record must be an element of TxQueues itself; the distance from a copy would give no
    // queue number.
    return control - _VekK30xInterface(handle)->TxQueues;
}

bool AllocateTransmitQueue(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control,
                           uint32_t count) {
    // An existing ring is kept whatever its size, and count is then ignored. A larger ring needs
    // the old one freed first.
    if (control->ring == nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "VekK30xAllocateTransmitResources: AllocationAmount is %d",
                      count);
        if (!AllocateRing(handle, control, count, "TX")) return false;
        control->buffer_indices =
            _VekAllocateTransmitSlots(handle, QueueOf(handle, control), control->descriptor_count);
        if (control->buffer_indices == nullptr) return false;
    }
    // The word is allocated from K365 on whatever the method, so head write-back can be chosen
    // later and needs only a new setup.
    if (control->head_writeback != nullptr || handle->MacType < K30X_K365) return true;
    control->head_writeback = static_cast<uint32_t*>(VekAllocateDeviceDmaMemory(
        handle, sizeof(uint32_t), kWritebackAlignment, &control->head_writeback_physical_address));
    if (control->head_writeback == nullptr) return false;
    VekDebugPrint(VEK_TRACE_MEMORY, "TX head writeback at physical addr: 0x%08X'%08X\n",
                  K30xHigh(control->head_writeback_physical_address),
                  K30xLow(control->head_writeback_physical_address));
    return true;
}

// Frames that wait would be fetched as soon as the unit or the queue is on again, and the
// write-back address would outlive its word.
void TakeTransmitRingBack(VEK_ADAPTER_HANDLE handle, const VEK_K30X_TX_CONTROL* control,
                          uint32_t queue) {
    // The queue is switched off before the tail moves. Older controllers have no step for the
    // single queue here, so moving the tail is all that keeps their frames from being fetched.
    if (handle->MacType >= K30X_K365) {
        _VekK30xClearBits(handle, K30xTxQueueAt(queue) + K30X_QUEUE_CONTROL, K30X_QUEUE_ENABLE);
        // Zero also clears TDWBAL_ENABLE, so the high half of the address can stay as it is.
        _VekK30xWriteRegister(handle, K30xTxQueueAt(queue) + TDWBAL, 0);
    }
    MoveTailToHead(handle, control);
}

// Accepts a record that is only partly filled. The index array belongs to the transmit slots,
// which release it; here the pointer is merely forgotten.
void FreeTransmitQueue(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control) {
    FreeRing(handle, control, "TX");
    if (control->head_writeback != nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Freeing TX Head write-back memory.\n");
        VekFreeDeviceDmaMemory(handle, control->head_writeback);
        control->head_writeback = nullptr;
        control->head_writeback_physical_address = 0;
    }
    _VekFreeTransmitSlots(handle, QueueOf(handle, control));
    control->buffer_indices = nullptr;
}

void TurnOnHeadWriteback(VEK_ADAPTER_HANDLE handle, VEK_K30X_TX_CONTROL* control, uint32_t at) {
    // The word is aligned to 16 bytes, so the low bits of its address are 0 and bit 0 is free for
    // the enable flag.
    const uint32_t low = K30xLow(control->head_writeback_physical_address) | TDWBAL_ENABLE;
    const uint32_t high = K30xHigh(control->head_writeback_physical_address);
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Turning on head write-back feature.\n");
    _VekK30xWriteRegister(handle, at + TDWBAL, low);
    _VekK30xWriteRegister(handle, at + TDWBAH, high);
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Wrote 0x%X to TDWBAL\n", low);
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Wrote 0x%X to TDWBAH\n", high);
    // A head left from an earlier run would be taken for a position in the new ring. Zero agrees
    // with the head register and next_to_use after setup.
    _VekClearDma(control->head_writeback, sizeof(uint32_t));
}

// ---- Receive

bool AllocateReceiveBuffers(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control) {
    // Gives each descriptor one buffer for good: index i in the ring, the address array and the
    // buffer array always belong together. After a failure part of this may exist, and the caller
    // frees it.
    control->buffer_physical_addresses = VekAllocate<uint64_t>(control->descriptor_count);
    control->buffers = VekAllocate<void*>(control->descriptor_count);
    control->buffer_count = control->descriptor_count;
    if (control->buffer_physical_addresses == nullptr || control->buffers == nullptr) return false;
    for (uint32_t i = 0; i < control->buffer_count; ++i) {
        control->buffers[i] =
            VekAllocateDeviceDmaMemory(handle, K30xBufferSize(), kReceiveBufferAlignment,
                                       &control->buffer_physical_addresses[i]);
        if (control->buffers[i] == nullptr) {
            VekDebugPrint(VEK_TRACE_MEMORY,
                          "_VekK30xAllocateReceiveResources: Rx Buffer Alloc Failed\n");
            return false;
        }
        VekKernelMemset(control->buffers[i], 0, K30xBufferSize());
    }
    return true;
}

// Like the transmit side, this keeps what is already there and adds only what is missing.
bool AllocateReceiveQueue(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control, uint32_t count) {
    if (control->ring == nullptr) {
        if (!AllocateRing(handle, control, count, "RX")) return false;
        control->shadow = VekAllocate<VEK_K30X_DESCRIPTOR>(control->descriptor_count);
        if (control->shadow == nullptr) return false;
    }
    if (control->buffers != nullptr || AllocateReceiveBuffers(handle, control)) return true;
    VekDebugPrint(VEK_TRACE_MEMORY, "RX buffers count is zero - skipping allocation.\n");
    return false;
}

void TakeReceiveRingBack(VEK_ADAPTER_HANDLE handle, const VEK_K30X_RX_CONTROL* control,
                         uint32_t queue) {
    // Before K365 the ring is emptied by its tail; from K365 on the queue itself is switched off
    // and the registers keep their values.
    if (handle->MacType < K30X_K365) return MoveTailToHead(handle, control);
    _VekK30xClearBits(handle, K30xRxQueueAt(queue) + K30X_QUEUE_CONTROL, K30X_QUEUE_ENABLE);
}

// An advanced descriptor holds an address in each half. Legacy and extended ones hold a single
// address, and their other two words must start as 0.
bool HasTwoAddresses(VEK_ADAPTER_HANDLE handle, const VEK_K30X_RX_CONTROL* control) {
    return K30xHasAdvancedDescriptors(handle->MacType) &&
           control->descriptor_type != K30X_DESCRIPTOR_LEGACY;
}

void WriteEmptyDescriptor(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control, uint32_t index) {
    VEK_K30X_DESCRIPTOR descriptor = {};
    K30xSetBufferAddress(&descriptor, control->buffer_physical_addresses[index]);
    // The done bit of an advanced descriptor is bit 0 of word 2, which is also bit 0 of this
    // second address. Buffers are aligned to 256 bytes, so that bit is 0 and the descriptor does
    // not look received. An alignment of 1 would break this.
    if (HasTwoAddresses(handle, control)) std::copy_n(descriptor.Word, 2, &descriptor.Word[2]);
    K30xWriteDescriptor(&control->ring[index], descriptor);
}

// The bit is one for the whole adapter, so on these controllers the queues cannot differ in
// descriptor type.
void ChooseExtendedDescriptors(VEK_ADAPTER_HANDLE handle) {
    const bool extended = VekGetRxDescriptorType(handle) == K30X_DESCRIPTOR_ADVANCED;
    (void)_VekK30xChangeRegister(handle, K30X_RFCTL, K30X_RFCTL_EXTENDED,
                                 extended ? K30X_RFCTL_EXTENDED : 0);
}

void EnableReceiver(VEK_ADAPTER_HANDLE handle) {
    const uint32_t control = _VekReadMacRegister32Value(handle, DOVRA_RCTL);
    if (control & K30X_RCTL_ENABLE) return;
    _VekK30xWriteRegister(handle, DOVRA_RCTL, control | K30X_RCTL_ENABLE);
}

void EnableReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (VekIsQueueEnabled(handle, queue, 0)) return;
    _VekK30xSetBits(handle, K30xRxQueueAt(queue) + K30X_QUEUE_CONTROL, K30X_QUEUE_ENABLE);
}

void ProgramReceiveQueue(VEK_ADAPTER_HANDLE handle, const VEK_K30X_RX_CONTROL* control,
                         uint32_t queue) {
    const VEK_MAC_TYPE index = handle->MacType;
    const bool is_virtual = handle->VirtualFunction.IsVirtual == 1;
    if (K30xHasExtendedDescriptors(index)) {
        ChooseExtendedDescriptors(handle);
        _VekK30xClearBits(handle, DOVRA_RCTL, RCTL_SPLIT_PACKETS);
        (void)_VekK30xSetupReceiveControl(handle, queue);
    } else if (index >= K30X_K365 && index < K30X_K330) {
        // In this range the receiver and the queue are switched on before base and length are
        // written. A virtual function touches neither switch here.
        if (!is_virtual) EnableReceiver(handle);
        if (!is_virtual) EnableReceiveQueue(handle, queue);
        (void)_VekK30xSetupReceiveControl(handle, queue);
    }
    WriteBaseAndLength(handle, control, K30xRxQueueAt(queue));
    // From K330 on the order is reversed: the queue goes on once its ring is known, and the
    // receiver last, after buffer size and offloads are set.
    if (index >= K30X_K330) {
        EnableReceiveQueue(handle, queue);
        (void)_VekK30xSetupReceiveControl(handle, queue);
        EnableReceiver(handle);
    }
    _VekK30xWriteRegister(handle, control->head_register, 0);
    // A virtual function's unit does this when it is switched on.
    if (!is_virtual || index >= K30X_K330 || VekIsQueueEnabled(handle, queue, 0)) {
        // Hands over all descriptors but one. With 64 the tail is 63 and the controller owns 0 to
        // 62; counting by head and tail gives 64 + 0 - 63 - 1 = 0 frames. The descriptors must be
        // filled before this write.
        _VekK30xWriteRegister(handle, control->tail_register, control->descriptor_count - 1);
    }
}

// Zero in all five registers leaves the second ring without memory and without length, so nothing
// can be written through an old address.
void ClearSecondRingOfK302(VEK_ADAPTER_HANDLE handle) {
    for (const uint32_t reg : {K30X_RING_BASE_LOW, K30X_RING_BASE_HIGH, K30X_RING_LENGTH,
                               K30X_RING_HEAD, K30X_RING_TAIL}) {
        _VekK30xWriteRegister(handle, K30xRxQueueAt(1) + reg, 0);
    }
}

// The code for 2048 is 0. A size without a code of its own gets the one for 256, the smallest, so
// the controller is told of no more room than such a buffer has, provided it holds 256 bytes.
uint32_t BufferSizeCode(uint32_t size) {
    switch (size) {
        case 512:
            return RCTL_SIZE_512;
        case 1024:
            return RCTL_SIZE_1024;
        case 2048:
            return 0;
        case 4096:
            return RCTL_SIZE_TIMES_16 | RCTL_SIZE_256;
        case 8192:
            return RCTL_SIZE_TIMES_16 | RCTL_SIZE_512;
        case 16384:
            return RCTL_SIZE_TIMES_16 | RCTL_SIZE_1024;
    }
    return RCTL_SIZE_256;
}

void SetupSplitControl(VEK_ADAPTER_HANDLE handle, uint32_t queue, VEK_DEBUG_MASK categories) {
    const VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue);
    if (control == nullptr) return;
    const uint32_t reg = K30xRxQueueAt(queue) + SRRCTL;
    uint32_t value = _VekReadMacRegister32Value(handle, reg);
    // The size goes in as a number of KB: 16384 / 1024 = 16, which stays below the header size in
    // bits 13:8. Starting from 0, a 16 KB buffer and descriptor type 1 give 0x8200'0010. Up to
    // 2048 bytes the field keeps what it had.
    if (K30xBufferSize() > 2048) value |= K30xBufferSize() / 1024;
    value = PutBits(value, SRRCTL_HEADER_SIZE, 0);
    value =
        PutBits(value, SRRCTL_DESCRIPTOR_TYPE, control->descriptor_type) | SRRCTL_DROP_WHEN_FULL;
    _VekK30xWriteRegister(handle, reg, value);
    VekDebugPrint(categories, "Wrote 0x%08x to the SRRCTL%d\n", value, queue);
}

}  // namespace

// The pool, the receive buffers and the size codes in the registers all rely on this one value, so
// it must not change between allocation and setup.
uint32_t K30xBufferSize() {
    return std::min(VekGetMaximumContiguousAllocationSize(), kLargestBuffer);
}

// ---- Transmit

VEK_STATUS _VekK30xAllocateTransmitQueues(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                          uint64_t reserved) {
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->TransmitBuffers.Count == 0) {
        status = _VekAllocateTransmitBuffers(handle, CountOr(count, kDefaultPoolBuffers),
                                             K30xBufferSize(), 0);
    }
    // A smaller pool than requested is good enough to go on with.
    if (status != VEK_SUCCESS && status != VEK_ALLOCATED_LESS_THAN_REQUESTED) return status;
    // Without queue records the pool's status is the result, including that it came out smaller.
    // With them the shortage is dropped and only the queues decide.
    if (K30xTxQueue(handle, 0) == nullptr) return status;

    status = VEK_SUCCESS;
    // K30xTxQueue returns null past the last queue, which ends the loop. A queue that fails does
    // not keep the later ones from being tried.
    for (uint32_t queue = 0; VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue); ++queue) {
        const uint32_t descriptors =
            CountOr(count, queue == 0 ? kDefaultFirstTxDescriptors : kDefaultFurtherTxDescriptors);
        status = VekFirstFailure(
            status, VekK30xAllocateTransmitResources(handle, descriptors, reserved, control));
    }
    return status;
}

VEK_STATUS VekK30xAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved, VEK_K30X_TX_CONTROL* control) {
    if (AllocateTransmitQueue(handle, control, CountOr(count, kDefaultTxDescriptors))) {
        return VEK_SUCCESS;
    }
    // Gives up ring, slots and write-back word together, so that a failed queue is left without a
    // ring and setup passes over it.
    FreeTransmitQueue(handle, control);
    return VEK_ALLOCATION_FAILED;
}

VEK_STATUS _VekK30xFreeTransmitResources(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t queue = 0; VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue); ++queue) {
        // Must come before the memory is freed, or the controller could still fetch descriptors
        // from it or write its head there. The pool goes last, when no queue refers to its buffers
        // any more.
        if (K30xIsRingInUse(control)) TakeTransmitRingBack(handle, control, queue);
        FreeTransmitQueue(handle, control);
    }
    return _VekFreeTransmitBuffers(handle);
}

void _VekK30xSetupTransmitStructuresPerQueue(VEK_ADAPTER_HANDLE handle,
                                             VEK_K30X_TX_CONTROL* control, uint32_t queue) {
    if (control->ring == nullptr) return;
    control->free_count = control->descriptor_count;
    // Remembered before the new choice is stored, because a feature that was on has to be switched
    // off below.
    const bool wrote_head = control->writes_head != 0;
    control->writes_head = handle->MacType >= K30X_K365 &&
                           VekGetResourceCalculationMethod(handle, 1) == K30X_METHOD_HEAD_WRITEBACK;
    // Ring, position and slots change together inside the same guard that counting uses, so a
    // count does not meet a cleared ring with an old position.
    VekWithTransmitRings(handle, [&] {
        _VekClearDma(control->ring, RingBytes(control));
        control->next_to_use = 0;
        // A start without a reset finds the buffers of the last frames still attached.
        _VekEmptyTransmitSlots(handle, queue);
    });

    const uint32_t at = K30xTxQueueAt(queue);
    const bool is_k302 = handle->MacType == K30X_K302;
    WriteBaseAndLength(handle, control, at);
    control->head_register = is_k302 ? TX_HEAD_OF_K302 : at + K30X_RING_HEAD;
    control->tail_register = is_k302 ? TX_TAIL_OF_K302 : at + K30X_RING_TAIL;
    // Head and tail both at 0 mean that there is nothing to send yet.
    _VekK30xWriteRegister(handle, control->head_register, 0);
    _VekK30xWriteRegister(handle, control->tail_register, 0);
    if (control->writes_head != 0) {
        TurnOnHeadWriteback(handle, control, at);
    } else if (wrote_head) {
        // Written only if an earlier setup turned the feature on, so controllers before K365 never
        // see a write to this register.
        _VekK30xWriteRegister(handle, at + TDWBAL, 0);
    }
}

VEK_STATUS _VekK30xResetTransmitBufferState(VEK_ADAPTER_HANDLE handle) {
    (void)_VekResetTransmitBuffers(handle);  // fails only when there are none
    return VEK_SUCCESS;
}

// ---- Receive

VEK_STATUS _VekK30xAllocateDefaultReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                               uint64_t reserved) {
    // An adapter without receive records has nothing to allocate here, which counts as success;
    // asking for a certain queue below does not.
    if (_VekK30xInterface(handle)->RxQueues == nullptr) return VEK_SUCCESS;
    return _VekK30xAllocateReceiveResources(handle, count, reserved, 0);
}

VEK_STATUS _VekK30xAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved, uint32_t queue) {
    VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue);
    if (control == nullptr) return VEK_INVALID_PARAMETER;
    count = CountOr(count, queue == 0 ? kDefaultFirstRxDescriptors : kDefaultFurtherRxDescriptors);
    if (AllocateReceiveQueue(handle, control, count)) return VEK_SUCCESS;
    (void)_VekK30xFreeReceiveResourcesPerQueue(handle, queue);
    return VEK_ALLOCATION_FAILED;
}

VEK_STATUS _VekK30xFreeReceiveResources(VEK_ADAPTER_HANDLE handle) {
    // Stays the result when there is no receive queue at all. Otherwise the status of the last
    // queue is returned.
    VEK_STATUS status = VEK_INVALID_HANDLE;
    for (uint32_t queue = 0; K30xRxQueue(handle, queue) != nullptr; ++queue) {
        status = _VekK30xFreeReceiveResourcesPerQueue(handle, queue);
    }
    return status;
}

VEK_STATUS _VekK30xFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    if (queue >= _VekK30xInterface(handle)->RxQueueCount) return VEK_INVALID_PARAMETER;
    VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue);
    if (control == nullptr) return VEK_RESOURCE_UNAVAILABLE;

    // The controller must let go first, since it writes arriving frames straight into the buffers
    // freed below.
    if (K30xIsRingInUse(control)) TakeReceiveRingBack(handle, control, queue);
    FreeRing(handle, control, "RX");
    if (control->buffers != nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Freeing RX buffers.\n");
        for (uint32_t i = 0; i < control->descriptor_count; ++i) {
            VekFreeDeviceDmaMemory(handle, control->buffers[i]);
        }
    }
    FreeArray(&control->buffers);
    FreeArray(&control->buffer_physical_addresses);
    FreeArray(&control->shadow);
    // Cleared only now, because the loop over the buffers needs the count.
    control->descriptor_count = 0;
    control->next_to_clean = 0;  // the next ring may be shorter
    return VEK_SUCCESS;
}

void _VekK30xSetupReceiveStructuresPerQueue(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control,
                                            uint32_t queue) {
    if (control->ring == nullptr) return;
    VekDebugPrint(VEK_TRACE_START, "%s: Queue Number is %d\n", __func__, queue);
    VekDebugPrint(VEK_TRACE_START, "%s: RxControl is %p\n", __func__, control);
    VekDebugPrint(VEK_TRACE_START, "%s: Desc Type is %d\n", __func__, control->descriptor_type);
    // Both addresses are needed by ProgramReceiveQueue. From here on the ring counts as in use.
    control->tail_register = K30xRxQueueAt(queue) + K30X_RING_TAIL;
    control->head_register = K30xRxQueueAt(queue) + K30X_RING_HEAD;
    control->pending_count = 0;
    for (uint32_t i = 0; i < control->descriptor_count; ++i) {
        const uint64_t address = control->buffer_physical_addresses[i];
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "Setup: setting desc %d buffer address to 0x%08x'%08x\n", i,
                      K30xHigh(address), K30xLow(address));
        WriteEmptyDescriptor(handle, control, i);
        control->shadow[i] = {};
    }
    // Comes after the loop, as writing the tail lets the controller use the descriptors at once.
    ProgramReceiveQueue(handle, control, queue);
    control->next_to_clean = 0;
    if (handle->MacType == K30X_K302) ClearSecondRingOfK302(handle);
}

VEK_STATUS _VekK30xSetupReceiveControl(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    // A virtual function sets only its queue's split control and leaves the adapter's receive
    // control alone.
    if (handle->VirtualFunction.IsVirtual == 1) {
        return _VekK30xVirtSetupReceiveControl(handle, queue);
    }
    const VEK_MAC_TYPE index = handle->MacType;
    uint32_t control =
        _VekReadMacRegister32Value(handle, DOVRA_RCTL) | RCTL_STRIP_CRC | RCTL_LONG_PACKETS;
    // From K365 on, buffers of 4096 bytes or more are described by the queue's SRRCTL alone. In
    // the other cases the size is coded here.
    if (index < K30X_K365 || K30xBufferSize() < 4096) {
        control = (control & ~RCTL_SIZE_TIMES_16) | BufferSizeCode(K30xBufferSize());
    }
    _VekK30xWriteRegister(handle, DOVRA_RCTL, control);

    if (index >= K30X_K366) {
        // The registers lie 4 bytes apart: queue 3 has 0x5AD0 + 12 = 0x5ADC.
        const uint32_t reg = VMOLR + 4 * queue;
        const uint32_t offloads = _VekReadMacRegister32Value(handle, reg) | VMOLR_TAKE_ALL;
        _VekK30xWriteRegister(handle, reg, offloads);
        VekDebugPrint(VEK_TRACE_START, "Wrote 0x%08x to the VMOLR\n", offloads);
    }
    if (K30xHasExtendedDescriptors(index)) {
        control = _VekReadMacRegister32Value(handle, DOVRA_RCTL) & ~RCTL_SPLIT_PACKETS;
        _VekK30xWriteRegister(handle, DOVRA_RCTL, control);
        VekDebugPrint(VEK_TRACE_START, "Wrote 0x%08x to the RCTL\n", control);
        ChooseExtendedDescriptors(handle);
    }
    if (K30xHasAdvancedDescriptors(index)) {
        SetupSplitControl(handle, queue, VEK_TRACE_DIAGNOSTICS | VEK_TRACE_START);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetupDefaultReceiveControl(VEK_ADAPTER_HANDLE handle) {
    return _VekK30xSetupReceiveControl(handle, 0);
}

VEK_STATUS _VekK30xVirtSetupReceiveControl(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    SetupSplitControl(handle, queue, VEK_TRACE_START | VEK_TRACE_RECEIVE);
    return VEK_SUCCESS;
}

// Frames that still wait are lost. Head and tail registers are not touched, so the caller has to
// see to it that the controller also starts again at 0.
void _VekK30xEmptyReceiveRing(VEK_ADAPTER_HANDLE handle, VEK_K30X_RX_CONTROL* control) {
    for (uint32_t i = 0; i < control->descriptor_count; ++i) {
        WriteEmptyDescriptor(handle, control, i);
    }
    control->next_to_clean = 0;
    control->pending_count = 0;
}

// The address is written anew in every form: the frame may have come in before the type changed,
// and then the write-back lies over it.
void _VekK30xReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t index) {
    VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue);
    // Taken before the descriptor is emptied, since that wipes out length and status. The queue
    // must exist and the index lie in its ring; neither is checked.
    control->shadow[index] = K30xReadDescriptor(&control->ring[index]);
    if (HasTwoAddresses(handle, control)) {
        const uint64_t address = control->buffer_physical_addresses[index];
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Setting desc %d buffer address to 0x%08x'%08x\n",
                      index, K30xHigh(address), K30xLow(address));
    }
    WriteEmptyDescriptor(handle, control, index);
    // The tail may move only once the descriptor is empty. Returning 0 in a ring of 64 moves it
    // from 63 to 0: the controller gains 63, and 0 is now the one held back.
    _VekK30xWriteRegister(handle, control->tail_register, index);
    // Follows the returned index, 63 going on to 0, so descriptors have to be returned in ring
    // order or frames in between would be passed over.
    control->next_to_clean = K30xNextIndex(control, index);
}

// ---- Both

VEK_STATUS _VekK30xSetupTransmitReceiveStructures(VEK_ADAPTER_HANDLE handle) {
    // Queues without a ring are passed over by the setup functions, so both loops can run when
    // only some of them were allocated.
    for (uint32_t queue = 0; VEK_K30X_RX_CONTROL* control = K30xRxQueue(handle, queue); ++queue) {
        _VekK30xSetupReceiveStructuresPerQueue(handle, control, queue);
    }
    for (uint32_t queue = 0; VEK_K30X_TX_CONTROL* control = K30xTxQueue(handle, queue); ++queue) {
        _VekK30xSetupTransmitStructuresPerQueue(handle, control, queue);
    }
    return VEK_SUCCESS;
}
