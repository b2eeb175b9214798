#include "module4/moxel_link.h"

#include <gtest/gtest.h>

#include "machine/kit/inspect.h"
#include "machine/parts/mdio_phy.h"
#include "machine/parts/wire.h"
#include "module4/moxel_adapter.h"
#include "module4/moxel_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "vek/link.h"

namespace {

VEK_STATUS ResetLink(VEK_ADAPTER_HANDLE handle, uint32_t mode, VEK_LINK_STATE* state = nullptr) {
    VEK_LINK_SETTINGS settings = handle->LinkSettings;
    settings.LoopbackMode = mode;
    return VekResetLink(handle, &settings, state);
}

TEST(MoxelLink, FollowsTheWireForEachAdapterByItself) {
    for (const auto& [phy, media] : {std::pair{1, VEK_MEDIA_SERDES}, {4, VEK_MEDIA_FIBER}}) {
        SCOPED_TRACE(phy);
        MOXEL_BENCH bench(phy, 1);
        // This one finds out about its PHY only when it needs to.
        VEK_ADAPTER_HANDLE peer = bench.OpenAnother("0:5:0.0", kTrafficFlags);
        EXPECT_EQ(peer->LinkSettings.AutoNegAdvertisedSpeedDuplex, 0u);
        VEK_LINK_SETTINGS settings = {};
        EXPECT_EQ(VekGetLinkSettings(peer, &settings), VEK_SUCCESS);
        EXPECT_EQ(settings.AutoNegAdvertisedSpeedDuplex, VEK_SPEED_10G);
        uint32_t speed = 0;
        EXPECT_EQ(VekGetLinkCapabilities(peer, &speed), VEK_SUCCESS);
        EXPECT_EQ(speed, VEK_SPEED_10G);
        EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 0);
        MachineConnect(bench.Device, MachineDevice("0:5:0.0"));
        VEK_LINK_STATE state = {};
        for (VEK_ADAPTER_HANDLE handle : {bench.Handle, peer}) {
            EXPECT_EQ(VekHasLinkStatusChanged(handle), 1);
            EXPECT_EQ(VekHasLinkStatusChanged(handle), 0);
            EXPECT_EQ(VekGetLinkState(handle, &state), VEK_SUCCESS);
            EXPECT_TRUE(state.LinkEstablished && state.MediaPresent);
            EXPECT_EQ(state.LinkSpeedDuplex, VEK_SPEED_10G);
            EXPECT_EQ(state.MediaType, media);
        }
        MachineDisconnect(bench.Device);
        EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_NO_LINK);
        EXPECT_FALSE(state.LinkEstablished || state.MediaPresent || state.LinkSpeedDuplex);
        EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 1);
    }
}

TEST(MoxelLink, TheTenGigabitPhyDecidesLinkAndSpeed) {
    MOXEL_BENCH bench;
    MachineConnect(bench.Device, bench.Device);
    MACHINE_MDIO_PHY* phy = MoxelModelPhy(bench.Device);
    phy->Registers[MachinePhyPlace(7, 0x30)] = 3;
    ModelSetRegister(bench.Device, MOXEL_MODEL_INDIRECT + 0x2010, 0x8000);
    VEK_LINK_STATE state = {};
    EXPECT_EQ(
        MillisecondsOf([&] { EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_SUCCESS); }),
        500u);
    EXPECT_EQ(state.LinkSpeedDuplex, VEK_SPEED_1G);
    EXPECT_EQ(ModelRegister(bench.Device, 0x30), 0x1Du);
    phy->Forced[MachinePhyPlace(3, 0xD7FD)] = {0xFFFF, 0x71};
    EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_NO_LINK);
}

