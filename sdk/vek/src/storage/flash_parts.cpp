// The known serial flash parts, and the copying of one's description into an adapter.
#include "adapter.h"
#include "storage/flash_generic.h"

namespace {

constexpr uint32_t KB = 1024;
constexpr uint32_t MB = 1024 * KB;
constexpr VEK_FLASH_KIND PAGES = VEK_FLASH_KIND_PAGES;
constexpr VEK_FLASH_KIND WORDS = VEK_FLASH_KIND_AUTO_INCREMENT;
constexpr VEK_FLASH_KIND LOCKED = VEK_FLASH_KIND_PROTECTED;

constexpr uint32_t kStatusWriteMs = 10;

// ID, size, small sector, block, name; then kind, the opcodes (chip, small sector and block erase,
// read, program, write enables) and the unprotect mark. The first row stands for all unknown parts.
// A block size of 0x1000A is a step that meets every 64 KB block of those parts once.
// clang-format off
constexpr VEK_FLASH_PART_INFO kParts[] = {
    {0xFDFD, 0, 4 * KB, 64 * KB, "Generic JEDEC Flash",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0x1F65, 64 * KB, 0, 32 * KB, "Atmel 25F512",
     PAGES, 0x62, 0, 0x52, 0x03, 0x02, 0x0006, 0},
    {0x1F60, 128 * KB, 0, 32 * KB, "Atmel 25F1024",
     PAGES, 0x62, 0, 0x52, 0x03, 0x02, 0x0006, 0},
    {0x1F63, 256 * KB, 0, 64 * KB, "Atmel 25F2048",
     PAGES, 0x62, 0, 0x52, 0x03, 0x02, 0x0006, 0},
    {0x1F64, 512 * KB, 0, 64 * KB, "Atmel 25F4096",
     PAGES, 0x62, 0, 0x52, 0x03, 0x02, 0x0006, 0},
    {0x1F66, 0, 4 * KB, 0, "Atmel 25FS Family",
     PAGES, 0xC7, 0xD7, 0, 0x03, 0x02, 0x0006, 0},
    {0x1F43, 256 * KB, 4 * KB, 64 * KB, "Atmel 25DF021",
     PAGES, 0xC7, 0x20, 0xD8, 0x0B, 0x02, 0x0006, 1},
    {0x1F44, 512 * KB, 4 * KB, 64 * KB, "Atmel 25DF041A",
     PAGES, 0xC7, 0x20, 0xD8, 0x0B, 0x02, 0x0006, 1},
    {0x1F45, 1 * MB, 4 * KB, 64 * KB, "Atmel 26DF081",
     PAGES, 0xC7, 0x20, 0xD8, 0x0B, 0x02, 0x0006, 1},
    {0x1F46, 2 * MB, 4 * KB, 64 * KB, "Atmel 26DF161",
     PAGES, 0xC7, 0x20, 0xD8, 0x0B, 0x02, 0x0006, 1},
    {0x1F47, 4 * MB, 4 * KB, 64 * KB, "Atmel 26DF321",
     PAGES, 0xC7, 0x20, 0xD8, 0x0B, 0x02, 0x0006, 1},
    {0x1F27, 64 * KB, 0, 32 * KB, "Atmel 45DB321",
     PAGES, 0xC7, 0x50, 0x81, 0x03, 0x82, 0x0006, 0},
    {0x9D7B, 64 * KB, 4 * KB, 32 * KB, "PMC 25LV512",
     PAGES, 0, 0xD7, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x9D7C, 128 * KB, 4 * KB, 32 * KB, "PMC 25LV010",
     PAGES, 0, 0xD7, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x9D7D, 256 * KB, 4 * KB, 64 * KB, "PMC 25LV020",
     PAGES, 0, 0xD7, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x9D7E, 512 * KB, 4 * KB, 64 * KB, "PMC 25LV040",
     PAGES, 0, 0xD7, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x9D13, 1 * MB, 4 * KB, 64 * KB, "PMC 25LV080",
     PAGES, 0, 0xD7, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x9D14, 2 * MB, 4 * KB, 64 * KB, "PMC 25LV016",
     PAGES, 0, 0xD7, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0xC220, 0, 4 * KB, 64 * KB, "MX 25L Family",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0xC224, 2 * MB, 4 * KB, 64 * KB, "MX 25L1633E",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0x2020, 0, 0, 0, "Numonyx M25P Family",
     PAGES, 0xC7, 0, 0, 0x0B, 0x02, 0x0006, 0},
    {0x20FC, 64 * KB, 0, 32 * KB, "Numonyx M25P05",
     PAGES, 0xC7, 0, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x20FD, 128 * KB, 0, 32 * KB, "Numonyx M25P10",
     PAGES, 0xC7, 0, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x20FE, 0, 0, 64 * KB, "Numonyx M25P",
     PAGES, 0xC7, 0, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x2040, 0, 256, 64 * KB, "Numonyx M45PE Family",
     PAGES, 0, 0xDB, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x2080, 0, 256, 64 * KB, "Numonyx M25PE Family",
     PAGES, 0, 0xDB, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x20FB, 2 * MB, 4 * KB, 64 * KB, "Numonyx M25PE16",
     PAGES, 0xC7, 0x20, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x2071, 0, 4 * KB, 64 * KB, "Numonyx M25PX Family",
     PAGES, 0xC7, 0x20, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0x20BA, 4 * MB, 4 * KB, 64 * KB, "Numonyx N25Q032",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0x20BB, 8 * MB, 4 * KB, 64 * KB, "Numonyx N25Q064A",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0xEF10, 128 * KB, 0, 64 * KB, "Winbond W25P10",
     PAGES, 0xC7, 0, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0xEF11, 256 * KB, 0, 64 * KB, "Winbond W25P20",
     PAGES, 0xC7, 0, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0xEF12, 512 * KB, 0, 64 * KB, "Winbond W25P40",
     PAGES, 0xC7, 0, 0xD8, 0x0B, 0x02, 0x0006, 0},
    {0xEF40, 0, 4 * KB, 64 * KB, "Winbond W25Q Family",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0xEF30, 0, 4 * KB, 64 * KB, "Winbond W25X Family",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0x0102, 4 * MB, 4 * KB, 64 * KB, "Spansion S25FL032P",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0x0120, 16 * MB, 256, 64 * KB, "Spansion S25FL128S",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0x0140, 8 * MB, 4 * KB, 64 * KB, "Spansion S25FL208K",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0xBF41, 2 * MB, 4 * KB, 0x1000A, "SST 25VF016B",
     WORDS, 0xC7, 0x20, 0xD8, 0x0B, 0xAD, 0x5006, 1},
    {0xBF4A, 4 * MB, 4 * KB, 0x1000A, "SST 25VF032B",
     WORDS, 0xC7, 0x20, 0xD8, 0x0B, 0xAD, 0x5006, 1},
    {0xBF8D, 512 * KB, 4 * KB, 0x1000A, "SST 25VF040B",
     WORDS, 0xC7, 0x20, 0xD8, 0x0B, 0xAD, 0x5006, 1},
    {0xBF8E, 1 * MB, 4 * KB, 0x1000A, "SST 25VF080B",
     WORDS, 0xC7, 0x20, 0xD8, 0x0B, 0xAD, 0x5006, 1},
    {0xBF80, 1 * MB, 4 * KB, 32 * KB, "SST 25VF080",
     WORDS, 0x60, 0x20, 0x52, 0, 0xAF, 0x5006, 1},
    {0xBF44, 512 * KB, 4 * KB, 32 * KB, "SST 25VF040",
     WORDS, 0x60, 0x20, 0x52, 0x0B, 0xAF, 0x5006, 1},
    {0xBF43, 256 * KB, 4 * KB, 32 * KB, "SST 25VF020",
     WORDS, 0x60, 0x20, 0x52, 0x0B, 0xAF, 0x5006, 1},
    {0xBF49, 128 * KB, 4 * KB, 32 * KB, "SST 25VF010",
     WORDS, 0x60, 0x20, 0x52, 0x0B, 0xAF, 0x5006, 1},
    {0x1F86, 0, 0, 64 * KB, "Protected Atmel Flash",
     LOCKED, 0x62, 0, 0x52, 0x03, 0x02, 0x0006, 0},
    {0xBF86, 0, 4 * KB, 32 * KB, "Protected SST Flash",
     LOCKED, 0x60, 0x20, 0x52, 0x03, 0x02, 0x5006, 1},
    {0xC286, 0, 4 * KB, 64 * KB, "Protected MX Flash",
     LOCKED, 0x60, 0x20, 0x52, 0x03, 0x02, 0x5006, 0},
    {0x9D86, 0, 4 * KB, 32 * KB, "Protected PMC Flash",
     LOCKED, 0xC7, 0xD7, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0x2086, 0, 256, 64 * KB, "Protected Numonyx Flash",
     LOCKED, 0, 0xDB, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0xBF00, 0, 4 * KB, 32 * KB, "Protected SST Flash",
     LOCKED, 0x60, 0x20, 0x52, 0x03, 0x02, 0x5006, 1},
    {0x9D00, 0, 4 * KB, 32 * KB, "Protected PMC Flash",
     LOCKED, 0xC7, 0xD7, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0x2000, 0, 256, 64 * KB, "Protected Numonyx Flash",
     LOCKED, 0, 0xDB, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0x1C30, 0, 4 * KB, 64 * KB, "EON EN25Q  Family",
     LOCKED, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0x1C70, 2 * MB, 4 * KB, 64 * KB, "EON EN25QH16 Flash",
     LOCKED, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0xF832, 2 * MB, 4 * KB, 64 * KB, "Fidelix FM25S16A",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0x3730, 512 * KB, 4 * KB, 64 * KB, "Amic A25L040M",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 1},
    {0x8C30, 512 * KB, 4 * KB, 64 * KB, "ESMT F25L04PA",
     PAGES, 0xC7, 0x20, 0xD8, 0x03, 0x02, 0x0006, 0},
    {0xFAFA, 0, 4 * KB, 0, "Protected Flash",
     LOCKED, 0xC7, 0x20, 0, 0x03, 0x02, 0x0000, 0},
    {0xFEFE, 0, 4 * KB, 0, "40G Protected Flash",
     LOCKED, 0xC7, 0x20, 0, 0x03, 0x02, 0x0000, 0},
};
// clang-format on

}  // namespace

