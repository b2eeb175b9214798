/*
 * Resets the link and reports its state. A reset hands its settings to the hardware code, then
 * either enters a loopback or leaves it and sets the link up, and ends by reading the state.
 * Reading the state lets the hardware code catch up with a link change, finds the loopback mode,
 * and then asks the PHY, the SerDes or the status register, depending on the medium.
 * handle->LinkSettings carries the last given settings over to resets that bring none.
 */
#include "module0/link/k30x_link.h"

#include "module0/hardware/dovra_api.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_link.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_workarounds.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_link_registers.h"
#include "module0/link/k30x_link_settings.h"
#include "module0/link/k30x_loopback.h"
#include "module0/link/k30x_phy_script.h"
#include "module0/phy/k30x_phy.h"
#include "vek/link.h"

namespace {

constexpr uint32_t INTERRUPT_LINK_CHANGED = 0x4;

constexpr uint32_t OVQ_PORT_CONFIGURATION = 16;
constexpr uint16_t OVQ_SMART_SPEED = 0x80;
constexpr uint32_t K368_LINK_STALL = 0x6053;
constexpr uint16_t K368_LINK_STALL_DOWN = 0x100;

// Without one of these flags FollowLinkChange notes a change but does not act on it.
constexpr VEK_INIT_FLAGS kPurposeFlags = 0xFF00'0000;
constexpr uint32_t kK476SettleMs = 100;

constexpr struct {
    uint16_t Speed;
    uint16_t Duplex;  // 1 half, 2 full
    uint32_t Code;
} kSpeedCodes[] = {
    // clang-format off
    {10, 1, VEK_SPEED_10M_HALF},
    {10, 2, VEK_SPEED_10M},
    {100, 1, VEK_SPEED_100M_HALF},
    {100, 2, VEK_SPEED_100M},
    {1000, 1, VEK_SPEED_1G_HALF},
    {1000, 2, VEK_SPEED_1G},
    // clang-format on
};

// ---- Link reset

void TakeSettings(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS& settings) {
    // The settings are stored before they are tried. ApplySettings takes the loopback mode back if
    // it is refused; the rest stays even when the set-up fails.
    _VekK30xLinkSettingsToSharedCode(&settings, _VekK30xHw(handle));
    handle->LinkSettings = settings;
    VekDebugPrint(VEK_TRACE_LINK, "_VekK30xResetLink - New specified settings:\n");
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegEnabled               = %d\n", settings.AutoNegEnabled);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedFlowControl = 0x%X\n",
                  settings.AutoNegAdvertisedFlowControl);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedSpeedDuplex = 0x%X\n",
                  settings.AutoNegAdvertisedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " ForcedSpeedDuplex            = 0x%X\n",
                  settings.ForcedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " LoopbackMode                 = 0x%X\n", settings.LoopbackMode);
}

bool RunLinkSetUp(dovra_hw* hw) {
    const K30X_EXTRA_TRACE trace(VEK_TRACE_LINK, VEK_TRACE_HARDWARE_CODE);
    const bool done = dovra_setup_link(hw) == DOVRA_SUCCESS;
    VekDebugPrint(VEK_TRACE_LINK, "dovra_setup_link %s\n", done ? "success" : "failed");
    return done;
}

// Copper has 1 Gb/s by negotiation only; forced, it would become 10 Mb/s.
void NegotiateForcedGigabit(dovra_hw* hw) {
    // Applies only to copper whose PHY allows 1 Gb/s, and then offers that speed alone. The change
    // is made in hw, so handle->LinkSettings goes on showing the forced speed.
    if (hw->mac.autoneg || hw->mac.forced_speed_duplex != VEK_SPEED_1G) return;
    if (hw->phy.media_type != dovra_media_copper) return;
    if ((hw->phy.autoneg_allowed & VEK_SPEED_1G) == 0) return;
    hw->mac.autoneg = true;
    hw->phy.autoneg_advertised = VEK_SPEED_1G;
}

