// A simulated computer with two first-generation 10 GbE adapters.
#pragma once
#include <string>

#include "machine/models/v12x/v12x_model.h"
#include "module2/v12x_adapter.h"
#include "testing/traffic_fixture.h"

constexpr char kV12xPeer[] = "0:5:0.0";

// `settings` are those of the first adapter, which is open unless `flags` are 0.
struct V12X_BENCH : ADAPTER_BENCH {
    explicit V12X_BENCH(const std::string& settings = "", VEK_INIT_FLAGS flags = kTrafficFlags)
        : ADAPTER_BENCH("adapter 0:3:0.0 v12x " + settings + "\nadapter 0:5:0.0 v12x\n", flags) {
        if (flags != 0) RequireSuccess(Open(), "opening");
    }
};

inline void SwitchV12xUnitsOn(VEK_ADAPTER_HANDLE handle) {
    RequireSuccess(VekSetTransmitUnit(handle, 1), "transmit unit");
    RequireSuccess(VekSetReceiveUnit(handle, 1), "receive unit");
}

struct V12X_LOOPBACK_BENCH : V12X_BENCH {
    V12X_LOOPBACK_BENCH() {
        StartTrafficInLoopback(Handle, 1);
        SwitchV12xUnitsOn(Handle);
    }
};
