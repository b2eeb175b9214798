/*
 * Brings transmit and receive queues into service: a ring is emptied, its context is cleared and
 * written, its head and tail registers are set, and only then is the enable bit requested and
 * polled. Choosing a current queue stores the index first, then allocates and programs if the ring
 * or its context is gone, and otherwise just enables what is there. The ring records sit in arrays
 * of the adapter interface and are reached through two bounds-checked look-ups; their null both
 * ends the loops over queues and becomes the invalid parameter that callers see. Later steps run
 * even after a context failure, and the first failure is reported.
 */
#include "module5/traffic/brenq_queues.h"

#include <cstring>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_common.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_queue_context.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/traffic/brenq_offloads.h"
#include "module5/traffic/brenq_queue_resources.h"
#include "module5/traffic/brenq_queue_setup.h"
#include "module5/traffic/brenq_ring_access.h"
#include "traffic/dma_copy.h"
#include "traffic/shared_word.h"
#include "traffic/transmit_slots.h"
#include "vek/registers.h"

namespace {

// One 32-bit register for each queue, counted from the function's first: queue 2 is at 0xE4008.
constexpr uint32_t TX_HEAD(uint32_t queue) { return 0xE4000 + 4 * queue; }

constexpr uint32_t TX_CONTROL(uint32_t queue) { return 0x104000 + 4 * queue; }
constexpr BIT_FIELD TX_CONTROL_FUNCTION = Bits(9, 2);
constexpr uint32_t kOwnedByPf = 2;

constexpr uint32_t BAD_PACKETS = 0x256BE0;
constexpr BIT_FIELD BAD_PACKETS_STORE = Bits(31, 31);
constexpr BIT_FIELD BAD_PACKETS_TARGET = Bits(8, 0);

// The pause comes before each read, so a queue that does not react costs 21 * 5 = 105 ms.
constexpr uint32_t kSwitchPolls = 21;
constexpr uint32_t kSwitchPauseMs = 5;
// Spent between the notice to the scheduler and the request to stop, on the way off only.
constexpr uint32_t kDrainMs = 20;
// Spent after a request to stop, whether or not the queue obeyed.
constexpr uint32_t kAfterDisableMs = 50;
constexpr uint32_t kBuffersPerFrame = 5;

constexpr VEK_DEBUG_MASK kTraceQueues = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

// Null doubles as the range check for enabling, disabling and querying a queue.
brenq_queue_ring* QueueOf(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit) {
    return transmit != 0 ? _VekBrenqTxQueue(handle, queue) : _VekBrenqRxQueue(handle, queue);
}

// ---- On and off

uint32_t EnableRegister(uint32_t queue, uint32_t transmit) {
    // Takes the number within the function. The scheduler is told the absolute number instead, so
    // the two must not be mixed up.
    return transmit != 0 ? BRENQ_TX_QUEUE_ENABLE(queue) : BRENQ_RX_QUEUE_ENABLE(queue);
}

// A queue that is on but asked to stop is about to be off.
bool StaysEnabled(brenq_hw* hw, uint32_t enable_register) {
    // The unreadable value is ruled out before its bits are looked at, or a controller that no
    // longer answers could pass for an enabled queue.
    const uint32_t value = brenq_read_register(hw, enable_register);
    return value != BRENQ_REGISTER_UNREADABLE && GetBits(value, BRENQ_QUEUE_ENABLE_STATE) != 0 &&
           GetBits(value, BRENQ_QUEUE_ENABLE_REQUEST) != 0;
}

// Tells the scheduler where needed, changes the request bit, then waits for the controller to
// follow. Callers have checked that the queue exists; `caller` serves the error message only.
VEK_STATUS SwitchQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit, bool on,
                       const char* caller) {
    brenq_hw* hw = _VekBrenqHw(handle);
    // The scheduler counts queues across the whole controller: queue 2 of a function whose queues
    // start at 128 is 130.
    const uint32_t absolute = _VekBrenqGetAbsoluteQueueIndex(handle, queue, transmit);
    if (transmit == BRENQ_TRANSMIT) {
        // Must come before the request bit changes. On the way off, the pause lets the queue drain
        // before it is asked to stop.
        brenq_set_absolute_tx_queue_predisable(hw, absolute, on);
        if (!on) VekDelayMilliseconds(kDrainMs);
    }
    // Only the request bit changes; the rest of the register is kept. The result of this step is
    // dropped because the poll below shows whether it took effect.
    const uint32_t offset = EnableRegister(queue, transmit);
    (void)VekPlayRegisterStep(handle, Update(offset, BRENQ_QUEUE_ENABLE_REQUEST, on));
    // The two directions wait for different things: on needs both the state and the request bit,
    // off needs just the state bit to clear.
    const bool switched =
        VekPoll(POLL_ORDER::PAUSE_THEN_READ, kSwitchPolls, kSwitchPauseMs * 1000, [&] {
            return on ? StaysEnabled(hw, offset)
                      : _VekBrenqIsQueueEnabled(handle, queue, transmit != 0) == 0;
        });
    if (switched) return VEK_SUCCESS;
    VekDebugPrint(kTraceQueues,
                  "Error in the %s: Could not %s the %s queue no %d, (global queue index %d), "
                  "although tried for 100 milliseconds\n",
                  caller, on ? "enable" : "disable", transmit != 0 ? "Tx" : "Rx", queue, absolute);
    return on ? VEK_QUEUE_ENABLE_FAILED : VEK_QUEUE_DISABLE_FAILED;
}

