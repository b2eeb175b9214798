// Device records: the way to one, what they tell, and their form as a configuration header.
#include <algorithm>
#include <cstring>
#include <span>

#include "module_registry.h"
#include "pci/pci_support.h"
#include "vek/pci.h"

namespace {

std::span<const VEK_DEVICE_RESOURCE> ResourcesOf(const VEK_DEVICE& device) {
    return {device.Resources, std::min(+device.ResourceCount, +PCI_BASE_ADDRESS_COUNT)};
}

VEK_STATUS FillRecord(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device) {
    const VEK_VIRTUAL_LOCATION function = VekGetVirtualLocation(location);
    if (!function.IsVirtual) return _VekFillDeviceStructure(&location, device);
    if (function.Module == 0) return _VekModule0GetVirtualDeviceInfo(location, device);
    if (function.Module == 3) return _VekModule3GetVirtualDeviceInfo(location, device);
    return VEK_INVALID_PARAMETER;
}

void ResourcesFromBaseAddresses(const PCI_DEVICE& header, VEK_DEVICE* device) {
    for (uint32_t i = 0; i < PCI_BASE_ADDRESS_COUNT; ++i) {
        const uint32_t value = header.BaseAddresses[i];
        if (value == 0 && i != 0) continue;
        if (value & PCI_BASE_ADDRESS_IS_IO) {
            _VekAppendDeviceResource(device, VEK_RESOURCE_IO, value & ~PCI_BASE_ADDRESS_IO_FLAGS);
            continue;
        }
        uint64_t base = value & ~PCI_BASE_ADDRESS_MEMORY_FLAGS;
        if (i % 2 == 0 && (value & PCI_BASE_ADDRESS_WIDTH) == PCI_BASE_ADDRESS_64_BIT) {
            base |= uint64_t{header.BaseAddresses[++i]} << 32;
        }
        _VekAppendDeviceResource(device, VEK_RESOURCE_MEMORY, base);
    }
}

// One base above 4 GB makes every resource take two registers.
void BaseAddressesFromResources(std::span<const VEK_DEVICE_RESOURCE> resources,
                                PCI_DEVICE* header) {
    const bool wide = std::ranges::any_of(resources, [](const VEK_DEVICE_RESOURCE& resource) {
        return resource.Kind != VEK_RESOURCE_NONE && resource.Base > UINT32_MAX;
    });
    uint32_t next = 0;
    const auto append = [&](uint64_t value) {
        if (next < PCI_BASE_ADDRESS_COUNT) {
            header->BaseAddresses[next++] = static_cast<uint32_t>(value);
        }
    };
    for (const VEK_DEVICE_RESOURCE& resource : resources) {
        if (next == PCI_BASE_ADDRESS_COUNT) return;
        if (resource.Kind == VEK_RESOURCE_MEMORY) {
            header->Command |= PCI_COMMAND_MEMORY_SPACE;
            append(resource.Base | (wide ? PCI_BASE_ADDRESS_64_BIT : 0));
            if (wide) append(resource.Base >> 32);
        } else if (resource.Kind == VEK_RESOURCE_IO) {
            header->Command |= PCI_COMMAND_IO_SPACE;
            append(resource.Base | PCI_BASE_ADDRESS_IS_IO);
            if (wide) append(0);
        } else {
            append(0);
        }
    }
}

}  // namespace

VEK_STATUS VekGetDeviceInformation(const VEK_DEVICE_LOCATION* location, VEK_DEVICE* device) {
    if (!location || !device) return VEK_INVALID_PARAMETER;
    const VEK_DEVICE_LOCATION wanted = *location;  // it may be the one inside *device
    const VEK_STATUS status = FillRecord(wanted, device);
    _VekSubstituteIdsInRecord(wanted, device);
    return status;
}

void _VekAppendDeviceResource(VEK_DEVICE* device, uint32_t kind, uint64_t base) {
    if (device->ResourceCount >= PCI_BASE_ADDRESS_COUNT) return;
    device->Resources[device->ResourceCount++] = {kind, base};
}

VEK_STATUS _VekFillDeviceFromConfigSpace(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device) {
    PCI_DEVICE header;
    const VEK_STATUS status = VekReadPciConfigSpace(location, &header, PCI_HEADER_DWORDS);
    if (status != VEK_SUCCESS) return status;

    *device = {};
    device->Marker = VEK_DEVICE_MARKER;
    device->VendorId = header.VendorId;
    device->DeviceId = header.DeviceId;
    device->SubsystemId = header.SubsystemId;
    device->SubsystemVendorId = header.SubsystemVendorId;
    device->RevisionId = header.RevisionId;
    device->Class = header.BaseClass;
    device->Subclass = header.Subclass;
    device->InterruptPresent = 1;
    device->InterruptLine = header.InterruptLine | header.InterruptPin << 8 |
                            header.MinimumGrant << 16 | uint32_t{header.MaximumLatency} << 24;
    device->Location = location;
    ResourcesFromBaseAddresses(header, device);
    return VEK_SUCCESS;
}

bool VekIsVekDevice(const void* record) {
    return record && std::memcmp(record, &VEK_DEVICE_MARKER, sizeof VEK_DEVICE_MARKER) == 0;
}

VEK_STATUS VekConvertVekDeviceToPciDevice(const VEK_DEVICE* device, PCI_DEVICE* header) {
    if (!VekIsVekDevice(device) || !header) return VEK_INVALID_PARAMETER;
    *header = {};
    header->VendorId = device->VendorId;
    header->DeviceId = device->DeviceId;
    header->Command = PCI_COMMAND_BUS_MASTER;
    header->RevisionId = device->RevisionId;
    header->Subclass = device->Subclass;
    header->BaseClass = static_cast<uint8_t>(device->Class);
    header->SubsystemVendorId = device->SubsystemVendorId;
    header->SubsystemId = device->SubsystemId;
    if (device->InterruptPresent) {
        header->InterruptLine = static_cast<uint8_t>(device->InterruptLine);
    }
    BaseAddressesFromResources(ResourcesOf(*device), header);
    return VEK_SUCCESS;
}

uint64_t VekGetDeviceResourceAddress(const VEK_DEVICE* device, uint32_t n, uint32_t kind) {
    if (!VekIsVekDevice(device)) return 0;
    for (const VEK_DEVICE_RESOURCE& resource : ResourcesOf(*device)) {
        if (resource.Kind == kind && n-- == 0) return resource.Base;
    }
    return 0;
}

VEK_STATUS VekGetDeviceLocationFromRecord(const VEK_DEVICE* device, VEK_DEVICE_LOCATION* location) {
    if (!device || !location) return VEK_INVALID_PARAMETER;
    if (!VekIsVekDevice(device)) return VEK_NOT_A_PCI_SLOT;
    *location = device->Location;
    return VEK_SUCCESS;
}
