#include "module0/k30x_not_built.h"

// ---- Rings and units

VEK_STATUS _VekK30xAllocateTransmitQueues(VEK_ADAPTER_HANDLE handle, uint32_t count, uint64_t) {
    return VEK_SUCCESS;
}
VEK_STATUS _VekK30xAllocateDefaultReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                               uint64_t) {
    return VEK_SUCCESS;
}
VEK_STATUS _VekK30xFreeTransmitResources(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xFreeReceiveResources(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xSetupTransmitReceiveStructures(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xResetTransmitBufferState(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xSetupTransmitControl(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xSetupDefaultReceiveControl(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return VEK_SUCCESS;
}
VEK_STATUS _VekK30xSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xSetDefaultTupleFilterConfiguration(VEK_ADAPTER_HANDLE handle) {
    return VEK_SUCCESS;
}

// ---- PHY scripts, power, security, time and firmware

VEK_STATUS _VekK30xSetMphyGbeMode(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xSetMphyQueltLoopback(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
bool _VekK461SetPhyLoopback(VEK_ADAPTER_HANDLE handle, uint16_t speed) { return false; }
void _VekK30xSetupExternalLoopbackPhyType3(VEK_ADAPTER_HANDLE handle) {}
void _VekK30xSetupExternalLoopbackPhyType4(VEK_ADAPTER_HANDLE handle) {}
VEK_STATUS _VekK30xSetJumboFrameWorkaround(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    return VEK_SUCCESS;
}
VEK_STATUS _VekK30xSetDefaultLinkSecConfiguration(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle) {
    return VEK_SUCCESS;
}
uint8_t _VekK30xComputeHostInterfaceChecksum(const uint8_t* bytes, uint16_t length) { return 0; }

// ---- EEPROM and flash

VEK_STATUS _VekK30xRefreshNvmParameters(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xUpdateEecdForEepromType(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xReloadEeprom(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xFindFlashBar(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    return VEK_SUCCESS;
}
VEK_STATUS VekK30xMapAndIdFlash(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK30xSetupSerialFlashRegisters(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK461SetupFlswRegisters(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
VEK_STATUS _VekK461InstallFlashOperations(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }
