/*
 * Chooses the functions that drive a copper PHY and checks that the expected PHY answers. The init
 * installs the entries common to the group, then those of the MAC type, and reads the ID last,
 * because on K364 and K333 that read already goes through phy.ops.read_reg. The hang check and
 * some of the installed functions go back through phy.ops too, so they need the init first.
 */
#include "module0/hardware/k361/dovra_K361_phy.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/k361/dovra_K361.h"
#include "module0/hardware/k361/dovra_K361_semaphores.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_pages.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_registers.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

constexpr uint32_t PHY_POWER = 0x0F10;
constexpr BIT_FIELD PHY_POWER_D3_LPLU = Bits(2, 2);
constexpr BIT_FIELD PHY_POWER_D0_LPLU = Bits(1, 1);

constexpr BIT_FIELD OVQ_POWER_D0_LPLU = Bits(1, 1);
constexpr uint32_t QNL_RECEIVE_ERRORS = 21;
constexpr BIT_FIELD GIGABIT_STATUS_IDLE_ERRORS = Bits(7, 0);

constexpr uint32_t kIdWordsApartUs = 20;

// On K361 and K362 the ID is set and not read, so the comparison in IsExpectedPhy holds there by
// construction.
dovra_status dovra_get_phy_id_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    if (dovra_is_K361_or_K362(hw)) {
        phy.id = VEK_PHY_ID_OVQ;
        return DOVRA_SUCCESS;
    }
    if (hw->mac.type == dovra_K363) return dovra_get_phy_id(hw);
    if (!dovra_is_K364_or_K333(hw)) return DOVRA_FAIL_PHY;

    uint16_t word = 0;
    dovra_status status = phy.ops.read_reg(hw, DOVRA_MII_ID_HIGH, &word);
    if (status != DOVRA_SUCCESS) return status;
    // The high half comes first: 0x1234 and then 0x5678 give 0x12345678. If the second read fails,
    // phy.id is left with the upper half.
    phy.id = uint32_t{word} << 16;
    VekDelayMicroseconds(kIdWordsApartUs);
    status = phy.ops.read_reg(hw, DOVRA_MII_ID_LOW, &word);
    if (status != DOVRA_SUCCESS) return status;
    phy.id |= word;
    phy.revision = GetBits(word, DOVRA_MII_ID_REVISION);
    return DOVRA_SUCCESS;
}

// On K364 and K333 the revision bits take part in the comparison, so a further revision of a known
// PHY needs its own constant here.
bool IsExpectedPhy(const dovra_hw* hw) {
    const uint32_t id = hw->phy.id;
    if (dovra_is_K364_or_K333(hw)) return id == VEK_PHY_ID_QNL || id == VEK_PHY_ID_QNL_B;
    return id == (hw->mac.type == dovra_K363 ? VEK_PHY_ID_M88_CC0 : VEK_PHY_ID_OVQ);
}

dovra_status dovra_get_cfg_done_K361(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_wait_for_port_configuration(hw, 0);  // also on the second port
}

dovra_status dovra_set_d0_lplu_state_K361(dovra_hw* hw, bool active) {
    VekTraceEntry();
    const dovra_phy_ops& ops = hw->phy.ops;
    if (ops.read_reg == nullptr) return DOVRA_SUCCESS;
    uint16_t power = 0;
    dovra_status status = ops.read_reg(hw, DOVRA_OVQ_POWER, &power);
    if (status != DOVRA_SUCCESS) return status;
    status = ops.write_reg(hw, DOVRA_OVQ_POWER, PutBits(power, OVQ_POWER_D0_LPLU, active));
    // A failed write ends the call when LPLU goes on; when it goes off, smart speed is still
    // adjusted and gives the result.
    if (status != DOVRA_SUCCESS && active) return status;
    return dovra_fit_smart_speed_to_lplu(hw, active);
}

// The K364 switches LPLU through a register of the MAC, so no PHY access is made that could fail.
dovra_status dovra_set_d0_lplu_state_K364(dovra_hw* hw, bool active) {
    const uint32_t power = dovra_read_reg(hw, PHY_POWER);
    VekTraceEntry();
    dovra_write_reg(hw, PHY_POWER, PutBits(power, PHY_POWER_D0_LPLU, active));
    return DOVRA_SUCCESS;
}

dovra_status dovra_set_d3_lplu_state_K364(dovra_hw* hw, bool active) {
    uint32_t power = dovra_read_reg(hw, PHY_POWER);
    VekTraceEntry();
    // Switching off needs no condition. If the advertisement does not allow switching on, the
    // register is written back as it was read and the call still succeeds.
    if (!active || dovra_advertisement_allows_lplu(hw))
        power = PutBits(power, PHY_POWER_D3_LPLU, active);
    dovra_write_reg(hw, PHY_POWER, power);
    return DOVRA_SUCCESS;
}

