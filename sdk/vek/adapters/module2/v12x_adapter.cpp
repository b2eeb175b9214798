/*
 * Opens, starts, stops, resets and releases an adapter of this family. Opening allocates the
 * private area, maps the registers, fills the function table and leaves the adapter marked as
 * stopped. Starting brings the MAC up, sets up the rings and then the units. Two marks steer this:
 * adapter_stopped lets a start do its work, and HardwareInitialized keeps a later start from
 * bringing the MAC up again. A reset clears the second, so its start goes the whole way.
 */
#include "module2/v12x_adapter.h"

#include "module2/hardware/pexa_eeprom.h"
#include "module2/module2.h"
#include "vek/link.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kDrainMs = 10;  // for DMA that is under way when the units stop

constexpr uint32_t PCIX_COMMAND_DWORD = 0x39;
constexpr BIT_FIELD PCIX_TRANSFER_LIMITS = Bits(23, 16);
constexpr uint32_t kTransferLimits = 0x2E;

constexpr uint32_t kMethodPorts = 1;

constexpr VEK_LINK_SETTINGS kDefaultLinkSettings = {
    .Size = sizeof(VEK_LINK_SETTINGS),
    .AutoNegEnabled = 1,
    .AutoNegAdvertisedSpeedDuplex = VEK_SPEED_10G,
    .AutoNegAdvertisedFlowControl = VEK_FLOW_CONTROL_NONE,
    .ForcedSpeedDuplex = VEK_LINK_SETTING_UNUSED,
    .LoopbackMode = VEK_LOOPBACK_NONE,
    .WaitForLink = 0,
    .Reserved = {},
};

// Without this flag an adapter serves for register and storage access only: a start succeeds but
// brings up no MAC and no rings, and a release has nothing to stop.
bool MovesPackets(VEK_ADAPTER_HANDLE handle) {
    return (handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
}

// fc_type is the hardware code's own copy of the flow-control setting, so both are set together.
// It lies in the private area, which must exist by now.
void TakeDefaultLinkSettings(VEK_ADAPTER_HANDLE handle) {
    handle->LinkSettings = kDefaultLinkSettings;
    PexaOf(handle)->fc_type = handle->LinkSettings.AutoNegAdvertisedFlowControl;
}

// ---- Start, stop and release

bool BringUpOnce(VEK_ADAPTER_HANDLE handle) {
    // The mark outlives StopAdapter; only ResetAdapter takes it back. A failed attempt leaves it
    // at 0, so the next start tries again.
    if (handle->HardwareInitialized) return true;
    handle->HardwareInitialized = WithWiderV12xTrace(VEK_TRACE_START, VEK_TRACE_HARDWARE_CODE, [&] {
        uint8_t address[PEXA_ADDRESS_BYTES];
        pexa_get_ee_mac_addr(PexaOf(handle), address);
        return pexa_init_hw(PexaOf(handle));
    });
    return handle->HardwareInitialized;
}

// Both rings need their memory before the hardware is told where they lie. If the receive side
// fails, the transmit side stays allocated until ReleaseAdapter frees both.
VEK_STATUS SetUpRings(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status =
        VekTraceFailure(_VekV12xAllocateTransmitResources(handle, 0, 0), VEK_TRACE_START,
                        "VekV12xStartAdapter failed to allocate TX resources\n");
    if (status != VEK_SUCCESS) return status;
    status = VekTraceFailure(_VekV12xAllocateReceiveResources(handle, 0, 0), VEK_TRACE_START,
                             "VekV12xStartAdapter failed to allocate RX resources\n");
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_START,
                  "Setting up tx/rx resources and programming HW descriptor ring locations\n");
    _VekV12xProgramRings(handle);
    return VEK_SUCCESS;
}

// Interrupts go off before the units. The results are dropped and the answer is success in any
// case. The MAC is not reset here, so the next start can skip bringing it up.
VEK_STATUS StopAdapter(VEK_ADAPTER_HANDLE handle) {
    (void)VekSetInterrupts(handle, 0);
    (void)VekSetTransmitUnit(handle, 0);
    (void)VekSetReceiveUnit(handle, 0);
    PexaOf(handle)->adapter_stopped = true;
    return VEK_SUCCESS;
}

// The order matters: the start at the end returns at once unless the stop has set adapter_stopped,
// and it skips the MAC unless HardwareInitialized is cleared. Link settings made by the caller are
// lost to the defaults.
VEK_STATUS ResetAdapter(VEK_ADAPTER_HANDLE handle) {
    (void)StopAdapter(handle);
    TakeDefaultLinkSettings(handle);
    pexa_get_ee_mac_addr(PexaOf(handle), PexaOf(handle)->mac_addr);  // it may be a new one
    handle->HardwareInitialized = 0;
    return VekV12xStartAdapter(handle);
}

void FreePrivateArea(VEK_ADAPTER_HANDLE handle) {
    VekFreeMemory(handle->PrivateData);
    handle->PrivateData = nullptr;
}

