#include "module3/link/lorvex_loopback.h"

#include <span>

#include "adapter.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/v129/lorvex_V129_link.h"
#include "module3/link/lorvex_link_control.h"
#include "module3/lorvex_adapter.h"
#include "module3/phy/lorvex_phy_access.h"
#include "registers/repeated_write.h"
#include "vek/pci_ids.h"

namespace {

// ---- MAC

constexpr uint32_t MAC_CONTROL = 0x4240;
constexpr uint32_t MAC_CONTROL_LOOPBACK = 1u << 15;

constexpr uint32_t MAC_CONTROL2 = 0x4330;
constexpr uint32_t MAC_CONTROL2_LOOPBACK_ENABLE = 1u << 0;  // from the V344 on, for MAC and PHY

// ---- Copper PHY

constexpr LORVEX_PHY_REGISTER PMA_PROVISIONING = {1, 0xE400};
constexpr uint16_t PMA_EXTERNAL_LOOPBACK = 1u << 15;

constexpr LORVEX_PHY_REGISTER PCS_CONTROL = {3, 0};
constexpr uint16_t PCS_LOOPBACK = 1u << 14;

constexpr LORVEX_PHY_REGISTER PCS_EXTERNAL_LOOPBACK_TUNING = {3, 0xC485};
constexpr uint16_t kExternalLoopbackTuning = 20;

constexpr LORVEX_PHY_REGISTER CONNECTION = {7, 0xC810};
constexpr BIT_FIELD CONNECTION_STATE = Bits(13, 9);
constexpr uint16_t STATE_NEGOTIATING = 2;
constexpr uint16_t STATE_CONNECTED = 4;

constexpr LORVEX_PHY_REGISTER SYSTEM_INTERFACE = {30, 0xC47A};  // of the V345
constexpr uint16_t SYSTEM_LOOPBACK = 1u << 11;
constexpr uint16_t SYSTEM_LOOPBACK_AT_10G = SYSTEM_LOOPBACK | 0x3;

// ---- Analog core

constexpr uint8_t V128_LOOPBACK = 0x24;
constexpr uint8_t V128_LOOPBACK_TX_POWER_DOWN = 1u << 4;
constexpr uint8_t V128_LOOPBACK_TRANSCEIVER = 1u << 0;
constexpr uint8_t V128_LANE_CONTROL = 0x7;
constexpr uint8_t V128_LANE_CONTROL_LOOPBACK = 1u << 4;
constexpr uint8_t V128_POWER_DOWN[] = {11, 12, 13};
constexpr uint8_t V128_POWER_DOWN_TX_LANES = 0xF0;

constexpr uint8_t V129_TRANSCEIVER_BUS = 4;
constexpr uint8_t V129_LOOPBACK = 0x86;
constexpr uint8_t V129_LOOPBACK_TRANSCEIVER = 1u << 1;
constexpr uint8_t V129_OVERRIDE = 0x0;
constexpr uint8_t V129_OVERRIDE_ON = 1u << 0;

constexpr uint8_t V129_TUNING_BUS = 7;
constexpr uint8_t V129_FIRST_TUNING = 0x3;
constexpr uint8_t V129_FIRST_TUNING_EXTERNAL = 0x40;

struct ANALOG_SETTING {
    uint8_t Register;
    uint8_t Usual;
    uint8_t External;
};

// For optics with a loopback plug. A row for register 1 selects the bus of the rows below it.
// clang-format off
constexpr ANALOG_SETTING kAnalogSettings[] = {
    {1, 4, 4},
    {121, 52, 0}, {130, 24, 252},
    {1, 7, 7},
    {3, 192, 64}, {7, 128, 0}, {11, 160, 32}, {15, 160, 32}, {19, 160, 32}, {23, 160, 32},
    {27, 128, 0}, {31, 160, 32}, {35, 160, 32},
    {39, 128, 0}, {43, 160, 32}, {47, 160, 32}, {51, 160, 32}, {55, 160, 32}, {59, 160, 32},
    {1, 13, 13},
    {2, 136, 8}, {5, 136, 8}, {8, 136, 8}, {11, 136, 8}, {14, 136, 8},
    {17, 136, 8}, {20, 136, 8}, {23, 136, 8}, {26, 136, 8}, {29, 136, 8},
    {32, 144, 16}, {35, 152, 24}, {38, 152, 24}, {41, 152, 24},
};
// clang-format on

// ---- Sideband

struct SIDEBAND_REGISTER {
    uint32_t Target;
    uint32_t OfPort0;
    uint32_t OfPort1;
};

constexpr SIDEBAND_REGISTER KR_LINK_CONTROL = {0, 0x420C, 0x820C};
constexpr SIDEBAND_REGISTER KX4_LINK_CONTROL = {2, 0x4C, 0x4C};
constexpr uint32_t LINK_RESTART = 1u << 31;
constexpr uint32_t LINK_NEGOTIATES = 1u << 29;
constexpr uint32_t KX4_FORCE_LINK = 1u << 11;
constexpr uint32_t LINK_FORCED_SPEED = PutBits(0u, Bits(10, 8), UINT32_MAX);
constexpr uint32_t KR_FORCED_10G = PutBits(0u, Bits(10, 8), 4);
constexpr uint32_t KX4_FORCED_10G = PutBits(0u, Bits(10, 8), 3);

constexpr SIDEBAND_REGISTER KR_TRANSCEIVER = {0, 0x4E08, 0x8E08};
constexpr uint32_t KR_LOOPBACK = 1u << 17;
constexpr SIDEBAND_REGISTER KX4_TRANSCEIVER = {1, 0x4000, 0x8000};
constexpr uint32_t KX4_LOOPBACK = 1u << 5;

struct SIDEBAND_SETTING {
    SIDEBAND_REGISTER Register;
    uint32_t Mask;
    uint32_t Usual;
    uint32_t Looped;
};

constexpr SIDEBAND_SETTING SetWhileLooped(SIDEBAND_REGISTER reg, uint32_t bits) {
    return {reg, bits, 0, bits};
}

constexpr SIDEBAND_SETTING kKrSettings[] = {
    {KR_LINK_CONTROL, LINK_NEGOTIATES | LINK_FORCED_SPEED, LINK_NEGOTIATES, KR_FORCED_10G},
    SetWhileLooped({0, 0x4B00, 0x8B00}, 1u << 2),
    SetWhileLooped(KR_TRANSCEIVER, KR_LOOPBACK),
    SetWhileLooped({0, 0x4100, 0x8100}, 1u << 10 | 1u << 9),
    SetWhileLooped({0, 0x4010, 0x8010}, 1u << 11),
    SetWhileLooped({0, 0x4C18, 0x8C18}, 1u << 6),
    {KR_LINK_CONTROL, LINK_RESTART, LINK_RESTART, LINK_RESTART},
};

constexpr SIDEBAND_SETTING kKx4Settings[] = {
    {KX4_LINK_CONTROL, LINK_NEGOTIATES | KX4_FORCE_LINK | LINK_FORCED_SPEED, LINK_NEGOTIATES,
     KX4_FORCE_LINK | KX4_FORCED_10G},
    SetWhileLooped(KX4_TRANSCEIVER, KX4_LOOPBACK),
};

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_DIAGNOSTICS | VEK_TRACE_LINK;
constexpr uint32_t kTnxLoopbackMs = 4000;
constexpr uint32_t kBackToNegotiationMs = 2000;
constexpr uint32_t kLinkPolls = 200;
constexpr uint32_t kLinkPollUs = 100;

void Remember(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    _VekLorvexInterface(handle)->LoopbackMode = mode;
}

uint32_t PhyType(VEK_ADAPTER_HANDLE handle) { return _VekLorvexHw(handle)->phy.type; }

bool HasPhyLoopback(VEK_ADAPTER_HANDLE handle) {
    const uint32_t type = PhyType(handle);
    return type == LORVEX_PHY_TNX || type == LORVEX_PHY_10GBASE_T || type == LORVEX_PHY_EXTERNAL_T;
}

bool HasBuiltInCopperPhy(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType == VEK_MAC_V344 || handle->MacType == VEK_MAC_V345;
}

bool IsSerialSfi(VEK_ADAPTER_HANDLE handle) {
    const uint32_t control =
        lorvex_read_confirmed_reg(_VekLorvexHw(handle), LORVEX_V129_AUTONEG_CONTROL2);
    return GetBits(control, LORVEX_V129_SERIAL_PMA) == LORVEX_V129_SERIAL_SFI;
}

void SwitchBits(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t bits, bool on) {
    (void)_VekChangeMacRegister32(handle, reg, bits, on ? bits : 0);
}

void EnableLoopbacks(VEK_ADAPTER_HANDLE handle, bool on) {
    SwitchBits(handle, MAC_CONTROL2, MAC_CONTROL2_LOOPBACK_ENABLE, on);
}

// ---- The link mode of the first two generations

void RestartInMode(VEK_ADAPTER_HANDLE handle, uint32_t control, uint32_t mode) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL,
                     PutBits(control, LORVEX_V129_MODE, mode) | LORVEX_AUTONEG_CONTROL_RESTART);
    if (handle->MacType == VEK_MAC_V129) (void)lorvex_reset_pipeline_V129(hw);
}

