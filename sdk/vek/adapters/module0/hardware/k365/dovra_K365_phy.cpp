#include "module0/hardware/k365/dovra_K365_phy.h"

#include <iterator>
#include <span>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_manageability.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t MANAGEMENT_CONTROL = 0x1010;
constexpr uint32_t CONFIGURATION_DONE[] = {0x04'0000, 0x08'0000, 0x10'0000, 0x20'0000};  // by port

constexpr uint16_t NVM_INIT_CONTROL_3 = 0x24;  // in the port's section
constexpr uint16_t INIT_CONTROL_3_COMMON_MDIO = 0x8;
constexpr uint16_t INIT_CONTROL_3_EXTERNAL_MDIO = 0x4;

constexpr uint32_t MMD_CONTROL = 13;
constexpr uint16_t MMD_CONTROL_DATA = 0x4000;  // else the next register takes an address
constexpr uint32_t MMD_DATA = 14;
constexpr uint32_t EMI_ADDRESS = 16;
constexpr uint32_t EMI_DATA = 17;
constexpr BIT_FIELD OVQ_POWER_D0_LPLU = Bits(1, 1);
constexpr uint32_t M88_INTERFACE_MODE = 27;
constexpr uint16_t M88_INTERFACE_SGMII = 0x8084;
constexpr uint16_t M88_VENDOR = 0x0141;

constexpr uint32_t kLastI2cRegister = 255;
constexpr uint32_t kLastI2cAddress = 7;
constexpr uint32_t kPhyPowerUpMs = 300;
constexpr uint32_t kAfterScriptMs = 1'000;
constexpr uint32_t kConfigurationReads = 100;
constexpr uint32_t kConfigurationPauseUs = 1'000;
constexpr uint32_t kSmartSpeedOn = 1;
constexpr uint32_t kSmartSpeedOff = 2;

struct PHY_WRITE {
    uint8_t Register;
    uint16_t Value;
};

// clang-format off
constexpr PHY_WRITE kM88E1512Script[] = {
    {DOVRA_M88_PAGE, 0x00FF},
    {17, 0x214B},
    {16, 0x2144},
    {17, 0x0C28},
    {16, 0x2146},
    {17, 0xB233},
    {16, 0x214D},
    {17, 0xCC0C},
    {16, 0x2159},
    {DOVRA_M88_PAGE, 0x00FB},
    {7, 0x000D},
    {DOVRA_M88_PAGE, 0x0012},
    {20, 0x8001},
    {DOVRA_M88_PAGE, 0x0000},
};

constexpr PHY_WRITE kM88E1543Script[] = {
    {DOVRA_M88_PAGE, 0x00FF},
    {17, 0x214B},
    {16, 0x2144},
    {17, 0x0C28},
    {16, 0x2146},
    {17, 0xB233},
    {16, 0x214D},
    {17, 0xDC0C},
    {16, 0x2159},
    {DOVRA_M88_PAGE, 0x00FB},
    {7, 0xC00D},
    {DOVRA_M88_PAGE, 0x0012},
    {20, 0x8001},
    {DOVRA_M88_PAGE, 0x0001},
    {DOVRA_MII_CONTROL, 0x9140},
    {DOVRA_M88_PAGE, 0x0000},
};
// clang-format on

dovra_status PlayAndCommit(dovra_hw* hw, std::span<const PHY_WRITE> script,
                           const char* function = __builtin_FUNCTION()) {
    for (const PHY_WRITE& step : script) {
        const dovra_status status = hw->phy.ops.write_reg(hw, step.Register, step.Value);
        if (status != DOVRA_SUCCESS) return dovra_back_to_first_page_K365(hw, status);
    }
    const dovra_status status = hw->phy.ops.phy_sw_reset(hw);
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "Error committing the PHY changes", function);
    VekDelayMilliseconds(kAfterScriptMs);
    return DOVRA_SUCCESS;
}

dovra_status ReadOrWrite(dovra_hw* hw, uint32_t reg, uint16_t* data, bool read) {
    return read ? hw->phy.ops.read_reg(hw, reg, data) : hw->phy.ops.write_reg(hw, reg, *data);
}

