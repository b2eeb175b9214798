// The device records of the 10 GbE module's virtual functions.
#include "module3/virtual/lorvex_virtual_devices.h"
#include "module_registry.h"

VEK_STATUS _VekModule3GetVirtualDeviceInfo(VEK_DEVICE_LOCATION location, VEK_DEVICE* device) {
    return _VekLorvexGetVirtualDeviceInformation(location, device);
}
