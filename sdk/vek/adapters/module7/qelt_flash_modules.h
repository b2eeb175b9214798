// The modules of a 100 GbE NVM, through the firmware: 0, the shadow RAM's bank, and 7 and 13, to
// which words of the shadow RAM point. A combo image is laid out like the flash. Offsets and
// lengths are in bytes. Any other module number gives VEK_INVALID_PARAMETER.
#pragma once
#include <cstdint>

#include "vek/flash.h"

uint8_t _VekQeltIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module);
// The number of the pointer word; module 0 has none.
VEK_STATUS _VekQeltGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint8_t* pointer_word);
VEK_STATUS _VekQeltGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);
VEK_STATUS _VekQeltGetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                        uint32_t* offset);

// The size by the image's own word.
VEK_STATUS _VekQeltReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            const uint8_t* image, uint32_t length, uint32_t* size);
// The place is the image's, the size the device's; that much lies inside the image.
VEK_STATUS _VekQeltGetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* image, uint32_t length, uint8_t** module_data,
                                           uint32_t* module_length);

// What a failure has kept from being read is 0xFF.
VEK_STATUS _VekQeltReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                   uint8_t* buffer, uint32_t length);

// The two steps of an update, which holds the NVM lock over both.
VEK_STATUS _VekQeltEraseFlashModuleFpa(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekQeltWriteFlashModuleFpa(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* data,
                                       uint32_t length);
// Modules 7 and 13. At offset 0 the rest of the module is left erased; at any other it is kept. A
// failure on the device gives 0xC86A2F00 plus the module's number.
VEK_STATUS _VekQeltUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                     uint8_t* data, uint32_t length);

// Both leave module 0 out. Nothing is erased unless the image holds every module.
VEK_STATUS _VekQeltWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, uint32_t options,
                                           VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekQeltVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                             uint32_t* failing_module, uint32_t* mismatch,
                             VEK_FLASH_PROGRESS_CALLBACK progress);
