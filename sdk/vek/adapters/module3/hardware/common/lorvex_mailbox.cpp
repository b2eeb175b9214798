/*
 * Exchanges short messages between a port and its virtual functions through a window of registers
 * and a control register per function. An init function for one side fills the table in
 * hw->mbx.ops, and the general functions at the top dispatch through it. Both sides send alike:
 * take the lock, drop old indications, copy the words, then write the control register, which
 * signals the other side and gives up the lock in one go. The posted variants also wait for the
 * message or its acknowledgement. Those waits need a poll count, which both init functions leave
 * at 0, so posted calls fail until it is set.
 */
#include "module3/hardware/common/lorvex_mailbox.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_glue.h"

namespace {

// A write to either control register without its side's lock bit gives the lock back.
constexpr uint32_t CONTROL_MESSAGE = 1u << 0;
// Bits 0 and 1 mean the same in both sides' control registers; the lock does not, being bit 2 for
// the virtual function and bit 3 for the port.
constexpr uint32_t CONTROL_ACKNOWLEDGE = 1u << 1;

constexpr uint32_t VF_WORDS = 0x200;
constexpr uint32_t VF_CONTROL = 0x2FC;
constexpr uint32_t VF_CONTROL_RESET_DONE = 1u << 7;
constexpr uint32_t VF_CONTROL_RESET_RUNNING = 1u << 6;
constexpr uint32_t VF_CONTROL_PORT_ACKNOWLEDGED = 1u << 5;
constexpr uint32_t VF_CONTROL_PORT_WROTE = 1u << 4;
constexpr uint32_t VF_CONTROL_LOCK = 1u << 2;
// One read of the control register wipes these in the hardware, so whoever reads it must save
// those it was not looking for. The lock and the running reset are live states and stay out.
constexpr uint32_t VF_CONTROL_CLEARED_BY_READING =
    VF_CONTROL_RESET_DONE | VF_CONTROL_PORT_ACKNOWLEDGED | VF_CONTROL_PORT_WROTE;

constexpr uint32_t PF_RESETS(uint32_t index) { return 0x700 + 4 * index; }
constexpr uint32_t PF_RESETS_V129[] = {0x600, 0x1C0};  // for reading only
constexpr uint32_t VFS_PER_RESET_REGISTER = 32;
constexpr uint32_t PF_CAUSES(uint32_t index) { return 0x710 + 4 * index; }
constexpr uint32_t PF_CAUSES_ACKNOWLEDGED = 1u << 16;  // of the register's first function
constexpr uint32_t PF_CAUSES_MESSAGE = 1u << 0;
// A cause register serves 16 functions: messages in the low half, acknowledgements in the high
// half.
constexpr uint32_t VFS_PER_CAUSE_REGISTER = 16;
constexpr uint32_t PF_CONTROL(uint32_t vf) { return 0x4B00 + 4 * vf; }
constexpr uint32_t PF_CONTROL_LOCK = 1u << 3;
// Windows lie 0x40 bytes apart, room for sixteen 32-bit words; function 3 starts at 0x130C0.
constexpr uint32_t PF_WORDS(uint32_t vf) { return 0x1'3000 + 0x40 * vf; }

constexpr uint32_t kVfPollUs = 500;

using CHECK = lorvex_status (*)(lorvex_hw* hw, uint16_t mailbox);

// A side without this check reports that nothing has arrived, whereas Poll takes a missing check
// as success.
lorvex_status Check(lorvex_hw* hw, CHECK check, uint16_t mailbox) {
    return check != nullptr ? check(hw, mailbox) : LORVEX_FAIL_MAILBOX;
}

// The default argument is evaluated where Poll is called, so the trace names the public function
// and not this helper. A poll count of 0 fails at once and without a trace, even when there is no
// check to run. A successful check has already consumed the indication when Poll returns.
lorvex_status Poll(lorvex_hw* hw, CHECK check, uint16_t mailbox, const char* what,
                   const char* function = __builtin_FUNCTION()) {
    if (hw->mbx.poll_count == 0) return LORVEX_FAIL_MAILBOX;
    if (check == nullptr ||
        VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, hw->mbx.poll_count, hw->mbx.poll_delay,
                [&] { return check(hw, mailbox) == LORVEX_SUCCESS; })) {
        return LORVEX_SUCCESS;
    }
    return VekTraceFailure(LORVEX_FAIL_MAILBOX, VEK_TRACE_HARDWARE_CODE,
                           "%s: Polling for VF%d mailbox %s timedout\n", function, mailbox, what);
}

// Only hits are counted, so the many fruitless checks of a poll leave the statistics alone.
lorvex_status Counted(lorvex_status status, uint32_t* counter) {
    if (status == LORVEX_SUCCESS) ++*counter;
    return status;
}

// Does no bounds check of its own: the general functions limit size first. On the port's side a
// longer copy would run into the next function's window.
void ReadWords(lorvex_hw* hw, uint32_t first, uint32_t* message, uint16_t size) {
    for (uint32_t i = 0; i < size; ++i) message[i] = lorvex_read_reg(hw, first + 4 * i);
}

void WriteWords(lorvex_hw* hw, uint32_t first, const uint32_t* message, uint16_t size) {
    for (uint32_t i = 0; i < size; ++i) lorvex_write_reg(hw, first + 4 * i, message[i]);
}

// Resets what both sides share and installs the posted operations; the caller adds the direct ones
// for its side.
void InitEitherSide(lorvex_hw* hw, uint32_t poll_delay) {
    lorvex_mbx_info& mbx = hw->mbx;
    mbx.poll_count = 0;
    mbx.poll_delay = poll_delay;
    mbx.size = LORVEX_MAILBOX_WORDS;
    mbx.messages_sent = mbx.messages_received = mbx.acknowledgements = mbx.requests = mbx.resets =
        0;
    lorvex_set_posted_mbx_ops(hw);
}

bool HasMailboxes(lorvex_mac_type type) {
    return type == lorvex_mac_V129 || type == lorvex_mac_V344 || type == lorvex_mac_V345 ||
           type == lorvex_mac_V345EM_x || type == lorvex_mac_V345EM_a;
}

// The remainder is taken before the shift. For mailbox 18 the register index is 1 and the shift 2,
// so a message is bit 2 and an acknowledgement bit 18 of the register at 0x714.
lorvex_status TestCause(lorvex_hw* hw, uint32_t cause, uint16_t mailbox) {
    if (mailbox >= LORVEX_MAILBOXES) return LORVEX_FAIL_MAILBOX;
    return lorvex_test_vf_cause_bits_pf(hw, cause << mailbox % VFS_PER_CAUSE_REGISTER,
                                        mailbox / VFS_PER_CAUSE_REGISTER);
}

}  // namespace

