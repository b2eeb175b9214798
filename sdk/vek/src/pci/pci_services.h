// An adapter's configuration space as the families use it. Offsets count bytes.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

uint16_t _VekReadPciConfig16(VEK_ADAPTER_HANDLE handle, uint32_t offset);  // 0 after a failure
VEK_STATUS _VekWritePciConfig16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);

// A function without the capability succeeds with 0 in every output.
VEK_STATUS _VekGenericGetMsiCapability(VEK_ADAPTER_HANDLE handle, uint32_t* capability_offset,
                                       uint8_t* found);
VEK_STATUS _VekGenericGetMsixInformation(VEK_ADAPTER_HANDLE handle, uint32_t* vectors,
                                         uint64_t* table_address, uint32_t* table_offset,
                                         uint32_t* capability_offset, uint8_t* found);

// Makes the location one of a virtual function, as VekGetVirtualLocation reads it.
void _VekMarkVirtualLocation(VEK_DEVICE_LOCATION* location, uint32_t parent_slot, uint16_t module);
