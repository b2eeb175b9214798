#include "module0/hardware/qxv8lan/dovra_qxv8lan_phy_reset.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_nvm.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_workarounds.h"

namespace {

constexpr uint32_t CTRL_PHY_POWER = 0x2'0000;  // counts only with the override
constexpr uint32_t CTRL_PHY_POWER_OVERRIDE = 0x1'0000;
constexpr uint32_t STATUS_PHY_RESET_ASSERTED = 0x400;
constexpr uint32_t STATUS_LAN_INIT_DONE = 0x200;
constexpr uint32_t CTRL_EXT_FORCE_SMBUS = 0x800;
constexpr uint32_t CTRL_EXT_POWER_CYCLE_DONE = 0x004;

constexpr uint32_t SOFTWARE_CONFIG = 0x0028;
constexpr uint32_t SOFTWARE_CONFIG_PHY = 0x0800'0000;
constexpr uint32_t SOFTWARE_CONFIG_K276 = 0x0000'0001;

constexpr uint32_t PHY_CONFIG_COUNTER = 0x003C;
constexpr BIT_FIELD PHY_CONFIG_COUNTER_TIME = Bits(27, 26);

constexpr BIT_FIELD EXTCNF_CTRL_SCRIPT = Bits(27, 16);  // in pairs of NVM words
constexpr uint32_t EXTCNF_CTRL_GATE = 0x80;
constexpr uint32_t EXTCNF_CTRL_HARDWARE_WRITES_OEM = 0x8;
constexpr uint32_t EXTCNF_CTRL_HARDWARE_PLAYS_SCRIPT = 0x1;
constexpr uint32_t EXTCNF_SIZE = 0x0F08;
constexpr BIT_FIELD EXTCNF_SIZE_SCRIPT = Bits(23, 16);

constexpr uint32_t PYM_SMBUS_ADDRESS = dovra_phy_offset(768, 26);
constexpr BIT_FIELD PYM_SMBUS_ADDRESS_FREQUENCY_HIGH = Bits(12, 12);
constexpr uint16_t PYM_SMBUS_ADDRESS_IN_USE = 0x0280;
constexpr BIT_FIELD PYM_SMBUS_ADDRESS_FREQUENCY_LOW = Bits(8, 8);
constexpr BIT_FIELD PYM_SMBUS_ADDRESS_VALUE = Bits(6, 0);

constexpr uint16_t K369_EMI_AFTER_RESET = 0x4805;
constexpr uint16_t K369_EMI_AFTER_RESET_VALUE = 0x1387;

constexpr uint16_t kNoAnswer = 0xFFFF;
constexpr uint32_t kIdTries = 2;
constexpr uint32_t kPowerOffMs = 1;
constexpr uint32_t kPowerOnMs = 50;  // where no bit tells
constexpr uint32_t kPowerCycleReads = 21;
constexpr uint32_t kPowerCyclePauseUs = 5'000;
constexpr uint32_t kAfterPowerCycleMs = 30;
constexpr uint32_t kSmbusSwitchMs = 50;
constexpr uint32_t kBeforeLpiMs = 1;
constexpr uint32_t kAfterResetMs = 10;
constexpr uint32_t kBeforeUngateMs = 10;
constexpr uint32_t kInitDoneReads = 1'500;
constexpr uint32_t kInitDonePauseUs = 100;

// With the revision; 0 when the PHY does not answer. The status is that of the last read.
dovra_status ReadIdLocked(dovra_hw* hw, uint32_t* id) {
    *id = 0;
    dovra_status status = DOVRA_SUCCESS;
    for (uint32_t attempt = 0; attempt < kIdTries; ++attempt) {
        uint16_t high = 0;
        status = hw->phy.ops.read_reg_locked(hw, DOVRA_MII_ID_HIGH, &high);
        if (status != DOVRA_SUCCESS || high == kNoAnswer) continue;
        uint16_t low = 0;
        status = hw->phy.ops.read_reg_locked(hw, DOVRA_MII_ID_LOW, &low);
        if (status != DOVRA_SUCCESS || low == kNoAnswer) continue;
        *id = uint32_t{high} << 16 | low;
        break;
    }
    return status;
}

// The first identifier that is read becomes the expected one.
bool AcceptId(dovra_phy_info& phy, uint32_t id_with_revision) {
    const uint32_t id = PutBits(id_with_revision, DOVRA_MII_ID_REVISION, 0);
    if (id == 0) return false;
    if (phy.id != 0) return id == phy.id;
    phy.id = id;
    phy.revision = GetBits(id_with_revision, DOVRA_MII_ID_REVISION);
    return true;
}

// These accesses take the flag themselves.
dovra_status ReadIdInSlowMode(dovra_hw* hw) {
    dovra_release_swflag_qxv8lan(hw);
    dovra_status status = dovra_set_mdio_slow_mode_pym(hw);
    if (status == DOVRA_SUCCESS) status = dovra_get_phy_id(hw);
    (void)dovra_acquire_swflag_qxv8lan(hw);
    return status;
}

// From the gentlest means to the power cycle; the older the MAC, the fewer it has.
dovra_status ReachPhy(dovra_hw* hw, bool firmware_valid, const char* function) {
    const dovra_mac_type type = hw->mac.type;
    if (type < dovra_zwblan || (type == dovra_zwblan && firmware_valid)) return DOVRA_SUCCESS;
    if (type >= dovra_zwb_dmk) {
        if (dovra_check_phy_access_zwblan(hw)) return DOVRA_SUCCESS;
        dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, CTRL_EXT_FORCE_SMBUS);
        VekDelayMilliseconds(kSmbusSwitchMs);
    }
    if (type >= dovra_zwb2lan && dovra_check_phy_access_zwblan(hw)) return DOVRA_SUCCESS;

