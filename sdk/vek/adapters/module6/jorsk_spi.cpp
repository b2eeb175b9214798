#include "module6/jorsk_spi.h"

#include "module6/jorsk_adapter.h"
#include "registers/confirmed_read.h"
#include "registers/repeated_write.h"
#include "storage/flash_generic.h"

namespace {

constexpr uint32_t SEMAPHORE = JORSK_BAR4 | 0x800;
constexpr BIT_FIELD SEMAPHORE_TAKEN = Bits(0, 0);
// All ones while the flash is owned.
constexpr uint32_t MASKED_PAIR_LOW = JORSK_BAR4 | 0x442;
constexpr uint32_t MASKED_PAIR_HIGH = JORSK_BAR4 | 0x443;

constexpr uint8_t WRITE_STATUS = 0x01;
constexpr uint8_t WRITE_DISABLE = 0x04;
constexpr uint8_t READ_STATUS = 0x05;
constexpr uint8_t WRITE_ENABLE = 0x06;
constexpr uint8_t STATUS_WRITE_ENABLE = 0x50;
constexpr uint8_t READ_JEDEC_ID = 0x9F;
constexpr uint8_t ATMEL_READ_STATUS = 0xD7;
constexpr uint32_t ATMEL_USE_BINARY_PAGES = 0x3D2A'80A6;

constexpr BIT_FIELD HEADER_NEW_STATUS = Bits(23, 16);
constexpr uint8_t STATUS_UNPROTECTED = 0x02;
constexpr uint8_t STATUS_PROTECTED = 0xBE;
constexpr BIT_FIELD STATUS_PROTECTION = Bits(5, 2);
constexpr BIT_FIELD STATUS_BUSY = Bits(0, 0);
constexpr BIT_FIELD ATMEL_STATUS_READY = Bits(7, 7);
constexpr BIT_FIELD ATMEL_STATUS_PROTECTED = Bits(1, 1);
constexpr BIT_FIELD ATMEL_STATUS_BINARY_PAGES = Bits(0, 0);

constexpr BIT_FIELD JEDEC_MAKER = Bits(31, 24);
constexpr BIT_FIELD JEDEC_FLASH_ID = Bits(31, 16);
constexpr BIT_FIELD JEDEC_ATMEL_DENSITY = Bits(20, 16);  // 2 stands for 128 KB
constexpr BIT_FIELD JEDEC_CAPACITY = Bits(12, 8);        // an exponent of two
constexpr uint32_t MAKER_NUMONYX = 0x20;
constexpr uint32_t MAKER_WINBOND = 0xEF;

constexpr uint32_t ATMEL_BINARY_PAGE = 512;

constexpr uint32_t kSemaphoreTries = 10;
constexpr uint32_t kSemaphorePauseUs = 800'000;
constexpr uint32_t kOwnershipSettlesMs = 100;
constexpr uint32_t kCommandStartsUs = 2;
constexpr uint32_t kControllerPolls = 100;
constexpr uint32_t kControllerPauseUs = 10;
constexpr uint32_t kPartPolls = 100'001;
constexpr uint32_t kPartPauseUs = 10'000;
constexpr uint32_t kBeforeStatusWriteUs = 5;
constexpr uint32_t kStatusWritePolls = 20;

VEK_STATUS Tell(VEK_ADAPTER_HANDLE handle, uint8_t opcode) {
    JORSK_SPI spi = {handle};
    spi.Tell(opcode);
    return spi.Status;
}

VEK_STATUS StatusOfId(VEK_ADAPTER_HANDLE handle) {
    return _VekGetFlashPartName(handle->Flash.FlashId, nullptr);
}

// ---- Identification

constexpr char kIdentifier[] = "_VekJorskGetFlashInformation";

uint32_t CapacityOf(uint32_t jedec_id, bool is_atmel) {
    if (!is_atmel) return 1u << GetBits(jedec_id, JEDEC_CAPACITY);
    return static_cast<uint32_t>(uint64_t{32 * 1024} << GetBits(jedec_id, JEDEC_ATMEL_DENSITY));
}

void FindAtmelPageSize(JORSK_SPI& spi) {
    const uint32_t status = spi.Ask(ATMEL_READ_STATUS, 1, &JORSK_SPI::Settings);
    if (!spi.Ok()) return;
    VekDebugPrint(VEK_TRACE_FLASH, "Flash Status Register=0x%08x\n", status);
    const bool binary = GetBits(status, ATMEL_STATUS_BINARY_PAGES);
    spi.Handle->Flash.SmallSectorSize = binary ? ATMEL_BINARY_PAGE : JORSK_ATMEL_LONG_PAGE;
    if (!binary) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: Detected unsupported page size\n", kIdentifier);
        VekDebugPrint(VEK_TRACE_FLASH, "%s: *** Changing page size. Sending command 0x%08x\n",
                      kIdentifier, ATMEL_USE_BINARY_PAGES);
        spi.Write(JORSK_SPI_HEADER, ATMEL_USE_BINARY_PAGES);
        spi.Issue(spi.Settings() | JorskSpiHeader(4) | JORSK_SPI_DESELECT);
        VekDebugPrint(VEK_TRACE_FLASH, "POWER CYCLE IS REQUIRED FOR FURTHER OPERATION.\n");
    }
    if (GetBits(status, ATMEL_STATUS_PROTECTED)) {
        VekDebugPrint(VEK_TRACE_FLASH, "Sector protection is enabled on this FLASH!\n");
    }
}

