// The messages between a physical function and the switch manager.
#include "module6/hardware/jorsk_common.h"
#include "module6/hardware/jorsk_iov.h"
#include "module6/hardware/jorsk_mbx_transfer.h"
#include "module6/hardware/jorsk_messages.h"
#include "module6/hardware/jorsk_registers.h"

namespace {

constexpr uint16_t MESSAGE_XCAST_MODE = 1;
constexpr uint16_t MESSAGE_ADDRESS = 2;
constexpr uint16_t MESSAGE_LPORT_MAP = 0x100;
constexpr uint16_t MESSAGE_LPORT_ENABLE = 0x200;
constexpr uint16_t MESSAGE_LPORT_DISABLE = 0x201;
constexpr uint16_t MESSAGE_PORT_VLAN = 0x400;

constexpr uint16_t ATTRIBUTE_ERROR = 0;
constexpr uint16_t ATTRIBUTE_LPORT_MAP = 1;
constexpr uint16_t ATTRIBUTE_XCAST_MODE = 2;
constexpr uint16_t ATTRIBUTE_ADDRESS = 3;
constexpr uint16_t ATTRIBUTE_LPORTS = 12;
constexpr uint16_t ATTRIBUTE_PORT_VLAN = 13;

// The attributes that say something about a logical port.
constexpr BIT_FIELD PORT_VALUE = Bits(31, 16);
constexpr BIT_FIELD PORT_GLORT = Bits(15, 0);

// Mask 0xFF00 over glort 0x7000: under this map the glorts 0x7000 to 0x70FF pass
// jorsk_glort_valid_pf.
constexpr uint32_t kTestPlatformMap = 0xFF00'7000;

// The body of an address request, laid out as it travels. With the 32-bit member first there is no
// padding; 01:02:03:04:05:06 gives first_bytes 0x0102 and last_bytes 0x03040506.
struct ADDRESS_RECORD {
    uint32_t last_bytes;  // of the address, the first of them highest
    uint16_t first_bytes;
    uint16_t vlan;
    uint16_t glort;
    uint8_t flags;
    uint8_t remove;
};
static_assert(sizeof(ADDRESS_RECORD) == 12);

// Packs both numbers into one attribute, the port in the low half and the value in the high half:
// three ports from glort 0x1234 travel as 0x0003'1234.
jorsk_status SendAboutPort(jorsk_hw* hw, uint16_t id, uint16_t attribute, uint16_t glort,
                           uint16_t value) {
    return jorsk_send_number(hw, id, attribute, PutBits(uint32_t{glort}, PORT_VALUE, value));
}

// Takes over the map that all glort checks here are made against. A refused map leaves the old one
// in force.
jorsk_status jorsk_msg_lport_map_pf(jorsk_hw* hw, const uint32_t* const* results,
                                    jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    uint32_t map = 0;
    const jorsk_status status = jorsk_tlv_attr_get_value(results[ATTRIBUTE_LPORT_MAP], &map, 4);
    if (status != JORSK_SUCCESS) return status;
    const uint32_t mask = GetBits(map, JORSK_MAP_MASK);
    // A valid mask is a run of ones from the top bit down. Adding its lowest set bit then carries
    // out of the field: 0xFF00 + 0x0100 = 0x10000, but 0xF0F0 + 0x0010 = 0xF100. A mask of 0,
    // which would let every glort through, gives 0 and is refused too.
    const bool is_prefix = mask + (mask & (0 - mask)) == MaxBits(JORSK_MAP_MASK) + 1;
    // A glort bit outside the mask, as in 0x7001 under 0xFF00, could not be matched by any port,
    // since ports are masked before they are compared.
    if (!is_prefix || (GetBits(map, JORSK_MAP_GLORT) & ~mask) != 0) return JORSK_FAIL_PARAMETER;
    hw->mac.dglort_map = map;
    return JORSK_SUCCESS;
}

// The VLAN is in the high half, the glort in the low one. Under map 0xFF00'7000, 0x0FFF'70FF sets
// VLAN 4095; 0x1000'7001 fails on the VLAN and 0x0005'7100 on the glort.
jorsk_status jorsk_msg_update_pvid_pf(jorsk_hw* hw, const uint32_t* const* results,
                                      jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    uint32_t word = 0;
    const jorsk_status status = jorsk_tlv_attr_get_value(results[ATTRIBUTE_PORT_VLAN], &word, 4);
    if (status != JORSK_SUCCESS) return status;
    const uint32_t vlan = GetBits(word, PORT_VALUE);
    if (!jorsk_glort_valid_pf(hw, GetBits(word, PORT_GLORT)) || vlan >= JORSK_VLAN_COUNT) {
        return JORSK_FAIL_PARAMETER;
    }
    hw->mac.default_vlan = static_cast<uint16_t>(vlan);
    return JORSK_SUCCESS;
}

// Keeps the record of the manager's reply for others to read; a later reply overwrites it. What
// the manager thought of a request is found there, not in the status that sending it returned.
jorsk_status jorsk_msg_err_pf(jorsk_hw* hw, const uint32_t* const* results,
                              jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    return jorsk_tlv_attr_get_le_struct(results[ATTRIBUTE_ERROR], &hw->manager_error,
                                        sizeof hw->manager_error);
}

constexpr jorsk_attribute_rule kReply[] = {
    {ATTRIBUTE_ERROR, JORSK_TLV_STRUCTURE, sizeof(jorsk_swm_error)},
    {JORSK_TLV_END, 0, 0},
};

constexpr jorsk_attribute_rule kLportMap[] = {
    {ATTRIBUTE_ERROR, JORSK_TLV_STRUCTURE, sizeof(jorsk_swm_error)},
    {ATTRIBUTE_LPORT_MAP, JORSK_TLV_UNSIGNED, 4},
    {JORSK_TLV_END, 0, 0},
};

constexpr jorsk_attribute_rule kPortVlan[] = {
    {ATTRIBUTE_PORT_VLAN, JORSK_TLV_UNSIGNED, 4},
    {JORSK_TLV_END, 0, 0},
};

}  // namespace

