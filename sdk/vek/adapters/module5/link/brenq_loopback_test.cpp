#include "module5/link/brenq_loopback.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "adapter.h"
#include "machine/models/brenq/phy_model.h"
#include "machine/models/brenq/traffic_model.h"
#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/phy/brenq_phy_fixture.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint32_t kMacSetup = 0x8C260;

uint32_t ModeOf(VEK_ADAPTER_HANDLE handle) {
    uint32_t mode = 99;
    EXPECT_EQ(_VekBrenqGetLoopbackMode(handle, &mode), VEK_SUCCESS);
    return mode;
}

bool ComesBack(VEK_ADAPTER_HANDLE handle) {
    const TEST_FRAME frame = TestFrame(200, 7);
    EXPECT_EQ(SendTestFrame(handle, frame), VEK_SUCCESS);
    const TEST_FRAME received = ReceiveTestFrame(handle);
    EXPECT_TRUE(ReceiveTestFrame(handle).empty());
    return received == frame;
}

TEST(BrenqLoopback, FramesComeBackInEveryModeThatTheAdapterHas) {
    const struct {
        const char* settings;
        std::vector<uint32_t> modes;
    } cases[] = {
        {"", {1, 6}},
        {"direct=1", {1, 6}},
        {"device=0x37CC", {1, 6}},
        {"device=0x1589", {1, 2, 4, 6}},
        {"device=0x158B", {1, 2, 6, 7}},
        {"device=0x154B", {1}},
    };
    for (const auto& c : cases) {
        BRENQ_OPEN_BENCH bench(c.settings, kTrafficFlags);
        StartTraffic(bench.Handle);
        for (uint32_t mode = 1; mode <= 8; ++mode) {
            SCOPED_TRACE(std::string(c.settings) + " mode " + std::to_string(mode));
            const bool has_it = std::ranges::count(c.modes, mode) != 0;
            EXPECT_EQ(_VekBrenqSetLoopbackMode(bench.Handle, mode), has_it);
            EXPECT_EQ(ModeOf(bench.Handle), has_it ? mode : 0);
            EXPECT_EQ(ComesBack(bench.Handle), has_it);
            BrenqModelInjectFrame(bench.Device, TestFrame(64));
            EXPECT_EQ(ReceiveTestFrame(bench.Handle).empty(), has_it && mode != 6);

            EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 0));
            EXPECT_FALSE(ComesBack(bench.Handle));
            EXPECT_TRUE(BrenqModelSwitch(bench.Device).Vebs.empty());
            EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, 0);
        }
    }
}

TEST(BrenqLoopback, OneModeEndsBeforeTheNextAndTheReleaseEndsTheLast) {
    for (const bool integrated : {false, true}) {
        BRENQ_OPEN_BENCH bench(integrated ? "device=0x37CC" : "", kTrafficFlags);
        const auto& vebs = BrenqModelSwitch(bench.Device).Vebs;
        for (const uint32_t mode : {1, 1, 6, 6}) {
            EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, mode));
            EXPECT_EQ(ModeOf(bench.Handle), mode);
            EXPECT_EQ(vebs.size(), integrated || mode == 6 ? 1u : 0u);
        }
        MachineFail(MACHINE_COMMAND, 1);
        bench.Close();
        EXPECT_TRUE(MachineFailed() && vebs.empty());
    }
}

