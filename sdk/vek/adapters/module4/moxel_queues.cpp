/*
 * Sets up and takes down the queues through which the controller gets commands and packets, and
 * collects what it reports back. Creation runs from the control QP through the control CQ and the
 * event queue to the NIC CQ and the NIC QP, because later steps post or confirm their commands by
 * means of the earlier objects. The controller fills rings in DMA memory, and CollectNicCqes turns
 * the NIC entries into counters and lengths in the queue record. Sending and receiving threads
 * share that record under CompletionLock, so a wait looks at the record rather than for an entry
 * of its own.
 */
#include "module4/moxel_queues.h"

#include "module4/moxel_adapter.h"
#include "module4/moxel_registers.h"
#include "module4/moxel_traffic.h"
#include "registers/repeated_write.h"
#include "traffic/dma_copy.h"
#include "traffic/transmit_slots.h"

namespace {

// ---- Registers

constexpr uint32_t WQE_DOORBELL = 0x40;
// Eight bits, so one write can announce at most 255 entries.
constexpr BIT_FIELD WQE_DOORBELL_COUNT = Bits(31, 24);
constexpr BIT_FIELD WQE_DOORBELL_SEND = Bits(23, 23);
constexpr BIT_FIELD WQE_DOORBELL_QP = Bits(17, 0);

constexpr uint32_t CQ_DOORBELL = 0x44;
constexpr uint32_t CQ_DOORBELL_NOTIFY = 0x2000'0000;
constexpr BIT_FIELD CQ_DOORBELL_COUNT = Bits(28, 16);
constexpr BIT_FIELD CQ_DOORBELL_CQ = Bits(14, 0);

// Indirect, as port 0 has them.
constexpr uint32_t CONTROL_CONTEXT_LOW = 0x00;  // writing it sets the control QP going
constexpr uint32_t CONTROL_CONTEXT_HIGH = 0x04;
constexpr uint32_t READY = 0x40;
constexpr BIT_FIELD READY_EVENT_QUEUE = Bits(11, 11);
constexpr BIT_FIELD READY_CONTROL_CQ = Bits(9, 9);
constexpr BIT_FIELD READY_CONTROL_QP = Bits(8, 8);
// Ports are eight bytes apart: READY of port 1 is at 0x40 + 8 = 0x48.
constexpr uint32_t CONTROL_STRIDE = 8;

constexpr uint32_t NIC_ID_OF_PORT_0 = 16;
constexpr uint32_t NIC_ID_OF_OTHER_PORTS = 18;

// ---- What lies in DMA memory

constexpr uint32_t DMA_ALIGNMENT = 4096;
constexpr uint32_t WQE_RING_BYTES = MOXEL_RING_ENTRIES * MOXEL_WQE_BYTES;

// Of the control QP and of the event queue.
struct RING_CONTEXT {
    uint32_t Setup;
    uint32_t Reserved = 0;
    uint64_t Ring;
};
constexpr uint32_t CONTROL_QP_SETUP = 0x400;
constexpr uint32_t EVENT_QUEUE_SETUP = 0x8000'0000;  // and the number of entries

// Allocated without asking for its physical address. The command carries the address of the ring,
// while the address of this block serves as completion context and, halved, as event tag.
struct CQ_CONTEXT {
    uint32_t Reserved1 = 0;
    uint16_t Identity;  // id << 8 | 1
    uint16_t Reserved2 = 0;
    uint16_t Count;
    uint16_t Reserved3[3] = {};
    uint64_t Ring;
    uint64_t EventTag;
};

struct NIC_QP_CONTEXT {
    uint32_t Setup;
    uint32_t Reserved = 0;
    uint64_t SendRing;
    uint64_t ReceiveRing;
};
constexpr uint32_t NIC_QP_SETUP = 0x500;
constexpr BIT_FIELD NIC_QP_SETUP_PORT = Bits(14, 12);

struct CONTROL_WQE {
    uint32_t Command;
    uint32_t Object;
    uint64_t CompletionContext;
    uint64_t Reserved1 = 0;
    uint64_t Address;
    uint64_t EventTag = 0;
    uint64_t Reserved2[3] = {};
};
constexpr BIT_FIELD COMMAND_CQ_ENTRIES = Bits(31, 16);
// Lies between the opcode and CREATE_CEQ_FLAGS, so the three combine without overlap: creating
// event queue 1 gives 0x4016 | 0x100 = 0x4116.
constexpr BIT_FIELD COMMAND_EVENT_QUEUE = Bits(13, 8);
constexpr BIT_FIELD OBJECT_EVENT_QUEUE = Bits(31, 16);

constexpr uint32_t CREATE_QP = 0;
constexpr uint32_t CREATE_QP_FLAGS = 0x25'8000;
constexpr uint32_t DESTROY_QP = 2;
constexpr uint32_t DESTROY_QP_FLAGS = 0x5'0000;
constexpr uint32_t CREATE_CQ = 3;
constexpr uint32_t CREATE_CQ_FLAGS = 0x400;
constexpr uint32_t DESTROY_CQ = 5;
constexpr uint32_t DESTROY_CQ_FLAGS = 0x20'0400;
constexpr uint32_t CREATE_CEQ = 22;
constexpr uint32_t CREATE_CEQ_FLAGS = 0x4000;
constexpr uint32_t DESTROY_CEQ = 24;

struct CONTROL_CQE {
    uint64_t Reserved1;
    uint64_t CompletionContext;
    uint32_t Reserved2;
    uint32_t QpId;
    uint32_t Error;
    uint32_t State;
};
constexpr BIT_FIELD CQE_VALID = Bits(31, 31);  // in both kinds
constexpr BIT_FIELD CONTROL_CQE_SEND_SIDE = Bits(8, 8);
constexpr BIT_FIELD CONTROL_CQE_OPCODE = Bits(5, 0);

constexpr uint32_t NIC_CQE_BYTES = 16;
// Where the last four bytes of an entry begin, the only ones that StateOfNicCqe reads.
constexpr uint32_t NIC_CQE_STATE = 12;
constexpr BIT_FIELD NIC_CQE_TRANSMIT = Bits(24, 24);
constexpr BIT_FIELD NIC_CQE_ERROR = Bits(23, 16);
constexpr BIT_FIELD NIC_CQE_LENGTH = Bits(15, 0);

constexpr uint32_t EVENT_ENTRIES = 32;
constexpr uint32_t EVENT_RING_BYTES = EVENT_ENTRIES * sizeof(uint64_t);
constexpr BIT_FIELD EVENT_VALID = Bits(63, 63);
constexpr BIT_FIELD EVENT_TAG = Bits(62, 0);

// The controller shares these layouts through DMA memory, so a changed member must not shift the
// others.
static_assert(sizeof(RING_CONTEXT) == 16 && sizeof(CQ_CONTEXT) == 32);
static_assert(sizeof(NIC_QP_CONTEXT) == 24 && sizeof(CONTROL_CQE) == 32);
static_assert(sizeof(CONTROL_WQE) == MOXEL_WQE_BYTES);

constexpr uint32_t kCqRecords = 2;  // the control CQ, then the NIC CQ
// Ten reads with 10 ms after each bound the wait at about 100 ms.
constexpr uint32_t kReadyReads = 10;
constexpr uint32_t kReadyPauseMs = 10;
constexpr uint32_t kControlCompletionMs = 1;
constexpr uint32_t kDestroyEventQueueMs = 10;
constexpr uint32_t kDrainPauseMs = 1;
// At 10 microseconds a pass this comes to at least 100 ms, against some 5 ms for kReceivePasses.
constexpr uint32_t kTransmitPasses = 10'000;
constexpr uint32_t kReceivePasses = 500;
constexpr uint32_t kPassPauseUs = 10;

// The caller gets a copy, so the controller cannot change the value between two tests made on it.
// The offset is in bytes.
template <typename T>
T LoadDma(const void* block, size_t offset) {
    T value = {};
    VekKernelToUserMemcpy(&value, static_cast<const uint8_t*>(block) + offset, sizeof value);
    return value;
}

template <typename T>
void StoreDma(void* block, size_t offset, const T& value) {
    VekUserToKernelMemcpy(static_cast<uint8_t*>(block) + offset, &value, sizeof value);
}

// Clears the caller's pointer as well, since ExistingCq and ProvideDma judge by such pointers
// whether an object or a block is there. FreeRecords also passes pointers that are still null.
void FreeDma(VEK_ADAPTER_HANDLE handle, void** block) {
    VekFreeDeviceDmaMemory(handle, *block);
    *block = nullptr;
}

// A zeroed block whose address the controller gets. The record keeps it for the next object: the
// controller may go on writing to one whose end it has not confirmed.
bool ProvideDma(VEK_ADAPTER_HANDLE handle, uint32_t size, void** block,
                uint64_t* physical_address) {
    // The physical address is written only for a new block. On reuse the caller's field must still
    // hold the one from the first time, and size must not be larger than it was then.
    if (*block != nullptr) {
        VekKernelMemset(*block, 0, size);
    } else {
        *block = _VekMoxelAllocateDma(handle, size, physical_address);
    }
    return *block != nullptr;
}

uint64_t AsNumber(const void* address) { return reinterpret_cast<uintptr_t>(address); }

// Halving the address leaves bit 63 free for EVENT_VALID. Contexts are aligned to 4096 bytes, so
// the shift loses nothing: 0x5000 becomes 0x2800. The Context must exist before the tag is asked
// for.
uint64_t EventTagOf(const VEK_MOXEL_CQ& cq) { return AsNumber(cq.Context) >> 1; }

// Null: the id has no record.
VEK_MOXEL_CQ* RecordOfCq(VEK_ADAPTER_HANDLE handle, uint32_t cq_id) {
    VEK_MOXEL_CQ* cqs = _VekMoxelInterface(handle)->Cqs;
    // An id too high for the two records gives an index of 2 or more. Cqs itself is null before
    // AllocateRecords and again after FreeRecords.
    const uint32_t index = _VekMoxelGetCqIndex(handle, cq_id);
    return cqs != nullptr && index < kCqRecords ? &cqs[index] : nullptr;
}

// Context marks a CQ as alive. _VekMoxelDestroyCq frees it, while the record and its ring stay.
VEK_MOXEL_CQ* ExistingCq(VEK_ADAPTER_HANDLE handle, uint32_t cq_id) {
    VEK_MOXEL_CQ* cq = RecordOfCq(handle, cq_id);
    return cq != nullptr && cq->Context != nullptr ? cq : nullptr;
}

// ---- Events and NIC completions

uint64_t PeekEvent(const VEK_MOXEL_CEQ& events) {
    return LoadDma<uint64_t>(events.Ring, events.Index * sizeof(uint64_t));
}

bool IsValid(uint64_t event) { return GetBits(event, EVENT_VALID) != 0; }

// Clearing the valid bit keeps the event from being taken again when Index comes round: after 31
// follows 0. The tag stays in the ring.
void ConsumeEvent(VEK_MOXEL_CEQ* events, uint64_t event) {
    StoreDma(events->Ring, events->Index * sizeof event, PutBits(event, EVENT_VALID, 0));
    events->Index = (events->Index + 1) % EVENT_ENTRIES;
}

// A FOREIGN event holds up those behind it until somebody takes it, whereas after NONE the awaited
// one may still come.
enum class EVENT { NONE, FOREIGN, TAKEN };

// An event of another CQ stays where it is.
EVENT TakeEventOf(const VEK_MOXEL_CQ& cq) {
    const uint64_t event = PeekEvent(*cq.EventQueue);
    if (!IsValid(event)) return EVENT::NONE;
    if (GetBits(event, EVENT_TAG) != EventTagOf(cq)) return EVENT::FOREIGN;
    ConsumeEvent(cq.EventQueue, event);
    return EVENT::TAKEN;
}

// For entry 3 this reads the bytes from 3 * 16 + 12 = 60 on. The 0 that state starts with counts
// as an empty entry.
uint32_t StateOfNicCqe(const VEK_MOXEL_CQ& cq, uint32_t index) {
    uint32_t state = 0;
    (void)_VekCopyFromDma(&state,
                          static_cast<uint8_t*>(cq.Ring) + index * NIC_CQE_BYTES + NIC_CQE_STATE,
                          sizeof state);
    return state;
}

bool IsFilled(const VEK_MOXEL_CQ& cq, uint32_t index) {
    return GetBits(StateOfNicCqe(cq, index), CQE_VALID) != 0;
}

// Whether there is an entry at Index. After an overrun Index first moves to the oldest one, which
// has an empty one before it.
bool FindNicCqe(VEK_MOXEL_CQ* cq) {
    // Looks for the step from an empty entry to a filled one. With four entries, Index 0 and only
    // 2 and 3 filled, the first pass moves to 1; the second finds 1 empty and 2 filled, moves to 2
    // and ends the overrun. If there is no such step, Count passes bring Index back to where it
    // began and Overrun stays set.
    for (uint32_t i = 0; cq->Overrun && i < cq->Count; ++i) {
        // Were the current entry read first, the controller could fill both right after that, and
        // the step would skip a filled one.
        const uint32_t next = (cq->Index + 1) % cq->Count;
        // In this order, for the controller may be filling them.
        cq->Overrun = !IsFilled(*cq, next) || IsFilled(*cq, cq->Index);
        cq->Index = next;
    }
    return IsFilled(*cq, cq->Index);
}

// An overrun sets the count to 0 while completions may still come. Without the test the unsigned
// count would then wrap round to its largest value.
void RetireTransmit(VEK_MOXEL_QUEUE* queue) {
    if (queue->InFlight != 0) --queue->InFlight;
}

// The controller fills the entries in turn and does not wait until somebody has taken them. A
// packet's entry does not name its buffer either: only the order of the two rings pairs them. So
// all entries are taken as they come, and what they say is kept with the queue. Under the lock.
void CollectNicCqes(VEK_ADAPTER_HANDLE handle, VEK_MOXEL_CQ* cq) {
    VEK_MOXEL_QUEUE* queue = _VekMoxelInterface(handle)->Queues;
    uint32_t taken = 0;
    for (; FindNicCqe(cq); ++taken) {
        const uint32_t state = StateOfNicCqe(*cq, cq->Index);
        // The entry is emptied after its state was read and before Index moves on. When Index
        // comes round again, a filled entry is therefore one that the controller has written
        // since.
        constexpr uint8_t kNone[NIC_CQE_BYTES] = {};
        (void)_VekCopyToDma(static_cast<uint8_t*>(cq->Ring) + cq->Index * sizeof kNone, kNone,
                            sizeof kNone);
        cq->Index = (cq->Index + 1) % cq->Count;
        const bool failed = GetBits(state, NIC_CQE_ERROR) != 0;
        if (GetBits(state, NIC_CQE_TRANSMIT) != 0) {
            RetireTransmit(queue);
            // A failed transmit is no longer in flight but adds nothing to Transmitted, so no
            // waiter takes it for a success. It still passes ++taken and is acknowledged with the
            // rest.
            if (failed) continue;
            VekDebugPrint(VEK_TRACE_TRANSMIT | VEK_TRACE_DIAGNOSTICS, "Transmit CQE found\n");
            ++queue->Transmitted;
        } else {
            // A length of 0 stands for a failed packet. It needs its place all the same, because
            // the places must keep step with the receive buffers.
            queue->ReceivedLengths[queue->ReceiveProducer] =
                failed ? 0 : GetBits(state, NIC_CQE_LENGTH);
            queue->ReceiveProducer = (queue->ReceiveProducer + 1) % MOXEL_RING_ENTRIES;
        }
    }
    if (taken == 0) return;
    // If one call takes as many entries as the ring holds, the controller may have gone past
    // Index. The next FindNicCqe then searches for the oldest entry instead of relying on Index.
    cq->Overrun = taken >= cq->Count;
    if (cq->Overrun) queue->InFlight = 0;  // some of their entries were overwritten
    _VekMoxelAcknowledgeCompletions(handle, cq->Id, taken);
}

// A packet that came with an error has used up its slot too, which goes back when its turn comes.
uint32_t CountWaitingPackets(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_QUEUE& queue = *_VekMoxelInterface(handle)->Queues;
    CollectNicCqes(handle, queue.ReceiveCq);
    uint32_t count = 0;
    // With lengths 0, 60, 0 from the consumer on, the first slot goes back to the controller and
    // ReceiveConsumer moves to the second. The third waits behind the good packet, and the count
    // is 1. So whenever the count is not 0, ReceiveConsumer stands at a good packet.
    for (uint32_t slot = queue.ReceiveConsumer; slot != queue.ReceiveProducer;) {
        if (queue.ReceivedLengths[slot] != 0) ++count;
        slot = (slot + 1) % MOXEL_RING_ENTRIES;
        if (count != 0) continue;
        queue.ReceiveConsumer = slot;
        _VekMoxelAnnounceReceives(handle, queue.QpId, 1);
    }
    return count;
}

// ---- The control QP

// It comes before the control CQ and goes after it.
bool TakesCommands(VEK_ADAPTER_HANDLE handle) {
    // The control CQ has the port number as its id. Once its Context is gone, _VekMoxelDestroyCq
    // and _VekMoxelDestroyNicQp post nothing and report success.
    return ExistingCq(handle, _VekMoxelPort(handle)) != nullptr;
}

// What is not announced waits for good.
VEK_STATUS RingDoorbell(VEK_ADAPTER_HANDLE handle, uint32_t qp_id, bool send, uint32_t count) {
    // For QP 16, one send gives 0x0180'0010 and one receive 0x0100'0010.
    uint32_t value = PutBits(0u, WQE_DOORBELL_QP, qp_id);
    value = PutBits(value, WQE_DOORBELL_SEND, send);
    value = PutBits(value, WQE_DOORBELL_COUNT, count);
    return _VekWriteRepeatedMacRegister32(handle, WQE_DOORBELL, value);
}

// Tells its caller nothing: a command that was not copied or not announced shows up when the wait
// for its completion fails. It writes to the control ring, so _VekMoxelCreateCqp must have
// succeeded before.
void PostControlWqe(VEK_ADAPTER_HANDLE handle, const CONTROL_WQE& wqe) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    auto* ring = static_cast<CONTROL_WQE*>(moxel->ControlRing);
    if (!_VekCopyToDma(&ring[moxel->ControlProducer], &wqe, sizeof wqe)) return;
    // A command that was not announced leaves its place to the next, which would run it instead.
    if (RingDoorbell(handle, moxel->Port, true, 1) != VEK_SUCCESS) return;
    moxel->ControlProducer = (moxel->ControlProducer + 1) % MOXEL_RING_ENTRIES;
}

