#include <gtest/gtest.h>

#include <algorithm>

#include "machine/machine.h"
#include "storage/flash_fixture.h"
#include "storage/flash_generic.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"

namespace {

struct PART {
    uint16_t id;
    uint32_t size;
    uint32_t page;  // 0: a part with setup commands
};
constexpr PART kSetupPart = {0x31B9, 0x8000, 0};
constexpr PART kPagePart = {0x1FDC, 0x8000, 64};
constexpr PART kBytePart = {0xBFD4, 0x10000, 1};

struct BOARD_WITH_PART : FLASH_BOARD {
    explicit BOARD_WITH_PART(const PART& part) : FLASH_BOARD(part.size) {
        Parallel.SetupCommands = part.page == 0;
        Parallel.PageSize = std::max(part.page, 1u);
        Parallel.EraseTime = 500;
        UseParallelPart(part.id);
    }
};

TEST(ParallelFlash, IsIdentifiedErasedAndWritten) {
    for (const PART& part :
         {kSetupPart, kPagePart, kBytePart, {0xBF3D, 0x10000, 128}, {0x1FBA, 0x40000, 256}}) {
        SCOPED_TRACE(part.id);
        BOARD_WITH_PART board(part);
        EXPECT_EQ(board.Handle->Flash.FlashId, part.id);
        EXPECT_EQ(board.Handle->Flash.FlashDeviceSize, part.size);
        BYTES image = PatternBytes(0x7FFF, 1);
        ASSERT_EQ(VekWriteFlashImage(board.Handle, image.data(), image.size(), nullptr),
                  VEK_SUCCESS);
        image.resize(part.size, 0xFF);
        EXPECT_TRUE(board.Holds(image));
        EXPECT_TRUE(board.HoldsNothing());
    }
    EXPECT_EQ(_VekGetParallelFlashSize(0xEF40), 0xFA0000u);
    EXPECT_EQ(_VekGetParallelFlashSize(0x1234), 0u);
}

TEST(ParallelFlash, ReportsCommandsThatHadNoEffect) {
    for (const PART& part : {kSetupPart, kPagePart, kBytePart}) {
        SCOPED_TRACE(part.id);
        BOARD_WITH_PART board(part);
        BYTES image = PatternBytes(100, 1);
        board.WindowWritable = false;
        EXPECT_EQ(VekEraseFlashImage(board.Handle),
                  part.page == 0 ? VEK_IO_FAILURE : VEK_FLASH_WRITE_FAILED);
        EXPECT_EQ(VekWriteFlashImageEx(board.Handle, image.data(), image.size(),
                                       VEK_FLASH_OVERWRITE_MAC | VEK_FLASH_SKIP_ERASE, nullptr),
                  VEK_FLASH_WRITE_FAILED);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(ParallelFlash, NoLostWritePassesForSuccess) {
    for (const PART& part : {kSetupPart, kPagePart, kBytePart}) {
        BOARD_WITH_PART board(part);
        BYTES image = PatternBytes(5, 1);
        FailEachStep({MACHINE_WRITE}, [&](FAILING_STEP& step) {
            std::ranges::fill(board.Flash, 0xFF);
            board.Parallel.State = {};
            step.Arm();
            const VEK_STATUS status =
                VekWriteFlashImageEx(board.Handle, image.data(), image.size(),
                                     VEK_FLASH_OVERWRITE_MAC | VEK_FLASH_SKIP_ERASE, nullptr);
            EXPECT_TRUE(status != VEK_SUCCESS || board.Holds(image)) << part.id;
        });
        EXPECT_TRUE(board.Holds(image));
    }
}

TEST(ParallelFlash, WritesNothingThatIsThereAlready) {
    BOARD_WITH_PART board(kBytePart);
    std::ranges::fill(board.Flash, 0xFF);
    BYTES image(100, 0xFF);
    board.UnownedWrites = 0;
    EXPECT_EQ(VekWriteFlashImage(board.Handle, image.data(), image.size(), nullptr), VEK_SUCCESS);
    EXPECT_EQ(board.UnownedWrites, 0u);
    board.Flash.back() = 0xFE;
    EXPECT_TRUE(_VekIsFlashNotBlank(board.Handle));
}

TEST(ParallelFlash, IsNotErasedForAnEmptyImage) {
    BOARD_WITH_PART board(kBytePart);
    const BYTES before = board.Flash;
    uint8_t image = 0;
    EXPECT_EQ(VekWriteFlashImage(board.Handle, &image, 0, nullptr), VEK_FLASH_IMAGE_BAD);
    board.Handle->Flash.FlashSize = 0;  // as it is when the adapter was opened without its flash
    EXPECT_EQ(VekEraseFlashImage(board.Handle), VEK_NO_FLASH);
    EXPECT_TRUE(board.Holds(before));
}

TEST(ParallelFlash, GivesUpOnAPartThatKeepsToggling) {
    BOARD_WITH_PART board(kPagePart);
    board.Parallel.ProgramTime = 1'000'000'000;
    BYTES image(1, 0);
    EXPECT_EQ(VekWriteFlashImage(board.Handle, image.data(), 1, nullptr), VEK_FLASH_WRITE_FAILED);
}

TEST(ParallelFlash, TakesNoUnreadablePartForErased) {
    BOARD_WITH_PART board(kBytePart);
    board.Handle->Table.ReadFlash8 = nullptr;
    const TRACE_RECORDER trace(VEK_TRACE_FLASH);
    EXPECT_EQ(VekEraseFlashImage(board.Handle), VEK_FLASH_WRITE_FAILED);
    EXPECT_TRUE(trace.Has("Flash polling didnt work. Checking flash manually\n"));
    EXPECT_TRUE(board.HoldsNothing());
}

TEST(ParallelFlash, IsLeftAloneWhileAnotherAgentOwnsIt) {
    BOARD_WITH_PART board(kBytePart);
    const BYTES before = board.Flash;
    BYTES image(16);
    board.GrantsLeft = 0;
    EXPECT_EQ(VekEraseFlashImage(board.Handle), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekWriteFlashImageEx(board.Handle, image.data(), image.size(),
                                   VEK_FLASH_OVERWRITE_MAC | VEK_FLASH_SKIP_ERASE, nullptr),
              VEK_RESOURCE_UNAVAILABLE);
    EXPECT_TRUE(board.Holds(before));
}

}  // namespace
