// The serial flash of 1 MB, behind a controller that moves 32 bits a command.
// Addresses and lengths are in bytes. Outputs of single reads change only when the result is
// VEK_SUCCESS. Without VEK_INIT_FLASH the part is unknown: it can be read, but its size is 0.
#pragma once
#include <cstdint>

#include "vek/flash.h"

constexpr VEK_STATUS MOXEL_FLASH_OPCODE_REFUSED{0xFFFF'FFE8};
constexpr VEK_STATUS MOXEL_FLASH_FIFO_NOT_EMPTY{0xFFFF'FFE7};

void _VekMoxelSetFlashPartInfo(VEK_ADAPTER_STRUCTURE* adapter);
VEK_STATUS _VekMoxelGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS _VekMoxelGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id);
VEK_STATUS _VekMoxelGetFlashName(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);

// The first two wait for the controller, the third for the part behind it.
VEK_STATUS _VekMoxelWaitFlashCommandReady(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxelIssueFlashCommand(VEK_ADAPTER_HANDLE handle, uint8_t opcode, uint32_t address);
VEK_STATUS _VekMoxelWaitFlashNotBusy(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxelPrepareFlashWrite(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekMoxelReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value);
// At an odd address: the high half of the 32 bits there.
VEK_STATUS _VekMoxelReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t address, uint16_t* value);
VEK_STATUS _VekMoxelReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t address, uint8_t* value);

// `count` values of 32 bits, from the address rounded down. `values` needs no alignment.
VEK_STATUS _VekMoxelReadFlashDwords(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                                    void* values);
VEK_STATUS _VekMoxelWriteFlashDwords(VEK_ADAPTER_HANDLE handle, const void* values,
                                     uint32_t address, uint32_t count);

// The sectors that hold the first `length` bytes; VEK_TIMEOUT when that is none.
VEK_STATUS _VekMoxelEraseFlashSectors(VEK_ADAPTER_HANDLE handle, uint32_t length, uint8_t opcode,
                                      uint32_t sector_size);
VEK_STATUS _VekMoxelEraseEntireFlashImage(VEK_ADAPTER_HANDLE handle);

// *length: room on entry, the size of the flash on return. Progress ends at 99. An unknown part
// gives VEK_NO_FLASH.
VEK_STATUS _VekMoxelReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress);
// The rest of the image's last sector is left erased.
VEK_STATUS _VekMoxelWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    VEK_FLASH_PROGRESS_CALLBACK progress);
