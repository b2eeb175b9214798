// What the IEEE compliance modes need beyond the public operations.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Whether the library believes that it holds the flash for writing, and the PHY's flash.
struct VEK_OWNERSHIP_MARKS {
    uint8_t FlashWrite;
    uint8_t PhyFlash;
};

// Takes and releases nothing. Returns the old marks, which the caller must put back; an invalid
// handle has none.
VEK_OWNERSHIP_MARKS _VekExchangeOwnershipMarks(VEK_ADAPTER_HANDLE handle,
                                               VEK_OWNERSHIP_MARKS marks);

// Only for valid handles of the 40 GbE family.
VEK_STATUS _VekBrenqReadRegisterViaAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value);
VEK_STATUS _VekBrenqWriteRegisterViaAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t value);
VEK_STATUS _VekBrenqSetPhyDebugMode(VEK_ADAPTER_HANDLE handle, uint8_t enable,
                                    uint8_t stop_link_management);
