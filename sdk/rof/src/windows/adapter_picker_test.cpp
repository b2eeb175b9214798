#include "rof/adapter_picker.h"

#include <gtest/gtest.h>

#include "testing/bench_fixture.h"
#include "testing/empty_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "tulm/adapter_list.h"
#include "vek/device.h"
#include "windows/console_fixture.h"

namespace {

constexpr char kThree[] =
    "adapter 0:3:0.0 brenq\nadapter 0:3:0.1 brenq\n"
    "adapter 0:9:2.0 plain vendor=0x1234 device=0xABCD class=0x030000\n";
constexpr int kExit = -1;

std::string Many(int count) {
    std::string text;
    for (int bus = 0; bus < count; ++bus) {
        text += "adapter 0:" + std::to_string(bus) + ":0.0 plain vendor=0x1234 device=1\n";
    }
    return text;
}

// The slot of the choice.
int Pick(uint32_t mode = TULM_FILTER_ALL_DEVICES, const VEK_DEVICE_LOCATION* in_use = nullptr) {
    const LEFTOVER_CHECK check;
    VEK_DEVICE_LOCATION chosen = BareLocation(77);
    const ROF_STATUS status = RofSelectAdapterEx(mode, in_use, &chosen);
    EXPECT_EQ(check.Leftovers(), "");
    if (status == VEK_SUCCESS) return chosen.Slot;
    EXPECT_EQ(status, ROF_USER_EXIT);
    EXPECT_EQ(chosen.Slot, 0u);
    return kExit;
}

TEST(Picker, ListsTheDevicesAndGivesTheChosenOne) {
    const COMPUTER computer(kThree);
    CONSOLE console;
    const VEK_DEVICE_LOCATION in_use = BareLocation(3, 0, 1);
    console.Then([&] {
        EXPECT_EQ(console.Find("[Select a Device]"), (CONSOLE::PLACE{2, 30}));
        EXPECT_EQ(
            console.Text(4, 1, 77),
            "\xBA 01) Tavro(R) Ethernet Adapter R862-Q1                 5456-1580    3:00.0 \xBA");
        EXPECT_EQ(console.Text(5, 2, 75),
                  " 02) *** Currently in-use adapter - do not select! *** 5456-1580    3:00.1 ");
        EXPECT_EQ(console.Text(6, 2, 75),
                  " 03) Unsupported Display Adapter                       1234-ABCD    9:02.0 ");
        EXPECT_EQ(console.Find("Exit  "), (CONSOLE::PLACE{7, 7}));
        EXPECT_EQ(console.Find("\xBC"), (CONSOLE::PLACE{8, 77}));
    });
    console.Press("iR" + kInsert + kEsc + kDown + kEnter);
    EXPECT_EQ(Pick(TULM_FILTER_ALL_DEVICES, &in_use), 0x2003);
    console.Press("x");
    EXPECT_EQ(Pick(), kExit);
    EXPECT_EQ(RofCountAdapters(TULM_FILTER_SUPPORTED_DEVICES), 2u);
}

TEST(Picker, AsksOnlyWhenThereIsAChoice) {
    const COMPUTER computer(Many(1));
    CONSOLE console;
    console.Then([&] { EXPECT_TRUE(console.Shows("No devices located")); }).Press(kEnter);
    EXPECT_EQ(Pick(TULM_FILTER_SUPPORTED_DEVICES), kExit);
    console.Press(kDown + kEnter);
    EXPECT_EQ(Pick(), kExit);
    RofSetPromptForSingleAdapter(false);
    EXPECT_EQ(Pick(), 0);
    RofSetPromptForSingleAdapter(true);
}

TEST(Picker, OffersTheFirst254) {
    const COMPUTER computer(Many(256));
    CONSOLE console;
    console.Then([&] { EXPECT_TRUE(console.Shows("Your system has 256 PCI devices.")); });
    console.Press(kEnter).Then(
        [&] { EXPECT_TRUE(console.Shows("[Select a Device (254 found)]")); });
    console.Press(Times(16, kPageDown) + "b" + kUp + kEnter);
    EXPECT_EQ(Pick(), 253);
    console.Press(kEnter + "x");
    EXPECT_EQ(Pick(), kExit);
}

TEST(Picker, BlinksTheCurrentAdapterUntilEsc) {
    constexpr uint32_t kLedOfPort1 = 0x88100 + 4 * 25;
    const COMPUTER computer(kThree);
    CONSOLE console;
    std::vector<VEK_ADAPTER_HANDLE> all_handles(128);
    std::string before;
    console.Press(kDown).Then([&] {
        before = console.Snapshot();
        MachineClearLog();
    });
    console.Press("b").Then([&] {
        EXPECT_GE(LoggedWritesTo(kLedOfPort1).size(), 20u);
        EXPECT_EQ(console.Snapshot(), before);
        MachineClearLog();
    });
    console.Press("B" + kEsc).Then([&] {
        EXPECT_GT(LoggedWritesTo(kLedOfPort1).size(), 0u);
        EXPECT_LT(LoggedWritesTo(kLedOfPort1).size(), 10u);
        for (auto& handle : all_handles) handle = NewEmptyAdapter(BareLocation(50));
    });
    console.Press("b").Then([&] {
        EXPECT_TRUE(console.Shows("could not be initialized"));
        for (const auto handle : all_handles) (void)VekReleaseAdapter(handle);
    });
    console.Press(kEnter + kDown + "b");
    console.Then([&] { EXPECT_TRUE(console.Shows("not a supported network adapter")); });
    console.Press(kEnter + kDown + "bx");
    EXPECT_EQ(Pick(), kExit);
}

TEST(Picker, SubstitutesADeviceIdAndSaysWhenItIsRefused) {
    const COMPUTER computer(
        "adapter 0:41:0.0 plain vendor=0x5456 device=0x1580\n"
        "adapter 0:42:0.0 plain vendor=0x5456 device=0x1580\n");
    CONSOLE console;
    RofSetImpersonation(true);
    const auto type = [](const char* id) {
        return "i" + Times(4, kBackspace) + id + kEnter + kEnter;
    };
    console.Press(type("0")).Then([&] { EXPECT_FALSE(console.Shows("has been set")); });
    console.Press(kEnter + type("1581"));
    console.Then([&] { EXPECT_TRUE(console.Shows("has been set to device id 0x1581.")); });
    console.Press(kEnter + kEsc).Then([&] { EXPECT_EQ(console.Find("5456-1581").Row, 4); });
    // This ID takes the first adapter out of a new list, but the user has not seen one.
    console.Press(type("FFF0") + kEnter + kEnter);
    EXPECT_EQ(Pick(TULM_FILTER_SUPPORTED_DEVICES), 41);
    RofSetImpersonation(false);
}

TEST(Picker, NeverGivesAnotherAdapterWithoutMemory) {
    const COMPUTER computer(Many(3));
    CONSOLE console;
    TULM_ADAPTER_LIST* adapters = nullptr;
    ASSERT_EQ(TulmGenerateAdapterList(TULM_FILTER_ALL_DEVICES, false, &adapters), VEK_SUCCESS);
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        uint8_t answer = 0;
        step.Arm();
        console.Survive(kDown + kEnter, kEsc,
                        [&] { answer = RofRunAdapterPicker(adapters, 3, nullptr); });
        EXPECT_TRUE(answer == 3 || (answer == 1 && console.Find(" 02) ").Row == 5));
    });
    TulmFreeAdapterList(&adapters);
}

