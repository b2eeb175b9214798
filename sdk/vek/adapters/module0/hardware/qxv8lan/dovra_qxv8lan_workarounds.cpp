#include "module0/hardware/qxv8lan/dovra_qxv8lan_workarounds.h"

#include <span>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_link.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_phy_reset.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"

namespace {

constexpr uint32_t INTERCONNECT_DIAGNOSTICS = 3;
constexpr BIT_FIELD INTERCONNECT_DIAGNOSTICS_LOOPBACK = Bits(12, 12);

constexpr uint32_t OVQ3_REGULATOR = dovra_phy_offset(776, 18);
constexpr BIT_FIELD OVQ3_REGULATOR_MODE = Bits(9, 8);
constexpr uint32_t REGULATOR_SHUT_DOWN = 2;

struct PHY_WRITE {
    uint16_t Where;  // an offset, or an EMI address
    uint16_t Value;
};

// clang-format off
constexpr PHY_WRITE kK367EmiWrites[] = {
    {0x8823, 0x0018},
    {0x8824, 0x0016},
    {0x8825, 0x001A},
    {0x888C, 0x0007},
    {0x888D, 0x0007},
    {0x888E, 0x0007},
    {0x8827, 0x0001},
    {0x8835, 0x0001},
    {0x8834, 0x0001},
    {0x8833, 0x0002},
};
constexpr PHY_WRITE kInterconnectTuning[] = {
    {dovra_phy_offset(769, 25), 0x4431},
    {PYM_FIFO_CONTROL, 0xA204},
};
constexpr PHY_WRITE kDebugTuning[] = {
    {105, 0x66C0},
    {94, 0xFFFF},
};
constexpr PHY_WRITE kTwoRestarts[] = {
    {PYM_OEM_BITS, 0x0400},
    {PYM_OEM_BITS, 0x0400},
};
constexpr PHY_WRITE kZwbEmiWrite = {0x0887, 0x0034};
constexpr PHY_WRITE kZwb2EmiWrites[] = {
    {0x084F, 0x0034},
    {0x2411, 0x0005},
};
// clang-format on

constexpr uint16_t kK368ControlAfterReset = 0x3140;
constexpr uint16_t kOemBitsPoweredDown = 0x0444;  // LPLU, no gigabit, restart
constexpr uint32_t kLockTries = 10;
constexpr uint32_t kAfterLockResetMs = 5;

dovra_status WriteAll(dovra_hw* hw, std::span<const PHY_WRITE> writes) {
    for (const PHY_WRITE& write : writes) {
        const dovra_status status = hw->phy.ops.write_reg(hw, write.Where, write.Value);
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_SUCCESS;
}

dovra_status TuneK367(dovra_hw* hw) {
    dovra_status status = dovra_set_mdio_slow_mode_pym(hw);
    if (status != DOVRA_SUCCESS) return status;
    const uint32_t revision = hw->phy.revision;
    const bool needs_emi = hw->revision_id == 2 && (revision == 2 || revision == 3);
    if (needs_emi) {
        for (const PHY_WRITE& write : kK367EmiWrites) {
            (void)hw->phy.ops.write_reg(hw, PYM_EMI_ADDRESS, write.Where);
            (void)hw->phy.ops.write_reg(hw, PYM_EMI_DATA, write.Value);
        }
    }
    if (revision == 1 || revision == 2) status = WriteAll(hw, kInterconnectTuning);
    return status == DOVRA_SUCCESS && needs_emi ? WriteAll(hw, kTwoRestarts) : status;
}

dovra_status TuneK368(dovra_hw* hw) {
    dovra_status status = hw->phy.revision == 1 ? WriteAll(hw, kInterconnectTuning) : DOVRA_SUCCESS;
    if (status == DOVRA_SUCCESS && hw->revision_id < 3) status = WriteAll(hw, kDebugTuning);
    if (status != DOVRA_SUCCESS || hw->phy.revision >= 2) return status;
    (void)dovra_phy_sw_reset_generic(hw);
    (void)hw->phy.ops.write_reg(hw, DOVRA_MII_CONTROL, kK368ControlAfterReset);
    return DOVRA_SUCCESS;
}

bool IsQxv8(const dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    if (hw->mac.type == dovra_qxv8lan) return true;
    dovra_trace("Workaround applies to QXV8 only.", function);
    return false;
}

void GiveUpGigabit(dovra_hw* hw) {
    dovra_set_reg_bits(hw, QXV_PHY_CONTROL,
                       QXV_PHY_CONTROL_GIGABIT_OFF | QXV_PHY_CONTROL_GIGABIT_OFF_ASLEEP);
    if (hw->mac.type == dovra_qxv8lan) (void)dovra_gig_downshift_workaround_qxv8lan(hw);
}

bool ShutRegulatorDown(dovra_hw* hw) {
    GiveUpGigabit(hw);
    (void)dovra_update_phy_reg(hw, OVQ3_REGULATOR, {{OVQ3_REGULATOR_MODE, REGULATOR_SHUT_DOWN}});
    uint16_t regulator = 0;
    (void)hw->phy.ops.read_reg(hw, OVQ3_REGULATOR, &regulator);
    return GetBits(regulator, OVQ3_REGULATOR_MODE) == REGULATOR_SHUT_DOWN;
}

}  // namespace

dovra_status dovra_pym_phy_workarounds_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type != dovra_zwblan) return DOVRA_SUCCESS;
    dovra_status status = DOVRA_SUCCESS;
    if (hw->phy.type == dovra_phy_K367) status = TuneK367(hw);
    if (hw->phy.type == dovra_phy_K368) status = TuneK368(hw);
    if (status != DOVRA_SUCCESS) return status;

    status = dovra_with_swflag(hw, [&] {
        hw->phy.addr = 1;
        return dovra_write_phy_reg_mdic(hw, DOVRA_OVQ_PAGE, 0);
    });
    if (status == DOVRA_SUCCESS) status = dovra_k1_gig_workaround_pym(hw, /*link=*/true);
    if (status != DOVRA_SUCCESS) return status;

    return dovra_with_swflag(hw, [&] {
        const dovra_status cleared =
            dovra_update_phy_reg_locked(hw, PYM_PORT_CONFIG, {{PYM_PORT_CONFIG_HIGH_BYTE, 0}});
        if (cleared != DOVRA_SUCCESS) return cleared;
        return dovra_write_emi_reg_locked(hw, kZwbEmiWrite.Where, kZwbEmiWrite.Value);
    });
}

