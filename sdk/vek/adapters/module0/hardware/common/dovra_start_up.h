// Steps that the resets and initialisations of several sub-families have in common.
// Messages appear under the name of `function`.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint32_t DOVRA_EECD_WIDE_ADDRESS = 0x0400;  // from the K301 on

constexpr uint32_t DOVRA_TXDCTL[] = {0x3828, 0x3928};  // transmit descriptor control, by queue
constexpr uint32_t DOVRA_TXDCTL_COUNT_DESCRIPTORS = 0x0040'0000;

constexpr uint32_t DOVRA_TARC[] = {0x3840, 0x3940};         // transmit arbitration, by queue
constexpr uint32_t DOVRA_TARC_MUST_BE_CLEAR = 0x7800'0000;  // in the first

constexpr uint32_t DOVRA_RFCTL = 0x5008;  // receive filter control
constexpr uint32_t DOVRA_RFCTL_IGNORE_IPV6_EXTENSIONS = 0x0003'0000;

// ---- Set-up

// The kind and timing of an SPI EEPROM, and its addressing by nvm.override or else by `eecd`.
void dovra_set_spi_addressing(dovra_hw* hw, uint32_t eecd);
// For the controllers that have a size code in DOVRA_EECD.
uint16_t dovra_spi_word_size(uint32_t eecd);

// ---- Reset

// A failure is only traced.
void dovra_stop_bus_master(dovra_hw* hw, const char* function = __builtin_FUNCTION());
// Masks the interrupts and stops both directions. Transfers under way take another 10 ms.
void dovra_stop_traffic(dovra_hw* hw, const char* function = __builtin_FUNCTION());
// Through the I/O resource; on an adapter without one, like any other write.
void dovra_write_reg_preferring_io(dovra_hw* hw, uint32_t reg, uint32_t value);
// Masks them, and forgets those that are pending.
void dovra_silence_interrupts(dovra_hw* hw);
// After a PHY reset: up to 100 ms for the management firmware to configure port 0 or 1.
dovra_status dovra_wait_for_port_configuration(dovra_hw* hw, uint32_t port,
                                               const char* function = __builtin_FUNCTION());

// ---- Initialisation

// A failure is only traced.
void dovra_prepare_id_led(dovra_hw* hw, const char* function = __builtin_FUNCTION());
void dovra_zero_multicast_table(dovra_hw* hw, bool flush_each,
                                const char* function = __builtin_FUNCTION());
// Has every descriptor of the queue written back on its own, and sets `further_bits`.
void dovra_write_back_each_descriptor(dovra_hw* hw, uint32_t queue, uint32_t further_bits = 0);
// DOVRA_TARC[1] := `value`, with the bit that has to be the opposite of one in DOVRA_TCTL.
void dovra_write_second_arbiter(dovra_hw* hw, uint32_t value);
// Sets the link up in the MAC, at whatever speed and duplex the PHY finds.
void dovra_let_phy_lead_link(dovra_hw* hw);

// The last group of counters that a controller has; it has all groups before that one too.
enum class DOVRA_COUNTERS { FRAME_SIZES, ERRORS, MANAGEMENT, INTERRUPTS };
// Begins with dovra_clear_hw_cntrs_base_generic.
void dovra_clear_counters_up_to(dovra_hw* hw, DOVRA_COUNTERS last);
