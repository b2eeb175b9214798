// A simulated computer with a 100 GbE adapter, and that adapter opened through the library.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "machine/models/qelt/qelt_model.h"
#include "module7/qelt_adapter.h"
#include "testing/bench_fixture.h"

constexpr VEK_INIT_FLAGS kQeltFlags = VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_UTILITY;

using BYTE_LIST = std::vector<uint8_t>;

// Function 0:3:0.0 with `settings` (see qelt_model.h); `more` is added to the computer's text.
struct QELT_BENCH : ADAPTER_BENCH {
    explicit QELT_BENCH(const std::string& settings = "", const std::string& more = "")
        : ADAPTER_BENCH("adapter 0:3:0.0 qelt " + settings + "\n" + more, kQeltFlags) {}

    qelt_hw* Hw() const { return _VekQeltHw(Handle); }
    BRENQ_MODEL_SWITCHES& Switches() const { return BrenqModelSwitches(Device); }
    bool OwnsFlash() const { return Handle->Flash.ReadOwned || Handle->Flash.WriteOwned; }
    BYTE_LIST Flash(uint32_t start, uint32_t length) const {
        const auto part = QeltModelFlash(Device).subspan(start, length);
        return {part.begin(), part.end()};
    }
    // The commands with this opcode since the last call, as "type:offset+length" with a dot behind
    // the last of a sequence; the type in hexadecimal.
    std::string NvmCommands(uint16_t opcode) const;
};

// Opened already, with the opening's commands forgotten; ends the program when that fails.
struct QELT_OPEN_BENCH : QELT_BENCH {
    explicit QELT_OPEN_BENCH(const std::string& settings = "", const std::string& more = "");
};

// Bytes that differ from those of a new image, and from one sector to the next.
BYTE_LIST QeltTestBytes(uint32_t length);
