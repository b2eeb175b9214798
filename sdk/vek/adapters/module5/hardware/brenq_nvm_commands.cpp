#include "module5/hardware/brenq_nvm_commands.h"

namespace {

constexpr brenq_aq_field kResource = AqWord(16);
constexpr brenq_aq_field kAccess = AqWord(18);
constexpr brenq_aq_field kMilliseconds = AqDword(20);
constexpr brenq_aq_field kResourceNumber = AqDword(24);

constexpr brenq_aq_field kConfigFlags = AqWord(16);
constexpr brenq_aq_field kConfigCount = AqWord(18);
constexpr brenq_aq_field kConfigFieldId = AqWord(20);
constexpr brenq_aq_field kConfigWideFieldId = AqDword(20);

constexpr uint32_t kHighestOffset = 0xFFFFFF;

brenq_aq_desc build_transfer(uint16_t opcode, uint8_t module, uint32_t offset, uint16_t length,
                             bool last_command) {
    return brenq_aq_build(opcode, {
                                      {BRENQ_AQ_NVM_LAST_COMMAND, last_command},
                                      {BRENQ_AQ_NVM_MODULE, module},
                                      {BRENQ_AQ_NVM_LENGTH, length},
                                      {BRENQ_AQ_NVM_OFFSET, offset},
                                  });
}

}  // namespace

brenq_status brenq_aq_request_resource(brenq_hw* hw, uint16_t resource, brenq_access access,
                                       uint8_t number, uint64_t* milliseconds,
                                       const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc =
        brenq_aq_build(BRENQ_AQ_REQUEST_RESOURCE,
                       {{kResource, resource}, {kAccess, access}, {kResourceNumber, number}});
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    if (status == BRENQ_SUCCESS || hw->aq.last_send_retval == BRENQ_AQ_RETVAL_BUSY) {
        brenq_aq_copy_out(desc, kMilliseconds, milliseconds);
    }
    return status;
}

brenq_status brenq_aq_release_resource(brenq_hw* hw, uint16_t resource, uint8_t number,
                                       const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_RELEASE_RESOURCE,
                            {{kResource, resource}, {kResourceNumber, number}}, details);
}

brenq_status brenq_aq_read_nvm(brenq_hw* hw, uint8_t module, uint32_t offset, uint16_t length,
                               void* data, bool last_command, const brenq_aq_cmd_details* details) {
    if (offset > kHighestOffset) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = build_transfer(BRENQ_AQ_READ_NVM, module, offset, length, last_command);
    return brenq_aq_send_buffer(hw, &desc, BRENQ_FROM_FIRMWARE, data, length, details);
}

brenq_status brenq_aq_erase_nvm(brenq_hw* hw, uint8_t module, uint32_t offset, uint16_t length,
                                bool last_command, const brenq_aq_cmd_details* details) {
    if (offset > kHighestOffset) return BRENQ_BAD_PARAMETER;
    brenq_arq_make_room(hw);  // for the event that completes the command
    brenq_aq_desc desc = build_transfer(BRENQ_AQ_ERASE_NVM, module, offset, length, last_command);
    return brenq_aq_send(hw, &desc, details);
}

brenq_status brenq_aq_update_nvm(brenq_hw* hw, uint8_t module, uint32_t offset, uint16_t length,
                                 const void* data, bool last_command,
                                 const brenq_aq_cmd_details* details) {
    if (offset > kHighestOffset) return BRENQ_BAD_PARAMETER;
    brenq_arq_make_room(hw);  // for the event that completes the command
    brenq_aq_desc desc = build_transfer(BRENQ_AQ_UPDATE_NVM, module, offset, length, last_command);
    return brenq_aq_send_data(hw, &desc, data, length, details);
}

brenq_status brenq_aq_read_nvm_config(brenq_hw* hw, uint8_t command_flags, uint32_t field_id,
                                      void* buffer, uint16_t length, uint16_t* count,
                                      const brenq_aq_cmd_details* details) {
    const bool direct = (command_flags & BRENQ_NVM_CONFIG_READ_DIRECT) != 0;
    brenq_aq_desc desc = brenq_aq_build(
        BRENQ_AQ_READ_NVM_CONFIG,
        {{kConfigFlags, command_flags}, {direct ? kConfigWideFieldId : kConfigFieldId, field_id}});
    const brenq_status status =
        brenq_aq_send_buffer(hw, &desc, BRENQ_FROM_FIRMWARE, buffer, length, details);
    if (status == BRENQ_SUCCESS) brenq_aq_copy_out(desc, kConfigCount, count);
    return status;
}

brenq_status brenq_aq_write_nvm_config(brenq_hw* hw, uint8_t command_flags, const void* buffer,
                                       uint16_t length, uint16_t count,
                                       const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_WRITE_NVM_CONFIG,
                                        {{kConfigFlags, command_flags}, {kConfigCount, count}});
    return brenq_aq_send_data(hw, &desc, buffer, length, details);
}

brenq_status brenq_aq_send_nvm_update_command(brenq_hw* hw, const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_NVM_UPDATE_COMMAND);
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    const bool unknown = status != BRENQ_SUCCESS && desc.retval == BRENQ_AQ_RETVAL_NOT_IMPLEMENTED;
    return unknown ? BRENQ_UNKNOWN_COMMAND : status;
}
