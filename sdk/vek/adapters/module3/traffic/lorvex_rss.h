// Receive-side scaling of a 10 GbE port, from the second generation on.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The first generation has 0 queues and leaves *table_size alone. With pools on, a pool must have 2
// or 4 queues, else there are 0 and the result is VEK_INVALID_PARAMETER.
VEK_STATUS _VekLorvexGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                                   uint32_t* table_size);
// With 0 queues these two write nothing and fail; switching off always works.
VEK_STATUS _VekLorvexFillRedirectionTable(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// The queue for the low seven bits of a hash.
uint8_t _VekLorvexReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t hash);