void LeaveUsualMode(VEK_ADAPTER_HANDLE handle, uint32_t mode, uint32_t set) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    const uint32_t control = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    if (!hw->mac.saved_autoneg_control_valid) {
        lorvex_keep_autoneg_control(
            hw, control, handle->MacType == VEK_MAC_V129 ? lorvex_allow_link_V129(hw) : 0);
    }
    RestartInMode(handle, control | set, mode);
}

void ReturnToUsualMode(VEK_ADAPTER_HANDLE handle, uint32_t clear) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    const uint32_t control = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    const uint32_t usual =
        hw->mac.saved_autoneg_control_valid ? hw->mac.saved_autoneg_control : control;
    RestartInMode(handle, control & ~clear, GetBits(usual, LORVEX_V129_MODE));
}

// ---- Analog core

uint8_t Analog(VEK_ADAPTER_HANDLE handle, uint8_t reg) {
    uint8_t value = 0;
    (void)_VekLorvexReadAnalogRegister8(handle, reg, &value);
    return value;
}

void SwitchAnalogBits(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t bits, bool on) {
    const uint8_t value = Analog(handle, reg);
    (void)_VekLorvexWriteAnalogRegister8(handle, reg, on ? value | bits : value & ~bits);
}

void SelectAnalogBus(VEK_ADAPTER_HANDLE handle, uint8_t bus) {
    (void)_VekLorvexWriteAnalogRegister8(handle, LORVEX_ANALOG_BUS_SELECT, bus);
}

