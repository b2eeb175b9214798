// The EEPROM: 1024 words in a chain of five sections, each of which says where the next begins.
// Offsets and counts are in words. Outputs of word reads change only when the result is
// VEK_SUCCESS.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint16_t MOXEL_EEPROM_SECTIONS = 5;  // numbered from 1
// Holds the MAC address and the PHYs' types and addresses, and has the only checksum.
constexpr uint16_t MOXEL_SETTINGS_SECTION = 2;
constexpr uint32_t MOXEL_MAC_ADDRESS_WORDS = 3;

struct VEK_MOXEL_EEPROM_MAP {
    uint32_t Parsed;
    uint16_t Words;
    uint16_t SectionStart[MOXEL_EEPROM_SECTIONS];  // in a blank EEPROM they lie beyond its end
};

// Once for an adapter, and again after an image was written. When the EEPROM does not answer, no
// section is known and the next call tries again.
VEK_STATUS _VekMoxelReadEepromMap(VEK_ADAPTER_HANDLE handle);
// 0 for a section that does not exist or is not known.
uint16_t _VekMoxelGetEepromSectionStartOffset(VEK_ADAPTER_HANDLE handle, uint16_t section);
// The start of MOXEL_SETTINGS_SECTION, for those who must not work at a wrong place: an image that
// was written through another port may have moved it.
VEK_STATUS _VekMoxelFindSettings(VEK_ADAPTER_HANDLE handle, uint32_t* start);

VEK_STATUS _VekMoxelGetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count);
VEK_STATUS _VekMoxelReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
VEK_STATUS _VekMoxelWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);

// `sum` may be null; after a failure it holds the sum of the words before.
VEK_STATUS _VekMoxelCalculateEepromSwChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* sum);
VEK_STATUS _VekMoxelUpdateEepromSwSignature(VEK_ADAPTER_HANDLE handle);
// Writes the signature too.
VEK_STATUS _VekMoxelUpdateEepromSwChecksum(VEK_ADAPTER_HANDLE handle);
// In these two, a word that cannot be read counts as 0.
VEK_STATUS _VekMoxelVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxelVerifyEepromSignature(VEK_ADAPTER_HANDLE handle, uint16_t section);

// Port 0's address, high bytes first, from the settings section that begins at `start`. The ports
// share it: each adds its number to the last byte.
VEK_STATUS _VekMoxelReadMacAddressWords(VEK_ADAPTER_HANDLE handle, uint32_t start, uint16_t* words);
// `address` is that of the adapter's own port. Leaves the checksum stale.
VEK_STATUS _VekMoxelWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            const uint8_t* address);
// Puts the adapter's address where the image's own layout has it, as far as the image reaches.
// Without one in the adapter the image keeps its own.
VEK_STATUS _VekMoxelWriteMacAddressToImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count);

// With `overwrite_mac` 0 both patch `image`. Words that equal those of `current`, which may be
// null, are not written. A word that fails does not stop the others, unless the image moves the
// settings and the word belongs to the address or leads there; the checksum then stays as it is.
VEK_STATUS _VekMoxelWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                     uint32_t word_count, uint8_t overwrite_mac,
                                     const uint16_t* current);
VEK_STATUS _VekMoxelWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                             uint32_t word_count, uint8_t overwrite_mac,
                                             uint16_t* buffer, uint32_t buffer_word_count);
