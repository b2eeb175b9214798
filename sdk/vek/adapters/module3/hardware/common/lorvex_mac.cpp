/*
 * Brings the MAC up and down and fills the tables of operations that the rest of the hardware code
 * calls through. The tables come first: a generation starts from the common entries and adds its
 * own, and initialization then runs reset and start through them. Stopping goes from the receiver
 * over interrupts and queues to the device's bus mastering, so that nothing new begins while older
 * work drains. The remaining code reads bus facts, such as link width, port number and interrupt
 * vectors, from PCI configuration and status registers into the shared lorvex_hw.
 */
#include "module3/hardware/common/lorvex_mac.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_addresses.h"
#include "module3/hardware/common/lorvex_data_path.h"
#include "module3/hardware/common/lorvex_eeprom.h"
#include "module3/hardware/common/lorvex_flow_control.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/common/lorvex_protected_blocks.h"
#include "module3/hardware/common/lorvex_semaphore.h"
#include "module3/hardware/lorvex_api.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t EXTENDED_CTRL_NO_SNOOP_DISABLE = 1u << 16;
constexpr uint32_t INTERRUPT_CAUSE = 0x800;
constexpr uint32_t INTERRUPT_MASK_CLEAR = 0x888;
constexpr uint32_t RATE_QUEUE_SELECT = 0x4904;
constexpr uint32_t RATE_LIMIT = 0x4984;  // of the selected queue

constexpr uint32_t TX_QUEUE_CONTROL(uint32_t queue) { return 0x6028 + 0x40 * queue; }
// The queues lie in two blocks: queue 63 has its register at 0x1FE8, the next one at 0xD028.
constexpr uint32_t RX_QUEUE_CONTROL(uint32_t queue) {
    return queue < 64 ? 0x1028 + 0x40 * queue : 0xD028 + 0x40 * (queue - 64);
}
constexpr uint32_t QUEUE_FLUSH = 1u << 26;
constexpr uint32_t QUEUE_ENABLE = 1u << 25;

constexpr uint32_t PORTS_SWAPPED = 1u << 30;  // mac_regs->port_swap

constexpr uint32_t PCI_MSIX_CONTROL_OF_V128 = 0x62;
constexpr uint32_t PCI_MSIX_CONTROL = 0x72;
// Holds the number of the last vector, counted from 0, so the count is one more.
constexpr BIT_FIELD PCI_MSIX_LAST_VECTOR = Bits(10, 0);
constexpr uint32_t PCI_DEVICE_STATUS = 0xAA;
constexpr uint16_t PCI_TRANSACTIONS_PENDING = 1u << 5;
constexpr uint32_t PCI_LINK_STATUS = 0xB2;
constexpr BIT_FIELD PCI_LINK_WIDTH = Bits(9, 4);
constexpr BIT_FIELD PCI_LINK_SPEED = Bits(3, 0);
constexpr uint32_t PCI_DEVICE_CONTROL_2 = 0xC8;
constexpr BIT_FIELD PCI_COMPLETION_TIMEOUT = Bits(3, 0);
constexpr uint32_t BUS_PCI_EXPRESS = 3;

constexpr uint16_t CAPABILITY_NO_LINK_QUIRK = 1u << 7;
constexpr uint16_t EEPROM_INSTANCE_WORD = 0x45;
constexpr BIT_FIELD EEPROM_INSTANCE = Bits(4, 4);

constexpr uint32_t PHY_PCS_DEVICE = 3;
constexpr uint32_t kPhyCounters[] = {0xE810, 0xE811, 0xE820, 0xE821};

constexpr uint32_t kQueueFlushMs = 2;
constexpr uint32_t kMasterPolls = 800;
constexpr uint32_t kMasterPauseUs = 100;

// Counters that are read in rounds, each round a stride further on.
struct COUNTER {
    uint32_t Offset;  // 0 ends the round
    uint32_t Stride = 4;
};

