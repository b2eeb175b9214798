// The shadow RAM, which the library calls the adapter's EEPROM: its words, its checksum and what
// it says about the NVM. Words count from 0.
//
// Reads run under whichever flash ownership the caller holds, else they take read ownership for
// their duration. Writes, the checksum's update and its verification take ownership and leave none
// behind, not even the caller's.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// 0 words on an adapter that was opened without shadow-RAM access.
VEK_STATUS _VekBrenqGetShadowRamSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count);

VEK_STATUS _VekBrenqReadShadowRam16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
VEK_STATUS _VekBrenqReadShadowRamBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                          uint32_t word_count, uint16_t* buffer);

// The word reaches the flash with the next checksum update; with a blank NVM it never does.
VEK_STATUS _VekBrenqWriteShadowRam16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);
// The same for the owner of the flash, who stays that.
VEK_STATUS _VekBrenqWriteShadowRam16Held(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value);

// Stores the checksum and waits until the firmware has written the shadow RAM to the flash.
VEK_STATUS _VekBrenqUpdateShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqCalculateShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum);
VEK_STATUS _VekBrenqVerifyShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle);

// The tracking identifier. *id changes only on success; the write updates the checksum.
VEK_STATUS _VekBrenqReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
VEK_STATUS _VekBrenqWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id);

// Such as "1.34 MAP2.05": `text` needs room for 13 characters and changes only on success.
VEK_STATUS _VekBrenqGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text);

// The part number of the board. *length is the room of `text`; when that is too small, it
// becomes the room needed.
VEK_STATUS _VekBrenqReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);

uint8_t _VekBrenqIsFlashModuleIdValid(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekBrenqGetNvmImageParameter(uint32_t* value);
