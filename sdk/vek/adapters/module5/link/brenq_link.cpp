/*
 * Reports the state of the link and applies link settings, translating speeds, pause bits and
 * media types between the firmware's codes and the library's. The state comes from the link
 * register or from firmware commands, depending on how the adapter was opened. A reset stores the
 * caller's settings in the adapter's record, merges them into the configuration that the PHY has
 * now and sends that back as one command; loopback is left before this step and entered after it.
 * The stored settings, and the PHY configuration saved from before them, carry over from one reset
 * to the next.
 */
#include "module5/link/brenq_link.h"

#include <utility>

#include "adapter.h"
#include "module5/brenq_port_access.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_port_registers.h"
#include "module5/link/brenq_link_modes.h"
#include "module5/link/brenq_loopback.h"
#include "module5/phy/brenq_phy.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t kFpgaSpeeds = VEK_SPEED_100M | VEK_SPEED_1G;
constexpr uint32_t kCapabilitiesSettleMs = 10;
// The pauses between five attempts at most, 1500 ms in all.
constexpr uint32_t kCapabilitiesRetryMs[] = {100, 200, 400, 800};
constexpr uint16_t kFirmwareWithLinkEnable = 4;  // major version

struct SPEED {
    uint8_t Firmware;
    uint32_t Library;
};

// The firmware's codes are used both as one speed and as bits of a mask, so one table serves
// LibrarySpeed, LibrarySpeeds and FirmwareSpeeds.
constexpr SPEED kSpeeds[] = {
    {BRENQ_LINK_SPEED_100M, VEK_SPEED_100M}, {BRENQ_LINK_SPEED_1G, VEK_SPEED_1G},
    {BRENQ_LINK_SPEED_10G, VEK_SPEED_10G},   {BRENQ_LINK_SPEED_40G, VEK_SPEED_40G},
    {BRENQ_LINK_SPEED_20G, VEK_SPEED_20G},   {BRENQ_LINK_SPEED_25G, VEK_SPEED_25G},
};

// By the speed field of the link register.
constexpr uint32_t kDiscreteRegisterSpeeds[8] = {
    VEK_SPEED_100M, VEK_SPEED_1G, VEK_SPEED_10G, VEK_SPEED_40G, VEK_SPEED_20G,
};
// In both tables entries 5 to 7 are left 0, so such a field value reports no speed.
constexpr uint32_t kIntegratedRegisterSpeeds[8] = {
    VEK_SPEED_100M, VEK_SPEED_1G, VEK_SPEED_2500M, VEK_SPEED_2500M_OTHER, VEK_SPEED_10G,
};

constexpr uint32_t kOtherFiberMedia = 4;

// What the Qlx PHY advertises, in the standard's register and in one of its own.
constexpr uint32_t QLX_NEGOTIATION_DEVICE = 7;
constexpr uint32_t QLX_ADVERTISED = 0x11;
constexpr uint16_t QLX_ADVERTISED_ALL = 0xFFE0;
constexpr uint16_t QLX_ADVERTISED_SLOW = 0x00A0;
constexpr uint32_t QLX_EXTRA_ADVERTISED = 0x8014;
constexpr uint16_t QLX_EXTRA_ADVERTISED_ALL = 0x0330;

enum NEGOTIATION_MODE : uint32_t {
    NEGOTIATES_SLOW = 0,
    NEGOTIATES_STANDARD = 1,
    NEGOTIATES_EXTRA = 2,
    NEGOTIATES_BOTH = 3,
    NEGOTIATES_NOTHING = 4,
    NEGOTIATES_ALL = 5,
};

