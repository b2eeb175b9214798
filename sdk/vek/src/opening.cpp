// Opening an adapter through its family module, and releasing it.
#include "adapter.h"
#include "module_registry.h"
#include "vek/pci.h"
#include "winnt_wdm/library/adapter_os.h"

namespace {

constexpr VEK_LINK_SETTINGS kInitialLinkSettings = {
    .Size = sizeof(VEK_LINK_SETTINGS),
    .AutoNegEnabled = 0,
    .AutoNegAdvertisedSpeedDuplex = VEK_LINK_SETTING_UNUSED,
    .AutoNegAdvertisedFlowControl = 0,
    .ForcedSpeedDuplex = VEK_LINK_SETTING_UNUSED,
    .LoopbackMode = VEK_LINK_SETTING_UNUSED,
    .WaitForLink = 0,
    .Reserved = {},
};

VEK_STATUS RefuseDevice() {
    return VekTraceFailure(
        VEK_WRONG_MODULE_FOR_DEVICE, VEK_TRACE_INIT,
        "Returning Early. Device is not supported; returns VEK_WRONG_MODULE_FOR_DEVICE\n");
}

bool CompleteLocation(const VEK_DEVICE_LOCATION* given, VEK_DEVICE_LOCATION* location) {
    *location = *given;
    return VekIsOsDeviceLocation(given) ||
           VekFindFullDeviceLocation(given, location) == VEK_SUCCESS;
}

VEK_DEVICE ChooseDeviceRecord(const VEK_DEVICE_LOCATION& location, const void* record) {
    if (VekIsVekDevice(record)) {
        VekDebugPrint(VEK_TRACE_INIT, "VEK_DEVICE detected\n");
        return *static_cast<const VEK_DEVICE*>(record);
    }
    if (record == nullptr) {
        VekDebugPrint(VEK_TRACE_INIT, "DeviceInfo was NULL - read device from location.\n");
    } else {
        VekDebugPrint(VEK_TRACE_INIT, "PCI_DEVICE detected\n");
    }
    // Even a failure leaves the IDs; what a device without resources is good for, its family says.
    VEK_DEVICE device = {};
    (void)VekGetDeviceInformation(&location, &device);
    return device;
}

void PrepareStructure(VEK_ADAPTER_HANDLE adapter, const VEK_DEVICE& device, VEK_INIT_FLAGS flags) {
    adapter->InitFlags = flags;
    VekDebugPrint(VEK_TRACE_INIT, "InitFlags: 0x%08x\n", flags);
    adapter->Ids = {device.VendorId, device.DeviceId, device.SubsystemVendorId, device.SubsystemId,
                    device.RevisionId};
    adapter->LinkSettings = kInitialLinkSettings;
    VekInitializeSpinLock(&adapter->TransmitBuffers.Lock);
}

VEK_STATUS InitializeLayers(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device,
                            VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags, uint32_t module) {
    // A virtual function has no base driver to stop, and its port may well be in use.
    if (VekGetVirtualLocation(location).IsVirtual == 1) flags &= ~VEK_INIT_EXCLUSIVE;

    VEK_ADAPTER_HANDLE adapter = *handle;
    VEK_STATUS status = _VekInitializeAdapterOs(location, device, adapter, flags);
    if (status != VEK_SUCCESS) return status;
    status = _VekInitializeAdapterByModule(location, device, handle, flags, module);
    if (status == VEK_SUCCESS) return _VekPostInitializeAdapterOs(adapter);
    (void)_VekReleaseAdapterOs(adapter);
    return status;
}

VEK_STATUS Open(const VEK_DEVICE_LOCATION* given, const void* record, VEK_ADAPTER_HANDLE* handle,
                VEK_INIT_FLAGS flags) {
    if (handle != nullptr) *handle = nullptr;
    if (handle == nullptr || given == nullptr) {
        VekDebugPrint(VEK_TRACE_INIT, "Returning early, parameter invalid\n");
        return VEK_INVALID_PARAMETER;
    }
    if ((flags & VEK_INIT_TRANSMIT_RECEIVE) != 0 && VekIsDriverlessMode()) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Adapter cannot be initialized in Driverless Mode and with TX/RX enabled.\n");
        return VEK_DRIVER_CONNECTION_FAILED;
    }

    VEK_DEVICE_LOCATION location;
    if (!CompleteLocation(given, &location)) return RefuseDevice();
    VEK_DEVICE device = ChooseDeviceRecord(location, record);
    uint32_t module = 0;
    if (!_VekFindModuleForLocation(location, &module)) return RefuseDevice();

    const VEK_STATUS status = _VekAllocateAdapter(location, handle);
    if (status == VEK_NO_SLOT_AVAILABLE) {
        VekDebugPrint(
            VEK_TRACE_INIT,
            "Internal memory structures full, returning early code VEK_NO_SLOT_AVAILABLE\n");
    }
    if (status != VEK_SUCCESS) {
        (void)_VekReleaseAdapterOs(*handle);
        return status;
    }
    PrepareStructure(*handle, device, flags);
    return InitializeLayers(location, &device, handle, flags, module);
}

}  // namespace

VEK_STATUS VekInitializeAdapter(const VEK_DEVICE_LOCATION* location, const void* record,
                                VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    const VEK_STATUS status = Open(location, record, handle, flags);
    VekDebugPrint(VEK_TRACE_INIT, "VekInitializeAdapter returning %x\n", status);
    return status;
}

VEK_STATUS VekReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (void)CallSlot(handle->Table.ReleaseAdapter, handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Starting _VekReleaseAdapterOs\n");
    (void)_VekReleaseAdapterOs(handle);
    VekUninitializeSpinLock(&handle->TransmitBuffers.Lock);
    _VekFreeAdapter(handle);
    return VEK_SUCCESS;
}

VEK_STATUS VekMarkAdapterAvailable(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) {
        VekDebugPrintNoMask("Invalid Adapter Handle - Couldnt mark adapter\n");
        return VEK_INVALID_HANDLE;
    }
    return _VekMarkAdapterInUseOs(handle, handle->Location, false) ? VEK_SUCCESS
                                                                   : VEK_ADAPTER_IN_USE;
}

bool VekIsDriverlessMode() { return _VekIsDriverlessModeOs(); }
