#include "module5/hardware/brenq_commands.h"

#include <algorithm>
#include <cstring>

#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "vek/os.h"

namespace {

constexpr brenq_aq_field kFirmwareBuild = AqDword(20);
constexpr brenq_aq_field kFirmwareMajor = AqWord(24);
constexpr brenq_aq_field kFirmwareMinor = AqWord(26);
constexpr brenq_aq_field kApiMajor = AqWord(28);
constexpr brenq_aq_field kApiMinor = AqWord(30);

constexpr brenq_aq_field kUnloading = AqDword(16);
constexpr brenq_aq_field kPfNumber = AqByte(16);
constexpr brenq_aq_field kShutDownAgent = AqByte(16);
constexpr brenq_aq_parameter kLeavePxeMode = {AqByte(16), 2};

constexpr brenq_aq_field kRegisterOffset = AqDword(20);
constexpr brenq_aq_field kRegisterValueHigh = AqDword(24);
constexpr brenq_aq_field kRegisterValue = AqDword(28);

constexpr brenq_aq_field kAddressFlags = AqWord(16);
constexpr brenq_aq_field kAddressHigh = AqWord(18);
constexpr brenq_aq_field kAddressLow = AqDword(20);

constexpr brenq_aq_field kRssVsi = AqWord(16);
constexpr BIT_FIELD kRssVsiValid = Bits(15, 15);
constexpr BIT_FIELD kRssVsiNumber = Bits(9, 0);
constexpr brenq_aq_field kRssPfTable = AqWord(18);

constexpr brenq_aq_field kTunnelPort = AqWord(16);
constexpr brenq_aq_field kTunnelIndex = AqByte(18);
constexpr brenq_aq_field kTunnelType = AqByte(21);

constexpr brenq_aq_field kMessageTarget = AqDword(16);

// From 4.2 on the firmware speaks API 1.2, even where it still says 1.1.
bool understates_api(uint16_t firmware_major, uint16_t firmware_minor, uint16_t api_major,
                     uint16_t api_minor) {
    const bool from_4_2 = firmware_major > 4 || (firmware_major == 4 && firmware_minor >= 2);
    return from_4_2 && api_major == 1 && api_minor == 1;
}

uint32_t big_endian(const uint8_t* bytes, uint32_t count) {
    uint32_t value = 0;
    for (uint32_t i = 0; i < count; ++i) value = value << 8 | bytes[i];
    return value;
}

// The firmware wants the buffer marked as read by it in both directions, and never as large.
brenq_status send_rss_command(brenq_hw* hw, uint16_t opcode, uint16_t vsi, bool pf_table,
                              void* buffer, uint16_t size) {
    const uint16_t valid_vsi = PutBits(GetBits(vsi, kRssVsiNumber), kRssVsiValid, 1);
    brenq_aq_desc desc = brenq_aq_build(opcode, {{kRssVsi, valid_vsi}, {kRssPfTable, pf_table}});
    desc.flags |= BRENQ_TO_FIRMWARE;
    return brenq_send_aq_command(hw, &desc, buffer, size, nullptr);
}

}  // namespace

brenq_status brenq_aq_get_firmware_version(brenq_hw* hw, uint32_t* build, uint16_t* firmware_major,
                                           uint16_t* firmware_minor, uint16_t* api_major,
                                           uint16_t* api_minor,
                                           const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_GET_VERSION);
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    if (status != BRENQ_SUCCESS) return status;
    brenq_aq_copy_out(desc, kFirmwareBuild, build);
    brenq_aq_copy_out(desc, kFirmwareMajor, firmware_major);
    brenq_aq_copy_out(desc, kFirmwareMinor, firmware_minor);
    brenq_aq_copy_out(desc, kApiMajor, api_major);
    brenq_aq_copy_out(desc, kApiMinor, api_minor);

    const bool all_asked = firmware_major && firmware_minor && api_major && api_minor;
    if (all_asked && understates_api(*firmware_major, *firmware_minor, *api_major, *api_minor)) {
        *api_minor = 2;
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_aq_announce_shutdown(brenq_hw* hw, bool unloading) {
    return brenq_aq_execute(hw, BRENQ_AQ_ANNOUNCE_SHUTDOWN, {{kUnloading, unloading}}, nullptr);
}

brenq_status brenq_aq_set_pf_context(brenq_hw* hw, uint8_t pf_number,
                                     const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_SET_PF_CONTEXT, {{kPfNumber, pf_number}}, details);
}

