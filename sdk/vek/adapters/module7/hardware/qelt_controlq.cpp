#include "module7/hardware/qelt_controlq.h"

#include <algorithm>
#include <cstring>

#include "module7/hardware/qelt_commands.h"
#include "module7/hardware/qelt_common.h"
#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"
#include "traffic/dma_copy.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kIndexMask = QELT_RING_MAX_ENTRIES;

// clang-format off
//                                             head      tail      length                     base high base low
constexpr qelt_cq_registers kAdminSend      = {0x080300, 0x080400, QELT_ADMIN_SEND_LENGTH,    0x080100, 0x080000,
                                               kIndexMask, QELT_RING_ENABLE, 0};
constexpr qelt_cq_registers kAdminReceive   = {0x080380, 0x080480, QELT_ADMIN_RECEIVE_LENGTH, 0x080180, 0x080080,
                                               kIndexMask, QELT_RING_ENABLE, kIndexMask};
constexpr qelt_cq_registers kMailboxSend    = {0x223680, 0x224680, 0x222680,                  0x221680, 0x220680,
                                               kIndexMask, 0, 0};
constexpr qelt_cq_registers kMailboxReceive = {0x228680, 0x229680, 0x227680,                  0x226680, 0x225680,
                                               kIndexMask, 0, kIndexMask};
// clang-format on

constexpr uint32_t kSendPolls = 250;
constexpr uint32_t kSendPauseUs = 1'000;
constexpr uint32_t kSlowDevicePauseMs = 10;
constexpr uint32_t kVersionAttempts = 10;
constexpr uint32_t kVersionPauseMs = 100;
constexpr uint32_t kZeroLengthsPauseMs = 2;
constexpr uint32_t kRingTries = 2;
constexpr uint8_t kSupportedApiMajor = 0;
constexpr uint32_t kBytesPerLine = 16;

// ---- Slots

void* slot_address(const qelt_cq_ring& ring, uint32_t slot) {
    return static_cast<qelt_cq_desc*>(ring.descriptors.address) + slot;
}

bool read_slot(const qelt_cq_ring& ring, uint32_t slot, qelt_cq_desc* desc) {
    return _VekCopyFromDma(desc, slot_address(ring, slot), sizeof *desc);
}

bool write_slot(const qelt_cq_ring& ring, uint32_t slot, const qelt_cq_desc& desc) {
    return _VekCopyToDma(slot_address(ring, slot), &desc, sizeof desc);
}

uint16_t slot_after(const qelt_cq_ring& ring, uint16_t slot) {
    return slot + 1 < ring.count ? slot + 1 : 0;
}

void attach_buffer(qelt_cq_desc* desc, const qelt_dma_mem& buffer, uint32_t length) {
    desc->datalen = static_cast<uint16_t>(length);
    desc->addr_high = static_cast<uint32_t>(buffer.physical_address >> 32);
    desc->addr_low = static_cast<uint32_t>(buffer.physical_address);
}

// An event overwrites the address of the slot's buffer, so a slot is armed before every use.
void arm_slot(const qelt_cq_info& queue, uint32_t slot) {
    qelt_cq_desc desc = {};
    desc.flags = qelt_buffer_flags(queue.receive_buffer_size);
    attach_buffer(&desc, queue.receive.buffers[slot], queue.receive_buffer_size);
    (void)write_slot(queue.receive, slot, desc);
}

// ---- Memory and registers of a ring

// Also for a ring that was allocated in part.
void free_ring(qelt_hw* hw, qelt_cq_ring* ring, uint16_t entries) {
    for (uint32_t slot = entries; ring->buffers != nullptr && slot > 0; --slot) {
        qelt_free_dma_mem(hw, &ring->buffers[slot - 1]);
    }
    VekFreeMemory(ring->buffers);
    VekFreeMemory(ring->details);
    qelt_free_dma_mem(hw, &ring->descriptors);
    ring->buffers = nullptr;
    ring->details = nullptr;
    ring->count = 0;
}

