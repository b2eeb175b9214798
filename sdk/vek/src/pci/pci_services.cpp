// An adapter as a PCI function: configuration space, DMA memory and interrupts.
#include "pci/pci_services.h"

#include <atomic>

#include "adapter.h"
#include "vek/pci.h"
#include "vek/pci_express.h"
#include "winnt_wdm/library/adapter_os.h"

namespace {

// The dword behind the header of the MSI-X capability.
constexpr BIT_FIELD MSI_X_TABLE_BAR = Bits(2, 0);  // the rest is the table's offset

// So that a loop of allocations names its place only once.
std::atomic<uint32_t> last_traced_line;

using CONFIG_SPACE = uint32_t[PCI_EXPRESS_CONFIG_DWORDS];

// A failed read matters only when the capability is not in the part that was read.
VEK_STATUS FindCapability(VEK_ADAPTER_HANDLE handle, uint8_t id, CONFIG_SPACE& space,
                          uint32_t* offset, uint8_t* found) {
    const VEK_STATUS status =
        VekReadPciExpressConfigSpace(handle->Location, space, PCI_EXPRESS_CONFIG_DWORDS);
    *offset = 0;
    *found = VekFindPciCapabilityInBuffer(space, id, offset) != nullptr;
    return *found ? VEK_SUCCESS : status;
}

uint64_t BaseAddress(const CONFIG_SPACE& space, uint32_t number) {
    const uint32_t* bar = &space[PCI_BASE_ADDRESS_DWORD + number];
    if ((bar[0] & PCI_BASE_ADDRESS_WIDTH) == 0) return bar[0];
    return uint64_t{bar[1]} << 32 | bar[0];
}

}  // namespace

// ---- Configuration space

uint16_t VekGetPciVendorId(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, uint64_t* io_base) {
    const auto port =
        static_cast<uint16_t>(VekGetDeviceResourceAddress(device, 0, VEK_RESOURCE_IO));
    if (io_base != nullptr) *io_base = port;
    return port;
}

VEK_STATUS VekUpdatePciCommandRegister(const VEK_DEVICE_LOCATION* location, uint8_t enable_io) {
    if (location == nullptr) return VEK_INVALID_PARAMETER;
    // The other half of the dword is the status register, whose bits a write would clear.
    uint32_t command = 0;
    // A lost request for the data reads as 0, so 0 is believed only the second time.
    for (int reads = 0; reads < 2 && command == 0; ++reads) {
        const VEK_STATUS status =
            VekReadPciConfig32Masked(*location, PCI_COMMAND_DWORD, PCI_BYTES_LOWER_HALF, &command);
        if (status != VEK_SUCCESS) return status;
    }

    uint32_t wanted = command | PCI_COMMAND_MEMORY_SPACE | PCI_COMMAND_BUS_MASTER;
    if (enable_io == 1) wanted |= PCI_COMMAND_IO_SPACE;
    if (wanted == command) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_INIT, "Updating PCI command register to %04X.\n", wanted);
    return VekWritePciConfig32Masked(*location, PCI_COMMAND_DWORD, PCI_BYTES_LOWER_HALF, wanted);
}

uint16_t _VekReadPciConfig16(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint8_t bytes[2] = {};
    if (VekReadPciExpressConfigBytes(handle->Location, offset, sizeof bytes, bytes) !=
        VEK_SUCCESS) {
        return 0;
    }
    return static_cast<uint16_t>(bytes[1] << 8 | bytes[0]);
}

VEK_STATUS _VekWritePciConfig16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return VekWritePciExpressConfig16(handle->Location, offset, value);
}

VEK_STATUS _VekGenericGetMsiCapability(VEK_ADAPTER_HANDLE handle, uint32_t* capability_offset,
                                       uint8_t* found) {
    CONFIG_SPACE space = {};
    return FindCapability(handle, PCI_CAPABILITY_MSI, space, capability_offset, found);
}

VEK_STATUS _VekGenericGetMsixInformation(VEK_ADAPTER_HANDLE handle, uint32_t* vectors,
                                         uint64_t* table_address, uint32_t* table_offset,
                                         uint32_t* capability_offset, uint8_t* found) {
    *table_address = *table_offset = *vectors = 0;
    CONFIG_SPACE space = {};
    const VEK_STATUS status =
        FindCapability(handle, PCI_CAPABILITY_MSI_X, space, capability_offset, found);
    if (!*found) return status;

    const uint32_t table = space[*capability_offset / sizeof(uint32_t) + 1];
    *table_address = BaseAddress(space, GetBits(table, MSI_X_TABLE_BAR));
    *table_offset = PutBits(table, MSI_X_TABLE_BAR, 0);
    *vectors = VekGetOffloadCapabilities(handle);
    return VEK_SUCCESS;
}

// ---- DMA memory

void* VekAllocateDeviceDmaMemory(VEK_ADAPTER_HANDLE handle, uint32_t size, uint32_t alignment,
                                 uint64_t* physical_address, const char* file, uint32_t line) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    if (last_traced_line.exchange(line, std::memory_order_relaxed) != line) {
        VekDebugPrint(VEK_TRACE_MEMORY,
                      "Device DMA memory allocation called from file %s line %d\n", file, line);
    }

    uint64_t physical = 0;
    void* memory = _VekAllocateDmaMemoryOs(handle, size, alignment, &physical);
    if (physical_address != nullptr) *physical_address = physical;
    if (memory == nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Allocation failed\n");
        return nullptr;
    }
    VekDebugPrint(VEK_TRACE_MEMORY,
                  "Physical: 0x%08x'%08x, Virtual: 0x%p, bytes: %d, Alignment: %d\n",
                  static_cast<uint32_t>(physical >> 32), static_cast<uint32_t>(physical), memory,
                  size, alignment);
    return memory;
}

void VekFreeDeviceDmaMemory(VEK_ADAPTER_HANDLE handle, void* memory, const char* file,
                            uint32_t line) {
    if (handle == nullptr || memory == nullptr) return;
    VekDebugPrint(VEK_TRACE_MEMORY, "File %s, Line %d, Freeing virtual address %p\n", file, line,
                  memory);
    _VekFreeDmaMemoryOs(handle, memory);
}

// ---- Interrupts

VEK_STATUS VekInitializeInterrupts(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return _VekInitializeInterruptsOs(handle);
}

VEK_STATUS VekUninitializeInterrupts(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return _VekUninitializeInterruptsOs(handle);
}

bool VekHasInterruptOccurred(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) && _VekHasInterruptOccurredOs(handle);
}