// The id must have a record, which both callers check first. The event queue goes into the upper
// half of Object: CQ 18 with event queue 1 gives 0x0001'0012.
void PostCqCommand(VEK_ADAPTER_HANDLE handle, uint32_t command, uint32_t cq_id, uint32_t ceq_id) {
    const VEK_MOXEL_CQ& cq = *RecordOfCq(handle, cq_id);
    PostControlWqe(handle, {.Command = command,
                            .Object = PutBits(cq_id, OBJECT_EVENT_QUEUE, ceq_id),
                            .CompletionContext = AsNumber(cq.Context),
                            .Address = cq.RingPhysical,
                            .EventTag = EventTagOf(cq)});
}

// Names the control CQ's Context for the completion. It is null when _VekMoxelDestroyQueues gets
// here, as that CQ has been destroyed by then.
void PostCeqCommand(VEK_ADAPTER_HANDLE handle, uint32_t command, uint32_t ceq_id) {
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    PostControlWqe(handle, {.Command = PutBits(command, COMMAND_EVENT_QUEUE, ceq_id),
                            .Object = EVENT_ENTRIES,
                            .CompletionContext = AsNumber(moxel->Cqs[0].Context),
                            .Address = moxel->EventQueue->RingPhysical});
}

// Looks only at the next entry of the control CQ, so a command has to be awaited before another
// one is posted.
VEK_STATUS WaitForCommand(VEK_ADAPTER_HANDLE handle, uint32_t opcode) {
    return _VekMoxelWaitForControlCompletion(handle, _VekMoxelPort(handle), opcode, 0, nullptr);
}

