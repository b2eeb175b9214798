// A virtual function (VF) without a driver of its own: an admin queue in the port's register
// window, a VSI under the port's VEB, and some of the port's queues. The VEB comes with the first
// VF and stays.
#pragma once
#include <bitset>
#include <cstdint>

#include "module5/hardware/brenq_hw.h"
#include "module5/hardware/brenq_switch_commands.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t BRENQ_CONTROLLER_QUEUES = 2048;
using BRENQ_QUEUE_SET = std::bitset<BRENQ_CONTROLLER_QUEUES>;

// What VEK_VF_RECORD::Data points to.
struct VEK_BRENQ_VF_INTERFACE {
    brenq_hw Hw;            // its adapter is the port's
    brenq_vsi_context Vsi;  // SEID 0: none
    uint32_t Number;
    uint32_t FirstQueue;  // the same for transmitting and receiving
    uint32_t QueueCount;
    uint32_t CurrentQueue;
    bool AdminQInitialized;
    BRENQ_QUEUE_SET TxQueuesOnVsi;  // the VSI goes with the last of them
    BRENQ_QUEUE_SET RxQueues;
    VEK_VF_RECORD* Next;  // of the same port
};

inline VEK_BRENQ_VF_INTERFACE* _VekBrenqVfInterface(VEK_VF_RECORD* vf) {
    return static_cast<VEK_BRENQ_VF_INTERFACE*>(vf->Data);
}

// The new VF has one queue, and an admin queue unless `with_admin_queue` is 0. After a failure
// *vf is null and nothing of the VF is left.
VEK_STATUS _VekBrenqVfInitializeAdapter(VEK_ADAPTER_HANDLE handle, uint32_t number,
                                        VEK_VF_RECORD** vf, uint32_t with_admin_queue);
VEK_STATUS _VekBrenqVfReleaseAdapter(VEK_VF_RECORD* vf);
// For the port's release. Of each VF only the record is left, without `Data` and `Port`.
void _VekBrenqTakeDownVirtualFunctions(VEK_ADAPTER_HANDLE handle);

// VF v with n queues owns the port's queues v * n + 1 to v * n + n; never the port's last one.
// They get no rings here, and `amount` is not used. A range that is refused changes nothing.
// Allocating anew and freeing give back every queue that the direction has allocated.
// The VSI receives for the address that the record holds when the transmit queues are allocated.
VEK_STATUS _VekBrenqVfAllocateTransmitResources(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                uint64_t amount);
VEK_STATUS _VekBrenqVfAllocateReceiveResources(VEK_VF_RECORD* vf, uint32_t queue_count,
                                               uint64_t amount);
VEK_STATUS _VekBrenqVfFreeTransmitResources(VEK_VF_RECORD* vf);
VEK_STATUS _VekBrenqVfFreeReceiveResources(VEK_VF_RECORD* vf);

VEK_STATUS _VekBrenqVfAllocateTransmitResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                        uint64_t amount, uint32_t queue);
VEK_STATUS _VekBrenqVfAllocateReceiveResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                       uint64_t amount, uint32_t queue);
VEK_STATUS _VekBrenqVfFreeTransmitResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue);
VEK_STATUS _VekBrenqVfFreeReceiveResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue);

// Queues go by the port's numbers.
VEK_STATUS _VekBrenqVfEnableQueue(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit);
VEK_STATUS _VekBrenqVfDisableQueue(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit);
VEK_STATUS _VekBrenqVfGetCurrentTxQueue(VEK_VF_RECORD* vf, uint32_t* queue);
VEK_STATUS _VekBrenqVfGetCurrentRxQueue(VEK_VF_RECORD* vf, uint32_t* queue);

VEK_STATUS _VekBrenqVfNotImplemented7(VEK_VF_RECORD* vf);
VEK_STATUS _VekBrenqVfNotImplemented15(VEK_VF_RECORD* vf);