void Identify(JORSK_SPI& spi) {
    VEK_FLASH_INFO& flash = spi.Handle->Flash;
    const uint32_t jedec_id = spi.Ask(READ_JEDEC_ID, 4, &JORSK_SPI::SettingsWithoutClock);
    if (!spi.Ok()) return;
    VekDebugPrint(VEK_TRACE_FLASH, "Detected Jedec ID is 0x%08x\n", jedec_id);
    if (jedec_id == 0 || jedec_id == UINT32_MAX) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: FAILED to read Flash Jedec ID.\n", kIdentifier);
        return spi.Note(VEK_NO_FLASH);
    }
    flash.FlashId = flash.PartId = static_cast<uint16_t>(GetBits(jedec_id, JEDEC_FLASH_ID));
    const uint32_t capacity = CapacityOf(jedec_id, JorskHasAtmelFlash(spi.Handle));
    flash.FlashDeviceSize = flash.PartSize = capacity;
    flash.FlashSize = JORSK_FLASH_BYTES;

    // The generic row is not applied: it would write the status register of an unknown part.
    const VEK_FLASH_PART_INFO* part = nullptr;
    if (!_VekFindFlashPart(&flash.FlashId, &part)) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: FAILED to get flash chip information.\n", kIdentifier);
        return;
    }
    (void)_VekApplyFlashPartInfo(spi.Handle, part, capacity);
    if (JorskHasAtmelFlash(spi.Handle)) FindAtmelPageSize(spi);
    if (!spi.Ok()) {
        // Without its page size the part stays unidentified, and is asked again.
        flash.FlashId = flash.PartId = 0;
        flash.FlashSize = flash.PartApplied = 0;
        return;
    }
    const uint32_t maker = GetBits(jedec_id, JEDEC_MAKER);
    if (maker == MAKER_NUMONYX || maker == MAKER_WINBOND) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: Setting SmallSectorSize to 256.\n", kIdentifier);
        flash.SmallSectorSize = FLASH_PAGE_SIZE;
    }
    VekDebugPrint(VEK_TRACE_FLASH | VEK_TRACE_INIT,
                  "Flash ID: %04X, Size: 0x%08X (%d KB), Page size: %d.\n", flash.FlashId, capacity,
                  capacity / 1024, flash.SmallSectorSize);
}

}  // namespace

// ---- Sequences

uint32_t JORSK_SPI::Read(uint32_t reg) {
    uint32_t value = 0;
    Note(_VekReadConfirmedMacRegister32(Handle, reg, &value));
    return value;
}

void JORSK_SPI::Write(uint32_t reg, uint32_t value) {
    if (Ok()) Status = VekWriteMacRegister32(Handle, reg, value);
}

void JORSK_SPI::Issue(uint32_t word) {
    if (Ok()) Status = _VekJorskSetSpiControlRegister(Handle, word);
}

// A part that stays selected takes the next command for more data.
void JORSK_SPI::Deselect(uint32_t word) {
    const VEK_STATUS status = _VekJorskSetSpiControlRegister(Handle, word | JORSK_SPI_DESELECT);
    Note(status);
    if (status != VEK_SUCCESS) {
        (void)_VekJorskSetSpiControlRegister(Handle, word | JORSK_SPI_DESELECT);
    }
}

