#include "module1/k20x_link.h"

#include "module1/k20x_phy.h"
#include "module1/k20x_units.h"
#include "vek/link.h"

namespace {

constexpr VEK_DEBUG_MASK kTraceState = VEK_TRACE_LOOPBACK;

constexpr uint32_t PHY_STATUS = 1;
constexpr BIT_FIELD STATUS_NEGOTIATED = Bits(5, 5);
constexpr BIT_FIELD STATUS_LINK = Bits(2, 2);  // latched: the second read counts
constexpr uint32_t PHY_ADVERTISEMENT = 4;
constexpr uint16_t ADVERTISE_PAUSE = 0x0400;
constexpr BIT_FIELD ADVERTISE_SPEEDS = Bits(8, 5);  // in the order of the library's speed bits
constexpr uint32_t PHY_PARTNER = 5;
constexpr BIT_FIELD PARTNER_ACKNOWLEDGES = Bits(14, 14);
constexpr uint32_t PHY_RESULT = 16;
constexpr BIT_FIELD RESULT_SPEED = Bits(1, 0);  // the number of the library's speed bit
constexpr uint32_t INTEGRATED_PHY_STATE = 17;
constexpr BIT_FIELD INTEGRATED_SPEED = Bits(14, 13);
constexpr BIT_FIELD INTEGRATED_LINK = Bits(10, 10);
constexpr uint32_t FIBER_PHY_MODE = 19;
constexpr uint16_t FIBER_MODE_BITS = 0x00C0;
constexpr uint16_t FIBER_MODE_ON = 0x0080;

constexpr uint32_t LOOP_IN_MAC = 1;
constexpr uint32_t LOOP_IN_PHY = 3;

constexpr uint32_t kAllSpeeds =
    VEK_SPEED_10M_HALF | VEK_SPEED_10M | VEK_SPEED_100M_HALF | VEK_SPEED_100M;
constexpr uint32_t kSettleMs = 100;
constexpr uint32_t kExternalLoopbackMs = 500;
constexpr uint32_t kLinkPolls = 55;
constexpr uint32_t kFiberLinkPolls = 15;
constexpr uint32_t kLinkPollUs = 100'000;
constexpr uint32_t kFiberIsolations = 31;
constexpr uint32_t kFiberSpeedFlips = 200;
constexpr uint32_t kFiberWriteUs = 100;

// By the number of the speed's bit.
constexpr struct {
    const char* Advertised;
    const char* Negotiated;
    uint16_t Forced;
} kSpeeds[] = {
    {"10 half", "10_HALF", 0},
    {"10 full", "10_FULL", K20X_PHY_FULL_DUPLEX},
    {"100 half", "100_HALF", K20X_PHY_100_MB},
    {"100 full", "100_FULL", K20X_PHY_100_MB | K20X_PHY_FULL_DUPLEX},
};
constexpr uint32_t kSpeedCount = sizeof kSpeeds / sizeof kSpeeds[0];

// Has the PHY's writes traced while the link's category is on.
template <typename Work>
VEK_STATUS WithPhyWritesTraced(Work work) {
    uint32_t depth = 0;
    (void)VekPushDebugPrintMaskIfEnabled(VEK_TRACE_LINK, VEK_TRACE_PHY_WRITE, &depth, 1);
    const VEK_STATUS status = work();
    VekPopDebugPrintMaskIfEnabled(VEK_TRACE_LINK, depth);
    return status;
}

void Configure(VEK_ADAPTER_HANDLE handle, uint32_t byte, BIT_FIELD field, uint32_t bits) {
    uint8_t& value = K20xOf(handle)->ConfigByteMap.Bytes[byte];
    value = PutBits(value, field, bits);
}

void ConfigureFullDuplex(VEK_ADAPTER_HANDLE handle, bool forced) {
    Configure(handle, K20X_CONFIG_DUPLEX_AND_PAUSE, K20X_FORCE_FULL_DUPLEX, forced);
}

VEK_STATUS ChangeControl(VEK_ADAPTER_HANDLE handle, uint16_t cleared, uint16_t set) {
    return _VekK20xChangePhy(handle, K20X_PHY_CONTROL, cleared, set);
}

bool HasStatus(VEK_ADAPTER_HANDLE handle, BIT_FIELD bit) {
    uint16_t value = 0;
    _VekK20xReadPhy(handle, PHY_STATUS);
    return VekReadPhyRegister16(handle, PHY_STATUS, &value) == VEK_SUCCESS &&
           GetBits(value, bit) != 0;
}

VEK_STATUS WaitForStatus(VEK_ADAPTER_HANDLE handle, BIT_FIELD bit, uint32_t polls = kLinkPolls) {
    const bool came = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, kLinkPollUs,
                              [&] { return HasStatus(handle, bit); });
    return came ? VEK_SUCCESS : VEK_NO_LINK;
}

