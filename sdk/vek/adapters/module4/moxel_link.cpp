#include "module4/moxel_link.h"

#include "module4/moxel_adapter.h"
#include "module4/moxel_phy.h"
#include "module4/moxel_registers.h"
#include "vek/link.h"

namespace {

constexpr uint32_t PCS_STATUS = 0x21;
constexpr BIT_FIELD PCS_STATUS_LOCKED = Bits(15, 15);
constexpr uint32_t XS_CONTROL = 0xC000;
constexpr BIT_FIELD XS_CONTROL_LOOPBACK = Bits(14, 14);
constexpr uint32_t AUTONEG_RESULT = 0x30;
constexpr uint16_t RESULT_10G = 0x19;
constexpr uint16_t RESULT_OTHER_10G = 0x09;
constexpr uint16_t RESULT_1G = 0x03;

constexpr uint32_t LOOPBACK_TRANSCEIVER = 3;  // the same as VEK_LOOPBACK_PHY here

constexpr uint32_t kSettleMs = 10;
constexpr uint32_t kPortResetMs = 500;

uint16_t ReadPhyOfPort(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg) {
    return _VekMoxelReadPhy(handle, _VekMoxelDeviceOfPort(handle, device), reg);
}

bool LanesShow(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t bits) {
    return (_VekMoxelReadIndirect(handle, _VekMoxelLaneRegister(handle, reg)) & bits) == bits;
}

bool IsLinkUp(VEK_ADAPTER_HANDLE handle) {
    if (!_VekMoxelInterface(handle)->TenGigabitPhy) {
        return LanesShow(handle, MOXEL_LANE_SYNC, MOXEL_LANE_SYNC_ALL) &&
               LanesShow(handle, MOXEL_LANE_STATUS, MOXEL_LANE_STATUS_UP);
    }
    return ReadPhyOfPort(handle, MOXEL_MMD_PCS, MOXEL_PCS_FIRMWARE_STATE) ==
               MOXEL_FIRMWARE_HAS_LINK &&
           GetBits(ReadPhyOfPort(handle, MOXEL_MMD_PCS, PCS_STATUS), PCS_STATUS_LOCKED) != 0;
}

// 0 until the PHY is identified, which the opening leaves to whoever needs it.
uint32_t SpeedOfPhyType(VEK_ADAPTER_HANDLE handle) {
    const uint32_t type = _VekMoxelInterface(handle)->PhyType;
    return type == MOXEL_PHY_SERDES || _VekMoxelIsMdio10gPhy(type) ? VEK_SPEED_10G : 0;
}

uint32_t ReadSpeedOfPhy(VEK_ADAPTER_HANDLE handle) {
    const uint16_t result = ReadPhyOfPort(handle, MOXEL_MMD_AUTONEG, AUTONEG_RESULT);
    if (result == RESULT_10G || result == RESULT_OTHER_10G) return VEK_SPEED_10G;
    return result == RESULT_1G ? VEK_SPEED_1G : 0;
}

void ResetPortIfAsked(VEK_ADAPTER_HANDLE handle) {
    const uint32_t config =
        _VekMoxelReadIndirect(handle, _VekMoxelMacRegister(handle, MOXEL_RX_CONFIG));
    if (GetBits(config, MOXEL_RX_CONFIG_NEEDS_RESET) == 0) return;
    _VekMoxelResetPort(handle);
    VekDelayMilliseconds(kPortResetMs);
}

bool IsPhyLoopback(uint32_t mode) {
    return mode == VEK_LOOPBACK_PHY || mode == LOOPBACK_TRANSCEIVER;
}

bool IsAccepted(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (mode == VEK_LOOPBACK_EXTERNAL)
        return _VekMoxelInterface(handle)->PhyType == MOXEL_PHY_SERDES;
    return mode == VEK_LOOPBACK_NONE || IsPhyLoopback(mode) || mode == VEK_LINK_SETTING_UNUSED;
}

// A PHY that cannot loop leaves the link as it is, and the mode in the caller's record too.
bool IsPossible(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    return IsAccepted(handle, mode) &&
           (!IsPhyLoopback(mode) || _VekMoxelInterface(handle)->TenGigabitPhy);
}

VEK_STATUS ResetWithPhy(VEK_ADAPTER_HANDLE handle) {
    _VekMoxelInterface(handle)->PhyResetPending = 1;
    VEK_STATUS status = _VekMoxelResetAdapter(handle);
    // The next reset of the link leaves the PHY alone, and would not start the adapter either.
    if (status != VEK_SUCCESS) status = VekStartAdapter(handle);
    VekDelayMilliseconds(kSettleMs);
    return status;
}

// A register that could not be read is not written: its other bits would get lost.
VEK_STATUS SwitchXsLoopback(VEK_ADAPTER_HANDLE handle, bool on) {
    uint16_t control = 0;
    VEK_STATUS status = VekReadPhyRegister16Ex(handle, MOXEL_MMD_XS, XS_CONTROL, &control);
    if (status == VEK_SUCCESS && (on || GetBits(control, XS_CONTROL_LOOPBACK) != 0)) {
        status = VekWritePhyRegister16Ex(handle, MOXEL_MMD_XS, XS_CONTROL,
                                         PutBits(control, XS_CONTROL_LOOPBACK, on));
    }
    VekDelayMilliseconds(kSettleMs);
    return status;
}

VEK_STATUS LeavePhyLoopback(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    VEK_STATUS status = VEK_SUCCESS;
    if (moxel->PhyLoopbackByReset != 0) {
        moxel->PhyLoopbackByReset = 0;
        status = ResetWithPhy(handle);
    }
    return VekFirstFailure(status, SwitchXsLoopback(handle, false));
}

VEK_STATUS EnterPhyLoopback(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    VEK_STATUS restarted = VEK_SUCCESS;
    // Only the first change restarts the PHY, and with it the adapter.
    if (moxel->PhyType == MOXEL_PHY_LOOPBACK_BY_RESET && moxel->PhyLoopbackByReset == 0) {
        moxel->PhyLoopbackByReset = 1;
        restarted = ResetWithPhy(handle);
    }
    const VEK_STATUS status = SwitchXsLoopback(handle, true);
    if (status == VEK_SUCCESS) moxel->LoopbackMode = VEK_LOOPBACK_PHY;
    return VekFirstFailure(restarted, status);
}

VEK_STATUS ApplyLoopbackMode(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    const uint32_t mode = settings->LoopbackMode;
    if (!IsAccepted(handle, mode)) {
        VekDebugPrint(VEK_TRACE_LINK,
                      "Invalid Loopback Mode %x specified - not setting loopback.\n", mode);
        settings->LoopbackMode = VEK_LOOPBACK_NONE;
        // The PHY goes on looping, and the release has to end that.
        if (moxel->LoopbackMode != VEK_LOOPBACK_PHY) moxel->LoopbackMode = VEK_LOOPBACK_NONE;
        return VEK_INVALID_PARAMETER;
    }
    if (IsPhyLoopback(mode)) {
        VekDebugPrint(VEK_TRACE_LINK, "Setting PHY loopback mode.\n");
        return moxel->TenGigabitPhy ? EnterPhyLoopback(handle) : VEK_SUCCESS;
    }
    VEK_STATUS status = VEK_SUCCESS;
    if (mode == VEK_LOOPBACK_NONE) {
        VekDebugPrint(VEK_TRACE_LINK, "Ensuring loopback mode is not set.\n");
        if (moxel->TenGigabitPhy) status = LeavePhyLoopback(handle);
    }
    if (mode != VEK_LINK_SETTING_UNUSED) moxel->LoopbackMode = mode;
    return status;
}

void TraceSettings(const VEK_LINK_SETTINGS& settings) {
    VekDebugPrint(VEK_TRACE_LINK, "VekMoxelResetLink - New specified settings:\n");
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegEnabled               = %d\n", settings.AutoNegEnabled);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedFlowControl = 0x%X\n",
                  settings.AutoNegAdvertisedFlowControl);
    VekDebugPrint(VEK_TRACE_LINK, " AutoNegAdvertisedSpeedDuplex = 0x%X\n",
                  settings.AutoNegAdvertisedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " ForcedSpeedDuplex            = 0x%X\n",
                  settings.ForcedSpeedDuplex);
    VekDebugPrint(VEK_TRACE_LINK, " LoopbackMode                 = 0x%X\n", settings.LoopbackMode);
}

