#include "module5/link/brenq_link.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/brenq_log_fixture.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/link/brenq_link_modes.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint32_t kTransmitPause = 0x1E4640;
constexpr uint32_t kReceivePause = 0x1E2400;

struct LINK_BENCH : BRENQ_OPEN_BENCH {
    explicit LINK_BENCH(const std::string& settings = "", VEK_INIT_FLAGS flags = kTrafficFlags)
        : BRENQ_OPEN_BENCH(settings, flags) {}

    // A PHY of these types that runs at every speed.
    void Offer(uint32_t types, uint8_t types_25g = 0) {
        Link.Supported.Types = types;
        Link.Supported.Types25G = types_25g;
        Link.Supported.Speeds = 0x7E;
        Link.Configured = Link.Supported;
    }
    VEK_LINK_STATE State() {
        VEK_LINK_STATE state;
        EXPECT_EQ(VekGetLinkState(Handle, &state), VEK_SUCCESS);
        return state;
    }

    BRENQ_MODEL_LINK& Link = BrenqModelLink(Device);
    VEK_LINK_SETTINGS Settings = Handle->LinkSettings;
};

TEST(BrenqLink, EveryPhyTypeShowsItsSpeedMediaAndMode) {
    const struct {
        uint32_t types;
        uint8_t types_25g;
        uint32_t speed, media, mode;
        const char* name;
    } cases[] = {
        {1 << 10, 0, 0x200, 6, 32, "CR4 40gb"},
        {1 << 1, 0, 0x20, 7, 13, "KX 1gb"},
        {1 << 17, 0, 0x8, 0, 2, "Copper"},
        {1 << 21, 0, 0x80, 1, 33, "LR 10gb"},
        {1 << 30, 0, 0x100, 7, 27, "KR2 20gb Serial No Backplane AN"},
        {0, 8, 0x1000, 0xFFFF, 40, "LR 25gb"},
        {1 << 27, 0, 0x20, 1, 0, "Unknown"},
    };
    LINK_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        bench.Offer(c.types, c.types_25g);
        const VEK_LINK_STATE state = bench.State();
        EXPECT_EQ(state.LinkEstablished, 1);
        EXPECT_EQ(state.LinkSpeedDuplex, c.speed);
        EXPECT_EQ(state.MediaType, c.media);
        EXPECT_EQ(_VekBrenqGetLinkMode(bench.Handle), c.mode);
        EXPECT_STREQ(VekGetLinkModeName(c.mode), c.name);
    }
}

TEST(BrenqLink, APulledCableIsSignalledOnceAndAFailedQueryIsNoState) {
    LINK_BENCH bench;
    EXPECT_EQ(bench.State().MediaPresent, 1);
    EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 0);
    BrenqModelPlugCable(bench.Device, false);
    ASSERT_TRUE(BrenqModelPostEvent(bench.Device, false, {}));
    EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 1);
    EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 0);
    VEK_LINK_STATE state = bench.State();
    EXPECT_EQ(state.LinkEstablished + state.MediaPresent + state.LinkSpeedDuplex, 0u);

    BrenqModelAnswer(bench.Device, 0x0607, BRENQ_MODEL_BROKEN, 1);
    EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_ADMINQ_COMMAND_FAILED);
}

