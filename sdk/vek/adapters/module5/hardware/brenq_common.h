// Recognising a controller, setting up its hardware structure, and bringing a function into a
// known state.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"
#include "vek/registers.h"

// From the vendor and device ID alone. An unknown device of the maker is no failure: it becomes
// BRENQ_MAC_UNRECOGNISED.
brenq_status brenq_set_mac_type(brenq_hw* hw);
// After BRENQ_BLANK_NVM the structure is complete as well. BRENQ_FAILED: the registers that tell
// the port, the function or the NVM's size cannot be read.
brenq_status brenq_init_shared_code(brenq_hw* hw);

struct brenq_poll_result {
    bool reached;
    uint32_t polls;  // reads made
    uint32_t value;  // of the whole register, at the last of them
};

// Reads at most `polls` times, with a pause after each miss, until the field holds `bits`.
brenq_poll_result brenq_poll_register(brenq_hw* hw, uint32_t offset, BIT_FIELD field, uint32_t bits,
                                      uint32_t polls, uint32_t pause_ms);

// Waits for a global reset that is under way, else resets the function. Either way the registers
// of its admin queue are cleared.
brenq_status brenq_pf_reset(brenq_hw* hw);
// Switches off the interrupts and queues of the function and the interrupts of its VFs.
void brenq_quiesce_hw(brenq_hw* hw);
void brenq_leave_pxe_mode(brenq_hw* hw);
// Writes the hardware's defaults; BRENQ_FAILED when the controller has not loaded its NVM.
brenq_status brenq_configure_hw(brenq_hw* hw);

// Announces that a transmit queue, counted from the function's first, is about to be disabled;
// `enable` takes that back.
void brenq_set_tx_queue_predisable(brenq_hw* hw, uint32_t queue, bool enable);
// The same for a queue counted over the whole controller.
void brenq_set_absolute_tx_queue_predisable(brenq_hw* hw, uint32_t absolute_queue, bool enable);

// Receive-control registers belong to the firmware from API 1.5 on. Where it is older or the
// command fails, the register is accessed directly.
uint32_t brenq_read_rx_control(brenq_hw* hw, uint32_t offset);
void brenq_write_rx_control(brenq_hw* hw, uint32_t offset, uint32_t value);

// Whether the firmware's API has at least this version.
bool brenq_api_is_at_least(const brenq_hw* hw, uint16_t major, uint16_t minor);

uint64_t brenq_align_512(uint64_t size);
// Bytes of host memory cache for these objects; each kind starts at a multiple of 512.
uint64_t brenq_lan_hmc_total_size(uint32_t tx_contexts, uint32_t rx_contexts,
                                  uint32_t fcoe_contexts, uint32_t fcoe_filters);