// ---- Programming

void EmptyTransmitRing(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring, uint32_t queue) {
    // The counters, the descriptors and the written-back head all restart together, to agree with
    // the head and tail registers that the caller sets to 0 next. Clearing just some of them would
    // leave marks of old frames in a ring that counts from slot 0.
    brenq_transmit_state& state = ring->transmit;
    _VekClearDma(ring->ring, ring->count * sizeof(BRENQ_SLOT));
    _VekClearDma(state.head_writeback, sizeof(uint32_t));
    _VekEmptyTransmitSlots(handle, queue);
    state.next_to_use = state.next_to_clean = state.unprogrammed = 0;
    // The method is fixed here for as long as the ring stays programmed. TransmitContext reads
    // this flag and not the setting, so that the controller and the adapter agree on how finished
    // slots are reported.
    state.writes_head =
        VekGetResourceCalculationMethod(handle, BRENQ_TRANSMIT) == BRENQ_METHOD_HEAD_WRITEBACK;
    state.free_count = ring->count;
}

// Needs EmptyTransmitRing to have run, since that decides writes_head. Fields not named here stay
// zero.
brenq_hmc_obj_txq TransmitContext(VEK_ADAPTER_HANDLE handle, const brenq_queue_ring& ring) {
    brenq_hmc_obj_txq context{};
    context.new_context = 1;
    // The context holds the address in units, and the division drops any remainder, so the ring
    // has to start on a multiple of BRENQ_CONTEXT_UNIT.
    context.ring_base = ring.ring_physical / BRENQ_CONTEXT_UNIT;
    context.queue_length = static_cast<uint16_t>(ring.count);
    // Whether enabled or not: stamping may be switched on while the queue is in use.
    context.time_sync = VekIsCapabilitySupported(handle, VEK_CAPABILITY_TIME_SYNC);
    // Transmit queues all join the same queue set, the first of the main VSI.
    context.queue_set_handle =
        _VekBrenqInterface(handle)->MainVsi.properties.first_queue_set_handle;
    context.flag_28 = context.flag_29 = 1;
    if (ring.transmit.writes_head != 0) {
        VekDebugPrint(VEK_TRACE_TRANSMIT, "Turning on head write-back feature.\n");
        context.head_writeback = 1;
        context.head_writeback_address = ring.transmit.head_writeback_physical;
    }
    return context;
}

// Gives every descriptor its buffer and works out the tail that _VekBrenqSetupReceiveQueue later
// writes to the controller.
void ArmReceiveRing(brenq_queue_ring* ring) {
    brenq_receive_state& state = ring->receive;
    // Slots and descriptors differ when a descriptor is 32 bytes long: a ring of 64 slots then has
    // 32 descriptors.
    const uint32_t descriptors = _VekBrenqRxDescriptorCount(*ring);
    for (uint32_t i = 0; i < descriptors; ++i) {
        // Buffers are indexed by slot, so with two slots to a descriptor, descriptor 3 takes the
        // buffer at index 6.
        const uint64_t buffer = state.buffer_physicals[i * _VekBrenqSlotsPerRxDescriptor(*ring)];
        // All but the buffer address is written as zero, so nothing of an earlier packet stays
        // behind in the descriptor.
        _VekBrenqWriteRxDescriptor(*ring, i, {{buffer, 0}, {}});
    }
    // Counted in slots, which covers the whole shadow ring for either descriptor size.
    std::memset(ring->shadow_ring, 0, ring->count * sizeof(BRENQ_SLOT));
    state.next_to_clean = state.ready_count = 0;
    // The last descriptor, not the one after it: 32 descriptors give 31. An empty ring gets 0, as
    // 0 - 1 would wrap to 4294967295.
    state.tail = descriptors != 0 ? descriptors - 1 : 0;
}

