#include "module3/flash/lorvex_image_validation.h"

#include <cstring>

#include "adapter.h"
#include "module3/flash/lorvex_firmware_flash.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "storage/flash_transfer.h"
#include "storage/image_helpers.h"

namespace {

// The firmware has it at its start, the other modules at their end.
constexpr uint32_t TRAILER_SIZE = 0x294;
constexpr uint32_t KEY_SIZE = 0x104;

// The words around the module's number in a trace.
struct MESSAGE {
    const char* Before;
    const char* After;
};

struct TRAILER_FIELD {
    uint32_t Check;
    uint32_t Offset;
    uint32_t Size;
    MESSAGE Unreadable;
    MESSAGE Unfit;
};

// clang-format off
constexpr TRAILER_FIELD kFields[] = {
    {LORVEX_CHECK_MODULE_ID, 0x3C, 4,
     {"Could not read LAD ModuleID for module", ""}, {"LAD ModuleID for module", " do not match"}},
    {LORVEX_CHECK_MODULE_SIZE, 0x18, 4,
     {"Could not read Module Size for module", ""}, {"Module Size for module", " do not match"}},
    {LORVEX_CHECK_SECURITY_REVISION, 0x28, 4,
     {"Could not read module", " Security Revision"},
     {"Module", " has Security Revision lower than one in NVM"}},
    {LORVEX_CHECK_DEVICE_ID, 0x284, 2,
     {"Could not read DeviceID for module", ""}, {"Device ID for module", " do not match"}},
    {LORVEX_CHECK_KEY, 0x80, KEY_SIZE,
     {"Could not read module", " RSA Private Key"}, {"RSA Private Key for module", " do not match"}},
};
// clang-format on

constexpr MESSAGE kNotInImage = {"Cannot get module", " from image"};

VEK_STATUS Report(VEK_STATUS status, const MESSAGE& message, uint32_t module) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR 0x%X: %s %d%s\n", status, message.Before,
                           module, message.After);
}

VEK_STATUS CheckFreeAreaSize(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length) {
    constexpr uint32_t kModule = LORVEX_MODULE_FREE_AREA;
    uint8_t* bank = nullptr;
    uint32_t size = 0;
    VEK_STATUS status = VekGetModuleFromComboImage(handle, VEK_FLASH_MODULE_SHADOW_RAM, image,
                                                   length, &bank, &size);
    if (status != VEK_SUCCESS) return Report(status, kNotInImage, VEK_FLASH_MODULE_SHADOW_RAM);
    uint8_t pointer_word = 0;
    status = VekGetFlashModulePointer(handle, kModule, &pointer_word);
    if (status != VEK_SUCCESS) {
        return Report(status, {"Cannot get FPA module", " pointer offset"}, kModule);
    }
    uint16_t sectors = 0;
    status = VekReadEeprom16(handle, pointer_word + 1, &sectors);
    if (status != VEK_SUCCESS) return Report(status, {"Cannot get FPA module", " size"}, kModule);
    if (sectors == ImageWord(bank, pointer_word + 1)) return VEK_SUCCESS;
    return Report(VEK_FLASH_IMAGE_BAD, {"FPA Module", " size mismatch"}, kModule);
}

bool Fits(VEK_ADAPTER_HANDLE handle, const TRAILER_FIELD& field, const uint8_t* offered,
          const uint8_t* running) {
    if (field.Check != LORVEX_CHECK_SECURITY_REVISION) {
        return std::memcmp(offered, running, field.Size) == 0;
    }
    return _VekV345ReadUpdateBehavior(handle) == LORVEX_UPDATE_ALLOWS_ROLLBACK ||
           ImageValue<uint32_t>(offered, 0) >= ImageValue<uint32_t>(running, 0);
}

VEK_STATUS ReadRunning(VEK_ADAPTER_HANDLE handle, const TRAILER_FIELD& field, uint32_t module,
                       uint32_t trailer, uint8_t* running) {
    const auto read = [&] {
        return VekReadFlashModule(handle, module, trailer + field.Offset, running, field.Size);
    };
    const VEK_STATUS status = read();
    // A lost access reads 0, and no revision is lower than that.
    const bool may_be_lost =
        field.Check == LORVEX_CHECK_SECURITY_REVISION && ImageValue<uint32_t>(running, 0) == 0;
    return status == VEK_SUCCESS && may_be_lost ? read() : status;
}

VEK_STATUS CheckModule(VEK_ADAPTER_HANDLE handle, uint32_t checks, uint32_t module, uint8_t* image,
                       uint32_t length) {
    uint8_t* data = nullptr;
    uint32_t size = 0;  // whole sectors, so it holds a trailer
    VEK_STATUS status = VekGetModuleFromComboImage(handle, module, image, length, &data, &size);
    if (status == VEK_FLASH_REGION_EMPTY) return VEK_SUCCESS;
    if (status != VEK_SUCCESS) return Report(status, kNotInImage, module);
    if (module == LORVEX_MODULE_EMBEDDED) return VEK_SUCCESS;

    const uint32_t trailer = module == VEK_FLASH_MODULE_FIRMWARE ? 0 : size - TRAILER_SIZE;
    for (const TRAILER_FIELD& field : kFields) {
        if ((checks & field.Check) == 0) continue;
        uint8_t running[KEY_SIZE] = {};
        status = ReadRunning(handle, field, module, trailer, running);
        if (status != VEK_SUCCESS) return Report(status, field.Unreadable, module);
        if (!Fits(handle, field, data + trailer + field.Offset, running)) {
            return Report(VEK_FLASH_IMAGE_BAD, field.Unfit, module);
        }
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekV345ValidateImageForUpdate(VEK_ADAPTER_HANDLE handle, uint32_t checks,
                                          uint8_t* image, uint32_t length) {
    VekTraceEntry();
    VEK_STATUS status = VEK_SUCCESS;
    if ((checks & LORVEX_CHECK_FREE_AREA_SIZE) != 0) {
        status = CheckFreeAreaSize(handle, image, length);
    }
    FLASH_MODULE_LIST list = {};
    if (status == VEK_SUCCESS) status = _VekLorvexListImageModules(handle, &list);
    for (uint32_t i = 0; i < list.Count && status == VEK_SUCCESS; i++) {
        status = CheckModule(handle, checks, list.Modules[i], image, length);
    }
    return status;
}
