/*
 * Takes a switch's host interface from opening through start, stop and reset to release, and hands
 * out its statistics. Opening allocates the private area, maps the windows, fills the function
 * table and then brings up the shared code, whose jorsk_hw lives in that area; queue arrays follow
 * if the adapter is to move packets. The descriptor rings come later, when a start finds
 * handle->Stopped set. A stop sets that flag again, so a reset is a stop, a link and hardware
 * reset, and a start. Release takes all this down and also copes with an opening that failed
 * halfway.
 */
#include "module6/jorsk_adapter.h"

#include <cstring>

#include "module6/hardware/jorsk_common.h"
#include "module6/hardware/jorsk_osdep.h"
#include "module6/jorsk_link.h"
#include "module6/jorsk_offloads.h"
#include "module6/jorsk_queues.h"
#include "module6/jorsk_spi.h"
#include "module6/jorsk_windows.h"
#include "module6/module6.h"
#include "traffic/transmit_buffers.h"
#include "vek/link.h"
#include "vek/pci.h"

namespace {

// Word 3 of the switch's window, so byte offset 12; the JORSK_BAR4 part of the number picks the
// window and is no part of the offset.
constexpr uint32_t SWITCH_CONTROL = JORSK_BAR4 | 3;
constexpr BIT_FIELD SWITCH_CONTROL_RUN = Bits(3, 3);
constexpr BIT_FIELD SWITCH_CONTROL_HOLD = Bits(2, 2);  // falls before the other rises

// Decides whether there are queues and rings to care for. Stop and release go by it, and so does
// the hardware's setup at a start.
bool MovesPackets(VEK_ADAPTER_HANDLE handle) {
    return (handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
}

// The default argument is evaluated where the call stands, so the trace carries the caller's name
// and not this one's.
void TraceWithLocation(VEK_DEBUG_MASK categories, const VEK_DEVICE_LOCATION& location,
                       VEK_INIT_FLAGS flags, const char* function = __builtin_FUNCTION()) {
    VekDebugPrint(categories, "%s %d:%d.%d flags=0x%08x\n", function, PciBus(location.Slot),
                  PciDevice(location.Slot), PciFunction(location.Slot), flags);
}

// The message goes through "%s", so a percent sign in it would be printed and not taken for a
// format.
VEK_STATUS RefuseOpening(VEK_STATUS status, const char* message) {
    return VekTraceFailure(status, VEK_TRACE_INIT, "%s", message);
}

// The pointers and counts stay as they were, so the private area must go next, as it does in both
// callers.
void FreeQueueArrays(VEK_JORSK_ADAPTER_INTERFACE* jorsk) {
    VekFreeMemory(jorsk->TxQueues);
    VekFreeMemory(jorsk->RxQueues);
}

// The null left behind is what _VekJorskReleaseAdapter tests: after a failed opening it then
// leaves queues and hardware alone and just unmaps.
void FreePrivateArea(VEK_ADAPTER_HANDLE handle) {
    VekFreeMemory(handle->PrivateData);
    handle->PrivateData = nullptr;
}

// ---- Opening

// False: there is no register window.
bool MapOwnWindows(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    VEK_MAPPED_REGION& registers = handle->Registers;
    _VekJorskMapMemoryBar(handle, device, 0, JORSK_REGISTER_BYTES, &registers.Address,
                          &registers.PhysicalAddress);
    // Printed as two halves of 32 bits: the shift by 32 gives the upper one, the plain cast the
    // lower.
    VekDebugPrint(VEK_TRACE_INIT, "Hardware physical address: 0x%08x'%08x\n",
                  static_cast<uint32_t>(registers.PhysicalAddress >> 32),
                  static_cast<uint32_t>(registers.PhysicalAddress));
    _VekJorskMapMsixBar(handle, device);
    // The register window alone decides. Without it nothing can be read, while the outcome of the
    // MSI-X mapping does not stop the opening.
    return registers.Address != nullptr;
}

// Losing this window does not fail the opening. Bar4Enabled becomes 0 instead, and the flash
// lookup and LetSwitchRun, which depend on the window, are then skipped.
void MapSwitchWindow(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    VEK_MAPPED_REGION& region = handle->ThirdRegion;
    if (_VekJorskIsBar4Enabled(handle)) {
        _VekJorskMapMemoryBar(handle, device, 2, JORSK_BAR4_BYTES, &region.Address,
                              &region.PhysicalAddress);
        JorskOf(handle)->Bar4Enabled = region.Address != nullptr;
    }
    VekDebugPrint(VEK_TRACE_MAC_READ, "BAR4: Physical = 0x%016llx, Virtual = 0x%016llx\n",
                  static_cast<unsigned long long>(region.PhysicalAddress),
                  reinterpret_cast<unsigned long long>(region.Address));
}

// Must run before _VekJorskGetFlashInformation, or it would wipe what that call found out.
void DescribeStorage(VEK_ADAPTER_HANDLE handle) {
    handle->Eeprom = {};
    handle->Eeprom.Kind = VEK_EEPROM_KIND_NONE;
    handle->Flash = {};
}

VEK_STATUS StartSharedCode(VEK_ADAPTER_HANDLE handle) {
    // The structure is emptied first, so the register base, the adapter and the ids have to be
    // filled in after that and before jorsk_init_shared_code, which is given nothing else to work
    // with.
    jorsk_hw* hw = _VekJorskHw(handle);
    *hw = {};
    hw->register_base = handle->Registers.Address;
    hw->adapter = handle;
    _VekJorskCopyIds(hw, handle->Ids);
    const jorsk_status status = jorsk_init_shared_code(hw);
    if (status != JORSK_SUCCESS) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "Failed to init Shared Code. Status: 0x%08x\n",
                               static_cast<uint32_t>(status));
    }
    // Set after the shared code's own initialization, so that this count stands whatever was there
    // before.
    hw->mac.queue_count = JORSK_PF_QUEUES;
    if (jorsk_call_get_bus_info(hw) == JORSK_SUCCESS) return VEK_SUCCESS;
    return RefuseOpening(VEK_ADAPTER_INITIALIZATION_FAILED, "Failed to get bus information\n");
}