// ---- Either side

lorvex_status lorvex_read_mbx(lorvex_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox) {
    VekTraceEntry();
    if (hw->mbx.ops.read == nullptr) return LORVEX_FAIL_MAILBOX;
    // An oversized read is shortened without an error, and the rest of the caller's buffer stays
    // as it was. An oversized write is refused instead, since half a message would mislead the
    // receiver.
    return hw->mbx.ops.read(hw, message, std::min(size, hw->mbx.size), mailbox);
}

lorvex_status lorvex_write_mbx(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                               uint16_t mailbox) {
    VekTraceEntry();
    if (size > hw->mbx.size) {
        return VekTraceFailure(LORVEX_FAIL_MAILBOX, VEK_TRACE_HARDWARE_CODE,
                               "%s: Invalid mailbox message size %d\n", __func__, size);
    }
    if (hw->mbx.ops.write == nullptr) return LORVEX_SUCCESS;
    return hw->mbx.ops.write(hw, message, size, mailbox);
}

lorvex_status lorvex_read_posted_mbx(lorvex_hw* hw, uint32_t* message, uint16_t size,
                                     uint16_t mailbox) {
    VekTraceEntry();
    if (hw->mbx.ops.read == nullptr) return LORVEX_FAIL_MAILBOX;
    const lorvex_status status = lorvex_poll_for_msg(hw, mailbox);
    if (status != LORVEX_SUCCESS) return status;
    return hw->mbx.ops.read(hw, message, std::min(size, LORVEX_MAILBOX_WORDS), mailbox);
}

// A poll count of 0 is refused before anything is written, as nobody would wait for the
// acknowledgement. If the wait itself times out, the message has already gone out, so a failure
// here does not mean that it was not sent.
lorvex_status lorvex_write_posted_mbx(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                                      uint16_t mailbox) {
    VekTraceEntry();
    if (hw->mbx.ops.write == nullptr || hw->mbx.poll_count == 0 || size > LORVEX_MAILBOX_WORDS)
        return LORVEX_FAIL_MAILBOX;
    const lorvex_status status = hw->mbx.ops.write(hw, message, size, mailbox);
    return status != LORVEX_SUCCESS ? status : lorvex_poll_for_ack(hw, mailbox);
}

void lorvex_set_posted_mbx_ops(lorvex_hw* hw) {
    hw->mbx.ops.read_posted = lorvex_read_posted_mbx;
    hw->mbx.ops.write_posted = lorvex_write_posted_mbx;
}

// Success means that an event was there, and it uses the event up: asking again fails until the
// next one arrives.
lorvex_status lorvex_check_for_msg(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Check(hw, hw->mbx.ops.check_for_msg, mailbox);
}

lorvex_status lorvex_check_for_ack(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Check(hw, hw->mbx.ops.check_for_ack, mailbox);
}