// Expects both values already masked to the bits of interest, since it compares them exactly. The
// full set is tested first because it would otherwise count as NEGOTIATES_BOTH. For example 0xFFE0
// with 0x0330 gives NEGOTIATES_ALL, 0xFFE0 with 0x0010 NEGOTIATES_BOTH, 0x00A0 with 0
// NEGOTIATES_SLOW, and 0x0080 with 0 NEGOTIATES_STANDARD.
NEGOTIATION_MODE NegotiationMode(uint16_t standard, uint16_t extra) {
    if (standard == QLX_ADVERTISED_ALL && extra == QLX_EXTRA_ADVERTISED_ALL) return NEGOTIATES_ALL;
    if (extra != 0) return standard != 0 ? NEGOTIATES_BOTH : NEGOTIATES_EXTRA;
    if (standard == 0) return NEGOTIATES_NOTHING;
    return standard == QLX_ADVERTISED_SLOW ? NEGOTIATES_SLOW : NEGOTIATES_STANDARD;
}

// Matches the whole value, not a bit in it; a code without an entry gives 0, which LibrarySpeeds
// relies on for the bits that are not set.
uint32_t LibrarySpeed(uint32_t firmware_speed) {
    for (const SPEED& speed : kSpeeds) {
        if (speed.Firmware == firmware_speed) return speed.Library;
    }
    return 0;
}

// The media type costs a firmware command, so it is asked for only when 1 Gb/s is in the mask at
// all.
uint32_t WithoutWithheld(VEK_ADAPTER_HANDLE handle, uint32_t speeds) {
    const bool withheld = (speeds & VEK_SPEED_1G) != 0 && _VekBrenqWithholds1Gb(handle);
    return withheld ? speeds & ~VEK_SPEED_1G : speeds;
}

uint32_t LibrarySpeeds(uint8_t firmware_speeds) {
    uint32_t speeds = 0;
    for (const SPEED& speed : kSpeeds) speeds |= LibrarySpeed(firmware_speeds & speed.Firmware);
    return speeds;
}

// Half duplex at 100 Mb/s has no entry of its own and shares the firmware's bit for 100 Mb/s. A
// speed that the table lacks is dropped without an error.
uint8_t FirmwareSpeeds(uint32_t speeds) {
    uint8_t firmware_speeds = (speeds & VEK_SPEED_100M_HALF) != 0 ? BRENQ_LINK_SPEED_100M : 0;
    for (const SPEED& speed : kSpeeds) {
        if ((speeds & speed.Library) != 0) firmware_speeds |= speed.Firmware;
    }
    return firmware_speeds;
}

struct MEDIA {
    uint32_t Type;
    const char* Trace;
};

MEDIA LibraryMedia(const brenq_hw& hw) {
    constexpr MEDIA kCopper = {VEK_MEDIA_COPPER, "Media type is copper.\n"};
    const uint32_t media = hw.link.media_type;
    switch (media) {
        case BRENQ_MEDIA_COPPER:
            return kCopper;
        case BRENQ_MEDIA_FIBER:
        case kOtherFiberMedia:
            return {VEK_MEDIA_FIBER, "Media type is fiber.\n"};
        case BRENQ_MEDIA_BACKPLANE:
            return {VEK_MEDIA_BACKPLANE, "Media type is backplane.\n"};
        case BRENQ_MEDIA_DIRECT_ATTACH:
            return {VEK_MEDIA_DIRECT_ATTACH, "Media type is Direct Attach.\n"};
    }
    // Reached only when the firmware's media type matches no case above; these two devices then
    // count as copper.
    if (hw.device_id == VEK_DEVICE_R862_T1 || hw.device_id == VEK_DEVICE_R862_T2) return kCopper;
    return {VEK_MEDIA_UNKNOWN, "Media type unknown.\n"};
}