TEST(Picker, SurvivesAnyKeys) {
    const COMPUTER computer(kThree);
    CONSOLE console(CONSOLE::ROWS_50);
    for (uint32_t seed = 0; seed < 20; ++seed) {
        console.Survive(RandomKeys(seed, 40), kEsc + "x", [] { Pick(); });
    }
}

TEST(Picker, AsksForANumberInPlainMode) {
    const COMPUTER computer(Many(2));
    CONSOLE console(CONSOLE::PLAIN);
    const std::string prompt = "\nEnter Device Number or 'exit' to quit: ";
    int slot = 0;
    console.Press("0\r3\r1" + kEsc + "1x\b\b2\r");
    const std::string printed = CONSOLE::PrintedBy([&] { slot = Pick(); });
    EXPECT_EQ(slot, 1);
    EXPECT_TRUE(printed.starts_with(" 01) Unsupported ")) << printed;
    EXPECT_TRUE(printed.ends_with("1:00.0 \n" + prompt + "0" + prompt + "3" + prompt + "1" +
                                  prompt + "1x\b \b\b \b2\n"));
    console.Press("1x\rquit\r");
    CONSOLE::PrintedBy([&] { slot = Pick(); });
    EXPECT_EQ(slot, kExit);
    EXPECT_EQ(CONSOLE::PrintedBy([] { Pick(TULM_FILTER_SUPPORTED_DEVICES); }),
              "\nNo device located\n");
}

