// What a switch's host interface can do; it does not depend on what the adapter was opened for.
#include "module6/jorsk_adapter.h"
#include "module6/jorsk_link.h"
#include "module6/jorsk_offloads.h"
#include "module6/jorsk_vpd.h"
#include "module6/jorsk_windows.h"
#include "pci/pci_services.h"
#include "registers/register_paths.h"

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

}  // namespace

void _VekJorskFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    FillBasics(&handle->Table);
    FillLink(&handle->Table);
    FillOffloads(&handle->Table);
}
