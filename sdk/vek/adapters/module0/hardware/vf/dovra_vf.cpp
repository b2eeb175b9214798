#include "module0/hardware/vf/dovra_vf.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_mailbox.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/phy/dovra_phy.h"

namespace {

// The first word of a message.
constexpr uint32_t MESSAGE_ACCEPTED = 0x8000'0000;
constexpr uint32_t MESSAGE_REFUSED = 0x4000'0000;
constexpr uint32_t MESSAGE_PORT_READY = 0x2000'0000;
constexpr BIT_FIELD MESSAGE_ARGUMENT = Bits(23, 16);
constexpr uint32_t MESSAGE_RESET = 1;
constexpr uint32_t MESSAGE_SET_ADDRESS = 2;
constexpr uint32_t MESSAGE_SET_MULTICAST = 3;
constexpr uint32_t MESSAGE_SET_VLAN = 4;
constexpr uint32_t MESSAGE_SET_MAX_FRAME = 5;
constexpr uint32_t MESSAGE_SET_PROMISCUOUS = 6;

constexpr uint16_t kAddressMessageWords = 3;
constexpr uint32_t kMostHashes = 2 * (DOVRA_MAILBOX_WORDS - 1);
constexpr uint32_t kLastPromiscuousMode = 3;

constexpr uint32_t kResetReads = 200;
constexpr uint32_t kResetPauseUs = 5;
constexpr uint32_t kMailboxPolls = 2'000;
constexpr uint32_t kResetReplyMs = 10;

// The reply, of the same size, replaces the message.
dovra_status Exchange(dovra_hw* hw, uint32_t* message, uint16_t size) {
    const dovra_status status = hw->mbx.ops.write_posted(hw, message, size, 0);
    return status != DOVRA_SUCCESS ? status : hw->mbx.ops.read_posted(hw, message, size, 0);
}

bool SawReset(dovra_hw* hw) { return hw->mbx.ops.check_for_rst(hw, 0) == DOVRA_SUCCESS; }

dovra_status dovra_acquire_vf(dovra_hw* hw) { return DOVRA_FAIL_PHY; }

void dovra_release_vf(dovra_hw* hw) {}

dovra_status dovra_setup_link_vf(dovra_hw* hw) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_bus_info_pcie_vf(dovra_hw* hw) {
    VekTraceEntry();
    hw->bus.type = dovra_bus_virtual;
    hw->bus.speed = dovra_speed_2500_mts;
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_link_up_info_vf(dovra_hw* hw, uint16_t* speed, uint16_t* duplex) {
    VekTraceEntry();
    dovra_read_speed_and_duplex(hw, speed, duplex);
    return DOVRA_SUCCESS;
}

dovra_status dovra_reset_hw_vf(dovra_hw* hw) {
    VekTraceEntry();
    dovra_trace("Issuing a function level reset to MAC");
    dovra_set_reg_bits(hw, DOVRA_CTRL, DOVRA_CTRL_RESET);
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kResetReads, kResetPauseUs,
                 [&] { return !SawReset(hw); })) {
        return DOVRA_FAIL_MAC_INIT;
    }

