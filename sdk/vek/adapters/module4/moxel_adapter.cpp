/*
 * Opens, starts, resets and closes a cluster adapter and reads its MAC address from the EEPROM.
 * Opening maps the registers and fills the private record that the later steps work from. Starting
 * creates the queues, programs the receive filter and posts receive buffers, and a reset takes the
 * queues down, resets the MAC and starts again. Started in the handle tells these paths whether
 * queues exist. The transmit and receive bit in InitFlags decides whether they touch the traffic
 * hardware at all, and opening clears it for an adapter with blank memory.
 */
#include "module4/moxel_adapter.h"

#include <algorithm>

#include "module4/module4.h"
#include "module4/moxel_flash.h"
#include "module4/moxel_link.h"
#include "module4/moxel_phy.h"
#include "module4/moxel_queues.h"
#include "module4/moxel_registers.h"
#include "module4/moxel_statistics.h"
#include "module4/moxel_traffic.h"
#include "registers/confirmed_read.h"
#include "vek/link.h"
#include "vek/pci.h"

namespace {

// Of MOXEL_RESET.
constexpr BIT_FIELD RESET_BOTH_PORTS = Bits(8, 8);
// ANDed with the register. This mask clears bits 16, 17, 20 and 21, the one for a single port
// clears 16 and 20.
constexpr uint32_t RESET_KEPT_OF_BOTH_PORTS = 0xFFCC'FFFF;
constexpr uint32_t RESET_KEPT_OF_ONE_PORT = 0xFFEE'FFFF;
// Replaces the register's value instead of masking it. Bits 16 and 20 are clear here as well.
constexpr uint32_t RESET_WITH_SERDES_PHY = 0xB0EE'2840;

// Indirect registers.
constexpr uint32_t PROCESSOR_STATE = 0x00A0;
constexpr uint32_t PROCESSOR_READY = 0x80;
constexpr uint32_t TX_PAUSE = 0x2008;
constexpr uint32_t LANE_CONTROL = 0x2808;
constexpr uint32_t LANE_CONTROL_RESET = 1;
constexpr uint32_t LANE_DRIVE = 0x2834;
constexpr uint32_t LANE_SETUP = 0x2838;
constexpr uint32_t PORT_SETUP = 0x5004;
constexpr uint32_t FILTER_CONTROL = 0x6000;
constexpr uint32_t FILTER_CONTROL_VALUE = 0x44;
constexpr uint32_t FILTER_ENABLE = 0x6010;  // this and the next two rows have a bit for each port
constexpr uint32_t FILTER_ADDRESS_ENABLE = 0x6030;
constexpr uint32_t FILTER_OPTIONS[] = {0x6020, 0x6028, 0x6018};
constexpr uint32_t FILTER_MASKS[] = {0x6070, 0x6078};
constexpr uint32_t RECEIVE_ADDRESS_LOW = 0x6200;
constexpr uint32_t RECEIVE_ADDRESS_HIGH = 0x6204;
// Shares a register with the upper 16 bits of the address and lies above them, so the two can be
// ORed together.
constexpr uint32_t RECEIVE_ADDRESS_VALID = 0x10'0000;

struct INDIRECT_WRITE {
    uint32_t Register;
    uint32_t Value;
};

// Register numbers as for the first port: _VekMoxelSetupAfterReset passes them through
// _VekMoxelMacRegister to reach the adapter's own port.
constexpr INDIRECT_WRITE kMacSetup[] = {
    {MOXEL_TX_ENABLE, 1},     {MOXEL_TX_CONFIG, MOXEL_TX_CONFIG_10G},
    {TX_PAUSE, 0xFFFF},       {MOXEL_RX_ENABLE, 1},
    {MOXEL_RX_CONFIG, 0x3C1},
};

// Written to these numbers as they stand, without a shift for the port.
constexpr INDIRECT_WRITE kControllerSetup[] = {
    {0x08E8, 0x8180'0000}, {0x5008, 0x1F1F'1F1F}, {0x5010, 0x1F1F'1F1F},
    {0x5018, 0x1F1F'1F1F}, {0x5020, 0x1F1F'1F1F}, {0x10C8, 3},
    {0x60C0, 0x28E},       {0x60B8, 3},           {0x60C8, 0x20},
};

constexpr uint32_t kLargestReceive = 2048;
constexpr uint32_t kFlashProbeAddress = 5;
// Erased memory reads as all ones.
constexpr uint16_t kBlank = 0xFFFF;
constexpr uint32_t kMacResetMs = 1;

// Asks the handle and not the flags the caller gave, because Open can take the bit away.
bool IsUsedForTraffic(VEK_ADAPTER_HANDLE handle) {
    return (handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
}

// ---- Opening

VEK_STATUS MapRegisters(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    VEK_MAPPED_REGION& window = handle->Registers;
    window.PhysicalAddress = VekGetDeviceResourceAddress(device, 0, VEK_RESOURCE_MEMORY);
    // A window that is already mapped is kept. The result of the mapping is not needed, since the
    // address is still null if it failed.
    if (window.Address == nullptr && window.PhysicalAddress != 0) {
        (void)VekMapPhysicalAddress(&window.Address, window.PhysicalAddress, &MOXEL_WINDOW_BYTES);
    }
    if (window.Address == nullptr) {
        VekDebugPrint(VEK_TRACE_INIT, "Register set address is NULL. Cannot continue init\n");
        return VEK_ADAPTER_INITIALIZATION_FAILED;
    }
    VekDebugPrint(VEK_TRACE_INIT, "Hardware physical address: 0x%08x'%08x\n",
                  static_cast<uint32_t>(window.PhysicalAddress >> 32),
                  static_cast<uint32_t>(window.PhysicalAddress));
    handle->Auxiliary = {};
    return VEK_SUCCESS;
}

// One blank memory is enough. The values start at 0, so a read that fails without storing anything
// does not make the adapter look blank.
bool IsBlank(VEK_ADAPTER_HANDLE handle) {
    uint16_t flash = 0;
    uint16_t eeprom = 0;
    (void)VekReadFlash16(handle, kFlashProbeAddress, &flash);
    (void)VekReadEeprom16(handle, 0, &eeprom);
    return flash == kBlank || eeprom == kBlank;
}

// Leaves its partial work in place on failure, and _VekMoxelInitializeAdapter calls Close to undo
// it. PrivateData must be allocated before the call.
VEK_STATUS Open(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location,
                const VEK_DEVICE* device, VEK_INIT_FLAGS flags) {
    handle->MacType = _VekMoxelGetMacTypeFromIds(handle->Ids);
    if (handle->MacType == 0) return VEK_ADAPTER_INITIALIZATION_FAILED;
    if ((flags & VEK_INIT_PCI_COMMAND) != 0) (void)VekUpdatePciCommandRegister(&location, 1);
    const VEK_STATUS status = MapRegisters(handle, device);
    if (status != VEK_SUCCESS) return status;

    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    moxel->RegisterBase = handle->Registers.Address;
    moxel->Adapter = handle;
    VekInitializeSpinLock(&moxel->CompletionLock);
    moxel->DeviceId = handle->Ids.DeviceId;
    moxel->VendorId = handle->Ids.VendorId;
    moxel->SubsystemId = handle->Ids.SubsystemId;
    moxel->SubsystemVendorId = handle->Ids.SubsystemVendorId;
    moxel->RevisionId = handle->Ids.RevisionId;
    // Each port is a PCI function of its own, so the function number tells which port this handle
    // drives.
    moxel->Port = static_cast<uint8_t>(PciFunction(location.Slot));
    _VekMoxelFillFunctionTable(handle, flags);

    if ((flags & VEK_INIT_FLASH) != 0) _VekMoxelSetFlashPartInfo(handle);
    // The opening still succeeds, but start and reset then leave the traffic hardware alone.
    // `flags` keeps the bit, so later code has to ask handle->InitFlags.
    if (IsBlank(handle)) handle->InitFlags &= ~VEK_INIT_TRANSMIT_RECEIVE;
    if ((flags & VEK_INIT_SHADOW_RAM) != 0) (void)_VekMoxelInitializePhy(handle);

    moxel->TxQueueCount = moxel->RxQueueCount = 1;
    VekDebugPrint(VEK_TRACE_INIT, "Queue Counts: Tx = %d, Rx = %d\n", moxel->TxQueueCount,
                  moxel->RxQueueCount);
    _VekMoxelSetDefaultLinkSettings(handle, &handle->LinkSettings);
    // At most 2048 bytes, or less if the platform cannot give that much memory in one piece.
    handle->ReceiveSizeLimit = std::min(VekGetMaximumContiguousAllocationSize(), kLargestReceive);
    handle->MaxFrameSize = handle->ReceiveSizeLimit;
    return VEK_SUCCESS;
}

// Also cleans up after an Open that failed early, so the window may not be mapped yet. The null
// PrivateData makes a second release return at once.
void Close(VEK_ADAPTER_HANDLE handle) {
    VEK_MAPPED_REGION& window = handle->Registers;
    if (window.Address != nullptr) {
        (void)VekUnmapPhysicalAddress(window.Address, window.PhysicalAddress, MOXEL_WINDOW_BYTES);
    }
    window = {};
    VekFreeMemory(handle->PrivateData);
    handle->PrivateData = nullptr;
}

// ---- Start and reset

VEK_STATUS CreateQueues(VEK_ADAPTER_HANDLE handle) {
    const uint32_t port = _VekMoxelPort(handle);
    const uint32_t nic = _VekMoxelNicBaseId(handle);
    VEK_STATUS status = _VekMoxelCreateCqp(handle, port);
    if (status != VEK_SUCCESS) return status;
    status = _VekMoxelCreateCq(handle, port, port);
    if (status != VEK_SUCCESS) return status;
    _VekMoxelAcknowledgeCompletions(handle, port, MOXEL_CONTROL_CQ_ENTRIES);
    status = _VekMoxelCreateCeq(handle, port);
    if (status == VEK_SUCCESS) status = _VekMoxelCreateCq(handle, nic, port);
    if (status == VEK_SUCCESS) status = _VekMoxelCreateNicQp(handle, nic);
    return status;
}

// Begins with cleared records and destroys a half-made set on failure, so VekMoxelStartAdapter can
// simply call it a second time.
VEK_STATUS SetUpQueues(VEK_ADAPTER_HANDLE handle) {
    (void)_VekMoxelClearQueueRecords(handle);
    const VEK_STATUS status = CreateQueues(handle);
    if (status != VEK_SUCCESS) (void)_VekMoxelDestroyQueues(handle);
    return status;
}

// Clears nothing and sets one bit, 1 for port 0 and 2 for port 1, so the setting of the other port
// survives in the shared register.
void SetPortBit(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    _VekMoxelUpdateIndirect(handle, reg, 0, 1u << _VekMoxelPort(handle));
}

void ClearFilterMasks(VEK_ADAPTER_HANDLE handle) {
    for (const uint32_t reg : FILTER_MASKS) _VekMoxelWriteIndirect(handle, reg, 0);
}

void ProgramReceiveAddress(VEK_ADAPTER_HANDLE handle) {
    _VekMoxelWriteIndirect(handle, FILTER_CONTROL, FILTER_CONTROL_VALUE);
    SetPortBit(handle, FILTER_ENABLE);

    uint8_t bytes[6];
    // If the address cannot be read, the two address registers keep their content and the rest of
    // the filter is still set up.
    if (_VekMoxelReadAdapterMacAddress(handle, bytes) == VEK_SUCCESS) {
        uint64_t address = 0;
        // The first byte ends up highest. For 00:11:22:33:44:55 the low register gets 0x22334455
        // and the high one 0x0011 with the valid bit, 0x100011.
        for (const uint8_t byte : bytes) address = address << 8 | byte;
        _VekMoxelWriteIndirect(handle, RECEIVE_ADDRESS_LOW, static_cast<uint32_t>(address));
        _VekMoxelWriteIndirect(handle, RECEIVE_ADDRESS_HIGH,
                               static_cast<uint32_t>(address >> 32) | RECEIVE_ADDRESS_VALID);
    }

    SetPortBit(handle, FILTER_ADDRESS_ENABLE);
    _VekMoxelWriteIndirect(handle, FILTER_CONTROL, FILTER_CONTROL_VALUE);
    ClearFilterMasks(handle);
    SetPortBit(handle, FILTER_ENABLE);
    for (const uint32_t reg : FILTER_OPTIONS) SetPortBit(handle, reg);
    ClearFilterMasks(handle);
    SetPortBit(handle, FILTER_ENABLE);
}

void ReadStatusOfAllLanes(VEK_ADAPTER_HANDLE handle) {
    _VekMoxelReadIndirect(handle, MOXEL_LANE_STATUS);
    _VekMoxelReadIndirect(handle, MOXEL_LANE_STATUS + MOXEL_PORT_STRIDE);
}

}  // namespace

VEK_STATUS _VekMoxelInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                      VEK_ADAPTER_HANDLE* handle, uint32_t init_flags) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    if (handle == nullptr || device == nullptr) return VEK_INVALID_PARAMETER;
    // The handle comes in already made. This function fills its structure and does not allocate
    // it.
    VEK_ADAPTER_STRUCTURE* adapter = _VekHandleToStructurePtr(*handle);
    if (adapter == nullptr) return VEK_INVALID_HANDLE;
    adapter->PrivateData = VekAllocate<VEK_MOXEL_ADAPTER_INTERFACE>();
    if (adapter->PrivateData == nullptr) return VEK_ALLOCATION_FAILED;

