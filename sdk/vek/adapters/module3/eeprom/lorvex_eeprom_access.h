// Word access to the EEPROM or shadow RAM, its checksum and size word, and its detection.
// Offsets and counts are in words. The first size query sets the parameters up.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// 0 words for an adapter that was opened without VEK_INIT_SHADOW_RAM.
VEK_STATUS _VekLorvexGetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count);

VEK_STATUS _VekLorvexReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
VEK_STATUS _VekLorvexWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);
VEK_STATUS _VekLorvexReadEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                        uint32_t word_count, uint16_t* buffer);
VEK_STATUS _VekLorvexWriteEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                         uint32_t word_count, const uint16_t* buffer);

// For what the library itself has to know, whatever the adapter was opened for. 0: not readable.
uint16_t _VekLorvexEepromWordOrZero(VEK_ADAPTER_HANDLE handle, uint32_t word);

// For a word that a pointer names: one that does not exist leaves *value alone and is no failure.
VEK_STATUS _VekLorvexReadEepromIfPresent(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
VEK_STATUS _VekLorvexWriteUnlessStored(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);

// ---- Checksum. The update also commits a shadow RAM to the flash.

VEK_STATUS _VekLorvexUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle);
// Fails when the stored one differs; *checksum is the computed one all the same.
VEK_STATUS _VekLorvexCalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum);
bool _VekLorvexIsEepromChecksumValid(VEK_ADAPTER_HANDLE handle);

// ---- Word 0 with the part's size in it: that of an image that has words, else the adapter's.

VEK_STATUS _VekLorvexComputeEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word,
                                           const uint16_t* image, uint32_t word_count);
VEK_STATUS _VekLorvexCalculateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word);
// These two do nothing unless the part is a serial EEPROM. `changed` may be null.
VEK_STATUS _VekLorvexUpdateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                          uint32_t word_count, uint8_t* changed);
VEK_STATUS _VekLorvexVerifyEepromSizeWord(VEK_ADAPTER_HANDLE handle);

// ---- Detection

// Finds address width and size of a serial EEPROM by trial writes. A trial with the wrong width
// lands on other words than the one that is saved and put back.
VEK_STATUS _VekLorvexManuallyDetectEeprom(VEK_ADAPTER_HANDLE handle);

// Copies what the hardware code knows into the adapter's VEK_EEPROM_INFO.
void _VekLorvexFillEepromInfo(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetSharedCodeEepromSettings(VEK_ADAPTER_HANDLE handle);
// After a wrong checksum the other address width is tried, and stays.
bool _VekLorvexAreStoredSettingsWorkable(VEK_ADAPTER_HANDLE handle);
// The record's TypeProbed tells the outcome.
void _VekLorvexDetermineEepromType(VEK_ADAPTER_HANDLE handle);
void _VekLorvexSetEepromMode(VEK_ADAPTER_HANDLE handle, uint16_t address_bits);
bool _VekLorvexDoesEepromAccessWork(VEK_ADAPTER_HANDLE handle);