TEST(MoxelLink, AcceptsTheLoopbackModesOfItsPhy) {
    struct {
        uint32_t phy, before, mode;
        VEK_STATUS status;
        uint32_t reported;
    } const cases[] = {
        {4, 0, 3, VEK_SUCCESS, 2},           {4, 2, 0, VEK_SUCCESS, 0},
        {4, 2, 0xFFFF, VEK_SUCCESS, 2},      {4, 0, 1, VEK_INVALID_PARAMETER, 0},
        {4, 0, 4, VEK_INVALID_PARAMETER, 0}, {1, 0, 4, VEK_SUCCESS, 4},
        {1, 4, 0xFFFF, VEK_SUCCESS, 4},      {1, 4, 5, VEK_INVALID_PARAMETER, 0},
        {1, 0, 2, VEK_INVALID_PARAMETER, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MOXEL_BENCH bench(c.phy);
        ASSERT_EQ(ResetLink(bench.Handle, c.before), VEK_SUCCESS);
        VEK_LINK_STATE state = {};
        EXPECT_EQ(ResetLink(bench.Handle, c.mode, &state), c.status);
        EXPECT_EQ(state.LoopbackMode, c.reported);
        if (c.status == VEK_SUCCESS) continue;
        EXPECT_EQ(bench.Handle->LinkSettings.LoopbackMode, c.before);
        EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
    }
}

TEST(MoxelLink, ALostAccessToThePhyIsReportedAndChangesNoOtherBit) {
    MOXEL_BENCH bench(4, 1, kDriverMode);
    for (const uint32_t mode : {VEK_LOOPBACK_PHY, VEK_LOOPBACK_NONE}) {
        SCOPED_TRACE(mode);
        FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
            uint16_t& control = MoxelModelPhy(bench.Device)->Registers[MachinePhyPlace(4, 0xC000)];
            const uint32_t looped = mode == VEK_LOOPBACK_NONE ? 0x0123 : 0x4123;
            control = looped ^ 0x4000;
            step.Arm();
            const VEK_STATUS status = ResetLink(bench.Handle, mode);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            EXPECT_EQ(control & 0xBFFF, 0x0123u);
            EXPECT_TRUE(status != VEK_SUCCESS || control == looped);
        });
    }
}

TEST(MoxelLink, RefusesASpeedThatItLacksButKeepsTheSettings) {
    MOXEL_BENCH bench;
    VEK_LINK_SETTINGS settings = bench.Handle->LinkSettings;
    settings.AutoNegEnabled = 0;
    EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_INVALID_PARAMETER);
    settings.ForcedSpeedDuplex = VEK_SPEED_10G;
    EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_NOT_ENOUGH_SPACE);
}

TEST(MoxelLink, OnlyTheFirstChangeOfLoopbackRestartsAPhyThatNeedsIt) {
    MOXEL_BENCH bench(9);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    for (const char* place : {"0:3:0.1", "0:5:0.0"})  // each has a PHY of its own
        ASSERT_EQ(ResetLink(bench.OpenAnother(place, kMoxelFlags), 2), VEK_SUCCESS);
    for (const uint32_t mode : {2, 2, 0, 0, 2})
        ASSERT_EQ(ResetLink(bench.Handle, mode), VEK_SUCCESS);
    EXPECT_EQ(ResetLink(bench.Handle, VEK_LOOPBACK_MAC), VEK_INVALID_PARAMETER);
    bench.Close();  // which ends the last one that was accepted
    std::vector<uint16_t> modes;
    for (const MACHINE_PHY_WRITE& write : MoxelModelPhy(bench.Device)->Writes) {
        if (write.Device == 3 && write.Register == 0x26) modes.push_back(write.Value);
    }
    EXPECT_EQ(modes, (std::vector<uint16_t>{0x0E03, 0x0E00, 0x0E03, 0x0E00}));
    EXPECT_EQ(MoxelModelPhy(bench.Device)->Registers[MachinePhyPlace(4, 0xC000)] & 0x4000, 0);
}

TEST(MoxelLink, OnlyAControllerThatFailsTwiceLeavesTheAdapterStoppedAndThatIsReported) {
    for (const uint32_t mode : {VEK_LOOPBACK_PHY, VEK_LOOPBACK_NONE}) {
        const uint32_t before = mode == VEK_LOOPBACK_NONE ? VEK_LOOPBACK_PHY : 0;
        FailEachStep({MACHINE_COMMAND}, [&](FAILING_STEP& step) {
            MOXEL_BENCH bench(9);
            StartMoxelTraffic(bench.Handle, before);
            step.Arm();
            EXPECT_EQ(ResetLink(bench.Handle, mode), VEK_SUCCESS);
            EXPECT_TRUE(bench.Handle->Started);
        });
        MOXEL_BENCH bench(9);
        StartMoxelTraffic(bench.Handle, before);
        ModelForceBits(bench.Device, MOXEL_MODEL_INDIRECT + 0x40, 1u << 8, 0);
        EXPECT_EQ(ResetLink(bench.Handle, mode), VEK_TIMEOUT);
        EXPECT_FALSE(bench.Handle->Started);
    }
}

}  // namespace
