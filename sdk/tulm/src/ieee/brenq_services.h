// What the compliance modes ask of the 40 GbE controller's firmware: its indirect registers, the
// PHY debug mode and a port's link mode. An adapter of another family gives VEK_NOT_IMPLEMENTED.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The firmware uses the same window, so a read is tried up to ten times, until its address has
// stayed. After the tenth the value counts as it is.
VEK_STATUS IeeeReadIndirectField(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t high,
                                 uint32_t low, uint32_t* value);
// `value` is not cut to the field. A register that cannot be read or addressed is left alone.
VEK_STATUS IeeeWriteIndirectField(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t high,
                                  uint32_t low, uint32_t value);

// In debug mode the firmware does not manage the link. Any flag but 0 ends it.
constexpr uint32_t IEEE_PHY_DEBUG_ON = 0, IEEE_PHY_DEBUG_OFF = 1;
VEK_STATUS IeeeSetPhyDebugMode(VEK_ADAPTER_HANDLE handle, uint32_t flag);

// Mode 0 does nothing. Any other switches the debug mode on, also one that cannot be set and gives
// VEK_NOT_IMPLEMENTED.
VEK_STATUS IeeeConfigureLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode, uint32_t port);

// The indirect registers of a lane that take its settings from software.
constexpr uint32_t IEEE_LANES = 8;
constexpr uint32_t IeeeLaneOverride(uint32_t lane) { return 0x0A04 + 0x1000 * lane; }
constexpr uint32_t IeeeLaneSettings(uint32_t lane) { return 0x0814 + 0x1000 * lane; }
