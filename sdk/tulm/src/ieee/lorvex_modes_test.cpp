/*
 * Checks the set-up and the stop of the 10 GbE family by the registers they change in a simulated
 * adapter. The first three tests load registers with known values before IeeeSetupTest runs, so
 * that a neighbouring bit lost on the way shows up as well as a wrong pattern. Since the set-up
 * begins with a stop, the expected lists of writes open with those of the stop. Logs are cleared
 * after the loading, which keeps it out of these lists.
 */
#include <gtest/gtest.h>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "ieee/ieee.h"
#include "machine/models/lorvex/embedded_model.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "testing/log_fixture.h"
#include "vek/operations.h"

namespace {

// The plain model's link mode is SFI, which is why test 34 takes the analog core's pattern below
// although kr is false.
constexpr char kSfi[] = "lorvex";

TEST(IeeeLorvex, SerialPatterns) {
    // The analog registers 1:3, 1:30, 2:19 and 3:0.
    constexpr uint32_t kAnalog[][2] = {{1, 3}, {1, 30}, {2, 19}, {3, 0}};
    using BYTES = std::vector<uint8_t>;
    // Chosen to have bits both inside and outside the masks. Register 1:3 keeps bit 7 of 0xC4 and
    // takes the pattern in the lower seven, so pattern 8 gives 0x88 and pattern 1 gives 0x81.
    const BYTES before = {0xC4, 0x1F, 0x09, 0x01};
    struct {
        bool kr;
        uint32_t test;
        // Whether bit 0 of 0x42A0 is set afterwards, which forces the link up.
        bool forced;
        std::vector<uint32_t> lanes;  // written after the stop
        uint32_t low, high;
        BYTES analog;
    } const cases[] = {
        {false, 31, true, {0x8000'0011, 0xE000'0011}, 5, 6, before},
        {false, 32, true, {0xC000'0011}, 5, 6, before},
        {false, 33, true, {0x8000'0011}, 0x307C'1F07, 0x307, before},
        {true, 33, false, {0x8000'0011}, 5, 6, {0x88, 0x1F, 0x09, 0x21}},
        {false, 34, false, {0x8000'0011}, 5, 6, {0x81, 0x1F, 0x09, 0x21}},
        {false, 36, false, {0x0000'0011}, 5, 6, before},
        {false, 37, false, {0x8000'0011}, 5, 6, {0xC4, 0x0F, 0x59, 0x01}},
        {false, 38, false, {0x8000'0011}, 5, 6, {0xC4, 0x0F, 0x19, 0x01}},
        {false, 40, false, {0x8000'0011}, 5, 6, {0xC4, 0x2F, 0x01, 0x01}},
        {false, 43, true, {0x8000'0011}, 0, 0, before},
        {false, 46, true, {0x8000'0011}, 5, 0x77, before},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(kSfi);
        // With this register at 0 the model's link mode becomes KR, so test 33 moves from the
        // MAC's words to the analog core.
        if (c.kr) ModelSetRegister(bench.Device, 0x42A8, 0);
        // As if an earlier test were still on: lane test and pattern field set, with 0x11 as the
        // bits to be kept.
        ModelSetRegister(bench.Device, 0x42B8, 0xE000'0011);
        ModelSetRegister(bench.Device, 0x42C4, 5);
        ModelSetRegister(bench.Device, 0x42C8, 6);
        for (size_t i = 0; i < before.size(); ++i) {
            (void)VekWriteI2CBlock(bench.Handle, kAnalog[i][0], kAnalog[i][1], before[i]);
        }
        MachineClearLog();
        TULM_IEEE_TEST_RECORD record{};
        // Word 0 stays zero, so test 46 keeps the 5 in the low register and puts 0x77 in the high
        // one. The other tests ignore both.
        record.CustomWord[1] = 0x77;
        ASSERT_EQ(IeeeSetupTest(bench.Adapter, c.test, &record), VEK_SUCCESS);

        std::vector<uint32_t> lanes = c.lanes;
        // The write of the stop inside the set-up, which takes 0xE000'0011 down to 0x11.
        lanes.insert(lanes.begin(), 0x11);
        EXPECT_EQ(LoggedWritesTo(0x42B8), lanes);
        EXPECT_EQ(ModelRegister(bench.Device, 0x42A0) & 1, c.forced);
        EXPECT_EQ(ModelRegister(bench.Device, 0x42C4), c.low);
        EXPECT_EQ(ModelRegister(bench.Device, 0x42C8), c.high);
        EXPECT_EQ(ModelRegister(bench.Device, 0x42F0) & 0x8'0000, c.test == 40 ? 0x8'0000u : 0u);
        BYTES analog(4);
        for (size_t i = 0; i < analog.size(); ++i) {
            (void)VekReadI2CBlock(bench.Handle, kAnalog[i][0], kAnalog[i][1], &analog[i]);
        }
        EXPECT_EQ(analog, c.analog);

        ASSERT_EQ(IeeeStopTest(bench.Adapter), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x42A0) & 1, 0u);
        // The same value after every case, whichever pattern was on.
        EXPECT_EQ(ModelRegister(bench.Device, 0x42B8), 0x11u);
    }
}

TEST(IeeeLorvex, CopperPhys) {
    using WRITES = std::vector<MACHINE_PHY_WRITE>;
    // Each entry is device, register and value. From 0xFFFF the stop clears the top three and the
    // lowest two bits of 29:0xC501 and the top six bits of 1:132.
    const WRITES stop_of_v345 = {{29, 0xC501, 0x1FFC}, {1, 132, 0x03FF}};
    // The third write is the reset: the 0x0040 loaded below with 0x8000 added. The V345 list lacks
    // it because the stop skips the reset for that MAC.
    const WRITES stop_of_group = {{29, 0xC501, 0x1FFC}, {1, 132, 0x03FF}, {1, 0, 0x8040}};
    const WRITES stop_of_tnx = {{30, 0x13B, 0x1FFF}};
    constexpr VEK_STATUS kUnsupported = TULM_TEST_MODE_NOT_SUPPORTED;
    struct {
        const char* device;
        uint32_t test;
        // The writes of the stop inside the set-up, then those of the mode itself. For test 18 the
        // mode adds 0x6000 to the 0x1FFC that the stop left, which makes 0x7FFC.
        WRITES stop, mode;
        VEK_STATUS status;
        // Whether the stop clears the MAC's lane register. It is compared with a count of writes,
        // so true stands for exactly one.
        bool stops_mac;
    } const cases[] = {
        {"0x7100", 9, stop_of_group, {}, kUnsupported, true},
        {"0x7100", 10, stop_of_group, {{29, 0xC501, 0x1FFF}}, kUnsupported, true},
        {"0x7100", 18, stop_of_group, {{29, 0xC501, 0x7FFC}}, VEK_SUCCESS, true},
        {"0x1306", 12, stop_of_v345, {{29, 0xC501, 0x1FFE}}, VEK_SUCCESS, false},
        {"0x1306", 23, stop_of_v345, {{1, 132, 0x87FF}}, VEK_SUCCESS, false},
        {"0x7087", 30, stop_of_group, {{1, 132, 0xE3FF}}, VEK_SUCCESS, false},
        {"0x15AD", 20, stop_of_group, {{1, 132, 0x23FF}}, VEK_SUCCESS, true},
        {"0x7086", 11, stop_of_tnx, {}, VEK_SUCCESS, false},
        {"0x7086", 16, stop_of_tnx, {{30, 0x13B, 0x8000}, {30, 0x13B, 0x2000}}, VEK_SUCCESS, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(std::string("lorvex device=") + c.device);
        MACHINE_MDIO_PHY& phy = LorvexModelPhy(bench.Device);
        // The device number sits above the 16 bits of the register: 0x1D'C501 is 29:0xC501,
        // 0x1'0084 is 1:132 and 0x1E'013B is 30:0x13B. All ones make each cleared bit visible.
        for (const uint32_t place : {0x1D'C501, 0x1'0084, 0x1E'013B}) phy.Registers[place] = 0xFFFF;
        phy.Registers[0x1'0000] = 0x0040;
        phy.Writes.clear();
        MachineClearLog();
        TULM_IEEE_TEST_RECORD record{};
        EXPECT_EQ(IeeeSetupTest(bench.Adapter, c.test, &record), c.status);
        WRITES expected = c.stop;
        expected.insert(expected.end(), c.mode.begin(), c.mode.end());
        EXPECT_EQ(phy.Writes, expected);
        // Tests 9 to 30 do not set up the serial link, so a write here comes from the stop.
        EXPECT_EQ(LoggedWritesTo(0x42B8).size(), c.stops_mac);
    }
}

TEST(IeeeLorvex, TheInternalPhyOfEitherPort) {
    struct {
        uint32_t function, test;
        REGISTER_WRITES registers;  // of port 0, afterwards
    } const cases[] = {
        {0, 33, {{0x4E50, 0x2903}, {0x4EA8, 0x07C1'F07C}, {0x4EB8, 0xC1F0'7C1F}, {0x43EC, 0x80}}},
        {0, 34, {{0x4E50, 0x0903}, {0x4EA8, 0xAAAA'AAAA}, {0x4EB8, 0}, {0x4E08, 0x17}}},
        {1, 35, {{0x4E50, 0x0003}, {0x43EC, 0x88}, {0x4E08, 0x100'0017}, {0x420C, 0x4000'0400}}},
        {0, 37, {{0x4E50, 0x0010}, {0x4264, 0x100}, {0x4294, 0x12'0100}}},
        {1, 38, {{0x4E50, 0x0011}, {0x4ED0, 0}, {0x4ED4, 0x117}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.test);
        ENGINE_BENCH bench("lorvex device=0x71C1", 1, "adapter 0:3:0.1 lorvex device=0x71C1\n");
        TULM_ADAPTER_NODE* adapter = TulmGetNthAdapter(bench.List, c.function);
        // The bench has initialized its own adapter; the other port needs it done here before a
        // set-up can run.
        if (adapter != bench.Adapter) {
            ASSERT_EQ(TulmInitializeAdapter(kTrafficFlags, adapter), VEK_SUCCESS);
        }
        // The registers of port 1 lie 0x4000 above those of port 0, so 0x4E50 becomes 0x8E50. Both
        // are reached through the device of port 0.
        const uint32_t base = 0x4000 * c.function;
        // Values other than zero, so that the cleared fields can be told from ones never written.
        for (const uint32_t reg : {0x4E50, 0x4EB8, 0x4ED0, 0x4ED4}) {
            LorvexModelSetSideband(bench.Device, base + reg, 0x117);
        }
        LorvexModelSetSideband(bench.Device, base + 0x43EC, 0xFF);
        LorvexModelSetSideband(bench.Device, base + 0x4E08, 0x100'0017);
        TULM_IEEE_TEST_RECORD record{};
        // 17 is the code of KR; 0 leaves the link mode as it is.
        record.LinkMode = c.test == 35 ? 17 : 0;
        ASSERT_EQ(IeeeSetupTest(adapter, c.test, &record), VEK_SUCCESS);
        for (const auto& [reg, value] : c.registers) {
            EXPECT_EQ(LorvexModelSideband(bench.Device, base + reg), value) << std::hex << reg;
        }
        // Test 35, the one case that asks for a link mode, ends with both bits of this field set;
        // the others have the lower one alone.
        EXPECT_EQ(LorvexModelSideband(bench.Device, base + 0x4224) & 0x60'0000,
                  c.test == 35 ? 0x60'0000u : 0x20'0000u);

        // Unlike the registers above, this one is looked up on the device of the port itself. It
        // is set to 1 so that the stop has something to clear.
        MACHINE_DEVICE* port = RequireDevice(c.function == 0 ? "0:3:0.0" : "0:3:0.1");
        LorvexModelSetSideband(port, 0x10C, 1, 2);
        EXPECT_EQ(IeeeStopTest(adapter), VEK_SUCCESS);
        EXPECT_EQ(LorvexModelSideband(port, 0x10C, 2), 0u);
    }
}

// The debug mode that goes with these tests is the 40 GbE family's alone.
TEST(IeeeLorvex, TheExternalPhyOnI2c) {
    ENGINE_BENCH bench("lorvex device=0x15AC");
    TULM_IEEE_TEST_RECORD record{};
    ASSERT_EQ(IeeeSetupTest(bench.Adapter, 37, &record), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelI2cBus(bench.Device).Combined->Registers[0x1896], 0x2045);
    // The set-up must not end with either flash resource still held.
    EXPECT_FALSE(bench.Handle->Flash.WriteOwned || bench.Handle->PhyFlash.Owned);
}

}  // namespace
