// The firmware's commands, sent on the admin queue. Those for the NVM are in qelt_nvm.h.
// Outputs change only when the firmware has carried the command out.
#pragma once
#include <cstdint>

#include "module7/hardware/qelt_hw.h"

constexpr uint16_t QELT_AQ_GET_VERSION = 0x0001;
constexpr uint16_t QELT_AQ_VERSION_RECORD = 0x0002;
constexpr uint16_t QELT_AQ_SHUTDOWN_NOTICE = 0x0003;
constexpr uint16_t QELT_AQ_REQUEST_RESOURCE = 0x0008;
constexpr uint16_t QELT_AQ_RELEASE_RESOURCE = 0x0009;
constexpr uint16_t QELT_AQ_LIST_FUNCTION_CAPABILITIES = 0x000A;
constexpr uint16_t QELT_AQ_LIST_DEVICE_CAPABILITIES = 0x000B;
constexpr uint16_t QELT_AQ_MANAGE_MAC_READ = 0x0107;
constexpr uint16_t QELT_AQ_MANAGE_MAC_WRITE = 0x0108;
constexpr uint16_t QELT_AQ_SET_PORT_FLAGS = 0x0203;
constexpr uint16_t QELT_AQ_ALLOCATE_RESOURCE = 0x0208;
constexpr uint16_t QELT_AQ_FREE_RESOURCE = 0x0209;
constexpr uint16_t QELT_AQ_ADD_ELEMENT = 0x0210;
constexpr uint16_t QELT_AQ_UPDATE_ELEMENT = 0x0211;
constexpr uint16_t QELT_AQ_QUERY_ELEMENT = 0x0212;
constexpr uint16_t QELT_AQ_FREE_ELEMENT = 0x0213;
constexpr uint16_t QELT_AQ_WRITE_CONFIG_TRIPLE = 0x0280;
constexpr uint16_t QELT_AQ_READ_CONFIG_TRIPLE = 0x0281;
constexpr uint16_t QELT_AQ_FIRST_BUFFER_COMMAND = 0x02A0;
constexpr uint16_t QELT_AQ_LAST_BUFFER_COMMAND = 0x02A2;
constexpr uint16_t QELT_AQ_QUERY_PORT = 0x0600;
constexpr uint16_t QELT_AQ_READ_NVM = 0x0701;
constexpr uint16_t QELT_AQ_ERASE_NVM = 0x0702;   // also its completion event
constexpr uint16_t QELT_AQ_UPDATE_NVM = 0x0703;  // also its completion event
constexpr uint16_t QELT_AQ_ADD_LAN_TXQ = 0x0C20;
constexpr uint16_t QELT_AQ_DEBUG_READ_REGISTER = 0xFF03;
constexpr uint16_t QELT_AQ_DEBUG_WRITE_REGISTER = 0xFF04;
constexpr uint16_t QELT_AQ_DEBUG_COMMAND = 0xFF07;

using qelt_details = const qelt_cq_cmd_details*;

// ---- The three forms of a command. Every buffer is written back.

qelt_cq_desc qelt_new_command(uint16_t opcode);
qelt_status qelt_aq_send(qelt_hw* hw, qelt_cq_desc* desc, qelt_details details);
// The firmware reads the buffer.
qelt_status qelt_aq_send_in(qelt_hw* hw, qelt_cq_desc* desc, void* buffer, uint32_t length,
                            qelt_details details);
// The firmware writes it.
qelt_status qelt_aq_send_out(qelt_hw* hw, qelt_cq_desc* desc, void* buffer, uint32_t length,
                             qelt_details details);

// ---- Firmware and driver

// Into the record.
qelt_status qelt_aq_get_firmware_version(qelt_hw* hw, qelt_details details = nullptr);

struct qelt_version_record {
    uint8_t version[4];
    uint8_t text[32];  // ends before the first byte that is 0 or not ASCII, if there is one
};
qelt_status qelt_aq_send_version_record(qelt_hw* hw, const qelt_version_record* record,
                                        qelt_details details = nullptr);