// Leaves a running switch untouched, since other users may depend on it. Otherwise it takes two
// writes: a control word of 4 is written first as 0, with the hold gone, and then as 8, with the
// run bit set.
void LetSwitchRun(VEK_ADAPTER_HANDLE handle) {
    uint32_t control = _VekReadMacRegister32Value(handle, SWITCH_CONTROL);
    if (GetBits(control, SWITCH_CONTROL_RUN)) return;
    control = PutBits(control, SWITCH_CONTROL_HOLD, 0);
    (void)VekWriteMacRegister32(handle, SWITCH_CONTROL, control);
    (void)VekWriteMacRegister32(handle, SWITCH_CONTROL, PutBits(control, SWITCH_CONTROL_RUN, 1));
}

// Needs the shared code started and, for the switch, MapSwitchWindow done. It makes the arrays of
// queue structures; the rings behind them wait for SetUpQueues.
VEK_STATUS PrepareForPackets(VEK_ADAPTER_HANDLE handle) {
    VEK_JORSK_ADAPTER_INTERFACE* jorsk = JorskOf(handle);
    _VekJorskSetDefaultLinkSettings(handle, &handle->LinkSettings);
    jorsk->TxQueueCount = jorsk->RxQueueCount = JORSK_PF_QUEUES;
    VekDebugPrint(VEK_TRACE_INIT, "Queue Counts: Tx = %d, Rx = %d\n", jorsk->TxQueueCount,
                  jorsk->RxQueueCount);
    jorsk->TxQueues = VekAllocate<VEK_JORSK_TX_QUEUE>(jorsk->TxQueueCount);
    jorsk->RxQueues = VekAllocate<VEK_JORSK_RX_QUEUE>(jorsk->RxQueueCount);
    // One of the two may have been allocated. Nothing is freed here, because
    // _VekJorskInitializeAdapter frees both arrays after a failed Open.
    if (jorsk->TxQueues == nullptr || jorsk->RxQueues == nullptr) {
        return RefuseOpening(VEK_ALLOCATION_FAILED,
                             "Error: allocating memory for Tx/Rx control structures\n");
    }

    handle->MaxFrameSize = JorskBufferSize();
    (void)_VekJorskSetCapabilities(handle);
    (void)_VekJorskInitializeTsoConfiguration(handle);
    (void)VekSetTxMode(handle, JORSK_PULL_MODE);
    if (jorsk->Bar4Enabled) LetSwitchRun(handle);
    return VEK_SUCCESS;
}

