#include "module6/jorsk_image.h"

#include <algorithm>
#include <cstring>

#include "module6/jorsk_flash.h"
#include "module6/jorsk_nvm.h"
#include "module6/jorsk_spi.h"
#include "storage/image_helpers.h"
#include "storage/keeping.h"

namespace {

constexpr JORSK_DEVICE_AREA kDeviceAreas[] = {JORSK_MAC_ENTRIES, JORSK_FURTHER_ENTRIES};
constexpr uint32_t kPercentPerModule = 20;
constexpr char kModuleVerifier[] = "_VekJorskVerifyNvmModule";

VEK_STATUS RefuseImage(const char* message) {
    return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH, "%s", message);
}

VEK_STATUS RefuseEmptyPointer(uint32_t module) {
    return VekTraceFailure(VEK_FLASH_REGION_EMPTY, VEK_TRACE_FLASH,
                           "Pointer for module %d is empty\n", module);
}

void ReportModule(VEK_FLASH_PROGRESS_CALLBACK progress, uint32_t module) {
    ReportProgress(progress, (module - JORSK_MODULE_BASE + 1) * kPercentPerModule, 100);
}

// ---- Modules in an image

// The image holds a whole base module, and so every pointer.
VEK_STATUS Locate(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* image, uint32_t length,
                  uint32_t* offset, uint32_t* size) {
    VEK_STATUS status = VekReadFlashModuleSizeField(handle, module, image, length, size);
    if (JorskFailed(status, "Failed to get module %d from buffer!\n", module)) return status;
    *offset = 0;
    if (module == JORSK_MODULE_BASE) return VEK_SUCCESS;

    uint8_t position = 0;
    status = _VekJorskGetFlashModulePointer(handle, module, &position);
    if (JorskFailed(status, "Failed to get module %d pointer!\n", module)) return status;
    *offset = JorskPointerAt(image + position);
    if (JorskIsEmptyPointer(*offset)) {
        *size = 0;
        return RefuseEmptyPointer(module);
    }
    if (RangeFits(*offset, *size, length)) return VEK_SUCCESS;
    *size = module == JORSK_MODULE_BANK_B ? LengthBelow(*offset, *size, length) : 0;
    if (*size != 0) return VEK_SUCCESS;
    return RefuseImage("Corrupted image detected! ModuleOffset + ModuleSize exceeds buffer size\n");
}

VEK_STATUS LocateIn(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* image,
                    uint32_t length, uint32_t* offset, uint32_t* size) {
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    if (image != nullptr && offset != nullptr && size != nullptr &&
        VekIsFlashModuleSupported(handle, module)) {
        status = length < JORSK_MODULE_UNIT ? RefuseImage("Given image is too small!\n")
                                            : Locate(handle, module, image, length, offset, size);
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "Error: _VekJorskGetModuleFromComboImage returned %x\n", status);
}

struct IMAGE {
    uint8_t* Bytes;
    uint32_t Length;
};

VEK_STATUS GetModule(VEK_ADAPTER_HANDLE handle, uint32_t module, IMAGE image, IMAGE* found) {
    return VekTraceFailure(
        _VekJorskGetModuleFromComboImage(handle, module, image.Bytes, image.Length, &found->Bytes,
                                         &found->Length),
        VEK_TRACE_FLASH, "Error: Problem getting module %x from file\n", module);
}

// ---- Validation

VEK_STATUS SumModule(VEK_ADAPTER_HANDLE handle, uint32_t module, IMAGE image, IMAGE* found,
                     uint16_t* checksum) {
    const VEK_STATUS status = GetModule(handle, module, image, found);
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(
        _VekJorskCalculateModuleChecksum(handle, module, found->Bytes, found->Length, checksum),
        VEK_TRACE_FLASH, "Failed to calculate checksum.\n");
}