qelt_status qelt_aq_shutdown_notice(qelt_hw* hw, bool unloading, qelt_details details = nullptr);

// `kind` is one of the two opcodes. The list is parsed into the record. `list_length` may be null.
qelt_status qelt_aq_list_capabilities(qelt_hw* hw, uint16_t kind, void* buffer, uint16_t length,
                                      uint16_t* list_length, qelt_details details = nullptr);

// ---- Addresses and ports

// The addresses that the firmware calls valid go into the record; the whole list has 24 bytes.
qelt_status qelt_aq_manage_mac_read(qelt_hw* hw, void* buffer, uint16_t length,
                                    qelt_details details = nullptr);
qelt_status qelt_aq_manage_mac_write(qelt_hw* hw, const uint8_t* address, uint16_t flags,
                                     void* buffer, uint16_t length, qelt_details details = nullptr);
qelt_status qelt_aq_set_port_flags(qelt_hw* hw, bool flag0, bool flag1, bool flag2, uint16_t value,
                                   qelt_details details = nullptr);

constexpr uint32_t QELT_PORT_REPORT_BYTES = 536;
// With `keep_value` the report's first 40 bits become the record's value for `port`.
qelt_status qelt_aq_query_port(qelt_hw* hw, uint8_t port, bool flag0, bool keep_value, void* report,
                               qelt_details details = nullptr);

// ---- The switch

// `opcode` is QELT_AQ_ALLOCATE_RESOURCE or QELT_AQ_FREE_RESOURCE.
qelt_status qelt_aq_alloc_free_resource(qelt_hw* hw, uint16_t opcode, uint16_t count, void* buffer,
                                        uint16_t length, qelt_details details = nullptr);
// *number is set, and is the caller's to free, also when the counter could not be had.
qelt_status qelt_alloc_switch(qelt_hw* hw, bool with_counter, uint16_t* number, uint16_t* counter);
// The result is that for the counter.
qelt_status qelt_free_switch(qelt_hw* hw, uint16_t number, uint16_t counter);

struct qelt_element {
    uint16_t number;
    bool firmware_chooses_number;  // these three for adding it
    uint8_t byte_parameter;
    uint16_t word_parameter;
    uint16_t answers[2];  // of the last command
    uint8_t properties[128];
};
qelt_status qelt_aq_add_element(qelt_hw* hw, qelt_element* element, qelt_details details = nullptr);
qelt_status qelt_aq_update_element(qelt_hw* hw, qelt_element* element,
                                   qelt_details details = nullptr);
qelt_status qelt_aq_query_element(qelt_hw* hw, qelt_element* element,
                                  qelt_details details = nullptr);
qelt_status qelt_aq_free_element(qelt_hw* hw, qelt_element* element, bool retain,
                                 qelt_details details = nullptr);

// The first two values have 19 bits. Each output may be null.
qelt_status qelt_aq_write_config_triple(qelt_hw* hw, uint32_t first, uint32_t second,
                                        uint32_t third, qelt_details details = nullptr);
qelt_status qelt_aq_read_config_triple(qelt_hw* hw, uint32_t* first, uint32_t* second,
                                       uint32_t* third, qelt_details details = nullptr);
qelt_status qelt_aq_send_buffer_command(qelt_hw* hw, uint16_t opcode, void* buffer, uint16_t length,
                                        qelt_details details = nullptr);

constexpr uint32_t QELT_LAN_TXQ_ENTRY_BYTES = 40;
qelt_status qelt_aq_add_lan_txq(qelt_hw* hw, uint8_t count, void* entries,
                                qelt_details details = nullptr);

// ---- Debugging

qelt_status qelt_aq_debug_read_register(qelt_hw* hw, uint32_t offset, uint64_t* value,
                                        qelt_details details = nullptr);
qelt_status qelt_aq_debug_write_register(qelt_hw* hw, uint32_t offset, uint64_t value,
                                         qelt_details details = nullptr);
qelt_status qelt_aq_debug_command(qelt_hw* hw, uint32_t first, uint32_t second, uint32_t third,
                                  uint32_t* answer, qelt_details details = nullptr);