// The pause also follows the read that finds the bit.
VEK_STATUS WaitUntilReady(VEK_ADAPTER_HANDLE handle, BIT_FIELD object) {
    const uint32_t reg = READY + CONTROL_STRIDE * _VekMoxelPort(handle);
    for (uint32_t reads = 0; reads < kReadyReads; ++reads) {
        const uint32_t ready = _VekMoxelReadIndirect(handle, reg);
        VekDelayMilliseconds(kReadyPauseMs);
        if (GetBits(ready, object) != 0) return VEK_SUCCESS;
    }
    return VEK_TIMEOUT;
}

// ---- Objects and records

VEK_STATUS SetUpControlQp(VEK_ADAPTER_HANDLE handle, uint32_t port) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    uint64_t context = 0;
    uint64_t ring = 0;
    moxel->ControlQpContext = _VekMoxelAllocateDma(handle, sizeof(RING_CONTEXT), &context);
    moxel->ControlRing = _VekMoxelAllocateDma(handle, WQE_RING_BYTES, &ring);
    // One of the two may exist at this point; _VekMoxelCreateCqp frees it through FreeControlQp.
    if (!moxel->ControlQpContext || !moxel->ControlRing) return VEK_ALLOCATION_FAILED;

    // The context has to be complete before its address goes out, and the high half goes before
    // the low one, whose write starts the controller on it.
    StoreDma(moxel->ControlQpContext, 0, RING_CONTEXT{.Setup = CONTROL_QP_SETUP, .Ring = ring});
    _VekMoxelWriteIndirect(handle, CONTROL_CONTEXT_HIGH + CONTROL_STRIDE * port,
                           static_cast<uint32_t>(context >> 32));
    _VekMoxelWriteIndirect(handle, CONTROL_CONTEXT_LOW + CONTROL_STRIDE * port,
                           static_cast<uint32_t>(context));
    return WaitUntilReady(handle, READY_CONTROL_QP);
}

