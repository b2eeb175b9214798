#include "module0/hardware/k365/dovra_K365_fixture.h"

#include <gtest/gtest.h>

K365_BENCH::~K365_BENCH() { ExpectNothingHeld(); }

dovra_status K365_BENCH::SetUp() { return dovra_setup_init_funcs(Hw, true); }

void K365_BENCH::ExpectNothingHeld() {
    EXPECT_EQ(Register(0x5B5C) & 0xFFFF, 0u);
    EXPECT_EQ(Register(0x10) & 0x40, 0u);
    EXPECT_EQ(Register(0x5B50), 0u);
    Set(0x5B50, 0);  // the look has taken it
}

FAILURE_PLAN K365_BENCH::FailingNvmSteps() const {
    return {
        .Switch = [device = Device](uint32_t n) { return DovraModelFailEepromStep(device, n); }};
}

FAILURE_PLAN K365_BENCH::FailingPhyCommands() const {
    return {
        .Switch = [device = Device](uint32_t n) { return DovraModelFailPhyCommand(device, n); }};
}
