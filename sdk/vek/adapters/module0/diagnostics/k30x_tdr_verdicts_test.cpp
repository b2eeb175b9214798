#include "module0/diagnostics/k30x_tdr_verdicts.h"

#include <gtest/gtest.h>

#include "machine/models/dovra/phy_model.h"
#include "module0/diagnostics/k30x_diagnostics_fixture.h"
#include "tulm/tests.h"

namespace {

TEST(K30xTdrVerdict, JudgesUpToThreeMeasurements) {
    constexpr VEK_STATUS kFailed = TULM_CABLE_DIAGNOSTIC_FAILED;
    constexpr uint32_t kNothing = 99;  // the measurement writes neither grade nor record
    struct MEASUREMENT {
        VEK_STATUS status;
        uint32_t grade, verdict;
    };
    struct CASE {
        const char* what;
        std::vector<MEASUREMENT> measurements;
        const char* text;  // empty: it passes
    } const cases[] = {
        {"a mismatch passes", {{VEK_SUCCESS, 6, 4}}, ""},
        {"good at last", {{VEK_SUCCESS, 0, 2}, {kFailed, 0, 3}, {VEK_SUCCESS, 9, 0}}, ""},
        {"open", std::vector<MEASUREMENT>(3, {VEK_SUCCESS, 0, 2}), " Cable is OPEN\n"},
        {"a short with a mismatch's grade", std::vector<MEASUREMENT>(3, {VEK_SUCCESS, 6, 1}),
         " Cable is SHORT\n"},
        {"test error", std::vector<MEASUREMENT>(3, {kFailed, 0, 3}), " Cable TEST ERROR\n"},
        {"the last attempt has no result",
         {{VEK_SUCCESS, 0, 2}, {VEK_SUCCESS, 0, 2}, {kFailed, kNothing, 0}},
         " Cable UNDETERMINED\n"},
    };
    static const CASE* current;
    static size_t made;
    K30X_DIAGNOSTICS_BENCH bench(0x4700);
    bench.Adapter->Functions.GetCableQuality = [](auto*, uint32_t* grade, auto* quality) {
        const MEASUREMENT& measurement = current->measurements.at(made++);
        if (measurement.grade != kNothing) {
            *grade = measurement.grade;
            quality->Status = measurement.verdict;
        }
        return measurement.status;
    };
    for (const CASE& c : cases) {
        SCOPED_TRACE(c.what);
        current = &c;
        made = 0;
        const bool passes = *c.text == '\0';
        char text[TULM_TEST_TEXT_SIZE] = "old";
        const uint64_t start = MachineTime();
        EXPECT_EQ(_TulmK30xTdrTest(bench.Adapter, text, nullptr), passes ? VEK_SUCCESS : kFailed);
        EXPECT_STREQ(text, c.text);
        EXPECT_EQ(made, c.measurements.size());
        EXPECT_EQ((MachineTime() - start) / 1'000'000, passes ? made - 1 : made);
    }
}

TEST(K30xTdrVerdict, AnM88CableNeedsItsPairsCAndD) {
    const std::string heading = "TDR Test located problems on pair(s):\n";
    const std::string not_found = "Connection test failed to locate valid CAT-5 cable.\n";
    std::string errors;
    for (const char pair : {'0', '1', '2', '3'}) {
        errors += std::string("   Pair ") + pair + " - Internal TDR Test Error [0x6000]\n";
    }
    struct {
        bool completed, good;
        uint32_t words[4];
        int32_t stop;
        VEK_STATUS status;
        std::string text;
    } const cases[] = {
        {true, true, {}, 0, VEK_SUCCESS, ""},
        {true, true, {}, 1, TULM_OPERATOR_TERMINATION, "Connection test cancelled by user.\n"},
        {true,
         false,
         {0x20A0, 0, 0x9FFF},
         0,
         VEK_SUCCESS,
         heading + "   Pair 0 - Short [0x20A0]\n"},
        {true,
         false,
         {0, 0, 0x4001},
         1,
         TULM_CABLE_NOT_FOUND,
         heading + "   Pair 2 - Open [0x4001]\n" + not_found},
        {true,
         false,
         {0x6000, 0x6000, 0x6000, 0x6000},
         0,
         TULM_CABLE_NOT_FOUND,
         heading + errors + not_found},
        {false, false, {}, 0, TULM_CABLE_DIAGNOSTIC_FAILED, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        char text[TULM_TEST_TEXT_SIZE] = "old";
        const TULM_STOP_WORD stop = c.stop;
        EXPECT_EQ(_TulmM88JudgeTdr(c.completed, c.good, c.words, text, &stop), c.status);
        EXPECT_EQ(text, c.text);
    }
}

TEST(K30xTdrVerdict, AYalPhyHasTheTesterOfThe100MbFamily) {
    K30X_DIAGNOSTICS_BENCH bench(0x44C2, "phy=0x00154200");
    DovraModelTakePhyWrites(bench.Device);
    EXPECT_EQ(bench.Run(TULM_TEST_TDR), VEK_SUCCESS);
    EXPECT_EQ(
        std::ranges::count(DovraModelTakePhyWrites(bench.Device), MACHINE_PHY_WRITE{0, 29, 0xA000}),
        6)
        << "three readings of each pair";
}

}  // namespace
