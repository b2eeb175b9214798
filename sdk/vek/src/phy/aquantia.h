// The serial flash of an Aquantia PHY, through the PHY's NVR interface in MDIO device 30.
// An operation takes PHY flash ownership unless its caller holds it. Taking it stops the PHY's
// processor and giving it back restarts it, which costs 300 ms and the link.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// After a failure the interface is the PHY's again. VEK_FLASH_WRITE_FAILED: the flash has been told
// to use pages of 256 bytes, and does so only after its power has been off.
VEK_STATUS _VekAquantiaPreparePhyFlash(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekAquantiaReleasePhyFlash(VEK_ADAPTER_HANDLE handle);

// Fills the adapter's PhyFlash. VEK_NO_FLASH: no part of a known size answers.
VEK_STATUS _VekAquantiaDetectPhyFlash(VEK_ADAPTER_HANDLE handle);

// *value changes only after a success. A write erases nothing first.
VEK_STATUS _VekAquantiaReadPhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekAquantiaWritePhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

// The most significant byte first, through the byte operations that the family has installed.
VEK_STATUS _VekReadPhyFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekReadPhyFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekWritePhyFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekWritePhyFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

// `progress` may be null. The write fills its last page with 0xFF.
VEK_STATUS _VekAquantiaReadPhyFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                         uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekAquantiaWritePhyFlashImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                          uint32_t length, uint8_t erase_first,
                                          VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekAquantiaErasePhyFlash(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekAquantiaGetExternalPhyFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint16_t* version);