// Goes through the opening's steps and stops at the first one that the adapter cannot do without.
// The caller frees memory on failure; windows mapped by then are left to the release once the
// function table is filled.
VEK_STATUS Open(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, VEK_INIT_FLAGS flags) {
    // Comes first, so that an unknown device is refused before its command register is written or
    // a window is mapped.
    if (!_VekJorskSetMacTypeFromDeviceIds(handle)) {
        return RefuseOpening(VEK_ADAPTER_INITIALIZATION_FAILED,
                             "Device appears to be a non-supported JORSK device\n");
    }
    if (flags & VEK_INIT_PCI_COMMAND) {
        VekDebugPrint(VEK_TRACE_INIT, "Setting up command register through PCI\n");
        (void)VekUpdatePciCommandRegister(&handle->Location, 1);
    }
    if (!MapOwnWindows(handle, device)) {
        _VekJorskUnmapWindows(handle);  // the table is still empty, so no release will do it
        return RefuseOpening(VEK_ADAPTER_INITIALIZATION_FAILED,
                             "Device could not get mapped memory address\n");
    }
    // From here on a failure may simply return, since the release reaches _VekJorskUnmapWindows
    // through this table.
    _VekJorskFillFunctionTable(handle, flags);
    MapSwitchWindow(handle, device);
    DescribeStorage(handle);
    // Bar4Enabled is settled by MapSwitchWindow, so this test cannot move above it.
    if ((flags & VEK_INIT_FLASH) && JorskOf(handle)->Bar4Enabled) {
        VekDebugPrint(VEK_TRACE_FLASH | VEK_TRACE_INIT, "Determining FLASH information\n");
        (void)_VekJorskGetFlashInformation(handle);
    }

    const VEK_STATUS status = StartSharedCode(handle);
    if (status != VEK_SUCCESS) return status;

    // A missing number is traced but does not fail the opening. The variable starts as 0xFF, so
    // that is what PepNumber holds if the read gives nothing.
    uint8_t pep = VEK_JORSK_PEP_UNKNOWN;
    (void)VekTraceFailure(VekGetPepNumber(handle, &pep), VEK_TRACE_INIT,
                          "Unable to read PEP number\n");
    JorskOf(handle)->PepNumber = pep;
    return (flags & VEK_INIT_TRANSMIT_RECEIVE) ? PrepareForPackets(handle) : VEK_SUCCESS;
}

// ---- Starting

VEK_STATUS NameFailedStep(VEK_STATUS status, const char* step) {
    // SetUpQueues passes its last status through here untested, so a success has to come out as it
    // went in.
    return VekTraceFailure(status, VEK_TRACE_START, "_VekJorskStartAdapter: ERROR: failed to %s\n",
                           step);
}

// Memory for both directions comes first, then the registers are told where the rings are. If the
// receive side fails, the transmit resources stay allocated until the release frees them.
VEK_STATUS SetUpQueues(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = _VekJorskAllocateTransmitResources(handle, JORSK_DEFAULT_COUNT, 0);
    if (status != VEK_SUCCESS) return NameFailedStep(status, "allocate TX resources");
    status = _VekJorskAllocateReceiveResources(handle, JORSK_DEFAULT_COUNT, 0);
    if (status != VEK_SUCCESS) return NameFailedStep(status, "allocate RX resources");
    VekDebugPrint(VEK_TRACE_START,
                  "Setting up tx/rx resources and programming HW descriptor ring locations\n");
    return NameFailedStep(_VekJorskSetupTxRxResources(handle), "setup TX and RX resources");
}