brenq_hmc_obj_rxq ReceiveContext(const brenq_queue_ring& ring) {
    brenq_hmc_obj_rxq context{};
    context.ring_base = ring.ring_physical / BRENQ_CONTEXT_UNIT;
    // Descriptors here, whereas the transmit context counts slots.
    context.queue_length = static_cast<uint16_t>(_VekBrenqRxDescriptorCount(ring));
    context.data_buffer_size = static_cast<uint16_t>(_VekBrenqGetBufferSize() / BRENQ_CONTEXT_UNIT);
    // Has to match the layout that ArmReceiveRing wrote; both follow descriptor_type.
    context.long_descriptors = ring.receive.descriptor_type == BRENQ_RX_DESCRIPTORS_32_BYTES;
    context.strip_crc = 1;
    // With buffers of 12288 bytes this is 61440, and the 14-bit field keeps 61440 - 3 * 16384 =
    // 12288.
    context.max_frame =
        kBuffersPerFrame * _VekBrenqGetBufferSize();  // 14 bits keep one buffer's worth
    return context;
}

// Either failure makes the context unusable, so both codes fold into one status.
VEK_STATUS ContextStatus(brenq_status cleared, brenq_status set) {
    return cleared == BRENQ_SUCCESS && set == BRENQ_SUCCESS ? VEK_SUCCESS
                                                            : VEK_CONFIGURATION_FAILED;
}

// Contexts go with every stop and every ring that is freed, and a start programs no receive queue
// but the first. A lost access reads as none too, after which a ring in use would be emptied.
template <typename Context>
bool HasLostContext(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                    brenq_status (*read)(brenq_hw* hw, uint16_t queue, Context* context)) {
    // Only a read that succeeds and shows a ring base of 0 counts as no context. A read that fails
    // counts as a context that is still there, which leaves the ring untouched.
    const auto has_none = [&] {
        Context context{};
        return read(_VekBrenqHw(handle), static_cast<uint16_t>(queue), &context) == BRENQ_SUCCESS &&
               context.ring_base == 0;
    };
    // The second read happens only if the first found nothing, so a working queue costs a single
    // read.
    return has_none() && has_none();
}

// ---- The current queues

VEK_STATUS EnableChosenQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit) {
    // Asking first keeps a running queue from being switched again when simulated_link is set,
    // because _VekBrenqEnableQueue repeats the request there.
    if (VekIsQueueEnabled(handle, queue, transmit) != 0) return VEK_SUCCESS;
    return _VekBrenqEnableQueue(handle, queue, transmit);
}

// The count is written on both paths, so a caller that ignores the status reads 0 and not an old
// value. With 32-byte descriptors it is twice the number of descriptors.
VEK_STATUS CountSlots(const brenq_queue_ring* ring, uint32_t* count) {
    *count = ring != nullptr ? ring->count : 0;
    return *count != 0 ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

// A snapshot: its counters do not follow the ring afterwards, but its pointers lead to the live
// memory. A queue without a ring is copied too, and succeeds.
VEK_STATUS CopyRecord(const brenq_queue_ring* ring, void* record) {
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    std::memcpy(record, ring, sizeof *ring);
    return VEK_SUCCESS;
}

// Null: the direction has no such method.
const char* MethodName(uint32_t method, uint8_t transmit) {
    // Also the validity check for a new method. Only single methods have a name: 5, the mask of
    // what transmit supports, is refused.
    if (method == BRENQ_METHOD_DEFAULT) return "default";
    if (method == BRENQ_METHOD_DESCRIPTOR_WRITEBACK) return "descriptor writeback";
    return method == BRENQ_METHOD_HEAD_WRITEBACK && transmit != 0 ? "head writeback" : nullptr;
}

}  // namespace