// A new ring is filled from its first entry, so the producer returns to 0 together with the old
// ring.
void FreeControlQp(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    FreeDma(handle, &moxel->ControlRing);
    moxel->ControlProducer = 0;
    FreeDma(handle, &moxel->ControlQpContext);
}

// A port has a single NIC QP here, and its id equals that of its NIC CQ.
bool IsOwnNicQp(VEK_ADAPTER_HANDLE handle, uint32_t qp_id) {
    if (qp_id == _VekMoxelNicBaseId(handle)) return true;
    VekDebugPrint(VEK_TRACE_ERROR | VEK_TRACE_DIAGNOSTICS, "Bad QP id %d\n", qp_id);
    return false;
}

// On failure the parts already allocated stay, and _VekMoxelAllocateQueueRecords has FreeRecords
// remove them. The event ring is made here, while the rings of the CQs and of the NIC QP come from
// ProvideDma at their first creation.
bool AllocateRecords(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    VEK_MOXEL_CEQ* events = moxel->EventQueue = VekAllocate<VEK_MOXEL_CEQ>();
    if (events == nullptr) return false;
    events->Ring = _VekMoxelAllocateDma(handle, EVENT_RING_BYTES, &events->RingPhysical);
    events->Count = EVENT_ENTRIES;
    moxel->Cqs = VekAllocate<VEK_MOXEL_CQ>(kCqRecords);
    moxel->Queues = VekAllocate<VEK_MOXEL_QUEUE>();
    return events->Ring != nullptr && moxel->Cqs != nullptr && moxel->Queues != nullptr;
}