// Without packets this does nothing and reports success, so the start that called it still clears
// Stopped.
VEK_STATUS SetUpHardware(VEK_ADAPTER_HANDLE handle) {
    if (!MovesPackets(handle)) {
        VekDebugPrint(VEK_TRACE_START, "VekJorskStartAdapter: Skipping TX/RX register setup.\n");
        return VEK_SUCCESS;
    }
    jorsk_hw* hw = _VekJorskHw(handle);
    const jorsk_status started = jorsk_call_start_hw(hw);
    if (started != JORSK_SUCCESS) {
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "ERROR: Failed to start HW: %d\n", started);
    }
    jorsk_update(hw, JORSK_DMA_SETUP_2, JORSK_DMA_SETUP_2_AT_START, 1);
    VekDebugPrint(VEK_TRACE_START, "Setting VLAN_TABLE registers\n");
    // All ones enable every VLAN. As a reset ends in a start, it also brings back VLANs that a
    // filter had shut out.
    jorsk_fill(hw, JORSK_VLAN_TABLE(0), JORSK_VLAN_TABLE_WORDS, UINT32_MAX);
    const VEK_STATUS status = SetUpQueues(handle);
    // The first reading only says where the counters begin.
    if (status == VEK_SUCCESS) (void)_VekJorskGetAdapterStatisticsEx(handle, 1, 1);
    return status;
}

}  // namespace

VEK_STATUS _VekJorskInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                      VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
    TraceWithLocation(VEK_TRACE_ENTRY | VEK_TRACE_INIT, location, flags);
    // Has to precede the reading of *handle below, which would otherwise go through a null
    // pointer.
    if (device == nullptr || handle == nullptr) {
        return RefuseOpening(VEK_INVALID_PARAMETER, "Error: Invalid parameters.\n");
    }
    VekDebugPrint(VEK_TRACE_INIT, "  DeviceInfo      = 0x%p\n", static_cast<void*>(device));
    VekDebugPrint(VEK_TRACE_INIT, "  Handle          = 0x%p\n", static_cast<void*>(handle));
    VekDebugPrint(VEK_TRACE_INIT, "  InitFlags       = 0x%08X\n", flags);
    VEK_ADAPTER_STRUCTURE* adapter = _VekHandleToStructurePtr(*handle);
    if (adapter == nullptr) return RefuseOpening(VEK_INVALID_HANDLE, "Invalid adapter handle\n");
    // Refused before anything is allocated, so there is nothing to undo.
    if (flags & (VEK_INIT_REGISTERS_BY_PORTS | VEK_INIT_REGISTERS_BY_CONFIG_SPACE)) {
        return RefuseOpening(VEK_INVALID_PARAMETER,
                             "Invalid init options - JORSK does not support IO mode\n");
    }
    adapter->PrivateData = VekAllocate<VEK_JORSK_ADAPTER_INTERFACE>();
    if (adapter->PrivateData == nullptr) {
        return RefuseOpening(VEK_ALLOCATION_FAILED,
                             "Failed to allocate memory for AdapterInterface\n");
    }

    const VEK_STATUS status = Open(adapter, device, flags);
    // The arrays hang from the private area, so they are freed before it. Windows may stay mapped,
    // and the handle must still be released.
    if (status != VEK_SUCCESS) {
        FreeQueueArrays(JorskOf(adapter));
        FreePrivateArea(adapter);
    }
    return status;
}

