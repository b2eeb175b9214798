/*
 * Passes messages between a virtual function (VF) and the physical function (PF) through shared
 * buffers and handshake bits. dovra_init_mbx_params_vf or dovra_init_mbx_params_pf installs one
 * side's functions in hw->mbx.ops, through which the general calls then go. A sender takes the
 * buffer, drops old indications, writes the words and signals; a receiver takes the buffer, copies
 * the words and acknowledges. The posted calls also wait for the other side, as long as
 * timeout_polls is not zero: it starts at zero, and a timeout sets it back to zero.
 */
#include "module0/hardware/common/dovra_mailbox.h"

#include <algorithm>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac_defaults.h"

namespace {

constexpr uint32_t MESSAGE_WORDS = 0x0800;  // on the port, the buffers follow each other

constexpr uint32_t VF_CONTROL = 0x0C40;
constexpr uint32_t VF_RESET_DONE = 0x80;
constexpr uint32_t VF_RESET_RUNNING = 0x40;
constexpr uint32_t VF_GOT_ACKNOWLEDGE = 0x20;
constexpr uint32_t VF_GOT_MESSAGE = 0x10;
// The hardware forgets these once they are read, so dovra_read_vf_mailbox_bits has to remember
// them.
constexpr uint32_t VF_CLEARED_BY_READING = VF_RESET_DONE | VF_GOT_ACKNOWLEDGE | VF_GOT_MESSAGE;
constexpr uint32_t VF_OWNS_BUFFER = 0x04;

constexpr uint32_t PF_CONTROLS = 0x0C00;
constexpr uint32_t PF_OWNS_BUFFER = 0x08;

// In both control registers; either write also gives the buffer back.
constexpr uint32_t SEND_ACKNOWLEDGE = 0x02;
constexpr uint32_t SEND_MESSAGE = 0x01;

constexpr uint32_t PF_CAUSES = 0x0C80;  // this and the next are cleared by writing 1
// Acknowledgements use the upper half and messages the lower, one bit for each mailbox: mailbox 3
// has 0x8'0000 and 0x8.
constexpr uint32_t PF_FIRST_ACKNOWLEDGE = 0x1'0000;
constexpr uint32_t PF_FIRST_MESSAGE = 0x1;
constexpr uint32_t PF_RESETS = 0x0C88;
constexpr uint16_t PF_MAILBOXES = 16;

constexpr uint32_t kLockAttempts = 11;
constexpr uint32_t kLockPauseUs = 1'000;
constexpr uint32_t kVfPollPauseUs = 500;

using CHECK = dovra_status (*)(dovra_hw* hw, uint16_t mailbox);

dovra_status StatusOf(bool success) { return success ? DOVRA_SUCCESS : DOVRA_FAIL_MBX; }

// A missing check is a failure here, whereas Poll takes it as success.
dovra_status Check(dovra_hw* hw, CHECK check, uint16_t mailbox) {
    return check != nullptr ? check(hw, mailbox) : DOVRA_FAIL_MBX;
}

dovra_status Poll(dovra_hw* hw, CHECK check, uint16_t mailbox) {
    if (hw->mbx.timeout_polls == 0) return DOVRA_FAIL_MBX;
    if (check == nullptr) return DOVRA_SUCCESS;
    const bool seen =
        VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, hw->mbx.timeout_polls, hw->mbx.poll_delay_us,
                [&] { return check(hw, mailbox) == DOVRA_SUCCESS; });
    // After one timeout, later posted calls fail at once and do not wait again, until
    // timeout_polls is given a new value.
    if (!seen) hw->mbx.timeout_polls = 0;
    return StatusOf(seen);
}

// Counts successes only, so a poll that looks many times adds one at most.
dovra_status Count(dovra_status status, uint32_t* counter) {
    if (status == DOVRA_SUCCESS) ++*counter;
    return status;
}

dovra_status TakeBits(dovra_hw* hw, uint32_t reg, uint32_t mask) {
    if ((dovra_read_reg(hw, reg) & mask) == 0) return DOVRA_FAIL_MBX;
    // Writes the mask, not the value read: writing the value back would also clear what other
    // mailboxes have pending.
    dovra_write_reg(hw, reg, mask);
    return DOVRA_SUCCESS;
}