struct COUNTER_GROUP {
    // LATER stands for the V129 and what follows it. A group belongs to one of the two sides or to
    // both.
    enum { ALL, V128, LATER } Types;
    uint32_t Rounds;
    // Unused places are 0 by initialization and end the round. A group that fills all seven ends
    // with the array.
    COUNTER Counters[7];
};

// clang-format off
constexpr COUNTER_GROUP kCounters[] = {
    {COUNTER_GROUP::ALL, 1, {{0x4000}, {0x4004}, {0x4008}, {0x4010}}},     // errors
    {COUNTER_GROUP::ALL, 8, {{0x3FA0}}},                                   // missed frames
    {COUNTER_GROUP::ALL, 1, {{0x4034}, {0x4038}, {0x4040}}},               // faults
    {COUNTER_GROUP::ALL, 1, {{0x3F60}, {0x3F68}}},                         // link pause frames
    {COUNTER_GROUP::LATER, 1, {{0x41A4}, {0x41A8}}},
    {COUNTER_GROUP::V128, 1, {{0xCF60}, {0xCF68}}},
    {COUNTER_GROUP::LATER, 8, {{0x3F00}, {0x3F20}, {0x4140}, {0x4160}}},   // priority pause frames
    {COUNTER_GROUP::V128, 8, {{0x3F00}, {0x3F20}, {0xCF00}, {0xCF20}}},
    {COUNTER_GROUP::LATER, 8, {{0x3240}}},
    {COUNTER_GROUP::ALL, 10, {{0x405C}}},                                  // frames and bytes
    {COUNTER_GROUP::ALL, 4, {{0x4088}}},
    {COUNTER_GROUP::V128, 8, {{0x3FC0}}},
    {COUNTER_GROUP::ALL, 6, {{0x40A4}}},
    {COUNTER_GROUP::ALL, 1, {{0xCF90}, {0x40C0}, {0x40C4}}},
    {COUNTER_GROUP::ALL, 10, {{0x40D0}}},
    {COUNTER_GROUP::LATER, 16, {{0x1030, 0x40}, {0x6030, 0x40}, {0x1034, 0x40}, {0x1038, 0x40},  // queues
                                {0x8700, 8}, {0x8704, 8}, {0x1430, 0x40}}},
    {COUNTER_GROUP::V128, 16, {{0x1030, 0x40}, {0x6030, 0x40}, {0x1034, 0x40}, {0x6034, 0x40}}},
};
// clang-format on

void InstallEepromOperations(lorvex_eeprom_ops& ops, bool present) {
    ops.init_params = lorvex_init_eeprom_params_generic;
    // The present bit decides between the EERD register and bit-banging for reads. Writing a
    // buffer is bit-banged in both cases.
    ops.read = present ? lorvex_read_eerd_generic : lorvex_read_eeprom_bit_bang_generic;
    ops.read_buffer =
        present ? lorvex_read_eerd_buffer_generic : lorvex_read_eeprom_buffer_bit_bang_generic;
    ops.write = lorvex_write_eeprom_generic;
    ops.write_buffer = lorvex_write_eeprom_buffer_bit_bang_generic;
    ops.validate_checksum = lorvex_validate_eeprom_checksum_generic;
    ops.update_checksum = lorvex_update_eeprom_checksum_generic;
    ops.calc_checksum = lorvex_calc_eeprom_checksum_generic;
    ops.get_protected_block_size = lorvex_get_protected_block_size_generic;
    ops.read_protected_blocks = lorvex_read_protected_blocks_generic;
    ops.write_protected_blocks = lorvex_write_protected_blocks_generic;
}

