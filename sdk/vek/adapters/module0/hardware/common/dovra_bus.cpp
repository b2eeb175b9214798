#include "module0/hardware/common/dovra_bus.h"

#include <algorithm>

#include "module0/hardware/common/dovra_glue.h"

namespace {

constexpr uint32_t CONFIG_HEADER_TYPE = 0x0E;
constexpr uint16_t HEADER_TYPE_MULTI_FUNCTION = 0x80;
constexpr uint32_t CONFIG_PCIX_COMMAND = 0xE6;
constexpr BIT_FIELD PCIX_COMMAND_BURST = Bits(3, 2);  // 512 bytes << n
constexpr uint32_t CONFIG_PCIX_STATUS_HIGH = 0xEA;
constexpr BIT_FIELD PCIX_STATUS_LARGEST_BURST = Bits(6, 5);
constexpr uint16_t PCIX_BURST_2048 = 2;

constexpr uint32_t PCIE_LINK_STATUS = 0x12;  // in the capability

constexpr dovra_bus_speed kPcixSpeeds[] = {dovra_speed_66_mhz, dovra_speed_100_mhz,
                                           dovra_speed_133_mhz, dovra_speed_reserved};

constexpr uint32_t kMasterReads = 800;
constexpr uint32_t kMasterPauseUs = 100;

uint16_t FunctionOf(dovra_hw* hw) {
    return GetBits(dovra_read_reg(hw, DOVRA_STATUS), DOVRA_STATUS_FUNCTION);
}

}  // namespace

dovra_status dovra_get_bus_info_pci_generic(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t status = dovra_read_reg(hw, DOVRA_STATUS);
    if (status & DOVRA_STATUS_PCIX) {
        hw->bus.type = dovra_bus_pci_x;
        hw->bus.speed = kPcixSpeeds[GetBits(status, DOVRA_STATUS_PCIX_SPEED)];
    } else {
        hw->bus.type = dovra_bus_pci;
        hw->bus.speed = status & DOVRA_STATUS_PCI_66_MHZ ? dovra_speed_66_mhz : dovra_speed_33_mhz;
    }
    hw->bus.width = status & DOVRA_STATUS_BUS_64_BITS ? dovra_width_64_bits : dovra_width_32_bits;
    hw->mac.ops.set_lan_id(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_bus_info_pcie_generic(dovra_hw* hw) {
    VekTraceEntry();
    hw->bus.type = dovra_bus_pci_express;
    uint16_t link_status = 0;
    if (dovra_read_pcie_cap_reg(hw, PCIE_LINK_STATUS, &link_status) != DOVRA_SUCCESS) {
        hw->bus.speed = dovra_speed_unknown;
        hw->bus.width = dovra_width_unknown;
    }
    hw->mac.ops.set_lan_id(hw);
    return DOVRA_SUCCESS;
}

void dovra_set_lan_id_multi_port_pcie(dovra_hw* hw) {
    VekTraceEntry();
    hw->bus.func = FunctionOf(hw);
}

void dovra_set_lan_id_multi_port_pci(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t header_type = 0;
    dovra_read_pci_cfg(hw, CONFIG_HEADER_TYPE, &header_type);
    hw->bus.func = header_type & HEADER_TYPE_MULTI_FUNCTION ? FunctionOf(hw) : 0;
}

void dovra_set_lan_id_single_port(dovra_hw* hw) {
    VekTraceEntry();
    hw->bus.func = 0;
}

void dovra_set_pcie_no_snoop_generic(dovra_hw* hw, uint32_t bits) {
    VekTraceEntry();
    if (hw->bus.type != dovra_bus_pci_express || bits == 0) return;
    const uint32_t control = dovra_read_reg(hw, DOVRA_PCIE_CONTROL);
    dovra_write_reg(hw, DOVRA_PCIE_CONTROL,
                    PutBits(control, DOVRA_PCIE_CONTROL_NO_SNOOP, 0) | bits);
}

dovra_status dovra_enable_pcie_master_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->bus.type == dovra_bus_pci_express)
        dovra_clear_reg_bits(hw, DOVRA_CTRL, DOVRA_CTRL_MASTER_DISABLE);
    return DOVRA_SUCCESS;
}

dovra_status dovra_disable_pcie_master_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->bus.type != dovra_bus_pci_express) return DOVRA_SUCCESS;
    dovra_set_reg_bits(hw, DOVRA_CTRL, DOVRA_CTRL_MASTER_DISABLE);
    const bool stopped = VekPoll(
        POLL_ORDER::PAUSE_BETWEEN_READS, kMasterReads, kMasterPauseUs,
        [&] { return (dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_MASTER_ENABLED) == 0; });
    return stopped ? DOVRA_SUCCESS
                   : dovra_fail(DOVRA_FAIL_MASTER_PENDING, "Master requests are pending.");
}

void dovra_pcix_mmrbc_workaround_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->bus.type != dovra_bus_pci_x) return;
    uint16_t command = 0;
    uint16_t status = 0;
    dovra_read_pci_cfg(hw, CONFIG_PCIX_COMMAND, &command);
    dovra_read_pci_cfg(hw, CONFIG_PCIX_STATUS_HIGH, &status);
    const uint16_t largest = std::min(GetBits(status, PCIX_STATUS_LARGEST_BURST), PCIX_BURST_2048);
    if (GetBits(command, PCIX_COMMAND_BURST) <= largest) return;
    command = PutBits(command, PCIX_COMMAND_BURST, largest);
    (void)dovra_write_pci_cfg(hw, CONFIG_PCIX_COMMAND, &command);
}