bool _VekFindFlashPart(uint16_t* id, const VEK_FLASH_PART_INFO** part) {
    VekDebugPrint(VEK_TRACE_FLASH, "Trying to find FlashID: 0x%04x\n", *id);
    for (const VEK_FLASH_PART_INFO& row : kParts) {
        if (row.Id != *id) continue;
        *part = &row;
        return true;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash ID not found, assuming generic flash\n");
    *id = VEK_FLASH_ID_GENERIC;
    *part = &kParts[0];
    return false;
}

VEK_STATUS _VekApplyFlashPartInfo(VEK_ADAPTER_HANDLE handle, const VEK_FLASH_PART_INFO* part,
                                  uint32_t size) {
    if (handle == nullptr || part == nullptr) return VEK_INVALID_PARAMETER;
    VEK_FLASH_INFO& flash = handle->Flash;
    flash.FlashId = flash.PartId = part->Id;
    flash.FlashDeviceSize = flash.PartSize = size;
    flash.PartName = part->Name;
    flash.SmallSectorSize = part->SmallSectorSize;
    flash.BlockSize = part->BlockSize;
    flash.Kind = part->Kind;
    flash.ChipEraseOpcode = part->ChipEraseOpcode;
    flash.SmallSectorEraseOpcode = part->SmallSectorEraseOpcode;
    flash.BlockEraseOpcode = part->BlockEraseOpcode;
    flash.ReadOpcode = part->ReadOpcode;
    flash.ProgramOpcode = part->ProgramOpcode;
    flash.WriteEnableOpcodes = part->WriteEnableOpcodes;
    flash.Unprotect = part->Unprotect;
    flash.PartApplied = 1;
    _VekSerialFlashUnprotect(handle);
    return VEK_SUCCESS;
}

void _VekSerialFlashUnprotect(VEK_ADAPTER_HANDLE handle) {
    if (handle->Flash.Unprotect != 1) return;
    // Refused where the firmware keeps the pins; the protection is its affair then.
    (void)CallSlot(handle->Table.WriteFlashStatusRegister, handle, 1);
    VekDelayMilliseconds(kStatusWriteMs);
}