    if (dovra_is_phy_reset_blocked(hw)) {
        return dovra_fail(DOVRA_FAIL_PHY, "Required LANPHYPC toggle blocked by Qerin", function);
    }
    dovra_toggle_lanphypc_zwb_dmk(hw);
    if (type < dovra_zwb_dmk || dovra_check_phy_access_zwblan(hw)) return DOVRA_SUCCESS;
    // The power cycle has taken the PHY off SMBus.
    dovra_clear_reg_bits(hw, DOVRA_CTRL_EXT, CTRL_EXT_FORCE_SMBUS);
    return dovra_check_phy_access_zwblan(hw) ? DOVRA_SUCCESS : DOVRA_FAIL_PHY;
}

void EndForcedIdle(dovra_hw* hw) {
    VekDelayMilliseconds(kBeforeLpiMs);
    uint16_t control = 0;
    if (hw->phy.ops.read_reg_locked(hw, PYM_LPI_CONTROL, &control) != DOVRA_SUCCESS) return;
    if (!GetBits(control, PYM_LPI_CONTROL_FORCED)) return;
    (void)hw->phy.ops.write_reg_locked(hw, PYM_LPI_CONTROL,
                                       PutBits(control, PYM_LPI_CONTROL_FORCED, 0));
}

dovra_status BringPhyUp(dovra_hw* hw, bool firmware_valid,
                        const char* function = __builtin_FUNCTION()) {
    dovra_status status = dovra_acquire_swflag_qxv8lan(hw);
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "Failed to initialize PHY flow", function);
    status = ReachPhy(hw, firmware_valid, function);
    if (hw->mac.type >= dovra_zwb_dmk && !firmware_valid) EndForcedIdle(hw);
    dovra_release_swflag_qxv8lan(hw);

    if (status != DOVRA_SUCCESS || dovra_is_phy_reset_blocked(hw)) return status;
    status = dovra_phy_hw_reset_generic(hw);
    return status != DOVRA_SUCCESS ? status : dovra_check_reset_block_qxv8lan(hw);
}

