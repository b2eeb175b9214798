// The control queue: a ring of commands for the firmware, and one of events from it.
// Completion is found by polling; nothing here uses interrupts.
#pragma once
#include <cstdint>

#include "module7/hardware/qelt_hw.h"

// ---- Descriptors

constexpr uint16_t QELT_CQ_FLAG_DEFAULT = 0x2000;  // on every command
constexpr uint16_t QELT_CQ_FLAG_BUFFER = 0x1000;
constexpr uint16_t QELT_CQ_FLAG_FIRMWARE_READS = 0x0400;
constexpr uint16_t QELT_CQ_FLAG_LARGE_BUFFER = 0x0200;
constexpr uint16_t QELT_CQ_FLAG_ERROR = 0x0004;

constexpr uint32_t QELT_CQ_RETVAL_READ_ONLY = 1;
constexpr uint32_t QELT_CQ_RETVAL_BUSY = 12;

// A field of a descriptor by its first byte and its size, which is 4 at most.
struct qelt_cq_field {
    uint8_t at;
    uint8_t size;
};
uint32_t qelt_get_field(const qelt_cq_desc& desc, qelt_cq_field field);
void qelt_put_field(qelt_cq_desc* desc, qelt_cq_field field, uint32_t value);

void qelt_init_control_descriptor(qelt_cq_desc* desc, uint16_t opcode);

struct qelt_cq_event {
    qelt_cq_desc desc;
    uint16_t message_length;  // cut to the capacity
    uint16_t capacity;        // of the buffer
    void* buffer;             // may be null
};

// ---- Set-up and shutdown. After a failure nothing stays allocated.

// These three do nothing for the device without a control queue.
qelt_status qelt_init_admin_queue(qelt_hw* hw);
qelt_status qelt_shutdown_admin_queue(qelt_hw* hw);
void qelt_set_mailbox_queue_registers(qelt_hw* hw);

void qelt_set_admin_queue_registers(qelt_hw* hw);
qelt_status qelt_init_control_queue_rings(qelt_hw* hw, qelt_cq_info* queue);
qelt_status qelt_init_send_queue(qelt_hw* hw, qelt_cq_info* queue);
qelt_status qelt_init_receive_queue(qelt_hw* hw, qelt_cq_info* queue);
// Asks the admin queue for the firmware's version, and shuts it down after a failure.
qelt_status qelt_check_firmware_api(qelt_hw* hw);
// Starts both rings of a queue that is set up anew; what stood in them is lost.
void qelt_reprogram_control_queue_registers(qelt_hw* hw, qelt_cq_info* queue);
qelt_status qelt_shutdown_control_queue(qelt_hw* hw, qelt_cq_info* queue);

bool qelt_is_control_queue_programmed(qelt_hw* hw, const qelt_cq_info* queue);
bool qelt_is_admin_send_queue_enabled(qelt_hw* hw);
void qelt_zero_queue_lengths(qelt_hw* hw, const qelt_cq_info* queue);

// ---- Commands and events

// Descriptor and buffer are written back when the firmware has answered, also with an error.
// `buffer` and `details` may be null.
qelt_status qelt_send_control_command(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_desc* desc,
                                      void* buffer, uint32_t length,
                                      const qelt_cq_cmd_details* details);

// Reclaims the slots that the firmware has passed, and returns how many are free: none for a ring
// that is not set up or whose head lies beyond it.
uint16_t qelt_clean_send_queue(qelt_hw* hw, qelt_cq_info* queue);

// With QELT_CQ_FAILED the event is delivered too. `pending`, the count of further events, may be
// null.
qelt_status qelt_receive_control_event(qelt_hw* hw, qelt_cq_info* queue, qelt_cq_event* event,
                                       uint16_t* pending);

void qelt_trace_control_command(qelt_hw* hw, uint64_t category, const qelt_cq_desc* desc,
                                const void* buffer, uint32_t length);

// The flags that announce a buffer of this length.
constexpr uint16_t qelt_buffer_flags(uint32_t length) {
    constexpr uint32_t kSmallBufferLimit = 512;
    return QELT_CQ_FLAG_BUFFER | (length > kSmallBufferLimit ? QELT_CQ_FLAG_LARGE_BUFFER : 0);
}
