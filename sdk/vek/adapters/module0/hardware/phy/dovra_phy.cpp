#include "module0/hardware/phy/dovra_phy.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac_defaults.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t kIdAttempts = 2;
constexpr uint32_t kIdWordsApartUs = 20;
constexpr uint32_t kIdOfIdleBus = 0xFFFF'FFF0;
constexpr uint32_t kScanAddresses = 8;
constexpr uint32_t kScanAttempts = 10;
constexpr uint32_t kScanPauseUs = 1'000;
constexpr uint32_t kConfigurationMs = 10;
constexpr uint16_t kDspInReset = 0x00C1;

constexpr struct {
    uint32_t id;
    dovra_phy_type type;
} kKnownPhys[] = {
    {VEK_PHY_ID_M88_C20, dovra_phy_m88},
    {VEK_PHY_ID_M88_C30, dovra_phy_m88},
    {VEK_PHY_ID_M88_C50, dovra_phy_m88},
    {VEK_PHY_ID_M88_C90, dovra_phy_m88},
    {VEK_PHY_ID_M88_CC0, dovra_phy_m88},
    {VEK_PHY_ID_M88_CD0, dovra_phy_m88},
    {VEK_PHY_ID_M88_DC0, dovra_phy_m88},
    {VEK_PHY_ID_M88E1512, dovra_phy_m88},
    {VEK_PHY_ID_M88_DF0, dovra_phy_m88},
    {VEK_PHY_ID_M88E1543, dovra_phy_m88},
    {VEK_PHY_ID_OVQ, dovra_phy_ovq2},
    {VEK_PHY_ID_K273, dovra_phy_K273},
    {VEK_PHY_ID_OVQ3, dovra_phy_ovq3},
    {VEK_PHY_ID_OVQ3_B, dovra_phy_ovq3},
    {VEK_PHY_ID_YAL_FIRST, dovra_phy_yal},
    {VEK_PHY_ID_YAL_SECOND, dovra_phy_yal},
    {VEK_PHY_ID_YAL_THIRD, dovra_phy_yal},
    {VEK_PHY_ID_YAL_FOURTH, dovra_phy_yal},
    {VEK_PHY_ID_QNL, dovra_phy_qnl},
    {VEK_PHY_ID_QNL_B, dovra_phy_qnl},
    {VEK_PHY_ID_K368, dovra_phy_K368},
    {VEK_PHY_ID_K368_B, dovra_phy_K368},
    {VEK_PHY_ID_K368_C, dovra_phy_K368},
    {VEK_PHY_ID_K368_D, dovra_phy_K368},
    {VEK_PHY_ID_K367, dovra_phy_K367},
    {VEK_PHY_ID_K367_B, dovra_phy_K367},
    {VEK_PHY_ID_K367_C, dovra_phy_K367},
    {VEK_PHY_ID_K367_D, dovra_phy_K367},
    {VEK_PHY_ID_K369, dovra_phy_K369},
    {VEK_PHY_ID_K467, dovra_phy_K467},
    {VEK_PHY_ID_K330_INTERNAL, dovra_phy_K330},
    {VEK_PHY_ID_K475_INTERNAL, dovra_phy_K330},
    {VEK_PHY_ID_NZ52T, dovra_phy_K461},
};

dovra_status read_id(dovra_hw* hw) {
    uint16_t high = 0;
    dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_MII_ID_HIGH, &high);
    if (status != DOVRA_SUCCESS) return status;
    hw->phy.id = uint32_t{high} << 16;
    VekDelayMicroseconds(kIdWordsApartUs);

    uint16_t low = 0;
    status = hw->phy.ops.read_reg(hw, DOVRA_MII_ID_LOW, &low);
    if (status != DOVRA_SUCCESS) return status;
    hw->phy.id |= PutBits(low, DOVRA_MII_ID_REVISION, 0);
    hw->phy.revision = GetBits(low, DOVRA_MII_ID_REVISION);
    return DOVRA_SUCCESS;
}

}  // namespace