bool ArePossible(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS& settings) {
    if (settings.LoopbackMode != VEK_LOOPBACK_NONE)
        return IsPossible(handle, settings.LoopbackMode);
    VekDebugPrint(VEK_TRACE_LINK, "VEK_LOOPBACK_MODE_NONE is set\n");
    uint32_t capabilities = 0;
    (void)VekGetLinkCapabilities(handle, &capabilities);
    if (settings.AutoNegEnabled == 1) {
        VekDebugPrint(VEK_TRACE_LINK, "Autoneg link reset\n");
        return (settings.AutoNegAdvertisedSpeedDuplex & ~capabilities) == 0;
    }
    const bool possible = (settings.ForcedSpeedDuplex & ~capabilities) == 0;
    VekDebugPrint(VEK_TRACE_LINK,
                  possible ? "Forced link reset\n" : "Forcing an unsupported speed\n");
    return possible;
}

VEK_STATUS ApplySettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    (void)_VekMoxelIdentifyPhyOnce(handle);
    const bool possible = ArePossible(handle, *settings);
    // A refused mode would make every later reset without settings fail.
    const uint32_t mode = IsPossible(handle, settings->LoopbackMode)
                              ? settings->LoopbackMode
                              : handle->LinkSettings.LoopbackMode;
    handle->LinkSettings = *settings;
    handle->LinkSettings.LoopbackMode = mode;
    const VEK_STATUS status = _VekMoxelSetLoopbackMode(handle, settings);
    return possible ? status : VEK_INVALID_PARAMETER;
}

}  // namespace

