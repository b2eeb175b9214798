#include "module5/link/brenq_loopback.h"

#include "adapter.h"
#include "module5/brenq_discovery.h"
#include "module5/brenq_port_access.h"
#include "module5/hardware/brenq_port_registers.h"
#include "module5/link/brenq_dwql_loopback.h"
#include "module5/link/brenq_link.h"
#include "module5/phy/brenq_phy.h"
#include "module5/phy/brenq_qlx.h"
#include "module5/traffic/brenq_main_vsi.h"
#include "vek/os.h"
#include "vek/pci_ids.h"

namespace {

// In the firmware's link information.
constexpr uint8_t kFirmwarePhyLoopback = 1;
constexpr uint8_t kFirmwareExternalLoopback = 2;
constexpr uint8_t kFirmwareMacLoopback = 4;

constexpr uint8_t kFirstTrafficClass = 1;

constexpr uint32_t LINE_LOOPBACK_10G = 0x1E24E0;
constexpr BIT_FIELD LINE_LOOPBACK_10G_ON = Bits(1, 1);
constexpr uint32_t LINE_LOOPBACK_40G = 0x1E3550;
constexpr BIT_FIELD LINE_LOOPBACK_40G_ON = Bits(0, 0);

// The lanes of ports 0 and 1 have a register each, those of ports 2 and 3 a field of a third.
constexpr uint32_t LANE_MODE(uint32_t port) { return 0x8E040 + 4 * port; }
constexpr uint32_t kPortsWithLaneMode = 2;
constexpr uint32_t kLanesLooped = 7;
constexpr uint32_t kLanesNormal = 1;
constexpr uint32_t UPPER_LANES = 0xA403C;
constexpr BIT_FIELD UPPER_LANES_PORT_3_LOOPED = Bits(5, 4);
constexpr BIT_FIELD UPPER_LANES_PORT_2_LOOPED = Bits(2, 1);

struct PHY_FLAG {
    uint32_t Device;
    uint32_t Register;
    BIT_FIELD Field;
};
constexpr PHY_FLAG QLX_PCS_LOOPBACK = {3, 0x2000, Bits(14, 14)};
constexpr PHY_FLAG QLX_PMA_LOOPBACK = {1, 0x0000, Bits(0, 0)};

// Without a PHY that the opening found, no access to it succeeds, and there is nothing to loop.
bool HasDwqlPhy(VEK_ADAPTER_HANDLE handle) {
    return handle->Ids.DeviceId == VEK_DEVICE_R862_T2 &&
           _VekBrenqInterface(handle)->ExternalPhyType != 0;
}

// ---- The MAC

struct MAC_LOOPBACK {
    uint32_t Register;
    BIT_FIELD Field;
    uint32_t Rate;
};

MAC_LOOPBACK MacLoopbackOf(VEK_ADAPTER_HANDLE handle) {
    if (_VekBrenqInterface(handle)->Is40GbCapable) {
        return {_VekBrenqPortRegister(handle, BRENQ_MAC_40G_CONTROL),
                BRENQ_MAC_40G_CONTROL_LOOPBACK, BRENQ_MAC_RATE_40G};
    }
    return {_VekBrenqPortRegister(handle, BRENQ_MAC_10G_CONTROL), BRENQ_MAC_10G_CONTROL_LOOPBACK,
            BRENQ_MAC_RATE_10G};
}

VEK_STATUS LoopLanes(VEK_ADAPTER_HANDLE handle, bool looped) {
    const uint32_t port = _VekBrenqHw(handle)->port;
    if (port < kPortsWithLaneMode) {
        return _VekBrenqWriteRegisterViaAdminQ(handle, LANE_MODE(port),
                                               looped ? kLanesLooped : kLanesNormal);
    }
    const BIT_FIELD field = port == 2 ? UPPER_LANES_PORT_2_LOOPED : UPPER_LANES_PORT_3_LOOPED;
    return _VekBrenqSetGuardedField(handle, UPPER_LANES, field, looped ? MaxBits(field) : 0);
}

// Every step is tried: the rest matters also when one fails.
VEK_STATUS LeaveMacLoopback(VEK_ADAPTER_HANDLE handle) {
    const MAC_LOOPBACK mac = MacLoopbackOf(handle);
    const uint32_t saved = _VekBrenqInterface(handle)->SavedMacSetup;
    const VEK_STATUS cleared = _VekBrenqSetGuardedField(handle, mac.Register, mac.Field, 0);
    const VEK_STATUS restored = _VekBrenqChangeGuardedRegister(
        handle, _VekBrenqPortRegister(handle, BRENQ_MAC_SETUP), [&](uint32_t setup) {
            for (const BIT_FIELD field : {BRENQ_MAC_SETUP_NORMAL, BRENQ_MAC_SETUP_RATE}) {
                setup = PutBits(setup, field, GetBits(saved, field));
            }
            return PutBits(setup, BRENQ_MAC_SETUP_LOOPED, 0);
        });
    return VekFirstFailure(VekFirstFailure(cleared, restored), LoopLanes(handle, false));
}

VEK_STATUS SetUpLoopedMac(VEK_ADAPTER_HANDLE handle, uint32_t setup, uint32_t rate) {
    setup = PutBits(setup, BRENQ_MAC_SETUP_NORMAL, 0);
    setup = PutBits(setup, BRENQ_MAC_SETUP_LOOPED, 1);
    setup = PutBits(setup, BRENQ_MAC_SETUP_RATE, rate);
    setup = PutBits(setup, BRENQ_MAC_SETUP_OFF_IN_LOOPBACK, 0);
    const VEK_STATUS status = _VekBrenqWriteRegisterViaAdminQ(
        handle, _VekBrenqPortRegister(handle, BRENQ_MAC_SETUP), setup);
    return status != VEK_SUCCESS ? status : LoopLanes(handle, true);
}

VEK_STATUS EnterMacLoopback(VEK_ADAPTER_HANDLE handle) {
    const MAC_LOOPBACK mac = MacLoopbackOf(handle);
    uint32_t& saved = _VekBrenqInterface(handle)->SavedMacSetup;
    VEK_STATUS status = _VekBrenqReadRegisterViaAdminQ(
        handle, _VekBrenqPortRegister(handle, BRENQ_MAC_SETUP), &saved);
    if (status != VEK_SUCCESS) return status;
    status = _VekBrenqSetGuardedField(handle, mac.Register, mac.Field, 1);
    if (status != VEK_SUCCESS) return status;
    status = SetUpLoopedMac(handle, saved, mac.Rate);
    // The bit alone would pass for the whole loopback at the next request.
    if (status != VEK_SUCCESS) (void)LeaveMacLoopback(handle);
    return status;
}

// ---- The switch

VEK_STATUS UpdateSwitchWord(VEK_ADAPTER_HANDLE handle, uint16_t other_sections) {
    if (_VekBrenqUpdateMainVsi(handle, other_sections | BRENQ_VSI_SECTION_SWITCH) ==
        BRENQ_SUCCESS) {
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_CONFIGURATION_FAILED, VEK_TRACE_LOOPBACK,
                           "ERROR: failed to update VSI parameters\n");
}

// A reset of the adapter forgets the SEID, but the firmware keeps the VEB and has room for few.
VEK_STATUS FindVeb(VEK_ADAPTER_HANDLE handle) {
    uint16_t& uplink = _VekBrenqInterface(handle)->MainVsi.uplink_seid;
    const uint16_t own_uplink = uplink;
    const VEK_STATUS status = _VekBrenqGetSwitchConfiguration(handle);
    uplink = own_uplink;  // the switch names the VEB itself as long as it exists
    return status == VEK_SUCCESS ? VEK_SUCCESS : VEK_CONFIGURATION_FAILED;
}

// Leaves the SEID to the caller.
VEK_STATUS DeleteVeb(VEK_ADAPTER_HANDLE handle) {
    brenq_hw* hw = _VekBrenqHw(handle);
    uint16_t& seid = _VekBrenqInterface(handle)->VebSeid;
    VekDebugPrint(VEK_TRACE_LOOPBACK, "Disable VEB.\n");
    if (seid == 0) {
        const VEK_STATUS status = FindVeb(handle);
        if (seid == 0) return status;
    }
    const auto is_found = [&] {
        return brenq_aq_get_veb_params(hw, seid, nullptr, nullptr, nullptr, nullptr, nullptr) ==
               BRENQ_SUCCESS;
    };
    // Asked once more after a failure: a VEB that is not found stays for good.
    if (!is_found() && !is_found()) {
        VekDebugPrint(VEK_TRACE_LOOPBACK, "WARNING: Cannot find specified VEB with SEID: 0x%X.\n",
                      seid);
    } else if (brenq_aq_delete_element(hw, seid) != BRENQ_SUCCESS) {
        VekDebugPrint(VEK_TRACE_LOOPBACK, "ERROR: Can't disable VEB with SEID: 0x%X.\n", seid);
        return VEK_CONFIGURATION_FAILED;
    }
    return VEK_SUCCESS;
}

VEK_STATUS EnterSwitchLoopback(VEK_ADAPTER_HANDLE handle, bool with_veb) {
    uint16_t& switch_word = _VekBrenqMainVsiProperties(handle).switch_word;
    if (with_veb) {
        VekDebugPrint(VEK_TRACE_LOOPBACK, "Create VEB\n");
        const brenq_status result = _VekBrenqAddVebAboveMainVsi(handle, kFirstTrafficClass);
        if (result != BRENQ_SUCCESS) {
            VekDebugPrint(VEK_TRACE_LOOPBACK, "ERROR: Cannot create VEB - HwStatus=%x\n", result);
            return VEK_CONFIGURATION_FAILED;
        }
        switch_word |= BRENQ_VSI_SWITCH_HAS_VEB;
    }
    switch_word |= BRENQ_VSI_SWITCH_LOOPBACK;
    const VEK_STATUS status = UpdateSwitchWord(handle, 0);
    // A VEB that the VSI does not tell of would never be deleted.
    if (status != VEK_SUCCESS && with_veb && DeleteVeb(handle) == VEK_SUCCESS) {
        _VekBrenqInterface(handle)->VebSeid = 0;
    }
    return status;
}

VEK_STATUS LeaveSwitchLoopback(VEK_ADAPTER_HANDLE handle, bool with_veb) {
    VEK_STATUS status = with_veb ? DeleteVeb(handle) : VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;
    brenq_vsi_properties& properties = _VekBrenqMainVsiProperties(handle);
    properties.switch_word &= ~BRENQ_VSI_SWITCH_HAS_VEB;
    status = UpdateSwitchWord(handle, properties.valid_sections);
    // Forgotten before that, a repeat would look for a VEB and find a virtual function's.
    if (status == VEK_SUCCESS && with_veb) _VekBrenqInterface(handle)->VebSeid = 0;
    return status;
}

// ---- Finding the mode. Each step leaves *mode alone when it finds none.

uint32_t ModeKnownToFirmware(const brenq_link_info& link) {
    switch (link.loopback) {
        case kFirmwarePhyLoopback:
            return VEK_LOOPBACK_PHY;
        case kFirmwareExternalLoopback:
            return VEK_LOOPBACK_EXTERNAL;
        case kFirmwareMacLoopback:
            return VEK_LOOPBACK_MAC;
    }
    return VEK_LOOPBACK_NONE;
}

VEK_STATUS FindFlag(VEK_ADAPTER_HANDLE handle, const PHY_FLAG& flag, uint32_t its_mode,
                    uint32_t* mode) {
    uint16_t value = 0;
    const VEK_STATUS status = VekReadPhyRegister16Ex(handle, flag.Device, flag.Register, &value);
    if (status == VEK_SUCCESS && GetBits(value, flag.Field) != 0) *mode = its_mode;
    return status;
}

VEK_STATUS FindQlxMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    VEK_STATUS status = FindFlag(handle, QLX_PCS_LOOPBACK, VEK_LOOPBACK_PCS, mode);
    if (status != VEK_SUCCESS || *mode != VEK_LOOPBACK_NONE) return status;
    status = FindFlag(handle, QLX_PMA_LOOPBACK, VEK_LOOPBACK_PHY, mode);
    if (*mode != VEK_LOOPBACK_NONE) VekDebugPrint(VEK_TRACE_LOOPBACK, "PMA loopback is set.\n");
    return status;
}

