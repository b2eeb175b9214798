/*
 * Checks what the diagnostics layer offers for an adapter: its list of tests, default loopback
 * mode, function slots and hardware counters. The last suite then runs the complete list on a
 * range of controllers and expects no complaint. Most cases open a bench and query it through its
 * function table or the Tulm calls; the one on limited initialization builds its own adapter list
 * instead.
 */
#include <gtest/gtest.h>

#include "module0/diagnostics/k30x_diagnostics_fixture.h"
#include "tulm/tests.h"

namespace {

// Calls the adapter's own slot and joins the numbers in the order given, so a comparison with the
// result checks order as well as content.
std::string SupportedTests(TULM_ADAPTER_NODE* adapter) {
    uint32_t tests[TULM_MAX_TESTS];
    uint32_t count = TULM_MAX_TESTS;
    EXPECT_EQ(adapter->Functions.GetSupportedTests(adapter, &count, tests), VEK_SUCCESS);
    std::string text;
    for (uint32_t i = 0; i < count; ++i) text += (i == 0 ? "" : " ") + std::to_string(tests[i]);
    return text;
}

// Each row gives a device, its loopback mode and its exact list. The K305_T1 with a flash, for
// example, has the list of the K305_F1 followed by 8 and 13.
TEST(K30xDiagnostics, TestsAndLoopbackFollowControllerAndMedia) {
    const struct {
        uint16_t device;
        uint32_t loopback;
        const char* tests;
        const char* settings = "";
    } cases[] = {
        {VEK_DEVICE_K302_F1, 3, "3 1 2 4 12 11 17 18 31 6 5"},
        {VEK_DEVICE_K305_T1, 2, "3 1 2 4 12 11 17 18 31 6 8 13", "flash=131072"},
        {VEK_DEVICE_K305_F1, 2, "3 1 2 4 12 11 17 18 31 6"},
        {VEK_DEVICE_K390_S1, 1, "3 1 2 4 12 11 17 18 31 5 19 22 20 21"},
        {VEK_DEVICE_ZWB2_T1, 1, "3 1 2 4 12 11 17 18 31 6 8 13 5 19 22 20 21 27"},
        {VEK_DEVICE_K366_F1, 3,
         "3 1 2 4 12 11 17 18 31 6 8 13 44 19 22 20 21 23 34 36 27 28 29 30"},
        {VEK_DEVICE_K475_T1, 2,
         "3 1 4 12 11 17 18 31 6 8 13 5 44 19 22 20 21 23 30 41 32 33 40 46 47 48"},
        {VEK_DEVICE_K461_T1, 2,
         "3 1 2 4 12 11 17 18 31 6 8 13 5 44 19 22 20 21 30 41 33 40 46 48 49 50 55 51 52 54 53"},
        {VEK_DEVICE_K462_T1, 2, "3 2 4 12 11 17 18 31 6 8 13 5 44 19 22 20 21 30 41 33 40 46 48"},
    };
    for (const auto& c : cases) {
        // Names the failing row by its index in the table.
        SCOPED_TRACE(&c - cases);
        K30X_DIAGNOSTICS_BENCH bench(c.device, c.settings);
        EXPECT_EQ(bench.Adapter->DefaultLoopbackMode, c.loopback);
        EXPECT_EQ(SupportedTests(bench.Adapter), c.tests);
    }
}

TEST(K30xDiagnostics, TheKxbTestNeedsBothBitsOfItsWord) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1, "nvm=flash");
    // 0x4 has bit 2 alone and 0xC has bits 2 and 3; only the second may offer the test. Both words
    // are tried on one open adapter, so the answer has to follow the EEPROM at the time of the
    // question.
    for (const uint16_t word : {0x4, 0xC}) {
        DovraModelSetEepromWord(bench.Device, 0x10, word);
        EXPECT_EQ(TulmIsTestSupported(bench.Adapter, TULM_TEST_KXB), word == 0xC);
    }
}

TEST(K30xDiagnostics, AManagedPortHasNoPacketTestsAndAShortListIsNotOverrun) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K366_T1);
    // The two replaced functions make the port look managed and give it a readable flash, whatever
    // the model holds.
    bench.Handle->Table.IsManageabilityEnabled = [](auto) { return uint8_t{1}; };
    bench.Handle->Table.GetFlashInformation = [](auto, VEK_FLASH_INFO*) { return VEK_SUCCESS; };
    // There is room for one number while three are due. The first is still written, and count
    // comes back as the size that is needed.
    uint32_t test = 0, count = 1;
    EXPECT_EQ(bench.Adapter->Functions.GetSupportedTests(bench.Adapter, &count, &test),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(test, 3u);
    EXPECT_EQ(count, 3u);  // with the test of a flash that has no window
}

