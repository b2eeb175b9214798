#include "module3/hardware/v345/lorvex_V345_copper.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_host_interface.h"
#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v345/lorvex_V345.h"
#include "module3/hardware/v345/lorvex_V345_access.h"
#include "module3/hardware/v345/lorvex_V345_link.h"
#include "module3/hardware/v345/lorvex_V345_roles.h"

namespace {

struct PHY_REGISTER {
    uint32_t Device;
    uint32_t Number;
};

constexpr PHY_REGISTER TRANSMIT_ALARMS = {LORVEX_MMD_PMA_PMD, 0xCC02};
constexpr uint16_t TRANSMIT_ALARMS_RESET_DONE = 0x3;

constexpr PHY_REGISTER AUTONEG_STATUS = {LORVEX_MMD_AUTONEG, 1};
constexpr uint16_t AUTONEG_STATUS_LINK = 1u << 2;  // stays low after a loss until it is read
constexpr PHY_REGISTER ADVERTISEMENT_10G = {LORVEX_MMD_AUTONEG, 0x20};
constexpr PHY_REGISTER ADVERTISEMENT_1G = {LORVEX_MMD_AUTONEG, 0xC400};
constexpr PHY_REGISTER NEGOTIATED = {LORVEX_MMD_AUTONEG, 0xC800};
constexpr BIT_FIELD NEGOTIATED_SPEED = Bits(2, 1);
constexpr uint16_t NEGOTIATED_SPEED_1G = 2;
constexpr uint16_t NEGOTIATED_SPEED_10G = 3;
constexpr uint16_t NEGOTIATED_FULL_DUPLEX = 1u << 0;
constexpr PHY_REGISTER AUTONEG_ALARMS_1 = {LORVEX_MMD_AUTONEG, 0xCC00};
constexpr PHY_REGISTER AUTONEG_ALARMS_2 = {LORVEX_MMD_AUTONEG, 0xCC01};
constexpr PHY_REGISTER AUTONEG_ALARMS_2_ENABLE = {LORVEX_MMD_AUTONEG, 0xD401};
constexpr uint16_t AUTONEG_ALARM_LINK_CHANGED = 1u << 0;
constexpr PHY_REGISTER PARTNER = {LORVEX_MMD_AUTONEG, 0xE820};
constexpr uint16_t PARTNER_1G = 1u << 15;
constexpr PHY_REGISTER AUTONEG_SUMMARY = {LORVEX_MMD_AUTONEG, 0xFC00};
constexpr uint16_t AUTONEG_SUMMARY_ALARMS_2 = 1u << 9;

constexpr uint32_t FIRST_LED = 0xC430;  // of the first vendor device
constexpr uint32_t LED_COUNT = 3;
constexpr uint16_t LED_LIT = 1u << 8;
constexpr PHY_REGISTER START_UP = {LORVEX_MMD_VENDOR_1, 0xC479};
constexpr uint16_t START_UP_STALL = 1u << 15;
constexpr PHY_REGISTER FAULT = {LORVEX_MMD_VENDOR_1, 0xC850};
constexpr uint16_t FAULT_TOO_HOT = 0x8007;
constexpr PHY_REGISTER GLOBAL_ALARMS = {LORVEX_MMD_VENDOR_1, 0xCC00};
constexpr PHY_REGISTER GLOBAL_ALARMS_ENABLE = {LORVEX_MMD_VENDOR_1, 0xD400};
constexpr uint16_t GLOBAL_ALARM_TOO_HOT = 1u << 14;
constexpr uint16_t GLOBAL_ALARM_FAULT = 1u << 4;
constexpr PHY_REGISTER CHIP_SUMMARY = {LORVEX_MMD_VENDOR_1, 0xFC00};
constexpr PHY_REGISTER CHIP_SUMMARY_ENABLE = {LORVEX_MMD_VENDOR_1, 0xFF00};
constexpr uint16_t CHIP_SUMMARY_VENDOR = 1u << 0;
constexpr PHY_REGISTER VENDOR_SUMMARY = {LORVEX_MMD_VENDOR_1, 0xFC01};
constexpr PHY_REGISTER VENDOR_SUMMARY_ENABLE = {LORVEX_MMD_VENDOR_1, 0xFF01};
constexpr uint16_t VENDOR_SUMMARY_AUTONEG_OR_GLOBAL = 0x1004;

constexpr uint16_t LPLU_WORD = 0x38;  // of the EEPROM
constexpr uint16_t LPLU_NO_10G_ON_PORT_1 = 1u << 8;
constexpr uint16_t LPLU_NO_10G = 1u << 6;
constexpr uint16_t LPLU_ALLOWED = 1u << 3;

constexpr struct {
    PHY_REGISTER Register;
    uint16_t Bits;
} kAlarmEnables[] = {
    {AUTONEG_ALARMS_2_ENABLE, AUTONEG_ALARM_LINK_CHANGED},
    {GLOBAL_ALARMS_ENABLE, GLOBAL_ALARM_TOO_HOT | GLOBAL_ALARM_FAULT},
    {VENDOR_SUMMARY_ENABLE, VENDOR_SUMMARY_AUTONEG_OR_GLOBAL},
    {CHIP_SUMMARY_ENABLE, CHIP_SUMMARY_VENDOR},
};

constexpr PHY_REGISTER kReadBeforeSlowingDown[] = {
    AUTONEG_ALARMS_1,
    ADVERTISEMENT_10G,
    ADVERTISEMENT_1G,
};

lorvex_status ReadPhy(lorvex_hw* hw, PHY_REGISTER reg, uint16_t* value) {
    return hw->phy.ops.read_phy_reg(hw, reg.Number, reg.Device, value);
}

// 0 for one that the internal PHY cannot follow.
uint32_t NegotiatedSpeed(uint16_t negotiated) {
    const uint16_t code = GetBits(negotiated, NEGOTIATED_SPEED);
    if (code == NEGOTIATED_SPEED_1G) return LORVEX_SPEED_1G;
    return code == NEGOTIATED_SPEED_10G ? LORVEX_SPEED_10G : LORVEX_SPEED_UNKNOWN;
}

lorvex_status PowerDown(lorvex_hw* hw) { return lorvex_set_copper_phy_power(hw, false); }

lorvex_status CheckTemperature(lorvex_hw* hw) {
    uint16_t alarms = 0;
    lorvex_status status = ReadPhy(hw, GLOBAL_ALARMS, &alarms);
    if (status != LORVEX_SUCCESS) return status;
    if ((alarms & GLOBAL_ALARM_TOO_HOT) == 0) {
        if ((alarms & GLOBAL_ALARM_FAULT) == 0) return LORVEX_SUCCESS;
        uint16_t fault = 0;
        status = ReadPhy(hw, FAULT, &fault);
        if (status != LORVEX_SUCCESS || fault != FAULT_TOO_HOT) return status;
    }
    (void)PowerDown(hw);
    return LORVEX_FAIL_TOO_HOT;
}

lorvex_status SlowDownTo(lorvex_hw* hw, uint32_t speed) {
    uint16_t value = 0;
    lorvex_status status = ReadPhy(hw, NEGOTIATED, &value);
    if (status != LORVEX_SUCCESS) return status;
    bool link_up = false;
    status = lorvex_ext_phy_link_up_t_V345em(hw, &link_up);
    if (status != LORVEX_SUCCESS) {
        (void)PowerDown(hw);
        return status;
    }
    if (NegotiatedSpeed(value) == speed) return LORVEX_SUCCESS;

    for (const PHY_REGISTER reg : kReadBeforeSlowingDown) {
        status = ReadPhy(hw, reg, &value);
        if (status != LORVEX_SUCCESS) return status;
    }
    const uint32_t advertised = hw->phy.advertised_speeds;
    status = hw->mac.ops.setup_link(hw, speed, false);
    hw->phy.advertised_speeds = advertised;
    return status;
}

lorvex_status SetLed(lorvex_hw* hw, uint32_t index, bool on) {
    if (index >= LED_COUNT) return LORVEX_FAIL_RANGE;
    return lorvex_update_phy_reg(hw, FIRST_LED + index, LORVEX_MMD_VENDOR_1, LED_LIT,
                                 on ? LED_LIT : 0);
}

}  // namespace

