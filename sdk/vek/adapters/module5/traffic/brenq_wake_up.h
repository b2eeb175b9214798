// What wakes the computer, and what would have.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// As a kind of filter, and as a reason in the status.
constexpr uint32_t BRENQ_WAKE_ON_LINK_CHANGE = 1;
constexpr uint32_t BRENQ_WAKE_ON_MAGIC_PACKET = 2;
constexpr uint32_t BRENQ_WAKE_ON_ANYTHING = 0xF00FF;  // as a kind only

// Any other kind counts as the first.
VEK_STATUS _VekBrenqSetWakeUpFilter(VEK_ADAPTER_HANDLE handle, uint32_t kind);
VEK_STATUS _VekBrenqClearWakeUpStatus(VEK_ADAPTER_HANDLE handle);
// Adds the reasons to those that *reasons holds already.
VEK_STATUS _VekBrenqGetWakeUpStatus(VEK_ADAPTER_HANDLE handle, uint32_t* reasons);
