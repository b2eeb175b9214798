// The messages between a virtual and a physical function, at both ends. The physical one trusts
// nothing in them: glort and VSI come from its own record of the sender.
#include <cstddef>

#include "module6/hardware/jorsk_common.h"
#include "module6/hardware/jorsk_iov.h"
#include "module6/hardware/jorsk_messages.h"
#include "module6/hardware/jorsk_pf.h"
#include "module6/hardware/jorsk_registers.h"

namespace {

constexpr BIT_FIELD VLAN_ID = Bits(11, 0);

// From the widest mode to the narrowest.
constexpr uint8_t kXcastModes[] = {2, 0, 1, JORSK_XCAST_NONE};

constexpr uint8_t ModeBit(uint8_t mode) { return static_cast<uint8_t>(1 << mode); }

// ---- At the virtual function

jorsk_status SendAddress(jorsk_hw* hw, uint16_t attribute, const uint8_t* address, uint16_t vlan,
                         bool add) {
    uint32_t message[4];
    (void)jorsk_tlv_msg_init(message, JORSK_VF_MESSAGE_MAC_VLAN);
    (void)jorsk_tlv_attr_put_mac_vlan(message, attribute, address,
                                      add ? vlan : vlan | JORSK_VLAN_REMOVE);
    return jorsk_send(hw, message);
}

jorsk_status jorsk_msg_mac_vlan_vf(jorsk_hw* hw, const uint32_t* const* results,
                                   jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    uint16_t vlan = 0;
    const jorsk_status status =
        jorsk_tlv_attr_get_mac_vlan(results[JORSK_MAC_VLAN_DEFAULT], hw->mac.address, &vlan);
    if (status != JORSK_SUCCESS) return status;
    hw->mac.default_vlan = GetBits(vlan, VLAN_ID);
    hw->mac.vlan_override = (vlan & JORSK_VLAN_IMPOSED) != 0;
    return JORSK_SUCCESS;
}

jorsk_status jorsk_msg_lport_state_vf(jorsk_hw* hw, const uint32_t* const* results,
                                      jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    hw->mac.dglort_map = results[JORSK_LPORT_READY] != nullptr ? JORSK_MAP_EXACT : JORSK_MAP_NONE;
    return JORSK_SUCCESS;
}

// ---- At the physical function

jorsk_vf_info* SenderOf(jorsk_mbx_info* mailbox) {
    static_assert(offsetof(jorsk_vf_info, mailbox) == 0);
    return reinterpret_cast<jorsk_vf_info*>(mailbox);
}

jorsk_status jorsk_iov_msg_msix_pf(jorsk_hw* hw, const uint32_t* const* results,
                                   jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    return hw->iov.ops.assign_vf_interrupt_moderator(hw, SenderOf(mailbox)->index);
}

jorsk_status GrantVlans(jorsk_hw* hw, const jorsk_vf_info* vf, const uint32_t* attribute) {
    uint32_t vlans = 0;
    const jorsk_status status = jorsk_tlv_attr_get_value(attribute, &vlans, sizeof vlans);
    if (status != JORSK_SUCCESS) return status;
    const bool set = (vlans & JORSK_VLAN_REMOVE) == 0;
    vlans &= ~uint32_t{JORSK_VLAN_REMOVE};
    if (GetBits(vlans, JORSK_VLANS_FURTHER) == 0) {
        const int32_t vlan = jorsk_iov_select_vlan_pf(vf, static_cast<uint16_t>(vlans));
        if (vlan < 0) return jorsk_status{vlan};
        vlans = static_cast<uint32_t>(vlan);
    } else if (vf->pf_vlan != 0) {
        return JORSK_FAIL_PARAMETER;
    }
    return hw->mac.ops.update_vlan_table(hw, vlans, vf->vsi, set);
}

bool MayUseAddress(const jorsk_vf_info* vf, const uint8_t* address, bool multicast) {
    if (multicast) {
        return (GetBits(vf->flags, JORSK_VF_CURRENT_MODE) & ~ModeBit(JORSK_XCAST_NONE)) != 0;
    }
    return !jorsk_is_unicast(vf->address) || jorsk_is_same_address(address, vf->address);
}

jorsk_status GrantAddress(jorsk_hw* hw, const jorsk_vf_info* vf, const uint32_t* attribute,
                          bool multicast) {
    uint8_t address[JORSK_ADDRESS_BYTES];
    uint16_t word = 0;
    const jorsk_status status = jorsk_tlv_attr_get_mac_vlan(attribute, address, &word);
    if (status != JORSK_SUCCESS) return status;
    if (!MayUseAddress(vf, address, multicast)) return JORSK_FAIL_PARAMETER;
    const bool add = (word & JORSK_VLAN_REMOVE) == 0;
    const int32_t selected = jorsk_iov_select_vlan_pf(vf, GetBits(word, JORSK_VLANS_FIRST));
    if (selected < 0) return jorsk_status{selected};
    const auto vlan = static_cast<uint16_t>(selected);
    return multicast ? hw->mac.ops.update_mc_addr(hw, vf->glort, address, vlan, add)
                     : hw->mac.ops.update_uc_addr(hw, vf->glort, address, vlan, add, 0);
}

jorsk_status jorsk_iov_msg_mac_vlan_pf(jorsk_hw* hw, const uint32_t* const* results,
                                       jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    const jorsk_vf_info* vf = SenderOf(mailbox);
    if (!jorsk_is_lport_up(vf)) return JORSK_FAIL_PARAMETER;
    jorsk_status status = JORSK_SUCCESS;
    if (results[JORSK_MAC_VLAN_RANGE] != nullptr) {
        status = GrantVlans(hw, vf, results[JORSK_MAC_VLAN_RANGE]);
    }
    if (status == JORSK_SUCCESS && results[JORSK_MAC_VLAN_UNICAST] != nullptr) {
        status = GrantAddress(hw, vf, results[JORSK_MAC_VLAN_UNICAST], false);
    }
    if (status == JORSK_SUCCESS && results[JORSK_MAC_VLAN_MULTICAST] != nullptr) {
        status = GrantAddress(hw, vf, results[JORSK_MAC_VLAN_MULTICAST], true);
    }
    return status;
}

// The switch manager hears of it when the port comes up or goes down; `mode_bits` 0 is down.
jorsk_status EnterMode(jorsk_hw* hw, jorsk_vf_info* vf, uint8_t mode_bits) {
    const bool up = mode_bits != 0;
    if (up != jorsk_is_lport_up(vf)) {
        const jorsk_status status = jorsk_update_lport_state_pf(hw, vf->glort, 1, up);
        if (status != JORSK_SUCCESS) return status;
    }
    vf->flags = PutBits(vf->flags, JORSK_VF_CURRENT_MODE, mode_bits);
    return JORSK_SUCCESS;
}

jorsk_status GrantXcastMode(jorsk_hw* hw, jorsk_vf_info* vf, const uint32_t* attribute) {
    uint8_t mode = 0;
    if (jorsk_tlv_attr_get_value(attribute, &mode, sizeof mode) != JORSK_SUCCESS) {
        return JORSK_FAIL_PARAMETER;
    }
    mode = jorsk_iov_fallback_xcast_mode_pf(vf, mode);
    if ((GetBits(vf->flags, JORSK_VF_CURRENT_MODE) & ModeBit(mode)) == 0) {
        (void)jorsk_update_xcast_mode_pf(hw, vf->glort, mode);
    }
    return EnterMode(hw, vf, mode != JORSK_XCAST_DISABLED ? ModeBit(mode) : 0);
}

jorsk_status EnableLport(jorsk_hw* hw, jorsk_vf_info* vf) {
    // A port that is up already goes down first, so that it starts afresh.
    const jorsk_status status = EnterMode(hw, vf, 0);
    (void)hw->iov.ops.configure_vf_rate(hw, vf->index, vf->rate);
    uint32_t reply[2];
    (void)jorsk_tlv_msg_init(reply, JORSK_VF_MESSAGE_LPORT_STATE);
    (void)jorsk_tlv_attr_put_bool(reply, JORSK_LPORT_READY);
    (void)vf->mailbox.ops.enqueue_message(hw, &vf->mailbox, reply);
    return status != JORSK_SUCCESS ? status : EnterMode(hw, vf, ModeBit(JORSK_XCAST_NONE));
}

jorsk_status jorsk_iov_msg_lport_state_pf(jorsk_hw* hw, const uint32_t* const* results,
                                          jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    jorsk_vf_info* vf = SenderOf(mailbox);
    const bool has_lport = (vf->flags & ModeBit(JORSK_XCAST_NONE)) != 0;
    if (!has_lport) return JORSK_FAIL_PARAMETER;
    if (results[JORSK_LPORT_XCAST_MODE] != nullptr) {
        return GrantXcastMode(hw, vf, results[JORSK_LPORT_XCAST_MODE]);
    }
    return results[JORSK_LPORT_DISABLE] != nullptr ? EnterMode(hw, vf, 0) : EnableLport(hw, vf);
}

constexpr jorsk_attribute_rule kMacVlan[] = {
    {JORSK_MAC_VLAN_RANGE, JORSK_TLV_UNSIGNED, 4},
    {JORSK_MAC_VLAN_FLAG, JORSK_TLV_FLAG, 0},
    {JORSK_MAC_VLAN_UNICAST, JORSK_TLV_MAC_VLAN, JORSK_ADDRESS_BYTES},
    {JORSK_MAC_VLAN_DEFAULT, JORSK_TLV_MAC_VLAN, JORSK_ADDRESS_BYTES},
    {JORSK_MAC_VLAN_MULTICAST, JORSK_TLV_MAC_VLAN, JORSK_ADDRESS_BYTES},
    {JORSK_TLV_END, 0, 0},
};

constexpr jorsk_attribute_rule kLportState[] = {
    {JORSK_LPORT_DISABLE, JORSK_TLV_FLAG, 0},
    {JORSK_LPORT_XCAST_MODE, JORSK_TLV_UNSIGNED, 1},
    {JORSK_LPORT_READY, JORSK_TLV_FLAG, 0},
    {JORSK_TLV_END, 0, 0},
};

}  // namespace

