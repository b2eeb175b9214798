// Services that the family modules call or store in their slots. Those for flash and EEPROM have
// headers of their own. The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

struct PCI_DEVICE;

// ---- Identity

// A configuration header that holds nothing but these IDs, and the way back.
PCI_DEVICE _VekHeaderFromIds(const VEK_DEVICE_IDS& ids);
VEK_DEVICE_IDS _VekIdsFromHeader(const PCI_DEVICE& header);

// ---- Registers

// Through the adapter's ConfigWindow, under its lock; VEK_INVALID_PARAMETER while the family has
// not described one. The window is closed again also when the access fails.
VEK_STATUS _VekReadMacRegister32ThroughConfig(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                              uint32_t* value);
VEK_STATUS _VekWriteMacRegister32ThroughConfig(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                               uint32_t value);

// Dwords of the adapter's Auxiliary region; VEK_NOT_ENABLED while it is not mapped.
VEK_STATUS _VekReadAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value);
VEK_STATUS _VekWriteAuxiliaryRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value);

// For PHYs whose page is the part of a plain register number above its low five bits.
VEK_STATUS _VekGenericReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                          uint16_t* value);
VEK_STATUS _VekGenericWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t page, uint32_t reg,
                                           uint16_t value);

// ---- Configuration space; offsets in bytes

uint16_t _VekReadPciConfig16(VEK_ADAPTER_HANDLE handle, uint32_t offset);  // 0 after a failure
VEK_STATUS _VekWritePciConfig16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);

// A function without the capability succeeds with 0 in every output.
VEK_STATUS _VekGenericGetMsiCapability(VEK_ADAPTER_HANDLE handle, uint32_t* capability_offset,
                                       uint8_t* found);
VEK_STATUS _VekGenericGetMsixInformation(VEK_ADAPTER_HANDLE handle, uint32_t* vectors,
                                         uint64_t* table_address, uint32_t* table_offset,
                                         uint32_t* capability_offset, uint8_t* found);

// ---- Storage

// Copies as many words as both have, after mending the size word in `image`. With `overwrite_mac`
// 0 the first three words of `buffer` stay.
VEK_STATUS _VekGenericWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint8_t overwrite_mac,
                                               uint16_t* buffer, uint32_t buffer_word_count);

// By the adapter's Otp record and its word and lock-bit slots; words must have 4 bytes. The public
// operations have checked the room. The counts say how far a failed transfer came.
VEK_STATUS _VekGetOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS _VekReadOtp(VEK_ADAPTER_HANDLE handle, uint8_t* data, uint32_t* length,
                       uint8_t* lock_bits, uint32_t* lock_count);
VEK_STATUS _VekWriteOtp(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t* length,
                        const uint8_t* lock_bits, uint32_t* lock_count);
// The length of the first run of blank, unlocked words; the last 16 bytes do not count.
VEK_STATUS _VekGetAvailableOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// ---- The pool of transmit buffers. Several threads may take, reference, release and count them;
// nothing else may run meanwhile. An owner is any number of the caller's, such as a queue's.

constexpr uint32_t VEK_NO_TRANSMIT_BUFFER = 0xFFFF'FFFF;

// Replaces the pool by one of zeroed buffers. When memory runs out after 8 or more, these stay and
// the result is VEK_ALLOCATED_LESS_THAN_REQUESTED; before that, none stays.
VEK_STATUS _VekAllocateTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                       uint32_t buffer_size, uint32_t alignment);
VEK_STATUS _VekFreeTransmitBuffers(VEK_ADAPTER_HANDLE handle);
// Marks all buffers free; VEK_ADAPTER_START_REQUIRED when there are none.
VEK_STATUS _VekResetTransmitBuffers(VEK_ADAPTER_HANDLE handle);

// The index of a buffer that now has one use, or VEK_NO_TRANSMIT_BUFFER.
uint32_t _VekGetFreeTransmitBuffer(VEK_ADAPTER_HANDLE handle, uint32_t owner);
// Both refuse a buffer that is not the owner's. A release sets *index to VEK_NO_TRANSMIT_BUFFER.
VEK_STATUS _VekAddTransmitBufferReference(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t owner);
VEK_STATUS _VekReleaseTransmitBuffer(VEK_ADAPTER_HANDLE handle, uint32_t* index, uint32_t owner);

uint32_t _VekCountFreeTransmitBuffers(VEK_ADAPTER_HANDLE handle);
// The queue's free descriptors or the free buffers, whichever are fewer.
VEK_STATUS _VekGetTransmitResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               uint32_t* count);

// ---- Descriptors in DMA memory: 16 bytes for the types up to 3, else 32

// With `direct` 1 and DMA memory mapped into the process the caller works in place: the read
// returns `descriptor` and the write does nothing. Otherwise both copy, and the read returns
// `local`.
void* _VekReadDescriptor(void* descriptor, void* local, uint32_t type, uint8_t direct);
void _VekWriteDescriptor(void* descriptor, const void* local, uint32_t type, uint8_t direct);
void* _VekGetDescriptorAddress(void* descriptor, uint32_t type);
void _VekDumpDescriptor(const void* local, uint32_t type);

// ---- Defaults of the offload tests

VEK_STATUS _VekInitializeIpSecConfiguration(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekInitializeTsoConfiguration(VEK_ADAPTER_HANDLE handle);

// ---- Text

void _VekStringToUpper(char* text);  // a to z only; null is ignored
