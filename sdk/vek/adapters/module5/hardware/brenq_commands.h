// The firmware's commands about itself and the function: version, registers, addresses, RSS,
// tunnels and messages. Unless a comment says otherwise, outputs change only on success and may be
// null. Other topics have headers of their own, brenq_*_commands.h.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_adminq.h"

// With all four versions asked for, API 1.1 of firmware 4.2 or later is reported as 1.2.
brenq_status brenq_aq_get_firmware_version(brenq_hw* hw, uint32_t* build, uint16_t* firmware_major,
                                           uint16_t* firmware_minor, uint16_t* api_major,
                                           uint16_t* api_minor,
                                           const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_announce_shutdown(brenq_hw* hw, bool unloading);
// Tells the tools admin queue for which function its commands are meant.
brenq_status brenq_aq_set_pf_context(brenq_hw* hw, uint8_t pf_number,
                                     const brenq_aq_cmd_details* details = nullptr);
// Writes the PXE register as well, whatever the firmware answers.
brenq_status brenq_aq_clear_pxe_mode(brenq_hw* hw, const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_stop_lldp_agent(brenq_hw* hw, bool shut_down,
                                      const brenq_aq_cmd_details* details = nullptr);

// The reads need their output.
brenq_status brenq_aq_read_rx_control(brenq_hw* hw, uint32_t offset, uint32_t* value,
                                      const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_write_rx_control(brenq_hw* hw, uint32_t offset, uint32_t value,
                                       const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_debug_read_register(brenq_hw* hw, uint32_t offset, uint64_t* value,
                                          const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_debug_write_register(brenq_hw* hw, uint32_t offset, uint64_t value,
                                           const brenq_aq_cmd_details* details = nullptr);

constexpr uint32_t BRENQ_MAC_ADDRESS_BYTES = 6;

struct brenq_mac_addresses {
    uint8_t lan[BRENQ_MAC_ADDRESS_BYTES];
    uint8_t second[BRENQ_MAC_ADDRESS_BYTES];
    uint8_t port[BRENQ_MAC_ADDRESS_BYTES];
    uint8_t fourth[BRENQ_MAC_ADDRESS_BYTES];
};

constexpr uint16_t BRENQ_LAN_ADDRESS_VALID = 0x10;
constexpr uint16_t BRENQ_PORT_ADDRESS_VALID = 0x40;

constexpr bool brenq_is_multicast(const uint8_t* address) { return (address[0] & 1) != 0; }
// Refuses a multicast address and one of zeros.
brenq_status brenq_validate_mac_addr(const uint8_t* address);
// *flags says which addresses are valid; it is written after a failure too.
brenq_status brenq_aq_read_mac_addresses(brenq_hw* hw, uint16_t* flags,
                                         brenq_mac_addresses* addresses,
                                         const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_write_mac_address(brenq_hw* hw, uint16_t flags, const uint8_t* address,
                                        const brenq_aq_cmd_details* details = nullptr);
// A function without a LAN address is no failure; `address` then stays as it was.
brenq_status brenq_read_lan_mac_address(brenq_hw* hw, uint8_t* address);
// BRENQ_BAD_MAC_ADDRESS for a port without an address.
brenq_status brenq_read_port_mac_address(brenq_hw* hw, uint8_t* address);

constexpr uint32_t BRENQ_RSS_KEY_BYTES = 52;

// `vsi` is the VSI's number, not its SEID. `pf_table` selects the function's lookup table.
brenq_status brenq_aq_rss_key_command(brenq_hw* hw, uint16_t vsi, void* key, bool write);
brenq_status brenq_aq_read_rss_key(brenq_hw* hw, uint16_t vsi, void* key);
brenq_status brenq_aq_write_rss_key(brenq_hw* hw, uint16_t vsi, void* key);
brenq_status brenq_aq_rss_lut_command(brenq_hw* hw, uint16_t vsi, bool pf_table, uint8_t* table,
                                      uint16_t size, bool write);
brenq_status brenq_aq_read_rss_lut(brenq_hw* hw, uint16_t vsi, bool pf_table, uint8_t* table,
                                   uint16_t size);
brenq_status brenq_aq_write_rss_lut(brenq_hw* hw, uint16_t vsi, bool pf_table, uint8_t* table,
                                    uint16_t size);

brenq_status brenq_aq_add_udp_tunnel(brenq_hw* hw, uint16_t udp_port, uint8_t type, uint8_t* index,
                                     const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_delete_udp_tunnel(brenq_hw* hw, uint8_t index,
                                        const brenq_aq_cmd_details* details = nullptr);

// On the queue of a virtual function. Opcode and return value travel in the cookie.
brenq_status brenq_aq_send_msg_to_pf(brenq_hw* hw, uint32_t target, uint32_t message_opcode,
                                     uint32_t message_retval, const void* message, uint16_t length,
                                     const brenq_aq_cmd_details* details = nullptr);
