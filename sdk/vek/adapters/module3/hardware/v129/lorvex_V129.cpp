/*
 * Drives the second 10 GbE generation: it fills the operation tables, finds out what is attached,
 * and resets and starts the MAC. Most calls between these steps go through the tables, and
 * identifying a PHY or module may replace entries, so the link operations are chosen again
 * afterwards. A reset stops the adapter, identifies and sets up the module, resets the MAC,
 * restores the link mode and reloads the addresses. The PHY type, the module type and the saved
 * link registers in lorvex_hw carry state from one step to the next.
 */
#include "module3/hardware/v129/lorvex_V129.h"

#include <utility>

#include "module3/hardware/common/lorvex_addresses.h"
#include "module3/hardware/common/lorvex_bypass.h"
#include "module3/hardware/common/lorvex_data_path.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_host_interface.h"
#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/common/lorvex_mac.h"
#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/hardware/common/lorvex_pools.h"
#include "module3/hardware/common/lorvex_san.h"
#include "module3/hardware/common/lorvex_thermal.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_generations.h"
#include "module3/hardware/phy/lorvex_i2c.h"
#include "module3/hardware/phy/lorvex_module.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v129/lorvex_V129_link.h"
#include "vek/pci_ids.h"

namespace {

// Polling for both bits serves either kind of reset, whichever one was requested.
constexpr uint32_t RESET_BITS = LORVEX_CTRL_RESET | LORVEX_CTRL_LINK_RESET;
constexpr uint32_t EXTENDED_CTRL_NO_SNOOP_OFF = 1u << 16;
constexpr uint32_t REVISION_0_RX_CONTROL = 0x2F08;
constexpr uint32_t TX_QUEUE_SELECT = 0x4904;
constexpr uint32_t TX_RATE_LIMIT = 0x4984;
// Only this half of the second link register is restored from the saved copy; the lower half stays
// as the hardware has it.
constexpr BIT_FIELD CONTROL2_SETTINGS = Bits(31, 16);

constexpr uint32_t PCI_DEVICE_CONTROL_2 = 0xC8;
constexpr uint16_t COMPLETION_TIMEOUT_16_TO_55_MS = 0x5;

// Of LORVEX_PINS, where two ports have one I2C bus: pin 0 asks for it, pin 1 grants it.
constexpr uint32_t PINS_0_1_NATIVE = 1u << 17 | 1u << 16;
constexpr uint32_t PIN_1_IS_OUTPUT = 1u << 9;
constexpr uint32_t PIN_0_IS_OUTPUT = 1u << 8;
constexpr uint32_t PIN_0 = 1u << 0;

// One register carries the command, the register number and the data. Reading register 0x24 takes
// 0x12400; writing 0x31 to it takes 0x2431.
constexpr uint32_t ANALOG_CONTROL = 0x14F00;
constexpr uint32_t ANALOG_READ = 1u << 16;
constexpr BIT_FIELD ANALOG_REGISTER = Bits(15, 8);
constexpr BIT_FIELD ANALOG_DATA = Bits(7, 0);

constexpr uint16_t END_OF_SCRIPT = 0xFFFF;
constexpr uint32_t RECEIVE_ADDRESSES = 128;

struct DEVICE_MEDIA {
    uint16_t Id;
    uint32_t Media;
};

// clang-format off
constexpr DEVICE_MEDIA kMedia[] = {
    {VEK_DEVICE_V129_P1, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V129_P2, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V129_P3, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V129_P4, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V129_P5, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V129_P6, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V129_B1, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V129_F1, LORVEX_MEDIA_FIBER_FIXED},
    {VEK_DEVICE_V129_Q1, LORVEX_MEDIA_FIBER_QSFP},
    {VEK_DEVICE_V129_F2, LORVEX_MEDIA_FIBER_OTHER},
    {VEK_DEVICE_V129_T1, LORVEX_MEDIA_COPPER},
    {VEK_DEVICE_V129_T2, LORVEX_MEDIA_COPPER},
    {VEK_DEVICE_V129_K1, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V129_K2, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V129_K3, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V129_K4, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V129_K5, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V129_K6, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V129_K7, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V129_C1, LORVEX_MEDIA_CX4},
};
// clang-format on

bool HasCopperPhy(const lorvex_hw* hw) {
    // This relies on the type found by identification, so the answer can change once a PHY has
    // been identified.
    return hw->phy.type == LORVEX_PHY_TNX || hw->phy.type == LORVEX_PHY_10GBASE_T ||
           hw->phy.type == LORVEX_PHY_OTHER_COPPER;
}

// Fixed fiber does not count, as there is no module to come or go.
bool HasCage(lorvex_hw* hw) {
    const uint32_t media = hw->mac.ops.get_media_type(hw);
    return media == LORVEX_MEDIA_FIBER || media == LORVEX_MEDIA_FIBER_QSFP;
}

// The flush pushes the posted write out to the device, so that a delay started afterwards is not
// partly spent while the write is still on its way.
void WriteAndFlush(lorvex_hw* hw, uint32_t reg, uint32_t value) {
    lorvex_write_reg(hw, reg, value);
    lorvex_flush(hw);
}

// False: *offset is a word that cannot be read, as it is behind the end of the EEPROM.
bool PlayAnalogScript(lorvex_hw* hw, uint16_t* offset) {
    // The offset is advanced before each read, so it must come in pointing at the word before the
    // script: 0x100 makes 0x101 the first word played. A word goes out unchanged, with the analog
    // register in its high byte and the data in its low byte; 0x0B12 puts 0x12 into register 0x0B.
    for (uint16_t word = 0; hw->eeprom.ops.read(hw, ++*offset, &word) == LORVEX_SUCCESS;) {
        if (word == END_OF_SCRIPT) return true;
        WriteAndFlush(hw, ANALOG_CONTROL, word);
    }
    return false;
}

// A link that is up may be the firmware's, and survives the milder of the two resets.
uint32_t ChooseReset(lorvex_hw* hw) {
    uint32_t speed = LORVEX_SPEED_UNKNOWN;
    bool link_up = false;
    // When the check is skipped, link_up stays false and the link reset is chosen.
    if (!hw->reset_without_link_check) (void)hw->mac.ops.check_link(hw, &speed, &link_up, false);
    return link_up ? LORVEX_CTRL_RESET : LORVEX_CTRL_LINK_RESET;
}

bool ResetMac(lorvex_hw* hw) {
    lorvex_set_reg_bits(hw, LORVEX_CTRL, ChooseReset(hw));
    lorvex_flush(hw);
    // False means that a reset bit was still set when the tries ran out.
    return VekPoll(POLL_ORDER::PAUSE_THEN_READ, 10, 1,
                   [hw] { return !(lorvex_read_reg(hw, LORVEX_CTRL) & RESET_BITS); });
}

// `mode_in_use` has to be read before the MAC reset, since by now the register may hold another
// mode.
lorvex_status SaveOrRestoreLinkMode(lorvex_hw* hw, uint32_t mode_in_use) {
    lorvex_mac_info& mac = hw->mac;
    const uint32_t control = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    const uint32_t control2 = lorvex_allow_link_V129(hw);
    // When the current values are to be kept there is nothing to restore.
    if (lorvex_keep_autoneg_control(hw, control, control2)) return LORVEX_SUCCESS;

    // Management traffic runs at the speed that was found to work.
    if (hw->phy.dual_speed_fiber && lorvex_fw_manageability_enabled(hw)) {
        mac.saved_autoneg_control =
            PutBits(mac.saved_autoneg_control, LORVEX_V129_MODE, mode_in_use);
    }
    // The write is skipped when nothing would change, which also spares a step that can fail.
    if (control != mac.saved_autoneg_control) {
        const lorvex_status status =
            mac.ops.write_autoneg_control(hw, mac.saved_autoneg_control, false);
        if (status != LORVEX_SUCCESS) return status;
    }
    // For example, 0x1234'5678 in the register and 0xABCD'0000 saved give 0xABCD'5678.
    const uint32_t restored = PutBits(control2, CONTROL2_SETTINGS,
                                      GetBits(mac.saved_autoneg_control2, CONTROL2_SETTINGS));
    if (restored != control2) lorvex_write_reg(hw, LORVEX_V129_AUTONEG_CONTROL2, restored);
    return LORVEX_SUCCESS;
}

uint32_t ParallelLayer(uint32_t control) {
    switch (GetBits(control, LORVEX_V129_PARALLEL_PMA)) {
        case LORVEX_V129_PARALLEL_NO_PMA:
            return LORVEX_LAYER_10G_PARALLEL;
        case LORVEX_V129_PARALLEL_KX4:
            return LORVEX_LAYER_10GBASE_KX4;
        case LORVEX_V129_PARALLEL_CX4:
            return LORVEX_LAYER_10GBASE_CX4;
    }
    return LORVEX_LAYER_NONE;
}

}  // namespace

