// Flash services that the families put into their function tables or build their own upon: the
// mapped window, serial parts on two registers, the command engine, parallel parts, whole images.
// They work from the adapter's VEK_FLASH_INFO, which the family fills. Offsets and lengths are in
// bytes, values of several bytes lie low byte first. Calls on one adapter must not overlap.
//
// A transfer that needs flash ownership works under the one that the caller holds, if that is
// enough, and leaves it held; otherwise it takes ownership itself and holds none afterwards.
// Where the family keeps ownership, images, regions, erases and all programming over the pins or
// the engine need it for writing: a refusal at the start is their result, and nothing has changed.
// Window transfers let go of it for a moment after every 4 KB, whoever took it; the engine takes it
// anew for every write command and every 16 KB erased. A refusal there is the result too: none is
// held then, and the range may be left partly erased.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/status.h"

// ---- Known parts ----

struct VEK_FLASH_PART_INFO {
    uint16_t Id;
    uint32_t Size;  // 0: the identification tells
    uint32_t SmallSectorSize;
    uint32_t BlockSize;
    const char* Name;
    VEK_FLASH_KIND Kind;
    uint8_t ChipEraseOpcode;
    uint8_t SmallSectorEraseOpcode;
    uint8_t BlockEraseOpcode;
    uint8_t ReadOpcode;
    uint8_t ProgramOpcode;
    uint16_t WriteEnableOpcodes;
    uint8_t Unprotect;
};

// False for an unknown ID: *id then becomes VEK_FLASH_ID_GENERIC and *part the generic row.
bool _VekFindFlashPart(uint16_t* id, const VEK_FLASH_PART_INFO** part);

// Copies a row into the adapter's record, with the given size in place of the row's, and clears the
// part's block protection if the row asks for it.
VEK_STATUS _VekApplyFlashPartInfo(VEK_ADAPTER_HANDLE handle, const VEK_FLASH_PART_INFO* part,
                                  uint32_t size);
void _VekSerialFlashUnprotect(VEK_ADAPTER_HANDLE handle);

// ---- The mapped window ----
// An access must lie wholly inside the usable size. What is written to a serial part is read back;
// the caller has enabled writing.

VEK_STATUS _VekMemReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekMemReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekMemReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekMemWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS _VekMemWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekMemWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

// The same under flash ownership.
VEK_STATUS _VekMemReadFlash8Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekMemReadFlash16Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekMemReadFlash32Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekMemWriteFlash8Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS _VekMemWriteFlash16Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekMemWriteFlash32Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

// For controllers that need no enabling.
VEK_STATUS _VekFlashWriteEnableNop(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekFlashWriteDisableNop(VEK_ADAPTER_HANDLE handle);

// Reads any range of the part: through the window as far as that goes, the rest over the pins.
VEK_STATUS VekMemReadFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length,
                               uint8_t* buffer, VEK_FLASH_PROGRESS_CALLBACK progress);

// *length must lie between the usable size and the part's; else it becomes the limit it missed.
VEK_STATUS VekMemReadFlashImageWithSemaphore(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                             uint32_t* length,
                                             VEK_FLASH_PROGRESS_CALLBACK progress);

// ---- Serial parts ----

// Single pins, for a family's hooks. Level 1 of chip select deselects the part.
void _VekSerialFlashLowerClock(VEK_ADAPTER_HANDLE handle);
void _VekSerialFlashSetChipSelect(VEK_ADAPTER_HANDLE handle, uint8_t level);
void _VekSerialFlashSetDataOut(VEK_ADAPTER_HANDLE handle, uint8_t level);

// Identifies the part and applies its row. Without a known part the adapter's IDs become
// VEK_FLASH_ID_GENERIC, no row is applied, and the result says that no flash exists.
VEK_STATUS _VekSerialFlashDetect(VEK_ADAPTER_HANDLE handle);

// The two ways to ask. True when the table knows the answer; *size is 0 when nobody tells it.
bool _VekSerialFlashReadJedecId(VEK_ADAPTER_HANDLE handle, const VEK_FLASH_PART_INFO** part,
                                uint32_t* size);
