#include "module3/phy/lorvex_phy_access.h"

#include "adapter.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"

namespace {

constexpr uint32_t kPlainDevice = 1;
constexpr uint32_t kAnalogBuses = 15;
constexpr uint32_t kLastSidebandTarget = 7;
constexpr uint32_t kLastSidebandAddress = 0xFFFF;
constexpr VEK_DEBUG_MASK kPhyTrace = VEK_TRACE_PHY_READ | VEK_TRACE_PHY_WRITE;

VEK_STATUS PhyResult(lorvex_status status) {
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : VEK_HARDWARE_FAILURE;
}

// Opening a port does not always ask for its PHY.
lorvex_hw* IdentifyPhy(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (hw->phy.id == 0) (void)lorvex_identify_phy(hw);
    return hw;
}

template <typename Access>
VEK_STATUS OnAnalogBus(VEK_ADAPTER_HANDLE handle, uint32_t bus, Access access) {
    if (handle->MacType == VEK_MAC_V128) return access();
    if (bus >= kAnalogBuses) return VEK_INVALID_PARAMETER;
    lorvex_hw* hw = _VekLorvexHw(handle);
    const lorvex_status taken = lorvex_acquire_swfw_semaphore(hw, LORVEX_RESOURCE_LINK_CONTROL);
    if (taken != LORVEX_SUCCESS) return _VekLorvexPassOn(taken);
    VEK_STATUS status =
        _VekLorvexWriteAnalogRegister8(handle, LORVEX_ANALOG_BUS_SELECT, static_cast<uint8_t>(bus));
    if (status == VEK_SUCCESS) status = access();
    lorvex_release_swfw_semaphore(hw, LORVEX_RESOURCE_LINK_CONTROL);
    return status;
}

bool IsOnSideband(uint32_t address, uint32_t target) {
    return target <= kLastSidebandTarget && address <= kLastSidebandAddress;
}

VEK_STATUS SidebandResult(lorvex_status status) {
    if (status == LORVEX_SUCCESS) return VEK_SUCCESS;
    return VekTraceFailure(VEK_MVRX_ACCESS_FAILED, VEK_TRACE_PHY_READ,
                           "Error reading from SB MVRX");
}

}  // namespace

uint32_t _VekLorvexGetPhyType(VEK_ADAPTER_HANDLE handle) { return VEK_MODULE_LORVEX; }

uint32_t _VekLorvexGetPhyAddress(VEK_ADAPTER_HANDLE handle) {
    const uint32_t address = _VekLorvexHw(handle)->phy.mdio_addr;
    // Without a PHY, a search would replace an address that was set.
    return address != 0 ? address : IdentifyPhy(handle)->phy.mdio_addr;
}

VEK_STATUS _VekLorvexSetPhyAddress(VEK_ADAPTER_HANDLE handle, uint32_t address) {
    // A larger number would spill into the operation code of every MDIO command.
    constexpr uint32_t kLastMdioAddress = 31;
    if (address > kLastMdioAddress) return VEK_INVALID_PARAMETER;
    IdentifyPhy(handle)->phy.mdio_addr = address;  // a later search would replace it
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    if (!_VekIsAdapterHandleValid(handle) || id == nullptr) return VEK_INVALID_PARAMETER;
    *id = IdentifyPhy(handle)->phy.id;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value) {
    return _VekLorvexReadPhyRegister16Ex(handle, kPlainDevice, reg, value);
}

VEK_STATUS _VekLorvexWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value) {
    return _VekLorvexWritePhyRegister16Ex(handle, kPlainDevice, reg, value);
}

VEK_STATUS _VekLorvexReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                         uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return PhyResult(lorvex_read_phy_reg(_VekLorvexHw(handle), reg, device, value));
}

VEK_STATUS _VekLorvexWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                          uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return PhyResult(lorvex_write_phy_reg(_VekLorvexHw(handle), reg, device, value));
}

VEK_STATUS _VekLorvexGetExternalPhyFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint16_t* version) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    lorvex_hw* hw = IdentifyPhy(handle);
    if (hw->phy.type != LORVEX_PHY_TNX && hw->phy.type != LORVEX_PHY_10GBASE_T) {
        return VEK_NOT_ENABLED;
    }
    return _VekLorvexPassOn(lorvex_get_phy_firmware_version(hw, version));
}

