#include "module5/flash/brenq_integrated_flash.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/brenq_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr char kBlank[] = "device=0x37CC blank=1 flash=1";
constexpr char kDirect[] = "device=0x37CC direct=1 flash=2 window=7";

TEST(WqkFlashSize, IsMeasuredOnceWithDirectAccessAlsoBehindARead) {
    BRENQ_OPEN_BENCH bench(kDirect);
    BrenqModelFlash(bench.Device)[0x1F'FFFF] = 0x5A;
    uint8_t last = 0;
    EXPECT_EQ(VekReadFlash8(bench.Handle, 0x1F'FFFF, &last), VEK_SUCCESS);
    EXPECT_EQ(last, 0x5A);

    MachineClearLog();
    uint32_t size = 0;
    EXPECT_EQ(VekGetFlashSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0x20'0000u);
    EXPECT_EQ(LoggedOrder({0xB70F4}), "");
}

TEST(WqkFlashSize, Of0LeavesNoWindowAndIsMeasuredAgain) {
    BRENQ_OPEN_BENCH bench(kDirect);
    ModelForceBits(bench.Device, 0xB7024, 1u << 31, 1u << 31);
    uint32_t size = 1;
    EXPECT_NE(VekGetFlashSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0u);
    EXPECT_EQ(bench.Handle->Flash.FlashWindow, nullptr);
    EXPECT_NE(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);

    ModelForceBits(bench.Device, 0xB7024, 0, 0);
    EXPECT_EQ(VekGetFlashSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0x20'0000u);
}

TEST(WqkFlashSize, IsTheSameAfterALostRequest) {
    BRENQ_OPEN_BENCH bench(kDirect, kBrenqToolsFlags, kDriverMode);
    bench.ExpectLeftovers = true;  // the window, when the request to unmap it is lost
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        _VekBrenqInterface(bench.Handle)->FlashSizeDiscovered = false;
        step.Arm();
        uint32_t size = 0;
        (void)VekGetFlashSize(bench.Handle, &size);
        step.Disarm();
        EXPECT_EQ(size, 0x20'0000u);
    });
}

TEST(WqkFlashSize, EndsAt8Megabytes) {
    BRENQ_OPEN_BENCH bench("device=0x37CC blank=1 flash=8");
    EXPECT_EQ(bench.Handle->Flash.FlashDeviceSize, 0x80'0000u);
}

TEST(WqkFlash, ASectorIsReplacedAndItsNeighboursStay) {
    BRENQ_OPEN_BENCH bench(kBlank);
    const auto flash = BrenqModelFlash(bench.Device).subspan(0xFD000);
    std::ranges::fill(flash, 0);
    std::vector<uint8_t> data(4096);
    std::iota(data.begin(), data.end(), 1);
    ASSERT_EQ(_VekWqkWriteFlashSector(bench.Handle, 0xFE, data.data(), 4096), VEK_SUCCESS);
    EXPECT_TRUE(std::ranges::equal(flash.subspan(0x1000, 4096), data));
    EXPECT_EQ(flash[0x0FFF], 0);
    EXPECT_EQ(flash[0x2000], 0);

    uint8_t piece[64];
    uint16_t word = 0;
    ASSERT_EQ(_VekWqkReadFlash(bench.Handle, 0xFE040, piece, 64), VEK_SUCCESS);
    EXPECT_TRUE(std::ranges::equal(piece, std::span(data).subspan(64, 64)));
    EXPECT_EQ(_VekWqkReadFlash16(bench.Handle, 0xFE004, &word), VEK_SUCCESS);
    EXPECT_EQ(word, 0x0605);
    EXPECT_EQ(_VekWqkReadFlash8(bench.Handle, 0xFE008, piece), VEK_SUCCESS);
    EXPECT_EQ(piece[0], 9);

    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(std::ranges::count(BrenqModelFlash(bench.Device), 0xFF), 0x10'0000);
}

TEST(WqkFlash, BadArgumentsTouchNothing) {
    BRENQ_OPEN_BENCH bench(kBlank);
    std::vector<uint8_t> data(4096);
    MachineClearLog();
    for (const uint8_t size : {6, 66, 68}) {
        EXPECT_EQ(_VekWqkWriteFlash(bench.Handle, 0, data.data(), size), VEK_INVALID_PARAMETER);
        EXPECT_EQ(_VekWqkReadFlash(bench.Handle, 0, data.data(), size), VEK_INVALID_PARAMETER);
    }
    EXPECT_EQ(_VekWqkWriteFlashSector(bench.Handle, 0, data.data(), 4095), VEK_INVALID_PARAMETER);
    for (const uint32_t sector : {0x100, 0x10'0000}) {  // the second one's offset wraps to 0
        EXPECT_EQ(_VekWqkWriteFlashSector(bench.Handle, sector, data.data(), 4096),
                  VEK_INVALID_PARAMETER);
    }
    EXPECT_EQ(LoggedOrder({0xB70F4, 0xB7020}), "");
}

TEST(WqkFlash, ReportsWhatTheControllerSays) {
    struct {
        const char* what;
        uint32_t offset;
        uint32_t bit;
        VEK_STATUS transfer;
        VEK_STATUS erase;
    } const cases[] = {
        {"busy", 0xB7020, 1u << 31, VEK_RESOURCE_UNAVAILABLE, VEK_FLASH_ERASE_FAILED},
        {"error", 0xB7024, 1u << 31, VEK_FLASH_READ_FAILED, VEK_FLASH_ERASE_FAILED},
        {"size mismatch", 0xB7024, 1u << 30, VEK_FLASH_READ_FAILED, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_OPEN_BENCH bench(kBlank);
        ModelForceBits(bench.Device, c.offset, c.bit, c.bit);
        uint32_t dword = 7;
        const std::vector<uint8_t> data(4096);
        EXPECT_EQ(_VekWqkReadFlash32(bench.Handle, 0, &dword), c.transfer);
        EXPECT_EQ(dword, 7u);
        EXPECT_EQ(_VekWqkWriteFlash32(bench.Handle, 0, &dword), c.transfer);
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), c.erase);
        EXPECT_EQ(_VekWqkWriteFlashSector(bench.Handle, 0, data.data(), 4096),
                  VekFirstFailure(c.erase, c.transfer));
    }
}

}  // namespace
