// The screens for what a 40 GbE adapter does not have, each on a family that has it.
#include <algorithm>
#include <array>

#include "machine/models/dovra/phy_model.h"
#include "module0/k30x_fixture.h"
#include "module2/v12x_fixture.h"
#include "module3/lorvex_adapter_fixture.h"
#include "module4/moxel_fixture.h"
#include "module6/jorsk_fixture.h"
#include "rof/adapter_picker.h"
#include "rof/register_editors.h"
#include "rof/register_screens.h"
#include "testing/fail_each_step_fixture.h"
#include "tulm/adapter_list.h"
#include "vek/device.h"
#include "windows/viewers/register_access.h"
#include "windows/viewers/viewer_fixture.h"

namespace {

TEST(OtherFamilies, TheAnalogEditorChangesOneRegisterOfOneBus) {
    const LORVEX_OPEN_BENCH bench(kLorvexV129);
    VIEWER_CONSOLE console;
    const auto analog = [&](uint32_t bus) {
        uint8_t value = 0;
        EXPECT_EQ(VekReadI2CBlock(bench.Handle, bus, 0x31, &value), VEK_SUCCESS);
        return value;
    };
    ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 2, 0x31, 0x45), VEK_SUCCESS);
    ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 3, 0x31, 0x67), VEK_SUCCESS);
    console.Press(Edit("02") + kDown + Edit("31"));
    console.Then([&] { EXPECT_TRUE(console.Shows("Register Value 45")); });
    console.Press(kUp + Edit("e") + kEsc);
    EXPECT_EQ(RofEditAnalogRegister(bench.Handle, nullptr), VEK_SUCCESS);
    EXPECT_EQ(analog(2), 0xE5);
    EXPECT_EQ(analog(3), 0x67);
}

