#include "module5/flash/brenq_image_checks.h"

#include <algorithm>
#include <cstring>

#include "module5/brenq_adapter.h"
#include "module5/brenq_discovery.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/flash/brenq_flash_modules.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/shadow_ram/brenq_nvm_map.h"
#include "storage/flash_generic.h"
#include "storage/image_helpers.h"
#include "vek/os.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

// The firmware's module begins with its signature; the other signed modules end with theirs.
constexpr uint32_t kSignedModules[] = {
    1, 2, VEK_FLASH_MODULE_OPTION_ROM, 8, BRENQ_MODULE_FLAT_BODY, VEK_FLASH_MODULE_FIRMWARE,
};
constexpr uint32_t kSignatureSize = 0x294;
constexpr uint32_t kKeySize = 260;

struct SIGNATURE_FIELD {
    uint32_t Check;
    uint32_t Offset;
    uint32_t Size;
    const char* Name;
    const char* NameWhenUnreadable;
    bool ModuleFirst;  // the word order of that message
};

constexpr SIGNATURE_FIELD kModuleId = {BRENQ_CHECK_MODULE_ID, 0x3C,           4,
                                       "LAD ModuleID",        "LAD ModuleID", false};
constexpr SIGNATURE_FIELD kModuleSize = {BRENQ_CHECK_MODULE_SIZE, 0x18,          4,
                                         "Module Size",           "Module Size", false};
constexpr SIGNATURE_FIELD kSecurityRevision = {
    BRENQ_CHECK_SECURITY_REVISION, 0x28, 4, "Security Revision", "Security Revision", true};
constexpr SIGNATURE_FIELD kDeviceId = {BRENQ_CHECK_DEVICE_ID, 0x284,      2,
                                       "Device ID",           "DeviceID", false};
constexpr SIGNATURE_FIELD kKey = {BRENQ_CHECK_KEY,   0x80, kKeySize, "RSA Private Key",
                                  "RSA Private Key", true};
constexpr SIGNATURE_FIELD kFieldsInOrder[] = {
    kModuleId, kModuleSize, kSecurityRevision, kDeviceId, kKey,
};

constexpr uint32_t kVerifiedByMapOnly[] = {5, 6};
constexpr uint16_t kFirstMapThatVerifiesAll = 0x2011;
constexpr uint16_t kOldMapThatVerifiesAll = 0x1016;

constexpr uint32_t kAdaptiveNvmPointerWords[] = {0x4D, 0x49, 0x4E};

constexpr uint16_t kTransitionDeviceId = VEK_DEVICE_R862_B1;
constexpr BIT_FIELD MODULE_ID_NUMBER = Bits(29, 0);
constexpr uint32_t kTransitionModuleId = 1;

// ---- Before an update

VEK_STATUS CompareFpaSize(VEK_ADAPTER_HANDLE handle, uint32_t fpa, const uint8_t* shadow_ram) {
    uint8_t pointer_word = 0;
    VEK_STATUS status = _VekBrenqGetFlashModulePointer(handle, fpa, &pointer_word);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR 0x%X: Cannot get FPA module %d pointer offset\n", status,
                               fpa);
    }
    const uint32_t size_word = pointer_word + 1;
    uint16_t pages = 0;
    status = VekReadEeprom16(handle, size_word, &pages);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR 0x%X: Cannot get FPA module %d size\n", status, fpa);
    }
    status = pages == ImageWord(shadow_ram, size_word) ? VEK_SUCCESS : VEK_FLASH_IMAGE_BAD;
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR 0x%X: FPA Module %d size mismatch\n",
                           status, fpa);
}

VEK_STATUS CompareFpaSizes(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length) {
    BRENQ_IMAGE_MODULE shadow_ram;
    VEK_STATUS status =
        _VekBrenqLocateImageModule(handle, VEK_FLASH_MODULE_SHADOW_RAM, image, length, &shadow_ram);
    for (const uint32_t fpa : {BRENQ_MODULE_LARGE_FPA, BRENQ_MODULE_SMALL_FPA}) {
        if (status == VEK_SUCCESS) status = CompareFpaSize(handle, fpa, shadow_ram.Data);
    }
    return status;
}