template <typename Work>
VEK_STATUS WithAnalogCore(VEK_ADAPTER_HANDLE handle, Work work) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    const lorvex_status taken = lorvex_acquire_swfw_semaphore(hw, LORVEX_RESOURCE_LINK_CONTROL);
    if (taken != LORVEX_SUCCESS) return _VekLorvexPassOn(taken);
    work();
    lorvex_release_swfw_semaphore(hw, LORVEX_RESOURCE_LINK_CONTROL);
    return VEK_SUCCESS;
}

void SwitchV128Transceiver(VEK_ADAPTER_HANDLE handle, bool on) {
    SwitchAnalogBits(handle, V128_LOOPBACK, V128_LOOPBACK_TRANSCEIVER, on);
    SwitchAnalogBits(handle, V128_LANE_CONTROL, V128_LANE_CONTROL_LOOPBACK, on);
}

VEK_STATUS SwitchV129Transceiver(VEK_ADAPTER_HANDLE handle, bool on) {
    return WithAnalogCore(handle, [&] {
        SelectAnalogBus(handle, V129_TRANSCEIVER_BUS);
        SwitchAnalogBits(handle, V129_LOOPBACK, V129_LOOPBACK_TRANSCEIVER, on);
        SwitchAnalogBits(handle, V129_OVERRIDE, V129_OVERRIDE_ON, on);
    });
}

