#include "module0/virtual/k30x_virtual_devices.h"

#include <algorithm>

#include "identity.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/module0.h"
#include "module0/traffic/k30x_traffic_registers.h"
#include "module0/traffic/k30x_units.h"
#include "pci/pci_services.h"
#include "vek/pci.h"
#include "vek/pci_express.h"
#include "vek/pci_ids.h"

namespace {

// Dwords of the port's configuration space.
constexpr uint32_t FLASH_BAR = PCI_BASE_ADDRESS_DWORD + 1;
constexpr uint32_t IOV_HEADER = 88;
constexpr BIT_FIELD IOV_HEADER_ID = Bits(15, 0);
constexpr uint32_t IOV_CAPABILITY_ID = 0x10;
constexpr uint32_t IOV_CONTROL = 90;
constexpr uint32_t IOV_CONTROL_MEMORY_AND_ROUTING = 0x18;
constexpr uint32_t IOV_CONTROL_ENABLE = 0x01;
constexpr uint32_t IOV_LIMITS = 91;
constexpr BIT_FIELD IOV_LIMITS_TOTAL = Bits(31, 16);
constexpr uint32_t IOV_NUMBER = 92;
constexpr BIT_FIELD IOV_NUMBER_ENABLED = Bits(3, 0);
constexpr uint32_t IOV_ROUTING = 93;
constexpr BIT_FIELD IOV_ROUTING_STRIDE = Bits(31, 16);
constexpr BIT_FIELD IOV_ROUTING_FIRST_OFFSET = Bits(15, 0);
constexpr uint32_t IOV_PAGE_SIZE = 96;  // in 4 KB
constexpr uint32_t IOV_REGISTER_BAR = 97;
constexpr uint32_t IOV_VECTOR_BAR = 100;
constexpr uint32_t IOV_BAR_FLAGS = 0x7;

// Of a virtual function's slot word.
constexpr BIT_FIELD SLOT_PORT = Bits(15, 15);
constexpr BIT_FIELD SLOT_VIRTUAL_DEVICE = Bits(14, 8);
constexpr uint32_t kFirstVirtualDevice = 16;
constexpr uint32_t kVirtualDeviceStride = 2;

constexpr uint32_t PCIE_CONTROL_FOR_VIRTUAL_FUNCTIONS = 0x1;
constexpr uint32_t CTRL_EXT_PORT_RESET_DONE = 0x4000;
constexpr uint32_t ADDRESS_FIRST_POOL = 0x4'0000;  // in the high word

constexpr uint32_t kPools = 8;
constexpr uint32_t kPoolAddresses = 16;
constexpr uint32_t kFlashBytesPerFunction = 0x1'0000;
constexpr uint32_t kNetworkClass = 2;
constexpr uint32_t kEnableMs = 5;

uint64_t PageBytes(uint32_t page_size) {
    return std::max<uint64_t>(uint64_t{page_size} * 4096, K30X_VIRTUAL_WINDOW_SIZE);
}

// ---- On and off; `config` is the configuration space as it was before

void WriteConfig(VEK_ADAPTER_HANDLE handle, uint32_t dword, uint32_t value) {
    (void)VekWritePciExpressConfig32(handle->Location, dword, value);
}

// Through the window the port would reach registers of the virtual functions.
void LeaveFlashWindow(VEK_FLASH_INFO& flash) {
    if (flash.FlashWindow != nullptr) {
        (void)VekUnmapPhysicalAddress(flash.FlashWindow, flash.FlashBarAddress, flash.FlashSize);
    }
    flash.FlashWindow = nullptr;
    flash.FlashBarAddress = 0;
}

VEK_STATUS ChangeNumber(VEK_ADAPTER_HANDLE handle, const uint32_t* config, uint32_t count) {
    // While some are on, they have the window already.
    const uint32_t base = config[FLASH_BAR] != 0 ? config[FLASH_BAR] : config[IOV_REGISTER_BAR];
    if ((base & ~PCI_BASE_ADDRESS_MEMORY_FLAGS) == 0) return VEK_RESOURCE_UNAVAILABLE;
    LeaveFlashWindow(handle->Flash);
    WriteConfig(handle, IOV_REGISTER_BAR, base);
    WriteConfig(handle, IOV_VECTOR_BAR,
                static_cast<uint32_t>(base + count * PageBytes(config[IOV_PAGE_SIZE])));
    WriteConfig(handle, FLASH_BAR, 0);
    WriteConfig(handle, IOV_NUMBER, PutBits(config[IOV_NUMBER], IOV_NUMBER_ENABLED, count));
    const uint32_t control = config[IOV_CONTROL] | IOV_CONTROL_MEMORY_AND_ROUTING;
    WriteConfig(handle, IOV_CONTROL, control);
    VekDelayMilliseconds(kEnableMs);
    WriteConfig(handle, IOV_CONTROL, control | IOV_CONTROL_ENABLE);
    return VEK_SUCCESS;
}

void PreparePools(VEK_ADAPTER_HANDLE handle) {
    _VekK30xInterface(handle)->HasFunctions = true;
    const uint32_t mode = GetBits(_VekReadMacRegister32Value(handle, K30X_MRQC), K30X_MRQC_MODE);
    _VekK30xWriteRegister(handle, K30X_MRQC, mode | K30X_MRQC_POOLS);
    uint8_t own[6] = {};
    (void)VekReadAdapterMacAddress(handle, own);
    for (uint32_t entry = 0; entry < kPoolAddresses; ++entry) {
        const uint32_t pool = entry % kPools;
        uint8_t address[6] = {};
        (void)_VekDeriveMacAddress(own, pool, address);
        (void)VekWriteReceiveAddressEntry(handle, address, entry);
        _VekK30xSetBits(handle, DOVRA_RECEIVE_ADDRESSES + 8 * entry + 4,
                        ADDRESS_FIRST_POOL << pool);
    }
    _VekK30xSetBits(handle, DOVRA_PCIE_CONTROL, PCIE_CONTROL_FOR_VIRTUAL_FUNCTIONS);
    _VekK30xSetBits(handle, DOVRA_CTRL_EXT, CTRL_EXT_PORT_RESET_DONE);
}

VEK_STATUS Enable(VEK_ADAPTER_HANDLE handle, const uint32_t* config, uint32_t count) {
    if (count != GetBits(config[IOV_NUMBER], IOV_NUMBER_ENABLED)) {
        const VEK_STATUS status = ChangeNumber(handle, config, count);
        if (status != VEK_SUCCESS) return status;
    }
    PreparePools(handle);
    return VEK_SUCCESS;
}

VEK_STATUS Disable(VEK_ADAPTER_HANDLE handle, const uint32_t* config) {
    // Another handle may have switched them off.
    _VekK30xInterface(handle)->HasFunctions = false;
    if ((config[IOV_CONTROL] & IOV_CONTROL_ENABLE) == 0) return VEK_SUCCESS;
    WriteConfig(handle, IOV_CONTROL, config[IOV_CONTROL] & ~IOV_CONTROL_ENABLE);
    WriteConfig(handle, IOV_NUMBER, PutBits(config[IOV_NUMBER], IOV_NUMBER_ENABLED, 0));
    WriteConfig(handle, FLASH_BAR, config[IOV_REGISTER_BAR]);
    // The next access to the flash maps it.
    handle->Flash.FlashBarAddress = config[IOV_REGISTER_BAR] & ~PCI_BASE_ADDRESS_MEMORY_FLAGS;
    // In pools the port would miss broadcasts.
    _VekK30xClearBits(handle, K30X_MRQC, PutBits(0u, K30X_MRQC_MODE, MaxBits(K30X_MRQC_MODE)));
    _VekK30xWidenReceiveUnit(handle);
    return VEK_SUCCESS;
}

// ---- Locations and device records

VEK_DEVICE_LOCATION LocationOf(uint32_t port_slot, uint32_t routing, uint32_t index) {
    const uint32_t device = GetBits(routing, IOV_ROUTING_FIRST_OFFSET) / PCI_FUNCTIONS_PER_DEVICE +
                            index * GetBits(routing, IOV_ROUTING_STRIDE);
    VEK_DEVICE_LOCATION location = LocationOfSlot(PutBits(
        PutBits(port_slot, SLOT_VIRTUAL_DEVICE, device), SLOT_PORT, PciFunction(port_slot)));
    _VekMarkVirtualLocation(&location, port_slot, VEK_MODULE_K30X);
    return location;
}

// A window that is made of a failed read would be somebody else's memory.
VEK_STATUS FindWindows(const VEK_DEVICE_LOCATION& port, uint32_t index, VEK_DEVICE* device) {
    VEK_STATUS status = VEK_SUCCESS;
    const auto read = [&](uint32_t dword) {
        uint32_t value = 0;
        status = VekFirstFailure(status, VekReadPciExpressConfig32(port, dword, &value));
        return value;
    };
    const uint64_t offset = PageBytes(read(IOV_PAGE_SIZE)) * index;
    const uint32_t registers = read(IOV_REGISTER_BAR) & ~IOV_BAR_FLAGS;
    const uint32_t vectors = read(IOV_VECTOR_BAR) & ~IOV_BAR_FLAGS;
    if (status != VEK_SUCCESS) return status;
    device->ResourceCount = 2;
    device->Resources[0] = {VEK_RESOURCE_MEMORY, registers + offset};
    device->Resources[1] = {VEK_RESOURCE_MEMORY, vectors + 2 * offset};
    return VEK_SUCCESS;
}

struct PORT_RECORDS {
    VEK_DEVICE Device;
    PCI_DEVICE Header;
    dovra_hw Hw;
};

VEK_STATUS Describe(const VEK_DEVICE_LOCATION& location, PORT_RECORDS* port, VEK_DEVICE* device) {
    const VEK_VIRTUAL_LOCATION function = VekGetVirtualLocation(location);
    const uint32_t index = _VekK30xVirtualIndexOf(location);
    if (function.IsVirtual != 1 || index > K30X_LAST_VIRTUAL_INDEX) return VEK_INVALID_PCI_SLOT;
    *device = {};

    VEK_DEVICE_LOCATION port_location = {};
    VEK_STATUS status = VekGetDeviceLocationFromPciExpressSlot(function.ParentSlot, &port_location);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_PCI,
                               "VekGetDeviceLocationFromPciExpressSlot failed 0x%08x\n", status);
    }
    const VEK_DEVICE& parent = port->Device;
    status = VekGetDeviceInformation(&port_location, &port->Device);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_PCI,
                               "VekGetDeviceInformation for parent device failed 0x%08x\n", status);
    }
    port->Header = _VekHeaderFromIds({parent.VendorId, parent.DeviceId, parent.SubsystemVendorId,
                                      parent.SubsystemId, parent.RevisionId});
    if (_VekK30xGetMacIdFromPci(&port->Header, &port->Hw) != K30X_K366) {
        return VekTraceFailure(VEK_INVALID_PCI_SLOT, VEK_TRACE_PCI,
                               "Couldn't find a matching MAC type for the parent device: 0x%04x\n",
                               parent.DeviceId);
    }

    device->Marker = VEK_DEVICE_MARKER;
    device->VendorId = parent.VendorId;
    device->DeviceId = VEK_DEVICE_K366_V1;
    device->SubsystemId = parent.SubsystemId;
    device->SubsystemVendorId = parent.SubsystemVendorId;
    device->RevisionId = parent.RevisionId;
    device->Class = kNetworkClass;
    device->Subclass = parent.Subclass;
    device->Location = location;
    return FindWindows(port_location, index, device);
}

}  // namespace

