/*
 * Checks the helpers on fixed values and on running out of memory. The allocation failures are
 * ordered from the machine with MachineFail, which names the allocation that is to fail, so the
 * order in which the code allocates is part of what these tests rely on.
 */
#include "tulm/test_support.h"

#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"

namespace {

// The second line is the well-known check value of CRC-32. Four bytes of ones cancel the initial
// ones to 0, which the final inversion turns into 0xFFFFFFFF; with no data the two inversions
// cancel out to 0.
TEST(Crc32, IsThatOfEthernet) {
    EXPECT_EQ(TulmCalculateCrc32(nullptr, 0), 0u);
    EXPECT_EQ(TulmCalculateCrc32("123456789", 9), 0xCBF43926);
    EXPECT_EQ(TulmCalculateCrc32("\xFF\xFF\xFF\xFF", 4), 0xFFFFFFFF);
}

TEST(StatusString, IsCutToTheBufferAndSaysWhatItNeeds) {
    // The rows step the room down from an exact fit to one too few and to none. With room 0 not
    // even a terminator may be written, so the old text survives.
    const struct {
        VEK_STATUS code;
        uint32_t room;
        VEK_STATUS status;
        const char* text;
        uint32_t needed;
    } cases[] = {
        {VEK_SUCCESS, 8, VEK_SUCCESS, "Success", 8},
        {VEK_SUCCESS, 7, VEK_NOT_ENOUGH_SPACE, "Succes", 8},
        {VEK_SUCCESS, 0, VEK_NOT_ENOUGH_SPACE, "untouched", 8},
        {VEK_STATUS{0x12345}, 8, TULM_STRING_NOT_FOUND, "", 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // Holds 10 bytes, more than the largest room of 8, so `length` alone limits what is
        // written.
        char buffer[] = "untouched";
        uint32_t length = c.room;
        EXPECT_EQ(TulmGetStatusString(c.code, buffer, &length), c.status);
        EXPECT_STREQ(buffer, c.text);
        EXPECT_EQ(length, c.needed);
    }
}

TEST(NewParameters, HaveTheDefaultsOnlyOnRequestAndAreNullWithoutMemory) {
    LISTED_ADAPTER listed;
    for (const bool defaults : {false, true}) {
        TULM_TXRX_PARAMETERS* parameters = TulmCreateTxrxParameters(defaults);
        ASSERT_NE(parameters, nullptr);
        EXPECT_EQ(parameters->ClearStatsCounts, defaults);
        // Written as a number, so a changed constant for the default format does not slip through.
        EXPECT_EQ(parameters->PacketFormat, defaults ? 0xFFFF'FFFF'FF02'0000 : 0);
        VekFreeMemory(parameters);
    }
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(TulmCreateTxrxParameters(true), nullptr);
}

TEST(InterruptSetUp, GivesEveryVectorAWordOrLeavesNothingBehind) {
    WATCHED_ADAPTER watched;
    const VEK_ADAPTER_HANDLE handle = watched.Adapter->VekHandle;
    // The mask has bits 0, 1, 4 and 31: neighbours, a gap and the top bit, where the loop over the
    // causes has to end.
    handle->Table.GetMsixInformation = [](auto, uint32_t* vectors, auto, auto, auto,
                                          uint8_t* found) {
        *vectors = 0x8000'0013;
        *found = 1;
        return VEK_SUCCESS;
    };
    handle->Table.GetMsiCapability = [](auto, auto, uint8_t* found) {
        *found = 1;
        return VEK_SUCCESS;
    };
    // A reference into the adapter, so it shows the result of each new set-up.
    const TULM_INTERRUPT_TEST_AREA& area = watched.Adapter->InterruptTest;
    for (uint32_t failing : {0, 1, 2, 3}) {  // nothing, the rows, their page, the MSI page
        SCOPED_TRACE(failing);
        MachineFail(MACHINE_ALLOCATION, failing);
        TulmSetupInterruptTest(watched.Adapter);
        // Failing the rows or their page must leave neither of them. The third allocation belongs
        // to MSI and does not touch them.
        const bool rows = failing == 0 || failing == 3;
        EXPECT_EQ(area.MsiPage != nullptr, failing != 3);
        EXPECT_EQ(area.MessagePage != nullptr, rows);
        // Asserted, because the checks below read through Rows.
        ASSERT_EQ(area.Rows != nullptr, rows);
        ASSERT_EQ(area.RowCount, rows ? 4u : 0u);
        if (rows) {
            // Row 2 belongs to the third set bit, bit 4, and its word lies 2 * 4 = 8 bytes into
            // the page. Row 3 has cause 0x80000000, whose inverse is 0x7FFFFFFF.
            EXPECT_EQ(area.Rows[2].Cause, 0x10u);
            EXPECT_EQ(area.Rows[3].MessageData, 0x7FFF'FFFFu);
            EXPECT_EQ(area.Rows[2].Message, static_cast<char*>(area.MessagePage) + 8);
            EXPECT_EQ(area.Rows[2].PhysicalAddress, VekGetPhysicalAddress(area.MessagePage) + 8);
        }
        // The next set-up overwrites these pointers, so each round frees its own memory first.
        VekFreeMemory(area.Rows);
        VekFreeDeviceDmaMemory(handle, area.MessagePage);
        VekFreeDeviceDmaMemory(handle, area.MsiPage);
    }
}

}  // namespace
