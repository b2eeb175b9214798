#include "module5/flash/brenq_image_update.h"

#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/flash/brenq_flash_modules.h"
#include "module5/flash/brenq_image_checks.h"
#include "module5/hardware/brenq_nvm_commands.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/shadow_ram/brenq_shadow_ram_image.h"
#include "storage/image_helpers.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kResetControlDuringUpdate = 0x1F;  // a reset is announced 3.1 s ahead
constexpr uint32_t kPercentAtShadowRam = 5;
constexpr FLASH_MODULE_LIST kFlatModules = {{VEK_FLASH_MODULE_OPTION_ROM, BRENQ_MODULE_FLAT_BODY},
                                            2};

struct UPDATE {
    VEK_ADAPTER_HANDLE Handle;
    uint8_t* Image;
    uint32_t Length;
    uint32_t Options;
    VEK_FLASH_PROGRESS_CALLBACK Progress;

    bool Has(uint32_t option) const { return (Options & option) != 0; }
};

// ---- The shadow RAM

VEK_STATUS PreserveSettings(const UPDATE& update, uint16_t* words, uint32_t word_count) {
    if (!update.Has(BRENQ_FLASH_OVERWRITE_PF_ALLOCATION)) {
        const VEK_STATUS status = _VekBrenqPreservePfAllocation(update.Handle, words, word_count);
        if (status != VEK_SUCCESS) {
            VekDebugPrint(VEK_TRACE_EEPROM, "ERROR: Can not update image to write");
            return status;
        }
    }
    if (update.Has(BRENQ_FLASH_OVERWRITE_FEATURES)) return VEK_SUCCESS;
    const VEK_STATUS status =
        _VekBrenqPreserveFeatureConfiguration(update.Handle, words, word_count);
    if (status == VEK_SUCCESS || status == VEK_NOT_ENABLED) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_EEPROM,
                  "ERROR: Can not update image to write (preserve Feature Configuration)");
    return status;
}

VEK_STATUS WriteShadowRam(const UPDATE& update, const BRENQ_IMAGE_MODULE& shadow_ram) {
    ReportProgress(update.Progress, kPercentAtShadowRam, 100);
    const auto write = [&](uint16_t* words, uint32_t count) {
        return WithScratch<uint16_t>(count, [&](uint16_t* current) {
            VEK_STATUS status = PreserveSettings(update, words, count);
            if (status != VEK_SUCCESS) return status;
            status = VekReadEepromBuffer16(update.Handle, 0, count, current);
            if (status != VEK_SUCCESS) return status;
            return VekWriteEepromImage(update.Handle, words, count,
                                       update.Has(VEK_FLASH_OVERWRITE_MAC), current);
        });
    };
    // Under one ownership: another port's image may move the settings that are being read.
    return WithFlashToChange(
        update.Handle, [&] { return WithCopyOfWords(shadow_ram.Data, shadow_ram.Size, write); });
}

// ---- Modules

// An image without Adaptive NVM has no pointer to metadata, or uses that word for something else.
// One with it that ends before its metadata do is cut short, and no such image.
bool LacksMetadata(const UPDATE& update) {
    BRENQ_IMAGE_MODULE metadata;
    const VEK_STATUS status =
        _VekBrenqGetModuleFromComboImage(update.Handle, BRENQ_MODULE_METADATA, update.Image,
                                         update.Length, &metadata.Data, &metadata.Size);
    if (status != VEK_INVALID_PARAMETER) return status == VEK_FLASH_INDEX_BAD;
    bool in_image = false;
    bool in_flash = false;
    return _VekBrenqIsAdaptiveNvmEnabled(update.Handle, update.Image, update.Length, &in_image,
                                         &in_flash) == VEK_SUCCESS &&
           !in_image;
}

// Data stays null for metadata that the image does not have.
VEK_STATUS Locate(const UPDATE& update, uint32_t module, BRENQ_IMAGE_MODULE* located) {
    *located = {};
    if (module == BRENQ_MODULE_METADATA && LacksMetadata(update)) return VEK_SUCCESS;
    return _VekBrenqLocateImageModule(update.Handle, module, update.Image, update.Length, located);
}

VEK_STATUS CheckThatImageHolds(const UPDATE& update, const FLASH_MODULE_LIST& list) {
    for (uint32_t i = 0; i < list.Count; ++i) {
        BRENQ_IMAGE_MODULE located;
        const VEK_STATUS status = Locate(update, list.Modules[i], &located);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteModule(const UPDATE& update, uint32_t module, const BRENQ_IMAGE_MODULE& located) {
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) return WriteShadowRam(update, located);
    if (module == VEK_FLASH_MODULE_OPTION_ROM && update.Has(VEK_FLASH_SKIP_OPTION_ROM)) {
        return VEK_SUCCESS;
    }
    return VekUpdateFlashModule(update.Handle, module, located.Data, located.Size);
}

// A module is located in its turn: the new shadow RAM may bring a map that moves a pointer word.
VEK_STATUS WriteModules(const UPDATE& update, const FLASH_MODULE_LIST& list) {
    for (uint32_t i = 0; i < list.Count; ++i) {
        const uint32_t module = list.Modules[i];
        VekDebugPrint(VEK_TRACE_FLASH, "Updating module 0x%X.\n", module);
        BRENQ_IMAGE_MODULE located;
        VEK_STATUS status = Locate(update, module, &located);
        if (status != VEK_SUCCESS) return status;
        if (located.Data == nullptr) {
            VekDebugPrint(VEK_TRACE_FLASH,
                          "WARNING: None-ANVM image skipping Metadata module update.\n");
            continue;
        }
        status = WriteModule(update, module, located);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_FLASH,
                                   "ERROR 0x%X: Failed updating module %d\n", status, module);
        }
        ReportProgress(update.Progress, i + 1, list.Count);
    }
    return VEK_SUCCESS;
}

