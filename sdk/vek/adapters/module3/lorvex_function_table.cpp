#include "module3/lorvex_function_table.h"

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/eeprom/lorvex_eeprom_image.h"
#include "module3/eeprom/lorvex_eeprom_records.h"
#include "module3/eeprom/lorvex_module_checksums.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_flash_images.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/flash/lorvex_flash_modules.h"
#include "module3/link/lorvex_bypass_adapter.h"
#include "module3/link/lorvex_leds.h"
#include "module3/link/lorvex_link_control.h"
#include "module3/link/lorvex_link_modes.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_life_cycle.h"
#include "module3/lorvex_opening.h"
#include "module3/lorvex_queries.h"
#include "module3/lorvex_register_access.h"
#include "module3/phy/lorvex_phy_access.h"
#include "module3/traffic/lorvex_features.h"
#include "module3/traffic/lorvex_filters.h"
#include "module3/traffic/lorvex_offloads.h"
#include "module3/traffic/lorvex_packet_buffers.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_receive.h"
#include "module3/traffic/lorvex_receive_setup.h"
#include "module3/traffic/lorvex_ring_resources.h"
#include "module3/traffic/lorvex_rss.h"
#include "module3/traffic/lorvex_security.h"
#include "module3/traffic/lorvex_statistics.h"
#include "module3/traffic/lorvex_time_sync.h"
#include "module3/traffic/lorvex_traffic_classes.h"
#include "module3/traffic/lorvex_transmit.h"
#include "module3/traffic/lorvex_txrx_V128_rev0.h"
#include "module3/virtual/lorvex_virtual_devices.h"
#include "pci/pci_services.h"
#include "phy/aquantia.h"
#include "phy/cortina.h"
#include "registers/register_paths.h"
#include "storage/flash_generic.h"
#include "traffic/transmit_buffers.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

using TABLE = VEK_ADAPTER_FUNCTION_TABLE;

void FillLifeCycle(TABLE* table, uint16_t device) {
    table->FillFunctionTable = _VekLorvexFillFunctionTable;
    table->InitializeAdapter = _VekLorvexInitializeAdapter;
    table->ReleaseAdapter = _VekLorvexReleaseAdapter;
    table->StartAdapter = VekLorvexStartAdapter;
    table->StopAdapter = _VekLorvexStopAdapter;
    table->ResetAdapter = _VekLorvexResetAdapter;
    if (_VekLorvexIsVfDeviceId(device)) table->ResetAdapter = _VekLorvexVfResetAdapter;
    table->ResetPhy = _VekLorvexResetPhy;
    table->SetInterrupts = _VekLorvexSetInterrupts;
}

void FillRegisters(TABLE* table, VEK_MAC_TYPE type, VEK_INIT_FLAGS flags) {
    table->SetRegisterAccessMethod = _VekLorvexSetRegisterAccessMethod;
    table->GetRegisterBaseAddress = _VekLorvexGetRegisterBaseAddress;
    table->GetIoBaseAddress = _VekLorvexGetIoBaseAddress;
    table->GetAuxiliaryRegionSize = _VekLorvexGetAuxiliaryRegionSize;
    table->ReadAuxiliaryRegister32 = _VekReadAuxiliaryRegister32;
    table->WriteAuxiliaryRegister32 = _VekWriteAuxiliaryRegister32;
    table->GetMsixInformation = _VekGenericGetMsixInformation;
    table->GetMsiCapability = _VekGenericGetMsiCapability;
    table->ReadMacRegister32 = _VekLorvexReadMacRegister32;
    table->WriteMacRegister32 = _VekLorvexWriteMacRegister32;
    const VEK_INIT_FLAGS path =
        flags & (VEK_INIT_REGISTERS_BY_PORTS | VEK_INIT_REGISTERS_BY_CONFIG_SPACE);
    if (path == VEK_INIT_REGISTERS_BY_PORTS) {
        table->ReadMacRegister32 = _VekLorvexReadMacRegister32ViaIo;
        table->WriteMacRegister32 = _VekLorvexWriteMacRegister32ViaIo;
    }
    if (path == VEK_INIT_REGISTERS_BY_CONFIG_SPACE && type >= VEK_MAC_V344) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Access to the CSR via PCI I/O Configuration Space - enabled\n");
        table->ReadMacRegister32 = _VekReadMacRegister32ThroughConfig;
        table->WriteMacRegister32 = _VekWriteMacRegister32ThroughConfig;
        table->TestCsrAccessViaPciIo = _VekLorvexTestCsrAccessViaPciIo;
    }
}