TEST(BrenqLoopback, EachPortChangesAndRestoresItsOwnMac) {
    const struct {
        uint32_t before, looped, after, lanes, lanes_looped, lanes_after;
    } ports[] = {
        {0x2080'0301, 0x4000'0501, 0x2000'0301, 0x8E040, 7, 1},
        {0x0000'0202, 0x4000'0402, 0x0000'0202, 0x8E044, 7, 1},  // of 10 Gb/s
        {0x2000'0100, 0x4000'0500, 0x2000'0100, 0xA403C, 0x06, 0},
        {0x0000'0700, 0x4000'0500, 0x0000'0700, 0xA403C, 0x30, 0},
    };
    BRENQ_BENCH bench("", "adapter 0:3:0.2 brenq\nadapter 0:3:0.3 brenq\n");
    MACHINE_DEVICE* devices[4];
    VEK_ADAPTER_HANDLE handles[4];
    for (int i = 0; i < 4; ++i) {
        SCOPED_TRACE(i);
        devices[i] = MachineDevice(("0:3:0." + std::to_string(i)).c_str());
        if (i == 1) BrenqModelLink(devices[i]).Supported.Speeds = 0x08;
        ModelSetRegister(devices[i], kMacSetup, ports[i].before);
        ASSERT_EQ(OpenFunction(devices[i], kTrafficFlags, &handles[i]), VEK_SUCCESS);
        EXPECT_TRUE(_VekBrenqSetLoopbackMode(handles[i], 1));
        EXPECT_EQ(ModelRegister(devices[i], 0x1E2000), i == 1 ? 0x8000u : 0u);
        EXPECT_EQ(ModelRegister(devices[i], 0x1E3050), i == 1 ? 0u : 1u);
        EXPECT_EQ(ModelRegister(devices[i], kMacSetup), ports[i].looped);
        EXPECT_EQ(ModelRegister(devices[i], ports[i].lanes), ports[i].lanes_looped);
    }
    for (int i = 0; i < 4; ++i) {
        SCOPED_TRACE(i);
        EXPECT_EQ(VekReleaseAdapter(handles[i]), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(devices[i], kMacSetup), ports[i].after);
        EXPECT_EQ(ModelRegister(devices[i], ports[i].lanes), ports[i].lanes_after);
    }
}

TEST(BrenqLoopback, NoFailedCommandPassesForAModeThatIsNotInForce) {
    for (const uint32_t mode : {1, 6}) {
        FailEachStep({MACHINE_COMMAND}, [&](FAILING_STEP& step) {
            BRENQ_OPEN_BENCH bench("device=0x37CC", kTrafficFlags);
            step.Arm();
            const bool entered = _VekBrenqSetLoopbackMode(bench.Handle, mode);
            const bool failed = step.Disarm();
            EXPECT_TRUE(entered || failed);
            EXPECT_TRUE(entered || _VekBrenqSetLoopbackMode(bench.Handle, mode));
            EXPECT_EQ(ModeOf(bench.Handle), mode);
            EXPECT_EQ(ModelRegister(bench.Device, 0x8E040), mode == 1 ? 7u : 0u);
            bench.Close();
            EXPECT_TRUE(BrenqModelSwitch(bench.Device).Vebs.empty());
        });
    }
}

TEST(BrenqLoopback, NoFailedCommandPassesForALoopbackThatHasEnded) {
    const auto by_itself = [](VEK_ADAPTER_HANDLE h) { return _VekBrenqSetLoopbackMode(h, 0); };
    const auto by_a_link_reset = [](VEK_ADAPTER_HANDLE h) {
        return VekResetLink(h, nullptr, nullptr) == VEK_SUCCESS;
    };
    const struct {
        const char* settings;
        MACHINE_EVENT event;
        bool (*leave)(VEK_ADAPTER_HANDLE);
    } cases[] = {
        {"device=0x37CC", MACHINE_COMMAND, by_itself},
        {"device=0x37CC", MACHINE_COMMAND, by_a_link_reset},
        {"direct=1", MACHINE_READ, by_itself},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BRENQ_OPEN_BENCH bench(c.settings, kTrafficFlags);
        FailEachStep({c.event}, [&](FAILING_STEP& step) {
            ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 1));
            step.Arm();
            const bool left = c.leave(bench.Handle);
            const bool failed = step.Disarm();
            EXPECT_TRUE(left || failed);
            EXPECT_TRUE(left || c.leave(bench.Handle));
            EXPECT_EQ(ModeOf(bench.Handle), 0u);
            EXPECT_EQ(ModelRegister(bench.Device, kMacSetup), 0u);
            EXPECT_EQ(ModelRegister(bench.Device, 0x8E040), 1u);
            EXPECT_TRUE(BrenqModelSwitch(bench.Device).Vebs.empty());
        });
    }
}

TEST(BrenqLoopback, TheToolsQueueKnowsNoVsiButReachesThePhy) {
    BRENQ_OPEN_BENCH bench("device=0x158B", kBrenqToolsFlags);
    for (const uint32_t mode : {7, 0}) {
        EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, mode));
        EXPECT_EQ(ModeOf(bench.Handle), mode);
    }
}

