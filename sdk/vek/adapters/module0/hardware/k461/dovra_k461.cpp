#include "module0/hardware/k461/dovra_k461.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac_defaults.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/k365/dovra_K365.h"
#include "module0/hardware/k365/dovra_K365_mac.h"
#include "module0/hardware/k365/dovra_K365_phy.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "module0/hardware/k365/dovra_K365_sync.h"
#include "module0/hardware/k461/dovra_k461_invm.h"
#include "module0/hardware/k461/dovra_k461_shadow_ram.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t EECD_FLASH_DETECTED = 0x0008'0000;
constexpr uint32_t CTRL_EXT_PHY_POWER_DOWN_ENABLES = 0x0014'0000;
constexpr uint32_t WAKE_UP_CONTROL = 0x5800;

constexpr uint32_t LOAD_REQUEST = 0x1'2024;
constexpr BIT_FIELD LOAD_REQUEST_VALUE = Bits(31, 16);
constexpr BIT_FIELD LOAD_REQUEST_WORD = Bits(15, 4);

constexpr uint32_t CONFIG_POWER_CONTROL = 0x44;
constexpr BIT_FIELD POWER_STATE = Bits(1, 0);
constexpr uint16_t POWER_STATE_D0 = 0;
constexpr uint16_t POWER_STATE_D3 = 3;

constexpr uint8_t NVM_AUTOLOAD_CONTROL = 0x0A;
constexpr uint16_t AUTOLOAD_CONTROL_PLL = 0x0010;

constexpr uint32_t PHY_PLL_FREQUENCY = PutBits(0x0Eu, DOVRA_NZ52T_OFFSET_PAGE, 0xFC);
constexpr BIT_FIELD PLL_FREQUENCY_CODE = Bits(7, 0);
constexpr uint16_t PLL_UNCONFIGURED = 0xFF;

constexpr uint16_t kUsualAutoloadControl = 0x202F;
constexpr uint16_t kUsualLeds = 0x0819;
constexpr uint16_t kUsualSerdesLeds = 0x0118;
constexpr uint32_t kPllAttempts = 5;
constexpr uint32_t kInD3Ms = 1;

// Asks the internal PHY, which is there whatever the link uses.
bool IsPllConfigured(dovra_hw* hw) {
    const dovra_phy_info link_phy = hw->phy;
    hw->phy.addr = DOVRA_INTERNAL_PHY_ADDRESS;
    if (link_phy.media_type != dovra_media_copper) {
        hw->phy.ops.acquire = dovra_acquire_phy_K365;
        hw->phy.ops.release = dovra_release_phy_K365;
    }
    uint16_t frequency = 0;
    const dovra_status status = dovra_read_phy_reg_nz52t(hw, PHY_PLL_FREQUENCY, &frequency);
    hw->phy = link_phy;
    return status == DOVRA_SUCCESS && GetBits(frequency, PLL_FREQUENCY_CODE) != PLL_UNCONFIGURED;
}

void RequestLoad(dovra_hw* hw, uint16_t autoload_control) {
    const uint32_t request = PutBits(0u, LOAD_REQUEST_WORD, NVM_AUTOLOAD_CONTROL);
    dovra_write_reg(hw, LOAD_REQUEST, PutBits(request, LOAD_REQUEST_VALUE, autoload_control));
}

void PassThroughD3(dovra_hw* hw) {
    uint16_t power = 0;
    dovra_read_pci_cfg(hw, CONFIG_POWER_CONTROL, &power);
    power = PutBits(power, POWER_STATE, POWER_STATE_D3);
    (void)dovra_write_pci_cfg(hw, CONFIG_POWER_CONTROL, &power);
    VekDelayMilliseconds(kInD3Ms);
    power = PutBits(power, POWER_STATE, POWER_STATE_D0);
    (void)dovra_write_pci_cfg(hw, CONFIG_POWER_CONTROL, &power);
}