TEST(Picker, OffersAFooterAndTheToolVersion) {
    const COMPUTER computer;
    CONSOLE console;
    for (const bool shadow : {false, true}) {  // the frame moves up to make room for a shadow
        (void)RofSetShadow(RofGetScreenStyle(), shadow);
        RofDrawDesktop();
        RofDrawFooterWindow(nullptr);
        EXPECT_EQ(console.Find("\xC9"), (CONSOLE::PLACE{21 - shadow, 2}));
        EXPECT_EQ(console.Find("\xBC"), (CONSOLE::PLACE{23 - shadow, 78 - shadow}));
    }
    EXPECT_EQ(CONSOLE::PrintedBy([] { RofPrintToolVersion("1%s"); }), "\nTool version: 1%s\n");
}

TEST(Picker, OffersVirtualFunctionsWithoutTheKeysOfAdapters) {
    EMPTY_ADAPTER adapter(Many(20));
    CONSOLE console;
    VEK_DEVICE_LOCATION chosen;
    EXPECT_EQ(RofSelectVirtualFunction(adapter.Handle, &chosen), VEK_INVALID_PARAMETER);
    adapter.Table.GetVirtualDeviceInfo = [](auto, VEK_DEVICE_LOCATION* locations, uint32_t* count) {
        *count = std::min(*count, 18u);
        for (uint32_t i = 0; i < *count; ++i) locations[i] = BareLocation(i + 2);
        return VEK_SUCCESS;
    };
    console.Press("bR" + kEsc).Then([&] {
        EXPECT_TRUE(console.Shows("[Select a Virtual Function (18 found)]"));
        EXPECT_TRUE(console.Shows(" 17) Unknown Device  "));
        EXPECT_FALSE(console.Shows("Blink"));
    });
    console.Press(kPageDown + kDown + kEnter);
    EXPECT_EQ(RofSelectVirtualFunction(adapter.Handle, &chosen), VEK_SUCCESS);
    EXPECT_EQ(chosen.Slot, 19u);
    console.Press("x");
    EXPECT_EQ(RofSelectVirtualFunction(adapter.Handle, &chosen), ROF_USER_EXIT);

    ASSERT_EQ(RofInitConsole(false, false), VEK_SUCCESS);
    console.Press("18\r");
    const std::string printed = CONSOLE::PrintedBy(
        [&] { EXPECT_EQ(RofSelectVirtualFunction(adapter.Handle, &chosen), VEK_SUCCESS); });
    EXPECT_EQ(chosen.Slot, 19u);
    EXPECT_TRUE(printed.starts_with(" 01) Unknown Device  ")) << printed;
}

}  // namespace
