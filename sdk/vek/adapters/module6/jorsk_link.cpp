#include "module6/jorsk_link.h"

#include "module6/hardware/jorsk_osdep.h"
#include "module6/jorsk_adapter.h"
#include "vek/link.h"

namespace {

constexpr uint32_t kPhyType = 6;
constexpr uint32_t kFastestSpeed = 0x2000;
constexpr VEK_DEBUG_MASK kTraceLoopback =
    VEK_TRACE_LOOPBACK | VEK_TRACE_LINK | VEK_TRACE_DESCRIPTORS;

// What the bus can carry, by its speed in MT/s and for 1, 2, 4 and 8 lanes.
constexpr struct {
    uint32_t BusSpeed;
    uint32_t ByLanes[4];
} kSpeeds[] = {
    {2500, {VEK_SPEED_1G, VEK_SPEED_2500M, VEK_SPEED_2500M_OTHER, VEK_SPEED_10G}},
    {5000, {VEK_SPEED_2500M, VEK_SPEED_2500M_OTHER, VEK_SPEED_10G, VEK_SPEED_25G}},
    {8000, {VEK_SPEED_2500M_OTHER, VEK_SPEED_10G, VEK_SPEED_25G, kFastestSpeed}},
};

uint32_t OnlyLinkMode() { return _VekRegisterLinkMode(VEK_LINK_MODE_COPPER, "Copper"); }

void TraceSettings(const VEK_LINK_SETTINGS& settings) {
    VekDebugPrint(VEK_TRACE_LINK, "New specified settings:\n");
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegEnabled               = %d\n", settings.AutoNegEnabled);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedFlowControl = 0x%X\n",
                  settings.AutoNegAdvertisedFlowControl);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedSpeedDuplex = 0x%X\n",
                  settings.AutoNegAdvertisedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " ForcedSpeedDuplex            = 0x%X\n",
                  settings.ForcedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " LoopbackMode                 = 0x%X\n", settings.LoopbackMode);
}

bool HasLoopbackMode(uint32_t mode) {
    return mode == VEK_LOOPBACK_SWITCH || mode == VEK_LOOPBACK_NONE;
}

bool IsAccepted(uint32_t mode) { return HasLoopbackMode(mode) || mode == VEK_LINK_SETTING_UNUSED; }

VEK_STATUS Check(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS& settings) {
    if (!IsAccepted(settings.LoopbackMode)) return VEK_INVALID_PARAMETER;
    if (settings.LoopbackMode != VEK_LOOPBACK_NONE) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_LINK, "VEK_LOOPBACK_MODE_NONE is set\n");
    uint32_t possible = 0;
    (void)VekGetLinkCapabilities(handle, &possible);
    if (settings.AutoNegEnabled == 1) {
        VekDebugPrint(VEK_TRACE_LINK, "Autoneg link reset\n");
        if ((settings.AutoNegAdvertisedSpeedDuplex & ~possible) == 0) return VEK_SUCCESS;
        return VekTraceFailure(
            VEK_INVALID_PARAMETER, VEK_TRACE_LINK,
            "Unsupported autoneg speed settings 0x%X, adapter capabilities 0x%X\n",
            settings.AutoNegAdvertisedSpeedDuplex, possible);
    }
    // An adapter that was opened without its queues begins with settings that name no speed.
    if (settings.ForcedSpeedDuplex != VEK_LINK_SETTING_UNUSED &&
        (settings.ForcedSpeedDuplex & ~possible) != 0) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_LINK,
                               "Forcing an unsupported speed (0x%X)\n", settings.ForcedSpeedDuplex);
    }
    VekDebugPrint(VEK_TRACE_LINK, "Forced link reset\n");
    return VEK_SUCCESS;
}

VEK_STATUS Apply(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS* settings) {
    const VEK_STATUS status = Check(handle, *settings);
    if (status != VEK_SUCCESS) return status;
    handle->LinkSettings = *settings;
    _VekJorskSetLoopbackMode(handle, settings);
    return VEK_SUCCESS;
}

VEK_STATUS ApplyStoredSettings(VEK_ADAPTER_HANDLE handle) {
    auto* settings = VekAllocate<VEK_LINK_SETTINGS>();
    if (settings == nullptr) return VEK_ALLOCATION_FAILED;
    (void)VekGetLinkSettings(handle, settings);
    const VEK_STATUS status = Apply(handle, settings);
    VekFreeMemory(settings);
    return status;
}

}  // namespace

VEK_STATUS _VekJorskResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                              VEK_LINK_STATE* state) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_LINK);
    if (settings != nullptr && settings != &handle->LinkSettings) {
        const uint32_t mode_before = handle->LinkSettings.LoopbackMode;
        handle->LinkSettings = *settings;
        if (!IsAccepted(settings->LoopbackMode)) {
            handle->LinkSettings.LoopbackMode = mode_before;
        }
        TraceSettings(*settings);
    }
    const VEK_STATUS status =
        settings != nullptr ? Apply(handle, settings) : ApplyStoredSettings(handle);
    if (state != nullptr) (void)VekGetLinkState(handle, state);
    return status;
}

