/*
 * Sets up the link of a port, tells its state and media, and switches the line loopback.
 * handle->LinkSettings is what the calls share: a reset stores there what it was given, checks the
 * speeds against what the port can do now, and programs the loopback before the link. The state
 * query may itself reset the link from those settings, and a reset may ask for the state, so the
 * stored settings must be right by then. The PHY is initialised anew before the link or the
 * capabilities are read.
 */
#include "module3/link/lorvex_link_control.h"

#include "adapter.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/phy/lorvex_i2c.h"
#include "module3/hardware/v129/lorvex_V129_link.h"
#include "module3/hardware/v345/lorvex_V345.h"
#include "module3/hardware/v345/lorvex_V345_copper.h"
#include "module3/link/lorvex_loopback.h"
#include "module3/lorvex_adapter.h"
#include "module3/phy/lorvex_phy_access.h"
#include "registers/repeated_write.h"
#include "traffic/shared_word.h"

namespace {

constexpr uint32_t PINS_LINK_SIGNAL = 1u << 0;

constexpr uint32_t INTERRUPT_CAUSES = 0x800;
constexpr uint32_t CAUSE_LINK_CHANGED = 1u << 20;

constexpr uint32_t PAUSE_TIMES = 0x3200;  // two in each register
constexpr BIT_FIELD PAUSE_TIME_ODD = Bits(31, 16);
constexpr BIT_FIELD PAUSE_TIME_EVEN = Bits(15, 0);

constexpr uint32_t LINE_CONTROL = 0x42B8;
constexpr uint32_t LINE_CONTROL_LOOPBACK = 1u << 11;

constexpr LORVEX_PHY_REGISTER XS_CONTROL = {4, 0};
constexpr uint16_t XS_CONTROL_LINE_LOOPBACK = 1u << 14;

constexpr uint32_t kSfpCopper = 0;
constexpr uint32_t kSfpOptics = 1;
constexpr uint32_t kSfpAbsent = 2;
constexpr uint32_t kSfpUnknown = 3;

constexpr uint32_t kV128LinkResetMs = 150;

// The speeds are the hardware code's own bits and are passed on unchanged. A bit without an entry
// here is dropped from the capabilities and told as 0 in the link state.
constexpr struct {
    uint32_t Speed;
    const char* Name;
} kSpeeds[] = {
    {LORVEX_SPEED_10G, "10gb"}, {LORVEX_SPEED_5G, "5gb"},     {LORVEX_SPEED_2_5G, "2.5gb"},
    {LORVEX_SPEED_1G, "1gb"},   {LORVEX_SPEED_100M, "100mb"}, {LORVEX_SPEED_10M, "10mb"},
};

void TraceSettings(const VEK_LINK_SETTINGS& settings) {
    VekDebugPrint(VEK_TRACE_LINK, "VekLorvexResetLink - New specified settings:\n");
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegEnabled               = %d\n", settings.AutoNegEnabled);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedFlowControl = 0x%X\n",
                  settings.AutoNegAdvertisedFlowControl);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedSpeedDuplex = 0x%X\n",
                  settings.AutoNegAdvertisedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " ForcedSpeedDuplex            = 0x%X\n",
                  settings.ForcedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " LoopbackMode                 = 0x%X\n", settings.LoopbackMode);
}

// Only a value of exactly 1 means negotiation; with anything else the forced speed counts and the
// advertised ones are ignored.
uint32_t SpeedsOf(const VEK_LINK_SETTINGS& settings) {
    return settings.AutoNegEnabled == 1 ? settings.AutoNegAdvertisedSpeedDuplex
                                        : settings.ForcedSpeedDuplex;
}

// Speeds that nobody has chosen become all that the port has now.
void RenewDefaultSpeeds(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    const uint32_t speeds = SpeedsOf(*settings);
    // Speeds equal to DefaultSpeeds count as not chosen, so a new module may change them. Any
    // other choice, such as 1 Gb on a module for 1 and 10, is kept even if the new module lacks
    // it.
    if (speeds != 0 && speeds != _VekLorvexInterface(handle)->DefaultSpeeds) return;
    const uint32_t flow_control = settings->AutoNegAdvertisedFlowControl;
    _VekLorvexInitializeLinkSettings(handle, settings);
    settings->AutoNegAdvertisedFlowControl = flow_control;
}

