/*
 * Fills the operation tables through which the rest of the driver reaches this copper generation,
 * and implements the operations that differ from the generic ones. Initialisation runs the generic
 * setup first and then replaces entries. Reset stops the adapter, repeats the MAC reset while one
 * is requested, and notes whether the firmware subsystem is valid; the thermal functions refuse to
 * work until that note is set. Starting and stopping an LED blink share the bits that force the
 * link indication. The PCI Express fixup stands apart and is not put in any table here.
 */
#include "module3/hardware/v344/lorvex_V344.h"

#include "module3/hardware/common/lorvex_bypass.h"
#include "module3/hardware/common/lorvex_data_path.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_host_interface.h"
#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/common/lorvex_mac.h"
#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/hardware/common/lorvex_pools.h"
#include "module3/hardware/common/lorvex_san.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_generations.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v129/lorvex_V129.h"
#include "module3/hardware/v344/lorvex_V344_eeprom.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t MAC_CONTROL = 0x4330;
// Blink start sets these bits together and blink stop clears them together.
constexpr uint32_t MAC_CONTROL_FORCE_LINK = 0x7'0001;

constexpr uint32_t FIRMWARE_SUBSYSTEM_VALID = 1u << 0;  // of mac_regs->firmware_status
constexpr uint32_t STATUS_SECOND_PORT = 1u << 2;

// Of the PHY's first vendor device.
constexpr uint32_t THERMAL_CAUTION = 0xC421;
constexpr uint32_t THERMAL_MAXIMUM = 0xC423;
constexpr uint32_t THERMAL_VALUE = 0xC820;
// Whole degrees sit in the high byte and the low byte is dropped, so a register value of 0x4B80
// reads as 75.
constexpr BIT_FIELD THERMAL_DEGREES = Bits(15, 8);

constexpr uint32_t PCIE_CONTROL = 0x11000;
constexpr uint32_t PCIE_CONTROL_CAPABILITY_VERSION_2 = 1u << 18;
constexpr uint32_t PCIE_CONTROL_RESEND = 1u << 16;
constexpr BIT_FIELD PCIE_CONTROL_TIMEOUT = Bits(15, 12);
constexpr uint32_t PCI_DEVICE_CONTROL_2 = 0xC8;
constexpr uint16_t PCI_DEVICE_CONTROL_2_TIMEOUT_16_MS = 0x5;

// Used both for the size reported in mac.rx_buffer_kb and for the register written after a reset,
// so the two agree.
constexpr uint32_t RX_BUFFER_KB = 384;

void InstallEepromOperations(lorvex_eeprom_ops* ops) {
    ops->init_params = lorvex_init_eeprom_params_V344;
    ops->read = lorvex_read_eerd_V344;
    ops->read_buffer = lorvex_read_eerd_buffer_V344;
    ops->write = lorvex_write_eewr_V344;
    ops->write_buffer = lorvex_write_eewr_buffer_V344;
    ops->validate_checksum = lorvex_validate_eeprom_checksum_V344;
    ops->update_checksum = lorvex_update_eeprom_checksum_V344;
    ops->calc_checksum = lorvex_calc_eeprom_checksum_V344;
    ops->get_protected_blocks = lorvex_get_protected_blocks_V344;
}

