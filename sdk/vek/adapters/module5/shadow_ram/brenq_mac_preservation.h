// Giving an image that is about to be written the adapter's own MAC addresses, so that an update
// never replaces them. Images are the words of one shadow RAM; a place beyond `word_count` is
// VEK_EEPROM_INDEX_BAD. After a failure the image may be partly changed and must not be written.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// All addresses of all kinds. A port's address follows its first function, should the image put
// that on another port. The image keeps its own where the adapter's is erased, and where the
// adapter has no storage, management, serial or 40 Gb/s addresses. One that has no place in the
// image is VEK_NOT_SUPPORTED_IN_MODE; of the serial address a flat image may have the fields alone.
VEK_STATUS _VekBrenqWriteMacAddressToImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count);

// One address, of any kind but a port's.
VEK_STATUS _VekBrenqWriteMacAddressToImageByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                                  uint32_t index, uint16_t* image,
                                                  uint32_t word_count);

// The addresses of the 40 Gb/s MACs; succeeds without doing anything where a map has none.
VEK_STATUS _VekBrenqPreserve40GbMacAddresses(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                             uint32_t word_count);

// The addresses of one pair of sections, as many as adapter and image both have. `table_entry` is
// that of the first section, 47 or 51.
VEK_STATUS _VekBrenqPreserve40GbMacField(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count, uint32_t table_entry);

// The same from the valid bank in the flash.
VEK_STATUS _VekBrenqBlankFlashCopyMacAddressField(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                  uint32_t word_count, uint32_t table_entry);
