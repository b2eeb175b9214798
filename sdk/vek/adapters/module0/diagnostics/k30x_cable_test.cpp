// The cable tests of every kind of 1 GbE copper PHY, through the entry points.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "families/cable_quality.h"
#include "machine/models/dovra/phy_model.h"
#include "module0/diagnostics/k30x_cable_quality.h"
#include "module0/diagnostics/k30x_diagnostics_fixture.h"
#include "module0/diagnostics/k30x_pulse_tdr.h"
#include "module0/diagnostics/k30x_tdr_verdicts.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

using enum DOVRA_MODEL_PAIR;

// Device picks the controller, and Settings can put another PHY on it: kFirstLsi and kAth name the
// same device and differ only in their phy= setting.
struct PHY {
    const char* Name;
    uint16_t Device;
    const char* Settings = "";
};

constexpr PHY kM88 = {"M88", VEK_DEVICE_K305_T1};
constexpr PHY kPagedM88 = {"paged M88", VEK_DEVICE_K363_T1};
constexpr PHY kPage7 = {"page 7", VEK_DEVICE_K461_T1};
constexpr PHY kOuterPage7 = {"page 7, outside", VEK_DEVICE_K476_G1};
constexpr PHY kK390 = {"K390", VEK_DEVICE_K390_T1};
constexpr PHY kEc022 = {"88EC022", VEK_DEVICE_K364_T1};
constexpr PHY kChipsetEc022 = {"88EC022 of a chipset", VEK_DEVICE_QXV9_T3};
constexpr PHY kFirstLsi = {"first LSI", VEK_DEVICE_ZWB1_T1};
constexpr PHY kLsi = {"LSI", VEK_DEVICE_ZWB2_T1};
constexpr PHY kServerLsi = {"LSI of a K475", VEK_DEVICE_K475_T1};
constexpr PHY kIndirectLsi = {"indirect LSI", VEK_DEVICE_ZWBD_T1};
constexpr PHY kAth = {"Ath", VEK_DEVICE_ZWB1_T1, "phy=0x004DD200"};
constexpr PHY kOvq2 = {"ovq2", VEK_DEVICE_K361_T1};
constexpr PHY kOvq3 = {"ovq3", VEK_DEVICE_K366_T1};
constexpr PHY kYal = {"yal", VEK_DEVICE_QXV8_T1, "phy=0x00154200"};

// Put into outputs before a call, so that reading 77 afterwards shows that the code under test
// left the output alone.
constexpr uint32_t kUntouched = 77;
constexpr DOVRA_MODEL_CABLE kGood;
constexpr DOVRA_MODEL_CABLE kHangs = {.TesterHangs = true};
// The nearer fault sits on the later pair, so a tester that goes by the nearest fault must answer
// 20 and not 99. Of the PHYs below, kYal is the one expected to answer 99.
constexpr DOVRA_MODEL_CABLE kTwoFaults = {{{GOOD}, {OPEN, 99}, {SHORT, 20}, {GOOD}}};

// The cable goes in after the base class is built, because it belongs to the model behind Device.
// A test can swap it later with DovraModelSetCable and measure again on the same bench.
struct CABLE_BENCH : K30X_DIAGNOSTICS_BENCH {
    CABLE_BENCH(const PHY& phy, const DOVRA_MODEL_CABLE& cable)
        : K30X_DIAGNOSTICS_BENCH(phy.Device, phy.Settings) {
        DovraModelSetCable(Device, cable);
    }

    // "grade: status@distance xfaults:" and the same for the pairs, behind "failed " if it did.
    std::string Measure() {
        // The grade starts at 77 and the record at zeros, so a grade that was not written differs
        // from a real 0, while an unwritten field of the record reads as 0. The text holds raw
        // status values: 1 is a short, 2 an open pair, 3 an error and 4 a mismatch.
        uint32_t grade = kUntouched;
        TULM_CABLE_QUALITY quality{};
        const VEK_STATUS status = TulmGetCableQuality(Adapter, &grade, &quality);
        std::ostringstream text;
        if (status != VEK_SUCCESS) {
            // The text says no more than "failed", so the exact status has to be checked here.
            EXPECT_EQ(status, TULM_CABLE_DIAGNOSTIC_FAILED);
            text << "failed ";
        }
        text << grade << ": " << quality.Status << '@' << quality.Distance << " x"
             << quality.FaultCount << ':';
        for (const auto& pair : quality.Pairs) text << ' ' << pair.Status << '@' << pair.Distance;
        return text.str();
    }
};

