/*
 * Places transmit and receive rings in the controller's queue registers and turns queues and whole
 * units on and off. Selecting a queue makes it current, allocates a ring if it has none, programs
 * the ring unless the controller already holds it, and enables the queue. Programming starts a
 * ring over and loses the frames in it, which is why the paths that turn queues on first ask
 * whether it is needed. QueuesOn in the adapter's own area records which queues are meant to be
 * on, apart from the enable bits in the controller.
 */
#include "module3/traffic/lorvex_queues.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/traffic/lorvex_fifo_modes.h"
#include "module3/traffic/lorvex_receive.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "module3/traffic/lorvex_ring_resources.h"
#include "module3/virtual/lorvex_virtual_rings.h"
#include "registers/repeated_write.h"
#include "traffic/dma_copy.h"
#include "traffic/shared_word.h"
#include "traffic/transmit_slots.h"

namespace {

constexpr uint32_t MHADD = 0x4268;
constexpr BIT_FIELD MHADD_LARGEST_FRAME = Bits(31, 16);
constexpr uint32_t CRC_BYTES = 4;

constexpr uint32_t TX_ARBITER_OF_V128 = 0x7F40;
constexpr uint32_t TX_ARBITER = 0x4900;
constexpr uint32_t TX_ARBITER_MODE = 1u << 0;
constexpr uint32_t TX_BUFFER_ARBITER = 0xCD00;
constexpr uint32_t TX_BUFFER_ARBITER_MODE = 1u << 5;

constexpr uint32_t kFixedLinkEnableMs = 100;

void Put(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    (void)VekWriteMacRegister32(handle, offset, value);
}

void SetBits(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bits) {
    (void)_VekChangeMacRegister32(handle, offset, 0, bits);
}

// Leaves the register unwritten when the bit is already clear.
void ClearBitIfSet(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bit) {
    const uint32_t value = _VekReadMacRegister32Value(handle, offset);
    if (value & bit) Put(handle, offset, value & ~bit);
}

void OpenFilter(VEK_ADAPTER_HANDLE handle) {
    SetBits(handle, LORVEX_FILTER_CONTROL,
            LORVEX_FILTER_BROADCAST | LORVEX_FILTER_ALL_UNICAST | LORVEX_FILTER_ALL_MULTICAST |
                LORVEX_FILTER_STORE_BAD);
}

// The length register takes bytes, so the count is multiplied by the size of a descriptor.
void WriteRingPlace(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring, uint32_t count,
                    uint32_t registers) {
    Put(handle, registers + LORVEX_RING_BASE_LOW, _VekLorvexLow(ring.ring_physical));
    Put(handle, registers + LORVEX_RING_BASE_HIGH, _VekLorvexHigh(ring.ring_physical));
    Put(handle, registers + LORVEX_RING_LENGTH, count * sizeof(LORVEX_DESCRIPTOR));
}

void EnableReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    // An enabled queue fetches its descriptors from host memory, so bus mastering has to be
    // allowed before the enable bit is set.
    _VekLorvexAllowBusMastering(handle);
    SetBits(handle, LORVEX_RX_QUEUE(queue) + LORVEX_QUEUE_CONTROL, LORVEX_QUEUE_ENABLE);
    _VekLorvexInterface(handle)->QueuesOn.Rx[queue] = true;
}

lorvex_queue_ring* ProgramReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    // A ring without memory is returned as it is, with nothing programmed; a caller that gets a
    // record back still has to look at its `ring`.
    if (ring == nullptr || ring->ring == nullptr) return ring;
    const uint32_t registers = LORVEX_RX_QUEUE(queue);
    // Has to come first: it makes the descriptors ready for the controller and stores the head and
    // tail offsets, which are 0 before and which the last step writes through.
    _VekLorvexArmReceiveRing(handle, ring, registers);
    EnableReceiveQueue(handle, queue);
    (void)_VekLorvexSetupReceiveBufferSize(handle, queue);
    // Comes last, since its write of the tail hands the armed descriptors over to the controller.
    _VekLorvexWriteReceiveRingRegisters(handle, ring, registers);
    return ring;
}

void ProgramTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring, uint32_t queue) {
    if (handle->VirtualFunction.IsVirtual) {
        _VekLorvexVirtProgramTransmitRing(handle, ring, queue);
    } else {
        _VekLorvexSetupTransmitRing(handle, ring, queue);
    }
}

// A lost reading would have a ring programmed anew, and the frames in it lost.
uint32_t ReadConfirmed(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return lorvex_read_confirmed_reg(_VekLorvexHw(handle), offset);
}

// A ring with fewer descriptors than requested still works, so callers go on with it and pass the
// status up.
bool IsUsable(VEK_STATUS allocation) {
    return allocation == VEK_SUCCESS || allocation == VEK_ALLOCATED_LESS_THAN_REQUESTED;
}

VEK_STATUS EnableTransmitQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_STATUS status = _VekLorvexPrepareTransmitQueue(handle, queue);
    if (!IsUsable(status)) return status;
    // Recorded before the early return, so a queue that the controller already has enabled is
    // noted as well.
    _VekLorvexInterface(handle)->QueuesOn.Tx[queue] = true;
    // A queue that is already on needs neither the enable bit nor the wait that follows it on a
    // fixed link platform.
    if (VekIsQueueEnabled(handle, queue, 1)) return status;
    _VekLorvexAllowBusMastering(handle);
    SetBits(handle, LORVEX_TX_QUEUE(queue) + LORVEX_QUEUE_CONTROL, LORVEX_QUEUE_ENABLE);
    if (_VekLorvexHw(handle)->mac.fixed_link_platform) VekDelayMilliseconds(kFixedLinkEnableMs);
    return status;
}

VEK_STATUS SelectTransmitQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    // Has to be checked here, because the preparation reads the ring's record without a check of
    // its own.
    if (_VekLorvexTxRing(handle, queue) == nullptr) return VEK_INVALID_PARAMETER;
    // The queue becomes current before it is enabled, and stays so if that fails.
    VekStoreShared(_VekLorvexInterface(handle)->CurrentTxQueue, queue);
    return EnableTransmitQueue(handle, queue);
}

bool ControllerHasReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return _VekLorvexControllerHasRing(handle, _VekLorvexProgrammedRxRing(handle, queue),
                                       LORVEX_RX_QUEUE(queue));
}

// A stop disables the queues and leaves them their rings.
void EnsureReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    // Both are needed to skip the programming, which would arm all descriptors anew and put head
    // and tail back to the start.
    if (ControllerHasReceiveRing(handle, queue) && VekIsQueueEnabled(handle, queue, 0)) return;
    _VekLorvexSetupReceiveQueue(handle, queue);
}

VEK_STATUS ResetArbiters(VEK_ADAPTER_HANDLE handle, uint32_t arbiter) {
    ClearBitIfSet(handle, arbiter, TX_ARBITER_MODE);
    // The second arbiter is touched only when the transmit FIFO is divided into eight buffers.
    if (_VekLorvexInterface(handle)->TxFifoMode == LORVEX_FIFO_EIGHT_BUFFERS) {
        ClearBitIfSet(handle, TX_BUFFER_ARBITER, TX_BUFFER_ARBITER_MODE);
    }
    return VEK_SUCCESS;
}

// Null for one that the direction does not have.
const char* MethodName(uint32_t method, bool transmit) {
    if (method == LORVEX_METHOD_DEFAULT) return "default";
    if (method == LORVEX_METHOD_DESCRIPTOR_WRITEBACK) return "descriptor writeback";
    if (method == LORVEX_METHOD_HEAD_AND_TAIL) return "head/tail math";
    // Head writeback exists for transmitting alone, so asking for it on the receive side gives
    // null, as an unknown method does.
    return method == LORVEX_METHOD_HEAD_WRITEBACK && transmit ? "head writeback" : nullptr;
}

}  // namespace

// ---- Programming

VEK_STATUS _VekLorvexSetupRings(VEK_ADAPTER_HANDLE handle) {
    _VekLorvexSetupDefaultReceiveRing(handle);
    _VekLorvexProgramTransmitRings(handle);
    return VEK_SUCCESS;
}