bool allocate_ring(qelt_hw* hw, qelt_cq_ring* ring, uint16_t entries, uint16_t buffer_size,
                   bool with_details) {
    if (!qelt_alloc_dma_mem(hw, &ring->descriptors, entries * sizeof(qelt_cq_desc))) return false;
    if (with_details) {
        ring->details = VekAllocate<qelt_cq_cmd_details>(entries);
        if (ring->details == nullptr) return false;
    }
    ring->buffers = VekAllocate<qelt_dma_mem>(entries);
    if (ring->buffers == nullptr) return false;
    for (uint32_t slot = 0; slot < entries; ++slot) {
        if (!qelt_alloc_dma_mem(hw, &ring->buffers[slot], buffer_size)) return false;
    }
    return true;
}

void write_ring_registers(qelt_hw* hw, const qelt_cq_info& queue, const qelt_cq_ring& ring) {
    const qelt_cq_registers& registers = ring.registers;
    const uint64_t base = ring.descriptors.physical_address;
    qelt_write_register(hw, registers.head, 0);
    qelt_write_register(hw, registers.tail, 0);
    qelt_write_register(hw, registers.length, ring.count | registers.enable);
    qelt_write_register(hw, registers.base_low, static_cast<uint32_t>(base));
    qelt_write_register(hw, registers.base_high, static_cast<uint32_t>(base >> 32));
    if (&ring == &queue.receive) {
        // Here the firmware owns no slot, so no event can spoil one that has been armed.
        for (uint32_t slot = 0; slot < ring.count; ++slot) arm_slot(queue, slot);
        qelt_write_register(hw, registers.tail, ring.count - 1);
    }
}

// With half an address the firmware would use memory that is not ours, so a ring that lost one is
// programmed again. After that only the low half decides; the other need not read back.
qelt_status program_ring(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_ring* ring) {
    const qelt_cq_registers& registers = ring->registers;
    const uint64_t base = ring->descriptors.physical_address;
    ring->next_to_use = ring->next_to_clean = 0;
    bool has_low = false;
    bool has_high = false;
    for (uint32_t made = 0; made < kRingTries && !(has_low && has_high); ++made) {
        write_ring_registers(hw, *queue, *ring);
        has_low = qelt_read_register(hw, registers.base_low) == static_cast<uint32_t>(base);
        has_high = qelt_read_register(hw, registers.base_high) == base >> 32;
    }
    return has_low ? QELT_SUCCESS : QELT_CQ_FAILED;
}

qelt_status init_ring(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_ring* ring, uint16_t entries,
                      uint16_t buffer_size) {
    if (ring->count != 0) return QELT_WRONG_STATE;
    if (entries == 0 || buffer_size == 0) return QELT_BAD_CONFIGURATION;
    qelt_status status = QELT_OUT_OF_MEMORY;
    if (allocate_ring(hw, ring, entries, buffer_size, ring == &queue->send)) {
        ring->count = entries;
        status = program_ring(hw, queue, ring);
    }
    if (status != QELT_SUCCESS) free_ring(hw, ring, entries);
    return status;
}

qelt_status shut_ring_down(qelt_hw* hw, qelt_cq_ring* ring, qelt_lock* lock) {
    qelt_acquire_lock(lock);
    const bool set_up = ring->count != 0;
    if (set_up) {
        const qelt_cq_registers& at = ring->registers;
        for (const uint32_t offset : {at.head, at.tail, at.length, at.base_high, at.base_low}) {
            qelt_write_register(hw, offset, 0);
        }
        free_ring(hw, ring, ring->count);
    }
    qelt_release_lock(lock);
    return set_up ? QELT_SUCCESS : QELT_WRONG_STATE;
}

void destroy_locks(qelt_cq_info* queue) {
    qelt_destroy_lock(&queue->send_lock);
    qelt_destroy_lock(&queue->receive_lock);
}

// ---- Sending

qelt_status refuse(qelt_hw* hw, qelt_status status, const char* message) {
    qelt_debug_print(hw, QELT_DEBUG_DESCRIPTORS, "%s", message);
    return status;
}