    hw->mbx.timeout_polls = kMailboxPolls;
    uint32_t message[kAddressMessageWords] = {MESSAGE_RESET};
    (void)hw->mbx.ops.write_posted(hw, message, 1, 0);
    VekDelayMilliseconds(kResetReplyMs);
    const dovra_status status = hw->mbx.ops.read_posted(hw, message, kAddressMessageWords, 0);
    if (status != DOVRA_SUCCESS) return status;
    if (message[0] != (MESSAGE_RESET | MESSAGE_ACCEPTED)) return DOVRA_FAIL_MAC_INIT;
    std::memcpy(hw->mac.perm_addr, &message[1], DOVRA_ADDRESS_BYTES);
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_mac_addr_vf(dovra_hw* hw) {
    VekTraceEntry();
    std::ranges::copy(hw->mac.perm_addr, hw->mac.addr);
    return DOVRA_SUCCESS;
}

// Never fails: the initialisation goes on without a port that answers.
dovra_status dovra_rar_set_vf(dovra_hw* hw, const uint8_t* address, uint32_t index) {
    VekTraceEntry();
    uint32_t message[kAddressMessageWords] = {MESSAGE_SET_ADDRESS};
    std::memcpy(&message[1], address, DOVRA_ADDRESS_BYTES);
    if (Exchange(hw, message, kAddressMessageWords) == DOVRA_SUCCESS &&
        (message[0] & ~MESSAGE_PORT_READY) == (MESSAGE_SET_ADDRESS | MESSAGE_REFUSED)) {
        (void)dovra_read_mac_addr_vf(hw);
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_hw_vf(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_rar_set_vf(hw, hw->mac.addr, 0);
}

void dovra_update_mc_addr_list_vf(dovra_hw* hw, const uint8_t* addresses, uint32_t count) {
    VekTraceEntry();
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: MC Addr Count = %d\n", __func__, count);
    count = std::min(count, kMostHashes);
    uint32_t message[DOVRA_MAILBOX_WORDS] = {
        PutBits(MESSAGE_SET_MULTICAST, MESSAGE_ARGUMENT, count)};
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t hash = dovra_hash_mc_addr_vf(hw, addresses + i * DOVRA_ADDRESS_BYTES);
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Hash value = 0x%03X\n", __func__, hash);
        message[1 + i / 2] |= (hash & UINT16_MAX) << 16 * (i % 2);
    }
    (void)dovra_vf_send_and_read_ack(hw, message, DOVRA_MAILBOX_WORDS);
}

// The link counts once the port's last message shows it ready, and contact has not been lost.
dovra_status dovra_check_for_link_vf(dovra_hw* hw) {
    VekTraceEntry();
    if (SawReset(hw) || hw->mbx.timeout_polls == 0) hw->mac.get_link_status = true;
    if (!hw->mac.get_link_status) return DOVRA_SUCCESS;
    if ((dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP) == 0) return DOVRA_SUCCESS;

    uint32_t word = 0;
    if (hw->mbx.ops.read(hw, &word, 1, 0) != DOVRA_SUCCESS) return DOVRA_SUCCESS;  // next time
    if ((word & MESSAGE_PORT_READY) == 0)
        return word & MESSAGE_REFUSED ? DOVRA_FAIL_MAC_INIT : DOVRA_SUCCESS;
    if (hw->mbx.timeout_polls == 0) return DOVRA_FAIL_MAC_INIT;
    hw->mac.get_link_status = false;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_phy_params_vf(dovra_hw* hw) {
    VekTraceEntry();
    hw->phy.type = dovra_phy_vf;
    hw->phy.ops.acquire = dovra_acquire_vf;
    hw->phy.ops.release = dovra_release_vf;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_nvm_params_vf(dovra_hw* hw) {
    VekTraceEntry();
    hw->nvm.type = dovra_nvm_none;
    hw->nvm.ops.acquire = dovra_acquire_vf;
    hw->nvm.ops.release = dovra_release_vf;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_mac_params_vf(dovra_hw* hw) {
    VekTraceEntry();
    hw->phy.media_type = dovra_media_unknown;
    dovra_mac_info& mac = hw->mac;
    mac.asf_firmware_present = false;
    mac.arc_subsystem_valid = false;
    mac.adaptive_ifs = false;
    mac.mta_reg_count = 128;
    mac.rar_entry_count = 1;

    mac.ops.setup_link = dovra_setup_link_vf;
    mac.ops.get_bus_info = dovra_get_bus_info_pcie_vf;
    mac.ops.reset_hw = dovra_reset_hw_vf;
    mac.ops.init_hw = dovra_init_hw_vf;
    mac.ops.check_for_link = dovra_check_for_link_vf;
    mac.ops.get_link_up_info = dovra_get_link_up_info_vf;
    mac.ops.update_mc_addr_list = dovra_update_mc_addr_list_vf;
    mac.ops.rar_set = dovra_rar_set_vf;
    mac.ops.read_mac_addr = dovra_read_mac_addr_vf;
    return DOVRA_SUCCESS;
}

}  // namespace

void dovra_init_function_pointers_vf(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_vf;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_vf;
    hw->phy.ops.init_phy_params = dovra_init_phy_params_vf;
    hw->mbx.ops.init_mbx_params = dovra_init_mbx_params_vf;
}

uint32_t dovra_hash_mc_addr_vf(dovra_hw* hw, const uint8_t* address) {
    VekTraceEntry();
    return dovra_multicast_hash(hw->mac.mta_reg_count, /*filter_type=*/0, address);
}

dovra_status dovra_vf_send_and_read_ack(dovra_hw* hw, const uint32_t* message, uint16_t size) {
    VekTraceEntry();
    const dovra_status status = hw->mbx.ops.write_posted(hw, message, size, 0);
    if (status != DOVRA_SUCCESS) return status;
    uint32_t reply[DOVRA_MAILBOX_WORDS];
    return hw->mbx.ops.read_posted(hw, reply, DOVRA_MAILBOX_WORDS, 0);
}

dovra_status dovra_vf_set_vlan(dovra_hw* hw, uint16_t vlan_id, bool add) {
    VekTraceEntry();
    const uint32_t message[] = {PutBits(MESSAGE_SET_VLAN, MESSAGE_ARGUMENT, add), vlan_id};
    return dovra_vf_send_and_read_ack(hw, message, std::size(message));
}

dovra_status dovra_vf_set_max_frame(dovra_hw* hw, uint16_t size) {
    VekTraceEntry();
    const uint32_t message[] = {MESSAGE_SET_MAX_FRAME, size};
    return dovra_vf_send_and_read_ack(hw, message, std::size(message));
}

dovra_status dovra_vf_set_promiscuous(dovra_hw* hw, uint32_t mode) {
    VekTraceEntry();
    if (mode > kLastPromiscuousMode) return DOVRA_FAIL_MAC_INIT;
    uint32_t message = PutBits(MESSAGE_SET_PROMISCUOUS, MESSAGE_ARGUMENT, mode);
    const dovra_status status = Exchange(hw, &message, 1);
    if (status != DOVRA_SUCCESS) return status;
    return message & MESSAGE_ACCEPTED ? DOVRA_SUCCESS : DOVRA_FAIL_MAC_INIT;
}