// An unknown setting only reaches the advertisement.
VEK_STATUS SetFlowControl(VEK_ADAPTER_HANDLE handle, uint32_t setting) {
    if (setting == VEK_FLOW_CONTROL_NONE)
        VekDebugPrint(VEK_TRACE_LINK, "Setting flow control to none\n");
    const VEK_STATUS status =
        _VekK20xChangePhy(handle, PHY_ADVERTISEMENT, ADVERTISE_PAUSE,
                          setting != VEK_FLOW_CONTROL_NONE ? ADVERTISE_PAUSE : 0);
    if (setting > VEK_FLOW_CONTROL_BOTH) return status;

    const auto put = [&](BIT_FIELD field, bool bit) {
        Configure(handle, K20X_CONFIG_DUPLEX_AND_PAUSE, field, bit);
    };
    put(K20X_SENDS_NO_PAUSE, (setting & VEK_FLOW_CONTROL_TRANSMIT) == 0);
    put(K20X_PAUSE_STOP, (setting & VEK_FLOW_CONTROL_RECEIVE) != 0);
    put(K20X_PAUSE_RESTART, setting == VEK_FLOW_CONTROL_BOTH);
    return status;
}

// For anything but one of the four speeds it only ends negotiation and loopback.
VEK_STATUS ForceSpeedDuplex(VEK_ADAPTER_HANDLE handle, uint32_t speed) {
    uint16_t cleared = K20X_PHY_NEGOTIATE | K20X_PHY_LOOPBACK;
    uint16_t set = 0;
    for (uint32_t bit = 0; bit < kSpeedCount; ++bit) {
        if (speed != 1u << bit) continue;
        cleared |= K20X_PHY_100_MB | K20X_PHY_FULL_DUPLEX;
        set = kSpeeds[bit].Forced;
        ConfigureFullDuplex(handle, (set & K20X_PHY_FULL_DUPLEX) != 0);
    }
    const VEK_STATUS status = ChangeControl(handle, cleared, set);
    VekDelayMilliseconds(kSettleMs);
    return status;
}

VEK_STATUS SetUpCopperLink(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS& settings) {
    if (!settings.AutoNegEnabled) {
        const VEK_STATUS status = ForceSpeedDuplex(handle, settings.ForcedSpeedDuplex);
        VekDelayMilliseconds(kSettleMs);
        return status;
    }
    const uint32_t flow_control = handle->LinkSettings.AutoNegAdvertisedFlowControl;
    VEK_STATUS status = _VekK20xSetAutoNegSpeedDuplex(handle, &settings);
    status = VekFirstFailure(status, SetFlowControl(handle, flow_control));
    if (flow_control > VEK_FLOW_CONTROL_BOTH) return status;
    // Only a new negotiation tells the partner about the pause bit.
    status = VekFirstFailure(
        status, ChangeControl(handle, K20X_PHY_LOOPBACK, K20X_PHY_NEGOTIATE | K20X_PHY_RESTART));
    if (settings.WaitForLink) (void)WaitForStatus(handle, STATUS_NEGOTIATED);
    return status;
}

VEK_STATUS SetUpFiberLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    VekDebugPrint(VEK_TRACE_LINK, "Setting up link for fiber adapter\n");
    settings->AutoNegEnabled = 0;
    settings->ForcedSpeedDuplex = VEK_SPEED_100M;
    VEK_STATUS status = VEK_SUCCESS;
    const auto write_control = [&](uint16_t value) {
        status = VekFirstFailure(status, VekWritePhyRegister16(handle, K20X_PHY_CONTROL, value));
    };
    for (uint32_t i = 0; i < kFiberIsolations; ++i) {
        write_control(K20X_PHY_ISOLATE);
        VekDelayMicroseconds(kFiberWriteUs);
    }
    status = VekFirstFailure(
        status,
        ChangeControl(handle, K20X_PHY_LOOPBACK | K20X_PHY_POWER_DOWN | K20X_PHY_ISOLATE, 0));
    VekDelayMicroseconds(kFiberWriteUs);
    status = VekFirstFailure(
        status, _VekK20xChangePhy(handle, FIBER_PHY_MODE, FIBER_MODE_BITS, FIBER_MODE_ON));
    const bool link = HasStatus(handle, STATUS_LINK);
    const bool acknowledged =
        GetBits(_VekK20xReadPhy(handle, PHY_PARTNER), PARTNER_ACKNOWLEDGES) != 0;
    if (link && acknowledged) return status;

    for (uint32_t i = 0; i < kFiberSpeedFlips; ++i) {
        write_control(0);
        write_control(K20X_PHY_100_MB);
    }
    write_control(K20X_PHY_RESET | K20X_PHY_100_MB | K20X_PHY_NEGOTIATE);
    (void)WaitForStatus(handle, STATUS_LINK, kFiberLinkPolls);
    return status;
}