// Leaves the PHY powered while manageability or a reset block is in force, as firmware may still
// need it. Without a check_reset_block entry it cannot tell and does nothing.
void dovra_power_down_phy_K361(dovra_hw* hw) {
    const auto check_reset_block = hw->phy.ops.check_reset_block;
    if (check_reset_block == nullptr) return;
    if (hw->mac.ops.check_mng_mode(hw) || check_reset_block(hw) != DOVRA_SUCCESS) return;
    dovra_phy_copper_power_down(hw);
}

void InstallOvq(dovra_phy_info& phy) {
    phy.type = dovra_phy_ovq2;
    phy.ops.acquire = dovra_get_hw_semaphore_K361;
    phy.ops.check_polarity = dovra_check_polarity_ovq;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_ovq;
    phy.ops.get_cfg_done = dovra_get_cfg_done_K361;
    phy.ops.get_cable_length = dovra_get_cable_length_ovq_2;
    phy.ops.get_phy_info = dovra_get_phy_info_ovq;
    phy.ops.read_reg = dovra_read_phy_reg_ovq;
    phy.ops.release = dovra_put_hw_semaphore_K361;
    phy.ops.write_reg = dovra_write_phy_reg_ovq;
}

void InstallM88(dovra_phy_info& phy) {
    phy.type = dovra_phy_m88;
    phy.ops.acquire = dovra_get_hw_semaphore_K361;
    phy.ops.check_polarity = dovra_check_polarity_m88;
    phy.ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_m88;
    phy.ops.get_cfg_done = dovra_get_cfg_done_generic;
    phy.ops.get_cable_length = dovra_get_cable_length_m88;
    phy.ops.get_phy_info = dovra_get_phy_info_m88;
    phy.ops.read_reg = dovra_read_phy_reg_m88;
    phy.ops.release = dovra_put_hw_semaphore_K361;
    phy.ops.write_reg = dovra_write_phy_reg_m88;
}

// Starts from the M88 table and replaces parts of it, so InstallM88 has to run first. A special
// device keeps the M88 type and register access, but with the locks and LPLU functions of the
// K364.
void InstallPhyOfK364(dovra_hw* hw) {
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "Shared code requesting mutex init, we ignore");
    dovra_phy_info& phy = hw->phy;
    InstallM88(phy);
    phy.ops.acquire = dovra_get_hw_semaphore_K364;
    phy.ops.release = dovra_put_hw_semaphore_K364;
    phy.ops.set_d0_lplu_state = dovra_set_d0_lplu_state_K364;
    phy.ops.set_d3_lplu_state = dovra_set_d3_lplu_state_K364;
    if (hw->mac.special_device) return;
    phy.type = dovra_phy_qnl;
    phy.ops.read_reg = dovra_read_phy_reg_qnl2;
    phy.ops.write_reg = dovra_write_phy_reg_qnl2;
}

}  // namespace

dovra_status dovra_init_phy_params_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    // With other media no entry of phy.ops is set here, and the call still succeeds.
    if (phy.media_type != dovra_media_copper) {
        phy.type = dovra_phy_none;
        return DOVRA_SUCCESS;
    }
    phy.addr = 1;
    phy.autoneg_allowed = 0x2F;
    phy.reset_assert_us = 100;

    phy.ops.check_reset_block = dovra_check_reset_block_generic;
    phy.ops.phy_hw_reset = dovra_phy_hw_reset_generic;
    // Both LPLU entries are defaults that InstallPhyOfK364 replaces, so they must be set before it
    // runs.
    phy.ops.set_d0_lplu_state = dovra_set_d0_lplu_state_K361;
    phy.ops.set_d3_lplu_state = dovra_set_d3_lplu_state_generic;
    phy.ops.power_up = dovra_phy_copper_power_up;
    phy.ops.power_down = dovra_power_down_phy_K361;
    if (dovra_is_K361_or_K362(hw)) {
        InstallOvq(phy);
    } else if (hw->mac.type == dovra_K363) {
        InstallM88(phy);
    } else if (dovra_is_K364_or_K333(hw)) {
        InstallPhyOfK364(hw);
    } else {
        return DOVRA_FAIL_PHY;
    }

    const dovra_status status = dovra_get_phy_id_K361(hw);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "Error getting PHY ID");
    if (IsExpectedPhy(hw)) return DOVRA_SUCCESS;
    return VekTraceFailure(DOVRA_FAIL_PHY, VEK_TRACE_HARDWARE_CODE,
                           "%s: PHY ID unknown: type = 0x%08x\n", __func__, phy.id);
}

// A failed read counts as no hang. Receive errors must read 0xFFFF and the low byte of the gigabit
// status 0xFF: with a status of 0x3CFF the result is true, with 0x3CFE it is false.
bool dovra_check_phy_K364(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t value = 0;
    if (hw->phy.ops.read_reg(hw, QNL_RECEIVE_ERRORS, &value) != DOVRA_SUCCESS ||
        value != UINT16_MAX) {
        return false;
    }
    return hw->phy.ops.read_reg(hw, DOVRA_MII_GIGABIT_STATUS, &value) == DOVRA_SUCCESS &&
           GetBits(value, GIGABIT_STATUS_IDLE_ERRORS) == MaxBits(GIGABIT_STATUS_IDLE_ERRORS);
}