    const VEK_STATUS status = Open(adapter, location, device, init_flags);
    // Unmaps the window and frees the private record, so a failed opening keeps neither.
    if (status != VEK_SUCCESS) Close(adapter);
    return status;
}

VEK_STATUS _VekMoxelReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    // No private record means that the adapter was never opened or has already been closed, and
    // there is nothing to undo.
    if (_VekMoxelInterface(handle) == nullptr) return VEK_SUCCESS;
    if (_VekMoxelInterface(handle)->LoopbackMode == VEK_LOOPBACK_PHY) {
        // It outlives the release, too, and the next program would only reach itself.
        handle->LinkSettings.LoopbackMode = VEK_LOOPBACK_NONE;
        (void)_VekMoxelSetLoopbackMode(handle, &handle->LinkSettings);
    }
    // Traffic is stopped before the queues go, and the MAC is reset after that.
    if (IsUsedForTraffic(handle) && handle->Started) {
        (void)_VekMoxelStopAdapter(handle);
        (void)_VekMoxelDestroyQueues(handle);
        handle->Started = 0;
        _VekMoxelResetMac(handle);
    }
    (void)_VekMoxelFreeQueueRecords(handle);
    // Has to be last: the steps above still need the registers and the private record that it
    // gives up.
    Close(handle);
    return VEK_SUCCESS;
}

