#include "module3/hardware/phy/lorvex_phy.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_host_interface.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/hardware/phy/lorvex_i2c.h"
#include "module3/hardware/phy/lorvex_module.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t MDIO_COMMAND = 0x425C;
constexpr uint32_t MDIO_BUSY = 1u << 30;
constexpr uint32_t MDIO_SET_ADDRESS = 0u << 26;
constexpr uint32_t MDIO_WRITE = 1u << 26;
constexpr uint32_t MDIO_READ = 3u << 26;
constexpr BIT_FIELD MDIO_PHY = Bits(25, 21);
constexpr BIT_FIELD MDIO_DEVICE = Bits(20, 16);
constexpr uint32_t MDIO_DATA = 0x4260;
constexpr BIT_FIELD MDIO_DATA_READ = Bits(31, 16);

constexpr uint32_t MANAGEMENT_CONTROL = 0x42D0;
constexpr uint32_t MANAGEMENT_VETO = 1u << 0;
constexpr BIT_FIELD PHY_SELECT_ADDRESS = Bits(7, 3);

// PMA/PMD.
constexpr uint32_t ID_HIGH = 2;
constexpr uint32_t ID_LOW = 3;
constexpr BIT_FIELD ID_REVISION = Bits(3, 0);
constexpr uint32_t ALARMS = 0x9005;
constexpr uint16_t ALARM_TOO_HOT = 1u << 3;
// PHY XS.
constexpr uint32_t XS_CONTROL = 0;
constexpr uint16_t XS_RESET = 1u << 15;
// The first vendor device.
constexpr uint32_t VENDOR_CONTROL = 0;
constexpr uint16_t VENDOR_POWER_DOWN = 1u << 11;
constexpr uint32_t TNX_FIRMWARE_VERSION = 0xB;
constexpr uint32_t FIRMWARE_VERSION = 0x20;

constexpr uint16_t NOBODY_ANSWERS = 0xFFFF;
constexpr uint32_t MDIO_ADDRESS_COUNT = 32;

// A control word of a module's script.
constexpr BIT_FIELD SCRIPT_KIND = Bits(15, 12);
constexpr BIT_FIELD SCRIPT_VALUE = Bits(11, 0);
constexpr uint16_t SCRIPT_DELAY = 0;
constexpr uint16_t SCRIPT_DATA = 1;
constexpr uint16_t SCRIPT_MARKER = 15;
constexpr uint16_t SCRIPT_START = 0;
constexpr uint16_t SCRIPT_END = 0xFFF;

struct KNOWN_PHY {
    uint32_t Id;
    uint32_t Type;
};

constexpr KNOWN_PHY kKnownPhys[] = {
    {VEK_PHY_ID_TNX, LORVEX_PHY_TNX},           {VEK_PHY_ID_V344, LORVEX_PHY_10GBASE_T},
    {VEK_PHY_ID_V345, LORVEX_PHY_10GBASE_T},    {VEK_PHY_ID_V348, LORVEX_PHY_10GBASE_T},
    {VEK_PHY_ID_R862_T1, LORVEX_PHY_10GBASE_T}, {VEK_PHY_ID_03A1B420, LORVEX_PHY_10GBASE_T},
    {VEK_PHY_ID_0043A400, LORVEX_PHY_0043A400}, {VEK_PHY_ID_NL, LORVEX_PHY_NL},
    {VEK_PHY_ID_V345X, LORVEX_PHY_EXTERNAL_T},  {VEK_PHY_ID_V345A, LORVEX_PHY_EXTERNAL_T},
    {VEK_PHY_ID_M88E1512, LORVEX_PHY_M88},      {VEK_PHY_ID_M88E1543, LORVEX_PHY_M88},
};

uint32_t MdioTarget(const lorvex_hw* hw, uint32_t reg, uint32_t device) {
    return reg | device << MDIO_DEVICE.Low | hw->phy.mdio_addr << MDIO_PHY.Low;
}

