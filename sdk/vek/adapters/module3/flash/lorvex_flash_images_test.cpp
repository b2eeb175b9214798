#include "module3/flash/lorvex_flash_images.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <random>
#include <thread>
#include <utility>

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_image_validation.h"
#include "module3/flash/lorvex_storage_fixture.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_register_access.h"
#include "storage/image_helpers.h"
#include "testing/log_fixture.h"
#include "testing/progress_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t kMark = 0x700;  // a byte of every module that no check looks at
constexpr uint32_t kTrailer = 0x1'0000 - 0x294;

void PutWord(BYTE_LIST* image, uint32_t word, uint16_t value) {
    std::memcpy(image->data() + 2 * word, &value, sizeof value);
}

// As the adapter's own, with another address, another word 0x30 and a mark in these modules.
BYTE_LIST NewImage(const LORVEX_STORAGE_BENCH& bench, const std::vector<uint32_t>& pointer_words) {
    BYTE_LIST image = bench.Flash();
    PutWord(&image, bench.Word(9) + 1, 0x0BA0);
    PutWord(&image, 0x30, 0x1234);
    for (const uint32_t word : pointer_words) image[bench.Place(word) + kMark] = 0xFC;
    return image;
}

bool IsNew(const LORVEX_STORAGE_BENCH& bench, uint32_t pointer_word) {
    return bench.Module(pointer_word, kMark + 1)[kMark] == 0xFC;
}

VEK_STATUS Write(LORVEX_STORAGE_BENCH& bench, BYTE_LIST image, uint32_t options = 0) {
    return VekWriteSharedFlashImageEx(bench.Handle, image.data(), image.size(), options,
                                      RecordProgress);
}

VEK_STATUS Verify(LORVEX_STORAGE_BENCH& bench, BYTE_LIST image) {
    uint32_t mismatch = 0;
    return VekVerifyNvm(bench.Handle, image.data(), image.size(), nullptr, &mismatch, nullptr);
}