VEK_STATUS TuneAnalogCore(VEK_ADAPTER_HANDLE handle, bool external) {
    const VEK_STATUS status = WithAnalogCore(handle, [&] {
        VekDebugPrint(kTrace, external ? "Applying analog settings for external loopback\n"
                                       : "Applying default analog settings\n");
        for (const ANALOG_SETTING& row : kAnalogSettings) {
            (void)_VekLorvexWriteAnalogRegister8(handle, row.Register,
                                                 external ? row.External : row.Usual);
        }
    });
    if (status == VEK_SUCCESS) (void)lorvex_reset_pipeline_V129(_VekLorvexHw(handle));
    return status;
}

// ---- Sideband

uint32_t AddressOf(VEK_ADAPTER_HANDLE handle, const SIDEBAND_REGISTER& reg) {
    return _VekLorvexHw(handle)->bus.lan_id == 1 ? reg.OfPort1 : reg.OfPort0;
}

VEK_STATUS ReadSideband(VEK_ADAPTER_HANDLE handle, const SIDEBAND_REGISTER& reg, uint32_t* value) {
    return VekReadSbMvrxRegister(handle, AddressOf(handle, reg), reg.Target, value);
}

VEK_STATUS Apply(VEK_ADAPTER_HANDLE handle, const SIDEBAND_SETTING& row, bool on) {
    uint32_t value = 0;
    const VEK_STATUS status = ReadSideband(handle, row.Register, &value);
    if (status != VEK_SUCCESS) return status;
    return VekWriteSbMvrxRegister(handle, AddressOf(handle, row.Register), row.Register.Target,
                                  (value & ~row.Mask) | (on ? row.Looped : row.Usual));
}

VEK_STATUS SwitchInternalPhy(VEK_ADAPTER_HANDLE handle, bool on) {
    std::span<const SIDEBAND_SETTING> settings;
    if (PhyType(handle) == LORVEX_PHY_INTERNAL_KR) settings = kKrSettings;
    if (PhyType(handle) == LORVEX_PHY_INTERNAL_KX4) settings = kKx4Settings;
    if (settings.empty()) return VEK_NOT_IMPLEMENTED;
    VEK_STATUS status = VEK_SUCCESS;
    for (const SIDEBAND_SETTING& row : settings) {
        status = VekFirstFailure(status, Apply(handle, row, on));
    }
    if (status == VEK_SUCCESS) return status;
    // Half switched, the port would have neither a loopback nor a link, and look like either.
    for (const SIDEBAND_SETTING& row : settings) (void)Apply(handle, row, !on);
    return status;
}

// ---- External loopback

const char* NotUnlessInState(VEK_ADAPTER_HANDLE handle, uint16_t state) {
    return GetBits(_VekLorvexPhyRegister(handle, CONNECTION), CONNECTION_STATE) == state ? ""
                                                                                         : "NOT";
}

VEK_STATUS PrepareOptics(VEK_ADAPTER_HANDLE handle) {
    if (handle->Ids.DeviceId != VEK_DEVICE_V129_P1) return VEK_SUCCESS;
    const bool sfi = IsSerialSfi(handle);
    uint32_t module = 0;
    const VEK_STATUS status = VekGetSfpModuleType(handle, &module);
    const bool optics = module == LORVEX_LAYER_10GBASE_LR || module == LORVEX_LAYER_10GBASE_SR;
    return status == VEK_SUCCESS && sfi && optics ? TuneAnalogCore(handle, true) : status;
}

void AppliedExternal(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(kTrace, "Applied external loopback mode.\n");
    Remember(handle, VEK_LOOPBACK_EXTERNAL);
}