TEST(BrenqLoopback, LeavingFailsWhileTheFirmwareKeepsTheVebOrTheVsi) {
    for (const uint16_t opcode : {0x0243, 0x0211}) {
        BRENQ_OPEN_BENCH bench("", kTrafficFlags);
        ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 6));
        BrenqModelAnswer(bench.Device, opcode, BRENQ_MODEL_BROKEN, 1);
        EXPECT_FALSE(_VekBrenqSetLoopbackMode(bench.Handle, 0));
        EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 0));
        EXPECT_TRUE(BrenqModelSwitch(bench.Device).Vebs.empty());
    }
}

TEST(BrenqLoopback, AResetMeanwhileLeavesNoVebBehind) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 6));
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    // A VEB lies between the VSI and its uplink as long as it exists.
    uint16_t& uplink = BrenqModelSwitch(bench.Device).Vsis.front().Uplink;
    const uint16_t own_uplink =
        std::exchange(uplink, BrenqModelSwitch(bench.Device).Vebs.front().Seid);
    BrenqModelAnswer(bench.Device, 0x0200, BRENQ_MODEL_BROKEN, 1);
    EXPECT_FALSE(_VekBrenqSetLoopbackMode(bench.Handle, 0));
    EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 0));
    EXPECT_TRUE(BrenqModelSwitch(bench.Device).Vebs.empty());
    uplink = own_uplink;
    EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 6));
}

TEST(BrenqLoopback, ARepeatAfterAFailureDeletesNoOtherVeb) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    auto& vebs = BrenqModelSwitch(bench.Device).Vebs;
    vebs.push_back({0x1F0, 0, 0, 0, 0});  // a virtual function's
    ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 6));
    BrenqModelAnswer(bench.Device, 0x0211, BRENQ_MODEL_BROKEN, 1);
    EXPECT_FALSE(_VekBrenqSetLoopbackMode(bench.Handle, 0));
    EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 0));
    ASSERT_EQ(vebs.size(), 1u);
    EXPECT_EQ(vebs.front().Seid, 0x1F0);
}

TEST(BrenqLoopback, TheFirmwaresWordHolds) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    for (const auto& [reported, mode] : {std::pair{1, 2u}, {2, 4u}, {4, 1u}, {3, 0u}}) {
        BrenqModelLink(bench.Device).Loopback = reported;
        EXPECT_EQ(ModeOf(bench.Handle), mode);
    }
}

TEST(BrenqLoopback, ADwqlLoopbackThatDoesNotComeUpIsUndone) {
    const struct {
        const char* what;
        uint32_t mode, device, reg, seconds;  // device 0: a register of the controller
    } cases[] = {
        {"no link", 2, 0, 0x1E2420, 4},
        {"another PHY", 2, 4, 0xE812, 4},
        {"another PHY, external", 4, 4, 0xE812, 9},
        {"no negotiation", 4, 7, 1, 9},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_OPEN_BENCH bench("device=0x1589", kTrafficFlags);
        if (c.device == 0) {
            ModelForceBits(bench.Device, c.reg, UINT32_MAX, 0);
        } else {
            BrenqModelForcePhyBits(bench.Device, c.device, c.reg, 0x0030, 0);
        }
        const uint64_t waited =
            MillisecondsOf([&] { EXPECT_FALSE(_VekBrenqSetLoopbackMode(bench.Handle, c.mode)); });
        EXPECT_EQ(waited / 1000, c.seconds);
        EXPECT_EQ(BrenqModelPhyRegister(bench.Device, 4, 0xC444), 0);
        EXPECT_EQ(BrenqModelPhyRegister(bench.Device, 1, 0xE400), 0);
        EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, 0);
    }
}

