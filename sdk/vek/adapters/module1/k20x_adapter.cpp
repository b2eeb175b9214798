#include "module1/k20x_adapter.h"

#include <algorithm>
#include <cstring>

#include "identity.h"
#include "module1/k20x_eeprom.h"
#include "module1/k20x_flash.h"
#include "module1/k20x_link.h"
#include "module1/k20x_phy.h"
#include "module1/k20x_register_access.h"
#include "module1/k20x_statistics.h"
#include "module1/k20x_units.h"
#include "module1/module1.h"
#include "vek/link.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kMethodPorts = 1;
constexpr uint32_t kIntegratedPhyResetMs = 100;
constexpr uint32_t kPortResetUs = 20;
constexpr uint8_t kFirstRevisionWithCrossover = 15;
constexpr uint32_t kMacAddressBytes = 6;

constexpr VEK_K20X_CONFIG_BYTE_MAP kDefaultMap = {{
    0x18, 0x08, 0x00, 0x00, 0x00, 0x00, 0x32, 0x07, 0x01, 0x00, 0x2B,
    0x00, 0x60, 0x00, 0xF2, 0x49, 0x00, 0x40, 0xF2, 0x80, 0x3F, 0x05,
}};
constexpr uint8_t kEarlyByteCount = 0x16;

// ---- Reset, start and release

void ResetHardware(VEK_ADAPTER_HANDLE handle) {
    _VekK20xSetDefaultConfigurationByteMap(handle);
    VekDebugPrint(VEK_TRACE_START, "Resetting the hardware\n");
    if (_VekK20xHasIntegratedPhy(handle)) {
        for (const uint32_t level : {1, 0}) {
            _VekK20xUpdate8(handle, K20X_GENERAL_CONTROL, K20X_INTEGRATED_PHY_RESET, level);
            VekDelayMilliseconds(kIntegratedPhyResetMs);
        }
    }
    VekDebugPrint(VEK_TRACE_START, "Resetting the PHY\n");
    _VekK20xWritePhy(handle, K20X_PHY_CONTROL, K20X_PHY_RESET | K20X_PHY_NEGOTIATE);
    VekDebugPrint(VEK_TRACE_START, "Put CU and RU into selective reset\n");
    (void)VekWriteMacRegister32(handle, K20X_PORT, K20X_SELECTIVE_RESET);
    VekDelayMicroseconds(kPortResetUs);
    VekDebugPrint(VEK_TRACE_START, "Write the software reset port command to CSR register\n");
    (void)VekWriteMacRegister32(handle, K20X_PORT, K20X_SOFTWARE_RESET);
    VekDelayMicroseconds(kPortResetUs);
    VekDebugPrint(VEK_TRACE_START, "Issue CUC load base and RUC load base commands\n");
    (void)_VekK20xIssueUnitCommand(handle, K20X_LOAD_COMMAND_BASE);
    (void)_VekK20xIssueUnitCommand(handle, K20X_LOAD_RECEIVE_BASE);

    VekDebugPrint(VEK_TRACE_START, "Setup MDI/MDI-X mode\n");
    if (handle->Ids.RevisionId >= kFirstRevisionWithCrossover) {
        const uint16_t on = PutBits(uint16_t{0}, K20X_PHY_CROSSOVER_ON, 1);
        uint16_t options = 0;
        if (_VekK20xReadEeprom16(handle, K20X_EEPROM_OPTIONS, &options) == VEK_SUCCESS) {
            (void)_VekK20xChangePhy(handle, K20X_PHY_CROSSOVER, on,
                                    GetBits(options, K20X_OPTION_CROSSOVER) != 0 ? on : 0);
        }
    }
    VekDebugPrint(VEK_TRACE_START, "Mask off interrupts - they were enabled after reset\n");
    (void)_VekK20xSetInterrupts(handle, 0);
    K20xOf(handle)->LoopbackMode = VEK_LOOPBACK_NONE;
    K20xOf(handle)->HardwareResetDone = true;
    // Both units are idle now, also one that was switched on before the start.
    K20xOf(handle)->ReceiveUnitStarted = K20xOf(handle)->CommandUnitRunning = false;
}

