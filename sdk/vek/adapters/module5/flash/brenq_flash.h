// The flash behind the controller: finding and mapping it, single reads and writes, the erase of
// the whole part, and ownership. Offsets and sizes count bytes.
//
// A read goes through the mapped window; without one over the serial pins (blank NVM) or through
// the firmware. Writing needs a blank NVM or direct register access.
#pragma once
#include <cstdint>

#include "storage/flash_transfer.h"
#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// The opening calls these three in this order, once it knows whether the NVM is blank.
void _VekBrenqStoreFlashAddress(VEK_ADAPTER_HANDLE handle);
void _VekBrenqInitSerialFlashInterface(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqMapAndIdFlash(VEK_ADAPTER_HANDLE handle);

// Unmaps the flash window, if there is one.
void _VekBrenqUnmapFlash(VEK_ADAPTER_HANDLE handle);

// 1 with a blank NVM, else 0.
uint32_t _VekBrenqGetFlashAccessMode(VEK_ADAPTER_HANDLE handle);

// These fail while the flash is not mapped. `physical_address` may be null.
VEK_STATUS _VekBrenqGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS _VekBrenqGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id);
VEK_STATUS _VekBrenqGetFlashInformation(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information);
VEK_STATUS _VekBrenqGetFlashAddresses(VEK_ADAPTER_HANDLE handle, void** address,
                                      uint64_t* physical_address);

VEK_STATUS _VekBrenqReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekBrenqReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekBrenqReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);

// How much of the part the embedded processor reaches, however small the window is: its offsets
// wrap at 16 MB.
uint32_t _VekBrenqProgrammableFlashSize(VEK_ADAPTER_HANDLE handle);

// A value that does not lie inside the part is refused, for the part would wrap around.
// Through the window (blank NVM) the least significant byte lands at `offset`; through the
// embedded processor (all other cases) the most significant one.
VEK_STATUS _VekBrenqWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS _VekBrenqWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekBrenqWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS _VekBrenqEmpWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
// The same without the trace of a failure.
VEK_STATUS _VekBrenqProgramFlashByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

VEK_STATUS _VekBrenqEraseFlashImage(VEK_ADAPTER_HANDLE handle);

// True when the flash is STILL BUSY after `limit_ms`. 0 stands for 500 ms and for steps of 10 ms.
bool _VekBrenqWaitForFlashIdle(VEK_ADAPTER_HANDLE handle, uint32_t limit_ms, uint32_t step_ms);

// Access to the serial pins, granted only with a blank NVM or direct register access.
VEK_STATUS _VekBrenqRequestFlashAccess(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqReleaseFlashAccess(VEK_ADAPTER_HANDLE handle);

// The firmware's lock of the NVM, together with the tools queue. Other code goes through
// VekAcquireFlashOwnership and VekReleaseFlashOwnership, which remember what is held.
VEK_STATUS _VekBrenqAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write);
VEK_STATUS _VekBrenqReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle);

// Runs `work`, which returns a VEK_STATUS, under whichever ownership is held, and else under read
// ownership taken for it. Asking the library for read ownership would drop a write lock.
template <typename Work>
VEK_STATUS _VekBrenqWithReadOwnership(VEK_ADAPTER_HANDLE handle, Work work) {
    return WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_READ, FLASH_OWNERSHIP::REQUIRED, work);
}
