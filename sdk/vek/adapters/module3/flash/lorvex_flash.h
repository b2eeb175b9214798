// The flash behind a 10 GbE controller: its set-up, ownership, serial lines and erase engine.
// Offsets and sizes are in bytes. What a failed read gives is never written back, for all ones in
// the flash access register would erase the part: VEK_REGISTERS_UNREACHABLE.
#pragma once
#include <cstdint>

#include "vek/flash.h"

// Access modes, from the V345 on.
constexpr uint32_t LORVEX_FLASH_BY_FIRMWARE = 0;
constexpr uint32_t LORVEX_FLASH_DIRECT = 1;
constexpr uint32_t LORVEX_FLASH_ABSENT = 2;
constexpr uint32_t LORVEX_FLASH_MODE_UNKNOWN = 3;  // its registers cannot be read
constexpr uint32_t LORVEX_FLASH_FIRMWARE_CORRUPT = 4;

uint32_t _VekLorvexGetFlashAccessMode(VEK_ADAPTER_HANDLE handle);

// ---- Set-up

void _VekLorvexInitSerialFlashAccess(VEK_ADAPTER_HANDLE handle);
// Identifies the part and maps its window, unless that has been done. From the V345 on the
// firmware's commands take the window's place.
VEK_STATUS _VekLorvexSetupFlash(VEK_ADAPTER_HANDLE handle);
// Tells the erase engine the opcodes of an identified part.
VEK_STATUS _VekLorvexSetFlashOpcodes(VEK_ADAPTER_HANDLE handle);

// These four run the set-up. `physical_address` may be null.
VEK_STATUS _VekLorvexMapFlash(VEK_ADAPTER_HANDLE handle, void** address,
                              uint64_t* physical_address);
VEK_STATUS _VekLorvexGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS _VekLorvexGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id);
VEK_STATUS _VekLorvexGetFlashInformation(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information);

// The size that the NVM's words configure.
uint32_t _VekLorvexGetEepromFlashSize(VEK_ADAPTER_HANDLE handle);
// A comparison leaves the V344's two banks out.
VEK_STATUS _VekLorvexAddFlashVerifySkip(VEK_ADAPTER_HANDLE handle, uint32_t* skip);

// ---- Arbitration

// Reading and writing take the same semaphore, which also guards the shadow RAM.
VEK_STATUS _VekLorvexAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write);
VEK_STATUS _VekLorvexReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle);

// The hooks around a sequence on the serial lines. The second gives back what the first has taken.
VEK_STATUS _VekLorvexSerialFlashBeginAccess(VEK_ADAPTER_HANDLE handle);
void _VekLorvexSerialFlashEndAccess(VEK_ADAPTER_HANDLE handle);

// Tells other programs, and the other port, that the free area or the shadow RAM is being written.
// VEK_OTHER_UPDATE_IN_PROGRESS: one of them has said so for two seconds, which is longer than an
// address takes, and nothing is to be ended. When nobody has used the NVM all that time, its
// program was killed, and does not count. Who owns the flash does not wait.
VEK_STATUS _VekLorvexBeginImageUpdate(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexEndImageUpdate(VEK_ADAPTER_HANDLE handle);

// Runs `work` between the two. One may run inside the other, and is refused when another program
// has begun an update during a long pause of the outer one.
template <typename Work>
VEK_STATUS WithImageUpdate(VEK_ADAPTER_HANDLE handle, Work work) {
    const VEK_STATUS refused = _VekLorvexBeginImageUpdate(handle);
    if (refused != VEK_SUCCESS) return refused;
    const VEK_STATUS status = work();
    return VekFirstFailure(status, _VekLorvexEndImageUpdate(handle));
}

// _VekLorvexBeginImageUpdate for work that can wait for another's update: a minute at most. After a
// failure the work begins without a mark.
VEK_STATUS _VekLorvexAwaitImageUpdate(VEK_ADAPTER_HANDLE handle);

// Runs `work`, which reads words of a shadow RAM and writes what depends on them, while no other
// port does so. Before the V344 there is no shadow RAM, and nobody waits.
template <typename Work>
VEK_STATUS WithShadowRam(VEK_ADAPTER_HANDLE handle, Work work) {
    const bool marked = _VekLorvexAwaitImageUpdate(handle) == VEK_SUCCESS;
    const VEK_STATUS status = work();
    return marked ? VekFirstFailure(status, _VekLorvexEndImageUpdate(handle)) : status;
}

// ---- Writing and erasing

// For writes through the window.
VEK_STATUS _VekLorvexFlashWriteEnable(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexFlashWriteDisable(VEK_ADAPTER_HANDLE handle);

constexpr uint32_t LORVEX_ALL_SECTORS = 0xFFFF'FFFF;

// The caller holds write ownership.
VEK_STATUS _VekLorvexEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector);
// These two read back what they have erased.
VEK_STATUS _VekLorvexEraseFlashImage(VEK_ADAPTER_HANDLE handle);
// From the start of a sector. It lets go of ownership for a moment every 16 KB, whoever took it.
VEK_STATUS _VekLorvexEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);

// Has the copper PHY load its module from the flash again.
VEK_STATUS _VekLorvexResetExternalPhyLink(VEK_ADAPTER_HANDLE handle);
