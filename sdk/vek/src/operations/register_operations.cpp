// The public operations on the controller's registers and internal memories.
#include <cstring>

#include "adapter.h"

namespace {

VEK_STATUS CheckAuxiliaryIndex(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    const uint32_t size = VekGetAuxiliaryRegionSize(handle);
    if (size == 0) return VEK_NOT_IMPLEMENTED;
    return index < size / sizeof(uint32_t) ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

bool IsInAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count) {
    uint32_t size = 0;
    if (VekGetAltRamSize(handle, &size) != VEK_SUCCESS) return false;
    return address < size && count <= size - address;
}

}  // namespace

// ---- Registers

VEK_STATUS VekSetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                      uint32_t flash_method) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetRegisterAccessMethod, handle, register_method, flash_method);
}

void* VekGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    return CallSlotOr(nullptr, handle->Table.GetRegisterBaseAddress, handle, physical_address);
}

VEK_STATUS VekReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadMacRegister32, handle, offset, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_MAC_READ, "Read  MAC Register offset 0x%08x = 0x%08x\n", offset,
                      *value);
    }
    return status;
}

VEK_STATUS VekReadMacRegister16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadMacRegister16, handle, offset, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_MAC_READ, "Read MAC Register (16-bit) offset 0x%08x = 0x%04x\n",
                      offset, *value);
    }
    return status;
}

VEK_STATUS VekReadMacRegister8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadMacRegister8, handle, offset, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_MAC_READ, "Read MAC Register (8-bit) offset 0x%08x = 0x%02x\n",
                      offset, *value);
    }
    return status;
}

VEK_STATUS VekWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.WriteMacRegister32, handle, offset, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_MAC_WRITE, "Write MAC Register offset 0x%08x = 0x%08x\n", offset,
                      value);
    }
    return status;
}

VEK_STATUS VekWriteMacRegister16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.WriteMacRegister16, handle, offset, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_MAC_WRITE, "Write MAC Register (16-bit) offset 0x%08x = 0x%04x\n",
                      offset, value);
    }
    return status;
}

VEK_STATUS VekWriteMacRegister8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.WriteMacRegister8, handle, offset, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_MAC_WRITE, "Write MAC Register (8-bit) offset 0x%08x = 0x%02x\n",
                      offset, value);
    }
    return status;
}

uint64_t VekGetIoBaseAddress(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetIoBaseAddress, handle);
}

VEK_STATUS VekReadAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CheckAuxiliaryIndex(handle, index);
    if (status != VEK_SUCCESS) return status;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadAuxiliaryRegister32, handle, index, value);
}

VEK_STATUS VekWriteAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CheckAuxiliaryIndex(handle, index);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.WriteAuxiliaryRegister32, handle, index, value);
}

uint32_t VekGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetAuxiliaryRegionSize, handle);
}

VEK_STATUS VekWriteIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteIndirectRegister, handle, reg, value);
}

VEK_STATUS VekReadIndirectRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadIndirectRegister, handle, reg, value);
}

uint8_t VekTestCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.TestCsrAccessViaPciIo, handle);
}

VEK_STATUS VekReadSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t port,
                                 uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status =
        VekIsSidebandAccessSupported(handle)
            ? CallSlot(handle->Table.ReadSbMvrxRegister, handle, reg, port, value)
            : VEK_FEATURE_NOT_SUPPORTED;
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_READ, "Read SB MVRX Register offset 0x%08x = 0x%08x\n", reg,
                      *value);
    } else {
        VekDebugPrint(VEK_TRACE_PHY_READ, "FAILED to read SB MVRX Register offset 0x%08x\n", reg);
    }
    return status;
}

VEK_STATUS VekWriteSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t port,
                                  uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status =
        VekIsSidebandAccessSupported(handle)
            ? CallSlot(handle->Table.WriteSbMvrxRegister, handle, reg, port, value)
            : VEK_FEATURE_NOT_SUPPORTED;
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_WRITE, "Written SB MVRX Register offset 0x%08x = 0x%08x\n", reg,
                      value);
    } else {
        VekDebugPrint(VEK_TRACE_PHY_WRITE, "FAILED to write SB MVRX Register offset 0x%08x\n", reg);
    }
    return status;
}

