#include "module0/link/k30x_loopback.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_phy_loopback.h"
#include "module0/link/k30x_phy_script.h"
#include "module0/link/k30x_power.h"
#include "module0/phy/k30x_mphy.h"
#include "vek/link.h"

namespace {

constexpr uint32_t CTRL_FLOW_CONTROL = DOVRA_CTRL_TX_FLOW_CONTROL | DOVRA_CTRL_RX_FLOW_CONTROL;
constexpr uint32_t CTRL_UP_IN_FULL_DUPLEX = DOVRA_CTRL_SET_LINK_UP | DOVRA_CTRL_FULL_DUPLEX;

constexpr uint32_t K390_INTERCONNECT_CONTROL = 0x34;
constexpr uint32_t K390_INTERCONNECT_FORCED_1000 = 0x1F'0582;
constexpr uint32_t CONNECTION_SWITCH = 0x34;  // from the K365 on
constexpr uint32_t CONNECTION_SWITCH_OUTSIDE_SIGNAL = 0x4;

constexpr uint32_t PCS_CONFIGURATION = 0x4200;
constexpr uint32_t PCS_CONFIGURATION_IGNORE_SIGNAL = 0x1;
constexpr uint32_t PCS_STATUS_IN_SYNC = 0x10;
constexpr uint32_t PCS_FORCED_1000 = K30X_PCS_FORCED_LINK | K30X_PCS_1000;

constexpr uint32_t kSerdesSettleMs = 10;

bool IsCopper(VEK_ADAPTER_HANDLE handle) { return VekGetMediaType(handle) == VEK_MEDIA_COPPER; }

void Remember(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    _VekK30xInterface(handle)->LoopbackMode = mode;
}

void RestoreMphy(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == K30X_K476) (void)_VekK30xSetMphyGbeMode(handle);
}

// On these a PHY drives the serial link too.
bool HasPhyOnEveryPort(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType >= K30X_K304 && handle->MacType <= K30X_K305;
}

void SwitchJumboWorkaround(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!K30xIsOneOf(handle->MacType, K30X_ZWB2, K30X_ZWBD, K30X_ZWBR)) return;
    (void)_VekK30xSetJumboFrameWorkaround(handle, enable);
}

// ---- No loopback

// A chipset's MAC is looped back in its interconnect to the PHY.
bool LeaveInterconnectLoopback(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    uint16_t value = 0;
    if (dovra_read_vlsk_reg(hw, K30X_INTERCONNECT_DIAGNOSTICS, &value) != DOVRA_SUCCESS) {
        return false;
    }
    if ((value & K30X_INTERCONNECT_NEAR_LOOPBACK) == 0) return true;
    value &= ~K30X_INTERCONNECT_NEAR_LOOPBACK;
    const dovra_status status = dovra_write_vlsk_reg(hw, K30X_INTERCONNECT_DIAGNOSTICS, value);
    if ((handle->EnabledOffloads & VEK_CAPABILITY_LINKSEC) == 0) {  // it needs the workaround off
        SwitchJumboWorkaround(handle, 1);
    }
    return status == DOVRA_SUCCESS;
}

void LeaveSerdesLoopback(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == K30X_K361 || handle->MacType >= K30X_K365) {
        _VekK30xWriteRegister(handle, K30X_SERDES_CONTROL, K30X_SERDES_NORMAL);
    }
    // Only an opening for transmit and receive has saved the register.
    if (const uint32_t* saved = handle->SavedExtendedControl) {
        VekDebugPrint(VEK_TRACE_LINK, "Writing 0x%08x to CTRL_EXT\n", *saved);
        _VekK30xWriteRegister(handle, DOVRA_CTRL_EXT, *saved);
    }
}

bool LeavePhyLoopback(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    if (hw->phy.id == VEK_PHY_ID_M88_C90) {
        _VekK30xPlay(handle, {PhyClear(K30X_M88_OLD_STUB_TEST, K30X_M88_OLD_STUB_TEST_ON)});
    } else if (_VekK30xIsLateM88(hw->phy.id)) {
        _VekK30xPlay(handle, {PhyClear(K30X_M88_STUB_TEST, K30X_M88_STUB_TEST_ON)});
    }
    if (_VekK30xIsPhyLoopback(handle, false)) return true;
    _VekK30xPlay(handle, {PhyClear(K30X_PHY_CONTROL, K30X_PHY_LOOPBACK)});
    VekDebugPrint(VEK_TRACE_LINK, "Resetting PHY via shared code\n");
    (void)dovra_phy_hw_reset(hw);
    return _VekK30xIsPhyLoopback(handle, false);
}