// Does nothing for an adapter that is started already or not opened for packets, and reports
// success. Otherwise it creates the queues, then programs the receive address, and then hands out
// receive buffers.
VEK_STATUS VekMoxelStartAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!IsUsedForTraffic(handle) || handle->Started) return VEK_SUCCESS;
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    // Has to be asked before the records are allocated, since that is what fills Queues. It keeps
    // a restart from clearing statistics that are still being counted.
    const bool is_first = moxel->Queues == nullptr;
    VEK_STATUS status = _VekMoxelAllocateQueueRecords(handle);
    if (status != VEK_SUCCESS) return status;
    status = SetUpQueues(handle);
    // A program that died has left objects with the same numbers. The failure has destroyed them.
    if (status == VEK_INITIALIZATION_FAILED) status = SetUpQueues(handle);
    if (status != VEK_SUCCESS) return status;
    // No packet can come yet. An event of these commands that a lost request has left in the ring
    // would end every later wait for a transmit.
    VekKernelMemset(moxel->EventQueue->Ring, 0, moxel->EventQueue->Count * sizeof(uint64_t));
    moxel->TxQueueCount = moxel->RxQueueCount = 1;
    handle->Started = 1;

    ProgramReceiveAddress(handle);
    VekDebugPrint(VEK_TRACE_START,
                  "Setting up tx/rx resources and programming HW descriptor ring locations\n");
    _VekMoxelFillReceiveQueue(handle, 0);
    (void)_VekMoxelDrainEventQueue(handle);
    _VekMoxelAcknowledgeCompletions(handle, _VekMoxelNicBaseId(handle), MOXEL_NIC_CQ_ENTRIES);
    // What others have sent and received still stands in the counters.
    if (is_first) (void)_VekMoxelClearAdapterStatistics(handle);
    return VEK_SUCCESS;
}

