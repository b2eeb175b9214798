#include "module0/k30x_function_table.h"

#include "module0/eeprom/k30x_eeprom.h"
#include "module0/eeprom/k30x_eeprom_detection.h"
#include "module0/eeprom/k30x_eeprom_image.h"
#include "module0/eeprom/k30x_eeprom_size_word.h"
#include "module0/eeprom/k30x_manageability_checksums.h"
#include "module0/eeprom/k30x_nvm_identity.h"
#include "module0/eeprom/k30x_otp.h"
#include "module0/firmware/k30x_firmware.h"
#include "module0/flash/k30x_chipset_flash.h"
#include "module0/flash/k30x_flash_access.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/flash/k461_flash_modules.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_identity.h"
#include "module0/k30x_io_registers.h"
#include "module0/k30x_life_cycle.h"
#include "module0/k30x_packet_buffer.h"
#include "module0/k30x_packet_buffer_split.h"
#include "module0/k30x_register_access.h"
#include "module0/k30x_set_up.h"
#include "module0/k30x_thermal.h"
#include "module0/link/k30x_leds.h"
#include "module0/link/k30x_link.h"
#include "module0/link/k30x_link_modes.h"
#include "module0/link/k30x_link_settings.h"
#include "module0/link/k30x_loopback_scripts.h"
#include "module0/link/k30x_power.h"
#include "module0/module0.h"
#include "module0/phy/k30x_mphy.h"
#include "module0/phy/k30x_phy.h"
#include "module0/phy/k30x_phy_pages.h"
#include "module0/traffic/k30x_filters.h"
#include "module0/traffic/k30x_offload_switch.h"
#include "module0/traffic/k30x_queues.h"
#include "module0/traffic/k30x_receive.h"
#include "module0/traffic/k30x_resource_counts.h"
#include "module0/traffic/k30x_rings.h"
#include "module0/traffic/k30x_security.h"
#include "module0/traffic/k30x_statistics.h"
#include "module0/traffic/k30x_steering.h"
#include "module0/traffic/k30x_time_sync.h"
#include "module0/traffic/k30x_transmit.h"
#include "module0/traffic/k30x_units.h"
#include "module0/virtual/k30x_mailbox.h"
#include "module0/virtual/k30x_virtual_devices.h"
#include "pci/pci_services.h"
#include "registers/register_paths.h"
#include "storage/eeprom_generic.h"
#include "storage/flash_generic.h"
#include "storage/otp_generic.h"
#include "traffic/transmit_buffers.h"

namespace {

using TABLE = VEK_ADAPTER_FUNCTION_TABLE;

void FillLifeCycle(TABLE* table, uint16_t device_id) {
    table->InitializeAdapter = _VekK30xInitializeAdapter;
    table->ReleaseAdapter = _VekK30xReleaseAdapter;
    table->StartAdapter = _VekK30xStartAdapter;
    table->StopAdapter = _VekK30xStopAdapter;
    table->ResetAdapter =
        _VekK30xIsVirtualFunctionDeviceId(device_id) ? _VekK30xSkipReset : _VekK30xResetAdapter;
    table->SetInterrupts = _VekK30xSetInterrupts;
    table->FillFunctionTable = _VekK30xFillFunctionTable;
    table->GetMaxFrameSize = _VekK30xGetMaxFrameSize;
    table->InitializeCapabilities = _VekK30xInitializeCapabilities;
}

void FillRegisters(TABLE* table, VEK_MAC_TYPE index, VEK_INIT_FLAGS flags) {
    table->SetRegisterAccessMethod = _VekK30xSetRegisterAccessMethod;
    table->GetRegisterBaseAddress = _VekK30xGetRegisterBaseAddress;
    table->ReadMacRegister32 = _VekK30xReadMacRegister32;
    table->ReadMacRegister16 = nullptr;
    table->ReadMacRegister8 = nullptr;
    table->WriteMacRegister32 = _VekK30xWriteMacRegister32;
    table->WriteMacRegister16 = nullptr;
    table->WriteMacRegister8 = nullptr;
    table->GetIoBaseAddress = _VekK30xGetIoBaseAddress;
    table->ReadAuxiliaryRegister32 = _VekReadAuxiliaryRegister32;
    table->WriteAuxiliaryRegister32 = _VekWriteAuxiliaryRegister32;
    table->GetAuxiliaryRegionSize = _VekK30xGetAuxiliaryRegionSize;

    const VEK_INIT_FLAGS path =
        flags & (VEK_INIT_REGISTERS_BY_PORTS | VEK_INIT_REGISTERS_BY_CONFIG_SPACE);
    if (path == VEK_INIT_REGISTERS_BY_PORTS) {
        table->ReadMacRegister32 = _VekK30xReadMacRegisterIo32;
        table->WriteMacRegister32 = _VekK30xWriteMacRegisterIo32;
    } else if (path == VEK_INIT_REGISTERS_BY_CONFIG_SPACE &&
               (K30xIsOneOf(index, K30X_ZWB2, K30X_ZWBD, K30X_ZWBR) || index >= K30X_K330)) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Access to the CSR via PCI I/O Configuration Space - enabled\n");
        table->ReadMacRegister32 = _VekReadMacRegister32ThroughConfig;
        table->WriteMacRegister32 = _VekWriteMacRegister32ThroughConfig;
        table->TestCsrAccessViaPciIo = _VekK30xTestCsrAccessViaPciIo;
    }
}