brenq_status brenq_aq_clear_pxe_mode(brenq_hw* hw, const brenq_aq_cmd_details* details) {
    const brenq_status status =
        brenq_aq_execute(hw, BRENQ_AQ_CLEAR_PXE_MODE, {kLeavePxeMode}, details);
    brenq_write_register(hw, BRENQ_PXE_MODE, PutBits(0u, BRENQ_PXE_MODE_LEAVE, 1));
    return status;
}

brenq_status brenq_aq_stop_lldp_agent(brenq_hw* hw, bool shut_down,
                                      const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_STOP_LLDP_AGENT, {{kShutDownAgent, shut_down}}, details);
}

brenq_status brenq_aq_read_rx_control(brenq_hw* hw, uint32_t offset, uint32_t* value,
                                      const brenq_aq_cmd_details* details) {
    if (value == nullptr) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_READ_RX_CONTROL, {{kRegisterOffset, offset}});
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    if (status == BRENQ_SUCCESS) *value = brenq_aq_get(desc, kRegisterValue);
    return status;
}

brenq_status brenq_aq_write_rx_control(brenq_hw* hw, uint32_t offset, uint32_t value,
                                       const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_WRITE_RX_CONTROL,
                            {{kRegisterOffset, offset}, {kRegisterValue, value}}, details);
}

brenq_status brenq_aq_debug_read_register(brenq_hw* hw, uint32_t offset, uint64_t* value,
                                          const brenq_aq_cmd_details* details) {
    if (value == nullptr) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_DEBUG_READ_REGISTER, {{kRegisterOffset, offset}});
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    if (status != BRENQ_SUCCESS) return status;
    const uint64_t high = brenq_aq_get(desc, kRegisterValueHigh);
    *value = high << 32 | brenq_aq_get(desc, kRegisterValue);
    return BRENQ_SUCCESS;
}

brenq_status brenq_aq_debug_write_register(brenq_hw* hw, uint32_t offset, uint64_t value,
                                           const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_DEBUG_WRITE_REGISTER,
                            {
                                {kRegisterOffset, offset},
                                {kRegisterValueHigh, static_cast<uint32_t>(value >> 32)},
                                {kRegisterValue, static_cast<uint32_t>(value)},
                            },
                            details);
}

brenq_status brenq_validate_mac_addr(const uint8_t* address) {
    VekTraceEntry();
    const bool zeros = std::all_of(address, address + BRENQ_MAC_ADDRESS_BYTES,
                                   [](uint8_t byte) { return byte == 0; });
    return zeros || brenq_is_multicast(address) ? BRENQ_BAD_MAC_ADDRESS : BRENQ_SUCCESS;
}

brenq_status brenq_aq_read_mac_addresses(brenq_hw* hw, uint16_t* flags,
                                         brenq_mac_addresses* addresses,
                                         const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_READ_MAC_ADDRESSES);
    const brenq_status status =
        brenq_aq_send_buffer(hw, &desc, BRENQ_FROM_FIRMWARE, addresses, sizeof *addresses, details);
    brenq_aq_copy_out(desc, kAddressFlags, flags);
    return status;
}

brenq_status brenq_aq_write_mac_address(brenq_hw* hw, uint16_t flags, const uint8_t* address,
                                        const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_WRITE_MAC_ADDRESS,
                            {
                                {kAddressFlags, flags},
                                {kAddressHigh, big_endian(address, 2)},
                                {kAddressLow, big_endian(address + 2, 4)},
                            },
                            details);
}

