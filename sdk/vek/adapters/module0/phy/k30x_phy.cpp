/*
 * Reaches the PHY of a port through the shared hardware code and turns that code's statuses into
 * the library's own. The shared state is the `phy` record inside the adapter's `dovra_hw`: its id,
 * type, address and media. Functions that depend on the id or type of the PHY have it identified
 * first, except the setup script, which goes by the type already on record. Plain register access
 * then runs from ReachPhy through HasPhyRegisters to the shared read or write. The bytes of an SFP
 * module take a separate way through AccessModule, which looks at no PHY field and only makes sure
 * that I2C is on.
 */
#include "module0/phy/k30x_phy.h"

#include "module0/hardware/common/dovra_registers.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_link_settings.h"

namespace {

// An address on the MDIO bus has five bits, so 0 to 31 are the possible ones.
constexpr uint32_t kPhyAddresses = 32;

// Software pins of the K302 and K303: all four drive, and the PHY's reset line is released.
constexpr uint32_t CTRL_EXT_PHY_PINS = 0xF10;

constexpr uint16_t PAGE_SELECT = 22;
constexpr BIT_FIELD M88_PAGE = Bits(7, 0);
constexpr uint16_t M88_SECOND_SELECT = 29;
constexpr BIT_FIELD M88_SECOND_PAGE = Bits(5, 0);
constexpr uint16_t OFFSET_SELECT = 31;
constexpr BIT_FIELD OFFSET_PAGE = Bits(15, 5);

constexpr uint32_t FIBER_PAGE = 1;
constexpr uint32_t FIBER_PARTNER = 5;
constexpr uint16_t FIBER_PARTNER_LINK = 0x8000;
constexpr uint32_t FIBER_STATUS = 17;
constexpr uint16_t FIBER_STATUS_LINK = 0x0400;

// A sequence, not a set of final values: register 0x0000 is written three times and 0x001F twice,
// so the rows must keep their order.
constexpr struct {
    uint16_t Register;
    uint16_t Value;
} kK390Ovq3Script[] = {
    // clang-format off
    {0x0000, 0x8000},
    {0x2F5B, 0x9018},
    {0x2F52, 0x0000},
    {0x2FB1, 0x8B24},
    {0x2FB2, 0xF8F0},
    {0x2010, 0x10B0},
    {0x2011, 0x0000},
    {0x20DD, 0x249A},
    {0x20DE, 0x00D3},
    {0x28B4, 0x04CE},
    {0x2F70, 0x29E4},
    {0x001F, 0x0000},
    {0x0000, 0x0140},
    {0x1F30, 0x1606},
    {0x1F31, 0xB814},
    {0x1F35, 0x012A},
    {0x1F3E, 0x0067},
    {0x1F54, 0x0065},
    {0x1F55, 0x002A},
    {0x1F56, 0x002A},
    {0x1F72, 0x3FB0},
    {0x1F76, 0xC0FF},
    {0x1F78, 0xF9EF},
    {0x1F79, 0x0210},
    {0x1895, 0x0003},
    {0x1796, 0x0008},
    {0x1F98, 0xD008},
    {0x187A, 0x0800},
    {0x001F, 0x0000},
    {0x0000, 0x1340},
    // clang-format on
};

dovra_hw* ReachPhy(VEK_ADAPTER_HANDLE handle) {
    // The pins come before the identification, since a PHY whose reset line is still held could
    // not answer it.
    if (handle->MacType < K30X_K304) _VekK30xSetBits(handle, DOVRA_CTRL_EXT, CTRL_EXT_PHY_PINS);
    (void)_VekK30xInitPhyParamsIfNeeded(handle);
    return _VekK30xHw(handle);
}

// Many fiber ports have no PHY. Their operations do nothing, and call that a success.
bool HasPhyRegisters(const dovra_hw* hw) {
    // The read operation stands for both directions: the write path relies on this same test.
    return hw->phy.ops.read_reg != nullptr && hw->phy.ops.read_reg != dovra_null_read_reg;
}

// Folds every failure of the shared code into the one status the caller names; which failure it
// was is lost here.
VEK_STATUS SuccessOr(VEK_STATUS failure, dovra_status status) {
    return status == DOVRA_SUCCESS ? VEK_SUCCESS : failure;
}

// Only a port with SGMII has I2C on all the time.
template <typename ACCESS>
VEK_STATUS AccessModule(VEK_ADAPTER_HANDLE handle, ACCESS access) {
    dovra_hw* hw = _VekK30xHw(handle);
    // The control register is read only where a module is plugged. I2C counts as off only if the
    // enable bit is clear, so a port that already had it on is not switched off afterwards.
    const bool is_off =
        _VekK30xIsSfpModulePlugged(handle) &&
        (_VekReadMacRegister32Value(handle, DOVRA_CTRL_EXT) & DOVRA_CTRL_EXT_I2C_ENABLE) == 0;
    if (is_off) _VekK30xSetBits(handle, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_I2C_ENABLE);
    const dovra_status status = access(hw);
    // Runs whether or not the access worked, so a failure does not leave I2C on.
    if (is_off) _VekK30xClearBits(handle, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_I2C_ENABLE);
    return SuccessOr(VEK_SFP_EEPROM_ACCESS_FAILED, status);
}

}  // namespace