// A failed query does not end the filling: the remaining fields are taken from what brenq_hw::link
// holds, and the failure is returned at the end.
VEK_STATUS GetLinkStateFromFirmware(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    brenq_hw* hw = _VekBrenqHw(handle);
    state->Size = sizeof *state;
    hw->link.refresh = true;
    bool link_up = false;
    const brenq_status result = brenq_get_link_status(hw, &link_up);
    state->LinkEstablished = link_up;
    state->MediaPresent = (hw->link.current.link_flags & BRENQ_LINK_MEDIA_PRESENT) != 0;
    const VEK_STATUS loopback_status = _VekBrenqGetLoopbackMode(handle, &state->LoopbackMode);
    // This failure is traced but not returned, so the caller sees mode 0 and the status of the
    // other queries.
    if (_VekBrenqGetPhyAutonegotiationMode(handle, &state->AutoNegMode) != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_LOOPBACK, "Can't read AutoNegotiation mode.\n");
    }
    state->LinkSpeedDuplex = LibrarySpeed(hw->link.current.link_speed);
    state->MediaType = _VekBrenqGetMediaType(handle);
    state->LinkFlowControl = hw->link.current_flow_control;
    // A failed link query outranks the status of the loopback query.
    return result == BRENQ_SUCCESS ? loopback_status : VEK_ADMINQ_COMMAND_FAILED;
}

// Only BRENQ_PHY_ASK_AGAIN is worth another attempt; any other result ends the loop at once. After
// the last pause that same code may still come back, and the caller counts it as a failure like
// the rest.
brenq_status ReadCapabilitiesPatiently(brenq_hw* hw, brenq_phy_capabilities* capabilities) {
    brenq_status result = brenq_aq_get_phy_capabilities(hw, false, true, capabilities);
    for (const uint32_t pause : kCapabilitiesRetryMs) {
        if (result != BRENQ_PHY_ASK_AGAIN) break;
        VekDelayMilliseconds(pause);
        result = brenq_aq_get_phy_capabilities(hw, false, true, capabilities);
    }
    return result;
}

void TraceSettings(VEK_DEBUG_MASK category, const char* title, const VEK_LINK_SETTINGS& settings) {
    VekDebugPrint(category, "%s", title);
    VekDebugPrint(category, " AutoNegEnabled               = %d\n", settings.AutoNegEnabled);
    VekDebugPrint(category, " AutoNegAdvertisedFlowControl = 0x%X\n",
                  settings.AutoNegAdvertisedFlowControl);
    VekDebugPrint(category, " AutoNegAdvertisedSpeedDuplex = 0x%X\n",
                  settings.AutoNegAdvertisedSpeedDuplex);
    VekDebugPrint(category, " ForcedSpeedDuplex            = 0x%X\n", settings.ForcedSpeedDuplex);
    VekDebugPrint(category, " LoopbackMode                 = 0x%X\n", settings.LoopbackMode);
}

// ---- Resetting the link

uint8_t NegotiationAbilities(const brenq_hw& hw, bool negotiate, uint8_t abilities) {
    // Both bits are cleared first, so that the values read from the PHY do not survive by
    // accident. Firmware with a major version below 4 is sent no link-enable bit.
    abilities &= ~(BRENQ_PHY_LINK_ENABLED | BRENQ_PHY_AUTONEGOTIATION);
    if (hw.aq.firmware_major >= kFirmwareWithLinkEnable) abilities |= BRENQ_PHY_LINK_ENABLED;
    return negotiate ? abilities | BRENQ_PHY_AUTONEGOTIATION : abilities;
}

// An unsupported speed is traced but stays in the mask. If 100 Mb/s and 10 Gb/s are asked for and
// the PHY has 1 and 10 Gb/s, `speeds & ~supported` leaves 100 Mb/s, the trace is written, and both
// speeds are returned.
uint32_t RequestedSpeeds(const VEK_LINK_SETTINGS& settings, uint32_t supported) {
    const bool negotiate = settings.AutoNegEnabled == 1;
    const uint32_t speeds =
        negotiate ? settings.AutoNegAdvertisedSpeedDuplex : settings.ForcedSpeedDuplex;
    VekDebugPrint(VEK_TRACE_LINK, "%s link reset\n", negotiate ? "Autoneg" : "Forced");
    if ((speeds & ~supported) != 0) {
        VekDebugPrint(VEK_TRACE_LINK, "%s an unsupported speed\n",
                      negotiate ? "AutoNeg" : "Forcing");
    }
    return speeds;
}

// Gives only the bits to add. VEK_FLOW_CONTROL_NONE and unknown values add none, so removing old
// bits is up to ConfigurePhy.
uint8_t PauseAbilities(uint32_t flow_control) {
    switch (flow_control) {
        case VEK_FLOW_CONTROL_RECEIVE:
            return BRENQ_PHY_PAUSE_RECEIVE;
        case VEK_FLOW_CONTROL_TRANSMIT:
            return BRENQ_PHY_PAUSE_TRANSMIT;
        case VEK_FLOW_CONTROL_BOTH:
            return BRENQ_PHY_PAUSE_RECEIVE | BRENQ_PHY_PAUSE_TRANSMIT;
    }
    return 0;
}

// A register that cannot be read is left alone. No failure here ends the link reset.
void SetMacFlowControl(VEK_ADAPTER_HANDLE handle, bool on) {
    (void)_VekBrenqSetGuardedField(handle, BRENQ_TRANSMIT_PAUSE, BRENQ_TRANSMIT_PAUSE_MODE,
                                   on ? BRENQ_TRANSMIT_PAUSE_ON : 0);
    (void)_VekBrenqChangeGuardedRegister(handle, BRENQ_RECEIVE_PAUSE, [&](uint32_t value) {
        return on ? PutBits(value, BRENQ_RECEIVE_PAUSE_MODE, BRENQ_RECEIVE_PAUSE_ON) : value;
    });
}

// The adapter's settings begin without flow control, whatever the PHY advertises: only another one
// than theirs replaces that. They take it over as soon as the PHY has it.
VEK_STATUS ConfigurePhy(VEK_ADAPTER_HANDLE handle, uint32_t flow_control) {
    VEK_LINK_SETTINGS& settings = handle->LinkSettings;
    uint32_t supported = 0;
    // The capabilities serve only the trace about unsupported speeds, yet a failure to read them
    // ends the reset here.
    const VEK_STATUS status = VekGetLinkCapabilities(handle, &supported);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_LINK, "ERROR: Failed to get link capabilities\n");
        return status;
    }
    brenq_phy_config config{};
    if (!_VekBrenqReadPhyConfiguration(handle, &config)) return VEK_ADAPTER_RESET_FAILED;

    const uint32_t speeds = RequestedSpeeds(settings, supported);
    // Nothing has been written to the PHY or the MAC up to here, so a partitioned port keeps its
    // configuration. ResetRealLink takes this status as a reason to go on with the loopback, not
    // to stop.
    if (_VekBrenqRefusesLinkSettings(handle)) return VEK_NOT_SUPPORTED_IN_MODE;
    constexpr uint8_t kPause = BRENQ_PHY_PAUSE_RECEIVE | BRENQ_PHY_PAUSE_TRANSMIT;
    // With NONE stored and NONE asked for, the PHY's pause bits stay as read. With NONE stored and
    // RECEIVE asked for, both are cleared and the receive bit is set. With BOTH stored and NONE
    // asked for, both are cleared and none is added.
    if (flow_control != settings.AutoNegAdvertisedFlowControl) config.abilities &= ~kPause;
    config.abilities |= PauseAbilities(flow_control);
    const bool wanted = flow_control != VEK_FLOW_CONTROL_NONE;
    // The MAC must agree with what the PHY advertises. If no flow control is asked for but the PHY
    // still has pause bits of its own, the MAC is left as it is.
    if (wanted || (config.abilities & kPause) == 0) SetMacFlowControl(handle, wanted);
    // An adapter that was opened without its queues begins with settings that are not in use. With
    // them the PHY keeps its speeds and negotiation, or gets back those that others have replaced.
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    // This is a reference, not a copy: when the next line saves the configuration just read,
    // `before` shows it, too.
    const brenq_phy_config& before = brenq->PhyBeforeLinkSettings;
    // Saved only while no settings are in use. Later resets would otherwise replace it with speeds
    // that the library itself had set, and there would be nothing left to give back.
    if (!brenq->HasLinkSettings) brenq->PhyBeforeLinkSettings = config;
    // Settings count as not in use only when negotiation is off and the forced speed is
    // VEK_LINK_SETTING_UNUSED.
    const bool in_use = settings.AutoNegEnabled == 1 || speeds != VEK_LINK_SETTING_UNUSED;
    const bool negotiate =
        in_use ? settings.AutoNegEnabled == 1 : (before.abilities & BRENQ_PHY_AUTONEGOTIATION) != 0;
    config.link_speeds =
        in_use ? FirmwareSpeeds(WithoutWithheld(handle, speeds)) : before.link_speeds;
    config.abilities = NegotiationAbilities(*_VekBrenqHw(handle), negotiate, config.abilities);
    // Needs the final `link_speeds`, because it compares the offered PHY types with them.
    _VekBrenqOfferTypesForSpeeds(handle, &config);
    if (!_VekBrenqApplyPhyConfiguration(handle, config)) return VEK_ADAPTER_RESET_FAILED;
    // Stored only once the PHY has accepted it. After a failure the old value stays, so the next
    // attempt still sees a difference and replaces the pause bits.
    settings.AutoNegAdvertisedFlowControl = flow_control;
    brenq->HasLinkSettings = in_use;
    return VEK_SUCCESS;
}