TEST(BrenqLoopback, AQlxLoopbackThatFailsHalfWayIsUndone) {
    for (const uint32_t mode : {2, 7}) {
        BRENQ_PHY_BENCH bench(kQlxAdapter);
        const auto enter = [&] {
            return _VekBrenqSetLoopbackMode(bench.Handle, mode) ? VEK_SUCCESS : VEK_TIMEOUT;
        };
        bench.StallEachFrame(enter, [&] {
            EXPECT_EQ(ModeOf(bench.Handle), 0u);
            EXPECT_TRUE(bench.FirmwareIsInCharge());
        });
    }
}

TEST(BrenqLoopback, ARequestAfterAQlxLoopbackWasLeftHalfWayReachesEveryLane) {
    const struct {
        uint32_t mode, device, bit;
        std::vector<uint32_t> lanes;
    } kinds[] = {
        {2, 1, 0x0001, {0, 0x2000, 0x4000, 0x6000}},
        {7, 3, 0x4000, {0, 0x1000, 0x2000, 0x2200, 0x2400, 0x2600, 0x3000, 0x3200, 0x3400, 0x3600}},
    };
    enum REQUEST { LEAVE, RESET_LINK, ENTER };
    for (const auto& kind : kinds) {
        for (const REQUEST request : {LEAVE, RESET_LINK, ENTER}) {
            BRENQ_PHY_BENCH bench(kQlxAdapter);
            VEK_LINK_SETTINGS settings = bench.Handle->LinkSettings;
            settings.LoopbackMode = 0;
            SCOPED_TRACE(testing::Message() << kind.mode << " " << request);
            const auto stall = [&](uint32_t n) {
                return BrenqModelStallMdioFrame(bench.Device, n);
            };
            FailEachStep({.Switch = stall}, [&](FAILING_STEP& step) {
                ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, kind.mode));
                step.Arm();
                _VekBrenqSetLoopbackMode(bench.Handle, 0);
                if (!step.Disarm()) return;

                ASSERT_TRUE(
                    request == RESET_LINK
                        ? VekResetLink(bench.Handle, &settings, nullptr) == VEK_SUCCESS
                        : _VekBrenqSetLoopbackMode(bench.Handle, request == ENTER ? kind.mode : 0));
                for (const uint32_t lane : kind.lanes) {
                    ASSERT_EQ((bench.Phy(kind.device, lane) & kind.bit) != 0, request == ENTER)
                        << lane;
                }
            });
        }
    }
}

TEST(BrenqLoopback, NoFailedPhyCommandPassesForADwqlLoopbackThatHasEnded) {
    for (const uint32_t mode : {2, 4}) {
        BRENQ_PHY_BENCH bench(kCopperAdapter);
        const auto stall = [&](uint32_t n) { return BrenqModelStallMdioFrame(bench.Device, n); };
        FailEachStep({.Switch = stall}, [&](FAILING_STEP& step) {
            ASSERT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, mode));
            step.Arm();
            const bool left = _VekBrenqSetLoopbackMode(bench.Handle, 0);
            step.Disarm();
            EXPECT_EQ(ModeOf(bench.Handle) == 0, left);
            EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 0));
        });
    }
}

TEST(BrenqLoopback, TheDwqlPhysOwnLoopbackNeedsNoCable) {
    BRENQ_OPEN_BENCH bench("device=0x1589", kTrafficFlags);
    BrenqModelPlugCable(bench.Device, false);
    EXPECT_TRUE(_VekBrenqSetLoopbackMode(bench.Handle, 2));
    EXPECT_EQ(ModelRegister(bench.Device, kMacSetup), 0x8000'0404u);
}

TEST(BrenqLoopback, TheLineLoopbackSendsThePeersFramesBackUntilTheRelease) {
    BRENQ_PAIR_BENCH bench;
    for (const bool release : {false, true}) {
        ASSERT_EQ(VekSetLineLoopback(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_TRUE(ComesBack(bench.Peer));
        EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());
        if (release) {
            ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
            StartTraffic(bench.Handle);
        } else {
            ASSERT_EQ(VekSetLineLoopback(bench.Handle, 0), VEK_SUCCESS);
        }
        EXPECT_FALSE(ComesBack(bench.Peer));
        EXPECT_FALSE(ReceiveTestFrame(bench.Handle).empty());
    }
}

}  // namespace
