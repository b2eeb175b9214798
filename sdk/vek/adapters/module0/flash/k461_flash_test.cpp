// The modules of a K461's flash, their update and their verification.
#include "module0/flash/k461_flash.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "machine/models/dovra/server_model.h"
#include "module0/eeprom/k30x_storage_fixture.h"
#include "module0/flash/k461_flash_update.h"
#include "testing/log_fixture.h"
#include "testing/progress_fixture.h"

namespace {

// A new flash of 2 MB has its option ROM at 0x2000, the firmware at 0x4000 and the free area at
// 0x6000, each of 8 KB.
struct K461_BENCH : K30X_STORAGE_BENCH {
    explicit K461_BENCH(const std::string& settings = "")
        : K30X_STORAGE_BENCH(K30X_K461, settings) {
        DovraModelSetAuthenticationTime(Device, 300'000);
    }
    void SetPointers(uint16_t firmware, uint16_t free_area, uint16_t sectors) {
        DovraModelSetShadowWord(Device, 0x10, firmware);
        DovraModelSetShadowWord(Device, 0x40, free_area);
        DovraModelSetShadowWord(Device, 0x41, sectors);
    }
    NVM_WORDS Pointers() { return {Read(0x10, 1)[0], Read(0x40, 1)[0], Read(0x41, 1)[0]}; }
    FLASH_BYTES Running() {
        const std::span<uint8_t> firmware = DovraModelRunningFirmware(Device);
        return {firmware.begin(), firmware.end()};
    }
    VEK_STATUS Write(FLASH_BYTES& image, uint32_t options = 0) {
        return VekWriteSharedFlashImageEx(Handle, image.data(), image.size(), options,
                                          RecordProgress);
    }
};

FLASH_BYTES Firmware(uint32_t sectors, uint32_t seed = 1) {
    FLASH_BYTES firmware(sectors * 4096);
    DovraModelMakeFirmware(firmware, seed);
    return firmware;
}

void SetImageWord(FLASH_BYTES& image, uint32_t word, uint16_t value) {
    std::memcpy(&image[2 * word], &value, 2);
}

// The free area follows the firmware, and lies outside the image.
FLASH_BYTES Image(uint32_t firmware_sector, uint32_t sectors) {
    FLASH_BYTES image = K30xPattern(firmware_sector * 4096);
    std::fill_n(image.begin() + 6, 8192 - 6, 0xFF);
    SetImageWord(image, 0x07, 0x7707);
    SetImageWord(image, 0x12, 0x4000);
    SetImageWord(image, 0x10, 0x8000 | firmware_sector);
    SetImageWord(image, 0x40, 0x8000 | (firmware_sector + sectors));
    SetImageWord(image, 0x41, sectors);
    const FLASH_BYTES firmware = Firmware(sectors);
    image.insert(image.end(), firmware.begin(), firmware.end());
    return image;
}

TEST(K461Flash, OffersWhatItsAccessModeAllows) {
    const struct {
        const char* settings;
        uint32_t firmware_state, mode;
        bool erases, has_modules;
    } cases[] = {
        {"", 0, 0, false, true},
        {"flash_access=open", 0, 4, true, true},
        {"flash=0", 0, 2, false, false},
        {nullptr, 0, 4, true, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        K30X_BENCH bench(c.settings ? K30xDeviceOf(K30X_K461) : VEK_DEVICE_K461_N1,
                         c.settings ? c.settings : "");
        bench.Set(0x5B54, c.firmware_state);
        ASSERT_EQ(bench.Open(kStorageFlags), VEK_SUCCESS);
        EXPECT_EQ(VekGetFlashAccessMode(bench.Handle), c.mode);
        EXPECT_EQ(bench.Handle->Flash.FlashId == 0xFAFA, c.mode == 0);
        EXPECT_EQ(VekIsFlashModuleSupported(bench.Handle, 15), c.has_modules);
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), c.erases ? VEK_SUCCESS : VEK_NOT_IMPLEMENTED);
        if (c.mode != 2) {
            EXPECT_EQ(DovraModelFlash(bench.Device)[0x4010] == 0xFF, c.erases);
        }
        if (c.settings != nullptr) continue;
        FLASH_BYTES image = Image(2, 1);
        EXPECT_EQ(VekWriteSharedFlashImageEx(bench.Handle, image.data(), image.size(), 0, nullptr),
                  VEK_NOT_IMPLEMENTED);
        EXPECT_EQ(VekWriteSharedFlashImageEx(bench.Handle, image.data(), image.size(), 3, nullptr),
                  VEK_SUCCESS);
        MachineRestart();
        EXPECT_EQ(DovraModelRunningFirmware(bench.Device).size(), 4096u);
    }
}

TEST(K461Flash, IsErasedOverThePinsWhenTheEngineRefuses) {
    K461_BENCH bench("flash_access=open flash=65536");
    DovraModelFailEepromStep(bench.Device, 1);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(DovraModelFailEepromStep(bench.Device, 0));
    EXPECT_EQ(bench.Flash(0, 65536), FLASH_BYTES(65536, 0xFF));
}

TEST(K461Flash, OnlyWritingTakesTheSemaphore) {
    K461_BENCH bench;
    bench.Set(0x5B5C, 1);  // another program's
    EXPECT_EQ(VekAcquireFlashOwnership(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0x5B5C), 1u);
    EXPECT_GE(
        MillisecondsOf([&] { EXPECT_EQ(VekAcquireFlashOwnership(bench.Handle, 1), VEK_TIMEOUT); }),
        8000);
}

TEST(K461Flash, ModulesLieWhereTheirPointersSay) {
    K461_BENCH bench;
    const struct {
        uint16_t firmware, free_area, sectors;
        uint32_t module;
        VEK_STATUS offset_status, size_status;
        uint32_t offset, size;
    } cases[] = {
        {0x8003, 0x8008, 2, 15, VEK_SUCCESS, VEK_SUCCESS, 0x3000, 0x2000},
        {0x8008, 0x3000, 2, 24, VEK_SUCCESS, VEK_SUCCESS, 0x3000, 0x2000},
        {0x8008, 0x8005, 2, 7, VEK_SUCCESS, VEK_SUCCESS, 0x2000, 0x3000},
        {0x8008, 0x8001, 2, 7, VEK_SUCCESS, VEK_SHADOW_RAM_POINTERS_CORRUPT, 0x2000, 0},
        {0xFFFF, 0x8008, 0, 15, VEK_SHADOW_RAM_POINTERS_CORRUPT, VEK_SHADOW_RAM_POINTERS_CORRUPT, 0,
         0},
        {0x8003, 0x8008, 2, 0, VEK_SUCCESS, VEK_SUCCESS, 0, 0x1000},
        {0x8003, 0x8008, 2, 3, VEK_INVALID_PARAMETER, VEK_INVALID_PARAMETER, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.SetPointers(c.firmware, c.free_area, c.sectors);
        uint32_t offset = 0;
        uint32_t size = 0;
        EXPECT_EQ(VekGetFlashModuleOffset(bench.Handle, c.module, &offset), c.offset_status);
        EXPECT_EQ(VekGetFlashModuleSize(bench.Handle, c.module, &size), c.size_status);
        EXPECT_EQ(offset, c.offset);
        EXPECT_EQ(size, c.size);
    }

    std::ranges::copy(K30xPattern(5), DovraModelFlash(bench.Device).end() - 5);
    bench.SetPointers(0x81FF, 0x8008, 1);
    FLASH_BYTES bytes(7);
    EXPECT_EQ(VekReadFlashModule(bench.Handle, 15, 4091, bytes.data(), 7), VEK_SUCCESS);
    EXPECT_EQ(bytes, (FLASH_BYTES{0, 13, 26, 39, 52, 0xFF, 0xFF}));
    EXPECT_EQ(VekReadFlashModule(bench.Handle, 15, 4096, bytes.data(), 1), VEK_INVALID_PARAMETER);
    bench.SetPointers(0x81FF, 0x8008, 2);
    EXPECT_EQ(VekReadFlashModule(bench.Handle, 15, 4091, bytes.data(), 7), VEK_INVALID_PARAMETER);
}

TEST(K461Flash, AnImageIsReadByItsValidBank) {
    K461_BENCH bench;
    FLASH_BYTES image = Image(2, 1);
    uint32_t size = 0;
    const auto find = [&](uint32_t module) -> int64_t {
        uint8_t* data = nullptr;
        const VEK_STATUS status = VekGetModuleFromComboImage(bench.Handle, module, image.data(),
                                                             image.size(), &data, &size);
        return status == VEK_SUCCESS ? data - image.data() : int64_t{status};
    };
    EXPECT_EQ(find(0), 0);
    EXPECT_EQ(find(7), VEK_FLASH_REGION_EMPTY);
    EXPECT_EQ(find(24), VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(size, 0u);
    std::swap_ranges(&image[0], &image[4096], &image[4096]);
    EXPECT_EQ(find(0), 4096);
    EXPECT_EQ(find(15), 0x2000);
    image[4096 + 37] = 0x80;
    EXPECT_EQ(find(0), VEK_FLASH_IMAGE_BAD);
}

TEST(K461Flash, NoWriteReachesTheBanksOrTheRunningFirmware) {
    const FLASH_BYTES data = K30xPattern(0x2001);
    {
        K461_BENCH bench;
        const auto write = [&](uint32_t offset, uint32_t length) {
            return VekWriteFlashRegion(bench.Handle, data.data(), length, offset, nullptr);
        };
        EXPECT_EQ(write(0x1FFF, 1), VEK_FLASH_REGION_PROTECTED);
        EXPECT_EQ(write(0x3FF0, 0x11), VEK_FLASH_REGION_PROTECTED);
        EXPECT_EQ(write(0x5FFF, 1), VEK_FLASH_REGION_PROTECTED);
        const FLASH_BYTES rest = bench.Flash(0x3000, 0xFF0);
        EXPECT_EQ(write(0x3FF0, 0x10), VEK_SUCCESS);
        EXPECT_EQ(bench.Flash(0x3000, 0xFF0), rest);
        EXPECT_EQ(write(0x6000, 1), VEK_SUCCESS);
    }
    K461_BENCH bench("flash_access=open");
    FLASH_BYTES firmware = Firmware(2);
    FLASH_BYTES rom = data;
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 7, rom.data(), 0x2001),
              VEK_FLASH_REGION_PROTECTED);
    const FLASH_BYTES banks = bench.Flash(0, 0x3000);
    for (const uint32_t length : {0x80, 0x1001}) {  // it is less than a bank, or more
        EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 0, rom.data(), length), VEK_FLASH_IMAGE_BAD);
        EXPECT_EQ(bench.Flash(0, 0x3000), banks);
    }
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 15, firmware.data(), 0x2000), VEK_SUCCESS);
    for (const uint16_t free_area : {bench.Pointers()[0], uint16_t{0}}) {
        DovraModelSetShadowWord(bench.Device, 0x40, free_area);
        EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 15, rom.data(), 8),
                  VEK_FLASH_REGION_PROTECTED);
    }
    EXPECT_EQ(bench.Running(), firmware);
}

