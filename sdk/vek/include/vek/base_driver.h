// Services of an adapter's base network driver. The Windows driver offers none of them: each
// answers VEK_NOT_IMPLEMENTED and touches nothing. Callers repeat a call while the flash is busy.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS VekGetBaseDriverVersionString(VEK_ADAPTER_HANDLE adapter, char* text, uint32_t size);

VEK_STATUS VekBaseDriverReadEeprom16(VEK_ADAPTER_HANDLE adapter, uint32_t word, uint16_t* value);
VEK_STATUS VekBaseDriverWriteNvm(VEK_ADAPTER_HANDLE adapter, uint32_t command, uint32_t word,
                                 uint16_t value);
VEK_STATUS VekBaseDriverReadNvm(VEK_ADAPTER_HANDLE adapter, uint8_t module_pointer, uint32_t offset,
                                void* buffer, uint32_t bytes);
VEK_STATUS VekBaseDriverGetStatus(VEK_ADAPTER_HANDLE adapter, uint32_t command,
                                  uint8_t module_pointer, uint32_t offset, void* answer,
                                  uint32_t bytes);
VEK_STATUS VekBaseDriverNvmCommand(VEK_ADAPTER_HANDLE adapter, uint32_t command,
                                   uint8_t module_pointer, uint32_t offset, const void* data,
                                   uint32_t bytes);
VEK_STATUS VekBaseDriverEraseNvmModule(VEK_ADAPTER_HANDLE adapter, uint8_t module_pointer,
                                       uint32_t pages);

// `block` is an admin-queue descriptor followed by its data.
VEK_STATUS VekBaseDriverSendAdminCommand(VEK_ADAPTER_HANDLE adapter, const void* block,
                                         uint32_t bytes);
VEK_STATUS VekBaseDriverGetAdminWriteBack(VEK_ADAPTER_HANDLE adapter, void* block, uint32_t bytes);