VEK_STATUS CompareSecurityRevisions(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offered,
                                    uint32_t running) {
    const VEK_STATUS status = _VekBrenqDiscoverCapabilities(handle, BRENQ_FUNCTION_CAPABILITIES);
    if (status != VEK_SUCCESS) return status;
    const bool disabled =
        _VekBrenqHw(handle)->function_capabilities.security_revision_check_disabled;
    if (offered < running && !disabled) {
        return VekTraceFailure(
            VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
            "ERROR 0x%X: Module %d has Security Revision lower than one in running NVM\n",
            VEK_FLASH_IMAGE_BAD, module);
    }
    if (offered < running) {
        VekDebugPrint(VEK_TRACE_FLASH, "NvmImageFieleValue<NvmValue\n, %d, %d", offered, running);
    }
    VekDebugPrint(VEK_TRACE_FLASH, "FW %s sec_rev check\n", disabled ? "disables" : "enables");
    return VEK_SUCCESS;
}

VEK_STATUS TraceUnreadable(VEK_STATUS status, uint32_t module, const SIGNATURE_FIELD& field) {
    if (field.ModuleFirst) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR 0x%X: Could not read module %d %s\n",
                               status, module, field.NameWhenUnreadable);
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR 0x%X: Could not read %s for module %d\n",
                           status, field.NameWhenUnreadable, module);
}

VEK_STATUS CompareField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                        const BRENQ_IMAGE_MODULE& located, const SIGNATURE_FIELD& field) {
    const uint32_t signature =
        module == VEK_FLASH_MODULE_FIRMWARE ? 0 : located.Size - kSignatureSize;
    const uint32_t offset = signature + field.Offset;
    uint8_t running[kKeySize];
    VEK_STATUS status = VekReadFlashModule(handle, module, offset, running, field.Size);
    if (status != VEK_SUCCESS) return TraceUnreadable(status, module, field);

    if (field.Check == BRENQ_CHECK_SECURITY_REVISION) {
        return CompareSecurityRevisions(handle, module, ImageValue<uint32_t>(located.Data, offset),
                                        ImageValue<uint32_t>(running, 0));
    }
    if (std::memcmp(running, located.Data + offset, field.Size) != 0) status = VEK_FLASH_IMAGE_BAD;
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR 0x%X: %s for module %d do not match\n",
                           status, field.Name, module);
}

VEK_STATUS CompareSignature(VEK_ADAPTER_HANDLE handle, uint32_t checks, uint32_t module,
                            uint8_t* image, uint32_t length) {
    bool present = false;
    VEK_STATUS status = _VekBrenqProbeFlashModule(handle, module, &present);
    if (!present) return status;
    BRENQ_IMAGE_MODULE located;
    status = _VekBrenqLocateImageModule(handle, module, image, length, &located);
    for (const SIGNATURE_FIELD& field : kFieldsInOrder) {
        if (status != VEK_SUCCESS) break;
        if ((checks & field.Check) != 0) status = CompareField(handle, module, located, field);
    }
    return status;
}

// ---- After an update

bool IsVerified(uint32_t module, uint16_t map_version) {
    if (std::ranges::count(kVerifiedByMapOnly, module) != 0) {
        return map_version >= kFirstMapThatVerifiesAll || map_version == kOldMapThatVerifiesAll;
    }
    return module != VEK_FLASH_MODULE_SHADOW_RAM;
}

VEK_STATUS ListVerifiedModules(VEK_ADAPTER_HANDLE handle, FLASH_MODULE_LIST* list) {
    uint16_t map_version = 0;
    VEK_STATUS status = _VekBrenqGetNvmMapVersion(handle, &map_version, nullptr, nullptr, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Failed to get NVM map version\n");
    }
    status = _VekBrenqListFlashModules(handle, list);
    const uint32_t* end = std::remove_if(list->Modules, list->Modules + list->Count,
                                         [&](uint32_t m) { return !IsVerified(m, map_version); });
    list->Count = static_cast<uint32_t>(end - list->Modules);
    return status;
}

constexpr char kVerifyNvm[] = "_VekBrenqVerifyNvm";

