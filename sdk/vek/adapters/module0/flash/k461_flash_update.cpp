#include "module0/flash/k461_flash_update.h"

#include <algorithm>
#include <optional>

#include "module0/eeprom/k30x_eeprom.h"
#include "module0/eeprom/k30x_nvm_identity.h"
#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k461_flash.h"
#include "module0/flash/k461_flash_modules.h"
#include "storage/flash_transfer.h"
#include "storage/image_helpers.h"

namespace {

constexpr uint32_t FIRMWARE_UPDATE = 0x1'2108;
constexpr uint32_t UPDATE_START = 0x8000'0000;
constexpr uint32_t UPDATE_REJECTED = 0x4000'0000;
constexpr uint32_t UPDATE_FINISHED = 0x2000'0000;

constexpr uint32_t FIRMWARE_MDNS_SIZE_WORD = 41;  // bytes that it needs behind the modules

constexpr uint32_t kStartReads = 20;
constexpr uint32_t kStartPauseUs = 10'000;
constexpr uint32_t kAuthenticationStartMs = 200;
constexpr uint32_t kAuthenticationPauseUs = 200'000;
constexpr uint32_t kAuthenticationReads = 25;

constexpr uint32_t kPercentAfterOptionRom = 30;
constexpr uint32_t kPercentAfterFirmware = 40;
constexpr uint32_t kPercentAfterBoth = 70;

constexpr uint32_t OPTION_ROM = VEK_FLASH_MODULE_OPTION_ROM;
constexpr uint32_t FIRMWARE = VEK_FLASH_MODULE_FIRMWARE;

struct MODULE {
    uint8_t* Data = nullptr;
    uint32_t Size = 0;
};

struct FIRMWARE_CHANGE {
    std::optional<uint32_t> FreeArea = {};  // where it moves; else it stays
    bool Activated = false;  // the controller has taken a new firmware, whatever fails after that
};

void Trace(const char* text) { VekDebugPrint(VEK_TRACE_FLASH, "%s", text); }

VEK_STATUS Traced(VEK_STATUS status, const char* text_of_failure) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "%s", text_of_failure);
}

void Report(VEK_FLASH_PROGRESS_CALLBACK progress, uint32_t percent) {
    if (progress != nullptr) progress(percent, 0);
}

// ---- One module

// A flash whose pointers name no firmware has none to lose.
VEK_STATUS CheckTarget(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                       uint32_t length) {
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) {
        // Less would leave the rest of the bank blank, and more would take what lies behind it.
        if (length != K461_BANK_BYTES) return VEK_FLASH_IMAGE_BAD;
    } else if (offset < K461_OPTION_ROM_START) {
        return VEK_FLASH_REGION_PROTECTED;
    }
    uint32_t firmware = 0;
    uint32_t size = 0;
    VEK_STATUS status = _VekK461GetFlashModuleOffset(handle, FIRMWARE, &firmware);
    if (status == VEK_SUCCESS) status = _VekK461GetFlashModuleSize(handle, FIRMWARE, &size);
    if (status != VEK_SUCCESS) {
        return status == VEK_SHADOW_RAM_POINTERS_CORRUPT ? VEK_SUCCESS : status;
    }
    const bool reaches =
        firmware >= K461_OPTION_ROM_START && _VekK461WriteReaches(offset, length, firmware, size);
    return reaches ? VEK_FLASH_REGION_PROTECTED : VEK_SUCCESS;
}

VEK_STATUS WriteRegion(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                       const MODULE& content) {
    VEK_STATUS status = CheckTarget(handle, module, offset, content.Size);
    if (status == VEK_SUCCESS) {
        status = VekWriteFlashRegion(handle, content.Data, content.Size, offset, nullptr);
    }
    return Traced(status, "Writing flash region failed.\n");
}

VEK_STATUS CheckControllerIsReady(VEK_ADAPTER_HANDLE handle) {
    if ((StorageRegister(handle, FIRMWARE_UPDATE) & UPDATE_FINISHED) == 0) {
        return Traced(VEK_FIRMWARE_AUTHENTICATION_FAILED, "Previous FW update not succeeded.\n");
    }
    Trace("Previous FW update succeeded.\n");
    if ((StorageRegister(handle, DOVRA_EECD) & EECD_K461_DUMP_DONE) == 0) {
        return Traced(VEK_FIRMWARE_AUTHENTICATION_FAILED, "Previous EEPROM dump not succeeded.\n");
    }
    Trace("Previous EEPROM dump succeeded.\n");
    return VEK_SUCCESS;
}

