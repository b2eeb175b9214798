#include "rof/register_editors.h"

#include "module2/v12x_fixture.h"
#include "module5/phy/brenq_phy_fixture.h"
#include "rof/keyboard.h"
#include "rof/memory_editor.h"
#include "windows/viewers/viewer_fixture.h"

namespace {

TEST(RegisterEditors, ReachAPhyRegisterAlsoByAShortenedOffset) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    VIEWER_CONSOLE console;
    bench.Phy(3, 0x12) = 0x4321;
    console.Press(Edit("0003") + kDown + Edit("123" + kBackspace))
        .Then([&] {
            EXPECT_EQ(console.Find("[PHY Register]").Row, 0);
            EXPECT_EQ(console.Text(2, 3, 21), "      PHY Page 0003 \xBA");
            EXPECT_EQ(console.Text(4, 3, 19), "        Offset 0012");
            EXPECT_EQ(console.Text(6, 3, 19), "Register Value 4321");
            EXPECT_EQ(console.Text(8, 3, 13), "[ESC] to Exit");
        })
        .Press(kUp + Edit("a") + kEsc);
    EXPECT_EQ(RofEditPhyRegister(bench.Handle, nullptr), VEK_SUCCESS);
    EXPECT_EQ(bench.Phy(3, 0x12), 0xA321);
    EXPECT_EQ(RofRegisterSelectors().PhyPage, 3);
}

TEST(RegisterEditors, SelectTheDeviceOfAFirst10GbEAdapter) {
    V12X_BENCH bench;
    VIEWER_CONSOLE console;
    console.Then([&] { EXPECT_EQ(console.Text(2, 3, 19), "     Device ID 0001"); });
    console.Press(Edit("0003") + kDown + Edit("0100") + kUp + Edit("beef") + FunctionKey(5));
    console.Then([&] { EXPECT_TRUE(console.Shows("Register Value BEEF")); }).Press(Edit("0000"));
    console.Then([&] { EXPECT_TRUE(console.Shows("Register Value 0000")); }).Press(Edit("0001"));
    console.Then([&] { EXPECT_TRUE(console.Shows("Register Value 0000")); }).Press(kEsc);
    EXPECT_EQ(RofEditPhyRegister(bench.Handle, nullptr), VEK_SUCCESS);
}

