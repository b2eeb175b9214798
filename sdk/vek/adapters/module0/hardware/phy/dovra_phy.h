// Which PHY a port has, and the defaults of the PHY's table of operations.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "module0/hardware/dovra_hw.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

// The values of phy.type.
enum dovra_phy_type : uint32_t {
    dovra_phy_unknown = 0,
    dovra_phy_none = 1,
    dovra_phy_m88 = 2,
    dovra_phy_ovq = 3,  // has the identifier of the second generation
    dovra_phy_ovq2 = 4,
    dovra_phy_K273 = 5,
    dovra_phy_ovq3 = 6,
    dovra_phy_yal = 7,
    dovra_phy_qnl = 8,
    dovra_phy_K368 = 9,  // 9 to 12 are the pym PHYs
    dovra_phy_K367 = 10,
    dovra_phy_K369 = 11,
    dovra_phy_K467 = 12,
    dovra_phy_K330 = 13,
    dovra_phy_vf = 14,
    dovra_phy_K461 = 15,
};

constexpr uint32_t DOVRA_PHY_ID_M88E1512 = VEK_PHY_ID_M88E1512;
constexpr uint32_t DOVRA_PHY_ID_M88E1543 = VEK_PHY_ID_M88E1543;
constexpr uint32_t DOVRA_PHY_ID_OVQ3 = VEK_PHY_ID_OVQ3;
constexpr uint32_t DOVRA_PHY_ID_K330_INTERNAL = VEK_PHY_ID_K330_INTERNAL;
constexpr uint32_t DOVRA_PHY_ID_K475_INTERNAL = VEK_PHY_ID_K475_INTERNAL;
constexpr uint32_t DOVRA_PHY_ID_K461_INTERNAL = VEK_PHY_ID_NZ52T;

// Every default succeeds, does nothing and leaves its output alone.
void dovra_init_phy_ops_generic(dovra_hw* hw);
dovra_status dovra_null_set_page(dovra_hw* hw, uint16_t page);
dovra_status dovra_null_read_reg(dovra_hw* hw, uint32_t offset, uint16_t* data);
dovra_status dovra_null_write_reg(dovra_hw* hw, uint32_t offset, uint16_t value);
void dovra_null_phy_generic(dovra_hw* hw);
dovra_status dovra_null_lplu_state(dovra_hw* hw, bool active);
dovra_status dovra_read_i2c_byte_null(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                      uint8_t* value);
dovra_status dovra_write_i2c_byte_null(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                       uint8_t value);

// Sets phy.id and phy.revision. Succeeds also when no PHY answers: phy.id is 0 or 0xFFFFFFF0 then.
dovra_status dovra_get_phy_id(dovra_hw* hw);
// Compares all 32 bits.
dovra_phy_type dovra_phy_type_for_id(uint32_t id);
// Leaves phy.addr and phy.id at the first known PHY of addresses 0 to 7; phy.type is the caller's.
dovra_status dovra_scan_phy_address(dovra_hw* hw);

dovra_status dovra_check_reset_block_generic(dovra_hw* hw);  // or DOVRA_PHY_RESET_BLOCKED
dovra_status dovra_phy_reset_dsp_generic(dovra_hw* hw);
dovra_status dovra_get_cfg_done_generic(dovra_hw* hw);

struct dovra_phy_bits {
    BIT_FIELD field;
    uint32_t bits;
};

// Reads a register through the table and, if that succeeds, writes it back with these fields
// replaced. *written, if asked for, gets the new value.
dovra_status dovra_update_phy_reg(dovra_hw* hw, uint32_t offset,
                                  std::initializer_list<dovra_phy_bits> changes,
                                  uint16_t* written = nullptr);

// Runs `work` under the PHY semaphore; `locked` says that the caller holds it already.
template <typename Work>
dovra_status dovra_with_phy_semaphore(dovra_hw* hw, bool locked, Work work) {
    if (locked) return work();
    dovra_status status = hw->phy.ops.acquire(hw);
    if (status != DOVRA_SUCCESS) return status;
    status = work();
    hw->phy.ops.release(hw);
    return status;
}