// Each PHY is measured twice on one bench, with a good cable and then with kTwoFaults, so the
// second round also shows that the first left the tester usable. Quality and TDR verdict are asked
// for separately because they follow rules of their own.
TEST(K30xCable, EachPhyPassesAGoodCableAndFindsTwoFaults) {
    // Pair 1 is open at 99 and pair 2 shorted at 20. Since 20 is nearer, the record takes status 1
    // and distance 20, counts two faults and still lists both pairs with their own distances.
    constexpr char kNearest[] = "0: 1@20 x2: 0@0 2@99 1@20 0@0";
    const struct {
        const PHY& phy;
        // The LSI and Ath testers give a distance to the record only, so their pairs show @0. kLsi
        // cannot tell a short from an open pair and reports the short at 20 as 2@20; kIndirectLsi
        // can, and reports 1@20.
        const char* quality;
        VEK_STATUS verdict;
        // Only the beginning of the expected text, which may stop in the middle of a line.
        const char* text;
    } cases[] = {
        {kM88, kNearest, TULM_CABLE_NOT_FOUND,
         "TDR Test located problems on pair(s):\n   Pair 1 - Open [0x40A0]\n   Pair 2 - Short "
         "[0x203D]\nConnection test failed to locate valid CAT-5 cable.\n"},
        {kPagedM88, kNearest, TULM_CABLE_NOT_FOUND, "TDR Test located problems"},
        {kPage7, kNearest, TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SHORT\n"},
        {kOuterPage7, kNearest, TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SHORT\n"},
        {kK390, kNearest, TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SHORT\n"},
        {kEc022, kNearest, TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SHORT\n"},
        {kChipsetEc022, kNearest, TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SHORT\n"},
        {kOvq2, kNearest, TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SHORT\n"},
        {kOvq3, kNearest, TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SHORT\n"},
        {kFirstLsi, "0: 2@20 x2: 0@0 2@0 2@0 0@0", TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is OPEN"},
        {kLsi, "0: 2@20 x2: 0@0 2@0 2@0 0@0", TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is OPEN\n"},
        {kServerLsi, "0: 2@20 x2: 0@0 2@0 2@0 0@0", TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is OPEN"},
        {kIndirectLsi, "0: 1@20 x2: 0@0 2@0 1@0 0@0", TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SH"},
        {kAth, "0: 1@20 x2: 0@0 2@0 1@0 0@0", TULM_CABLE_DIAGNOSTIC_FAILED, " Cable is SHORT\n"},
        {kYal, "0: 2@99 x1: 2@99 1@0 1@0 1@0", TULM_CABLE_DIAGNOSTIC_FAILED, "TDR Test located pr"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.phy.Name);
        CABLE_BENCH bench(c.phy, kGood);
        // Ten characters cover grade 9, status 0, distance 0 and no faults. The list of pairs
        // behind them is not compared.
        EXPECT_EQ(bench.Measure().substr(0, 10), "9: 0@0 x0:");
        EXPECT_EQ(bench.Run(TULM_TEST_TDR), VEK_SUCCESS);
        DovraModelSetCable(bench.Device, kTwoFaults);
        EXPECT_EQ(bench.Measure(), c.quality);
        EXPECT_EQ(bench.Run(TULM_TEST_TDR), c.verdict);
        EXPECT_TRUE(std::string(bench.Text).starts_with(c.text)) << bench.Text;
    }
}

// Shows how errors and faults compete. On page 7 the busy pair 1 ends the evaluation and the open
// pair 2 stays 0@0, whereas on kOvq2 an open pair at 50 outranks an error on pair 0. The Ath
// tester gives up at the invalid pair 1, so the short on pair 2 is not found and 2@4 remains.
TEST(K30xCable, GradesAndVerdictsOfUnusualCables) {
    // Expected where the tester does not complete: the grade keeps its 77, and the record gets
    // distance 300 without any fault.
    constexpr char kNothing[] = "failed 77: 0@300 x0: 0@0 0@0 0@0 0@0";
    // The LSI and Ath testers write grade and record after a failure too, so 9 appears here and
    // only the returned status tells the run from one with a good cable.
    constexpr char kNoPair[] = "failed 9: 0@0 x0: 0@0 0@0 0@0 0@0";
    const struct {
        const char* what;
        const PHY& phy;
        DOVRA_MODEL_CABLE cable;
        const char* quality;
        // Verdict of the TDR test, which does not follow from the grade: a short on pair A alone
        // grades 0 on the M88 and passes, while two shorts on the Ath grade 5 and fail.
        bool passes;
    } cases[] = {
        {"pair A alone", kM88, {{{SHORT, 20}}}, "0: 1@20 x1: 1@20 0@0 0@0 0@0", true},
        {"error first",
         kPage7,
         {{{GOOD}, {BUSY, 5}, {OPEN, 9}}},
         "failed 0: 3@5 x1: 0@0 3@5 0@0 0@0",
         false},
        {"data not valid", kEc022, {{{INVALID}}}, kNothing, false},
        {"mismatches",
         kLsi,
         {{{GOOD}, {GOOD}, {MISMATCH, 7}, {MISMATCH, 8}}},
         "5: 4@8 x2: 0@0 0@0 4@0 4@0",
         true},
        {"open and mismatch",
         kLsi,
         {{{OPEN, 3}, {GOOD}, {MISMATCH, 7}}},
         "0: 4@7 x2: 2@0 0@0 4@0 0@0",
         false},
        {"invalid", kLsi, {{{INVALID}}}, kNoPair, false},
        {"a short alone", kIndirectLsi, {{{SHORT, 4}}}, "0: 1@4 x1: 1@0 0@0 0@0 0@0", false},
        {"busy", kIndirectLsi, {{{BUSY}}}, kNoPair, false},
        {"shorts are graded",
         kAth,
         {{{SHORT, 4}, {SHORT, 6}}},
         "5: 1@6 x2: 1@0 1@0 0@0 0@0",
         false},
        {"no later pair",
         kAth,
         {{{OPEN, 4}, {INVALID}, {SHORT, 6}}},
         "failed 0: 2@4 x1: 2@0 0@0 0@0 0@0",
         false},
        {"no marker", kOvq2, {{{GOOD}, {INVALID}}}, "failed 0: 3@0 x1: 0@0 3@0 0@0 0@0", false},
        {"a fault outranks it",
         kOvq2,
         {{{INVALID}, {OPEN, 50}}},
         "0: 2@50 x2: 3@0 2@50 0@0 0@0",
         false},
        {"hangs", kM88, kHangs, kNothing, false},
        {"hangs", kPage7, kHangs, kNothing, false},
        {"hangs", kK390, kHangs, kNothing, false},
        {"hangs", kEc022, kHangs, kNothing, false},
        {"hangs", kIndirectLsi, kHangs, kNoPair, false},
        {"hangs", kServerLsi, kHangs, kNoPair, false},
        {"hangs", kAth, kHangs, kNoPair, false},
        {"hangs", kOvq3, kHangs, "failed 0: 3@0 x4: 3@0 3@0 3@0 3@0", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.phy.Name) + ": " + c.what);
        CABLE_BENCH bench(c.phy, c.cable);
        EXPECT_EQ(bench.Measure(), c.quality);
        // This compares addresses, not text. It works because the table stores kNoPair itself; an
        // entry with the same words as a literal of its own need not match.
        if (c.cable.TesterHangs && c.quality == kNoPair) continue;  // minutes of polling
        EXPECT_EQ(bench.Run(TULM_TEST_TDR), c.passes ? VEK_SUCCESS : TULM_CABLE_DIAGNOSTIC_FAILED);
    }
}

// The K390 reaches its K273 in another way, and no other controller comes with one.
TEST(K30xCable, AK273OfAnotherControllerTestsOnPage5) {
    const struct {
        DOVRA_MODEL_CABLE cable;
        const char* quality;
    } cases[] = {
        {kGood, "9: 0@0 x0: 0@0 0@0 0@0 0@0"},
        {kTwoFaults, "0: 1@20 x2: 0@0 2@99 1@20 0@0"},
        {kHangs, "failed 77: 0@300 x0: 0@0 0@0 0@0 0@0"},
    };
    for (const auto& c : cases) {
        // The phy= setting puts the PHY on a K364, the controller that kEc022 uses with its own
        // PHY.
        CABLE_BENCH bench({"K273", VEK_DEVICE_K364_T1, "phy=0x01410F00"}, c.cable);
        // The tester is put in by hand, after the bench has set up the adapter, so that Measure
        // reaches it through the usual entry point.
        bench.Adapter->Functions.GetCableQuality = _TulmK273GetCableQuality;
        EXPECT_EQ(bench.Measure(), c.quality);
    }
}

// Fails one PHY command per run and moves that command through the whole measurement. The run may
// fail or still find the open pair at 30, but a lost command must not turn into a good grade or a
// wrong fault.
TEST(K30xCable, ALostPhyCommandNeverMakesABadCableGood) {
    for (const PHY& phy : {kM88, kPage7, kK390, kEc022, kServerLsi, kIndirectLsi, kAth}) {
        // The step is 1 up to command 40, then 2, and 3 from command 80 on, so the start of a run
        // is covered densely and long polling only in samples. There is no upper bound; the break
        // below ends the loop.
        for (uint32_t command = 1;; command += 1 + command / 40) {
            SCOPED_TRACE(std::string(phy.Name) + ", command " + std::to_string(command));
            // The fault is on the last pair. A run that lost this pair's result and went by the
            // other three would see a good cable.
            CABLE_BENCH bench(phy, {{{GOOD}, {GOOD}, {GOOD}, {OPEN, 30}}});
            DovraModelFailPhyCommand(bench.Device, command);
            const std::string quality = bench.Measure();
            EXPECT_TRUE(quality.starts_with("failed") || quality.starts_with("0: 2@30")) << quality;
            if (!DovraModelFailPhyCommand(bench.Device, 0)) break;
        }
    }
}

// The stop is set before the test starts, yet the expected writes hold the whole sequence:
// preparation, start, the four pair selections and the reset. A stop therefore changes the verdict
// and the text but does not cut the run short.
TEST(K30xCable, TheM88TestReportsAStopAndEndsWithAPhyReset) {
    CABLE_BENCH bench(kM88, kGood);
    bench.Stop = TULM_STOP;
    // Taking the writes empties the list, so that the one checked below begins with the test's own
    // first write.
    DovraModelTakePhyWrites(bench.Device);
    EXPECT_EQ(_TulmM88TdrTest(bench.Adapter, bench.Text, &bench.Stop), TULM_OPERATOR_TERMINATION);
    EXPECT_STREQ(bench.Text, "Connection test cancelled by user.\n");
    std::vector<uint16_t> values;
    for (const auto& write : DovraModelTakePhyWrites(bench.Device)) values.push_back(write.Value);
    // The last value is the reset bit 0x8000 set in a control register that held 0x1140, which
    // gives 0x9140.
    EXPECT_EQ(values, (std::vector<uint16_t>{0x1E, 0xCC00, 0xC800, 0xC400, 0xC000, 0xC100, 0,
                                             0x8000, 0, 1, 2, 3, 0x9140}));
}

// A hanging tester is used on purpose: the old register value has to come back even when the run
// does not complete.
TEST(K30xCable, ThePage7TesterKeepsThePhyAwakeForTheRunOnly) {
    CABLE_BENCH bench(kPage7, kHangs);
    ModelSetRegister(bench.Device, 0xE14, 0x19);
    // Drops the write made just above, which would otherwise be counted among those of the run.
    MachineClearLog();
    bench.Measure();
    // Bit 0 is cleared for the run, 0x19 to 0x18, and the value read at the start is written back.
    EXPECT_EQ(LoggedWritesTo(0xE14), (std::vector<uint32_t>{0x18, 0x19}));
}

// ---- The sampled pulse

using CAPTURE = std::vector<uint8_t>;

// Exactly as long as it has to be.
CAPTURE CaptureOf(std::initializer_list<std::pair<uint32_t, int>> samples, int dc_level = 0) {
    // The marker 0x7F stands at byte 2 and sample 0 at byte 21, so 272 bytes hold samples 0 to
    // 250. Bytes not named in the list keep the DC level, and negative values wrap into uint8_t.
    CAPTURE capture(2 + 270, dc_level);
    capture[2] = 0x7F;
    for (const auto& [index, value] : samples) capture[2 + 19 + index] = value;
    return capture;
}

// "status@distance sample amplitude/threshold"
std::string Analyse(const CAPTURE& capture) {
    TULM_DRUMOV_CAPTURE_RESULT r{};
    // Stays 77 when the analysis finds no fault and so has no sample to name.
    r.SampleIndex = kUntouched;
    if (_TulmK30xDrumovTdrAnalyzeCapture(&r, capture.size(), capture.data()) != VEK_SUCCESS) {
        return "rejected";
    }
    std::ostringstream text;
    text << r.ChannelStatus << '@' << r.Distance << ' ' << r.SampleIndex << ' ' << r.Amplitude
         << '/' << r.Threshold;
    return text.str();
}

// Amplitudes are relative to the DC level: -67 at level 10 gives -77, which just reaches the
// threshold of -77, while -66 misses it. Near the start two neighbours are added, and the sum must
// exceed 200: 101 + 100 is a fault, 100 + 100 is not. A clipped sample of -126 counts as a short
// although its amplitude of -96 misses -110.
TEST(K30xPulse, AnalysesACapture) {
    CAPTURE cut = CaptureOf({});
    cut.pop_back();
    const struct {
        const char* what;
        CAPTURE capture;
        const char* result;
    } cases[] = {
        {"no marker", CAPTURE(400), "rejected"},
        {"one byte short", cut, "rejected"},
        {"DC level too high", CaptureOf({}, 101), "rejected"},
        {"flat", CaptureOf({}, -100), "1@0 77 0/69"},
        {"short at the threshold", CaptureOf({{100, -67}}, 10), "4@79 100 -77/-77"},
        {"just not", CaptureOf({{100, -66}}, 10), "1@0 77 0/69"},
        {"clipped", CaptureOf({{20, -126}}, -30), "4@14 20 -96/-110"},
        {"open at the threshold", CaptureOf({{100, 69}}), "3@79 100 69/69"},
        {"plateau", CaptureOf({{40, 90}, {41, 90}, {42, 90}}), "3@31 41 90/69"},
        {"two equal", CaptureOf({{41, 90}, {42, 90}}), "3@32 41 90/69"},
        {"weighted", CaptureOf({{39, 2}, {40, 80}}), "3@30 40 80/69"},
        {"uneven neighbours", CaptureOf({{39, 3}, {40, 80}}), "3@31 40 80/69"},
        {"plateau at the end", CaptureOf({{249, 50}, {250, 50}}), "3@201 249 50/15"},
        {"weights that cancel", CaptureOf({{4, 1}, {5, 0}, {6, -1}}, -80), "3@2 5 80/69"},
        {"near end open", CaptureOf({{3, 101}, {4, 100}}), "3@0 3 201/200"},
        {"near end short", CaptureOf({{1, -101}, {2, -100}}), "4@0 0 -201/200"},
        {"near end at the limit", CaptureOf({{3, 100}, {4, 100}}), "1@0 77 0/69"},
    };
    for (const auto& c : cases) EXPECT_EQ(Analyse(c.capture), c.result) << c.what;

    TULM_DRUMOV_TDR_THRESHOLDS thresholds;
    _TulmK30xDrumovTdrGetThresholds(&thresholds);
    // With 50 percent the threshold at sample 100 drops from 69 to 46, so an amplitude of 46
    // becomes an open pair.
    thresholds.OpenPercent = 50;
    _TulmK30xDrumovTdrSetThresholds(&thresholds);
    EXPECT_EQ(Analyse(CaptureOf({{100, 46}})), "3@79 100 46/46");
    // The thresholds outlive the call, and nullptr brings the defaults back. Without this line
    // later tests would run with 50 percent.
    _TulmK30xDrumovTdrSetThresholds(nullptr);
    EXPECT_EQ(Analyse(CaptureOf({{100, 46}})), "1@0 77 46/69");
}

// Half of the eight captures is enough if no other status has as many: four opens win in 33334100.
// A tie, as in 33331111 or 44433311, gives status 0 and leaves the distance alone.
TEST(K30xPulse, CapturesMustAgree) {
    const struct {
        const char* statuses;  // good ones lie at 0 m
        uint32_t metres;
        uint32_t status, distance;
    } cases[] = {
        {"44444311", 20, 4, 20}, {"44433311", 10, 0, kUntouched}, {"33334100", 10, 3, 10},
        {"11111143", 10, 1, 0},  {"22221144", 10, 2, 10},         {"33331111", 10, 0, kUntouched},
    };
    for (const auto& c : cases) {
        TULM_DRUMOV_CAPTURE_RESULT captures[TULM_DRUMOV_CAPTURES] = {};
        for (uint32_t i = 0; i < TULM_DRUMOV_CAPTURES; ++i) {
            captures[i].ChannelStatus = c.statuses[i] - '0';
            // Good captures lie at 0 so that they would spoil a mean over all eight: in 44444311
            // that would be 6 * 20 / 8 = 15 instead of the expected 20.
            captures[i].Distance = c.statuses[i] == '1' ? 0 : c.metres;
        }
        TULM_DRUMOV_CAPTURE_RESULT pair{};
        pair.Distance = kUntouched;
        _TulmK30xDrumovTdrGetAverageResults(captures, &pair);
        EXPECT_EQ(pair.ChannelStatus, c.status) << c.statuses;
        EXPECT_EQ(pair.Distance, c.distance) << c.statuses;
    }
    uint32_t grade = kUntouched;
    EXPECT_EQ(_TulmK30xDrumovMismatchGrade(5, &grade), TULM_CABLE_DIAGNOSTIC_FAILED);
    EXPECT_EQ(_TulmK30xDrumovMismatchGrade(2, &grade), VEK_SUCCESS);
    EXPECT_EQ(grade, 5u);
}

TEST(K30xPulse, PreparesThePhyAndLaunchesAPulse) {
    CABLE_BENCH bench(kOvq2, kGood);
    ASSERT_EQ(_TulmK30xDrumovTdrConfigurePhy(bench.Adapter), VEK_SUCCESS);
    uint8_t capture[400];
    uint32_t length = sizeof capture;
    ASSERT_EQ(_TulmK30xDrumovTdrPulseAndExtract(bench.Adapter, 3, &length, capture), VEK_SUCCESS);
    std::ostringstream writes;
    writes << std::hex << std::uppercase;
    for (const auto& [page, reg, value] : DovraModelTakePhyWrites(bench.Device)) {
        // Page and register are joined into one number, so page 0xFC, register 0x11 prints as
        // 1F91. Page selections are left out, as the page is part of that number already.
        if (page != DOVRA_MODEL_PAGE_SELECTS) writes << ' ' << (page << 5 | reg) << '=' << value;
    }
    EXPECT_TRUE(writes.str().ends_with(
        " 0=4140 1F91=1 1F92=1 1F93=1 1F33=1 1F33=2 0=140 4011=2 1F76=0 9=1A00 B5=7 B9=A 1F75=795F"
        " 1F72=FFF0 2F90=6 1F70=1 2F5B=0 1F34=4 4010=780 1F32=3FFF F6=1 F5=1"
        " F6=1 F5=1 4012=0 4012=AC00 4010=780 B9=6A B9=6B 4010=700"))
        << writes.str();
}

TEST(K30xPulse, ARunWithoutMemoryOrWithALinkFails) {
    CABLE_BENCH bench(kOvq2, kGood);
    uint8_t capture[400];
    uint32_t length = sizeof capture;
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(_TulmK30xDrumovTdrReceiveCapture(bench.Adapter, &length, capture),
              TULM_CABLE_DIAGNOSTIC_FAILED);
    EXPECT_EQ(length, 0u);
    // With the first allocation lost nothing is measured, and the grade stays untouched.
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(bench.Measure(), "failed 77: 0@0 x0: 0@0 0@0 0@0 0@0");
    MachineFail(MACHINE_ALLOCATION, 2);  // the pair gets a second run
    EXPECT_EQ(bench.Measure(), "9: 0@0 x0: 0@0 0@0 0@0 0@0");

    length = 100;  // room for the first frame only
    EXPECT_EQ(_TulmK30xDrumovTdrPulseAndExtract(bench.Adapter, 0, &length, capture), VEK_SUCCESS);
    EXPECT_LE(length, 64u);
    EXPECT_GT(length, 0u);

    // With this bit in register 17 the PHY counts as linked, so waiting for a link succeeds and
    // waiting for its end fails.
    DovraModelSetPhyRegister(bench.Device, 0, 17, 0x400);
    EXPECT_EQ(_TulmK30xDrumovWaitForLinkState(bench.Adapter, true), VEK_SUCCESS);
    EXPECT_EQ(_TulmK30xDrumovWaitForLinkState(bench.Adapter, false), TULM_CABLE_DIAGNOSTIC_FAILED);
    DovraModelSetCable(bench.Device, kHangs);
    EXPECT_EQ(_TulmK30xDrumovTdrConfigurePhy(bench.Adapter), TULM_PHY_LINK_STILL_UP);
}

// The dumps go to fixed names in the current directory, so the test moves into a fresh folder of
// its own first.
TEST(K30xPulse, KeepsCapturesAndRegistersForTuning) {
    namespace fs = std::filesystem;
    const auto content = [](const char* name) {
        return (std::ostringstream() << std::ifstream(name, std::ios::binary).rdbuf()).str();
    };
    CABLE_BENCH bench(kOvq3, kTwoFaults);
    const fs::path home = fs::current_path();
    std::string folder = fs::temp_directory_path() / "pulseXXXXXX";
    // mkdtemp replaces the six X in place, so folder holds the real name from here on, and
    // remove_all can use it at the end.
    fs::current_path(mkdtemp(folder.data()));

    TULM_DRUMOV_CAPTURE_RESULT pairs[TULM_CABLE_PAIRS] = {};
    _TulmK30xTdrDebugDumpEnable();
    EXPECT_EQ(_TulmK30xDrumovTdr(bench.Adapter, pairs, 2), VEK_SUCCESS);
    const std::string dump = content("GcdRxPac.hex");
    EXPECT_EQ(std::ranges::count(dump, 0x7F), 8);
    EXPECT_EQ(std::ranges::count(dump, '*'), 8 * 15);
    EXPECT_TRUE(dump.ends_with("*"));

    // Each table has room for four pairs of eight captures. Entry 2 * count + 7 is the last
    // capture of pair 2, the one with the short at 20.
    uint32_t count = 0, tables[6][32];
    _TulmK30xDrumovTdrGetDebugTables(&count, tables[0], tables[1], tables[2], tables[3], tables[4],
                                     tables[5]);
    std::vector<int32_t> last;
    // The tables are unsigned; the conversion to int32_t brings back the negative values -120 and
    // -110.
    for (const auto& table : tables) last.push_back(table[2 * count + 7]);
    EXPECT_EQ(last, (std::vector<int32_t>{TULM_DRUMOV_SHORT, 20, 27, 0, -120, -110}));

    fs::remove("GcdRxPac.hex");
    // A directory under the name of the dump cannot be opened for writing, which makes the run
    // fail while dumping is on.
    fs::create_directory("GcdRxPac.hex");
    EXPECT_EQ(_TulmK30xDrumovTdr(bench.Adapter, pairs, 2), TULM_CABLE_DIAGNOSTIC_FAILED);
    _TulmK30xTdrDebugDumpDisable();
    EXPECT_FALSE(_TulmK30xTdrIsDebugDumpEnabled());

    EXPECT_EQ(_TulmK30xDrumovDumpRegisters(bench.Adapter), 0);
    const std::string registers = content("RegDump.txt");
    EXPECT_TRUE(registers.starts_with("reg 0x0000 value: 0x140\nreg 0x2F58 value: 0x0\n"));
    EXPECT_TRUE(registers.ends_with("reg 0x4012 value: 0xa800\n"));
    EXPECT_EQ(std::ranges::count(registers, '\n'), 28);
    // Leaves the folder before it is removed, and gives later tests their old directory back.
    fs::current_path(home);
    fs::remove_all(folder);
}

}  // namespace