// With the fields of DOVRA_MDICNFG; 0 on a MAC type that has none.
uint32_t ReadMdioConfiguration(dovra_hw* hw) {
    if (hw->mac.type < dovra_K365 || hw->mac.type > dovra_K462) return 0;
    return dovra_read_reg(hw, hw->mac.type <= dovra_K366 ? DOVRA_K365_MDIC : DOVRA_MDICNFG);
}

dovra_status FindPhyOnI2c(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    uint32_t& address = hw->phy.addr;
    for (address = 1; address <= kLastI2cAddress; ++address) {
        uint16_t vendor = 0;
        if (dovra_read_phy_reg_sgmii_K365(hw, DOVRA_MII_ID_HIGH, &vendor) != DOVRA_SUCCESS) {
            VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: PHY address %u was unreadable\n", function,
                          address);
            continue;
        }
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Vendor ID 0x%08X read at address %u\n",
                      function, vendor, address);
        if (vendor == M88_VENDOR) return dovra_get_phy_id(hw);
    }
    address = 0;
    return DOVRA_FAIL_PHY;
}

dovra_status SetSmartSpeed(dovra_hw* hw, bool on) {
    return dovra_update_phy_reg(hw, DOVRA_OVQ_CONFIG, {{DOVRA_OVQ_CONFIG_SMART_SPEED, on}});
}

// Low-power link-up and smart speed exclude each other.
uint32_t WithLplu(const dovra_hw* hw, uint32_t power, uint32_t lplu, bool active) {
    if (active) return (power | lplu) & ~DOVRA_PHY_POWER_SMART_SPEED;
    if (hw->phy.smart_speed_mode == kSmartSpeedOn) power |= DOVRA_PHY_POWER_SMART_SPEED;
    if (hw->phy.smart_speed_mode == kSmartSpeedOff) power &= ~DOVRA_PHY_POWER_SMART_SPEED;
    return power & ~lplu;
}

}  // namespace

bool dovra_sgmii_uses_mdio_K365(dovra_hw* hw) {
    VekTraceEntry();
    return ReadMdioConfiguration(hw) & DOVRA_MDICNFG_EXTERNAL;
}

dovra_status dovra_reset_mdicnfg_K330(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type != dovra_K330 || !hw->dev_spec.K365.sgmii_active) return DOVRA_SUCCESS;
    uint16_t word = 0;
    const dovra_status status = dovra_read_nvm_word(
        hw, dovra_nvm_section_of_port(hw->bus.func) + NVM_INIT_CONTROL_3, &word);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "NVM Read Error");
    dovra_set_reg_bits(hw, DOVRA_MDICNFG,
                       (word & INIT_CONTROL_3_EXTERNAL_MDIO ? DOVRA_MDICNFG_EXTERNAL : 0) |
                           (word & INIT_CONTROL_3_COMMON_MDIO ? DOVRA_MDICNFG_COMMON : 0));
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_phy_reg_sgmii_K365(dovra_hw* hw, uint32_t reg, uint16_t* data) {
    VekTraceEntry();
    if (reg > kLastI2cRegister) {
        return VekTraceFailure(DOVRA_FAIL_PARAM, VEK_TRACE_HARDWARE_CODE,
                               "%s: PHY Address %u is out of range\n", __func__, reg);
    }
    return dovra_with_phy_semaphore(hw, false,
                                    [&] { return dovra_read_phy_reg_i2c(hw, reg, data); });
}

dovra_status dovra_write_phy_reg_sgmii_K365(dovra_hw* hw, uint32_t reg, uint16_t value) {
    VekTraceEntry();
    if (reg > kLastI2cRegister) {
        return VekTraceFailure(DOVRA_FAIL_PARAM, VEK_TRACE_HARDWARE_CODE,
                               "%s: PHY Address %d is out of range\n", __func__, reg);
    }
    return dovra_with_phy_semaphore(hw, false,
                                    [&] { return dovra_write_phy_reg_i2c(hw, reg, value); });
}

dovra_status dovra_read_phy_reg_K330(dovra_hw* hw, uint32_t reg, uint16_t* data) {
    VekTraceEntry();
    return dovra_with_phy_semaphore(hw, false,
                                    [&] { return dovra_read_phy_reg_mdic(hw, reg, data); });
}