void Ungate(dovra_hw* hw) {
    VekDelayMilliseconds(kBeforeUngateMs);
    dovra_gate_hw_phy_config_qxv8lan(hw, false);
}

// 0: on this adapter software never configures the PHY.
uint32_t SoftwareConfigBit(const dovra_hw* hw) {
    if (hw->mac.type >= dovra_zwblan) return SOFTWARE_CONFIG_PHY;
    if (hw->mac.type != dovra_qxv8lan || hw->phy.type != dovra_phy_ovq3) return 0;
    const bool is_k276 = hw->device_id == VEK_DEVICE_QXV8_T1 || hw->device_id == VEK_DEVICE_QXV8_T2;
    return is_k276 ? SOFTWARE_CONFIG_K276 : SOFTWARE_CONFIG_PHY;
}

// An entry is a data word and a register word.
dovra_status PlayScript(dovra_hw* hw, uint32_t first, uint32_t entries) {
    uint16_t page = 0;
    for (uint32_t entry = first; entry < first + entries; ++entry) {
        uint16_t data = 0;
        uint16_t reg = 0;
        dovra_status status = dovra_read_nvm_word(hw, 2 * entry, &data);
        if (status == DOVRA_SUCCESS) status = dovra_read_nvm_word(hw, 2 * entry + 1, &reg);
        if (status != DOVRA_SUCCESS) return status;
        if (reg == DOVRA_OVQ_PAGE) {
            page = data;
            continue;
        }
        status =
            hw->phy.ops.write_reg_locked(hw, page | GetBits(reg, DOVRA_PHY_OFFSET_REGISTER), data);
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_SUCCESS;
}

dovra_status ConfigureFromNvm(dovra_hw* hw, uint32_t software_bit) {
    const dovra_mac_type type = hw->mac.type;
    if ((dovra_read_reg(hw, SOFTWARE_CONFIG) & software_bit) == 0) return DOVRA_SUCCESS;
    const uint32_t control = dovra_read_reg(hw, DOVRA_EXTCNF_CTRL);
    if (type < dovra_zwb2lan && (control & EXTCNF_CTRL_HARDWARE_PLAYS_SCRIPT)) return DOVRA_SUCCESS;
    const uint32_t entries = GetBits(dovra_read_reg(hw, EXTCNF_SIZE), EXTCNF_SIZE_SCRIPT);
    if (entries == 0) return DOVRA_SUCCESS;

    if (type > dovra_zwblan ||
        (type == dovra_zwblan && (control & EXTCNF_CTRL_HARDWARE_WRITES_OEM) == 0)) {
        dovra_status status = dovra_write_smbus_addr(hw);
        if (status != DOVRA_SUCCESS) return status;
        const auto leds = static_cast<uint16_t>(dovra_read_reg(hw, DOVRA_LEDCTL));
        status = hw->phy.ops.write_reg_locked(hw, PYM_LED_CONFIG, leds);
        if (status != DOVRA_SUCCESS) return status;
    }
    return PlayScript(hw, GetBits(control, EXTCNF_CTRL_SCRIPT), entries);
}

dovra_status CopyOemBits(dovra_hw* hw, bool d0_state) {
    const bool is_first_zwb = hw->mac.type == dovra_zwblan;
    if (is_first_zwb && (dovra_read_reg(hw, DOVRA_EXTCNF_CTRL) & EXTCNF_CTRL_HARDWARE_WRITES_OEM)) {
        return DOVRA_SUCCESS;
    }
    if ((dovra_read_reg(hw, SOFTWARE_CONFIG) & SOFTWARE_CONFIG_PHY) == 0) return DOVRA_SUCCESS;

    uint32_t control = dovra_read_reg(hw, QXV_PHY_CONTROL);
    if (d0_state) control &= ~(QXV_PHY_CONTROL_GIGABIT_OFF_ASLEEP | QXV_PHY_CONTROL_LPLU_ASLEEP);
    const bool gigabit_off =
        control & (QXV_PHY_CONTROL_GIGABIT_OFF | QXV_PHY_CONTROL_GIGABIT_OFF_ASLEEP);
    const bool lplu = control & (QXV_PHY_CONTROL_LPLU_D0 | QXV_PHY_CONTROL_LPLU_ASLEEP);

    uint16_t bits = 0;
    const dovra_status status = hw->phy.ops.read_reg_locked(hw, PYM_OEM_BITS, &bits);
    if (status != DOVRA_SUCCESS) return status;
    bits = PutBits(PutBits(bits, PYM_OEM_BITS_GIGABIT_OFF, gigabit_off), PYM_OEM_BITS_LPLU, lplu);
    if ((d0_state || !is_first_zwb) && !dovra_is_phy_reset_blocked(hw)) {
        bits = PutBits(bits, PYM_OEM_BITS_RESTART, 1);
    }
    return hw->phy.ops.write_reg_locked(hw, PYM_OEM_BITS, bits);
}

}  // namespace

