#include "vek/pci_express.h"

#include "pci/pci_support.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "winnt_wdm/library/driver_requests.h"

namespace {

constexpr BIT_FIELD WINDOW_BUS = Bits(27, 20);
constexpr BIT_FIELD WINDOW_DEVICE = Bits(19, 15);
constexpr BIT_FIELD WINDOW_FUNCTION = Bits(14, 12);

constexpr uint32_t kMostCapabilities = 1024;  // a longer list runs in a circle

bool driver_serves_config = true;
uint32_t window_base = 0;  // 0: not found yet

// Whether the driver has done the access.
bool NoteDriverAnswer(VEK_STATUS status) {
    if (status == VEK_DRIVER_CALL_FAILED) driver_serves_config = false;
    return status == VEK_SUCCESS;
}

bool IsInsideConfigSpace(uint32_t offset, uint32_t count) {
    return offset < PCI_EXPRESS_CONFIG_BYTES && count <= PCI_EXPRESS_CONFIG_BYTES - offset;
}

// What one copy moves: a root complex may refuse any other access to the window than single dwords.
uint32_t WindowStep(uint32_t offset, uint32_t count) {
    return offset % 4 == 0 && count % 4 == 0 ? 4 : count;
}

// Calls copy(mapped window, its physical address). `trace` precedes the mapping, unless null.
template <typename COPY>
VEK_STATUS WithWindow(const VEK_DEVICE_LOCATION& location, const char* trace, COPY copy) {
    uint32_t physical = 0;
    VEK_STATUS status = _VekGetPciExpressConfigAddress(&location, &physical);
    if (status != VEK_SUCCESS) return status;
    if (trace) VekDebugPrint(VEK_TRACE_PCI, "%s\n", trace);

    void* window = nullptr;
    status = VekMapPhysicalAddress(&window, physical, &PCI_EXPRESS_CONFIG_BYTES);
    if (status != VEK_SUCCESS) return status;
    copy(static_cast<uint8_t*>(window), physical);
    (void)VekUnmapPhysicalAddress(window, physical, PCI_EXPRESS_CONFIG_BYTES);
    return VEK_SUCCESS;
}

VEK_STATUS ReadConfigByte(const VEK_DEVICE_LOCATION& location, uint32_t offset, uint8_t* byte) {
    uint32_t value = 0;
    const VEK_STATUS status = VekReadPciExpressConfig32(location, offset / 4, &value);
    *byte = ByteOfDword(value, offset % 4);
    return status;
}

}  // namespace

void _VekResetPciExpressRoute() {
    driver_serves_config = true;
    window_base = 0;
}

VEK_STATUS _VekGetPciExpressConfigAddress(const VEK_DEVICE_LOCATION* location, uint32_t* address) {
    if (!location || !address) return VEK_INVALID_PARAMETER;
    if (window_base != 0) {
        VekDebugPrint(VEK_TRACE_PCI, "Mcfg ACPI table Base Address was already found = %X\n",
                      window_base);
    } else {
        window_base = _VekGetMcfgBaseAddress();
        if (window_base == 0) {
            VekDebugPrint(VEK_TRACE_PCI, "Mcfg ACPI table not found\n");
            return VEK_ACPI_TABLE_NOT_FOUND;
        }
        VekDebugPrint(VEK_TRACE_PCI, "Mcfg ACPI table Base Address = %X\n", window_base);
    }
    uint32_t offset = PutBits(0u, WINDOW_BUS, PciBus(location->Slot));
    offset = PutBits(offset, WINDOW_DEVICE, PciDevice(location->Slot));
    *address = window_base | PutBits(offset, WINDOW_FUNCTION, PciFunction(location->Slot));
    VekDebugPrint(VEK_TRACE_PCI, "PCI-E Base Address for current adapter = %X\n", *address);
    return VEK_SUCCESS;
}

VEK_STATUS VekGetPciExpressBaseAddress(uint32_t* address) {
    const VEK_DEVICE_LOCATION first = LocationOfSlot(0);
    return _VekGetPciExpressConfigAddress(&first, address);
}