void FillPhy(TABLE* table, VEK_MAC_TYPE type) {
    table->GetPhyType = _VekLorvexGetPhyType;
    table->GetPhyAddress = _VekLorvexGetPhyAddress;
    table->SetPhyAddress = _VekLorvexSetPhyAddress;
    table->GetPhyId = _VekLorvexGetPhyId;
    table->ReadPhyRegister16 = _VekLorvexReadPhyRegister16;
    table->WritePhyRegister16 = _VekLorvexWritePhyRegister16;
    table->ReadPhyRegister16Ex = _VekLorvexReadPhyRegister16Ex;
    table->WritePhyRegister16Ex = _VekLorvexWritePhyRegister16Ex;
    table->GetExternalPhyFirmwareVersion = _VekLorvexGetExternalPhyFirmwareVersion;
    table->ReadI2CEeprom8 = _VekLorvexReadI2CEeprom8;
    table->WriteI2CEeprom8 = _VekLorvexWriteI2CEeprom8;
    table->ReadI2CByte = _VekLorvexReadI2CByte;
    table->WriteI2CByte = _VekLorvexWriteI2CByte;
    table->ReadI2CCombined = _VekLorvexReadI2CCombined;
    table->WriteI2CCombined = _VekLorvexWriteI2CCombined;
    table->ReadI2CBlock = _VekLorvexReadI2CBlock;
    table->WriteI2CBlock = _VekLorvexWriteI2CBlock;
    if (type == VEK_MAC_V345EM_X || type == VEK_MAC_V345EM_A) {
        table->ReadSbMvrxRegister = _VekLorvexReadSbMvrxRegister;
        table->WriteSbMvrxRegister = _VekLorvexWriteSbMvrxRegister;
    }
}

void FillLink(TABLE* table, VEK_MAC_TYPE type) {
    table->ResetLink = VekLorvexResetLink;
    table->GetLinkState = VekLorvexGetLinkState;
    table->HasLinkStatusChanged = _VekLorvexIsLinkStateChanged;
    table->GetLinkSettings = _VekLorvexGetLinkSettings;
    table->GetLinkCapabilities = _VekLorvexGetLinkCapabilities;
    table->GetAutoNegotiationAdvertisement = _VekLorvexGetAutoNegotiationAdvertisement;
    table->SetLinkSettingsOverride = _VekLorvexSetLinkSettingsOverride;
    table->GetMediaType = _VekLorvexGetMediaType;
    table->GetSfpType = _VekLorvexGetSfpType;
    table->GetSfpModuleType = _VekLorvexGetSfpModuleType;
    table->SetLed = _VekLorvexSetLed;
    table->BlinkAdapterLeds = _VekLorvexBlinkAdapterLeds;
    if (type < VEK_MAC_V344) {
        table->SetLineLoopback = _VekLorvexSetLineLoopback;
        table->GetLinkMode = _VekLorvexGetLinkMode;
        table->SetLinkMode = _VekLorvexSetLinkMode;
        table->GetSupportedLinkMode = _VekLorvexGetSupportedLinkMode;
    }
}

void FillIdentity(TABLE* table) {
    table->ReadAdapterMacAddress = _VekLorvexReadAdapterMacAddress;
    table->ReadPbaNumber = _VekLorvexReadPbaNumber;
    table->ReadPbaString = _VekLorvexReadPbaString;
    table->GetOffloadCapabilities = _VekLorvexGetOffloadCapabilities;
    table->IsTimeSyncSupported = _VekLorvexIsTimeSyncSupported;
    table->GetReceiveAddressCount = _VekLorvexGetReceiveAddressCount;
    table->WriteReceiveAddress = _VekLorvexWriteReceiveAddress;
    table->SetAdapterConfiguration = _VekLorvexSetAdapterConfiguration;
    table->InitializeCapabilities = _VekLorvexSetAdapterCapabilities;
}