dovra_status dovra_update_phy_reg_locked(dovra_hw* hw, uint32_t offset,
                                         std::initializer_list<dovra_phy_bits> changes) {
    uint16_t value = 0;
    const dovra_status status = hw->phy.ops.read_reg_locked(hw, offset, &value);
    if (status != DOVRA_SUCCESS) return status;
    for (const dovra_phy_bits& change : changes) value = PutBits(value, change.field, change.bits);
    return hw->phy.ops.write_reg_locked(hw, offset, value);
}

dovra_status __dovra_access_emi_reg_locked(dovra_hw* hw, uint16_t address, uint16_t* data,
                                           bool read) {
    VekTraceEntry();
    const dovra_status status = hw->phy.ops.write_reg_locked(hw, PYM_EMI_ADDRESS, address);
    if (status != DOVRA_SUCCESS) return status;
    return read ? hw->phy.ops.read_reg_locked(hw, PYM_EMI_DATA, data)
                : hw->phy.ops.write_reg_locked(hw, PYM_EMI_DATA, *data);
}

dovra_status dovra_read_emi_reg_locked(dovra_hw* hw, uint16_t address, uint16_t* data) {
    VekTraceEntry();
    return __dovra_access_emi_reg_locked(hw, address, data, /*read=*/true);
}

dovra_status dovra_write_emi_reg_locked(dovra_hw* hw, uint16_t address, uint16_t data) {
    VekTraceEntry();
    return __dovra_access_emi_reg_locked(hw, address, &data, /*read=*/false);
}

bool dovra_check_phy_access_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t id = 0;
    dovra_status status = ReadIdLocked(hw, &id);
    if (!AcceptId(hw->phy, id)) {
        if (hw->mac.type < dovra_zwb_dmk) status = ReadIdInSlowMode(hw);
        if (status != DOVRA_SUCCESS) return false;
    }
    if (hw->mac.type >= dovra_zwb_dmk && !dovra_is_firmware_valid(hw)) {
        // The PHY leaves SMBus first, while the MAC can still tell it so.
        (void)dovra_update_phy_reg_locked(hw, PYM_SMBUS_CONTROL, {{PYM_SMBUS_CONTROL_FORCED, 0}});
        dovra_clear_reg_bits(hw, DOVRA_CTRL_EXT, CTRL_EXT_FORCE_SMBUS);
    }
    return true;
}

void dovra_set_phy_config_counter(dovra_hw* hw) {
    const uint32_t counter = dovra_read_reg(hw, PHY_CONFIG_COUNTER);
    dovra_write_reg(hw, PHY_CONFIG_COUNTER, PutBits(counter, PHY_CONFIG_COUNTER_TIME, 2));
}