TEST(OtherFamilies, BitsOfAnAnalogBusThatCannotBeReadAreNotWritten) {
    const LORVEX_OPEN_BENCH bench(kLorvexV129);
    VIEWER_CONSOLE console;
    const ROF_REGISTER_ENTRY row = {0x31, 15, 4, 2, ROF_REGISTER_ANALOG, "bits"};
    console.Press(Edit("3")).Then(
        [&] { EXPECT_TRUE(console.Shows(VekDescribeStatus(VEK_INVALID_PARAMETER))); });
    console.Press(kEnter + kEsc);
    MachineClearLog();
    EXPECT_EQ(RofShowRegisterTable(bench.Handle, &row, 1, nullptr, ""), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(OtherFamilies, TheIndirectScreenChangesOneBit) {
    constexpr uint32_t kRegister = 0x2000;
    const MOXEL_BENCH bench;
    VIEWER_CONSOLE console;
    ASSERT_EQ(VekWriteIndirectRegister(bench.Handle, kRegister, 0x5A), VEK_SUCCESS);
    ROF_REGISTER_ENTRY row = {kRegister, 0, 8, 1, ROF_REGISTER_MAC, "bit"};
    console.Press(Edit("00000001") + kEsc);
    MachineClearLog();
    EXPECT_EQ(RofShowIndirectRegisters(bench.Handle, &row, 1, ""), VEK_SUCCESS);
    EXPECT_EQ(MoxelIndirectWrites(), (REGISTER_WRITES{{kRegister, 0x15A}}));
}

TEST(OtherFamilies, TheShortListReachesAGlobalRegisterOfTheSwitch) {
    constexpr uint32_t kGlobalRegister = 0x8000'0415;
    const JORSK_OPEN_BENCH bench;
    VIEWER_CONSOLE console;
    ASSERT_EQ(VekWriteMacRegister32(bench.Handle, kGlobalRegister, 0x5A), VEK_SUCCESS);
    ROF_REGISTER_ENTRY row = {kGlobalRegister, 0, 0, 0, 0, "n"};
    console.Then([&] { EXPECT_TRUE(console.Shows("n 0x0415  0000005A")); });
    console.Press(Edit("7") + kEsc);
    EXPECT_EQ(RofShowMacRegistersShort(bench.Handle, &row, 1, ""), VEK_SUCCESS);
    uint32_t value = 0;
    EXPECT_EQ(VekReadMacRegister32(bench.Handle, kGlobalRegister, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x7000'005Au);
}

// A read that gets lost answers as an EEPROM does that has no areas of firmware.
TEST(OtherFamilies, AWrittenWordLeavesNoOldChecksumOfTheFirmware) {
    LORVEX_ADAPTER_BENCH bench(kLorvexV345, "", kDriverMode);
    ASSERT_EQ(bench.Open(VEK_INIT_SHADOW_RAM), VEK_SUCCESS);
    uint16_t firmware = 0;
    ASSERT_EQ(VekReadEeprom16(bench.Handle, 15, &firmware), VEK_SUCCESS);
    const ROF_REGISTER_TARGET target = {bench.Handle, ROF_REGISTER_EEPROM, firmware + 11u, 0};
    FailEachStep({.Event = MACHINE_REQUEST, .Stride = 20, .Last = 400}, [&](FAILING_STEP& step) {
        bool page_selected = false;
        step.Arm();
        const VEK_STATUS status = RofWriteRegister(target, step.Number, &page_selected);
        (void)step.Disarm();
        if (status != VEK_SUCCESS) return;
        EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, nullptr, 0), VEK_SUCCESS);
    });
}

using ADDRESS = std::array<uint8_t, 6>;

ADDRESS AddressOf(VEK_ADAPTER_HANDLE handle) {
    ADDRESS address = {};
    EXPECT_EQ(VekReadAdapterMacAddress(handle, address.data()), VEK_SUCCESS);
    return address;
}

// The address that the second of three virtual functions has once it is picked and open.
ADDRESS PickSecondVirtualFunction(VEK_ADAPTER_HANDLE port) {
    CONSOLE console;
    EXPECT_EQ(VekEnableVirtualDevices(port, 3, 1), VEK_SUCCESS);
    console.Then([&] { EXPECT_TRUE(console.Shows("[Select a Virtual Function]")); });
    console.Press(kDown + kEnter);
    VEK_DEVICE_LOCATION chosen;
    EXPECT_EQ(RofSelectVirtualFunction(port, &chosen), VEK_SUCCESS);
    VEK_ADAPTER_HANDLE function = nullptr;
    EXPECT_EQ(VekInitializeAdapter(&chosen, nullptr, &function, 0), VEK_SUCCESS);
    const ADDRESS address = AddressOf(function);
    EXPECT_EQ(VekReleaseAdapter(function), VEK_SUCCESS);
    return address;
}

TEST(OtherFamilies, ThePickedVirtualFunctionOpens) {
    {
        const LORVEX_OPEN_BENCH bench(kLorvexV129);
        const ADDRESS picked = PickSecondVirtualFunction(bench.Handle);
        ADDRESS second = {};
        uint64_t pools = 0;
        uint8_t valid = 0;
        EXPECT_EQ(VekReadReceiveAddress(bench.Handle, 2, second.data(), &pools, &valid),
                  VEK_SUCCESS);
        EXPECT_EQ(picked, second);
        EXPECT_EQ(VekEnableVirtualDevices(bench.Handle, 0, 0), VEK_SUCCESS);
    }
    const K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1, "flash=0x100000");
    ADDRESS second = AddressOf(bench.Handle);
    ++second[2];
    EXPECT_EQ(PickSecondVirtualFunction(bench.Handle), second);
}

TEST(OtherFamilies, TheListOfAFirst10GbEAdapterWritesTheRegisterThatItShows) {
    V12X_BENCH bench;
    VIEWER_CONSOLE console;
    auto& optics = V12xModelOptics(bench.Device).Registers;
    optics[MachinePhyPlace(3, 0x8123)] = 0xBEEF;
    const uint32_t reg = 0x8123;
    console.Press(FunctionKey(7) + Answer("3"));
    console.Then([&] { EXPECT_TRUE(console.Shows("0x8123 BEEF")); }).Press(Edit("a"));
    console.Press(FunctionKey(7) + Answer("2"));  // a device that the adapter refuses
    console.Then([&] { EXPECT_TRUE(console.Shows("0x8123 0000")); }).Press(Edit("f"));
    console.Then([&] { EXPECT_TRUE(console.Shows(VekDescribeStatus(VEK_INVALID_PARAMETER))); });
    console.Press(kEnter).Then([&] { EXPECT_TRUE(console.Shows("0x8123 0000")); }).Press(kEsc);
    EXPECT_EQ(RofShowPhyRegisters(bench.Handle, &reg, 1, ""), VEK_SUCCESS);
    EXPECT_EQ(optics[MachinePhyPlace(3, 0x8123)], 0xAEEF);
}

TEST(OtherFamilies, ARowWithoutADeviceDoesNotChangeThatOfTheNextRow) {
    V12X_BENCH bench;
    VIEWER_CONSOLE console;
    auto& optics = V12xModelOptics(bench.Device).Registers;
    optics[MachinePhyPlace(3, 0x8123)] = 0xBEEF;
    const ROF_REGISTER_ENTRY rows[] = {{0x8123, 0, 0, 0, ROF_REGISTER_PHY, "a"},
                                       {0x8123, 3, 0, 0, ROF_REGISTER_PHY, "b"}};
    console.Press(Edit("7") + kEnter + kEsc);  // the write to no device is reported
    EXPECT_EQ(RofShowRegisterTable(bench.Handle, rows, 2, nullptr, ""), VEK_SUCCESS);
    EXPECT_EQ(optics[MachinePhyPlace(3, 0x8123)], 0xBEEF);
}

TEST(OtherFamilies, BothListsOfAClusterAdapterBeginOnItsFirstPage) {
    const MOXEL_BENCH bench;
    VIEWER_CONSOLE console;
    for (const auto list : {RofShowPhyRegisters, RofViewPhyRegisters}) {
        console.Then([&] { EXPECT_TRUE(console.Shows("0x0002 0151")); }).Press(kEsc);
        const uint32_t reg = 2;
        EXPECT_EQ(list(bench.Handle, &reg, 1, ""), VEK_SUCCESS);
    }
}

TEST(OtherFamilies, TheListOfA1GbEAdapterFollowsToThePageThatIsSelected) {
    struct {
        VEK_MAC_TYPE index;
        std::string keys;
    } const cases[] = {
        {K30X_K305, ""},
        {K30X_K300, FunctionKey(7) + Answer("2")},  // its PHY heeds only its own page register
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index));
        VIEWER_CONSOLE console;
        DovraModelSetPhyRegister(bench.Device, 0, 16, 0x1234);
        DovraModelSetPhyRegister(bench.Device, 2, 16, 0xBEEF);
        const uint32_t registers[] = {16, 22};
        console.Press(c.keys + FunctionKey(8) + kEsc).Then([&] {
            EXPECT_TRUE(console.Shows("0x0010 1234"));
        });
        console.Press(kDown + Edit("0002"));
        console.Then([&] { EXPECT_TRUE(console.Shows("0x0010 BEEF")); });
        console.Press(Edit("a") + kEsc);
        EXPECT_EQ(RofShowPhyRegisters(bench.Handle, registers, 2, ""), VEK_SUCCESS);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 16), 0x1234);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 2, 16), 0xAEEF);
    }
}

