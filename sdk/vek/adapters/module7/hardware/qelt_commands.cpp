#include "module7/hardware/qelt_commands.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "module7/hardware/qelt_capabilities.h"
#include "module7/hardware/qelt_controlq.h"
#include "module7/hardware/qelt_osdep.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr qelt_cq_field FIRMWARE_BUILD = {20, 4};
constexpr qelt_cq_field FIRMWARE_MAJOR = {25, 1};
constexpr qelt_cq_field FIRMWARE_MINOR = {26, 1};
constexpr qelt_cq_field API_MAJOR = {29, 1};
constexpr qelt_cq_field API_MINOR = {30, 1};

constexpr uint32_t SHUTDOWN_UNLOADING = 2;

constexpr qelt_cq_field CAPABILITY_COUNT = {20, 4};

constexpr qelt_cq_field MAC_FLAGS = {16, 2};
constexpr uint16_t MAC_WRITE_FLAGS = 0xC000;
constexpr uint16_t MAC_SAN_VALID = 0x20;
// Both with the address's earliest byte as their most significant.
constexpr qelt_cq_field MAC_START = {18, 2};
constexpr qelt_cq_field MAC_END = {20, 4};

// In the order of the record's addresses.
constexpr struct {
    uint16_t valid_flag;
    uint32_t offset;
} kListedAddresses[] = {{0x10, 0}, {0x40, 12}, {0x80, 18}};

constexpr qelt_cq_field PORT_FLAGS = {16, 2};
constexpr qelt_cq_field PORT_FLAGS_VALUE = {18, 2};
constexpr qelt_cq_field PORT_QUERY_FLAGS = {18, 2};
constexpr BIT_FIELD PORT_REPORT_VALUE = Bits(39, 0);

constexpr qelt_cq_field RESOURCE_COUNT = {16, 2};
constexpr uint16_t RESOURCE_VEB_COUNTER = 0;
constexpr uint16_t RESOURCE_SWITCH_NUMBER = 7;

struct resource_request {
    uint16_t type;
    uint16_t count;
    uint16_t value;
};

constexpr qelt_cq_field ELEMENT = {16, 2};
constexpr uint16_t ELEMENT_NUMBER_GIVEN = 0x8000;
constexpr BIT_FIELD ELEMENT_NUMBER = Bits(10, 0);
constexpr qelt_cq_field ELEMENT_RETAIN = {18, 2};
constexpr qelt_cq_field ELEMENT_BYTE_PARAMETER = {20, 1};
constexpr qelt_cq_field ELEMENT_WORD_PARAMETER = {22, 2};
constexpr qelt_cq_field ELEMENT_FIRST_ANSWER = {20, 2};
constexpr qelt_cq_field ELEMENT_SECOND_ANSWER = {22, 2};

constexpr BIT_FIELD TRIPLE_VALUE = Bits(18, 0);
constexpr qelt_cq_field LAN_TXQ_COUNT = {16, 1};

// The four dwords of the commands that divide their parameters no further.
constexpr qelt_cq_field DWORD_0 = {16, 4};
constexpr qelt_cq_field DWORD_1 = {20, 4};
constexpr qelt_cq_field DWORD_2 = {24, 4};
constexpr qelt_cq_field DWORD_3 = {28, 4};

qelt_status transfer_resource(qelt_hw* hw, uint16_t opcode, resource_request* request,
                              uint16_t type, uint16_t value) {
    *request = {type, 1, value};
    return qelt_aq_alloc_free_resource(hw, opcode, 1, request, sizeof *request);
}

qelt_status allocate_resource(qelt_hw* hw, resource_request* request, uint16_t type,
                              uint16_t* value) {
    const qelt_status status = transfer_resource(hw, QELT_AQ_ALLOCATE_RESOURCE, request, type, 0);
    if (status == QELT_SUCCESS) *value = request->value;
    return status;
}

qelt_cq_desc new_element_command(uint16_t opcode, const qelt_element& element) {
    qelt_cq_desc desc = qelt_new_command(opcode);
    qelt_put_field(&desc, ELEMENT, element.number | ELEMENT_NUMBER_GIVEN);
    return desc;
}

qelt_status keep_answers(qelt_status status, const qelt_cq_desc& desc, qelt_element* element) {
    if (status != QELT_SUCCESS) return status;
    element->answers[0] = qelt_get_field(desc, ELEMENT_FIRST_ANSWER);
    element->answers[1] = qelt_get_field(desc, ELEMENT_SECOND_ANSWER);
    return QELT_SUCCESS;
}

}  // namespace

qelt_cq_desc qelt_new_command(uint16_t opcode) {
    qelt_cq_desc desc;
    qelt_init_control_descriptor(&desc, opcode);
    return desc;
}