VEK_STATUS SetUpLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    return _VekK20xGetMediaType(handle) == VEK_MEDIA_FIBER ? SetUpFiberLink(handle, settings)
                                                           : SetUpCopperLink(handle, *settings);
}

VEK_STATUS SetExternalLoopback(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS& settings) {
    bool integrated = false;
    VEK_STATUS status = _VekK20xFindIntegratedPhy(handle, &integrated);
    if (status != VEK_SUCCESS) return status;
    status = integrated ? ForceSpeedDuplex(handle, settings.ForcedSpeedDuplex)
                        : ChangeControl(handle, K20X_PHY_LOOPBACK,
                                        K20X_PHY_RESET | K20X_PHY_NEGOTIATE | K20X_PHY_RESTART);
    VekDelayMilliseconds(kExternalLoopbackMs);
    if (!integrated) (void)WaitForStatus(handle, STATUS_NEGOTIATED);
    return VekFirstFailure(status, WaitForStatus(handle, STATUS_LINK));
}

VEK_STATUS SetLoopback(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS& settings) {
    VEK_STATUS status = VEK_SUCCESS;
    switch (settings.LoopbackMode) {
        case VEK_LOOPBACK_NONE:
            VekDebugPrint(VEK_TRACE_LINK, "_VekK20xSetLoopbackMode: NONE\n");
            status = ChangeControl(handle, K20X_PHY_LOOPBACK, 0);
            Configure(handle, K20X_CONFIG_LOOPBACK, K20X_LOOPBACK_PLACE, 0);
            ConfigureFullDuplex(handle, false);
            break;
        case VEK_LOOPBACK_MAC:
            VekDebugPrint(VEK_TRACE_LINK, "_VekK20xSetLoopbackMode: MAC in config byte map\n");
            Configure(handle, K20X_CONFIG_LOOPBACK, K20X_LOOPBACK_PLACE, LOOP_IN_MAC);
            break;
        case VEK_LOOPBACK_PHY:
            VekDebugPrint(VEK_TRACE_LINK, "_VekK20xSetLoopbackMode: PHY\n");
            status = VekWritePhyRegister16(handle, K20X_PHY_CONTROL, K20X_PHY_LOOPBACK);
            Configure(handle, K20X_CONFIG_LOOPBACK, K20X_LOOPBACK_PLACE, LOOP_IN_PHY);
            ConfigureFullDuplex(handle, true);
            break;
        case VEK_LOOPBACK_EXTERNAL:
            VekDebugPrint(VEK_TRACE_LINK,
                          "_VekK20xSetLoopbackMode: LOOPBACK_MODE_EXTERNAL_10_100\n");
            status = SetExternalLoopback(handle, settings);
            break;
    }
    return status;
}

void TraceSettings(const VEK_LINK_SETTINGS& settings) {
    VekDebugPrint(VEK_TRACE_LINK, "_VekK20xResetLink - New specified settings:\n");
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegEnabled               = %d\n", settings.AutoNegEnabled);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedFlowControl = 0x%X\n",
                  settings.AutoNegAdvertisedFlowControl);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedSpeedDuplex = 0x%X\n",
                  settings.AutoNegAdvertisedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " ForcedSpeedDuplex            = 0x%X\n",
                  settings.ForcedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " LoopbackMode                 = 0x%X\n", settings.LoopbackMode);
}

