// The tests of congestion management: notification frames (BCN), their tag, and traffic classes.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Points EtherType filter `filter` at each receive queue in turn. The caller has started the
// adapter, in loopback.
VEK_STATUS _TulmGenericTestBcnRx(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 uint32_t filter, TULM_STOP_WORD* stop);

// The adapter inserts a tag that names the transmit queue.
TULM_FEATURE_TEST _TulmGenericTestBcnTx;

// With the class as priority in its VLAN tag. Returns the length, 0 for a failure; the chain keeps
// the header.
uint16_t _TulmBuildPacketOfClass(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 uint32_t traffic_class, const uint8_t* destination,
                                 uint8_t* packet);

// Packets of class c arrive on queue c x the number of classes.
TULM_FEATURE_TEST _TulmGenericTestDceArbiter;