VEK_STATUS Authenticate(VEK_ADAPTER_HANDLE handle) {
    Trace("Triggering the update\n");
    const auto start = [&] {
        return ChangeStorageRegister(handle, FIRMWARE_UPDATE, UPDATE_FINISHED, UPDATE_START);
    };
    VEK_STATUS status = start();
    if (status != VEK_SUCCESS) return status;
    // After a lost start the last update's end would pass for this one's. A controller may take a
    // while to clear it, and is not to be started again while it works.
    const bool runs = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kStartReads, kStartPauseUs, [&] {
        const uint32_t state = StorageRegister(handle, FIRMWARE_UPDATE);
        return (state & (UPDATE_START | UPDATE_FINISHED)) != UPDATE_FINISHED;
    });
    if (!runs) status = start();
    if (status != VEK_SUCCESS) return status;
    VekDelayMilliseconds(kAuthenticationStartMs);
    Trace("Waiting for authentication\n");
    uint32_t state = 0;
    const bool finished =
        VekPoll(POLL_ORDER::READ_THEN_PAUSE, kAuthenticationReads, kAuthenticationPauseUs, [&] {
            return ReadStorageRegister(handle, FIRMWARE_UPDATE, &state) == VEK_SUCCESS &&
                   (state & UPDATE_FINISHED);
        });
    if (!finished)
        return Traced(VEK_FIRMWARE_AUTHENTICATION_TIMEOUT, "FW authentication timeout.\n");
    Trace("FW Image authentication finished.\n");
    if (state & UPDATE_REJECTED) return Traced(VEK_IMAGE_AUTHENTICATION_FAILED, "Bad FW image!\n");
    Trace("FW image authenticated.\n");
    return VEK_SUCCESS;
}

// For what follows a new firmware. While the free area's pointer still names that one, every later
// update is refused, and with a wrong size the next one could write into its end.
template <typename Step>
VEK_STATUS TryTwice(Step step) {
    const VEK_STATUS status = step();
    return status == VEK_SUCCESS ? status : step();
}

VEK_STATUS SetAreaSize(VEK_ADAPTER_HANDLE handle, uint32_t size) {
    const uint32_t sectors = (size + K461_SECTOR_BYTES - 1) / K461_SECTOR_BYTES;
    const VEK_STATUS status =
        TryTwice([&] { return VekWriteEeprom16(handle, K461_FREE_AREA_SIZE_WORD, sectors); });
    return Traced(status, "Writing new FPA size failed.\n");
}

VEK_STATUS MoveFreeArea(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    VekDebugPrint(VEK_TRACE_FLASH, "New FPA pointer: %x\n", offset);
    const uint16_t pointer = K461OffsetToPointer(offset);
    const VEK_STATUS status =
        TryTwice([&] { return VekWriteEeprom16(handle, K461_FREE_AREA_POINTER_WORD, pointer); });
    return Traced(status, "Writing FPA pointer failed.\n");
}

// The size is the running firmware's too. If it were too small, the next update could write into
// that one's end.
VEK_STATUS DescribeSize(VEK_ADAPTER_HANDLE handle, uint32_t size) {
    uint32_t described = 0;
    const VEK_STATUS status = _VekK461GetFlashModuleSize(handle, FIRMWARE, &described);
    return status == VEK_SUCCESS && described >= size ? status : SetAreaSize(handle, size);
}

// Without another place for the free area it takes that of the old firmware, if there was one.
VEK_STATUS DescribeAreas(VEK_ADAPTER_HANDLE handle, const FIRMWARE_CHANGE& change,
                         uint32_t old_firmware, uint32_t size) {
    if (change.FreeArea) {
        const VEK_STATUS status = MoveFreeArea(handle, *change.FreeArea);
        return VekFirstFailure(status, SetAreaSize(handle, size));
    }
    const VEK_STATUS status =
        old_firmware >= K461_OPTION_ROM_START ? MoveFreeArea(handle, old_firmware) : VEK_SUCCESS;
    return VekFirstFailure(status, DescribeSize(handle, size));
}