dovra_status dovra_write_phy_reg_K330(dovra_hw* hw, uint32_t reg, uint16_t value) {
    VekTraceEntry();
    return dovra_with_phy_semaphore(hw, false,
                                    [&] { return dovra_write_phy_reg_mdic(hw, reg, value); });
}

dovra_status __dovra_access_xmdio_reg(dovra_hw* hw, uint16_t reg, uint8_t device, uint16_t* data,
                                      bool read) {
    VekTraceEntry();
    const auto write = hw->phy.ops.write_reg;
    dovra_status status = write(hw, MMD_CONTROL, device);
    if (status == DOVRA_SUCCESS) status = write(hw, MMD_DATA, reg);
    if (status == DOVRA_SUCCESS) status = write(hw, MMD_CONTROL, device | MMD_CONTROL_DATA);
    if (status == DOVRA_SUCCESS) status = ReadOrWrite(hw, MMD_DATA, data, read);
    if (status == DOVRA_SUCCESS) status = write(hw, MMD_CONTROL, 0);
    return status;
}

dovra_status dovra_read_xmdio_reg(dovra_hw* hw, uint16_t reg, uint8_t device, uint16_t* data) {
    VekTraceEntry();
    return __dovra_access_xmdio_reg(hw, reg, device, data, /*read=*/true);
}

dovra_status dovra_write_xmdio_reg(dovra_hw* hw, uint16_t reg, uint8_t device, uint16_t value) {
    VekTraceEntry();
    return __dovra_access_xmdio_reg(hw, reg, device, &value, /*read=*/false);
}

dovra_status __dovra_access_emi_reg(dovra_hw* hw, uint16_t address, uint16_t* data, bool read) {
    VekTraceEntry();
    const dovra_status status = hw->phy.ops.write_reg(hw, EMI_ADDRESS, address);
    return status != DOVRA_SUCCESS ? status : ReadOrWrite(hw, EMI_DATA, data, read);
}

dovra_status dovra_read_emi_reg(dovra_hw* hw, uint16_t address, uint16_t* data) {
    VekTraceEntry();
    return __dovra_access_emi_reg(hw, address, data, /*read=*/true);
}

dovra_status dovra_back_to_first_page_K365(dovra_hw* hw, dovra_status status) {
    VekTraceEntry();
    const dovra_status selected = hw->phy.ops.write_reg(hw, DOVRA_M88_PAGE, 0);
    if (selected != DOVRA_SUCCESS) (void)hw->phy.ops.write_reg(hw, DOVRA_M88_PAGE, 0);
    return status != DOVRA_SUCCESS ? status : selected;
}

dovra_status dovra_get_phy_id_K365(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type == dovra_K476) (void)dovra_get_phy_id(hw);  // its first answer does not count
    if (!hw->dev_spec.K365.sgmii_active) {
        hw->phy.addr = DOVRA_INTERNAL_PHY_ADDRESS;
        return dovra_get_phy_id(hw);
    }
    if (dovra_sgmii_uses_mdio_K365(hw)) {
        hw->phy.addr = GetBits(ReadMdioConfiguration(hw), DOVRA_MDICNFG_PHY_ADDRESS);
        return dovra_get_phy_id(hw);
    }

    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL_EXT);
    dovra_write_reg(hw, DOVRA_CTRL_EXT, control & ~DOVRA_CTRL_EXT_MODULE_OFF);
    dovra_flush(hw);
    VekDelayMilliseconds(kPhyPowerUpMs);
    const dovra_status status = FindPhyOnI2c(hw);
    dovra_write_reg(hw, DOVRA_CTRL_EXT, control);
    return status;
}

dovra_status dovra_phy_hw_reset_sgmii_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_trace("Soft resetting SGMII attached PHY...");
    if (hw->phy.ops.write_reg == nullptr) return DOVRA_SUCCESS;
    dovra_status status = hw->phy.ops.write_reg(hw, M88_INTERFACE_MODE, M88_INTERFACE_SGMII);
    if (status == DOVRA_SUCCESS) status = hw->phy.ops.phy_sw_reset(hw);
    if (status != DOVRA_SUCCESS || hw->phy.id != DOVRA_PHY_ID_M88E1512) return status;
    return dovra_initialize_M88E1512_phy(hw);
}