TEST(OtherFamilies, ThePhyPanelOfA10GbECopperPortNamesItsVendorAndFirmware) {
    constexpr uint16_t kTnxBoard = 0x7086;
    const LORVEX_OPEN_BENCH bench(kTnxBoard);
    VIEWER_CONSOLE console;
    console.Then([&] {
        EXPECT_EQ(console.Text(8, 33, 22), "PHY Vendor:   Tavro-Tn");
        EXPECT_EQ(console.Text(9, 33, 8), "PHY Rev:");
    });
    console.Press(kEsc);
    const uint32_t reg = 0;
    EXPECT_EQ(RofViewPhyRegisters(bench.Handle, &reg, 1, ""), VEK_SUCCESS);
}

TEST(OtherFamilies, ThePhyPanelClearsThePageOfAnOvqPhy) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K307));
    VIEWER_CONSOLE console;
    console.Then([&] { EXPECT_TRUE(console.Shows("PHY Vendor:   Tavro ")); }).Press(kEsc);
    MachineClearLog();
    const uint32_t reg = 0;
    EXPECT_EQ(RofViewPhyRegisters(bench.Handle, &reg, 1, ""), VEK_SUCCESS);
    constexpr uint32_t kMdioControl = 0x20, kWriteZeroToRegister31OfPhy1 = 0x043F'0000;
    EXPECT_EQ(std::ranges::count(LoggedWritesTo(kMdioControl), kWriteZeroToRegister31OfPhy1), 1);
}

TEST(OtherFamilies, TheMphyMenuSetsAModeWhoseRegisterTheEditorChanges) {
    const K30X_OPEN_BENCH bench(VEK_DEVICE_K476_K1);
    VIEWER_CONSOLE console;
    console.Press("s").Then([&] { EXPECT_TRUE(console.Shows("Mode configured successfully")); });
    console.Press(kEnter + kEsc);
    EXPECT_EQ(RofMphyModeMenu(bench.Handle), VEK_SUCCESS);

    console.Press(Edit("0015"));
    console.Then([&] { EXPECT_TRUE(console.Shows("Register Value 13061A20")); });
    console.Press(kDown + Edit("f") + kEsc);
    MachineClearLog();
    EXPECT_EQ(RofEditMphyRegister(bench.Handle), VEK_SUCCESS);
    constexpr uint32_t kMphyData = 0xE10;
    EXPECT_EQ(LoggedWritesTo(kMphyData), std::vector<uint32_t>{0xF306'1A20});
}

TEST(OtherFamilies, ThePickerBlinksAK476ByPortAndAK461OnlyOnASerialLink) {
    constexpr uint32_t kLeds = 0xE00, kLedRouting = 0x8130;
    struct {
        uint16_t device;
        uint32_t reg, written_for_port;
        bool by_port;
    } const cases[] = {
        {VEK_DEVICE_K461_T1, kLeds, 0x0F0E'0F0E, false},
        {VEK_DEVICE_K461_S1, kLeds, 0x0F0E'0F0E, true},
        {VEK_DEVICE_K476_K1, kLedRouting, 0x3210, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        const COMPUTER computer(K30xAdapterLine("0:3:0.0", c.device) + "adapter 0:4:0.0 brenq\n");
        CONSOLE console;
        MachineClearLog();
        console.Press("b" + kEsc + "x");  // Esc ends the blinking of a whole adapter
        VEK_DEVICE_LOCATION chosen;
        EXPECT_EQ(RofSelectAdapter(TULM_FILTER_SUPPORTED_DEVICES, &chosen), ROF_USER_EXIT);
        EXPECT_FALSE(LoggedWritesTo(kLeds).empty());
        EXPECT_EQ(std::ranges::count(LoggedWritesTo(c.reg), c.written_for_port) != 0, c.by_port);
    }
}

}  // namespace