void FillIdentity(TABLE* table, VEK_MAC_TYPE index) {
    table->ReadAdapterMacAddress = _VekK30xReadAdapterMacAddress;
    table->ReadPbaString = _VekK30xReadPbaString;
    table->GetPciExpressInfo = _VekK30xGetPciExpressInfo;
    if (index == K30X_K366) table->ReadPciConfig = _VekK30xReadPciConfig;
    if (index >= K30X_K361) table->GetMsiCapability = _VekGenericGetMsiCapability;
    if (index == K30X_K364 || index >= K30X_K365) {
        table->GetMsixInformation = _VekGenericGetMsixInformation;
    }
}

void FillLink(TABLE* table) {
    table->SetLed = _VekK30xSetLed;
    table->ResetLink = _VekK30xResetLink;
    table->GetLinkState = _VekK30xGetLinkState;
    table->HasLinkStatusChanged = _VekK30xIsLinkUp;
    table->GetLinkSettings = _VekK30xGetLinkSettings;
    table->GetAutoNegotiationAdvertisement = _VekK30xGetAutoNegotiationAdvertisement;
    table->SetLinkSettingsOverride = _VekK30xSetLinkSettingsOverride;
    table->GetLinkCapabilities = _VekK30xGetLinkCapabilities;
    table->GetMediaType = _VekK30xGetMediaType;
    table->GetSfpType = _VekK30xGetSfpType;
    table->GetLinkMode = _VekK30xGetLinkMode;
    table->SetLinkMode = _VekK30xSetLinkMode;
    table->GetSupportedLinkMode = _VekK30xGetSupportedLinkMode;
    table->SetLineLoopback = _VekK30xSetLineLoopback;
}

void FillPhy(TABLE* table, VEK_MAC_TYPE index) {
    table->ResetPhy = _VekK30xResetPhy;
    table->GetPhyAddress = _VekK30xGetPhyAddress;
    table->SetPhyAddress = _VekK30xSetPhyAddress;
    table->GetPhyId = _VekK30xGetPhyId;
    table->ReadPhyRegister16 = _VekK30xReadPhyRegister16;
    table->WritePhyRegister16 = _VekK30xWritePhyRegister16;
    table->FilterPhyRegisterValue = _VekK30xFilterPhyRegisterValue;
    table->ReadI2CEeprom8 = _VekK30xReadI2CEeprom8;
    table->WriteI2CEeprom8 = _VekK30xWriteI2CEeprom8;
    table->ReadPhyRegister16Ex = _VekK30xReadPhyRegister16Ex;
    table->WritePhyRegister16Ex = _VekK30xWritePhyRegister16Ex;
    table->GetPhyType = _VekK30xGetPhyType;

    const bool has_mphy = index == K30X_K476;
    table->ReadMphyRegister = has_mphy ? _VekK30xReadMphyRegister : nullptr;
    table->WriteMphyRegister = has_mphy ? _VekK30xWriteMphyRegister : nullptr;
    table->SetMphyGbeMode = has_mphy ? _VekK30xSetMphyGbeMode : nullptr;
    table->SetMphyQueltMode = has_mphy ? _VekK30xSetMphyQueltMode : nullptr;
    table->SetMphyQueltLoopback = has_mphy ? _VekK30xSetMphyQueltLoopback : nullptr;
}

