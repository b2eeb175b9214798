/*
 * Supplies the MAC operations of the V345 family: reset, link capabilities, DMA coalescing,
 * energy-efficient Ethernet, pool filters, detection of blocked queues and stopping receive. Most
 * act directly on registers, while the reset goes through the operation tables in lorvex_hw, so
 * that each variant brings its own PHY and module steps. Choices between variants rest on the MAC
 * type, the PHY type or the board's role. Coalescing is switched off while its thresholds are
 * rewritten, and the blocked-queue functions share one rule for mapping queues to VFs.
 */
#include "module3/hardware/v345/lorvex_V345_mac.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_data_path.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/phy/lorvex_module.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v344/lorvex_V344.h"
#include "module3/hardware/v345/lorvex_V345_access.h"
#include "module3/hardware/v345/lorvex_V345_copper.h"
#include "module3/hardware/v345/lorvex_V345_firmware.h"
#include "module3/hardware/v345/lorvex_V345_link.h"
#include "module3/hardware/v345/lorvex_V345_roles.h"

namespace {

using enum lorvex_role;

constexpr uint32_t MAC_LINK = 0x4240;
constexpr uint32_t MAC_LINK_FAST_MDIO = 1u << 16;
constexpr uint32_t ADDRESS_ENTRIES = 128;

constexpr uint32_t COALESCING = 0x2400;
constexpr uint32_t COALESCING_ENABLE = 1u << 31;
constexpr uint32_t COALESCING_MANAGEMENT = 1u << 28;
constexpr BIT_FIELD COALESCING_URGENT_CLASSES = Bits(23, 16);
constexpr BIT_FIELD COALESCING_WATCHDOG = Bits(15, 0);
// One register for each traffic class, four bytes apart.
constexpr uint32_t COALESCING_THRESHOLD(uint32_t traffic_class) {
    return 0x3300 + 4 * traffic_class;
}
constexpr BIT_FIELD COALESCING_THRESHOLD_KB = Bits(8, 0);
constexpr uint32_t MAX_FRAME = 0x4268;
constexpr BIT_FIELD MAX_FRAME_BYTES = Bits(31, 16);
constexpr BIT_FIELD RX_BUFFER_KB = Bits(19, 10);
constexpr uint32_t TRAFFIC_CLASSES = 8;

constexpr uint32_t EEE = 0x43A0;
constexpr uint32_t EEE_BOTH_DIRECTIONS = 3u << 16;
constexpr uint32_t PHY_EEE_ADVERTISEMENT = 0x3C;
constexpr uint16_t PHY_EEE_ALL_SPEEDS = 0xE;
constexpr uint32_t SERDES_EEE = 1u << 26 | 1u << 24;  // these two of the link control
constexpr uint32_t SERDES_ERROR_CORRECTION = 1u << 15;

constexpr uint32_t PRUNING_LOW = 0x50B0;
constexpr uint32_t PRUNING_HIGH = 0x50B4;
constexpr uint32_t POOLS = 64;
// Eight VFs share a register, with their EtherType bits from 16 upwards: VF 10 has bit 18 of
// 0x8204.
constexpr uint32_t ANTI_SPOOFING(uint32_t vf) { return 0x8200 + 4 * (vf / 8); }
constexpr uint32_t ANTI_SPOOFING_ETHERTYPE(uint32_t vf) { return 1u << (16 + vf % 8); }

constexpr uint32_t TX_DMA_CONTROL = 0x4A80;
constexpr uint32_t TX_DMA_DETECTION = 3u << 5;
constexpr uint32_t RX_DMA_CONTROL = 0x2F00;
constexpr uint32_t RX_DMA_DETECTION = 3u << 28;
// One bit for each queue, 32 to a register, so queue 37 is bit 5 of 0x8134.
constexpr uint32_t TX_BLOCKED(uint32_t queue) { return 0x8130 + 4 * (queue / 32); }
constexpr uint32_t RX_BLOCKED(uint32_t queue) { return 0x2FB0 + 4 * (queue / 32); }
constexpr uint32_t QUEUES = 128;
constexpr uint32_t QUEUE_LAYOUT = 0x5818;
constexpr BIT_FIELD QUEUE_LAYOUT_MODE = Bits(3, 0);
constexpr uint32_t LAYOUT_32_POOLS_RSS = 10;
constexpr uint32_t LAYOUT_16_POOLS = 12;
constexpr uint32_t LAYOUT_32_POOLS_CLASSES = 13;

constexpr uint32_t TX_SWITCH = 0x8220;
constexpr uint32_t TX_SWITCH_LOOPBACK = 1u << 0;

void PutRegisterBits(lorvex_hw* hw, uint32_t reg, uint32_t bits, bool set) {
    (set ? lorvex_set_reg_bits : lorvex_clear_reg_bits)(hw, reg, bits);
}

// A link that is up may carry the firmware's traffic, and survives only the plain reset.
uint32_t ChooseResetBit(lorvex_hw* hw) {
    uint32_t speed = 0;
    bool link_up = false;
    // If the check is skipped, link_up stays false and the link reset is chosen. The result of the
    // call is ignored; only the flag counts.
    if (!hw->reset_without_link_check) (void)hw->mac.ops.check_link(hw, &speed, &link_up, false);
    return link_up ? LORVEX_CTRL_RESET : LORVEX_CTRL_LINK_RESET;
}

uint32_t FiberSpeeds(const lorvex_phy_info& phy) {
    // A range test, which relies on the 1 Gb/s module types having consecutive values. It comes
    // first, so such a module gets 1 Gb/s even if the fiber is marked as dual speed.
    if (phy.module_type >= LORVEX_MODULE_1G_SX_PORT0 &&
        phy.module_type <= LORVEX_MODULE_1G_LX_PORT1) {
        return LORVEX_SPEED_1G;
    }
    return phy.dual_speed_fiber ? LORVEX_SPEED_10G | LORVEX_SPEED_1G : LORVEX_SPEED_10G;
}

uint32_t NegotiableSpeeds(uint32_t phy_type) {
    switch (phy_type) {
        case LORVEX_PHY_INTERNAL_KX4:
            return LORVEX_SPEED_10G | LORVEX_SPEED_2_5G | LORVEX_SPEED_1G;
        case LORVEX_PHY_SGMII:
            return LORVEX_SPEED_1G;
        case LORVEX_PHY_M88:
            return LORVEX_SPEED_1G | LORVEX_SPEED_100M | LORVEX_SPEED_10M;
    }
    // Any PHY type not listed above negotiates 10 and 1 Gb/s.
    return LORVEX_SPEED_10G | LORVEX_SPEED_1G;
}

// What may arrive while the bus wakes up.
uint32_t HeadroomKb(uint32_t link_speed) {
    // Any speed not named here, an unknown one included, gets the 10 Gb/s headroom of 85 KB.
    if (link_speed == LORVEX_SPEED_10M || link_speed == LORVEX_SPEED_100M) return 1;
    return link_speed == LORVEX_SPEED_1G ? 9 : 85;
}

// A plain V345 advertises through its PHY, and a failure there is not passed on. Embedded ports do
// so only on a KR backplane, where the two features exclude each other: enabling sets the EEE bits
// and clears error correction, disabling does the reverse. Other roles succeed without any access.
lorvex_status AdvertiseEee(lorvex_hw* hw, bool enable) {
    if (hw->mac.type == lorvex_mac_V345) {
        (void)lorvex_update_phy_reg(hw, PHY_EEE_ADVERTISEMENT, LORVEX_MMD_AUTONEG,
                                    PHY_EEE_ALL_SPEEDS, enable ? PHY_EEE_ALL_SPEEDS : 0);
        return LORVEX_SUCCESS;
    }
    if (!lorvex_has_role(hw, X_KR_FIRST, X_KR_SECOND, A_KR)) return LORVEX_SUCCESS;
    return lorvex_update_serdes(hw, LORVEX_SERDES_LINK_CONTROL,
                                SERDES_EEE | SERDES_ERROR_CORRECTION,
                                enable ? SERDES_EEE : SERDES_ERROR_CORRECTION);
}

// Divides the 128 queues among the pools of the current layout: 4 each for 32 pools, 8 each for
// 16, and 2 in any other mode.
uint32_t QueuesPerPool(lorvex_hw* hw) {
    const uint32_t mode = GetBits(lorvex_read_reg(hw, QUEUE_LAYOUT), QUEUE_LAYOUT_MODE);
    if (mode == LAYOUT_32_POOLS_RSS || mode == LAYOUT_32_POOLS_CLASSES) return 4;
    return mode == LAYOUT_16_POOLS ? 8 : 2;
}

}  // namespace

