// A simulated computer with a switch's host interface, opened through the library.
#pragma once
#include <cstdint>
#include <string>

#include "machine/kit/inspect.h"
#include "machine/models/jorsk/jorsk_model.h"
#include "module6/jorsk_adapter.h"
#include "testing/bench_fixture.h"
#include "testing/log_fixture.h"

// Function 0:3:0.0 with `settings` (see jorsk_model.h); `more` is added to the computer's text.
// Registers are numbered by words here, as in the library.
struct JORSK_BENCH : ADAPTER_BENCH {
    explicit JORSK_BENCH(const std::string& settings = "", const std::string& more = "")
        : ADAPTER_BENCH("adapter 0:3:0.0 jorsk " + settings + "\n" + more, VEK_INIT_PCI_COMMAND) {}

    jorsk_hw* Hw() const { return _VekJorskHw(Handle); }
    uint32_t Register(uint32_t number) const { return ModelRegister(Device, 4 * number); }
    void SetRegister(uint32_t number, uint32_t value) const {
        ModelSetRegister(Device, 4 * number, value);
    }
    void ForceBits(uint32_t number, uint32_t mask, uint32_t bits) const {
        ModelForceBits(Device, 4 * number, mask, bits);
    }
    // The writes to its own registers since MachineClearLog.
    REGISTER_WRITES Writes() const {
        REGISTER_WRITES writes = LOG_VIEW().Of(Device).Writes().In(0).Pairs();
        for (auto& write : writes) write.first /= 4;
        return writes;
    }
};

// Opened already, and the log cleared; ends the program when that fails.
struct JORSK_OPEN_BENCH : JORSK_BENCH {
    explicit JORSK_OPEN_BENCH(const std::string& settings = "", const std::string& more = "",
                              VEK_INIT_FLAGS flags = VEK_INIT_PCI_COMMAND)
        : JORSK_BENCH(settings, more) {
        RequireSuccess(Open(flags), "opening the host interface");
        MachineClearLog();
    }
};