void FillRings(TABLE* table) {
    table->AllocateTransmitResources = _VekK30xAllocateTransmitQueues;
    table->AllocateReceiveResources = _VekK30xAllocateDefaultReceiveQueue;
    table->FreeTransmitResources = _VekK30xFreeTransmitResources;
    table->FreeReceiveResources = _VekK30xFreeReceiveResources;
    table->FreeReceiveResourcesPerQueue = _VekK30xFreeReceiveResourcesPerQueue;
    table->GetReceiveDescriptor = _VekK30xCopyCurrentRxControl;
    table->GetReceiveDescriptorByIndex = _VekK30xCopyRxControl;
    table->GetTransmitDescriptor = _VekK30xCopyCurrentTxControl;
    table->GetTransmitDescriptorByIndex = _VekK30xCopyTxControl;
    table->GetTransmitBufferOnQueue = _VekK30xGetTransmitBufferOnQueue;
    table->GetReceiveBufferOnQueue = _VekK30xGetReceiveBufferOnQueue;
    table->ReturnReceiveBufferOnQueue = _VekK30xReturnReceiveBufferOnQueue;
    table->SetCurrentTxQueue = _VekK30xSetCurrentTxQueue;
    table->SetCurrentRxQueue = _VekK30xSetCurrentRxQueue;
    table->GetCurrentTxQueue = _VekK30xGetCurrentTxQueue;
    table->GetCurrentRxQueue = _VekK30xGetCurrentRxQueue;
    table->GetTxQueueCount = _VekK30xGetTxQueueCount;
    table->GetRxQueueCount = _VekK30xGetRxQueueCount;
    table->GetTransmitDescriptorCount = _VekK30xGetTransmitDescriptorCount;
    table->GetReceiveDescriptorCount = _VekK30xGetReceiveDescriptorCount;
}

void FillPackets(TABLE* table) {
    table->TransmitData = _VekK30xTransmitData;
    table->TransmitDataAndConfirm = _VekK30xTransmitDataAndConfirm;
    table->TransmitDataAndDescriptorOnQueueAndConfirm =
        _VekK30xTransmitDataAndDescriptorOnQueueAndConfirm;
    table->TransmitDescriptorOnQueue = _VekK30xTransmitDescriptorOnQueue;
    table->ReceiveData = _VekK30xReceiveData;
    table->ReceiveDataAndDescriptorOnQueue = VekK30xReceiveDataAndDescriptor;
    table->GetTransmitResourceCountOnQueue = _VekGetTransmitResourceCountOnQueue;
    table->GetReceiveResourceCountOnQueue = _VekK30xGetReceiveResourceCountOnQueue;
    table->TransmitDataAndDescriptorOnQueue = _VekK30xTransmitDataAndDescriptorOnQueue;
    table->SetResourceCalculationMethod = _VekK30xSetResourceCalculationMethod;
    table->GetSupportedResourceCalculationMethods = _VekK30xGetDefaultResourceCalculationMethod;
    table->LoadPackets = _VekK30xLoadPackets;
    table->TransmitPackets = _VekK30xTransmitPackets;
    table->GetTransmitDescriptorCountOnQueue = _VekK30xGetTransmitDescriptorCountOnQueue;
    table->GetAdapterStatistics = _VekK30xGetAdapterStatistics;
    table->ClearAdapterStatistics = _VekK30xClearAdapterStatistics;
    table->GetAdapterStatisticsEx = _VekK30xGetAdapterStatisticsEx;
    table->GetHwStatFailures = _VekK30xGetHwStatFailures;
}