// Touches neither the stored settings nor the PHY's configuration. A loopback of
// VEK_LINK_SETTING_UNUSED asks for nothing and succeeds.
VEK_STATUS ResetFpgaLink(VEK_ADAPTER_HANDLE handle, uint32_t loopback) {
    if (loopback == VEK_LINK_SETTING_UNUSED || _VekBrenqSetLoopbackMode(handle, loopback)) {
        return VEK_SUCCESS;
    }
    VekDebugPrint(VEK_TRACE_LINK, "ERROR: Cannot set Loopback = 0x%X\n", loopback);
    return VEK_ADAPTER_RESET_FAILED;
}

VEK_STATUS ResetRealLink(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS* new_settings) {
    // The result is dropped on purpose: a change told before the reset is used up here and is not
    // reported by the next call as one that the reset caused.
    _VekBrenqCheckLinkStatusEvent(handle);
    VEK_LINK_STATE before{};
    // A failed query does not stop the reset, which may be what brings the link back. It is
    // remembered for the decision about loopback at the end.
    const bool state_known = VekGetLinkState(handle, &before) == VEK_SUCCESS;
    const uint32_t old_loopback = handle->LinkSettings.LoopbackMode;
    const uint32_t old_flow_control = handle->LinkSettings.AutoNegAdvertisedFlowControl;
    if (new_settings != nullptr) {
        handle->LinkSettings = *new_settings;
        // The new flow control must not be stored yet: ConfigurePhy compares the requested one
        // with this field to find out whether it changed.
        handle->LinkSettings.AutoNegAdvertisedFlowControl = old_flow_control;
        TraceSettings(VEK_TRACE_LINK, "VekBrenqResetLink - New specified settings:\n",
                      *new_settings);
    }
    // Holds the requested mode even when the stored one is put back below, so this reset still
    // tries the mode and reports its failure.
    const uint32_t loopback = handle->LinkSettings.LoopbackMode;
    // A mode that the adapter refuses would fail every later reset that brings no settings.
    if (!_VekBrenqHasLoopbackMode(handle, loopback))
        handle->LinkSettings.LoopbackMode = old_loopback;
    // Loopback is left before the PHY is configured, and only when the settings say
    // VEK_LOOPBACK_NONE; VEK_LINK_SETTING_UNUSED leaves a running loopback alone.
    if (before.LoopbackMode != VEK_LOOPBACK_NONE && loopback == VEK_LOOPBACK_NONE &&
        !_VekBrenqSetLoopbackMode(handle, VEK_LOOPBACK_NONE)) {
        VekDebugPrint(VEK_TRACE_LINK, "ERROR: Failed to reset Loopback mode to non = 0x%X\n",
                      loopback);
        return VEK_ADAPTER_RESET_FAILED;
    }

    // A function of a partitioned port may still loop its own frames back.
    const VEK_STATUS status =
        ConfigurePhy(handle, new_settings != nullptr ? new_settings->AutoNegAdvertisedFlowControl
                                                     : old_flow_control);
    // VEK_NOT_SUPPORTED_IN_MODE goes on to the loopback but stays in `status`, so the caller still
    // learns that speeds and flow control were not applied, even when the loopback succeeds.
    if (status != VEK_SUCCESS && status != VEK_NOT_SUPPORTED_IN_MODE) return status;
    if (loopback == VEK_LINK_SETTING_UNUSED) return status;
    // A failed query may have hidden a loopback that is still to be left, and the state shows only
    // one lane of a Qlx PHY.
    const bool may_be_looped =
        !state_known || (before.LoopbackMode == VEK_LOOPBACK_NONE && _VekBrenqHasQlxPhy(handle));
    // If the state was read, shows no loopback and the PHY is not a Qlx one, there is nothing to
    // leave and no command is sent. If the query failed, VEK_LOOPBACK_NONE is set once more to be
    // sure.
    if (loopback == VEK_LOOPBACK_NONE && !may_be_looped) return status;
    if (_VekBrenqSetLoopbackMode(handle, loopback)) return status;
    // The firmware may refuse it, too.
    if (loopback != VEK_LOOPBACK_NONE) handle->LinkSettings.LoopbackMode = old_loopback;
    VekDebugPrint(VEK_TRACE_LINK, "ERROR: Failed to set Loopback mode = 0x%X\n", loopback);
    return VEK_ADMINQ_COMMAND_FAILED;
}

