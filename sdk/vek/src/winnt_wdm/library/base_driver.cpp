// The weak definitions give way to the base driver that the tests of the 40 GbE family bring.
#include "vek/base_driver.h"

VEK_STATUS VekGetBaseDriverVersionString(VEK_ADAPTER_HANDLE adapter, char* text, uint32_t size) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS VekBaseDriverReadEeprom16(VEK_ADAPTER_HANDLE adapter, uint32_t word,
                                                   uint16_t* value) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS VekBaseDriverWriteNvm(VEK_ADAPTER_HANDLE adapter, uint32_t command,
                                               uint32_t word, uint16_t value) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS VekBaseDriverReadNvm(VEK_ADAPTER_HANDLE adapter, uint8_t module_pointer,
                                              uint32_t offset, void* buffer, uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS VekBaseDriverGetStatus(VEK_ADAPTER_HANDLE adapter, uint32_t command,
                                                uint8_t module_pointer, uint32_t offset,
                                                void* answer, uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS VekBaseDriverNvmCommand(VEK_ADAPTER_HANDLE adapter, uint32_t command,
                                                 uint8_t module_pointer, uint32_t offset,
                                                 const void* data, uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS VekBaseDriverEraseNvmModule(VEK_ADAPTER_HANDLE adapter,
                                                     uint8_t module_pointer, uint32_t pages) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS VekBaseDriverSendAdminCommand(VEK_ADAPTER_HANDLE adapter,
                                                       const void* block, uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}

[[gnu::weak]] VEK_STATUS VekBaseDriverGetAdminWriteBack(VEK_ADAPTER_HANDLE adapter, void* block,
                                                        uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}
