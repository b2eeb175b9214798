// A simulated computer with a 40 GbE adapter, and that adapter opened through the library.
//
//     BRENQ_BENCH bench("device=0x37CC direct=1");
//     BrenqModelSwitches(bench.Device).ApiMajor = 2;
//     ASSERT_EQ(bench.Open(), VEK_SUCCESS);
//
// or, where nothing comes between: BRENQ_OPEN_BENCH bench;
#pragma once
#include <string>

#include "machine/models/brenq/brenq_model.h"
#include "testing/bench_fixture.h"

// As the utility opens an adapter: every command goes through the tools admin queue.
constexpr VEK_INIT_FLAGS kBrenqToolsFlags = VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_UTILITY;
// With the function's own admin queue.
constexpr VEK_INIT_FLAGS kBrenqOwnQueueFlags =
    VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_EXCLUSIVE;

// Open takes function 0, with kBrenqToolsFlags unless it is given others.
struct BRENQ_BENCH : ADAPTER_BENCH {
    // Functions 0:3:0.0 and 0:3:0.1, both with `settings` (see brenq_model.h). `more` is added to
    // the computer's description: kDriverMode, a second adapter.
    explicit BRENQ_BENCH(const std::string& settings = "", const std::string& more = "");
    ~BRENQ_BENCH();
};

// Opened already; ends the program when that fails.
struct BRENQ_OPEN_BENCH : BRENQ_BENCH {
    explicit BRENQ_OPEN_BENCH(const std::string& settings = "",
                              VEK_INIT_FLAGS flags = kBrenqToolsFlags,
                              const std::string& more = "");
};
