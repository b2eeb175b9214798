/*
 * Turns the ids of a PCI device into the driver's own MAC type and derives from that type, or from
 * the hardware code, the first values of the private area and the link settings. Each lookup fills
 * a short-lived lorvex_hw, lets the hardware code classify it and translates the answer; 0 means
 * not supported.
 */
#include "module3/lorvex_adapter.h"

#include "adapter.h"
#include "identity.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/module3.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

// False without memory for the structure that the hardware code works on.
bool LookUpMacType(const PCI_DEVICE& header, VEK_MAC_TYPE* type) {
    // On failure *type is not written, so a caller must give it a start value or look at the
    // result.
    lorvex_hw* hw = VekAllocate<lorvex_hw>();
    if (hw == nullptr) return false;
    hw->vendor_id = header.VendorId;
    hw->device_id = header.DeviceId;
    hw->subsystem_vendor_id = header.SubsystemVendorId;
    hw->subsystem_device_id = header.SubsystemId;
    hw->revision_id = header.RevisionId;
    *type = _VekLorvexGetMacTypeFromSharedCode(hw);
    VekFreeMemory(hw);
    return true;
}

}  // namespace

VEK_LORVEX_ADAPTER_INTERFACE* _VekLorvexInterface(VEK_ADAPTER_HANDLE handle) {
    return static_cast<VEK_LORVEX_ADAPTER_INTERFACE*>(handle->PrivateData);
}

// The same pointer as in _VekLorvexInterface, so lorvex_hw has to stay at the very start of the
// private area.
lorvex_hw* _VekLorvexHw(VEK_ADAPTER_HANDLE handle) {
    return static_cast<lorvex_hw*>(handle->PrivateData);
}

bool _VekLorvexIsDeviceSupported(const PCI_DEVICE* header) {
    return _VekLorvexGetMacTypeFromPci(header) != 0;
}

VEK_MAC_TYPE _VekLorvexGetMacTypeFromPci(const PCI_DEVICE* header) {
    VekTraceEntry();
    // Stays 0 if there is no memory, so such a device counts as unsupported.
    VEK_MAC_TYPE type = 0;
    LookUpMacType(*header, &type);
    return type;
}

VEK_MAC_TYPE _VekLorvexGetMacTypeFromSharedCode(lorvex_hw* hw) {
    VekTraceEntry();
    // Set first, so that a type left from an earlier use cannot be taken for the answer; the
    // status of the hardware code is dropped and only mac.type counts.
    hw->mac.type = lorvex_mac_none;
    if (hw->vendor_id != VEK_VENDOR_ID) return 0;
    (void)lorvex_set_mac_type(hw);
    switch (hw->mac.type) {
        case lorvex_mac_V128:
            return VEK_MAC_V128;
        case lorvex_mac_V129:
            return VEK_MAC_V129;
        case lorvex_mac_V344:
            return VEK_MAC_V344;
        case lorvex_mac_V345:
            return VEK_MAC_V345;
        case lorvex_mac_V345EM_x:
            return VEK_MAC_V345EM_X;
        case lorvex_mac_V345EM_a:
            return VEK_MAC_V345EM_A;
        case lorvex_mac_V129_vf:
        case lorvex_mac_V344_vf:
        case lorvex_mac_V345_vf:
        case lorvex_mac_V345EM_x_vf:
        case lorvex_mac_V345EM_a_vf:
            // The virtual functions of five MACs share one type.
            return VEK_MAC_LORVEX_VF;
        case lorvex_mac_none:
            break;
    }
    return 0;
}

// False for an unknown device as well as for lack of memory; only the latter is traced.
bool _VekLorvexSetAdapterMacType(VEK_ADAPTER_STRUCTURE* adapter) {
    if (LookUpMacType(_VekHeaderFromIds(adapter->Ids), &adapter->MacType))
        return adapter->MacType != 0;
    VekDebugPrint(VEK_TRACE_MEMORY, "lorvex_hw mem allocation failed!");
    return false;
}

bool _VekLorvexIsVfDeviceId(uint16_t device_id) {
    return device_id == VEK_DEVICE_V129_V1 || device_id == VEK_DEVICE_V129_V2 ||
           device_id == VEK_DEVICE_V344_V1 || device_id == VEK_DEVICE_V344_V2;
}

// On the first generation the FIFO sizes follow the queue counts, which must be set before: 8
// queues give 8192.
void _VekLorvexSetMemorySizes(VEK_LORVEX_ADAPTER_INTERFACE* area, VEK_MAC_TYPE type) {
    const bool first_generation = type == VEK_MAC_V128;
    area->TxPacketBufferSize = first_generation ? 0x5'0000 : 0x2'8000;
    // Relies on the numeric order of the VEK_MAC_ constants.
    area->RxPacketBufferSize = type < VEK_MAC_V344 ? 0x8'0000 : 0x6'0000;
    area->TxFifoMemorySize = first_generation ? area->TxQueueCount * 1024 : 0x1'4000;
    area->RxFifoMemorySize = first_generation ? area->RxQueueCount * 1024 : 0x870;
}

void _VekLorvexInitializeLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    // Start values that hold if the hardware code stores nothing, since its status is ignored.
    uint32_t speeds = 0;
    bool autoneg = false;
    (void)lorvex_get_link_capabilities(static_cast<lorvex_hw*>(VekGetModulePrivateData(handle)),
                                       &speeds, &autoneg);
    _VekLorvexInterface(handle)->DefaultSpeeds = speeds;
    settings->Size = sizeof *settings;
    settings->AutoNegEnabled = autoneg;
    // The speeds go either to the advertised or to the forced setting, and the other is marked
    // unused.
    settings->AutoNegAdvertisedSpeedDuplex = autoneg ? speeds : VEK_LINK_SETTING_UNUSED;
    settings->AutoNegAdvertisedFlowControl = 0;
    settings->ForcedSpeedDuplex = autoneg ? VEK_LINK_SETTING_UNUSED : speeds;
    settings->LoopbackMode = 0;
}