// Plays the script whose first control word is at `offset`. One without an end runs into the end of
// the EEPROM, where the read fails.
lorvex_status PlayModuleScript(lorvex_hw* hw, uint16_t offset, const char* caller) {
    const auto next = [&](uint16_t* word) {
        return lorvex_read_word_traced(hw, offset++, word, caller) == LORVEX_SUCCESS;
    };
    for (uint16_t control = 0; next(&control);) {
        const uint16_t value = GetBits(control, SCRIPT_VALUE);
        switch (GetBits(control, SCRIPT_KIND)) {
            case SCRIPT_DELAY:
                VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: DELAY: %d MS\n", caller, value);
                VekDelayMilliseconds(value);
                break;
            case SCRIPT_DATA: {
                lorvex_trace("DATA:", caller);
                uint16_t reg = 0;
                if (!next(&reg)) return LORVEX_FAIL_PHY;
                for (uint16_t i = 0; i < value; ++i, ++reg) {
                    uint16_t data = 0;
                    if (!next(&data)) return LORVEX_FAIL_PHY;
                    (void)hw->phy.ops.write_phy_reg(hw, reg, LORVEX_MMD_PMA_PMD, data);
                    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Wrote %4.4x to %4.4x\n", caller,
                                  data, reg);
                }
                break;
            }
            case SCRIPT_MARKER:
                lorvex_trace("CONTROL:", caller);
                if (value == SCRIPT_END) {
                    lorvex_trace("EOL", caller);
                    return LORVEX_SUCCESS;
                }
                if (value != SCRIPT_START) {
                    return lorvex_fail(LORVEX_FAIL_PHY, "Bad control value", caller);
                }
                lorvex_trace("SOL", caller);
                break;
            default:
                return lorvex_fail(LORVEX_FAIL_PHY, "Bad control type", caller);
        }
    }
    return LORVEX_FAIL_PHY;
}

bool HasLeftReset(lorvex_hw* hw) {
    uint16_t control = 0;
    return hw->phy.ops.read_phy_reg(hw, XS_CONTROL, LORVEX_MMD_PHY_XS, &control) ==
               LORVEX_SUCCESS &&
           !(control & XS_RESET);
}

}  // namespace

lorvex_status lorvex_init_phy_ops_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_phy_ops& ops = hw->phy.ops;
    ops.identify_phy = lorvex_identify_phy_generic;
    ops.identify_sfp = lorvex_identify_module_generic;
    ops.reset_phy = lorvex_reset_phy_generic;
    ops.read_phy_reg = lorvex_read_phy_reg_generic;
    ops.write_phy_reg = lorvex_write_phy_reg_generic;
    ops.read_phy_reg_mdi = lorvex_read_phy_reg_mdi;
    ops.write_phy_reg_mdi = lorvex_write_phy_reg_mdi;
    ops.setup_phy_link = lorvex_setup_phy_link_generic;
    ops.setup_phy_link_speed = lorvex_setup_phy_link_speed_generic;
    ops.check_phy_link = nullptr;
    ops.get_phy_firmware_version = lorvex_get_phy_firmware_version_generic;
    ops.read_i2c_byte = lorvex_read_i2c_byte_locked;
    ops.write_i2c_byte = lorvex_write_i2c_byte_locked;
    ops.read_i2c_sff8472 = lorvex_read_i2c_diag_page;
    ops.read_i2c_eeprom = lorvex_read_i2c_eeprom_generic;
    ops.write_i2c_eeprom = lorvex_write_i2c_eeprom_generic;
    ops.i2c_bus_clear = lorvex_i2c_bus_clear;
    ops.check_overtemp = lorvex_tn_check_overtemp;
    ops.read_i2c_byte_unlocked = lorvex_read_i2c_byte_nolock;
    ops.write_i2c_byte_unlocked = lorvex_write_i2c_byte_nolock;
    hw->phy.module_type = LORVEX_MODULE_UNKNOWN;
    return LORVEX_SUCCESS;
}