bool _VekSerialFlashReadLegacyId(VEK_ADAPTER_HANDLE handle, const VEK_FLASH_PART_INFO** part,
                                 uint32_t* size);

VEK_STATUS _VekSerialFlashRead8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekSerialFlashRead16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekSerialFlashRead32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);

// Progress runs from first_percent to 100.
VEK_STATUS _VekSerialFlashReadBuffer(VEK_ADAPTER_HANDLE handle, uint32_t length, uint8_t* buffer,
                                     uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress,
                                     uint32_t first_percent);
VEK_STATUS _VekSerialFlashReadData(VEK_ADAPTER_HANDLE handle, uint32_t length, uint8_t* buffer);

// With the part's write enable; the value is read back.
VEK_STATUS _VekSerialFlashWrite8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS _VekSerialFlashWrite16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekSerialFlashWrite32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

// 1 clears the block protection, anything else protects the whole part.
VEK_STATUS _VekSerialFlashWriteStatusRegister(VEK_ADAPTER_HANDLE handle, uint8_t unprotect);

// This and the next two read back what they have erased.
VEK_STATUS _VekSerialFlashEraseEntireFlashImage(VEK_ADAPTER_HANDLE handle);

// Both erase every sector that the range touches. Of a part that has only blocks they erase whole
// ones, and refuse a range with VEK_FLASH_INDEX_BAD that has a part of one.
VEK_STATUS _VekSerialFlashEraseSectors(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);
VEK_STATUS _VekSerialFlashEraseRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);

// Whether a range that was erased reads as such: a part tells neither that it was protected nor
// that it has missed the command.
VEK_STATUS _VekCheckFlashErased(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);
// The same after an erase of the whole part. What no window shows is judged by one value of each
// sector: over the pins all of them would take minutes.
VEK_STATUS _VekCheckFlashPartErased(VEK_ADAPTER_HANDLE handle);

// For a controller that cannot erase a region: erases nothing and reports a time-out.
VEK_STATUS _VekEraseFlashRegionTimeoutStub(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t length);

// Both erase at least the first `length` bytes; the first one chooses the command for it, and
// without an applied row has the family erase the whole flash.
VEK_STATUS _VekSerialFlashEraseForLength(VEK_ADAPTER_HANDLE handle, uint32_t length);
VEK_STATUS _VekSerialFlashEraseRange(VEK_ADAPTER_HANDLE handle, uint32_t length, uint8_t opcode,
                                     uint32_t sector_size);

// Programs an erased range by the first of the writers below that gets it done, and reads it back.
// When ownership is refused, or lost half-way, no other writer is tried.
VEK_STATUS _VekSerialFlashWriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                     uint32_t length, uint32_t offset,
                                     VEK_FLASH_PROGRESS_CALLBACK progress);

// These two write only what lies inside the window, and read every byte back: the first through the
// mapping under ownership, the second through the family's byte operations.
VEK_STATUS _VekSerialFlashUsingBarsWriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                              uint32_t length, uint32_t offset,
                                              VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekSerialFlashWriteImageBytewise(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                             uint32_t length, uint32_t offset,
                                             VEK_FLASH_PROGRESS_CALLBACK progress);

// Over the pins: for VEK_FLASH_KIND_PAGES and for VEK_FLASH_KIND_AUTO_INCREMENT.
VEK_STATUS _VekAtmelSerialFlashWriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                          uint32_t length, uint32_t offset,
                                          VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekSstSerialFlashWriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                        uint32_t length, uint32_t offset,
                                        VEK_FLASH_PROGRESS_CALLBACK progress);

// ---- The command engine ----

// Opcodes, in their place in the control register.
constexpr uint32_t VEK_FLSW_READ = 0x0000'0000;
constexpr uint32_t VEK_FLSW_WRITE = 0x0100'0000;
constexpr uint32_t VEK_FLSW_ERASE_SECTOR = 0x0200'0000;