constinit const jorsk_message_handler JORSK_MESSAGES_FROM_PF[] = {
    {JORSK_TEST_MESSAGE, JORSK_TEST_ATTRIBUTES, jorsk_tlv_msg_test},
    {JORSK_VF_MESSAGE_MAC_VLAN, kMacVlan, jorsk_msg_mac_vlan_vf},
    {JORSK_VF_MESSAGE_LPORT_STATE, kLportState, jorsk_msg_lport_state_vf},
    {JORSK_TLV_END, nullptr, jorsk_tlv_msg_error},
};

constinit const jorsk_message_handler JORSK_MESSAGES_FROM_VF[] = {
    {JORSK_TEST_MESSAGE, JORSK_TEST_ATTRIBUTES, jorsk_tlv_msg_test},
    {JORSK_VF_MESSAGE_MSIX, nullptr, jorsk_iov_msg_msix_pf},
    {JORSK_VF_MESSAGE_MAC_VLAN, kMacVlan, jorsk_iov_msg_mac_vlan_pf},
    {JORSK_VF_MESSAGE_LPORT_STATE, kLportState, jorsk_iov_msg_lport_state_pf},
    {JORSK_TLV_END, nullptr, jorsk_tlv_msg_error},
};

// ---- A virtual function's requests

jorsk_status jorsk_update_vlan_table_vf(jorsk_hw* hw, uint32_t vlans, uint8_t vsi, bool set) {
    if (vsi != 0 || static_cast<uint16_t>(vlans) >= JORSK_VLAN_COUNT ||
        GetBits(vlans, JORSK_VLANS_FURTHER) >= JORSK_VLAN_COUNT) {
        return JORSK_FAIL_PARAMETER;
    }
    return jorsk_send_number(hw, JORSK_VF_MESSAGE_MAC_VLAN, JORSK_MAC_VLAN_RANGE,
                             set ? vlans : vlans | JORSK_VLAN_REMOVE);
}