void trace_transfer(qelt_hw* hw, const char* title, const qelt_cq_desc& desc, const void* buffer,
                    uint32_t length) {
    if (!VekIsTraceEnabled(VEK_TRACE_HARDWARE_CODE)) return;
    qelt_debug_print(hw, QELT_DEBUG_DESCRIPTORS, "%s", title);
    qelt_trace_control_command(hw, QELT_DEBUG_DESCRIPTORS, &desc, buffer, length);
}

qelt_status claim_send_slot(qelt_hw* hw, qelt_cq_info* queue, uint32_t length,
                            const qelt_cq_cmd_details* details) {
    qelt_cq_ring& ring = queue->send;
    if (ring.count == 0) {
        return refuse(hw, QELT_CQ_UNUSABLE, "Control Send queue not initialized.\n");
    }
    const uint32_t head = qelt_read_register(hw, ring.registers.head);
    if (head >= queue->send_entries) {
        qelt_debug_print(hw, QELT_DEBUG_DESCRIPTORS,
                         "head overrun at %d in the Control Send Queue ring\n", head);
        return QELT_CQ_UNUSABLE;
    }
    ring.details[ring.next_to_use] = details != nullptr ? *details : qelt_cq_cmd_details{};
    if (length > queue->send_buffer_size) {
        qelt_debug_print(hw, QELT_DEBUG_DESCRIPTORS,
                         "Invalid buffer size for Control Send queue: %d.\n", length);
        return QELT_BAD_SIZE;
    }
    if (qelt_clean_send_queue(hw, queue) == 0) {
        return refuse(hw, QELT_CQ_FULL, "Error: Control Send Queue is full.\n");
    }
    return QELT_SUCCESS;
}

// Behind the last slot the head is 0, which is also what a reset and a lost request make of it.
bool is_done(qelt_hw* hw, const qelt_cq_ring& ring) {
    const qelt_cq_registers& registers = ring.registers;
    const auto passed = [&] { return qelt_read_register(hw, registers.head) == ring.next_to_use; };
    if (!passed()) return false;
    if (ring.next_to_use != 0) return true;
    const uint32_t enabled = qelt_read_register(hw, registers.length) & registers.enable;
    return enabled == registers.enable && passed();
}

qelt_status run_command(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_desc* desc, void* buffer,
                        uint32_t length) {
    qelt_cq_ring& ring = queue->send;
    const uint16_t slot = ring.next_to_use;
    const qelt_dma_mem& dma = ring.buffers[slot];
    qelt_cq_desc on_ring = *desc;
    if (buffer != nullptr) attach_buffer(&on_ring, dma, length);
    // The firmware is not told of a command that did not arrive whole.
    if (!_VekCopyToDma(dma.address, buffer, length) || !write_slot(ring, slot, on_ring)) {
        return QELT_CQ_FAILED;
    }
    trace_transfer(hw, "Control Send queue desc and buffer:\n", on_ring, buffer, length);

    if (hw->slow_device) VekDelayMilliseconds(kSlowDevicePauseMs);
    ring.next_to_use = slot_after(ring, slot);
    qelt_write_register(hw, ring.registers.tail, ring.next_to_use);
    const bool completed = VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, queue->send_timeout,
                                   kSendPauseUs, [&] { return is_done(hw, ring); });
    // The slot holds the answer only once the head has passed it.
    const bool readable = read_slot(ring, slot, &on_ring);
    const bool answered = completed && readable && _VekCopyFromDma(buffer, dma.address, length);

    if (answered) {
        *desc = on_ring;
        if (desc->retval != 0) {
            qelt_debug_print(hw, QELT_DEBUG_DESCRIPTORS,
                             "Control Send Queue command completed with error 0x%X.\n",
                             desc->retval);
        }
        queue->last_send_error = static_cast<uint8_t>(desc->retval);
    }
    trace_transfer(hw, "AQTX: desc and buffer writeback:\n", *desc, buffer, length);
    if (ring.details[slot].write_back != nullptr) *ring.details[slot].write_back = on_ring;
    if (!completed) return refuse(hw, QELT_CQ_TIMEOUT, "Control Send Queue Writeback timeout.\n");
    return answered && on_ring.retval == 0 ? QELT_SUCCESS : QELT_CQ_FAILED;
}

