// The mailboxes between a 10 GbE port and its virtual functions.
// Sizes count 32-bit words. `mailbox` is the virtual function's number on the port's side, 0 to 63,
// and is ignored on the other. Every failure, and a check that finds nothing, is
// LORVEX_FAIL_MAILBOX.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr uint16_t LORVEX_MAILBOX_WORDS = 16;
constexpr uint16_t LORVEX_MAILBOXES = 64;

// ---- Either side, through mbx.ops

// A read is cut to mbx.size, a longer write is refused. A write without an operation succeeds.
lorvex_status lorvex_read_mbx(lorvex_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
lorvex_status lorvex_write_mbx(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                               uint16_t mailbox);
// These wait for the message or its acknowledgement, and fail while mbx.poll_count is 0.
lorvex_status lorvex_read_posted_mbx(lorvex_hw* hw, uint32_t* message, uint16_t size,
                                     uint16_t mailbox);
lorvex_status lorvex_write_posted_mbx(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                                      uint16_t mailbox);
void lorvex_set_posted_mbx_ops(lorvex_hw* hw);
// A check consumes the indication that it finds.
lorvex_status lorvex_check_for_msg(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_check_for_ack(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_check_for_rst(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_poll_for_msg(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_poll_for_ack(lorvex_hw* hw, uint16_t mailbox);

// ---- The virtual function's side

void lorvex_init_mbx_params_vf(lorvex_hw* hw);
// The control register, with the indications that earlier reads have cleared in it.
uint32_t lorvex_read_vf_mailbox_register(lorvex_hw* hw);
lorvex_status lorvex_test_mailbox_bits_vf(lorvex_hw* hw, uint32_t mask);
lorvex_status lorvex_check_for_msg_vf(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_check_for_ack_vf(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_check_for_rst_vf(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_obtain_mbx_lock_vf(lorvex_hw* hw);
lorvex_status lorvex_read_mbx_vf(lorvex_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
lorvex_status lorvex_write_mbx_vf(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                                  uint16_t mailbox);

// ---- The port's side

void lorvex_init_mbx_params_pf(lorvex_hw* hw);  // changes nothing on a V128 or a virtual function
// `index` counts the cause registers, each for 16 virtual functions.
lorvex_status lorvex_test_vf_cause_bits_pf(lorvex_hw* hw, uint32_t mask, uint32_t index);
lorvex_status lorvex_check_for_msg_pf(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_check_for_ack_pf(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_check_for_rst_pf(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_obtain_mbx_lock_pf(lorvex_hw* hw, uint16_t mailbox);
lorvex_status lorvex_read_mbx_pf(lorvex_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
lorvex_status lorvex_write_mbx_pf(lorvex_hw* hw, const uint32_t* message, uint16_t size,
                                  uint16_t mailbox);