qelt_status qelt_aq_send(qelt_hw* hw, qelt_cq_desc* desc, qelt_details details) {
    return qelt_send_control_command(hw, &hw->admin_queue, desc, nullptr, 0, details);
}

qelt_status qelt_aq_send_in(qelt_hw* hw, qelt_cq_desc* desc, void* buffer, uint32_t length,
                            qelt_details details) {
    desc->flags |= QELT_CQ_FLAG_FIRMWARE_READS;
    return qelt_aq_send_out(hw, desc, buffer, length, details);
}

qelt_status qelt_aq_send_out(qelt_hw* hw, qelt_cq_desc* desc, void* buffer, uint32_t length,
                             qelt_details details) {
    desc->flags |= qelt_buffer_flags(length);
    return qelt_send_control_command(hw, &hw->admin_queue, desc, buffer, length, details);
}

qelt_status qelt_aq_get_firmware_version(qelt_hw* hw, qelt_details details) {
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_GET_VERSION);
    const qelt_status status = qelt_aq_send(hw, &desc, details);
    if (status != QELT_SUCCESS) return status;
    hw->firmware_major = qelt_get_field(desc, FIRMWARE_MAJOR);
    hw->firmware_minor = qelt_get_field(desc, FIRMWARE_MINOR);
    hw->firmware_build = qelt_get_field(desc, FIRMWARE_BUILD);
    hw->api_major = qelt_get_field(desc, API_MAJOR);
    hw->api_minor = qelt_get_field(desc, API_MINOR);
    return QELT_SUCCESS;
}

qelt_status qelt_aq_send_version_record(qelt_hw* hw, const qelt_version_record* record,
                                        qelt_details details) {
    if (record == nullptr) return QELT_BAD_PARAMETER;
    qelt_version_record copy = *record;
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_VERSION_RECORD);
    std::memcpy(&desc.param0, copy.version, sizeof copy.version);
    const uint8_t* end =
        std::ranges::find_if(copy.text, [](uint8_t byte) { return byte == 0 || byte >= 0x80; });
    return qelt_aq_send_in(hw, &desc, copy.text, static_cast<uint32_t>(end - copy.text), details);
}

qelt_status qelt_aq_shutdown_notice(qelt_hw* hw, bool unloading, qelt_details details) {
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_SHUTDOWN_NOTICE);
    qelt_put_field(&desc, DWORD_0, unloading ? SHUTDOWN_UNLOADING : 0);
    return qelt_aq_send(hw, &desc, details);
}

qelt_status qelt_aq_list_capabilities(qelt_hw* hw, uint16_t kind, void* buffer, uint16_t length,
                                      uint16_t* list_length, qelt_details details) {
    if (kind != QELT_AQ_LIST_FUNCTION_CAPABILITIES && kind != QELT_AQ_LIST_DEVICE_CAPABILITIES) {
        return QELT_BAD_PARAMETER;
    }
    qelt_cq_desc desc = qelt_new_command(kind);
    const qelt_status status = qelt_aq_send_out(hw, &desc, buffer, length, details);
    if (status != QELT_SUCCESS) return status;
    if (list_length != nullptr) *list_length = desc.datalen;
    const uint32_t count =
        std::min(qelt_get_field(desc, CAPABILITY_COUNT), length / QELT_CAPABILITY_BYTES);
    qelt_parse_capability_list(hw, buffer, count, kind);
    return QELT_SUCCESS;
}

qelt_status qelt_aq_manage_mac_read(qelt_hw* hw, void* buffer, uint16_t length,
                                    qelt_details details) {
    if (buffer == nullptr) return QELT_BAD_PARAMETER;
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_MANAGE_MAC_READ);
    const qelt_status status = qelt_aq_send_out(hw, &desc, buffer, length, details);
    if (status != QELT_SUCCESS) return status;
    const uint32_t flags = qelt_get_field(desc, MAC_FLAGS);
    if (flags & MAC_SAN_VALID) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Manage MAC read: SAN Address valid\n",
                      __func__);
    }
    for (size_t i = 0; i < std::size(kListedAddresses); ++i) {
        const auto [valid_flag, offset] = kListedAddresses[i];
        if ((flags & valid_flag) == 0) continue;
        if (offset + QELT_MAC_ADDRESS_BYTES > length) return QELT_BAD_PARAMETER;
        std::memcpy(hw->mac_addresses[i], static_cast<uint8_t*>(buffer) + offset,
                    QELT_MAC_ADDRESS_BYTES);
    }
    return QELT_SUCCESS;
}

qelt_status qelt_aq_manage_mac_write(qelt_hw* hw, const uint8_t* address, uint16_t flags,
                                     void* buffer, uint16_t length, qelt_details details) {
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_MANAGE_MAC_WRITE);
    qelt_put_field(&desc, MAC_FLAGS, flags & MAC_WRITE_FLAGS);
    qelt_put_field(&desc, MAC_START, address[0] << 8 | address[1]);
    qelt_put_field(&desc, MAC_END,
                   uint32_t{address[2]} << 24 | address[3] << 16 | address[4] << 8 | address[5]);
    return qelt_aq_send_out(hw, &desc, buffer, length, details);
}