VEK_STATUS FindPhyMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    if (_VekBrenqHasQlxPhy(handle)) return FindQlxMode(handle, mode);
    if (!HasDwqlPhy(handle)) return VEK_SUCCESS;
    VEK_STATUS status = VEK_SUCCESS;
    if (_VekBrenqIsExternalLoopbackDwqlEnabled(handle, &status)) {
        *mode = VEK_LOOPBACK_EXTERNAL;
    } else if (status == VEK_SUCCESS && _VekBrenqIsPhyLoopbackDwqlEnabled(handle, &status)) {
        *mode = VEK_LOOPBACK_PHY;
    }
    return status;
}

VEK_STATUS FindControllerMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    if (_VekBrenqReadMainVsi(handle) != BRENQ_SUCCESS) {
        // An adapter that was never told of a VSI, as on the tools queue, has looped nothing here.
        const bool has_vsi = _VekBrenqInterface(handle)->MainVsi.seid != 0;
        VekDebugPrint(VEK_TRACE_LOOPBACK, "ERROR: failed to get VSI parameters\n");
        return has_vsi ? VEK_ADMINQ_COMMAND_FAILED : VEK_SUCCESS;
    }
    if ((_VekBrenqMainVsiProperties(handle).switch_word & BRENQ_VSI_SWITCH_HAS_VEB) != 0) {
        *mode = VEK_LOOPBACK_SWITCH;
    }
    const MAC_LOOPBACK mac = MacLoopbackOf(handle);
    uint32_t control = 0;
    const VEK_STATUS status = _VekBrenqReadRegisterViaAdminQ(handle, mac.Register, &control);
    if (GetBits(control, mac.Field) != 0) *mode = VEK_LOOPBACK_MAC;
    return status;
}

