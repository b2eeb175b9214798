#include "module4/moxel_adapter.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "machine/kit/inspect.h"
#include "module4/moxel_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "vek/link.h"

namespace {

std::vector<uint64_t> ControlCommands() {
    return LOG_VIEW().Commands().At({0, 2, 3, 5, 22, 24}).Values();
}

TEST(MoxelAdapter, RefusesAccessesThatLeaveTheWindow) {
    MOXEL_BENCH bench;
    uint32_t value = 0;
    EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0xFFC, 7), VEK_SUCCESS);
    EXPECT_EQ(VekReadMacRegister32(bench.Handle, 0xFFC, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 7u);
    EXPECT_EQ(VekReadMacRegister32(bench.Handle, 0xFFD, &value), VEK_INVALID_MAC_REGISTER);
    EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0xFFD, 0), VEK_INVALID_MAC_REGISTER);
}

TEST(MoxelAdapter, AFailedOpeningLeavesNothingBehind) {
    MOXEL_BENCH bench;
    bench.Close();
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        step.Arm();
        (void)bench.Open();
        step.Disarm();
        bench.Close();
        EXPECT_EQ(bench.Leftovers(), "");
    });
}

TEST(MoxelAdapter, ABlankEepromOrFlashOpensButNeverStarts) {
    for (const bool flash : {false, true}) {
        MOXEL_BENCH bench;
        std::ranges::fill(
            flash ? MoxelModelFlash(bench.Device).subspan(7, 2) : MoxelModelEeprom(bench.Device),
            0xFF);
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        EXPECT_EQ(bench.Handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE, 0u);
        EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(MoxelModelQueueObjects(bench.Device), 0u);
    }
}

TEST(MoxelAdapter, CreatesItsQueuesInOrderAndDestroysThemAtTheRelease) {
    MOXEL_BENCH bench(4, 1);
    bench.SetWord(44, 0x12FF);
    MachineClearLog();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(ControlCommands(),
              (std::vector<uint64_t>{0x0001'0001'0020'0403, 0x0000'0020'0000'4116,
                                     0x0001'0012'0042'0403, 0x0000'0012'0025'8000}));
    const REGISTER_WRITES doorbells = {
        {0x40, 0x0180'0001}, {0x44, 0x2020'0001}, {0x40, 0x0180'0001}, {0x44, 0x2001'0001},
        {0x40, 0x0180'0001}, {0x44, 0x2001'0001}, {0x40, 0x0180'0001}, {0x44, 0x2001'0001},
        {0x40, 0x1E00'0012}, {0x44, 0x2042'0012}};
    EXPECT_EQ(LOG_VIEW().Writes().At({0x40, 0x44}).Pairs(), doorbells);
    const REGISTER_WRITES writes = MoxelIndirectWrites();
    const REGISTER_WRITES filter = {
        {0x6000, 0x44}, {0x6010, 2}, {0x6200, 0x5703'1200}, {0x6204, 0x10'0254}, {0x6030, 2},
        {0x6000, 0x44}, {0x6070, 0}, {0x6078, 0},           {0x6010, 2},         {0x6020, 2},
        {0x6028, 2},    {0x6018, 2}, {0x6070, 0},           {0x6078, 0},         {0x6010, 2}};
    EXPECT_EQ(REGISTER_WRITES(writes.begin() + 2, writes.end()), filter);

    MachineClearLog();
    bench.Close();
    EXPECT_EQ(ControlCommands(),
              (std::vector<uint64_t>{0x0000'0012'0005'0002, 0x0001'0012'0020'0405,
                                     0x0001'0001'0020'0405, 0x0000'0020'0000'0118}));
    EXPECT_EQ(MoxelModelQueueObjects(bench.Device), 0u);
}