uint32_t _VekK30xGetNumOfSupportedVfs(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType != K30X_K366) return 0;
    uint32_t limits = 0;
    if (VekReadPciExpressConfig32(handle->Location, IOV_LIMITS, &limits) != VEK_SUCCESS) limits = 0;
    const uint32_t room = VekGetEepromFlashSize(handle) / kFlashBytesPerFunction;
    if (room == 0) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      " _VekK30xGetNumOfSupportedVfs: Flash did not have any memory for VFs.");
    }
    return std::min(room, GetBits(limits, IOV_LIMITS_TOTAL));
}

VEK_STATUS _VekK30xEnableVirtualDevices(VEK_ADAPTER_HANDLE handle, uint32_t count, uint8_t enable) {
    uint32_t* config = VekAllocate<uint32_t>(PCI_EXPRESS_CONFIG_DWORDS);
    if (config == nullptr) return VEK_ALLOCATION_FAILED;
    (void)VekReadPciExpressConfigBytes(handle->Location, 0, PCI_EXPRESS_CONFIG_BYTES, config);
    VekDebugPrint(VEK_TRACE_PCI,
                  "_VekK30xEnableVirtualDevices: Extended PCIe IOV Capability ID: 0x%8.8x\n",
                  config[IOV_HEADER]);
    VEK_STATUS status = VEK_SUCCESS;
    if (GetBits(config[IOV_HEADER], IOV_HEADER_ID) == IOV_CAPABILITY_ID) {
        status = enable ? Enable(handle, config, count) : Disable(handle, config);
    }
    VekFreeMemory(config);
    return status;
}