VEK_STATUS ResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                     VEK_LINK_STATE* state) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!K20xOf(handle)->AdapterStarted) {
        VekDebugPrint(VEK_TRACE_LINK,
                      "_VekK20xResetLink - WARNING: Resetting link before calling "
                      "VekStartAdapter!!!\nStarting adapter\n");
        (void)VekK20xStartAdapter(handle);
    }
    if (settings != nullptr) {
        handle->LinkSettings = *settings;
        TraceSettings(*settings);
    } else {
        settings = &handle->LinkSettings;
    }
    const uint32_t mode = settings->LoopbackMode;
    VEK_STATUS phy = VEK_SUCCESS;
    if (mode == VEK_LOOPBACK_NONE) VekDebugPrint(VEK_TRACE_LINK, "Removing loopback mode\n");
    if (mode != VEK_LINK_SETTING_UNUSED) {
        phy = _VekK20xSetLoopbackMode(handle, settings);
        if (phy == VEK_NO_LINK) phy = VEK_SUCCESS;  // the link's state comes last
    }
    if (mode == VEK_LOOPBACK_NONE || mode == VEK_LINK_SETTING_UNUSED) {
        phy =
            VekFirstFailure(phy, WithPhyWritesTraced([&] { return SetUpLink(handle, settings); }));
    }
    VekDebugPrint(VEK_TRACE_LINK, "Issuing new configure command\n");
    _VekK20xPrintConfigurationByteMap(handle);
    const VEK_STATUS status = _VekK20xConfigure(handle);

    VEK_LINK_STATE own_state = {};
    own_state.Size = sizeof own_state;
    if (state == nullptr) state = &own_state;
    (void)_VekK20xGetLinkState(handle, state);
    if (phy != VEK_SUCCESS) return phy;
    return state->LinkEstablished ? status : VEK_NO_LINK;
}

VEK_STATUS ReadLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    state->LinkSpeedDuplex = state->LinkFlowControl = VEK_LINK_SETTING_UNUSED;
    const bool integrated = _VekK20xHasIntegratedPhy(handle);
    const uint16_t integrated_state =
        integrated ? _VekK20xReadPhy(handle, INTEGRATED_PHY_STATE) : 0;
    state->LinkEstablished = integrated ? GetBits(integrated_state, INTEGRATED_LINK) != 0
                                        : HasStatus(handle, STATUS_LINK);
    state->MediaPresent = state->LinkEstablished;
    state->MediaType = _VekK20xGetMediaType(handle);
    state->LoopbackMode = K20xOf(handle)->LoopbackMode;
    if (state->LoopbackMode != VEK_LOOPBACK_NONE &&
        state->LoopbackMode != VEK_LINK_SETTING_UNUSED) {
        return VekTraceFailure(VEK_NO_LINK, kTraceState,
                               "_VekK20xGetLinkState: Unknown link status\n");
    }

    if (state->MediaType == VEK_MEDIA_FIBER) {
        state->LinkSpeedDuplex = VEK_SPEED_100M;
        return VEK_SUCCESS;
    }
    // Before the first link reset the adapter may negotiate without its settings saying so.
    VEK_LINK_SETTINGS& settings = handle->LinkSettings;
    if (!settings.AutoNegEnabled && settings.ForcedSpeedDuplex != VEK_LINK_SETTING_UNUSED) {
        state->LinkSpeedDuplex = settings.AutoNegAdvertisedSpeedDuplex = settings.ForcedSpeedDuplex;
        return VEK_SUCCESS;
    }
    uint16_t code = GetBits(integrated_state, INTEGRATED_SPEED);
    if (!integrated) {
        const VEK_STATUS status = VekReadPhyRegister16(handle, PHY_RESULT, &code);
        if (status != VEK_SUCCESS) return status;
        code = GetBits(code, RESULT_SPEED);
    }
    VekDebugPrint(kTraceState, "_VekK20xGetLinkState: %s\n", kSpeeds[code].Negotiated);
    state->LinkSpeedDuplex = 1u << code;
    return VEK_SUCCESS;
}

VEK_STATUS GetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (settings == nullptr) return VEK_INVALID_PARAMETER;
    *settings = handle->LinkSettings;
    // Else they would not end a loopback when they are put back later.
    if (settings->LoopbackMode == VEK_LINK_SETTING_UNUSED)
        settings->LoopbackMode = K20xOf(handle)->LoopbackMode;
    return VEK_SUCCESS;
}

VEK_STATUS GetAutoNegotiationAdvertisement(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    *value = K20xOf(handle)->AdvertisementWord;
    return VEK_SUCCESS;
}

VEK_STATUS SetLinkSettingsOverride(VEK_ADAPTER_HANDLE handle, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    K20xOf(handle)->LinkOverrideLow = static_cast<uint8_t>(value);
    K20xOf(handle)->LinkOverrideHigh = static_cast<uint8_t>(value >> 8);
    return VEK_SUCCESS;
}