VEK_STATUS VekLorvexSetupTxDefaults(VEK_ADAPTER_HANDLE handle) {
    SetBits(handle, LORVEX_FRAMING, LORVEX_FRAMING_PAD | LORVEX_FRAMING_JUMBO);
    // The largest frame is the buffer size plus the CRC, in the upper half of the register; the
    // lower half is kept. A buffer of 2048 bytes would give 2052, or 0x0804 in the upper half.
    const uint32_t value = PutBits(_VekReadMacRegister32Value(handle, MHADD), MHADD_LARGEST_FRAME,
                                   _VekLorvexBufferSize() + CRC_BYTES);
    Put(handle, MHADD, value);
    VekDebugPrint(VEK_TRACE_START, "Wrote 0x%08x to MHADD reg\n", value);
    return VEK_SUCCESS;
}

VEK_STATUS VekLorvexSetupRxDefaults(VEK_ADAPTER_HANDLE handle) {
    OpenFilter(handle);
    return _VekLorvexSetupReceiveBufferSize(handle, 0);
}

VEK_STATUS _VekLorvexSetupReceiveBufferSize(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    // A start for traffic has opened the filter, which is the caller's from then on.
    const bool for_traffic = (handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
    if (!for_traffic || _VekLorvexHw(handle)->adapter_stopped) OpenFilter(handle);

    const lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    // Three fields are replaced and the rest of the register is kept. The descriptor type comes
    // from the ring's record, so a changed type reaches the controller only through this step.
    uint32_t value = _VekReadMacRegister32Value(handle, LORVEX_SRRCTL(queue));
    value = PutBits(value, LORVEX_SRRCTL_BUFFER_KB, _VekLorvexBufferKb());
    value = PutBits(value, LORVEX_SRRCTL_HEADER_SIZE, 0);
    value = PutBits(value, LORVEX_SRRCTL_DESCRIPTOR_TYPE,
                    ring != nullptr ? ring->receive.descriptor_type : LORVEX_DESCRIPTORS_LEGACY);
    Put(handle, LORVEX_SRRCTL(queue), value);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS | VEK_TRACE_START, "Wrote 0x%08x to the SRRCTL%d\n", value,
                  queue);

    // The register below is written from the V129 on. Its defaults are added to the bits already
    // there.
    if (handle->MacType < VEK_MAC_V129) return VEK_SUCCESS;
    value = _VekReadMacRegister32Value(handle, LORVEX_VMOLR(queue)) | LORVEX_VMOLR_DEFAULTS;
    Put(handle, LORVEX_VMOLR(queue), value);
    VekDebugPrint(VEK_TRACE_START, "Wrote 0x%08x to the VMOLR\n", value);
    return VEK_SUCCESS;
}

lorvex_queue_ring* _VekLorvexSetupDefaultReceiveRing(VEK_ADAPTER_HANDLE handle) {
    return _VekLorvexSetupReceiveQueue(handle, 0);
}

lorvex_queue_ring* _VekLorvexSetupReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    // The form of the adapter's descriptors picks the path. The inverted one goes straight to the
    // common programming and never takes the branch for virtual functions.
    return _VekLorvexFormOf(handle) == LORVEX_FORM::INVERTED
               ? _VekLorvexV128Rev0SetupReceiveRing(handle, queue)
               : _VekLorvexSetupReceiveRing(handle, queue);
}

lorvex_queue_ring* _VekLorvexSetupReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return handle->VirtualFunction.IsVirtual ? _VekLorvexVirtProgramReceiveRing(handle, queue)
                                             : ProgramReceiveRing(handle, queue);
}

// The arming writes the descriptors in the adapter's form.
lorvex_queue_ring* _VekLorvexV128Rev0SetupReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return ProgramReceiveRing(handle, queue);
}

