// Steps that the resets and initialisations of several sub-families have in common.
// Messages appear under the name of `function`.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint32_t DOVRA_TXDCTL[] = {0x3828, 0x3928};  // transmit descriptor control, by queue
constexpr uint32_t DOVRA_TXDCTL_COUNT_DESCRIPTORS = 0x0040'0000;

// ---- Reset

// A failure is only traced.
void dovra_stop_bus_master(dovra_hw* hw, const char* function = __builtin_FUNCTION());
// Masks the interrupts and stops both directions. Transfers under way take another 10 ms.
void dovra_stop_traffic(dovra_hw* hw, const char* function = __builtin_FUNCTION());
// Through the I/O resource; on an adapter without one, like any other write.
void dovra_write_reg_preferring_io(dovra_hw* hw, uint32_t reg, uint32_t value);
// Masks them, and forgets those that are pending.
void dovra_silence_interrupts(dovra_hw* hw);

// ---- Initialisation

// A failure is only traced.
void dovra_prepare_id_led(dovra_hw* hw, const char* function = __builtin_FUNCTION());
void dovra_zero_multicast_table(dovra_hw* hw, bool flush_each,
                                const char* function = __builtin_FUNCTION());
// Has every descriptor of the queue written back on its own, and sets `further_bits`.
void dovra_write_back_each_descriptor(dovra_hw* hw, uint32_t queue, uint32_t further_bits = 0);

// The last group of counters that a controller has; it has all groups before that one too.
enum class DOVRA_COUNTERS { FRAME_SIZES, ERRORS, MANAGEMENT, INTERRUPTS };
// Begins with dovra_clear_hw_cntrs_base_generic.
void dovra_clear_counters_up_to(dovra_hw* hw, DOVRA_COUNTERS last);
