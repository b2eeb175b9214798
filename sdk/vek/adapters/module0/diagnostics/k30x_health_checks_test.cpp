#include <gtest/gtest.h>

#include "machine/models/dovra/dovra_model.h"
#include "machine/models/dovra/phy_model.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/diagnostics/k30x_diagnostics_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

constexpr VEK_STATUS kPhyFailed{0xC86B8011};

TEST(K30xHealth, ThePhyPowersDownAndComesBack) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1);
    EXPECT_EQ(bench.Run(TULM_TEST_PHY_POWER_DOWN), VEK_SUCCESS);
    ModelForceBits(bench.Device, 0x20, 0xFFFF, 0x0141);  // it goes on answering
    EXPECT_EQ(bench.Adapter->Functions.TestPhyPowerDown(bench.Adapter), kPhyFailed);
}

TEST(K30xHealth, OnlyAPulledCableCountsAsDisconnected) {
    for (const bool pulled : {true, false}) {
        K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1);
        EXPECT_EQ(TulmTestLinkDisconnect(bench.Adapter, true), VEK_SUCCESS);
        DovraModelSetCopperPartner(bench.Device, {.Present = !pulled});
        EXPECT_EQ(TulmTestLinkDisconnect(bench.Adapter, false), pulled ? VEK_SUCCESS : kPhyFailed);
    }
}

TEST(K30xHealth, AlarmsComeAndGoAtTheirTemperatures) {
    const struct {
        const char* what;
        uint32_t reading, stuck_mask, stuck_bits;
        VEK_STATUS status;
        size_t samples;
    } cases[] = {
        {"just cool enough", 90, 0, 0, VEK_SUCCESS, 54},
        {"below zero", 0x105, 0, 0, VEK_SUCCESS, 149},
        {"overheated", 91, 0, 0, TULM_ADAPTER_OVERHEATED, 0},
        {"the middle alarm never comes", 90, 2, 0, TULM_WRONG_ALARM, 27},
        {"the high alarm is always on", 90, 1, 1, TULM_WRONG_ALARM, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K475_T1);
        ModelSetRegister(bench.Device, 0x8100, c.reading);
        ModelForceBits(bench.Device, 0x8110, c.stuck_mask, c.stuck_bits);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestOverheatingAlarms(bench.Adapter), c.status);
        EXPECT_EQ(trace.Count("Thermal state"), c.samples);
        EXPECT_EQ(ModelRegister(bench.Device, 0x811C) >> 31, 0u);
    }
}

TEST(K30xHealth, CoalescingMustMoveItsCounter) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K461_T1);
    EXPECT_EQ(bench.Run(TULM_TEST_DMAC), VEK_SUCCESS);
    ModelForceBits(bench.Device, 0x3F1C, UINT32_MAX, 0);
    EXPECT_EQ(bench.Run(TULM_TEST_DMAC), VEK_STATUS{0xC86B8024});
}

TEST(K30xHealth, MailComesBackWhereThereIsAMailbox) {
    for (const uint16_t id : {VEK_DEVICE_K366_T1, VEK_DEVICE_K364_T1}) {
        K30X_DIAGNOSTICS_BENCH bench(id);
        EXPECT_EQ(bench.Adapter->Functions.TestIovMailbox(bench.Adapter, nullptr, &bench.Stop),
                  id == VEK_DEVICE_K366_T1 ? VEK_SUCCESS : TULM_PACKET_NOT_RECEIVED);
    }
}

TEST(K30xOffloads, TheSharedTestsPass) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K475_T1);
    for (const uint32_t test :
         {TULM_TEST_RX_CHECKSUM_OFFLOAD, TULM_TEST_SCTP_TX_CRC, TULM_TEST_SCTP_RX_CRC}) {
        EXPECT_EQ(bench.Run(test), VEK_SUCCESS) << test;
    }
}

TEST(K30xKxb, TheStatusNamesTheFirstFault) {
    const struct {
        const char* what;
        uint32_t reg, mask;  // bits that are stuck at 0
        bool no_result;
        uint32_t tested, state, code;
    } cases[] = {
        {"healthy", 0x34, 0, false, 0, 1, 0x119},
        {"not a KXB part", 0x34, 1 << 27, false, 0xC86B800F, 2, 1},
        {"another mode", 0x5B54, 0xE, true, 0xC86B8010, 2, 3},
        {"the clock stands", 0x8F14, UINT32_MAX, true, 0xC86B8010, 2, 5},
        {"a wrong result", 0x5B6C, 0x1, false, 0xC86B8010, 2, 0x118},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1, "nvm=flash");
        if (c.mask != 0) ModelForceBits(bench.Device, c.reg, c.mask, 0);
        if (c.no_result) ModelForceBits(bench.Device, 0x5B6C, 0xFFFF, 0);
        EXPECT_EQ(TulmTestKxb(bench.Adapter), VEK_STATUS{c.tested});
        uint32_t state = 7, code = 7, field = 7;
        EXPECT_EQ(TulmGetKxbStatus(bench.Adapter, &state, &code, &field), VEK_SUCCESS);
        EXPECT_EQ(state, c.state);
        EXPECT_EQ(code, c.code);
    }
}

TEST(K30xKxb, AnEepromRulesItOut) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1);
    uint32_t state = 7, code = 7, field = 7;
    EXPECT_EQ(TulmGetKxbStatus(bench.Adapter, &state, &code, &field), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(state, 0u);
    EXPECT_EQ(code, 2u);
}

TEST(K30xKxb, TheFirmwareAnswersACommand) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1, "nvm=flash");
    EXPECT_EQ(TulmTestFirmwareInterface(bench.Adapter), VEK_SUCCESS);
    ModelForceBits(bench.Device, 0x8F00, 4, 0);
    EXPECT_EQ(TulmTestFirmwareInterface(bench.Adapter), VEK_HOST_INTERFACE_COMMAND_FAILURE);
}

}  // namespace
