#include "module5/brenq_function_table.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/brenq_life_cycle.h"
#include "module5/brenq_register_access.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/firmware/brenq_base_driver.h"
#include "module5/firmware/brenq_base_driver_flash.h"
#include "module5/firmware/brenq_feature_config.h"
#include "module5/firmware/brenq_firmware.h"
#include "module5/flash/brenq_blank_flash.h"
#include "module5/flash/brenq_flash.h"
#include "module5/flash/brenq_flash_modules.h"
#include "module5/flash/brenq_flash_programming.h"
#include "module5/flash/brenq_image_checks.h"
#include "module5/flash/brenq_image_update.h"
#include "module5/flash/brenq_integrated_flash.h"
#include "module5/flash/brenq_module_transfer.h"
#include "module5/link/brenq_leds.h"
#include "module5/link/brenq_link.h"
#include "module5/link/brenq_link_modes.h"
#include "module5/link/brenq_loopback.h"
#include "module5/phy/brenq_aquantia.h"
#include "module5/phy/brenq_i2c.h"
#include "module5/phy/brenq_i2c_combined.h"
#include "module5/phy/brenq_phy.h"
#include "module5/phy/brenq_phy_id_nvm.h"
#include "module5/phy/brenq_qlx.h"
#include "module5/phy/brenq_qlx_eeprom.h"
#include "module5/phy/brenq_qlx_firmware.h"
#include "module5/phy/brenq_sideband.h"
#include "module5/shadow_ram/brenq_mac_addresses.h"
#include "module5/shadow_ram/brenq_shadow_ram.h"
#include "module5/shadow_ram/brenq_shadow_ram_image.h"
#include "module5/traffic/brenq_filters.h"
#include "module5/traffic/brenq_offloads.h"
#include "module5/traffic/brenq_queue_resources.h"
#include "module5/traffic/brenq_queue_setup.h"
#include "module5/traffic/brenq_queues.h"
#include "module5/traffic/brenq_receive.h"
#include "module5/traffic/brenq_rss.h"
#include "module5/traffic/brenq_statistics.h"
#include "module5/traffic/brenq_time_sync.h"
#include "module5/traffic/brenq_transmit.h"
#include "module5/traffic/brenq_wake_up.h"
#include "module5/virtual/brenq_vf_mailbox.h"
#include "module5/virtual/brenq_virtual_function.h"
#include "pci/pci_services.h"
#include "phy/aquantia.h"
#include "phy/cortina.h"
#include "registers/register_paths.h"
#include "storage/flash_generic.h"
#include "traffic/transmit_buffers.h"
#include "vek/pci_ids.h"

