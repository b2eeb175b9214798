// The link: always 10 Gb/s over fiber, with flow control and the MAC's loopback to choose.
#include <cstring>

#include "module2/v12x_adapter.h"
#include "vek/link.h"

namespace {

// Queries of the state are traced in this category, while VekV12xResetLink uses the one for the
// link.
constexpr VEK_DEBUG_MASK kTraceState = VEK_TRACE_LOOPBACK;
constexpr char kRule[] = "---------------------------------------------------\n";

// Asks the register and not the cached settings, so the answer holds even when a change of mode
// failed or was left out.
uint32_t ReadLoopbackMode(pexa_hw* hw) {
    const bool looped = GetBits(pexa_read(hw, PEXA_CONTROL), PEXA_CONTROL_LOOPBACK) != 0;
    return looped ? VEK_LOOPBACK_MAC : VEK_LOOPBACK_NONE;
}

// The name is padded to 15 places, which puts the values under the headings that the callers print
// with 15 leading spaces.
void TraceComparison(VEK_DEBUG_MASK category, const char* what, uint32_t cached, uint32_t current) {
    VekDebugPrint(category, "%-15s0x%08X             0x%08X\n", what, cached, current);
}

// Stores the wanted settings first and then brings them to the hardware, loopback before flow
// control. The cache is therefore replaced even when the mode is unknown or an access fails, and
// the comparison traced by VekV12xResetLink shows the difference.
VEK_STATUS ApplySettings(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS& settings) {
    pexa_hw* hw = PexaOf(handle);
    hw->fc_type = settings.AutoNegAdvertisedFlowControl;
    const uint32_t mode = settings.LoopbackMode;
    handle->LinkSettings = settings;

    const auto traced = [](auto work) {
        return WithWiderV12xTrace(VEK_TRACE_LINK, VEK_TRACE_HARDWARE_CODE | VEK_TRACE_MAC_WRITE,
                                  work);
    };
    bool done = true;
    // Both numbers mean that loopback is to stay as it is. Flow control is still set up then, even
    // if the register already holds the loopback bit.
    if (mode != pexa_lbm_invalid && mode != VEK_LINK_SETTING_UNUSED) {
        done = traced([&] { return pexa_set_loopback_mode(hw, mode); });
        // Callers know an unknown loopback mode by this status.
        if (mode > pexa_lbm_mac) return VEK_INVALID_HANDLE;
    }
    // In MAC loopback flow control is left alone. The call stands before `done`, so it runs even
    // after a failed loopback change, and either failure gives VEK_IO_FAILURE.
    if (mode != pexa_lbm_mac) done = traced([&] { return pexa_setup_fc(hw); }) && done;
    return done ? VEK_SUCCESS : VEK_IO_FAILURE;
}

// Answers with the pause time as the register holds it. That can differ from a value just given to
// SetPauseTime, which has not been written yet.
VEK_STATUS GetAutoNegotiationAdvertisement(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return VekReadMacRegister32(handle, PEXA_PAUSE_TIME, value);
}

// Only remembers the low 16 bits; 0x71234 becomes 0x1234. The register gets the value when flow
// control is next set up, for instance by VekV12xResetLink.
VEK_STATUS SetPauseTime(VEK_ADAPTER_HANDLE handle, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    PexaOf(handle)->fc_pause_time = static_cast<uint16_t>(value);
    return VEK_SUCCESS;
}

VEK_STATUS GetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities) {
    if (capabilities == nullptr) return VEK_INVALID_PARAMETER;
    *capabilities = VEK_SPEED_10G;
    return VEK_SUCCESS;
}

// An invalid handle gives 0, the same as no change.
uint8_t HasLinkStatusChanged(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return GetBits(pexa_read(PexaOf(handle), PEXA_INTERRUPT_CAUSE), PEXA_CAUSE_LINK_CHANGE) != 0;
}

}  // namespace

// Null `settings` change nothing and just have the state reported; a null `state` is replaced by a
// local one, because the link is checked in either case. A missing link overrides the status of
// the settings, so VEK_NO_LINK can hide an unknown loopback mode or a lost access.
VEK_STATUS VekV12xResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                            VEK_LINK_STATE* state) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_LINK, "Entering VekV12xResetLink ....\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_STATUS status = settings != nullptr ? ApplySettings(handle, *settings) : VEK_SUCCESS;

    VEK_LINK_STATE own_state = {};
    own_state.Size = sizeof own_state;
    if (state == nullptr) state = &own_state;
    (void)VekV12xGetLinkState(handle, state);
    if (state->LinkEstablished == 0) status = VEK_NO_LINK;

    const VEK_LINK_SETTINGS& cached = handle->LinkSettings;
    VekDebugPrint(VEK_TRACE_LINK, "               Cached Settings    Current Settings:\n");
    VekDebugPrint(VEK_TRACE_LINK, kRule);
    TraceComparison(VEK_TRACE_LINK, "AutoNeg FC", cached.AutoNegAdvertisedFlowControl,
                    PexaOf(handle)->fc_type);
    TraceComparison(VEK_TRACE_LINK, "LoopbackMode", cached.LoopbackMode, state->LoopbackMode);
    return status;
}