lorvex_status lorvex_init_ops_V129(lorvex_hw* hw) {
    VekTraceEntry();
    (void)lorvex_init_phy_ops_generic(hw);
    // The generic tables go in first, because the assignments below replace some of their entries.
    // The caller gets the status of this call only.
    const lorvex_status status = lorvex_init_ops_generic(hw);

    hw->phy.ops.identify_phy = lorvex_identify_phy_V129;
    hw->phy.ops.init = lorvex_init_phy_ops_V129;

    lorvex_mac_info& mac = hw->mac;
    lorvex_mac_ops& ops = mac.ops;
    ops.reset_hw = lorvex_reset_hw_V129;
    // Revision 0 needs a start sequence of its own; the others share the generic one.
    ops.start_hw = hw->revision_id != 0 ? lorvex_start_hw_V129 : lorvex_start_hw_V129_rev0;
    ops.get_media_type = lorvex_get_media_type_V129;
    ops.get_supported_physical_layer = lorvex_get_supported_physical_layer_V129;
    ops.enable_rx_dma = lorvex_enable_rx_dma_V129;
    ops.read_analog_reg8 = lorvex_read_analog_reg8_V129;
    ops.write_analog_reg8 = lorvex_write_analog_reg8_V129;
    ops.setup_sfp = lorvex_setup_sfp_modules_V129;
    ops.read_autoneg_control = lorvex_read_autoneg_control_V129;
    ops.write_autoneg_control = lorvex_write_autoneg_control_V129;
    ops.get_link_capabilities = lorvex_get_link_capabilities_V129;
    ops.enable_relaxed_ordering = lorvex_enable_relaxed_ordering_gen2;
    ops.disable_sec_rx_path = lorvex_disable_sec_rx_path_generic;
    ops.enable_sec_rx_path = lorvex_enable_sec_rx_path_generic;
    ops.get_san_mac_addr = lorvex_get_san_mac_addr_generic;
    ops.set_san_mac_addr = lorvex_set_san_mac_addr_generic;
    ops.get_device_caps = lorvex_get_device_caps_generic;
    ops.get_wwn_prefix = lorvex_get_wwn_prefix_generic;
    ops.get_fcoe_boot_status = lorvex_get_fcoe_boot_status_generic;
    ops.setup_rx_packet_buffers = lorvex_setup_rx_packet_buffers_generic;
    ops.get_thermal_sensor_data = lorvex_get_thermal_sensor_data_generic;
    ops.init_thermal_sensor_thresh = lorvex_init_thermal_sensor_thresh_generic;
    ops.get_user_priority_tc_map = lorvex_get_user_priority_tc_map_generic;
    ops.check_link = lorvex_check_mac_link_generic;
    ops.set_fw_drv_ver = lorvex_set_fw_drv_ver_generic;
    ops.set_quvix = lorvex_set_quvix_generic;
    ops.set_quvix_san_mac = lorvex_set_quvix_san_mac_generic;
    ops.clear_quvix = lorvex_clear_quvix_generic;
    ops.insert_mac_addr = lorvex_insert_mac_addr_generic;
    ops.set_vfta = lorvex_set_vfta_generic;
    ops.set_vlvf = lorvex_set_vlvf_generic;
    ops.clear_vfta = lorvex_clear_vfta_generic;
    ops.init_uta_tables = lorvex_init_uta_tables_generic;
    ops.set_mac_anti_spoofing = lorvex_set_mac_anti_spoofing_generic;
    ops.set_vlan_anti_spoofing = lorvex_set_vlan_anti_spoofing_generic;
    ops.bypass_rw = lorvex_bypass_rw_generic;
    ops.bypass_valid_rd = lorvex_bypass_valid_rd_generic;
    ops.bypass_set = lorvex_bypass_set_generic;
    ops.bypass_rd_eep = lorvex_bypass_rd_eep_generic;
    mac.rar_in_use = 1;
    // This is a first choice, made before the PHY is known. It is repeated after identification.
    lorvex_init_mac_link_ops_V129(hw);

    mac.mta_register_count = 128;
    mac.vlan_table_size = 128;
    mac.rar_entry_count = RECEIVE_ADDRESSES;
    mac.rx_buffer_kb = 512;
    mac.max_rx_queues = 128;
    mac.max_tx_queues = 128;
    mac.msix_vector_count = lorvex_get_pcie_msix_count_generic(hw);
    if (hw->device_id == VEK_DEVICE_V129_B1) mac.fixed_link_platform = true;

    hw->mbx.ops.init_params = lorvex_init_mbx_params_pf;
    hw->eeprom.ops.read = lorvex_read_eeprom_V129;
    hw->eeprom.ops.read_buffer = lorvex_read_eeprom_buffer_V129;
    hw->eeprom.ops.get_protected_blocks = lorvex_get_protected_blocks_V129;
    return status;
}