void InstallMacOperations(lorvex_mac_ops& ops) {
    ops.init_hw = lorvex_init_hw_generic;
    ops.start_hw = lorvex_start_hw_generic;
    ops.clear_hw_cntrs = lorvex_clear_hw_cntrs_generic;
    ops.get_mac_addr = lorvex_get_mac_addr_generic;
    ops.stop_adapter = lorvex_stop_adapter_generic;
    ops.get_bus_info = lorvex_get_bus_info_generic;
    ops.set_lan_id = lorvex_set_lan_id_multi_port_pcie;
    ops.led_on = lorvex_led_on_generic;
    ops.led_off = lorvex_led_off_generic;
    ops.blink_led_start = lorvex_blink_led_start_generic;
    ops.blink_led_stop = lorvex_blink_led_stop_generic;
    ops.acquire_swfw_sync = lorvex_acquire_swfw_sync;
    ops.release_swfw_sync = lorvex_release_swfw_sync;
    ops.read_autoneg_control = lorvex_read_autoneg_control_generic;
    ops.write_autoneg_control = lorvex_write_autoneg_control_generic;
    ops.enable_rx_dma = lorvex_enable_rx_dma_generic;
    ops.disable_rx = lorvex_disable_rx_generic;
    ops.enable_rx = lorvex_enable_rx_generic;
    ops.set_rar = lorvex_set_rar_generic;
    ops.clear_rar = lorvex_clear_rar_generic;
    ops.init_rx_addrs = lorvex_init_rx_addrs_generic;
    ops.update_uc_addr_list = lorvex_update_uc_addr_list_generic;
    ops.update_mc_addr_list = lorvex_update_mc_addr_list_generic;
    ops.enable_mc = lorvex_enable_mc_generic;
    ops.disable_mc = lorvex_disable_mc_generic;
    ops.fc_enable = lorvex_fc_enable_generic;
    ops.setup_fc = lorvex_setup_fc_generic;
    ops.fc_autoneg = lorvex_fc_autoneg;

    // These are the generations' to fill.
    ops.reset_hw = nullptr;
    // Initialization calls reset_hw, get_media_type and clear_vfta without checking for null, so a
    // generation has to fill them in before lorvex_init_hw_generic runs.
    ops.get_media_type = nullptr;
    ops.get_supported_physical_layer = nullptr;
    ops.insert_mac_addr = nullptr;
    ops.set_quvix = nullptr;
    ops.clear_quvix = nullptr;
    ops.clear_vfta = nullptr;
    ops.set_vfta = nullptr;
    ops.set_vlvf = nullptr;
    ops.init_uta_tables = nullptr;
    ops.get_link_capabilities = nullptr;
    ops.setup_link = nullptr;
    ops.check_link = nullptr;
    ops.dmac_config = nullptr;
    ops.dmac_update_tcs = nullptr;
    ops.dmac_config_tcs = nullptr;
}

// Only three types can have the quirk, and on them a capability bit can rule it out. The
// capabilities start at 0, so if the read leaves them alone, the quirk is assumed. get_device_caps
// must be set by then.
bool HasFiberLinkQuirk(lorvex_hw* hw) {
    const lorvex_mac_type type = hw->mac.type;
    if (type != lorvex_mac_V129 && type != lorvex_mac_V345EM_x && type != lorvex_mac_V345EM_a) {
        return false;
    }
    uint16_t capabilities = 0;
    (void)hw->mac.ops.get_device_caps(hw, &capabilities);
    return (capabilities & CAPABILITY_NO_LINK_QUIRK) == 0;
}

void ClearCounters(lorvex_hw* hw, const COUNTER_GROUP& group) {
    for (uint32_t round = 0; round < group.Rounds; ++round) {
        for (const COUNTER& counter : group.Counters) {
            if (counter.Offset == 0) break;
            // The value is dropped, as the read is wanted for its effect on the counter. In round
            // 2 an offset of 0x1030 with stride 0x40 gives 0x10B0.
            lorvex_read_reg(hw, counter.Offset + round * counter.Stride);
        }
    }
}

// Turns the completion timeout code into a number of polls, 100 us apart. Code 6 gives 1,300
// polls, or 130 ms; codes not listed get 800, or 80 ms.
uint32_t PollsOfCompletionTimeout(uint32_t code) {
    switch (code) {
        case 6:
            return 1'300;
        case 9:
            return 5'200;
        case 10:
            return 20'000;
        case 13:
            return 80'000;
        case 14:
            return 34'000;
        default:
            return 800;
    }
}

