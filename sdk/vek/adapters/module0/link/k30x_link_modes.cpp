/*
 * Reads and changes the two bits of the extended control register that choose what the MAC talks
 * to: the internal copper PHY, SGMII, SerDes or a backplane. A change first reads the registers it
 * builds on, then writes those the new mode needs, the extended control register last. The first
 * change also notes the bits it found in the adapter's interface record, from where the release
 * puts them back. Setter and getter share the codes that _VekRegisterLinkMode returns along with
 * their names.
 */
#include "module0/link/k30x_link_modes.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_link_registers.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t CTRL_EXT_KX = 0x40'0000;  // values of K30X_CTRL_EXT_LINK_MODE
constexpr uint32_t CTRL_EXT_SGMII = 0x80'0000;
constexpr uint32_t CTRL_EXT_SERDES = 0xC0'0000;
// The software pin that powers an outside PHY while it is driven low.
constexpr uint32_t CTRL_EXT_PIN_OUTPUT = 0x400;
constexpr uint32_t CTRL_EXT_PIN_HIGH = 0x040;

constexpr uint32_t STATUS_2500_FORBIDDEN = 0x2000;
constexpr uint32_t STATUS_2500_CAPABLE = 0x1000;

constexpr uint32_t EECD_PRESENT = 0x100;

constexpr uint32_t CONNSW = 0x34;  // connection switch
constexpr uint32_t CONNSW_OUTSIDE_SIGNAL = 0x4;

uint32_t Copper() { return _VekRegisterLinkMode(VEK_LINK_MODE_COPPER, "Copper"); }
uint32_t Sgmii() { return _VekRegisterLinkMode(K30X_LINK_MODE_SGMII, "SGMII"); }
uint32_t Serdes() { return _VekRegisterLinkMode(VEK_LINK_MODE_SERDES, "SerDes"); }
uint32_t Kx() { return _VekRegisterLinkMode(K30X_LINK_MODE_1000BASE_KX, "1000BASE-KX"); }

bool RunsAt2500(VEK_ADAPTER_HANDLE handle) {
    if (handle->Ids.DeviceId != VEK_DEVICE_K476_K2) return false;
    const uint32_t status = _VekReadMacRegister32Value(handle, DOVRA_STATUS);
    // The capable bit counts only while the forbidding bit is clear: 0x1000 gives true, 0x3000 and
    // 0x0000 give false.
    return (status & (STATUS_2500_FORBIDDEN | STATUS_2500_CAPABLE)) == STATUS_2500_CAPABLE;
}

// Without an EEPROM nobody else sets the pin up.
bool DrivesPhyPower(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType <= K30X_K366 &&
           (_VekReadMacRegister32Value(handle, DOVRA_EECD) & EECD_PRESENT) == 0;
}

}  // namespace

uint32_t _VekK30xGetLinkMode(VEK_ADAPTER_HANDLE handle) {
    const uint32_t unknown = _VekRegisterLinkMode(VEK_LINK_MODE_UNKNOWN, "Unknown");
    if (!_VekIsAdapterHandleValid(handle) || handle->MacType < K30X_K365) return unknown;
    switch (_VekReadMacRegister32Value(handle, DOVRA_CTRL_EXT) & K30X_CTRL_EXT_LINK_MODE) {
        case CTRL_EXT_SGMII:
            return Sgmii();
        case CTRL_EXT_SERDES:
            return Serdes();
        case CTRL_EXT_KX:
            if (!RunsAt2500(handle)) return Kx();
            return _VekRegisterLinkMode(K30X_LINK_MODE_2500BASE_KX, "2500BASE-KX");
    }
    // The field has four values, so what is left here is 0, the internal PHY.
    return Copper();
}

