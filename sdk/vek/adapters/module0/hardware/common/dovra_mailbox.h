// The mailbox between a 1 GbE port and its virtual functions.
// Sizes count 32-bit words. `mailbox` is the virtual function's number on the port's side, 0 to 15,
// and 0 on the other. Every failure, and a check that finds nothing, is DOVRA_FAIL_MBX.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint16_t DOVRA_MAILBOX_WORDS = 16;

// ---- Either side, through mbx.ops

// A read is cut to mbx.size_words, a longer write is refused.
dovra_status dovra_read_mbx(dovra_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
dovra_status dovra_write_mbx(dovra_hw* hw, const uint32_t* message, uint16_t size,
                             uint16_t mailbox);
// The same, but waiting for the message or its acknowledgement.
dovra_status dovra_read_posted_mbx(dovra_hw* hw, uint32_t* message, uint16_t size,
                                   uint16_t mailbox);
dovra_status dovra_write_posted_mbx(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                    uint16_t mailbox);
// A check consumes the indication that it finds.
dovra_status dovra_check_for_msg(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_check_for_ack(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_check_for_rst(dovra_hw* hw, uint16_t mailbox);
// A poll that runs out sets mbx.timeout_polls to 0, so that all later ones fail at once.
dovra_status dovra_poll_for_msg(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_poll_for_ack(dovra_hw* hw, uint16_t mailbox);

// ---- Without a mailbox: everything succeeds

void dovra_init_mbx_ops_generic(dovra_hw* hw);
dovra_status dovra_null_mbx_transact(dovra_hw* hw, uint32_t* message, uint16_t size,
                                     uint16_t mailbox);
dovra_status dovra_null_mbx_transact(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                     uint16_t mailbox);
dovra_status dovra_null_mbx_check_for_flag(dovra_hw* hw, uint16_t mailbox);

// ---- The virtual function's side

dovra_status dovra_init_mbx_params_vf(dovra_hw* hw);
// The control register, with the indications that earlier reads have cleared in it.
uint32_t dovra_read_vf_mailbox_bits(dovra_hw* hw);
dovra_status dovra_check_vf_mailbox_bit(dovra_hw* hw, uint32_t mask);
dovra_status dovra_check_for_msg_vf(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_check_for_ack_vf(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_check_for_rst_vf(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_obtain_mbx_lock_vf(dovra_hw* hw);
dovra_status dovra_read_mbx_vf(dovra_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
dovra_status dovra_write_mbx_vf(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                uint16_t mailbox);

// ---- The port's side

dovra_status dovra_init_mbx_params_pf(dovra_hw* hw);  // changes nothing but on K366, K475 and K476
dovra_status dovra_check_pf_mailbox_cause(dovra_hw* hw, uint32_t mask);
dovra_status dovra_check_for_msg_pf(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_check_for_ack_pf(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_check_for_rst_pf(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_obtain_mbx_lock_pf(dovra_hw* hw, uint16_t mailbox);
dovra_status dovra_read_mbx_pf(dovra_hw* hw, uint32_t* message, uint16_t size, uint16_t mailbox);
dovra_status dovra_write_mbx_pf(dovra_hw* hw, const uint32_t* message, uint16_t size,
                                uint16_t mailbox);