// The PHY negotiates again, with what it advertised last; all else has ended.
void RestoreLinkSettings(VEK_ADAPTER_HANDLE handle) {
    const VEK_LINK_SETTINGS before = handle->LinkSettings;
    _VekK20xSetDefaultLinkSettings(handle, true);
    handle->LinkSettings.AutoNegAdvertisedFlowControl = before.AutoNegAdvertisedFlowControl;
    if (before.AutoNegEnabled) {
        handle->LinkSettings.AutoNegAdvertisedSpeedDuplex = before.AutoNegAdvertisedSpeedDuplex;
    }
}

// Without a reset the PHY keeps its loopback and duplex mode, which the byte map has to match.
void RestoreDefaultsButLink(VEK_ADAPTER_HANDLE handle) {
    VEK_K20X_CONFIG_BYTE_MAP& map = K20xOf(handle)->ConfigByteMap;
    const VEK_K20X_CONFIG_BYTE_MAP before = map;
    _VekK20xSetDefaultConfigurationByteMap(handle);
    for (const uint32_t byte : {K20X_CONFIG_LOOPBACK, K20X_CONFIG_DUPLEX_AND_PAUSE})
        map.Bytes[byte] = before.Bytes[byte];
}

// A unit that was switched on since the stop stands where the last frame left off, but frames are
// looked for at the ring's beginning from now on.
void RenewReceiveRing(VEK_ADAPTER_HANDLE handle) {
    const bool running = K20xOf(handle)->ReceiveUnitStarted;
    if (running) (void)_VekK20xSetReceiveUnit(handle, 0);
    _VekK20xSetupReceiveStructures(handle);
    if (running) (void)_VekK20xSetReceiveUnit(handle, 1);
}

VEK_STATUS RunFirstCommands(VEK_ADAPTER_HANDLE handle) {
    if (_VekK20xIsCommandUnitIdle(handle)) {
        VekDebugPrint(VEK_TRACE_START, "Command unit is idle, issue first CB\n");
        const VEK_STATUS status = _VekK20xIssueFirstCb(handle);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_START, "_VekK20xIssueFirstCb failed.\n");
        }
    }
    VekDebugPrint(VEK_TRACE_START, "Reading MAC address\n");
    uint8_t address[kMacAddressBytes] = {};
    (void)VekTraceFailure(VekReadAdapterMacAddress(handle, address), VEK_TRACE_START,
                          "VekK20xStartAdapter: VekReadAdapterMacAddress failed.\n");
    (void)VekTraceFailure(_VekK20xExecuteCb(handle, address, sizeof address, K20X_FILLER::ADDRESS),
                          VEK_TRACE_START, "_VekK20xSetupMacAddress failed.\n");
    return _VekK20xConfigure(handle);
}

void GiveEverythingBack(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing tx/rx resources\n");
    (void)_VekK20xFreeTransmitResources(handle);
    (void)_VekK20xFreeReceiveResources(handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing stats memory\n");
    _VekK20xFreeStatisticsDump(handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping register set and flash\n");
    VEK_MAPPED_REGION& registers = handle->Registers;
    if (registers.Address != nullptr) {
        (void)VekUnmapPhysicalAddress(registers.Address, registers.PhysicalAddress,
                                      K20X_REGISTER_SPACE);
        registers.Address = nullptr;
    }
    _VekK20xReleaseFlash(handle);
    VekFreeMemory(handle->PrivateData);
    handle->PrivateData = nullptr;
}

// ---- The function table

void FillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t flags);

// The flash is reached through its window whatever `flash_method` says.
VEK_STATUS SetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                   uint32_t flash_method) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    FillFunctionTable(handle, register_method == kMethodPorts ? VEK_INIT_REGISTERS_BY_PORTS : 0);
    return VEK_SUCCESS;
}

void FillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t flags) {
    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;
    table->InitializeAdapter = VekK20xInitializeAdapter;
    table->ReleaseAdapter = _VekK20xReleaseAdapter;
    table->StartAdapter = VekK20xStartAdapter;
    table->StopAdapter = VekK20xStopAdapter;
    table->ResetAdapter = _VekK20xResetAdapter;
    table->SetRegisterAccessMethod = SetRegisterAccessMethod;
    table->FillFunctionTable = FillFunctionTable;
    table->GetConfigurationByteMap = _VekK20xGetConfigurationByteMap;
    table->SetConfigurationByteMap = _VekK20xSetConfigurationByteMap;
    _VekK20xFillRegisterSlots(table, (flags & VEK_INIT_REGISTERS_BY_PORTS) != 0);
    _VekK20xFillPhySlots(table);
    _VekK20xFillLinkSlots(table);
    _VekK20xFillUnitSlots(table);
    _VekK20xFillStatisticsSlots(table);
    _VekK20xFillEepromSlots(table);
    _VekK20xFillFlashSlots(table);
}

// ---- Opening

void TraceBar(const char* what, uint64_t address) {
    VekDebugPrint(VEK_TRACE_INIT, "  %s = 0x%08X'%08X\n", what,
                  static_cast<uint32_t>(address >> 32), static_cast<uint32_t>(address));
}

VEK_STATUS PrepareForPackets(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_INIT, "Allocating receive resources\n");
    VEK_STATUS status =
        VekTraceFailure(_VekK20xAllocateReceiveResources(handle, 0, 0), VEK_TRACE_INIT,
                        "VekK20xInitializeAdapter failed to allocate RU resources\n");
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_INIT, "Allocating transmit resources\n");
    status = VekTraceFailure(_VekK20xAllocateTransmitResources(handle, 0, 0), VEK_TRACE_INIT,
                             "VekK20xInitializeAdapter failed to allocate CU resources\n");
    if (status != VEK_SUCCESS) return status;
    _VekK20xSetDefaultLinkSettings(handle, true);
    return VekTraceFailure(_VekK20xAllocateStatisticsDump(handle), VEK_TRACE_INIT,
                           "VekK20xInitializeAdapter failed to allocate stats memory\n");
}

VEK_STATUS Open(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location,
                const VEK_DEVICE* device, VEK_INIT_FLAGS flags) {
    const PCI_DEVICE header = _VekHeaderFromIds(handle->Ids);
    handle->MacType = _VekK20xGetMacTypeFromPci(&header);
    if ((flags & VEK_INIT_PCI_COMMAND) != 0) {
        VekDebugPrint(VEK_TRACE_INIT, "Setting up PCI command register\n");
        (void)VekUpdatePciCommandRegister(&location, 1);
    }
    VEK_MAPPED_REGION& registers = handle->Registers;
    registers.PhysicalAddress = VekGetDeviceResourceAddress(device, 0, VEK_RESOURCE_MEMORY);
    if (registers.PhysicalAddress != 0) {
        (void)VekMapPhysicalAddress(&registers.Address, registers.PhysicalAddress,
                                    &K20X_REGISTER_SPACE);
    }
    const uint16_t port = VekGetPciVendorId(handle, device, &handle->IoBase);
    if ((flags & VEK_INIT_FLASH) != 0) flags |= VEK_INIT_SHADOW_RAM;
    if (registers.Address == nullptr) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "Failed to memory map the specified Vanta/100 adapter.\n");
    }

    FillFunctionTable(handle, flags);
    _VekK20xRefineMacTypeByPhy(handle);
    _VekK20xSetDefaultLinkSettings(handle, false);
    if ((flags & VEK_INIT_SHADOW_RAM) != 0) {
        VekDebugPrint(VEK_TRACE_INIT, "Getting EEPROM size (several EEPROM bit-clocks)\n");
        K20xOf(handle)->EepromWordCount = _VekK20xDetectEepromSize(handle);
        VekDebugPrint(VEK_TRACE_INIT, "Adapter has %d word EEPROM.\n",
                      K20xOf(handle)->EepromWordCount);
    }
    if ((flags & VEK_INIT_FLASH) != 0) {
        VekDebugPrint(VEK_TRACE_INIT, "Detecting and mapping Flash ROM...\n");
        (void)_VekK20xDetectFlash(handle, device);
        (void)_VekK20xMapAndIdFlash(handle);
    }
    TraceBar("Memory BAR", registers.PhysicalAddress);
    VekDebugPrint(VEK_TRACE_INIT, "  IO BAR     = 0x%04X\n", port);
    TraceBar("Flash BAR ", handle->Flash.FlashBarAddress);

    if ((flags & VEK_INIT_TRANSMIT_RECEIVE) != 0) {
        const VEK_STATUS status = PrepareForPackets(handle);
        if (status != VEK_SUCCESS) return status;
    }
    handle->MaxFrameSize = std::min(K20X_LARGEST_FRAME, VekGetMaximumContiguousAllocationSize());
    return VEK_SUCCESS;
}

