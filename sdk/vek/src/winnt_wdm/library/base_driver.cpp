// The route through the base driver, which Windows does not offer. Nothing else may stand in this
// file: a program that defines all nine functions itself keeps it from being linked.
#include "vek/base_driver.h"

#include "winnt_wdm/library/adapter_os.h"

bool _VekIsDriverlessModeOs() { return false; }

VEK_STATUS VekBaseDriverReadEeprom16(VEK_ADAPTER_HANDLE adapter, uint32_t word, uint16_t* value) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS VekBaseDriverWriteNvm(VEK_ADAPTER_HANDLE adapter, uint32_t command, uint32_t word,
                                 uint16_t value) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS VekBaseDriverReadNvm(VEK_ADAPTER_HANDLE adapter, uint8_t module_pointer, uint32_t offset,
                                void* buffer, uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS VekBaseDriverGetStatus(VEK_ADAPTER_HANDLE adapter, uint32_t command,
                                  uint8_t module_pointer, uint32_t offset, void* answer,
                                  uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS VekBaseDriverNvmCommand(VEK_ADAPTER_HANDLE adapter, uint32_t command,
                                   uint8_t module_pointer, uint32_t offset, const void* data,
                                   uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS VekBaseDriverEraseNvmModule(VEK_ADAPTER_HANDLE adapter, uint8_t module_pointer,
                                       uint32_t pages) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS VekBaseDriverSendAdminCommand(VEK_ADAPTER_HANDLE adapter, const void* block,
                                         uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS VekBaseDriverGetAdminWriteBack(VEK_ADAPTER_HANDLE adapter, void* block, uint32_t bytes) {
    return VEK_NOT_IMPLEMENTED;
}
