// The first 256 bytes of configuration space, through the processor's address and data ports.
#include <cstring>

#include "pci/pci_support.h"
#include "vek/os.h"
#include "vek/pci.h"

namespace {

constexpr uint64_t ADDRESS_PORT = 0xCF8;
constexpr BIT_FIELD ADDRESS_ENABLE = Bits(31, 31);
constexpr BIT_FIELD ADDRESS_BUS = Bits(23, 16);
constexpr BIT_FIELD ADDRESS_DEVICE = Bits(15, 11);
constexpr BIT_FIELD ADDRESS_FUNCTION = Bits(10, 8);
constexpr BIT_FIELD ADDRESS_DWORD = Bits(7, 2);
constexpr uint64_t DATA_PORT = 0xCFC;  // and the three after it, a byte each

// More do not fit behind the header: a longer list runs in a circle.
constexpr uint32_t kMostCapabilities = 48;

// After a failure the data port still leads to whatever was selected before.
bool Select(uint32_t slot, uint32_t dword) {
    uint32_t address = PutBits(0u, ADDRESS_ENABLE, 1);
    address = PutBits(address, ADDRESS_BUS, PciBus(slot));
    address = PutBits(address, ADDRESS_DEVICE, PciDevice(slot));
    address = PutBits(address, ADDRESS_FUNCTION, PciFunction(slot));
    return VekWritePort32(ADDRESS_PORT, PutBits(address, ADDRESS_DWORD, dword));
}

bool WriteDataPort(uint32_t first_byte, uint32_t bytes, uint32_t value) {
    const uint64_t port = DATA_PORT + first_byte;
    if (bytes == 1) return VekWritePort8(port, static_cast<uint8_t>(value));
    if (bytes == 2) return VekWritePort16(port, static_cast<uint16_t>(value));
    return VekWritePort32(port, value);
}

}  // namespace

VEK_STATUS VekReadPciConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                              uint32_t* value) {
    if (!value || dword >= PCI_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    *value = PCI_ABSENT;
    if (!Select(location.Slot, dword)) return VEK_IO_FAILURE;
    *value = VekReadPort32(DATA_PORT);
    return VEK_SUCCESS;
}

VEK_STATUS VekReadPciConfigSpace(const VEK_DEVICE_LOCATION& location, void* copy, uint32_t dwords) {
    if (!copy || dwords == 0 || dwords > PCI_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    return _VekCopyConfigSpace(VekReadPciConfig32, location, copy, dwords);
}

VEK_STATUS _VekCopyConfigSpace(PCI_DWORD_READER* read, const VEK_DEVICE_LOCATION& location,
                               void* copy, uint32_t dwords) {
    std::memset(copy, 0, dwords * sizeof(uint32_t));
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t dword = 0; dword < dwords && status == VEK_SUCCESS; ++dword) {
        uint32_t value = 0;
        status = read(location, dword, &value);
        std::memcpy(static_cast<uint8_t*>(copy) + dword * sizeof value, &value, sizeof value);
    }
    _VekSubstituteIdsInConfigCopy(location, copy);
    return status;
}

VEK_STATUS VekReadPciConfig32Masked(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                    uint8_t byte_mask, uint32_t* value) {
    const VEK_STATUS status = VekReadPciConfig32(location, dword, value);
    if (status == VEK_SUCCESS) *value = KeepSelectedBytes(*value, byte_mask);
    return status;
}

VEK_STATUS VekWritePciConfig32Masked(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                     uint8_t byte_mask, uint32_t value) {
    if (dword >= PCI_CONFIG_DWORDS) return VEK_INVALID_PARAMETER;
    return WriteSelectedBytes(byte_mask, value, [&](uint32_t first, uint32_t bytes, uint32_t part) {
        const bool done = Select(location.Slot, dword) && WriteDataPort(first, bytes, part);
        return done ? VEK_SUCCESS : VEK_IO_FAILURE;
    });
}

VEK_STATUS VekWritePciConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                               uint32_t value) {
    return VekWritePciConfig32Masked(location, dword, PCI_BYTES_ALL, value);
}

VEK_STATUS VekWritePciConfig16(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                               uint16_t value) {
    if (offset % 4 == 0) {
        return VekWritePciConfig32Masked(location, offset / 4, PCI_BYTES_LOWER_HALF, value);
    }
    return VekWritePciConfig32Masked(location, offset / 4, PCI_BYTES_UPPER_HALF,
                                     uint32_t{value} << 16);
}

const uint8_t* VekFindPciCapabilityInBuffer(const void* copy, uint8_t id, uint32_t* offset) {
    if (!copy || id == 0) return nullptr;
    const auto* bytes = static_cast<const uint8_t*>(copy);
    if (!(bytes[offsetof(PCI_DEVICE, Status)] & PCI_STATUS_CAPABILITY_LIST)) return nullptr;

    uint8_t pointer = bytes[PCI_CAPABILITY_POINTER];
    for (uint32_t step = 0; step < kMostCapabilities && !IsEndOfCapabilities(pointer); ++step) {
        if (bytes[pointer] == id) {
            if (offset) *offset = pointer;
            return bytes + pointer;
        }
        pointer = bytes[pointer + 1];
    }
    return nullptr;
}

bool VekFindPciCapability(const VEK_DEVICE_LOCATION& location, uint8_t id, uint32_t* offset) {
    PCI_DEVICE copy;
    return VekReadPciConfigSpace(WithoutInstanceId(location), &copy, PCI_CONFIG_DWORDS) ==
               VEK_SUCCESS &&
           VekFindPciCapabilityInBuffer(&copy, id, offset);
}

bool VekIsPciXCapable(const VEK_DEVICE_LOCATION& location) {
    return VekFindPciCapability(location, PCI_CAPABILITY_PCI_X, nullptr);
}