TEST(RegisterEditors, ReachTheSidebandThroughAPortOf16Bits) {
    BRENQ_PHY_BENCH bench(kIntegratedAdapter);
    VIEWER_CONSOLE console;
    BrenqModelSidebandRegister(bench.Device, 5, 0x10) = 0x77;
    console.Press(Edit("00010005") + kDown + Edit("00000010"));
    console.Then([&] { EXPECT_TRUE(console.Shows("  MVRX Address 00000005")); });
    console.Press(kUp + Edit("c") + kEsc);
    EXPECT_EQ(RofEditMvrxRegister(bench.Handle, nullptr), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelSidebandRegister(bench.Device, 5, 0x10), 0xC000'0077);
}

TEST(RegisterEditors, ReachACombinedI2CDevice) {
    BRENQ_PHY_BENCH bench;
    VIEWER_CONSOLE console;
    bench.Handle->PhyEeprom.PhyAddress = 0xA0;
    MACHINE_I2C_COMBINED_DEVICE& device = *BrenqModelI2cPins(bench.Device).Combined;
    device.Registers[0x1234] = 0x5AC3;
    console.Then([&] { EXPECT_EQ(console.Text(6, 3, 17), "   I2C Address A0"); });
    console.Press(kUp + Edit("be") + Edit("1234") + kDown + Edit("f") + kEsc);
    EXPECT_EQ(RofEditI2CCombinedRegister(bench.Handle, nullptr), VEK_SUCCESS);
    EXPECT_EQ(device.Registers[0x1234], 0xFAC3);
}

TEST(RegisterEditors, ReachMphyAndAnalogRegisters) {
    ALL_KINDS_ADAPTER adapter;
    VIEWER_CONSOLE console;
    ModelSetRegister(adapter.Device, MphyAt(0x21), 0x1234'5678);
    ModelSetRegister(adapter.Device, AnalogAt(2, 0x31), 0x45);
    MachineClearLog();
    console.Press(Edit("0021")).Then([&] {
        EXPECT_EQ(console.Text(6, 3, 23), "Register Value 12345678");
    });
    console.Press(kDown + Edit("f") + kDown + Edit("00f0"));
    console.Then([&] { EXPECT_TRUE(console.Shows("Register Value 00000000")); }).Press(kEsc);
    EXPECT_EQ(RofEditMphyRegister(adapter.Handle), VEK_SUCCESS);
    console.Press(Edit("02") + kDown + Edit("31") + kUp + Edit("e") + kEsc);
    EXPECT_EQ(RofEditAnalogRegister(adapter.Handle, nullptr), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(),
              (REGISTER_WRITES{{MphyAt(0x21), 0xF234'5678}, {AnalogAt(2, 0x31), 0xE5}}));

    MachineFail(MACHINE_ALLOCATION, 1);
    console.Then([&] { EXPECT_TRUE(console.Shows("Memory Allocation Failed!")); }).Press(kEnter);
    EXPECT_EQ(RofEditMphyRegister(adapter.Handle), ROF_ALLOCATION_FAILED);
}

TEST(RegisterEditors, AHotKeyMayOpenOneOverAMemoryEditor) {
    ALL_KINDS_ADAPTER adapter;
    VIEWER_CONSOLE console;
    const auto edit = [](void* handle) {
        (void)RofEditMphyRegister(static_cast<VEK_ADAPTER_HANDLE>(handle));
    };
    (void)RofRegisterHotKey(ROF_KEY_F1, edit, adapter.Handle);
    uint8_t byte = 0;
    console.Press(FunctionKey(1) + Edit("0021") + kEsc + FunctionKey(5) + Edit("a") +
                  FunctionKey(6));
    EXPECT_EQ(RofEditMemoryBuffer8(&byte, 1, 0, 0, false, "", nullptr, nullptr), VEK_SUCCESS);
    EXPECT_EQ(byte, 0xA0);
    (void)RofUnregisterHotKey(ROF_KEY_F1);
}

TEST(RegisterEditors, TheMphyMenuSetsOnlyTheModeThatIsChosen) {
    ALL_KINDS_ADAPTER adapter;
    VIEWER_CONSOLE console;
    console.Press(kInsert + "Rl").Then([&] {
        EXPECT_TRUE(console.Shows("Mode configured successfully"));
    });
    console.Press(kEnter + "s").Then([&] {
        EXPECT_TRUE(console.Shows("Mode configuration failed!"));
    });
    console.Press(kEnter + kUp + kEnter + kEnter + kEsc);
    MachineClearLog();
    EXPECT_EQ(RofMphyModeMenu(adapter.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{kMphyMode, 3}, {kMphyMode, 1}}));
}

TEST(RegisterEditors, SurviveRandomKeys) {
    ALL_KINDS_ADAPTER adapter;
    VIEWER_CONSOLE console;
    uint32_t seed = 0;
    const auto survive = [&](auto screen, auto... more) {
        console.Survive(RandomKeys(++seed, 300), kEsc,
                        [&] { EXPECT_EQ(screen(adapter.Handle, more...), VEK_SUCCESS); });
    };
    for (int round = 0; round < 3; ++round) {
        for (auto editor : {RofEditPhyRegister, RofEditMvrxRegister, RofEditAnalogRegister,
                            RofEditI2CCombinedRegister}) {
            survive(editor, nullptr);
        }
        survive(RofEditMphyRegister);
        survive(RofMphyModeMenu);
    }
}

}  // namespace
