// The admin queue: a send ring for commands to the firmware and a receive ring for its events.
// Start it before any send or receive and stop it last. With aq.tools_queue set, the caller holds
// the tools admin queue around everything that reaches the firmware.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_descriptor.h"
#include "module5/hardware/brenq_hw.h"

// The firmware API that this code was written for.
constexpr uint16_t BRENQ_API_MAJOR = 1;
constexpr uint16_t BRENQ_API_MINOR = 5;

// Options of one command. None, or all zeros: wait for the firmware, change nothing.
struct brenq_aq_cmd_details {
    void (*callback)(brenq_hw* hw, brenq_aq_desc* desc);  // called when the slot is reclaimed
    uint64_t cookie;
    uint16_t flags_to_set;
    uint16_t flags_to_clear;
    bool asynchronous;         // do not wait
    bool postpone;             // do not even tell the firmware yet; needs `asynchronous`
    brenq_aq_desc* writeback;  // receives the slot's descriptor as it was last read
};

struct brenq_arq_event {
    brenq_aq_desc desc;
    uint16_t message_length;  // out: at most buffer_length
    uint16_t buffer_length;   // in
    void* buffer;             // in; may be null
};

// Starts both rings with the sizes in hw->aq, reads the firmware's and the NVM's versions and
// gives back an NVM lock that an earlier program may have left. After a failure the queue is
// stopped, except after BRENQ_WRONG_STATE: it was running and still is.
brenq_status brenq_adminq_start(brenq_hw* hw);
// Always succeeds. It leaves the registers of the tools queue to whoever took that queue.
brenq_status brenq_adminq_stop(brenq_hw* hw);
// Programs the registers anew from the running rings, which lose what they held.
brenq_status brenq_adminq_reprogram(brenq_hw* hw);
// Clears both length registers; the rings keep their memory.
void brenq_adminq_disable(brenq_hw* hw);
// Whether the send ring's length register has its enable bit set, by whomever.
bool brenq_adminq_send_queue_enabled(brenq_hw* hw);

// Sends one command. Once the firmware has completed it, also with BRENQ_AQ_FAILED, *desc and the
// `size` bytes of the buffer hold what it wrote back. The flags of a buffer are the caller's job.
brenq_status brenq_send_aq_command(brenq_hw* hw, brenq_aq_desc* desc, void* buffer, uint16_t size,
                                   const brenq_aq_cmd_details* details);
// The same, always through the ring and never through the base driver.
brenq_status brenq_adminq_post_command(brenq_hw* hw, brenq_aq_desc* desc, void* buffer,
                                       uint16_t size, const brenq_aq_cmd_details* details);

// For command builders: a command without a buffer, and one whose buffer flags are added here.
// A size that 16 bits cannot hold gives BRENQ_TOO_LARGE.
brenq_status brenq_aq_send(brenq_hw* hw, brenq_aq_desc* desc, const brenq_aq_cmd_details* details);
brenq_status brenq_aq_send_buffer(brenq_hw* hw, brenq_aq_desc* desc, brenq_aq_direction direction,
                                  void* buffer, uint64_t size, const brenq_aq_cmd_details* details);
// To the firmware, from data that must stay as they are: nothing is copied back into them.
brenq_status brenq_aq_send_data(brenq_hw* hw, brenq_aq_desc* desc, const void* data, uint64_t size,
                                const brenq_aq_cmd_details* details);
// A command without buffer and results.
brenq_status brenq_aq_execute(brenq_hw* hw, uint16_t opcode,
                              std::initializer_list<brenq_aq_parameter> parameters,
                              const brenq_aq_cmd_details* details);

// Whether the firmware has taken every command that was posted.
bool brenq_adminq_send_done(brenq_hw* hw);
// Frees the slots that the firmware is done with; returns the free slots, 0 of a stopped queue.
uint16_t brenq_adminq_reclaim_send_ring(brenq_hw* hw);

// Takes one event. BRENQ_AQ_FAILED delivers it too: it carried the error flag. *pending (may be
// null) receives the events still waiting, except with BRENQ_QUEUE_UNUSABLE.
brenq_status brenq_arq_receive_element(brenq_hw* hw, brenq_arq_event* event, uint16_t* pending);
// Drops all events that wait.
void brenq_arq_drain(brenq_hw* hw);
// The same when they take half of the ring or more. A full one would lose the next event, and the
// link may change meanwhile.
void brenq_arq_make_room(brenq_hw* hw);

// Traces a descriptor and its buffer (may be null) when the mask meets hw->debug_mask.
void brenq_dump_aq_descriptor(brenq_hw* hw, uint32_t mask, const brenq_aq_desc* desc,
                              const void* buffer, uint16_t buffer_length);

// The steps of start and stop, for a virtual function, which has registers of its own.
// An allocation that fails leaves nothing of its own behind; a free accepts what is free already.
// The receive ring comes before its buffers, whose allocation arms the slots.
void brenq_adminq_select_registers(brenq_hw* hw);
brenq_status brenq_adminq_alloc_send_ring(brenq_hw* hw);
brenq_status brenq_adminq_alloc_receive_ring(brenq_hw* hw);
brenq_status brenq_adminq_alloc_send_buffers(brenq_hw* hw);
brenq_status brenq_adminq_alloc_receive_buffers(brenq_hw* hw);
void brenq_adminq_free_send_ring(brenq_hw* hw);
void brenq_adminq_free_receive_ring(brenq_hw* hw);
void brenq_adminq_free_send_buffers(brenq_hw* hw);
void brenq_adminq_free_receive_buffers(brenq_hw* hw);
brenq_status brenq_adminq_program_send_queue(brenq_hw* hw);
brenq_status brenq_adminq_program_receive_queue(brenq_hw* hw);
brenq_status brenq_adminq_start_send_queue(brenq_hw* hw);
brenq_status brenq_adminq_start_receive_queue(brenq_hw* hw);
brenq_status brenq_adminq_stop_send_queue(brenq_hw* hw);
brenq_status brenq_adminq_stop_receive_queue(brenq_hw* hw);
