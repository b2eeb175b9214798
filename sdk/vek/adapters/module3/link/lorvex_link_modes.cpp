#include "module3/link/lorvex_link_modes.h"

#include <span>

#include "adapter.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/v129/lorvex_V129_link.h"
#include "module3/lorvex_adapter.h"

namespace {

constexpr BIT_FIELD PMA_1G = Bits(9, 9);  // of LORVEX_AUTONEG_CONTROL

constexpr uint32_t kAny = UINT32_MAX;  // the field is no part of the mode

struct LINK_MODE {
    uint32_t Code;
    uint32_t Mode;
    uint32_t Pma1G;
    uint32_t ParallelPma;
    uint32_t SerialPma;
    const char* Name;
};

constexpr LINK_MODE kModes[] = {
    {6, 1, kAny, 0, kAny, "XAUI 10gb No AN"},
    {7, 1, kAny, 2, kAny, "CX4 10gb No AN"},
    {8, 4, 1, 1, kAny, "KX/KX4 1gb/10gb"},
    {9, 6, 1, 1, kAny, "KX/KX4 1g/10g with Clause 37 1gb AN "},
    {10, 0, 0, kAny, kAny, "BX 1gb"},
    {11, 2, 0, kAny, kAny, "BX 1gb with Clause 37 AN"},
    {12, 1, kAny, 1, kAny, "KX4 10gb No AN"},
    {13, 0, 1, kAny, kAny, "KX 1gb"},
    {14, 0, 0, kAny, kAny, "SFI 1gb"},
    {15, 2, 0, kAny, kAny, "SFI 1gb with Clause 37 AN"},
    {16, 3, kAny, kAny, 2, "SFI 10gb Serial No Backplane AN"},
    {17, 3, kAny, kAny, 0, "KR 10gb Serial No Backplane AN"},
    {18, 3, kAny, kAny, 1, "XFI 10gb Serial No Backplane AN"},
    {19, 4, 1, 1, 0, "KR/KX4/KX 1gb/10gb No 1gb AN"},
    {20, 6, 1, 1, 0, "KR/KX4/KX with Clause 37 1gb AN"},
    {21, 7, 1, 1, 0, "KR/KX4/KX/SGMII 100mb/1gb/10gb"},
    {22, 5, 1, kAny, kAny, "SGMII KX 100mb/1gb"},
    {23, 5, 0, kAny, kAny, "SGMII SFI 100mb/1gb"},
    {24, 0, 1, kAny, kAny, "KX/BX 1gb"},
    {25, 2, 1, kAny, kAny, "KX/BX 1gb with Clause 37 AN"},
};

constexpr uint32_t kCodesOfV128[] = {6, 7, 8, 9, 10, 11, 12, 13};
constexpr uint32_t kCodesOfV129[] = {6, 7, 22, 23, 24, 25, 14, 15, 16, 17, 18, 19, 20, 21, 12};

constexpr LINK_MODE kUnlistedMode = {VEK_LINK_MODE_UNKNOWN, 0, kAny, kAny, kAny, "Unknown"};

const LINK_MODE& FindMode(uint32_t code) {
    for (const LINK_MODE& mode : kModes) {
        if (mode.Code == code) return mode;
    }
    return kUnlistedMode;
}

std::span<const uint32_t> CodesOf(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == VEK_MAC_V128) return kCodesOfV128;
    return kCodesOfV129;
}

uint32_t Register(const LINK_MODE& mode) { return _VekRegisterLinkMode(mode.Code, mode.Name); }

struct CONTROLS {
    uint32_t First;
    uint32_t Second;
    bool operator==(const CONTROLS&) const = default;
};

CONTROLS ReadControls(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    return {lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL),
            lorvex_read_confirmed_reg(hw, LORVEX_V129_AUTONEG_CONTROL2)};
}

CONTROLS WithMode(CONTROLS controls, const LINK_MODE& mode) {
    const auto put = [](uint32_t* value, BIT_FIELD field, uint32_t bits) {
        if (bits != kAny) *value = PutBits(*value, field, bits);
    };
    put(&controls.First, LORVEX_V129_MODE, mode.Mode);
    put(&controls.First, PMA_1G, mode.Pma1G);
    put(&controls.First, LORVEX_V129_PARALLEL_PMA, mode.ParallelPma);
    put(&controls.Second, LORVEX_V129_SERIAL_PMA, mode.SerialPma);
    return controls;
}

}  // namespace

uint32_t _VekLorvexGetLinkMode(VEK_ADAPTER_HANDLE handle) {
    const uint32_t unknown = Register(kUnlistedMode);
    if (!_VekIsAdapterHandleValid(handle)) return unknown;
    const CONTROLS controls = ReadControls(handle);
    for (const uint32_t code : CodesOf(handle)) {
        const LINK_MODE& mode = FindMode(code);
        if (WithMode(controls, mode) == controls) return Register(mode);
    }
    return unknown;
}

VEK_STATUS _VekLorvexSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    lorvex_hw* hw = _VekLorvexHw(handle);
    lorvex_mac_info& mac = hw->mac;
    const CONTROLS before = mac.saved_autoneg_control_valid
                                ? CONTROLS{mac.saved_autoneg_control, mac.saved_autoneg_control2}
                                : ReadControls(handle);
    auto& own = _VekLorvexInterface(handle)->OwnLinkMode;
    if (!own.Valid) own = {before.First, before.Second, true};
    const CONTROLS controls = WithMode(before, FindMode(mode));

    const bool second_generation = handle->MacType == VEK_MAC_V129;
    if (second_generation) {
        mac.saved_autoneg_control2 = controls.Second;
        lorvex_write_reg(hw, LORVEX_V129_AUTONEG_CONTROL2, controls.Second);
    }
    mac.saved_autoneg_control = controls.First;
    lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL, controls.First | LORVEX_AUTONEG_CONTROL_RESTART);
    if (second_generation) (void)lorvex_reset_pipeline_V129(hw);
    mac.saved_autoneg_control_valid = true;
    return VEK_SUCCESS;
}

void _VekLorvexForgetLinkMode(VEK_ADAPTER_HANDLE handle) {
    const auto& own = _VekLorvexInterface(handle)->OwnLinkMode;
    if (!own.Valid) return;
    lorvex_mac_info& mac = _VekLorvexHw(handle)->mac;
    mac.saved_autoneg_control = own.Control;
    mac.saved_autoneg_control2 = own.Control2;
}

VEK_STATUS _VekLorvexGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes,
                                          uint32_t* count) {
    *count = 0;
    if (handle->MacType != VEK_MAC_V128 && handle->MacType != VEK_MAC_V129) {
        return VEK_FEATURE_NOT_SUPPORTED;
    }
    for (const uint32_t code : CodesOf(handle)) modes[(*count)++] = Register(FindMode(code));
    return VEK_SUCCESS;
}