uint16_t _VekLorvexPhyRegister(VEK_ADAPTER_HANDLE handle, LORVEX_PHY_REGISTER reg) {
    uint16_t value = 0;
    const VEK_STATUS status = VekReadPhyRegister16Ex(handle, reg.Device, reg.Number, &value);
    return status == VEK_SUCCESS ? value : 0;
}

VEK_STATUS _VekLorvexChangePhyRegister(VEK_ADAPTER_HANDLE handle, LORVEX_PHY_REGISTER reg,
                                       uint16_t clear, uint16_t set) {
    uint16_t value = 0;
    const VEK_STATUS status = VekReadPhyRegister16Ex(handle, reg.Device, reg.Number, &value);
    if (status != VEK_SUCCESS) return status;
    return VekWritePhyRegister16Ex(handle, reg.Device, reg.Number, (value & ~clear) | set);
}

VEK_STATUS _VekLorvexAcquirePhyFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    return VekTraceFailure(VekAcquireFlashOwnership(handle, 1), kPhyTrace,
                           "ERROR: Failed to get NVM ownership (to arbitrate PHY flash access).\n");
}

VEK_STATUS _VekLorvexReleasePhyFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    return VekTraceFailure(
        VekReleaseFlashOwnership(handle), kPhyTrace,
        "ERROR: Failed to release NVM ownership (to arbitrate PHY flash access).\n");
}

VEK_STATUS _VekLorvexReadI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return _VekLorvexPassOn(lorvex_read_i2c_eeprom(_VekLorvexHw(handle), offset, value));
}

VEK_STATUS _VekLorvexWriteI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return _VekLorvexPassOn(lorvex_write_i2c_eeprom(_VekLorvexHw(handle), offset, value));
}

VEK_STATUS _VekLorvexReadI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t device_address,
                                 uint8_t* value) {
    return _VekLorvexPassOn(
        lorvex_read_i2c_byte(_VekLorvexHw(handle), offset, device_address, value));
}

VEK_STATUS _VekLorvexWriteI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t device_address,
                                  uint8_t value) {
    return _VekLorvexPassOn(
        lorvex_write_i2c_byte(_VekLorvexHw(handle), offset, device_address, value));
}

VEK_STATUS _VekLorvexReadI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value,
                                     uint8_t device_address) {
    return _VekLorvexPassOn(lorvex_read_link(_VekLorvexHw(handle), device_address, reg, value));
}

VEK_STATUS _VekLorvexWriteI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t value,
                                      uint8_t device_address) {
    return _VekLorvexPassOn(lorvex_write_link(_VekLorvexHw(handle), device_address, reg, value));
}

VEK_STATUS _VekLorvexReadAnalogRegister8(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle) || value == nullptr) return VEK_INVALID_PARAMETER;
    return _VekLorvexPassOn(lorvex_read_analog_reg8(_VekLorvexHw(handle), reg, value));
}

VEK_STATUS _VekLorvexWriteAnalogRegister8(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return _VekLorvexPassOn(lorvex_write_analog_reg8(_VekLorvexHw(handle), reg, value));
}

VEK_STATUS _VekLorvexReadI2CBlock(VEK_ADAPTER_HANDLE handle, uint32_t bus, uint32_t reg,
                                  uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle) || value == nullptr) return VEK_INVALID_PARAMETER;
    return OnAnalogBus(handle, bus, [&] {
        return _VekLorvexReadAnalogRegister8(handle, static_cast<uint8_t>(reg), value);
    });
}

VEK_STATUS _VekLorvexWriteI2CBlock(VEK_ADAPTER_HANDLE handle, uint32_t bus, uint32_t reg,
                                   uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return OnAnalogBus(handle, bus, [&] {
        return _VekLorvexWriteAnalogRegister8(handle, static_cast<uint8_t>(reg), value);
    });
}

VEK_STATUS _VekLorvexReadSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t address,
                                        uint32_t target, uint32_t* value) {
    if (!IsOnSideband(address, target) || value == nullptr) return VEK_INVALID_PARAMETER;
    return SidebandResult(lorvex_read_mvrx_sb_reg(_VekLorvexHw(handle), address, target, value));
}

VEK_STATUS _VekLorvexWriteSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t address,
                                         uint32_t target, uint32_t value) {
    if (!IsOnSideband(address, target)) return VEK_INVALID_PARAMETER;
    return SidebandResult(lorvex_write_mvrx_sb_reg(_VekLorvexHw(handle), address, target, value));
}
