// Which frames a 1 GbE adapter receives: addresses and their pools, VLANs, and wake-up frames.
// An address is six bytes.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// `mode`: bit 0 any unicast, bit 1 any multicast, bit 2 broadcasts.
VEK_STATUS _VekK30xSetPromiscuousMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
VEK_STATUS _VekK30xSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// On: tags are taken off, and VLANs 32 to 63 and the even ones from 4064 on are refused.
VEK_STATUS _VekK30xSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable);
uint8_t _VekK30xIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan);

uint32_t _VekK30xGetReceiveAddressCount(VEK_ADAPTER_HANDLE handle);
// The first trusts its index.
VEK_STATUS _VekK30xSetReceiveAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                     uint32_t index);
VEK_STATUS _VekK30xWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                       const uint8_t* address);
// Always VEK_INVALID_PARAMETER: callers go by the outputs, which an index beyond the table leaves
// alone. `pool` and `valid` may be null.
VEK_STATUS _VekK30xReadReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index, uint8_t* address,
                                      uint64_t* pool, uint8_t* valid);
uint8_t _VekK30xFindReceiveAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                   uint32_t pool);

// On: the addresses are dealt out to the pools in turn. Off leaves them as they are.
VEK_STATUS _VekK30xSetMultipleReceiveQueueMode(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// Pool i has queue i, or with *spread queue i * *stride. Each output may be null.
VEK_STATUS _VekK30xGetQueueLimits(VEK_ADAPTER_HANDLE handle, uint32_t* pools, uint32_t* stride,
                                  uint8_t* spread);

VEK_STATUS _VekK30xSetWakeUpFilter(VEK_ADAPTER_HANDLE handle, uint32_t filters);
VEK_STATUS _VekK30xClearWakeUpStatus(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetWakeUpStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status);
