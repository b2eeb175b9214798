// The CRCs of the manageability and firmware modules, in an image or, when that is null, in the
// adapter. With `update` 1 they are stored, else compared.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The first failure ends the walk. A V344's image of more than one bank is a whole flash image.
VEK_STATUS _VekLorvexVerifyOrUpdateManageabilityChecksums(VEK_ADAPTER_HANDLE handle,
                                                          uint16_t* image, uint32_t word_count,
                                                          uint8_t update);
uint32_t _VekLorvexGetManageabilityChecksumType(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                                uint32_t word_count);

// For a module whose pointer stands in `image` while it lies in `content` itself. Its first word
// holds CRC (high byte) and length. *pointer is 0 or 0xFFFF when there is nothing to compute.
VEK_STATUS _VekLorvexCalculateModuleCrc8(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                         uint32_t word_count, const uint16_t* content,
                                         uint32_t content_words, uint32_t pointer_word,
                                         uint8_t* crc, uint16_t* pointer);
VEK_STATUS _VekLorvexVerifyOrUpdateModuleCrc8(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                              uint32_t word_count, uint16_t* content,
                                              uint32_t content_words, uint32_t pointer_word,
                                              uint8_t update);
