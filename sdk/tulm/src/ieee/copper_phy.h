// The test modes of the 10GBASE-T PHYs, which ports of the 10 and of the 40 GbE family have.
#pragma once
#include <cstdint>

#include "ieee/steps.h"
#include "vek/pci_ids.h"

// The PHYs that have their slower speeds' test modes in COPPER_SLOW_TESTS.
constexpr bool IeeeIsExternalPhyGroup(uint16_t vendor) {
    return vendor == VEK_PHY_VENDOR_03A1 || vendor == VEK_PHY_VENDOR_OWN_SECOND;
}

constexpr IEEE_REGISTER COPPER_10G_TESTS = Phy(1, 132);
constexpr uint32_t COPPER_10G_TEST_MODE = 0xFC00;
constexpr IEEE_REGISTER COPPER_SLOW_TESTS = Phy(29, 0xC501);
constexpr uint32_t COPPER_GIGABIT_TEST_MODE = 0xE000;
constexpr uint32_t COPPER_100_TEST_MODE = 0x0003;

constexpr uint32_t kCopperPauseMs = 250;

constexpr IEEE_STEP kCopperTestModesOff[] = {
    Clear(COPPER_SLOW_TESTS, COPPER_GIGABIT_TEST_MODE | COPPER_100_TEST_MODE),
    Clear(COPPER_10G_TESTS, COPPER_10G_TEST_MODE),
};

// Tests 10 to 14.
constexpr IEEE_STEP Copper100Step(uint32_t test, uint32_t pause = 0) {
    constexpr uint32_t kModes[] = {3, 1, 2, 1, 0};
    return Change(COPPER_SLOW_TESTS, COPPER_100_TEST_MODE, kModes[test - 10], pause);
}

// Tests 15 to 19; every PHY has the mode in bits 15:13 of some register.
constexpr IEEE_STEP CopperGigabitStep(IEEE_REGISTER reg, uint32_t test, uint32_t pause = 0) {
    return Change(reg, COPPER_GIGABIT_TEST_MODE, (test - 15) << 13, pause);
}

// Tests 20 to 30.
constexpr IEEE_STEP Copper10GStep(uint32_t test) {
    constexpr uint32_t kModes[] = {0x2000, 0x4000, 0x6000, 0x8400, 0x8800, 0x9000,
                                   0x9400, 0x9800, 0xA000, 0xC000, 0xE000};
    return Set(COPPER_10G_TESTS, kModes[test - 20], kCopperPauseMs);
}