VEK_STATUS PrepareForPlug(VEK_ADAPTER_HANDLE handle) {
    if (VekGetMediaType(handle) == VEK_MEDIA_FIBER) {
        VekDebugPrint(kTrace, "Setting external loopback for fiber\n");
        const VEK_STATUS status = PrepareOptics(handle);
        AppliedExternal(handle);
        return status;
    }
    if (handle->Ids.DeviceId == VEK_DEVICE_V129_K1) {
        VekDebugPrint(kTrace, "Setting external loopback for XAUI\n");
        AppliedExternal(handle);
    } else if (HasBuiltInCopperPhy(handle)) {
        VekDebugPrint(kTrace, "Setting external loopback for copper\n");
        const VEK_STATUS status =
            _VekLorvexChangePhyRegister(handle, PMA_PROVISIONING, 0, PMA_EXTERNAL_LOOPBACK);
        if (status != VEK_SUCCESS) return status;
        AppliedExternal(handle);
        VekDebugPrint(kTrace, "External loopback mode %s established.\n",
                      NotUnlessInState(handle, STATE_CONNECTED));
    } else if (handle->MacType == VEK_MAC_V345EM_X) {
        VekDebugPrint(kTrace, "Setting external loopback for Backplane\n");
        AppliedExternal(handle);
    } else {
        return VEK_NOT_IMPLEMENTED;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteTuning(VEK_ADAPTER_HANDLE handle, uint16_t value) {
    return VekWritePhyRegister16Ex(handle, PCS_EXTERNAL_LOOPBACK_TUNING.Device,
                                   PCS_EXTERNAL_LOOPBACK_TUNING.Number, value);
}

// ---- Finding the active loopback

VEK_STATUS FindV129Loopback(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    const VEK_STATUS status = WithAnalogCore(handle, [&] {
        SelectAnalogBus(handle, V129_TRANSCEIVER_BUS);
        if ((Analog(handle, V129_LOOPBACK) & V129_LOOPBACK_TRANSCEIVER) != 0) {
            *mode = LORVEX_LOOPBACK_TRANSCEIVER;
        }
    });
    if (handle->Ids.DeviceId != VEK_DEVICE_V129_P1 || !IsSerialSfi(handle)) return status;
    const VEK_STATUS second = WithAnalogCore(handle, [&] {
        SelectAnalogBus(handle, V129_TUNING_BUS);
        if (Analog(handle, V129_FIRST_TUNING) == V129_FIRST_TUNING_EXTERNAL) {
            *mode = VEK_LOOPBACK_EXTERNAL;
        }
    });
    return VekFirstFailure(status, second);
}

VEK_STATUS FindInternalPhyLoopback(VEK_ADAPTER_HANDLE handle, const SIDEBAND_REGISTER& transceiver,
                                   uint32_t loopback, uint32_t* mode) {
    uint32_t value = 0;
    const VEK_STATUS status = ReadSideband(handle, transceiver, &value);
    if (status == VEK_SUCCESS && (value & loopback) != 0) *mode = LORVEX_LOOPBACK_TRANSCEIVER;
    return status;
}

VEK_STATUS FindSerialLoopback(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    if (handle->MacType == VEK_MAC_V128) {
        if ((Analog(handle, V128_LOOPBACK) & V128_LOOPBACK_TRANSCEIVER) != 0) {
            *mode = LORVEX_LOOPBACK_TRANSCEIVER;
        }
        return VEK_SUCCESS;
    }
    if (PhyType(handle) == LORVEX_PHY_INTERNAL_KR) {
        return FindInternalPhyLoopback(handle, KR_TRANSCEIVER, KR_LOOPBACK, mode);
    }
    if (PhyType(handle) == LORVEX_PHY_INTERNAL_KX4) {
        return FindInternalPhyLoopback(handle, KX4_TRANSCEIVER, KX4_LOOPBACK, mode);
    }
    return handle->MacType == VEK_MAC_V129 ? FindV129Loopback(handle, mode) : VEK_SUCCESS;
}

// *mode changes only when `loopback` is set.
VEK_STATUS FindInPhy(VEK_ADAPTER_HANDLE handle, LORVEX_PHY_REGISTER reg, uint16_t loopback,
                     uint32_t found, uint32_t* mode) {
    uint16_t value = 0;
    const VEK_STATUS status = VekReadPhyRegister16Ex(handle, reg.Device, reg.Number, &value);
    if (status == VEK_SUCCESS && (value & loopback) != 0) *mode = found;
    return status;
}

VEK_STATUS FindCopperLoopback(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    if (PhyType(handle) == LORVEX_PHY_M88) return VEK_SUCCESS;
    if (!HasPhyLoopback(handle)) return VEK_NOT_IMPLEMENTED;
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->MacType >= VEK_MAC_V344) {
        status =
            FindInPhy(handle, PMA_PROVISIONING, PMA_EXTERNAL_LOOPBACK, VEK_LOOPBACK_EXTERNAL, mode);
        if (*mode == VEK_LOOPBACK_EXTERNAL) return VEK_SUCCESS;
    }
    if (handle->MacType == VEK_MAC_V345) {
        status = VekFirstFailure(
            status, FindInPhy(handle, SYSTEM_INTERFACE, SYSTEM_LOOPBACK, VEK_LOOPBACK_PHY, mode));
    }
    return VekFirstFailure(status,
                           FindInPhy(handle, PCS_CONTROL, PCS_LOOPBACK, VEK_LOOPBACK_PHY, mode));
}

}  // namespace

