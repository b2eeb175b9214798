// What a driver does for the first revisions of K301 and K307 while it runs them. On other types
// these routines do nothing.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// ---- K307: a long frame must not wrap far around the end of the transmit FIFO

// Before a frame of `length` bytes is queued. DOVRA_FAIL_FIFO: hold it back and ask again.
dovra_status dovra_fifo_workaround_K307(dovra_hw* hw, uint16_t length);
// After it was queued.
void dovra_update_tx_fifo_head_K307(dovra_hw* hw, uint32_t length);

// ---- K301 and K307: a link that stays down after a parallel detection fault

void dovra_set_ttl_workaround_state_K301(dovra_hw* hw, bool state);
bool dovra_ttl_workaround_enabled_K301(dovra_hw* hw);
// To be called periodically.
dovra_status dovra_ovq_ttl_workaround_K307(dovra_hw* hw);
