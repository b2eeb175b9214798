// A Cortina PHY, on MDIO or I2C, and the EEPROM behind it. The EEPROM's operations take PHY flash
// ownership unless their caller holds it; an image operation that took it lets the firmware in
// every 512 bytes.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// ---- The PHY. VEK_INVALID_PARAMETER: no address answers as one.

// They fill the adapter's PhyEeprom.
VEK_STATUS _VekCortinaDetectMdioPhyEeprom(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekCortinaDetectI2CPhyEeprom(VEK_ADAPTER_HANDLE handle);

// These look for the PHY first, unless it has been found. Without one the address is 0.
uint32_t _VekCortinaGetPhyAddress(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekCortinaReadMdioPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                            uint16_t* value);
VEK_STATUS _VekCortinaWriteMdioPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                             uint16_t value);
VEK_STATUS _VekCortinaReadI2CPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                           uint16_t* value);
VEK_STATUS _VekCortinaWriteI2CPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                            uint16_t value);
VEK_STATUS _VekCortinaGetPhyFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint16_t* version);

// ---- Its EEPROM, of 65,535 bytes. With 0 in byte 0 the PHY does not load it.

// *value changes only after a success.
VEK_STATUS _VekCortinaReadPhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekCortinaWritePhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
// Clears byte 0 and no other.
VEK_STATUS _VekCortinaErasePhyEeprom(VEK_ADAPTER_HANDLE handle);

// The rest of a larger buffer stays as it is. `progress` may be null, and is not told of the end.
VEK_STATUS _VekCortinaReadPhyEepromImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                         uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress);
// Byte 0 is cleared first and written last; then the PHY loads the image. Nothing needs an erase.
VEK_STATUS _VekCortinaWritePhyEepromImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                          uint32_t length, uint8_t erase_first,
                                          VEK_FLASH_PROGRESS_CALLBACK progress);