VEK_STATUS FindMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    *mode = ModeKnownToFirmware(_VekBrenqHw(handle)->link.current);
    if (*mode != VEK_LOOPBACK_NONE) return VEK_SUCCESS;
    const VEK_STATUS status = FindPhyMode(handle, mode);
    if (status != VEK_SUCCESS || *mode != VEK_LOOPBACK_NONE) return status;
    return FindControllerMode(handle, mode);
}

// ---- Switching one mode on or off

bool SwitchDwqlMode(VEK_ADAPTER_HANDLE handle, bool on, bool (*enable)(VEK_ADAPTER_HANDLE),
                    bool (*disable)(VEK_ADAPTER_HANDLE)) {
    if (!HasDwqlPhy(handle)) return false;
    if (!on) return disable(handle);
    if (enable(handle)) return true;
    disable(handle);
    return false;
}

bool SwitchQlxMode(VEK_ADAPTER_HANDLE handle, bool on,
                   uint8_t (*set)(VEK_ADAPTER_HANDLE, uint8_t)) {
    if (!_VekBrenqHasQlxPhy(handle)) return false;
    if (set(handle, on) == on) return true;
    // The first lanes alone would pass for the whole loopback at the next request.
    if (on) set(handle, false);
    return false;
}

bool SwitchMode(VEK_ADAPTER_HANDLE handle, uint32_t mode, bool on) {
    switch (mode) {
        case VEK_LOOPBACK_MAC:
            return _VekBrenqSetLoopbackOnSwitch(handle, mode, on) == VEK_SUCCESS &&
                   _VekBrenqSetLoopbackModeMac(handle, on);
        case VEK_LOOPBACK_PHY:
            if (!HasDwqlPhy(handle)) return SwitchQlxMode(handle, on, _VekBrenqQlxSetPmaLoopback);
            return SwitchDwqlMode(handle, on, _VekBrenqEnablePhyLoopbackDwql,
                                  _VekBrenqDisablePhyLoopbackDwql);
        case VEK_LOOPBACK_EXTERNAL:
            return SwitchDwqlMode(handle, on, _VekBrenqEnableExternalLoopbackDwql,
                                  _VekBrenqDisableExternalLoopbackDwql);
        case VEK_LOOPBACK_SWITCH:
            return _VekBrenqSetLoopbackOnSwitch(handle, mode, on) == VEK_SUCCESS;
        case VEK_LOOPBACK_PCS:
            return SwitchQlxMode(handle, on, _VekBrenqQlxSetPcsLoopback);
    }
    return false;
}