TEST(MoxelAdapter, AWrongSignatureGivesNoAddressAndTheStartGoesOn) {
    MOXEL_BENCH bench(4, 1);
    bench.SetWord(39, 0);
    uint8_t address[6] = {};
    EXPECT_EQ(VekReadAdapterMacAddress(bench.Handle, address), VEK_EEPROM_IMAGE_BAD);
    EXPECT_EQ(address[5], 0);
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Indirect(0x6204), 0u);
}

TEST(MoxelAdapter, NoFailedReadGivesAnotherAddress) {
    MOXEL_BENCH bench;
    const std::vector<uint8_t> own = {0x02, 0x54, 0x57, 0x03, 0x00, 0x10};
    FailEachStep({MACHINE_COMMAND}, [&](FAILING_STEP& step) {
        _VekMoxelInterface(bench.Handle)->EepromMap = {};  // as after a time-out at the opening
        std::vector<uint8_t> address(6);
        step.Arm();
        const bool read = VekReadAdapterMacAddress(bench.Handle, address.data()) == VEK_SUCCESS;
        step.Disarm();
        EXPECT_EQ(address, read ? own : std::vector<uint8_t>(6));
    });
}

TEST(MoxelAdapter, AFailedStartLeavesNoObjectAndTheNextOneWorks) {
    // The commands after the fourth read the address from the EEPROM. All but the control CQ are
    // created once more when they are refused.
    for (const FAILURE_PLAN& plan :
         {FAILURE_PLAN{MACHINE_ALLOCATION},
          {.Event = MACHINE_COMMAND, .Last = 4, .PassedOver = {2, 3, 4}}}) {
        for (const bool again : {false, true}) {
            MOXEL_BENCH bench;
            FailEachStep(plan, [&](FAILING_STEP& step) {
                ASSERT_EQ(bench.Open(), VEK_SUCCESS);
                step.Arm();
                const bool started = VekStartAdapter(bench.Handle) == VEK_SUCCESS;
                step.ExpectReported(started);
                EXPECT_EQ(MoxelModelQueueObjects(bench.Device), started ? 4u : 0u);
                if (again) {
                    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
                    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
                    EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60));
                }
                bench.Close();
                EXPECT_EQ(MoxelModelQueueObjects(bench.Device), 0u);
                EXPECT_EQ(bench.Leftovers(), "");
            });
        }
    }
}

TEST(MoxelAdapter, AStartReplacesTheObjectsOfAProgramThatDied) {
    for (const uint32_t port : {0, 1}) {
        SCOPED_TRACE(port);
        MOXEL_BENCH bench(4, port);
        bench.ExpectLeftovers = true;  // the dead program's
        const char* other_port = port == 0 ? "0:3:0.1" : "0:3:0.0";
        StartMoxelTraffic(bench.OpenAnother(other_port, kMoxelFlags));
        // Two commands create, four destroy, and four create again.
        FailEachStep({.Event = MACHINE_COMMAND, .Last = 10}, [&](FAILING_STEP& step) {
            ASSERT_EQ(bench.Open(), VEK_SUCCESS);
            StartMoxelTraffic(bench.Handle);
            bench.Handle->Started = 0;  // so that the release leaves the controller as it is
            ASSERT_EQ(bench.Open(), VEK_SUCCESS);
            ASSERT_EQ(MoxelModelQueueObjects(bench.Device), 4u);

            step.Arm();
            const bool started = VekStartAdapter(bench.Handle) == VEK_SUCCESS;
            EXPECT_TRUE(step.Disarm() || started);
            EXPECT_EQ(MoxelModelQueueObjects(bench.Device), started ? 4u : 0u);
            StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
            EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60));
            EXPECT_EQ(MoxelModelQueueObjects(RequireDevice(other_port)), 4u);
        });
    }
}

