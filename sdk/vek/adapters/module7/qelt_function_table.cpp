// What a 100 GbE adapter can do, by what it was opened for and by its flash access mode.
#include "module7/qelt_adapter.h"
#include "module7/qelt_admin_operations.h"
#include "module7/qelt_flash.h"
#include "module7/qelt_flash_modules.h"
#include "module7/qelt_shadow_ram.h"
#include "module7/qelt_spi_flash.h"
#include "registers/register_paths.h"
#include "storage/flash_generic.h"

namespace {

void FillBasics(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->FillFunctionTable = _VekQeltFillFunctionTable;
    table->InitializeAdapter = _VekQeltInitializeAdapter;
    table->ReleaseAdapter = _VekQeltReleaseAdapter;
    table->StartAdapter = _VekQeltStartAdapter;
    table->StopAdapter = _VekQeltStopAdapter;
    table->ResetAdapter = _VekQeltResetAdapter;
    table->GetPhyType = _VekQeltGetPhyType;
    table->GetRegisterBaseAddress = _VekQeltGetRegisterBaseAddress;
    table->ReadMacRegister32 = _VekQeltReadMacRegister32;
    table->WriteMacRegister32 = _VekQeltWriteMacRegister32;
    table->ReadAuxiliaryRegister32 = _VekReadAuxiliaryRegister32;
    table->WriteAuxiliaryRegister32 = _VekWriteAuxiliaryRegister32;
}

void FillAdminQueue(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->InitializeAdminQ = _VekQeltInitializeAdminQ;
    table->StopAdminQ = _VekQeltStopAdminQ;
    table->SendAdminQCommand = _VekQeltSendAdminQCommand;
    table->CleanupAdminQ = _VekQeltCleanupAdminQ;
    table->ReceiveAdminQEvent = _VekQeltReceiveAdminQEvent;
}

// Without these two the library takes words 0 to 2 for the address, but the first of them marks the
// bank as valid: the adapter would not start again.
VEK_STATUS RefuseToReadMacAddress(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint8_t* address) {
    return VEK_FEATURE_NOT_SUPPORTED;
}

VEK_STATUS RefuseToWriteMacAddress(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                   const uint8_t* address) {
    return VEK_FEATURE_NOT_SUPPORTED;
}

// Without it the library takes words 8 and 9 for the number, but here they hold something else.
VEK_STATUS RefuseToReadPbaNumber(VEK_ADAPTER_HANDLE handle, uint32_t* number) {
    return VEK_FEATURE_NOT_SUPPORTED;
}

void FillShadowRam(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ReadMacAddressFromNvm = RefuseToReadMacAddress;
    table->WriteMacAddressToEeprom = RefuseToWriteMacAddress;
    table->GetEepromSize = _VekQeltGetShadowRamSize;
    table->GetNvmVersionString = _VekQeltGetNvmVersionString;
    table->IsFlashModuleIdValid = _VekQeltIsFlashModuleIdValid;
    table->ReadETrackId = _VekQeltReadETrackId;
    table->WriteETrackId = _VekQeltWriteETrackId;
    table->ReadPbaNumber = RefuseToReadPbaNumber;
    table->ReadPbaString = _VekQeltReadPbaString;
    table->WriteEeprom16 = _VekQeltWriteShadowRam16;
    table->ReadEeprom16 = _VekQeltReadShadowRam16;
    table->ReadEepromBuffer16 = _VekQeltReadShadowRamBuffer16;
    table->UpdateEepromChecksum = _VekQeltUpdateShadowRamSwChecksum;
    table->VerifyEepromChecksum = _VekQeltVerifyShadowRamSwChecksum;
    table->CalculateEepromChecksum = _VekQeltCalculateShadowRamSwChecksum;
    table->WriteEepromImage = _VekQeltWriteShadowRamImage;
    table->WriteSharedEepromImage = _VekQeltWriteSharedShadowRamImage;
}

// The opening fills before it maps the flash, so only a later fill takes the window's readers.
void FillFlashReaders(VEK_ADAPTER_FUNCTION_TABLE* table, bool has_window, bool has_spi) {
    if (has_window) {
        table->ReadFlash32 = _VekMemReadFlash32;
        table->ReadFlash16 = _VekMemReadFlash16;
        table->ReadFlash8 = _VekMemReadFlash8;
    } else if (has_spi) {
        table->ReadFlash32 = _VekQeltSpiReadFlash32;
        table->ReadFlash16 = _VekQeltSpiReadFlash16;
        table->ReadFlash8 = _VekQeltSpiReadFlash8;
    } else {
        table->ReadFlash32 = _VekQeltReadFlash32;
        table->ReadFlash16 = _VekQeltReadFlash16;
        table->ReadFlash8 = _VekQeltReadFlash8;
    }
}

void FillSpiFlash(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->GetFlashSize = _VekQeltSpiGetFlashSize;
    table->EraseFlashImage = _VekQeltSpiEraseFlashImage;
    table->WriteFlashImage = _VekQeltSpiWriteFlashImage;
    table->WriteFlashImageEx = _VekQeltSpiWriteFlashImageEx;
}

void FillFlashModules(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->IsFlashModuleSupported = _VekQeltIsFlashModuleSupported;
    table->GetFlashModuleSize = _VekQeltGetFlashModuleSize;
    table->ReadFlashModuleSizeField = _VekQeltReadFlashModuleSizeField;
    table->GetModuleFromComboImage = _VekQeltGetModuleFromComboImage;
    table->GetFlashModulePointer = _VekQeltGetFlashModulePointer;
    table->GetFlashModuleOffset = _VekQeltGetFlashModuleOffset;
    table->ReadFlashModule = _VekQeltReadFlashModule;
    table->UpdateFlashModule = _VekQeltUpdateFlashModule;
    table->WriteSharedFlashImageEx = _VekQeltWriteSharedFlashImageEx;
    table->VerifyNvm = _VekQeltVerifyNvm;
    table->VerifyNvmModule = _VekGenericVerifyNvmModule;
}

}  // namespace

void _VekQeltFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    // At the first fill the slot that answers this is still empty, and the mode none of the three.
    const uint32_t mode = VekGetFlashAccessMode(handle);
    const bool has_spi = mode == QELT_FLASH_MODE_DEBUG || mode == QELT_FLASH_MODE_BLANK;
    const bool has_firmware = mode == QELT_FLASH_MODE_FIRMWARE || mode == QELT_FLASH_MODE_DEBUG;

    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;
    FillBasics(table);
    if (flags & VEK_INIT_ANY_USE) FillAdminQueue(table);
    if (flags & VEK_INIT_SHADOW_RAM) FillShadowRam(table);
    table->GetFlashAccessMode = _VekQeltGetFlashAccessMode;
    if (flags & (VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH)) {
        table->AcquireFlashOwnership = _VekQeltAcquireFlashOwnership;
        table->ReleaseFlashOwnership = _VekQeltReleaseFlashOwnership;
    }
    if ((flags & VEK_INIT_FLASH) == 0) return;
    table->ReadFlashImage = _VekQeltReadFlashImage;
    FillFlashReaders(table, handle->Flash.FlashWindow != nullptr, has_spi);
    if (has_spi) FillSpiFlash(table);
    if (has_firmware) FillFlashModules(table);
}