// ---- The mode of a Qlx PHY is read from one lane; a failed switch leaves the others different

bool AreAllLanesLooped(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (!_VekBrenqHasQlxPhy(handle)) return true;
    if (mode == VEK_LOOPBACK_PCS) return _VekBrenqQlxArePcsLanes(handle, true);
    return mode != VEK_LOOPBACK_PHY || _VekBrenqQlxArePmaLanes(handle, true);
}

bool LeaveLoopback(VEK_ADAPTER_HANDLE handle, uint32_t current) {
    if (current != VEK_LOOPBACK_NONE && !SwitchMode(handle, current, false)) return false;
    if (!_VekBrenqHasQlxPhy(handle)) return true;
    const auto leave_lanes = [&](uint32_t mode, bool (*are_lanes)(VEK_ADAPTER_HANDLE, bool)) {
        return mode == current || are_lanes(handle, false) || SwitchMode(handle, mode, false);
    };
    return leave_lanes(VEK_LOOPBACK_PCS, _VekBrenqQlxArePcsLanes) &&
           leave_lanes(VEK_LOOPBACK_PHY, _VekBrenqQlxArePmaLanes);
}

}  // namespace

VEK_STATUS _VekBrenqGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    VekTraceEntry();
    *mode = VEK_LOOPBACK_NONE;
    if (_VekBrenqHw(handle)->simulated_link) {
        const uint32_t control = _VekReadMacRegister32Value(handle, BRENQ_MAC_10G_CONTROL);
        if (GetBits(control, BRENQ_MAC_10G_CONTROL_LOOPBACK) != 0) *mode = VEK_LOOPBACK_MAC;
        return VEK_SUCCESS;
    }
    const brenq_status result = _VekBrenqRefreshLinkInfo(handle);
    if (result != BRENQ_SUCCESS) {
        VekDebugPrint(VEK_TRACE_LOOPBACK, "ERROR: failed to get link info - HW status = %x\n",
                      result);
    }
    const VEK_STATUS status = FindMode(handle, mode);
    if (status != VEK_SUCCESS) return status;
    return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED;
}