void InstallMacOperations(lorvex_mac_ops* ops) {
    ops->reset_hw = lorvex_reset_hw_V344;
    ops->start_hw = lorvex_start_hw_V344;
    ops->get_media_type = lorvex_get_media_type_V344;
    ops->get_supported_physical_layer = lorvex_get_supported_physical_layer_V344;
    ops->acquire_swfw_sync = lorvex_acquire_swfw_sync_V344;
    ops->release_swfw_sync = lorvex_release_swfw_sync_V344;
    ops->init_swfw_sync = lorvex_init_swfw_sync_V344;
    ops->get_link_capabilities = lorvex_get_link_capabilities_V344;
    ops->blink_led_start = lorvex_blink_led_start_V344;
    ops->blink_led_stop = lorvex_blink_led_stop_V344;
    ops->get_thermal_sensor_data = lorvex_get_thermal_sensor_data_V344;
    ops->init_thermal_sensor_thresh = lorvex_init_thermal_sensor_thresh_V344;
    // No analog registers are offered here. Code that calls these two through the table has to
    // test for null first.
    ops->read_analog_reg8 = nullptr;
    ops->write_analog_reg8 = nullptr;

    ops->enable_relaxed_ordering = lorvex_enable_relaxed_ordering_gen2;
    ops->get_san_mac_addr = lorvex_get_san_mac_addr_generic;
    ops->set_san_mac_addr = lorvex_set_san_mac_addr_generic;
    ops->get_device_caps = lorvex_get_device_caps_generic;
    ops->get_wwn_prefix = lorvex_get_wwn_prefix_generic;
    ops->get_fcoe_boot_status = lorvex_get_fcoe_boot_status_generic;
    ops->disable_sec_rx_path = lorvex_disable_sec_rx_path_generic;
    ops->enable_sec_rx_path = lorvex_enable_sec_rx_path_generic;
    ops->setup_rx_packet_buffers = lorvex_setup_rx_packet_buffers_generic;
    ops->get_user_priority_tc_map = lorvex_get_user_priority_tc_map_generic;
    ops->check_link = lorvex_check_mac_link_generic;
    ops->set_fw_drv_ver = lorvex_set_fw_drv_ver_generic;

    ops->set_quvix = lorvex_set_quvix_generic;
    ops->set_quvix_san_mac = lorvex_set_quvix_san_mac_generic;
    ops->clear_quvix = lorvex_clear_quvix_generic;
    ops->insert_mac_addr = lorvex_insert_mac_addr_generic;
    ops->set_vfta = lorvex_set_vfta_generic;
    ops->set_vlvf = lorvex_set_vlvf_generic;
    ops->clear_vfta = lorvex_clear_vfta_generic;
    ops->init_uta_tables = lorvex_init_uta_tables_generic;
    ops->set_mac_anti_spoofing = lorvex_set_mac_anti_spoofing_generic;
    ops->set_vlan_anti_spoofing = lorvex_set_vlan_anti_spoofing_generic;

    ops->bypass_rw = lorvex_bypass_rw_generic;
    ops->bypass_valid_rd = lorvex_bypass_valid_rd_generic;
    ops->bypass_set = lorvex_bypass_set_generic;
    ops->bypass_rd_eep = lorvex_bypass_rd_eep_generic;
}

// Each LED owns one byte of the register, so index 2 is shifted by 16. Both the mode and the blink
// bits of that byte are cleared before the new value goes in, which means the old mode is not
// kept; the other LEDs are left as they were. The index is not checked here: callers compare it
// with LORVEX_LED_COUNT first, since too large a shift would be undefined.
void SetLed(lorvex_hw* hw, uint32_t index, uint32_t mode_and_blink) {
    const uint32_t others = lorvex_read_reg(hw, LORVEX_LED_CONTROL) &
                            ~((LORVEX_LED_MODE | LORVEX_LED_BLINK) << 8 * index);
    lorvex_write_reg(hw, LORVEX_LED_CONTROL, others | mode_and_blink << 8 * index);
}

// Relies on the order of the MAC types, so later generations pass the first test. A second port
// gets LORVEX_NOT_IMPLEMENTED even when the firmware is valid, because the port is tested before
// the firmware flag. That flag is set by the reset, so calling this earlier reports a missing
// subsystem.
lorvex_status CheckThermalSensor(lorvex_hw* hw) {
    if (hw->mac.type < lorvex_mac_V344 ||
        (lorvex_read_reg(hw, LORVEX_STATUS) & STATUS_SECOND_PORT) != 0) {
        return LORVEX_NOT_IMPLEMENTED;
    }
    return hw->mac.fw_subsystem_valid ? LORVEX_SUCCESS : LORVEX_FAIL_NO_FIRMWARE_SUBSYSTEM;
}

// On a failed read *degrees keeps its old value.
lorvex_status ReadDegrees(lorvex_hw* hw, uint32_t reg, uint8_t* degrees) {
    uint16_t value = 0;
    const lorvex_status status = lorvex_read_phy_reg(hw, reg, LORVEX_MMD_VENDOR_1, &value);
    if (status == LORVEX_SUCCESS) *degrees = static_cast<uint8_t>(GetBits(value, THERMAL_DEGREES));
    return status;
}

}  // namespace

