// EEPROM services for the families: word access, size detection, and the check values of the
// manageability areas.
// Whatever takes an image and its word count works on the adapter's EEPROM when the image is null.
// With `update` 1 a check value is stored, else it is compared. A value that could not be
// calculated from every word that it covers is never stored.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekReadEepromWord(VEK_ADAPTER_HANDLE handle, uint32_t word, const uint16_t* image,
                              uint32_t word_count, uint16_t* value);
VEK_STATUS _VekWriteEepromWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* image,
                               uint32_t word_count, uint16_t value);

// A word of the adapter on which it depends what is written, or where. A lost access may give
// another word's value in place of an error, so two readings in a row have to agree.
VEK_STATUS _VekReadConfirmedEepromWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);

// Seals an EEPROM, though a word may be misread, or another port write and seal at the same time:
// calculates the checksum, writes it to `word`, and calculates it again; all over while the stored
// one does not hold, three times at most. The family's operations take `hw`, which is the adapter
// or its record, and give a status with 0 for success. Their first failure is the result, and
// `unsealed` when no checksum has held.
template <typename STATUS, typename HW, typename Calculate, typename Write, typename Read>
STATUS _VekSealEeprom(HW hw, uint32_t word, Calculate calculate, Write write, Read read,
                      STATUS unsealed) {
    uint16_t checksum = 0;
    STATUS status = calculate(hw, &checksum);
    for (uint32_t tries = 0; tries < 3; ++tries) {
        uint16_t stored = 0;
        if (status == STATUS{}) status = write(hw, word, checksum);
        // In this order, or a newer checksum would be replaced by an older one.
        if (status == STATUS{}) status = read(hw, word, &stored);
        if (status == STATUS{}) status = calculate(hw, &checksum);
        if (status != STATUS{} || stored == checksum) return status;
    }
    return unsealed;
}

// Finds where the addresses wrap by writing one word and putting it back, and records the size in
// the adapter's VEK_EEPROM_INFO. After a failure the record is as before and *word_count is 0.
VEK_STATUS _VekGenericDetectEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count);

// The CRC-8 of all the areas below, which starts at 0; the low byte goes in first.
void _VekAddWordToCrc8(uint16_t word, uint8_t* crc);

// A CRC over 367 bytes, kept in the high byte of the check word.
VEK_STATUS _VekCalculateAsf1Crc(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                uint32_t word_count, uint32_t start_byte, uint8_t* crc);
VEK_STATUS _VekVerifyOrUpdateAsf1Crc(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                     uint32_t word_count, uint32_t check_word, uint32_t start_byte,
                                     uint8_t update);

// A sum over a fixed area and the module that word 0xF8 points to; all words are big-endian.
VEK_STATUS _VekCalculateAsf2Checksum(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                     uint32_t word_count, uint16_t pointer, uint16_t* checksum);
VEK_STATUS _VekVerifyOrUpdateAsf2Checksum(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                          uint32_t word_count, uint32_t, uint32_t, uint8_t update);

// For the modules below, a pointer of 0 means that there is none, which passes; an erased pointer
// fails the verification. The calculations hand out either pointer with a CRC of 0.

// A module whose first word holds CRC (high byte) and length (low byte).
VEK_STATUS _VekCalculateManageabilityCrc(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                         uint32_t word_count, uint32_t pointer_word, uint8_t* crc,
                                         uint16_t* pointer);
VEK_STATUS _VekVerifyOrUpdateManageabilityCrc(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint32_t pointer_word,
                                              uint8_t update);

// A module of length word, CRC word and data.
VEK_STATUS _VekCalculateManageabilityCrc2(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                          uint32_t word_count, uint32_t pointer_word, uint8_t* crc,
                                          uint16_t* pointer);
VEK_STATUS _VekVerifyOrUpdateManageabilityCrc2(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint32_t pointer_word,
                                               uint8_t update);

// A module that starts with its length and is followed by a word with the CRC in its high byte.
VEK_STATUS _VekCalculateFirmwareModuleCrc(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                          uint32_t word_count, uint32_t start_word, uint8_t* crc,
                                          uint32_t* check_word);
VEK_STATUS _VekVerifyOrUpdateFirmwareModuleCrc(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint32_t start_word,
                                               uint8_t update);

// Copies as many words as both have, after mending the size word in `image`. With `overwrite_mac`
// 0 the first three words of `buffer` stay.
VEK_STATUS _VekGenericWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint8_t overwrite_mac,
                                               uint16_t* buffer, uint32_t buffer_word_count);

// Writes as many words as the part has, one by one, but for those that `current` (which may be
// null) has too, and then all checksums. With `overwrite_mac` 0 the first three words stay, unless
// they are erased. A word that fails does not stop the others, but leaves the checksums as they
// are.
VEK_STATUS _VekWriteEepromImageByWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                       uint32_t word_count, uint8_t overwrite_mac,
                                       const uint16_t* current);
