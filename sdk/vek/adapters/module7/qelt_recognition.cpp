// Which devices are 100 GbE controllers. The vendor is not compared.
#include "adapter.h"
#include "identity.h"
#include "module7/module7.h"
#include "vek/device.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

bool _VekQeltIsDeviceSupported(const PCI_DEVICE* header) {
    return _VekQeltGetMacTypeFromPci(header) != 0;
}

VEK_MAC_TYPE _VekQeltGetMacTypeFromPci(const PCI_DEVICE* header) {
    return header->DeviceId == VEK_DEVICE_QLT100_P1 ? VekMakeMacType(VEK_MODULE_QELT, 1) : 0;
}

bool _VekQeltSetMacTypeFromDeviceIds(VEK_ADAPTER_STRUCTURE* adapter) {
    const PCI_DEVICE header = _VekHeaderFromIds(adapter->Ids);
    adapter->MacType = _VekQeltGetMacTypeFromPci(&header);
    return adapter->MacType != 0;
}