TEST(K461Flash, AnUpdateAtAnOffsetKeepsTheRestOfTheModule) {
    K461_BENCH bench;
    FLASH_BYTES rom = K30xPattern(0x2000);
    FLASH_BYTES patch(4, 0xEE);
    ASSERT_EQ(VekUpdateFlashModule(bench.Handle, 7, rom.data(), 0x2000), VEK_SUCCESS);
    EXPECT_EQ(_VekK461UpdateFlashModule(bench.Handle, 7, 4, patch.data(), 4),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekK461UpdateFlashModule(bench.Handle, 7, 3, patch.data(), 4), VEK_SUCCESS);
    std::ranges::copy(patch, &rom[3]);
    EXPECT_EQ(bench.Flash(0x2000, 0x2000), rom);
}

TEST(K461Update, PutsTheFirmwareWhereItLeavesTheRunningOneAlone) {
    const struct {
        const char* what;
        uint32_t firmware_sector, sectors;
        NVM_WORDS pointers;
        std::vector<uint64_t> progress;
        const char* settings = "";
    } cases[] = {
        {"the same layout", 4, 2, {0x8006, 0x8004, 2}, {0, 30, 70, 100}},
        {"before it", 3, 1, {0x8003, 0x8004, 1}, {0, 30, 70, 100}},
        {"it reaches into the first area", 5, 2, {0x8007, 0x8005, 2}, {0, 40, 70, 100}},
        {"behind it", 6, 1, {0x8006, 0x8007, 1}, {0, 40, 70, 100}},
        {"no option ROM", 2, 3, {0x8006, 0x8002, 3}, {0, 30, 70, 100}},
        {"no room for one", 4, 2, {0x8004, 0x8006, 2}, {0, 30, 70, 100}, "flash=1048576"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K461_BENCH bench(c.settings);
        const FLASH_BYTES address = bench.Address();
        FLASH_BYTES image = Image(c.firmware_sector, c.sectors);
        ASSERT_EQ(bench.Write(image), VEK_SUCCESS);
        std::vector<uint64_t> progress = RecordedProgress();
        progress.erase(std::unique(progress.begin(), progress.end()), progress.end());
        EXPECT_EQ(progress, c.progress);

        bench.Close();
        MachineRestart();
        bench.OpenAndDetect();
        EXPECT_EQ(bench.Pointers(), c.pointers);
        EXPECT_EQ(bench.Running(), Firmware(c.sectors));
        EXPECT_EQ(bench.Address(), address);
        EXPECT_EQ(bench.Read(7, 1)[0], 0x7707);
        EXPECT_EQ(VekVerifyNvm(bench.Handle, image.data(), image.size(), nullptr, nullptr, nullptr),
                  VEK_SUCCESS);
    }
}

TEST(K461Update, TakesTurnsBetweenTwoAreasAlsoForWhoOwnsTheFlash) {
    K461_BENCH bench;
    for (uint16_t update = 1; update <= 4; ++update) {
        SCOPED_TRACE(update);
        FLASH_BYTES firmware = Firmware(2, update);
        if (update > 2) (void)VekAcquireFlashOwnership(bench.Handle, 1);
        EXPECT_EQ(VekWriteEeprom16(bench.Handle, 7, update), VEK_SUCCESS);
        EXPECT_EQ(bench.Read(7, 1)[0], update);
        ASSERT_EQ(VekUpdateFlashModule(bench.Handle, 15, firmware.data(), firmware.size()),
                  VEK_SUCCESS);
        EXPECT_EQ(bench.Running(), firmware);
        EXPECT_EQ(bench.Pointers(),
                  (update % 2 != 0 ? NVM_WORDS{0x8006, 0x8004, 2} : NVM_WORDS{0x8004, 0x8006, 2}));
        EXPECT_EQ(bench.Register(0x5B5C) != 0, update > 2);
        (void)VekReleaseFlashOwnership(bench.Handle);
        EXPECT_EQ(bench.Register(0x5B5C), 0u);
    }
}

TEST(K461Update, AFailedStepLeavesAWayForTheNextOne) {
    FAILURE_PLAN plan = NvmSteps(19);
    plan.StrideFrom = 60;  // the free area's pointer is among them; later ones seal the words
    FailEachStep(plan, [](FAILING_STEP& step) {
        K461_BENCH bench;
        FLASH_BYTES firmware = Firmware(2, 1);
        step.Arm();
        (void)VekUpdateFlashModule(bench.Handle, 15, firmware.data(), firmware.size());
        step.Disarm();
        bench.Close();
        MachineRestart();
        bench.OpenAndDetect();
        firmware = Firmware(2, 2);
        EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 15, firmware.data(), firmware.size()),
                  VEK_SUCCESS);
    });
}