TEST(LorvexFlashImages, FindsAModuleInAnImage) {
    const struct {
        const char* What;
        uint16_t Device;
        uint32_t Module;
        uint32_t Length;
        std::vector<std::pair<uint32_t, uint16_t>> Words;
        VEK_STATUS Status;
        uint32_t Offset = 0;
        uint32_t Size = 0;
    } cases[] = {
        {"first bank", kLorvexV344, 0, 8192, {{0, 0x40}}, VEK_SUCCESS, 0, 4096},
        {"second bank", kLorvexV344, 0, 8192, {{0, 0x80}, {0x800, 0x7F}}, VEK_SUCCESS, 4096, 4096},
        {"too small", kLorvexV344, 0, 8191, {{0, 0x40}}, VEK_FLASH_IMAGE_BAD},
        {"no bank", kLorvexV344, 0, 8192, {}, VEK_FLASH_IMAGE_BAD},
        {"pointer in bytes",
         kLorvexV344,
         9,
         0x4'2345,
         {{0x800, 0x40}, {0x804, 0x2345}},
         VEK_SUCCESS,
         0x2345,
         0x4'0000},
        {"one byte short",
         kLorvexV344,
         15,
         0x4'1FFF,
         {{0, 0x40}, {15, 0x8002}},
         VEK_FLASH_IMAGE_BAD},
        {"empty", kLorvexV344, 24, 8192, {{0, 0x40}, {62, 0}}, VEK_FLASH_REGION_EMPTY},
        {"size of the image's own",
         kLorvexV345,
         15,
         0xA000,
         {{0, 0x40}, {58, 0x8008}, {65, 2}},
         VEK_SUCCESS,
         0x8000,
         0x2000},
        {"no size",
         kLorvexV345,
         15,
         0xA000,
         {{0, 0x40}, {58, 0x8008}},
         VEK_SHADOW_RAM_POINTERS_CORRUPT},
        {"option ROM left out",
         kLorvexV345,
         7,
         0xA000,
         {{0, 0x40}, {5, 0x8008}, {65, 2}, {16, 0x800}},
         VEK_FLASH_REGION_EMPTY},
        {"not on this variant", kLorvexV345X, 9, 0xA000, {{0, 0x40}}, VEK_INVALID_PARAMETER},
        {"pointer of the first bank",
         kLorvexV345X,
         16,
         0xA000,
         {{0x2000, 0x40}, {64, 0x8008}, {0x4000, 0}},
         VEK_SUCCESS,
         0x8000,
         0x2000},
        {"erased", kLorvexV345X, 16, 0xA000, {{0, 0x40}, {64, 0x8008}}, VEK_FLASH_REGION_EMPTY},
        {"leading block",
         kLorvexV345A,
         15,
         0xA000,
         {{0x800, 0x40}, {0x83A, 0x8008}, {0x841, 1}},
         VEK_SUCCESS,
         0x9000,
         0x1000},
        {"too small behind it", kLorvexV345A, 0, 0x8FFF, {{0x800, 0x40}}, VEK_FLASH_IMAGE_BAD},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        LORVEX_STORAGE_BENCH bench(c.Device);
        BYTE_LIST image(c.Length, 0xFF);
        for (const auto& [word, value] : c.Words) PutWord(&image, word, value);
        uint8_t* start = image.data();
        uint32_t size = 1;
        EXPECT_EQ(VekGetModuleFromComboImage(bench.Handle, c.Module, image.data(), c.Length, &start,
                                             &size),
                  c.Status);
        EXPECT_EQ(start, c.Status == VEK_SUCCESS ? &image[c.Offset] : nullptr);
        EXPECT_EQ(size, c.Size);
    }
}

TEST(LorvexFlashImages, AFlashWithoutModulesIsComparedWhole) {
    for (const uint16_t device : {kLorvexV128, kLorvexV129}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        BYTE_LIST image = bench.Flash();
        EXPECT_EQ(Verify(bench, image), VEK_SUCCESS);
        image.back() ^= 1;
        EXPECT_EQ(Verify(bench, image), VEK_FLASH_IMAGE_BAD);
    }
}

TEST(LorvexFlashImages, AV345TakesAnImageAndStaysItself) {
    const struct {
        uint16_t Device;
        std::vector<uint32_t> Modules;
        uint32_t Options;
        std::vector<uint64_t> Progress;
    } cases[] = {
        {kLorvexV345, {4, 5, 58}, 0, {0, 33, 66, 100, 100}},
        {kLorvexV345,
         {4, 58},
         VEK_FLASH_SKIP_OPTION_ROM | VEK_FLASH_OVERWRITE_MAC,
         {0, 66, 100, 100}},
        {kLorvexV345X, {5, 58}, 0, {0, 33, 66, 100}},
        {kLorvexV345A, {5, 58}, 0, {0, 33, 66, 100}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LORVEX_STORAGE_BENCH bench(c.Device);
        const uint16_t address = bench.Word(bench.Word(9) + 1);
        BYTE_LIST image = NewImage(bench, c.Modules);
        if (c.Options != 0) image[bench.Place(5) + kMark] = 0xFC;
        image[bench.Place(58) + 0x184]--;  // the first byte behind its key
        EXPECT_EQ(Verify(bench, image), VEK_FLASH_IMAGE_BAD);
        EXPECT_EQ(Write(bench, image, c.Options), VEK_SUCCESS);
        EXPECT_EQ(RecordedProgress(), c.Progress);
        EXPECT_EQ(Verify(bench, image), c.Options == 0 ? VEK_SUCCESS : VEK_FLASH_IMAGE_BAD);
        for (const uint32_t word : c.Modules) {
            EXPECT_TRUE(IsNew(bench, word)) << word;
            EXPECT_NE(bench.Word(word), bench.Word(64));
        }
        EXPECT_EQ(bench.Word(0x30), 0x1234);
        EXPECT_EQ(bench.Word(bench.Word(9) + 1), c.Options == 0 ? address : 0x0BA0);
        EXPECT_TRUE(bench.IsSealed());
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(LorvexFlashImages, AV344TakesAnImageAlsoWhenItsPointersAreLost) {
    for (const bool lost : {false, true}) {
        SCOPED_TRACE(lost);
        LORVEX_STORAGE_BENCH bench(kLorvexV344);
        const WORD_LIST before = bench.Words();
        BYTE_LIST image = NewImage(bench, {4, 5, 15});
        if (lost) {
            bench.SetWords(15, {0xFFFF});
        } else {
            PutWord(&image, 4, 0xFFFF);
        }
        EXPECT_EQ(Write(bench, image, VEK_FLASH_SKIP_OPTION_ROM), VEK_SUCCESS);
        EXPECT_EQ(std::tuple(IsNew(bench, 4), IsNew(bench, 5), IsNew(bench, 15)),
                  std::tuple(lost, false, true));
        EXPECT_EQ(std::pair(bench.Word(15), bench.Word(62)), std::pair(before[62], before[15]));
        EXPECT_EQ(bench.Word(0x30), 0x1234);
        EXPECT_EQ(bench.Word(before[9] + 1), before[before[9] + 1]);
        EXPECT_TRUE(bench.IsSealed());
    }
}

TEST(LorvexFlashImages, AV344TakesAnImageWithoutTheModulesThatItLacksItself) {
    for (const bool lost : {false, true}) {
        SCOPED_TRACE(lost);
        LORVEX_STORAGE_BENCH bench(kLorvexV344);
        BYTE_LIST image = NewImage(bench, {15});
        for (const uint32_t word : {4, 5}) {
            PutWord(&image, word, 0xFFFF);
            bench.SetWords(word, {0xFFFF});
        }
        if (lost) bench.SetWords(15, {0xFFFF});
        EXPECT_EQ(Write(bench, image), VEK_SUCCESS);
        EXPECT_TRUE(IsNew(bench, 15));
        EXPECT_EQ(bench.Words(4, 2), (WORD_LIST{0xFFFF, 0xFFFF}));
        EXPECT_TRUE(bench.IsSealed());
    }
}

TEST(LorvexFlashImages, TheOtherPortOfAV344WaitsForTheWholeImage) {
    static VEK_ADAPTER_HANDLE other;
    static uint32_t refusals;
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    other = bench.OpenAnother("0:3:0.1", kStorageFlags);
    refusals = 0;
    BYTE_LIST image = NewImage(bench, {15});
    for (const uint32_t word : {4, 5}) PutWord(&image, word, 0xFFFF);
    const auto try_other = [](uint64_t, uint64_t) {
        if (refusals == 2) return;  // the last report comes when all is done
        refusals += LorvexUpdateModuleAtOnce(other, 15, {0}) == VEK_OTHER_UPDATE_IN_PROGRESS;
    };
    EXPECT_EQ(VekWriteSharedFlashImageEx(bench.Handle, image.data(), image.size(), 0, try_other),
              VEK_SUCCESS);
    EXPECT_EQ(refusals, 2u);  // before and after the firmware
    EXPECT_TRUE(IsNew(bench, 15));
    EXPECT_TRUE(bench.HoldsNothing());
}

// The other port's program finds nobody at the NVM for two seconds.
TEST(LorvexFlashImages, AnImageWhoseProgressReportTakesLongGivesWayToAnotherUpdate) {
    static VEK_ADAPTER_HANDLE other;
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    other = bench.OpenAnother("0:3:0.1", kStorageFlags);
    const BYTE_LIST before = bench.Flash();
    BYTE_LIST image = NewImage(bench, {15});
    for (const uint32_t word : {4, 5}) PutWord(&image, word, 0xFFFF);
    const auto write = [&](VEK_FLASH_PROGRESS_CALLBACK progress) {
        return VekWriteSharedFlashImageEx(bench.Handle, image.data(), image.size(), 0, progress);
    };
    EXPECT_EQ(write([](uint64_t, uint64_t) {
                  EXPECT_EQ(_VekLorvexBeginImageUpdate(other), VEK_SUCCESS);
                  EXPECT_EQ(lorvex_acquire_swfw_semaphore(_VekLorvexHw(other),
                                                          LORVEX_RESOURCE_HOST_INTERFACE),
                            LORVEX_SUCCESS);
              }),
              VEK_OTHER_UPDATE_IN_PROGRESS);
    EXPECT_TRUE(bench.Flash() == before);
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0x600u);
    lorvex_release_swfw_semaphore(_VekLorvexHw(other), LORVEX_RESOURCE_HOST_INTERFACE);
    EXPECT_EQ(_VekLorvexEndImageUpdate(other), VEK_SUCCESS);

    EXPECT_EQ(write([](uint64_t, uint64_t) { VekDelayMilliseconds(3'000); }), VEK_SUCCESS);
    EXPECT_TRUE(IsNew(bench, 15));
    EXPECT_TRUE(bench.HoldsNothing());
}

// It would exchange pointers that the shadow RAM's writer has read and is about to write.
TEST(LorvexFlashImages, TheOtherPortWaitsForTheShadowRam) {
    static VEK_ADAPTER_HANDLE other;
    static VEK_STATUS answer;
    for (const uint16_t device : {kLorvexV344, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        other = bench.OpenAnother("0:3:0.1", kStorageFlags);
        BYTE_LIST image = NewImage(bench, {});
        for (const uint32_t word : {4, 5}) PutWord(&image, word, 0xFFFF);
        bench.Handle->Table.WriteEepromBuffer16 = [](VEK_ADAPTER_HANDLE handle, uint32_t first,
                                                     uint32_t count, const uint16_t* words) {
            answer = LorvexUpdateModuleAtOnce(other, 15, {0});
            return _VekLorvexWriteEepromBuffer16(handle, first, count, words);
        };
        EXPECT_EQ(Write(bench, image), VEK_SUCCESS);
        EXPECT_EQ(answer, VEK_OTHER_UPDATE_IN_PROGRESS);

        answer = VEK_SUCCESS;
        WORD_LIST words = bench.Words();
        const auto write_words = [&] {
            return VekWriteEepromImage(bench.Handle, words.data(), words.size(), 0, nullptr);
        };
        EXPECT_EQ(write_words(), VEK_SUCCESS);
        EXPECT_EQ(answer, VEK_OTHER_UPDATE_IN_PROGRESS);
        EXPECT_TRUE(bench.IsSealed());
        EXPECT_TRUE(bench.HoldsNothing());

        const uint8_t address[] = {2, 3, 4, 5, 6, 7};
        const auto milliseconds_of_address = [&] {
            return MillisecondsOf([&] {
                EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 0, address), VEK_SUCCESS);
            });
        };
        // Who owns the flash would keep the other update from its end.
        ASSERT_EQ(_VekLorvexBeginImageUpdate(other), VEK_SUCCESS);
        ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_LT(milliseconds_of_address(), 1'000u);
        EXPECT_LT(MillisecondsOf([&] {
                      uint8_t byte = 0;
                      EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 15, &byte, 1),
                                VEK_OTHER_UPDATE_IN_PROGRESS);
                  }),
                  1'000u);
        EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
        // The others take the mark over when nobody has used the NVM for two seconds.
        EXPECT_EQ(milliseconds_of_address() / 1'000, 2u);
        EXPECT_LT(milliseconds_of_address(), 1'000u);
        EXPECT_EQ(_VekLorvexEndImageUpdate(other), VEK_SUCCESS);
    }
}

TEST(LorvexFlashImages, AnAddressThatTheOtherPortWritesDoesNotEndAnUpdate) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        VEK_ADAPTER_HANDLE other = bench.OpenAnother("0:3:0.1", kStorageFlags);
        const BYTE_LIST image = NewImage(bench, {4, 5});
        // As long as a slow firmware takes for the address's words.
        ASSERT_EQ(_VekLorvexBeginImageUpdate(other), VEK_SUCCESS);
        std::atomic<bool> is_on_clock = false;
        std::thread writer([&] {
            VekDelayMilliseconds(1);
            is_on_clock = true;
            VekDelayMilliseconds(500);
            EXPECT_EQ(_VekLorvexEndImageUpdate(other), VEK_SUCCESS);
        });
        while (!is_on_clock) {
        }
        EXPECT_EQ(Write(bench, image), VEK_SUCCESS);
        MachineAway(true);
        writer.join();
        MachineAway(false);
        EXPECT_TRUE(IsNew(bench, 4));
        EXPECT_TRUE(bench.IsSealed());
    }
}

TEST(LorvexFlashImages, AnImageForAnotherAdapterChangesNothing) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    const BYTE_LIST before = bench.Flash();
    const uint32_t firmware = bench.Place(58);
    const uint32_t phy = bench.Place(4) + kTrailer;
    const struct {
        uint32_t Byte;
        uint32_t Check;
        const char* Trace;
    } cases[] = {
        {2 * 65, 0x02, "FPA Module 24 size mismatch\n"},
        {firmware + 0x3F, 0x04, "LAD ModuleID for module 15 do not match\n"},
        {phy + 0x18, 0x08, "Module Size for module 9 do not match\n"},
        {bench.Place(5) + kTrailer + 0x285, 0x10, "Device ID for module 7 do not match\n"},
        {firmware + 0x183, 0x20, "RSA Private Key for module 15 do not match\n"},
        {phy + 0x28, 0x01, "Module 9 has Security Revision lower than one in NVM\n"},
    };
    BYTE_LIST image;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Trace);
        image = before;
        image[c.Byte]--;
        const TRACE_RECORDER trace(VEK_TRACE_FLASH);
        EXPECT_EQ(Write(bench, image), VEK_FLASH_IMAGE_BAD);
        EXPECT_TRUE(trace.Has(std::string("ERROR 0xC86A2010: ") + c.Trace));
        EXPECT_TRUE(bench.Flash() == before);
        const uint32_t others = c.Check == 0x02 ? 0 : ~c.Check;
        EXPECT_EQ(VekValidateImageForUpdate(bench.Handle, others, image.data(), image.size()),
                  VEK_SUCCESS);
    }

    // The last image is only older.
    LorvexModelSetUpdateBehavior(bench.Device, 3);
    EXPECT_EQ(VekValidateImageForUpdate(bench.Handle, ~0u, image.data(), image.size()),
              VEK_SUCCESS);
    LorvexModelSetUpdateBehavior(bench.Device, 0);
    EXPECT_EQ(Write(bench, image, LORVEX_FLASH_SKIP_VALIDATION), VEK_SUCCESS);
    EXPECT_EQ(VekValidateImageForUpdate(bench.Handle, ~0u, BYTE_LIST(before).data(), before.size()),
              VEK_SUCCESS);
}

// A lost request to the driver reads 0.
TEST(LorvexFlashImages, AnOlderImageIsRefusedWhicheverReadingIsLost) {
    static uint32_t readings_to_loss;
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    BYTE_LIST image = bench.Flash();
    image[bench.Place(58) + 0x28]--;
    bench.Handle->Table.ReadMacRegister32 = [](VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                               uint32_t* value) {
        const VEK_STATUS status = _VekLorvexReadMacRegister32(handle, reg, value);
        if (reg == 0x1580C && readings_to_loss != 0 && --readings_to_loss == 0) *value = 0;
        return status;
    };
    const auto lose = [](uint32_t n) { return std::exchange(readings_to_loss, n) == 0; };
    FailEachStep({.Switch = lose}, [&](FAILING_STEP& step) {
        step.Arm();
        EXPECT_NE(VekValidateImageForUpdate(bench.Handle, LORVEX_CHECK_SECURITY_REVISION,
                                            image.data(), image.size()),
                  VEK_SUCCESS);
        step.Disarm();
    });
}

TEST(LorvexFlashImages, WhicheverCommandFailsTheImageIsWholeOrTheFailureReported) {
    FailEachStep({.Stride = 17, .StrideFrom = 90}, [&](FAILING_STEP& step) {
        LORVEX_STORAGE_BENCH bench(kLorvexV345, "flash=512");
        // Small modules and a short bank, for the sake of time.
        const std::span<uint8_t> flash = LorvexModelFlash(bench.Device);
        for (const uint32_t word : {4, 5}) {
            std::copy_n(&flash[bench.Place(word) + 0xF000], 0x1000, &flash[bench.Place(word)]);
        }
        bench.SetWords(65, {1});
        BYTE_LIST image = NewImage(bench, {4, 5, 58});
        PutWord(&image, 65, 1);
        bench.Handle->Table.WriteEepromBuffer16 = [](VEK_ADAPTER_HANDLE handle, uint32_t first,
                                                     uint32_t, const uint16_t* words) {
            return _VekLorvexWriteEepromBuffer16(handle, first, 0x60, words);
        };
        const uint16_t address = bench.Word(bench.Word(9) + 1);
        const BYTE_LIST old[] = {bench.Module(4, 0x1000), bench.Module(5, 0x1000),
                                 bench.Module(58, 0x1000)};
        step.Arm();
        const VEK_STATUS status = Write(bench, image);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);

        const BYTE_LIST* expected = old;
        for (const uint32_t word : {4, 5, 58}) {
            BYTE_LIST module = *expected++;
            if (status == VEK_SUCCESS || IsNew(bench, word)) module[kMark] = 0xFC;
            EXPECT_TRUE(bench.Module(word, 0x1000) == module) << word;
        }
        EXPECT_EQ(bench.Word(bench.Word(9) + 1), address);
        EXPECT_TRUE(status != VEK_SUCCESS || (bench.Word(0x30) == 0x1234 && bench.IsSealed()));
        EXPECT_TRUE(bench.HoldsNothing());
    });
}

TEST(LorvexFlashImages, AnUnlockedV345IsWrittenOverItsLines) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345, "locked=0");
    const uint32_t address_word = bench.Word(9) + 1;
    BYTE_LIST generic = NewImage(bench, {});
    generic.resize(0x8000);
    BYTE_LIST image = generic;
    const auto write = [&] {
        return VekWriteFlashImage(bench.Handle, image.data(), image.size(), nullptr);
    };

    const BYTE_LIST before = bench.Flash();
    MachineFail(MACHINE_COMMAND, 2);  // a word of the address
    EXPECT_EQ(write(), VEK_EEPROM_READ_FAILED);
    PutWord(&image, 6, 0x1FFF);  // a section that runs out of the bank
    EXPECT_EQ(write(), VEK_FLASH_IMAGE_BAD);
    PutWord(&image, 6, bench.Word(6));
    EXPECT_TRUE(image == generic && bench.Flash() == before);

    EXPECT_EQ(write(), VEK_SUCCESS);
    EXPECT_TRUE(bench.Flash(0, 0x8000) == image);
    EXPECT_EQ(ImageWord(image.data(), address_word), bench.Word(address_word));
    EXPECT_EQ(ImageWord(image.data(), 0x3F), uint16_t(bench.Word(0x3F) - 0x1234));
    uint32_t mismatch = 0;
    generic[0x7FFF] = 0;
    EXPECT_EQ(VekVerifyFlash(bench.Handle, 0x7F00, generic.data(), 0x8000, &mismatch, nullptr),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(mismatch, 0x7FFFu);
    EXPECT_EQ(ImageWord(generic.data(), 0x3F), ImageWord(image.data(), 0x3F));
    EXPECT_TRUE(bench.HoldsNothing());
}

TEST(LorvexFlashImages, ABlankV345TakesAnImageWithoutItsFirmware) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345, "locked=0");
    const BYTE_LIST factory = bench.Flash(0, 0x8000);
    std::ranges::fill(LorvexModelFlash(bench.Device), 0xFF);
    ModelForceBits(bench.Device, 0x10010, 0x100, 0);
    LorvexModelSetFirmware(bench.Device, LORVEX_MODEL_FIRMWARE::DISABLED);
    ASSERT_EQ(bench.Open(kStorageFlags), VEK_SUCCESS);
    BYTE_LIST image = factory;
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), image.size(), nullptr), VEK_SUCCESS);
    EXPECT_TRUE(bench.Flash(0, 0x8000) == factory);
    EXPECT_TRUE(bench.HoldsNothing());
}

