// The start of the 100 GbE hardware code, and the controller's resets.
#pragma once
#include <cstdint>

#include "module7/hardware/qelt_hw.h"

// Needs the record's adapter and IDs. After QELT_NVM_BLANK the record is complete all the same.
qelt_status qelt_init_hw(qelt_hw* hw);
qelt_status qelt_set_mac_type(qelt_hw* hw);
bool qelt_is_control_queue_absent(const qelt_hw* hw);

enum qelt_reset_kind : uint32_t {
    QELT_RESET_FUNCTION,
    QELT_RESET_CORE,
    QELT_RESET_GLOBAL,
    QELT_RESET_EMP,
};

// Only a function reset is waited for. The control queue is the caller's to stop and start.
qelt_status qelt_reset(qelt_hw* hw, qelt_reset_kind kind);
// Waits for a reset that is under way; when there is none, resets the function.
qelt_status qelt_poll_reset_done(qelt_hw* hw);