lorvex_status lorvex_check_for_rst(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Check(hw, hw->mbx.ops.check_for_rst, mailbox);
}

lorvex_status lorvex_poll_for_msg(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Poll(hw, hw->mbx.ops.check_for_msg, mailbox, "message");
}

lorvex_status lorvex_poll_for_ack(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Poll(hw, hw->mbx.ops.check_for_ack, mailbox, "ack");
}

// ---- The virtual function's side

void lorvex_init_mbx_params_vf(lorvex_hw* hw) {
    VekTraceEntry();
    InitEitherSide(hw, kVfPollUs);
    lorvex_mbx_ops& ops = hw->mbx.ops;
    ops.read = lorvex_read_mbx_vf;
    ops.write = lorvex_write_mbx_vf;
    ops.check_for_msg = lorvex_check_for_msg_vf;
    ops.check_for_ack = lorvex_check_for_ack_vf;
    ops.check_for_rst = lorvex_check_for_rst_vf;
}

// Merges the register with the bits saved from earlier reads, then saves the new ones. Code that
// reads the control register directly would lose events another check is waiting for.
uint32_t lorvex_read_vf_mailbox_register(lorvex_hw* hw) {
    const uint32_t control = lorvex_read_reg(hw, VF_CONTROL) | hw->mbx.latched_vf_bits;
    hw->mbx.latched_vf_bits |= control & VF_CONTROL_CLEARED_BY_READING;
    return control;
}

// Any bit of the mask is enough, and all of them are dropped from the saved set. If a read shows
// 0x30, testing for a message takes 0x10 and leaves 0x20 saved, so a later test for the
// acknowledgement still succeeds although the hardware now shows 0.
lorvex_status lorvex_test_mailbox_bits_vf(lorvex_hw* hw, uint32_t mask) {
    const uint32_t control = lorvex_read_vf_mailbox_register(hw);
    hw->mbx.latched_vf_bits &= ~mask;
    return control & mask ? LORVEX_SUCCESS : LORVEX_FAIL_MAILBOX;
}

lorvex_status lorvex_check_for_msg_vf(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Counted(lorvex_test_mailbox_bits_vf(hw, VF_CONTROL_PORT_WROTE), &hw->mbx.requests);
}

lorvex_status lorvex_check_for_ack_vf(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Counted(lorvex_test_mailbox_bits_vf(hw, VF_CONTROL_PORT_ACKNOWLEDGED),
                   &hw->mbx.acknowledgements);
}

// A running reset is not consumed by the test, so for as long as it lasts each check succeeds and
// is counted again.
lorvex_status lorvex_check_for_rst_vf(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Counted(
        lorvex_test_mailbox_bits_vf(hw, VF_CONTROL_RESET_DONE | VF_CONTROL_RESET_RUNNING),
        &hw->mbx.resets);
}

// The write is only a request; the bit reads back as set if it was granted. There is a single
// attempt, and reading back through the saving function keeps events that arrive meanwhile.
lorvex_status lorvex_obtain_mbx_lock_vf(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_write_reg(hw, VF_CONTROL, VF_CONTROL_LOCK);
    return lorvex_read_vf_mailbox_register(hw) & VF_CONTROL_LOCK ? LORVEX_SUCCESS
                                                                 : LORVEX_FAIL_MAILBOX;
}

lorvex_status lorvex_read_mbx_vf(lorvex_hw* hw, uint32_t* message, uint16_t size,
                                 uint16_t mailbox) {
    VekTraceEntry();
    const lorvex_status status = lorvex_obtain_mbx_lock_vf(hw);
    if (status != LORVEX_SUCCESS) return status;
    // The words must be copied before the acknowledgement, which also releases the lock and lets
    // the other side overwrite them.
    ReadWords(hw, VF_WORDS, message, size);
    lorvex_write_reg(hw, VF_CONTROL, CONTROL_ACKNOWLEDGE);
    ++hw->mbx.messages_received;
    return LORVEX_SUCCESS;
}

// A virtual function has a single window, so mailbox goes unused. Old indications discarded here
// still add to the counters of requests and acknowledgements.
lorvex_status lorvex_write_mbx_vf(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                                  uint16_t mailbox) {
    VekTraceEntry();
    const lorvex_status status = lorvex_obtain_mbx_lock_vf(hw);
    if (status != LORVEX_SUCCESS) return status;
    // Indications of an earlier exchange would pass for the answer to this one.
    (void)lorvex_check_for_msg_vf(hw, 0);
    (void)lorvex_check_for_ack_vf(hw, 0);
    WriteWords(hw, VF_WORDS, message, size);
    ++hw->mbx.messages_sent;
    lorvex_write_reg(hw, VF_CONTROL, CONTROL_MESSAGE);
    return LORVEX_SUCCESS;
}