// The size is not checked here. Beyond DOVRA_MAILBOX_WORDS the loop would run into the next
// mailbox's buffer, so dovra_read_mbx and the other general calls limit it first.
void ReadBuffer(dovra_hw* hw, uint16_t buffer, uint32_t* message, uint16_t size) {
    for (uint32_t i = 0; i < size; ++i) {
        message[i] = dovra_read_reg_array(hw, MESSAGE_WORDS, buffer * DOVRA_MAILBOX_WORDS + i);
    }
}

void WriteBuffer(dovra_hw* hw, uint16_t buffer, const uint32_t* message, uint16_t size) {
    for (uint32_t i = 0; i < size; ++i) {
        dovra_write_reg_array(hw, MESSAGE_WORDS, buffer * DOVRA_MAILBOX_WORDS + i, message[i]);
    }
}

void InitParams(dovra_mbx_info* mbx, uint32_t poll_delay_us) {
    mbx->ops.read_posted = dovra_read_posted_mbx;
    mbx->ops.write_posted = dovra_write_posted_mbx;
    mbx->messages_sent = mbx->messages_received = 0;
    mbx->acks_seen = mbx->requests_seen = mbx->resets_seen = 0;
    // Posted calls fail until the caller stores a number of polls.
    mbx->timeout_polls = 0;
    mbx->poll_delay_us = poll_delay_us;
    mbx->size_words = DOVRA_MAILBOX_WORDS;
}

}  // namespace

dovra_status dovra_read_mbx(dovra_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox) {
    VekTraceEntry();
    if (hw->mbx.ops.read == nullptr) return DOVRA_FAIL_MBX;
    // A longer request is cut to the mailbox size without notice; the rest of the caller's array
    // stays unwritten.
    return hw->mbx.ops.read(hw, message, std::min(size, hw->mbx.size_words), mailbox);
}

dovra_status dovra_write_mbx(dovra_hw* hw, const uint32_t* message, uint16_t size,
                             uint16_t mailbox) {
    VekTraceEntry();
    // A message that is too long is refused, not cut, since the receiver could not tell that its
    // end is missing.
    if (size > hw->mbx.size_words) return DOVRA_FAIL_MBX;
    // A missing write counts as success, while a missing read above is a failure.
    if (hw->mbx.ops.write == nullptr) return DOVRA_SUCCESS;
    return hw->mbx.ops.write(hw, message, size, mailbox);
}

dovra_status dovra_read_posted_mbx(dovra_hw* hw, uint32_t* message, uint16_t size,
                                   uint16_t mailbox) {
    VekTraceEntry();
    if (hw->mbx.ops.read == nullptr) return DOVRA_FAIL_MBX;
    // Without a message in time, the buffer is not touched and the caller's array stays as it was.
    const dovra_status status = dovra_poll_for_msg(hw, mailbox);
    if (status != DOVRA_SUCCESS) return status;
    return hw->mbx.ops.read(hw, message, std::min(size, hw->mbx.size_words), mailbox);
}

dovra_status dovra_write_posted_mbx(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                    uint16_t mailbox) {
    VekTraceEntry();
    const dovra_mbx_info& mbx = hw->mbx;
    // Checked before the write, so that nothing is sent when no acknowledgement could be waited
    // for.
    if (mbx.ops.write == nullptr || mbx.timeout_polls == 0 || size > mbx.size_words)
        return DOVRA_FAIL_MBX;
    const dovra_status status = mbx.ops.write(hw, message, size, mailbox);
    // A failure of the wait comes after the message has gone out, so the other side may still have
    // received it.
    return status != DOVRA_SUCCESS ? status : dovra_poll_for_ack(hw, mailbox);
}

dovra_status dovra_check_for_msg(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Check(hw, hw->mbx.ops.check_for_msg, mailbox);
}

dovra_status dovra_check_for_ack(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Check(hw, hw->mbx.ops.check_for_ack, mailbox);
}

dovra_status dovra_check_for_rst(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Check(hw, hw->mbx.ops.check_for_rst, mailbox);
}

dovra_status dovra_poll_for_msg(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Poll(hw, hw->mbx.ops.check_for_msg, mailbox);
}

dovra_status dovra_poll_for_ack(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Poll(hw, hw->mbx.ops.check_for_ack, mailbox);
}

void dovra_init_mbx_ops_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_mbx_ops& ops = hw->mbx.ops;
    ops.init_mbx_params = dovra_null_ops_generic;
    // The slot's type selects the overload: read takes a writable message, write a const one.
    ops.read = dovra_null_mbx_transact;
    ops.write = dovra_null_mbx_transact;
    ops.read_posted = dovra_read_posted_mbx;
    ops.write_posted = dovra_write_posted_mbx;
    // Reports success at once, so a poll through these defaults ends with its first check.
    ops.check_for_msg = dovra_null_mbx_check_for_flag;
    ops.check_for_ack = dovra_null_mbx_check_for_flag;
    ops.check_for_rst = dovra_null_mbx_check_for_flag;
}