// Switches off both units but leaves the queues and Started alone. Callers that want the queues
// gone destroy them afterwards.
VEK_STATUS _VekMoxelStopAdapter(VEK_ADAPTER_HANDLE handle) {
    (void)_VekMoxelSetTransmitUnit(handle, 0);
    (void)_VekMoxelSetReceiveUnit(handle, 0);
    return VEK_SUCCESS;
}

void _VekMoxelResetMac(VEK_ADAPTER_HANDLE handle) {
    (void)_VekMoxelIdentifyPhyOnce(handle);
    uint32_t reset = 0;
    // If the register cannot be read reliably it is not written either, as a wrong value would go
    // back into it. The lane and port resets below are done all the same.
    if (_VekReadConfirmedMacRegister32(handle, MOXEL_RESET, &reset) == VEK_SUCCESS) {
        if (_VekMoxelInterface(handle)->PhyType == MOXEL_PHY_SERDES) {
            reset = RESET_WITH_SERDES_PHY;
        } else {
            // If bits 16 to 23 read 0xFF, they become 0xCC when the field for both ports is set
            // and 0xEE when it is not. The other bits go back as read.
            reset &= GetBits(reset, RESET_BOTH_PORTS) ? RESET_KEPT_OF_BOTH_PORTS
                                                      : RESET_KEPT_OF_ONE_PORT;
        }
        _VekMoxelWrite(handle, MOXEL_RESET, reset);
    }

    // Unlike the other lane registers, this one is counted by port.
    const uint32_t control = _VekMoxelMacRegister(handle, LANE_CONTROL);
    // Raises the reset bit and lowers it again. The order matters, for the other way round would
    // leave the lanes in reset.
    for (const uint32_t level : {1, 0}) {
        _VekMoxelUpdateIndirect(handle, control, LANE_CONTROL_RESET, level);
    }
    _VekMoxelResetPort(handle);
    // Gives the port time to come out of its reset before the lane registers are read.
    VekDelayMilliseconds(kMacResetMs);
    ReadStatusOfAllLanes(handle);
}