VEK_STATUS CheckMapArguments(VEK_ADAPTER_HANDLE handle, const void* map, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (size == nullptr) return VEK_INVALID_PARAMETER;
    if (*size < sizeof(VEK_K20X_CONFIG_BYTE_MAP)) {
        *size = sizeof(VEK_K20X_CONFIG_BYTE_MAP);
        return VEK_NOT_ENOUGH_SPACE;
    }
    return map != nullptr ? VEK_SUCCESS : VEK_INVALID_HANDLE;
}

}  // namespace

VEK_STATUS VekK20xInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                    VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    if (handle == nullptr || device == nullptr) return VEK_INVALID_PARAMETER;
    VekDebugPrint(VEK_TRACE_INIT, "  DeviceInfo      = 0x%p\n", static_cast<void*>(device));
    VekDebugPrint(VEK_TRACE_INIT, "  Handle          = 0x%p\n", static_cast<void*>(*handle));
    VekDebugPrint(VEK_TRACE_INIT, "  InitFlags       = 0x%08X\n", flags);
    VEK_ADAPTER_STRUCTURE* adapter = _VekHandleToStructurePtr(*handle);
    if (adapter == nullptr) return VEK_INVALID_HANDLE;
    adapter->PrivateData = VekAllocate<VEK_K20X_ADAPTER_INTERFACE>();
    if (adapter->PrivateData == nullptr) return VEK_ALLOCATION_FAILED;
    const VEK_STATUS status = Open(adapter, location, device, flags);
    if (status != VEK_SUCCESS) {
        GiveEverythingBack(adapter);
        adapter->Table = {};
    }
    return status;
}

VEK_STATUS _VekK20xReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_RELEASE, "_VekK20xReleaseAdapter: Begin ");
    if (_VekIsAdapterHandleValid(handle) && handle->PrivateData != nullptr) {
        if ((handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0) {
            VekDebugPrint(VEK_TRACE_RELEASE, "Reset the PHY\n");
            _VekK20xWritePhy(handle, K20X_PHY_CONTROL, K20X_PHY_RESET);
            VekDebugPrint(VEK_TRACE_RELEASE, "Stopping the adapter\n");
            (void)VekK20xStopAdapter(handle);
        }
        GiveEverythingBack(handle);
    }
    VekDebugPrint(VEK_TRACE_RELEASE, "_VekK20xReleaseAdapter: End ");
    return VEK_SUCCESS;
}