void FillUnits(TABLE* table, VEK_MAC_TYPE index) {
    table->DisableRxQueue = _VekK30xDisableRxQueue;
    table->SetTransmitUnit = _VekK30xSetTransmitUnit;
    table->SetReceiveUnit = _VekK30xSetReceiveUnit;
    table->SetRxDescriptorType = _VekK30xSetRxDescriptorType;
    table->SetTxDescriptorType = _VekK30xSetTxDescriptorType;
    table->GetRxDescriptorType = _VekK30xGetRxDescriptorType;
    table->GetTxDescriptorType = _VekK30xGetTxDescriptorType;
    table->IsQueueEnabled = _VekK30xIsQueueEnabled;
    table->SetChecksumOffload = _VekK30xSetChecksumOffload;
    if (index == K30X_K366) table->SetFifoSize = _VekK30xSetFifoSize;
}

void FillFilters(TABLE* table, VEK_MAC_TYPE index) {
    table->WriteReceiveAddressEntry = _VekK30xSetReceiveAddress;
    table->ReadReceiveAddress = _VekK30xReadReceiveAddress;
    table->IsVlanEnabled = _VekK30xIsVlanEnabled;
    table->SetVlanFilter = _VekK30xSetVlanFilter;
    table->GetReceiveAddressCount = _VekK30xGetReceiveAddressCount;
    table->SetStoreBadPacket = _VekK30xSetStoreBadPacket;
    table->SetupBcnFilter = _VekK30xSetupBcnFilter;
    table->SetPromiscuousMode = _VekK30xSetPromiscuousMode;
    table->WriteReceiveAddress = _VekK30xWriteReceiveAddress;
    table->FindReceiveAddress = _VekK30xFindReceiveAddress;
    if (index >= K30X_QXV10) table->GetQueueLimits = _VekK30xGetQueueLimits;
    if (index == K30X_QXV10 || index >= K30X_K365) {
        table->SetQuvixMode = _VekK30xSetMultipleReceiveQueueMode;
    }
    if (index == K30X_K366 || index >= K30X_K330) {
        table->GetFilterCapability = _VekK30xGetFilterCapability;
    }
    if (index >= K30X_K330) {
        table->GetRssHwSpecs = _VekK30xGetRssHwSpecs;
        table->ReadRetaEntry = _VekK30xReadRetaEntry;
        table->SetWakeUpFilter = _VekK30xSetWakeUpFilter;
        table->ClearWakeUpStatus = _VekK30xClearWakeUpStatus;
        table->GetWakeUpStatus = _VekK30xGetWakeUpStatus;
    }
}

