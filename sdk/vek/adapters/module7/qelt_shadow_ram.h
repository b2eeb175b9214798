// The EEPROM operations of a 100 GbE adapter, which work on its shadow RAM. Offsets and counts are
// in words. A write returns when the firmware has confirmed it, and reaches the flash with the next
// update of the checksum.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekQeltGetShadowRamSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count);
VEK_STATUS _VekQeltReadShadowRam16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
VEK_STATUS _VekQeltReadShadowRamBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                         uint32_t word_count, uint16_t* buffer);
VEK_STATUS _VekQeltWriteShadowRam16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);

VEK_STATUS _VekQeltUpdateShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekQeltCalculateShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum);
VEK_STATUS _VekQeltVerifyShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle);

// `text` has room for 13 bytes.
VEK_STATUS _VekQeltGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text);
uint8_t _VekQeltIsFlashModuleIdValid(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekQeltReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
VEK_STATUS _VekQeltWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id);
// *length is the room in `text`; when that is too little, it returns the room needed.
VEK_STATUS _VekQeltReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);

// Every word is written as the image has it, so an image is refused unless it may overwrite the MAC
// addresses. Read-only words and those beyond the shadow RAM are left out. After a failure the old
// words are put back.
VEK_STATUS _VekQeltWriteShadowRamImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                       uint32_t word_count, uint8_t overwrite_mac,
                                       const uint16_t* current);
VEK_STATUS _VekQeltWriteSharedShadowRamImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                             uint32_t word_count, uint8_t overwrite_mac,
                                             uint8_t overwrite_shared, const uint16_t* current);