VEK_STATUS UpgradeFirmware(VEK_ADAPTER_HANDLE handle, uint32_t free_area, const MODULE& firmware,
                           FIRMWARE_CHANGE* change) {
    Trace("Upgrading EMP Image - redirecting writes to 1st free area\n");
    VEK_STATUS status = CheckControllerIsReady(handle);
    if (status != VEK_SUCCESS) return status;
    Trace("Storing current MAC address.\n");
    uint8_t address[2 * NVM_ADDRESS_WORDS] = {};
    status = VekReadMacAddressFromNvm(handle, K30X_ADDRESS_OWN, address);
    if (status != VEK_SUCCESS) return Traced(status, "Error: Cannot read MAC address!\n");
    uint32_t old_firmware = 0;
    status = _VekK461GetFlashModuleOffset(handle, FIRMWARE, &old_firmware);
    if (status != VEK_SUCCESS && status != VEK_SHADOW_RAM_POINTERS_CORRUPT) return status;

    Trace("Writing new image to free area\n");
    status = WriteRegion(handle, FIRMWARE, free_area, firmware);
    if (status == VEK_SUCCESS) status = Authenticate(handle);
    if (status != VEK_SUCCESS) return status;
    change->Activated = true;
    const VEK_STATUS described = DescribeAreas(handle, *change, old_firmware, firmware.Size);

    Trace("Reverting MAC Address\n");
    status = TryTwice([&] {
        const VEK_STATUS written = VekWriteMacAddressToEeprom(handle, K30X_ADDRESS_OWN, address);
        if (written != VEK_SUCCESS) return written;
        return VekUpdateAllEepromChecksums(handle);  // commits all that
    });
    return VekFirstFailure(described, status);
}

VEK_STATUS _VekK461WriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                    const MODULE& content, FIRMWARE_CHANGE* change) {
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    if (content.Data == nullptr || content.Size == 0) {
        Trace("Flash module not supported.\n");
    } else if (module == FIRMWARE) {
        status = UpgradeFirmware(handle, offset, content, change);
    } else {
        status = WriteRegion(handle, module, offset, content);
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: _VekK461WriteFlashModule returned %x\n",
                           status);
}

VEK_STATUS WriteWholeModule(VEK_ADAPTER_HANDLE handle, uint32_t module, const MODULE& content,
                            FIRMWARE_CHANGE* change) {
    uint32_t offset = 0;
    const VEK_STATUS status = _VekK461GetFlashModuleOffset(
        handle, module == FIRMWARE ? K461_MODULE_FREE_AREA : module, &offset);
    if (status != VEK_SUCCESS) return Traced(status, "Could not get flash module offset.\n");
    return VekTraceFailure(_VekK461WriteFlashModule(handle, module, offset, content, change),
                           VEK_TRACE_FLASH, "Error writing module %d.\n", module);
}

VEK_STATUS PatchModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                       const MODULE& patch, FIRMWARE_CHANGE* change) {
    uint32_t size = 0;
    const VEK_STATUS status = _VekK461GetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) return Traced(status, "Error reading module size.\n");
    if (offset >= patch.Size) {
        return Traced(VEK_INVALID_PARAMETER,
                      "Error: Requested Offset is bigger than BufferSize.\n");
    }
    if (patch.Size > UINT32_MAX - offset) return VEK_ALLOCATION_FAILED;
    const uint32_t total = std::max(size, offset + patch.Size);
    return WithScratch<uint8_t>(total, [&](uint8_t* whole) {
        std::fill_n(whole, total, ERASED_FLASH_BYTE);
        const VEK_STATUS read = VekReadFlashModule(handle, module, 0, whole, size);
        if (read != VEK_SUCCESS) {
            return VekTraceFailure(read, VEK_TRACE_FLASH, "Error reading module %d.\n", module);
        }
        std::copy_n(patch.Data, patch.Size, whole + offset);
        return WriteWholeModule(handle, module, {whole, total}, change);
    });
}

VEK_STATUS UpdateModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                        const MODULE& content, FIRMWARE_CHANGE* change) {
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    if (!_VekK461IsFlashModuleSupported(handle, module)) {
        Trace("Error: Flash module not supported.\n");
    } else if (offset == 0) {
        status = WriteWholeModule(handle, module, content, change);
    } else {
        status = PatchModule(handle, module, offset, content, change);
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "Error: _VekK461UpdateFlashModule returned %x\n", status);
}

// ---- A combined image

VEK_STATUS TraceUpdate(VEK_STATUS status, uint32_t module) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Problem updating module %x\n", module);
}

void WarnOfEmptyModule(uint32_t module) {
    VekDebugPrint(VEK_TRACE_FLASH, "Warning: Empty module pointer %x\n", module);
}