// False when the port lacks one of the speeds asked for. Only stored settings are changed.
bool ChooseSpeeds(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings, bool stored,
                  uint32_t* speeds) {
    VekDebugPrint(VEK_TRACE_LINK, "VEK_LOOPBACK_MODE_NONE is set\n");
    _VekLorvexHw(handle)->phy.module_check_pending = true;
    uint32_t capabilities = 0;
    (void)VekGetLinkCapabilities(handle, &capabilities);
    // Settings that a caller has just given are left as they are. The speeds are read again
    // afterwards, because a renewal may have changed them.
    if (stored && SpeedsOf(*settings) != capabilities) RenewDefaultSpeeds(handle, settings);
    *speeds = SpeedsOf(*settings);
    // Every speed asked for must be there: with capabilities of 0xA8, 0x28 passes, while 0x420
    // leaves 0x400 and is refused, although 0x20 alone would do.
    const bool supported = (*speeds & ~capabilities) == 0;
    if (settings->AutoNegEnabled != 1) {
        VekDebugPrint(VEK_TRACE_LINK,
                      supported ? "Forced link reset\n" : "Forcing an unsupported speed\n");
        return supported;
    }
    VekDebugPrint(VEK_TRACE_LINK, "Autoneg link reset\n");
    if (!supported) {
        VekDebugPrint(VEK_TRACE_LINK,
                      "Unsupported autoneg speed settings 0x%X, adapter capabilities 0x%X\n",
                      *speeds, capabilities);
    }
    return supported;
}

VEK_STATUS ApplySettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS settings, bool stored) {
    const uint32_t mode = settings.LoopbackMode;
    uint32_t speeds = 0;
    // With a loopback the speeds are not checked. A refusal leaves before the copy with its
    // possibly renewed speeds is stored, and before the loopback or the link is programmed, so the
    // link keeps running as it did.
    if (mode == VEK_LOOPBACK_NONE && !ChooseSpeeds(handle, &settings, stored, &speeds)) {
        return VEK_INVALID_PARAMETER;
    }
    handle->LinkSettings = settings;
    const VEK_STATUS status = _VekLorvexApplyLinkLoopback(handle, &settings);
    lorvex_hw* hw = _VekLorvexHw(handle);
    // The link is set up even if applying the loopback setting failed; the status returned is that
    // of the loopback alone.
    if (mode == VEK_LOOPBACK_NONE) {
        VekDebugPrint(VEK_TRACE_LINK, "Calling lorvex_setup_link\n");
        (void)lorvex_setup_link(hw, speeds, false);
    }
    if (handle->MacType == VEK_MAC_V129 && mode == LORVEX_LOOPBACK_TRANSCEIVER) {
        (void)lorvex_reset_pipeline_V129(hw);
    }
    // A cable and a loopback plug also work on a port that has no setting for them.
    const bool over_the_wire = mode == VEK_LOOPBACK_NONE || mode == VEK_LOOPBACK_EXTERNAL;
    return over_the_wire && status == VEK_NOT_IMPLEMENTED ? VEK_SUCCESS : status;
}

bool HasLink(lorvex_hw* hw, uint32_t* speed, bool wait) {
    // Stays false if the check fails without an answer, which then counts as no link.
    bool link_up = false;
    (void)lorvex_check_link(hw, speed, &link_up, wait);
    return link_up;
}

bool FindLink(VEK_ADAPTER_HANDLE handle, uint32_t* speed) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    (void)_VekLorvexInitializePhy(handle);
    if (HasLink(hw, speed, false)) return true;
    // The reset runs from the stored settings and is given no state to fill: with one it would ask
    // for the link state, which comes back here, and the two could call each other without end.
    if (hw->phy.dual_speed_fiber) {
        (void)VekResetLink(handle, nullptr, nullptr);
        if (HasLink(hw, speed, false)) return true;
    }
    // Only the external PHY gets a last try: its alarm is handled, and then the check is allowed
    // to wait for the link.
    if (hw->phy.type != LORVEX_PHY_EXTERNAL_T) return false;
    (void)lorvex_handle_link_alarm(hw);
    return HasLink(hw, speed, true);
}