uint32_t _VekK30xGetPhyAddress(VEK_ADAPTER_HANDLE handle) {
    // An invalid handle and a port without a PHY give the same answer.
    if (!_VekIsAdapterHandleValid(handle)) return K30X_NO_PHY_ADDRESS;
    (void)_VekK30xInitPhyParamsIfNeeded(handle);
    const dovra_phy_info& phy = _VekK30xHw(handle)->phy;
    // An id of 0 means that no PHY was found; the address field then says nothing.
    return phy.id != 0 ? phy.addr : K30X_NO_PHY_ADDRESS;
}

VEK_STATUS _VekK30xSetPhyAddress(VEK_ADAPTER_HANDLE handle, uint32_t address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address >= kPhyAddresses) return VEK_INVALID_PARAMETER;
    (void)_VekK30xInitPhyParamsIfNeeded(handle);  // later it would bring back the usual address
    // Only the record changes here. Later register accesses go to this address, whether or not a
    // PHY answers there.
    _VekK30xHw(handle)->phy.addr = address;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    if (!_VekIsAdapterHandleValid(handle) || id == nullptr) return VEK_INVALID_PARAMETER;
    (void)_VekK30xInitPhyParamsIfNeeded(handle);
    *id = _VekK30xHw(handle)->phy.id;
    // A port without a PHY is a success too, with an id of 0.
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    dovra_hw* hw = ReachPhy(handle);
    // Without this test a fiber port would report success and leave *value as it was.
    if (!HasPhyRegisters(hw)) return VEK_HARDWARE_FAILURE;
    return SuccessOr(VEK_HARDWARE_FAILURE, dovra_read_phy_reg(hw, reg, value));
}

VEK_STATUS _VekK30xWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    dovra_hw* hw = ReachPhy(handle);
    if (!HasPhyRegisters(hw)) return VEK_HARDWARE_FAILURE;
    return SuccessOr(VEK_HARDWARE_FAILURE, dovra_write_phy_reg(hw, reg, value));
}