// ---- Receiving

bool copy_event(const qelt_cq_info& queue, uint16_t slot, qelt_cq_event* event) {
    if (!read_slot(queue.receive, slot, &event->desc)) return false;
    // The length is the firmware's, and may be more than the slot's buffer holds.
    event->message_length =
        std::min({event->desc.datalen, event->capacity, queue.receive_buffer_size});
    return _VekCopyFromDma(event->buffer, queue.receive.buffers[slot].address,
                           event->message_length);
}

qelt_status take_event(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_event* event) {
    qelt_cq_ring& ring = queue->receive;
    const uint16_t slot = ring.next_to_clean;
    if (!copy_event(*queue, slot, event)) {  // it stays for the next call
        event->desc = {};
        event->message_length = 0;
        return QELT_CQ_FAILED;
    }
    const bool failed = (event->desc.flags & QELT_CQ_FLAG_ERROR) != 0;
    if (failed) {
        queue->last_receive_error = event->desc.retval;
        qelt_debug_print(hw, QELT_DEBUG_DESCRIPTORS,
                         "Control Receieve Queue Event received with error 0x%X.\n",
                         queue->last_receive_error);
    }
    trace_transfer(hw, "AQRX: desc and buffer:\n", event->desc, event->buffer,
                   event->message_length);

    arm_slot(*queue, slot);
    qelt_write_register(hw, ring.registers.tail, slot);
    ring.next_to_clean = slot_after(ring, slot);
    return failed ? QELT_CQ_FAILED : QELT_SUCCESS;
}

qelt_status receive_event(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_event* event,
                          uint16_t* pending) {
    qelt_cq_ring& ring = queue->receive;
    if (ring.count == 0) {
        return refuse(hw, QELT_CQ_UNUSABLE, "Control Receive queue not initialized.\n");
    }
    // After an event that never came, each later one would be looked for behind its slot.
    uint32_t state = 0;
    if (qelt_read_confirmed(hw, ring.registers.head, &state) != QELT_SUCCESS) {
        return QELT_CQ_UNUSABLE;
    }
    const uint32_t head = state & ring.registers.head_mask;
    if (head >= ring.count) return QELT_CQ_UNUSABLE;
    if (head == ring.next_to_clean) return QELT_CQ_NO_EVENT;
    const qelt_status status = take_event(hw, queue, event);
    ring.next_to_use = static_cast<uint16_t>(head);
    *pending = static_cast<uint16_t>((head + ring.count - ring.next_to_clean) % ring.count);
    return status;
}

}  // namespace

uint32_t qelt_get_field(const qelt_cq_desc& desc, qelt_cq_field field) {
    uint32_t value = 0;
    std::memcpy(&value, reinterpret_cast<const uint8_t*>(&desc) + field.at, field.size);
    return value;
}

void qelt_put_field(qelt_cq_desc* desc, qelt_cq_field field, uint32_t value) {
    std::memcpy(reinterpret_cast<uint8_t*>(desc) + field.at, &value, field.size);
}

void qelt_init_control_descriptor(qelt_cq_desc* desc, uint16_t opcode) {
    *desc = {};
    desc->opcode = opcode;
    desc->flags = QELT_CQ_FLAG_DEFAULT;
}

void qelt_set_admin_queue_registers(qelt_hw* hw) {
    hw->admin_queue.send.registers = kAdminSend;
    hw->admin_queue.receive.registers = kAdminReceive;
}

void qelt_set_mailbox_queue_registers(qelt_hw* hw) {
    if (qelt_is_control_queue_absent(hw)) return;
    hw->mailbox_queue.send.registers = kMailboxSend;
    hw->mailbox_queue.receive.registers = kMailboxReceive;
}