// 0 for an unknown one.
uint32_t ReportSpeed(uint32_t speed) {
    for (const auto& known : kSpeeds) {
        if (known.Speed != speed) continue;
        VekDebugPrint(VEK_TRACE_LOOPBACK, "%s full link found.\n", known.Name);
        return speed;
    }
    return 0;
}

struct PAUSE_TIME_PLACE {
    uint32_t Register;
    BIT_FIELD Field;
};

PAUSE_TIME_PLACE CurrentPauseTime(VEK_ADAPTER_HANDLE handle) {
    // Loaded once, so that the register and the half come from the same queue number even if it
    // changes meanwhile. Queue 3 gives 0x3200 + 4 * 1 = 0x3204 and the upper half, queue 2 the
    // lower half of the same register.
    const uint32_t queue = VekLoadShared(_VekLorvexInterface(handle)->CurrentTxQueue);
    return {PAUSE_TIMES + 4 * (queue / 2), queue % 2 != 0 ? PAUSE_TIME_ODD : PAUSE_TIME_EVEN};
}

bool HasCage(lorvex_hw* hw) {
    const uint32_t media = lorvex_get_media_type(hw);
    return media == LORVEX_MEDIA_FIBER || media == LORVEX_MEDIA_FIBER_QSFP;
}

// An empty cage may have got a module since; not every query of the link looks into it.
uint32_t FindModule(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    // A module already identified is not identified again here. On types other than V128 something
    // must first answer in the cage; V128 goes straight to the identification.
    if (hw->phy.module_type == LORVEX_MODULE_ABSENT && HasCage(hw) &&
        (handle->MacType == VEK_MAC_V128 || lorvex_module_answers(hw))) {
        (void)hw->phy.ops.identify_sfp(hw);
    }
    return hw->phy.module_type;
}

uint32_t ReportMedia(uint32_t media, const char* name) {
    VekDebugPrint(VEK_TRACE_LOOPBACK, "Media type is %s.\n", name);
    return media;
}

}  // namespace

VEK_STATUS VekLorvexResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                              VEK_LINK_STATE* state) {
    VEK_LINK_SETTINGS* stored = VekAllocate<VEK_LINK_SETTINGS>();
    // Taken before the caller's settings overwrite it; a loopback that fails goes back to this
    // mode.
    const uint32_t loopback_before = handle->LinkSettings.LoopbackMode;
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_LINK, "Entering VekLorvexResetLink ....\n");
    if (settings != nullptr) {
        handle->LinkSettings = *settings;
        TraceSettings(*settings);
    } else if (VekGetLinkSettings(handle, stored) == VEK_SUCCESS) {
        // From here on `settings == stored` tells ApplySettings that the speeds may be renewed. If
        // the stored ones could not be had, `settings` stays null and the result is
        // VEK_NOT_ENOUGH_SPACE.
        settings = stored;
    }
    const VEK_STATUS status = settings != nullptr
                                  ? ApplySettings(handle, *settings, settings == stored)
                                  : VEK_NOT_ENOUGH_SPACE;
    // Else every later reset without settings would ask for the refused one again.
    if (status != VEK_SUCCESS && handle->LinkSettings.LoopbackMode != VEK_LOOPBACK_NONE) {
        // Only the mode goes back; the speeds that came with the failed loopback stay stored.
        handle->LinkSettings.LoopbackMode = loopback_before;
    }
    // Comes after the mode has been put right, as the query may reset the link from the stored
    // settings.
    if (state != nullptr) (void)VekGetLinkState(handle, state);
    VekFreeMemory(stored);
    if (handle->MacType == VEK_MAC_V128) VekDelayMilliseconds(kV128LinkResetMs);
    return status;
}