bool SetUpLink(VEK_ADAPTER_HANDLE handle) {
    NegotiateForcedGigabit(_VekK30xHw(handle));
    const bool done = RunLinkSetUp(_VekK30xHw(handle));
    // This step and the one for SmartSpeed follow the set-up whether or not it succeeded, and the
    // result speaks of the set-up only.
    if (handle->MacType == K30X_ZWB1) {
        VekDebugPrint(VEK_TRACE_LINK, "Reset Link: ZWB disabling K1\n");
        (void)dovra_configure_k1_qxv8lan(_VekK30xHw(handle), false);
    }
    if (K30xIsOneOf(handle->MacType, K30X_K365, K30X_K366)) {
        VekDebugPrint(VEK_TRACE_LINK, "Reset Link: Disabling SmartSpeed functionality.\n");
        _VekK30xPlay(handle, {PhyClear(OVQ_PORT_CONFIGURATION, OVQ_SMART_SPEED)});
    }
    return done;
}

// There are three ways through. An unused loopback mode goes straight to the link set-up.
// VEK_LOOPBACK_NONE ends the loopback first and then sets the link up, even if the ending failed.
// Any other mode returns once the loopback has been tried, with no set-up of the link.
bool ApplySettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings, uint32_t old_loopback) {
    bool done = true;
    if (settings->LoopbackMode != VEK_LINK_SETTING_UNUSED) {
        const bool leaves = settings->LoopbackMode == VEK_LOOPBACK_NONE;
        done = _VekK30xSetLoopbackMode(handle, settings);
        // Kept, a refused mode would fail every reset without settings.
        if (!done && !leaves) handle->LinkSettings.LoopbackMode = old_loopback;
        if (!leaves) return done;
    }
    // This writes into the caller's structure, so the caller finds VEK_LOOPBACK_NONE there even if
    // the field came in as unused.
    settings->LoopbackMode = VEK_LOOPBACK_NONE;
    // SetUpLink stands first so that it runs even when done is already false.
    return SetUpLink(handle) && done;
}

VEK_STATUS ResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings, uint32_t old_loopback,
                     VEK_LINK_STATE* state) {
    // The state is read even if this fails, so the caller gets it along with the error.
    const bool applied = ApplySettings(handle, settings, old_loopback);
    VekDebugPrint(VEK_TRACE_LINK, "Calling VekGetLinkState\n");
    (void)VekGetLinkState(handle, state);
    if (handle->MacType == K30X_K476) VekDelayMilliseconds(kK476SettleMs);
    // VEK_INVALID_HANDLE stands here for settings that could not be applied. VEK_NO_LINK means
    // that they were, but the link is down.
    if (!applied) return VEK_INVALID_HANDLE;
    return state->LinkEstablished != 0 ? VEK_SUCCESS : VEK_NO_LINK;
}

// ---- Link state

void FollowLinkChange(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    // Set anew at each call, so that the hardware code looks at the link only after a change.
    hw->mac.get_link_status = VekHasLinkStatusChanged(handle) != 0;
    if (!hw->mac.get_link_status || (handle->InitFlags & kPurposeFlags) == 0) return;
    (void)dovra_check_for_link(hw);
    // K1 is switched off again after each change that gets this far, as SetUpLink does after a
    // reset.
    if (handle->MacType != K30X_ZWB1) return;
    VekDebugPrint(VEK_TRACE_LOOPBACK, "ZWB disabling K1\n");
    if (hw->phy.type == dovra_phy_K368) {
        (void)hw->phy.ops.write_reg_locked(hw, K368_LINK_STALL, K368_LINK_STALL_DOWN);
    }
    (void)dovra_configure_k1_qxv8lan(hw, false);
}

uint32_t ReadCopperSpeed(VEK_ADAPTER_HANDLE handle, uint32_t loopback_mode) {
    dovra_hw* hw = _VekK30xHw(handle);
    const bool qxv8_loops = handle->MacType == K30X_QXV8 && loopback_mode != VEK_LOOPBACK_NONE;
    const bool watched_lock = qxv8_loops && dovra_get_vlsk_lock_loss_workaround_qxv8lan(hw);
    if (qxv8_loops) {
        dovra_set_vlsk_lock_loss_workaround_qxv8lan(hw, true);
        VekDebugPrint(VEK_TRACE_LOOPBACK, "Disable vlsk lock loss for loopback mode %d\n",
                      loopback_mode);
    }
    uint16_t speed = 0;
    uint16_t duplex = 0;
    (void)dovra_get_speed_and_duplex(hw, &speed, &duplex);
    if (watched_lock) dovra_set_vlsk_lock_loss_workaround_qxv8lan(hw, false);

    // 100 with duplex 2 gives VEK_SPEED_100M. A pair without a row, such as the zeros both start
    // from, ends as VEK_LINK_SETTING_UNUSED.
    for (const auto& row : kSpeedCodes) {
        if (row.Speed == speed && row.Duplex == duplex) return row.Code;
    }
    return VEK_LINK_SETTING_UNUSED;
}

void ReadCopperLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    state->LinkEstablished = _VekK30xPhyHasLink(handle);
    VekDebugPrint(VEK_TRACE_LOOPBACK, "Loopback mode %d\n", state->LoopbackMode);
    // In a loopback the speed is asked for even if the PHY sees no link. This is why ReadLinkState
    // has to fill in LoopbackMode before it comes here.
    const bool has_speed = state->LinkEstablished != 0 || state->LoopbackMode != VEK_LOOPBACK_NONE;
    state->LinkSpeedDuplex =
        has_speed ? ReadCopperSpeed(handle, state->LoopbackMode) : VEK_LINK_SETTING_UNUSED;
}

void ReadSerdesLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    dovra_hw* hw = _VekK30xHw(handle);
    // Cleared first because the result of the check is dropped: a check that sets nothing must not
    // leave an old link standing.
    hw->mac.serdes_has_link = false;
    (void)dovra_check_for_link(hw);
    state->LinkEstablished = hw->mac.serdes_has_link;
    uint32_t speeds = 0;
    (void)_VekK30xGetLinkCapabilities(handle, &speeds);
    // The speed is the highest one the port is capable of, not a measured one, and it is reported
    // with the link down too. The later test wins: with both 1 and 2.5 Gb/s among the capabilities
    // the answer is 2.5.
    state->LinkSpeedDuplex = VEK_SPEED_100M;
    if ((speeds & VEK_SPEED_1G) != 0) state->LinkSpeedDuplex = VEK_SPEED_1G;
    if ((speeds & VEK_SPEED_2500M) != 0) state->LinkSpeedDuplex = VEK_SPEED_2500M;
}

void ReadFiberLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    // The status register gives only up or down here, and up is reported as 1 Gb/s.
    const bool up = (_VekReadMacRegister32Value(handle, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP) != 0;
    state->LinkEstablished = up;
    state->LinkSpeedDuplex = up ? VEK_SPEED_1G : VEK_LINK_SETTING_UNUSED;
}

VEK_STATUS ReadLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    if (state == nullptr) return VEK_INVALID_PARAMETER;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const dovra_hw* hw = _VekK30xHw(handle);
    FollowLinkChange(handle);
    (void)_VekK30xGetLoopbackMode(handle, &state->LoopbackMode, state->MediaType);
    if (hw->phy.media_type == dovra_media_copper) {
        ReadCopperLink(handle, state);
    } else if (hw->phy.media_type == dovra_media_serdes) {
        ReadSerdesLink(handle, state);
    } else {
        ReadFiberLink(handle, state);
    }
    // No separate detection of the medium: it counts as present exactly when the link is up.
    state->MediaPresent = state->LinkEstablished;
    // The flow control that was asked for, which need not be what the two ends agreed on.
    state->LinkFlowControl = hw->fc.requested_mode;
    state->MediaType = VekGetMediaType(handle);
    return VEK_SUCCESS;
}

uint32_t LoopbackOfChipset(dovra_hw* hw) {
    if (hw->phy.type == dovra_phy_yal) return VEK_LOOPBACK_NONE;
    uint16_t diagnostics = 0;
    (void)dovra_read_vlsk_reg(hw, K30X_INTERCONNECT_DIAGNOSTICS, &diagnostics);
    // With both bits set the near loopback wins and the MAC is reported.
    if ((diagnostics & K30X_INTERCONNECT_NEAR_LOOPBACK) != 0) return VEK_LOOPBACK_MAC;
    return (diagnostics & K30X_INTERCONNECT_FAR_LOOPBACK) != 0 ? VEK_LOOPBACK_PHY
                                                               : VEK_LOOPBACK_NONE;
}