VEK_STATUS GetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities) {
    if (capabilities == nullptr) return VEK_INVALID_PARAMETER;
    *capabilities = _VekK20xGetMediaType(handle) == VEK_MEDIA_FIBER ? VEK_SPEED_100M : kAllSpeeds;
    return VEK_SUCCESS;
}

uint8_t HasLinkStatusChanged(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    const uint32_t events = _VekReadMacRegister32Value(handle, K20X_EVENTS);
    if (GetBits(events, K20X_LINK_CHANGED) == 0) return 0;
    (void)VekWriteMacRegister32(handle, K20X_EVENTS, events);
    return 1;
}

}  // namespace

void _VekK20xFillLinkSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ResetLink = _VekK20xResetLink;
    table->GetLinkState = _VekK20xGetLinkState;
    table->GetLinkSettings = GetLinkSettings;
    table->GetAutoNegotiationAdvertisement = GetAutoNegotiationAdvertisement;
    table->SetLinkSettingsOverride = SetLinkSettingsOverride;
    table->GetLinkCapabilities = GetLinkCapabilities;
    table->HasLinkStatusChanged = HasLinkStatusChanged;
}

void _VekK20xSetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle, bool negotiate) {
    handle->LinkSettings = {
        .Size = sizeof(VEK_LINK_SETTINGS),
        .AutoNegEnabled = negotiate,
        .AutoNegAdvertisedSpeedDuplex = kAllSpeeds,
        .AutoNegAdvertisedFlowControl = VEK_FLOW_CONTROL_NONE,
        .ForcedSpeedDuplex = VEK_LINK_SETTING_UNUSED,
        .LoopbackMode = VEK_LINK_SETTING_UNUSED,
        .WaitForLink = 0,
        .Reserved = {},
    };
}

VEK_STATUS _VekK20xResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                             VEK_LINK_STATE* state) {
    const VEK_STATUS status = ResetLink(handle, settings, state);
    VekDebugPrint(VEK_TRACE_LINK, "Returning from _VekK20xResetLink w/ 0x%08X\n", status);
    return status;
}

VEK_STATUS _VekK20xGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    if (state == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = ReadLinkState(handle, state);
    if (!state->LinkEstablished) state->LinkSpeedDuplex = VEK_LINK_SETTING_UNUSED;
    if (status == VEK_SUCCESS) {
        VekDebugPrint(kTraceState, " LinkEstablished = %d\n", state->LinkEstablished);
        VekDebugPrint(kTraceState, " LinkSpeedDuplex = 0x%x\n", state->LinkSpeedDuplex);
        VekDebugPrint(kTraceState, " LinkFlowControl = 0x%x\n", state->LinkFlowControl);
        VekDebugPrint(kTraceState, " MediaPresent    = %d\n", state->MediaPresent);
        VekDebugPrint(kTraceState, " MediaType       = %d\n", state->MediaType);
        VekDebugPrint(kTraceState, " LoopbackMode    = 0x%x\n", state->LoopbackMode);
    }
    VekDebugPrint(kTraceState, "_VekK20xGetLinkState: returning(%08X)\n", status);
    return status;
}

VEK_STATUS _VekK20xSetLoopbackMode(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS* settings) {
    K20xOf(handle)->LoopbackMode = settings->LoopbackMode;
    return WithPhyWritesTraced([&] { return SetLoopback(handle, *settings); });
}

VEK_STATUS _VekK20xSetAutoNegSpeedDuplex(VEK_ADAPTER_HANDLE handle,
                                         const VEK_LINK_SETTINGS* settings) {
    if (settings == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t speeds = settings->AutoNegAdvertisedSpeedDuplex;
    for (uint32_t bit = 0; bit < kSpeedCount; ++bit) {
        if ((speeds >> bit & 1) == 0) continue;
        VekDebugPrint(VEK_TRACE_LINK, "_VekK20xSetAutoNegSpeedDuplex Setting %s\n",
                      kSpeeds[bit].Advertised);
    }
    const VEK_STATUS status = _VekK20xChangePhy(handle, PHY_ADVERTISEMENT,
                                                PutBits(uint16_t{0}, ADVERTISE_SPEEDS, kAllSpeeds),
                                                PutBits(uint16_t{0}, ADVERTISE_SPEEDS, speeds));
    return VekFirstFailure(status, ChangeControl(handle, 0, K20X_PHY_RESET | K20X_PHY_NEGOTIATE));
}
