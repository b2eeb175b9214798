// The device records of the 1 GbE module's virtual functions.
#include "module0/virtual/k30x_virtual_devices.h"
#include "module_registry.h"

VEK_STATUS _VekModule0GetVirtualDeviceInfo(VEK_DEVICE_LOCATION location, VEK_DEVICE* device) {
    return _VekK30xGetVirtualDeviceInformation(location, device);
}
