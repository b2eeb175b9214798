// The word in which an SPI EEPROM tells the controller its own size, and erasing an EEPROM.
// Computing the word runs the detection again. With another kind of EEPROM nothing is done.
// Where a routine takes an image, it uses the image's word if the image is long enough, and the
// EEPROM's otherwise.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK30xComputeEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word,
                                         const uint16_t* image, uint32_t word_count);
VEK_STATUS _VekK30xCalculateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word);
// Leaves the checksum to the caller. `changed` may be null.
VEK_STATUS _VekK30xUpdateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                        uint32_t word_count, uint8_t* changed);
VEK_STATUS _VekK30xVerifyEepromSizeWord(VEK_ADAPTER_HANDLE handle);

// For the controllers whose size word is left alone.
VEK_STATUS _VekK30xSkipCalculateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word);
VEK_STATUS _VekK30xSkipUpdateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                            uint32_t word_count, uint8_t* changed);
VEK_STATUS _VekK30xSkipVerifyEepromSizeWord(VEK_ADAPTER_HANDLE handle);

// Where the firmware has locked the word, a patch in the EEPROM makes the firmware write it. The
// patch takes the value from the checksum word, which is left wrong after a success. After a
// failure every word is put back, as far as the EEPROM still takes writes.
VEK_STATUS _VekK30xWriteLockedWord12(VEK_ADAPTER_HANDLE handle, uint16_t value,
                                     uint32_t eeprom_size);

// Goes on after a failure and returns the first.
VEK_STATUS _VekK30xEraseEeprom(VEK_ADAPTER_HANDLE handle);