// Copes with a half-made set. The DMA blocks go first because their pointers lie in the records.
// The contexts of the CQs and of the event queue are not freed here, so _VekMoxelDestroyCq and
// _VekMoxelDestroyCeq have to run before.
void FreeRecords(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    if (moxel->EventQueue != nullptr) FreeDma(handle, &moxel->EventQueue->Ring);
    for (uint32_t i = 0; moxel->Cqs != nullptr && i < kCqRecords; ++i) {
        FreeDma(handle, &moxel->Cqs[i].Ring);
    }
    if (VEK_MOXEL_QUEUE* queue = moxel->Queues; queue != nullptr) {
        FreeDma(handle, &queue->SendRing);
        FreeDma(handle, &queue->ReceiveRing);
        FreeDma(handle, &queue->Context);
    }
    VekFreeMemory(moxel->EventQueue);
    VekFreeMemory(moxel->Cqs);
    VekFreeMemory(moxel->Queues);
    moxel->EventQueue = nullptr;
    moxel->Cqs = nullptr;
    moxel->Queues = nullptr;
}

}  // namespace

uint32_t _VekMoxelNicBaseId(VEK_ADAPTER_HANDLE handle) {
    return _VekMoxelPort(handle) == 0 ? NIC_ID_OF_PORT_0 : NIC_ID_OF_OTHER_PORTS;
}

// Ids below the NIC base give 0, the control CQ. On port 1 the id 18 gives 1, and 19 gives 2, for
// which RecordOfCq has no record.
uint32_t _VekMoxelGetCqIndex(VEK_ADAPTER_HANDLE handle, uint32_t cq_id) {
    const uint32_t base = _VekMoxelNicBaseId(handle);
    return cq_id >= base ? cq_id - base + 1 : 0;
}

// Zeroing makes the entries of a new ring read as not valid. The result is null if the allocation
// fails, and callers that need no physical address pass null for it.
void* _VekMoxelAllocateDma(VEK_ADAPTER_HANDLE handle, uint32_t size, uint64_t* physical_address) {
    void* block = VekAllocateDeviceDmaMemory(handle, size, DMA_ALIGNMENT, physical_address);
    if (block != nullptr) VekKernelMemset(block, 0, size);
    return block;
}

VEK_STATUS _VekMoxelAnnounceSend(VEK_ADAPTER_HANDLE handle, uint32_t qp_id) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    // A thread that receives may otherwise take the completion before the transmit is counted.
    const SPIN_LOCK_HELD held(&moxel->CompletionLock);
    const VEK_STATUS status = RingDoorbell(handle, qp_id, true, 1);
    // Without a written doorbell no completion will come, and a packet counted here would stay in
    // InFlight.
    if (status == VEK_SUCCESS) ++moxel->Queues->InFlight;
    return status;
}

// Takes no lock, unlike _VekMoxelAnnounceSend, so CountWaitingPackets can call it with
// CompletionLock held.
void _VekMoxelAnnounceReceives(VEK_ADAPTER_HANDLE handle, uint32_t qp_id, uint32_t count) {
    (void)RingDoorbell(handle, qp_id, false, count);
}

void _VekMoxelAcknowledgeCompletions(VEK_ADAPTER_HANDLE handle, uint32_t cq_id, uint32_t count) {
    // Three entries of CQ 16 give 0x2003'0010.
    const uint32_t value = PutBits(CQ_DOORBELL_NOTIFY, CQ_DOORBELL_CQ, cq_id);
    _VekMoxelWrite(handle, CQ_DOORBELL, PutBits(value, CQ_DOORBELL_COUNT, count));
}

// After a failure neither ring nor context is left, so a later call starts afresh.
VEK_STATUS _VekMoxelCreateCqp(VEK_ADAPTER_HANDLE handle, uint32_t port) {
    const VEK_STATUS status = SetUpControlQp(handle, port);
    if (status != VEK_SUCCESS) FreeControlQp(handle);
    return status;
}

// The control CQ has to come first, after the control QP, since the creation of the NIC CQ is
// reported on it. The NIC CQ needs the event queue as well, because WaitForCommand expects an
// event.
VEK_STATUS _VekMoxelCreateCq(VEK_ADAPTER_HANDLE handle, uint32_t cq_id, uint32_t ceq_id) {
    VEK_MOXEL_CQ* cq = RecordOfCq(handle, cq_id);
    if (cq == nullptr) return VEK_INITIALIZATION_FAILED;
    const bool control = _VekMoxelGetCqIndex(handle, cq_id) == 0;
    const uint32_t entry_bytes = control ? sizeof(CONTROL_CQE) : NIC_CQE_BYTES;
    cq->Count = control ? MOXEL_CONTROL_CQ_ENTRIES : MOXEL_NIC_CQ_ENTRIES;
    if (!ProvideDma(handle, cq->Count * entry_bytes, &cq->Ring, &cq->RingPhysical))
        return VEK_ALLOCATION_FAILED;
    cq->EventQueue = _VekMoxelInterface(handle)->EventQueue;
    cq->Id = cq_id;
    // A Context that is still there is used again. It must exist by now, as the tag and the
    // command below are made from its address.
    if (cq->Context == nullptr)
        cq->Context = _VekMoxelAllocateDma(handle, sizeof(CQ_CONTEXT), nullptr);
    if (cq->Context == nullptr) return VEK_ALLOCATION_FAILED;

    // For CQ 16 Identity is 16 << 8 | 1 = 0x1001.
    StoreDma(cq->Context, 0,
             CQ_CONTEXT{.Identity = static_cast<uint16_t>(cq_id << 8 | 1),
                        .Count = static_cast<uint16_t>(cq->Count),
                        .Ring = cq->RingPhysical,
                        .EventTag = EventTagOf(*cq)});
    PostCqCommand(handle, PutBits(CREATE_CQ | CREATE_CQ_FLAGS, COMMAND_CQ_ENTRIES, cq->Count),
                  cq_id, ceq_id);
    if (cq_id != _VekMoxelPort(handle)) return WaitForCommand(handle, CREATE_CQ);
    // The control CQ cannot report its own creation.
    const VEK_STATUS status = WaitUntilReady(handle, READY_CONTROL_CQ);
    // Without its Context the control CQ counts as absent, so TakesCommands keeps later destroy
    // calls from posting commands that it could not confirm.
    if (status != VEK_SUCCESS) FreeDma(handle, &cq->Context);
    return status;
}

