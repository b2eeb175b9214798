// 40 GbE adapters that send and receive.
#pragma once
#include <string>

#include "module5/brenq_fixture.h"
#include "testing/traffic_fixture.h"

// Open and started, with its MAC in loopback.
struct BRENQ_LOOPBACK_BENCH : BRENQ_OPEN_BENCH {
    explicit BRENQ_LOOPBACK_BENCH(const std::string& settings = "", const std::string& more = "",
                                  VEK_INIT_FLAGS flags = kTrafficFlags);
};

// Two started adapters with a wire between them.
struct BRENQ_PAIR_BENCH : BRENQ_OPEN_BENCH {
    explicit BRENQ_PAIR_BENCH(const std::string& more = "");

    MACHINE_DEVICE* PeerDevice;
    VEK_ADAPTER_HANDLE Peer;
};