VEK_STATUS _VekLorvexResetTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                       uint32_t queue) {
    if (ring == nullptr || ring->ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    // Descriptors, indexes, slots and registers have to agree on an empty ring again, so they are
    // changed together as one piece of work. Programming comes last, when the controller can find
    // nothing but cleared descriptors.
    VekWithTransmitRings(handle, [&] {
        lorvex_transmit_state& state = ring->transmit;
        _VekClearDma(ring->ring, state.count * sizeof(LORVEX_DESCRIPTOR));
        state.next_to_use = 0;
        // An empty ring counts all its descriptors as free.
        state.free_count = state.count;
        _VekEmptyTransmitSlots(handle, queue);
        ProgramTransmitRing(handle, ring, queue);
    });
    return VEK_SUCCESS;
}

void _VekLorvexSetupTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                 uint32_t queue) {
    _VekLorvexWriteTransmitRingRegisters(handle, ring, LORVEX_TX_QUEUE(queue));
    // Has to follow the writing of the ring's registers, which clears the enable bit of the
    // writeback and decides whether this ring uses it.
    if (!_VekLorvexTurnOnHeadWriteback(handle, *ring, LORVEX_TX_QUEUE(queue))) return;
    const uint64_t address = ring->transmit.head_writeback_physical | LORVEX_TDWBAL_ENABLE;
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Wrote 0x%X'0x%X to TDWBAH'TDWBAL \n",
                  _VekLorvexHigh(address), _VekLorvexLow(address));
}

uint32_t _VekLorvexProgramTransmitRings(VEK_ADAPTER_HANDLE handle) {
    const uint32_t queues = VekGetTxQueueCount(handle);
    // Queues without a ring are passed over, their status being dropped. The result is the number
    // of queues, not of the rings programmed.
    for (uint32_t queue = 0; queue < queues; ++queue) {
        (void)_VekLorvexResetTransmitRing(handle, _VekLorvexTxRing(handle, queue), queue);
    }
    return queues;
}

// ---- Shared steps

void _VekLorvexArmReceiveRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                              uint32_t registers) {
    lorvex_receive_state& state = ring->receive;
    state.head_register = registers + LORVEX_RING_HEAD;
    state.tail_register = registers + LORVEX_RING_TAIL;
    // Nothing has been received into the ring yet, so the last count no longer holds.
    state.resource_count = 0;
    // The shadow is cleared along with each descriptor, so nothing of an earlier frame remains in
    // either copy.
    for (uint32_t i = 0; i < state.count; ++i) {
        _VekLorvexWriteSlot(*ring, i, _VekLorvexArmedDescriptor(*ring, i),
                            _VekLorvexFormOf(handle));
        static_cast<LORVEX_DESCRIPTOR*>(state.shadow_ring)[i] = {};
    }
}

void _VekLorvexWriteReceiveRingRegisters(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                         uint32_t registers) {
    lorvex_receive_state& state = ring->receive;
    WriteRingPlace(handle, *ring, state.count, registers);
    Put(handle, state.head_register, 0);
    // The tail stays one behind the head, as equal values mean an empty ring. With 256 descriptors
    // the tail is 255 and the controller may fill 255 of them. The count must not be 0, or the
    // subtraction would wrap.
    Put(handle, state.tail_register, state.count - 1);
    // Matches the head of 0 just written; the two have to start at the same descriptor.
    state.next_to_clean = 0;
}

void _VekLorvexWriteTransmitRingRegisters(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                          uint32_t registers) {
    lorvex_transmit_state& state = ring->transmit;
    // The ring before, perhaps that of a virtual function, may have had its head written back.
    ClearBitIfSet(handle, registers + LORVEX_TDWBAL, LORVEX_TDWBAL_ENABLE);
    // The place is written before head and tail, and both of those become 0, which leaves the
    // controller nothing to send until the tail moves.
    WriteRingPlace(handle, *ring, state.count, registers);
    state.head_register = registers + LORVEX_RING_HEAD;
    state.tail_register = registers + LORVEX_RING_TAIL;
    Put(handle, state.head_register, 0);
    Put(handle, state.tail_register, 0);
    // The method is read here, at programming time. Choosing another one later does not change a
    // ring that is already in the controller.
    state.writes_head = VekGetResourceCalculationMethod(handle, 1) == LORVEX_METHOD_HEAD_WRITEBACK;
    // The controller writes the head back only when it has moved.
    _VekClearDma(state.head_writeback, sizeof(uint32_t));
}

bool _VekLorvexTurnOnHeadWriteback(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring,
                                   uint32_t registers) {
    // Decided when the ring's registers were written; false tells the caller that nothing was
    // turned on.
    if (ring.transmit.writes_head == 0) return false;
    VekDebugPrint(VEK_TRACE_TRANSMIT, "Turning on head write-back feature.\n");
    // The enable flag goes into the low part of the address, so the area must be aligned such that
    // the flag's bit is free.
    const uint64_t address = ring.transmit.head_writeback_physical;
    Put(handle, registers + LORVEX_TDWBAL, _VekLorvexLow(address) | LORVEX_TDWBAL_ENABLE);
    Put(handle, registers + LORVEX_TDWBAH, _VekLorvexHigh(address));
    return true;
}