namespace {

using TABLE = VEK_ADAPTER_FUNCTION_TABLE;

// ---- Every adapter

void FillLifeCycle(TABLE* table) {
    table->FillFunctionTable = _VekBrenqFillFunctionTable;
    table->InitializeAdapter = _VekBrenqInitializeAdapter;
    table->ReleaseAdapter = _VekBrenqReleaseAdapter;
    table->StartAdapter = _VekBrenqStartAdapter;
    table->StopAdapter = _VekBrenqStopAdapter;
    table->ResetAdapter = _VekBrenqResetAdapter;
}

void FillRegisters(TABLE* table) {
    table->GetRegisterBaseAddress = _VekBrenqGetRegisterBaseAddress;
    table->ReadMacRegister32 = _VekBrenqReadMacRegister32;
    table->WriteMacRegister32 = _VekBrenqWriteMacRegister32;
    table->GetAuxiliaryRegionSize = _VekBrenqGetMsixBarSize;
    table->ReadAuxiliaryRegister32 = _VekReadAuxiliaryRegister32;
    table->WriteAuxiliaryRegister32 = _VekWriteAuxiliaryRegister32;
    table->GetMsiCapability = _VekGenericGetMsiCapability;
    table->GetMsixInformation = _VekGenericGetMsixInformation;
}

void FillFirmwareState(TABLE* table) {
    table->GetFirmwareVersionString = _VekBrenqGetFirmwareVersionString;
    table->GetFirmwareStatus = _VekBrenqGetFirmwareStatus;
    table->CheckOverheating = _VekBrenqCheckOverheating;
}

void FillNvmQueries(TABLE* table) {
    table->GetFlashAccessMode = _VekBrenqGetFlashAccessMode;
    table->WriteFlashStatusRegister = _VekSerialFlashWriteStatusRegister;
    table->ValidateImageForUpdate = _VekBrenqValidateImageForUpdate;
}

void FillLedsAndPhy(TABLE* table) {
    table->SetLed = _VekBrenqSetLed;
    table->BlinkAdapterLeds = _VekBrenqBlinkLeds;
    table->BlinkPortLeds = _VekBrenqBlinkLeds;
    table->GetPhyType = _VekBrenqGetPhyType;
    table->GetPortNumber = _VekBrenqGetPortNumber;
    table->ReadPhyRegister16 = _VekBrenqReadPhyRegister16;
    table->WritePhyRegister16 = _VekBrenqWritePhyRegister16;
    table->ReadPhyRegister16Ex = _VekBrenqReadPhyRegister16Ex;
    table->WritePhyRegister16Ex = _VekBrenqWritePhyRegister16Ex;
    table->GetPhyId = _VekBrenqGetPhyId;
    table->GetPhyAddress = _VekBrenqGetPhyAddress;
    table->SetPhyAddress = _VekBrenqSetPhyAddress;
    table->GetExternalPhyFirmwareVersion = _VekAquantiaGetExternalPhyFirmwareVersion;
    table->AcquirePhyFlashOwnership = _VekBrenqAcquirePhyFlashOwnership;
    table->ReleasePhyFlashOwnership = _VekBrenqReleasePhyFlashOwnership;
}

void FillI2C(TABLE* table) {
    table->ReadI2CByte = _VekBrenqReadI2CByte;
    table->WriteI2CByte = _VekBrenqWriteI2CByte;
    table->ReadI2CEeprom8 = _VekBrenqReadI2CEeprom8;
    table->WriteI2CEeprom8 = _VekBrenqWriteI2CEeprom8;
    table->ReadI2CByteByMdioPort = _VekBrenqReadI2CByteByMdioPort;
    table->ReadI2CCombined = _VekBrenqReadI2CCombined;
    table->WriteI2CCombined = _VekBrenqWriteI2CCombined;
    table->GetSfpType = _VekBrenqGetSfpType;
    table->GetPhyIdNvmConfiguration = _VekBrenqCheckPhyIdNvm;
    table->WritePhyIdNvmByte = _VekBrenqWritePhyIdNvmByte;
    table->ReadPhyIdNvmByte = _VekBrenqReadPhyIdNvmByte;
    table->WritePhyIdNvmImage = _VekBrenqWritePhyIdNvmImage;
    table->ReadPhyIdNvmImage = _VekBrenqReadPhyIdNvmImage;
}

void FillLink(TABLE* table) {
    table->GetLinkState = _VekBrenqGetLinkState;
    table->ResetLink = _VekBrenqResetLink;
    table->GetLinkSettings = _VekBrenqGetLinkSettings;
    table->GetLinkCapabilities = _VekBrenqGetLinkCapabilities;
    table->HasLinkStatusChanged = _VekBrenqCheckLinkStatusEvent;
    table->GetMediaType = _VekBrenqGetMediaType;
    table->GetSfpModuleType = _VekBrenqGetSfpModuleType;
    table->GetLinkMode = _VekBrenqGetLinkMode;
    table->SetLinkMode = _VekBrenqSetLinkMode;
    table->GetSupportedLinkMode = _VekBrenqGetSupportedLinkMode;
    table->SetLineLoopback = _VekBrenqSetLineLoopback;
}

void FillOffloads(TABLE* table) {
    table->InitializeCapabilities = _VekBrenqInitializeCapabilities;
    table->SetChecksumOffload = _VekBrenqSetChecksumOffload;
    table->GetOffloadCapabilities = _VekBrenqGetOffloadCapabilities;
    table->SetAdapterConfiguration = _VekBrenqSetAdapterConfiguration;
    table->GetFilterCapability = _VekBrenqGetFilterCapability;
    table->SetupBcnFilter = _VekBrenqSetupBcnFilter;
    table->SetFifoSize = _VekBrenqSetFifoSize;
    table->EnableRxFcoeFiltering = _VekBrenqEnableRxFcoeFiltering;
    table->GetRssHwSpecs = _VekBrenqGetRssHwSpecs;
    table->SetupRss = _VekBrenqSetupRss;
    table->ReadRetaEntry = _VekBrenqReadRetaEntry;
    table->IsTimeSyncSupported = _VekBrenqIsTimeSyncSupported;
    table->GetSystemTime = _VekBrenqGetSystemTime;
    table->SetSystemTime = _VekBrenqSetSystemTime;
    table->AdjustSystemTime = _VekBrenqAdjustSystemTime;
    table->SetTimeIncrement = _VekBrenqSetTimeIncrement;
    table->GetTxTimestamp = _VekBrenqGetTxTimestamp;
    table->GetRxTimestamp = _VekBrenqGetRxTimestamp;
    table->ClearTxTimestamp = _VekBrenqClearTxTimestamp;
    table->ClearRxTimestamp = _VekBrenqClearRxTimestamp;
    table->SetWakeUpFilter = _VekBrenqSetWakeUpFilter;
    table->ClearWakeUpStatus = _VekBrenqClearWakeUpStatus;
    table->GetWakeUpStatus = _VekBrenqGetWakeUpStatus;
}

void FillQueueResources(TABLE* table) {
    table->GetMaxFrameSize = _VekBrenqGetMaxFrameSize;
    table->AllocateTransmitResources = _VekBrenqAllocateTransmitResources;
    table->AllocateReceiveResources = _VekBrenqAllocateReceiveResources;
    table->AllocateReceiveResourcesPerQueue = _VekBrenqMoveReceiveQueueResources;
    table->FreeTransmitResources = _VekBrenqFreeTransmitResources;
    table->FreeReceiveResources = _VekBrenqFreeReceiveResources;
    table->FreeReceiveResourcesPerQueue = _VekBrenqFreeReceiveResourcesPerQueue;
    table->GetTransmitDescriptorCount = _VekBrenqGetTransmitDescriptorCount;
    table->GetReceiveDescriptorCount = _VekBrenqGetReceiveDescriptorCount;
    table->GetTransmitDescriptor = _VekBrenqCopyTransmitRingRecord;
    table->GetReceiveDescriptor = _VekBrenqCopyReceiveRingRecord;
    table->GetTransmitDescriptorByIndex = _VekBrenqCopyTransmitRingRecordByIndex;
    table->GetReceiveDescriptorByIndex = _VekBrenqCopyReceiveRingRecordByIndex;
}

void FillQueueControl(TABLE* table, VEK_ADAPTER_EXTENSION_TABLE* extension) {
    extension->EnableQueue = _VekBrenqEnableQueue;
    extension->DisableQueue = _VekBrenqDisableQueue;
    table->DisableRxQueue = _VekBrenqDisableRxQueue;
    table->IsQueueEnabled = _VekBrenqIsQueueEnabled;
    table->GetTxQueueCount = _VekBrenqGetTxQueueCount;
    table->GetRxQueueCount = _VekBrenqGetRxQueueCount;
    table->SetCurrentTxQueue = _VekBrenqSetCurrentTxQueue;
    table->SetCurrentRxQueue = _VekBrenqSetCurrentRxQueue;
    table->GetCurrentTxQueue = _VekBrenqGetCurrentTxQueue;
    table->GetCurrentRxQueue = _VekBrenqGetCurrentRxQueue;
    table->SetTransmitUnit = _VekBrenqSetTransmitUnit;
    table->SetReceiveUnit = _VekBrenqSetReceiveUnit;
    table->SetRxDescriptorType = _VekBrenqSetRxDescriptorType;
    table->GetRxDescriptorType = _VekBrenqGetRxDescriptorType;
    table->SetResourceCalculationMethod = _VekBrenqSetResourceCalculationMethod;
    table->GetSupportedResourceCalculationMethods = _VekBrenqGetSupportedResourceCalculationMethods;
    table->SetStoreBadPacket = _VekBrenqSetStoreBadPacket;
}

void FillTransmitAndReceive(TABLE* table) {
    table->GetTransmitResourceCountOnQueue = _VekGetTransmitResourceCountOnQueue;
    table->GetTransmitDescriptorCountOnQueue = _VekBrenqGetTransmitDescriptorCountOnQueue;
    table->TransmitData = _VekBrenqTransmitData;
    table->TransmitDataAndConfirm = _VekBrenqTransmitDataAndConfirm;
    table->TransmitDescriptorOnQueue = _VekBrenqTransmitDescriptorOnQueue;
    table->TransmitDataAndDescriptorOnQueue = _VekBrenqTransmitDataAndDescriptorOnQueue;
    table->TransmitDataAndDescriptorOnQueueAndConfirm =
        _VekBrenqTransmitDataAndDescriptorOnQueueAndConfirm;
    table->LoadPackets = _VekBrenqLoadPackets;
    table->TransmitPackets = _VekBrenqTransmitPackets;
    table->GetReceiveResourceCountOnQueue = _VekBrenqGetReceiveResourceCountOnQueue;
    table->ReceiveData = _VekBrenqReceiveData;
    table->ReceiveDataAndDescriptorOnQueue = _VekBrenqReceiveDataAndDescriptorOnQueue;
}

void FillFiltersAndStatistics(TABLE* table) {
    table->SetPromiscuousMode = _VekBrenqSetPromiscueousMode;
    table->ReadAdapterMacAddress = _VekBrenqReadAdapterMacAddress;
    table->WriteReceiveAddress = _VekBrenqWriteReceiveAddress;
    table->IsVlanEnabled = _VekBrenqIsVlanEnabled;
    table->SetVlanFilter = _VekBrenqSetVlanFilter;
    table->GetAdapterStatistics = _VekBrenqGetAdapterStatistics;
    table->GetAdapterStatisticsEx = _VekBrenqGetAdapterStatisticsEx;
    table->ClearAdapterStatistics = _VekBrenqClearAdapterStatistics;
    table->GetHwStatFailures = _VekBrenqGetHwStatFailures;
}

void FillNvmExtensions(VEK_ADAPTER_EXTENSION_TABLE* extension) {
    extension->GetNvmImageParameter = _VekBrenqGetNvmImageParameter;
    extension->PreserveFeatureConfiguration = _VekBrenqPreserveFeatureConfiguration;
}

void FillVirtualFunctions(VEK_ADAPTER_EXTENSION_TABLE* extension) {
    extension->VfInitializeAdapter = _VekBrenqVfInitializeAdapter;
    extension->VfReleaseAdapter = _VekBrenqVfReleaseAdapter;
    extension->VfInitializeAdminQ = _VekBrenqVfInitializeAdminQ;
    extension->VfStopAdminQ = _VekBrenqVfStopAdminQ;
    extension->VfNotImplemented7 = _VekBrenqVfNotImplemented7;
    extension->VfSendMessageToPf = _VekBrenqVfSendMessageToPf;
    extension->VfReceiveMessageFromPf = _VekBrenqVfReceiveMessageFromPf;
    extension->VfSendMessageToPfWithBuffer = _VekBrenqVfSendMessageToPfWithBuffer;
    extension->VfReceiveMessageFromPfWithBuffer = _VekBrenqVfReceiveMessageFromPfWithBuffer;
    extension->VfGetCurrentTxQueue = _VekBrenqVfGetCurrentTxQueue;
    extension->VfGetCurrentRxQueue = _VekBrenqVfGetCurrentRxQueue;
    extension->VfNotImplemented15 = _VekBrenqVfNotImplemented15;
    extension->VfEnableQueue = _VekBrenqVfEnableQueue;
    extension->VfDisableQueue = _VekBrenqVfDisableQueue;
    extension->VfAllocateTransmitResources = _VekBrenqVfAllocateTransmitResources;
    extension->VfAllocateTransmitResourcesPerQueue = _VekBrenqVfAllocateTransmitResourcesPerQueue;
    extension->VfAllocateReceiveResources = _VekBrenqVfAllocateReceiveResources;
    extension->VfAllocateReceiveResourcesPerQueue = _VekBrenqVfAllocateReceiveResourcesPerQueue;
    extension->VfFreeTransmitResources = _VekBrenqVfFreeTransmitResources;
    extension->VfFreeTransmitResourcesPerQueue = _VekBrenqVfFreeTransmitResourcesPerQueue;
    extension->VfFreeReceiveResources = _VekBrenqVfFreeReceiveResources;
    extension->VfFreeReceiveResourcesPerQueue = _VekBrenqVfFreeReceiveResourcesPerQueue;
}

// ---- By the ways to registers and firmware

void FillConfigSpaceRegisters(TABLE* table) {
    table->ReadMacRegister32 = _VekReadMacRegister32ThroughConfig;
    table->WriteMacRegister32 = _VekWriteMacRegister32ThroughConfig;
    table->TestCsrAccessViaPciIo = _VekBrenqTestCsrAccessViaPciIo;
}

void FillAdminQueue(TABLE* table) {
    table->InitializeAdminQ = _VekBrenqInitializeAdminQ;
    table->StopAdminQ = _VekBrenqStopAdminQ;
    table->SendAdminQCommand = _VekBrenqSendAdminQCommand;
    table->CleanupAdminQ = _VekBrenqCleanupAdminQ;
    table->ReceiveAdminQEvent = _VekBrenqReceiveAdminQEvent;
}

void FillFirmwareServices(TABLE* table) {
    table->AddUdpTunnel = _VekBrenqAddUdpTunnel;
    table->DelUdpTunnel = _VekBrenqDelUdpTunnel;
    table->WriteNvmFeatureConfig = _VekBrenqWriteNvmFeatureConfig;
    table->ReadNvmFeatureConfig = _VekBrenqReadNvmFeatureConfig;
    table->WriteNvmFeatureConfigDirect = _VekBrenqWriteNvmFeatureConfigDirect;
    table->ReadNvmFeatureConfigDirect = _VekBrenqReadNvmFeatureConfigDirect;
    table->ReadAltRam32 = _VekBrenqReadAltRam32;
    table->WriteAltRam32 = _VekBrenqWriteAltRam32;
    table->ReadAltRam = _VekBrenqReadAltRam;
    table->WriteAltRam = _VekBrenqWriteAltRam;
    table->GetAltRamSize = _VekBrenqGetAltRamSize;
    table->SendNvmUpdateCommand = _VekBrenqSendNvmUpdateCommand;
}

void FillBaseDriverServices(TABLE* table) {
    table->WriteNvmFeatureConfig = _VekBrenqBaseDriverWriteNvmFeatureConfig;
    table->ReadNvmFeatureConfig = _VekBrenqBaseDriverReadNvmFeatureConfig;
    table->WriteNvmFeatureConfigDirect = _VekBrenqBaseDriverWriteNvmFeatureConfigDirect;
    table->ReadNvmFeatureConfigDirect = _VekBrenqBaseDriverReadNvmFeatureConfigDirect;
    table->SendNvmUpdateCommand = _VekBrenqSendNvmUpdateCommand;
}

// ---- The shadow RAM

// Without it the library takes words 8 and 9 for the number, but here they hold something else.
VEK_STATUS RefuseToReadPbaNumber(VEK_ADAPTER_HANDLE handle, uint32_t* number) {
    return VEK_FEATURE_NOT_SUPPORTED;
}

// The firmware protects the pointer words. The library's own way would fail at the first of them,
// with word 0 erased, and the next update of the checksum would store that.
VEK_STATUS RefuseToErase(VEK_ADAPTER_HANDLE handle) { return VEK_READ_ONLY_WORD; }

void FillShadowRamWords(TABLE* table) {
    table->GetEepromSize = _VekBrenqGetShadowRamSize;
    table->ReadEeprom16 = _VekBrenqReadShadowRam16;
    table->ReadEepromBuffer16 = _VekBrenqReadShadowRamBuffer16;
    table->WriteEeprom16 = _VekBrenqWriteShadowRam16;
    table->EraseEeprom = RefuseToErase;
    table->UpdateEepromChecksum = _VekBrenqUpdateShadowRamSwChecksum;
    table->VerifyEepromChecksum = _VekBrenqVerifyShadowRamSwChecksum;
    table->CalculateEepromChecksum = _VekBrenqCalculateShadowRamSwChecksum;
    table->GetNvmVersionString = _VekBrenqGetNvmVersionString;
    table->IsFlashModuleIdValid = _VekBrenqIsFlashModuleIdValid;
    table->ReadETrackId = _VekBrenqReadETrackId;
    table->WriteETrackId = _VekBrenqWriteETrackId;
    table->ReadPbaNumber = RefuseToReadPbaNumber;
    table->ReadPbaString = _VekBrenqReadPbaString;
}

void FillMacAddresses(TABLE* table) {
    table->ReadMacAddressFromNvm = _VekBrenqReadMacAddressFromNvm;
    table->WriteMacAddressToEeprom = _VekBrenqWriteMacAddressToEeprom;
    table->ReadMacAddressByIndex = _VekBrenqReadMacAddressByIndex;
    table->WriteMacAddressByIndex = _VekBrenqWriteMacAddressByIndex;
}

void FillShadowRamImages(TABLE* table) {
    table->WriteEepromImage = _VekBrenqWriteShadowRamImage;
    table->WriteEepromImageToBuffer = _VekBrenqWriteShadowRamImageToBuffer;
    table->WriteEepromImageKeepConfig = _VekBrenqWriteShadowRamImageKeepConfig;
    table->WriteSharedEepromImage = _VekBrenqWriteSharedShadowRamImage;
}

void FillBlankShadowRam(TABLE* table) {
    table->EraseEeprom = nullptr;
    table->UpdateEepromChecksum = _VekBrenqBlankFlashUpdateChecksum;
    table->WriteMacAddressByIndex = _VekBrenqBlankFlashWriteMacAddressByIndex;
}

void FillNvmVerification(TABLE* table) {
    table->VerifyNvm = _VekBrenqVerifyNvm;
    table->VerifyNvmModule = _VekGenericVerifyNvmModule;
}

void FillBaseDriverShadowRam(TABLE* table) {
    table->ReadEeprom16 = _VekBrenqBaseDriverReadEeprom16;
    table->ReadEepromBuffer16 = _VekBrenqBaseDriverReadEepromBuffer16;
    table->WriteEeprom16 = _VekBrenqBaseDriverWriteEeprom16;
    table->UpdateEepromChecksum = _VekBrenqBaseDriverUpdateEepromChecksum;
    table->WriteSharedEepromImage = _VekBrenqBaseDriverWriteSharedEepromImage;
    FillNvmVerification(table);
}

void FillShadowRam(VEK_ADAPTER_HANDLE handle, TABLE* table) {
    FillShadowRamWords(table);
    FillMacAddresses(table);
    FillShadowRamImages(table);
    if (_VekBrenqHw(handle)->nvm.blank) FillBlankShadowRam(table);
    if (_VekBrenqUsesBaseDriver(handle)) FillBaseDriverShadowRam(table);
}

// ---- The flash

void FillFlashReads(TABLE* table) {
    table->ReadFlash32 = _VekBrenqReadFlash32;
    table->ReadFlash16 = _VekBrenqReadFlash16;
    table->ReadFlash8 = _VekBrenqReadFlash8;
    table->ReadFlashImage = _VekBrenqReadFlashImage;
    table->GetFlashSize = _VekBrenqGetFlashSize;
    table->GetFlashId = _VekBrenqGetFlashId;
    table->GetFlashInformation = _VekBrenqGetFlashInformation;
    table->AcquireFlashOwnership = _VekBrenqAcquireFlashOwnership;
    table->ReleaseFlashOwnership = _VekBrenqReleaseFlashOwnership;
    table->FlashWriteEnable = _VekFlashWriteEnableNop;
    table->FlashWriteDisable = _VekFlashWriteDisableNop;
    table->VerifyFlash = _VekGenericVerifyFlash;
    table->IsNvmFeatureConfigSupported = _VekBrenqIsNvmFeatureConfigSupported;
}

void FillIntegratedFlashWriters(TABLE* table) {
    table->GetFlashSize = _VekWqkGetFlashSize;
    table->EraseFlashImage = _VekWqkEraseFlashImage;
    table->WriteFlashImage = _VekWqkWriteFlashImage;
    table->WriteFlashImageEx = _VekWqkWriteFlashImageEx;
}

void FillSerialFlashWriters(TABLE* table) {
    table->EraseFlashImage = _VekBrenqEraseFlashImage;
    table->WriteFlashImage = _VekBrenqWriteFlashImage;
    table->WriteFlashImageEx = _VekBrenqWriteFlashImageEx;
    table->WriteSharedFlashImageEx = _VekBrenqWriteFlashImageEx;
    table->WriteFlash32 = _VekBrenqWriteFlash32;
    table->WriteFlash16 = _VekBrenqWriteFlash16;
    table->WriteFlash8 = _VekBrenqWriteFlash8;
    table->EraseFlashRegion = _VekSerialFlashEraseRegion;
    table->WriteFlashRegion = _VekGenericWriteFlashRegion;
    table->WriteFlashRegionEx = _VekGenericWriteFlashRegionEx;
}

void FillFlashModules(TABLE* table) {
    table->IsFlashModuleSupported = _VekBrenqIsFlashModuleSupported;
    table->GetFlashModuleSize = _VekBrenqGetFlashModuleSize;
    table->ReadFlashModuleSizeField = _VekBrenqReadFlashModuleSizeField;
    table->GetModuleFromComboImage = _VekBrenqGetModuleFromComboImage;
    table->GetFlashModulePointer = _VekBrenqGetFlashModulePointer;
    table->GetFlashModuleOffset = _VekBrenqGetFlashModuleOffset;
    table->ReadFlashModule = _VekBrenqReadFlashModule;
    table->UpdateFlashModule = _VekBrenqUpdateFlashModule;
    table->WriteSharedFlashImageEx = _VekBrenqWriteSharedFlashImageEx;
    FillNvmVerification(table);
}

// A blank NVM has no modules, but the first fill runs before anybody knows that it is blank.
void ClearFlashModules(TABLE* table) {
    table->IsFlashModuleSupported = nullptr;
    table->GetFlashModuleSize = nullptr;
    table->ReadFlashModuleSizeField = nullptr;
    table->GetModuleFromComboImage = nullptr;
    table->GetFlashModulePointer = nullptr;
    table->GetFlashModuleOffset = nullptr;
    table->ReadFlashModule = nullptr;
    table->UpdateFlashModule = nullptr;
    table->WriteSharedFlashImageEx = nullptr;
    table->VerifyNvm = nullptr;
    table->VerifyNvmModule = nullptr;
}

void FillBaseDriverFlash(TABLE* table) {
    table->GetFlashSize = _VekBrenqBaseDriverGetFlashSize;
    table->ReadFlash32 = _VekBrenqBaseDriverReadFlash32;
    table->ReadFlash16 = _VekBrenqBaseDriverReadFlash16;
    table->ReadFlash8 = _VekBrenqBaseDriverReadFlash8;
    table->ReadFlashImage = _VekBrenqBaseDriverReadFlashImage;
    table->ReadFlashModule = _VekBrenqBaseDriverReadFlashModule;
    table->UpdateFlashModule = _VekBrenqBaseDriverUpdateFlashModule;
    table->AcquireFlashOwnership = _VekBrenqBaseDriverAcquireFlashOwnership;
    table->ReleaseFlashOwnership = _VekBrenqBaseDriverReleaseFlashOwnership;
    table->WriteSharedFlashImageEx = _VekBrenqWriteSharedFlashImageEx;
    FillNvmVerification(table);
}

void FillFlash(VEK_ADAPTER_HANDLE handle, TABLE* table) {
    const bool blank = _VekBrenqHw(handle)->nvm.blank;
    FillFlashReads(table);
    if (blank) ClearFlashModules(table);
    if (_VekBrenqBypassesFirmware(handle)) {
        if (handle->MacType == VEK_MAC_BRENQ_INTEGRATED) {
            FillIntegratedFlashWriters(table);
        } else {
            FillSerialFlashWriters(table);
        }
    }
    if (!blank) FillFlashModules(table);
    if (_VekBrenqUsesBaseDriver(handle)) FillBaseDriverFlash(table);
}

// ---- By the controller and its external PHY

void FillSideband(TABLE* table) {
    table->ReadSbMvrxRegister = _VekBrenqReadSbMvrxRegister;
    table->WriteSbMvrxRegister = _VekBrenqWriteSbMvrxRegister;
}

void FillCopperPhy(TABLE* table) {
    table->ResetPhy = _VekBrenqResetPhy;
    table->BlinkAdapterLeds = _VekBrenqBlinkPhyLeds;
    table->BlinkPortLeds = _VekBrenqBlinkPhyLeds;
}

void FillPhyFlash(TABLE* table) {
    table->AcquirePhyFlashOwnership = _VekBrenqAqantiaAcquirePhyFlashOwnership;
    table->ReleasePhyFlashOwnership = _VekBrenqAqantiaReleasePhyFlashOwnership;
    table->DetectPhyFlash = _VekBrenqDetectPhyFlash;
    table->ReadPhyFlash8 = _VekBrenqReadPhyFlash8;
    table->ReadPhyFlash16 = _VekReadPhyFlash16;
    table->ReadPhyFlash32 = _VekReadPhyFlash32;
    table->ReadPhyFlashImage = _VekBrenqReadPhyFlashImage;
    table->WritePhyFlash8 = _VekBrenqWritePhyFlash8;
    table->WritePhyFlash16 = _VekWritePhyFlash16;
    table->WritePhyFlash32 = _VekWritePhyFlash32;
    table->WritePhyFlashImage = _VekBrenqWritePhyFlashImage;
    table->ErasePhyFlash = _VekBrenqErasePhyFlash;
}

void FillCortinaPhy(TABLE* table) {
    table->GetPhyAddress = _VekCortinaGetPhyAddress;
    table->ReadPhyRegister16 = _VekCortinaReadI2CPhyRegister16;
    table->WritePhyRegister16 = _VekCortinaWriteI2CPhyRegister16;
    table->GetExternalPhyFirmwareVersion = _VekCortinaGetPhyFirmwareVersion;
    table->DetectPhyEeprom = _VekBrenqDetectI2CPhyEeprom;
    table->ReadPhyEeprom8 = _VekCortinaReadPhyEeprom8;
    table->ReadPhyEepromImage = _VekCortinaReadPhyEepromImage;
    table->WritePhyEeprom8 = _VekCortinaWritePhyEeprom8;
    table->WritePhyEepromImage = _VekCortinaWritePhyEepromImage;
    table->ErasePhyEeprom = _VekCortinaErasePhyEeprom;
}

void FillQlxPhy(TABLE* table) {
    table->ResetPhy = _VekBrenqQlxResetPhy;
    table->UploadFirmwareModule = _VekBrenqQlxUploadFirmwareModule;
    table->DetectPhyEeprom = _VekBrenqQlxDetectPhyEeprom;
    table->ReadPhyEeprom8 = _VekBrenqQlxReadPhyEeprom8;
    table->WritePhyEeprom8 = _VekBrenqQlxWritePhyEeprom8;
    table->ReadPhyEepromImage = _VekBrenqQlxReadPhyEepromImage;
    table->WritePhyEepromImage = _VekBrenqQlxWritePhyEepromImage;
    table->ReadThermalData = _VekBrenqQlxReadThermalData;
    table->SetLineLoopback = _VekBrenqQlxSetLineLoopback;
    table->GetFecMode = _VekBrenqQlxGetFecMode;
    table->SetFecMode = _VekBrenqQlxSetFecMode;
}

void FillExternalPhy(VEK_ADAPTER_HANDLE handle, TABLE* table) {
    switch (handle->Ids.DeviceId) {
        case VEK_DEVICE_R862_T1:
        case VEK_DEVICE_R862_T2:
        case VEK_DEVICE_R863_T2:
            handle->ExternalPhyKind = VEK_EXTERNAL_PHY_WITH_FLASH;
            FillCopperPhy(table);
            FillPhyFlash(table);
            break;
        case VEK_DEVICE_R863_T1:  // of clause 22, which cannot address a flash interface
            handle->ExternalPhyKind = VEK_EXTERNAL_PHY_WITH_FLASH;
            FillCopperPhy(table);
            break;
        case VEK_DEVICE_R863_P6:
            handle->ExternalPhyKind = VEK_EXTERNAL_PHY_WITH_EEPROM;
            FillCortinaPhy(table);
            break;
        case VEK_DEVICE_R864_P1:
        case VEK_DEVICE_R864_P2:
            handle->ExternalPhyKind = VEK_EXTERNAL_PHY_WITH_EEPROM;
            FillQlxPhy(table);
            break;
    }
}

}  // namespace

