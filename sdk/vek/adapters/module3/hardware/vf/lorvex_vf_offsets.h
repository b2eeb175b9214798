// Where the registers of a virtual function lie in its port's register space.
#pragma once
#include <cstdint>

constexpr uint32_t LORVEX_VF_QUEUES = 4;

// Any other offset comes back unchanged; so do those that all functions share, such as the status.
uint32_t lorvex_get_pf_reg_offset_vf(uint32_t reg, uint32_t vf);