void dovra_toggle_lanphypc_zwb_dmk(dovra_hw* hw) {
    VekTraceEntry();
    dovra_set_phy_config_counter(hw);
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) & ~CTRL_PHY_POWER;
    dovra_write_reg(hw, DOVRA_CTRL, control | CTRL_PHY_POWER_OVERRIDE);
    dovra_flush(hw);
    VekDelayMilliseconds(kPowerOffMs);
    dovra_write_reg(hw, DOVRA_CTRL, control & ~CTRL_PHY_POWER_OVERRIDE);
    dovra_flush(hw);

    if (hw->mac.type < dovra_zwb_dmk) return VekDelayMilliseconds(kPowerOnMs);
    (void)VekPoll(POLL_ORDER::PAUSE_THEN_READ, kPowerCycleReads, kPowerCyclePauseUs,
                  [&] { return dovra_read_reg(hw, DOVRA_CTRL_EXT) & CTRL_EXT_POWER_CYCLE_DONE; });
    VekDelayMilliseconds(kAfterPowerCycleMs);
}

dovra_status dovra_init_phy_workarounds_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    const bool firmware_valid = dovra_is_firmware_valid(hw);
    dovra_gate_hw_phy_config_qxv8lan(hw, true);
    const dovra_status status = BringPhyUp(hw, firmware_valid);
    if (hw->mac.type == dovra_zwb2lan && !firmware_valid) Ungate(hw);
    return status;
}

void dovra_gate_hw_phy_config_qxv8lan(dovra_hw* hw, bool gate) {
    VekTraceEntry();
    if (hw->mac.type < dovra_zwb2lan) return;
    (void)dovra_change_nvm_reg(hw, DOVRA_EXTCNF_CTRL, EXTCNF_CTRL_GATE,
                               gate ? EXTCNF_CTRL_GATE : 0);
}

dovra_status dovra_set_mdio_slow_mode_pym(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_update_phy_reg(hw, PYM_INTERCONNECT_MODE, {{PYM_INTERCONNECT_MODE_SLOW_MDIO, 1}});
}

dovra_status dovra_write_smbus_addr(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t straps = dovra_read_reg(hw, QXV_STRAPS);
    uint16_t word = 0;
    const dovra_status status = hw->phy.ops.read_reg_locked(hw, PYM_SMBUS_ADDRESS, &word);
    if (status != DOVRA_SUCCESS) return status;
    word = PutBits(word, PYM_SMBUS_ADDRESS_VALUE, GetBits(straps, QXV_STRAPS_SMBUS_ADDRESS));
    word |= PYM_SMBUS_ADDRESS_IN_USE;

    if (hw->phy.type == dovra_phy_K467) {
        const uint32_t frequency = GetBits(straps, QXV_STRAPS_SMBUS_FREQUENCY);
        if (frequency == 0) {
            dovra_trace("Unsupported SMB frequency in PHY");
        } else {
            word = PutBits(word, PYM_SMBUS_ADDRESS_FREQUENCY_LOW, (frequency - 1) % 2);
            word = PutBits(word, PYM_SMBUS_ADDRESS_FREQUENCY_HIGH, (frequency - 1) / 2);
        }
    }
    return hw->phy.ops.write_reg_locked(hw, PYM_SMBUS_ADDRESS, word);
}

dovra_status dovra_sw_lcd_config_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t software_bit = SoftwareConfigBit(hw);
    if (software_bit == 0 || hw->nvm.word_size == 0) return DOVRA_SUCCESS;
    return dovra_with_phy_semaphore(hw, false, [&] { return ConfigureFromNvm(hw, software_bit); });
}

dovra_status dovra_oem_bits_config_qxv8lan(dovra_hw* hw, bool d0_state) {
    VekTraceEntry();
    if (hw->mac.type < dovra_zwblan) return DOVRA_SUCCESS;
    return dovra_with_phy_semaphore(hw, false, [&] { return CopyOemBits(hw, d0_state); });
}