// ---- PCI capabilities

VEK_STATUS VekGetMsixInformation(VEK_ADAPTER_HANDLE handle, uint32_t* vectors,
                                 uint64_t* table_address, uint32_t* table_offset,
                                 uint32_t* capability_offset, uint8_t* found) {
    if (vectors == nullptr || table_address == nullptr || table_offset == nullptr ||
        capability_offset == nullptr || found == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (handle->Table.GetMsixInformation == nullptr) {
        *table_address = *vectors = *table_offset = *capability_offset = *found = 0;
        return VEK_NOT_IMPLEMENTED;
    }
    return handle->Table.GetMsixInformation(handle, vectors, table_address, table_offset,
                                            capability_offset, found);
}

VEK_STATUS VekGetMsiCapability(VEK_ADAPTER_HANDLE handle, uint32_t* capability_offset,
                               uint8_t* found) {
    if (capability_offset == nullptr || found == nullptr) return VEK_INVALID_PARAMETER;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->Table.GetMsiCapability == nullptr) {
        *capability_offset = *found = 0;
        return VEK_NOT_IMPLEMENTED;
    }
    return handle->Table.GetMsiCapability(handle, capability_offset, found);
}

VEK_STATUS VekGetPciExpressInfo(VEK_ADAPTER_HANDLE handle, VEK_PCI_EXPRESS_INFO* information) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (information == nullptr) return VEK_INVALID_PARAMETER;
    memset(information, 0, sizeof *information);
    return CallSlot(handle->Table.GetPciExpressInfo, handle, information);
}

VEK_STATUS VekReadPciConfig(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadPciConfig, handle, value);
}

// ---- Packet buffer

uint32_t VekGetPacketBufferSize(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetPacketBufferSize, handle);
}

VEK_STATUS VekReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadPacketBufferMemory, handle, index, value);
}

VEK_STATUS VekWritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WritePacketBufferMemory, handle, index, value);
}

VEK_STATUS VekReadFifoMemory(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t index,
                             uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadFifoMemory, handle, region, index, value);
}

VEK_STATUS VekGetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t* start,
                                   uint32_t* end) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (start == nullptr || end == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetPacketBufferRange, handle, region, start, end);
}

uint32_t VekGetPacketBufferTotal(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetPacketBufferTotal, handle);
}

VEK_STATUS VekGetPacketBufferBounds(VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint32_t* start,
                                    uint32_t* end) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (start == nullptr || end == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetPacketBufferBounds, handle, transmit, start, end);
}

VEK_STATUS VekReadPacketBufferDword(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    if (value == nullptr) return VEK_SUCCESS;
    return CallSlot(handle->Table.ReadPacketBufferDword, handle, index, value);
}

// ---- Alternate RAM

VEK_STATUS VekReadAltRam32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value) {
    VekDebugPrint(VEK_TRACE_MAC_READ, "Enter VekReadAltRam32 function, Address: %x\n", address);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (!IsInAltRam(handle, address, 1)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadAltRam32, handle, address, value);
}

VEK_STATUS VekWriteAltRam32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value) {
    VekDebugPrint(VEK_TRACE_MAC_WRITE, "Enter VekWriteAltRam32 function, Address: %x, Value: %x\n",
                  address, value);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (!IsInAltRam(handle, address, 1)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteAltRam32, handle, address, value);
}

VEK_STATUS VekReadAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                         uint32_t* buffer) {
    VekDebugPrint(VEK_TRACE_MAC_READ, "Enter VekReadAltRam function, Address: %x, BufferSize: %x\n",
                  address, count);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (!IsInAltRam(handle, address, count) || buffer == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadAltRam, handle, address, count, buffer);
}

VEK_STATUS VekWriteAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                          uint32_t* buffer) {
    VekDebugPrint(VEK_TRACE_MAC_WRITE,
                  "Enter VekWriteAltRam function, Address: %x, BufferSize: %x\n", address, count);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (!IsInAltRam(handle, address, count) || buffer == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteAltRam, handle, address, count, buffer);
}

VEK_STATUS VekGetAltRamSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (size == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetAltRamSize, handle, size);
}