// Works from the outside in: stop the traffic, let DMA end, free the ring memory, unmap the
// windows and free the private area last, because stopping still writes its mark there.
VEK_STATUS ReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    // A null private area means that the adapter was released before or that its opening failed,
    // so a second release is harmless.
    if (handle->PrivateData == nullptr) return VEK_SUCCESS;
    if (MovesPackets(handle)) {
        VekDebugPrint(VEK_TRACE_RELEASE, "Stopping adapter\n");
        (void)VekStopAdapter(handle);
        // Ring memory freed while a transfer is still under way could be overwritten by the device
        // after it has gone to another owner.
        VekDelayMilliseconds(kDrainMs);
    }
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing tx/rx resources\n");
    (void)_VekV12xFreeTransmitResources(handle);
    (void)_VekV12xFreeReceiveResources(handle);

    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping register set and flash\n");
    VEK_MAPPED_REGION& registers = handle->Registers;
    (void)VekUnmapPhysicalAddress(registers.Address, registers.PhysicalAddress,
                                  PEXA_REGISTER_SPACE);
    // TakeResources maps only when this is null; an old address left here would be used again on
    // the next opening.
    registers.Address = nullptr;
    VEK_FLASH_INFO& flash = handle->Flash;
    // The window is null unless the flash has been mapped, which opening does only on request.
    if (flash.FlashWindow != nullptr) {
        (void)VekUnmapPhysicalAddress(flash.FlashWindow, flash.FlashBarAddress, flash.FlashSize);
        flash.FlashWindow = nullptr;
    }
    FreePrivateArea(handle);
    return VEK_SUCCESS;
}

// ---- The function table

void FillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t flags);

// The flash is reached through its window whatever `flash_method` says.
VEK_STATUS SetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                   uint32_t flash_method) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    // Fills the whole table anew. Method 1 selects ports, any other value memory, so 0 and 2 do
    // the same.
    FillFunctionTable(handle, register_method == kMethodPorts ? VEK_INIT_REGISTERS_BY_PORTS : 0);
    return VEK_SUCCESS;
}

void FillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t flags) {
    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;
    table->InitializeAdapter = _VekV12xInitializeAdapter;
    table->ReleaseAdapter = ReleaseAdapter;
    table->StartAdapter = VekV12xStartAdapter;
    table->StopAdapter = StopAdapter;
    table->ResetAdapter = ResetAdapter;
    table->SetRegisterAccessMethod = SetRegisterAccessMethod;
    table->FillFunctionTable = FillFunctionTable;
    // Of the flags, only the one for ports matters, and only for the register slots; the others
    // are filled the same way each time.
    _VekV12xFillRegisterSlots(table, (flags & VEK_INIT_REGISTERS_BY_PORTS) != 0);
    _VekV12xFillLinkSlots(table);
    _VekV12xFillStorageSlots(table);
    _VekV12xFillRingSlots(table);
    _VekV12xFillStatisticsSlots(table);
}

// ---- Opening

bool IdentifyMac(VEK_ADAPTER_HANDLE handle) {
    // An unsupported ID leaves MacType at 0 and ends the opening before anything is mapped.
    if (!_VekV12xIsDeviceIdSupported(handle->Ids.DeviceId)) {
        handle->MacType = 0;
        return false;
    }
    handle->MacType = VekMakeMacType(VEK_MODULE_V12X, PEXA_MAC_V120);
    PexaOf(handle)->mac_type = PEXA_MAC_V120;
    return true;
}

void TraceAddress(const char* what, uint64_t address) {
    VekDebugPrint(VEK_TRACE_INIT, "%s physical address: 0x%08x'%08x\n", what,
                  static_cast<uint32_t>(address >> 32), static_cast<uint32_t>(address));
}

// False: there is no register window.
bool TakeResources(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    VEK_MAPPED_REGION& registers = handle->Registers;
    registers.PhysicalAddress = VekGetDeviceResourceAddress(device, 0, VEK_RESOURCE_MEMORY);
    // An address already present is kept, and a missing memory resource is not mapped; in that
    // case the null address makes the function fail below.
    if (registers.Address == nullptr && registers.PhysicalAddress != 0) {
        (void)VekMapPhysicalAddress(&registers.Address, registers.PhysicalAddress,
                                    &PEXA_REGISTER_SPACE);
    }
    TraceAddress("Hardware", registers.PhysicalAddress);
    const uint16_t port = VekGetPciVendorId(handle, device, &handle->IoBase);
    VekDebugPrint(VEK_TRACE_INIT, "Hardware Port I/O address: 0x%04x\n", port);
    handle->Flash.FlashBarAddress = VekGetDeviceResourceAddress(device, 1, VEK_RESOURCE_MEMORY);
    TraceAddress("Flash", handle->Flash.FlashBarAddress);

    // Only the register window is required. A missing I/O port or flash address is traced but does
    // not stop the opening.
    if (registers.Address != nullptr) return true;
    VekDebugPrint(VEK_TRACE_INIT, "Register set address is NULL. Cannot continue init\n");
    return false;
}

