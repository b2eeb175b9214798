// What a 1 GbE virtual function can ask of its port beyond the operations of dovra_api.h.
// It has neither PHY nor NVM. Requests work once its reset has made contact with the port.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

uint32_t dovra_hash_mc_addr_vf(dovra_hw* hw, const uint8_t* address);
// These three succeed whatever the port answers.
dovra_status dovra_vf_send_and_read_ack(dovra_hw* hw, const uint32_t* message, uint16_t size);
dovra_status dovra_vf_set_vlan(dovra_hw* hw, uint16_t vlan_id, bool add);
dovra_status dovra_vf_set_max_frame(dovra_hw* hw, uint16_t size);
// `mode` is 0 (off) to 3. DOVRA_FAIL_MAC_INIT for another one and when the port refuses.
dovra_status dovra_vf_set_promiscuous(dovra_hw* hw, uint32_t mode);