void FillStatisticsAndHealth(VEK_ADAPTER_HANDLE handle, TABLE* table) {
    const VEK_MAC_TYPE type = handle->MacType;
    const uint16_t device = handle->Ids.DeviceId;
    table->ClearAdapterStatistics = _VekLorvexClearAdapterStatistics;
    table->GetAdapterStatistics = _VekLorvexGetAdapterStatistics;
    if (type == VEK_MAC_V128 && handle->Ids.RevisionId != 0) {
        table->GetAdapterStatistics = _VekV128GetAdapterStatistics;
    }
    table->GetPciExpressInfo = _VekV128GetPciExpressInfo;
    if (type >= VEK_MAC_V129) {
        table->GetPciExpressInfo = _VekLorvexGetPciExpressInfo;
        table->ReadThermalData = _VekLorvexReadThermalData;
        table->IsManageabilityEnabled = _VekLorvexIsManageabilityEnabled;
    }
    if (type >= VEK_MAC_V344) table->GetFirmwareStatus = _VekLorvexGetFirmwareStatus;
    if (type == VEK_MAC_V344) table->GetFirmwareVersionString = _VekV344GetFirmwareVersionString;
    if (type == VEK_MAC_V344 || type == VEK_MAC_V345) {
        table->CheckOverheating = _VekLorvexCheckOverheating;
    }
    if (device == VEK_DEVICE_V345X_T1 || device == VEK_DEVICE_V345A_T1) {
        table->CheckOverheating = _VekV345EmTCheckOverheating;
    }
}

void FillTrafficClasses(TABLE* table, VEK_MAC_TYPE type) {
    table->GetRssHwSpecs = _VekLorvexGetRssHwSpecs;
    table->SetupRss = _VekLorvexSetupRss;
    table->ReadRetaEntry = _VekLorvexReadRetaEntry;
    table->SetFifoSize = type == VEK_MAC_V128 ? _VekV128SetFifoSize : _VekLorvexSetFifoSize;
    table->SetQueueRate = _VekLorvexSetQueueRate;
}

void FillRings(TABLE* table) {
    table->AllocateTransmitResources = _VekLorvexAllocateTransmitResources;
    table->AllocateTxBlastResources = _VekLorvexAllocateTxBlastResources;
    table->AllocateReceiveResources = _VekLorvexAllocateReceiveResources;
    table->FreeTransmitResources = _VekLorvexFreeTransmitResources;
    table->FreeReceiveResources = _VekLorvexFreeReceiveResources;
    table->FreeReceiveResourcesPerQueue = _VekLorvexFreeReceiveResourcesPerQueue;
    table->AllocateReceiveResourcesPerQueue = _VekLorvexAllocateReceiveResourcesPerQueue;
    table->GetReceiveDescriptor = _VekLorvexCopyReceiveRingRecord;
    table->GetReceiveDescriptorByIndex = _VekLorvexCopyReceiveRingRecordByIndex;
    table->GetTransmitDescriptor = _VekLorvexCopyTransmitRingRecord;
    table->GetTransmitDescriptorByIndex = _VekLorvexCopyTransmitRingRecordByIndex;
    table->GetTxQueueCount = _VekLorvexGetTxQueueCount;
    table->GetRxQueueCount = _VekLorvexGetRxQueueCount;
    table->GetCurrentTxQueue = _VekLorvexGetCurrentTxQueue;
    table->GetCurrentRxQueue = _VekLorvexGetCurrentRxQueue;
    table->GetTransmitDescriptorCount = _VekLorvexGetTransmitDescriptorCount;
    table->GetReceiveDescriptorCount = _VekLorvexGetReceiveDescriptorCount;
}