void FillPacketBuffer(TABLE* table, VEK_MAC_TYPE index) {
    if (index >= K30X_K461) {
        table->GetPacketBufferSize = _VekK461GetPacketBufferSize;
        table->ReadPacketBufferMemory = _VekK461ReadPacketBufferMemory;
        table->WritePacketBufferMemory = _VekK461WritePacketBufferMemory;
        table->ReadFifoMemory = _VekK461ReadFifoMemory;
        table->GetPacketBufferRange = _VekK461GetPacketBufferRange;
    } else if (index >= K30X_K330) {
        table->GetPacketBufferSize = _VekK30xGetPacketBufferSizeCoded;
        table->ReadPacketBufferMemory = _VekK30xReadPacketBufferMemoryCoded;
        table->WritePacketBufferMemory = _VekK30xWritePacketBufferMemoryCoded;
        table->ReadFifoMemory = _VekK30xReadFifoMemoryCoded;
        table->GetPacketBufferRange = _VekK30xGetPacketBufferRangeCoded;
    } else if (index == K30X_K366) {
        table->GetPacketBufferSize = _VekK30xGetPacketBufferSizeSplit;
        table->ReadPacketBufferMemory = _VekK30xReadPacketBufferMemorySplit;
        table->WritePacketBufferMemory = _VekK30xWritePacketBufferMemorySplit;
        table->GetPacketBufferRange = _VekK30xGetPacketBufferRangeSplit;
    } else {
        table->GetPacketBufferSize = _VekK30xGetPacketBufferSize;
        table->ReadPacketBufferMemory = _VekK30xReadPacketBufferMemory;
        table->WritePacketBufferMemory = _VekK30xWritePacketBufferMemory;
        table->GetPacketBufferRange = _VekK30xGetPacketBufferRange;
    }
    if (index >= K30X_K365) {
        table->GetPacketBufferTotal = _VekK30xGetPacketBufferTotal;
        table->GetPacketBufferBounds = _VekK30xGetPacketBufferBounds;
        table->ReadPacketBufferDword = _VekK30xReadPacketBufferDword;
    }
}

void FillOffloads(TABLE* table) {
    table->GetOffloadCapabilities = _VekK30xGetOffloadCapabilities;
    table->IsJumboFrameSupported = _VekK30xIsJumboFrameSupported;
    table->GetMaxIpSecSaCount = _VekK30xGetMaxIpSecSaCount;
    table->GetUsedIpSecSaCount = _VekK30xGetUsedIpSecSaCount;
    table->SetAdapterConfiguration = _VekK30xSetAdapterConfiguration;
}

void FillTimeSync(TABLE* table, VEK_MAC_TYPE index) {
    const bool fine = index >= K30X_K330;
    if (!fine && !K30xIsOneOf(index, K30X_K364, K30X_QXV10, K30X_K366)) return;
    table->GetTimestamps = _VekK30xGetTimestamps;
    table->GetSystemTime = _VekK30xGetSystemTime;
    table->GetTxTimestamp = _VekK30xGetTxTimestamp;
    table->GetRxTimestamp = _VekK30xGetRxTimestamp;
    table->ClearTxTimestamp = _VekK30xClearTxTimestamp;
    table->ClearRxTimestamp = _VekK30xClearRxTimestamp;
    table->DumpTimeSyncState = _VekK30xDumpTimeSyncState;
    table->SetTimeIncrement = fine ? _VekK30xAdjustTimeIncrementFine : _VekK30xAdjustTimeIncrement;
    table->SetSystemTime =
        fine ? _VekK30xSetSystemTimeIncrementFine : _VekK30xSetSystemTimeIncrement;
    if (index < K30X_K461) {
        table->GetRxTimestampSequenceId = _VekK30xGetRxTimestampSequenceId;
        table->AdjustSystemTime = _VekK30xAdjustSystemTime;
    } else {
        table->AdjustSystemTime = _VekK461AdjustSystemTime;
    }
}

void FillPower(TABLE* table, VEK_MAC_TYPE index) {
    if (index >= K30X_ZWB2 && index <= K30X_ZWBR) {
        table->SetJumboFrameWorkaround = _VekK30xSetJumboFrameWorkaround;
    }
    if (index >= K30X_ZWB2) table->SetK1 = _VekK30xSetK1;
    if (index >= K30X_ZWBD) table->SetK1Config = _VekK30xSetK1Config;
    if (index < K30X_K475) return;

    const bool outside_phy = index == K30X_K476;
    table->SetEee = _VekK30xSetEee;
    table->SetEeeItem = outside_phy ? nullptr : _VekK30xSetEeeField;
    table->GetEeeCapabilities = outside_phy ? nullptr : _VekK30xGetEeeField;
    table->SetEeeDefaults = outside_phy ? nullptr : _VekK30xSetEeeDefaults;
    table->ReadEeeAdvertisement = outside_phy ? _VekK30xReadEeeAdvertisement : nullptr;
    if (index <= K30X_K476) {
        table->CheckOverheating = _VekK475CheckOverheating;
        table->GetThermalState = _VekK475GetThermalState;
        table->ReadThermalData = _VekK475ReadThermalData;
    }
}

