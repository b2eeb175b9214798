// Identification and the ways to a flash of the adapter's own.
#include <gtest/gtest.h>

#include <algorithm>

#include "module0/eeprom/k30x_storage_fixture.h"
#include "module0/flash/k30x_flash_access.h"
#include "module0/flash/k30x_flash_identification.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint32_t KB = 1024;

bool IsErased(const FLASH_BYTES& bytes) {
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0xFF; });
}

TEST(K30xFlash, EveryKindIsFoundWrittenVerifiedAndErased) {
    const struct {
        VEK_MAC_TYPE index;
        const char* settings;
        VEK_INIT_FLAGS flags;
        uint16_t id;
        uint32_t size;
    } cases[] = {
        {K30X_K302, "flash=65536", 0, 0xBFD4, 64 * KB},
        {K30X_K305, "flash=65536", VEK_INIT_FLASH_BY_PORTS, 0xBFD4, 64 * KB},
        {K30X_K300, "flash=131072", 0, 0xEF40, 128 * KB},
        {K30X_K301, "flash=1048576", 0, 0xEF40, 512 * KB},
        {K30X_K361, "flash=262144", VEK_INIT_FLASH_BY_PORTS, 0xEF40, 256 * KB},
        {K30X_K390, "flash=131072", 0, 0xEF40, 128 * KB},
        {K30X_K366, "flash=2097152 flash_id=0xBF4100", 0, 0xBF41, 2048 * KB},
        {K30X_K330, "flash=65536", 0, 0xEF40, 64 * KB},
        {K30X_K475, "flash=524288", 0, 0xEF40, 512 * KB},
        {K30X_K461, "flash=131072 flash_access=open", 0, 0xEF40, 128 * KB},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_STORAGE_BENCH bench(c.index, c.settings, false);
        DovraModelSerialFlash(bench.Device).ChipEraseTime = 20'000;
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH | c.flags), VEK_SUCCESS);
        VEK_FLASH_INFO info = {};
        ASSERT_EQ(VekGetFlashInformation(bench.Handle, &info), VEK_SUCCESS);
        EXPECT_EQ(info.FlashId, c.id);
        EXPECT_EQ(info.FlashSize, c.size);
        EXPECT_EQ(info.FlashDeviceSize, DovraModelFlash(bench.Device).size());
        void* window = nullptr;
        EXPECT_EQ(VekMapFlash(bench.Handle, &window, nullptr),
                  c.index == K30X_K461 ? VEK_NO_FLASH : VEK_SUCCESS);

        DovraModelFlash(bench.Device)[9] = 0;
        FLASH_BYTES image = K30xPattern(300);
        ASSERT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 300, nullptr), VEK_SUCCESS);
        EXPECT_EQ(bench.Flash(0, 300), image);
        uint32_t dword = 0;
        uint16_t word = 0;
        EXPECT_EQ(VekReadFlash32(bench.Handle, 4, &dword), VEK_SUCCESS);
        EXPECT_EQ(VekReadFlash16(bench.Handle, 6, &word), VEK_SUCCESS);
        EXPECT_EQ(dword, 0x5B4E'4134u);
        EXPECT_EQ(word, 0x5B4E);
        EXPECT_EQ(VekVerifyFlash(bench.Handle, 0, image.data(), 300, nullptr, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
        EXPECT_TRUE(IsErased(bench.Flash(0, 300)));
        if (c.id != 0xBFD4) {  // to a parallel part these are commands
            ASSERT_EQ(VekFlashWriteEnable(bench.Handle), VEK_SUCCESS);
            EXPECT_EQ(VekWriteFlash8(bench.Handle, 0x40, 0x12), VEK_SUCCESS);
            EXPECT_EQ(VekWriteFlash8(bench.Handle, 0x41, 0x34), VEK_SUCCESS);
            EXPECT_EQ(bench.Flash(0x40, 2), (FLASH_BYTES{0x12, 0x34}));
            ASSERT_EQ(VekFlashWriteDisable(bench.Handle), VEK_SUCCESS);
        }
        if (c.index != K30X_K461) {
            EXPECT_EQ(bench.Register(0x10) & 0x30, 0x10u);
        }
    }
}

TEST(K30xFlash, IsAbsentWhereNothingShowsIt) {
    const struct {
        VEK_MAC_TYPE index;
        const char* settings;
        VEK_INIT_FLAGS flags;
        uint16_t id;
    } cases[] = {
        {K30X_K361, "", kStorageFlags, 0},
        {K30X_K361, "flash=65536", VEK_INIT_SHADOW_RAM, 0xFFFF},
        {K30X_K361, "flash=65536 flash_id=0x123456", kStorageFlags, 0},
        {K30X_K363, "flash=65536", kStorageFlags, 0},
        {K30X_K366, "", kStorageFlags, 0},
        {K30X_K475, "flash=65536", kStorageFlags | VEK_INIT_REGISTERS_BY_CONFIG_SPACE, 0},
        {K30X_K476, "flash=65536", kStorageFlags, 0xFFFF},
        {K30X_K461, "flash=0", kStorageFlags, 0xFFFF},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.index << " " << c.settings);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), c.settings, c.flags);
        VEK_FLASH_INFO info = {};
        void* window = nullptr;
        uint8_t byte = 0;
        EXPECT_EQ(VekGetFlashInformation(bench.Handle, &info), VEK_NO_FLASH);
        EXPECT_EQ(info.FlashId, c.id);
        EXPECT_EQ(info.FlashSize, 0u);
        EXPECT_EQ(VekMapFlash(bench.Handle, &window, nullptr), VEK_NO_FLASH);
        EXPECT_NE(VekReadFlash8(bench.Handle, 0, &byte), VEK_SUCCESS);
    }
}