// Having nothing to destroy counts as success. The control CQ is not awaited, as it would have to
// report its own end. Context is freed whatever the wait returns, so the CQ is gone for ExistingCq
// even after a failure.
VEK_STATUS _VekMoxelDestroyCq(VEK_ADAPTER_HANDLE handle, uint32_t cq_id, uint32_t ceq_id) {
    VEK_MOXEL_CQ* cq = RecordOfCq(handle, cq_id);
    if (!TakesCommands(handle) || cq == nullptr) return VEK_SUCCESS;
    PostCqCommand(handle, DESTROY_CQ | DESTROY_CQ_FLAGS, cq_id, ceq_id);
    const VEK_STATUS status =
        cq_id == _VekMoxelPort(handle) ? VEK_SUCCESS : WaitForCommand(handle, DESTROY_CQ);
    FreeDma(handle, &cq->Context);
    return status;
}

// Needs the control CQ, because ceq_id also serves as the id of the CQ to wait on: both have the
// port number.
VEK_STATUS _VekMoxelCreateCeq(VEK_ADAPTER_HANDLE handle, uint32_t ceq_id) {
    VEK_MOXEL_CEQ* events = _VekMoxelInterface(handle)->EventQueue;
    if (events->Context == nullptr) {
        events->Context = _VekMoxelAllocateDma(handle, sizeof(RING_CONTEXT), nullptr);
    }
    if (events->Context == nullptr) return VEK_ALLOCATION_FAILED;
    StoreDma(
        events->Context, 0,
        RING_CONTEXT{.Setup = EVENT_QUEUE_SETUP | EVENT_ENTRIES, .Ring = events->RingPhysical});
    PostCeqCommand(handle, CREATE_CEQ | CREATE_CEQ_FLAGS, ceq_id);
    (void)WaitUntilReady(handle, READY_EVENT_QUEUE);
    // The 1 skips the check for an event, since the queue that would carry it is only now being
    // created. The outcome of the wait for the ready bit is dropped; this completion alone
    // decides.
    return _VekMoxelWaitForControlCompletion(handle, ceq_id, CREATE_CEQ, 1, nullptr);
}

VEK_STATUS _VekMoxelDestroyCeq(VEK_ADAPTER_HANDLE handle, uint32_t ceq_id) {
    VEK_MOXEL_CEQ* events = _VekMoxelInterface(handle)->EventQueue;
    if (events == nullptr || events->Context == nullptr) return VEK_SUCCESS;
    PostCeqCommand(handle, DESTROY_CEQ, ceq_id);
    // In _VekMoxelDestroyQueues the control CQ is already gone and cannot confirm the command, so
    // a fixed pause takes the place of a completion before the context is freed.
    VekDelayMilliseconds(kDestroyEventQueueMs);
    FreeDma(handle, &events->Context);
    return VEK_SUCCESS;
}

// The NIC CQ of the same id must exist, for its Context goes into the command. Rings and context
// left from an earlier QP are zeroed and used again.
VEK_STATUS _VekMoxelCreateNicQp(VEK_ADAPTER_HANDLE handle, uint32_t qp_id) {
    if (!IsOwnNicQp(handle, qp_id)) return VEK_INITIALIZATION_FAILED;
    VEK_MOXEL_QUEUE* queue = _VekMoxelInterface(handle)->Queues;
    if (!ProvideDma(handle, WQE_RING_BYTES, &queue->SendRing, &queue->SendRingPhysical) ||
        !ProvideDma(handle, WQE_RING_BYTES, &queue->ReceiveRing, &queue->ReceiveRingPhysical) ||
        !ProvideDma(handle, sizeof(NIC_QP_CONTEXT), &queue->Context, &queue->ContextPhysical)) {
        return VEK_ALLOCATION_FAILED;
    }
    queue->SendRingSize = queue->ReceiveRingSize = MOXEL_RING_ENTRIES;
    // Sends and receives complete on the same CQ, which is why CollectNicCqes tells the entries
    // apart by NIC_CQE_TRANSMIT.
    queue->SendCq = queue->ReceiveCq = RecordOfCq(handle, qp_id);
    queue->Port = _VekMoxelPort(handle);
    queue->QpId = qp_id;
    queue->Exists = true;

    // For port 1 Setup is 0x500 | 1 << 12 = 0x1500.
    StoreDma(queue->Context, 0,
             NIC_QP_CONTEXT{.Setup = PutBits(NIC_QP_SETUP, NIC_QP_SETUP_PORT, queue->Port),
                            .SendRing = queue->SendRingPhysical,
                            .ReceiveRing = queue->ReceiveRingPhysical});
    PostControlWqe(handle, {.Command = CREATE_QP | CREATE_QP_FLAGS,
                            .Object = qp_id,
                            .CompletionContext = AsNumber(queue->SendCq->Context),
                            .Address = queue->ContextPhysical});
    return WaitForCommand(handle, CREATE_QP);
}

