#include "module5/firmware/brenq_firmware.h"

#include <gtest/gtest.h>

#include <numeric>

#include "module5/brenq_fixture.h"
#include "vek/operations.h"

namespace {

TEST(BrenqFirmwareVersion, ShowsDirectAccessAndIsEmptyWithoutAnAnswer) {
    struct {
        const char* settings;
        uint16_t answer;
        const char* text;
    } const cases[] = {
        {"", 0, "FW:5.2 API:1.5 "},
        {"direct=1", 0, "FW:5.2 API:1.5 DBG"},
        {"", 0x41, ""},
    };
    for (const auto& c : cases) {
        BRENQ_OPEN_BENCH bench(c.settings);
        if (c.answer != 0) BrenqModelAnswer(bench.Device, 0x0001, c.answer);
        char text[64] = "old";
        EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, text),
                  c.answer == 0 ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED);
        EXPECT_STREQ(text, c.text);
    }
}

TEST(BrenqTunnels, ComeAndGoOnTheToolsQueue) {
    BRENQ_OPEN_BENCH bench;
    const auto& tunnels = BrenqModelSwitch(bench.Device).Tunnels;
    uint8_t index = 0xEE;
    ASSERT_EQ(VekAddUdpTunnel(bench.Handle, 4789, 1, &index), VEK_SUCCESS);
    ASSERT_EQ(tunnels.size(), 1u);
    EXPECT_EQ(tunnels[0].Port, 4789);
    EXPECT_EQ(tunnels[0].Type, 1);
    EXPECT_EQ(VekDelUdpTunnel(bench.Handle, index), VEK_SUCCESS);
    EXPECT_EQ(VekDelUdpTunnel(bench.Handle, index), VEK_CONFIGURATION_FAILED);
}

TEST(BrenqTunnels, ThoseOfAHandleEndWithIt) {
    BRENQ_OPEN_BENCH bench;
    auto& tunnels = BrenqModelSwitch(bench.Device).Tunnels;
    tunnels.push_back({1, 6081, 0});  // another program's
    uint8_t index = 0;
    for (const uint16_t port : {4789, 4790, 4791}) {
        ASSERT_EQ(VekAddUdpTunnel(bench.Handle, port, 0, &index), VEK_SUCCESS);
    }
    ASSERT_EQ(VekDelUdpTunnel(bench.Handle, index), VEK_SUCCESS);
    tunnels.push_back({index, 6082, 0});
    bench.Close();
    ASSERT_EQ(tunnels.size(), 2u);
    EXPECT_EQ(tunnels[0].Port, 6081);
    EXPECT_EQ(tunnels[1].Port, 6082);
}

TEST(BrenqAltRam, MovesUpToABufferOfTheQueue) {
    BRENQ_OPEN_BENCH bench;
    std::vector<uint32_t> dwords(1025);
    std::iota(dwords.begin(), dwords.end(), 100);
    ASSERT_EQ(VekWriteAltRam(bench.Handle, 1000, 1024, dwords.data()), VEK_SUCCESS);
    ASSERT_EQ(VekWriteAltRam32(bench.Handle, 1001, 7), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelAlternateRam(bench.Device)[2023], 1123u);
    uint32_t read[2] = {};
    EXPECT_EQ(VekReadAltRam(bench.Handle, 1000, 2, read), VEK_SUCCESS);
    EXPECT_EQ(read[1], 7u);
    EXPECT_EQ(VekReadAltRam32(bench.Handle, 1002, read), VEK_SUCCESS);
    EXPECT_EQ(read[0], 102u);

    EXPECT_EQ(VekWriteAltRam(bench.Handle, 0, 1025, dwords.data()), VEK_ALT_RAM_WRITE_FAILED);
    EXPECT_EQ(_VekBrenqReadAltRam(bench.Handle, 0, 16384 + 1, read), VEK_ALT_RAM_READ_FAILED);
    EXPECT_EQ(_VekBrenqReadAltRam(bench.Handle, 0, 1, nullptr), VEK_ALT_RAM_READ_FAILED);
}

}  // namespace