dovra_status BringPllUp(dovra_hw* hw, uint32_t wake_up_control) {
    uint16_t autoload_control = 0;
    if (dovra_read_invm_word_k461(hw, NVM_AUTOLOAD_CONTROL, &autoload_control) != DOVRA_SUCCESS)
        autoload_control = kUsualAutoloadControl;

    for (uint32_t attempt = 0; attempt < kPllAttempts; ++attempt) {
        if (IsPllConfigured(hw)) return DOVRA_SUCCESS;
        dovra_set_reg_bits(hw, DOVRA_CTRL, DOVRA_CTRL_PHY_RESET);
        dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, CTRL_EXT_PHY_POWER_DOWN_ENABLES);
        dovra_write_reg(hw, WAKE_UP_CONTROL, 0);  // a PHY that may wake the host stays up in D3
        RequestLoad(hw, autoload_control | AUTOLOAD_CONTROL_PLL);
        PassThroughD3(hw);
        RequestLoad(hw, autoload_control);
        dovra_write_reg(hw, WAKE_UP_CONTROL, wake_up_control);
    }
    return DOVRA_FAIL_PHY;
}

}  // namespace

void dovra_init_function_pointers_k461(dovra_hw* hw) {
    VekTraceEntry();
    dovra_init_function_pointers_K365(hw);
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_k461;
}

bool dovra_get_flash_presence_k461(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = 0;
    return dovra_read_nvm_reg(hw, DOVRA_EECD, &control) == DOVRA_SUCCESS &&
           (control & EECD_FLASH_DETECTED);
}

dovra_status dovra_init_nvm_params_k461(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = dovra_init_nvm_params_K365(hw);
    if (status != DOVRA_SUCCESS) return status;
    dovra_nvm_ops& ops = hw->nvm.ops;
    ops.acquire = dovra_acquire_nvm_k461;
    ops.release = dovra_release_nvm_k461;
    ops.valid_led_default = dovra_valid_led_default_k461;
    if (dovra_get_flash_presence_k461(hw)) {
        hw->nvm.type = dovra_nvm_hardware_flash;
        ops.read = dovra_read_nvm_srrd_k461;
        ops.write = dovra_write_nvm_srwr_k461;
        ops.validate = dovra_validate_nvm_checksum_k461;
        ops.update = dovra_update_nvm_checksum_k461;
    } else {
        hw->nvm.type = dovra_nvm_otp;
        ops.read = dovra_read_invm_k461;
        ops.write = dovra_null_write_nvm;
        ops.validate = dovra_null_ops_generic;
        ops.update = dovra_null_ops_generic;
    }
    return status;
}

dovra_status dovra_valid_led_default_k461(dovra_hw* hw, uint16_t* word) {
    VekTraceEntry();
    const dovra_status status = dovra_read_nvm_word(hw, DOVRA_NVM_LED_DEFAULTS, word);
    if (status != DOVRA_SUCCESS || dovra_is_nvm_word_unset(*word))
        *word = hw->phy.media_type == dovra_media_serdes ? kUsualSerdesLeds : kUsualLeds;
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_cfg_done_k461(dovra_hw* hw) {
    VekTraceEntry();
    dovra_wait_for_configuration_K365(hw, /*port=*/0);
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_hw_k461(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type >= dovra_K461 && !dovra_get_flash_presence_k461(hw)) {
        const dovra_status status = dovra_pll_workaround_k461(hw);
        if (status != DOVRA_SUCCESS) return status;
    }
    hw->phy.ops.get_cfg_done = dovra_get_cfg_done_k461;
    return dovra_init_hw_K365(hw);
}

dovra_status dovra_pll_workaround_k461(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t wake_up_control = dovra_read_reg(hw, WAKE_UP_CONTROL);
    const uint32_t mdio = dovra_read_reg(hw, DOVRA_MDICNFG);
    dovra_write_reg(hw, DOVRA_MDICNFG, mdio & ~DOVRA_MDICNFG_EXTERNAL);
    const dovra_status status = BringPllUp(hw, wake_up_control);
    dovra_write_reg(hw, DOVRA_MDICNFG, mdio);
    return status;
}