// A wrong id is traced and otherwise ignored. Exists is cleared even if no completion came, and
// the rings and the context stay with the record for ProvideDma.
VEK_STATUS _VekMoxelDestroyNicQp(VEK_ADAPTER_HANDLE handle, uint32_t qp_id) {
    if (!IsOwnNicQp(handle, qp_id) || !TakesCommands(handle)) return VEK_SUCCESS;
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    VEK_MOXEL_QUEUE* queue = moxel->Queues;
    PostControlWqe(handle, {.Command = DESTROY_QP | DESTROY_QP_FLAGS,
                            .Object = qp_id,
                            .CompletionContext = AsNumber(moxel->Cqs[0].Context),
                            .Address = queue->ContextPhysical});
    const VEK_STATUS status = VekTraceFailure(WaitForCommand(handle, DESTROY_QP), VEK_TRACE_START,
                                              "Completion for Destroy QP WQE errored out\n");
    queue->Exists = false;
    return status;
}

// The NIC objects go first, while the control CQ can still confirm their end. The control ring is
// freed last because _VekMoxelDestroyCeq still posts to it. A step that fails does not stop the
// others, and the result is success in any case.
VEK_STATUS _VekMoxelDestroyQueues(VEK_ADAPTER_HANDLE handle) {
    const uint32_t port = _VekMoxelPort(handle);
    const uint32_t nic = _VekMoxelNicBaseId(handle);
    (void)_VekMoxelDestroyNicQp(handle, nic);
    (void)_VekMoxelDestroyCq(handle, nic, port);
    (void)_VekMoxelDestroyCq(handle, port, port);
    (void)_VekMoxelDestroyCeq(handle, port);
    FreeControlQp(handle);
    return VEK_SUCCESS;
}

// Looks once after 1 ms and does not poll. Index moves only past an entry that is valid, without
// error, from the send side and of the expected opcode. An event taken before a failed test of the
// entry is not put back.
VEK_STATUS _VekMoxelWaitForControlCompletion(VEK_ADAPTER_HANDLE handle, uint32_t cq_id,
                                             uint32_t opcode, uint8_t skip_event,
                                             uint64_t* context) {
    VEK_MOXEL_CQ* cq = ExistingCq(handle, cq_id);
    if (cq == nullptr) return VEK_INITIALIZATION_FAILED;
    VekDelayMilliseconds(kControlCompletionMs);
    if (!skip_event && TakeEventOf(*cq) != EVENT::TAKEN) return VEK_INITIALIZATION_FAILED;

    const auto cqe = LoadDma<CONTROL_CQE>(cq->Ring, cq->Index * sizeof(CONTROL_CQE));
    if (GetBits(cqe.State, CQE_VALID) == 0 || cqe.Error != 0 ||
        GetBits(cqe.State, CONTROL_CQE_SEND_SIDE) == 0 ||
        GetBits(cqe.State, CONTROL_CQE_OPCODE) != opcode) {
        return VEK_INITIALIZATION_FAILED;
    }
    cq->Index = (cq->Index + 1) % MOXEL_CONTROL_CQ_ENTRIES;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "QP ID in check completion for Control WQE %d\n",
                  cqe.QpId);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Completion context in the CQE for Create Completion NIC QP  HIGH %x  LOW %x\n",
                  static_cast<uint32_t>(cqe.CompletionContext >> 32),
                  static_cast<uint32_t>(cqe.CompletionContext));
    if (context != nullptr) *context = cqe.CompletionContext;
    _VekMoxelAcknowledgeCompletions(handle, cq_id, 1);
    return VEK_SUCCESS;
}

// Waits for one successful transmit, not for a particular one: Transmitted counts them no matter
// which thread collected them, and a wait that succeeds uses up one. An event of another CQ ends
// the wait at once. A missing event does not, since a receiving thread may have taken it.
VEK_STATUS _VekMoxelWaitForNicCompletion(VEK_ADAPTER_HANDLE handle, uint32_t cq_id,
                                         uint8_t check_event, uint32_t reserved, uint32_t timeout) {
    VEK_MOXEL_CQ* cq = ExistingCq(handle, cq_id);
    if (cq == nullptr) return VEK_INITIALIZATION_FAILED;
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    bool found = false;
    uint32_t pass = 0;
    for (; pass < kTransmitPasses && !found; ++pass) {
        VekDelayMicroseconds(kPassPauseUs);
        // Held for one pass and not during the pause, so that other threads can send and collect
        // in between.
        const SPIN_LOCK_HELD held(&moxel->CompletionLock);
        if (check_event && TakeEventOf(*cq) == EVENT::FOREIGN) break;
        // A thread that receives may have taken the event and the entry.
        CollectNicCqes(handle, cq);
        found = moxel->Queues->Transmitted != 0;
        if (found) --moxel->Queues->Transmitted;
    }
    if (!found) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "Failed to recieve CQE after Attempt %d in check for NIC completion WQE \n",
                      pass);
        const SPIN_LOCK_HELD held(&moxel->CompletionLock);
        if (!moxel->Queues->TransmitUnitOff) RetireTransmit(moxel->Queues);
        return VEK_INITIALIZATION_FAILED;
    }
    return VEK_SUCCESS;
}

// The packet stays where it is: ReceiveConsumer does not move past it here, so a second call finds
// the same packet until somebody takes it.
VEK_STATUS _VekMoxelWaitForReceiveCompletion(VEK_ADAPTER_HANDLE handle, uint32_t cq_id,
                                             uint32_t* length) {
    VEK_MOXEL_CQ* cq = ExistingCq(handle, cq_id);
    if (cq == nullptr) return VEK_INITIALIZATION_FAILED;
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    // Turns false at the first pass without a valid event and stays so for the rest of this wait.
    // Until then a pass takes one event, whatever its tag.
    bool takes_events = true;
    const auto has_packet = [&] {
        const SPIN_LOCK_HELD held(&moxel->CompletionLock);
        // An event that comes after an empty entry is left for the next wait. Clearing it without
        // moving on would put the index behind the controller's.
        const uint64_t event = PeekEvent(*cq->EventQueue);
        takes_events = takes_events && IsValid(event);
        if (takes_events) ConsumeEvent(cq->EventQueue, event);
        return CountWaitingPackets(handle) != 0;
    };
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kReceivePasses, kPassPauseUs, has_packet)) {
        return VEK_INITIALIZATION_FAILED;
    }
    // CountWaitingPackets has moved ReceiveConsumer past failed packets, so the length read next
    // is not 0.
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "receive CQE found\n");
    *length = moxel->Queues->ReceivedLengths[moxel->Queues->ReceiveConsumer];
    return VEK_SUCCESS;
}

