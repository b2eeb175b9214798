#include "module0/link/k30x_loopback.h"

#include <gtest/gtest.h>

#include <utility>

#include "machine/models/dovra/phy_model.h"
#include "module0/k30x_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

VEK_LINK_STATE SettledState(VEK_ADAPTER_HANDLE handle) {
    VekDelayMilliseconds(100);
    VEK_LINK_STATE state = {};
    EXPECT_EQ(VekGetLinkState(handle, &state), VEK_SUCCESS);
    return state;
}

VEK_LINK_SETTINGS Asking(uint32_t mode, uint32_t speed) {
    return {32, 1, 0x2F, 0, speed, mode, 0, {}};
}

TEST_FRAME SendAndReceive(VEK_ADAPTER_HANDLE handle, const TEST_FRAME& frame) {
    EXPECT_EQ(VekSetTransmitUnit(handle, 1), VEK_SUCCESS);
    EXPECT_EQ(VekSetReceiveUnit(handle, 1), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(handle, frame), VEK_SUCCESS);
    TEST_FRAME received = ReceiveTestFrame(handle);
    if (received.size() == frame.size() + 4) received.resize(frame.size());  // its check sequence
    return received;
}

void ExpectFramesLoop(K30X_BENCH& bench, uint32_t mode) {
    ASSERT_EQ(K30xStartInLoopback(bench.Handle, mode), VEK_SUCCESS);
    EXPECT_EQ(SettledState(bench.Handle).LoopbackMode, mode);
    EXPECT_EQ(SendAndReceive(bench.Handle, TestFrame(200)), TestFrame(200));
}

void ExpectFramesLoopUntilALinkReset(K30X_BENCH& bench, uint32_t mode) {
    VEK_LINK_SETTINGS settings = {};
    ASSERT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
    ExpectFramesLoop(bench, mode);
    (void)VekResetLink(bench.Handle, &settings, nullptr);
    EXPECT_EQ(SettledState(bench.Handle).LoopbackMode, VEK_LOOPBACK_NONE);
    EXPECT_EQ(SendAndReceive(bench.Handle, TestFrame(200)), TEST_FRAME{});
}

void ExpectFramesLoopUntilAReset(K30X_BENCH& bench, uint32_t mode) {
    ExpectFramesLoop(bench, mode);
    if (mode == VEK_LOOPBACK_PHY && VekResetPhy(bench.Handle) == VEK_SUCCESS) {
        EXPECT_EQ(SettledState(bench.Handle).LoopbackMode, VEK_LOOPBACK_NONE);
    }
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(SettledState(bench.Handle).LoopbackMode, VEK_LOOPBACK_NONE);
    StartTraffic(bench.Handle);
    EXPECT_EQ(SendAndReceive(bench.Handle, TestFrame(200)), TEST_FRAME{});
}

TEST(K30xLoopback, EveryMacIndexLoopsAFrameInItsMacAndItsPhy) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        for (const uint32_t mode : {VEK_LOOPBACK_MAC, VEK_LOOPBACK_PHY}) {
            if (mode == VEK_LOOPBACK_PHY && sample.Index == K30X_K302) continue;
            SCOPED_TRACE(testing::Message() << sample.Index << " mode " << mode);
            K30X_OPEN_BENCH bench(sample.DeviceId);
            ExpectFramesLoopUntilALinkReset(bench, mode);
            ExpectFramesLoopUntilAReset(bench, mode);
        }
    }
    K30X_OPEN_BENCH fiber_behind_a_phy(VEK_DEVICE_K305_F1);
    ExpectFramesLoopUntilALinkReset(fiber_behind_a_phy, VEK_LOOPBACK_PHY);
}

TEST(K30xLoopback, OfAPhyBehindSgmiiEndsWithAResetAndWithTheRelease) {
    for (const uint16_t device : {VEK_DEVICE_K475_G1, VEK_DEVICE_K461_G1}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        K30X_OPEN_BENCH bench(device);
        for (const bool releases : {false, true}) {
            ASSERT_EQ(K30xStartInLoopback(bench.Handle, VEK_LOOPBACK_PHY), VEK_SUCCESS);
            EXPECT_EQ(SendAndReceive(bench.Handle, TestFrame(60)), TestFrame(60));
            if (releases) {
                ASSERT_EQ(VekReleaseAdapter(std::exchange(bench.Handle, nullptr)), VEK_SUCCESS);
                ASSERT_EQ(bench.Open(), VEK_SUCCESS);
            }
            ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
            const VEK_LINK_STATE state = SettledState(bench.Handle);
            EXPECT_EQ(state.LoopbackMode, VEK_LOOPBACK_NONE);
            EXPECT_EQ(state.LinkSpeedDuplex, VEK_SPEED_1G);
        }
    }
}