// An image may lack the module: its data is null then.
VEK_STATUS TakeModule(VEK_ADAPTER_HANDLE handle, uint32_t module, const MODULE& image,
                      MODULE* content) {
    const VEK_STATUS status = _VekK461GetModuleFromComboImage(
        handle, module, image.Data, image.Size, &content->Data, &content->Size);
    if (status == VEK_FLASH_REGION_EMPTY) {
        WarnOfEmptyModule(module);
        return VEK_SUCCESS;
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "Error: Problem getting module %x from combo image\n", module);
}

VEK_STATUS WriteOptionRom(VEK_ADAPTER_HANDLE handle, const MODULE& rom) {
    return TraceUpdate(_VekK461UpdateFlashModule(handle, OPTION_ROM, 0, rom.Data, rom.Size),
                       OPTION_ROM);
}

// An option ROM that has room only when the firmware has moved is left in *waiting.
VEK_STATUS WriteOptionRomIfItFits(VEK_ADAPTER_HANDLE handle, const MODULE& image, MODULE* waiting) {
    MODULE rom;
    VEK_STATUS status = TakeModule(handle, OPTION_ROM, image, &rom);
    if (status != VEK_SUCCESS || rom.Data == nullptr) return status;
    uint32_t room = 0;
    status = _VekK461GetFlashModuleSize(handle, OPTION_ROM, &room);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Could not get module size: %x\n",
                               OPTION_ROM);
    }
    if (rom.Size <= room) return WriteOptionRom(handle, rom);
    *waiting = rom;
    return VEK_SUCCESS;
}

// Sizes and offsets that come from pointer words stay below 2^28, so no sum here wraps.
VEK_STATUS CheckRoom(VEK_ADAPTER_HANDLE handle, uint32_t place, const MODULE& firmware) {
    uint16_t mdns_size = ImageWord(firmware.Data, FIRMWARE_MDNS_SIZE_WORD);
    if (dovra_is_nvm_word_unset(mdns_size)) {
        Trace("mDNS size is incorrect\n");
        mdns_size = 0;
    }
    uint32_t flash_size = 0;
    const VEK_STATUS status = VekGetFlashSize(handle, &flash_size);
    if (status != VEK_SUCCESS) return Traced(status, "Could not get correct flash size\n");
    if (place + firmware.Size + mdns_size <= flash_size) return VEK_SUCCESS;
    return Traced(VEK_FLASH_TOO_SMALL, "Flash device too small\n");
}

struct PLACES {
    uint32_t Firmware;
    uint32_t FreeArea;
};

// The image has two areas from its lower pointer on. The firmware takes the first where that
// leaves the running one alone, and else goes behind both.
VEK_STATUS ChoosePlaces(VEK_ADAPTER_HANDLE handle, const MODULE& image, const MODULE& firmware,
                        PLACES* places) {
    uint32_t running = 0;
    VEK_STATUS status = _VekK461GetFlashModuleOffset(handle, FIRMWARE, &running);
    if (status != VEK_SUCCESS) return Traced(status, "Could not get flash module offset.\n");
    uint32_t lower = 0;
    status = _VekK461GetModuleOffsetInImage(handle, K461_MODULE_FREE_AREA, image.Data, image.Size,
                                            &lower);
    if (status != VEK_SUCCESS) {
        return Traced(status, "Could not get flash module offset from buffer.\n");
    }
    lower = std::min(lower, static_cast<uint32_t>(firmware.Data - image.Data));
    const uint32_t upper = lower + firmware.Size;
    *places = {.Firmware = lower, .FreeArea = upper};
    if (running >= upper) return VEK_SUCCESS;

    uint32_t running_size = 0;
    status = _VekK461GetFlashModuleSize(handle, FIRMWARE, &running_size);
    if (status != VEK_SUCCESS) return Traced(status, "Could not get flash module size.\n");
    if (running + running_size <= lower) return VEK_SUCCESS;
    *places = {.Firmware = std::max(running + running_size, upper), .FreeArea = lower};
    return CheckRoom(handle, places->Firmware, firmware);
}

