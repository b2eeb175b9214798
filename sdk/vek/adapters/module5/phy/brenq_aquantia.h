// The Aquantia PHYs of the copper adapters. Their flash hangs on the PHY of one port: the detection
// finds out which, and the operations go there and come back to the current PHY address.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// VEK_TIMEOUT: the PHY is still in its reset after 1.5 s.
VEK_STATUS _VekBrenqResetPhy(VEK_ADAPTER_HANDLE handle);

// The family's PHY flash ownership and the flash interface of the PHY at the current address.
// While it is held, an operation on another PHY's flash takes that interface for itself.
VEK_STATUS _VekBrenqAqantiaAcquirePhyFlashOwnership(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqAqantiaReleasePhyFlashOwnership(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekBrenqDetectPhyFlash(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqReadPhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekBrenqWritePhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS _VekBrenqReadPhyFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekBrenqWritePhyFlashImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                       uint32_t length, uint8_t erase_first,
                                       VEK_FLASH_PROGRESS_CALLBACK progress);
// Unlike the others it is called before a detection too, and then does not know the port.
VEK_STATUS _VekBrenqErasePhyFlash(VEK_ADAPTER_HANDLE handle);