qelt_status qelt_aq_set_port_flags(qelt_hw* hw, bool flag0, bool flag1, bool flag2, uint16_t value,
                                   qelt_details details) {
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_SET_PORT_FLAGS);
    qelt_put_field(&desc, PORT_FLAGS, flag0 | flag1 << 1 | flag2 << 2);
    qelt_put_field(&desc, PORT_FLAGS_VALUE, value);
    return qelt_aq_send(hw, &desc, details);
}

qelt_status qelt_aq_query_port(qelt_hw* hw, uint8_t port, bool flag0, bool keep_value, void* report,
                               qelt_details details) {
    if (report == nullptr || port >= QELT_MAX_PORTS) return QELT_BAD_PARAMETER;
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_QUERY_PORT);
    qelt_put_field(&desc, PORT_QUERY_FLAGS, flag0 | keep_value << 1);
    const qelt_status status = qelt_aq_send_out(hw, &desc, report, QELT_PORT_REPORT_BYTES, details);
    if (status != QELT_SUCCESS || !keep_value) return status;
    uint64_t first = 0;
    std::memcpy(&first, report, sizeof first);
    hw->port_values[port] = GetBits(first, PORT_REPORT_VALUE);
    return QELT_SUCCESS;
}

qelt_status qelt_aq_alloc_free_resource(qelt_hw* hw, uint16_t opcode, uint16_t count, void* buffer,
                                        uint16_t length, qelt_details details) {
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "Entering %s\n", __func__);
    if (buffer == nullptr || length < count * sizeof(uint16_t)) return QELT_BAD_PARAMETER;
    qelt_cq_desc desc = qelt_new_command(opcode);
    qelt_put_field(&desc, RESOURCE_COUNT, count);
    return qelt_aq_send_in(hw, &desc, buffer, length, details);
}

qelt_status qelt_alloc_switch(qelt_hw* hw, bool with_counter, uint16_t* number, uint16_t* counter) {
    auto* request = VekAllocate<resource_request>();
    if (request == nullptr) return QELT_OUT_OF_MEMORY;
    qelt_status status = allocate_resource(hw, request, RESOURCE_SWITCH_NUMBER, number);
    if (status == QELT_SUCCESS && with_counter) {
        status = allocate_resource(hw, request, RESOURCE_VEB_COUNTER, counter);
    }
    VekFreeMemory(request);
    return status;
}

qelt_status qelt_free_switch(qelt_hw* hw, uint16_t number, uint16_t counter) {
    auto* request = VekAllocate<resource_request>();
    if (request == nullptr) return QELT_OUT_OF_MEMORY;
    (void)VekTraceFailure(
        transfer_resource(hw, QELT_AQ_FREE_RESOURCE, request, RESOURCE_SWITCH_NUMBER, number),
        VEK_TRACE_HARDWARE_CODE, "%s: Switch id resource could not be freed\n", __func__);
    const qelt_status status = VekTraceFailure(
        transfer_resource(hw, QELT_AQ_FREE_RESOURCE, request, RESOURCE_VEB_COUNTER, counter),
        VEK_TRACE_HARDWARE_CODE, "%s: VEB counter resource could not be freed\n", __func__);
    VekFreeMemory(request);
    return status;
}

qelt_status qelt_aq_add_element(qelt_hw* hw, qelt_element* element, qelt_details details) {
    qelt_cq_desc desc = element->firmware_chooses_number
                            ? qelt_new_command(QELT_AQ_ADD_ELEMENT)
                            : new_element_command(QELT_AQ_ADD_ELEMENT, *element);
    qelt_put_field(&desc, ELEMENT_BYTE_PARAMETER, element->byte_parameter);
    qelt_put_field(&desc, ELEMENT_WORD_PARAMETER, element->word_parameter);
    const qelt_status status =
        qelt_aq_send_in(hw, &desc, element->properties, sizeof element->properties, details);
    if (status == QELT_SUCCESS) {
        element->number = GetBits(qelt_get_field(desc, ELEMENT), ELEMENT_NUMBER);
    }
    return keep_answers(status, desc, element);
}

qelt_status qelt_aq_update_element(qelt_hw* hw, qelt_element* element, qelt_details details) {
    qelt_cq_desc desc = new_element_command(QELT_AQ_UPDATE_ELEMENT, *element);
    const qelt_status status =
        qelt_aq_send_in(hw, &desc, element->properties, sizeof element->properties, details);
    return keep_answers(status, desc, element);
}

