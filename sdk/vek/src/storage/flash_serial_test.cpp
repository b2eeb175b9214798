// Serial parts: identification, reading and erasing over the pins.
#include <gtest/gtest.h>

#include "storage/flash_fixture.h"
#include "storage/flash_generic.h"

namespace {

constexpr uint32_t kSmallSectors = 0xEF4012;  // 256 KB; 4 KB sectors and 64 KB blocks

TEST(SerialFlashDetect, PicksRowAndSize) {
    const struct {
        const char* what;
        uint32_t answer;
        MACHINE_SERIAL_FLASH_IDENTIFICATION opcode;
        uint16_t id;
        uint32_t size;
    } cases[] = {
        {"size from the capacity", 0xEF4016, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0xEF40, 0x400000},
        {"the row's size wins", 0x1F4703, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0x1F47, 0x400000},
        {"capacity in megabits", 0x1F6604, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0x1F66, 0x80000},
        {"absurd capacity", 0xEF4020, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0xEF40, 0},
        {"smallest member", 0x202010, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0x20FC, 0x10000},
        {"largest member", 0x202017, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0x20FE, 0x800000},
        {"no member", 0x202018, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0x2020, 0x1000000},
        {"other family", 0x208015, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0x20FB, 0x200000},
        {"by maker ID", 0xBF4900, MACHINE_IDENTIFIED_BY_MAKER_ID, 0xBF49, 0x20000},
        {"by signature", 0xEF3011, MACHINE_IDENTIFIED_BY_SIGNATURE, 0xEF30, 0},
        {"by product ID", 0x1F6000, MACHINE_IDENTIFIED_BY_PRODUCT_ID, 0x1F60, 0x20000},
        {"nobody answers", 0xFFFFFF, MACHINE_IDENTIFIED_BY_JEDEC_ID, 0xFDFD, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        FLASH_BOARD board(0x1000);
        board.Serial.Identification = c.opcode;
        const bool known = c.id != 0xFDFD;
        EXPECT_EQ(board.UseSerialPart(c.answer, 0), known ? VEK_SUCCESS : VEK_NO_FLASH);
        const VEK_FLASH_INFO& flash = board.Handle->Flash;
        EXPECT_EQ(flash.FlashId, c.id);
        EXPECT_EQ(flash.PartId, c.id);
        EXPECT_EQ(flash.FlashDeviceSize, c.size);
        EXPECT_EQ(flash.PartApplied, known);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(SerialFlashDetect, UnprotectsWhereTheRowSaysSo) {
    for (const auto& [id, stays] :
         {std::pair{0xC22012, false}, {0xBF4100, false}, {0xEF4012, true}}) {
        FLASH_BOARD board(0x1000);
        board.Serial.Protected = true;
        ASSERT_EQ(board.UseSerialPart(id, 0), VEK_SUCCESS);
        EXPECT_EQ(board.Serial.Protected, stays) << id;
        EXPECT_EQ(_VekSerialFlashWriteStatusRegister(board.Handle, 0), VEK_SUCCESS);
        EXPECT_TRUE(board.Serial.Protected);
    }
}

TEST(SerialFlashPins, AreLeftAloneWhenTheHookGetsNoAccess) {
    FLASH_BOARD board(0x40000);
    ASSERT_EQ(board.UseSerialPart(0xC22012, 0), VEK_SUCCESS);
    board.PinsAvailable = false;
    board.FailingAccess = 1;
    uint8_t byte = 0;
    _VekSerialFlashUnprotect(board.Handle);
    EXPECT_EQ(_VekSerialFlashRead8(board.Handle, 0, &byte), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekEraseFlashImage(board.Handle), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(board.FailingAccess, 1u) << "a register was touched";
    EXPECT_TRUE(board.HoldsNothing());
}

TEST(SerialFlashPins, MoveValuesLowByteFirst) {
    FLASH_BOARD board(0x40000);
    ASSERT_EQ(board.UseSerialPart(kSmallSectors, 0), VEK_SUCCESS);
    ASSERT_EQ(VekEraseFlashRegion(board.Handle, 0x21000, 1), VEK_SUCCESS);
    EXPECT_EQ(_VekSerialFlashWrite8(board.Handle, 0x21235, 0), VEK_SUCCESS);
    EXPECT_EQ(_VekSerialFlashWrite32(board.Handle, 0x21231, 0x84332201), VEK_SUCCESS);
    EXPECT_EQ(_VekSerialFlashWrite16(board.Handle, 0x3FFFF, 0), VEK_FLASH_INDEX_BAD);
    EXPECT_TRUE(board.Holds({0xFF, 0x01, 0x22, 0x33, 0x84, 0x00}, 0x21230));
    uint32_t value = 0;
    EXPECT_EQ(_VekSerialFlashRead32(board.Handle, 0x21231, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x84332201u);
    BYTES start(5);
    EXPECT_EQ(_VekSerialFlashReadData(board.Handle, start.size(), start.data()), VEK_SUCCESS);
    EXPECT_EQ(start, PatternBytes(5, 0));
}

TEST(SerialFlashPins, NothingThatAProtectedPartIgnoresPassesForSuccess) {
    FLASH_BOARD board(0x40000);
    ASSERT_EQ(board.UseSerialPart(kSmallSectors, 0), VEK_SUCCESS);
    const BYTES before = board.Flash;
    board.Serial.Protected = true;
    EXPECT_EQ(_VekSerialFlashWrite8(board.Handle, 0, 0), VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(VekEraseFlashRegion(board.Handle, 0x1000, 0x1000), VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(VekEraseFlashImage(board.Handle), VEK_FLASH_WRITE_FAILED);
    EXPECT_TRUE(board.Holds(before));

    ASSERT_EQ(board.UseSerialPart(kSmallSectors, 0x40000), VEK_SUCCESS);
    board.Serial.Protected = true;
    std::ranges::fill(board.Flash, 0xFF);
    board.Flash[0x12345] = 0;  // not the first value of its sector
    EXPECT_EQ(VekEraseFlashImage(board.Handle), VEK_FLASH_WRITE_FAILED);
}

TEST(SerialFlashErase, ClearsEverySectorOfTheRangeAndNoOther) {
    const struct {
        const char* what;
        uint32_t id;
        bool for_length;
        uint32_t offset, length;
        VEK_STATUS status;
        uint32_t start, end;  // of what is erased
    } cases[] = {
        {"one sector", kSmallSectors, false, 0x1000, 0x1000, VEK_SUCCESS, 0x1000, 0x2000},
        {"astride two", kSmallSectors, false, 0x1800, 0x1000, VEK_SUCCESS, 0x1000, 0x3000},
        {"nothing", kSmallSectors, false, 0x1800, 0, VEK_SUCCESS, 0, 0},
        {"last byte", kSmallSectors, false, 0x3FFFF, 1, VEK_SUCCESS, 0x3F000, 0x40000},
        {"past the end", kSmallSectors, false, 0x3F000, 0x1001, VEK_FLASH_INDEX_BAD, 0, 0},
        {"sum wraps", kSmallSectors, false, 0x1000, 0xFFFFF001, VEK_FLASH_INDEX_BAD, 0, 0},
        {"a block", 0x202012, false, 0x10000, 0x10000, VEK_SUCCESS, 0x10000, 0x20000},
        {"a piece of a block", 0x202012, false, 0x10000, 0x1000, VEK_FLASH_INDEX_BAD, 0, 0},
        {"from inside a block", 0x202012, false, 0x1000, 0x10000, VEK_FLASH_INDEX_BAD, 0, 0},
        {"blocks by opcode 0x52", 0x1F6300, true, 0, 0x10001, VEK_SUCCESS, 0, 0x20000},
        {"short start", kSmallSectors, true, 0, 0x1000, VEK_SUCCESS, 0, 0x1000},
        {"long start", kSmallSectors, true, 0, 0x1001, VEK_SUCCESS, 0, 0x10000},
        {"step of 0x1000A", 0xBF8D00, true, 0, 0x20005, VEK_SUCCESS, 0, 0x30000},
        {"no sectors, a piece", 0x20200F, false, 0, 0x1000, VEK_FLASH_INDEX_BAD, 0, 0},
        {"no sectors, all", 0x20200F, true, 0, 0x8000, VEK_SUCCESS, 0, 0x40000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        FLASH_BOARD board(0x40000);
        ASSERT_EQ(board.UseSerialPart(c.id, 0), VEK_SUCCESS);
        BYTES expected = board.Flash;
        std::fill(expected.begin() + c.start, expected.begin() + c.end, 0xFF);
        EXPECT_EQ(c.for_length ? _VekSerialFlashEraseForLength(board.Handle, c.length)
                               : VekEraseFlashRegion(board.Handle, c.offset, c.length),
                  c.status);
        EXPECT_TRUE(board.Holds(expected));
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(SerialFlashErase, WholePart) {
    const struct {
        const char* what;
        uint32_t id;
        VEK_STATUS status;
    } cases[] = {
        {"by its command", kSmallSectors, VEK_SUCCESS},
        {"block by block", 0x204012, VEK_SUCCESS},
        {"size unknown", 0x2040FF, VEK_NO_FLASH},
        {"part unknown", 0x123456, VEK_FLASH_ID_UNKNOWN},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        FLASH_BOARD board(0x40000);
        (void)board.UseSerialPart(c.id, 0);
        const BYTES expected = c.status == VEK_SUCCESS ? BYTES(0x40000, 0xFF) : board.Flash;
        EXPECT_EQ(VekEraseFlashImage(board.Handle), c.status);
        EXPECT_TRUE(board.Holds(expected));
    }
}

TEST(SerialFlashErase, WaitsTenSecondsForASectorAndSixtyForThePart) {
    for (const bool late : {false, true}) {
        FLASH_BOARD board(0x40000);
        ASSERT_EQ(board.UseSerialPart(kSmallSectors, 0), VEK_SUCCESS);
        board.Serial.EraseTime = late ? 10'100'000 : 9'950'000;
        board.Serial.ChipEraseTime = late ? 60'500'000 : 59'950'000;
        EXPECT_EQ(VekEraseFlashRegion(board.Handle, 0, 1), late ? VEK_TIMEOUT : VEK_SUCCESS);
        VekDelayMilliseconds(1000);
        EXPECT_EQ(VekEraseFlashImage(board.Handle), late ? VEK_TIMEOUT : VEK_SUCCESS);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

}  // namespace