// Fills in `state` only after both arguments have passed, and leaves its Size to the caller. The
// link check has to come before the status register is read. Speed and media follow from the one
// link bit, while flow control is the wanted setting and not something agreed with the other side.
VEK_STATUS VekV12xGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    if (state == nullptr) return VEK_INVALID_PARAMETER;
    if (!_VekIsAdapterHandleValid(handle)) {
        VekDebugPrint(kTraceState, "VekV12xGetLinkState: returning(%08X)\n", VEK_INVALID_HANDLE);
        return VEK_INVALID_HANDLE;
    }
    pexa_hw* hw = PexaOf(handle);
    pexa_check_for_link(hw);
    const bool link = GetBits(pexa_read(hw, PEXA_STATUS), PEXA_STATUS_LINK) != 0;
    state->LinkEstablished = link;
    state->LinkSpeedDuplex = link ? VEK_SPEED_10G : VEK_LINK_SETTING_UNUSED;
    state->MediaPresent = link;
    state->LinkFlowControl = hw->fc_type;
    state->MediaType = VEK_MEDIA_FIBER;
    state->LoopbackMode = ReadLoopbackMode(hw);

    VekDebugPrint(kTraceState, "VekV12xGetLinkState: returning(%08X)\n", VEK_SUCCESS);
    VekDebugPrint(kTraceState, " LinkEstablished = %d\n", state->LinkEstablished);
    VekDebugPrint(kTraceState, " LinkFlowControl = 0x%x\n", state->LinkFlowControl);
    VekDebugPrint(kTraceState, " MediaPresent    = %d\n", state->MediaPresent);
    VekDebugPrint(kTraceState, " LoopbackMode    = 0x%x\n", state->LoopbackMode);
    return VEK_SUCCESS;
}

// Reports flow control from the shared code and loopback from the register; speed and negotiation
// are constants.
VEK_STATUS VekV12xGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    if (settings == nullptr) return VEK_INVALID_PARAMETER;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    settings->Size = sizeof *settings;
    settings->AutoNegAdvertisedFlowControl = PexaOf(handle)->fc_type;
    settings->LoopbackMode = ReadLoopbackMode(PexaOf(handle));

    const VEK_LINK_SETTINGS& cached = handle->LinkSettings;
    // Compares whole structures, so fields that are not set up to here count with whatever the
    // caller had in them. A difference is traced and has no effect on the status.
    if (memcmp(&cached, settings, sizeof cached) != 0) {
        VekDebugPrint(kTraceState,
                      "VekV12xGetLinkSettings: Current link settings do no match shared code.\n");
        VekDebugPrint(kTraceState, "              Cached Settings    Current Settings:\n");
        VekDebugPrint(kTraceState, kRule);
        TraceComparison(kTraceState, "Size", cached.Size, settings->Size);
        TraceComparison(kTraceState, "AutoNeg FC", cached.AutoNegAdvertisedFlowControl,
                        settings->AutoNegAdvertisedFlowControl);
        TraceComparison(kTraceState, "LoopbackMode", cached.LoopbackMode, settings->LoopbackMode);
    }
    settings->AutoNegAdvertisedSpeedDuplex = VEK_SPEED_10G;
    settings->AutoNegEnabled = 1;
    return VEK_SUCCESS;
}

void _VekV12xFillLinkSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ResetLink = VekV12xResetLink;
    table->GetLinkState = VekV12xGetLinkState;
    table->GetLinkSettings = VekV12xGetLinkSettings;
    table->GetAutoNegotiationAdvertisement = GetAutoNegotiationAdvertisement;
    // This adapter uses the override slot for the pause time, and GetAutoNegotiationAdvertisement
    // reads the pause time register.
    table->SetLinkSettingsOverride = SetPauseTime;
    table->GetLinkCapabilities = GetLinkCapabilities;
    table->HasLinkStatusChanged = HasLinkStatusChanged;
    table->GetMediaType = [](VEK_ADAPTER_HANDLE) { return VEK_MEDIA_FIBER; };
}