// A reset clears the base registers. They alone do not tell, though: a new ring may lie where the
// last one did.
bool _VekLorvexControllerHasRing(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring* programmed,
                                 uint32_t registers) {
    return programmed != nullptr &&
           ReadConfirmed(handle, registers + LORVEX_RING_BASE_LOW) ==
               _VekLorvexLow(programmed->ring_physical) &&
           ReadConfirmed(handle, registers + LORVEX_RING_BASE_HIGH) ==
               _VekLorvexHigh(programmed->ring_physical);
}

VEK_STATUS _VekLorvexPrepareTransmitQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
    VEK_STATUS status = VEK_SUCCESS;
    // The caller must have made sure that the queue has a record. Memory is allocated only when
    // there is none, so an existing ring keeps its count.
    if (ring->ring == nullptr) {
        status = _VekLorvexAllocateTransmitResources(handle, LORVEX_DEFAULT_COUNT, 0);
        if (!IsUsable(status)) return status;
    }
    const uint32_t registers = _VekLorvexTxQueueRegisters(handle, queue);
    // A ring that is still in place is left alone together with the frames waiting in it.
    if (_VekLorvexControllerHasRing(handle, _VekLorvexProgrammedTxRing(handle, queue), registers)) {
        return status;
    }
    if (handle->TransmitBuffers.BlastRecord != nullptr) {
        // Writes the registers but keeps the descriptors and slots, where a reset would wipe the
        // packets out.
        ProgramTransmitRing(handle, ring, queue);  // its packets are put in before it is selected
    } else {
        (void)_VekLorvexResetTransmitRing(handle, ring, queue);
    }
    return status;
}

void _VekLorvexDetachTransmitRing(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring) {
    // The queue's registers are worked out from the stored tail offset, so no queue number is
    // needed. The ring must have been programmed before: with an offset of 0 the subtraction would
    // wrap.
    const uint32_t registers = ring.transmit.tail_register - LORVEX_RING_TAIL;
    ClearBitIfSet(handle, registers + LORVEX_QUEUE_CONTROL, LORVEX_QUEUE_ENABLE);
    // The next ring of this queue may be programmed without an area of its own.
    ClearBitIfSet(handle, registers + LORVEX_TDWBAL, LORVEX_TDWBAL_ENABLE);
}

// ---- Queues and units

VEK_STATUS _VekLorvexSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_STATUS status = SelectTransmitQueue(handle, queue);
    // Compares the whole mask, so this happens when traffic classes are the one offload that is
    // on. The status returned remains that of the selection.
    if (handle->EnabledOffloads == VEK_CAPABILITY_TRAFFIC_CLASSES) (void)VekResetQueueState(handle);
    return status;
}

VEK_STATUS _VekLorvexSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    if (ring == nullptr) return VEK_INVALID_HANDLE;
    // The queue becomes current before it has a ring, and stays current if the allocation fails.
    VekStoreShared(_VekLorvexInterface(handle)->CurrentRxQueue, queue);
    if (ring->ring == nullptr) {
        const VEK_STATUS status =
            VekLorvexAllocateReceiveResources(handle, LORVEX_DEFAULT_COUNT, 0, queue);
        if (status != VEK_SUCCESS) return status;
    }
    // Selecting a queue again while it is on and has its ring changes nothing in the controller,
    // so waiting frames are kept.
    EnsureReceiveQueue(handle, queue);
    return VEK_SUCCESS;
}

void _VekLorvexAllowBusMastering(VEK_ADAPTER_HANDLE handle) {
    // In the usual case a single confirmed reading is enough and the control register is not
    // written.
    if ((ReadConfirmed(handle, LORVEX_CTRL) & LORVEX_CTRL_MASTER_DISABLE) == 0) return;
    (void)_VekChangeMacRegister32(handle, LORVEX_CTRL, LORVEX_CTRL_MASTER_DISABLE, 0);
}