uint32_t LoopbackOfController(VEK_ADAPTER_HANDLE handle, uint32_t media_type) {
    // The select bits are compared as a whole field, and only a value that is neither of the two
    // goes on to the PHY.
    const uint32_t select = _VekReadMacRegister32Value(handle, DOVRA_RCTL) & K30X_RCTL_LOOPBACK;
    if (select == K30X_RCTL_LOOPBACK_MAC) return VEK_LOOPBACK_MAC;
    if (select == K30X_RCTL_LOOPBACK_TRANSCEIVER) return K30X_LOOPBACK_TRANSCEIVER;
    // Up to the K300 the PHY is asked only on copper; later controllers ask it on any medium. The
    // medium is the one handed in, not one read here.
    if (media_type != VEK_MEDIA_COPPER && handle->MacType <= K30X_K300) return VEK_LOOPBACK_NONE;
    return (_VekK30xPhyValue(handle, K30X_PHY_CONTROL) & K30X_PHY_LOOPBACK) != 0
               ? VEK_LOOPBACK_PHY
               : VEK_LOOPBACK_NONE;
}

}  // namespace

VEK_STATUS _VekK30xResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                             VEK_LINK_STATE* state) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_LINK, "Entering _VekK30xResetLink ....\n");
    if (!_VekIsAdapterHandleValid(handle)) {
        return VekTraceFailure(VEK_INVALID_HANDLE, VEK_TRACE_LINK,
                               "VekK30x failed because parameters were invalid\n");
    }
    (void)_VekK30xInitPhyParamsIfNeeded(handle);  // the link is set up through it
    // Has to be read before TakeSettings overwrites it, as ApplySettings may need to put it back.
    const uint32_t old_loopback = handle->LinkSettings.LoopbackMode;
    // A copy, so that the loopback mode ApplySettings writes into its settings does not reach the
    // remembered ones.
    VEK_LINK_SETTINGS own_settings = handle->LinkSettings;
    if (settings != nullptr) {
        TakeSettings(handle, *settings);
    } else {
        settings = &own_settings;
    }
    // The outcome depends on LinkEstablished, so a state is read even for a caller who wants none.
    VEK_LINK_STATE own_state = {};
    own_state.Size = sizeof own_state;
    return ResetLink(handle, settings, old_loopback, state != nullptr ? state : &own_state);
}

VEK_STATUS _VekK30xGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    const VEK_STATUS status = ReadLinkState(handle, state);
    VekDebugPrint(VEK_TRACE_LOOPBACK, "_VekK30xGetLinkState: returning(%08X)\n", status);
    // The fields are printed only after success, because on failure the state may be a null
    // pointer.
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_LOOPBACK, " LinkEstablished = %d\n", state->LinkEstablished);
    VekDebugPrint(VEK_TRACE_LOOPBACK, " LinkSpeedDuplex = 0x%x\n", state->LinkSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LOOPBACK, " MediaType       = %d\n", state->MediaType);
    VekDebugPrint(VEK_TRACE_LOOPBACK, " LoopbackMode    = 0x%x\n", state->LoopbackMode);
    return VEK_SUCCESS;
}

// Tells whether the interrupt cause register shows a link change, not whether the link is up; a
// link that goes down can make it true as well. An invalid handle gives 0.
uint8_t _VekK30xIsLinkUp(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) &&
           (_VekReadMacRegister32Value(handle, DOVRA_INTERRUPT_CAUSE) & INTERRUPT_LINK_CHANGED) !=
               0;
}

VEK_STATUS _VekK30xGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode, uint32_t media_type) {
    *mode = K30xIsChipset(handle->MacType) ? LoopbackOfChipset(_VekK30xHw(handle))
                                           : LoopbackOfController(handle, media_type);
    // What the registers show comes before what was remembered. The remembered mode covers loops
    // they do not show, and only the answer is corrected below: the stored field keeps its value.
    if (*mode != VEK_LOOPBACK_NONE) return VEK_SUCCESS;
    *mode = _VekK30xInterface(handle)->LoopbackMode;
    // A reset of the PHY has ended its loopback.
    if (*mode == VEK_LOOPBACK_PHY && VekGetMediaType(handle) == VEK_MEDIA_COPPER &&
        _VekK30xIsPhyLoopback(handle, false)) {
        *mode = VEK_LOOPBACK_NONE;
    }
    return VEK_SUCCESS;
}