lorvex_status lorvex_ext_phy_link_up_t_V345em(lorvex_hw* hw, bool* link_up) {
    *link_up = false;
    uint16_t value = 0;
    lorvex_status status = ReadPhy(hw, AUTONEG_STATUS, &value);
    if (status == LORVEX_SUCCESS) status = ReadPhy(hw, AUTONEG_STATUS, &value);
    if (status == LORVEX_SUCCESS) *link_up = value & AUTONEG_STATUS_LINK;
    return status;
}

lorvex_status lorvex_setup_internal_phy_t_V345em(lorvex_hw* hw) {
    if (hw->mac.ops.get_media_type(hw) != LORVEX_MEDIA_COPPER) return LORVEX_FAIL_CONFIG;
    if (hw->phy.mgmt_phy_select & LORVEX_MGMT_SELECT_INTERNAL_KR) {
        return lorvex_setup_kr_v345em(hw, LORVEX_SPEED_10G | LORVEX_SPEED_1G);
    }
    bool link_up = false;
    lorvex_status status = lorvex_ext_phy_link_up_t_V345em(hw, &link_up);
    if (status != LORVEX_SUCCESS || !link_up) return status;
    uint16_t negotiated = 0;
    status = ReadPhy(hw, NEGOTIATED, &negotiated);
    if (status != LORVEX_SUCCESS) return status;
    // What was read counts only if the link has lasted.
    status = lorvex_ext_phy_link_up_t_V345em(hw, &link_up);
    if (status != LORVEX_SUCCESS || !link_up) return status;

    const uint32_t speed = NegotiatedSpeed(negotiated);
    if (speed == LORVEX_SPEED_UNKNOWN || (negotiated & NEGOTIATED_FULL_DUPLEX) == 0) {
        return LORVEX_FAIL_FLOW_CONTROL_CONFIG;  // stands for all invalid link settings
    }
    return lorvex_set_internal_link_speed_v345em(hw, speed);
}