void FillLeds(TABLE* table, VEK_MAC_TYPE index) {
    table->BlinkAdapterLeds = _VekK30xBlinkAdapterLeds;
    if (index >= K30X_K475) table->BlinkPortLeds = _VekK30xBlinkPortLeds;
}

void FillFirmware(TABLE* table, VEK_MAC_TYPE index) {
    if (index == K30X_K364 || index >= K30X_K365) {
        table->IsManageabilityEnabled = _VekK30xIsManageabilityEnabled;
    }
    if (index >= K30X_K461) {
        table->LoadFirmware = _VekK461LoadFirmware;
        table->GetFirmwareVersionString = _VekK461GetFirmwareVersionString;
        table->GetFirmwareStatus = _VekK461GetFirmwareStatus;
    } else if (index >= K30X_K475) {
        table->GetFirmwareVersionString = _VekK30xGetFirmwareVersionString;
    }
}

void FillVirtualFunctions(TABLE* table, VEK_MAC_TYPE index) {
    table->WriteMailbox = _VekK30xWriteMailbox;
    table->ReadMailbox = _VekK30xReadMailbox;
    if (index != K30X_K366) return;
    table->GetNumOfSupportedVfs = _VekK30xGetNumOfSupportedVfs;
    table->EnableVirtualDevices = _VekK30xEnableVirtualDevices;
    table->GetVirtualDeviceInfo = _VekK30xGetVirtualDeviceInfo;
}

void FillEeprom(TABLE* table, VEK_MAC_TYPE index) {
    table->GetEepromSize = _VekK30xGetEepromSize;
    table->IsEepromPresent = _VekK30xIsEepromPresent;
    table->ManuallyDetectEeprom = _VekK30xManuallyDetectEeprom;
    table->ReadEeprom16 = _VekK30xReadEeprom16;
    table->ReadEepromBuffer16 = _VekK30xReadEepromBuffer16;
    table->WriteEeprom16 = _VekK30xWriteEeprom16;
    table->UpdateEepromChecksum = _VekK30xUpdateEepromChecksum;
    table->VerifyEepromChecksum = _VekK30xVerifyEepromChecksum;
    table->CalculateEepromChecksum = _VekK30xCalculateEepromChecksum;
    table->VerifyOrUpdateManageabilityChecksums = _VekK30xVerifyOrUpdateManageabilityChecksums;
    table->GetManageabilityChecksumType = _VekK30xGetManageabilityChecksumType;
    table->WriteEepromImageKeepConfig = _VekK30xWriteEepromImageKeepConfig;
    if (index >= K30X_K307 && index <= K30X_K361) {
        table->CalculateEepromSizeWord = _VekK30xCalculateEepromSizeWord;
        table->UpdateEepromSizeWord = _VekK30xUpdateEepromSizeWord;
        table->VerifyEepromSizeWord = _VekK30xVerifyEepromSizeWord;
        table->EraseEeprom = _VekK30xEraseEeprom;
    } else {
        table->CalculateEepromSizeWord = _VekK30xSkipCalculateEepromSizeWord;
        table->UpdateEepromSizeWord =
            index >= K30X_K365 ? _VekK30xUpdateEepromSizeWord : _VekK30xSkipUpdateEepromSizeWord;
        table->VerifyEepromSizeWord = _VekK30xSkipVerifyEepromSizeWord;
    }
    table->WriteEepromImage = _VekK30xWriteEepromImage;
    if (index < K30X_K330) {
        table->WriteEepromImageToBuffer = _VekGenericWriteEepromImageToBuffer;
        table->ReadMacAddressFromNvm = _VekK30xReadMacAddressFromNvm;
        table->WriteMacAddressToEeprom = _VekK30xWriteMacAddressToEeprom;
    } else {
        table->WriteEepromImageToBuffer = _VekK330WriteEepromImageToBuffer;
        table->ReadMacAddressFromNvm = _VekK330ReadMacAddressFromNvm;
        table->WriteMacAddressToEeprom = _VekK330WriteMacAddressToEeprom;
    }
    table->GetPortNumber = _VekK30xGetPortNumber;
    table->GetNvmVersionString = _VekK30xGetNvmVersionString;
    table->GetInvmVersionString = index >= K30X_K461 ? _VekK461GetInvmVersionString : nullptr;
    if (index >= K30X_K365) {
        table->ReadETrackId = _VekK30xReadETrackId;
        table->WriteETrackId = _VekK30xWriteETrackId;
    }
}

