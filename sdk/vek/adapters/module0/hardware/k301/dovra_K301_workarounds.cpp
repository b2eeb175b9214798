/*
 * Decides when a long frame would run too far past the end of the K307 transmit FIFO, and steers a
 * PHY register while a link stays down after a detection fault. The FIFO part must be asked before
 * a frame is queued and told afterwards, because tx_fifo_head is a count kept in software. The
 * link part is a small state machine that moves one step per call, with workaround_count as its
 * state.
 */
#include "module0/hardware/k301/dovra_K301_workarounds.h"

#include <initializer_list>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/k301/dovra_K301_phy.h"
#include "module0/hardware/phy/dovra_copper_link.h"

namespace {

constexpr uint32_t TCTL_ENABLE = 0x2;
constexpr uint32_t FIFO_HEAD = 0x3410;
constexpr uint32_t FIFO_TAIL = 0x3418;
constexpr uint32_t FIFO_SAVED_HEAD = 0x3420;
constexpr uint32_t FIFO_SAVED_TAIL = 0x3428;
constexpr uint32_t RING_HEAD = 0x3810;
constexpr uint32_t RING_TAIL = 0x3818;

constexpr uint32_t kFifoUnitBytes = 16;
constexpr uint32_t kLongestHarmlessEntry = 1008;
constexpr uint32_t kFirstHarmfulOverhang = 992;

constexpr uint32_t PHY_TTL = 0x1F33;
constexpr uint16_t PHY_TTL_ON = 2;
constexpr uint16_t kTtlChecks = 10;

// With its header, in whole units.
uint32_t FifoBytes(uint32_t length) {
    // Adds one unit for the header and rounds up: 1000 becomes 1031 / 16 * 16 = 1024, and 1514
    // becomes 1536.
    return (length + 2 * kFifoUnitBytes - 1) / kFifoUnitBytes * kFifoUnitBytes;
}

bool IsEmpty(dovra_hw* hw, uint32_t tail, uint32_t head) {
    const uint32_t end = dovra_read_reg(hw, tail);
    return end == dovra_read_reg(hw, head);
}

}  // namespace

dovra_status dovra_fifo_workaround_K307(dovra_hw* hw, uint16_t length) {
    VekTraceEntry();
    if (hw->mac.type != dovra_K307) return DOVRA_SUCCESS;
    dovra_dev_spec_K301& spec = hw->dev_spec.K301;
    const uint16_t bytes = FifoBytes(length);
    // With a FIFO of 8192 bytes and a frame taking 1536, a head of 7632 gives 9168 < 9184 and
    // passes, while 7648 gives 9184 and needs the pointers moved.
    if (bytes <= kLongestHarmlessEntry ||
        bytes + spec.tx_fifo_head < spec.tx_fifo_size + kFirstHarmfulOverhang) {
        return DOVRA_SUCCESS;
    }
    // Moving the pointers would lose frames still waiting, so all three pairs must be equal.
    // Otherwise nothing is changed.
    if (!IsEmpty(hw, RING_TAIL, RING_HEAD) || !IsEmpty(hw, FIFO_TAIL, FIFO_HEAD) ||
        !IsEmpty(hw, FIFO_SAVED_TAIL, FIFO_SAVED_HEAD)) {
        return DOVRA_FAIL_FIFO;
    }

    const uint32_t control = dovra_read_reg(hw, DOVRA_TCTL);
    dovra_write_reg(hw, DOVRA_TCTL, control & ~TCTL_ENABLE);
    for (uint32_t pointer : {FIFO_TAIL, FIFO_HEAD, FIFO_SAVED_TAIL, FIFO_SAVED_HEAD}) {
        dovra_write_reg(hw, pointer, spec.tx_fifo_start);
    }
    dovra_write_reg(hw, DOVRA_TCTL, control);
    dovra_flush(hw);
    spec.tx_fifo_head = 0;
    return DOVRA_SUCCESS;
}

void dovra_update_tx_fifo_head_K307(dovra_hw* hw, uint32_t length) {
    VekTraceEntry();
    if (hw->mac.type != dovra_K307) return;
    dovra_dev_spec_K301& spec = hw->dev_spec.K301;
    spec.tx_fifo_head += FifoBytes(length);
    // In a FIFO of 8192 bytes, 7680 + 1536 = 9216 wraps to 1024.
    if (spec.tx_fifo_head > spec.tx_fifo_size) spec.tx_fifo_head -= spec.tx_fifo_size;
}

void dovra_set_ttl_workaround_state_K301(dovra_hw* hw, bool state) {
    VekTraceEntry();
    if (dovra_is_first_revision_K301(hw)) hw->dev_spec.K301.ttl_workaround = state;
}

bool dovra_ttl_workaround_enabled_K301(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_is_first_revision_K301(hw) && hw->dev_spec.K301.ttl_workaround;
}

dovra_status dovra_ovq_ttl_workaround_K307(dovra_hw* hw) {
    VekTraceEntry();
    if (!dovra_ttl_workaround_enabled_K301(hw)) return DOVRA_SUCCESS;
    bool link = false;
    dovra_status status = dovra_phy_has_link_generic(hw, 1, 0, &link);
    if (status != DOVRA_SUCCESS) return status;

    uint16_t& count = hw->dev_spec.K301.workaround_count;
    if (count == 0) {
        if (link) return DOVRA_SUCCESS;
        uint16_t expansion = 0;
        status = hw->phy.ops.read_reg(hw, K301_PHY_EXPANSION, &expansion);
        if (status != DOVRA_SUCCESS || !GetBits(expansion, K301_PHY_EXPANSION_DETECTION_FAULT))
            return status;
    }
    // A fault starts at check 1; odd checks write PHY_TTL_ON and even ones 0. Check 10 leaves the
    // count at 11, and the next call writes 0 and ends the round.
    const uint16_t check = count == 0 ? 1 : count;
    const bool is_over = link || check > kTtlChecks;
    status = hw->phy.ops.write_reg(hw, PHY_TTL, !is_over && check % 2 == 1 ? PHY_TTL_ON : 0);
    // A failed write keeps the count, so the next call repeats the same step.
    if (status == DOVRA_SUCCESS) count = is_over ? 0 : check + 1;
    return status;
}