bool LeaveLoopback(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_LINK, "Ensuring loopback mode is not set.\n");
    Remember(handle, VEK_LOOPBACK_NONE);
    _VekK30xClearBits(handle, DOVRA_RCTL, K30X_RCTL_LOOPBACK);
    bool left = !K30xIsChipset(handle->MacType) || LeaveInterconnectLoopback(handle);
    if (IsCopper(handle) || (HasPhyOnEveryPort(handle) && _VekK30xIsPhyLoopback(handle, true))) {
        left = LeavePhyLoopback(handle) && left;
    } else {
        LeaveSerdesLoopback(handle);
    }
    RestoreMphy(handle);
    return left;
}

// ---- MAC

void LoopInterconnect(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_LINK, "Starting Velmosk loopback script.\n");
    {
        const K30X_EXTRA_TRACE trace(VEK_TRACE_LINK, VEK_TRACE_MAC_WRITE);
        _VekK30xPlay(handle, {InterconnectWrite(K30X_INTERCONNECT_IN_BAND, 0x5CC),
                              InterconnectWrite(K30X_INTERCONNECT_DIAGNOSTICS,
                                                K30X_INTERCONNECT_NEAR_LOOPBACK)});
        if (_VekK30xHw(handle)->mac.special_device) {
            _VekK30xPlay(handle,
                         {InterconnectWrite(K30X_INTERCONNECT_MODE, 0x2110),
                          InterconnectWrite(K30X_INTERCONNECT_MODE, K30X_INTERCONNECT_AT_10)});
        } else {
            _VekK30xPlay(handle,
                         {InterconnectWrite(K30X_INTERCONNECT_MODE, K30X_INTERCONNECT_AT_1000)});
        }
    }
    VekDebugPrint(VEK_TRACE_LINK, "Ending Velmosk loopback script.\n");
    VekDelayMilliseconds(500);
}

void ForceLinkOfMac(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    const bool chipset = K30xIsChipset(handle->MacType);
    uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    if (IsCopper(handle)) {
        if (!_VekK30xPhyHasLink(handle) && !chipset) {
            VekDebugPrint(VEK_TRACE_LINK, "Setting I_LOS because link is down.\n");
            control |= K30X_CTRL_INVERT_SIGNAL;
        }
    } else if (handle->MacType == K30X_K390) {
        VekDebugPrint(VEK_TRACE_LINK,
                      "YWT2 Fiber/SerDes MAC Loopback - clearing bits 22 & 23 of EXT CTRL\n");
        _VekK30xClearBits(handle, DOVRA_CTRL_EXT, K30X_CTRL_EXT_LINK_MODE);
    }
    if (!chipset) control &= ~K30X_CTRL_SPEED;
    control |= K30X_CTRL_FORCED_LINK;
    control |= hw->phy.type == dovra_phy_yal ? K30X_CTRL_100 : K30X_CTRL_1000;
    if (hw->mac.special_device && hw->mac.type == dovra_K475) {
        VekDebugPrint(VEK_TRACE_LINK, "FPGA detected, using 10mb speed\n");
        control &= ~K30X_CTRL_SPEED;
    }
    _VekK30xWriteRegister(handle, DOVRA_CTRL, control);
}

// ---- SerDes

void LoopK361Serdes(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_LINK, "Fiber/SerDes Dunvar script running.\n");
    _VekK30xSetBits(handle, DOVRA_CTRL, DOVRA_CTRL_SET_LINK_UP);
    _VekK30xClearBits(handle, DOVRA_TXCW, DOVRA_TXCW_AUTONEG);
    if ((_VekReadMacRegister32Value(handle, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP) == 0) {
        _VekK30xSetBits(handle, DOVRA_CTRL, K30X_CTRL_INVERT_SIGNAL);
    }
    _VekK30xWriteRegister(handle, K30X_SERDES_CONTROL, K30X_SERDES_LOOPBACK);
    VekDelayMilliseconds(kSerdesSettleMs);
}