TEST(K30xDiagnostics, AnAdapterThatIsNotOpenForTrafficCountsAsNotCopper) {
    ADAPTER_BENCH computer(K30xAdapterLine("0:3:0.0", VEK_DEVICE_K305_T1));
    TULM_ADAPTER_LIST* list = nullptr;
    // An assertion, because the lines below dereference the list.
    ASSERT_EQ(TulmGenerateAdapterList(TULM_FILTER_SUPPORTED_DEVICES, false, &list), VEK_SUCCESS);
    // Initialized for the shadow RAM alone. The transceiver slot then holds the PHY loopback, and
    // the slot for cable quality stays empty.
    EXPECT_EQ(TulmInitializeAdapter(VEK_INIT_SHADOW_RAM, &list->Adapter), VEK_SUCCESS);
    const TULM_DIAGNOSTICS_FUNCTION_TABLE& table = list->Adapter.Functions;
    EXPECT_EQ(table.TestTransceiverLoopback, table.TestPhyLoopback);
    EXPECT_EQ(table.GetCableQuality, nullptr);
    TulmFreeAdapterList(&list);
}

TEST(K30xDiagnostics, TheCountsAreThoseOfTheHardware) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K366_T1);
    // Six different values, so that two swapped counters would show: 0x4074 holds 1 and must come
    // out as GoodPacketsReceived, 0x40D4 holds 4 and must come out as PacketsSent.
    for (const auto& [offset, value] :
         {std::pair{0x4074, 1}, {0x4000, 2}, {0x4010, 3}, {0x40D4, 4}, {0x40C8, 5}, {0x40C0, 6}}) {
        ModelSetRegister(bench.Device, offset, value);
    }
    // The output may be null; the count is then looked up in the adapter's Statistics.
    EXPECT_EQ(bench.Adapter->Functions.GetHardwareTransmitCount(bench.Adapter, nullptr),
              VEK_SUCCESS);
    TULM_IEEE_STATISTICS counts{};
    uint64_t sent = 0, received = 0;
    EXPECT_EQ(TulmGetIeeeStatistics(bench.Adapter, &counts), VEK_SUCCESS);
    EXPECT_EQ(TulmGetTransmittedByteCount(bench.Adapter, &sent), VEK_SUCCESS);
    EXPECT_EQ(TulmGetReceivedByteCount(bench.Adapter, &received), VEK_SUCCESS);
    EXPECT_EQ(
        (std::vector<uint64_t>{counts.GoodPacketsReceived, counts.CrcErrors, counts.MissedPackets,
                               bench.Adapter->Statistics.PacketsSent, sent, received}),
        (std::vector<uint64_t>{1, 2, 3, 4, 5, 6}));
}

// The fixed runs of 50000 packets end after a few hundred.
template <auto SLOT>
void Shorten(TULM_ADAPTER_NODE* adapter) {
    // A lambda without captures is needed to fit a plain function pointer, so the original
    // function is kept in a static, one for each SLOT.
    static auto whole = adapter->Functions.*SLOT;
    // The initializer above runs only on the first call. This assignment picks up the function of
    // the present adapter, which may differ from that of an earlier one.
    whole = adapter->Functions.*SLOT;
    adapter->Functions.*
        SLOT = [](TULM_ADAPTER_NODE* node, TULM_TXRX_PARAMETERS* parameters, auto... rest) {
        if (parameters->PacketsToSend > 200) parameters->PacketsToSend = 200;
        return whole(node, parameters, rest...);
    };
}

struct LISTED {
    VEK_MAC_TYPE Index;
    const char* Settings = "";
    uint16_t Device = 0;  // 0: the usual one
};

struct K30xTestList : testing::TestWithParam<LISTED> {};

TEST_P(K30xTestList, PassesOnHealthyHardware) {
    const LISTED& listed = GetParam();
    K30X_DIAGNOSTICS_BENCH bench(listed.Device != 0 ? listed.Device : K30xDeviceOf(listed.Index),
                                 listed.Settings);
    // Possible only once the bench is open, since the slots are read from its adapter. Runs of 200
    // packets or fewer keep their length.
    Shorten<&TULM_DIAGNOSTICS_FUNCTION_TABLE::TestLoopback>(bench.Adapter);
    Shorten<&TULM_DIAGNOSTICS_FUNCTION_TABLE::TestMacLoopback>(bench.Adapter);
    Shorten<&TULM_DIAGNOSTICS_FUNCTION_TABLE::TestPhyLoopback>(bench.Adapter);
    EXPECT_EQ(bench.RunWholeList(), "");
}

INSTANTIATE_TEST_SUITE_P(Controllers, K30xTestList,
                         testing::Values(LISTED{8}, LISTED{30}, LISTED{31}, LISTED{31, "nvm=flash"},
                                         LISTED{50}, LISTED{52, "", VEK_DEVICE_QXV10_T2},
                                         LISTED{54}, LISTED{60}, LISTED{62}, LISTED{64}, LISTED{65},
                                         LISTED{67}, LISTED{68}, LISTED{69}));

}  // namespace