TEST(MoxelAdapter, ALostAccessLeavesNoObjectOfAFailedStartOrResetAndNoEvent) {
    for (const bool reset : {false, true}) {
        const FAILURE_PLAN plan = {
            .Event = MACHINE_REQUEST, .Stride = reset ? 1u : 3u, .Last = reset ? 45u : 200u};
        FailEachStep(plan, [&](FAILING_STEP& step) {
            MOXEL_BENCH bench(4, 0, kDriverMode);
            bench.ExpectLeftovers = reset;  // what a lost request should have freed
            if (reset) RequireSuccess(VekStartAdapter(bench.Handle), "the first start");
            step.Arm();
            const auto start = reset ? VekResetAdapter : VekStartAdapter;
            const bool started = start(bench.Handle) == VEK_SUCCESS;
            EXPECT_TRUE(step.Disarm() || started);
            EXPECT_EQ(MoxelModelQueueObjects(bench.Device), started ? 4u : 0u);
            StartMoxelTraffic(bench.Handle);
            for (int i = 0; i < 33; ++i)  // once round the events
                ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        });
    }
}

TEST(MoxelAdapter, OnlyTheReadyBitsOfControlQpAndCqDecideAStart) {
    struct {
        uint32_t bit;
        VEK_STATUS status;
        size_t commands;
    } const cases[] = {{8, VEK_TIMEOUT, 0}, {9, VEK_TIMEOUT, 1}, {11, VEK_SUCCESS, 4}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bit);
        MOXEL_BENCH bench;
        ModelForceBits(bench.Device, MOXEL_MODEL_INDIRECT + 0x40, 1u << c.bit, 0);
        MachineClearLog();
        EXPECT_EQ(VekStartAdapter(bench.Handle), c.status);
        EXPECT_EQ(ControlCommands().size(), c.commands);
    }
}

TEST(MoxelAdapter, BitEightChoosesWhatTheMacResetClears) {
    for (const auto& [before, cleared] :
         {std::pair{0xFFFF'0100u, 0xFFCC'0100u}, {0xFFFF'0000, 0xFFEE'0000}}) {
        MOXEL_BENCH bench;
        ModelSetRegister(bench.Device, 0x30, before);
        MachineClearLog();
        _VekMoxelResetMac(bench.Handle);
        EXPECT_EQ(LoggedWritesTo(0x30), (std::vector<uint32_t>{cleared, cleared | 0x1D}));
    }
    MOXEL_BENCH bench(4, 0, kDriverMode);
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        ModelSetRegister(bench.Device, 0x30, 0xFFFF'0000);
        step.Arm();
        _VekMoxelResetMac(bench.Handle);
        step.Disarm();
        EXPECT_EQ(ModelRegister(bench.Device, 0x30) & 0xFFEE'0000, 0xFFEE'0000) << "another port's";
    });
}

TEST(MoxelAdapter, OnlyTheResetOfAnUnstartedAdapterSetsTheControllerUp) {
    MOXEL_BENCH bench(1, 1);
    MachineClearLog();
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0x30), (std::vector<uint32_t>{0xB0EE'2840, 0xB0EE'286D}));
    const REGISTER_WRITES expected = {
        {0x2200, 0},           {0x220C, 0},           {0x2A08, 1},           {0x2A08, 0},
        {0x5004, 0x1'0001},    {0x2834, 0xFF},        {0x2A34, 0xFF},        {0x2A38, 0x1111'0000},
        {0x2200, 1},           {0x2204, 0x15},        {0x2208, 0xFFFF},      {0x220C, 1},
        {0x2210, 0x3C1},       {0x8E8, 0x8180'0000},  {0x5008, 0x1F1F'1F1F}, {0x5010, 0x1F1F'1F1F},
        {0x5018, 0x1F1F'1F1F}, {0x5020, 0x1F1F'1F1F}, {0x10C8, 3},           {0x60C0, 0x28E},
        {0x60B8, 3},           {0x60C8, 0x20}};
    REGISTER_WRITES writes = MoxelIndirectWrites();
    writes.resize(expected.size());
    EXPECT_EQ(writes, expected);

    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Indirect(0x2200), 0u);
    EXPECT_EQ(MoxelModelQueueObjects(bench.Device), 4u);
}

}  // namespace
