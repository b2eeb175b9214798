// The NVM through the firmware: its lock, its commands, the shadow RAM and the checksum.
// A write that was accepted is done only when its completion event has come, for which the caller
// waits. The firmware saves the shadow RAM at a write with the last-command flag.
#pragma once
#include <cstdint>

#include "module7/hardware/qelt_commands.h"
#include "module7/hardware/qelt_controlq.h"

constexpr uint32_t QELT_NVM_SECTOR_BYTES = 4096;  // no transfer crosses a sector's end
constexpr uint32_t QELT_NVM_SECTOR_WORDS = QELT_NVM_SECTOR_BYTES / 2;

constexpr uint32_t QELT_NVM_WORD_PBA_FLAGS = 0x15;
constexpr uint32_t QELT_NVM_WORD_PBA_POINTER = 0x16;
constexpr uint32_t QELT_NVM_WORD_VERSION = 0x18;
constexpr uint32_t QELT_NVM_WORD_MAP_VERSION = 0x29;
constexpr uint32_t QELT_NVM_WORD_TRACKING_LOW = 0x2D;
constexpr uint32_t QELT_NVM_WORD_TRACKING_HIGH = 0x2E;
constexpr uint32_t QELT_NVM_WORD_FIRST_UNSUMMED_POINTER = 0x2F;
constexpr uint32_t QELT_NVM_WORD_SECOND_UNSUMMED_POINTER = 0x3E;
constexpr uint32_t QELT_NVM_WORD_CHECKSUM = 0x3F;

// The module type of the flash from byte 0 on, which begins with the shadow RAM. That of any other
// module is the number of its pointer word.
constexpr uint8_t QELT_NVM_TYPE_FLAT = 0;

// Of the NVM commands and their completion events.
constexpr qelt_cq_field QELT_NVM_FIELD_LAST = {16, 1};
constexpr qelt_cq_field QELT_NVM_FIELD_TYPE = {17, 1};
constexpr qelt_cq_field QELT_NVM_FIELD_LENGTH = {18, 2};
constexpr qelt_cq_field QELT_NVM_FIELD_OFFSET = {20, 4};

constexpr uint16_t QELT_RESOURCE_NVM = 1;
constexpr uint16_t QELT_ACCESS_READ = 1;
constexpr uint16_t QELT_ACCESS_WRITE = 2;

qelt_status qelt_init_nvm(qelt_hw* hw);

// ---- Commands; offsets and lengths in bytes

// *time_left, in milliseconds, is the grant's or, when the firmware is busy, the present owner's.
// After any other failure it stays as it was.
qelt_status qelt_aq_request_resource(qelt_hw* hw, uint16_t resource, uint16_t access, uint8_t index,
                                     uint64_t* time_left, qelt_details details = nullptr);
qelt_status qelt_aq_release_resource(qelt_hw* hw, uint16_t resource, uint8_t index,
                                     qelt_details details = nullptr);
qelt_status qelt_aq_read_nvm(qelt_hw* hw, uint8_t type, uint32_t offset, uint16_t length,
                             void* data, bool last, qelt_details details = nullptr);
qelt_status qelt_aq_erase_nvm(qelt_hw* hw, uint8_t type, uint32_t offset, uint16_t length,
                              bool last, qelt_details details = nullptr);
qelt_status qelt_aq_update_nvm(qelt_hw* hw, uint8_t type, uint32_t offset, uint16_t length,
                               void* data, bool last, qelt_details details = nullptr);

// ---- The lock; in blank mode there is none

// Waits up to 18 s for another owner.
qelt_status qelt_acquire_nvm(qelt_hw* hw, uint16_t access);
// For the owner of a write lock, before every step of long work: gives it back and takes it again
// when little time is left, or none. When that had to wait (*waited), the other owner may have
// changed what the work has written.
qelt_status qelt_keep_nvm(qelt_hw* hw, bool* waited);
void qelt_release_nvm(qelt_hw* hw);

// ---- The shadow RAM; offsets and counts in words

// Within one sector.
qelt_status qelt_read_nvm_aq(qelt_hw* hw, uint8_t type, uint32_t offset, uint32_t count,
                             uint16_t* words, bool last);
qelt_status qelt_write_nvm_aq(qelt_hw* hw, uint8_t type, uint32_t offset, uint32_t count,
                              uint16_t* words, bool last);
qelt_status __qelt_write_nvm_word(qelt_hw* hw, uint32_t offset, uint16_t word);
qelt_status __qelt_write_nvm_buffer(qelt_hw* hw, uint8_t type, uint32_t offset, uint32_t count,
                                    uint16_t* words);

// *count returns the words that were read.
qelt_status qelt_read_nvm_word_aq(qelt_hw* hw, uint32_t offset, uint16_t* word);
qelt_status qelt_read_nvm_buffer_aq(qelt_hw* hw, uint32_t offset, uint32_t* count, uint16_t* words);
// For a caller that holds the NVM.
qelt_status qelt_read_nvm_word_held(qelt_hw* hw, uint32_t offset, uint16_t* word);
qelt_status qelt_read_nvm_buffer_held(qelt_hw* hw, uint32_t offset, uint32_t* count,
                                      uint16_t* words);
// These take the lock themselves.
qelt_status qelt_read_nvm_word(qelt_hw* hw, uint32_t offset, uint16_t* word);
qelt_status qelt_read_nvm_buffer(qelt_hw* hw, uint32_t offset, uint32_t* count, uint16_t* words);

// The first two are for a caller that holds the NVM.
qelt_status qelt_calc_nvm_checksum(qelt_hw* hw, uint16_t* checksum);
qelt_status qelt_update_nvm_checksum(qelt_hw* hw);
// `checksum`, which may be null, gets the calculated value also when the stored one differs.
qelt_status qelt_validate_nvm_checksum(qelt_hw* hw, uint16_t* checksum);

// Takes the lock itself. `needed`, which may be null, is set when `length` bytes are too few.
qelt_status qelt_read_pba_string(qelt_hw* hw, char* text, uint32_t length,
                                 uint32_t* needed = nullptr);