TEST(BrenqLink, ChangesThatNobodyAskedForStaySignalledAndStopNoNvmCommand) {
    const auto write_word = [](VEK_ADAPTER_HANDLE handle) {
        return VekWriteEeprom16(handle, 0x7000, 0x1234);
    };
    const auto write_module = [](VEK_ADAPTER_HANDLE handle) {
        uint8_t data[2] = {};
        return VekUpdateFlashModule(handle, 3, data, sizeof data);
    };
    for (VEK_STATUS (*write)(VEK_ADAPTER_HANDLE) : {+write_word, +write_module}) {
        LINK_BENCH bench("", kBrenqOwnQueueFlags);
        (void)bench.State();  // asks for the events
        for (int i = 0; i < 100; ++i) BrenqModelPlugCable(bench.Device, i % 2 != 0);
        EXPECT_EQ(write(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 1);
    }
}

TEST(BrenqLink, AnAdapterThatIsNotOursAloneReadsTheRegister) {
    const struct {
        const char* settings;
        VEK_INIT_FLAGS flags;
        uint32_t speed;
    } cases[] = {
        {"", kBrenqToolsFlags, 0x200},
        {"", 0, 0x200},
        {"device=0x37CC", kBrenqToolsFlags, 0x80},
    };
    for (const auto& c : cases) {
        LINK_BENCH bench(c.settings, c.flags);
        const VEK_LINK_STATE state = bench.State();
        EXPECT_EQ(state.LinkEstablished, 1);
        EXPECT_EQ(state.LinkSpeedDuplex, c.speed);
        EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
        BrenqModelPlugCable(bench.Device, false);
        EXPECT_EQ(bench.State().LinkSpeedDuplex, 0u);
    }
}

TEST(BrenqLink, NothingRingsAToolsQueueThatAnotherAgentHolds) {
    LINK_BENCH bench("", kBrenqToolsFlags);
    EXPECT_EQ(VekSetLinkMode(bench.Handle, 31), VEK_SUCCESS);
    EXPECT_EQ(bench.Link.Configured.Types, 0x800800u);

    BrenqModelOtherAgentHoldsToolsQueue(bench.Device, true);
    MachineClearLog();
    EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_NE(_VekBrenqSetLinkMode(bench.Handle, 32), VEK_SUCCESS);
    EXPECT_EQ(VekGetMediaType(bench.Handle), VEK_MEDIA_UNKNOWN);
    EXPECT_EQ(LoggedOrder({0x80440, 0x804C0}), "");
}

TEST(BrenqLink, LookingForEventsTakesNoToolsQueue) {
    LINK_BENCH bench("", kBrenqToolsFlags);
    MachineClearLog();
    EXPECT_EQ(_VekBrenqCheckLinkStatusEvent(bench.Handle), 0);
    EXPECT_EQ(LoggedOrder(), "");

    ASSERT_EQ(_VekBrenqAcquireToolsAdminQ(bench.Handle), VEK_SUCCESS);
    BRENQ_MODEL_DESCRIPTOR link_event = {};
    link_event.Put(2, 2, 0x0607);
    ASSERT_TRUE(BrenqModelPostEvent(bench.Device, true, link_event));
    EXPECT_EQ(_VekBrenqCheckLinkStatusEvent(bench.Handle), 1);
    EXPECT_EQ(_VekBrenqReleaseToolsAdminQ(bench.Handle), VEK_SUCCESS);
}

TEST(BrenqLink, TheDefaultsAreWhatThePhyCanDo) {
    LINK_BENCH bench;
    EXPECT_EQ(bench.Settings.AutoNegAdvertisedSpeedDuplex, 0x280u);
    EXPECT_EQ(bench.Settings.ForcedSpeedDuplex, 0x280u);
    EXPECT_EQ(bench.Settings.AutoNegEnabled, 1);
    EXPECT_EQ(bench.Settings.LoopbackMode, 0u);

    bench.Link.Supported.Abilities = 0;
    bench.Link.Supported.Speeds = 0x08;
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_EQ(bench.Handle->LinkSettings.AutoNegEnabled, 0);
    EXPECT_FALSE(_VekBrenqInterface(bench.Handle)->Is40GbCapable);
}

TEST(BrenqLink, TheCapabilitiesAreAskedForFiveTimesWhileThePhyIsNotReady) {
    const struct {
        uint16_t answer;
        uint32_t times, speeds, milliseconds;
    } cases[] = {{5, 4, 0x280, 1510}, {5, 5, 0, 1510}, {BRENQ_MODEL_BROKEN, 1, 0, 10}};
    LINK_BENCH bench;
    for (const auto& c : cases) {
        BrenqModelAnswer(bench.Device, 0x0600, c.answer, c.times);
        uint32_t speeds = 1;
        const uint64_t milliseconds = MillisecondsOf([&] {
            EXPECT_EQ(VekGetLinkCapabilities(bench.Handle, &speeds),
                      c.speeds != 0 ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED);
        });
        EXPECT_EQ(speeds, c.speeds);
        EXPECT_EQ(milliseconds, c.milliseconds);
    }
}

TEST(BrenqLink, AResetSendsTheSettingsAndKeepsTheRest) {
    const struct {
        const char* what;
        uint16_t firmware;
        uint8_t negotiate;
        uint32_t flow_control;
        uint8_t abilities, speeds;
        uint32_t speed, transmit_pause, receive_pause;
    } cases[] = {
        {"negotiated", 4, 1, 0, 0x18, 0x1A, 0x200, 0x01, 0x05},
        {"old firmware", 3, 1, 1, 0x12, 0x1A, 0x200, 0x09, 0x09},
        {"forced", 5, 0, 2, 0x09, 0x08, 0x80, 0x09, 0x09},
        {"forced on old firmware", 3, 0, 3, 0x03, 0x08, 0x80, 0x09, 0x09},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LINK_BENCH bench;
        _VekBrenqHw(bench.Handle)->aq.firmware_major = c.firmware;
        bench.Link.Configured.Abilities = 0x18;
        bench.Link.Configured.EnergySavingTimes = 77;
        ModelSetRegister(bench.Device, kTransmitPause, 0x11);
        ModelSetRegister(bench.Device, kReceivePause, 0x05);
        bench.Settings.AutoNegEnabled = c.negotiate;
        bench.Settings.AutoNegAdvertisedSpeedDuplex = 0x2A4;  // 1 Gb/s is withheld on this cable
        bench.Settings.ForcedSpeedDuplex = 0x80;
        bench.Settings.AutoNegAdvertisedFlowControl = c.flow_control;

        VEK_LINK_STATE state;
        ASSERT_EQ(VekResetLink(bench.Handle, &bench.Settings, &state), VEK_SUCCESS);
        EXPECT_EQ(bench.Link.Configured.Abilities, c.abilities);
        EXPECT_EQ(bench.Link.Configured.Speeds, c.speeds);
        EXPECT_EQ(bench.Link.Configured.EnergySavingTimes, 77u);
        EXPECT_EQ(ModelRegister(bench.Device, kTransmitPause), c.transmit_pause);
        EXPECT_EQ(ModelRegister(bench.Device, kReceivePause), c.receive_pause);
        EXPECT_EQ(state.LinkSpeedDuplex, c.speed);
        EXPECT_EQ(state.LinkFlowControl, c.flow_control);
        EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 1);
    }
}