// Stops the adapter, prepares PHY and module, resets the MAC and then restores its addresses. A
// failed stop or a failed start of the external PHY ends it early. Other failures let the reset go
// on, and the last recorded status is returned at the end.
lorvex_status lorvex_reset_hw_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_status status = hw->mac.ops.stop_adapter(hw);
    if (status != LORVEX_SUCCESS) return status;
    lorvex_flush_pending_transactions(hw);
    lorvex_clear_mac_link_bit_v345em(hw);

    status = hw->phy.ops.init(hw);
    if (hw->phy.type == LORVEX_PHY_EXTERNAL_T) {
        const lorvex_status started = lorvex_clear_ext_phy_bit_t_V345em(hw);
        if (started != LORVEX_SUCCESS) return started;
    }
    if (hw->phy.module_setup_pending) {
        status = hw->mac.ops.setup_sfp(hw);
        // Cleared whether or not the set-up worked, so the next reset does not repeat it by
        // itself.
        hw->phy.module_setup_pending = false;
    }
    if (hw->phy.ops.reset_phy != nullptr) (void)hw->phy.ops.reset_phy(hw);

    // Runs again for as long as another reset has been requested meanwhile. The reset bit is
    // chosen anew each time, since the link may have changed.
    do {
        if (!lorvex_request_mac_reset(hw, ChooseResetBit(hw))) {
            status = lorvex_fail(LORVEX_FAIL_RESET, "Reset polling failed to complete.");
        }
        VekDelayMilliseconds(50);
    } while (lorvex_take_reset_request(hw));

    (void)hw->mac.ops.get_mac_addr(hw, hw->mac.perm_addr);
    // In place before init_rx_addrs runs over the address entries.
    hw->mac.rar_entry_count = ADDRESS_ENTRIES;
    (void)hw->mac.ops.init_rx_addrs(hw);
    // The MAC reset lies between this call and the first one, so the bit is cleared again.
    lorvex_clear_mac_link_bit_v345em(hw);
    if (lorvex_has_role(hw, X_SFP)) lorvex_init_sdp_pins_v345em(hw);
    return status;
}

