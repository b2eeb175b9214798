// Writing whole EEPROM or shadow-RAM images, with what belongs to the adapter carried over.
// All of these change `image` in place. `current` is null or what the adapter holds, in as many
// words as the image. When a word that is to be kept cannot be read, nothing is written.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The MAC and storage addresses. What image or adapter has no place for is left out, and so is an
// address that the adapter lacks.
VEK_STATUS _VekLorvexKeepPortEepromWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count);
// Of a shadow RAM: the words that tell where this flash has its modules, and its size. An option
// ROM that the flash lacks stays absent.
VEK_STATUS _VekLorvexKeepSharedEepromWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count);

// Both write as many words as the adapter has. After a failure a shadow RAM has its old words
// again; a serial part is left without a valid checksum, but with its addresses for the next try.
// While another port writes a module or a shadow RAM they wait, for a minute at most.
VEK_STATUS _VekLorvexWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                      uint32_t word_count, uint8_t overwrite_port,
                                      const uint16_t* current);
VEK_STATUS _VekLorvexWriteSharedEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                            uint32_t word_count, uint8_t overwrite_port,
                                            uint8_t overwrite_shared, const uint16_t* current);

// Merges the protected blocks of `current`, or of the adapter, into the image, and with `write` 1
// writes it. `blocks` is null, for all blocks of `block_kinds`, or a list of
// lorvex_protected_block; each of these gets a buffer, which the caller frees with VekFreeMemory.
VEK_STATUS VekLorvexWriteEepromImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint8_t write,
                                               const uint16_t* current, uint32_t block_kinds,
                                               void* blocks, uint32_t block_count);

VEK_STATUS _VekLorvexWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint8_t overwrite_port,
                                              uint16_t* buffer, uint32_t buffer_word_count);