// The null past the last queue is what stops the loops that count upward until no ring comes back.
brenq_queue_ring* _VekBrenqTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    if (brenq->TxQueues == nullptr || queue >= brenq->TxQueueCount) return nullptr;
    return &brenq->TxQueues[queue];
}

brenq_queue_ring* _VekBrenqRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    if (brenq->RxQueues == nullptr || queue >= brenq->RxQueueCount) return nullptr;
    return &brenq->RxQueues[queue];
}

uint32_t _VekBrenqGetTxQueueCount(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqInterface(handle)->TxQueueCount;
}

uint32_t _VekBrenqGetRxQueueCount(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqInterface(handle)->RxQueueCount;
}

VEK_STATUS _VekBrenqEnableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit) {
    if (QueueOf(handle, queue, transmit) == nullptr) return VEK_INVALID_PARAMETER;
    brenq_hw* hw = _VekBrenqHw(handle);
    // A queue that is on and not asked to stop needs neither the notice to the scheduler nor the
    // wait. With simulated_link the register is not taken at its word, and the request is made
    // again.
    if (StaysEnabled(hw, EnableRegister(queue, transmit)) && !hw->simulated_link)
        return VEK_SUCCESS;
    return SwitchQueue(handle, queue, transmit, true, __func__);
}

VEK_STATUS _VekBrenqDisableQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t transmit) {
    if (QueueOf(handle, queue, transmit) == nullptr) return VEK_INVALID_PARAMETER;
    // A queue that is already off returns at once, without any of the pauses.
    if (_VekBrenqIsQueueEnabled(handle, queue, transmit != 0) == 0) return VEK_SUCCESS;
    const VEK_STATUS status = SwitchQueue(handle, queue, transmit, false, __func__);
    VekDelayMilliseconds(kAfterDisableMs);
    return status;
}

VEK_STATUS _VekBrenqDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return _VekBrenqDisableQueue(handle, queue, BRENQ_RECEIVE);
}

// Looks at the state bit alone, so a queue that was asked to stop still counts as enabled until
// the controller is done with it. The wait in SwitchQueue depends on that.
uint8_t _VekBrenqIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit) {
    if (QueueOf(handle, queue, transmit) == nullptr) return 0;
    const uint32_t value =
        brenq_read_register(_VekBrenqHw(handle), EnableRegister(queue, transmit));
    return static_cast<uint8_t>(GetBits(value, BRENQ_QUEUE_ENABLE_STATE));
}

VEK_STATUS _VekBrenqSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqSetupTransmitQueue(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring,
                                       uint32_t queue) {
    if (ring->ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    brenq_hw* hw = _VekBrenqHw(handle);
    VekWithTransmitRings(handle, [&] { EmptyTransmitRing(handle, ring, queue); });
    // Function 1 gives 2 + (1 << 2) = 6.
    brenq_write_register(hw, TX_CONTROL(queue),
                         PutBits(kOwnedByPf, TX_CONTROL_FUNCTION, _VekBrenqGetPfNumber(handle)));
    // Equal head and tail mean an empty ring. Both are set before the queue is enabled, so that
    // the controller does not fetch descriptors from an old position.
    brenq_write_register(hw, BRENQ_TX_TAIL(queue), 0);
    brenq_write_register(hw, TX_HEAD(queue), 0);

    const brenq_hmc_obj_txq context = TransmitContext(handle, *ring);
    const auto index = static_cast<uint16_t>(queue);
    const brenq_status cleared = brenq_clear_lan_tx_queue_context(hw, index);
    const brenq_status set = brenq_set_lan_tx_queue_context(hw, index, &context);
    // Both arguments are evaluated before the call, so enabling is tried even if the context
    // failed; the context failure is then the one reported.
    return VekFirstFailure(ContextStatus(cleared, set),
                           _VekBrenqEnableQueue(handle, queue, BRENQ_TRANSMIT));
}

VEK_STATUS _VekBrenqSetupReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    // Success, so that a start and a change of descriptor type can pass over queues that have no
    // memory yet.
    if (ring->ring == nullptr) return VEK_SUCCESS;
    brenq_hw* hw = _VekBrenqHw(handle);
    // Comes first because it fills the descriptors and computes the tail; the tail write below
    // hands them to the controller.
    ArmReceiveRing(ring);

    const brenq_hmc_obj_rxq context = ReceiveContext(*ring);
    const auto index = static_cast<uint16_t>(queue);
    const brenq_status cleared = brenq_clear_lan_rx_queue_context(hw, index);
    const brenq_status set = brenq_set_lan_rx_queue_context(hw, index, &context);
    // The tail goes to 0 and then to the last armed descriptor: 63 for a ring of 64 slots with
    // 16-byte descriptors.
    brenq_write_register(hw, BRENQ_RX_TAIL(queue), 0);
    brenq_write_register(hw, BRENQ_RX_TAIL(queue), ring->receive.tail);
    return VekFirstFailure(ContextStatus(cleared, set),
                           _VekBrenqEnableQueue(handle, queue, BRENQ_RECEIVE));
}