VEK_STATUS _VekFlswWaitForDone(VEK_ADAPTER_HANDLE handle, bool* busy);  // busy may be null
VEK_STATUS _VekFlswIssueCommand(VEK_ADAPTER_HANDLE handle, uint32_t opcode, uint32_t address);
VEK_STATUS _VekFlswSetByteCount(VEK_ADAPTER_HANDLE handle, uint32_t count);

// One access of 1 to 4 bytes.
VEK_STATUS _VekFlswRead(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count,
                        uint32_t* value);
VEK_STATUS _VekFlswWrite(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count,
                         uint32_t value);

VEK_STATUS _VekFlswReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekFlswReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekFlswReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekFlswWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS _VekFlswWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekFlswWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

// Erases every 4 KB sector that the range touches.
VEK_STATUS VekFlswEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length);

// The length is a multiple of 4; the buffer needs no alignment.
VEK_STATUS _VekFlswReadFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length,
                                 void* buffer, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekFlswReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                  VEK_FLASH_PROGRESS_CALLBACK progress);

// The first programs an erased range. The second erases it before, and keeps what lies around it in
// the same sectors.
VEK_STATUS _VekFlswWriteFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length,
                                  const uint8_t* data, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekFlswWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length,
                                    uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress);

// ---- Parallel parts ----
// All their commands go through the family's byte operations.

// *size is 0 for an unknown part.
VEK_STATUS _VekGetFlashIdAndSize(VEK_ADAPTER_HANDLE handle, uint32_t* size, uint16_t* id);
uint32_t _VekGetParallelFlashSize(uint16_t id);

// A byte that cannot be read is not blank.
bool _VekIsFlashNotBlank(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekParallelFlashWaitToggle(VEK_ADAPTER_HANDLE handle);

// The first leaves a blank part alone, and else takes the one of the other two that the part needs.
VEK_STATUS _VekParallelFlashEraseImage(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekParallelFlashEraseWithVerify(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekParallelFlashChipErase(VEK_ADAPTER_HANDLE handle);

// From offset 0 of an erased part; the caller has enabled writing.
VEK_STATUS _VekParallelFlashWriteWithVerifyCommand(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                                   uint32_t length,
                                                   VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekParallelFlashWritePages(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                       uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekParallelFlashWriteBytes(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                       uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress);

// ---- Images and regions ----
// An empty image, and a range that no writer could program, are refused before anything is erased.

// Erase and program, for serial and parallel parts. The adapter's MAC addresses cannot be kept, so
// the options must hold VEK_FLASH_OVERWRITE_MAC.
VEK_STATUS _VekGenericWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekGenericWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);

// For serial parts. The region starts at a sector; the rest of its last sector stays as it is.
VEK_STATUS _VekGenericWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                       uint32_t length, uint32_t offset,
                                       VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekGenericWriteFlashRegionEx(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                         uint32_t length, uint32_t offset, uint32_t options,
                                         VEK_FLASH_PROGRESS_CALLBACK progress);

// Writes the modules that a combined image has, one by one, after mending its manageability
// checksums in place.
VEK_STATUS VekGenericWriteSharedFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS VekGenericWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                             uint32_t length, uint32_t options,
                                             VEK_FLASH_PROGRESS_CALLBACK progress);

// ---- Verification ----
// *mismatch is written only at a difference or a failed read, *failing_module only when the
// comparison of a module has failed.

// Compares from `start` bytes behind the area that the family leaves out, to the image's end.
VEK_STATUS _VekGenericVerifyFlash(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image,
                                  uint32_t length, uint32_t* mismatch,
                                  VEK_FLASH_PROGRESS_CALLBACK progress);

// *mismatch counts from the module's start.
VEK_STATUS _VekGenericVerifyNvmModule(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      uint32_t module, uint32_t* mismatch,
                                      VEK_FLASH_PROGRESS_CALLBACK progress);

// Every supported module but the shadow RAM and VEK_FLASH_MODULE_UNVERIFIED.
VEK_STATUS VekGenericVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                               uint32_t* failing_module, uint32_t* mismatch,
                               VEK_FLASH_PROGRESS_CALLBACK progress);
