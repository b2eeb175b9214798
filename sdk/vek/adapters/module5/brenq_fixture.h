// A simulated computer with a 40 GbE adapter, and that adapter opened through the library.
//
//     BRENQ_BENCH bench("device=0x37CC direct=1");
//     BrenqModelSwitches(bench.Device).ApiMajor = 2;
//     ASSERT_EQ(bench.Open(), VEK_SUCCESS);
//
// or, where nothing comes between: BRENQ_OPEN_BENCH bench;
#pragma once
#include <cstdint>
#include <string>

#include "machine/models/brenq/brenq_model.h"
#include "testing/computer_fixture.h"
#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

// As the utility opens an adapter: every command goes through the tools admin queue.
constexpr VEK_INIT_FLAGS kBrenqToolsFlags = VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_UTILITY;
// With the function's own admin queue.
constexpr VEK_INIT_FLAGS kBrenqOwnQueueFlags =
    VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_EXCLUSIVE;

struct BRENQ_BENCH {
    // Functions 0:3:0.0 and 0:3:0.1, both with `settings` (see brenq_model.h). `more` is added to
    // the computer's description: kDriverMode, a second adapter.
    explicit BRENQ_BENCH(const std::string& settings = "", const std::string& more = "");
    // Closes the adapter, and fails the test if Leftovers finds any.
    ~BRENQ_BENCH();

    // Opens function 0 into Handle, which is null after a failure.
    VEK_STATUS Open(VEK_INIT_FLAGS flags = kBrenqToolsFlags);
    void Close();  // nothing happens if it is not open
    // Blocks and mappings that were not there before the opening, and accesses of a device to
    // freed memory, in words. Empty: none.
    std::string Leftovers() const;

    COMPUTER Computer;
    MACHINE_DEVICE* Device;  // function 0
    VEK_ADAPTER_HANDLE Handle = nullptr;
    bool ExpectLeftovers = false;  // for a test that loses a request to free something

private:
    uint32_t allocations_;
    uint32_t mappings_;
};

// Opened already; ends the program when that fails.
struct BRENQ_OPEN_BENCH : BRENQ_BENCH {
    explicit BRENQ_OPEN_BENCH(const std::string& settings = "",
                              VEK_INIT_FLAGS flags = kBrenqToolsFlags,
                              const std::string& more = "");
};

// Opens any function of the computer; the caller releases it before the bench ends.
VEK_STATUS OpenBrenqFunction(const MACHINE_DEVICE* device, VEK_INIT_FLAGS flags,
                             VEK_ADAPTER_HANDLE* handle);