VEK_STATUS TakeDefaultsFromPhy(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    // A failure here is kept until the end, and the second query still runs to learn whether the
    // PHY negotiates. If the second one fails, its status wins and AutoNegEnabled keeps the value
    // that the caller had set.
    const VEK_STATUS status =
        VekGetLinkCapabilities(handle, &settings->AutoNegAdvertisedSpeedDuplex);
    settings->ForcedSpeedDuplex = settings->AutoNegAdvertisedSpeedDuplex;

    brenq_phy_capabilities capabilities{};
    const brenq_status result = _VekBrenqFirmwareResult(handle, [&] {
        return brenq_aq_get_phy_capabilities(_VekBrenqHw(handle), false, true, &capabilities);
    });
    if (result != BRENQ_SUCCESS) {
        VekDebugPrint(VEK_TRACE_LOOPBACK, "ERROR: Cannot get PHY abilities - AQ cmd failed 0x%X\n",
                      result);
        return VEK_ADMINQ_COMMAND_FAILED;
    }
    // Brought down to 0 or 1, because ConfigurePhy compares this field with exactly 1.
    settings->AutoNegEnabled = (capabilities.abilities & BRENQ_PHY_AUTONEGOTIATION) != 0;
    return status;
}

}  // namespace

VEK_STATUS _VekBrenqGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    *state = {};
    const bool by_registers =
        _VekBrenqHw(handle)->simulated_link || (handle->InitFlags & VEK_INIT_EXCLUSIVE) == 0;
    const VEK_STATUS status = by_registers ? _VekBrenqGetLinkStateFromRegisters(handle, state)
                                           : GetLinkStateFromFirmware(handle, state);
    VekDebugPrint(VEK_TRACE_LOOPBACK, "Link status: %s, speed: 0x%X, loopback: 0x%X\n",
                  state->LinkEstablished != 0 ? "UP" : "DOWN", state->LinkSpeedDuplex,
                  state->LoopbackMode);
    return status;
}