void _VekBrenqFillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t init_flags) {
    TABLE* table = &handle->Table;
    FillLifeCycle(table);
    FillRegisters(table);
    FillFirmwareState(table);
    FillNvmQueries(table);
    FillLedsAndPhy(table);
    FillI2C(table);
    FillLink(table);
    FillOffloads(table);
    FillQueueResources(table);
    FillQueueControl(table, handle->Extension);
    FillTransmitAndReceive(table);
    FillFiltersAndStatistics(table);
    FillNvmExtensions(handle->Extension);
    FillVirtualFunctions(handle->Extension);

    // These add to the slots above and replace some of them.
    if ((init_flags & VEK_INIT_REGISTERS_BY_CONFIG_SPACE) != 0) FillConfigSpaceRegisters(table);
    if (handle->InitFlags != 0 && !VekIsDriverlessMode()) {
        FillAdminQueue(table);
        FillFirmwareServices(table);
    }
    if (_VekBrenqUsesBaseDriver(handle)) FillBaseDriverServices(table);
    if ((handle->InitFlags & VEK_INIT_SHADOW_RAM) != 0) FillShadowRam(handle, table);
    if ((handle->InitFlags & VEK_INIT_FLASH) != 0) FillFlash(handle, table);
    if (handle->MacType == VEK_MAC_BRENQ_INTEGRATED) FillSideband(table);
    FillExternalPhy(handle, table);
}