// Acts only on the roles listed; on any other board the register keeps its value.
void lorvex_clear_mac_link_bit_v345em(lorvex_hw* hw) {
    if (lorvex_has_role(hw, X_COPPER_FIRST, A_SGMII, A_COPPER_10G, A_FIBER_FIRST, A_SFP_SECOND,
                        A_COPPER_1G)) {
        lorvex_clear_reg_bits(hw, MAC_LINK, MAC_LINK_FAST_MDIO);
    }
}

lorvex_status lorvex_get_link_capabilities_V345em(lorvex_hw* hw, uint32_t* speeds, bool* autoneg) {
    VekTraceEntry();
    *autoneg = false;
    // The fixed platform takes precedence over the media type. Only the last branch reports
    // negotiation, fiber and fixed links do not.
    if (hw->mac.fixed_link_platform) {
        *speeds = LORVEX_SPEED_1G;
    } else if (hw->mac.ops.get_media_type(hw) == LORVEX_MEDIA_FIBER) {  // also before the start
        *speeds = FiberSpeeds(hw->phy);
    } else {
        *speeds = NegotiableSpeeds(hw->phy.type);
        *autoneg = true;
    }
    return LORVEX_SUCCESS;
}

uint32_t lorvex_get_supported_physical_layer_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    (void)hw->phy.ops.identify_phy(hw);
    if (hw->mac.ops.get_media_type(hw) == LORVEX_MEDIA_FIBER) {
        return lorvex_get_supported_phy_sfp_layer_generic(hw);
    }
    switch (hw->phy.type) {
        case LORVEX_PHY_INTERNAL_KR:
            return LORVEX_LAYER_10GBASE_KR | LORVEX_LAYER_1000BASE_KX;
        case LORVEX_PHY_INTERNAL_KX4:
            return LORVEX_LAYER_10GBASE_KX4 | LORVEX_LAYER_1000BASE_KX;
        case LORVEX_PHY_EXTERNAL_T:
            // The 100 Mb/s layer is removed from what the PHY reports.
            return lorvex_get_copper_physical_layer(hw) & ~LORVEX_LAYER_100BASE_TX;
    }
    return LORVEX_LAYER_NONE;
}

