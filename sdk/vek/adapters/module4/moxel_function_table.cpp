// The operations of a 10 GbE cluster adapter: the same whatever it was opened for.
#include "module4/moxel_adapter.h"
#include "module4/moxel_eeprom.h"
#include "module4/moxel_flash.h"
#include "module4/moxel_link.h"
#include "module4/moxel_phy.h"
#include "module4/moxel_registers.h"
#include "module4/moxel_statistics.h"
#include "module4/moxel_traffic.h"
#include "storage/flash_generic.h"
#include "traffic/transmit_buffers.h"

void _VekMoxelFillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t init_flags) {
    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;
    table->InitializeAdapter = _VekMoxelInitializeAdapter;
    table->ReleaseAdapter = _VekMoxelReleaseAdapter;
    table->StartAdapter = VekMoxelStartAdapter;
    table->StopAdapter = _VekMoxelStopAdapter;
    table->ResetAdapter = _VekMoxelResetAdapter;
    table->FillFunctionTable = _VekMoxelFillFunctionTable;

    table->GetRegisterBaseAddress = _VekMoxelGetRegisterBaseAddress;
    table->ReadMacRegister32 = _VekMoxelReadMacRegister32;
    table->WriteMacRegister32 = _VekMoxelWriteMacRegister32;
    table->ReadIndirectRegister = _VekMoxelReadIndirectRegister;
    table->WriteIndirectRegister = _VekMoxelWriteIndirectRegister;

    table->GetPhyAddress = _VekMoxelGetPhyAddress;
    table->GetPhyId = _VekMoxelGetPhyId;
    table->GetPhyType = _VekMoxelGetPhyType;
    table->ReadPhyRegister16 = _VekMoxelReadPhyRegister16;
    table->ReadPhyRegister16Ex = _VekMoxelReadPhyRegister16Ex;
    table->WritePhyRegister16 = _VekMoxelWritePhyRegister16;
    table->WritePhyRegister16Ex = _VekMoxelWritePhyRegister16Ex;

    table->ResetLink = VekMoxelResetLink;
    table->GetLinkState = _VekMoxelGetLinkState;
    table->GetLinkSettings = _VekMoxelGetLinkSettings;
    table->GetLinkCapabilities = _VekMoxelGetLinkCapabilities;
    table->HasLinkStatusChanged = _VekMoxelHasLinkStatusChanged;

    table->AllocateTransmitResources = _VekMoxelAllocateTransmitResources;
    table->AllocateReceiveResources = _VekMoxelAllocateDefaultReceiveResources;
    table->FreeTransmitResources = _VekMoxelFreeTransmitResources;
    table->FreeReceiveResources = _VekMoxelFreeReceiveResources;
    table->SetTransmitUnit = _VekMoxelSetTransmitUnit;
    table->SetReceiveUnit = _VekMoxelSetReceiveUnit;
    table->TransmitData = _VekMoxelTransmitData;
    table->TransmitDataAndConfirm = _VekMoxelTransmitDataAndConfirm;
    table->LoadPackets = _VekMoxelLoadPackets;
    table->TransmitPackets = _VekMoxelTransmitPackets;
    table->ReceiveData = VekMoxelReceiveDataAndDescriptor;
    table->GetTransmitResourceCountOnQueue = _VekGetTransmitResourceCountOnQueue;
    table->GetReceiveResourceCountOnQueue = _VekMoxelGetReceiveResourceCountOnQueue;
    table->GetTransmitDescriptorCount = _VekMoxelGetTransmitDescriptorCount;
    table->GetTransmitDescriptorCountOnQueue = _VekMoxelGetTransmitDescriptorCountOnQueue;
    table->SetCurrentTxQueue = _VekMoxelSetCurrentTxQueue;
    table->SetCurrentRxQueue = _VekMoxelSetCurrentRxQueue;
    table->GetTxQueueCount = _VekMoxelGetTxQueueCount;
    table->GetRxQueueCount = _VekMoxelGetRxQueueCount;

    table->GetAdapterStatistics = _VekMoxelGetAdapterStatistics;
    table->GetAdapterStatisticsEx = _VekMoxelGetAdapterStatisticsEx;
    table->ClearAdapterStatistics = _VekMoxelClearAdapterStatistics;

    table->ReadAdapterMacAddress = _VekMoxelReadAdapterMacAddress;
    table->ReadMacAddressFromNvm = _VekMoxelReadMacAddressFromNvm;
    table->WriteMacAddressToEeprom = _VekMoxelWriteMacAddressToEeprom;
    table->GetEepromSize = _VekMoxelGetEepromSize;
    table->ReadEeprom16 = _VekMoxelReadEeprom16;
    table->WriteEeprom16 = _VekMoxelWriteEeprom16;
    table->UpdateEepromChecksum = _VekMoxelUpdateEepromSwChecksum;
    table->CalculateEepromChecksum = _VekMoxelCalculateEepromSwChecksum;
    table->WriteEepromImage = _VekMoxelWriteEepromImage;
    table->WriteEepromImageToBuffer = _VekMoxelWriteEepromImageToBuffer;

    table->GetFlashSize = _VekMoxelGetFlashSize;
    table->GetFlashId = _VekMoxelGetFlashId;
    table->GetFlashName = _VekMoxelGetFlashName;
    table->ReadFlash32 = _VekMoxelReadFlash32;
    table->ReadFlash16 = _VekMoxelReadFlash16;
    table->ReadFlash8 = _VekMoxelReadFlash8;
    table->ReadFlashImage = _VekMoxelReadFlashImage;
    table->EraseFlashImage = _VekMoxelEraseEntireFlashImage;
    table->WriteFlashImage = _VekMoxelWriteFlashImage;
    table->VerifyFlash = _VekGenericVerifyFlash;
    table->WriteFlashStatusRegister = _VekSerialFlashWriteStatusRegister;
}
