#include <gtest/gtest.h>

#include <algorithm>

#include "storage/flash_fixture.h"
#include "storage/flash_generic.h"
#include "testing/progress_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t kSize = 0x8000;
using COUNTS = std::vector<uint32_t>;

struct BOARD_WITH_ENGINE : FLASH_BOARD {
    explicit BOARD_WITH_ENGINE(uint32_t size = kSize) : FLASH_BOARD(size) { UseEngine(); }
};

TEST(FlashEngine, WritesARegionAndNothingElse) {
    const struct {
        const char* what;
        uint32_t offset, length;
        COUNTS counts;
    } cases[] = {
        {"a dword and three bytes", 0x1000, 7, {4, 1, 1, 1}},
        {"pages", 0x1000, 0x204, {256, 256, 4}},
        {"no command crosses a page", 0x1FFA, 0x10A, {4, 1, 1, 256, 4}},
        {"last byte", kSize - 1, 1, {1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BOARD_WITH_ENGINE board;
        const BYTES data = PatternBytes(c.length, 1);
        BYTES expected = board.Flash;
        std::ranges::copy(data, expected.begin() + c.offset);
        ASSERT_EQ(
            VekWriteFlashRegion(board.Handle, data.data(), c.length, c.offset, RecordProgress),
            VEK_SUCCESS);
        EXPECT_TRUE(board.Holds(expected));
        EXPECT_EQ(RecordedProgress().back(), 100u);

        ASSERT_EQ(VekEraseFlashRegion(board.Handle, c.offset, c.length), VEK_SUCCESS);
        board.EngineCounts.clear();
        ASSERT_EQ(
            _VekFlswWriteFlashData(board.Handle, c.offset, c.length, data.data(), RecordProgress),
            VEK_SUCCESS);
        EXPECT_TRUE(board.Holds(data, c.offset));
        EXPECT_EQ(board.EngineCounts, c.counts);
        EXPECT_EQ(RecordedProgress().back(), 100u);
        EXPECT_EQ(board.UnownedWrites, 0u);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(FlashEngine, MovesAWholeImageWithOrWithoutOwnership) {
    BOARD_WITH_ENGINE board(0x4000);
    board.Handle->Table.AcquireFlashOwnership = nullptr;
    const BYTES image = PatternBytes(0x4000, 1);
    ASSERT_EQ(VekWriteFlashRegion(board.Handle, image.data(), 0x4000, 0, nullptr), VEK_SUCCESS);
    board.EngineCounts.clear();
    BYTES buffer(0x4000);
    uint32_t length = 0x3FFF;
    EXPECT_EQ(VekReadFlashImage(board.Handle, buffer.data(), &length, nullptr),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(VekReadFlashImage(board.Handle, buffer.data(), &length, nullptr), VEK_SUCCESS);
    EXPECT_TRUE(buffer == image);
    EXPECT_EQ(board.EngineCounts, (COUNTS{4092, 4092, 4092, 4092, 16}));
}

TEST(FlashEngine, MovesSingleValuesAcrossAPageEnd) {
    BOARD_WITH_ENGINE board;
    ASSERT_EQ(VekEraseFlashRegion(board.Handle, 0, kSize), VEK_SUCCESS);
    EXPECT_EQ(board.Grants, 2u);  // one for every 16 KB
    EXPECT_EQ(_VekFlswWriteFlash32(board.Handle, 0xFF, 0x44332211), VEK_SUCCESS);
    EXPECT_EQ(_VekFlswWriteFlash16(board.Handle, 0x103, 0x6655), VEK_SUCCESS);
    EXPECT_TRUE(board.Holds({0xFF, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0xFF}, 0xFE));
    uint32_t dword = 0;
    EXPECT_EQ(_VekFlswReadFlash32(board.Handle, 0x101, &dword), VEK_SUCCESS);
    EXPECT_EQ(dword, 0x66554433u);
    uint16_t word = 0;
    uint8_t byte = 0;
    EXPECT_EQ(_VekFlswReadFlash16(board.Handle, 0xFF, &word), VEK_SUCCESS);
    EXPECT_EQ(_VekFlswReadFlash8(board.Handle, 0x104, &byte), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(word, byte), std::tuple(0x2211, 0x66));
}

TEST(FlashEngine, RefusesWhatDoesNotFitBeforeAnyAccess) {
    BOARD_WITH_ENGINE board;
    VEK_ADAPTER_HANDLE handle = board.Handle;
    board.FailingAccess = 1;
    uint8_t bytes[8] = {};
    uint32_t dword = 0;
    for (const uint32_t offset : {kSize - 3, kSize, 0xFFFFFFFE}) {
        EXPECT_EQ(_VekFlswRead(handle, offset, 4, &dword), VEK_INVALID_PARAMETER);
        EXPECT_EQ(_VekFlswWrite(handle, offset, 4, 0), VEK_INVALID_PARAMETER);
        EXPECT_EQ(_VekFlswReadFlashData(handle, offset, 4, bytes, nullptr), VEK_INVALID_PARAMETER);
        EXPECT_EQ(_VekFlswWriteFlashData(handle, offset, 4, bytes, nullptr), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekEraseFlashRegion(handle, offset, 4), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekWriteFlashRegion(handle, bytes, 4, offset, nullptr), VEK_FLASH_IMAGE_BAD);
    }
    EXPECT_EQ(_VekFlswWrite(handle, 0, 5, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekFlswReadFlashData(handle, 0, 6, bytes, nullptr), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekFlswReadFlashData(handle, 0, 0, bytes, RecordProgress), VEK_SUCCESS);
    EXPECT_EQ(VekEraseFlashRegion(handle, 0x1800, 0), VEK_SUCCESS);
    EXPECT_EQ(_VekFlswSetByteCount(handle, 4096), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekFlswIssueCommand(handle, VEK_FLSW_READ, 0x1000000), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekFlswIssueCommand(handle, 0x10000000, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(board.FailingAccess, 1u);
}

TEST(FlashEngine, ReportsEveryRefusalAndFailedAccess) {
    BOARD_WITH_ENGINE board;
    board.Engine.EraseTime = 5;
    const BYTES data = PatternBytes(9, 1);
    const auto write = [&] {
        const VEK_STATUS status = VekWriteFlashRegion(board.Handle, data.data(), 9, 0, nullptr);
        EXPECT_TRUE(board.HoldsNothing());
        return status;
    };
    const BYTES before = board.Flash;
    BYTES after = before;
    std::ranges::copy(data, after.begin());
    for (uint32_t n = 1; board.FailingAccess == 0; n += n < 20 ? 1 : 101) {
        std::ranges::copy(before, board.Flash.begin());
        board.FailingAccess = n;
        const VEK_STATUS status = write();
        ASSERT_TRUE(status == VEK_SUCCESS || status == VEK_IO_FAILURE) << n;
        ASSERT_TRUE(board.Holds(status == VEK_SUCCESS ? after : before)) << n;
    }
    board.FailingAccess = 0;
    constexpr uint32_t kNeeded = 17;  // for the erase and for every page
    for (const uint32_t grants : {0u, 1u, kNeeded - 1, kNeeded}) {
        board.GrantsLeft = grants;
        EXPECT_EQ(write(), grants < kNeeded ? VEK_RESOURCE_UNAVAILABLE : VEK_SUCCESS);
    }
    EXPECT_EQ(board.UnownedWrites, 0u);
    board.GrantsLeft = UINT32_MAX;
    board.Engine.WriteProtected = true;
    const TRACE_RECORDER trace(VEK_TRACE_FLASH);
    EXPECT_EQ(write(), VEK_INVALID_PARAMETER);
    EXPECT_TRUE(trace.Has("Hardware rejected opcode=2000000, addr=0\n"));
}

TEST(FlashEngine, GivesUpOnAnEraseThatNeverEnds) {
    BOARD_WITH_ENGINE board;
    board.Engine.EraseTime = 1'000'000'000;
    EXPECT_EQ(VekEraseFlashRegion(board.Handle, 0, 0x2000), VEK_TIMEOUT);
    EXPECT_TRUE(board.HoldsNothing());
}

}  // namespace
