// Writing a whole image into the EEPROM or shadow RAM of a 1 GbE adapter.
// The caller's image is changed on the way: it gets the adapter's addresses (unless
// `overwrite_mac`), its size word and its flash words. `current` is null or has as many words as
// the image; what the two have in common is not written. The first word that fails ends the write:
// a serial EEPROM then keeps its checksums, and a shadow RAM gets its old words back.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK30xWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                                    uint8_t overwrite_mac, const uint16_t* current);
// For the K330 and later ones.
VEK_STATUS _VekK330WriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                            uint32_t word_count, uint8_t overwrite_mac,
                                            uint16_t* buffer, uint32_t buffer_word_count);

// Carries the protected blocks of `current` (null: of the adapter) into the image, and with `write`
// 1 writes it. `blocks` is null, or `block_count` of the caller's dovra_protected_block in place of
// those of `block_kinds`; their `data` is then the caller's to free, after a failure too.
// A write treats addresses among the `block_kinds` as _VekK30xWriteEepromImage does.
VEK_STATUS _VekK30xWriteEepromImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint8_t write,
                                              const uint16_t* current, uint32_t block_kinds,
                                              void* blocks, uint32_t block_count);

// Copies the ports' addresses into the image, but none that is erased or half erased, and from the
// K475 on blanks its alternate ones.
// After a failure the image must not be written.
VEK_STATUS _VekK30xKeepMacAddressWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                       uint32_t word_count);

// From the K475 on; the second treats both 4 KB banks of an image. No slot has them.
VEK_STATUS _VekK30xBlankAlternateMacAddresses(VEK_ADAPTER_HANDLE handle);
void _VekK30xBlankAlternateMacAddressesInImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count);
