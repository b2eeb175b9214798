// Words and checksum of a 1 GbE adapter's EEPROM, or of the shadow RAM in its place.
// Words that are written to a shadow RAM reach the flash with the next update of the checksum.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// A failure of the hardware code comes back as its own number: compare with VEK_SUCCESS only.
VEK_STATUS _VekK30xReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
// Succeeds with fewer words when the EEPROM ends before the run does.
VEK_STATUS _VekK30xReadEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
                                      uint16_t* buffer);
// For words on which it depends what is written, or where. A lost access can pass for a word, so
// each is read until it comes alike twice in a row.
VEK_STATUS _VekK30xReadConfirmedWords(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
                                      uint16_t* words);
// Fails unless the word then reads as it was written.
VEK_STATUS _VekK30xWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);

// *checksum changes only when the result is VEK_SUCCESS.
VEK_STATUS _VekK30xCalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum);
// These two give VEK_NO_EEPROM on an adapter that was opened without its EEPROM.
VEK_STATUS _VekK30xVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle);
// Before it, marks a chipset's NVM as valid, and fits a K364's flash words to its part.
VEK_STATUS _VekK30xUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle);

// Has the controller load its registers from the EEPROM, and waits for that.
VEK_STATUS _VekK30xReloadEeprom(VEK_ADAPTER_HANDLE handle);

// Reading through the controller's word register, past the hardware code. No slot has it.
VEK_STATUS _VekK30xReadEeprom16Eerd(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
uint16_t _VekK30xReadEepromWordEerd(VEK_ADAPTER_HANDLE handle, uint32_t word, bool* done);
bool _VekK30xWaitEerdDone(VEK_ADAPTER_HANDLE handle);