void LoopK366Serdes(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_LINK, "Fiber/SerDes Fenstra script running.\n");
    const auto script = {
        MacSet(DOVRA_RCTL, K30X_RCTL_LOOPBACK_TRANSCEIVER),
        MacWrite(K30X_SERDES_CONTROL, K30X_SERDES_LOOPBACK),
        MacChange(DOVRA_CTRL, CTRL_FLOW_CONTROL | DOVRA_CTRL_LINK_RESET, CTRL_UP_IN_FULL_DUPLEX),
        MacClear(CONNECTION_SWITCH, CONNECTION_SWITCH_OUTSIDE_SIGNAL),
        MacChange(DOVRA_PCS_LINK_CONTROL, K30X_PCS_NEGOTIATE, PCS_FORCED_1000),
    };
    _VekK30xPlay(handle, script);
}

// A PCS without a link is forced, with these bits cleared.
void LoopBehindPcs(VEK_ADAPTER_HANDLE handle, uint32_t cleared) {
    constexpr const char* kName = "_VekK30xSetSerdesLoopback";
    _VekK30xClearBits(handle, DOVRA_CTRL, K30X_CTRL_INVERT_SIGNAL);
    const uint32_t status = _VekReadMacRegister32Value(handle, DOVRA_PCS_LINK_STATUS);
    VekDebugPrint(VEK_TRACE_LINK, "%s: DOVRA_PCS_LSTAT reads 0x%08x\n", kName, status);
    if ((status & PCS_STATUS_IN_SYNC) != 0) {
        VekDebugPrint(VEK_TRACE_LINK, "%s: Link is up\n", kName);
    } else {
        VekDebugPrint(VEK_TRACE_LINK, "%s: Link is down\n", kName);
        (void)_VekK30xChangeRegister(handle, DOVRA_PCS_LINK_CONTROL, cleared, PCS_FORCED_1000);
        VekDebugPrint(VEK_TRACE_LINK, "%s: setting ILOS\n", kName);
        _VekK30xSetBits(handle, DOVRA_CTRL, K30X_CTRL_INVERT_SIGNAL);
    }
    VekDebugPrint(VEK_TRACE_LINK, "%s: setting SerDes loopback mode\n", kName);
    _VekK30xWriteRegister(handle, K30X_SERDES_CONTROL, K30X_SERDES_LOOPBACK);
    VekDelayMilliseconds(kSerdesSettleMs);
}

void LoopK330Serdes(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_LINK, "Fiber/SerDes Corsmoor script running.\n");
    _VekK30xPlay(handle, {MacChange(DOVRA_CTRL, CTRL_FLOW_CONTROL | K30X_CTRL_INVERT_SIGNAL,
                                    CTRL_UP_IN_FULL_DUPLEX),
                          MacSet(DOVRA_RCTL, K30X_RCTL_LOOPBACK_TRANSCEIVER),
                          MacClear(CONNECTION_SWITCH, CONNECTION_SWITCH_OUTSIDE_SIGNAL)});
    if (handle->MacType <= K30X_K476) {
        _VekK30xSetBits(handle, PCS_CONFIGURATION, PCS_CONFIGURATION_IGNORE_SIGNAL);
    }
    LoopBehindPcs(handle, K30X_PCS_NEGOTIATE);
}

// ---- The choice

// Validation boards have no PHY that loops back, but for that of the K366.
bool EnterPhyLoopback(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    const dovra_hw* hw = _VekK30xHw(handle);
    if (hw->mac.special_device && hw->device_id != VEK_DEVICE_K366_B1) {
        settings->ForcedSpeedDuplex =
            hw->device_id == VEK_DEVICE_K461_B1 ? VEK_SPEED_100M : VEK_SPEED_10M;
        settings->AutoNegEnabled = 0;
        settings->LoopbackMode = VEK_LOOPBACK_EXTERNAL;
        return _VekK30xSetExternalLoopback(handle, settings);
    }
    const auto at = [&](uint16_t speed, const char* text) {
        VekDebugPrint(VEK_TRACE_LINK, "Setting PHY loopback mode at %s.\n", text);
        return dovra_set_phy_loopback(handle, speed);
    };
    if (settings->ForcedSpeedDuplex == VEK_SPEED_10M) return at(10, "10mbit");
    if (settings->ForcedSpeedDuplex == VEK_SPEED_100M) return at(100, "100mbit");
    return at(1000, "1gb");
}

bool EnterTransceiverLoopback(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    if (HasPhyOnEveryPort(handle)) {
        settings->LoopbackMode = VEK_LOOPBACK_PHY;
        return _VekK30xSetLoopbackMode(handle, settings);
    }
    return !IsCopper(handle) && _VekK30xSetSerdesLoopback(handle);
}