VEK_STATUS _VekLorvexGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    *mode = VEK_LOOPBACK_NONE;
    lorvex_hw* hw = _VekLorvexHw(handle);
    if ((lorvex_read_confirmed_reg(hw, MAC_CONTROL) & MAC_CONTROL_LOOPBACK) != 0) {
        *mode = VEK_LOOPBACK_MAC;
        return VEK_SUCCESS;
    }
    const bool copper = VekGetMediaType(handle) == VEK_MEDIA_COPPER;
    // Opening a port does not always ask for its PHY.
    if (copper && hw->phy.type == LORVEX_PHY_UNKNOWN) (void)_VekLorvexInitializePhy(handle);
    if (hw->mac.fixed_link_platform) return VEK_SUCCESS;
    return copper ? FindCopperLoopback(handle, mode) : FindSerialLoopback(handle, mode);
}

VEK_STATUS _VekLorvexApplyLinkLoopback(VEK_ADAPTER_HANDLE handle,
                                       const VEK_LINK_SETTINGS* settings) {
    const uint32_t wanted = settings->LoopbackMode;
    if (wanted == VEK_LINK_SETTING_UNUSED) return VEK_SUCCESS;
    if (handle->MacType == VEK_MAC_V128) _VekV128ResetAnalogLoopback(handle);
    uint32_t active = VEK_LOOPBACK_NONE;
    VEK_STATUS status = _VekLorvexGetLoopbackMode(handle, &active);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, kTrace, "_VekLorvexGetLoopbackMode failed!\n");
    }
    // On a copper port only the PHY's loopbacks can be seen, and on a validation board only the
    // MAC's.
    const uint32_t applied = _VekLorvexInterface(handle)->LoopbackMode;
    if (active == VEK_LOOPBACK_NONE &&
        (applied == LORVEX_LOOPBACK_TRANSCEIVER ||
         (applied == VEK_LOOPBACK_PHY && _VekLorvexHw(handle)->mac.fixed_link_platform))) {
        active = applied;
    }
    if (wanted == active) {
        Remember(handle, active);
        return VEK_SUCCESS;
    }
    status = _VekLorvexRevertLoopbackMode(handle, active);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, kTrace, "_VekLorvexRevertLoopbackMode failed!\n");
    }
    return VekTraceFailure(_VekLorvexApplyLoopbackMode(handle, wanted), kTrace,
                           "_VekLorvexApplyLoopbackMode failed!\n");
}

VEK_STATUS _VekLorvexApplyLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    switch (mode) {
        case VEK_LOOPBACK_NONE:
            Remember(handle, mode);
            return VEK_SUCCESS;
        case VEK_LOOPBACK_MAC:
            _VekLorvexSetMacLoopback(handle);
            return VEK_SUCCESS;
        case VEK_LOOPBACK_PHY:
            return _VekLorvexSetPhyLoopback(handle);
        case LORVEX_LOOPBACK_TRANSCEIVER:
            return _VekLorvexSetTransceiverLoopback(handle);
        case VEK_LOOPBACK_EXTERNAL:
            return _VekLorvexSetExternalLoopback(handle);
    }
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _VekLorvexRevertLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    Remember(handle, VEK_LOOPBACK_NONE);
    switch (mode) {
        case VEK_LOOPBACK_NONE:
            return VEK_SUCCESS;
        case VEK_LOOPBACK_MAC:
            _VekLorvexClearMacLoopback(handle);
            return VEK_SUCCESS;
        case VEK_LOOPBACK_PHY:
            return _VekLorvexClearPhyLoopback(handle);
        case LORVEX_LOOPBACK_TRANSCEIVER:
            return _VekLorvexClearTransceiverLoopback(handle);
        case VEK_LOOPBACK_EXTERNAL:
            return _VekLorvexClearExternalLoopback(handle);
    }
    return VEK_NOT_IMPLEMENTED;
}