void FillQueues(TABLE* table) {
    table->SetTransmitUnit = _VekLorvexSetTransmitUnit;
    table->SetReceiveUnit = _VekLorvexSetReceiveUnit;
    table->DisableRxQueue = _VekLorvexDisableRxQueue;
    table->SetCurrentTxQueue = _VekLorvexSetCurrentTxQueue;
    table->SetCurrentRxQueue = _VekLorvexSetCurrentRxQueue;
    table->IsQueueEnabled = _VekLorvexIsQueueEnabled;
    table->SetRxDescriptorType = _VekLorvexSetRxDescriptorType;
    table->SetTxDescriptorType = _VekLorvexSetTxDescriptorType;
    table->GetRxDescriptorType = _VekLorvexGetRxDescriptorType;
    table->GetTxDescriptorType = _VekLorvexGetTxDescriptorType;
    table->SetResourceCalculationMethod = _VekLorvexSetResourceCalculationMethod;
    table->GetSupportedResourceCalculationMethods =
        _VekLorvexGetSupportedResourceCalculationMethods;
}

void FillPackets(TABLE* table) {
    table->TransmitData = _VekLorvexTransmitData;
    table->TransmitDataAndConfirm = _VekLorvexTransmitDataAndConfirm;
    table->TransmitDataAndDescriptorOnQueueAndConfirm =
        _VekLorvexTransmitDataAndDescriptorOnQueueAndConfirm;
    table->TransmitDescriptorOnQueue = _VekLorvexTransmitDescriptorOnQueue;
    table->TransmitDataAndDescriptorOnQueue = _VekLorvexTransmitDataAndDescriptorOnQueue;
    table->ReceiveData = _VekLorvexReceiveData;
    table->ReceiveDataAndDescriptorOnQueue = _VekLorvexReceiveDataAndDescriptorOnQueue;
    table->GetReceiveResourceCountOnQueue = _VekLorvexGetReceiveResourceCountOnQueue;
    table->GetTransmitDescriptorCountOnQueue = _VekLorvexGetTransmitDescriptorCountOnQueue;
    table->LoadPackets = _VekLorvexLoadPackets;
    table->ReadPacketBufferInfo = _VekLorvexReadPacketBufferInfo;
    table->TransmitPackets = _VekLorvexTransmitPackets;
    table->AssignTransmitBuffers = _VekLorvexAssignTransmitBuffers;
}

void FillReceiveSettings(TABLE* table) {
    table->SetChecksumOffload = _VekLorvexSetChecksumOffload;
    table->SetQuvixMode = _VekLorvexSetQuvixMode;
    table->GetQueueLimits = _VekLorvexGetQueueLimits;
    table->SetVlanFilter = _VekLorvexSetVlanFilter;
    table->IsVlanEnabled = _VekLorvexIsVlanEnabled;
    table->SetPromiscuousMode = _VekLorvexSetPromiscuousMode;
    table->SetStoreBadPacket = _VekLorvexSetStoreBadPacket;
    table->WriteReceiveAddressEntry = _VekLorvexWriteReceiveAddressEntry;
    table->ReadReceiveAddress = _VekLorvexReadReceiveAddress;
}

void FillQueueState(TABLE* table, VEK_MAC_TYPE type) {
    table->GetAdapterStatisticsEx = _VekLorvexGetAdapterStatisticsEx;
    table->GetHwStatFailures = _VekLorvexGetHwStatFailures;
    table->ResetQueueState =
        type == VEK_MAC_V128 ? _VekV128ResetQueueState : _VekLorvexResetQueueState;
    table->GetTransmitResourceCountOnQueue = _VekGetTransmitResourceCountOnQueue;
}

void FillV128Rev0(TABLE* table) {
    table->TransmitDataAndConfirm = _VekLorvexV128Rev0TransmitDataAndConfirm;
    table->TransmitDataAndDescriptorOnQueue = _VekLorvexV128Rev0TransmitDataAndDescriptorOnQueue;
    table->GetTransmitDescriptorCountOnQueue = _VekLorvexV128Rev0TransmitDescriptorCountOnQueue;
    table->LoadPackets = _VekLorvexV128Rev0LoadPackets;
    table->TransmitPackets = _VekLorvexV128Rev0TransmitPackets;
    table->ReceiveDataAndDescriptorOnQueue = _VekLorvexV128Rev0ReceiveDataAndDescriptorOnQueue;
    table->GetReceiveResourceCountOnQueue = _VekLorvexV128Rev0GetReceiveResourceCountOnQueue;
    table->SetQuvixMode = _VekLorvexV128Rev0SetQuvixMode;
}

