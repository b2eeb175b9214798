#include "module3/hardware/v345/lorvex_V345_access.h"

#include <gtest/gtest.h>

#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

TEST(LorvexV345Access, SendsTheSidebandAddressBeforeTheData) {
    LORVEX_PORTS ports(VEK_DEVICE_V345X_K1);
    uint32_t value = 0;
    EXPECT_EQ(lorvex_write_mvrx_sb_reg(ports.Hw, 0x50, 2, 0x1234'5678), 0);
    EXPECT_EQ(LOG_VIEW().Writes().At({0x11144, 0x11148}).Text(), "w11144=20000050 w11148=12345678");
    EXPECT_EQ(LoggedWritesTo(0x10160).front(), 0x8000'0006u);
    EXPECT_EQ(lorvex_read_mvrx_sb_reg(ports.Hw, 0x50, 2, &value), 0);
    EXPECT_EQ(value, 0x1234'5678u);

    const auto failed_read = [&] {
        return LorvexMessageOf(
            [&] { EXPECT_EQ(lorvex_read_mvrx_sb_reg(ports.Hw, 0x4B00, 0, &value), -3); });
    };
    LorvexModelFailSidebandAccess(ports.Device, 1);
    EXPECT_EQ(failed_read(), "lorvex_read_mvrx_sb_reg_v345: Failed to read, error 5a\n\n");
    ModelForceBits(ports.Device, 0x11144, 1u << 31, 1u << 31);
    MachineClearLog();
    EXPECT_EQ(failed_read(), "lorvex_mvrx_wait: Wait timed out\n\n");
    EXPECT_TRUE(LoggedWritesTo(0x11144).empty());
    EXPECT_EQ(value, 0x1234'5678u);
}

TEST(LorvexV345Access, AsksTheFirmwareForTheSidebandOfAV345A) {
    LORVEX_PORTS ports(VEK_DEVICE_V345A_K1);
    uint32_t value = 0;
    EXPECT_EQ(lorvex_write_mvrx_sb_reg(ports.SecondHw, 0x8B00, 2, 0x1122'3344), 0);
    EXPECT_EQ(LOG_VIEW().Writes().At({0x15800, 0x15804, 0x15808, 0x1580C, 0x11144}).Dwords(),
              (std::vector<uint32_t>{0xFF00'0A0B, 0x008B'0101, 0x2211'0000, 0x4433}));
    EXPECT_EQ(lorvex_read_mvrx_sb_reg(ports.SecondHw, 0x8B00, 0, &value), 0);
    EXPECT_EQ(value, 0x1122'3344u);

    LorvexModelSetFirmware(ports.Device, LORVEX_MODEL_FIRMWARE::REFUSING);
    EXPECT_EQ(lorvex_write_mvrx_sb_reg(ports.Hw, 0x4B00, 0, 1), -33);
    EXPECT_EQ(lorvex_read_mvrx_sb_reg(ports.Hw, 0x4B00, 0, &value), -33);
    LorvexModelSetFirmware(ports.Device, LORVEX_MODEL_FIRMWARE::TOO_LONG);
    EXPECT_EQ(lorvex_read_mvrx_sb_reg(ports.Hw, 0x4B00, 0, &value), -33);
}

TEST(LorvexV345Access, WaitsForTheTokenWithoutHoldingTheResources) {
    LORVEX_PORTS ports(VEK_DEVICE_V345A_T1);
    lorvex_hw* hw = ports.Start();
    LorvexModelKeepToken(ports.Device, 999);
    EXPECT_EQ(lorvex_acquire_swfw_semaphore(hw, 0x4000'0002), -40);
    EXPECT_EQ(LorvexModelHeldLocks(ports.Device), 0u);
    MachineFail(MACHINE_COMMAND, 1);
    EXPECT_EQ(lorvex_acquire_swfw_semaphore(hw, 0x4000'0002), -39);
    EXPECT_EQ(LorvexModelHeldLocks(ports.Device), 0u);

    LorvexModelKeepToken(ports.Device, 998);
    EXPECT_EQ(lorvex_acquire_swfw_semaphore(ports.SecondHw, 0x4000'0004), 0);
    EXPECT_TRUE(LorvexModelHoldsToken(ports.SecondDevice));
    EXPECT_EQ(LorvexModelHeldLocks(ports.Device), 4u);
    EXPECT_EQ(lorvex_write_phy_reg(hw, 0x3C, 7, 1), -16);
    EXPECT_TRUE(LorvexModelPhy(ports.Device).Writes.empty());
    lorvex_release_swfw_semaphore(ports.SecondHw, 0x4000'0004);
    EXPECT_EQ(lorvex_write_phy_reg(hw, 0x3C, 7, 1), 0);
}

TEST(LorvexV345Access, SwitchesTheI2cLinesOnlyForTheSecondPort) {
    LORVEX_PORTS ports(VEK_DEVICE_V345X_K1);
    for (lorvex_hw* hw : {ports.Hw, ports.SecondHw}) {
        for (const uint32_t resources : {0x6, 0x1806}) {
            EXPECT_EQ(lorvex_acquire_swfw_semaphore(hw, resources), 0);
            lorvex_release_swfw_semaphore(hw, resources);
        }
    }
    EXPECT_EQ(LoggedWritesTo(0x20), (std::vector<uint32_t>{2, 0}));

    ModelSetRegister(ports.Device, 0x20, 0x3'0102);
    ModelSetRegister(ports.SecondDevice, 0x20, 0x3'0102);
    lorvex_init_sdp_pins_v345em(ports.Hw);
    lorvex_init_sdp_pins_v345em(ports.SecondHw);
    EXPECT_EQ(ModelRegister(ports.Device, 0x20), 0x2'0002u);
    EXPECT_EQ(ModelRegister(ports.SecondDevice, 0x20), 0x200u);
}

}  // namespace