qelt_status qelt_init_admin_queue(qelt_hw* hw) {
    if (qelt_is_control_queue_absent(hw)) return QELT_SUCCESS;
    qelt_set_admin_queue_registers(hw);
    const qelt_status status = qelt_init_control_queue_rings(hw, &hw->admin_queue);
    return status != QELT_SUCCESS ? status : qelt_check_firmware_api(hw);
}

qelt_status qelt_shutdown_admin_queue(qelt_hw* hw) {
    if (qelt_is_control_queue_absent(hw)) return QELT_SUCCESS;
    return qelt_shutdown_control_queue(hw, &hw->admin_queue);
}

qelt_status qelt_init_send_queue(qelt_hw* hw, qelt_cq_info* queue) {
    return init_ring(hw, queue, &queue->send, queue->send_entries, queue->send_buffer_size);
}

qelt_status qelt_init_receive_queue(qelt_hw* hw, qelt_cq_info* queue) {
    return init_ring(hw, queue, &queue->receive, queue->receive_entries,
                     queue->receive_buffer_size);
}

qelt_status qelt_init_control_queue_rings(qelt_hw* hw, qelt_cq_info* queue) {
    if (queue->receive_entries == 0 || queue->send_entries == 0 ||
        queue->receive_buffer_size == 0 || queue->send_buffer_size == 0) {
        return QELT_BAD_CONFIGURATION;
    }
    qelt_init_lock(&queue->send_lock);
    qelt_init_lock(&queue->receive_lock);
    queue->send_timeout = kSendPolls;
    qelt_status status = qelt_init_send_queue(hw, queue);
    if (status == QELT_SUCCESS) {
        status = qelt_init_receive_queue(hw, queue);
        if (status != QELT_SUCCESS) (void)shut_ring_down(hw, &queue->send, &queue->send_lock);
    }
    if (status != QELT_SUCCESS) destroy_locks(queue);
    return status;
}

void qelt_reprogram_control_queue_registers(qelt_hw* hw, qelt_cq_info* queue) {
    // A register that did not take its value shows at the next command.
    (void)program_ring(hw, queue, &queue->send);
    (void)program_ring(hw, queue, &queue->receive);
}

qelt_status qelt_check_firmware_api(qelt_hw* hw) {
    qelt_cq_info* queue = &hw->admin_queue;
    qelt_status status = qelt_aq_get_firmware_version(hw);
    for (uint32_t made = 1; status == QELT_CQ_TIMEOUT && made < kVersionAttempts; ++made) {
        VekDelayMilliseconds(kVersionPauseMs);
        qelt_reprogram_control_queue_registers(hw, queue);
        status = qelt_aq_get_firmware_version(hw);
    }
    if (status == QELT_SUCCESS) {
        if (hw->skip_api_check || hw->api_major == kSupportedApiMajor) return QELT_SUCCESS;
        status = QELT_UNSUPPORTED_API;
    }
    (void)shut_ring_down(hw, &queue->receive, &queue->receive_lock);
    (void)shut_ring_down(hw, &queue->send, &queue->send_lock);
    destroy_locks(queue);
    return status;
}

qelt_status qelt_shutdown_control_queue(qelt_hw* hw, qelt_cq_info* queue) {
    if (queue->kind == QELT_CQ_KIND_ANNOUNCING && qelt_is_control_queue_programmed(hw, queue)) {
        (void)qelt_aq_shutdown_notice(hw, true);
    }
    (void)shut_ring_down(hw, &queue->send, &queue->send_lock);
    (void)shut_ring_down(hw, &queue->receive, &queue->receive_lock);
    destroy_locks(queue);
    return QELT_SUCCESS;
}

bool qelt_is_control_queue_programmed(qelt_hw* hw, const qelt_cq_info* queue) {
    const qelt_cq_registers& registers = queue->send.registers;
    return registers.length != 0 && registers.length_mask != 0 &&
           (qelt_read_register(hw, registers.length) & registers.length_mask) != 0;
}

bool qelt_is_admin_send_queue_enabled(qelt_hw* hw) {
    return (qelt_read_register(hw, QELT_ADMIN_SEND_LENGTH) & QELT_RING_ENABLE) != 0;
}