VEK_STATUS _VekBrenqGetLinkStateFromRegisters(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    uint32_t link = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, BRENQ_LINK_STATUS, &link);
    if (status != VEK_SUCCESS) return status;
    state->LinkEstablished = static_cast<uint8_t>(GetBits(link, BRENQ_LINK_STATUS_UP));
    // No separate media bit is read here, so a module without a link counts as absent. The
    // firmware's answer can tell the two apart.
    state->MediaPresent = state->LinkEstablished;
    // The same field value means different speeds in the two families: 2 is 10 Gb/s on a discrete
    // adapter and 2.5 Gb/s on an integrated one, 4 is 20 Gb/s and 10 Gb/s.
    const uint32_t* speeds = handle->MacType == VEK_MAC_BRENQ_INTEGRATED ? kIntegratedRegisterSpeeds
                                                                         : kDiscreteRegisterSpeeds;
    // Without a link the field reads as the slowest speed.
    if (state->LinkEstablished != 0) {
        state->LinkSpeedDuplex = speeds[GetBits(link, BRENQ_LINK_STATUS_SPEED)];
    }
    // The adapters that come this way may have no admin queue at all.
    (void)_VekBrenqGetLoopbackMode(handle, &state->LoopbackMode);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetPhyAutonegotiationMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    *mode = 0;
    // The mode 0 given here, and after a failed read, has the same number as NEGOTIATES_SLOW. The
    // number alone does not tell them apart.
    if (!_VekBrenqHasQlxPhy(handle)) return VEK_SUCCESS;
    uint16_t standard = 0;
    VEK_STATUS status =
        VekReadPhyRegister16Ex(handle, QLX_NEGOTIATION_DEVICE, QLX_ADVERTISED, &standard);
    if (status != VEK_SUCCESS) return status;
    uint16_t extra = 0;
    status = VekReadPhyRegister16Ex(handle, QLX_NEGOTIATION_DEVICE, QLX_EXTRA_ADVERTISED, &extra);
    if (status != VEK_SUCCESS) return status;
    *mode = NegotiationMode(standard & QLX_ADVERTISED_ALL, extra & QLX_EXTRA_ADVERTISED_ALL);
    return VEK_SUCCESS;
}

uint8_t _VekBrenqCheckLinkStatusEvent(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    if (brenq->Hw.simulated_link || !brenq->AdminQInitialized) return 0;
    // While the tools queue is handed back, its registers may be another agent's.
    if (brenq->Hw.aq.tools_queue && brenq->ToolsAdminQReferences == 0) return 0;
    brenq_arq_drain(&brenq->Hw);
    // Reads and clears the mark in one step, so several changes between two calls are told once.
    return std::exchange(brenq->Hw.link.changed, false);
}

VEK_STATUS _VekBrenqResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                              VEK_LINK_STATE* state) {
    VekTraceEntry();
    const brenq_hw* hw = _VekBrenqHw(handle);
    // Without settings there is no loopback mode to hand to ResetFpgaLink, so even a simulated
    // link then takes the full path.
    const bool loopback_only = handle->MacType == VEK_MAC_BRENQ_DISCRETE && hw->simulated_link &&
                               !hw->device_capabilities.flex10_enabled && settings != nullptr;
    const VEK_STATUS status = loopback_only ? ResetFpgaLink(handle, settings->LoopbackMode)
                                            : ResetRealLink(handle, settings);
    // The status of this query is dropped, so that the caller gets the one of the reset.
    if (state != nullptr) (void)VekGetLinkState(handle, state);
    return status;
}

VEK_STATUS _VekBrenqGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    if (settings == nullptr) return VEK_INVALID_PARAMETER;
    *settings = handle->LinkSettings;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqSetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    *settings = {};
    settings->Size = sizeof *settings;
    settings->AutoNegEnabled = 1;
    // Negotiation and speeds set here stay as they are only for a simulated link. For a real PHY,
    // TakeDefaultsFromPhy puts the PHY's mask into both speed fields and, if the PHY answers, its
    // negotiation setting into AutoNegEnabled.
    settings->AutoNegAdvertisedSpeedDuplex = VEK_SPEED_1G;
    settings->ForcedSpeedDuplex = VEK_SPEED_10G;
    settings->WaitForLink = 1;
    const VEK_STATUS status =
        _VekBrenqHw(handle)->simulated_link ? VEK_SUCCESS : TakeDefaultsFromPhy(handle, settings);
    TraceSettings(VEK_TRACE_LOOPBACK, "_VekBrenqSetDefaultLinkSettings - link settings:\n",
                  *settings);
    return status;
}

