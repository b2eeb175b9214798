// For tests of external PHYs and I2C: an adapter opened as the utility opens it, seen from port 1,
// where a forgotten port number shows.
#pragma once
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "adapter.h"
#include "machine/models/brenq/phy_model.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "testing/fail_each_step_fixture.h"

constexpr char kCopperAdapter[] = "device=0x1589";
constexpr char kQlxAdapter[] = "device=0x158A";
constexpr char kIntegratedAdapter[] = "device=0x37D0";

using PHY_WRITES = std::vector<MACHINE_PHY_WRITE>;

struct BRENQ_PHY_BENCH : BRENQ_BENCH {
    explicit BRENQ_PHY_BENCH(const std::string& settings = "", const std::string& more = "")
        : BRENQ_BENCH(settings, more) {
        Device = MachineDevice("0:3:0.1");
        EXPECT_EQ(Open(), VEK_SUCCESS);
    }

    uint16_t& Phy(uint32_t device, uint32_t reg) {
        return BrenqModelPhyRegister(Device, device, reg);
    }
    BRENQ_MODEL_QLX& Qlx() { return BrenqModelQlx(Device); }

    // Nothing is left taken away from the firmware.
    bool FirmwareIsInCharge() {
        return BrenqModelNvmAccess(Device) == 0 && BrenqModelLink(Device).PhyDebugFlags == 0 &&
               !Handle->PhyFlash.Owned && !Handle->Flash.WriteOwned;
    }

    // Runs `attempt` with its first MDIO frame timing out, then with the second, and so on, and
    // `check` after each run that met the time-out.
    template <typename Attempt, typename Check>
    void StallEachFrame(Attempt attempt, Check check) {
        const auto stall = [&](uint32_t n) { return BrenqModelStallMdioFrame(Device, n); };
        FailEachStep({.Switch = stall}, [&](FAILING_STEP& step) {
            step.Arm();
            step.ExpectReported(attempt() == VEK_SUCCESS);
            if (step.Disarm()) check();
        });
    }
};