bool _VekBrenqHasLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    switch (mode) {
        case VEK_LOOPBACK_PHY:
            return HasDwqlPhy(handle) || _VekBrenqHasQlxPhy(handle);
        case VEK_LOOPBACK_EXTERNAL:
            return HasDwqlPhy(handle);
        case VEK_LOOPBACK_PCS:
            return _VekBrenqHasQlxPhy(handle);
    }
    return mode == VEK_LOOPBACK_NONE || mode == VEK_LOOPBACK_MAC || mode == VEK_LOOPBACK_SWITCH ||
           mode == VEK_LINK_SETTING_UNUSED;
}

bool _VekBrenqSetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_LINK);
    if (_VekBrenqHw(handle)->simulated_link) return _VekBrenqSetFpgaLoopbackMode(handle, mode);
    uint32_t current = VEK_LOOPBACK_NONE;
    if (_VekBrenqGetLoopbackMode(handle, &current) != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_LOOPBACK, "ERROR: Failed to get Loopback mode\n");
        return false;
    }
    if (mode == VEK_LOOPBACK_NONE) return LeaveLoopback(handle, current);
    if (mode == current) return AreAllLanesLooped(handle, mode) || SwitchMode(handle, mode, true);
    if (current != VEK_LOOPBACK_NONE && !_VekBrenqSetLoopbackMode(handle, VEK_LOOPBACK_NONE)) {
        VekDebugPrint(VEK_TRACE_LOOPBACK, "ERROR: Failed to reset Loopback mode to LPBK_NONE\n");
        return false;
    }
    return SwitchMode(handle, mode, true);
}

VEK_STATUS _VekBrenqSetLoopbackOnSwitch(VEK_ADAPTER_HANDLE handle, uint32_t mode, bool enable) {
    VekTraceEntry();
    if (_VekBrenqReadMainVsi(handle) != BRENQ_SUCCESS) {
        return VekTraceFailure(VEK_CONFIGURATION_FAILED, VEK_TRACE_LOOPBACK,
                               "ERROR: failed to get VSI parameters\n");
    }
    const bool with_veb = handle->MacType == VEK_MAC_BRENQ_INTEGRATED || mode != VEK_LOOPBACK_MAC;
    return enable ? EnterSwitchLoopback(handle, with_veb) : LeaveSwitchLoopback(handle, with_veb);
}

bool _VekBrenqSetLoopbackModeMac(VEK_ADAPTER_HANDLE handle, bool enable) {
    if (enable) return EnterMacLoopback(handle) == VEK_SUCCESS;
    // Once the loopback bit is clear, nobody comes back for what failed.
    return LeaveMacLoopback(handle) == VEK_SUCCESS || LeaveMacLoopback(handle) == VEK_SUCCESS;
}

bool _VekBrenqSetFpgaLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (mode != VEK_LOOPBACK_NONE && mode != VEK_LOOPBACK_MAC) {
        VekDebugPrint(
            VEK_TRACE_LOOPBACK,
            "ERROR: Failed to set Loopback mode, only MAC loopback is supported on FPGA\n");
        return false;
    }
    const bool on = mode == VEK_LOOPBACK_MAC;
    const REGISTER_STEP step = Update(BRENQ_MAC_10G_CONTROL, BRENQ_MAC_10G_CONTROL_LOOPBACK, on);
    if (VekPlayRegisterStep(handle, step) == VEK_SUCCESS) return true;
    VekDebugPrint(VEK_TRACE_LOOPBACK, on ? "ERROR: Failed to set MAC loopback mode (FPGA)\n"
                                         : "ERROR: Failed to reset loopback mode (FPGA)\n");
    return false;
}

VEK_STATUS _VekBrenqSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    const REGISTER_STEP steps[] = {
        Update(LINE_LOOPBACK_10G, LINE_LOOPBACK_10G_ON, enable == 1),
        Update(LINE_LOOPBACK_40G, LINE_LOOPBACK_40G_ON, enable == 1),
    };
    const VEK_STATUS status = VekPlayRegisterSteps(handle, steps);
    _VekBrenqInterface(handle)->LineLooped = enable == 1 || status != VEK_SUCCESS;
    return status;
}
