// The public operations on the PHY and the I2C bus.
#include "adapter.h"

uint32_t VekGetPhyAddress(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_NO_PHY;
    return CallSlotOr(VEK_NO_PHY, handle->Table.GetPhyAddress, handle);
}

VEK_STATUS VekGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (id == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetPhyId, handle, id);
}

VEK_STATUS VekReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadPhyRegister16, handle, reg, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_READ, "Read PHY Register offset 0x%08x = 0x%04x\n", reg,
                      *value);
    } else {
        VekDebugPrint(VEK_TRACE_PHY_READ, "FAILED to read PHY Register offset 0x%08x\n", reg);
    }
    return status;
}

VEK_STATUS VekReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                  uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadPhyRegister16Ex, handle, page, reg, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_READ, "Read PHY Register page 0x%04x, offset 0x%08x = 0x%04x\n",
                      page, reg, *value);
    } else {
        VekDebugPrint(VEK_TRACE_PHY_READ,
                      "FAILED to read PHY Register page 0x%04x, offset 0x%08x\n", page, reg);
    }
    return status;
}

VEK_STATUS VekWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.WritePhyRegister16, handle, reg, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_WRITE, "Write PHY Register offset 0x%08x = 0x%04x\n", reg,
                      value);
    } else {
        VekDebugPrint(VEK_TRACE_PHY_WRITE, "FAILED to Write PHY Register offset 0x%08x\n", reg);
    }
    return status;
}

VEK_STATUS VekWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                   uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status =
        CallSlot(handle->Table.WritePhyRegister16Ex, handle, page, reg, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_WRITE,
                      "Write PHY Register page 0x%04x, offset 0x%08x = 0x%04x\n", page, reg, value);
    } else {
        VekDebugPrint(VEK_TRACE_PHY_WRITE,
                      "FAILED to Write PHY Register page 0x%04x, offset 0x%08x\n", page, reg);
    }
    return status;
}

VEK_STATUS VekReadMphyRegister(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadMphyRegister, handle, address, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_READ, "Read mPHY Register offset 0x%08x = 0x%04x\n", address,
                      *value);
    } else {
        VekDebugPrint(VEK_TRACE_PHY_READ, "FAILED to read mPHY Register offset 0x%08x\n", address);
    }
    return status;
}

VEK_STATUS VekWriteMphyRegister(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value,
                                uint8_t write_flag) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status =
        CallSlot(handle->Table.WriteMphyRegister, handle, address, value, write_flag);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_PHY_WRITE, "Write mPHY Register offset 0x%08x = 0x%04x\n", address,
                      value);
    } else {
        VekDebugPrint(VEK_TRACE_PHY_WRITE, "FAILED to Write mPHY Register offset 0x%08x\n",
                      address);
    }
    return status;
}

uint8_t VekFilterPhyRegisterValue(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return 1;
    return CallSlotOr(VEK_FLAG_NOT_KNOWN, handle->Table.FilterPhyRegisterValue, handle, reg, value);
}

VEK_STATUS VekGetExternalPhyFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint16_t* version) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (version == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetExternalPhyFirmwareVersion, handle, version);
}

VEK_STATUS VekReadI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadI2CEeprom8, handle, offset, value);
}

VEK_STATUS VekWriteI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteI2CEeprom8, handle, offset, value);
}

VEK_STATUS VekReadI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                          uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadI2CByte, handle, reg, device_address, value);
}

VEK_STATUS VekReadI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value,
                              uint8_t device_address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadI2CCombined, handle, reg, value, device_address);
}

VEK_STATUS VekReadI2CByteByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                                    uint8_t mdio_port, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadI2CByteByMdioPort, handle, reg, device_address, mdio_port,
                    value);
}

VEK_STATUS VekWriteI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                           uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteI2CByte, handle, reg, device_address, value);
}

VEK_STATUS VekWriteI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t value,
                               uint8_t device_address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteI2CCombined, handle, reg, value, device_address);
}

VEK_STATUS VekReadI2CBlock(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadI2CBlock, handle, page, reg, value);
}

VEK_STATUS VekWriteI2CBlock(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg, uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteI2CBlock, handle, page, reg, value);
}

VEK_STATUS VekSetMphyGbeMode(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekSetMphyGbeMode function\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SetMphyGbeMode, handle);
}

VEK_STATUS VekSetMphyQueltMode(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekSetMphyGbeMode function\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SetMphyQueltMode, handle);
}

VEK_STATUS VekSetMphyQueltLoopback(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekSetMphyGbeMode function\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SetMphyQueltLoopback, handle);
}

VEK_STATUS VekSetPhyAddress(VEK_ADAPTER_HANDLE handle, uint32_t address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetPhyAddress, handle, address);
}

uint32_t VekGetPhyType(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_NO_PHY;
    return CallSlotOr(VEK_NO_PHY, handle->Table.GetPhyType, handle);
}

VEK_STATUS VekResetExternalPhyLink(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ResetExternalPhyLink, handle);
}

VEK_STATUS VekGetPhyIdHighWord(VEK_ADAPTER_HANDLE handle, uint16_t* word) {
    if (!_VekIsAdapterHandleValid(handle) || word == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t id = 0;
    (void)VekGetPhyId(handle, &id);
    *word = static_cast<uint16_t>(id >> 16);
    return VEK_SUCCESS;
}