VEK_STATUS ReplaceFirmware(VEK_ADAPTER_HANDLE handle, const PLACES& places,
                           const MODULE& firmware) {
    VekDebugPrint(VEK_TRACE_FLASH, "New FW pointer: %x\n", places.Firmware);
    uint16_t old_pointer = 0;
    VEK_STATUS status =
        _VekK30xReadConfirmedWords(handle, K461_FREE_AREA_POINTER_WORD, 1, &old_pointer);
    if (status == VEK_SUCCESS) {
        status = VekWriteEeprom16(handle, K461_FREE_AREA_POINTER_WORD,
                                  K461OffsetToPointer(places.Firmware));
    }
    if (status != VEK_SUCCESS) return Traced(status, "New FPA pointer write failed.\n");

    FIRMWARE_CHANGE change = {.FreeArea = places.FreeArea};
    status = TraceUpdate(UpdateModule(handle, FIRMWARE, 0, firmware, &change), FIRMWARE);
    // After a time-out the controller may still be at work on the new area.
    if (!change.Activated && status != VEK_FIRMWARE_AUTHENTICATION_TIMEOUT) {
        (void)VekWriteEeprom16(handle, K461_FREE_AREA_POINTER_WORD, old_pointer);
    }
    return status;
}

VEK_STATUS WriteShadowRam(VEK_ADAPTER_HANDLE handle, const MODULE& image, uint32_t options) {
    constexpr uint32_t module = VEK_FLASH_MODULE_SHADOW_RAM;
    MODULE bank;
    const VEK_STATUS found = _VekK461GetModuleFromComboImage(handle, module, image.Data, image.Size,
                                                             &bank.Data, &bank.Size);
    if (found != VEK_SUCCESS) return TraceUpdate(found, module);
    return WithCopyOfWords(bank.Data, bank.Size, [&](uint16_t* words, uint32_t count) {
        for (const uint32_t word :
             {K461_FIRMWARE_POINTER_WORD, K461_FREE_AREA_POINTER_WORD, K461_FREE_AREA_SIZE_WORD}) {
            const VEK_STATUS status = _VekK30xReadConfirmedWords(handle, word, 1, &words[word]);
            if (status != VEK_SUCCESS) return status;
        }
        VekDebugPrint(VEK_TRACE_EEPROM | VEK_TRACE_FLASH,
                      "Writing EEPROM portion of shared flash image.\n");
        const uint8_t overwrite_mac = (options & VEK_FLASH_OVERWRITE_MAC) != 0;
        return TraceUpdate(VekWriteEepromImage(handle, words, count, overwrite_mac, nullptr),
                           module);
    });
}

}  // namespace

VEK_STATUS _VekK461UpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                     uint8_t* data, uint32_t length) {
    FIRMWARE_CHANGE change;
    return UpdateModule(handle, module, offset, {data, length}, &change);
}

VEK_STATUS _VekK461WriteProtectedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                              uint32_t length, uint32_t options,
                                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    const MODULE whole = {image, length};
    Report(progress, 0);
    MODULE waiting_rom;
    if (_VekK461IsFlashModuleSupported(handle, OPTION_ROM) &&
        (options & VEK_FLASH_SKIP_OPTION_ROM) == 0) {
        const VEK_STATUS status = WriteOptionRomIfItFits(handle, whole, &waiting_rom);
        if (status != VEK_SUCCESS) return status;
    }
    if (waiting_rom.Data == nullptr) Report(progress, kPercentAfterOptionRom);

    MODULE firmware;
    VEK_STATUS status = TakeModule(handle, FIRMWARE, whole, &firmware);
    if (status != VEK_SUCCESS || firmware.Data == nullptr) return status;
    PLACES places = {};
    status = ChoosePlaces(handle, whole, firmware, &places);
    if (status == VEK_SUCCESS) status = ReplaceFirmware(handle, places, firmware);
    if (status == VEK_SUCCESS && waiting_rom.Data != nullptr) {
        Report(progress, kPercentAfterFirmware);
        status = WriteOptionRom(handle, waiting_rom);
    }
    if (status == VEK_SUCCESS) Report(progress, kPercentAfterBoth);
    return status;
}

VEK_STATUS _VekK461WriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, uint32_t options,
                                           VEK_FLASH_PROGRESS_CALLBACK progress) {
    VEK_STATUS status =
        _VekK461WriteProtectedFlashImageEx(handle, image, length, options, progress);
    if (status == VEK_SUCCESS) status = WriteShadowRam(handle, {image, length}, options);
    return VekTraceFailure(ReportEnd(progress, status), VEK_TRACE_FLASH,
                           "Error: _VekK461WriteSharedFlashImageEx returned %x\n", status);
}