TEST(K30xLoopback, EndsWithTheReleaseOfAnAdapterThatIsOpenForItsFlash) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K305_T1, "", VEK_INIT_FLASH);
    VEK_LINK_SETTINGS settings = Asking(VEK_LOOPBACK_PHY, VEK_SPEED_1G);
    (void)VekResetLink(bench.Handle, &settings, nullptr);
    ASSERT_NE(DovraModelPhyRegister(bench.Device, 0, 0) & 0x4000, 0);
    bench.Close();
    EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 0) & 0x4000, 0);
}

TEST(K30xLoopback, EverySerdesLoopsAFrameInTheDark) {
    for (const uint16_t device : {VEK_DEVICE_K302_F1, VEK_DEVICE_K361_F1, VEK_DEVICE_K365_S1,
                                  VEK_DEVICE_K366_S1, VEK_DEVICE_K330_S1, VEK_DEVICE_K461_S1}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        K30X_OPEN_BENCH bench(device);
        DovraModelSetPartner(bench.Device, DOVRA_MODEL_PARTNER::DARK);
        ASSERT_EQ(K30xStartInLoopback(bench.Handle, K30X_LOOPBACK_TRANSCEIVER), VEK_SUCCESS);
        EXPECT_EQ(SendAndReceive(bench.Handle, TestFrame(60)), TestFrame(60));

        VEK_LINK_SETTINGS settings = Asking(VEK_LOOPBACK_NONE, VEK_SPEED_1G);
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_NO_LINK);
        EXPECT_EQ(SettledState(bench.Handle).LoopbackMode, VEK_LOOPBACK_NONE);
    }
}

TEST(K30xLoopback, EachPhyGetsItsScript) {
    constexpr uint32_t kPhy = VEK_LOOPBACK_PHY, kPlug = VEK_LOOPBACK_EXTERNAL;
    const std::string analog = " 1D=1F 1E=8FFC 1D=1A 1E=8FF0";
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t mode, speed;
        std::string phy;   // the last writes
        uint32_t control;  // what is set in a device control of 0
    } cases[] = {
        {VEK_DEVICE_K303_T1, "", kPhy, 0x20, analog + " 0=4100 14=70 10=800", 0x1A81},
        {VEK_DEVICE_K305_T1, "", kPhy, 0x20, "10=808 0=9140 0=8140 0=4140" + analog, 0x1A81},
        {VEK_DEVICE_K305_T1, "", kPhy, 0x8, "0=8140 0=8100 14=C14 0=E100 0=6100" + analog, 0x19C1},
        {VEK_DEVICE_K305_T1, "", kPhy, 0x2, "0=8140 0=8100 14=C04 0=8100 0=4100" + analog, 0x18C1},
        {VEK_DEVICE_K475_G1, "", kPhy, 0x8, "0=6100" + analog, 0x19C1},
        {VEK_DEVICE_K361_T1, "", kPhy, 0x2, "0=4100 10=4000", 0x1801},
        {VEK_DEVICE_K364_T1, "", kPhy, 0x8, "2.15=5 0=9140 0=6100", 0x1981},
        {VEK_DEVICE_K390_T1, "", kPhy, 0x8, "C1.10=1CC 2.15=1045 0=A100 0=6100", 0},
        {VEK_DEVICE_QXV9_T1, "", kPhy, 0x20, "0=4140 0=4140", 0x1A41},
        {VEK_DEVICE_QXV9_T1, "phy=0x00154210", kPhy, 0x20, "0=6100", 0x1941},
        {VEK_DEVICE_QXV9_T1, "phy=0x01410F11", kPhy, 0x20,
         "301.10=C 308.10=40 301.10=4C 301.14=400 0=4140", 0x1A41},
        {VEK_DEVICE_ZWB1_T1, "phy=0x004DD200", kPhy, 0x2,
         "FFF2.3=3FF 301.10=21C0 308.10=440 308.12=101", 0},
        {VEK_DEVICE_ZWB2_T1, "", kPhy, 0x8, "13=8001 0=6100", 0},
        {VEK_DEVICE_K305_T1, "", kPlug, 0x2, "0=8100 0=100", 0x1841},
        {VEK_DEVICE_ZWB2_T1, "", kPlug, 0x8, "0=A100 0=2100 302.11=9004", 0x1941},
        {VEK_DEVICE_K366_T1, "", kPlug, 0x20, "0=140 9=1B00 12=1610 F9.17=3F1C", 0},
        {VEK_DEVICE_K364_T1, "", kPlug, 0x20, "0=1340", 0x40},
        {VEK_DEVICE_K475_G1, "", kPlug, 0x8000, "6.12=8 13=80", 0x40},
        {VEK_DEVICE_QXV8_T1, "phy=0x00154210", kPlug, 0x8000, "0=A100 0=2100", 0x1941},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.device << " " << c.settings << " mode "
                                        << c.mode << " at " << c.speed);
        K30X_OPEN_BENCH bench(c.device, c.settings);
        bench.Set(0, 0);
        bench.PhyWrites();
        VEK_LINK_SETTINGS settings = Asking(c.mode, c.speed);
        EXPECT_TRUE(_VekK30xSetLoopbackMode(bench.Handle, &settings));
        const std::string written = bench.PhyWrites();
        EXPECT_TRUE(written.ends_with(c.phy)) << written;
        EXPECT_EQ(bench.Register(0) & 0x1BC1, c.control);
        EXPECT_EQ(_VekK30xInterface(bench.Handle)->LoopbackMode, c.mode);
        EXPECT_EQ(bench.Handle->Stopped, 1);
    }
}