// ---- What is attached

lorvex_status lorvex_init_phy_ops_V129(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_phy_info& phy = hw->phy;
    // This device shares its I2C bus between two ports, so the pins and the arbitrated byte access
    // must be in place before identification reads the module. Pin 0 becomes an output that starts
    // low, so the bus is not requested yet, and pin 1 becomes an input.
    if (hw->device_id == VEK_DEVICE_V129_Q1) {
        phy.i2c_bus_arbitrated = true;
        lorvex_change_pins(hw, PIN_0 | PIN_1_IS_OUTPUT | PINS_0_1_NATIVE, PIN_0_IS_OUTPUT);
        phy.ops.read_i2c_byte = lorvex_read_i2c_byte_V129;
        phy.ops.write_i2c_byte = lorvex_write_i2c_byte_V129;
    }

    // A failure is kept and returned at the end. The operations are still set up, so that a reset
    // can go on with a refused module.
    const lorvex_status status = phy.ops.identify_phy(hw);
    lorvex_init_mac_link_ops_V129(hw);
    // A known module has no PHY to reset; lorvex_reset_hw_V129 tests for null before it calls.
    if (phy.module_type != LORVEX_MODULE_UNKNOWN) phy.ops.reset_phy = nullptr;
    // The media type is asked only now, because a copper PHY found above overrides what the device
    // ID says. These entries must follow the general link operations in order to stand.
    if (hw->mac.ops.get_media_type(hw) == LORVEX_MEDIA_COPPER) {
        hw->mac.ops.setup_link = lorvex_setup_copper_link_V129;
        hw->mac.ops.get_link_capabilities = lorvex_get_copper_link_capabilities_generic;
    }
    if (phy.type == LORVEX_PHY_TNX) {
        phy.ops.setup_phy_link = lorvex_setup_phy_link_tnx;
        phy.ops.check_phy_link = lorvex_check_phy_link_tnx;
        phy.ops.get_phy_firmware_version = lorvex_get_phy_firmware_version_tnx;
    } else if (phy.type == LORVEX_PHY_10GBASE_T) {
        phy.ops.get_phy_firmware_version = lorvex_get_phy_firmware_version_generic;
    }
    return status;
}

