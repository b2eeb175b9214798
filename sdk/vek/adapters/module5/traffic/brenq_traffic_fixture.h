// 40 GbE adapters that send and receive, and frames for them.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "module5/brenq_fixture.h"
#include "testing/log_fixture.h"

constexpr VEK_INIT_FLAGS kBrenqTrafficFlags =
    VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_EXCLUSIVE | VEK_INIT_PCI_COMMAND;

using BRENQ_FRAME = std::vector<uint8_t>;

// Started, and taking frames for any address. Ends the program when that fails.
void StartLoggedOrder(VEK_ADAPTER_HANDLE handle);

// Open and started, with its MAC in loopback.
struct BRENQ_LOOPBACK_BENCH : BRENQ_OPEN_BENCH {
    explicit BRENQ_LOOPBACK_BENCH(const std::string& settings = "", const std::string& more = "",
                                  VEK_INIT_FLAGS flags = kBrenqTrafficFlags);
};

// Two started adapters with a wire between them.
struct BRENQ_PAIR_BENCH : BRENQ_OPEN_BENCH {
    explicit BRENQ_PAIR_BENCH(const std::string& more = "");
    ~BRENQ_PAIR_BENCH();

    MACHINE_DEVICE* PeerDevice;
    VEK_ADAPTER_HANDLE Peer = nullptr;
};

// A broadcast of no known protocol whose content follows from `number`; at least 14 bytes.
BRENQ_FRAME BrenqTestFrame(uint32_t size, uint32_t number = 0);

VEK_STATUS SendBrenqFrame(VEK_ADAPTER_HANDLE handle, const BRENQ_FRAME& frame, uint32_t queue = 0);
// Empty: none was waiting.
BRENQ_FRAME ReceiveBrenqFrame(VEK_ADAPTER_HANDLE handle, uint32_t queue = 0,
                              uint32_t* flags = nullptr);