// Success without filling the message, whose contents remain the caller's.
dovra_status dovra_null_mbx_transact(dovra_hw* hw, uint32_t* message, uint16_t size,
                                     uint16_t mailbox) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_null_mbx_transact(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                     uint16_t mailbox) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_null_mbx_check_for_flag(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

// The functions installed here ignore their mailbox argument, because a VF sees a single buffer.
dovra_status dovra_init_mbx_params_vf(dovra_hw* hw) {
    VekTraceEntry();
    InitParams(&hw->mbx, kVfPollPauseUs);
    dovra_mbx_ops& ops = hw->mbx.ops;
    ops.read = dovra_read_mbx_vf;
    ops.write = dovra_write_mbx_vf;
    ops.check_for_msg = dovra_check_for_msg_vf;
    ops.check_for_ack = dovra_check_for_ack_vf;
    ops.check_for_rst = dovra_check_for_rst_vf;
    return DOVRA_SUCCESS;
}

// Any read of the control register may swallow an indication that someone else is waiting for, so
// the code reads it through here. If a check for an acknowledgement reads 0x30, both bits are
// kept; the check then uses up 0x20, and 0x10 is still there for the next message check.
uint32_t dovra_read_vf_mailbox_bits(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t& kept = hw->dev_spec.vf.vf_mailbox_bits;
    const uint32_t control = dovra_read_reg(hw, VF_CONTROL);
    kept |= control & VF_CLEARED_BY_READING;
    return control | kept;
}

dovra_status dovra_check_vf_mailbox_bit(dovra_hw* hw, uint32_t mask) {
    VekTraceEntry();
    const uint32_t bits = dovra_read_vf_mailbox_bits(hw);
    // Has to follow the read, which would otherwise store the bit again. Just the bits asked for
    // are forgotten.
    hw->dev_spec.vf.vf_mailbox_bits &= ~mask;
    return StatusOf(bits & mask);
}

dovra_status dovra_check_for_msg_vf(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Count(dovra_check_vf_mailbox_bit(hw, VF_GOT_MESSAGE), &hw->mbx.requests_seen);
}

dovra_status dovra_check_for_ack_vf(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Count(dovra_check_vf_mailbox_bit(hw, VF_GOT_ACKNOWLEDGE), &hw->mbx.acks_seen);
}

// The running bit is not remembered, so each check that finds it set counts a further reset.
dovra_status dovra_check_for_rst_vf(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Count(dovra_check_vf_mailbox_bit(hw, VF_RESET_RUNNING | VF_RESET_DONE),
                 &hw->mbx.resets_seen);
}

dovra_status dovra_obtain_mbx_lock_vf(dovra_hw* hw) {
    VekTraceEntry();
    return StatusOf(VekPoll(POLL_ORDER::READ_THEN_PAUSE, kLockAttempts, kLockPauseUs, [&] {
        // The write is a request. The read back tells whether it was granted, and goes through the
        // remembering function so that an arriving message is not lost.
        dovra_write_reg(hw, VF_CONTROL, VF_OWNS_BUFFER);
        return dovra_read_vf_mailbox_bits(hw) & VF_OWNS_BUFFER;
    }));
}

dovra_status dovra_read_mbx_vf(dovra_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox) {
    VekTraceEntry();
    const dovra_status status = dovra_obtain_mbx_lock_vf(hw);
    if (status != DOVRA_SUCCESS) return status;
    ReadBuffer(hw, 0, message, size);
    // Must follow the copy: it also gives the buffer back, after which the PF may overwrite the
    // words.
    dovra_write_reg(hw, VF_CONTROL, SEND_ACKNOWLEDGE);
    ++hw->mbx.messages_received;
    return DOVRA_SUCCESS;
}

// The two checks after the lock are made to discard. They still raise their counters when they
// find something, and a message the PF had announced is forgotten.
dovra_status dovra_write_mbx_vf(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                uint16_t mailbox) {
    VekTraceEntry();
    const dovra_status status = dovra_obtain_mbx_lock_vf(hw);
    if (status != DOVRA_SUCCESS) return status;
    // Old indications must not pass for answers to this message.
    (void)dovra_check_for_msg_vf(hw, 0);
    (void)dovra_check_for_ack_vf(hw, 0);
    WriteBuffer(hw, 0, message, size);
    ++hw->mbx.messages_sent;
    // The signal comes last, since it hands the buffer over and the words must be complete by
    // then.
    dovra_write_reg(hw, VF_CONTROL, SEND_MESSAGE);
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_mbx_params_pf(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_mac_type type = hw->mac.type;
    // Other controllers keep the operations they have, and the call still succeeds.
    if (type != dovra_K366 && type != dovra_K475 && type != dovra_K476) return DOVRA_SUCCESS;
    // With a delay of 0, polls follow each other without a pause unless the caller sets
    // poll_delay_us.
    InitParams(&hw->mbx, 0);
    dovra_mbx_ops& ops = hw->mbx.ops;
    ops.read = dovra_read_mbx_pf;
    ops.write = dovra_write_mbx_pf;
    ops.check_for_msg = dovra_check_for_msg_pf;
    ops.check_for_ack = dovra_check_for_ack_pf;
    ops.check_for_rst = dovra_check_for_rst_pf;
    return DOVRA_SUCCESS;
}

dovra_status dovra_check_pf_mailbox_cause(dovra_hw* hw, uint32_t mask) {
    VekTraceEntry();
    return TakeBits(hw, PF_CAUSES, mask);
}

dovra_status dovra_check_for_msg_pf(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    // Mailbox 16 would shift the message bit to 0x1'0000, which is the acknowledgement of mailbox
    // 0.
    if (mailbox >= PF_MAILBOXES) return DOVRA_FAIL_MBX;
    return Count(dovra_check_pf_mailbox_cause(hw, PF_FIRST_MESSAGE << mailbox),
                 &hw->mbx.requests_seen);
}

dovra_status dovra_check_for_ack_pf(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    // From mailbox 16 on, the shift would push the bit out of the register.
    if (mailbox >= PF_MAILBOXES) return DOVRA_FAIL_MBX;
    return Count(dovra_check_pf_mailbox_cause(hw, PF_FIRST_ACKNOWLEDGE << mailbox),
                 &hw->mbx.acks_seen);
}

dovra_status dovra_check_for_rst_pf(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    if (mailbox >= PF_MAILBOXES) return DOVRA_FAIL_MBX;
    // Resets have a register of their own, with one bit for each VF starting at bit 0.
    return Count(TakeBits(hw, PF_RESETS, 1u << mailbox), &hw->mbx.resets_seen);
}

// Works like the VF's lock, but on the control register of the given mailbox. There is no pause
// after the last attempt, so a refusal takes about 10 ms.
dovra_status dovra_obtain_mbx_lock_pf(dovra_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    if (mailbox >= PF_MAILBOXES) return DOVRA_FAIL_MBX;
    return StatusOf(VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kLockAttempts, kLockPauseUs, [&] {
        dovra_write_reg_array(hw, PF_CONTROLS, mailbox, PF_OWNS_BUFFER);
        return dovra_read_reg_array(hw, PF_CONTROLS, mailbox) & PF_OWNS_BUFFER;
    }));
}

dovra_status dovra_read_mbx_pf(dovra_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox) {
    VekTraceEntry();
    // Also rejects a mailbox number out of range, before any buffer is read.
    const dovra_status status = dovra_obtain_mbx_lock_pf(hw, mailbox);
    if (status != DOVRA_SUCCESS) return status;
    ReadBuffer(hw, mailbox, message, size);
    // Ends our ownership as well, because this write leaves PF_OWNS_BUFFER out.
    dovra_write_reg_array(hw, PF_CONTROLS, mailbox, SEND_ACKNOWLEDGE);
    ++hw->mbx.messages_received;
    return DOVRA_SUCCESS;
}

dovra_status dovra_write_mbx_pf(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                uint16_t mailbox) {
    VekTraceEntry();
    // Old indications are dropped while the buffer is held, before the new message can be
    // answered.
    const dovra_status status = dovra_obtain_mbx_lock_pf(hw, mailbox);
    if (status != DOVRA_SUCCESS) return status;
    (void)dovra_check_for_msg_pf(hw, mailbox);
    (void)dovra_check_for_ack_pf(hw, mailbox);
    WriteBuffer(hw, mailbox, message, size);
    // As on the VF's side, the words have to be in place before this signal releases the buffer.
    dovra_write_reg_array(hw, PF_CONTROLS, mailbox, SEND_MESSAGE);
    ++hw->mbx.messages_sent;
    return DOVRA_SUCCESS;
}
