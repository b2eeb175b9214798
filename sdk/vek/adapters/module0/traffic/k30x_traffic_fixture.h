// 1 GbE adapters that are ready to move frames. All of these end the program when a step fails.
#pragma once
#include <cstdint>

#include "module0/k30x_fixture.h"
#include "module0/traffic/k30x_ring_records.h"
#include "vek/link.h"

// Started, in this loopback, with both units on and time for the link.
void StartK30xTraffic(VEK_ADAPTER_HANDLE handle, uint32_t loopback = VEK_LOOPBACK_MAC);

// Such an adapter in its MAC loopback, with this descriptor type in both directions.
struct K30X_LOOP_BENCH : K30X_OPEN_BENCH {
    explicit K30X_LOOP_BENCH(VEK_MAC_TYPE index, uint32_t type = K30X_DESCRIPTOR_LEGACY);

    VEK_K30X_TX_CONTROL& Tx(uint32_t queue = 0) {
        return _VekK30xInterface(Handle)->TxQueues[queue];
    }
    VEK_K30X_RX_CONTROL& Rx(uint32_t queue = 0) {
        return _VekK30xInterface(Handle)->RxQueues[queue];
    }
};

// Two adapters of one kind with a wire between them.
struct K30X_WIRE_BENCH : K30X_OPEN_BENCH {
    explicit K30X_WIRE_BENCH(VEK_MAC_TYPE index, uint32_t type = K30X_DESCRIPTOR_LEGACY);

    VEK_ADAPTER_HANDLE Peer;
};

// A broadcast from 66.9.149.187, port 2794, to 161.142.100.80, with checksums of 0; `protocol` is
// 6 (TCP), 17 (UDP) or 132 (SCTP).
TEST_FRAME K30xIpFrame(uint8_t protocol, uint32_t payload, uint16_t destination_port = 1766);