// A cage is examined directly for a module, while other devices search for a PHY first and try a
// module only if that fails. An empty cage is a success with type LORVEX_PHY_NONE, so a later call
// looks again and finds a module plugged in meanwhile.
lorvex_status lorvex_identify_phy_V129(lorvex_hw* hw) {
    VekTraceEntry();
    const bool was_empty = hw->phy.type == LORVEX_PHY_NONE;
    // The exchange stands first so that the pending request is used up even when the cage was
    // empty or the device has none.
    const bool look_into_cage =
        (std::exchange(hw->phy.module_check_pending, false) || was_empty) && HasCage(hw);
    // This quick probe spares an empty cage the full identification. It is skipped when a module
    // was known before, since its removal has to be noticed.
    if (look_into_cage && was_empty && !lorvex_module_answers(hw)) return LORVEX_SUCCESS;
    // For a cage the status starts as a failure, which leads straight to the module branch without
    // a PHY search.
    lorvex_status status =
        look_into_cage ? LORVEX_FAIL_PHY_ADDRESS : lorvex_identify_phy_generic(hw);
    if (status != LORVEX_SUCCESS) {
        // Copper has no module to fall back on, so the error stands.
        if (hw->mac.ops.get_media_type(hw) == LORVEX_MEDIA_COPPER) return status;
        status = lorvex_identify_module_generic(hw);
        // A program that died may have kept the bus, which the first look has freed.
        if (look_into_cage && status == LORVEX_FAIL_MODULE_ABSENT && lorvex_module_answers(hw)) {
            status = lorvex_identify_module_generic(hw);
        }
    }
    // Unknown is turned back into none, so that the next call treats the cage as empty and tries
    // again.
    if (hw->phy.type == LORVEX_PHY_UNKNOWN) {
        hw->phy.type = LORVEX_PHY_NONE;
        return LORVEX_SUCCESS;
    }
    // An unsupported module is reported as such whatever the last status was.
    return hw->phy.type == LORVEX_PHY_MODULE_UNSUPPORTED ? LORVEX_FAIL_MODULE_UNSUPPORTED : status;
}