void dovra_wait_for_configuration_K365(dovra_hw* hw, uint16_t port, const char* function) {
    const uint32_t bit = CONFIGURATION_DONE[port < std::size(CONFIGURATION_DONE) ? port : 0];
    if (!VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kConfigurationReads, kConfigurationPauseUs,
                 [&] { return dovra_read_reg(hw, MANAGEMENT_CONTROL) & bit; })) {
        dovra_trace("MNG configuration cycle has not completed.", function);
    }
}

dovra_status dovra_get_cfg_done_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_wait_for_configuration_K365(hw, hw->bus.func);
    const bool has_nvm = dovra_read_reg(hw, DOVRA_EECD) & DOVRA_K365_EECD_NVM_PRESENT;
    if (!has_nvm && hw->phy.type == dovra_phy_ovq3) (void)dovra_phy_init_script_ovq3(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_initialize_M88E1512_phy(dovra_hw* hw) {
    VekTraceEntry();
    return hw->phy.id == DOVRA_PHY_ID_M88E1512 ? PlayAndCommit(hw, kM88E1512Script) : DOVRA_SUCCESS;
}

dovra_status dovra_initialize_M88E1543_phy(dovra_hw* hw) {
    VekTraceEntry();
    return hw->phy.id == DOVRA_PHY_ID_M88E1543 ? PlayAndCommit(hw, kM88E1543Script) : DOVRA_SUCCESS;
}

dovra_status dovra_set_d0_lplu_state_K365(dovra_hw* hw, bool active) {
    VekTraceEntry();
    const dovra_phy_info& phy = hw->phy;
    if (phy.ops.read_reg == nullptr) return DOVRA_SUCCESS;
    uint16_t power = 0;
    dovra_status status = phy.ops.read_reg(hw, DOVRA_OVQ_POWER, &power);
    if (status != DOVRA_SUCCESS) return status;
    status = phy.ops.write_reg(hw, DOVRA_OVQ_POWER, PutBits(power, OVQ_POWER_D0_LPLU, active));
    if (active) return status != DOVRA_SUCCESS ? status : SetSmartSpeed(hw, false);

    // Switching off goes on whatever became of the write.
    if (phy.smart_speed_mode == kSmartSpeedOn) return SetSmartSpeed(hw, true);
    return phy.smart_speed_mode == kSmartSpeedOff ? SetSmartSpeed(hw, false) : DOVRA_SUCCESS;
}

dovra_status dovra_set_d0_lplu_state_K330(dovra_hw* hw, bool active) {
    VekTraceEntry();
    const uint32_t power = dovra_read_reg(hw, DOVRA_PHY_POWER);
    dovra_write_reg(hw, DOVRA_PHY_POWER, WithLplu(hw, power, DOVRA_PHY_POWER_D0_LPLU, active));
    return DOVRA_SUCCESS;
}

dovra_status dovra_set_d3_lplu_state_K330(dovra_hw* hw, bool active) {
    VekTraceEntry();
    const uint16_t modes = hw->phy.autoneg_advertised;
    uint32_t power = dovra_read_reg(hw, DOVRA_PHY_POWER);
    if (!active || modes == DOVRA_ADVERTISE_UP_TO_1000 || modes == DOVRA_ADVERTISE_UP_TO_100 ||
        modes == DOVRA_ADVERTISE_UP_TO_10) {
        power = WithLplu(hw, power, DOVRA_PHY_POWER_D3_LPLU, active);
    }
    dovra_write_reg(hw, DOVRA_PHY_POWER, power);
    return DOVRA_SUCCESS;
}

void dovra_power_down_phy_copper_K365(dovra_hw* hw) {
    VekTraceEntry();
    const auto check_reset_block = hw->phy.ops.check_reset_block;
    if (check_reset_block == nullptr) return;
    if (dovra_enable_mng_pass_thru(hw) || check_reset_block(hw) != DOVRA_SUCCESS) return;
    dovra_phy_copper_power_down(hw);
}
