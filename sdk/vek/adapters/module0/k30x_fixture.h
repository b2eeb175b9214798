// A simulated computer with a 1 GbE adapter, and that adapter opened through the library.
//
//     K30X_BENCH bench(VEK_DEVICE_K366_T1, "ports=0");
//     ModelSetRegister(bench.Device, 0x18, 0);
//     ASSERT_EQ(bench.Open(VEK_INIT_SHADOW_RAM), VEK_SUCCESS);
//
// or, where nothing comes between: K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K366));
#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "machine/models/dovra/dovra_model.h"
#include "module0/k30x_adapter.h"
#include "testing/traffic_fixture.h"
#include "vek/link.h"
#include "vek/pci_ids.h"

// One device of each MAC index but those of the virtual functions; all but the K302 have copper.
struct K30X_SAMPLE {
    VEK_MAC_TYPE Index;
    uint16_t DeviceId;
};
std::span<const K30X_SAMPLE> K30xSamples();
uint16_t K30xDeviceOf(VEK_MAC_TYPE index);

// The line of machine.txt for such a function.
std::string K30xAdapterLine(const char* place, uint16_t device_id,
                            const std::string& settings = "");

// Open takes kTrafficFlags unless it is given others.
struct K30X_BENCH : ADAPTER_BENCH {
    // The function 0:3:0.0 with `settings` (see the model's README); `more` is added to the
    // computer's description. A virtual function's ID gives 0:4:0.0, with its port at 0:3:0.0.
    explicit K30X_BENCH(uint16_t device_id, const std::string& settings = "",
                        const std::string& more = "");

    dovra_hw* Hw() { return _VekK30xHw(Handle); }
    uint32_t Register(uint32_t offset) { return ModelRegister(Device, offset); }
    void Set(uint32_t offset, uint32_t value) { ModelSetRegister(Device, offset, value); }
    // Since the last call, in hexadecimal and without page selects: "0=140 6.12=8" (page.register).
    std::string PhyWrites();
};

// Opened already, not started; ends the program when that fails.
struct K30X_OPEN_BENCH : K30X_BENCH {
    explicit K30X_OPEN_BENCH(uint16_t device_id, const std::string& settings = "",
                             VEK_INIT_FLAGS flags = kTrafficFlags, const std::string& more = "");
};

// Starts the adapter, lets it find its link, and enters the loopback at that speed code. Gives the
// status of the link reset, but success for a link that only comes a little later.
VEK_STATUS K30xStartInLoopback(VEK_ADAPTER_HANDLE handle, uint32_t mode,
                               uint32_t speed = VEK_SPEED_1G);