// ---- Registers

bool lorvex_run_mdio_cycle(lorvex_hw* hw, uint32_t command) {
    if (!lorvex_try_write_reg(hw, MDIO_COMMAND, command | MDIO_BUSY)) return false;
    return VekPoll(POLL_ORDER::PAUSE_THEN_READ, 100, 10, [hw] {
        uint32_t value = 0;
        return lorvex_try_read_reg(hw, MDIO_COMMAND, &value) && !(value & MDIO_BUSY);
    });
}

lorvex_status lorvex_read_phy_reg_mdi(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                      uint16_t* value) {
    VekTraceEntry();
    const uint32_t target = MdioTarget(hw, reg, device);
    if (!lorvex_run_mdio_cycle(hw, target | MDIO_SET_ADDRESS)) {
        return lorvex_fail(LORVEX_FAIL_PHY, "PHY address command did not complete.\n");
    }
    if (!lorvex_run_mdio_cycle(hw, target | MDIO_READ)) {
        return lorvex_fail(LORVEX_FAIL_PHY, "PHY read command didn't complete\n");
    }
    uint32_t data = 0;
    if (!lorvex_read_data(hw, MDIO_DATA, &data)) return LORVEX_FAIL_PHY;
    *value = GetBits(data, MDIO_DATA_READ);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_phy_reg_mdi(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                       uint16_t value) {
    VekTraceEntry();
    if (!lorvex_try_write_reg(hw, MDIO_DATA, value)) return LORVEX_FAIL_PHY;
    const uint32_t target = MdioTarget(hw, reg, device);
    if (!lorvex_run_mdio_cycle(hw, target | MDIO_SET_ADDRESS)) {
        return lorvex_fail(LORVEX_FAIL_PHY, "PHY address cmd didn't complete\n");
    }
    if (!lorvex_run_mdio_cycle(hw, target | MDIO_WRITE)) {
        return lorvex_fail(LORVEX_FAIL_PHY, "PHY write cmd didn't complete\n");
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_read_phy_reg_generic(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                          uint16_t* value) {
    VekTraceEntry();
    const uint32_t lock = hw->phy.phy_sync_mask;
    if (hw->mac.ops.acquire_swfw_sync(hw, lock) != LORVEX_SUCCESS) return LORVEX_FAIL_SEMAPHORE;
    const lorvex_status status = hw->phy.ops.read_phy_reg_mdi(hw, reg, device, value);
    hw->mac.ops.release_swfw_sync(hw, lock);
    return status;
}

lorvex_status lorvex_write_phy_reg_generic(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                           uint16_t value) {
    VekTraceEntry();
    const uint32_t lock = hw->phy.phy_sync_mask;
    if (hw->mac.ops.acquire_swfw_sync(hw, lock) != LORVEX_SUCCESS) return LORVEX_FAIL_SEMAPHORE;
    const lorvex_status status = hw->phy.ops.write_phy_reg_mdi(hw, reg, device, value);
    hw->mac.ops.release_swfw_sync(hw, lock);
    return status;
}

// ---- Identification

bool lorvex_validate_phy_addr(lorvex_hw* hw, uint32_t address) {
    VekTraceEntry();
    hw->phy.mdio_addr = address;
    uint16_t id = NOBODY_ANSWERS;
    (void)hw->phy.ops.read_phy_reg(hw, ID_HIGH, LORVEX_MMD_PMA_PMD, &id);
    return id != NOBODY_ANSWERS && id != 0;
}

lorvex_status lorvex_get_phy_id(lorvex_hw* hw) {
    VekTraceEntry();
    uint16_t high = 0;
    uint16_t low = 0;
    lorvex_status status = hw->phy.ops.read_phy_reg(hw, ID_HIGH, LORVEX_MMD_PMA_PMD, &high);
    if (status != LORVEX_SUCCESS) return status;
    status = hw->phy.ops.read_phy_reg(hw, ID_LOW, LORVEX_MMD_PMA_PMD, &low);
    if (status != LORVEX_SUCCESS) return status;
    hw->phy.id = uint32_t{high} << 16 | PutBits(low, ID_REVISION, 0);
    hw->phy.id_revision = GetBits(low, ID_REVISION);
    return LORVEX_SUCCESS;
}

uint32_t lorvex_get_phy_type_from_id(uint32_t id) {
    VekTraceEntry();
    uint32_t type = LORVEX_PHY_UNKNOWN;
    for (const KNOWN_PHY& phy : kKnownPhys) {
        if (phy.Id == id) type = phy.Type;
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: phy type found is %d\n", __func__, type);
    return type;
}

bool lorvex_probe_phy_at(lorvex_hw* hw, uint32_t address) {
    VekTraceEntry();
    if (!lorvex_validate_phy_addr(hw, address)) return false;
    if (lorvex_get_phy_id(hw) != LORVEX_SUCCESS) return false;
    hw->phy.type = lorvex_get_phy_type_from_id(hw->phy.id);
    if (hw->phy.type == LORVEX_PHY_UNKNOWN) {
        const bool copper = lorvex_get_copper_physical_layer(hw) &
                            (LORVEX_LAYER_10GBASE_T | LORVEX_LAYER_1000BASE_T);
        hw->phy.type = copper ? LORVEX_PHY_OTHER_COPPER : LORVEX_PHY_OTHER;
    }
    return true;
}

lorvex_status lorvex_identify_phy_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_phy_info& phy = hw->phy;
    if (phy.phy_sync_mask == 0) {
        // Not from bus.lan_id: nothing has filled that yet when an adapter is opened.
        const uint32_t status = lorvex_read_confirmed_reg(hw, LORVEX_STATUS);
        const uint32_t port = GetBits(status, LORVEX_STATUS_LAN_ID);
        phy.phy_sync_mask = port != 0 ? LORVEX_RESOURCE_PHY1 : LORVEX_RESOURCE_PHY0;
    }
    if (phy.type != LORVEX_PHY_UNKNOWN) return LORVEX_SUCCESS;

    if (phy.mgmt_phy_select != 0) {
        const bool found =
            lorvex_probe_phy_at(hw, GetBits(phy.mgmt_phy_select, PHY_SELECT_ADDRESS));
        return found ? LORVEX_SUCCESS : LORVEX_FAIL_PHY_ADDRESS;
    }
    for (uint32_t address = 0; address < MDIO_ADDRESS_COUNT; ++address) {
        if (lorvex_probe_phy_at(hw, address)) return LORVEX_SUCCESS;
    }

    phy.mdio_addr = 0;
    if (hw->mac.type != lorvex_mac_V345) return LORVEX_FAIL_PHY_ADDRESS;
    lorvex_trace("Unable to read PHY dev ID from HW, assuming default.");
    phy.id = VEK_PHY_ID_V345;
    phy.type = lorvex_get_phy_type_from_id(phy.id);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_get_phy_firmware_version_generic(lorvex_hw* hw, uint16_t* version) {
    VekTraceEntry();
    return hw->phy.ops.read_phy_reg(hw, FIRMWARE_VERSION, LORVEX_MMD_VENDOR_1, version);
}

lorvex_status lorvex_get_phy_firmware_version_tnx(lorvex_hw* hw, uint16_t* version) {
    VekTraceEntry();
    return hw->phy.ops.read_phy_reg(hw, TNX_FIRMWARE_VERSION, LORVEX_MMD_VENDOR_1, version);
}

// ---- Reset and power

bool lorvex_check_reset_blocked(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type == lorvex_mac_V128) return false;
    if (!(lorvex_read_reg(hw, MANAGEMENT_CONTROL) & MANAGEMENT_VETO)) return false;
    lorvex_trace("MNG_VETO bit detected.\n");
    return true;
}

lorvex_status lorvex_reset_phy_generic(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->phy.type == LORVEX_PHY_UNKNOWN) {
        const lorvex_status status = lorvex_identify_phy_generic(hw);
        if (status != LORVEX_SUCCESS) return status;
    }
    if (hw->phy.type == LORVEX_PHY_NONE) return LORVEX_SUCCESS;
    // A reset would wake a PHY that has shut down for its heat.
    if (!hw->phy.reset_despite_overtemp && hw->phy.ops.check_overtemp(hw) == LORVEX_FAIL_TOO_HOT) {
        return LORVEX_SUCCESS;
    }
    if (lorvex_check_reset_blocked(hw)) return LORVEX_SUCCESS;

    const lorvex_status status =
        hw->phy.ops.write_phy_reg(hw, XS_CONTROL, LORVEX_MMD_PHY_XS, XS_RESET);
    if (status != LORVEX_SUCCESS) return status;
    if (!VekPoll(POLL_ORDER::PAUSE_THEN_READ, 30, 100'000, [&] { return HasLeftReset(hw); })) {
        return lorvex_fail(LORVEX_FAIL_RESET, "PHY reset polling failed to complete.\n");
    }
    VekDelayMicroseconds(2);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_reset_phy_nl(lorvex_hw* hw) {
    VekTraceEntry();
    if (lorvex_check_reset_blocked(hw)) return LORVEX_SUCCESS;

    uint16_t control = 0;  // if it cannot be read: the reset sets the other bits anyway
    (void)hw->phy.ops.read_phy_reg(hw, XS_CONTROL, LORVEX_MMD_PHY_XS, &control);
    const lorvex_status reset =
        hw->phy.ops.write_phy_reg(hw, XS_CONTROL, LORVEX_MMD_PHY_XS, control | XS_RESET);
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, 100, 10'000, [&] { return HasLeftReset(hw); })) {
        return lorvex_fail(LORVEX_FAIL_PHY, "PHY reset did not complete.");
    }

    uint16_t list = 0;
    uint16_t script = 0;
    lorvex_status status = lorvex_get_sfp_init_sequence_offsets(hw, &list, &script);
    if (status != LORVEX_SUCCESS) return status;
    uint16_t first_word = 0;
    (void)hw->eeprom.ops.read(hw, script, &first_word);
    status = PlayModuleScript(hw, script + 1, __func__);
    return reset != LORVEX_SUCCESS ? reset : status;
}

lorvex_status lorvex_tn_check_overtemp(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->device_id != VEK_DEVICE_V129_T1) return LORVEX_SUCCESS;
    uint16_t alarms = 0;
    (void)hw->phy.ops.read_phy_reg(hw, ALARMS, LORVEX_MMD_PMA_PMD, &alarms);
    if (!(alarms & ALARM_TOO_HOT)) return LORVEX_SUCCESS;
    return lorvex_fail(LORVEX_FAIL_TOO_HOT, "Device over temperature");
}

lorvex_status lorvex_set_copper_phy_power(lorvex_hw* hw, bool on) {
    VekTraceEntry();
    if (!on && lorvex_fw_passthrough_mode(hw)) return LORVEX_SUCCESS;
    uint16_t control = 0;
    const lorvex_status status =
        hw->phy.ops.read_phy_reg(hw, VENDOR_CONTROL, LORVEX_MMD_VENDOR_1, &control);
    if (status != LORVEX_SUCCESS) return status;
    if (!on && lorvex_check_reset_blocked(hw)) return LORVEX_SUCCESS;
    control = on ? control & ~VENDOR_POWER_DOWN : control | VENDOR_POWER_DOWN;
    return hw->phy.ops.write_phy_reg(hw, VENDOR_CONTROL, LORVEX_MMD_VENDOR_1, control);
}