uint32_t JORSK_SPI::Ask(uint8_t opcode, uint32_t bytes, uint32_t (JORSK_SPI::*settings)()) {
    Write(JORSK_SPI_HEADER, opcode);
    Issue((this->*settings)() | JorskSpiHeader(1) | JorskSpiData(bytes) | JORSK_SPI_DESELECT);
    return Read(JORSK_SPI_RECEIVE);
}

void JORSK_SPI::Tell(uint8_t opcode) {
    Write(JORSK_SPI_HEADER, opcode);
    Issue(Settings() | JorskSpiHeader(1) | JORSK_SPI_DESELECT);
}

// Atmel's parts have other bits in these places, some of them set on a part that is open.
void JORSK_SPI::CheckProtection() {
    if (Handle->Flash.Unprotect != 1 || JorskHasAtmelFlash(Handle)) return;
    const bool open = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kStatusWritePolls, kPartPauseUs, [&] {
        const uint32_t status = Ask(READ_STATUS, 1, &JORSK_SPI::Settings);
        return !Ok() || GetBits(status, STATUS_PROTECTION) == 0;
    });
    if (!open) Note(VEK_FLASH_REGION_PROTECTED);
}

// ---- Ownership

VEK_STATUS _VekJorskAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write) {
    VekTraceEntry(VEK_TRACE_FLASH);
    JORSK_SPI spi = {handle};
    const bool free = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kSemaphoreTries, kSemaphorePauseUs,
                              [&] { return !GetBits(spi.Read(SEMAPHORE), SEMAPHORE_TAKEN); });
    if (!free) return VEK_TIMEOUT;
    spi.Write(SEMAPHORE, PutBits(0u, SEMAPHORE_TAKEN, 1));
    if (!spi.Ok()) return spi.Status;

    const uint64_t low = spi.Read(MASKED_PAIR_LOW);
    JorskOf(handle)->SavedRegisterPair = uint64_t{spi.Read(MASKED_PAIR_HIGH)} << 32 | low;
    spi.Write(MASKED_PAIR_LOW, UINT32_MAX);
    spi.Write(MASKED_PAIR_HIGH, UINT32_MAX);
    VekDelayMilliseconds(kOwnershipSettlesMs);
    if (!spi.Ok()) (void)_VekJorskReleaseFlashOwnership(handle);
    return spi.Status;
}

VEK_STATUS _VekJorskReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_FLASH);
    const uint64_t saved = JorskOf(handle)->SavedRegisterPair;
    // What stayed as it is here would lock every other agent out.
    (void)_VekWriteRepeatedMacRegister32(handle, MASKED_PAIR_LOW, static_cast<uint32_t>(saved));
    (void)_VekWriteRepeatedMacRegister32(handle, MASKED_PAIR_HIGH,
                                         static_cast<uint32_t>(saved >> 32));
    JORSK_SPI spi = {handle};
    (void)_VekWriteRepeatedMacRegister32(handle, SEMAPHORE,
                                         PutBits(spi.Read(SEMAPHORE), SEMAPHORE_TAKEN, 0));
    return VEK_SUCCESS;
}

// ---- The controller

VEK_STATUS _VekJorskEnableSpi(VEK_ADAPTER_HANDLE handle) {
    JORSK_SPI spi = {handle};
    spi.Write(JORSK_SPI_CONTROL, spi.Settings() | JORSK_SPI_ENABLE);
    return spi.Status;
}

VEK_STATUS _VekJorskDisableSpi(VEK_ADAPTER_HANDLE handle) {
    JORSK_SPI spi = {handle};
    spi.Write(JORSK_SPI_CONTROL, spi.Read(JORSK_SPI_CONTROL) & ~JORSK_SPI_ENABLE);
    return spi.Status;
}

VEK_STATUS _VekJorskSetSpiControlRegister(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    JORSK_SPI spi = {handle};
    spi.Write(JORSK_SPI_CONTROL, word);
    VekDelayMicroseconds(kCommandStartsUs);
    uint32_t control = 0;
    const bool idle =
        VekPoll(POLL_ORDER::READ_THEN_PAUSE, kControllerPolls, kControllerPauseUs, [&] {
            control = spi.Read(JORSK_SPI_CONTROL);
            return !GetBits(control, JORSK_SPI_BUSY);
        });
    if (!idle) VekDebugPrint(VEK_TRACE_FLASH, "%s: Busy bit still set!\n", __func__);
    spi.Write(JORSK_SPI_CONTROL, PutBits(control, JORSK_SPI_COMMAND, 0));
    return idle ? spi.Status : VEK_TIMEOUT;
}