void qelt_zero_queue_lengths(qelt_hw* hw, const qelt_cq_info* queue) {
    qelt_write_register(hw, queue->send.registers.length, 0);
    qelt_write_register(hw, queue->receive.registers.length, 0);
    VekDelayMilliseconds(kZeroLengthsPauseMs);
}

qelt_status qelt_send_control_command(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_desc* desc,
                                      void* buffer, uint32_t length,
                                      const qelt_cq_cmd_details* details) {
    qelt_acquire_lock(&queue->send_lock);
    queue->last_send_error = 0;
    qelt_status status = claim_send_slot(hw, queue, length, details);
    if (status == QELT_SUCCESS) status = run_command(hw, queue, desc, buffer, length);
    qelt_release_lock(&queue->send_lock);
    return status;
}

uint16_t qelt_clean_send_queue(qelt_hw* hw, qelt_cq_info* queue) {
    qelt_cq_ring& ring = queue->send;
    if (ring.count == 0) return 0;
    const uint32_t head = qelt_read_register(hw, ring.registers.head);
    if (head >= ring.count) return 0;
    uint16_t slot = ring.next_to_clean;
    for (; slot != head; slot = slot_after(ring, slot)) {
        qelt_debug_print(hw, QELT_DEBUG_DESCRIPTORS, "ntc %d head %d.\n", slot, head);
        if (const qelt_cq_completion completion = ring.details[slot].completion) {
            qelt_cq_desc desc = {};
            (void)read_slot(ring, slot, &desc);
            completion(hw, &desc);
        }
        qelt_set_memory(slot_address(ring, slot), 0, sizeof(qelt_cq_desc), QELT_DMA_MEMORY);
        ring.details[slot] = {};
    }
    ring.next_to_clean = slot;
    return (slot > ring.next_to_use ? 0 : ring.count) + slot - ring.next_to_use - 1;
}

qelt_status qelt_receive_control_event(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_event* event,
                                       uint16_t* pending) {
    event->desc = {};
    event->message_length = 0;
    uint16_t further = 0;
    qelt_acquire_lock(&queue->receive_lock);
    const qelt_status status = receive_event(hw, queue, event, &further);
    qelt_release_lock(&queue->receive_lock);
    if (pending != nullptr) *pending = further;
    return status;
}

void qelt_trace_control_command(qelt_hw* hw, uint64_t category, const qelt_cq_desc* desc,
                                const void* buffer, uint32_t length) {
    if ((category & hw->debug_mask) == 0 || desc == nullptr) return;
    qelt_debug_print(hw, category,
                     "CQ CMD: opcode 0x%04X, flags 0x%04X, datalen 0x%04X, retval 0x%04X\n",
                     desc->opcode, desc->flags, desc->datalen, desc->retval);
    qelt_debug_print(hw, category, "\tcookie (h,l) 0x%08X 0x%08X\n", desc->cookie_high,
                     desc->cookie_low);
    qelt_debug_print(hw, category, "\tparam (0,1)  0x%08X 0x%08X\n", desc->param0, desc->param1);
    qelt_debug_print(hw, category, "\taddr (h,l)   0x%08X 0x%08X\n", desc->addr_high,
                     desc->addr_low);
    if (buffer == nullptr || desc->datalen == 0) return;

    qelt_debug_print(hw, category, "CQ CMD Buffer:\n");
    const uint32_t shown = std::min<uint32_t>(desc->datalen, length);
    for (uint32_t offset = 0; offset < shown; offset += kBytesPerLine) {
        uint8_t b[kBytesPerLine] = {};
        std::memcpy(b, static_cast<const uint8_t*>(buffer) + offset,
                    std::min(kBytesPerLine, shown - offset));
        qelt_debug_print(hw, category,
                         "\t0x%04X  %02X %02X %02X %02X %02X %02X %02X %02X"
                         " %02X %02X %02X %02X %02X %02X %02X %02X\n",
                         offset, b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7], b[8], b[9], b[10],
                         b[11], b[12], b[13], b[14], b[15]);
    }
}