TEST(BrenqLink, AResetGoesOnWithoutAFlowControlRegister) {
    const struct {
        uint16_t opcode;
        uint32_t refused, transmit_pause, receive_pause;
    } cases[] = {
        {0xFF03, kTransmitPause, 0x11, 0x09},
        {0xFF04, kTransmitPause, 0x11, 0x09},
        {0xFF03, kReceivePause, 0x09, 0x05},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LINK_BENCH bench;
        ModelSetRegister(bench.Device, kTransmitPause, 0x11);
        ModelSetRegister(bench.Device, kReceivePause, 0x05);
        BrenqModelSwitches(bench.Device).Intercept = [&c](BRENQ_MODEL_COMMAND& command) {
            if (command.Request.Opcode() != c.opcode || command.Request.Get(20, 4) != c.refused) {
                return false;
            }
            command.Answer.Put(6, 2, BRENQ_MODEL_BROKEN);
            return true;
        };
        bench.Settings.AutoNegAdvertisedSpeedDuplex = 0x80;
        bench.Settings.AutoNegAdvertisedFlowControl = VEK_FLOW_CONTROL_BOTH;
        bench.Settings.LoopbackMode = 1;
        EXPECT_EQ(VekResetLink(bench.Handle, &bench.Settings, nullptr), VEK_SUCCESS);
        EXPECT_EQ(bench.Link.Configured.Speeds, 0x08);
        EXPECT_EQ(bench.State().LoopbackMode, 1u);
        EXPECT_EQ(ModelRegister(bench.Device, kTransmitPause), c.transmit_pause);
        EXPECT_EQ(ModelRegister(bench.Device, kReceivePause), c.receive_pause);
    }
}

