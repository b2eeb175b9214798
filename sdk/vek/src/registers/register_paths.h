// Ways to an adapter's registers that several families store in their slots.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Through the adapter's ConfigWindow, under its lock; VEK_INVALID_PARAMETER while the family has
// not described one. The window is closed again also when the access fails.
VEK_STATUS _VekReadMacRegister32ThroughConfig(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                              uint32_t* value);
VEK_STATUS _VekWriteMacRegister32ThroughConfig(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                               uint32_t value);

// Dwords of the adapter's Auxiliary region; VEK_NOT_ENABLED while it is not mapped.
VEK_STATUS _VekReadAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value);
VEK_STATUS _VekWriteAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value);

// For PHYs whose page is the part of a plain register number above its low five bits.
VEK_STATUS _VekGenericReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                          uint16_t* value);
VEK_STATUS _VekGenericWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                           uint16_t value);
