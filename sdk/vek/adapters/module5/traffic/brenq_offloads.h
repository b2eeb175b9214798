// Switching offloads on and off, FCoE filtering, and the features that this family lacks.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Acts on the bits in which the mask differs from the enabled offloads. VEK_FEATURE_NOT_SUPPORTED
// when it adds some and none of the bits needs anything done.
VEK_STATUS _VekBrenqSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t mask);

// The stored record is marked as changed when the layout of the headers differs from the last one.
VEK_STATUS _VekBrenqSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                            const VEK_ADAPTER_CONFIGURATION* configuration);

// Disabling takes effect, but answers VEK_NOT_IMPLEMENTED.
VEK_STATUS _VekBrenqEnableRxFcoeFiltering(VEK_ADAPTER_HANDLE handle, uint8_t enable);

uint32_t _VekBrenqGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle);
uint32_t _VekBrenqGetFilterCapability(VEK_ADAPTER_HANDLE handle, uint32_t kind);
VEK_STATUS _VekBrenqSetupBcnFilter(VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter,
                                   uint16_t ether_type, uint8_t enable);
VEK_STATUS _VekBrenqSetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count);

uint32_t _VekBrenqGetPfNumber(VEK_ADAPTER_HANDLE handle);
// The controller's number for a queue of this function, the same in both directions.
uint32_t _VekBrenqGetAbsoluteQueueIndex(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t kind);

// For the largest frames, with or without a CRC appended to those that are sent.
VEK_STATUS _VekBrenqConfigureMac(VEK_ADAPTER_HANDLE handle, bool crc);