TEST(K30xFlash, AMappingThatFailsLeavesNothingAndIsTriedAgain) {
    K30X_STORAGE_BENCH bench(K30X_K302, "flash=65536", false);
    ASSERT_EQ(bench.Open(VEK_INIT_SHADOW_RAM), VEK_SUCCESS);
    bench.Handle->InitFlags |= VEK_INIT_FLASH;
    MachineFail(MACHINE_REQUEST, 1);
    uint32_t size = 7;
    EXPECT_EQ(VekGetFlashSize(bench.Handle, &size), VEK_NO_FLASH);
    EXPECT_EQ(size, 0u);
    EXPECT_EQ(VekGetFlashSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 64 * KB);
}

TEST(K30xFlash, TheControllerAndTheEepromLimitItsSize) {
    K30X_STORAGE_BENCH bench(K30X_K475, "flash=1048576", false);
    bench.Set(0x5BFC, 0x300);
    bench.SetWord(0x28, 2 << 1);
    ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
    EXPECT_EQ(bench.Handle->Flash.FlashSize, 0x6'0000u);
    EXPECT_EQ(bench.Register(0x103C), 0x20C7u);
    EXPECT_EQ(VekGetEepromFlashSize(bench.Handle), 0x2'0000u);
    bench.SetWord(0x28, 2 << 1 | 1);
    EXPECT_EQ(VekGetEepromFlashSize(bench.Handle), 0x4'0000u);
    DovraModelSetEepromWord(bench.Device, 7, 0xBAD);
    EXPECT_EQ(VekGetEepromFlashSize(bench.Handle), 0x1'0000u);
}

TEST(K30xFlash, APartThatHidesIsKnownByItsOpcodesOrByTrial) {
    const struct {
        const char* settings;
        bool valid;
        uint16_t id;
        uint32_t size;
        VEK_STATUS erased;
    } cases[] = {
        {"flash_access=hidden flash_id=0x9D7F13", true, 0x9D86, 128 * KB, VEK_SUCCESS},
        {"flash_access=hidden flash_id=0xBF2500", true, 0xBF86, 128 * KB, VEK_SUCCESS},
        {"flash_access=shared flash_id=0x204000", true, 0x2000, 512 * KB, VEK_FLASH_WRITE_FAILED},
        {"flash_access=hidden flash_id=0xBF2500", false, 0xBF86, 1024 * KB, VEK_SUCCESS},
        {"flash_access=hidden flash_id=0x9D7F13", false, 0x9D86, 1024 * KB, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.settings << " " << c.valid);
        K30X_STORAGE_BENCH bench(K30X_K363, std::string("nvm=flash ") + c.settings, false);
        if (!c.valid) ModelForceBits(bench.Device, 0x10, 0x100, 0);
        const FLASH_BYTES before = bench.Flash(0, 8192);
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);  // this alone allows no trial
        EXPECT_EQ(bench.Handle->Flash.FlashSize, c.valid ? c.size : 0);
        EXPECT_EQ(bench.Flash(0, 8192), before);
        bench.OpenAndDetect();
        EXPECT_EQ(bench.Handle->Flash.FlashId, c.id);
        EXPECT_EQ(bench.Handle->Flash.FlashSize, c.size);
        EXPECT_EQ(bench.Words(0, 1)[0], c.valid ? 0x5402 : 0x8888);
        MACHINE_SERIAL_FLASH& part = DovraModelSerialFlash(bench.Device);
        part.ChipEraseTime = 8'000'000;
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), c.erased);
        EXPECT_FALSE(MachineSerialFlashBusy(&part));
        EXPECT_EQ(IsErased(bench.Flash(0, 128)), c.erased == VEK_SUCCESS);
    }
}

TEST(K30xFlash, AK364KeepsItsNvm) {
    K30X_STORAGE_BENCH bench(K30X_K364, "nvm=flash flash=16384");
    const FLASH_BYTES nvm = bench.Flash(0, 8192);
    FLASH_BYTES image = K30xPattern(8193);
    for (const uint32_t length : {8193u, UINT32_MAX - 8000}) {
        EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), length, nullptr),
                  VEK_FLASH_IMAGE_BAD);
    }
    image.pop_back();
    ASSERT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 8192, nullptr), VEK_SUCCESS);
    EXPECT_EQ(bench.Flash(8192, 8192), image);
    image.insert(image.begin(), 8192, 0);
    EXPECT_EQ(VekVerifyFlash(bench.Handle, 0, image.data(), 16384, nullptr, nullptr), VEK_SUCCESS);

    bench.Handle->Flash.FlashSize = 8000;  // so that reading the NVM fails
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 1, nullptr), VEK_FLASH_READ_FAILED);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_NO_FLASH);
    bench.Handle->Flash.FlashSize = 16384;
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(IsErased(bench.Flash(8192, 8192)));
    EXPECT_EQ(bench.Flash(0, 8192), nvm);
}