VEK_STATUS ValidateModule(VEK_ADAPTER_HANDLE handle, uint32_t module, IMAGE image) {
    IMAGE found = {};
    uint16_t checksum = 0;
    VEK_STATUS status = SumModule(handle, module, image, &found, &checksum);
    if (status == VEK_SUCCESS && module == JORSK_MODULE_BASE) {
        IMAGE bank = {};
        uint16_t of_bank = 0;
        status = SumModule(handle, JORSK_MODULE_BANK_A, image, &bank, &of_bank);
        checksum = JorskJoinChecksums(checksum, of_bank);
    }
    if (status != VEK_SUCCESS) return status;
    const uint32_t place = _VekJorskGetModuleChecksumOffset(handle, module);
    if (ImageValue<uint16_t>(found.Bytes, place) == checksum) return VEK_SUCCESS;
    return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                           "Module %x checksum verification in NVM file failed.\n", module);
}

// ---- Update

bool IsLeftOut(uint32_t module, uint32_t options) {
    return module == JORSK_MODULE_OPAQUE && (options & VEK_JORSK_SKIP_OPAQUE_MODULE);
}

// What an update that failed has erased is still in the image.
VEK_STATUS CopyEntry(VEK_ADAPTER_HANDLE handle, uint32_t in_flash, uint8_t* in_image) {
    constexpr uint32_t kWords = JORSK_ENTRY_BYTES / sizeof(uint16_t);
    uint32_t values[2] = {};
    for (uint32_t i = 0; i < 2; ++i) {
        const VEK_STATUS status = VekReadFlash32(handle, in_flash + 4 * i, &values[i]);
        if (status != VEK_SUCCESS) return status;
    }
    uint16_t of_adapter[kWords], of_image[kWords];
    std::memcpy(of_adapter, values, sizeof of_adapter);
    std::memcpy(of_image, in_image, sizeof of_image);
    if (IsOwnValue(of_adapter, of_image, kWords)) std::memcpy(in_image, values, sizeof values);
    return VEK_SUCCESS;
}

VEK_STATUS CopyDeviceAreas(VEK_ADAPTER_HANDLE handle, uint32_t in_flash, uint8_t* data_module) {
    VEK_STATUS status = VEK_SUCCESS;
    for (const JORSK_DEVICE_AREA& area : kDeviceAreas) {
        for (uint32_t at = area.Offset; at < area.Offset + area.Bytes; at += JORSK_ENTRY_BYTES) {
            status = CopyEntry(handle, in_flash + at, data_module + at);
            if (status != VEK_SUCCESS) return status;
        }
    }
    return VEK_SUCCESS;
}

// The device's entries are not needed when the flash holds nothing but what a first try has left of
// this image, which got them then.
VEK_STATUS CheckLeftOver(VEK_ADAPTER_HANDLE handle, IMAGE image) {
    uint32_t size = UsableFlashSize(handle);
    return WithScratch<uint8_t>(size, [&](uint8_t* flash) {
        const VEK_STATUS status = VekReadFlashImage(handle, flash, &size, nullptr);
        if (status != VEK_SUCCESS) return status;
        for (uint32_t at = 0; at < size; ++at) {
            const bool written = at < image.Length && flash[at] == image.Bytes[at];
            if (flash[at] != ERASED_FLASH_BYTE && !written) return VEK_FLASH_REGION_EMPTY;
        }
        return VEK_SUCCESS;
    });
}

// Whether the flash has a data module there. The right checksum tells it from anything else.
bool HoldsDeviceData(VEK_ADAPTER_HANDLE handle, uint32_t in_flash, uint32_t size) {
    const uint32_t place = _VekJorskGetModuleChecksumOffset(handle, JORSK_MODULE_DEVICE_DATA);
    const VEK_STATUS status = WithScratch<uint8_t>(size, [&](uint8_t* module) {
        uint32_t length = size;
        const VEK_STATUS read = _VekJorskReadFlashData(handle, in_flash, module, &length, nullptr);
        if (read != VEK_SUCCESS) return read;
        const bool holds =
            ImageValue<uint16_t>(module, place) == JorskChecksumOf(module, size, place);
        return holds ? VEK_SUCCESS : VEK_FLASH_IMAGE_BAD;
    });
    return status == VEK_SUCCESS;
}