lorvex_status lorvex_init_ops_V344(lorvex_hw* hw) {
    VekTraceEntry();
    (void)lorvex_init_phy_ops_generic(hw);
    // The generic setup has to stay ahead of the assignments below, or its defaults could replace
    // them. Its status is kept and returned at the end, and the tables are filled even if it
    // failed.
    const lorvex_status status = lorvex_init_ops_generic(hw);
    lorvex_mac_info& mac = hw->mac;
    // Must come before the setup_link choice below, which depends on it.
    if (hw->device_id == VEK_DEVICE_V344_B1) mac.fixed_link_platform = true;

    InstallEepromOperations(&hw->eeprom.ops);
    hw->phy.ops.init = lorvex_init_phy_ops_generic;
    hw->phy.ops.reset_phy = nullptr;
    hw->phy.ops.set_phy_power = lorvex_set_copper_phy_power;
    InstallMacOperations(&mac.ops);
    // On a fixed link platform the entry stays as the generic setup left it.
    if (!mac.fixed_link_platform) mac.ops.setup_link = lorvex_setup_mac_link_V344;
    mac.rar_in_use = 1;

    mac.mta_register_count = 128;
    mac.vlan_table_size = 128;
    mac.rar_entry_count = 128;
    mac.rx_buffer_kb = RX_BUFFER_KB;
    mac.max_rx_queues = 128;
    mac.max_tx_queues = 128;
    mac.msix_vector_count = lorvex_get_pcie_msix_count_generic(hw);
    hw->mbx.ops.init_params = lorvex_init_mbx_params_pf;
    return status;
}

// Waits for both reset bits whichever one was requested, and returns false if either is still set
// after the last read. The flush pushes the write out to the device, so that the polling does not
// start ahead of it.
bool lorvex_request_mac_reset(lorvex_hw* hw, uint32_t bit) {
    lorvex_set_reg_bits(hw, LORVEX_CTRL, bit);
    lorvex_flush(hw);
    return VekPoll(POLL_ORDER::PAUSE_THEN_READ, 10, 1, [&] {
        return !(lorvex_read_reg(hw, LORVEX_CTRL) & (LORVEX_CTRL_RESET | LORVEX_CTRL_LINK_RESET));
    });
}

// Reading the flag also clears it, which is what lets the reset loop end.
bool lorvex_take_reset_request(lorvex_hw* hw) {
    const bool requested = hw->mac.reset_flags & LORVEX_RESET_AGAIN;
    hw->mac.reset_flags &= ~LORVEX_RESET_AGAIN;
    return requested;
}

// A failure to stop the adapter ends the call before anything is reset. A reset that times out
// does not: the remaining steps still run, and the error is returned even if a later round
// succeeds.
lorvex_status lorvex_reset_hw_V344(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_status status = hw->mac.ops.stop_adapter(hw);
    if (status != LORVEX_SUCCESS) return status;
    lorvex_flush_pending_transactions(hw);

    // A request that is pending on entry leads to two rounds: the first uses it up and the second
    // finds none. Each round waits at least 100 ms, or 1.1 seconds on a fixed link platform.
    do {
        const bool done = lorvex_request_mac_reset(hw, LORVEX_CTRL_RESET);
        if (hw->mac.fixed_link_platform) VekDelayMilliseconds(1000);
        if (!done) status = lorvex_fail(LORVEX_FAIL_RESET, "Reset polling failed to complete.\n");
        VekDelayMilliseconds(100);
    } while (lorvex_take_reset_request(hw));

    // 384 KB is 0x60000 bytes. Written after the last round, so no reset in this call can undo it.
    lorvex_write_reg(hw, LORVEX_RX_BUFFER_SIZE(0), RX_BUFFER_KB * 1024);
    lorvex_load_addresses_after_reset(hw);
    // The flag is only ever raised here. If the bit is clear, an earlier true value stays.
    if (lorvex_read_reg(hw, hw->mac_regs->firmware_status) & FIRMWARE_SUBSYSTEM_VALID) {
        hw->mac.fw_subsystem_valid = true;
    }
    return status;
}

lorvex_status lorvex_start_hw_V344(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_status status = lorvex_start_hw_generic(hw);
    // The queues are started only after the generic start has succeeded.
    return status != LORVEX_SUCCESS ? status : lorvex_start_hw_queues(hw);
}

uint32_t lorvex_get_media_type_V344(lorvex_hw* hw) { return LORVEX_MEDIA_COPPER; }

uint32_t lorvex_get_supported_physical_layer_V344(lorvex_hw* hw) {
    VekTraceEntry();
    return lorvex_get_copper_physical_layer(hw);
}

