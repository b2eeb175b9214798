/*
 * Sets up both ports of one controller with the same settings, the second as adapter 0:3:0.1, and
 * checks at the end that no lock or token is left taken. Start brings up either port for a test.
 */
#include "module3/hardware/v344/lorvex_port_fixture.h"

#include <gtest/gtest.h>

namespace {

std::string Settings(uint16_t device_id, const std::string& settings) {
    return "device=" + std::to_string(device_id) + " " + settings;
}

}  // namespace

LORVEX_PORTS::LORVEX_PORTS(uint16_t device_id, const std::string& settings)
    : LORVEX_BENCH(Settings(device_id, settings),
                   "adapter 0:3:0.1 lorvex " + Settings(device_id, settings) + "\n"),
      SecondHw(AttachHw("0:3:0.1")),
      SecondDevice(MachineDevice("0:3:0.1")) {
    for (lorvex_hw* hw : {Hw, SecondHw}) {
        EXPECT_EQ(lorvex_init_shared_code(hw), LORVEX_SUCCESS);
        EXPECT_EQ(lorvex_get_bus_info(hw), LORVEX_SUCCESS);
    }
    // Drops what the set-up logged, so that a test sees only its own accesses.
    MachineClearLog();
}

LORVEX_PORTS::~LORVEX_PORTS() {
    EXPECT_EQ(LorvexModelHeldLocks(Device), 0u);
    EXPECT_FALSE(LorvexModelHoldsToken(Device) || LorvexModelHoldsToken(SecondDevice));
}

lorvex_hw* LORVEX_PORTS::Start(uint32_t port) {
    lorvex_hw* hw = port == 0 ? Hw : SecondHw;
    EXPECT_EQ(lorvex_init_hw(hw), LORVEX_SUCCESS);
    // Cleared after the start, whose own PHY writes would otherwise count.
    LorvexModelPhy(port == 0 ? Device : SecondDevice).Writes.clear();
    MachineClearLog();
    return hw;
}
