// The registers of a 1 GbE port's PHY by page and number. The way depends on the PHY, which is
// identified first if need be. The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// An M88 gets its former page back. A failure on the two wake-up pages of a qnl PHY comes back as
// the hardware code's own status.
VEK_STATUS _VekK30xReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                       uint16_t* value);
VEK_STATUS _VekK30xWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                        uint16_t value);

// Page 800, or with `upper_page` 801. Leaves the PHY address at 1.
VEK_STATUS _VekK30xAccessPhyWakeupRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value,
                                           bool read, bool upper_page);