// ---- Whole images

VEK_STATUS CheckStructuredImage(const UPDATE& update) {
    VEK_STATUS status = VEK_SUCCESS;
    if (!update.Has(BRENQ_FLASH_SKIP_VALIDATION)) {
        status =
            VekValidateImageForUpdate(update.Handle, BRENQ_CHECK_ALL, update.Image, update.Length);
    }
    FLASH_MODULE_LIST list;
    if (status == VEK_SUCCESS) status = _VekBrenqListFlashModules(update.Handle, &list);
    if (status == VEK_SUCCESS) status = CheckThatImageHolds(update, list);
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqCheckMapOfImage(update.Handle, update.Image, update.Length);
}

VEK_STATUS AnnounceEndOfUpdate(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == VEK_MAC_BRENQ_INTEGRATED) return VEK_SUCCESS;
    const VEK_STATUS status = VekTraceFailure(VekSendNvmUpdateCommand(handle), VEK_TRACE_FLASH,
                                              "ERROR: Can't run OEM post update flow\n");
    if (status != VEK_NOT_IMPLEMENTED) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "OEM post update is not implemented.\n");
    return VEK_SUCCESS;
}

VEK_STATUS WriteStructuredImage(const UPDATE& update) {
    VEK_STATUS status = CheckStructuredImage(update);
    if (status != VEK_SUCCESS) return status;
    status = _VekBrenqPreUpdateEmpImage(update.Handle, update.Image, update.Length);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(
            status, VEK_TRACE_FLASH,
            "ERROR 0x%X: Cannot pre-update EMP Image to enable support for Adaptive NVM.\n",
            status);
    }
    FLASH_MODULE_LIST list;  // anew, for it depends on the firmware
    status = _VekBrenqListFlashModules(update.Handle, &list);
    if (status == VEK_SUCCESS) status = WriteModules(update, list);
    return status != VEK_SUCCESS ? status : AnnounceEndOfUpdate(update.Handle);
}

VEK_STATUS WriteImage(const UPDATE& update) {
    bool flat_device = false;
    bool flat_image = false;
    VEK_STATUS status = _VekBrenqIsFlatNvmImage(update.Handle, &flat_device, nullptr, 0);
    if (status != VEK_SUCCESS) return status;
    status = _VekBrenqIsFlatNvmImage(update.Handle, &flat_image, update.Image, update.Length);
    if (status != VEK_SUCCESS) return status;
    if (flat_device != flat_image) {
        return VekTraceFailure(
            VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
            "ERROR: Incompatible NVM images (one of the images is non-Flat NVM Image).\n");
    }
    if (!flat_image) return WriteStructuredImage(update);
    status = _VekBrenqWriteFlatFlashImage(update.Handle, update.Image, update.Length,
                                          update.Options, update.Progress);
    VekDebugPrint(VEK_TRACE_FLASH, "Flat NVM Image Update completed (0x%X).\n", status);
    return status;
}

}  // namespace

VEK_STATUS _VekBrenqWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                            uint32_t length, uint32_t options,
                                            VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    brenq_hw* hw = _VekBrenqHw(handle);
    const uint32_t reset_control = brenq_read_register(hw, BRENQ_RESET_CONTROL);
    // The ones of a failed read must not be written back. A base driver needs no registers.
    const bool reachable = reset_control != BRENQ_REGISTER_UNREADABLE;
    if (!reachable && !_VekBrenqUsesBaseDriver(handle)) return VEK_REGISTERS_UNREACHABLE;

    if (reachable) brenq_write_register(hw, BRENQ_RESET_CONTROL, kResetControlDuringUpdate);
    const VEK_STATUS status = _VekBrenqWithToolsAdminQ(handle, [&] {
        return WriteImage({handle, image, length, options, progress});
    });
    if (reachable) brenq_write_register(hw, BRENQ_RESET_CONTROL, reset_control);
    return status;
}

VEK_STATUS _VekBrenqWriteFlatFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    const UPDATE update = {handle, image, length, options, progress};
    return _VekBrenqWithToolsAdminQ(handle, [&] {
        const VEK_STATUS status = CheckThatImageHolds(update, kFlatModules);
        return status != VEK_SUCCESS ? status : WriteModules(update, kFlatModules);
    });
}

VEK_STATUS _VekBrenqSendNvmUpdateCommand(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED, [&] {
        const brenq_status result = brenq_aq_send_nvm_update_command(_VekBrenqHw(handle));
        return result == BRENQ_UNKNOWN_COMMAND ? BRENQ_SUCCESS : result;
    });
}