jorsk_status jorsk_update_uc_addr_vf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add, uint8_t flags) {
    VekTraceEntry();
    if (vlan >= JORSK_VLAN_COUNT || !jorsk_is_unicast(address)) return JORSK_FAIL_PARAMETER;
    if (jorsk_is_unicast(hw->mac.address) && !jorsk_is_same_address(address, hw->mac.address)) {
        return JORSK_FAIL_PARAMETER;
    }
    return SendAddress(hw, JORSK_MAC_VLAN_UNICAST, address, vlan, add);
}

jorsk_status jorsk_update_mc_addr_vf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add) {
    VekTraceEntry();
    if (vlan >= JORSK_VLAN_COUNT || !jorsk_is_multicast(address)) return JORSK_FAIL_PARAMETER;
    return SendAddress(hw, JORSK_MAC_VLAN_MULTICAST, address, vlan, add);
}

jorsk_status jorsk_update_interrupt_moderator_vf(jorsk_hw* hw) {
    uint32_t message[1];
    (void)jorsk_tlv_msg_init(message, JORSK_VF_MESSAGE_MSIX);
    return jorsk_send(hw, message);
}

jorsk_status jorsk_update_lport_state_vf(jorsk_hw* hw, uint16_t glort, uint16_t count,
                                         bool enable) {
    VekTraceEntry();
    hw->mac.dglort_map = JORSK_MAP_NONE;
    uint32_t message[2];
    (void)jorsk_tlv_msg_init(message, JORSK_VF_MESSAGE_LPORT_STATE);
    if (!enable) (void)jorsk_tlv_attr_put_bool(message, JORSK_LPORT_DISABLE);
    return jorsk_send(hw, message);
}

jorsk_status jorsk_update_xcast_mode_vf(jorsk_hw* hw, uint16_t glort, uint8_t mode) {
    VekTraceEntry();
    if (mode > JORSK_XCAST_NONE) return JORSK_FAIL_PARAMETER;
    return jorsk_send_number(hw, JORSK_VF_MESSAGE_LPORT_STATE, JORSK_LPORT_XCAST_MODE, mode, 1);
}

// ---- What a physical function grants of them

uint8_t jorsk_iov_fallback_xcast_mode_pf(const jorsk_vf_info* vf, uint8_t mode) {
    VekTraceEntry();
    bool reached = false;
    for (const uint8_t candidate : kXcastModes) {
        reached = reached || candidate == mode;
        if (reached && (GetBits(vf->flags, JORSK_VF_ALLOWED_MODES) & ModeBit(candidate)) != 0) {
            return candidate;
        }
    }
    return JORSK_XCAST_DISABLED;
}

int32_t jorsk_iov_select_vlan_pf(const jorsk_vf_info* vf, uint16_t vlan) {
    VekTraceEntry();
    if (vlan == 0) return jorsk_default_vlan_of(vf);
    if (vf->pf_vlan != 0 && vf->pf_vlan != vlan) return JORSK_FAIL_PARAMETER;
    return vlan;
}