void dovra_init_phy_ops_generic(dovra_hw* hw) {
    VekTraceEntry();
    hw->phy.ops = {
        .init_phy_params = dovra_null_ops_generic,
        .acquire = dovra_null_ops_generic,
        .cfg_on_link_up = dovra_null_ops_generic,
        .check_polarity = dovra_null_ops_generic,
        .check_reset_block = dovra_null_ops_generic,
        .phy_sw_reset = dovra_null_ops_generic,
        .force_speed_duplex = dovra_null_ops_generic,
        .get_cfg_done = dovra_null_ops_generic,
        .get_cable_length = dovra_null_ops_generic,
        .get_phy_info = dovra_null_ops_generic,
        .set_page = dovra_null_set_page,
        .read_reg = dovra_null_read_reg,
        .read_reg_locked = dovra_null_read_reg,
        .read_reg_page = dovra_null_read_reg,
        .release = dovra_null_phy_generic,
        .phy_hw_reset = dovra_null_ops_generic,
        .set_d0_lplu_state = dovra_null_lplu_state,
        .set_d3_lplu_state = dovra_null_lplu_state,
        .write_reg = dovra_null_write_reg,
        .write_reg_locked = dovra_null_write_reg,
        .write_reg_page = dovra_null_write_reg,
        .power_up = dovra_null_phy_generic,
        .power_down = dovra_null_phy_generic,
        .read_i2c_byte = dovra_read_i2c_byte_null,
        .write_i2c_byte = dovra_write_i2c_byte_null,
    };
}

dovra_status dovra_null_set_page(dovra_hw* hw, uint16_t page) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_null_read_reg(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_null_write_reg(dovra_hw* hw, uint32_t offset, uint16_t value) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

void dovra_null_phy_generic(dovra_hw* hw) { VekTraceEntry(); }

dovra_status dovra_null_lplu_state(dovra_hw* hw, bool active) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_i2c_byte_null(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                      uint8_t* value) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_write_i2c_byte_null(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                       uint8_t value) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_phy_id(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.ops.read_reg == nullptr) return DOVRA_SUCCESS;
    for (uint32_t attempt = 0; attempt < kIdAttempts; ++attempt) {
        const dovra_status status = read_id(hw);
        if (status != DOVRA_SUCCESS) return status;
        if (hw->phy.id != 0 && hw->phy.id != kIdOfIdleBus) break;
    }
    return DOVRA_SUCCESS;
}

dovra_phy_type dovra_phy_type_for_id(uint32_t id) {
    VekTraceEntry();
    for (const auto& known : kKnownPhys) {
        if (known.id == id) return known.type;
    }
    return dovra_phy_unknown;
}

dovra_status dovra_scan_phy_address(dovra_hw* hw) {
    VekTraceEntry();
    hw->phy.id = 0;
    for (uint32_t address = 0; address < kScanAddresses; ++address) {
        hw->phy.addr = address;
        const bool found = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kScanAttempts, kScanPauseUs, [&] {
            (void)dovra_get_phy_id(hw);  // fails at every address that is not taken
            return dovra_phy_type_for_id(hw->phy.id) != dovra_phy_unknown;
        });
        if (found) return DOVRA_SUCCESS;
    }
    return DOVRA_FAIL_PHY_TYPE;
}

dovra_status dovra_check_reset_block_generic(dovra_hw* hw) {
    VekTraceEntry();
    const bool blocked = dovra_read_reg(hw, DOVRA_MANC) & DOVRA_MANC_BLOCK_PHY_RESET;
    return blocked ? DOVRA_PHY_RESET_BLOCKED : DOVRA_SUCCESS;
}

dovra_status dovra_phy_reset_dsp_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.ops.write_reg == nullptr) return DOVRA_SUCCESS;
    const dovra_status status = hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_DATA, kDspInReset);
    if (status != DOVRA_SUCCESS) return status;
    return hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_DATA, 0);
}

dovra_status dovra_get_cfg_done_generic(dovra_hw* hw) {
    VekTraceEntry();
    VekDelayMilliseconds(kConfigurationMs);
    return DOVRA_SUCCESS;
}

dovra_status dovra_update_phy_reg(dovra_hw* hw, uint32_t offset,
                                  std::initializer_list<dovra_phy_bits> changes,
                                  uint16_t* written) {
    uint16_t value = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, offset, &value);
    if (status != DOVRA_SUCCESS) return status;
    for (const dovra_phy_bits& change : changes) value = PutBits(value, change.field, change.bits);
    if (written != nullptr) *written = value;
    return hw->phy.ops.write_reg(hw, offset, value);
}