qelt_status qelt_aq_query_element(qelt_hw* hw, qelt_element* element, qelt_details details) {
    qelt_cq_desc desc = new_element_command(QELT_AQ_QUERY_ELEMENT, *element);
    const qelt_status status =
        qelt_aq_send_out(hw, &desc, element->properties, sizeof element->properties, details);
    return keep_answers(status, desc, element);
}

qelt_status qelt_aq_free_element(qelt_hw* hw, qelt_element* element, bool retain,
                                 qelt_details details) {
    qelt_cq_desc desc = new_element_command(QELT_AQ_FREE_ELEMENT, *element);
    qelt_put_field(&desc, ELEMENT_RETAIN, retain);
    // This command's buffer goes without a flag.
    const qelt_status status = qelt_send_control_command(
        hw, &hw->admin_queue, &desc, element->properties, sizeof element->properties, details);
    return keep_answers(status, desc, element);
}

qelt_status qelt_aq_write_config_triple(qelt_hw* hw, uint32_t first, uint32_t second,
                                        uint32_t third, qelt_details details) {
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_WRITE_CONFIG_TRIPLE);
    qelt_put_field(&desc, DWORD_0, GetBits(first, TRIPLE_VALUE));
    qelt_put_field(&desc, DWORD_1, GetBits(second, TRIPLE_VALUE));
    qelt_put_field(&desc, DWORD_2, third);
    return qelt_aq_send(hw, &desc, details);
}

qelt_status qelt_aq_read_config_triple(qelt_hw* hw, uint32_t* first, uint32_t* second,
                                       uint32_t* third, qelt_details details) {
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_READ_CONFIG_TRIPLE);
    const qelt_status status = qelt_aq_send(hw, &desc, details);
    if (status != QELT_SUCCESS) return status;
    if (first != nullptr) *first = GetBits(qelt_get_field(desc, DWORD_0), TRIPLE_VALUE);
    if (second != nullptr) *second = GetBits(qelt_get_field(desc, DWORD_1), TRIPLE_VALUE);
    if (third != nullptr) *third = qelt_get_field(desc, DWORD_2);
    return QELT_SUCCESS;
}

qelt_status qelt_aq_send_buffer_command(qelt_hw* hw, uint16_t opcode, void* buffer, uint16_t length,
                                        qelt_details details) {
    if (opcode < QELT_AQ_FIRST_BUFFER_COMMAND || opcode > QELT_AQ_LAST_BUFFER_COMMAND) {
        return QELT_BAD_PARAMETER;
    }
    qelt_cq_desc desc = qelt_new_command(opcode);
    return qelt_aq_send_out(hw, &desc, buffer, length, details);
}

qelt_status qelt_aq_add_lan_txq(qelt_hw* hw, uint8_t count, void* entries, qelt_details details) {
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "Entering %s\n", __func__);
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_ADD_LAN_TXQ);
    qelt_put_field(&desc, LAN_TXQ_COUNT, count);
    return qelt_aq_send_out(hw, &desc, entries, count * QELT_LAN_TXQ_ENTRY_BYTES, details);
}

qelt_status qelt_aq_debug_read_register(qelt_hw* hw, uint32_t offset, uint64_t* value,
                                        qelt_details details) {
    if (value == nullptr) return QELT_BAD_POINTER;
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_DEBUG_READ_REGISTER);
    qelt_put_field(&desc, DWORD_1, offset);
    const qelt_status status = qelt_aq_send(hw, &desc, details);
    if (status != QELT_SUCCESS) return status;
    *value = uint64_t{qelt_get_field(desc, DWORD_2)} << 32 | qelt_get_field(desc, DWORD_3);
    return QELT_SUCCESS;
}

qelt_status qelt_aq_debug_write_register(qelt_hw* hw, uint32_t offset, uint64_t value,
                                         qelt_details details) {
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_DEBUG_WRITE_REGISTER);
    qelt_put_field(&desc, DWORD_1, offset);
    qelt_put_field(&desc, DWORD_2, static_cast<uint32_t>(value >> 32));
    qelt_put_field(&desc, DWORD_3, static_cast<uint32_t>(value));
    return qelt_aq_send(hw, &desc, details);
}

qelt_status qelt_aq_debug_command(qelt_hw* hw, uint32_t first, uint32_t second, uint32_t third,
                                  uint32_t* answer, qelt_details details) {
    if (answer == nullptr) return QELT_BAD_POINTER;
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_DEBUG_COMMAND);
    qelt_put_field(&desc, DWORD_0, first);
    qelt_put_field(&desc, DWORD_2, second);
    qelt_put_field(&desc, DWORD_3, third);
    const qelt_status status = qelt_aq_send(hw, &desc, details);
    if (status == QELT_SUCCESS) *answer = qelt_get_field(desc, DWORD_1);
    return status;
}