TEST(K30xLoopback, AModeThatThePortLacksIsReplacedOrRefused) {
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t mode, speed;
        bool done;
        uint32_t final_mode, final_speed;
    } cases[] = {
        {VEK_DEVICE_K300_T1, "", 3, 0x20, true, 2, 0x20},
        {VEK_DEVICE_K361_T1, "", 3, 0x20, false, 3, 0x20},
        {VEK_DEVICE_K361_T1, "", 9, 0x20, false, 0, 0x20},
        {VEK_DEVICE_K302_F1, "", 2, 0x20, false, 2, 0x20},
        {VEK_DEVICE_K304_F1, "", 2, 0x20, false, 2, 0x20},
        {VEK_DEVICE_K361_S1, "", 2, 0x20, false, 2, 0x20},
        {VEK_DEVICE_K366_S1, "", 2, 0x20, false, 2, 0x20},
        {VEK_DEVICE_K365_B1, "", 2, 0x20, true, 4, 0x2},
        {VEK_DEVICE_K461_B1, "", 2, 0x20, true, 4, 0x8},
        {VEK_DEVICE_K366_B1, "", 2, 0x20, true, 2, 0x20},
        {VEK_DEVICE_K366_T1, "", 4, 0x4, false, 4, 0x4},
        {VEK_DEVICE_QXV8_T1, "phy=0x00154210", 4, 0x20, false, 4, 0x20},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.device << " mode " << c.mode);
        K30X_OPEN_BENCH bench(c.device, c.settings);
        VEK_LINK_SETTINGS settings = Asking(c.mode, c.speed);
        EXPECT_EQ(_VekK30xSetLoopbackMode(bench.Handle, &settings), c.done);
        EXPECT_EQ(settings.LoopbackMode, c.final_mode);
        EXPECT_EQ(settings.ForcedSpeedDuplex, c.final_speed);
        EXPECT_EQ(_VekK30xInterface(bench.Handle)->LoopbackMode, c.done ? c.final_mode : 0);
        if (c.done) continue;
        settings = Asking(c.mode, c.speed);
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_INVALID_HANDLE)
            << "no link that will come";
    }
}