TEST(LorvexFlashImages, AProtectedWriteTakesTheModulesAloneAndSkipsEmptyOnes) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345A);
    BYTE_LIST image = NewImage(bench, {5, 58, 64});
    image[bench.Place(64)] = 0;  // so there is a module 16
    PutWord(&image, 5, 0xFFFF);
    MachineClearLog();
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), image.size(), nullptr), VEK_SUCCESS);
    std::vector<uint8_t> codes;
    for (const uint64_t value : LOG_VIEW().Commands().At({0x34}).Values()) codes.push_back(value);
    EXPECT_EQ(codes, (BYTE_LIST{0x01, 0x04}));
    EXPECT_EQ(std::tuple(IsNew(bench, 5), IsNew(bench, 58), IsNew(bench, 64)),
              std::tuple(false, true, true));
    EXPECT_EQ(bench.Word(0x30), 0);
}

// The sanitizer guards the images' ends; a refused command would be one outside the flash.
TEST(LorvexFlashImages, AnyImageAndAnyNvmEndInAStatus) {
    std::mt19937 random(1);
    const auto noise = [&]() -> uint16_t {
        const uint16_t values[] = {0,
                                   0xFFFF,
                                   uint16_t(random() % 0x100),
                                   uint16_t(random() % 4),
                                   uint16_t(0x8000 | random() % 0x30),
                                   uint16_t(random())};
        return values[random() % 6];
    };
    for (const uint16_t device : kLorvexGenerations) {
        LORVEX_STORAGE_BENCH bench(device, "flash=128 words=512");
        const VEK_ADAPTER_HANDLE handle = bench.Handle;
        for (uint32_t round = 0; round < 25; round++) {
            SCOPED_TRACE(testing::Message() << device << " round " << round);
            WORD_LIST words(1 + random() % 0x240);
            std::ranges::generate(words, noise);
            bench.SetWords(0, words);
            std::ranges::generate(words, noise);
            BYTE_LIST image(0x2000 + random() % 0x1'0000, 0x40);
            for (uint32_t word = 1; word < 0x100; word++) PutWord(&image, word, noise());

            const TRACE_RECORDER trace(VEK_TRACE_FLASH);
            uint8_t bytes[6] = {};
            for (const uint32_t module : {0, 7, 9, 15, 16, 24}) {
                uint8_t* start = nullptr;
                uint32_t size = 0;
                if (VekGetModuleFromComboImage(handle, module, image.data(), image.size(), &start,
                                               &size) == VEK_SUCCESS) {
                    EXPECT_LE(start + size, image.data() + image.size());
                }
                (void)VekReadFlashModule(handle, module, noise(), bytes, sizeof bytes);
            }
            (void)VekValidateImageForUpdate(handle, random(), image.data(), image.size());
            (void)VekUpdateFlashModule(handle, 15, bytes, sizeof bytes);
            (void)VekWriteMacAddressToEeprom(handle, random() % 7, bytes);
            (void)VekUpdateManageabilityChecksums(handle, words.data(), words.size());
            (void)VekWriteEepromImageKeepConfig(handle, words.data(), words.size(), 0, nullptr,
                                                random(), nullptr, 0);
            WORD_LIST buffer(words.size());
            (void)VekWriteEepromImageToBuffer(handle, words.data(), words.size(), 0, buffer.data(),
                                              buffer.size());
            EXPECT_FALSE(trace.Has("breaking!"));
            EXPECT_TRUE(bench.HoldsNothing());
        }
    }
}

}  // namespace