TEST(BrenqLink, OnlyANewFlowControlReplacesThePauseThatThePhyAdvertises) {
    LINK_BENCH bench;
    bench.Link.Configured.Abilities = 0x13;
    ModelSetRegister(bench.Device, kTransmitPause, 0x08);
    ASSERT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
    const struct {
        uint32_t flow_control, advertised;
        bool refused;
    } steps[] = {
        {0, 3, false}, {1, 1, false}, {3, 3, false}, {2, 3, true},  {2, 2, false},
        {0, 2, true},  {0, 0, false}, {3, 3, false}, {0, 0, false}, {0, 0, false},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        BrenqModelAnswer(bench.Device, 0x0601, BRENQ_MODEL_BROKEN, step.refused);
        bench.Settings.AutoNegAdvertisedFlowControl = step.flow_control;
        EXPECT_EQ(VekResetLink(bench.Handle, &bench.Settings, nullptr),
                  step.refused ? VEK_ADAPTER_RESET_FAILED : VEK_SUCCESS);
        EXPECT_EQ(bench.State().LinkFlowControl, step.advertised);
        if (step.refused) continue;
        EXPECT_EQ(ModelRegister(bench.Device, kTransmitPause), step.advertised != 0 ? 0x08u : 0u);
    }
}

TEST(BrenqLink, SettingsThatAreNotInUseKeepSpeedsAndNegotiationOrBringThemBack) {
    LINK_BENCH bench("", VEK_INIT_EXCLUSIVE);
    bench.Link.Configured.Speeds = 0x08;
    for (VEK_LINK_SETTINGS* settings :
         {&bench.Settings, static_cast<VEK_LINK_SETTINGS*>(nullptr)}) {
        for (const uint8_t abilities : {0x18, 0x08}) {
            bench.Link.Configured.Abilities = abilities;
            ASSERT_EQ(VekResetLink(bench.Handle, settings, nullptr), VEK_SUCCESS);
            EXPECT_EQ(bench.Link.Configured.Abilities, abilities);
            EXPECT_EQ(bench.Link.Configured.Speeds, 0x08);
        }
    }
    VEK_LINK_SETTINGS others = bench.Settings;
    others.ForcedSpeedDuplex = VEK_SPEED_40G;
    bench.Link.Configured.Abilities = 0x18;
    for (VEK_LINK_SETTINGS* settings : {&others, &others, &bench.Settings}) {
        ASSERT_EQ(VekResetLink(bench.Handle, settings, nullptr), VEK_SUCCESS);
        EXPECT_EQ(bench.Link.Configured.Abilities, settings == &others ? 0x08 : 0x18);
        EXPECT_EQ(bench.Link.Configured.Speeds, settings == &others ? 0x10 : 0x08);
    }
}