TEST(K30xFlash, AK364WhosePartErasesOnlyBlocksIsNotErased) {
    K30X_STORAGE_BENCH bench(K30X_K364, "nvm=flash flash_id=0x202011");
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_FLASH_INDEX_BAD);
    EXPECT_EQ(bench.Words(0, 1)[0], 0x5402);
}

TEST(K30xFlash, AK364WhoseOpcodesCannotBeReadKeepsItsNvm) {
    K30X_STORAGE_BENCH bench(K30X_K364, "nvm=flash flash_id=0x207F11", false);  // an unknown part
    ModelForceBits(bench.Device, 0x103C, UINT32_MAX, UINT32_MAX);
    bench.OpenAndDetect();
    const NVM_WORDS before = bench.Words(0x10, 3);
    (void)VekEraseFlashRegion(bench.Handle, 8192, 4096);
    EXPECT_EQ(bench.Words(0x10, 3), before);
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Words(0x10, 3), before);
}

TEST(K30xFlash, AFailedAccessErasesNoMoreThanTheImageNeeds) {
    for (const MACHINE_EVENT event : {MACHINE_READ, MACHINE_WRITE}) {
        K30X_STORAGE_BENCH bench(K30X_K366, "flash=65536");
        const std::span<uint8_t> flash = DovraModelFlash(bench.Device);
        DovraModelSerialFlash(bench.Device).EraseTime = 100;
        FailEachStep({.Event = event, .Stride = 3, .StrideFrom = 12}, [&](FAILING_STEP& step) {
            flash[1] = flash[0x8000] = 0;
            FLASH_BYTES image = K30xPattern(4, 1);
            step.Arm();
            const VEK_STATUS status = VekWriteFlashImage(bench.Handle, image.data(), 4, nullptr);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            EXPECT_EQ(flash[0x8000], 0);
            EXPECT_EQ(status == VEK_SUCCESS, bench.Flash(0, 4) == image);
        });
    }
}

TEST(K30xFlash, TheControllersEraseEndsAndRestoresTheWriteEnable) {
    K30X_STORAGE_BENCH bench(K30X_K365, "flash=65536");
    ModelForceBits(bench.Device, 0x1C, 0x4000'0000, 0x4000'0000);
    EXPECT_NEAR(MillisecondsOf(
                    [&] { EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_FLASH_WRITE_FAILED); }),
                100'000, 500);
    EXPECT_EQ(bench.Register(0x10) & 0x30, 0x10u);
}

TEST(K30xFlash, NeedsAnIoResourceToUseOne) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K361), "flash=65536 ports=0",
                          kStorageFlags | VEK_INIT_FLASH_BY_PORTS);
    uint8_t byte = 0;
    MachineClearLog();
    EXPECT_EQ(VekReadFlash8(bench.Handle, 0, &byte), VEK_IO_FAILURE);
    EXPECT_EQ(VekWriteFlash32(bench.Handle, 0, 0), VEK_IO_FAILURE);
    EXPECT_EQ(LOG_VIEW().Text(), "");
}

TEST(K30xFlash, AnImageBlockGetsItsChecksum) {
    FLASH_BYTES block(128, 0x01);
    EXPECT_EQ(_VekK30xSetImageChecksum(block.data()), VEK_SUCCESS);
    EXPECT_EQ(FLASH_BYTES(block.end() - 3, block.end()), (FLASH_BYTES{0x01, 0x7B, 0x7B}));
}

}  // namespace