VEK_STATUS HaveMetadata(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length, bool* both) {
    bool in_flash = false;
    const VEK_STATUS status = _VekBrenqIsAdaptiveNvmEnabled(handle, image, length, both, &in_flash);
    if (*both == in_flash) return status;
    return VekTraceFailure(
        VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
        "%s: Error 0x%X - Adaptive NVM is not supported in both Image and Flash\n", kVerifyNvm,
        VEK_FLASH_IMAGE_BAD);
}

VEK_STATUS VerifyModules(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                         uint32_t* failing_module, uint32_t* mismatch,
                         VEK_FLASH_PROGRESS_CALLBACK progress) {
    FLASH_MODULE_LIST list;
    VEK_STATUS status = ListVerifiedModules(handle, &list);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t i = 0; i < list.Count; ++i) {
        const uint32_t module = list.Modules[i];
        bool compared = true;
        if (module == BRENQ_MODULE_METADATA) {
            status = HaveMetadata(handle, image, length, &compared);
            if (status != VEK_SUCCESS) return status;
        }
        if (!compared) continue;
        status = _VekGenericVerifyNvmModule(handle, image, length, module, mismatch, nullptr);
        if (status != VEK_SUCCESS) {
            if (failing_module != nullptr) *failing_module = module;
            return VekTraceFailure(status, VEK_TRACE_FLASH,
                                   "%s: Error 0x%X - module %d verification failed\n", kVerifyNvm,
                                   status, module);
        }
        ReportProgress(progress, i + 1, list.Count);
    }
    return VEK_SUCCESS;
}

// ---- Adaptive NVM

bool IsImageAdaptive(const uint8_t* shadow_ram) {
    return ImageWord(shadow_ram, BRENQ_NVM_WORD_MAP_VERSION) >
               BRENQ_NVM_LAST_MAP_WITHOUT_ADAPTIVE_NVM &&
           std::ranges::all_of(kAdaptiveNvmPointerWords, [&](uint32_t word) {
               return !_VekBrenqPointsNowhere(ImageWord(shadow_ram, word));
           });
}

VEK_STATUS IsFlashAdaptive(VEK_ADAPTER_HANDLE handle, bool* adaptive) {
    uint16_t map_version = 0;
    VEK_STATUS status = _VekBrenqGetNvmMapVersion(handle, &map_version, nullptr, nullptr, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR 0x%X: Failed to get NVM map version\n", status);
    }
    if (map_version <= BRENQ_NVM_LAST_MAP_WITHOUT_ADAPTIVE_NVM) return VEK_SUCCESS;
    for (const uint32_t word : kAdaptiveNvmPointerWords) {
        uint16_t pointer = 0;
        status = VekReadEeprom16(handle, word, &pointer);
        if (status != VEK_SUCCESS || _VekBrenqPointsNowhere(pointer)) return status;
    }
    *adaptive = true;
    return VEK_SUCCESS;
}

VEK_STATUS TraceNoShadowRam(VEK_STATUS status) {
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "ERROR 0x%X: Cannot get ShadowRAM module from image\n", status);
}

// The size of an FPA area is whatever the device's shadow RAM says.
VEK_STATUS LocateTransitionArea(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                BRENQ_IMAGE_MODULE* area) {
    uint32_t fpa = BRENQ_MODULE_LARGE_FPA;
    VEK_STATUS status = _VekBrenqGetFpaModule(handle, VEK_FLASH_MODULE_FIRMWARE, &fpa);
    if (status != VEK_SUCCESS) return status;
    status = _VekBrenqGetModuleFromComboImage(handle, fpa, image, length, &area->Data, &area->Size);
    if (status != VEK_SUCCESS) return status;
    const bool has_fields = RangeFits(BRENQ_FIRMWARE_VERSION_OFFSET, sizeof(uint32_t), area->Size);
    return has_fields ? VEK_SUCCESS : VEK_FLASH_IMAGE_BAD;
}

bool IsTransitionFirmware(const uint8_t* area) {
    if (ImageValue<uint16_t>(area, kDeviceId.Offset) != kTransitionDeviceId) {
        VekDebugPrint(VEK_TRACE_FLASH, "Double Update not applicable - DID not equal to 0x154B\n");
        return false;
    }
    if (GetBits(ImageValue<uint32_t>(area, kModuleId.Offset), MODULE_ID_NUMBER) !=
        kTransitionModuleId) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "Double Update not applicable - LAN Module ID not equal to 0x1\n");
        return false;
    }
    return true;
}

}  // namespace