brenq_status brenq_read_lan_mac_address(brenq_hw* hw, uint8_t* address) {
    uint16_t flags = 0;
    brenq_mac_addresses addresses{};
    const brenq_status status = brenq_aq_read_mac_addresses(hw, &flags, &addresses);
    if (status == BRENQ_SUCCESS && (flags & BRENQ_LAN_ADDRESS_VALID) != 0) {
        std::memcpy(address, addresses.lan, sizeof addresses.lan);
    }
    return status;
}

brenq_status brenq_read_port_mac_address(brenq_hw* hw, uint8_t* address) {
    uint16_t flags = 0;
    brenq_mac_addresses addresses{};
    const brenq_status status = brenq_aq_read_mac_addresses(hw, &flags, &addresses);
    if (status != BRENQ_SUCCESS) return status;
    if ((flags & BRENQ_PORT_ADDRESS_VALID) == 0) return BRENQ_BAD_MAC_ADDRESS;
    std::memcpy(address, addresses.port, sizeof addresses.port);
    return BRENQ_SUCCESS;
}

brenq_status brenq_aq_rss_key_command(brenq_hw* hw, uint16_t vsi, void* key, bool write) {
    const uint16_t opcode = write ? BRENQ_AQ_WRITE_RSS_KEY : BRENQ_AQ_READ_RSS_KEY;
    return send_rss_command(hw, opcode, vsi, false, key, BRENQ_RSS_KEY_BYTES);
}

brenq_status brenq_aq_read_rss_key(brenq_hw* hw, uint16_t vsi, void* key) {
    return brenq_aq_rss_key_command(hw, vsi, key, false);
}

brenq_status brenq_aq_write_rss_key(brenq_hw* hw, uint16_t vsi, void* key) {
    return brenq_aq_rss_key_command(hw, vsi, key, true);
}

brenq_status brenq_aq_rss_lut_command(brenq_hw* hw, uint16_t vsi, bool pf_table, uint8_t* table,
                                      uint16_t size, bool write) {
    const uint16_t opcode = write ? BRENQ_AQ_WRITE_RSS_LUT : BRENQ_AQ_READ_RSS_LUT;
    return send_rss_command(hw, opcode, vsi, pf_table, table, size);
}

brenq_status brenq_aq_read_rss_lut(brenq_hw* hw, uint16_t vsi, bool pf_table, uint8_t* table,
                                   uint16_t size) {
    return brenq_aq_rss_lut_command(hw, vsi, pf_table, table, size, false);
}

brenq_status brenq_aq_write_rss_lut(brenq_hw* hw, uint16_t vsi, bool pf_table, uint8_t* table,
                                    uint16_t size) {
    return brenq_aq_rss_lut_command(hw, vsi, pf_table, table, size, true);
}

brenq_status brenq_aq_add_udp_tunnel(brenq_hw* hw, uint16_t udp_port, uint8_t type, uint8_t* index,
                                     const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc =
        brenq_aq_build(BRENQ_AQ_ADD_UDP_TUNNEL, {{kTunnelPort, udp_port}, {kTunnelType, type}});
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    if (status == BRENQ_SUCCESS) brenq_aq_copy_out(desc, kTunnelIndex, index);
    return status;
}

brenq_status brenq_aq_delete_udp_tunnel(brenq_hw* hw, uint8_t index,
                                        const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_DELETE_UDP_TUNNEL, {{kTunnelIndex, index}}, details);
}

brenq_status brenq_aq_send_msg_to_pf(brenq_hw* hw, uint32_t target, uint32_t message_opcode,
                                     uint32_t message_retval, const void* message, uint16_t length,
                                     const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_SEND_MESSAGE_TO_PF, {{kMessageTarget, target}});
    desc.cookie_high = message_opcode;
    desc.cookie_low = message_retval;
    if (length == 0) return brenq_aq_send(hw, &desc, details);
    return brenq_aq_send_data(hw, &desc, message, length, details);
}
