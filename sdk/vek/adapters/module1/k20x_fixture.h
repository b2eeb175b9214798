// A simulated computer with two 100 Mb adapters.
#pragma once
#include <string>

#include "machine/models/k20x/k20x_model.h"
#include "module1/k20x_adapter.h"
#include "testing/traffic_fixture.h"

constexpr char kK20xPeer[] = "0:5:0.0";
constexpr VEK_INIT_FLAGS kK20xFlags = kTrafficFlags | VEK_INIT_SHADOW_RAM;

// `settings` are those of the first adapter, which is open unless `flags` are 0.
struct K20X_BENCH : ADAPTER_BENCH {
    explicit K20X_BENCH(const std::string& settings = "", VEK_INIT_FLAGS flags = kK20xFlags)
        : ADAPTER_BENCH("adapter 0:3:0.0 k20x " + settings + "\nadapter 0:5:0.0 k20x\n", flags) {
        if (flags != 0) RequireSuccess(Open(), "opening");
    }

    void StartInLoopback(uint32_t mode = 1) {
        StartTrafficInLoopback(Handle, mode);
        RequireSuccess(VekSetReceiveUnit(Handle, 1), "receive unit");
    }
};
