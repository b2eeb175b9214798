// For tests of the hardware code: an adapter with an admin queue of its own, which needs no taking
// and giving back, and views of what the code did to it.
#pragma once
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "module5/brenq_adapter.h"
#include "module5/brenq_fixture.h"
#include "vek/os.h"

// Log and command list begin after the opening.
struct BRENQ_HW_BENCH : BRENQ_OPEN_BENCH {
    explicit BRENQ_HW_BENCH(const std::string& settings = "", const std::string& more = "")
        : BRENQ_OPEN_BENCH(settings, kBrenqOwnQueueFlags, more) {
        Forget();
    }

    void Forget() {
        BrenqModelForgetCommands(Device);
        MachineClearLog();
    }

    std::vector<uint16_t> Opcodes() const { return BrenqModelOpcodes(Device); }

    brenq_hw* Hw = _VekBrenqHw(Handle);
    BRENQ_MODEL_SWITCHES& Switches = BrenqModelSwitches(Device);
};