TEST(K30xLoopback, ThePhyTellsWhetherItIsEnteredOrLeft) {
    for (const uint16_t device : {VEK_DEVICE_K305_T1, VEK_DEVICE_K361_T1, VEK_DEVICE_K461_T1}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        K30X_OPEN_BENCH bench(device);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        const auto fail = [&](uint32_t n) { return DovraModelFailPhyCommand(bench.Device, n); };
        for (const uint32_t mode : {VEK_LOOPBACK_PHY, VEK_LOOPBACK_NONE}) {
            FailEachStep({.Switch = fail}, [&](FAILING_STEP& step) {
                VEK_LINK_SETTINGS settings = Asking(VEK_LOOPBACK_NONE, VEK_SPEED_1G);
                (void)VekResetLink(bench.Handle, &settings, nullptr);
                if (mode == VEK_LOOPBACK_NONE) {
                    settings.LoopbackMode = VEK_LOOPBACK_PHY;
                    (void)VekResetLink(bench.Handle, &settings, nullptr);
                }
                settings.LoopbackMode = mode;
                step.Arm();
                const VEK_STATUS status = VekResetLink(bench.Handle, &settings, nullptr);
                step.Disarm();
                const bool loops = DovraModelPhyRegister(bench.Device, 0, 0) & 0x4000;
                EXPECT_TRUE(status != VEK_SUCCESS || loops == (mode == VEK_LOOPBACK_PHY));
                EXPECT_EQ(SettledState(bench.Handle).LoopbackMode,
                          loops ? VEK_LOOPBACK_PHY : VEK_LOOPBACK_NONE);
            });
        }
    }
}

TEST(K30xLoopback, NoLostRequestPassesForItsEnd) {
    for (const uint16_t device : {VEK_DEVICE_K302_F1, VEK_DEVICE_K390_S1}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        K30X_OPEN_BENCH bench(device, "", kTrafficFlags, kDriverMode);
        FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
            ASSERT_EQ(K30xStartInLoopback(bench.Handle, VEK_LOOPBACK_MAC), VEK_SUCCESS);
            VEK_LINK_SETTINGS settings = Asking(VEK_LOOPBACK_NONE, VEK_SPEED_1G);
            step.Arm();
            const VEK_STATUS status = VekResetLink(bench.Handle, &settings, nullptr);
            step.Disarm();
            EXPECT_TRUE(status != VEK_SUCCESS ||
                        SettledState(bench.Handle).LoopbackMode == VEK_LOOPBACK_NONE);
        });
    }
}

TEST(K30xLoopback, ItsWaitsHaveAnEnd) {
    VEK_LINK_SETTINGS settings = Asking(VEK_LOOPBACK_PHY, VEK_SPEED_1G);
    {
        K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1);
        ModelForceBits(bench.Device, 8, 0x80, 0);
        const uint64_t time =
            MillisecondsOf([&] { EXPECT_TRUE(_VekK30xSetLoopbackMode(bench.Handle, &settings)); });
        EXPECT_NEAR(time, 5250, 10);
    }
    K30X_OPEN_BENCH bench(VEK_DEVICE_K303_T1);
    DovraModelSetPhyRegister(bench.Device, 0, 20, 1);
    MachineClearLog();
    EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_INVALID_HANDLE);
    size_t tries = 0;
    for (const MACHINE_PHY_WRITE& write : DovraModelTakePhyWrites(bench.Device)) {
        tries += write.Value == 0x8FF0;
    }
    EXPECT_EQ(tries, 10u);
}

TEST(K30xLoopback, LeavingItUndoesWhatTheScriptsDid) {
    VEK_LINK_SETTINGS none = Asking(VEK_LOOPBACK_NONE, VEK_SPEED_1G);
    {
        K30X_OPEN_BENCH bench(VEK_DEVICE_K475_G1);
        DovraModelSetPhyRegister(bench.Device, 6, 18, 0x18);
        DovraModelSetPhyRegister(bench.Device, 0, 0, 0x4140);
        bench.PhyWrites();
        EXPECT_TRUE(_VekK30xSetLoopbackMode(bench.Handle, &none));
        const std::string written = bench.PhyWrites();
        EXPECT_TRUE(written.starts_with("6.12=10 0=140")) << written;
    }
    K30X_BENCH bench(VEK_DEVICE_K390_S1);
    bench.Set(0x18, 0xC0'0000);
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    EXPECT_TRUE(_VekK30xSetMacLoopback(bench.Handle));
    EXPECT_EQ(bench.Register(0x18) & 0xC0'0000, 0u);
    EXPECT_TRUE(_VekK30xSetLoopbackMode(bench.Handle, &none));
    EXPECT_EQ(bench.Register(0x18) & 0xC0'0000, 0xC0'0000u);
    EXPECT_EQ(bench.Register(0x100) & 0xC0, 0u);

    ASSERT_EQ(bench.Open(0), VEK_SUCCESS);  // which saves no register
    MachineClearLog();
    EXPECT_TRUE(_VekK30xSetLoopbackMode(bench.Handle, &none));
    EXPECT_EQ(LoggedWritesTo(0x18).size(), 0u);
}

}  // namespace
