// The generic set-up, and starting and stopping a 10 GbE port.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// In mac.reset_flags: bus mastering did not stop, so one reset is not enough.
constexpr uint8_t LORVEX_RESET_AGAIN = 0x1;

// Every physical function's set-up starts from this one. Reads the EEPROM control register.
lorvex_status lorvex_init_ops_generic(lorvex_hw* hw);

lorvex_status lorvex_init_hw_generic(lorvex_hw* hw);
lorvex_status lorvex_start_hw_generic(lorvex_hw* hw);
// Switches the queues' rate limits and relaxed ordering off; from the V129 on.
lorvex_status lorvex_start_hw_queues(lorvex_hw* hw);
lorvex_status lorvex_stop_adapter_generic(lorvex_hw* hw);
lorvex_status lorvex_clear_hw_cntrs_generic(lorvex_hw* hw);
lorvex_status lorvex_get_mac_addr_generic(lorvex_hw* hw, uint8_t* address);

// ---- PCI Express

lorvex_status lorvex_get_bus_info_generic(lorvex_hw* hw);
void lorvex_set_bus_link_info(lorvex_hw* hw, uint16_t link_status);
void lorvex_set_lan_id_multi_port_pcie(lorvex_hw* hw);
// Overwrites the whole control register.
lorvex_status lorvex_disable_pcie_master(lorvex_hw* hw);
// Polls of 100 microseconds that outlast the function's completion time-out.
uint32_t lorvex_pcie_timeout_poll_count(lorvex_hw* hw);
uint16_t lorvex_get_pcie_msix_count_generic(lorvex_hw* hw);