void FillPacketBuffer(TABLE* table, VEK_MAC_TYPE type) {
    table->GetMaxFrameSize = _VekLorvexGetMaxFrameSize;
    table->GetPacketBufferSize = _VekLorvexGetPacketBufferSize;
    table->GetPacketBufferRange = _VekLorvexGetPacketBufferRange;
    table->GetPacketBufferTotal = _VekLorvexGetPacketBufferTotal;
    table->GetPacketBufferBounds = _VekLorvexGetPacketBufferBounds;
    table->ReadPacketBufferMemory = _VekLorvexReadPacketBufferMemory;
    table->WritePacketBufferMemory = _VekLorvexWritePacketBufferMemory;
    table->ReadPacketBufferDword = _VekLorvexReadPacketBufferDword;
    if (type == VEK_MAC_V128) {
        table->ReadPacketBufferMemory = _VekV128ReadPacketBufferMemory;
        table->WritePacketBufferMemory = _VekV128WritePacketBufferMemory;
        table->ReadPacketBufferDword = _VekV128ReadPacketBufferDword;
    }
}

void FillFeatures(TABLE* table, VEK_MAC_TYPE type) {
    table->GetFilterCapability = _VekLorvexGetFilterCapability;
    table->SetupBcnFilter = _VekLorvexSetupBcnFilter;
    table->FindReceiveAddress = _VekLorvexFindReceiveAddress;
    if (type >= VEK_MAC_V129) {
        table->GetMaxIpSecSaCount = _VekLorvexGetMaxIpSecSaCount;
        table->GetUsedIpSecSaCount = _VekLorvexGetUsedIpSecSaCount;
        table->GetTimestamps = _VekLorvexGetTimestamps;
        table->GetSystemTime = _VekLorvexGetSystemTime;
        table->GetTxTimestamp = _VekLorvexGetTxTimestamp;
        table->GetRxTimestamp = _VekLorvexGetRxTimestamp;
        table->ClearTxTimestamp = _VekLorvexClearTxTimestamp;
        table->ClearRxTimestamp = _VekLorvexClearRxTimestamp;
        table->GetRxTimestampSequenceId = _VekLorvexGetRxTimestampSequenceId;
        table->AdjustSystemTime = _VekLorvexAdjustSystemTime;
        table->SetTimeIncrement = _VekLorvexSetTimeIncrement;
        table->EnableRxFcoeFiltering = VekLorvexEnableRxFcoeFiltering;
        table->SetFcoeLegacyMode = _VekLorvexSetFcoeLegacyMode;
        table->SetWakeUpFilter = _VekLorvexSetWakeUpFilter;
        table->ClearWakeUpStatus = _VekLorvexClearWakeUpStatus;
        table->GetWakeUpStatus = _VekLorvexGetWakeUpStatus;
        table->GetFlexFilterData = _VekLorvexGetFlexFilterData;
        table->SetManageabilityFilters = _VekLorvexSetManageabilityFilters;
        table->SetNoSnoop = _VekLorvexSetNoSnoop;
    }
    if (type >= VEK_MAC_V345) table->SetVxlanUdpPort = _VekLorvexSetFcoeMode;
}

void FillVirtualFunctions(TABLE* table) {
    table->GetNumOfSupportedVfs = _VekLorvexGetNumOfSupportedVfs;
    table->EnableVirtualDevices = _VekLorvexEnableVirtualDevices;
    table->GetVirtualDeviceInfo = _VekLorvexGetVirtualDeviceInfo;
    table->WriteMailbox = _VekLorvexWriteMailbox;
    table->ReadMailbox = _VekLorvexReadMailbox;
}

