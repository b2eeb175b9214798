// The NVM of a K462, or of a K461 without a flash: records in 64 one-time-programmable dwords
// (the iNVM). dovra_families.h declares dovra_read_invm_version.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint32_t DOVRA_INVM_DATA = 0x1'2120;
constexpr uint32_t DOVRA_INVM_DWORDS = 64;

// In bits 2:0 of a record's first dword. Records of other types have one dword.
enum dovra_invm_record_type : uint32_t {
    dovra_invm_uninitialised = 0,  // ends the records
    dovra_invm_word_autoload = 1,
    dovra_invm_csr_autoload = 2,
    dovra_invm_rsa_key = 4,
};

// From the first record for this word; without one, *word stays as it is.
dovra_status dovra_read_invm_word_k461(dovra_hw* hw, uint8_t address, uint16_t* word);
// The words that the driver needs, from their records, usual values or the IDs; all others read
// 0xFFFF. A missing word of the station address fails, and is the only one that is not stored.
dovra_status dovra_read_invm_k461(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
