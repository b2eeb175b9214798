#include "module7/qelt_spi_flash.h"

#include <gtest/gtest.h>

#include "module7/qelt_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t MB = 1 << 20;

TEST(QeltFlashSize, ComesFromPartAndWindow) {
    const struct {
        const char* settings;
        uint32_t usable, physical;
        bool mapped;
    } cases[] = {
        {"window=5", 2 * MB, 2 * MB, true},
        {"window=none", 0, 0, false},
        {"blank=1", 4 * MB, 4 * MB, true},
        {"blank=1 flash=8 window=none", 8 * MB, 8 * MB, false},
        {"blank=1 flash=2 window=4", MB, 2 * MB, true},
        {"debug=1 flash=2 window=4", 2 * MB, 2 * MB, true},
        {"debug=1 flash=1 window=none", MB, MB, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        QELT_OPEN_BENCH bench(c.settings);
        uint32_t size = 1;
        EXPECT_EQ(VekGetFlashSize(bench.Handle, &size), VEK_SUCCESS);
        EXPECT_EQ(size, c.usable);
        EXPECT_EQ(bench.Handle->Flash.FlashDeviceSize, c.physical);
        EXPECT_EQ(bench.Handle->Flash.FlashWindow != nullptr, c.mapped);
        EXPECT_EQ(bench.Handle->Flash.FlashId, 0xFAFA);
    }
}

TEST(QeltFlashSize, APartThatNeverAnswersIsNeitherReadNorErased) {
    QELT_OPEN_BENCH bench("debug=1");
    ModelForceBits(bench.Device, 0xB7024, 1u << 31, 1u << 31);
    uint8_t image[4] = {};
    uint32_t length = sizeof image;
    EXPECT_EQ(VekReadFlashImage(bench.Handle, image, &length, nullptr), VEK_NO_FLASH);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_NO_FLASH);
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image, 4, nullptr), VEK_FLASH_IMAGE_BAD);
}

