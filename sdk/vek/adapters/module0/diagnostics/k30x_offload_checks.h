// What the shared offload and filter tests ask of the 1 GbE family.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Consumes frames up to the first one for this adapter. *good changes only with VEK_SUCCESS.
VEK_STATUS _TulmK30xCheckReceiveChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                                TULM_TXRX_PARAMETERS* parameters,
                                                TULM_STOP_WORD* stop, bool* good);
VEK_STATUS _TulmK30xCheckSctpCrcOffload(TULM_ADAPTER_NODE* adapter, const uint32_t* descriptor,
                                        uint32_t expected_crc, const uint8_t* frame, bool damaged);
// `configuration` has a zeroed entry for each filter of the adapter.
VEK_STATUS _TulmK30xSetupFiveTupleFilters(TULM_ADAPTER_NODE* adapter,
                                          VEK_FIVE_TUPLE_CONFIGURATION* configuration);
// The generic set-up, after which the port has no receive address but its own.
VEK_STATUS _TulmK30xSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses,
                                      uint32_t* pools, uint32_t* queues_per_pool, uint8_t* spread,
                                      bool enable);