VEK_STATUS VekReadPciExConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                uint32_t* value) {
    if (!value || dword >= PCI_EXPRESS_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    return WithWindow(location, __func__, [&](uint8_t* window, uint32_t) {
        VekKernelToUserMemcpy(value, window + 4 * dword, sizeof *value);
    });
}

VEK_STATUS VekWritePciExConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                 uint32_t value) {
    if (dword >= PCI_EXPRESS_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    const uint32_t offset = 4 * dword;
    return WithWindow(location, nullptr, [&](uint8_t* window, uint32_t physical) {
        VekDebugPrint(VEK_TRACE_PCI,
                      "PCI-E write 0x%08x to DWORD 0x%04x, Phys: 0x%08x - PCI-E Base: 0x%08x, "
                      "PCI-E Byte Offset: 0x%08x\n",
                      value, dword, physical + offset, physical, offset);
        VekUserToKernelMemcpy(window + offset, &value, sizeof value);
    });
}

VEK_STATUS VekReadPciExConfigspace(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                   uint32_t count, void* buffer) {
    VekDebugPrint(VEK_TRACE_PCI, " FUNC: VekReadPciExConfigspace\n");
    if (!buffer || !IsInsideConfigSpace(offset, count)) return VEK_INVALID_PARAMETER;
    const uint32_t step = WindowStep(offset, count);
    return WithWindow(location, nullptr, [&](uint8_t* window, uint32_t) {
        for (uint32_t done = 0; done < count; done += step) {
            VekKernelToUserMemcpy(static_cast<uint8_t*>(buffer) + done, window + offset + done,
                                  step);
        }
    });
}

VEK_STATUS VekWritePCiExConfigSpace(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                    uint32_t count, const void* buffer) {
    if (!buffer || !IsInsideConfigSpace(offset, count)) return VEK_INVALID_PARAMETER;
    const uint32_t step = WindowStep(offset, count);
    return WithWindow(location, __func__, [&](uint8_t* window, uint32_t) {
        for (uint32_t done = 0; done < count; done += step) {
            VekUserToKernelMemcpy(window + offset + done,
                                  static_cast<const uint8_t*>(buffer) + done, step);
        }
    });
}

VEK_STATUS VekReadPciExpressConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                     uint32_t* value) {
    if (!value || dword >= PCI_EXPRESS_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    *value = PCI_ABSENT;
    if (driver_serves_config &&
        NoteDriverAnswer(_VekIoctlReadPciConfig32(location, dword, value))) {
        return VEK_SUCCESS;
    }
    return VekReadPciExConfig32(location, dword, value);
}

VEK_STATUS VekWritePciExpressConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                      uint32_t value) {
    if (dword >= PCI_EXPRESS_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    if (driver_serves_config &&
        NoteDriverAnswer(_VekIoctlWritePciConfig32(location, dword, value))) {
        return VEK_SUCCESS;
    }
    return VekWritePciExConfig32(location, dword, value);
}

VEK_STATUS VekReadPciExpressConfigSpace(const VEK_DEVICE_LOCATION& location, void* copy,
                                        uint32_t dwords) {
    if (!copy || dwords == 0 || dwords > PCI_EXPRESS_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    return _VekCopyConfigSpace(VekReadPciExpressConfig32, location, copy, dwords);
}

VEK_STATUS VekReadPciExpressConfig32Masked(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                           uint8_t byte_mask, uint32_t* value) {
    const VEK_STATUS status = VekReadPciExpressConfig32(location, dword, value);
    if (status == VEK_SUCCESS) *value = KeepSelectedBytes(*value, byte_mask);
    return status;
}

VEK_STATUS VekWritePciExpressConfig32Masked(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                            uint8_t byte_mask, uint32_t value) {
    if (dword >= PCI_EXPRESS_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    return WriteSelectedBytes(byte_mask, value, [&](uint32_t first, uint32_t bytes, uint32_t part) {
        if (bytes == 4) return VekWritePciExpressConfig32(location, dword, part);
        return VekWritePCiExConfigSpace(location, 4 * dword + first, bytes, &part);
    });
}

VEK_STATUS VekWritePciExpressConfig16(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                      uint16_t value) {
    return VekWritePCiExConfigSpace(location, offset, sizeof value, &value);
}

VEK_STATUS VekWritePciExpressConfig8(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                     uint8_t value) {
    return VekWritePCiExConfigSpace(location, offset, sizeof value, &value);
}

VEK_STATUS VekReadPciExpressConfigBytes(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                        uint32_t count, void* buffer) {
    return VekReadPciExConfigspace(location, offset, count, buffer);
}

VEK_STATUS VekWritePciExpressConfigBytes(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                         uint32_t count, const void* buffer) {
    return VekWritePCiExConfigSpace(location, offset, count, buffer);
}

VEK_STATUS VekFindPciCapabilityOffset(const VEK_DEVICE_LOCATION& location, uint8_t id,
                                      uint32_t* offset) {
    const VEK_DEVICE_LOCATION function = WithoutInstanceId(location);
    uint32_t pointer_place = PCI_CAPABILITY_POINTER;
    for (uint32_t step = 0; step < kMostCapabilities; ++step) {
        uint8_t pointer = 0;
        VEK_STATUS status = ReadConfigByte(function, pointer_place, &pointer);
        if (status != VEK_SUCCESS) return status;
        if (IsEndOfCapabilities(pointer)) break;

        uint8_t present_id = 0;
        status = ReadConfigByte(function, pointer, &present_id);
        if (status != VEK_SUCCESS) return status;
        if (present_id == id) {
            if (offset) *offset = pointer;
            return VEK_SUCCESS;
        }
        pointer_place = pointer + 1;
    }
    return VEK_PCI_CAPABILITY_NOT_FOUND;
}

VEK_STATUS VekCheckPciExpressCapability(const VEK_DEVICE_LOCATION& location) {
    return VekFindPciCapabilityOffset(location, PCI_CAPABILITY_PCI_EXPRESS, nullptr);
}