VEK_STATUS _VekBrenqSetupTransmitQueues(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t queue = 0; brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue); ++queue) {
        // Skipped here because _VekBrenqSetupTransmitQueue would answer VEK_RESOURCE_UNAVAILABLE,
        // and one unused queue would fail the whole start.
        if (ring->ring == nullptr) continue;
        status = VekFirstFailure(status, _VekBrenqSetupTransmitQueue(handle, ring, queue));
    }
    return status;
}

// Receive queues other than 0 are programmed when they are chosen or when their descriptor type
// changes.
VEK_STATUS _VekBrenqSetupDefaultReceiveQueue(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqSetupReceiveQueue(handle, 0);
}

VEK_STATUS _VekBrenqConfigureQueues(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = _VekBrenqSetupTransmitQueues(handle);
    // The receive queue is set up even if a transmit queue failed.
    return VekFirstFailure(status, _VekBrenqSetupDefaultReceiveQueue(handle));
}

// Queues may be chosen on a stopped adapter, where no context can be written: the start, or the
// next choice, makes up for it.
VEK_STATUS _VekBrenqSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    brenq_queue_ring* ring = _VekBrenqTxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    // Stored before anything that can fail, so the queue is the current one even when an error is
    // returned.
    VekStoreShared(_VekBrenqInterface(handle)->CurrentTxQueue, queue);
    // The ring is checked first: without one there is no need to ask the controller.
    if (ring->ring == nullptr || HasLostContext(handle, queue, brenq_get_lan_tx_queue_context)) {
        const VEK_STATUS status =
            _VekBrenqAllocateTransmitResourcesPerQueue(handle, BRENQ_DEFAULT_AMOUNT, 0, queue);
        if (status != VEK_SUCCESS) return status;
        (void)_VekBrenqSetupTransmitQueue(handle, ring, queue);
    }
    // The result is that of the enable; what the programming above returned is dropped.
    return EnableChosenQueue(handle, queue, BRENQ_TRANSMIT);
}

// Takes the same course as the transmit side. It matters more here, since a receive queue other
// than 0 that was chosen before a stop is off after the next start, until it is chosen again.
VEK_STATUS _VekBrenqSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue);
    if (ring == nullptr) return VEK_INVALID_PARAMETER;
    VekStoreShared(_VekBrenqInterface(handle)->CurrentRxQueue, queue);
    if (ring->ring == nullptr || HasLostContext(handle, queue, brenq_get_lan_rx_queue_context)) {
        const VEK_STATUS status =
            _VekBrenqAllocateReceiveResourcesPerQueue(handle, BRENQ_DEFAULT_AMOUNT, 0, queue);
        if (status != VEK_SUCCESS) return status;
        (void)_VekBrenqSetupReceiveQueue(handle, queue);
    }
    return EnableChosenQueue(handle, queue, BRENQ_RECEIVE);
}

uint32_t _VekBrenqGetCurrentTxQueue(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(_VekBrenqInterface(handle)->CurrentTxQueue);
}

uint32_t _VekBrenqGetCurrentRxQueue(VEK_ADAPTER_HANDLE handle) {
    return VekLoadShared(_VekBrenqInterface(handle)->CurrentRxQueue);
}

VEK_STATUS _VekBrenqGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    return CountSlots(_VekBrenqTxQueue(handle, _VekBrenqGetCurrentTxQueue(handle)), count);
}