VEK_STATUS _VekK30xSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->MacType < K30X_K365) return VEK_FEATURE_NOT_SUPPORTED;
    dovra_hw* hw = _VekK30xHw(handle);
    const bool is_later = handle->MacType >= K30X_K330;
    const uint32_t found = dovra_read_reg(hw, DOVRA_CTRL_EXT);
    // With the field cleared the value already means copper, so a code that matches no branch
    // below ends as copper in the last write.
    uint32_t extended = found & ~K30X_CTRL_EXT_LINK_MODE;
    // Only SerDes puts the outside-signal bit back: from a 5, SGMII and the backplane write 1,
    // SerDes writes 5.
    const uint32_t connection = _VekReadMacRegister32Value(handle, CONNSW) & ~CONNSW_OUTSIDE_SIGNAL;
    const uint32_t pcs = dovra_read_reg(hw, DOVRA_PCS_LINK_CONTROL) &
                         ~(K30X_PCS_NEGOTIATE | K30X_PCS_NEGOTIATION_TIMEOUT);
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    const auto set_up_pcs = [&](uint32_t connection_bits, uint32_t pcs_bits) {
        _VekK30xWriteRegister(handle, CONNSW, connection | connection_bits);
        _VekK30xWriteRegister(handle, DOVRA_PCS_LINK_CONTROL, pcs | pcs_bits);
    };

    if (mode == Copper()) {
        if (DrivesPhyPower(handle)) extended &= ~CTRL_EXT_PIN_OUTPUT;
    } else if (mode == Sgmii()) {
        extended |= CTRL_EXT_SGMII;
        if (DrivesPhyPower(handle)) {
            // The pin becomes an output at the level found, and only the last write pulls it low.
            // A register found as 0xC0'0440 is written as 0x80'0440 and then as 0x80'0400.
            extended |= CTRL_EXT_PIN_OUTPUT;
            _VekK30xWriteRegister(handle, DOVRA_CTRL_EXT, extended);
            extended &= ~CTRL_EXT_PIN_HIGH;
        }
        if (is_later) set_up_pcs(0, K30X_PCS_NEGOTIATE);
    } else if (mode == Serdes()) {
        if (is_later) {
            extended |= CTRL_EXT_SERDES;
            _VekK30xWriteRegister(handle, DOVRA_CTRL, control | K30X_CTRL_INVERT_SIGNAL);
            set_up_pcs(CONNSW_OUTSIDE_SIGNAL, K30X_PCS_NEGOTIATE | K30X_PCS_NEGOTIATION_TIMEOUT);
        }
    } else if (mode == Kx()) {
        // Left before the first write, so neither the registers nor the noted link mode change.
        if (!is_later) return VEK_INVALID_PARAMETER;
        extended |= CTRL_EXT_KX;
        // No negotiation here: speed and link are forced in the MAC, 1 becoming 0xA41, and
        // set_up_pcs(0, 0) takes both negotiation bits out.
        _VekK30xWriteRegister(
            handle, DOVRA_CTRL,
            control | DOVRA_CTRL_FORCE_SPEED | K30X_CTRL_1000 | DOVRA_CTRL_SET_LINK_UP);
        set_up_pcs(0, 0);
    }
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    // Kept from the first change alone, as a later one would note a mode that was set here. Found
    // as SerDes, then set to copper and to SGMII, the port goes back to SerDes.
    if (!k30x->IsLinkModeChanged) k30x->FoundLinkMode = found & K30X_CTRL_EXT_LINK_MODE;
    k30x->IsLinkModeChanged = true;
    return VekWriteMacRegister32(handle, DOVRA_CTRL_EXT, extended);
}

void _VekK30xRestoreLinkMode(VEK_ADAPTER_HANDLE handle) {
    const VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    if (!k30x->IsLinkModeChanged) return;
    (void)_VekK30xChangeRegister(handle, DOVRA_CTRL_EXT, K30X_CTRL_EXT_LINK_MODE,
                                 k30x->FoundLinkMode);
}

VEK_STATUS _VekK30xGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes,
                                        uint32_t* count) {
    if (handle->MacType < K30X_K365) return VEK_FEATURE_NOT_SUPPORTED;
    *count = 0;
    modes[(*count)++] = Copper();
    modes[(*count)++] = Sgmii();
    modes[(*count)++] = Serdes();
    // 2500BASE-KX is not in the list, since the setter has no branch for it.
    if (handle->MacType >= K30X_K330) modes[(*count)++] = Kx();
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetPhyType(VEK_ADAPTER_HANDLE handle) { return 0; }
