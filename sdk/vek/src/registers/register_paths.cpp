// Ways to an adapter's registers that several families share.
#include "registers/register_paths.h"

#include "adapter.h"
#include "vek/pci_express.h"

namespace {

// Works only between the opening and closing writes of OpenAccessAndClose: the register is chosen
// by the address dword, and offset serves the message alone.
VEK_STATUS ReadData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    const VEK_STATUS status =
        VekReadPciExpressConfig32(handle->Location, handle->ConfigWindow.DataDword, value);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_MAC_READ, "Reading the CSR register #%08X value failed (#%08X)\n",
                      offset, status);
    }
    return status;
}

// Takes the value by pointer only to fit MoveData; it is read and not changed.
VEK_STATUS WriteData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    const VEK_STATUS status =
        VekWritePciExpressConfig32(handle->Location, handle->ConfigWindow.DataDword, *value);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_MAC_WRITE,
                      "Setting new value for the CSR register #%08X failed (#%08X)\n", offset,
                      status);
    }
    return status;
}

// Holds all that differs between reading and writing, so that both share one order of opening,
// moving and closing.
struct WINDOW_DIRECTION {
    VEK_STATUS (*MoveData)(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
    VEK_DEBUG_MASK Category;
    const char* ClosingFailed;
};

constexpr WINDOW_DIRECTION kReading = {ReadData, VEK_TRACE_MAC_READ,
                                       "Clearing PCI I/O enable flag failed"};
constexpr WINDOW_DIRECTION kWriting = {WriteData, VEK_TRACE_MAC_WRITE,
                                       "Clearing PCI I/O enable flag flaied"};

// Needs the window's lock held, because the address dword is shared by all accesses of the
// adapter. With a mask of 0x8000'0000, a write to 0x124 puts 0x8000'0124 into the address dword,
// the value into the data dword, and then 0x124 into the address dword again. If the first write
// fails, the data dword is left alone, as it might still lead to another register.
VEK_STATUS OpenAccessAndClose(VEK_ADAPTER_HANDLE handle, const WINDOW_DIRECTION& direction,
                              uint32_t offset, uint32_t* value) {
    const VEK_DEVICE_LOCATION& location = handle->Location;
    const VEK_CONFIG_WINDOW& window = handle->ConfigWindow;

    const VEK_STATUS opened =
        VekWritePciExpressConfig32(location, window.AddressDword, offset | window.EnableMask);
    if (opened != VEK_SUCCESS) {
        VekDebugPrint(direction.Category,
                      "Setting address for the CSR register #%08X failed (#%08X)\n", offset,
                      opened);
        return opened;
    }

    // A failure is kept and not returned at once, since the window has to be closed in either
    // case.
    const VEK_STATUS accessed = direction.MoveData(handle, offset, value);

    const VEK_STATUS closed =
        VekWritePciExpressConfig32(location, window.AddressDword, offset & ~window.EnableMask);
    if (closed != VEK_SUCCESS) {
        VekDebugPrint(direction.Category, "%s (#%08X)\n", direction.ClosingFailed, closed);
    }
    // A closing that failed counts too, even when the value has already been moved.
    return VekFirstFailure(accessed, closed);
}

// A zero in one of the three fields means that the window was not described. Dword 0 of PCI
// configuration space holds the vendor and device IDs, so it cannot be a window register. The
// check comes before the lock, which may not have been set up either.
VEK_STATUS AccessThroughWindow(VEK_ADAPTER_HANDLE handle, const WINDOW_DIRECTION& direction,
                               uint32_t offset, uint32_t* value) {
    // Must stay a reference: a lock in a copy would keep nobody out.
    VEK_CONFIG_WINDOW& window = handle->ConfigWindow;
    if (window.AddressDword == 0 || window.DataDword == 0 || window.EnableMask == 0) {
        VekDebugPrint(direction.Category, "Improper PCI I/O registers configuration\n");
        return VEK_INVALID_PARAMETER;
    }
    // Held from opening to closing. Otherwise a second caller could change the address between the
    // two steps, and the data would go to its register.
    VekAcquireSpinLock(&window.Lock);
    const VEK_STATUS status = OpenAccessAndClose(handle, direction, offset, value);
    VekReleaseSpinLock(&window.Lock);
    return status;
}

// The index counts dwords, not bytes: index 3 is byte offset 0xC. The region has to be mapped and
// the index has to lie inside it.
uint32_t* AuxiliaryDword(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    return static_cast<uint32_t*>(handle->Auxiliary.Address) + index;
}

// Only the low five bits of reg are used, so a larger number cannot run into the page: page 2 with
// register 0x25 gives 2 * 32 + 5 = 0x45.
uint32_t PagedRegister(uint32_t page, uint32_t reg) {
    constexpr uint32_t kRegistersPerPage = 32;
    return page * kRegistersPerPage + reg % kRegistersPerPage;
}

}  // namespace

VEK_STATUS _VekReadMacRegister32ThroughConfig(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                              uint32_t* value) {
    return AccessThroughWindow(handle, kReading, offset, value);
}

VEK_STATUS _VekWriteMacRegister32ThroughConfig(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                               uint32_t value) {
    return AccessThroughWindow(handle, kWriting, offset, &value);
}

// A failed read gives 0, which the caller cannot tell from a register that holds 0.
uint32_t _VekReadMacRegister32Value(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    uint32_t value = 0;
    return VekReadMacRegister32(handle, offset, &value) == VEK_SUCCESS ? value : 0;
}

// Two separate reads, the low dword first. With 1 at offset and 2 at offset + 4 the result is
// 0x2'0000'0001. A half that cannot be read counts as 0 and does not spoil the other.
uint64_t _VekReadMacRegister64Value(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    const uint64_t low = _VekReadMacRegister32Value(handle, offset);
    const uint64_t high = _VekReadMacRegister32Value(handle, offset + sizeof(uint32_t));
    return high << 32 | low;
}

VEK_STATUS _VekReadAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value) {
    if (handle->Auxiliary.Address == nullptr) return VEK_NOT_ENABLED;
    *value = VekReadMappedRegister32(AuxiliaryDword(handle, index));
    return VEK_SUCCESS;
}

VEK_STATUS _VekWriteAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value) {
    if (handle->Auxiliary.Address == nullptr) return VEK_NOT_ENABLED;
    // Only a result of 1 counts as written.
    const bool written = VekWriteMappedRegister32(AuxiliaryDword(handle, index), value) == 1;
    return written ? VEK_SUCCESS : VEK_IO_FAILURE;
}

VEK_STATUS _VekGenericReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                          uint16_t* value) {
    return VekReadPhyRegister16(handle, PagedRegister(page, reg), value);
}

VEK_STATUS _VekGenericWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                           uint16_t value) {
    return VekWritePhyRegister16(handle, PagedRegister(page, reg), value);
}