// Nothing is replaced by an image that lacks one of the modules.
VEK_STATUS FindModules(VEK_ADAPTER_HANDLE handle, const FLASH_MODULE_LIST& list, IMAGE image,
                       uint32_t options) {
    uint32_t active = 0;
    VEK_STATUS status = _VekJorskGetActiveBank(handle, &active);
    for (uint32_t i = 0; i < list.Count && status == VEK_SUCCESS; ++i) {
        const uint32_t module = list.Modules[i];
        const bool runs = module == JORSK_MODULE_BANK_B && module == active;
        IMAGE found = {};
        if (!runs && !IsLeftOut(module, options)) status = GetModule(handle, module, image, &found);
    }
    return status;
}

// Writing the base module puts the device's pointers into the image, where they need not lead to
// the image's modules, and spoil its checksum for a second try.
VEK_STATUS WriteKeepingHead(VEK_ADAPTER_HANDLE handle, uint32_t module, IMAGE image, IMAGE found) {
    uint8_t head[JORSK_BASE_DIRECTORY_END];
    std::memcpy(head, image.Bytes, sizeof head);
    const VEK_STATUS status = VekUpdateFlashModule(handle, module, found.Bytes, found.Length);
    std::memcpy(image.Bytes, head, sizeof head);
    return status;
}

VEK_STATUS UpdateFromImage(VEK_ADAPTER_HANDLE handle, uint32_t module, IMAGE image,
                           uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (IsLeftOut(module, options)) {
        VekDebugPrint(VEK_TRACE_FLASH, "Skipping update of module %x\n", module);
        return VEK_SUCCESS;
    }
    // Asked each time: once bank B is written it is the active one, and bank A is free.
    uint32_t active = 0;
    VEK_STATUS status = _VekJorskGetActiveBank(handle, &active);
    if (status != VEK_SUCCESS || module == active) return status;

    if (module == JORSK_MODULE_DEVICE_DATA && (options & VEK_FLASH_OVERWRITE_MAC) == 0) {
        status = _VekJorskPreserveMacAddresses(handle, image.Bytes, image.Length);
        if (JorskFailed(status, "Error: Problem preserving mac addresses\n")) return status;
    }
    IMAGE found = {};
    status = GetModule(handle, module, image, &found);
    if (status != VEK_SUCCESS) return status;
    status = WriteKeepingHead(handle, module, image, found);
    if (JorskFailed(status, "Error: Problem updating module %x\n", module)) return status;
    ReportModule(progress, module);
    return VEK_SUCCESS;
}

// ---- Verification

bool IsCompared(uint32_t module, uint32_t checksum_place, uint32_t at) {
    const auto within = [at](uint32_t first, uint32_t bytes) { return at - first < bytes; };
    if (JorskIsBank(module)) return true;
    if (within(checksum_place, sizeof(uint16_t))) return false;
    if (module == JORSK_MODULE_BASE) {
        return !within(JORSK_BASE_ACTIVE_POINTER, JORSK_POINTER_BYTES) &&
               at != JORSK_BASE_BANK_SELECT;
    }
    return module != JORSK_MODULE_DEVICE_DATA ||
           std::ranges::none_of(kDeviceAreas, [&](const JORSK_DEVICE_AREA& area) {
               return within(area.Offset, area.Bytes);
           });
}