// The function table is still empty, so the register is read through the window.
void DetectPciX(VEK_ADAPTER_HANDLE handle) {
    const uint32_t status =
        VekReadMappedRegister32(static_cast<uint8_t*>(handle->Registers.Address) + PEXA_STATUS);
    if (GetBits(status, PEXA_STATUS_PCIX) != 0) {
        VekDebugPrint(VEK_TRACE_INIT, "PCI-X mode detected - adapter is in PCI-X mode\n");
        handle->PciXMode = 1;
    } else {
        VekDebugPrint(VEK_TRACE_INIT,
                      "PCI-X mode is not detected - adapter is not in PCI-X mode\n");
    }
}

// Raises the limits in byte 2 of configuration dword 0x39. If the dword cannot be read, the bus is
// left as it is.
void RaiseTransferLimits(const VEK_DEVICE_LOCATION& location) {
    uint32_t command = 0;
    if (VekReadPciConfig32(location, PCIX_COMMAND_DWORD, &command) != VEK_SUCCESS) return;
    // Done already if all bits of 0x2E are set, whatever the others are: 0x2F is left alone, while
    // 0x22 lacks two of them and the whole byte becomes 0x2E.
    if ((GetBits(command, PCIX_TRANSFER_LIMITS) & kTransferLimits) == kTransferLimits) return;
    command = PutBits(command, PCIX_TRANSFER_LIMITS, kTransferLimits);
    VekDebugPrint(VEK_TRACE_INIT, "Setting pci dword 0x39 = 0x%08x\n", command);
    (void)VekWritePciConfig32(location, PCIX_COMMAND_DWORD, command);
}

// The PCI command register is updated before the first register read, since a PCI device answers
// memory accesses only when its command register enables them. The later steps need the table and
// the private area filled in this order.
VEK_STATUS Open(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location,
                const VEK_DEVICE* device, VEK_INIT_FLAGS flags) {
    const bool configures_bus = (flags & VEK_INIT_PCI_COMMAND) != 0;
    if (!IdentifyMac(handle)) return VEK_ADAPTER_INITIALIZATION_FAILED;
    if (configures_bus) (void)VekUpdatePciCommandRegister(&location, 1);
    if (!TakeResources(handle, device)) return VEK_ADAPTER_INITIALIZATION_FAILED;
    DetectPciX(handle);
    if (configures_bus) RaiseTransferLimits(location);
    // From here on pexa_read and pexa_write can work, as they go through these slots; they also
    // need hw->adapter, set below.
    FillFunctionTable(handle, flags);

    TakeDefaultLinkSettings(handle);
    pexa_hw* hw = PexaOf(handle);
    hw->reg_base = handle->Registers.Address;
    hw->adapter = handle;
    // Without this mark the first start would take the adapter for running and return at once.
    hw->adapter_stopped = true;
    if ((flags & VEK_INIT_FLASH) != 0) {
        VekDebugPrint(VEK_TRACE_INIT, "Mapping the flash\n");
        (void)_VekV12xMapFlash(handle);
    }
    handle->MaxFrameSize = _VekV12xBufferSize();
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekV12xInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                     VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    if (device == nullptr || handle == nullptr) return VEK_INVALID_PARAMETER;
    VEK_ADAPTER_STRUCTURE* adapter = _VekHandleToStructurePtr(*handle);
    if (adapter == nullptr) return VEK_INVALID_HANDLE;
    // Comes before Open, which writes into this area from its first step on.
    adapter->PrivateData = VekAllocate<VEK_V12X_ADAPTER_INTERFACE>();
    if (adapter->PrivateData == nullptr) return VEK_ALLOCATION_FAILED;
    const VEK_STATUS status = Open(adapter, location, device, flags);
    // Open fails only while no register window is mapped, so this area is all there is to give
    // back.
    if (status != VEK_SUCCESS) FreePrivateArea(adapter);
    return status;
}

VEK_STATUS VekV12xStartAdapter(VEK_ADAPTER_HANDLE handle) {
    pexa_hw* hw = PexaOf(handle);
    if (!hw->adapter_stopped) return VEK_SUCCESS;
    // A MAC that does not come up is not reported yet: the rings are still set up, and a failure
    // there is the status the caller gets.
    const bool up = MovesPackets(handle) && BringUpOnce(handle);
    // Bringing the MAC up has cleared the mark, but without rings the adapter does not run.
    hw->adapter_stopped = true;
    if (MovesPackets(handle)) {
        const VEK_STATUS status = SetUpRings(handle);
        // The adapter stays marked as stopped but the MAC stays initialized, so another start goes
        // straight to the rings.
        if (status != VEK_SUCCESS) return status;
    }
    if (!up) {
        VekDebugPrint(VEK_TRACE_START, "Skipping TX/RX register setup.\n");
        // Not being up is an error only for an adapter that moves packets; for the others it is
        // the normal end of a start.
        return MovesPackets(handle) ? VEK_ADAPTER_INITIALIZATION_FAILED : VEK_SUCCESS;
    }
    VekDebugPrint(VEK_TRACE_START, "Setup tctl and rctl registers\n");
    _VekV12xSetUpUnits(handle);
    // Cleared last, when rings and units are ready, so that each earlier return leaves an adapter
    // that can be started again.
    hw->adapter_stopped = false;
    return VEK_SUCCESS;
}
