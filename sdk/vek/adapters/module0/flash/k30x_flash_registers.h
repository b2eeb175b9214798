// The registers of a 1 GbE controller that several of its flash topics use.
#pragma once
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t K30X_FLA = 0x0001C;  // flash access
constexpr uint32_t K461_FLA = 0x1201C;  // the same register
constexpr uint32_t FLA_ERASE = 0x8000'0000;
constexpr uint32_t FLA_BUSY = 0x4000'0000;
constexpr BIT_FIELD FLA_SIZE_CODE = Bits(19, 17);  // K461: 64 KB << code
constexpr uint32_t FLA_GUARDED = 0x40;             // K461
constexpr uint32_t FLA_GRANT = 0x20;
constexpr uint32_t FLA_REQUEST = 0x10;
constexpr uint32_t FLA_DATA_IN = 0x08;
constexpr uint32_t FLA_DATA_OUT = 0x04;
constexpr uint32_t FLA_DESELECT = 0x02;
constexpr uint32_t FLA_CLOCK = 0x01;

constexpr uint32_t K30X_FLOP = 0x0103C;  // the opcodes with which the controller erases
constexpr BIT_FIELD FLOP_NOT_SST = Bits(18, 18);
constexpr BIT_FIELD FLOP_LARGE_SECTORS = Bits(16, 16);
constexpr BIT_FIELD FLOP_SECTOR_ERASE = Bits(15, 8);
constexpr BIT_FIELD FLOP_CHIP_ERASE = Bits(7, 0);

constexpr uint32_t FlopValue(uint8_t chip_erase, uint8_t sector_erase, bool large_sectors = false,
                             bool not_sst = false) {
    uint32_t value = PutBits(0u, FLOP_CHIP_ERASE, chip_erase);
    value = PutBits(value, FLOP_SECTOR_ERASE, sector_erase);
    return PutBits(PutBits(value, FLOP_LARGE_SECTORS, large_sectors), FLOP_NOT_SST, not_sst);
}

constexpr BIT_FIELD FLASH_ID_MAKER = Bits(15, 8);
constexpr uint8_t FLASH_MAKER_SST = 0xBF;

// Rows for parts that do not answer, and are known by their opcodes only.
constexpr uint16_t FLASH_ID_PROTECTED_ATMEL = 0x1F86;
constexpr uint16_t FLASH_ID_PROTECTED_SST = 0xBF86;
constexpr uint16_t FLASH_ID_PROTECTED_PMC = 0x9D86;
constexpr uint16_t FLASH_ID_PROTECTED_NUMONYX = 0x2086;