dovra_status dovra_post_phy_reset_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (dovra_is_phy_reset_blocked(hw)) return DOVRA_SUCCESS;
    VekDelayMilliseconds(kAfterResetMs);

    dovra_status status = DOVRA_SUCCESS;
    if (hw->mac.type == dovra_zwblan) status = dovra_pym_phy_workarounds_qxv8lan(hw);
    if (hw->mac.type == dovra_zwb2lan) status = dovra_sdy_phy_workarounds_qxv8lan(hw);
    if (status != DOVRA_SUCCESS) return status;
    if (hw->device_id == VEK_DEVICE_QXV10_T4) (void)dovra_pym_phy_tuning_workaround_qxv8lan(hw);
    if (hw->mac.type >= dovra_zwblan) {
        (void)dovra_update_phy_reg(hw, PYM_PORT_CONFIG, {{PYM_PORT_CONFIG_HOST_WAKE_UP, 0}});
    }
    status = dovra_sw_lcd_config_qxv8lan(hw);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_oem_bits_config_qxv8lan(hw, /*d0_state=*/true);
    if (hw->mac.type != dovra_zwb2lan) return status;

    if (!dovra_is_firmware_valid(hw)) Ungate(hw);
    const dovra_status last = dovra_with_phy_semaphore(hw, false, [&] {
        return dovra_write_emi_reg_locked(hw, K369_EMI_AFTER_RESET, K369_EMI_AFTER_RESET_VALUE);
    });
    return status != DOVRA_SUCCESS ? status : last;
}

dovra_status dovra_phy_hw_reset_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type == dovra_zwb2lan && !dovra_is_firmware_valid(hw)) {
        dovra_gate_hw_phy_config_qxv8lan(hw, true);
    }
    const dovra_status status = dovra_phy_hw_reset_generic(hw);
    return status != DOVRA_SUCCESS ? status : dovra_post_phy_reset_qxv8lan(hw);
}

void dovra_lan_init_done_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kInitDoneReads, kInitDonePauseUs, [&] {
        return dovra_read_reg(hw, DOVRA_STATUS) & STATUS_LAN_INIT_DONE;
    });
    if (!done) dovra_trace("LAN_INIT_DONE not set, increase timeout");
    dovra_clear_reg_bits(hw, DOVRA_STATUS, STATUS_LAN_INIT_DONE);
}

dovra_status dovra_get_cfg_done_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    (void)dovra_get_cfg_done_generic(hw);
    const bool is_early = hw->mac.type <= dovra_qxv9lan;
    if (is_early) {
        (void)dovra_fail(dovra_get_auto_rd_done_generic(hw), "Auto Read Done did not complete");
    } else {
        dovra_lan_init_done_qxv8lan(hw);
    }

    const uint32_t status = dovra_read_reg(hw, DOVRA_STATUS);
    if (status & STATUS_PHY_RESET_ASSERTED) {
        dovra_write_reg(hw, DOVRA_STATUS, status & ~STATUS_PHY_RESET_ASSERTED);
    } else {
        dovra_trace("PHY Reset Asserted not set - needs delay");
    }

    if (is_early) {
        // Without an NVM nobody else has configured the PHY.
        const bool has_nvm = dovra_read_reg(hw, DOVRA_EECD) & QXV_EECD_PRESENT;
        return !has_nvm && hw->phy.type == dovra_phy_ovq3 ? dovra_phy_init_script_ovq3(hw)
                                                          : DOVRA_SUCCESS;
    }
    if (hw->nvm.type == dovra_nvm_unknown) return DOVRA_SUCCESS;  // it has not been set up
    uint32_t bank = 0;
    if (dovra_valid_nvm_bank_detect_qxv8lan(hw, &bank) == DOVRA_SUCCESS) return DOVRA_SUCCESS;
    return dovra_fail(DOVRA_FAIL_CONFIG, "EEPROM not present");
}