void FillEeprom(TABLE* table, VEK_MAC_TYPE type) {
    table->GetEepromSize = _VekLorvexGetEepromSize;
    table->ReadEeprom16 = _VekLorvexReadEeprom16;
    table->ReadEepromBuffer16 = _VekLorvexReadEepromBuffer16;
    table->WriteEeprom16 = _VekLorvexWriteEeprom16;
    table->WriteEepromBuffer16 = _VekLorvexWriteEepromBuffer16;
    table->UpdateEepromChecksum = _VekLorvexUpdateEepromChecksum;
    table->CalculateEepromChecksum = _VekLorvexCalculateEepromChecksum;
    table->VerifyEepromChecksum = _VekLorvexVerifyEepromChecksum;
    table->ManuallyDetectEeprom = _VekLorvexManuallyDetectEeprom;
    table->CalculateEepromSizeWord = _VekLorvexCalculateEepromSizeWord;
    if (type < VEK_MAC_V344) {
        table->UpdateEepromSizeWord = _VekLorvexUpdateEepromSizeWord;
        table->VerifyEepromSizeWord = _VekLorvexVerifyEepromSizeWord;
    }
}

void FillEepromImages(TABLE* table) {
    table->WriteEepromImage = _VekLorvexWriteEepromImage;
    table->WriteSharedEepromImage = _VekLorvexWriteSharedEepromImage;
    table->WriteEepromImageToBuffer = _VekLorvexWriteEepromImageToBuffer;
    table->WriteEepromImageKeepConfig = VekLorvexWriteEepromImageKeepConfig;
    table->VerifyOrUpdateManageabilityChecksums = _VekLorvexVerifyOrUpdateManageabilityChecksums;
    table->GetManageabilityChecksumType = _VekLorvexGetManageabilityChecksumType;
}

void FillNvmRecords(VEK_ADAPTER_HANDLE handle, TABLE* table) {
    table->ReadMacAddressFromNvm = _VekLorvexReadMacAddressFromNvm;
    table->WriteMacAddressToEeprom = _VekLorvexWriteMacAddressToEeprom;
    table->ReadMacAddressByIndex = _VekLorvexReadMacAddressByKind;
    table->GetPortNumber = _VekLorvexGetPortNumber;
    table->GetNvmVersionString = _VekLorvexGetNvmVersionString;
    table->ReadETrackId = _VekLorvexReadETrackId;
    table->WriteETrackId = _VekLorvexWriteETrackId;
    table->IsFlashModuleIdValid = _VekLorvexIsFlashModuleIdValid;
    handle->Extension->GetNvmImageParameter = _VekLorvexGetNvmImageParameter;
    // Before the V344 a flash has no modules: without this slot the whole of it is compared.
    if (handle->MacType >= VEK_MAC_V344) table->VerifyNvm = VekGenericVerifyNvm;
    table->VerifyNvmModule = _VekGenericVerifyNvmModule;
}

void FillFlash(TABLE* table) {
    table->MapFlash = _VekLorvexMapFlash;
    table->GetFlashSize = _VekLorvexGetFlashSize;
    table->GetFlashId = _VekLorvexGetFlashId;
    table->GetFlashInformation = _VekLorvexGetFlashInformation;
    table->GetEepromFlashSize = _VekLorvexGetEepromFlashSize;
    table->FlashWriteEnable = _VekLorvexFlashWriteEnable;
    table->FlashWriteDisable = _VekLorvexFlashWriteDisable;
    table->GetFlashName = nullptr;
    table->GetFlashSectorSize = nullptr;
    table->WriteFlashStatusRegister = _VekSerialFlashWriteStatusRegister;
    table->EraseFlashImage = _VekSerialFlashEraseEntireFlashImage;
    table->EraseFlashRegion = _VekSerialFlashEraseRegion;
    table->WriteFlashImage = _VekGenericWriteFlashImage;
    table->WriteFlashImageEx = _VekGenericWriteFlashImageEx;
    table->WriteFlashRegion = _VekGenericWriteFlashRegion;
    table->VerifyFlash = _VekGenericVerifyFlash;
}