// The result is the number still in flight, not the number collected. SendCq is set by
// _VekMoxelCreateNicQp, which must have run since the records were cleared.
uint32_t _VekMoxelCollectCompletions(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    const SPIN_LOCK_HELD held(&moxel->CompletionLock);
    CollectNicCqes(handle, moxel->Queues->SendCq);
    return moxel->Queues->InFlight;
}

// Collects first so that completions still lying in the ring are dropped too. Otherwise the next
// _VekMoxelWaitForNicCompletion could take one of them for its own packet. Received packets found
// on the way stay recorded.
void _VekMoxelForgetTransmitCompletions(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    VEK_MOXEL_CQ* cq = ExistingCq(handle, _VekMoxelNicBaseId(handle));
    if (cq == nullptr) return;
    const SPIN_LOCK_HELD held(&moxel->CompletionLock);
    CollectNicCqes(handle, cq);
    moxel->Queues->Transmitted = 0;
}

// For callers without the lock. _VekMoxelWaitForReceiveCompletion already holds it and calls
// CountWaitingPackets directly.
uint32_t _VekMoxelCountWaitingPackets(VEK_ADAPTER_HANDLE handle) {
    const SPIN_LOCK_HELD held(&_VekMoxelInterface(handle)->CompletionLock);
    return CountWaitingPackets(handle);
}

// Drops events of whatever tag and returns at the first empty entry. With a pause before each
// look, five waiting events take about 6 ms. The number of passes has no limit.
VEK_STATUS _VekMoxelDrainEventQueue(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_CEQ* events = _VekMoxelInterface(handle)->EventQueue;
    for (;;) {
        VekDelayMilliseconds(kDrainPauseMs);
        const uint64_t event = PeekEvent(*events);
        if (!IsValid(event)) return VEK_SUCCESS;
        ConsumeEvent(events, event);
    }
}

// Queues tells whether the records exist. If one allocation fails, all three are freed, so they
// are there together or not at all. Should the transmit or receive resources fail, the records
// stay until _VekMoxelFreeQueueRecords.
VEK_STATUS _VekMoxelAllocateQueueRecords(VEK_ADAPTER_HANDLE handle) {
    if (_VekMoxelInterface(handle)->Queues == nullptr && !AllocateRecords(handle)) {
        FreeRecords(handle);
        return VEK_INITIALIZATION_FAILED;
    }
    const VEK_STATUS status =
        VekTraceFailure(_VekMoxelAllocateTransmitResources(handle, 0, 0), VEK_TRACE_START,
                        "VekMoxelStartAdapter failed to allocate TX resources\n");
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(_VekMoxelAllocateDefaultReceiveResources(handle, 0, 0), VEK_TRACE_START,
                           "VekMoxelStartAdapter failed to allocate RX resources\n");
}

// Makes the records ready for another creation while keeping their memory. The objects must have
// been destroyed before, because the contexts of the CQs and of the event queue are dropped here,
// not freed. Index returns to 0 here; _VekMoxelCreateCq does not reset it.
VEK_STATUS _VekMoxelClearQueueRecords(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    VekKernelMemset(moxel->EventQueue->Ring, 0, EVENT_RING_BYTES);
    moxel->EventQueue->Index = 0;
    moxel->EventQueue->Context = nullptr;
    for (uint32_t i = 0; i < kCqRecords; ++i) {
        // The ring and its physical address are kept as a pair, since ProvideDma does not report
        // the address of a block it uses again.
        VEK_MOXEL_CQ cleared = {};
        cleared.Ring = moxel->Cqs[i].Ring;
        cleared.RingPhysical = moxel->Cqs[i].RingPhysical;
        moxel->Cqs[i] = cleared;
    }

    // Runs while the queue record still holds its old indexes and counters, which the assignment
    // below drops.
    _VekForgetTransmitPackets(handle);
    VEK_MOXEL_QUEUE& queue = *moxel->Queues;
    // What is not copied here starts from zero again, such as InFlight, Transmitted and the
    // receive indexes. A new member that owns memory needs its own line, or its pointer is lost.
    VEK_MOXEL_QUEUE cleared = {};
    cleared.SendRing = queue.SendRing;
    cleared.SendRingPhysical = queue.SendRingPhysical;
    cleared.ReceiveRing = queue.ReceiveRing;
    cleared.ReceiveRingPhysical = queue.ReceiveRingPhysical;
    cleared.Context = queue.Context;
    cleared.ContextPhysical = queue.ContextPhysical;
    cleared.TransmitIndexes = queue.TransmitIndexes;
    cleared.ReceiveBufferAddresses = queue.ReceiveBufferAddresses;
    cleared.ReceiveBuffers = queue.ReceiveBuffers;
    cleared.ReceiveBufferCount = queue.ReceiveBufferCount;
    queue = cleared;
    return VEK_SUCCESS;
}

// The transmit and receive resources go first, because FreeRecords frees the queue record that
// holds their pointers.
VEK_STATUS _VekMoxelFreeQueueRecords(VEK_ADAPTER_HANDLE handle) {
    (void)_VekMoxelFreeTransmitResources(handle);
    (void)_VekMoxelFreeReceiveResources(handle);
    FreeRecords(handle);
    return VEK_SUCCESS;
}
