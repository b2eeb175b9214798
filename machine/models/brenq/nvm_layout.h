// Where things are in an NVM image. It starts with two banks of the shadow RAM, of which one is
// marked valid; the modules and their spare areas follow. Words are little-endian.
#pragma once
#include "machine/models/brenq/controller.h"

namespace brenq_model {

constexpr uint32_t BANK_WORDS = BRENQ_MODEL_SHADOW_RAM_WORDS;
constexpr uint32_t BANK_BYTES = 2 * BANK_WORDS;

constexpr uint32_t CONTROL_WORD = 0x00;
constexpr BITS BANK_MARK = {7, 6};
constexpr uint32_t MARK_VALID = 1;

constexpr uint32_t ADDRESS_TABLE_POINTER = 0x07;
constexpr uint32_t PART_NUMBER_FLAG = 0x15;
constexpr uint32_t PART_NUMBER_POINTER = 0x16;
constexpr uint32_t BOOT_BLOCK_POINTER = 0x17;
constexpr uint32_t VERSION_WORD = 0x18;
constexpr uint32_t STORAGE_ADDRESS_POINTER = 0x28;
constexpr uint32_t MAP_VERSION_WORD = 0x29;
constexpr uint32_t STRUCTURE_VERSION_WORD = 0x2B;
constexpr uint32_t TRACKING_WORDS = 0x2D;
constexpr uint32_t PRODUCT_DATA_POINTER = 0x2F;
constexpr uint32_t GLOBAL_LOAD_POINTER = 0x3B;  // the older maps have the port addresses in there
constexpr uint32_t CORE_LOAD_POINTER = 0x3C;
constexpr uint32_t AUTOLOAD_POINTER = 0x3E;
constexpr uint32_t CHECKSUM_WORD = 0x3F;
constexpr uint32_t FUNCTION_TABLE_POINTER = 0x48;
constexpr uint32_t FEATURE_POINTER = 0x49;
constexpr uint32_t METADATA_POINTER = 0x4D;
constexpr uint32_t IMMEDIATE_FIELD_POINTER = 0x4E;

// Of the product data and of the autoload block; the checksum leaves both out.
constexpr uint32_t UNSUMMED_BLOCK_WORDS = 512;

// The function table holds at these places the distance from there to a section.
constexpr uint32_t FUNCTION_ALLOCATION_LINK = 5;
constexpr uint32_t MANAGEMENT_ADDRESS_LINK = 23;
constexpr uint32_t LAN_ADDRESS_LINK = 24;
// The address table holds at these places two words whose sum is the start of a section.
constexpr uint32_t SERIAL_ADDRESS_ENTRY = 7;
constexpr uint32_t PORT_ADDRESS_ENTRY = 11;      // the first two words of each
constexpr uint32_t PORT_ADDRESS_END_ENTRY = 13;  // the third
constexpr uint32_t FUNCTION_PORT_ENTRY = 21;
constexpr uint32_t FAST_MAC_ADDRESS_ENTRY = 47;  // four of them

// The immediate fields that hold the first word of an address, and the step to those of the others.
constexpr uint32_t PORT_ADDRESS_FIELD = 0x3C;
constexpr uint32_t SERIAL_ADDRESS_FIELD = 0x3D;
constexpr uint32_t ADDRESS_FIELD_STEP = 0x10;
constexpr uint32_t ADDRESS_WORDS = 3;

// What a reset loads: a length word that counts itself, then records. Each has a header of two
// words, an argument and its data. Only registers of one range take a value.
constexpr BITS RECORD_REGISTER = {31, 4};
constexpr BITS RECORD_TYPE = {3, 0};
constexpr uint32_t RECORD_ONE = 1;  // the argument is the low half of its value
constexpr uint32_t RECORD_RUN = 2;
constexpr uint32_t RECORD_BLOCK = 3;  // these two are not for registers
constexpr uint32_t RECORD_INDEXED_BLOCK = 4;
constexpr BITS RECORD_COUNT = {15, 5};
constexpr BITS RECORD_RUN_STRIDE = {4, 3};
constexpr BITS RECORD_BLOCK_STRIDE = {2, 0};
constexpr uint32_t LOADED_REGISTERS = 0x1F'0000;
constexpr uint32_t LOADED_REGISTER_BYTES = 0x1000;

// The words that point to modules and spare areas, which only the firmware may change.
constexpr uint8_t kModulePointers[] = {0x03, 0x04, 0x05, 0x09, 0x0B, 0x0C, 0x0E, 0x0F,
                                       0x3D, 0x40, 0x42, 0x44, 0x46, 0x4D, 0x4F, 0x53};
constexpr uint16_t POINTER_COUNTS_SECTORS = 0x8000;

constexpr bool PointsNowhere(uint16_t pointer) {
    return (pointer | POINTER_COUNTS_SECTORS) == 0xFFFF;
}

constexpr uint32_t PointedWord(uint16_t pointer) {
    if (!(pointer & POINTER_COUNTS_SECTORS)) return pointer;
    return (pointer - POINTER_COUNTS_SECTORS) * 2048u;
}

inline uint16_t WordAt(const uint8_t* bytes, uint32_t word) {
    return static_cast<uint16_t>(bytes[2 * word] | bytes[2 * word + 1] << 8);
}

inline void PutWord(uint8_t* bytes, uint32_t word, uint16_t value) {
    bytes[2 * word] = static_cast<uint8_t>(value);
    bytes[2 * word + 1] = static_cast<uint8_t>(value >> 8);
}

// What the checksum word of a bank has to hold.
uint16_t BankChecksum(const uint8_t* bank);

}  // namespace brenq_model
