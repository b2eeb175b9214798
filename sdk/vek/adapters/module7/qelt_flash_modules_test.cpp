#include "module7/qelt_flash_modules.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "module7/qelt_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kStart7 = QELT_MODEL_MODULE_7_START;
constexpr uint32_t kSize7 = QELT_MODEL_MODULE_7_SIZE;
constexpr uint32_t kStart13 = QELT_MODEL_MODULE_13_START;
constexpr uint32_t kSize13 = QELT_MODEL_MODULE_13_SIZE;
constexpr uint32_t kImageSize = kStart13 + kSize13;

void SetWord(BYTE_LIST* image, uint32_t word, uint16_t value) {
    image->at(2 * word) = static_cast<uint8_t>(value);
    image->at(2 * word + 1) = static_cast<uint8_t>(value >> 8);
}

// The flash with other bytes in both modules.
BYTE_LIST NewImage(const QELT_BENCH& bench) {
    BYTE_LIST image = bench.Flash(0, kImageSize);
    std::ranges::copy(QeltTestBytes(kSize7), image.begin() + kStart7);
    std::ranges::copy(QeltTestBytes(kSize13), image.begin() + kStart13);
    return image;
}

TEST(QeltModules, AreFoundInTheFlash) {
    const struct {
        uint32_t module, word, value, status, offset;
    } cases[] = {
        {0, 0, 0x40, 0, 0},        {0, 0, 0xC0, 0xC86A2010, 99}, {7, 0x44, 0x8020, 0, 0x2'0000},
        {13, 0x42, 0x0030, 1, 99}, {13, 0x42, 0xFFFF, 1, 99},    {5, 0, 0x40, 1, 99},
    };
    for (const auto& c : cases) {
        QELT_OPEN_BENCH bench("flash=1");
        QeltModelSetWord(bench.Device, c.word, c.value);
        uint32_t offset = 99;
        EXPECT_EQ(VekGetFlashModuleOffset(bench.Handle, c.module, &offset), c.status) << c.value;
        EXPECT_EQ(offset, c.offset);
    }
}

TEST(QeltModules, AreFoundOnlyInsideAnImage) {
    QELT_OPEN_BENCH bench;
    const struct {
        const char* what;
        uint32_t module, length;
        std::vector<std::pair<uint32_t, uint16_t>> words;
        uint32_t status, start;
    } cases[] = {
        {"up to the last byte", 13, kImageSize, {}, 0, kStart13},
        {"a pointer in words", 7, kImageSize, {{0x44, 0x100}}, 0, 0x200},
        {"the second bank", 0, kImageSize, {{0, 0}, {0x8000, 0x40}}, 0, 0x1'0000},
        {"its pointer", 7, kImageSize, {{0, 0}, {0x8000, 0x40}, {0x8044, 0x8021}}, 0, 0x2'1000},
        {"no bank", 7, kImageSize, {{0, 0}}, 0xC86A2010, 0},
        {"no second bank", 7, 0x1'0001, {{0, 0}}, 0xC86A2010, 0},
        {"no first word", 0, 1, {}, 0xC86A2010, 0},
        {"no pointer word", 7, 0x89, {}, 0xC86A2010, 0},
        {"no module", 7, kImageSize, {{0x44, 0x7FFF}}, 0xC86A200F, 0},
        {"a start beyond the end", 13, kStart13 - 1, {}, 1, 0},
        {"cut short", 13, kImageSize - 1, {}, 0xC86A2010, 0},
        {"unknown", 5, kImageSize, {}, 1, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BYTE_LIST image = bench.Flash(0, c.length);
        for (const auto& [word, value] : c.words) SetWord(&image, word, value);
        uint8_t* data = image.data();
        uint32_t size = 0;
        EXPECT_EQ(VekGetModuleFromComboImage(bench.Handle, c.module, image.data(), c.length, &data,
                                             &size),
                  c.status);
        EXPECT_EQ(data - image.data(), c.start);
    }

    BYTE_LIST image = bench.Flash(0, 0x8C);
    SetWord(&image, 0x45, 9);
    uint32_t size = 0;
    EXPECT_EQ(VekReadFlashModuleSizeField(bench.Handle, 7, image.data(), 0x8B, &size),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(VekReadFlashModuleSizeField(bench.Handle, 7, image.data(), 0x8C, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0x9000u);
}

TEST(QeltModules, AreReadSectorBySector) {
    QELT_OPEN_BENCH bench;
    BYTE_LIST buffer(5000);
    ASSERT_EQ(VekReadFlashModule(bench.Handle, 7, 100, buffer.data(), 5000), VEK_SUCCESS);
    EXPECT_EQ(bench.NvmCommands(0x0701), "0:138+2. 44:100+3996 44:4096+1004.");
    EXPECT_EQ(buffer, bench.Flash(kStart7 + 100, 5000));
    EXPECT_EQ(VekReadFlashModule(bench.Handle, 7, kSize7 - 4999, buffer.data(), 5000),
              VEK_INVALID_PARAMETER);

    QeltModelSetWord(bench.Device, 0, 0);
    QeltModelFlash(bench.Device)[0x1'0000] = 0x40;
    BrenqModelForgetCommands(bench.Device);
    ASSERT_EQ(VekReadFlashModule(bench.Handle, 0, 4, buffer.data(), 8), VEK_SUCCESS);
    EXPECT_EQ(bench.NvmCommands(0x0701), "0:0+2. 0:65536+2. 0:65540+8.");
}

TEST(QeltModuleUpdate, ErasesAllAndWritesWhatItIsGiven) {
    QELT_OPEN_BENCH bench;
    BYTE_LIST data = QeltTestBytes(kSize7 + 1);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 7, data.data(), kSize7 + 1), VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(_VekQeltWriteFlashModuleFpa(bench.Handle, 7, data.data(), kSize7 + 1),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 0, data.data(), 2), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.NvmCommands(0x0702), "");

    ASSERT_EQ(VekUpdateFlashModule(bench.Handle, 7, data.data(), 5000), VEK_SUCCESS);
    EXPECT_EQ(bench.NvmCommands(0x0703), "44:0+4096 44:4096+904.");
    data.resize(5000);
    data.resize(kSize7, 0xFF);
    EXPECT_EQ(bench.Flash(kStart7, kSize7), data);

    // Module 13's closing event comes after half a second, and is not left for the next wait.
    EXPECT_NEAR(MillisecondsOf([&] {
                    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 13, data.data(), 2), VEK_SUCCESS);
                }),
                700, 150);
    EXPECT_EQ(bench.NvmCommands(0x0702), "42:0+65535.");
}

TEST(QeltComboImage, TheLockIsGivenBackBeforeTheWaitForTheClosingEvent) {
    QELT_OPEN_BENCH bench;
    uint64_t released = 0;
    bench.Switches().Intercept = [&](const BRENQ_MODEL_COMMAND& command) {
        if (command.Request.Opcode() == 0x0009) released = MachineTime();
        return false;
    };
    BYTE_LIST image = NewImage(bench);
    EXPECT_EQ(VekWriteSharedFlashImage(bench.Handle, image.data(), kImageSize, nullptr),
              VEK_SUCCESS);
    EXPECT_GT(MachineTime() - released, 400'000u);
}

// Each piece takes 30 seconds.
TEST(QeltModuleUpdate, AsksForMoreTimeBeforeTheLockLapses) {
    const struct {
        uint32_t granted_ms;
        size_t requests;
    } cases[] = {{200'000, 1}, {130'000, 2}, {70'000, 3}, {20'000, 3}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.granted_ms);
        QELT_OPEN_BENCH bench;
        bench.Switches().EventLatency = 30'000'000;
        bench.Switches().LockMilliseconds = c.granted_ms;
        BYTE_LIST data = QeltTestBytes(2 * 4096);
        EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 7, data.data(), 2 * 4096), VEK_SUCCESS);
        EXPECT_EQ(std::ranges::count(BrenqModelOpcodes(bench.Device), 0x0008), c.requests);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
    }
}

// Another agent has the NVM for 50 ms when the lock is asked for: for the update, for each of three
// pieces, and no more.
TEST(QeltModuleUpdate, GoesOnAfterAnotherAgentThatHasLeftTheDataAlone) {
    for (uint32_t turn = 1; turn <= 5; ++turn) {
        for (const bool changes : {false, true}) {
            SCOPED_TRACE(testing::Message() << turn << changes);
            QELT_OPEN_BENCH bench;
            bench.Switches().LockMilliseconds = 70'000;
            uint32_t requests = 0;
            bench.Switches().Intercept = [&](const BRENQ_MODEL_COMMAND& command) {
                if (command.Request.Opcode() != 0x0008 || ++requests != turn) return false;
                BrenqModelOtherAgentHoldsNvm(bench.Device, 50);
                const uint32_t byte = turn % 2 * 4096 + 1;
                if (changes) QeltModelFlash(bench.Device)[kStart7 + byte] = 0;
                return false;
            };
            BYTE_LIST data = QeltTestBytes(3 * 4096);
            const bool fails = changes && turn > 1 && turn < 5;
            EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 7, data.data(), 3 * 4096),
                      VEK_STATUS{fails ? 0xC86A'2F07 : 0});
            EXPECT_EQ(bench.Flash(kStart7, 3 * 4096) == data, !fails);
            EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
        }
    }
}

// Before one of the first port's steps the second port tries the same with other data.
TEST(QeltModuleUpdate, OnePortAtATimeChangesTheNvm) {
    using WRITE = VEK_STATUS (*)(VEK_ADAPTER_HANDLE, BYTE_LIST);
    const WRITE writes[] = {
        [](VEK_ADAPTER_HANDLE handle, BYTE_LIST image) {
            return VekUpdateFlashModule(handle, 7, image.data() + kStart7, kSize7);
        },
        [](VEK_ADAPTER_HANDLE handle, BYTE_LIST image) {
            return VekWriteSharedFlashImage(handle, image.data(), kImageSize, nullptr);
        },
        [](VEK_ADAPTER_HANDLE handle, BYTE_LIST image) {
            uint16_t words[0x1000];
            std::memcpy(words, image.data(), sizeof words);
            return VekWriteEepromImage(handle, words, 0x1000, 1, nullptr);
        },
    };
    static WRITE write;
    static VEK_ADAPTER_HANDLE second;
    static BYTE_LIST others_image;
    static uint32_t until_turn;
    for (const WRITE each : writes) {
        until_turn = 0;
        for (uint32_t step = 1; until_turn == 0; ++step) {
            SCOPED_TRACE(step);
            QELT_OPEN_BENCH bench("flash=1", "adapter 0:3:0.1 qelt flash=1\n");
            write = each;
            second = bench.OpenAnother("0:3:0.1", kQeltFlags);
            BYTE_LIST image = NewImage(bench);
            others_image = image;
            std::fill(others_image.begin() + 0x200, others_image.end(), 0x5A);
            SetWord(&image, 0x900, 0x1234);
            bench.Handle->Table.AcquireFlashOwnership = [](VEK_ADAPTER_HANDLE, uint8_t mode) {
                if (mode == VEK_FLASH_OWNERSHIP_WRITE && until_turn != 0 && --until_turn == 0) {
                    EXPECT_NE(write(second, others_image), VEK_SUCCESS);
                }
                return VEK_SUCCESS;
            };
            until_turn = step;
            EXPECT_EQ(write(bench.Handle, image), VEK_SUCCESS);
            const BYTE_LIST flash = bench.Flash(0, kImageSize);
            EXPECT_EQ(std::ranges::search(flash, BYTE_LIST(16, 0x5A)).size(), 0u);
        }
    }
}

TEST(QeltModuleUpdate, WaitsForAnotherAgentAndThenRefuses) {
    QELT_OPEN_BENCH bench;
    const BYTE_LIST before = bench.Flash(0, kImageSize);
    BYTE_LIST image = NewImage(bench);
    BrenqModelOtherAgentHoldsNvm(bench.Device, UINT32_MAX);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 7, image.data(), 2), 0xC86A2F07);
    EXPECT_EQ(VekWriteSharedFlashImage(bench.Handle, image.data(), kImageSize, nullptr),
              VEK_FLASH_WRITE_FAILED);
    EXPECT_TRUE(bench.Flash(0, kImageSize) == before);
    BrenqModelOtherAgentHoldsNvm(bench.Device, 10'000);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 7, image.data(), 2), VEK_SUCCESS);
}

TEST(QeltModuleUpdate, AtAnOffsetKeepsTheRestOrReportsAFailure) {
    for (const auto failure : {BRENQ_MODEL_FAILURE::ERROR, BRENQ_MODEL_FAILURE::SILENCE}) {
        FailEachStep({}, [&](FAILING_STEP& step) {
            QELT_OPEN_BENCH bench("flash=1");
            bench.Switches().Failure = failure;
            BYTE_LIST expected = bench.Flash(kStart13, kSize13);
            BYTE_LIST data = QeltTestBytes(16);
            step.Arm();
            const VEK_STATUS status =
                _VekQeltUpdateFlashModule(bench.Handle, 13, 0x100, data.data(), 16);
            // Step 13 gives the lock back.
            EXPECT_EQ(status, step.Disarm() && step.Number != 13 ? 0xC86A2F0D : 0);
            EXPECT_FALSE(bench.OwnsFlash());
            if (status == VEK_SUCCESS) std::ranges::copy(data, expected.begin() + 0x100);
            // Steps 1 to 5 lock and read; the erase and its event follow.
            if (status == VEK_SUCCESS || step.Number <= 6) {
                EXPECT_TRUE(bench.Flash(kStart13, kSize13) == expected);
            }
        });
    }
}

TEST(QeltComboImage, IsWrittenAndVerified) {
    QELT_OPEN_BENCH bench;
    BYTE_LIST image = NewImage(bench);
    uint32_t module = 0;
    uint32_t mismatch = 0;
    const auto verify = [&] {
        return VekVerifyNvm(bench.Handle, image.data(), kImageSize, &module, &mismatch,
                            RecordProgress);
    };
    EXPECT_EQ(VekWriteSharedFlashImage(bench.Handle, image.data(), kImageSize - 1, nullptr),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(bench.NvmCommands(0x0702), "");

    ASSERT_EQ(VekWriteSharedFlashImageEx(bench.Handle, image.data(), kImageSize, 4, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(bench.NvmCommands(0x0702), "42:0+65535.");
    EXPECT_EQ(verify(), VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(module, 7u);

    ASSERT_EQ(VekWriteSharedFlashImage(bench.Handle, image.data(), kImageSize, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(verify(), VEK_SUCCESS);
    EXPECT_EQ(RecordedProgress(), (std::vector<uint64_t>{50, 100}));
    image[kStart13 + 77] ^= 1;
    EXPECT_EQ(verify(), VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(std::pair(module, mismatch), std::pair(13u, 77u));
}

TEST(QeltComboImage, ReportsEveryFailure) {
    static uint32_t until_refusal;
    static bool refused;
    const auto refuse_ownership = [](uint32_t n) {
        until_refusal = n;
        return std::exchange(refused, false);
    };
    // Command 22 gives the lock back.
    for (const FAILURE_PLAN& plan :
         {FAILURE_PLAN{.PassedOver = {22}}, FAILURE_PLAN{.Switch = refuse_ownership}}) {
        FailEachStep(plan, [&](FAILING_STEP& step) {
            QELT_OPEN_BENCH bench("flash=1");
            bench.Handle->Table.AcquireFlashOwnership = [](VEK_ADAPTER_HANDLE, uint8_t) {
                if (until_refusal == 0 || --until_refusal != 0) return VEK_SUCCESS;
                refused = true;
                return VEK_FLASH_BUSY;
            };
            BYTE_LIST image = NewImage(bench);
            step.Arm();
            const VEK_STATUS status =
                VekWriteSharedFlashImage(bench.Handle, image.data(), kImageSize, nullptr);
            step.ExpectReported(status == VEK_SUCCESS);
            EXPECT_FALSE(bench.OwnsFlash());
            EXPECT_EQ(bench.Flash(0, kImageSize) == image, status == VEK_SUCCESS);
        });
    }
}

}  // namespace