void _VekMoxelSetupAfterReset(VEK_ADAPTER_HANDLE handle) {
    _VekMoxelWriteIndirect(handle, PORT_SETUP, 0x1'0001);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Reset register val %x\n",
                  _VekMoxelRead(handle, MOXEL_RESET));
    // With this PHY the drive setting is written for both ports, whichever one the handle belongs
    // to.
    if (_VekMoxelInterface(handle)->PhyType == MOXEL_PHY_SERDES) {
        _VekMoxelWriteIndirect(handle, LANE_DRIVE, 0xFF);
        _VekMoxelWriteIndirect(handle, LANE_DRIVE + MOXEL_PORT_STRIDE, 0xFF);
    }
    _VekMoxelWriteIndirect(handle, _VekMoxelLaneRegister(handle, LANE_SETUP), 0x1111'0000);
    for (const INDIRECT_WRITE& row : kMacSetup) {
        _VekMoxelWriteIndirect(handle, _VekMoxelMacRegister(handle, row.Register), row.Value);
    }
    for (const INDIRECT_WRITE& row : kControllerSetup) {
        _VekMoxelWriteIndirect(handle, row.Register, row.Value);
    }
}

// Stops traffic, destroys the queues, resets the MAC and starts again, so the status is that of
// the new start. An adapter not opened for packets is only stopped.
VEK_STATUS _VekMoxelResetAdapter(VEK_ADAPTER_HANDLE handle) {
    (void)VekStopAdapter(handle);
    if (!IsUsedForTraffic(handle)) return VEK_SUCCESS;
    const bool was_started = handle->Started;
    if (was_started) (void)_VekMoxelDestroyQueues(handle);
    // Must be cleared before the start at the end, which would otherwise take the adapter for
    // running and create no queues.
    handle->Started = 0;
    _VekMoxelResetMac(handle);

    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    // The controller setup and the PHY reset are for an adapter that was not running, or for a PHY
    // reset that somebody has asked for. A plain restart skips both.
    if (moxel->PhyResetPending == 1 || !was_started) {
        // The whole register has to match. In another state the setup is left out, but the PHY is
        // still reset.
        if (_VekMoxelReadIndirect(handle, PROCESSOR_STATE) == PROCESSOR_READY) {
            _VekMoxelSetupAfterReset(handle);
        }
        (void)_VekMoxelResetPhy(handle);
        moxel->PhyResetPending = 0;
    }
    ReadStatusOfAllLanes(handle);
    return VekStartAdapter(handle);
}

// Stores six bytes at `address`, and leaves them untouched on every failure. The signature is
// checked before the words are read, so an address from a damaged section is not handed out.
VEK_STATUS _VekMoxelReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint8_t* address) {
    if (kind != 0) return VEK_FEATURE_NOT_SUPPORTED;
    uint16_t words[MOXEL_MAC_ADDRESS_WORDS];
    uint32_t start = 0;
    // A section that cannot be found has no signature either.
    if (_VekMoxelFindSettings(handle, &start) != VEK_SUCCESS) return VEK_EEPROM_IMAGE_BAD;
    VEK_STATUS status = _VekMoxelVerifyEepromSignature(handle, MOXEL_SETTINGS_SECTION);
    if (status == VEK_SUCCESS) status = _VekMoxelReadMacAddressWords(handle, start, words);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t i = 0; i < MOXEL_MAC_ADDRESS_WORDS; ++i) {
        // The upper half of a word comes first: 0x1234 gives the bytes 0x12 and 0x34.
        address[2 * i] = static_cast<uint8_t>(words[i] >> 8);
        address[2 * i + 1] = static_cast<uint8_t>(words[i]);
    }
    // The EEPROM holds one address for the adapter. If it ends in 0x10, port 0 keeps that and port
    // 1 gets 0x11. The sum stays within this byte.
    address[5] = static_cast<uint8_t>(address[5] + _VekMoxelPort(handle));
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    return _VekMoxelReadMacAddressFromNvm(handle, 0, address);
}