VEK_STATUS _VekJorskGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    const jorsk_bus_info& bus = _VekJorskHw(handle)->mac.bus;
    *state = {};
    state->Size = sizeof *state;
    state->LinkEstablished = state->MediaPresent = bus.width != 0 && bus.speed != 0;
    (void)_VekJorskGetLinkCapabilities(handle, &state->LinkSpeedDuplex);
    (void)_VekJorskGetLoopbackMode(handle, &state->LoopbackMode);
    state->MediaType = _VekJorskGetMediaType(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    if (settings == nullptr) return VEK_INVALID_PARAMETER;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    *settings = handle->LinkSettings;
    return VEK_SUCCESS;
}

VEK_STATUS _VekJorskGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* speed) {
    VekTraceEntry();
    const jorsk_bus_info& bus = _VekJorskHw(handle)->mac.bus;
    *speed = 0;
    for (const auto& row : kSpeeds) {
        for (uint32_t n = 0; n < 4; ++n) {
            if (bus.speed == row.BusSpeed && bus.width == 1u << n) *speed = row.ByLanes[n];
        }
    }
    return *speed != 0 ? VEK_SUCCESS : VEK_PCI_CAPABILITY_NOT_FOUND;
}

void _VekJorskSetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    uint32_t speed = 0;
    (void)_VekJorskGetLinkCapabilities(handle, &speed);
    const bool negotiates = settings->AutoNegEnabled != 0;
    settings->Size = sizeof *settings;
    settings->AutoNegAdvertisedFlowControl = VEK_FLOW_CONTROL_NONE;
    settings->LoopbackMode = VEK_LOOPBACK_NONE;
    settings->AutoNegAdvertisedSpeedDuplex = negotiates ? speed : VEK_LINK_SETTING_UNUSED;
    settings->ForcedSpeedDuplex = negotiates ? VEK_LINK_SETTING_UNUSED : speed;
}

VEK_STATUS _VekJorskGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    VekTraceEntry();
    const uint32_t control = _VekReadMacRegister32Value(handle, JORSK_EXTENDED_CONTROL);
    const bool loops = GetBits(control, JORSK_EXTENDED_CONTROL_LOOPBACK);
    *mode = loops ? VEK_LOOPBACK_SWITCH : VEK_LOOPBACK_NONE;
    VekDebugPrint(kTraceLoopback, "Current loopback mode: %s\n", loops ? "Switch" : "NONE");
    return VEK_SUCCESS;
}

void _VekJorskSetLoopbackMode(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS* settings) {
    VekTraceEntry();
    uint32_t current = VEK_LOOPBACK_NONE;
    (void)_VekJorskGetLoopbackMode(handle, &current);
    const uint32_t wanted = settings->LoopbackMode;
    if (wanted == current || !HasLoopbackMode(wanted)) return;
    const bool loops = wanted == VEK_LOOPBACK_SWITCH;
    VekDebugPrint(VEK_TRACE_LINK, "Setting loopback mode to: %s\n", loops ? "Switch" : "NONE");
    const uint32_t control = _VekReadMacRegister32Value(handle, JORSK_EXTENDED_CONTROL);
    if (!loops && !GetBits(control, JORSK_EXTENDED_CONTROL_LOOPBACK)) return;
    (void)VekWriteMacRegister32(handle, JORSK_EXTENDED_CONTROL,
                                PutBits(control, JORSK_EXTENDED_CONTROL_LOOPBACK, loops));
}

uint32_t _VekJorskGetLinkMode(VEK_ADAPTER_HANDLE handle) {
    const uint32_t mode = OnlyLinkMode();
    VekTraceEntry();
    return mode;
}

VEK_STATUS _VekJorskSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VekTraceEntry();
    if (mode == OnlyLinkMode()) return VEK_SUCCESS;
    return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_LOOPBACK | VEK_TRACE_LINK,
                           "%s: ERROR: unsupported link mode: %d\n", __func__, mode);
}

VEK_STATUS _VekJorskGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes,
                                         uint32_t* count) {
    VekTraceEntry();
    modes[0] = OnlyLinkMode();
    *count = 1;
    return VEK_SUCCESS;
}

uint8_t _VekJorskIsLinkUp(VEK_ADAPTER_HANDLE handle) { return 0; }
uint32_t _VekJorskGetMediaType(VEK_ADAPTER_HANDLE handle) { return VEK_MEDIA_COPPER; }
uint32_t _VekJorskGetPhyType(VEK_ADAPTER_HANDLE handle) { return kPhyType; }

VEK_STATUS _VekJorskGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering =EMPTY= %s\n", __func__);
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _VekJorskResetPhy(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering =EMPTY= %s\n", __func__);
    return VEK_NOT_IMPLEMENTED;
}