void FillFlash(TABLE* table, VEK_MAC_TYPE index, bool by_ports) {
    table->MapFlash = _VekK30xMapFlash;
    table->FlashWriteEnable = _VekK30xFlashWriteEnable;
    table->FlashWriteDisable = _VekK30xFlashWriteDisable;
    table->AddFlashVerifySkip = _VekK30xAddFlashVerifySkip;
    table->WriteFlashImage = _VekGenericWriteFlashImage;
    table->GetFlashSectorSize = nullptr;
    table->WriteFlashStatusRegister = _VekSerialFlashWriteStatusRegister;
    if (index != K30X_K462) {
        table->GetFlashInformation = _VekK30xGetFlashInformation;
        table->GetFlashSize = _VekK30xGetFlashSize;
        table->GetFlashId = _VekK30xGetFlashId;
        table->GetEepromFlashSize = _VekK30xGetEepromFlashSize;
        table->GetFlashName = nullptr;
        table->VerifyFlash = _VekGenericVerifyFlash;
    }
    if (by_ports) {
        table->ReadFlash32 = _VekK30xReadFlashIo32;
        table->ReadFlash16 = _VekK30xReadFlashIo16;
        table->ReadFlash8 = _VekK30xReadFlashIo8;
        table->WriteFlash32 = _VekK30xWriteFlashIo32;
        table->WriteFlash16 = _VekK30xWriteFlashIo16;
        table->WriteFlash8 = _VekK30xWriteFlashIo8;
    } else {
        table->ReadFlash32 = _VekMemReadFlash32;
        table->ReadFlash16 = _VekMemReadFlash16;
        table->ReadFlash8 = _VekMemReadFlash8;
        table->WriteFlash32 = _VekMemWriteFlash32;
        table->WriteFlash16 = _VekMemWriteFlash16;
        table->WriteFlash8 = _VekMemWriteFlash8;
    }
    if (index >= K30X_K365) {
        table->EraseFlashImage = _VekK365EraseFlashImage;
        table->EraseFlashRegion = _VekSerialFlashEraseRegion;
    } else if (index < K30X_K301 && index != K30X_K300) {
        table->EraseFlashImage = _VekParallelFlashEraseImage;
        table->EraseFlashRegion = _VekEraseFlashRegionTimeoutStub;
    } else if (K30xIsChipset(index)) {
        table->ReadFlash32 = _VekK30xReadChipsetFlash32;
        table->ReadFlash16 = _VekK30xReadChipsetFlash16;
        table->ReadFlash8 = _VekK30xReadChipsetFlash8;
        table->WriteFlash32 = _VekK30xWriteChipsetFlash32;
        table->WriteFlash16 = _VekK30xWriteChipsetFlash16;
        table->WriteFlash8 = _VekK30xWriteChipsetFlash8;
        table->EraseFlashImage = _VekK30xEraseChipsetFlashImage;
        table->EraseFlashRegion = _VekK30xEraseChipsetFlashRegion;
    } else {
        table->EraseFlashImage = _VekSerialFlashEraseEntireFlashImage;
        table->EraseFlashRegion = _VekSerialFlashEraseRegion;
    }
    if (index == K30X_K390) {
        table->WriteFlash32 = _VekSerialFlashWrite32;
        table->WriteFlash16 = _VekSerialFlashWrite16;
        table->WriteFlash8 = _VekSerialFlashWrite8;
    }
    if (index == K30X_K363) table->EraseFlashImage = _VekK30xEraseSkarrowFlash;
    if (index == K30X_K364) {
        table->EraseFlashImage = _VekK364EraseFlashImage;
        table->WriteFlashImage = _VekK364WriteFlashImage;
    }
    if (index >= K30X_K461) {
        table->GetFlashAccessMode = _VekK461GetFlashAccessMode;
        table->GetModuleFromComboImage = _VekK461GetModuleFromComboImage;
    }
}