VEK_STATUS _VekLorvexSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    // Turning the unit on brings back the current queue alone. Turning it off goes through all the
    // queues. Any value other than 1 counts as off.
    if (enable == 1) {
        (void)VekSetCurrentTxQueue(handle, _VekLorvexGetCurrentTxQueue(handle));
    } else {
        for (uint32_t queue = 0; queue < VekGetTxQueueCount(handle); ++queue) {
            // Cleared even for a queue that is already off in the controller, so that the record
            // and the enable bits agree afterwards.
            _VekLorvexInterface(handle)->QueuesOn.Tx[queue] = false;
            if (!VekIsQueueEnabled(handle, queue, 1)) continue;
            (void)_VekChangeMacRegister32(handle, LORVEX_TX_QUEUE(queue) + LORVEX_QUEUE_CONTROL,
                                          LORVEX_QUEUE_ENABLE, 0);
        }
    }
    if (handle->MacType >= VEK_MAC_V129) {
        (void)_VekChangeMacRegister32(handle, LORVEX_TX_DMA_CONTROL, LORVEX_TX_DMA_ENABLE,
                                      enable == 1 ? LORVEX_TX_DMA_ENABLE : 0);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    // Starts from the present value without the enable bit, so the other receive settings are kept
    // in both directions.
    uint32_t control =
        _VekReadMacRegister32Value(handle, LORVEX_RX_CONTROL) & ~LORVEX_RX_CONTROL_ENABLE;
    if (enable == 1) {
        control |= LORVEX_RX_CONTROL_ENABLE;
        // The registers of a queue without a ring may still name freed memory.
        const uint32_t queue = _VekLorvexGetCurrentRxQueue(handle);
        if (const lorvex_queue_ring* ring = _VekLorvexProgrammedRxRing(handle, queue)) {
            // Refers to the record instead of copying it: programming the ring below may put
            // next_to_clean back to 0, and the tail is worked out from the value after that. With
            // 256 descriptors, 0 gives 255 and 10 gives 9.
            const lorvex_receive_state& state = ring->receive;
            if (!ControllerHasReceiveRing(handle, queue))
                _VekLorvexSetupReceiveQueue(handle, queue);
            // Needed even when the ring was still in place, since a stop turns the queue off
            // without taking its ring away.
            EnableReceiveQueue(handle, queue);
            // The last descriptor of a new ring. In a used one that may be the head: an empty ring.
            Put(handle, state.tail_register,
                _VekLorvexPreviousIndex(state.next_to_clean, state.count));
        }
    }
    (void)lorvex_enable_rx_dma(_VekLorvexHw(handle), control);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    // Checked first because the number is used as an index into QueuesOn.
    if (queue >= _VekLorvexGetRxQueueCount(handle)) return VEK_INVALID_PARAMETER;
    _VekLorvexInterface(handle)->QueuesOn.Rx[queue] = false;
    (void)_VekChangeMacRegister32(handle, LORVEX_RX_QUEUE(queue) + LORVEX_QUEUE_CONTROL,
                                  LORVEX_QUEUE_ENABLE, 0);
    return VEK_SUCCESS;
}

void _VekLorvexEnableQueues(VEK_ADAPTER_HANDLE handle, const LORVEX_QUEUES& queues) {
    // Goes through the full size of the record instead of the present queue count. A transmit
    // queue marked here must have a ring record. The statuses are dropped, so a queue that fails
    // does not keep the later ones from being enabled.
    for (uint32_t queue = 0; queue < LORVEX_MOST_QUEUES; ++queue) {
        if (queues.Tx[queue]) (void)EnableTransmitQueue(handle, queue);
        if (queues.Rx[queue]) EnsureReceiveQueue(handle, queue);
    }
}

uint8_t _VekLorvexIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit) {
    const uint32_t registers = transmit == 1 ? LORVEX_TX_QUEUE(queue) : LORVEX_RX_QUEUE(queue);
    // The reading is confirmed because callers skip or repeat the programming of a ring on the
    // strength of it.
    return (ReadConfirmed(handle, registers + LORVEX_QUEUE_CONTROL) & LORVEX_QUEUE_ENABLE) != 0;
}