VEK_STATUS _VekK30xGetVirtualDeviceInfo(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* locations,
                                        uint32_t* count) {
    const uint32_t room = *count;
    uint32_t number = 0;
    VEK_STATUS status = VekReadPciExpressConfig32(handle->Location, IOV_NUMBER, &number);
    *count = status == VEK_SUCCESS ? GetBits(number, IOV_NUMBER_ENABLED) : 0;
    if (locations == nullptr || room < *count) return VekFirstFailure(status, VEK_NOT_ENOUGH_SPACE);
    for (uint32_t index = 0; index < *count && status == VEK_SUCCESS; ++index) {
        uint32_t routing = 0;
        status = VekReadPciExpressConfig32(handle->Location, IOV_ROUTING, &routing);
        locations[index] = LocationOf(handle->Location.Slot, routing, index);
    }
    return status;
}

bool _VekK30xIsVirtualDevice(const VEK_DEVICE_LOCATION* location) {
    return VekIsOsDeviceLocation(location) && VekGetVirtualLocation(*location).IsVirtual == 1;
}

uint32_t _VekK30xVirtualIndexOf(const VEK_DEVICE_LOCATION& location) {
    return (GetBits(location.Slot, SLOT_VIRTUAL_DEVICE) - kFirstVirtualDevice) /
           kVirtualDeviceStride;
}

VEK_STATUS _VekK30xGetVirtualDeviceInformation(VEK_DEVICE_LOCATION location, VEK_DEVICE* device) {
    PORT_RECORDS* port = VekAllocate<PORT_RECORDS>();
    if (port == nullptr) return VEK_ALLOCATION_FAILED;
    const VEK_STATUS status = Describe(location, port, device);
    VekFreeMemory(port);
    return status;
}

bool _VekK30xIsVirtualizationMacType(const VEK_DEVICE_IDS* ids) {
    dovra_hw* hw = VekAllocate<dovra_hw>();
    if (hw == nullptr) return false;
    hw->device_id = ids->DeviceId;
    hw->revision_id = ids->RevisionId;
    hw->vendor_id = ids->VendorId;
    hw->subsystem_device_id = ids->SubsystemId;
    hw->subsystem_vendor_id = ids->SubsystemVendorId;
    (void)dovra_set_mac_type(hw);
    const bool is_late = hw->mac.type >= dovra_K366;
    VekFreeMemory(hw);
    return is_late;
}
