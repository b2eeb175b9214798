#include <gtest/gtest.h>

#include "module1/k20x_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

constexpr uint32_t kUnused = 0xFFFF;
constexpr char kIntegrated[] = "phy=0x00154061";

TEST(K20xLink, IsNegotiatedForcedOrLooped) {
    struct {
        const char* what;
        const char* settings;
        uint32_t advertised;  // 0: no negotiation
        uint32_t flow, forced, loopback;
        std::vector<MACHINE_PHY_WRITE> writes;
        uint8_t byte10, byte19;
        uint32_t speed;
    } const cases[] = {
        {"10 Mb/s only",
         "",
         3,
         0,
         kUnused,
         kUnused,
         {{0, 4, 0x61}, {0, 0, 0x9000}, {0, 4, 0x61}, {0, 0, 0x1200}},
         0x2B,
         0x84,
         2},
        {"pause both ways",
         kIntegrated,
         4,
         3,
         kUnused,
         kUnused,
         {{0, 4, 0x81}, {0, 0, 0x9000}, {0, 4, 0x481}, {0, 0, 0x1200}},
         0x2B,
         0x98,
         4},
        {"pause received",
         "",
         8,
         1,
         kUnused,
         kUnused,
         {{0, 4, 0x101}, {0, 0, 0x9000}, {0, 4, 0x501}, {0, 0, 0x1200}},
         0x2B,
         0x8C,
         8},
        {"unknown pause",
         "",
         1,
         4,
         kUnused,
         kUnused,
         {{0, 4, 0x21}, {0, 0, 0x9000}, {0, 4, 0x421}},
         0x2B,
         0x80,
         1},
        {"forced after removing a loopback",
         "",
         0,
         0,
         8,
         0,
         {{0, 0, 0x1000}, {0, 0, 0x2100}},
         0x2B,
         0xC0,
         8},
        {"forced half duplex", "", 0, 0, 1, kUnused, {{0, 0, 0}}, 0x2B, 0x80, 1},
        {"MAC loopback", "", 15, 0, kUnused, 1, {}, 0x6B, 0x80, kUnused},
        {"PHY loopback", "", 15, 0, kUnused, 2, {{0, 0, 0x4000}}, 0xEB, 0xC0, kUnused},
        {"unknown loopback", "", 15, 0, kUnused, 3, {}, 0x2B, 0x80, kUnused},
        {"plug", "", 15, 0, 2, 4, {{0, 0, 0x9200}}, 0x2B, 0x80, kUnused},
        {"plug, forced", kIntegrated, 15, 0, 2, 4, {{0, 0, 0x100}}, 0x2B, 0xC0, kUnused},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K20X_BENCH bench(c.settings);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        K20xModelPhy(bench.Device).Writes.clear();
        VEK_LINK_SETTINGS settings = {
            32, c.advertised != 0, c.advertised, c.flow, c.forced, c.loopback, 1, {}};
        VEK_LINK_STATE state = {};
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, &state), VEK_SUCCESS);
        EXPECT_EQ(K20xModelPhy(bench.Device).Writes, c.writes);
        EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration[10], c.byte10);
        EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration[19], c.byte19);
        EXPECT_EQ(state.LinkSpeedDuplex, c.speed);
        EXPECT_EQ(settings.LoopbackMode, c.loopback);
        EXPECT_EQ(VekGetLinkState(bench.Handle, &state),
                  c.speed == kUnused ? VEK_NO_LINK : VEK_SUCCESS);

        const auto configuration = K20xModelSetUp(bench.Device).Configuration;
        ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration, configuration);

        // The settings that are read after a reset bring no loopback or forced speed back.
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, &state), VEK_SUCCESS);
        const bool negotiated = c.advertised != 0 && c.speed != kUnused;
        EXPECT_EQ(std::pair(state.LinkSpeedDuplex, state.LoopbackMode),
                  std::pair(negotiated ? c.speed : 8u, 0u));
    }
}

TEST(K20xLink, AFlowControlReplacesTheOneBefore) {
    K20X_BENCH bench;
    VEK_LINK_SETTINGS settings = {32, 1, 15, 0, kUnused, kUnused, 0, {}};
    for (const auto& [flow, byte19] : {std::pair{3, 0x98}, {1, 0x8C}, {2, 0x80}, {0, 0x84}}) {
        settings.AutoNegAdvertisedFlowControl = flow;
        ASSERT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
        EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration[19], byte19) << flow;
    }
}

TEST(K20xLink, ALostAccessToThePhyIsReportedAndChangesNoOtherBit) {
    for (const uint32_t loopback : {0u, 2u, kUnused}) {
        SCOPED_TRACE(loopback);
        K20X_BENCH bench(std::string("\n") + kDriverMode);
        bench.ExpectLeftovers = true;  // some of the requests link a command block
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
            auto& registers = K20xModelPhy(bench.Device).Registers;
            registers[0] = loopback == 0 ? 0x5000 : 0x1000;
            registers[4] = 0x01E1;
            VEK_LINK_SETTINGS settings = {32, 1, 15, 0, kUnused, loopback, 0, {}};
            step.Arm();
            const VEK_STATUS status = VekResetLink(bench.Handle, &settings, nullptr);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            EXPECT_EQ(registers[4], 0x01E1);
            if (status != VEK_SUCCESS) return;
            EXPECT_EQ(registers[0], loopback == 2 ? 0x4000 : 0x1000);
        });
    }
}

TEST(K20xLink, WithoutACableWaitsAndSaysSoAndLatchesTheChange) {
    for (const char* settings : {"", kIntegrated}) {
        K20X_BENCH bench(settings);
        ASSERT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS)
            << "it starts the adapter";
        K20xModelPlugCable(bench.Device, false);
        EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 1);
        EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 0);
        bench.Handle->LinkSettings.WaitForLink = 1;
        const uint64_t start = MachineTime();
        EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_NO_LINK);
        EXPECT_EQ((MachineTime() - start) / 100'000, 55u);
    }
}

TEST(K20xLink, OnFiberIsAlways100FullAndIsShakenWhileDown) {
    for (const bool plugged : {true, false}) {
        K20X_BENCH bench("subvendor=0x0E11 subsystem=0xB0E1");
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        K20xModelPlugCable(bench.Device, plugged);
        auto& writes = K20xModelPhy(bench.Device).Writes;
        writes.clear();
        VEK_LINK_SETTINGS settings = bench.Handle->LinkSettings;
        VEK_LINK_STATE state = {};
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, &state),
                  plugged ? VEK_SUCCESS : VEK_NO_LINK);
        EXPECT_EQ(std::tuple(state.MediaType, state.LinkSpeedDuplex),
                  std::tuple(1u, plugged ? 8u : kUnused));
        ASSERT_EQ(writes.size(), plugged ? 33u : 434u);
        EXPECT_EQ(writes[30].Value, 0x400);
        EXPECT_EQ(writes[32], (MACHINE_PHY_WRITE{0, 19, 0x80}));
        EXPECT_EQ(writes.back().Value, plugged ? 0x80 : 0xB000);
    }
}

}  // namespace
