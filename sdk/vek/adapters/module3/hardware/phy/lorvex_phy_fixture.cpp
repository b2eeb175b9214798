/*
 * Builds a bench with two ports under the same settings and fills the operation tables of port 0
 * in the constructor, without identifying its PHY. The other port gets its tables only when
 * SecondPort attaches it. The remaining methods play the management firmware through registers and
 * EEPROM words.
 */
#include "module3/hardware/phy/lorvex_phy_fixture.h"

#include <gtest/gtest.h>

#include "module3/hardware/common/lorvex_mac.h"
#include "module3/hardware/phy/lorvex_phy.h"

namespace {

std::string Settings(uint16_t device_id, const std::string& others) {
    return "device=" + std::to_string(device_id) + " " + others;
}

lorvex_hw* FillTables(lorvex_hw* hw) {
    if (hw->mac.type == lorvex_mac_V129) {
        EXPECT_EQ(lorvex_init_shared_code(hw), LORVEX_SUCCESS);
    } else {
        EXPECT_EQ(lorvex_init_phy_ops_generic(hw), LORVEX_SUCCESS);
        EXPECT_EQ(lorvex_init_ops_generic(hw), LORVEX_SUCCESS);
    }
    if (hw->mac.type <= lorvex_mac_V129) (void)lorvex_init_eeprom_params(hw);
    return hw;
}

}  // namespace

LORVEX_PORT::LORVEX_PORT(uint16_t device_id, const std::string& settings)
    : LORVEX_BENCH(Settings(device_id, settings),
                   "adapter 0:3:0.1 lorvex " + Settings(device_id, settings) + "\n"),
      SecondDevice(MachineDevice("0:3:0.1")) {
    FillTables(Hw);
}

LORVEX_PORT::~LORVEX_PORT() { EXPECT_EQ(LorvexModelHeldLocks(Device) & 0x1F, 0u); }

lorvex_hw* LORVEX_PORT::SecondPort() { return FillTables(AttachHw("0:3:0.1")); }

void LORVEX_PORT::Veto() { ModelSetRegister(Device, 0x42D0, 1); }

void LORVEX_PORT::PassManagementTraffic() {
    ModelSetRegister(Device, Hw->mac_regs->firmware_status, 4);
    ModelSetRegister(Device, 0x5820, 0x2'0000);
}

void LORVEX_PORT::RunLinkManager() {
    // The word two past the target of word 0xF points to 0x700, and the flag goes one word
    // further, to 0x701.
    SetWords(LorvexModelNvmWord(Device, 0xF) + 2, {0x700});
    SetWords(0x701, {0x8000});
}

void LORVEX_PORT::FirmwareHolds(uint32_t resources) {
    // The firmware's lock bits lie five above the drivers', so 0x2 forces 0x40; a zero mask forces
    // nothing.
    ModelForceBits(Device, 0x10160, resources << 5, resources << 5);
}
