#include "module0/k30x_not_built.h"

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
VEK_STATUS _VekK30xSetupLinkSec(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable) {
    return VEK_NOT_IMPLEMENTED;
}
VEK_STATUS _VekK30xSetupIpSec(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable) {
    return VEK_NOT_IMPLEMENTED;
}
VEK_STATUS _VekK30xSetupTimeSync(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable) {
    return VEK_NOT_IMPLEMENTED;
}
uint8_t _VekK30xComputeHostInterfaceChecksum(const uint8_t* bytes, uint16_t length) { return 0; }
