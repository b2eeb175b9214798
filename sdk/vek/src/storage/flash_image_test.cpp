// Images and regions on serial parts, through the window and over the pins.
#include <gtest/gtest.h>

#include <algorithm>

#include "machine/machine.h"
#include "storage/flash_fixture.h"
#include "storage/flash_generic.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t kPages = 0xEF400E;   // 16 KB
constexpr uint32_t kWords = 0xBF4100;   // auto-increment; its row says 2 MB
constexpr uint32_t kLocked = 0x1C300E;  // not programmed over the pins
constexpr uint32_t kSize = 0x4000;

void DropOwnership(FLASH_BOARD* board) { board->Handle->Table.AcquireFlashOwnership = nullptr; }
void DeadenWindow(FLASH_BOARD* board) { board->WindowWritable = false; }
void Nothing(FLASH_BOARD*) {}

struct PATH {
    const char* what;
    uint32_t id;
    uint32_t window;
    void (*prepare)(FLASH_BOARD*) = Nothing;
};

constexpr PATH kPaths[] = {
    {"window", kPages, kSize},
    {"window of a locked kind", kLocked, kSize},
    {"byte operations", kPages, kSize, DropOwnership},
    {"window, then pages from mid-page", kPages, 0x1005},
    {"window, then words from an odd byte", kWords, 0x1005},
    {"pages", kPages, 0},
    {"words", kWords, 0},
    {"pages after a dead window", kPages, kSize, DeadenWindow},
};

struct BOARD_WITH_PATH : FLASH_BOARD {
    explicit BOARD_WITH_PATH(const PATH& path) : FLASH_BOARD(kSize) {
        EXPECT_EQ(UseSerialPart(path.id, path.window), VEK_SUCCESS);
        path.prepare(this);
    }
};