TEST(QeltSpi, SendsTheControllersSequences) {
    QELT_OPEN_BENCH bench("blank=1");
    uint32_t data[33] = {0x1122'3344, 0x5566'7788};
    MachineClearLog();
    for (const uint32_t length : {6, 128}) {
        EXPECT_EQ(_VekQeltSpiReadFlash(bench.Handle, 0, data, length), VEK_INVALID_PARAMETER);
        EXPECT_EQ(_VekQeltSpiWriteFlash(bench.Handle, 0, data, length), VEK_INVALID_PARAMETER);
    }
    for (const uint32_t sector : {1024, 0x10'0000}) {
        EXPECT_EQ(_VekQeltSpiEraseFlashSector(bench.Handle, sector), VEK_INVALID_PARAMETER);
    }
    EXPECT_EQ(_VekQeltSpiEraseFlashSector(bench.Handle, 2), VEK_SUCCESS);
    EXPECT_EQ(_VekQeltSpiWriteFlash(bench.Handle, 0x2004, data, 8), VEK_SUCCESS);
    EXPECT_EQ(_VekQeltSpiReadFlash(bench.Handle, 0x2008, data, 8), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Text(),
              "wB70F4=41000 wB70F8=2000 wB70FC=10 wB7020=C0000003 "
              "wB70F4=21000 wB70F8=2004 wB70FC=8 wB7100=11223344 wB7100=55667788 wB7020=C0000003 "
              "wB70F4=11000 wB70F8=2008 wB70FC=8 wB7020=80000203");
    EXPECT_EQ(std::pair(data[0], data[1]), std::pair(0x5566'7788u, ~0u));
    uint8_t byte = 0;
    EXPECT_EQ(VekReadFlash8(bench.Handle, 0x2005, &byte), VEK_SUCCESS);
    EXPECT_EQ(byte, 0x33);

    const BYTE_LIST sector = QeltTestBytes(4096);
    EXPECT_EQ(_VekQeltSpiWriteFlashSector(bench.Handle, 0x21, sector.data(), 4095),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekQeltSpiWriteFlashSector(bench.Handle, 0x21, sector.data(), 4096), VEK_SUCCESS);
    EXPECT_EQ(bench.Flash(0x2'1000, 4096), sector);
}

TEST(QeltSpi, ReportsWhatTheControllerSays) {
    const struct {
        uint32_t reg, bit, read, write, erase;
    } cases[] = {
        {0xB7020, 31, 0xC86A2014, 0xC86A2014, 0xC86A2025},
        {0xB7024, 31, 0xC86A2052, 0xC86A2051, 0xC86A2025},
        {0xB7024, 30, 0xC86A2052, 0xC86A2051, 0},
    };
    for (const auto& c : cases) {
        QELT_OPEN_BENCH bench("blank=1");
        ModelForceBits(bench.Device, c.reg, 1u << c.bit, 1u << c.bit);
        uint32_t value = 0;
        EXPECT_EQ(VekReadFlash32(bench.Handle, 0, &value), c.read);
        EXPECT_EQ(_VekQeltSpiWriteFlash32(bench.Handle, 0, 0), c.write);
        EXPECT_EQ(_VekQeltSpiEraseFlashSector(bench.Handle, 0), c.erase);
    }
}

TEST(QeltSpiImage, ReplacesTheFlashAlsoBeyondTheWindow) {
    QELT_OPEN_BENCH bench("blank=1 flash=1 window=1");
    BYTE_LIST image(MB + 1, 0xFF);
    const BYTE_LIST before = bench.Flash(0, MB);
    for (const uint32_t length : {0u, MB + 1}) {
        EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), length, nullptr),
                  VEK_FLASH_IMAGE_BAD);
    }
    EXPECT_TRUE(bench.Flash(0, MB) == before);

    // It ends within a dword, and in module 7, which the window of 128 KB does not show.
    BYTE_LIST ragged(0x2'0006, 0xFF);
    ragged[0] = ragged[0x2'0001] = ragged[0x2'0005] = 0x5A;
    MachineClearLog();
    ASSERT_EQ(VekWriteFlashImage(bench.Handle, ragged.data(), 0x2'0006, RecordProgress),
              VEK_SUCCESS);
    ragged.resize(0x2'1000, 0xFF);
    EXPECT_TRUE(bench.Flash(0, 0x2'1000) == ragged);
    EXPECT_EQ(LoggedWritesTo(0xB7100),
              (std::vector<uint32_t>{0xFFFF'5AFF, 0xFFFF'5AFF, 0xFFFF'FF5A}));
    EXPECT_EQ(RecordedProgress(),
              (std::vector<uint64_t>{0, 7, 15, 22, 30, 38, 45, 53, 61, 68, 76, 83, 91, 99, 100}));
    EXPECT_FALSE(bench.OwnsFlash());
}

TEST(QeltSpiImage, AFailureIsReturnedWithTheOwnership) {
    QELT_OPEN_BENCH bench("blank=1 flash=1");
    uint8_t image[8] = {};
    ModelForceBits(bench.Device, 0xB7024, 1u << 31, 1u << 31);
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image, 8, nullptr), VEK_FLASH_ERASE_FAILED);
    EXPECT_FALSE(bench.OwnsFlash());
    MachineClearLog();
    EXPECT_EQ(VekWriteFlashImageEx(bench.Handle, image, 8, VEK_FLASH_SKIP_ERASE, nullptr),
              VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(LoggedWritesTo(0xB70F8), std::vector<uint32_t>(4, 4));
    EXPECT_FALSE(bench.OwnsFlash());
}

TEST(QeltSpiImage, AnUnfinishedOneCanBeWrittenAgainAfterAPowerCut) {
    QELT_BENCH bench("flash=1");
    BYTE_LIST image = bench.Flash(0, 0x2'0008);
    image[0x2'0004] = 0x5A;
    std::ranges::fill(QeltModelFlash(bench.Device), 0xFF);
    MachineRestart();
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    bench.Handle->Table.WriteMacRegister32 = [](VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                                uint32_t value) {
        if (offset == 0xB70F8 && value == 0x2'0004) return VEK_IO_FAILURE;
        return _VekQeltWriteMacRegister32(handle, offset, value);
    };
    const auto write = [&] {
        return VekWriteFlashImage(bench.Handle, image.data(), 0x2'0008, nullptr);
    };
    EXPECT_EQ(write(), VEK_FLASH_WRITE_FAILED);
    bench.Close();
    MachineRestart();
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    EXPECT_EQ(write(), VEK_SUCCESS);
    EXPECT_TRUE(bench.Flash(0, 0x2'0008) == image);
}

// A register that reads all ones shows a busy controller or an error. Only an erase is not tried
// again.
TEST(QeltSpiImage, IsCompleteOrReportsAFailure) {
    const struct {
        MACHINE_EVENT event;
        const char* mode;
        uint32_t failures;  // of the 16 sectors: the result, or one of four written registers
    } cases[] = {{MACHINE_READ, "", 16}, {MACHINE_REQUEST, kDriverMode, 64}};
    for (const auto& c : cases) {
        QELT_OPEN_BENCH bench("blank=1 flash=1 window=0", c.mode);
        BYTE_LIST image = QeltTestBytes(12);
        BYTE_LIST expected = image;
        expected.resize(0x1'0000, 0xFF);
        uint32_t failures = 0;
        FailEachStep({c.event}, [&](FAILING_STEP& step) {
            std::ranges::fill(QeltModelFlash(bench.Device).first(0x1'0000), 0);
            step.Arm();
            const VEK_STATUS status = VekWriteFlashImage(bench.Handle, image.data(), 12, nullptr);
            step.Disarm();
            failures += status == VEK_FLASH_ERASE_FAILED;
            EXPECT_EQ(bench.Flash(0, 0x1'0000) == expected, status == VEK_SUCCESS);
            EXPECT_FALSE(bench.OwnsFlash());
        });
        EXPECT_EQ(failures, c.failures);
    }
}

TEST(QeltFlashImage, IsReadInEveryMode) {
    for (const char* settings : {"window=0", "window=0 blank=1"}) {
        QELT_OPEN_BENCH bench(settings);
        BYTE_LIST image(0x1'0000);
        uint32_t length = 0xFFFF;
        EXPECT_EQ(VekReadFlashImage(bench.Handle, image.data(), &length, nullptr),
                  VEK_NOT_ENOUGH_SPACE);
        ASSERT_EQ(length, 0x1'0000u);
        const auto read = [&] {
            EXPECT_EQ(VekReadFlashImage(bench.Handle, image.data(), &length, RecordProgress),
                      VEK_SUCCESS);
        };
        EXPECT_LT(MillisecondsOf(read), 1'100u);
        EXPECT_TRUE(image == bench.Flash(0, length));
        EXPECT_EQ(RecordedProgress(), (std::vector<uint64_t>{0, 15, 30, 45, 61, 76, 91}));
        MachineFail(MACHINE_COMMAND, 3);
        ModelForceBits(bench.Device, 0xB7024, 1u << 31, 1u << 31);
        EXPECT_EQ(VekReadFlashImage(bench.Handle, image.data(), &length, nullptr),
                  VEK_FLASH_READ_FAILED);
    }
}

}  // namespace
