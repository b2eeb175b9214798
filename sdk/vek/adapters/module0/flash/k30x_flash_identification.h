// Where the flash of a 1 GbE adapter is reached, which part it is and how much of it can be used.
// All of it goes into the adapter's VEK_FLASH_INFO. FlashWindow is null whenever nothing is mapped.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/pci_ids.h"
#include "vek/records.h"
#include "vek/status.h"

// IDs that no part has.
constexpr uint16_t K30X_FLASH_ID_SHARED = VEK_VENDOR_ID;  // only the controller writes this flash
constexpr uint16_t K30X_FLASH_ID_CHIPSET = 0xA086;
constexpr uint16_t K30X_FLASH_ID_NONE = 0xFFFF;

// The window of a chipset LAN shows the registers of the flash controller, not the flash.
constexpr uint32_t K30X_CHIPSET_FLASH_WINDOW_BYTES = 160;
// A K364 keeps its NVM at the start of its flash.
constexpr uint32_t K364_NVM_AREA_BYTES = 8192;

// Answers of VekGetFlashAccessMode.
constexpr uint32_t K461_FLASH_GUARDED = 0;  // by the firmware, as far as its own area goes
constexpr uint32_t K461_FLASH_FIRMWARE_VALID = 1;
constexpr uint32_t K461_FLASH_ABSENT = 2;
constexpr uint32_t K461_FLASH_FIRMWARE_CORRUPTED = 4;

// ---- Steps of the opening

VEK_STATUS _VekK30xFindFlashBar(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device);
void _VekK461SetupFlswRegisters(VEK_ADAPTER_HANDLE handle);
// Does its work once. On a K363 or K364 that is open for its EEPROM, whose part hides and whose NVM
// is not valid, it commits a test image.
VEK_STATUS VekK30xMapAndIdFlash(VEK_ADAPTER_HANDLE handle);

// ---- For the slots

VEK_STATUS _VekK30xMapFlash(VEK_ADAPTER_HANDLE handle, void** address, uint64_t* physical_address);
// These three store their answer also with VEK_NO_FLASH.
VEK_STATUS _VekK30xGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS _VekK30xGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id);
VEK_STATUS _VekK30xGetFlashInformation(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information);
uint32_t _VekK461GetFlashAccessMode(VEK_ADAPTER_HANDLE handle);
// The bytes of flash that the EEPROM tells the controller to show.
uint32_t _VekK30xGetEepromFlashSize(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xAddFlashVerifySkip(VEK_ADAPTER_HANDLE handle, uint32_t* skip);

// ---- The NVM

bool _VekK30xIsNvmInFlash(VEK_ADAPTER_HANDLE handle);  // of a K363 or K364
bool _VekK30xIsEepromValid(VEK_ADAPTER_HANDLE handle);
