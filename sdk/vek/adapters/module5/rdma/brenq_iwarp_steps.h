// What the two halves of brenq_iwarp.h share.
#pragma once
#include <cstdint>

#include "module5/brenq_adapter.h"
#include "module5/rdma/brenq_iwarp.h"
#include "vek/device.h"
#include "vek/os.h"

constexpr VEK_DEBUG_MASK BRENQ_TRACE_PE_SUMMARY = VEK_TRACE_RDMA | VEK_TRACE_INIT;
constexpr uint32_t BRENQ_PE_ALIGNMENT = 128;
constexpr uint32_t BRENQ_PE_SHADOW_BYTES = 64;

inline wardel_sc_dev* _VekBrenqPeDevice(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqInterface(handle)->RdmaDevice;
}

// Filled with zeros; null after a failure.
inline void* _VekBrenqAllocatePeArea(VEK_ADAPTER_HANDLE handle, uint32_t size, uint32_t alignment,
                                     uint64_t* physical) {
    void* area = VekAllocateDeviceDmaMemory(handle, size, alignment, physical);
    return area != nullptr ? VekKernelMemset(area, 0, size) : nullptr;
}

// Traces a failure under the operation's name, and returns the status.
inline wardel_status _VekBrenqPeStep(wardel_status status, const char* operation) {
    return VekTraceFailure(status, VEK_TRACE_RDMA, "%s returned error 0x%x \n", operation, status);
}

// For a command that was posted with `status`.
inline wardel_status _VekBrenqAwaitPeCommand(wardel_sc_dev* dev, wardel_status status,
                                             const char* operation, WARDEL_CQP_OPCODE opcode,
                                             wardel_cqp_compl_info* info = nullptr) {
    if (_VekBrenqPeStep(status, operation) != WARDEL_SUCCESS) return status;
    return _VekBrenqPeStep(dev->cqp_ops->poll_for_cqp_op_done(dev->cqp, opcode, info),
                           "poll_for_cqp_op_done");
}

inline VEK_STATUS _VekBrenqPeStatus(wardel_status status,
                                    VEK_STATUS failure = VEK_INITIALIZATION_FAILED) {
    return status == WARDEL_SUCCESS ? VEK_SUCCESS : failure;
}