lorvex_status lorvex_setup_mac_link_t_V345em(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    if ((hw->phy.mgmt_phy_select & LORVEX_MGMT_SELECT_INTERNAL_KR) == 0) {
        const lorvex_status status = lorvex_set_internal_link_speed_v345em(
            hw, speeds & LORVEX_SPEED_10G ? LORVEX_SPEED_10G : LORVEX_SPEED_1G);
        if (status != LORVEX_SUCCESS) return status;
    }
    return hw->phy.ops.setup_phy_link_speed(hw, speeds, wait);
}

lorvex_status lorvex_check_link_t_V345em(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait) {
    if (hw->mac.ops.get_media_type(hw) != LORVEX_MEDIA_COPPER) return LORVEX_FAIL_CONFIG;
    lorvex_status status = lorvex_check_mac_link_generic(hw, speed, link_up, wait);
    if (status != LORVEX_SUCCESS || !*link_up) return status;
    bool cable_up = false;
    status = lorvex_ext_phy_link_up_t_V345em(hw, &cable_up);
    if (status == LORVEX_SUCCESS) *link_up = cable_up;
    return status;
}

lorvex_status lorvex_read_ext_phy_alarms_t_V345em(lorvex_hw* hw, bool* link_changed) {
    *link_changed = false;
    uint16_t value = 0;
    lorvex_status status = ReadPhy(hw, CHIP_SUMMARY, &value);
    if (status != LORVEX_SUCCESS || (value & CHIP_SUMMARY_VENDOR) == 0) return status;
    status = ReadPhy(hw, VENDOR_SUMMARY, &value);
    if (status != LORVEX_SUCCESS || (value & VENDOR_SUMMARY_AUTONEG_OR_GLOBAL) == 0) return status;
    status = CheckTemperature(hw);
    if (status != LORVEX_SUCCESS) return status;
    status = ReadPhy(hw, AUTONEG_SUMMARY, &value);
    if (status != LORVEX_SUCCESS || (value & AUTONEG_SUMMARY_ALARMS_2) == 0) return status;
    status = ReadPhy(hw, AUTONEG_ALARMS_2, &value);
    if (status == LORVEX_SUCCESS) *link_changed = value & AUTONEG_ALARM_LINK_CHANGED;
    return status;
}

