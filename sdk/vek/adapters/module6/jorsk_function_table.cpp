// What a switch's host interface can do; it does not depend on what the adapter was opened for.
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_bursts.h"
#include "module6/jorsk_flash.h"
#include "module6/jorsk_image.h"
#include "module6/jorsk_link.h"
#include "module6/jorsk_nvm.h"
#include "module6/jorsk_offloads.h"
#include "module6/jorsk_queues.h"
#include "module6/jorsk_receive.h"
#include "module6/jorsk_spi.h"
#include "module6/jorsk_transmit.h"
#include "module6/jorsk_vpd.h"
#include "module6/jorsk_windows.h"
#include "pci/pci_services.h"
#include "registers/register_paths.h"
#include "storage/flash_generic.h"

namespace {

void FillBasics(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->FillFunctionTable = _VekJorskFillFunctionTable;
    table->InitializeAdapter = _VekJorskInitializeAdapter;
    table->ReleaseAdapter = _VekJorskReleaseAdapter;
    table->StartAdapter = _VekJorskStartAdapter;
    table->StopAdapter = _VekJorskStopAdapter;
    table->ResetAdapter = _VekJorskResetAdapter;
    table->GetRegisterBaseAddress = _VekJorskGetRegisterBaseAddress;
    table->ReadMacRegister32 = _VekJorskReadMacRegister32;
    table->WriteMacRegister32 = _VekJorskWriteMacRegister32;
    table->ReadAuxiliaryRegister32 = _VekReadAuxiliaryRegister32;
    table->WriteAuxiliaryRegister32 = _VekWriteAuxiliaryRegister32;
    table->GetAuxiliaryRegionSize = _VekJorskGetMsixBarSize;
    table->GetMsixInformation = _VekGenericGetMsixInformation;
    table->SetInterrupts = _VekJorskSetInterrupts;
    table->GetCachedPepNumber = _VekJorskGetCachedPepNumber;
    table->GetPepNumber = _VekJorskGetPepNumber;
    table->GetAdapterStatistics = _VekJorskGetAdapterStatistics;
    table->GetAdapterStatisticsEx = _VekJorskGetAdapterStatisticsEx;
    table->ClearAdapterStatistics = _VekJorskClearAdapterStatistics;
}

void FillLink(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ResetPhy = _VekJorskResetPhy;
    table->GetPhyId = _VekJorskGetPhyId;
    table->GetPhyType = _VekJorskGetPhyType;
    table->ResetLink = _VekJorskResetLink;
    table->GetLinkState = _VekJorskGetLinkState;
    table->GetLinkSettings = _VekJorskGetLinkSettings;
    table->GetLinkCapabilities = _VekJorskGetLinkCapabilities;
    table->HasLinkStatusChanged = _VekJorskIsLinkUp;
    table->GetMediaType = _VekJorskGetMediaType;
    table->GetLinkMode = _VekJorskGetLinkMode;
    table->SetLinkMode = _VekJorskSetLinkMode;
    table->GetSupportedLinkMode = _VekJorskGetSupportedLinkMode;
}

void FillOffloads(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->InitializeCapabilities = _VekJorskSetCapabilities;
    table->GetOffloadCapabilities = _VekJorskGetOffloadCapabilities;
    table->IsTimeSyncSupported = _VekJorskIsTimeSyncSupported;
    table->SetChecksumOffload = _VekJorskSetChecksumOffload;
    table->SetAdapterConfiguration = _VekJorskSetAdapterConfiguration;
    table->IsVlanEnabled = _VekJorskIsVlanEnabled;
    table->SetVlanFilter = _VekJorskSetVlanFilter;
    table->SetPromiscuousMode = _VekJorskSetPromiscuousMode;
    table->GetRssHwSpecs = _VekJorskGetRssHwSpecs;
    table->ReadRetaEntry = _VekJorskReadRetaEntry;
}

void FillFlash(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->GetFlashSize = _VekJorskGetFlashSize;
    table->GetFlashId = _VekJorskGetFlashId;
    table->GetFlashInformation = _VekJorskGetFlashInfoRecord;
    table->AcquireFlashOwnership = _VekJorskAcquireFlashOwnership;
    table->ReleaseFlashOwnership = _VekJorskReleaseFlashOwnership;
    table->FlashWriteEnable = _VekJorskFlashWriteEnable;
    table->FlashWriteDisable = _VekJorskFlashWriteDisable;
    table->WriteFlashStatusRegister = _VekJorskWriteStatusRegister;
    table->ReadFlash32 = _VekJorskReadFlash32;
    table->ReadFlash16 = _VekJorskReadFlash16;
    table->ReadFlash8 = _VekJorskReadFlash8;
    table->ReadFlashImage = _VekJorskReadFlashImage;
    table->WriteFlash32 = _VekJorskWriteFlash32;
    table->WriteFlash16 = _VekJorskWriteFlash16;
    table->WriteFlash8 = _VekJorskWriteFlash8;
    table->EraseFlashImage = _VekJorskEraseFlashImage;
    table->EraseFlashRegion = _VekJorskEraseFlashRegion;
    table->WriteFlashImage = _VekJorskWriteFlashImage;
    table->WriteFlashImageEx = _VekJorskWriteFlashImageEx;
    table->WriteFlashRegion = _VekJorskWriteFlashRegion;
    table->WriteFlashRegionEx = _VekJorskWriteFlashRegionEx;
    table->VerifyFlash = _VekGenericVerifyFlash;
}

void FillNvm(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->IsFlashModuleSupported = _VekJorskIsFlashModuleSupported;
    table->GetFlashModuleSize = _VekJorskGetFlashModuleSize;
    table->GetFlashModulePointer = _VekJorskGetFlashModulePointer;
    table->GetFlashModuleOffset = _VekJorskGetFlashModuleOffset;
    table->ReadFlashModule = _VekJorskReadFlashModule;
    table->UpdateFlashModule = _VekJorskUpdateFlashModule;
    table->WriteFlashModuleWithChecksum = _VekJorskUpdateModuleChecksum;
    table->UpdateEepromChecksum = _VekJorskUpdateEepromChecksum;
    table->VerifyEepromChecksum = _VekJorskVerifyEepromChecksum;
    table->ReadETrackId = _VekJorskReadETrackId;
    table->WriteETrackId = _VekJorskWriteETrackId;
    table->GetNvmVersionString = _VekJorskGetNvmVersionString;
    table->ReadAdapterMacAddress = _VekJorskReadAdapterMacAddress;
    table->ReadFlashModuleSizeField = _VekJorskReadFlashModuleSizeField;
    table->GetModuleFromComboImage = _VekJorskGetModuleFromComboImage;
    table->ValidateImageForUpdate = _VekJorskValidateImageForUpdate;
    table->WriteSharedFlashImageEx = _VekJorskWriteSharedFlashImageEx;
    table->VerifyNvm = _VekJorskVerifyNvm;
    table->VerifyNvmModule = _VekJorskVerifyNvmModule;
}

void FillQueues(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->AllocateTransmitResources = _VekJorskAllocateTransmitResources;
    table->AllocateReceiveResources = _VekJorskAllocateReceiveResources;
    table->FreeTransmitResources = _VekJorskFreeTransmitResources;
    table->FreeReceiveResources = _VekJorskFreeReceiveResources;
    table->SetTransmitUnit = _VekJorskSetTransmitUnit;
    table->SetReceiveUnit = _VekJorskSetReceiveUnit;
    table->DisableRxQueue = _VekJorskDisableRxQueue;
    table->IsQueueEnabled = _VekJorskIsQueueEnabled;
    table->SetCurrentTxQueue = _VekJorskSetCurrentTxQueue;
    table->SetCurrentRxQueue = _VekJorskSetCurrentRxQueue;
    table->GetCurrentTxQueue = _VekJorskGetCurrentTxQueue;
    table->GetCurrentRxQueue = _VekJorskGetCurrentRxQueue;
    table->GetTxQueueCount = _VekJorskGetTxQueueCount;
    table->GetRxQueueCount = _VekJorskGetRxQueueCount;
    table->GetTransmitDescriptorCount = _VekJorskGetTransmitDescriptorCount;
    table->GetReceiveDescriptorCount = _VekJorskGetReceiveDescriptorCount;
    table->GetTxMode = _VekJorskGetTxMode;
    table->SetTxMode = _VekJorskSetTxMode;
    table->SetRxDescriptorType = _VekJorskSetRxDescriptorType;
    table->GetRxDescriptorType = _VekJorskGetRxDescriptorType;
    table->SetResourceCalculationMethod = _VekJorskSetResourceCalculationMethod;
    table->GetSupportedResourceCalculationMethods = _VekJorskGetDefaultResourceCalculationMethod;
    table->GetReceiveDescriptor = _VekJorskCopyCurrentRxQueueRecord;
    table->GetReceiveDescriptorByIndex = _VekJorskCopyRxQueueRecord;
    table->GetTransmitDescriptor = _VekJorskCopyCurrentTxQueueRecord;
    table->GetTransmitDescriptorByIndex = _VekJorskCopyTxQueueRecord;
}

void FillPackets(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->TransmitData = _VekJorskTransmitDataOnQueue;
    table->TransmitDataAndConfirm = _VekJorskTransmitDataOnQueueAndConfirm;
    table->TransmitDataAndDescriptorOnQueue = _VekJorskTransmitDataAndDescriptorOnQueue;
    table->TransmitDataAndDescriptorOnQueueAndConfirm =
        _VekJorskTransmitDataAndDescriptorOnQueueAndConfirm;
    table->TransmitDescriptorOnQueue = _VekJorskTransmitDescriptorOnQueue;
    table->LoadPackets = _VekJorskLoadPackets;
    table->TransmitPackets = _VekJorskTransmitPackets;
    table->ReceiveData = _VekJorskReceiveDataOnQueue;
    table->ReceiveDataAndDescriptorOnQueue = _VekJorskReceiveDataAndDescriptorOnQueue;
    table->GetTransmitDescriptorCountOnQueue = _VekJorskGetTransmitDescriptorCountOnQueue;
    table->GetTransmitResourceCountOnQueue = _VekJorskGetTransmitResourceCountOnQueue;
    table->GetReceiveResourceCountOnQueue = _VekJorskGetReceiveResourceCountOnQueue;
    table->GetMaxFrameSize = _VekJorskGetMaxFrameSize;
    table->GetHwStatFailures = _VekJorskGetHwStatFailures;
    table->SetStoreBadPacket = _VekJorskSetStoreBadPacket;
    table->WriteReceiveAddress = _VekJorskWriteReceiveAddress;
}

}  // namespace

void _VekJorskFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    FillBasics(&handle->Table);
    FillLink(&handle->Table);
    FillOffloads(&handle->Table);
    FillFlash(&handle->Table);
    FillNvm(&handle->Table);
    FillQueues(&handle->Table);
    FillPackets(&handle->Table);
    handle->Extension->GetNvmImageParameter = _VekJorskGetNvmImageParameter;
}