// A field of 63 means 64 vectors. `most` caps the result at what the type may use.
uint16_t CountVectors(lorvex_hw* hw, uint32_t control, uint16_t most) {
    return std::min<uint16_t>(GetBits(lorvex_read_pci_cfg(hw, control), PCI_MSIX_LAST_VECTOR) + 1,
                              most);
}

}  // namespace

lorvex_status lorvex_init_ops_generic(lorvex_hw* hw) {
    // Needs hw->mac_regs, which must point to the type's register table before this call.
    const uint32_t eec = lorvex_read_reg(hw, hw->mac_regs->eec);
    VekTraceEntry();
    InstallEepromOperations(hw->eeprom.ops, (eec & LORVEX_EEC_PRESENT) != 0);
    InstallMacOperations(hw->mac.ops);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_init_hw_generic(lorvex_hw* hw) {
    VekTraceEntry();
    // A failed reset ends the initialization, and its status goes back unchanged.
    const lorvex_status status = hw->mac.ops.reset_hw(hw);
    return status != LORVEX_SUCCESS ? status : hw->mac.ops.start_hw(hw);
}

lorvex_status lorvex_start_hw_generic(lorvex_hw* hw) {
    VekTraceEntry();
    hw->phy.media_type = hw->mac.ops.get_media_type(hw);
    (void)hw->mac.ops.clear_vfta(hw);
    (void)hw->mac.ops.clear_hw_cntrs(hw);
    lorvex_set_reg_bits(hw, LORVEX_EXTENDED_CTRL, EXTENDED_CTRL_NO_SNOOP_DISABLE);
    lorvex_flush(hw);
    const lorvex_status status = lorvex_setup_fc(hw);
    if (status != LORVEX_SUCCESS) return status;
    // Comes after the flow control set-up, so a failure there leaves both this flag and
    // adapter_stopped as they were. The adapter counts as running only when everything above has
    // succeeded.
    hw->fiber_link_quirk = HasFiberLinkQuirk(hw);
    hw->adapter_stopped = false;
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_start_hw_queues(lorvex_hw* hw) {
    VekTraceEntry();
    for (uint32_t queue = 0; queue < hw->mac.max_tx_queues; ++queue) {
        // The limit register acts on the queue selected last, so the selection must come first in
        // each pair. In the other order the 0 would go to the previous queue.
        lorvex_write_reg(hw, RATE_QUEUE_SELECT, queue);
        lorvex_write_reg(hw, RATE_LIMIT, 0);
    }
    lorvex_flush(hw);
    for (uint32_t queue = 0; queue < hw->mac.max_tx_queues; ++queue) {
        // Takes relaxed ordering away queue by queue and keeps the other cache control bits, hence
        // the read before each write.
        lorvex_clear_reg_bits(hw, LORVEX_TX_CACHE_CONTROL(queue), LORVEX_TX_CACHE_RELAXED_ORDERING);
    }
    for (uint32_t queue = 0; queue < hw->mac.max_rx_queues; ++queue) {
        lorvex_clear_reg_bits(hw, LORVEX_RX_CACHE_CONTROL(queue), LORVEX_RX_CACHE_RELAXED_ORDERING);
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_stop_adapter_generic(lorvex_hw* hw) {
    VekTraceEntry();
    // Set before the first register is touched, and it stays set even if the bus master does not
    // stop below.
    hw->adapter_stopped = true;
    lorvex_disable_rx(hw);
    // Masks the interrupts before the cause is read, so that what the read takes away is not
    // followed by a new interrupt.
    lorvex_write_reg(hw, INTERRUPT_MASK_CLEAR, UINT32_MAX);
    lorvex_read_reg(hw, INTERRUPT_CAUSE);
    for (uint32_t queue = 0; queue < hw->mac.max_tx_queues; ++queue) {
        // Writes the flush bit alone, which sets the rest of the register to 0. The receive queues
        // below keep their other bits and lose just the enable bit.
        lorvex_write_reg(hw, TX_QUEUE_CONTROL(queue), QUEUE_FLUSH);
    }
    for (uint32_t queue = 0; queue < hw->mac.max_rx_queues; ++queue) {
        const uint32_t control = lorvex_read_reg(hw, RX_QUEUE_CONTROL(queue));
        lorvex_write_reg(hw, RX_QUEUE_CONTROL(queue), (control & ~QUEUE_ENABLE) | QUEUE_FLUSH);
    }
    // Pushes the queue writes out first, so the 2 ms run from when the device has them and not
    // from when they were posted.
    lorvex_flush(hw);
    VekDelayMilliseconds(kQueueFlushMs);
    return lorvex_disable_pcie_master(hw);
}

lorvex_status lorvex_clear_hw_cntrs_generic(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_mac_type type = hw->mac.type;
    // Picks the groups that go with this type. Those marked ALL are read in either case.
    const auto own = type >= lorvex_mac_V129 ? COUNTER_GROUP::LATER : COUNTER_GROUP::V128;
    for (const COUNTER_GROUP& group : kCounters) {
        if (group.Types == COUNTER_GROUP::ALL || group.Types == own) ClearCounters(hw, group);
    }
    // These two types have more counters in the PHY, reached over its own registers. The PHY must
    // be identified before that, which happens here if its id is still 0. Failures are ignored:
    // the MAC's counters have been read by then, and the result is success.
    if ((type == lorvex_mac_V344 || type == lorvex_mac_V345) && !hw->mac.fixed_link_platform) {
        if (hw->phy.id == 0) (void)lorvex_identify_phy(hw);
        for (const uint32_t counter : kPhyCounters) {
            uint16_t count = 0;
            (void)hw->phy.ops.read_phy_reg(hw, counter, PHY_PCS_DEVICE, &count);
        }
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_get_mac_addr_generic(lorvex_hw* hw, uint8_t* address) {
    VekTraceEntry();
    const uint64_t high = lorvex_read_reg(hw, LORVEX_ADDRESS_HIGH(0));
    // The low register holds the first four bytes, lowest first. Low 0x44332211 and high 0x6655
    // give 11 22 33 44 55 66. The upper half of the high register never reaches the address.
    const uint64_t both = high << 32 | lorvex_read_reg(hw, LORVEX_ADDRESS_LOW(0));
    for (uint32_t i = 0; i < 6; ++i) address[i] = static_cast<uint8_t>(both >> 8 * i);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_get_bus_info_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_set_bus_link_info(hw, lorvex_read_pci_cfg(hw, PCI_LINK_STATUS));
    return LORVEX_SUCCESS;
}

void lorvex_set_bus_link_info(lorvex_hw* hw, uint16_t link_status) {
    VekTraceEntry();
    // A type set earlier is kept.
    if (hw->bus.type == 0) hw->bus.type = BUS_PCI_EXPRESS;
    const uint32_t lanes = GetBits(link_status, PCI_LINK_WIDTH);
    // A status of 0x0083 has 8 in the width field and 3 in the speed field: eight lanes at 8000.
    // Values outside the known ones become 0, for unknown.
    hw->bus.width = lanes == 1 || lanes == 2 || lanes == 4 || lanes == 8 ? lanes : 0;
    const uint32_t speed = GetBits(link_status, PCI_LINK_SPEED);
    hw->bus.speed = speed == 1 ? 2500 : speed == 2 ? 5000 : speed == 3 ? 8000 : 0;
    // Goes through the table, so a generation's own way of finding the port is used where it has
    // one.
    hw->mac.ops.set_lan_id(hw);
}

void lorvex_set_lan_id_multi_port_pcie(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_bus_info& bus = hw->bus;
    bus.func = bus.lan_id = GetBits(lorvex_read_reg(hw, LORVEX_STATUS), LORVEX_STATUS_LAN_ID);
    // Swapped ports exchange their function numbers, 0 for 1 and 1 for 0. lan_id keeps the number
    // from the status register, so the two may differ from here on.
    if (lorvex_read_reg(hw, hw->mac_regs->port_swap) & PORTS_SWAPPED) bus.func ^= 1;
    if (hw->device_id == VEK_DEVICE_V345A_P2) {
        uint16_t word = 0;
        (void)hw->eeprom.ops.read(hw, EEPROM_INSTANCE_WORD, &word);
        // Takes bit 4 of the word, so the instance is 0 or 1. It is 0 as well when the read leaves
        // the word alone.
        bus.instance_id = GetBits(word, EEPROM_INSTANCE);
    }
}

lorvex_status lorvex_disable_pcie_master(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_write_reg(hw, LORVEX_CTRL, LORVEX_CTRL_MASTER_DISABLE);
    const auto has_stopped = [hw] {
        return (lorvex_read_reg(hw, LORVEX_STATUS) & LORVEX_STATUS_MASTER_ENABLED) == 0;
    };
    // Looks once without a pause, which is enough on an idle device. After that it allows 800
    // polls of 100 us, or 80 ms.
    if (has_stopped() ||
        VekPoll(POLL_ORDER::PAUSE_THEN_READ, kMasterPolls, kMasterPauseUs, has_stopped)) {
        return LORVEX_SUCCESS;
    }

    lorvex_trace("GIO Master Disable bit didn't clear - requesting resets");
    // The request stays even if the transactions drain below and success is returned, so callers
    // must look at reset_flags and not at the status alone. From the V345 on the pending bit is
    // not polled at all.
    hw->mac.reset_flags |= LORVEX_RESET_AGAIN;
    if (hw->mac.type >= lorvex_mac_V345) return LORVEX_SUCCESS;

    const auto is_idle = [hw] {
        return (lorvex_read_pci_cfg(hw, PCI_DEVICE_STATUS) & PCI_TRANSACTIONS_PENDING) == 0;
    };
    if (VekPoll(POLL_ORDER::PAUSE_THEN_READ, lorvex_pcie_timeout_poll_count(hw), kMasterPauseUs,
                is_idle)) {
        return LORVEX_SUCCESS;
    }
    return lorvex_fail(LORVEX_FAIL_TRANSACTIONS_PENDING,
                       "PCIe transaction pending bit also did not clear.\n");
}

uint32_t lorvex_pcie_timeout_poll_count(lorvex_hw* hw) {
    const uint16_t control = lorvex_read_pci_cfg(hw, PCI_DEVICE_CONTROL_2);
    // Adds a tenth to the device's own completion timeout, so the poll outlasts it: 800 polls
    // become 880, and 1,300 become 1,430.
    return PollsOfCompletionTimeout(GetBits(control, PCI_COMPLETION_TIMEOUT)) * 11 / 10;
}

uint16_t lorvex_get_pcie_msix_count_generic(lorvex_hw* hw) {
    VekTraceEntry();
    switch (hw->mac.type) {
        case lorvex_mac_V128:
            // The V128 has its MSI-X control word at another offset and a lower cap, 19 in place
            // of 64.
            return CountVectors(hw, PCI_MSIX_CONTROL_OF_V128, 19);
        case lorvex_mac_V129:
        case lorvex_mac_V344:
        case lorvex_mac_V345:
        case lorvex_mac_V345EM_x:
        case lorvex_mac_V345EM_a:
            return CountVectors(hw, PCI_MSIX_CONTROL, 64);
        case lorvex_mac_none:
        case lorvex_mac_V129_vf:
        case lorvex_mac_V344_vf:
        case lorvex_mac_V345_vf:
        case lorvex_mac_V345EM_x_vf:
        case lorvex_mac_V345EM_a_vf:
            break;
    }
    // Virtual functions and an unset type get 1 without a look at the configuration space. The
    // switch names them instead of using a default, so a compiler can warn when a new type is not
    // handled.
    return 1;
}