// Results of the single steps are dropped, so one failing step does not keep the later ones from
// running, and the answer is VEK_SUCCESS.
VEK_STATUS _VekJorskReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    TraceWithLocation(VEK_TRACE_ENTRY, handle->Location, handle->InitFlags);
    // The area is null after a failed opening, even if InitFlags ask for packets; the test must
    // come before anything that uses the hardware structure in it.
    if (JorskOf(handle) != nullptr && MovesPackets(handle)) {
        // Both outlive the release, too: the next program would only reach itself, or miss frames.
        handle->LinkSettings.LoopbackMode = VEK_LOOPBACK_NONE;
        _VekJorskSetLoopbackMode(handle, &handle->LinkSettings);
        if (VekIsOffloadEnabled(handle, VEK_CAPABILITY_RSS)) (void)_VekJorskSetupRss(handle, 0);
        (void)_VekJorskStopAdapter(handle);
        VekDebugPrint(VEK_TRACE_RELEASE, "Freeing tx/rx resources\n");
        (void)_VekJorskFreeTransmitResources(handle);
        (void)_VekJorskFreeReceiveResources(handle);
        FreeQueueArrays(JorskOf(handle));
    } else if (handle->TransmitBuffers.Count != 0) {
        (void)_VekFreeTransmitBuffers(handle);  // a pool can be had without queues
    }
    // Comes after the last register access above: loopback, scaling and stop all need the window.
    _VekJorskUnmapWindows(handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing Adapter Interface\n");
    FreePrivateArea(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskStartAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    // Cleared only once the setup has succeeded, so a failed start can be repeated in full. On a
    // running adapter the block is skipped and the rings stay as they are.
    if (handle->Stopped) {
        const VEK_STATUS status = SetUpHardware(handle);
        if (status != VEK_SUCCESS) return status;
        handle->Stopped = 0;
    }
    // Queue 0 speaks for all queues here. If its mode already matches the adapter's, no queue is
    // changed.
    const uint32_t mode = VekGetTxMode(handle);
    if (mode == _VekJorskGetQueueTxMode(handle, 0)) return VEK_SUCCESS;
    return _VekJorskSetTxModeInAllQueues(handle, mode);
}

VEK_STATUS _VekJorskStopAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    if (!MovesPackets(handle)) return VEK_SUCCESS;
    const jorsk_status status = jorsk_call_stop_hw(_VekJorskHw(handle));
    // Stopped keeps its old value on failure, so a following start does not set up hardware that
    // may still be running.
    if (status != JORSK_SUCCESS) {
        return VekTraceFailure(VEK_ADAPTER_STOP_FAILED, VEK_TRACE_START,
                               "%s: ERROR: Failed to stop HW: %d\n", __func__, status);
    }
    handle->Stopped = 1;
    return VEK_SUCCESS;
}

// Each step that fails ends the reset at once with its own status, and the adapter is then not
// started again.
VEK_STATUS _VekJorskResetAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_START);
    VEK_STATUS status = VekStopAdapter(handle);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START, "%s: ERROR: Failed to stop adapter: %d\n",
                               __func__, status);
    }
    (void)_VekResetTransmitBuffers(handle);

    // The defaults replace the adapter's own settings before the link is reset with them, which is
    // how a reset ends a loopback.
    _VekJorskSetDefaultLinkSettings(handle, &handle->LinkSettings);
    status = VekResetLink(handle, &handle->LinkSettings, nullptr);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START, "%s: ERROR: Failed to reset link: %d\n",
                               __func__, status);
    }
    const jorsk_status reset = jorsk_call_reset_hw(_VekJorskHw(handle));
    if (reset != JORSK_SUCCESS) {
        return VekTraceFailure(VEK_ADAPTER_RESET_FAILED, VEK_TRACE_START,
                               "%s: ERROR: Failed to reset HW: %d\n", __func__, reset);
    }
    handle->HardwareInitialized = 0;
    // The stop above has set Stopped, so for packets this start programs the rings and the VLAN
    // table anew.
    return VekStartAdapter(handle);
}

// ---- Statistics

VEK_STATUS _VekJorskGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    VekTraceEntry();
    // A larger buffer is accepted, but just sizeof(jorsk_hw_stats) bytes of it are written.
    if (size < sizeof(jorsk_hw_stats)) return VEK_NOT_ENOUGH_SPACE;
    (void)_VekJorskGetAdapterStatisticsEx(handle, 1, 1);
    std::memcpy(record, &JorskOf(handle)->Statistics, sizeof(jorsk_hw_stats));
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint8_t receive) {
    // Both directions are read whatever the two arguments say; the counts add up in the private
    // area.
    jorsk_call_update_hw_stats(_VekJorskHw(handle), &JorskOf(handle)->Statistics);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE);
    // The record that updates add to, not a caller's copy; clearing it is what makes the counts
    // start over.
    jorsk_hw_stats* statistics = &JorskOf(handle)->Statistics;
    // In this order, or the frames up to the next reading would not count.
    std::memset(statistics, 0, sizeof *statistics);
    jorsk_call_rebind_hw_stats(_VekJorskHw(handle), statistics);
    return VEK_SUCCESS;
}