void FillFlashAccess(VEK_ADAPTER_HANDLE handle, TABLE* table) {
    const VEK_MAC_TYPE type = handle->MacType;
    if (type < VEK_MAC_V344) {
        table->ReadFlash32 = _VekMemReadFlash32;
        table->ReadFlash16 = _VekMemReadFlash16;
        table->ReadFlash8 = _VekMemReadFlash8;
        table->WriteFlash32 = _VekMemWriteFlash32;
        table->WriteFlash16 = _VekMemWriteFlash16;
        table->WriteFlash8 = _VekMemWriteFlash8;
    } else {
        table->ReadFlash32 = _VekMemReadFlash32Owned;
        table->ReadFlash16 = _VekMemReadFlash16Owned;
        table->ReadFlash8 = _VekMemReadFlash8Owned;
        table->WriteFlash32 = _VekMemWriteFlash32Owned;
        table->WriteFlash16 = _VekMemWriteFlash16Owned;
        table->WriteFlash8 = _VekMemWriteFlash8Owned;
        table->ReadFlashImage = VekMemReadFlashImageWithSemaphore;
    }
    if (VekIsDriverlessMode() && !VekIsMapToUserEnabled() && type < VEK_MAC_V345 &&
        handle->BaseDriverIndex < 0) {
        table->ReadFlash32 = _VekSerialFlashRead32;
        table->ReadFlash16 = _VekSerialFlashRead16;
        table->ReadFlash8 = _VekSerialFlashRead8;
        table->WriteFlash32 = _VekSerialFlashWrite32;
        table->WriteFlash16 = _VekSerialFlashWrite16;
        table->WriteFlash8 = _VekSerialFlashWrite8;
    }
}

void FillFlashModules(TABLE* table, VEK_MAC_TYPE type) {
    if (type == VEK_MAC_V344) {
        table->EraseFlashImage = _VekLorvexEraseFlashImage;
        table->EraseFlashRegion = _VekLorvexEraseFlashRegion;
        table->AddFlashVerifySkip = _VekLorvexAddFlashVerifySkip;
        table->IsFlashModuleSupported = _VekLorvexIsFlashModuleSupported;
        table->GetFlashModuleSize = _VekLorvexGetFlashModuleSize;
        table->ReadFlashModuleSizeField = _VekLorvexReadFlashModuleSizeField;
        table->GetFlashModulePointer = _VekLorvexGetFlashModulePointer;
        table->GetModuleFromComboImage = _VekV344GetModuleFromComboImage;
        table->ReadFlashModule = _VekV344ReadFlashModule;
        table->UpdateFlashModule = _VekV344UpdateFlashModule;
        table->WriteSharedFlashImageEx = _VekV344WriteSharedFlashImageEx;
    }
    if (type >= VEK_MAC_V344) {
        table->AcquireFlashOwnership = _VekLorvexAcquireFlashOwnership;
        table->ReleaseFlashOwnership = _VekLorvexReleaseFlashOwnership;
    }
    if (type >= VEK_MAC_V345) {  // the flash set-up adds the rest
        table->WriteSharedFlashImageEx = _VekGenericWriteFlashImageEx;
        table->GetFlashAccessMode = _VekLorvexGetFlashAccessMode;
        table->GetFirmwareVersionString = _VekV345GetFirmwareVersionString;
        table->GetModuleFromComboImage = _VekV345GetModuleFromComboImage;
    }
}