dovra_status dovra_sdy_phy_workarounds_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type != dovra_zwb2lan) return DOVRA_SUCCESS;
    const dovra_status slowed = dovra_set_mdio_slow_mode_pym(hw);
    if (slowed != DOVRA_SUCCESS) return slowed;
    return dovra_with_swflag(hw, [&] {
        for (const PHY_WRITE& write : kZwb2EmiWrites) {
            const dovra_status status = dovra_write_emi_reg_locked(hw, write.Where, write.Value);
            if (status != DOVRA_SUCCESS) return status;
        }
        return DOVRA_SUCCESS;
    });
}

dovra_status dovra_pym_phy_tuning_workaround_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = WriteAll(hw, kInterconnectTuning);
    return status != DOVRA_SUCCESS ? status : WriteAll(hw, kDebugTuning);
}

dovra_status dovra_gig_downshift_workaround_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type != dovra_qxv8lan || hw->phy.type == dovra_phy_yal) return DOVRA_SUCCESS;
    uint16_t value = 0;
    dovra_status status = dovra_read_vlsk_reg_generic(hw, INTERCONNECT_DIAGNOSTICS, &value);
    for (const bool looped : {true, false}) {
        if (status != DOVRA_SUCCESS) break;
        value = PutBits(value, INTERCONNECT_DIAGNOSTICS_LOOPBACK, looped);
        status = dovra_write_vlsk_reg_generic(hw, INTERCONNECT_DIAGNOSTICS, value);
    }
    return status;
}

dovra_status dovra_vlsk_lock_loss_workaround_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->dev_spec.qxv8lan.lock_loss_workaround) return DOVRA_SUCCESS;
    bool link = false;
    dovra_status status = dovra_phy_has_link_generic(hw, 1, 0, &link);
    if (status != DOVRA_SUCCESS || !link) return status;

    for (uint32_t attempt = 0; attempt < kLockTries; ++attempt) {
        // The first read only clears the latch.
        uint16_t value = 0;
        status = hw->phy.ops.read_reg(hw, PYM_INTERCONNECT_DIAGNOSTICS, &value);
        if (status == DOVRA_SUCCESS)
            status = hw->phy.ops.read_reg(hw, PYM_INTERCONNECT_DIAGNOSTICS, &value);
        if (status != DOVRA_SUCCESS || !GetBits(value, PYM_INTERCONNECT_DIAGNOSTICS_LOCK_LOST))
            return status;
        (void)hw->phy.ops.phy_hw_reset(hw);
        VekDelayMilliseconds(kAfterLockResetMs);
    }
    GiveUpGigabit(hw);
    return DOVRA_FAIL_PHY;
}

bool dovra_get_vlsk_lock_loss_workaround_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    return IsQxv8(hw) && hw->dev_spec.qxv8lan.lock_loss_workaround;
}

void dovra_set_vlsk_lock_loss_workaround_qxv8lan(dovra_hw* hw, bool enabled) {
    VekTraceEntry();
    if (IsQxv8(hw)) hw->dev_spec.qxv8lan.lock_loss_workaround = enabled;
}

dovra_status dovra_pym_phy_powerdown_workaround_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.type != dovra_phy_K367 || hw->revision_id >= 3) return DOVRA_SUCCESS;
    return hw->phy.ops.write_reg(hw, PYM_OEM_BITS, kOemBitsPoweredDown);
}

void dovra_ovq3_phy_powerdown_workaround_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.type != dovra_phy_ovq3 || ShutRegulatorDown(hw)) return;
    dovra_set_reg_bits(hw, DOVRA_CTRL, DOVRA_CTRL_PHY_RESET);
    ShutRegulatorDown(hw);
}