VEK_STATUS _VekBrenqGetReceiveDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    return CountSlots(_VekBrenqRxQueue(handle, _VekBrenqGetCurrentRxQueue(handle)), count);
}

VEK_STATUS _VekBrenqCopyTransmitRingRecord(VEK_ADAPTER_HANDLE handle, void* record) {
    return CopyRecord(_VekBrenqTxQueue(handle, _VekBrenqGetCurrentTxQueue(handle)), record);
}

VEK_STATUS _VekBrenqCopyReceiveRingRecord(VEK_ADAPTER_HANDLE handle, void* record) {
    return CopyRecord(_VekBrenqRxQueue(handle, _VekBrenqGetCurrentRxQueue(handle)), record);
}

VEK_STATUS _VekBrenqCopyTransmitRingRecordByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                  void* record) {
    return CopyRecord(_VekBrenqTxQueue(handle, queue), record);
}

VEK_STATUS _VekBrenqCopyReceiveRingRecordByIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                 void* record) {
    return CopyRecord(_VekBrenqRxQueue(handle, queue), record);
}

VEK_STATUS _VekBrenqSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    // Queue 0 stands for them all: if it is missing, there are no receive queues to set.
    if (type > BRENQ_RX_DESCRIPTORS_32_BYTES || _VekBrenqRxQueue(handle, 0) == nullptr)
        return VEK_INVALID_PARAMETER;
    for (uint32_t queue = 0; brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue); ++queue) {
        // Skipping a queue that already has the type keeps the packets waiting in it.
        if (ring->receive.descriptor_type == type) continue;
        VekDebugPrint(VEK_TRACE_START, "Setting descriptor type %d in queue %d\n", type, queue);
        // Stored before programming, because both the descriptors and the context are laid out by
        // it. A queue without a ring merely keeps the type for later.
        ring->receive.descriptor_type = type;
        (void)_VekBrenqSetupReceiveQueue(handle, queue);
    }
    return VEK_SUCCESS;
}

uint32_t _VekBrenqGetRxDescriptorType(VEK_ADAPTER_HANDLE handle) {
    const uint32_t queue = _VekBrenqGetCurrentRxQueue(handle);
    const brenq_queue_ring* ring = _VekBrenqRxQueue(handle, queue);
    const uint32_t type =
        ring != nullptr ? ring->receive.descriptor_type : BRENQ_RX_DESCRIPTORS_16_BYTES;
    VekDebugPrint(VEK_TRACE_START, "Getting RX descriptor type %d for queue %d\n", type, queue);
    return type;
}

// Changes the setting only. Rings in use keep their method until EmptyTransmitRing reads the
// setting again.
VEK_STATUS _VekBrenqSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                                 uint8_t transmit) {
    const char* name = MethodName(method, transmit);
    if (name == nullptr) return VEK_INVALID_PARAMETER;
    VekDebugPrint(kTraceQueues, "Setting %s resource calculation method to %s\n",
                  transmit != 0 ? "transmit" : "receive", name);
    (transmit != 0 ? handle->TransmitResourceMethod : handle->ReceiveResourceMethod) = method;
    return VEK_SUCCESS;
}

uint32_t _VekBrenqGetSupportedResourceCalculationMethods(VEK_ADAPTER_HANDLE handle,
                                                         uint8_t transmit) {
    // A mask: 1 for receive, 1 + 4 = 5 for transmit. The default method is 0 and so cannot show in
    // it.
    return BRENQ_METHOD_DESCRIPTOR_WRITEBACK | (transmit != 0 ? BRENQ_METHOD_HEAD_WRITEBACK : 0);
}

// Only 1 turns it on; any other value, 2 included, turns it off. Bits outside the two fields are
// written back as read, and turning it off leaves the target as it was.
VEK_STATUS _VekBrenqSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    brenq_hw* hw = _VekBrenqHw(handle);
    uint32_t value = brenq_read_register(hw, BAD_PACKETS);
    if (enable == 1) value = PutBits(value, BAD_PACKETS_TARGET, 0);
    brenq_write_register(hw, BAD_PACKETS, PutBits(value, BAD_PACKETS_STORE, enable == 1));
    _VekBrenqInterface(handle)->StoresBadPackets = enable == 1;
    return VEK_SUCCESS;
}