VEK_STATUS CompareModule(VEK_ADAPTER_HANDLE handle, uint32_t module, IMAGE image, IMAGE copy,
                         uint32_t* mismatch) {
    IMAGE found = {};
    VEK_STATUS status = VekGetModuleFromComboImage(handle, module, image.Bytes, image.Length,
                                                   &found.Bytes, &found.Length);
    if (status == VEK_FLASH_REGION_EMPTY) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "%s: Warning 0x%X - Module %d is empty\n",
                               kModuleVerifier, status, module);
    }
    if (JorskFailed(status, "%s: Error 0x%X - get module %d form NVM Image failed\n",
                    kModuleVerifier, status, module)) {
        return status;
    }
    status = VekReadFlashModule(handle, module, 0, copy.Bytes, copy.Length);
    if (JorskFailed(status, "%s: Error 0x%X - read module %d failed\n", kModuleVerifier, status,
                    module)) {
        return status;
    }
    const uint32_t checksum_place = _VekJorskGetModuleChecksumOffset(handle, module);
    for (uint32_t at = 0; at < std::min(found.Length, copy.Length); ++at) {
        if (found.Bytes[at] == copy.Bytes[at] || !IsCompared(module, checksum_place, at)) continue;
        if (mismatch != nullptr) *mismatch = at;
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                               "%s: Error 0x%X - module %d verification failed on offset 0x%X\n",
                               kModuleVerifier, VEK_FLASH_IMAGE_BAD, module, at);
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekJorskReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                             const uint8_t* image, uint32_t length,
                                             uint32_t* size) {
    if (size == nullptr) return VEK_INVALID_PARAMETER;
    if (module == JORSK_MODULE_BASE) {
        *size = JORSK_MODULE_UNIT;
        return VEK_SUCCESS;
    }
    if (!JorskIsListed(module)) return VEK_INVALID_PARAMETER;
    uint32_t base = 0, base_size = 0;
    if (LocateIn(handle, JORSK_MODULE_BASE, image, length, &base, &base_size) != VEK_SUCCESS) {
        return VEK_RESOURCE_UNAVAILABLE;
    }
    const uint8_t units = image[base + _VekJorskGetModuleSizeFieldOffset(handle, module)];
    if (JorskIsCorruptSize(units)) {
        return VekTraceFailure(VEK_SHADOW_RAM_POINTERS_CORRUPT, VEK_TRACE_FLASH,
                               "Module size value in Base Configuration module is corrupted!\n");
    }
    *size = units * JORSK_MODULE_UNIT;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            uint8_t* image, uint32_t length, uint8_t** module_data,
                                            uint32_t* module_length) {
    uint32_t offset = 0;
    const VEK_STATUS status = LocateIn(handle, module, image, length,
                                       module_data != nullptr ? &offset : nullptr, module_length);
    if (status == VEK_SUCCESS) *module_data = image + offset;
    return status;
}

VEK_STATUS _VekJorskValidateImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length) {
    if (length > JORSK_BASE_BANK_SELECT &&
        GetBits(image[JORSK_BASE_BANK_SELECT], JORSK_BANK_SELECT_B)) {
        return RefuseImage("Error: Images with active bank B are not supported\n");
    }
    const VEK_STATUS status = ValidateModule(handle, JORSK_MODULE_BASE, {image, length});
    if (status != VEK_SUCCESS) return status;
    return ValidateModule(handle, JORSK_MODULE_OPAQUE, {image, length});
}

VEK_STATUS _VekJorskValidateImageForUpdate(VEK_ADAPTER_HANDLE handle, uint32_t options,
                                           uint8_t* image, uint32_t length) {
    return _VekJorskValidateImage(handle, image, length);
}

