#include "module0/flash/k30x_protected_flash.h"

#include <iterator>
#include <span>

#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/flash/k30x_flash_registers.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"

namespace {

constexpr BIT_FIELD EECD_SIZE_CODE = Bits(14, 11);  // 128 bytes << code
constexpr BIT_FIELD NVM_NOT_SST = Bits(5, 5);       // of NVM_CHIP_ERASE_WORD

constexpr uint32_t kLeastBytes = 128;
constexpr uint32_t kSharedBytes = 0x8'0000;
constexpr uint32_t kTrialBytes = 0x10'0000;
constexpr uint32_t kShadowRamWords = 2048;

// The test image has all ones here. A commit goes to either bank.
constexpr uint32_t kMarkInFirstBank = 0x0046;
constexpr uint32_t kMarkInSecondBank = 0x1046;
constexpr uint32_t kMarkMs = 100;
constexpr uint32_t kCommitMs = 200;

struct PART_OF_OPCODE {
    uint8_t Opcode;
    uint16_t Id;
};

constexpr PART_OF_OPCODE kByChipErase[] = {
    {0x62, FLASH_ID_PROTECTED_ATMEL},
    {0x60, FLASH_ID_PROTECTED_SST},
    {0xC7, FLASH_ID_PROTECTED_PMC},
    {0x00, FLASH_ID_PROTECTED_NUMONYX},
};

constexpr PART_OF_OPCODE kSharedBySectorErase[] = {
    {0x20, 0xBF00},
    {0xD7, 0x9D00},
    {0xDB, 0x2000},
};

struct CANDIDATE {
    uint16_t Id;
    uint8_t ChipErase;
    uint8_t SectorErase;
    uint32_t SectorSize;
    bool NotSst;
};

constexpr CANDIDATE kCandidates[] = {
    {FLASH_ID_PROTECTED_SST, 0x60, 0x20, FLASH_LARGE_SECTOR, false},
    {FLASH_ID_PROTECTED_PMC, 0xC7, 0xD7, FLASH_LARGE_SECTOR, true},
    {FLASH_ID_PROTECTED_NUMONYX, 0x00, 0xDB, FLASH_SMALL_SECTOR, true},
};

// The rest of the shadow RAM is erased words.
// clang-format off
constexpr uint16_t kTestImage[] = {
    0x8888, 0x8888, 0x8887, 0x0B30, 0xFFFF, 0x00AB, 0xFFFF, 0xFFFF,
    0xFFFF, 0xFFFF, 0x226B, 0x0000, VEK_VENDOR_ID, VEK_DEVICE_K363_T1, VEK_VENDOR_ID, 0x9D5E,
    0x0001, 0x2000, 0x7E14, 0x0000, 0x0000, 0x0008, 0x0000, 0x0700,
    0x6CC9, 0x3150, 0x070E, 0x040B, 0x0984, 0x0000, 0xC100, 0x0706,
    0x1000, 0x0000, 0x0F04, 0xFFFF, 0x4D01, 0xFFFF, 0xFFFF, 0xFFFF,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,
    0x0100, 0x4000, 0x0001, 0x4007, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,
    0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF,
    0x8000, 0x8000, VEK_DEVICE_K363_T2, VEK_DEVICE_K363_T3, VEK_DEVICE_K364_T1, 0x0000, 0x0000, 0x0000,
    0x00F0, 0x0EC0, 0x6000, 0x0000, 0xE000, 0x0000, 0x0701, 0x000C,
};
// clang-format on
static_assert(std::size(kTestImage) == 80);

constexpr VEK_DEBUG_MASK TRACE_ENTRY = VEK_TRACE_ENTRY | VEK_TRACE_INIT;

// 0: no row has the opcode.
uint16_t PartByOpcode(uint32_t opcode, std::span<const PART_OF_OPCODE> rows) {
    for (const PART_OF_OPCODE& row : rows) {
        if (row.Opcode == opcode) return row.Id;
    }
    return 0;
}

VEK_STATUS Apply(VEK_ADAPTER_HANDLE handle, uint16_t* id, uint32_t size) {
    const VEK_FLASH_PART_INFO* part = nullptr;
    _VekFindFlashPart(id, &part);
    return _VekApplyFlashPartInfo(handle, part, size);
}

// Several makers' parts share a chip erase, so the row may have another sector erase than the one
// by which the NVM is updated. Stored in the NVM, that would be the end of its updates.
void TakeSectorEraseOfNvm(VEK_FLASH_INFO& flash, uint32_t opcodes) {
    const uint32_t sector_erase = GetBits(opcodes, FLOP_SECTOR_ERASE);
    if (opcodes == UINT32_MAX) {  // a read that failed: the row is a guess
        flash.PartApplied = 0;
    } else if (sector_erase != 0) {
        flash.SmallSectorEraseOpcode = sector_erase;
        if (flash.SmallSectorSize == 0) return;
        flash.SmallSectorSize =
            GetBits(opcodes, FLOP_LARGE_SECTORS) ? FLASH_LARGE_SECTOR : FLASH_SMALL_SECTOR;
    }
}

VEK_STATUS _VekK30xGetConfiguredSkarrowFlashIdAndSize(VEK_ADAPTER_HANDLE handle, uint32_t* size,
                                                      uint16_t* id) {
    VekDebugPrint(TRACE_ENTRY,
                  "Entering _VekK30xGetConfiguredSkarrowFlashIdAndSize - reading and setting flash "
                  "ID and size from the NVM\n");
    *size = kLeastBytes << GetBits(StorageRegister(handle, DOVRA_EECD), EECD_SIZE_CODE);
    const uint32_t opcodes = StorageRegister(handle, K30X_FLOP);
    *id = PartByOpcode(GetBits(opcodes, FLOP_CHIP_ERASE), kByChipErase);
    const VEK_STATUS status = Apply(handle, id, *size);
    TakeSectorEraseOfNvm(handle->Flash, opcodes);
    return status;
}

VEK_STATUS _VekK30xFillAndCommitShadowRam(VEK_ADAPTER_HANDLE handle, const CANDIDATE& part) {
    VekDebugPrint(TRACE_ENTRY,
                  "Entering _VekK30xFillAndCommitShadowRam - Filling and committing shadow RAM "
                  "with test image\n");
    const bool large = part.SectorSize == FLASH_LARGE_SECTOR;
    (void)VekWriteMacRegister32(handle, K30X_FLOP,
                                FlopValue(part.ChipErase, part.SectorErase, large, part.NotSst));
    (void)VekWriteEeprom16(handle, NVM_SECTOR_ERASE_WORD,
                           PutBits(uint16_t{0}, NVM_ERASE_OPCODE, part.SectorErase));
    (void)VekWriteEeprom16(
        handle, NVM_FLASH_WORD,
        PutBits(uint16_t{NVM_FLASH_SIGNATURE | NVM_FLASH_OPTION}, NVM_FLASH_LARGE_SECTORS, large));
    const uint16_t chip_erase = PutBits(uint16_t{0}, NVM_ERASE_OPCODE, part.ChipErase);
    (void)VekWriteEeprom16(handle, NVM_CHIP_ERASE_WORD,
                           PutBits(chip_erase, NVM_NOT_SST, part.NotSst));
    (void)ChangeStorageRegister(handle, DOVRA_EECD, 0, EECD_COMMIT);
    VekDelayMilliseconds(kCommitMs);

    uint8_t first = 0;
    uint8_t second = 0;
    (void)VekReadFlash8(handle, kMarkInFirstBank, &first);
    (void)VekReadFlash8(handle, kMarkInSecondBank, &second);
    const bool erased = first == ERASED_FLASH_BYTE || second == ERASED_FLASH_BYTE;
    return erased ? VEK_SUCCESS : VEK_FLASH_ID_UNKNOWN;
}

// Only an erase brings the ones back.
void MarkBothBanks(VEK_ADAPTER_HANDLE handle) {
    (void)VekFlashWriteEnable(handle);
    (void)VekWriteFlash8(handle, kMarkInFirstBank, 0);
    VekDelayMilliseconds(kMarkMs);
    (void)VekWriteFlash8(handle, kMarkInSecondBank, 0);
    (void)VekFlashWriteDisable(handle);
    VekDelayMilliseconds(kMarkMs);
}

VEK_STATUS _VekK30xGetSkarrowFlashIdAndSize(VEK_ADAPTER_HANDLE handle, uint32_t* size,
                                            uint16_t* id) {
    VekDebugPrint(TRACE_ENTRY,
                  "Entering _VekK30xGetSkarrowFlashIdAndSize - using protected flash trial and "
                  "error mechanism to detect the flash\n");
    (void)ChangeStorageRegister(handle, DOVRA_EECD, EECD_AUTONOMOUS_UPDATE, 0);
    MarkBothBanks(handle);
    for (uint32_t word = 0; word < kShadowRamWords; ++word) {
        (void)VekWriteEeprom16(handle, word,
                               word < std::size(kTestImage) ? kTestImage[word] : NVM_ERASED_WORD);
    }
    for (const CANDIDATE& part : kCandidates) {
        if (_VekK30xFillAndCommitShadowRam(handle, part) != VEK_SUCCESS) continue;
        *id = part.Id;
        *size = kTrialBytes;
        return Apply(handle, id, *size);
    }
    *id = K30X_FLASH_ID_NONE;
    *size = 0;
    return VEK_FLASH_ID_UNKNOWN;
}

// Without a match the outputs stay as they are.
VEK_STATUS _VekK30xGetSharedFlashIdFromFlop(VEK_ADAPTER_HANDLE handle, uint32_t* size,
                                            uint16_t* id) {
    const uint32_t opcodes = StorageRegister(handle, K30X_FLOP);
    const uint16_t found = PartByOpcode(GetBits(opcodes, FLOP_SECTOR_ERASE), kSharedBySectorErase);
    if (found == 0) return VEK_FLASH_ID_UNKNOWN;
    *id = found;
    *size = kSharedBytes;
    return Apply(handle, id, *size);
}

void IdentifySharedFlash(VEK_ADAPTER_HANDLE handle, uint32_t* size, uint16_t* id) {
    *id = K30X_FLASH_ID_SHARED;
    *size = kSharedBytes;
    handle->Flash.FlashSize = 0;
    handle->Flash.PartApplied = 0;
    VekDebugPrint(VEK_TRACE_INIT,
                  "Shared and protected flash. Reading configuration data from register set\n");
    (void)_VekK30xGetSharedFlashIdFromFlop(handle, size, id);
    // The correction writes to the NVM, which an opening for the flash alone leaves as it is.
    if ((handle->InitFlags & (VEK_INIT_SHADOW_RAM | VEK_INIT_TRANSMIT_RECEIVE)) == 0) return;
    EepromWordCount(handle);  // detects the EEPROM
    VekDebugPrint(VEK_TRACE_INIT, "Validating and correcting EEPROM checksum\n");
    (void)dovra_validate_nvm_checksum(_VekK30xHw(handle));
}

}  // namespace

void _VekK30xIdentifyProtectedFlash(VEK_ADAPTER_HANDLE handle, uint32_t* size, uint16_t* id) {
    if ((StorageRegister(handle, DOVRA_EECD) & EECD_FLASH_WRITABLE) == 0) {
        return IdentifySharedFlash(handle, size, id);
    }
    handle->Flash.Unprotect = 1;
    _VekSerialFlashUnprotect(handle);
    if (_VekK30xIsEepromValid(handle)) {
        (void)_VekK30xGetConfiguredSkarrowFlashIdAndSize(handle, size, id);
    } else if (EepromWordCount(handle) != 0) {  // else the test image would not get there
        (void)_VekK30xGetSkarrowFlashIdAndSize(handle, size, id);
    }
}