VEK_STATUS VekLorvexGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    VekDebugPrint(VEK_TRACE_LOOPBACK, "Checking for loopback mode\n");
    (void)_VekLorvexGetLoopbackMode(handle, &state->LoopbackMode);
    VekDebugPrint(VEK_TRACE_LOOPBACK, "No loopback mode. reading the LINKS register 0x42A4.\n");
    uint32_t speed = 0;
    const bool link_up = FindLink(handle, &speed);
    VekDebugPrint(VEK_TRACE_LOOPBACK, link_up ? "Links up bit Bit 30 indicates adapter has link.\n"
                                              : "No Link according to bit 30 of LINKS register.\n");
    state->Size = sizeof *state;
    state->LinkEstablished = link_up;
    state->MediaPresent = link_up;
    state->LinkSpeedDuplex = link_up ? ReportSpeed(speed) : 0;
    // What the port advertises by its settings, not what it has agreed on with its partner.
    state->LinkFlowControl = handle->LinkSettings.AutoNegAdvertisedFlowControl;
    state->MediaType = _VekLorvexGetMediaType(handle);

    VekDebugPrint(VEK_TRACE_LOOPBACK, "VekLorvexGetLinkState: returning(%08X)\n", VEK_SUCCESS);
    VekDebugPrint(VEK_TRACE_LOOPBACK, " LinkEstablished = %d\n", state->LinkEstablished);
    VekDebugPrint(VEK_TRACE_LOOPBACK, " LinkSpeedDuplex = 0x%x\n", state->LinkSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LOOPBACK, " MediaType       = %d\n", state->MediaType);
    VekDebugPrint(VEK_TRACE_LOOPBACK, " LoopbackMode    = 0x%x\n", state->LoopbackMode);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (settings == nullptr) return VEK_INVALID_PARAMETER;
    *settings = handle->LinkSettings;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* speeds) {
    if (handle == nullptr || speeds == nullptr) return VEK_INVALID_PARAMETER;
    (void)_VekLorvexInitializePhy(handle);
    uint32_t reported = 0;
    bool negotiates = false;
    (void)lorvex_get_link_capabilities(_VekLorvexHw(handle), &reported, &negotiates);
    *speeds = 0;
    for (const auto& known : kSpeeds) *speeds |= reported & known.Speed;
    return VEK_SUCCESS;
}

uint8_t _VekLorvexIsLinkStateChanged(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    // This read takes the pending causes away, so one change is told by one call only.
    if ((_VekReadMacRegister32Value(handle, INTERRUPT_CAUSES) & CAUSE_LINK_CHANGED) != 0) return 1;
    lorvex_hw* hw = _VekLorvexHw(handle);
    // For a dual-rate module this is a state and not an event: it is told by every call while the
    // pin is low and no link is up. A caller that then asks for the link state sets off the reset
    // in FindLink.
    if (hw->phy.dual_speed_fiber) {
        return (_VekReadMacRegister32Value(handle, LORVEX_PINS) & PINS_LINK_SIGNAL) == 0 &&
               (_VekReadMacRegister32Value(handle, LORVEX_LINKS) & LORVEX_LINKS_UP) == 0;
    }
    if (hw->phy.type != LORVEX_PHY_EXTERNAL_T ||
        (hw->phy.mgmt_phy_select & LORVEX_MGMT_SELECT_INTERNAL_KR) != 0) {
        return 0;
    }
    bool changed = false;
    (void)lorvex_read_ext_phy_alarms_t_V345em(hw, &changed);
    // The internal side has to follow the external PHY, so it is set up again before the change is
    // told; the caller need not reset the link for it.
    if (changed) (void)lorvex_setup_internal_phy_link(hw);
    return changed;
}

