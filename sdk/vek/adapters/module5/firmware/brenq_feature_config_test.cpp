#include "module5/firmware/brenq_feature_config.h"

#include <gtest/gtest.h>

#include <cstring>

#include "module5/brenq_fixture.h"
#include "testing/log_fixture.h"
#include "vek/operations.h"

namespace {

TEST(BrenqFeatureConfig, AChangeIsOneLockOneRecordAndOneChecksum) {
    BRENQ_OPEN_BENCH bench;
    BrenqModelForgetCommands(bench.Device);
    MachineClearLog();
    uint16_t record[3] = {0xFFF1, 0, 0x0103};
    ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, 1), VEK_SUCCESS);
    ASSERT_EQ(VekWriteNvmFeatureConfig(bench.Handle, record, 6, 1), VEK_SUCCESS);
    ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedOrder({0x802C0}), "w802C0 cmd4 cmd8 cmd705 cmd703 event703 cmd9 w802C0");

    const auto commands = BrenqModelCommands(bench.Device);
    EXPECT_EQ(commands[1].Request.Get(18, 2), 2u);
    EXPECT_EQ(commands[2].Request.Flags(), 0x3400);
    EXPECT_EQ(commands[2].Request.Get(16, 4), 0x0001'0000u);
    EXPECT_EQ(commands[2].Data, (std::vector<uint8_t>{0xF1, 0xFF, 0, 0, 3, 1}));
    EXPECT_EQ(BrenqModelWord(bench.Device, 0x3F), BrenqModelChecksum(bench.Device));
}

TEST(BrenqFeatureConfig, CommandFlagsFollowElementAndVariant) {
    BRENQ_OPEN_BENCH bench;
    BrenqModelSwitches(bench.Device).Intercept = [](BRENQ_MODEL_COMMAND& command) {
        command.Answer.Put(18, 2, 5);
        return command.Request.Opcode() >= 0x0704;
    };
    const auto parameters = [&] {
        return BrenqModelCommands(bench.Device).back().Request.Get(16, 8);
    };
    struct {
        uint32_t element;
        bool direct;
        uint64_t parameters;
    } const cases[] = {
        {0, false, 1},
        {0, true, 3},
        {0x1234'FFF1, false, 0x0000'FFF1'0000'0000},
        {0x1234'FFF1, true, 0x1234'FFF1'0000'0002},
    };
    uint8_t buffer[64] = {};
    for (const auto& c : cases) {
        uint16_t count = 0;
        const auto read = c.direct ? VekReadNvmFeatureConfigDirect : VekReadNvmFeatureConfig;
        EXPECT_EQ(read(bench.Handle, c.element, buffer, sizeof buffer, &count), VEK_SUCCESS);
        EXPECT_EQ(parameters(), c.parameters);
        EXPECT_EQ(count, 5);
    }
    EXPECT_EQ(VekWriteNvmFeatureConfigDirect(bench.Handle, buffer, 12, 2), VEK_SUCCESS);
    EXPECT_EQ(parameters(), 0x0002'0001u);
}

TEST(BrenqFeatureConfig, IsSupportedByQsfpAdaptersWithAllThreeBlocks) {
    struct {
        const char* settings;
        uint32_t word;
        uint16_t value;
        uint8_t supported;
    } const cases[] = {
        {"device=0x1582", 0x4D, 0x8002, 1},
        {"device=0x1583", 0x4D, 0x8002, 0},
        {"", 0x49, 0x7FFF, 0},
        {"", 0x49, 0, 0},
        {"", 0x4D, 0xFFFF, 0},
        {"", 0x4E, 0xFFFF, 0},
        {"device=0x37CC", 0x4D, 0xFFFF, 1},
    };
    for (const auto& c : cases) {
        BRENQ_OPEN_BENCH bench(c.settings);
        BrenqModelSetWord(bench.Device, c.word, c.value);
        EXPECT_EQ(VekIsNvmFeatureConfigSupported(bench.Handle), c.supported)
            << c.settings << c.word;
    }
}

TEST(BrenqFeatureBlock, IsReadAlikeFromDeviceAndImage) {
    struct {
        const char* what;
        uint16_t pointer;
        uint16_t length;
        uint32_t room;
        VEK_STATUS status;
        uint32_t count;
        uint16_t map_version = 0x2024;
    } const cases[] = {
        {"by words, with an odd length", 0x7000, 7, 3, VEK_SUCCESS, 3},
        {"by sectors", 0x800E, 4, 3, VEK_SUCCESS, 2},
        {"empty", 0x7000, 0, 3, VEK_SUCCESS, 0},
        {"erased", 0x7000, 0xFFFF, 3, VEK_NOT_ENABLED, 0},
        {"too little room", 0x7000, 6, 2, VEK_NOT_ENOUGH_SPACE, 3},
        {"absent", 0x7FFF, 6, 3, VEK_NOT_ENABLED, 0},
        {"unset", 0, 6, 3, VEK_NOT_ENABLED, 0},
        {"an old map, where the word is no pointer", 0x7000, 6, 3, VEK_NOT_ENABLED, 0, 0x2023},
        {"no map", 0x7000, 6, 3, VEK_NOT_ENABLED, 0, 0xFFFF},
    };
    BRENQ_OPEN_BENCH bench;
    BrenqModelSetWord(bench.Device, 0x7003, 0x1122);
    BrenqModelSetWord(bench.Device, 0x7004, 0x3344);
    for (const auto& c : cases) {
        BrenqModelSetWord(bench.Device, 0x29, c.map_version);
        BrenqModelSetWord(bench.Device, 0x49, c.pointer);
        BrenqModelSetWord(bench.Device, 0x7000, c.length);
        const std::vector<uint16_t> image = BrenqModelShadowRam(bench.Device);
        const auto read = [&](bool device, BRENQ_FEATURE_ITEM* items, uint32_t* count) {
            return device ? _VekBrenqReadDeviceFeatureConfiguration(bench.Handle, items, count)
                          : _VekBrenqReadImageFeatureConfiguration(bench.Handle, image.data(),
                                                                   0x8000, items, count);
        };
        for (const bool device : {true, false}) {
            SCOPED_TRACE(testing::Message() << c.what << ", device: " << device);
            std::vector<BRENQ_FEATURE_ITEM> items(c.room);
            uint32_t count = c.room;
            EXPECT_EQ(read(device, items.data(), &count), c.status);
            EXPECT_EQ(count, c.count);
            const bool has_second = c.status == VEK_SUCCESS && c.count > 1;
            EXPECT_EQ(std::memcmp(&items[1], "\x11\x22\x33\x44", 4) == 0, has_second);
            count = 0;
            (void)read(device, nullptr, &count);
            EXPECT_EQ(count, c.count);
        }
    }
}

TEST(BrenqFeatureBlock, AFailedPointerReadIsNotTakenForWord0) {
    BRENQ_OPEN_BENCH bench;
    BrenqModelAnswer(bench.Device, 0x0008, 0x41, 1);
    uint32_t count = 0;
    EXPECT_EQ(_VekBrenqReadDeviceFeatureConfiguration(bench.Handle, nullptr, &count),
              VEK_ADMINQ_COMMAND_FAILED);
}

TEST(BrenqFeatureBlock, StaysInsideTheImage) {
    struct {
        const char* what;
        uint32_t word_count;
        VEK_STATUS status;
        uint32_t read;
    } const cases[] = {
        {"ends with the block", 0x55, VEK_SUCCESS, 2},
        {"ends in the second record", 0x54, VEK_FLASH_IMAGE_BAD, 1},
        {"ends before the block", 0x50, VEK_FLASH_IMAGE_BAD, 0},
        {"ends before the pointer", 0x49, VEK_FLASH_IMAGE_BAD, 0},
    };
    std::vector<uint16_t> whole(0x55);
    whole[0x29] = 0x2050;
    whole[0x49] = 0x50;
    whole[0x50] = 4;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::vector<uint16_t> image(whole.begin(), whole.begin() + c.word_count);
        BRENQ_FEATURE_ITEM items[2] = {};
        uint32_t count = 2;
        EXPECT_EQ(_VekBrenqReadImageFeatureConfiguration(nullptr, image.data(), c.word_count, items,
                                                         &count),
                  c.status);
        EXPECT_EQ(count, c.read);
        EXPECT_EQ(
            _VekBrenqWriteImageFeatureConfiguration(nullptr, image.data(), c.word_count, items, 2),
            c.status);
    }
}

