// What the public flash, EEPROM and PHY-storage operations decide by themselves.
#include <gtest/gtest.h>

#include <algorithm>

#include "storage/flash_fixture.h"
#include "testing/progress_fixture.h"
#include "testing/trace_fixture.h"

namespace {

// For slots that need only be reached.
template <typename... Parameters>
VEK_STATUS Reached(Parameters...) {
    return VEK_STATUS_NOT_SET;
}

TEST(FlashOwnership, ReachesTheFamilyOnlyForAChange) {
    FLASH_BOARD board(0x1000);
    const VEK_FLASH_INFO& flash = board.Handle->Flash;
    const TRACE_RECORDER trace(VEK_TRACE_FLASH);
    EXPECT_EQ(VekAcquireFlashOwnership(board.Handle, 1), VEK_SUCCESS);
    EXPECT_FALSE(trace.Has("Warning"));
    EXPECT_EQ(VekAcquireFlashOwnership(board.Handle, 1), VEK_SUCCESS);
    EXPECT_TRUE(trace.Has("Warning! Trying to reacquire flash ownership!\n"));
    EXPECT_EQ(board.Grants, 1u);

    EXPECT_EQ(VekAcquireFlashOwnership(board.Handle, 2), VEK_SUCCESS);
    EXPECT_EQ(board.Grants, 2u);
    EXPECT_TRUE(flash.ReadOwned && !flash.WriteOwned);
    board.GrantsLeft = 0;
    EXPECT_EQ(VekAcquireFlashOwnership(board.Handle, 1), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_TRUE(board.HoldsNothing());

    board.Handle->Table.ReleaseFlashOwnership = Reached;
    EXPECT_EQ(VekReleaseFlashOwnership(board.Handle), VEK_SUCCESS);
    EXPECT_TRUE(trace.Has("Warning! Trying to release flash ownership that was not acquired!\n"));
    board.GrantsLeft = 1;
    EXPECT_EQ(VekAcquireFlashOwnership(board.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(VekReleaseFlashOwnership(board.Handle), VEK_STATUS_NOT_SET);
    EXPECT_TRUE(flash.WriteOwned);
}

TEST(FlashQueries, AnswerFromTheRecordByItsId) {
    FLASH_BOARD board(0x1000);
    board.Handle->Flash.FlashSize = 5;
    board.Handle->Flash.FlashDeviceSize = 6;
    for (const auto& [id, status] :
         {std::pair{0xEF40, VEK_SUCCESS}, {0x1234, VEK_FLASH_ID_UNKNOWN}, {0x9090, VEK_NO_FLASH}}) {
        board.Handle->Flash.FlashId = id;
        uint32_t size = 0, chip_size = 0;
        uint16_t found = 0;
        VEK_FLASH_INFO information = {};
        EXPECT_EQ(VekGetFlashSize(board.Handle, &size), status);
        EXPECT_EQ(VekGetFlashChipSize(board.Handle, &chip_size), status);
        EXPECT_EQ(VekGetFlashId(board.Handle, &found), status);
        EXPECT_EQ(std::tuple(size, chip_size, found), std::tuple(5u, 6u, id));
        const bool exists = status != VEK_NO_FLASH;
        EXPECT_EQ(VekGetFlashInformation(board.Handle, &information),
                  exists ? VEK_SUCCESS : status);
        EXPECT_EQ(information.FlashId, exists ? id : 0);
    }
}

TEST(FlashOperations, GuardTheirSlots) {
    FLASH_BOARD board(0x1000);
    VEK_ADAPTER_HANDLE handle = board.Handle;
    handle->Table.EraseFlashRegion = Reached;
    handle->Table.UpdateFlashModule = Reached;
    handle->Table.GetFlashModuleSize = Reached;
    handle->Table.WriteSharedFlashImageEx = Reached;
    uint8_t byte = 0;
    EXPECT_EQ(VekEraseFlashRegion(handle, 0, 1), VEK_NO_FLASH);
    handle->Flash.FlashId = 0x0120;
    EXPECT_EQ(VekEraseFlashRegion(handle, 0x1F000, 0x1000), VEK_STATUS_NOT_SET);
    EXPECT_EQ(VekEraseFlashRegion(handle, 0x1F000, 0x1001), VEK_FLASH_INDEX_BAD);
    EXPECT_EQ(VekEraseFlashRegion(handle, 0xFFFFF000, 0x2000), VEK_FLASH_INDEX_BAD);
    EXPECT_EQ(VekUpdateFlashModule(handle, 0, nullptr, 1), VEK_FLASH_CHIP_NOT_SUPPORTED);
    EXPECT_EQ(VekWriteSharedFlashImage(handle, &byte, 1, nullptr), VEK_FLASH_CHIP_NOT_SUPPORTED);
    handle->Flash.FlashId = 0x0140;
    EXPECT_EQ(VekEraseFlashRegion(handle, 0x1F000, 0x1001), VEK_STATUS_NOT_SET);
    EXPECT_EQ(VekUpdateFlashModule(handle, 28, &byte, 1), VEK_STATUS_NOT_SET);
    EXPECT_EQ(VekUpdateFlashModule(handle, 29, &byte, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetFlashModuleSize(handle, 28, nullptr), VEK_STATUS_NOT_SET);
    EXPECT_EQ(VekGetFlashModuleSize(handle, 29, nullptr), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReadFlashModule(handle, 1, 0, nullptr, 0), VEK_WRONG_MODULE_FOR_DEVICE);
    EXPECT_EQ(VekWriteSharedFlashImage(handle, &byte, 1, RecordProgress), VEK_STATUS_NOT_SET);
    EXPECT_TRUE(RecordedProgress().empty());
}

TEST(EepromOperations, StandInForTheFamilyAndReportTheFirstFailure) {
    FLASH_BOARD board(0x1000);
    VEK_ADAPTER_HANDLE handle = board.Handle;
    const BYTES address = {1, 2, 3, 4, 5, 6};
    BYTES found(6);
    uint32_t number = 0;
    board.Words[8] = 0x1234;
    board.Words[9] = 0x5678;
    for (const uint32_t n : {1, 2, 0}) {
        const VEK_STATUS status = n != 0 ? VEK_IO_FAILURE : VEK_SUCCESS;
        board.FailingAccess = n;
        EXPECT_EQ(VekWriteMacAddressToEeprom(handle, 0, address.data()), status);
        board.FailingAccess = n;
        EXPECT_EQ(VekReadMacAddressFromNvm(handle, 0, found.data()), status);
        board.FailingAccess = n;
        EXPECT_EQ(VekReadPbaNumber(handle, &number), status);
    }
    EXPECT_EQ(board.Words[2], 0x0605);
    EXPECT_EQ(found, address);
    EXPECT_EQ(number, 0x12345678u);
    EXPECT_EQ(VekReadMacAddressFromNvm(handle, 1, found.data()), VEK_FEATURE_NOT_SUPPORTED);
    EXPECT_EQ(VekWriteMacAddressToEeprom(handle, 1, address.data()), VEK_NOT_IMPLEMENTED);

    const TRACE_RECORDER trace(VEK_TRACE_EEPROM);
    board.FailingAccess = 11;
    EXPECT_EQ(VekEraseEeprom(handle), VEK_IO_FAILURE);
    EXPECT_TRUE(trace.Has("Write to word 10 failed code c86a8002 IO Failure\n"));
    EXPECT_EQ(VekEraseEeprom(handle), VEK_SUCCESS);
    EXPECT_EQ(std::ranges::count(board.Words, 0xFFFF), 64);
}

TEST(PhyStorage, IsDetectedOnceAndBoundsEveryAccess) {
    FLASH_BOARD board(0x1000);
    VEK_ADAPTER_HANDLE handle = board.Handle;
    VEK_ADAPTER_FUNCTION_TABLE& table = handle->Table;
    table.ReadPhyFlash8 = table.ReadPhyEeprom8 = Reached;
    table.WritePhyFlash8 = table.WritePhyEeprom8 = Reached;
    table.ReadPhyFlashImage = table.ReadPhyEepromImage = Reached;
    table.WritePhyFlashImage = table.WritePhyEepromImage = Reached;
    uint8_t byte = 0;
    EXPECT_EQ(VekReadPhyFlash8(handle, 0, &byte), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(VekReadPhyEeprom8(nullptr, 0, &byte), VEK_INVALID_PARAMETER);
    table.DetectPhyFlash = [](VEK_ADAPTER_HANDLE h) {
        h->PhyFlash.Size += 100;
        h->PhyFlash.Detected = 1;
        return VEK_SUCCESS;
    };
    table.DetectPhyEeprom = [](VEK_ADAPTER_HANDLE h) {
        h->PhyEeprom.Size += 50;
        h->PhyEeprom.Detected = 1;
        return VEK_SUCCESS;
    };
    for (const uint32_t over : {0, 1}) {
        const VEK_STATUS status = over ? VEK_INVALID_PARAMETER : VEK_STATUS_NOT_SET;
        EXPECT_EQ(VekReadPhyFlash8(handle, 99 + over, &byte), status);
        EXPECT_EQ(VekWritePhyFlash8(handle, 99 + over, 0), status);
        EXPECT_EQ(VekReadPhyFlashImage(handle, &byte, 100 - over, nullptr), status);
        EXPECT_EQ(VekWritePhyFlashImage(handle, &byte, 100 + over, 0, nullptr), status);
        EXPECT_EQ(VekReadPhyEeprom8(handle, 49 + over, &byte), status);
        EXPECT_EQ(VekWritePhyEeprom8(handle, 49 + over, 0), status);
        EXPECT_EQ(VekReadPhyEepromImage(handle, &byte, 50 - over, nullptr), status);
        EXPECT_EQ(VekWritePhyEepromImage(handle, &byte, 50 + over, 0, nullptr), status);
    }
}

TEST(PhyStorage, OwnershipReachesTheFamilyOnlyForAChange) {
    FLASH_BOARD board(0x1000);
    VEK_ADAPTER_FUNCTION_TABLE& table = board.Handle->Table;
    const auto succeed = [](VEK_ADAPTER_HANDLE) { return VEK_SUCCESS; };
    EXPECT_EQ(VekAcquirePhyFlashOwnership(board.Handle), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(VekReleasePhyFlashOwnership(board.Handle), VEK_SUCCESS);
    table.AcquirePhyFlashOwnership = succeed;
    EXPECT_EQ(VekAcquirePhyFlashOwnership(board.Handle), VEK_SUCCESS);
    table.AcquirePhyFlashOwnership = Reached;
    EXPECT_EQ(VekAcquirePhyFlashOwnership(board.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekReleasePhyFlashOwnership(board.Handle), VEK_NOT_IMPLEMENTED);
    table.ReleasePhyFlashOwnership = succeed;
    EXPECT_EQ(VekReleasePhyFlashOwnership(board.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekAcquirePhyFlashOwnership(board.Handle), VEK_STATUS_NOT_SET);
}

}  // namespace