VEK_STATUS VekK20xStartAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_START);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    if (area->AdapterStarted) return VEK_SUCCESS;
    if (area->CbRing == nullptr || area->RfdRing == nullptr) return VEK_RESOURCE_UNAVAILABLE;

    if (area->HardwareResetDone) {
        RestoreDefaultsButLink(handle);
    } else {
        ResetHardware(handle);
    }
    VekDebugPrint(VEK_TRACE_START, "Setup transmit and receive structures\n");
    // A unit that was switched on since the stop would run through the empty blocks and complete
    // them.
    if (area->CommandUnitRunning) (void)_VekK20xSetTransmitUnit(handle, 0);
    _VekK20xSetupTransmitStructures(handle);
    RenewReceiveRing(handle);
    const VEK_STATUS status = RunFirstCommands(handle);
    // After a failure the command unit may hang somewhere in the ring.
    area->AdapterStarted = area->HardwareResetDone = status == VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_START, "Clearing adapter stats\n");
    (void)_VekK20xClearAdapterStatistics(handle);
    return status;
}

VEK_STATUS VekK20xStopAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_START);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VekDebugPrint(VEK_TRACE_START, "Updating stats one last time\n");
    (void)_VekK20xGetAdapterStatistics(handle, nullptr, 0);
    VekDebugPrint(VEK_TRACE_START, "Disabling transmitter, receiver, and interrupts\n");
    (void)_VekK20xSetReceiveUnit(handle, 0);
    (void)_VekK20xSetTransmitUnit(handle, 0);
    (void)_VekK20xSetInterrupts(handle, 0);
    VEK_K20X_ADAPTER_INTERFACE* area = K20xOf(handle);
    area->AdapterStarted = area->ReceiveUnitStarted = area->CommandUnitRunning = false;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK20xResetAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (void)VekK20xStopAdapter(handle);
    ResetHardware(handle);
    RestoreLinkSettings(handle);
    _VekK20xFreeStatisticsDump(handle);
    (void)_VekK20xAllocateStatisticsDump(handle);
    const VEK_STATUS status = VekK20xStartAdapter(handle);
    (void)_VekK20xSetInterrupts(handle, 0);
    return status;
}

VEK_STATUS _VekK20xSetConfigurationByteMap(VEK_ADAPTER_HANDLE handle, const void* map,
                                           uint32_t* size) {
    const VEK_STATUS status = CheckMapArguments(handle, map, size);
    if (status != VEK_SUCCESS) return status;
    memcpy(&K20xOf(handle)->ConfigByteMap, map, sizeof(VEK_K20X_CONFIG_BYTE_MAP));
    VekDebugPrint(VEK_TRACE_INIT, "_VekK20xSetConfigurationByteMap: issuing configure command\n");
    return _VekK20xConfigure(handle);
}

VEK_STATUS _VekK20xGetConfigurationByteMap(VEK_ADAPTER_HANDLE handle, void* map, uint32_t* size) {
    const VEK_STATUS status = CheckMapArguments(handle, map, size);
    if (status == VEK_SUCCESS)
        memcpy(map, &K20xOf(handle)->ConfigByteMap, sizeof(VEK_K20X_CONFIG_BYTE_MAP));
    return status;
}

void _VekK20xSetDefaultConfigurationByteMap(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_START, "Setup default config byte map\n");
    if (!_VekIsAdapterHandleValid(handle)) return;
    VEK_K20X_CONFIG_BYTE_MAP& map = K20xOf(handle)->ConfigByteMap;
    map = kDefaultMap;
    if (IsEarlyK20x(handle)) map.Bytes[K20X_CONFIG_BYTE_COUNT] = kEarlyByteCount;
}

void _VekK20xPrintConfigurationByteMap(VEK_ADAPTER_HANDLE handle) {
    constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_START | VEK_TRACE_LINK;
    constexpr uint32_t kBytesInLine = 8;
    if (!VekIsTraceEnabled(kTrace)) return;
    VekDebugPrint(kTrace, "Printing configuration byte map\n");
    for (uint32_t offset = 0; offset < sizeof(VEK_K20X_CONFIG_BYTE_MAP); offset += kBytesInLine) {
        const uint8_t* b = K20xOf(handle)->ConfigByteMap.Bytes + offset;
        VekDebugPrint(kTrace, "0x%02X: %02X %02X %02X %02X %02X %02X %02X %02X \n", offset, b[0],
                      b[1], b[2], b[3], b[4], b[5], b[6], b[7]);
    }
}