// Plays the module's script from the EEPROM into the analog core, then sets the link to 10G
// serial. No module, or none that needs a script, counts as success.
lorvex_status lorvex_setup_sfp_modules_V129(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->phy.module_type == LORVEX_MODULE_UNKNOWN) return LORVEX_SUCCESS;
    // The choice of link operations may depend on the module, which may have changed since they
    // were last chosen.
    lorvex_init_mac_link_ops_V129(hw);
    hw->phy.ops.reset_phy = nullptr;

    uint16_t list = 0;
    uint16_t offset = 0;
    const lorvex_status status = lorvex_get_sfp_init_sequence_offsets(hw, &list, &offset);
    if (status == LORVEX_FAIL_MODULE_SEQUENCE_MISSING) return LORVEX_SUCCESS;
    if (status != LORVEX_SUCCESS) return status;

    // The analog core is shared with the firmware, so the lock is held for the whole script.
    if (hw->mac.ops.acquire_swfw_sync(hw, LORVEX_RESOURCE_LINK_CONTROL) != LORVEX_SUCCESS) {
        return LORVEX_FAIL_SEMAPHORE;
    }
    const bool played = PlayAnalogScript(hw, &offset);
    // The result is examined only after the release, so a failed read cannot leave the lock held.
    hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_LINK_CONTROL);
    VekDelayMilliseconds(hw->eeprom.semaphore_delay);  // the firmware's turn
    if (!played) {
        // The offset has moved along with the script and now names the word that could not be
        // read.
        return VekTraceFailure(LORVEX_FAIL_PHY, VEK_TRACE_HARDWARE_CODE,
                               "%s: eeprom read at offset %d failed\n", __func__, offset);
    }

    // The other settings come from the saved value, not from whatever the register holds now.
    const uint32_t control =
        hw->mac.saved_autoneg_control | PutBits(0u, LORVEX_V129_MODE, LORVEX_V129_MODE_10G_SERIAL);
    if (hw->mac.ops.write_autoneg_control(hw, control, false) != LORVEX_SUCCESS) {
        return lorvex_fail(LORVEX_FAIL_MODULE_SETUP, "sfp module setup not complete");
    }
    return LORVEX_SUCCESS;
}

uint32_t lorvex_get_media_type_V129(lorvex_hw* hw) {
    VekTraceEntry();
    // A copper PHY decides before the table does, since the device ID alone does not tell what was
    // found on the board.
    if (HasCopperPhy(hw)) return LORVEX_MEDIA_COPPER;
    for (const DEVICE_MEDIA& device : kMedia) {
        if (device.Id != hw->device_id) continue;
        // Asking for the media type has this side effect, and SaveOrRestoreLinkMode depends on it
        // to keep the working speed for management traffic. The flag is not cleared here.
        if (device.Media == LORVEX_MEDIA_FIBER_FIXED) hw->phy.dual_speed_fiber = true;
        return device.Media;
    }
    return LORVEX_MEDIA_UNKNOWN;
}

