#include "module5/virtual/brenq_vf_mailbox.h"

#include "adapter.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/virtual/brenq_virtual_function.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kMessageOpcode = 1;
constexpr uint32_t kReceiveAttempts = 10;
constexpr uint32_t kReceivePauseMs = 10;

constexpr uint32_t kSendRing = 0;
constexpr uint32_t kReceiveRing = 0x400;

// As the port sees them.
brenq_adminq_registers RingRegisters(uint32_t ring, uint32_t vf_number) {
    const uint32_t offset = ring + 4 * vf_number;
    return {
        .head = 0x82000 + offset,
        .tail = 0x82800 + offset,
        .length = 0x81800 + offset,
        .base_high = 0x81000 + offset,
        .base_low = 0x80800 + offset,
    };
}

struct RING_MEMORY {
    brenq_status (*AllocateRing)(brenq_hw* hw);
    brenq_status (*AllocateBuffers)(brenq_hw* hw);
    void (*FreeBuffers)(brenq_hw* hw);
    void (*FreeRing)(brenq_hw* hw);
};

constexpr RING_MEMORY kSendMemory = {
    brenq_adminq_alloc_send_ring,
    brenq_adminq_alloc_send_buffers,
    brenq_adminq_free_send_buffers,
    brenq_adminq_free_send_ring,
};
constexpr RING_MEMORY kReceiveMemory = {
    brenq_adminq_alloc_receive_ring,
    brenq_adminq_alloc_receive_buffers,
    brenq_adminq_free_receive_buffers,
    brenq_adminq_free_receive_ring,
};

VEK_STATUS StartRing(brenq_hw* hw, brenq_adminq_ring* ring, uint16_t entries, uint16_t buffer_size,
                     const RING_MEMORY& memory) {
    if (ring->count != 0 || entries == 0 || buffer_size == 0) return VEK_INITIALIZATION_FAILED;
    ring->next_to_use = 0;
    ring->next_to_clean = 0;
    if (memory.AllocateRing(hw) != BRENQ_SUCCESS) return VEK_INITIALIZATION_FAILED;
    if (memory.AllocateBuffers(hw) != BRENQ_SUCCESS) {
        memory.FreeRing(hw);
        return VEK_INITIALIZATION_FAILED;
    }
    ring->count = entries;
    const uint64_t base = ring->descriptors.physical;
    brenq_write_register(hw, ring->registers.base_high, static_cast<uint32_t>(base >> 32));
    brenq_write_register(hw, ring->registers.base_low, static_cast<uint32_t>(base));
    brenq_write_register(hw, ring->registers.length,
                         PutBits(uint32_t{entries}, BRENQ_AQ_LENGTH_ENABLE, 1));
    return VEK_SUCCESS;
}

void StopRing(brenq_hw* hw, brenq_adminq_ring* ring, const RING_MEMORY& memory) {
    if (ring->count == 0) return;
    brenq_write_register(hw, ring->registers.length, 0);
    ring->count = 0;
    memory.FreeBuffers(hw);
    memory.FreeRing(hw);
}

// `receive` takes one event, with its data into the caller's message.
template <typename Receive>
VEK_STATUS WaitForMessage(uint16_t* length, Receive receive) {
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    const uint16_t room = *length;
    VEK_STATUS status = VEK_ADMINQ_COMMAND_FAILED;
    brenq_aq_desc event{};
    const bool arrived =
        VekPoll(POLL_ORDER::READ_THEN_PAUSE, kReceiveAttempts, kReceivePauseMs * 1000, [&] {
            event = {};
            status = receive(&event, room);
            return status == VEK_SUCCESS && event.cookie_high == kMessageOpcode;
        });
    if (!arrived) return VekFirstFailure(status, VEK_NO_RECEIVE_PENDING);
    *length = event.datalen;
    return event.datalen <= room ? VEK_SUCCESS : VEK_NOT_ENOUGH_SPACE;
}

}  // namespace

VEK_STATUS _VekBrenqVfInitializeAdminSendQueue(VEK_VF_RECORD* vf) {
    brenq_hw* hw = &_VekBrenqVfInterface(vf)->Hw;
    return StartRing(hw, &hw->aq.send, hw->aq.send_entries, hw->aq.send_buffer_size, kSendMemory);
}

VEK_STATUS _VekBrenqVfInitializeAdminReceiveQueue(VEK_VF_RECORD* vf) {
    brenq_hw* hw = &_VekBrenqVfInterface(vf)->Hw;
    return StartRing(hw, &hw->aq.receive, hw->aq.receive_entries, hw->aq.receive_buffer_size,
                     kReceiveMemory);
}

VEK_STATUS _VekBrenqVfInitializeAdminQ(VEK_VF_RECORD* vf, uint32_t entries) {
    VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    brenq_adminq_info& aq = function->Hw.aq;
    if (function->AdminQInitialized && entries != aq.send_entries) (void)_VekBrenqVfStopAdminQ(vf);
    if (function->AdminQInitialized || entries == 0 || entries > UINT16_MAX) {
        return VEK_ADMINQ_INITIALIZATION_FAILED;
    }
    aq.send_entries = static_cast<uint16_t>(entries);
    aq.receive_entries = aq.send_entries;
    aq.send.registers = RingRegisters(kSendRing, function->Number);
    aq.receive.registers = RingRegisters(kReceiveRing, function->Number);

    VEK_STATUS status = _VekBrenqVfInitializeAdminSendQueue(vf);
    if (status == VEK_SUCCESS) status = _VekBrenqVfInitializeAdminReceiveQueue(vf);
    if (status != VEK_SUCCESS) (void)_VekBrenqVfStopAdminQ(vf);
    function->AdminQInitialized = status == VEK_SUCCESS;
    return status;
}

VEK_STATUS _VekBrenqVfStopAdminQ(VEK_VF_RECORD* vf) {
    VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    brenq_hw* hw = &function->Hw;
    StopRing(hw, &hw->aq.send, kSendMemory);
    StopRing(hw, &hw->aq.receive, kReceiveMemory);
    function->AdminQInitialized = false;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqVfSendMessageToPf(VEK_VF_RECORD* vf, const void* message, uint16_t length) {
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqVfSendMessageToPfWithBuffer(VEK_VF_RECORD* vf, uint32_t vf_number,
                                                const void* message, uint16_t length) {
    const brenq_status result = brenq_aq_send_msg_to_pf(&_VekBrenqVfInterface(vf)->Hw, vf_number,
                                                        kMessageOpcode, 0, message, length);
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_INIT, "Failed to send Admin Queue command from VF to PF\n");
    return result == BRENQ_AQ_TIMEOUT ? VEK_ADMINQ_TIMEOUT : VEK_ADMINQ_COMMAND_FAILED;
}

VEK_STATUS _VekBrenqVfReceiveMessageFromPf(VEK_ADAPTER_HANDLE handle, void* message,
                                           uint16_t* length) {
    return WaitForMessage(length, [&](brenq_aq_desc* event, uint16_t room) {
        return VekReceiveAdminQEvent(handle, event, sizeof *event, message, room, nullptr);
    });
}

VEK_STATUS _VekBrenqVfReceiveMessageFromPfWithBuffer(VEK_VF_RECORD* vf, void* message,
                                                     uint16_t* length) {
    return WaitForMessage(length, [&](brenq_aq_desc* event, uint16_t room) {
        return VekVfReceiveAdminQEvent(vf, event, sizeof *event, message, room, nullptr);
    });
}
