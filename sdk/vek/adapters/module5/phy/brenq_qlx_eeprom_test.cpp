#include "module5/phy/brenq_qlx_eeprom.h"

#include <cstring>
#include <numeric>

#include "module5/phy/brenq_phy_fixture.h"
#include "testing/progress_fixture.h"

namespace {

TEST(QlxEeprom, AByteAccessLeavesTheProcessorAsItWas) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    bench.Phy(31, 0xF404) = 0x0040;
    bench.Phy(31, 0xF856) = 0x00F2;
    EXPECT_EQ(VekWritePhyEeprom8(bench.Handle, 0xFFFF, 0x5A), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device), (PHY_WRITES{{31, 0xF418, 0},
                                                                 {31, 0xF404, 0x3000},
                                                                 {31, 0xF404, 0x2000},
                                                                 {31, 0xF856, 0x00F1},
                                                                 {31, 0xF84B, 0x5A},
                                                                 {31, 0xF849, 0xFFFF},
                                                                 {31, 0xF848, 0xA800},
                                                                 {31, 0xF404, 0x0040}}));
    bench.Qlx().EepromProtected = true;  // only the trace tells
    EXPECT_EQ(VekWritePhyEeprom8(bench.Handle, 0xFFFF, 0x11), VEK_SUCCESS);
    uint8_t value = 0;
    EXPECT_EQ(VekReadPhyEeprom8(bench.Handle, 0xFFFF, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x5A);
    EXPECT_EQ(_VekBrenqQlxWritePhyEeprom8(bench.Handle, 0x10000, 0), VEK_INVALID_PARAMETER);
    EXPECT_TRUE(bench.FirmwareIsInCharge());
}

TEST(QlxEeprom, LeavesAnOwnershipThatTheCallerHolds) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    ASSERT_EQ(VekAcquirePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
    for (const VEK_STATUS status : {VEK_SUCCESS, VEK_ADMINQ_COMMAND_FAILED}) {
        if (status != VEK_SUCCESS) BrenqModelAnswer(bench.Device, 0x0622, BRENQ_MODEL_BROKEN, 1);
        EXPECT_EQ(VekWritePhyEeprom8(bench.Handle, 0, 0x5A), status);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 2u);
        EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, 0x30);
    }
    EXPECT_EQ(VekReleasePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
}

TEST(QlxEeprom, OneThatIsMissingOrBusyIsReported) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    uint32_t size = 1;
    uint8_t value = 0;
    bench.Phy(31, 0xF428) = 0;
    EXPECT_EQ(VekGetPhyEepromSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0u);
    EXPECT_EQ(_VekBrenqQlxReadPhyEeprom8(bench.Handle, 0, &value), VEK_TIMEOUT);
    bench.Phy(31, 0xF428) = 2;
    BrenqModelForcePhyBits(bench.Device, 31, 0xF84A, 0x700, 0x200);
    EXPECT_EQ(VekReadPhyEeprom8(bench.Handle, 0, &value), VEK_TIMEOUT);
    EXPECT_TRUE(bench.FirmwareIsInCharge());
}

TEST(QlxEeprom, EveryFailureIsReportedAndGivesThePhyBack) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    const uint8_t image[] = {1, 2};
    const auto write = [&] { return VekWritePhyEepromImage(bench.Handle, image, 2, 0, nullptr); };
    const auto stall = [&](uint32_t n) { return BrenqModelStallMdioFrame(bench.Device, n); };
    uint32_t made_up_for = 0;
    FailEachStep({.Switch = stall}, [&](FAILING_STEP& step) {
        step.Arm();
        const bool written = write() == VEK_SUCCESS;
        made_up_for += step.Disarm() && written;
        EXPECT_TRUE(bench.FirmwareIsInCharge());
        EXPECT_EQ(bench.Phy(31, 0xF404), 0);
    });
    EXPECT_EQ(made_up_for, 2u);  // the frames of the write that lets the processor go

    BrenqModelTakePhyWrites(bench.Device);
    BrenqModelAnswer(bench.Device, 0x0622, BRENQ_MODEL_BROKEN, 1);
    EXPECT_EQ(write(), VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_TRUE(bench.FirmwareIsInCharge());
    BrenqModelOtherAgentHoldsNvm(bench.Device, UINT32_MAX);
    EXPECT_EQ(write(), VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device), PHY_WRITES{});
}

TEST(QlxEeprom, MovesAWholeImageByteByByte) {
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    std::vector<uint8_t> image(65537);
    for (size_t i = 0; i < image.size(); i++) image[i] = i % 251;
    EXPECT_EQ(_VekBrenqQlxWritePhyEepromImage(bench.Handle, image.data(), 65537, 0, nullptr),
              VEK_INVALID_PARAMETER);
    image.pop_back();
    ASSERT_EQ(VekWritePhyEepromImage(bench.Handle, image.data(), 65536, 0, RecordProgress),
              VEK_SUCCESS);
    EXPECT_TRUE(bench.Qlx().Eeprom == image);
    EXPECT_EQ(RecordedProgress().size(), 329u);
    EXPECT_EQ(RecordedProgress().back(), 100u);

    std::vector<uint8_t> read(65536);
    EXPECT_EQ(VekReadPhyEepromImage(bench.Handle, read.data(), 65536, nullptr), VEK_SUCCESS);
    EXPECT_TRUE(read == image);
    EXPECT_EQ(bench.Phy(31, 0xF404), 0);
}

TEST(QlxEeprom, MovesAnImageInChunksThroughAProgram) {
    constexpr uint32_t kContent = 4096 + 3;
    BRENQ_PHY_BENCH bench(kQlxAdapter);
    std::vector<uint16_t> words(4096 + kContent);
    std::iota(words.begin(), words.end(), 0);
    const auto write = [&] {
        return _VekBrenqQlxWriteEepromImageByProgram(bench.Handle, words.data(), words.size());
    };
    EXPECT_EQ(write(), VEK_TIMEOUT);  // that is no such program
    words[0] = BRENQ_MODEL_EEPROM_WRITER;
    ASSERT_EQ(write(), VEK_SUCCESS);
    std::vector<uint8_t> expected(65536, 0xFF);
    std::memcpy(expected.data(), &words[4096], 2 * kContent);
    EXPECT_TRUE(bench.Qlx().Eeprom == expected);

    // The program runs once more when the processor is let go, and must find nothing to do.
    bench.Qlx().Ram[4096] = 0;
    VekDelayMilliseconds(1000);
    EXPECT_TRUE(bench.Qlx().Eeprom == expected);

    std::vector<uint16_t> read(words.size());
    read[0] = BRENQ_MODEL_EEPROM_READER;
    ASSERT_EQ(_VekBrenqQlxReadEepromImageByProgram(bench.Handle, read.data(), read.size()),
              VEK_SUCCESS);
    EXPECT_TRUE(std::equal(read.begin() + 4096, read.end(), words.begin() + 4096));
    EXPECT_TRUE(bench.FirmwareIsInCharge());
}

}  // namespace