TEST(BrenqLink, AResetEntersKeepsAndLeavesALoopback) {
    const struct {
        uint32_t asked;
        VEK_STATUS status;
        uint32_t mode;
    } steps[] = {
        {1, VEK_SUCCESS, 1},
        {0xFFFF, VEK_SUCCESS, 1},
        {0, VEK_SUCCESS, 0},
        {2, VEK_ADMINQ_COMMAND_FAILED, 0},
    };
    for (const char* settings : {"", "device=0x154B"}) {
        LINK_BENCH bench(settings);
        for (const auto& step : steps) {
            const bool refused_by_fpga = *settings != 0 && step.status != VEK_SUCCESS;
            bench.Settings.LoopbackMode = step.asked;
            VEK_LINK_STATE state;
            EXPECT_EQ(VekResetLink(bench.Handle, &bench.Settings, &state),
                      refused_by_fpga ? VEK_ADAPTER_RESET_FAILED : step.status);
            EXPECT_EQ(state.LoopbackMode, step.mode) << settings << step.asked;
            if (step.status == VEK_SUCCESS) continue;
            EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
        }
    }
}

TEST(BrenqLink, SettingsKeepNoLoopbackThatTheAdapterLacksWhenTheResetFailsBeforeIt) {
    LINK_BENCH bench;
    for (const uint32_t mode : {2, 4, 7, 1}) {
        BrenqModelAnswer(bench.Device, 0x0601, BRENQ_MODEL_BROKEN, 1);
        bench.Settings.LoopbackMode = mode;
        EXPECT_EQ(VekResetLink(bench.Handle, &bench.Settings, nullptr), VEK_ADAPTER_RESET_FAILED);
        EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
        EXPECT_EQ(bench.State().LoopbackMode, mode == 1 ? 1u : 0u);
    }
}

TEST(BrenqLink, APartitionedPortKeepsItsPhyButLoopsBack) {
    LINK_BENCH bench;
    BrenqModelAnswer(bench.Device, 0x0601, BRENQ_MODEL_BROKEN);
    bench.Settings.LoopbackMode = 1;
    EXPECT_EQ(VekResetLink(bench.Handle, &bench.Settings, nullptr), VEK_ADAPTER_RESET_FAILED);
    EXPECT_EQ(bench.State().LoopbackMode, 0u);

    _VekBrenqHw(bench.Handle)->device_capabilities.flex10_enabled = true;
    ModelSetRegister(bench.Device, kTransmitPause, 0x10);
    bench.Settings.AutoNegAdvertisedFlowControl = VEK_FLOW_CONTROL_BOTH;
    EXPECT_EQ(VekResetLink(bench.Handle, &bench.Settings, nullptr), VEK_NOT_SUPPORTED_IN_MODE);
    EXPECT_EQ(ModelRegister(bench.Device, kTransmitPause), 0x10u);
    EXPECT_EQ(bench.State().LoopbackMode, 1u);
    EXPECT_EQ(VekSetLinkMode(bench.Handle, 31), VEK_NOT_SUPPORTED_IN_MODE);
}

TEST(BrenqLink, TheQlxPhysAdvertisementsGiveTheNegotiationMode) {
    const struct {
        uint16_t standard, extra;
        uint32_t mode;
    } cases[] = {{0xFFFF, 0xFFFF, 5}, {0x00A1, 1, 0},    {0x001F, 0, 4},
                 {0, 0x10, 2},        {0xFFE0, 0x00, 1}, {0x00A0, 0x330, 3}};
    LINK_BENCH bench("device=0x158B");
    for (const auto& c : cases) {
        ASSERT_EQ(VekWritePhyRegister16Ex(bench.Handle, 7, 0x11, c.standard), VEK_SUCCESS);
        ASSERT_EQ(VekWritePhyRegister16Ex(bench.Handle, 7, 0x8014, c.extra), VEK_SUCCESS);
        EXPECT_EQ(bench.State().AutoNegMode, c.mode);
    }
}