VEK_STATUS _VekJorskPreserveMacAddresses(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                         uint32_t length) {
    constexpr uint32_t kModule = JORSK_MODULE_DEVICE_DATA;
    constexpr char kOutside[] = "Module pointer points outside Buffer size boundry.\n";
    uint8_t position = 0;
    VEK_STATUS status = _VekJorskGetFlashModulePointer(handle, kModule, &position);
    if (JorskFailed(status, "Failed to get pointer for module %d.\n", JORSK_MODULE_BASE))
        return status;
    if (!RangeFits(position, JORSK_POINTER_BYTES, length)) return RefuseImage(kOutside);
    const uint32_t offset = JorskPointerAt(image + position);
    if (offset == 0) return RefuseEmptyPointer(kModule);
    if (!RangeFits(offset, JORSK_MODULE_UNIT, length)) return RefuseImage(kOutside);

    uint32_t size = 0;
    status = VekReadFlashModuleSizeField(handle, kModule, image, length, &size);
    if (JorskFailed(status, "Error reading module size.\n")) return status;
    if (!RangeFits(offset, size, length)) return RefuseImage(kOutside);

    uint32_t in_flash = 0;
    status = VekGetFlashModuleOffset(handle, kModule, &in_flash);
    const bool is_listed = status == VEK_SUCCESS;
    if (!is_listed && status != VEK_FLASH_REGION_EMPTY) return status;
    // A power cut may leave the base module erased or half erased. The device's entries are then
    // looked for where the image has its own.
    if (!(is_listed && HoldsDeviceData(handle, in_flash, size))) {
        if (HoldsDeviceData(handle, offset, size)) {
            in_flash = offset;
        } else if (!is_listed) {
            return CheckLeftOver(handle, {image, length});
        }
    }
    uint8_t* data = image + offset;
    status = CopyDeviceAreas(handle, in_flash, data);
    if (status != VEK_SUCCESS) return status;
    const uint32_t place = _VekJorskGetModuleChecksumOffset(handle, kModule);
    const uint16_t checksum = JorskChecksumOf(data, size, place);
    std::memcpy(data + place, &checksum, sizeof checksum);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                            uint32_t length, uint32_t options,
                                            VEK_FLASH_PROGRESS_CALLBACK progress) {
    ReportProgress(progress, 0, 1);
    VEK_STATUS status = VEK_SUCCESS;
    if ((options & VEK_JORSK_SKIP_VALIDATION) == 0) {
        status = VekTraceFailure(VekValidateImageForUpdate(handle, options, image, length),
                                 VEK_TRACE_FLASH, "Error: NVM image file verification failed\n");
    }
    const auto update = [&] {
        const FLASH_MODULE_LIST list = ListFlashModules(handle);
        VEK_STATUS updated = FindModules(handle, list, {image, length}, options);
        for (uint32_t i = 0; i < list.Count && updated == VEK_SUCCESS; ++i) {
            updated = UpdateFromImage(handle, list.Modules[i], {image, length}, options, progress);
        }
        return updated;
    };
    if (status == VEK_SUCCESS) {
        status = WithJorskFlash(handle, VEK_FLASH_OWNERSHIP_WRITE, update);
    }
    return VekTraceFailure(ReportEnd(progress, status), VEK_TRACE_FLASH, "Error: %s returned %x\n",
                           __func__, status);
}

VEK_STATUS _VekJorskVerifyNvmModule(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    uint32_t module, uint32_t* mismatch,
                                    VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (module == JORSK_MODULE_ACTIVE_BANK) {
        const VEK_STATUS status = _VekJorskGetActiveBank(handle, &module);
        if (status != VEK_SUCCESS) return status;
        VekDebugPrint(
            VEK_TRACE_FLASH,
            "%s: Warning - verification will be done on currently active module Bank %s\n",
            __func__, module == JORSK_MODULE_BANK_A ? "A" : "B");
    }
    IMAGE copy = {};
    VEK_STATUS status = VekGetFlashModuleSize(handle, module, &copy.Length);
    if (status != VEK_SUCCESS) return status;
    copy.Bytes = VekAllocate<uint8_t>(copy.Length);
    if (copy.Bytes == nullptr) {
        return VekTraceFailure(VEK_ALLOCATION_FAILED, VEK_TRACE_FLASH,
                               "%s: Error 0x%X - memory allocation failed for module %d\n",
                               __func__, VEK_ALLOCATION_FAILED, module);
    }
    status = CompareModule(handle, module, {image, length}, copy, mismatch);
    VekFreeMemory(copy.Bytes);
    return status;
}

VEK_STATUS _VekJorskVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                              uint32_t* failing_module, uint32_t* mismatch,
                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    const FLASH_MODULE_LIST list = ListFlashModules(handle, 1u << JORSK_MODULE_BANK_B);
    for (uint32_t i = 0; i < list.Count; ++i) {
        const uint32_t module = list.Modules[i];
        uint32_t active = JORSK_MODULE_BANK_A;
        VEK_STATUS status =
            JorskIsBank(module) ? _VekJorskGetActiveBank(handle, &active) : VEK_SUCCESS;
        if (active == JORSK_MODULE_BANK_B) {
            return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                                   "%s: Bank B cannot be active on properly configured device\n",
                                   __func__);
        }
        if (status == VEK_SUCCESS) {
            status = _VekJorskVerifyNvmModule(handle, image, length, module, mismatch, nullptr);
        }
        if (JorskFailed(status, "%s: Error 0x%X - module %d verification failed\n", __func__,
                        status, module)) {
            if (failing_module != nullptr) *failing_module = module;
            return status;
        }
        ReportModule(progress, module);
    }
    return VEK_SUCCESS;
}