bool EnterMphyLoopback(VEK_ADAPTER_HANDLE handle) {
    _VekK30xPlay(handle,
                 {MacForce(K30X_CTRL_FORCED_LINK | K30X_CTRL_1000),
                  MacChange(DOVRA_PCS_LINK_CONTROL, K30X_PCS_NEGOTIATE, K30X_PCS_FORCED_LINK)});
    const bool done = _VekK30xSetMphyQueltLoopback(handle) == VEK_SUCCESS;
    Remember(handle, done ? K30X_LOOPBACK_MPHY : VEK_LOOPBACK_NONE);
    return done;
}

}  // namespace

bool _VekK30xSetLoopbackMode(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    const K30X_EXTRA_TRACE trace(VEK_TRACE_LINK, VEK_TRACE_MAC_WRITE);
    switch (settings->LoopbackMode) {
        case VEK_LOOPBACK_NONE:
            return LeaveLoopback(handle);
        case VEK_LOOPBACK_MAC:
            VekDebugPrint(VEK_TRACE_LINK, "Setting MAC loopback mode.\n");
            RestoreMphy(handle);
            return _VekK30xSetMacLoopback(handle);
        case VEK_LOOPBACK_PHY:
            RestoreMphy(handle);
            return EnterPhyLoopback(handle, settings);
        case K30X_LOOPBACK_TRANSCEIVER:
            VekDebugPrint(VEK_TRACE_LINK, "Setting transceiver loopback mode.\n");
            RestoreMphy(handle);
            return EnterTransceiverLoopback(handle, settings);
        case VEK_LOOPBACK_EXTERNAL:
            RestoreMphy(handle);
            return _VekK30xSetExternalLoopback(handle, settings);
        case K30X_LOOPBACK_MPHY:
            VekDebugPrint(VEK_TRACE_LINK, "Setting mPHY loopback mode.\n");
            return EnterMphyLoopback(handle);
    }
    VekDebugPrint(VEK_TRACE_LINK, "Invalid Loopback Mode %x specified - not setting loopback.\n",
                  settings->LoopbackMode);
    RestoreMphy(handle);
    Remember(handle, VEK_LOOPBACK_NONE);
    settings->LoopbackMode = VEK_LOOPBACK_NONE;
    return false;
}

void _VekK30xEndLoopback(VEK_ADAPTER_HANDLE handle) {
    if (_VekK30xInterface(handle)->LoopbackMode != VEK_LOOPBACK_NONE) (void)LeaveLoopback(handle);
}

bool _VekK30xSetMacLoopback(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    VekDebugPrint(VEK_TRACE_LINK, "_VekK30xSetMacLoopback\n");
    SwitchJumboWorkaround(handle, 0);
    if (K30xIsChipset(index)) LoopInterconnect(handle);
    ForceLinkOfMac(handle);
    if (!K30xIsChipset(index)) _VekK30xSetBits(handle, DOVRA_RCTL, K30X_RCTL_LOOPBACK_MAC);

    if (index == K30X_K390 && !IsCopper(handle)) {
        VekDebugPrint(VEK_TRACE_LINK, "Writing 0x1F0582 to VLQ CTRL\n");
        _VekK30xWriteRegister(handle, K390_INTERCONNECT_CONTROL, K390_INTERCONNECT_FORCED_1000);
    }
    if (index == K30X_K364) _VekK30xPlay(handle, {PhyControl(0x2140), PhyControl(0xA140)});
    if (index == K30X_K366) _VekK30xPlay(handle, {PhyClear(K30X_PHY_CONTROL, K30X_PHY_NEGOTIATE)});
    VekDebugPrint(VEK_TRACE_LINK, "MAC Loop Back Set\n");
    Remember(handle, VEK_LOOPBACK_MAC);
    return true;
}

bool _VekK30xSetSerdesLoopback(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    Remember(handle, K30X_LOOPBACK_TRANSCEIVER);
    if (index == K30X_K361) {
        LoopK361Serdes(handle);
    } else if (index == K30X_K365) {
        VekDebugPrint(VEK_TRACE_LINK, "Fiber/SerDes Kelb script running.\n");
        LoopBehindPcs(handle, 0);
    } else if (index == K30X_K366) {
        LoopK366Serdes(handle);
    } else if (index >= K30X_K330) {
        LoopK330Serdes(handle);
    } else {
        _VekK30xSetBits(handle, DOVRA_RCTL, K30X_RCTL_LOOPBACK_TRANSCEIVER);
    }
    return true;
}