TEST(BrenqLinkModes, TheOfferFollowsThePhyTypes) {
    const struct {
        const char* settings;
        uint32_t types;
        uint8_t types_25g;
        std::vector<uint32_t> modes;
        uint32_t layers;
    } cases[] = {
        {"", 0x0100'0402, 0, {32, 32}, 0x8200},
        {"device=0x37CC", 0x0100'0402, 0, {5, 32, 32}, 0x8200},
        {"", 0x0050'0000, 0x9, {2, 35, 37, 40}, 0x1200'0048},
        {"",
         0xFFFF'FFFF,
         0xF,
         {3, 5,  12, 17, 28, 6,  18, 16, 29, 30, 32, 31,
          2, 35, 33, 31, 32, 36, 34, 27, 37, 38, 39, 40},
         0x1FFF'DADF},
    };
    for (const auto& c : cases) {
        LINK_BENCH bench(c.settings);
        bench.Offer(c.types, c.types_25g);
        uint32_t modes[VEK_MAX_LINK_MODES];
        uint32_t count = 0;
        ASSERT_EQ(bench.Handle->Table.GetSupportedLinkMode(bench.Handle, modes, &count),
                  VEK_SUCCESS);
        EXPECT_EQ(std::vector(modes, modes + count), c.modes);
        uint32_t layers = 1;
        ASSERT_EQ(VekGetSfpModuleType(bench.Handle, &layers), VEK_SUCCESS);
        EXPECT_EQ(layers, c.layers);
    }
    EXPECT_STREQ(VekGetLinkModeName(5), "1000BASE-KX");
}

TEST(BrenqLinkModes, TheLinkComesUpInEachModeAndAtEachSpeedWhateverWasSetBefore) {
    LINK_BENCH bench;
    for (const uint32_t speed : {0x80, 0x200, 0x80}) {
        for (const uint32_t mode : {31, 32, 31}) {
            ASSERT_EQ(VekSetLinkMode(bench.Handle, mode), VEK_SUCCESS);
            EXPECT_EQ(bench.State().LinkSpeedDuplex, mode == 31 ? 0x80u : 0x200u);
        }
        bench.Settings.AutoNegAdvertisedSpeedDuplex = speed;
        ASSERT_EQ(VekResetLink(bench.Handle, &bench.Settings, nullptr), VEK_SUCCESS);
        EXPECT_EQ(bench.State().LinkSpeedDuplex, speed);
    }

    bench.Offer(1 << 20 | 1 << 27);  // over fiber; 1 Gb/s has no mode there
    ASSERT_EQ(_VekBrenqSetLinkMode(bench.Handle, 35), VEK_SUCCESS);
    bench.Settings.AutoNegAdvertisedSpeedDuplex = 0x20;
    ASSERT_EQ(VekResetLink(bench.Handle, &bench.Settings, nullptr), VEK_SUCCESS);
    EXPECT_EQ(bench.State().LinkSpeedDuplex, 0x20u);
}

TEST(BrenqLinkModes, SettingOneRestrictsThePhyAndAnUnknownOneSendsNothing) {
    const struct {
        uint32_t mode, types;
        uint8_t types_25g, speeds;
    } steps[] = {
        {2, 0x4E0000, 0, 0x7E},   {38, 0, 2, 0x7E},        {5, 0x2, 0, 0x7E},
        {32, 0x1000400, 0, 0x7E}, {31, 0x800800, 0, 0x7A},  // coming from a direct-attach cable
    };
    LINK_BENCH bench;
    bench.Offer(0x7FFF'FFFF, 0xF);
    for (const auto& step : steps) {
        SCOPED_TRACE(step.mode);
        ASSERT_EQ(VekSetLinkMode(bench.Handle, step.mode), VEK_SUCCESS);
        EXPECT_EQ(bench.Link.Configured.Types, step.types);
        EXPECT_EQ(bench.Link.Configured.Types25G, step.types_25g);
        EXPECT_EQ(bench.Link.Configured.Speeds, step.speeds);
    }
    MachineClearLog();
    EXPECT_EQ(_VekBrenqSetLinkMode(bench.Handle, 99), VEK_INVALID_PARAMETER);
    EXPECT_EQ(LoggedOrder(), "");
}

}  // namespace