lorvex_status lorvex_enable_ext_phy_alarms_t_V345em(lorvex_hw* hw) {
    bool link_changed = false;
    (void)lorvex_read_ext_phy_alarms_t_V345em(hw, &link_changed);
    for (const auto& [reg, bits] : kAlarmEnables) {
        const lorvex_status status = lorvex_update_phy_reg(hw, reg.Number, reg.Device, 0, bits);
        if (status != LORVEX_SUCCESS) return status;
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_handle_ext_phy_alarm_t_V345em(lorvex_hw* hw) {
    bool link_changed = false;
    const lorvex_status status = lorvex_read_ext_phy_alarms_t_V345em(hw, &link_changed);
    if (status != LORVEX_SUCCESS || !link_changed) return status;
    return lorvex_setup_internal_phy_link(hw);
}

lorvex_status lorvex_reset_phy_t_V345em(lorvex_hw* hw) {
    const lorvex_status status = lorvex_reset_phy_generic(hw);
    return status != LORVEX_SUCCESS ? status : lorvex_enable_ext_phy_alarms_t_V345em(hw);
}

lorvex_status lorvex_clear_ext_phy_bit_t_V345em(lorvex_hw* hw) {
    uint16_t alarms = 0;
    const lorvex_status status = ReadPhy(hw, TRANSMIT_ALARMS, &alarms);
    if (status != LORVEX_SUCCESS || (alarms & TRANSMIT_ALARMS_RESET_DONE) == 0) return status;
    return lorvex_update_phy_reg(hw, START_UP.Number, START_UP.Device, START_UP_STALL, 0);
}

lorvex_status lorvex_get_lplu_speed_t_V345em(lorvex_hw* hw, uint32_t* speed) {
    *speed = LORVEX_SPEED_UNKNOWN;
    uint16_t partner = 0;
    const lorvex_status status = ReadPhy(hw, PARTNER, &partner);
    if (status != LORVEX_SUCCESS) return status;
    const uint16_t no_10g = LPLU_NO_10G | (hw->bus.lan_id != 0 ? LPLU_NO_10G_ON_PORT_1 : 0);
    if (partner & PARTNER_1G) {
        *speed = LORVEX_SPEED_1G;
    } else if ((hw->eeprom.lplu_control_word & no_10g) == 0) {
        *speed = LORVEX_SPEED_10G;
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_enter_lplu_t_V345em(lorvex_hw* hw) {
    if (hw->mac.type == lorvex_mac_V345EM_x && lorvex_fused_revision_v345em(hw) != 0) {
        return LORVEX_SUCCESS;
    }
    if (lorvex_check_reset_blocked(hw)) return LORVEX_SUCCESS;
    bool link_up = false;
    lorvex_status status = lorvex_ext_phy_link_up_t_V345em(hw, &link_up);
    if (status != LORVEX_SUCCESS) return status;
    status = lorvex_read_eeprom(hw, LPLU_WORD, &hw->eeprom.lplu_control_word);
    if (status != LORVEX_SUCCESS) return status;
    if (!link_up || (hw->eeprom.lplu_control_word & LPLU_ALLOWED) == 0 ||
        !lorvex_fw_passthrough_mode(hw)) {
        return PowerDown(hw);
    }
    uint32_t speed = 0;
    status = lorvex_get_lplu_speed_t_V345em(hw, &speed);
    if (status != LORVEX_SUCCESS) return status;
    return speed == LORVEX_SPEED_UNKNOWN ? PowerDown(hw) : SlowDownTo(hw, speed);
}

lorvex_status lorvex_led_on_t_V345em(lorvex_hw* hw, uint32_t index) {
    VekTraceEntry();
    return SetLed(hw, index, true);
}

lorvex_status lorvex_led_off_t_V345em(lorvex_hw* hw, uint32_t index) {
    VekTraceEntry();
    return SetLed(hw, index, false);
}