uint8_t _VekK30xFilterPhyRegisterValue(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value) {
    (void)_VekK30xInitPhyParamsIfNeeded(handle);  // each kind selects its pages in its own way
    // Handles one page-select register: if `reg` is that register, the value shrinks to its page
    // field. With the field in bits 15 to 5, 0x00A0 becomes page 5.
    const auto page_in = [&](uint16_t select, BIT_FIELD page) {
        if (reg == select) *value = GetBits(*value, page);
        return reg == select;
    };
    const uint32_t type = _VekK30xHw(handle)->phy.type;
    if (type == dovra_phy_m88) {
        // An M88 has two select registers with fields of different width. The second is tried only
        // if the first did not match, so the value is cut at most once.
        return page_in(PAGE_SELECT, M88_PAGE) || page_in(M88_SECOND_SELECT, M88_SECOND_PAGE);
    }
    // The whole register is the page number here, so the value stays as it is.
    if (type == dovra_phy_K461) return reg == PAGE_SELECT;
    // Also the way for a PHY whose type is still unknown.
    return page_in(OFFSET_SELECT, OFFSET_PAGE);
}

VEK_STATUS _VekK30xResetPhy(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (void)_VekK30xInitPhyParamsIfNeeded(handle);
    if (_VekK30xHw(handle)->phy.id == 0) return VEK_INVALID_HANDLE;
    VekDebugPrint(VEK_TRACE_START, "Calling into shared code to reset the PHY\n");
    const K30X_EXTRA_TRACE trace(VEK_TRACE_START, VEK_TRACE_HARDWARE_CODE);
    const dovra_status status = dovra_phy_hw_reset(_VekK30xHw(handle));
    // Kept apart from a failed reset, so that a caller can tell a port that cannot do this from
    // one where it went wrong.
    if (status == DOVRA_FAIL_NOT_SUPPORTED) return VEK_NOT_IMPLEMENTED;
    return SuccessOr(VEK_ADAPTER_RESET_FAILED, status);
}

VEK_STATUS _VekK30xReadI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value) {
    return AccessModule(handle,
                        [&](dovra_hw* hw) { return dovra_read_sfp_data_byte(hw, offset, value); });
}

VEK_STATUS _VekK30xWriteI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value) {
    return AccessModule(handle,
                        [&](dovra_hw* hw) { return dovra_write_sfp_data_byte(hw, offset, value); });
}

dovra_status _VekK30xInitPhyParamsIfNeeded(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    // Both fields must be known. While the id stays 0, every call tries the identification again;
    // once it is known, the record, including an address set by hand, is left alone. The separate
    // status tells this case from a fresh identification.
    if (hw->phy.id != 0 && hw->phy.type != dovra_phy_unknown) return K30X_PHY_ALREADY_KNOWN;
    return dovra_init_phy_params(hw);
}

void _VekK30xSetupPhyScript(VEK_ADAPTER_HANDLE handle) {
    // Does not identify the PHY itself: while the type is unknown, nothing is written.
    if (handle->MacType != K30X_K390 || _VekK30xHw(handle)->phy.type != dovra_phy_ovq3) return;
    // The result of a write is not looked at, so one that fails does not stop the rows after it.
    for (const auto& step : kK390Ovq3Script) {
        (void)VekWritePhyRegister16(handle, step.Register, step.Value);
    }
}

VEK_STATUS _VekK30xDetectMediaFromPhyMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    const bool by_partner = mode == K30X_PHY_MODE_BY_PARTNER;
    if (!by_partner && mode != K30X_PHY_MODE_BY_STATUS) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_LOOPBACK, "Incorrect PHY mode.\n");
    }
    // Stays 0 if the read delivers nothing, and the media is then taken to be copper.
    uint16_t value = 0;
    (void)VekReadPhyRegister16Ex(handle, FIBER_PAGE, by_partner ? FIBER_PARTNER : FIBER_STATUS,
                                 &value);
    // Each mode tests its own bit in its own register of the fiber page: 0x8000 in register 5, or
    // 0x0400 in register 17.
    const bool fiber = (value & (by_partner ? FIBER_PARTNER_LINK : FIBER_STATUS_LINK)) != 0;
    _VekK30xHw(handle)->phy.media_type = fiber ? dovra_media_fiber : dovra_media_copper;
    return VEK_SUCCESS;
}