TEST(FlashImage, IsWrittenAndVerifiedOnEveryPath) {
    for (const PATH& path : kPaths) {
        SCOPED_TRACE(path.what);
        BOARD_WITH_PATH board(path);
        BYTES image = PatternBytes(0x2101, 1);
        ASSERT_EQ(VekWriteFlashImage(board.Handle, image.data(), image.size(), RecordProgress),
                  VEK_SUCCESS);
        EXPECT_TRUE(board.Holds(image));
        EXPECT_TRUE(board.Holds(BYTES(kSize - image.size(), 0xFF), image.size()));
        EXPECT_EQ(RecordedProgress().back(), 100u);
        EXPECT_EQ(std::ranges::max(RecordedProgress()), 100u);
        EXPECT_EQ(board.UnownedWrites != 0, path.prepare == DropOwnership);

        uint32_t mismatch = 7;
        EXPECT_EQ(VekVerifyFlash(board.Handle, 0, image.data(), image.size(), &mismatch, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(mismatch, 7u);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(FlashImage, FailsOnEveryPathWhenTheDataDoNotTake) {
    for (const PATH& path : kPaths) {
        SCOPED_TRACE(path.what);
        BOARD_WITH_PATH board(path);
        const BYTES data = PatternBytes(16, 1);
        const VEK_STATUS failure =
            path.id == kLocked ? VEK_FLASH_ID_UNKNOWN : VEK_FLASH_WRITE_FAILED;
        EXPECT_EQ(VekWriteFlashRegionEx(board.Handle, data.data(), data.size(), 0x2000,
                                        VEK_FLASH_SKIP_ERASE, nullptr),
                  failure);
        board.Serial.Protected = true;
        EXPECT_EQ(VekWriteFlashRegion(board.Handle, data.data(), data.size(), 0x1000, nullptr),
                  VEK_FLASH_WRITE_FAILED);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

// Makes the first access fail, then the second, and so on; gives the number of runs that met one.
// With `options` 0 the rest of the sector is read and written again, which takes a stride.
uint32_t FailEachAccess(const PATH& path, bool silently, uint32_t options) {
    BOARD_WITH_PATH board(path);
    const BYTES before = board.Flash;
    const MACHINE_SERIAL_FLASH idle = board.Serial;
    const BYTES data = PatternBytes(7, 1);
    FAILURE_PLAN plan = {MACHINE_WRITE};
    if (options == 0) plan.Stride = 79'999;
    if (!silently) {
        plan.Switch = [&](uint32_t n) { return std::exchange(board.FailingAccess, n) == 0; };
    }
    return FailEachStep(plan, [&](FAILING_STEP& step) {
        std::ranges::copy(before, board.Flash.begin());
        board.Serial = idle;
        step.Arm();
        VEK_STATUS status = VEK_SUCCESS;
        if (options != 0) status = VekEraseFlashRegion(board.Handle, 0x1000, data.size());
        if (status == VEK_SUCCESS) {
            status = VekWriteFlashRegionEx(board.Handle, data.data(), data.size(), 0x1000, options,
                                           nullptr);
        }
        const bool failed = step.Disarm();
        if (status == VEK_SUCCESS) {
            EXPECT_TRUE(board.Holds(data, 0x1000));
        }
        if (options == 0) {
            EXPECT_TRUE(board.Holds({before.begin() + 0x1007, before.end()}, 0x1007));
        }
        if (!silently) {
            EXPECT_TRUE(board.HoldsNothing());
            EXPECT_FALSE(board.Serial.State.AutoIncrement);
            EXPECT_TRUE(board.Holds({before.begin(), before.begin() + 0x1000}));
        }
        if (!failed) {
            EXPECT_EQ(status, VEK_SUCCESS);
        }
    });
}

TEST(FlashImage, NoFailedAccessPassesForSuccess) {
    for (const PATH& path : {kPaths[2], kPaths[3], kPaths[6]}) {
        SCOPED_TRACE(path.what);
        for (const bool silently : {false, true}) {
            EXPECT_GT(FailEachAccess(path, silently, VEK_FLASH_SKIP_ERASE), 100u);
        }
        (void)FailEachAccess(path, false, 0);
    }
}

// The controller would grant its pins all the same.
TEST(FlashImage, NothingChangesWhileAnotherAgentOwnsTheFlash) {
    for (const PATH& path : kPaths) {
        if (path.prepare == DropOwnership) continue;
        SCOPED_TRACE(path.what);
        BOARD_WITH_PATH board(path);
        VEK_ADAPTER_HANDLE handle = board.Handle;
        const BYTES before = board.Flash;
        uint8_t zeros[16] = {};
        board.GrantsLeft = 0;
        ASSERT_EQ(VekFlashWriteEnable(handle), VEK_SUCCESS);
        BYTES buffer(16);
        const VEK_STATUS results[] = {
            _VekSerialFlashWrite8(handle, 0, 0),
            VekWriteFlashImage(handle, zeros, sizeof zeros, nullptr),
            VekWriteFlashRegion(handle, zeros, sizeof zeros, 0x2000, nullptr),
            VekEraseFlashImage(handle),
            VekEraseFlashRegion(handle, 0x1000, 1),
            _VekSerialFlashEraseForLength(handle, 1),
            _VekSerialFlashWriteImage(handle, zeros, sizeof zeros, 0, nullptr),
            _VekAtmelSerialFlashWriteImage(handle, zeros, sizeof zeros, 0, nullptr),
            _VekSstSerialFlashWriteImage(handle, zeros, sizeof zeros, 0, nullptr),
        };
        for (const VEK_STATUS& result : results) {
            EXPECT_EQ(result, VEK_RESOURCE_UNAVAILABLE) << "call " << &result - results;
        }
        if (path.window != 0) {
            EXPECT_EQ(VekMemReadFlashData(handle, 0, buffer.size(), buffer.data(), nullptr),
                      VEK_RESOURCE_UNAVAILABLE);
        }
        ASSERT_EQ(VekFlashWriteDisable(handle), VEK_SUCCESS);
        EXPECT_TRUE(board.Holds(before));
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(FlashImage, GivesOwnershipBackWhenThePinsAreRefused) {
    BOARD_WITH_PATH board(kPaths[5]);
    const BYTES before = board.Flash;
    const BYTES data(16);
    board.PinsAvailable = false;
    EXPECT_EQ(_VekSerialFlashWriteImage(board.Handle, data.data(), data.size(), 0x100, nullptr),
              VEK_RESOURCE_UNAVAILABLE);
    EXPECT_TRUE(board.Holds(before));
    EXPECT_TRUE(board.HoldsNothing());
}

TEST(FlashImage, EndsWhereOwnershipIsLost) {
    const BYTES data = PatternBytes(0x2001, 1);
    for (uint32_t grants = 1; grants <= 3; grants++) {
        SCOPED_TRACE(grants);
        const VEK_STATUS expected = grants < 3 ? VEK_RESOURCE_UNAVAILABLE : VEK_SUCCESS;
        BOARD_WITH_PATH board(kPaths[0]);
        board.GrantsLeft = grants;
        EXPECT_EQ(VekWriteFlashRegion(board.Handle, data.data(), data.size(), 0, nullptr),
                  expected);
        EXPECT_EQ(std::ranges::find(board.Flash, 0xFF) - board.Flash.begin(),
                  grants < 3 ? grants * 0x1000 : kSize);
        BYTES buffer(data.size());
        board.GrantsLeft = grants;
        EXPECT_EQ(VekMemReadFlashData(board.Handle, 0, buffer.size(), buffer.data(), nullptr),
                  expected);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

// The other agent may be done by the time the pins would ask.
TEST(FlashImage, TriesNoOtherPathAfterARefusal) {
    static uint32_t requests_until_refusal;
    static decltype(VEK_ADAPTER_FUNCTION_TABLE::AcquireFlashOwnership) acquire;
    for (const uint32_t refused : {1, 2}) {
        BOARD_WITH_PATH board(kPaths[0]);
        ASSERT_EQ(VekEraseFlashImage(board.Handle), VEK_SUCCESS);
        requests_until_refusal = refused;
        acquire = board.Handle->Table.AcquireFlashOwnership;
        board.Handle->Table.AcquireFlashOwnership = [](VEK_ADAPTER_HANDLE handle, uint8_t mode) {
            return --requests_until_refusal == 0 ? VEK_TIMEOUT : acquire(handle, mode);
        };
        const BYTES data(0x1001);
        const TRACE_RECORDER trace(VEK_TRACE_FLASH);
        EXPECT_EQ(_VekSerialFlashWriteImage(board.Handle, data.data(), data.size(), 0, nullptr),
                  VEK_TIMEOUT);
        EXPECT_TRUE(
            trace.Has(refused == 1 ? "VekAcquireFlashOwnership failed" : "Lost flash access!\n"));
        EXPECT_EQ(std::ranges::count(board.Flash, 0), (refused - 1) * 0x1000);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(FlashImage, AShortWriteAsksForOwnershipOnce) {
    BOARD_WITH_PATH board(kPaths[3]);
    board.Serial.ProgramTime = 1;  // single bytes are not waited for
    ASSERT_EQ(VekEraseFlashImage(board.Handle), VEK_SUCCESS);
    const BYTES data = PatternBytes(16, 1);
    board.GrantsLeft = 1;
    EXPECT_EQ(_VekSerialFlashWriteImage(board.Handle, data.data(), data.size(), 0x1000, nullptr),
              VEK_SUCCESS);
    EXPECT_TRUE(board.Holds(data, 0x1000));

    board.GrantsLeft = 1;
    ASSERT_EQ(VekFlashWriteEnable(board.Handle), VEK_SUCCESS);
    EXPECT_EQ(_VekSerialFlashWrite32(board.Handle, 0, 0x44332211), VEK_SUCCESS);
    EXPECT_TRUE(board.Holds({0x11, 0x22, 0x33, 0x44}));
}

TEST(FlashImage, WindowWriterNamesTheByteThatFailed) {
    BOARD_WITH_PATH board(kPaths[0]);
    const uint8_t data[] = {0, 0, 0xFF};
    const TRACE_RECORDER trace(VEK_TRACE_FLASH);
    EXPECT_EQ(_VekSerialFlashUsingBarsWriteImage(board.Handle, data, 3, 0x120, nullptr),
              VEK_FLASH_WRITE_FAILED);
    EXPECT_TRUE(
        trace.Has("_VekSerialFlashUsingBarsWriteImage: Flash write failed for offset 0x122\n"));
}

TEST(FlashImage, PinWritersGiveUpOnABusyPart) {
    for (const auto write : {_VekAtmelSerialFlashWriteImage, _VekSstSerialFlashWriteImage}) {
        BOARD_WITH_PATH board(kPaths[6]);
        const uint8_t data[2] = {};
        board.Serial.ProgramTime = 1'000'000;
        EXPECT_EQ(write(board.Handle, data, 2, 0x1FFFFF, nullptr), VEK_FLASH_INDEX_BAD);
        EXPECT_EQ(write(board.Handle, data, 2, 0, nullptr), VEK_FLASH_WRITE_FAILED);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(FlashImage, RefusesBeforeItErases) {
    BOARD_WITH_PATH board(kPaths[0]);
    const BYTES before = board.Flash;
    BYTES data(kSize + 1);
    const struct {
        uint32_t offset, length;
        VEK_STATUS status;
    } regions[] = {
        {0x800, 1, VEK_FLASH_INDEX_BAD},           {kSize + 0x1000, 0, VEK_FLASH_INDEX_BAD},
        {kSize, 1, VEK_FLASH_IMAGE_BAD},           {0x3000, 0x1001, VEK_FLASH_IMAGE_BAD},
        {0x1000, 0xFFFFF001, VEK_FLASH_IMAGE_BAD}, {kSize, 0, VEK_SUCCESS},
    };
    for (const auto& r : regions) {
        EXPECT_EQ(VekWriteFlashRegion(board.Handle, data.data(), r.length, r.offset, nullptr),
                  r.status)
            << r.offset;
    }
    EXPECT_EQ(VekWriteFlashImageEx(board.Handle, data.data(), 1, 0, nullptr), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(VekWriteFlashImage(board.Handle, data.data(), kSize + 1, nullptr),
              VEK_FLASH_IMAGE_BAD);
    board.Handle->Flash.PartApplied = 0;
    EXPECT_EQ(VekWriteFlashRegion(board.Handle, data.data(), 1, 0, nullptr), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(VekWriteFlashImage(board.Handle, data.data(), 1, nullptr), VEK_FLASH_ID_UNKNOWN);
    EXPECT_TRUE(board.Holds(before));
}

TEST(FlashImage, ErasesNothingOfALockedKindThatTheWindowDoesNotReach) {
    for (const uint32_t window : {0, 0x2000}) {
        BOARD_WITH_PATH board({"", kLocked, window});
        const BYTES before = board.Flash;
        BYTES data(0x2001);
        EXPECT_EQ(VekWriteFlashImage(board.Handle, data.data(), 0x2001, nullptr),
                  VEK_FLASH_ID_UNKNOWN);
        EXPECT_EQ(VekWriteFlashRegion(board.Handle, data.data(), 0x1001, 0x1000, nullptr),
                  VEK_FLASH_ID_UNKNOWN);
        EXPECT_TRUE(board.Holds(before));
    }
}

TEST(FlashWindow, AccessesLieWhollyInside) {
    BOARD_WITH_PATH board({"", kPages, 0x1000});
    uint8_t byte = 0;
    uint32_t dword = 0;
    EXPECT_EQ(_VekMemReadFlash8(board.Handle, 0xFFF, &byte), VEK_SUCCESS);
    EXPECT_EQ(byte, board.Flash[0xFFF]);
    EXPECT_EQ(_VekMemReadFlash32(board.Handle, 0xFFC, &dword), VEK_SUCCESS);
    EXPECT_EQ(dword >> 24, byte);
    for (const uint32_t offset : {0xFFDu, 0x1000u, 0xFFFFFFFEu}) {
        EXPECT_EQ(_VekMemReadFlash32(board.Handle, offset, &dword), VEK_INVALID_PARAMETER);
        EXPECT_EQ(_VekMemWriteFlash32(board.Handle, offset, 0), VEK_INVALID_PARAMETER);
    }
}

TEST(FlashWindow, OwnedAccessesGiveBackOnlyWhatTheyTook) {
    BOARD_WITH_PATH board(kPaths[0]);
    uint16_t word = 0;
    ASSERT_EQ(VekFlashWriteEnable(board.Handle), VEK_SUCCESS);
    board.Serial.ProgramTime = 0;  // single accesses are not waited for
    std::ranges::fill(board.Flash, 0xFF);
    EXPECT_EQ(_VekMemWriteFlash32Owned(board.Handle, 4, 0x77665544), VEK_SUCCESS);
    EXPECT_EQ(_VekMemWriteFlash16Owned(board.Handle, 2, 0x3322), VEK_SUCCESS);
    EXPECT_EQ(_VekMemWriteFlash8Owned(board.Handle, 1, 0x11), VEK_SUCCESS);
    EXPECT_TRUE(board.Holds({0xFF, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0xFF}));
    uint8_t byte = 0;
    uint32_t dword = 0;
    EXPECT_EQ(_VekMemReadFlash8Owned(board.Handle, 3, &byte), VEK_SUCCESS);
    EXPECT_EQ(_VekMemReadFlash32Owned(board.Handle, 4, &dword), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(byte, dword), std::tuple(0x33, 0x77665544u));
    EXPECT_FALSE(board.Owned);

    board.GrantsLeft = 1;
    ASSERT_EQ(VekAcquireFlashOwnership(board.Handle, VEK_FLASH_OWNERSHIP_WRITE), VEK_SUCCESS);
    EXPECT_EQ(_VekMemReadFlash16Owned(board.Handle, 0, &word), VEK_SUCCESS);
    EXPECT_TRUE(board.Handle->Flash.WriteOwned);
    ASSERT_EQ(VekReleaseFlashOwnership(board.Handle), VEK_SUCCESS);
    EXPECT_EQ(_VekMemWriteFlash8Owned(board.Handle, 2, 0), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(_VekMemReadFlash8Owned(board.Handle, 2, &byte), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(_VekMemReadFlash32Owned(board.Handle, 4, &dword), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(board.UnownedWrites, 0u);
}

TEST(FlashWindow, ReadsAnyRangeOfThePart) {
    const struct {
        uint32_t window, offset, length;
        VEK_STATUS status = VEK_SUCCESS;
    } cases[] = {
        {0x2000, 1, 0x1FFF},
        {0x2000, 0x1F80, 0x100},
        {0x2000, 0x3F00, 0x100},
        {0, 0x123, 0x100},
        {0x2000, kSize, 0},
        {0x2000, 0x3FFF, 2, VEK_INVALID_PARAMETER},
        {0x2000, 0xFFFFFFFF, 2, VEK_INVALID_PARAMETER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offset);
        BOARD_WITH_PATH board({"", kPages, c.window});
        BYTES buffer(std::max(c.length, 1u));
        EXPECT_EQ(
            VekMemReadFlashData(board.Handle, c.offset, c.length, buffer.data(), RecordProgress),
            c.status);
        buffer.resize(c.length);
        EXPECT_TRUE(c.status != VEK_SUCCESS || board.Holds(buffer, c.offset));
        EXPECT_TRUE(std::ranges::is_sorted(RecordedProgress()));
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(FlashWindow, ImageReadTellsTheLengthThatWouldDo) {
    BOARD_WITH_PATH board({"", kPages, 0x3F00});
    BYTES buffer(kSize);
    uint32_t length = 0x3EFF;
    EXPECT_EQ(VekReadFlashImage(board.Handle, buffer.data(), &length, nullptr),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(length, 0x3F00u);
    length = kSize + 1;
    EXPECT_EQ(VekReadFlashImage(board.Handle, buffer.data(), &length, nullptr),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReadFlashImage(board.Handle, buffer.data(), &length, nullptr), VEK_SUCCESS);
    EXPECT_TRUE(board.Holds(buffer));
}

}  // namespace