void _VekMoxelSetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    *settings = {};
    settings->Size = sizeof *settings;
    settings->AutoNegEnabled = 1;
    settings->AutoNegAdvertisedSpeedDuplex = SpeedOfPhyType(handle);
    settings->ForcedSpeedDuplex = VEK_LINK_SETTING_UNUSED;
}

VEK_STATUS _VekMoxelGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    // Still 0 if the PHY was not identified when the adapter was opened.
    uint32_t& speeds = handle->LinkSettings.AutoNegAdvertisedSpeedDuplex;
    if (speeds == 0) (void)VekGetLinkCapabilities(handle, &speeds);
    *settings = handle->LinkSettings;
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities) {
    if (handle == nullptr || capabilities == nullptr) return VEK_INVALID_PARAMETER;
    (void)_VekMoxelIdentifyPhyOnce(handle);
    *capabilities = SpeedOfPhyType(handle);
    return VEK_SUCCESS;
}

uint32_t _VekMoxelGetMediaType(VEK_ADAPTER_HANDLE handle) {
    const uint32_t type = _VekMoxelInterface(handle)->PhyType;
    if (type == MOXEL_PHY_SERDES) return VEK_MEDIA_SERDES;
    return _VekMoxelIsFiberPhy(type) ? VEK_MEDIA_FIBER : VEK_MEDIA_UNKNOWN;
}

VEK_STATUS VekMoxelResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                             VEK_LINK_STATE* state) {
    auto* scratch = VekAllocate<VEK_LINK_SETTINGS>();
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_LINK, "Entering VekMoxelResetLink ....\n");
    if (settings != nullptr) {
        TraceSettings(*settings);
    } else if (scratch != nullptr) {
        (void)VekGetLinkSettings(handle, scratch);
        settings = scratch;
    }
    const VEK_STATUS status =
        settings != nullptr ? ApplySettings(handle, settings) : VEK_NOT_ENOUGH_SPACE;
    if (state != nullptr) (void)VekGetLinkState(handle, state);
    VekFreeMemory(scratch);
    VekDelayMilliseconds(kSettleMs);
    return status;
}

VEK_STATUS _VekMoxelGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    (void)_VekMoxelIdentifyPhyOnce(handle);
    (void)_VekMoxelGetLoopbackMode(handle, &state->LoopbackMode);
    state->LinkEstablished = state->MediaPresent = IsLinkUp(handle);
    state->LinkSpeedDuplex = 0;
    if (!state->LinkEstablished) return VEK_NO_LINK;
    if (_VekMoxelInterface(handle)->TenGigabitPhy) {
        state->LinkSpeedDuplex = ReadSpeedOfPhy(handle);
        ResetPortIfAsked(handle);
    } else {
        state->LinkSpeedDuplex = VEK_SPEED_10G;
    }
    state->MediaType = _VekMoxelGetMediaType(handle);
    return VEK_SUCCESS;
}

uint8_t _VekMoxelHasLinkStatusChanged(VEK_ADAPTER_HANDLE handle) {
    (void)_VekMoxelIdentifyPhyOnce(handle);
    bool& up = _VekMoxelInterface(handle)->LinkWasUp;
    const bool was_up = up;
    up = IsLinkUp(handle);
    return up != was_up;
}

VEK_STATUS _VekMoxelSetLoopbackMode(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    VekDebugPrint(VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE,
                  "Entering function _VekMoxelSetLoopbackMode.\n");
    uint32_t depth = 0;
    (void)VekPushDebugPrintMaskIfEnabled(VEK_TRACE_LINK, VEK_TRACE_MAC_WRITE, &depth, 1);
    const VEK_STATUS status = ApplyLoopbackMode(handle, settings);
    VekPopDebugPrintMaskIfEnabled(VEK_TRACE_LINK, depth);
    return status;
}

VEK_STATUS _VekMoxelGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(handle);
    *mode = VEK_LOOPBACK_NONE;
    if (moxel->TenGigabitPhy) {
        const uint16_t control = _VekMoxelReadPhy(handle, MOXEL_MMD_XS, XS_CONTROL);
        if (GetBits(control, XS_CONTROL_LOOPBACK) != 0) *mode = VEK_LOOPBACK_PHY;
    } else if (moxel->PhyType == MOXEL_PHY_SERDES && moxel->LoopbackMode == VEK_LOOPBACK_EXTERNAL) {
        *mode = VEK_LOOPBACK_EXTERNAL;
    }
    return VEK_SUCCESS;
}