VEK_STATUS _VekLorvexGetAutoNegotiationAdvertisement(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const PAUSE_TIME_PLACE place = CurrentPauseTime(handle);
    *value = GetBits(_VekReadMacRegister32Value(handle, place.Register), place.Field);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetLinkSettingsOverride(VEK_ADAPTER_HANDLE handle, uint32_t value) {
    // The field is replaced as a whole. For queue 3 the mask is 0xFFFF0000, and a value of 0x40034
    // is cut to 16 bits and becomes 0x00340000, so the pause time of queue 2 stays.
    const PAUSE_TIME_PLACE place = CurrentPauseTime(handle);
    (void)_VekChangeMacRegister32(handle, place.Register, PutBits(0u, place.Field, UINT32_MAX),
                                  PutBits(0u, place.Field, value));
    return VEK_SUCCESS;
}

uint32_t _VekLorvexGetMediaType(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_MEDIA_UNKNOWN;
    switch (lorvex_get_media_type(_VekLorvexHw(handle))) {
        case LORVEX_MEDIA_FIBER:
        case LORVEX_MEDIA_FIBER_FIXED:
        case LORVEX_MEDIA_FIBER_OTHER:
        case LORVEX_MEDIA_CX4:
            return ReportMedia(VEK_MEDIA_FIBER, "fiber");
        case LORVEX_MEDIA_FIBER_QSFP:
            return ReportMedia(VEK_MEDIA_QSFP, "QSFP");
        case LORVEX_MEDIA_COPPER:
            return ReportMedia(VEK_MEDIA_COPPER, "copper");
        case LORVEX_MEDIA_BACKPLANE:
            return ReportMedia(VEK_MEDIA_SERDES, "SerDes");
    }
    return VEK_MEDIA_UNKNOWN;
}

uint32_t _VekLorvexGetSfpType(VEK_ADAPTER_HANDLE handle) {
    // The layer itself is not used. The call goes first because it may identify a module that has
    // come since, and the type read below would otherwise be an old one.
    uint32_t layer = 0;
    (void)_VekLorvexGetSfpModuleType(handle, &layer);  // looks into the cage
    switch (_VekLorvexHw(handle)->phy.module_type) {
        case LORVEX_MODULE_V128_PASSIVE:
        case LORVEX_MODULE_PASSIVE_PORT0:
        case LORVEX_MODULE_PASSIVE_PORT1:
        case LORVEX_MODULE_ACTIVE_PORT0:
        case LORVEX_MODULE_ACTIVE_PORT1:
        case LORVEX_MODULE_1G_T_PORT0:
        case LORVEX_MODULE_1G_T_PORT1:
            return kSfpCopper;
        case LORVEX_MODULE_V128_SR:
        case LORVEX_MODULE_V128_LR:
        case LORVEX_MODULE_SR_LR_PORT0:
        case LORVEX_MODULE_SR_LR_PORT1:
        case LORVEX_MODULE_1G_SX_PORT0:
        case LORVEX_MODULE_1G_SX_PORT1:
        case LORVEX_MODULE_1G_LX_PORT0:
        case LORVEX_MODULE_1G_LX_PORT1:
        case LORVEX_MODULE_ER_PORT0:
        case LORVEX_MODULE_ER_PORT1:
            return kSfpOptics;
        case LORVEX_MODULE_ABSENT:
            return kSfpAbsent;
    }
    return kSfpUnknown;
}

VEK_STATUS _VekLorvexGetSfpModuleType(VEK_ADAPTER_HANDLE handle, uint32_t* type) {
    if (type == nullptr) return VEK_INVALID_PARAMETER;
    *type = FindModule(handle) == LORVEX_MODULE_ABSENT
                ? LORVEX_LAYER_NONE
                : lorvex_get_supported_physical_layer(_VekLorvexHw(handle));
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexInitializePhy(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    // The pointer may be null, and a failed init does not stop the identification, whose result
    // alone is returned.
    if (hw->phy.ops.init != nullptr) (void)hw->phy.ops.init(hw);
    return _VekLorvexPassOn(lorvex_identify_phy(hw));
}

VEK_STATUS _VekLorvexSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    VEK_LINK_STATE state = {};
    (void)VekGetLinkState(handle, &state);
    const bool on = enable == 1;
    // This PHY has a switch of its own, which is set whatever loopback mode the port is in; the
    // check below is for the controller's bit.
    if (_VekLorvexHw(handle)->phy.type == LORVEX_PHY_TNX) {
        return _VekLorvexChangePhyRegister(handle, XS_CONTROL, XS_CONTROL_LINE_LOOPBACK,
                                           on ? XS_CONTROL_LINE_LOOPBACK : 0);
    }
    // Refused only when switching on, so that the bit can be cleared in whatever mode the port is.
    if (on && state.LoopbackMode != VEK_LOOPBACK_NONE) return VEK_NOT_IMPLEMENTED;
    (void)_VekChangeMacRegister32(handle, LINE_CONTROL, LINE_CONTROL_LOOPBACK,
                                  on ? LINE_CONTROL_LOOPBACK : 0);
    return VEK_SUCCESS;
}