TEST(K461Update, OneWhoseStartIsLostIsStartedAgain) {
    uint32_t start = 0;  // the number of that write
    for (const bool is_lost : {false, true}) {
        K461_BENCH bench;
        FLASH_BYTES firmware = Firmware(2, 1);
        MachineClearLog();
        MachineFail(MACHINE_WRITE, start);
        EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 15, firmware.data(), firmware.size()),
                  VEK_SUCCESS);
        EXPECT_EQ(MachineFailed(), is_lost);
        MachineFail(MACHINE_WRITE, 0);
        EXPECT_EQ(bench.Running(), firmware);
        const std::vector<uint64_t> writes = LOG_VIEW().Writes().Places();
        EXPECT_EQ(std::ranges::count(writes, 0x1'2108), is_lost ? 2 : 1);
        start = std::ranges::find(writes, 0x1'2108) - writes.begin() + 1;
    }
}

TEST(K461Update, OneThatIsRefusedOrRejectedChangesNoPointer) {
    const struct {
        VEK_STATUS status;
        void (*spoil)(K461_BENCH& bench, FLASH_BYTES& image);
    } cases[] = {
        {VEK_IMAGE_AUTHENTICATION_FAILED, [](auto&, auto& image) { image.back() ^= 1; }},
        {VEK_FIRMWARE_AUTHENTICATION_FAILED, [](auto& bench, auto&) { bench.Set(0x1'2108, 0); }},
        {VEK_FIRMWARE_AUTHENTICATION_FAILED,
         [](auto& bench, auto&) { ModelForceBits(bench.Device, 0x10, 1 << 26, 0); }},
        {VEK_FLASH_TOO_SMALL, [](auto&, auto& image) { SetImageWord(image, 0x1000 + 41, 0x8001); }},
        {VEK_FIRMWARE_AUTHENTICATION_TIMEOUT,
         [](auto& bench, auto&) { DovraModelSetAuthenticationTime(bench.Device, 5'300'000); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K461_BENCH bench("flash=65536");
        FLASH_BYTES image = Image(2, 3);
        c.spoil(bench, image);
        EXPECT_EQ(bench.Write(image), c.status);
        const uint16_t free_area =
            c.status == VEK_FIRMWARE_AUTHENTICATION_TIMEOUT ? 0x8005 : 0x8004;
        EXPECT_EQ(bench.Pointers(), (NVM_WORDS{0x8002, free_area, 2}));
        EXPECT_EQ(bench.Running(), Firmware(2, 0));
    }
}

TEST(K461Update, AfterAnyFailedStepAWholeFirmwareRuns) {
    FAILURE_PLAN plan = NvmSteps(499);
    plan.StrideFrom = 64;
    uint32_t reported = 0;
    FailEachStep(plan, [&](FAILING_STEP& step) {
        K461_BENCH bench("flash=65536 flash_access=open");
        const FLASH_BYTES address = bench.Address();
        FLASH_BYTES image = Image(2, 1);
        step.Arm();
        const VEK_STATUS status = bench.Write(image);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        reported += status != VEK_SUCCESS;
        EXPECT_EQ(bench.Register(0x5B5C), 0u);
        EXPECT_EQ(bench.Address(), address);
        for (const bool after_restart : {false, true}) {
            if (after_restart) MachineRestart();
            const FLASH_BYTES running = bench.Running();
            EXPECT_TRUE(running == Firmware(1) || (running == Firmware(2, 0) && status != 0));
            if (status == VEK_SUCCESS) {
                EXPECT_EQ(DovraModelShadowWord(bench.Device, 7), 0x7707);
            }
        }
    });
    EXPECT_GT(reported, 30u);
}

// Else the next update could write into that one's end.
TEST(K461Update, TheFlashKnowsTheSizeOfTheFirmwareThatRuns) {
    for (const bool in_image : {false, true}) {
        K461_BENCH bench("flash=65536");
        FLASH_BYTES firmware = Firmware(3);
        FLASH_BYTES image = Image(2, 3);
        SetImageWord(image, 0x12, 0x8000);  // the image has no valid shadow RAM
        EXPECT_EQ(in_image ? bench.Write(image)
                           : VekUpdateFlashModule(bench.Handle, 15, firmware.data(), 0x3000),
                  in_image ? VEK_FLASH_IMAGE_BAD : VEK_SUCCESS);
        bench.Close();
        MachineRestart();
        bench.OpenAndDetect();
        EXPECT_EQ(bench.Running(), firmware);
        EXPECT_EQ(bench.Pointers(),
                  in_image ? (NVM_WORDS{0x8005, 0x8002, 3}) : (NVM_WORDS{0x8004, 0x8002, 3}));
    }
}

TEST(K461Verify, NamesTheFirstDifferenceAndLeavesOutTheAdaptersOwnWords) {
    K461_BENCH bench;
    DovraModelSetShadowWord(bench.Device, 0x2F, 0x100);
    DovraModelSetShadowWord(bench.Device, 0x37, 0x400);
    const struct {
        uint32_t offset;
        VEK_STATUS status;
    } cases[] = {
        {2 * 0x31, VEK_SUCCESS},         {2 * 0x32, VEK_FLASH_READ_FAILED},
        {2 * 0x2FF + 1, VEK_SUCCESS},    {2 * 0x300, VEK_FLASH_READ_FAILED},
        {2 * 0x402, VEK_SUCCESS},        {0x2001, VEK_INVALID_PARAMETER},
        {0x5FFF, VEK_INVALID_PARAMETER},
    };
    for (const auto& c : cases) {
        FLASH_BYTES image = bench.Flash(0, 0x6000);
        image[c.offset] ^= 1;
        uint32_t mismatch = 0;
        EXPECT_EQ(VekVerifyFlash(bench.Handle, 0, image.data(), 0x6000, &mismatch, nullptr),
                  c.status);
        EXPECT_EQ(mismatch, c.status == VEK_SUCCESS ? 0 : c.offset);
    }
    for (const uint32_t length : {1, 37, 0x800, 0x2800, 0x5FFF}) {
        FLASH_BYTES image = bench.Flash(0, length);
        EXPECT_EQ(VekVerifyFlash(bench.Handle, 0, image.data(), length, nullptr, RecordProgress),
                  VEK_FLASH_IMAGE_BAD);
    }
}

TEST(K461Update, AnyImageAndAnyPointersLeaveAWholeFirmware) {
    std::mt19937 random(2);
    const auto any_pointer = [&]() -> uint16_t {
        const uint16_t odd[] = {0, 0xFFFF, 0xFFFE, 0x2345, 0x81FF, 0x8200};
        return random() % 5 == 0 ? odd[random() % 6] : 0x8000 + random() % 7;
    };
    K461_BENCH bench("flash_access=open");
    const FLASH_BYTES firmware = bench.Running();
    for (uint32_t round = 0; round < 120; ++round) {
        SCOPED_TRACE(round);
        FLASH_BYTES image = Image(5, 1);
        image[0x5010] ^= 1;
        SetImageWord(image, 0x10, any_pointer());
        SetImageWord(image, 0x40, any_pointer());
        SetImageWord(image, 0x41, random() % 6 == 0 ? any_pointer() : 1);
        if (random() % 4 == 0) image = {image.begin(), image.begin() + 1 + random() % 0x5FFF};
        bench.SetPointers(0x8004, any_pointer(), 2);
        (void)bench.Write(image, random() % 2 * 4);
        ASSERT_EQ(bench.Running(), firmware);

        bench.SetPointers(any_pointer(), any_pointer(), any_pointer());
        uint8_t bytes[9];
        (void)VekReadFlashModule(bench.Handle, 15, random() % 0x1000'0000, bytes, sizeof bytes);
        EXPECT_NE(VekVerifyNvm(bench.Handle, image.data(), image.size(), nullptr, nullptr, nullptr),
                  VEK_SUCCESS);
    }
}

TEST(K461Flash, SavesOnlyAnAddressThatIsOne) {
    K461_BENCH bench;
    FLASH_BYTES saved(6, 7);
    EXPECT_EQ(_VekK461SaveMacAddress(bench.Handle, saved.data(), 5), VEK_SUCCESS);
    EXPECT_EQ(saved[0], 7);
    EXPECT_EQ(_VekK461SaveMacAddress(bench.Handle, saved.data(), 6), VEK_SUCCESS);
    for (uint32_t word = 0; word < 3; ++word) DovraModelSetShadowWord(bench.Device, word, 0xFFFF);
    EXPECT_EQ(_VekK461SaveMacAddress(bench.Handle, saved.data(), 6), VEK_SUCCESS);
    EXPECT_EQ(saved, (FLASH_BYTES{0x02, 0x54, 0x56, 3, 0, 0}));
}

}  // namespace