VEK_STATUS _VekBrenqLocateImageModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* image,
                                      uint32_t length, BRENQ_IMAGE_MODULE* located) {
    const VEK_STATUS status = _VekBrenqGetModuleFromComboImage(handle, module, image, length,
                                                               &located->Data, &located->Size);
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR 0x%X: Cannot get module %d from image\n",
                           status, module);
}

VEK_STATUS _VekBrenqValidateImageForUpdate(VEK_ADAPTER_HANDLE handle, uint32_t checks,
                                           uint8_t* image, uint32_t length) {
    VekTraceEntry();
    VEK_STATUS status = VEK_SUCCESS;
    if ((checks & BRENQ_CHECK_FPA_SIZES) != 0) status = CompareFpaSizes(handle, image, length);
    for (const uint32_t module : kSignedModules) {
        if (status != VEK_SUCCESS) break;
        status = CompareSignature(handle, checks, module, image, length);
    }
    return status;
}

bool _VekBrenqIsSignedFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return std::ranges::count(kSignedModules, module) != 0 &&
           VekIsFlashModuleSupported(handle, module);
}

VEK_STATUS _VekBrenqVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                              uint32_t* failing_module, uint32_t* mismatch,
                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    VEK_STATUS status = _VekBrenqAcquireToolsAdminQ(handle);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "%s: Error: Unable to acquire admin queue \n", __func__);
    }
    status = VerifyModules(handle, image, length, failing_module, mismatch, progress);
    (void)_VekBrenqReleaseToolsAdminQ(handle);
    return status;
}

VEK_STATUS _VekBrenqIsAdaptiveNvmEnabled(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                         bool* in_image, bool* in_flash) {
    VekTraceEntry();
    *in_image = *in_flash = false;
    BRENQ_IMAGE_MODULE shadow_ram;
    VEK_STATUS status = _VekBrenqGetModuleFromComboImage(
        handle, VEK_FLASH_MODULE_SHADOW_RAM, image, length, &shadow_ram.Data, &shadow_ram.Size);
    if (status != VEK_SUCCESS) return TraceNoShadowRam(status);
    status = IsFlashAdaptive(handle, in_flash);
    if (status == VEK_SUCCESS) *in_image = IsImageAdaptive(shadow_ram.Data);
    return status;
}

VEK_STATUS _VekBrenqPreUpdateEmpImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length) {
    VekTraceEntry();
    BRENQ_IMAGE_MODULE area = {};
    VEK_STATUS status = LocateTransitionArea(handle, image, length, &area);
    if (status != VEK_SUCCESS) return TraceNoShadowRam(status);
    if (!IsTransitionFirmware(area.Data)) return VEK_SUCCESS;

    uint8_t running[sizeof(uint32_t)];
    status = VekReadFlashModule(handle, VEK_FLASH_MODULE_FIRMWARE, BRENQ_FIRMWARE_VERSION_OFFSET,
                                running, sizeof running);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR 0x%X: Could not read FW Version for module EMP Image\n",
                               status);
    }
    if (std::memcmp(running, area.Data + BRENQ_FIRMWARE_VERSION_OFFSET, sizeof running) != 0) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "WARNING: transition FW version do not match running FW version.\n");
        return VEK_SUCCESS;
    }
    VekDebugPrint(VEK_TRACE_FLASH,
                  "Upgrading from NVM Image without Adaptive NVM support to one with this support "
                  "enabled.\n");
    uint32_t room = 0;  // the area may be larger than what it is copied to
    status = VekGetFlashModuleSize(handle, VEK_FLASH_MODULE_FIRMWARE, &room);
    if (status == VEK_SUCCESS) {
        status = VekUpdateFlashModule(handle, VEK_FLASH_MODULE_FIRMWARE, area.Data,
                                      std::min(area.Size, room));
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "ERROR 0x%X: Cannot pre-update (DCR185) EMP Image.\n", status);
}
