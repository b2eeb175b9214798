// What chooses a frame's receive queue on a 1 GbE adapter: five-tuple filters, receive-side
// scaling, and the EtherType filters for congestion notices (BCN).
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The number of filters of a VEK_FILTER_ kind.
uint32_t _VekK30xGetFilterCapability(VEK_ADAPTER_HANDLE handle, uint32_t kind);

// 1 programs the adapter's stored configuration, 0 clears every filter. Of the five values only
// protocol and destination port are compared.
VEK_STATUS _VekK30xSetupTupleFilters(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xClearTupleFilter(VEK_ADAPTER_HANDLE handle, uint32_t filter);
VEK_STATUS _VekK30xSetDefaultTupleFilterConfiguration(VEK_ADAPTER_HANDLE handle);

// While pools are configured there are 0 queues, and *table_size stays as it is.
VEK_STATUS _VekK30xGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                                 uint32_t* table_size);
VEK_STATUS _VekK30xSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xFillRssRedirectionTable(VEK_ADAPTER_HANDLE handle);
// Only the low seven bits of `entry` count, so it may be a hash.
uint8_t _VekK30xReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t entry);

// MAC index 62 only.
VEK_STATUS _VekK30xSetupBcnFilter(VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter,
                                  uint16_t ether_type, uint8_t enable);
VEK_STATUS _VekK30xEnableBcn(VEK_ADAPTER_HANDLE handle, uint8_t enable);