void _VekLorvexSetMacLoopback(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_LINK, "Entering MAC loopback\n");
    if (handle->MacType >= VEK_MAC_V344) {
        EnableLoopbacks(handle, true);
    } else {
        const bool slow = handle->LinkSettings.ForcedSpeedDuplex == VEK_SPEED_1G;
        LeaveUsualMode(handle, slow ? LORVEX_V129_MODE_1G : LORVEX_V129_MODE_10G_PARALLEL,
                       LORVEX_AUTONEG_CONTROL_FORCE_LINK);
    }
    SwitchBits(handle, MAC_CONTROL, MAC_CONTROL_LOOPBACK, true);
    if (handle->MacType == VEK_MAC_V128) _VekV128SetAnalogLoopback(handle);
    VekDebugPrint(kTrace, "Applied MAC loopback mode.\n");
    Remember(handle, VEK_LOOPBACK_MAC);
}

void _VekLorvexClearMacLoopback(VEK_ADAPTER_HANDLE handle) {
    SwitchBits(handle, MAC_CONTROL, MAC_CONTROL_LOOPBACK, false);
    if (handle->MacType < VEK_MAC_V344) {
        ReturnToUsualMode(handle, LORVEX_AUTONEG_CONTROL_FORCE_LINK);
    } else {
        EnableLoopbacks(handle, false);
    }
    VekDebugPrint(kTrace, "Cleared MAC loopback mode.\n");
    Remember(handle, VEK_LOOPBACK_NONE);
}

VEK_STATUS _VekLorvexSetPhyLoopback(VEK_ADAPTER_HANDLE handle) {
    if (!HasPhyLoopback(handle)) return VEK_NOT_IMPLEMENTED;
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->MacType == VEK_MAC_V345) {
        VekDebugPrint(kTrace, "Setting up PHY System Interface - System Loopback\n");
        status = _VekLorvexChangePhyRegister(handle, SYSTEM_INTERFACE, 0, SYSTEM_LOOPBACK_AT_10G);
    } else {
        VekDebugPrint(kTrace, "Setting up PHY 10G PCS DSQ System Loopback\n");
        status = _VekLorvexChangePhyRegister(handle, PCS_CONTROL, 0, PCS_LOOPBACK);
    }
    if (status != VEK_SUCCESS) return status;
    if (handle->MacType >= VEK_MAC_V344) EnableLoopbacks(handle, true);
    if (PhyType(handle) == LORVEX_PHY_TNX) VekDelayMilliseconds(kTnxLoopbackMs);
    VekDebugPrint(kTrace, "Applied PHY loopback mode.\n");
    Remember(handle, VEK_LOOPBACK_PHY);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexClearPhyLoopback(VEK_ADAPTER_HANDLE handle) {
    if (!HasPhyLoopback(handle)) return VEK_NOT_IMPLEMENTED;
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->MacType == VEK_MAC_V345) {
        EnableLoopbacks(handle, false);
        status = _VekLorvexChangePhyRegister(handle, SYSTEM_INTERFACE, SYSTEM_LOOPBACK_AT_10G, 0);
    } else {
        VekDebugPrint(kTrace, "Undo PHY 10G PCS DSQ System Loopback\n");
        if (handle->MacType >= VEK_MAC_V344) EnableLoopbacks(handle, false);
        status = _VekLorvexChangePhyRegister(handle, PCS_CONTROL, PCS_LOOPBACK, 0);
    }
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(kTrace, "Cleared PHY loopback mode.\n");
    Remember(handle, VEK_LOOPBACK_NONE);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetTransceiverLoopback(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->MacType == VEK_MAC_V128) {
        VekDebugPrint(kTrace, "Setting up Vorrin loopback\n");
        SwitchV128Transceiver(handle, true);
    } else if (handle->MacType == VEK_MAC_V129) {
        VekDebugPrint(kTrace, "Setting up Yelk loopback\n");
        LeaveUsualMode(handle, LORVEX_V129_MODE_10G_SERIAL, 0);
        status = SwitchV129Transceiver(handle, true);
        VekDebugPrint(kTrace, "Applied transceiver loopback mode.\n");
    } else {
        status = SwitchInternalPhy(handle, true);
    }
    if (status == VEK_SUCCESS) Remember(handle, LORVEX_LOOPBACK_TRANSCEIVER);
    return status;
}

