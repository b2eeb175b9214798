/*
 * Reads and writes PHY and interconnect registers, each time under a resource bit that is taken
 * first and given back afterwards. A PHY access takes the port's own PHY bit, selects the page,
 * moves the data and releases the bit. Interconnect accesses work the same way under the one MAC
 * CSR bit, whichever port asks. When the bit cannot be taken, the access is skipped and the error
 * returned.
 */
#include "module0/hardware/k390/dovra_k390_access.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr BIT_FIELD OFFSET_PAGE = Bits(15, 5);
constexpr uint32_t K273_PAGE = 22;
constexpr uint32_t K273_LAST_REGISTERS_PAGE = 29;
constexpr uint32_t K273_FIRST_OF_LAST_REGISTERS = 30;

constexpr uint32_t kAcquireAttempts = 50;
constexpr uint32_t kPageSettleUs = 200;

// The release works out the bit anew, so `bus.func` must not change while the resource is held.
uint16_t PhyResource(const dovra_hw* hw) {
    return hw->bus.func == 1 ? K390_RESOURCE_PHY_1 : K390_RESOURCE_PHY_0;
}

// Splits the offset, selects the page and hands the bare register number to `transfer`. For 0x183E
// the page is 0xC1 and the register 30, so 0xC1 goes to register 29 before register 30 is touched.
// The caller must hold the PHY resource throughout, or another owner could change the page between
// the select and the transfer.
template <typename Transfer>
dovra_status OnPage(dovra_hw* hw, uint32_t offset, Transfer transfer) {
    const uint32_t reg = GetBits(offset, DOVRA_PHY_OFFSET_REGISTER);
    const uint32_t select =
        reg >= K273_FIRST_OF_LAST_REGISTERS ? K273_LAST_REGISTERS_PAGE : K273_PAGE;
    const uint16_t page = GetBits(offset, OFFSET_PAGE);
    dovra_status status = dovra_write_phy_reg_mdic(hw, select, page);
    if (status != DOVRA_SUCCESS) return status;
    if (!hw->dev_spec.k390.check_page_select) return transfer(reg);

    // The MAC may report the page select done before the PHY has taken it.
    VekDelayMicroseconds(kPageSettleUs);
    uint16_t selected = 0;
    status = dovra_read_phy_reg_mdic(hw, select, &selected);
    if (status != DOVRA_SUCCESS) return status;
    // A wrong page ends the access here, because the transfer would reach the same register number
    // on another page.
    if (selected != page) return DOVRA_FAIL_PHY;
    VekDelayMicroseconds(kPageSettleUs);
    status = transfer(reg);
    VekDelayMicroseconds(kPageSettleUs);
    return status;
}

template <typename Transfer>
dovra_status AccessPhy(dovra_hw* hw, uint32_t offset, Transfer transfer) {
    dovra_status status = dovra_acquire_phy_k390(hw);
    if (status != DOVRA_SUCCESS) return status;
    status = OnPage(hw, offset, transfer);
    // Also reached when the page select or the transfer failed, so an error does not leave the
    // resource taken.
    dovra_release_phy_k390(hw);
    return status;
}

}  // namespace

dovra_status dovra_acquire_swfw_sync_k390(dovra_hw* hw, uint16_t mask) {
    VekTraceEntry();
    return dovra_acquire_resources(hw, mask, kAcquireAttempts, dovra_get_hw_semaphore_generic);
}

void dovra_release_swfw_sync_k390(dovra_hw* hw, uint16_t mask) {
    VekTraceEntry();
    dovra_release_resources(hw, mask, dovra_get_hw_semaphore_generic);
}

dovra_status dovra_acquire_phy_k390(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_acquire_swfw_sync_k390(hw, PhyResource(hw));
}

void dovra_release_phy_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_release_swfw_sync_k390(hw, PhyResource(hw));
}

dovra_status dovra_acquire_mac_csr_k390(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_acquire_swfw_sync_k390(hw, K390_RESOURCE_MAC_CSR);
}

void dovra_release_mac_csr_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_release_swfw_sync_k390(hw, K390_RESOURCE_MAC_CSR);
}

dovra_status dovra_read_vlsk_reg_k390(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    VekTraceEntry();
    const dovra_status status = dovra_acquire_mac_csr_k390(hw);
    if (status != DOVRA_SUCCESS) return status;
    *data = dovra_read_interconnect(hw, offset);
    dovra_release_mac_csr_k390(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_write_vlsk_reg_k390(dovra_hw* hw, uint32_t offset, uint16_t value) {
    VekTraceEntry();
    const dovra_status status = dovra_acquire_mac_csr_k390(hw);
    if (status != DOVRA_SUCCESS) return status;
    dovra_write_interconnect(hw, offset, value);
    dovra_release_mac_csr_k390(hw);
    return DOVRA_SUCCESS;
}

// Sets bits and clears none: 0x003F on a register that holds 0x0200 writes back 0x023F.
dovra_status dovra_set_vlsk_bits_k390(dovra_hw* hw, uint32_t offset, uint16_t bits) {
    uint16_t value = 0;
    const dovra_status status = dovra_read_vlsk_reg_k390(hw, offset, &value);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_write_vlsk_reg_k390(hw, offset, value | bits);
}

dovra_status dovra_read_phy_reg_k273_k390(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    VekTraceEntry();
    return AccessPhy(hw, offset,
                     [&](uint32_t reg) { return dovra_read_phy_reg_mdic(hw, reg, data); });
}

dovra_status dovra_write_phy_reg_k273_k390(dovra_hw* hw, uint32_t offset, uint16_t value) {
    VekTraceEntry();
    return AccessPhy(hw, offset,
                     [&](uint32_t reg) { return dovra_write_phy_reg_mdic(hw, reg, value); });
}
