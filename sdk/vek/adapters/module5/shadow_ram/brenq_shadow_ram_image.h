// Writing a whole shadow-RAM image while keeping what belongs to this adapter. An image is an
// array of `word_count` words, and what is kept is patched into it. `current` (may be null) holds
// what the shadow RAM holds now, in at least as many words; a write needs it with a blank NVM only,
// to leave out what does not change.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Writes as much of the image as the shadow RAM has room for, but for its read-only words. After a
// failure half way the old words are put back. Should that fail too, the checksum is not updated
// and a reset brings them back; until then a repeat takes over the addresses that it finds. Ends
// the caller's flash ownership. With a blank NVM nothing saves the words to the flash: they last
// until the next reset.
VEK_STATUS _VekBrenqWriteSharedShadowRamImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint8_t overwrite_mac,
                                              uint8_t overwrite_pointers, const uint16_t* current);

// The same, always keeping the adapter's pointers to its modules.
VEK_STATUS _VekBrenqWriteShadowRamImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                        uint32_t word_count, uint8_t overwrite_mac,
                                        const uint16_t* current);

// Copies as much of the image as `buffer` has room for, also when the adapter's addresses could
// not be put into it, which is then the result. The adapter does not change.
VEK_STATUS _VekBrenqWriteShadowRamImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                uint32_t word_count, uint8_t overwrite_mac,
                                                uint16_t* buffer, uint32_t buffer_word_count);

// Merges the protected blocks of `current` (null: of the adapter) into the image and, with `write`
// 1, writes that. The blocks are those of `block_kinds`, or the caller's `blocks`, an array of
// brenq_protected_block: their `data` are then set, also after a failure, to null or to buffers
// that the caller frees with VekFreeMemory.
VEK_STATUS _VekBrenqWriteShadowRamImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                  uint32_t word_count, uint8_t write,
                                                  const uint16_t* current, uint32_t block_kinds,
                                                  void* blocks, uint32_t block_count);

// The shared writer of driverless mode. It needs `current`, and always keeps the pointers.
VEK_STATUS _VekBrenqBaseDriverWriteSharedEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                     uint32_t word_count, uint8_t overwrite_mac,
                                                     uint8_t overwrite_pointers,
                                                     const uint16_t* current);

// Copies the adapter's pointers to its modules into the image, also one of a module that it lacks:
// nothing is written where the image has that. With a blank NVM, whose words the second generation
// cannot read at all, a pointer that is unset or cannot be read stays as the image has it.
VEK_STATUS _VekBrenqWritePointersToImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count);

// Copies the adapter's OEM word and its allocation of functions into the image. An allocation of
// another length is left as the image has it, which is no failure.
VEK_STATUS _VekBrenqPreservePfAllocation(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count);

// Gives the image's features the values that they have on the adapter. VEK_NOT_ENABLED when either
// has no feature configuration.
VEK_STATUS _VekBrenqPreserveFeatureConfiguration(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                 uint32_t word_count);