VEK_STATUS _VekV128ResetQueueState(VEK_ADAPTER_HANDLE handle) {
    // The two variants differ only in where the first arbiter's register lies.
    return ResetArbiters(handle, TX_ARBITER_OF_V128);
}

VEK_STATUS _VekLorvexResetQueueState(VEK_ADAPTER_HANDLE handle) {
    return ResetArbiters(handle, TX_ARBITER);
}

// ---- Descriptor types and methods

VEK_STATUS _VekLorvexSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    // Without a record for queue 0 there is nothing to set the type in, and the loop below would
    // end at once with success.
    if (type > LORVEX_DESCRIPTORS_ADVANCED || _VekLorvexRxRing(handle, 0) == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    // The records are taken in order until the first queue that has none.
    for (uint32_t queue = 0; lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue); ++queue) {
        if (ring->receive.descriptor_type == type) continue;
        VekDebugPrint(VEK_TRACE_START, "Setting descriptor type %d in queue %d\n", type, queue);
        // Stored even when the queue has no memory yet; the type is then used once its ring is
        // programmed.
        ring->receive.descriptor_type = type;
        if (ring->ring == nullptr) continue;
        // Programming turns the queue on as well, so its state is noted first and a queue that was
        // off is turned off again. Frames waiting in a ring whose type changes are lost with the
        // new arming.
        const bool was_on = _VekLorvexInterface(handle)->QueuesOn.Rx[queue];
        _VekLorvexSetupReceiveQueue(handle, queue);
        if (!was_on) (void)_VekLorvexDisableRxQueue(handle, queue);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    if (type > LORVEX_DESCRIPTORS_ADVANCED) return VEK_INVALID_PARAMETER;
    for (uint32_t queue = 0; lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue); ++queue) {
        if (ring->transmit.descriptor_type == type) continue;
        // Unlike on the receive side, no register is written and no ring is programmed anew: the
        // type is kept in the record alone.
        ring->transmit.descriptor_type = type;
        VekDebugPrint(VEK_TRACE_START, "Setting TX descriptor type %d for queue %d\n", type, queue);
    }
    return VEK_SUCCESS;
}

uint32_t _VekLorvexGetRxDescriptorType(VEK_ADAPTER_HANDLE handle) {
    // Answers for the current queue. One without a record is reported as using legacy descriptors.
    const uint32_t queue = _VekLorvexGetCurrentRxQueue(handle);
    const lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    const uint32_t type =
        ring != nullptr ? ring->receive.descriptor_type : LORVEX_DESCRIPTORS_LEGACY;
    VekDebugPrint(VEK_TRACE_START, "Getting RX descriptor type %d for queue %d\n", type, queue);
    return type;
}

uint32_t _VekLorvexGetTxDescriptorType(VEK_ADAPTER_HANDLE handle) {
    const uint32_t queue = _VekLorvexGetCurrentTxQueue(handle);
    const lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
    const uint32_t type =
        ring != nullptr ? ring->transmit.descriptor_type : LORVEX_DESCRIPTORS_LEGACY;
    VekDebugPrint(VEK_TRACE_START, "Getting TX descriptor type %d for queue %d\n", type, queue);
    return type;
}

VEK_STATUS _VekLorvexSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                                  uint8_t transmit) {
    const char* name = MethodName(method, transmit == 1);
    // The name doubles as the check: a method without one in this direction is refused before
    // anything is stored.
    if (name == nullptr) return VEK_INVALID_PARAMETER;
    (transmit == 1 ? handle->TransmitResourceMethod : handle->ReceiveResourceMethod) = method;
    VekDebugPrint(VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE,
                  "Setting %s resource calculation method to %s\n",
                  transmit == 1 ? "transmit" : "receive", name);
    return VEK_SUCCESS;
}

uint32_t _VekLorvexGetSupportedResourceCalculationMethods(VEK_ADAPTER_HANDLE handle,
                                                          uint8_t transmit) {
    // A mask of the methods. The default is not listed, although setting it is accepted in both
    // directions.
    return LORVEX_METHOD_DESCRIPTOR_WRITEBACK | LORVEX_METHOD_HEAD_AND_TAIL |
           (transmit == 1 ? LORVEX_METHOD_HEAD_WRITEBACK : 0);
}