lorvex_status lorvex_get_bus_info_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    // There is no width or speed to report here, so both are zero; the port number is still
    // determined.
    hw->bus.width = 0;
    hw->bus.speed = 0;
    hw->mac.ops.set_lan_id(hw);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_dmac_config_V345(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_dmac_settings& dmac = hw->mac.dmac;
    // Off before anything else changes. A watchdog of 0 means that it stays off, with the
    // remaining settings untouched.
    lorvex_clear_reg_bits(hw, COALESCING, COALESCING_ENABLE);
    if (dmac.watchdog_timer == 0) return LORVEX_SUCCESS;
    (void)lorvex_dmac_config_tcs_V345(hw);

    uint32_t value = lorvex_read_reg(hw, COALESCING);
    // The division rounds down: a timer of 1000 becomes 100000 / 4096 = 24, and values up to 40
    // become 0.
    value = PutBits(value, COALESCING_WATCHDOG, dmac.watchdog_timer * 100u / 4096);
    // The class is checked against 8 because it becomes a shift into an eight-bit field. Class 3
    // gives 0x08; without FCoE no class is urgent.
    const bool urgent = dmac.fcoe_enable && dmac.fcoe_tc < TRAFFIC_CLASSES;
    value = PutBits(value, COALESCING_URGENT_CLASSES, urgent ? 1u << dmac.fcoe_tc : 0);
    lorvex_write_reg(hw, COALESCING, value | COALESCING_ENABLE | COALESCING_MANAGEMENT);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_dmac_config_tcs_V345(lorvex_hw* hw) {
    VekTraceEntry();
    const uint32_t headroom = HeadroomKb(hw->mac.dmac.link_speed);
    // Whole kilobytes, rounded down: a maximum frame of 9728 bytes counts as 9.
    const uint32_t frame = GetBits(lorvex_read_reg(hw, MAX_FRAME), MAX_FRAME_BYTES) / 1024;
    for (uint32_t i = 0; i < TRAFFIC_CLASSES; i++) {
        const uint32_t value = lorvex_read_reg(hw, COALESCING_THRESHOLD(i));
        uint32_t threshold = 0;
        if (i < hw->mac.dmac.num_tcs) {
            const uint32_t size =
                GetBits(lorvex_read_reg(hw, LORVEX_RX_BUFFER_SIZE(i)), RX_BUFFER_KB);
            // What remains of the buffer after the headroom, but at least one frame. At 10 Gb/s a
            // buffer of 384 KB gives 384 - 85 = 299. One of 64 KB is smaller than the headroom;
            // the comparison keeps the unsigned difference from wrapping, and the frame size is
            // used. Classes from num_tcs upwards get 0.
            threshold = std::max(size > headroom ? size - headroom : 0, frame);
        }
        lorvex_write_reg(hw, COALESCING_THRESHOLD(i),
                         PutBits(value, COALESCING_THRESHOLD_KB, threshold));
    }
    return LORVEX_SUCCESS;
}

// Recomputes the thresholds only; the watchdog and the urgent classes remain as
// lorvex_dmac_config_V345 set them. Coalescing is enabled at the end whatever its state was
// before.
lorvex_status lorvex_dmac_update_tcs_V345(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_clear_reg_bits(hw, COALESCING, COALESCING_ENABLE);
    (void)lorvex_dmac_config_tcs_V345(hw);
    lorvex_set_reg_bits(hw, COALESCING, COALESCING_ENABLE);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_setup_eee_V345(lorvex_hw* hw, bool enable) {
    VekTraceEntry();
    const uint32_t value = lorvex_read_reg(hw, EEE);
    // The first revision of a V345X is not given EEE, and asking for it still succeeds. Disabling
    // is carried out on that revision too.
    if (enable && hw->mac.type == lorvex_mac_V345EM_x && lorvex_fused_revision_v345em(hw) == 0) {
        return LORVEX_SUCCESS;
    }
    // The PHY side goes first. If it fails, the MAC's register is not written and both directions
    // stay as they were.
    const lorvex_status status = enable ? lorvex_enable_eee_v345(hw) : lorvex_disable_eee_v345(hw);
    if (status != LORVEX_SUCCESS) return status;
    lorvex_write_reg(hw, EEE, enable ? value | EEE_BOTH_DIRECTIONS : value & ~EEE_BOTH_DIRECTIONS);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_enable_eee_v345(lorvex_hw* hw) { return AdvertiseEee(hw, true); }
lorvex_status lorvex_disable_eee_v345(lorvex_hw* hw) { return AdvertiseEee(hw, false); }

void lorvex_set_source_address_pruning_v345(lorvex_hw* hw, bool enable, uint32_t pool) {
    if (pool >= POOLS) return;
    // Two 32-bit registers are handled as one mask of 64 pools, so pool 40 is bit 8 of the high
    // one. Both halves are written back even though only one changes.
    uint64_t pools = lorvex_read_reg(hw, PRUNING_LOW);
    pools |= uint64_t{lorvex_read_reg(hw, PRUNING_HIGH)} << 32;
    const uint64_t bit = uint64_t{1} << pool;
    pools = enable ? pools | bit : pools & ~bit;
    lorvex_write_reg(hw, PRUNING_LOW, static_cast<uint32_t>(pools));
    lorvex_write_reg(hw, PRUNING_HIGH, static_cast<uint32_t>(pools >> 32));
}

void lorvex_set_ethertype_anti_spoofing_V345(lorvex_hw* hw, bool enable, uint32_t vf) {
    VekTraceEntry();
    PutRegisterBits(hw, ANTI_SPOOFING(vf), ANTI_SPOOFING_ETHERTYPE(vf), enable);
}

void lorvex_disable_mdd_V345(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_clear_reg_bits(hw, TX_DMA_CONTROL, TX_DMA_DETECTION);
    lorvex_clear_reg_bits(hw, RX_DMA_CONTROL, RX_DMA_DETECTION);
}

void lorvex_enable_mdd_V345(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_set_reg_bits(hw, TX_DMA_CONTROL, TX_DMA_DETECTION);
    lorvex_set_reg_bits(hw, RX_DMA_CONTROL, RX_DMA_DETECTION);
}

// Reports which VFs own a blocked queue, in either direction. Bits are only added to `bitmap`, so
// the caller clears it beforehand, and it needs two words when there are 64 pools.
void lorvex_mdd_event_V345(lorvex_hw* hw, uint32_t* bitmap) {
    VekTraceEntry();
    const uint32_t queues_per_pool = QueuesPerPool(hw);
    for (uint32_t first = 0; first < QUEUES; first += 32) {
        uint32_t blocked = lorvex_read_reg(hw, TX_BLOCKED(first));
        blocked |= lorvex_read_reg(hw, RX_BLOCKED(first));
        // Shifts the mask down until no bit is left, with `queue` following along. At 4 queues to
        // a pool, queue 37 belongs to VF 9 and sets bit 9 of the first word.
        for (uint32_t queue = first; blocked != 0; queue++, blocked >>= 1) {
            const uint32_t vf = queue / queues_per_pool;
            bitmap[vf / 32] |= (blocked & 1) << vf % 32;
        }
    }
}

void lorvex_restore_mdd_vf_V345(lorvex_hw* hw, uint32_t vf) {
    VekTraceEntry();
    const uint32_t count = QueuesPerPool(hw);
    const uint32_t first = vf * count;
    // For VF 9 with 4 queues, the first is 36 and the mask is 0xF << 4 = 0xF0. Pool sizes of 2, 4
    // and 8 divide 32, so the queues of one VF never cross into the next register.
    const uint32_t queues = ((1u << count) - 1) << first % 32;
    // Written without reading first, so the queues of other VFs are given as zeros.
    lorvex_write_reg(hw, TX_BLOCKED(first), queues);
    lorvex_write_reg(hw, RX_BLOCKED(first), queues);
}

void lorvex_disable_rx_v345(lorvex_hw* hw) {
    VekTraceEntry();
    // With receive already off nothing is touched, and the loopback state saved by an earlier call
    // is preserved.
    if ((lorvex_read_reg(hw, LORVEX_RX_CONTROL) & LORVEX_RX_CONTROL_ENABLE) == 0) return;
    const uint32_t tx_switch = lorvex_read_reg(hw, TX_SWITCH);
    // Remembers whether loopback was on before it is switched off, as the register itself no
    // longer tells afterwards.
    hw->mac.rx_8220_bit_saved = tx_switch & TX_SWITCH_LOOPBACK;
    if (hw->mac.rx_8220_bit_saved) lorvex_write_reg(hw, TX_SWITCH, tx_switch & ~TX_SWITCH_LOOPBACK);

    // The command names the port, which only the embedded variants learn with their PHY.
    if (hw->mac.type == lorvex_mac_V345) hw->mac.ops.set_lan_id(hw);
    // The firmware is asked first. Only if it fails is the enable bit cleared directly, from a
    // fresh read, because the request may already have changed the register.
    if (lorvex_firmware_disable_rx(hw) == LORVEX_SUCCESS) return;
    const uint32_t control = lorvex_read_reg(hw, LORVEX_RX_CONTROL);
    if (control & LORVEX_RX_CONTROL_ENABLE) {
        lorvex_write_reg(hw, LORVEX_RX_CONTROL, control & ~LORVEX_RX_CONTROL_ENABLE);
    }
}
