// The resources that the two ports of a K390 share with its firmware, and the registers behind
// them. A resource that is not to be had gives DOVRA_FAIL_SWFW_SYNC, and no register is touched.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"
#include "vek/registers.h"

constexpr uint16_t K390_RESOURCE_NVM = 0x1;
constexpr uint16_t K390_RESOURCE_PHY_0 = 0x2;
constexpr uint16_t K390_RESOURCE_PHY_1 = 0x4;
constexpr uint16_t K390_RESOURCE_MAC_CSR = 0x8;

// The registers of the interconnect between MAC and PHY.
constexpr uint32_t K390_VLSK_FIFO = 0;
constexpr uint16_t K390_VLSK_FIFO_BYPASS = 0x0808;
constexpr uint32_t K390_VLSK_IN_BAND = 2;
constexpr uint16_t K390_VLSK_IN_BAND_NO_PADDING = 0x0010;
constexpr uint32_t K390_VLSK_TIMEOUTS = 4;
constexpr uint32_t K390_VLSK_PARAMETERS = 9;
constexpr uint16_t K390_VLSK_PARAMETERS_NO_FAR_LOOPBACK = 0x0200;
constexpr uint16_t K390_VLSK_PARAMETERS_MOST_POLLS = 0x003F;
constexpr uint32_t K390_VLSK_HALF_DUPLEX = 16;
constexpr uint32_t K390_VLSK_MODE = 31;
constexpr uint16_t K390_VLSK_MODE_ELECTRICAL_IDLE = 0x2000;
constexpr BIT_FIELD K390_VLSK_MODE_MDIO = Bits(3, 2);
constexpr uint16_t K390_VLSK_MDIO_IN_BAND = 1;  // page selects are reliable

dovra_status dovra_acquire_swfw_sync_k390(dovra_hw* hw, uint16_t mask);
// The bits stay set when the hardware semaphore cannot be had in ten attempts.
void dovra_release_swfw_sync_k390(dovra_hw* hw, uint16_t mask);
dovra_status dovra_acquire_phy_k390(dovra_hw* hw);
void dovra_release_phy_k390(dovra_hw* hw);
dovra_status dovra_acquire_mac_csr_k390(dovra_hw* hw);
void dovra_release_mac_csr_k390(dovra_hw* hw);

// Only the low five bits of `offset` count.
dovra_status dovra_read_vlsk_reg_k390(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_vlsk_reg_k390(dovra_hw* hw, uint32_t offset, uint16_t value);
// A read and, if that succeeds, a write.
dovra_status dovra_set_vlsk_bits_k390(dovra_hw* hw, uint32_t offset, uint16_t bits);

// `offset` is page << 5 | register.
dovra_status dovra_read_phy_reg_k273_k390(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_write_phy_reg_k273_k390(dovra_hw* hw, uint32_t offset, uint16_t value);
