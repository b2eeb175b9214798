// The queue objects in the controller, their records, and the waits for their completions.
// Work queue entries (WQEs) go to a queue pair (QP), come back as entries (CQEs) of a completion
// queue (CQ), and each of those is announced in the event queue (CEQ). The control QP creates and
// destroys the other objects; the NIC QP carries the packets. Control objects have the port as
// their id. Rings and contexts are DMA memory.
//
// A completion that does not come gives VEK_INITIALIZATION_FAILED, a ready bit that does not rise
// VEK_TIMEOUT.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t MOXEL_RING_ENTRIES = 32;  // of every ring of WQEs
constexpr uint32_t MOXEL_WQE_BYTES = 64;
constexpr uint32_t MOXEL_CONTROL_CQ_ENTRIES = 32;
constexpr uint32_t MOXEL_NIC_CQ_ENTRIES = 66;

struct VEK_MOXEL_CEQ {
    void* Ring;
    uint64_t RingPhysical;
    uint32_t Count;
    uint32_t Index;
    void* Context;  // null: the controller does not have the queue
};

struct VEK_MOXEL_CQ {
    VEK_MOXEL_CEQ* EventQueue;
    void* Ring;
    uint64_t RingPhysical;
    uint32_t Count;
    uint32_t Index;
    uint32_t Id;
    void* Context;  // null: the controller does not have the queue
    bool Overrun;   // the ring was full, so the next entry may come elsewhere than at Index
};

struct VEK_MOXEL_QUEUE {
    void* SendRing;
    uint64_t SendRingPhysical;
    uint32_t SendRingSize;
    uint32_t SendProducer;  // the slot that is sent next
    VEK_MOXEL_CQ* SendCq;
    uint32_t* TransmitIndexes;  // those of traffic/transmit_slots.h; null without resources

    void* ReceiveRing;
    uint64_t ReceiveRingPhysical;
    uint32_t ReceiveRingSize;
    uint32_t ReceiveConsumer;  // the slot of the oldest packet that waits
    VEK_MOXEL_CQ* ReceiveCq;
    uint64_t* ReceiveBufferAddresses;
    void** ReceiveBuffers;
    uint32_t ReceiveBufferCount;

    uint32_t QpId;
    uint32_t Port;
    void* Context;
    uint64_t ContextPhysical;
    bool Exists;  // in the controller

    // What the entries of the NIC CQ have said.
    uint32_t InFlight;                             // transmits whose completion has not come
    uint32_t Transmitted;                          // completions that nobody has waited for
    uint32_t ReceiveProducer;                      // the slot of the next packet that comes
    uint16_t ReceivedLengths[MOXEL_RING_ENTRIES];  // 0: with an error

    bool TransmitUnitOff;      // switched off since the start
    uint32_t SentSinceSwitch;  // of that unit; while it is off, these are waiting
};

// The id of the NIC QP and of the NIC CQ.
uint32_t _VekMoxelNicBaseId(VEK_ADAPTER_HANDLE handle);
uint32_t _VekMoxelGetCqIndex(VEK_ADAPTER_HANDLE handle, uint32_t cq_id);

// Zeroed and aligned to a page; null after a failure. `physical_address` may be null.
void* _VekMoxelAllocateDma(VEK_ADAPTER_HANDLE handle, uint32_t size, uint64_t* physical_address);

// ---- Doorbells

VEK_STATUS _VekMoxelAnnounceSend(VEK_ADAPTER_HANDLE handle, uint32_t qp_id);
void _VekMoxelAnnounceReceives(VEK_ADAPTER_HANDLE handle, uint32_t qp_id, uint32_t count);
void _VekMoxelAcknowledgeCompletions(VEK_ADAPTER_HANDLE handle, uint32_t cq_id, uint32_t count);

// ---- Objects. Their rings stay with the records, for the controller may still have an object
// whose end it has not confirmed. Those of the NIC are destroyed by their numbers, whoever has
// created them, as long as the control CQ is there to take the commands.

VEK_STATUS _VekMoxelCreateCqp(VEK_ADAPTER_HANDLE handle, uint32_t port);
VEK_STATUS _VekMoxelCreateCq(VEK_ADAPTER_HANDLE handle, uint32_t cq_id, uint32_t ceq_id);
VEK_STATUS _VekMoxelDestroyCq(VEK_ADAPTER_HANDLE handle, uint32_t cq_id, uint32_t ceq_id);
VEK_STATUS _VekMoxelCreateCeq(VEK_ADAPTER_HANDLE handle, uint32_t ceq_id);
VEK_STATUS _VekMoxelDestroyCeq(VEK_ADAPTER_HANDLE handle, uint32_t ceq_id);
VEK_STATUS _VekMoxelCreateNicQp(VEK_ADAPTER_HANDLE handle, uint32_t qp_id);
VEK_STATUS _VekMoxelDestroyNicQp(VEK_ADAPTER_HANDLE handle, uint32_t qp_id);
VEK_STATUS _VekMoxelDestroyQueues(VEK_ADAPTER_HANDLE handle);

// ---- Completions

// Looks once, after 1 ms. `context` may be null.
VEK_STATUS _VekMoxelWaitForControlCompletion(VEK_ADAPTER_HANDLE handle, uint32_t cq_id,
                                             uint32_t opcode, uint8_t skip_event,
                                             uint64_t* context);
// Up to 100 ms for a transmit, whatever the last two say. One that has not left by then no longer
// counts as in flight, unless it waits for the transmit unit.
VEK_STATUS _VekMoxelWaitForNicCompletion(VEK_ADAPTER_HANDLE handle, uint32_t cq_id,
                                         uint8_t check_event, uint32_t reserved, uint32_t timeout);
// Takes them out of the controller's ring, and keeps them for the waits. The result is the number
// of transmits that are still in flight.
uint32_t _VekMoxelCollectCompletions(VEK_ADAPTER_HANDLE handle);
// Those that nobody has waited for, and that the next wait would take for its own.
void _VekMoxelForgetTransmitCompletions(VEK_ADAPTER_HANDLE handle);
// Up to 5 ms for the oldest packet. *length changes only when there is one.
VEK_STATUS _VekMoxelWaitForReceiveCompletion(VEK_ADAPTER_HANDLE handle, uint32_t cq_id,
                                             uint32_t* length);
uint32_t _VekMoxelCountWaitingPackets(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxelDrainEventQueue(VEK_ADAPTER_HANDLE handle);

// ---- Records

// Allocates whatever is missing of the records and of the transmit and receive resources.
VEK_STATUS _VekMoxelAllocateQueueRecords(VEK_ADAPTER_HANDLE handle);
// Forgets the objects and keeps the resources.
VEK_STATUS _VekMoxelClearQueueRecords(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxelFreeQueueRecords(VEK_ADAPTER_HANDLE handle);