// ---- The part

VEK_STATUS _VekJorskFlashWriteEnable(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    return Tell(handle, WRITE_ENABLE);
}

VEK_STATUS _VekJorskFlashWriteDisable(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    return Tell(handle, WRITE_DISABLE);
}

bool _VekJorskIsFlashBusy(VEK_ADAPTER_HANDLE handle, VEK_STATUS* controller) {
    const bool is_atmel = JorskHasAtmelFlash(handle);
    JORSK_SPI spi = {handle};
    spi.Write(JORSK_SPI_HEADER, is_atmel ? ATMEL_READ_STATUS : READ_STATUS);
    const uint32_t settings = spi.Settings();
    uint32_t header = JorskSpiHeader(1);
    uint32_t status = 0;
    const bool over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kPartPolls, kPartPauseUs, [&] {
        spi.Issue(settings | header | JorskSpiData(1));
        header = 0;  // the part repeats its status as long as it is selected
        status = spi.Read(JORSK_SPI_RECEIVE);
        if (!spi.Ok()) return true;
        return is_atmel ? GetBits(status, ATMEL_STATUS_READY) != 0 : !GetBits(status, STATUS_BUSY);
    });
    spi.Deselect(settings);
    if (!over) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "%s: Flash 0x%04x is still busy! (StatusReg=0x%02x, Timeout=%d)\n", __func__,
                      handle->Flash.FlashId, status, kPartPolls);
    }
    *controller = spi.Status;
    return !over || !spi.Ok();
}

VEK_STATUS _VekJorskWriteStatusRegister(VEK_ADAPTER_HANDLE handle, uint8_t unprotect) {
    constexpr VEK_DEBUG_MASK kCategories = VEK_TRACE_ENTRY | VEK_TRACE_INIT;
    VekDebugPrint(kCategories, "Entering %s - writing status register \n", __func__);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;

    JORSK_SPI spi = {handle};
    const uint32_t settings = spi.Settings();
    if (handle->Flash.Kind == VEK_FLASH_KIND_AUTO_INCREMENT) {
        spi.Write(JORSK_SPI_HEADER, STATUS_WRITE_ENABLE);
        spi.Issue(settings | JorskSpiHeader(1) | JORSK_SPI_DESELECT);
    } else if (spi.Ok()) {
        spi.Note(_VekJorskFlashWriteEnable(handle));
    }
    if (spi.Ok()) VekDelayMicroseconds(kBeforeStatusWriteUs);
    const uint32_t header = PutBits(0u, JORSK_SPI_HEADER_OPCODE, WRITE_STATUS);
    const uint8_t value = unprotect == 1 ? STATUS_UNPROTECTED : STATUS_PROTECTED;
    spi.Write(JORSK_SPI_HEADER, PutBits(header, HEADER_NEW_STATUS, value));
    spi.Issue(settings | JorskSpiHeader(2) | JORSK_SPI_DESELECT);
    return VekTraceFailure(spi.Status, kCategories,
                           "Error: Setting Flash Status Register failed! Error code: 0x%08x\n",
                           spi.Status);
}

// ---- Identity

VEK_STATUS _VekJorskGetFlashInformation(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    const uint16_t id = handle->Flash.FlashId;
    if (id != 0 && id != UINT16_MAX) {
        VekDebugPrint(VEK_TRACE_FLASH, "Flash ID 0x%04X\n", id);
        return VEK_SUCCESS;
    }
    if (!JorskOf(handle)->Bar4Enabled) {
        return VekTraceFailure(VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_FLASH,
                               "%s: PEP does not have access to BAR4!\n", __func__);
    }
    return WithJorskSpi(handle, VEK_FLASH_OWNERSHIP_READ, Identify);
}

VEK_STATUS _VekJorskGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id) {
    const VEK_STATUS status = _VekJorskGetFlashInformation(handle);
    if (status != VEK_SUCCESS) return status;
    *id = handle->Flash.FlashId;
    return StatusOfId(handle);
}

VEK_STATUS _VekJorskGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    *size = handle->Flash.FlashSize;
    return StatusOfId(handle);
}

VEK_STATUS _VekJorskGetFlashInfoRecord(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information) {
    *information = handle->Flash;
    return StatusOfId(handle);
}
