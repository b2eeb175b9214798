// The firmware's commands for resource locks and the NVM. Offsets and lengths count bytes.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_adminq.h"

constexpr uint16_t BRENQ_RESOURCE_NVM = 1;

enum brenq_access : uint32_t {
    BRENQ_ACCESS_READ = 1,
    BRENQ_ACCESS_WRITE = 2,
};

// *milliseconds (may be null) receives the time granted or, when the firmware answers "busy", the
// time that the owner has left; after other failures it stays as it was.
brenq_status brenq_aq_request_resource(brenq_hw* hw, uint16_t resource, brenq_access access,
                                       uint8_t number, uint64_t* milliseconds,
                                       const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_release_resource(brenq_hw* hw, uint16_t resource, uint8_t number,
                                       const brenq_aq_cmd_details* details = nullptr);

// Read, erase and update, and the events of the last two.
constexpr brenq_aq_field BRENQ_AQ_NVM_LAST_COMMAND = AqByte(16);
constexpr brenq_aq_field BRENQ_AQ_NVM_MODULE = AqByte(17);
constexpr brenq_aq_field BRENQ_AQ_NVM_LENGTH = AqWord(18);
constexpr brenq_aq_field BRENQ_AQ_NVM_OFFSET = AqDword(20);

// `module` is the number of the module's pointer word; 0 is the shadow RAM and the flash behind it.
// An offset of more than 24 bits gives BRENQ_BAD_PARAMETER. The caller owns the NVM.
brenq_status brenq_aq_read_nvm(brenq_hw* hw, uint8_t module, uint32_t offset, uint16_t length,
                               void* data, bool last_command,
                               const brenq_aq_cmd_details* details = nullptr);
// Success of these two means accepted; the outcome arrives as an event.
brenq_status brenq_aq_erase_nvm(brenq_hw* hw, uint8_t module, uint32_t offset, uint16_t length,
                                bool last_command, const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_update_nvm(brenq_hw* hw, uint8_t module, uint32_t offset, uint16_t length,
                                 const void* data, bool last_command,
                                 const brenq_aq_cmd_details* details = nullptr);

// Command flags of the two configuration commands.
constexpr uint8_t BRENQ_NVM_CONFIG_READ_FROM_FIRST = 0x1;
constexpr uint8_t BRENQ_NVM_CONFIG_READ_DIRECT = 0x2;  // only then has a field ID 32 bits
constexpr uint8_t BRENQ_NVM_CONFIG_WRITE_DIRECT = 0x1;

// *count (may be null) changes only on success.
brenq_status brenq_aq_read_nvm_config(brenq_hw* hw, uint8_t command_flags, uint32_t field_id,
                                      void* buffer, uint16_t length, uint16_t* count,
                                      const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_write_nvm_config(brenq_hw* hw, uint8_t command_flags, const void* buffer,
                                       uint16_t length, uint16_t count,
                                       const brenq_aq_cmd_details* details = nullptr);

// BRENQ_UNKNOWN_COMMAND from a firmware that lacks it.
brenq_status brenq_aq_send_nvm_update_command(brenq_hw* hw,
                                              const brenq_aq_cmd_details* details = nullptr);
