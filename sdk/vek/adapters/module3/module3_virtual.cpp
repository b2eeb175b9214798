// The device records of the 10 GbE module's virtual functions, which it does not serve.
#include "module_registry.h"

VEK_STATUS _VekModule3GetVirtualDeviceInfo(VEK_DEVICE_LOCATION location, VEK_DEVICE* device) {
    return VEK_NOT_IMPLEMENTED;
}