void FillOtp(TABLE* table) {
    table->DetectOtp = _VekK461InitializeOtp;
    table->IsOtpAvailable = _VekK461IsOtpAvailable;
    table->ReadOtp32 = _VekK461ReadOtp32;
    table->WriteOtp32 = _VekK461WriteOtp32;
    table->GetOtpLockBit = _VekK461GetOtpLockBit;
    table->SetOtpLockBit = _VekK461SetOtpLockBit;
    table->GetOtpProtectionStatus = _VekK461GetOtpProtectionStatus;
    table->GetOtpSize = _VekGetOtpSize;
    table->ReadOtp = _VekReadOtp;
    table->WriteOtp = _VekWriteOtp;
    table->GetAvailableOtpSize = _VekGetAvailableOtpSize;
}

bool LacksFlash(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == K30X_K461) return VekGetFlashAccessMode(handle) == K461_FLASH_ABSENT;
    return K30xIsOneOf(handle->MacType, K30X_K476, K30X_K462);
}

void RemoveFlash(TABLE* table, VEK_MAC_TYPE index) {
    table->IsFlashModuleSupported = nullptr;
    table->GetFlashModuleSize = nullptr;
    table->ReadFlash32 = nullptr;
    table->ReadFlash16 = nullptr;
    table->ReadFlash8 = nullptr;
    table->ReadFlashModule = nullptr;
    table->FlashWriteEnable = nullptr;
    table->FlashWriteDisable = nullptr;
    table->WriteFlash32 = nullptr;
    table->WriteFlash16 = nullptr;
    table->WriteFlash8 = nullptr;
    table->EraseFlashImage = nullptr;
    table->EraseFlashRegion = nullptr;
    table->UpdateFlashModule = nullptr;
    table->WriteFlashImage = nullptr;
    table->WriteFlashRegion = nullptr;
    table->WriteSharedFlashImageEx = nullptr;
    table->VerifyFlash = nullptr;
    table->UpdateOtpShadow = _VekK30xWriteShadowRamImage;
    if (index != K30X_K476) table->GetNvmVersionString = nullptr;
}

}  // namespace

void _VekK30xFillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t flags) {
    TABLE* table = &handle->Table;
    const VEK_MAC_TYPE index = handle->MacType;
    FillLifeCycle(table, handle->Ids.DeviceId);
    FillRegisters(table, index, flags);
    FillIdentity(table, index);
    FillLink(table);
    FillPhy(table, index);

    FillRings(table);
    FillPackets(table);
    FillUnits(table, index);
    FillFilters(table, index);

    FillPacketBuffer(table, index);
    FillOffloads(table);
    FillTimeSync(table, index);
    FillPower(table, index);
    FillLeds(table, index);
    FillFirmware(table, index);
    FillVirtualFunctions(table, index);

    FillEeprom(table, index);
    const bool flash_by_ports =
        (flags & VEK_INIT_FLASH_BY_PORTS) != 0 || (index == K30X_K304 && handle->PciXMode == 1);
    FillFlash(table, index, flash_by_ports);
    if (index >= K30X_K461 && (flags & VEK_INIT_SHADOW_RAM) != 0) FillOtp(table);
    if (LacksFlash(handle)) RemoveFlash(table, index);
    if (handle->Extension != nullptr) {
        handle->Extension->GetNvmImageParameter = _VekK30xGetNvmImageParameter;
    }
}