// The link mode narrows down the layer. Where it only says that the lane is serial or 1G, the
// plugged module decides; a copper PHY overrides the mode altogether.
uint32_t lorvex_get_supported_physical_layer_V129(lorvex_hw* hw) {
    VekTraceEntry();
    const uint32_t control = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    const uint32_t control2 = lorvex_read_confirmed_reg(hw, LORVEX_V129_AUTONEG_CONTROL2);
    (void)hw->phy.ops.identify_phy(hw);
    // This test must follow the identification, which sets the type it reads.
    if (HasCopperPhy(hw)) return lorvex_get_copper_physical_layer(hw);

    switch (GetBits(control, LORVEX_V129_MODE)) {
        case LORVEX_V129_MODE_1G:
        case LORVEX_V129_MODE_1G_NEGOTIATED:
            return control & LORVEX_V129_1G_PMA_KX_BX
                       ? LORVEX_LAYER_1000BASE_KX | LORVEX_LAYER_1000BASE_BX
                       : lorvex_get_supported_phy_sfp_layer_generic(hw);
        case LORVEX_V129_MODE_10G_PARALLEL:
            return ParallelLayer(control);
        case LORVEX_V129_MODE_10G_SERIAL:
            return GetBits(control2, LORVEX_V129_SERIAL_PMA) == LORVEX_V129_SERIAL_KR
                       ? LORVEX_LAYER_10GBASE_KR
                       : lorvex_get_supported_phy_sfp_layer_generic(hw);
        case LORVEX_V129_MODE_BACKPLANE:
        // Each enabled technology adds its layer: KX and KR together give both, and none gives 0.
        case LORVEX_V129_MODE_BACKPLANE_1G:
            return (control & LORVEX_V129_KX ? LORVEX_LAYER_1000BASE_KX : 0) |
                   (control & LORVEX_V129_KX4 ? LORVEX_LAYER_10GBASE_KX4 : 0) |
                   (control & LORVEX_V129_KR ? LORVEX_LAYER_10GBASE_KR : 0);
    }
    return LORVEX_LAYER_NONE;
}

// ---- Reset and start

void lorvex_load_addresses_after_reset(lorvex_hw* hw) {
    lorvex_mac_info& mac = hw->mac;
    (void)mac.ops.get_mac_addr(hw, mac.perm_addr);
    // The count is set anew because the previous reset may have given the last entry to the SAN
    // address. Otherwise it would shrink with each reset: 128, 127, 126.
    mac.rar_entry_count = RECEIVE_ADDRESSES;
    (void)mac.ops.init_rx_addrs(hw);
    (void)mac.ops.get_san_mac_addr(hw, mac.san_addr);
    if (lorvex_validate_mac_addr(mac.san_addr) == LORVEX_SUCCESS) {
        // The SAN address takes the last entry, 127, and the count then drops to 127 so that
        // ordinary addresses cannot claim it. Without a valid SAN address all 128 remain
        // available.
        mac.san_rar_index = mac.rar_entry_count - 1;
        (void)mac.ops.set_rar(hw, mac.san_rar_index, mac.san_addr, 0, LORVEX_ADDRESS_VALID);
        (void)mac.ops.clear_quvix(hw, mac.san_rar_index, LORVEX_ALL_POOLS);
        mac.rar_entry_count--;
    }
    (void)mac.ops.get_wwn_prefix(hw, &mac.wwnn_prefix, &mac.wwpn_prefix);
}

lorvex_status lorvex_reset_hw_V129(lorvex_hw* hw) {
    VekTraceEntry();
    // A device that did not stop may still be accessing memory, so nothing is reset after a
    // failure here.
    lorvex_status status = hw->mac.ops.stop_adapter(hw);
    if (status != LORVEX_SUCCESS) return status;
    lorvex_flush_pending_transactions(hw);

    // A failure is remembered but does not end the reset: with an unsupported module the MAC is
    // still reset and its addresses loaded, and the caller learns of the module at the end.
    status = hw->phy.ops.init(hw);
    // The setup runs once for each request, and its status replaces that of the identification.
    if (hw->phy.module_setup_pending) {
        status = hw->mac.ops.setup_sfp(hw);
        hw->phy.module_setup_pending = false;
    }
    if (hw->phy.ops.reset_phy != nullptr) (void)hw->phy.ops.reset_phy(hw);
    // This must be read before the reset, which may change the mode.
    const uint32_t mode = GetBits(lorvex_read_reg(hw, LORVEX_AUTONEG_CONTROL), LORVEX_V129_MODE);

    // The flag asks for one more pass. It is cleared in each pass, so the loop ends after the
    // second unless something sets it again.
    for (bool again = true; again;) {
        // A time-out is recorded and the sequence continues, so the addresses are loaded even
        // after a failed reset.
        if (!ResetMac(hw)) {
            status = lorvex_fail(LORVEX_FAIL_RESET, "Reset polling failed to complete.");
        }
        VekDelayMilliseconds(50);
        again = hw->mac.reset_flags & LORVEX_RESET_AGAIN;
        hw->mac.reset_flags &= ~LORVEX_RESET_AGAIN;
    }

    const lorvex_status restored = SaveOrRestoreLinkMode(hw, mode);
    // This is the one failure after the reset that returns early: the addresses are not reloaded,
    // and an earlier status is lost.
    if (restored != LORVEX_SUCCESS) return restored;
    lorvex_load_addresses_after_reset(hw);
    return status;
}