lorvex_status lorvex_get_link_capabilities_V344(lorvex_hw* hw, uint32_t* speeds, bool* autoneg) {
    VekTraceEntry();
    // A fixed link is described by constants, without asking the PHY.
    if (hw->mac.fixed_link_platform) {
        *speeds = LORVEX_SPEED_1G;
        *autoneg = false;
    } else {
        (void)lorvex_get_copper_link_capabilities_generic(hw, speeds, autoneg);
    }
    return LORVEX_SUCCESS;
}

// Only the PHY is told about the speeds, so the PHY operations must have been filled in before.
lorvex_status lorvex_setup_mac_link_V344(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    return hw->phy.ops.setup_phy_link_speed(hw, speeds, wait);
}

lorvex_status lorvex_blink_led_start_V344(lorvex_hw* hw, uint32_t index) {
    VekTraceEntry();
    if (index >= LORVEX_LED_COUNT) return LORVEX_FAIL_RANGE;
    // The status of check_link is ignored. With these starting values, a call that fills in
    // nothing counts as no link, and the indication is then forced.
    uint32_t speed = 0;
    bool link_up = false;
    (void)hw->mac.ops.check_link(hw, &speed, &link_up, false);
    if (!link_up) lorvex_set_reg_bits(hw, MAC_CONTROL, MAC_CONTROL_FORCE_LINK);
    SetLed(hw, index, LORVEX_LED_BLINK);
    lorvex_flush(hw);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_blink_led_stop_V344(lorvex_hw* hw, uint32_t index) {
    VekTraceEntry();
    if (index >= LORVEX_LED_COUNT) return LORVEX_FAIL_RANGE;
    // Link activity is restored whatever mode the LED had before blinking, as the start does not
    // save it.
    SetLed(hw, index, LORVEX_LED_MODE_LINK_ACTIVITY);
    lorvex_clear_reg_bits(hw, MAC_CONTROL, MAC_CONTROL_FORCE_LINK);
    lorvex_flush(hw);
    return LORVEX_SUCCESS;
}

// The stored temperature changes only when the check and the PHY read both succeed; otherwise the
// last reading stays.
lorvex_status lorvex_get_thermal_sensor_data_V344(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_status status = CheckThermalSensor(hw);
    if (status != LORVEX_SUCCESS) return status;
    return ReadDegrees(hw, THERMAL_VALUE, &hw->mac.thermal_sensor_data.sensor[0].temperature);
}

lorvex_status lorvex_init_thermal_sensor_thresh_V344(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_status status = CheckThermalSensor(hw);
    if (status != LORVEX_SUCCESS) return status;
    // Cleared before the PHY is read, so stale limits do not survive a failed read. An earlier
    // temperature is lost as well.
    hw->mac.thermal_sensor_data = {};
    uint8_t caution = 0;
    uint8_t maximum = 0;
    status = ReadDegrees(hw, THERMAL_CAUTION, &caution);
    if (status == LORVEX_SUCCESS) status = ReadDegrees(hw, THERMAL_MAXIMUM, &maximum);
    // The entry is filled only once both limits are known, so a failure of either read leaves it
    // all zero.
    if (status == LORVEX_SUCCESS) hw->mac.thermal_sensor_data.sensor[0] = {1, 0, caution, maximum};
    return status;
}

// A time-out that is already set is kept, but the resend bit is cleared in every case. With
// control 0x50000 the time-out is 0 and bit 18 is set, so PCI configuration space gets the
// time-out and 0x40000 is written back. With 0x10000 bit 18 is clear, so the field itself becomes
// 1 and 0x1000 is written.
void lorvex_pcie_control_fixup_V128(lorvex_hw* hw) {
    uint32_t control = lorvex_read_reg(hw, PCIE_CONTROL);
    if (GetBits(control, PCIE_CONTROL_TIMEOUT) == 0) {
        if (control & PCIE_CONTROL_CAPABILITY_VERSION_2) {
            const uint16_t word = lorvex_read_pci_cfg(hw, PCI_DEVICE_CONTROL_2);
            // The OR keeps the other settings of this word.
            lorvex_write_pci_cfg(hw, PCI_DEVICE_CONTROL_2,
                                 word | PCI_DEVICE_CONTROL_2_TIMEOUT_16_MS);
        } else {
            control = PutBits(control, PCIE_CONTROL_TIMEOUT, 1);
        }
    }
    lorvex_write_reg(hw, PCIE_CONTROL, control & ~PCIE_CONTROL_RESEND);
}
