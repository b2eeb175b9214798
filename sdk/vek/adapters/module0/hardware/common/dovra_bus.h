// A 1 GbE controller on its bus: PCI, PCI-X or PCI Express.
// The routines for one kind do nothing, and succeed, while bus.type is another.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

dovra_status dovra_get_bus_info_pci_generic(dovra_hw* hw);
dovra_status dovra_get_bus_info_pcie_generic(dovra_hw* hw);  // speed and width stay unknown
void dovra_set_lan_id_multi_port_pcie(dovra_hw* hw);
void dovra_set_lan_id_multi_port_pci(dovra_hw* hw);
void dovra_set_lan_id_single_port(dovra_hw* hw);

void dovra_set_pcie_no_snoop_generic(dovra_hw* hw, uint32_t bits);  // 0 changes nothing
dovra_status dovra_enable_pcie_master_generic(dovra_hw* hw);
dovra_status dovra_disable_pcie_master_generic(dovra_hw* hw);
// Lowers the read burst size to what the controller says it can take, and to 2048 bytes at most.
void dovra_pcix_mmrbc_workaround_generic(dovra_hw* hw);
