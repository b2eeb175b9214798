#include "module5/flash/brenq_image_update.h"

#include <map>
#include <random>

#include "module5/flash/brenq_flash_image_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kResetControl = 0xB8180;
constexpr uint32_t kFillingWord = 0x7000;
constexpr uint32_t kAddressWord = 0x283;     // of function 0
constexpr uint32_t kAllocationWord = 0x221;  // of function 0
constexpr uint32_t kLinkModeWord = 0x504;

using MODULE_SIZES = std::map<uint32_t, uint32_t>;  // by pointer word
const MODULE_SIZES kDiscreteModules = {
    {0x03, 0x2000}, {0x04, 0x2000},    {0x09, 0x2000},    {0x0E, 0x2000},   {0x0F, 0x2000},
    {0x3D, 0x2000}, {0x05, 0x12'2000}, {0x0B, 0x12'2000}, {0x4D, 0x2'0000},
};
const MODULE_SIZES kIntegratedModules = {
    {0x09, 0x2000},    {0x0E, 0x2000},    {0x0F, 0x2000},    {0x53, 0x2000},   {0x3D, 0x2000},
    {0x05, 0x13'8000}, {0x0C, 0x13'8000}, {0x0B, 0x13'8000}, {0x4D, 0x2'0000},
};
const MODULE_SIZES kFlatModules = {{0x44, 0xA'F000}, {0x42, 0x20'0000}};

// Its image is a later release, from another adapter.
struct UPDATE_BENCH : BRENQ_IMAGE_BENCH {
    explicit UPDATE_BENCH(const std::string& settings = "nvm=far-metadata",
                          const MODULE_SIZES& modules = kDiscreteModules)
        : BRENQ_IMAGE_BENCH(settings), Modules(modules) {
        for (const auto& [pointer, size] : Modules) {
            for (const uint32_t offset : {0x1000u, size - 0x400}) {
                Image[StartOf(Image, pointer) + offset] ^= pointer;
            }
        }
        for (const uint32_t word : {kFillingWord, kAddressWord, kAllocationWord, kLinkModeWord}) {
            SetWordOf(Image, word, WordOf(Image, word) ^ 0x100);
        }
    }

    VEK_STATUS Write(uint32_t options = 0) {
        return VekWriteSharedFlashImageEx(Handle, Image.data(), Length(), options, RecordProgress);
    }

    bool Holds(const FLASH_BYTES& image, uint32_t pointer) const {
        const uint32_t size = Modules.at(pointer);
        return std::memcmp(&Flash[StartOf(Flash, pointer)], &image[StartOf(image, pointer)],
                           size) == 0;
    }
    bool TookWord(uint32_t word) const { return WordOf(Flash, word) == WordOf(Image, word); }

    const MODULE_SIZES& Modules;
    const FLASH_BYTES Old{Flash.begin(), Flash.end()};
};

TEST(BrenqImageUpdate, WritesEveryModuleAndKeepsWhatIsTheAdaptersOwn) {
    for (const bool integrated : {false, true}) {
        SCOPED_TRACE(integrated);
        UPDATE_BENCH bench(std::string(integrated ? kIntegrated : "") + " nvm=far-metadata",
                           integrated ? kIntegratedModules : kDiscreteModules);
        MoveToSecondBank(bench.Image);
        uint32_t reset_control = 0;
        bench.Switches.Intercept = [&](BRENQ_MODEL_COMMAND& command) {
            if (command.Request.Opcode() == 0x0702) {
                reset_control = ModelRegister(bench.Device, kResetControl);
            }
            return false;
        };
        ASSERT_EQ(bench.Write(), VEK_SUCCESS);

        for (const auto& [pointer, size] : bench.Modules) {
            EXPECT_TRUE(bench.Holds(bench.Image, pointer)) << pointer;
        }
        EXPECT_TRUE(bench.TookWord(kFillingWord));
        for (const uint32_t word : {kAddressWord, kAllocationWord, kLinkModeWord}) {
            EXPECT_EQ(WordOf(bench.Flash, word), WordOf(bench.Old, word)) << word;
        }
        EXPECT_EQ(WordOf(bench.Flash, 0x3F), BrenqModelChecksum(bench.Device));
        EXPECT_EQ(bench.Commands(0x0720).size(), integrated ? 0u : 1u);
        EXPECT_EQ(reset_control, 0x1Fu);
        EXPECT_EQ(ModelRegister(bench.Device, kResetControl), 3u);
        EXPECT_EQ(RecordedProgress(),
                  (std::vector<uint64_t>{5, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 100}));
        bench.ExpectAllGivenBack();
    }
}

TEST(BrenqImageUpdate, EachOptionGivesUpOneThing) {
    for (const uint32_t option : {0x2u, 0x4u, 0x8u, 0x8000'0000u}) {
        SCOPED_TRACE(option);
        UPDATE_BENCH bench;
        ASSERT_EQ(bench.Write(option), VEK_SUCCESS);
        EXPECT_EQ(bench.TookWord(kAddressWord), option == 0x2);
        EXPECT_EQ(bench.Holds(bench.Old, 0x05), option == 0x4);
        EXPECT_EQ(bench.TookWord(kLinkModeWord), option == 0x8);
        EXPECT_EQ(bench.TookWord(kAllocationWord), option == 0x8000'0000);
    }
}

TEST(BrenqImageUpdate, WritesNothingFromAnImageThatItCannotFinish) {
    struct {
        const char* what;
        uint32_t word;
        uint16_t value;
        uint32_t options;
        VEK_STATUS status;
    } const cases[] = {
        {"flat", 0x2B, 0x4000, 0, VEK_INVALID_PARAMETER},
        {"fails the validation", 0x47, 3, 0, VEK_FLASH_IMAGE_BAD},
        {"an unsigned module is missing", 0x3D, 0xFFFF, 0, VEK_FLASH_INDEX_BAD},
        {"an unsigned module is cut off", 0x3D, 0x83FF, 0, VEK_INVALID_PARAMETER},
        {"the metadata are cut off", 0x4D, 0x83FF, 0, VEK_INVALID_PARAMETER},
        {"the last module is cut off", 0x0B, 0x83FF, 0x20, VEK_INVALID_PARAMETER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        UPDATE_BENCH bench;
        SetWordOf(bench.Image, c.word, c.value);
        EXPECT_EQ(bench.Write(c.options), c.status);
        EXPECT_TRUE(bench.Commands(0x0702).empty() && bench.Commands(0x0703).empty());
        EXPECT_TRUE(bench.FlashEquals(bench.Old));
        bench.ExpectAllGivenBack();
    }
}

// From the shadow RAM on, the update goes by the image's map.
TEST(BrenqImageUpdate, AnImageWithAnotherMapIsCheckedUnderThatOneToo) {
    struct {
        const char* what;
        uint16_t device_map, image_map, word_53;
        VEK_STATUS status;
    } const cases[] = {
        {"module 10 moves", 0x1024, 0x1025, 0, VEK_SUCCESS},
        {"and is missing there", 0x1024, 0x1025, 0xFFFF, VEK_FLASH_INDEX_BAD},
        {"and is cut off there", 0x1024, 0x1025, 0x87FF, VEK_INVALID_PARAMETER},
        {"module 11 goes", 0x1025, 0x1024, 0, VEK_INVALID_PARAMETER},
        {"the image names no map", 0x1025, 0xFFFF, 0, VEK_FLASH_INDEX_BAD},
        {"both maps are old", 0x1023, 0x1024, 0xFFFF, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        UPDATE_BENCH bench(std::string(kIntegrated) + " nvm=far-metadata", kIntegratedModules);
        BrenqModelSetWord(bench.Device, 0x29, c.device_map);
        SetWordOf(bench.Image, 0x29, c.image_map);
        if (c.word_53 != 0) SetWordOf(bench.Image, 0x53, c.word_53);
        EXPECT_EQ(bench.Write(), c.status);
        EXPECT_EQ(bench.Commands(0x0703).empty(), c.status != VEK_SUCCESS);
        if (c.status != VEK_SUCCESS) continue;
        EXPECT_TRUE(bench.Holds(bench.Image, c.image_map == 0x1025 ? 0x53 : 0x3D));
    }
}

TEST(BrenqImageUpdate, TakesAnImageWithoutMetadataOrFeaturesAndOneThatIsNotToBeValidated) {
    UPDATE_BENCH bench;
    SetWordOf(bench.Image, 0x4D, 0x7FFF);
    SetWordOf(bench.Image, 0x49, 0x7FFF);
    bench.Image[StartOf(bench.Image, 0x0B) + 0x80] ^= 1;
    ASSERT_EQ(bench.Write(BRENQ_FLASH_SKIP_VALIDATION), VEK_SUCCESS);
    EXPECT_TRUE(bench.Holds(bench.Old, 0x4D));
    EXPECT_TRUE(bench.Holds(bench.Image, 0x0B));
}

TEST(BrenqImageUpdate, RestoresTheResetControlWhenTheQueueIsTakenOrTheLastCommandFails) {
    UPDATE_BENCH bench("");
    BrenqModelOtherAgentHoldsToolsQueue(bench.Device, true);
    EXPECT_EQ(bench.Write(), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(ModelRegister(bench.Device, kResetControl), 3u);

    BrenqModelOtherAgentHoldsToolsQueue(bench.Device, false);
    BrenqModelAnswer(bench.Device, 0x0720, BRENQ_MODEL_BROKEN);
    EXPECT_EQ(bench.Write(), VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_EQ(ModelRegister(bench.Device, kResetControl), 3u);
    bench.ExpectAllGivenBack();
}

TEST(BrenqImageUpdate, AFlatImageIsTwoModulesAndBothMustBeThere) {
    UPDATE_BENCH bench("nvm=flat", kFlatModules);
    const uint32_t end = StartOf(bench.Image, 0x42) + 0x20'0000;
    EXPECT_EQ(VekWriteSharedFlashImageEx(bench.Handle, bench.Image.data(), end - 1, 0, nullptr),
              VEK_INVALID_PARAMETER);
    for (const uint32_t word : {0x44, 0x42}) {
        const uint16_t pointer = WordOf(bench.Image, word);
        const auto last_page = static_cast<uint16_t>(0x8000 | (bench.Length() / 4096 - 1));
        for (const uint16_t beyond : {last_page, uint16_t{0xFFFE}}) {
            SetWordOf(bench.Image, word, beyond);
            EXPECT_EQ(bench.Write(), VEK_INVALID_PARAMETER) << word << " " << beyond;
        }
        SetWordOf(bench.Image, word, pointer);
    }
    EXPECT_TRUE(bench.FlashEquals(bench.Old));

    RecordedProgress().clear();
    ASSERT_EQ(bench.Write(), VEK_SUCCESS);
    EXPECT_TRUE(bench.Holds(bench.Image, 0x44) && bench.Holds(bench.Image, 0x42));
    EXPECT_FALSE(bench.TookWord(kFillingWord));
    EXPECT_EQ(RecordedProgress(), (std::vector<uint64_t>{50, 100, 100}));
    bench.ExpectAllGivenBack();
}

// The sanitizer watches the end of each image.
TEST(BrenqImageUpdate, NeverReadsBeyondAShortOrRandomImage) {
    UPDATE_BENCH bench;
    std::mt19937 random(1);
    const uint32_t lengths[] = {1, 0x1'0001, 0x1'0002, 0x1'0080, 0x2'0000, 0x4'1FFF, 0x1B'1FFF};
    for (uint32_t round = 0; round < 70; ++round) {
        const uint32_t length = lengths[round % std::size(lengths)];
        FLASH_BYTES image(bench.Old.begin(), bench.Old.begin() + length);
        for (uint32_t bank = 0; round >= 7 && bank + 0x100 <= std::min(length, 0x2'0000u);
             bank += 0x1'0000) {
            for (uint32_t i = 0; i < 0x100; ++i) {
                if (random() % 4 == 0) image[bank + i] = random() & (i % 2 ? 0x81 : 0xFF);
            }
        }
        uint32_t module = 0;
        uint32_t mismatch = 0;
        EXPECT_NE(VekWriteSharedFlashImageEx(bench.Handle, image.data(), length,
                                             round % 2 * BRENQ_FLASH_SKIP_VALIDATION, nullptr),
                  VEK_SUCCESS);
        EXPECT_NE(VekVerifyNvm(bench.Handle, image.data(), length, &module, &mismatch, nullptr),
                  VEK_SUCCESS);
    }
    EXPECT_TRUE(bench.FlashEquals(bench.Old));
}

// An update takes thousands of commands, so a sample of them fails, each in a run of its own.
TEST(BrenqImageUpdate, AFailedStepLeavesEveryModuleWholeAndIsNeverASuccess) {
    for (const MACHINE_EVENT event : {MACHINE_COMMAND, MACHINE_ALLOCATION}) {
        const uint32_t stride = event == MACHINE_COMMAND ? 37 : 1;
        FailEachStep({.Event = event, .Stride = stride}, [&](FAILING_STEP& step) {
            UPDATE_BENCH bench;
            step.Arm();
            const VEK_STATUS status = bench.Write(VEK_FLASH_SKIP_OPTION_ROM);
            const bool failed = step.Disarm();

            EXPECT_TRUE(failed || status == VEK_SUCCESS);
            for (const auto& [pointer, size] : bench.Modules) {
                const bool may_be_old = status != VEK_SUCCESS || pointer == 0x05;
                EXPECT_TRUE(bench.Holds(bench.Image, pointer) ||
                            (may_be_old && bench.Holds(bench.Old, pointer)))
                    << pointer;
            }
            EXPECT_TRUE(status != VEK_SUCCESS || bench.TookWord(kFillingWord));
            for (const uint32_t word : {kAddressWord, kAllocationWord, kLinkModeWord}) {
                EXPECT_EQ(WordOf(bench.Flash, word), WordOf(bench.Old, word)) << word;
            }
            EXPECT_EQ(ModelRegister(bench.Device, kResetControl), 3u);
            bench.ExpectAllGivenBack(false);
        });
    }
}

}  // namespace