// ---- The port's side

void lorvex_init_mbx_params_pf(lorvex_hw* hw) {
    VekTraceEntry();
    // For other types the whole structure stays untouched, operations included.
    if (!HasMailboxes(hw->mac.type)) return;
    InitEitherSide(hw, 0);
    lorvex_mbx_ops& ops = hw->mbx.ops;
    ops.read = lorvex_read_mbx_pf;
    ops.write = lorvex_write_mbx_pf;
    ops.check_for_msg = lorvex_check_for_msg_pf;
    ops.check_for_ack = lorvex_check_for_ack_pf;
    ops.check_for_rst = lorvex_check_for_rst_pf;
}

// Writing the mask back clears just those bits, leaving the events of the other functions in the
// register. As bits persist until then, this side has no need to save them.
lorvex_status lorvex_test_vf_cause_bits_pf(lorvex_hw* hw, uint32_t mask, uint32_t index) {
    if (!(lorvex_read_reg(hw, PF_CAUSES(index)) & mask)) return LORVEX_FAIL_MAILBOX;
    lorvex_write_reg(hw, PF_CAUSES(index), mask);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_check_for_msg_pf(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Counted(TestCause(hw, PF_CAUSES_MESSAGE, mailbox), &hw->mbx.requests);
}

lorvex_status lorvex_check_for_ack_pf(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    return Counted(TestCause(hw, PF_CAUSES_ACKNOWLEDGED, mailbox), &hw->mbx.acknowledgements);
}

// On the V129 events are read at one address and cleared at another. Mailbox 40 is index 1, bit 8:
// read at 0x1C0 there and at 0x704 elsewhere, but cleared at 0x704 on all types.
lorvex_status lorvex_check_for_rst_pf(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    if (mailbox >= LORVEX_MAILBOXES || !HasMailboxes(hw->mac.type)) return LORVEX_FAIL_MAILBOX;
    const uint32_t index = mailbox / VFS_PER_RESET_REGISTER;
    const uint32_t bit = 1u << mailbox % VFS_PER_RESET_REGISTER;
    const uint32_t events =
        hw->mac.type == lorvex_mac_V129 ? PF_RESETS_V129[index] : PF_RESETS(index);
    if (!(lorvex_read_reg(hw, events) & bit)) return LORVEX_FAIL_MAILBOX;
    lorvex_write_reg(hw, PF_RESETS(index), bit);
    ++hw->mbx.resets;
    return LORVEX_SUCCESS;
}

// Each function has its own lock, so a busy one does not hold up the others. A mailbox out of
// range fails before any register is touched, which also covers the window addresses that the read
// and write below compute.
lorvex_status lorvex_obtain_mbx_lock_pf(lorvex_hw* hw, uint16_t mailbox) {
    VekTraceEntry();
    if (mailbox >= LORVEX_MAILBOXES) return LORVEX_FAIL_MAILBOX;
    lorvex_write_reg(hw, PF_CONTROL(mailbox), PF_CONTROL_LOCK);
    if (lorvex_read_reg(hw, PF_CONTROL(mailbox)) & PF_CONTROL_LOCK) return LORVEX_SUCCESS;
    return VekTraceFailure(LORVEX_FAIL_MAILBOX, VEK_TRACE_HARDWARE_CODE,
                           "%s: Failed to obtain mailbox lock for VF%d\n", __func__, mailbox);
}

lorvex_status lorvex_read_mbx_pf(lorvex_hw* hw, uint32_t* message, uint16_t size,
                                 uint16_t mailbox) {
    VekTraceEntry();
    const lorvex_status status = lorvex_obtain_mbx_lock_pf(hw, mailbox);
    if (status != LORVEX_SUCCESS) return status;
    ReadWords(hw, PF_WORDS(mailbox), message, size);
    lorvex_write_reg(hw, PF_CONTROL(mailbox), CONTROL_ACKNOWLEDGE);
    ++hw->mbx.messages_received;
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_mbx_pf(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                                  uint16_t mailbox) {
    VekTraceEntry();
    const lorvex_status status = lorvex_obtain_mbx_lock_pf(hw, mailbox);
    if (status != LORVEX_SUCCESS) return status;
    // Indications of an earlier exchange would pass for the answer to this one.
    (void)lorvex_check_for_msg_pf(hw, mailbox);
    (void)lorvex_check_for_ack_pf(hw, mailbox);
    // The words go first: the control write announces the message, and the function may read the
    // window from then on.
    WriteWords(hw, PF_WORDS(mailbox), message, size);
    lorvex_write_reg(hw, PF_CONTROL(mailbox), CONTROL_MESSAGE);
    ++hw->mbx.messages_sent;
    return LORVEX_SUCCESS;
}
