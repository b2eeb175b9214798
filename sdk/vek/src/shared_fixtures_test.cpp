/*
 * Tests the test helpers themselves: FailEachStep, which repeats a run with another failing step
 * each time, and LOG_VIEW, which turns the machine's log into text.
 */
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

#include "machine/bus/pci_bus.h"
#include "machine/model.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

MACHINE_DEVICE* Start() {
    MachineStart("adapter 0:3:0.0 plain vendor=0x1234 device=0x5678\n");
    return MachineDevice("0:3:0.0");
}

TEST(FailEachStep, TakesItsStrideAndObjectsToSilenceAndToNoStep) {
    MACHINE_DEVICE* device = Start();
    std::vector<uint32_t> numbers;
    const auto nine_writes = [&](FAILING_STEP& step) {
        numbers.push_back(step.Number);
        step.Arm();
        for (int i = 0; i < 9; ++i) MachineWriteRegister(device, 0, 8, 4, 0);
        step.ExpectReported(true);
    };
    // The run makes nine writes, so step 10 is not reached and ends the search; three steps did
    // fail.
    EXPECT_EQ(FailEachStep({MACHINE_WRITE, 4, 2, 99, {1, 2, 6}}, nine_writes), 3u);
    EXPECT_EQ(numbers, (std::vector<uint32_t>{1, 2, 6, 10}));
    // Step 2 is no longer listed, so its success in spite of a fault is objected to.
    EXPECT_NONFATAL_FAILURE(FailEachStep({MACHINE_WRITE, 4, 2, 99, {1, 6}}, nine_writes),
                            "passed for success");
    EXPECT_NONFATAL_FAILURE(FailEachStep({MACHINE_READ}, nine_writes), "no step");
}

TEST(LogView, ShowsResourcesAndConfigurationAndPortAccesses) {
    MACHINE_DEVICE* device = Start();
    MachineClearLog();
    MachineWriteRegister(device, 0, 8, 4, 1);
    MachineWriteRegister(device, 2, 8, 4, 2);
    for (int turn = 0; turn < 3; ++turn) {
        MachineWriteConfig(device, 0xC, 1, 0x110);
        MachineReadRegister(device, 0, 8, 4);
    }
    MachineWritePort(0xCF8, 4, 0x8003'0000);
    MachineReadPort(0xCFE, 2);
    // The loop's three equal turns appear once, and the one-byte write of 0x110 as 10. Port 0xCF8
    // selects bus 3, device 0, register 0; 0xCFE is two bytes into the data port, hence the device
    // ID at offset 2.
    EXPECT_EQ(LOG_VIEW().Text(), "w8=1 w8=2 cfgwC=10 r8=1 outCF8=80030000 cfgr2=5678 inCFE=5678");
    EXPECT_EQ(LOG_VIEW().In(2).Text(), "w8=2");
    EXPECT_EQ(LOG_VIEW().Of(device).At({2, 0xCF8}).Text(), "cfgr2=5678");
}

}  // namespace
