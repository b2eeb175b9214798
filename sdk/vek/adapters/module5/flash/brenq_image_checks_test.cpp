#include "module5/flash/brenq_image_checks.h"

#include "module5/flash/brenq_flash_image_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kLarge = 0x12'2000;
constexpr uint32_t kSignature = 0x294;

VEK_STATUS Validate(BRENQ_IMAGE_BENCH& bench, uint32_t checks = BRENQ_CHECK_ALL) {
    return VekValidateImageForUpdate(bench.Handle, checks, bench.Image.data(), bench.Length());
}

TEST(BrenqImageValidation, EachCheckSeesItsOwnFieldInEverySignedModule) {
    const std::pair<uint32_t, uint32_t> fields[] = {
        {0x3F, 0x4}, {0x18, 0x8}, {0x28, 0x1}, {0x285, 0x10}, {0x80, 0x20}, {0x183, 0x20},
    };
    struct {
        const char* settings;
        uint32_t pointer_word;
        uint32_t signature;
    } const modules[] = {
        {"", 0x03, 0x2000 - kSignature},
        {"", 0x04, 0x2000 - kSignature},
        {"", 0x05, kLarge - kSignature},
        {"", 0x0B, 0},
        {kIntegrated, 0x0C, 0x13'8000 - kSignature},
    };
    for (const auto& module : modules) {
        BRENQ_IMAGE_BENCH bench(module.settings);
        uint8_t* signature =
            &bench.Image[StartOf(bench.Image, module.pointer_word) + module.signature];
        signature[0x184] ^= 2;  // behind the key
        for (const auto& [offset, check] : fields) {
            SCOPED_TRACE(testing::Message() << module.pointer_word << " " << offset);
            signature[offset] ^= 2;
            EXPECT_EQ(Validate(bench, check), VEK_FLASH_IMAGE_BAD);
            EXPECT_EQ(Validate(bench, ~check), VEK_SUCCESS);
            signature[offset] ^= 2;
        }
    }
}

TEST(BrenqImageValidation, SignedModulesDependOnControllerAndLayout) {
    const std::pair<const char*, std::vector<uint32_t>> cases[] = {
        {"", {1, 2, 7, 15}},
        {kIntegrated, {7, 8, 15}},
        {"nvm=flat", {7, 13}},
    };
    for (const auto& [settings, expected] : cases) {
        BRENQ_OPEN_BENCH bench(settings);
        std::vector<uint32_t> found;
        for (uint32_t module = 0; module < 32; ++module) {
            if (_VekBrenqIsSignedFlashModule(bench.Handle, module)) found.push_back(module);
        }
        EXPECT_EQ(found, expected) << settings;
    }
}

TEST(BrenqImageValidation, ComparesTwoFpaSizesInTheValidBank) {
    BRENQ_IMAGE_BENCH bench;
    MoveToSecondBank(bench.Image);
    SetWordOf(bench.Image, 0x43, 9);
    SetWordOf(bench.Image, 0x45, 9);
    EXPECT_EQ(Validate(bench), VEK_SUCCESS);
    for (const uint32_t word : {0x41, 0x47}) {
        SetWordOf(bench.Image, word, 9);
        EXPECT_EQ(Validate(bench), VEK_FLASH_IMAGE_BAD);
        EXPECT_EQ(Validate(bench, ~BRENQ_CHECK_FPA_SIZES), VEK_SUCCESS);
        SetWordOf(bench.Image, word, WordOf(bench.Flash, word));
    }
}

TEST(BrenqImageValidation, ALowerSecurityRevisionPassesOnlyWhileTheFirmwareAllowsIt) {
    BRENQ_IMAGE_BENCH bench;
    uint8_t* revision = &bench.Image[StartOf(bench.Image, 0x0B) + 0x28];
    revision[3] = 0x80;
    EXPECT_EQ(Validate(bench), VEK_SUCCESS);
    std::memcpy(revision, "\x01\0\0\0", 4);
    bench.Switches.ExtraCapabilities = {{0x80, 1}};
    EXPECT_EQ(Validate(bench), VEK_SUCCESS);
    bench.Switches.ExtraCapabilities = {};
    EXPECT_EQ(Validate(bench), VEK_FLASH_IMAGE_BAD);
}

// A module that cannot be asked about is not an absent one.
TEST(BrenqImageChecks, NoFailedCommandLetsADifferenceThrough) {
    BRENQ_IMAGE_BENCH bench("nvm=flat");
    bench.Image[StartOf(bench.Image, 0x44) + 0xA'F000 - kSignature + 0x80] ^= 1;
    FailEachStep({MACHINE_COMMAND}, [&](FAILING_STEP& step) {
        step.Arm();
        EXPECT_NE(Validate(bench, BRENQ_CHECK_KEY), VEK_SUCCESS);
    });
    bench.Image[StartOf(bench.Image, 0x44)] ^= 1;
    FailEachStep({.Event = MACHINE_COMMAND, .Last = 99}, [&](FAILING_STEP& step) {
        uint32_t module = 0;
        uint32_t mismatch = 0;
        step.Arm();
        EXPECT_NE(VekVerifyNvm(bench.Handle, bench.Image.data(), bench.Length(), &module, &mismatch,
                               nullptr),
                  VEK_SUCCESS);
    });
    bench.ExpectAllGivenBack(false);
}

TEST(BrenqNvmVerification, NamesTheFirstDifferenceOfTheModulesThatCount) {
    constexpr uint32_t kNone = 99;
    struct {
        const char* what;
        uint16_t flash_map;
        uint16_t image_map;
        uint32_t changed;  // pointer word
        VEK_STATUS status;
        uint32_t module;
        size_t reports;
    } const cases[] = {
        {"only a spare area differs", 0x2050, 0x2050, 0x46, VEK_SUCCESS, kNone, 9},
        {"metadata", 0x2024, 0x2024, 0x4D, VEK_FLASH_IMAGE_BAD, 12, 7},
        {"metadata of neither", 0x2023, 0x2023, 0x4D, VEK_SUCCESS, kNone, 8},
        {"metadata of the flash only", 0x2024, 0x2023, 0x46, VEK_FLASH_IMAGE_BAD, kNone, 7},
        {"module 5 of an old map", 0x2010, 0x2010, 0x0E, VEK_SUCCESS, kNone, 6},
        {"module 5", 0x2011, 0x2011, 0x0E, VEK_FLASH_IMAGE_BAD, 5, 3},
        {"module 6 of the one older map", 0x1016, 0x1016, 0x0F, VEK_FLASH_IMAGE_BAD, 6, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_IMAGE_BENCH bench("nvm=far-metadata");
        BrenqModelSetWord(bench.Device, 0x29, c.flash_map);
        SetWordOf(bench.Image, 0x29, c.image_map);
        bench.Image[StartOf(bench.Image, c.changed) + 0x1234] ^= 1;
        uint32_t module = kNone;
        uint32_t mismatch = kNone;
        EXPECT_EQ(VekVerifyNvm(bench.Handle, bench.Image.data(), bench.Length(), &module, &mismatch,
                               RecordProgress),
                  c.status);
        EXPECT_EQ(module, c.module);
        EXPECT_EQ(mismatch, c.module == kNone ? kNone : 0x1234);
        EXPECT_EQ(RecordedProgress().size(), c.reports);
        bench.ExpectAllGivenBack();
    }
}

TEST(BrenqAdaptiveNvm, NeedsAllThreePointers) {
    for (const uint32_t word : {0x49, 0x4D, 0x4E}) {
        BRENQ_IMAGE_BENCH bench;
        const auto adaptive = [&] {
            std::pair<bool, bool> both;
            EXPECT_EQ(_VekBrenqIsAdaptiveNvmEnabled(bench.Handle, bench.Image.data(),
                                                    bench.Length(), &both.first, &both.second),
                      VEK_SUCCESS);
            return both;
        };
        for (const uint16_t unset : {0x7FFF, 0}) {
            SetWordOf(bench.Image, word, unset);
            EXPECT_EQ(adaptive(), std::pair(false, true));
        }
        BrenqModelSetWord(bench.Device, word, 0xFFFF);
        EXPECT_EQ(adaptive(), std::pair(false, false));
    }
}

TEST(BrenqTransitionFirmware, IsInstalledOnlyOverTheFirmwareThatItIsMeantFor) {
    for (const uint32_t spoilt : {0x284, 0x3C, 0x3CB, 0x1000}) {
        SCOPED_TRACE(spoilt);
        BRENQ_IMAGE_BENCH bench;
        const uint16_t pages = BrenqModelWord(bench.Device, 0x41);
        BrenqModelSetWord(bench.Device, 0x41, pages + 1);  // more room than a firmware needs
        const FLASH_BYTES running = ModuleOf(bench.Flash, 0x0B, kLarge);
        FLASH_BYTES transition = running;
        std::memcpy(&transition[0x284], "\x4B\x15", 2);
        std::memcpy(&transition[0x3C], "\x01\0\0\xC0", 4);
        transition[spoilt] ^= 2;
        std::ranges::copy(transition, &bench.Image[StartOf(bench.Image, 0x40)]);
        EXPECT_EQ(_VekBrenqPreUpdateEmpImage(bench.Handle, bench.Image.data(), bench.Length()),
                  VEK_SUCCESS);
        EXPECT_TRUE(ModuleOf(bench.Flash, 0x0B, kLarge) ==
                    (spoilt == 0x1000 ? transition : running));
    }
}

TEST(BrenqTransitionFirmware, IsNotLookedForInAnAreaWithoutRoomForItsFields) {
    BRENQ_IMAGE_BENCH bench;
    BrenqModelSetWord(bench.Device, 0x41, 0);
    SetWordOf(bench.Image, 0x40, 0x8000 | bench.Length() / 4096);
    EXPECT_EQ(_VekBrenqPreUpdateEmpImage(bench.Handle, bench.Image.data(), bench.Length()),
              VEK_FLASH_IMAGE_BAD);
}

}  // namespace
