// The test of Energy Efficient Ethernet: the link idles at low power before and after traffic.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"
#include "tulm/status.h"

constexpr TULM_STATUS TULM_LPI_NOT_REACHED{0xC86B8022};

struct TULM_EEE_CALLBACK_CONTEXT {
    TULM_ADAPTER_NODE* Adapter;
    TULM_STOP_WORD* Stop;
    VEK_STATUS* Result;
    uint64_t ElapsedMs;
    bool StoppedByCallback;
};

// Stops the traffic once the transmitter has left its idle state, or has not in 30 s.
TULM_PROGRESS_CALLBACK TulmEeeTestCallback;

// Null settings: in PHY loopback. The test needs the adapter's progress callback for itself, and
// answers TULM_CALLBACK_NOT_REGISTERED while the caller has one.
VEK_STATUS TulmGenericTestEee(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                              TULM_STOP_WORD* stop);