VEK_STATUS _VekBrenqGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* speeds) {
    brenq_hw* hw = _VekBrenqHw(handle);
    *speeds = hw->simulated_link ? kFpgaSpeeds : 0;
    if (hw->simulated_link) return VEK_SUCCESS;
    // Each call on real hardware waits at least this long, and up to 1510 ms in pauses when the
    // PHY keeps asking for another attempt. A link reset pays for it, too.
    VekDelayMilliseconds(kCapabilitiesSettleMs);
    // The mask was set to 0 above and is written again only after a successful query. Taking out 1
    // Gb/s may send a second command, for the media type, while this one's callback is still
    // running.
    return _VekBrenqWithToolsAdminQ(handle, [&] {
        brenq_phy_capabilities capabilities{};
        if (ReadCapabilitiesPatiently(hw, &capabilities) != BRENQ_SUCCESS) {
            return VEK_ADMINQ_COMMAND_FAILED;
        }
        *speeds = WithoutWithheld(handle, LibrarySpeeds(capabilities.link_speeds));
        return VEK_SUCCESS;
    });
}

uint32_t _VekBrenqGetMediaType(VEK_ADAPTER_HANDLE handle) {
    // LibraryMedia reads only what is stored in brenq_hw::link, so that has to be renewed first.
    if (_VekBrenqRefreshLinkInfo(handle) != BRENQ_SUCCESS) return VEK_MEDIA_UNKNOWN;
    const MEDIA media = LibraryMedia(*_VekBrenqHw(handle));
    VekDebugPrint(VEK_TRACE_LOOPBACK, "%s", media.Trace);
    return media.Type;
}

brenq_status _VekBrenqRefreshLinkInfo(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqFirmwareResult(
        handle, [&] { return brenq_aq_get_link_info(_VekBrenqHw(handle), true, nullptr); });
}

bool _VekBrenqWithholds1Gb(VEK_ADAPTER_HANDLE handle) {
    // The adapter family is tested first, which spares the others a firmware command. If the media
    // type cannot be read it is not direct attach, and 1 Gb/s stays allowed.
    return handle->MacType == VEK_MAC_BRENQ_DISCRETE &&
           _VekBrenqGetMediaType(handle) == VEK_MEDIA_DIRECT_ATTACH;
}

bool _VekBrenqRefusesLinkSettings(VEK_ADAPTER_HANDLE handle) {
    if (!_VekBrenqHw(handle)->device_capabilities.flex10_enabled) return false;
    // All bits of the category are set, so the message does not depend on one single category
    // being traced.
    VekDebugPrint(~VEK_DEBUG_MASK{0},
                  "Speed & duplex settings are not available in current mode\n");
    return true;
}

bool _VekBrenqReadPhyConfiguration(VEK_ADAPTER_HANDLE handle, brenq_phy_config* config) {
    brenq_phy_capabilities capabilities{};
    const brenq_status result = _VekBrenqFirmwareResult(handle, [&] {
        // The last flag is false to get the present setting; the queries for what the PHY can do
        // pass true. The output is written after a failure too, from a record of zeros, so callers
        // must look at the result before they use it.
        return brenq_aq_get_phy_capabilities(_VekBrenqHw(handle), false, false, &capabilities);
    });
    *config = brenq_phy_config_from_capabilities(capabilities);
    if (result == BRENQ_SUCCESS) return true;
    VekDebugPrint(VEK_TRACE_LINK, "ERROR: Failed to get PHY capabilities\n");
    return false;
}

bool _VekBrenqApplyPhyConfiguration(VEK_ADAPTER_HANDLE handle, brenq_phy_config config) {
    // The parameter is a copy, so this bit does not get into the caller's configuration.
    config.abilities |= BRENQ_PHY_UPDATE_LINK;
    const brenq_status result = _VekBrenqFirmwareResult(
        handle, [&] { return brenq_aq_set_link_settings(_VekBrenqHw(handle), &config); });
    if (result == BRENQ_SUCCESS) return true;
    VekDebugPrint(VEK_TRACE_LINK, "ERROR: AQ set link settings failed\n");
    return false;
}