TEST(BrenqFeatureBlock, OfAnImageShrinksButDoesNotGrow) {
    std::vector<uint16_t> image(0x60);
    image[0x29] = 0x2050;
    image[0x49] = 0x50;
    image[0x50] = 4;
    const BRENQ_FEATURE_ITEM items[2] = {{{0xFF, 0xF1}, {0x01, 0x03}}, {{9, 9}, {9, 9}}};
    std::vector<uint16_t> expected = image;
    expected[0x50] = 2;
    expected[0x51] = 0xFFF1;
    expected[0x52] = 0x0103;
    EXPECT_EQ(_VekBrenqWriteImageFeatureConfiguration(nullptr, image.data(), 0x60, items, 1),
              VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqWriteImageFeatureConfiguration(nullptr, image.data(), 0x60, items, 2),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(image, expected);
}

TEST(BrenqFeatureConfig, TheBaseDriverVariantTakesTheLockItself) {
    BRENQ_OPEN_BENCH bench;
    MachineClearLog();
    uint16_t record[3] = {0xFFF1, 0, 0x0103};
    EXPECT_EQ(_VekBrenqBaseDriverWriteNvmFeatureConfig(bench.Handle, record, 6, 1), VEK_SUCCESS);
    BrenqModelAnswer(bench.Device, 0x0704, 0x41);
    uint16_t count = 0;
    EXPECT_EQ(_VekBrenqBaseDriverReadNvmFeatureConfig(bench.Handle, 0, record, 6, &count),
              VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_EQ(LoggedOrder(), "cmd4 cmd8 cmd705 cmd9 cmd4 cmd8 cmd704 cmd9");
}

}  // namespace
