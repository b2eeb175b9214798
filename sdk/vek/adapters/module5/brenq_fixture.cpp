#include "module5/brenq_fixture.h"

BRENQ_BENCH::BRENQ_BENCH(const std::string& settings, const std::string& more)
    : ADAPTER_BENCH(
          "adapter 0:3:0.0 brenq " + settings + "\nadapter 0:3:0.1 brenq " + settings + "\n" + more,
          kBrenqToolsFlags) {}

// A test's handler may refer to variables that are gone by now.
BRENQ_BENCH::~BRENQ_BENCH() { BrenqModelSwitches(Device).Intercept = nullptr; }

BRENQ_OPEN_BENCH::BRENQ_OPEN_BENCH(const std::string& settings, VEK_INIT_FLAGS flags,
                                   const std::string& more)
    : BRENQ_BENCH(settings, more) {
    RequireSuccess(Open(flags), "Opening the adapter \"" + settings + "\"");
}
