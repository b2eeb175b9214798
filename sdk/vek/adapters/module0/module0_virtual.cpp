// The device records of the 1 GbE module's virtual functions, which it does not serve.
#include "module_registry.h"

VEK_STATUS _VekModule0GetVirtualDeviceInfo(VEK_DEVICE_LOCATION location, VEK_DEVICE* device) {
    return VEK_NOT_IMPLEMENTED;
}