lorvex_status lorvex_start_hw_V129(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_status status = lorvex_start_hw_generic(hw);
    if (status == LORVEX_SUCCESS) status = lorvex_start_hw_queues(hw);
    // The lasers are to be cycled only after a start that succeeded in full.
    if (status == LORVEX_SUCCESS) hw->mac.laser_flap_pending = true;
    return status;
}

// Does the whole start by itself, without the generic sequence. The results of the preparatory
// steps are ignored and the start reports success.
lorvex_status lorvex_start_hw_V129_rev0(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_mac_ops& ops = hw->mac.ops;
    hw->phy.media_type = ops.get_media_type(hw);
    (void)hw->phy.ops.identify_phy(hw);
    (void)ops.init_rx_addrs(hw);
    (void)ops.clear_vfta(hw);
    (void)ops.clear_hw_cntrs(hw);

    lorvex_set_reg_bits(hw, LORVEX_EXTENDED_CTRL, EXTENDED_CTRL_NO_SNOOP_OFF);
    lorvex_flush(hw);
    WriteAndFlush(hw, REVISION_0_RX_CONTROL, 0);
    for (uint32_t queue = 0; queue < hw->mac.max_tx_queues; ++queue) {
        // The limit register acts on the queue selected here, so the two writes belong together
        // and nothing may select another queue in between.
        lorvex_write_reg(hw, TX_QUEUE_SELECT, queue);
        lorvex_write_reg(hw, TX_RATE_LIMIT, 0);
    }
    // One flush covers all the queues, as the writes reach the device in order.
    lorvex_flush(hw);
    // The old value is read and merged so that the other settings in this configuration word
    // survive.
    lorvex_write_pci_cfg(
        hw, PCI_DEVICE_CONTROL_2,
        lorvex_read_pci_cfg(hw, PCI_DEVICE_CONTROL_2) | COMPLETION_TIMEOUT_16_TO_55_MS);
    hw->adapter_stopped = false;
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_enable_rx_dma_V129(lorvex_hw* hw, uint32_t receive_control) {
    VekTraceEntry();
    // No frame may be on its way through the security block while the switch moves.
    (void)hw->mac.ops.disable_sec_rx_path(hw);
    // Only the enable bit of the argument matters; other bits are not passed on to the hardware.
    if (receive_control & LORVEX_RX_CONTROL_ENABLE) {
        lorvex_enable_rx(hw);
    } else {
        lorvex_disable_rx(hw);
    }
    (void)hw->mac.ops.enable_sec_rx_path(hw);
    // By now the security path has been opened again in both cases, whether receiving was switched
    // on or off.
    return LORVEX_SUCCESS;
}

// ---- The analog core

lorvex_status lorvex_read_analog_reg8_V129(lorvex_hw* hw, uint32_t reg, uint8_t* value) {
    VekTraceEntry();
    // The register number must fit in eight bits: 0x100 shifted left by eight would land on the
    // read bit.
    WriteAndFlush(hw, ANALOG_CONTROL, reg << ANALOG_REGISTER.Low | ANALOG_READ);
    // The core needs this time to fetch the byte; read sooner, the low bits might not hold it yet.
    VekDelayMicroseconds(10);
    *value = GetBits(lorvex_read_confirmed_reg(hw, ANALOG_CONTROL), ANALOG_DATA);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_analog_reg8_V129(lorvex_hw* hw, uint32_t reg, uint8_t value) {
    VekTraceEntry();
    // The read bit stays clear, which makes this a write. The same eight-bit limit applies, as a
    // larger number would turn it into a read.
    WriteAndFlush(hw, ANALOG_CONTROL, reg << ANALOG_REGISTER.Low | value);
    // The pause lets the core take the value before the next access reuses the same register.
    VekDelayMicroseconds(10);
    return LORVEX_SUCCESS;
}