void FillExternalPhy(VEK_ADAPTER_HANDLE handle, TABLE* table) {
    const VEK_MAC_TYPE type = handle->MacType;
    const uint16_t device = handle->Ids.DeviceId;
    if (type == VEK_MAC_V344 || type == VEK_MAC_V345) {
        table->ResetExternalPhyLink = _VekLorvexResetExternalPhyLink;
    }
    if (device == VEK_DEVICE_V345X_T1 || device == VEK_DEVICE_V345A_T1) {
        handle->ExternalPhyKind = VEK_EXTERNAL_PHY_WITH_FLASH;
        table->GetExternalPhyFirmwareVersion = _VekAquantiaGetExternalPhyFirmwareVersion;
        table->AcquirePhyFlashOwnership = _VekAquantiaPreparePhyFlash;
        table->ReleasePhyFlashOwnership = _VekAquantiaReleasePhyFlash;
        table->DetectPhyFlash = _VekAquantiaDetectPhyFlash;
        table->ReadPhyFlash8 = _VekAquantiaReadPhyFlash8;
        table->ReadPhyFlash16 = _VekReadPhyFlash16;
        table->ReadPhyFlash32 = _VekReadPhyFlash32;
        table->ReadPhyFlashImage = _VekAquantiaReadPhyFlashImage;
        table->WritePhyFlash8 = _VekAquantiaWritePhyFlash8;
        table->WritePhyFlash16 = _VekWritePhyFlash16;
        table->WritePhyFlash32 = _VekWritePhyFlash32;
        table->WritePhyFlashImage = _VekAquantiaWritePhyFlashImage;
        table->ErasePhyFlash = _VekAquantiaErasePhyFlash;
    }
    if (device == VEK_DEVICE_V345X_P1 || device == VEK_DEVICE_V345A_P2) {
        handle->ExternalPhyKind = VEK_EXTERNAL_PHY_WITH_EEPROM;
        table->GetExternalPhyFirmwareVersion = _VekCortinaGetPhyFirmwareVersion;
        table->AcquirePhyFlashOwnership = _VekLorvexAcquirePhyFlashOwnership;
        table->ReleasePhyFlashOwnership = _VekLorvexReleasePhyFlashOwnership;
        table->ReadPhyEeprom8 = _VekCortinaReadPhyEeprom8;
        table->ReadPhyEepromImage = _VekCortinaReadPhyEepromImage;
        table->WritePhyEeprom8 = _VekCortinaWritePhyEeprom8;
        table->WritePhyEepromImage = _VekCortinaWritePhyEepromImage;
        table->ErasePhyEeprom = _VekCortinaErasePhyEeprom;
    }
    if (device == VEK_DEVICE_V345X_P1) {
        table->DetectPhyEeprom = _VekCortinaDetectI2CPhyEeprom;
        table->GetPhyAddress = _VekCortinaGetPhyAddress;
        table->ReadPhyRegister16 = _VekCortinaReadI2CPhyRegister16;
        table->WritePhyRegister16 = _VekCortinaWriteI2CPhyRegister16;
    }
    if (device == VEK_DEVICE_V345A_P2) {
        table->DetectPhyEeprom = _VekCortinaDetectMdioPhyEeprom;
        table->ReadPhyRegister16 = _VekCortinaReadMdioPhyRegister16;
        table->WritePhyRegister16 = _VekCortinaWriteMdioPhyRegister16;
    }
}

void FillBypass(TABLE* table) {
    table->SetBypassField = _VekLorvexSetBypassField;
    table->GetBypassField = _VekLorvexGetBypassField;
    table->SetBypassWatchdogTimeout = _VekLorvexSetBypassWatchdogTimeout;
    table->SetBypassWatchdog = _VekLorvexSetBypassWatchdog;
    table->GetBypassWatchdog = _VekLorvexGetBypassWatchdog;
    table->ClearBypassLog = _VekLorvexClearBypassLog;
}

}  // namespace

// Where a slot is named twice, the later line is the exception to the earlier one, so the order of
// the calls matters.
void _VekLorvexFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    TABLE* table = &handle->Table;
    const VEK_MAC_TYPE type = handle->MacType;
    const uint16_t device = handle->Ids.DeviceId;
    FillLifeCycle(table, device);
    FillRegisters(table, type, flags);
    FillPhy(table, type);
    FillLink(table, type);
    FillIdentity(table);
    FillStatisticsAndHealth(handle, table);
    FillTrafficClasses(table, type);
    FillRings(table);
    FillQueues(table);
    FillPackets(table);
    FillReceiveSettings(table);
    FillQueueState(table, type);
    if (type == VEK_MAC_V128 && handle->Ids.RevisionId == 0) FillV128Rev0(table);
    FillPacketBuffer(table, type);
    FillFeatures(table, type);
    if (type >= VEK_MAC_V129) FillVirtualFunctions(table);
    FillEeprom(table, type);
    FillEepromImages(table);
    FillNvmRecords(handle, table);
    FillFlash(table);
    FillFlashAccess(handle, table);
    FillFlashModules(table, type);
    FillExternalPhy(handle, table);
    if (_VekLorvexIsBypassDevice(device) && PciFunction(handle->Location.Slot) == 0) {
        FillBypass(table);
    }
}