// Replies carry the id of their request, hence the error handler beside the ids that are sent
// below. Ids must ascend, here and in the attribute rules, or registering the table fails; the
// last row takes every id not listed.
constinit const jorsk_message_handler JORSK_MESSAGES_FROM_MANAGER[] = {
    {MESSAGE_XCAST_MODE, kReply, jorsk_msg_err_pf},
    {MESSAGE_ADDRESS, kReply, jorsk_msg_err_pf},
    {MESSAGE_LPORT_MAP, kLportMap, jorsk_msg_lport_map_pf},
    {MESSAGE_LPORT_ENABLE, kReply, jorsk_msg_err_pf},
    {MESSAGE_LPORT_DISABLE, kReply, jorsk_msg_err_pf},
    {MESSAGE_PORT_VLAN, kPortVlan, jorsk_msg_update_pvid_pf},
    {JORSK_TLV_END, nullptr, jorsk_tlv_msg_error},
};

bool jorsk_glort_valid_pf(jorsk_hw* hw, uint16_t glort) {
    VekTraceEntry();
    const uint32_t map = hw->mac.dglort_map;
    return (glort & GetBits(map, JORSK_MAP_MASK)) == GetBits(map, JORSK_MAP_GLORT);
}

// Asks with a bare header. The answer arrives in a later pass of `process` and is stored by
// jorsk_msg_lport_map_pf.
jorsk_status jorsk_request_lport_map_pf(jorsk_hw* hw) {
    VekTraceEntry();
    uint32_t message[3];
    // No manager answers on the test platform, so the reply is composed here first. The buffer is
    // sized for it: message header, attribute header and one value.
    if (hw->test_platform) {
        (void)jorsk_tlv_msg_init(message, MESSAGE_LPORT_MAP);
        (void)jorsk_tlv_attr_put_value(message, ATTRIBUTE_LPORT_MAP, kTestPlatformMap, 4);
        jorsk_sm_simulate_first_reply(hw, &hw->mailbox, message);
    }
    (void)jorsk_tlv_msg_init(message, MESSAGE_LPORT_MAP);
    return jorsk_send(hw, message);
}

// Both address kinds end here, after their callers have checked which kind it is.
jorsk_status jorsk_update_xc_addr_pf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add, uint8_t flags) {
    VekTraceEntry();
    // Removal is told by `add` alone, so the flag is cleared before the VLAN is compared with its
    // limit and put into the record.
    vlan &= ~JORSK_VLAN_REMOVE;
    if (!jorsk_glort_valid_pf(hw, glort) || vlan >= JORSK_VLAN_COUNT) return JORSK_FAIL_PARAMETER;
    // The third byte is widened before its shift by 24, because as a promoted int a byte of 0x80
    // or more would reach the sign bit.
    const ADDRESS_RECORD record = {
        .last_bytes = uint32_t{address[2]} << 24 | address[3] << 16 | address[4] << 8 | address[5],
        .first_bytes = static_cast<uint16_t>(address[0] << 8 | address[1]),
        .vlan = vlan,
        .glort = glort,
        .flags = flags,
        .remove = !add,
    };
    // Message header, attribute header and the three words of the record.
    uint32_t message[5];
    (void)jorsk_tlv_msg_init(message, MESSAGE_ADDRESS);
    (void)jorsk_tlv_attr_put_le_struct(message, ATTRIBUTE_ADDRESS, &record, sizeof record);
    return jorsk_send(hw, message);
}

jorsk_status jorsk_update_uc_addr_pf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add, uint8_t flags) {
    VekTraceEntry();
    if (!jorsk_is_unicast(address)) return JORSK_FAIL_PARAMETER;
    return jorsk_update_xc_addr_pf(hw, glort, address, vlan, add, flags);
}

jorsk_status jorsk_update_mc_addr_pf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add) {
    VekTraceEntry();
    if (!jorsk_is_multicast(address)) return JORSK_FAIL_PARAMETER;
    return jorsk_update_xc_addr_pf(hw, glort, address, vlan, add, 0);
}

jorsk_status jorsk_update_xcast_mode_pf(jorsk_hw* hw, uint16_t glort, uint8_t mode) {
    VekTraceEntry();
    // JORSK_XCAST_NONE is the highest mode, so one comparison covers the range.
    if (mode > JORSK_XCAST_NONE || !jorsk_glort_valid_pf(hw, glort)) return JORSK_FAIL_PARAMETER;
    return SendAboutPort(hw, MESSAGE_XCAST_MODE, ATTRIBUTE_XCAST_MODE, glort, mode);
}

jorsk_status jorsk_update_lport_state_pf(jorsk_hw* hw, uint16_t glort, uint16_t count,
                                         bool enable) {
    VekTraceEntry();
    // Comes before the glort check: no ports is a success, even for a glort outside the map, and
    // sends nothing.
    if (count == 0) return JORSK_SUCCESS;
    if (!jorsk_glort_valid_pf(hw, glort)) return JORSK_FAIL_PARAMETER;
    // Queued ahead of the disable, so the manager sees it while the port is still enabled. If it
    // fails, the disable is sent all the same.
    if (!enable) (void)jorsk_update_xcast_mode_pf(hw, glort, JORSK_XCAST_NONE);
    return SendAboutPort(hw, enable ? MESSAGE_LPORT_ENABLE : MESSAGE_LPORT_DISABLE,
                         ATTRIBUTE_LPORTS, glort, count);
}
