// Which devices are host interfaces of a switch, and their MAC types.
#include "adapter.h"
#include "module6/hardware/jorsk_hw.h"
#include "module6/module6.h"
#include "vek/device.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

jorsk_mac_type TypeOf(uint16_t id) {
    if (id == VEK_DEVICE_JOR64_H1 || id == VEK_DEVICE_JOR64_H2 || id == VEK_DEVICE_JOR64_H3)
        return jorsk_mac_physical;
    return id == VEK_DEVICE_JOR64_V1 ? jorsk_mac_virtual : jorsk_mac_none;
}

VEK_MAC_TYPE LookUpMacType(jorsk_hw* hw) {
    return jorsk_set_mac_type(hw) == JORSK_SUCCESS ? VekMakeMacType(VEK_MODULE_JORSK, hw->mac.type)
                                                   : 0;
}

}  // namespace

jorsk_status jorsk_set_mac_type(jorsk_hw* hw) {
    VekTraceEntry();
    if (hw->vendor_id != VEK_VENDOR_ID) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Unsupported vendor id: %x\n\n", __func__,
                      hw->vendor_id);
        return JORSK_FAIL_UNKNOWN_DEVICE;
    }

    jorsk_status status = JORSK_SUCCESS;
    if (const jorsk_mac_type type = TypeOf(hw->device_id); type != jorsk_mac_none) {
        hw->mac.type = type;
    } else {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Unsupported device id: %x\n\n", __func__,
                      hw->device_id);
        status = JORSK_FAIL_UNKNOWN_DEVICE;
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: jorsk_set_mac_type found mac: %d, returns: %d\n",
                  __func__, hw->mac.type, status);
    return status;
}

void _VekJorskCopyIds(jorsk_hw* hw, const VEK_DEVICE_IDS& ids) {
    hw->device_id = ids.DeviceId;
    hw->vendor_id = ids.VendorId;
    hw->subsystem_device_id = ids.SubsystemId;
    hw->subsystem_vendor_id = ids.SubsystemVendorId;
    hw->revision_id = ids.RevisionId;
}

VEK_MAC_TYPE _VekJorskGetMacTypeFromSharedCode(jorsk_hw* hw) {
    hw->mac.type = jorsk_mac_none;
    return hw->vendor_id == VEK_VENDOR_ID ? LookUpMacType(hw) : 0;
}

bool _VekJorskIsDeviceSupported(const PCI_DEVICE* header) {
    return _VekJorskGetMacTypeFromPci(header) != 0;
}

VEK_MAC_TYPE _VekJorskGetMacTypeFromPci(const PCI_DEVICE* header) {
    jorsk_hw hw = {};
    _VekJorskCopyIds(&hw, {header->VendorId, header->DeviceId, header->SubsystemVendorId,
                           header->SubsystemId, header->RevisionId});
    return LookUpMacType(&hw);
}

bool _VekJorskSetMacTypeFromDeviceIds(VEK_ADAPTER_STRUCTURE* adapter) {
    jorsk_hw* hw = VekAllocate<jorsk_hw>();
    if (hw == nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "jorsk_hw mem allocation failed!");
        return false;
    }
    _VekJorskCopyIds(hw, adapter->Ids);
    adapter->MacType = _VekJorskGetMacTypeFromSharedCode(hw);
    VekFreeMemory(hw);
    return adapter->MacType != 0;
}
