// The EEPROM of 64 KB behind the Qlx PHY's KAXO processor. An access owns the flash and holds that
// processor; whatever its result, it gives both back. A byte takes a millisecond or more.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t QLX_EEPROM_BYTES = 0x10000;

// Fills the adapter's PhyEeprom. Finding none is no failure.
VEK_STATUS _VekBrenqQlxDetectPhyEeprom(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekBrenqQlxReadPhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t address, uint8_t* value);
VEK_STATUS _VekBrenqQlxWritePhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t address, uint8_t value);

// From address 0; the processor runs afterwards. A buffer has room for the whole EEPROM, and gets
// it again where it is longer.
VEK_STATUS _VekBrenqQlxReadPhyEepromImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                          uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekBrenqQlxWritePhyEepromImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                           uint32_t length, uint8_t erase_first,
                                           VEK_FLASH_PROGRESS_CALLBACK progress);

// The same in chunks, which a program on the KAXO processor moves between its RAM and the EEPROM.
// Of the `count` words the first QLX_EEPROM_PROGRAM_WORDS are that program, the rest the content.
// The program stays in the processor's RAM.
constexpr uint32_t QLX_EEPROM_PROGRAM_WORDS = 4096;
VEK_STATUS _VekBrenqQlxReadEepromImageByProgram(VEK_ADAPTER_HANDLE handle, uint16_t* words,
                                                uint32_t count);
VEK_STATUS _VekBrenqQlxWriteEepromImageByProgram(VEK_ADAPTER_HANDLE handle, const uint16_t* words,
                                                 uint32_t count);

// ---- The steps of an access

// `program` may be null. While the adapter has write ownership of the flash afterwards, after a
// failure too, the caller must let the processor go and call _VekBrenqReleasePhyFlashOwnership.
VEK_STATUS _VekBrenqQlxPrepareEepromAccess(VEK_ADAPTER_HANDLE handle, const uint16_t* program,
                                           uint32_t count);
// What the program moves on its next run. The RAM counts words, the EEPROM bytes.
VEK_STATUS _VekBrenqQlxSetEepromAccessParameters(VEK_ADAPTER_HANDLE handle, uint16_t ram_address,
                                                 uint32_t eeprom_address, uint16_t words);
// `value` may be null. VEK_TIMEOUT also for a command that ended badly.
VEK_STATUS _VekBrenqQlxWaitForEepromOperationCompletion(VEK_ADAPTER_HANDLE handle, uint8_t* value);
VEK_STATUS _VekBrenqQlxReadPhyEepromByte(VEK_ADAPTER_HANDLE handle, uint16_t address,
                                         uint8_t* value);
// A byte that the PHY reads back differently is only traced.
VEK_STATUS _VekBrenqQlxWritePhyEepromByte(VEK_ADAPTER_HANDLE handle, uint16_t address,
                                          uint8_t value);