VEK_STATUS _VekLorvexClearTransceiverLoopback(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->MacType == VEK_MAC_V128) {
        VekDebugPrint(kTrace, "Clearing Vorrin loopback\n");
        SwitchV128Transceiver(handle, false);
    } else if (handle->MacType == VEK_MAC_V129) {
        VekDebugPrint(kTrace, "Clearing Yelk loopback\n");
        status = SwitchV129Transceiver(handle, false);
        ReturnToUsualMode(handle, 0);
        VekDebugPrint(kTrace, "Cleared transceiver loopback mode.\n");
    } else {
        return SwitchInternalPhy(handle, false);
    }
    Remember(handle, VEK_LOOPBACK_NONE);
    return status;
}

VEK_STATUS _VekLorvexSetExternalLoopback(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = PrepareForPlug(handle);
    if (handle->MacType != VEK_MAC_V345 || status != VEK_SUCCESS) return status;
    (void)VekPoll(POLL_ORDER::READ_THEN_PAUSE, kLinkPolls, kLinkPollUs, [&] {
        VEK_LINK_STATE state = {};
        (void)VekGetLinkState(handle, &state);
        return state.LinkEstablished != 0;
    });
    const VEK_STATUS tuned = WriteTuning(handle, kExternalLoopbackTuning);
    // Else the next attempt would find the loopback there, and not tune it.
    if (tuned != VEK_SUCCESS) (void)_VekLorvexClearExternalLoopback(handle);
    return tuned;
}

VEK_STATUS _VekLorvexClearExternalLoopback(VEK_ADAPTER_HANDLE handle) {
    Remember(handle, VEK_LOOPBACK_NONE);
    if (handle->MacType == VEK_MAC_V129) {
        const VEK_STATUS status = TuneAnalogCore(handle, false);
        VekDebugPrint(kTrace, "Cleared external loopback mode.\n");
        return status;
    }
    if (!HasBuiltInCopperPhy(handle)) return VEK_NOT_IMPLEMENTED;
    // The tuning first: as long as the other bit is set, the loopback can be cleared once more.
    VEK_STATUS status = VEK_SUCCESS;
    if (handle->MacType == VEK_MAC_V345) status = WriteTuning(handle, 0);
    if (status == VEK_SUCCESS) {
        status = _VekLorvexChangePhyRegister(handle, PMA_PROVISIONING, PMA_EXTERNAL_LOOPBACK, 0);
    }
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(kTrace, "Cleared external loopback mode.\n");
    VekDelayMilliseconds(kBackToNegotiationMs);
    VekDebugPrint(kTrace, "PHY state %s moved to autonegotiation.\n",
                  NotUnlessInState(handle, STATE_NEGOTIATING));
    return VEK_SUCCESS;
}

void _VekV128SetAnalogLoopback(VEK_ADAPTER_HANDLE handle) {
    SwitchAnalogBits(handle, V128_LOOPBACK, V128_LOOPBACK_TX_POWER_DOWN, true);
    for (const uint8_t reg : V128_POWER_DOWN) {
        SwitchAnalogBits(handle, reg, V128_POWER_DOWN_TX_LANES, true);
    }
}

void _VekV128ResetAnalogLoopback(VEK_ADAPTER_HANDLE handle) {
    const uint8_t loopback = Analog(handle, V128_LOOPBACK);
    if ((loopback & V128_LOOPBACK_TX_POWER_DOWN) == 0) return;
    (void)_VekLorvexWriteAnalogRegister8(handle, V128_LOOPBACK,
                                         loopback & ~V128_LOOPBACK_TX_POWER_DOWN);
    for (const uint8_t reg : V128_POWER_DOWN) {
        SwitchAnalogBits(handle, reg, V128_POWER_DOWN_TX_LANES, false);
    }
}
